#include "addrbook/ui/contacts/AddressSelector.h"

#include <QApplication>
#include <QComboBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <set>

#include "addrbook/ui/contacts/SearchWindow.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "core/Ascii.h"
#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"
#include "store/accounts/Account.h"
#include "store/config/Settings.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

constexpr int kName = 1, kAddress = 2, kBook = 3;
constexpr std::string_view kSection = "\\AddressSelector";

}

std::string TAddressSelector::Row::Cell(int column) const {
    if (column == kName) return group ? group->DisplayName() : contact->DisplayName();
    if (column == kAddress) return group ? group->GetNameAndAddress() : contact->GetAddress(address);
    const BookPtr& book = group ? group.book : contact.book;
    return book ? book->Name() : "";
}

class TAddressSelector::RowColumns final : public TXTVColumns {
public:
    explicit RowColumns(const std::vector<Row>& rows) : rows_(rows) {}

    QString GetText(TreeNode, NodeData data, int columnId) const override {
        return ToQt(rows_[data.Key() - 1].Cell(columnId)).simplified();
    }
    void GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const override {
        const Row& row = rows_[data.Key() - 1];
        if (columnId == kName)
            look.glyph = Glyph(row.group ? "AddrBookGroup" : GlyphNameOf(*row.contact.item), GlyphTone::Grey);
    }

private:
    const std::vector<Row>& rows_;
};

TAddressSelector::TAddressSelector(BookContext& context, QWidget* owner, const TUser* account,
                                   std::span<const std::string> lists, std::size_t current)
    : OkCancelDialog(owner, "AddressSelector", Lng(AbPickerCaption)),
      context_(context),
      books_(context.OrdinaryBooks()),
      current_(current < lists.size() ? current : 0),
      search_(Named<QLineEdit>("eSearch")),
      book_(MakeCombo("cbBook", {AbAllBooks})),
      view_(Named<TXTreeView>("xtAddresses")) {
    const Settings& settings = context.services.settings;
    const bool hasOwnBook = account && !account->Get(AccountProperty::AddressBookId).empty();
    FillBookCombo(*book_, books_,
                  hasOwnBook ? context.BookFor(account)
                             : context.books.FindBook(settings.Get<"Address selector/Book">()));
    auto* form = new QFormLayout;
    Content().addLayout(form);
    form->addRow(Lng(AbLookIn), book_);
    AddRow(*form, AbFindLabel, search_,
           lookUp_ = MakeButton("bLookUp", AbAskDirectory, [this] { LookUp(); }));
    Content().addWidget(view_, 1);
    AddListRows(lists);

    view_->setAccessibleName(Lng(Text::Addresses));
    view_->SetColumns(std::make_unique<RowColumns>(rows_));
    view_->SetOptions(xtoMultiSelect | xtoQuickSearch | xtoHeaderHotTrack | xtoHeaderClickSort);
    view_->SetShowHeader(true);
    view_->SetShowSelectionAsFocused(true);
    TXTVColumns& columns = view_->Columns();
    columns.AddColumn(kName, 200, Lng(Text::ContactNameColumn));
    columns.AddColumn(kAddress, 220, Lng(Text::EMailAddress));
    columns.AddColumn(kBook, 170, Lng(Text::AddressBookColumn));
    columns.SetStretchedColumn(kAddress, kName);
    const int sorted = std::clamp(settings.Get<"Address selector/Sorting">(), 0, kBook - 1) + 1;
    columns.SetSortOrderQuiet({settings.Get<"Address selector/SortReverse">() ? -sorted : sorted});
    columns.onSortChanged = [this](const std::vector<int>&) { Sort(); };
    Fill();

    connect(book_, &QComboBox::currentIndexChanged, this, [this] {
        hasLookedUp_ = false;
        Fill();
    });
    connect(search_, &QLineEdit::textChanged, this, [this] {
        hasLookedUp_ = false;
        // A click on a contact first ends what an input method is composing. The contact must stay there.
        if (!view_->IsRowPressed()) Filter();
    });
    connect(view_, &TXTreeView::SelectionChanged, this, [this] { hasChoice_ = true; });
    connect(view_, &TXTreeView::ItemActivated, this,
            [this] { lists_.empty() ? accept() : AddSelected(current_); });
    canAccept = [this] {
        if (hasChoice_ && !lists_.empty()) AddSelected(current_);
        return true;
    };
    search_->setClearButtonEnabled(true);
    search_->installEventFilter(this);
    search_->setFocus();
    resize(700, 540);
    LoadFormSizes(*this, kSection);
}

