/*
 * Lets the user rearrange the menus, toolbars and shortcuts of one window, holding the edits in
 * memory until the dialog is accepted. The bar tree picks an entry of bars_, whose layout has a
 * LayoutEditor in editors_; the layout tree mirrors that editor's nodes, so the position of an
 * item is also the path of its node. An edit takes the current editor and path, changes the editor
 * and then calls FillLayout(), which rebuilds the tree and refreshes the buttons. The shortcuts
 * page is a second view that moves the selection of the first, so the same functions serve both.
 * accept() writes deletions, changed layouts, placements and options in that order, then asks for
 * a save and a rebuild.
 */
#include "ui/controls/CustomizeWindow.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QGuiApplication>
#include <QHeaderView>
#include <QInputDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QSignalBlocker>
#include <QTabWidget>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/CommandTree.h"
#include "ui/controls/ImageChooser.h"
#include "ui/controls/LayoutTree.h"
#include "ui/controls/ShortcutEditor.h"
#include "ui/controls/TextNames.h"
#include "ui/controls/WindowLayouts.h"
#include "ui/definitions/Placement.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {
namespace {

constexpr int kBar = Qt::UserRole; // an index into bars_; -1 for the item of a window

// Both kinds of shortcut layouts fall to the default, as does a type that is added without a case
// here.
const char* GlyphOf(NameId layoutType) {
    switch (layoutType) {
        case LayoutType::MenuBar:
            return "application_menu";
        case LayoutType::ToolBar:
            return "configure_toolbars";
        case LayoutType::PopupMenu:
            return "view_list_text";
        default:
            return "configure_shortcuts";
    }
}

QString Plain(const std::string& caption) { return WithoutAccelerator(QString::fromStdString(caption)); }

GuiText Literal(const QString& text) { return {GuiText::Kind::Literal, text.toStdString()}; }

bool IsShiftHeld() { return QGuiApplication::keyboardModifiers() & Qt::ShiftModifier; }

// Returns nothing if the user cancels.
std::optional<QString> AskText(QWidget* owner, TextId prompt, const QString& text = {}) {
    bool accepted = false;
    // getText() returns an empty string for a cancelled prompt as well as for an empty answer;
    // `accepted` tells the two apart. An answer of blanks alone is trimmed to an empty string:
    // callers that ask for a caption drop it, while EditHint() stores it.
    const QString answer =
        QInputDialog::getText(owner, Lng(Text::CustomiseUI), Lng(prompt), QLineEdit::Normal, text, &accepted);
    return accepted ? std::optional(answer.trimmed()) : std::nullopt;
}

bool Confirm(QWidget* owner, TextId question) {
    return AskToConfirm(owner, GetLng(question), Buttons::YesNo, Answer::No);
}

// Returns the identifier for a toolbar that the user named. Other characters than letters, digits and "_"
// become their decimal codes.
std::string NameFor(std::string_view collection, const QString& caption) {
    std::string name(collection);
    name += '_';
    for (const QChar c : caption) {
        // The limit of 128 keeps accented letters out, which isLetterOrNumber() accepts but the
        // cast to char would damage. "My bar" gives "_My32bar" after the collection name. The
        // codes have no delimiter, so "a b" and "a32b" give the same name; NewToolBar() adds a
        // number when a name is taken.
        const bool keeps = c.unicode() < 128 && (c.isLetterOrNumber() || c == u'_');
        name += keeps ? std::string(1, static_cast<char>(c.unicode())) : std::to_string(c.unicode());
    }
    return name;
}

// `parent` has one child for each node.
void HideSeparators(QTreeWidgetItem& parent, const std::vector<LayoutNode>& nodes) {
    for (int i = 0; i < std::ssize(nodes); ++i) {
        // Separators are hidden rather than left out, so that the index of an item stays the index
        // of its node. Without them, paths taken from the shortcut tree would point to the wrong
        // nodes.
        if (nodes[i].IsMark()) parent.child(i)->setHidden(true);
        HideSeparators(*parent.child(i), nodes[i].children);
    }
}

}

// The pages come first, because FillBars() ends in UpdateButtons(), which touches the trees, the
// buttons, the check box and the size list of the arrange page. The options page must exist before
// keys reach eventFilter(), which reads simpleShortcuts_.
CustomizeWindow::CustomizeWindow(TGUIController& controller, QWidget* window, NameId layout)
    : QDialog(window), controller_(controller), manager_(controller.Manager()), target_(window) {
    setObjectName(QStringLiteral("frmCustomizer2"));
    setWindowTitle(Lng(Text::CustomiseUI));
    auto* tabs = new QTabWidget;
    tabs->addTab(MakeArrangePage(), Lng(NamedText::CstArrange));
    const int shortcutsTab = tabs->addTab(MakeShortcutsPage(), Lng(NamedText::CstShortcuts));
    // The shortcut tree is filled anew whenever its page is opened, so it needs no updates while
    // the user edits on the first page.
    connect(tabs, &QTabWidget::currentChanged, this, [this, shortcutsTab](int tab) {
        if (tab == shortcutsTab) FillShortcuts();
    });
    tabs->addTab(MakeOptionsPage(), Lng(NamedText::CstOptions));
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* all = new QVBoxLayout(this);
    all->addWidget(tabs);
    all->addWidget(buttons);
    // A screen with 1024 x 768 available pixels gives 1024 x 660: each dimension is limited by
    // itself.
    resize(QSize(1080, 660).boundedTo(screen()->availableSize()));
    // Comes after resize(), so that stored sizes can replace the default. done() saves under the
    // same key.
    LoadFormSizes(*this, "\\Customizer2");

    FillBars(layout);
    for (QTreeWidget* tree : {layoutTree_, shortcutTree_}) tree->installEventFilter(this);
}

