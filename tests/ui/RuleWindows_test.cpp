#include <gtest/gtest.h>

#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QClipboard>
#include <QCloseEvent>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTimer>
#include <QWheelEvent>
#include <QWindow>

#include "addrbook/ui/contacts/AddrWindow.h"
#include "filters/run/RuleRunner.h"
#include "filters/ui/actions/ActionSetup.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "filters/ui/editor/ActionEditor.h"
#include "filters/ui/editor/RuleCreator.h"
#include "support/CheckCommands.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ButtonEdit.h"

namespace mailer::filters {
namespace {

constexpr const char* kWords = "Привет 日本語 🙂 a`b/c\\d";

class RuleWindows : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        account = *Store().AddAccount("Home");
        ASSERT_TRUE(Offices().SetFilterList(*account, RuleSetKind::Incoming, {}));
    }

    Services& GetServices() { return program.Run().GetServices(); }
    MailStore& Store() { return program.Run().Store(); }
    SortingOffices& Offices() { return *GetServices().interfaces.Find<SortingOffices>(); }
    TMsgFilterList Rules() { return Offices().GetFilterList(*account, RuleSetKind::Incoming); }
    static void Answer(const char* button) {
        WhenOpen([button](QWidget& question) { WindowHand(question).Click(button); });
    }

    const TestFolder home;
    Program program{home};
    Ref<TUser> account;
};

// The program also prepares its exit when the session ends, but the logout may be cancelled.
TEST_F(RuleWindows, RulesStillRunAfterACancelledLogout) {
    const Ref<FolderHandle> inbox = Store().Folders(*account).Inbox()->Handle();
    ArrivedMessage message{inbox,
                           *inbox->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: a\r\n\r\n."))};
    EXPECT_TRUE(GetServices().features.PrepareExit(false));
    GetServices().interfaces.Find<RuleRunner>()->FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, {});
    EXPECT_FALSE(message.postponed);
}

TEST_F(RuleWindows, ClosingAnAddressBookNamesTheRulesThatAskIt) {
    using namespace addrbook;
    auto& context = *GetServices().interfaces.Find<BookContext>();
    const BookPtr club = *context.books.CreateBook({.name = "Club"});
    auto rule = std::make_shared<TMessageFilter>();
    rule->name = "family";
    rule->SetFilterText("0`28`0`0`Club");
    rule->isActive = true;
    TMsgFilterList list;
    list.Add(rule);
    ASSERT_TRUE(Offices().SetFilterList(*account, RuleSetKind::Incoming, list));

    const TAddrWindow window(context);
    for (TXTreeView* tree : window.findChildren<TXTreeView*>())
        if (auto* books = dynamic_cast<BookTree*>(tree)) books->Select({club});
    QString question;
    WhenOpen([&](QWidget& box) {
        question = dynamic_cast<QMessageBox&>(box).text();
        box.close();
    });
    window.Commands().FindProperty("BookClose"_id)->Fire();
    EXPECT_TRUE(question.contains("\"family\"")) << question.toStdString();
    EXPECT_TRUE(context.books.FindBook("Club"));
}

TEST_F(RuleWindows, EveryConditionKindSurvivesTheEditorAndTheClipboard) {
    TMsgComplexFilter all, nested;
    for (const ConditionKind& kind : ConditionKinds()) {
        std::vector<std::string> fields;
        for (const ConditionField& field : kind.fields)
            fields.push_back(field.form <= FieldForm::Name  ? kWords
                             : field.form == FieldForm::Day ? "20240229"
                                                            : "1");
        (kind.type < ConditionType::Age ? all : nested)
            .AddFilter(Connective::AndNot, TBasicMsgFilter(kind.type, fields));
    }
    all.AddFilter(Connective::Or, nested);
    all.Add({Connective::And, TMsgComplexFilter::UnreadLine{"1`99`from the future"}});
    TConditionFrame frame(GetServices(), ConditionEditor::Rules);
    frame.SetConditionText(all.GetText());
    // A change and its reversal make each line write what its controls show.
    for (QPlainTextEdit* memo : frame.findChildren<QPlainTextEdit*>()) {
        QTest::keyClick(memo, Qt::Key_X);
        QTest::keyClick(memo, Qt::Key_Backspace);
    }
    for (QComboBox* box : frame.findChildren<QComboBox*>())
        for (const auto keys : {Qt::NoModifier, Qt::ShiftModifier})
            if (!box->isEditable() && box->objectName() != "cbKind")
                QTest::keyClick(box, Qt::Key_Space, keys);
    // The mouse wheel only scrolls.
    for (QAbstractSpinBox* field : frame.findChildren<QAbstractSpinBox*>()) {
        QWheelEvent turn({4, 4}, field->mapToGlobal(QPoint(4, 4)), {}, {0, 120}, {}, {}, Qt::NoScrollPhase,
                         false);
        QApplication::sendEvent(field, &turn);
    }
    EXPECT_TRUE(frame.IsModified());
    TMessageFilter rule;
    rule.SetFilterText(frame.GetConditionText());
    const auto& context = Offices().TextContext();
    EXPECT_EQ(ReadClipboardRules(WriteRuleClipboardText(rule, context), context)
                  .at(0)
                  .rule->GetCondition()
                  .GetText(),
              all.GetText());
}

