#pragma once

#include <vector>

#include "html/layout/Flow.h"
#include "html/layout/FormatDocument.h"

namespace mailer::html {

// Pours the inline items of one box into lines.
class LineBuilder {
public:
    LineBuilder(const FormatDocument& document, Flow& flow);

    // Items other than text must have their size.
    void FlowInline(TFormatInline& item);
    // Ends the current line, if there is one.
    void Finish();

private:
    struct Piece {
        TFormatInline* item;
        TextRange range;
        float width, trailingWidth;
    };

    void PlacePieces();
    void CloseLine(bool endsParagraph);
    void ComputeLineMetrics(TFormatLine& line);
    void AlignLine(TFormatLine& line, bool endsParagraph);
    void StartParagraph();
    // Splits the runs where the direction of the text changes, and sets their levels.
    void SplitRunsByDirection();
    // Moves the runs from the order of the text to the order on the screen.
    void OrderRuns();
    void PlaceFloat(const TFormatInline& image);

    const FormatDocument& document_;
    Flow& flow_;
    TFormatBox& box_;
    int linePadding_ = 0;

    std::vector<Piece> pieces_;                       // The words since the last break opportunity.
    std::vector<TDtdVObj> runs_;                      // The current line.
    std::vector<const TFormatInline*> waitingFloats_; // They start below the current line.
    std::vector<std::uint8_t>
        levels_; // The Unicode embedding level of each run, if any runs from right to left.
    bool isParagraphStart_ = true, isRightToLeft_ = false; // The direction of the current paragraph.
    Rect slot_;
    float width_ = 0, trailingWidth_ = 0;
};

}
