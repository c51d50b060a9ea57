/*
 * Drives the master password dialog through its widgets, found by object name, and checks the
 * outcome through the key, the dialog result and the token. The three dialogs share one folder and
 * depend on their order: the first creates the key, the second opens it and the third changes its
 * password. A separate test checks that work queued for the main thread is run by the event loop.
 */
#include <gtest/gtest.h>

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

#include "app/MasterPasswordDialog.h"
#include "core/platform/Thread.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"
#include "ui/base/MainThread.h"

namespace mailer {
namespace {

TEST(MasterPasswordDialog, MakesAKeyOnceAndOpensItWithThePassword) {
    const TestFolder folder;
    const crypto::PasswordToken token(folder.Path());
    // Clears first, because keyClicks would add to what an earlier attempt left in the field.
    const auto type = [](QWidget& dialog, const char* field, const char* text) {
        auto* edit = dialog.findChild<QLineEdit*>(field);
        edit->clear();
        QTest::keyClicks(edit, text);
    };
    {
        MasterPasswordDialog dialog(token);
        auto* confirm = dialog.findChild<QPushButton*>("bConfirm");
        type(dialog, "ePassword", "correct horse");
        type(dialog, "eRepeated", "correct hearse");
        EXPECT_FALSE(confirm->isEnabled());
        type(dialog, "eRepeated", "correct horse");
        QTest::mouseClick(confirm, Qt::LeftButton);
        EXPECT_EQ(dialog.result(), QDialog::Accepted);
        EXPECT_TRUE(dialog.Key());
    }
    MasterPasswordDialog dialog(token);
    dialog.show();
    type(dialog, "ePassword", "wrong");
    QTest::keyClick(&dialog, Qt::Key_Return);
    EXPECT_FALSE(dialog.Key());
    EXPECT_FALSE(dialog.findChild<QLabel*>("lMessage")->text().isEmpty());
    type(dialog, "ePassword", "correct horse");
    QTest::keyClick(&dialog, Qt::Key_Return);
    EXPECT_TRUE(dialog.Key());

    MasterPasswordDialog change(token, MasterPasswordDialog::Purpose::Change);
    change.show();
    for (const char* old : {"wrong", "correct horse"}) {
        // In the second round this shows that the wrong old password was refused.
        EXPECT_NE(change.result(), QDialog::Accepted);
        type(change, "eOld", old);
        type(change, "ePassword", "new");
        type(change, "eRepeated", "new");
        QTest::keyClick(&change, Qt::Key_Return);
    }
    EXPECT_EQ(change.result(), QDialog::Accepted);
    EXPECT_TRUE(token.Open("new"));
}

TEST(MainThread, ServesRequestsFromTheEventLoop) {
    MainThread main;
    bool ran = false;
    platform::Thread other("other", [&](std::stop_token) { main.Queue().Call([&] { ran = true; }); });
    // No event loop runs during a test, so the condition processes the events itself before it
    // reads the flag.
    ASSERT_TRUE(WaitUntil([&] { return QCoreApplication::processEvents(), bool(ran); }));
    other.Join();
}

}
}
