#pragma once

#include <memory>

#include "ui/shell/Feature.h"

namespace mailer {

struct Services;

// Adds the page "Applications" to the preferences, which registers the program as the desktop's mail handler.
class ApplicationsFeature final : public Feature {
public:
    explicit ApplicationsFeature(Services& services);

private:
    const std::shared_ptr<void> offer_;
};

}
