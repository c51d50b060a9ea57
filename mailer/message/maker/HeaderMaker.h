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

    // Adds the field on the first call, with a new id if none is given, and always returns the same id.
    std::string AddMessageID(std::string id = {});

    // LIST and FILE entries are written as ordinary addresses, except for those in this text. Pass only what
    // the user entered, never text from a message or a link.
    void AllowLocalRecipients(std::string_view enteredByUser) { entered_.Parse(enteredByUser); }

    void AddAddresses(std::string_view name, std::string_view text);
    void AddText(std::string_view name, std::string_view text);
    void AddRaw(std::string_view name, std::string_view value);
    void AddMailer();
    enum class Priority { High = 0, Normal = 1, Low = 2 };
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
