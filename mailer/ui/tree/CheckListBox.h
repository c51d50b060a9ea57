#pragma once

#include <unordered_map>
#include <vector>

#include "ui/tree/XTreeView.h"

namespace mailer {

// A list of lines with check boxes, which the user can also reorder. Lines are counted from 0, and a number
// that is no line is ignored. ItemChecked and CheckClicked report changed check marks; FocusedItemChanged
// reports the object of the newly focused line.
class TXTVCheckListBox : public TXTreeView {
    Q_OBJECT

public:
    explicit TXTVCheckListBox(QWidget* parent = nullptr);

    int AddItem(const QString& text, NodeData object = {}, bool checked = false);
    void InsertItem(int index, const QString& text, NodeData object = {});
    void RemoveItem(int index);
    void Clear();
    int Count() const { return Nodes().RowCount(); }
    QString GetItemText(int index) const;
    void SetItemText(int index, const QString& text);
    NodeData GetObject(int index) const { return Nodes().GetData(Nodes().RowToNode(index)); }

    int ItemIndex() const { return Nodes().NodeToRow(GetFocused()); } // -1 without one
    void SetItemIndex(int index) { SelectNode(Nodes().RowToNode(index)); }

    bool IsChecked(int index) const { return Nodes().IsChecked(Nodes().RowToNode(index)); }
    void SetChecked(int index, bool checked) { Nodes().SetChecked(Nodes().RowToNode(index), checked); }
    void CheckAll(bool checked);
    std::vector<NodeData> GetCheckedObjects() const { return Nodes().GetCheckedList(); }
    bool HasCheckBox(int index) const { return Nodes().HasCheckBox(Nodes().RowToNode(index)); }
    void SetHasCheckBox(int index, bool on) { Nodes().SetHasCheckBox(Nodes().RowToNode(index), on); }

    // The line keeps its check mark and becomes selected.
    void MoveLine(int from, int to);
    void MoveUp() { MoveLine(ItemIndex(), ItemIndex() - 1); }
    void MoveDown() { MoveLine(ItemIndex(), ItemIndex() + 1); }
    void SetManualSort(bool on); // lines can be dragged

private:
    class Lines;
    std::unordered_map<TreeNode, QString> texts_;
};

}
