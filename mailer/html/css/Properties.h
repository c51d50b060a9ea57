#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "html/parser/Tags.h"

// The vocabulary of the cascade: properties, the attributes that set them, and the defaults of each tag.
namespace mailer::html {

// clang-format off
enum class Property : std::uint8_t {
    // Shorthands. They are split when they are applied, so no element has a value for them.
    Background, BackgroundPosition, Border, BorderTop, BorderRight, BorderBottom, BorderLeft, BorderColor,
    BorderStyle, BorderWidth, Font, Margin, Padding, ListStyle,

    // These end up as fields of TTextStyleInfo and TBoxStyleInfo.
    Color, FontStyle, FontWeight, FontSize, FontFamily, TextDecoration, TextAlign, Direction, VerticalAlign,
    WhiteSpace, Visibility, Cursor, Lang, Display, Float, Width, Height,
    MarginTop, MarginRight, MarginBottom, MarginLeft,
    PaddingTop, PaddingRight, PaddingBottom, PaddingLeft,
    BorderTopWidth, BorderRightWidth, BorderBottomWidth, BorderLeftWidth,
    BorderTopStyle, BorderRightStyle, BorderBottomStyle, BorderLeftStyle,
    BorderTopColor, BorderRightColor, BorderBottomColor, BorderLeftColor,
    BackgroundColor, BackgroundImage, BackgroundRepeat, BackgroundAttachment,
    BackgroundPositionX, BackgroundPositionY,
    BorderCollapse, BorderSpacing, CellPadding, TableLayout, ListStyleType,

    // These are read with TCssTag::PropertyText and PropertyNumber. Most are named after their attribute.
    Link, Title, Id /* also NAME */, Class, Href, Target, Charset, HrefAddBrackets, Src, Alt, UseMap, Shape,
    Coords, CellBorder, ColSpan, RowSpan, Start, Prefix, LinePadding,
    InputType, Value, Checked, InputSize, MaxLength, Disabled, ReadOnly, AccessKey, TabIndex, OnFocus, OnBlur,
    OnSelect, OnChange, Accept, Rows, Cols, Multiple, SelectSize, Selected, Label, Action, Method, EncType,
    SpecialType, RelaValue, MaxVal, MinVal, Mask, ColInfo, Lists, Hint,
};
// clang-format on
inline constexpr std::size_t kPropertyCount = static_cast<std::size_t>(Property::Hint) + 1;

// Decides which values a declaration may have.
enum class ValueKind : std::uint8_t {
    Text, // anything
    Keyword,
    Integer,
    Length,
    Position,
    Color,
    Image,
    Attachment,
    TextAlign,
    FontStyle,
    FontWeight,
    FontFamily,
    BorderStyle,
    Composite,
    FourSided,
};

struct PropertyInfo {
    Property property;
    std::string_view name;
    ValueKind kind;
    std::string_view initial;
    bool isInherited = false;
};

const PropertyInfo& InfoOf(Property property);
std::optional<Property> PropertyByName(std::string_view name);
// Returns the properties that a shorthand sets. Sides are in the order top, right, bottom, left.
std::span<const Property> ComponentsOf(Property shorthand);
// Returns the property that an HTML attribute sets on a tag.
std::optional<Property> PropertyOfAttribute(std::string_view name, Tag tag);

struct TagDefault {
    Tag tag;
    Property property;
    std::string_view value;
};
std::span<const TagDefault> DefaultsOf(Tag tag);
// Returns the tag's default for the property, or else the property's initial value.
std::string_view DefaultValueText(Property property, Tag tag);

}
