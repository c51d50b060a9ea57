#pragma once

#include <QFont>
#include <map>
#include <optional>
#include <unordered_map>

#include "msglist/list/MessageListModel.h"
#include "msglist/model/ViewModes.h"
#include "store/config/ColorGroups.h"
#include "store/config/MessageDate.h"
#include "store/msgbase/MailMessage.h"
#include "ui/tree/TreeColumns.h"

namespace mailer::msglist {

// The texts, glyphs and colours of the message list. A message is read only when its row is in view.
class TMsgListColumns final : public TXTVColumns {
public:
    TMsgListColumns(const TXTMessages& model, Services& services);

    // Forgets what it has read of settings, colour groups and messages.
    void Redisplay();
    // In an Outbox, parked messages are drafts.
    void SetShowsOutbox(bool isOutbox) { isOutbox_ = isOutbox; }

    // A column that has its default width is shown as wide as its content needs in the present font.
    void SetViewColumns(const std::vector<ViewColumn>& columns);
    std::vector<ViewColumn> GetViewColumns() const;
    // Adapts the columns to the font, the date format and the width of the view. Call this when one of them
    // has changed. Those that the user has resized give way only where the subject could not be read.
    void FitWidths();
    AttachmentDisplay GetAttachmentDisplay() const;

    QString GetText(TreeNode node, NodeData data, int column) const override;
    void GetRowLook(TreeNode node, NodeData data, TreeLook& look) const override;
    void GetCellLook(TreeNode node, NodeData data, int column, TreeLook& look) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;
    QString GetCaption(int column) const override;
    QIcon GetCaptionGlyph(int column) const override;
    Qt::Alignment GetCaptionAlignment(int column) const override;
    QString GetHint(TreeNode node, NodeData data, int column) const override;
    int DefaultWidth(int column) const override;
    int FixedWidth(int column) const override;
    int GetRowHeight(TreeNode node, NodeData data) const override;
    bool IsDescending(int column) const override { return IsDateColumn(column); }
    bool AllowDblClickExpand() const override { return false; }

private:
    struct Loaded {
        Ref<const ListEntry> entry; // The message is read again when the row has another one.
        Ref<TMailMessage> message;
        std::uint32_t colourGroup = 0;
    };
    const Loaded& Load(const ListEntry& entry) const;
    const TColorGroup& GroupFor(std::uint32_t key) const;
    QString DateText(std::uint32_t time, bool isNarrow) const;
    int WidestDate(bool isNarrow) const;
    bool IsNarrowDate(int column) const;
    int NarrowWidth(int column) const;
    QString GroupCaption(TreeNode node, const ListRows::Row& row) const;
    QString MessageText(const ListRows::Row& row, int column, bool isNarrowDate = false) const;
    bool IsInOutbox(const ListEntry& entry) const;
    QIcon StatusGlyph(const ListEntry& entry) const;
    void DrawGroupRow(QPainter& painter, const TreeCell& cell, const ListRows::Row& row) const;
    void DrawTags(QPainter& painter, const TreeCell& cell, const ListEntry& entry) const;

    const TXTMessages& model_;
    Services& services_;
    bool isOutbox_ = false;
    std::map<int, std::pair<int, int>> fitted_; // by column: the stored width and the one shown for it
    std::pair<int, int> fittedTo_;              // the view's width and depth
    mutable std::optional<MessageDateFormat> dateFormat_, dayFormat_; // with and without the time
    mutable int dateWidth_ = 0, dayWidth_ = 0;                        // 0 while not measured
    QFont tagFont_;
    mutable std::unordered_map<MessageKey, Loaded> loaded_;
    mutable std::map<std::uint32_t, TColorGroup> groups_;
    mutable std::map<unsigned, QIcon> statusGlyphs_;
};

}
