/*
 * Builds and runs the modal dialogs that edit a favourite set, arrange the folder sets and choose
 * a set's columns. The last two share a list whose lines can be ticked and moved, and read their
 * result from the lines in their final order once exec returns. The favourite editor writes to its
 * set while it is being accepted, after the name has passed its checks. The set arranger leaves
 * order, hiding and deletion to its caller, while the column dialog stores its own result.
 */
#include "msglist/FolderSetDialogs.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>
#include <QTabWidget>
#include <map>

#include "msglist/AddressHistoryTab.h"
#include "msglist/TextNames.h"
#include "msglist/selector/FolderView.h"
#include "store/folders/MailStore.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer {

namespace {

constexpr QSize kDialogSize(480, 440);
constexpr int kMaxColumnWidth = 100'000, kLoneNameWidth = 200;

// A check list with buttons beside it, the first two of which move the selected line.
class OrderedList : public QWidget {
public:
    OrderedList(const char* name, const char* upName, const QString& title)
        : list(new TXTVCheckListBox), buttons_(new QVBoxLayout) {
        list->setObjectName(name);
        list->setAccessibleName(title);
        list->SetManualSort(true);
        setFocusProxy(list);
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins({});
        row->addWidget(list, 1);
        row->addLayout(buttons_);
        // AddButton inserts in front of the layout's last item, so this stretch must exist before
        // the first button. The first button then goes to index 0 and the next to 1, which keeps
        // them at the top in the order they were added.
        buttons_->addStretch();
        AddButton(
            upName, NamedText::FolderSetsMoveUp, [this] { list->MoveUp(); },
            [this] { return list->ItemIndex() > 0; }, QKeyCombination(Qt::CTRL, Qt::Key_Up));
        AddButton(
            "bMoveDown", NamedText::FolderSetsMoveDown, [this] { list->MoveDown(); },
            [this] { return list->ItemIndex() >= 0 && list->ItemIndex() + 1 < list->Count(); },
            QKeyCombination(Qt::CTRL, Qt::Key_Down));
        connect(list, &TXTreeView::SelectionChanged, this, [this] { UpdateButtons(); });
    }

    // Both callables are kept as long as the widget, so whatever they capture by reference must
    // stay valid while the dialog runs. The condition is also called at once, in the constructor
    // even before the list has lines.
    void AddButton(const char* name, TextId caption, std::function<void()> run,
                   std::function<bool()> isEnabled, const QKeySequence& key = {}) {
        auto* button = new QPushButton(Lng(caption));
        button->setObjectName(name);
        // Push buttons in a QDialog are auto-default, so Enter could press a focused one instead
        // of the dialog's default button.
        button->setAutoDefault(false);
        button->setEnabled(isEnabled());
        buttons_->insertWidget(buttons_->count() - 1, button);
        connect(button, &QPushButton::clicked, this, [this, run] {
            run();
            UpdateButtons();
        });
        // Going through click() makes the key obey the button's state, as a disabled button
        // ignores it.
        if (!key.isEmpty())
            connect(new QShortcut(key, this), &QShortcut::activated, button, &QPushButton::click);
        conditions_.emplace_back(button, std::move(isEnabled));
    }

    TXTVCheckListBox* const list;

private:
    void UpdateButtons() {
        for (const auto& [button, isEnabled] : conditions_) button->setEnabled(isEnabled());
    }

