#pragma once

#include <string_view>

class QWidget;

namespace mailer {

// Opens the pop:// links in the notices about large messages. Find it through Services::interfaces.
class ServerLinks {
public:
    // Offers the message in the dispatcher of the account with the link's server and user. Returns false if
    // the link names no message of any account; no other server is ever contacted.
    virtual bool OpenServerLink(std::string_view url, QWidget* owner) = 0;

protected:
    ~ServerLinks() = default;
};

}
