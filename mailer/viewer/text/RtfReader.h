#pragma once

#include <string>
#include <string_view>

namespace mailer::viewer {

// Converts the text, paragraphs and character styles of an RTF document to HTML in UTF-8. Pictures, objects
// and field instructions are left out. Any input is accepted and takes linear time.
std::string RtfToHtml(std::string_view rawRtf);

}
