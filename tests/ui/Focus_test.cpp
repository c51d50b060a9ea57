// A command acts on what its own window shows, and a key belongs to the innermost thing that is open. Keys
// are sent through the window system, because a shortcut of the window can take them before any control does.

#include <gmock/gmock.h>

#include <QComboBox>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QScopeGuard>
#include <QTimer>
#include <fstream>
#include <set>

#include "editor/EditorFeature.h"
#include "editor/MsgEditor.h"
#include "msglist/FoldersFrame.h"
#include "msglist/selector/FolderView.h"
#include "store/config/Confirmations.h"
#include "support/MailFixture.h"
#include "support/Modal.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/MessageWindows.h"
#include "ui/tree/XTreeView.h"
#include "viewer/EmbeddedViewer.h"
#include "viewer/ViewFrame.h"

namespace mailer {
namespace {

using viewer::TMsgInViewer;
using viewer::TMsgViewFrame;

constexpr char kWithFile[] =
    "From: carl@example.org\r\nTo: bob@example.org\r\nSubject: Plans\r\nMIME-Version: 1.0\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nouter text\r\n"
    "--b\r\nContent-Type: application/zip; name=a.zip\r\nContent-Disposition: attachment\r\n\r\nzip\r\n"
    "--b\r\nContent-Type: application/zip; name=b.zip\r\nContent-Disposition: "
    "attachment\r\n\r\nzip\r\n--b--\r\n";
constexpr char kWithMessage[] =
    "From: carl@example.org\r\nTo: bob@example.org\r\nSubject: Fwd\r\nMIME-Version: 1.0\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nouter text\r\n"
    "--b\r\nContent-Type: message/rfc822\r\n\r\nFrom: dora@example.org\r\nSubject: Inner\r\n\r\ninner "
    "text\r\n--b--\r\n";

class Focus : public MailFixture {
protected:
    static void Press(QWidget& window, Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        ClickKey(window, key, keys);
    }
    // Gives a control the focus as a click does.
    static void Enter(QWidget& control) {
        ASSERT_TRUE(Soon([&] { // The list may still take it for the message that it has just shown.
            control.window()->activateWindow();
            control.setFocus();
            return QApplication::focusWidget() == &control;
        }));
    }
    bool IsLive(MessageId message) const {
        const auto found = inbox_->Handle()->OpenBase()->GetMessage(message.number);
        return found && *found && (*found)->record.Live();
    }
    // Waits until the message is shown in a window of its own.
    static QPointer<QWidget> WindowWith(MessageId message) {
        QWidget* window = nullptr;
        EXPECT_TRUE(Soon([&] {
            window = FindWindow("MsgListViewer");
            return window && window->findChild<TMsgViewFrame*>()->ShownMessage() == message;
        }));
        return window;
    }
    static QAction* ActionOf(QWidget& window, const char* name) {
        return window.findChild<QAction*>(QString::fromLatin1(name));
    }
};

TEST_F(Focus, TheRedirectDialogOnlyShowsTheMessage) {
    const MessageId message = Store(kWithFile);
    ASSERT_TRUE(Select(message));
    Get<MessageEditors>().Respond(MessageEditors::Response::Redirect, {message}, {});
    QWidget* dialog = nullptr;
    ASSERT_TRUE(Soon([&] { return dialog = FindWindow("MsgRedirector"); }));
    auto* frame = dialog->findChild<TMsgViewFrame*>();
    ASSERT_TRUE(frame);
    ASSERT_TRUE(Soon([&] { return frame->Attachments().size() == 2; }));

    auto* files = frame->findChild<QListView*>("lvFiles");
    ASSERT_NO_FATAL_FAILURE(Enter(*files));
    files->selectAll();
    bool isAsked = false;
    QTimer watch; // Unlike WhenOpen, it ends with this test.
    watch.callOnTimeout([&] {
        QWidget* question = QApplication::activeModalWidget();
        if (!question || question == dialog) return;
        isAsked = true;
        question->close();
    });
    watch.start(0);
    Press(*dialog, Qt::Key_Delete);
    QCoreApplication::processEvents();
    EXPECT_FALSE(isAsked);

    ASSERT_NO_FATAL_FAILURE(Enter(*dialog->findChild<QWidget*>("cbUser")));
    Press(*dialog, Qt::Key_Return);
    EXPECT_TRUE(dialog->isVisible());

    QMenu& menu = frame->Popup("ViewFrame_ViewPopup"_id);
    menu.popup({0, 0});
    EXPECT_FALSE(menu.findChild<QMenu*>("ViewMessageMenu") && ActionOf(menu, "MsgReply")->isVisible());
    menu.close();
    dialog->close();
}

TEST_F(Focus, KeysInAnAttachedMessageActOnIt) {
    ASSERT_TRUE(Confirmations(services_->config, services_->prompts)
                    .SetAsked(Confirmation::DeleteFromPreview, false));
    const std::string fromAList =
        "From: carl@example.org\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nouter text\r\n"
        "--b\r\nContent-Type: message/rfc822\r\n\r\nFrom: dora@example.org\r\nContent-Type: multipart/mixed; "
        "boundary=c\r\n\r\n--c\r\nContent-Type: message/rfc822\r\nContent-Disposition: inline\r\n\r\n"
        "From: eva@example.org\r\n\r\ninner text\r\n--c\r\n\r\nfooter\r\n--c--\r\n--b--\r\n";
    const std::string two = // The first one is on display.
        "From: carl@example.org\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: "
        "message/rfc822\r\nContent-Disposition: inline\r\n\r\nFrom: dora@example.org\r\n\r\ninner text\r\n"
        "--b\r\nContent-Type: message/rfc822\r\nContent-Disposition: inline\r\n\r\nFrom: eva@example.org\r\n"
        "\r\nx\r\n--b--\r\n";
    for (const std::string& text : {std::string(kWithMessage), fromAList, two}) {
        const MessageId message = Store(text);
        ASSERT_TRUE(Select(message));
        TMsgViewFrame& frame = *Get<viewer::ViewerEnvironment>().frames.front();
        ASSERT_TRUE(
            Soon([&] { return frame.ShownMessage() == message && (text == two || frame.NextPart(true)); }));
        TMsgInViewer* attached = nullptr;
        ASSERT_TRUE(Soon([&] {
            attached = dynamic_cast<TMsgInViewer*>(frame.ActiveViewer());
            return attached && attached->GetText().find("inner text") != std::string::npos;
        }));
        viewer::TMsgPartViewer* shown = attached;
        while (auto* nested = dynamic_cast<TMsgInViewer*>(shown)) shown = nested->Frame().ActiveViewer();
        QWidget& page = shown->GetView();
        ASSERT_NO_FATAL_FAILURE(Enter(page));
        // Without a click, the keys would count as meant for the editor before.
        QTest::mouseClick(program_.Window().windowHandle(), Qt::LeftButton, {},
                          page.mapTo(&program_.Window(), page.rect().center()));

        for (const Qt::KeyboardModifiers keys : {Qt::NoModifier, Qt::ShiftModifier, Qt::ControlModifier})
            Press(program_.Window(), Qt::Key_Delete, keys);
        EXPECT_FALSE(QApplication::activeModalWidget());

        Press(program_.Window(), Qt::Key_R, Qt::ControlModifier);
        const auto& editors = Get<editor::EditorFeature>().OpenEditorList();
        ASSERT_TRUE(Soon([&] { return !editors.empty() && editors.front().window->isVisible(); }));
        EXPECT_THAT(editors.front().window->windowTitle().toStdString(),
                    ::testing::HasSubstr("dora@example.org"));
        editors.front().window->close();
        ASSERT_TRUE(Soon([&] { return editors.empty(); }));
        EXPECT_TRUE(IsLive(message)) << text;
    }
}

TEST_F(Focus, KeysInAMessageThatAListHasWrappedActOnTheOuterOne) {
    ASSERT_TRUE(Confirmations(services_->config, services_->prompts)
                    .SetAsked(Confirmation::DeleteFromPreview, false));
    for (const std::string footer : {"--b\r\n\r\nfooter\r\n", ""}) {
        const MessageId message = Store(
            "From: list@example.org\r\nSubject: [List] Plans\r\nMIME-Version: 1.0\r\n"
            "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: message/rfc822\r\n"
            "Content-Disposition: inline\r\n\r\nFrom: dora@example.org\r\nContent-Type: multipart/mixed; "
            "boundary=c\r\n\r\n--c\r\n\r\ninner text\r\n--c\r\nContent-Type: application/zip; "
            "name=a.zip\r\n\r\nzip\r\n--c--\r\n" +
            footer + "--b--\r\n");
        ASSERT_TRUE(Select(message));
        const TMsgViewFrame& frame = *Get<viewer::ViewerEnvironment>().frames.front();
        TMsgInViewer* wrapped = nullptr;
        ASSERT_TRUE(Soon([&] {
            wrapped =
                frame.ShownMessage() == message ? dynamic_cast<TMsgInViewer*>(frame.ActiveViewer()) : nullptr;
            return wrapped && wrapped->GetText().find("inner text") != std::string::npos;
        }));
        const auto pressDelete = [&](QWidget& control) {
            ASSERT_NO_FATAL_FAILURE(Enter(control));
            // Without a click, the key would count as meant for the editor.
            QTest::mouseClick(program_.Window().windowHandle(), Qt::LeftButton, {},
                              control.mapTo(&program_.Window(), control.rect().center()));
            Press(program_.Window(), Qt::Key_Delete);
        };
        ASSERT_NO_FATAL_FAILURE(pressDelete(*wrapped->Frame().findChild<QListView*>("lvFiles")));

        QWidget& text = wrapped->Frame().ActiveViewer()->GetView();
        ASSERT_NO_FATAL_FAILURE(Enter(text));
        Press(program_.Window(), Qt::Key_R, Qt::ControlModifier);
        const auto& editors = Get<editor::EditorFeature>().OpenEditorList();
        ASSERT_TRUE(Soon([&] { return !editors.empty() && editors.front().window->isVisible(); }));
        EXPECT_EQ(editors.front().window->GetDraft().Get("To"), "list@example.org");
        editors.front().window->close();
        ASSERT_TRUE(Soon([&] { return editors.empty(); }));
        ASSERT_TRUE(IsLive(message));

        ASSERT_NO_FATAL_FAILURE(pressDelete(text));
        EXPECT_TRUE(Soon([&] { return !IsLive(message); }));
    }
}

TEST_F(Focus, DeletingInAMessageWindowLeadsToTheNextMessage) {
    const MessageId read = Store("Subject: One\r\n\r\nx"), next = Store("Subject: Two\r\n\r\nx"),
                    last = Store("Subject: Three\r\n\r\nx");
    services_->settings.Set<"Viewer/Show Messages List">(false);
    QWidget& main = program_.Window();
    const auto restore = qScopeGuard(
        [interval = QApplication::doubleClickInterval()] { QApplication::setDoubleClickInterval(interval); });
    QApplication::setDoubleClickInterval(60'000);
    ASSERT_TRUE(Select(read));
    ASSERT_NO_FATAL_FAILURE(Enter(List().Tree()));
    Press(main, Qt::Key_Return);
    QPointer window = WindowWith(read);
    ASSERT_TRUE(window);
    Press(*window, Qt::Key_Delete);
    ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    // The list of the main window drops it a little later, and goes on as after a command of its own.
    ASSERT_TRUE(Soon([&] { return !IsLive(read) && List().CurrentMessage() == next; }));

    ASSERT_NO_FATAL_FAILURE(Enter(List().Tree()));
    Press(main, Qt::Key_Return);
    window = WindowWith(next);
    ASSERT_TRUE(window);

    // A second press is not meant for what is selected in the main window.
    ASSERT_TRUE(Select(last));
    window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window));
    // Without a click, a key that comes so soon counts as meant for the window that has closed.
    QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, window->rect().center());
    Press(*window, Qt::Key_Delete, Qt::ShiftModifier);
    ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    ASSERT_NO_FATAL_FAILURE(Enter(List().Tree()));
    Press(main, Qt::Key_Delete, Qt::ShiftModifier);
    ASSERT_TRUE(Soon([&] { return !IsLive(next); }));
    EXPECT_FALSE(List().Model().IsLeaving(last));
    EXPECT_TRUE(IsLive(last));
}

