/*
 * Runs the window in which quick templates are edited, on a QuickTemplateDraft that reaches the
 * stores only when changes are applied. The tree lists accounts and their templates, and shown_
 * names the node whose values are in the fields. Typed input stays in the fields, where IsDirty
 * finds it by comparison with the draft, until CommitEdits makes it a step of the history.
 * BuildTree and ShowItem overwrite the fields, so input must be committed or given up before
 * either is called. Undo, Redo, New and Delete change the draft and then rebuild the tree from it.
 */
#include "templates/ui/QuickTemplatesEditor.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScreen>
#include <QSplitter>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "templates/ui/SearchField.h"
#include "templates/ui/TemplateFrame.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::templates {
namespace {

using Id = QuickTemplateDraft::Id;
using Values = QuickTemplateValues;

// The key of a template's node is its id; that of an account's node is this bit and the account's number.
constexpr std::uint64_t kAccountBit = std::uint64_t{1} << 32;
NodeData ItemOf(const TUser& account) { return NodeData(kAccountBit | account.Number()); }
NodeData ItemOf(Id id) { return NodeData(std::uint64_t{id}); }
// Returns 0 for an account, which no template has as its id. Account 3 has the key 0x100000003 and
// template 3 the key 3, so the two cannot be confused.
Id TemplateOf(NodeData item) { return item.Key() & kAccountBit ? 0 : static_cast<Id>(item.Key()); }

// The numbers are stored in the setting "LastQTSort".
enum Column { kName = 1, kShared, kForNew, kForReplies, kForForwards, kHandle };

// Maps a column to its field, or to null for the name and handle columns. The array follows the
// order of the enum: kForNew is 3 and kShared is 2, so kForNew takes index 1. ToggleFlag has a
// second array in the same order.
bool Values::* FlagOf(int column) {
    constexpr bool Values::* kFlags[] = {&Values::isShared, &Values::forNew, &Values::forReplies,
                                         &Values::forForwards};
    return column >= kShared && column <= kForForwards ? kFlags[column - kShared] : nullptr;
}

// Compares in ascending order. For a flag, a set and b unset give 0 - 1 = -1, so marked templates
// come first. Equal flags or handles are ordered by name.
int CompareTemplates(const Values& a, const Values& b, int column) {
    int order = 0;
    if (const auto flag = FlagOf(column)) order = b.*flag - a.*flag;
    if (column == kHandle) order = CompareText(FoldCase(a.handle), FoldCase(b.handle));
    return order != 0 ? order : CompareText(FoldCase(a.name), FoldCase(b.name));
}

// Supplies the texts of the tree from the draft. For the template being edited, the typed input
// replaces the draft's values, so the row follows the typing before anything is committed. Rows
// whose id is not found in the draft are treated as accounts and have a text only in the name
// column.
class TQTListColumns final : public TXTVColumns {
public:
    // The function returns what the user is typing for a template, if it is the one being edited.
    TQTListColumns(const QuickTemplateDraft& draft, std::function<std::optional<Values>(Id)> getInput)
        : draft_(draft), getInput_(std::move(getInput)) {}

    QString GetText(TreeNode, NodeData item, int column) const override {
        const Id id = TemplateOf(item);
        if (const Values* stored = draft_.Find(id)) {
            const Values values = getInput_(id).value_or(*stored);
            if (const auto flag = FlagOf(column)) return values.*flag ? QStringLiteral("✓") : QString();
            return QString::fromStdString(column == kHandle ? values.handle : values.name);
        }
        for (const Ref<TUser>& account : draft_.Accounts())
            if (ItemOf(*account) == item && column == kName)
                return account->IsRoot() ? Lng(NamedText::QtCommonTemplates)
                                         : QString::fromStdString(account->GetName());
        return {};
    }
    void GetCellLook(TreeNode, NodeData item, int column, TreeLook& look) const override {
        look.bold = !TemplateOf(item);
        if (FlagOf(column)) look.alignment = Qt::AlignHCenter;
    }

private:
    const QuickTemplateDraft& draft_;
    const std::function<std::optional<Values>(Id)> getInput_;
};

template <class Control, class... Arguments>
Control* Make(const char* name, Arguments&&... arguments) {
    auto* control = new Control(std::forward<Arguments>(arguments)...);
    control->setObjectName(name);
    return control;
}

}

