#pragma once

#include <span>

#include "net/transfer/DispatchRound.h"
#include "store/config/MessageDate.h"
#include "ui/tree/TreeColumns.h"

namespace mailer {

// The columns of the mail dispatcher. A node's data is a DispatchRound::Entry.
class TXTPopMsgColumns final : public TXTVColumns {
public:
    enum Key { kNumber = 101, kRead, kReceive, kDelete, kOpen, kSize, kFrom, kTo, kSubject, kCreated };

    // Dates look as in the message list, and as seen at `now`.
    TXTPopMsgColumns(const TDataContainer& settings, std::chrono::sys_seconds now);

    // Returns the flag that a column shows, or 0.
    static std::uint16_t FlagOf(int key) { return key >= kRead && key <= kOpen ? 1 << (key - kRead) : 0; }

    QString GetText(TreeNode, NodeData data, int key) const override;
    QString GetCaption(int key) const override;
    Qt::Alignment GetCaptionAlignment(int key) const override;
    int DefaultWidth(int key) const override;
    void GetCellLook(TreeNode, NodeData, int key, TreeLook& look) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;

private:
    mutable MessageDateFormat dateFormat_;
    const std::chrono::sys_seconds now_;
};

// Returns the entries ordered by these column keys, which are negative for descending, and then by number.
std::vector<NodeData> SortDispatchMessages(std::span<DispatchRound::Entry> entries,
                                           std::span<const int> keys);

}
