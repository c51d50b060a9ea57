#include "html/view/CupsJob.h"

#include <QLibrary>
#include <QLineEdit>
#include <QPrintDialog>
#include <QPrintEngine>
#include <QPrinter>

namespace mailer::html {
namespace {

// The engine's job options, as a list of alternating names and values.
const auto kCupsOptions = static_cast<QPrintEngine::PrintEnginePropertyKey>(0xfe00);
constexpr int kCupsLibraryVersion = 2, kFirstIppError = 0x400;

bool UsesCups(const QPrinter& printer) { return printer.outputFormat() == QPrinter::NativeFormat; }

}

void ProposePrintFile(QPrintDialog& dialog) {
    auto* file = dialog.findChild<QLineEdit*>("filename");
    if (file && file->text().endsWith('/')) file->setText(file->text() + "print.pdf");
}

void ClearServerPageRange(QPrinter& printer) {
    if (!UsesCups(printer)) return;
    QStringList options = printer.printEngine()->property(kCupsOptions).toStringList();
    if (const qsizetype at = options.indexOf(u"page-ranges"); at >= 0 && at + 1 < options.size())
        options.remove(at, 2);
    printer.printEngine()->setProperty(kCupsOptions, options);
}

// The server refuses a job of no copies before any page is sent.
void DiscardCupsJob(QPrinter& printer) {
    if (!UsesCups(printer)) return;
    printer.printEngine()->setProperty(QPrintEngine::PPK_CopyCount, 1);
    printer.printEngine()->setProperty(kCupsOptions, QStringList{"copies", "0"});
}

// Qt ignores the result of the submission, but the library that it has loaded keeps it for each thread.
std::optional<std::string> GetCupsRefusal(const QPrinter& printer) {
    if (!UsesCups(printer)) return std::nullopt;
    QLibrary cups(QStringLiteral("cups"), kCupsLibraryVersion);
    const auto getStatus = reinterpret_cast<int (*)()>(cups.resolve("cupsLastError"));
    const auto getReason = reinterpret_cast<const char* (*)()>(cups.resolve("cupsLastErrorString"));
    if (!getStatus || !getReason || getStatus() < kFirstIppError) return std::nullopt;
    const char* reason = getReason();
    return reason ? reason : "";
}

}
