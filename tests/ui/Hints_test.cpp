/*
 * Drives the message hints, the information page and the message ticker through the program's own
 * widgets, using synthetic hover, mouse and key events. A typical test stores mails, selects one,
 * rests the pointer on a cell and then reads or clicks the page that appears. Effects arrive
 * through the event loop, so they are polled with Soon, and handlers for dialogs are registered
 * before the step that opens the dialog. The hint tests share a fixture that sets the delays and
 * finds text on a page, while the ticker tests run on the plain mail fixture.
 */
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QHoverEvent>
#include <QPushButton>
#include <QTreeWidget>
#include <QWindow>

#include "core/StoredFiles.h"
#include "html/hints/HtmlHints.h"
#include "msglist/hints/HintCommands.h"
#include "msglist/ticker/MessageTicker.h"
#include "support/MailFixture.h"
#include "support/Modal.h"
#include "ui/shell/Preferences.h"
#include "ui/tree/XTreeView.h"
#include "viewer/remote/ManagerDialog.h"

namespace mailer::msglist {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class Hints : public MailFixture {
protected:
    // The base set-up has to come first because services_ is used right after it. Short waits keep
    // the polling in RestAt quick, and OpenWaitTime 0 lets a link that opens a page react as soon
    // as the pointer rests on it.
    void SetUp() override {
        MailFixture::SetUp();
        services_->settings.Set<"Hints/Display Type">(1);
        services_->settings.Set<"Hints/WaitBeforeShow">(1);
        services_->settings.Set<"Hints/TimeBeforeHide">(500);
        services_->settings.Set<"Hints/OpenPart">(0);
        services_->settings.Set<"Hints/OpenWaitTime">(0);
    }

    // Null while no hint is shown. HintText turns that into an empty string, so it can be polled
    // while one page replaces another.
    html::TFrmHtmlHint* Hint() const { return Get<html::HtmlHints>().Window(); }
    std::string HintText() const { return Hint() ? Hint()->View().GetText() : ""; }

