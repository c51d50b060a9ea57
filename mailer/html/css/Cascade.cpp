/*
 * Works out the display kind, text style and box style of one element. SpecifiedValues first
 * settles which text counts for each property. ComputeTextStyle lays these values over the
 * parent's text style, and ComputeBoxStyle then needs the result for its font size, colour and
 * visibility. ApplyStyles runs these steps and stores pointers to the interned styles in the
 * element. A parent must be styled before its children, because they read its styles and its
 * declaredInBox.
 */
#include "html/css/Cascade.h"

#include <algorithm>
#include <array>
#include <functional>

#include "core/Ascii.h"
#include "html/css/Declarations.h"

namespace mailer::html {

namespace {

constexpr std::size_t IndexOf(Property property) { return static_cast<std::size_t>(property); }

// Returns true for the elements that the layout makes no box for. Their declarations pass through to the
// elements inside them.
bool HasNoBox(const TCssTag& element) {
    using enum DisplayKind;
    // Reads the kind that ApplyStyles has set, so it must not be asked earlier.
    return element.kind == Inline || element.kind == TableRow || element.kind == TableBody ||
           element.kind == NotDisplayed;
}

// The values that an element has by declaration or by its tag. All of them are valid; the others are empty.
class SpecifiedValues {
public:
    // Later writes win: first the defaults of the tag, then the declarations in the order of their
    // list. That order, not a comparison of weights, decides between two declarations of the same
    // property.
    SpecifiedValues(const TCssTag& element, bool isStandard) {
        // In standard mode a table takes its font size from its parent, so neither the tag's
        // default nor the default sheet may set it. A declaration of another weight still can.
        const auto isSizeReset = [&](Property property) {
            return isStandard && element.tag == Tag::Table && property == Property::FontSize;
        };
        // An A without an address is only a jump target and must not look like a link.
        const bool isAnchorOnly = element.tag == Tag::A && element.PropertyText(Property::Href).empty();
        for (const TagDefault& entry : DefaultsOf(element.tag)) {
            if (isAnchorOnly &&
                (entry.property == Property::Color || entry.property == Property::TextDecoration))
                continue;
            if (isSizeReset(entry.property)) continue;
            // If a row declares a colour, a default colour of the cell's tag is skipped here, and
            // the cell inherits the row's colour through its text style. Otherwise the default
            // would hide what the row declares.
            if (!element.parent || !element.parent->declaredInBox[IndexOf(entry.property)])
                values_[IndexOf(entry.property)] = entry.value;
        }
        int colorWeight = 0;
        for (const Declaration& declaration : element.declarations) {
            if (declaration.weight == kDefaultSheetWeight && isSizeReset(declaration.property)) continue;
            values_[IndexOf(declaration.property)] = declaration.value;
            // Stays 0 if the colour comes from the tag's default or is not set at all.
            if (declaration.property == Property::Color) colorWeight = declaration.weight;
        }
        if (element.tag == Tag::A) {
            const auto link = std::ranges::find(element.declarations, Property::Link, &Declaration::property);
            // A link colour needs a higher weight than the element's own colour. At weights 5 and
            // 5 the own colour stays, at 6 and 5 the link colour replaces it.
            if (link != element.declarations.end() && link->weight > colorWeight)
                values_[IndexOf(Property::Color)] = link->value;
        }
    }

    std::string_view operator[](Property property) const { return values_[IndexOf(property)]; }

    // Sets `field` if the property has a value.
    template <class Field, class Parser>
    void Read(Property property, Field& field, Parser parse) const {
        // Without a value the field keeps what it had, which is the inherited or the initial
        // value.
        const std::string_view value = (*this)[property];
        if (!value.empty()) Assign(field, parse(value));
    }

