#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

// The value of postponed sending, such as "2d 3h" or "5-Mar-2024 09:30". Its times are local.
namespace mailer::editor {

struct Delay {
    int days = 0, hours = 0, minutes = 0;
    std::optional<std::chrono::year_month_day> date = {};
    std::optional<std::chrono::minutes> time = {}; // since midnight
};

// Ignores unknown tokens. Returns nothing if the text gives no count, date or time.
std::optional<Delay> ParseDelay(std::string_view text);

// Returns the sending time of a message finished at `now`; `now` itself for an invalid value.
std::chrono::local_seconds DelayToDateTime(std::string_view text, std::chrono::local_seconds now);

// A date takes the place of the days, and a time that of hours and minutes.
std::string FormatDelay(const Delay& delay);

}
