/*
 * Presents rule sets and their rules as rows of a tree. A node carries no pointer, only a
 * RulePlace packed into its 64-bit key by DataOf and unpacked by PlaceOf, and the columns fetch
 * the rule through ruleAt_ whenever they need it. FillRuleNodes builds the nodes with the same
 * keys, so the index in a key must be the rule's position in the flat list of its set.
 */
#include "filters/ui/editor/RuleColumns.h"

#include <QStyle>
#include <QStyleOptionButton>

#include "filters/ui/editor/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::filters {

namespace {

// Gives a value just for the columns drawn as check boxes, and nothing for set nodes or
// unavailable rules. Any id other than the four tested here reads as HotkeyOnly.
std::optional<bool> FlagOf(const TMessageFilter* rule, int columnId) {
    if (!rule || columnId == RuleColumn::Name || columnId == RuleColumn::Hotkey) return std::nullopt;
    return columnId == RuleColumn::Active   ? rule->isActive
           : columnId == RuleColumn::Manual ? rule->isManual
                                            : rule->isHotkeyOnly;
}

}

// The upper half holds the set plus 1 and the lower half the index plus 1, with 0 for the set
// itself. Set 2 with index 4 becomes 3 in the upper half and 5 in the lower. The added 1 keeps the
// key of set 0 from being 0, which PlaceOf takes as no node.
NodeData DataOf(RulePlace place) {
    return NodeData((static_cast<std::uint64_t>(place.set) + 1) << 32 | (place.index ? *place.index + 1 : 0));
}

RulePlace PlaceOf(NodeData data) {
    if (!data) return {};
    const std::size_t number = static_cast<std::uint32_t>(data.Key());
    return {static_cast<RuleSetKind>((data.Key() >> 32) - 1),
            number ? std::optional(number - 1) : std::nullopt};
}

// Null stands for a set node as well as for an unavailable rule; callers that must tell them apart
// look at the index in PlaceOf.
const TMessageFilter* TXTVFilterColumns::RuleOf(NodeData data) const {
    return PlaceOf(data).index ? ruleAt_(PlaceOf(data)) : nullptr;
}

QString TXTVFilterColumns::GetText(TreeNode, NodeData data, int columnId) const {
    const TMessageFilter* rule = RuleOf(data);
    if (const auto flag = FlagOf(rule, columnId)) return Lng(*flag ? Text::Yes : Text::No);
    if (columnId == RuleColumn::Hotkey && rule && rule->isHotkey)
        return KeyOfCode(rule->hotkey).toString(QKeySequence::NativeText);
    if (columnId != RuleColumn::Name) return {};
    if (rule) return QString::fromStdString(rule->name);
    const RulePlace place = PlaceOf(data);
    // An index without a rule means that the rule is unavailable; only a node without an index is
    // a set.
    if (place.index) return Lng(NamedText::RuleUnavailable);
    return place.set == kOrphanSet ? Lng(Text::OrphanFilters)
                                   : QString::fromStdString(GetRuleSetName(place.set));
}

void TXTVFilterColumns::GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const {
    if (columnId != RuleColumn::Name) return;
    const TMessageFilter* rule = RuleOf(data);
    // Bold marks a set node, and the choice of glyph below relies on it having been set first. An
    // unavailable rule gets the same glyph as an inactive one.
    look.bold = !PlaceOf(data).index;
    look.glyph = Glyph(look.bold                  ? "folder"
                       : !rule || !rule->isActive ? "media_playback_pause"
                       : rule->isManual           ? "input_mouse"
                                                  : "view_filter",
                       GlyphTone::Grey);
    if (rule && rule->isContinue) look.color = View()->palette().color(QPalette::Link);
}

void TXTVFilterColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    const auto flag = FlagOf(RuleOf(cell.data), cell.columnId);
    if (!flag) return TXTVColumns::DrawCell(painter, cell);
    const QStyle& style = *View()->style();
    QStyleOptionButton box;
    box.initFrom(View());
    // Overwrites the state that initFrom took from the view, so the box does not show the view's
    // own focus or hover.
    box.state = QStyle::State_Enabled | (*flag ? QStyle::State_On : QStyle::State_Off);
    box.rect = {0, 0, style.pixelMetric(QStyle::PM_IndicatorWidth),
                style.pixelMetric(QStyle::PM_IndicatorHeight)};
    box.rect.moveCenter(cell.rect.center());
    style.drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &painter, View());
}

QString TXTVFilterColumns::GetCaption(int columnId) const {
    switch (columnId) {
        case RuleColumn::Active:
            return Lng(NamedText::SortOfficeActiveColumn);
        case RuleColumn::Manual:
            return Lng(NamedText::SortOfficeManualColumn);
        case RuleColumn::Hotkey:
            return Lng(NamedText::SortOfficeHotKeyColumn);
        case RuleColumn::HotkeyOnly:
            return Lng(NamedText::SortOfficeHotKeyOnlyColumn);
        default:
            return Lng(NamedText::SortOfficeNameColumn);
    }
}

// parents[0] is the set's node and parents[n + 1] the latest rule on level n. For the levels 0, 1,
// 0 the list is cut to 1, 2 and 1 entries, so the second rule goes under the first and the third
// under the set. A level may exceed the one before it by 1 at most, or the list would be padded
// with empty nodes.
void FillRuleNodes(TXTVNodes& nodes, const RuleTree& rules) {
    const auto addSet = [&](RuleSetKind set) {
        std::vector<TreeNode> parents{nodes.AddChild(kNoNode, DataOf({set}))};
        for (std::size_t index = 0; const auto& entry : rules.Sets().at(set).GetEntries()) {
            parents.resize(entry.level + 1);
            parents.push_back(nodes.AddChild(parents.back(), DataOf({set, index++})));
        }
    };
    for (const RuleSetKind set : kRuleSetKinds)
        if (rules.Sets().contains(set)) addSet(set);
    if (rules.Sets().contains(kOrphanSet)) addSet(kOrphanSet);
}

}
