/*
 * Brings the suggestions of several sources into one list ordered by score, and builds the display
 * names of user dictionaries.
 */
#include "editctl/spelling/SpellEngine.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "core/Unicode.h"

namespace mailer::editctl {

std::uint16_t ScaleScore(int value, int low, int high) {
    constexpr std::uint16_t kBest = 0xFFFF;
    // Both ends are handled first, so equal bounds never reach the division. Between them 5 of 0
    // to 10 gives 32767.5, rounded to 32768.
    if (value <= low) return 0;
    if (value >= high) return kBest;
    return static_cast<std::uint16_t>(std::lround((double(value) - low) * kBest / (double(high) - low)));
}

Suggestions MergeSuggestions(std::vector<Suggestions> answers, std::size_t maxCount) {
    // No sources at all is not a failure: nothing is erased, and the result is an empty list.
    if (std::erase(answers, std::nullopt) > 0 && answers.empty()) return std::nullopt;
    // A single answer is also not cut to maxCount.
    if (answers.size() == 1) return std::move(answers.front());
    std::vector<Suggestion> merged;
    std::set<std::string> seen;
    for (Suggestions& answer : answers)
        for (Suggestion& each : *answer)
            if (seen.insert(FoldCase(each.word)).second) merged.push_back(std::move(each));
    std::ranges::stable_sort(merged, std::ranges::greater(), &Suggestion::score);
    if (merged.size() > maxCount) merged.resize(maxCount);
    return merged;
}

std::string UserDictionaryName(std::string_view engineTitle, const std::filesystem::path& file,
                               std::string_view language) {
    return std::string(engineTitle) + '\\' + file.filename().string() + " (" + std::string(language) + ')';
}

}
