#pragma once

#include "backup/mapi/Mapi.h"
#include "message/rfc822/Message.h"

// Converts between MAPI messages and Internet mail. A recipient, body or attachment that cannot be read or
// written fails the whole message, so that nothing is lost unnoticed.
namespace mailer::mapi {

struct ConversionOptions {
    bool useInternetContent = true;
    bool skipContacts = true;
    bool skipCalendarItems = false; // also tasks, notes and documents
};

struct TM2R_InternalAttributes {
    bool read = false;
    bool hasAttachments = false;
    std::optional<std::chrono::sys_seconds> deliveryTime;
    bool skipped = false; // The item is not an e-mail, and nothing was written.
    std::string subject, messageClass;
};

// Writes the message without finishing `output`. After an error, discard what was written. `book` may be
// null; addresses are then not resolved. The attributes are filled as far as possible in any case.
Status ConvertMapiMessageToRfc822(Message& message, OutputStream& output, const ConversionOptions& options,
                                  AddressBook* book, TM2R_InternalAttributes& attributes);

// The keys of a saved message.
struct TMapiMsgProps {
    std::string entryId, searchKey, recordKey;
};

// Fills a new message. With `saved`, it is also saved. Without a `sentItems` folder it is deleted after it
// has been submitted.
Status ConvertRfc822ToMapiMessage(Message& message, const TRFCMessage& source, TMapiMsgProps* saved,
                                  const EntryId& sentItems, bool htmlAllowed, AddressBook& book);

// Returns whether a message or container class is `base` or a subclass of it, ignoring case.
bool IsOfClass(std::string_view name, std::string_view base);

}
