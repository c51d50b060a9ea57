/*
 * Computes the size and place of every box and line of a document. MeasureDocument works from the
 * inside out and finds the narrowest and widest useful width of each box. LayOutDocument hands
 * widths down from the window, lets heights grow with the content, and places children as inline
 * items, floats, tables or blocks. Positions are relative to the parent until FixPositions turns
 * them into document coordinates and lists the lines. Measured widths and finished tables are kept
 * by document version, which only MeasureDocument raises here, so it must run after a change of
 * the content.
 */
#include "html/layout/BoxLayout.h"

#include <cmath>
#include <limits>

#include "html/layout/Flow.h"
#include "html/layout/ImageSize.h"
#include "html/layout/LineBuilder.h"
#include "html/layout/TableGrid.h"

namespace mailer::html {
namespace {

int HorizontalInsets(const TFormatBox& box) { return box.InsetLeft() + box.InsetRight(); }
int HorizontalMargins(const TFormatBox& box) { return box.style->margin.left + box.style->margin.right; }

// Other units give 0, which the callers take as no size given.
int Pixels(Length length) { return length.unit == Unit::Px ? LimitWidth(std::llround(length.value)) : 0; }

// Returns the width of the border box, if the author gives one.
std::optional<int> SpecifiedWidth(const TFormatBox& box, const Flow& parent) {
    const Length width = box.style->width;
    // List items ignore their width, and zero or less counts as not given.
    if (box.kind == FormatKind::ListItem || width.value <= 0) return std::nullopt;
    if (width.unit == Unit::Px) return Pixels(width);
    if (width.unit != Unit::Percent) return std::nullopt;
    return LimitWidth(std::llround((parent.width - HorizontalMargins(parent.box)) * width.value / 100));
}

// Boxes grow with their content, so a height is only a minimum.
int SpecifiedHeight(const TFormatBox& box, int percentBase) {
    const Length height = box.style->height;
    // With a base of 400, 50% gives 200. With a base of 0 there is no minimum.
    if (height.unit == Unit::Percent) return LimitHeight(std::llround(percentBase * height.value / 100));
    return Pixels(height);
}

int SpacingWidth(const TFormatTable& table) {
    // There is a gap on both sides of each column: 3 columns with a spacing of 2 need 8 pixels.
    return LimitWidth((std::ssize(table.columns) + 1) * table.spacing);
}

// Measures and places one tree of boxes. The placing methods call each other recursively:
// LayOutContent passes a table on to PlaceCells, which lays out each cell through LayOutAlone and
// so comes back to LayOutContent.
class Layouter {
public:
    Layouter(FormatDocument& document, LayoutHost& host, const LayoutOptions& options)
        : document_(document), host_(host), options_(options) {}

    // Lays out the content of a box that has floats of its own.
    void LayOutAlone(TFormatBox& box, int width, int minHeight) {
        // The new context keeps the floats outside from pushing this content aside, and its own
        // floats from reaching out. Its coordinates start at the box, hence the empty offset.
        FloatContext floats;
        LayOutContent(box, width, minHeight, floats, {});
    }

