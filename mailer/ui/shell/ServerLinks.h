#pragma once

#include <string_view>

class QWidget;

namespace mailer {

// Opens the pop:// links in the notices about large messages. Find it through Services::interfaces.
class ServerLinks {
public:
    // Opens the dispatcher of the account with the link's server and user, and offers the message that the
    // link names, or all of them. Returns false if there is no such account; no other server is ever
    // contacted.
    virtual bool OpenServerLink(std::string_view url, QWidget* owner) = 0;

protected:
    ~ServerLinks() = default;
};

}
