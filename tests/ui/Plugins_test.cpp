/*
 * Runs the mail program in a test folder and drives it through its windows, its plugin interfaces,
 * a scripted POP3 server and an external MAPI client. The fixture creates one account on the local
 * host; tests that need libraries or checker settings save them first and then call Restart, so a
 * new program instance loads them from the same folder. Modal dialogs block the caller, so their
 * answers are armed beforehand with WhenOpen or Answer. Work that ends later is awaited with Soon,
 * and results are read from folders, return codes or the info text of the test plugin.
 */
#include <gmock/gmock.h>

#include <QImage>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <fstream>
#include <future>

#include "core/Ascii.h"
#include "core/platform/Process.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "msglist/list/ListWindow.h"
#include "msglist/selector/FolderView.h"
#include "net/ui/MailService.h"
#include "plugins/PluginList.h"
#include "plugins/antivirus/AntiVirus.h"
#include "plugins/library/Streams.h"
#include "plugins/mapi/Listener.h"
#include "smime/Certificates.h"
#include "smime/SmimeEngine.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/net/BusyJobs.h"
#include "support/net/ScriptedServer.h"
#include "support/net/ServerProcess.h"
#include "support/plugins/Libraries.h"
#include "templates/TemplateProcessor.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Glyphs.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Selection.h"

namespace mailer::plugins {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Helpers that use ASSERT_TRUE leave only the helper when they fail, so the test body still runs
// on after them.
class PluginsInTheProgram : public ::testing::Test {
protected:
    void SetUp() override {
        program_.emplace(home_);
        const Ref<TUser> account = *Get().store.AddAccount("Ann");
        using namespace AccountProperty;
        for (const auto& host : {MailServer, SmtpHost}) account->Set(host, "127.0.0.1");
        // The conversation that Fetch scripts is plain text with no step to start encryption.
        for (const auto& security : {ReceiveConnection, SendConnection}) account->Set(security, 0);
        account->Set(FromAddress, "ann@x.y");
        account->Set(PlainLoginAllowed, true);
        account->Set(NewPasswordPending, false);
        // Sent mail has to wait in the Outbox, because the MAPI test looks for it there before it
        // calls SendQueued.
        account->Set(DeferredDelivery, true);
        account->SetUserName("ann");
        account->SetPassword("secret");
    }

    // Replaces the program but keeps its folder, so accounts, messages and settings saved before
    // are found again. References and pointers into the old program are invalid afterwards; fetch
    // them anew through Get, Find or Folder.
    void Restart() {
        program_.reset();
        program_.emplace(home_);
        Get().features.Begin();
        // Plugins are ready only once the gate opens; before that a test could look at an
        // incomplete list.
        ASSERT_TRUE(Soon([&] { return Find<PluginList>().gate.Wait(); }));
    }

    Services& Get() { return program_->Run().GetServices(); }
    template <class Interface>
    Interface& Find() {
        // The result is dereferenced unchecked, so the interface must already be registered.
        return *Get().interfaces.Find<Interface>();
    }
    // Looks the account up on each call, which keeps it valid across Restart. SetUp adds just one
    // account, so the first is Ann.
    TUser& Ann() { return *Get().store.Accounts().All().front(); }
    TMailFolder* Folder(StandardFolder kind) { return Get().store.Folders(Ann()).Standard(kind); }
    // The test plugin appends what it is called for to its info text, so this serves as a call
    // log. at(0) throws if no plugin is loaded.
    std::string Seen() { return Find<PluginList>().GetPlugins().at(0)->GetInfo(); }

    // Returns the subjects, with "!" after those that are flagged.
    std::vector<std::string> Subjects(StandardFolder kind) {
        std::vector<std::string> subjects;
        const auto add = [&](const MessageRow& row) {
            subjects.push_back(row.Display(MessageField::RawSubject) +
                               (row.Record().Is(MessageFlag::Flagged) ? "!" : ""));
            return true;
        };
        // A folder that does not exist yet counts as empty and gives an empty list, not a failure.
        EXPECT_TRUE(!Folder(kind) || Folder(kind)->Handle()->OpenBase()->ForEach({}, add));
        return subjects;
    }

