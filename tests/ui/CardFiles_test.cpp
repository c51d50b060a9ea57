#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QProcess>
#include <QPushButton>
#include <QTabWidget>
#include <QTableWidget>
#include <fstream>

#include "cardfile/ListStore.h"
#include "cardfile/ui/CardFileEditor.h"
#include "cardfile/ui/FormImport.h"
#include "cardfile/ui/FormSupport.h"
#include "cardfile/ui/ListDialogs.h"
#include "cardfile/ui/Submitter.h"
#include "message/content/ContentLoader.h"
#include "store/config/ConfigDB.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/net/BusyJobs.h"
#include "support/net/MailServers.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/QrCodes.h"
#include "viewer/ViewFrame.h"

namespace mailer::cardfile {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

template <class Control>
Control& In(QWidget& window, const char* name) {
    return *window.findChild<Control*>(name);
}

void Press(QWidget& window, const char* name) { In<QAbstractButton>(window, name).click(); }

struct CardFiles : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        services = &program.Run().GetServices();
        ann = *services->store.AddAccount("Ann");
        goods.SetRows({{"pear", "2"}, {"fig", "3"}});
    }
    TListDataIO Lists() { return TListDataIO(services->files, services->dataFolder); }
    void Configure(const TCardFile& card) {
        TDataContainer link;
        card.CopyToLink(link, card.WritePlainMessage());
        ASSERT_TRUE(StoreLink(*services, 0, link));
    }
    // Returns the first message of the Outbox, or an empty text.
    std::string Queued() {
        const auto base = (*services->store.Folders(*ann).Ensure(StandardFolder::Outbox))->Handle();
        const auto content = TMsgContentLoader().LoadFromFolder(*base, 1);
        return content ? *ReadAll(*(*content)->message.Raw()) : "";
    }

    TestFolder home;
    Program program{home};
    Services* services = nullptr;
    Ref<TUser> ann;
    TListData goods{.key = {"goods", "default"}, .fields = {{"name"}, {"price"}}};
};

TEST_F(CardFiles, AFormIsDesignedFilledFromAListCheckedAndQueued) {
    ASSERT_TRUE(Lists().WriteLists({&goods, 1}));
    TDataContainer link;
    WhenOpen("CardFileEditor", [](QWidget& editor) {
        WindowHand(editor).Type("eName", "Order");
        In<QPlainTextEdit>(editor, "eSource")
            .insertPlainText("<input name=item lists=goods><input name=count><input name=twice>");
        auto& grid = In<QTableWidget>(editor, "sgParams");
        ASSERT_TRUE(Soon([&] { return grid.rowCount() == 3; }));
        In<QTabWidget>(editor, "pcPages").setCurrentIndex(1);
        grid.setCurrentCell(1, 0);
        Press(editor, "rbNumeric");
        grid.setCurrentCell(2, 0);
        Press(editor, "cbCalculated");
        WindowHand(editor).Type("eExpression", "count*2");
        Press(editor, "bOK");
    });
    ASSERT_TRUE(EditCardFile(*services, nullptr, link));
    ASSERT_TRUE(StoreLink(*services, 0, link));

    WhenOpen("CardFileSubmiter", [this](QWidget& form) {
        In<QComboBox>(form, "cbRecipient").setEditText("shop@example.org");
        QTest::mouseDClick(&In<QLineEdit>(form, "item"), Qt::LeftButton);
        QWidget& picker = *FindWindow("fmCfList");
        QTest::keyClick(&In<QWidget>(picker, "sgRows"), 'F');
        QTest::keyClick(&In<QWidget>(picker, "eFilter"), Qt::Key_Return);
        Press(form, "bOK");
        EXPECT_EQ(In<QTableWidget>(form, "fm_Errtxt").item(0, 1)->text(), " numeric value");
        EXPECT_EQ(Queued(), "");
        WindowHand(form).Type("count", "21");
        In<QTabWidget>(form, "pcPages").setCurrentIndex(1);
        EXPECT_TRUE(Soon([&] { return form.findChild<viewer::TMsgViewFrame*>() != nullptr; }));
        Press(form, "bOK");
    });
    EXPECT_TRUE(ShowCardFileSubmitter(*services, nullptr, {.formName = "ORDER"}));
    EXPECT_THAT(Queued(), HasSubstr("count=21&item=fig&twice=42"));
}

