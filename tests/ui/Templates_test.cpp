#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QClipboard>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

#include "editctl/view/PlainEd.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "templates/ui/MacroMenus.h"
#include "templates/ui/QuickTemplatesEditor.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/controls/WindowLayouts.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Services.h"
#include "ui/shell/TemplateWindows.h"

namespace mailer::templates {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct TemplateWindows : testing::Test {
    const TestFolder home;
    Program program{home};
    Services& services = program.Run().GetServices();
    const Ref<TUser> ann = *services.store.AddAccount("Ann");
    TQTStorage& storage = services.store.QuickTemplates(*ann);

    static TProperty& Command(QWidget& window, NameId id) {
        for (const auto* layouts : window.findChildren<WindowLayouts*>())
            for (TPropertyCollection* collection : layouts->Collections())
                if (TProperty* property = collection->FindProperty(id)) return *property;
        throw std::runtime_error("no such command");
    }
    static editctl::TPlainEdW& TextOf(QWidget& window) { return *window.findChild<editctl::TPlainEdW*>(); }
    static void Answer(const char* button) {
        WhenOpen([button](QWidget& box) {
            for (QAbstractButton* each : box.findChildren<QAbstractButton*>())
                if (each->text().remove(u'&') == QLatin1String(button)) return each->click();
            ADD_FAILURE() << "no button " << button;
            box.close();
        });
    }
    void Store(const std::string& handle, const std::string& text) {
        auto quick = std::make_unique<TQTemplate>();
        quick->Set(TQTemplate::kHandle, handle);
        quick->Set(TQTemplate::kText, text);
        ASSERT_TRUE(storage.Add(std::move(quick)));
    }
    std::vector<std::string> Stored() const {
        std::vector<std::string> lines;
        for (const TQTemplate* each : storage.Templates())
            lines.push_back(each->Get(TQTemplate::kHandle) + '=' + each->Get(TQTemplate::kText));
        return lines;
    }
};

TEST_F(TemplateWindows, TheFrameKeepsTheTextAndInsertsMacros) {
    TFr_Template frame(services, nullptr);
    frame.SetText("a\tb\n-- \nПривет 😀");
    EXPECT_EQ(frame.GetText(), "a\tb\n-- \nПривет 😀");
    frame.SetText("#H<html>x");
    EXPECT_EQ(frame.GetText(), "<html>x");

    frame.SetText("\r\n-- \r\n日本");
    Command(frame, "DefineMacros"_id).SetInt(264);
    Command(frame, "DefineMacros"_id).SetInt(264);
    EXPECT_EQ(frame.GetText(), "%SUBJECT=\"\"%SUBJECT=\"\"\r\n-- \r\n日本");
    frame.SetText("Hello");
    Command(frame, "TextMacros"_id).SetInt(179);
    EXPECT_EQ(frame.GetText(), "%CURSOR%-Hello");
    EXPECT_EQ(MakeFileMacros("%PUT", {"/a", "/5%\"b"}, "utf-8"),
              "%PUT(\"/a\",\"utf-8\")%-\r\n%PUT(\"/5%%\"\"b\",\"utf-8\")");
}

TEST_F(TemplateWindows, TheFrameSwitchesToHtml) {
    TFr_Template frame(services, nullptr);
    frame.SetText("%SUBJECT=\"a<b\" Hi");
    Command(frame, "TplMessageFormat"_id).SetInt(1);
    Command(frame, "SelectAll"_id).Fire();
    Command(frame, "Bold"_id).SetBool(true);
    const std::string html = frame.GetText();
    EXPECT_THAT(html, HasSubstr("<b>%SUBJECT=\"a&lt;b\" Hi</b>"));
    frame.SetText(html);
    EXPECT_TRUE(Command(frame, "Bold"_id).GetBool());

    Command(frame, "TplMessageFormat"_id).SetInt(1);
    Answer("No");
    Command(frame, "TplMessageFormat"_id).SetInt(0);
    EXPECT_EQ(Command(frame, "TplMessageFormat"_id).GetInt(), 1);
    EXPECT_FALSE(frame.IsModified());
    Answer("Yes");
    Command(frame, "TplMessageFormat"_id).SetInt(0);
    EXPECT_EQ(frame.GetText(), "%SUBJECT=\"a<b\" Hi");
}

// Alt+R also belongs to a caption beside the frame.
TEST_F(TemplateWindows, KeysAlignHtml) {
    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    auto* replies = new QCheckBox("&Reply messages");
    auto* frame = new TFr_Template(services, nullptr);
    layout->addWidget(replies);
    layout->addWidget(frame);
    window.show();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    frame->SetText("<html>x");
    frame->setFocus();
    const std::pair<Qt::Key, NameId> keys[] = {{Qt::Key_C, "aligncenter"_id},
                                               {Qt::Key_R, "alignright"_id},
                                               {Qt::Key_J, "alignjustify"_id},
                                               {Qt::Key_L, "alignleft"_id}};
    for (const auto& [key, alignment] : keys) {
        QTest::keyClick(QApplication::focusWidget(), key, Qt::AltModifier);
        EXPECT_EQ(Command(*frame, "HtmlAlign"_id).GetInt(), alignment) << char(key);
    }
    EXPECT_FALSE(replies->isChecked());
}

TEST_F(TemplateWindows, TheTextKeepsTheFocusInAnotherFormat) {
    TFr_Template frame(services, nullptr);
    frame.show();
    frame.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&frame));
    frame.setFocus();
    for (const int format : {1, 0}) {
        if (format == 0) Answer("Yes");
        Command(frame, "TplMessageFormat"_id).SetInt(format);
        EXPECT_TRUE(Soon([&] { return frame.hasFocus(); })) << format;
    }
    frame.SetText("<html>x"); // A button's key loads the standard text.
    EXPECT_TRUE(Soon([&] { return frame.hasFocus(); }));
}

