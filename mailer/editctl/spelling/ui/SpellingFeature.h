#pragma once

#include <memory>

#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::editctl {

class TWMESpellCentre;

// Provides SpellCentre(). Nothing is read before its first use.
class SpellingFeature final : public Feature {
public:
    explicit SpellingFeature(Services& services);
    ~SpellingFeature() override;

    void StopThreads() override;

private:
    std::shared_ptr<TWMESpellCentre> centre_;
    std::shared_ptr<void> backup_;
};

}
