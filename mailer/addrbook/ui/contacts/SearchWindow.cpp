#include "addrbook/ui/contacts/SearchWindow.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTabWidget>
#include <algorithm>

#include "addrbook/Directory.h"
#include "addrbook/Import.h"
#include "addrbook/ui/contacts/BookTree.h"
#include "addrbook/ui/contacts/ContactGrid.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/FilterGrid.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "core/Ascii.h"
#include "crypto/MasterKey.h"
#include "store/config/Settings.h"
#include "ui/base/Counts.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;
using Place = ContactCondition::Place;

constexpr std::string_view kSection = "\\AddressSearch";

constexpr struct {
    const char* name;
    TextId caption;
    Place place;
    Property<std::string> setting;
} kSimpleFields[] = {{"eName", Text::NameCaption, Place::Name, kSetting<"LDAP Search/Name">},
                     {"eMail", Text::EMail, Place::Email, kSetting<"LDAP Search/E-mail">},
                     {"eOrg", Text::Organisation, Place::Organization, kSetting<"LDAP Search/Org">},
                     {"eAddress", Text::Address, Place::Street, kSetting<"LDAP Search/Address">},
                     {"ePhones", Text::Phone, Place::Phone, kSetting<"LDAP Search/Phones">}};

QStringList TextsOf(std::initializer_list<TextId> ids) {
    QStringList texts;
    for (const TextId id : ids) texts += Lng(id);
    return texts;
}

}

Result<FoundInDirectory> LookUpInDirectory(BookContext& context, QWidget* owner, const TAddressBook& book,
                                           const ContactSearch& search) {
    const NetworkAccess* network = context.services.interfaces.Find<NetworkAccess>();
    const DirectorySettings directory = book.Contents()->properties.directory;
    FoundInDirectory found;
    const Status done = RunWithProgress(owner, AbSearchCaption, [&](const WorkControl& control) -> Status {
        control.showStatus(FormatText(AbAskingDirectory, directory.host));
        auto hits = SearchDirectory(directory, search, network ? *network : NetworkAccess(), control.stop);
        if (!hits) return hits.error();
        found.hasMore = hits->hasMore;
        for (TAddressItem& contact : hits->contacts) {
            contact.id = static_cast<EntryId>(found.contacts.size());
            found.contacts.push_back({nullptr, std::make_shared<StoredContact>(std::move(contact))});
        }
        return {};
    });
    if (done) return found;
    const Error& error = done.error();
    if (error.kind == ErrorKind::Cancelled) return error;
    return Error(error.kind, FormatText(AbDirectoryFailed, directory.host, error.text), error.detail);
}

TABSearchWindow::TABSearchWindow(BookContext& context, QWidget* owner, const BookPtr& book)
    : QDialog(owner),
      context_(context),
      books_(context.books.Books()),
      where_(MakeCombo("cbBook", {AbAllBooks})),
      pages_(Named<QTabWidget>("Book")),
      grid_(new TAddressBookGrid),
      status_(MakeNote("lStatus", {})) {
    setObjectName("ABSearchWindow");
    setWindowTitle(Lng(AbSearchCaption));
    FillBookCombo(*where_, books_, book && book->Contents()->properties.directory.inUse ? book : nullptr);
    pages_->addTab(MakeSimplePage(), Lng(AbSimplePage));
    pages_->addTab(MakeAdvancedPage(), Lng(AbAdvancedPage));
    QPushButton* search = MakeButton("bSearch", AbSearchButton, [this] { Search(); });

    auto* column = new QVBoxLayout(this);
    auto* form = new QFormLayout;
    auto* line = new QHBoxLayout;
    column->addWidget(pages_);
    column->addLayout(form);
    AddRow(*form, AbLookIn, where_, search);
    column->addWidget(grid_, 1);
    column->addLayout(line);
    line->addWidget(status_, 1);
    line->addWidget(write_ = MakeButton("bWrite", AbWriteButton,
                                        [this] { context_.WriteTo(RecipientsOf(grid_->GetSelected())); }));
    line->addWidget(open_ = MakeButton("bOpen", AbOpenButton, [this] { Open(); }));
    line->addWidget(add_ = MakeButton("bAdd", AbAddToBook, [this] { AddToBook(); }));
    line->addWidget(MakeButton("bClose", Text::Close, [this] { reject(); }));
    search->setDefault(true);
    simple_[0]->setFocus();

    connect(grid_, &TXTreeView::SelectionChanged, this, &TABSearchWindow::UpdateButtons);
    connect(grid_, &TXTreeView::ItemActivated, this, &TABSearchWindow::Open);
    connect(this, &QDialog::finished, this, [this] {
        SaveFormSizes(*this, kSection, [this](FormIntegers& stored) { grid_->SaveLayout(stored); });
    });
    grid_->emptyText = AbSearchHint;
    grid_->onEdited = std::bind_front(&BookContext::RenewRecentRecipients, &context);
    ShowHits();
    watcher_ = context.changed.Watch([this] { ShowHits(); });
    resize(780, 600);
    LoadFormSizes(*this, kSection, [this](FormIntegers& stored) { grid_->LoadLayout(stored); });
    UpdateButtons();
}

// The last search is sealed, because the settings file is plain. Older versions did not seal it.
std::string TABSearchWindow::Unseal(const std::string& stored) const {
    return crypto::SecretBox::IsSealed(stored) ? context_.services.secrets.Open(stored).ValueOr({}) : stored;
}

