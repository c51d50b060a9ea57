#pragma once

#include <string>
#include <string_view>

namespace mailer {

// What a person reads of an HTML document, with "\n" at the line ends; both in UTF-8. Scripts, styles and
// comments are no text. Any input is a document, and takes linear time.
std::string TextOfHtml(std::string_view html);

// "&lt;" and its like as the characters that they mean; what is no such name stays.
std::string DecodeHtmlEntities(std::string_view text);

// The charset that a document names in its head; empty when it names none.
std::string CharsetOfHtml(std::string_view rawHtml);

}
