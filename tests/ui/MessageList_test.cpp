#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QStatusBar>
#include <QTabBar>
#include <QTimer>
#include <QToolButton>

#include "addrbook/history/MailHistory.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/Process.h"
#include "editor/MsgEditor.h"
#include "editor/controls/EditDriver.h"
#include "filters/run/SortingOffices.h"
#include "imap/folders/ImapFolder.h"
#include "msglist/MessageFileImport.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/ListWindow.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/MessageExport.h"
#include "msglist/list/MessageFiles.h"
#include "msglist/list/MessageLists.h"
#include "net/transfer/MailTransfer.h"
#include "net/transfer/OutgoingMessage.h"
#include "store/actions/MailActions.h"
#include "store/config/Confirmations.h"
#include "store/folders/FolderIdList.h"
#include "store/outbox/Outgoing.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "templates/makers/AutoMaker.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/DraggedMessages.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::msglist {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

std::string ReadFile(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A message with its number as the subject.
NewMessage Letter(int number, const std::string& parent) {
    return NewMessage::FromBytes("Message-ID: <" + std::to_string(number) +
                                 "@x>\r\nSubject: " + std::to_string(number) + "\r\n" +
                                 (parent.empty() ? "" : "References: <" + parent + "@x>\r\n") + "\r\n.");
}

struct MessageList : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        services = &program.Run().GetServices();
        account = *services->store.AddAccount("Ann");
        inbox = services->store.Folders(*account).Inbox();
        frame = &services->interfaces.Find<MessageLists>()->MainFrame();
        services->selection.SelectFolder(inbox);
        ASSERT_TRUE(Soon([&] {
            program.Window().activateWindow();
            frame->setFocus();
            return frame->Tree().hasFocus();
        }));
    }

    void Add(const std::vector<NewMessage>& messages) {
        const std::size_t count = frame->Model().GetOfferedCount() + messages.size();
        ASSERT_TRUE(inbox->Handle()->OpenBase()->AddMessages(messages));
        ASSERT_TRUE(
            Soon([&] { return frame->Model().GetOfferedCount() == count && !frame->Model().IsBusy(); }));
    }
    // The subjects count from "No. 1"; the newest message is the first row. All have the same time, because a
    // list scrolls towards the latest unread messages.
    void AddNumbered(int count) {
        std::vector<NewMessage> messages;
        while (count-- > 0) {
            messages.push_back(NewMessage::FromBytes("Subject: No. " + std::to_string(++last) + "\r\n\r\n."));
            messages.back().received = start;
        }
        Add(messages);
    }
    MessageId Id(MessageNumber number) const { return {inbox->Number(), number}; }
    Ref<TMailMessage> Read(MessageNumber number) const { return frame->ReadMessage(Id(number)); }
    std::vector<std::string> SubjectsIn(TMailFolder& folder) const {
        std::vector<std::string> subjects;
        FolderBase base = folder.Handle()->OpenBase();
        for (MessageNumber number = 1; const auto message = base->GetMessage(number); ++number)
            if ((*message)->record.Live()) subjects.push_back((*message)->Subject());
        return subjects;
    }
    // Opens the message in a window of its own, and returns the list there.
    TMessageListFrame& OpenWindow(MessageId message) const {
        frame->Lists().OpenMessage(message);
        TMessageListFrame* list = frame;
        for (QWidget* each : QApplication::topLevelWidgets())
            if (const auto* window = dynamic_cast<TMsgListViewer*>(each);
                window && window->Frame().Model().GetExpectedFocus() == KeyOf(message))
                list = &window->Frame();
        EXPECT_NE(list, frame);
        return *list;
    }
    void SetRule(TUser& owner, filters::RuleSetKind kind, const QKeySequence& key = {},
                 const std::string& action = "Flag") const {
        auto& offices = *services->interfaces.Find<filters::SortingOffices>();
        auto rule = std::make_shared<filters::TMessageFilter>();
        const std::string written =
            "beginFilter\nName: r\nUID: r\nFilter: \nIsActive\n" + action + "\nendFilter\n";
        std::string_view text = written;
        ReadRuleText(*rule, text, offices.TextContext());
        rule->isHotkey = !key.isEmpty();
        rule->hotkey = static_cast<std::uint16_t>(CodeOfKey(key));
        ASSERT_TRUE(offices.SetFilterList(owner, kind, filters::TMsgFilterList({{rule, 0}})));
    }
    void ClickWithCtrl(MessageId message) const {
        TXTreeView& tree = frame->Tree();
        const QPoint row = tree.GetCellRect(frame->Model().NodeOf(KeyOf(message)), -1).center();
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, Qt::ControlModifier, row);
    }
    // Returns whether the message on display has been marked as read, after there was time for it.
    bool WasRead(MessageNumber number) {
        QTimer timer;
        timer.setSingleShot(true);
        timer.start(0);
        EXPECT_TRUE(Soon([&] { return !timer.isActive(); }));
        bool isDone = false; // Actions on one folder keep their order.
        services->actions.Run(services->actions.SetValues(*inbox, {&number, 1}, {.priority = 1}),
                              [&](const ActionResult&) { isDone = true; });
        EXPECT_TRUE(Soon([&] { return isDone; }));
        return !Read(number)->record.Unread();
    }
    std::vector<std::string> Export(ExportTarget target) {
        frame->Tree().Nodes().SelectAll();
        TStdMsgExportAction action(services->store, nullptr, frame->Model().GetSelectedMessages(),
                                   std::move(target));
        action.Execute();
        EXPECT_TRUE(action.GetStatus());
        return action.Skipped();
    }

    TestFolder home;
    Program program{home};
    Services* services = nullptr;
    Ref<TUser> account;
    TMailFolder* inbox = nullptr;
    TMessageListFrame* frame = nullptr;
    const std::chrono::sys_seconds start =
        std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
    int last = 0;
};

TEST_F(MessageList, PressingDeleteQuicklyTakesEachMessageOnce) {
    AddNumbered(60);
    frame->SelectMessage(Id(55));
    std::vector<std::string> expected;
    for (int number = 55; number > 15; --number) {
        QTest::keyClick(&frame->Tree(), Qt::Key_Delete);
        if (number % 3 == 0) QCoreApplication::processEvents();
        expected.push_back("No. " + std::to_string(number));
    }
    ASSERT_TRUE(Soon([&] { return frame->Model().GetOfferedCount() == 20; }));
    EXPECT_EQ(SubjectsIn(**services->store.MakeFolder("Trash", *account)), expected);
    EXPECT_EQ(frame->CurrentMessage(), Id(15));
}

// A deleted message stays in its folder until the server has answered, which here is never between two keys.
TEST_F(MessageList, TheFocusPassesOverMessagesThatAreLeaving) {
    const auto press = [this](Qt::Key key) {
        QTest::keyClick(&frame->Tree(), key);
        return frame->CurrentMessage();
    };
    AddNumbered(7);
    frame->SelectMessage(Id(4));
    EXPECT_EQ(press(Qt::Key_Delete), Id(3));
    for (const NameId command : {"NextMsg"_id, "MLVMoveToUnread"_id}) {
        frame->Fire(command, "prev"_id);
        EXPECT_EQ(frame->CurrentMessage(), Id(5)) << command;
        frame->Fire(command, "next"_id);
        EXPECT_EQ(frame->CurrentMessage(), Id(3)) << command;
    }
    EXPECT_EQ(press(Qt::Key_Up), Id(5));
    EXPECT_EQ(press(Qt::Key_Up), Id(6));
    EXPECT_EQ(press(Qt::Key_Delete), Id(5));
    press(Qt::Key_End);
    EXPECT_EQ(press(Qt::Key_Delete), Id(2));
    EXPECT_EQ(press(Qt::Key_End), Id(2)); // There is nothing beyond the last row.
    ASSERT_TRUE(Soon([&] { return frame->Model().GetOfferedCount() == 4; }));
    EXPECT_THAT(SubjectsIn(*inbox), ElementsAre("No. 2", "No. 3", "No. 5", "No. 7"));

    // A reply stays within reach when the message above it leaves.
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    Add({Letter(8, ""), Letter(9, "8")});
    frame->Tree().Nodes().Expand(frame->Model().NodeOf(KeyOf(Id(8))));
    frame->SelectMessage(Id(8));
    EXPECT_EQ(press(Qt::Key_Delete), Id(9));
    EXPECT_EQ(press(Qt::Key_Left), Id(9));
    const MessageId below = press(Qt::Key_Down);
    EXPECT_EQ(press(Qt::Key_Up), Id(9));
    EXPECT_EQ(press(Qt::Key_Delete), below);
    EXPECT_EQ(press(Qt::Key_Up), below);
}

TEST_F(MessageList, AListAtItsStartShowsWhatArrives) {
    AddNumbered(60);
    TXTreeView& tree = frame->Tree();
    for (const Threading threading : {Threading::ReferencesAndSubject, Threading::Flat}) {
        frame->Commands().SetInt("ViewThreadBy"_id, int(threading));
        frame->Commands().SetInt("ViewSortBy"_id, ColumnKind::Received);
        // Unread messages below this one come into view, which moves the list.
        frame->Tree().ScrollToRow(0);
        const MessageId selected = Id(last - 4);
        frame->SelectMessage(selected);
        EXPECT_GT(tree.TopRow(), 0);
        for (int i = 0; i <= tree.VisibleRows(); ++i) AddNumbered(1);
        EXPECT_EQ(tree.TopRow(), 0) << int(threading);
        EXPECT_EQ(frame->CurrentMessage(), selected);
        // What the user no longer sees does not join what is selected next.
        ClickWithCtrl(Id(last));
        EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(last)));
        ClickWithCtrl(Id(last - 1));
        EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(last), Id(last - 1)));
    }
    // In another order, the selected message stays in view.
    frame->Commands().SetInt("ViewSortBy"_id, ColumnKind::Size);
    QTest::keyClick(&tree, Qt::Key_Home);
    std::vector<NewMessage> small;
    for (int i = 0; i <= tree.VisibleRows(); ++i)
        small.push_back(NewMessage::FromBytes("Subject: s\r\n\r\n."));
    Add(small);
    EXPECT_GT(tree.TopRow(), 0);
}

TEST_F(MessageList, AFolderThatWasLeftAtItsStartOpensThere) {
    AddNumbered(60);
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    TXTreeView& tree = frame->Tree();
    const auto leaveAndReturn = [&] {
        services->selection.SelectFolder(other);
        ASSERT_TRUE(Soon([&] { return !frame->CurrentMessage(); }));
        services->selection.SelectFolder(inbox);
        ASSERT_TRUE(Soon([&] { return !!frame->CurrentMessage(); }));
    };
    const MessageId selected = Id(last - tree.VisibleRows() - 5);
    frame->SelectMessage(selected);
    ASSERT_TRUE(Soon([&] { return inbox->Get(FolderProperty::FocusedNumber) == selected.number + 1; }));
    leaveAndReturn();
    EXPECT_GT(tree.TopRow(), 0);
    tree.ScrollToRow(0);
    leaveAndReturn();
    EXPECT_EQ(tree.TopRow(), 0);
    EXPECT_EQ(frame->CurrentMessage(), selected);
    ClickWithCtrl(Id(last));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(last)));
    const auto selectAndReturn = [&] {
        frame->SelectMessage(selected);
        ASSERT_TRUE(Soon([&] { return inbox->Get(FolderProperty::FocusedNumber) == selected.number + 1; }));
        tree.ScrollToRow(0);
        leaveAndReturn();
    };
    // What the user has seen since stays selected.
    selectAndReturn();
    tree.ScrollToRow(tree.Nodes().NodeToRow(tree.GetFocused()));
    tree.ScrollToRow(0);
    ClickWithCtrl(Id(last));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(last), selected));
    // With Shift, the selection begins there.
    selectAndReturn();
    QTest::keyClick(&tree, Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(selected, Id(selected.number - 1)));
}

TEST_F(MessageList, AListStaysWhereItIsWhenASearchHidesWhatArrives) {
    AddNumbered(60);
    frame->Tabs().SelectSearch("No");
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 60; }));
    frame->Tree().ScrollToRow(0);
    frame->SelectMessage(Id(last - 4)); // The unread messages below it come into view.
    const int top = frame->Tree().TopRow();
    EXPECT_GT(top, 0);
    Add({Letter(1, "")});
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 60);
    EXPECT_EQ(frame->Tree().TopRow(), top);
}