QWidget* TABSearchWindow::MakeSimplePage() {
    const TDataContainer settings = context_.services.settings.Copy();
    auto* page = Named<QWidget>("tsSimple");
    auto* form = new QFormLayout(page);
    for (std::size_t i = 0; const auto& field : kSimpleFields)
        form->addRow(Lng(field.caption),
                     simple_[i++] = Named<QLineEdit>(field.name, ToQt(Unseal(settings.Get(field.setting)))));
    form->addRow(simpleAny_ = Named<QCheckBox>("cbSimpleAny", Lng(AbMatchAny)));
    simpleAny_->setChecked(settings.Get(kSetting<"LDAP Search/Simple Any">));
    return page;
}

QWidget* TABSearchWindow::MakeAdvancedPage() {
    using namespace Text;
    const Settings& settings = context_.services.settings;
    advanced_ = new TFilterGrid(
        {{Lng(MatchOf), Lng(Location), Lng(Presence)},
         {TextsOf({NameCaption, EMail, Phone, Fax, Pager, Organisation, OrganisationalUnit, City, State,
                   Country}),
          TextsOf({Present, NotPresent, Equals, NotEquals, BeginsWith, EndsWith, SoundsLike})}});
    const std::string stored = Unseal(settings.Get<"LDAP Search/Advanced">());
    const std::vector<std::string_view> rows = SplitLines(stored);
    advanced_->LoadRows({rows.begin(), rows.end()});
    auto* page = Named<QWidget>("tsAdvanced");
    auto* column = new QVBoxLayout(page);
    column->addWidget(advanced_, 1);
    column->addWidget(advancedAny_ = Named<QCheckBox>("cbAdvancedAny", Lng(AbMatchAny)));
    advancedAny_->setChecked(settings.Get<"LDAP Search/Advanced Any">());
    return page;
}

void TABSearchWindow::SaveConditions() {
    const auto seal = [this](const std::string& text) {
        return text.empty() ? text : context_.services.secrets.Seal(text);
    };
    TDataContainer settings = context_.services.settings.Copy();
    for (std::size_t i = 0; const auto& field : kSimpleFields)
        settings.Set(field.setting, seal(simple_[i++]->text().toStdString()));
    settings.Set(kSetting<"LDAP Search/Simple Any">, simpleAny_->isChecked());
    settings.Set(kSetting<"LDAP Search/Advanced Any">, advancedAny_->isChecked());
    settings.Set(kSetting<"LDAP Search/Advanced">, seal(Join(advanced_->GetRows(), "\n")));
    context_.services.settings.Apply(settings);
}

ContactSearch TABSearchWindow::Conditions() const {
    const bool isSimple = pages_->currentIndex() == 0;
    ContactSearch search{.matchAny = (isSimple ? simpleAny_ : advancedAny_)->isChecked()};
    if (isSimple)
        for (std::size_t i = 0; const auto& field : kSimpleFields)
            search.conditions.push_back({.place = field.place, .text = simple_[i++]->text().toStdString()});
    else
        for (const std::string& row : advanced_->GetRows())
            search.conditions.push_back(
                {Place(row[0] - '0'), ContactCondition::Test(row[1] - '0'), row.substr(2)});
    std::erase_if(search.conditions, [](const ContactCondition& each) { return Trim(each.text).empty(); });
    return search;
}

void TABSearchWindow::Search() {
    SaveConditions();
    const ContactSearch search = Conditions();
    const BookPtr chosen = where_->currentIndex() > 0 ? books_[where_->currentIndex() - 1] : nullptr;
    bool hasMore = false;
    hits_.clear();
    status_->clear();
    grid_->emptyText = AbSearchHint;
    ShowHits();
    if (chosen && chosen->Contents()->properties.directory.inUse) {
        auto found = LookUpInDirectory(context_, this, *chosen, search);
        if (!Succeeded(this, StatusOf(found))) return;
        hits_ = std::move(found->contacts);
        hasMore = found->hasMore;
    } else {
        for (const BookPtr& book : chosen ? std::vector{chosen} : context_.OrdinaryBooks())
            for (Contact& contact : ContactsOf(book))
                if (search.Matches(*contact.item)) hits_.push_back(std::move(contact));
    }
    grid_->emptyText = AbNoMatches;
    ShowHits();
    status_->setText(Lng(hasMore ? AbFoundSome : AbFound, CountText(std::ssize(hits_))));
}

// Hits in books are looked up again by their ids.
void TABSearchWindow::ShowHits() {
    for (Contact& hit : hits_)
        if (hit.book) hit.item = hit.book->Contents()->FindItem(hit->id);
    std::erase_if(hits_, [](const Contact& hit) { return !hit; });
    grid_->SetEntries(hits_);
    UpdateButtons();
}

void TABSearchWindow::UpdateButtons() {
    const Contact current = grid_->CurrentEntry();
    write_->setEnabled(!RecipientsOf(grid_->GetSelected()).empty());
    open_->setEnabled(bool(current));
    add_->setEnabled(current && !current.book);
}

void TABSearchWindow::Open() {
    const Contact current = grid_->CurrentEntry();
    if (!current) return;
    TAddressItem contact = *current.item;
    if (!current.book) contact.id = kNoEntry;
    auto* editor = new TAddressEditor(context_, nullptr);
    editor->LoadEntry(std::move(contact), current.book ? current.book : context_.CurrentBook());
    context_.Show(editor);
}

void TABSearchWindow::AddToBook() {
    std::vector<TAddressItem> contacts;
    for (const Contact& hit : grid_->GetSelected()) contacts.push_back(*hit.item);
    const BookPtr book = AskForPlace(context_, this, AbAddToBook, false).book;
    if (!book) return;
    const auto report = ImportContacts(std::move(contacts), *book);
    if (Succeeded(this, StatusOf(report))) status_->setText(ToQt(report->ToText()));
}

}
