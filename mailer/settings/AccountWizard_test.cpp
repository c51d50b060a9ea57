#include "settings/AccountWizard.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTest>
#include <fstream>

#include "core/Texts.h"
#include "net/options/NetworkAccess.h"
#include "settings/ServerInfo.h"
#include "support/Modal.h"
#include "support/TestContext.h"
#include "support/net/ScriptedServer.h"

namespace mailer {
namespace {

// The wizard as a person uses it.
struct Hand : WindowHand {
    using WindowHand::WindowHand;
    void Choose(const char* box, ConnectionSecurity security) {
        window.findChild<QComboBox*>(box)->setCurrentIndex(static_cast<int>(security));
    }
    std::string Page() const {
        return window.findChild<QStackedWidget*>("Book")->currentWidget()->objectName().toStdString();
    }
    // Clicks on Next, closes the message that it brings, and gives its text.
    std::string Refused() {
        std::string text;
        WhenOpen([&](QWidget& box) {
            text = static_cast<QMessageBox&>(box).text().toStdString();
            QTest::keyClick(&box, Qt::Key_Return);
        });
        Click("bNext");
        return text;
    }
    void Finish() {
        while (Page() != "FinishPage") Click("bNext");
        Click("bNext");
    }
};

class AccountWizard : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(store.Load()); }
    template <class F>
    bool Run(F steps, const AccountWizardOptions& options = {}) {
        WhenOpen([steps](QWidget& window) {
            Hand hand{window};
            steps(hand);
            if (window.isVisible()) static_cast<QDialog&>(window).reject();
        });
        return ExecuteAccountWizard(store, nullptr, options);
    }

    TestContext test;
    MailStore store{test.context};
};

TEST_F(AccountWizard, MakesASafeAccountFromNameAddressAndPassword) {
    EXPECT_TRUE(Run([](Hand& hand) {
        hand.Type("eName", "Home");
        hand.Click("bNext");
        hand.Type("eFrom", "Ann Lee");
        hand.Type("eAddress", "ann@example.org");
        QTest::keyClick(hand.window.focusWidget(), Qt::Key_Return);
        hand.Click("bNext");
        hand.Type("ePassword", "hush");
        hand.Finish();
    }));
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    const auto home = later.Accounts().FindUser("Home");
    ASSERT_TRUE(home);
    using namespace AccountProperty;
    EXPECT_EQ(home->Get(FromName), "Ann Lee");
    EXPECT_EQ(home->Get(FromAddress), "ann@example.org");
    EXPECT_EQ(home->GetProtocol(), MailProtocol::Imap);
    EXPECT_EQ(home->Get(MailServer), "imap.example.org");
    EXPECT_EQ(home->Get(SmtpHost), "smtp.example.org");
    EXPECT_EQ(home->GetReceivePort(), 993);
    EXPECT_EQ(home->GetSmtpPort(), 465);
    EXPECT_TRUE(home->Get(SmtpAuth));
    EXPECT_TRUE(home->Get(CheckAtStartup));
    EXPECT_FALSE(home->Get(ForwardAsAttachment));
    EXPECT_EQ(home->Get(ReadingConfirmationAction), 1);
    EXPECT_TRUE(home->Get(AskBeforeReadingConfirmation));
    EXPECT_TRUE(home->Get(PeriodicCheck));
    EXPECT_EQ(home->Get(CheckPeriod), 10);
    EXPECT_EQ(home->GetUserName(), "ann@example.org");
    EXPECT_EQ(home->GetPassword(), "hush");
    EXPECT_FALSE(home->Get(PlainLoginAllowed));
    EXPECT_TRUE(later.Folders(*home).Inbox());
}

