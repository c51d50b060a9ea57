#pragma once

#include <string>
#include <string_view>

namespace mailer::html {

// Returns the words of an HTML document with CR LF line ends; both are UTF-8. Table cells are separated by
// tabs. Titles, scripts, styles and comments are left out. Without `paragraphBreaks`, P and DIV end a line
// but do not start one. Any input is accepted and takes linear time.
std::string HtmlToPlainText(std::string_view html, bool paragraphBreaks = true);

// Returns the character set that the first META element with one declares, or an empty text.
std::string GetHtmlCharset(std::string_view rawHtml);

// Returns true if the text starts with an html tag or an html DOCTYPE. Leading white space means plain text.
bool IsHtmlDocumentText(std::string_view text);

}
