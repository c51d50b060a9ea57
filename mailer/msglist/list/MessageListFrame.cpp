#include "msglist/list/MessageListFrame.h"

#include <QApplication>
#include <QBoxLayout>
#include <QEventLoop>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenu>
#include <QPushButton>
#include <QStackedWidget>
#include <QStatusBar>
#include <QStyle>
#include <QTabBar>
#include <limits>

#include "core/OneLine.h"
#include "imap/folders/ImapFolder.h"
#include "msglist/list/InfoPage.h"
#include "msglist/list/ListInput.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/QuickSearch.h"
#include "msglist/list/Reading.h"
#include "msglist/list/TextNames.h"
#include "msglist/list/ViewCommands.h"
#include "msglist/selector/FolderView.h"
#include "net/jobs/ConnectionCentre.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/FocusChain.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/DraggedMessages.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

// Returns what to say in place of "No messages" while a server has never listed the folder, and otherwise
// nothing.
QString WhyNotListed(const TMailFolder* folder, const ConnectionCentre& connections) {
    if (!folder || !folder->IsImap() || folder->Get(imap::ImapProperty::UidNext) != 0) return {};
    if (folder->Get(imap::ImapProperty::NotSelectable)) return {}; // It holds only other folders.
    for (const auto& job : connections.Jobs())
        if (job->Account() == folder->Account().Number() && job->IsLasting())
            if (const std::string error = job->GetStatus().error; !error.empty())
                return QString::fromStdString(error);
    return Lng(NamedText::ListIsNotFetched);
}

// Returns why messages may be missing from the list.
std::optional<Error> ProblemOf(const TXTMessages& model) {
    const TMLHolders::Holder& holder = model.Holder();
    if (!holder) return std::nullopt;
    std::optional<Error> error = holder->LoadError();
    return error ? error : model.GetFilterProblem();
}

void ShowEmptyState(TXTreeView& tree, const TXTMessages& model, const Services& services) {
    const TMLHolders::Holder& holder = model.Holder();
    if (model.GetAcceptedCount() > 0 || !holder || ProblemOf(model))
        tree.SetEmptyState({}, {});
    else if (const QString missing = WhyNotListed(holder->GetFolder(), services.connections);
             !missing.isEmpty())
        tree.SetEmptyState(Glyph("network_connect", GlyphTone::Grey), missing);
    else if (model.IsBusy())
        tree.SetEmptyState({}, {});
    else if (model.GetOfferedCount() == 0 || model.GetQuickFilter().empty())
        tree.SetEmptyState(Glyph("mail_message", GlyphTone::Grey), Lng(NamedText::ListIsEmpty));
    else
        tree.SetEmptyState(Glyph("view_filter", GlyphTone::Grey), Lng(NamedText::ListHasNoMatches));
}

class MessageTree final : public TXTreeView, public DraggedMessages {
public:
    explicit MessageTree(TMessageListFrame& frame) : TXTreeView(&frame), frame_(frame) {}

    std::vector<MessageId> Messages() const override { return frame_.Model().GetSelectedMessages(); }
    bool HasMessageOutside(const TMailFolder& folder) const override {
        return std::ranges::any_of(Messages(),
                                   [&](MessageId message) { return message.folder != folder.Number(); });
    }
    void Take(std::function<void(const std::vector<MessageId>&)> use) override {
        if (!frame_.Model().IsSelectionChanging()) return use(Messages());
        // A wait during the drag would block the desktop.
        QTimer::singleShot(0, &frame_, [&frame = frame_, use = std::move(use)] {
            if (const auto messages = frame.TakeSelected(); !messages.empty()) use(messages);
        });
    }
    void DropOn(TMailFolder& folder, bool copy) override {
        Take([&frame = frame_, number = folder.Number(), copy](const std::vector<MessageId>& messages) {
            if (TMailFolder* target = frame.GetServices().store.FindFolderByNumber(number))
                frame.Actions().Transfer(messages, *target, !copy);
        });
    }

protected:
    void resizeEvent(QResizeEvent* event) override {
        TXTreeView::resizeEvent(event);
        if (auto* columns = dynamic_cast<TMsgListColumns*>(&Columns())) columns->FitWidths();
    }

private:
    TMessageListFrame& frame_;
};

}

