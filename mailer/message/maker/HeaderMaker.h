#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/platform/Clock.h"
#include "message/rfc822/HeaderWriter.h"
#include "store/accounts/Account.h"

namespace mailer {

// A new id for a message, with its angle brackets. Its domain is that of the account's addresses or servers.
std::string MakeMessageID(const TUser* account, const platform::Clock& clock);

// The header of an outgoing message, from texts for people, in the charset and encoding that the account
// wants. Empty texts write nothing.
class TMsgHeaderMaker {
public:
    // Another charset than the account's may be given; it lives as long as this object.
    TMsgHeaderMaker(const TUser& account, const platform::Clock& clock, const Charset* charset = nullptr);

    enum class Priority { High = 0, Normal = 1, Low = 2 };
    struct Originator {
        std::string_view from, replyTo, returnPath, organization;
        std::optional<Priority> priority = Priority::Normal; // without one nothing is said of it
        bool nameProgram = false;                            // an X-Mailer field
        std::string_view mailerSuffix = {};                  // Follows the program's name and version there.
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

    // Any other field.
    void AddAddresses(std::string_view name, std::string_view text);
    void AddText(std::string_view name, std::string_view text);

    // What was added so far, each line with its end.
    std::string Take() { return writer_.Take(); }

private:
    const TUser& account_;
    const platform::Clock& clock_;
    HeaderWriter writer_;
    std::string messageId_;
};

}
