#include "html/layout/FormatObjects.h"

#include <cmath>

namespace mailer::html {

int TDtdFont::CaretIndex(std::u16string_view text, float x) const {
    const int length = static_cast<int>(text.size());
    float left = 0;
    for (int index = 0; index < length; ++index) {
        const float width = Width(text.substr(index, 1));
        if (x < left + width / 2) return index;
        left += width;
    }
    return length;
}

std::span<const TDtdVObj> TFormatLine::Runs() const {
    return std::span(box->runs).subspan(firstRun, runCount);
}

Rect TFormatLine::Bounds() const {
    return {box->origin.x + rect.x, box->origin.y + box->contentShift + rect.y, rect.width, rect.height};
}

Rect TFormatLine::RunBounds(const TDtdVObj& run) const {
    const Rect line = Bounds();
    if (run.item->kind != FormatKind::Text && !run.item->IsBreak()) {
        return {line.x + static_cast<int>(std::lround(run.x)), line.y + run.top, run.item->size.width,
                run.item->size.height};
    }
    const int left = static_cast<int>(run.x);
    return {line.x + left, line.y + run.top, static_cast<int>(std::ceil(run.x + run.width)) - left,
            run.item->font->height};
}

Color TFormatBox::GetBackgroundColor() const {
    for (const TFormatBox* box = this; box; box = box->parent) {
        if (box->style->background.color != kTransparent) return box->style->background.color;
    }
    return kTransparent;
}

const TFormatLine* TFormatBox::FindFirstLine() const {
    const TFormatLine* own = lines.empty() ? nullptr : &lines.front();
    for (const TFormatBox* box : boxes) {
        if (own && box->range.start >= own->range.start) break;
        if (const TFormatLine* line = box->FindFirstLine()) return line;
    }
    return own;
}

Rect TFormatPrefixedBox::MarkedLine() const {
    const TFormatLine* first = FindFirstLine();
    return first ? first->Bounds() : Rect{origin.x, origin.y, rect.width, font->height};
}

}