// The trees report a new current item while they are destroyed, when the members are gone already.
CustomizeWindow::~CustomizeWindow() {
    // The lambdas were connected with `this` as their context object, so this call drops them
    // along with the connections to member functions.
    for (QObject* child : findChildren<QObject*>()) child->disconnect(this);
}

QWidget* CustomizeWindow::MakeArrangePage() {
    barTree_ = MakeTree("xtvContainer", {Lng(NamedText::CstArrange)});
    commands_ = MakeCommandTree();
    layoutTree_ = MakeTree("xtvLayout", {Lng(NamedText::CstLayout), Lng(NamedText::CstShortcuts)});
    imageSize_ = new QComboBox;
    imageSize_->setObjectName(QStringLiteral("cbToolbarImageSize"));
    imageSize_->addItems({Lng(NamedText::CstToolbarIcons), Lng(NamedText::CstMenuIcons)});

    const auto button = [&](const char* name, TextId text, auto action) {
        auto* made = new QPushButton(Lng(text));
        made->setObjectName(name);
        // Push buttons in a dialog are auto-default unless told otherwise, and Enter could then
        // press one of these instead of OK.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        return made;
    };
    renameBar_ = button("bRenameToolbar", NamedText::CstRenameToolbar, [this] { RenameToolBar(); });
    deleteBar_ = button("bDeleteToolbar", NamedText::CstDeleteToolbar, [this] { DeleteToolBar(); });
    restore_ = button("bRestore", NamedText::CstRestore, [this] { Restore(); });
    // Shift turns the rename button into a second way to edit the hint.
    rename_ = button("bRename", NamedText::CstRename, [this] { IsShiftHeld() ? EditHint() : Rename(); });
    hint_ = button("bHint", NamedText::CstEditHint, [this] { EditHint(); });
    image_ = button("bImage", NamedText::CstImage, [this] { ChooseImage(); });
    shortcuts_ = button("bShortcuts", NamedText::CstEditShortcuts, [this] { EditShortcuts(); });
    hidden_ = new QCheckBox(Lng(NamedText::CstHidden));
    hidden_->setObjectName(QStringLiteral("cbHidden"));

    auto* bars = new QVBoxLayout;
    bars->addWidget(barTree_);
    bars->addWidget(imageSize_);
    auto* barButtons = new QGridLayout;
    barButtons->addWidget(button("bNewToolbar", NamedText::CstNewToolbar, [this] { NewToolBar(); }), 0, 0);
    barButtons->addWidget(renameBar_, 0, 1);
    barButtons->addWidget(deleteBar_, 1, 0);
    barButtons->addWidget(restore_, 1, 1);
    bars->addLayout(barButtons);
    auto* itemButtons = new QGridLayout;
    itemButtons->addWidget(rename_, 0, 0);
    itemButtons->addWidget(hint_, 0, 1);
    itemButtons->addWidget(hidden_, 0, 2);
    itemButtons->addWidget(image_, 1, 0);
    itemButtons->addWidget(shortcuts_, 1, 1);
    auto* layout = new QVBoxLayout;
    layout->addWidget(layoutTree_);
    layout->addLayout(itemButtons);

    auto* page = new QWidget;
    auto* columns = new QHBoxLayout(page);
    columns->addLayout(bars, 4);
    columns->addWidget(commands_, 5);
    columns->addWidget(MakeButtons());
    columns->addLayout(layout, 5);

    // A path belongs to one bar, so a change of bar starts with an empty path instead of the old
    // one.
    connect(barTree_, &QTreeWidget::currentItemChanged, this, [this] { FillLayout({}); });
    connect(layoutTree_, &QTreeWidget::currentItemChanged, this, [this] { UpdateButtons(); });
    connect(commands_, &CommandTree::Changed, this, [this] { UpdateButtons(); });
    // MakeButtons() has to run before this line, as it sets insert_. Going through click() keeps
    // the conditions of the button, since a disabled button ignores it, and Shift works in the
    // same way for both.
    connect(commands_, &CommandTree::Chosen, insert_, [this] { insert_->click(); });
    connect(layoutTree_, &QTreeWidget::itemDoubleClicked, this, [this] { EditShortcuts(); });
    // activated and, below, clicked are emitted for actions of the user only. UpdateButtons() sets
    // both controls from code, and with currentIndexChanged or toggled that would write back as an
    // edit.
    connect(imageSize_, &QComboBox::activated, this, [this](int index) { SetSmallGlyphs(index == 1); });
    connect(hidden_, &QCheckBox::clicked, this,
            [this](bool hidden) { Change([hidden](ItemAttributes& item) { item.hidden = hidden; }); });
    return page;
}

