#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QBuffer>
#include <QComboBox>
#include <QDesktopServices>
#include <QLabel>
#include <QMessageBox>
#include <QTabBar>
#include <QTextEdit>
#include <QToolButton>
#include <QTreeWidget>
#include <atomic>
#include <cstdint>

#include "crypto/Hash.h"
#include "editctl/view/PlainEd.h"
#include "html/view/ViewerCss.h"
#include "organizer/TimeUtil.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/StoppableReads.h"
#include "support/CheckCommands.h"
#include "support/KeepingFocus.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "support/net/ScriptedServer.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/headergrid/HeaderViewerItems.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "viewer/EmbeddedViewer.h"
#include "viewer/FindBar.h"
#include "viewer/HeaderPane.h"
#include "viewer/attachments/AttachmentPane.h"
#include "viewer/pictures/PictureCanvas.h"
#include "viewer/pictures/PictureWindow.h"
#include "viewer/remote/ManagerDialog.h"
#include "viewer/source/SourceWindow.h"

namespace mailer::viewer {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr const char* kHeader =
    "From: Ann Lee <ann@example.org>\r\nTo: bob@example.org\r\nSubject: Plans for Saturday\r\n";

std::string Png(int width, int height) {
    QImage picture(width, height, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    QBuffer file;
    picture.save(&file, "PNG");
    return file.data().toStdString();
}

std::string File(const std::string& type, const std::string& name, const std::string& bytes) {
    return "Content-Type: " + type + "\r\nContent-Disposition: attachment; filename=\"" + name +
           "\"\r\nContent-Transfer-Encoding: base64\r\n\r\n" + crypto::Base64(bytes);
}

std::string Mixed(const std::vector<std::string>& parts) {
    return std::string(kHeader) + "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n" +
           Join(parts, "\r\n--b\r\n") + "\r\n--b--\r\n";
}

std::string Html(const std::string& page) {
    return std::string(kHeader) + "Content-Type: text/html\r\n\r\n" + page;
}

template <class Condition>
[[nodiscard]] ::testing::AssertionResult Eventually(Condition condition) {
    return WaitUntil(
        [&] {
            QCoreApplication::processEvents();
            return bool(condition());
        },
        std::chrono::seconds(20));
}

template <class Window>
Window* FindWindow() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* found = qobject_cast<Window*>(window)) return found;
    return nullptr;
}

void Answer(QMessageBox::ButtonRole role, QString* text = nullptr) {
    WhenOpen([=](QWidget& window) {
        auto& box = dynamic_cast<QMessageBox&>(window);
        if (text) *text = box.text();
        for (QAbstractButton* button : box.buttons())
            if (box.buttonRole(button) == role) return button->click();
        ADD_FAILURE() << box.text().toStdString();
        box.reject();
    });
}

class Viewer : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(program_.Started());
        services_ = &program_.Run().GetServices();
        services_->settings.Set<"Viewer/UseVeloraHtmlViewer">(true);
        account_ = *services_->store.AddAccount("Bob");
        folder_ = services_->store.Folders(*account_).Inbox();
        environment_ = services_->interfaces.Find<ViewerEnvironment>();
        frame_ = environment_->frames.front();
        program_.Window().resize(1100, 800);
    }

    MessageId Store(const NewMessage& message) {
        return {folder_->Number(), *folder_->Handle()->OpenBase()->AddMessage(message)};
    }
    void Show(MessageId message) {
        ASSERT_TRUE(FocusMessage(*services_, message));
        ASSERT_TRUE(Eventually([&] { return frame_->ShownMessage() == message; }));
    }
    void Show(const std::string& raw) { Show(Store(NewMessage::FromBytes(raw))); }
    std::string ShownText() const { return frame_->ActiveViewer() ? frame_->ActiveViewer()->GetText() : ""; }
    [[nodiscard]] ::testing::AssertionResult Shows(const std::string& text) const {
        return Eventually([&] { return ShownText().find(text) != std::string::npos; }) << ShownText();
    }
    template <class Control>
    Control& Find(const char* name) {
        return *frame_->findChild<Control*>(name);
    }
    void Fire(NameId command, PropertyValue value = 0) {
        frame_->Commands().FindProperty(command)->Fire(value);
    }

    const TestFolder home_;
    Program program_{home_};
    Services* services_;
    Ref<TUser> account_;
    TMailFolder* folder_;
    ViewerEnvironment* environment_;
    TMsgViewFrame* frame_;
};

