/*
 * Turns style texts and presentational attributes into declarations of single properties and keeps
 * the winner for each property. Both sources pass their values to ApplyDeclaration, which splits
 * shorthands, calls itself for the parts and validates each plain value before Add stores it.
 * FindUnquoted makes the cuts between declarations and words, so separators inside strings and
 * addresses do not count. StripComments has to run before the parsing, which does not recognise
 * comments. The members work on one shared set until Take empties it for the next element.
 */
#include "html/css/Declarations.h"

#include <algorithm>
#include <cmath>

#include "core/Ascii.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::string_view kSpaces = " \t\r\n\f";
// Values are parsed again for every element that a rule matches. Only addresses and attribute texts may be
// longer than this.
constexpr std::size_t kMaxValueLength = 512;

// Returns the position of the last character of the string or address that starts at `at`, or `at` if none
// starts there. A string ends with its line, so that one stray quote spoils little.
std::size_t SkipLiteral(std::string_view text, std::size_t at) {
    const char first = text[at];
    // This is text.size() if the backslash comes last. The callers step on by one and compare with
    // the size, so they simply stop.
    if (first == '\\') return at + 1;
    if (first == '"' || first == '\'') {
        for (std::size_t end = at + 1; end < text.size() && text[end] != '\n'; ++end) {
            if (text[end] == first) return end;
            // A backslash hides the character after it, but not the quote that ends the string.
            if (text[end] == '\\' && end + 1 < text.size() && text[end + 1] != first) ++end;
        }
    } else if (first == '(') {
        std::size_t end = at + 1;
        // Brackets do not nest: at a second "(" or a brace the search gives up, and the first "("
        // counts as a plain character. A ")" inside a quoted string does not end the address.
        for (; end < text.size() && text[end] != '(' && text[end] != '}' && text[end] != '{'; ++end) {
            if (text[end] == ')') return end;
            end = SkipLiteral(text, end);
        }
    }
    return at;
}

// `text` must not start with a space, or the word is empty. "rgb(1, 2, 3) solid" gives "rgb(1, 2,
// 3)" and leaves "solid".
std::string_view TakeWord(std::string_view& text) {
    const std::string_view word = text.substr(0, FindUnquoted(text, kSpaces));
    text = Trim(text.substr(word.size()));
    return word;
}

// Quotes need not be paired: both "'12'" and "12'" become "12".
std::string_view TrimQuotes(std::string_view text) {
    const auto isTrimmed = [](char c) { return IsSpace(c) || c == '"' || c == '\''; };
    while (!text.empty() && isTrimmed(text.front())) text.remove_prefix(1);
    while (!text.empty() && isTrimmed(text.back())) text.remove_suffix(1);
    return text;
}

// Accepts any case and spaces around the mark: "red ! Important" becomes "red". Without the mark
// `value` stays as it was.
bool RemoveImportant(std::string_view& value) {
    constexpr std::string_view kImportant = "important";
    if (!EndsWithNoCase(value, kImportant)) return false;
    const std::string_view before = Trim(value.substr(0, value.size() - kImportant.size()));
    if (!before.ends_with('!')) return false;
    value = Trim(before.substr(0, before.size() - 1));
    return true;
}

// Gradients are not drawn. Their first colour is used instead, so that text made for them stays readable.
std::string_view FirstColorOfGradient(std::string_view value) {
    if (!StartsWithNoCase(value, "linear-gradient(") && !StartsWithNoCase(value, "radial-gradient("))
        return {};
    value = value.substr(0, kMaxValueLength).substr(value.find('(') + 1);
    while (!value.empty()) {
        // For "linear-gradient(to right, #fff 0%, #000)" the words tried are "to", "right", an
        // empty one after the comma, and "#fff". A colour such as "rgb(0, 0, 0)" stays in one
        // piece because its commas are in brackets.
        const std::string_view word = value.substr(0, FindUnquoted(value, ", \t\r\n"));
        if (ParseColor(word).value_or(kTransparent) != kTransparent) return word;
        value.remove_prefix(std::min(word.size() + 1, value.size()));
    }
    return {};
}

// Inside a shorthand, the components that take any value must not take the words of the others.
bool FitsComponent(std::string_view word, Property component) {
    switch (component) {
        case Property::BackgroundImage:
            return StartsWithNoCase(word, "url(") || EqualNoCase(word, "none");
        case Property::BackgroundRepeat:
            return FindNoCase(word, "repeat") != kNone;
        case Property::ListStyleType:
            return ParseListStyleType(word) != ListStyleType::None || EqualNoCase(word, "none");
        default:
            return IsValidValue(word, component);
    }
}

