#pragma once

#include <filesystem>
#include <functional>

#include "core/base/Result.h"

namespace mailer {

// Copies everything in a folder to another place, compares it, calls `switchOver` and deletes the originals
// when that succeeded. After any failure the originals are untouched and the copies gone. Nothing that stands
// at the new place is written over; links are copied as links.
Status MoveFolder(const std::filesystem::path& from, const std::filesystem::path& to,
                  const std::function<Status()>& switchOver);

}
