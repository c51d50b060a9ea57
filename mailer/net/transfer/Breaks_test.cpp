#include <netinet/in.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>

#include "support/TestOffice.h"
#include "support/net/MailServers.h"

namespace mailer {
namespace {

using Subjects = std::multiset<std::string>;

constexpr std::size_t kWhole = 1'000'000;

// A small mail server that remembers what it was told, and whose line breaks after a number of bytes.
class BreakingServer {
public:
    explicit BreakingServer(bool pipelining) : pipelining_(pipelining) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener_, 16);
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
    ~BreakingServer() { ::close(listener_); }

    using Protocol = void (BreakingServer::*)();
    void Pop3();
    void Smtp();

    // Serves clients, one after the other, while `work` runs. Only the first one's line breaks; returns false
    // if it did.
    bool Serve(Protocol protocol, std::size_t bytes, const std::function<void()>& work) {
        left_ = bytes;
        bool hasBroken = false;
        std::atomic<bool> isOver = false;
        platform::Thread thread("server", [&](std::stop_token) {
            for (pollfd clients{listener_, POLLIN, 0}; !isOver;) {
                if (::poll(&clients, 1, 10) <= 0) continue;
                broken_ = false;
                input_.clear();
                socket_ = ::accept(listener_, nullptr, nullptr);
                (this->*protocol)();
                ::close(socket_);
                hasBroken |= broken_;
                left_ = kWhole;
            }
        });
        work();
        isOver = true;
        thread.Join();
        return !hasBroken;
    }

    std::uint16_t port = 0;
    std::map<std::string, std::string> mailbox; // by id
    Subjects taken;                             // brought by SMTP
    std::multiset<std::string> reached;         // The recipients of those messages.
    std::string fullMailbox;

private:
    void Say(const std::string& text) {
        const std::size_t count = std::min(left_, text.size());
        left_ -= count;
        broken_ = broken_ || count < text.size();
        [[maybe_unused]] const auto sent = ::send(socket_, text.data(), count, MSG_NOSIGNAL);
    }
    bool Hear(std::string& line) {
        std::size_t end;
        while (!broken_ && (end = input_.find("\r\n")) == input_.npos) {
            char block[4096];
            const auto got = ::recv(socket_, block, sizeof block, 0);
            if (got <= 0) return false;
            input_.append(block, static_cast<std::size_t>(got));
        }
        if (broken_) return false;
        line = input_.substr(0, end);
        input_.erase(0, end + 2);
        return true;
    }

