#include "net/ui/ServerQuestions.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QTreeWidget>

#include "net/ui/CertificateChain.h"
#include "net/ui/TlsTrustForm.h"
#include "support/Modal.h"
#include "support/TestContext.h"
#include "support/TestOffice.h"
#include "support/net/ScriptedServer.h"
#include "ui/shell/AccountWindows.h"

namespace mailer {
namespace {

class TrustQuestions : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directories(test.context.dataFolder);
        test.mainQueue.Drain(); // Questions then run on this thread.
        StartProgram();
    }
    void StartProgram() {
        trust = std::make_shared<ServerQuestions>(test.mainQueue, test.files, test.context.dataFolder);
    }
    bool Connects(const std::string& host, const net::testing::Identity& identity) {
        net::testing::ScriptedServer server("TLS\nSILENCE", identity);
        net::Connection connection({.host = "127.0.0.1", .port = server.Port(), .trust = trust});
        return connection.Open() && connection.StartTls(host);
    }
    static void Answer(const char* button) {
        WhenOpen([button](QWidget& window) { WindowHand(window).Click(button); });
    }
    // While a modal window is open, no question is asked.
    bool ConnectsUnasked(const std::string& host, const net::testing::Identity& identity) {
        QDialog other;
        other.setModal(true);
        other.show();
        return Connects(host, identity);
    }

    TestContext test;
    std::shared_ptr<ServerQuestions> trust;
    const net::testing::TestAuthority unknown;
};

TEST_F(TrustQuestions, AnAcceptedCertificateCountsForItsOwnHostOnly) {
    const auto both = unknown.Issue({"a.example", "b.example"});
    Answer("bCancel");
    EXPECT_FALSE(Connects("a.example", both));
    trust->AskAgain();
    Answer("bOK");
    EXPECT_TRUE(Connects("a.example", both));
    Answer("bAddToTrusted");
    ASSERT_EQ(trust->Ask({.host = "c.example", .certificates = {unknown.Der()}}), net::TrustAnswer::Once);

    EXPECT_TRUE(ConnectsUnasked("A.example", both));
    EXPECT_FALSE(ConnectsUnasked("b.example", both)) << "the same certificate, another host";
    EXPECT_FALSE(ConnectsUnasked("a.example", unknown.Issue({"a.example"})))
        << "the same host, another certificate";
    EXPECT_FALSE(ConnectsUnasked("c.example", unknown.Issue({"c.example"})))
        << "issued by an accepted certificate";

    StartProgram();
    EXPECT_FALSE(ConnectsUnasked("a.example", both));
    EXPECT_TRUE(trust->IsAccepted("c.example", unknown.Der()));
}

// The program tries to connect again and again while the login page of a hotel answers for the server.
TEST_F(TrustQuestions, OnlyTheUserBringsUpAQuestionAboutAServerThatWasValid) {
    trust->NoteValid("A.example");
    trust->NoteValid("b.example");
    StartProgram();
    const auto page = unknown.Issue({"login.hotel.example"});
    QStringList captions;
    const auto refuse = [&](QWidget& window) {
        captions << window.findChild<QLabel*>("lCaption")->text();
        WindowHand(window).Click("bCancel");
    };
    WhenOpen(refuse);
    EXPECT_FALSE(Connects("a.example", page));
    EXPECT_EQ(captions.size(), 0);
    trust->AskAgain();
    EXPECT_FALSE(Connects("a.example", page));
    ASSERT_EQ(captions.size(), 1);
    EXPECT_TRUE(captions[0].contains("this server had a valid certificate"));

    WhenOpen(refuse);
    EXPECT_FALSE(Connects("a.example", page));
    EXPECT_FALSE(Connects("a.example", unknown.Issue({"b.hotel.example"})));
    EXPECT_FALSE(Connects("b.example", page));
    EXPECT_EQ(captions.size(), 1);
    trust->AskAgain();
    EXPECT_FALSE(Connects("a.example", page));
    EXPECT_EQ(captions.size(), 2);
}

TEST_F(TrustQuestions, WhatWasAcceptedCanBeRestoredAndWithdrawn) {
    const auto accept = [&](const char* host) {
        Answer("bAddToTrusted");
        ASSERT_EQ(trust->Ask({.host = host, .certificates = {unknown.Der()}}), net::TrustAnswer::Once);
    };
    accept("a.example");
    const auto saved = trust->MakeBackupSource().save();
    ASSERT_TRUE(saved && saved->size() == 1);
    ASSERT_TRUE(trust->Withdraw(trust->AcceptedCertificates()));
    EXPECT_FALSE(trust->IsAccepted("a.example", unknown.Der()));

    accept("b.example");
    const BackupSource source = trust->MakeBackupSource();
    ASSERT_TRUE(source.accepts(saved->front().name));
    ASSERT_TRUE(source.restore({saved->front().name, saved->front().bytes + "noise\nc.example ?\n"}));
    StartProgram();
    EXPECT_THAT(trust->AcceptedCertificates(),
                testing::ElementsAre(AcceptedCertificate{"a.example", unknown.Der()},
                                     AcceptedCertificate{"b.example", unknown.Der()}));
}

