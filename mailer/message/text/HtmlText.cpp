/*
 * Turns HTML into plain text laid out in lines, decodes character references on their own, and
 * finds the charset that a page declares. HtmlScanner walks forward through the document and hands
 * out each stretch of text with the tag behind it. TextOfHtml passes the text to TextWriter first
 * and then lets the tag decide on line ends, blanks or skipping. The search for the charset uses
 * the same scanner but looks at the tags alone. Texts and tags are views, so the document must
 * outlive them.
 */
#include "message/text/HtmlText.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/text/HtmlEntities.h"

namespace mailer {

namespace {

enum class Element {
    Block,     // begins and ends a line
    Paragraph, // the same, with an empty line between two
    Break,
    Cell,
    Item,
    Pre,
    Hidden, // nothing in it is text
};

// Elements that are not listed, such as "b" or "span", let the text around them run on.
constexpr auto kElements = MakeNameTable<Element>({
    {"address", Element::Block},  {"article", Element::Block},   {"blockquote", Element::Block},
    {"body", Element::Block},     {"br", Element::Break},        {"caption", Element::Block},
    {"center", Element::Block},   {"dd", Element::Block},        {"dir", Element::Block},
    {"div", Element::Block},      {"dl", Element::Block},        {"dt", Element::Block},
    {"fieldset", Element::Block}, {"figure", Element::Block},    {"footer", Element::Block},
    {"form", Element::Block},     {"frame", Element::Block},     {"frameset", Element::Block},
    {"h1", Element::Paragraph},   {"h2", Element::Paragraph},    {"h3", Element::Paragraph},
    {"h4", Element::Paragraph},   {"h5", Element::Paragraph},    {"h6", Element::Paragraph},
    {"header", Element::Block},   {"hr", Element::Block},        {"iframe", Element::Block},
    {"li", Element::Item},        {"main", Element::Block},      {"menu", Element::Block},
    {"nav", Element::Block},      {"noframes", Element::Block},  {"ol", Element::Block},
    {"p", Element::Paragraph},    {"pre", Element::Pre},         {"script", Element::Hidden},
    {"section", Element::Block},  {"style", Element::Hidden},    {"table", Element::Block},
    {"td", Element::Cell},        {"template", Element::Hidden}, {"th", Element::Cell},
    {"title", Element::Hidden},   {"tr", Element::Block},        {"ul", Element::Block},
});

// The longest name of an entity with "&" and ";".
constexpr std::size_t kMaxEntity = 12;

// Takes one character reference off the front of a text that begins with "&"; 0 when it is none.
char32_t TakeEntity(std::string_view& text) {
    // The search is limited to the longest reference, so a ";" far behind a stray "&" is not taken
    // for its end. Without a ";" the name stays empty and the result is 0.
    const std::size_t end = text.substr(0, kMaxEntity).find(';');
    const std::string_view name = text.substr(1, end == std::string_view::npos ? 0 : end - 1);
    char32_t character = 0;
    if (name.starts_with('#')) {
        const bool isHex = name.size() > 1 && (name[1] == 'x' || name[1] == 'X');
        const std::string_view digits = name.substr(isHex ? 2 : 1);
        std::uint32_t value = 0;
        const auto read =
            std::from_chars(digits.data(), digits.data() + digits.size(), value, isHex ? 16 : 10);
        // The digits must be read to the last one, so "&#12a;" is no reference. "&#0;" gives 0 and
        // thus counts as none either.
        if (read.ec == std::errc() && read.ptr == digits.data() + digits.size()) character = value;
        // Surrogates and numbers beyond Unicode have no valid UTF-8 form and become the
        // replacement character.
        if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) character = 0xFFFD;
        if (character >= 0x80 && character < 0xA0) { // "don&#146;t": the numbers of Windows
            // 146 is 0x92, which windows-1252 maps to U+2019, the curly apostrophe.
            const std::string windows =
                CharsetOf("windows-1252").Decode(std::string(1, static_cast<char>(character)));
            std::string_view rest = windows;
            character = TakeCharacter(rest);
        }
    } else {
        // The binary search needs the table sorted by name. Case counts, as "&Auml;" and "&auml;"
        // are different letters.
        const auto found = std::lower_bound(
            std::begin(detail::kHtmlEntities), std::end(detail::kHtmlEntities), name,
            [](const detail::HtmlEntity& entity, std::string_view wanted) { return entity.name < wanted; });
        if (found != std::end(detail::kHtmlEntities) && found->name == name) character = found->character;
    }
    // When the result is 0 the text is untouched, and the caller must take the "&" off itself to
    // get on.
    if (character) text.remove_prefix(end + 1);
    return character;
}

// One tag, or whatever else stands between "<" and ">".
struct Tag {
    std::string_view name; // empty for comments and declarations
    std::string_view attributes;
    bool isEnd = false;
};

// Goes through a document. Positions only grow, so that unclosed quotes and comments cost no second look.
class HtmlScanner {
public:
    explicit HtmlScanner(std::string_view html) : html_(html) {}

