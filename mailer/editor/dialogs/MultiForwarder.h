#pragma once

#include <optional>
#include <string>

#include "ui/shell/Services.h"

class QWidget;

namespace mailer::editor {

struct MultipleForward {
    enum class Mode { Separately, AsAttachments, Directly } mode = Mode::Separately;
    std::string address = {}; // for Directly
    bool asDrafts = false;
};

// Asks how several messages are to be forwarded. Returns nothing if the user cancels.
std::optional<MultipleForward> AskMultipleForward(Services& services, const TUser& account, QWidget* owner);

}