const Command<TQTemplatesEditor> TQTemplatesEditor::kCommands[] = {
    {"NewQT"_id, &TQTemplatesEditor::New, &TQTemplatesEditor::IsAllowed},
    {"DelQT"_id, &TQTemplatesEditor::Delete, &TQTemplatesEditor::IsAllowed},
    {"UndoQT"_id, &TQTemplatesEditor::Undo, &TQTemplatesEditor::IsAllowed},
    {"RedoQT"_id, &TQTemplatesEditor::Redo, &TQTemplatesEditor::IsAllowed},
    {"Close"_id, &TQTemplatesEditor::Close},
    {"QSearchNext"_id, &TQTemplatesEditor::SearchAgain},
    {"QSearchPrev"_id, &TQTemplatesEditor::SearchAgain},
};

// The tree and the editors must exist before BuildTree runs, because that ends in ShowItem, which
// writes to the editors. RestorePlacement needs the tree's columns and the splitter.
TQTemplatesEditor::TQTemplatesEditor(Services& services, QWidget* owner)
    : QDialog(owner, owner ? Qt::Dialog : Qt::Window),
      services_(services),
      draft_(services.store),
      commands_(services.controller.Manager().CreateInstance("Template_Property"_id)),
      runner_(*this, *commands_, kCommands) {
    setObjectName("QTemplatesEditor");
    setWindowTitle(Lng(NamedText::QtEditorTitle));

    search_ = Make<QLineEdit>("eSearch", this);
    search_->setPlaceholderText(Lng(NamedText::QtSearchHint));
    search_->setAccessibleName(search_->placeholderText());
    search_->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    search_->setMinimumWidth(240);
    search_->hide(); // The toolbar shows it.
    connect(search_, &QLineEdit::textChanged, this, [this] { Search(false, false); });

    SetUpTree();
    splitter_ = Make<QSplitter>("xSplit");
    splitter_->setChildrenCollapsible(false);
    splitter_->addWidget(tree_);
    splitter_->addWidget(CreateEditors());
    splitter_->setStretchFactor(1, 1);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setObjectName("bOK");
    buttons->button(QDialogButtonBox::Cancel)->setObjectName("bCancel");
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    buttons->addButton(QDialogButtonBox::Help)->setObjectName("bHelp");
    connect(buttons, &QDialogButtonBox::helpRequested, this, [this] { preferences::ShowHelp(services_); });
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(Make<QWidget>("TopDock"));
    layout->addWidget(splitter_, 1);
    layout->addWidget(buttons);

    services.controller.ApplyLayoutCollection("Template_Layout"_id, this, {commands_.get()});
    RestorePlacement();
    BuildTree(ItemOf(services.store.Root()));
    tree_->setFocus();
}

// The controls refer to members of this class.
TQTemplatesEditor::~TQTemplatesEditor() {
    // The base class would delete the child widgets only after draft_ and the other members are
    // gone, while the tree's columns hold a reference to draft_. Deleting the splitter here takes
    // the tree and the editors with it. The tree is disconnected first, so that no focus change
    // during the deletion reaches ShowFocusedItem.
    tree_->disconnect(this);
    delete splitter_;
}