TEST_F(MessageList, ArrivalsAndRegroupingKeepSelectionAndScrollPosition) {
    AddNumbered(3000); // enough to be arranged on a worker
    frame->SelectMessage(Id(1500));
    TXTreeView& tree = frame->Tree();
    const auto topMessage = [&] {
        return frame->Model().EntryAt(tree.Nodes().RowToNode(tree.TopRow()))->number;
    };
    const MessageNumber top = topMessage();
    for (const int count : {1, 500}) {
        AddNumbered(count);
        EXPECT_EQ(frame->Model().GetAcceptedCount(), std::size_t(last));
        EXPECT_EQ(topMessage(), top);
    }
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::Subject));
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy(); }));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(1500)));
}

TEST_F(MessageList, AFolderThatIsStillFillingKeepsSelectionAndScrollPosition) {
    constexpr int kCount = 12'000;
    TMailFolder* large = *services->store.MakeFolder("Large", *account);
    NewMessage message = NewMessage::FromBytes("Subject: s\r\n\r\n.");
    std::vector<NewMessage> messages;
    for (int i = 0; i < kCount; ++i) {
        message.received = std::chrono::sys_seconds(std::chrono::seconds(1'600'000'000 + i));
        messages.push_back(message);
    }
    ASSERT_TRUE(large->Handle()->OpenBase()->AddMessages(messages));
    const MessageId focused{large->Number(), kCount / 2};
    large->Set(FolderProperty::FocusedNumber, focused.number + 1);
    TXTreeView& tree = frame->Tree();
    const auto messageAt = [&](int row) {
        return frame->Model().EntryAt(tree.Nodes().RowToNode(row))->number;
    };
    const auto topMessage = [&] { return messageAt(tree.TopRow()); };
    std::vector<MessageNumber> first; // when rows are shown for the first time
    const EventWatcher watcher = frame->Model().changed.Watch([&] {
        if (first.empty() && frame->Model().GetAcceptedCount() > 0)
            first = {frame->CurrentMessage().number, messageAt(0), messageAt(tree.Nodes().RowCount() - 1)};
    });
    services->selection.SelectFolder(large);
    ASSERT_TRUE(Soon([&] { return !first.empty(); }));
    EXPECT_THAT(first, ElementsAre(focused.number, kCount, 1));
    const MessageNumber top = topMessage();
    QTest::keyClick(&tree, Qt::Key_Up);
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy(); }));
    EXPECT_EQ(frame->Model().GetAcceptedCount(), std::size_t{kCount});
    EXPECT_EQ(topMessage(), top);
    EXPECT_EQ(frame->CurrentMessage().number, focused.number + 1);

    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    ASSERT_TRUE(other->Handle()->OpenBase()->AddMessages(messages));
    services->selection.SelectFolder(other);
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() > 0; }));
    tree.Nodes().SelectAll();
    frame->Commands().FindProperty("MessageMarkRead"_id)->Fire(); // waits until the folder is filled
    EXPECT_EQ(tree.Nodes().SelectedCount(), std::size_t{kCount});
    EXPECT_TRUE(Soon([&] { return other->GetCounts().unread == 0; }));
}

TEST_F(MessageList, EachFolderKeepsItsView) {
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    frame->Commands().SetInt("ViewSortBy"_id, ColumnKind::Size);
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    for (TMailFolder* folder : {inbox, other}) folder->Set(FolderProperty::AccountColumns, false);
    services->selection.SelectFolder(other);
    EXPECT_EQ(frame->Model().Shape().threading, Threading::Flat);
    services->selection.SelectFolder(inbox);
    EXPECT_EQ(frame->Model().Shape().threading, Threading::References);
    EXPECT_THAT(frame->Model().Shape().sortKeys, ElementsAre(ColumnKind::Size));

    ASSERT_TRUE(CopyViewSettingsTo(*inbox, *other, services->config));
    services->selection.SelectFolder(other);
    EXPECT_EQ(frame->Model().Shape().threading, Threading::References);
}

TEST_F(MessageList, InANarrowListDatesLoseTheirTimeAndComeBack) {
    NewMessage old = NewMessage::FromBytes("Subject: old\r\n\r\n.");
    old.received = std::chrono::sys_days(std::chrono::year(2021) / 12 / 24) + std::chrono::hours(12);
    std::vector<NewMessage> messages;
    messages.push_back(std::move(old));
    Add(messages);
    TXTreeView& tree = frame->Tree();
    const auto date = [&] {
        const TreeNode row = tree.Nodes().RowToNode(0);
        return tree.Columns().GetText(row, tree.Nodes().GetData(row), ColumnKind::Received);
    };
    const auto storedColumns = [&] {
        return GetLevel(frame->View().GetEditedMode(), Threading::Flat).columns;
    };
    const std::vector<ViewColumn> stored = storedColumns();
    program.Window().resize(1800, 700);
    ASSERT_TRUE(Soon([&] { return date().contains(u':'); }));
    program.Window().resize(1000, 700);
    ASSERT_TRUE(Soon([&] { return !date().contains(u':'); }));
    EXPECT_TRUE(date().contains(QStringLiteral("2021")));
    program.Window().resize(800, 700);
    const int subject = tree.Columns().FindColumn(ColumnKind::Subject);
    EXPECT_TRUE(
        Soon([&] { return tree.Columns().GetWidth(tree.Columns().FindColumn(ColumnKind::Created)) == 0; }));
    EXPECT_GE(tree.DisplayWidth(subject), 20 * tree.fontMetrics().averageCharWidth());
    const auto width = [](const ViewColumn& column) { return column.width; };
    EXPECT_TRUE(std::ranges::equal(storedColumns(), stored, {}, width, width));
}

TEST_F(MessageList, SubjectsCanBeReadOnASmallScreen) {
    AddNumbered(3);
    program.Window().resize(600, 350);
    const TXTreeView& tree = frame->Tree();
    const int subject = tree.Columns().FindColumn(ColumnKind::Subject);
    for (const int layout : {0, 1, 2, 3, 4, 5, 6}) {
        program.Window().Commands().SetInt("WinSplitMode"_id, layout);
        EXPECT_TRUE(Soon([&] {
            return tree.DisplayWidth(subject) >= 20 * tree.fontMetrics().averageCharWidth() &&
                   tree.horizontalScrollBar()->maximum() == 0;
        })) << layout
            << ": " << tree.DisplayWidth(subject) << " of " << tree.viewport()->width();
    }
}

TEST_F(MessageList, ColumnsThatTheUserHasWidenedLeaveTheSubjectReadable) {
    TXTVColumns& columns = frame->Tree().Columns();
    const int subject = columns.FindColumn(ColumnKind::Subject);
    const auto widths = [&] {
        std::vector<int> all;
        for (int position = 0; position < columns.Count(); ++position)
            all.push_back(columns.GetWidth(position));
        return all;
    };
    program.Window().resize(2400, 700);
    QCoreApplication::processEvents();
    for (const auto& [kind, width] :
         {std::pair(ColumnKind::Subject, 60), {ColumnKind::From, 250}, {ColumnKind::Received, 200}})
        columns.SetWidth(columns.FindColumn(kind), width);
    const std::vector<int> wide = widths();
    program.Window().resize(600, 350);
    EXPECT_TRUE(Soon([&] {
        return frame->Tree().DisplayWidth(subject) >= 20 * frame->Tree().fontMetrics().averageCharWidth() &&
               frame->Tree().horizontalScrollBar()->maximum() == 0;
    })) << frame->Tree().DisplayWidth(subject);
    program.Window().resize(2400, 700);
    EXPECT_TRUE(Soon([&] { return widths() == wide; }));
}

TEST_F(MessageList, AllColumnsOfThreadsFitIntoANarrowList) {
    Add({NewMessage::FromBytes("Message-ID: <1@x>\r\nSubject: s\r\n\r\n."),
         NewMessage::FromBytes("Message-ID: <2@x>\r\nReferences: <1@x>\r\nSubject: Re: s\r\n\r\n.")});
    program.Window().resize(1300, 700);
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    ASSERT_TRUE(Soon([&] { return frame->Tree().Nodes().RowCount() == 1; }));
    EXPECT_TRUE(Soon([&] { return frame->Tree().horizontalScrollBar()->maximum() == 0; }));
}

TEST_F(MessageList, TypingFindsAndEnterFilters) {
    frame->View().SetDateGrouping(true); // The first hit is a message, not the group above it.
    AddNumbered(30);
    QTest::keyClicks(&frame->Tree(), "n");
    auto& box = program.Find<QComboBox>("eSearch");
    QTest::keyClicks(&box, "O. 2");
    ASSERT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(29); }));
    QTest::keyClick(&box, Qt::Key_Down);
    ASSERT_EQ(frame->CurrentMessage(), Id(28));
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 12u);
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(29); }));
    EXPECT_EQ(program.Find<QTabBar>("MLVTabs").tabText(1), QStringLiteral("{nO. 2}"));
    EXPECT_EQ(box.itemText(0), "nO. 2"); // the history, which has no entry for each key
    EXPECT_EQ(box.count(), 1);

    frame->SelectMessage(Id(5)); // The filter hides it.
    EXPECT_EQ(frame->CurrentMessage(), Id(5));

    QTest::keyClick(&box, Qt::Key_Return);
    const QColor background = box.palette().color(QPalette::Base);
    box.setEditText("No. 15"); // The earlier search does not list it.
    ASSERT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(15); }));
    EXPECT_EQ(box.palette().color(QPalette::Base), background);
    box.setEditText("nO. 2");
    QTest::keyClick(&box, Qt::Key_Return);
    services->window.Commands().FindProperty("FolderReset"_id)->Fire();
    EXPECT_NE(program.Find<QTabBar>("MLVTabs").tabText(1), QStringLiteral("{nO. 2}"));

    // A failed search says nothing about another folder.
    QTest::keyClicks(&box, "nowhere");
    ASSERT_TRUE(Soon([&] { return box.palette().color(QPalette::Base) != background; }));
    services->selection.SelectFolder(services->store.Folders(*account).Outbox());
    EXPECT_EQ(box.palette().color(QPalette::Base), background);
    services->selection.SelectFolder(inbox);

    // A search that is kept as a tab shows the same messages.
    frame->Tabs().SelectSearch("-1 2");
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 10u; }));
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    frame->Fire("SaveQSTab"_id);
    EXPECT_TRUE(Soon([&] { return frame->Tabs().IsDefinitionSelected() && !frame->Model().IsBusy(); }));
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 10u);

    // Such a tab applies to other folders, too. A search would hide new mail there, so it ends.
    for (const std::size_t count : {10, 30}) {
        services->selection.SelectFolder(services->store.Folders(*account).Outbox());
        services->selection.SelectFolder(inbox);
        EXPECT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == count; }));
        EXPECT_EQ(box.currentText().isEmpty(), count == 30);
        frame->Tabs().SelectSearch("-1 2");
    }
    box.setEditText("-1 2");
    program.Find<QTabBar>("MLVTabs").setCurrentIndex(0);
    EXPECT_EQ(box.currentText(), "");
    frame->Tabs().SelectSearch("-1 2");
    box.setEditText("-1 2");
    frame->Fire("CancelDisplayFilter"_id);
    EXPECT_EQ(box.currentText(), "");
}

TEST_F(MessageList, TheStartSelectsTheMessageThatWasReadLast) {
    TMailFolder& folder = *services->store.Folders(*account).Trash();
    ASSERT_TRUE(folder.Handle()->OpenBase()->AddMessages(std::array{Letter(1, ""), Letter(2, "")}));
    folder.Set(FolderProperty::FocusedNumber, 2 + 1); // of the second message
    services->selection.SelectFolder(&folder);
    ASSERT_TRUE(frame->Model().IsBusy());
    frame->Lists().Begin();
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == MessageId{folder.Number(), 2}; }));
}