    // Returns the widths of the border box.
    WidthRange Measure(TFormatBox& box) {
        if (box.widthsVersion == document_.version) return box.widths;
        WidthRange widths =
            box.kind == FormatKind::Table ? MeasureTable(box.As<TFormatTable>()) : MeasureFlow(box);
        widths.min = LimitWidth(widths.min + HorizontalInsets(box));
        widths.max = std::max(widths.min, LimitWidth(widths.max + HorizontalInsets(box)));
        // The width of a cell is a wish for its column and is handled by MeasureTable; a list item
        // has none.
        const bool obeysWidth = box.kind != FormatKind::Cell && box.kind != FormatKind::ListItem;
        if (const int pixels = Pixels(box.style->width); pixels > 0 && obeysWidth) {
            // A width in pixels fixes both ends, but does not go below the content: with a minimum
            // of 120, a width of 100 gives 120 for both.
            widths.min = widths.max = std::max(widths.min, pixels);
        }
        box.widthsVersion = document_.version;
        return box.widths = widths;
    }

private:
    // Takes the width and minimum height of the border box and sets its final size, but not its
    // position. The offset is where the box lies in the coordinates of the shared floats. Earlier
    // results are cleared first, since a box may be laid out many times.
    void LayOutContent(TFormatBox& box, int width, int minHeight, FloatContext& floats, Point offset) {
        box.lines.clear();
        box.floatLines.clear();
        box.runs.clear();
        box.contentShift = 0;
        RequestBackground(box);
        Flow flow{.box = box,
                  .floats = floats,
                  .offset = offset,
                  .left = box.InsetLeft(),
                  .width = LimitWidth(width - HorizontalInsets(box)),
                  .percentHeightBase = LimitHeight(minHeight - box.InsetTop() - box.InsetBottom()),
                  .y = box.InsetTop()};
        LineBuilder lines(document_, flow);
        for (const auto& child : box.children) {
            if (!child->IsBox()) {
                // Must come before the item flows, because MeasureObject leaves a picture at its
                // narrowest size.
                SizeItem(child->As<TFormatInline>(), flow);
                lines.FlowInline(child->As<TFormatInline>());
                continue;
            }
            // Ends the open line, so that the box does not land in the middle of it.
            lines.Finish();
            auto& inner = child->As<TFormatBox>();
            if (inner.IsFloated()) {
                PlaceFloatedBox(inner, flow);
            } else if (inner.kind == FormatKind::Table) {
                PlaceTable(inner.As<TFormatTable>(), flow);
            } else {
                PlaceBlock(inner, flow);
            }
        }
        lines.Finish();

        // The box also encloses its floats: with text down to 80, a float down to 120 and a bottom
        // inset of 5, the content height is 125. A minimum height of 200 raises only the rect, and
        // AlignCellVertically uses the difference.
        box.contentHeight = LimitHeight(std::max(flow.TopFor(0), flow.floatBottom) + box.InsetBottom());
        box.rect.height = std::max(box.contentHeight, minHeight);
        // A box widens when its content sticks out on the right. A cell may not, because its width
        // belongs to the column.
        const bool grows = box.kind != FormatKind::Cell && flow.right > flow.left + flow.width;
        box.rect.width = grows ? LimitWidth(flow.right + box.InsetRight()) : width;
    }

    // The size is not needed, but the host learns of every picture before the first painting.
    void RequestBackground(const TFormatBox& box) {
        if (!box.style->background.image.empty()) host_.PictureSize(box.style->background.image);
    }

    void SizeItem(TFormatInline& item, const Flow& flow) {
        if (item.kind == FormatKind::Image) {
            auto& image = item.As<TFormatIMG>();
            SizeImage(image, host_.PictureSize(image.source), flow.width, flow.percentHeightBase,
                      options_.maxPictureHeight);
        } else if (item.kind == FormatKind::InlineBox) {
            TFormatBox& content = *item.As<TFormatInlineBox>().content;
            LayOutAlone(content, ShrinkToFit(content, flow),
                        SpecifiedHeight(content, flow.percentHeightBase));
            item.size = {content.rect.width, content.rect.height};
        }
    }

    int ShrinkToFit(TFormatBox& box, const Flow& flow) {
        if (const auto width = SpecifiedWidth(box, flow)) return *width;
        const WidthRange widths = Measure(box);
        // With widths from 50 to 300, free room of 200 is taken as it is, 20 becomes 50 and 500
        // becomes 300. Measure ensures that the minimum does not exceed the maximum, as std::clamp
        // requires.
        return std::clamp(flow.width - HorizontalMargins(box), widths.min, widths.max);
    }