    // Rests the pointer on a cell of the focused message until its hint is shown.
    [[nodiscard]] ::testing::AssertionResult RestOn(int column) {
        // RestAt is satisfied by whichever hint exists, so one left from an earlier step must go
        // first or the wait would end on the old page.
        Get<html::HtmlHints>().HideHint();
        TXTreeView& tree = List().Tree();
        // Columns may stand in another order than their keys, so the key is looked up position by
        // position. The loop has no upper limit: the column asked for must be in the list.
        int position = 0;
        while (tree.Columns().GetColumnKey(position) != column) ++position;
        return RestAt(*tree.viewport(), tree.GetCellRect(tree.GetFocused(), position).center());
    }
    [[nodiscard]] ::testing::AssertionResult RestAt(QWidget& control, QPoint target) {
        // Waits until the control's window is active before hovering; if that fails, its message
        // is handed back instead of a missing hint.
        control.activateWindow();
        if (auto active = Soon([&] { return control.isActiveWindow(); }); !active) return active;
        // Two hovers make the pointer arrive from elsewhere: first near the lower left edge, for
        // example (5, 198) in a control 200 high, then on the target. The events go straight to
        // the control, so the real cursor is not involved.
        for (const QPoint point : {QPoint(5, control.height() - 2), target}) {
            QHoverEvent hover(QEvent::HoverMove, point, control.mapToGlobal(point), point);
            QApplication::sendEvent(&control, &hover);
        }
        return Soon([&] { return Hint() != nullptr; });
    }
    // A hint must be showing, since Hint() is dereferenced unchecked; call this after RestOn or
    // RestAt has succeeded.
    void ClickLink(const char* text) const {
        QTest::mouseClick(Hint()->View().viewport(), Qt::LeftButton, {}, PointOf(Hint()->View(), text));
    }
    // Finds the text by searching the page and returns a point on its first occurrence, in the
    // coordinates the callers use for mouse events. The position is read back from the selection,
    // so selecting must be allowed and the layout complete beforehand. Text that is not found
    // fails the test but does not stop it.
    static QPoint PointOf(html::TViewerCss& view, const char* text) {
        view.SetNoSelect(false);
        view.CompleteLayout();
        EXPECT_TRUE(view.FindText(text, false, false, false) &&
                    view.GotoFound(html::TCssViewer::FoundStep::First))
            << text;
        // One position past the start lies within the text instead of on its border with whatever
        // precedes it.
        return view.CharPosToRect(view.GetSelRange().start + 1).center();
    }
    void WritePage(const char* name, const std::string& text) const {
        const std::filesystem::path folder = services_->dataFolder / "hints/ENG";
        std::filesystem::create_directories(folder);
        // A failed assertion here leaves just this helper; the test calling it is marked as failed
        // but runs on.
        ASSERT_TRUE(PlainFiles().Replace(folder / name, text));
    }
    bool IsParked(MessageId message) const {
        return List().ReadMessage(message)->record.Is(MessageFlag::Parked);
    }
};

TEST_F(Hints, MarkupAndCommandsFromAMessageAreOnlyText) {
    // The subject combines a link holding a command with a %name, and the file name below combines
    // semicolons, a tag and a quote. Each must come out letter for letter.
    const std::string subject = "<a href=\"folder;\\\\Bob\\Inbox;purgecompact\">x</a> %AccountDir";
    const std::string name = "a;park;<b>'.txt";
    const MessageId message =
        Store("From: ann@example.org\r\nMessage-ID: <1;park;@x>\r\nSubject: " + subject +
              "\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\n<img src=x>body\r\n--b\r\n"
              "Content-Disposition: attachment; filename=\"" +
              name + "\"\r\n\r\nfile\r\n--b--\r\n");
    ASSERT_TRUE(Select(message));
    ASSERT_TRUE(RestOn(ColumnKind::Subject));
    EXPECT_THAT(HintText(), AllOf(HasSubstr(subject), HasSubstr("<img src=x>body"), HasSubstr(name)));
    // The closing tag is visible as text and there is no link under it, so the subject's markup
    // was not interpreted.
    EXPECT_FALSE(Hint()->View().HotSpotAt(PointOf(Hint()->View(), "x</a>")));

    ASSERT_TRUE(RestOn(ColumnKind::Attachments));
    const auto link =
        html::ParseHintLink(Hint()->View().HotSpotAt(PointOf(Hint()->View(), name.c_str()))->href);
    ASSERT_TRUE(link);
    EXPECT_EQ(link->action, "openattach");
    // The name contains the separator itself, yet arrives whole: "a;park;<b>'.txt" is one field,
    // and its "park" does not become an action.
    EXPECT_EQ(link->extra1, name);
    EXPECT_EQ(FindLinkedMessage(services_->store, link->argument)->record.number, message.number);

    // Even a page that makes a link of a value cannot be given a command that way.
    WritePage("MsgHint.html", "<a href=\"%Subject\">open</a><img src=\"http://x.test/%Subject\">");
    // Here the subject is the entire href of the page just written, so the link exists but must
    // not parse as a command.
    ASSERT_TRUE(Select(Store("Subject: folder;\\\\Bob\\Inbox;purgecompact\r\n\r\nx")));
    ASSERT_TRUE(RestOn(ColumnKind::Subject));
    EXPECT_FALSE(html::ParseHintLink(Hint()->View().HotSpotAt(PointOf(Hint()->View(), "open"))->href));
    EXPECT_TRUE(Get<viewer::RemotePictures>().Downloads().Blocked().empty()); // Nothing was requested.
}

TEST_F(Hints, ARestingPointerOpensPagesAndOnlyAClickRunsCommands) {
    const MessageId message = Store("Subject: Plans\r\n\r\nthe body");
    ASSERT_TRUE(Select(message));
    ASSERT_TRUE(RestOn(ColumnKind::Status));
    // Moves the mouse over a link with no button pressed, then runs the event loop five times so
    // that an action set off by resting would have a chance to happen.
    const auto restOnLink = [&](const char* text) {
        const QPoint point = PointOf(Hint()->View(), text);
        QMouseEvent move(QEvent::MouseMove, point, point, Qt::NoButton, Qt::NoButton, {});
        QApplication::sendEvent(Hint()->View().viewport(), &move);
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    };
    restOnLink("Park");
    ASSERT_TRUE(Hint());
    restOnLink("Text...");
    ASSERT_TRUE(Soon([&] { return HintText().find("the body") != std::string::npos; }));
    // Checked after the wait for the text page, which gave a wrongly started Park command still
    // more time to show up.
    EXPECT_FALSE(IsParked(message));

    // The key goes to the main window, not to the hint, and must close the hint all the same.
    QTest::keyClick(program_.Window().windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(Hint());
    ASSERT_TRUE(RestOn(ColumnKind::Status));
    ClickLink("Park");
    EXPECT_TRUE(Soon([&] { return IsParked(message); }));
    EXPECT_FALSE(Hint());
}

TEST_F(Hints, TheSetupButtonOpensThePreferences) {
    ASSERT_TRUE(Select(Store("Subject: a\r\n\r\nx")));
    ASSERT_TRUE(RestOn(ColumnKind::Subject));
    // The handlers nest as the windows do: the outer one runs once the preferences are open and
    // registers the inner one just before clicking the button that opens the selector. The
    // selector is confirmed first, then the preferences.
    WhenOpen([](QWidget& preferences) {
        WhenOpen("Fm_HintSelector", [](QWidget& dialog) {
            WindowHand(dialog).Type("eHtmlHintMaxWidth", "640");
            WindowHand(dialog).Click("bOK");
        });
        WindowHand(preferences).Click("bt_HintSelectHint");
        WindowHand(preferences).Click("bOK");
    });
    WindowHand(*Hint()).Click("bprefs");
    EXPECT_TRUE(Soon([&] { return services_->settings.Get<"Hints/MaxWidth">() == 640; }));
}

TEST_F(Hints, ASendersPageFiltersTheList) {
    Store("From: carl@example.org\r\n\r\nx");
    ASSERT_TRUE(Select(Store("From: Ann <ann@example.org>\r\n\r\nx")));
    // The order matters: two messages are accepted at the start, so a count of 2 proves something
    // only after the filter has brought it down to 1. The pointer rests anew for each link.
    for (const auto& [link, count] : {std::pair("Only this sender", 1u), {"All senders", 2u}}) {
        ASSERT_TRUE(RestOn(ColumnKind::From));
        ClickLink(link);
        EXPECT_TRUE(Soon([&] { return List().Model().GetAcceptedCount() == count; }));
    }
}

TEST_F(Hints, ARulesPageInThePictureManagerActsOnItsOwnRule) {
    auto& pictures = Get<viewer::RemotePictures>();
    // A reference to the live rules, so a change made through the hint is visible here without
    // fetching them again.
    std::vector<viewer::TImgDlRule>& rules = pictures.Downloads().Rules().rules;
    rules = {{.pattern = "https://one/"}, {.pattern = "<b>two"}};
    viewer::Tfm_DwnldUrlMngr manager(pictures, &program_.Window());
    manager.show();
    auto& list = *manager.findChild<QTreeWidget*>("xtvRules");
    // Item 1 is the second rule. Acting on it and leaving rule 0 enabled shows that the page is
    // tied to the row under the pointer.
    ASSERT_TRUE(RestAt(*list.viewport(), list.visualItemRect(list.topLevelItem(1)).center()));
    EXPECT_THAT(HintText(), HasSubstr("<b>two"));
    ClickLink("Disable");
    EXPECT_TRUE(Soon([&] { return !rules[1].enabled; }));
    EXPECT_TRUE(rules[0].enabled);
}

TEST_F(Hints, TheInformationPageFollowsTheCountsAndItsLinksWork) {
    services_->selection.SelectFolder(&services_->store.Folders(*account_).Root());
    auto& page = program_.Find<html::TViewerCss>("InfoViewer");
    Store("Subject: a\r\n\r\nx");
    // The account's counts come before those of its folders.
    EXPECT_TRUE(Soon([&] {
        const std::string text = page.GetText();
        return text.find("1 in all, 1 unread") != std::string::npos &&
               text.find("Inbox") != std::string::npos;
    })) << page.GetText();
    // A remaining percent sign would mean that a %name on the page was not replaced.
    EXPECT_THAT(page.GetText(), AllOf(Not(HasSubstr("Memo")), Not(HasSubstr("%"))));
    program_.Window().hide(); // as in the tray
    Store("Subject: b\r\n\r\nx");
    EXPECT_TRUE(Soon([&] { return page.GetText().find("2 in all, 2 unread") != std::string::npos; }));
    program_.Window().show();
    bool hasOpened = false;
    // Becomes true only if a dialog opened and also agreed to close.
    WhenOpen([&](QWidget& dialog) { hasOpened = dialog.close(); });
    QTest::mouseClick(page.viewport(), Qt::LeftButton, {}, PointOf(page, "Servers"));
    EXPECT_TRUE(Soon([&] { return hasOpened; }));
}

using Ticker = MailFixture;

// The message is stored before the ticker is switched on, and is listed without setting it in
// motion.
TEST_F(Ticker, RestsOnOldMailUntilThePointerEnters) {
    const MessageId old = Store("Subject: a\r\n\r\nx");
    services_->window.Commands().SetInt("TickerMode"_id, static_cast<int>(TickerMode::Always));
    TMessageTicker* ticker = nullptr;
    // The pointer is assigned inside the condition, so it is null until the window exists; the
    // count is read only after that.
    ASSERT_TRUE(Soon(
        [&] { return (ticker = FindWindow<TMessageTicker>("MessageTicker")) && ticker->ShownCount() == 1; }));
    EXPECT_FALSE(ticker->IsScrolling());
    services_->settings.Set<"Ticker/PerformAction">(1);
    ticker->ActivateAt(5);
    EXPECT_TRUE(Soon([&] { return services_->selection.FocusedMessage() == old; }));
    QEnterEvent enter({5, 5}, {5, 5}, {5, 5});
    QCoreApplication::sendEvent(ticker, &enter);
    EXPECT_TRUE(ticker->IsScrolling());
}

TEST_F(Ticker, IsShownFromApplyUntilThePreferencesAreClosed) {
    const auto isShown = [] { return FindWindow("MessageTicker") != nullptr; };
    WhenOpen([&](QWidget& dialog) {
        QCoreApplication::processEvents();
        // Hidden comes between two equal modes, so the last round proves that Apply can bring the
        // ticker back.
        for (const int mode : {0, 2, 0}) { // automatically, hidden, automatically
            dialog.findChild<QComboBox*>("cbFlowtape")->setCurrentIndex(mode);
            dialog.findChild<QPushButton*>("bMTApply")->click();
            EXPECT_TRUE(Soon([&] { return isShown() == (mode == 0); })) << mode;
        }
        dialog.close();
    });
    services_->interfaces.Find<Preferences>()->ExecuteGlobalPrefs(PreferencePage::Ticker, nullptr);
    // Needs no waiting: the call above returns after the handler has closed the dialog.
    EXPECT_FALSE(isShown());
}

TEST_F(Ticker, LeavesTheToolBarsWhileTheyMayBeCoveredOrHidden) {
    program_.Window().setGeometry(program_.Window().screen()->availableGeometry());
    services_->window.Commands().SetInt("TickerMode"_id, static_cast<int>(TickerMode::Always));
    // Also false while there is no ticker, which is why the first wait below asks for the window
    // as well.
    const auto isInCorner = [] {
        const QWidget* ticker = FindWindow("MessageTicker");
        return ticker &&
               ticker->geometry().bottomRight() == ticker->screen()->availableGeometry().bottomRight();
    };
    ASSERT_TRUE(Soon([&] { return FindWindow("MessageTicker") && !isInCorner(); }));
    WhenOpen([&](QWidget& dialog) {
        QCoreApplication::processEvents();
        dialog.findChild<QPushButton*>("bMTApply")->click();
        EXPECT_TRUE(Soon(isInCorner));
        // The height is taken before the thin style is applied. With a new height the ticker must
        // move its top edge to keep its lower right corner in place.
        const int height = FindWindow("MessageTicker")->height();
        dialog.findChild<QCheckBox*>("cbMTThin")->click();
        dialog.findChild<QPushButton*>("bMTApply")->click();
        EXPECT_TRUE(Soon([&] { return FindWindow("MessageTicker")->height() != height && isInCorner(); }));
        dialog.close();
    });
    services_->interfaces.Find<Preferences>()->ExecuteGlobalPrefs(PreferencePage::Ticker, nullptr);
    EXPECT_TRUE(Soon([&] { return !isInCorner(); }));
    // Being put in the corner must not be stored as a position chosen by the user.
    EXPECT_EQ(services_->settings.Get<"Ticker/Left">(), setting_tables::kUnset);
    program_.Window().showMinimized();
    EXPECT_TRUE(Soon(isInCorner));
    program_.Window().showNormal();
    EXPECT_TRUE(Soon([&] { return !isInCorner(); }));
    program_.Window().hide();
    EXPECT_TRUE(Soon(isInCorner));
}

TEST_F(Ticker, ShowsAndScrollsOnlyWhileMessagesPassItsFilter) {
    Settings& settings = services_->settings;
    const auto setMode = [&](TickerMode mode) {
        services_->window.Commands().SetInt("TickerMode"_id, static_cast<int>(mode));
    };
    setMode(TickerMode::Always);
    TMessageTicker* ticker = nullptr;
    ASSERT_TRUE(Soon([&] { return ticker = FindWindow<TMessageTicker>("MessageTicker"); }));
    EXPECT_FALSE(ticker->IsScrolling());
    setMode(TickerMode::Automatic);
    // The ticker is hidden but not destroyed, so the same pointer serves for the rest of the test.
    ASSERT_TRUE(Soon([&] { return !ticker->isVisible(); }));

    const MessageId normal = Store("Subject: a\r\n\r\nx"),
                    urgent = Store("Subject: b\r\nX-Priority: 1\r\n\r\nx");
    ASSERT_TRUE(Soon([&] { return ticker->ShownCount() == 2 && ticker->IsScrolling(); }));
    settings.Set<"Ticker/PerformAction">(1);
    // The same offset is used again below: with both messages listed it hits the first one stored,
    // and once the filter leaves one, it hits the urgent one.
    ticker->ActivateAt(5);
    EXPECT_TRUE(Soon([&] { return services_->selection.FocusedMessage() == normal; }));

    settings.Set<"Ticker/TickerOptions">(TickerOption::HighPriority);
    ASSERT_TRUE(Soon([&] { return ticker->ShownCount() == 1; }));
    settings.Set<"Ticker/Min Age Limit">(1);
    settings.Set<"Ticker/Min Age Measure">(4);
    // Switched on last, when limit and measure are already set. Both messages were stored moments
    // ago, so neither is old enough and the ticker empties.
    settings.Set<"Ticker/Check Min Age">(true);
    EXPECT_TRUE(Soon([&] { return !ticker->isVisible() && !ticker->IsScrolling(); }));
    settings.Set<"Ticker/Check Min Age">(false);
    ASSERT_TRUE(Soon([&] { return ticker->isVisible(); }));
    ticker->ActivateAt(5);
    EXPECT_TRUE(Soon([&] { return services_->selection.FocusedMessage() == urgent; }));

    // The urgent message still passes the filter, so it is the folder's own setting that hides the
    // ticker here.
    inbox_->Set(FolderProperty::ShowInTicker, false);
    ASSERT_TRUE(inbox_->Save());
    EXPECT_TRUE(Soon([&] { return !ticker->isVisible(); }));
}

}
}