    QVBoxLayout* const buttons_;
    std::vector<std::pair<QPushButton*, std::function<bool()>>> conditions_;
};

// The editor of one favourite set. Nothing is written to the set before accept() has validated the
// name.
class TFldFavSetup final : public OkCancelDialog {
public:
    TFldFavSetup(QWidget* owner, MailStore& store, const TFolderSetCollection& sets,
                 TFavouriteFolderHandler& set, AddressHistoryTab* addresses)
        : OkCancelDialog(owner, "FldFavSetup", Lng(NamedText::FavouriteSetCaption)),
          sets_(sets),
          set_(set),
          book_(new QTabWidget),
          name_(new QLineEdit(QString::fromStdString(set.GetCaption()))),
          folders_(new FolderView(store)) {
        resize(kDialogSize);
        book_->setObjectName("Book");
        name_->setObjectName("eName");
        auto* general = new QWidget;
        (new QFormLayout(general))->addRow(Lng(NamedText::FavouriteSetName), name_);
        book_->addTab(general, Lng(NamedText::FavouriteSetGeneralPage));
        book_->addTab(folders_, Lng(NamedText::FavouriteSetFoldersPage));
        Add(book_);
        if (addresses) {
            people_ = new TXTVCheckListBox;
            people_->setObjectName("xtAddrs");
            people_->setAccessibleName(Lng(NamedText::FavouriteSetAddressesPage));
            people_->SetEmptyState(Glyph("view_history", GlyphTone::Grey),
                                   Lng(NamedText::FavouriteSetNoAddresses));
            book_->addTab(people_, Lng(NamedText::FavouriteSetAddressesPage));
            // The lambda keeps the pointer, so the address tab must outlive the dialog. An empty
            // result is looked up again on the next visit, as listed_ doubles as the flag.
            connect(book_, &QTabWidget::currentChanged, this, [this, addresses] {
                if (book_->currentWidget() == people_ && listed_.empty()) ListPeople(*addresses);
            });
        }

        folders_->Columns().AddColumn(FolderColumn::Name);
        folders_->SetShowHeader(false);
        folders_->SetOption(xtoMultiSelect);
        folders_->ShowTree({.hasCheckBox = [](const TMailFolder& folder) { return !folder.IsRoot(); },
                            .expandAsStored = true});
        for (const TMailFolder* member : set.GetMembers())
            folders_->Nodes().SetChecked(folders_->FindRow(member->Number()), true);
        folders_->Nodes().ExpandToChecked();
        name_->selectAll();
        name_->setFocus();
    }

    void accept() override {
        const std::string name = name_->text().trimmed().toStdString();
        // Both failures return before anything is stored and without calling QDialog::accept, so
        // the dialog stays open on the page with the name.
        if (name.empty() || sets_.IsCaptionTaken(name, &set_)) {
            ShowMessage(
                this,
                Lng(name.empty() ? NamedText::FavouriteSetNameMissing : NamedText::FavouriteSetNameTaken,
                    name),
                PromptIcon::Error);
            book_->setCurrentIndex(0);
            name_->setFocus();
            return;
        }
        // Existing members keep their order; new ones follow.
        std::vector<TMailFolder*> members = set_.GetMembers(), added = folders_->CheckedFolders();
        // std::erase returns 1 for a member that is still ticked and takes it out of `added`,
        // which leaves only new folders there. An unticked member goes only if its account is
        // accessible; one in a closed account stays. With members A, B and C, C's account closed,
        // and A and D ticked, B is dropped and the stored order becomes A, C, D.
        std::erase_if(members, [&](TMailFolder* member) {
            return std::erase(added, member) == 0 && member->Account().IsAccessible();
        });
        members.insert(members.end(), added.begin(), added.end());
        set_.Set(TFavouriteFolderHandler::kName, name);
        set_.SetMembers(members);
        // Reads the members back after SetMembers has stored them, so newly ticked correspondents
        // end up behind the new folders.
        StorePeople();
        QDialog::accept();
    }

private:
    // The members come first, also those that the address history no longer has.
    void ListPeople(AddressHistoryTab& addresses) {
        for (const auto& member : set_.GetAllMembers())
            if (const auto* person = std::get_if<NameAndAddress>(&member)) listed_.push_back(*person);
        memberCount_ = static_cast<int>(listed_.size());
        for (NameAndAddress& person : addresses.Correspondents())
            if (!set_.HasAddress(person.address)) listed_.push_back(std::move(person));
        const TreeUpdate update(people_->Nodes());
        for (int line = 0; const NameAndAddress& person : listed_)
            people_->AddItem(QString::fromStdString(person.name == person.address
                                                        ? person.address
                                                        : FullAddress(person.name, person.address)),
                             {}, line++ < memberCount_);
    }

