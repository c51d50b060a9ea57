#pragma once

#include "store/accounts/Account.h"
#include "support/net/MailServers.h"

namespace mailer {

// Gives an account the test servers' login, without TLS. The ports stay the standard ones.
inline void UseLogin(TUser& account) {
    using namespace AccountProperty;
    using net::testing::MailServers;
    for (const auto& host : {MailServer, SmtpHost}) account.Set(host, MailServers::kHost);
    for (const auto& security : {ReceiveConnection, SendConnection}) account.Set(security, 0);
    account.Set(PlainLoginAllowed, true);
    account.SetUserName(MailServers::kUser);
    account.SetPassword(MailServers::kPassword);
}

// Lets an account fetch and send through these servers.
inline void UseServers(TUser& account, const net::testing::MailServers& servers) {
    UseLogin(account);
    account.Set(AccountProperty::Pop3Port, servers.GetPorts().pop3);
    account.Set(AccountProperty::SmtpPort, servers.GetPorts().smtp);
    account.Set(AccountProperty::SmtpAuth, true);
}

}
