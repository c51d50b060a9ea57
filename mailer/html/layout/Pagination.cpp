#include "html/layout/Pagination.h"

namespace mailer::html {
namespace {

bool IsBlank(std::u16string_view text) {
    return std::ranges::all_of(
        text, [](char16_t c) { return c == u' ' || c == u'\u00A0' || c == kBreakChar || c == kLineEndChar; });
}

// Whether something is drawn at the end of the box, such as the line below an empty row of a form. Other
// borders only accompany what the box contains.
bool HasBottomLine(const TFormatBox& box) {
    return box.kind != FormatKind::Body && (box.style->borderWidth.bottom > 0 || box.element->tag == Tag::Hr);
}

// `shownBottom` becomes the end of the last line of text or border that shows something.
void CollectLines(const FormatDocument& document, const TFormatBox& box, std::vector<Rect>& lines,
                  int& shownBottom) {
    if (HasBottomLine(box)) shownBottom = std::max(shownBottom, box.Bounds().Bottom());
    for (const TFormatLine& line : box.lines) {
        lines.push_back(line.Bounds());
        if (lines.back().height > 0 && !IsBlank(document.TextOf(line.range)))
            shownBottom = std::max(shownBottom, lines.back().Bottom());
    }
    for (const TFormatLine& line : box.floatLines) {
        lines.push_back(line.Bounds());
        shownBottom = std::max(shownBottom, lines.back().Bottom());
    }
    for (const TFormatBox* inner : box.boxes) CollectLines(document, *inner, lines, shownBottom);
}

}

std::vector<Page> Paginate(const FormatDocument& document, int top, int bottom, int pageHeight) {
    std::vector<Rect> lines;
    int shownBottom = 0;
    CollectLines(document, *document.body, lines, shownBottom);
    std::erase_if(lines, [](const Rect& line) { return line.height == 0; });
    std::ranges::sort(lines, {}, &Rect::y);

    std::vector<Page> pages;
    if (pageHeight <= 0) return pages;
    for (int previousBottom = top; top < bottom;) {
        const Page page{top, std::min(top + pageHeight, bottom), previousBottom, pageHeight};
        pages.push_back(page);
        // Trailing margins and blank lines alone do not make another page.
        if (page.bottom >= std::min(bottom, shownBottom)) break;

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