TEST_F(RuleWindows, AChoiceInAConditionShowsTheMenuForConditions) {
    TConditionFrame frame(GetServices(), ConditionEditor::Rules);
    frame.show();
    auto& choice = *frame.findChild<QComboBox*>("cbKind");
    QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, choice.mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(&choice, &event);
    const auto* menu = frame.findChild<QMenu*>();
    EXPECT_TRUE(menu && menu->isVisible());
}

TEST_F(RuleWindows, BlankLinesAreNotSavedUnlessTheyWereStored) {
    TConditionFrame frame(GetServices(), ConditionEditor::Rules);
    frame.AddBlock();
    EXPECT_EQ(frame.GetConditionText(), "{\r\n}");

    frame.SetConditionText("{\r\n `0`0`\r\n1`2`0`x\r\n0`4`0`y\r\n}");
    frame.findChildren<QPlainTextEdit*>().at(1)->clear();
    EXPECT_EQ(frame.GetConditionText(), "{\r\n `0`0`\r\n1`4`0`y\r\n}");
}

TEST_F(RuleWindows, EveryActionSurvivesItsDialogAndTheClipboard) {
    using enum ActionType;
    const std::string folder = std::string("\\\\Home\\Привет 🙂");
    const TFilterAction actions[] = {
        {Move, StoreSettings{folder, 16}},
        {Copy, StoreSettings{folder, 17}},
        {CreateFormatted, StoreSettings{folder, 4 | 8 | 64, kWords}},
        {AddToBook, BookSettings{1 | 8, kWords}},
        {DeleteFromBook, BookSettings{2 | 16, kWords, false, true}},
        {Print, PrintSettings{kWords}},
        {SetMemo, MemoSettings{kWords}},
        {Reply, MailSettings{"", kWords}},
        {CreateMessage, MailSettings{"a@b.c", kWords}},
        {Forward, MailSettings{"a@b.c", kWords, 5}},
        {Redirect, MailSettings{"a@b.c", "", 7}},
        {Export, ExportSettings{kWords, kWords, 32 | 4}},
        {RunExternal, ProgramSettings{kWords, 2 | 4 | 16, folder}},
        {ExtractFiles, ExtractSettings{kWords, ExtractSettings::IfExists::Ignore, "/x",
                                       ExtractSettings::IfMissing::UseAlternative}},
        {PlaySound, SoundSettings{"", 1 | 2 | 32, {7, 30, 24, 0}}},
        {SetPriority, PrioritySettings{Priority::High}},
        {SetUserParam, ParamSettings{"n", kWords}},
        {Decrypt, DecryptSettings{2 | 8 | 32, DecryptSettings::StoreMode::OtherFolder, folder, "Inbox"}},
        {ExportSignature, SignatureSettings{kWords, SignatureSettings::Format::Xml}}};
    const auto& context = Offices().TextContext();
    for (const TFilterAction& original : actions) {
        TFilterAction action =
            ReadClipboardActions(WriteActionClipboardText(original, context), context).at(0);
        Answer("bOK");
        EXPECT_TRUE(EditAction(GetServices(), nullptr, *account, action));
        EXPECT_EQ(GetActionText(action, {}, context), GetActionText(original, {}, context));
    }
}

TEST_F(RuleWindows, DestinationPathsAreChecked) {
    for (const char* path : {"Lists", "\\\\Home\\New", "\\\\\\Common", "\\\\Home\\%ODATE."})
        EXPECT_TRUE(CheckFolderPath(Store(), path)) << path;
    for (const char* path :
         {" ", "\\New", "\\\\Home", "\\\\Home\\ ", "\\\\Nobody\\New", "New.", "A\\com1.txt"})
        EXPECT_FALSE(CheckFolderPath(Store(), path)) << path;
}

