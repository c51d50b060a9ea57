/*
 * Runs the window that manages the folders of one account. The choices hold one item per folder,
 * and the tree nodes only point to these items, so the tree is rebuilt by Fill whenever the
 * listing, the tab or the sorting changes. Commands reach their methods through the table below;
 * those that need the server pass a task to Run, which blocks further requests until the outcome
 * arrives and then fills the tree again. Subscriptions and download settings change only the items
 * until Apply sends the former to the server and FinishApplying stores the latter. UpdateState has
 * to follow each change of the focus, the items or the busy flag.
 */
#include "imap/ui/FolderManager.h"

#include <QBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QTabBar>

#include "core/OneLine.h"
#include "imap/ui/Banner.h"
#include "imap/ui/FolderDialogs.h"
#include "imap/ui/FolderManagerColumns.h"
#include "imap/ui/TextNames.h"
#include "message/charsets/ImapNames.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/tree/XTreeView.h"

namespace mailer::imap {

using Manager = TImapNewFolderManager;

namespace {

constexpr NameId kCollection = "ImapFoldersManager"_id;
constexpr NameId kMode = "ImapFolderDownloadMode"_id, kRead = "ImapFolderDownloadRead"_id,
                 kUnread = "ImapFolderDownloadUnread"_id;
constexpr std::string_view kSection = "\\ImapFolderManager";

}

// Each entry ties a command to its method and to the test that enables it; Close has no test. The
// three download commands share one method, which tells them apart by their id.
const Command<Manager> Manager::kCommands[] = {
    {"ApplyChanges"_id, &Manager::ApplyChanges, &Manager::HasChanges},
    {"Close"_id, &Manager::Close},
    {"FolderCreate"_id, &Manager::Create, &Manager::HasList},
    {"FolderDelete"_id, &Manager::Delete, &Manager::CanRemove},
    {"FolderRename"_id, &Manager::Rename, &Manager::CanRemove},
    {"RefreshList"_id, &Manager::Reload, &Manager::IsIdle},
    {"RevertChanges"_id, &Manager::Revert, &Manager::HasChanges},
    {"Subscribe"_id, &Manager::Subscribe, &Manager::HasFocused},
    {kMode, &Manager::SetDownload, &Manager::HasFocused},
    {kRead, &Manager::SetDownload, &Manager::HasFocused},
    {kUnread, &Manager::SetDownload, &Manager::HasFocused},
};

// Requests nothing from the server; until Refresh has brought a listing, creating folders stays
// disabled. The title is set before BuildControls, which uses it as the accessible name of the
// tree. `runner_` needs `commands_`, so their order in the class matters.
Manager::TImapNewFolderManager(Services& services, ImapService& service, Ref<TUser> account)
    : services_(services),
      service_(service),
      account_(std::move(account)),
      tabs_(new QTabBar),
      tree_(new TXTreeView),
      status_(MakeLiteralLabel({})),
      commands_(services.controller.Manager().CreateInstance(kCollection)),
      runner_(*this, *commands_, kCommands) {
    setObjectName("ImapNewFolderManager");
    setWindowTitle(Lng(NamedText::ImapManagerCaption, account_->GetName()));
    setAttribute(Qt::WA_DeleteOnClose);
    BuildControls();
    services.controller.ApplyLayoutCollection(kCollection, this, {commands_.get()});
    resize(1000, 540);
    LoadFormSizes(*this, kSection);
    tree_->setFocus();
    UpdateState();
}

// The tree is a child widget and is destroyed only by the base class, after `choices_` has gone.
// Its nodes point to items in there, so they are cleared now, and the signals are cut first so
// that clearing cannot call back into a half-destroyed window.
Manager::~TImapNewFolderManager() {
    tree_->disconnect(this);
    tree_->Nodes().Clear();
    services_.controller.ReleaseLayoutCollection(kCollection, this);
}

void Manager::BuildControls() {
    tabs_->setObjectName("Tabs");
    tabs_->setExpanding(false);
    tabs_->setDrawBase(false);
    tabs_->addTab(Lng(NamedText::ImapTabAll));
    tabs_->addTab(Lng(NamedText::ImapTabSubscribed));
    tree_->setObjectName("xtFolders");
    tree_->setAccessibleName(windowTitle());
    tree_->SetOptions(xtoMultiSelect | xtoDrawTreeLines | xtoQuickSearch | xtoHeaderClickSort);
    tree_->SetEveryClickCounts(true);
    tree_->installEventFilter(this);
    auto columns = std::make_unique<FolderManagerColumns>(choices_, services_.store);
    // Taken before the move, which leaves `columns` empty; the tree owns the object from then on.
    FolderManagerColumns& added = *columns;
    tree_->SetColumns(std::move(columns));
    added.AddAll();
    added.onSortChanged = [this](const std::vector<int>&) { Fill(); };
    status_->setObjectName("SBar");
    status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);

