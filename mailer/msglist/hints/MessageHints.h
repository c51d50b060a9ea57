#pragma once

#include <memory>

#include "html/hints/HtmlHints.h"

namespace mailer {
struct Services;
class TMailMessage;
}

namespace mailer::msglist {

// Makes the hint pages of messages, on a worker thread. It never fetches a message from a server.
class MessageHints final : public QObject {
public:
    using Receiver = html::THelpControler::Receiver;

    MessageHints(Services& services, std::shared_ptr<html::HintPages> pages)
        : services_(services), pages_(std::move(pages)) {}

    static bool HasHint(int column);
    // A null message has no page. For a sender or recipient in the address book, the page is the contact's.
    void GetColumnPage(const Ref<TMailMessage>& message, int column, Receiver receive);
    // Makes the first of the pages that exists.
    void GetPage(const Ref<TMailMessage>& message, std::vector<std::string> names, Receiver receive,
                 std::string contactAddress = {});

private:
    Services& services_;
    const std::shared_ptr<html::HintPages> pages_;
};

}
