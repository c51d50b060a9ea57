/*
 * Drives a mail program in its own process with random user actions, and checks after each one
 * whether the Outboxes and the mail on a test server are what a small model predicts. Step picks
 * an action, whose method works the windows and makes the matching change in Model; Agrees then
 * waits for the program to come to rest and compares. Messages are recognised by the version text
 * in their subject, so the two sides share no identifiers. Editors keep iterators into the model's
 * list, so an entry must not be erased while an editor still needs it. Program and windows may be
 * replaced during a run, while the servers, the data folder and the model live on.
 */
#include <gtest/gtest.h>

#include <QLabel>
#include <QPushButton>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <list>
#include <random>
#include <sstream>
#include <tuple>

#include "core/platform/Clock.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "editor/controls/EditDriver.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/ui/MailService.h"
#include "organizer/ui/OrganizerContext.h"
#include "settings/account/AccountDraft.h"
#include "store/folders/MailStore.h"
#include "store/outbox/Outgoing.h"
#include "support/Program.h"
#include "support/UseServers.h"
#include "support/net/FaultyLink.h"
#include "support/net/ImapServer.h"
#include "support/net/MailServers.h"
#include "ui/definitions/Properties.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"

// The Outbox is used at random, with the commands of the windows, and against a real server. A model that
// knows nothing of the program says what must wait in each Outbox, and how often and in which version each
// message must have left.
//
// VELORA_OUTBOX_STEPS makes longer runs, and VELORA_OUTBOX_SEED chooses others.
namespace mailer {
namespace {

namespace fs = std::filesystem;
using editor::TMsgEditor;

constexpr int kAccounts = 2;

// Names one text of one message: 3.7 is message 3 with text number 7. The written form goes into
// subject and body, so that a row in a folder or a file on the server can be matched with the
// model. The ordering makes it usable as a map key.
struct Version {
    int message = 0, number = 0;
    bool isRefused = false; // The server does not know the recipient.
    auto operator<=>(const Version&) const = default;
    std::string Text() const {
        return std::to_string(message) + "." + std::to_string(number) + (isRefused ? "x" : "");
    }
    // "3.7x" fills three fields and sets isRefused, while "3.7" fills two and leaves mark at 0.
    // Another character after the number, such as the line end in a raw mail, is read but does not
    // count. With fewer than two fields the text is no version, and the result is empty.
    static std::optional<Version> Parse(const std::string& text) {
        Version version;
        char mark = 0;
        const int fields = std::sscanf(text.c_str(), "%d.%d%c", &version.message, &version.number, &mark);
        version.isRefused = mark == 'x';
        return fields >= 2 ? std::optional(version) : std::nullopt;
    }
};

// ---- The model

enum class State { Draft, Postponed, Queued };

// An entry describes the stored copy in the Outbox, not the text in the editor, which may be
// newer. Closing without saving therefore falls back to this version.
struct Outgoing {
    int account = 0;
    Version version;
    State state = State::Draft;
    bool isOpen = false; // in an editor
    bool isDue = false;  // Its time came while it was open.
};

struct Model {
    std::list<Outgoing> outbox;
    // Counts by version, so that sending an outdated text shows up as well as sending a text
    // twice.
    std::map<Version, int> left;

    // Sends the message if it can go. A refused or open one stays as Queued; otherwise the entry
    // is erased, and the caller's iterator is invalid afterwards. Callers that close an editor
    // must clear isOpen first, or the message would stay.
    void Leave(std::list<Outgoing>::iterator message) {
        message->state = State::Queued;
        message->isDue = false;
        if (message->version.isRefused || message->isOpen) return;
        ++left[message->version];
        outbox.erase(message);
    }
    // The iterator is advanced before act runs, because act may erase the entry it is given.
    void ForEach(const std::function<void(std::list<Outgoing>::iterator)>& act) {
        for (auto each = outbox.begin(); each != outbox.end();) act(each++);
    }
    void SendAll() {
        ForEach([&](auto each) {
            if (each->state == State::Queued && !each->isOpen) Leave(each);
        });
    }
    // A postponed message that is open cannot go yet, so its time is remembered in isDue and
    // CloseUnchanged makes up for it. A refused one that is not open becomes Queued and stays.
    void PassTime() {
        ForEach([&](auto each) {
            if (each->state != State::Postponed) return;
            each->isDue = each->isOpen;
            if (!each->isOpen) Leave(each);
        });
    }
    // The editor closes without storing anything, so the old version counts again. If it fell due
    // meanwhile it leaves now, and the iterator may be invalid after the call.
    void CloseUnchanged(std::list<Outgoing>::iterator message) {
        message->isOpen = false;
        if (message->isDue) Leave(message);
    }
    // After a crash nothing is open, and what is overdue leaves as soon as time is looked at.
    void Crash() {
        for (Outgoing& each : outbox) each.isOpen = each.isDue = false;
    }

