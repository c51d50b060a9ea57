/*
 * Holds the constant tables of properties, shorthands, attributes and tag defaults, and answers
 * lookups in them. A name from a style text, or an attribute name together with its tag, becomes a
 * Property. That value then selects the row with the kind of value and the initial text, and for a
 * shorthand the properties that it sets. A default is looked up among the rows of the tag first
 * and then in the row of the property. Nothing here changes at run time, so lookups need no order,
 * and the returned spans and references stay valid for the whole run.
 */
#include "html/css/Properties.h"

#include <algorithm>
#include <array>

#include "core/NameTable.h"

namespace mailer::html {

namespace {

using enum Property;
using Kind = ValueKind;
// Names the last value of a row in kProperties. The rows from Color to Lang give it, and the
// others leave that field at its default.
constexpr bool kInherited = true;

// The rows are in the order of enum Property. Names that start with "-" belong to attributes.
constexpr PropertyInfo kProperties[] = {
    {Background, "background", Kind::Composite},
    {BackgroundPosition, "background-position", Kind::Composite},
    {Border, "border", Kind::Composite},
    {BorderTop, "border-top", Kind::Composite},
    {BorderRight, "border-right", Kind::Composite},
    {BorderBottom, "border-bottom", Kind::Composite},
    {BorderLeft, "border-left", Kind::Composite},
    {BorderColor, "border-color", Kind::FourSided},
    {BorderStyle, "border-style", Kind::FourSided},
    {BorderWidth, "border-width", Kind::FourSided},
    {Font, "font", Kind::Composite},
    {Margin, "margin", Kind::FourSided},
    {Padding, "padding", Kind::FourSided},
    {ListStyle, "list-style", Kind::Composite},

    {Color, "color", Kind::Color, "black", kInherited},
    {FontStyle, "font-style", Kind::FontStyle, "normal", kInherited},
    {FontWeight, "font-weight", Kind::FontWeight, "normal", kInherited},
    {FontSize, "font-size", Kind::Length, "15", kInherited},
    {FontFamily, "font-family", Kind::FontFamily, "times new roman", kInherited},
    {TextDecoration, "text-decoration", Kind::Keyword, "none", kInherited},
    {TextAlign, "text-align", Kind::TextAlign, "left", kInherited},
    {Direction, "direction", Kind::Keyword, "ltr", kInherited},
    {VerticalAlign, "vertical-align", Kind::Keyword, "baseline", kInherited},
    {WhiteSpace, "white-space", Kind::Keyword, "normal", kInherited},
    {Visibility, "visibility", Kind::Keyword, "visible", kInherited},
    {Cursor, "cursor", Kind::Keyword, "auto", kInherited},
    {Lang, "lang", Kind::Keyword, "", kInherited},
    {Display, "display", Kind::Keyword, "inline"},
    {Float, "float", Kind::Keyword, "none"},
    {Width, "width", Kind::Length, "auto"},
    {Height, "height", Kind::Length, "auto"},
    {MarginTop, "margin-top", Kind::Length, "0"},
    {MarginRight, "margin-right", Kind::Length, "0"},
    {MarginBottom, "margin-bottom", Kind::Length, "0"},
    {MarginLeft, "margin-left", Kind::Length, "0"},
    {PaddingTop, "padding-top", Kind::Length, "0"},
    {PaddingRight, "padding-right", Kind::Length, "0"},
    {PaddingBottom, "padding-bottom", Kind::Length, "0"},
    {PaddingLeft, "padding-left", Kind::Length, "0"},
    {BorderTopWidth, "border-top-width", Kind::Length, "0"},
    {BorderRightWidth, "border-right-width", Kind::Length, "0"},
    {BorderBottomWidth, "border-bottom-width", Kind::Length, "0"},
    {BorderLeftWidth, "border-left-width", Kind::Length, "0"},
    {BorderTopStyle, "border-top-style", Kind::BorderStyle, "none"},
    {BorderRightStyle, "border-right-style", Kind::BorderStyle, "none"},
    {BorderBottomStyle, "border-bottom-style", Kind::BorderStyle, "none"},
    {BorderLeftStyle, "border-left-style", Kind::BorderStyle, "none"},
    {BorderTopColor, "border-top-color", Kind::Color, "black"},
    {BorderRightColor, "border-right-color", Kind::Color, "black"},
    {BorderBottomColor, "border-bottom-color", Kind::Color, "black"},
    {BorderLeftColor, "border-left-color", Kind::Color, "black"},
    {BackgroundColor, "background-color", Kind::Color, "transparent"},
    {BackgroundImage, "background-image", Kind::Image, "none"},
    {BackgroundRepeat, "background-repeat", Kind::Keyword, "repeat"},
    {BackgroundAttachment, "background-attachment", Kind::Attachment, "scroll"},
    {BackgroundPositionX, "background-position-x", Kind::Position, "0"},
    {BackgroundPositionY, "background-position-y", Kind::Position, "0"},
    {BorderCollapse, "border-collapse", Kind::Keyword, "separate"},
    {BorderSpacing, "border-spacing", Kind::Length, "2"},
    {CellPadding, "-2", Kind::Length, "1"},
    {TableLayout, "table-layout", Kind::Keyword, "auto"},
    {ListStyleType, "list-style-type", Kind::Keyword, "disc"},

    {Link, "link", Kind::Color},
    {Title, "titlefortitle", Kind::Text},
    {Id, "id", Kind::Text},
    {Class, "class", Kind::Text},
    {Href, "href", Kind::Text},
    {Target, "-f", Kind::Text},
    {Charset, "-o", Kind::Text},
    {HrefAddBrackets, "href-add-brackets", Kind::Text, "YES"},
    {Src, "src", Kind::Text},
    {Alt, "alt", Kind::Text},
    {UseMap, "usemap", Kind::Text},
    {Shape, "shape", Kind::Text, "POLY"},
    {Coords, "coords", Kind::Text},
    {CellBorder, "-r", Kind::Length, "0"},
    {ColSpan, "colspan", Kind::Length, "1"},
    {RowSpan, "rowspan", Kind::Length, "1"},
    {Start, "-4", Kind::Length, "1"},
    {Prefix, "prefix", Kind::Text, ">"},
    {LinePadding, "linepadding", Kind::Integer, "0"},
    {InputType, "-w", Kind::Keyword},
    {Value, "-q", Kind::Text},
    {Checked, "-=", Kind::Text, "NOT"},
    {InputSize, "-size", Kind::Integer, "0"},
    {MaxLength, "-1", Kind::Integer, "0"},
    {Disabled, "-9", Kind::Text, "NOT"},
    {ReadOnly, "-t", Kind::Text, "NOT"},
    {AccessKey, "-7", Kind::Text},
    {TabIndex, "-6", Kind::Integer, "0"},
    {OnFocus, "-5", Kind::Text},
    {OnBlur, "-u", Kind::Text},
    {OnSelect, "-3", Kind::Text},
    {OnChange, "-0", Kind::Text},
    {Accept, "-8", Kind::Text},
    {Rows, "rows", Kind::Integer, "0"},
    {Cols, "cols", Kind::Integer, "0"},
    {Multiple, "-a", Kind::Text, "NOT"},
    {SelectSize, "-]", Kind::Integer, "4"},
    {Selected, "-y", Kind::Text, "NOT"},
    {Label, "label", Kind::Text},
    {Action, "-[", Kind::Text},
    {Method, "-e", Kind::Text},
    {EncType, "-p", Kind::Text, "GET"},
    {SpecialType, "specialtype", Kind::Text},
    {RelaValue, "relavalue", Kind::Text},
    {MaxVal, "--2", Kind::Integer, "-1"},
    {MinVal, "--3", Kind::Integer, "1"},
    {Mask, "--1", Kind::Text},
    {ColInfo, "colinfo", Kind::Text},
    {Lists, "lists", Kind::Text},
    {Hint, "hint", Kind::Text},
};

// InfoOf uses the enum value as an index, so a row in the wrong place would silently give one
// property the name, kind and initial value of another. A property that is added to the enum but
// not here, or at a different position, stops the build: either a comparison fails, or the loop
// reads past the end of the array, which a constant expression does not allow.
static_assert([] {
    for (std::size_t i = 0; i < kPropertyCount; ++i)
        if (kProperties[i].property != static_cast<Property>(i)) return false;
    return true;
}());

// Built from kProperties during compilation, so a new row there can be found by name without a
// second list to maintain. Each row goes in, including shorthands and the properties of
// attributes. ParseDeclarations therefore finds "margin" and "colspan" in a style text just as it
// finds "color".
constexpr auto kPropertiesByName = [] {
    using Table = NameTable<Property, kPropertyCount>;
    std::array<Table::Entry, kPropertyCount> entries{};
    for (std::size_t i = 0; i < kPropertyCount; ++i)
        entries[i] = {kProperties[i].name, kProperties[i].property};
    return Table(entries);
}();

// A shorthand with the properties that it sets. A component may itself be a shorthand, as
// BorderWidth is for Border, but no chain may lead back to its start, because ApplyDeclaration
// follows it by recursion.
struct Shorthand {
    Property property;
    // Only this many components are meaningful. The unused places of the array hold the enumerator
    // with the value 0, which is Background, so a loop over the whole array would meet a property
    // that does not belong to the shorthand.
    std::size_t count;
    // Six is the length of the longest list, that of Background. A longer one does not compile
    // until this size is raised.
    std::array<Property, 6> components;
};

// Counts the components itself, so `count` cannot disagree with the list. The arguments after the
// first have to be of type Property, since the braces convert nothing else to it.
template <class... Components>
constexpr Shorthand Sets(Property property, Components... components) {
    return {property, sizeof...(components), {components...}};
}

// The order within a row matters. ApplyComposite offers a word to the components from left to
// right, so "background-position: 5px 10px" sets X to 5px and Y to 10px. FontFamily comes last in
// Font because it takes the rest of the value, and style, weight and size must have had their
// chance before. The rows of four-sided properties have to run top, right, bottom, left, as
// ApplyFourSided pairs them with its words by index. Each property of kind Composite or FourSided
// needs a row here, or its declarations have no effect.
constexpr Shorthand kShorthands[] = {
    Sets(Background, BackgroundColor, BackgroundImage, BackgroundRepeat, BackgroundAttachment,
         BackgroundPositionX, BackgroundPositionY),
    Sets(BackgroundPosition, BackgroundPositionX, BackgroundPositionY),
    Sets(Border, BorderWidth, BorderStyle, BorderColor),
    Sets(BorderTop, BorderTopColor, BorderTopStyle, BorderTopWidth),
    Sets(BorderRight, BorderRightColor, BorderRightStyle, BorderRightWidth),
    Sets(BorderBottom, BorderBottomColor, BorderBottomStyle, BorderBottomWidth),
    Sets(BorderLeft, BorderLeftColor, BorderLeftStyle, BorderLeftWidth),
    Sets(BorderColor, BorderTopColor, BorderRightColor, BorderBottomColor, BorderLeftColor),
    Sets(BorderStyle, BorderTopStyle, BorderRightStyle, BorderBottomStyle, BorderLeftStyle),
    Sets(BorderWidth, BorderTopWidth, BorderRightWidth, BorderBottomWidth, BorderLeftWidth),
    Sets(Font, FontStyle, FontWeight, FontSize, FontFamily),
    Sets(Margin, MarginTop, MarginRight, MarginBottom, MarginLeft),
    Sets(Padding, PaddingTop, PaddingRight, PaddingBottom, PaddingLeft),
    Sets(ListStyle, ListStyleType),
};

// An attribute whose meaning depends on the tag. SIZE is a SelectSize on SELECT, an InputSize on
// INPUT and a FontSize elsewhere; TYPE is an InputType on INPUT and BUTTON and a ListStyleType
// elsewhere. Names that occur only in the table of these, such as "mask", are ignored on other
// tags.
struct TagAttribute {
    Tag tag;
    std::string_view name;
    Property property;
};

// These come before kAttributes.
constexpr TagAttribute kTagAttributes[] = {
    {Tag::Select, "size", SelectSize}, {Tag::Option, "selected", Selected}, {Tag::Option, "label", Label},
    {Tag::Input, "type", InputType},   {Tag::Input, "size", InputSize},     {Tag::Input, "maxval", MaxVal},
    {Tag::Input, "minval", MinVal},    {Tag::Input, "mask", Mask},          {Tag::Hr, "color", BorderColor},
    {Tag::Grid, "colinfo", ColInfo},   {Tag::Area, "shape", Shape},         {Tag::Area, "coords", Coords},
    {Tag::Button, "type", InputType},
};

// The meaning of an attribute on tags without an entry of their own in kTagAttributes. Several
// names can share a property: "name" and "id" both set Id, "text" and "color" both set Color. An
// attribute may also lead to a shorthand, as "border" does, and is then split like a style value.
// "align" needs its row although ApplyAlign chooses the final properties, because ApplyAttributes
// skips names without a property before it tests for ALIGN.
constexpr auto kAttributes = MakeNameTable<Property>({
    {"accept", Accept},
    {"accesskey", AccessKey},
    {"action", Action},
    {"align", TextAlign},
    {"alt", Alt},
    {"background", BackgroundImage},
    {"bgcolor", BackgroundColor},
    {"border", Border},
    {"bordercolor", BorderColor},
    {"brackets", HrefAddBrackets},
    {"cellpadding", CellPadding},
    {"cellspacing", BorderSpacing},
    {"charset", Charset},
    {"checked", Checked},
    {"class", Class},
    {"color", Color},
    {"cols", Cols},
    {"colspan", ColSpan},
    {"dir", Direction},
    {"disabled", Disabled},
    {"enctype", EncType},
    {"face", FontFamily},
    {"float", Float},
    {"height", Height},
    {"hint", Hint},
    {"href", Href},
    {"id", Id},
    {"lang", Lang},
    {"link", Link},
    {"lists", Lists},
    {"maxlength", MaxLength},
    {"method", Method},
    {"multiple", Multiple},
    {"name", Id},
    {"nowrap", WhiteSpace},
    {"onblur", OnBlur},
    {"onchange", OnChange},
    {"onfocus", OnFocus},
    {"onselect", OnSelect},
    {"prefix", Prefix},
    {"readonly", ReadOnly},
    {"relavalue", RelaValue},
    {"rows", Rows},
    {"rowspan", RowSpan},
    {"size", FontSize},
    {"specialtype", SpecialType},
    {"src", Src},
    {"start", Start},
    {"tabindex", TabIndex},
    {"table-layout", TableLayout},
    {"target", Target},
    {"text", Color},
    {"title", Title},
    {"type", ListStyleType},
    {"usemap", UseMap},
    {"valign", VerticalAlign},
    {"value", Value},
    {"width", Width},
});

// The rows are in the order of enum Tag.
// clang-format off
constexpr TagDefault kTagDefaults[] = {
    {Tag::Body, Link, "blue"}, {Tag::Body, Cursor, "text"}, {Tag::Body, FontSize, "18"},
    {Tag::Body, PaddingTop, "10"}, {Tag::Body, PaddingRight, "10"},
    {Tag::Body, PaddingBottom, "10"}, {Tag::Body, PaddingLeft, "10"},
    {Tag::B, FontWeight, "bold"},
    {Tag::I, FontStyle, "italic"},
    {Tag::U, TextDecoration, "underline"},
    {Tag::S, TextDecoration, "line-through"},
    {Tag::Strike, TextDecoration, "line-through"},
    {Tag::Strong, FontWeight, "bold"},
    {Tag::Em, FontStyle, "italic"},
    {Tag::Dfn, FontStyle, "italic"},
    {Tag::Big, FontSize, "larger"},
    {Tag::Small, FontSize, "smaller"},
    {Tag::Sub, VerticalAlign, "sub"}, {Tag::Sub, FontSize, "-1"},
    {Tag::Sup, VerticalAlign, "super"}, {Tag::Sup, FontSize, "-1"},
    {Tag::Tt, FontFamily, "courier new"},
    {Tag::A, Color, "blue"}, {Tag::A, Cursor, "pointer"}, {Tag::A, TextDecoration, "underline"},
    {Tag::H1, FontSize, "36"}, {Tag::H1, FontWeight, "bold"}, {Tag::H1, MarginBottom, "12"},
    {Tag::H2, FontSize, "25"}, {Tag::H2, FontWeight, "bold"}, {Tag::H2, MarginBottom, "12"},
    {Tag::H3, FontSize, "20"}, {Tag::H3, FontWeight, "bold"}, {Tag::H3, MarginBottom, "12"},
    {Tag::H4, FontSize, "16"}, {Tag::H4, FontWeight, "bold"}, {Tag::H4, MarginBottom, "12"},
    {Tag::H5, FontSize, "13"}, {Tag::H5, FontWeight, "bold"}, {Tag::H5, MarginBottom, "12"},
    {Tag::H6, FontSize, "11"}, {Tag::H6, FontWeight, "bold"}, {Tag::H6, MarginBottom, "12"},
    {Tag::P, MarginTop, "20"},
    {Tag::Center, TextAlign, "center"},
    {Tag::Pre, WhiteSpace, "pre"}, {Tag::Pre, FontFamily, "courier new"},
    {Tag::Address, FontStyle, "italic"},
    {Tag::BlockQuote, MarginLeft, "10"}, {Tag::BlockQuote, MarginTop, "10"},
    {Tag::Hr, MarginTop, "10"}, {Tag::Hr, BorderTopWidth, "1"}, {Tag::Hr, BorderTopColor, "808080"},
    {Tag::Hr, MarginBottom, "5"}, {Tag::Hr, BorderBottomWidth, "1"}, {Tag::Hr, BorderBottomColor, "white"},
    {Tag::Dl, MarginTop, "10"}, {Tag::Dl, MarginBottom, "10"},
    {Tag::Dt, FontWeight, "bold"},
    {Tag::Dd, PaddingLeft, "20"},
    {Tag::Ol, MarginTop, "10"}, {Tag::Ol, MarginBottom, "10"}, {Tag::Ol, ListStyleType, "1"},
    {Tag::Ul, MarginTop, "10"}, {Tag::Ul, MarginBottom, "10"}, {Tag::Ul, ListStyleType, "disc"},
    {Tag::Dir, MarginTop, "10"}, {Tag::Dir, MarginBottom, "10"}, {Tag::Dir, ListStyleType, "disc"},
    {Tag::Table, FontSize, "small"},
    {Tag::Tr, TextAlign, "start"},
    {Tag::Th, TextAlign, "center"}, {Tag::Th, FontWeight, "bold"},
};
// clang-format on
static_assert(std::ranges::is_sorted(kTagDefaults, {}, &TagDefault::tag));

}

// A plain array access without a range check, so `property` must be one of the kPropertyCount real
// enumerators. The static_assert on the order of the rows is what makes the index correct.
const PropertyInfo& InfoOf(Property property) { return kProperties[static_cast<std::size_t>(property)]; }

// The trimming matters for texts such as "color : red", where the part before the colon still ends
// with a space. Returns no value for an unknown name, and ParseDeclarations then skips that
// declaration.
std::optional<Property> PropertyByName(std::string_view name) { return kPropertiesByName.Find(Trim(name)); }

// Callers rely on the order of the row. The span refers to kShorthands itself, so nothing is
// copied and it does not expire.
std::span<const Property> ComponentsOf(Property shorthand) {
    const auto found = std::ranges::find(kShorthands, shorthand, &Shorthand::property);
    // A property that is no shorthand has no row. The empty span makes the loops of the callers do
    // nothing.
    if (found == std::end(kShorthands)) return {};
    return {found->components.data(), found->count};
}

// The entries of the tag must be tried first, because kAttributes has the same names with their
// general meaning: COLOR on HR has to reach BorderColor, while the general row would give Color.
// The first table is short and searched row by row. A name that is in neither table gives no
// value, and ApplyAttributes then ignores the attribute.
std::optional<Property> PropertyOfAttribute(std::string_view name, Tag tag) {
    for (const TagAttribute& attribute : kTagAttributes)
        if (attribute.tag == tag && EqualNoCase(attribute.name, name)) return attribute.property;
    return kAttributes.Find(name);
}

// A binary search, which works only because kTagDefaults is sorted by tag. It returns the adjacent
// rows of the tag: two for SUB, seven for BODY, and an empty span for a tag without defaults. A
// row added outside the group of its tag breaks the sorting, and the build fails.
std::span<const TagDefault> DefaultsOf(Tag tag) {
    const auto range = std::ranges::equal_range(kTagDefaults, tag, {}, &TagDefault::tag);
    return {range.begin(), range.end()};
}

// FontSize gives "36" for H1, but "15" for P, which has only a default margin and so falls through
// to the initial value. The text can be relative, such as "larger" for BIG or "-1" for SUB, so it
// is not always a size by itself. Values inherited from a parent play no part here.
std::string_view DefaultValueText(Property property, Tag tag) {
    // The first row that matches wins, so a second row for the same tag and property would have no
    // effect here.
    for (const TagDefault& entry : DefaultsOf(tag))
        if (entry.property == property) return entry.value;
    return InfoOf(property).initial;
}

}
