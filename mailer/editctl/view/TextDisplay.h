#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "editctl/buffer/TextProcessor.h"
#include "editctl/view/LineLayout.h"

namespace mailer::editctl {

// Lays out the lines of a text when they are needed. Until then a line has an estimated size, so opening a
// text or changing the width costs no shaping. Positions are the same whether lines are wrapped or not.
class TextDisplay final : public IEditTextDisplayProcessor, private TEditTextNotificator {
public:
    explicit TextDisplay(const TStdTextProcessor& text);

    const LayoutRules& Rules() const { return rules_; }
    // Layouts that were handed out earlier must not be used afterwards.
    void SetRules(LayoutRules rules);

    // Also works for virtual lines.
    std::shared_ptr<LineLayout> Layout(int line);
    // Measures the line.
    int GetLineHeight(int line) { return Layout(line)->Size().height(); }
    // Returns the height of one row of ordinary text.
    int RowHeight() const { return rowHeight_; }

    // These use estimates for the lines that were not measured yet.
    std::int64_t GetLineTop(int line);
    int LineFromY(std::int64_t y);
    int GetMaxWidth();

    TextSpan RowAt(TextPos position) override;
    int ColumnToX(TextPos position) override;
    int XToColumn(TextPos inRow, int x) override;
    int GetCharWidth(int line) override;

private:
    struct LineSize {
        int width = 0, height = 0;
    };

    void TextReplaced(const TextChange& change) override;
    void TextReset() override;
    LineSize Estimate(int line) const;
    void SetSize(int line, LineSize size);
    void MoveMark(int line);
    void ShiftLayouts(const TextChange& change);

    LayoutRules rules_;
    int rowHeight_ = 1;
    qreal charWidth_ = 1;
    std::map<int, std::shared_ptr<LineLayout>> layouts_;
    bool usedSinceShift_ = false;
    GapVector<LineSize> sizes_;
    std::int64_t totalHeight_ = 0;
    // The top of one line is known; others are found by walking from there.
    int markLine_ = 0;
    std::int64_t markTop_ = 0;
    int maxWidth_ = 0;
    bool maxWidthIsExact_ = true; // otherwise it may be too large
};

}
