#include "imap/ui/Monitor.h"

#include <QFont>
#include <QFormLayout>
#include <QLabel>
#include <QPainter>

#include "core/LocalTime.h"
#include "imap/ui/TextNames.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/tree/XTreeView.h"

namespace mailer::imap {

namespace {

enum Column { kTask = 1, kTime, kState, kPriority, kEstimated, kFolder, kPercent };

// A node's key is one of these for a group, and that plus twice its row number for a task.
constexpr std::uint64_t kRunning = 1, kQueued = 2;

constexpr TextId kStates[] = {
    NamedText::ImapStateQueued,    NamedText::ImapStateStarted,    NamedText::ImapStateSelecting,
    NamedText::ImapStateHeaders,   NamedText::ImapStateFolderList, NamedText::ImapStateExpunging,
    NamedText::ImapStateFlags,     NamedText::ImapStateMessages,   NamedText::ImapStateCopying,
    NamedText::ImapStateAppending, NamedText::ImapStateIdle,       NamedText::ImapStateFinished,
};

QString MinutesAndSeconds(std::chrono::duration<double> time) {
    const auto seconds = static_cast<qint64>(time.count());
    return QStringLiteral("%1:%2").arg(seconds / 60).arg(seconds % 60, 2, 10, QChar(u'0'));
}

}

class TImapMonitorFrame::Columns final : public TXTVColumns {
public:
    explicit Columns(const platform::Clock& clock) : clock_(clock) {}

    const std::vector<TImapCmdTaskData>& Group(std::uint64_t key) const {
        return key % 2 == kRunning ? snapshot.running : snapshot.queued;
    }

    QString GetText(TreeNode, NodeData data, int columnId) const override {
        const std::uint64_t key = data.Key();
        if (key <= kQueued)
            return Lng(key == kRunning ? NamedText::ImapRunningTasks : NamedText::ImapQueuedTasks);
        const TImapCmdTaskData& task = Group(key)[(key - 1) / 2 - 1];
        const std::chrono::duration<double> elapsed = clock_.Steady() - task.since;
        const bool hasFinished = task.state == TImapCmdTaskData::State::Finished;
        switch (columnId) {
            case kTask:
                return QString::fromStdString(task.description);
            case kTime:
                return hasFinished ? QString() : MinutesAndSeconds(elapsed);
            case kState:
                return task.problem.empty() ? Lng(kStates[static_cast<int>(task.state)])
                                            : QString::fromStdString(task.problem).simplified();
            case kPercent:
                return hasFinished || task.share < 0 ? QString()
                                                     : QString::number(static_cast<int>(task.share * 100));
            case kEstimated:
                // The first share may be done already, so only the rest tells the speed.
                return hasFinished || task.share <= task.firstShare
                           ? QString()
                           : MinutesAndSeconds(elapsed * (1 - task.share) / (task.share - task.firstShare));
            case kPriority:
                return QString::number(task.priority);
            case kFolder:
                return QString::fromStdString(task.folder);
            default:
                return {};
        }
    }
    void GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const override {
        look.bold = data.Key() <= kQueued;
        if (!look.bold) look.alignment = GetCaptionAlignment(columnId);
        if (columnId == kFolder) look.elide = Qt::ElideMiddle;
    }
    int GetRowHeight(TreeNode, NodeData data) const override {
        return FontRowHeight() + (data.Key() <= kQueued ? 4 : 0);
    }
    // A line that fades out underlines the groups.
    void DrawCell(QPainter& painter, const TreeCell& cell) const override {
        TXTVColumns::DrawCell(painter, cell);
        if (cell.data.Key() > kQueued || cell.states & xdsSelected) return;
        const QPalette& colors = View()->palette();
        const QColor base = colors.color(QPalette::Base);
        const QRect line(cell.rect.left() + kCellMargin, cell.rect.bottom() - 2,
                         cell.rect.width() - kCellMargin, 2);
        const bool isMirrored = cell.states & xdsRTL;
        QLinearGradient gradient(isMirrored ? line.topRight() : line.topLeft(),
                                 isMirrored ? line.topLeft() : line.topRight());
        gradient.setStops({{0, BlendColors(colors.color(QPalette::Highlight), base, 0.4)}, {1, base}});
        painter.fillRect(line, gradient);
    }
    Qt::Alignment GetCaptionAlignment(int columnId) const override {
        return columnId == kTask || columnId == kState || columnId == kFolder ? Qt::AlignLeading
                                                                              : Qt::AlignTrailing;
    }

