#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <random>
#include <sstream>

#include "msglist/list/ListWindow.h"
#include "msglist/list/MessageLists.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "support/Program.h"
#include "support/net/ImapServer.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

// Ann reads her mail here and on her phone at the same time. Whatever both do, no message may become read or
// answered, or leave its folder, unless one of them wanted that for this very message.
//
// VELORA_READER_STEPS makes longer runs, and VELORA_READER_SEED chooses others.
namespace mailer::msglist {
namespace {

using net::testing::ImapServer;

int NumberOf(const char* variable, int other) {
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : other;
}

class SecondReader : public testing::TestWithParam<unsigned> {
protected:
    // What may have happened to a message.
    struct Wanted {
        bool isRead = false, isAnswered = false, isDeleted = false;
        std::string box = "INBOX";
    };

    void SetUp() override {
        MAILER_NEEDS_SERVER("dovecot");
        random_.seed(static_cast<unsigned>(NumberOf("VELORA_READER_SEED", 0)) + GetParam());
        server_.emplace("dovecot");
        std::string script = "create('Work')";
        for (int i = 0; i < 12; ++i) script += "; " + Add();
        server_->Python(script);
        ASSERT_TRUE(program_.Started());
        Services& services = program_.Run().GetServices();
        const Ref<TUser> account = *services.store.AddAccount("Ann");
        account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
        account->Set(AccountProperty::MailServer, ImapServer::kHost);
        account->Set(AccountProperty::ImapPort, server_->Port());
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->Set(AccountProperty::MarkReadDelay, 0);
        account->SetUserName(ImapServer::kUser);
        account->SetPassword(ImapServer::kPassword);
        program_.Run().Begin();
        inbox_ = services.store.Folders(*account).Inbox();
        services.selection.SelectFolder(inbox_);
        services.settings.Set<"Viewer/Show Messages List">(true);
        main_ = &services.interfaces.Find<MessageLists>()->MainFrame();
        program_.Window().activateWindow();
        ASSERT_TRUE(Soon([&] { return Listed().size() == 12; }));
    }

