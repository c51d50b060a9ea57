#pragma once

#include <vector>

#include "core/base/Result.h"
#include "message/rfc822/AddressList.h"
#include "store/msgbase/AddressLists.h"
#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
class MailStore;
}

namespace mailer::addrbook {

// Returns the distinct addresses in these headers of the messages, each with the first name that it has.
// Messages that are gone are skipped. Long work shows a progress window, and can be cancelled.
Result<std::vector<NameAndAddress>> CollectAddresses(QWidget* owner, const MailStore& store,
                                                     const std::vector<MessageId>& messages,
                                                     const std::vector<AddressListKind>& kinds);

// The same for one message, without a progress window. An unreadable message has no addresses.
std::vector<NameAndAddress> AddressesOf(const MailStore& store, MessageId message,
                                        const std::vector<AddressListKind>& kinds);

// Returns the distinct addresses of a typed list in the same way.
std::vector<NameAndAddress> DistinctAddresses(std::string_view addressList);

// Returns "Name <address>", quoted as an address list needs it.
std::string RecipientText(const NameAndAddress& entry);

}