TEST_F(Viewer, ShowsAReplyAndFindsInIt) {
    Show(std::string(kHeader) +
         "Organization: Harbour Books\r\n\r\n>> Shall we meet?\r\n> Yes, on Saturday.\r\n\r\nThe map is at "
         "https://example.org/map :-)\r\n\r\n-- \r\nAnn\r\n");
    EXPECT_THAT(ShownText(), HasSubstr("The map is at"));
    EXPECT_EQ(frame_->Header().Grid().GetHeaderFieldText("From"), "Ann Lee <ann@example.org>");
    EXPECT_EQ(Find<QTextEdit>("From").toPlainText(), "Ann Lee <ann@example.org>  (Harbour Books)");
    for (const char* absent : {"tsTabs", "lvFiles", "pnImgDwnload", "bSecurity"})
        EXPECT_FALSE(Find<QWidget>(absent).isVisible()) << absent;
    SavePicture(program_.Window(), "viewer-reply");

    frame_->Commands().SetBool("ShowRFC822Info"_id, true);
    ASSERT_TRUE(Shows("Organization: Harbour Books"));
    EXPECT_TRUE(frame_->ListCommands().GetBool("ViewKludges"_id));
    frame_->Commands().SetBool("ShowRFC822Info"_id, false);
    frame_->Commands().SetBool("ViewUsePlainView"_id, false);
    ASSERT_TRUE(Eventually([&] { return frame_->ActiveViewer()->CanZoom(); }));
    ASSERT_TRUE(Shows("The map is at"));

    Fire("MessageFind"_id);
    auto& search = Find<QComboBox>("eFindText");
    search.setEditText("SATUR");
    QTest::keyClick(&search, Qt::Key_Return);
    EXPECT_EQ(frame_->ActiveViewer()->GetSelectedText(), "Satur");
    SavePicture(program_.Window(), "viewer-rich");
    QTest::keyClick(&search, Qt::Key_F, Qt::ControlModifier);
    EXPECT_FALSE(search.isVisible());
    EXPECT_THAT(services_->store.History(*account_)->GetHistory("SearchText"), ElementsAre("SATUR"));
}

TEST_F(Viewer, AMessageThatTheUserHasPassedIsNotWaitedFor) {
    struct Server final : RemoteParts {
        Status FetchText(FolderHandle&, MessageNumber) const override {
            isAsked = true;
            wasStopped = bool(WaitUntil([] { return !CheckStop(); }, std::chrono::seconds(20)));
            return Error(ErrorKind::Cancelled, {});
        }
        Result<std::shared_ptr<const ByteFile>> Fetch(FolderHandle&, const MessageRecord&,
                                                      const std::string&) const override {
            return Error(ErrorKind::NotFound, {});
        }
        mutable std::atomic<bool> isAsked = false, wasStopped = false;
    };
    const auto server = std::make_shared<Server>();
    std::shared_ptr<const RemoteParts> remote = server;
    const auto offer = services_->interfaces.Provide(remote);
    NewMessage header = NewMessage::FromBytes(kHeader);
    header.flags = MessageFlag::HeaderOnly;
    ASSERT_TRUE(FocusMessage(*services_, Store(header)));
    ASSERT_TRUE(Eventually([&] { return server->isAsked.load(); }));
    Show(std::string(kHeader) + "\r\nThe next one.");
    EXPECT_TRUE(Eventually([&] { return server->wasStopped.load(); }));
}

TEST_F(Viewer, ShiftFindsThePreviousMatch) {
    Show(Html("One one"));
    Fire("MessageFind"_id);
    auto& search = Find<QComboBox>("eFindText");
    search.setEditText("one");
    for (const auto& [key, shift, match] : {std::tuple(Qt::Key_Return, false, "One"),
                                            {Qt::Key_Return, false, "one"},
                                            {Qt::Key_Return, true, "One"},
                                            {Qt::Key_Return, false, "one"},
                                            {Qt::Key_F3, true, "One"}}) {
        QTest::keyClick(&search, key, shift ? Qt::ShiftModifier : Qt::NoModifier);
        EXPECT_EQ(frame_->ActiveViewer()->GetSelectedText(), match);
    }
}

TEST_F(Viewer, TheLabelsOfANarrowHeaderCoverNoText) {
    Show(std::string(kHeader) + "Date: Mon, 28 Dec 2026 10:00:00 +0000\r\n\r\ntext");
    const auto& sender = Find<QWidget>("From");
    const auto* label = sender.parentWidget()->findChild<QLabel*>();
    EXPECT_TRUE(Find<QWidget>("lDate").isVisible());
    frame_->setFixedWidth(180);
    ASSERT_TRUE(Eventually([&] { return frame_->Header().width() == 180 && sender.width() < 180; }));
    EXPECT_TRUE(Eventually([&] { return label->geometry().right() < sender.x(); }));
}

TEST_F(Viewer, TheButtonForPicturesLeavesTheHeaderOfALowPaneWhole) {
    Show("Date: Thu, 31 Dec 2026 07:05:00 +0000\r\n" +
         Html("<img src='http://127.0.0.1.example.invalid/a.gif'>"));
    auto& button = Find<QToolButton>("pnImgDwnload");
    ASSERT_TRUE(Eventually([&] { return button.isVisible(); }));
    const HeaderPane& header = frame_->Header();
    const auto isWhole = [&] { return header.height() == header.sizeHint().height(); };
    frame_->setFixedSize(300, 600);
    EXPECT_TRUE(Eventually([&] { return button.y() > header.Grid().geometry().bottom() && isWhole(); }));
    for (const int width : {380, 560}) {
        frame_->setFixedSize(width, 120);
        EXPECT_TRUE(Eventually([&] { return button.width() < 50 && frame_->height() == 120 && isWhole(); }))
            << button.width() << ", " << header.height() << " of " << header.sizeHint().height();
    }
    frame_->setFixedSize(300, 600);
    EXPECT_TRUE(Eventually([&] { return button.width() > 50; }));
}