    using Waiting = std::multiset<std::tuple<int, std::string, State>>;
    // A multiset, because the same version can wait twice in one account, for instance after a
    // sent message was copied to the other account and later dragged back.
    Waiting GetWaiting() const {
        Waiting waiting;
        for (const Outgoing& each : outbox) waiting.emplace(each.account, each.version.Text(), each.state);
        return waiting;
    }
};

// Writes an entry as account, version and state: " B:3.7xP" is the refused version 3.7 postponed
// in the second account. The letters DPQ follow the order of State, so a new state needs its
// letter at the same place.
std::ostream& operator<<(std::ostream& out, const Model::Waiting& waiting) {
    for (const auto& [account, version, state] : waiting)
        out << " " << "AB"[account] << ":" << version << "DPQ"[static_cast<int>(state)];
    return out;
}

// ---- The program and its user

class OutboxModel : public ::testing::TestWithParam<unsigned> {
protected:
    // A message as the program has it in a folder. It is a snapshot: the id names the record, but
    // later actions do not update the other fields.
    struct Row {
        MessageId id;
        int account;
        Version version;
        State state;
    };
    // An open editor as the test knows it. version is the text now in the window, and isModified
    // says that it has not been stored. stored is empty until the first save and then points to
    // the entry in the model; list iterators stay valid while other entries come and go.
    struct Editor {
        QPointer<TMsgEditor> window;
        int account;
        Version version;
        bool isModified;
        std::optional<std::list<Outgoing>::iterator> stored;
    };

    void SetUp() override {
        MAILER_NEEDS_MAIL_SERVERS();
        servers_.emplace();
        imap_.emplace("dovecot"); // without the mail that arrives
        link_.emplace(servers_->GetPorts().smtp);
        // A command may block in the event loop of a modal box, so the answer has to come from a
        // timer, which still fires there. It starts before the program, so that boxes during its
        // start are answered too.
        boxes_.callOnTimeout([this] { AnswerBox(); });
        boxes_.start(1);
        Start();
        for (int i = 0; i < kAccounts; ++i) {
            TUser& account = **services_->store.AddAccount(kNames[i]);
            UseServers(account, *servers_);
            // Mail goes through the link instead of straight to the SMTP server, which lets the
            // test hold or cut the connection at a chosen reply.
            account.Set(AccountProperty::SmtpPort, link_->Port());
            account.Set(AccountProperty::CombinedDelivery, false);
            account.Set(AccountProperty::FromAddress, std::string(kNames[i]) + "@mail.test");
            if (i == kRemote) {
                account.Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
                account.Set(AccountProperty::ImapPort, imap_->Port());
                // This account logs in to the IMAP server with one user and to the SMTP server
                // with another, hence the second set of credentials below.
                account.SetUserName(net::testing::ImapServer::kUser);
                account.SetPassword(net::testing::ImapServer::kPassword);
                account.Set(AccountProperty::SmtpOwnLogin, true);
                account.Set(AccountProperty::SmtpUser, std::string(net::testing::MailServers::kUser));
                account.SetSmtpPassword(net::testing::MailServers::kPassword);
            }
            ASSERT_TRUE(account.SaveSettings());
        }
        services_->settings.Set<"Editor/Autosave">(0);
        services_->features.Begin();
        // Seeds 1 and 3 begin with the remote Outbox on the IMAP server, seed 2 with a local one.
        // The model is still empty here, so the switch must succeed.
        if (GetParam() % 2 == 1) SwitchOutbox();
    }

    // Also used by Restart. The data in home_ survives, but services_ belongs to the program
    // object and must be fetched anew each time.
    void Start() {
        program_.emplace(*home_);
        ASSERT_TRUE(program_->Started());
        services_ = &program_->Run().GetServices();
        program_->Window().resize(1100, 800);
        services_->settings.Set<"Ticker/ShowMode">(0);
    }

