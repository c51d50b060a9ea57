/*
 * Connects the address history with the main window: it runs the history's commands, supplies the
 * tab of correspondents and shows the messages of the person selected there. Focus changes and the
 * showing or hiding of the tab lead to `Select`, which sets `current_`, refreshes the commands
 * and, for a different address, calls `ShowMessages`. Commands that edit a record get a copy from
 * `CurrentRecord`, change it and write it back with `Update`; the change then returns through
 * `list_.changed`. While messages for an address are being searched, `scanned_` holds that address
 * until `FollowScan` ends the scan. `Begin` hooks up the optional services, and `StopThreads`
 * undoes the connections before shutdown.
 */
#include "addrbook/ui/history/HistoryFeature.h"

#include <QApplication>
#include <QClipboard>
#include <QMainWindow>
#include <QMenu>
#include <QStatusBar>
#include <algorithm>

#include "addrbook/ui/HistoryCondition.h"
#include "addrbook/ui/forms/Forms.h"
#include "addrbook/ui/forms/MessageAddresses.h"
#include "addrbook/ui/history/HistoryDialogs.h"
#include "addrbook/ui/history/HistoryScanner.h"
#include "addrbook/ui/history/HistoryView.h"
#include "addrbook/ui/history/TextNames.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageListModel.h"
#include "msglist/list/MessageLists.h"
#include "msglist/selector/FolderColumns.h"
#include "store/config/Settings.h"
#include "store/folders/FolderIdList.h"
#include "store/folders/MailStore.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Selection.h"
#include "ui/shell/VirtualFolderWindows.h"

namespace mailer::addrbook {

namespace {

// The address for which a virtual folder was made.
constexpr Property<std::string> kCorrespondent{310, "Correspondent"};

}

// The address history's command in one message list.
class HistoryFeature::ListCommands {
public:
    // The explicit update sets the state for the message focused now; later ones follow the
    // selection's event.
    ListCommands(HistoryFeature& feature, QWidget& window, Selection& selection,
                 TPropertyCollection& commands)
        : feature_(feature), window_(window), selection_(selection), runner_(*this, commands, kCommands) {
        watcher_ = selection.messagesChanged.Watch([this] { runner_.UpdateEnabled(); });
        runner_.UpdateEnabled();
    }

private:
    bool HasMessage(NameId) const { return bool(selection_.FocusedMessage()); }
    // A nonzero parameter collects the recipients from To, Cc and Bcc. Zero collects the sender:
    // Reply-To if it has addresses, otherwise From. A message without recipients passes on an
    // empty list, for which `Store` shows a message.
    void Add(TProperty& recipients) {
        using enum AddressListKind;
        const auto read =
            std::bind_front(AddressesOf, std::cref(feature_.services_.store), selection_.FocusedMessage());
        const auto people = read(recipients.GetInt() != 0 ? std::vector{To, Cc, Bcc} : std::vector{ReplyTo});
        feature_.AddFromMessage(
            window_, people.empty() && recipients.GetInt() == 0 ? read(std::vector{From}) : people);
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"AddToAddrHistory"_id, &ListCommands::Add, &ListCommands::HasMessage}};

    HistoryFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
    // Declared after `runner_`, which its callback uses, and therefore destroyed before it.
    EventWatcher watcher_;
};

// The third entry is the condition under which a command is enabled. It is evaluated again on
// `runner_->UpdateEnabled()`, so code that changes what a condition reads, such as `current_`, has
// to call that afterwards.
const Command<HistoryFeature> HistoryFeature::kCommands[] = {
    {"AddrHistoryVirtualFolder"_id, &HistoryFeature::Link, &HistoryFeature::HasPerson},
    {"AddrHstAddAddress"_id, &HistoryFeature::AddAddresses},
    {"AddrHstDontTrack"_id, &HistoryFeature::Remove, &HistoryFeature::IsOnTab},
    {"AddrHstEmpty"_id, &HistoryFeature::Empty, &HistoryFeature::IsOnTab},
    {"AddrHstNewMsg"_id, &HistoryFeature::Write, &HistoryFeature::HasPerson},
    {"AddrHstPurge"_id, &HistoryFeature::Purge, &HistoryFeature::IsOnTab},
    {"AddrHstRescan"_id, &HistoryFeature::Rescan},
    {"AddrHstSearchMessages"_id, &HistoryFeature::SearchMessages, &HistoryFeature::HasPerson},
    {"AddrHstSettings"_id, &HistoryFeature::Configure},
    {"AddrHstToAddressBook"_id, &HistoryFeature::AddToBook, &HistoryFeature::HasPerson},
    {"AddrHstUnlinkVFolder"_id, &HistoryFeature::Unlink, &HistoryFeature::IsLinked},
    {"CopyAddrsToClipBrd"_id, &HistoryFeature::Copy, &HistoryFeature::HasPerson},
};

