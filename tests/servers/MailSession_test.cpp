#include <gtest/gtest.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataContainer.h"
#include "net/pop3/Pop3Session.h"
#include "net/smtp/SmtpSession.h"
#include "net/transfer/TokenLogin.h"
#include "store/accounts/AccountProperty.h"
#include "support/TestContext.h"
#include "support/net/MailServers.h"
#include "support/tokens/TestToken.h"

namespace mailer::net {
namespace {

using testing::MailServers;

ConnectionOptions ConnectionTo(const MailServers& servers, std::uint16_t port) {
    ConnectionOptions options;
    options.host = MailServers::kHost;
    options.port = port;
    options.authorityFile = servers.AuthorityFile();
    return options;
}

Pop3Options Pop3To(const MailServers& servers, Security security,
                   LoginMethod method = LoginMethod::Password) {
    const auto& ports = servers.GetPorts();
    Pop3Options options;
    options.connection = ConnectionTo(servers, security == Security::Tls ? ports.pop3s : ports.pop3);
    options.security = security;
    options.method = method;
    options.login = {MailServers::kUser, MailServers::kPassword};
    return options;
}

SmtpOptions SmtpTo(const MailServers& servers, Security security) {
    const auto& ports = servers.GetPorts();
    SmtpOptions options;
    options.connection = ConnectionTo(servers, security == Security::Tls ? ports.smtps : ports.smtp);
    options.security = security;
    options.authenticate = true;
    options.allowsPlainLogin = true;
    options.login = {MailServers::kUser, MailServers::kPassword};
    return options;
}

class Inbox final : public Pop3Receiver {
public:
    explicit Inbox(bool deletes) : deletes_(deletes) {}
    Result<OutputStream*> Begin(const Request&) override {
        texts.emplace_back();
        output_ = std::make_unique<StringOutput>(texts.back());
        return output_.get();
    }
    Status Complete(const Request& request) override {
        if (deletes_) ready_.push_back(request.number);
        return {};
    }
    std::vector<int> TakeDeletions() override { return std::exchange(ready_, {}); }

    std::deque<std::string> texts;

private:
    bool deletes_;
    std::unique_ptr<OutputStream> output_;
    std::vector<int> ready_;
};

// One check as an account makes it.
std::deque<std::string> Fetch(const Pop3Options& options, RetrievalHistory& history, bool deletes) {
    TPopSession session(options);
    const Status opened = session.Open();
    EXPECT_TRUE(opened) << opened.error().text;
    TPopMsgList list;
    EXPECT_TRUE(session.ReadList(list));
    list.ApplyHistory(history, {20000, deletes});
    std::vector<Pop3Receiver::Request> requests;
    for (std::size_t i = 0; i < list.records.size(); ++i) {
        const TPopMsgRecord& record = list.records[i];
        if (!record.Has(TPopMsgRecord::Retrieve)) continue;
        requests.push_back({static_cast<int>(i + 1), {}, record.size});
        history.known.push_back(record.HistoryEntry(20000));
    }
    Inbox inbox(deletes);
    EXPECT_TRUE(session.Retrieve(requests, inbox));
    EXPECT_TRUE(session.Quit());
    return std::move(inbox.texts);
}

SmtpMessage MessageTo(std::vector<std::string> recipients, const std::string& text) {
    SmtpMessage message{"ann@mail.test", std::move(recipients), text.size()};
    message.open = [text] {
        return Result<std::unique_ptr<InputStream>>(
            std::make_unique<FileInput>(std::make_shared<MemoryFile>(text)));
    };
    return message;
}

TEST(RealServers, WhatIsSentArrivesAsItWas) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    const std::string body =
        "one\r\n.\r\n..two\r\n\r\n" + std::string(900, 'x') + "\r\nMAIL FROM:<evil@x>\r\n.end\r\n";
    std::size_t sent = 0;
    for (const Security security : {Security::Plain, Security::StartTls, Security::Tls}) {
        TSmtpSession session(SmtpTo(servers, security));
        ASSERT_TRUE(session.Open());
        for (int i = 0; i < 3; ++i, ++sent) {
            const SmtpReport report = session.Send(
                MessageTo({"bob@mail.test"}, "Subject: " + std::to_string(sent) + "\r\n\r\n" + body));
            ASSERT_FALSE(report.problem) << report.problem->text;
        }
        EXPECT_TRUE(session.Quit());
    }
    ASSERT_TRUE(servers.WaitForMessages(sent));