// A list that is still being filled, such as that of a running search.
struct FillingList final : TMsgListHolder {
    using TMsgListHolder::TMsgListHolder;
    bool IsFilled() const override { return isFilled; }
    bool IsPartial() const override { return newestOfPart != 0 && !isFilled; }
    MessageKey GetNewestOfPart() const override { return newestOfPart; }
    std::optional<Error> LoadError() const override { return std::nullopt; }
    void Refresh() override {}
    bool UsesFolder(std::uint32_t) const override { return true; }
    void Activate() override {}

    void Take(const TMailMessage& found) { Update({ListEntry::From(found)}, {}); }
    void End() {
        isFilled = true;
        NotifyLoadState();
    }
    bool isFilled = false;
    MessageKey newestOfPart = 0;
};

TEST_F(MessageList, ATabForTheCurrentListKeepsWhatTheTabBeforeShows) {
    AddNumbered(2);
    TFolderIDList folders;
    folders.Add(*inbox);
    for (const auto& [name, choice] :
         {std::pair("Two", TabFolders::Listed), {"Cur", TabFolders::Unchanged}}) {
        auto tab = std::make_unique<TMessageListTab>();
        tab->Set(TMessageListTab::kCaption, name);
        tab->Set(TMessageListTab::kFolderChoice, int(choice));
        tab->Set(TMessageListTab::kFolders, folders.GetText(services->store));
        services->config.Put(std::move(tab));
    }
    frame->Lists().UpdateAllMessageLists(MessageLists::Update::Tabs);
    auto& bar = program.Find<QTabBar>("MLVTabs");
    const auto select = [&](const char* name) {
        for (int index = 0; index < bar.count(); ++index)
            if (bar.tabText(index) == name) bar.setCurrentIndex(index);
    };
    const auto shows = [&](std::size_t count) {
        return Soon([&] { return !frame->Model().IsBusy() && frame->Model().GetOfferedCount() == count; });
    };
    services->selection.SelectFolder(services->store.Folders(*account).Trash());
    ASSERT_TRUE(shows(0));
    select("Two");
    ASSERT_TRUE(shows(2));
    select("Cur");
    EXPECT_TRUE(shows(2));
    auto& box = program.Find<QComboBox>("eSearch");
    const QColor background = box.palette().color(QPalette::Base);
    for (const MessageNumber number : {1, 2}) {
        const auto isFound = [&] { return frame->CurrentMessage() == Id(number); };
        box.setEditText("\"No. " + QString::number(number) + "\"");
        // The earlier search does not list the second one.
        EXPECT_TRUE(Soon([&] { return isFound() || box.palette().color(QPalette::Base) != background; }));
        frame->Fire("QSearchFilter"_id);
        EXPECT_TRUE(Soon(isFound)) << "the search left the list";
    }
    // Each search goes on filtering the list that it was made in.
    const auto selectLastSearch = [&] { bar.setCurrentIndex(bar.count() - 2); };
    select("All");
    ASSERT_TRUE(shows(0));
    selectLastSearch();
    EXPECT_TRUE(shows(2));
    select("All");
    ASSERT_TRUE(shows(0));
    box.setEditText("x");
    frame->Fire("QSearchFilter"_id);
    select("Two");
    ASSERT_TRUE(shows(2));
    selectLastSearch();
    EXPECT_TRUE(shows(0));
    // Neither the search nor the selected folder has the message that "Back" leads to.
    select("Two");
    ASSERT_TRUE(shows(2));
    frame->Tabs().SelectSearch("\"No. 2\"");
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 1u; }));
    frame->SelectMessage(Id(1));
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(1); }));
    services->selection.SelectFolder(services->store.Folders(*account).Outbox());
    EXPECT_TRUE(shows(0));
    select("Two");
    box.setEditText("y"); // not a filter yet
    select("All");
    EXPECT_EQ(box.currentText(), "y");
}

TEST_F(MessageList, ASearchKeepsTheFiltersOfTheTabsThatItWasMadeOn) {
    std::vector<NewMessage> messages;
    for (const std::uint32_t flags :
         {MessageFlag::Parked, MessageFlag::Flagged, MessageFlag::Parked | MessageFlag::Flagged}) {
        messages.push_back(NewMessage::FromBytes("Subject: Boats\r\n\r\n."));
        messages.back().flags = flags;
    }
    Add(messages);
    // The second tab adds its filter to that of the first.
    for (const auto& [flag, keepsFilters] :
         {std::pair(TMessageListTab::kFlagged, 0), {TMessageListTab::kParked, 1}}) {
        auto tab = std::make_unique<TMessageListTab>();
        tab->Set(TMessageListTab::kFolderChoice, int(TabFolders::Current));
        tab->Set(TMessageListTab::kQuickFlags, true);
        tab->Set(flag, true);
        tab->Set(TabProperty::KeepsFilters, keepsFilters);
        services->config.Put(std::move(tab));
    }
    frame->Lists().UpdateAllMessageLists(MessageLists::Update::Tabs);
    auto& bar = program.Find<QTabBar>("MLVTabs");
    const auto shows = [&](std::size_t count) {
        return Soon(
            [&] { return frame->Model().IsFilterShown() && frame->Model().GetAcceptedCount() == count; });
    };
    bar.setCurrentIndex(1);
    ASSERT_TRUE(shows(2));
    bar.setCurrentIndex(2);
    ASSERT_TRUE(shows(1));
    program.Find<QComboBox>("eSearch").setEditText("boats");
    frame->Fire("QSearchFilter"_id);
    EXPECT_TRUE(frame->Tabs().IsSearchSelected());
    EXPECT_TRUE(shows(1)) << frame->Model().GetAcceptedCount();
    bar.setCurrentIndex(0);
    EXPECT_TRUE(shows(3));
    bar.setCurrentIndex(3);
    EXPECT_TRUE(shows(1)) << frame->Model().GetAcceptedCount();
}

TEST_F(MessageList, EnterOpensTheHitThatAnArrowKeyHasSelected) {
    AddNumbered(3);
    QTest::keyClicks(&frame->Tree(), "n");
    auto& box = program.Find<QComboBox>("eSearch");
    QTest::keyClick(&box, Qt::Key_Return);
    ASSERT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(3); }));
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(&box, key);
    const auto* window = FindWindow<TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window);
    EXPECT_TRUE(Soon([&] { return window->Frame().CurrentMessage() == Id(2); }));

    auto& ownBox = *window->findChild<QComboBox*>("eSearch");
    ownBox.setEditText("n");
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(&ownBox, key);
    EXPECT_EQ(std::ranges::count(QApplication::topLevelWidgets(), window->objectName(), &QObject::objectName),
              1)
        << "The window shows the message already.";
}

TEST_F(MessageList, WhatComesLateLeavesTheUsersChoice) {
    AddNumbered(5);
    const auto fill = [&] {
        const auto list = std::make_shared<FillingList>(frame->Lists().Holders());
        frame->SetSource(list);
        for (const MessageNumber number : {1, 2, 3}) list->Take(*Read(number));
        return list;
    };
    const auto end = [&](FillingList& list) {
        for (const MessageNumber number : {4, 5}) list.Take(*Read(number));
        list.End();
        QCoreApplication::processEvents();
        EXPECT_EQ(frame->Model().GetAcceptedCount(), 5u);
    };
    auto list = fill();
    QTest::keyClicks(&frame->Tree(), "n");
    QTest::keyClick(&program.Find<QComboBox>("eSearch"), Qt::Key_Return);
    ASSERT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(3); })); // the first hit so far
    frame->SelectMessage(Id(1));
    end(*list);
    EXPECT_EQ(frame->CurrentMessage(), Id(1));
    frame->Tabs().SelectAll();

    list = fill();
    frame->Model().GoTo(Move::FirstUnread, true);
    frame->SelectMessage(Id(2));
    end(*list);
    EXPECT_EQ(frame->CurrentMessage(), Id(2));

    // The message that was read last is no choice, so it ends no search.
    list = std::make_shared<FillingList>(frame->Lists().Holders());
    frame->SetSource(list);
    frame->Model().FocusMessage(KeyOf(Id(5)));
    program.Find<QComboBox>("eSearch").setEditText("No. 2");
    for (const MessageNumber number : {1, 2, 3}) list->Take(*Read(number));
    end(*list);
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(2); }));
}

TEST_F(MessageList, AMessageThatIsOpenedBeforeItIsListedIsShown) {
    AddNumbered(1);
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon([&] { return inbox->Get(FolderProperty::FocusedNumber) == 2; }));
    ASSERT_TRUE(inbox->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: new\r\n\r\n.")));
    TMessageListFrame& list = OpenWindow(Id(2));
    list.Model().Rebuild(); // as for any other change
    EXPECT_TRUE(Soon([&] { return list.CurrentMessage() == Id(2); }));
}

TEST_F(MessageList, AMessageDoesNotBeginWhereAnotherOneWasLeft) {
    AddNumbered(2);
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon([&] { return inbox->Get(FolderProperty::FocusedNumber) == 2; }));
    inbox->Set(FolderProperty::ReadingPosition, 100); // by a window that showed this message
    frame->SelectMessage(Id(2));
    ASSERT_TRUE(Soon([&] { return inbox->Get(FolderProperty::FocusedNumber) == 3; }));
    EXPECT_EQ(inbox->Get(FolderProperty::ReadingPosition), -1);
}

TEST_F(MessageList, AMessageThatTheViewModeHidesIsShownOnRequest) {
    AddNumbered(3);
    frame->View().SetHolderMode(services->config.FindViewModeByIdent("vmDefYesterday"));
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy() && frame->Model().GetAcceptedCount() == 0; }));
    TMessageListFrame& list = OpenWindow(Id(2));
    EXPECT_TRUE(Soon([&] { return list.CurrentMessage() == Id(2); }));
    for (const MessageNumber number : {1, 3}) {
        frame->SelectMessage(Id(number));
        EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(number); }));
        EXPECT_EQ(frame->Model().GetAcceptedCount(), 1u);
    }

    const QPointer window = list.window();
    window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window));
    ClickKey(*window, Qt::Key_Delete);
    EXPECT_TRUE(Soon([&] { return !window; }));
    EXPECT_TRUE(Soon([&] { return !Read(2)->record.Live(); }));
}

TEST_F(MessageList, AMessageThatTheUserHasRestoredIsNotSelectedLater) {
    frame->Commands().SetBool("BrowseDeleted"_id, true);
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    const auto isDeleted = [&] {
        return frame->Model().Holder()->Find(KeyOf(Id(2)))->Is(MessageFlag::Deleted);
    };
    QTest::keyClick(&frame->Tree(), Qt::Key_Delete);
    ASSERT_TRUE(Soon(isDeleted));
    ASSERT_EQ(frame->CurrentMessage(), Id(1));
    QTest::keyClick(&frame->Tree(), Qt::Key_Up);
    frame->Tree().FocusItemNow();
    frame->Fire("MessageUndelete"_id);
    QTest::keyClick(&frame->Tree(), Qt::Key_Down);
    ASSERT_TRUE(Soon([&] { return !isDeleted(); }));
    frame->Model().TakeBack({Id(2)}); // as some seconds after each deletion
    EXPECT_EQ(frame->CurrentMessage(), Id(1));
}

TEST_F(MessageList, TaggingChangesOnlyTheDifference) {
    std::vector messages(2, NewMessage::FromBytes("Subject: s\r\n\r\n."));
    messages[0].tags = "one; both";
    messages[1].tags = "both; two";
    Add(messages);
    frame->Tree().Nodes().SelectAll();
    frame->Tree().FocusItemNow();
    WhenOpen([](QWidget& dialog) {
        const WindowHand hand(dialog);
        auto* tags = dialog.findChild<QListWidget*>("lTags");
        tags->setCurrentItem(tags->findItems("both", Qt::MatchExactly).at(0));
        hand.Click("bRemove");
        hand.Type("eTag", "to do; later");
        hand.Click("bAdd");
        hand.Click("bOK");
    });
    frame->Fire("MoreTags"_id);
    const auto tagsOf = [&](MessageNumber number) {
        return SplitTagNames(Read(number)->Get(MessageField::Tags));
    };
    ASSERT_TRUE(Soon([&] {
        return tagsOf(1).front() == "one" && tagsOf(1).back() == "later" && tagsOf(2).front() != "both";
    }));
    ASSERT_TRUE(Soon([&] { return tagsOf(1).size() == 3; }));
    EXPECT_THAT(tagsOf(2), ElementsAre("two", "to do", "later"));
}