HistoryFeature::HistoryFeature(Services& services)
    : services_(services),
      context_(services.interfaces.Get<BookContext>()),
      history_(services.interfaces.Get<TMailHistory>()),
      list_(context_, history_),
      runner_(new CommandRunner<HistoryFeature>(*this, services.window.Commands(), kCommands)),
      mainCommands_(new ListCommands(*this, *Owner(), services.selection, services.window.ListCommands())),
      offers_{services.interfaces.Provide<AddressHistoryTab>(*this),
              services.interfaces.Provide<AddressHistoryWindows>(*this)} {
    // The page is built by the callback when the preferences ask for it, not at start.
    if (auto* preferences = services.interfaces.Find<Preferences>())
        offers_.push_back(preferences->AddSection(PreferencePage::AddressHistory,
                                                  [this] { return MakeHistoryPage(services_, history_); }));
    // Conditions such as `IsLinked` depend on the stored records, so the commands are refreshed
    // before the change is passed on to this object's own watchers.
    watchers_ = {list_.changed.Watch([this] {
        runner_->UpdateEnabled();
        changed.Notify();
    })};
    runner_->UpdateEnabled();
}

// Defined here because `ListCommands` is a complete type only after its definition above.
HistoryFeature::~HistoryFeature() = default;

// Hides the two virtual folder commands when nothing can create such folders. Each list window
// that opens gets its own `ListCommands`, kept in the window's `attached` so that they share its
// lifetime; the main window's set was made by the constructor.
void HistoryFeature::Begin() {
    services_.window.Commands().SetVisible({"AddrHistoryVirtualFolder"_id, "AddrHstUnlinkVFolder"_id},
                                           services_.interfaces.Find<VirtualFolderWindows>() != nullptr);
    if (auto* windows = services_.interfaces.Find<ListWindows>())
        watchers_.push_back(windows->opening.Watch([this](ListWindow& window) {
            window.attached.push_back(
                std::make_shared<ListCommands>(*this, window.widget, window.selection, window.listCommands));
        }));
    if (auto* lists = services_.interfaces.Find<msglist::MessageLists>())
        watchers_.push_back(lists->MainFrame().stateChanged.Watch([this] { FollowScan(); }));
}

void HistoryFeature::StopThreads() {
    delete wizard_;
    list_.StopThreads();
    watchers_.clear();
    // The view can still be hidden after this point, and the callback would then call `ViewShown`
    // on an object that is shutting down.
    if (view_) view_->onVisibilityChanged = nullptr;
}

QWidget* HistoryFeature::Owner() const { return &services_.window.Widget(); }

// The tab remains while there are records, even with all three settings off. Since `||` stops
// early, the records are asked for only in that case, and as they load in the background the
// answer can turn true with a later `changed`.
bool HistoryFeature::IsTabShown() {
    const Settings& settings = services_.settings;
    return settings.Get<"AddressHistoryTrackIn">() || settings.Get<"AddressHistoryTrackOut">() ||
           settings.Get<"AddressHistoryInvite">() || !list_.Items().empty();
}

QWidget* HistoryFeature::CreateView(TFldTabHandler& set) {
    view_ = new HistoryView(list_, set);
    view_->onVisibilityChanged = [this](bool isShown) { ViewShown(isShown); };
    // `&list_` is the context object of these connections. Qt drops them when that member is
    // destroyed, so none of the lambdas outlives this object.
    QObject::connect(view_, &TXTreeView::FocusedItemChanged, &list_, [this](NodeData data) {
        // Focus moves in a hidden tree are ignored; `ViewShown` picks up the focused person when
        // the tab appears.
        if (view_->isVisible()) Select(PersonOf(data.Key()));
    });
    QObject::connect(view_, &TXTreeView::ItemActivated, &list_, [this] {
        // `current_` follows the focus, so the focus is settled first. Otherwise the letter could
        // go to the person who was focused before.
        view_->FocusItemNow();
        if (current_) WriteTo(*current_);
    });
    QObject::connect(view_, &TXTreeView::ItemClicked, &list_,
                     [this](TreeNode, int columnId) { ToggleMark(columnId); });
    QObject::connect(view_, &TXTreeView::MenuRequested, &list_, [this](QPoint place) {
        view_->FocusItemNow();
        ShowMenu(place);
    });
    view_->SetEveryClickCounts(true);
    return view_;
}

