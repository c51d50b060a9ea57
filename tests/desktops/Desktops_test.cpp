// What depends on the window manager. scripts/desktops.sh runs these tests on each desktop that is installed.

#include <QAction>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QMenu>
#include <QPushButton>
#include <QSystemTrayIcon>
#include <atomic>
#include <chrono>

#include "app/desktop/TrayFeature.h"
#include "editor/EditorFeature.h"
#include "editor/MsgEditor.h"
#include "msglist/ticker/MessageTicker.h"
#include "msglist/ticker/TickerFilter.h"
#include "support/MailFixture.h"
#include "support/Modal.h"
#include "ui/base/Colors.h"
#include "ui/base/Desktop.h"

namespace mailer {
namespace {

class Desktop : public MailFixture {
protected:
    void SetUp() override {
        if (QGuiApplication::platformName() == u"offscreen") GTEST_SKIP() << "no window manager";
        MailFixture::SetUp();
        ASSERT_TRUE(Comes(program_.Window()));
    }
    // Waits until the user could type into the window.
    static ::testing::AssertionResult Comes(QWidget& window) {
        const ::testing::AssertionResult comes =
            Soon([&] { return window.isVisible() && !window.isMinimized() && window.isActiveWindow(); });
        const QWidget* active = QApplication::activeWindow();
        return comes ? comes
                     : ::testing::AssertionFailure()
                           << "visible " << window.isVisible() << ", minimised " << window.isMinimized()
                           << ", active is " << (active ? active->objectName().toStdString() : "none");
    }
};

// Counts how often a window disappears.
class HideCounter final : public QObject {
public:
    explicit HideCounter(QWidget& window) { window.installEventFilter(this); }
    int count = 0;

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        count += event->type() == QEvent::Hide && !event->spontaneous(); // not by the window manager
        return false;
    }
};

TEST_F(Desktop, TheWindowComesBackFromTheTrayAndStays) {
    if (!QSystemTrayIcon::isSystemTrayAvailable()) GTEST_SKIP() << "this desktop has no tray";
    QWidget& window = program_.Window();
    services_->settings.Set<"MiniTray">(true);
    services_->settings.Set<"AlwaysInTray">(true);
    services_->settings.Set<"MinimizeOnClose">(true);
    const HideCounter hidden(window);
    const std::function<void()> ways[] = {
        [&] { services_->window.Commands().FindProperty("AppMinimise"_id)->Fire(); }, [&] { window.close(); },
        [&] { Get<TrayFeature>().ToggleWindow(); },
        [&] { window.showMinimized(); }, // as the button in the title bar does
    };
    int expected = 0;
    for (int round = 0; round < 3; ++round)
        for (const auto& putAway : ways) {
            if (&putAway == std::end(ways) - 1 && !WindowsMayChoosePlace()) continue; // Nothing reports it.
            putAway();
            ASSERT_TRUE(Soon([&] { return window.isHidden(); }))
                << round << "." << &putAway - ways << ": hidden " << window.isHidden() << ", minimised "
                << window.isMinimized();
            // A window that returns before it has lost the focus may not get it again. Openbox does not
            // always report the loss.
            (void)QTest::qWaitFor([] { return !QGuiApplication::focusWindow(); }, 1000);
            services_->window.Activate();
            ASSERT_TRUE(Comes(window)) << round << "." << &putAway - ways;
            EXPECT_EQ(hidden.count, ++expected) << round << "." << &putAway - ways;
        }
}

// Replaces the service that reports the desktop's look.
class Portal final : public QDBusVirtualObject {
public:
    unsigned colorScheme = 0;

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& question, const QDBusConnection& bus) override {
        const QDBusVariant answer(QVariant::fromValue(QDBusVariant(colorScheme)));
        return bus.send(question.createReply(QVariant::fromValue(answer)));
    }
};

TEST_F(Desktop, ItsDarkStyleIsFollowed) {
    const QString path = "/org/freedesktop/portal/desktop";
    QDBusConnection bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "portal");
    if (!bus.registerService("org.freedesktop.portal.Desktop")) GTEST_SKIP() << "the real service runs";
    Portal portal;
    EXPECT_TRUE(bus.registerVirtualObject(path, &portal));
    for (const bool isDark : {true, false}) {
        portal.colorScheme = isDark;
        QDBusMessage change =
            QDBusMessage::createSignal(path, "org.freedesktop.portal.Settings", "SettingChanged");
        change << "org.freedesktop.appearance" << "color-scheme"
               << QVariant::fromValue(QDBusVariant(unsigned(isDark)));
        EXPECT_TRUE(bus.send(change));
        EXPECT_TRUE(Soon([&] { return IsDark(QApplication::palette()) == isDark; })) << isDark;
    }
    QDBusConnection::disconnectFromBus("portal");
}