void TQTemplatesEditor::SetUpTree() {
    tree_ = Make<TXTreeView>("xtList");
    tree_->setAccessibleName(windowTitle());
    tree_->SetOptions(xtoQuickSearch | xtoDrawTreeLines | xtoHeaderHotTrack | xtoHeaderClickSort);
    tree_->SetShowHeader(true);
    tree_->SetColumns(std::make_unique<TQTListColumns>(draft_, [this](Id id) {
        return id == ShownTemplate() && !isFilling_ ? std::optional(GetInput()) : std::nullopt;
    }));
    TXTVColumns& columns = tree_->Columns();
    columns.AddColumn(kName, 160, Lng(Text::NameCaption));
    const std::pair<Column, TextId> others[] = {{kShared, NamedText::QtSharedColumn},
                                                {kHandle, Text::Handle},
                                                {kForNew, NamedText::QtNewColumn},
                                                {kForReplies, Text::ReplyTemplateColumn},
                                                {kForForwards, Text::ForwardTemplateColumn}};
    for (const auto& [column, caption] : others) {
        columns.AddColumn(column, 80, Lng(caption));
        if (column != kHandle) columns.SetWidth(columns.Count() - 1, columns.WidthForCaption(column));
    }
    columns.SetStretchedColumn(kName);
    // The key is the column's number, negative for descending order; -6 sorts by handle from the
    // end. With 0, the columns get no sort order here.
    if (const int key = services_.settings.Get<"LastQTSort">()) columns.SetSortOrderQuiet({key});
    columns.onSortChanged = [this](const std::vector<int>&) {
        services_.settings.Set<"LastQTSort">(tree_->Columns().PrimarySortKey());
        // Rebuilding fills the fields from the draft, so typed input is committed first. If its
        // handle is refused, the tree is not rebuilt.
        if (CommitEdits()) BuildTree(shown_);
    };
    connect(tree_, &TXTreeView::FocusedItemChanged, this, [this] { ShowFocusedItem(); });
    connect(tree_, &TXTreeView::ItemClicked, this,
            [this](TreeNode node, int column) { ToggleFlag(node, column); });
}

QWidget* TQTemplatesEditor::CreateEditors() {
    name_ = Make<QLineEdit>("eName");
    handle_ = Make<QLineEdit>("eHandle");
    handle_->setToolTip(Lng(NamedText::QtHandleHint));
    shared_ = Make<QCheckBox>("cbShare", Lng(NamedText::QtShare));
    forNew_ = Make<QCheckBox>("cbForNew", Lng(NamedText::QtForNew));
    forReplies_ = Make<QCheckBox>("cbReplies", Lng(NamedText::QtForReplies));
    forForwards_ = Make<QCheckBox>("cbForward", Lng(NamedText::QtForForwards));
    editorKey_ = Make<TXShortcutEditor>("hkEditor");
    newKey_ = Make<TXShortcutEditor>("hkNewMsg");
    replyKey_ = Make<TXShortcutEditor>("hkReply");
    for (TXShortcutEditor* field : {editorKey_, newKey_, replyKey_}) {
        field->installEventFilter(this);
        // A key that cannot be stored must not look as if it had been accepted.
        connect(field, &TXShortcutEditor::Changed, this,
                [field] { field->SetShortCut(KeyOfCode(CodeOfKey(field->ShortCut()))); });
    }
    frame_ = Make<TFr_Template>("TplFrame", services_, nullptr);

    fields_ = Make<QWidget>("pnTopEdit");
    auto* form = new QFormLayout(fields_);
    form->setContentsMargins({});
    form->addRow(Lng(NamedText::QtName), name_);
    form->addRow(Lng(NamedText::QtHandle), handle_);
    form->addRow(QString(), shared_);
    form->addRow(new QLabel(Lng(NamedText::QtUseFor)), forNew_);
    form->addRow(QString(), forReplies_);
    form->addRow(QString(), forForwards_);
    form->addRow(Lng(NamedText::QtEditorKey), editorKey_);
    form->addRow(Lng(NamedText::QtNewKey), newKey_);
    form->addRow(Lng(NamedText::QtReplyKey), replyKey_);

    // Typing does not change the draft. It only redraws the shown row, which reads the fields, and
    // refreshes the commands, since Undo and Redo depend on IsDirty.
    const auto update = [this] {
        if (isFilling_) return;
        runner_.UpdateEnabled();
        tree_->Nodes().NodeChanged(tree_->Nodes().FindNodeByData(shown_));
    };
    for (QLineEdit* field : fields_->findChildren<QLineEdit*>())
        connect(field, &QLineEdit::textChanged, this, update);
    for (QCheckBox* box : fields_->findChildren<QCheckBox*>())
        connect(box, &QCheckBox::toggled, this, update);
    connect(frame_, &TFr_Template::Changed, this, update);

    create_ = Make<QPushButton>("bNew", Glyph("list_add"), Lng(NamedText::QtCreate));
    create_->setAutoDefault(false);
    connect(create_, &QPushButton::clicked, this, [this] { commands_->FindProperty("NewQT"_id)->Fire(); });
    auto* empty = new QWidget;
    (new QVBoxLayout(empty))->addWidget(create_, 0, Qt::AlignCenter);
    // ShowItem picks the page by its index: 0 has the button for an account, 1 the text of a
    // template.
    pages_ = Make<QStackedWidget>("pnTemplate");
    pages_->addWidget(empty);
    pages_->addWidget(frame_);

    auto* editors = Make<QWidget>("pnEditors");
    auto* layout = new QVBoxLayout(editors);
    layout->setContentsMargins(6, 0, 0, 0);
    layout->addWidget(fields_);
    layout->addWidget(pages_, 1);
    return editors;
}

