#include <QScopedValueRollback>

#include "core/Texts.h"
#include "html/layout/HitTest.h"
#include "html/layout/Pagination.h"
#include "html/view/DocumentPainter.h"
#include "html/view/QtValues.h"
#include "html/view/TextNames.h"
#include "html/view/ViewerCss.h"

namespace mailer::html {
namespace {

constexpr int kNoticeFontPixels = 12;
constexpr double kMaxReduction = 2;

QFont NoticeFont() {
    QFont font;
    font.setPixelSize(kNoticeFontPixels);
    font.setItalic(true);
    return font;
}

}

struct TViewerCss::Pages {
    PageGeometry geometry;
    double scale = 1;
    int width = 0;
    // The notice is printed in a band above the document, where y is negative.
    QString notice;
    std::vector<Page> pages;
};

Result<TViewerCss::Pages> TViewerCss::Paginate(std::optional<TextRange> range) {
    if (!printer_ || isBusy_) return Error(ErrorKind::NotFound, GetLng(NamedText::PrinterNotAvailable));
    const Result<PageGeometry> geometry = printer_->GetPageGeometry(printMargins);
    if (!geometry) return geometry.error();
    QSizeF content = QSizeF(geometry->Content().size()) / geometry->scale;
    Pages result{*geometry, geometry->scale, static_cast<int>(content.width())};
    LayOut({result.width, 0});
    // Paper cannot scroll, so content that is too wide is reduced instead of cut off.
    if (result.width > 0 && Document().size.width > result.width) {
        const double reduction =
            std::min(kMaxReduction, static_cast<double>(Document().size.width) / result.width);
        content *= reduction;
        result.scale /= reduction;
        result.width = static_cast<int>(content.width());
        LayOut({result.width, 0});
    }

    int top = 0, bottom = Document().size.height;
    if (range) {
        std::swap(top, bottom);
        for (const TFormatLine* line : Document().lines) {
            if (!line->range.Overlaps(*range)) continue;
            top = std::min(top, line->Bounds().y);
            bottom = std::max(bottom, line->Bounds().Bottom());
        }
    } else if (result.notice = ToQString(Notice()); !result.notice.isEmpty()) {
        top = -QFontMetrics(NoticeFont())
                   .boundingRect(0, 0, result.width, 0, Qt::TextWordWrap, result.notice)
                   .height();
    } else if (GetTextLength() == 0) {
        bottom = 0;
    }
    result.pages = html::Paginate(Document(), top, bottom, static_cast<int>(content.height()));
    return result;
}

Result<int> TViewerCss::PreparePages() {
    const Result<Pages> pages = Paginate(std::nullopt);
    if (!pages) return pages.error();
    return static_cast<int>(pages->pages.size());
}

Status TViewerCss::Print(int first, int last) {
    const Result<Pages> pages = Paginate(std::nullopt);
    return pages ? PrintPages(*pages, first, last) : pages.error();
}

Status TViewerCss::PrintSelection(TextRange range) {
    const Result<Pages> pages = Paginate(range);
    return pages ? PrintPages(*pages, 1, 0) : pages.error();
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
        const Page& page = pages.pages[number - 1];
        PaintJob job = MakePaintJob();
        job.origin = {0, page.top};
        job.area = {0, page.top, pages.width, page.bottom - page.top};
        job.page = &page;
        job.print = printOptions;

        runHook(onBeforePrintPage, number);
        painter.save();
        painter.translate(pages.geometry.Content().topLeft());
        painter.scale(pages.scale, pages.scale);
        PaintDocument(painter, job);
        if (page.top < 0) {
            painter.setFont(NoticeFont());
            painter.setPen(Qt::black);
            painter.drawText(QRect(0, 0, pages.width, -page.top), Qt::TextWordWrap, pages.notice);
        }
        painter.restore();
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