TEST_F(Focus, DeletingInAMessageWindowIsNotMeantForTheMessageBeforeIt) {
    const MessageId deleted = Store("Subject: One\r\n\r\nx"), kept = Store("Subject: Two\r\n\r\nx");
    services_->settings.Set<"Viewer/Show Messages List">(false);
    const auto restore = qScopeGuard(
        [interval = QApplication::doubleClickInterval()] { QApplication::setDoubleClickInterval(interval); });
    QApplication::setDoubleClickInterval(0); // A second press counts as one of its own.
    ASSERT_TRUE(Select(kept));
    ASSERT_NO_FATAL_FAILURE(Enter(List().Tree()));
    Press(program_.Window(), Qt::Key_Return);
    ASSERT_TRUE(WindowWith(kept));
    Press(*WindowWith(kept), Qt::Key_Right, Qt::ControlModifier | Qt::AltModifier);
    const QPointer window = WindowWith(deleted);
    ASSERT_TRUE(window);
    Press(*window, Qt::Key_Delete);
    ASSERT_TRUE(Soon([&] { return !IsLive(deleted) && (!window || window->isHidden()); }));
    ASSERT_NO_FATAL_FAILURE(Enter(List().Tree()));
    Press(program_.Window(), Qt::Key_Delete);
    EXPECT_TRUE(AreDeletingKeysHeld());
    EXPECT_TRUE(IsLive(kept));
}

