#pragma once

#include <string>
#include <string_view>

namespace mailer::net {

// Converts a message for the DATA command: every line ends in CR LF, and a leading dot is doubled. Nothing
// inside a message can therefore end it.
class SmtpText {
public:
    // Converts the next bytes, split at any point, and appends them to `out`.
    void Feed(std::string_view bytes, std::string& out);
    // Terminates an unterminated last line. The caller sends the final dot.
    void Finish(std::string& out);

private:
    bool lineStart_ = true;
    bool afterReturn_ = false;
};

}