TEST_F(Viewer, APaneBelowALowMessageLeavesTheHeaderWhole) {
    Show(std::string(kHeader) + "\r\ntext");
    auto* reply = new QWidget;
    reply->setMinimumHeight(100);
    frame_->AddBelow(*reply);
    frame_->setFixedHeight(220);
    const HeaderPane& header = frame_->Header();
    EXPECT_TRUE(Eventually([&] {
        return frame_->height() == 220 && header.height() == header.sizeHint().height();
    })) << header.height();
}

TEST_F(Viewer, TheHeaderFollowsTheTimeZone) {
    Show(std::string(kHeader) + "Date: Mon, 28 Dec 2026 10:00:00 +0000\r\n\r\ntext");
    const QString before = Find<QLabel>("lDate").text();
    ::setenv("TZ", "JST-9", 1);
    organizer::ReloadTimeZone();
    services_->settingsChanged.Notify();
    EXPECT_NE(Find<QLabel>("lDate").text(), before);
    ::unsetenv("TZ");
    organizer::ReloadTimeZone();
}

TEST(ReadingPosition, SurvivesARestart) {
    const TestFolder home;
    int position = 0;
    for (const bool isRestart : {false, true}) {
        Program program(home);
        ASSERT_TRUE(program.Started());
        Services& services = program.Run().GetServices();
        services.settings.Set<"Viewer/UseVeloraHtmlViewer">(true);
        TMsgViewFrame& frame = *services.interfaces.Find<ViewerEnvironment>()->frames.front();
        if (!isRestart) {
            TMailFolder* inbox = services.store.Folders(**services.store.AddAccount("Bob")).Inbox();
            std::string text = kHeader + std::string("\r\n");
            for (int line = 0; line < 400; ++line) text += "line " + std::to_string(line) + "\r\n";
            const auto number = inbox->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(text));
            ASSERT_TRUE(FocusMessage(services, {inbox->Number(), *number}));
            ASSERT_TRUE(Eventually([&] { return frame.ShownMessage().number == *number; }));
            frame.ActiveViewer()->SetTextPosition(100);
            position = frame.ActiveViewer()->GetTextPosition();
            EXPECT_EQ(position, 100);
        } else {
            ASSERT_TRUE(Eventually([&] { return bool(frame.ShownMessage()); }));
            EXPECT_TRUE(Eventually([&] { return frame.ActiveViewer()->GetTextPosition() == position; }))
                << frame.ActiveViewer()->GetTextPosition();
        }
        program.Choose("MenuFile", "Exit");
    }
}

TEST_F(Viewer, SteppingThroughThePartsComesRoundToTheFirst) {
    Show(Mixed({"\r\none", "Content-Type: text/html; name=a.html\r\n\r\n<p>two"}));
    ASSERT_TRUE(Shows("one"));
    const TProperty& plainView = *frame_->ListCommands().FindProperty("ViewUsePlainView"_id);
    EXPECT_TRUE(plainView.GetBool() && plainView.IsEnabled());
    EXPECT_TRUE(frame_->NextPart(true));
    ASSERT_TRUE(Shows("two"));
    EXPECT_FALSE(plainView.GetBool() || plainView.IsEnabled()); // HTML has no such view.
    EXPECT_FALSE(frame_->NextPart(true));
    EXPECT_TRUE(Shows("one"));
}

TEST_F(Viewer, OpensTheMessageThatAListHasPutBeforeItsFooter) {
    const std::string message = "Content-Type: message/rfc822\r\nContent-Disposition: ",
                      text = "\r\n\r\nSubject: a\r\n\r\nNo school";
    const TProperty& deletion = *frame_->Commands().FindProperty("DelCurAttachAction"_id);
    Show(Mixed({message + "inline" + text, "\r\nfooter"}));
    EXPECT_TRUE(Shows("No school"));
    EXPECT_FALSE(deletion.IsVisible()); // Only the footer would be left.
    Show(Mixed({message + "attachment" + text, "\r\nSee above"}));
    EXPECT_TRUE(Shows("See above"));
    EXPECT_TRUE(deletion.IsVisible());
}

TEST_F(Viewer, DropsOvertakenLoads) {
    std::vector<MessageId> shown;
    const EventWatcher watcher = frame_->messageShown.Watch([&] { shown.push_back(frame_->ShownMessage()); });
    const MessageId slow = Store(NewMessage::FromBytes(kHeader + ("\r\n" + std::string(4'000'000, '\n'))));
    const MessageId quick = Store(NewMessage::FromBytes(kHeader + std::string("\r\nquick")));
    frame_->LoadMessage(slow);
    frame_->LoadMessage(quick);
    ASSERT_TRUE(Shows("quick"));
    services_->executor.Shutdown();
    QCoreApplication::processEvents();
    EXPECT_THAT(shown, ElementsAre(quick));
}

TEST_F(Viewer, ALongTextArrivesWhole) {
    std::string text;
    for (int line = 0; text.size() < 3'000'000; ++line) text += "Zeile für " + std::to_string(line) + "\r\n";
    Show(kHeader + ("\r\n" + text + "end"));
    auto& control = Find<editctl::TPlainEdW>("PlainView");
    ASSERT_TRUE(Eventually([&] { return control.GetText().endsWith("end"); }));
    EXPECT_TRUE(ShownText() == text + "end");
    EXPECT_EQ(control.View().TopLine(), 0);
}

