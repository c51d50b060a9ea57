#pragma once

#include "filters/conditions/MsgSource.h"

namespace mailer {
class MailStore;
}
namespace mailer::addrbook {
class AddressBooks;
}

namespace mailer::filters {

// Returns a context that answers from the store's clock and colour groups and from the address books, which
// may be null. Both must outlive it.
SourceContext MakeSourceContext(const MailStore& store, addrbook::AddressBooks* books);

}
