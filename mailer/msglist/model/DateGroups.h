#pragma once

#include <chrono>
#include <vector>

#include "core/base/TextId.h"

namespace mailer::msglist {

// The periods into which a list is divided: "Today", "Yesterday" and so on, newest first.
class DateGroups {
public:
    static constexpr int kCount = 13;

    explicit DateGroups(std::chrono::sys_seconds now);

    int GroupOf(std::chrono::sys_seconds time) const;
    static TextId Caption(int group);

private:
    std::vector<std::chrono::sys_seconds> starts_; // The last group has none.
};

// Returns the next local midnight, at which date groups and the texts of today's dates change.
std::chrono::sys_seconds NextMidnight(std::chrono::sys_seconds now);

}
