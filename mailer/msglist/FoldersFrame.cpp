#include "msglist/FoldersFrame.h"

#include <QActionGroup>
#include <QApplication>
#include <QMenu>
#include <QScopedValueRollback>
#include <QStackedLayout>
#include <QTabBar>
#include <QToolButton>
#include <QVBoxLayout>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "msglist/AddressHistoryTab.h"
#include "msglist/FolderSetDialogs.h"
#include "msglist/FolderSorter.h"
#include "msglist/TextNames.h"
#include "msglist/selector/FolderView.h"
#include "msglist/selector/NewFolder.h"
#include "store/folders/MailStore.h"
#include "ui/base/FocusChain.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer {

namespace {

using namespace std::chrono_literals;

bool Confirm(QWidget* owner, std::string text) {
    return ShowConfirmation(owner, {.text = std::move(text),
                                    .buttons = Buttons::OkCancel,
                                    .icon = PromptIcon::Question,
                                    .preset = Answer::Cancel}) == Answer::Ok;
}

void ShowEmptyState(TXTreeView& tree, const MailStore& store) {
    const bool hasAccounts = !store.Accounts().All().empty();
    tree.SetEmptyState(Glyph("folder", GlyphTone::Grey),
                       Lng(hasAccounts ? NamedText::FolderSetEmpty : NamedText::FolderSetNoAccounts));
}

}

// Adds renaming in place and the rows of correspondents to the shared columns.
class TFoldersFrame::TFldTreeColumns final : public TXTVFolderColumns {
public:
    explicit TFldTreeColumns(const TFoldersFrame& frame) : TXTVFolderColumns(frame.store_), frame_(frame) {}

    QString GetText(TreeNode node, NodeData data, int columnId) const override {
        const NameAndAddress* person = frame_.PersonOf(data);
        if (!person) return TXTVFolderColumns::GetText(node, data, columnId);
        if (columnId == FolderColumn::OrderNumber)
            return QString::number(frame_.orderNumbers_.at(data.Key()));
        return frame_.addressHistory_->GetText(*person, columnId);
    }

    void GetCellLook(TreeNode node, NodeData data, int columnId, TreeLook& look) const override {
        TXTVFolderColumns::GetCellLook(node, data, columnId, look);
        if (const NameAndAddress* person = frame_.PersonOf(data); person && columnId == FolderColumn::Name)
            look.glyph = frame_.addressHistory_->GetGlyph(*person);
    }

    std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode, NodeData data,
                                                int columnId) override {
        const TMailFolder* folder = FolderOf(data);
        if (columnId != FolderColumn::Name || !folder ||
            !(folder->IsRoot() || FolderTree::CanBeDeleted(*folder)))
            return nullptr;
        if (!folder->Account().IsAccessible() || (frame_.mayRename && !frame_.mayRename())) return nullptr;
        const std::string name = folder->IsRoot() ? folder->Account().GetName() : folder->GetTitle();
        return std::make_unique<TXTInplaceTextEditor>(
            parent, QString::fromStdString(name), [this, data](const QString& text) {
                return Rename(FolderOf(data), text.trimmed().toStdString());
            });
    }

private:
    bool Rename(TMailFolder* folder, const std::string& name) const {
        Status done;
        if (!folder) return true;
        if (folder->IsRoot())
            done = folder->Store().RenameAccount(folder->Account(), name);
        else if (ServerFolderCommands* server = ServerCommandsFor(*folder))
            server->Rename(*folder, name);
        else if (done = CheckFolderName(name); done)
            done = folder->Tree().Rename(*folder, name);
        if (!done) ShowError(View(), done.error());
        return bool(done);
    }

    const TFoldersFrame& frame_;
};

