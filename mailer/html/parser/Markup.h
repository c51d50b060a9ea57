#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

// The lexical level of HTML, shared by the tokenizer and the text conversions. It works on any encoding in
// which ASCII is itself.
namespace mailer::html {

// A tag, a comment or a declaration.
struct Markup {
    enum class Kind { StartTag, EndTag, Other };
    Kind kind = Kind::Other;
    std::string_view name;
    std::string_view attributes; // See TakeAttribute.
    bool isSelfClosing = false;
    std::size_t length = 0;
};

// Returns the position of the first "<" that starts markup, or npos. The "<" of "a < b" is text.
std::size_t FindMarkup(std::string_view text);

// Reads the markup at the start of `text`. If it does not end there, the result is empty unless `isComplete`
// promises that nothing follows; then the rest of the text is one Markup of kind Other.
std::optional<Markup> ReadMarkup(std::string_view text, bool isComplete);

// Returns where the content of a raw element ends, or npos. That is at its own end tag, whatever quotes it
// holds. OPTION, TITLE and STYLE also end at the tags that show that their end tag was left out.
std::size_t FindRawEnd(std::string_view text, std::string_view elementName);

// The value has no quotes but is not decoded. Without a value it is the attribute's name.
struct RawAttribute {
    std::string_view name, value;
};
// Removes the first attribute from `attributes` and returns it.
std::optional<RawAttribute> TakeAttribute(std::string_view& attributes);

// Iterates over a complete document.
class MarkupReader {
public:
    explicit MarkupReader(std::string_view html) : rest_(html) {}

    // Reads the next text, which may be empty, and the markup after it. Returns false at the end.
    bool Next(std::string_view& text, Markup& markup);
    // Skips and returns the content of the raw element that `start` has just opened.
    std::string_view TakeRawContent(const Markup& start);
    // Returns what follows the last markup.
    std::string_view Rest() const { return rest_; }

private:
    std::string_view rest_;
};

}