    // Delivers one message per subject through a scripted POP3 session. The subject is also the
    // message's UIDL id and its body, so subjects need to be distinct and free of spaces;
    // "abracadabra" thereby puts the text that the sample checker reports into the body.
    void Fetch(const std::vector<std::string>& subjects) {
        std::string sizes, ids, messages;
        for (int n = 0; const std::string& subject : subjects) {
            // Message numbers start at 1: for {"plain", "pills"} the UIDL lines become "S: 1
            // plain" and "S: 2 pills".
            const std::string number = std::to_string(++n);
            sizes += "S: " + number + " 60\n";
            ids += "S: " + number + " " + subject + "\n";
            messages +=
                "C: RETR " + number + "\nS: +OK\nS: Subject: " + subject + "\nS:\nS: " + subject + "\nS: .\n";
        }
        // Lines with S: are the server's, those with C: are expected from the client. CAPA is
        // refused, so login goes by USER and PASS, and QUIT follows the last RETR with no DELE
        // between. The sizes 60 and 600 are fixed and do not follow the real text.
        net::testing::ScriptedServer pop3(
            "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS secret\nS: +OK\nC: STAT\nS: +OK " +
            std::to_string(subjects.size()) + " 600\nC: LIST\nS: +OK\n" + sizes + "S: .\nC: UIDL\nS: +OK\n" +
            ids + "S: .\n" + messages + "C: QUIT\nS: +OK\n");
        Ann().Set(AccountProperty::Pop3Port, pop3.Port());
        Find<MailService>().Rounds().Check(Ann());
        // Lets queued work start first; a job that has not begun would not count as busy, and the
        // wait below could end at once.
        QCoreApplication::processEvents();
        ASSERT_TRUE(Soon([&] { return !HasBusyJobs(Get().connections); }));
        EXPECT_EQ(pop3.Problem(), "");
    }

    // Call this before Restart in tests that need the checker in the new program, since the
    // settings are saved to be loaded there.
    void UseSampleChecker() {
        ASSERT_TRUE(Find<AntiVirus>().SaveAVSettings({.checkOutgoing = true},
                                                     {std::make_shared<TSampleAVChecker>()}));
    }