TEST_F(MessageList, ManyMessagesAreTaggedAndLinkedOnAWorker) {
    std::vector messages(300, NewMessage::FromBytes("Subject: s\r\n\r\n."));
    messages.front().tags = "first";
    messages.back().tags = "last";
    Add(messages);
    frame->Tree().Nodes().SelectAll();
    frame->Tree().FocusItemNow();
    QStringList tags;
    WhenOpen("MsgTagger", [&](QWidget& dialog) {
        const auto* list = dialog.findChild<QListWidget*>("lTags");
        for (int row = 0; row < list->count(); ++row) tags += list->item(row)->text();
        dialog.close();
    });
    frame->Fire("MoreTags"_id);
    ASSERT_TRUE(Soon([&] { return !tags.isEmpty(); }));
    tags.sort();
    EXPECT_EQ(tags, (QStringList{"first", "last"}));

    // What the user copies meanwhile stays.
    QClipboard& clipboard = *QApplication::clipboard();
    for (const bool isOvertaken : {true, false}) {
        clipboard.setText("old");
        frame->Actions().CopyLinks();
        if (isOvertaken) clipboard.setText("mine");
        ASSERT_TRUE(Soon([&] { return clipboard.text() != u"old"; }));
        EXPECT_TRUE(Soon([&] { return frame->findChildren<TProgressForm*>().isEmpty(); }));
        EXPECT_EQ(clipboard.text().count("msgid:", Qt::CaseInsensitive), isOvertaken ? 0 : 300);
    }
}

TEST_F(MessageList, ShowsOnlyMessagesLikeTheFocusedOne) {
    Add({NewMessage::FromBytes("From: Ann <a@x.org>\r\nSubject: 1\r\n\r\n."),
         NewMessage::FromBytes("From: Bob <b@x.org>\r\nSubject: 2\r\n\r\n."),
         NewMessage::FromBytes("From: Ann <a@x.org>\r\nSubject: 3\r\n\r\n.")});
    frame->SelectMessage(Id(3));
    frame->Tree().FocusItemNow();
    frame->Commands().SetInt("ShowMessagesLike"_id, ColumnKind::From);
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 2; }));
    frame->Fire("CancelDisplayFilter"_id);
    EXPECT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 3; }));
}

TEST_F(MessageList, AFilterForMessagesLikeOneHidesNothingInOtherFolders) {
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    ASSERT_TRUE(other->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("From: b@x.org\r\n\r\n.")));
    Add({NewMessage::FromBytes("From: a@x.org\r\n\r\n."), NewMessage::FromBytes("From: b@x.org\r\n\r\n.")});
    const auto shows = [&](std::size_t count) {
        return Soon([&] { return !frame->Model().IsBusy() && frame->Model().GetAcceptedCount() == count; });
    };
    frame->SelectMessage(Id(1));
    frame->Tree().FocusItemNow();
    frame->Commands().SetInt("ShowMessagesLike"_id, ColumnKind::From);
    ASSERT_TRUE(shows(1));
    services->selection.SelectFolder(other);
    EXPECT_TRUE(shows(1));
    services->selection.SelectFolder(inbox);
    EXPECT_TRUE(shows(2));

    // What was chosen for all folders ends with a click on the tab that promises all messages.
    constexpr int kFlagged = 3;
    frame->Commands().SetInt("ViewMessageFilter"_id, kFlagged);
    services->selection.SelectFolder(other);
    ASSERT_TRUE(shows(0));
    QTabBar& tabs = frame->Tabs().Bar();
    QTest::mouseClick(&tabs, Qt::RightButton, {}, tabs.tabRect(0).center());
    EXPECT_TRUE(shows(0));
    QTest::mouseClick(&tabs, Qt::LeftButton, {}, tabs.tabRect(0).center());
    EXPECT_TRUE(shows(1));
}

TEST_F(MessageList, ATextThatIsNotHereIsNotTakenForAnEmptyOne) {
    const auto mail = [](const std::string& to, const char* text) {
        return NewMessage::FromBytes("To: " + to + "@x.org\r\nX-Shop: 1\r\n\r\n" + text);
    };
    NewMessage summary = mail("ann", ""), header = mail("bob", "");
    summary.summarySize = 500;
    header.flags = MessageFlag::HeaderOnly;
    Add({mail("ann", "Our invoice"), mail("ann", "Hello"), summary, header});
    TXTMessages& model = frame->Model();
    const auto listed = [&] {
        std::vector<MessageNumber> numbers;
        for (MessageNumber number = 1; number <= 5; ++number)
            if (model.NodeOf(KeyOf(Id(number)))) numbers.push_back(number);
        return numbers;
    };
    const struct {
        const char* condition;
        std::vector<MessageNumber> matches;
        bool isComplete;
    } cases[] = {
        {"4`0`invoice", {1}, false},
        {"5`1`X-Shop", {}, false},
        {"7`X-Shop`1`1", {}, false},
        {"7`To`0`ann", {1, 2, 3}, true},
        {"1`0`ann\r\n{0\r\n0`4`0`invoice\r\n1`1`0`ann\r\n}", {1, 2, 3}, true},
        {"1`0`ann\r\n1`7`X-Shop`0`1", {1, 2, 3, 4}, true},
        {"4`0`invoice\r\n1`7`X-Shop`0`1", {1, 2, 4}, false},
        {"4`1`invoice", {2}, false},
    };
    for (const auto& each : cases) {
        model.RemoveFilterModes({FilterMode::Command});
        model.SetQuickFilter(TXTMLFilter::OfCondition(std::string("{0\r\n0`") + each.condition + "\r\n}",
                                                      FilterMode::Command));
        ASSERT_TRUE(Soon([&] { return !model.IsBusy(); }));
        EXPECT_EQ(listed(), each.matches) << each.condition;
        EXPECT_EQ(!model.GetFilterProblem(), each.isComplete) << each.condition;
    }

    // The reason is also given for new mail, until its text is here.
    ASSERT_TRUE(inbox->Handle()->OpenBase()->DeleteMessages({{3, 4}}));
    ASSERT_TRUE(Soon([&] { return !model.GetFilterProblem(); }));
    Add({summary});
    ASSERT_TRUE(Soon([&] { return model.GetFilterProblem().has_value(); }));
    EXPECT_THAT(listed(), ElementsAre(2));
    ASSERT_TRUE(inbox->Handle()->OpenBase()->StoreBody(5, mail("ann", "Bye").raw, BodyPart::Whole));
    EXPECT_TRUE(Soon([&] { return !model.GetFilterProblem(); }));
    EXPECT_THAT(listed(), ElementsAre(2, 5));
}

TEST_F(MessageList, TheFirstUnreadMessageIsThatOfTheFirstFolder) {
    const auto fill = [&](const char* path) {
        TMailFolder& folder = **services->store.MakeFolder(path, *account);
        EXPECT_TRUE(folder.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: s\r\n\r\n.")));
        return &folder;
    };
    const auto questionOf = [&](NameId direction) {
        std::string text;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) text += label->text().toStdString();
            box.close();
        });
        frame->Fire("MLVMoveToUnread"_id, direction);
        return text;
    };
    EXPECT_THAT(questionOf("first"_id), HasSubstr("no unread messages found"));
    fill("A");
    TMailFolder* middle = *services->store.MakeFolder("M", *account);
    fill("Z");
    services->selection.SelectFolder(middle);
    ASSERT_TRUE(
        Soon([&] { return services->store.Folders(*account).Root().GetSubfolderCounts().unread == 2; }));
    for (const auto& [direction, folder] :
         {std::pair("first"_id, "> A\""), {"next"_id, "> Z\""}, {"prev"_id, "> A\""}, {"last"_id, "> Z\""}})
        EXPECT_THAT(questionOf(direction), HasSubstr(folder));
}

TEST_F(MessageList, AnUnreadMessageThatASearchHidesIsFound) {
    AddNumbered(3);
    ASSERT_TRUE(inbox->Handle()->OpenBase()->Change({{3}}, {.setFlags = MessageFlag::Read}));
    frame->Tabs().SelectSearch("3");
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 1; }));
    frame->SelectMessage(Id(3));
    frame->Fire("MLVMoveToUnread"_id, "next"_id);
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(2); }));
}

TEST_F(MessageList, AMemoIsSavedInAnyScript) {
    AddNumbered(2);
    frame->SelectMessage(Id(1));
    frame->Commands().SetBool("ViewMemoAuto"_id, true);
    auto* memo = FindWindow<QWidget>("MsgMemoEditor")->findChild<QPlainTextEdit*>();
    ASSERT_TRUE(Soon([&] { return !memo->isReadOnly(); }));
    const auto* clear = memo->window()->findChild<QAction*>("mClear");
    EXPECT_TRUE(clear->isEnabled());
    memo->insertPlainText(QStringLiteral("Ответить\n明日\n\n"));
    WhenOpen([](QWidget& question) { QTest::keyClick(&question, Qt::Key_Return); });
    frame->SelectMessage(Id(2));
    ASSERT_TRUE(Soon([&] { return Read(1)->Memo() == "Ответить\r\n明日"; }));
    EXPECT_TRUE(memo->toPlainText().isEmpty());
    services->selection.SelectFolder(nullptr);
    EXPECT_TRUE(Soon([&] { return !clear->isEnabled(); }));
    memo->window()->close();
    EXPECT_FALSE(frame->Commands().GetBool("ViewMemoAuto"_id));
}

TEST_F(MessageList, AMemoFollowsItsMessage) {
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    frame->Commands().SetBool("ViewMemoAuto"_id, true);
    auto* memo = FindWindow<QWidget>("MsgMemoEditor")->findChild<QPlainTextEdit*>();
    ASSERT_TRUE(Soon([&] { return !memo->isReadOnly(); }));
    memo->insertPlainText(QStringLiteral("call back"));
    WhenOpen([](QWidget& question) { QTest::keyClick(&question, Qt::Key_Return); });
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(*other, false);
    const auto moved = [&] { return frame->ReadMessage({other->Number(), 1}); };
    EXPECT_TRUE(Soon([&] { return moved() && moved()->Memo() == "call back"; }));
    EXPECT_EQ(Read(2)->Memo(), "");

    // If the message is gone for good, the text is shown instead.
    services->selection.SelectFolder(other);
    frame->SelectMessage({other->Number(), 1});
    ASSERT_TRUE(Soon([&] { return memo->toPlainText() == u"call back"; }));
    memo->insertPlainText(QStringLiteral("do not "));
    ASSERT_TRUE(other->Handle()->OpenBase()->DeleteMessages({{1}}));
    QString report;
    WhenOpen([&](QWidget& question) {
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) report += label->text();
            box.close();
        });
        QTest::keyClick(&question, Qt::Key_Return);
    });
    services->selection.SelectFolder(inbox);
    EXPECT_TRUE(Soon([&] { return report.contains(u"do not call back"); }));
}

// Mail on a server has other readers, and rules and other windows remove messages, too.
TEST_F(MessageList, ARemovalByOthersSelectsAndReadsNothing) {
    account->Set(AccountProperty::MarkReadAfterDelay, true);
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(6);
    TXTVNodes& nodes = frame->Tree().Nodes();
    const auto take = [&](std::vector<MessageNumber> numbers) {
        const std::size_t left = frame->Model().GetAcceptedCount() - numbers.size();
        ASSERT_TRUE(inbox->Handle()->OpenBase()->DeleteMessages(numbers));
        ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == left; }));
        EXPECT_TRUE(Soon([&] { return !services->selection.FocusedMessage(); }));
    };
    // Reading one message shows that no other was read before.
    const auto unreadAfter = [&](MessageNumber read) {
        EXPECT_EQ(frame->CurrentMessage(), Id(read));
        EXPECT_TRUE(Soon([&] { return !Read(read)->record.Unread(); }));
        std::vector<MessageNumber> numbers;
        for (MessageNumber number = 1; number <= 6; ++number)
            if (Read(number)->record.Unread()) numbers.push_back(number);
        return numbers;
    };
    frame->SelectMessage(Id(5));
    EXPECT_THAT(unreadAfter(5), ElementsAre(1, 2, 3, 4, 6));
    take({5});
    EXPECT_EQ(nodes.SelectedCount(), 0u);
    QTest::keyClick(&frame->Tree(), Qt::Key_Delete);
    EXPECT_THAT(SubjectsIn(*inbox), ElementsAre("No. 1", "No. 2", "No. 3", "No. 4", "No. 6"));
    QTest::keyClick(&frame->Tree(), Qt::Key_Down); // goes to the message that took the place
    EXPECT_THAT(unreadAfter(4), ElementsAre(1, 2, 3, 6));

    // Of several selected messages, the others stay selected, but none of them is shown.
    nodes.SelectAll();
    take({4});
    EXPECT_EQ(nodes.SelectedCount(), 4u);

    // The list is arranged again without the first messages of a conversation.
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::Sender));
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy(); }));
    frame->SelectMessage(Id(6));
    EXPECT_THAT(unreadAfter(6), ElementsAre(1, 2, 3));
    take({6, 1});
    EXPECT_EQ(nodes.SelectedCount(), 0u);
    frame->SelectMessage(Id(2));
    EXPECT_THAT(unreadAfter(2), ElementsAre(1, 3));
}