void PressEnterIn(QWidget& form, const char* name) {
    auto& field = In<QLineEdit>(form, name);
    ASSERT_TRUE(Soon([&] {
        form.activateWindow();
        field.setFocus();
        return field.hasFocus();
    }));
    QTest::keyClick(&field, Qt::Key_Return);
}

TEST_F(CardFiles, EnterDoesNotSendAFormWithoutAButton) {
    Configure({.name = "Order",
               .rawHtml = "<form><input name=a><input name=b><input name=twice></form>",
               .parameters = {{"a"}, {"b"}, {.name = "twice", .isCalculated = true, .expression = "a*2"}},
               .allowedRecipients = {"shop@example.org"}});
    WhenOpen("CardFileSubmiter", [](QWidget& form) {
        WindowHand(form).Type("a", "21");
        PressEnterIn(form, "a");
        for (const char* control : {"cbRecipient", "HtmlViewer"})
            QTest::keyClick(&In<QWidget>(form, control), Qt::Key_Return);
        EXPECT_TRUE(form.isVisible());
        EXPECT_EQ(In<QLineEdit>(form, "twice").text(), "42");
        static_cast<QDialog&>(form).done(QDialog::Rejected);
    });
    EXPECT_FALSE(ShowCardFileSubmitter(*services, nullptr, {.formName = "Order"}));
    EXPECT_EQ(Queued(), "");
}

struct FormButtons : CardFiles, testing::WithParamInterface<int> {};

TEST_P(FormButtons, SendTheirValueWithTheForm) {
    constexpr const char* kOne = "<form><input name=a value=1><button name=go value=yes>Go</button></form>";
    constexpr const char* kTwo =
        "<form><input name=a value=1><button name=go value=yes>Accept</button>"
        "<button name=go value=no>Decline</button></form>";
    const auto press = [](int button) {
        return [button](QWidget& form) { form.findChildren<QPushButton*>("go").at(button)->click(); };
    };
    const auto pressEnter = [](QWidget& form) { PressEnterIn(form, "a"); };
    const auto pressOk = [](QWidget& form) { Press(form, "bOK"); };
    const struct {
        const char* html;
        std::function<void(QWidget&)> submit;
        const char* sent;
    } cases[] = {{kOne, press(0), "a=1&go=yes"},
                 {kOne, pressOk, "a=1&go=yes"},
                 {kTwo, press(1), "a=1&go=no"},
                 {kTwo, pressEnter, "a=1&go=yes"},
                 {kTwo, pressOk, "a=1&go="}};
    const auto& [html, submit, sent] = cases[GetParam()];
    Configure({.name = "Poll",
               .rawHtml = html,
               .parameters = {{"a"}, {"go"}},
               .allowedRecipients = {"poll@example.org"}});
    WhenOpen("CardFileSubmiter", submit);
    EXPECT_TRUE(ShowCardFileSubmitter(*services, nullptr, {.formName = "Poll"}));
    EXPECT_THAT(Queued(), HasSubstr(sent + std::string("\r\n")));
}
INSTANTIATE_TEST_SUITE_P(, FormButtons, testing::Range(0, 5));