    // Accounts and folders are looked up on each call rather than kept, since a restart replaces
    // the objects behind them.
    TUser& Account(int account) const { return *services_->store.Accounts().FindUser(kNames[account]); }
    FolderTree& Folders(int account) const { return services_->store.Folders(Account(account)); }
    msglist::TMessageListFrame& List() const {
        return services_->interfaces.Find<msglist::MessageLists>()->MainFrame();
    }

    // ---- What the user sees

    std::vector<Row> Rows(TMailFolder& folder, int account, bool deleted = false) const {
        std::vector<Row> rows;
        const RowSelection present{.exclude = MessageFlag::GoneFromServer};
        EXPECT_TRUE(folder.Handle()->OpenBase()->ForEach(present, [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            const std::optional<Version> version =
                Version::Parse(std::string(row.Text(MessageField::RawSubject)));
            // Live records are skipped when deleted ones are wanted, and the other way round. Mail
            // whose subject is no version is ignored.
            if (record.Live() == deleted || !version) return true;
            rows.push_back({{folder.Number(), record.number},
                            account,
                            *version,
                            record.Is(MessageFlag::Delayed)  ? State::Postponed
                            : record.Is(MessageFlag::Parked) ? State::Draft
                                                             : State::Queued});
            return true;
        }));
        return rows;
    }
    std::vector<Row> Waiting() const {
        std::vector<Row> rows;
        for (int i = 0; i < kAccounts; ++i)
            std::ranges::copy(Rows(*Folders(i).Outbox(), i), std::back_inserter(rows));
        return rows;
    }
    // Reads the mail that the server has got since the last call.
    const std::map<Version, int>& Arrived() {
        // File names already in seen_ are skipped, so a mail counts once however often this is
        // polled. Two files with the same version count as two deliveries.
        for (const fs::path& file : servers_->GetMailFiles()) {
            if (!seen_.insert(file.filename()).second) continue;
            std::ifstream input(file);
            const std::string text(std::istreambuf_iterator<char>(input), {});
            const std::size_t subject = text.find("\nSubject: ");
            const std::optional<Version> version = Version::Parse(text.substr(subject + 10, 40));
            EXPECT_TRUE(version) << text;
            if (!version) continue;
            ++arrived_[*version];
            // The body must carry the same version as the subject, or the program has mixed two
            // states of a message.
            EXPECT_NE(text.find("text " + version->Text()), text.npos) << text;
        }
        return arrived_;
    }

    // While this holds, a folder may be halfway through a change, and a comparison would say
    // nothing. Both running SMTP jobs and editors that are still storing count.
    bool IsBusy() const {
        for (const auto& job : services_->connections.Jobs())
            if (job->Kind() == "smtp" && !job->HasEnded()) return true;
        return std::ranges::any_of(editors_, [](const Editor& each) {
            return each.window && each.window->Storing().Session().IsBusy();
        });
    }
    // Compares the program with the model once everything has come to rest.
    ::testing::AssertionResult Agrees() {
        Model::Waiting waiting;
        const auto agrees = [&] {
            Arrived();
            if (IsBusy()) return false;
            waiting.clear();
            for (const Row& row : Waiting()) waiting.emplace(row.account, row.version.Text(), row.state);
            // arrived_ and left both grow over the whole run and hold no zero counts, so plain
            // equality finds lost, repeated and outdated mail alike.
            return waiting == model_.GetWaiting() && arrived_ == model_.left;
        };
        // The condition is polled while events are processed, and passes as soon as it holds. A
        // real difference is reported only after both waits, about 20 seconds.
        for (int tries = 0; tries < 2; ++tries)
            if (QTest::qWaitFor(agrees, kPatience)) return ::testing::AssertionSuccess();
        std::ostringstream text;
        // Arrived versions are listed if their count differs from the model's; those that should
        // have left but never arrived follow as missing. The log of steps shows how it came about.
        text << "waiting:" << waiting << "\nexpected:" << model_.GetWaiting() << "\nleft:";
        for (const auto& [version, count] : arrived_)
            if (const auto found = model_.left.find(version);
                found == model_.left.end() || found->second != count)
                text << " " << version.Text() << " " << count << " times";
        text << "\nmissing:";
        for (const auto& [version, count] : model_.left)
            if (!arrived_.contains(version)) text << " " << version.Text();
        return ::testing::AssertionFailure()
               << text.str() << (IsBusy() ? "\nstill busy" : "") << "\nafter" << log_;
    }

    // ---- What the user does