TEST_F(TrustQuestions, ATrustedCertificateWithAnotherNameIsNotCalledUntrusted) {
    for (const bool isTrusted : {false, true}) {
        if (isTrusted) {
            ASSERT_TRUE(trust->AddTrustedRoot(unknown.Der()));
        }
        QString caption;
        WhenOpen([&](QWidget& window) {
            caption = window.findChild<QLabel*>("lCaption")->text();
            WindowHand(window).Click("bCancel");
        });
        ShowTlsTrust({.host = "a.example", .isForOtherHost = true, .certificates = {unknown.Der()}}, *trust);
        EXPECT_TRUE(caption.contains("not made for this server name"));
        EXPECT_EQ(caption.contains("not trusted"), !isTrusted);
    }
}

TEST_F(TrustQuestions, AnUnansweredQuestionRefuses) {
    EXPECT_EQ(ShowTlsTrust({.host = "a.example", .certificates = {unknown.Der()}}, *trust,
                           std::chrono::milliseconds(1)),
              TrustChoice::Refuse);
}

// The window in front owns the question, and may close by itself while the user reads the certificate.
TEST_F(TrustQuestions, TheCertificateClosesWithTheWindowInFront) {
    for (const bool addsRoot : {false, true}) {
        auto* inFront = new QDialog;
        inFront->setProperty(kWaitsForServer, true);
        inFront->setModal(true);
        inFront->show();
        WhenOpen("TTlsTrustForm", [=](QWidget& question) {
            WhenOpen([=](QWidget& viewer) {
                if (!addsRoot) return delete inFront;
                WhenOpen([=](QWidget& confirmation) {
                    delete inFront;
                    WindowHand(confirmation).Click("b1");
                });
                viewer.findChild<QAbstractButton*>("bAddTrustedRoot")->click();
            });
            WindowHand(question).Click("bViewCert");
        });
        EXPECT_EQ(ShowTlsTrust({.host = "a.example", .certificates = {unknown.Der()}}, *trust),
                  TrustChoice::Refuse);
    }
}

TEST_F(TrustQuestions, ARootAddedInTheViewerVouchesForItsCertificates) {
    WhenOpen([](QWidget& viewer) {
        WhenOpen([](QWidget& question) {
            WindowHand(question).Click("b1");
            // The viewer closes and opens again with the new status.
            QObject::connect(question.parentWidget()->window(), &QObject::destroyed, [] {
                WhenOpen([](QWidget& again) {
                    EXPECT_EQ(again.findChild<QLabel*>("lGeneralStatus")->text(),
                              "This certificate is valid");
                    WindowHand(again).Click("bOK");
                });
            });
        });
        viewer.findChild<QAbstractButton*>("bAddTrustedRoot")->click();
    });
    EXPECT_TRUE(ViewCertificate({unknown.Der()}, *trust, nullptr));
    StartProgram();
    EXPECT_TRUE(ConnectsUnasked("a.example", unknown.Issue({"a.example"})));
    EXPECT_FALSE(ConnectsUnasked("b.example", unknown.Issue({"a.example"})));
    EXPECT_TRUE(DescribeChain({"no certificate"}, {}).empty());
}

// Otherwise the password of the mailbox would be typed for the other server.
TEST(LoginWindow, TellsWhichServerAsks) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::AskPassword, true);
    office.account->Set(AccountProperty::MailServer, "localhost");
    office.account->Set(AccountProperty::SmtpAuth, true);
    office.account->Set(AccountProperty::SmtpOwnLogin, true);
    office.account->Set(AccountProperty::SmtpUser, "ann-out");
    const auto questions =
        std::make_shared<ServerQuestions>(test.mainQueue, test.files, test.context.dataFolder);
    office.context.askLogin = [&](const LoginQuestion& question) { return questions->AskLogin(question); };
    const auto answer = [](const QString& server, const QString& user, const char* password) {
        WhenOpen([=](QWidget& window) {
            EXPECT_TRUE(window.windowTitle().contains("Ann")) << window.windowTitle().toStdString();
            EXPECT_TRUE(window.findChild<QLabel*>("lReason")->text().contains(server));
            EXPECT_EQ(window.findChild<QLineEdit*>("eUser")->text(), user);
            WindowHand(window).Type("ePassword", password);
            WindowHand(window).Click("bConfirm");
        });
    };
    answer("localhost", "ann", "in");
    EXPECT_EQ(office.Fetch("S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS in\nS: +OK\nC: STAT\n"
                           "S: +OK 0 0\nC: QUIT\nS: +OK\n"),
              "");
    office.Queue("To: bob@x.org\r\n\r\ntext\r\n");
    answer("127.0.0.1", "ann-out", "out");
    EXPECT_EQ(office.Send("S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 334\n"
                          "C: AGFubi1vdXQAb3V0\nS: 235 in\nC: MAIL *\nS: 421 later\nCLOSE"),
              "");
}

}
}
