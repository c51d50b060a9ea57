// For check_quits.py, which explains it. `quit_under_load servers` runs the mail servers until its standard
// input ends, and `quit_under_load setup FOLDER PORTS...` makes a data folder with a POP3 and an IMAP
// account. With other parameters it is the whole program, which a busy user is working with: messages are
// moved, written, saved and sent, and folders are compacted. It reports on standard output what is stored.

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QSocketNotifier>
#include <QThread>
#include <QTimer>
#include <csignal>
#include <cstdio>
#include <iostream>
#include <map>
#include <random>
#include <set>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "filters/run/SortingOffices.h"
#include "net/jobs/Resting.h"
#include "store/actions/FolderJobs.h"
#include "support/MakeStore.h"
#include "support/net/ImapServer.h"
#include "support/net/MailServers.h"
#include "ui/shell/MessageWindows.h"

using namespace mailer;
using net::testing::ImapServer;
using net::testing::MailServers;

namespace {

// Plays one of three parts, chosen by the first parameter: the mail servers, the maker of a data
// folder, or the whole program with a simulated user inside. The user is a QObject driven by a
// timer on the main thread; it fetches mail, waits until the network is quiet, lists what is
// stored, waits for an order on standard input and then acts at random. SIGUSR1 only sets a flag,
// which the next timer step turns into closing the main window. What happens is told in lines on
// standard output, each flushed at once.
constexpr const char* kMasterPassword = "mastering swans";

// Prints the POP3, SMTP and IMAP ports, in the order that `setup` expects them, and then the IMAP
// mail folder. The servers are locals, so they last until the loop below meets the end of input
// and the function returns.
int RunServers() {
    const MailServers mail;
    const ImapServer imap("dovecot");
    imap.Python("create('Sorted'); create('Kept')");
    std::printf("%d %d %d %s\n", mail.GetPorts().pop3, mail.GetPorts().smtp, imap.Port(),
                imap.Maildir().c_str());
    // Output to a pipe is buffered, and the loop below blocks, so without this the reader would
    // wait for the ports in vain.
    std::fflush(stdout);
    std::string line;
    while (std::getline(std::cin, line)) {
    }
    return 0;
}

// Sets up a POP3 account "Home" and an IMAP account "Remote", with the same rule in both. `ports`
// holds POP3, SMTP and IMAP at 0, 1 and 2. The first failure is returned and leaves the rest
// undone.
Status AddAccounts(MailStore& store, const std::vector<int>& ports) {
    using namespace AccountProperty;
    for (const bool isImap : {false, true}) {
        const Ref<TUser> account =
            *store.AddAccount(isImap ? "Remote" : "Home", isImap ? MailProtocol::Imap : MailProtocol::Pop3);
        account->Set(FromName, "Ann");
        account->Set(FromAddress, "ann@mail.test");
        account->Set(MailServer, "127.0.0.1");
        account->Set(SmtpHost, "127.0.0.1");
        account->Set(ReceiveConnection, 0);
        account->Set(SendConnection, 0);
        account->Set(PlainLoginAllowed, true);
        account->Set(isImap ? ImapPort : Pop3Port, ports[isImap ? 2 : 0]);
        account->Set(SmtpPort, ports[1]);
        account->Set(SmtpAuth, true);
        account->Set(DeleteFromServer, !isImap);
        account->Set(CompressOnExit, !isImap);
        account->Set(ConfirmImmediateSend, false);
        // Both accounts send through the one SMTP server, which knows the MailServers login. The
        // IMAP account receives with the ImapServer login, so it needs a separate one for sending.
        if (isImap) {
            account->Set(SmtpOwnLogin, true);
            account->Set(SmtpUser, MailServers::kUser);
            account->SetSmtpPassword(MailServers::kPassword);
        }
        account->SetUserName(isImap ? ImapServer::kUser : MailServers::kUser);
        account->SetPassword(isImap ? ImapServer::kPassword : MailServers::kPassword);
        if (Status saved = account->SaveSettings(); !saved) return saved;
        store.Context().mainQueue.Drain();
        // The IMAP account gets no folders here, because RunServers creates the same two on the
        // server.
        if (!isImap)
            for (const char* name : {"Sorted", "Kept"})
                if (const auto made = store.MakeFolder(name, *account); !made) return made.error();
        filters::SortingOffices offices(store);
        std::string_view text =
            "beginFilter\r\nName: r\r\nFilter: 0`4`0`urgent\r\n"
            "MoveMessage AutoFolder folder Sorted\r\nIsActive\r\nendFilter\r\n";
        const auto rule = std::make_shared<filters::TMessageFilter>();
        filters::ReadRuleText(*rule, text, offices.TextContext());
        if (Status set = offices.SetFilterList(*account, filters::RuleSetKind::Incoming,
                                               filters::TMsgFilterList({{rule, 0}}));
            !set)
            return set;
    }
    return {};
}

// A signal handler may write only to an object of this kind or a lock-free atomic. Two signals
// between two timer steps count as one request.
volatile std::sig_atomic_t closeAsked = 0;

// Acts from timer steps on the main thread, so it needs no locks, but what it starts may run a
// nested event loop. The application object owns it and deletes it.
class User final : public QObject {
public:
    User(Application& program, QObject* owner)
        : QObject(owner), program_(program), random_(std::random_device()()) {
        connect(&timer_, &QTimer::timeout, this, &User::Step);
        timer_.start(25);
        // The run's name goes into the subjects, so that messages of different starts can be told
        // apart: with QUIT_RUN=3 the first is "w3-1".
        if (const char* run = std::getenv("QUIT_RUN")) run_ = run;
    }

private:
    // Gives 0 to count - 1, so Random(2) is a coin toss. `count` must be above 0, as it is the
    // divisor; callers that pass the size of a list need a list with something in it.
    int Random(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    // Flushing every line lets the reader see it even if the process ends abruptly right after.
    static void Say(const std::string& line) {
        std::printf("%s\n", line.c_str());
        std::fflush(stdout);
    }
    Services& Get() { return program_.GetServices(); }

    // Resting connections do not count as busy, since they have not ended and would otherwise keep
    // this false. With no jobs at all it is true.
    bool IsIdle() {
        for (const auto& job : Get().connections.Jobs())
            if (!job->HasEnded() && !IsResting(*job)) return false;
        return true;
    }

    // Writes one line for each message in local folders, as "message folder|number|subject".
    // Server folders are left out. A folder that cannot be read gives an "unreadable" line, and
    // the listing goes on with the next.
    void List() {
        for (const Ref<TUser>& account : Get().store.Accounts().All())
            for (TMailFolder* folder : Get().store.Folders(*account).All())
                if (folder->HasMessageBase() && !folder->Handle()->IsServerFolder())
                    if (const auto done = folder->Handle()->OpenBase()->ForEach(
                            {},
                            [&](const MessageRow& row) {
                                Say("message " + folder->Handle()->DisplayName() + "|" +
                                    std::to_string(row.Record().number) + "|" +
                                    std::string(row.Text(MessageField::RawSubject)));
                                return true;
                            });
                        !done)
                        Say("unreadable " + done.error().text);
    }

    // The order of the checks matters: a close request comes before dialogs, so it is honoured
    // even while one is open, and dialogs come before the exit check, so they are still answered
    // while the program closes.
    void Step() {
        if (!window_)
            for (QWidget* widget : QApplication::topLevelWidgets())
                if (auto* form = dynamic_cast<TMailerForm*>(widget); form && form->isVisible())
                    window_ = form;
        if (!window_ || !window_->isVisible()) return;
        // The flag is looked at only once the main window is visible, so an earlier signal stays
        // pending until then.
        if (closeAsked) {
            closeAsked = 0;
            Say("closing");
            isExiting_ = true;
            // Closing waits for the event loop, so this step has returned before the window closes
            // and later steps can answer any dialog that appears. With window_ as the context, the
            // call is dropped if the window is destroyed first.
            QTimer::singleShot(0, window_, [this] { window_->close(); });
            return;
        }
        if (QWidget* dialog = QApplication::activeModalWidget()) return Answer(*dialog);
        // Forgetting the last dialog lets the same one be reported again if it reopens.
        dialog_ = nullptr;
        // insert() tells whether the text is new, so an error that a job keeps from step to step
        // is reported once.
        for (const auto& job : Get().connections.Jobs())
            if (const std::string error = job->GetStatus().error;
                !error.empty() && errors_.insert(error).second)
                Say("job " + std::string(job->Kind()) + ": " + error);
        // In a nested loop the program takes no input, for example while it saves open messages.
        if (isExiting_ || QThread::currentThread()->loopLevel() > 1) return;
        if (phase_ == 0) {
            window_->Commands().FindProperty("AccountFetchAll"_id)->Fire();
            for (const Ref<TUser>& account : Get().store.Accounts().All())
                if (account->Get(AccountProperty::Protocol) == static_cast<int>(MailProtocol::Imap))
                    Get().selection.SelectFolder(Get().store.Folders(*account).Inbox());
            phase_ = 1;
            return;
        }
        if (phase_ == 1) {
            // Jobs can follow one another with short gaps, so 20 quiet steps in a row are needed,
            // about half a second at 25 ms each. One busy step sets the count back to 0.
            idle_ = IsIdle() ? idle_ + 1 : 0;
            if (idle_ < 20) return;
            List();
            Say("settled");
            phase_ = 2;
            // During phase 2 the steps start no work. An 'l' on standard input repeats the listing
            // and "settled"; another byte or the end of input begins the random work. The notifier
            // is then dropped, because input at its end stays readable and would keep firing it.
            reader_ = new QSocketNotifier(0, QSocketNotifier::Read, this);
            connect(reader_, &QSocketNotifier::activated, this, [this] {
                char order = 0;
                if (::read(0, &order, 1) == 1 && order == 'l') {
                    List();
                    return Say("settled");
                }
                delete reader_;
                phase_ = 3;
            });
            return;
        }
        if (phase_ == 3) Work();
    }

    // The first step that sees a dialog only reports its name, title and labels; a later step
    // presses a button. So a dialog stays open for at least one step before it is answered.
    void Answer(QWidget& dialog) {
        if (dialog_ != &dialog) {
            dialog_ = &dialog;
            QString text = dialog.objectName() + " '" + dialog.windowTitle() + "'";
            for (auto* label : dialog.findChildren<QLabel*>()) text += " / " + label->text().simplified();
            Say("dialog " + text.toStdString());
            return;
        }
        if (dialog.objectName() == "TaskFinisher") {
            const char* name = Random(2) ? "bOK" : "bLater";
            // A disabled button is not pressed, and the next step tosses the coin again.
            if (auto* button = dialog.findChild<QAbstractButton*>(name); button && button->isEnabled())
                button->click();
            return;
        }
        // Returning right after the click matters: it may destroy the dialog, and with it the
        // other buttons in the list.
        for (auto* button : dialog.findChildren<QPushButton*>())
            if (button->isDefault() && button->isVisible()) return button->click();
    }

    // Folders that an account lacks are skipped, so two accounts give at most six.
    std::vector<TMailFolder*> Folders() {
        std::vector<TMailFolder*> folders;
        for (const Ref<TUser>& account : Get().store.Accounts().All())
            for (const char* name : {"Inbox", "Sorted", "Kept"})
                if (TMailFolder* folder = Get().store.Folders(*account).FindByPath(name))
                    folders.push_back(folder);
        return folders;
    }

    void Work() {
        // Out of 100 draws, on average 6 fetch mail, 20 move messages, 8 compact a folder, 8 open
        // a new message and 58 go to the open editors.
        const int what = Random(100);
        if (what < 6) {
            window_->Commands().FindProperty("AccountFetchAll"_id)->Fire();
        } else if (what < 26) {
            Move();
        } else if (what < 34) {
            const auto folders = Folders();
            if (auto actions = Get().jobs.CreateFolderActions(FolderJob::kCompress,
                                                              {folders[Random(std::ssize(folders))]}, false))
                Get().jobs.Run(std::move(*actions));
        } else if (what < 42) {
            const std::string subject = "w" + run_ + "-" + std::to_string(++written_);
            const auto accounts = Get().store.Accounts().All();
            Get().interfaces.Find<MessageEditors>()->Compose(
                {.account = accounts[Random(std::ssize(accounts))]->Number(),
                 .fields = {{"To", "sink@mail.test"}, {"Subject", subject}},
                 .body = "quietlighthouse " + subject + "\n"});
        } else {
            Write();
        }
    }

    // Moves a random half of the messages, at most 40, between two random folders, which may
    // belong to different accounts. If both draws give the same folder, or no message is picked,
    // nothing is done.
    void Move() {
        const auto folders = Folders();
        TMailFolder &source = *folders[Random(std::ssize(folders))],
                    &target = *folders[Random(std::ssize(folders))];
        if (&source == &target) return;
        std::vector<MessageNumber> numbers;
        (void)source.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            if (Random(2)) numbers.push_back(row.Record().number);
            // False ends the walk once 40 numbers are gathered.
            return numbers.size() < 40;
        });
        if (numbers.empty()) return;
        const auto action = Get().actions.CreateMsgCopyAction(source, target, numbers, {.move = true});
        if (action)
            Get().actions.Run(action, [](const ActionResult& result) {
                // A move can succeed in part, so the count is printed even when a failure line
                // follows it.
                Say("moved " + std::to_string(result.done.size()));
                if (result.whole || !result.failed.empty()) Say("move failed: " + result.FirstProblem());
            });
    }