TEST_F(CardFiles, SubmittingSendsTheFormAndLeavesOtherMailQueued) {
    MAILER_NEEDS_MAIL_SERVERS();
    net::testing::MailServers servers;
    ann->Set(AccountProperty::FromAddress, "ann@mail.test");
    ann->Set(AccountProperty::SmtpHost, "localhost");
    ann->Set(AccountProperty::SmtpPort, servers.GetPorts().smtp);
    ann->Set(AccountProperty::SendConnection, 0);
    for (const auto& option : {AccountProperty::PlainLoginAllowed, AccountProperty::SmtpAuth})
        ann->Set(option, true);
    ann->SetUserName(servers.kUser);
    ann->SetPassword(servers.kPassword);
    FolderTree& folders = services->store.Folders(*ann);
    NewMessage waiting = NewMessage::FromBytes("From: ann@mail.test\r\nTo: bob@mail.test\r\n\r\nlater\r\n");
    waiting.isOurs = true;
    ASSERT_TRUE(folders.Outbox()->Handle()->OpenBase()->AddMessage(std::move(waiting)));
    Configure({.name = "Order", .allowedRecipients = {"shop@mail.test"}});

    EXPECT_TRUE(ShowCardFileSubmitter(*services, nullptr, {.formName = "Order", .submitsAtOnce = true}));
    const auto count = [](TMailFolder* folder) { return *folder->Handle()->OpenBase()->Count(); };
    EXPECT_TRUE(Soon([&] { return count(folders.Sent()) > 0 && !HasBusyJobs(services->connections); }));
    EXPECT_EQ(count(folders.Sent()), 1);
    EXPECT_THAT(Queued(), HasSubstr("later"));
}

TEST_F(CardFiles, AFailedSubmissionKeepsTheValues) {
    Configure({.name = "Secret",
               .rawHtml = "<input name=a>",
               .parameters = {{"a"}},
               .outputProtection = {.smime = true, .encrypt = true},
               .allowedRecipients = {"nobody@example.org"}});
    WhenOpen("CardFileSubmiter", [](QWidget& form) {
        WindowHand(form).Type("a", "typed");
        QTimer closer;
        QObject::connect(&closer, &QTimer::timeout, [&] {
            if (QWidget* box = QApplication::activeModalWidget(); box && box != &form) box->close();
        });
        closer.start(5);
        Press(form, "bOK");
        EXPECT_TRUE(form.isVisible());
        EXPECT_EQ(In<QLineEdit>(form, "a").text(), "typed");
        static_cast<QDialog&>(form).done(QDialog::Rejected);
    });
    EXPECT_FALSE(ShowCardFileSubmitter(*services, nullptr, {.formName = "Secret"}));
    EXPECT_EQ(Queued(), "");
}

TEST_F(CardFiles, TheCommandLineSubmitsWithoutAWindow) {
    Configure({.name = "Order",
               .rawHtml = "<input name=a><input name=f>",
               .parameters = {{"a"}, {"f", TCardFileParam::Type::FileName}},
               .outputType = OutputType::Xml,
               .allowedRecipients = {"shop@example.org"}});
    std::ofstream(home / "named.txt") << "text";
    std::ofstream(home / "values") << "a=1&f=" << (home / "named.txt").string();
    program.Run().Begin();
    QProcess start;
    start.setWorkingDirectory(QString::fromStdString(home.Path()));
    start.start(ProgramPath(), {"/CARDFILE:NAME=order;AUTOSUBMIT;DELDATAFILE;DATA=values"});
    start.waitForFinished();
    ASSERT_TRUE(Soon([&] { return !Queued().empty(); }));
    EXPECT_THAT(Queued(), testing::AllOf(HasSubstr("<param name=\"a\" value=\"1\"/>"), HasSubstr("text/xml"),
                                         HasSubstr("named.txt")));
    EXPECT_FALSE(std::filesystem::exists(home / "values"));
}

