#include "msglist/list/ListWindow.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QMenu>
#include <QSplitter>
#include <QStatusBar>
#include <QToolButton>

#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/TextNames.h"
#include "msglist/selector/FolderSelector.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

constexpr QSize kFirstSize(920, 720);
constexpr int kFirstListHeight = 240, kMinListHeight = 10;

// These do not depend on the selected messages, so the main window can carry them out.
constexpr NameId kBorrowable[] = {
    "ActionEditQuckTemplates"_id,
    "ActionGlobalPreferences"_id,
    "AddrBook"_id,
    "EditColorGroups"_id,
    "ManageMLTabs"_id,
    "ManageViewModes"_id,
    "MsgSearch"_id,
    "Scheduler"_id,
    "SmartPad"_id,
};

bool IsImapCommand(NameId command) { return command == "ImapConnect"_id || command == "ImapDisconnect"_id; }

bool IsDispatcherCommand(NameId command) {
    return command == "AccountDispatchSrvAll"_id || command == "AccountDispatchSrvNewOnly"_id;
}

bool IsAccountCommand(NameId command) {
    return IsImapCommand(command) || IsDispatcherCommand(command) || command == "AccountEdit"_id ||
           command == "AccountFetchMailCurrent"_id || command == "AccountSendMailCurrent"_id;
}

}

const Command<TMsgListViewer> TMsgListViewer::kCommands[] = {
    {"AccountDispatchSrvAll"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"AccountDispatchSrvNewOnly"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"AccountEdit"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"AccountFetchMailCurrent"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"AccountMsgSort"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"AccountSendMailCurrent"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"CloseWindow"_id, &TMsgListViewer::Close},
    {"FolderAction"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"FolderEditAction"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"FolderEmpty"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"FolderManage"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"FolderMarkRead"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"FolderVirusCheck"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"ImapConnect"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"ImapDisconnect"_id, &TMsgListViewer::RunInMainWindow, &TMsgListViewer::CanRunInMainWindow},
    {"SelectFolder"_id, &TMsgListViewer::ChangeFolder},
    {"ShowMsgList"_id, &TMsgListViewer::ToggleList},
};

TMsgListViewer::TMsgListViewer(MessageLists& lists)
    : services_(lists.GetServices()),
      selection_(services_.store),
      commands_(services_.controller.Manager().CreateInstance("MessageListViewer"_id)),
      listCommands_(services_.controller.Manager().CreateInstance("MsgCtl"_id)),
      viewerCommands_(services_.controller.Manager().CreateInstance("ViewFrame"_id)),
      frame_(new TMessageListFrame(lists, ListRole::ListWindow, selection_, *listCommands_)),
      splitter_(new QSplitter(Qt::Vertical)),
      listPane_(new QWidget),
      shared_{*this, selection_, *listCommands_} {
    setObjectName(QStringLiteral("MsgListViewer"));
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_QuitOnClose, false);
    listPane_->setObjectName(QStringLiteral("LFrame"));
    auto* layout = new QVBoxLayout(listPane_);
    layout->setContentsMargins({});
    layout->addWidget(frame_);
    splitter_->setObjectName(QStringLiteral("VSplit"));
    splitter_->setChildrenCollapsible(false);
    splitter_->addWidget(listPane_);
    setCentralWidget(splitter_);
    if (auto* viewers = services_.interfaces.Find<MessageViewers>()) {
        viewer_ = viewers->CreateView(ViewerPlace::FolderView, selection_, *listCommands_, *viewerCommands_);
        splitter_->addWidget(&viewer_->Widget());
        splitter_->setStretchFactor(1, 1);
        frame_->SetViewer(*viewer_, *viewerCommands_);
    }
    commands_->SetVisible({"ShowMsgList"_id}, viewer_ != nullptr);
    BuildStatusBar();

    runner_ = std::make_unique<CommandRunner<TMsgListViewer>>(*this, *commands_, kCommands);
    folderCommands_ = std::make_unique<FolderViewCommands>(*frame_, *commands_);
    services_.interfaces.Get<ListWindows>().opening.Notify(shared_);
    BorrowCommands();
    services_.controller.ApplyLayoutCollection("NewMessageListViewer"_id, this,
                                               {commands_.get(), listCommands_.get(), viewerCommands_.get()});
    watcher_ = frame_->stateChanged.Watch([this] {
        CloseIfFinished();
        // The list says why there is no message.
        const TMLHolders::Holder& holder = frame_->Model().Holder();
        if (listPane_->isHidden() && holder && holder->LoadError() && !frame_->CurrentMessage())
            ShowList(true);
        ShowState();
    });
}