// Another template is chosen right after the key that closes the dialog.
TEST_F(TemplateWindows, TheFrameMayLoadATextBeforeTheDialogOfACommandHasEnded) {
    TFr_Template frame(services, nullptr);
    frame.SetText("<html>x");
    WhenOpen("InsertTable", [&](QWidget& dialog) {
        WindowHand(dialog).Click("bOK");
        frame.SetText("other");
    });
    Command(frame, "InsertTable"_id).Fire();
    EXPECT_EQ(frame.GetText(), "other");
}

TEST_F(TemplateWindows, ThePreviewFollowsTheTextAndHasNoEffects) {
    QGuiApplication::clipboard()->setText("mine");
    TFr_Template frame(services, nullptr);
    frame.SetAccount(ann);
    frame.show();
    Command(frame, "TplPreview"_id).SetBool(true);
    auto& preview = *frame.findChild<QDialog*>("TemplatePreviewer");
    TextOf(frame).InsertText(
        u"%ACCOUNTNAME%SETCLIPBOARD(x)%NOSPLIT%CLEARSIGN%PRIORITY(H)%RRQ%RCR%ACCOUNT(Ann)%FORMNAME");
    EXPECT_TRUE(Soon([&] { return TextOf(preview).GetText() == "Ann%FORMNAME"; }));
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "mine");
    EXPECT_EQ(preview.findChild<QLabel*>("lbEffects")->text(),
              "Unknown here, perhaps misspelled: %FORMNAME\nNot carried out in the preview: %SETCLIPBOARD");

    preview.findChild<QPushButton*>("bCopy")->click();
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(),
              "%Account=\"Ann\"%Priority=\"High\"%RcptConfirm%ReadConfirm%-\r\n%NoSplit%NoPGPMime");
    frame.SetText("%ATTACHFILE=\"/no/such.pdf\"");
    const auto& files = *preview.findChild<QListWidget*>("lvFiles");
    ASSERT_EQ(files.count(), 1);
    EXPECT_EQ(files.item(0)->text(), "[NOT FOUND] /no/such.pdf");
    preview.findChild<QComboBox*>("cbMode")->setCurrentIndex(1);
    preview.findChild<QLineEdit*>("eTo")->setText("Bob Stone <bob@x.y>");
    frame.SetText("Dear %TOFNAME!");
    EXPECT_EQ(TextOf(preview).GetText(), "Dear Bob!");
    preview.close();
    EXPECT_FALSE(Command(frame, "TplPreview"_id).GetBool());
}

