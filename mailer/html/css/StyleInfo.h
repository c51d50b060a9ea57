#pragma once

#include <cstddef>
#include <string_view>
#include <unordered_set>

#include "html/css/Values.h"
#include "html/parser/Colors.h"

// Computed styles. Equal styles exist once in a document, so they can be compared by address, and `id`
// (1, 2, 3 ... for each of the two kinds) can index a cache. Their texts are owned by the document.
namespace mailer::html {

struct TTextStyleInfo {
    std::string_view fontFamily; // The whole list; see SplitFontFamilies.
    std::string_view language;
    int fontSize = 15; // in pixels
    int fontWeight = 400;
    Color color = kBlack;
    Color background = kTransparent; // Set only by inline elements.
    bool isItalic = false;
    TextDecoration decoration = TextDecoration::None;
    VerticalAlign verticalAlign = VerticalAlign::Baseline; // A cell resets it for its content.
    WhiteSpace whiteSpace = WhiteSpace::Normal;
    Cursor cursor = Cursor::Auto;
    bool isInvisible = false; // "visibility: hidden" or "collapse"
    mutable int id = 0;

    bool operator==(const TTextStyleInfo& other) const;
    std::size_t Hash() const;
};

template <class Value>
struct Sides {
    Value top{}, right{}, bottom{}, left{};
    bool operator==(const Sides&) const = default;
};

struct Background {
    Color color = kTransparent;
    std::string_view image; // The address, or empty.
    BackgroundRepeat repeat = BackgroundRepeat::Repeat;
    bool isFixed = false;
    Length x{Unit::Percent, 0}, y{Unit::Percent, 0}; // Px or Percent
    bool operator==(const Background&) const = default;
};

struct TBoxStyleInfo {
    Length width, height; // Px, Percent or Auto
    Sides<int> margin, padding;
    Sides<int> borderWidth; // 0 where the border style is declared as "none" or "hidden".
    Sides<Color> borderColor;
    Background background;
    TextAlign textAlign = TextAlign::Left;
    bool isRightToLeft = false;
    bool hasAutoDirection = false; // Each paragraph runs in the direction of its first letter.
    VerticalAlign verticalAlign = VerticalAlign::Baseline; // For a cell: where its content is placed.
    Float floatSide = Float::None;
    ListStyleType listStyle = ListStyleType::Disc;
    bool isDisplayBlock = false; // "display: block" was declared.
    // These four are meaningful for tables.
    bool collapsesBorders = false;
    bool hasFixedLayout = false;
    int borderSpacing = 2;
    int cellPadding = 1;
    mutable int id = 0;

    bool operator==(const TBoxStyleInfo& other) const;
    std::size_t Hash() const;
};

// Owns one copy of each distinct style.
template <class Style>
class TStyleCollection {
public:
    // The result stays valid as long as the collection.
    const Style& Intern(const Style& style) {
        const auto [stored, isNew] = styles_.insert(style);
        if (isNew) stored->id = static_cast<int>(styles_.size());
        return *stored;
    }

private:
    struct Hasher {
        std::size_t operator()(const Style& style) const { return style.Hash(); }
    };
    std::unordered_set<Style, Hasher> styles_;
};

}