    // The text up to the next tag, then that tag; false at the end of the document.
    bool Next(std::string_view& text, Tag& tag) {
        if (at_ >= html_.size()) return false;
        std::size_t open = at_;
        while ((open = html_.find('<', open)) != std::string_view::npos && !BeginsTag(open)) ++open;
        // When no tag is left, the rest comes with an empty one: "a<br>b" gives "a" with "br",
        // then "b" with no name, then false.
        text = html_.substr(at_, open == std::string_view::npos ? open : open - at_);
        tag = {};
        at_ = open == std::string_view::npos ? html_.size() : TakeTag(open, tag);
        return true;
    }

    // Passes over everything up to the end tag with this name.
    void SkipTo(std::string_view name) {
        for (std::size_t end = at_; (end = html_.find("</", end)) != std::string_view::npos; end += 2)
            if (StartsWithNoCase(html_.substr(end + 2), name)) {
                // Stops in front of the end tag, which the following call to Next takes. Whatever
                // looks like another tag before it is passed over, as in the code of a script.
                at_ = end;
                return;
            }
        // An element that is never closed hides the rest of the document.
        at_ = html_.size();
    }

private:
    // "a < b" is text.
    bool BeginsTag(std::size_t open) const {
        const char next = open + 1 < html_.size() ? html_[open + 1] : ' ';
        return IsAsciiLetter(next) || next == '/' || next == '!' || next == '?';
    }

    std::size_t TakeTag(std::size_t open, Tag& tag) const {
        const std::string_view rest = html_.substr(open);
        if (rest.starts_with("<!--")) {
            const std::size_t end = rest.find("-->", 4);
            return end == std::string_view::npos ? html_.size() : open + end + 3;
        }
        std::size_t at = open + 1;
        tag.isEnd = html_[at] == '/';
        if (tag.isEnd) ++at;
        const std::size_t name = at;
        while (at < html_.size() && (IsAsciiLetter(html_[at]) || IsDigit(html_[at]))) ++at;
        // Stays empty for "<!DOCTYPE" and "<?xml", whose first character is neither a letter nor a
        // digit.
        tag.name = html_.substr(name, at - name);
        const std::size_t attributes = at;
        for (char quote = 0; at < html_.size(); ++at) { // ">" may stand in a quoted value
            const char c = html_[at];
            if (quote) {
                if (c == quote) quote = 0;
            } else if (c == '>') {
                tag.attributes = html_.substr(attributes, at - attributes);
                return at + 1;
            } else if ((c == '"' || c == '\'') && html_[at - 1] == '=') {
                // Only a quote right after "=" opens a value; a stray apostrophe elsewhere would
                // otherwise hide the ">".
                quote = c;
            }
        }
        return html_.size();
    }

    std::string_view html_;
    std::size_t at_ = 0;
};

// Lays the text out in lines. Blanks and line ends are held back until something follows them.
class TextWriter {
public:
    void Add(std::string_view text, bool isPre) {
        while (!text.empty()) {
            char32_t character = text.front() == '&' ? TakeEntity(text) : 0;
            if (!character) {
                character = static_cast<unsigned char>(text.front());
                if (character < 0x80)
                    text.remove_prefix(1);
                else
                    character = TakeCharacter(text);
                // Outside "pre", blanks and control characters shrink into one pending blank.
                // Inside, they are written, except for "\r" and 0, so that "\r\n" makes one line
                // end. Characters from references do not pass here: "&#10;" is written even
                // outside "pre".
                if (character <= ' ' && !(isPre && character != '\r' && character != 0)) {
                    blank_ = blank_ || !isPre;
                    continue;
                }
            }
            // A no-break space becomes an ordinary one but does not go through `blank_`, so
            // several in a row all stay.
            Put(character == 0xA0 ? U' ' : character);
        }
    }
    // Ends the line that has something on it; with `gap`, leaves an empty one.
    void EndLine(bool gap) {
        blank_ = false;
        // Requests merge instead of adding up: 2 from a paragraph and 1 from a block make 2.
        // Before the first text nothing is requested, so the result does not begin with empty
        // lines.
        if (!text_.empty()) lineEnds_ = std::max(lineEnds_, gap ? 2 : 1);
    }
    void Break() {
        blank_ = false;
        // Line ends still owed belong before this one. Unlike EndLine, this writes at once, so
        // "a<br><br>b" keeps its empty line.
        WriteLineEnds();
        text_ += '\n';
    }
    void Blank() { blank_ = true; }

