#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Returns what a person needs to know of an invitation or another calendar entry: its title, time, place and
// description. `calendar` is a text/calendar part. Only its first entry is described. A description that
// `shownText` repeats is left out.
std::string DescribeCalendar(std::string_view calendar, std::string_view shownText = {});

}
