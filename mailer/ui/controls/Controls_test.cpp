#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QBuffer>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeySequenceEdit>
#include <QLineEdit>
#include <QListWidget>
#include <QMainWindow>
#include <QMenu>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QShortcut>
#include <QSignalSpy>
#include <QSlider>
#include <QSplitter>
#include <QStatusBar>
#include <QTabWidget>
#include <QTest>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <set>

#include "resources/definitions/Definitions.h"
#include "support/BuiltInLayouts.h"
#include "support/KeepingFocus.h"
#include "support/Picture.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Pictures.h"
#include "ui/base/Themes.h"
#include "ui/controls/Accelerators.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/CustomizeWindow.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/PressKey.h"
#include "ui/controls/Shortcuts.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/definitions/LayoutEditor.h"
#include "ui/definitions/UserDefinitions.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(Accelerators, GiveEachEntryALetterOfItsOwn) {
    const struct {
        QStringList captions, expected;
    } cases[] = {
        {{"&Open", "Options"}, {"&Open", "O&ptions"}},
        {{"Save && Exit"}, {"&Save && Exit"}},
        {{"Info"}, {"I&nfo"}},
        {{"list"}, {"li&st"}},
        {{"Copy", "Cut"}, {"&Copy", "C&ut"}},
        {{QString::fromUtf8("École")}, {QString::fromUtf8("É&cole")}},
        {{"..."}, {"..."}},
        {{"ab", "a"}, {"a&b", "&a"}},      // the second has no other letter
        {{"&a", "&a"}, {"&a", "&a"}},      // neither has: they share it
        {{"&Find", "F"}, {"Fi&nd", "&F"}}, // its own accelerator is given up if that helps more entries
    };
    for (const auto& c : cases)
        EXPECT_EQ(AssignAccelerators(c.captions), c.expected) << c.captions[0].toStdString();
}

TEST(Pictures, LargeOnesAreMadeSmallAndHugeOnesRefused) {
    const auto encode = [](QSize size, const char* format) {
        QImage image(size, QImage::Format_RGB32);
        image.fill(Qt::red);
        QByteArray bytes;
        QBuffer buffer(&bytes);
        image.save(&buffer, format);
        return bytes;
    };
    EXPECT_EQ(DecodePicture(encode({800, 400}, "JPEG"), {100, 100})->size(), QSize(100, 50));
    EXPECT_EQ(DecodePicture(encode({8, 4}, "PNG"), {100, 100})->size(), QSize(8, 4));

    // Two colours stay these colours.
    QImage flag(400, 160, QImage::Format_Mono);
    flag.setColorTable({qRgb(200, 0, 0), qRgb(0, 0, 200)});
    flag.fill(0);
    for (const char* format : {"PNG", "BMP"}) {
        QByteArray bytes;
        QBuffer buffer(&bytes);
        flag.save(&buffer, format);
        const Result<QImage> small = DecodePicture(bytes, {100, 40});
        ASSERT_TRUE(small) << format;
        EXPECT_EQ(small->size(), QSize(100, 40));
        for (const QPoint at : {QPoint(0, 0), QPoint(41, 20), QPoint(98, 39)})
            EXPECT_EQ(small->pixel(at), qRgb(200, 0, 0)) << format;
    }

    const auto refused = DecodePicture("P6 30000 30000 255\n..."); // a header and nothing after it
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, ErrorKind::Invalid);
    EXPECT_FALSE(DecodePicture(encode({80, 40}, "JPEG").left(100)));
}

// Shows the window, if it is hidden, and gives it the focus.
bool Activate(QWidget& window) {
    window.show();
    window.activateWindow();
    return QTest::qWaitForWindowActive(&window);
}

// The main window's menus and bars, with empty panes under the names that the definitions know.
class MenuWindow : public QMainWindow, public IPropertyClient {
public:
    MenuWindow(TPropertyManager& manager, TGUIController& controller) {
        setWindowTitle(QStringLiteral("Velora"));
        resize(1180, 720);
        for (const NameId id : {"MailerForm"_id, "MsgCtl"_id, "ViewFrame"_id, "MEdit"_id}) {
            collections.push_back(manager.CreateInstance(id));
            collections.back()->AddClient(this);
        }
        auto* folders = new QTreeWidget;
        folders->setObjectName(QStringLiteral("xtFolders"));
        folders->setHeaderHidden(true);
        auto* list = new QTreeWidget;
        list->setObjectName(QStringLiteral("XMLV"));
        list->setHeaderLabels(
            {QStringLiteral("From"), QStringLiteral("Subject"), QStringLiteral("Received")});
        auto* across = new QSplitter;
        across->addWidget(Named("ffFolders", folders));
        across->addWidget(Named("LFrame", list));
        (new QLineEdit(list))->setObjectName(QStringLiteral("eSearch"));
        auto *text = new QListWidget, *files = new QListWidget;
        text->setObjectName(QStringLiteral("text"));
        files->setObjectName(QStringLiteral("lvFiles"));
        across->addWidget(Named("pnView", text));
        across->addWidget(files);
        across->setSizes({260, 900});
        setCentralWidget(across);
        statusBar()->showMessage(QStringLiteral("Ready"));
        std::vector<TPropertyCollection*> all;
        for (const auto& collection : collections) all.push_back(collection.get());
        controller.ApplyLayoutCollection("MailerForm"_id, this, all);
    }

    void PropertyChanged(TProperty& property, NameId) override { told.push_back(property.Id()); }

    std::vector<std::unique_ptr<TPropertyCollection>> collections;
    std::vector<NameId> told;

private:
    static QWidget* Named(const char* name, QWidget* inner) {
        auto* frame = new QWidget;
        frame->setObjectName(QString::fromLatin1(name));
        auto* layout = new QVBoxLayout(frame);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(inner);
        return frame;
    }
};

class Controls : public ::testing::Test {
protected:
    void SetUp() override {
        static const bool kFollows = (FollowApplicationColors(), true);
        ASSERT_TRUE(kFollows && manager_.CompileBuiltIn("kvmain.def", ReadBuiltInSource));
        controller_ = std::make_unique<TGUIController>(manager_);
    }
    std::unique_ptr<MenuWindow> Show() {
        auto window = std::make_unique<MenuWindow>(manager_, *controller_);
        EXPECT_TRUE(Activate(*window));
        return window;
    }

    TPropertyManager manager_;
    std::unique_ptr<TGUIController> controller_;
};

TEST_F(Controls, AMenuEntryRunsItsCommand) {
    const auto window = Show();
    auto* message = window->findChild<QMenu*>(QStringLiteral("MenuMessage"));
    ASSERT_TRUE(message);
    message->popup({0, 0});
    QTest::keyClick(message, Qt::Key_R); // Reply
    EXPECT_THAT(std::exchange(window->told, {}), ElementsAre("MessageAction"_id));
    EXPECT_EQ(window->collections[1]->GetInt("MessageAction"_id), "MsgReply"_id);

    // The same key of a Russian keyboard layout.
    message->popup({0, 0});
    QKeyEvent key(QEvent::KeyPress, 0x041A, {}, 27, 0, 0, QString::fromUtf8("к"));
    QCoreApplication::sendEvent(message, &key);
    EXPECT_THAT(window->told, ElementsAre("MessageAction"_id));

    auto* pane = window->findChild<QAction*>(QStringLiteral("ViewMsgAuto"));
    EXPECT_TRUE(pane->isChecked());
    window->collections[0]->SetBool("ViewMsgAuto"_id, false);
    EXPECT_FALSE(pane->isChecked());
}

TEST_F(Controls, AWindowRunsOneCommandAtATime) {
    struct Window : QWidget {
        void Ask(TProperty& property) {
            ran.push_back("Ask");
            property.Collection()
                .FindProperty("Exit"_id)
                ->Fire(); // as from a menu while the question is open
        }
        void Quit(TProperty&) { ran.push_back("Quit"); }
        std::vector<std::string> ran;
    } window;
    static constexpr Command<Window> kCommands[] = {{"About"_id, &Window::Ask}, {"Exit"_id, &Window::Quit}};
    const auto collection = manager_.CreateInstance("MailerForm"_id);
    const CommandRunner<Window> runner(window, *collection, kCommands);
    collection->FindProperty("About"_id)->Fire();
    EXPECT_THAT(window.ran, ElementsAre("Ask"));
    collection->FindProperty("Exit"_id)->Fire();
    EXPECT_THAT(window.ran, ElementsAre("Ask", "Quit"));
}

TEST_F(Controls, EveryEntryOfTheMenusIsReachedByAKey) {
    const auto window = Show();
    for (QMenu* menu : window->menuBar()->findChildren<QMenu*>() + window->findChildren<QMenu*>()) {
        emit menu->aboutToShow();
        for (const QAction* action : menu->actions()) {
            const QString text = action->text().section(u'\t', 0, 0);
            EXPECT_TRUE(!action->isVisible() || action->isSeparator() || text.contains(u'&'))
                << menu->objectName().toStdString() << ": " << text.toStdString();
        }
    }
}

