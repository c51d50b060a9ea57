// A key that deletes messages belongs to the lists and viewers that show them. Here, every other control of a
// window gets these keys, too, and the folder must stay as it is.

#include <gmock/gmock.h>

#include <QComboBox>
#include <QLabel>
#include <QListView>
#include <QMenu>
#include <QPushButton>
#include <QSplitter>
#include <QTabWidget>
#include <QTimer>

#include "core/Texts.h"
#include "store/actions/MailActions.h"
#include "store/config/Confirmations.h"
#include "support/MailFixture.h"
#include "tools/ui/finder/SearchForm.h"
#include "ui/base/Lng.h"
#include "ui/controls/Shortcuts.h"
#include "ui/shell/AddressWindows.h"
#include "viewer/FindBar.h"
#include "viewer/ViewFrame.h"

namespace mailer {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr int kMessages = 60;
constexpr char kLetter[] =
    "\r\nFrom: carl@example.org\r\nTo: bob@example.org, dora@example.org\r\nMIME-Version: 1.0\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n"
    "--b\r\nContent-Type: application/zip; name=a.zip\r\nContent-Disposition: "
    "attachment\r\n\r\nzip\r\n--b--\r\n";
constexpr const char* kKeys[] = {"Del", "Shift+Del", "Ctrl+Del", "Ctrl+Shift+Del"};

// Returns the names of the control and of what is around it.
std::string PathOf(const QWidget* control) {
    std::string path = control->metaObject()->className();
    for (; control; control = control->parentWidget())
        if (!control->objectName().isEmpty()) path += " < " + control->objectName().toStdString();
    return path;
}

bool IsWithin(const QWidget* control, std::initializer_list<const char*> names) {
    for (; control; control = control->parentWidget())
        if (std::ranges::count(names, control->objectName()) > 0) return true;
    return false;
}

class Keys : public MailFixture {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(MailFixture::SetUp());
        Confirmations confirmations(services_->config, services_->prompts);
        ASSERT_TRUE(confirmations.SetAsked(Confirmation::DeleteFromPreview, false));
        for (int i = 0; i < kMessages; ++i)
            messages_.push_back(Store("Subject: Plan " + std::to_string(i) + kLetter));
        ASSERT_TRUE(Select(messages_[kMessages / 2]));
        // Some controls answer a key with a question or a menu.
        closer_.callOnTimeout([] {
            if (QWidget* popup = QApplication::activePopupWidget()) popup->close();
            if (QWidget* dialog = QApplication::activeModalWidget()) dialog->close();
        });
        closer_.start(0);
    }

    // Actions on a folder run in their order, so everything that was started earlier has been done then.
    std::ptrdiff_t CountMessages() {
        bool isDone = false;
        services_->actions.Run(services_->actions.SetValues(*inbox_, std::vector{messages_[0].number},
                                                            {.setFlags = MessageFlag::Flagged}),
                               [&](const auto&) { isDone = true; });
        EXPECT_TRUE(Soon([&] { return isDone; }));
        auto base = inbox_->Handle()->OpenBase();
        return std::ranges::count_if(messages_, [&](MessageId message) {
            const auto found = base->GetMessage(message.number);
            return found && *found && (*found)->record.Live();
        });
    }

    static bool Press(QWidget& control, const char* key) {
        control.window()->activateWindow();
        if (!QTest::qWaitForWindowActive(control.window())) return false;
        control.setFocus();
        if (QApplication::focusWidget() != &control) return false;
        const QKeyCombination keys = KeyOf(key)[0];
        ClickKey(*control.window(), keys.key(), keys.keyboardModifiers());
        QCoreApplication::processEvents();
        return true;
    }

    // Presses all keys in all controls of the window.
    void CheckControls(QWidget& window) {
        std::vector<QPointer<QWidget>> controls;
        for (QWidget* each : window.findChildren<QWidget*>())
            if (each->window() == &window && each->focusPolicy() != Qt::NoFocus && !each->focusProxy())
                controls.emplace_back(each);
        int pressed = 0;
        std::ptrdiff_t count = CountMessages();
        for (const QPointer<QWidget>& control : controls) {
            if (!control || !control->isVisible() || !control->isEnabled()) continue;
            const std::string path = PathOf(control);
            const bool isList = IsWithin(control, {"XMLV"}),
                       isViewer = IsWithin(control, {"pnHeader", "pnView"});
            for (const char* key : kKeys) {
                if (!control || !Press(*control, key)) break;
                ++pressed;
                const bool deletes = isList || (isViewer && !std::string_view(key).starts_with("Ctrl"));
                if (!isList && !isViewer && key != std::end(kKeys)[-1])
                    continue; // These are compared together.
                const std::ptrdiff_t before = std::exchange(count, CountMessages());
                EXPECT_EQ(before - count, deletes ? 1 : 0) << key << " in " << path;
            }
        }
        EXPECT_GE(pressed, 4) << window.objectName().toStdString();
    }