// SIZE=3 takes index 2, "medium". "12px" loses its unit and is capped at 7, "xxx-large". A text
// without a leading number, such as "+1", is returned as it is.
std::string_view FontSizeOfAttribute(std::string_view value) {
    constexpr std::string_view kSizes[] = {"x-small", "small",    "medium",   "large",
                                           "x-large", "xx-large", "xxx-large"};
    value = TrimQuotes(value);
    const auto number = ParseLength(value.substr(0, value.find_first_not_of("0123456789.")));
    // Below 0.5 the number would round to 0 and the index would wrap around. The upper bound keeps
    // the result of lround in range.
    if (!number || number->value < 0.5 || number->value >= 100'000) return value;
    return kSizes[std::min<std::size_t>(std::lround(number->value), std::size(kSizes)) - 1];
}

}

// `stops` must not contain letters or digits, which are passed over unchecked. In "url(a;b);" the
// search for ";" jumps from the bracket at 3 to its end at 7 and returns 8. Callers pass npos on
// to substr, which then takes the whole text.
std::size_t FindUnquoted(std::string_view text, std::string_view stops) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (IsAsciiLetter(c) || IsDigit(c)) continue;
        if (stops.find(c) != kNone) return at;
        at = SkipLiteral(text, at);
    }
    return kNone;
}

std::string StripComments(std::string_view css) {
    std::string stripped;
    for (std::size_t at; (at = FindUnquoted(css, "/")) != kNone;) {
        stripped += css.substr(0, at);
        const bool isComment = css.substr(at).starts_with("/*");
        stripped += isComment ? ' ' : '/';
        const std::size_t last = isComment ? std::min(css.find("*/", at + 2), css.size() - 2) + 1 : at;
        css.remove_prefix(last + 1);
    }
    return stripped += css;
}

void DeclarationSet::ParseDeclarations(std::string_view text, int weight) {
    while (!text.empty()) {
        const std::string_view declaration = text.substr(0, FindUnquoted(text, ";"));
        text.remove_prefix(std::min(declaration.size() + 1, text.size()));
        // Only the first colon separates name and value, so an address may contain more of them.
        const std::size_t colon = declaration.find(':');
        if (colon == kNone) continue;
        const auto property = PropertyByName(declaration.substr(0, colon));
        if (!property) continue;
        std::string_view value = Trim(declaration.substr(colon + 1));
        // A rule of weight 500 rises to 1'000'500 this way and beats a plain STYLE attribute with
        // its 100'000.
        const bool isImportant = RemoveImportant(value);
        if (*property == Property::Background || *property == Property::BackgroundImage) {
            // The colour stands for the whole value, so words after the gradient, such as a
            // position, are dropped.
            if (const std::string_view color = FirstColorOfGradient(value); !color.empty()) {
                ApplyDeclaration(Property::BackgroundColor, color,
                                 weight + (isImportant ? kImportantWeight : 0));
                continue;
            }
        }
        // A gradient is no address that could be requested.
        if (*property == Property::BackgroundImage && value.find('(') != kNone &&
            !FitsComponent(value, *property))
            continue;
        // ApplyDeclaration keeps the quotes of a text, as attributes may need them, so those of a
        // style text are removed here.
        if (InfoOf(*property).kind == ValueKind::Text) value = TrimQuotes(value);
        ApplyDeclaration(*property, value, weight + (isImportant ? kImportantWeight : 0));
    }
}

void DeclarationSet::ApplyAttributes(const TDTDtag& node) {
    for (const auto& [name, value] : node.attributes) {
        // A rule can show the element again.
        if (EqualNoCase(name, "hidden")) ApplyDeclaration(Property::Display, "none", kDefaultSheetWeight);
        // HSPACE and VSPACE are in neither attribute table, so the lookup below would skip them.
        if (node.info->tag == Tag::Img) ApplySpace(name, value);
        const auto property = PropertyOfAttribute(name, node.info->tag);
        if (!property) continue;
        // Tested by name, since ALIGN can also mean Float and not just the TextAlign that the
        // table gives.
        if (EqualNoCase(name, "align"))
            ApplyAlign(node.info->tag, TrimQuotes(value));
        else if (*property == Property::FontSize)
            ApplyDeclaration(*property, FontSizeOfAttribute(value), kAttributeWeight);
        else if (*property == Property::WhiteSpace && value.empty())
            ApplyDeclaration(*property, "nowrap", kAttributeWeight);
        else if (*property == Property::BackgroundImage && (value.starts_with('#') || ParseColor(value)))
            ApplyDeclaration(Property::BackgroundColor, value, kAttributeWeight);
        else // The spaces of a quote prefix and of a field's value are significant.
            ApplyDeclaration(
                *property,
                *property == Property::Prefix || *property == Property::Value ? value : Trim(value),
                kAttributeWeight);
    }
}

void DeclarationSet::ApplySpace(std::string_view attribute, std::string_view value) {
    const bool isHorizontal = EqualNoCase(attribute, "hspace");
    if (!isHorizontal && !EqualNoCase(attribute, "vspace")) return;
    using enum Property;
    ApplyDeclaration(isHorizontal ? MarginLeft : MarginTop, value, kAttributeWeight);
    ApplyDeclaration(isHorizontal ? MarginRight : MarginBottom, value, kAttributeWeight);
}