TMessageListFrame::TMessageListFrame(MessageLists& lists, ListRole role, Selection& selection,
                                     TPropertyCollection& commands)
    : lists_(lists),
      services_(lists.GetServices()),
      role_(role),
      selection_(selection),
      commands_(commands),
      tree_(new MessageTree(*this)),
      model_(std::make_unique<TXTMessages>(*tree_, services_, lists.Holders())) {
    auto columns = std::make_unique<TMsgListColumns>(*model_, services_);
    columns_ = columns.get();
    tree_->SetColumns(std::move(columns));
    view_ =
        std::make_unique<ListView>(*tree_, *model_, *columns_, services_,
                                   role == ListRole::ListWindow ? ViewSlot::OwnWindow : ViewSlot::MainWindow);
    tabs_ = std::make_unique<ListTabs>(*this);
    search_ = std::make_unique<QuickSearch>(*this);
    reading_ = std::make_unique<Reading>(*this);
    viewCommands_ = std::make_unique<ViewCommands>(*this);
    messageCommands_ = std::make_unique<MessageCommands>(*this);
    input_ = std::make_unique<ListInput>(*this);
    BuildControls();

    connect(tree_, &TXTreeView::FocusedItemChanged, this, [this] { PublishSelection(); });
    connect(tree_, &TXTreeView::SelectionChanged, this, [this] { stateChanged.Notify(); });
    // Deeper rows make the first column wider.
    connect(tree_, &TXTreeView::ItemExpanded, this, [this] { columns_->FitWidths(); });
    watchers_.push_back(model_->changed.Watch([this] { ModelChanged(); }));
    watchers_.push_back(model_->focusTaken.Watch([this](MessageId message) { ReportTaken(message); }));
    watchers_.push_back(selection_.removalExpected.Watch(
        [this](const std::vector<MessageId>& messages) { model_->ExpectRemoval(messages); }));
    watchers_.push_back(selection_.folderChanged.Watch([this] { FollowSelection(); }));
    watchers_.push_back(services_.settingsChanged.Watch([this] {
        Redisplay();
        ScheduleMidnight(); // The time zone may have changed.
    }));
    watchers_.push_back(services_.store.Changes().Watch([this](const FolderChange& change) {
        if (!change.settings) return;
        tree_->viewport()->update(); // The column "Folder" may show the old name.
        stateChanged.Notify();
    }));
    watchers_.push_back(
        services_.connectionsChanged.Watch([this] { ShowEmptyState(*tree_, *model_, services_); }));
    midnight_.setSingleShot(true);
    midnight_.setTimerType(Qt::PreciseTimer);
    midnight_.callOnTimeout([this] { ScheduleMidnight(); });
    ScheduleMidnight();
    lists_.Add(*this);
    Redisplay();
    FollowSelection();
}

TMessageListFrame::~TMessageListFrame() {
    watchers_.clear();
    lists_.Remove(*this);
    selection_.SetMessages({}, 0, {});
    input_.reset();
    delete tree_; // Its columns refer to the model.
}

bool TMessageListFrame::focusNextPrevChild(bool next) {
    return FocusNextControl(window()->focusWidget(), next);
}

void TMessageListFrame::BuildControls() {
    setObjectName(QStringLiteral("pnXMLV"));
    setFocusProxy(tree_);
    tree_->setObjectName(QStringLiteral("XMLV"));
    tree_->setAccessibleName(Lng(NamedText::ListAccessibleName));
    tree_->setFrameShape(QFrame::NoFrame);
    tree_->SetShowHeader(true);
    tree_->SetOptions(xtoMultiSelect | xtoAltHotTrack | xtoHeaderHotTrack | xtoHeaderClickSort |
                      xtoMultiSort | xtoMoveColumns);

    errorBar_ = new QWidget;
    errorBar_->setObjectName(QStringLiteral("pnLoadError"));
    errorText_ = MakeLiteralLabel({});
    errorText_->setWordWrap(true);
    auto* glyph = new QLabel;
    glyph->setPixmap(Glyph("dialog_warning").pixmap(style()->pixelMetric(QStyle::PM_ToolBarIconSize)));
    auto* retry = new QPushButton(Lng(NamedText::ListRetry));
    retry->setObjectName(QStringLiteral("bRetry"));
    connect(retry, &QPushButton::clicked, this, [this] {
        if (const TMailFolder* folder = selection_.Folder()) UnlockAccount(folder->Account(), this);
        if (model_->Holder()) model_->Holder()->Refresh();
        if (model_->GetFilterProblem()) model_->Rebuild();
    });
    auto* line = new QHBoxLayout(errorBar_);
    line->addWidget(glyph);
    line->addWidget(errorText_, 1);
    line->addWidget(retry);

    pages_ = new QStackedWidget(this);
    pages_->addWidget(tree_);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(&search_->Panel());
    layout->addWidget(errorBar_);
    layout->addWidget(pages_, 1);
    layout->addWidget(&tabs_->Bar());
    errorBar_->hide();
}