    std::vector<MessageId> messages_;
    QTimer closer_;
};

TEST_F(Keys, InTheMainWindowDeleteMessagesOnlyInTheListAndTheViewer) {
    inbox_->Set(FolderProperty::QuickReply, 1);
    ASSERT_TRUE(inbox_->Save());
    auto& frame = *program_.Window().findChild<viewer::TMsgViewFrame*>();
    ASSERT_TRUE(Soon([&] {
        const auto* reply = program_.Window().findChild<QWidget*>("FrQreply");
        return frame.ActiveViewer() && reply && reply->isVisible();
    }));
    frame.Finder().SetWanted(true);
    CheckControls(program_.Window());
}

TEST_F(Keys, DeleteOneMessageAfterAnotherWithoutANewFocus) {
    const std::string html = "\r\nFrom: dora@example.org\r\nContent-Type: text/html\r\n\r\n<p>text",
                      empty = "\r\nFrom: eve@example.org\r\n\r\n";
    const auto& frame = *program_.Window().findChild<viewer::TMsgViewFrame*>();
    for (const char* control : {"XMLV", "From", "text"}) {
        std::vector<MessageId> messages;
        for (const std::string& each :
             {std::string(kLetter), html, empty, std::string(kLetter), html, empty, std::string(kLetter)})
            messages.push_back(Store("Subject: Next" + each));
        ASSERT_TRUE(Select(messages[3]));
        ASSERT_TRUE(Soon([&] { return frame.ShownMessage() == messages[3]; }));
        QWidget& start = std::string_view(control) == "text" ? frame.ActiveViewer()->GetView()
                                                             : program_.Find<QWidget>(control);
        start.setFocus();
        for (int i = 0; i < 3; ++i) {
            const MessageId message = frame.ShownMessage();
            ClickKey(program_.Window(), Qt::Key_Delete);
            ASSERT_TRUE(Soon([&] { return frame.ShownMessage() && frame.ShownMessage() != message; }))
                << i << " " << control << ": " << PathOf(QApplication::focusWidget());
        }
    }
}

TEST_F(Keys, DeleteNoMessageAfterItsLastFile) {
    closer_.disconnect();
    closer_.callOnTimeout([] {
        const QWidget* question = QApplication::activeModalWidget();
        if (!question) return;
        for (QPushButton* button : question->findChildren<QPushButton*>())
            if (button->text() == Lng(Text::YesButton)) return button->click();
    });
    const auto& frame = *program_.Window().findChild<viewer::TMsgViewFrame*>();
    auto& files = program_.Find<QListView>("lvFiles");
    ASSERT_TRUE(Soon([&] { return frame.ShownMessage() == messages_[kMessages / 2] && files.isVisible(); }));
    files.selectAll();
    Press(files, "Del");
    ASSERT_TRUE(Soon([&] { return !files.isVisible(); }));
    CountMessages(); // waits for what is being done
    const auto total = inbox_->GetCounts().total;
    ClickKey(program_.Window(), Qt::Key_Delete);
    CountMessages();
    EXPECT_EQ(inbox_->GetCounts().total, total) << PathOf(QApplication::focusWidget());
    EXPECT_TRUE(IsWithin(QApplication::focusWidget(), {"pnView"})); // The arrow keys scroll the text.
}