    void PlaceBlock(TFormatBox& box, Flow& flow) {
        const Sides<int>& margin = box.style->margin;
        const int available = LimitWidth(flow.width - HorizontalMargins(box));
        const int width = SpecifiedWidth(box, flow).value_or(available);
        // Room is left only beside a box narrower than the space. With 300 available and a width
        // of 200, a rule moves by 50 to the middle, and a block in a right-to-left parent by 100.
        const int spare = std::max(0, available - width);
        box.rect.x = flow.left + margin.left;
        if (box.element->tag == Tag::Hr)
            box.rect.x += spare / 2;
        else if (flow.box.style->isRightToLeft)
            box.rect.x += spare;
        box.rect.y = flow.TopFor(margin.top);

        int minHeight = SpecifiedHeight(box, flow.percentHeightBase);
        // An empty list item still takes up the height of one line.
        if (box.kind == FormatKind::ListItem && box.children.empty()) {
            minHeight = std::max(minHeight, box.As<TFormatPrefixedBox>().font->height);
        }
        // The position must be set by now, as it goes into the offset that lets the content avoid
        // floats of the surrounding flow. The call sets the size, which Advance needs.
        LayOutContent(box, width, minHeight, flow.floats,
                      {LimitWidth(flow.offset.x + box.rect.x), LimitHeight(flow.offset.y + box.rect.y)});
        flow.Advance(box.rect, margin.bottom);
    }

    void PlaceFloatedBox(TFormatBox& box, Flow& flow) {
        if (box.kind == FormatKind::Table) {
            LayOutTable(box.As<TFormatTable>(), flow, flow.width);
        } else {
            LayOutAlone(box, ShrinkToFit(box, flow), SpecifiedHeight(box, flow.percentHeightBase));
        }
        const Sides<int>& margin = box.style->margin;
        // The box is already laid out, because its outer size decides where it fits. The slot
        // includes the margins, so they are added again to reach the border box.
        const Rect outer = flow.AddFloat(
            {box.rect.width + HorizontalMargins(box), box.rect.height + margin.top + margin.bottom},
            box.style->floatSide);
        box.rect.x = outer.x + margin.left;
        box.rect.y = outer.y + margin.top;
    }

    void PlaceTable(TFormatTable& table, Flow& flow) {
        const Sides<int>& margin = table.style->margin;
        // The table asks for its minimum or its given width, whichever is larger, so that it moves
        // below floats that leave too little room.
        const int wanted = std::max(Measure(table).min, SpecifiedWidth(table, flow).value_or(0));
        // The height is not known yet, so the table keeps clear of all floats further down as well.
        const Rect slot =
            flow.FindSlot(flow.TopFor(margin.top), {wanted + HorizontalMargins(table), kMaxPixels});
        LayOutTable(table, flow, slot.width);

        // Zero if the table is wider than the slot, so it then starts at the left edge whatever
        // its alignment.
        const int spare = std::max(0, slot.width - HorizontalMargins(table) - table.rect.width);
        const TextAlign align = table.style->textAlign;
        table.rect.x = slot.x + margin.left;
        table.rect.x += align == TextAlign::Right ? spare : align == TextAlign::Center ? spare / 2 : 0;
        table.rect.y = slot.y;
        flow.Advance(table.rect, margin.bottom);
    }

