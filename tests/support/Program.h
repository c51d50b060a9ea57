#pragma once

// For tests of windows: the whole program, worked like a person works it.

#include <gtest/gtest.h>
#include <unistd.h>

#include <QAction>
#include <QApplication>
#include <QMenu>
#include <QPointer>
#include <QTest>
#include <QToolBar>
#include <QWindow>
#include <string>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {

// The built program, for tests that start it. It is found from the running test: a path given to the compiler
// would keep ccache from finding the tests' objects again in other clones.
inline QString ProgramPath() { return QCoreApplication::applicationDirPath() + "/../velora"; }

// Like QTest::keyClick, but the key may close the window, and may have been pressed just before.
inline void ClickKey(const QWidget& widget, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
    const QPointer window(widget.windowHandle());
    QTest::keyRelease(window, Qt::Key_Shift); // Otherwise, it would count as held down.
    QTest::keyPress(window, key, modifiers);
    if (window) QTest::keyRelease(window, key); // one event, in which the window may vanish as well
}

// Like WaitUntil, but the windows keep working meanwhile.
template <class Condition>
::testing::AssertionResult Soon(Condition condition) {
    return WaitUntil([&] {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return condition();
    });
}

// Chooses a message in the main list, which learns of a new one a moment after it is stored. Don't repeat
// this until the message is on display: each time, it is loaded anew.
[[nodiscard]] inline ::testing::AssertionResult FocusMessage(Services& services, MessageId message) {
    return Soon([&] {
        services.interfaces.Find<MessageNavigator>()->ShowMessage(message);
        return services.selection.FocusedMessage() == message;
    });
}

// Returns the visible window with this object name, or null.
template <class Window = QWidget>
Window* FindWindow(const char* name) {
    for (QWidget* widget : QApplication::topLevelWidgets())
        if (widget->objectName() == QLatin1String(name) && widget->isVisible())
            return static_cast<Window*>(widget);
    return nullptr;
}

// One run. Its data lie in the test's folder, so that the next run there is a restart. Without a password it
// is asked for in a window.
class Program {
public:
    static constexpr std::string_view kPassword = "correct horse";

    explicit Program(const TestFolder& home, std::string_view password = kPassword)
        : Program(home.Path(), password) {}
    explicit Program(const std::filesystem::path& home, std::string_view password = kPassword) {
        qputenv("XDG_DATA_HOME", (home / "data").c_str());
        qputenv("XDG_CONFIG_HOME", (home / "config").c_str());
        qputenv("XDG_STATE_HOME", (home / "state").c_str());
        if (password.empty()) count_ = 1;
        // An earlier run may have ended the application, and no window would stay open any more.
        QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
        QCoreApplication::exec();
        int ends[2];
        if (::pipe(ends) != 0) throw std::runtime_error("no pipe");
        const std::string line = std::string(password) + "\n";
        if (::write(ends[1], line.data(), line.size()) < 0) throw std::runtime_error("no password");
        ::close(ends[1]);
        parameter_ = "/PASSWORD_FD:" + std::to_string(ends[0]);
        parameters_[1] = parameter_.data();
        application_.emplace(count_, parameters_);
        started_ = application_->Start();
    }

    const Status& Started() const { return started_; }
    Application& Run() { return *application_; }
    TMailerForm& Window() { return application_->Window(); }

    // A control, menu or toolbar by its component name.
    template <class Control>
    Control& Find(const char* name) {
        auto* found = Window().findChild<Control*>(QString::fromLatin1(name));
        if (!found) throw std::runtime_error(std::string("nothing is called ") + name);
        return *found;
    }

    // Presses a button of the main toolbar.
    void Press(const char* command, Qt::KeyboardModifiers keys = {}) {
        auto& bar = Find<QToolBar>("MailerForm_Main");
        for (QAction* action : bar.actions()) {
            const QObject* named = action->menu() ? static_cast<QObject*>(action->menu()) : action;
            if (named->objectName() != QLatin1String(command) || !action->isVisible()) continue;
            EXPECT_TRUE(Soon([&] { return action->isEnabled(); })) << command;
            return QTest::mouseClick(bar.widgetForAction(action), Qt::LeftButton, keys, {8, 8});
        }
        ADD_FAILURE() << "the toolbar has no button " << command;
    }

    // Opens a menu and chooses an entry with the keyboard, by its name or by what it says.
    void Choose(const char* menuName, const char* entry) {
        auto& menu = Find<QMenu>(menuName);
        menu.popup({0, 0});
        for (QAction* action : menu.actions()) {
            const QString text = action->text().section(u'\t', 0, 0).remove(u'&');
            if (!action->isVisible() ||
                (action->objectName() != QLatin1String(entry) && text != QLatin1String(entry)))
                continue;
            menu.setActiveAction(action);
            QTest::keyClick(&menu, Qt::Key_Return);
            return;
        }
        menu.close();
        ADD_FAILURE() << menuName << " has no entry " << entry;
    }

private:
    std::string parameter_;
    char name_[7] = "velora";
    char* parameters_[3] = {name_, nullptr, nullptr};
    int count_ = 2;
    std::optional<Application> application_;
    Status started_;
};

}