// A screen reader that hears of the caret before the focus reads only the field, not the page.
TEST_F(AccountWizard, ReportsNoCaretBeforeThePageIsRead) {
    AccountWizardOptions options;
    options.firstStart = true;
    options.restore = [](QWidget*, const std::filesystem::path&) { return false; };
    Run(
        [](Hand& hand) {
            int reports = 0;
            for (const char* field : {"eName", "eFrom"})
                QObject::connect(hand.window.findChild<QLineEdit*>(field), &QLineEdit::cursorPositionChanged,
                                 [&] { ++reports; });
            hand.Click("bNext");
            EXPECT_EQ(hand.Page(), "DefaultPage");
            EXPECT_EQ(reports, 0);
            hand.Type("eName", "Home");
            reports = 0;
            hand.Click("bNext");
            EXPECT_EQ(hand.Page(), "EmailPage");
            EXPECT_EQ(reports, 0);
            static_cast<QDialog&>(hand.window).done(QDialog::Rejected);
        },
        options);
}

TEST(ServerInfo, AppliesOnlyWhatFitsAndNeverRemovesEncryption) {
    const std::string text = "ServerInfo=Example.org\nDefGroup=pop3\n:POP3\nMailServer = a=b\n";
    EXPECT_EQ(ServerInfo::Parse(text, "example.ORG")->Get("pop3", "mailserver"), "a=b");
    EXPECT_FALSE(ServerInfo::Parse(text, "example.com"));
    const std::string imapOnly = WriteServerInfo("example.org", {.imap = {"box"}, .smtp = {"out"}});
    EXPECT_EQ(ServerInfo::Parse(imapOnly, "example.org")->Get("pop3", "SMTP"), "out");
    EXPECT_FALSE(ServerInfo::Parse("ServerInfo=example.org\nDefGroup=imap4\n:pop3\n", "example.org"));

    const TestContext test;
    const auto apply = [&](std::string_view values) {
        TDataContainer settings;
        ApplyServerValues(values, {"ann@example.org", "hush"}, test.context.secrets, settings);
        return settings;
    };
    using namespace AccountProperty;
    EXPECT_EQ(apply("('','','SMTPAuth,SMTPUser,PortSmtpTLS','TRUE,x')").Count(), 0u);
    const TDataContainer settings = apply(
        "('','','SendConnection,reciveconnection,PortSmtpTLS,PortPopTLS,SMTPType,SMTPUser,SMTPPass',"
        "'STARTTLS,None,587,0,Specific,&FromAddr,&Pass')");
    EXPECT_EQ(settings.Get(SendConnection), std::int32_t(ConnectionSecurity::StartTls));
    EXPECT_EQ(settings.Get(ReceiveConnection), std::int32_t(ConnectionSecurity::Tls));
    EXPECT_EQ(settings.Get(SmtpPort), 587);
    EXPECT_EQ(settings.Get(Pop3TlsPort), 995);
    EXPECT_TRUE(settings.Get(SmtpOwnLogin));
    EXPECT_EQ(settings.Get(SmtpUser), "ann@example.org");
    EXPECT_EQ(test.context.secrets.Open(settings.Get(SmtpPassword)).ValueOr({}), "hush");
}

TEST_F(AccountWizard, KnowsTheServersOfLargeProviders) {
    EXPECT_TRUE(Run([](Hand& hand) {
        hand.Type("eName", "Home");
        hand.Click("bNext");
        hand.Type("eFrom", "Ann Lee");
        hand.Type("eAddress", "ann.lee@iCloud.com");
        hand.Click("bNext");
        hand.Click("bNext");
        hand.Type("ePassword", "hush");
        hand.Click("bNext");
        EXPECT_EQ(hand.Page(), "InfoPage");
        hand.Finish();
    }));
    const auto home = store.Accounts().FindUser("Home");
    ASSERT_TRUE(home);
    EXPECT_EQ(home->GetProtocol(), MailProtocol::Imap);
    EXPECT_EQ(home->Get(AccountProperty::MailServer), "imap.mail.me.com");
    EXPECT_EQ(home->GetReceivePort(), 993);
    EXPECT_EQ(home->Get(AccountProperty::SmtpHost), "smtp.mail.me.com");
    EXPECT_EQ(home->GetSmtpPort(), 587);
    EXPECT_EQ(home->GetUserName(), "ann.lee@iCloud.com");
    EXPECT_FALSE(home->Get(AccountProperty::PlainLoginAllowed));
    EXPECT_EQ(home->Get(AccountProperty::DeleteMode), static_cast<std::int32_t>(DeleteMode::ToTrash));
}

