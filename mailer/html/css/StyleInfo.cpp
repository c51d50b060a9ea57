/*
 * Compares and hashes the two kinds of computed style, which TStyleCollection needs to store each
 * distinct style once. Both operations read the same FieldsOf list, so equal styles have equal
 * hashes. A new field must be added to that list, or styles that differ only there would be
 * merged.
 */
#include "html/css/StyleInfo.h"

#include <functional>
#include <tuple>

namespace mailer::html {

namespace {

// The fields that make up a style: all but its id.
auto FieldsOf(const TTextStyleInfo& s) {
    // The id is left out because Intern assigns it after insertion, and the hash of a stored style
    // must not change.
    return std::tie(s.fontSize, s.fontWeight, s.color, s.background, s.isItalic, s.decoration,
                    s.verticalAlign, s.whiteSpace, s.cursor, s.isInvisible, s.fontFamily, s.language);
}

auto FieldsOf(const TBoxStyleInfo& s) {
    return std::tie(s.width, s.height, s.margin, s.padding, s.borderWidth, s.borderColor, s.background,
                    s.textAlign, s.isRightToLeft, s.hasAutoDirection, s.verticalAlign, s.floatSide,
                    s.listStyle, s.isDisplayBlock, s.collapsesBorders, s.hasFixedLayout, s.borderSpacing,
                    s.cellPadding);
}

class Hasher {
public:
    template <class... Fields>
    std::size_t operator()(const Fields&... fields) {
        (Add(fields), ...);
        return hash_;
    }

private:
    template <class Value>
    void Add(const Value& value) {
        // Each value is mixed into the result so far, so the order counts: margins of 1, 0 and 0,
        // 1 take different paths.
        hash_ = (hash_ ^ std::hash<Value>()(value)) * 0x9E3779B97F4A7C15;
        hash_ ^= hash_ >> 29;
    }
    template <class Value>
    void Add(const Sides<Value>& sides) {
        (*this)(sides.top, sides.right, sides.bottom, sides.left);
    }
    void Add(const Length& length) { (*this)(length.unit, length.value); }
    void Add(const Background& b) { (*this)(b.color, b.image, b.repeat, b.isFixed, b.x, b.y); }

    std::size_t hash_ = 1;
};

}

bool TTextStyleInfo::operator==(const TTextStyleInfo& other) const {
    return FieldsOf(*this) == FieldsOf(other);
}
std::size_t TTextStyleInfo::Hash() const { return std::apply(Hasher(), FieldsOf(*this)); }
bool TBoxStyleInfo::operator==(const TBoxStyleInfo& other) const {
    return FieldsOf(*this) == FieldsOf(other);
}
std::size_t TBoxStyleInfo::Hash() const { return std::apply(Hasher(), FieldsOf(*this)); }

}
