#include <gtest/gtest.h>

#include <QMessageBox>
#include <QTimer>
#include <chrono>
#include <cstdlib>
#include <map>
#include <random>
#include <sstream>

#include "editor/EditorFeature.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "imap/folders/TreeSync.h"
#include "msglist/list/ListWindow.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/MessageLists.h"
#include "net/ui/MailService.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "support/Program.h"
#include "support/net/ImapServer.h"
#include "support/net/ProviderServer.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

// Ann reads, sorts and answers her mail here and on her phone at the same time. Whatever both do, no message
// may become read or answered, or leave its folder, unless one of them or a rule wanted that for this very
// message.
//
// VELORA_READER_STEPS makes longer runs, and VELORA_READER_SEED chooses others.
namespace mailer::msglist {
namespace {

using net::testing::ImapServer;
using net::testing::ProviderServer;

int NumberOf(const char* variable, int other) {
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : other;
}

struct Day {
    std::string server; // "dovecot", or a profile of the provider's server.
    unsigned seed;
};

class SecondReader : public testing::TestWithParam<Day> {
protected:
    static constexpr const char* kGone = ""; // In the Trash, or nowhere.
    // What may have happened to a message.
    struct Wanted {
        bool isRead = false, isAnswered = false;
        std::set<std::string> boxes{"INBOX"};

        bool IsSurelyIn(const std::string& box) const { return boxes == std::set{box}; }
    };

    void SetUp() override {
        random_.seed(static_cast<unsigned>(NumberOf("VELORA_READER_SEED", 0)) + GetParam().seed);
        if (IsProvider()) {
            provider_.emplace(GetParam().server);
        } else {
            MAILER_NEEDS_SERVER("dovecot");
            dovecot_.emplace("dovecot");
            RunOnPhone("create('Work')");
        }
        std::string script = "pass";
        for (int i = 0; i < 12; ++i) script += "; " + Add();
        RunOnPhone(script);
        ASSERT_TRUE(program_.Started());
        Services& services = program_.Run().GetServices();
        services.settings.Set<"Ticker/ShowMode">(0); // Here, it would take the focus.
        account_ = *services.store.AddAccount("Ann");
        SetAccount(*account_);
        ASSERT_TRUE(AddRule());
        auto& mail = services.interfaces.Get<MailService>();
        mail.Context().filesSentMail = [this](auto, auto) { return GetParam().server != "small"; };
        program_.Run().Begin();
        services.selection.SelectFolder(services.store.Folders(*account_).Inbox());
        services.settings.Set<"Viewer/Show Messages List">(true);
        main_ = &services.interfaces.Find<MessageLists>()->MainFrame();
        program_.Window().activateWindow();
        // Not everything can be done to a message that the phone has taken away.
        notices_.callOnTimeout([this] {
            auto* notice = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            if (!notice) return;
            steps_ += "notice: " + notice->text().toStdString() + "\n";
            notice->reject();
        });
        notices_.start(std::chrono::milliseconds(50));
        GetMail(); // Lists the folders.
        ASSERT_TRUE(Soon([&] { return Work() && Listed().size() == 12; }));
    }
    void SetAccount(TUser& account) const {
        using namespace AccountProperty;
        account.Set(Protocol, static_cast<int>(MailProtocol::Imap));
        account.Set(MailServer, IsProvider() ? ProviderServer::kHost : ImapServer::kHost);
        account.Set(ImapPort, IsProvider() ? provider_->ImapPort() : dovecot_->Port());
        account.Set(ReceiveConnection, 0);
        account.Set(PlainLoginAllowed, true);
        account.Set(MarkReadDelay, 0);
        account.Set(FromAddress, "ann@mail.test");
        account.SetUserName(ImapServer::kUser);
        account.SetPassword(ImapServer::kPassword);
        if (!IsProvider()) return;
        const auto del =
            GetParam().server == "gmail" ? mailer::DeleteMode::ToTrash : mailer::DeleteMode::MarkOnly;
        account.Set(AccountProperty::DeleteMode, static_cast<int>(del)); // As the wizard sets it.
        account.Set(SmtpHost, ProviderServer::kHost);
        account.Set(SmtpPort, provider_->SmtpPort());
        account.Set(SendConnection, 0);
        account.Set(SmtpAuth, false);
    }
    // New mail about something urgent goes to "Work".
    Status AddRule() {
        auto& offices = program_.Run().GetServices().interfaces.Get<filters::SortingOffices>();
        const std::string path = GetParam().server == "small" ? "Inbox\\5CWork" : "Work",
                          text = "beginFilter\nName: r\nFilter: 0`4`0`urgent\nMoveMessage folder " + path +
                                 "\nIsActive\nendFilter\n";
        std::string_view rest = text;
        const auto rule = std::make_shared<filters::TMessageFilter>();
        filters::ReadRuleText(*rule, rest, offices.TextContext());
        return offices.SetFilterList(*account_, filters::RuleSetKind::Incoming,
                                     filters::TMsgFilterList({{rule, 0}}));
    }