// The click leaves the focus in the list.
TEST_F(Keys, DeleteNoMessageAfterAClickOnATabOrABar) {
    QWidget& window = program_.Window();
    auto& list = program_.Find<QWidget>("XMLV");
    const auto click = [&](const char* name, QPoint place) {
        const QWidget& control = program_.Find<QWidget>(name);
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, control.mapTo(&window, place));
    };
    const auto press = [&](const char* key) {
        const std::ptrdiff_t before = CountMessages();
        const QKeyCombination keys = KeyOf(key)[0];
        ClickKey(window, keys.key(), keys.keyboardModifiers());
        return before - CountMessages();
    };
    list.setFocus();

    const auto activate = [](QWidget& each) {
        each.activateWindow();
        return QTest::qWaitForWindowActive(&each);
    };
    // The click only closes the menu.
    const auto placeOf = [&](const char* name) {
        return program_.Find<QWidget>(name).mapToGlobal(QPoint(99, 9));
    };
    const std::pair<QPoint, int> clicks[] = {{placeOf("XMLV"), 1},
                                             {window.frameGeometry().bottomRight() + QPoint(9, 9), 0},
                                             {placeOf("eSearch"), 0},
                                             {placeOf("xtFolders"), 0},
                                             {placeOf("sbCounters"), 0}};
    for (const auto& [place, deleted] : clicks) {
        QMenu menu(&window);
        menu.addAction("Entry");
        menu.popup(window.mapToGlobal(QPoint(9, 9)));
        QTest::mouseClick(menu.windowHandle(), Qt::LeftButton, {}, menu.mapFromGlobal(place));
        EXPECT_FALSE(menu.isVisible());
        ASSERT_TRUE(activate(window)); // The test's platform takes the focus away.
        EXPECT_EQ(press("Del"), deleted) << place.x() << " " << place.y();
    }

    click("sbCounters", {5, 8});
    QWidget other;
    other.show();
    ASSERT_TRUE(activate(other) && activate(window));
    EXPECT_EQ(press("Del"), 1);

    for (const char* bar : {"FolderTabs", "MLVTabs", "sbCounters"}) {
        click(bar, {5, 8});
        for (const char* key : kKeys) EXPECT_EQ(press(key), 0) << key << " " << bar;
        EXPECT_EQ(QApplication::focusWidget(), &list) << bar;
        press("Up");
        EXPECT_EQ(press("Del"), 1) << bar;
        click(bar, {5, 8});
        click("XMLV", {200, 100});
        EXPECT_EQ(press("Del"), 1) << bar;
    }
    click("sbCounters", {5, 8});
    click("MailerForm_Main", {2, 2});
    EXPECT_EQ(press("Del"), 1);

    // These tabs belong to the message.
    ASSERT_TRUE(Select(messages_.emplace_back(
        Store("Subject: Two\r\nFrom: carl@example.org\r\nMIME-Version: 1.0\r\n"
              "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n"
              "--b\r\nContent-Type: message/rfc822\r\n\r\nSubject: One\r\n\r\ntext\r\n--b--\r\n"))));
    ASSERT_TRUE(Soon([&] { return program_.Find<QWidget>("tsTabs").isVisible(); }));
    click("tsTabs", {20, 8});
    EXPECT_EQ(press("Del"), 1);
}

TEST_F(Keys, ReachTheListWhenTheFocusedPaneIsHiddenOrMoved) {
    QWidget& window = program_.Window();
    TPropertyCollection& commands = services_->window.Commands();
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"moved", [&] { commands.SetInt("WinSplitMode"_id, 1); }},
        {"hidden", [&] { commands.SetBool("ViewMsgAuto"_id, false); }},
    };
    auto& frame = *window.findChild<viewer::TMsgViewFrame*>();
    for (const auto& [name, change] : changes) {
        frame.setFocus();
        change();
        const std::ptrdiff_t before = CountMessages();
        ClickKey(window, Qt::Key_Delete);
        EXPECT_EQ(before - CountMessages(), 1) << name << ": " << PathOf(QApplication::focusWidget());
    }
}

TEST_F(Keys, InOtherWindowsDeleteMessagesOnlyInTheirListsAndViewers) {
    TPropertyCollection& commands = services_->window.ListCommands();
    Get<msglist::MessageLists>().OpenListWindow(*inbox_, messages_[kMessages / 3]);
    commands.SetBool("ViewAddrAuto"_id, true);
    for (const char* name : {"MsgListViewer", "AddressViewer", "TSearchForm"}) {
        if (name == std::string_view("TSearchForm"))
            services_->window.Commands().FindProperty("ActionMenuNavigator"_id)->Fire();
        QWidget* window = nullptr;
        ASSERT_TRUE(Soon([&] { return window = FindWindow(name); })) << name;
        CheckControls(*window);
    }
}

