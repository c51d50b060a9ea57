#include <gtest/gtest.h>

#include <QApplication>
#include <QDeadlineTimer>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenu>
#include <QPointer>
#include <QTest>
#include <QToolBar>
#include <QToolButton>
#include <QVBoxLayout>

#include "ui/controls/GuiController.h"
#include "ui/definitions/UserDefinitions.h"

namespace mailer {
namespace {

constexpr char kSource[] = R"(
property collection Window {
    property Open caption "Open" trigger
    property Name caption "Name" string
    property Ink caption "Ink" image format_text_color color
    property Size caption "Size" select from { 1 caption "One" 2 caption "Two" shortcut "F8" }
    property Account caption "Account" select from { integer dynamic query Accounts }
    item Search caption "Find:" capture control eSearch
}
property collection Other { property MessageDelete caption "Delete" trigger }
property layout Main type crc32("toolbar") { use Window item Search item Name item Ink item Size item Account }
property layout Inner type crc32("toolbar") { use Window item Open }
property layout Second type crc32("toolbar") { use Window item Open }
layout collection Window {
    crc32("toolbar") Main linked to "TopDock;0;0"
    crc32("toolbar") Inner linked to "MsgInDock;0;0"
    crc32("toolbar") Second linked to "MsgInDock;0;1;;1"
}
)";

// One run of a program with a single window.
struct Session final : IDynamicItemProvider, IPropertyClient {
    explicit Session(const std::string& userChanges = {}) {
        EXPECT_TRUE(manager.CompileBuiltIn("root", [](auto) { return std::optional<std::string>(kSource); }));
        EXPECT_TRUE(userChanges.empty() || manager.CompileUser(userChanges));
        commands = manager.CreateInstance("Window"_id);
        commands->AddDynamicProvider("Accounts"_id, this);
        commands->AddClient(this);
        auto* pane = new QWidget;
        auto* column = new QVBoxLayout(pane);
        column->addStretch();
        for (QWidget* widget : {dock = new QWidget, static_cast<QWidget*>(search = new QLineEdit)})
            column->addWidget(widget);
        column->addStretch();
        dock->setObjectName("MsgInDock");
        search->setObjectName("eSearch");
        window.setCentralWidget(pane);
        window.setGeometry(20, 20, 700, 400);
        controller.ApplyLayoutCollection("Window"_id, &window, {commands.get()});
    }
    void Show() {
        window.show();
        EXPECT_TRUE(QTest::qWaitForWindowExposed(&window, 60'000));
        QApplication::processEvents();
    }
    std::string Close() {
        window.close();
        return WriteUserChanges(manager);
    }
    QToolBar& Bar(const char* name) { return *window.findChild<QToolBar*>(name); }

    std::vector<DynamicItem> Items(NameId) override {
        return {{.value = 1,
                 .caption = "Tom & Jerry",
                 .font = {.italic = true},
                 .textColor = ColorValue{0xFF0000}}};
    }
    void PropertyChanged(TProperty&, NameId) override { ++changes; }

    TPropertyManager manager;
    std::unique_ptr<TPropertyCollection> commands;
    QMainWindow window;
    TGUIController controller{manager};
    QWidget* dock;
    QPointer<QLineEdit> search;
    int changes = 0;
};

TEST(ToolBars, RebuildingKeepsACapturedControl) {
    Session run;
    run.Show();
    run.search->setText("typed");
    run.search->setFocus();
    const QPointer<QToolBar> old = &run.Bar("Main");
    run.controller.RequestRebuild();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !old; }, 60'000));
    ASSERT_TRUE(run.search);
    EXPECT_TRUE(run.Bar("Main").isAncestorOf(run.search));
    EXPECT_TRUE(QTest::qWaitFor([&] { return run.search->isVisible(); }, 60'000));
    // Otherwise what is typed next, such as Del, would go to another control.
    EXPECT_EQ(run.window.focusWidget(), run.search);

    run.controller.ReleaseLayoutCollection("Window"_id, &run.window);
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    ASSERT_TRUE(run.search);
    EXPECT_EQ(run.search->parentWidget(), run.window.centralWidget());
    EXPECT_TRUE(run.search->isHidden());
}

// Dozens of windows would otherwise stall the program.
TEST(ToolBars, WindowsAreRebuiltOneByOneBeginningWithTheActive) {
    Session run;
    run.Show();
    QMainWindow active;
    active.setCentralWidget(new QWidget);
    active.centralWidget()->setObjectName("MsgInDock");
    run.controller.ApplyLayoutCollection("Window"_id, &active, {run.commands.get()});
    active.show();
    active.activateWindow();
    ASSERT_TRUE(QTest::qWaitFor([&] { return active.isActiveWindow(); }, 60'000));
    const auto bar = [](const QMainWindow& window) { return window.findChild<QToolBar*>("Main"); };
    const QToolBar *const before = bar(run.window), *const activeBefore = bar(active);
    run.controller.RequestRebuild();
    for (const QDeadlineTimer limit(60'000); bar(active) == activeBefore && !limit.hasExpired();)
        QApplication::processEvents();
    EXPECT_NE(bar(active), activeBefore);
    EXPECT_EQ(bar(run.window), before);
    EXPECT_TRUE(QTest::qWaitFor([&] { return bar(run.window) != before; }, 60'000));
}

TEST(ToolBars, RebuildingWaitsForAClickAndForAnOpenMenu) {
    Session run;
    run.Show();
    const auto rebuild = [&] {
        run.controller.RequestRebuild();
        for (int i = 0; i < 5; ++i) QApplication::processEvents();
    };
    const QPointer<QToolBar> old = &run.Bar("Inner");
    QWidget* button = old->widgetForAction(old->actions().front());
    QTest::mouseMove(button);
    QTest::mousePress(button, Qt::LeftButton);
    QTest::mouseMove(button, {-30, 0}); // The user hesitates.
    rebuild();
    ASSERT_TRUE(old);
    QTest::mouseMove(button);
    QTest::mouseRelease(button, Qt::LeftButton);
    EXPECT_EQ(run.changes, 1);

    auto* menu = run.window.findChild<QMenu*>("TOOLBAR_MENU");
    menu->popup(run.window.pos());
    rebuild();
    EXPECT_TRUE(menu->isVisible());
    menu->close();

    // Under Wayland, a drag leaves the mouse button pressed.
    QTest::mouseMove(run.window.centralWidget(), {1, 1});
    QTest::mousePress(run.dock, Qt::LeftButton);
    EXPECT_NE(QApplication::mouseButtons(), Qt::NoButton);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !old; }, 60'000));
    QTest::mouseRelease(run.dock, Qt::LeftButton);
}

// Otherwise the new bar would lie across the window's other contents, as small as can be.
TEST(ToolBars, RebuildingWaitsForABarThatIsBeingDragged) {
    Session run;
    run.Show();
    const QPointer<QToolBar> old = &run.Bar("Main");
    QTest::mousePress(old, Qt::LeftButton, {}, {6, old->height() / 2});
    QTest::mouseMove(old, {60, 500});
    run.controller.RequestRebuild();
    for (int i = 0; i < 5; ++i) QApplication::processEvents();
    ASSERT_TRUE(old);
    QTest::mouseRelease(old, Qt::LeftButton, {}, {60, 500});
    EXPECT_TRUE(QTest::qWaitFor([&] { return !old; }, 60'000));
}

TEST(ToolBars, TheFirstBarOfAWindowWithoutAMenuCannotBeHidden) {
    Session run("layout collection [Window] { crc32(\"toolbar\") [Main] linked to \"TopDock;0;0;;1\" }");
    run.Show();
    EXPECT_TRUE(run.Bar("Main").isVisible());
    const auto* list = run.window.findChild<QMenu*>("TOOLBAR_MENU");
    EXPECT_FALSE(list->actions().contains(run.Bar("Main").toggleViewAction()));
    EXPECT_TRUE(list->actions().contains(run.Bar("Second").toggleViewAction()));
}

TEST(ToolBars, BarsInAPaneAreRemembered) {
    std::string stored;
    {
        Session run;
        run.Show();
        EXPECT_TRUE(run.Bar("Inner").isMovable());
        run.Bar("Second").toggleViewAction()->trigger();
        auto* strip = qobject_cast<QMainWindow*>(run.Bar("Inner").parentWidget());
        strip->removeToolBarBreak(&run.Bar("Second"));
        strip->insertToolBar(&run.Bar("Inner"), &run.Bar("Second"));
        stored = run.Close(); // at once, before any delay has passed
    }
    Session run(stored);
    run.Show();
    EXPECT_TRUE(run.dock->isAncestorOf(&run.Bar("Second")) && run.Bar("Second").isVisible());
    EXPECT_LT(run.Bar("Second").x(), run.Bar("Inner").x());
    EXPECT_EQ(run.dock->height(), run.Bar("Inner").height());
    EXPECT_EQ(run.Close(), stored);
}

TEST(ToolBars, AFloatingBarComesAfterItsWindowAndCanBeDroppedIntoAPane) {
    Session run(R"(layout collection Window { crc32("toolbar") Main linked to "TopDock;0;0;;;1;150;90" })");
    QToolBar& bar = run.Bar("Main");
    EXPECT_FALSE(bar.isVisible());
    run.Show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return bar.isVisible(); }, 60'000));
    EXPECT_TRUE(bar.isFloating());
    EXPECT_EQ(bar.pos(), QPoint(150, 90));

    QTest::mouseRelease(&bar, Qt::LeftButton, {},
                        bar.mapFromGlobal(run.dock->mapToGlobal(run.dock->rect().center())));
    ASSERT_TRUE(QTest::qWaitFor([&] { return run.dock->isAncestorOf(&bar); }, 60'000));
    Session later(run.Close());
    later.Show();
    EXPECT_TRUE(later.dock->isAncestorOf(&later.Bar("Main")) && later.Bar("Main").isVisible());
}

TEST(ToolBars, ShiftKeepsADraggedBarOutOfTheTopOfTheWindow) {
    Session run;
    run.Show();
    QToolBar& bar = run.Bar("Main");
    const auto dragTo = [&](QPoint place, Qt::KeyboardModifiers keys) {
        QTest::mousePress(&bar, Qt::LeftButton, keys, {6, bar.height() / 2});
        for (const QPoint step : {QPoint(0, 200), QPoint(0, 205), place, place + QPoint(1, 1)}) {
            const QPoint at = run.window.mapToGlobal(step);
            QMouseEvent move(QEvent::MouseMove, bar.mapFromGlobal(at), at, Qt::NoButton, Qt::LeftButton,
                             keys);
            QApplication::sendEvent(&bar, &move);
        }
        QTest::mouseRelease(&bar, Qt::LeftButton, keys, bar.mapFromGlobal(run.window.mapToGlobal(place)));
        return bar.isFloating();
    };
    EXPECT_TRUE(dragTo({350, 5}, Qt::ShiftModifier));
    EXPECT_FALSE(dragTo({350, 5}, {}));
}

// Also worth running under a real window manager, with QT_QPA_PLATFORM=xcb.
TEST(ToolBars, PlacesSurviveTwentyRestarts) {
    std::string stored = R"(layout collection Window {
        crc32("toolbar") Main linked to "TopDock;0;0;;;1;150;90"
        crc32("toolbar") Inner linked to "LeftDock;0;0"
        crc32("toolbar") Second linked to "MsgInDock;0;0" })";
    std::vector<QRect> first;
    for (int start = 0; start < 20; ++start) {
        Session run(stored);
        run.Show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&run.Bar("Main"), 60'000));
        const std::vector<QRect> places = {run.Bar("Main").geometry(), run.Bar("Inner").geometry(),
                                           run.Bar("Second").geometry()};
        if (start == 0) first = places;
        EXPECT_EQ(places, first) << start;
        if (start % 2) run.Bar("Main").close(); // as at the end of a desktop session
        stored = run.Close();
    }
    EXPECT_NE(stored.find("TopDock;0;0;;;1;150;90"), std::string::npos) << stored;
}

TEST(ToolBars, ShowCommandsOfTheUsersOwnCollection) {
    Session run(R"(property collection Own { property Quiet caption "Quiet" boolean }
        update property layout Inner { select last insert item Own.Quiet }
        update property layout Second { select last insert item Own.Quiet })");
    run.Show();
    const auto* first = run.Bar("Inner").findChild<QAction*>("Quiet");
    auto* second = run.Bar("Second").findChild<QAction*>("Quiet");
    ASSERT_TRUE(first && second);
    EXPECT_TRUE(first->isVisible());
    second->trigger();
    EXPECT_TRUE(first->isChecked());
}

TEST(ToolBars, ShowThatACommandOfTheUsersIsGone) {
    Session run("update property layout Inner { select last insert item Window.Gone }");
    run.Show();
    const QAction* gone = run.Bar("Inner").actions().back();
    EXPECT_TRUE(gone->text().contains("Gone")) << gone->text().toStdString();
    EXPECT_FALSE(gone->isEnabled());
}

// The user may have written the layout by hand.
TEST(ToolBars, LeaveOutACommandOfAnotherWindow) {
    Session run(R"(update property layout Inner {
        select last insert item Other.MessageDelete
        select Other.MessageDelete move -1 })");
    run.Show();
    EXPECT_EQ(run.Bar("Inner").actions().size(), 1);
}

TEST(ToolBars, AKeyChoosesAValue) {
    Session run;
    run.Show();
    QTest::keyClick(run.dock, Qt::Key_F8);
    EXPECT_EQ(run.commands->FindProperty("Size"_id)->GetInt(), 2);
}

TEST(ToolBars, ItemsWriteAndShowTheirProperties) {
    Session run;
    run.Show();
    QToolBar& bar = run.Bar("Main");
    auto* name = bar.findChild<QLineEdit*>("Name");
    QTest::keyClicks(name, "abc");
    EXPECT_EQ(run.changes, 0);
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_EQ(run.commands->FindProperty("Name"_id)->GetText(), "abc");

    QWidget* ink = bar.widgetForAction(bar.findChild<QAction*>("Ink"));
    QTest::mouseClick(ink, Qt::LeftButton, {}, {5, 5});
    EXPECT_TRUE(QApplication::activePopupWidget()) << "there is no colour to apply yet";
    bar.findChild<QToolButton*>("#ff0000")->click();
    EXPECT_EQ(run.commands->FindProperty("Ink"_id)->GetColor(), ColorValue{0xFF0000});
    run.changes = 0;
    QTest::mouseClick(ink, Qt::LeftButton, {}, {5, 5});
    EXPECT_EQ(run.changes, 1) << "the button applies its colour again";

    const QAction* account = bar.actions().back()->menu()->actions().front();
    EXPECT_EQ(account->text().remove("&&").count('&'), 0);
    EXPECT_TRUE(account->text().contains("&&"));
    EXPECT_TRUE(account->font().italic());
    const QImage menu = bar.actions().back()->menu()->grab().toImage();
    int redPixels = 0;
    for (int y = 0; y < menu.height(); ++y)
        for (int x = 0; x < menu.width(); ++x)
            redPixels += qRed(menu.pixel(x, y)) > qGreen(menu.pixel(x, y)) + 150;
    EXPECT_GT(redPixels, 20);
}

}
}