void TMessageListFrame::SetViewer(MessageView& viewer, TPropertyCollection& commands) {
    viewer_ = &viewer;
    viewerCommands_ = &commands;
    watchers_.push_back(viewer.shown.Watch([this](MessageId) { stateChanged.Notify(); }));
    reading_->FollowViewer();
}

void TMessageListFrame::Redisplay() {
    const MessageListFont stored = services_.store.ColorGroups().GetListFont();
    QFont font;
    if (!stored.name.empty()) font.setFamily(QString::fromStdString(stored.name));
    if (stored.size > 0) font.setPointSize(stored.size);
    tree_->setFont(font);
    tree_->SetRowShading(services_.settings.Get<"MsgRowContrast">());
    const int levels = services_.settings.Get<"AutoColumnLimit">();
    tree_->SetMaxAutoLevel(levels > 0 ? levels : std::numeric_limits<int>::max());
    tabs_->Bar().setDocumentMode(services_.settings.Get<"Flat Tabs">());
    columns_->Redisplay();
    view_->UpdateShape();
    tree_->Recalc();
}

// Timers do not run while the computer sleeps, so this one never runs for long.
void TMessageListFrame::ScheduleMidnight() {
    const auto now = services_.clock.NowSeconds();
    const auto next = NextMidnight(now);
    if (std::exchange(nextMidnight_, next) != next) {
        if (model_->Shape().groupByDate) model_->Rebuild();
        tree_->viewport()->update();
    }
    midnight_.start(std::min<std::chrono::seconds>(next - now, std::chrono::hours(1)));
}

TMLHolders::Holder TMessageListFrame::SourceHolder() const {
    if (source_) return source_;
    const TMailFolder* folder = selection_.Folder();
    return folder && !folder->IsRoot() ? lists_.Holders().AcquireFolderHolder(*folder, browsesDeleted_)
                                       : nullptr;
}

void TMessageListFrame::FollowSelection() {
    const TMailFolder* left = model_->Holder() ? model_->Holder()->GetFolder() : nullptr;
    if (left && model_->GetFocusedMessage())
        wasLeftAtStart_[left->Number()] = model_->ShowsNewest() && model_->GetQuickFilter().empty();
    source_ = nullptr;
    {
        const TXTMessages::Fill fill(*model_);
        model_->RemoveFiltersOfFolder();
        // A quick search would hide new mail in the folder that the user has just chosen.
        if (tabs_->IsSearchSelected()) {
            tabs_->SelectAll();
            search_->Reset();
        }
        tabs_->SourceChanged();
    }
    const TMailFolder* folder = selection_.Folder();
    if (!folder || !model_->Holder() || model_->GetFocusedMessage()) return;
    if (const MessageNumber number = folder->Get(FolderProperty::FocusedNumber) - 1; number > 0)
        model_->FocusMessage(KeyOf(folder->Number(), number), folder->Get(FolderProperty::FocusedMessageId),
                             wasLeftAtStart_[folder->Number()]);
}

void TMessageListFrame::SetSource(TMLHolders::Holder holder) {
    source_ = std::move(holder);
    const bool endsSearch = tabs_->IsSearchSelected();
    tabs_->SelectAll();
    if (endsSearch) search_->Reset();
}

void TMessageListFrame::ShowHolder(TMLHolders::Holder holder) {
    if (!holder) holder = SourceHolder();
    const TMailFolder* folder = selection_.Folder();
    if (!holder && folder) {
        view_->ShowHolder(nullptr);
        ShowInformation();
    } else {
        pages_->setCurrentWidget(tree_);
        view_->ShowHolder(std::move(holder));
    }
    PublishSelection();
}

bool TMessageListFrame::ShowsSource() const { return model_->Holder() == SourceHolder(); }

void TMessageListFrame::ShowInformation() {
    if (!infoPage_) pages_->addWidget(infoPage_ = new InfoPage(services_));
    infoPage_->Show(selection_.Folder());
    pages_->setCurrentWidget(infoPage_);
}

void TMessageListFrame::SetBrowseDeleted(bool isOn) {
    const TMLHolders::Holder before = SourceHolder();
    browsesDeleted_ = isOn;
    if (model_->Holder() == before)
        model_->SetHolder(SourceHolder(), true);
    else
        tabs_->SourceChanged();
}