    // Relies on line n of people_ standing for listed_[n]. If the page was never opened, listed_
    // is empty and the members are written back as they were read.
    void StorePeople() {
        std::vector<TFavouriteFolderHandler::Member> members = set_.GetAllMembers();
        for (int line = 0; line < std::ssize(listed_); ++line) {
            if (line < memberCount_ && !people_->IsChecked(line))
                std::erase(members, TFavouriteFolderHandler::Member(listed_[line]));
            if (line >= memberCount_ && people_->IsChecked(line)) members.emplace_back(listed_[line]);
        }
        set_.SetAllMembers(members);
    }

    const TFolderSetCollection& sets_;
    TFavouriteFolderHandler& set_;
    QTabWidget* const book_;
    QLineEdit* const name_;
    FolderView* const folders_;
    TXTVCheckListBox* people_ = nullptr;
    std::vector<NameAndAddress> listed_; // filled on the first visit of their page
    int memberCount_ = 0;
};

QString ColumnLine(const TXTVColumns& columns, int id) {
    switch (id) {
        case FolderColumn::Home:
            return Lng(NamedText::FolderColumnHomePath);
        case FolderColumn::OwnUnread:
            return Lng(NamedText::FolderColumnOwnUnread);
        case FolderColumn::OwnTotal:
            return Lng(NamedText::FolderColumnOwnTotal);
        case FolderColumn::OrderNumber:
            return Lng(NamedText::FolderColumnOrderNumber);
        default:
            return columns.GetCaption(id);
    }
}

}

bool EditFavouriteSet(QWidget* owner, MailStore& store, const TFolderSetCollection& sets,
                      TFavouriteFolderHandler& set, AddressHistoryTab* addresses) {
    return TFldFavSetup(owner, store, sets, set, addresses).exec() == QDialog::Accepted;
}

// A hidden set is in both `order` and `hidden`, while a deleted one has lost its line and is only
// in `deleted`. The pointers are those passed in `listed`, and nothing here frees them.
std::optional<FolderSetConfiguration> ConfigureFolderSets(QWidget* owner, MailStore& store,
                                                          const TFolderSetCollection& sets,
                                                          const TFolderSetCollection::Sets& listed,
                                                          AddressHistoryTab* addresses) {
    FolderSetConfiguration result;
    OkCancelDialog dialog(owner, "FolderSetConfigurator", Lng(NamedText::FolderSetsCaption));
    dialog.resize(kDialogSize);
    auto* lines = new OrderedList("XTabs", "bMoveUP", Lng(NamedText::FolderTabsTitle));
    dialog.Add(lines);
    TXTVCheckListBox& list = *lines->list;
    for (TFldTabHandler* set : listed) {
        const int line =
            list.AddItem(QString::fromStdString(set->GetConfigCaption()), set, !sets.IsHidden(*set));
        // A set that cannot be hidden has no check box, so the final loop tests for the box before
        // it takes a missing tick as hidden.
        list.SetHasCheckBox(line, set->CanHide());
    }
    // Gives null when the selected line is another kind of set. The same lambda is therefore the
    // condition of both buttons, which keeps `edit` from dereferencing null and `remove` from
    // recording it.
    const auto favourite = [&list] {
        return dynamic_cast<TFavouriteFolderHandler*>(list.GetObject(list.ItemIndex()).To<TFldTabHandler>());
    };
    const auto edit = [&] {
        if (EditFavouriteSet(&dialog, store, sets, *favourite(), addresses))
            list.SetItemText(list.ItemIndex(), QString::fromStdString(favourite()->GetConfigCaption()));
    };
    // The set has to be noted before its line goes, because favourite() looks it up through the
    // selected line.
    const auto remove = [&] {
        result.deleted.push_back(favourite());
        list.RemoveItem(list.ItemIndex());
    };
    lines->AddButton("bEdit", NamedText::FolderSetsEdit, edit, favourite);
    lines->AddButton("bDelete", NamedText::FolderSetsDelete, remove, favourite);
    list.SetItemIndex(0);
    list.setFocus();
    if (dialog.exec() != QDialog::Accepted) return std::nullopt;

    for (int line = 0; line < list.Count(); ++line) {
        result.order.push_back(list.GetObject(line).To<TFldTabHandler>());
        if (list.HasCheckBox(line) && !list.IsChecked(line)) result.hidden.push_back(result.order.back());
    }
    return result;
}