    void LayOutTable(TFormatTable& table, const Flow& flow, int freeWidth) {
        // Fills table.columns, on which all the rest depends. It costs little if the widths of
        // this version are known.
        Measure(table);
        const std::optional<int> specified = SpecifiedWidth(table, flow);
        const int width =
            std::min(LimitWidth(freeWidth - HorizontalMargins(table)), specified.value_or(kMaxWidth));
        const int available = LimitWidth(width - HorizontalInsets(table) - SpacingWidth(table));
        TFormatTable::LayoutKey key{.version = document_.version,
                                    .minHeight = SpecifiedHeight(table, flow.percentHeightBase)};
        // A fixed layout looks at the first row alone. Otherwise percentages of cells count only
        // if the table has a width of its own; without one, the measured columns decide.
        if (table.style->hasFixedLayout && !table.columns.empty()) {
            key.columnWidths =
                DistributeFixedWidth(FirstRowOf(table, available), table.columns.size(), available);
        } else if (specified) {
            key.columnWidths = DistributeWidth(WithPercentages(table, available), available, true);
        } else {
            key.columnWidths = DistributeWidth(table.columns, available, false);
        }
        // With an equal key the cells would come out the same, so their layout is kept and only
        // the caller moves the table. Whatever else comes to influence the cells must therefore
        // join the key.
        if (key == table.laidOutFor) return;
        RequestBackground(table);
        PlaceCells(table, key.columnWidths, key.minHeight);
        table.laidOutFor = std::move(key);
    }

    // Returns the columns, with the share of the width that their cells ask for as their wish.
    static std::vector<TableColumn> WithPercentages(const TFormatTable& table, int available) {
        std::vector<int> shares(table.columns.size());
        for (const TFormatBox* cell : table.boxes) {
            const GridArea& area = cell->As<TFormatCell>().area;
            // Cells across several columns are left out, as their share belongs to no single
            // column. At an available width of 400, cells of 25% and 10% in one column give a
            // share of 100.
            if (area.columnSpan == 1 && cell->style->width.unit == Unit::Percent)
                shares[area.column] = std::max(shares[area.column], WidthOfCell(*cell, available));
        }
        // A copy, because table.columns is reused at other widths while these shares hold for one
        // width only.
        std::vector<TableColumn> columns = table.columns;
        for (std::size_t i = 0; i < columns.size(); ++i)
            if (shares[i] > 0) columns[i].fixed = shares[i];
        return columns;
    }

    static int WidthOfCell(const TFormatBox& cell, int available) {
        const Length width = cell.style->width;
        return width.unit == Unit::Percent ? LimitWidth(std::llround(available * width.value / 100))
                                           : Pixels(width);
    }

    static std::vector<CellWidths> FirstRowOf(const TFormatTable& table, int available) {
        std::vector<CellWidths> cells;
        for (const TFormatBox* cell : table.boxes) {
            const GridArea& area = cell->As<TFormatCell>().area;
            // Relies on the boxes being listed row by row.
            if (area.row > 0) break;
            cells.push_back({area.column, area.columnSpan, {.fixed = WidthOfCell(*cell, available)}});
        }
        return cells;
    }

    void PlaceCells(TFormatTable& table, const std::vector<int>& columnWidths, int minHeight) {
        const int spacing = table.columns.empty() ? 0 : table.spacing;
        // Holds one entry more than there are columns, each a left edge. With an inset of 1, a
        // spacing of 2 and widths of 30 and 50 it becomes 3, 35, 87. A cell across both columns is
        // then 87 - 2 - 3 = 82 wide, including the gap between them.
        std::vector<int> lefts{table.InsetLeft() + spacing};
        for (const int width : columnWidths) lefts.push_back(LimitWidth(lefts.back() + width + spacing));

        std::vector<CellHeight> heights;
        heights.reserve(table.boxes.size());
        for (TFormatBox* cell : table.boxes) {
            const GridArea& area = cell->As<TFormatCell>().area;
            const int left = lefts[area.column], next = lefts[area.column + area.columnSpan];
            // Right to left mirrors the columns between the outer edges. With the edges 3, 35, 87,
            // the first column starts at 3 + 87 - 35 = 55 and the second at 3.
            cell->rect.x = table.style->isRightToLeft ? lefts.front() + lefts.back() - next : left;
            // Cells are laid out before the rows are known, because their heights decide the rows.
            // A height in percent counts as none here.
            LayOutAlone(*cell, LimitWidth(next - spacing - left), Pixels(cell->style->height));
            heights.push_back({area.row, area.rowSpan, cell->rect.height});
        }

        std::vector<int> tops{table.InsetTop() + spacing};
        const int innerHeight = minHeight - table.InsetTop() - table.InsetBottom();
        for (const int height : ResolveRows(std::move(heights), table.rowCount, spacing, innerHeight)) {
            // Added in 64 bits, so that the sum cannot overflow before it is limited.
            tops.push_back(LimitHeight(std::int64_t{tops.back()} + height + spacing));
        }
        for (TFormatBox* cell : table.boxes) {
            const GridArea& area = cell->As<TFormatCell>().area;
            cell->rect.y = tops[area.row];
            // The cell now fills all its rows, while contentHeight keeps the height of what is in
            // it.
            cell->rect.height = LimitHeight(tops[area.row + area.rowSpan] - spacing - cell->rect.y);
            AlignCellVertically(*cell);
        }
        // The last edge already includes the closing gap, so only the inset is missing.
        table.rect.width = LimitWidth(lefts.back() + table.InsetRight());
        table.rect.height = table.contentHeight = LimitHeight(tops.back() + table.InsetBottom());
    }

