/*
 * Keeps a width and height for each line and answers from them where a line is, which line is at a
 * height and how wide the text is. Sizes start as estimates and Layout replaces them with measured
 * ones, so asking for a layout can move the lines below. Size changes go through SetSize, which
 * keeps the total height, the marked line's top and the greatest width in step. Text notifications
 * drop outdated layouts and estimate the changed lines again.
 */
#include "editctl/view/TextDisplay.h"

#include <QFontMetricsF>
#include <cmath>

namespace mailer::editctl {

namespace {

// Several screens of lines.
constexpr std::size_t kMaxLayouts = 1000;
constexpr qreal kMaxExtent = 1 << 30;

}

TextDisplay::TextDisplay(const TStdTextProcessor& text) : TEditTextNotificator(text) { TextReset(); }

void TextDisplay::SetRules(LayoutRules rules) {
    rules_ = std::move(rules);
    const QFontMetricsF metrics(rules_.look[TextStyle::Text].font);
    rowHeight_ = std::max(1, static_cast<int>(std::ceil(metrics.height())));
    charWidth_ = metrics.horizontalAdvance(u'n');
    TextReset();
}

std::shared_ptr<LineLayout> TextDisplay::Layout(int line) {
    // Must come before the reference into the map is taken. Layouts in use elsewhere live on
    // through their shared pointers.
    if (layouts_.size() > kMaxLayouts) layouts_.clear();
    usedSinceShift_ = true;
    std::shared_ptr<LineLayout>& layout = layouts_[line];
    const LineKind kind = text_.Strings().GetLineKind(line);
    if (!layout || layout->Kind() != kind)
        layout = std::make_shared<LineLayout>(text_.GetLine(line), kind, rules_);
    if (const QSize size = layout->Size(); line >= 0 && line < sizes_.Size())
        SetSize(line, {size.width(), size.height()});
    return layout;
}

// With 100 characters of width 8 and a wrap width of 300, 800 / 300 rounds down to 2, so three
// rows are assumed. kMaxExtent keeps the result within int.
TextDisplay::LineSize TextDisplay::Estimate(int line) const {
    const qreal width = std::min(text_.GetLineLength(line) * charWidth_, kMaxExtent);
    if (rules_.wrapWidth == 0) return {static_cast<int>(width), rowHeight_};
    return {0,
            static_cast<int>(std::min((1 + std::floor(width / rules_.wrapWidth)) * rowHeight_, kMaxExtent))};
}

void TextDisplay::SetSize(int line, LineSize size) {
    const LineSize old = std::exchange(sizes_[line], size);
    totalHeight_ += size.height - old.height;
    if (line < markLine_) markTop_ += size.height - old.height;
    // A line at least as wide as the bound proves it exact. If the widest line shrinks, another
    // may still be as wide, so the search waits for GetMaxWidth.
    if (size.width >= maxWidth_) {
        maxWidth_ = size.width;
        maxWidthIsExact_ = true;
    } else if (old.width == maxWidth_) {
        maxWidthIsExact_ = false;
    }
}

void TextDisplay::MoveMark(int line) {
    while (markLine_ < line) markTop_ += sizes_[markLine_++].height;
    while (markLine_ > line) markTop_ -= sizes_[--markLine_].height;
}

std::int64_t TextDisplay::GetLineTop(int line) {
    if (line >= sizes_.Size())
        return totalHeight_ + std::int64_t{line - sizes_.Size()} * GetLineHeight(sizes_.Size());
    MoveMark(std::max(line, 0));
    return markTop_;
}

int TextDisplay::LineFromY(std::int64_t y) {
    if (y >= totalHeight_)
        return sizes_.Size() + static_cast<int>((y - totalHeight_) / GetLineHeight(sizes_.Size()));
    while (markLine_ > 0 && markTop_ > y) MoveMark(markLine_ - 1);
    while (markTop_ + sizes_[markLine_].height <= y) MoveMark(markLine_ + 1);
    return markLine_;
}

int TextDisplay::GetMaxWidth() {
    if (!std::exchange(maxWidthIsExact_, true)) {
        maxWidth_ = 0;
        for (int line = 0; line < sizes_.Size(); ++line) maxWidth_ = std::max(maxWidth_, sizes_[line].width);
    }
    return maxWidth_;
}

TextSpan TextDisplay::RowAt(TextPos position) {
    if (rules_.wrapWidth == 0) return {{position.line, 0}, text_.LineEnd(position.line)};
    const auto [from, to] = Layout(position.line)->RowAt(position.column);
    return TextSpan::OnLine(position.line, from, to);
}

int TextDisplay::ColumnToX(TextPos position) {
    return qRound(std::min(Layout(position.line)->Cell(position.column).left(), kMaxExtent));
}

int TextDisplay::XToColumn(TextPos inRow, int x) { return Layout(inRow.line)->ColumnAt(inRow.column, x); }

int TextDisplay::GetCharWidth(int line) { return qRound(Layout(line)->SpaceWidth()); }

// The lines below a change keep their layouts, unless it is one of a series of changes.
void TextDisplay::ShiftLayouts(const TextChange& change) {
    const bool keeps = std::exchange(usedSinceShift_, false);
    decltype(layouts_) below;
    for (auto next = layouts_.lower_bound(change.start.line); next != layouts_.end();) {
        auto node = layouts_.extract(next++);
        // The changed lines lose their layouts. Those below are renumbered in a separate map,
        // since a 6 that becomes 7 would meet the old 7.
        if (!keeps || node.key() <= change.oldEnd.line) continue;
        node.key() += change.newEnd.line - change.oldEnd.line;
        below.insert(below.end(), std::move(node));
    }
    layouts_.merge(below);
}

void TextDisplay::TextReplaced(const TextChange& change) {
    const int first = change.start.line;
    if (change.IsWithinLine()) {
        layouts_.erase(first);
    } else {
        ShiftLayouts(change);
        // The old heights are still needed here: the mark moves above the removed lines, and
        // setting their sizes to zero takes them out of the total before Splice drops them. The
        // first line keeps its entry.
        MoveMark(std::min(markLine_, first));
        for (int line = first + 1; line <= change.oldEnd.line; ++line) SetSize(line, {});
        sizes_.Splice(first + 1, change.oldEnd.line - first, change.newEnd.line - first);
    }
    for (int line = first; line <= change.newEnd.line; ++line) SetSize(line, Estimate(line));
}

void TextDisplay::TextReset() {
    layouts_.clear();
    sizes_ = {};
    sizes_.Splice(0, 0, text_.GetLineCount());
    totalHeight_ = markTop_ = markLine_ = maxWidth_ = 0;
    for (int line = 0; line < sizes_.Size(); ++line) SetSize(line, Estimate(line));
}

}
