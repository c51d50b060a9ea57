#pragma once

#include <array>
#include <string>

#include "store/msgbase/MessageBase.h"

namespace mailer {

// The address headers of a message. Plug-ins see the numbers.
enum class AddressListKind {
    ReturnPath,
    From,
    ReplyTo,
    To,
    Cc,
    Bcc,
    Sender,
    ListUnsubscribe,
    ListSubscribe,
    ListPost,
    ListOwner,
    ListArchive,
    ListHelp,
};

// Each list is a header value that is unfolded but still encoded. Repeated headers are joined with ", ".
struct AddressLists {
    std::array<std::string, 13> raw;

    std::string& operator[](AddressListKind kind) { return raw[static_cast<std::size_t>(kind)]; }
    const std::string& operator[](AddressListKind kind) const { return raw[static_cast<std::size_t>(kind)]; }
};

// Reads the lists from the stored header. For a message without one, it takes From, Reply-To and To from the
// index; To then holds all recipients.
Result<AddressLists> GetAddressLists(TUnixMsgBase& base, const TMailMessage& message);

// Returns all recipients in the index as one header value. For a sent message, they include the members of
// address lists, whom its header does not name.
std::string GetIndexedRecipients(const TMailMessage& message);

// Returns those to whom the message would be sent from an Outbox, as one header value. If another computer
// has redirected it, the index names the recipients of the original instead.
std::string GetFutureRecipients(TUnixMsgBase& base, const TMailMessage& message);

}