void TQTemplatesEditor::RestorePlacement() {
    const Settings& settings = services_.settings;
    int listWidth = settings.Get<"LastQTEditorListWidth">();
    // Without a stored width, the list gets the sum of its columns and 40 more. With columns of
    // 400 in all, the list is 440 wide and the window 1000, unless the screen is smaller.
    if (listWidth <= 0) {
        listWidth = 40;
        for (int i = 0; i < tree_->Columns().Count(); ++i) listWidth += tree_->Columns().GetWidth(i);
    }
    resize(QSize(listWidth + 560, 660).boundedTo(screen()->availableSize()));
    const QRect place(settings.Get<"LastQTEditorPosX">(), settings.Get<"LastQTEditorPosY">(),
                      settings.Get<"LastQTEditorSizeX">(), settings.Get<"LastQTEditorSizeY">());
    if (!place.isEmpty()) PlaceFormOnScreen(*this, place);
    splitter_->setSizes({listWidth, 1});
    if (settings.Get<"LastQTEditorZoom">()) setWindowState(Qt::WindowMaximized);
}

void TQTemplatesEditor::StorePlacement() {
    Settings& settings = services_.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"LastQTEditorPosX">(place.x());
    settings.Set<"LastQTEditorPosY">(place.y());
    settings.Set<"LastQTEditorSizeX">(place.width());
    settings.Set<"LastQTEditorSizeY">(place.height());
    settings.Set<"LastQTEditorListWidth">(tree_->width());
    settings.Set<"LastQTEditorZoom">(isMaximized());
}

// ---- The tree

void TQTemplatesEditor::BuildTree(NodeData selected) {
    // Rebuilds the tree from the draft and shows the focused item. Input that the caller has not
    // committed may be lost at the end, when ShowItem fills the fields.
    TXTVNodes& nodes = tree_->Nodes();
    const int sortKey = tree_->Columns().PrimarySortKey();
    {
        const TreeUpdate update(nodes);
        std::vector<NodeData> items;
        for (const Ref<TUser>& account : draft_.Accounts()) items.push_back(ItemOf(*account));
        nodes.AssignChildren(kNoNode, items);
        for (const Ref<TUser>& account : draft_.Accounts()) {
            std::vector<Id> ids = draft_.TemplatesOf(*account);
            std::ranges::stable_sort(ids, [&](Id a, Id b) {
                return CompareTemplates(*draft_.Find(a), *draft_.Find(b), std::abs(sortKey)) < 0;
            });
            // Reversing also turns round the order by name among equals: with key -2, templates
            // that are not shared come first and their names run from the end of the alphabet.
            if (sortKey < 0) std::ranges::reverse(ids);
            items.clear();
            for (const Id id : ids) items.push_back(ItemOf(id));
            const TreeNode node = nodes.FindNodeByData(ItemOf(*account));
            const bool wasEmpty = !nodes.HasChildren(node);
            nodes.AssignChildren(node, items);
            // An account opens when it gets its first templates. Later rebuilds do not open it
            // again, so that one the user has closed can stay closed.
            if (wasEmpty) nodes.Expand(node);
        }
    }
    if (nodes.FindNodeByData(selected)) tree_->SelectData(selected);
    // ShowFocusedItem would not do here: after an undo the item can be the same as shown_, yet its
    // values have changed.
    ShowItem(tree_->GetFocusedData());
}

