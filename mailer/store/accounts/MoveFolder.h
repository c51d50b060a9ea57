#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "core/base/Result.h"

namespace mailer {

// Copies are made in this directory and get their final names only when all are complete. A crash therefore
// leaves nothing that looks like an account, and the next attempt removes it.
inline constexpr char kStagingName[] = ".velora-moving";

// Copies everything in `from` to `to` and verifies the copies, calls `switchOver`, and only then deletes the
// originals. If anything fails, the copies are removed again. Nothing at the new place is overwritten, and
// links are copied as links. If `accept` is given, only the files and directories directly in `from` whose
// names it accepts are moved.
Status MoveFolder(const std::filesystem::path& from, const std::filesystem::path& to,
                  const std::function<Status()>& switchOver,
                  const std::function<bool(std::string_view name)>& accept = {});

}