    auto* side = new QVBoxLayout;
    const auto addButton = [&](const char* name, TextId caption) {
        auto* button = new QPushButton(Lng(caption));
        button->setObjectName(name);
        // Buttons in a QDialog are auto-default, and would otherwise take the Enter key from OK
        // when focused.
        button->setAutoDefault(false);
        side->addWidget(button);
        return button;
    };
    const auto addCommand = [&](const char* name, TextId caption, NameId command) {
        connect(buttons_.emplace_back(addButton(name, caption), command).first, &QPushButton::clicked, this,
                [this, command] { commands_->FindProperty(command)->Fire(); });
    };
    side->addSpacing(tabs_->sizeHint().height());
    addCommand("bNew", NamedText::ImapButtonNew, "FolderCreate"_id);
    addCommand("bRename", NamedText::ImapButtonRename, "FolderRename"_id);
    addCommand("bDelete", NamedText::ImapButtonDelete, "FolderDelete"_id);
    // The command is listed only for its enabled state: a click opens a menu and does not fire it.
    QPushButton* download =
        buttons_.emplace_back(addButton("bDownload", NamedText::ImapButtonDownload), kMode).first;
    side->addStretch();
    // OK borrows the state of "RefreshList", which is enabled whenever no request is running. So
    // OK also works without changes and then just closes the window; the click itself calls Apply
    // and reloads nothing.
    QPushButton* ok =
        buttons_.emplace_back(addButton("bOK", NamedText::ImapButtonOk), "RefreshList"_id).first;
    ok->setDefault(true);
    // Calls `done` directly, so open choices are dropped without a question. The button is not in
    // `buttons_` and stays enabled during a request.
    connect(addButton("bCancel", Text::Cancel), &QPushButton::clicked, this, [this] { done(Rejected); });
    addCommand("bApply", NamedText::ImapButtonApply, "ApplyChanges"_id);

    auto* list = new QVBoxLayout;
    list->setSpacing(0);
    list->addWidget(tabs_);
    list->addWidget(tree_, 1);
    auto* layout = new QGridLayout(this);
    layout->addLayout(list, 0, 0);
    layout->addLayout(side, 0, 1);
    layout->addWidget(status_, 1, 0, 1, 2);
    layout->setColumnStretch(0, 1);

    connect(ok, &QPushButton::clicked, this, [this] { Apply(true); });
    connect(download, &QPushButton::clicked, this, [this, download] {
        if (QMenu* menu = services_.controller.PopupMenu(this, "ImapFoldersManager_Download"_id))
            menu->popup(download->mapToGlobal(download->rect().bottomLeft()));
    });
    connect(tabs_, &QTabBar::currentChanged, this, [this] { Fill(); });
    connect(tree_, &TXTreeView::SelectionChanged, this, &Manager::UpdateState);
    connect(tree_, &TXTreeView::FocusedItemChanged, this, &Manager::UpdateState);
    connect(tree_, &TXTreeView::ItemClicked, this, [this](TreeNode node, int columnId) {
        Item* item = tree_->Nodes().GetData(node).To<Item>();
        if (!item || isBusy_ || columnId != FolderManagerColumns::kSubscription) return;
        item->isSubscribed = !item->isSubscribed;
        UpdateState();
    });
}

