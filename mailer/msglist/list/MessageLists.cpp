#include "msglist/list/MessageLists.h"

#include <QApplication>
#include <QPointer>
#include <optional>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/ListWindow.h"
#include "msglist/list/MemoWindow.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/Reading.h"
#include "msglist/list/SaveMessages.h"
#include "msglist/list/TextNames.h"
#include "msglist/tags/TagPicker.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/definitions/Properties.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

constexpr std::chrono::seconds kSweepInterval{10};

// The values of the setting "UnreadMoveMode": what happens when a folder has no more unread messages.
enum class UnreadMove { Confirm, BeepAndMove, Move, BeepAndStay, Stay };

void AppendWithSubfolders(TMailFolder& folder, std::vector<TMailFolder*>& folders) {
    folders.push_back(&folder);
    for (TMailFolder* below : folder.Subfolders()) AppendWithSubfolders(*below, folders);
}

}

MessageLists::MessageLists(Services& services) : services_(services), holders_(services.store) {
    sweepTimer_.callOnTimeout([this] {
        if (!holders_.Sweep()) sweepTimer_.stop();
    });
    holders_.onSweepNeeded = [this] {
        if (!sweepTimer_.isActive()) sweepTimer_.start(kSweepInterval);
    };
    offers_ = {services.interfaces.Provide<MessageLists>(*this),
               services.interfaces.Provide<TMLHolders>(holders_),
               services.interfaces.Provide<MessageNavigator>(*this),
               services.interfaces.Provide<MessageSaver>(*this),
               services.interfaces.Provide(listWindows_),
               services.interfaces.Provide<TagWindows>(*this),
               services.interfaces.Provide<AnsweredMessages>(*this)};

    main_ = new TMessageListFrame(*this, ListRole::MainWindow, services.selection,
                                  services.window.ListCommands());
    services.window.SetPane(MainWindow::Pane::List, main_);
    if (auto* viewers = services.interfaces.Find<MessageViewers>())
        main_->SetViewer(viewers->MainView(), services.window.ViewerCommands());
    folderCommands_ = std::make_unique<FolderViewCommands>(*main_, services.window.Commands());
    main_->onNoUnread = [this](Move move) { GoToUnreadFolder(move); };
    mainWatcher_ = main_->stateChanged.Watch([this] { ShowCounters(); });
}

// Later features may have registered another kind of holder for the selected folder.
void MessageLists::Begin() { main_->FollowSelection(); }

void MessageLists::StopThreads() {
    for (TMessageListFrame* frame : frames_) frame->Closing(false);
    if (memo_) memo_->FinishSaving();
    holders_.StopThreads();
}

MessageLists::~MessageLists() {
    holders_.onSweepNeeded = nullptr;
    mainWatcher_ = {};
    memo_.reset();
    folderCommands_.reset();
    for (TMsgListViewer* window : std::exchange(windows_, {})) delete window;
    services_.window.SetPane(MainWindow::Pane::List, nullptr);
}

void MessageLists::Add(TMessageListFrame& frame) {
    frames_.push_back(&frame);
    frame.Actions().ShowMemoState(memo_ && memo_->isVisible());
    frameCreated.Notify(frame);
}

void MessageLists::Remove(TMessageListFrame& frame) {
    std::erase(frames_, &frame);
    UpdateMemoWindow();
}

void MessageLists::ShowMemoWindow(bool isShown) {
    if (isShown && !memo_) {
        memo_ = std::make_unique<TMsgMemoEditor>(services_);
        memo_->onClosed = [this] {
            for (TMessageListFrame* frame : frames_) frame->Actions().ShowMemoState(false);
            // The user may have come from a message window, but the desktop prefers the main window.
            if (QApplication::activeWindow() != memo_.get() || frames_.empty()) return;
            QTimer::singleShot(0, frames_.front(),
                               [list = frames_.front()] { TakeFocusBack(*list->window()); });
        };
    }
    if (!isShown) {
        if (memo_) memo_->close();
        return;
    }
    for (TMessageListFrame* frame : frames_) frame->Actions().ShowMemoState(true);
    memo_->show();
    memo_->raise();
    memo_->activateWindow();
    memo_->setFocus();
    UpdateMemoWindow();
}

// This happens later, because the window may ask a question, which must not interrupt a change of a list.
void MessageLists::UpdateMemoWindow() {
    if (!memo_) return;
    QTimer::singleShot(0, memo_.get(), [this] {
        if (memo_->isVisible() && !frames_.empty()) memo_->SetMessage(frames_.front()->CurrentMessage());
    });
}