TEST_F(RuleWindows, TheEditorUndoesAndAsksBeforeARuleDeletesEverything) {
    const QPointer editor = new TActionEditor(GetServices());
    EXPECT_EQ(CheckCommands(program.Run().Definitions(), "SortingOffice_V3"_id,
                            editor->Commands().HandledCommands()),
              std::vector<std::string>());
    editor->SelectAccount(*account);
    editor->show();
    const auto run = [&](NameId command, NameId value = 0) {
        editor->Commands().FindProperty(command)->Fire(value);
    };
    const auto& actions = *editor->findChild<QListWidget*>("lActions");
    run("CreateFilter"_id);
    WindowHand(*editor).Type("eName", "All");
    run("AddFilterAction"_id, "FilterWipeAction"_id);
    run("EditUndo"_id);
    EXPECT_EQ(actions.count(), 0);
    run("EditRedo"_id);
    EXPECT_EQ(actions.count(), 1);
    EXPECT_TRUE(Rules().GetEntries().at(0).rule->actions.empty());

    WhenOpen([&](QWidget& question) {
        QCloseEvent byFrame;
        QApplication::sendEvent(editor->windowHandle(), &byFrame);
        QTest::keyClick(&question, Qt::Key_Escape);
    });
    WindowHand(*editor).Click("btnOK");
    EXPECT_TRUE(editor->isVisible());
    Answer("b2");
    run("CreateSubFilter"_id);
    const RuleRef saved = Rules().GetEntries().at(0).rule;
    EXPECT_EQ(saved->name, "All");
    EXPECT_EQ(saved->actions.size(), 1u);
    EXPECT_FALSE(saved->isActive);

    editor->FocusRuleByUID(saved->uid);
    editor->findChild<QWidget*>("xtFilters")->setFocus();
    for (const auto& [button, left] : {std::pair("b2", 2u), {"b1", 0u}}) {
        Answer(button);
        run("EditDelete"_id);
        EXPECT_EQ(Rules().GetCount(), left);
    }
    run("EditUndo"_id);
    EXPECT_EQ(Rules().GetCount(), 2u);

    WindowHand(*editor).Type("eName", "Discarded");
    run("FileClose"_id);
    EXPECT_EQ(Rules().GetEntries().at(0).rule->name, "All");
    delete editor;
}

TEST_F(RuleWindows, TheAnswerDecidesAboutARuleThoughTheSessionWasAboutToEnd) {
    for (const auto& [button, isActive] : {std::pair("b1", true), {"b2", false}}) {
        const auto editor = std::make_unique<TActionEditor>(GetServices());
        editor->SelectAccount(*account);
        editor->show();
        editor->Commands().FindProperty("CreateFilter"_id)->Fire();
        editor->Commands().FindProperty("AddFilterAction"_id)->Fire("FilterWipeAction"_id);
        WhenOpen([&](QWidget& question) {
            EXPECT_TRUE(editor->CommitRule(false)); // The user may still cancel the logout.
            WindowHand(question).Click(button);
        });
        EXPECT_TRUE(editor->CommitRule());
        const RuleRef saved = Rules().GetEntries().at(Rules().GetCount() - 1).rule;
        EXPECT_EQ(saved->actions.size(), 1u);
        EXPECT_EQ(saved->isActive, isActive);
    }
}

// The tree reports the other rule a moment after the click.
TEST_F(RuleWindows, TheEditorTurnsToAnotherRuleOnceADialogHasClosed) {
    TMsgFilterList list;
    for (const char* name : {"One", "Two"}) {
        auto rule = std::make_shared<TMessageFilter>();
        rule->name = name;
        rule->SetFilterText("0`28`0`0`Club");
        list.Add(rule);
    }
    ASSERT_TRUE(Offices().SetFilterList(*account, RuleSetKind::Incoming, list));
    const auto editor = std::make_unique<TActionEditor>(GetServices());
    editor->SelectAccount(*account);
    editor->show();
    editor->FocusRuleByUID(Rules().GetEntries().at(0).rule->uid);
    auto* tree = editor->findChild<TXTreeView*>("xtFilters");
    const auto& name = *editor->findChild<QLineEdit*>("eName");
    ASSERT_TRUE(Soon([&] { return name.text() == "One"; }));

    const QPointer book = editor->findChild<TXButtonEdit*>();
    ASSERT_TRUE(book);
    WhenOpen([&](QWidget& dialog) {
        bool isReported = false;
        QObject::connect(tree, &TXTreeView::FocusedItemChanged, &dialog, [&] { isReported = true; });
        QTest::keyClick(tree, Qt::Key_Down);
        EXPECT_TRUE(Soon([&] { return isReported; }));
        EXPECT_TRUE(book);
        dialog.close();
    });
    emit book->ButtonClicked();
    EXPECT_TRUE(Soon([&] { return name.text() == "Two"; }));
}