TMsgListViewer::~TMsgListViewer() {
    watcher_ = {};
    services_.controller.ReleaseLayoutCollection("NewMessageListViewer"_id, this);
    shared_.attached.clear();
    folderCommands_.reset();
    delete frame_; // It uses members of this class.
}

void TMsgListViewer::BuildStatusBar() {
    const auto addButton = [this](const char* name, TextId hint, const char* glyph, NameId menu) {
        auto* button = new QToolButton;
        button->setObjectName(QLatin1String(name));
        button->setToolTip(Lng(hint));
        button->setIcon(Glyph(glyph));
        button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, [this, button, menu] {
            if (QMenu* popup = frame_->PopupMenu(menu))
                popup->popup(button->mapToGlobal(button->rect().bottomLeft()));
        });
        return button;
    };
    account_ =
        addButton("sbAccount", NamedText::ListShowAccountMenu, "user_identity", "ListViewer_AccountPopup"_id);
    folder_ = addButton("sbFolder", NamedText::ListShowFolderMenu, "folder", "ListViewer_FolderPopup"_id);
    filter_ = addButton("sbFilter", NamedText::FilterStatusHint, "view_filter", "MailerForm_FilterPopup"_id);
    counters_ = new QLabel;
    counters_->setObjectName(QStringLiteral("sbCounters"));
    counters_->setToolTip(Lng(NamedText::CountersStatusHint));
    statusBar()->setObjectName(QStringLiteral("SBar"));
    statusBar()->addWidget(account_);
    statusBar()->addWidget(folder_);
    statusBar()->addPermanentWidget(filter_);
    statusBar()->addPermanentWidget(counters_);
}

void TMsgListViewer::BorrowCommands() {
    const std::vector<NameId> handled = listCommands_->HandledCommands();
    for (const auto& property : listCommands_->Properties()) {
        if (std::ranges::count(handled, property->Id()) > 0) continue;
        if (std::ranges::count(kBorrowable, property->Id()) > 0)
            borrowed_.push_back({property->Id(), &TMsgListViewer::RunBorrowed});
        else if (property->Id() == "CreateMessage"_id)
            borrowed_.push_back({property->Id(), &TMsgListViewer::CreateMessage});
        else
            property->SetVisible(false);
    }
    borrowedRunner_ = std::make_unique<CommandRunner<TMsgListViewer>>(*this, *listCommands_, borrowed_);
}

void TMsgListViewer::Open(bool needsList) {
    opened_ = frame_->Model().GetExpectedFocus();
    ShowList(needsList || !viewer_ || services_.settings.Get<"Viewer/Show Messages List">());
    ShowState();
    RestorePlace();
    show();

    const Settings& settings = services_.settings;
    const std::int64_t height = settings.Get<"Viewer/Separator">(),
                       parent = settings.Get<"Viewer/SeparatorWinHeight">();
    const int room = splitter_->height();
    const bool isStored = height > kMinListHeight && height <= parent;
    const int listHeight = isStored ? static_cast<int>(height * room / parent) : kFirstListHeight;
    splitter_->setSizes({listHeight, std::max(1, room - listHeight)});
    frame_->Tree().ScrollToFocused(true);
    (listPane_->isHidden() ? viewer_->Widget() : *frame_).setFocus();
    activateWindow();
}