void TAddressSelector::AddListRows(std::span<const std::string> lists) {
    constexpr struct {
        const char *button, *field;
        TextId caption;
    } kLists[] = {{"bTo", "eTo", AbToButton}, {"bCC", "eCC", AbCcButton}, {"bBCC", "eBCC", AbBccButton}};
    auto* grid = new QGridLayout;
    Content().addLayout(grid);
    for (std::size_t i = 0; i < lists.size() && i < std::size(kLists); ++i) {
        QPushButton* button =
            MakeButton(kLists[i].button, lists.size() == 1 ? AbAddButton : kLists[i].caption,
                       [this, i] { AddSelected(i); });
        QLineEdit* field = lists_.emplace_back(Named<QLineEdit>(kLists[i].field));
        field->setMaxLength(INT_MAX);
        field->setText(ToQt(lists[i]));
        field->setAccessibleName(button->text().remove(u'&'));
        grid->addWidget(button, static_cast<int>(i), 0);
        grid->addWidget(field, static_cast<int>(i), 1);
    }
}

BookPtr TAddressSelector::ChosenBook() const {
    return book_->currentIndex() > 0 ? books_[book_->currentIndex() - 1] : nullptr;
}

void TAddressSelector::Fill(const std::vector<Contact>& fromDirectory) {
    const BookPtr chosen = ChosenBook();
    const auto add = [this](const Contact& contact) {
        const int count = lists_.empty() ? 1 : static_cast<int>(contact->Addresses().size());
        for (int i = 0; i < count; ++i)
            rows_.push_back({contact, (contact->GetDefaultIndex() + i) % contact->GetAddressCount()});
    };
    view_->Nodes().Clear();
    rows_.clear();
    for (const BookPtr& book : chosen ? std::vector{chosen} : books_) {
        for (const Group& group : GroupsOf(book)) rows_.push_back({.group = group});
        std::ranges::for_each(ContactsOf(book), add);
    }
    std::ranges::for_each(fromDirectory, add);
    lookUp_->setVisible(chosen && chosen->Contents()->properties.directory.inUse && !lists_.empty());
    Sort();
}

void TAddressSelector::Sort() {
    const int key = view_->Columns().PrimarySortKey();
    std::vector<std::pair<std::string, Row>> keyed;
    view_->Nodes().Clear();
    for (Row& row : std::exchange(rows_, {}))
        keyed.emplace_back(SortKey(row.Cell(std::abs(key))), std::move(row));
    std::ranges::stable_sort(keyed, [key](const auto& a, const auto& b) {
        if (bool(a.second.group) != bool(b.second.group)) return bool(a.second.group);
        return key > 0 ? a.first < b.first : b.first < a.first;
    });
    for (auto& [sortKey, row] : keyed) rows_.push_back(std::move(row));
    Filter();
}

// A name finds all addresses of a contact, but an address only itself: Enter takes the first row, and a
// letter to somebody's home must not go to the office.
bool TAddressSelector::Matches(const Row& row, const std::string& key) const {
    if (row.group) return FoldForSearch(row.Cell(kName) + "\n" + row.group->Handle()).find(key) != key.npos;
    const StoredContact& contact = *row.contact.item;
    const std::size_t found = contact.searchText.find(key); // The names come first.
    if (found == key.npos || found < contact.namesSize || lists_.empty()) return found != key.npos;
    return FoldForSearch(row.Cell(kAddress)).find(key) != key.npos;
}