    // Before it touches an editor, reports each subject whose editor now keeps its message, once
    // per subject. Saving may finish long after the command, so the report comes from a later call
    // rather than from the command itself.
    void Write() {
        std::vector<editor::TMsgEditor*> editors;
        for (const auto& open : Get().interfaces.Find<editor::EditorFeature>()->OpenEditorList())
            if (open.window && !open.window->IsFinished() && open.window->isVisible())
                editors.push_back(open.window.get());
        for (editor::TMsgEditor* each : editors) {
            const std::string subject = each->GetSubject().toStdString();
            if (each->Storing().KeepsMessage() && stored_.insert(subject).second) Say("stored " + subject);
        }
        if (editors.empty()) return;
        editor::TMsgEditor& editor = *editors[Random(std::ssize(editors))];
        if (!editor.isEnabled()) return;
        // Half the draws type text, 6 in 20 save, 3 in 20 send and 1 in 20 uses the Draft command.
        const int what = Random(20);
        if (what < 10)
            editor.Body().InsertText(QStringLiteral("quietlighthouse again\n"));
        else if (what < 16)
            editor.Commands().FindProperty("SaveMessage"_id)->Fire();
        else
            editor.Commands().FindProperty(what < 19 ? "Send"_id : "Draft"_id)->Fire();
    }

