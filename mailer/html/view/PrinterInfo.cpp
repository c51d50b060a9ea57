/*
 * Connects page output to a QPrinter and turns its states into results. GetPageGeometry converts
 * paper and margins to device pixels, BeginDocument opens the painter, NewPage advances it, and
 * EndDocument closes it and decides whether the job succeeded. Some failures show only at the end,
 * so success of the earlier calls does not prove that the output is complete.
 */
#include "html/view/PrinterInfo.h"

#include <QFile>
#include <QFileInfo>
#include <QPrinter>

#include "core/Product.h"
#include "core/Texts.h"
#include "html/css/Values.h"
#include "html/view/CupsJob.h"
#include "html/view/QtValues.h"
#include "html/view/TextNames.h"

namespace mailer::html {
namespace {

Error NoPrinter() { return {ErrorKind::NotFound, GetLng(NamedText::PrinterNotAvailable)}; }

// Qt does not report a failed write, as on a full disk.
bool IsTruncatedPdf(const QString& name) {
    constexpr qint64 kTailSize = 16;
    QFile file(name);
    // A name that is not an ordinary file, or cannot be opened, does not count as truncated.
    if (!QFileInfo(name).isFile() || !file.open(QIODevice::ReadOnly)) return false;
    return !file.seek(std::max<qint64>(file.size() - kTailSize, 0)) ||
           !file.read(kTailSize).contains("%%EOF");
}

}

PageGeometry ComputePageGeometry(QSize sheet, int dotsPerInch, const QMarginsF& centimetres,
                                 const QMargins& unprintable) {
    // At 300 dots per inch, 2 cm become 300 * 2 / 2.54, rounded to 236. The limit of a third is
    // applied last, so it wins even over the unprintable border.
    const auto margin = [&](double length, int least, int side) {
        return qRound(std::min<double>(std::max<double>(dotsPerInch * length / 2.54, least), side / 3));
    };
    return {sheet,
            {margin(centimetres.left(), unprintable.left(), sheet.width()),
             margin(centimetres.top(), unprintable.top(), sheet.height()),
             margin(centimetres.right(), unprintable.right(), sheet.width()),
             margin(centimetres.bottom(), unprintable.bottom(), sheet.height())},
            static_cast<double>(dotsPerInch) / kPixelsPerInch};
}

Result<PageGeometry> TPrinterInfoPrn::GetPageGeometry(const QMarginsF& centimetres) {
    if (!printer_.isValid()) return NoPrinter();
    printer_.setFullPage(true);
    QPageLayout layout = printer_.pageLayout();
    // Points are 1/72 inch, which the conversion below relies on: 12 points at 600 dots per inch
    // are 100 pixels.
    layout.setUnits(QPageLayout::Point);
    const int resolution = printer_.resolution();
    return ComputePageGeometry(layout.fullRectPixels(resolution).size(), resolution, centimetres,
                               (layout.minimumMargins() * resolution / 72).toMargins());
}

Result<QPainter*> TPrinterInfoPrn::BeginDocument(const std::string& title) {
    // Without any printer, Qt falls back to a PDF file that has no name.
    if (printer_.outputFormat() == QPrinter::PdfFormat && printer_.outputFileName().isEmpty())
        return NoPrinter();
    // The name must be set before the painter begins the job.
    printer_.setDocName(ToQString(title.empty() ? kProductName : title));
    if (!painter_.begin(&printer_)) return Failure();
    return &painter_;
}

Status TPrinterInfoPrn::NewPage() { return printer_.newPage() ? Status() : Failure(); }

Status TPrinterInfoPrn::EndDocument() {
    // Ending comes first, because it completes the output that the following checks examine.
    const bool hasEnded = painter_.end();
    // An aborted job is reported as cancelled, before the tests that would call it a failure.
    if (printer_.printerState() == QPrinter::Aborted) return Error(ErrorKind::Cancelled, Failure().text);
    if (const std::optional<std::string> reason = GetCupsRefusal(printer_))
        return Error(Failure().text + " (" + *reason + ")");
    const bool isComplete =
        hasEnded && printer_.printerState() != QPrinter::Error && !IsTruncatedPdf(printer_.outputFileName());
    return isComplete ? Status() : Failure();
}

// Names the output file if there is one, or else the printer.
Error TPrinterInfoPrn::Failure() const {
    const QString name =
        printer_.outputFileName().isEmpty() ? printer_.printerName() : printer_.outputFileName();
    return Error(FormatText(NamedText::PrinterFailed, name.toStdString()));
}

}