    TImapConnectionCentreMailTask::Snapshot snapshot;

private:
    const platform::Clock& clock_;
};

TImapMonitorFrame::TImapMonitorFrame(std::weak_ptr<TImapConnectionCentreMailTask> session,
                                     const TUser& account, const platform::Clock& clock, QWidget* parent)
    : QWidget(parent),
      session_(std::move(session)),
      userServer_(MakeLiteralLabel(
          QString::fromStdString(account.GetUserName() + " / " + account.Get(AccountProperty::MailServer)))),
      transfer_(MakeLiteralLabel({})),
      tasks_(new TXTreeView) {
    setObjectName("ImapMonitorFrame");
    userServer_->setObjectName("lbUserServer");
    transfer_->setObjectName("lbTransfer");
    tasks_->setObjectName("xtTasks");
    tasks_->setAccessibleName(Lng(NamedText::ImapRunningTasks));
    tasks_->SetOptions(xtoMultiSelect | xtoDrawTreeLines);
    auto columns = std::make_unique<Columns>(clock);
    columns_ = columns.get();
    tasks_->SetColumns(std::move(columns));
    const struct {
        Column id;
        TextId caption;
        int width;
    } kColumns[] = {
        {kTask, NamedText::ImapColumnTask, 210},          {kTime, NamedText::ImapColumnTime, -1},
        {kState, NamedText::ImapColumnState, 150},        {kPercent, NamedText::ImapColumnPercent, 30},
        {kEstimated, NamedText::ImapColumnEstimated, -1}, {kPriority, NamedText::ImapColumnPriority, -1},
        {kFolder, NamedText::ImapColumnFolder, 100}};
    for (const auto& column : kColumns) columns_->AddColumn(column.id, column.width, Lng(column.caption));
    columns_->SetStretchedColumn(kFolder, kTask);
    for (const std::uint64_t group : {kRunning, kQueued})
        tasks_->Nodes().SetFullRow(tasks_->Nodes().AddChild(kNoNode, NodeData(group)), true);

    auto* layout = new QFormLayout(this);
    layout->addRow(Lng(NamedText::ImapUserServer), userServer_);
    layout->addRow(Lng(NamedText::ImapTransferred), transfer_);
    layout->addRow(tasks_);
    for (QLabel* value : {userServer_, transfer_}) {
        QFont bold = font();
        bold.setBold(true);
        layout->labelForField(value)->setFont(bold);
    }
    timer_.callOnTimeout(this, [this] { RefreshView(); });
}

void TImapMonitorFrame::showEvent(QShowEvent*) {
    RefreshView();
    timer_.start(std::chrono::seconds(1));
}

void TImapMonitorFrame::RefreshView() {
    TXTVNodes& nodes = tasks_->Nodes();
    const TreeUpdate update(nodes);
    const auto session = session_.lock();
    if (!session) {
        userServer_->clear();
        transfer_->clear();
        return nodes.Clear();
    }
    columns_->snapshot = session->GetSnapshot();
    transfer_->setText(QString::fromStdString(FormatByteSize(session->GetTotalBytes())));
    for (const std::uint64_t group : {kRunning, kQueued}) {
        std::vector<NodeData> rows;
        while (rows.size() < columns_->Group(group).size()) rows.emplace_back(group + 2 * (rows.size() + 1));
        const TreeNode node = nodes.FindNodeByData(NodeData(group));
        const bool wasEmpty = !nodes.HasChildren(node);
        nodes.AssignChildren(node, rows);
        if (wasEmpty) nodes.Expand(node);
    }
    tasks_->viewport()->update();
}

}