TEST_F(MessageList, ARuleThatTheUserStartsGoesOnToTheNextMessage) {
    ASSERT_TRUE(services->store.MakeFolder("Other", *account));
    SetRule(*account, filters::RuleSetKind::Incoming, QKeySequence(Qt::CTRL | Qt::Key_F9),
            "MoveMessage folder Other");
    AddNumbered(3);
    frame->SelectMessage(Id(3));
    QTest::keyClick(&frame->Tree(), Qt::Key_F9, Qt::ControlModifier);
    EXPECT_TRUE(Soon([&] { return frame->CurrentMessage() == Id(2); }));
}

TEST_F(MessageList, AWindowDoesNotPassToTheNeighbourOfAMessageThatIsMovedElsewhere) {
    services->settings.Set<"Viewer/Show Messages List">(true);
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    QTest::keyClick(&frame->Tree(), Qt::Key_Return);
    auto* window = FindWindow<TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window);
    ASSERT_TRUE(Soon([&] { return window->Frame().CurrentMessage() == Id(2); }));
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(*other, false);
    ASSERT_TRUE(Soon([&] { return !window->Frame().CurrentMessage(); }));
    QTest::keyClick(&window->Frame().Tree(), Qt::Key_Delete);
    EXPECT_THAT(window->statusBar()->currentMessage().toStdString(),
                testing::AllOf(HasSubstr("No. 2"), HasSubstr("Other")));
    EXPECT_THAT(SubjectsIn(*inbox), ElementsAre("No. 1", "No. 3"));

    // Its own commands go on to the next message.
    window->Frame().SelectMessage(Id(3));
    QTest::keyClick(&window->Frame().Tree(), Qt::Key_Delete);
    EXPECT_TRUE(Soon([&] { return window->Frame().CurrentMessage() == Id(1); }));
}

// If it closed, the next key would go to the main window.
TEST_F(MessageList, AWindowInUseStaysWhenItsMessageIsDeletedElsewhere) {
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    QTest::keyClick(&frame->Tree(), Qt::Key_Return);
    const QPointer window = FindWindow<TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window);
    ASSERT_TRUE(Soon([&] { return window->isActiveWindow() && window->Frame().CurrentMessage() == Id(2); }));
    ASSERT_TRUE(inbox->Handle()->OpenBase()->DeleteMessages({{2}}));
    ASSERT_TRUE(Soon([&] { return !window || window->statusBar()->currentMessage().contains(u"No. 2"); }));
    ASSERT_TRUE(window);
    ClickKey(*window, Qt::Key_Delete);
    EXPECT_THAT(SubjectsIn(*inbox), ElementsAre("No. 1", "No. 3"));
}

TEST_F(MessageList, ACollapsedConversationStandsForTheMessagesItHadWhenSelected) {
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    Add({Letter(1, ""), Letter(2, "1"), Letter(3, "")});
    TXTVNodes& nodes = frame->Tree().Nodes();
    ASSERT_TRUE(Soon([&] {
        nodes.Collapse(kNoNode, true);
        for (const MessageNumber number : {3, 1}) {
            frame->SelectMessage(Id(number));
            QCoreApplication::processEvents();
        }
        return frame->Model().GetSelectedMessages().size() == 2;
    }));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(1), Id(2)));
    EXPECT_EQ(frame->GetCounters().selected, 2);
    Add({Letter(4, "2")});
    frame->Model().Rebuild();
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy(); }));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(1), Id(2)));
    for (const char* answer : {"b2", "b1"}) { // The user has not seen message 2.
        EXPECT_EQ(frame->Model().GetAcceptedCount(), 4u);
        WhenOpen([answer](QWidget& question) { WindowHand(question).Click(answer); });
        frame->Fire("MessageDelete"_id);
    }
    ASSERT_TRUE(Soon([&] { return frame->Model().GetOfferedCount() == 2; }));
    EXPECT_THAT(SubjectsIn(*inbox), ElementsAre("3", "4"));
    EXPECT_TRUE(Read(4)->record.Unread());
}

TEST_F(MessageList, AConversationWithANewReplyComesFirst) {
    std::vector<NewMessage> messages{Letter(1, ""), Letter(2, ""), Letter(3, "2")};
    for (int day = 20'000; const int index : {1, 0, 2})
        messages[index].received = std::chrono::sys_days(std::chrono::days(day++));
    Add(messages);
    const auto group = [&](Threading threading) {
        frame->Commands().SetInt("ViewThreadBy"_id, int(threading));
        return Soon([&] { return !frame->Model().IsBusy(); });
    };
    ASSERT_TRUE(group(Threading::References));
    const TXTVNodes& nodes = frame->Tree().Nodes();
    EXPECT_EQ(IdOf(frame->Model().EntryAt(nodes.RowToNode(0))->Key()), Id(2));

    frame->Commands().SetInt("ViewSortBy"_id, ColumnKind::Subject);
    ASSERT_TRUE(group(Threading::Flat));
    ASSERT_TRUE(group(Threading::References));
    EXPECT_THAT(frame->Model().Shape().sortKeys, ElementsAre(ColumnKind::Subject)); // the user's choice
}

TEST_F(MessageList, TheEnvelopeOfAConversationIsThatOfItsFirstMessage) {
    std::vector<NewMessage> messages{Letter(1, ""), Letter(2, "1"), Letter(3, "")};
    messages[0].flags = messages[2].flags = MessageFlag::Read;
    Add(messages);
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    ASSERT_TRUE(Soon([&] { return !frame->Model().IsBusy(); }));
    TXTVNodes& nodes = frame->Tree().Nodes();
    nodes.Collapse(kNoNode, true);
    const auto look = [&](MessageNumber number) {
        const TreeNode node = frame->Model().NodeOf(KeyOf(Id(number)));
        TreeLook look;
        frame->Tree().Columns().GetRowLook(node, nodes.GetData(node), look);
        frame->Tree().Columns().GetCellLook(node, nodes.GetData(node), ColumnKind::Status, look);
        return look;
    };
    EXPECT_TRUE(look(1).font->bold());
    EXPECT_EQ(look(1).glyph.cacheKey(), look(3).glyph.cacheKey());
}

TEST_F(MessageList, AddingASenderToTheAddressHistoryLeavesTheMessageOnDisplay) {
    auto& history = services->interfaces.Get<addrbook::TMailHistory>();
    ASSERT_TRUE(history.FindOrAdd("carl@x.org"));
    Add({NewMessage::FromBytes("From: bob@x.org\r\n\r\n.")});
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon([&] { return frame->Viewer()->ShownMessage() == Id(1); }));
    frame->Fire("AddToAddrHistory"_id);
    EXPECT_TRUE(Soon([&] { return bool(history.Find("bob@x.org")); }));
    QCoreApplication::processEvents();
    EXPECT_EQ(services->selection.Folder(), inbox);
    EXPECT_EQ(frame->Viewer()->ShownMessage(), Id(1));
}

TEST_F(MessageList, GoingToAReplySelectsItAlone) {
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    Add({Letter(1, ""), Letter(2, "1"), Letter(3, "2"), Letter(4, "3")});
    frame->Tree().Nodes().Collapse(kNoNode, true);
    frame->SelectMessage(Id(1));
    ASSERT_EQ(frame->Model().GetSelectedMessages().size(), 4u);
    EXPECT_THAT(frame->Lists().AwaitAnswered(services->selection), ElementsAre(Id(1)));
    program.Window().findChild<QWidget*>("xtFolders")->setFocus();
    frame->Fire("MLVMoveToUnread"_id, "next"_id);
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(2)));
    EXPECT_TRUE(frame->Tree().hasFocus()); // The next Delete is not meant for the folder.
}

TEST_F(MessageList, AWindowOfItsOwnShowsTheNewVersionOfItsMessage) {
    AddNumbered(2);
    const TMessageListFrame& list = OpenWindow(Id(2));
    const QPointer window = list.window();
    program.Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return !window->isActiveWindow(); }));
    const auto store = services->actions.CreateStoreAction(inbox->Handle());
    store->messages.push_back(NewMessage::FromBytes("Subject: No. 2\r\n\r\nwithout its attachment"));
    store->replaces = {inbox->Handle(), 2};
    services->actions.Run(store);
    EXPECT_TRUE(Soon([&] { return window && list.Viewer()->ShownMessage() == Id(3); }));
}

TEST_F(MessageList, ADeletionInAMessageWindowLeadsToTheNextOneOfACollapsedConversation) {
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    Add({Letter(1, ""), Letter(2, "1"), Letter(3, "2")});
    frame->SelectMessage(Id(1));
    frame->Tree().Nodes().Collapse(frame->Model().NodeOf(KeyOf(Id(1))));
    ASSERT_EQ(frame->Model().GetSelectedMessages().size(), 3);
    OpenWindow(Id(1)).Fire("MessageDelete"_id);
    ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == 2; }));
    EXPECT_THAT(frame->Model().GetSelectedMessages(), ElementsAre(Id(2)));
}

TEST_F(MessageList, ADeletionInAMessageWindowLeadsToTheNextOneInAFinder) {
    AddNumbered(2);
    Selection selection(services->store);
    const auto commands = program.Run().Definitions().CreateInstance("MsgCtl"_id);
    TMessageListFrame list(frame->Lists(), ListRole::Finder, selection, *commands);
    list.SelectMessage(Id(2));
    OpenWindow(Id(2)).Fire("MessageDelete"_id);
    EXPECT_TRUE(Soon([&] { return list.CurrentMessage() == Id(1); }));
}

TEST_F(MessageList, TheMessageAfterADeletedOneIsReadWhenItsWindowIsInUse) {
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(2);
    frame->SelectMessage(Id(2));
    const TMessageListFrame& list = OpenWindow(Id(2));
    QWidget editor;
    editor.show();
    editor.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor));
    list.Fire("MessageDelete"_id);
    ASSERT_TRUE(Soon(
        [&] { return frame->Model().GetAcceptedCount() == 1 && frame->Viewer()->ShownMessage() == Id(1); }));
    EXPECT_FALSE(WasRead(1));
    program.Window().activateWindow();
    EXPECT_TRUE(Soon([&] { return !Read(1)->record.Unread(); }));
}

TEST_F(MessageList, AWindowOfItsOwnClosesWithItsLastMessage) {
    AddNumbered(1);
    frame->SelectMessage(Id(1));
    QTest::keyClick(&frame->Tree(), Qt::Key_Return);
    const QPointer window = FindWindow<TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window);
    EXPECT_THAT(window->windowTitle().toStdString(), HasSubstr("No. 1"));
    program.Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return !window->isActiveWindow(); }));

    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(*other, false);
    EXPECT_TRUE(Soon([&] { return !window; }));
    EXPECT_THAT(SubjectsIn(*other), ElementsAre("No. 1"));
}

