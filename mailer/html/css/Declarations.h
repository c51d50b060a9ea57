#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "html/css/CssTag.h"

namespace mailer::html {

// A heavier declaration beats a lighter one; of two with the same weight the later one wins. Rules of the
// document weigh between the first two values.
inline constexpr int kDefaultSheetWeight = 9;
inline constexpr int kAttributeWeight = 10'000;
inline constexpr int kStyleAttributeWeight = 100'000;
// "!important" adds this to a weight.
inline constexpr int kImportantWeight = 1'000'000;

// Returns the position of the first character of `stops` outside quotes and brackets, or npos.
std::size_t FindUnquoted(std::string_view text, std::string_view stops);
// Returns the text with a space in place of each comment.
std::string StripComments(std::string_view css);

// Collects the winning declaration of each property. It refers to the texts that it is given.
class DeclarationSet {
public:
    // Reads "name: value; ..." without comments. Unknown names and invalid values are dropped one by one.
    void ParseDeclarations(std::string_view text, int weight);
    // Applies the presentational attributes of an element, that is, all except STYLE.
    void ApplyAttributes(const TDTDtag& node);
    // Adds a declaration that is already valid and no shorthand.
    void Add(const Declaration& declaration);

    // Returns the declarations and leaves the set empty.
    std::vector<Declaration> Take();

private:
    void ApplyDeclaration(Property property, std::string_view value, int weight);
    void ApplyComposite(Property shorthand, std::string_view value, int weight);
    void ApplyFourSided(Property shorthand, std::string_view value, int weight);
    // Applies HSPACE or VSPACE, and ignores other attributes.
    void ApplySpace(std::string_view attribute, std::string_view value);
    void ApplyAlign(Tag tag, std::string_view value);

    std::vector<Declaration> declarations_;
    std::array<std::uint8_t, kPropertyCount> places_{}; // For each property its index plus one, or 0.
};

}