    Application& program_;
    std::mt19937 random_;
    QTimer timer_;
    // QPointer turns null when the widget is destroyed, so Step looks for the window again instead
    // of using a dead one.
    QPointer<TMailerForm> window_;
    QPointer<QWidget> dialog_;
    QSocketNotifier* reader_ = nullptr;
    std::set<std::string> stored_, errors_;
    std::string run_ = "0";
    // phase_ is 0 before the first fetch, 1 while waiting for quiet, 2 while waiting for an order
    // and 3 while working. It only grows.
    int phase_ = 0, idle_ = 0, written_ = 0;
    // Once set it stays set: no new work starts, but dialogs are still answered and job errors
    // reported.
    bool isExiting_ = false;
};

// A startup routine takes no parameters, so StartUser finds the program here.
Application* program = nullptr;

void StartUser() { new User(*program, QCoreApplication::instance()); }

}

int main(int argc, char** argv) {
    const std::string_view command = argc > 1 ? argv[1] : "";
    if (command == "servers") return RunServers();
    if (command == "setup") {
        const std::vector<int> ports{std::atoi(argv[3]), std::atoi(argv[4]), std::atoi(argv[5])};
        const Status done =
            MakeStore(argv[2], kMasterPassword, [&](MailStore& store) { return AddAccounts(store, ports); });
        if (!done) std::fprintf(stderr, "%s\n", done.error().text.c_str());
        return done ? 0 : 1;
    }
    // Comes before the application is made, because the default action of SIGUSR1 would end the
    // process.
    std::signal(SIGUSR1, [](int) { closeAsked = 1; });
    Application application(argc, argv);
    program = &application;
    // Qt calls the routine while it constructs the application object, or at once if there is one
    // already, so `program` has to be set before this line.
    qAddPreRoutine(StartUser);
    return application.Run();
}