    const bool pipelining_;
    const int listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int socket_ = -1;
    std::size_t left_ = 0;
    bool broken_ = false;
    std::string input_;
};

void BreakingServer::Pop3() {
    std::vector<std::string> ids, deleted;
    std::string sizes, names, line;
    for (const auto& [id, text] : mailbox) {
        ids.push_back(id);
        sizes += std::to_string(ids.size()) + " " + std::to_string(text.size()) + "\r\n";
        names += std::to_string(ids.size()) + " " + id + "\r\n";
    }
    Say("+OK ready\r\n");
    while (Hear(line)) {
        const auto asked = [&] { return ids[std::stoul(line.substr(line.find(' '))) - 1]; };
        std::string answer;
        if (line == "CAPA") answer = pipelining_ ? "PIPELINING\r\n.\r\n" : ".\r\n";
        if (line == "LIST") answer = sizes + ".\r\n";
        if (line == "UIDL") answer = names + ".\r\n";
        if (line.starts_with("RETR") || line.starts_with("TOP")) answer = mailbox[asked()] + ".\r\n";
        if (line.starts_with("DELE")) deleted.push_back(asked());
        if (line == "QUIT")
            for (const std::string& id : deleted) mailbox.erase(id);
        Say("+OK " + std::to_string(ids.size()) + "\r\n" + answer);
        if (line == "QUIT") return;
    }
}

void BreakingServer::Smtp() {
    std::string line, subject;
    std::vector<std::string> recipients;
    Say("220 ready\r\n");
    while (Hear(line)) {
        if (line.starts_with("MAIL")) recipients.clear();
        if (line == "RCPT TO:<" + fullMailbox + ">") {
            Say("552 mailbox full\r\n");
            continue;
        }
        if (line.starts_with("RCPT")) recipients.push_back(line.substr(9, line.size() - 10));
        if (line == "DATA") {
            Say("354 go\r\n");
            while (Hear(line) && line != ".")
                if (line.starts_with("Subject: ")) subject = line.substr(9);
            if (line == ".") {
                taken.insert(subject);
                reached.insert(recipients.begin(), recipients.end());
            }
        }
        Say(line.starts_with("EHLO") && pipelining_ ? "250 PIPELINING\r\n" : "250 ok\r\n");
        if (line == "QUIT") return;
    }
}

constexpr std::size_t kStep = 13; // 1 breaks the line after every single byte, which takes a minute

TEST(BrokenLine, CostsNoMailAndFetchesNoneTwice) {
    for (const bool deletes : {false, true}) {
        TestContext test;
        Office office(test);
        BreakingServer server(deletes); // with and without pipelining
        office.account->Set(AccountProperty::DeleteFromServer, deletes);
        office.account->Set(AccountProperty::Pop3Port, server.port);
        const auto check = [&](std::size_t bytes) {
            return server.Serve(&BreakingServer::Pop3, bytes, [&] {
                EXPECT_TRUE(office.checkers.CheckMail(*office.account, true));
                test.mainQueue.Drain();
                const auto job = office.centre.Jobs().front();
                office.Finish();
                EXPECT_EQ(job->State() == JobState::EndedEarly, job->GetStatus().error != "");
            });
        };
        Subjects expected;
        for (std::size_t bytes = 1; !HasFailure(); bytes += kStep) {
            server.mailbox.clear();
            for (const char* which : {"a", "b"}) {
                const std::string name = which + std::to_string(bytes);
                server.mailbox[name] = "Subject: " + name + "\r\n\r\ntext\r\n";
                expected.insert(name);
            }
            const bool whole = check(bytes);
            EXPECT_TRUE(check(kWhole));
            EXPECT_EQ(office.Inbox(), expected) << bytes;
            EXPECT_EQ(server.mailbox.empty(), deletes) << bytes;
            if (whole) break;
        }
    }
}

TEST(BrokenLine, CostsNoMailAndSendsNoneTwice) {
    for (const bool pipelining : {false, true}) {
        TestContext test;
        Office office(test);
        const FolderTree& tree = office.store.Folders(*office.account);
        BreakingServer server(pipelining);
        office.account->Set(AccountProperty::SmtpPort, server.port);
        const auto send = [&](std::size_t bytes) {
            if (MailTransfer::CountQueued(office.store, *office.account) == 0) return true;
            return server.Serve(&BreakingServer::Smtp, bytes, [&] {
                EXPECT_TRUE(office.transfer.Send(*office.account));
                test.mainQueue.Drain();
                office.Finish();
            });
        };
        Subjects expected;
        for (std::size_t bytes = 1; !HasFailure(); bytes += kStep) {
            for (const char* which : {"a", "b"}) {
                const std::string name = which + std::to_string(bytes);
                office.Queue("From: a@x.org\r\nTo: b@x.org\r\nSubject: " + name + "\r\n\r\ntext\r\n");
                expected.insert(name);
            }
            const bool whole = send(bytes);
            EXPECT_TRUE(send(kWhole));
            // What a server may have taken without saying so waits for a person.
            EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
            EXPECT_EQ(server.taken, expected) << bytes;
            if (whole) {
                // Two messages, each with "250 ok" and its line end as the one answer that can leave a doubt.
                EXPECT_LE(office.Subjects(tree.Outbox()).size(), 2 * 8 / kStep + 2);
                break;
            }
        }
    }
}

void SendAll(Office& office, BreakingServer& server) {
    office.account->Set(AccountProperty::SmtpPort, server.port);
    server.Serve(&BreakingServer::Smtp, kWhole, [&] {
        EXPECT_TRUE(office.transfer.Send(*office.account));
        office.Finish();
    });
}

std::string LargeMail(const std::string& to, int lines) {
    std::string text = "From: a@x.org\r\nTo: " + to + "\r\nSubject: large\r\n\r\n";
    for (int i = 0; i < lines; ++i) text += "a line of the large message\r\n";
    return text;
}

TEST(SmtpJob, KeepsOnlyOneMessageOpen) {
    TestContext test;
    Office office(test);
    BreakingServer server(true);
    constexpr std::size_t kCount = 60;
    for (std::size_t i = 0; i < kCount; ++i) office.Queue(LargeMail("b@x.org", 10'000));
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    const auto open = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    const rlimit few{static_cast<rlim_t>(open) + kCount / 2, usual.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    SendAll(office, server);
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(server.taken.size(), kCount);
}

TEST(SmtpJob, AFullMailboxCostsTheOtherRecipientsNoPart) {
    TestContext test;
    Office office(test);
    BreakingServer server(false);
    office.account->Set(AccountProperty::SplitSize, 16);
    NewMessage large = NewMessage::FromBytes(LargeMail("b@x.org, c@x.org", 1000));
    large.flags = MessageFlag::SplitWanted;
    ASSERT_TRUE(office.store.Folders(*office.account).Outbox()->Handle()->OpenBase()->AddMessage(large));
    server.fullMailbox = "b@x.org";
    SendAll(office, server);
    EXPECT_EQ(server.reached, (Subjects{"c@x.org", "c@x.org"}));
    ASSERT_EQ(MailTransfer::CountQueued(office.store, *office.account), 1u);
    server.fullMailbox = "";
    SendAll(office, server);
    EXPECT_EQ(server.reached, (Subjects{"b@x.org", "b@x.org", "c@x.org", "c@x.org"}));
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
}

TEST(BrokenLine, WithinAMessageInPartsLeavesItParkedWithANote) {
    TestContext test;
    Office office(test);
    BreakingServer server(false);
    office.account->Set(AccountProperty::SmtpPort, server.port);
    office.account->Set(AccountProperty::SplitSize, 16);
    NewMessage large = NewMessage::FromBytes(LargeMail("b@x.org", 1000));
    large.flags = MessageFlag::SplitWanted;
    FolderBase outbox = office.store.Folders(*office.account).Outbox()->Handle()->OpenBase();
    ASSERT_TRUE(outbox->AddMessage(large));
    const std::string first = "220 ready\r\n250 ok\r\n250 ok\r\n250 ok\r\n354 go\r\n250 ok\r\n";
    server.Serve(&BreakingServer::Smtp, first.size(), [&] {
        EXPECT_TRUE(office.transfer.Send(*office.account));
        test.mainQueue.Drain();
        office.Finish();
    });
    EXPECT_EQ(MailTransfer::CountQueued(office.store, *office.account), 0u);
    EXPECT_TRUE(outbox->ForEach({}, [&](const MessageRow& row) {
        EXPECT_NE(row.Message()->Memo().find("1 of "), std::string::npos) << row.Message()->Memo();
        return true;
    }));
}

TEST(SmtpJob, ManyRefusedMessagesDoNotHoldUpTheNext) {
    MAILER_NEEDS_MAIL_SERVERS();
    const net::testing::MailServers servers;
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::SmtpPort, servers.GetPorts().smtp);
    for (int i = 0; i < 15; ++i)
        office.Queue("From: a@x.org\r\nTo: unknown@mail.test\r\nSubject: refused\r\n\r\ntext\r\n");
    office.Queue("From: a@x.org\r\nTo: sink@mail.test\r\nSubject: good\r\n\r\ntext\r\n");
    ASSERT_TRUE(office.transfer.Send(*office.account));
    test.mainQueue.Drain();
    office.Finish();
    EXPECT_EQ(office.Subjects(office.store.Folders(*office.account).Sent()), Subjects{"good"});
}

}
}
