/*
 * Turns edits and language changes into checks of single lines and writes the results back as
 * marks. QueueLines puts a range at the front of a queue, SendGroup takes lines from there and
 * passes their text to the spelling centre, and ApplyResult marks them and sends the next group
 * until the queue is empty. While a group is away, inFlight_ follows its lines through edits, so
 * that a result reaches a line's present number or is dropped.
 */
#include "editctl/spelling/StringChecker.h"

#include <algorithm>

namespace mailer::editctl {

namespace {

constexpr std::size_t kGroupLines = 128, kGroupCharacters = 16'000;
constexpr int kStale = -1;

}

void TWMEStringChecker::CheckAll(const std::string& languages) {
    languages_ = centre_->ParseLanguageList(languages);
    queue_.clear();
    std::ranges::fill(inFlight_, kStale);
    QueueLines(0, lines_.count());
}

void TWMEStringChecker::LinesReplaced(int first, int removed, int inserted) {
    const auto moved = [&](int line) {
        return line < first ? line : std::max(line - removed, first) + inserted;
    };
    for (int& line : inFlight_) line = line >= first && line < first + removed ? kStale : moved(line);
    for (Range& range : queue_) range = {moved(range.first), moved(range.end)};
}

void TWMEStringChecker::QueueLines(int first, int count) {
    const Range wanted{first, first + count};
    for (int& line : inFlight_)
        if (line >= wanted.first && line < wanted.end) line = kStale;
    // Many edits in one command, such as replacing all, would make every later shift slow.
    constexpr std::size_t kMaxRanges = 64;
    if (queue_.size() >= kMaxRanges) queue_ = {{0, lines_.count()}};
    std::erase_if(queue_,
                  [&](Range range) { return range.first >= wanted.first && range.end <= wanted.end; });
    queue_.push_front(wanted);
    Schedule();
}

// The lines are read later, because the edit that queued them may not be complete.
void TWMEStringChecker::Schedule() {
    if (queue_.empty() || std::exchange(isBusy_, true)) return;
    // The checker may be destroyed before the task runs; the weak pointer then has expired and
    // `this` is not touched.
    centre_->MainQueue().Post([this, alive = std::weak_ptr(alive_)] {
        if (!alive.expired()) SendGroup();
    });
}

void TWMEStringChecker::SendGroup() {
    std::vector<std::u16string> texts;
    const int count = lines_.count();
    // The limits are tested before a line is added, so a line longer than kGroupCharacters is
    // still sent whole.
    for (std::size_t size = 0; !queue_.empty() && texts.size() < kGroupLines && size < kGroupCharacters;) {
        Range& range = queue_.front();
        if (range.first >= std::min(range.end, count)) {
            queue_.pop_front();
            continue;
        }
        inFlight_.push_back(range.first);
        size += texts.emplace_back(lines_.get(range.first++)).size();
    }
    isBusy_ = !texts.empty();
    if (!isBusy_) return;
    centre_->PostCheck(languages_, std::move(texts),
                       [this, alive = std::weak_ptr(alive_)](std::vector<TWMESpellWords> marks) {
                           if (!alive.expired()) ApplyResult(std::move(marks));
                       });
}

void TWMEStringChecker::ApplyResult(std::vector<TWMESpellWords> marks) {
    const std::vector<int> lines = std::exchange(inFlight_, {});
    // The marks must come in the order in which the lines were sent, with an entry for stale lines
    // too.
    for (std::size_t i = 0; i < lines.size(); ++i)
        if (lines[i] != kStale && lines[i] < lines_.count()) lines_.mark(lines[i], std::move(marks[i]));
    SendGroup();
}

std::unique_ptr<SpellRequester> MakeLineChecker(OnlineSpelling& text) {
    std::shared_ptr<TWMESpellCentre> centre = SpellCentre();
    if (!centre) return nullptr;
    return std::make_unique<TWMEStringChecker>(
        std::move(centre), TWMEStringChecker::Lines{
                               .count = [&text] { return text.Text().GetLineCount(); },
                               .get = [&text](int line) { return std::u16string(text.Text().GetLine(line)); },
                               .mark = std::bind_front(&OnlineSpelling::SetLineSpellWords, &text)});
}

}