void TQTemplatesEditor::SelectAccount(const TUser& account) {
    const TreeNode node = tree_->Nodes().FindNodeByData(ItemOf(account));
    if (!node) return;
    tree_->Nodes().Expand(node);
    tree_->SelectNode(node);
    ShowFocusedItem();
}

void TQTemplatesEditor::ReloadIfUnchanged() {
    if (HasChanges()) return;
    // Taken before Reload, because a template's account is looked up by its id in the draft. Only
    // the account is selected again, not the template.
    const Ref<TUser> account = AccountOf(shown_);
    draft_.Reload();
    BuildTree(ItemOf(account ? *account : services_.store.Root()));
}

void TQTemplatesEditor::ShowFocusedItem() {
    const NodeData item = tree_->GetFocusedData();
    // Commits the old item before showing the new one. When the handle is refused, CommitEdits
    // selects the old node again; a call that this causes ends here, because the item equals
    // shown_.
    if (item != shown_ && CommitEdits()) ShowItem(item);
}

void TQTemplatesEditor::ShowItem(NodeData item) {
    shown_ = item;
    const Values* stored = draft_.Find(ShownTemplate());
    const Values values = stored ? *stored : Values();
    const Ref<TUser> account = AccountOf(item);
    {
        // Holds back the update handler and the live text of the tree until the last field is set;
        // otherwise they would work on a mixture of two templates.
        const QScopedValueRollback filling(isFilling_, true);
        name_->setText(QString::fromStdString(values.name));
        handle_->setText(QString::fromStdString(values.handle));
        shared_->setChecked(values.isShared);
        forNew_->setChecked(values.forNew);
        forReplies_->setChecked(values.forReplies);
        forForwards_->setChecked(values.forForwards);
        editorKey_->SetShortCut(KeyOfCode(values.editorKey));
        newKey_->SetShortCut(KeyOfCode(values.newKey));
        replyKey_->SetShortCut(KeyOfCode(values.replyKey));
        frame_->SetAccount(stored ? account : nullptr);
        frame_->SetText(values.text);
    }
    pages_->setCurrentIndex(stored ? 1 : 0);
    // What a locked account shares may be used, but not changed.
    const bool mayChange = account && account->IsAccessible();
    // IsDirty relies on this state, so disabled fields never count as changed. The page stays
    // enabled for an accessible account without a template, since it has the button that creates
    // one.
    fields_->setEnabled(mayChange && stored);
    pages_->setEnabled(mayChange);
    runner_.UpdateEnabled();
}

TQTemplatesEditor::Id TQTemplatesEditor::ShownTemplate() const { return TemplateOf(shown_); }

Ref<TUser> TQTemplatesEditor::AccountOf(NodeData item) const {
    if (const Id id = TemplateOf(item)) return draft_.AccountOf(id);
    for (const Ref<TUser>& account : draft_.Accounts())
        if (ItemOf(*account) == item) return account;
    return {};
}

void TQTemplatesEditor::ToggleFlag(TreeNode node, int column) {
    // A click counts only on the row whose values are in the fields; if ShowFocusedItem was
    // refused, shown_ is still another template. The id "DelQT" asks whether a template is shown
    // and may be changed.
    if (!FlagOf(column) || tree_->Nodes().GetData(node) != shown_ || !IsAllowed("DelQT"_id)) return;
    QCheckBox* const boxes[] = {shared_, forNew_, forReplies_, forForwards_};
    boxes[column - kShared]->toggle();
    CommitEdits();
}

// Typing calls this without skipping the focused row, so the selection stays while that row still
// matches a longer text. Enter skips it to move on. An empty text leaves the selection alone.
void TQTemplatesEditor::Search(bool backwards, bool skipsFocused) {
    const std::string wanted = FoldForSearch(search_->text().toStdString());
    if (wanted.empty()) return ShowSearchResult(*search_, true);
    const auto matches = [&](TreeNode node) {
        // Account nodes have no values and never match. The search reads the draft, so uncommitted
        // input is not found.
        const Values* values = draft_.Find(TemplateOf(tree_->Nodes().GetData(node)));
        return values && (HasText(values->name, wanted) || HasText(values->handle, wanted) ||
                          HasText(values->text, wanted));
    };
    const TreeNode found = tree_->Nodes().SearchRows(tree_->GetFocused(), backwards, skipsFocused, matches);
    ShowSearchResult(*search_, found != kNoNode);
    if (found) tree_->SelectNode(found);
}

