/*
 * Drives the customizing dialog, the shortcut editor and the menu navigator through real widgets
 * and checks what reaches the property manager, the rebuilt bars and the fired commands. The
 * Customising fixture compiles kSource, applies its Window collection to a main window and records
 * the commands that fire; the ShortcutDialog test needs none of this. Modal prompts are answered
 * by a handler passed to WhenOpen before the click or key that opens them, since that call returns
 * only after the prompt has closed. Bars are rebuilt later from the event loop, so tests process
 * events or wait before they look one up again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QApplication>
#include <QContextMenuEvent>
#include <QInputDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMainWindow>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabWidget>
#include <QTest>
#include <QToolBar>
#include <QTreeWidget>

#include "support/Modal.h"
#include "ui/controls/CustomizeWindow.h"
#include "ui/controls/MenuNavigator.h"
#include "ui/controls/ShortcutEditor.h"
#include "ui/controls/WindowInput.h"
#include "ui/controls/WindowLayouts.h"

namespace mailer {
namespace {

using testing::ElementsAre;

// Popup is linked to the name of the central widget, Loose to a name the fixture gives to no
// widget, and Empty has no items. Open stands in Menu, Bar, Popup and Loose, Down in Menu and Bar,
// and Size in Loose alone. The expected lists and node paths below depend on this arrangement.
constexpr char kSource[] = R"(
property collection Window {
    property Open caption "&Open" hint "Reads a file" trigger
    property Down caption "Down" trigger
    property Size caption "Size" select from { 1 caption "Small" 2 caption "Large" }
    property ActionMenuNavigator caption "Find a command" trigger
}
property layout Menu type crc32("menubar") caption "Menu" {
    use Window
    container item File caption "&File" { item Open container item Move caption "Move" { item Down } }
}
property layout Bar type crc32("toolbar") caption "Bar" { use Window item Open item Down }
property layout Popup type crc32("popupmenu") caption "List" { use Window item Open <hr> }
property layout Loose type crc32("popupmenu") caption "Loose" { use Window item Open item Size }
property layout Empty type crc32("popupmenu") caption "Empty" {}
layout collection Window caption "Window" {
    crc32("menubar") Menu linked to "TopDock"
    crc32("toolbar") Bar linked to "TopDock"
    crc32("popupmenu") Popup linked to "list"
    crc32("popupmenu") Empty linked to "list2"
    crc32("popupmenu") Loose linked to "nowhere"
}
)";

// Walks the tree depth first and takes column 0. Filtered-out items are skipped, but children of a
// collapsed item still count. The iterator wants a non-const tree, hence the cast; nothing is
// written through it.
QStringList Shown(const QTreeWidget& tree) {
    QStringList texts;
    for (QTreeWidgetItemIterator it(const_cast<QTreeWidget*>(&tree), QTreeWidgetItemIterator::NotHidden); *it;
         ++it)
        texts << (*it)->text(0);
    return texts;
}

class Customising : public testing::Test, public IPropertyClient {
protected:
    // The central widget gets its name before the layouts are applied, because Popup is linked to
    // "list". A failed compilation ends SetUp with a fatal failure, and the test body is then not
    // run.
    void SetUp() override {
        ASSERT_TRUE(
            manager_.CompileBuiltIn("root", [](auto) { return std::optional<std::string>(kSource); }));
        commands_ = manager_.CreateInstance("Window"_id);
        commands_->AddClient(this);
        window_.setCentralWidget(new QWidget);
        window_.centralWidget()->setObjectName("list");
        controller_.ApplyLayoutCollection("Window"_id, &window_, {commands_.get()});
        window_.show();
    }
    // Records the command before calling running, which may open a modal dialog and so keep the
    // command from returning for a while.
    void PropertyChanged(TProperty& property, NameId) override {
        fired_.push_back(property.Id());
        running();
    }

    static QTreeWidget& Tree(QWidget& dialog, const char* name) {
        return *dialog.findChild<QTreeWidget*>(name);
    }
    // Takes the first match in tree order, so "Down" in the shortcut tree is the menu's item and
    // not the toolbar's. A failed assertion leaves just this helper; the calling test goes on.
    static void Select(QWidget& dialog, const char* tree, const char* text) {
        const auto found = Tree(dialog, tree).findItems(text, Qt::MatchExactly | Qt::MatchRecursive);
        ASSERT_FALSE(found.isEmpty()) << text;
        Tree(dialog, tree).setCurrentItem(found.front());
    }
    // The handler has to be in place before the click, which blocks in the prompt's own event
    // loop.
    static void ClickAndAnswer(QWidget& dialog, const char* button, const char* answer) {
        WhenOpen([answer](QWidget& prompt) {
            static_cast<QInputDialog&>(prompt).setTextValue(answer);
            static_cast<QInputDialog&>(prompt).accept();
        });
        WindowHand(dialog).Click(button);
    }

    // Ids in the order of firing. Tests clear it right before the step they examine.
    std::vector<NameId> fired_;
    // Called inside every recorded command; a test replaces it to do something while the command
    // is still running.
    std::function<void()> running = [] {};
    TPropertyManager manager_;
    std::unique_ptr<TPropertyCollection> commands_;
    QMainWindow window_;
    // Declared last, so it is destroyed first, while the window, the commands and the manager it
    // works with still exist.
    TGUIController controller_{manager_};
};

TEST_F(Customising, ABarsContextMenuOpensTheDialogAtThatBarAndSkipsEmptyMenus) {
    for (const char* name : {"Bar", "Menu"}) {
        emit window_.findChild<QWidget*>(name)->customContextMenuRequested({});
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        WhenOpen([name](QWidget& dialog) {
            EXPECT_EQ(Tree(dialog, "xtvContainer").currentItem()->text(0), name);
            // Empty is left out for having no items, whereas Loose is listed although its link
            // leads to no widget.
            EXPECT_THAT(Shown(Tree(dialog, "xtvContainer")),
                        ElementsAre("Window", "Menu", "Bar", "List", "Loose"));
            // A command is prefixed with the caption of the innermost menu that holds it: Down
            // lies in File, then Move, and reads "Move: Down". "Find a command" is in no layout
            // and gets no prefix. Commands are expected alphabetically by the full text, but the
            // values of Size in their declared order.
            EXPECT_THAT(Shown(Tree(dialog, "xtvAction")),
                        ElementsAre("Window", "File: Open", "Find a command", "Loose: Size", "Small", "Large",
                                    "Move: Down"));
            dialog.close();
        });
        // The last entry opens the dialog. Return triggers the active action, so that must be set
        // first.
        menu->setActiveAction(menu->actions().back());
        QTest::keyClick(menu, Qt::Key_Return);
    }
}

TEST_F(Customising, AMenuStaysUntilItsCommandHasReturned) {
    emit window_.findChild<QWidget*>("Bar")->customContextMenuRequested({});
    const QPointer<QWidget> menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);
    WhenOpen([&](QWidget& dialog) {
        // Kept just to compare addresses; the old bar may already be deleted when the wait ends,
        // so it must not be dereferenced.
        const QWidget* replaced = window_.findChild<QWidget*>("Bar");
        controller_.RequestRebuild();
        EXPECT_TRUE(QTest::qWaitFor([&] { return window_.findChild<QWidget*>("Bar") != replaced; }));
        // Carries out pending deleteLater calls at once. A menu that had been scheduled for
        // deletion together with the old bar would be gone at the next check.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_TRUE(menu);
        dialog.close();
    });
    auto* entries = static_cast<QMenu*>(menu.data());
    entries->setActiveAction(entries->actions().back());
    QTest::keyClick(entries, Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !menu; }));
}

TEST_F(Customising, ADisabledButtonOffersTheBarsContextMenu) {
    const auto* bar = window_.findChild<QToolBar*>("Bar");
    bar->actions().front()->setEnabled(false);
    QContextMenuEvent click(QContextMenuEvent::Mouse, {2, 2}, {2, 2});
    // The event goes to the disabled button itself and not to the bar, so the menu must appear
    // although the button is disabled.
    QApplication::sendEvent(bar->widgetForAction(bar->actions().front()), &click);
    ASSERT_TRUE(QApplication::activePopupWidget());
    QApplication::activePopupWidget()->close();
}

TEST_F(Customising, EnterInsertsTheCommandThatWasSearched) {
    CustomizeWindow dialog(controller_, &window_, "Bar"_id);
    dialog.show();
    auto* search = dialog.findChild<QLineEdit*>("eActionFilter");
    QTest::keyClicks(search, "open");
    QTest::keyClick(search, Qt::Key_Return);
    QTest::keyClicks(search, "x"); // matches nothing
    // With no match, Return must neither insert a command nor act as the dialog's default button
    // and close it.
    QTest::keyClick(search, Qt::Key_Return);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_THAT(Shown(Tree(dialog, "xtvLayout")), ElementsAre("Open", "Down", "Open"));
    dialog.done(QDialog::Rejected);
}

TEST_F(Customising, EditsItemsAndToolbars) {
    CustomizeWindow dialog(controller_, &window_, "Bar"_id);
    dialog.show();
    const WindowHand hand(dialog);
    Select(dialog, "xtvLayout", "Open");
    hand.Click("btMoveDown");
    ClickAndAnswer(dialog, "bHint", "My hint");
    Select(dialog, "xtvAction", "Large");
    // Shift inserts into the current item instead of beside it: Large becomes a child of Open,
    // which is why Open has a menu after the rebuild.
    QTest::mouseClick(dialog.findChild<QWidget*>("bInsertItem"), Qt::LeftButton, Qt::ShiftModifier);
    EXPECT_THAT(Shown(Tree(dialog, "xtvLayout")), ElementsAre("Down", "Open", "Large"));
    ClickAndAnswer(dialog, "bNewToolbar", "My bar!");
    hand.Click("bInsertItem");
    // The new bar is the current one after its creation, so the rename applies to it. It changes
    // the title but not the id.
    ClickAndAnswer(dialog, "bRenameToolbar", "Mine");
    dialog.accept();

    // The object name is the collection's id, an underscore and the bar's id, in which characters
    // other than letters are written as their codes: the space in "My bar!" gives 32 and the
    // exclamation mark 33.
    ASSERT_TRUE(QTest::qWaitFor([&] { return window_.findChild<QToolBar*>("Window_My32bar33"); }, 60'000));
    EXPECT_EQ(window_.findChild<QToolBar*>("Window_My32bar33")->windowTitle(), "Mine");
    const QAction* open = window_.findChild<QToolBar*>("Bar")->actions().back();
    EXPECT_EQ(open->toolTip(), "My hint");
    ASSERT_TRUE(open->menu());
    QAction* large = open->menu()->actions().front();
    EXPECT_EQ(large->text(), "Large");
    large->trigger();
    EXPECT_EQ(commands_->GetInt("Size"_id), 2);
}

TEST_F(Customising, TheShortcutsTabAssignsKeys) {
    CustomizeWindow dialog(controller_, &window_, "Bar"_id);
    dialog.show();
    dialog.findChild<QTabWidget*>()->setCurrentIndex(1);
    // Ending in "Size" shows that the values Small and Large are not listed here, unlike in the
    // command tree.
    EXPECT_THAT(Shown(Tree(dialog, "xtvShortcuts")).join(',').toStdString(),
                testing::EndsWith("List,Open,Loose,Open,Size"));
    Select(dialog, "xtvShortcuts", "Down"); // the one in the menu
    WhenOpen([](QWidget& editor) {
        QWidget* keys = editor.findChild<QWidget*>("eShortcut");
        // One field takes both the keys to assign and the editing commands, with Escape between
        // the two uses. F7 is entered, F8 is added as a second shortcut and deleted again, so F7
        // alone remains.
        for (const Qt::Key key : {Qt::Key_F7, Qt::Key_Escape, Qt::Key_Insert, Qt::Key_F8, Qt::Key_Escape,
                                  Qt::Key_Return, Qt::Key_Escape, Qt::Key_Delete, Qt::Key_Escape})
            QTest::keyClick(keys, key);
        QTest::keyClick(keys, Qt::Key_Return, Qt::ControlModifier);
    });
    QTest::keyClick(&Tree(dialog, "xtvShortcuts"), Qt::Key_Return);
    EXPECT_EQ(Tree(dialog, "xtvShortcuts").currentItem()->text(1), "F7");
    dialog.accept();
    // Paths count from 0 at each level: File is 0, Move is 1 within it, and Down is 0 within Move.
    EXPECT_THAT(manager_.GetLayout("Menu"_id)->At({0, 1, 0}).attributes.shortcuts, ElementsAre("F7"));
}

TEST_F(Customising, TheUsersKeysComeFirstAndRemovedOnesAreGone) {
    // Open is the first item of File in the menu but stands at the top level of the toolbar, hence
    // the different paths.
    for (const auto& [id, place] : {std::pair{"Menu"_id, NodePath{0, 0}}, {"Bar"_id, NodePath{0}}}) {
        TPropertyLayout layout = *manager_.GetLayout(id);
        layout.At(place).attributes.shortcuts = {"F9"}; // Open
        manager_.Define(layout);
    }
    // Edits the shortcuts of one command in the toolbar, applies the change and returns what F9
    // then fires. The window must be active for its shortcuts to work, and the list is cleared
    // after the rebuild so that it holds nothing but the result of F9.
    const auto pressAfter = [&](const char* command, std::vector<Qt::Key> keys) {
        CustomizeWindow dialog(controller_, &window_, "Bar"_id);
        dialog.show();
        Select(dialog, "xtvLayout", command);
        WhenOpen([&keys](QWidget& editor) {
            QWidget* field = editor.findChild<QWidget*>("eShortcut");
            for (const Qt::Key key : keys) QTest::keyClick(field, key);
            QTest::keyClick(field, Qt::Key_Return, Qt::ControlModifier);
        });
        QTest::keyClick(&Tree(dialog, "xtvLayout"), Qt::Key_Return);
        dialog.accept();
        window_.activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&window_, 60'000));
        QApplication::processEvents(); // rebuilds the bars
        fired_.clear();
        QTest::keyClick(&window_, Qt::Key_F9);
        return fired_;
    };
    // Down and Open now both have F9, and the key assigned in the dialog wins over the one in the
    // layout definition.
    EXPECT_THAT(pressAfter("Down", {Qt::Key_F9, Qt::Key_Escape}), ElementsAre("Down"_id));
    const std::vector<Qt::Key> remove{Qt::Key_Escape, Qt::Key_Delete, Qt::Key_Escape};
    EXPECT_THAT(pressAfter("Down", remove), ElementsAre("Open"_id));
    // The key is removed from the toolbar's Open, yet the menu's Open, which was given F9 too,
    // must not fire either.
    EXPECT_THAT(pressAfter("Open", remove), ElementsAre());
}

TEST_F(Customising, ANewToolbarBelongsToTheWindowAndNotToItsPanes) {
    // Released and applied again below so that the pane's collection comes first. Simply taking
    // the first applied collection would then put the new toolbar into Pane.
    controller_.ReleaseLayoutCollection("Window"_id, &window_);
    TLayoutCollection pane;
    pane.id = "Pane"_id;
    pane.AddItem(LayoutType::PopupMenu, "Popup"_id, "list");
    manager_.Define(pane);
    controller_.ApplyLayoutCollection("Pane"_id, window_.centralWidget(), {commands_.get()});
    controller_.ApplyLayoutCollection("Window"_id, &window_, {commands_.get()});
    CustomizeWindow dialog(controller_, &window_, "Bar"_id);
    dialog.show();
    ClickAndAnswer(dialog, "bNewToolbar", "Mine");
    dialog.accept();
    EXPECT_TRUE(manager_.User().placements.contains("Window"_id));
}

TEST(ShortcutDialog, AsksBeforeLosingAChange) {
    // The number is the dialog's result, or -1 if the editor must stay open, a value that differs
    // from both Accepted and Rejected.
    const std::pair<Qt::Key, int> cases[] = {
        {Qt::Key_Y, QDialog::Accepted}, {Qt::Key_N, QDialog::Rejected}, {Qt::Key_Escape, -1}};
    for (const auto& [answer, result] : cases) {
        ShortcutEditor editor(nullptr, {"F1", "F2"}, {}, [](auto) { return QString(); });
        editor.show();
        editor.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&editor, 60'000));
        editor.findChild<QListWidget*>()->setFocus();
        // Removes F2, so the last shortcut is the current row when the editor opens.
        QTest::keyClick(editor.findChild<QListWidget*>(), Qt::Key_Delete);
        EXPECT_THAT(editor.Shortcuts(), ElementsAre("F1"));
        WhenOpen([answer = answer](QWidget& question) {
            answer == Qt::Key_Escape ? void(question.close())
                                     : WindowHand(question).Click(answer == Qt::Key_Y ? "b1" : "b2");
        });
        WindowHand(editor).Click("btClose");
        EXPECT_EQ(editor.isVisible() ? -1 : editor.result(), result);
    }
}

TEST_F(Customising, TheNavigatorFindsRunsAndOpensCommands) {
    commands_->FindProperty("ActionMenuNavigator"_id)->Fire();
    auto* form = window_.findChild<TSearchForm*>();
    ASSERT_TRUE(form);
    const WindowHand hand(*form);
    auto& memo = *form->findChild<QPlainTextEdit*>();
    const auto search = [&](const char* text) {
        hand.Type("Ed_search", text);
        hand.Click("Bt_search");
        return memo.toPlainText().toStdString();
    };
    // The search ignores case and covers hints. A result is the path, a space and the hint, so a
    // command without a hint ends in a space. The toolbar's Open is not listed.
    EXPECT_EQ(search("READS"), "Main Menu -> File -> Open Reads a file\nList -> Open Reads a file");
    // Of a menu that belongs to no control, only what the others lack is listed.
    EXPECT_EQ(search("large"), "Loose -> Large ");
    EXPECT_EQ(search("down"), "Main Menu -> File -> Move -> Down ");
    fired_.clear();
    hand.Click("Bt_Do");
    EXPECT_THAT(fired_, ElementsAre("Down"_id));

    fired_.clear();
    auto& input = *form->findChild<QLineEdit*>("Ed_search");
    input.selectAll();
    // The word ends up the same as before, but typing it still starts a new search: the first
    // Return finds, the second runs.
    QTest::keyClicks(&input, "down");
    QTest::keyClick(&input, Qt::Key_Return); // finds it
    EXPECT_THAT(fired_, ElementsAre());
    QTest::keyClick(&input, Qt::Key_Return);
    EXPECT_THAT(fired_, ElementsAre("Down"_id));

    commands_->FindProperty("ActionMenuNavigator"_id)->Fire(); // What is typed next is another search.
    EXPECT_EQ(input.selectedText(), "down");

    hand.Click("Bt_Navigate");
    auto* opened = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(opened && opened->activeAction());
    EXPECT_EQ(opened->activeAction()->objectName(), "Down");
    while (QWidget* popup = QApplication::activePopupWidget()) popup->close();
    controller_.SetMenuNavigatorOffered(false);
    EXPECT_FALSE(commands_->FindProperty("ActionMenuNavigator"_id)->IsVisible());
}

TEST_F(Customising, ADialogOfTheNavigatorsCommandReturnsToTheWindow) {
    WindowInput::Install();
    commands_->FindProperty("ActionMenuNavigator"_id)->Fire();
    auto& form = *window_.findChild<TSearchForm*>();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form, 60'000));
    const WindowHand hand(form);
    hand.Type("Ed_search", "down");
    hand.Click("Bt_search");
    // The command opens its dialog over the main window although the navigator was active. Once
    // the dialog has closed, the main window should be active and not the navigator.
    running = [&] {
        QDialog dialog(&window_);
        WhenOpen([](QWidget& opened) {
            EXPECT_TRUE(QTest::qWaitForWindowActive(&opened, 60'000));
            opened.close();
        });
        dialog.exec();
    };
    hand.Click("Bt_Do");
    // For a moment after the dialog closes no window may be active, so the check waits until there
    // is one.
    EXPECT_TRUE(QTest::qWaitFor([] { return QApplication::activeWindow() != nullptr; }, 60'000));
    EXPECT_EQ(QApplication::activeWindow(), &window_);
    // Some desktops return to the navigator all the same. The next word then replaces the last one.
    QEvent back(QEvent::WindowActivate);
    auto& input = *form.findChild<QLineEdit*>("Ed_search");
    QCoreApplication::sendEvent(&form, &back);
    EXPECT_EQ(input.selectedText(), "down");

    // One that is still being typed stays.
    hand.Type("Ed_search", "do");
    hand.Click("Bt_search");
    // Since the search for "do" no command has been run, so the returning navigator must not
    // select the word.
    QCoreApplication::sendEvent(&form, &back);
    EXPECT_EQ(input.selectedText(), "");

    // It is also replaced after the user has chosen a command in the menu that it led to.
    hand.Click("Bt_Navigate");
    ASSERT_TRUE(QApplication::activePopupWidget());
    // Return picks Down, the entry the navigator highlighted. As running is still set, the command
    // opens its dialog once more.
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Return);
    QCoreApplication::sendEvent(&form, &back);
    EXPECT_EQ(input.selectedText(), "do");
}

}
}
