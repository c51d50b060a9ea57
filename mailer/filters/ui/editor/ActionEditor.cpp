/*
 * Runs the window in which the rules of one account are picked in a tree and edited on the pages
 * beside it, together with its undo list. Selecting a node commits the rule on the pages and then
 * loads the new one; edits flow back from the pages into edited_, which the tree draws in place of
 * the stored rule until CommitRule writes it to rules_. place_, uid_ and edited_ describe the same
 * rule and have to change together. Code that rebuilds the tree or switches the account commits
 * first, or unsaved edits are lost. isBusy_ keeps signals raised by a rebuild or during a commit
 * from starting another one.
 */
#include "filters/ui/editor/ActionEditor.h"

#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScreen>
#include <QSplitter>
#include <QStackedWidget>
#include <QTimer>

#include "core/SearchFolding.h"
#include "filters/conditions/Escapes.h"
#include "filters/ui/editor/RuleColumns.h"
#include "filters/ui/editor/RuleCreator.h"
#include "filters/ui/editor/RulePages.h"
#include "filters/ui/editor/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/TypeAhead.h"

namespace mailer::filters {

namespace {

// The constructor reads the sizes under these keys and closeEvent writes them, so a renamed key
// loses the stored value.
constexpr std::string_view kSection = "\\AdvSort", kTreeWidth = "Splitter1Left",
                           kActionsHeight = "SplitterCondActions";
constexpr Property<std::string> kLastRule{33195, "LastEditedRule"}; // in the account's settings

}

// A change that is being undone or redone may itself lead to a call of Add; it is ignored then, or
// it would cut off the list in the middle of the step.
void TChangesController::Add(Toggle change) {
    if (isRunning_) return;
    // The old value of done_ goes to resize, which drops the undone changes. With five changes of
    // which two are undone, done_ is 3: the list is cut to 3, and the push makes both its size and
    // done_ 4.
    changes_.resize(done_++);
    changes_.push_back(std::move(change));
}

bool TChangesController::Run(Toggle& change) {
    // The rollback clears the flag even if the change throws.
    const QScopedValueRollback running(isRunning_, true);
    return change();
}

void TChangesController::Undo() {
    // done_ moves only after success, so a change that could not be undone stays next in line and
    // can be tried again.
    if (CanUndo() && Run(changes_[done_ - 1])) --done_;
}

void TChangesController::Redo() {
    if (CanRedo() && Run(changes_[done_])) ++done_;
}

// collection_ has to be declared before runner_, which receives it here. rules_ stays empty until
// the ShowAccount call below, so nothing that dereferences it may run earlier.
TActionEditor::TActionEditor(Services& services)
    : services_(services),
      offices_(services.interfaces.Get<SortingOffices>()),
      collection_(services.controller.Manager().CreateInstance("SortingOffice_V3"_id)),
      runner_(*this, *collection_, CommandTable()) {
    setObjectName("ActionEditor");
    setWindowTitle(Lng(NamedText::SortingOfficeTitle));
    setWindowIcon(Glyph("view_filter"));
    setAttribute(Qt::WA_DeleteOnClose);
    BuildControls();
    ConnectTree();
    collection_->AddDynamicProvider("QueryColourGroupItems"_id, this);
    services.controller.ApplyLayoutCollection("NFS3_Form"_id, this, {collection_.get()});

    const int unit = fontMetrics().averageCharWidth();
    // The default size follows the font. With an average character 7 pixels wide and lines of 16
    // pixels it is 1505 by 768, cut down to the free area of the screen.
    resize(QSize(unit * 215, fontMetrics().height() * 48).boundedTo(screen()->availableSize()));
    LoadFormSizes(*this, kSection, [&](FormIntegers& stored) {
        const int treeWidth = stored.Read(kTreeWidth, unit * 90),
                  actions = stored.Read(kActionsHeight, unit * 28);
        splitter_->setSizes({treeWidth, width() - treeWidth});
        auto& conditions = *findChild<QSplitter*>("spConditions");
        conditions.setSizes({1, actions}); // The upper pane takes all spare height.
    });

    connect(qApp, &QApplication::focusChanged, this, [this] { runner_.UpdateEnabled(); });
    pathWatcher_ = services.store.WatchPaths(std::bind_front(&RulePages::FollowPath, pages_));
    // If the shown account is going, the window moves to the root account without a commit, so
    // unsaved edits go with it. This happens before the entry is removed, while the list can still
    // be switched properly.
    accountWatcher_ = services.accountRemoving.Watch([this](TUser& account) {
        if (&account == &rules_->Account()) ShowAccount(services_.store.Root());
        accounts_->removeItem(accounts_->findData(account.Number()));
    });
    FillAccounts();
    ShowAccount(services.store.Root());
    runner_.UpdateEnabled();
    tree_->setFocus();
}

// Members are destroyed before the base class deletes the child widgets, so a focus or tree signal
// raised in between would reach a destroyed runner_ or rules_. That is why the connections are cut
// first.
TActionEditor::~TActionEditor() {
    qApp->disconnect(this);
    tree_->disconnect(this);
    delete takeCentralWidget(); // Its callbacks use members.
}

void TActionEditor::BuildControls() {
    auto* central = new QWidget;
    auto* column = new QVBoxLayout(central);
    splitter_ = new QSplitter;
    splitter_->setChildrenCollapsible(false);
    column->addWidget(splitter_, 1);
    setCentralWidget(central);

    auto* left = new QVBoxLayout(new QWidget(splitter_));
    left->setContentsMargins({});
    left->addWidget(accounts_ = new QComboBox);
    left->addWidget(tree_ = new TXTreeView, 1);
    accounts_->setObjectName("cbUser");
    accounts_->setAccessibleName(Lng(NamedText::SortingOfficeAccount));
    connect(accounts_, &QComboBox::activated, this, [this](int index) {
        const auto number = accounts_->itemData(index).toUInt();
        TUser& root = services_.store.Root();
        // FillAccounts puts the root account at index 0, so that entry needs no lookup by number.
        const Ref<TUser> account =
            index == 0 ? Ref<TUser>(&root) : services_.store.Accounts().FindByNumber(number);
        // The box already shows the new choice when this signal arrives, so a refused switch has
        // to put the old account back.
        if (!account || !SelectAccount(*account))
            accounts_->setCurrentIndex(accounts_->findData(rules_->Account().Number()));
    });

    auto* info = new QLabel(Lng(NamedText::SortingOfficeInfo));
    info->setObjectName("tsInfo");
    info->setAlignment(Qt::AlignCenter);
    info->setWordWrap(true);
    info->setForegroundRole(QPalette::PlaceholderText);
    // LoadRule selects these pages by index: 0 is the hint shown when no rule is selected, 1 the
    // rule pages. Keep the order of the two addWidget calls.
    details_ = new QStackedWidget(splitter_);
    details_->addWidget(info);
    details_->addWidget(pages_ = new RulePages(services_));
    splitter_->setStretchFactor(1, 1);
    pages_->record = [this](std::function<void()> toggle) {
        // uid_ is passed at the time of the change, so the undo step stays tied to this rule after
        // another one is selected. A page toggle reports no failure, hence the fixed true.
        Record(uid_, [toggle = std::move(toggle)] {
            toggle();
            return true;
        });
    };
    connect(pages_, &RulePages::Changed, this, [this] {
        // With edited_ renewed, a repaint is enough for the tree to show unsaved edits, as its
        // columns ask ShownRuleAt for the rule.
        edited_ = pages_->Read();
        tree_->viewport()->update();
    });
    connect(pages_, &RulePages::ActionSelected, this, [this] {
        if (rules_) runner_.UpdateEnabled();
    });
    connect(&pages_->AddButton(), &QPushButton::clicked, this,
            [this] { collection_->FindProperty("AddSelectedFilterAction"_id)->Fire(); });

    auto* bottom = new QHBoxLayout;
    bottom->addWidget(refilter_ = new QCheckBox(Lng(NamedText::SortingOfficeRefilter)), 1);
    refilter_->setObjectName("cbRefilterCur");
    auto* ok = new QPushButton(Lng(Text::OkButton));
    ok->setObjectName("btnOK");
    bottom->addWidget(ok);
    auto* help = new QPushButton(Lng(NamedText::PageHelp));
    help->setObjectName("btnHelp");
    bottom->addWidget(help);
    connect(help, &QPushButton::clicked, this, [this] { preferences::ShowHelp(services_); });
    column->addLayout(bottom);
    connect(ok, &QPushButton::clicked, this, [this] {
        // The box is read before close(), which starts the deletion of this window.
        const bool refilters = refilter_->isChecked();
        // A click on the frame's button during close() would close the window in spite of a question.
        if (!CommitRule() || !close() || !refilters) return;
        // The main window is the context and the lambda captures nothing of this editor, so the
        // command still runs after the editor has been deleted.
        QTimer::singleShot(0, &services_.window.Widget(), [&commands = services_.window.Commands()] {
            commands.FindProperty("FolderAction"_id)->Fire("FolderRefilter"_id);
        });
    });

    search_ = new QLineEdit(this);
    search_->setObjectName("eSearch");
    search_->setAccessibleName(Lng(NamedText::SortingOfficeSearch));
    search_->setMaximumWidth(fontMetrics().averageCharWidth() * 32);
    search_->hide();
    // The focused rule is included in this search, so typing further letters stays on it as long
    // as it still matches. Empty text counts as found.
    new TQSearching(*search_,
                    [this](const QString& text) { return text.isEmpty() || FindRule(text, false, false); });
}

void TActionEditor::ConnectTree() {
    tree_->setObjectName("xtFilters");
    tree_->setAccessibleName(windowTitle());
    tree_->SetColumns(
        std::make_unique<TXTVFilterColumns>(std::bind_front(&TActionEditor::ShownRuleAt, this)));
    using namespace RuleColumn;
    for (const int column : {Name, Active, Manual, Hotkey, HotkeyOnly}) tree_->Columns().AddColumn(column);
    tree_->Columns().SetStretchedColumn(Name);
    tree_->SetOptions(xtoDrawTreeLines);
    tree_->SetMaxAutoLevel(1);
    tree_->SetEveryClickCounts(true);
    tree_->SetDragAllowed(true);
    connect(tree_, &TXTreeView::FocusedItemChanged, this, [this] {
        // A dialog that has been opened from the page of the earlier rule belongs to its controls.
        if (QApplication::activeModalWidget()) return WhenNoDialogRuns(*this, [this] { FollowTreeFocus(); });
        FollowTreeFocus();
    });
    connect(tree_, &TXTreeView::ItemExpanded, this, [this](TreeNode node, bool expanded) {
        const std::string key = KeyOf(PlaceOf(tree_->Nodes().GetData(node)));
        // FillTree sets isBusy_ while it expands nodes, so its own signals leave the set alone.
        // The set holds collapsed nodes, so a new node starts expanded.
        if (!isBusy_) expanded ? (void)collapsed_.erase(key) : (void)collapsed_.insert(key);
    });
    connect(tree_, &TXTreeView::ItemClicked, this, [this](TreeNode node, int column) {
        const RulePlace clicked = PlaceOf(tree_->Nodes().GetData(node));
        // Settle has to come first, as the loading of the clicked rule may still be waiting for a
        // dialog to end. If the pages hold another rule afterwards, the click is dropped, since
        // the toggle below acts on the pages.
        if (column == Name || column == Hotkey || !Settle() || clicked != place_ || uid_.empty()) return;
        pages_->Toggle(column == Active ? "cbActive" : column == Manual ? "cbManual" : "cbHotKeyonly");
        CommitRule();
    });
    tree_->acceptDrop = [this](const TreeDrop& drop) {
        const bool fits =
            drop.source == tree_ && drop.node &&
            rules_->CanDrop(PlaceOf(tree_->GetFocusedData()), PlaceOf(tree_->Nodes().GetData(drop.node)));
        return fits ? drop.proposed : Qt::IgnoreAction;
    };
    tree_->drop = [this](const TreeDrop& drop, Qt::DropAction) {
        const RulePlace target = PlaceOf(tree_->Nodes().GetData(drop.node));
        // The check made during the drag is repeated, because Settle may have changed place_ and
        // the rules. It also saves the edited rule, which Show requires.
        if (Settle() && rules_->CanDrop(place_, target))
            Show(rules_->Drop(place_, target, drop.keys & Qt::ControlModifier));
    };
}

// Refilling changes the current index but does not switch the account, because QComboBox emits
// activated only for a choice made by the user.
void TActionEditor::FillAccounts() {
    accounts_->clear();
    accounts_->addItem(Lng(Text::CommonFilters), services_.store.Root().Number());
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        if (!account->IsRoot() && account->IsAccessible())
            accounts_->addItem(QString::fromStdString(account->GetName()), account->Number());
    if (rules_) accounts_->setCurrentIndex(accounts_->findData(rules_->Account().Number()));
}

bool TActionEditor::SelectAccount(TUser& account) {
    if (&account == &rules_->Account()) return true;
    // The list is refilled before the lookup, so that an account that has become accessible since
    // the last filling is found.
    FillAccounts();
    if (accounts_->findData(account.Number()) < 0 || !CommitRule()) return false;
    ShowAccount(account);
    return true;
}

void TActionEditor::ShowAccount(TUser& account) {
    // An empty uid_ keeps ShownRuleAt from putting edited_ of the earlier account into the new
    // tree, and makes CommitRule do nothing. Callers that want the edits kept must commit before.
    uid_.clear();
    rules_.emplace(offices_, account);
    accounts_->setCurrentIndex(accounts_->findData(account.Number()));
    const RulePlace place = rules_->Find(account.Get(kLastRule)).value_or(RulePlace());
    FillTree(place);
    LoadRule(place);
}

bool TActionEditor::FocusRuleByUID(const std::string& uid, RuleSetKind preferred) {
    if (uid == uid_ && preferred == place_.set) return true;
    if (!CommitRule()) return false;
    // The reload comes after the commit and before the search, so that a rule added elsewhere can
    // be found.
    rules_->Reload();
    const auto place = rules_->Find(uid, preferred);
    return place && Show(*place);
}

// Returns what identifies a node across changes of the tree.
std::string TActionEditor::KeyOf(RulePlace place) const {
    // A uid survives a shift of the index, say from 2 to 3 after an insertion, so a collapsed rule
    // stays collapsed. A node without a rule uses the key of its data.
    const RuleRef rule = rules_->RuleAt(place);
    return rule ? rule->uid : std::to_string(DataOf(place).Key());
}

// The place must have an index, as it is dereferenced unchecked. An index past the end gives null.
// The edited rule is recognised by its uid, not its place.
const TMessageFilter* TActionEditor::ShownRuleAt(RulePlace place) const {
    const auto& entries = rules_->Sets().at(place.set).GetEntries();
    const TMessageFilter* rule = *place.index < entries.size() ? entries[*place.index].rule.get() : nullptr;
    return rule && rule->uid == uid_ ? &edited_ : rule;
}

void TActionEditor::FillTree(RulePlace focus) {
    const QScopedValueRollback busy(isBusy_, true);
    TXTVNodes& nodes = tree_->Nodes();
    // Clearing the nodes loses the scroll position, so the top row is kept and restored after the
    // update has ended.
    const int top = tree_->TopRow();
    {
        const TreeUpdate update(nodes);
        nodes.Clear();
        FillRuleNodes(nodes, *rules_);
        nodes.ForEachNode([&](TreeNode node) {
            if (!collapsed_.contains(KeyOf(PlaceOf(nodes.GetData(node))))) nodes.Expand(node);
            return true;
        });
    }
    tree_->ScrollToRow(top);
    // place_ is set before the selection changes, so that a focus signal arriving after isBusy_ is
    // released finds the place already current.
    tree_->SelectData(DataOf(place_ = focus));
}

void TActionEditor::LoadRule(RulePlace place) {
    // A place without a rule, such as the node of a whole set, leaves uid_ empty, and the hint
    // replaces the pages.
    const RuleRef rule = rules_->RuleAt(place_ = place);
    uid_ = rule ? rule->uid : std::string();
    if (rule) {
        pages_->Load(rules_->Account(), place.set, edited_ = *rule);
        rules_->Account().Set(kLastRule, uid_);
    }
    details_->setCurrentIndex(rule ? 1 : 0);
    runner_.UpdateEnabled();
}

// Shows the result of a change of the tree. The edited rule must have been saved before.
bool TActionEditor::Show(const Result<RulePlace>& changed) {
    // After a failed change the edited rule is looked up again, and if it is gone the node of its
    // set is selected. The error is shown last, when tree and pages agree again.
    const RulePlace place =
        changed ? *changed : rules_->Find(uid_, place_.set).value_or(RulePlace{place_.set});
    FillTree(place);
    LoadRule(place);
    if (!changed) ShowError(this, changed.error());
    return bool(changed);
}

void TActionEditor::FollowTreeFocus() {
    const RulePlace place = PlaceOf(tree_->GetFocusedData());
    if (isBusy_ || place == place_) return;
    if (CommitRule()) return LoadRule(place);
    // A refused commit moves the selection back to the rule on the pages. The signal this causes
    // ends at the comparison above, since the place then equals place_.
    tree_->SelectData(DataOf(place_));
}

// Without mayAsk nothing is shown: a rule that newly acts on every message is switched off instead
// of asked about, and an error is only returned.
bool TActionEditor::CommitRule(bool mayAsk) {
    if (uid_.empty() || !pages_->IsModified()) return true;
    // While a question or error is open, activation of the window would call Refresh and replace
    // the rule being saved; the flag also makes closeEvent refuse.
    const QScopedValueRollback busy(isBusy_, true);
    const RuleRef stored = rules_->RuleAt(place_);
    // There is no question if the stored rule already acted on every message, so it comes up when
    // an edit or a new rule brings this about.
    if (ActsOnEveryMessage(pages_->Read(), place_.set) &&
        !(stored && ActsOnEveryMessage(*stored, place_.set))) {
        const Answer answer = mayAsk ? AskAboutRuleWithoutCondition(this, edited_.name) : Answer::No;
        if (answer == Answer::Cancel) return false;
        // The end of the session may have turned the rule off meanwhile, and then been cancelled.
        if (pages_->Read().isActive != (answer == Answer::Yes)) pages_->Toggle("cbActive");
    }
    // The pages are read again, because the toggle above may have changed the active state. A
    // failure returns before SetSaved, so the rule still counts as modified and the next commit
    // tries again.
    if (const Status saved = rules_->Store(uid_, std::make_shared<TMessageFilter>(pages_->Read())); !saved) {
        if (mayAsk) ShowError(this, saved.error());
        return false;
    }
    pages_->StoreSharing();
    pages_->SetSaved();
    return true;
}

void TActionEditor::Refresh() {
    if (isBusy_ || !rules_->Reload()) return;
    const auto place = rules_->Find(uid_, place_.set);
    FillTree(place.value_or(RulePlace{place_.set}));
    // If the rule still exists and has unsaved edits, the pages keep them and just the tree is
    // renewed. If it is gone, the edits are dropped and the node of its set is loaded.
    if (!place || !pages_->IsModified()) LoadRule(place_);
}

// The record returns to its account and rule before it acts.
void TActionEditor::Record(const std::string& uid, std::function<bool()> toggle) {
    // Account, set and uid are captured now, because the window may show something else by the
    // time of the undo.
    changes_.Add(
        [this, account = Ref<TUser>(&rules_->Account()), set = place_.set, uid, toggle = std::move(toggle)] {
            // True lets Undo and Redo step over a change whose account is out of reach; false
            // would keep it next in line and block those behind it.
            if (!account->IsAccessible() || account->GetRemovalToken().stop_requested()) return true;
            if (!SelectAccount(*account)) return false;
            if (!uid.empty() && !rules_->Find(uid))
                return true; // The rule is gone, so the step is passed over.
            return (uid.empty() || FocusRuleByUID(uid, set)) && toggle();
        });
    runner_.UpdateEnabled();
}

bool TActionEditor::FindRule(const QString& text, bool backwards, bool skipsFocused) {
    const std::string wanted = FoldForSearch(text.toStdString());
    const TXTVNodes& nodes = tree_->Nodes();
    const TreeNode found = nodes.SearchRows(tree_->GetFocused(), backwards, skipsFocused, [&](TreeNode node) {
        const RulePlace place = PlaceOf(nodes.GetData(node));
        // Nodes of whole sets have no index and must not reach ShownRuleAt. Going through it lets
        // the search see unsaved edits too.
        const TMessageFilter* rule = place.index ? ShownRuleAt(place) : nullptr;
        if (!rule) return false;
        // The line breaks keep the fields apart: with the name "Spam" and the tag "mail", a search
        // for "ammail" should not match across them.
        const std::string own = rule->name + '\n' + rule->tag + '\n' + SlashUnescape(rule->GetFilterText());
        return FoldForSearch(own).find(wanted) != std::string::npos ||
               std::ranges::any_of(rule->actions, [&](const TFilterAction& action) {
                   return ActionTextContains(action, wanted, offices_.TextContext());
               });
    });
    // The selection raises the focus signal, and FollowTreeFocus then commits the old rule and
    // loads this one.
    if (found) tree_->SelectNode(found);
    return found;
}

void TActionEditor::Search(bool backwards) {
    // The focused rule is skipped here, or a repeated search would stop at the same match.
    if (!search_->text().isEmpty()) FindRule(search_->text(), backwards, true);
}

void TActionEditor::changeEvent(QEvent* event) {
    QMainWindow::changeEvent(event);
    // Qt sends this event on losing activation as well, hence the second test.
    if (event->type() != QEvent::ActivationChange || !isActiveWindow()) return;
    Refresh();
    runner_.UpdateEnabled();
    collection_->RefreshDynamic("QueryColourGroupItems"_id);
}

void TActionEditor::closeEvent(QCloseEvent* event) {
    // The window stays open while a commit is in progress or if it is refused; discards_ closes it
    // without saving.
    if (isBusy_ || (!discards_ && !CommitRule())) return event->ignore();
    uid_.clear();
    SaveFormSizes(*this, kSection, [this](FormIntegers& stored) {
        stored.Write(kTreeWidth, splitter_->sizes().front());
        // QSplitter reports 0 for a hidden pane. That value is not written, so the height stored
        // earlier survives.
        if (const int height = findChild<QSplitter*>("spConditions")->sizes().back())
            stored.Write(kActionsHeight, height);
    });
}

}