void MessageLists::FrameActivated(TMessageListFrame& frame) {
    std::erase(frames_, &frame);
    frames_.insert(frames_.begin(), &frame);
    UpdateMemoWindow();
}

std::vector<TMessageListFrame*> MessageLists::ListsBehindMessages() const {
    std::vector<TMessageListFrame*> lists(frames_.rbegin(), frames_.rend());
    std::erase_if(lists, [](const auto* list) { return list->Role() == ListRole::ListWindow; });
    return lists;
}

void MessageLists::KeepUnread(const std::vector<MessageId>& messages) {
    for (TMessageListFrame* frame : frames_) frame->GetReading().KeepUnread(messages);
}

void MessageLists::HideLeaving(const std::vector<MessageId>& messages) {
    for (TMessageListFrame* frame : std::vector(frames_)) frame->Model().HideLeaving(messages);
}

std::vector<MessageId> MessageLists::AwaitAnswered(const Selection& selection) {
    for (TMessageListFrame* frame : frames_)
        if (&frame->GetSelection() == &selection) return frame->TakeAnswered();
    return selection.AwaitMessages();
}

void MessageLists::RunAnswer(const Selection& selection, const std::function<bool()>& answer) {
    const auto list = std::ranges::find(
        frames_, &selection, [](const TMessageListFrame* frame) { return &frame->GetSelection(); });
    const bool isMessageWindow = list != frames_.end() && (*list)->Role() == ListRole::ListWindow;
    const QPointer window = isMessageWindow ? (*list)->window() : nullptr;
    if (answer() && window && services_.settings.Get<"CloseViewOnReply">())
        QMetaObject::invokeMethod(window.data(), &QWidget::close, Qt::QueuedConnection);
}

void MessageLists::ShowCounters() {
    const TMessageListFrame::Counters counters = main_->GetCounters();
    services_.window.ShowListCounters(counters.selected, counters.total, counters.shown);
}

void MessageLists::UpdateAllMessageLists(Update what) {
    for (TMessageListFrame* frame : std::vector(frames_)) {
        if (what == Update::Look) frame->Redisplay();
        if (what == Update::ViewModes) frame->View().Reload();
        if (what == Update::Tabs) frame->Tabs().RebuildTabs();
    }
}

void MessageLists::RunMainCommand(NameId command, const TMailFolder* folder, std::int64_t value) {
    if (folder && folder->IsTemporary()) return;
    std::optional<ForFolder> target;
    if (folder) target.emplace(services_, *folder);
    TProperty* property = services_.window.Commands().FindProperty(command);
    if (property && property->IsEnabled() && property->IsVisible()) property->Fire(value);
}

void MessageLists::ShowMessage(MessageId message) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder || !UnlockAccount(folder->Account(), ActiveOwner())) return;
    main_->SelectMessage(message, true);
    services_.window.Activate();
}

TMsgListViewer& MessageLists::CreateWindow() {
    std::erase(windows_, nullptr);
    return *windows_.emplace_back(new TMsgListViewer(*this));
}

void MessageLists::OpenListWindow(const TMailFolder& folder, MessageId message) {
    const std::uint32_t number = folder.Number();
    if (!UnlockAccount(*Ref(&folder.Account()), ActiveOwner())) return;
    TMsgListViewer& window = CreateWindow();
    window.Frame().GetSelection().SelectFolder(services_.store.FindFolderByNumber(number));
    if (message) window.Frame().Model().FocusMessage(KeyOf(message));
    window.Open(true);
}

void MessageLists::OpenListWindowForHolder(TMLHolders::Holder holder, MessageId message) {
    TMsgListViewer& window = CreateWindow();
    window.Frame().SetSource(std::move(holder));
    if (message)
        window.Frame().SelectMessage(message);
    else
        window.Frame().Model().GoTo(Move::Next, true);
    window.Open(!message);
}

void MessageLists::SaveAsFile(const std::vector<MessageId>& messages, QWidget* owner) {
    SaveMessages(services_, messages, SaveMode::Ask, owner);
}

