/*
 * Breaks the inline items of a box into lines and gives each line its place, height, alignment and
 * visual order. FlowInline collects words as pieces until a break is allowed, PlacePieces moves
 * them as one unit into the runs of the current line, and CloseLine turns the runs into a
 * TFormatLine and appends both to the box. The Flow supplies the slot for a line and the place for
 * a float, so a closed line with any height is reported to it before the next slot is sought.
 * Items must come in text order, with Finish after the last.
 */
#include "html/layout/LineBuilder.h"

#include <unicode/ubidi.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

namespace mailer::html {
namespace {

constexpr int kMaxLinePadding = 1'000;
// A line with more characters wraps even if it fits, because a run is shaped and painted as a whole.
constexpr int kMaxLineLength = 4'000;

// The ascent is the distance from the item's top down to the baseline, so a larger one moves the
// item up.
struct Extent {
    int ascent = 0, height = 0;
};

// Starts with the whole item above the baseline, then corrects this by kind and by vertical
// alignment.
Extent ExtentOf(const TFormatInline& item) {
    Extent extent{item.size.height, item.size.height};
    if (item.kind == FormatKind::Text || item.IsBreak()) extent = {item.font->ascent, item.font->height};
    if (item.kind == FormatKind::InlineBox) {
        const TFormatBox& content = *item.As<TFormatInlineBox>().content;
        // Such a box sits on the baseline of its last line: with that line at y 30 and an ascent
        // of 12, the ascent of the box is 42.
        if (content.element->tag != Tag::BoxInline && !content.lines.empty())
            extent.ascent = content.lines.back().rect.y + content.lines.back().ascent;
    }
    if (item.kind == FormatKind::Input) extent = {item.size.height - item.descent, item.size.height + 1};

    const VerticalAlign align = item.TextStyle().verticalAlign;
    // Only the baseline shifts within the item, the height stays. With a font height of 20 and an
    // ascent of 16, superscript gives 24 and starts 8 higher, subscript gives 11 and starts 5
    // lower.
    if (align == VerticalAlign::Super) extent.ascent += item.font->height * 2 / 5;
    if (align == VerticalAlign::Sub) extent.ascent -= item.font->height / 4;
    return extent;
}

// Returns true for the letters of scripts that run from right to left, and for the controls that embed them.
bool RunsFromRightToLeft(char16_t c) {
    if (c < 0x590) return false;
    // The ranges are coarse. A false hit, such as a CJK form at U+FE30, only costs a pass through
    // ICU, while a miss could leave the line in text order.
    return c < 0x900 || c == 0x200F || c == 0x202B || c == 0x202E || c == 0x2067 ||
           (c >= 0xFB1D && c < 0xFF00) ||
           // The first halves of the surrogate pairs of such letters.
           c == 0xD802 || c == 0xD803 || c == 0xD83A || c == 0xD83B;
}

// Raised and lowered text counts as well, because ExtentOf has already worked the shift into its
// ascent.
bool IsOnBaseline(VerticalAlign align) {
    return align == VerticalAlign::Baseline || align == VerticalAlign::Sub || align == VerticalAlign::Super;
}

}

LineBuilder::LineBuilder(const FormatDocument& document, Flow& flow)
    : document_(document), flow_(flow), box_(flow.box) {
    if (box_.element->IsDeclared(Property::LinePadding)) {
        linePadding_ = std::clamp(box_.element->PropertyNumber(Property::LinePadding), 0, kMaxLinePadding);
    }
}

void LineBuilder::FlowInline(TFormatInline& item) {
    if (item.IsFloated()) {
        // The words before the float belong to the current line, so they are placed before
        // deciding whether the float has to wait.
        PlacePieces();
        if (runs_.empty()) return PlaceFloat(item);
        return waitingFloats_.push_back(&item);
    }
    int start = item.range.start;
    for (const Word& word : document_.WordsOf(item)) {
        // A piece takes its width from the word for text, and from the item's size for other
        // kinds.
        const float width = item.kind == FormatKind::Text ? word.width : static_cast<float>(item.size.width);
        pieces_.push_back({&item, {start, word.end}, width, word.trailingSpaces * item.font->spaceWidth});
        start = word.end;
        // Without a break opportunity the pieces stay pending across items, so a word that is half
        // bold is not torn apart at the change of font.
        if (word.isBreakable || word.isHardBreak) PlacePieces();
        if (word.isHardBreak) CloseLine(true);
    }
}

void LineBuilder::Finish() {
    PlacePieces();
    CloseLine(true);
}

void LineBuilder::PlacePieces() {
    if (pieces_.empty()) return;
    // Trailing spaces may hang over the edge.
    float needed = -pieces_.back().trailingWidth;
    for (const Piece& piece : pieces_) needed += piece.width;
    if (!runs_.empty()) {
        // Pieces that consist only of trailing spaces need no width and never wrap. A word of 50
        // with 5 of trailing space fits into a remaining width of 45.
        const bool overflows = needed > 0 && width_ + needed > static_cast<float>(slot_.width);
        if (overflows || pieces_.front().range.start - runs_.front().range.start > kMaxLineLength)
            CloseLine(false);
    }

    if (runs_.empty()) {
        int height = 0;
        for (const Piece& piece : pieces_) height = std::max(height, ExtentOf(*piece.item).height);
        // Only the first unit of the line determines the slot; higher items that follow do not
        // move it. A unit wider than the slot is still placed, as an empty line has no overflow
        // check.
        slot_ = flow_.FindSlot(flow_.TopFor(0), {CeilWidth(needed), height});
    }
    const bool keepsWordsApart = box_.style->textAlign == TextAlign::Justify;
    for (const Piece& piece : pieces_) {
        // Words of one item merge into a single run, except in justified text, where AlignLine
        // needs the gaps between them.
        if (!runs_.empty() && runs_.back().item == piece.item && !keepsWordsApart) {
            runs_.back().range.end = piece.range.end;
            runs_.back().width += piece.width;
        } else {
            runs_.push_back({.item = piece.item, .range = piece.range, .x = width_, .width = piece.width});
        }
        width_ = std::min(width_ + piece.width, static_cast<float>(kMaxWidth));
        // A piece without width, such as an empty break, keeps the trailing spaces of the word
        // before it.
        if (piece.width > 0) trailingWidth_ = piece.trailingWidth;
    }
    pieces_.clear();
}

void LineBuilder::CloseLine(bool endsParagraph) {
    if (runs_.empty()) return;
    // The exchange reads whether this line starts a paragraph and records whether the next one
    // will. The direction must be known before the runs are split.
    if (std::exchange(isParagraphStart_, endsParagraph)) StartParagraph();
    // Splitting can change the number of runs and the total width, so it comes before the line is
    // filled in. AlignLine then widens runs, and only after that can OrderRuns compute their final
    // positions.
    SplitRunsByDirection();
    TFormatLine line{.box = &box_,
                     .range = {runs_.front().range.start, runs_.back().range.end},
                     .rect = {slot_.x, slot_.y, CeilWidth(width_ - trailingWidth_), 0},
                     .firstRun = static_cast<int>(box_.runs.size()),
                     .runCount = static_cast<int>(runs_.size())};
    ComputeLineMetrics(line);
    AlignLine(line, endsParagraph);
    OrderRuns();
    // The content of an inline box was laid out on its own, and gets its position only now that
    // the run's x and top are final.
    for (const TDtdVObj& run : runs_) {
        if (run.item->kind != FormatKind::InlineBox) continue;
        Rect& content = run.item->As<TFormatInlineBox>().content->rect;
        content.x = line.rect.x + static_cast<int>(std::lround(run.x));
        content.y = line.rect.y + run.top;
    }
    // The runs stay in text order, since OrderRuns changes only their x. They go in before the
    // waiting floats below, whose own runs would otherwise take the indexes that the line refers
    // to.
    box_.runs.insert(box_.runs.end(), runs_.begin(), runs_.end());
    box_.lines.push_back(line);
    if (line.rect.height > 0) {
        flow_.Advance({line.rect.x, line.rect.y, line.rect.width, line.rect.height + linePadding_}, 0);
    }

    runs_.clear();
    width_ = trailingWidth_ = 0;
    for (const TFormatInline* image : waitingFloats_) PlaceFloat(*image);
    waitingFloats_.clear();
}

void LineBuilder::ComputeLineMetrics(TFormatLine& line) {
    // Breaks and lone spaces add no height, so that rows of pictures touch. An empty line has its font's.
    const auto isVisible = [&](const TDtdVObj& run) {
        return !run.item->IsBreak() && (run.range.Length() > 1 || document_.text[run.range.start] != u' ');
    };
    const bool hasContent = std::ranges::any_of(runs_, isVisible);
    // A line with nothing but virtual breaks counts no run at all, gets height 0 and does not
    // advance the flow.
    const auto counts = [&](const TDtdVObj& run) {
        return hasContent ? isVisible(run) : run.item->kind != FormatKind::VirtualBreak;
    };

    int ascent = 0, descent = 0;
    // Items on the baseline come first, since their greatest ascent and descent set the height
    // that the other items are compared with.
    for (const TDtdVObj& run : runs_) {
        if (!counts(run) || !IsOnBaseline(run.item->TextStyle().verticalAlign)) continue;
        const Extent extent = ExtentOf(*run.item);
        ascent = std::max(ascent, extent.ascent);
        descent = std::max(descent, extent.height - extent.ascent);
    }
    for (const TDtdVObj& run : runs_) {
        if (!counts(run) || IsOnBaseline(run.item->TextStyle().verticalAlign)) continue;
        const Extent extent = ExtentOf(*run.item);
        if (extent.height <= ascent + descent) continue;
        // The extra height is split above and below. With ascent 12, descent 4 and an item 40
        // high, the ascent becomes 12 + 24 / 2 = 24 and the descent 16. Without any height so far,
        // the item brings its own ascent.
        ascent = ascent + descent == 0 ? extent.ascent : ascent + (extent.height - ascent - descent) / 2;
        descent = extent.height - ascent;
    }
    line.ascent = ascent;
    line.rect.height = LimitHeight(ascent + descent);

    // Positions need the final ascent and height, hence another pass. It covers the runs that
    // added no height too.
    for (TDtdVObj& run : runs_) {
        const Extent extent = ExtentOf(*run.item);
        switch (run.item->TextStyle().verticalAlign) {
            case VerticalAlign::Top:
            case VerticalAlign::TextTop:
                run.top = 0;
                break;
            case VerticalAlign::Middle:
                run.top = (line.rect.height - extent.height) / 2;
                break;
            case VerticalAlign::Bottom:
            case VerticalAlign::TextBottom:
                run.top = line.rect.height - extent.height;
                break;
            default:
                run.top = ascent - extent.ascent;
        }
    }
}

void LineBuilder::AlignLine(TFormatLine& line, bool endsParagraph) {
    const int spare = std::max(0, slot_.width - line.rect.width);
    TextAlign align = box_.style->textAlign;
    // The last line of a justified paragraph starts where the others do.
    const bool isAtStart = (align == TextAlign::Left && box_.style->hasAutoDirection) ||
                           (align == TextAlign::Justify && endsParagraph);
    if (isAtStart && isRightToLeft_) align = TextAlign::Right;
    if (align == TextAlign::Right) line.rect.x += spare;
    if (align == TextAlign::Center) line.rect.x += spare / 2;
    if (align != TextAlign::Justify || endsParagraph) return;

    const auto endsWithSpace = [&](const TDtdVObj& run) { return document_.text[run.range.end - 1] == u' '; };
    // The last run is left out, because its trailing spaces hang over the edge and are no gap.
    const int gaps = static_cast<int>(std::count_if(runs_.begin(), runs_.end() - 1, endsWithSpace));
    if (gaps == 0) return;
    int gap = 0;
    float shift = 0;
    for (TDtdVObj& run : runs_) {
        run.x += shift;
        if (gap == gaps || !endsWithSpace(run)) continue;
        // The remainder goes to the first gaps, one pixel each: 10 spare pixels over 3 gaps become
        // 4, 3 and 3. Every later run shifts by the sum so far.
        const auto extra = static_cast<float>(spare / gaps + (gap++ < spare % gaps ? 1 : 0));
        run.width += extra;
        shift += extra;
    }
    line.rect.width += spare;
}

// Sets the direction of the paragraph that starts with the current line.
void LineBuilder::StartParagraph() {
    isRightToLeft_ = box_.style->isRightToLeft;
    if (!box_.style->hasAutoDirection) return;
    const auto start = document_.text.begin() + runs_.front().range.start;
    // The search runs past the current line to the end of the paragraph, because the first letter
    // with a direction may come later. Text without one counts as left to right.
    const auto end = std::find_if(start, document_.text.end(), EndsParagraph);
    isRightToLeft_ =
        ubidi_getBaseDirection(std::to_address(start), static_cast<std::int32_t>(end - start)) == UBIDI_RTL;
}

void LineBuilder::SplitRunsByDirection() {
    levels_.clear();
    const auto isLeftToRight = [&](const TDtdVObj& run) {
        return std::ranges::none_of(document_.TextOf(run.range), RunsFromRightToLeft);
    };
    // The empty levels_ tell OrderRuns to leave the positions as they are.
    if (!isRightToLeft_ && std::ranges::all_of(runs_, isLeftToRight)) return;

    std::u16string text;
    for (const TDtdVObj& run : runs_) text += document_.TextOf(run.range);
    // ICU would start a new paragraph at these characters. Replacing them one for one keeps the
    // levels aligned with the text.
    std::ranges::replace_if(text, EndsParagraph, u' ');
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUBiDiPointer bidi(ubidi_open());
    ubidi_setPara(bidi.getAlias(), text.data(), static_cast<std::int32_t>(text.size()),
                  isRightToLeft_ ? 1 : 0, nullptr, &status);
    const UBiDiLevel* level = ubidi_getLevels(bidi.getAlias(), &status);
    // Nothing has been changed yet, so on failure the line stays whole and in text order.
    if (U_FAILURE(status)) return;

    std::vector<TDtdVObj> parts;
    width_ = 0;
    for (const TDtdVObj& run : runs_) {
        // Cuts the run wherever the level changes, with `level` pointing at the character at
        // `start`. In a left-to-right line, "abc ", three Hebrew letters and " def" become parts
        // with levels 0, 1 and 0.
        for (int start = run.range.start; start < run.range.end;) {
            int end = start;
            while (end < run.range.end && level[end - start] == *level) ++end;
            TDtdVObj& part = parts.emplace_back(run);
            part.range = {start, end};
            part.isRightToLeft = *level % 2 == 1;
            // A run that stays whole keeps its width, which for a picture comes from the item and
            // not from the font.
            if (part.range != run.range) {
                std::u16string_view shown = document_.TextOf(part.range);
                if (shown.back() == kLineEndChar) shown.remove_suffix(1);
                part.width = run.item->font->Width(shown);
            }
            part.x = width_;
            width_ += part.width;
            levels_.push_back(*level);
            level += end - start;
            start = end;
        }
    }
    runs_ = std::move(parts);
}

void LineBuilder::OrderRuns() {
    if (levels_.empty()) return;
    std::vector<std::int32_t> order(levels_.size());
    // ICU gives the run index for each place from left to right: levels 1, 2, 1 yield the order 2,
    // 1, 0.
    ubidi_reorderVisual(levels_.data(), static_cast<std::int32_t>(levels_.size()), order.data());
    // The spaces at the end of the line hang over its end.
    float x = isRightToLeft_ ? -trailingWidth_ : 0;
    for (const std::int32_t index : order) {
        runs_[index].x = x;
        x += runs_[index].width;
    }
}

void LineBuilder::PlaceFloat(const TFormatInline& image) {
    const TBoxStyleInfo& style = *image.element->boxStyle;
    const Sides<int>& margin = style.margin;
    // The flow reserves the space including the margins, while the line's rectangle covers only
    // the picture.
    const Rect outer = flow_.AddFloat(
        {image.size.width + margin.left + margin.right, image.size.height + margin.top + margin.bottom},
        style.floatSide);
    box_.floatLines.push_back(
        {.box = &box_,
         .range = image.range,
         .rect = {outer.x + margin.left, outer.y + margin.top, image.size.width, image.size.height},
         .ascent = image.size.height,
         .firstRun = static_cast<int>(box_.runs.size()),
         .runCount = 1});
    box_.runs.push_back(
        {.item = &image, .range = image.range, .width = static_cast<float>(image.size.width)});
}

}