// Handles the keys for subscriptions before the tree sees them. Key_1 minus Key_0 gives 1, Key_0
// gives 0, and the space bar gives -1, which toggles. Other events count as key 0, which matches
// none of the three, and go on to the base class.
bool Manager::eventFilter(QObject* watched, QEvent* event) {
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_0 && key != Qt::Key_1 && key != Qt::Key_Space)
        return QDialog::eventFilter(watched, event);
    SetSubscribed(key == Qt::Key_Space ? -1 : key - Qt::Key_0);
    return true;
}

Manager::Item* Manager::Focused() const { return tree_->GetFocusedData().To<Item>(); }

// HasFocused comes first, as it makes sure that Focused() is not null. The Inbox can be neither
// deleted nor renamed.
bool Manager::CanRemove(NameId command) const {
    return HasFocused(command) && !IsSameMailbox(Focused()->server.rawName, "INBOX");
}

std::vector<ServerFolder> Manager::Folders() const {
    std::vector<ServerFolder> folders;
    for (const Item* item : choices_.All()) folders.push_back(item->server);
    return folders;
}

void Manager::UpdateState() {
    if (const Item* item = Focused()) {
        // The SetInt calls only show the focused folder's settings in the commands. If they ran
        // SetDownload, merely moving the focus would write settings, so the runner is kept quiet
        // for this block.
        const CommandRunner<Manager>::Quiet quiet(runner_);
        const FolderChoices::Download download = choices_.Effective(*item);
        commands_->SetInt(kMode, static_cast<int>(download.mode));
        commands_->SetInt(kRead, static_cast<int>(download.read));
        commands_->SetInt(kUnread, static_cast<int>(download.unread));
    }
    runner_.UpdateEnabled();
    // Comes after UpdateEnabled, because the buttons copy the state of their commands.
    for (const auto& [button, command] : buttons_)
        button->setEnabled(commands_->FindProperty(command)->IsEnabled());
    tree_->viewport()->update();
}

// The order matters: the names of the focused and the collapsed folders are read while the nodes
// still point to their items. The nodes are then cleared before Install takes the new listing,
// which may replace those items.
void Manager::Fill(const FolderListing* listing, std::string rawFocus) {
    TXTVNodes& nodes = tree_->Nodes();
    if (rawFocus.empty() && Focused()) rawFocus = Focused()->server.rawName;
    nodes.ForEachNode([&](TreeNode node) {
        const std::string& name = nodes.GetData(node).To<Item>()->server.rawName;
        // Only folders now in the tree are updated; one that the current tab leaves out keeps its
        // remembered state. Folders never seen before are not in the set and so start expanded.
        collapsed_.erase(name);
        if (nodes.HasChildren(node) && !nodes.IsExpanded(node)) collapsed_.insert(name);
        return true;
    });
    {
        const TreeUpdate update(nodes);
        nodes.Clear();
        if (listing) choices_.Install(listing_.emplace(*listing), services_.store.Folders(*account_));
        const bool showsAll = tabs_->currentIndex() == 0;
        const auto add = [&](TreeNode parent, const std::vector<Item*>& items, const auto& self) -> void {
            for (Item* item : items) {
                // Skips the children too, since they are added only below their parent's node.
                if (!showsAll && !item->HasSubscribedBranch()) continue;
                const TreeNode node = nodes.AddChild(parent, item);
                self(node, item->children, self);
                if (!collapsed_.contains(item->server.rawName)) nodes.Expand(node);
            }
        };
        add(kNoNode, choices_.Top(), add);
        const auto& columns = static_cast<const FolderManagerColumns&>(tree_->Columns());
        // Without a sort key, the order of `choices_` stands.
        if (columns.PrimarySortKey() != 0)
            nodes.SortChildren(kNoNode, true, [&](NodeData a, NodeData b) { return columns.IsBefore(a, b); });
        // The text appears only once there is a listing; before that, an empty tree does not mean
        // that nothing is subscribed.
        tree_->SetEmptyState(listing_ && !showsAll ? Glyph("folder", GlyphTone::Grey) : QIcon(),
                             listing_ && !showsAll ? Lng(NamedText::ImapNoSubscribedFolders) : QString());
    }
    // A folder that has gone, or that this tab leaves out, has no node; the first one is selected
    // instead.
    const TreeNode focus = nodes.FindNodeByData(choices_.Find(rawFocus));
    tree_->SelectNode(focus ? focus : nodes.GetFirstChild(kNoNode));
    UpdateState();
}