TFoldersFrame::TFoldersFrame(MailStore& store, AddressHistoryTab* addressHistory)
    : store_(store),
      addressHistory_(addressHistory),
      sets_(store),
      tree_(new FolderView(store, std::make_unique<TFldTreeColumns>(*this))),
      tabs_(new QTabBar),
      pages_(new QStackedLayout) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addLayout(pages_, 1);
    column->addWidget(tabs_);
    pages_->addWidget(tree_);

    tree_->setFrameShape(QFrame::NoFrame);
    tree_->SetOptions(tree_->Options() | xtoHeaderHotTrack | xtoAltDrag);
    tree_->SetMaxAutoLevel(2); // The pane is narrow.
    tree_->SetDragAllowed(true);
    ShowEmptyState(*tree_, store);
    tree_->acceptDrop = [this](const TreeDrop& drop) { return AcceptDrop(drop); };
    tree_->drop = [this](const TreeDrop& drop, Qt::DropAction action) { TakeDrop(drop, action); };
    tree_->Columns().onLayoutChange = [this] { StoreColumns(); };
    tree_->viewport()->installEventFilter(this);
    connect(tree_, &TXTreeView::ItemExpanded, this, [this] { FitColumns(); }); // The indent takes width.
    tree_->Columns().onSortChanged = [this](const std::vector<int>& keys) { ChangeSort(keys); };
    tree_->FolderColumns().orderNumber = [this](const TMailFolder& folder) {
        const auto found = orderNumbers_.find(folder.Number());
        return found == orderNumbers_.end() ? 0 : found->second;
    };
    connect(tree_, &TXTreeView::FocusedItemChanged, this, [this](NodeData data) {
        const auto number = static_cast<std::uint32_t>(data.Key());
        if (std::exchange(reported_, number) != number) emit SelectionChanged();
        if (!addressHistory_ || pages_->currentWidget() != tree_) return;
        addressHistory_->Select(PersonOf(data) ? std::optional(*PersonOf(data)) : std::nullopt);
        if (PersonOf(data)) emit SetsChanged();
    });
    connect(tree_, &TXTreeView::MenuRequested, this, [this](QPoint place) {
        tree_->FocusItemNow();
        if (PersonOf(tree_->GetFocusedData())) addressHistory_->ShowMenu(place);
    });
    connect(tree_, &TXTreeView::ItemActivated, this, [this](TreeNode node) {
        if (const NameAndAddress* person = PersonOf(tree_->Nodes().GetData(node)))
            addressHistory_->WriteTo(*person);
    });
    if (addressHistory_) {
        addressView_ = new QWidget;
        addressView_->setObjectName("pnAddrHistoryPopup"); // The window binds the keys of a menu to it.
        (new QVBoxLayout(addressView_))->setContentsMargins({});
        pages_->addWidget(addressView_);
        addressWatcher_ = addressHistory_->changed.Watch([this] { refreshTimer_.start(0ms); });
        tabWatcher_ = addressHistory_->tabWanted.Watch(
            [this] { SwitchToSet(*sets_.Find(FolderSetKind::AddressHistory)); });
    }
    connect(tree_, &TXTreeView::HeaderClicked, this, [this](int columnId) {
        if (ShowsTree()) SortAccount(columnId);
    });
    connect(tree_, &TXTreeView::HeaderMenuRequested, this, &TFoldersFrame::ConfigureColumns);

    tabs_->setObjectName("FolderTabs");
    tabs_->setAccessibleName(Lng(NamedText::FolderTabsTitle));
    tabs_->setShape(QTabBar::RoundedSouth);
    tabs_->setDocumentMode(true);
    tabs_->setExpanding(false);
    tabs_->setAcceptDrops(true);
    tabs_->installEventFilter(this);
    KeepWheelFromControls(*tabs_);
    connect(tabs_, &QTabBar::currentChanged, this, [this](int index) {
        if (index >= 0) SwitchToSet(*visible_[index]);
    });

    for (QTimer* timer : {&refreshTimer_, &saveTimer_}) timer->setSingleShot(true);
    connect(&refreshTimer_, &QTimer::timeout, this, &TFoldersFrame::Refresh);
    connect(&saveTimer_, &QTimer::timeout, this, [this] { sets_.SaveModified(); });
    watcher_ = store.Changes().Watch([this, &store](const FolderChange& change) {
        if (change.folder == 0) ShowEmptyState(*tree_, store);
        const bool reshapes = change.folder == 0 || change.subfolders || change.settings;
        // The timer is not restarted for counts, so that a long fetch cannot postpone it.
        if (reshapes)
            refreshTimer_.start(0ms);
        else if (change.counts && !ShowsTree() && !refreshTimer_.isActive())
            refreshTimer_.start(500ms);
    });
    SwitchToSet(*sets_.Find(FolderSetKind::All));
}