TEST_F(Desktop, TheNotepadIsActiveAgainAfterItsDialogs) {
    services_->window.ListCommands().FindProperty("SmartPad"_id)->Fire();
    QWidget* notepad = nullptr;
    ASSERT_TRUE(Soon([&] { return notepad = FindWindow("SmartJox"); }));
    ASSERT_TRUE(Comes(*notepad));
    for (int round = 0; round < 3; ++round) {
        // A dialog whose result needs another question.
        for (int nested = 0; nested < 2; ++nested) {
            WhenOpen([](QWidget& dialog) {
                QTimer::singleShot(0, &dialog, [&dialog] {
                    EXPECT_TRUE(Comes(dialog));
                    dialog.close();
                });
            });
            ShowMessage(notepad, "Done");
        }
        ASSERT_TRUE(Comes(*notepad)) << round;
    }
    // The main window must not keep the focus either: there, Del deletes mail.
    for (const char* command : {"Replace", "ActionMenuNavigator"}) {
        notepad->findChild<QAction*>(command)->trigger();
        QWidget* dialog = nullptr;
        ASSERT_TRUE(Soon([&] {
            dialog = QApplication::activeWindow();
            return dialog && dialog != notepad && dialog->window()->parentWidget();
        })) << command;
        QTest::keyClick(dialog->windowHandle(), Qt::Key_Escape);
        (void)QTest::qWaitFor([&] { return program_.Window().isActiveWindow(); }, 500);
        EXPECT_TRUE(Comes(*notepad)) << command;
    }
    notepad->close();
}

TEST_F(Desktop, AnEditorThatOpensLateLeavesTheFocusToTheOneInUse) {
    if (!WindowsMayChoosePlace()) GTEST_SKIP() << "only the user can leave the progress window";
    std::atomic<bool> answers = false;
    Get<editor::EditorHooks>().decrypt = [&](const TRFCMessage&, std::stop_token) {
        const auto late = std::chrono::steady_clock::now() + std::chrono::seconds(4);
        EXPECT_TRUE(WaitUntil([&] { return answers && std::chrono::steady_clock::now() > late; }));
        return Result<std::shared_ptr<const ByteFile>>(Error(ErrorKind::NotFound, {}));
    };
    const MessageId letter = Store("From: eve@x.org\r\nSubject: Slow\r\n\r\n");
    Get<MessageEditors>().Respond(MessageEditors::Response::ForwardAsAttachment, {letter}, {});
    QWidget* progress = nullptr;
    ASSERT_TRUE(Soon([&] { return progress = FindWindow("TProgressForm"); }));
    ASSERT_TRUE(Comes(*progress));
    Get<MessageEditors>().Compose({.account = account_->Number()});
    const auto& editors = Get<editor::EditorFeature>().OpenEditorList();
    ASSERT_EQ(editors.size(), 1u);
    QWidget& used = *editors.front().window;
    ASSERT_TRUE(Comes(used));
    answers = true;
    ASSERT_TRUE(Soon([&] { return editors.size() == 2; }));
    // Some window managers give each new window the focus for a moment.
    (void)QTest::qWaitFor([&] { return !used.isActiveWindow(); }, 500);
    EXPECT_TRUE(Comes(used));
}

TEST_F(Desktop, OnlyASecondClickAtTheSamePlaceReachesNoOtherWindow) {
    QPushButton dialog, below;
    int clicks = 0;
    QObject::connect(&below, &QPushButton::clicked, [&] { ++clicks; });
    for (QWidget* each : {&below, &dialog}) {
        each->setGeometry(100, 100, 300, 200);
        each->show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(each));
    }
    const int interval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(10'000); // The test's clicks are half a second apart.
    for (const QPoint moved : {QPoint(), QPoint(100, 50)}) {
        const QPoint place = dialog.mapToGlobal(QPoint(50, 50)), start = below.mapFromGlobal(place);
        QTest::mouseClick(dialog.windowHandle(), Qt::LeftButton, {}, QPoint(50, 50));
        QEnterEvent enter(start, start, place);
        QCoreApplication::sendEvent(below.windowHandle(), &enter);
        QTest::mouseClick(below.windowHandle(), Qt::LeftButton, {}, start + moved);
        EXPECT_EQ(clicks, moved.isNull() ? 0 : 1);
    }
    QApplication::setDoubleClickInterval(interval);
}

