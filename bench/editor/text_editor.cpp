// Compares the plain-text control with QPlainTextEdit: opening 10 MB, typing in it, and pasting 100,000
// lines. Each figure includes painting the window.
//
//     text_editor [FILE]

#include <QApplication>
#include <QClipboard>
#include <QElapsedTimer>
#include <QFile>
#include <QFontDatabase>
#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <cstdio>
#include <random>

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"

using namespace mailer::editctl;

namespace {

// Goes on until both minimums are reached, so callers pass 0 for the one that does not matter:
// (100'000, 0) gives exactly 100,000 lines, (0, 10 << 20) at least 10,485,760 characters. The
// fixed seed makes the text the same in each run.
QString MakeMail(int lines, qsizetype size) {
    const QStringList words =
        QString(
            "the meeting moved to Friday and we will send größere figures https://example.org/plan "
            "please confirm by return of mail thanks")
            .split(u' ');
    std::mt19937 random(1);
    QString text;
    for (int line = 0; line < lines || text.size() < size; ++line) {
        const qsizetype start = text.size();
        // Of 40 lines the first three are quoted twice and the next five once. Each tenth line is
        // empty. The others take words until they have 64 characters, quote marks included, so the
        // last word may reach beyond that.
        if (line % 40 < 8) text += line % 40 < 3 ? ">> " : "> ";
        while (line % 10 != 9 && text.size() - start < 64) text += words[random() % words.size()] + u' ';
        text += u'\n';
    }
    return text;
}

// Controls only queue their painting, so the pending events are handled before the clock is read.
// The figure is elapsed time, not processor time.
double Milliseconds(auto work) {
    QElapsedTimer timer;
    timer.start();
    work();
    QApplication::processEvents();
    return static_cast<double>(timer.nsecsElapsed()) / 1e6;
}

// All in milliseconds. The keys and Enter are medians, slowKey is the 99th percentile, and the
// other two are single measurements.
struct Figures {
    double open, key, slowKey, enter, paste;
};

// Returns the median and the 99th percentile.
std::pair<double, double> TimeKeys(QWidget& control, int key, const QString& text) {
    std::vector<double> times;
    for (int i = 0; i < 200; ++i) {
        // Five keys are followed by five Backspaces, so the text is the same at the end as before.
        // Half of the times are therefore those of taking back.
        const bool takesBack = i % 10 >= 5;
        QKeyEvent event(QEvent::KeyPress, takesBack ? Qt::Key_Backspace : key, {},
                        takesBack ? QString() : text);
        times.push_back(Milliseconds([&] { QApplication::sendEvent(&control, &event); }));
    }
    std::ranges::sort(times);
    // Of 200 sorted times these are number 100 and number 198, counted from 0, so the single
    // longest one is left out.
    return {times[times.size() / 2], times[times.size() * 99 / 100]};
}

Figures Measure(QWidget& control, auto open, auto goToMiddle, auto paste) {
    control.resize(900, 700);
    control.show();
    control.activateWindow();
    // Showing and activating a window takes several rounds of events. They are handled here so
    // that they do not count as part of opening.
    for (int i = 0; i < 10; ++i) QApplication::processEvents();
    Figures figures{.open = Milliseconds(open)};
    // The time is dropped. The call is used because it also handles the events of the jump, which
    // would otherwise slow the first key.
    Milliseconds(goToMiddle);
    std::tie(figures.key, figures.slowKey) = TimeKeys(control, Qt::Key_X, "x");
    figures.enter = TimeKeys(control, Qt::Key_Return, "\r").first;
    // Comes last because it leaves 100,000 more lines in the text, which would change the other
    // figures.
    figures.paste = Milliseconds(paste);
    control.hide();
    return figures;
}

}

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    QFile file(argc > 1 ? argv[1] : "");
    // Generated mail takes the place of a file that is not named or cannot be opened. A file is
    // read as UTF-8.
    const QString text = argc > 1 && file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll())
                                                                    : MakeMail(0, 10 << 20);
    QApplication::clipboard()->setText(MakeMail(100'000, 0));

    TPlainEdW editor;
    // Signature detection and the viewer's styles are switched on, work that QPlainTextEdit is not
    // given below.
    editor.UseEmailText().SetDetectSignature(true);
    editor.SetStyleProvider(GetViewStyleProvider());
    const Figures ours = Measure(
        editor, [&] { editor.SetText(text); },
        [&] { editor.Caret().SetPosition(editor.Lines().PositionFromOffset(text.size() / 2, 1)); },
        [&] { editor.PasteFromClipboard(); });

    QPlainTextEdit other;
    other.setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    // QPlainTextEdit wraps at the width of the window unless told otherwise, which would add
    // layout work to its figures.
    other.setLineWrapMode(QPlainTextEdit::NoWrap);
    const Figures theirs = Measure(
        other, [&] { other.setPlainText(text); },
        [&] {
            // textCursor returns a copy, so the caret moves only when the changed cursor is handed
            // back.
            QTextCursor cursor = other.textCursor();
            cursor.setPosition(static_cast<int>(text.size() / 2));
            other.setTextCursor(cursor);
        },
        [&] { other.paste(); });

    const std::pair<const char*, double Figures::*> rows[] = {{"open", &Figures::open},
                                                              {"key, median", &Figures::key},
                                                              {"key, 99th percentile", &Figures::slowKey},
                                                              {"Enter, median", &Figures::enter},
                                                              {"paste 100,000 lines", &Figures::paste}};
    std::printf("%-22s %12s %15s %7s\n", "milliseconds", "TPlainEdW", "QPlainTextEdit", "ratio");
    // A ratio below 1 means that TPlainEdW is faster: 5 ms against 20 ms gives 0.25.
    for (const auto& [name, figure] : rows)
        std::printf("%-22s %12.2f %15.2f %7.2f\n", name, ours.*figure, theirs.*figure,
                    ours.*figure / theirs.*figure);

    TPlainEdW viewer;
    viewer.UseEmailText().SetDetectSignature(true);
    viewer.SetStyleProvider(GetViewStyleProvider());
    viewer.SetWordWrap(true);
    viewer.resize(400, 700);
    viewer.show();
    QApplication::processEvents();
    // Has to be the first of these measurements, as the following ones work on the text it sets.
    std::printf("%-22s %12.2f\n", "wrapped: open", Milliseconds([&] { viewer.SetText(text); }));
    // Going from 400 to 500 pixels changes where lines break, so the text has to be wrapped anew.
    std::printf("%-22s %12.2f\n", "wrapped: resize", Milliseconds([&] { viewer.resize(500, 700); }));
    std::printf("%-22s %12.2f\n", "wrapped: to the end",
                Milliseconds([&] { viewer.ExecCommand("MoveTextEnd"); }));
    // The generated text has "Friday", which the first query finds only if case is ignored, and
    // "meeting", which fits the expression.
    for (const SearchQuery& query :
         {SearchQuery{.text = u"FRIDAY"}, SearchQuery{.text = u"\\w+ing", .regularExpression = true}})
        std::printf("%-22s %12.2f\n", query.regularExpression ? "find, expression" : "find, any case",
                    Milliseconds([&] { (void)viewer.Search().FindAll(query); }));
}
