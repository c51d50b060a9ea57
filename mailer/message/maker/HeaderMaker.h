#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/platform/Clock.h"
#include "message/rfc822/HeaderWriter.h"
#include "store/accounts/Account.h"

namespace mailer {

// Returns a new message id in angle brackets. Its domain comes from the account's addresses or servers.
std::string MakeMessageID(const TUser* account, const platform::Clock& clock);

// Builds the header of an outgoing message from plain text, in the account's charset and encoding. Empty
// values write nothing.
class TMsgHeaderMaker {
public:
    // `charset` overrides the account's charset and must outlive this object.
    TMsgHeaderMaker(const TUser& account, const platform::Clock& clock, const Charset* charset = nullptr);

    enum class Priority { High = 0, Normal = 1, Low = 2 };
    struct Originator {
        std::string_view from, replyTo, returnPath, organization;
        std::optional<Priority> priority = Priority::Normal; // If unset, no field is written.
        bool nameProgram = false;                            // Adds an X-Mailer field.
        std::string_view mailerSuffix = {};                  // Follows the program's name and version there.
    };
    void AddOriginator(const Originator& originator);
    // Adds the field on the first call, and always returns the same id.
    std::string AddMessageID();

    struct Recipients {
        std::string_view to, cc, bcc, subject, comments;
        std::string_view references; // Message ids; the last one is the message answered.
    };
    void AddRecipients(const Recipients& recipients);
    // Requests confirmations to the address, or to the account's own if it is empty.
    void AddConfirmationRequests(std::string_view address, bool returnReceipt, bool readingConfirmation);

    // LIST and FILE entries are written as ordinary addresses, except for those in this text. Pass only what
    // the user entered, never text from a message or a link.
    void AllowLocalRecipients(std::string_view enteredByUser) { entered_.Parse(enteredByUser); }

    // These add any other field.
    void AddAddresses(std::string_view name, std::string_view text);
    void AddText(std::string_view name, std::string_view text);
    void AddRaw(std::string_view name, std::string_view value);
    // Adds X-Mailer or X-Priority alone, for callers that order the fields themselves.
    void AddMailer(std::string_view suffix = {});
    void AddPriority(Priority priority);

    // Returns and clears the fields added so far, each with its line end.
    std::string Take() { return writer_.Take(); }

private:
    const TUser& account_;
    const platform::Clock& clock_;
    HeaderWriter writer_;
    std::string messageId_;
    TRFCAddressList entered_;
};

}
