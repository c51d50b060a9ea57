/*
 * Drives the network dialog through its real widgets and then reads back what reached the
 * settings, the accounts and the groups file. The dialog is modal, so the steps that operate it
 * are registered before it is opened. The fixture keeps a store with three accounts on
 * unenciphered files, which lets a test read and replace the stored bytes. The later tests go
 * below the dialog, to logging on and to login switches.
 */
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QInputDialog>
#include <QLineEdit>
#include <QTabWidget>

#include "core/startup/PasswordFile.h"
#include "settings/network/LoginFlow.h"
#include "settings/network/NetworkCfg.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/TestContext.h"
#include "ui/tree/CheckListBox.h"

namespace mailer {
namespace {

void Press(QWidget& window, const char* button) { window.findChild<QAbstractButton*>(button)->click(); }

// Rights and groups apply to storage that is not enciphered.
class Administration : public testing::Test {
protected:
    // The order of adding gives the indexes used with cbAccount: Boss is 0, Ann 1 and Bob 2.
    void SetUp() override {
        ASSERT_TRUE(store.Load());
        boss = *store.AddAccount("Boss");
        ann = *store.AddAccount("Ann");
        bob = *store.AddAccount("Bob");
    }
    template <class F>
    bool Edit(F steps) {
        WhenOpen([steps](QWidget& window) {
            steps(window);
            Press(window, "bOK");
        });
        return ExecuteNetworkCfg(settings, store.Accounts(), nullptr);
    }

