#include <gtest/gtest.h>

#include "store/accounts/AccountProperty.h"
#include "store/accounts/SmtpServer.h"

namespace mailer {
namespace {

struct Entries {
    std::shared_ptr<const crypto::MasterKey> key = crypto::MasterKey::Random();
    crypto::SecretBox box{*key};
    TDataContainer account;

    TSmtpServer Load(int number) {
        TSmtpServer entry;
        entry.LoadFrom(account, number, box);
        return entry;
    }
};

TEST(SmtpServer, NumberedEntriesKeepApart) {
    Entries entries;
    for (int number : {0, 1, 2}) {
        TSmtpServer entry;
        entry.Set(TSmtpServer::kHost, "host" + std::to_string(number));
        entry.Set(TSmtpServer::kTokenSerial, std::to_string(number));
        entry.StoreTo(entries.account, number);
    }
    EXPECT_EQ(entries.account.GetText(650061), "host2");
    EXPECT_EQ(entries.Load(1).Get(TSmtpServer::kTokenSerial), "1");
    TSmtpServer().StoreTo(entries.account, 1); // what an entry lost is gone
    EXPECT_EQ(entries.Load(1).Get(TSmtpServer::kHost), "");
    EXPECT_EQ(entries.Load(2).Get(TSmtpServer::kHost), "host2");
}

TEST(SmtpServer, SealsAnOldPlainPasswordEverywhere) {
    Entries entries;
    entries.account.SetValue(650010, std::string("swordfish"));
    const TSmtpServer entry = entries.Load(0);
    EXPECT_EQ(*entries.box.Open(entry.Get(TSmtpServer::kPassword)), "swordfish");
    EXPECT_EQ(entries.account.GetText(650010), entry.Get(TSmtpServer::kPassword));
}

TEST(SmtpServer, TheAccountsOwnLoginAndItsSwitchAreTwoThings) {
    for (const bool auth : {false, true}) {
        for (const auto login :
             {TSmtpServer::None, TSmtpServer::Own, TSmtpServer::Mailbox, TSmtpServer::KeyToken}) {
            if (auth && login == TSmtpServer::None) continue; // says nothing
            Entries entries;
            TSmtpServer entry;
            entry.Set(TSmtpServer::kAuth, auth);
            entry.Set(TSmtpServer::kLogin, login);
            entry.StoreTo(entries.account, TSmtpServer::kAccountsOwn);
            EXPECT_EQ(entries.account.Get(AccountProperty::SmtpAuth), auth) << login;
            EXPECT_EQ(entries.Load(TSmtpServer::kAccountsOwn).Get(TSmtpServer::kLogin), login) << auth;
        }
    }
    Entries entries;
    entries.account.Set(AccountProperty::SmtpAuth, true);
    EXPECT_EQ(entries.Load(TSmtpServer::kAccountsOwn).DescribeLogin(), "< Same as POP >");
    entries.account.Set(AccountProperty::SmtpOwnLogin, true);
    entries.account.Set(AccountProperty::SmtpUser, "ann");
    EXPECT_EQ(entries.Load(TSmtpServer::kAccountsOwn).DescribeLogin(), "User = ann");
}

}
}