TEST_F(Controls, TheInnermostPartAroundTheFocusGetsAKey) {
    const auto window = Show();
    const auto press = [&](const char* control) {
        auto* widget = window->findChild<QWidget*>(QString::fromLatin1(control));
        widget->setFocus();
        QTest::keyClick(widget, Qt::Key_Delete);
        return std::exchange(window->told, {});
    };
    EXPECT_THAT(press("xtFolders"), ElementsAre("FolderDelete"_id));
    EXPECT_THAT(press("XMLV"), ElementsAre("MessageDelete"_id));
    EXPECT_THAT(press("eSearch"), IsEmpty()); // it deletes a letter
}

TEST_F(Controls, ADoubleClickOnAButtonActsOnOneMessage) {
    const auto window = Show();
    const auto doubleClick = [&](const char* name) {
        for (const auto* bar : window->findChildren<QToolBar*>())
            for (QAction* action : bar->actions()) {
                const QObject* item = action->menu() ? static_cast<QObject*>(action->menu()) : action;
                if (item->objectName() != QLatin1String(name)) continue;
                QWidget* button = bar->widgetForAction(action);
                QTest::mouseClick(button, Qt::LeftButton, {}, {5, 5});
                QTest::mouseDClick(button, Qt::LeftButton, {}, {5, 5}); // sends no release
                QTest::mouseRelease(button, Qt::LeftButton, {}, {5, 5});
            }
        return std::exchange(window->told, {});
    };
    EXPECT_THAT(doubleClick("MessageDelete"), ElementsAre("MessageDelete"_id));
    EXPECT_THAT(doubleClick("MarkAsJunk"), ElementsAre("MarkSpam"_id));
    EXPECT_THAT(doubleClick("MsgReplyStraight"), ElementsAre("MessageAction"_id));
    EXPECT_THAT(doubleClick("CreateMessage"), ElementsAre("CreateMessage"_id));
    EXPECT_EQ(doubleClick("mMsgFlagFlagged").size(), 2u);
}

TEST_F(Controls, ADoubleClickLeavesTheOpenedWindowInFront) {
    WindowInput::Install();
    const auto window = Show();
    QWidget opened;
    opened.show();
    PassKeysTo(opened);
    ASSERT_TRUE(Activate(*window)); // as desktops do with a window that is clicked
    for (const auto* bar : window->findChildren<QToolBar*>())
        for (QAction* action : bar->actions())
            if (action->objectName() == u"MsgReplyStraight")
                QTest::mouseDClick(bar->widgetForAction(action), Qt::LeftButton, {}, {5, 5});
    EXPECT_TRUE(QTest::qWaitForWindowActive(&opened));
}

TEST_F(Controls, AKeyThatDeletesMessagesWorksOnlyWhereTheyAreShown) {
    using Places = std::vector<std::vector<NameId>>; // the list, the text, the folders, the attachments
    constexpr NameId kDelete = "MessageDelete"_id, kFolder = "FolderDelete"_id, kJunk = "MarkSpam"_id,
                     kNext = "DelMoveNextMsg"_id, kThread = "ThreadAction"_id;
    const struct {
        NameId layout, item; // what the user gives the key to, if anything
        const char* key;
        Places expected;
    } cases[] = {
        {0, 0, "Del", {{kDelete}, {kDelete}, {kFolder}, {}}},
        {0, 0, "Ctrl+Del", {{kNext}, {}, {}, {}}},
        {"MailerForm_Menu"_id, "MessageDelete"_id, "F11", {{kDelete}, {kDelete}, {}, {}}},
        {"MailerForm_Menu"_id, "ThreadAction"_id, "F11", {{kThread}, {kThread}, {}, {}}},
        {"MailerForm_Menu"_id, "MarkAsJunk"_id, "Del", {{kJunk}, {kJunk}, {kFolder}, {kJunk}}},
        {"MailerForm_ListPopup"_id, "MarkAsJunk"_id, "Del", {{kJunk}, {kDelete}, {kFolder}, {}}},
    };
    for (const auto& c : cases) {
        manager_.User().edits.clear();
        if (c.layout) {
            LayoutEditor editor(manager_, c.layout);
            const std::function<bool(const std::vector<LayoutNode>&, NodePath)> assign =
                [&](const std::vector<LayoutNode>& nodes, NodePath place) {
                    for (place.push_back(0); place.back() < nodes.size(); ++place.back()) {
                        if (nodes[place.back()].reference.item != c.item) {
                            if (assign(nodes[place.back()].children, place)) return true;
                            continue;
                        }
                        ItemAttributes attributes = nodes[place.back()].attributes;
                        attributes.shortcuts = {c.key};
                        if (c.item == kThread) attributes.value = 2;
                        editor.SetAttributes(place, attributes);
                        return true;
                    }
                    return false;
                };
            ASSERT_TRUE(assign(TPropertyLayout(editor.Layout()).nodes, {}));
            editor.StoreIn(manager_);
        }
        const auto window = Show();
        const auto press = [&] {
            Places told;
            for (const char* control : {"XMLV", "text", "xtFolders", "lvFiles"}) {
                window->findChild<QWidget*>(QString::fromLatin1(control))->setFocus();
                const QKeyCombination key = KeyOf(c.key)[0];
                QTest::keyClick(window->windowHandle(), key.key(), key.keyboardModifiers());
                told.push_back(std::exchange(window->told, {}));
            }
            return told;
        };
        EXPECT_EQ(press(), c.expected) << c.key << " " << manager_.Names().NameOf(c.item);
        if (c.item != "MarkAsJunk"_id) continue;
        // Where it cannot run, the key must not delete instead.
        window->collections[1]->SetEnabled({kJunk}, false);
        EXPECT_THAT(press()[0], IsEmpty());
    }
}

// The key reaches the window below when the desktop sends it there, and otherwise the list's own window.
TEST_F(Controls, AKeyThatClosesAListDoesNothingElse) {
    WindowInput::Install();
    ShortcutMap shortcuts;
    QDialog dialog;
    auto* list = new QComboBox;
    list->addItems({"one", "two"});
    auto* box = new QCheckBox;
    auto* ok = new QPushButton;
    ok->setDefault(true);
    int escapes = 0, clicks = 0;
    shortcuts.Add(&dialog, KeyOf("Esc"), this, [&] { return ++escapes > 0; });
    QObject::connect(ok, &QPushButton::clicked, [&] { ++clicks; });
    auto* layout = new QVBoxLayout(&dialog);
    for (QWidget* each : std::initializer_list<QWidget*>{list, box, ok}) layout->addWidget(each);
    ASSERT_TRUE(Activate(dialog));
    box->setFocus();
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Return);
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Escape);
    ASSERT_EQ(std::pair(escapes, clicks), std::pair(1, 1));
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Return})
        for (const bool isBelow : {true, false}) {
            ASSERT_TRUE(Activate(dialog));
            list->setFocus();
            list->showPopup();
            QWidget* popup = QApplication::activePopupWidget();
            ASSERT_TRUE(popup);
            QTest::keyClick(isBelow ? dialog.windowHandle() : popup->windowHandle(), key);
            EXPECT_FALSE(QApplication::activePopupWidget());
            EXPECT_EQ(std::pair(escapes, clicks), std::pair(1, 1)) << key << isBelow;
        }
    EXPECT_TRUE(dialog.isVisible());
}

// Qt leaves the focus there if a click on the bar closes a menu.
TEST_F(Controls, KeysLeaveAMenuBarWithoutAChosenEntry) {
    WindowInput::Install();
    QMainWindow window;
    QMenuBar& bar = *window.menuBar();
    QAction* entry = bar.addAction("Entry");
    auto* text = new QLineEdit;
    window.setCentralWidget(text);
    ASSERT_TRUE(Activate(window));
    text->setFocus();
    bar.setFocus(Qt::MenuBarFocusReason);
    for (QAction* chosen : {entry, static_cast<QAction*>(nullptr)}) {
        bar.setActiveAction(chosen);
        QTest::keyClick(window.windowHandle(), Qt::Key_A);
        EXPECT_EQ(text->text(), chosen ? "" : "a");
    }
}

TEST_F(Controls, AWindowOpensWithTheFocusAfterAQuestion) {
    WindowInput::Install();
    QWidget owner, opened;
    ASSERT_TRUE(Activate(owner));
    {
        QDialog question;
        question.setModal(true);
        ASSERT_TRUE(Activate(question));
    }
    ASSERT_FALSE(QApplication::activeWindow());
    const KeepingFocus manager(owner);
    ShowFrom(&owner, opened);
    EXPECT_TRUE(QTest::qWaitForWindowActive(&opened)) << "Del would delete something in the owner.";
}

TEST_F(Controls, TabReachesAllButtonsOfADialog) {
    WindowInput::Install();
    QDialog dialog;
    auto* buttons = new QDialogButtonBox;
    std::set<QWidget*> missed;
    for (const auto role :
         {QDialogButtonBox::AcceptRole, QDialogButtonBox::RejectRole, QDialogButtonBox::ResetRole})
        missed.insert(buttons->addButton(QStringLiteral("button"), role));
    auto* book = new QTabWidget;
    auto* name = new QLineEdit;
    book->addTab(name, {});
    book->setTabBarAutoHide(true);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(book);
    layout->addWidget(buttons);
    ASSERT_TRUE(Activate(dialog));
    name->setFocus();
    for (int i = 0; i < 4; ++i) {
        QTest::keyClick(dialog.windowHandle(), Qt::Key_Tab);
        missed.erase(QApplication::focusWidget());
    }
    EXPECT_THAT(missed, IsEmpty());
    EXPECT_TRUE(name->hasFocus());
}