    TestContext test;
    PlainFiles files;
    // Refers to `files` and to parts of `test`, so it is declared after them and destroyed before
    // them.
    MailStore store{{test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue}};
    const std::filesystem::path groupsFile = test.context.dataFolder / "GROUPS.CFG";
    Settings settings;
    Ref<TUser> boss, ann, bob;
};

TEST(NetworkCfg, StoresTheProxyWithASealedPassword) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    Settings settings;
    WhenOpen([](QWidget& window) {
        EXPECT_EQ(window.findChild<QTabWidget*>()->count(), 2);
        Press(window, "cbSocks");
        window.findChild<QLineEdit*>("eSocksProxyHost")->setText("proxy.example");
        window.findChild<QComboBox*>("cbSocksVersion")->setCurrentIndex(2);
        window.findChild<QLineEdit*>("eSocksProxyPassword")->setText("hush");
        Press(window, "bOK");
    });
    ASSERT_TRUE(ExecuteNetworkCfg(settings, store.Accounts(), nullptr));
    EXPECT_TRUE(settings.Get<"SOCKS Proxy Enabled">());
    EXPECT_EQ(settings.Get<"SOCKS Proxy Host">(), "proxy.example");
    EXPECT_EQ(settings.Get<"SOCKS Proxy Version">(), 5);
    // Nothing in the steps above turns authentication on, yet it is expected along with the
    // password.
    EXPECT_TRUE(settings.Get<"SOCKS Proxy Authentication">());
    EXPECT_EQ(settings.GetSecret<"SOCKS Proxy Password">(test.secrets).ValueOr({}), "hush");
}

TEST_F(Administration, KeepsOneAdministratorAndStoresRightsAndGroups) {
    ASSERT_TRUE(Edit([](QWidget& window) {
        // Bob and Ann become users first. Boss is then the last administrator, and pressing rbUser
        // must not change that account.
        for (const int account : {2, 1, 0}) {
            window.findChild<QComboBox*>("cbAccount")->setCurrentIndex(account);
            Press(window, "rbUser");
        }
        EXPECT_TRUE(window.findChild<QAbstractButton*>("rbAdministrator")->isChecked());
        window.findChild<QComboBox*>("cbAccount")->setCurrentIndex(1);
        WhenOpen([](QWidget& input) {
            static_cast<QInputDialog&>(input).setTextValue("Team");
            static_cast<QInputDialog&>(input).accept();
        });
        Press(window, "bAdd");
        // Space toggles the first row of each list. In clbActions this is the first row of the
        // rights table, Transport, for the selected account Ann.
        for (const char* name : {"clbActions", "guList"}) {
            auto* list = static_cast<TXTVCheckListBox*>(window.findChild<QWidget*>(name));
            list->SetItemIndex(0);
            QTest::keyClick(list, Qt::Key_Space);
        }
        for (const char* name : {"ePassword", "eConfirm"})
            QTest::keyClicks(window.findChild<QWidget*>(name), "hush");
        Press(window, "bChange");
    }));
    EXPECT_FALSE(GetAccountRights(*boss).Has(Restriction::User));
    EXPECT_TRUE(GetAccountRights(*ann).Has(Restriction::Transport));
    EXPECT_FALSE(GetAccountRights(*bob).Has(Restriction::Transport));
    EXPECT_TRUE(LoadUserGroups(store.Accounts()).ValueOr({}) == (UserGroups{{"Team", "hush", {ann}}}));
    const std::string stored = files.Read(groupsFile).ValueOr({});
    // Tag 6 marks a short text and 0x15 its length, 21: 6 bytes of product name and 15 of header
    // end. Tag 2 and the value 1 follow, the number of groups.
    EXPECT_TRUE(stored.starts_with("\x06\x15Velora Groups file\r\n\x1A\x02\x01"));
    EXPECT_EQ(stored.find("hush"), stored.npos);

    // Another product's name is accepted, and neither that file nor a damaged one is overwritten.
    const std::string foreign = std::string(stored).replace(2, 6, "Others");
    std::string altered = stored;
    altered[altered.size() - 9] ^= 1;
    // The last entry replaces the group count at offset 23 (2 + 21) by a huge four-byte one, so
    // loading must stop when the data runs out and not after that many groups.
    for (const std::string& bytes : {foreign, stored.substr(0, stored.size() - 5), std::string(), altered,
                                     std::string(stored).replace(23, 2, "\x04\xFF\xFF\xFF\x7F")}) {
        ASSERT_TRUE(files.Replace(groupsFile, bytes));
        const bool isReadable = bytes == foreign;
        EXPECT_EQ(bool(LoadUserGroups(store.Accounts())), isReadable);
        ASSERT_TRUE(Edit([=](QWidget& window) {
            EXPECT_EQ(window.findChild<QWidget*>("bAdd")->isEnabled(), isReadable);
            window.findChild<QComboBox*>("cbAccount")->setCurrentIndex(2);
            Press(window, "rbAdministrator");
        }));
        // Writing would put the product's own name back into the header, so equal bytes show that
        // the readable foreign file was left alone too.
        EXPECT_EQ(files.Read(groupsFile).ValueOr({}), bytes);
    }
}

TEST_F(Administration, ALogOnHidesTheAccountsOfOthers) {
    for (const auto& user : {ann, bob}) user->Set(AccountProperty::UserRights, true);
    bob->Set(AccountProperty::SendRestriction, true);
    ann->SetSecret(AccountProperty::AccessPassword, "Secret");
    boss->SetSecret(AccountProperty::AccessPassword, "top");
    // The second group has the name of an account. The account takes precedence, so Ann with the
    // group's password "other" is refused.
    const UserGroups groups = {{"Team", "shared", {ann, bob}}, {"Ann", "other", {bob}}};
    const struct {
        Credentials given;
        bool succeeds;
        std::string visible;
    } kCases[] = {
        {{"ANN", "Secret"}, true, "Ann"},        {{"Ann", "secret"}, false, "BossAnnBob"},
        {{"Ann", "other"}, false, "BossAnnBob"}, {{"team", "shared"}, true, "AnnBob"},
        {{"Team", ""}, false, "BossAnnBob"},     {{"", ""}, false, "BossAnnBob"},
        {{"Boss", "top"}, true, "BossAnnBob"},
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.given.user + " " + each.given.password);
        // A refused attempt must leave the three accounts available: the second case follows one
        // that left only Ann visible.
        const auto rights = LogOn(store.Accounts(), groups, each.given);
        EXPECT_EQ(bool(rights), each.succeeds);
        // The rights of a group combine those of its members: Bob's restriction on attachments
        // holds for the whole of Team, while Ann alone has none.
        EXPECT_EQ(rights && rights->Has(Restriction::Attachments), each.visible == "AnnBob");
        std::string visible;
        for (const auto& account : store.Accounts().All())
            visible += account->IsAvailable() ? account->GetName() : "";
        EXPECT_EQ(visible, each.visible);
    }
}

TEST(LoginSwitches, NameAUserAndAPassword) {
    const TestFolder folder;
    const std::string file = folder / "password";
    std::ofstream(file) << "from file\n";
    // With mode 0644 other users of the system can read the password, and the file is refused.
    // Mode 0600 is accepted.
    std::filesystem::permissions(file, std::filesystem::perms(0644));
    EXPECT_FALSE(ReadPasswordFile(file));
    std::filesystem::permissions(file, std::filesystem::perms(0600));
    // Quotes protect a semicolon, and a doubled quote inside them stands for one. Of two login
    // switches the later one wins, together with its password: Bob replaces Ann, and the line
    // break that ends the password file is dropped.
    const std::pair<std::vector<std::string>, std::string> kCases[] = {
        {{R"(/login u=Ann; P="a;""b")"}, "Ann/a;\"b"},
        {{"/MAILUSER=Ann", "/FOCUSU=Bob"}, "Ann/"},
        {{"/MAILU=Ann;P=x", "/LOGINU=Bob;PWDFILE=" + file}, "Bob/from file"},
        {{"/LOGIN", "U=Ann"}, ""},
    };
    for (const auto& [arguments, expected] : kCases) {
        const auto found = ParseLoginSwitches(arguments);
        EXPECT_EQ(found ? found->user + "/" + found->password : "", expected);
    }
}

}
}