bool TFoldersFrame::focusNextPrevChild(bool next) { return FocusNextControl(window()->focusWidget(), next); }

TFoldersFrame::~TFoldersFrame() {
    tabs_->removeEventFilter(this);
    delete addressView_;
    delete tree_; // Its callbacks use members.
}

TMailFolder* TFoldersFrame::Selected() const { return tree_->Current(); }

bool TFoldersFrame::HasSelectedRow() const { return MemberOf(tree_->GetFocusedData()).has_value(); }

const NameAndAddress* TFoldersFrame::PersonOf(NodeData row) const {
    if (static_cast<std::uint32_t>(row.Key()) != 0 || !row) return nullptr;
    const auto found = people_.find(row.Key());
    return found == people_.end() ? nullptr : &found->second;
}

std::optional<TFavouriteFolderHandler::Member> TFoldersFrame::MemberOf(NodeData row) const {
    if (const NameAndAddress* person = PersonOf(row)) return *person;
    if (TMailFolder* folder = tree_->FolderColumns().FolderOf(row)) return folder;
    return std::nullopt;
}

void TFoldersFrame::FocusObject(const TMailFolder& folder) {
    const TMailFolder& row = folder.Account().IsAccessible() ? folder : folder.Tree().Root();
    if (!tree_->SelectFolder(row) && !ShowsTree()) {
        TFldTabHandler& all = *sets_.Find(FolderSetKind::All);
        all.Set(TFldTabHandler::kLastPath, row.GetPath());
        reported_ = row.Number(); // The switch selects this row and no other on the way.
        SwitchToSet(all);
    }
    tree_->FocusItemNow();
}

bool TFoldersFrame::FocusPath(const std::string& path) {
    const TMailFolder* folder = store_.FindFolder(path);
    if (!folder && path.starts_with("\\\\"))
        if (const Ref<TUser> account = store_.Accounts().FindUser(ReplaceAll(path, "\\", "")))
            folder = &store_.Folders(*account).Root();
    return folder && tree_->SelectFolder(folder->Account().IsAccessible() ? *folder : folder->Tree().Root());
}

TFavouriteFolderHandler* TFoldersFrame::CurrentFavourites() const {
    return dynamic_cast<TFavouriteFolderHandler*>(current_);
}

bool TFoldersFrame::IsOffered(const TFldTabHandler& set) const {
    return set.Kind() != FolderSetKind::AddressHistory || addressHistory_;
}

void TFoldersFrame::SwitchToSet(TFldTabHandler& set) {
    if (&set == current_ || !IsOffered(set)) return;
    const TMailFolder* wanted = store_.FindFolderByNumber(reported_);
    if (current_) {
        if (Selected()) current_->Set(TFldTabHandler::kLastPath, Selected()->GetPath());
        current_->Deactivate();
    }
    current_ = &set;
    sets_.Show(set);

    const bool showsAddresses = set.Kind() == FolderSetKind::AddressHistory;
    if (showsAddresses && !addressView_->focusProxy()) {
        QWidget* view = addressHistory_->CreateView(set);
        addressView_->layout()->addWidget(view);
        addressView_->setFocusProxy(view);
    }
    pages_->setCurrentWidget(showsAddresses ? addressView_ : tree_);
    setFocusProxy(pages_->currentWidget());
    LoadColumns();
    tree_->Nodes().Clear();
    if (ShowsTree()) tree_->ShowTree({.expandAsStored = true, .storeExpansion = true});
    Refill();
    tree_->ScrollToRow(0);
    if (!(wanted && tree_->SelectFolder(*wanted))) FocusPath(set.Get(TFldTabHandler::kLastPath));
    tree_->FocusItemNow();
    RebuildTabs();
}

