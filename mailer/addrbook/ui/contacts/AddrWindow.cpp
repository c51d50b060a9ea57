#include "addrbook/ui/contacts/AddrWindow.h"

#include <QFileInfo>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QSplitter>
#include <QStatusBar>
#include <QTimer>
#include <map>

#include "addrbook/Transfers.h"
#include "addrbook/formats/VCardWriter.h"
#include "addrbook/ui/contacts/BookDialogs.h"
#include "addrbook/ui/contacts/BookFiles.h"
#include "addrbook/ui/contacts/ContactGrid.h"
#include "addrbook/ui/contacts/ContactPage.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/MassMailer.h"
#include "addrbook/ui/contacts/SearchWindow.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "core/Ascii.h"
#include "core/NameSome.h"
#include "core/OneLine.h"
#include "filters/run/SortingOffices.h"
#include "message/rfc822/AddressList.h"
#include "store/config/Settings.h"
#include "ui/base/Counts.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/QrCodes.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

constexpr NameId kCollection = "AddrWindow"_id;

std::vector<EntryId> IdsOf(const std::vector<Contact>& contacts) {
    std::vector<EntryId> ids;
    for (const Contact& contact : contacts) ids.push_back(contact->id);
    return ids;
}

// Returns the members of a group and its subgroups that are in no other group.
std::vector<Contact> MembersOnlyOf(const BookPtr& book, EntryId root) {
    const auto contents = book->Contents();
    const std::vector<GroupPtr> tree = contents->CollectSubgroups(root);
    std::vector<Contact> members = ContactsOf(book);
    std::erase_if(members, [&](const Contact& contact) {
        const std::vector<GroupPtr> groups = contents->GroupsOf(contact->id);
        return groups.empty() || std::ranges::any_of(groups, [&](const GroupPtr& each) {
                   return std::ranges::find(tree, each) == tree.end();
               });
    });
    return members;
}

}

const Command<TAddrWindow> TAddrWindow::kCommands[] = {
    {"BookClose"_id, &TAddrWindow::CloseBook, &TAddrWindow::CanCloseBook},
    {"BookNew"_id, &TAddrWindow::NewBook},
    {"BookOpen"_id, &TAddrWindow::OpenBook},
    {"BookProperties"_id, &TAddrWindow::EditPlace},
    {"Close"_id, &TAddrWindow::Close},
    {"ContactCopy"_id, &TAddrWindow::CopyOrMove, &TAddrWindow::HasContacts},
    {"ContactDelete"_id, &TAddrWindow::DeleteContacts, &TAddrWindow::HasContacts},
    {"ContactEdit"_id, &TAddrWindow::EditContact, &TAddrWindow::HasContacts},
    {"ContactMove"_id, &TAddrWindow::CopyOrMove, &TAddrWindow::HasContacts},
    {"ContactNew"_id, &TAddrWindow::NewContact, &TAddrWindow::TakesContacts},
    {"ContactUngroup"_id, &TAddrWindow::RemoveFromGroup, &TAddrWindow::HasMembers},
    {"Copy"_id, &TAddrWindow::Copy, &TAddrWindow::HasContacts},
    {"Export"_id, &TAddrWindow::Export, &TAddrWindow::HasContacts},
    {"GroupDelete"_id, &TAddrWindow::DeleteGroup, &TAddrWindow::HasGroup},
    {"GroupEdit"_id, &TAddrWindow::EditPlace, &TAddrWindow::HasGroup},
    {"GroupNew"_id, &TAddrWindow::NewGroup, &TAddrWindow::TakesContacts},
    {"Import"_id, &TAddrWindow::Import, &TAddrWindow::TakesContacts},
    {"MassMailing"_id, &TAddrWindow::MailEach, &TAddrWindow::HasRecipients},
    {"Paste"_id, &TAddrWindow::Paste, &TAddrWindow::TakesContacts},
    {"Print"_id, &TAddrWindow::Print, &TAddrWindow::HasContacts},
    {"QuickSearch"_id, &TAddrWindow::FocusQuickSearch},
    {"Search"_id, &TAddrWindow::Search},
    {"ShowQRContact"_id, &TAddrWindow::ShowQrCode, &TAddrWindow::HasContacts},
    {"WriteTo"_id, &TAddrWindow::Write, &TAddrWindow::HasRecipients},
};

