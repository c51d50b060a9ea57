#pragma once

#include <memory>
#include <vector>

#include "ui/shell/Feature.h"

namespace mailer {
struct Services;
}

namespace mailer::preferences {

// Adds the built-in pages to the preferences. It starts before the features that add sections below them.
class PagesFeature final : public Feature {
public:
    explicit PagesFeature(Services& services);

private:
    std::vector<std::shared_ptr<void>> offers_;
};

}
