/*
 * Edits a rule tree that is held as a flat vector, where order and level alone say which rule is
 * whose child. An edit finds the range of a subtree with GetSubtreeEnd, shifts levels relative to
 * the new parent or sibling and splices the vector, so a subtree stays one contiguous block. Moves
 * take the block out first and insert it again, and the target index is corrected in between.
 */
#include "filters/rules/FilterList.h"

#include <algorithm>

#include "core/Texts.h"
#include "filters/rules/TextNames.h"

namespace mailer::filters {

std::string GetRuleSetName(RuleSetKind kind) {
    constexpr TextId kNames[] = {NamedText::RuleSetIncoming, NamedText::RuleSetOutgoing,
                                 NamedText::RuleSetRead,     NamedText::RuleSetReplied,
                                 NamedText::RuleSetDownload, NamedText::RuleSetMovingIn};
    return GetLng(kNames[static_cast<int>(kind) - 1]);
}

TMsgFilterList::TMsgFilterList(Entries entries) : entries_(std::move(entries)) {
    std::int32_t deepest = 0;
    // An entry may be at most one deeper than the one before it, and the first must be at 0:
    // levels 0, 2, 2, 5 become 0, 1, 2, 3.
    for (Entry& entry : entries_) {
        entry.level = std::clamp(entry.level, 0, deepest);
        deepest = entry.level + 1;
    }
}

std::optional<std::size_t> TMsgFilterList::IndexOfUID(std::string_view uid) const {
    for (std::size_t i = entries_.size(); i-- > 0;)
        if (entries_[i].rule && entries_[i].rule->uid == uid) return i;
    return std::nullopt;
}

std::size_t TMsgFilterList::GetSubtreeEnd(std::size_t index) const {
    std::size_t end = index + 1;
    while (end < entries_.size() && entries_[end].level > entries_[index].level) ++end;
    return end;
}

TMsgFilterList::Entries TMsgFilterList::GetSubtree(std::size_t index) const {
    if (index >= entries_.size()) return {};
    Entries subtree(entries_.begin() + index, entries_.begin() + GetSubtreeEnd(index));
    for (Entry& entry : subtree) entry.level -= entries_[index].level;
    return subtree;
}

void TMsgFilterList::SetRule(std::size_t index, RuleRef rule) {
    if (index < entries_.size()) entries_[index].rule = std::move(rule);
}

void TMsgFilterList::Delete(std::size_t index, bool withSubtree) {
    if (index >= entries_.size()) return;
    const std::size_t end = GetSubtreeEnd(index);
    // Children of the removed entry become its siblings: levels 0, 1, 2 without the first leave 0,
    // 1. With withSubtree the lowered entries are erased anyway.
    for (std::size_t i = index + 1; i < end; ++i) --entries_[i].level;
    entries_.erase(entries_.begin() + index, entries_.begin() + (withSubtree ? end : index + 1));
}

void TMsgFilterList::Insert(std::size_t at, Entries subtree, std::int32_t level) {
    for (Entry& entry : subtree) entry.level += level;
    entries_.insert(entries_.begin() + at, subtree.begin(), subtree.end());
}

std::size_t TMsgFilterList::InsertSubtree(std::size_t index, Entries subtree, bool after) {
    if (entries_.empty()) {
        entries_ = std::move(subtree);
        return 0;
    }
    index = std::min(index, entries_.size() - 1);
    const std::size_t at = after ? GetSubtreeEnd(index) : index;
    Insert(at, std::move(subtree), entries_[index].level);
    return at;
}

void TMsgFilterList::InsertChildren(std::size_t index, Entries subtree, bool asFirst) {
    if (index < entries_.size())
        Insert(asFirst ? index + 1 : GetSubtreeEnd(index), std::move(subtree), entries_[index].level + 1);
}

bool TMsgFilterList::CanMove(std::size_t index, std::size_t target) const {
    return std::max(index, target) < entries_.size() && (target < index || target >= GetSubtreeEnd(index));
}

// Removes a subtree and keeps `target` pointing at the same entry.
TMsgFilterList::Entries TMsgFilterList::TakeSubtree(std::size_t index, std::size_t& target) {
    Entries subtree = GetSubtree(index);
    Delete(index, true);
    if (target > index) target -= subtree.size();
    return subtree;
}

std::size_t TMsgFilterList::MoveRule(std::size_t index, std::size_t target) {
    if (!CanMove(index, target)) return index;
    // Taken before TakeSubtree lowers the target: moving 0 to 1 turns the target into 0, and
    // comparing then would insert before it and undo the move.
    const bool after = target > index;
    Entries subtree = TakeSubtree(index, target);
    return InsertSubtree(target, std::move(subtree), after);
}

void TMsgFilterList::SetLevel(std::size_t index, std::int32_t level) {
    if (index == 0 || index >= entries_.size() || level < 0) return;
    const std::int32_t old = entries_[index].level;
    if (level < old) {
        // The parent is the nearest earlier entry with a smaller level. Outdenting B in A, B, C
        // with levels 0, 1, 1 gives A, C, B with 0, 1, 0, so C stays a child of A instead of
        // falling to B.
        std::size_t parent = index - 1;
        while (parent > 0 && entries_[parent].level >= old) --parent;
        Entries subtree = TakeSubtree(index, parent);
        InsertSubtree(parent, std::move(subtree), true);
    } else if (level <= entries_[index - 1].level + 1) {
        for (std::size_t i = index, end = GetSubtreeEnd(index); i < end; ++i)
            entries_[i].level += level - old;
    }
}

}