TEST_F(Controls, ReturnPressesTheButtonThatTabHasReached) {
    WindowInput::Install();
    QDialog dialog;
    auto* name = new QLineEdit;
    auto* cancel = new QPushButton;
    auto* ok = new QPushButton;
    auto* layout = new QVBoxLayout(&dialog);
    for (QWidget* each : std::initializer_list<QWidget*>{name, cancel, ok}) layout->addWidget(each);
    cancel->setAutoDefault(false);
    ok->setDefault(true);
    std::vector<QPushButton*> pressed;
    for (QPushButton* button : {cancel, ok})
        QObject::connect(button, &QPushButton::clicked, [&, button] { pressed.push_back(button); });
    ASSERT_TRUE(Activate(dialog));
    name->setFocus();
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Return);
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Tab);
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Return);
    EXPECT_THAT(pressed, ElementsAre(ok, cancel));

    name->setFocus();
    QTest::mouseClick(cancel, Qt::LeftButton);
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Return);
    EXPECT_THAT(pressed, ElementsAre(ok, cancel, cancel, ok));

    // A control that becomes disabled leaves the focus to the next one, which the user has not chosen.
    name->setFocus();
    QTest::keyClick(dialog.windowHandle(), Qt::Key_A);
    name->setEnabled(false);
    EXPECT_TRUE(cancel->hasFocus());
    QTest::keyClick(dialog.windowHandle(), Qt::Key_Return);
    EXPECT_EQ(pressed.back(), ok);
    EXPECT_EQ(pressed.size(), 5u);
}

// Qt sends shortcuts to a blocked window until the dialog has the focus.
TEST_F(Controls, AKeyThatIsPressedTwiceRunsOneCommand) {
    WindowInput::Install();
    QDialog window, question;
    question.setModal(true);
    auto* list = new QListWidget(&window);
    int runs = 0;
    auto* erase = new QAction(list);
    erase->setShortcut(Qt::Key_Delete);
    erase->setShortcutContext(Qt::WidgetShortcut);
    list->addAction(erase);
    QObject::connect(erase, &QAction::triggered, [&] {
        ++runs;
        question.show();
        window.activateWindow(); // It keeps the focus as long as the window manager takes.
    });
    ASSERT_TRUE(Activate(window));
    list->setFocus();
    for (int i = 0; i < 2; ++i) QTest::keyClick(window.windowHandle(), Qt::Key_Delete);
    EXPECT_EQ(runs, 1);
    question.close();
    ASSERT_TRUE(Activate(window));
    QTest::keyClick(window.windowHandle(), Qt::Key_Delete);
    EXPECT_EQ(runs, 2);
}

// Ctrl+Enter would also send the next open message.
TEST_F(Controls, AHeldKeyDoesNothingInTheNextWindow) {
    WindowInput::Install();
    QLineEdit first, second;
    for (QWidget* window : {&second, &first}) {
        ASSERT_TRUE(Activate(*window));
    }
    const auto press = [](QWidget& window, bool isRepeated) {
        qt_handleKeyEvent(window.windowHandle(), QEvent::KeyPress, Qt::Key_A, {}, QStringLiteral("a"),
                          isRepeated);
    };
    press(first, false);
    press(first, true);
    OfferKeptKeys(KeepKeys());
    press(first, true);
    ASSERT_TRUE(Activate(second));
    PassKeysTo(second);
    press(second, true);
    press(second, false);
    EXPECT_EQ(first.text(), u"aa");
    EXPECT_EQ(second.text(), u"a");
}

TEST_F(Controls, CtrlEnterThatIsPressedTwiceSendsOneMessage) {
    WindowInput::Install();
    ShortcutMap shortcuts;
    QWidget first, second;
    int sent = 0;
    for (QWidget* window : {&second, &first}) {
        shortcuts.Add(window, KeyOf("Ctrl+Enter"), this, [&sent, window] {
            window->setEnabled(false);
            window->hide();
            return ++sent > 0;
        });
        ASSERT_TRUE(Activate(*window));
    }
    const auto press = [](QWidget& window) {
        QTest::keyClick(window.windowHandle(), Qt::Key_Return, Qt::ControlModifier);
    };
    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(60'000);
    press(first);
    ASSERT_TRUE(Activate(second));
    press(second);
    EXPECT_EQ(sent, 1);
    QApplication::setDoubleClickInterval(0);
    press(second);
    EXPECT_EQ(sent, 2);

    // Saving may take long, and the user presses again as the window closes.
    for (QWidget* window : {&second, &first}) {
        window->setEnabled(true);
        ASSERT_TRUE(Activate(*window));
    }
    const auto pressAt = [](QWidget& window, quint64 time) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_Return, Qt::ControlModifier);
        key.setTimestamp(time);
        QCoreApplication::sendEvent(window.windowHandle(), &key);
    };
    pressAt(first, 1'000'000);
    EXPECT_EQ(sent, 3);
    ASSERT_TRUE(Activate(second));
    QApplication::setDoubleClickInterval(60'000);
    pressAt(second, 2'000'000);
    EXPECT_EQ(sent, 3);

    // Some input methods pass on no time.
    QApplication::setDoubleClickInterval(0);
    pressAt(second, 0);
    EXPECT_EQ(sent, 4);
    first.setEnabled(true);
    ASSERT_TRUE(Activate(first));
    QApplication::setDoubleClickInterval(60'000);
    pressAt(first, 0);
    EXPECT_EQ(sent, 4);

    // The next text ends with an empty line.
    constexpr quint64 kLater = 1'000'000'000'000;
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
        QKeyEvent enter(type, Qt::Key_Return, Qt::NoModifier);
        enter.setTimestamp(kLater);
        QCoreApplication::sendEvent(first.windowHandle(), &enter);
    }
    QApplication::setDoubleClickInterval(1);
    pressAt(first, kLater);
    EXPECT_EQ(sent, 5);
    QApplication::setDoubleClickInterval(interval);
}