    bool IsProvider() const { return GetParam().server != "dovecot"; }
    std::string WorkName() const { return GetParam().server == "small" ? "INBOX.Work" : "Work"; }
    TMailFolder* Work() const {
        return imap::FindImapFolder(program_.Run().GetServices().store.Folders(*account_), WorkName());
    }
    // Not every server tells what the phone does.
    void GetMail() {
        program_.Run().GetServices().interfaces.Get<MailService>().Checkers().CheckMail(*account_, true);
    }
    int Random(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

    std::string Add() {
        const std::string subject = "m" + std::to_string(100 + ++last_);
        const bool isUrgent = main_ && Random(4) == 0;
        if (isUrgent) wanted_[subject].boxes.insert("Work");
        wanted_[subject];
        return "add('INBOX', '" + subject + (isUrgent ? "', body='urgent')" : "')");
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
    bool ShowsWhatIsThere() const {
        const std::set<std::string> listed = Listed();
        return std::ranges::all_of(wanted_, [&](const auto& entry) {
            const auto& [subject, wanted] = entry;
            return wanted.boxes.contains("INBOX") ? !wanted.IsSurelyIn("INBOX") || listed.contains(subject)
                                                  : !listed.contains(subject);
        });
    }

    static void FocusList(TMessageListFrame& frame) {
        EXPECT_TRUE(Soon([&] { // A notice may come in between.
            frame.window()->activateWindow();
            frame.Tree().setFocus();
            return frame.Tree().hasFocus();
        }));
    }

    // The user works in the main window, or in a list window if one is open.
    std::string UseWindow() {
        auto* window = FindWindow<TMsgListViewer>("MsgListViewer");
        TMessageListFrame& frame = window && Random(2) == 0 ? window->Frame() : *main_;
        TXTreeView& list = frame.Tree();
        FocusList(frame);
        const TXTVNodes& nodes = list.Nodes();
        std::string done = &frame == main_ ? "main window: " : "list window: ";
        const std::vector<MessageId> selected = frame.Model().GetSelectedMessages();
        switch (Random(IsProvider() ? 10 : 9)) {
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
                for (const MessageId message : selected) wanted_[SubjectOf(message)].boxes.insert(kGone);
                QTest::keyClick(&list, Qt::Key_Delete);
                done += "delete";
                break;
            case 7:
                if (!window) QTest::keyClick(&list, Qt::Key_Return);
                done += "open";
                break;
            case 8:
                for (const MessageId message : selected) wanted_[SubjectOf(message)].boxes.insert("Work");
                frame.Actions().Transfer(selected, *Work(), true);
                // Then the next one is selected.
                EXPECT_TRUE(Soon([&] {
                    const std::vector<MessageId> now = frame.Model().GetSelectedMessages();
                    return selected.empty() || now != selected;
                }));
                done += "move";
                break;
            default:
                if (selected.size() == 1) Reply(list, selected.front());
                done += "reply";
        }
        const std::string chosen = SubjectOf(frame.CurrentMessage());
        if (!chosen.empty()) wanted_[chosen].isRead = true;
        return done + ", now at " + chosen;
    }
    void Reply(QWidget& list, MessageId message) {
        const auto& editors =
            program_.Run().GetServices().interfaces.Get<editor::EditorFeature>().OpenEditorList();
        const auto isOpen = [](const auto& each) { return !each.window->IsFinished(); };
        wanted_[SubjectOf(message)].isAnswered = true;
        ++replies_;
        QTest::keyClick(&list, Qt::Key_R, Qt::ControlModifier);
        ASSERT_TRUE(Soon([&] {
            return std::ranges::any_of(editors, isOpen) && editors.back().window->isActiveWindow() &&
                   editors.back().window->focusWidget();
        }));
        QWidget& text = *editors.back().window->focusWidget();
        QTest::keyClicks(&text, "Yes");
        QTest::keyClick(&text, Qt::Key_Return, Qt::ControlModifier);
        ASSERT_TRUE(Soon([&] { return std::ranges::none_of(editors, isOpen); }));
    }

    // Returns a script, often about the message that the user is reading.
    std::string UsePhone() {
        std::vector<std::string> there;
        for (const auto& [subject, wanted] : wanted_)
            if (wanted.IsSurelyIn("INBOX")) there.push_back(subject);
        const std::string current = SubjectOf(main_->CurrentMessage());
        if (there.size() < 4) return Add() + "; " + Add();
        const std::string subject = Random(2) == 0 && std::ranges::count(there, current) > 0
                                        ? current
                                        : there[static_cast<std::size_t>(Random(int(there.size())))];
        Wanted& wanted = wanted_[subject];
        switch (Random(6)) {
            case 0:
                return Add();
            case 1:
                wanted.isRead = true;
                return "mark('INBOX', '" + subject + "', r'\\Seen')";
            case 2:
                wanted.isAnswered = true;
                return "mark('INBOX', '" + subject + "', r'\\Answered')";
            case 3:
                wanted.boxes = {"Work"};
                return "move('INBOX', '" + subject + "', '" + WorkName() + "')";
            default:
                wanted.boxes = {kGone};
                return "delete('INBOX', '" + subject + "')";
        }
    }

    // Compares the server with what was wanted.
    std::string FindSurprise(const std::string& shown) {
        std::istringstream words(shown);
        std::map<std::string, std::set<std::string>> present;
        std::string box = "INBOX", word;
        while (words >> word) {
            if (word == "|") {
                box = "Work";
                continue;
            }
            const std::string subject = word.substr(0, word.find(':')), flags = word.substr(word.find(':'));
            const Wanted& wanted = wanted_[subject];
            const auto has = [&](char flag) { return flags.find(flag) != flags.npos; };
            if (has('S') && !wanted.isRead) return subject + " was marked as read";
            if (has('A') && !wanted.isAnswered) return subject + " was marked as answered";
            if (has('D') && wanted.IsSurelyIn(box)) return subject + " was deleted";
            if (!wanted.boxes.contains(box)) return subject + " is in " + box;
            if (!has('D') && !present[subject].insert(box).second) return subject + " is twice in " + box;
        }
        for (const auto& [subject, wanted] : wanted_)
            if (!wanted.boxes.contains(kGone) && present[subject].empty()) return subject + " is gone";
        return "";
    }
    std::string RunOnPhone(const std::string& script) const {
        return provider_ ? provider_->Python(script) : dovecot_->Python(script);
    }
    std::string RunAndShow(const std::string& script) const {
        return RunOnPhone(script + "\nshow('INBOX'); print(' | '); show('" + WorkName() + "')");
    }

    std::mt19937 random_;
    int last_ = 0, replies_ = 0;
    std::map<std::string, Wanted> wanted_;
    std::optional<ImapServer> dovecot_;
    std::optional<ProviderServer> provider_;
    TestFolder home_;
    mutable Program program_{home_};
    Ref<TUser> account_;
    TMessageListFrame* main_ = nullptr;
    QTimer notices_;
    std::string steps_;
};

TEST_P(SecondReader, NothingHappensToAMessageUnlessSomeoneWantsIt) {
    std::string& steps = steps_;
    for (int step = NumberOf("VELORA_READER_STEPS", 40); step > 0; --step) {
        const std::string script = Random(2) == 0 ? UsePhone() : std::string("pass");
        steps += (script == "pass" ? UseWindow() : script) + "\n";
        ASSERT_EQ(FindSurprise(RunAndShow(script)), "") << steps;
        if (Random(2) == 0) continue; // The next step may overtake the news from the server.
        GetMail();
        ASSERT_TRUE(Soon([&] { return ShowsWhatIsThere(); })) << steps;
    }
    // What has begun to read a message by now has read it when this one is read.
    const std::string subject = "last";
    wanted_[subject].isRead = true;
    RunOnPhone("add('INBOX', 'last')");
    GetMail();
    ASSERT_TRUE(Soon([&] { return Listed().contains(subject); }));
    FocusList(*main_); // Nothing is read while no window is active, such as after a reply here.
    for (const auto& entry : main_->Model().Holder()->GetEntries())
        if (SubjectOf(IdOf(entry->Key())) == subject) main_->SelectMessage(IdOf(entry->Key()));
    std::string shown;
    ASSERT_TRUE(Soon([&] {
        shown = RunAndShow("pass");
        return shown.find(subject + ":S") != shown.npos;
    })) << steps;
    EXPECT_EQ(FindSurprise(shown), "") << steps;
    if (!IsProvider()) return;
    // Each reply has left once, and is in Sent once.
    const std::string once = std::to_string(replies_) + " " + std::to_string(replies_);
    EXPECT_TRUE(Soon([&] {
        shown = RunOnPhone("print(len(sent_mail), len(find_mailbox(profile.sent).entries), end='')");
        return shown == once;
    })) << shown
        << " in place of " << once << "\n"
        << steps;
}

INSTANTIATE_TEST_SUITE_P(, SecondReader,
                         testing::Values(Day{"dovecot", 1}, Day{"dovecot", 2}, Day{"dovecot", 3},
                                         Day{"gmail", 4}, Day{"exchange", 5}, Day{"yahoo", 6},
                                         Day{"icloud", 7}, Day{"small", 8}, Day{"zoho", 9}),
                         [](const auto& test) {
                             return test.param.server + std::to_string(test.param.seed);
                         });

class Refused : public SecondReader {};
INSTANTIATE_TEST_SUITE_P(, Refused, testing::Values(Day{"gmail", 1}, Day{"exchange", 1}, Day{"icloud", 1}),
                         [](const auto& test) { return test.param.server; });

TEST_P(Refused, WhatStaysIsSelectedAgainAndItsNeighbourIsNotRead) {
    const std::string refusal = "refuse(command, 'NO [OVERQUOTA] Quota exceeded')\n";
    const std::function<void(MessageId)> removals[] = {
        [&](MessageId message) { main_->Actions().Transfer({message}, *Work(), true); },
        [&](MessageId) { QTest::keyClick(&main_->Tree(), Qt::Key_Delete); },
    };
    for (const auto& remove : removals) {
        const auto& entries = main_->Model().Holder()->GetEntries();
        const MessageId message = IdOf(entries[entries.size() / 2]->Key());
        main_->SelectMessage(message);
        const std::string subject = SubjectOf(message);
        wanted_[subject].isRead = true;
        ASSERT_TRUE(Soon([&] { return RunAndShow("pass").find(subject + ":S") != std::string::npos; }));
        RunOnPhone("for command in 'UID MOVE', 'UID COPY', 'UID STORE':\n    " + refusal);
        FocusList(*main_);
        steps_.clear();
        const auto start = std::chrono::steady_clock::now();
        remove(message);
        EXPECT_NE(main_->CurrentMessage(), message);
        // A mark for deletion takes effect here at once, so the next message may be read before the refusal.
        const bool isMarked = &remove != &removals[0] && GetParam().server != "gmail";
        if (isMarked) wanted_[SubjectOf(main_->CurrentMessage())].isRead = true;
        ASSERT_TRUE(Soon([&] { return !steps_.empty(); })); // The notice.
        // After a late answer, which only a very busy computer gets here, the user has gone on reading.
        if (std::chrono::steady_clock::now() - start < std::chrono::seconds(5)) {
            EXPECT_TRUE(Soon([&] { return main_->CurrentMessage() == message; })) << steps_;
        }
        RunOnPhone("del interruptions[:]");
        GetMail();
        EXPECT_EQ(FindSurprise(RunAndShow("pass")), "") << steps_;
    }
}

}
}
