#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "html/css/CssTag.h"
#include "html/layout/Geometry.h"
#include "html/layout/LayoutHost.h"

// The format object tree: boxes that contain boxes and inline items, and the lines that show the items.
//
// Ownership runs one way. The StyledDocument owns tokenizer nodes, styled tags and styles. Each box owns its
// children, lines and visual runs, and only borrows styled tags and fonts. The tree is built once
// (TreeBuilder); each layout (BoxLayout) rewrites the geometry, the lines and the runs. All other code only
// reads it.
namespace mailer::html {

enum class FormatKind : std::uint8_t {
    // Boxes
    Box,
    Body,
    Table,
    Cell,
    List,
    ListItem,
    Quote,
    // Inline items
    Text,
    Image,
    Break,        // BR
    VirtualBreak, // Ends inline content that a box follows or that is the last in its box.
    InlineBox,
    Input,
};

// The characters that items other than text have in the document's text.
inline constexpr char16_t kBreakChar = 1;
inline constexpr char16_t kObjectChar = 0xFFFC;
// A line end that preformatted text keeps.
inline constexpr char16_t kLineEndChar = u'\n';
constexpr bool EndsParagraph(char16_t character) {
    return character == kBreakChar || character == kLineEndChar;
}

struct TFormatBox;

struct TFormatObj {
    TFormatObj(FormatKind itsKind, const TCssTag& itsElement) : kind(itsKind), element(&itsElement) {}
    virtual ~TFormatObj() = default;

    bool IsBox() const { return kind <= FormatKind::Quote; }
    const TTextStyleInfo& TextStyle() const { return *element->textStyle; }

    // The caller has checked `kind`.
    template <class Derived>
    const Derived& As() const {
        return static_cast<const Derived&>(*this);
    }
    template <class Derived>
    Derived& As() {
        return static_cast<Derived&>(*this);
    }

    FormatKind kind;
    const TCssTag* element;
    TFormatBox* parent = nullptr; // Null for the body.
    TextRange range;              // The object's part of the document's text.
};

// A piece of an inline item that is never broken. It starts where the previous word of the item ends.
struct Word {
    int end = 0;
    float width = 0; // Includes trailing spaces. Items other than text have their width in `size`.
    std::uint8_t trailingSpaces = 0;
    bool isBreakable = false; // A line may end after the word.
    bool isHardBreak = false; // A line must end after the word.
};

// Text, a line break, or the base of the other inline items.
struct TFormatInline : TFormatObj {
    using TFormatObj::TFormatObj;

    bool IsBreak() const { return kind == FormatKind::Break || kind == FormatKind::VirtualBreak; }
    bool IsFloated() const {
        return kind == FormatKind::Image && element->boxStyle->floatSide != Float::None;
    }

    // The boxes around the item were left out, so its colours may lack the background they were made for.
    bool isFlat = false;
    const TDtdFont* font = nullptr;
    int link = -1;                    // An index into FormatDocument::links, or -1.
    int control = -1;                 // The host's id of an input or an image button, or -1.
    std::string_view anchor;          // The ID or NAME of an element that starts here.
    int firstWord = 0, wordCount = 0; // In FormatDocument::words.
    Size size;                        // The outer size of an image, input or inline box.
    int descent = 0;                  // How far an input reaches below the baseline.
};

struct TFormatIMG : TFormatInline {
    explicit TFormatIMG(const TCssTag& itsElement) : TFormatInline(FormatKind::Image, itsElement) {}

    // The side of the glyph that marks a missing picture.
    static constexpr int kPlaceholderSize = 16;

    std::string source;
    std::u16string alt;
    float altWidth = 0;
    Sides<int> margin, border; // Inside the size. A floated image keeps its margin outside.
    bool isAvailable = false;
    bool showsPlaceholder = false;
};

// A visual object: the part of one inline item that is on one line.
struct TDtdVObj {
    const TFormatInline* item = nullptr;
    TextRange range;
    float x = 0, width = 0; // `x` is relative to the line.
    int top = 0;            // Where the item's own height starts, relative to the line.
    bool isRightToLeft = false;
};

struct TFormatLine {
    const TFormatBox* box = nullptr;
    TextRange range;
    Rect rect; // Relative to the box, after alignment.
    int ascent = 0;
    int firstRun = 0, runCount = 0;