// The window behind may show another message.
TEST_F(Controls, AKeyThatHasClosedItsWindowDoesNothingInTheNext) {
    WindowInput::Install();
    const int interval = QApplication::doubleClickInterval();
    QLineEdit behind;
    behind.show();
    const auto press = [](QWidget& window, Qt::Key key, Qt::KeyboardModifiers keys, quint64 time) {
        QKeyEvent event(QEvent::KeyPress, key, keys, QString(QChar(key)).toLower());
        event.setTimestamp(time);
        QCoreApplication::sendEvent(window.windowHandle(), &event);
    };
    struct {
        bool isTakenAway; // or the user has closed the window
        Qt::Key next;
        int pause;
        const char* text;
    } const cases[] = {{true, Qt::Key_D, 10, ""},
                       {true, Qt::Key_E, 10, "ed"},
                       {true, Qt::Key_D, 90'000, "dd"},
                       {false, Qt::Key_D, 10, "dd"}};
    quint64 time = 0;
    for (const auto& [isTakenAway, next, pause, text] : cases) {
        QWidget first;
        ASSERT_TRUE(Activate(first));
        press(first, Qt::Key_D, Qt::ShiftModifier, time += 1'000'000);
        // A browser's view passes the key on to a window of its own.
        QWindow offScreen;
        QKeyEvent copy(QEvent::ShortcutOverride, Qt::Key_D, Qt::ShiftModifier);
        QCoreApplication::sendEvent(&offScreen, &copy);
        if (isTakenAway) DropRepeatedKey(first);
        first.hide();
        ASSERT_TRUE(Activate(behind));
        behind.clear();
        // The time since the closing counts, too, and is short in a test.
        QApplication::setDoubleClickInterval(pause > 60'000 ? 0 : 60'000);
        press(behind, next, {}, time += pause);
        press(behind, Qt::Key_D, {}, time += 10);
        EXPECT_EQ(behind.text().toStdString(), text);
    }
    QApplication::setDoubleClickInterval(interval);
}

// The user may have wanted to delete a word in the notepad.
TEST_F(Controls, AKeyThatWasMeantForAClosedWindowDeletesNoMessages) {
    WindowInput::Install();
    const auto window = Show();
    QWidget& list = *window->findChild<QWidget*>("XMLV");
    quint64 time = 0;
    const auto press = [&time](QWidget& receiver, Qt::Key key, int pause) {
        QKeyEvent event(QEvent::KeyPress, key, {});
        event.setTimestamp(time += pause);
        QCoreApplication::sendEvent(receiver.windowHandle(), &event);
    };
    const auto deletes = [&](int pause) {
        press(*window, Qt::Key_Delete, pause);
        PressKey(list, KeyOf("Del")); // An event that is sent runs no shortcut.
        return !std::exchange(window->told, {}).empty();
    };
    const struct {
        bool isEnabled, sharesMessage, deletes;
    } cases[] = {{true, false, false}, {true, true, true}, {false, false, true}};
    for (const auto& c : cases) {
        QLineEdit notepad;
        notepad.setProperty(kSharesMessage, c.sharesMessage);
        ASSERT_TRUE(Activate(notepad));
        press(notepad, Qt::Key_Escape, 90'000);
        notepad.setEnabled(c.isEnabled);
        notepad.hide();
        EXPECT_EQ(deletes(10), c.deletes);
        // Once the user can have noticed, it works again.
        EXPECT_TRUE(QTest::qWaitFor([&] { return deletes(90'000); }));
    }
}

// The user would lose the next ones without having seen them.
TEST_F(Controls, AHeldKeyDeletesMessagesOnce) {
    WindowInput::Install();
    const auto window = Show();
    auto* list = window->findChild<QWidget*>("XMLV");
    list->setFocus();
    QTest::mouseClick(list, Qt::LeftButton); // Otherwise, the key may count as meant for an earlier window.
    const struct {
        quint64 releasedAt, pressedAt;
        bool isAutoRepeat, deletes;
    } cases[] = {{1000, 2000, false, true},  {2600, 2600, true, false},
                 {2640, 2640, false, false}, // as X11 repeats a key, if Qt has missed it
                 {2670, 2690, false, false}, // the same from a remote desktop
                 {2700, 2800, false, true},  {0, 0, false, true}}; // Some programs send keys without a time.
    for (const auto& c : cases) {
        for (const auto& [type, time] :
             {std::pair(QEvent::KeyRelease, c.releasedAt), {QEvent::KeyPress, c.pressedAt}}) {
            QKeyEvent event(type, Qt::Key_Delete, {}, {}, c.isAutoRepeat);
            event.setTimestamp(time);
            QCoreApplication::sendEvent(window->windowHandle(), &event);
        }
        EXPECT_EQ(!std::exchange(window->told, {}).empty(), c.deletes) << c.pressedAt;
    }
}

TEST_F(Controls, KeysOfTheKeypadHaveShortcutsOfTheirOwn) {
    QWidget window;
    ASSERT_TRUE(Activate(window));
    std::string pressed;
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        QTest::keyClick(&window, key, keys);
        return std::exchange(pressed, {});
    };
    for (const char* key : {"Del", "5", "Num 5", "Num /"})
        controller_->Shortcuts().Add(&window, KeyOf(key), this, [&pressed, key] {
            pressed += key;
            return true;
        });
    EXPECT_EQ(press(Qt::Key_Slash, Qt::KeypadModifier), "Num /");
    EXPECT_EQ(press(Qt::Key_Slash), "");
    EXPECT_EQ(press(Qt::Key_5, Qt::KeypadModifier), "Num 5");
    EXPECT_EQ(press(Qt::Key_5), "5");
    EXPECT_EQ(press(Qt::Key_Delete, Qt::KeypadModifier), "Del");
    controller_->Shortcuts().Remove(this);
}

// Some window managers first choose the main window, where Del would delete mail.
TEST_F(Controls, KeysGoToTheWindowThatADialogWasOpenedFrom) {
    WindowInput::Install();
    QLineEdit mail, contacts;
    for (QWidget* window : {&mail, &contacts}) {
        ASSERT_TRUE(Activate(*window));
    }
    TakeFocusBack(contacts);
    mail.activateWindow();
    const auto press = [&](Qt::Key key, const QString& text) {
        qt_handleKeyEvent(mail.windowHandle(), QEvent::KeyPress, key, {}, text, false);
    };
    press(Qt::Key_A, QStringLiteral("a"));
    EXPECT_EQ(contacts.text(), u"a");
    contacts.hide(); // Esc may have closed it, too.
    press(Qt::Key_B, QStringLiteral("b"));
    EXPECT_EQ(mail.text(), u"b");
    contacts.show();
    QTest::mouseClick(mail.windowHandle(), Qt::LeftButton);
    press(Qt::Key_C, QStringLiteral("c"));
    EXPECT_EQ(mail.text(), u"bc");
}

TEST_F(Controls, WhatIsTypedAtOnceGoesToTheNewWindow) {
    WindowInput::Install();
    QLineEdit search, mail, other;
    search.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&search));
    int commands = 0;
    const QShortcut reply(KeyOf("Ctrl+R"), &search, [&] { ++commands; });
    const int request = KeepKeys();
    QTest::keyClick(search.windowHandle(), Qt::Key_R, Qt::ControlModifier);
    QTest::keyClick(search.windowHandle(), Qt::Key_A);
    EXPECT_EQ(search.text(), u"");
    for (QLineEdit* window : {&other, &mail}) {
        window->setAttribute(Qt::WA_ShowWithoutActivating);
        window->show();
    }
    PassKeysTo(other);
    EXPECT_EQ(other.text(), u"") << "It is a message to somebody else.";
    OfferKeptKeys(request);
    PassKeysTo(mail);
    QTest::keyClick(search.windowHandle(), Qt::Key_B);
    EXPECT_EQ(mail.text(), u"ab");
    EXPECT_EQ(commands, 0);
    for (QLineEdit* each : {&mail, &search}) {
        ASSERT_TRUE(Activate(*each));
    }
    KeepKeys();
    QTest::mouseClick(search.windowHandle(), Qt::LeftButton);
    QTest::keyClick(search.windowHandle(), Qt::Key_C);
    EXPECT_EQ(search.text(), u"c");
}

// The user has finished both answers before their windows could open.
TEST_F(Controls, CtrlEnterFinishesAWindowThatIsNotOpenYet) {
    WindowInput::Install();
    TypingGuard::Install();
    ShortcutMap shortcuts;
    QSlider list;
    QLineEdit mails[2];
    int opened = 0, sent[2] = {};
    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(0); // The user may press the key again much later.
    shortcuts.Add(&list, KeyOf("Ctrl+Enter"), this, [&] { return ++opened > 0; });
    ASSERT_TRUE(Activate(list));
    int requests[2];
    for (int i : {0, 1}) {
        shortcuts.Add(&mails[i], KeyOf("Ctrl+Enter"), this, [&sent, i] { return ++sent[i] > 0; });
        requests[i] = KeepKeys();
        QTest::keyClick(list.windowHandle(), 'a');
        if (i == 0) QTest::sendKeyEvent(QTest::Click, list.windowHandle(), Qt::Key_Dead_Acute, QString(), {});
        QTest::keyClick(list.windowHandle(), 'e');
        for (int press : {1, 2}) {
            SCOPED_TRACE(press);
            QTest::keyClick(list.windowHandle(), Qt::Key_Return, Qt::ControlModifier);
        }
        QTest::keyClick(list.windowHandle(), Qt::Key_Up); // The user has gone on.
    }
    QApplication::setDoubleClickInterval(interval);
    EXPECT_EQ(list.value(), 2);
    EXPECT_EQ(opened, 0) << "The second Ctrl+Enter was meant for the answer, too.";
    for (int i : {1, 0}) {
        mails[i].setFocus();
        EXPECT_FALSE(WriteFinishedText(mails[i], mails[i], true));
        OfferKeptKeys(requests[i]);
        EXPECT_TRUE(WriteFinishedText(mails[i], mails[i], true));
        EXPECT_EQ(mails[i].text(), i == 0 ? u"a\u00E9" : u"ae");
        EXPECT_EQ(sent[i], 1);
    }
}

// A command or a pasted text would be missing or wrong, and recipients need a look.
TEST_F(Controls, CtrlEnterSendsNothingUnseenAfterOtherKeys) {
    WindowInput::Install();
    ShortcutMap shortcuts;
    QWidget list, mail;
    QLineEdit to(&mail), subject(&mail), text(&mail);
    int sent = 0;
    shortcuts.Add(&mail, KeyOf("Ctrl+Enter"), this, [&] { return ++sent > 0; });
    ASSERT_TRUE(Activate(list));
    const struct {
        QLineEdit& field;
        const char* keys;
        const char16_t* written;
    } kCases[] = {{text, "", u"|"},          {text, "A,Alt+F,B", u"|ab"},
                  {text, "A,Esc,B", u"|ab"}, {text, "A,Ctrl+V,B", u"|ab"},
                  {to, "A", u"a|"},          {to, "A,Tab,Tab,B", u"a|b"}};
    for (const auto& [field, keys, written] : kCases) {
        SCOPED_TRACE(keys);
        to.clear();
        text.clear();
        field.setFocus();
        const int request = KeepKeys();
        QTest::keySequence(list.windowHandle(), QKeySequence(keys));
        QTest::keyClick(list.windowHandle(), Qt::Key_Return, Qt::ControlModifier);
        OfferKeptKeys(request);
        EXPECT_TRUE(WriteFinishedText(mail, text, true));
        EXPECT_EQ(to.text() + '|' + text.text(), written);
        EXPECT_EQ(sent, 0);
    }
}

// While the program is busy, a menu stays open, and the keys after the click are sent to it.
TEST_F(Controls, WhatIsTypedAfterAMenuGoesToTheNewWindow) {
    WindowInput::Install();
    QWidget list;
    ASSERT_TRUE(Activate(list));
    int commands = 0;
    QMenu menu(&list);
    menu.addAction(QStringLiteral("&Delete"), [&] { ++commands; });
    menu.popup({});
    menu.close();
    const int request = KeepKeys();
    qt_handleKeyEvent(menu.windowHandle(), QEvent::KeyPress, Qt::Key_D, {}, QStringLiteral("d"), false);
    EXPECT_EQ(commands, 0);
    QLineEdit mail;
    mail.show();
    OfferKeptKeys(request);
    PassKeysTo(mail);
    EXPECT_EQ(mail.text(), u"d");
}

// A message window may close as soon as its message is answered.
TEST_F(Controls, WhatIsTypedGoesToTheNewWindowAlsoIfTheEarlierOneCloses) {
    WindowInput::Install();
    QLineEdit list, message, question, mail;
    for (QWidget* window : {&list, &message}) ASSERT_TRUE(Activate(*window));
    const int request = KeepKeys();
    message.close();
    ASSERT_TRUE(Activate(list));
    QTest::keyClick(list.windowHandle(), Qt::Key_A);
    ASSERT_TRUE(Activate(question));
    QTest::keyClick(question.windowHandle(), Qt::Key_B);
    mail.show();
    OfferKeptKeys(request);
    PassKeysTo(mail);
    EXPECT_EQ(list.text(), u"");
    EXPECT_EQ(question.text(), u"b");
    EXPECT_EQ(mail.text(), u"a");
}

// A space would press the button.
TEST_F(Controls, ADialogGetsNothingOfWhatWaitsForTheNewWindow) {
    WindowInput::Install();
    TypingGuard::Install();
    QWidget list;
    ASSERT_TRUE(Activate(list));
    const int request = KeepKeys();
    const auto press = [](const QWidget& window, char key) {
        qt_handleKeyEvent(window.windowHandle(), QEvent::KeyPress, QTest::asciiToKey(key), {},
                          QString(QLatin1Char(key)), false);
    };
    press(list, 'a');
    QDialog progress;
    progress.setModal(true);
    QPushButton cancel(&progress);
    ASSERT_TRUE(Activate(progress));
    press(progress, ' ');
    EXPECT_FALSE(cancel.isDown());
    QLineEdit mail;
    mail.show();
    OfferKeptKeys(request);
    PassKeysTo(mail);
    EXPECT_EQ(mail.text(), u"a ");
}

// A forward as text turns out to need the original as an attachment if that could not be decrypted.
TEST_F(Controls, KeysGoOnWaitingForAWindowThatNeedsMoreTime) {
    WindowInput::Install();
    TypingGuard::Install();
    QLineEdit list, mail;
    ASSERT_TRUE(Activate(list));
    const int early = KeepKeys();
    QTest::keyClick(list.windowHandle(), Qt::Key_A);
    OfferKeptKeys(early);
    const int late = KeepKeys();
    DropKeptKeys(early);
    QTest::keyClick(list.windowHandle(), Qt::Key_B);
    mail.show();
    OfferKeptKeys(late);
    PassKeysTo(mail);
    EXPECT_EQ(list.text(), u"");
    EXPECT_EQ(mail.text(), u"ab");
}

// Otherwise the answer would stay open, and the next one would become a part of it.
TEST_F(Controls, CtrlEnterSendsAnAnswerThatDoesNotHaveTheFocusYet) {
    WindowInput::Install();
    ShortcutMap shortcuts;
    QWidget list, editor;
    int sent = 0;
    shortcuts.Add(&editor, KeyOf("Ctrl+Enter"), this, [&] { return ++sent > 0; });
    editor.show();
    ASSERT_TRUE(Activate(list));
    const int request = KeepKeys();
    QTest::keyClick(list.windowHandle(), Qt::Key_Down);
    OfferKeptKeys(request);
    PassKeysTo(editor);
    for (const int expected : {0, 1}) { // Without a text, the key may have been meant for the other window.
        QTest::keyClick(list.windowHandle(), Qt::Key_Return, Qt::ControlModifier);
        EXPECT_EQ(sent, expected);
        QTest::keyClick(list.windowHandle(), Qt::Key_A);
    }
}

TEST_F(Controls, AWindowGetsTheFocusThatAMenuGivesBack) {
    WindowInput::Install();
    QWidget owner, opened;
    opened.show();
    ASSERT_TRUE(Activate(owner));
    {
        QWidget menu;
        ASSERT_TRUE(Activate(menu));
        PassKeysTo(opened);
    }
    ASSERT_FALSE(QApplication::activeWindow());
    owner.activateWindow();
    EXPECT_TRUE(QTest::qWaitForWindowActive(&opened)) << "It would stay behind under Wayland.";
}

TEST_F(Controls, TheLetterOfAButtonStoresTheEditedCell) {
    struct Cells final : TXTVColumns {
        explicit Cells(QString& text) : text_(text) {}
        QString GetText(TreeNode, NodeData, int) const override { return text_; }
        std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode, NodeData, int) override {
            return std::make_unique<TXTInplaceTextEditor>(parent, text_, [this](const QString& text) {
                text_ = text;
                return true;
            });
        }
        QString& text_;
    };
    WindowInput::Install();
    QWidget window;
    auto* field = new QLineEdit(&window);
    auto* owner = new QListWidget(&window);
    ASSERT_TRUE(Activate(window));
    field->setFocus();

    QString text;
    QDialog dialog(owner);
    auto* layout = new QVBoxLayout(&dialog);
    auto* tree = new TXTreeView;
    auto* button = new QPushButton(QStringLiteral("&Close"));
    layout->addWidget(tree);
    layout->addWidget(button);
    tree->SetColumns(std::make_unique<Cells>(text));
    tree->Columns().AddColumn(1, 99, {});
    ASSERT_TRUE(Activate(dialog));
    ASSERT_TRUE(tree->EditCell(tree->Nodes().AddChild(kNoNode, NodeData(1)), 0));
    QTest::keyClick(dialog.windowHandle(), Qt::Key_7);
    QTest::keyClick(dialog.windowHandle(), Qt::Key_C, Qt::AltModifier);
    EXPECT_EQ(text, u"7");
    // The button's letter leaves the window of the dialog's owner alone.
    button->setFocus();
    QTest::keyClick(dialog.windowHandle(), Qt::Key_C, Qt::AltModifier);
    EXPECT_EQ(window.focusWidget(), field);
}

// Under Wayland, the focus arrives after the click has opened the menu. If it went back to the window that
// had it before, Del would delete the message there.
TEST_F(Controls, TheWindowWhereAMenuWasOpenedKeepsTheFocus) {
    WindowInput::Install();
    QLineEdit earlier, clicked;
    clicked.setContextMenuPolicy(Qt::PreventContextMenu);
    clicked.show();
    ASSERT_TRUE(Activate(earlier));
    QTest::mouseClick(clicked.windowHandle(), Qt::RightButton);
    QMenu menu(&clicked);
    menu.addAction(QStringLiteral("Open"));
    menu.popup({0, 0});
    clicked.activateWindow();
    ASSERT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == clicked.windowHandle(); }));
    menu.close();
    QCoreApplication::processEvents();
    EXPECT_EQ(QApplication::activeWindow(), &clicked);
    EXPECT_EQ(QGuiApplication::focusWindow(), clicked.windowHandle());
}

