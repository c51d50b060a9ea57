#pragma once

#include "message/rfc822/Message.h"

namespace mailer {

// What a part is that is not the text of its message.
enum class FileKind {
    None,    // a further text, a signature, ciphertext or a report
    Picture, // belongs to the HTML text if the message has one; otherwise it is a file
    File,
};
FileKind GetFileKind(const TRFCMessagePart& part);
// Whether only the browser shows pictures of this type. The type is in lower case.
bool IsPictureForBrowser(std::string_view type);

// Whether the message, which begins with `top`, has an HTML text that may show its pictures.
bool HasHtmlText(const TRFCMessagePart& top);
// Whether it has a file.
bool HasFile(const TRFCMessagePart& top);

}