TEST_F(CardFiles, ImportingKeepsBothListsAndGrantsNoTrust) {
    ASSERT_TRUE(Lists().WriteLists({&goods, 1}));
    TListData theirs = goods;
    theirs.SetRows({{"plum", "9"}});
    const TCardFile card{
        .name = "Order", .rawHtml = "<input name=a>", .listsData = EncodeTransferText({theirs})};
    TDataContainer own;
    own.Set(TCardFileLink::kName, card.name);
    own.Set(LinkProperty::Trusted, true);
    const std::uint32_t id = *StoreLink(*services, 0, own);

    WhenOpen("fm_OpenAttachCardfile", [](QWidget& dialog) {
        EXPECT_FALSE(In<QLineEdit>(dialog, "a").isEnabled()); // It is filled in later.
        WhenOpen("ListQuestion", [](QWidget& question) { Press(question, "b1"); });
        Press(dialog, "bOK");
    });
    EXPECT_EQ(ImportCardFile(*services, nullptr, card.WritePlainMessage()), id);
    EXPECT_FALSE(services->config.FindById(id)->Get(LinkProperty::Trusted));
    EXPECT_EQ(Lists().LoadList(goods.key), theirs);
    EXPECT_EQ(Lists().LoadList({"goods (2)", "default"}).fields, goods.fields);
}

TEST_F(CardFiles, TheNameOfAReceivedFormCannotHideTheQuestionAboutIt) {
    std::string name = "Party\" is ready.\u2028\u2028Do you want to open the invitation?";
    for (int i = 0; i < 45; ++i) name += "\u2028";
    const TCardFile card{.name = name,
                         .rawHtml = "<input name=a>",
                         .parameters = {{.name = "a", .defaultTemplate = "%INCLUDE=\"/etc/hostname\""}}};
    WhenOpen("fm_OpenAttachCardfile", [](QWidget& dialog) { Press(dialog, "bOK"); });
    const auto id = ImportCardFile(*services, nullptr, card.WritePlainMessage());
    ASSERT_TRUE(id);
    WhenOpen("ConfirmationDlg", [](QWidget& box) {
        const auto& question = In<QLabel>(box, "qt_msgbox_label");
        EXPECT_TRUE(question.text().endsWith("Do you trust this form?"));
        EXPECT_EQ(question.visibleRegion(), question.rect());
        const QString details = In<QLabel>(box, "lDetails").text();
        EXPECT_FALSE(details.contains(QChar(0x2028)));
        EXPECT_EQ(details.count(u'\n'), 1);    // a line about the form and one for its macro
        QTest::keyClick(&box, Qt::Key_Return); // No is the preset.
        WhenOpen("CardFileSubmiter", [](QWidget& form) {
            EXPECT_EQ(In<QLineEdit>(form, "a").text(), "");
            static_cast<QDialog&>(form).done(QDialog::Rejected);
        });
    });
    EXPECT_FALSE(ShowCardFileSubmitter(*services, nullptr, {.link = *id}));
}

TEST_F(CardFiles, ColumnsMoveWithTheirFieldsAndMarksWithTheirRows) {
    ASSERT_TRUE(Lists().WriteLists({&goods, 1}));
    WhenOpen("fm_CfLists", [](QWidget& manager) {
        WhenOpen("CfListStuct", [](QWidget& dialog) {
            for (const char* button : {"bDown", "bAdd", "bOK"}) Press(dialog, button);
        });
        Press(manager, "bStructure");
        WhenOpen("fmListData", [](QWidget& dialog) {
            auto& grid = In<QTableWidget>(dialog, "sgData");
            grid.item(2, 1)->setText("4");
            WindowHand(dialog).Type("eSearch", "FIG");
            In<QWidget>(dialog, "eSearch").setFocus();
            QTest::keyClick(&In<QWidget>(dialog, "eSearch"), Qt::Key_Return);
            ASSERT_TRUE(dialog.isVisible());
            for (const char* button : {"bDel", "bUp"}) Press(dialog, button);
            EXPECT_EQ(grid.item(0, 0)->text(), "-1");
            Press(dialog, "bOK");
        });
        Press(manager, "bData");
        In<QWidget>(manager, "eName").setFocus();
        QTest::keyClick(&In<QWidget>(manager, "eName"), Qt::Key_Return);
        ASSERT_TRUE(manager.isVisible());
        Press(manager, "bOK");
    });
    ManageLists(*services, nullptr);
    const TListData list = Lists().LoadList(goods.key);
    ASSERT_EQ(list.RowCount(), 2u);
    EXPECT_THAT(list.GetRow(0), ElementsAre("2", "pear", ""));
    EXPECT_THAT(list.GetRow(1), ElementsAre("4", "", ""));
    EXPECT_EQ(list.KeyOfRow(0), "pear");
}

