// Shows one newsletter after another in the browser view. Run it as an ordinary user, under a display.

#include <QApplication>
#include <QElapsedTimer>
#include <QWidget>
#include <algorithm>
#include <cstdio>

#include "WinHtml/BrowserFeature.h"

using namespace mailer::winhtml;

namespace {

// Answers the browser's requests with nothing: pictures are reported as missing, and links and
// menus have no effect.
class NoEvents final : public BrowserEvents {
    std::optional<std::string> GetPicture(const std::string&) override { return std::nullopt; }
    void LinkHovered(const QUrl&, bool) override {}
    void LinkClicked(const QUrl&) override {}
    void MenuRequested(QPoint, const QUrl&) override {}
    void SelectionChanged() override {}
    // A crashed browser might never deliver the text that main waits for, so the program ends with
    // a failure.
    void Crashed() override { std::exit(1); }
};

}

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    std::string html = "<table width=600>";
    // The 200 rows name only ten different pictures, p0 to p9, each of them 20 times.
    for (int row = 0; row < 200; ++row)
        html += "<tr><td><img src='cid:p" + std::to_string(row % 10) +
                "' width=80><td><h3>Headline</h3>Some text.";
    QElapsedTimer timer;
    timer.start();
    // The timer is already running, so the first message's time includes loading the engine and
    // creating the browser and its view.
    const auto engine = LoadBrowserEngine(QCoreApplication::applicationDirPath() + "/..");
    if (!engine) return 1;
    NoEvents events;
    const auto browser = engine->CreateBrowser(events);
    browser->View().show();
    std::vector<qint64> times;
    for (int message = 0; message < 21; ++message) {
        browser->Load(html);
        while (browser->GetText().isEmpty()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // restart() returns the time of this message and begins that of the next, so no time
        // between them is lost.
        times.push_back(timer.restart());
    }
    // The first time stays in front, as it contains the start. The other 20 are sorted behind it,
    // at 1 to 20, so times[10] is the tenth smallest of them and the last is the worst.
    std::sort(times.begin() + 1, times.end());
    std::printf("first message %lld ms; the next ones: median %lld ms, worst %lld ms\n", times[0], times[10],
                times.back());
}