TAddrWindow::TAddrWindow(BookContext& context)
    : context_(context),
      commands_(context.services.controller.Manager().CreateInstance(kCollection)),
      runner_(new CommandRunner<TAddrWindow>(*this, *commands_, kCommands)),
      tree_(new BookTree),
      grid_(new TAddressBookGrid),
      page_(new ContactPage),
      search_(Named<QLineEdit>("eSearch", this)),
      count_(Named<QLabel>("lCount")) {
    setObjectName("AddrWindow");
    setWindowTitle(Lng(Text::AddressBookColumn));
    BuildControls();
    AllowDrops();
    context.services.controller.ApplyLayoutCollection(kCollection, this, {commands_.get()});
    resize(1000, 660);
    LoadFormSizes(*this, kSection, [this](FormIntegers& stored) {
        grid_->LoadLayout(stored);
        across_->setSizes({stored.Read("Books", 230), stored.Read("Contacts", 770)});
        down_->setSizes({stored.Read("Grid", 350), stored.Read("Page", 220)});
    });
    grid_->onEdited = std::bind_front(&BookContext::RenewRecentRecipients, &context);
    watcher_ = context.changed.Watch([this] { RefreshView(); });
    RefreshView();
    grid_->setFocus();
}

TAddrWindow::~TAddrWindow() {
    hide();
    for (QObject* view : std::initializer_list<QObject*>{tree_, grid_}) view->disconnect(this);
    context_.services.controller.ReleaseLayoutCollection(kCollection, this);
}

void TAddrWindow::hideEvent(QHideEvent*) {
    SaveFormSizes(*this, kSection, [this](FormIntegers& stored) {
        grid_->SaveLayout(stored);
        stored.Write("Books", across_->sizes()[0]);
        stored.Write("Contacts", across_->sizes()[1]);
        stored.Write("Grid", down_->sizes()[0]);
        stored.Write("Page", down_->sizes()[1]);
    });
}

void TAddrWindow::BuildControls() {
    setCentralWidget(across_ = new QSplitter);
    across_->addWidget(tree_);
    across_->addWidget(down_ = new QSplitter(Qt::Vertical));
    across_->setStretchFactor(1, 1);
    across_->setChildrenCollapsible(false);
    down_->addWidget(grid_);
    down_->addWidget(page_);
    down_->setStretchFactor(0, 1);
    statusBar()->addWidget(count_);
    search_->setPlaceholderText(Lng(AbQuickSearch));
    search_->setAccessibleName(search_->placeholderText());
    search_->setClearButtonEnabled(true);
    search_->setMaximumWidth(260);
    search_->installEventFilter(this);

    connect(search_, &QLineEdit::textChanged, this, [this](const QString& text) {
        // A click on a contact first ends what an input method is composing. The contact must stay there.
        if (grid_->IsRowPressed()) return;
        grid_->Filter(text);
        ShowSelection();
    });
    connect(tree_, &TXTreeView::SelectionChanged, this, &TAddrWindow::ShowPlace);
    connect(tree_, &TXTreeView::ItemActivated, this, [this] {
        commands_->FindProperty(CurrentGroup() ? "GroupEdit"_id : "BookProperties"_id)->Fire();
    });
    connect(grid_, &TXTreeView::SelectionChanged, this, [this] { runner_->UpdateEnabled(); });
    connect(grid_, &TXTreeView::FocusedItemChanged, this, &TAddrWindow::ShowSelection);
    connect(grid_, &TXTreeView::ItemActivated, this,
            [this] { commands_->FindProperty("ContactEdit"_id)->Fire(); });
}

// Contacts that are dropped on a group of their own book join it.
void TAddrWindow::AllowDrops() {
    grid_->SetDragAllowed(true);
    tree_->acceptDrop = [this](const TreeDrop& drop) {
        const BookPlace target = tree_->PlaceOf(tree_->Nodes().GetData(drop.node));
        if (drop.source != grid_ || !target.book || target == shown_ ||
            !target.book->Contents()->properties.HoldsContacts())
            return Qt::IgnoreAction;
        return target.book != shown_.book ? drop.proposed
               : target.group != kNoEntry ? Qt::CopyAction
                                          : Qt::IgnoreAction;
    };
    tree_->drop = [this](const TreeDrop& drop, Qt::DropAction action) {
        QTimer::singleShot(
            0, this,
            std::bind_front(&TAddrWindow::Transfer, this, grid_->GetSelected(),
                            tree_->PlaceOf(tree_->Nodes().GetData(drop.node)), action == Qt::MoveAction));
    };
}