void MessageLists::OpenMessage(MessageId message) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder || !UnlockAccount(folder->Account(), ActiveOwner())) return;
    TMsgListViewer& window = CreateWindow();
    const Ref<TMailMessage> stored = window.Frame().ReadMessage(message);
    if (stored && !stored->record.Live()) window.Frame().Commands().SetBool("BrowseDeleted"_id, true);
    window.Frame().SelectMessage(message);
    // A message that has just arrived may not be listed yet. Until it is, the window must not show another
    // one.
    if (window.Frame().CurrentMessage() != message) window.Frame().Tree().Nodes().ClearSelection();
    window.Open(false);
}

void MessageLists::OpenMessageFile(const std::filesystem::path& path) {
    if (path.empty()) return;
    TMsgListViewer& window = CreateWindow();
    window.Frame().SetSource(holders_.AcquireHolder(HolderKind::Disk, {.text = path.string()}));
    window.Frame().Model().GoTo(Move::Next, true);
    std::error_code ignored;
    window.Open(!std::filesystem::is_regular_file(path, ignored));
}

void MessageLists::OpenByMessageId(std::string_view messageId) {
    const TMLHolders::Holder holder = frames_.front()->Model().Holder();
    if (!holder || BareMessageId(messageId).empty()) return;
    const auto found = std::make_shared<MessageKey>();
    holders_.StartFillThread([found, texts = frames_.front()->Model().Texts(), entries = holder->GetEntries(),
                              id = std::string(messageId)](
                                 std::stop_token stop) { *found = FindMessageId(*texts, entries, id, stop); },
                             [this, found, owner = QPointer(QApplication::activeWindow())] {
                                 if (*found != 0) return OpenMessage(IdOf(*found));
                                 mailer::ShowMessage(owner, Lng(NamedText::ListLinkNotFound));
                             });
}

bool MessageLists::EditTags(std::string& tags, const QString& caption, QWidget* owner) {
    TMsgTagger picker(services_, owner);
    if (!caption.isEmpty()) picker.setWindowTitle(caption);
    picker.LoadTagsText(tags);
    if (picker.exec() != QDialog::Accepted) return false;
    tags = picker.GetTagsText();
    return true;
}

// Searches the folder tree: for the first and the last unread message from that end, otherwise onwards from
// the selected folder.
void MessageLists::GoToUnreadFolder(Move move) {
    const auto mode = UnreadMove(services_.settings.Get<"UnreadMoveMode">());
    const TMailFolder* current = services_.selection.Folder();
    if (mode == UnreadMove::Stay) return;
    if (mode == UnreadMove::BeepAndStay || !current) return QApplication::beep();

    std::vector<TMailFolder*> folders;
    for (const auto& top : services_.store.GetOrder()) {
        const auto* account = std::get_if<Ref<TUser>>(&top);
        AppendWithSubfolders(
            account ? services_.store.Folders(**account).Root() : *std::get<TMailFolder*>(top), folders);
    }
    const bool backwards = move == Move::PreviousUnread || move == Move::LastUnread;
    if (backwards) std::ranges::reverse(folders);
    if (move == Move::NextUnread || move == Move::PreviousUnread)
        std::ranges::rotate(folders, std::ranges::find(folders, current));
    const bool isAnywhere = services_.settings.Get<"SearchUnreadAnywhere">();
    const auto next = std::ranges::find_if(folders, [&](const TMailFolder* folder) {
        return folder != current && folder->GetCounts().unread > 0 && folder->Account().IsAccessible() &&
               (isAnywhere || &folder->Account() == &current->Account());
    });
    if (next == folders.end() && mode == UnreadMove::Confirm)
        return mailer::ShowMessage(main_, Lng(NamedText::ListNoUnreadAnywhere), PromptIcon::Error);
    if (next == folders.end() || mode == UnreadMove::BeepAndMove) QApplication::beep();
    if (next == folders.end()) return;

    const std::uint32_t number = (*next)->Number();
    Prompt question;
    question.text =
        FormatText(NamedText::ListGoToUnreadFolder, OnOneLine((*next)->GetDisplayPath(), kMostPathBytes));
    question.buttons = Buttons::OkCancel;
    question.icon = PromptIcon::Question;
    if (mode == UnreadMove::Confirm && ShowConfirmation(main_, question) != Answer::Ok) return;
    if (TMailFolder* folder = services_.store.FindFolderByNumber(number)) {
        folder->Set(FolderProperty::ReadNumber, 0); // The message has not just come back with its folder.
        services_.selection.SelectFolder(folder);
        main_->Model().GoTo(backwards ? Move::LastUnread : Move::FirstUnread, true);
        main_->TakeKeysFromFolders();
    }
}

}