// ---- Input

QuickTemplateValues TQTemplatesEditor::GetInput() const {
    // IsDirty compares this with the draft, so what ShowItem puts into the fields has to come back
    // equal here, or merely looking at a template would count as a change. A blank typed after the
    // handle is cut off and makes no difference.
    return {.name = name_->text().toStdString(),
            .handle = handle_->text().trimmed().toStdString(),
            .text = frame_->GetText(),
            .isShared = shared_->isChecked(),
            .forNew = forNew_->isChecked(),
            .forReplies = forReplies_->isChecked(),
            .forForwards = forForwards_->isChecked(),
            .editorKey = CodeOfKey(editorKey_->ShortCut()),
            .newKey = CodeOfKey(newKey_->ShortCut()),
            .replyKey = CodeOfKey(replyKey_->ShortCut())};
}

bool TQTemplatesEditor::IsDirty() const {
    const Values* values = draft_.Find(ShownTemplate());
    return values && fields_->isEnabled() && *values != GetInput();
}

// Returns false if the typed handle is taken. The fields then keep the input, and the caller must
// not replace them or store anything.
bool TQTemplatesEditor::CommitEdits() {
    if (!IsDirty()) return true;
    const Id id = ShownTemplate();
    Values input = GetInput();
    // An unchanged handle is not checked, so a template whose handle is already a duplicate can
    // still be edited otherwise.
    if (input.handle != draft_.Find(id)->handle &&
        draft_.IsHandleTaken(*draft_.AccountOf(id), input.handle, id)) {
        // The focus may already be on another node, so it goes back to the template that the
        // message is about.
        tree_->SelectData(shown_);
        ShowMessage(this, Lng(NamedText::QtHandleExists, input.handle), PromptIcon::Error);
        handle_->setFocus();
        return false;
    }
    draft_.Change(id, std::move(input));
    tree_->Nodes().NodeChanged(tree_->Nodes().FindNodeByData(shown_));
    runner_.UpdateEnabled();
    return true;
}

// ---- Commands

bool TQTemplatesEditor::IsAllowed(NameId command) const {
    // Undo is possible with typed input alone, because it first makes the input a step. Redo does
    // not commit, and the rebuilt tree would overwrite the input, so it needs unchanged fields.
    if (command == "UndoQT"_id) return draft_.NextToUndo() || IsDirty();
    if (command == "RedoQT"_id) return draft_.NextToRedo() && !IsDirty();
    const Ref<TUser> account = AccountOf(shown_);
    return account && account->IsAccessible() && (command == "NewQT"_id || ShownTemplate());
}

void TQTemplatesEditor::New(TProperty&) {
    ShowFocusedItem();
    if (const Ref<TUser> account = AccountOf(shown_)) NewTemplate(*account, {});
}

void TQTemplatesEditor::NewTemplate(const TUser& account, const std::string& text) {
    const Ref<TUser> owner = AccountOf(ItemOf(account));
    if (!owner || !owner->IsAccessible() || !CommitEdits()) return;
    Values values = ShownTemplate() ? Values() : GetInput();
    if (values.name.empty()) values.name = GetLng(NamedText::QtNewName);
    // A second template with "new" does not fail: Add gives a taken handle a number.
    if (values.handle.empty()) values.handle = "new";
    values.text = text;
    BuildTree(ItemOf(draft_.Add(owner, std::move(values))));
    name_->setFocus();
    name_->selectAll();
}

void TQTemplatesEditor::Delete(TProperty&) {
    ShowFocusedItem();
    if (!IsAllowed("DelQT"_id)) return;
    const TXTVNodes& nodes = tree_->Nodes();
    const TreeNode node = nodes.FindNodeByData(shown_);
    // Chosen while the node still exists. In A, B, C, deleting B selects C, deleting C selects B,
    // and deleting the last one left selects the account.
    TreeNode next = nodes.GetNextSibling(node);
    if (!next) next = nodes.GetPrevSibling(node);
    if (!next) next = nodes.GetParent(node);
    // Recorded as a step of its own, so undoing the deletion brings back the template as typed.
    // The check in CommitEdits is left out, so a taken handle does not stop the deletion.
    if (IsDirty()) draft_.Change(ShownTemplate(), GetInput());
    draft_.Delete(ShownTemplate());
    BuildTree(nodes.GetData(next));
}

