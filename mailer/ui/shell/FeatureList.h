#pragma once

#include <memory>
#include <vector>

#include "ui/shell/Feature.h"

namespace mailer {

// Owns the running features, in start order.
class FeatureList {
public:
    FeatureList() = default;
    ~FeatureList() { Clear(); }

    void Add(std::unique_ptr<Feature> feature) { features_.push_back(std::move(feature)); }

    void Begin();
    // Offers the parameter to each feature. Returns false if none takes it.
    bool RunSwitch(std::string_view parameter);
    std::vector<FeaturePage> SettingsPages(FeaturePage::Dialog dialog);

    // Returns false as soon as a feature refuses the exit.
    bool PrepareExit(bool mayAsk);

    // Both work in reverse order.
    void StopThreads();
    void Clear();

private:
    std::vector<std::unique_ptr<Feature>> features_;
};

}