QWidget* CustomizeWindow::MakeButtons() {
    auto* column = new QWidget;
    auto* layout = new QVBoxLayout(column);
    layout->addStretch();
    const auto add = [&](const char* name, const char* glyph, TextId tip, auto action) {
        auto* button = new QToolButton;
        button->setObjectName(QString::fromLatin1(name));
        button->setIcon(Glyph(glyph));
        button->setIconSize({22, 22});
        button->setToolTip(Lng(tip));
        button->setAccessibleName(Lng(tip));
        connect(button, &QToolButton::clicked, this, action);
        layout->addWidget(button);
        return button;
    };
    insert_ = add("bInsertItem", "bRight", NamedText::CstInsert, [this] {
        if (const auto node = commands_->Current()) Insert(*node, IsShiftHeld());
    });
    remove_ = add("bRemoveItem", "bLeft", NamedText::CstRemove, [this] {
        LayoutEditor* editor = CurrentEditor();
        const NodePath place = CurrentPlace();
        if (!editor || place.empty()) return;
        editor->Delete(place);
        // The old path is passed on to keep the selection where the deleted node was. If no node
        // has moved up to that path, ItemNear() settles what is selected.
        FillLayout(place);
    });
    separator_ = add("bInsertSepItem", "iAddHrLine", NamedText::CstSeparator, [this] {
        LayoutNode node;
        node.kind = LayoutNode::Kind::Separator;
        Insert(std::move(node), IsShiftHeld());
    });
    submenu_ = add("btInsertContainer", "bNewCustFolder", NamedText::CstSubmenu, [this] { InsertSubmenu(); });
    // These three buttons are the ones that look at Shift. The hint is added to the tooltip only;
    // the accessible name was set before and stays short.
    for (QToolButton* button : {insert_, separator_, submenu_})
        button->setToolTip(button->toolTip() + u'\n' + Lng(NamedText::CstInsertIntoHint));
    // HasNeighbour() also covers the case without a bar: the layout tree is then empty and has no
    // current item, so CurrentEditor() is not null when it is used. Move() returns the new path,
    // which keeps the moved node selected for the next click.
    const auto move = [this](int step) {
        if (HasNeighbour(step)) FillLayout(CurrentEditor()->Move(CurrentPlace(), step));
    };
    up_ = add("btMoveUp", "bUp", NamedText::CstMoveUp, [move] { move(-1); });
    down_ = add("btMoveDown", "bDown", NamedText::CstMoveDown, [move] { move(1); });
    layout->addStretch();
    return column;
}

QWidget* CustomizeWindow::MakeShortcutsPage() {
    shortcutTree_ = MakeTree("xtvShortcuts", {Lng(NamedText::CstItems), Lng(NamedText::CstShortcuts)});
    shortcutTree_->header()->setSectionResizeMode(QHeaderView::Stretch);
    // A double click opens the shortcut editor, and would otherwise collapse or expand the item at
    // the same time.
    shortcutTree_->setExpandsOnDoubleClick(false);
    connect(shortcutTree_, &QTreeWidget::currentItemChanged, this, &CustomizeWindow::FollowShortcutTree);
    connect(shortcutTree_, &QTreeWidget::itemDoubleClicked, this, [this] { EditShortcuts(); });
    auto* page = new QWidget;
    (new QVBoxLayout(page))->addWidget(shortcutTree_);
    return page;
}

// The shortcut tree has the items of the bar tree, with each bar's nodes below it.
void CustomizeWindow::FillShortcuts() {
    // clear() and setCurrentItem() would otherwise emit currentItemChanged and run
    // FollowShortcutTree(), which changes the selection on the first page while this function
    // reads it.
    const QSignalBlocker quiet(shortcutTree_);
    shortcutTree_->clear();
    for (int i = 0; i < barTree_->topLevelItemCount(); ++i) {
        const QTreeWidgetItem& window = *barTree_->topLevelItem(i);
        auto* root = new QTreeWidgetItem(shortcutTree_, {window.text(0)});
        // Windows without bars are copied too, though hidden, because FollowShortcutTree() uses
        // the same index for both trees.
        root->setHidden(window.isHidden());
        for (int j = 0; j < window.childCount(); ++j) {
            const QTreeWidgetItem* bar = window.child(j);
            QTreeWidgetItem* item = bar->clone();
            root->addChild(item);
            // Nodes come from the editors, so edits that are not applied yet are shown. This
            // creates an editor for each listed bar, which is why other code asks IsChanged()
            // instead of counting editors.
            const std::vector<LayoutNode>& nodes = EditorOf(bars_[bar->data(0, kBar).toInt()]).Layout().nodes;
            AddNodeItems(manager_, *item, nodes);
            HideSeparators(*item, nodes);
            // Only the bar selected on the first page goes on from here, to have its current node
            // selected in this tree as well. The bar itself is selected if no node is found.
            if (bar != barTree_->currentItem()) continue;
            QTreeWidgetItem* node = ItemNear(*item, CurrentPlace());
            shortcutTree_->setCurrentItem(node ? node : item);
        }
    }
    shortcutTree_->expandAll();
    shortcutTree_->scrollToItem(shortcutTree_->currentItem(), QAbstractItemView::PositionAtCenter);
}

// Selects the same node on the first tab, which the editing functions work on.
void CustomizeWindow::FollowShortcutTree() {
    const NodePath path = PathOfItem(shortcutTree_->invisibleRootItem(), shortcutTree_->currentItem());
    // The first two steps lead to the window and the bar, the rest to the node. {0, 3, 2, 1}
    // splits into bar item {0, 3} and node {2, 1}; the row of a window, {0}, is cut at 1 and
    // leaves an empty node path.
    const auto nodeStart = path.begin() + std::min<std::ptrdiff_t>(2, std::ssize(path));
    // A change of bar emits a signal that fills the layout tree with an empty path, so the node
    // has to be selected afterwards.
    barTree_->setCurrentItem(ItemNear(*barTree_->invisibleRootItem(), {path.begin(), nodeStart}));
    FillLayout({nodeStart, path.end()});
}