    // Runs the client program, which returns the result code of its request.
    std::future<std::string> SendByMapi(const char* flags, const std::string& content) {
        // The temporary stream is destroyed at the end of this statement, so the file is complete
        // on disk before the client starts.
        std::ofstream(home_ / "report.txt") << content;
        // The client waits for the program's answer, so it runs on another thread while this one
        // keeps serving the program. The paths are computed in the captures, on the calling
        // thread, and the worker never touches the program. flags is copied as a pointer and must
        // outlive the run, as a literal does.
        return std::async(std::launch::async, [=, file = home_ / "report.txt",
                                               socket = mapi::MapiSocketOf(Get().dataFolder)] {
            const auto client = net::testing::SourceFolder() / "tests/support/plugins/mapi_client.py";
            const auto result =
                platform::RunProcess("python3", {client, socket, flags, "eve@x.y", "Report", file});
            // Error output is included so that a failing client script shows its message in the
            // comparison.
            return result ? result->output + result->errors : result.error().text;
        });
    }
    // Polls with a zero timeout, because calling get() directly would block the thread that has to
    // answer the client.
    static std::string AnswerOf(std::future<std::string>& client) {
        EXPECT_TRUE(
            Soon([&] { return client.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        return client.get();
    }

    static void Click(QWidget& window, const char* button) {
        // Searching for QAbstractButton covers radio buttons as well as push buttons. The name
        // must exist, as the result is not checked.
        window.findChild<QAbstractButton*>(button)->click();
    }
    // Presses the button with this caption in the next modal window.
    static void Answer(const char* caption) {
        WhenOpen([caption](QWidget& box) {
            // Captions may hold a mnemonic mark, so "&Yes" is compared as "Yes".
            for (QPushButton* button : box.findChildren<QPushButton*>())
                if (button->text().remove(u'&') == QLatin1String(caption)) return button->click();
            ADD_FAILURE() << "There is no button " << caption;
            // Closing the box ends its modal loop; otherwise a missing button would hang the test
            // instead of failing it.
            box.close();
        });
    }

    // Declared before program_ and so destroyed after it: the folder must outlast the program that
    // uses it.
    const TestFolder home_;
    std::optional<Program> program_;
};

TEST_F(PluginsInTheProgram, MacroListenerScoreAndToolbarWork) {
    ListPlugins(Get().store.Context(), {{CopyTestLibrary("TestPlugin", home_ / "test.KVX")}});
    Restart();
    ASSERT_TRUE(Soon([&] { return Seen().starts_with("1;2;3;"); }));
    EXPECT_EQ(templates::TTemplateProcessor(Find<templates::TemplateHelp>()).Process("%GREET('Bob')"),
              "Hello Bob, about ");

    // Turned on before Fetch, so that "pills" goes to Junk on arrival.
    ASSERT_TRUE(Find<PluginList>().SavePluginSettings({.movesJunk = true}, Find<PluginList>().GetPlugins()));
    Fetch({"plain", "pills", "veto"});
    EXPECT_THAT(Subjects(StandardFolder::Inbox), ElementsAre("plain", "veto!"));
    EXPECT_THAT(Subjects(StandardFolder::Junk), ElementsAre("pills"));
    EXPECT_THAT(Seen(), HasSubstr("8;9;8;9 skipped;"));

    Find<MessageNavigator>().ShowMessage({Folder(StandardFolder::Junk)->Number(), 1});
    // Searches for "7;" only after the last "6;", so an earlier pair does not count. While there
    // is no "6;", rfind gives npos, find from there fails too, and the wait goes on.
    ASSERT_TRUE(Soon([&] {
        return Get().selection.FocusedMessage().folder == Folder(StandardFolder::Junk)->Number() &&
               Seen().find("7;", Seen().rfind("6;")) != std::string::npos;
    }));
    program_->Find<QToolBar>("MailerForm_TestBar").actions().at(0)->trigger();
    EXPECT_THAT(Subjects(StandardFolder::Junk), ElementsAre("pills!"));
    // On a message in Junk the command works in reverse: the message leaves the folder and the
    // plugin is told "ham".
    program_->Window().ListCommands().FindProperty("MarkSpam"_id)->Fire(0);
    ASSERT_TRUE(Soon([&] { return Subjects(StandardFolder::Junk).empty(); }));
    EXPECT_THAT(Seen(), HasSubstr("ham pills;"));

    std::ofstream(home_ / "letter.eml") << "Subject: on disk\r\n\r\n.";
    Find<MessageNavigator>().OpenMessageFile(home_ / "letter.eml");
    auto* window = FindWindow<msglist::TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window && Soon([&] { return bool(window->Frame().CurrentMessage()); }));
    // A message opened from a file lies in no mail folder, and the command is disabled for it.
    EXPECT_FALSE(window->Frame().Commands().FindProperty("MarkSpam"_id)->IsEnabled());
}

TEST_F(PluginsInTheProgram, PreferencesAddAndDeleteOnlyOnOk) {
    Restart();
    const QString file = QString::fromStdString(CopyTestLibrary("TestPlugin", home_ / "test.KVX"));
    // Opens the preferences, performs the action, closes with the given button and returns the
    // number of plugins. The handler for the inner dialog must be armed before the click on the
    // action, since that click returns only when the inner dialog has closed.
    const auto edit = [&](PreferencePage page, const char* action, const char* button) {
        WhenOpen([&](QWidget& dialog) {
            if (page == PreferencePage::AntiSpam)
                WhenOpen([&](QWidget& chooser) {
                    chooser.findChild<QLineEdit*>("fileNameEdit")->setText(file);
                    static_cast<QDialog&>(chooser).accept();
                });
            else
                Answer("Yes");
            Click(dialog, action);
            Click(dialog, button);
        });
        Find<Preferences>().ExecuteGlobalPrefs(page, &program_->Window());
        return Find<PluginList>().GetPlugins().size();
    };
    const auto hasToolbar = [&] {
        return program_->Window().findChild<QToolBar*>("MailerForm_TestBar") != nullptr;
    };
    // The library is chosen both times; Cancel must drop it and leave 0 plugins, OK must keep it
    // and give 1.
    EXPECT_EQ(edit(PreferencePage::AntiSpam, "bAddSpam", "bCancel"), 0u);
    EXPECT_EQ(edit(PreferencePage::AntiSpam, "bAddSpam", "bOK"), 1u);
    EXPECT_TRUE(Soon(hasToolbar));
    Restart();
    Get().controller.Manager().Place("MailerForm"_id,
                                     {LayoutType::ToolBar, "MailerForm_TestBar"_id, "TopDock;1;0"});
    // The deletion is confirmed with Yes here too, yet cancelling the preferences keeps the
    // plugin.
    EXPECT_EQ(edit(PreferencePage::PlugIns, "bDelPlugin", "bCancel"), 1u);
    EXPECT_EQ(edit(PreferencePage::PlugIns, "bDelPlugin", "bOK"), 0u);
    EXPECT_TRUE(Soon([&] { return !hasToolbar(); }));
}

TEST_F(PluginsInTheProgram, SignAndEncryptAndNeedConsentForARoot) {
    Restart();
    const auto own = smime::GenerateCertificate({{"commonName", "Ann"}, {"emailAddress", "ann@x.y"}},
                                                Get().clock.NowSeconds());
    ASSERT_TRUE(own);
    ASSERT_TRUE(
        Find<smime::SmimeEngine>().Sources().ChangeOwn(Ann(), [&](auto& store) { store.Merge(*own); }));
    auto& bridge = Find<kvx::IKVXCoreBridge>();
    Held<kvx::IKVXCrypto> crypto;
    ASSERT_EQ(bridge.GetCrypto(crypto.Put()), kvx::kOk);
    // Makes a fresh stream at the start of the bytes for each call. The temporary lives until the
    // end of the full expression, which covers the call that reads it.
    const auto in = [](std::string bytes) {
        return ReadingStream(std::make_shared<MemoryFile>(std::move(bytes)));
    };
    // Runs a call that writes to a stream and returns the bytes. The shared file outlives the
    // stream, so it can be read after the stream is gone.
    const auto out = [](auto call) {
        const auto file = std::make_shared<MemoryFile>();
        EXPECT_EQ(call(WritingStream(file).get()), kvx::kOk);
        return file->Bytes();
    };
    const std::string secret =
        out([&](auto* to) { return crypto->Encrypt("ann@x.y", "", 0, in("Secret").get(), to, nullptr); });
    EXPECT_EQ(out([&](auto* to) { return crypto->Decrypt(in(secret).get(), to, nullptr); }), "Secret");
    const std::string good =
        out([&](auto* to) { return crypto->Sign("ann@x.y", in("Promise").get(), 0, to, nullptr); });
    // "Promise" and "Premise" both have seven letters, so the lengths encoded in the signed data
    // still fit and only the signature check can fail.
    for (const auto& [der, expected] : {std::pair(good, kvx::kSignatureValid),
                                        {ReplaceAll(good, "Promise", "Premise"), kvx::kSignatureInvalid}}) {
        Held<kvx::IKVXVerifyResult> result;
        Int status = 0;
        // Verify succeeds for the altered message as well; the verdict is in the status, and the
        // signer's certificate stays readable.
        ASSERT_EQ(crypto->Verify(in(der).get(), nullptr, result.Put(), nullptr), kvx::kOk);
        result->GetStatus(&status);
        EXPECT_EQ(status, expected);
        EXPECT_THAT(
            out([&](auto* to) { return result->GetCertificateField(0, kvx::kCertificateSubject, 0, 0, to); }),
            HasSubstr("CN=Ann\r\n"));
    }

    // The empty configuration keeps the machine's own openssl settings out, so the extension given
    // here is what makes this a CA certificate.
    ASSERT_TRUE(platform::RunProcess(
        "openssl", {"req", "-x509", "-newkey", "ed25519", "-nodes", "-keyout", home_ / "root.key", "-subj",
                    "/CN=Root", "-addext", "basicConstraints=critical,CA:TRUE", "-config", "/dev/null",
                    "-outform", "DER", "-out", home_ / "root.der"}));
    const std::string root = *PlainFiles().Read(home_ / "root.der");
    EXPECT_EQ(bridge.ImportCertificate("junk", 4), kvx::kInvalidArgument);
    // The order matters: refusing stores nothing, so the question comes again and can be accepted.
    // The third import, after the loop, arms no answer because the certificate is already there
    // and gives kFalse.
    for (const auto& [button, code] : {std::pair("bCancel", kvx::kFail), {"bAddToTrusted", kvx::kOk}}) {
        WhenOpen("TTlsTrustForm", [name = button](QWidget& question) { Click(question, name); });
        EXPECT_EQ(bridge.ImportCertificate(root.data(), Int(root.size())), code);
    }
    EXPECT_EQ(bridge.ImportCertificate(root.data(), Int(root.size())), kvx::kFalse);
}

TEST_F(PluginsInTheProgram, PickAddressesAndLoadGlyphs) {
    Restart();
    auto& bridge = Find<kvx::IKVXCoreBridge>();
    Held<kvx::IKVXAddressList> list;
    ASSERT_EQ(bridge.CreateAddressList(list.Put()), kvx::kOk);
    list->AddText("Eve <eve@x.y>");
    for (const auto& [button, code, count] : {std::tuple("bCancel", kvx::kFalse, 1), {"bOK", kvx::kOk, 2}}) {
        WhenOpen("AddressSelector", [name = button](QWidget& picker) {
            auto* line = picker.findChild<QLineEdit*>("eTo");
            line->setText(line->text() + ", bob@x.y");
            Click(picker, name);
        });
        EXPECT_EQ(bridge.PickAddresses(nullptr, list.get()), code);
        EXPECT_EQ(list->GetCount(), count);
    }

    const std::string file = home_ / "own.png";
    QImage picture(16, 16, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(QString::fromStdString(file)));
    const std::string skin =
        "<joxskin><glyphs><glyphex id='plugged' file='" + file + "'/></glyphs></joxskin>";
    EXPECT_EQ(bridge.LoadGlyphs(Utf16Of(skin).c_str()), kvx::kOk);
    EXPECT_FALSE(Glyph("plugged").isNull());
    // Malformed XML is reported as a failure code.
    EXPECT_EQ(bridge.LoadGlyphs(u"<joxskin><"), kvx::kFail);
}

TEST_F(PluginsInTheProgram, AnInfectedAttachmentReplacesNoFile) {
    ASSERT_TRUE(
        Find<AntiVirus>().SaveAVSettings({.checkSaveAttach = true}, {std::make_shared<TSampleAVChecker>()}));
    Restart();
    const auto number = Folder(StandardFolder::Inbox)
                            ->Handle()
                            ->OpenBase()
                            ->AddMessage(NewMessage::FromBytes(
                                "Content-Type: application/octet-stream; name=a.bin\r\n\r\nabracadabra"));
    const std::filesystem::path folder = home_ / "out";
    std::filesystem::create_directory(folder);
    std::ofstream(folder / "a.bin") << "old";
    // QPointer turns null when the window is deleted, which is how the wait below sees that the
    // extraction is over.
    const QPointer window = tools::OpenAttachmentExtractor(
        Get(), &program_->Window(), {{Folder(StandardFolder::Inbox)->Number(), *number}}, true);
    window->findChild<QLineEdit*>("eDir")->setText(QString::fromStdString(folder));
    // With overwriting chosen, only the answer to the virus question can save the old file.
    Click(*window, "rbOverwrite");
    Answer("Skip");
    Click(*window, "bOK");
    ASSERT_TRUE(Soon([&] { return !window; }));
    EXPECT_EQ(PlainFiles().Read(folder / "a.bin").ValueOr({}), "old");
    // A single entry shows that no partial or renamed copy was left beside the old file.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST_F(PluginsInTheProgram, FoldersAreChecked) {
    UseSampleChecker();
    Restart();
    Fetch({"plain", "abracadabra"});
    Get().selection.SelectFolder(Folder(StandardFolder::Inbox));
    QString report;
    WhenOpen("TAVDoctorForm", [&](QWidget& dialog) {
        Click(dialog, "bDeselectAll");
        auto* tree = dialog.findChild<FolderView*>("xtFolders");
        EXPECT_TRUE(tree->SelectFolder(Folder(StandardFolder::Inbox)->Tree().Root()));
        QTest::keyClick(tree, Qt::Key_Space); // also checks the folders of the account
        Click(dialog, "bStart");
        auto* log = dialog.findChild<QPlainTextEdit*>("eLog");
        EXPECT_TRUE(Soon([&] { return log->isVisible(); }));
        // Copied while the dialog is open; the handler has finished by the time Fire returns, so
        // the text can be checked there.
        report = log->toPlainText();
        Click(dialog, "bCancel");
    });
    program_->Window().Commands().FindProperty("FolderVirusCheck"_id)->Fire();
    EXPECT_THAT(report.toStdString(), HasSubstr("Found 1 infected message out of 2 checked."));
    EXPECT_THAT(Subjects(StandardFolder::Quarantine), ElementsAre("abracadabra"));
}

TEST_F(PluginsInTheProgram, AnotherProgramSendsOnlyVisiblyOrWithConsent) {
    UseSampleChecker();
    Restart();
    // With these flags the request opens an editor and the client waits for it; finishing without
    // sending answers 1 and queues nothing.
    auto client = SendByMapi("8", "Figures");
    const auto& editors = Find<editor::EditorFeature>().OpenEditorList();
    ASSERT_TRUE(Soon([&] { return !editors.empty() && editors.front().window->isVisible(); }));
    editor::TMsgEditor& editor = *editors.front().window;
    EXPECT_EQ(editor.GetDraft().Get("To") + editor.GetDraft().Get("Subject"), "eve@x.yReport");
    EXPECT_EQ(*editor.GetDraft().attachments.at(0).part->ReadText(), "Figures");
    editor.Finish();
    EXPECT_EQ(AnswerOf(client), "1\n");
    EXPECT_THAT(Subjects(StandardFolder::Outbox), IsEmpty());

    // Armed before the client starts, as the request with flags 0 opens no editor but asks for
    // consent.
    Answer("Yes");
    client = SendByMapi("0", "abracadabra");
    EXPECT_EQ(AnswerOf(client), "0\n");
    ASSERT_THAT(Subjects(StandardFolder::Outbox), ElementsAre("Report"));

    // The virus check keeps it from the server, which would refuse the connection.
    Ann().Set(AccountProperty::SmtpPort, net::testing::FreePort());
    Find<MailService>().Rounds().SendQueued(Ann());
    // The message stays in the Outbox, counted as parked, instead of being sent.
    EXPECT_TRUE(Soon(
        [&] { return Folder(StandardFolder::Outbox)->Handle()->OpenBase()->GetCounters()->parked == 1; }));
}

}
}
