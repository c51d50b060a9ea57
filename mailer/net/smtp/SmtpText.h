#pragma once

#include <string>
#include <string_view>

namespace mailer::net {

// Puts a message into the form in which it travels: every line ends in CR LF, whatever ended it before, and a
// line that begins with a dot gets another one. So nothing within a message can end it.
class SmtpText {
public:
    // Appends the next piece, cut anywhere.
    void Feed(std::string_view bytes, std::string& out);
    // Ends the last line where it was not ended. The dot that ends the message is the caller's.
    void Finish(std::string& out);

private:
    bool lineStart_ = true;
    bool afterReturn_ = false;
};

}