void TMsgListViewer::RestorePlace() {
    const Settings& settings = services_.settings;
    const int left = settings.Get<"Viewer/Left">(), top = settings.Get<"Viewer/Top">();
    const int width = settings.Get<"Viewer/Width">(), height = settings.Get<"Viewer/Height">();
    resize(kFirstSize.boundedTo(screen()->availableSize()));
    if (left != setting_tables::kUnset && top != setting_tables::kUnset && width > 0 && height > 0 &&
        width <= QWIDGETSIZE_MAX && height <= QWIDGETSIZE_MAX)
        PlaceFormOnScreen(*this, {left, top, width, height});
    if (settings.Get<"Viewer/Maximized">()) setWindowState(Qt::WindowMaximized);
}

void TMsgListViewer::StorePlace() const {
    Settings& settings = services_.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Viewer/Left">(place.x());
    settings.Set<"Viewer/Top">(place.y());
    settings.Set<"Viewer/Width">(place.width());
    settings.Set<"Viewer/Height">(place.height());
    settings.Set<"Viewer/Maximized">(isMaximized());
    if (!viewer_ || listPane_->isHidden()) return;
    settings.Set<"Viewer/Separator">(listPane_->height());
    settings.Set<"Viewer/SeparatorWinHeight">(splitter_->height());
}

void TMsgListViewer::closeEvent(QCloseEvent* event) {
    StorePlace();
    const MessageId behind = frame_->Lists().MainFrame().CurrentMessage();
    // The user has not yet seen the message that follows a deleted one.
    setProperty(kSharesMessage, !isFinished_ && behind && frame_->CurrentMessage() == behind);
    event->accept();
}

void TMsgListViewer::ShowList(bool isShown) {
    listPane_->setVisible(isShown);
    commands_->SetBool("ShowMsgList"_id, isShown, runner_.get());
}

void TMsgListViewer::ShowState() {
    const TXTMessages& model = frame_->Model();
    const Ref<TMailMessage> message = frame_->ReadMessage(frame_->CurrentMessage());
    const std::string caption =
        model.Holder() ? model.Holder()->GetCaption(message.get()) : GetLng(NamedText::DefMsgListViewCaption);
    setWindowTitle(QString::fromStdString(caption).simplified());

    const TMailFolder* folder =
        message ? services_.store.FindFolderByNumber(message->folder) : frame_->GetFolder();
    const TUser* account = folder && !folder->Account().IsRoot() ? &folder->Account() : nullptr;
    const auto show = [](QToolButton* button, const std::string& text) {
        button->setText(LiteralCaption(QString::fromStdString(text)));
    };
    const bool isInTree = folder && !folder->IsTemporary();
    show(account_,
         account ? account->GetName() : GetLng(isInTree ? TextId(NamedText::ListCommonFolders) : Text::None));
    show(folder_, isInTree ? folder->GetDisplayPath()
                  : folder ? folder->GetDisplayName()
                           : GetLng(Text::None));
    const TMessageListFrame::Counters counters = frame_->GetCounters();
    filter_->setText(CountText(counters.shown));
    filter_->setVisible(counters.shown != counters.total);
    counters_->setText(
        QStringLiteral("%1 / %2").arg(CountText(counters.selected), CountText(counters.total)));

    const bool isImap = account && account->GetProtocol() == MailProtocol::Imap;
    for (const Command<TMsgListViewer>& command : kCommands) {
        if (command.run != &TMsgListViewer::RunInMainWindow) continue;
        const bool suits =
            IsImapCommand(command.id) ? isImap : !IsDispatcherCommand(command.id) || (account && !isImap);
        commands_->SetVisible({command.id}, suits);
    }
    runner_->UpdateEnabled();
}