    void AnswerBox() {
        QWidget* box = QApplication::activeModalWidget();
        if (!box) return;
        // The last label with text wins. The text is kept for failure messages, and SwitchOutbox
        // looks in it for the expected notice.
        for (const QLabel* label : box->findChildren<QLabel*>())
            if (!label->text().isEmpty()) boxText_ = label->text().toStdString();
        // The wished button is tried first, then b1. If neither is visible, the box stays and the
        // next tick tries again.
        for (const char* name : {answer_, "b1"})
            if (auto* button = box->findChild<QPushButton*>(QLatin1String(name));
                button && button->isVisible()) {
                // A special answer is good for one box. It is reset before the click, because the
                // click may lead straight to another box.
                answer_ = "b1";
                return button->click();
            }
    }

    // The range must not be empty, as the size is the divisor. std::next also allows lists, which
    // have no random access.
    template <class Range>
    auto Pick(Range& range) {
        return std::next(range.begin(), static_cast<std::ptrdiff_t>(random_() % range.size()));
    }
    bool Chance(int percent) { return static_cast<int>(random_() % 100) < percent; }
    void Log(const std::string& step) { log_ += "\n  " + step; }

    // Finds the entry that a row stands for, or the end of the list. Equal entries are
    // interchangeable, so the first will do. It must be called before the action changes the
    // entry's state or opens it, or the row no longer matches.
    std::list<Outgoing>::iterator FindInModel(const Row& row) {
        return std::ranges::find_if(model_.outbox, [&](const Outgoing& each) {
            return !each.isOpen && each.account == row.account && each.version == row.version &&
                   each.state == row.state;
        });
    }
    // Returns a message of an Outbox that no editor has.
    std::optional<Row> PickWaiting() {
        // The messages come from the program, not from the model, so that the action has a real id
        // to work on. Stored copies of open editors are left out, as UseEditor deals with those.
        std::vector<Row> rows = Waiting();
        std::erase_if(rows, [&](const Row& row) {
            return std::ranges::any_of(editors_, [&](const Editor& each) {
                const auto& copy = each.window->Storing().Session().StoredCopy();
                return copy.folder && MessageId{copy.folder->FolderNumber(), copy.number} == row.id;
            });
        });
        return rows.empty() ? std::nullopt : std::optional(*Pick(rows));
    }

    // The number runs on across messages, so no two texts are the same: message 2 may go from 2.2
    // to 2.5 if others were written in between. The model is untouched until Store.
    void Write(Editor& each) {
        each.version.number = ++lastVersion_;
        const QString text = QString::fromStdString(each.version.Text());
        each.window->Header().SetHeaderFieldText("Subject", text);
        each.window->Body().SetText("text " + text + "\n");
        each.isModified = true;
    }
    // Takes the number of editors open before the command and waits until there are more that are
    // not finished. The new one is the last in the list; null means that none came in time.
    TMsgEditor* WaitForEditor(std::size_t before) const {
        const auto& open = services_->interfaces.Find<editor::EditorFeature>()->OpenEditorList();
        const auto count = [&] {
            return static_cast<std::size_t>(
                std::ranges::count_if(open, [](const auto& each) { return !each.window->IsFinished(); }));
        };
        return Soon([&] { return count() > before; }) ? open.back().window.get() : nullptr;
    }
    void Compose() {
        // About 15 in 100 messages go to a recipient the server rejects, and are marked with x for
        // good. The message is not in the model yet, because nothing has been stored.
        Editor editor{.account = static_cast<int>(random_() % kAccounts),
                      .version = {.message = ++lastMessage_, .isRefused = Chance(15)}};
        const char* to = editor.version.isRefused ? "unknown@mail.test" : "bob@mail.test";
        services_->interfaces.Find<MessageEditors>()->Compose(
            {.account = Account(editor.account).Number(), .fields = {{"To", to}}, .templateText = ""});
        editor.window = WaitForEditor(editors_.size());
        ASSERT_TRUE(editor.window);
        Write(editor);
        Log("compose " + editor.version.Text());
        editors_.push_back(editor);
    }
    void Open() {
        const std::optional<Row> row = PickWaiting();
        if (!row || editors_.size() >= 3) return;
        Log("open " + row->version.Text());
        services_->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::Edit, {row->id}, {});
        // The entry is looked up while it still counts as closed, since FindInModel passes over
        // open ones; only then is it marked as open.
        Editor editor{WaitForEditor(editors_.size()), row->account, row->version, false, FindInModel(*row)};
        ASSERT_TRUE(editor.window) << boxText_ << log_;
        (*editor.stored)->isOpen = true;
        editors_.push_back(editor);
    }