QWidget* CustomizeWindow::MakeOptionsPage() {
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    const auto add = [&](const char* name, TextId text, bool checked) {
        auto* box = new QCheckBox(Lng(text));
        box->setObjectName(QString::fromLatin1(name));
        box->setChecked(checked);
        layout->addWidget(box);
        return box;
    };
    // The boxes take their state from here once. HasChanges() compares them with the same fields
    // later, and accept() copies them back.
    const UserChanges& user = manager_.User();
    captions_ = add("cbShowButtonCaptions", NamedText::CstShowCaptions, user.toolbarCaptions);
    menuIcons_ = add("cbForceToolbarMenuIcons", NamedText::CstMenuIconsEverywhere, user.simpleToolbarIcons);
    simpleShortcuts_ =
        add("cbSimpleShortcutAssign", NamedText::CstSimpleShortcuts, user.simpleShortcutAssign);
    layout->addStretch();
    return page;
}

void CustomizeWindow::FillBars(NameId focused) {
    {
        // The items hold indexes into bars_, so both are emptied and filled together. Signals stay
        // blocked meanwhile, or the slot would fill the layout tree again for each change of the
        // current item; one FillLayout() after the block does it.
        const QSignalBlocker quiet(barTree_);
        barTree_->clear();
        bars_.clear();
        for (const WindowLayouts* layouts : controller_.LayoutsIn(*target_)) {
            const auto collection = manager_.FindLayoutCollection(layouts->Id());
            if (!collection) continue;
            const std::string caption = collection->caption.Get();
            auto* root = new QTreeWidgetItem(
                barTree_, {Plain(caption.empty() ? manager_.Names().NameOf(layouts->Id()) : caption)});
            root->setData(0, kBar, -1);
            // A window appears only once a bar is added below it. Its item is kept in any case, so
            // that it has a place in the shortcut tree.
            root->setHidden(true);
            for (const TLayoutCollection::Entry& entry : collection->entries) {
                const auto layout = manager_.GetLayout(entry.layout);
                // A popup menu may serve several controls, and is listed once.
                if (!layout || std::ranges::any_of(
                                   bars_, [&](const Bar& bar) { return bar.entry.layout == entry.layout; }))
                    continue;
                // Layouts that are empty or hold nothing but marks are left out, unless the user
                // made or edited them. Without this exception a toolbar that the user emptied
                // could not be selected any more to fill, restore or delete it.
                const bool isEdited = layout->context == TPropertyManager::kUserContext ||
                                      manager_.User().edits.contains(entry.layout);
                if (!isEdited && std::ranges::all_of(layout->nodes, &LayoutNode::IsMark)) continue;
                root->setHidden(false);
                const std::string name = layout->caption.Get();
                auto* item = new QTreeWidgetItem(
                    root, {Plain(name.empty() ? manager_.Names().NameOf(entry.layout) : name)});
                item->setIcon(0, Glyph(GlyphOf(entry.type)));
                // The index is the size before push_back(), so it names the entry added on the
                // next line. An index also stays right when bars_ grows and moves its entries,
                // which a pointer would not.
                item->setData(0, kBar, static_cast<int>(bars_.size()));
                bars_.push_back({layouts->Id(), entry});
                // The first bar becomes current and a later one replaces it if it is the wanted
                // layout. If that layout is not listed, the first bar stays selected.
                if (!barTree_->currentItem() || entry.layout == focused) barTree_->setCurrentItem(item);
            }
        }
        barTree_->expandAll();
    }
    FillLayout({});
}

CommandTree* CustomizeWindow::MakeCommandTree() const {
    std::vector<const CollectionDefinition*> collections;
    std::vector<NameId> layoutIds;
    for (const WindowLayouts* layouts : controller_.LayoutsIn(*target_)) {
        // Definitions are compared by address, so one that several property collections share is
        // passed once. The layout identifiers below are not filtered and may repeat.
        for (const TPropertyCollection* collection : layouts->Collections())
            if (std::ranges::find(collections, &collection->Definition()) == collections.end())
                collections.push_back(&collection->Definition());
        if (const auto collection = manager_.FindLayoutCollection(layouts->Id()))
            for (const TLayoutCollection::Entry& entry : collection->entries)
                layoutIds.push_back(entry.layout);
    }
    return new CommandTree(manager_, collections, layoutIds);
}

CustomizeWindow::Bar* CustomizeWindow::CurrentBar() {
    const QTreeWidgetItem* item = barTree_->currentItem();
    // An item must have kBar set: a missing value would read as 0 and pass for the first bar. No
    // current item and the item of a window both give -1, hence null. The returned pointer goes
    // into bars_, so it must not be kept across NewToolBar(), which adds to it.
    const int index = item ? item->data(0, kBar).toInt() : -1;
    return index < 0 ? nullptr : &bars_[static_cast<std::size_t>(index)];
}

LayoutEditor& CustomizeWindow::EditorOf(const Bar& bar) {
    // The editor is constructed on the first request and found again later, so edits survive when
    // the user switches between bars.
    return editors_.try_emplace(bar.entry.layout, manager_, bar.entry.layout).first->second;
}