bool ConfigureFolderColumns(QWidget* owner, TFldTabHandler& set, const TXTVColumns& shown) {
    std::map<int, int> widths;
    OkCancelDialog dialog(owner, "FldColumnsSetup", Lng(NamedText::FolderColumnsCaption));
    dialog.resize(kDialogSize);
    auto* label = new QLabel(Lng(NamedText::FolderColumnsLabel));
    auto* lines = new OrderedList("lHeaders", "bMoveUp", label->text().remove(u'&'));
    auto* width = new TXSpinEdit;
    auto* specific = new QCheckBox(Lng(NamedText::FolderColumnsSpecific));
    auto* form = new QFormLayout;
    label->setBuddy(lines);
    width->setObjectName("eWidth");
    width->SetLimits(0, kMaxColumnWidth);
    form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    form->addRow(Lng(NamedText::FolderColumnsWidth), width);
    dialog.Add(label);
    dialog.Add(lines, 1);
    dialog.Content().addLayout(form);
    dialog.Add(specific);
    specific->setObjectName("cbSpecific");
    specific->setChecked(set.Get(TFldTabHandler::kOwnColumns));
    specific->setVisible(set.OffersOwnColumns());

    TXTVCheckListBox& list = *lines->list;
    const auto add = [&](int id, int pixels, bool checked) {
        list.AddItem(ColumnLine(shown, id), NodeData(std::uint64_t(id)), checked);
        widths[id] = pixels;
    };
    const auto defaultWidth = [&shown](int id) {
        return std::max(shown.DefaultWidth(id), shown.WidthForCaption(id));
    };
    // Starts as all available columns and shrinks as the set's own are added. std::erase returns 0
    // for an id that is not available or was already added, so both are skipped. With Name, Unread
    // and Total available and Total, Name stored, the lines are Total and Name ticked, then Unread
    // unticked.
    std::vector<int> unused = set.AvailableColumns();
    // In a narrow pane, the widths on display are smaller. Earlier versions have stored some of those as 0.
    for (const auto& [id, pixels] : set.GetColumns())
        if (std::erase(unused, id) != 0) add(id, pixels > 0 ? pixels : defaultWidth(id), true);
    for (const int id : unused) add(id, defaultWidth(id), false);

    const auto idAt = [&list](int line) { return static_cast<int>(list.GetObject(line).Key()); };
    int edited = 0; // the column whose width the field shows
    // Saves the field under the column it was showing, then loads the one now selected. The save
    // must come first, as setValue overwrites the field. On the first call `edited` is still 0, so
    // the field's initial value goes under key 0.
    const auto followLine = [&] {
        widths[edited] = width->Value();
        edited = idAt(list.ItemIndex());
        width->setValue(widths[edited]);
    };
    const auto following = QObject::connect(&list, &TXTreeView::SelectionChanged, &dialog, followLine);
    list.SetItemIndex(0);
    list.setFocus();
    const bool accepted = dialog.exec() == QDialog::Accepted;
    // Some captured locals, such as `edited`, are destroyed before the dialog, so a selection
    // signal during its teardown must no longer reach followLine.
    QObject::disconnect(following);
    if (!accepted) return false;

    // A width typed for the selected column is still only in the field; this call moves it into
    // the map before the columns are collected.
    followLine();
    std::vector<FolderColumnSpec> columns;
    for (int line = 0; line < list.Count(); ++line)
        if (list.IsChecked(line)) columns.push_back({idAt(line), widths[idAt(line)]});
    // GetColumns takes an empty list as a request for the defaults, so unticking everything stores
    // Name alone, 200 wide.
    if (columns.empty()) columns.push_back({FolderColumn::Name, kLoneNameWidth});
    // Must precede SetColumns, which writes to the shared layout or the set's own depending on
    // this flag. The other way round, columns meant for this set alone could land in the shared
    // layout.
    if (set.OffersOwnColumns()) set.Set(TFldTabHandler::kOwnColumns, specific->isChecked());
    set.SetColumns(columns);
    return true;
}

}