bool TAddrWindow::eventFilter(QObject* watched, QEvent* event) {
    const int key =
        watched == search_ && event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_Down && key != Qt::Key_Return && key != Qt::Key_Escape) return false;
    if (key == Qt::Key_Escape) search_->clear();
    grid_->setFocus();
    return true;
}

void TAddrWindow::RefreshView() {
    std::vector<BookPtr> books = context_.books.Books();
    std::ranges::stable_partition(
        books, [](const BookPtr& book) { return book->Contents()->properties.HoldsContacts(); });
    tree_->FillBookTree(books);
    ShowPlace();
}

void TAddrWindow::ShowPlace() {
    const BookPlace place = tree_->Current();
    if (!place.book || (place == shown_ && place.book->Contents() == shownContents_)) return;
    if (std::exchange(shown_, place) != place) grid_->Nodes().Clear();
    shownContents_ = place.book->Contents();
    context_.SetCurrentBook(place.book);
    grid_->emptyText = shownContents_->properties.directory.inUse ? AbSearchDirectoryHint : AbNoContacts;
    grid_->SetEntries(ContactsOf(place.book, place.group));
    ShowSelection();
}

void TAddrWindow::ShowSelection() {
    page_->ShowContact(grid_->CurrentEntry());
    count_->setText(Lng(AbContactCount, CountText(grid_->Nodes().RowCount())));
    runner_->UpdateEnabled();
}

GroupPtr TAddrWindow::CurrentGroup() const {
    return shownContents_ ? shownContents_->FindGroup(shown_.group) : nullptr;
}
bool TAddrWindow::HasContacts(NameId) const { return grid_->Nodes().SelectedCount() > 0; }
bool TAddrWindow::HasRecipients(NameId command) const {
    return HasGroup(command) || !RecipientsOf(grid_->GetSelected()).empty();
}
bool TAddrWindow::TakesContacts(NameId) const {
    return shownContents_ && shownContents_->properties.HoldsContacts();
}
bool TAddrWindow::CanCloseBook(NameId) const { return shown_.book != context_.books.DefaultBook(); }

void TAddrWindow::NewBook(TProperty&) {
    const BookPtr book = EditBook(context_, this, nullptr);
    RefreshView();
    if (book) tree_->Select({book});
}

void TAddrWindow::OpenBook(TProperty&) {
    Settings& settings = context_.services.settings;
    const std::string folder = settings.Get<"Last address book path">();
    TOpenDialog dialog;
    dialog.filter = Lng(AbBookFilter);
    dialog.initialDir = ToQt(folder.empty() ? context_.services.dataFolder.string() : folder);
    if (!dialog.Execute(this)) return;
    settings.Set<"Last address book path">(QFileInfo(dialog.fileName).path().toStdString());
    const auto book = context_.books.OpenBook(dialog.fileName.toStdString());
    if (!Succeeded(this, StatusOf(book))) return;
    RefreshView();
    tree_->Select({*book});
}

void TAddrWindow::CloseBook(TProperty&) {
    const BookPtr book = shown_.book;
    std::string question = FormatText(AbAskCloseBook, OnOneLine(book->Name()),
                                      OnOneLine(book->FileName().string(), kMostPathBytes));
    if (auto* offices = context_.services.interfaces.Find<filters::SortingOffices>())
        if (const auto rules = offices->FindRulesFor(*book); !rules.empty())
            question += "\n\n" + FormatText(AbBookUsedByRules, NameSome(rules));
    if (Confirm(this, question)) Succeeded(this, context_.books.CloseBook(book));
}

void TAddrWindow::EditPlace(TProperty& command) {
    const BookPtr book = shown_.book;
    if (const GroupPtr group = CurrentGroup(); group && command.Id() == "GroupEdit"_id)
        EditGroup(context_, this, book, *group);
    else
        EditBook(context_, this, book);
}

