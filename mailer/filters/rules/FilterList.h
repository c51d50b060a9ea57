#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "filters/rules/MessageFilter.h"

namespace mailer::filters {

// The event that a rule set serves. The numbers are stored.
enum class RuleSetKind { Incoming = 1, Outgoing, Read, Replied, SelectiveDownload, MovingIn };
inline constexpr RuleSetKind kRuleSetKinds[] = {
    RuleSetKind::Incoming, RuleSetKind::Outgoing,          RuleSetKind::Read,
    RuleSetKind::Replied,  RuleSetKind::SelectiveDownload, RuleSetKind::MovingIn};
std::string GetRuleSetName(RuleSetKind kind);

using RuleRef = std::shared_ptr<const TMessageFilter>;

// One rule set: a tree of rules, written out in display order. The sub-rules of an entry are the entries
// after it up to the first whose level is not greater. A set is a value; copies share their rules.
//
// An index out of range changes nothing.
class TMsgFilterList {
public:
    struct Entry {
        // Null while the rule belongs to an account that is not available.
        RuleRef rule;
        std::int32_t level = 0;
        std::int32_t state = 0;      // stored for the editor
        std::uint32_t storageId = 0; // of the rule in its owner's file; 0 for a new rule
        std::int64_t owner = 0;      // the id of the owning account if that is not the set's own
    };
    using Entries = std::vector<Entry>;

    TMsgFilterList() = default;
    // Levels that skip a step are lowered, so that every sub-rule has a parent.
    explicit TMsgFilterList(Entries entries);

    const Entries& GetEntries() const { return entries_; }
    std::size_t GetCount() const { return entries_.size(); }
    // Returns the last entry with this id.
    std::optional<std::size_t> IndexOfUID(std::string_view uid) const;
    // The index after the last descendant of an entry.
    std::size_t GetSubtreeEnd(std::size_t index) const;
    // Returns the entry and its descendants, with levels counted from that entry.
    Entries GetSubtree(std::size_t index) const;

    // Appends a top-level rule.
    void Add(RuleRef rule) { entries_.push_back({std::move(rule)}); }
    // Puts an edited rule in the place of the present one.
    void SetRule(std::size_t index, RuleRef rule);
    // Without its subtree, the entry's descendants move up one level.
    void Delete(std::size_t index, bool withSubtree);
    // Inserts siblings before an entry or after its subtree, and returns the index of the first. The index is
    // clamped to the existing entries.
    std::size_t InsertSubtree(std::size_t index, Entries subtree, bool after);
    void InsertChildren(std::size_t index, Entries subtree, bool asFirst);

    // The next two move an entry with its subtree. A target inside that subtree changes nothing.
    // Makes it a sibling: before an earlier target, after a later one. Returns its new index.
    std::size_t MoveRule(std::size_t index, std::size_t target);
    // A smaller level outdents by one, to after the former parent's subtree. A greater level indents, to at
    // most one more than the level of the entry above.
    void SetLevel(std::size_t index, std::int32_t level);

private:
    void Insert(std::size_t at, Entries subtree, std::int32_t level);
    Entries TakeSubtree(std::size_t index, std::size_t& target);
    bool CanMove(std::size_t index, std::size_t target) const;

    Entries entries_;
};

}