void HistoryFeature::ViewShown(bool isShown) {
    // Hiding the tab clears `current_` and so disables the commands that need a person, but it
    // leaves the message list as it is.
    Select(isShown ? PersonOf(view_->GetFocusedData().Key()) : std::nullopt);
    // The first showing uses up the invitation whether or not the setting is on, and a hiding does
    // not, because `isShown` is tested first. The zero timer opens the wizard from the event loop,
    // after the tab has finished appearing.
    if (isShown && !std::exchange(hasInvited_, true) && services_.settings.Get<"AddressHistoryInvite">())
        QTimer::singleShot(0, &list_, [this] { OpenWizard(true); });
}

void HistoryFeature::OpenWizard(bool setsUp) {
    using enum TAddrHistoryScanner::Purpose;
    // A wizard that is already open is only brought forward, whatever purpose was asked for this
    // time.
    if (wizard_) return wizard_->activateWindow();
    context_.Show(wizard_ = new TAddrHistoryScanner(services_, history_, Owner(), setsUp ? SetUp : Scan));
}

std::optional<NameAndAddress> HistoryFeature::PersonOf(std::uint64_t key) {
    const TMailHistoryItem* item = list_.Find(key);
    return item ? std::optional(NameAndAddress{item->name, item->address}) : std::nullopt;
}

std::optional<NameAndAddress> HistoryFeature::Dragged(const QObject* source) const {
    // The test for null is needed because `view_` is null too until the tab is created, and two
    // null pointers would compare equal.
    return source && source == view_ ? current_ : std::nullopt;
}

// Reads the history itself rather than `list_`, which is empty until its first load. A failed read
// gives an empty result. A person without a name is listed, and sorted, under the address.
std::vector<NameAndAddress> HistoryFeature::Correspondents() {
    std::vector<NameAndAddress> people;
    for (const TMailHistoryItem& item : history_.GetItems().ValueOr({}))
        people.push_back({item.name.empty() ? item.address : item.name, item.address});
    std::ranges::sort(people, [](const auto& a, const auto& b) { return CompareText(a.name, b.name) < 0; });
    return people;
}

QString HistoryFeature::GetText(const NameAndAddress& person, int columnId) {
    const TMailHistoryItem* item = list_.Find(list_.KeyOf(person.address));
    // A person without a record is shown through a temporary one that holds only the address and
    // the name.
    return list_.GetText(item ? *item : TMailHistoryItem{person.address, person.name}, columnId);
}

QIcon HistoryFeature::GetGlyph(const NameAndAddress& person) { return list_.GetGlyph(person.address); }

void HistoryFeature::Select(const std::optional<NameAndAddress>& person) {
    // Only the address is compared, so a new name for the same person does not reload the
    // messages.
    const bool isOther = person && (!current_ || current_->address != person->address);
    current_ = person;
    runner_->UpdateEnabled();
    if (isOther) ShowMessages(services_.settings.Get<"AddressHistoryAutoScan">());
}

void HistoryFeature::ShowMenu(QPoint place) {
    if (QMenu* popup = services_.controller.PopupMenu(Owner(), "MailerForm_HistoryPopup"_id))
        popup->popup(place);
}

// Shows the linked virtual folder if there is one, even when `scans` is false. Without a link it
// either empties the list or searches the chosen folders for the address.
void HistoryFeature::ShowMessages(bool scans) {
    auto* lists = services_.interfaces.Find<msglist::MessageLists>();
    if (!lists || !current_) return;
    // A copy keeps the address the same for the whole method, whatever the calls below do to
    // `current_`.
    const std::string address = current_->address;
    services_.selection.SelectFolder(nullptr);
    const TMailHistoryItem* item = list_.Find(list_.KeyOf(address));
    if (const TMailFolder* linked = item ? list_.GetVirtualFolder(*item) : nullptr)
        return lists->MainFrame().SetSource(lists->Holders().AcquireFolderHolder(*linked));
    if (!scans) return lists->MainFrame().SetSource(nullptr);

    const MailStore& store = services_.store;
    const TFolderIDList chosen(store, services_.settings.Get<"AddressScanFolders">());
    msglist::HolderSource source{.text = address};
    for (const TMailFolder* folder : services_.settings.Get<"AddressScanSubFolders">()
                                         ? chosen.GetFoldersAndBelow(store)
                                         : chosen.GetFolders(store))
        source.folders.push_back(folder->Number());
    lists->MainFrame().SetSource(lists->Holders().AcquireHolder(msglist::HolderKind::AddressHistory, source));
    // Closes the previous scan before the next begins. Going from person A to person B ends A,
    // stores B in `scanned_` and then begins B.
    history_.EndScanAddress(std::exchange(scanned_, address));
    history_.BeginScanAddress(address);
    // The list may be filled already, in which case no later state change needs to arrive for the
    // scan to be ended.
    FollowScan();
}

