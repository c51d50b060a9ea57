/*
 * Splits HTML into text, tags and other markup without building a tree. MarkupReader alternates
 * between FindMarkup, which finds where the text ends, and ReadMarkup, which measures and
 * classifies what follows. After a start tag, the caller can fetch raw content with TakeRawContent
 * and walk the attributes with TakeAttribute. The results are views into the source text, which
 * must outlive them.
 */
#include "html/parser/Markup.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNone = std::string_view::npos;

bool IsQuote(char c) { return c == '"' || c == '\''; }
bool EndsName(char c) { return IsSpace(c) || c == '/' || c == '>'; }

// Returns the position of the ">" that ends a tag. A quote that is never closed is an ordinary character;
// since no quote of its kind follows it, that search runs at most once in a document.
std::size_t FindTagEnd(std::string_view text, bool isComplete) {
    // White space after "=" does not end the wait for the value, so a quote after it still opens
    // one. Inside an unquoted value, "=" and quotes are ordinary characters.
    bool isBeforeValue = false, isInValue = false;
    for (std::size_t at = 1; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '>') return at;
        if (IsSpace(c)) {
            isInValue = false;
        } else if (isBeforeValue) {
            isBeforeValue = false;
            isInValue = !IsQuote(c);
            if (isInValue) continue;
            // Jumping to the closing quote hides a ">" inside the value, as in title="a>b". If the
            // quote is not closed yet and more text may come, the end of the tag cannot be
            // decided.
            const std::size_t close = text.find(c, at + 1);
            if (close != kNone)
                at = close;
            else if (!isComplete)
                return kNone;
        } else if (c == '=' && !isInValue) {
            isBeforeValue = true;
        }
    }
    return kNone;
}

// `text` follows a "<".
bool StartsWithName(std::string_view text, std::string_view name) {
    // The character after the name must be there and end it, so "styles" does not pass for
    // "style".
    return text.size() > name.size() && StartsWithNoCase(text, name) && EndsName(text[name.size()]);
}

// A tag that ends the raw content of an element whose own end tag was left out.
struct ImpliedEnd {
    std::string_view element, tag;
};
constexpr ImpliedEnd kImpliedEnds[] = {
    {"option", "option"}, {"option", "optgroup"}, {"option", "/optgroup"},
    {"option", "select"}, {"option", "/select"},  {"title", "/head"},
    {"title", "body"},    {"style", "/head"},     {"style", "body"},
};

std::string_view TakeValue(std::string_view& text) {
    if (!text.empty() && IsQuote(text.front())) {
        const char quote = text.front();
        text.remove_prefix(1);
        return CutToken(text, quote);
    }
    // Quotes inside an unquoted value protect its spaces: style=font-family:"Courier New".
    std::size_t end = 0;
    for (; end < text.size() && !IsSpace(text[end]); ++end)
        if (end > 0 && IsQuote(text[end]) && (text[end - 1] == ':' || text[end - 1] == ','))
            end = std::min(text.find(text[end], end + 1), text.size() - 1);
    const std::string_view value = text.substr(0, end);
    text.remove_prefix(end);
    return value;
}

}

std::size_t FindMarkup(std::string_view text) {
    // A "<" before a space or a digit is text, as in "a < b". So is one at the very end.
    for (std::size_t at = 0; (at = text.find('<', at)) != kNone && at + 1 < text.size(); ++at) {
        const char next = text[at + 1];
        if (IsAsciiLetter(next) || next == '/' || next == '!' || next == '?') return at;
    }
    return kNone;
}

// Expects `text` to start at a position that FindMarkup returned, because it reads the second
// character without a check.
std::optional<Markup> ReadMarkup(std::string_view text, bool isComplete) {
    const bool isComment = text.starts_with("<!--");
    const bool isTag = text[1] != '!' && text[1] != '?';
    // The dashes may overlap: "<!-->" is a whole comment, which conditional comments rely on.
    const std::size_t end = isComment ? text.find("-->", 2)
                            : isTag   ? FindTagEnd(text, isComplete)
                                      : text.find('>');
    // Without an end, markup in a complete text swallows the rest. In an incomplete one, the empty
    // result tells the caller to try again with more text.
    if (end == kNone) return isComplete ? std::optional(Markup{.length = text.size()}) : std::nullopt;
    if (!isTag) return Markup{.length = end + (isComment ? 3 : 1)};

    const bool isEnd = text[1] == '/';
    const std::string_view inside = Trim(text.substr(0, end).substr(isEnd ? 2 : 1));
    // A slash ends the name too: "br/" gives the name "br" and leaves "/" in the attributes, where
    // TakeAttribute skips it.
    const auto nameLength = static_cast<std::size_t>(std::ranges::find_if(inside, EndsName) - inside.begin());
    return Markup{.kind = isEnd ? Markup::Kind::EndTag : Markup::Kind::StartTag,
                  .name = inside.substr(0, nameLength),
                  .attributes = inside.substr(nameLength),
                  .isSelfClosing = inside.ends_with('/'),
                  .length = end + 1};
}

// Returns the position of the "<" that ends the content, so the tag itself can still be read as
// markup.
std::size_t FindRawEnd(std::string_view text, std::string_view elementName) {
    for (std::size_t at = 0; (at = text.find('<', at)) != kNone; ++at) {
        const std::string_view tag = text.substr(at + 1);
        if (tag.starts_with('/') && StartsWithName(tag.substr(1), elementName)) return at;
        for (const ImpliedEnd& implied : kImpliedEnds)
            if (EqualNoCase(implied.element, elementName) && StartsWithName(tag, implied.tag)) return at;
    }
    return kNone;
}

std::optional<RawAttribute> TakeAttribute(std::string_view& attributes) {
    const auto skip = [&attributes](auto isSkipped) {
        const std::string_view before = attributes;
        while (!attributes.empty() && isSkipped(attributes.front())) attributes.remove_prefix(1);
        return before.substr(0, before.size() - attributes.size());
    };
    const auto endsName = [](char c) { return EndsName(c) || c == '='; };
    // Stray slashes and equals signs before a name are dropped.
    skip(endsName);
    const std::string_view name = skip([&](char c) { return !endsName(c); });
    if (name.empty()) return std::nullopt;
    skip(IsSpace);
    // An attribute without a value gets its own name as the value, so "checked" reads like
    // checked="checked".
    if (!attributes.starts_with('=')) return RawAttribute{name, name};
    attributes.remove_prefix(1);
    skip(IsSpace);
    return RawAttribute{name, TakeValue(attributes)};
}

bool MarkupReader::Next(std::string_view& text, Markup& markup) {
    if (rest_.empty()) return false;
    text = rest_.substr(0, FindMarkup(rest_));
    rest_.remove_prefix(text.size());
    // In a complete text ReadMarkup always returns a value, so it can be dereferenced. Its length
    // is at least 1, so each call makes progress.
    markup = rest_.empty() ? Markup{} : *ReadMarkup(rest_, true);
    rest_.remove_prefix(markup.length);
    return true;
}

// Must follow directly on the call of Next that returned `start`. The end tag stays in place for
// the next call, and content that is never closed runs to the end of the text.
std::string_view MarkupReader::TakeRawContent(const Markup& start) {
    const std::string_view content = rest_.substr(0, start.isSelfClosing ? 0 : FindRawEnd(rest_, start.name));
    rest_.remove_prefix(content.size());
    return content;
}

}
