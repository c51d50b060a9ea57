#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "filters/conditions/Condition.h"

namespace mailer::addrbook {

// Returns the condition of a correspondent's virtual folder: the address is the sender or a recipient. An
// address with control characters is refused.
Result<filters::TMsgComplexFilter> HistoryCondition(std::string_view address);

}