void TFoldersFrame::SelectNextTab(bool backwards) {
    const int count = tabs_->count();
    tabs_->setCurrentIndex((tabs_->currentIndex() + (backwards ? count - 1 : 1)) % count);
}

// If the set is the current one, selects the tab before it, or else the one after it.
void TFoldersFrame::StepAwayFrom(const TFldTabHandler& set) {
    if (&set != current_) return;
    const int index = tabs_->currentIndex();
    SwitchToSet(*visible_[index > 0 ? index - 1 : 1]); // The set of all folders always has a tab.
}

void TFoldersFrame::HideSet(TFldTabHandler& set) {
    if (!set.CanHide()) return;
    StepAwayFrom(set);
    sets_.Hide(set);
    RebuildTabs();
}

void TFoldersFrame::DeleteSet(TFldTabHandler& set) {
    HideSet(set);
    sets_.DeleteSet(set);
}

void TFoldersFrame::Refresh() {
    // A dialog may hold pointers to sets, so none is freed while one is open.
    if (!QApplication::activeModalWidget())
        sets_.SyncColourSets([this](TFldTabHandler& set) { HideSet(set); });
    Refill();
    RebuildTabs();
}

void TFoldersFrame::RebuildTabs() {
    visible_.clear();
    for (TFldTabHandler* set : sets_.All())
        if (set == current_ || (IsOffered(*set) && !sets_.IsHidden(*set) &&
                                (set->Kind() == FolderSetKind::AddressHistory ? addressHistory_->IsTabShown()
                                                                              : set->HasContent())))
            visible_.push_back(set);
    {
        const QSignalBlocker quiet(tabs_);
        while (tabs_->count() > std::ssize(visible_)) tabs_->removeTab(tabs_->count() - 1);
        for (int index = 0; index < std::ssize(visible_); ++index) {
            TFldTabHandler* set = visible_[index];
            const QString caption = LiteralCaption(QString::fromStdString(set->GetCaption()));
            if (index == tabs_->count()) tabs_->addTab(caption);
            tabs_->setTabText(index, caption);
            if (set == current_) tabs_->setCurrentIndex(index);

            QWidget* const button = tabs_->tabButton(index, QTabBar::RightSide);
            if (bool(button) == (set == current_ && set->CanHide())) continue;
            if (button) button->deleteLater();
            tabs_->setTabButton(index, QTabBar::RightSide, button ? nullptr : MakeCloseButton());
        }
    }
    emit SetsChanged();
}

QWidget* TFoldersFrame::MakeCloseButton() {
    auto* button = new QToolButton;
    button->setObjectName("bCloseTab");
    button->setIcon(Glyph("tab_close", GlyphTone::Grey));
    button->setToolTip(Lng(NamedText::FolderTabHide));
    button->setAccessibleName(button->toolTip());
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setFixedSize(button->iconSize());
    connect(button, &QToolButton::clicked, this, [this] { HideSet(*current_); });
    return button;
}

void TFoldersFrame::LoadColumns() {
    const QScopedValueRollback loading(loadingColumns_, true);
    TXTVColumns& columns = tree_->Columns();
    columns.BeginLayoutUpdate();
    columns.RemoveColumns();
    for (const FolderColumnSpec& column : current_->GetColumns()) columns.AddColumn(column.id, column.width);
    columns.SetSortOrderQuiet(ShowsTree() ? std::vector<int>() : current_->GetSort());
    columns.EndLayoutUpdate();
    fitted_.clear();
    FitColumns();
    tree_->SetOption(xtoHeaderClickSort, !ShowsTree());
    tree_->SetOption(xtoMultiSort, !ShowsTree());
}

void TFoldersFrame::StoreColumns() {
    if (loadingColumns_ || !current_) return;
    const TXTVColumns& shown = tree_->Columns();
    std::vector<FolderColumnSpec> columns;
    for (int position = 0; position < shown.Count(); ++position) {
        const int id = shown.GetColumnKey(position), width = shown.GetWidth(position);
        const auto fitted = fitted_.find(id);
        const bool isFitted = fitted != fitted_.end() && fitted->second.shown == width;
        columns.push_back({id, isFitted ? fitted->second.wanted : width});
    }
    current_->SetColumns(columns);
    saveTimer_.start(1s);
}

