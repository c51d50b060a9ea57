#pragma once

#include "message/rfc822/AddressList.h"
#include "plugins/objects/Environment.h"

// Address lists for plug-ins. A list and its addresses are used by one thread at a time.
namespace mailer::plugins {

Held<kvx::IKVXAddressList> MakeAddressList();
// Returns a read-only list. `index` tells the lists of one structure apart.
Held<kvx::IKVXAddressList> WrapAddressList(Held<kvx::IKVXMessageStructure> structure, Int index,
                                           const TRFCAddressList& addresses);

// Returns nothing unless the list is the host's and may be changed.
std::optional<std::string> TextOfFreeList(kvx::IKVXAddressList* list);
// Replaces the addresses of such a list, and links each to its contact.
void RefillFreeList(Environment& environment, kvx::IKVXAddressList* list, std::string_view text);

}