// Callers make sure that no other request is running; Run itself does not check. The callback
// holds the task, which carries the results: the listing, the new names and the refused
// subscriptions. With `then`, reporting errors and refusals is left to the caller.
void Manager::Run(const TreeTask& task, std::function<void(const Status&)> then) {
    if (!task) return;
    isBusy_ = true;
    status_->setText(Lng(listing_ ? TextId(NamedText::ImapPleaseWait) : NamedText::ImapRetrievingFolders));
    UpdateState();
    FollowSteps(*task, services_.mainQueue, *this, [this](const QString& line) { status_->setText(line); });
    service_.Run(*account_, task, [this, alive = QPointer(this), task, then](const Status& outcome) {
        // The window may have been closed or deleted while the request ran. `alive` has to be
        // tested first, as isVisible uses `this`.
        if (!alive || !isVisible()) return;
        // Cleared before Fill, whose UpdateState enables the commands again.
        isBusy_ = false;
        // Without a new listing, as may happen on failure, the old one is shown again. A created
        // or renamed folder gets the focus; if there is neither, the name is empty and the focus
        // stays.
        Fill(task->listing ? &*task->listing : nullptr,
             task->created.empty() ? task->renamedTo : task->created);
        status_->setText(outcome ? Lng(NamedText::ImapFolderCount, CountText(std::ssize(choices_.All())))
                                 : QString::fromStdString(outcome.error().text).simplified());
        if (then) return then(outcome);
        if (!outcome) return ShowError(this, outcome.error());
        if (!task->refusedSubscriptions.empty())
            ShowError(this, Error(Join(task->refusedSubscriptions, "\n")));
    });
}

void Manager::Refresh() {
    if (!isBusy_) Run(MakeListFoldersTask(RawRoot()));
}

// The preset answer is the one that changes nothing, so pressing Enter at once does no harm.
bool Manager::Confirm(const std::string& text, Buttons buttons) {
    const Answer preset = buttons == Buttons::YesNo ? Answer::No : Answer::Cancel;
    const Answer answer = ShowConfirmation(
        this, {.text = text, .buttons = buttons, .icon = PromptIcon::Warning, .preset = preset});
    return answer == Answer::Yes || answer == Answer::Ok;
}

void Manager::Reload(TProperty&) {
    if (choices_.HasChanges() && !Confirm(GetLng(NamedText::ImapAskRevert), Buttons::OkCancel)) return;
    // Both kinds of choices go back to the stored state before the new list is requested, as
    // Refresh alone would keep them.
    for (Item* item : choices_.All()) item->download = item->storedDownload;
    choices_.RevertSubscriptions();
    Refresh();
}

void Manager::Revert(TProperty&) {
    if (Confirm(GetLng(NamedText::ImapAskRevert), Buttons::OkCancel)) choices_.RevertSubscriptions();
    UpdateState();
}

void Manager::SetSubscribed(int value) {
    if (isBusy_) return;
    for (const TreeNode node : tree_->Nodes().GetSelected()) {
        Item& item = *tree_->Nodes().GetData(node).To<Item>();
        // Toggling works per folder: a mixed selection is swapped and not made uniform.
        item.isSubscribed = value < 0 ? !item.isSubscribed : value > 0;
    }
    UpdateState();
}

void Manager::SetDownload(TProperty& choice) {
    using Download = FolderChoices::Download;
    Item* item = Focused();
    if (!item) return;
    if (choice.Id() == kMode) {
        // A folder that leaves Inherit starts with the settings in effect for it so far, so
        // nothing changes until the user picks another kind. Effective must be read while the old
        // mode is still set. Going back to Inherit restores the stored kinds, so a folder that was
        // stored as Inherit equals its stored state again and no longer counts as changed.
        item->download = DownloadMode(choice.GetInt()) == DownloadMode::Inherit ? item->storedDownload
                                                                                : choices_.Effective(*item);
        item->download.mode = DownloadMode(choice.GetInt());
    } else {
        choices_.SetKind(*item, choice.Id() == kRead ? &Download::read : &Download::unread,
                         DownloadKind(choice.GetInt()));
    }
    UpdateState();
}

