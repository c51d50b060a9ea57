#pragma once

#include <QString>
#include <cstdint>

namespace mailer {

// Returns a count with the locale's digit grouping ("1,200"). Every count in a window goes through this.
QString CountText(std::int64_t count);

// Returns "1 message" or "1,200 messages".
QString MessageCountText(std::int64_t count);

}
