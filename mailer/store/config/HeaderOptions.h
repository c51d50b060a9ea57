#pragma once

#include "core/Ascii.h"
#include "store/config/ConfigItems.h"

namespace mailer {

// The properties of a TRFCHeader that only the message editor and the preferences use.
namespace HeaderOption {
inline constexpr Property<bool> History{7, "History"};
inline constexpr Property<bool> InlineCompletion{8, "InlineCompletion"};
inline constexpr Property<bool> Suggestions{9, "Suggestions"};
inline constexpr Property<bool> UserDefined{1001, "UserDefined"};
}

// Returns the field's properties with their defaults: Subject, From and Reply-To suggest earlier values.
inline TDataContainer WithHeaderOptions(const TRFCHeader& field) {
    TDataContainer bag = field;
    const std::string name = ToLowerAscii(field.Get(TRFCHeader::kName));
    if (name == "subject" || name == "from" || name == "reply-to")
        for (const auto& option : {HeaderOption::History, HeaderOption::Suggestions})
            if (!bag.HasProperty(option.number)) bag.Set(option, true);
    return bag;
}

}