TEST_F(Focus, TabReachesEveryPane) {
    ASSERT_TRUE(Select(Store(kWithFile)));
    TMsgViewFrame& frame = *Get<viewer::ViewerEnvironment>().frames.front();
    ASSERT_TRUE(Soon([&] { return frame.Attachments().size() == 2 && frame.ActiveViewer(); }));
    auto* folders = program_.Window().findChild<QWidget*>("xtFolders");
    auto* files = frame.findChild<QWidget*>("lvFiles");
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Backtab}) {
        ASSERT_NO_FATAL_FAILURE(Enter(*folders));
        std::set<QWidget*> reached;
        do {
            Press(program_.Window(), key);
        } while (reached.insert(QApplication::focusWidget()).second);
        EXPECT_THAT(reached, ::testing::IsSupersetOf({folders, static_cast<QWidget*>(&List().Tree()), files,
                                                      &frame.ActiveViewer()->GetView()}));
    }
    ASSERT_NO_FATAL_FAILURE(Enter(*folders));
    Press(program_.Window(), Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), &List().Tree());
}

TEST_F(Focus, SelectAllInTheAttachmentsPaneSelectsFiles) {
    ASSERT_TRUE(Soon([&, other = Store("Subject: Other\r\n\r\nx")] { return bool(Select(other)); }));
    const MessageId message = Store(kWithFile);
    ASSERT_TRUE(Select(message));
    TMsgViewFrame& frame = *Get<viewer::ViewerEnvironment>().frames.front();
    ASSERT_TRUE(Soon([&] { return frame.Attachments().size() == 2; }));
    ASSERT_NO_FATAL_FAILURE(Enter(*frame.findChild<QListView*>("lvFiles")));
    Press(program_.Window(), Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(frame.SelectedAttachments().size(), 2u);
    EXPECT_EQ(services_->selection.MessageCount(), 1u);
}

TEST_F(Focus, ACommandOfAListWindowLeavesTheMainWindowAlone) {
    const MessageId message = Store("Subject: New\r\n\r\nx");
    const TMailFolder* trash = *inbox_->Tree().Ensure(StandardFolder::Trash);
    services_->selection.SelectFolder(trash);
    Get<msglist::MessageLists>().OpenListWindow(*inbox_);
    QWidget* window = FindWindow("MsgListViewer");
    ASSERT_TRUE(window);
    ASSERT_TRUE(Soon([&] { return inbox_->GetCounts().unread == 1; }));
    ASSERT_TRUE(
        Confirmations(services_->config, services_->prompts).SetAsked(Confirmation::MarkFolderRead, false));
    ActionOf(*window, "FolderMarkRead")->trigger();
    EXPECT_TRUE(Soon([&] { return inbox_->GetCounts().unread == 0; })) << message.number;
    EXPECT_EQ(services_->selection.Folder(), trash);
}

TEST_F(Focus, EscapeEndsTheRenamingOfAFolder) {
    TFoldersFrame& folders = *program_.Window().findChild<TFoldersFrame*>();
    const TMailFolder* folder = *inbox_->Tree().Add(inbox_->Tree().Root(), "Old name");
    ASSERT_TRUE(Soon([&] {
        folders.FocusObject(*folder);
        return folders.Selected() == folder;
    }));
    services_->window.Commands().FindProperty("FolderRename"_id)->Fire();
    auto* line = folders.findChild<QLineEdit*>("cellEditor");
    ASSERT_TRUE(line);
    ASSERT_NO_FATAL_FAILURE(Enter(*line));
    line->setText("New name");
    Press(program_.Window(), Qt::Key_Escape);
    EXPECT_FALSE(folders.Tree().Editor());
    EXPECT_EQ(folder->GetName(), "Old name");
}

TEST_F(Focus, AnOpenedMessageFileTakesNoMarks) {
    std::ofstream(home_ / "letter.eml") << kWithFile;
    Get<MessageNavigator>().OpenMessageFile(home_ / "letter.eml");
    QWidget* window = FindWindow("MsgListViewer");
    ASSERT_TRUE(window);
    ASSERT_TRUE(Soon([&] { return ActionOf(*window, "MsgReply")->isEnabled(); }));
    for (const char* command : {"mMsgFlagFlagged", "MoreTags", "MessageDelete"})
        EXPECT_FALSE(ActionOf(*window, command)->isEnabled()) << command;
    const auto* frame = window->findChild<TMsgViewFrame*>();
    EXPECT_TRUE(frame->DeletableOf(frame->Attachments()).empty());
}

}
}
