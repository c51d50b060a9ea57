#pragma once

#include "ui/shell/Feature.h"

namespace mailer {

struct Services;

// Runs the switches that open links and files or work on accounts, folders and messages. List it after the
// features that take a variant of "/IMPORT" or "/EXPORT".
class SwitchesFeature final : public Feature {
public:
    explicit SwitchesFeature(Services& services) : services_(services) {}
    bool RunSwitch(std::string_view line) override;

private:
    Services& services_;
};

}