// Global menus run commands without a click or key in the window.
TEST_F(Desktop, ShiftFromAnEarlierClickDeletesNothingForGood) {
    ASSERT_TRUE(Select(Store("From: eve@x.org\r\nSubject: Dear\r\n\r\n")));
    QTest::mouseClick(program_.Window().windowHandle(), Qt::LeftButton, Qt::ShiftModifier, QPoint(1, 1));
    ASSERT_TRUE(QGuiApplication::keyboardModifiers() & Qt::ShiftModifier);
    List().Commands().FindProperty("MessageDelete"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return inbox_->GetCounts().total == 0; }));
    const TMailFolder* trash = inbox_->Tree().Trash();
    EXPECT_TRUE(trash && Soon([&] { return trash->GetCounts().total == 1; }));
}

TEST_F(Desktop, TheTickerLeavesTheKeyboardAloneAndHidesNothing) {
    services_->window.Commands().SetInt("TickerMode"_id, static_cast<int>(msglist::TickerMode::Always));
    const QWidget* ticker = nullptr;
    ASSERT_TRUE(Soon([&] {
        for (const QWidget* widget : QApplication::allWidgets())
            if (widget->objectName() == u"MessageTicker" && widget->isVisible()) ticker = widget;
        return ticker != nullptr;
    }));
    EXPECT_TRUE(Comes(program_.Window()));
    if (!ticker->isWindow()) return;
    QWidget& window = program_.Window();
    const QWidget& panes = *program_.Window().centralWidget();
    const auto hidesNothing = [&] {
        return !ticker->geometry().intersects({panes.mapToGlobal(QPoint()), panes.size()});
    };
    EXPECT_TRUE(Soon(hidesNothing));
    // Without space in the toolbars, too.
    constexpr QSize kNarrow(600, 500);
    window.showNormal();
    const QRect area = window.screen()->availableGeometry();
    window.setGeometry(QRect(area.bottomRight() - QPoint(kNarrow.width(), kNarrow.height()), kNarrow));
    EXPECT_TRUE(Soon([&] { return window.width() < area.width() / 2 && hidesNothing(); }));
}

TEST_F(Desktop, TheTickerAppearsBehindAnEditor) {
    if (!WindowsMayChoosePlace()) GTEST_SKIP() << "the ticker is a part of the main window";
    services_->window.Commands().SetInt("TickerMode"_id, static_cast<int>(msglist::TickerMode::Automatic));
    const auto getMail = [this] {
        const MessageId news = Store("From: eve@x.org\r\nSubject: News\r\n\r\n");
        EXPECT_TRUE(Soon([] { return FindWindow("MessageTicker") != nullptr; }));
        return news;
    };
    MessageId news = getMail();
    const QWidget& ticker = *FindWindow("MessageTicker");
    Get<MessageEditors>().Compose({.account = account_->Number()});
    QWidget& editor = *Get<editor::EditorFeature>().OpenEditorList().back().window;
    editor.setGeometry(editor.screen()->availableGeometry());
    const auto isBehind = [&] {
        return QGuiApplication::topLevelAt(ticker.geometry().center()) == editor.windowHandle();
    };
    ASSERT_TRUE(Comes(editor));
    // Metacity and Xfwm4 keep the ticker in front. Xfwm4 puts it back there after a moment.
    if (!QTest::qWaitFor(isBehind, 3000) || QTest::qWaitFor([&] { return !isBehind(); }, 1000))
        GTEST_SKIP() << "this window manager keeps the ticker in front";

    QMenu menu(&editor);
    menu.addAction("Send");
    for (const std::string_view when : {"while one writes", "over a menu", "without staying on top"}) {
        ASSERT_TRUE(inbox_->Handle()->OpenBase()->DeleteMessages({{news.number}}, true));
        ASSERT_TRUE(Soon([&] { return !ticker.isVisible(); })) << when;
        if (when == "over a menu") menu.popup(editor.mapToGlobal(QPoint()));
        if (when == "without staying on top")
            services_->settings.Set<"Ticker/TickerOptions">(msglist::TickerOption::NormalPriority);
        news = getMail();
        (void)QTest::qWaitFor([&] { return !isBehind(); }, 500); // It may be in front for a moment.
        menu.close();
        EXPECT_TRUE(Soon(isBehind)) << when;
    }
}

}
}
