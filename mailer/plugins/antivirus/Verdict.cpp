/*
 * Merges the verdicts of several checks into one by rank, so that the worst kind decides both the
 * code and the reports.
 */
#include "plugins/antivirus/Verdict.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer::plugins {

namespace {

constexpr std::size_t kMaxReport = 4096;

int RankOf(const Verdict& verdict) {
    return verdict.IsInfected() ? 3 : verdict.HasFailed() ? 2 : verdict.IsClean() ? 1 : 0;
}

}

void Combine(Verdict& total, const Verdict& next) {
    // The assignment also empties the report, which drops texts of a milder kind.
    if (RankOf(next) > RankOf(total)) total = {next.code};
    if (RankOf(next) < RankOf(total) || next.IsClean()) return;
    std::string line(Trim(next.report));
    std::ranges::replace_if(line, [](unsigned char c) { return c < ' '; }, ' ');
    // An empty line is found at position 0, so it adds no separator.
    if (total.report.size() < kMaxReport && total.report.find(line) == std::string::npos)
        total.report += (total.report.empty() ? "" : "; ") + line;
}

}