    static void AlignCellVertically(TFormatBox& cell) {
        // In a cell of 100 with content of 60, the content moves down by 40 at the bottom and by
        // 20 in the middle. The cell itself stays in place.
        const int spare = std::max(0, cell.rect.height - cell.contentHeight);
        switch (cell.style->verticalAlign) {
            case VerticalAlign::Top:
            case VerticalAlign::TextTop:
            case VerticalAlign::Super:
                break;
            case VerticalAlign::Bottom:
            case VerticalAlign::TextBottom:
            case VerticalAlign::Sub:
                cell.contentShift = spare;
                break;
            default:
                cell.contentShift = spare / 2;
        }
    }

    WidthRange MeasureTable(TFormatTable& table) {
        // Comes first, since the loop below reads the area of each cell and the number of columns.
        BuildTableGrid(table);
        std::vector<CellWidths> cells;
        cells.reserve(table.boxes.size());
        for (TFormatBox* cell : table.boxes) {
            const GridArea& area = cell->As<TFormatCell>().area;
            const WidthRange widths = Measure(*cell);
            // At least 1 pixel, so that an empty cell still claims some width.
            cells.push_back({area.column,
                             area.columnSpan,
                             {std::max(widths.min, 1), std::max(widths.max, 1), Pixels(cell->style->width)}});
        }
        table.columns = ResolveColumns(cells, table.columns.size());
        std::int64_t min = SpacingWidth(table), max = min;
        for (const TableColumn& column : table.columns) {
            min += column.min;
            // A wished width replaces the maximum but gives way to the content: a wish of 80 with
            // a minimum of 100 counts as 100.
            max += column.fixed > 0 ? std::max(column.fixed, column.min) : column.max;
        }
        return {LimitWidth(min), LimitWidth(max)};
    }

    // The minimum is the widest piece that cannot be broken, the maximum the widest paragraph on
    // one line. Spaces at the end of a line do not count: two breakable words of 30 and 50, each
    // with a trailing space of 5, give 45 and 75.
    WidthRange MeasureFlow(TFormatBox& box) {
        double min = 0, max = 0;
        double unbroken = 0, paragraph = 0; // The widths since the last opportunity and the last hard break.
        double floated = 0;                 // Floats sit side by side, and beside the content that follows.
        for (const auto& child : box.children) {
            if (child->IsBox()) {
                auto& inner = child->As<TFormatBox>();
                const WidthRange widths = Measure(inner);
                min = std::max<double>(min, widths.min + HorizontalMargins(inner));
                // Two floats of 100 and 60 before a block of 200 make a maximum of 360. A box that
                // does not float ends the row.
                floated += widths.max + HorizontalMargins(inner);
                max = std::max(max, floated);
                if (!inner.IsFloated()) floated = 0;
                continue;
            }
            auto& item = child->As<TFormatInline>();
            const WidthRange object = MeasureObject(item);
            for (const Word& word : document_.WordsOf(item)) {
                const double trailing = word.trailingSpaces * item.font->spaceWidth;
                unbroken += word.width + object.min;
                paragraph += word.width + object.max;
                min = std::max(min, unbroken - trailing);
                max = std::max(max, floated + paragraph - trailing);
                if (word.isBreakable || word.isHardBreak) unbroken = 0;
                if (word.isHardBreak) paragraph = 0;
            }
        }
        return {CeilWidth(min), CeilWidth(max)};
    }

