#pragma once

#include "store/msgbase/Selecting.h"

namespace mailer {

// Which messages are the oldest if there are too many.
enum class PurgeOrder {
    ByAge,    // Those received first. Old mail may be stored after newer messages: it was restored or moved.
    ByArrival // Those that came into this folder first, as in the Trash.
};

// Like SelectForPurge without an order, which means ByAge. Server folders always go by arrival.
Result<std::vector<MessageNumber>> SelectForPurge(TUnixMsgBase& base, const PurgeLimits& limits,
                                                  std::chrono::sys_seconds now, PurgeOrder order);

}
