#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

struct TRFCToken;

// One address, each piece in the form that it has in the header: a quoted name keeps its quotes, encoded
// words stay encoded.
struct TRFCAddressItem {
    std::string name;
    std::string route;     // "@relay.example", nearly always empty
    std::string localPart; // before the "@"
    std::string domain;    // after it
    std::string comment;   // with its parentheses

    // For people: decoded, without quotes. The comment stands in for a missing name, "j@x.y (John)".
    std::string GetDisplayName() const;
    std::string GetCommentText() const;
    // "ann@example.org"; "Postmaster" stands for a missing local part.
    std::string GetAddress() const;
    // The whole entry for a header, and the same decoded for people. A decoded name that holds a comma or the
    // like is in quotes, so that the text can be parsed again.
    std::string GetFullAddress() const;
    std::string GetFullText() const;

    // Takes text as a person writes it and encodes it when it must be.
    void SetDisplayName(std::string_view text);

    bool operator==(const TRFCAddressItem&) const = default;
};

// The address line of a header field, taken apart.
//
// Parsing never fails: what is no address becomes an entry with an empty domain, so that nothing a sender
// wrote is lost. Members of a group are entries like all others; the group's name goes.
class TRFCAddressList {
public:
    // Entries beyond this are ignored.
    static constexpr std::size_t kMaxEntries = 100'000;

    TRFCAddressList() = default;
    explicit TRFCAddressList(std::string_view rawLine) { Parse(rawLine); }

    // Appends what the line holds. Text that a person typed may be parsed too: names outside ASCII stay as
    // they are until the line is written.
    void Parse(std::string_view rawLine);

    // Of entries with the same address only the one that says most stays. Letter case counts.
    void RemoveDuplicates();

    // The entries as one header value, not folded and not encoded further.
    std::string ToHeaderText() const;
    // The entries for people, "Ann <ann@example.org>, bob@example.org".
    std::string ToText() const;

    bool empty() const { return items_.empty(); }
    std::size_t size() const { return items_.size(); }
    // An empty entry for an index out of range.
    const TRFCAddressItem& operator[](std::size_t index) const;
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    auto begin() { return items_.begin(); }
    auto end() { return items_.end(); }
    void Add(TRFCAddressItem item) { items_.push_back(std::move(item)); }
    void Delete(std::size_t index);
    void Clear() { items_.clear(); }

    bool operator==(const TRFCAddressList&) const = default;

private:
    // Appends the entries among these tokens and gives how many tokens are done with.
    std::size_t ParseEntries(std::span<const TRFCToken> tokens, bool isLast);

    std::vector<TRFCAddressItem> items_;
};

struct NameAndAddress {
    std::string name, address;
    bool operator==(const NameAndAddress&) const = default;
};
// The first entry of a value. Its comment stands in for a missing name, and the one for the other when only
// one is there.
NameAndAddress ExtractAddrInfo(std::string_view value);
std::string ExtractAddress(std::string_view value);

// The pieces of a list between commas and semicolons that stand outside quotes and comments, trimmed and
// never empty; for lines that people edit.
std::vector<std::string> SplitAddressList(std::string_view text);

}
