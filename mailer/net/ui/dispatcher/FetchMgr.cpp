/*
 * Shows the messages that wait on a server and lets the user mark them for receiving or deleting,
 * read their headers or fetch one at once. The entries belong to the DispatchRound: the nodes of
 * the list point to them, and clicks and commands change their flags in place. Marks take effect
 * with StartTransfer, whereas closing the window without it cancels the round. A single message
 * goes from Request through OnProgress to OnMessage, which passes it to fetched_. OnEnded finally
 * deletes the window.
 */
#include "net/ui/dispatcher/FetchMgr.h"

#include <QCloseEvent>
#include <QLabel>
#include <QScreen>
#include <QSplitter>
#include <QStatusBar>

#include "core/LocalTime.h"
#include "core/Unicode.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"
#include "net/ui/dispatcher/PopMsgColumns.h"
#include "net/ui/dispatcher/TextNames.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/shell/OpenLink.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/Gauge.h"

namespace mailer {

namespace {

using enum TXTPopMsgColumns::Key;
using Entry = DispatchRound::Entry;

constexpr std::string_view kFormSection = "\\Mail Dispatcher";

// The words by which commands name the columns and their flags.
constexpr std::pair<NameId, int> kColumnWords[] = {
    {"number"_id, kNumber},   {"read"_id, kRead},    {"receive"_id, kReceive}, {"delete"_id, kDelete},
    {"open"_id, kOpen},       {"size"_id, kSize},    {"sender"_id, kFrom},     {"recipient"_id, kTo},
    {"subject"_id, kSubject}, {"time"_id, kCreated},
};

// An unknown word counts as the number column, so the callers have no failure to handle.
int ColumnOfWord(PropertyValue word) {
    const auto found = std::ranges::find(kColumnWords, NameId(word), &std::pair<NameId, int>::first);
    return found == std::end(kColumnWords) ? kNumber : found->second;
}

}

// The flag commands share ChangeFlags, which goes by their id. Sort serves both of its commands,
// since it reads column and direction afresh whichever of them has changed.
const Command<TFetchMgr> TFetchMgr::kCommands[] = {
    {"CancelDispatch"_id, &TFetchMgr::CancelDispatch}, {"HeaderAutoView"_id, &TFetchMgr::ShowPreviewPane},
    {"MessageAction"_id, &TFetchMgr::MessageAction},   {"ResetFlag"_id, &TFetchMgr::ChangeFlags},
    {"ResetFlagAll"_id, &TFetchMgr::ChangeFlags},      {"SetFlag"_id, &TFetchMgr::ChangeFlags},
    {"SetFlagAll"_id, &TFetchMgr::ChangeFlags},        {"SortBy"_id, &TFetchMgr::Sort},
    {"SortOrderDescend"_id, &TFetchMgr::Sort},         {"StartTransfer"_id, &TFetchMgr::StartTransfer},
    {"ToggleFlag"_id, &TFetchMgr::ChangeFlags},        {"ToggleFlagAll"_id, &TFetchMgr::ChangeFlags},
};

TFetchMgr::TFetchMgr(Services& services, std::shared_ptr<DispatchRound> round, Fetched fetched)
    : services_(services),
      round_(std::move(round)),
      fetched_(std::move(fetched)),
      commands_(services.controller.Manager().CreateInstance("PopMgr"_id)),
      runner_(*this, *commands_, kCommands),
      list_(new TXTreeView),
      header_(new editctl::TPlainEdW),
      splitter_(new QSplitter(Qt::Vertical)),
      progress_(new TJoxGauge),
      status_(new QLabel) {
    setObjectName("TFetchMgr");
    setWindowTitle(Lng(Text::MessageDispatcher, round_->account->GetName()));
    // An open dispatcher does not keep the program running when its other windows are closed.
    setAttribute(Qt::WA_QuitOnClose, false);
    header_->setObjectName("eMsg");
    header_->setAccessibleName(Lng(NamedText::DispatchHeader));
    header_->UseEmailText().SetDetectHeaders(true);
    header_->SetStyleProvider(editctl::GetViewStyleProvider());
    header_->SetWordWrap(true);
    connect(header_, &editctl::TPlainEdW::LinkClicked, this, [this](const QString& link) {
        const MailStore& store = services_.store;
        // The account is looked up again by its number, because it may have been removed while the
        // window was open. Without it, or without an Inbox, the folder number is 0.
        const Ref<TUser> account = store.Accounts().FindByNumber(round_->account->Number());
        const TMailFolder* inbox = account ? store.Folders(*account).Inbox() : nullptr;
        OpenLink(services_, link.toStdString(), this, {inbox ? inbox->Number() : 0});
    });
    splitter_->setObjectName("VSplit");
    splitter_->setChildrenCollapsible(false);
    splitter_->addWidget(list_);
    splitter_->addWidget(header_);
    header_->hide();
    setCentralWidget(splitter_);
    statusBar()->setObjectName("StatusBar");
    statusBar()->addWidget(status_, 1);
    statusBar()->addPermanentWidget(progress_);
    progress_->hide();
    SetUpList();

    resize(QSize(1200, 600).boundedTo(screen()->availableSize()));
    LoadFormSizes(*this, kFormSection);
    services.controller.ApplyLayoutCollection("PopMgr"_id, this, {commands_.get()});
    // This follows LoadFormSizes because ShowPreviewPane, the handler of this command, works out
    // the pane from the height of the window.
    commands_->SetBool("HeaderAutoView"_id, services.settings.Get<"Mail Dispatcher/Show header">());
    list_->setFocus();
    // The round gets its watcher last, so that its calls meet a finished window.
    round_->SetWatcher(this);
}

TFetchMgr::~TFetchMgr() {
    // The list is a child and is destroyed only after this body and the members. Without the
    // disconnect, a change of focus at that point could run lambdas that use members already gone.
    list_->disconnect(this);
    // The watcher is removed before Cancel, so that the end of the round does not call back into a
    // window that is being destroyed.
    round_->SetWatcher(nullptr);
    round_->Cancel();
}

void TFetchMgr::SetUpList() {
    list_->setObjectName("xtList");
    list_->setAccessibleName(windowTitle());
    list_->SetColumns(
        std::make_unique<TXTPopMsgColumns>(services_.settings.Copy(), services_.clock.NowSeconds()));
    list_->SetOptions(xtoMultiSelect | xtoHeaderHotTrack | xtoHeaderClickSort | xtoMultiSort);
    list_->SetShowHeader(true);
    list_->SetEveryClickCounts(true);
    TXTVColumns& columns = list_->Columns();
    // The setting's index is the key less kNumber, so it counts from 0 in the order in which the
    // columns are added, and closeEvent saves by index too. Stored values below -1 are raised to
    // -1.
    for (int key = kNumber; key <= kCreated; ++key)
        columns.AddColumn(key,
                          std::max(-1, services_.settings.Get<"Mail Dispatcher/Header #%d">(key - kNumber)));
    columns.SetStretchedColumn(kSubject, kFrom);
    // A sort key carries the direction in its sign. With -kSize as the first key, "SortBy" becomes
    // "size" and "SortOrderDescend" becomes true.
    columns.onSortChanged = [this](const std::vector<int>&) {
        const int key = list_->Columns().PrimarySortKey();
        for (const auto& [word, column] : kColumnWords)
            if (column == std::abs(key)) commands_->SetInt("SortBy"_id, word, &runner_);
        commands_->SetBool("SortOrderDescend"_id, key < 0, &runner_);
        FillMessageList();
    };
    // When no row has the focus, the data is null and the header pane is emptied.
    connect(list_, &TXTreeView::FocusedItemChanged, this, [this](NodeData data) {
        header_->SetText(data ? QString::fromStdString(TextOfBytes(data.To<Entry>()->rawHeader)) : QString());
    });
    const auto toggle = [this](TreeNode node, int key) {
        // The data of a node is a pointer into the round's entries, so the choice made here is the
        // one that the round sees.
        Entry& entry = *list_->Nodes().GetData(node).To<Entry>();
        const std::uint16_t flag = TXTPopMsgColumns::FlagOf(key);
        entry.Choose(flag, !(entry.message.flags & flag));
        list_->Nodes().NodeChanged(node);
        ShowTotals();
    };
    connect(list_, &TXTreeView::ItemClicked, this, toggle);
    // The second of two quick clicks on a check box arrives as a double click.
    connect(list_, &TXTreeView::ItemActivated, this, [this, toggle](TreeNode node, int key) {
        // Columns with a flag are check boxes and toggle again; a double click on another column
        // opens the message.
        TXTPopMsgColumns::FlagOf(key) ? toggle(node, key) : Request("open"_id);
    });
    FillMessageList();
    ShowTotals();
}

void TFetchMgr::FillMessageList() {
    TXTVNodes& nodes = list_->Nodes();
    // Only the order of the nodes is new. The choices lie in the entries, so sorting loses none of
    // them.
    nodes.AssignChildren(kNoNode, SortDispatchMessages(round_->entries, list_->Columns().GetSortOrder()));
    // At first nothing has the focus, so the first row is chosen. Later sorts keep the row that
    // the user was on.
    if (!nodes.GetFocused()) list_->SelectNode(nodes.RowToNode(0));
    list_->ScrollToFocused();
}

void TFetchMgr::ShowTotals() {
    using net::TPopMsgRecord;
    std::int64_t received = 0, deleted = 0, skipped = 0;
    std::uint64_t bytes = 0;
    for (const Entry& entry : round_->entries) {
        const std::uint16_t flags = entry.message.flags;
        received += bool(flags & TPopMsgRecord::Retrieve);
        bytes += flags & TPopMsgRecord::Retrieve ? entry.message.size : 0;
        deleted += bool(flags & TPopMsgRecord::Delete);
        // Once the other bits are masked off, Present alone must be left. A message with another
        // choice, or one that is in the history, is therefore not counted as skipped.
        skipped +=
            (flags & (DispatchRound::kChoiceFlags | TPopMsgRecord::InHistory)) == TPopMsgRecord::Present;
    }
    // While a message is being fetched, the status line keeps the text from Request. OnMessage
    // calls this method again when that is over.
    if (pendingAction_) return;
    QString text = Lng(NamedText::DispatchMarked, MessageCountText(std::int64_t(round_->serverCount)),
                       CountText(received), FormatByteSize(bytes), CountText(deleted));
    if (skipped > 0) text += ' ' + Lng(NamedText::DispatchSkipped, CountText(skipped));
    status_->setText(text);
}

// The command's value names the column and its id tells what to do and to which rows. Toggling
// goes by the state of each message: of two selected ones, one marked and one not, the marks
// change places.
void TFetchMgr::ChangeFlags(TProperty& command) {
    const NameId id = command.Id();
    const std::uint16_t flag = TXTPopMsgColumns::FlagOf(ColumnOfWord(command.GetInt()));
    const bool isForAll = id == "SetFlagAll"_id || id == "ResetFlagAll"_id || id == "ToggleFlagAll"_id;
    const bool toggles = id == "ToggleFlag"_id || id == "ToggleFlagAll"_id;
    const bool sets = id == "SetFlag"_id || id == "SetFlagAll"_id;
    const TXTVNodes& nodes = list_->Nodes();
    nodes.ForEachNode([&](TreeNode node) {
        Entry& entry = *nodes.GetData(node).To<Entry>();
        if (isForAll || nodes.IsSelected(node))
            entry.Choose(flag, toggles ? !(entry.message.flags & flag) : sets);
        return true;
    });
    // One repaint at the end covers all changed rows.
    list_->viewport()->update();
    ShowTotals();
}

void TFetchMgr::Sort(TProperty&) {
    const int key = ColumnOfWord(commands_->GetInt("SortBy"_id));
    // Makes the same kind of signed key that onSortChanged takes apart. It replaces a sort order
    // of several columns by this single one.
    list_->Columns().SetSortOrder({commands_->GetBool("SortOrderDescend"_id) ? -key : key});
}

void TFetchMgr::RememberPane() {
    // The height of the window is stored along with that of the pane, because ShowPreviewPane
    // needs both to scale. A hidden pane leaves the stored pair alone.
    if (!header_->isVisible()) return;
    services_.settings.Set<"Mail Dispatcher/Header window">(header_->height());
    services_.settings.Set<"Mail Dispatcher/Client Height">(height());
}

void TFetchMgr::ShowPreviewPane(TProperty& shown) {
    Settings& settings = services_.settings;
    // This must come before the pane is hidden, since RememberPane passes over a hidden one and
    // the height would be lost.
    RememberPane();
    settings.Set<"Mail Dispatcher/Show header">(shown.GetBool());
    header_->setVisible(shown.GetBool());
    const int pane = settings.Get<"Mail Dispatcher/Header window">(),
              client = settings.Get<"Mail Dispatcher/Client Height">();
    // The pane keeps its share of the window: 200 saved at a height of 600 becomes 300 at 900.
    // Without a saved window height it is used as it is, and without a saved pane it gets half.
    // The product is formed in 64 bits so that it cannot overflow an int.
    const int scaled = pane > 0 && client > 0 ? int(std::int64_t(pane) * height() / client)
                       : pane > 0             ? pane
                                              : height() / 2;
    // Before the window is shown, the splitter has not been laid out, so the window's height
    // stands in for it. The list gets at least its minimum, and QSplitter adjusts the two sizes in
    // proportion if they do not fit.
    const int room = isVisible() ? splitter_->height() : height();
    splitter_->setSizes({std::max(room - scaled, list_->minimumSizeHint().height()), scaled});
}

void TFetchMgr::Request(NameId action) {
    const Entry* entry = list_->GetFocusedData().To<Entry>();
    // Only one message is fetched at a time. pendingAction_ is set until OnMessage, and a request
    // made meanwhile is dropped.
    if (!entry || pendingAction_) return;
    pendingAction_ = action;
    progress_->SetLimits(0, std::int64_t(entry->message.size));
    progress_->SetProgress(0);
    progress_->show();
    status_->setText(Lng(Text::ReceivingMessageOf, entry->message.number, round_->serverCount));
    round_->RequestMessage(entry->message.number);
}

void TFetchMgr::OnProgress(std::uint64_t bytes) { progress_->SetProgress(double(bytes)); }

void TFetchMgr::OnMessage(Result<std::shared_ptr<ByteFile>> raw) {
    // The action is cleared first, so that ShowTotals writes the status line again and a new
    // request is possible.
    const NameId action = std::exchange(pendingAction_, std::nullopt).value_or(0);
    progress_->hide();
    ShowTotals();
    // Either call may run an event loop in which this window is deleted.
    if (!raw) return ShowError(isVisible() ? this : nullptr, raw.error());
    // The account and a copy of the function are held outside the window, so both last until the
    // call returns even if the window does not.
    const Ref<TUser> account = round_->account;
    Fetched{fetched_}(*account, *raw, action);
}

void TFetchMgr::StartTransfer(TProperty&) {
    // The order matters: closeEvent calls Cancel, which would end the round if the transfer had
    // not been started yet.
    round_->StartTransfer();
    close();
}

void TFetchMgr::OnEnded() {
    // The deletion waits until no dialog is running, as one may still be using this window. A
    // visible window is closed first, so that closeEvent saves its sizes.
    WhenNoDialogRuns(*this, [this] {
        if (isVisible()) close();
        deleteLater();
    });
}

// Accepting the event only hides the window; its deletion is left to OnEnded.
void TFetchMgr::closeEvent(QCloseEvent* event) {
    round_->Cancel(); // It is ignored after StartTransfer.
    RememberPane();
    for (int i = 0; i < list_->Columns().Count(); ++i)
        services_.settings.Set<"Mail Dispatcher/Header #%d">(list_->Columns().GetWidth(i), i);
    SaveFormSizes(*this, kFormSection);
    event->accept();
}

}