TEST_F(RuleWindows, TheEditorMayCloseWhileAMenuIsOpen) {
    const QPointer editor = new TActionEditor(GetServices());
    editor->show();
    auto* conditions = editor->findChild<QWidget*>("sbIF");
    ASSERT_TRUE(conditions);
    QTimer::singleShot(0, editor, [&] {
        EXPECT_TRUE(QApplication::activePopupWidget());
        editor->close();
    });
    QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
    QApplication::sendEvent(conditions, &event);
    EXPECT_TRUE(Soon([&] { return !editor; }));
}

TEST_F(RuleWindows, PastingAsksAboutARuleThatDeletesEverythingAndCanBeUndone) {
    TMessageFilter rule;
    rule.isActive = true;
    rule.actions.emplace_back(ActionType::Delete);
    QGuiApplication::clipboard()->setText(
        QString::fromStdString(WriteRuleClipboardText(rule, Offices().TextContext())));
    const auto editor = std::make_unique<TActionEditor>(GetServices());
    editor->SelectAccount(*account);
    editor->show();

    Answer("b2");
    editor->Commands().FindProperty("EditPaste"_id)->Fire();
    ASSERT_EQ(Rules().GetCount(), 1u);
    EXPECT_FALSE(Rules().GetEntries().at(0).rule->isActive);
    editor->Commands().FindProperty("EditUndo"_id)->Fire();
    EXPECT_EQ(Rules().GetCount(), 0u);
}

TEST_F(RuleWindows, AFilterFromACommonFolderIsForTheAccountThatWouldReply) {
    const Ref<TUser> work = *Store().AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.org");
    TMailFolder& common = **Store().MakeFolder("Common", Store().Root());
    const auto added = common.Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("From: bob@example.org\r\nTo: ann@work.org\r\nSubject: x\r\n\r\n"));
    std::string shown;
    WhenOpen([&](QWidget& dialog) {
        shown = dialog.findChild<QLabel*>("lAccount")->text().toStdString();
        WindowHand(dialog).Click("bOK");
    });
    const auto created = CreateRuleFromMessage(GetServices(), nullptr, {common.Number(), *added});
    ASSERT_TRUE(created);
    EXPECT_EQ(created->owner, work);
    EXPECT_NE(shown.find("Work"), shown.npos);
    const RuleRef rule = Offices().FindRuleByUid(*work, created->uid);
    ASSERT_TRUE(rule);
    EXPECT_EQ(rule->actions.at(0).As<StoreSettings>().folder, "\\\\Work\\bob@example.org");
}

TEST_F(RuleWindows, TheSendersNameCannotChooseTheFolder) {
    TMailFolder& inbox = *Store().Folders(*account).Inbox();
    for (const auto& [name, folder] :
         {std::pair("\\\\\\\\Home\\\\%Trash", "__Home__Trash"), {"Outbox", "Outbox_"}}) {
        const auto added = inbox.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(
            "From: \"" + std::string(name) + "\" <eve@example.org>\r\nSubject: Re: x\r\n\r\n"));
        WhenOpen([](QWidget& dialog) {
            for (const char* control : {"cbOver", "cbSubj"}) dialog.findChild<QCheckBox*>(control)->click();
            WindowHand(dialog).Click("bOK");
        });
        ASSERT_TRUE(CreateRuleFromMessage(GetServices(), nullptr, {inbox.Number(), *added}));
        const RuleRef rule = Rules().GetEntries().at(0).rule;
        EXPECT_EQ(rule->GetFilterText(), "{0\r\n0`0`0`eve@example.org\r\n0`2`0`x\r\n}");
        EXPECT_EQ(rule->actions.at(0).As<StoreSettings>().folder, std::string("\\\\Home\\") + folder);
    }
}

}
}
