#pragma once

#include <string>
#include <string_view>

// The three escapes of rule text. Hexadecimal digits are written in upper case and read in either case.
namespace mailer::filters {

// The value escape, for names, templates and paths: control characters, space, both quotes, "=" and "\"
// become a backslash and two digits, so that a value is one word.
std::string EscapeValue(std::string_view bytes);
// A backslash that is not followed by two digits is kept.
std::string UnescapeValue(std::string_view escaped);

// The field escape of conditions: control characters, "/", "\" and "`" become a slash and two digits.
std::string SlashEscape(std::string_view bytes);
// A character after a slash that is not a digit counts as 0.
std::string SlashUnescape(std::string_view escaped);

// The line escape: a backslash before control characters, "\" and "`".
std::string BackslashEscape(std::string_view bytes);

// Removes the first line from `text` and returns it without its line end (CR, LF, CR LF or LF CR). A
// backslash takes the next character into the line, and both are kept.
std::string_view ReadEscapedLine(std::string_view& text);

// Removes the first token of a condition line, which ends at "`" or a control character, and returns it with
// the line escape resolved.
std::string ReadToken(std::string_view& line);

}