    RetrievalHistory history;
    const auto texts = Fetch(Pop3To(servers, Security::StartTls, LoginMethod::CramMd5), history, false);
    ASSERT_EQ(texts.size(), sent);
    for (const std::string& text : texts) EXPECT_EQ(text.substr(text.find("\r\n\r\n") + 4), body);
    EXPECT_TRUE(Fetch(Pop3To(servers, Security::Tls, LoginMethod::Apop), history, false).empty())
        << "all are known";
    history = {};
    EXPECT_EQ(Fetch(Pop3To(servers, Security::Plain), history, true).size(), sent);
    history = {};
    EXPECT_TRUE(Fetch(Pop3To(servers, Security::Plain), history, true).empty()) << "all are deleted";
}

TEST(RealServers, SmtpRefusesAndDividesRecipients) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    TSmtpSession session(SmtpTo(servers, Security::StartTls));
    ASSERT_TRUE(session.Open());
    const SmtpReport refused =
        session.Send(MessageTo({"bob@mail.test", "unknown@mail.test"}, "Subject: x\r\n\r\n"));
    EXPECT_EQ(refused.With(SmtpReport::State::Refused), std::vector<std::string>{"unknown@mail.test"});
    EXPECT_EQ(refused.With(SmtpReport::State::NotSent), std::vector<std::string>{"bob@mail.test"});

    std::vector<std::string> many;
    for (int i = 0; i < 50; ++i) many.push_back("u" + std::to_string(i) + "@mail.test");
    EXPECT_FALSE(session.Send(MessageTo(many, "Subject: x\r\n\r\n")).problem);

    const SmtpReport large = session.Send(MessageTo({"bob@mail.test"}, std::string(2 << 20, 'x')));
    EXPECT_TRUE(large.problem);
    EXPECT_TRUE(session.IsAlive());
    EXPECT_TRUE(session.Quit());

    // The server stores a copy for each recipient.
    ASSERT_TRUE(servers.WaitForMessages(many.size()));
    RetrievalHistory history;
    const auto copies = Fetch(Pop3To(servers, Security::Tls), history, true);
    EXPECT_EQ(copies.size(), many.size());
    for (const std::string& address : many)
        EXPECT_EQ(std::count_if(copies.begin(), copies.end(),
                                [&](const std::string& text) {
                                    return text.find("Envelope-to: " + address) != std::string::npos;
                                }),
                  1)
            << address;
}

TEST(RealServers, AcceptAPasswordFromAToken) {
    MAILER_NEEDS_MAIL_SERVERS();
    MAILER_NEEDS_SERVER("softhsm");
    MailServers servers;
    TestToken token;
    TestPrompts prompts({"1234"});
    const TestContext context;
    TDataContainer account;
    for (const auto& serial : {AccountProperty::ReceiveTokenSerial, AccountProperty::SmtpTokenSerial})
        account.Set(serial, token.Get().serial);
    const auto store = [&](const std::string& password) {
        prompts.pins = {"1234"};
        tokens::TokenUse use{std::stop_token()};
        for (const TokenLogin& login :
             {TokenLogin::Receiving(account, context.secrets), TokenLogin::Sending(account)})
            ASSERT_TRUE(tokens::StoreSecret(token.Get(), login.secret, password, use));
        prompts.pins = {"1234", "1234"};
    };
    auto pop3 = Pop3To(servers, Security::Plain, LoginMethod::TokenCramMd5);
    auto smtp = SmtpTo(servers, Security::Plain);
    pop3.login.password = smtp.login.password = "";
    pop3.readTokenPassword = TokenLogin::Receiving(account, context.secrets).Reader({});
    smtp.readTokenPassword = TokenLogin::Sending(account).Reader({});
    store(MailServers::kPassword);
    Status status = TPopSession(pop3).Open();
    EXPECT_TRUE(status) << status.error().text;
    status = TSmtpSession(smtp).Open();
    EXPECT_TRUE(status) << status.error().text;

    store("wrong");
    EXPECT_EQ(TPopSession(pop3).Open().error().kind, ErrorKind::WrongKey);
    EXPECT_EQ(TSmtpSession(smtp).Open().error().kind, ErrorKind::WrongKey);
    EXPECT_EQ(TPopSession(pop3).Open().error().kind, ErrorKind::Cancelled) << "nobody enters the PIN";
}

TEST(RealServers, AWrongPasswordIsRefused) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    for (const LoginMethod method : {LoginMethod::Password, LoginMethod::Apop, LoginMethod::CramMd5}) {
        auto options = Pop3To(servers, Security::Tls, method);
        options.login.password = "wrong";
        EXPECT_EQ(TPopSession(options).Open().error().kind, ErrorKind::WrongKey);
    }
    auto options = SmtpTo(servers, Security::Tls);
    options.login.password = "wrong";
    TSmtpSession session(options);
    ASSERT_TRUE(session.Open());
    EXPECT_TRUE(session.Send(MessageTo({"bob@mail.test"}, "Subject: x\r\n\r\n")).problem);
}

}
}
