#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::templates {

// Where a piece of expanded text came from. This decides how it may enter HTML, a path or an address list.
enum class TextOrigin {
    Markup,     // HTML that is ready for the document
    Own,        // the template's text and the user's own settings and files
    Outside,    // from a message, a contact, the clipboard or a plug-in
    PersonName, // from outside too, and known to be a display name
};

constexpr bool IsFromOutside(TextOrigin origin) {
    return origin == TextOrigin::Outside || origin == TextOrigin::PersonName;
}

// Expanded text that remembers the origin of its pieces.
class TemplateText {
public:
    TemplateText() = default;
    TemplateText(std::string text, TextOrigin origin);

    void Append(std::string_view text, TextOrigin origin);
    void Append(TemplateText other);
    // Removes these characters from the end.
    void TrimEnd(std::string_view characters);

    const std::string& Text() const { return text_; }
    std::string Take() && { return std::move(text_); }

    struct Piece {
        std::string_view text;
        TextOrigin origin;
    };
    // The views are valid until the text changes.
    std::vector<Piece> Pieces() const;
    bool HasOutsideText() const;

    // Returns the text as HTML: everything but markup is escaped, and line breaks become <br>.
    std::string ToHtml() const;
    // Returns the text as a file name in which outside text cannot choose a folder or act as a wildcard.
    std::string ToPath() const;
    // Returns the text as an address list in which a name from outside stays one name, and outside text
    // cannot name a file or a group of the user's address book.
    std::string ToAddressList() const;

private:
    struct Span {
        std::size_t end;
        TextOrigin origin;
    };

    std::string text_;
    std::vector<Span> spans_;
};

// Returns text that can be used in a path as one name or a part of one: it has no separator, wildcard or
// control character, and does not start with a full stop.
std::string SafePathElement(std::string_view text);

}