void TFoldersFrame::FitColumns() {
    TXTVFolderColumns& columns = tree_->FolderColumns();
    const auto excess = [&] {
        int needed = 0;
        for (int position = 0; position < columns.Count(); ++position)
            needed += tree_->DisplayWidth(position);
        return needed - tree_->viewport()->width();
    };
    if (fitted_.empty() && excess() <= 0) return;
    const QScopedValueRollback loading(loadingColumns_, true); // The stored widths stay.
    for (const auto& [id, fitted] : std::exchange(fitted_, {}))
        if (const int position = columns.FindColumn(id); columns.GetWidth(position) == fitted.shown)
            columns.SetWidth(position, fitted.wanted);
    const auto fit = [&](int position, int width) {
        fitted_[columns.GetColumnKey(position)] = {columns.GetWidth(position), width};
        columns.SetWidth(position, width);
    };
    for (int position = columns.Count() - 1; position >= 0 && excess() > 0; --position)
        if (columns.HasCount(columns.GetColumnKey(position)) && columns.GetWidth(position) > 0)
            fit(position, 0);
    // The names can spare a little, so that a scroll bar appears only where they would be hard to read.
    if (const int width = columns.Count() > 0 ? columns.GetWidth(0) : 0, more = excess();
        more > 0 && more <= width / 4)
        fit(0, width - more);
}

// The tree of all folders follows the store by itself.
void TFoldersFrame::Refill() {
    if (ShowsTree()) return;
    std::vector<TMailFolder*> folders = current_->Collect(Selected());
    if (const TFavouriteFolderHandler* set = CurrentFavourites()) return RefillFavourites(*set, folders);
    tree_->FolderColumns().Sort(folders, current_->GetSort());
    tree_->ShowList(folders);
}

// In the user's own order correspondents and folders are mixed; in any other the correspondents come last.
void TFoldersFrame::RefillFavourites(const TFavouriteFolderHandler& set, std::vector<TMailFolder*> folders) {
    std::vector<NodeData> people;
    orderNumbers_.clear();
    people_.clear();
    for (int number = 0; const TFavouriteFolderHandler::Member& member : set.GetAllMembers()) {
        const auto* person = std::get_if<NameAndAddress>(&member);
        const std::uint64_t key = person ? (std::hash<std::string>()(person->address) | 1) << 32
                                         : std::get<TMailFolder*>(member)->Number();
        orderNumbers_[key] = ++number;
        if (person && addressHistory_ && people_.emplace(key, *person).second) people.emplace_back(key);
    }
    const std::vector<int> sort = set.GetSort();
    const int key = sort.empty() ? FolderColumn::OrderNumber : sort[0];
    const auto textOf = [&](NodeData row) {
        return tree_->Columns().GetText(kNoNode, row, std::abs(key)).toStdString();
    };
    std::ranges::stable_sort(
        people, [&](NodeData a, NodeData b) { return CompareText(textOf(a), textOf(b)) * key < 0; });
    tree_->FolderColumns().Sort(folders, sort);
    const TreeUpdate update(tree_->Nodes());
    tree_->ShowList(folders, people);
    if (std::abs(key) == FolderColumn::OrderNumber)
        tree_->Nodes().SortChildren(kNoNode, false, [&](NodeData a, NodeData b) {
            return (orderNumbers_[a.Key()] - orderNumbers_[b.Key()]) * key < 0;
        });
}

void TFoldersFrame::ChangeSort(std::vector<int> keys) {
    if (ShowsTree()) return;
    // In the automatic sets a third click on a title restores the order of the tree.
    if (current_->OffersOwnColumns() && keys.size() == 1 && keys[0] > 0 &&
        current_->GetSort() == std::vector{-keys[0]}) {
        keys.clear();
        tree_->Columns().SetSortOrderQuiet({});
    }
    current_->SetSort(keys);
    saveTimer_.start(1s);
    Refill();
}