void TMessageListFrame::SelectMessage(MessageId message, bool inOwnFolder) {
    const TMailFolder* folder = services_.store.FindFolderByNumber(message.folder);
    if (!folder) return;
    // What the present tab hides is looked for on the tab "All".
    const TMLHolders::Holder holder = model_->NodeOf(KeyOf(message)) ? model_->Holder() : SourceHolder();
    const bool isOwn = holder && holder->GetFolder() == folder;
    const bool isListed =
        holder && !inOwnFolder && (holder->Find(KeyOf(message)) || (source_ && !holder->IsFilled()));
    if (!isOwn && !isListed) {
        source_ = nullptr;
        selection_.SelectFolder(folder);
    }
    if (!model_->NodeOf(KeyOf(message)) || pages_->currentWidget() != tree_) tabs_->SelectAll();
    model_->RevealMessage(KeyOf(message));
    reading_->MessageWanted(message);
    TakeKeysFromFolders();
}

void TMessageListFrame::Closing(bool mayAsk) {
    reading_->MessageWasRead();
    if (mayAsk && role_ == ListRole::MainWindow) lists_.ShowMemoWindow(false);
    view_->OfferSaveViewMode(mayAsk);
}

void TMessageListFrame::ModelChanged() {
    const std::optional<Error> error = ProblemOf(*model_);
    if (error)
        errorText_->setText(
            QString::fromStdString(error->text + (error->detail.empty() ? "" : "\n" + error->detail)));
    errorBar_->setVisible(error.has_value());
    columns_->FitWidths();
    ShowEmptyState(*tree_, *model_, services_);
    stateChanged.Notify();
}

void TMessageListFrame::ReportTaken(MessageId taken) {
    Ref<TMailMessage> message = ReadMessage(taken);
    if (message && message->record.Live()) return; // Only this list has lost it.
    const auto place = services_.actions.Tracker()->Follow({taken.folder, taken.number});
    const Ref<FolderHandle> folder = place ? services_.store.FindHandle(place->folder) : nullptr;
    if (folder) message = ReadMessage({place->folder, place->number});
    const std::string subject = message ? message->Subject() : std::string();
    // Another client may have moved the message.
    const Ref<FolderHandle> own = services_.store.FindHandle(taken.folder);
    const bool isOnServer = own && own->IsServerFolder();
    const QString text = QString::fromStdString(
        folder ? FormatText(NamedText::ListMessageMoved, OnOneLine(subject), folder->DisplayName())
               : FormatText(isOnServer ? NamedText::ListMessageGone : NamedText::ListMessageDeleted,
                            OnOneLine(subject)));
    if (role_ == ListRole::MainWindow)
        services_.window.ShowStatus(text);
    else if (auto* owner = qobject_cast<QMainWindow*>(window()))
        owner->statusBar()->showMessage(text);
}

std::size_t TMessageListFrame::CountSelected() const {
    const TXTVNodes& nodes = tree_->Nodes();
    const bool isOneRow =
        nodes.SelectedCount() == 1 && CurrentMessage() && !nodes.HasChildren(nodes.GetFocused());
    return isOneRow ? 1 : model_->GetSelectedMessages().size();
}

void TMessageListFrame::PublishSelection() {
    const MessageId current = CurrentMessage();
    const std::size_t count = CountSelected();
    if (count > 1 || count != selection_.MessageCount() || current != selection_.FocusedMessage())
        selection_.SetMessages(current, count, [this] { return TakeSelected(); });
    // What ReportTaken has shown is out of date.
    if (auto* owner = qobject_cast<QMainWindow*>(window()); owner && current && role_ != ListRole::MainWindow)
        owner->statusBar()->clearMessage();
    stateChanged.Notify();
    lists_.UpdateMemoWindow();
}