TEST_F(Viewer, KeepsAChosenCharset) {
    const MessageId message =
        Store(NewMessage::FromBytes("Content-Type: text/plain; charset=iso-8859-1\r\n\r\n\xC4\xE0"));
    Show(message);
    frame_->Commands().SetInt("SetMessageCharset"_id, FindCharset("windows-1251")->Key());
    ASSERT_TRUE(Shows("Да"));
    ASSERT_TRUE(Eventually([&] {
        return folder_->Handle()->OpenBase()->GetRecord(message.number)->Is(MessageFlag::CharsetChosen);
    }));
    frame_->ClearView();
    frame_->LoadMessage(message);
    EXPECT_TRUE(Shows("Да"));
}

TEST_F(Viewer, TheHeaderFollowsTheTagsOfTheShownMessage) {
    frame_->SetLayout({.headerNames = "Subject:X-Message-Tags"});
    const MessageId message = Store(NewMessage::FromBytes("Subject: a\r\n\r\nText"));
    Show(message);
    for (const auto& [change, tags] :
         {std::pair(MailActions::TagChange::Add, "urgent"), {MailActions::TagChange::Remove, ""}}) {
        services_->actions.Start(
            services_->actions.ChangeTags(*folder_, {&message.number, 1}, change, "urgent"));
        EXPECT_TRUE(Eventually([&, tags = tags] {
            return frame_->Header().Grid().GetHeaderFieldText("X-Message-Tags") == tags;
        }));
    }
}

TEST_F(Viewer, PreviewsBrowsedCharsetsUntilCancelled) {
    Show(Store(NewMessage::FromBytes("Content-Type: text/plain; charset=iso-8859-1\r\n\r\n\xC4\xE0")));
    for (const auto& [button, text] : {std::pair("bCancel", "Äà"), {"bOK", "Да"}}) {
        WhenOpen([this, button = button](QWidget& dialog) {
            auto* list = dialog.findChild<QTreeWidget*>("lCharsets");
            EXPECT_EQ(list->currentItem()->text(1), "iso-8859-1");
            const Ref<TMsgContent> first = frame_->Content();
            frame_->LoadMessage(frame_->ShownMessage());
            EXPECT_TRUE(Eventually([&] { return frame_->Content() != first; }));
            list->setCurrentItem(list->findItems("windows-1251", Qt::MatchExactly, 1).value(0));
            EXPECT_TRUE(Shows("Да"));
            // The preview also outlasts a change of the message, which may come while it loads.
            const Ref<TMsgContent> second = frame_->Content();
            frame_->LoadMessage(frame_->ShownMessage());
            EXPECT_TRUE(Eventually([&] { return frame_->Content() != second; }));
            EXPECT_TRUE(Shows("Да"));
            WindowHand(dialog).Click(button);
        });
        frame_->Commands().FindProperty("MoreCharsets"_id)->Fire();
        EXPECT_TRUE(Shows(text));
    }
}

TEST_F(Viewer, FetchesPicturesOnlyFromTheAllowedSite) {
    net::testing::ScriptedServer allowed(
        "C: GET /a.gif HTTP/1.1\nC: Host: *\nC: Connection: close\nC: User-Agent: *\nC:\nS: HTTP/1.1 200 "
        "OK\nS:\nS- GIF89a\nCLOSE");
    const std::string site = "127.0.0.1:" + std::to_string(allowed.Port());
    const std::string local = (home_ / "secret.png").string();
    ASSERT_TRUE(QImage::fromData(QByteArray::fromStdString(Png(4, 4))).save(QString::fromStdString(local)));
    Show(
        Html("<body style='font-family:sans-serif'><h1 style='color:#205080'>Harbour News</h1><p>The new "
             "season opens. <a href='https://example.org'>Read on</a></p>"
             "<img width=300 height=80 alt=Harbour src='http://" +
             site +
             "/a.gif'><img src='http://127.0.0.1.example.invalid/b.gif'>"
             "<img src='file://" +
             local + "'><img src='" + local + "'>"));
    auto& button = Find<QAbstractButton>("pnImgDwnload");
    ASSERT_TRUE(Eventually([&] { return button.isVisible(); }));
    EXPECT_EQ(button.text(), "Load 2 blocked pictures");
    SavePicture(program_.Window(), "viewer-newsletter");
    {
        Tfm_DwnldUrlMngr manager(environment_->pictures, nullptr);
        manager.show();
        SavePicture(manager, "viewer-manager");
    }

    program_.Choose("BlockedPicturesMenu", ("Allow all from this site:   " + site).c_str());
    TDLManager& downloads = environment_->pictures.Downloads();
    ASSERT_TRUE(Eventually([&] { return downloads.Cache().Read("http://" + site + "/a.gif"); }));
    EXPECT_EQ(allowed.Problem(), "");
    EXPECT_THAT(frame_->BlockedPictures(), ElementsAre("http://127.0.0.1.example.invalid/b.gif"));
}

