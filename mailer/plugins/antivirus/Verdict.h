#pragma once

#include <string>

#include "plugins/sdk/VeloraPlugin.h"

namespace mailer::plugins {

// The result of checking something for viruses.
struct Verdict {
    kvx::Int code = kvx::kNotChecked; // a kvx::CheckResult, or another number that a checker returned
    std::string report = {};          // Untrusted: it may quote the message.

    bool IsInfected() const { return code > 0 || code == kvx::kIncurable; }
    bool IsClean() const { return code == kvx::kClean; }
    // There is no checker.
    bool IsMissing() const { return code == kvx::kNotChecked; }
    bool HasFailed() const { return !IsInfected() && !IsClean() && !IsMissing(); }

    static Verdict Failed(std::string report = {}) { return {kvx::kCheckFailed, std::move(report)}; }
};

// Adds the verdict of one more part or checker. Infected beats failed, and failed beats clean. The reports of
// the worst kind are kept, on one line.
void Combine(Verdict& total, const Verdict& next);

}
