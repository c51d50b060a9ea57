#pragma once

#include "core/Property.h"
#include "store/msgbase/MessageRecord.h"

// The id that a POP3 server gave a message is valid only in the account that fetched it, because the servers
// of two accounts may use the same ids. A message that is moved alone loses its id. One that comes with its
// folder keeps it, and is told apart by its number.
namespace mailer {

namespace FolderProperty {
// Messages up to this number came from another account, with the folder. 0 if there are none.
inline constexpr Property<std::int32_t> LastForeignServerId{364, "LastForeignServerId"};
}

// Notes the property for the folder's number in this run. Any thread.
void SetLastForeignServerId(std::uint32_t folder, MessageNumber last);
// Returns whether the folder's account fetched the message, so that its id may be used. Any thread.
bool OwnsServerId(std::uint32_t folder, MessageNumber message);

// Notes whether the folder is its account's Trash. What is there counts as deleted. Any thread.
void SetTrash(std::uint32_t folder, bool isTrash);
bool IsTrash(std::uint32_t folder);

}