void TAddrWindow::NewGroup(TProperty&) {
    const BookPtr book = shown_.book;
    const GroupPtr group = EditGroup(context_, this, book, {});
    RefreshView();
    if (group) tree_->Select({book, group->id});
}

void TAddrWindow::DeleteGroup(TProperty&) {
    const BookPlace place = shown_;
    const GroupPtr group = CurrentGroup();
    if (!group) return;
    const std::vector<Contact> members = MembersOnlyOf(place.book, place.group);
    const auto choice = AskWithChoices(
        this,
        {.name = "DeleteGroupQuestion",
         .caption = windowTitle(),
         .text = Lng(shownContents_->HasSubgroups(place.group) ? AbAskDeleteGroupTree : AbAskDeleteGroup,
                     OnOneLine(group->DisplayName())),
         .choices = {Lng(AbKeepMembers), Lng(AbDiscardMembers, CountText(std::ssize(members)))}});
    if (!choice || (*choice == 1 && !members.empty() && !context_.Discard(this, members))) return;
    Succeeded(this, place.book->Edit([&](BookEdit& edit) {
        edit.DeleteGroupTree(place.group, false);
        return Status();
    }));
}

void TAddrWindow::ShowEditor(TAddressEditor* editor) {
    std::erase(editors_, nullptr);
    editors_.emplace_back(editor);
    connect(editor, &QDialog::accepted, this, [this, editor] {
        RefreshView();
        if (const Contact contact = editor->Stored()) grid_->SelectEntry(contact.book, contact->id);
    });
    context_.Show(editor);
}

void TAddrWindow::NewContact(TProperty&) {
    auto* editor = new TAddressEditor(context_, nullptr);
    editor->LoadNew({}, {}, shown_.book, CurrentGroup() ? CurrentGroup()->Handle() : "");
    ShowEditor(editor);
}

void TAddrWindow::EditContact(TProperty&) {
    const Contact contact = grid_->CurrentEntry();
    if (!contact) return;
    for (TAddressEditor* open : editors_)
        if (const Contact edited = open ? open->Stored() : Contact();
            edited && edited.book == contact.book && edited->id == contact->id && open->isVisible())
            return open->activateWindow();
    auto* editor = new TAddressEditor(context_, nullptr);
    editor->LoadEntry(*contact.item, contact.book);
    ShowEditor(editor);
}

void TAddrWindow::Transfer(const std::vector<Contact>& contacts, const BookPlace& target, bool moves) {
    const BookPlace source = shown_;
    if (!target.book || target == source) return;
    Succeeded(this, RunWithProgress(this, moves ? AbMoveTo : AbCopyTo, [&](const WorkControl&) {
                  const Status done =
                      (moves ? MoveContacts : CopyContacts)(contacts, *target.book, target.group);
                  if (!done || !moves || target.book != source.book) return done;
                  return source.book->Edit([&](BookEdit& edit) {
                      edit.RemoveMembers(source.group, IdsOf(contacts));
                      return Status();
                  });
              }));
}

void TAddrWindow::CopyOrMove(TProperty& command) {
    const bool moves = command.Id() == "ContactMove"_id;
    const std::vector<Contact> contacts = grid_->GetSelected();
    Transfer(contacts, AskForPlace(context_, this, moves ? AbMoveTo : AbCopyTo, true), moves);
}

void TAddrWindow::Copy(TProperty&) { CopyToClipboard(this, grid_->GetSelected()); }

void TAddrWindow::Paste(TProperty&) { PasteFromClipboard(this, BookPtr(shown_.book), shown_.group); }

void TAddrWindow::RemoveFromGroup(TProperty&) {
    Succeeded(this, shown_.book->Edit([&](BookEdit& edit) {
        edit.RemoveMembers(shown_.group, IdsOf(grid_->GetSelected()));
        return Status();
    }));
}

void TAddrWindow::DeleteContacts(TProperty&) {
    const std::vector<Contact> contacts = grid_->GetSelected();
    if (contacts.empty()) return;
    const std::string which = contacts.size() == 1
                                  ? WholeOnOneLine(contacts[0]->GetQuotedNameAndAddress())
                                  : FormatText(AbManyContacts, CountText(std::ssize(contacts)).toStdString());
    if (Confirm(this,
                FormatText(shownContents_->properties.IsDeletedItems() ? AbAskDeleteForGood : AbAskDiscard,
                           which)))
        context_.Discard(this, contacts);
}

