#include "filters/conditions/ImapCriteria.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer::filters {

SearchTerm::Bound SearchTerm::Bound::And(const Bound& other) const {
    if (isNone || other.IsAll()) return *this;
    if (other.isNone || IsAll()) return other;
    return {.text = text + " " + other.text, .multi = true};
}

SearchTerm::Bound SearchTerm::Bound::Or(const Bound& other) const {
    if (IsAll() || other.isNone) return *this;
    if (other.IsAll() || isNone) return other;
    return {.text = "OR " + Operand() + " " + other.Operand(), .isChoice = true};
}

SearchTerm::Bound SearchTerm::Bound::Not() const {
    if (text.empty()) return {.isNone = !isNone};
    return {.text = multi || isChoice ? "NOT (" + text + ")" : "NOT " + text};
}

SearchTerm SearchTerm::Exactly(std::string key) {
    const Bound bound{.text = std::move(key)};
    return {bound, bound};
}

SearchTerm SearchTerm::AtMost(std::string key) { return {{.text = std::move(key)}, Bound::None()}; }

SearchTerm SearchTerm::InAnyOf(std::span<const std::string> keys, std::string_view argument) {
    std::string text;
    for (const std::string& key : keys) {
        const bool isLast = &key == &keys.back();
        text.append(isLast ? "" : "OR ").append(key).append(" ").append(argument).append(isLast ? "" : " ");
    }
    return Exactly(keys.size() > 1 ? "(" + text + ")" : text);
}

SearchTerm SearchTerm::And(const SearchTerm& other) const {
    return {upper_.And(other.upper_), lower_.And(other.lower_)};
}

SearchTerm SearchTerm::Or(const SearchTerm& other) const {
    return {upper_.Or(other.upper_), lower_.Or(other.lower_)};
}

SearchTerm SearchTerm::Not() const { return {lower_.Not(), upper_.Not()}; }

ImapCriteria SearchTerm::GetCriteria() const {
    return {
        .text = upper_.isNone ? "NOT ALL" : upper_.text, .multi = upper_.multi, .exact = upper_ == lower_};
}

std::string ImapStringArg(std::string_view text) {
    constexpr unsigned char kEscape = 0x1B;
    const bool needsLiteral =
        std::ranges::any_of(text, [](unsigned char c) { return (c < ' ' && c != kEscape) || c >= 0x80; });
    if (needsLiteral) return "{" + std::to_string(text.size()) + "}\r\n" + std::string(text);
    return '"' + ReplaceAll(ReplaceAll(std::string(text), "\\", "\\\\"), "\"", "\\\"") + '"';
}

std::string ImapValueArg(std::string_view text) {
    const bool isPlain = std::ranges::all_of(text, [](char c) { return IsAsciiLetter(c) || IsDigit(c); });
    return isPlain && !text.empty() ? std::string(text) : ImapStringArg(text);
}

std::string ImapDateArg(std::chrono::sys_days day, char padding) {
    return '"' + FormatImapDate(day, padding) + '"';
}

std::string WithTypedApostrophes(std::string_view criteria) {
    constexpr std::string_view kEndOfSize = "}\r\n"; // Only a literal has line ends.
    std::string typed;
    for (std::size_t end; (end = criteria.find(kEndOfSize)) != criteria.npos;) {
        const std::size_t start = criteria.rfind('{', end), from = end + kEndOfSize.size();
        const auto size = ParseInteger<std::size_t>(criteria.substr(start + 1, end - start - 1)).value_or(0);
        typed.append(criteria.substr(0, start));
        typed += ImapStringArg(ReplaceAll(std::string(criteria.substr(from, size)), kApostrophe, "'"));
        criteria.remove_prefix(std::min(from + size, criteria.size()));
    }
    return typed.append(criteria);
}

}