TEST_F(Controls, ShiftF10OpensTheMenuOfWhatHasTheFocus) {
    WindowInput::Install();
    QLineEdit field;
    field.setContextMenuPolicy(Qt::CustomContextMenu);
    const QSignalSpy opened(&field, &QWidget::customContextMenuRequested);
    ASSERT_TRUE(Activate(field));
    QTest::keyClick(field.windowHandle(), Qt::Key_F10, Qt::ShiftModifier);
    EXPECT_EQ(opened.size(), 1);

    // A control that takes the key gets it.
    QWidget window;
    QKeySequenceEdit recorder(&window);
    recorder.setFocus();
    ASSERT_TRUE(Activate(window));
    QTest::keyClick(window.windowHandle(), Qt::Key_F10, Qt::ShiftModifier);
    EXPECT_EQ(recorder.keySequence(), QKeySequence(Qt::SHIFT | Qt::Key_F10));
}

TEST_F(Controls, TheClickThatOpensAMenuChoosesNothingInIt) {
    WindowInput::Install();
    QLineEdit clicked;
    clicked.setContextMenuPolicy(Qt::PreventContextMenu);
    ASSERT_TRUE(Activate(clicked));
    QMenu menu(&clicked);
    int choices = 0;
    QAction* action = menu.addAction(QStringLiteral("Delete"), [&] { ++choices; });
    for (const bool isReleaseReported : {true, false}) {
        choices = 0;
        QTest::mousePress(clicked.windowHandle(), Qt::RightButton);
        menu.popup(clicked.mapToGlobal(QPoint()));
        const QPoint place = menu.actionGeometry(action).center();
        for (int i = 0; i < 10; ++i) QTest::mouseMove(menu.windowHandle(), place + QPoint(i, 0));
        if (isReleaseReported) QTest::mouseRelease(menu.windowHandle(), Qt::RightButton, {}, place);
        EXPECT_EQ(choices, 0);
        EXPECT_TRUE(menu.isVisible());
        QTest::mouseClick(menu.windowHandle(), Qt::LeftButton, {}, place);
        EXPECT_EQ(choices, 1);
        if (!isReleaseReported) QTest::mouseRelease(clicked.windowHandle(), Qt::RightButton);
    }
}

