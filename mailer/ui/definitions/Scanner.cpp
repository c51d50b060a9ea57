/*
 * Splits definition text into tokens, one for each call of Next(). It passes blanks and comments,
 * then picks the token by the first character: string, integer, bracketed name, plain name, and
 * punctuation last. Everything eats from the front of one view, rest_, whose remaining length also
 * gives the token's place, so the text must outlive the scanner. A character that starts no token
 * goes to the complaint callback and is passed over, and at the end of the text Next() keeps
 * returning End.
 */
#include "ui/definitions/Scanner.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"

namespace mailer {
namespace {

// Compared with a whole name and by exact case: "menu" is a keyword, but "Menu" and "menubar" are
// identifiers.
constexpr std::string_view kWords[] = {
    "not",     "is",       "range", "when",     "enable",     "disable",   "mask",    "reject",  "crc32",
    "str",     "lng",      "query", "dynamic",  "checked",    "unchecked", "rgb",     "always",  "change",
    "never",   "restart",  "need",  "multiple", "from",       "color",     "font",    "string",  "integer",
    "boolean", "help",     "image", "hint",     "menu",       "none",      "default", "trigger", "popup",
    "hidden",  "shortcut", "tag",   "with",     "control",    "capture",   "system",  "combo",   "container",
    "item",    "use",      "type",  "to",       "linked",     "caption",   "last",    "first",   "in",
    "move",    "delete",   "into",  "insert",   "group",      "rule",      "update",  "set",     "value",
    "select",  "context",  "user",  "layout",   "collection", "property",  "Qigong",  "include"};
// The first match wins, so ".." must stay ahead of ".", or a range would come out as two dots.
constexpr std::string_view kMarks[] = {"<br>", "<nobr>", "<tab>", "<hr>", "..", ")",
                                       "(",    ",",      ":",     ".",    "}",  "{"};

constexpr bool IsNameCharacter(char c) { return IsAsciiLetter(c) || IsDigit(c) || c == '_'; }

std::size_t NameLength(std::string_view text) {
    return static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsNameCharacter) -
                                    text.begin());
}

}

// Needs a non-empty rest_. Code that drops characters without this call must not drop a line end,
// or line_ falls behind.
char DefinitionScanner::Take() {
    const char c = rest_.front();
    rest_.remove_prefix(1);
    if (c == '\n') ++line_;
    return c;
}

void DefinitionScanner::SkipComment() {
    for (int depth = 0; !rest_.empty();) {
        if (rest_.starts_with("*/")) {
            rest_.remove_prefix(2);
            if (--depth == 0) return;
        } else if (rest_.starts_with("(*") || depth == 0) {
            rest_.remove_prefix(2);
            ++depth;
        } else {
            Take();
        }
    }
    complain_(line_, "unexpected eof in comment");
}

void DefinitionScanner::SkipBlanks() {
    while (!rest_.empty()) {
        // Stops before the line end, which Take() then consumes and counts.
        if (rest_.starts_with("//"))
            rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));
        else if (rest_.starts_with("/*"))
            SkipComment();
        else if (IsSpace(rest_.front()))
            Take();
        else
            return;
    }
}

// A backslash takes the next character as it is. When the line ends right after that character, so does the
// string: `"Ctrl+\"` at the end of a line is Ctrl and the double quote.
DefinitionToken DefinitionScanner::TakeString() {
    DefinitionToken token{DefinitionToken::Kind::String, {}, 0, line_};
    for (Take(); !rest_.empty();) {
        const char c = Take();
        if (c == '"') return token;
        // Take() has already counted this line end, hence the minus one. The character stays in
        // the text and the string goes on.
        if (c == '\n') complain_(line_ - 1, "end of line inside string");
        if (c != '\\' || rest_.empty()) {
            token.text += c;
            continue;
        }
        token.text += Take();
        if (rest_.empty() || rest_.front() == '\n' || rest_.front() == '\r') return token;
    }
    complain_(line_, "end of file inside string");
    return token;
}

DefinitionToken DefinitionScanner::TakeInteger() {
    DefinitionToken token{DefinitionToken::Kind::Integer, {}, 0, line_};
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), token.number);
    // A number outside 32 bits, such as 3000000000, becomes 0, but `end` is still behind its last
    // digit, so the whole number is consumed.
    if (error != std::errc{}) token.number = 0;
    rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
    return token;
}

// Brackets make an identifier of any name, even a keyword or one that starts with a digit: [menu],
// [3pane]. On false nothing has been consumed, and Next() reports the "[" as illegal.
bool DefinitionScanner::TakeBracketedName(DefinitionToken& token) {
    const std::size_t length = NameLength(rest_.substr(1));
    if (length == 0 || length + 1 >= rest_.size() || rest_[length + 1] != ']') return false;
    token.kind = DefinitionToken::Kind::Identifier;
    token.text = rest_.substr(1, length);
    rest_.remove_prefix(length + 2);
    return true;
}

DefinitionToken DefinitionScanner::Next() {
    for (;;) {
        SkipBlanks();
        tokenStart_ = size_ - rest_.size();
        DefinitionToken token;
        token.line = line_;
        if (rest_.empty()) return token;
        const char c = rest_.front();
        if (c == '"') return TakeString();
        if (IsDigit(c) || (c == '-' && rest_.size() > 1 && IsDigit(rest_[1]))) return TakeInteger();
        if (c == '[' && TakeBracketedName(token)) return token;
        if (const std::size_t length = NameLength(rest_)) {
            token.text = rest_.substr(0, length);
            rest_.remove_prefix(length);
            const bool isKeyword =
                std::find(std::begin(kWords), std::end(kWords), token.text) != std::end(kWords);
            token.kind = isKeyword ? DefinitionToken::Kind::Keyword : DefinitionToken::Kind::Identifier;
            return token;
        }
        for (const std::string_view mark : kMarks) {
            if (!rest_.starts_with(mark)) continue;
            rest_.remove_prefix(mark.size());
            token.kind = DefinitionToken::Kind::Keyword;
            token.text = mark;
            return token;
        }
        complain_(line_, "illegal token");
        Take();
    }
}

}