// Ends the scan once the list is filled or has no source any more. The exchange empties
// `scanned_`, so later state changes do not end it twice. `Get` is enough here, because `scanned_`
// is set only after `ShowMessages` has found the message lists.
void HistoryFeature::FollowScan() {
    if (scanned_.empty()) return;
    const auto holder = services_.interfaces.Get<msglist::MessageLists>().MainFrame().Model().Holder();
    if (!holder || holder->IsFilled()) history_.EndScanAddress(std::exchange(scanned_, {}));
}

// Asks the history rather than `list_`, whose copy can lag behind a recent change. The result is a
// copy too, so edits count only after `Update`. A failure is reported here, and callers just stop
// on nullopt.
std::optional<TMailHistoryItem> HistoryFeature::CurrentRecord() {
    if (!current_) return std::nullopt;
    const auto record = history_.FindOrAdd(current_->address, current_->name);
    return Succeeded(Owner(), StatusOf(record)) ? std::optional(*record) : std::nullopt;
}

// Only the removal command also needs a selected person. Other callers pass 0 to ask just whether
// the tab is visible.
bool HistoryFeature::IsOnTab(NameId command) const {
    return view_ && view_->isVisible() && (command != "AddrHstDontTrack"_id || current_);
}

bool HistoryFeature::IsLinked(NameId) const {
    // A failed lookup is replaced by an empty record, which has no link, so the command is then
    // disabled.
    return current_ && list_.GetVirtualFolder(history_.Find(current_->address).ValueOr({}));
}

// A click in the Keep column flips the flag. In the Linked column it removes a working link or
// makes a new one; a link whose folder no longer exists counts as none, so the click links again.
void HistoryFeature::ToggleMark(int columnId) {
    if (columnId != FolderColumn::Keep && columnId != FolderColumn::Linked) return;
    view_->FocusItemNow();
    auto record = CurrentRecord();
    if (!record) return;
    if (columnId == FolderColumn::Keep)
        record->keep = !record->keep;
    else if (list_.GetVirtualFolder(*record))
        record->virtualFolder.reset();
    else
        return LinkVirtualFolder(false);
    Succeeded(Owner(), history_.Update(*record));
}

// Looks for a folder in three steps: the one in the record, then a common virtual folder marked
// with the same address, and last a new one. `showsExisting` opens a folder that was found for
// editing.
void HistoryFeature::LinkVirtualFolder(bool showsExisting) {
    auto* windows = services_.interfaces.Find<VirtualFolderWindows>();
    auto record = windows ? CurrentRecord() : std::nullopt;
    if (!record) return;
    TMailFolder* folder = list_.GetVirtualFolder(*record);
    // The test of `folder` lets a working link win over the search and the first match win over
    // later ones.
    for (TMailFolder* common : services_.store.Folders(services_.store.Root()).All())
        if (!folder && common->IsVirtual() &&
            AddressMatchKey(common->Get(kCorrespondent)) == AddressMatchKey(record->address))
            folder = common;
    const bool isNew = !folder;
    if (isNew) {
        const auto condition = HistoryCondition(record->address);
        if (!Succeeded(Owner(), StatusOf(condition))) return;
        folder = windows->CreateCommonVirtualFolder(
            Owner(), {.name = record->name.empty() ? record->address : record->name,
                      .condition = condition->GetText(),
                      .folders = services_.settings.Get<"AddressScanFolders">(),
                      .withSubfolders = services_.settings.Get<"AddressScanSubFolders">()});
        if (!folder) return;
        // The mark lets the search above find this folder again after the record has been
        // unlinked, instead of creating a second one.
        folder->Set(kCorrespondent, record->address);
    }
    record->virtualFolder = {folder->GetFolderId(), folder->GetUniqueId()};
    // Cancelling the edit of an existing folder skips the write, so a folder found by its mark
    // does not become linked. A new folder is linked without a further dialog.
    if (isNew || !showsExisting || windows->EditVirtualFolder(Owner(), *folder))
        Succeeded(Owner(), history_.Update(*record));
}