void TAddressSelector::Filter() {
    const std::string key = FoldForSearch(Trim(search_->text().toStdString()));
    std::vector<NodeData> shown;
    for (std::uint64_t number = 0; const Row& row : rows_) {
        ++number;
        if (Matches(row, key)) shown.emplace_back(number);
    }
    view_->SetEmptyState(Glyph("view_pim_contacts", GlyphTone::Grey),
                         Lng(!rows_.empty() || hasLookedUp_ ? AbNoMatches
                             : lookUp_->isHidden()          ? AbNoContacts
                                                            : AbPickerDirectoryHint));
    view_->Nodes().AssignChildren(kNoNode, shown);
    view_->Nodes().SelectRow(key.empty() || shown.empty() ? -1 : 0, TXTVNodes::Select::SelectAndFocus);
    view_->ScrollToRow(0);
    hasChoice_ = !key.empty();
}

void TAddressSelector::LookUp() {
    const auto found = LookUpInDirectory(context_, this, *ChosenBook(),
                                         ContactSearch::ForText(search_->text().toStdString()));
    if (!Succeeded(this, StatusOf(found))) return;
    hasLookedUp_ = true;
    Fill(found->contacts);
    view_->setFocus();
    if (found->hasMore) ShowMessage(this, Lng(AbFoundSome, CountText(std::ssize(found->contacts))));
}

std::vector<const TAddressSelector::Row*> TAddressSelector::Selected() const {
    std::vector<const Row*> rows;
    for (const TreeNode node : view_->Nodes().GetSelected())
        rows.push_back(&rows_[view_->Nodes().GetData(node).Key() - 1]);
    return rows;
}

void TAddressSelector::AddSelected(std::size_t list) {
    std::vector<std::string> entries = SplitAddressList(ListText(list));
    std::set<std::string> known(entries.begin(), entries.end());
    for (const Row* row : Selected()) {
        std::string text = row->group ? context_.RecipientOf(row->group)
                                      : row->contact->GetQuotedNameAndAddress(row->address);
        if (known.insert(text).second) entries.push_back(std::move(text));
    }
    lists_[list]->setText(ToQt(Join(entries, ", ")));
    search_->selectAll();
    hasChoice_ = false;
}

std::string TAddressSelector::ListText(std::size_t index) const {
    return lists_.at(index)->text().trimmed().toStdString();
}

std::vector<std::string> TAddressSelector::SelectedLinks() const {
    std::vector<std::string> links;
    for (const Row* row : Selected())
        links.push_back(row->group ? row->group.GetEntryUrl() : row->contact.GetEntryUrl());
    return links;
}

// The list follows the arrow keys while the user types. Enter adds the choice, and then confirms the dialog.
bool TAddressSelector::eventFilter(QObject* watched, QEvent* event) {
    if (watched != search_ || event->type() != QEvent::KeyPress)
        return OkCancelDialog::eventFilter(watched, event);
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_PageUp || key == Qt::Key_PageDown) {
        QApplication::sendEvent(view_, event);
        return true;
    }
    if ((key != Qt::Key_Return && key != Qt::Key_Enter) || !hasChoice_ || lists_.empty()) return false;
    if (lookUp_->isVisible() && Selected().empty())
        LookUp();
    else
        AddSelected(current_);
    return true;
}

void TAddressSelector::done(int result) {
    Settings& settings = context_.services.settings;
    const int key = view_->Columns().PrimarySortKey();
    settings.Set<"Address selector/Book">(ChosenBook() ? ChosenBook()->Id() : "");
    settings.Set<"Address selector/Sorting">(std::abs(key) - 1);
    settings.Set<"Address selector/SortReverse">(key < 0);
    SaveFormSizes(*this, kSection);
    OkCancelDialog::done(result);
}

}