LayoutEditor* CustomizeWindow::CurrentEditor() {
    const Bar* bar = CurrentBar();
    return bar ? &EditorOf(*bar) : nullptr;
}

// An empty path means that no node is selected. The result fits the editor only while the tree
// shows its present nodes, so each structural edit has to be followed by FillLayout().
NodePath CustomizeWindow::CurrentPlace() const {
    return PathOfItem(layoutTree_->invisibleRootItem(), layoutTree_->currentItem());
}

bool CustomizeWindow::HasNeighbour(int step) const {
    QTreeWidgetItem* item = layoutTree_->currentItem();
    if (!item) return false;
    const QTreeWidgetItem* parent = item->parent() ? item->parent() : layoutTree_->invisibleRootItem();
    // child() returns null for an index out of range, so the ends need no test of their own: the
    // first item with step -1 asks for child -1. Top-level items have no parent() and are looked
    // up under the invisible root.
    return parent->child(parent->indexOfChild(item) + step);
}

// Points into the layout of the editor. Callers take what they need from it before they change
// that editor.
LayoutNode* CustomizeWindow::CurrentNode() {
    LayoutEditor* editor = CurrentEditor();
    const NodePath place = CurrentPlace();
    return editor && !place.empty() ? &editor->Layout().At(place) : nullptr;
}

void CustomizeWindow::FillLayout(const NodePath& focused) {
    {
        // Keeps UpdateButtons() from running on a half-filled tree; it is called once after the
        // block instead.
        const QSignalBlocker quiet(layoutTree_);
        layoutTree_->clear();
        QTreeWidgetItem& root = *layoutTree_->invisibleRootItem();
        if (const LayoutEditor* editor = CurrentEditor())
            AddNodeItems(manager_, root, editor->Layout().nodes);
        if (QTreeWidgetItem* item = ItemNear(root, focused)) layoutTree_->setCurrentItem(item);
    }
    UpdateButtons();
}

void CustomizeWindow::UpdateButtons() {
    const Bar* bar = CurrentBar();
    const LayoutEditor* editor = CurrentEditor();
    const LayoutNode* node = CurrentNode();
    insert_->setEnabled(editor && commands_->Current());
    separator_->setEnabled(editor);
    submenu_->setEnabled(editor);
    remove_->setEnabled(node);
    up_->setEnabled(HasNeighbour(-1));
    down_->setEnabled(HasNeighbour(1));
    const bool isItem = node && !node->IsMark() && node->kind != LayoutNode::Kind::System;
    // `bar` may be dereferenced here, because isItem implies a node, a node an editor, and an
    // editor a bar. Layouts of shortcuts are not displayed, so an image or a hidden state makes no
    // sense for their items.
    const bool isVisibleItem =
        isItem && bar->entry.type != LayoutType::Shortcuts && bar->entry.type != LayoutType::GlobalShortcuts;
    for (QPushButton* button : {rename_, hint_, shortcuts_}) button->setEnabled(isItem);
    image_->setEnabled(isVisibleItem);
    hidden_->setEnabled(isVisibleItem && node->kind == LayoutNode::Kind::Item);
    hidden_->setChecked(isItem && node->attributes.hidden);
    // The two kinds of layouts exclude each other here: the user's own can be renamed or deleted,
    // while others can only be restored, and only if they have edits.
    renameBar_->setEnabled(editor && editor->IsOwn());
    deleteBar_->setEnabled(editor && editor->IsOwn());
    restore_->setEnabled(editor && !editor->IsOwn() && editor->HasEdits());
    const bool isToolBar = bar && bar->entry.type == LayoutType::ToolBar;
    imageSize_->setEnabled(isToolBar);
    // Index 1 stands for small glyphs, as in SetSmallGlyphs(). A toolbar without small glyphs
    // gives 0, one with them gives 1, and bars that are not toolbars show 1 in the disabled list.
    imageSize_->setCurrentIndex(isToolBar && !BarPlacement::Parse(bar->entry.placement).smallGlyphs ? 0 : 1);
}

void CustomizeWindow::Insert(LayoutNode node, bool intoCurrent) {
    LayoutEditor* editor = CurrentEditor();
    if (!editor) return;
    const LayoutNode* current = CurrentNode();
    // An empty submenu has no node to insert after, so it takes the new node even without Shift. A
    // submenu with content does so only with Shift; otherwise the node goes after it, on the same
    // level.
    const bool isEmptySubmenu =
        current && current->kind == LayoutNode::Kind::Container && current->children.empty();
    const bool into = current && current->kind != LayoutNode::Kind::System && (isEmptySubmenu || intoCurrent);
    const NodePath place = into ? editor->InsertInto(CurrentPlace(), std::move(node))
                                : editor->InsertAfter(CurrentPlace(), std::move(node));
    FillLayout(place);
}

void CustomizeWindow::InsertSubmenu() {
    // Read before the prompt opens, because the user has released the key by the time the caption
    // is entered.
    const bool intoCurrent = IsShiftHeld();
    const QString caption = AskText(this, Text::EnterContainerCaption).value_or(QString());
    if (caption.isEmpty()) return;
    LayoutNode node;
    node.kind = LayoutNode::Kind::Container;
    // A submenu made here refers to no existing command, so it gets a new name of its own.
    node.reference.item = manager_.Names().NewUserName();
    node.attributes.tag.caption = Literal(caption);
    Insert(std::move(node), intoCurrent);
}