TEST(ServerInfo, KnowsWhichProvidersFileSentMail) {
    EXPECT_TRUE(FilesSentMail("smtppro.zoho.com", "imappro.zoho.com"));
    EXPECT_FALSE(FilesSentMail("smtp.gmail.com", "imap.example.org"));
}

TEST_F(AccountWizard, SaysThatMicrosoftRefusesPasswords) {
    for (const bool isOwnDomain : {false, true})
        EXPECT_FALSE(Run([&](Hand& hand) {
            hand.Type("eName", "Home");
            hand.Click("bNext");
            hand.Type("eFrom", "Ann Lee");
            hand.Type("eAddress", isOwnDomain ? "ann@company.test" : "ann@hotmail.com");
            hand.Click("bNext");
            if (isOwnDomain) hand.Type("ePOP", "outlook.office365.com");
            if (isOwnDomain) hand.Type("eSMTP", "smtp.office365.com");
            hand.Click("bNext");
            hand.Type("ePassword", "hush");
            hand.Click("bNext");
            EXPECT_EQ(hand.Page(), "InfoPage");
            EXPECT_TRUE(hand.window.findChild<QLabel*>("lInfo")->text().contains("Microsoft"));
        }));
}

TEST_F(AccountWizard, AsksTheDomainForItsServersAndKeepsWhatTheUserTyped) {
    const net::testing::TestAuthority authority;
    const std::string script = R"(TLS
        C: GET /example.org HTTP/1.1
        C: Host: *
        C: Connection: *
        C:
        S: HTTP/1.1 200 OK
        S:
        S: <clientConfig version="1.1"><emailProvider id="example.org">
        S: <incomingServer type="imap"><hostname>plain.example.net</hostname><port>143</port>
        S: <socketType>plain</socketType><username>%EMAILADDRESS%</username></incomingServer>
        S: <incomingServer type="pop3"><hostname>box.example.net</hostname><port>1995</port>
        S: <socketType>SSL</socketType><username>%EMAILLOCALPART%@%EMAILDOMAIN%</username></incomingServer>
        S: <outgoingServer type="smtp"><hostname>out.example.net</hostname><port>2587</port>
        S: <socketType>STARTTLS</socketType></outgoingServer></emailProvider></clientConfig>
        CLOSE)";
    net::testing::ScriptedServer server({script, script}, authority.Issue({"localhost"}));
    const NetworkAccess network{.authorityFile = authority.File()};
    const std::string address = "https://localhost:" + std::to_string(server.Port()) + "/%s";
    AccountWizardOptions options;
    options.network = &network;
    options.publishedServers = address;
    EXPECT_TRUE(Run(
        [](Hand& hand) {
            hand.Type("eName", "Home");
            hand.Click("bNext");
            hand.Type("eFrom", "Ann Lee");
            hand.Type("eAddress", "ann@example.org");
            hand.Click("bNext");
            hand.Type("eSMTP", "mine.example.org");
            hand.Type("eSendPort", "4465");
            const auto* box = hand.window.findChild<QComboBox*>("ePOP");
            const auto waitForServers = [box] {
                EXPECT_TRUE(QTest::qWaitFor([&] { return box->currentText() == "box.example.net"; }, 60'000))
                    << box->currentText().toStdString();
            };
            waitForServers();
            // What one domain has published says nothing about another.
            hand.Click("bBack");
            hand.Type("eAddress", "ann@home");
            hand.Click("bNext");
            EXPECT_EQ(box->currentText(), "imap.home");
            hand.Click("bBack");
            hand.Type("eAddress", "ann@example.org");
            hand.Click("bNext");
            waitForServers();
            hand.Finish();
        },
        options));
    EXPECT_EQ(server.Problem(), "");
    const auto home = store.Accounts().FindUser("Home");
    ASSERT_TRUE(home);
    EXPECT_EQ(home->GetProtocol(), MailProtocol::Pop3);
    EXPECT_EQ(home->GetReceivePort(), 1995);
    EXPECT_EQ(home->Get(AccountProperty::SmtpHost), "mine.example.org");
    EXPECT_EQ(home->GetSmtpPort(), 4465);
    EXPECT_EQ(home->GetUserName(), "ann@example.org");
}

TEST_F(AccountWizard, AnExchangeAccountNeedsNoSmtpServer) {
    EXPECT_TRUE(Run(
        [](Hand& hand) {
            hand.Type("eName", "Work");
            hand.Click("bNext");
            hand.Type("eFrom", "Bob Ray");
            hand.Type("eAddress", "bob@example.org");
            hand.Click("bNext");
            QTest::keyClick(hand.window.findChild<QWidget*>("rbMAPI"), Qt::Key_Space);
            hand.Type("ePOP", "office");
            hand.window.findChild<QComboBox*>("eSMTP")->clearEditText();
            hand.Finish();
        },
        {.protocols = {MailProtocol::Pop3, MailProtocol::Exchange}}));
    EXPECT_EQ(store.Accounts().FindUser("Work")->GetProtocol(), MailProtocol::Exchange);
}

TEST_F(AccountWizard, TakesWhatTheUserDecides) {
    AccountWizardOptions options;
    options.protocols = {MailProtocol::Pop3, MailProtocol::Imap};
    EXPECT_TRUE(Run(
        [](Hand& hand) {
            hand.Type("eName", "Work");
            hand.Click("bNext");
            hand.Type("eFrom", "Bob Ray");
            hand.Type("eAddress", "bob@example.org");
            hand.Click("bNext");
            QTest::keyClick(hand.window.findChild<QWidget*>("rbIMAP"), Qt::Key_Space);
            EXPECT_EQ(hand.window.findChild<QComboBox*>("ePOP")->currentText(), "imap.example.org");
            EXPECT_EQ(hand.window.findChild<QSpinBox*>("eReceivePort")->value(), 993);
            hand.Type("ePOP", "localhost");
            hand.Choose("cbReceiveConnection", ConnectionSecurity::None);
            EXPECT_TRUE(hand.window.findChild<QLabel*>("lReceiveWarning")->isVisible());
            hand.Type("eReceivePort", "4143");
            hand.Choose("cbSendConnection", ConnectionSecurity::StartTls);
            EXPECT_EQ(hand.window.findChild<QSpinBox*>("eSendPort")->value(), 587);
            // Going back loses nothing, and a corrected address only what was proposed.
            hand.Click("bBack");
            hand.Type("eAddress", "bob@example.com");
            hand.Click("bNext");
            hand.window.findChild<QAbstractButton*>("cbImapNoTrash")->click();
            hand.Finish();
        },
        options));
    const auto work = store.Accounts().FindUser("Work");
    ASSERT_TRUE(work);
    EXPECT_EQ(work->GetProtocol(), MailProtocol::Imap);
    EXPECT_EQ(work->Get(AccountProperty::MailServer), "localhost");
    EXPECT_EQ(work->Get(AccountProperty::SmtpHost), "smtp.example.com");
    EXPECT_EQ(work->GetReceivePort(), 4143);
    EXPECT_EQ(work->GetSmtpPort(), 587);
    EXPECT_TRUE(work->Get(AccountProperty::PlainLoginAllowed));
    EXPECT_EQ(work->Get(AccountProperty::DeleteMode), static_cast<std::int32_t>(DeleteMode::MarkOnly));
}

TEST_F(AccountWizard, StaysUntilWhatIsNeededIsThere) {
    ASSERT_TRUE(store.AddAccount("Ann"));
    EXPECT_FALSE(Run([](Hand& hand) {
        for (const char* name : {" ", "a/b", "ann"}) {
            hand.Type("eName", name);
            EXPECT_NE(hand.Refused(), "") << name;
            EXPECT_EQ(hand.Page(), "DefaultPage");
        }
        hand.Type("eName", "Bob");
        hand.Click("bNext");
        EXPECT_EQ(hand.Refused(), GetLng(Text::YouMustEnterYourName));
        hand.Type("eFrom", "Bob Ray");
        EXPECT_EQ(hand.Refused(), GetLng(Text::YouMustEnterYourE));
        for (const char* address :
             {"bob", "bob@", "@example.org", "b b@example.org", "Bob <bob@example.org>"}) {
            hand.Type("eAddress", address);
            EXPECT_NE(hand.Refused(), "") << address;
            EXPECT_EQ(hand.Page(), "EmailPage");
        }
        hand.Type("eAddress", "bob@example.org");
        hand.Click("bNext");
        EXPECT_TRUE(
            hand.window.findChild<QWidget*>("lProtocol")->property("text").toString().startsWith("IMAP"));
        hand.Type("ePOP", " ");
        EXPECT_NE(hand.Refused(), "");
        EXPECT_EQ(hand.Page(), "ServersPage");
    }));
    EXPECT_EQ(store.Accounts().All().size(), 1u);
    EXPECT_FALSE(std::filesystem::exists(test.context.dataFolder / "Bob"));
}

TEST_F(AccountWizard, BringsBackAnAccountThatWasKept) {
    const auto old = store.AddAccount("Ann");
    ASSERT_TRUE(old);
    (*old)->SetPassword("hush");
    (*old)->Set(AccountProperty::FromName, "Ann Lee");
    (*old)->Set(AccountProperty::FromAddress, "ann@example.org");
    (*old)->Set(AccountProperty::MailServer, "mail.example.net");
    (*old)->Set(AccountProperty::SmtpHost, "mail.example.net");
    (*old)->Set(AccountProperty::ReceiveConnection, static_cast<std::int32_t>(ConnectionSecurity::StartTls));
    (*old)->Set(AccountProperty::AuthMethod, 3); // the pages can't show it
    ASSERT_TRUE(store.Folders(**old).Add(store.Folders(**old).Root(), "Letters"));
    ASSERT_TRUE(store.RemoveAccount(**old, AccountList::Files::Keep));
    EXPECT_TRUE(Run([](Hand& hand) {
        hand.Type("eName", "Ann");
        hand.Finish();
    }));
    const auto ann = store.Accounts().FindUser("Ann");
    ASSERT_TRUE(ann);
    EXPECT_EQ(ann->GetPassword(), "hush");
    EXPECT_EQ(ann->Get(AccountProperty::MailServer), "mail.example.net");
    EXPECT_EQ(ann->Get(AccountProperty::ReceiveConnection),
              static_cast<std::int32_t>(ConnectionSecurity::StartTls));
    EXPECT_EQ(ann->Get(AccountProperty::AuthMethod), 3);
    EXPECT_TRUE(store.FindFolder("\\\\Ann\\Letters"));
}

TEST_F(AccountWizard, TakesOverTheAccountOfAnOlderProgram) {
    const auto record = [](char tag, const std::string& payload) {
        return std::string{tag, 0, 0, 0, static_cast<char>(payload.size()), 0, 0, 0} + payload;
    };
    const auto text = [&](char tag, const std::string& value) {
        return record(tag, std::string{static_cast<char>(value.size()), 0, 0, 0} + value);
    };
    std::string switches(13, '\0');
    switches[5] = 2;  // IMAP
    switches[10] = 1; // DeleteMode::ToFolder
    const std::filesystem::path home = test.context.dataFolder / "Ann";
    std::filesystem::create_directories(home);
    std::ofstream(home / "ACCOUNT.CFG") << text(1, "Ann Lee") + text(2, "ann@example.org") +
                                               text(10, "mail.example.net") + text(11, "mail.example.net") +
                                               record(69, switches);
    EXPECT_TRUE(Run([](Hand& hand) {
        hand.Type("eName", "Ann");
        hand.Click("bNext");
        hand.Click("bNext");
        hand.Type("ePOP", "new.example.net"); // None of its mail is shown, so the server may be another one.
        hand.Finish();
    }));
    const auto ann = store.Accounts().FindUser("Ann");
    ASSERT_TRUE(ann);
    EXPECT_EQ(ann->GetHomeDir(), home);
    EXPECT_EQ(ann->Get(AccountProperty::MailServer), "new.example.net");
    EXPECT_EQ(ann->Get(AccountProperty::Protocol), static_cast<int>(MailProtocol::Imap));
    EXPECT_EQ(ann->GetUserName(), "ann@example.org");
    EXPECT_EQ(ann->Get(AccountProperty::DeleteMode), static_cast<int>(DeleteMode::ToFolder));
}

TEST_F(AccountWizard, MailOfAnotherServerStaysWhereItWasKept) {
    const Ref<TUser> old = *store.AddAccount("Ann", MailProtocol::Imap);
    old->Set(AccountProperty::FromAddress, "ann@example.org");
    old->Set(AccountProperty::FromName, "Ann Lee");
    old->Set(AccountProperty::MailServer, "old.example.org");
    old->Set(AccountProperty::SmtpHost, "old.example.org");
    old->SetSecret(AccountProperty::UserName, "ann");
    ASSERT_TRUE(old->SaveSettings());
    const std::filesystem::path kept = old->GetHomeDir();
    ASSERT_TRUE(store.RemoveAccount(*old, AccountList::Files::Keep));
    std::string told;
    EXPECT_TRUE(Run([&](Hand& hand) {
        hand.Type("eName", "Ann");
        hand.Click("bNext");
        hand.Click("bNext");
        hand.Type("ePOP", "new.example.org");
        WhenOpen([&](QWidget& question) {
            told = static_cast<QMessageBox&>(question).text().toStdString();
            QTest::keyClick(&question, Qt::Key_Return);
        });
        hand.Finish();
    }));
    EXPECT_NE(told.find("old.example.org"), told.npos);
    const Ref<TUser> ann = store.Accounts().FindUser("Ann");
    ASSERT_TRUE(ann);
    EXPECT_EQ(ann->Get(AccountProperty::MailServer), "new.example.org");
    EXPECT_NE(ann->GetHomeDir(), kept);
    EXPECT_TRUE(store.Accounts().HoldsAccount(kept));
}

TEST_F(AccountWizard, OffersABackupAtTheFirstStart) {
    AccountWizardOptions options;
    options.firstStart = true;
    options.restore = [](QWidget*, const std::filesystem::path&) { return false; };
    EXPECT_FALSE(Run(
        [](Hand& hand) {
            EXPECT_EQ(hand.Page(), "InstallPage");
            hand.Click("bNext");
            EXPECT_EQ(hand.Page(), "DefaultPage");
            hand.Click("bBack");
            EXPECT_EQ(hand.Page(), "InstallPage");
            // Cancelling ends the program, so it takes a second decision.
            WhenOpen([](QWidget& question) { QTest::keyClick(&question, Qt::Key_Return); });
            hand.Click("bCancel");
            EXPECT_TRUE(hand.window.isVisible());
            WhenOpen([](QWidget& question) {
                auto& box = static_cast<QMessageBox&>(question);
                for (QAbstractButton* button : box.buttons())
                    if (box.buttonRole(button) == QMessageBox::YesRole) return button->click();
            });
            hand.Click("bCancel");
            EXPECT_FALSE(hand.window.isVisible());
        },
        options));
}

}
}
