#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/formats/Entries.h"

// Reads vCards of the versions 2.1, 3.0 and 4.0. See VCardWriter.h for writing.
namespace mailer::addrbook {

// Separates the numbers in a field that holds several of one kind, such as those of two mobile phones.
inline constexpr std::string_view kPhoneSeparator = ", ";

// Returns the numbers of such a field. "030 123, ext. 5" is one number.
std::vector<std::string_view> SplitPhoneNumbers(std::string_view numbers);

// One property of a card.
struct TvCardObject {
    std::string name;               // upper case, without a group prefix
    std::vector<std::string> types; // upper case: bare parameters and the values of TYPE
    std::string charset;
    enum class Encoding { None, QuotedPrintable, Base64 } encoding = Encoding::None;
    bool isModern = false;   // of a card of version 3.0 or later
    std::string rawValue;    // unfolded, not decoded
    std::string_view source; // the property's lines, with their line ends

    bool Has(std::string_view type) const;
    // Returns the value as text, split at ";" if it is structured. Never returns an empty list.
    std::vector<std::string> Components(bool isStructured) const;
    std::string Text() const { return Components(false)[0]; }
};

// One card. Its views point into the text that it was read from.
struct TvCard {
    static constexpr int kMaxDepth = 16;

    bool valid = false; // false if it has no END or is nested too deeply
    std::string version;
    std::vector<TvCardObject> properties; // without BEGIN and END
    std::vector<TvCard> nested;           // the members of a group, or an agent
    std::string_view source;              // from BEGIN to the line end after END

    bool IsModern() const;
    // Returns the card as a contact, with all its templates switched off. `now` stands in for a missing REV.
    // `applied` is called after each step with the property and the contact so far.
    TAddressItem ToItem(
        std::chrono::sys_seconds now,
        const std::function<void(const TvCardObject&, const TAddressItem&)>& applied = {}) const;
};

// Calls `found` for every card in the text, valid or not, until it returns false. A bad card does not affect
// the following ones.
void ParseVCards(std::string_view rawText, const std::function<bool(TvCard&&)>& found);

// Returns the content of a vCard file ready for ParseVCards: UTF-16 becomes UTF-8.
std::string WithoutUtf16(std::string bytes);

}