bool TMessageListFrame::AwaitSelection() {
    const auto mustWait = [this] { return model_->IsBusy() && model_->IsSelectionChanging(); };
    if (!mustWait()) return true;
    const QPointer<TMessageListFrame> self(this);
    const MessageId current = CurrentMessage();
    const std::string messages = MessageCountText(GetCounters().total).toStdString();
    const QPointer<TProgressForm> form = CreateProgressForm(
        window(), {}, Lng(NamedText::ListReadingMessages, messages), 0, TProgressForm::Cancel::Allowed);
    QEventLoop loop;
    const EventWatcher watcher = model_->changed.Watch([&] {
        if (!mustWait()) loop.quit();
    });
    connect(form, &TProgressForm::Cancelled, &loop, &QEventLoop::quit);
    connect(this, &QObject::destroyed, &loop, &QEventLoop::quit);
    // At first the progress window is not visible, but keeps this one from being closed. Keys and clicks
    // wait, so that the selection stays as it is.
    form->setWindowModality(Qt::WindowModal);
    form->setAttribute(Qt::WA_DontShowOnScreen);
    form->show();
    QTimer::singleShot(std::chrono::seconds(1), &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    if (self && form && mustWait()) {
        form->hide();
        form->setAttribute(Qt::WA_DontShowOnScreen, false);
        form->show();
        loop.exec();
    }
    if (form) form->Finish();
    // A reminder or another program may have shown other mail meanwhile.
    return self && !model_->IsSelectionChanging() && (!CurrentMessage() || CurrentMessage() == current);
}

std::vector<MessageId> TMessageListFrame::TakeSelected() {
    return AwaitSelection() ? model_->GetSelectedMessages() : std::vector<MessageId>();
}

std::vector<MessageId> TMessageListFrame::TakeAnswered() {
    if (!AwaitSelection()) return {};
    // The row of a group shows no message, so it still represents those in it.
    std::vector<MessageId> shown = model_->GetSelectedRows();
    return shown.empty() ? model_->GetSelectedMessages() : shown;
}

TMessageListFrame::Counters TMessageListFrame::GetCounters() const {
    const TMLHolders::Holder& holder = model_->Holder();
    const TMailFolder* partial = holder && holder->IsPartial() ? holder->GetFolder() : nullptr;
    const int total = partial ? partial->GetCounts().total : static_cast<int>(model_->GetOfferedCount());
    const bool isFiltered = !model_->GetQuickFilter().empty() && !model_->IsBusy();
    return {static_cast<int>(CountSelected()), total,
            isFiltered ? static_cast<int>(model_->GetAcceptedCount()) : total};
}

MessageId TMessageListFrame::CurrentMessage() const {
    const ListEntry* entry = model_->GetFocusedMessage();
    return entry ? IdOf(entry->Key()) : MessageId();
}

TMailFolder* TMessageListFrame::GetFolder() const {
    TMailFolder* folder = source_ ? nullptr : selection_.Folder();
    return folder ? folder : services_.store.FindFolderByNumber(CurrentMessage().folder);
}

Ref<TMailMessage> TMessageListFrame::ReadMessage(MessageId message) const {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    return folder ? folder->OpenBase()->GetMessage(message.number).ValueOr({}) : nullptr;
}

bool TMessageListFrame::ShowOnlyLike(MessageId message, int column) {
    const Ref<TMailMessage> sample = ReadMessage(message);
    const auto filter = sample ? TXTMLFilter::FromMessage(column, *sample) : std::nullopt;
    if (!filter) return false;
    if (const TreeNode node = model_->NodeOf(KeyOf(message))) tree_->SelectNode(node);
    model_->SetQuickFilter(*filter);
    return true;
}

bool TMessageListFrame::MoveTo(Move move) {
    if (!model_->GoTo(move)) return false;
    TakeKeysFromFolders();
    return true;
}

void TMessageListFrame::TakeKeysFromFolders() {
    if (qobject_cast<FolderView*>(window()->focusWidget())) tree_->setFocus();
}

void TMessageListFrame::MoveToUnread(Move move) {
    if (MoveTo(move)) return;
    const TMLHolders::Holder& holder = model_->Holder();
    const auto isHidden = [this](const auto& entry) {
        return entry->IsUnread() && !model_->NodeOf(entry->Key()) && !model_->IsLeaving(IdOf(entry->Key()));
    };
    if (holder && tabs_->IsSearchSelected() && ShowsSource() &&
        std::ranges::any_of(holder->GetEntries(), isHidden)) {
        tabs_->SelectAll();
        search_->Reset();
        model_->GoTo(move, true);
        return TakeKeysFromFolders();
    }
    if (onNoUnread)
        onNoUnread(move);
    else
        QApplication::beep();
}

void TMessageListFrame::Fire(NameId command, std::int64_t value) const {
    TProperty* property = commands_.FindProperty(command);
    if (property && property->IsEnabled() && property->IsVisible())
        property->Fire(static_cast<PropertyValue>(value));
}

QMenu* TMessageListFrame::PopupMenu(NameId layout) const {
    return services_.controller.PopupMenu(window(), layout);
}

}
