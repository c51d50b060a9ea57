#pragma once

#include <deque>
#include <functional>
#include <memory>

#include "editctl/buffer/OnlineSpelling.h"
#include "editctl/spelling/SpellCentre.h"

namespace mailer::editctl {

// Keeps the spelling marks of one text up to date. One group of lines is with the spelling thread at a time,
// and edited lines go before the rest of the text. Main thread only.
class TWMEStringChecker final : public SpellRequester {
public:
    struct Lines {
        std::function<int()> count;
        std::function<std::u16string(int line)> get;
        std::function<void(int line, TWMESpellWords words)> mark;
    };
    TWMEStringChecker(std::shared_ptr<TWMESpellCentre> centre, Lines lines)
        : centre_(std::move(centre)), lines_(std::move(lines)) {}

    void CheckAll(const std::string& languages) override;
    void LinesReplaced(int first, int removed, int inserted) override;
    void QueueLines(int first, int count) override;

private:
    struct Range {
        int first, end;
    };
    void Schedule();
    void SendGroup();
    void ApplyResult(std::vector<TWMESpellWords> marks);

    const std::shared_ptr<TWMESpellCentre> centre_;
    const Lines lines_;
    LanguageIndexes languages_;
    std::deque<Range> queue_;
    std::vector<int> inFlight_; // The present number of each line that was sent; -1 if its result is stale.
    bool isBusy_ = false;
    const std::shared_ptr<bool> alive_ = std::make_shared<bool>();
};

// Returns a checker for a plain-text editor; null without a spelling centre.
std::unique_ptr<SpellRequester> MakeLineChecker(OnlineSpelling& text);

}
