#pragma once

#include "imap/folders/FolderChoices.h"
#include "ui/tree/TreeColumns.h"

namespace mailer::imap {

// The columns of the folder manager. A node's data is a FolderChoices::Item.
class FolderManagerColumns final : public TXTVColumns {
public:
    enum Column { kName = 11201, kSubscription = 11203, kMode, kRead, kUnread, kCacheFiles, kCacheSize };

    FolderManagerColumns(const FolderChoices& choices, const MailStore& store)
        : choices_(choices), store_(store) {}
    // Call it once the columns belong to a view.
    void AddAll();
    // Orders two rows by the sorted column.
    bool IsBefore(NodeData a, NodeData b) const;

    QString GetText(TreeNode, NodeData data, int columnId) const override;
    void GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;
    Qt::Alignment GetCaptionAlignment(int columnId) const override;

private:
    const FolderChoices& choices_;
    const MailStore& store_;
};

}
