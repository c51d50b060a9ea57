#include "ui/tree/CheckListBox.h"

namespace mailer {

class TXTVCheckListBox::Lines final : public TXTVColumns {
public:
    explicit Lines(const std::unordered_map<TreeNode, QString>& texts) : texts_(texts) {}
    QString GetText(TreeNode node, NodeData, int) const override {
        const auto found = texts_.find(node);
        return found == texts_.end() ? QString() : found->second;
    }

private:
    const std::unordered_map<TreeNode, QString>& texts_;
};

TXTVCheckListBox::TXTVCheckListBox(QWidget* parent) : TXTreeView(parent) {
    SetColumns(std::make_unique<Lines>(texts_));
    Columns().AddColumn(1);
    Columns().SetStretchedColumn(1);
    SetOptions(xtoQuickSearch);
    SetShowHeader(false);
    SetCheckboxes(true);
}

int TXTVCheckListBox::AddItem(const QString& text, NodeData object, bool checked) {
    TreeUpdate update(Nodes());
    InsertItem(Count(), text, object);
    if (checked) Nodes().SetCheckedTree(Nodes().GetLastChild(kNoNode), true);
    return Count() - 1;
}

void TXTVCheckListBox::InsertItem(int index, const QString& text, NodeData object) {
    TreeUpdate update(Nodes());
    const TreeNode node = Nodes().InsertBefore(Nodes().RowToNode(index), object);
    texts_[node] = text;
    Nodes().SetHasCheckBox(node, true);
}

void TXTVCheckListBox::RemoveItem(int index) {
    const TreeNode node = Nodes().RowToNode(index);
    Nodes().DeleteNode(node);
    texts_.erase(node);
}

void TXTVCheckListBox::Clear() {
    Nodes().Clear();
    texts_.clear();
}

QString TXTVCheckListBox::GetItemText(int index) const {
    return Columns().GetText(Nodes().RowToNode(index), {}, 1);
}

void TXTVCheckListBox::SetItemText(int index, const QString& text) {
    const TreeNode node = Nodes().RowToNode(index);
    if (!node) return;
    texts_[node] = text;
    Nodes().NodeChanged(node);
}

void TXTVCheckListBox::CheckAll(bool checked) {
    for (int index = 0; index < Count(); ++index) SetChecked(index, checked);
}

void TXTVCheckListBox::MoveLine(int from, int to) {
    const TreeNode node = Nodes().RowToNode(from);
    if (from != to && Nodes().MoveNode(node, Nodes().RowToNode(to), TXTVNodes::MoveAs::Sibling))
        SelectNode(node);
}

void TXTVCheckListBox::SetManualSort(bool on) {
    SetDragAllowed(on);
    SetReordering(on);
    acceptDrop = nullptr;
    drop = nullptr;
    if (!on) return;
    acceptDrop = [this](const TreeDrop& at) {
        return at.source == this && at.node && at.node != GetFocused() ? Qt::MoveAction : Qt::IgnoreAction;
    };
    drop = [this](const TreeDrop& at, Qt::DropAction) {
        const int from = ItemIndex();
        int to = Nodes().NodeToRow(at.node);
        if (at.place == TreeDrop::Place::After && to < from) ++to;
        if (at.place == TreeDrop::Place::Before && to > from) --to;
        MoveLine(from, to);
    };
}

}
