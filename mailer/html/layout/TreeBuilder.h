#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "html/css/StyledDocument.h"
#include "html/layout/FormatDocument.h"

namespace mailer::html {

// Walks a finished StyledDocument and creates its format objects, one element at a time. The tree can be
// laid out between any two steps.
class TreeBuilder {
public:
    // Content beyond one of these limits is shown without boxes, and the document counts as simplified.
    static constexpr int kMaxFormattedLength = 3'000'000;
    static constexpr int kMaxColumns = 1'000;
    static constexpr int kMaxGridPlaces = 2'000'000;
    // After this many line ends in preformatted text, further ones count as spaces.
    static constexpr int kMaxKeptLineEnds = 1'000'000;
    static constexpr int kMaxSpan = 100;

    // Returns the text of a run in another reading, or nothing to keep it.
    using Recoder =
        std::function<std::optional<std::string>(std::string_view text, std::string_view language)>;

    TreeBuilder(StyledDocument& source, FormatDocument& document, LayoutHost& host, LayoutOptions options,
                int printedBorderWidth, Recoder recoder);

    // Handles the next element. Returns false once the tree is complete. An element that fails is left out.
    bool Step();
    // Completes the tree without the elements that have not been handled yet.
    void Stop();

private:
    struct Frame {
        const TCssTag* element = nullptr;
        std::size_t nextChild = 0;
        TFormatBox* outerBox = nullptr; // The box to return to, if the element opened one.
        bool isRow = false;
        bool breaksAfter = false;
        bool isFlat = false; // Descendants get no boxes.
        const TCssTag* form = nullptr;
    };
    // Where the next cell of an open table goes.
    struct OpenTable {
        TFormatTable* table = nullptr;
        const TCssTag* row = nullptr; // Null between rows.
        int rowIndex = -1;
        int nextColumn = 0;
        std::vector<int> firstFreeRow; // For each column, the first row that no cell covers.
    };

    void OpenNode(Frame& frame);
    void CloseNode(const Frame& frame);
    void OpenContainer(Frame& frame);

    TFormatBox& OpenBox(std::unique_ptr<TFormatBox> box, TBoxStyleInfo style);
    void CloseBox();
    void OpenBlock(const TCssTag& element);
    void OpenInlineBlock(const TCssTag& element);
    void OpenList(const TCssTag& element, bool isImplicit);
    void OpenListItem(const TCssTag& element);
    void OpenQuote(const TCssTag& element);
    void OpenTableBox(const TCssTag& element);
    void OpenRow(const TCssTag& element);
    bool OpenCell(const TCssTag& element, bool isImplicit);
    void CloseImplicitCell();
    void EnsureCell();
    void FlattenTable();
    void BuildImageMap(const TCssTag& element);

    void OpenText(const TCssTag& element);
    void AppendCharacters(std::string_view text, WhiteSpace whiteSpace);
    void OpenImage(const TCssTag& element, int control = -1);
    void OpenFormControl(const TCssTag& element, const TCssTag* form);
    TFormatInline& AddItem(std::unique_ptr<TFormatInline> item, int start);
    TFormatInline& AddObject(std::unique_ptr<TFormatInline> item);
    void AddBreak(FormatKind kind, const TCssTag& element);
    void EndParagraph();
    void DropTrailingSpace();
    void MeasureItems();

    const TDtdFont& FontOf(const TCssTag& element);
    int LinkOf(const TCssTag& element);

    StyledDocument& source_;
    FormatDocument& document_;
    LayoutHost& host_;
    LayoutOptions options_;
    int printedBorderWidth_;
    Recoder recoder_;

    std::vector<Frame> frames_;
    std::vector<OpenTable> tables_;
    TFormatBox* box_ = nullptr;
    std::vector<const TDtdFont*> fonts_; // By the id of the text style.
    std::unordered_map<const TCssTag*, int> links_;
    std::string_view pendingAnchor_;
    std::size_t measuredItems_ = 0;
    int gridPlaces_ = 0;
    int keptLineEnds_ = 0;
    bool isParagraphOpen_ = false; // Inline content is waiting for its break.
    bool isAfterSpace_ = true;     // Collapsible white space is dropped here.
    bool isTooLong_ = false;
};

}