void TQTemplatesEditor::Undo(TProperty&) {
    // Typed input becomes the newest step, so it is what this call takes back. NextToUndo must be
    // read after that.
    if (IsDirty()) draft_.Change(ShownTemplate(), GetInput());
    Step(draft_.NextToUndo(), &QuickTemplateDraft::Undo);
}

void TQTemplatesEditor::Redo(TProperty&) {
    if (!IsDirty()) Step(draft_.NextToRedo(), &QuickTemplateDraft::Redo);
}

// A template that is not shown is only selected, so that the user sees it before it changes.
void TQTemplatesEditor::Step(Id id, void (QuickTemplateDraft::*step)()) {
    if (!id) return;
    // If the template exists but is not in the fields, this call only shows it and the next one
    // takes the step. A deleted one cannot be shown, so its step is taken at once.
    if (id == ShownTemplate() || !draft_.Find(id)) (draft_.*step)();
    // Undoing the creation of a template removes it, so its account is selected instead. The draft
    // must therefore still find the account by the id of a template that no longer exists.
    BuildTree(draft_.Find(id) ? ItemOf(id) : ItemOf(*draft_.AccountOf(id)));
}

// ---- Closing

bool TQTemplatesEditor::ApplyChanges() {
    if (!CommitEdits()) return false;
    if (!draft_.HasChanges()) return true;
    const Status stored = draft_.Apply();
    ShowItem(shown_);
    // Called after an error too, since some templates may have been stored before it. The changes
    // that failed stay in the draft, and done keeps the window open.
    if (onStored) onStored();
    if (!stored) ShowError(this, stored.error());
    return bool(stored);
}

bool TQTemplatesEditor::SaveSilently() {
    // Asks nothing and shows nothing: a taken handle gets a number from the draft instead of a
    // message. The fields and the tree are not refreshed.
    if (IsDirty()) draft_.Change(ShownTemplate(), GetInput());
    return bool(draft_.Apply());
}

// OK and Cancel both end here. Returning without QDialog::done keeps the window open, as after
// Cancel in the question or a failed save. If the user rejects the window but answers Yes, the
// changes are stored and the result is still Rejected, so onStored is what tells of them.
void TQTemplatesEditor::done(int result) {
    bool saves = result == Accepted;
    if (!saves && HasChanges()) {
        const Answer answer = ShowConfirmation(this, {.text = GetLng(NamedText::QtSaveChanges),
                                                      .buttons = Buttons::YesNoCancel,
                                                      .icon = PromptIcon::Question,
                                                      .preset = Answer::Yes});
        if (answer == Answer::Cancel) return;
        saves = answer == Answer::Yes;
    }
    if (saves && !ApplyChanges()) return;
    StorePlacement();
    QDialog::done(result);
}

// Tab passes through the shortcut fields, which would take it for a shortcut.
bool TQTemplatesEditor::eventFilter(QObject* watched, QEvent* event) {
    // focusNextPrevChild returns false if it finds no other control, and the field then gets the
    // key as usual.
    if (event->type() == QEvent::KeyPress && qobject_cast<TXShortcutEditor*>(watched))
        if (const int key = static_cast<QKeyEvent*>(event)->key();
            key == Qt::Key_Tab || key == Qt::Key_Backtab)
            return focusNextPrevChild(key == Qt::Key_Tab);
    return QDialog::eventFilter(watched, event);
}

// Enter in the search field searches on, instead of closing the window.
void TQTemplatesEditor::keyPressEvent(QKeyEvent* event) {
    // Skipping the focused row lets repeated Enter walk through the matches; Shift goes backwards.
    if (search_->hasFocus() && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter))
        Search(event->modifiers().testFlag(Qt::ShiftModifier), true);
    else
        QDialog::keyPressEvent(event);
}

}
