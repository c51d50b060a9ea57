#pragma once

#include <string>
#include <string_view>

#include "message/rfc822/HeaderWriter.h"
#include "platform/Clock.h"
#include "store/accounts/Account.h"

namespace mailer {

// A new id for a message, with its angle brackets. Its domain is that of the account's addresses or servers.
std::string MakeMessageID(const TUser* account, const platform::Clock& clock);

// The header of an outgoing message, from texts for people, in the charset and encoding that the account
// wants. Empty texts write nothing.
class TMsgHeaderMaker {
public:
    TMsgHeaderMaker(const TUser& account, const platform::Clock& clock);

    enum class Priority { High = 0, Normal = 1, Low = 2 };
    struct Originator {
        std::string_view from, replyTo, returnPath, organization;
        Priority priority = Priority::Normal;
        bool nameProgram = false; // an X-Mailer field
    };
    void AddOriginator(const Originator& originator);
    // The same id however often it is called.
    std::string AddMessageID();

    struct Recipients {
        std::string_view to, cc, bcc, subject, comments;
        std::string_view references; // ids; the last one is what the message answers
    };
    void AddRecipients(const Recipients& recipients);
    // Asks that a confirmation goes to the address, or to the account's own when it is empty.
    void AddConfirmationRequests(std::string_view address, bool returnReceipt, bool readingConfirmation);

    // What was added so far, each line with its end.
    std::string Take() { return writer_.Take(); }

private:
    void Addresses(std::string_view name, std::string_view text);
    void Text(std::string_view name, std::string_view text);

    const TUser& account_;
    const platform::Clock& clock_;
    HeaderWriter writer_;
    std::string messageId_;
};

}