void CustomizeWindow::Change(const std::function<void(ItemAttributes&)>& change) {
    const LayoutNode* node = CurrentNode();
    if (!node) return;
    const NodePath place = CurrentPlace();
    // `change` works on a copy of the node's own attributes, not on those from Bind(), so values
    // that it does not touch stay as the node has them. The path is taken beforehand and remains
    // right, since attributes do not alter the structure.
    ItemAttributes attributes = node->attributes;
    change(attributes);
    CurrentEditor()->SetAttributes(place, attributes);
    FillLayout(place);
}

void CustomizeWindow::Rename() {
    const LayoutNode* node = CurrentNode();
    const auto bound = node ? manager_.Bind(*node) : std::nullopt;
    if (!bound) return;
    // The prompt starts from the bound attributes and not from those of the node alone. Cancelling
    // and an empty answer both leave the caption as it is; any other answer replaces the menu
    // caption too.
    const QString present = QString::fromStdString(bound->attributes.tag.MenuCaption());
    const QString caption = AskText(this, NamedText::CstCaption, present).value_or(QString());
    if (!caption.isEmpty())
        Change([&](ItemAttributes& item) { item.tag.menuCaption = item.tag.caption = Literal(caption); });
}

void CustomizeWindow::EditHint() {
    const LayoutNode* node = CurrentNode();
    const auto bound = node ? manager_.Bind(*node) : std::nullopt;
    if (!bound) return;
    // Unlike a caption, a hint may be empty: an accepted empty answer is stored, and only
    // cancelling leaves the old one.
    if (const auto hint =
            AskText(this, NamedText::CstHint, QString::fromStdString(bound->attributes.tag.Hint())))
        Change([&](ItemAttributes& item) { item.tag.hint = Literal(*hint); });
}

void CustomizeWindow::ChooseImage() {
    const LayoutNode* node = CurrentNode();
    if (!node) return;
    const auto image = SelectImage(this, node->attributes.tag.image, manager_.Names());
    if (image) Change([&](ItemAttributes& item) { item.tag.image = *image; });
}

void CustomizeWindow::EditShortcuts(const QKeySequence& proposed) {
    const LayoutNode* node = CurrentNode();
    const auto bound = node && !node->IsMark() ? manager_.Bind(*node) : std::nullopt;
    if (!bound) return;
    // The callback lets the editor name the command that already has a key. The property edited
    // here is excepted, or it would be reported as the owner of its own keys.
    ShortcutEditor editor(this, bound->attributes.shortcuts, proposed,
                          [&](const QKeySequence& key) { return OwnerOf(key, bound->property); });
    if (editor.exec() != QDialog::Accepted) return;
    const std::vector<std::string> shortcuts = editor.Shortcuts();
    // What remains are the keys that the user took away. With Ctrl+N and Ctrl+M before and Ctrl+N
    // and F4 after, `removed` is Ctrl+M; the added F4 goes to this node only.
    std::set<std::string> removed(bound->attributes.shortcuts.begin(), bound->attributes.shortcuts.end());
    for (const std::string& kept : shortcuts) removed.erase(kept);
    Change([&](ItemAttributes& item) {
        item.shortcuts = shortcuts;
        item.noShortcut = item.shortcuts.empty();
    });
    if (!removed.empty()) RemoveShortcuts(*bound, removed);
    // If the shortcuts page is not open, its tree is filled when the user turns to it. If it is,
    // removed keys may have changed nodes in other bars, so the whole tree is filled again;
    // otherwise one row is enough, and Change() has already renewed the text that is copied.
    if (!shortcutTree_->isVisible()) return;
    if (!removed.empty())
        FillShortcuts();
    else if (QTreeWidgetItem* listed = shortcutTree_->currentItem())
        listed->setText(1, layoutTree_->currentItem()->text(1));
}

// The same command may be in several bars of the window, and each of them would keep the key working.
void CustomizeWindow::RemoveShortcuts(const BoundItem& command, const std::set<std::string>& removed) {
    for (const Bar& bar : bars_) {
        LayoutEditor& editor = EditorOf(bar);
        std::vector<NodePath> places;
        // `place` is the path of the node at hand: one more number for each level, counted up
        // after each node. For a first node with two children the paths are {0}, {0, 0} and {0,
        // 1}. The recursive call gets a copy, so it does not disturb the count on this level.
        const std::function<void(const std::vector<LayoutNode>&, NodePath)> search = [&](const auto& nodes,
                                                                                         NodePath place) {
            place.push_back(0);
            for (const LayoutNode& node : nodes) {
                const auto item = node.IsMark() ? std::nullopt : manager_.Bind(node);
                // All four parts must match, because one property can serve several commands. An
                // item that sets the same property to another value keeps its key.
                if (item && item->property == command.property && item->with == command.with &&
                    item->subValue == command.subValue &&
                    item->attributes.value == command.attributes.value &&
                    std::ranges::any_of(item->attributes.shortcuts,
                                        [&](const std::string& key) { return removed.contains(key); }))
                    places.push_back(place);
                search(node.children, place);
                ++place.back();
            }
        };
        search(editor.Layout().nodes, {});
        // The paths are collected first, so that no node changes while the search walks through
        // the list. They hold throughout this loop, as only attributes are set.
        for (const NodePath& place : places) {
            const LayoutNode& node = editor.Layout().At(place);
            ItemAttributes attributes = node.attributes;
            // Starts from the bound shortcuts, since these were tested above and the node's own
            // list need not contain the key. The keys that are left are thereby written to the
            // node itself.
            attributes.shortcuts = manager_.Bind(node)->attributes.shortcuts;
            std::erase_if(attributes.shortcuts,
                          [&](const std::string& key) { return removed.contains(key); });
            attributes.noShortcut = attributes.shortcuts.empty();
            editor.SetAttributes(place, attributes);
        }
    }
}

