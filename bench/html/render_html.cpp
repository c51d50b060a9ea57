// Lays out an HTML file with the program's own engine, without a display.
//
//     render_html [--width N] [--png FILE] [--text] FILE.html
//
// The file is read as UTF-8. Pictures come only from "data:" addresses and from files beside it. `--text`
// prints the visible text after any notice, and `--png` saves the top 16,000 pixels. The last line on
// standard error is the seconds from opening the file to the first painted window of the complete document.

#include <sys/resource.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QThreadPool>
#include <cstdio>
#include <filesystem>
#include <iostream>

#include "core/Ascii.h"
#include "html/view/ViewerCss.h"

using namespace mailer;

namespace {

constexpr int kWindowHeight = 900;
// Limits just the document's part of the saved picture. The height of a notice comes on top.
constexpr int kMaxPictureHeight = 16'000;

struct Arguments {
    int width = 800;
    bool printsText = false;
    QString png;
    std::filesystem::path file;
};

// Gives nothing, and so the usage text, for an unknown option, a second file name, a missing file
// or a width that is not positive.
std::optional<Arguments> ParseArguments(int count, char** values) {
    Arguments arguments;
    for (int i = 1; i < count; ++i) {
        const std::string_view value = values[i];
        if (value == "--text") {
            arguments.printsText = true;
        } else if (value == "--png" && i + 1 < count) {
            // Steps over the value, so the loop does not take it for the file name. An option that
            // comes last without a value fails the test of i + 1 and ends in the final branch.
            arguments.png = QString::fromLocal8Bit(values[++i]);
        } else if (value == "--width" && i + 1 < count) {
            // Text that is not a number becomes 0, which the check after the loop rejects.
            arguments.width = ParseInteger<int>(values[++i]).value_or(0);
        } else if (!value.starts_with("--") && arguments.file.empty()) {
            // Made absolute because main takes the parent folder for the pictures, and a bare
            // "page.html" would have an empty one.
            arguments.file = std::filesystem::absolute(value);
        } else {
            return std::nullopt;
        }
    }
    return arguments.width > 0 && !arguments.file.empty() ? std::optional(arguments) : std::nullopt;
}

// For a "data:" address, what precedes the first comma is cut off and the rest is decoded:
// "data:image/png;base64,iVBO" leaves "iVBO".
std::optional<std::string> FindPicture(const std::filesystem::path& folder, std::string_view address) {
    if (!StartsWithNoCase(address, "data:")) return html::ReadFileInFolder(folder, address);
    CutToken(address, ',');
    return QByteArray::fromBase64(QByteArray(address.data(), address.size())).toStdString();
}

}

int main(int argc, char** argv) {
    const std::optional<Arguments> arguments = ParseArguments(argc, argv);
    if (!arguments) {
        std::cerr << "Usage: render_html [--width N] [--png FILE] [--text] FILE.html\n";
        return 2;
    }
    // Must be set before QApplication is constructed, since that is when Qt chooses its platform
    // plugin.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    html::TViewerCss view;
    // Without scroll bars the document gets the full width that was asked for, whatever its
    // height.
    view.setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view.setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view.viewStyle.font = QFont(QStringLiteral("Times New Roman"), 12);
    view.SetCaretEnabled(false);
    view.SetUserCharSetStr("utf-8");
    view.SetImageRequestHandler(std::bind_front(FindPicture, arguments->file.parent_path()));
    view.resize(arguments->width, kWindowHeight);
    view.show();

    // The first timer runs from before the opening of the file to the first painting. The second
    // restarts after each piece of work and so measures single pauses.
    QElapsedTimer total, pause;
    total.start();
    pause.start();
    QFile file(arguments->file);
    if (!file.open(QIODevice::ReadOnly)) {
        std::cerr << file.errorString().toStdString() << '\n';
        return 1;
    }
    view.LoadFromText(file.readAll().toStdString());
    // LoadFromText runs without handling events, so the time up to its return, with the reading of
    // the file, counts as the first pause.
    qint64 longestPause = pause.restart();
    // Loading goes on inside the event loop. The longest single turn is how long a user would have
    // waited for the window to react.
    while (view.IsLoading()) {
        QApplication::processEvents();
        longestPause = std::max(longestPause, pause.restart());
    }
    // The picture is thrown away: grabbing forces the painting that the measured time has to
    // include.
    view.grab();
    const double seconds = total.nsecsElapsed() / 1e9;
    // Read before the PNG is made, so that the tall picture does not raise the reported peak.
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);

    if (arguments->printsText) {
        if (const std::string notice = view.Notice(); !notice.empty()) std::cout << notice << "\n\n";
        std::string text = view.GetText();
        std::erase(text, '\r');
        std::cout << text << std::endl;
    }
    if (!arguments->png.isEmpty()) {
        // What the view has beyond its viewport is added to the new height, so the viewport gets
        // the document's. With 30 pixels of notice, a document of 5,000 makes the view 5,030 high,
        // and one of 40,000 makes it 16,030.
        const int noticeHeight = view.height() - view.viewport()->height();
        view.resize(arguments->width,
                    std::clamp(view.DocumentSize().height(), 1, kMaxPictureHeight) + noticeHeight);
        view.CompleteLayout();
        // Painting starts the decoding of the pictures.
        view.grab();
        // Waits for the decoding to end and then lets the event loop deliver what the threads
        // posted, so that the second grab can show the pictures.
        for (QThreadPool* threads : application.findChildren<QThreadPool*>()) threads->waitForDone();
        QApplication::processEvents();
        if (!view.grab().save(arguments->png, "PNG")) {
            std::cerr << "Cannot write " << arguments->png.toStdString() << '\n';
            return 1;
        }
    }
    // Linux reports the peak in kB, hence the division. The seconds stand alone on the last line,
    // where a script can pick them up.
    std::fprintf(stderr, "%d x %d pixels, peak memory %ld MB, longest pause %lld ms\n%.3f\n",
                 view.DocumentSize().width(), view.DocumentSize().height(), usage.ru_maxrss / 1024,
                 longestPause, seconds);
    return 0;
}
