#include <QScopedValueRollback>

#include "core/Texts.h"
#include "html/view/FormControls.h"
#include "html/view/Pages.h"
#include "html/view/TextNames.h"
#include "html/view/ViewerCss.h"

namespace mailer::html {

struct TViewerCss::Pages : html::Pages {};

Result<TViewerCss::Pages> TViewerCss::Paginate(std::optional<TextRange> range) {
    if (!printer_ || isBusy_) return Error(ErrorKind::NotFound, GetLng(NamedText::PrinterNotAvailable));
    const Result<PageGeometry> geometry = printer_->GetPageGeometry(printMargins);
    if (!geometry) return geometry.error();
    return Pages{CutIntoPages(
        Document(), [this](Size window) { LayOut(window); }, *geometry, [this] { return Notice(); }, range)};
}

Status TViewerCss::Print(int first, int last) {
    const Result<Pages> pages = Paginate(std::nullopt);
    return pages ? PrintPages(*pages, first, last) : pages.error();
}

Status TViewerCss::PrintPages(const Pages& pages, int first, int last) {
    const int count = static_cast<int>(pages.pages.size());
    first = std::max(first, 1);
    if (last < 1 || last > count) last = count;
    if (first > last) return Error(ErrorKind::Invalid, GetLng(NamedText::NothingToPrint));

    const QScopedValueRollback busy(isBusy_, true);
    const Result<QPainter*> begun = printer_->BeginDocument(GetTitle());
    if (!begun) return begun.error();
    QPainter& painter = **begun;
    const auto runHook = [&](const PageHook& hook, int number) {
        painter.save();
        if (hook) hook(painter, pages.geometry, number);
        painter.restore();
    };
    const auto printPage = [&](int number) {
        PaintJob job = MakePaintJob();
        job.print = printOptions;
        job.printControl = std::bind_front(&FormControls::Print, &Controls());
        runHook(onBeforePrintPage, number);
        PaintPage(painter, job, pages, number);
        runHook(onAfterPrintPage, number);
    };

    Status status;
    try {
        for (int number = first; number <= last && status; ++number) {
            printPage(number);
            if (number < last) status = printer_->NewPage();
        }
    } catch (const std::exception& exception) {
        status = Error(exception.what());
    }
    const Status ended = printer_->EndDocument();
    return status ? ended : status;
}

}
