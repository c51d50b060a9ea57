#include "ui/shell/FeatureList.h"

#include <typeinfo>

#include "core/Log.h"
#include "ui/controls/TypingGuard.h"

namespace mailer {

namespace {

// One feature's failure must not keep the others from starting or stopping.
void CallGuarded(Feature& feature, void (Feature::*step)()) {
    try {
        (feature.*step)();
    } catch (const std::exception& exception) {
        LogError("Features", typeid(feature).name(), &exception);
        if (*exception.what()) TellUser(exception.what());
    }
}

}

void FeatureList::Begin() {
    for (const auto& feature : features_) CallGuarded(*feature, &Feature::Begin);
}

bool FeatureList::RunSwitch(std::string_view parameter) {
    for (const auto& feature : features_)
        if (feature->RunSwitch(parameter)) return true;
    return false;
}

std::vector<FeaturePage> FeatureList::SettingsPages(FeaturePage::Dialog dialog) {
    std::vector<FeaturePage> pages;
    for (const auto& feature : features_)
        for (FeaturePage& page : feature->SettingsPages())
            if (page.dialog == dialog) pages.push_back(std::move(page));
    return pages;
}

bool FeatureList::PrepareExit(bool mayAsk) {
    TypingGuard::CommitComposition(); // A signal or the end of the session is no command in a window.
    for (auto each = features_.rbegin(); each != features_.rend(); ++each)
        if (!(*each)->PrepareExit(mayAsk) && mayAsk) return false;
    return true;
}

void FeatureList::StopThreads() {
    for (auto each = features_.rbegin(); each != features_.rend(); ++each)
        CallGuarded(**each, &Feature::StopThreads);
}

void FeatureList::Clear() {
    while (!features_.empty()) {
        const std::unique_ptr<Feature> last = std::move(features_.back());
        features_.pop_back();
    }
}

}
