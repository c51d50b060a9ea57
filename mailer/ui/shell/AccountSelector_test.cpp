#include "ui/shell/AccountSelector.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QLineEdit>

#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

TEST(AccountSelector, AsksForThePasswordOfALockedAccountOnly) {
    TestContext test;
    auto files = PlainFiles();
    const StoreContext plain{test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue};
    MailStore store(plain);
    ASSERT_TRUE(store.Load());
    const Ref<TUser> open = *store.AddAccount("Ann"), locked = *store.AddAccount("Bob");
    locked->SetSecret(AccountProperty::AccessPassword, "sesame");
    locked->Unlock("");
    WhenOpen([](QWidget& dialog) {
        const WindowHand hand(dialog);
        EXPECT_FALSE(dialog.findChild<QLineEdit*>("ePassword")->isVisible());
        dialog.findChild<QComboBox*>("eUser")->setCurrentText("Bob");
        hand.Type("ePassword", "barley");
        WhenOpen([](QWidget& warning) { warning.close(); });
        hand.Click("bOK");
        hand.Type("ePassword", "sesame");
        hand.Click("bOK");
    });
    EXPECT_EQ(SelectUser(nullptr, store, open.get(), false), locked);
    EXPECT_TRUE(locked->IsAccessible());
}

}
}