    std::span<const TDtdVObj> Runs() const;
    // Both return document coordinates.
    Rect Bounds() const;
    Rect RunBounds(const TDtdVObj& run) const;
};

// The narrowest width without overflow, and the width at which no line wraps.
struct WidthRange {
    int min = 0, max = 0;
};

struct TFormatBox : TFormatObj {
    TFormatBox(FormatKind itsKind, const TCssTag& itsElement)
        : TFormatObj(itsKind, itsElement), style(itsElement.boxStyle) {}

    // Border plus padding.
    int InsetLeft() const { return style->borderWidth.left + style->padding.left; }
    int InsetRight() const { return style->borderWidth.right + style->padding.right; }
    int InsetTop() const { return style->borderWidth.top + style->padding.top; }
    int InsetBottom() const { return style->borderWidth.bottom + style->padding.bottom; }
    bool IsFloated() const { return style->floatSide != Float::None; }
    // Returns the border box in document coordinates.
    Rect Bounds() const { return {origin.x, origin.y, rect.width, rect.height}; }
    // Returns the box's own background colour, or else that of the nearest ancestor that has one.
    Color GetBackgroundColor() const;
    // Returns the first line in the box or its descendants, or null.
    const TFormatLine* FindFirstLine() const;

    const TBoxStyleInfo* style; // The element's style after the adjustments for cells, lists and quotes.
    bool isImplicit = false;    // A cell or list that the document left out.
    std::vector<std::unique_ptr<TFormatObj>> children;
    std::vector<TFormatBox*> boxes; // The child boxes and the contents of inline boxes.

    // The results of the last layout.
    Rect rect;                      // The border box, relative to the parent.
    Point origin;                   // The top left of `rect` in document coordinates.
    int contentHeight = 0;          // The height that the content needs, with borders and paddings.
    int contentShift = 0;           // How far a cell's vertical alignment moves its lines and boxes down.
    std::vector<TFormatLine> lines; // From top to bottom.
    std::vector<TFormatLine> floatLines; // One for each floated image.
    std::vector<TDtdVObj> runs;

    // The content's widths, valid while `widthsVersion` equals FormatDocument::version.
    WidthRange widths;
    int widthsVersion = -1;
};

struct TFormatInlineBox : TFormatInline {
    explicit TFormatInlineBox(const TCssTag& itsElement) : TFormatInline(FormatKind::InlineBox, itsElement) {}

    std::unique_ptr<TFormatBox> content;
};

struct TFormatList : TFormatBox {
    explicit TFormatList(const TCssTag& itsElement) : TFormatBox(FormatKind::List, itsElement) {}

    int start = 1;
};

// A list item with its marker, or a quote with the prefix of its lines.
struct TFormatPrefixedBox : TFormatBox {
    using TFormatBox::TFormatBox;

    // Returns the bounds of the first line, which has the marker beside it. For an item without lines, it
    // returns where that line would be.
    Rect MarkedLine() const;

    const TDtdFont* font = nullptr;
    std::u16string prefix;
    int prefixWidth = 0;
};

struct TFormatListLine : TFormatPrefixedBox {
    explicit TFormatListLine(const TCssTag& itsElement)
        : TFormatPrefixedBox(FormatKind::ListItem, itsElement) {}

    int number = 0;
};

struct TFormatQuote : TFormatPrefixedBox {
    explicit TFormatQuote(const TCssTag& itsElement) : TFormatPrefixedBox(FormatKind::Quote, itsElement) {}
};

struct GridArea {
    int row = 0, column = 0, rowSpan = 1, columnSpan = 1;
    bool operator==(const GridArea&) const = default;
};

struct TFormatCell : TFormatBox {
    explicit TFormatCell(const TCssTag& itsElement) : TFormatBox(FormatKind::Cell, itsElement) {}

    GridArea written; // As the document placed it.
    GridArea area;    // Without the rows and columns in which no cell starts. Set by the layout.
};

struct TableColumn {
    int min = 0, max = 0;
    int fixed = 0; // The width in pixels that a cell asks for, or 0.
};

// The children are the cells, row by row.
struct TFormatTable : TFormatBox {
    explicit TFormatTable(const TCssTag& itsElement) : TFormatBox(FormatKind::Table, itsElement) {}

    int spacing = 0;
    int rowCount = 0;
    std::vector<TableColumn> columns;

    // What the cells were last laid out for. A layout with the same values skips the table's content.
    struct LayoutKey {
        int version = -1;
        int minHeight = 0;
        std::vector<int> columnWidths;
        bool operator==(const LayoutKey&) const = default;
    };
    LayoutKey laidOutFor;
};

}