// Searches all layouts of the window, including changes that are not applied yet.
QString CustomizeWindow::OwnerOf(const QKeySequence& key, const ItemReference& except) {
    QString owner;
    const std::function<void(const std::vector<LayoutNode>&)> search = [&](const auto& nodes) {
        for (const LayoutNode& node : nodes) {
            search(node.children);
            const auto item = node.IsMark() ? std::nullopt : manager_.Bind(node);
            // The exception applies to the property alone, and to the node only: its children were
            // searched before this line. If several commands have the key, the one found last is
            // returned; an empty result means that the key is free.
            if (!item || item->property == except) continue;
            for (const std::string& shortcut : item->attributes.shortcuts)
                if (KeyOf(shortcut) == key) owner = Plain(item->attributes.tag.Caption());
        }
    };
    // An editor is used where one exists and the stored layout otherwise, so this search creates
    // no editors.
    for (const Bar& bar : bars_) {
        const auto edited = editors_.find(bar.entry.layout);
        if (edited != editors_.end())
            search(edited->second.Layout().nodes);
        else if (const auto layout = manager_.GetLayout(bar.entry.layout))
            search(layout->nodes);
    }
    return owner;
}

void CustomizeWindow::NewToolBar() {
    if (bars_.empty()) return;
    const QString caption = AskText(this, Text::ToolbarName, Lng(Text::NewToolbar)).value_or(QString());
    if (caption.isEmpty()) return;
    const NameId collection = bars_.front().layoutCollection;
    const std::string wanted = NameFor(manager_.Names().NameOf(collection), caption);
    std::string name = wanted;
    // Tests stored layouts as well as editors, because a toolbar added in this dialog exists only
    // as an editor so far. If "x_Bar" is taken, "x_Bar1" is tried and then "x_Bar2".
    for (int i = 1; editors_.contains(KeywordHash(name)) || manager_.GetLayout(KeywordHash(name)); ++i)
        name = wanted + std::to_string(i);
    const NameId id = manager_.Names().RegisterName(name);
    // The editor must be added before the item becomes current. EditorOf() then finds it, instead
    // of constructing one for a layout that the manager does not have yet.
    editors_.try_emplace(id, id, Literal(LiteralCaption(caption)));
    auto* item = new QTreeWidgetItem(barTree_->topLevelItem(0), {caption});
    item->setIcon(0, Glyph(GlyphOf(LayoutType::ToolBar)));
    item->setData(0, kBar, static_cast<int>(bars_.size()));
    BarPlacement placement;
    placement.dock = "TopDock";
    // A pane's docks have names of their own.
    for (const Bar& bar : bars_)
        if (bar.layoutCollection == collection && bar.entry.type == LayoutType::ToolBar) {
            placement.dock = BarPlacement::Parse(bar.entry.placement).dock;
            break;
        }
    placement.row = 100; // below the others
    bars_.push_back({collection, {LayoutType::ToolBar, id, placement.ToText()}});
    // Stays last: the signal leads to CurrentBar(), which reads the entry of bars_ at the index
    // set above.
    barTree_->setCurrentItem(item);
}

void CustomizeWindow::RenameToolBar() {
    LayoutEditor* editor = CurrentEditor();
    if (!editor) return;
    const QString caption =
        AskText(this, Text::ToolbarName, barTree_->currentItem()->text(0)).value_or(QString());
    if (caption.isEmpty()) return;
    // The layout gets the caption in the form that LiteralCaption() returns, while the tree shows
    // it as typed.
    editor->Rename(Literal(LiteralCaption(caption)));
    barTree_->currentItem()->setText(0, caption);
}

void CustomizeWindow::DeleteToolBar() {
    const Bar* bar = CurrentBar();
    if (!bar || !Confirm(this, NamedText::QDeleteLayout)) return;
    // The entry stays in bars_, because the other items refer to it by position: with bars 0, 1
    // and 2, the item of bar 2 must still find it after bar 1 is deleted. accept() recognises such
    // entries by deleted_, which holds a copy.
    editors_.erase(bar->entry.layout);
    deleted_.push_back(*bar);
    delete barTree_->currentItem();
}

void CustomizeWindow::Restore() {
    LayoutEditor* editor = CurrentEditor();
    if (!editor || !Confirm(this, NamedText::QResetLayout)) return;
    editor->Reset();
    // Paths from before the reset may not exist any more, so none is passed on.
    FillLayout({});
}

void CustomizeWindow::SetSmallGlyphs(bool small) {
    Bar* bar = CurrentBar();
    if (!bar) return;
    BarPlacement placement = BarPlacement::Parse(bar->entry.placement);
    // Once set, the flag stays set, even if the user returns to the former size. The placement is
    // parsed and written as a whole, so its other parts are kept.
    bar->placementChanged |= placement.smallGlyphs != small;
    placement.smallGlyphs = small;
    bar->entry.placement = placement.ToText();
}

