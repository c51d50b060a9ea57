#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "core/DataContainer.h"

namespace mailer {

// Formats a local time by a picture such as "ddd, d MMM yyyy H:mm tt". `language` is an ISO 639 code in any
// case; an empty or unknown one means the user's locale.
std::string FormatByPicture(std::chrono::sys_seconds time, std::string_view picture,
                            std::string_view language = {});

// How the user wants message dates to look. Made once for a whole list; used by one thread at a time.
class MessageDateFormat {
public:
    // `settings` is the result of Settings::Copy(), or a dialog's edited copy of it. The interface's
    // language, such as "de", counts unless the user prefers that of the system.
    MessageDateFormat(const TDataContainer& settings, std::string_view interfaceLanguage);
    ~MessageDateFormat();
    MessageDateFormat(MessageDateFormat&&) noexcept;

    // Today's messages, and those of this week, can have a form of their own; so it depends on `now`.
    std::string Format(std::chrono::sys_seconds time, std::chrono::sys_seconds now);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}