TEST_F(TemplateWindows, QuickTemplatesChangeOnlyWhenConfirmed) {
    Store("old", "text");
    for (const char* answer : {"No", "Yes"}) {
        TQTemplatesEditor editor(services, nullptr);
        editor.show();
        editor.NewTemplate(*ann, "one");
        editor.NewTemplate(*ann, "two");
        editor.NewTemplate(*ann, "three");
        Command(editor, "DelQT"_id).Fire();
        Answer("Cancel");
        editor.reject();
        EXPECT_TRUE(editor.isVisible());
        EXPECT_THAT(Stored(), ElementsAre("old=text"));
        Answer(answer);
        editor.reject();
        EXPECT_FALSE(editor.isVisible());
    }
    EXPECT_THAT(Stored(), ElementsAre("new=one", "new1=two", "old=text"));
    EXPECT_EQ(services.store.FindQuickTemplate(*ann, "NEW1"), "two");
}

TEST_F(TemplateWindows, TheButtonBesideAnEmptyListCreatesATemplate) {
    TQTemplatesEditor editor(services, nullptr);
    editor.show();
    WindowHand(editor).Click("bNew");
    EXPECT_TRUE(editor.HasChanges());
}

TEST_F(TemplateWindows, UndoKeepsTheInputAndATakenHandleIsRefused) {
    Store("old", "text");
    TQTemplatesEditor editor(services, nullptr);
    editor.show();
    editor.NewTemplate(*ann, "");
    TextOf(editor).InsertText(u"typed");
    Command(editor, "UndoQT"_id).Fire();
    EXPECT_EQ(TextOf(editor).GetText(), "");
    Command(editor, "UndoQT"_id).Fire();
    EXPECT_FALSE(editor.HasChanges());
    Command(editor, "RedoQT"_id).Fire();
    Command(editor, "RedoQT"_id).Fire();
    EXPECT_EQ(TextOf(editor).GetText(), "typed");

    WindowHand(editor).Type("eHandle", " OLD ");
    Answer("OK");
    editor.accept();
    EXPECT_TRUE(editor.isVisible());
    WindowHand(editor).Type("eHandle", "hi");
    Store("hi", "from another window");
    editor.accept();
    EXPECT_THAT(Stored(), ElementsAre("hi=from another window", "hi1=typed", "old=text"));
}

TEST_F(TemplateWindows, AccountPropertiesStoreAnEditedTemplate) {
    ann->Set(AccountProperty::FromAddress, "ann@x.y");
    ann->Set(AccountProperty::ReplyTemplate, "%QUOTES");
    WhenOpen([](QWidget& dialog) {
        auto* pages = dialog.findChild<QTreeWidget*>("lTabs");
        pages->setCurrentItem(pages->findItems("Reply", Qt::MatchRecursive).value(0));
        TextOf(dialog).InsertText(u"Hi ");
        static_cast<QDialog&>(dialog).accept();
    });
    services.interfaces.Find<AccountEditor>()->EditAccountProperties(*ann, AccountEditor::Page::Templates,
                                                                     nullptr);
    EXPECT_EQ(ann->Get(AccountProperty::ReplyTemplate), "Hi %QUOTES");
}

TEST_F(TemplateWindows, TheChooserStartsAtTheLongestMatch) {
    Store("bye", "");
    Store("thanks", "");
    WhenOpen([](QWidget& chooser) {
        auto* search = chooser.findChild<QLineEdit*>("eSearch");
        EXPECT_EQ(search->text(), "THA");
        QTest::keyClick(search, Qt::Key_Return);
    });
    EXPECT_EQ(services.interfaces.Find<QuickTemplateWindows>()->SelectQuickTemplate(nullptr, *ann, "THAx"),
              storage.Find("thanks"));
}

}
}