TEST_F(Keys, InTheConnectionCentreConcernNoMessage) {
    auto& list = program_.Find<QWidget>("XMLV");
    const auto isRead = [&] {
        CountMessages(); // waits for what is being done
        const auto message = inbox_->Handle()->OpenBase()->GetMessage(messages_[kMessages / 2].number);
        return message && *message && (*message)->record.Is(MessageFlag::Read);
    };
    Press(list, "Ctrl+T");
    ASSERT_TRUE(isRead());
    services_->window.Commands().FindProperty("ToggleConnectionCentre"_id)->Fire();
    QWidget* centre = nullptr;
    ASSERT_TRUE(Soon([&] { return centre = FindWindow("TConnectMonitor"); }));
    auto& tasks = *centre->findChild<QWidget*>("xTasks");
    ASSERT_TRUE(Press(tasks, "Ctrl+Shift+T"));
    EXPECT_TRUE(isRead());
    Press(list, "Ctrl+Shift+T");
    EXPECT_FALSE(isRead());
    Press(tasks, "Ctrl+N"); // This concerns none.
    EXPECT_TRUE(Soon([] { return FindWindow("MsgEditor") != nullptr; }));
}

TEST_F(Keys, InTheMessageFinderBelongToThePageInFront) {
    services_->window.ListCommands().FindProperty("MsgSearch"_id)->Fire();
    QWidget* finder = FindWindow("MessageFinder");
    ASSERT_TRUE(finder);
    auto& form = *static_cast<tools::SearchForm*>(finder->findChild<QSplitter*>("tsSearch"));
    auto& book = *finder->findChild<QTabWidget*>("Book");
    auto& frame = *static_cast<msglist::TMessageListFrame*>(finder->findChild<QWidget*>("pnXMLV"));
    form.CheckOnly(inbox_);
    form.SetSearchText("&\r\n30:Plan\r\n10:carl\r\n10:example");
    finder->findChild<QAction*>("Start")->trigger();
    ASSERT_TRUE(Soon([&] { return frame.Model().Holder() && frame.Model().Holder()->IsFilled(); }));
    frame.SelectMessage(messages_[kMessages / 3]);
    ASSERT_TRUE(Soon([&] { return bool(frame.CurrentMessage()); }));
    CheckControls(*finder);
    const auto* reply = finder->findChild<QAction*>("MsgReply");
    EXPECT_TRUE(reply->isEnabled());

    book.setCurrentIndex(0);
    EXPECT_FALSE(reply->isEnabled());
    const std::ptrdiff_t before = CountMessages();
    const auto rows = [&] { return form.findChildren<QComboBox*>("eText").size(); };
    const auto count = rows();
    QComboBox* part = nullptr;
    for (QComboBox* each : form.findChild<QWidget*>("pnOptions")->findChildren<QComboBox*>())
        if (each->isVisible() && !each->isEditable() && !part) part = each;
    ASSERT_TRUE(part && Press(*part, "Del"));
    EXPECT_TRUE(Soon([&] { return rows() == count - 1; }));
    EXPECT_EQ(CountMessages(), before);
    CheckControls(*finder);

    // This click leads into the results.
    finder->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(finder));
    form.findChild<QComboBox*>("eText")->setFocus();
    const QTabBar& tabs = *book.tabBar();
    QTest::mouseClick(finder->windowHandle(), Qt::LeftButton, {},
                      tabs.mapTo(finder, tabs.tabRect(1).center()));
    EXPECT_TRUE(reply->isEnabled());
    EXPECT_TRUE(IsWithin(QApplication::focusWidget(), {"XMLV"})) << PathOf(QApplication::focusWidget());
    ClickKey(*finder, Qt::Key_Delete);
    EXPECT_EQ(CountMessages(), before - 1);
}

TEST_F(Keys, InTheFolderPaneBelongToFoldersAndPeople) {
    std::string asked; // by the dialog that opened last
    closer_.disconnect();
    closer_.callOnTimeout([&] {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!dialog) return;
        asked = dialog->objectName().toStdString();
        for (const QLabel* label : dialog->findChildren<QLabel*>()) asked += label->text().toStdString();
        dialog->close();
    });
    const auto press = [&](const char* control, const char* key) {
        asked.clear();
        Press(program_.Find<QWidget>(control), key);
        return asked;
    };
    const std::ptrdiff_t before = CountMessages();
    press("xtFolders", "Ctrl+A");
    EXPECT_THAT(press("xtFolders", "Del"), HasSubstr(GetLng(Text::CannotDeleteASystemFolder)));

    Get<AddressHistoryWindows>().AddToHistory(&program_.Window(), "carl@example.org");
    EXPECT_TRUE(Soon([&] { return press("xtAddrHistory", "Del").starts_with("AddrHistoryDeleter"); }));
    EXPECT_THAT(press("xtAddrHistory", "Ins"), StartsWith("AddrHistoryAdder"));
    EXPECT_EQ(CountMessages(), before);
}

}
}