TEST_F(Viewer, TheManagerRefusesAnEmptyRuleAndAppliesANewOne) {
    TDLManager& downloads = environment_->pictures.Downloads();
    for (const char* url : {"http://ads.invalid/a.gif", "http://shop.invalid/b.gif"})
        downloads.Request(url, {});
    Tfm_DwnldUrlMngr manager(environment_->pictures, nullptr);
    manager.show();
    WhenOpen([](QWidget& dialog) {
        const WindowHand hand(dialog);
        EXPECT_FALSE(dialog.findChild<QWidget*>("bOk")->isEnabled());
        hand.Type("edString", "ads.invalid");
        dialog.findChild<QComboBox*>("cbAllowEx")->setCurrentIndex(1);
        hand.Click("bOk");
    });
    WindowHand(manager).Click("bNew");
    EXPECT_THAT(downloads.BlockedOf({}), ElementsAre("http://shop.invalid/b.gif"));
    TImgRulesMngr stored(services_->files, services_->dataFolder / "dwnloadrules.dat", services_->clock);
    EXPECT_EQ(stored.Check("http://ads.invalid/c.gif", {}), PictureDecision::Deny);
}

TEST_F(Viewer, OpensPicturesAndDeletesAnAttachment) {
    NewMessage stored = NewMessage::FromBytes(Mixed(
        {"\r\nHere are the files.", File("application/pdf", "Report 1/2.pdf", std::string(84'000, 'x')),
         File("image/png", "harbour.png", Png(1000, 500)), File("application/zip", "photos.zip", "PK")}));
    stored.memo = "keep";
    stored.extra = "options";
    stored.flags = MessageFlag::Flagged;
    const MessageId original = Store(stored);
    Show(original);
    ASSERT_EQ(frame_->Attachments().size(), 3u);
    EXPECT_EQ(Find<QTabBar>("tsTabs").count(), 2);
    SavePicture(program_.Window(), "viewer-attachments");
    frame_->Commands().SetInt("AttachPaneViewPlace"_id, 1);
    ASSERT_TRUE(frame_->NextPart(true));
    ASSERT_TRUE(Eventually([&] { return dynamic_cast<PictureCanvas*>(&frame_->ActiveViewer()->GetView()); }));
    SavePicture(program_.Window(), "viewer-picture");
    EXPECT_EQ(services_->settings.Get<"Headers/MainForm.AttPaneAlign">(), 3);

    frame_->Commands().SetInt("AttachedObjectsOpen"_id, 1);
    ASSERT_TRUE(Eventually([] {
        return FindWindow<TfrmPicView4>() && !FindWindow<TfrmPicView4>()->Canvas().Pixels().isNull();
    }));
    TfrmPicView4& window = *FindWindow<TfrmPicView4>();
    TPropertyCollection& commands = window.Commands();
    EXPECT_THAT(CheckCommands(commands.Manager(), commands.Id(), commands.HandledCommands()), IsEmpty());
    commands.FindProperty("Rotate"_id)->Fire(1);
    commands.SetInt("Zoom"_id, 50);
    commands.FindProperty("StepZoom"_id)->Fire(1);
    EXPECT_EQ(window.Canvas().PictureRect().size(), QSize(300, 600));
    EXPECT_EQ(commands.FindProperty("Zoom"_id)->ValueOfText("150 %"), 150);
    EXPECT_EQ(commands.FindProperty("Zoom"_id)->ValueOfText("1700"), 60);
    SavePicture(window, "viewer-picture-window");

    Answer(QMessageBox::YesRole);
    frame_->Commands().SetInt("AttachedObjectsDelete"_id, 0);
    ASSERT_TRUE(
        Eventually([&] { return frame_->Attachments().size() == 2 && folder_->GetCounts().total == 1; }));
    EXPECT_EQ(frame_->Attachments()[1]->ReadText().ValueOr({}), "PK");
    EXPECT_EQ(ShownText(), "Here are the files.");
    const Ref<TMailMessage> replacement =
        *folder_->Handle()->OpenBase()->GetMessage(frame_->ShownMessage().number);
    EXPECT_EQ(replacement->Memo(), "keep");
    EXPECT_EQ(replacement->Get(MessageField::Extra), "options");
    EXPECT_TRUE(replacement->record.Is(MessageFlag::Flagged) && replacement->record.HasAttachments());
}

TEST(AttachmentPane, AFileThatHasJustBeenClickedCanBeDragged) {
    AttachmentPane pane;
    pane.SetParts({MakeRef<TAttach>(BodyOfBytes("x"), Origin::Received)});
    pane.resize(200, 100);
    pane.show();
    int drags = 0, opened = 0;
    pane.onDrag = [&] { ++drags; };
    QObject::connect(&pane, &QListView::doubleClicked, [&] { ++opened; });
    const QPoint file = pane.visualRect(pane.model()->index(0, 0)).center();
    const auto send = [&](QEvent::Type type, QPoint point, Qt::MouseButtons buttons) {
        QMouseEvent event(type, point, pane.viewport()->mapToGlobal(point), Qt::LeftButton, buttons, {});
        QApplication::sendEvent(pane.viewport(), &event);
    };
    for (const int distance : {1, 60}) {
        QTest::mouseClick(pane.viewport(), Qt::LeftButton, {}, file);
        send(QEvent::MouseButtonDblClick, file, Qt::LeftButton);
        for (const int part : {1, 2})
            send(QEvent::MouseMove, file + QPoint(distance * part / 2, 0), Qt::LeftButton);
        send(QEvent::MouseButtonRelease, file + QPoint(distance, 0), {});
        EXPECT_EQ(opened, 1);
        EXPECT_EQ(drags, distance / 60);
    }
}

TEST_F(Viewer, ItsWindowsOpenWithTheFocusUnlessTheUserHasLeft) {
    Show(Mixed({"\r\ntext", File("image/png", "harbour.png", Png(10, 5))}));
    QWidget other;
    other.show();
    for (QWidget* active : std::initializer_list<QWidget*>{&program_.Window(), &other}) {
        const KeepingFocus manager(*active);
        for (const auto& [name, open] : std::initializer_list<std::pair<const char*, std::function<void()>>>{
                 {"MsgSrcView", [&] { frame_->ListCommands().FindProperty("MessageSourceView"_id)->Fire(); }},
                 {"frmPicView4",
                  [&] { frame_->RunAttachAction(AttachAction::Open, frame_->Attachments()); }}}) {
            active->activateWindow();
            ASSERT_TRUE(Eventually([&] { return active->isActiveWindow(); }));
            open();
            ASSERT_TRUE(Eventually([&] { return mailer::FindWindow(name); })) << name;
            QCoreApplication::processEvents();
            EXPECT_EQ(mailer::FindWindow(name)->isActiveWindow(), active != &other) << name;
            delete mailer::FindWindow(name);
        }
    }
    // Here, each new window gets the focus, as with IceWM.
    program_.Window().activateWindow();
    ASSERT_TRUE(Eventually([&] { return program_.Window().isActiveWindow(); }));
    program_.Window().findChild<QWidget*>("eSearch")->setFocus();
    frame_->RunAttachAction(AttachAction::Open, frame_->Attachments());
    QTest::keyClick(program_.Window().windowHandle(), Qt::Key_Left);
    ASSERT_TRUE(Eventually([] { return mailer::FindWindow("frmPicView4"); }));
    QCoreApplication::processEvents();
    EXPECT_TRUE(program_.Window().isActiveWindow()) << "The user is typing there.";
    delete mailer::FindWindow("frmPicView4");
}

TEST_F(Viewer, AScanWithoutANameGetsItsMarkBack) {
    NewMessage scan = NewMessage::FromBytes("Content-Type: application/pdf\r\n\r\nPDF");
    scan.flags = MessageFlag::AttachmentsHidden; // as by earlier versions
    const MessageId id = Store(scan);
    const auto hasMark = [&] {
        return folder_->Handle()->OpenBase()->GetRecord(id.number)->HasAttachments();
    };
    ASSERT_FALSE(hasMark());
    Show(id);
    EXPECT_EQ(frame_->Attachments().size(), 1u);
    EXPECT_TRUE(Eventually(hasMark));
}

TEST_F(Viewer, ListsNoPieceOfTheTextAmongTheFiles) {
    Show(Mixed({"\r\nabove", File("image/png", "a.png", Png(9, 9)), "\r\nbelow",
                "Content-Type: text/html\r\n\r\n<b>end</b>", "Content-Type: text/vcard\r\n\r\nBEGIN:VCARD",
                "Content-Disposition: attachment\r\n\r\na log"}));
    std::vector<std::string> names;
    for (const Ref<TAttach>& file : frame_->Attachments()) names.push_back(file->fileName);
    EXPECT_THAT(names, ElementsAre("a.png", "vCard.vcf", "Part_02.txt"));
    EXPECT_EQ(Find<QTabBar>("tsTabs").count(), 6);
}

TEST_F(Viewer, OnlyFilesGetTheAttachmentButton) {
    frame_->SetLayout({.attachViewMode = AttachViewMode::Button});
    Show("Content-Type: application/pdf\r\n\r\nPDF");
    EXPECT_TRUE(Find<QWidget>("bAttach").isVisible());
    Show("Content-Type: text/html\r\n\r\n<b>Hi</b>");
    EXPECT_FALSE(Find<QWidget>("bAttach").isVisible());
}

TEST_F(Viewer, SavesAttachmentsOfOneNameSideBySide) {
    Show(Mixed({"\r\ntext", File("application/pdf", "../a.pdf", "one"),
                File("application/pdf", "../a.pdf", "two")}));
    const std::filesystem::path target = home_ / "saved";
    std::filesystem::create_directory(target);
    services_->settings.Set<"Last save path">(target.string());
    WhenOpen([](QWidget& window) { dynamic_cast<QDialog&>(window).accept(); });
    Fire("SaveAllAttachmentsTo"_id);
    ASSERT_TRUE(
        Eventually([&] { return TAttach::FromFile(target / "_a(1).pdf")->ReadText().ValueOr({}) == "two"; }));
    EXPECT_EQ(TAttach::FromFile(target / "_a.pdf")->ReadText().ValueOr({}), "one");
}

TEST_F(Viewer, CancelStopsTheSavingOfAnAttachmentAndLeavesNoFile) {
    // The body ends only when `reads` is negative. Each open stream holds a reference to that counter.
    struct Endless final : BodySource, InputStream {
        Result<std::unique_ptr<InputStream>> Open() const override {
            return std::make_unique<Endless>(*this);
        }
        Size GetSize() const override { return {1, false}; }
        Result<std::size_t> Read(char* data, std::size_t) override {
            *data = 'x';
            return ++*reads < 0 ? 0 : 1;
        }
        std::shared_ptr<std::atomic<std::int64_t>> reads = std::make_shared<std::atomic<std::int64_t>>();
    };
    const auto body = std::make_shared<Endless>();
    const std::filesystem::path target = home_ / "saved";
    std::filesystem::create_directory(target);
    services_->settings.Set<"Last save path">(target.string());
    WhenOpen([](QWidget& window) { dynamic_cast<QDialog&>(window).accept(); });
    frame_->RunAttachAction(AttachAction::SaveTo,
                            {MakeRef<TAttach>(AttachFields{.body = body, .fileName = "a.bin"})});
    ASSERT_TRUE(Eventually([&] { return *body->reads > 0; }));
    FindWindow<TProgressForm>()->reject();
    EXPECT_TRUE(Eventually([&] { return body->reads.use_count() == 1; }));
    EXPECT_TRUE(std::filesystem::is_empty(target));
    *body->reads = INT64_MIN;
}

TEST_F(Viewer, OpensNothingFromQuarantineOrAfterAFinding) {
    const std::string raw = Mixed({"\r\ntext", File("image/png", "a.png", Png(2, 2))});
    std::filesystem::path checked;
    environment_->attachments.virusCheck = [&](const std::filesystem::path& file, bool, const TUser*) {
        checked = file;
        return Error("infected");
    };
    Show(raw);
    QString said;
    Answer(QMessageBox::AcceptRole, &said);
    frame_->RunAttachAction(AttachAction::Open, frame_->Attachments());
    ASSERT_TRUE(Eventually([&] { return said == "infected"; }));
    EXPECT_FALSE(std::filesystem::exists(checked));

    environment_->attachments.virusCheck = {};
    folder_ = *services_->store.MakeFolder("$QRNTN$", *account_);
    ASSERT_EQ(folder_->GetStandardFolder(), StandardFolder::Quarantine);
    Show(raw);
    Answer(QMessageBox::AcceptRole, &said);
    frame_->RunAttachAction(AttachAction::Open, frame_->Attachments());
    EXPECT_THAT(said.toStdString(), HasSubstr("Quarantine"));
    EXPECT_FALSE(FindWindow<TfrmPicView4>());
}

TEST_F(Viewer, ShowsAttachedMessagesToALimitedDepth) {
    Show(Mixed(
        {"\r\nouter",
         "Content-Type: message/rfc822\r\n\r\nFrom: carl@example.org\r\nSubject: Inner\r\n\r\ninner text"}));
    ASSERT_TRUE(frame_->NextPart(true));
    ASSERT_TRUE(Shows("inner text"));
    SavePicture(program_.Window(), "viewer-attached");
    TMsgViewFrame& inner = dynamic_cast<TMsgInViewer&>(*frame_->ActiveViewer()).Frame();
    EXPECT_THAT(inner.DeletableOf(frame_->Attachments()), IsEmpty());
    EXPECT_EQ(inner.Origin(), frame_->ShownMessage()) << "This decides who sends what is written from here.";
    MessageId copy;
    inner.WithStoredMessage([&](MessageId stored) { copy = stored; });
    ASSERT_TRUE(Eventually([&] { return copy; }));
    EXPECT_EQ((*services_->store.FindHandle(copy.folder)->OpenBase()->GetMessage(copy.number))->Subject(),
              "Inner");

    inner.ListCommands().FindProperty("MessageSourceView"_id)->Fire();
    TMsgSrcView* source = FindWindow<TMsgSrcView>();
    ASSERT_TRUE(source);
    ASSERT_TRUE(Eventually(
        [&] { return source->findChild<editctl::TPlainEdW*>()->GetText().startsWith("From: carl@"); }));
    SavePicture(*source, "viewer-source");
    TPropertyCollection& commands = source->Commands();
    EXPECT_THAT(CheckCommands(commands.Manager(), commands.Id(), commands.HandledCommands()), IsEmpty());

    std::string nested;
    for (int level = 0; level < 10'000; ++level) nested += "Content-Type: message/rfc822\r\n\r\n";
    Show(nested + "\r\ncore");
    ASSERT_TRUE(Eventually([&] {
        const TMsgViewFrame& deepest = *environment_->frames.back();
        return deepest.Content() && !deepest.ActiveViewer() && deepest.Attachments().size() == 1;
    }));
}

class Sealed final : public TMailSecurityObject, public IntegrityReport {
public:
    explicit Sealed(Integrity integrity, std::string header = "")
        : integrity_(integrity), header_(std::move(header)) {}
    std::string GetTitle() const override { return "Sealed"; }
    bool IsEncrypted() const override { return true; }
    Integrity GetIntegrity() const override { return integrity_; }
    Status Decrypt(OutputStream& output) override {
        return output.Write(
            header_ + "Content-Type: text/html\r\n\r\n<p>secret</p><img src='http://127.0.0.1:1/leak'>");
    }

private:
    const Integrity integrity_;
    const std::string header_;
};

TEST_F(Viewer, DecryptedMailFetchesNothingAndFollowsItsIntegrity) {
    for (const auto& [integrity, view] : {std::pair(Integrity::Checked, "HtmlView"),
                                          {Integrity::Missing, "PlainView"},
                                          {Integrity::Failed, "PictureView"}}) {
        SecurityEngines engines{.addMenuItems = [](const auto&, TMsgViewFrame& frame, QMenu& menu) {
            menu.addAction("&Decrypt", [&frame] { frame.Decrypt(TMsgViewFrame::DecryptTo::View); });
        }};
        const Interfaces::Offer offer = services_->interfaces.Provide(engines);
        Show(std::string(kHeader) + "\r\narmour");
        frame_->Content()->security.push_back(MakeRef<Sealed>(integrity));
        frame_->Header().BuildSecurityPane();
        bool hasChanged = false;
        const EventWatcher watcher = frame_->partChanged.Watch([&] { hasChanged = true; });
        ASSERT_TRUE(Find<QAbstractButton>("bSecurity").isVisible());
        Find<QAbstractButton>("bSecurity").click();
        ASSERT_TRUE(Eventually([&] { return hasChanged; }));
        SavePicture(program_.Window(), QString("viewer-decrypted-") + view);
        EXPECT_EQ(frame_->ActiveViewer()->GetView().objectName(), view);
        EXPECT_EQ(ShownText().find("secret") != std::string::npos, integrity != Integrity::Failed);
        EXPECT_FALSE(environment_->pictures.DownloadsIfStarted());
    }
}

TEST_F(Viewer, AMessageAttachedToUncheckedMailStaysTextInItsOwnWindow) {
    Show(std::string(kHeader) + "\r\narmour");
    frame_->Content()->security.push_back(
        MakeRef<Sealed>(Integrity::Missing, "Content-Type: message/rfc822\r\n\r\n"));
    frame_->Decrypt(TMsgViewFrame::DecryptTo::View);
    ASSERT_TRUE(Shows("secret"));
    MessageId copy;
    environment_->attachments.StoreAsMessages(frame_->RequestFor({frame_->ActivePart()}),
                                              [&](const auto& stored) { copy = stored.front(); });
    ASSERT_TRUE(Eventually([&] { return copy; }));
    frame_->LoadMessage(copy);
    ASSERT_TRUE(Eventually([&] { return frame_->ShownMessage() == copy; }));
    EXPECT_EQ(frame_->ActiveViewer()->GetView().objectName(), "PlainView");
    Show(Html("<p>ordinary"));
    EXPECT_EQ(frame_->ActiveViewer()->GetView().objectName(), "HtmlView");
}

class FakeBrowser final : public BrowserViewers {
public:
    class Page final : public TMsgPartViewer {
        QWidget& GetView() override { return label_; }
        void LoadPart(PreparedPart prepared) override { text_ = "browser:" + prepared.text; }
        void ClearView() override {}
        std::string GetText() const override { return text_; }
        int GetTextPosition() const override { return top_; }
        void SetTextPosition(int position) override { top_ = position; }
        QLabel label_;
        std::string text_;
        int top_ = 0;
    };
    std::unique_ptr<TMsgPartViewer> CreateViewer(PartViewerHost& itsHost) override {
        host = &itsHost;
        return isAvailable ? std::make_unique<Page>() : nullptr;
    }
    bool isAvailable = false;
    PartViewerHost* host = nullptr;
};

TEST_F(Viewer, TheOwnRendererStandsInForTheBrowser) {
    FakeBrowser browser;
    const Interfaces::Offer offer = services_->interfaces.Provide<BrowserViewers>(browser);
    services_->settings.Set<"Viewer/UseVeloraHtmlViewer">(false);
    Show(Html("<p>one"));
    EXPECT_TRUE(Shows("one"));
    auto& own = Find<html::TViewerCss>("HtmlView");
    EXPECT_EQ(own.viewStyle.font.pixelSize(), 16); // as in the browser
    own.SetZoom(150);
    EXPECT_FALSE(frame_->ActiveViewer()->GetHandoverPosition());
    own.SetZoom(100);
    frame_->ActiveViewer()->SetTextPosition(200); // where the previous run ended
    EXPECT_EQ(frame_->ActiveViewer()->GetHandoverPosition(), 200);
    browser.isAvailable = true;
    browser.started.Notify();
    EXPECT_TRUE(Shows("browser:<p>one"));
    EXPECT_EQ(frame_->ActiveViewer()->GetTextPosition(), 200);
    Show(Html("<p>two"));
    EXPECT_TRUE(Shows("browser:<p>two"));
    browser.host->BrowserFailed();
    ASSERT_TRUE(Eventually([&] { return Trim(ShownText()) == "two"; }));
    Show(Html("<p>three"));
    EXPECT_TRUE(Shows("browser:<p>three"));

    // Only the browser shows this picture in the text.
    frame_->SetLayout({.attachViewMode = AttachViewMode::Button});
    Show(
        "Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>four\r\n"
        "--b\r\nContent-Type: image/webp; name=a.webp\r\nContent-ID: <a@b>\r\n\r\nx\r\n--b--\r\n");
    EXPECT_TRUE(Shows("browser:<p>four"));
    EXPECT_FALSE(Find<QWidget>("bAttach").isVisible());
    browser.host->BrowserFailed();
    EXPECT_TRUE(Find<QWidget>("bAttach").isVisible());
}

}
}