TEST_F(MessageList, ACommandForAListServerHasNoTemplateText) {
    account->Set(AccountProperty::NewMessageTemplate, "Hello");
    Add({NewMessage::FromBytes("List-Unsubscribe: <mailto:list@x.test?subject=leave>\r\n\r\n.")});
    frame->SelectMessage(Id(1));
    TProperty& leave = *frame->Commands().FindProperty("MailListActionUnsub"_id);
    ASSERT_TRUE(Soon([&] { return leave.IsEnabled(); }));
    leave.Fire();
    auto* window = FindWindow<editor::TMsgEditor>("MsgEditor");
    ASSERT_TRUE(window);
    EXPECT_EQ(window->GetDraft().Get("To"), "list@x.test");
    EXPECT_EQ(window->GetDraft().Get("Subject"), "leave");
    EXPECT_EQ(window->Body().GetText().trimmed().toStdString(), "");
}

TEST_F(MessageList, AMessageFileIsShownButCannotBeDeleted) {
    std::ofstream(home / "letter.eml") << "Subject: on disk\r\n\r\n.";
    frame->Lists().OpenMessageFile(home / "letter.eml");
    auto* window = FindWindow<TMsgListViewer>("MsgListViewer");
    ASSERT_TRUE(window);
    ASSERT_TRUE(Soon([&] { return window->windowTitle().contains(u"on disk"); }));
    EXPECT_TRUE(window->Frame().Commands().FindProperty("MessageMove"_id)->IsEnabled());
    EXPECT_FALSE(window->Frame().Commands().FindProperty("MessageDelete"_id)->IsEnabled());
    EXPECT_TRUE(services->store.Folders(services->store.Root()).All().empty()); // no new Trash either

    // If there is nothing to show, the window says why.
    window->close();
    ASSERT_TRUE(Soon([] { return !FindWindow<TMsgListViewer>("MsgListViewer"); }));
    std::ofstream(home / "outlook.msg") << "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 and more";
    frame->Lists().OpenMessageFile(home / "outlook.msg");
    window = FindWindow<TMsgListViewer>("MsgListViewer");
    EXPECT_TRUE(Soon([&] { return window->findChild<QWidget*>("pnLoadError")->isVisible(); }));
}

TEST_F(MessageList, AnImportNamesTheFileThatFailed) {
    std::ofstream(home / "empty.eml");
    std::ofstream(home / "good.eml") << "Subject: good\r\n\r\n.";
    std::ofstream(home / "outlook.msg") << "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 and more";
    QString text;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) text += label->text();
        box.close();
    });
    ImportMessageFiles(*services, *inbox,
                       {QString::fromStdString(home / "empty.eml"), QString::fromStdString(home / "good.eml"),
                        QString::fromStdString(home / "outlook.msg")});
    ASSERT_TRUE(Soon([&] { return !text.isEmpty(); }));
    EXPECT_THAT(text.toStdString(),
                testing::AllOf(HasSubstr("empty.eml"), HasSubstr("outlook.msg"), Not(HasSubstr("good.eml"))));
}

// The first listing of a server folder stores the newest messages first.
TEST_F(MessageList, EqualRowsOfAServerFolderFollowTheirDates) {
    const Ref<TUser> imap = *services->store.AddAccount("Bob", MailProtocol::Imap);
    for (TMailFolder* folder : {inbox, services->store.Folders(*imap).Inbox()}) {
        services->selection.SelectFolder(folder);
        std::vector<NewMessage> messages;
        for (const int hour : {3, 1, 2}) {
            messages.push_back(NewMessage::FromBytes("From: bob@x.org\r\n\r\n."));
            messages.back().received = std::chrono::sys_seconds(std::chrono::hours(hour));
        }
        ASSERT_TRUE(folder->Handle()->OpenBase()->AddMessages(messages));
        ASSERT_TRUE(Soon([&] { return frame->Model().GetAcceptedCount() == messages.size(); }));
        frame->Commands().SetInt("ViewSortBy"_id, ColumnKind::From);
        std::string order;
        for (int row = 0; row < frame->Tree().Nodes().RowCount(); ++row)
            order += std::to_string(frame->Model().EntryAt(frame->Tree().Nodes().RowToNode(row))->number);
        EXPECT_EQ(order, folder == inbox ? "123" : "231");
    }
}

TEST_F(MessageList, AMessageThatComesBackWithItsFolderStaysUnreadIfTheUserWantsThat) {
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(2);
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    const MessageView& viewer = *frame->Viewer();
    const auto select = [&](MessageNumber number) {
        frame->SelectMessage(Id(number));
        return Soon([&] { return viewer.ShownMessage() == Id(number); });
    };
    ASSERT_TRUE(select(1));
    ASSERT_TRUE(WasRead(1));
    TMessageListFrame& window = OpenWindow(Id(1));
    ASSERT_TRUE(Soon([&] { return window.Viewer()->ShownMessage() == Id(1); }));
    for (TMessageListFrame* list : {frame, &window}) {
        if (list == &window) {
            ASSERT_TRUE(select(2));
            ASSERT_TRUE(select(1));
            ASSERT_TRUE(WasRead(1));
        }
        list->Fire("MessageMarkUnread"_id);
        EXPECT_FALSE(WasRead(1));
        services->selection.SelectFolder(other);
        ASSERT_TRUE(Soon([&] { return !viewer.ShownMessage(); }));
        services->selection.SelectFolder(inbox);
        ASSERT_TRUE(Soon([&] { return viewer.ShownMessage() == Id(1); }));
        EXPECT_FALSE(WasRead(1));
    }
    ASSERT_TRUE(select(2));
    ASSERT_TRUE(select(1));
    EXPECT_TRUE(WasRead(1));
}

TEST_F(MessageList, AClickReadsAMessageThatCameBackUnread) {
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(1);
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    const auto isShown = [&] { return frame->Viewer()->ShownMessage() == Id(1); };
    const auto click = [&] {
        TXTreeView& tree = frame->Tree();
        const QPoint row = tree.GetCellRect(tree.Nodes().RowToNode(0), -1).center();
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, row);
    };
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon(isShown));
    ASSERT_TRUE(WasRead(1));
    frame->Fire("MessageMarkUnread"_id);
    click(); // The user has just marked it.
    EXPECT_FALSE(WasRead(1));

    services->selection.SelectFolder(other);
    ASSERT_TRUE(Soon([&] { return !isShown(); }));
    services->selection.SelectFolder(inbox);
    ASSERT_TRUE(Soon(isShown));
    EXPECT_FALSE(WasRead(1));
    click();
    EXPECT_TRUE(WasRead(1));
}

TEST_F(MessageList, AMessageThatTheUserComesBackToIsReadAgain) {
    account->Set(AccountProperty::MarkReadDelay, 0);
    services->settings.Set<"UnreadMoveMode">(2); // without a question
    AddNumbered(2);
    TMailFolder* other = *services->store.MakeFolder("Other", *account);
    const MessageView& viewer = *frame->Viewer();
    frame->SelectMessage(Id(2));
    ASSERT_TRUE(Soon([&] { return viewer.ShownMessage() == Id(2); }));
    ASSERT_TRUE(WasRead(2));
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon([&] { return viewer.ShownMessage() == Id(1); }));
    ASSERT_TRUE(WasRead(1));

    frame->Fire("MessageMarkUnread"_id);
    EXPECT_FALSE(WasRead(1));
    services->selection.SelectFolder(other);
    ASSERT_TRUE(Soon([&] { return !viewer.ShownMessage(); }));
    frame->MoveToUnread(Move::NextUnread);
    ASSERT_TRUE(Soon([&] { return viewer.ShownMessage() == Id(1); }));
    EXPECT_TRUE(WasRead(1));

    frame->Fire("MessageMarkUnread"_id);
    EXPECT_FALSE(WasRead(1));
    const bool isFirst = !frame->MoveTo(Move::Previous); // too fast for the viewer
    if (isFirst) {
        EXPECT_TRUE(frame->MoveTo(Move::Next));
    }
    EXPECT_TRUE(frame->MoveTo(isFirst ? Move::Previous : Move::Next));
    EXPECT_TRUE(Soon([&] { return !Read(1)->record.Unread(); }));
}

TEST_F(MessageList, NothingIsReadWhileTheUserIsInAnotherProgram) {
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(1);
    const auto activate = [](QWidget* window) {
        QT_WARNING_PUSH
        QT_WARNING_DISABLE_DEPRECATED
        QApplication::setActiveWindow(window);
        QT_WARNING_POP
    };
    activate(nullptr);
    frame->SelectMessage(Id(1));
    ASSERT_TRUE(Soon([&] { return frame->Viewer()->ShownMessage() == Id(1); }));
    EXPECT_FALSE(WasRead(1));
    activate(&program.Window());
    EXPECT_TRUE(WasRead(1));
}

TEST_F(MessageList, AMessageThatWasReadMeetsTheRulesForReadMail) {
    struct View : MessageView {
        QWidget& Widget() override { return widget; }
        MessageId ShownMessage() const override { return message; }
        std::string SelectedText() const override { return {}; }
        bool ScrollText(Scroll) override { return false; }
        QWidget widget;
        MessageId message;
    } view;
    SetRule(*account, filters::RuleSetKind::Read);
    account->Set(AccountProperty::MarkReadOnOpen, false);
    account->Set(AccountProperty::MarkReadAfterDelay, true);
    account->Set(AccountProperty::MarkReadDelay, 0);
    AddNumbered(2);

    Selection selection(services->store);
    const auto commands = program.Run().Definitions().CreateInstance("MsgCtl"_id);
    TMessageListFrame list(frame->Lists(), ListRole::Finder, selection, *commands);
    list.SetViewer(view, *commands);
    list.SelectMessage(view.message = Id(1));
    view.shown.Notify(view.message);
    ASSERT_TRUE(Soon([&] { return !Read(1)->record.Unread(); }));
    EXPECT_FALSE(Read(1)->record.flags & MessageFlag::Flagged); // The user is still reading it.
    list.SelectMessage(Id(2));
    EXPECT_TRUE(Soon([&] { return Read(1)->record.flags & MessageFlag::Flagged; }));
}

TEST_F(MessageList, AHotKeyRunsTheRuleOfAnotherAccount) {
    SetRule(**services->store.AddAccount("Bob"), filters::RuleSetKind::Incoming,
            Qt::CTRL | Qt::ALT | Qt::Key_Semicolon);
    AddNumbered(1);
    frame->SelectMessage(Id(1));
    QTest::keyClick(&frame->Tree(), Qt::Key_Semicolon, Qt::ControlModifier | Qt::AltModifier);
    EXPECT_TRUE(Soon([&] { return Read(1)->record.Is(MessageFlag::Flagged); }));
}

TEST_F(MessageList, AColourGroupIsOfferedInItsOwnFont) {
    const TColorGroup large{.name = "Large",
                            .handle = "large",
                            .useCustomFont = true,
                            .customFontName = "Serif",
                            .useCustomFontSize = true,
                            .customFontSize = 200};
    services->store.ColorGroups().SetGroups({{}, large});
    const std::vector<DynamicItem> offered = frame->Commands().FindProperty("MsgColourGroup"_id)->Choices();
    ASSERT_EQ(offered.size(), 2u);
    EXPECT_FALSE(offered[0].font.name || offered[0].font.size);
    EXPECT_EQ(offered[1].font.name, "Serif");
    EXPECT_EQ(offered[1].font.size, qRound(QFontInfo(QFont()).pointSizeF() * 2));
}

// With Shift, the key reports a sign. An earlier rule may have that as its hot key.
TEST_F(MessageList, AHotKeyMayBeADigitWithShift) {
    AddNumbered(2);
    const Qt::KeyboardModifiers keys = Qt::ControlModifier | Qt::ShiftModifier;
    for (const MessageNumber number : {1, 2}) {
        SetRule(services->store.Root(), filters::RuleSetKind::Incoming,
                keys | (number == 1 ? Qt::Key_7 : Qt::Key_Slash));
        frame->SelectMessage(Id(number));
        QKeyEvent press(QEvent::KeyPress, Qt::Key_Slash, keys, 16, 0, 0); // on a German keyboard
        QCoreApplication::sendEvent(&frame->Tree(), &press);
        EXPECT_TRUE(Soon([&] { return Read(number)->record.Is(MessageFlag::Flagged); })) << number;
    }
}