void TFoldersFrame::ChooseSort() {
    if (pages_->currentWidget() != tree_) return;
    if (ShowsTree()) return SortAccount(FolderColumn::Name);
    const TXTVColumns& columns = tree_->Columns();
    auto* menu = new QMenu(this);
    menu->setObjectName("SortMenu");
    menu->setAttribute(Qt::WA_DeleteOnClose);
    auto* choices = new QActionGroup(menu);
    for (int position = 0; position < columns.Count(); ++position) {
        const int id = columns.GetColumnKey(position);
        QAction* choice = menu->addAction(LiteralCaption(columns.GetCaption(id)));
        choices->addAction(choice);
        choice->setCheckable(true);
        choice->setChecked(std::abs(columns.PrimarySortKey()) == id);
        connect(choice, &QAction::triggered, this,
                [this, id] { tree_->Columns().HeaderClickSort(id, Qt::NoModifier, false); });
    }
    menu->popup(tree_->viewport()->mapToGlobal(QPoint()));
    menu->setActiveAction(menu->actions().value(0));
}

void TFoldersFrame::SortAccount(int columnId) {
    if (!Selected()) return;
    const bool isUnread = columnId == FolderColumn::Unread || columnId == FolderColumn::OwnUnread;
    const bool isTotal = columnId == FolderColumn::Total || columnId == FolderColumn::OwnTotal;
    RunFolderSorter(this, *Selected(),
                    isUnread  ? FolderSort::Unread
                    : isTotal ? FolderSort::Total
                              : FolderSort::Name);
}

void TFoldersFrame::CreateFavouriteSet() {
    auto set = std::make_unique<TFavouriteFolderHandler>(store_);
    set->Set(TFavouriteFolderHandler::kName, sets_.ProposeFavouriteName());
    if (mailer::EditFavouriteSet(this, store_, sets_, *set, addressHistory_))
        SwitchToSet(sets_.AddSet(std::move(set)));
}

void TFoldersFrame::EditFavouriteSet() {
    TFavouriteFolderHandler* set = CurrentFavourites();
    if (!set || !mailer::EditFavouriteSet(this, store_, sets_, *set, addressHistory_)) return;
    sets_.SaveModified();
    Refresh();
}

void TFoldersFrame::DeleteFavouriteSet() {
    TFavouriteFolderHandler* set = CurrentFavourites();
    if (set && Confirm(this, FormatText(NamedText::AskDeleteFavouriteSet, OnOneLine(set->GetCaption()))))
        DeleteSet(*set);
}

void TFoldersFrame::RemoveSelectedFavourite() {
    TFavouriteFolderHandler* set = CurrentFavourites();
    const NodeData row = tree_->GetFocusedData();
    if (!set || !HasSelectedRow()) return;
    const std::string name = tree_->Columns().GetText(kNoNode, row, FolderColumn::Name).toStdString();
    if (!Confirm(this, FormatText(NamedText::AskRemoveFavourite, OnOneLine(name)))) return;
    std::vector<TFavouriteFolderHandler::Member> members = set->GetAllMembers();
    std::erase(members, MemberOf(row));
    set->SetAllMembers(members);
    sets_.SaveModified();
    Refill();
}

void TFoldersFrame::ConfigureSets() {
    TFolderSetCollection::Sets listed = sets_.All();
    std::erase_if(listed, [this](const TFldTabHandler* set) { return !IsOffered(*set); });
    if (const auto chosen = ConfigureFolderSets(this, store_, sets_, listed, addressHistory_)) {
        for (TFldTabHandler* set : chosen->deleted) DeleteSet(*set);
        if (std::ranges::find(chosen->hidden, current_) != chosen->hidden.end())
            SwitchToSet(*sets_.Find(FolderSetKind::All));
        sets_.ApplyConfiguration(chosen->order, chosen->hidden);
    }
    sets_.SaveModified(); // A favourite set may have been edited, even after Cancel.
    Refresh();
}

void TFoldersFrame::ConfigureColumns() {
    if (pages_->currentWidget() != tree_) return;
    if (!ConfigureFolderColumns(this, *current_, tree_->Columns())) return;
    sets_.SaveModified();
    LoadColumns();
    Refill();
}

}
