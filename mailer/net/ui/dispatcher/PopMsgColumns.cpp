/*
 * Turns the entries of a dispatch round into the cells of the dispatcher's list and puts them in
 * order. The tree asks for one cell at a time by column key, and the answer is read from the
 * node's entry at that moment, so nothing about a message is stored here. FlagOf separates the
 * flag columns, which are drawn as check boxes, from the rest, which show text.
 */
#include "net/ui/dispatcher/PopMsgColumns.h"

#include <QCollator>
#include <QStyle>
#include <QStyleOption>
#include <numeric>

#include "ui/base/Counts.h"
#include "ui/base/InterfaceLanguage.h"
#include "ui/base/Lng.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

namespace {

using enum TXTPopMsgColumns::Key;

// One row for each key from kNumber to kCreated, in the order of the enumeration, because ColumnOf
// finds a row by its distance from kNumber: kSize is 106, so it takes row 5.
constexpr struct {
    TextId caption;
    int width;
    Qt::AlignmentFlag alignment;
} kColumns[] = {
    {Text::NumberSign, 60, Qt::AlignTrailing},
    {Text::ReadCaption, 40, Qt::AlignHCenter},
    {Text::Receive, 40, Qt::AlignHCenter},
    {Text::DeleteCaption, 40, Qt::AlignHCenter},
    {Text::Open, 40, Qt::AlignHCenter},
    {Text::Size, 90, Qt::AlignTrailing},
    {Text::FromHeaderCaption, 150, Qt::AlignLeading},
    {Text::ToHeaderCaption, 150, Qt::AlignLeading},
    {Text::SubjectHeaderCaption, 200, Qt::AlignLeading},
    {Text::Created, 150, Qt::AlignLeading},
};

const auto& ColumnOf(int key) { return kColumns[std::clamp<int>(key, kNumber, kCreated) - kNumber]; }

// A flag column yields its bit, so a marked message has 4 under kDelete (104) and an unmarked one
// 0; ascending order puts the unmarked first. A message without a date counts as 0, the epoch.
std::int64_t NumberOf(const net::TPopMessage& message, int key) {
    if (key == kSize) return std::int64_t(message.size);
    if (key == kCreated) return message.date ? message.date->time_since_epoch().count() : 0;
    return key == kNumber ? message.number : message.flags & TXTPopMsgColumns::FlagOf(key);
}

}

TXTPopMsgColumns::TXTPopMsgColumns(const TDataContainer& settings, std::chrono::sys_seconds now)
    : dateFormat_(settings, InterfaceLanguage()), now_(now) {}

QString TXTPopMsgColumns::GetText(TreeNode, NodeData data, int key) const {
    const net::TPopMessage& message = data.To<DispatchRound::Entry>()->message;
    if (FlagOf(key)) return Lng(message.flags & FlagOf(key) ? Text::Yes : Text::No).remove(u'&');
    if (key == kNumber || key == kSize) return CountText(NumberOf(message, key));
    // Without a parsed date, the last choice below shows the message's dateText.
    if (key == kCreated && message.date)
        return QString::fromStdString(dateFormat_.Format(*message.date, now_));
    return QString::fromStdString(key == kFrom      ? message.originators.text
                                  : key == kTo      ? message.recipients.text
                                  : key == kSubject ? message.subject
                                                    : message.dateText);
}

QString TXTPopMsgColumns::GetCaption(int key) const { return Lng(ColumnOf(key).caption); }
Qt::Alignment TXTPopMsgColumns::GetCaptionAlignment(int key) const { return ColumnOf(key).alignment; }
int TXTPopMsgColumns::DefaultWidth(int key) const { return ColumnOf(key).width; }

void TXTPopMsgColumns::GetCellLook(TreeNode, NodeData, int key, TreeLook& look) const {
    look.alignment = ColumnOf(key).alignment;
}

void TXTPopMsgColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    if (!FlagOf(cell.columnId)) return TXTVColumns::DrawCell(painter, cell);
    const QStyle& style = *View()->style();
    QStyleOptionButton box;
    box.palette = View()->palette();
    const bool isSet = cell.data.To<DispatchRound::Entry>()->message.flags & FlagOf(cell.columnId);
    box.state = QStyle::State_Enabled | (isSet ? QStyle::State_On : QStyle::State_Off);
    const int side = style.pixelMetric(QStyle::PM_IndicatorWidth);
    box.rect = QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, {side, side}, cell.rect);
    style.drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &painter);
}

std::vector<NodeData> SortDispatchMessages(std::span<DispatchRound::Entry> entries,
                                           std::span<const int> keys) {
    std::vector<std::size_t> order(entries.size());
    std::iota(order.begin(), order.end(), 0);
    const QCollator collator;
    // The least important key sorts first, and each stable pass keeps the earlier order among
    // equals. With {107, -106}, the largest message comes first within each sender.
    for (auto each = keys.rbegin(); each != keys.rend(); ++each) {
        const int key = std::abs(*each);
        std::vector<QCollatorSortKey> texts;
        if (key == kFrom || key == kTo || key == kSubject)
            for (const DispatchRound::Entry& entry : entries) {
                const net::TPopMessage& message = entry.message;
                const std::string& text = key == kFrom ? message.originators.text
                                          : key == kTo ? message.recipients.text
                                                       : message.bareSubject;
                // The keys follow the order of the entries, so `texts` is indexed like `entries`
                // and not by position in `order`.
                texts.push_back(collator.sortKey(QString::fromStdString(text).toCaseFolded()));
            }
        std::ranges::stable_sort(order, [&](std::size_t a, std::size_t b) {
            // Swapping the operands leaves equal entries in their order, which reversing the
            // finished result would not.
            if (*each < 0) std::swap(a, b);
            return texts.empty() ? NumberOf(entries[a].message, key) < NumberOf(entries[b].message, key)
                                 : texts[a] < texts[b];
        });
    }
    std::vector<NodeData> sorted;
    // The nodes refer to the entries by address, so the entries must stay in place while the nodes
    // are in use.
    for (const std::size_t index : order) sorted.emplace_back(&entries[index]);
    return sorted;
}

}