    // Text has its widths in its words.
    WidthRange MeasureObject(TFormatInline& item) {
        if (item.kind == FormatKind::InlineBox) return Measure(*item.As<TFormatInlineBox>().content);
        if (item.kind != FormatKind::Image) return {item.size.width, item.size.width};

        auto& image = item.As<TFormatIMG>();
        const std::optional<Size> natural = host_.PictureSize(image.source);
        const TBoxStyleInfo& style = *image.element->boxStyle;
        const int margins = image.IsFloated() ? style.margin.left + style.margin.right : 0;
        // Without a limit the picture takes its preferred width, which must be read before the
        // second call overwrites the size with the narrowest one.
        SizeImage(image, natural, std::nullopt, 0, options_.maxPictureHeight);
        const int preferred = image.size.width + margins;
        // A percentage shrinks with its container, and so does the text of a placeholder.
        if (style.width.unit == Unit::Percent) return {0, preferred};
        SizeImage(image, natural, 0, 0, options_.maxPictureHeight);
        return {image.size.width + margins, preferred};
    }

    FormatDocument& document_;
    LayoutHost& host_;
    const LayoutOptions& options_;
};

// Sets the origins, and lists the lines in document order.
void FixPositions(TFormatBox& box, Point parentOrigin, std::vector<const TFormatLine*>& lines) {
    box.origin = {LimitWidth(parentOrigin.x + box.rect.x), LimitHeight(parentOrigin.y + box.rect.y)};
    // The iterator moves on through all calls, so each line is visited once. With lines starting
    // at 0 and 40 and an inner box at 20, the order is the first line, the lines of the box, then
    // the second line. Lines without height are left out.
    auto line = box.lines.begin();
    const auto listLinesBefore = [&](int position) {
        for (; line != box.lines.end() && line->range.start < position; ++line) {
            if (line->rect.height > 0) lines.push_back(&*line);
        }
    };
    for (TFormatBox* inner : box.boxes) {
        listLinesBefore(inner->range.start);
        // The shift lowers the inner boxes only; the origin of this box does not contain it.
        FixPositions(*inner, {box.origin.x, box.origin.y + box.contentShift}, lines);
    }
    listLinesBefore(std::numeric_limits<int>::max());
}

}

void LayOutDocument(FormatDocument& document, LayoutHost& host, const LayoutOptions& options, Size window) {
    TFormatBox& body = *document.body;
    // The pointers lead into the lines of the boxes, which the layout clears and builds again.
    document.lines.clear();
    Layouter(document, host, options).LayOutAlone(body, LimitWidth(window.width), LimitHeight(window.height));
    // Visits the whole tree, including tables whose layout was kept, because they may have moved.
    FixPositions(body, {}, document.lines);
    // The height is that of the content, because the rect of the body is at least as high as the
    // window.
    document.size = {body.rect.width, body.contentHeight};
}

WidthRange MeasureDocument(FormatDocument& document, LayoutHost& host, const LayoutOptions& options) {
    // Makes all kept widths and table layouts stale. LayOutDocument leaves the version alone, so a
    // mere change of the window size can reuse them.
    ++document.version;
    return Layouter(document, host, options).Measure(*document.body);
}

}
