#pragma once

#include <limits>

#include "store/actions/FolderJobs.h"

namespace mailer {

// In NewestMessages, this stands for a folder of which the user was shown more messages than are stored here,
// because the server has counted them. All of them are meant.
inline constexpr MessageNumber kAllMessages = std::numeric_limits<MessageNumber>::max();

// Returns the number of the last message in the folder that the job's user was asked about. Waits until it is
// known.
MessageNumber GetLastMeant(const FolderJobSettings& settings, const FolderHandle& folder);

}