    // Notes that the editor has stored its text.
    Outgoing& Store(Editor& each, State state) {
        // The first save adds an entry, and later ones overwrite it in place. If 2.2 was saved and
        // then 2.5, only 2.5 may still leave from this entry.
        if (!each.stored) {
            model_.outbox.push_back({.account = each.account});
            each.stored = std::prev(model_.outbox.end());
        }
        Outgoing& message = **each.stored;
        // The message counts as open until the caller says otherwise. isDue falls back to false,
        // so a postponed time that has passed no longer matters once a new text is stored.
        message = {each.account, each.version, state, true};
        each.isModified = false;
        return message;
    }
    void UseEditor() {
        if (editors_.empty()) return;
        const auto chosen = Pick(editors_);
        Editor& each = *chosen;
        // The delay is set before every command, so that one from an earlier use of the draft
        // cannot linger.
        const auto run = [&](NameId command, const char* delay) {
            each.window->ChangeDraft([&](editor::Draft& draft) { draft.options.delay = delay; });
            each.window->Commands().FindProperty(command)->Fire();
        };
        const std::string name = each.version.Text();
        bool closes = true;
        switch (random_() % 8) {
            case 0:
            case 1:
                Log("correct " + name);
                return Write(each);
            case 2:
                Log("save " + name);
                run("SaveMessage"_id, "");
                Store(each, State::Draft);
                closes = false;
                break;
            case 3: {
                const bool saves = Chance(50);
                Log((saves ? "close and save " : "close ") + name);
                // The answer must be set before close(), because the box appears and is answered
                // during that call.
                if (!saves) answer_ = "b2";
                each.window->close();
                // An unchanged text brings up no box that would use up the answer, so it is taken
                // back here. Otherwise b2 would go to some later box.
                if (!each.isModified) answer_ = "b1";
                if (each.isModified && saves)
                    Store(each, State::Draft).isOpen = false;
                else if (each.stored)
                    model_.CloseUnchanged(*each.stored);
                break;
            }
            case 4:
                Log("keep as draft " + name);
                run("Draft"_id, "");
                Store(each, State::Draft).isOpen = false;
                break;
            case 5:
                Log("queue " + name);
                run("Store"_id, "");
                Store(each, State::Queued).isOpen = false;
                break;
            case 6:
                Log("postpone " + name);
                run("Send"_id, "1d");
                Store(each, State::Postponed).isOpen = false;
                break;
            default:
                Log("send " + name);
                run("Send"_id, "");
                // Even a message that is sent at once is stored first. If refused, it stays as an
                // open queued entry; if not, it is closed and then leaves, in that order, because
                // Leave keeps open messages.
                Store(each, State::Queued);
                closes = !each.version.isRefused;
                if (closes) {
                    (*each.stored)->isOpen = false;
                    model_.Leave(*each.stored);
                }
                break;
        }
        // A refused message comes back in its editor.
        if (closes) {
            ASSERT_TRUE(Soon([&] { return !each.window || each.window->IsFinished(); })) << boxText_ << log_;
            // This ends the life of each as well. The stored iterator may already be invalid after
            // a send, so the editor must go now.
            editors_.erase(chosen);
        } else {
            ASSERT_TRUE(Soon([&] { return !each.window->Storing().Session().IsBusy(); })) << log_;
        }
    }

