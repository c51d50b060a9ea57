#include "html/layout/Pagination.h"

namespace mailer::html {
namespace {

void CollectLines(const TFormatBox& box, std::vector<Rect>& lines) {
    for (const TFormatLine& line : box.lines) lines.push_back(line.Bounds());
    for (const TFormatLine& line : box.floatLines) lines.push_back(line.Bounds());
    for (const TFormatBox* inner : box.boxes) CollectLines(*inner, lines);
}

}

std::vector<Page> Paginate(const FormatDocument& document, int top, int bottom, int pageHeight) {
    std::vector<Rect> lines;
    CollectLines(*document.body, lines);
    std::erase_if(lines, [](const Rect& line) { return line.height == 0; });
    std::ranges::sort(lines, {}, &Rect::y);
    int lastLineBottom = 0;
    for (const Rect& line : lines) lastLineBottom = std::max(lastLineBottom, line.Bottom());

    std::vector<Page> pages;
    if (pageHeight <= 0) return pages;
    for (int previousBottom = top; top < bottom;) {
        const Page page{top, std::min(top + pageHeight, bottom), previousBottom, pageHeight};
        pages.push_back(page);
        // Trailing margins alone do not make another page.
        if (page.bottom >= std::min(bottom, lastLineBottom)) break;

        auto line = std::ranges::upper_bound(lines, top, {}, &Rect::y);
        while (line != lines.end() && line->y < page.bottom &&
               (page.Shows(*line) || line->Bottom() <= page.bottom))
            ++line;
        top = line == lines.end() ? page.bottom : std::min(line->y, page.bottom);
        previousBottom = page.bottom;
    }
    return pages;
}

}
