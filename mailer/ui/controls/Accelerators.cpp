#include "ui/controls/Accelerators.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

namespace mailer {
namespace {

struct Candidate {
    QChar letter;
    qsizetype position; // in the text without its mark
};

struct Caption {
    QString text;                      // without its mark
    std::vector<Candidate> candidates; // the best ones first
    int rank = 3;                      // of the first candidate: 0 its own mark
    std::optional<std::size_t> chosen;
};

bool CanBeTyped(QChar c) {
    if (QStringLiteral("ilI").contains(c)) return false;
    if (c.unicode() < 128) return c.isLetterOrNumber();
    switch (c.script()) {
        case QChar::Script_Greek:
        case QChar::Script_Cyrillic:
        case QChar::Script_Armenian:
        case QChar::Script_Georgian:
        case QChar::Script_Hebrew:
        case QChar::Script_Arabic:
            return c.isLetter();
        default:
            return false;
    }
}

Caption Examine(const QString& marked) {
    Caption caption;
    std::vector<Candidate> byRank[4];
    QChar before = u' ';
    for (const QChar c : marked) {
        if (c == u'&' && before != u'&') {
            before = c;
            continue;
        }
        if (c != u'&' && CanBeTyped(c)) {
            const QChar upper = c.toUpper();
            const int rank = before == u'&' ? 0 : upper == c ? 1 : before.isSpace() ? 2 : 3;
            byRank[rank].push_back({upper, caption.text.size()});
        }
        caption.text += c;
        before = c == u'&' ? QChar(u' ') : c; // a doubled mark marks nothing
    }
    for (int rank = 3; rank >= 0; --rank)
        if (!byRank[rank].empty()) caption.rank = rank;
    for (const auto& candidates : byRank)
        for (const Candidate& candidate : candidates)
            if (std::none_of(caption.candidates.begin(), caption.candidates.end(),
                             [&](const Candidate& other) { return other.letter == candidate.letter; }))
                caption.candidates.push_back(candidate);
    return caption;
}

// Letters and captions as the two sides of a matching: first as many pairs as there can be, then, caption by
// caption, the best letter that leaves the number of pairs as it is.
class Matching {
public:
    explicit Matching(std::vector<Caption*> captions) : captions_(std::move(captions)) {
        for (Caption* caption : captions_) Find(*caption);
        for (Caption* caption : captions_) Improve(*caption);
    }

private:
    Caption* OwnerOf(QChar letter) const {
        const auto found = owners_.find(letter);
        return found == owners_.end() ? nullptr : found->second;
    }
    void Give(Caption& caption, std::size_t candidate) {
        caption.chosen = candidate;
        owners_[caption.candidates[candidate].letter] = &caption;
    }
    bool IsSettled(const Caption* caption) const {
        return std::find(settled_.begin(), settled_.end(), caption) != settled_.end();
    }

    bool Find(Caption& caption) {
        tried_.clear();
        return Search(caption);
    }
    bool Search(Caption& caption) {
        for (std::size_t i = 0; i < caption.candidates.size(); ++i) {
            const QChar letter = caption.candidates[i].letter;
            if (std::find(tried_.begin(), tried_.end(), letter) != tried_.end()) continue;
            tried_.push_back(letter);
            Caption* owner = OwnerOf(letter);
            if (owner && (IsSettled(owner) || !Search(*owner))) continue;
            Give(caption, i);
            return true;
        }
        return false;
    }

    void Improve(Caption& caption) {
        const std::size_t end = caption.chosen.value_or(caption.candidates.size());
        for (std::size_t i = 0; i < end; ++i) {
            const QChar letter = caption.candidates[i].letter;
            Caption* owner = OwnerOf(letter);
            if (owner && IsSettled(owner)) continue;
            const auto ownersBefore = owners_;
            const auto chosenBefore = caption.chosen;
            if (caption.chosen) owners_.erase(caption.candidates[*caption.chosen].letter);
            Give(caption, i);
            settled_.push_back(&caption);
            if (!owner || !chosenBefore) {
                if (owner) owner->chosen.reset();
                return;
            }
            std::vector<std::pair<Caption*, std::optional<std::size_t>>> choices;
            for (Caption* other : captions_) choices.emplace_back(other, other->chosen);
            if (Find(*owner)) return;
            for (const auto& [other, chosen] : choices) other->chosen = chosen;
            owners_ = ownersBefore;
            caption.chosen = chosenBefore;
            settled_.pop_back();
        }
        settled_.push_back(&caption);
    }

    std::vector<Caption*> captions_;
    std::map<QChar, Caption*> owners_;
    std::vector<const Caption*> settled_;
    std::vector<QChar> tried_;
};

QString Marked(const Caption& caption) {
    QString text = caption.text;
    text.replace(u'&', QStringLiteral("&&"));
    if (caption.candidates.empty()) return text;
    const qsizetype position = caption.candidates[caption.chosen.value_or(0)].position;
    return text.insert(position + caption.text.left(position).count(u'&'), u'&');
}

}

QStringList AssignAccelerators(const QStringList& captions) {
    std::vector<Caption> examined;
    for (const QString& caption : captions) examined.push_back(Examine(caption));
    std::vector<Caption*> order;
    for (Caption& caption : examined) order.push_back(&caption);
    std::stable_sort(order.begin(), order.end(), [](const Caption* a, const Caption* b) {
        return std::min(a->rank, 2) < std::min(b->rank, 2);
    });
    Matching matching(order);
    QStringList marked;
    for (const Caption& caption : examined) marked += Marked(caption);
    return marked;
}

}
