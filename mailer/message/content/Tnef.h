#pragma once

#include <cstddef>
#include <vector>

#include "message/content/Attachment.h"

namespace mailer {

// The limit for all TNEF parts of one message together.
inline constexpr std::size_t kMaxTnefFiles = 10'000;

// Lists the files in a "winmail.dat" (TNEF). Their bytes are read on demand, and embedded messages are left
// out. It never fails: for damaged data, it returns the files before the damage.
std::vector<Ref<TAttach>> FilesInTnef(const BodyRef& tnef, std::size_t maxFiles = kMaxTnefFiles);

// Whether the part is TNEF, judging by its type or its usual name.
bool IsTnef(const TAttach& part);

}
