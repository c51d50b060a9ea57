/*
 * Searches the menus of a window and its panes, and opens or runs the entry that the user picks.
 * Search has CollectMenus flatten the live menus into nodes_, where each entry refers to its
 * parent by index. matches_ holds the node index for each line of the memo, and tree items carry
 * the same index, so nodes, matches and both views have to be refilled together. ChosenPath turns
 * the selection of the visible view into a path from the root, which Execute and Navigate follow
 * through the menus. The flags hasOpenedMenu_ and hasRun_ tell the next activation whether a
 * command has run since.
 */
#include "ui/controls/MenuNavigator.h"

#include <QApplication>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScreen>
#include <QTextBlock>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/TextMemo.h"
#include "ui/controls/LayoutTree.h"
#include "ui/controls/TextNames.h"
#include "ui/controls/WindowInput.h"
#include "ui/controls/WindowLayouts.h"

namespace mailer {
namespace {

constexpr int kSearchDelay = 750, kHideDelay = 10'000; // ms
constexpr int kScreenMargin = 10;
constexpr QPoint kPopupOffset(15, 15);
constexpr QLatin1String kSeparator("-> ");

// Qt shows what follows a tab in an action's text as its shortcut, so "Open\tCtrl+O" gives "Open".
QString CaptionOf(const QAction& action) { return WithoutAccelerator(action.text().section(u'\t', 0, 0)); }

// Returns what identifies a command or submenu in all menus. Dynamic entries have no name.
QString NameOf(const QAction& action) {
    const QString name = action.menu() ? action.menu()->objectName() : action.objectName();
    return name.isEmpty() ? CaptionOf(action) : name;
}

// Dynamic entries are replaced when their menu opens, so they are found again by their caption.
QAction* FindEntry(const QWidget* menu, QAction* known, const QString& caption) {
    // An action that is still visible is preferred to the caption, because captions may repeat
    // within a menu; the search by caption takes the first visible one.
    if (known && known->isVisible()) return known;
    if (!menu) return nullptr;
    for (QAction* action : menu->actions())
        if (action->isVisible() && CaptionOf(*action) == caption) return action;
    return nullptr;
}

}

TSearchForm::TSearchForm(TGUIController& controller, QWidget& window)
    : QDialog(&window, Qt::Tool), controller_(controller), window_(window) {
    setObjectName("TSearchForm");
    setWindowTitle(Lng(Text::MenuNavigator));
    BuildControls();
    // With single-shot timers, every start() begins the delay anew, so the search waits for a
    // pause in the typing.
    for (QTimer* timer : {&searchTimer_, &hideTimer_}) timer->setSingleShot(true);
    connect(&searchTimer_, &QTimer::timeout, this, &TSearchForm::Search);
    connect(&hideTimer_, &QTimer::timeout, this, &QWidget::close);
    resize(QSize(fontMetrics().averageCharWidth() * 90, fontMetrics().height() * 26));
    const QRect desk = window.screen()->availableGeometry();
    // Puts the form at the right edge of the screen. The maximum keeps its left edge visible if it
    // is too wide: on a desk from 0 to 799, a width of 900 would give 799 - 10 - 900 = -111, so 0
    // is used.
    move(std::max(desk.left(), desk.right() - kScreenMargin - width()), std::max(desk.top(), window.y()));
}

// It may also close by itself, while the user is in another window.
void TSearchForm::done(int result) {
    // This has to be read before QDialog::done hides the form, after which it is no longer the
    // active window.
    const bool hadFocus = QApplication::activeWindow() == this;
    QDialog::done(result);
    if (hadFocus) TakeFocusBack(window_);
}

void TSearchForm::BuildControls() {
    const auto named = [](auto* widget, const char* name) {
        widget->setObjectName(name);
        return widget;
    };
    const auto button = [&](const char* name, TextId caption, void (TSearchForm::*run)()) {
        QPushButton* made = named(new QPushButton(Lng(caption)), name);
        // Buttons in a dialog are auto-default, so Enter in the search field would also click one
        // of them, in addition to what returnPressed does.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, run);
        return made;
    };
    auto* options = new QHBoxLayout;
    const auto option = [&](const char* name, TextId caption, bool checked) {
        QCheckBox* box = named(new QCheckBox(Lng(caption)), name);
        box->setChecked(checked);
        options->addWidget(box);
        return box;
    };

    search_ = named(new QLineEdit, "Ed_search");
    auto* label = new QLabel(Lng(NamedText::NavigatorPrompt));
    label->setBuddy(search_);
    QPushButton* find = button("Bt_search", NamedText::NavigatorFind, &TSearchForm::Search);
    const QCheckBox* asTree = option("CB_TreeV", NamedText::NavigatorTreeView, false);
    fastNavigate_ = option("CB_FastNav", NamedText::NavigatorFastNavigate, true);
    fastSearch_ = option("CB_FastS", NamedText::NavigatorFastSearch, true);
    autoHide_ = option("CB_AutoH", NamedText::NavigatorAutoHide, true);
    options->addStretch();
    memo_ = named(new TextMemo, "Memo1");
    // Without the editable flag the text is read-only, but selection by keyboard still provides a
    // caret. ChosenPath and HighlightLine depend on it.
    memo_->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    memo_->setLineWrapMode(QPlainTextEdit::NoWrap);
    memo_->setTabChangesFocus(true);
    tree_ = MakeTree("TreeView1", {});
    // This matches the unchecked tree option. Whether the tree is hidden also decides which view
    // ChosenPath reads.
    tree_->hide();
    for (QWidget* results : std::initializer_list<QWidget*>{memo_, tree_})
        results->setAccessibleName(windowTitle());
    navigate_ = button("Bt_Navigate", NamedText::NavigatorNavigate, &TSearchForm::Navigate);
    execute_ = button("Bt_Do", NamedText::NavigatorExecute, &TSearchForm::Execute);

    auto* searchLine = new QHBoxLayout;
    for (QWidget* widget : std::initializer_list<QWidget*>{label, search_, find})
        searchLine->addWidget(widget);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    for (QPushButton* each : {navigate_, execute_}) buttons->addWidget(each);
    auto* all = new QVBoxLayout(this);
    all->addLayout(searchLine);
    all->addWidget(memo_);
    all->addWidget(tree_);
    all->addLayout(options);
    all->addLayout(buttons);

    // The first Enter searches, and the second runs the command that was found.
    connect(search_, &QLineEdit::returnPressed, this,
            [this] { search_->isModified() || matches_.empty() ? Search() : Execute(); });
    // textEdited reports only what the user types, not changes made by code. Typing starts a new
    // search, so a dialog that appears later is no longer put down to the menu that Navigate
    // opened.
    connect(search_, &QLineEdit::textEdited, this, [this] {
        hasOpenedMenu_ = false;
        if (fastSearch_->isChecked()) searchTimer_.start(kSearchDelay);
    });
    connect(asTree, &QCheckBox::toggled, this, [this](bool on) {
        memo_->setVisible(!on);
        tree_->setVisible(on);
    });
    connect(memo_, &QPlainTextEdit::cursorPositionChanged, this, &TSearchForm::HighlightLine);
    connect(tree_, &QTreeWidget::itemClicked, this, [this] {
        if (fastNavigate_->isChecked()) Navigate();
    });
    // The memo receives the keys, but its viewport receives the mouse events, so both are watched.
    for (QWidget* widget : std::initializer_list<QWidget*>{search_, memo_, memo_->viewport(), tree_})
        widget->installEventFilter(this);
    for (QPushButton* each : {navigate_, execute_}) each->setEnabled(false);
}

// Adds the menu bars first, then the popup menus of controls, then the others. The order matters
// because the last group is compared with what nodes_ already holds.
void TSearchForm::CollectMenus() {
    nodes_.clear();
    const std::vector<WindowLayouts*> parts = controller_.LayoutsIn(window_);
    for (const WindowLayouts* layouts : parts) {
        if (!layouts->MenuBar()) continue;
        nodes_.push_back({.caption = Lng(Text::MainMenu), .menu = layouts->MenuBar()});
        CollectEntries(*layouts->MenuBar(), int(nodes_.size()) - 1);
    }
    // A menu that belongs to no control repeats much of the others, so it adds only what they lack.
    for (const bool hasControl : {true, false}) {
        for (WindowLayouts* layouts : parts) {
            for (const auto& [id, popup] : layouts->Popups()) {
                if (bool(popup.control) != hasControl || popup.menu->title().isEmpty()) continue;
                // Built anew for each menu without a control, so that such a menu also skips what
                // an earlier one of its kind has added.
                std::set<QString> known;
                if (!hasControl)
                    for (const Node& node : nodes_)
                        if (node.action) known.insert(NameOf(*node.action));
                // Has the handlers fill in dynamic entries as if the menu were opening, without
                // showing it.
                emit popup.menu->aboutToShow();
                const std::size_t root = nodes_.size();
                nodes_.push_back({.caption = WithoutAccelerator(popup.menu->title()),
                                  .menu = popup.menu,
                                  .control = hasControl ? popup.control.data() : layouts->Window()});
                CollectEntries(*popup.menu, int(root), known);
                // A root that is still the last node has contributed nothing new, so it is removed
                // again.
                if (!hasControl && nodes_.size() == root + 1) nodes_.pop_back();
            }
        }
    }
}

// Adds the entries depth first, so a parent stands before its children in nodes_. An entry in
// `known` is skipped together with its submenu. A disabled submenu is listed, but its contents are
// not.
void TSearchForm::CollectEntries(const QWidget& menu, int parent, const std::set<QString>& known) {
    for (QAction* action : menu.actions()) {
        if (!action->isVisible() || action->isSeparator() || action->text().isEmpty()) continue;
        if (known.contains(NameOf(*action))) continue;
        // simplified() also removes line breaks from the hint. They would add lines to the memo
        // and shift it against matches_.
        nodes_.push_back({CaptionOf(*action), action->statusTip().simplified(), parent, action});
        if (!action->menu() || !action->isEnabled()) continue;
        // An index is kept rather than a reference, because nodes_ grows during the recursion and
        // may move its elements.
        const int node = int(nodes_.size()) - 1;
        emit action->menu()->aboutToShow(); // Fills dynamic entries and hides empty submenus.
        CollectEntries(*action->menu(), node, known);
        // When only new entries are wanted, a submenu that turned out to have none is dropped.
        // Otherwise it stays, as it can be a match itself.
        if (!known.empty() && int(nodes_.size()) == node + 1) nodes_.pop_back();
    }
}

// Builds a line such as "Main menu -> File -> Open Opens a file". The path of an ancestor is an
// exact prefix of it, which ChosenPath uses to tell the parts of a line apart.
QString TSearchForm::PathOf(int node) const {
    const Node& entry = nodes_[node];
    return (entry.parent < 0 ? QString() : PathOf(entry.parent) + kSeparator) + entry.caption + u' ' +
           entry.hint;
}

// Creates missing ancestors on the way, so a match appears below its parents even if they don't
// match themselves. `items` has one slot for each node and prevents duplicates when several
// matches share a parent.
QTreeWidgetItem* TSearchForm::TreeItemOf(int node, std::vector<QTreeWidgetItem*>& items) {
    if (node < 0) return tree_->invisibleRootItem();
    if (!items[node]) {
        items[node] = new QTreeWidgetItem(TreeItemOf(nodes_[node].parent, items), {nodes_[node].caption});
        items[node]->setData(0, Qt::UserRole, node);
        if (!IsEnabled(nodes_[node]))
            items[node]->setForeground(0, GetThemeColour(ThemeColour::MutedText, palette()));
    }
    return items[node];
}

void TSearchForm::Search() {
    searchTimer_.stop();
    // From now on Enter in the search field runs the match instead of searching again, until the
    // user edits the text.
    search_->setModified(false);
    tree_->clear();
    // Old matches are indexes into nodes_, which CollectMenus is about to replace.
    matches_.clear();
    CollectMenus();
    QStringList lines;
    std::vector<QTreeWidgetItem*> items(nodes_.size());
    for (int node = 0; node < std::ssize(nodes_); ++node) {
        // Captions and hints are searched, but not the captions of ancestors. An empty search text
        // is contained in every string and so lists all nodes.
        if (!(nodes_[node].caption + u' ' + nodes_[node].hint).contains(search_->text(), Qt::CaseInsensitive))
            continue;
        // Each match adds exactly one line, so a block number in the memo is also an index into
        // matches_.
        matches_.push_back(node);
        lines << PathOf(node);
        TreeItemOf(node, items);
    }
    memo_->setPlaceholderText(Lng(NamedText::NavigatorNothingFound));
    memo_->setPlainText(lines.join(u'\n'));
    HighlightLine();
    tree_->expandAll();
    // Gives the tree a current item at once, so that Execute and Navigate work without a click.
    if (!matches_.empty()) tree_->setCurrentItem(items[matches_.front()]);
    for (QPushButton* button : {navigate_, execute_}) button->setEnabled(!matches_.empty());
}

// Marks the chosen line, and shows commands that cannot run now in grey.
void TSearchForm::HighlightLine() {
    QList<QTextEdit::ExtraSelection> selections;
    QTextEdit::ExtraSelection line{memo_->textCursor(), {}};
    line.cursor.clearSelection();
    // Without a match this is off, and a cursor without a selection then paints nothing.
    line.format.setProperty(QTextFormat::FullWidthSelection, !matches_.empty());
    line.format.setBackground(
        BlendColors(palette().color(QPalette::Base), palette().color(QPalette::Highlight), 0.3));
    selections += line;
    for (int match = 0; match < std::ssize(matches_); ++match) {
        const QTextBlock block = memo_->document()->findBlockByNumber(match);
        if (!block.isValid() || IsEnabled(nodes_[matches_[match]])) continue;
        QTextEdit::ExtraSelection disabled{QTextCursor(block), {}};
        disabled.cursor.select(QTextCursor::BlockUnderCursor);
        disabled.format.setForeground(GetThemeColour(ThemeColour::MutedText, palette()));
        selections += disabled;
    }
    memo_->setExtraSelections(selections);
}

// Returns copies of the nodes from the root menu to the chosen entry, so the path stays usable
// when a later search refills nodes_. It is empty if nothing is chosen.
std::vector<TSearchForm::Node> TSearchForm::ChosenPath() const {
    int node = -1;
    if (!tree_->isHidden()) {
        if (tree_->currentItem()) node = tree_->currentItem()->data(0, Qt::UserRole).toInt();
    } else if (const QTextCursor caret = memo_->textCursor(); caret.blockNumber() < std::ssize(matches_)) {
        // A caret within an ancestor's part of the line chooses that ancestor.
        node = matches_[caret.blockNumber()];
        const int column = caret.positionInBlock();
        // In "Main menu -> File -> Open" without hints, the paths of the ancestors are 10 and 18
        // characters long. Column 15 is within 18 but not within 10 and chooses File; column 5
        // climbs on to the main menu. Column 0 is excepted, so a caret at the start of a line
        // chooses the match itself.
        while (column > 0 && nodes_[node].parent >= 0 && column <= PathOf(nodes_[node].parent).size())
            node = nodes_[node].parent;
    }
    std::vector<Node> path;
    for (; node >= 0; node = nodes_[node].parent) path.insert(path.begin(), nodes_[node]);
    return path;
}

void TSearchForm::Execute() {
    const std::vector<Node> path = ChosenPath();
    // A path of one node is a menu as a whole, which has no action to run.
    if (path.size() < 2) return;
    const QWidget* menu = path.front().menu;
    QAction* action = nullptr;
    // Starts below the root and goes down one menu with each step. An ancestor that is gone or
    // disabled stops the command just as the entry itself would.
    for (auto step = path.begin() + 1; step != path.end(); ++step, menu = action->menu())
        if (action = FindEntry(menu, step->action, step->caption); !action || !action->isEnabled()) return;
    if (action->menu()) return Navigate();
    window_.activateWindow();
    SetActive(*window_.windowHandle()); // A dialog that opens now would return the focus to the navigator.
    // Set before trigger(), because a command may run a dialog and return only after the navigator
    // has been activated again.
    hasRun_ = true;
    action->trigger();
}

void TSearchForm::Navigate() {
    const std::vector<Node> path = ChosenPath();
    if (path.empty() || !path.front().menu) return;
    hasOpenedMenu_ = true;
    window_.raise();
    QWidget* menu = path.front().menu;
    // CollectMenus sets a control only for popup menus, which makes the cast valid. popup()
    // returns at once, unlike exec(), so the loop below can select entries in the open menu.
    if (const QWidget* control = path.front().control)
        static_cast<QMenu*>(menu)->popup(control->mapToGlobal(kPopupOffset));
    // Activates the entry on each level and then continues in its submenu. The last entry is
    // highlighted but not run.
    for (auto step = path.begin() + 1; step != path.end() && menu; ++step) {
        QAction* action = FindEntry(menu, step->action, step->caption);
        if (!action) return;
        if (auto* bar = qobject_cast<QMenuBar*>(menu))
            bar->setActiveAction(action);
        else
            static_cast<QMenu*>(menu)->setActiveAction(action);
        menu = action->menu();
    }
}

bool TSearchForm::event(QEvent* event) {
    if (event->type() == QEvent::WindowDeactivate && autoHide_->isChecked() && isVisible())
        hideTimer_.start(kHideDelay);
    // The user has chosen a command in the menu that Navigate has opened, and its dialog appears.
    if (event->type() == QEvent::WindowBlocked && hasOpenedMenu_) hasRun_ = true;
    if (event->type() == QEvent::WindowActivate) {
        hideTimer_.stop();
        search_->setFocus();
        // What is typed next begins a new search: under Sway, the focus comes back after a command's dialog.
        if (std::exchange(hasRun_, false)) search_->selectAll();
    }
    // The shortcuts of the owner work in a tool window, too, and one of them may be Esc.
    if (event->type() == QEvent::ShortcutOverride && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape)
        event->accept();
    // Once its ShortcutOverride is accepted, Esc arrives as an ordinary key press, with which
    // QDialog closes the form.
    return QDialog::event(event);
}

bool TSearchForm::eventFilter(QObject* watched, QEvent* event) {
    // The filter sees the release before the memo does, so Navigate waits for the event loop and
    // opens the menu after the click has been handled.
    if (watched == memo_->viewport() && event->type() == QEvent::MouseButtonRelease &&
        fastNavigate_->isChecked() && static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton)
        QTimer::singleShot(0, this, &TSearchForm::Navigate);
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (watched == search_ && key == Qt::Key_Down) {
        tree_->isHidden() ? memo_->setFocus() : tree_->setFocus();
        return true;
    }
    // Enter in the search field is left to returnPressed, which chooses between searching and
    // running. In the memo and the tree it runs the chosen entry.
    if (watched == search_ || (key != Qt::Key_Return && key != Qt::Key_Enter)) return false;
    Execute();
    return true;
}

// Each window has one navigator, which it owns as a direct child. Closing the form only hides it,
// so the next call finds it again with its options and last results.
void ShowMenuNavigator(TGUIController& controller, QWidget& window) {
    auto* form = window.findChild<TSearchForm*>(QString(), Qt::FindDirectChildrenOnly);
    if (!form) form = new TSearchForm(controller, window);
    form->show();
    form->raise();
    form->activateWindow();
    form->findChild<QLineEdit*>(QStringLiteral("Ed_search"))->selectAll(); // What is typed replaces it.
}

}
