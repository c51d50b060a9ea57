#pragma once

#include "filters/editing/RuleTree.h"
#include "ui/tree/TreeColumns.h"

namespace mailer::filters {

namespace RuleColumn {
enum : int { Name = 1, Hotkey = 6, Active = 7, Manual = 8, HotkeyOnly = 18 };
}

NodeData DataOf(RulePlace place);
RulePlace PlaceOf(NodeData data);

// The columns of a tree of rule sets, whose nodes hold DataOf(place).
class TXTVFilterColumns final : public TXTVColumns {
public:
    // `ruleAt` returns null for a rule that is not available.
    explicit TXTVFilterColumns(std::function<const TMessageFilter*(RulePlace)> ruleAt)
        : ruleAt_(std::move(ruleAt)) {}

    QString GetText(TreeNode node, NodeData data, int columnId) const override;
    void GetCellLook(TreeNode node, NodeData data, int columnId, TreeLook& look) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;
    QString GetCaption(int columnId) const override;
    int DefaultWidth(int columnId) const override {
        return columnId == RuleColumn::Name     ? 170
               : columnId == RuleColumn::Hotkey ? WidthForText(QStringLiteral("Ctrl+Alt+W"))
                                                : 30;
    }

private:
    const TMessageFilter* RuleOf(NodeData data) const;

    const std::function<const TMessageFilter*(RulePlace)> ruleAt_;
};

// Adds a node for each set and rule. Orphans come last.
void FillRuleNodes(TXTVNodes& nodes, const RuleTree& rules);

}