bool TAddrWindow::MeansGroup() const {
    return CurrentGroup() && (focusWidget() == tree_ || grid_->Nodes().SelectedCount() == 0);
}

void TAddrWindow::Write(TProperty&) {
    const bool toGroup = MeansGroup();
    context_.WriteTo(toGroup ? std::vector{context_.RecipientOf({shown_.book, CurrentGroup()})}
                             : RecipientsOf(grid_->GetSelected()),
                     toGroup);
}

void TAddrWindow::MailEach(TProperty&) {
    constexpr std::size_t kMaxNames = 10;
    const std::vector<Contact> contacts =
        MeansGroup() ? ContactsOf(shown_.book, shown_.group) : grid_->GetSelected();
    std::vector<std::string> withoutAddress;
    std::map<std::string, std::string> names; // of the first contact with each address
    for (const Contact& contact : contacts) {
        const std::string& name = contact->DisplayName();
        bool getsMessage = false;
        for (const std::string& person : PersonsIn(context_.books, nullptr, RecipientsOf({contact}))) {
            const auto [first, isNew] = names.emplace(AddressMatchKey(ExtractAddress(person)), name);
            // Many books have the same person twice.
            getsMessage |= isNew || name.empty() || MatchKey(first->second) == MatchKey(name);
        }
        if (!getsMessage && withoutAddress.size() <= kMaxNames)
            withoutAddress.push_back(withoutAddress.size() == kMaxNames ? "..."
                                     : name.empty()                     ? contact->GetDefaultAddress()
                                                                        : name);
    }
    TMassMailer(context_, this, RecipientsOf(contacts), std::move(withoutAddress)).Run();
}

void TAddrWindow::Import(TProperty& format) {
    ChooseAndImport(context_, this, ContactFormat(format.GetInt()), BookPtr(shown_.book), shown_.group);
}

void TAddrWindow::Export(TProperty& format) {
    const BookPlace place = shown_;
    const std::vector<Contact> selected = grid_->GetSelected(), all = ContactsOf(place.book, place.group);
    const std::vector<Group> groups =
        CurrentGroup() ? std::vector{Group{place.book, CurrentGroup()}} : GroupsOf(place.book);
    const auto choice =
        selected.size() == all.size()
            ? 0
            : AskWithChoices(this, {.name = "ExportQuestion",
                                    .caption = windowTitle(),
                                    .text = Lng(AbAskExport),
                                    .choices = {Lng(AbExportAll, CountText(std::ssize(all))),
                                                Lng(AbExportSelected, CountText(std::ssize(selected)))},
                                    .isHarmless = true});
    if (choice)
        ChooseAndExport(context_, this, ContactFormat(format.GetInt()), *choice == 0 ? all : selected,
                        *choice == 0 ? groups : std::vector<Group>());
}

void TAddrWindow::Print(TProperty&) {
    grid_->FocusItemNow();
    page_->PrintPage();
}

void TAddrWindow::ShowQrCode(TProperty&) {
    auto* codes = context_.services.interfaces.Find<QrCodes>();
    const std::vector<Contact> selected = grid_->GetSelected();
    if (!codes || selected.empty()) return;
    const Contact& contact = selected.front();
    VCardWriter writer(VCardWriter::kQrCodeLimit);
    writer.Write(*contact.item);
    std::vector<std::string> phones{contact.GetField(Field::HomePhone), contact.GetField(Field::Mobile)};
    std::erase(phones, "");
    codes->ShowContact({.vCard = writer.Take(),
                        .firstName = contact.GetField(Field::FirstName),
                        .lastName = contact.GetField(Field::LastName),
                        .phone = Join(phones, ", "),
                        .email = contact->GetDefaultAddress(),
                        .organisation = contact.GetField(Field::Company),
                        .url = contact.GetField(Field::HomePage)});
}

void TAddrWindow::Search(TProperty&) { context_.Show(new TABSearchWindow(context_, this, shown_.book)); }

void TAddrWindow::FocusQuickSearch(TProperty&) {
    search_->setFocus();
    search_->selectAll();
}

}
