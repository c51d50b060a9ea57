// spelling LANGUAGES FILE
//     Prints the words that the editor marks in a UTF-8 file, to compare them with `hunspell -l`.
// spelling
//     Prints the processor time of a keystroke, with painting, at the top, in the middle and at the end of a
//     text of 100,000 lines, and while it is checked.

#include <QApplication>
#include <QKeyEvent>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>

#include "core/Unicode.h"
#include "editctl/spelling/HunspellEngine.h"
#include "editctl/spelling/StringChecker.h"
#include "editctl/spelling/ui/PlainSpellTarget.h"
#include "editor/html/RichEdit.h"
#include "ui/base/MainThread.h"

using namespace mailer;
using namespace mailer::editctl;

namespace {

// Counts the calling thread alone. Work that other threads do during a keystroke is not in the
// figure.
double ThreadMilliseconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return now.tv_sec * 1e3 + now.tv_nsec / 1e6;
}

// Types 200 keys at each place. The middle comes twice, without and with checking, so the
// difference between these two lines is what checking costs the thread.
void MeasureTyping(const char* name, QWidget& control, SpellTarget& spelling) {
    control.resize(900, 600);
    control.show();
    spelling.SetSpellLanguages("AM");
    for (const auto& [line, place, checks] : {std::tuple(10, "top", false),
                                              {50'000, "middle", false},
                                              {50'000, "middle", true},
                                              {99'990, "end", false}}) {
        spelling.SelectWord(TextSpan::OnLine(line, 0, 1));
        // Handles the scrolling and painting of the move now, or they would count for the first
        // key.
        QApplication::processEvents();
        spelling.SetAutoSpell(checks);
        std::vector<double> times;
        for (int i = 0; i < 200; ++i) {
            const double start = ThreadMilliseconds();
            // Of 40 keys the last is Return. Among the others each fifth is a space and the rest
            // are x, which gives words of up to four letters.
            const bool endsLine = i % 40 == 39;
            QKeyEvent key(QEvent::KeyPress, endsLine ? Qt::Key_Return : 0, {},
                          endsLine ? "\r"
                          : i % 5  ? "x"
                                   : " ");
            QApplication::sendEvent(&control, &key);
            // sendEvent returns when the control has handled the key, but painting is only queued
            // by then. This call carries it out within the measured time.
            QApplication::processEvents();
            times.push_back(ThreadMilliseconds() - start);
        }
        // Must be taken before sorting. Work that switching the checking has queued falls into
        // this first key, so it is shown on its own.
        const double first = times.front();
        std::ranges::sort(times);
        std::printf("%s, %s, checking %s: median %.1f ms, longest %.1f ms, first %.1f ms\n", name, place,
                    checks ? "on" : "off", times[times.size() / 2], times.back(), first);
    }
    spelling.SetAutoSpell(false);
}

}

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    MainThread mainThread;
    SpellEngines engines;
    engines.push_back(MakeHunspellEngine());
    const auto centre = std::make_shared<TWMESpellCentre>(
        std::move(engines), SpellEnvironment{"/nonexistent", "/nonexistent", {"/usr/share/hunspell"}},
        mainThread.Queue());

    if (count == 3) {
        const LanguageIndexes languages = centre->ParseLanguageList(arguments[1]);
        std::ifstream input(arguments[2]);
        for (std::string text; std::getline(input, text);) {
            const std::u16string line = Utf16Of(text);
            // The words are positions in the UTF-16 line. IsCorrect gets the whole line with them
            // and can see what surrounds a word.
            for (const TWMESpellWord word : FindWordsToCheck(line))
                if (!centre->IsCorrect(languages, line, word))
                    std::puts(Utf8Of(line.substr(word.start, word.length)).c_str());
        }
        return 0;
    }

    SetSpellCentreProvider([&] { return centre; });
    SetSpellRequesterFactory(MakeLineChecker);
    // Each line holds two misspelt words, so checking has 200,000 of them to find in the whole
    // text.
    const QString text =
        QString("The meeting moved to Fridya and we will send the figures by retrun of mail.\n")
            .repeated(100'000);
    TPlainEdW plain;
    PlainSpellTarget target(plain);
    plain.SetText(text);
    MeasureTyping("plain text", plain, target);
    editor::RichEdit rich(true);
    // The control is not visible yet, so this is the time for building the document, without
    // painting. MeasureTyping shows it afterwards.
    const double start = ThreadMilliseconds();
    rich.Load([&](QTextCursor& cursor) { cursor.insertText(text); });
    std::printf("HTML, loading: %.0f ms\n", ThreadMilliseconds() - start);
    MeasureTyping("HTML", rich, rich.Spelling());
}
