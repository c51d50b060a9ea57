#include "html/layout/Pagination.h"

#include <utility>

namespace mailer::html {
namespace {

bool IsBlank(std::u16string_view text) {
    return std::ranges::all_of(
        text, [](char16_t c) { return c == u' ' || c == u'\u00A0' || c == kBreakChar || c == kLineEndChar; });
}

struct Collected {
    std::vector<Rect> lines;
    int shownBottom = 0; // The end of the last line of text or border that shows something.
    int lastRule = 0;    // The end of the last <hr>. Printouts end with one, which needs no page of its own.

    void Show(int bottom) { shownBottom = std::max(shownBottom, bottom); }
};

void CollectLines(const FormatDocument& document, const TFormatBox& box, Collected& all) {
    // The lines between the empty rows of a form count. Borders at the sides only accompany what the box
    // contains.
    const Rect bounds = box.Bounds();
    const auto& border = box.style->borderWidth;
    if (box.element->tag == Tag::Hr) {
        all.Show(std::exchange(all.lastRule, bounds.Bottom()));
    } else if (box.kind != FormatKind::Body) {
        if (border.top > 0) all.Show(bounds.y + border.top);
        if (border.bottom > 0) all.Show(bounds.Bottom());
    }
    // So do the numbers of an empty list.
    if (box.kind == FormatKind::ListItem && box.As<TFormatPrefixedBox>().prefixWidth > 0) {
        all.lines.push_back(box.As<TFormatPrefixedBox>().MarkedLine());
        all.Show(all.lines.back().Bottom());
    }
    for (const TFormatLine& line : box.lines) {
        all.lines.push_back(line.Bounds());
        if (all.lines.back().height > 0 && !IsBlank(document.TextOf(line.range)))
            all.Show(all.lines.back().Bottom());
    }
    for (const TFormatLine& line : box.floatLines) {
        all.lines.push_back(line.Bounds());
        all.Show(all.lines.back().Bottom());
    }
    for (const TFormatBox* inner : box.boxes) CollectLines(document, *inner, all);
}

}

std::vector<Page> Paginate(const FormatDocument& document, int top, int bottom, int pageHeight) {
    Collected all;
    CollectLines(document, *document.body, all);
    std::vector<Rect>& lines = all.lines;
    std::erase_if(lines, [](const Rect& line) { return line.height == 0; });
    std::ranges::sort(lines, {}, &Rect::y);

    std::vector<Page> pages;
    if (pageHeight <= 0) return pages;
    for (int previousBottom = top; top < bottom;) {
        const Page page{top, std::min(top + pageHeight, bottom), previousBottom, pageHeight};
        pages.push_back(page);
        // Trailing margins and blank lines alone do not make another page.
        if (page.bottom >= std::min(bottom, all.shownBottom)) break;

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