// The mouse moves even during a mere click, and even during the second one if the user clicks twice.
TEST_F(Controls, DraggingToAnEntryChoosesIt) {
    WindowInput::Install();
    QWidget clicked;
    clicked.setGeometry(100, 100, 300, 300);
    ASSERT_TRUE(Activate(clicked));
    QMenu menu(&clicked);
    int choices = 0;
    QAction* action = menu.addAction(QString(40, u'x'), [&] { ++choices; });
    int time = 0;
    Qt::MouseButton button = Qt::RightButton;
    const auto mouse = [&](const QWidget& widget, QPoint place, QEvent::Type type, int pause) {
        const bool isRelease = type == QEvent::MouseButtonRelease;
        qt_handleMouseEvent(widget.windowHandle(), widget.mapFromGlobal(place), place,
                            isRelease ? Qt::NoButton : button,
                            type == QEvent::MouseMove ? Qt::NoButton : button, type, {}, time += pause);
    };
    struct Case {
        int distance, duration, clicks, expected;
        Qt::MouseButton button = Qt::RightButton;
    };
    for (const Case& each : {Case{3, 1000, 1, 0},
                             {60, 100, 1, 0},
                             {60, 400, 1, 1},
                             {20, 100, 2, 0},
                             {15, 400, 1, 0, Qt::LeftButton},
                             {15, 600, 1, 1, Qt::LeftButton}, // to the first entry below a title
                             {60, 400, 1, 1, Qt::LeftButton},
                             {8, 100, 2, 0, Qt::LeftButton},
                             {20, 100, 2, 1, Qt::LeftButton}}) {
        button = each.button;
        choices = 0;
        const QPoint place = clicked.mapToGlobal(QPoint(50, 50));
        mouse(clicked, place, QEvent::MouseButtonPress, 1000);
        menu.popup(place - menu.actionGeometry(action).center());
        for (int click = 0; click < each.clicks; ++click) {
            // Qt sees no double click here.
            if (click > 0) mouse(menu, place + QPoint(each.distance, 0), QEvent::MouseButtonPress, 50);
            for (int i = 0; i < 10; ++i) mouse(menu, place + QPoint(i % 2, 0), QEvent::MouseMove, 0);
            mouse(menu, place + QPoint(each.distance, 0), QEvent::MouseButtonRelease, each.duration);
        }
        EXPECT_EQ(choices, each.expected) << each.distance << ", " << each.duration << ", " << each.clicks;
        menu.close();
    }
}

TEST_F(Controls, WhatIsBeingTypedAnswersNoNewWindow) {
    TypingGuard::Install();
    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    auto *text = new QPlainTextEdit, *other = new QPlainTextEdit;
    layout->addWidget(text);
    layout->addWidget(other);
    auto* list = new QListWidget;
    layout->addWidget(list);
    window.show();

    struct Question : QDialog {
        Question() {
            auto* layout = new QVBoxLayout(this);
            layout->addWidget(yes = new QPushButton(QStringLiteral("&Yes")));
            layout->addWidget(name = new QLineEdit);
            connect(yes, &QPushButton::clicked, [this] { ++clicks; });
        }
        QPushButton* yes;
        QLineEdit* name;
        int clicks = 0;
    };
    const auto press = [](int key) { QTest::keyClick(QGuiApplication::focusWindow(), Qt::Key(key)); };
    const auto activate = [](QWidget& each) { EXPECT_TRUE(Activate(each)); };
    const std::pair<Qt::Key, QWidget*> lastKeys[] = {
        {Qt::Key_A, text},   {Qt::Key_Return, text}, {Qt::Key_Backspace, text}, {Qt::Key_Left, text},
        {Qt::Key_Tab, text}, {Qt::Key_Space, list},  {Qt::Key_Dead_Acute, text}};
    for (const auto& [last, control] : lastKeys) {
        SCOPED_TRACE(last);
        activate(window);
        text->setFocus();
        press(Qt::Key_A);
        control->setFocus();            // What is typed may stray into another control.
        if (last == Qt::Key_Dead_Acute) // keyClick knows no text for it.
            QTest::sendKeyEvent(QTest::Click, QGuiApplication::focusWindow(), last, QString(), {});
        else
            press(last);
        text->clear();
        Question question;
        question.show(); // By itself: typing opens no windows.
        activate(question);
        for (const int key : {Qt::Key_Space, Qt::Key_Return, Qt::Key_Y, Qt::Key_Escape}) press(key);
        question.name->setFocus();
        press(Qt::Key_N);
        QInputMethodEvent composed;
        composed.setCommitString(QString::fromUtf8("é"));
        QCoreApplication::sendEvent(question.name, &composed);
        EXPECT_TRUE(question.isVisible());
        EXPECT_EQ(question.clicks, 0);
        EXPECT_EQ(question.name->text(), QString());
        // It goes on where the user was typing.
        EXPECT_EQ(text->toPlainText(), control == text ? QString::fromUtf8(" \nyné") : QString());

        // A click shows that the user has noticed it.
        QTest::mouseClick(question.windowHandle(), Qt::LeftButton, {}, QPoint(1, 1));
        question.yes->setFocus();
        press(Qt::Key_Space);
        EXPECT_EQ(question.clicks, 1);
    }

    // Esc while typing was a slip. Any other key has asked for the window that it opens.
    for (const auto& [key, clicks] : {std::pair(Qt::Key_Escape, 0), std::pair(Qt::Key_F2, 1)}) {
        Question question;
        QShortcut opener(QKeySequence(key), &window);
        QObject::connect(&opener, &QShortcut::activated, &question, &QWidget::show);
        activate(window);
        text->setFocus();
        press(Qt::Key_A);
        QCoreApplication::processEvents();
        press(key);
        ASSERT_TRUE(question.isVisible());
        activate(question);
        question.yes->setFocus();
        press(Qt::Key_Space);
        EXPECT_EQ(question.clicks, clicks) << key;
        // The old window takes text at once.
        question.name->setFocus();
        press(Qt::Key_B);
        question.close();
        activate(window);
        text->clear();
        press(Qt::Key_C);
        EXPECT_EQ(text->toPlainText(), u"c");
    }

    // So has a menu's letter, even if the window takes a moment to appear.
    QMenu menu;
    menu.addAction(QStringLiteral("&Delete"));
    menu.popup({});
    QTest::keyClick(menu.windowHandle(), Qt::Key_D);
    QCoreApplication::processEvents();
    Question question;
    question.show();
    activate(question);
    question.yes->setFocus();
    press(Qt::Key_Space);
    EXPECT_EQ(question.clicks, 1);
}

// The text would be gone, whether the user has thought for long before Esc or looks for the next key.
TEST_F(Controls, NoLetterAnswersAQuestionThatEscHasOpened) {
    TypingGuard::Install();
    QPlainTextEdit text;
    QDialog question;
    QPushButton no(QStringLiteral("&No"), &question);
    int clicks = 0;
    QObject::connect(&no, &QPushButton::clicked, [&] { ++clicks; });
    QShortcut opener(QKeySequence(Qt::Key_Escape), &text);
    QObject::connect(&opener, &QShortcut::activated, &question, &QWidget::show);
    ASSERT_TRUE(Activate(text));
    for (const Qt::Key key : {Qt::Key_A, Qt::Key_F5, Qt::Key_Escape}) // F5 ends the typing.
        QTest::keyClick(text.windowHandle(), key);
    ASSERT_TRUE(Activate(question));
    const auto type = [&](std::initializer_list<Qt::Key> keys) {
        ASSERT_TRUE(QTest::qWaitFor([&] { return !TypingGuard::IsTypingElsewhere(question.windowHandle()); },
                                    10'000));
        for (const Qt::Key key : keys) QTest::keyClick(question.windowHandle(), key);
    };
    type({Qt::Key_Backspace, Qt::Key_Space});
    EXPECT_EQ(clicks, 0);
    // Tab may have been part of the text. Only a space that follows it at once presses the button.
    type({Qt::Key_Tab, Qt::Key_A});
    type({Qt::Key_Space});
    EXPECT_EQ(clicks, 0);
    type({Qt::Key_Tab, Qt::Key_Space});
    EXPECT_EQ(clicks, 1);
}

// Ctrl+Enter after a text that was meant for the next answer would send the message that has come back.
TEST_F(Controls, AWindowThatHasComeBackTakesNoCommandThatFollowsAText) {
    TypingGuard::Install();
    QLineEdit answer;
    QWidget refused;
    int sent = 0;
    QShortcut send(QKeySequence(Qt::CTRL | Qt::Key_Return), &refused);
    QObject::connect(&send, &QShortcut::activated, [&] { ++sent; });
    ASSERT_TRUE(Activate(answer));
    QTest::keyClick(answer.windowHandle(), Qt::Key_A);
    ASSERT_TRUE(Activate(refused));
    TypingGuard::KeepKeysFrom(*refused.windowHandle());
    ASSERT_TRUE(QTest::qWaitFor([&] { return !TypingGuard::IsTypingElsewhere(refused.windowHandle()); }));
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_B}) QTest::keyClick(refused.windowHandle(), key);
    QTest::keyClick(refused.windowHandle(), Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(sent, 0);
}

// Otherwise a password that it asks for would go into the text.
TEST_F(Controls, ANewWindowTakesTextAfterAPauseEvenIfAllKeysHaveTheSameTime) {
    TypingGuard::Install();
    struct Clock : QObject {
        bool eventFilter(QObject*, QEvent* event) override {
            if (event->isInputEvent()) static_cast<QInputEvent*>(event)->setTimestamp(1000);
            return false;
        }
    } clock;
    qApp->installEventFilter(&clock);
    QLineEdit text, question;
    ASSERT_TRUE(Activate(text));
    QTest::keyClick(text.windowHandle(), Qt::Key_A);
    ASSERT_TRUE(Activate(question));
    QTest::keyClick(question.windowHandle(), Qt::Key_B);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !TypingGuard::IsTypingElsewhere(question.windowHandle()); }));
    QTest::keyClick(question.windowHandle(), Qt::Key_C);
    EXPECT_EQ(text.text(), u"ab");
    EXPECT_EQ(question.text(), u"c");
}

