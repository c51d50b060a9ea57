#include "html/layout/Pagination.h"

namespace mailer::html {
namespace {

bool IsBlank(std::u16string_view text) {
    return std::ranges::all_of(
        text, [](char16_t c) { return c == u' ' || c == u'\u00A0' || c == kBreakChar || c == kLineEndChar; });
}

// `textBottom` becomes the end of the last line that shows something.
void CollectLines(const FormatDocument& document, const TFormatBox& box, std::vector<Rect>& lines,
                  int& textBottom) {
    for (const TFormatLine& line : box.lines) {
        lines.push_back(line.Bounds());
        if (lines.back().height > 0 && !IsBlank(document.TextOf(line.range)))
            textBottom = std::max(textBottom, lines.back().Bottom());
    }
    for (const TFormatLine& line : box.floatLines) {
        lines.push_back(line.Bounds());
        textBottom = std::max(textBottom, lines.back().Bottom());
    }
    for (const TFormatBox* inner : box.boxes) CollectLines(document, *inner, lines, textBottom);
}

}

std::vector<Page> Paginate(const FormatDocument& document, int top, int bottom, int pageHeight) {
    std::vector<Rect> lines;
    int textBottom = 0;
    CollectLines(document, *document.body, lines, textBottom);
    std::erase_if(lines, [](const Rect& line) { return line.height == 0; });
    std::ranges::sort(lines, {}, &Rect::y);

    std::vector<Page> pages;
    if (pageHeight <= 0) return pages;
    for (int previousBottom = top; top < bottom;) {
        const Page page{top, std::min(top + pageHeight, bottom), previousBottom, pageHeight};
        pages.push_back(page);
        // Trailing margins and blank lines alone do not make another page.
        if (page.bottom >= std::min(bottom, textBottom)) break;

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