TEST_F(MessageList, MovesWithinAColourGroup) {
    AddNumbered(5);
    frame->Actions().SetValues({Id(2), Id(4)}, {.colour = 7});
    ASSERT_TRUE(Soon([&] {
        return frame->Model().Holder()->Find(KeyOf(Id(4)))->colour == 7 && !frame->Model().IsBusy();
    }));
    frame->SelectMessage(Id(4));
    for (const MessageNumber expected : {2, 4}) {
        frame->Model().GoTo(Move::NextInColourGroup);
        EXPECT_EQ(frame->CurrentMessage(), Id(expected));
    }
}

TEST_F(MessageList, ParkedMessagesAreDeletedAfterYesInEitherMode) {
    NewMessage draft = NewMessage::FromBytes("Subject: s\r\n\r\n.");
    draft.flags = MessageFlag::Parked;
    Add({draft, draft});
    const auto deleteAndConfirm = [&](MessageNumber number) {
        frame->SelectMessage(Id(number));
        WhenOpen([](QWidget& question) { WindowHand(question).Click("b1"); });
        frame->Fire("MessageDelete"_id);
    };
    deleteAndConfirm(1);
    ASSERT_TRUE(Soon([&] { return !Read(1)->record.Live(); }));
    inbox->Set(FolderProperty::OwnDeletion, true);
    inbox->Set(FolderProperty::DeleteMode, int(DeleteMode::MarkOnly));
    deleteAndConfirm(2);
    EXPECT_TRUE(Soon([&] { return !Read(2)->record.Live(); }));
}

// A filter that reads texts may take seconds. Until then, the rows before it are shown.
TEST_F(MessageList, ADeletionWaitsForTheFilterThatWasJustSet) {
    AddNumbered(12);
    frame->Model().SetQuickFilter(TXTMLFilter::OfCondition("{0\r\n0`2`0`No. 1\r\n}", FilterMode::Command));
    frame->Tree().Nodes().SelectAll();
    frame->Fire("MessageDelete"_id);
    EXPECT_TRUE(Soon([&] { return !Read(12)->record.Live(); }));
    EXPECT_TRUE(Read(2)->record.Live());

    TXTMessages& model = frame->Model();
    model.RemoveFilterModes({FilterMode::Command});
    model.SetQuickFilter(TXTMLFilter::OfCondition("{0\r\n0`2`0`No.\r\n}", FilterMode::Command));
    ASSERT_TRUE(Soon([&] { return !model.IsBusy() && model.GetAcceptedCount() == 8; }));
    model.Rebuild(); // as when much mail arrives
    frame->Tree().Nodes().SelectAll();
    EXPECT_TRUE(model.IsBusy());
    EXPECT_FALSE(model.IsSelectionChanging());
}

TEST_F(MessageList, ADeletionThatWaitsSparesWhatIsShownMeanwhile) {
    AddNumbered(3);
    const auto list = std::make_shared<FillingList>(frame->Lists().Holders());
    list->newestOfPart = KeyOf(Id(3));
    frame->SetSource(list);
    for (const MessageNumber number : {1, 2, 3}) list->Take(*Read(number));
    frame->Tree().Nodes().SelectAll();
    ASSERT_TRUE(frame->Model().IsSelectionChanging());
    QTimer::singleShot(0, frame, [&] {
        frame->SelectMessage(Id(2)); // by a reminder
        list->End();
    });
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(frame->CurrentMessage(), Id(2));
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 3u);
}

// A slow server may take seconds. Rows that go only then move others under the pointer.
TEST_F(MessageList, MessagesAreHiddenAsSoonAsTheyAreBeingDeleted) {
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 2u);
    EXPECT_NE(frame->CurrentMessage(), Id(2));
    frame->Model().TakeBack({Id(2)});
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 3u);
    EXPECT_EQ(frame->CurrentMessage(), Id(2));
}

TEST_F(MessageList, MessagesThatAreBeingDeletedAreHiddenInOtherListsToo) {
    AddNumbered(3);
    Selection selection(services->store);
    const auto commands = program.Run().Definitions().CreateInstance("MsgCtl"_id);
    TMessageListFrame other(frame->Lists(), ListRole::Finder, selection, *commands);
    other.SelectMessage(Id(3));
    ASSERT_TRUE(Soon([&] { return other.CurrentMessage() == Id(3); }));
    frame->SelectMessage(Id(2));
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(other.Model().GetAcceptedCount(), 2u);
    frame->SelectMessage(Id(3)); // selected there, too
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(other.CurrentMessage(), Id(3));
}

TEST_F(MessageList, LeavingMessagesStayHiddenUntilTheyAreTakenBack) {
    AddNumbered(150); // more than are removed in place
    TXTMessages& model = frame->Model();
    frame->SelectMessage(Id(2));
    frame->Tree().Nodes().SelectAll();
    const std::vector<MessageId> all = model.GetSelectedMessages();
    model.MarkLeaving(all, false);
    EXPECT_EQ(model.GetAcceptedCount(), 0u);
    model.TakeBack(all);
    EXPECT_EQ(model.GetSelectedMessages(), all);
    EXPECT_EQ(frame->CurrentMessage(), Id(2));

    model.MarkLeaving({Id(2)}, false);
    services->selection.SelectFolder(*services->store.MakeFolder("Other", *account));
    ASSERT_TRUE(Soon([&] { return !model.IsBusy(); }));
    services->selection.SelectFolder(inbox);
    ASSERT_TRUE(Soon([&] { return !model.IsBusy(); }));
    EXPECT_EQ(model.GetAcceptedCount(), 149u);
}

TEST_F(MessageList, AGroupIsDeletedOnlyAfterYes) {
    AddNumbered(2);
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::Subject));
    Add({NewMessage::FromBytes("Subject: No. 2\r\n\r\n.")});
    auto& nodes = frame->Tree().Nodes();
    const std::pair<const char*, bool> cases[] = {{"b2", false}, {"b2", true}, {"b1", false}};
    for (const auto& [answer, isConversation] : cases) {
        EXPECT_EQ(frame->Model().GetAcceptedCount(), 3u);
        EXPECT_FALSE(frame->Model().IsLeaving(Id(2)));
        nodes.SelectAll();
        WhenOpen([answer](QWidget& question) { WindowHand(question).Click(answer); });
        if (isConversation)
            frame->Commands().SetInt("ThreadAction"_id, 2); // deletes it
        else
            frame->Fire("MessageDelete"_id);
    }
    EXPECT_TRUE(Soon([&] { return SubjectsIn(*inbox).empty(); }));
}

TEST_F(MessageList, SeveralMessagesAreDeletedFromTheViewerOnlyAfterYes) {
    ASSERT_TRUE(
        Confirmations(services->config, services->prompts).SetAsked(Confirmation::DeleteFromPreview, false));
    AddNumbered(3);
    frame->SelectMessage(Id(2));
    ASSERT_TRUE(Soon([&] { return frame->Viewer()->ShownMessage() == Id(2); }));
    frame->Tree().Nodes().SelectAll();
    frame->Viewer()->Widget().findChild<QWidget*>("PlainView")->setFocus();
    WhenOpen([](QWidget& question) { WindowHand(question).Click("b2"); });
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 3u);

    // The question about a collapsed conversation tells the number, too, so no other follows.
    frame->Commands().SetInt("ViewThreadBy"_id, int(Threading::References));
    Add({Letter(4, ""), Letter(5, "4")});
    frame->Tree().Nodes().SelectAll();
    WhenOpen([](QWidget& question) { WindowHand(question).Click("b1"); });
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 0u);
    ASSERT_TRUE(Soon([&] { return frame->Model().GetOfferedCount() == 0; })); // Add() counts from here.

    // For a conversation that has been read, the setting holds as for one message.
    std::vector<NewMessage> read{Letter(6, ""), Letter(7, "6")};
    for (NewMessage& message : read) message.flags = MessageFlag::Read;
    Add(std::move(read));
    frame->SelectMessage(Id(6));
    frame->Viewer()->Widget().findChild<QWidget*>("PlainView")->setFocus();
    frame->Fire("MessageDelete"_id);
    EXPECT_EQ(frame->Model().GetAcceptedCount(), 0u);
}

TEST_F(MessageList, AConversationIsNotAllMailOfOneSender) {
    AddNumbered(3);
    for (const Threading threading : {Threading::Sender, Threading::Recipient}) {
        frame->Commands().SetInt("ViewThreadBy"_id, int(threading));
        frame->SelectMessage(Id(2));
        EXPECT_THAT(frame->Model().CollectThreadMessages(), ElementsAre(Id(2)));
    }
    services->settings.Set<"MsgsAsGroups">(true);
    frame->Redisplay();
    frame->Tree().SelectNode(frame->Tree().Nodes().NextInTree(kNoNode));
    EXPECT_EQ(frame->Model().CollectThreadMessages().size(), 1u);
}

TEST_F(MessageList, MessagesOfACommonFolderAreResentByTheirSendersAfterOneQuestion) {
    account->Set(AccountProperty::FromAddress, "ann@x.org");
    const Ref<TUser> bob = *services->store.AddAccount("Bob");
    bob->Set(AccountProperty::FromAddress, "bob@x.org");
    TMailFolder& outboxOfBob = **services->store.Folders(*bob).Ensure(StandardFolder::Outbox);
    inbox = *services->store.MakeFolder("Common", services->store.Root());
    services->selection.SelectFolder(inbox);
    Add({NewMessage::FromBytes("From: ANN@x.org\r\nTo: carl@x.org\r\nSubject: again\r\n\r\n."),
         NewMessage::FromBytes("From: bob@x.org\r\nTo: dora@x.org\r\nSubject: too\r\n\r\n.")});
    frame->Tree().Nodes().SelectAll();
    for (const char* answer : {"b2", "b1"}) {
        EXPECT_TRUE(Read(1)->record.Live() && Read(2)->record.Live());
        std::string question;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
            WindowHand(box).Click(answer);
        });
        frame->Fire("ResendMessage"_id);
        EXPECT_THAT(question, testing::AllOf(HasSubstr("ANN@x.org"), HasSubstr("bob@x.org"),
                                             HasSubstr("carl@x.org"), HasSubstr("dora@x.org")));
    }
    ASSERT_TRUE(Soon([&] { return !Read(1)->record.Live() && !Read(2)->record.Live(); }));
    TMailFolder& outbox = *services->store.Folders(*account).Outbox();
    EXPECT_THAT(SubjectsIn(outbox), ElementsAre("again"));
    EXPECT_THAT(SubjectsIn(outboxOfBob), ElementsAre("too"));
    EXPECT_EQ(MailTransfer::CountQueued(services->store, *account), 1u);
}