// Clears only the link in the record. The folder and its mark stay, so linking again can reuse it.
void HistoryFeature::Unlink(TProperty&) {
    auto record = CurrentRecord();
    if (!record) return;
    record->virtualFolder.reset();
    Succeeded(Owner(), history_.Update(*record));
}

// Returns false for an empty list as well as for a failed write. The user has been told in both
// cases, so callers simply return.
bool HistoryFeature::Store(QWidget* owner, const std::vector<NameAndAddress>& people) {
    std::vector<TMailHistoryItem> items;
    for (const NameAndAddress& person : people) items.push_back({person.address, person.name});
    if (!items.empty()) return Succeeded(owner, history_.AddCollected(items));
    ShowMessage(owner, Lng(NamedText::AhNoAddress));
    return false;
}

// A single person is selected in the tab if that is visible, which replaces the status text.
// Otherwise the text goes to the status bar of the window the command came from, or to the main
// window's if that one is not a `QMainWindow`.
void HistoryFeature::AddFromMessage(QWidget& window, const std::vector<NameAndAddress>& people) {
    if (!Store(&window, people)) return;
    if (people.size() == 1 && IsOnTab(0)) return view_->SelectAddress(people[0].address);
    std::vector<std::string> addresses;
    for (const NameAndAddress& person : people) addresses.push_back(WithReadableDomains(person.address));
    const QString text = Lng(NamedText::AhAdded, OnOneLine(Join(addresses, ", "), kMostPathBytes));
    if (auto* other = &window == Owner() ? nullptr : qobject_cast<QMainWindow*>(&window))
        other->statusBar()->showMessage(text);
    else
        services_.window.ShowStatus(text);
}

void HistoryFeature::AddToHistory(QWidget* owner, std::string_view addressList) {
    const std::vector<NameAndAddress> people = DistinctAddresses(addressList);
    if (!Store(owner, people) || people.size() > 1) return;
    // Set before the tab is asked for, because its first showing would otherwise open the setup
    // wizard over the new entry.
    hasInvited_ = true;
    tabWanted.Notify();
    // Tested only after the notification, since the view may be created in answer to it.
    if (view_) view_->SelectAddress(people[0].address);
}

void HistoryFeature::EditSettings(QWidget* owner) {
    OpenPreferences(services_.interfaces, PreferencePage::AddressHistory, owner);
}

void HistoryFeature::AddAddresses(TProperty&) {
    if (const auto text = AskForHistoryAddresses(services_, Owner())) AddToHistory(Owner(), *text);
}

void HistoryFeature::WriteTo(const NameAndAddress& person) { context_.WriteTo({RecipientText(person)}); }

void HistoryFeature::Write(TProperty&) {
    if (current_) WriteTo(*current_);
}

void HistoryFeature::AddToBook(TProperty&) {
    if (auto* windows = services_.interfaces.Find<ContactWindows>(); windows && current_)
        windows->AddAddresses(Owner(), nullptr, RecipientText(*current_));
}

void HistoryFeature::Remove(TProperty&) {
    if (current_) RemoveFromHistory(Owner(), history_, current_->address);
}

void HistoryFeature::Purge(TProperty&) {
    // Purging works by the configured limit, so without one the user gets an explanation instead
    // of the question.
    if (!services_.settings.Get<"LimitTrackAddressHistory">())
        return ShowMessage(Owner(), Lng(NamedText::AhNoLimit));
    if (Confirm(Owner(), GetLng(NamedText::AhAskPurge)))
        Succeeded(Owner(), StatusOf(history_.Purge(services_.settings, services_.clock.NowSeconds(),
                                                   services_.prompts)));
}

void HistoryFeature::Empty(TProperty&) {
    if (!list_.Items().empty() && Confirm(Owner(), GetLng(Text::OKToDeleteAllHistory)))
        Succeeded(Owner(), StatusOf(history_.PurgeAll(services_.prompts)));
}

// Writes one line per person, with name and address separated by a tab; without a name the address
// fills both columns. On the visible tab all selected rows are copied, and rows whose record is
// gone are skipped.
void HistoryFeature::Copy(TProperty&) {
    std::string text;
    const auto add = [&](const std::optional<NameAndAddress>& person) {
        if (person)
            text += (person->name.empty() ? person->address : person->name) + "\t" + person->address + "\r\n";
    };
    if (IsOnTab(0))
        for (const TreeNode node : view_->Nodes().GetSelected())
            add(PersonOf(view_->Nodes().GetData(node).Key()));
    else
        add(current_);
    QApplication::clipboard()->setText(ToQt(text));
}

}
