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

// Notes where a folder is. Any thread.
enum class TrashPlace { Outside, Trash, Below };
void SetTrash(std::uint32_t folder, TrashPlace place);
// Returns whether the folder is its account's Trash. Messages there count as deleted in the list of received
// mail. Those of a folder in the Trash count only once the folder is deleted.
bool IsTrash(std::uint32_t folder);
// Returns whether the folder is the Trash or below it.
bool IsInTrash(std::uint32_t folder);

}