    int Random(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

    std::string Add() {
        const std::string subject = "m" + std::to_string(100 + ++last_);
        wanted_[subject];
        return "add('INBOX', '" + subject + "')";
    }

    std::string SubjectOf(MessageId id) const {
        const Ref<TMailMessage> message = main_->ReadMessage(id);
        return message ? message->Subject() : std::string();
    }
    std::set<std::string> Listed() const {
        std::set<std::string> subjects;
        if (const TMLHolders::Holder holder = main_->Model().Holder())
            for (const auto& entry : holder->GetEntries()) subjects.insert(SubjectOf(IdOf(entry->Key())));
        return subjects;
    }

    // The user works in the main window, or in a list window if one is open.
    std::string UseWindow() {
        auto* window = FindWindow<TMsgListViewer>("MsgListViewer");
        TMessageListFrame& frame = window && Random(2) == 0 ? window->Frame() : *main_;
        TXTreeView& list = frame.Tree();
        frame.window()->activateWindow();
        list.setFocus();
        EXPECT_TRUE(Soon([&] { return list.hasFocus(); }));
        const TXTVNodes& nodes = list.Nodes();
        std::string done = &frame == main_ ? "main window: " : "list window: ";
        switch (Random(8)) {
            case 0:
            case 1:
            case 2:
                if (nodes.RowCount() > 0) list.SelectNode(nodes.RowToNode(Random(nodes.RowCount())));
                done += "click";
                break;
            case 3:
                QTest::keyClick(&list, Qt::Key_Down);
                done += "down";
                break;
            case 4:
                QTest::keyClick(&list, Qt::Key_Space);
                done += "space";
                break;
            case 5:
            case 6:
                for (const MessageId message : frame.Model().GetSelectedMessages())
                    wanted_[SubjectOf(message)].isDeleted = true;
                QTest::keyClick(&list, Qt::Key_Delete);
                done += "delete";
                break;
            default:
                if (!window) QTest::keyClick(&list, Qt::Key_Return);
                done += "open";
        }
        const std::string chosen = SubjectOf(frame.CurrentMessage());
        if (!chosen.empty()) wanted_[chosen].isRead = true;
        return done + ", now at " + chosen;
    }

    // Returns a script, often about the message that the user is reading.
    std::string UsePhone() {
        std::vector<std::string> there;
        for (const auto& [subject, wanted] : wanted_)
            if (wanted.box == "INBOX" && !wanted.isDeleted) there.push_back(subject);
        const std::string current = SubjectOf(main_->CurrentMessage());
        if (there.size() < 4) return Add() + "; " + Add();
        const std::string subject = Random(2) == 0 && std::ranges::count(there, current) > 0
                                        ? current
                                        : there[static_cast<std::size_t>(Random(int(there.size())))];
        Wanted& wanted = wanted_[subject];
        const auto change = [&](const char* flag) {
            return "store('INBOX', '" + subject + "', '+FLAGS', r'" + flag + "')";
        };
        switch (Random(6)) {
            case 0:
                return Add();
            case 1:
                wanted.isRead = true;
                return change("\\Seen");
            case 2:
                wanted.isAnswered = true;
                return change("\\Answered");
            case 3:
                wanted.box = "Work";
                return "ok(imap.select('INBOX')); ok(imap.uid('MOVE', ok(imap.uid('SEARCH', 'SUBJECT', '" +
                       subject + "'))[0].decode(), 'Work'))";
            default:
                wanted.box = "";
                return change("\\Deleted") + "; ok(imap.expunge())";
        }
    }

    // Compares the server with what was wanted.
    std::string FindSurprise(const std::string& shown) {
        std::istringstream boxes(shown);
        std::map<std::string, std::set<std::string>> present;
        std::string box = "INBOX", word;
        while (boxes >> word) {
            if (word == "|") {
                box = "Work";
                continue;
            }
            const std::string subject = word.substr(0, word.find(':')), flags = word.substr(word.find(':'));
            const Wanted& wanted = wanted_[subject];
            present[box].insert(subject);
            const auto has = [&](char flag) { return flags.find(flag) != flags.npos; };
            if (has('S') && !wanted.isRead) return subject + " was marked as read";
            if (has('A') && !wanted.isAnswered) return subject + " was marked as answered";
            if (has('D') && !wanted.isDeleted) return subject + " was deleted";
            if (wanted.box != box && !wanted.isDeleted) return subject + " is in " + box;
        }
        for (const auto& [subject, wanted] : wanted_)
            if (!wanted.box.empty() && !wanted.isDeleted && !present[wanted.box].contains(subject))
                return subject + " is not in " + wanted.box;
        return "";
    }
    std::string RunOnPhone(const std::string& script) {
        return server_->Python(script + "\nshow('INBOX'); print(' | '); show('Work')");
    }

    std::mt19937 random_;
    int last_ = 0;
    std::map<std::string, Wanted> wanted_;
    std::optional<ImapServer> server_;
    TestFolder home_;
    Program program_{home_};
    TMailFolder* inbox_ = nullptr;
    TMessageListFrame* main_ = nullptr;
};

TEST_P(SecondReader, NothingHappensToAMessageUnlessSomeoneWantsIt) {
    std::string steps;
    for (int step = NumberOf("VELORA_READER_STEPS", 40); step > 0; --step) {
        const std::string script = Random(2) == 0 ? UsePhone() : std::string("pass");
        steps += (script == "pass" ? UseWindow() : script) + "\n";
        ASSERT_EQ(FindSurprise(RunOnPhone(script)), "") << steps;
        if (Random(2) == 0) continue; // The next step may overtake the news from the server.
        ASSERT_TRUE(Soon([&] {
            std::set<std::string> expected;
            for (const auto& [subject, wanted] : wanted_)
                if (wanted.box == "INBOX" && !wanted.isDeleted) expected.insert(subject);
            return Listed() == expected;
        })) << steps;
    }
    // What has begun to read a message by now has read it when this one is read.
    const std::string script = Add(), subject = "m" + std::to_string(100 + last_);
    RunOnPhone(script);
    ASSERT_TRUE(Soon([&] { return Listed().contains(subject); }));
    for (const auto& entry : main_->Model().Holder()->GetEntries())
        if (SubjectOf(IdOf(entry->Key())) == subject) main_->SelectMessage(IdOf(entry->Key()));
    wanted_[subject].isRead = true;
    std::string shown;
    ASSERT_TRUE(Soon([&] {
        shown = RunOnPhone("pass");
        return shown.find(subject + ":S") != shown.npos;
    })) << steps;
    EXPECT_EQ(FindSurprise(shown), "") << steps;
}

INSTANTIATE_TEST_SUITE_P(, SecondReader, testing::Values(1u, 2u, 3u));

}
}
