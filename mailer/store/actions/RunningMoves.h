#pragma once

#include <cstdint>
#include <set>

namespace mailer {

// Returns whether work that has not ended involves one of these folders and also another one, as a move does.
// Folders are named by FolderHandle::FolderNumber.
bool HasRunningMoves(const std::set<std::uint32_t>& folders);

}