// An input method may go on with the word in the new window.
TEST_F(Controls, NoPasswordFollowsTheWordThatIsBeingComposed) {
    TypingGuard::Install();
    QLineEdit text;
    QDialog question;
    QLineEdit password(&question);
    password.setEchoMode(QLineEdit::Password);
    const auto compose = [](QLineEdit& field, const char* composed, const char* committed) {
        QInputMethodEvent event(QString::fromLatin1(composed), {});
        event.setCommitString(QString::fromLatin1(committed));
        QCoreApplication::sendEvent(&field, &event);
    };
    ASSERT_TRUE(Activate(text));
    compose(text, "n", "");
    ASSERT_TRUE(Activate(question));
    compose(password, "ni", "");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !TypingGuard::IsTypingElsewhere(question.windowHandle()); }));
    compose(password, "nis", "");
    compose(password, "", "nise");
    EXPECT_EQ(text.text(), u"ni");
    EXPECT_EQ(password.text(), u"");
    compose(password, "", "secret");
    EXPECT_EQ(password.text(), u"secret");
}

// Otherwise a double click on "Send" would delete a message in the window below.
TEST_F(Controls, TheSecondClickReachesNoOtherWindow) {
    TypingGuard::Install();
    QWidget below;
    QPushButton above, button(&below);
    button.resize(200, 200);
    int clicks = 0;
    QObject::connect(&button, &QPushButton::clicked, [&] { ++clicks; });
    QObject::connect(&above, &QPushButton::clicked, &above, &QWidget::hide);
    for (QWidget* each : std::initializer_list<QWidget*>{&below, &above}) {
        each->setGeometry(100, 100, 200, 200);
        each->show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(each));
    }
    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(10'000); // The test's clicks are half a second apart.
    QTest::mouseClick(above.windowHandle(), Qt::LeftButton);
    EXPECT_TRUE(above.isHidden());
    for (const int slip : {0, 8}) // The hand may tremble.
        QTest::mouseClick(below.windowHandle(), Qt::LeftButton, {},
                          below.rect().center() + QPoint(slip, slip));
    EXPECT_EQ(clicks, 0);
    QApplication::setDoubleClickInterval(0);
    QTest::mouseClick(below.windowHandle(), Qt::LeftButton);
    EXPECT_EQ(clicks, 1);

    // A list of suggestions and a calendar close at the first click, too. But a calendar may have covered the
    // button that is meant next.
    for (const bool isCalendar : {false, true}) {
        above.setWindowFlags(isCalendar ? Qt::Popup : Qt::ToolTip | Qt::WindowDoesNotAcceptFocus);
        above.show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&above));
        QApplication::setDoubleClickInterval(isCalendar ? 0 : 10'000);
        for (QWidget* each : std::initializer_list<QWidget*>{&above, &below})
            QTest::mouseClick(each->windowHandle(), Qt::LeftButton);
        EXPECT_TRUE(above.isHidden());
        EXPECT_EQ(clicks, isCalendar ? 2 : 1);
    }

    // After a menu, the user may click slowly. Under X11, the first menu gets the clicks in its submenus. But
    // the button beside the entry, which has opened the menu, may be meant next.
    QMenu menu;
    QMenu* submenu = menu.addMenu(QStringLiteral("Header lines"));
    submenu->addAction(QStringLiteral("From"));
    menu.popup(below.mapToGlobal(QPoint(0, 50)));
    menu.setActiveAction(submenu->menuAction());
    ASSERT_TRUE(QTest::qWaitForWindowExposed(submenu));
    const QPoint entry = submenu->mapToGlobal(submenu->rect().center());
    QTest::mouseClick(menu.windowHandle(), Qt::LeftButton, {}, menu.mapFromGlobal(entry));
    EXPECT_TRUE(menu.isHidden());
    for (const int distance : {0, 15})
        QTest::mouseClick(below.windowHandle(), Qt::LeftButton, {},
                          below.mapFromGlobal(entry) + QPoint(0, distance));
    EXPECT_EQ(clicks, 3);

    // Saving may take long, and the user clicks again as the window closes, or a little later.
    above.setWindowFlags(Qt::Window);
    above.disconnect();
    above.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&above));
    QTest::mouseClick(above.windowHandle(), Qt::LeftButton);
    QTest::lastMouseTimestamp += 60'000;
    above.setEnabled(false);
    above.hide();
    QApplication::setDoubleClickInterval(0);
    QTest::mouseClick(below.windowHandle(), Qt::LeftButton);
    EXPECT_EQ(clicks, 3);
    QApplication::setDoubleClickInterval(interval);
}

// Otherwise, the answer that follows would go to the sender of the last message again.
TEST_F(Controls, AfterAnEditorHasClosedAClickOnTheNextMessageIsMeant) {
    TypingGuard::Install();
    QPushButton editor;
    QListWidget list; // It has no button where the mouse is.
    QWidget otherEditor;
    QPushButton send(&otherEditor);
    send.resize(200, 200);
    int clicks = 0;
    QObject::connect(&list, &QListWidget::itemPressed, [&] { ++clicks; });
    QObject::connect(&send, &QPushButton::clicked, [&] { ++clicks; });
    list.addItem(QString(40, u'x'));
    for (QWidget* each : std::initializer_list<QWidget*>{&list, &otherEditor, &editor}) {
        each->setGeometry(100, 100, 200, 200);
        each->show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(each));
    }
    const auto click = [](const QWidget& window, int x) {
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, QPoint(x, 10));
    };
    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(10'000); // The test's clicks are half a second apart.
    click(editor, 25);
    click(list, 40);
    EXPECT_EQ(clicks, 1);
    click(editor, 40);
    QTest::keyClick(editor.windowHandle(), Qt::Key_A);
    click(otherEditor, 40);
    EXPECT_EQ(clicks, 2);
    // The mouse may already be there, and the user clicks less than a second later.
    click(editor, 70);
    QTest::lastMouseTimestamp += 60'000;
    QApplication::setDoubleClickInterval(0);
    editor.setEnabled(false);
    editor.hide();
    click(otherEditor, 70);
    EXPECT_EQ(clicks, 2);
    click(list, 70);
    EXPECT_EQ(clicks, 3);
    QApplication::setDoubleClickInterval(interval);
}

// Otherwise a message would be sent without its last word.
TEST_F(Controls, EveryCommandFindsTheWordThatAnInputMethodIsComposing) {
    TypingGuard::Install();
    struct Window : QWidget {
        void closeEvent(QCloseEvent*) override { run(); }
        std::function<void()> run;
    } window;
    auto* layout = new QVBoxLayout(&window);
    auto* line = new QLineEdit;
    auto* text = new QPlainTextEdit;
    auto* button = new QPushButton;
    for (QWidget* each : std::initializer_list<QWidget*>{line, text, button}) layout->addWidget(each);
    button->setFocusPolicy(Qt::NoFocus);
    QString seen;
    window.run = [&] { seen = line->text() + text->toPlainText(); };
    QObject::connect(button, &QPushButton::clicked, window.run);
    QShortcut shortcut(QKeySequence(Qt::CTRL | Qt::Key_Return), &window);
    QObject::connect(&shortcut, &QShortcut::activated, window.run);

    const auto click = [&] {
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, button->geometry().center());
    };
    const std::function<void()> commands[] = {
        click,
        [&] { // GNOME takes the word away just before.
            QInputMethodEvent cleared;
            QCoreApplication::sendEvent(QApplication::focusWidget(), &cleared);
            click();
        },
        [&] { QTest::keyClick(window.windowHandle(), Qt::Key_Return, Qt::ControlModifier); },
        [&] { window.close(); }};
    for (QWidget* field : std::initializer_list<QWidget*>{line, text})
        for (const auto& command : commands) {
            ASSERT_TRUE(Activate(window));
            line->clear();
            text->clear();
            field->setFocus();
            QInputMethodEvent composing(QString::fromUtf8("語"), {});
            QCoreApplication::sendEvent(field, &composing);
            QWidget progress(nullptr, Qt::ToolTip);
            progress.show();
            progress.close(); // by itself, in the middle of the word
            EXPECT_EQ((line->text() + text->toPlainText()).toStdString(), "");
            command();
            EXPECT_EQ(seen.toStdString(), "語") << field->metaObject()->className();
            seen.clear();
            QInputMethodEvent repeated; // as some input methods send when they are reset
            repeated.setCommitString(QString::fromUtf8("語"));
            QCoreApplication::sendEvent(field, &repeated);
            EXPECT_EQ((line->text() + text->toPlainText()).toStdString(), "語");
        }
}