TEST_F(MessageList, TheStatusBarTellsWhereMessagesHaveGone) {
    TMailFolder &bob = **services->store.MakeFolder("Bob", *account),
                &other = **services->store.MakeFolder("Other", *account);
    AddNumbered(2);
    ASSERT_TRUE(other.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: a\r\n\r\n.")));
    const auto shows = [&](const char* line) {
        return Soon([&] { return program.Find<QToolButton>("sbLog").toolTip().contains(line); });
    };
    frame->SelectMessage(Id(2));
    dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(bob, true);
    EXPECT_TRUE(shows("Copied to &quot;Bob&quot;: 1 message"));
    frame->Actions().Transfer({Id(1), {other.Number(), 1}}, bob, true);
    EXPECT_TRUE(shows("Moved to &quot;Bob&quot;: 2 messages"));
}

TEST_F(MessageList, MailDroppedOnTheOutboxLeavesOnlyAfterYes) {
    account->Set(AccountProperty::FromAddress, "ann@x.org");
    Add({NewMessage::FromBytes("From: ann@x.org\r\nTo: bob@x.org\r\nSubject: mine\r\n\r\n."),
         // Redirected by another computer.
         NewMessage::FromBytes("Resent-To: eve@x.org\r\nFrom: carl@x.org\r\nTo: ann@x.org, dora@x.org\r\n"
                               "Subject: his\r\n\r\n.")});
    TMailFolder& outbox = *services->store.Folders(*account).Outbox();
    frame->Tree().Nodes().SelectAll();
    const auto drop = [&](const char* answer) {
        WhenOpen([answer](QWidget& box) {
            std::string question;
            for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
            EXPECT_THAT(question, testing::AllOf(HasSubstr("eve@x.org"), Not(HasSubstr("dora@x.org"))));
            WindowHand(box).Click(answer);
        });
        dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(outbox, false);
    };
    drop("b2");
    EXPECT_TRUE(Read(1)->record.Live() && Read(2)->record.Live());
    drop("b1");
    ASSERT_TRUE(Soon([&] { return SubjectsIn(outbox).size() == 2; }));
    std::vector<std::string> queued;
    EXPECT_TRUE(outbox.Handle()->OpenBase()->ForEach(
        {.exclude = MessageFlag::Parked},
        [&](const MessageRow& row) { return queued.push_back(row.Message()->Subject()), true; }));
    EXPECT_THAT(queued, ElementsAre("his"));
}

TEST_F(MessageList, ADraftFromThePhoneStaysADraftInTheOutbox) {
    const Ref<TUser> server = *services->store.AddAccount("Server", MailProtocol::Imap);
    FolderTree& tree = services->store.Folders(*server);
    inbox = *tree.Add(tree.Root(), "Drafts", imap::TImapMailFolder::kClassId);
    inbox->Set(FolderProperty::ImapName, "Drafts");
    services->selection.SelectFolder(inbox);
    NewMessage draft = NewMessage::FromBytes("From: alias@x.org\r\nTo: bob@x.org\r\nSubject: begun\r\n\r\n.");
    draft.serverId = "1";
    Add({draft});
    frame->Tree().Nodes().SelectAll();
    QTimer questions;
    std::string asked;
    questions.callOnTimeout([&] {
        QWidget* question = QApplication::activeModalWidget();
        if (!question) return;
        for (const QLabel* label : question->findChildren<QLabel*>()) asked += label->text().toStdString();
        question->close();
    });
    questions.start(std::chrono::milliseconds(50));
    TMailFolder& outbox = *services->store.Folders(*account).Outbox();
    dynamic_cast<DraggedMessages&>(frame->Tree()).DropOn(outbox, false);
    ASSERT_TRUE(Soon([&] { return SubjectsIn(outbox).size() == 1 || !asked.empty(); }));
    EXPECT_EQ(asked, "");
    EXPECT_EQ(MailTransfer::CountQueued(services->store, *account), 0u);
}

TEST_F(MessageList, InAnOutboxOnlyTheNamedCommandsSend) {
    inbox = services->store.Folders(*account).Outbox();
    services->selection.SelectFolder(inbox);
    NewMessage sent = NewMessage::FromBytes("Subject: sent\r\n\r\n.");
    sent.flags = MessageFlag::Deleted;
    NewMessage draft = NewMessage::FromBytes("Subject: draft\r\n\r\n.");
    draft.flags = MessageFlag::Parked;
    frame->Commands().SetBool("BrowseDeleted"_id, true);
    Add({draft, sent});
    const auto isDraft = [&](MessageNumber number) {
        return GetOutgoingState(Read(number)->record) == OutgoingState::Draft;
    };
    frame->SelectMessage(Id(2));
    EXPECT_FALSE(frame->Commands().FindProperty("MessageAltDelete"_id)->IsEnabled());
    frame->Actions().Delete({Id(2)}, true);
    frame->Fire("MessageUndelete"_id);
    ASSERT_TRUE(Soon([&] { return Read(2)->record.Live(); }));
    EXPECT_TRUE(isDraft(2));

    frame->SelectMessage(Id(1));
    frame->Actions().ToggleFlag(*frame->Model().GetFirstSelectedMessage(), MessageFlag::Parked);
    for (const NameId command : {"MessagePark"_id, "MessageUnpark"_id, "mMsgFlagParked"_id})
        EXPECT_FALSE(frame->Commands().FindProperty(command)->IsEnabled());
    EXPECT_TRUE(isDraft(1));
    frame->Fire("MessageRelease"_id);
    ASSERT_TRUE(Soon([&] { return !isDraft(1); }));
    EXPECT_EQ(MailTransfer::CountQueued(services->store, *account), 1u);
    frame->Fire("MessageHoldBack"_id);
    EXPECT_TRUE(Soon([&] { return isDraft(1); }));
}

TEST_F(MessageList, WhatMayHaveArrivedIsReleasedOnlyAfterYes) {
    inbox = services->store.Folders(*account).Outbox();
    services->selection.SelectFolder(inbox);
    NewMessage draft = NewMessage::FromBytes(
        "From: ann@x.org\r\nTo: bob@x.org, carl@x.org, Friends <LIST>\r\nSubject: again\r\n\r\n.");
    draft.isOurs = true;
    draft.flags = MessageFlag::Parked;
    draft.extendedFlags = ExtendedFlag::MayHaveArrived;
    draft.serverId = ServedRecipientsId({"carl@x.org"});
    Add({draft});
    frame->SelectMessage(Id(1));
    for (const char* answer : {"b2", "b1"}) {
        EXPECT_EQ(GetOutgoingState(Read(1)->record), OutgoingState::Draft);
        std::string question;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
            WindowHand(box).Click(answer);
        });
        frame->Fire("MessageRelease"_id);
        EXPECT_THAT(question, testing::AllOf(HasSubstr("1 message may"), HasSubstr("bob@x.org, Friends"),
                                             Not(HasSubstr("carl"))));
    }
    EXPECT_TRUE(Soon([&] { return GetOutgoingState(Read(1)->record) == OutgoingState::Queued; }));
}

TEST_F(MessageList, ADraftThatOnlyItsEditorCanSendIsNotReleased) {
    inbox = services->store.Folders(*account).Outbox();
    services->selection.SelectFolder(inbox);
    NewMessage draft = NewMessage::FromBytes("From: ann@x.org\r\nTo: bob@x.org\r\nSubject: plans\r\n\r\n.");
    draft.isOurs = true;
    draft.flags = MessageFlag::Parked;
    editor::Draft options;
    options.needsAccount = true;
    for (const std::string& extra : {EncodeExtra(options), std::string(templates::kNeedsAccount)}) {
        draft.extra = extra;
        Add({draft});
    }
    draft.extra.clear();
    draft.extendedFlags = ExtendedFlag::AwaitsProtection;
    Add({draft});
    for (const MessageNumber number : {1, 2, 3}) {
        frame->SelectMessage(Id(number));
        std::string error;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) error += label->text().toStdString();
            WindowHand(box).Click("b1");
        });
        frame->Fire("MessageRelease"_id);
        EXPECT_THAT(error, HasSubstr("\"plans\""));
        EXPECT_EQ(GetOutgoingState(Read(number)->record), OutgoingState::Draft);
    }
}

TEST_F(MessageList, AFingerThatScrollsFlagsNothing) {
    AddNumbered(2);
    TXTreeView& tree = frame->Tree();
    QPointingDevice* finger = QTest::createTouchDevice();
    const auto touch = [&](int row, QPoint way) {
        const int column = tree.Columns().FindColumn(ColumnKind::Flag);
        const QPoint flag = tree.GetCellRect(tree.Nodes().RowToNode(row), column).center();
        QTest::touchEvent(tree.viewport(), finger).press(0, flag, tree.viewport());
        QTest::touchEvent(tree.viewport(), finger).move(0, flag + way, tree.viewport());
        QTest::touchEvent(tree.viewport(), finger).release(0, flag + way, tree.viewport());
    };
    touch(0, {0, 50});
    touch(1, {1, 1});
    EXPECT_TRUE(Soon([&] { return Read(1)->record.Is(MessageFlag::Flagged); }));
    EXPECT_FALSE(Read(2)->record.Is(MessageFlag::Flagged));
}

TEST_F(MessageList, AMessageThatIsHeldInPartIsNotDraggedOut) {
    NewMessage header = NewMessage::FromBytes("Subject: on the server\r\n\r\n");
    header.summarySize = 5000;
    Add({header});
    EXPECT_TRUE(WriteDraggedMessages(*services, {Id(1)}).isEmpty());
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("on the server")));
}

TEST(Links, OnlyWebAndMailOpenUnaskedAndProgramsNever) {
    using Kind = LinkTarget::Kind;
    const TestFolder folder;
    fs::create_symlink("/bin/sh", folder / "letter.txt");
    std::ofstream(folder / "notes.txt") << "text";
    const std::pair<std::string, LinkTarget::Kind> cases[] = {
        {"URL: HTTPS://x.org/a.exe", Kind::Web},
        {"www.x.org", Kind::Web},
        {"ann@x.org", Kind::Mail},
        {"kvaddr:ann@x.org", Kind::Contact},
        {"ftp.x.org", Kind::Other},
        {"javascript:alert(1)", Kind::Other},
        {folder / "notes.txt", Kind::Other},
        {"/bin/sh", Kind::Program},
        {"bin/sh", Kind::Program},
        {"FILE://localhost/bin/%73h", Kind::Program},
        {"smb://host/a.DESKTOP#x", Kind::Program},
        {folder / "letter.txt", Kind::Program},
    };
    for (const auto& [text, kind] : cases) EXPECT_EQ(ClassifyLink(text).kind, kind) << text;
}

TEST_F(MessageList, DraggedMessagesWithOddSubjectsAllArrive) {
    const std::string subjects[] = {"Re: Offer", "OFFER", "", "../../x", "CON", "...", std::string(600, 'x')};
    std::vector<NewMessage> messages;
    std::vector<MessageId> ids;
    for (const std::string& subject : subjects) {
        messages.push_back(NewMessage::FromBytes("Subject: " + subject + "\r\n\r\n."));
        ids.push_back(Id(static_cast<MessageNumber>(messages.size())));
    }
    Add(messages);
    const QStringList files = WriteDraggedMessages(*services, ids);
    ASSERT_EQ(files.size(), std::ssize(subjects));
    for (int i = 0; i < files.size(); ++i) {
        const fs::path path = files[i].toStdString();
        EXPECT_EQ(path.parent_path().parent_path(), services->copies->Folder());
        EXPECT_EQ(ReadFile(path), "Subject: " + subjects[i] + "\r\n\r\n.");
    }
    EXPECT_EQ(fs::path(files[1].toStdString()).filename(), "OFFER(1).eml");
}

TEST_F(MessageList, ExportsWhatOtherProgramsCanReadAndNamesWhatIsMissing) {
    std::vector messages{NewMessage::FromBytes("From: a@x.org\r\nSubject: one\r\n\r\nFrom here\r\non\r\n"),
                         NewMessage::FromBytes("Subject: on the server\r\n\r\n"),
                         NewMessage::FromBytes("Subject: two\r\n\r\nsecond\r\n")};
    messages[1].summarySize = 5000;
    Add(messages);
    using enum ExportTarget::Format;
    EXPECT_THAT(Export({Mailbox, home / "box"}), ElementsAre(HasSubstr("on the server")));
    const auto python = platform::RunProcess(
        "/usr/bin/env",
        {"python3", "-c", "import mailbox, sys; print([m.get_payload() for m in mailbox.mbox(sys.argv[1])])",
         home / "box"},
        {});
    ASSERT_TRUE(python);
    if (python->exitCode != 127) {
        EXPECT_EQ(python->output, "['>From here\\non\\n', 'second\\n']\n");
    }
    const std::string once = ReadFile(home / "box");
    Export({Mailbox, home / "box", true});
    EXPECT_EQ(ReadFile(home / "box"), once + "\r\n" + once);

    std::ofstream(home / "7.eml") << "old";
    Export({NumberedFiles, home.Path(), false, ".eml"});
    EXPECT_EQ(ReadFile(home / "00000009.eml"), "Subject: two\r\n\r\nsecond\r\n");
}

TEST_F(MessageList, HtmlExportKeepsPicturesInItsOwnFolder) {
    std::string text =
        "Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n"
        "<img src=\"cid:1\"><img src=\"cid:2\">\r\n";
    for (const std::string id : {"1", "2"})
        text += "--b\r\nContent-Type: image/png; name=\"../../p.png\"\r\nContent-ID: <" + id + ">\r\n\r\n" +
                id + "\r\n";
    Add({NewMessage::FromBytes(text + "--b--\r\n")});
    Export({ExportTarget::Format::Html, home / "page.html"});
    EXPECT_THAT(ReadFile(home / "page.html"),
                HasSubstr(R"(src="page.files/p.png"><img src="page.files/p%281%29.png")"));
    EXPECT_EQ(ReadFile(home / "page.files/p(1).png"), "2");
}

}
}