bool CustomizeWindow::HasChanges() const {
    const UserChanges& user = manager_.User();
    if (!deleted_.empty() || std::ranges::any_of(bars_, &Bar::placementChanged) ||
        captions_->isChecked() != user.toolbarCaptions ||
        menuIcons_->isChecked() != user.simpleToolbarIcons ||
        simpleShortcuts_->isChecked() != user.simpleShortcutAssign)
        return true;
    // Looking at a bar is enough to create its editor, so only IsChanged() tells whether there is
    // something to apply.
    return std::any_of(editors_.begin(), editors_.end(),
                       [](const auto& entry) { return entry.second.IsChanged(); });
}

// QDialog::accept() and QDialog::reject() both end here, so the sizes are saved however the dialog
// closes.
void CustomizeWindow::done(int result) {
    SaveFormSizes(*this, "\\Customizer2");
    QDialog::done(result);
}

void CustomizeWindow::accept() {
    UserChanges& user = manager_.User();
    for (const Bar& bar : deleted_) {
        user.layouts.erase(bar.entry.layout);
        // find() is used because operator[] would add an empty collection of placements for a
        // window that has none.
        if (const auto placements = user.placements.find(bar.layoutCollection);
            placements != user.placements.end())
            std::erase_if(placements->second.entries,
                          [&](const auto& entry) { return entry.layout == bar.entry.layout; });
    }
    // Unchanged editors are skipped, so that a layout which was merely looked at is not stored as
    // an edit of the user.
    for (const auto& [id, editor] : editors_)
        if (editor.IsChanged()) editor.StoreIn(manager_);
    for (const Bar& bar : bars_) {
        const auto stored = manager_.FindLayoutCollection(bar.layoutCollection);
        const auto* before = stored ? stored->Find(bar.entry.type, bar.entry.layout) : nullptr;
        const bool isDeleted = std::any_of(deleted_.begin(), deleted_.end(), [&](const Bar& other) {
            return other.entry.layout == bar.entry.layout;
        });
        // A new toolbar has no stored entry and is placed for that reason; an existing one is
        // placed only if its text differs. Deleted toolbars are still in bars_ and would come back
        // without the test.
        if (bar.entry.type == LayoutType::ToolBar && !isDeleted &&
            (!before || before->placement != bar.entry.placement))
            manager_.Place(bar.layoutCollection, bar.entry);
    }
    user.toolbarCaptions = captions_->isChecked();
    user.simpleToolbarIcons = menuIcons_->isChecked();
    user.simpleShortcutAssign = simpleShortcuts_->isChecked();
    // Saving and rebuilding are requested after all changes are in the manager, so both work on
    // the complete state.
    controller_.ScheduleSave();
    controller_.RequestRebuild();
    QDialog::accept();
}

// Escape and the close button of the window come here too, as QDialog passes both to reject().
// Cancel in the question matches neither test below, which leaves the dialog open with all its
// edits.
void CustomizeWindow::reject() {
    if (!HasChanges()) return QDialog::reject();
    const Answer answer =
        ShowConfirmation(this, {.text = GetLng(NamedText::QUnsavedChanges) + "\n" + GetLng(NamedText::QApply),
                                .buttons = Buttons::YesNoCancel,
                                .icon = PromptIcon::Question,
                                .preset = Answer::Yes});
    if (answer == Answer::Yes) accept();
    if (answer == Answer::No) QDialog::reject();
}

bool CustomizeWindow::eventFilter(QObject* watched, QEvent* event) {
    if ((watched != layoutTree_ && watched != shortcutTree_) || event->type() != QEvent::KeyPress)
        return false;
    const auto* pressed = static_cast<QKeyEvent*>(event);
    // Returning true consumes the key; otherwise the dialog would take Enter for its default
    // button.
    if (pressed->key() == Qt::Key_Return || pressed->key() == Qt::Key_Enter) {
        EditShortcuts();
        return true;
    }
    // Without a modifier these move through the tree.
    constexpr Qt::Key kMoves[] = {Qt::Key_Up,   Qt::Key_Down, Qt::Key_Left,   Qt::Key_Right,
                                  Qt::Key_Home, Qt::Key_End,  Qt::Key_PageUp, Qt::Key_PageDown};
    // The keypad modifier is ignored, since arrow keys can carry it on some platforms and on the
    // numeric keypad. Plain Up moves through the tree, while Ctrl+Up goes on and can become a
    // shortcut.
    if (!(pressed->modifiers() & ~Qt::KeypadModifier) &&
        std::ranges::find(kMoves, pressed->key()) != std::end(kMoves))
        return false;
    // A modifier alone is no shortcut yet. Escape and Tab are left to the dialog, so that it can
    // still be closed and the focus can leave the tree.
    const bool isKey = pressed->key() != Qt::Key_Shift && pressed->key() != Qt::Key_Control &&
                       pressed->key() != Qt::Key_Alt && pressed->key() != Qt::Key_Escape &&
                       pressed->key() != Qt::Key_Tab && pressed->key() != Qt::Key_Backtab;
    if (!isKey || !simpleShortcuts_->isChecked()) return false;
    // The key goes through the text form and back, so that it is built like the stored shortcuts,
    // which OwnerOf() also reads with KeyOf(). It is only proposed: nothing changes unless the
    // user accepts the editor.
    EditShortcuts(KeyOf(ShortcutOf(pressed->keyCombination())));
    return true;
}

}