    // Selects a message in the list, as a click does.
    bool Select(const Row& row) {
        services_->selection.SelectFolder(services_->store.FindFolderByNumber(row.id.folder));
        return bool(Soon([&] {
            List().SelectMessage(row.id);
            return services_->selection.FocusedMessage() == row.id;
        }));
    }
    void UseList() {
        const std::optional<Row> row = PickWaiting();
        if (!row) return;
        // The entry is fetched before the list is used, while row and model still agree on the
        // state.
        const auto message = FindInModel(*row);
        ASSERT_TRUE(message != model_.outbox.end()) << log_;
        ASSERT_TRUE(Select(*row)) << log_;
        const std::string name = row->version.Text();
        switch (random_() % 6) {
            case 0:
                Log("delete " + name);
                List().Fire("MessageDelete"_id);
                model_.outbox.erase(message);
                break;
            case 1:
                Log("hold back " + name);
                List().Fire("MessageHoldBack"_id);
                message->state = State::Draft;
                break;
            case 2:
                Log("release " + name);
                List().Fire("MessageRelease"_id);
                message->state = State::Queued;
                break;
            case 3: {
                Log("copy to the other account " + name);
                const int other = 1 - row->account;
                List().Actions().Transfer({row->id}, *Folders(other).Outbox(), false);
                // The copy arrives as a draft whatever the original was. The same version now
                // exists twice: if 4.9 is sent from both accounts, the model expects it two times.
                model_.outbox.push_back({other, row->version, State::Draft});
                break;
            }
            // Two of the six choices end here. Moving the message out of the Outbox means that it
            // must not be sent any more.
            default:
                Log("drag out " + name);
                List().Actions().Transfer({row->id}, *Folders(row->account).Inbox(), true);
                model_.outbox.erase(message);
                break;
        }
    }
    // Brings back a message that was deleted, dragged out or sent.
    void BringBack() {
        const int account = static_cast<int>(random_() % kAccounts);
        FolderTree& folders = Folders(account);
        const bool undeletes = Chance(50);
        std::vector<Row> rows;
        // Deleted records are looked for in the Outbox itself, moved ones in the other folders of
        // the same account, some of which may not exist.
        if (undeletes)
            rows = Rows(*folders.Outbox(), account, true);
        else
            for (TMailFolder* folder : {folders.Inbox(), folders.Trash(), folders.Sent()})
                if (folder) std::ranges::copy(Rows(*folder, account), std::back_inserter(rows));
        if (rows.empty()) return;
        const Row row = *Pick(rows);
        Log((undeletes ? "undelete " : "drag back ") + row.version.Text());
        if (undeletes) List().SetBrowseDeleted(true);
        ASSERT_TRUE(Select(row)) << log_;
        // The list learns of a deletion a moment later, and would delete the message again.
        EXPECT_TRUE(Soon([&] {
            const auto* entry = List().Model().GetFirstSelectedMessage();
            return entry && entry->Is(MessageFlag::Deleted) == undeletes;
        })) << log_;
        if (undeletes)
            List().Fire("MessageUndelete"_id);
        else
            List().Actions().Transfer({row.id}, *folders.Outbox(), true);
        // A crash before the original is deleted would undo the move.
        const Ref<FolderHandle> source = services_->store.FindHandle(row.id.folder);
        EXPECT_TRUE(Soon([&] {
            const auto record = source->OpenBase()->GetRecord(row.id.number);
            return !record || record->Live() == undeletes;
        })) << boxText_;
        // Whatever the message was before, it returns as a draft and needs a new command to leave.
        // One that was already sent can thus rightly arrive a second time.
        model_.outbox.push_back({account, row.version, State::Draft});
        EXPECT_TRUE(Agrees());
        List().SetBrowseDeleted(false);
    }