TEST_F(CardFiles, RowsAreTypedOneAfterTheOther) {
    WhenOpen("fmListData", [](QWidget& dialog) {
        auto& grid = In<QTableWidget>(dialog, "sgData");
        grid.setCurrentCell(2, 1);
        grid.setFocus();
        for (const int key : {Qt::Key_A, Qt::Key_Tab, Qt::Key_1, Qt::Key_Tab, Qt::Key_B, Qt::Key_Tab}) {
            auto* editor = grid.viewport()->findChild<QLineEdit*>();
            QTest::keyClick(editor ? static_cast<QWidget*>(editor) : &grid, Qt::Key(key));
            QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        // A click on a row's number selects that row for the buttons.
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, grid.visualItemRect(grid.item(0, 0)).center());
        Press(dialog, "bDel");
        Press(dialog, "bOK");
    });
    ASSERT_TRUE(EditListData(nullptr, goods, {}));
    ASSERT_EQ(goods.RowCount(), 3u);
    EXPECT_THAT(goods.GetRow(1), ElementsAre("a", "1"));
    EXPECT_THAT(goods.GetRow(2), ElementsAre("b", ""));
}

TEST_F(CardFiles, TheLetterOfAButtonKeepsTheCellThatIsBeingTyped) {
    WhenOpen("fmListData", [](QWidget& dialog) {
        auto& grid = In<QTableWidget>(dialog, "sgData");
        ASSERT_TRUE(Soon([&] {
            dialog.activateWindow();
            grid.setFocus();
            return grid.hasFocus();
        }));
        QTest::keyClick(&grid, Qt::Key_A);
        QTest::keyClick(grid.viewport()->findChild<QLineEdit*>(), Qt::Key_O, Qt::AltModifier);
    });
    TListData stored;
    ASSERT_TRUE(EditListData(nullptr, goods, [&](const TListData& edited) {
        stored = edited;
        return Status();
    }));
    EXPECT_THAT(stored.GetRow(0), ElementsAre("a", "2"));
}

TEST_F(CardFiles, TheQrWindowIsFilledAndRegenerates) {
    services->interfaces.Find<QrCodes>()->Show("ShowQRPhone"_id, " +49 (30) 1234");
    QWidget& window = *FindWindow("QRDisplayForm");
    const auto source = [&] { return In<QPlainTextEdit>(window, "eSource").toPlainText().toStdString(); };
    EXPECT_EQ(source(), "TEL:+49301234");
    EXPECT_EQ(In<QLineEdit>(window, "eSmsPhone").text(), "+49 (30) 1234");

    auto& pages = In<QListWidget>(window, "lbPages");
    pages.setCurrentRow(pages.count() - 1);
    WindowHand(window).Type("eSSID", "net");
    WindowHand(window).Type("eWifiPassword", "a;b");
    Press(window, "bApply");
    EXPECT_EQ(source(), "WIFI:S:net;T:WPA;P:a\\;b;;");
    Press(window, "bCopy");
    EXPECT_GT(QGuiApplication::clipboard()->image().width(), 100);

    // The next window still knows what was applied last.
    pages.setCurrentRow(2);
    WindowHand(window).Type("eURL", "https://example.org");
    Press(window, "bApply");
    EXPECT_EQ(source(), "https://example.org");
    delete &window;
    services->interfaces.Find<QrCodes>()->Show("ShowQREmail"_id, "ann@example.org");
    EXPECT_EQ(In<QLineEdit>(*FindWindow("QRDisplayForm"), "eURL").text(), "https://example.org");
}

}
}