// With the Inbox focused, or nothing at all, the parent is empty and the dialog offers the root
// first. The 0 is a dummy id, which CanRemove only hands to a test that ignores it.
void Manager::Create(TProperty&) {
    // Many servers allow no folders below the Inbox, which has the focus at first.
    Run(AskToCreateFolder(this, RawRoot(), Folders(), CanRemove(0) ? Focused()->server.rawName : ""));
}

void Manager::Rename(TProperty& command) {
    if (CanRemove(command.Id())) Run(AskToRenameFolder(this, RawRoot(), Folders(), Focused()->server));
}

void Manager::Delete(TProperty& command) {
    if (!CanRemove(command.Id())) return;
    // Copied before the questions, because the focus or the items may change while they are open.
    const std::string rawName = Focused()->server.rawName,
                      name = OnOneLine(ImapUTF7Decode(rawName), kMostPathBytes);
    // Looks at the item and not at the tree, so subfolders hidden by the current tab count as
    // well.
    const bool hasChildren = !Focused()->children.empty();
    if (Confirm(FormatText(NamedText::ImapAskDelete, name), Buttons::YesNo) &&
        (!hasChildren || Confirm(FormatText(NamedText::ImapAskDeleteSubfolders, name), Buttons::YesNo)))
        Run(MakeDeleteFolderTask(RawRoot(), rawName));
}

// Subscriptions go first. If that request fails, the method stops: the choices stay open and no
// download settings are stored. If there are no subscription changes, the settings are stored at
// once without asking the server.
void Manager::Apply(bool thenClose) {
    const std::vector<SubscriptionChange> changes = choices_.SubscriptionChanges();
    if (changes.empty()) return FinishApplying({}, thenClose);
    const TreeTask task = MakeSubscribeFoldersTask(RawRoot(), changes);
    Run(task, [=, this](const Status& outcome) {
        if (!outcome && outcome.error().kind != ErrorKind::Cancelled)
            ShowMessage(this, Lng(NamedText::ImapChangesKept, outcome.error().text), PromptIcon::Error);
        if (!outcome) return;
        choices_.RevertSubscriptions(); // What is left has been refused.
        // Local copies can become obsolete only if at least one folder was unsubscribed. The
        // listing is used without a test, so a task that succeeds has to bring one.
        if (!std::ranges::all_of(changes, &SubscriptionChange::subscribes))
            if (auto removed = OfferToRemoveObsoleteFolders(services_.store, *account_, *task->listing,
                                                            services_.prompts);
                !removed)
                ShowError(this, removed.error());
        FinishApplying(task->refusedSubscriptions, thenClose);
    });
}

// A failure to store the settings joins the refused subscriptions in one message. Any entry keeps
// the window open, even if `thenClose` is set, so that the user can see what was not done.
void Manager::FinishApplying(std::vector<std::string> refusals, bool thenClose) {
    const Status stored = choices_.StoreDownloads(services_.store.Folders(*account_));
    if (!stored) refusals.push_back(stored.error().text);
    Fill();
    if (!refusals.empty())
        ShowError(this, Error(GetLng(NamedText::ImapNotAllProcessed) + "\n\n" + Join(refusals, "\n")));
    else if (thenClose)
        done(Accepted);
}

// Without changes the answer counts as No and the window closes at once. Yes does not close it
// here: Apply does so later, and only if everything went through. On Cancel neither line applies
// and the window stays.
void Manager::reject() {
    const Prompt question{.text = GetLng(NamedText::ImapAskApply),
                          .buttons = Buttons::YesNoCancel,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::Yes};
    const Answer answer = HasChanges() ? ShowConfirmation(this, question) : Answer::No;
    if (answer == Answer::Yes) Apply(true);
    if (answer == Answer::No) done(Rejected);
}

// OK, Cancel and closing all end here, so the sizes are saved in one place.
void Manager::done(int result) {
    SaveFormSizes(*this, kSection);
    QDialog::done(result);
}

}
