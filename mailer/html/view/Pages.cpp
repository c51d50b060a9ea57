/*
 * Fits a document to the paper width, cuts it into pages and paints them one at a time.
 * CutIntoPages works in document pixels and stores the final scale and width in Pages; PaintPage
 * must use the same values, or lines and notice would not match the page limits.
 */
#include "html/view/Pages.h"

#include "html/view/QtValues.h"

namespace mailer::html {
namespace {

constexpr int kNoticeFontPixels = 12;
constexpr double kMaxReduction = 16;
constexpr int kMaxReductionSteps = 4;

QFont NoticeFont() {
    QFont font;
    font.setPixelSize(kNoticeFontPixels);
    font.setItalic(true);
    return font;
}

}

Pages CutIntoPages(const FormatDocument& document, const std::function<void(Size)>& layOut,
                   const PageGeometry& geometry, const std::function<std::string()>& getNotice,
                   std::optional<TextRange> range) {
    const QSizeF content = QSizeF(geometry.Content().size()) / geometry.scale;
    Pages result{geometry, geometry.scale, static_cast<int>(content.width())};
    layOut({result.width, 0});
    // Paper cannot scroll, so content that is too wide is reduced instead of cut off. Widths in percent grow
    // with each step.
    for (int step = 0; step < kMaxReductionSteps && result.width > 0 && document.size.width > result.width;
         ++step) {
        // If the content is 600 wide and the document 900, the new width is 900 and the scale
        // falls to two thirds. The limit of 16 times the content width keeps the reduction
        // bounded.
        result.width = std::min(document.size.width, static_cast<int>(content.width() * kMaxReduction));
        result.scale = geometry.scale * content.width() / result.width;
        layOut({result.width, 0});
    }

    int top = 0, bottom = document.size.height;
    if (range) {
        // Starts with the limits reversed, so that the first overlapping line sets both and later
        // ones only widen them.
        std::swap(top, bottom);
        for (const TFormatLine* line : document.lines) {
            if (!line->range.Overlaps(*range)) continue;
            top = std::min(top, line->Bounds().y);
            bottom = std::max(bottom, line->Bounds().Bottom());
        }
    } else if (result.notice = ToQString(getNotice()); !result.notice.isEmpty()) {
        // Measures with the font, width and wrapping that PaintPage uses, so that the text fills
        // exactly the band it reserves above y = 0.
        top = -QFontMetrics(NoticeFont())
                   .boundingRect(0, 0, result.width, 0, Qt::TextWordWrap, result.notice)
                   .height();
    } else if (document.text.empty()) {
        bottom = 0;
    }
    // The reduced scale makes pages taller in document pixels: 3000 device pixels at a scale of
    // 2.5 hold 1200.
    result.pages =
        Paginate(document, top, bottom, static_cast<int>(geometry.Content().height() / result.scale));
    return result;
}

void PaintPage(QPainter& painter, PaintJob job, const Pages& pages, int number) {
    const Page& page = pages.pages[number - 1];
    job.origin = {0, page.top};
    job.area = {0, page.top, pages.width, page.bottom - page.top};
    job.page = &page;

    painter.save();
    // Moving before scaling keeps the margin in device pixels.
    painter.translate(pages.geometry.Content().topLeft());
    painter.scale(pages.scale, pages.scale);
    PaintDocument(painter, job);
    // Only a page that starts above y = 0 contains the notice band.
    if (page.top < 0) {
        painter.setFont(NoticeFont());
        painter.setPen(Qt::black);
        painter.drawText(QRect(0, 0, pages.width, -page.top), Qt::TextWordWrap, pages.notice);
    }
    painter.restore();
}

}