TEST_F(Controls, AClickAddsNoAccentOfADeadKey) {
    TypingGuard::Install();
    QLineEdit line;
    ASSERT_TRUE(Activate(line));
    for (const char* committed : {"ž", ""}) { // as GNOME sends them
        QInputMethodEvent event(QString::fromUtf8(*committed ? "ˇ" : ""), {});
        event.setCommitString(QString::fromUtf8(committed));
        QCoreApplication::sendEvent(&line, &event);
    }
    QTest::mouseClick(line.windowHandle(), Qt::LeftButton);
    EXPECT_EQ(line.text().toStdString(), "ž");
}

TEST_F(Controls, ALetterAnswersAQuestionThatTheTitleBarHasOpened) {
    TypingGuard::Install();
    QPlainTextEdit text;
    QDialog question;
    QPushButton no(QStringLiteral("&No"), &question);
    int clicks = 0;
    QObject::connect(&no, &QPushButton::clicked, [&] { ++clicks; });
    ASSERT_TRUE(Activate(text));
    QTest::keyClick(text.windowHandle(), Qt::Key_A);
    QCloseEvent closing;
    QSpontaneKeyEvent::setSpontaneous(&closing);
    qApp->notify(text.windowHandle(), &closing);
    ASSERT_TRUE(Activate(question));
    QTest::keyClick(question.windowHandle(), Qt::Key_Space);
    EXPECT_EQ(clicks, 1);
}

TEST_F(Controls, AWindowThatStaysOnTopMakesWayForADialog) {
    WindowInput::Install();
    QWidget window(nullptr, Qt::WindowStaysOnTopHint);
    window.show();
    const auto isOnTop = [&] { return window.windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint); };
    {
        QDialog dialog;
        dialog.setModal(true);
        dialog.show();
        EXPECT_FALSE(isOnTop());
    }
    EXPECT_TRUE(isOnTop());
}

// Under Wayland, Qt crashes if another window then asks for the focus.
TEST_F(Controls, AClosedWindowThatGetsTheFocusHasASurface) {
    WindowInput::Install();
    QWindow closed;
    closed.show();
    closed.requestActivate();
    closed.destroy();
    QCoreApplication::processEvents();
    ASSERT_EQ(QGuiApplication::focusWindow(), &closed);
    EXPECT_TRUE(closed.handle());
    EXPECT_FALSE(closed.isVisible());
}

// Under Wayland, Qt may miss the focus after a dialog that closes at once.
TEST_F(Controls, ShortcutsWorkInAWindowThatGetsKeysWithoutAFocus) {
    WindowInput::Install();
    QWidget window;
    int count = 0;
    QShortcut save(QKeySequence(Qt::CTRL | Qt::Key_S), &window);
    QObject::connect(&save, &QShortcut::activated, [&] { ++count; });
    window.show();
    {
        QWidget other;
        ASSERT_TRUE(Activate(other));
    }
    ASSERT_FALSE(QGuiApplication::focusWindow());
    QTest::keyClick(window.windowHandle(), Qt::Key_A);
    QTest::keyClick(window.windowHandle(), Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(count, 1);
}

TEST_F(Controls, AMovedBarIsThereAfterARestart) {
    {
        const auto window = Show();
        auto* bar = window->findChild<QToolBar*>(QStringLiteral("MailerForm_Main"));
        ASSERT_TRUE(QTest::qWaitForWindowExposed(window.get()));
        window->addToolBar(Qt::LeftToolBarArea, bar);
        window->findChild<QToolBar*>(QStringLiteral("MailerForm_Tools"))->show();
        window->close(); // It records the places of its bars.
    }
    TPropertyManager later;
    ASSERT_TRUE(later.CompileBuiltIn("kvmain.def", ReadBuiltInSource));
    ASSERT_TRUE(later.CompileUser(WriteUserChanges(manager_)));
    TGUIController controller(later);
    MenuWindow window(later, controller);
    window.show();
    auto* bar = window.findChild<QToolBar*>(QStringLiteral("MailerForm_Main"));
    EXPECT_EQ(window.toolBarArea(bar), Qt::LeftToolBarArea);
    EXPECT_TRUE(window.findChild<QToolBar*>(QStringLiteral("MailerForm_Tools"))->isVisible());
    EXPECT_TRUE(window.findChild<QToolBar*>(QStringLiteral("MailerForm_Go"))->isHidden());
}

TEST_F(Controls, AButtonMovedInTheCustomisationWindowMovesOnTheBar) {
    const auto window = Show();
    const auto buttons = [&] {
        QStringList names;
        for (const QAction* action : window->findChild<QToolBar*>(QStringLiteral("MailerForm_Go"))->actions())
            names += action->isSeparator() ? QStringLiteral("-") : action->objectName();
        return names.first(4);
    };
    ASSERT_EQ(buttons(), QStringList({"GoBack", "GoForward", "-", "GoPreviousUnread"}));
    {
        CustomizeWindow customize(*controller_, window.get(), "MailerForm_Go"_id);
        auto* layout = customize.findChild<QTreeWidget*>(QStringLiteral("xtvLayout"));
        layout->setCurrentItem(layout->topLevelItem(0));
        for (int i = 0; i < 2; ++i) customize.findChild<QToolButton*>(QStringLiteral("btMoveDown"))->click();
        customize.accept();
    }
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); // of the old bars
    EXPECT_EQ(buttons(), QStringList({"GoForward", "-", "GoBack", "GoPreviousUnread"}));
    EXPECT_EQ(manager_.User().edits.size(), 1u);
}

TEST_F(Controls, EveryGlyphOfTheDefinitionsIsInTheIconTheme) {
    const auto check = [&](const TGuiTag& tag) {
        if (tag.image <= TGuiTag::kNoImage) return;
        EXPECT_FALSE(Glyph(tag.image, manager_.Names()).isNull()) << manager_.Names().NameOf(tag.image);
    };
    const std::function<void(const std::vector<LayoutNode>&)> checkNodes = [&](const auto& nodes) {
        for (const LayoutNode& node : nodes) {
            check(node.attributes.tag);
            checkNodes(node.children);
        }
    };
    for (const NameId id : BuiltInLayouts()) checkNodes(manager_.GetLayout(id)->nodes);
    for (const NameId id : {"MailerForm"_id, "MsgCtl"_id, "ViewFrame"_id}) {
        for (const PropertyDefinition& property : manager_.FindCollection(id)->properties) {
            check(property.tag);
            for (const auto& entry : property.list.entries) check(entry.attributes.tag);
        }
        for (const auto& [name, item] : manager_.FindCollection(id)->items) check(item.attributes.tag);
    }
}

TEST_F(Controls, EveryShortcutOfTheDefinitionsIsAKey) {
    const std::function<void(const std::vector<LayoutNode>&)> checkNodes = [&](const auto& nodes) {
        for (const LayoutNode& node : nodes) {
            checkNodes(node.children);
            const auto item = node.IsMark() ? std::nullopt : manager_.Bind(node);
            if (!item) continue;
            for (const std::string& shortcut : item->attributes.shortcuts) {
                EXPECT_FALSE(KeyOf(shortcut).isEmpty()) << shortcut;
                EXPECT_EQ(KeyOf(ShortcutOf(KeyOf(shortcut))), KeyOf(shortcut)) << shortcut;
            }
        }
    };
    for (const NameId id : BuiltInLayouts()) checkNodes(manager_.GetLayout(id)->nodes);
    EXPECT_EQ(KeyOf("Ctrl+Num +"),
              QKeySequence(QKeyCombination(Qt::ControlModifier | Qt::KeypadModifier, Qt::Key_Plus)));
    EXPECT_EQ(ShortcutOf(QKeySequence(Qt::ALT | Qt::SHIFT | Qt::Key_Return)), "Shift+Alt+Enter");
}

TEST_F(Controls, LookRightInLightAndDark) {
    for (const char* theme : {"Light", "Dark"}) {
        ApplyTheme(theme);
        const auto window = Show();
        const QString suffix = u'-' + QString::fromLatin1(theme);
        SavePicture(*window, QStringLiteral("menus") + suffix);
        for (const char* name :
             {"MenuFile", "MenuEdit", "MenuView", "MenuGo", "MenuMessage", "MenuFolder", "MenuAccount",
              "MenuTools", "MenuOptions", "MenuHelp", "MarkMenu", "MailerForm_ListPopupPopup"}) {
            auto* menu = window->findChild<QMenu*>(QString::fromLatin1(name));
            ASSERT_TRUE(menu) << name;
            menu->popup({0, 0});
            EXPECT_LT(menu->height(), 768) << name;
            SavePicture(*menu, QString::fromLatin1(name) + suffix);
            menu->close();
        }
        CustomizeWindow customize(*controller_, window.get(), "MailerForm_Main"_id);
        customize.show();
        SavePicture(customize, QStringLiteral("customize") + suffix);
    }
    ApplyTheme("Default");
}

}
}
