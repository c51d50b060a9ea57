#include <gmock/gmock.h>

#include <QLabel>
#include <QSystemTrayIcon>
#include <fstream>
#include <future>

#include "core/DataFiles.h"
#include "core/StoredFiles.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/SecurePeers.h"
#include "support/tokens/TestToken.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/Unanswered.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;

void Confirm(const char* dialog, const char* field = nullptr, const char* text = nullptr,
             const char* button = "bOK") {
    WhenOpen(dialog, [=](QWidget& window) {
        if (field) WindowHand(window).Type(field, text);
        WindowHand(window).Click(button);
    });
}

struct MasterTokenTest : testing::Test {
    void SetUp() override {
        MAILER_NEEDS_SERVER("softhsm");
        token.emplace();
        peers.MakeCertificate("Ann", "ann@mail.test");
        token->Add(peers.Run("openssl x509 -outform DER -in Ann.pem"),
                   peers.Run("openssl pkey -outform DER -in Ann.key"));
        Program program(home);
        ASSERT_TRUE(program.Started());
        WhenOpen("SelectToken", [this](QWidget& window) {
            Confirm("MasterTokenPassword", "ePassword", Program::kPassword.data());
            Confirm("PinDialog", "ePin", "1234");
            WhenOpen("ConfirmationDlg", [this](QWidget& done) {
                // The program may be killed now.
                PlainFiles files;
                Workplace stored(files, DefaultGlobalIni());
                EXPECT_TRUE(stored.LoadStartup());
                EXPECT_EQ(stored.GetInitialToken(), token->Get().serial);
                WindowHand(done).Click("b1");
            });
            WindowHand(window).Click("bOK");
        });
        program.Window().Commands().FindProperty("ChooseMasterToken"_id)->Fire();
        ASSERT_EQ(program.Run().GetWorkplace().GetInitialToken(), token->Get().serial);
    }

    const TestFolder home;
    const SecurePeers peers;
    std::optional<TestToken> token;
};

TEST_F(MasterTokenTest, OpensTheMailAndHidesItWhileItIsUnplugged) {
    Confirm("PinDialog", "ePin", "1234");
    Program program(home, "");
    ASSERT_TRUE(program.Started()) << program.Started().error().text;
    QWidget& window = program.Window();
    ASSERT_TRUE(Soon([&] { return window.isVisible(); }));

    QDialog open(&window);
    const auto unplug = [&] {
        const auto question = [] { return FindWindow("TokenUnplugged"); };
        token->Faults().isUnplugged = true;
        ASSERT_TRUE(Soon(question));
        EXPECT_FALSE(window.isVisible() || open.isVisible());

        // Another message waits for the token too, and must not keep the question from being answered.
        QTimer::singleShot(0, [&] {
            WindowHand(*question()).Click("b2");
            token->Faults().isUnplugged = false;
        });
        WhenOpen("ConfirmationDlg", [&](QWidget& message) {
            EXPECT_TRUE(window.isVisible() && open.isVisible() && !question());
            WindowHand(message).Click("b1");
        });
        ShowMessage(nullptr, "You have mail");
    };
    QTimer::singleShot(0, [&] {
        unplug();
        QTimer::singleShot(0, &open, &QDialog::accept);
    });
    EXPECT_EQ(open.exec(), QDialog::Accepted); // Hiding it must not have cancelled it.
}

TEST_F(MasterTokenTest, IsLeftAloneAfterACrashUntilTheUserWantsIt) {
    const std::filesystem::path busy = home / "data/velora/MAIL/token.busy";
    std::ofstream(busy).flush();
    const int logins = token->Faults().logins;
    Confirm("MasterPasswordDialog", "ePassword", Program::kPassword.data(), "bConfirm");
    EXPECT_TRUE(Program(home, "").Started());
    EXPECT_EQ(token->Faults().logins, logins);
    EXPECT_TRUE(exists(busy));

    WhenOpen("MasterPasswordDialog", [](QWidget& window) {
        EXPECT_TRUE(window.findChild<QLabel*>("lWarning"));
        Confirm("PinDialog", "ePin", "1234");
        WindowHand(window).Click("bUseToken");
    });
    EXPECT_TRUE(Program(home, "").Started());
    EXPECT_FALSE(exists(busy));
}

// A script would wait for ever.
TEST_F(MasterTokenTest, QuestionsEndIfNobodyIsThere) {
    const Program program(home);
    SetAnswerLimit([] { return std::chrono::milliseconds(50); });
    for (const bool isUnplugged : {false, true}) {
        token->Faults().isUnplugged = isUnplugged;
        auto secret = std::async(std::launch::async, [&] {
            tokens::TokenUse use{std::stop_token()};
            return tokens::ReadSecret(token->Get(), "POP3 Ann", use);
        });
        EXPECT_TRUE(Soon([&] { return secret.wait_for(0ms) == std::future_status::ready; }));
        EXPECT_EQ(secret.get().error().kind, ErrorKind::Cancelled);
    }
}

TEST_F(MasterTokenTest, TheMasterPasswordStaysTheWayBack) {
    std::unique_lock hanging(token->Faults().hangs);
    Confirm("TokenWaiting", nullptr, nullptr, "b1");
    Confirm("MasterPasswordDialog", "ePassword", Program::kPassword.data(), "bConfirm");
    EXPECT_TRUE(Program(home, "").Started());
    hanging.unlock();

    token->Faults().isUnplugged = true;
    Confirm("ConfirmationDlg", nullptr, nullptr, "b2");
    Confirm("MasterPasswordDialog", "ePassword", Program::kPassword.data(), "bConfirm");
    {
        Program program(home, "");
        ASSERT_TRUE(program.Started()) << program.Started().error().text;
        Confirm("ConfirmationDlg", nullptr, nullptr, "b1");
        program.Window().Commands().FindProperty("ChooseMasterToken"_id)->Fire();
        EXPECT_EQ(program.Run().GetWorkplace().GetInitialToken(), "");
    }
    Confirm("MasterPasswordDialog", "ePassword", Program::kPassword.data(), "bConfirm");
    EXPECT_TRUE(Program(home, "").Started());
}

}
}
