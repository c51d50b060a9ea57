/*
 * Keeps the semicolons written in a template apart from those that arrive in values. MarkHintLinks
 * replaces the former with a separator before the template is expanded, and ParseHintLink later
 * splits a clicked link at that separator only. Both take it from the same function, which returns
 * one string for the whole run, so a text marked in another run does not parse.
 */
#include "html/hints/HintLink.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"
#include "crypto/Hash.h"

namespace mailer::html {
namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::string_view kLinkStarts[] = {"href", "%OnMouseLeftDown", "%OnMouseRightDown"};

// Made on first use from 16 random bytes, as 32 hex digits between semicolons. The static local is
// initialised once, even with several threads.
const std::string& Separator() {
    static const std::string kSeparator = ";" + crypto::LowerHex(crypto::RandomBytes(16)) + ";";
    return kSeparator;
}

// Returns the length of a link's start, up to its value or its opening quote; 0 if the text has none.
std::size_t MatchLinkStart(std::string_view text) {
    for (const std::string_view name : kLinkStarts) {
        if (!StartsWithNoCase(text, name)) continue;
        const std::size_t sign = text.find_first_not_of(' ', name.size());
        if (sign == kNone || (text[sign] != '=' && text[sign] != '(')) return 0;
        // For `href = "x"` this is 7, the index of the quote. If nothing follows the sign, it is
        // the length of the text.
        return std::min(text.find_first_not_of(' ', sign + 1), text.size());
    }
    return 0;
}

// Tells whether a semicolon that comes next would end a character reference rather than a field.
bool EndsWithReference(std::string_view text) {
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"&amp", "&lt", "&gt", "&quot", "&nbsp"},
        [&](std::string_view name) { return text.ends_with(name); });
}

}

bool HintLink::Is(std::string_view wantedCommand) const { return EqualNoCase(command, wantedCommand); }

bool HintLink::Does(std::string_view wantedAction) const { return EqualNoCase(action, wantedAction); }

std::string MarkHintLinks(std::string_view text) {
    std::string marked;
    while (!text.empty()) {
        const std::size_t start = MatchLinkStart(text);
        // Copies at least one character, so the loop always moves on.
        marked += text.substr(0, std::max<std::size_t>(start, 1));
        text.remove_prefix(std::max<std::size_t>(start, 1));
        if (start == 0 || text.empty()) continue;
        const bool isQuoted = text[0] == '"' || text[0] == '\'';
        // The value keeps its opening quote but not the closing one, which the next pass copies.
        // If the closing quote is absent, the value runs to the end of the text.
        const std::string_view value =
            text.substr(0, isQuoted ? text.find(text[0], 1) : text.find_first_of(" \r\n>"));
        for (const char c : value)
            marked += c == ';' && !EndsWithReference(marked) ? Separator() : std::string(1, c);
        text.remove_prefix(value.size());
    }
    return marked;
}

std::string AsLinkField(std::string_view name) {
    return std::string(Trim(ReplaceAll(std::string(name), "\u00A0", " ")));
}

std::optional<HintLink> ParseHintLink(std::string_view link) {
    std::vector<std::string> fields;
    for (std::size_t end = 0; end != kNone;) {
        end = link.find(Separator());
        fields.push_back(AsLinkField(link.substr(0, end)));
        if (end != kNone) link.remove_prefix(end + Separator().size());
    }
    // Ordinary semicolons do not split, so an unmarked link is a single field and is refused here.
    if (fields.size() < 3) return std::nullopt;
    // Fills absent extras with empty strings and drops fields after the fifth.
    fields.resize(5);
    return HintLink{fields[0], fields[1], fields[2], fields[3], fields[4]};
}

}
