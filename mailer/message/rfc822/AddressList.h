#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

class Charset;
struct TRFCToken;

// One address. Each field is in header form: a quoted name keeps its quotes, and encoded words stay encoded.
struct TRFCAddressItem {
    std::string name;
    std::string route;     // "@relay.example", nearly always empty
    std::string localPart; // The part before the "@".
    std::string domain;    // The part after the "@".
    std::string comment;   // Includes its parentheses.

    // Return decoded text without quotes. The comment replaces a missing name, as in "j@x.y (John)". 8-bit
    // text that is not UTF-8 is read in `unlabelled`, the message's charset; null selects the legacy code
    // page.
    std::string GetDisplayName(const Charset* unlabelled = nullptr) const;
    std::string GetCommentText(const Charset* unlabelled = nullptr) const;
    // Returns the comment without its parentheses and escapes, still encoded.
    std::string GetRawCommentText() const;
    // Returns "ann@example.org". A missing local part becomes "Postmaster".
    std::string GetAddress() const;
    // Returns the whole entry in header form.
    std::string GetFullAddress() const;
    // Returns the whole entry decoded. The text always parses back to this one address.
    std::string GetFullText(const Charset* unlabelled = nullptr) const;
    // Whether `text`, placed in an address list, is read as exactly one entry with this entry's address.
    bool IsWrittenAs(std::string_view text) const;

    // Sets the name from plain text, quoting or encoding it if necessary.
    void SetDisplayName(std::string_view text);

    bool operator==(const TRFCAddressItem&) const = default;
};

// A parsed address header such as To or Cc.
//
// Parsing never fails: text that is not an address becomes an entry with an empty domain, so nothing is lost.
// The members of a group become ordinary entries, and the group's name is dropped.
class TRFCAddressList {
public:
    // Entries beyond this limit are ignored.
    static constexpr std::size_t kMaxEntries = 100'000;

    TRFCAddressList() = default;
    explicit TRFCAddressList(std::string_view rawLine) { Parse(rawLine); }

    // Appends the entries in the line. It also accepts typed text, whose non-ASCII names are kept until the
    // header is written.
    void Parse(std::string_view rawLine);

    // Returns the entries as one unfolded header value, without further encoding.
    std::string ToHeaderText() const;
    // Returns the entries decoded for display: "Ann <ann@example.org>, bob@example.org".
    std::string ToText(const Charset* unlabelled = nullptr) const;

    bool empty() const { return items_.empty(); }
    std::size_t size() const { return items_.size(); }
    // Returns an empty entry if the index is out of range.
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
    // Appends the entries in these tokens and returns the number of tokens consumed.
    std::size_t ParseEntries(std::span<const TRFCToken> tokens, bool isLast);

    std::vector<TRFCAddressItem> items_;
};

struct NameAndAddress {
    std::string name, address;
    bool operator==(const NameAndAddress&) const = default;
};
// Returns the first entry of a header value. The comment replaces a missing name. If only one of name and
// address is present, it is used for both.
NameAndAddress ExtractAddrInfo(std::string_view value);
std::string ExtractAddress(std::string_view value);

// Splits an editable list at commas and semicolons outside quotes and comments. The pieces are trimmed and
// never empty.
std::vector<std::string> SplitAddressList(std::string_view text);

}