// The window closes with its last message, or with the one on display if the list is hidden. It stays if the
// user is in it while something else takes that message away, because the next key would act on other mail in
// the main window.
void TMsgListViewer::CloseIfFinished() {
    const TMLHolders::Holder& holder = frame_->Model().Holder();
    const bool wasFilled = holder && filledHolder_.lock() == holder;
    const bool isFolderGone = !holder && !filledHolder_.expired() && !selection_.Folder();
    const bool isLeaving = current_ && frame_->Model().IsLeaving(current_);
    // A new version of the message, such as one without an attachment, is shown in a moment.
    const bool isReplaced = !frame_->CurrentMessage() && frame_->Model().GetExpectedFocus() != 0;
    const bool isCurrentGone =
        wasFilled && current_ && (isLeaving || (!isReplaced && !holder->Find(KeyOf(current_))));
    const bool isEmptied = wasFilled && holder->GetEntries().empty();
    const bool isInUse = isActiveWindow() && (isEmptied ? frame_->Model().IsFocusTaken() : !isLeaving);
    if (isFolderGone || ((isEmptied || (isCurrentGone && listPane_->isHidden())) && !isInUse)) {
        // If only this message is selected in a list behind the window, the next one follows there. In a
        // collapsed conversation, that is the next one of the conversation.
        for (TMessageListFrame* list : frame_->Lists().ListsBehindMessages()) {
            if (isLeaving && list->Model().GetSelectedRows() == std::vector{current_})
                list->Model().MarkLeaving({current_}, false);
            else if (isLeaving && opened_ != 0 && list->Model().GetExpectedFocus() == opened_)
                HoldDeletingKeys(*list->window()); // The user has gone on from that message and kept it.
        }
        isFinished_ = true;
        DropRepeatedKey(*this);
        CloseSoon();
    }
    filledHolder_ = holder && !holder->GetEntries().empty() ? holder : nullptr;
    current_ = frame_->CurrentMessage();
}

void TMsgListViewer::ToggleList(TProperty& isShown) {
    services_.settings.Set<"Viewer/Show Messages List">(isShown.GetBool());
    ShowList(isShown.GetBool());
}

void TMsgListViewer::ChangeFolder(TProperty&) {
    const TMailFolder* folder =
        SelectFolder(this, services_.store, frame_->GetFolder(), Lng(NamedText::ListChangeFolder));
    if (!folder || !folder->Account().IsAccessible()) return;
    selection_.SelectFolder(folder);
    ShowList(true);
}

void TMsgListViewer::CloseSoon() {
    WhenNoDialogRuns(*this, [this] { close(); });
}

void TMsgListViewer::Close(TProperty&) { CloseSoon(); }

bool TMsgListViewer::CanRunInMainWindow(NameId command) const {
    const TMailFolder* folder = frame_->GetFolder();
    // Only the plug-ins know whether there is a virus checker.
    const TProperty* check = services_.window.Commands().FindProperty("FolderVirusCheck"_id);
    if (command == "FolderVirusCheck"_id && !check->IsEnabled()) return false;
    return folder && !folder->IsTemporary() && !(IsAccountCommand(command) && folder->Account().IsRoot());
}

void TMsgListViewer::RunInMainWindow(TProperty& command) {
    if (CanRunInMainWindow(command.Id()))
        frame_->Lists().RunMainCommand(command.Id(), frame_->GetFolder(), command.GetInt());
}

void TMsgListViewer::CreateMessage(TProperty&) {
    const TMailFolder* folder = frame_->GetFolder();
    if (auto* editors = services_.interfaces.Find<MessageEditors>())
        editors->Compose({.folder = folder && !folder->IsTemporary() ? folder->Number() : 0});
}

void TMsgListViewer::RunBorrowed(TProperty& command) {
    frame_->Lists().MainFrame().Fire(command.Id(), command.GetInt());
}

}