// An image only floats, a table gets both properties, and other elements only align their text. A
// value that is not valid for one of the properties is dropped there alone.
void DeclarationSet::ApplyAlign(Tag tag, std::string_view value) {
    if (tag == Tag::Img || tag == Tag::Table) ApplyDeclaration(Property::Float, value, kAttributeWeight);
    if (tag != Tag::Img)
        ApplyDeclaration(Property::TextAlign, EqualNoCase(value, "middle") ? "center" : value,
                         kAttributeWeight);
}

// The recursion ends at plain properties: Border leads to BorderWidth, and that to BorderTopWidth.
void DeclarationSet::ApplyDeclaration(Property property, std::string_view value, int weight) {
    const ValueKind kind = InfoOf(property).kind;
    if (kind == ValueKind::Composite) return ApplyComposite(property, value, weight);
    if (kind == ValueKind::FourSided) return ApplyFourSided(property, value, weight);
    if (kind != ValueKind::Text && kind != ValueKind::Image) {
        if (value.size() > kMaxValueLength) return;
        // The list "Arial", "Times" with its outer quotes removed would be left with unbalanced
        // ones in the middle.
        if (kind != ValueKind::FontFamily) value = TrimQuotes(value);
    }
    if (IsValidValue(value, property)) Add({value, weight, property});
}

// Gives each word to the first free component that it fits, so the order of the words is mostly
// free. A word that fits none ends the work, but what was applied before it stays. Components that
// are not mentioned are not reset.
void DeclarationSet::ApplyComposite(Property shorthand, std::string_view value, int weight) {
    const std::span<const Property> components = ComponentsOf(shorthand);
    std::bitset<kPropertyCount> assigned;
    const auto isAssigned = [&](Property component) { return assigned[static_cast<std::size_t>(component)]; };
    constexpr int kMaxWords = 10;
    for (int count = 0; count < kMaxWords && !value.empty(); ++count) {
        const std::string_view rest = value;
        const std::string_view word = TakeWord(value);
        // "font: normal normal 400 12px serif" also names a font variant, which is not supported.
        if (shorthand == Property::Font && (EqualNoCase(word, "small-caps") ||
                                            (EqualNoCase(word, "normal") && isAssigned(Property::FontStyle) &&
                                             isAssigned(Property::FontWeight))))
            continue;
        // In "normal normal 400 12px serif" the first word sets FontStyle and the second
        // FontWeight. "400" may then set FontWeight again, and it wins because Add prefers the
        // later of equal weights.
        const auto component = std::ranges::find_if(components, [&](Property candidate) {
            const bool mayRepeat =
                candidate == Property::FontWeight && word.size() == 3 && word.ends_with("00");
            return (mayRepeat || !isAssigned(candidate)) && FitsComponent(word, candidate);
        });
        if (component == components.end()) return;
        // A family list contains spaces and commas, so it takes everything from this word on.
        if (*component == Property::FontFamily) return ApplyDeclaration(*component, rest, weight);
        ApplyDeclaration(*component, word, weight);
        assigned.set(static_cast<std::size_t>(*component));
    }
}

// A missing side copies its opposite, and a missing right side copies the top: "1px 2px 3px" gives
// top 1px, right 2px, bottom 3px and left 2px. Further words are ignored.
void DeclarationSet::ApplyFourSided(Property shorthand, std::string_view value, int weight) {
    const std::string_view top = TakeWord(value);
    const std::string_view right = value.empty() ? top : TakeWord(value);
    const std::string_view bottom = value.empty() ? top : TakeWord(value);
    const std::string_view left = value.empty() ? right : TakeWord(value);
    const std::string_view words[] = {top, right, bottom, left};
    const std::span<const Property> sides = ComponentsOf(shorthand);
    for (std::size_t i = 0; i < sides.size(); ++i) ApplyDeclaration(sides[i], words[i], weight);
}

void DeclarationSet::Add(const Declaration& declaration) {
    // One entry per property means that an index plus one fits the byte as long as kPropertyCount
    // is at most 255.
    std::uint8_t& place = places_[static_cast<std::size_t>(declaration.property)];
    if (place == 0) {
        declarations_.push_back(declaration);
        place = static_cast<std::uint8_t>(declarations_.size());
    } else if (declarations_[place - 1].weight <= declaration.weight) {
        declarations_[place - 1] = declaration;
    }
}

std::vector<Declaration> DeclarationSet::Take() {
    // The copy lets declarations_ keep its buffer for the next element. places_ must be reset
    // along with it, or old indexes would point into the empty vector.
    std::vector<Declaration> taken = declarations_;
    declarations_.clear();
    places_ = {};
    return taken;
}

}
