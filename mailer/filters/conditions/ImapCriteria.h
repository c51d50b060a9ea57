#pragma once

#include <chrono>
#include <span>
#include <string>
#include <string_view>

namespace mailer::filters {

// The criteria of an IMAP SEARCH command. They select at least the messages that the local test accepts.
struct ImapCriteria {
    // Empty selects every message. A literal is written inline: "{n}", CR LF and its n bytes.
    std::string text;
    // The text is a sequence of keys and needs parentheses as an operand of OR or NOT.
    bool multi = false;
    // False when the server's hits must still be tested locally.
    bool exact = true;

    bool operator==(const ImapCriteria&) const = default;
};

// Builds criteria for a boolean expression of which some terms have no exact search form. It keeps a
// superset and a subset of the accepted messages, because negation turns one into the other.
class SearchTerm {
public:
    static SearchTerm All() { return {Bound::All(), Bound::All()}; }
    static SearchTerm None() { return {Bound::None(), Bound::None()}; }
    static SearchTerm Unknown() { return {Bound::All(), Bound::None()}; }
    // `key` is one search key with its arguments.
    static SearchTerm Exactly(std::string key);
    static SearchTerm AtMost(std::string key);
    // The value occurs in one of the fields. `argument` is already in IMAP string form.
    static SearchTerm InAnyOf(std::span<const std::string> keys, std::string_view argument);

    SearchTerm And(const SearchTerm& other) const;
    SearchTerm Or(const SearchTerm& other) const;
    SearchTerm Not() const;

    ImapCriteria GetCriteria() const;

private:
    struct Bound {
        std::string text; // empty: all messages, unless `isNone`
        bool multi = false;
        bool isNone = false;
        bool isChoice = false; // begins with OR

        static Bound All() { return {}; }
        static Bound None() { return {.isNone = true}; }
        bool IsAll() const { return text.empty() && !isNone; }
        std::string Operand() const { return multi ? "(" + text + ")" : text; }
        Bound And(const Bound& other) const;
        Bound Or(const Bound& other) const;
        Bound Not() const;
        bool operator==(const Bound&) const = default;
    };
    SearchTerm(Bound upper, Bound lower) : upper_(std::move(upper)), lower_(std::move(lower)) {}

    Bound upper_, lower_;
};

// Returns the text as a quoted string, or as a literal when it has bytes that a quoted string cannot hold.
std::string ImapStringArg(std::string_view text);
// The same, but ASCII letters and digits alone are sent without quotes.
std::string ImapValueArg(std::string_view text);
// Returns "dd-Mon-yyyy" with its quotes. `padding` is put before a day of one digit.
std::string ImapDateArg(std::chrono::sys_days day, char padding);

// What programs write for the apostrophe of the keyboard.
inline constexpr std::string_view kApostrophe = "\u2019";
// Returns the criteria with typed apostrophes only, for servers that refuse all but ASCII.
std::string WithTypedApostrophes(std::string_view criteria);

}