    std::string Take() {
        // The "x" shields the front from Trim and is taken off the size again. Line ends still
        // owed are dropped.
        text_.resize(Trim("x" + text_).size() - 1); // blanks at the front may be meant
        if (!text_.empty()) text_ += '\n';
        return std::move(text_);
    }

private:
    void WriteLineEnds() {
        // Line ends already written count towards those owed: after "a<br></div>" one is owed and
        // one is there, so none is added.
        int present = 0;
        for (std::size_t i = text_.size(); i > 0 && text_[i - 1] == '\n' && present < lineEnds_; --i)
            ++present;
        text_.append(static_cast<std::size_t>(lineEnds_ - present), '\n');
        lineEnds_ = 0;
    }
    void Put(char32_t character) {
        // Must come first: the text then ends in "\n" and the pending blank is dropped. The other
        // way round, a space would be left at the end of the line.
        WriteLineEnds();
        if (blank_ && !text_.empty() && !IsSpace(text_.back())) text_ += ' ';
        blank_ = false;
        AppendUtf8(text_, character);
    }

    std::string text_;
    bool blank_ = false;
    int lineEnds_ = 0;
};

std::string_view AttributeValue(std::string_view attributes, std::string_view name) {
    // Searches the raw text and not attribute by attribute, which also finds "charset=" inside
    // content="text/html; charset=utf-8". The value then looks unquoted and keeps the closing
    // quote of the content, which CharsetOfHtml cuts off.
    for (std::size_t at = 0; (at = FindNoCase(attributes, name, at)) != std::string_view::npos;) {
        at += name.size();
        std::string_view rest = Trim(attributes.substr(at));
        if (!rest.starts_with('=')) continue;
        rest = Trim(rest.substr(1));
        const char quote = rest.empty() ? ' ' : rest.front();
        if (quote == '"' || quote == '\'') return rest.substr(1, rest.find(quote, 1) - 1);
        return rest.substr(0, rest.find_first_of(" \t\r\n/"));
    }
    return {};
}

// Word processors make a paragraph of each line.
bool HasGap(const Tag& tag) {
    return FindNoCase(tag.attributes, "MsoNormal") == std::string_view::npos &&
           FindNoCase(tag.attributes, "margin:0") == std::string_view::npos &&
           FindNoCase(tag.attributes, "margin: 0") == std::string_view::npos;
}

}

std::string TextOfHtml(std::string_view html) {
    HtmlScanner scanner(html);
    TextWriter writer;
    int pre = 0;
    bool gap = false; // the paragraph that is open has an empty line behind it
    std::string_view text;
    for (Tag tag; scanner.Next(text, tag);) {
        writer.Add(text, pre > 0);
        const std::optional<Element> element = kElements.Find(tag.name);
        if (!element) continue;
        switch (*element) {
            case Element::Hidden:
                // The end tag that SkipTo stops at comes through here as well and needs nothing
                // done.
                if (!tag.isEnd) scanner.SkipTo(tag.name);
                break;
            case Element::Break:
                writer.Break();
                break;
            case Element::Cell:
                writer.Blank();
                break;
            case Element::Item:
                writer.EndLine(false);
                // The blank behind the star is held back like any other, so an empty item leaves
                // none at the end of its line.
                if (!tag.isEnd) writer.Add("* ", false);
                break;
            case Element::Pre:
                // A depth, as these elements may be nested. It stays at 0 or above, or a stray
                // "</pre>" would cancel the next "<pre>".
                pre = std::max(0, pre + (tag.isEnd ? -1 : 1));
                writer.EndLine(false);
                break;
            case Element::Paragraph:
                // End tags carry no attributes, so the choice made at the start tag is used again.
                if (!tag.isEnd) gap = HasGap(tag);
                writer.EndLine(gap);
                break;
            case Element::Block:
                writer.EndLine(false);
                break;
        }
    }
    return writer.Take();
}

// Unlike TextOfHtml, this keeps blanks, tags and no-break spaces. It decodes once: "&amp;lt;"
// becomes "&lt;" and not "<".
std::string DecodeHtmlEntities(std::string_view text) {
    std::string decoded;
    while (!text.empty()) {
        const std::size_t plain = std::min(text.find('&'), text.size());
        decoded += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty()) break;
        if (const char32_t character = TakeEntity(text)) {
            AppendUtf8(decoded, character);
        } else {
            // Nothing is lost when no reference begins here: "AT&T" stays as it is.
            decoded += '&';
            text.remove_prefix(1);
        }
    }
    return decoded;
}

std::string CharsetOfHtml(std::string_view rawHtml) {
    HtmlScanner scanner(rawHtml.substr(0, 16384)); // it stands in the head
    std::string_view text;
    for (Tag tag; scanner.Next(text, tag);) {
        // Once the body begins, later "meta" tags are not looked at.
        if (EqualNoCase(tag.name, "body")) break;
        if (!EqualNoCase(tag.name, "meta")) continue;
        // <meta charset="..."> and <meta http-equiv=... content="text/html; charset=...">
        const std::string_view value = Trim(AttributeValue(tag.attributes, "charset"));
        if (!value.empty()) return std::string(value.substr(0, value.find_first_of("\"'; ")));
    }
    return {};
}

}
