#include "net/smtp/SmtpText.h"

namespace mailer::net {

void SmtpText::Feed(std::string_view bytes, std::string& out) {
    std::size_t start = 0;
    for (std::size_t at = 0; at < bytes.size(); ++at) {
        const char c = bytes[at];
        if (c == '\n' && afterReturn_) { // its line has been ended
            start = at + 1;
            afterReturn_ = false;
            continue;
        }
        afterReturn_ = c == '\r';
        if (c == '\r' || c == '\n') {
            out.append(bytes, start, at - start).append("\r\n");
            start = at + 1;
            lineStart_ = true;
            continue;
        }
        if (lineStart_ && c == '.') out += '.'; // everything before this line has been appended
        lineStart_ = false;
    }
    out.append(bytes, start);
}

void SmtpText::Finish(std::string& out) {
    if (!lineStart_) out += "\r\n";
}

}
