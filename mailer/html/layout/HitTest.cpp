#include "html/layout/HitTest.h"

#include <climits>
#include <tuple>

namespace mailer::html {
namespace {

// Returns how far `value` is outside the range from `first` up to `end`.
int Distance(int value, int first, int end) {
    return value < first ? first - value : std::max(0, value - end + 1);
}

bool HitLines(std::span<const TFormatLine> lines, Point point, Hit& hit) {
    for (const TFormatLine& line : lines) {
        if (!line.Bounds().Contains(point)) continue;
        for (const TDtdVObj& run : line.Runs()) {
            const Rect bounds = line.RunBounds(run);
            if (point.x < bounds.x || point.x >= bounds.Right()) continue;
            hit = {line.box, run.item, bounds};
            return true;
        }
    }
    return false;
}

// Returns true once an item is found. Blocks beside a float overlap it, so a box alone does not end the
// search.
bool HitBox(const TFormatBox& box, Point point, Hit& hit) {
    if (!box.Bounds().Contains(point)) return false;
    hit = {&box, nullptr, box.Bounds()};
    if (HitLines(box.floatLines, point, hit)) return true;
    for (const TFormatBox* inner : box.boxes) {
        if (HitBox(*inner, point, hit)) return true;
    }
    const auto line = std::ranges::partition_point(
        box.lines, [&](const TFormatLine& above) { return above.Bounds().y <= point.y; });
    return line != box.lines.begin() && HitLines({line - 1, line}, point, hit);
}

// Calls `visit(line, run)` for the runs of an item that overlap the range.
void ForEachRun(const TFormatInline& item, TextRange range, auto visit) {
    const auto& lines = item.IsFloated() ? item.parent->floatLines : item.parent->lines;
    range = range.Intersect(item.range);
    auto line =
        std::ranges::partition_point(lines, [&](auto& before) { return before.range.end <= range.start; });
    for (; line != lines.end() && line->range.start < range.end; ++line) {
        const auto runs = line->Runs();
        auto run =
            std::ranges::partition_point(runs, [&](auto& before) { return before.range.end <= range.start; });
        for (; run != runs.end() && run->range.start < range.end; ++run) visit(*line, *run);
    }
}

}

Hit HitTest(const FormatDocument& document, Point point) {
    Hit hit;
    HitBox(*document.body, point, hit);
    return hit;
}

std::optional<LinkTarget> LinkAt(const FormatDocument& document, const Hit& hit, Point point) {
    if (!hit.item) return std::nullopt;
    if (hit.item->kind == FormatKind::Image) {
        std::string_view name = Trim(hit.item->element->PropertyText(Property::UseMap));
        if (name.starts_with('#')) name.remove_prefix(1);
        if (const auto map = document.imageMaps.find(name); map != document.imageMaps.end()) {
            const Sides<int>& margin = hit.item->As<TFormatIMG>().margin;
            const Point inImage{point.x - hit.bounds.x - margin.left, point.y - hit.bounds.y - margin.top};
            for (const TImgArea& area : map->second) {
                if (!area.Contains(inImage)) continue;
                if (area.href.empty()) break;
                return LinkTarget{area.href, area.alt, hit.item->range};
            }
        }
    }
    if (hit.item->link < 0) return std::nullopt;
    const Link& link = document.links[hit.item->link];
    return LinkTarget{link.href,
                      link.title.empty() ? hit.item->element->PropertyText(Property::Alt) : link.title,
                      link.range};
}

int LineIndexOf(const FormatDocument& document, int position) {
    const auto& lines = document.lines;
    if (lines.empty()) return -1;
    const auto after =
        std::ranges::partition_point(lines, [&](auto* line) { return line->range.start <= position; });
    const int index = std::max(0, static_cast<int>(after - lines.begin()) - 1);
    // The lines of an inline box follow the line that contains them.
    const TFormatInline* item = document.ItemAt(position);
    for (int outer = index; item && outer >= 0 && lines[outer]->range.start >= item->parent->range.start;
         --outer) {
        if (lines[outer]->box == item->parent) return position < lines[outer]->range.end ? outer : index;
    }
    return index;
}

int LineEndPosition(const FormatDocument& document, const TFormatLine& line) {
    const char16_t last = document.text[line.range.end - 1];
    return EndsParagraph(last) || last == u' ' ? line.range.end - 1 : line.range.end;
}

int PositionInLine(const FormatDocument& document, const TFormatLine& line, int x) {
    const auto offset = static_cast<float>(x - line.Bounds().x);
    const int end = LineEndPosition(document, line);
    const auto distance = [offset](const TDtdVObj& run) {
        return std::max({0.0F, run.x - offset, offset - run.x - run.width});
    };
    const auto runs = line.Runs();
    const auto nearest = std::ranges::min_element(runs, {}, distance);
    if (nearest == runs.end()) return end;
    const TDtdVObj& run = *nearest;
    if (run.item->kind != FormatKind::Text)
        return std::min(end, offset < run.x + run.width / 2 ? run.range.start : run.range.end);
    return std::min(end,
                    run.range.start + run.item->font->CaretIndex(document.TextOf(run.range), offset - run.x));
}

const TFormatLine* LineNear(const FormatDocument& document, Point point) {
    // A line of the cell or block under the point beats a nearer line beside it.
    const Hit hit = HitTest(document, point);
    const TextRange preferred = hit.box ? hit.box->range : document.Whole();
    const TFormatLine* best = nullptr;
    std::tuple bestScore{true, INT_MAX, INT_MAX};
    for (const TFormatLine* line : document.lines) {
        const Rect bounds = line->Bounds();
        const std::tuple score{line->range.start < preferred.start || line->range.start >= preferred.end,
                               Distance(point.y, bounds.y, bounds.Bottom()),
                               Distance(point.x, bounds.x, bounds.Right())};
        if (score < bestScore) {
            best = line;
            bestScore = score;
        }
    }
    return best;
}

const TFormatLine* AdjacentLine(const FormatDocument& document, const TFormatLine& line, int x,
                                bool isBelow) {
    const Rect from = line.Bounds();
    const TFormatLine* best = nullptr;
    std::tuple bestScore{true, INT_MAX, INT_MAX};
    for (const TFormatLine* other : document.lines) {
        const Rect bounds = other->Bounds();
        const int gap = isBelow ? bounds.y - from.Bottom() : from.y - bounds.Bottom();
        const Rect column = other->box->Bounds();
        const std::tuple score{other->box->kind == FormatKind::Cell &&
                                   Distance(x, column.x, column.Right()) > 0 &&
                                   other->box->parent == line.box->parent,
                               gap, Distance(x, bounds.x, bounds.Right())};
        if (gap >= 0 && score < bestScore) {
            best = other;
            bestScore = score;
        }
    }
    return best;
}

int PointToCharPos(const FormatDocument& document, Point point) {
    const TFormatLine* line = LineNear(document, point);
    if (!line) return 0;
    const Rect bounds = line->Bounds();
    if (point.y < bounds.y) return line->range.start;
    if (point.y >= bounds.Bottom()) return LineEndPosition(document, *line);
    return PositionInLine(document, *line, point.x);
}

Rect CaretRect(const FormatDocument& document, int position) {
    Rect caret;
    position = std::min(position, document.Length() - 1);
    const TFormatInline* item = document.ItemAt(position);
    if (!item) return caret;
    ForEachRun(*item, {position, position + 1}, [&](const TFormatLine& line, const TDtdVObj& run) {
        float x = run.x;
        if (item->kind == FormatKind::Text)
            x += item->font->CaretX(document.TextOf(run.range), position - run.range.start);
        caret = line.Bounds();
        caret.x += CeilWidth(x - 0.5);
        caret.width = 0;
    });
    return caret;
}

std::vector<Rect> RunRects(const FormatDocument& document, TextRange range) {
    std::vector<Rect> rects;
    for (const TFormatInline* item : document.ItemsIn(range)) {
        if (item->IsBreak()) continue;
        ForEachRun(*item, range, [&](const TFormatLine& line, const TDtdVObj& run) {
            rects.push_back(line.RunBounds(run));
        });
    }
    return rects;
}

}
