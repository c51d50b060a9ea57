#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <utility>

#include "core/StoredFiles.h"
#include "core/base/Result.h"
#include "store/msgbase/MessageBase.h"

namespace mailer {

// A purge must know when a message came into its folder. It takes the time of the last change of the record,
// which is never earlier. This sets that time, in seconds since 1970, for messages that were there before
// they were stored.
Status SetFilingTimes(StoredFiles& files, const std::filesystem::path& dataFile,
                      const MessageBaseOwner* owner,
                      std::span<const std::pair<MessageNumber, std::uint32_t>> times);

}