    template <class Value, class Parser>
    void ReadSides(Property shorthand, Sides<Value>& sides, Parser parse) const {
        // Relies on ComponentsOf giving the sides in the order top, right, bottom, left.
        const std::span<const Property> components = ComponentsOf(shorthand);
        Read(components[0], sides.top, parse);
        Read(components[1], sides.right, parse);
        Read(components[2], sides.bottom, parse);
        Read(components[3], sides.left, parse);
    }

private:
    template <class Field>
    static void Assign(Field& field, const Field& value) {
        field = value;
    }
    // Chosen for parsers that return an optional. An empty result means that the text says nothing
    // for this field, so the field is kept.
    template <class Field>
    static void Assign(Field& field, const std::optional<Field>& value) {
        field = value.value_or(field);
    }

    // The views point into texts held elsewhere, so this object must not outlive them.
    std::array<std::string_view, kPropertyCount> values_;
};

std::optional<bool> ParseIsInvisible(std::string_view text) {
    if (EqualNoCase(text, "visible")) return false;
    // An unknown word gives no result, so the inherited visibility stays.
    return EqualNoCase(text, "hidden") || EqualNoCase(text, "collapse") ? std::optional(true) : std::nullopt;
}

TTextStyleInfo ComputeTextStyle(const TCssTag& element, const SpecifiedValues& values) {
    // Inheritance is this copy: whatever is not read below stays as in the parent. The root starts
    // from the initial font family and the defaults of the structure.
    TTextStyleInfo style = element.parent
                               ? *element.parent->textStyle
                               : TTextStyleInfo{.fontFamily = InfoOf(Property::FontFamily).initial};
    values.Read(Property::Color, style.color, ParseTextColor);
    values.Read(Property::FontFamily, style.fontFamily, std::identity());
    values.Read(Property::FontStyle, style.isItalic, ParseFontStyle);
    values.Read(Property::FontWeight, style.fontWeight, ParseFontWeight);
    values.Read(Property::FontSize, style.fontSize, [&](std::string_view text) {
        // While this runs, style.fontSize is still the parent's size, so relative sizes refer to
        // the parent.
        return FontSizeToPixels(ParseLength(text).value_or(Length()), style.fontSize);
    });
    values.Read(Property::TextDecoration, style.decoration, [&](std::string_view text) {
        // An explicit "none" clears the inherited lines, and anything else is added to them. A
        // struck-out element in underlined text is thus meant to show both.
        const TextDecoration own = ParseTextDecoration(text);
        return own == TextDecoration::None ? own : JoinDecorations(style.decoration, own);
    });
    values.Read(Property::VerticalAlign, style.verticalAlign, ParseVerticalAlign);
    values.Read(Property::WhiteSpace, style.whiteSpace, ParseWhiteSpace);
    // Pages for browsers can hide BODY until a script has run.
    if (element.parent) values.Read(Property::Visibility, style.isInvisible, ParseIsInvisible);
    values.Read(Property::Cursor, style.cursor, ParseCursor);
    values.Read(Property::Lang, style.language, std::identity());
    // Inline elements and images keep the background of the text around them unless they set one.
    // Other kinds start transparent, since ComputeBackground gives the colour to their box. A line
    // break keeps what it inherits.
    if (element.kind == DisplayKind::Inline || element.kind == DisplayKind::Image)
        values.Read(Property::BackgroundColor, style.background, ParseColor);
    else if (element.kind != DisplayKind::LineBreak)
        style.background = kTransparent;
    return style;
}

Background ComputeBackground(const SpecifiedValues& values, int fontSize) {
    Background background;
    values.Read(Property::BackgroundColor, background.color, ParseColor);
    background.image = ParseImageSource(values[Property::BackgroundImage]);
    // The remaining properties only matter for an image.
    if (background.image.empty()) return background;
    values.Read(Property::BackgroundRepeat, background.repeat, ParseBackgroundRepeat);
    background.isFixed = EqualNoCase(values[Property::BackgroundAttachment], "fixed");

    std::string_view x = values[Property::BackgroundPositionX], y = values[Property::BackgroundPositionY];
    if (y.empty()) y = x;
    // The keywords may come in either order. "top left" arrives as x = top and y = left, and the
    // swap puts each on its own axis.
    if (EqualNoCase(x, "top") || EqualNoCase(x, "bottom") || EqualNoCase(y, "left") ||
        EqualNoCase(y, "right"))
        std::swap(x, y);
    const auto read = [fontSize](std::string_view text, LengthMode mode, Length& position) {
        const Length length = ConvertToPixels(ParseLength(text, mode).value_or(Length()), fontSize);
        // Text that gives no usable length leaves the initial position in place.
        if (length.unit != Unit::Auto) position = length;
    };
    read(x, LengthMode::Horizontal, background.x);
    read(y, LengthMode::Vertical, background.y);
    return background;
}

std::optional<bool> ParseIsRightToLeft(std::string_view text) {
    if (EqualNoCase(text, "rtl")) return true;
    // "auto" counts as left to right here. ComputeBoxStyle records it separately in
    // hasAutoDirection.
    return EqualNoCase(text, "ltr") || EqualNoCase(text, "auto") ? std::optional(false) : std::nullopt;
}

TBoxStyleInfo ComputeBoxStyle(const TCssTag& element, const SpecifiedValues& values,
                              const TTextStyleInfo& text) {
    const int fontSize = text.fontSize;
    const auto pixels = [fontSize](std::string_view value) {
        return LengthToPixels(ParseLength(value).value_or(Length()), fontSize);
    };
    const auto size = [fontSize](std::string_view value) {
        const Length length = ConvertToPixels(ParseLength(value).value_or(Length()), fontSize);
        // A negative size is treated as if none were given.
        return length.value < 0 ? Length() : length;
    };
    TBoxStyleInfo style;
    values.Read(Property::Width, style.width, size);
    values.Read(Property::Height, style.height, size);
    values.ReadSides(Property::Margin, style.margin, pixels);
    values.ReadSides(Property::Padding, style.padding, pixels);
    values.ReadSides(Property::BorderWidth, style.borderWidth, pixels);
    // Must follow the widths, as it sets them to 0 again where the style draws no line. A width of
    // 5 with the style "none" ends as 0. The comparison relies on BorderStyle listing the styles
    // without a line first, up to Hidden.
    values.ReadSides(Property::BorderStyle, style.borderWidth, [](std::string_view value) {
        return ParseBorderStyle(value) <= BorderStyle::Hidden ? std::optional(0) : std::nullopt;
    });
    values.ReadSides(Property::BorderColor, style.borderColor, ParseColor);
    // The colour of a rule is that of its line, which is drawn by the top and bottom borders.
    if (element.tag == Tag::Hr && element.IsDeclared(Property::Color))
        style.borderColor.top = style.borderColor.bottom = text.color;
    // An invisible element loses its borders and background but keeps its size, margin and
    // padding, so it still takes up its space.
    if (text.isInvisible)
        style.borderWidth = {};
    else
        style.background = ComputeBackground(values, fontSize);

    // A cell aligns like its row, even where the row is left out.
    const bool lacksRow = element.tag == Tag::Td && element.parent->tag == Tag::Table;
    if (element.parent) {
        style.isRightToLeft = element.parent->boxStyle->isRightToLeft;
        style.hasAutoDirection = element.parent->boxStyle->hasAutoDirection;
    }
    // The side where lines start in the inherited direction, noted before the element's own
    // direction is read.
    const TextAlign startBefore = style.isRightToLeft ? TextAlign::Right : TextAlign::Left;
    style.textAlign = element.parent && !lacksRow ? element.parent->boxStyle->textAlign : startBefore;
    values.Read(Property::Direction, style.isRightToLeft, ParseIsRightToLeft);
    // This parser returns a plain bool, so any declared direction other than "auto" also clears an
    // inherited flag.
    values.Read(Property::Direction, style.hasAutoDirection,
                [](std::string_view text) { return EqualNoCase(text, "auto"); });
    const TextAlign start = style.isRightToLeft ? TextAlign::Right : TextAlign::Left;
    // Alignment at the start follows a change of direction. Left from a left-to-right parent
    // becomes Right in a right-to-left element, while Center stays. It comes before TextAlign is
    // read, so that a declared "left" is not turned round.
    if (style.textAlign == startBefore) style.textAlign = start;
    values.Read(Property::TextAlign, style.textAlign, ParseTextAlign);
    // Start and End are replaced by real sides here, so children inherit a side and not a word
    // that depends on direction.
    if (style.textAlign == TextAlign::Start) style.textAlign = start;
    if (style.textAlign == TextAlign::End)
        style.textAlign = style.isRightToLeft ? TextAlign::Left : TextAlign::Right;
    style.verticalAlign = text.verticalAlign;
    values.Read(Property::Float, style.floatSide, ParseFloat);
    values.Read(Property::ListStyleType, style.listStyle, ParseListStyleType);
    style.isDisplayBlock = EqualNoCase(values[Property::Display], "block");
    style.collapsesBorders = EqualNoCase(values[Property::BorderCollapse], "collapse");
    style.hasFixedLayout = EqualNoCase(values[Property::TableLayout], "fixed");
    values.Read(Property::BorderSpacing, style.borderSpacing, pixels);
    values.Read(Property::CellPadding, style.cellPadding, pixels);
    return style;
}

// Buttons in mail are links with a padding. Without one, "inline-block" looks like running text.
bool IsButton(const TCssTag& element, const SpecifiedValues& values) {
    // Padding on the left or at the top is enough to count as a button.
    return EqualNoCase(values[Property::Display], "inline-block") &&
           (element.IsDeclared(Property::PaddingLeft) || element.IsDeclared(Property::PaddingTop));
}

}

void Cascade::ApplyStyles(TCssTag& element) {
    // Text has no declarations of its own to apply. It shares its parent's styles, so it must have
    // a parent.
    if (element.tag == Tag::Text) {
        element.textStyle = element.parent->textStyle;
        element.boxStyle = element.parent->boxStyle;
        return;
    }
    const SpecifiedValues values(element, isStandard);
    // The kind has to be final before the styles are computed, because ComputeTextStyle depends on
    // it.
    element.kind = InfoOf(element.tag).display;
    if (element.kind == DisplayKind::Inline && EqualNoCase(values[Property::Display], "block"))
        element.kind = DisplayKind::Block;
    // An element just turned into a block is no longer Inline, so it cannot become a button as
    // well.
    if (element.kind == DisplayKind::Inline && IsButton(element, values))
        element.kind = DisplayKind::InlineBlock;

    TTextStyleInfo text = ComputeTextStyle(element, values);
    element.boxStyle = &boxStyles_.Intern(ComputeBoxStyle(element, values, text));
    // The box style has already taken the cell's vertical alignment. The text goes back to the
    // baseline, or the elements in the cell would inherit the alignment and apply it a second
    // time. This must therefore stay between the two Intern calls.
    if (element.kind == DisplayKind::TableCell) text.verticalAlign = VerticalAlign::Baseline;
    element.textStyle = &textStyles_.Intern(text);

    // An element with a box ends the passing on: its children inherit from its styles, and the set
    // they see is empty.
    element.declaredInBox.reset();
    if (!HasNoBox(element)) return;
    // Adds to what the parent passes on. With a colour declared on a row body and an alignment on
    // the row, the cells see both as declared.
    element.declaredInBox = element.parent->declaredInBox;
    for (const Declaration& declaration : element.declarations)
        if (InfoOf(declaration.property).isInherited)
            element.declaredInBox.set(IndexOf(declaration.property));
}

}