    void SendAll() {
        Log("send all");
        program_->Window().Commands().FindProperty("AccountSendAllQueued"_id)->Fire();
        QCoreApplication::processEvents(); // The jobs are now listed, so that their end can be awaited.
        // The model sends at once, while the program may take a while. Agrees bridges the gap by
        // waiting.
        model_.SendAll();
    }
    // Whatever the user does to a message that the server is taking has no effect.
    void TouchWhileSending() {
        // Without a message that can really go out, the server would never send the awaited reply,
        // and the wait below would fail.
        if (std::ranges::none_of(model_.outbox, [](const Outgoing& each) {
                return each.state == State::Queued && !each.isOpen && !each.version.isRefused;
            }))
            return;
        // 354 is the SMTP reply that asks for the text of the message. Holding it keeps the
        // delivery open after the message has been claimed, but before its content is sent.
        link_->HoldWhenServerSends("354 ");
        SendAll();
        ASSERT_TRUE(Soon([&] { return link_->IsHolding(); })) << log_;
        // SendAll has already taken these messages out of the model, and it is not changed again
        // here. If an action did take effect, Agrees would find a mail missing or a message left
        // over.
        for (const Row& row : Waiting()) {
            const Ref<FolderHandle> outbox = Folders(row.account).Outbox()->Handle();
            // Messages that are not being sent at this moment are passed over, since an action on
            // them would have its normal effect.
            if (!OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending, *outbox, row.id.number)) continue;
            const unsigned choice = random_() % 4;
            // Hides the account names of the class inside this loop.
            constexpr const char* kNames[] = {"delete", "drag out", "hold back", "open"};
            Log(std::string(kNames[choice]) + " while it is being sent " + row.version.Text());
            if (choice == 3) {
                services_->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::Edit,
                                                                      {row.id}, {});
                continue;
            }
            ASSERT_TRUE(Select(row)) << log_;
            if (choice == 0) List().Fire("MessageDelete"_id);
            if (choice == 1) List().Actions().Transfer({row.id}, *Folders(row.account).Inbox(), true);
            if (choice == 2) List().Fire("MessageHoldBack"_id);
        }
        // The actions get time to do their work while the message is still held. Releasing at once
        // could let the delivery finish first.
        QTest::qWait(50);
        link_->Release();
    }
    // Takes the Outbox of an account to its server, or back. While there is mail in it, it stays.
    void SwitchOutbox() {
        const Ref<TUser> account(&Account(kRemote));
        const auto isOnServer = [&] { return Folders(kRemote).Outbox()->Handle()->IsServerFolder(); };
        // Open messages of the account count too, as their stored copies lie in the Outbox.
        const bool before = isOnServer(),
                   stays = std::ranges::count(model_.outbox, kRemote, &Outgoing::account) > 0;
        Log(before ? "keep the Outbox here" : "keep the Outbox on the server");
        AccountDraft draft(services_->store, account);
        draft.Set(AccountProperty::ImapServerOutbox, !before);
        draft.Set(AccountProperty::ImapOutboxPath, "Queue");
        // An old notice must not be taken for the answer to this switch.
        boxText_.clear();
        ASSERT_TRUE(draft.Apply());
        // With mail in the Outbox, the folder and the setting must both return to the old state
        // and the notice must appear. Without any, both must change and there must be no notice.
        EXPECT_TRUE(Soon([&] {
            const bool expected = stays ? before : !before;
            return isOnServer() == expected && account->Get(AccountProperty::ImapServerOutbox) == expected &&
                   stays == (boxText_.find("stays where it is") != std::string::npos);
        })) << log_;
    }
    // The line breaks before the server's answer, or the program is killed. Only the user can know whether
    // the message has arrived.
    void BreakLine() {
        const int account = static_cast<int>(random_() % kAccounts);
        const std::vector<Row> rows = Rows(*Folders(account).Outbox(), account);
        const auto first = std::ranges::find_if(
            rows, [&](const Row& row) { return row.state == State::Queued && !row.version.isRefused; });
        // Open editors rule this step out. The first queued message that the server accepts is the
        // one whose answer gets lost.
        if (first == rows.end() || !editors_.empty()) return;
        const bool kills = Chance(50);
        Log((kills ? "killed after " : "the line breaks after ") + first->version.Text());
        kills ? link_->HoldWhenServerSends("250 OK id=") : link_->CutWhenServerSends("250 OK id=");
        services_->selection.SelectFolder(Folders(account).Outbox());
        program_->Window().Commands().FindProperty("AccountSendMailCurrent"_id)->Fire();
        const auto message = FindInModel(*first);
        // The server has taken the mail, so it counts as left, yet the program never saw the reply
        // and must keep the message. As a draft it cannot go out again by itself; the user
        // decides.
        message->state = State::Draft;
        ++model_.left[message->version];
        if (!kills) return;
        // The kill must come after the server has accepted the mail but before its reply gets
        // through, so the restart waits for the link to hold it.
        ASSERT_TRUE(Soon([&] { return link_->IsHolding(); })) << log_;
        Restart(true);
    }
    void PassTime() {
        // A postponed message that the user has released still leaves at its time, if not before.
        SendAll();
        ASSERT_TRUE(Agrees());
        Log("two days pass");
        auto& scheduler = *services_->interfaces.Find<organizer::OrganizerContext>();
        organizer::TTaskWatcher watcher(scheduler.events, scheduler.classes, clock_, {});
        // Eight rounds of six hours make the two days. The tasks are looked at after 0, 6 and so
        // on up to 42 hours, so a delay of one day ends within the loop. The clock is not set back
        // afterwards.
        for (int i = 0; i < 8; ++i, clock_.Advance(std::chrono::hours(6))) {
            watcher.RunDue();
            EXPECT_TRUE(Soon([&] { return !watcher.HasRunningActions(); }));
        }
        model_.PassTime();
    }
    void Restart(bool isKilled) {
        Log(isKilled ? "kill" : "restart");
        const fs::path data = *home_ / "data", copy = *home_ / "copy";
        // A kill is imitated by copying the data while the program runs. The program is then
        // closed in an orderly way, but what it writes in doing so is thrown away when the copy
        // takes the place of the data.
        if (isKilled) {
            // A file that disappears meanwhile is a temporary one.
            std::error_code failure;
            // A failed copy is removed and begun again, until one goes through without an error.
            for (fs::copy(data, copy, fs::copy_options::recursive, failure); failure;
                 fs::copy(data, copy, fs::copy_options::recursive, failure))
                fs::remove_all(copy);
        } else {
            // The signal is raised from within the event loop, so exec() must already be running
            // when it arrives. It returns when the program quits.
            QTimer::singleShot(0, [] { std::raise(SIGTERM); });
            QCoreApplication::exec();
            for (Editor& each : editors_) {
                // On an orderly end, changed texts are expected to be kept as drafts. After a kill
                // they are lost, and the last stored version counts.
                if (each.isModified) Store(each, State::Draft);
            }
        }
        editors_.clear();
        program_.reset();
        if (isKilled) {
            fs::remove_all(data);
            fs::rename(copy, data);
        }
        // The link may still be holding the reply from BreakLine. It has to be open again before
        // the new program sends mail.
        link_->Release();
        model_.Crash();
        Start();
        services_->features.Begin();
        // Messages that fell due before the stop are still Postponed in the model after Crash, and
        // leave here.
        PassTime();
    }

    void Step() {
        // The bounds add up to 100, so a band's width is its chance in percent. With three editors
        // open, a value below 20 falls through to UseEditor instead. Of the last two values, 98
        // kills the program and 99 ends it normally.
        const unsigned step = random_() % 100;
        if (step < 20 && editors_.size() < 3)
            Compose();
        else if (step < 60)
            UseEditor();
        else if (step < 70)
            Open();
        else if (step < 82)
            UseList();
        else if (step < 88)
            BringBack();
        else if (step < 91)
            SendAll();
        else if (step < 93)
            TouchWhileSending();
        else if (step < 95)
            BreakLine();
        else if (step < 96)
            SwitchOutbox();
        else if (step < 98)
            PassTime();
        else
            Restart(step == 98);
    }

    static constexpr const char* kNames[kAccounts] = {"Ann", "Bob"};
    static constexpr int kRemote = 1; // The account that can keep its Outbox on an IMAP server.
    static constexpr int kPatience = 10'000;

    // Members are destroyed in reverse order, so the program ends before its data folder, the link
    // and the servers go.
    std::optional<net::testing::MailServers> servers_;
    std::optional<net::testing::ImapServer> imap_;
    std::optional<net::testing::FaultyLink> link_;
    std::optional<TestFolder> home_{std::in_place};
    std::optional<Program> program_;
    Services* services_ = nullptr;
    platform::FakeClock clock_{platform::SystemClock().Now()};
    QTimer boxes_;
    const char* answer_ = "b1";
    std::string boxText_; // the last one

    // Seeded at the start of the test, after SetUp, which therefore must not draw from it if a run
    // is to be repeatable.
    std::mt19937 random_;
    Model model_;
    std::list<Editor> editors_;
    int lastMessage_ = 0, lastVersion_ = 0;
    std::set<std::string> seen_;
    std::map<Version, int> arrived_;
    std::string log_;
};

TEST_P(OutboxModel, EveryMessageLeavesAsOftenAsTheUserWants) {
    const char* steps = std::getenv("VELORA_OUTBOX_STEPS");
    const char* seed = std::getenv("VELORA_OUTBOX_SEED");
    // With VELORA_OUTBOX_SEED at 10, the three instances use 11, 12 and 13. Where the Outbox lies
    // at first still depends on the parameter alone.
    random_.seed(GetParam() + (seed ? static_cast<unsigned>(std::atoi(seed)) : 0));
    // A failed ASSERT in a helper leaves just that helper, so HasFailure is needed to end the run
    // here.
    for (int left = steps ? std::atoi(steps) : 25; left > 0 && !HasFailure(); --left) {
        Step();
        ASSERT_TRUE(Agrees());
    }
    if (steps) std::cout << "The user did this:" << log_ << std::endl;
}

// Both odd and even values are needed, as they choose between the Outbox on the server and the
// local one.
INSTANTIATE_TEST_SUITE_P(Seeds, OutboxModel, ::testing::Values(1u, 2u, 3u));

}
}
