/*
 * Drives the question about a locked account through its real windows, with one account whose
 * stored mode and lock carry over from case to case. The cases cover a refused password, receiving
 * only, the right password, and an owner that is destroyed meanwhile.
 */
#include "net/ui/LockedDispatch.h"

#include <gtest/gtest.h>

#include <QInputDialog>

#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

TEST(LockedDispatch, NeedsThePassword) {
    TestContext test;
    auto files = PlainFiles();
    const StoreContext plain{test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue};
    MailStore store(plain);
    ASSERT_TRUE(store.Load());
    const Ref<TUser> ann = *store.AddAccount("Ann");
    ann->SetSecret(AccountProperty::AccessPassword, "sesame");
    ann->Unlock("");
    const auto choose = [&](auto act) {
        // The action has to be arranged first, because ChooseLockedDispatch returns only when the
        // query has closed.
        WhenOpen([act](QWidget& query) { act(query, WindowHand(query)); });
        return ChooseLockedDispatch(*ann, nullptr);
    };

    EXPECT_EQ(choose([](QWidget& query, const WindowHand& hand) {
                  // The password prompt is closed unanswered, so OK must leave the query open.
                  WhenOpen([](QWidget& password) { password.close(); });
                  hand.Click("bOK");
                  EXPECT_TRUE(query.isVisible());
                  // Lets the timeout strike at once instead of after a minute. It cancels the
                  // query, hence the empty result.
                  query.findChild<QTimer*>("tmClose")->start(0);
              }),
              std::nullopt);
    EXPECT_EQ(choose([](QWidget&, const WindowHand& hand) {
                  // The box starts out checked, so this click clears it and stores the mode that
                  // skips checks.
                  for (const char* name : {"cbRadio1", "cbBox", "bOK"}) hand.Click(name);
              }),
              Pop3Job::Dispatch::Never);
    EXPECT_EQ(ChooseLockedDispatch(*ann, nullptr), std::nullopt) << "It no longer asks";

    // 0 is not one of the stored modes, so the question returns.
    ann->Set(AccountProperty::LockedDispatchMode, 0);
    EXPECT_EQ(choose([](QWidget&, const WindowHand& hand) {
                  WhenOpen([](QWidget& password) {
                      static_cast<QInputDialog&>(password).setTextValue("sesame");
                      static_cast<QDialog&>(password).accept();
                  });
                  hand.Click("bOK");
              }),
              Pop3Job::Dispatch::AsSet);

    // The window in front, which owns the question, closes while the password is being typed.
    ann->Unlock("");
    auto* owner = new QWidget;
    WhenOpen([owner](QWidget& query) {
        WhenOpen([owner](QWidget& password) {
            // The answer must count although the owner is gone before the password is accepted.
            delete owner;
            static_cast<QInputDialog&>(password).setTextValue("sesame");
            static_cast<QDialog&>(password).accept();
        });
        WindowHand(query).Click("bOK");
    });
    EXPECT_EQ(ChooseLockedDispatch(*ann, owner), Pop3Job::Dispatch::AsSet);
}

}
}
