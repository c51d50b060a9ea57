#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QDragEnterEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMimeData>
#include <QSignalSpy>
#include <QTest>
#include <QTextBlock>
#include <QToolButton>
#include <QVBoxLayout>

#include "support/Picture.h"
#include "ui/base/Themes.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"

namespace mailer {
namespace {

QString Recipients(int count) {
    QStringList all;
    for (int i = 0; i < count; ++i) all << QString("\"Doe, Mary-Ann\" <mary-ann%1@example.org>").arg(i);
    return all.join(", ");
}

// Completes from a history, as the editor's handlers do.
class Completer final : public TXTHeaderEditorHandler {
public:
    explicit Completer(TXTHeaderEditorItems& grid) : grid_(grid) {}

    void TextChanged(TXTRichTextEditor& editor) override {
        const QString typed = editor.Text();
        QStringList matches;
        for (const DropDownEntry& entry : history)
            if (entry.text.startsWith(typed)) matches << entry.text;
        if (!matches.isEmpty()) {
            editor.ReplaceText(matches.front());
            editor.SetSelection(int(typed.size()), INT_MAX);
        }
        grid_.ShowSuggestions(matches);
    }
    EntryAction TogglePin(const DropDownEntry&) override {
        return typing_ ? EntryAction::Ignored : EntryAction::Changed;
    }
    EntryAction DeleteEntry(const DropDownEntry& entry) override {
        return entry.pinned ? EntryAction::Kept : EntryAction::Changed;
    }
    std::vector<HeaderButton> GetButtons(const TXHeaderField&) override {
        return {HeaderButton::History, HeaderButton::AddToAddressBook, HeaderButton::AddressBook};
    }
    void RunCommand(HeaderButton button) override {
        commands << grid_.FocusedField()->name + QString::number(int(button));
    }
    std::vector<DropDownEntry> GetHistory() override { return history; }
    void BeforeStore(QString& text) override { text.replace("nick", "Nick <n@example.org>"); }
    void EntryFocused(const QString&, bool typing) override { typing_ = typing; }
    void EntryChosen(const QString& text, bool accept) override {
        if (accept) grid_.Editor()->ReplaceText(text);
    }
    bool EnterTakesFirstSuggestion() const override { return !grid_.Editor()->Text().contains('@'); }
    bool LeavingTakesSuggestion() const override { return true; }

    std::vector<DropDownEntry> history{{"ann@a.org"}, {"anton@b.org"}, {"bob@c.org", true}};
    QStringList commands;

private:
    TXTHeaderEditorItems& grid_;
    bool typing_ = false;
};

template <class Grid>
class GridTest : public testing::Test {
protected:
    void Show() {
        auto* column = new QVBoxLayout(&window_);
        column->addWidget(grid_);
        column->addWidget(body_);
        column->addStretch();
        window_.resize(760, 420);
        window_.show();
        window_.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window_, 60'000));
        Settle();
    }
    static void Settle() {
        for (int round = 0; round < 10; ++round) QApplication::processEvents();
    }
    TXTRichTextEditor& Value(const char* name) {
        return *grid_->template findChild<TXTRichTextEditor*>(name);
    }
    static void Press(Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        QTest::keyClick(QApplication::focusWidget(), key, keys);
    }
    static void Type(const char* text) { QTest::keyClicks(QApplication::focusWidget(), text); }

    QWidget window_;
    Grid* grid_ = new Grid;
    QLineEdit* body_ = new QLineEdit;
};

using HeaderViewer = GridTest<TXTHeaderViewerItems>;

TEST_F(HeaderViewer, ManyRecipientsTakeOneLineUntilAskedFor) {
    grid_->AddField({.name = "Subject", .caption = "Subject:", .text = "<b>Plans</b> for\r\nthe summer"});
    grid_->AddField(
        {.name = "From", .caption = "From:", .text = "Ann <ann@example.org>", .isAddrList = true});
    grid_->AddField({.name = "To", .caption = "To:", .text = Recipients(5000), .isAddrList = true});
    Show();
    SavePicture(window_, "header-viewer");
    EXPECT_EQ(Value("Subject").Text(), "<b>Plans</b> for the summer");
    EXPECT_EQ(Value("To").height(), Value("From").height());
    EXPECT_EQ(grid_->GetHeaderFieldText("TO"), Recipients(5000));
    EXPECT_FALSE(Value("From").parent()->findChild<QToolButton*>("more")->isVisible());

    auto* more = Value("To").parent()->findChild<QToolButton*>("more");
    EXPECT_TRUE(more->isVisible() && more->text().startsWith('4')) << more->text().toStdString();
    const int collapsed = grid_->height();
    more->click();
    Settle();
    EXPECT_GT(grid_->height(), collapsed);
    EXPECT_LT(grid_->height(), collapsed * 3);
}

TEST_F(HeaderViewer, ALongNameDoesNotHideTheAddress) {
    const QString sender = QString(100, u'W') + " <ann@example.org>";
    grid_->AddField({.name = "From",
                     .caption = "From:",
                     .text = sender + "  (" + QString(900, u'x') + ")",
                     .isAddrList = true});
    Show();
    const TXTRichTextEditor& value = Value("From");
    QTextCursor end(value.document());
    end.setPosition(int(sender.size()));
    EXPECT_LE(value.cursorRect(end).bottom(), value.viewport()->height());
    EXPECT_TRUE(value.parent()->findChild<QToolButton*>("more")->isVisible());
}

TEST_F(HeaderViewer, TheScrollingPartIsLimited) {
    grid_->BeginItemsUpdate();
    for (int i = 0; i < 40; ++i)
        grid_->AddField({.name = "Received", .caption = "Received:", .text = "x", .scroll = true});
    grid_->EndItemsUpdate();
    Show();
    EXPECT_GT(grid_->height(), Value("Received").height() * 3);
    EXPECT_LT(grid_->height(), Value("Received").height() * 10);
    grid_->Clear();
    Settle();
    EXPECT_LT(grid_->height(), 20);
}

TEST_F(HeaderViewer, AddressesAndUrlsAreLinks) {
    grid_->AddField({.name = "To",
                     .caption = "To:",
                     .text = "\"Doe, J\" <j@a.org>, k@b.org",
                     .note = "  (ACME)",
                     .isAddrList = true});
    grid_->AddField({.name = "List", .caption = "List:", .text = "<https://example.org/off> or not"});
    Show();
    QStringList links;
    QObject::connect(
        grid_, &TXTHeaderViewerItems::LinkActivated,
        [&](const TXHeaderField& field, const QString& link) { links << field.name + ' ' + link; });
    const QPoint text(30, Value("To").height() / 2);
    QTest::mouseClick(Value("To").viewport(), Qt::LeftButton, {}, text);
    QTest::mouseClick(Value("To").viewport(), Qt::LeftButton, {}, text + QPoint(500, 0));
    EXPECT_TRUE(Value("To").Text().endsWith("k@b.org  (ACME)"));
    EXPECT_EQ(grid_->LinkUnderCursor(), "\"Doe, J\" <j@a.org>, k@b.org");
    QTest::mouseClick(Value("List").viewport(), Qt::LeftButton, {}, text);
    EXPECT_EQ(grid_->LinkUnderCursor(), "https://example.org/off");
    Press(Qt::Key_Return);
    EXPECT_EQ(links, QStringList({"To \"Doe, J\" <j@a.org>", "List https://example.org/off"}));
}

TEST_F(HeaderViewer, ARightClickOnTheEndOfAnAddressFindsIt) {
    grid_->AddField({.name = "To", .caption = "To:", .text = "a@a.org, b@b.org", .isAddrList = true});
    grid_->setContextMenuPolicy(Qt::CustomContextMenu);
    Show();
    TXTRichTextEditor& value = Value("To");
    QTextCursor end(value.document());
    end.setPosition(int(value.Text().indexOf(',')));
    const QPoint point(value.cursorRect(end).left() - 1, value.height() / 2);
    QContextMenuEvent menu(QContextMenuEvent::Mouse, point, value.viewport()->mapToGlobal(point));
    QApplication::sendEvent(value.viewport(), &menu);
    EXPECT_EQ(value.LinkAt(value.Selection().start).end, end.position());
}

TEST_F(HeaderViewer, AnAddressOfDigitsStaysAfterAHebrewName) {
    const QString text = "\u05D3\u05E0\u05D4 <054@a.org>";
    grid_->AddField({.name = "From", .caption = "From:", .text = text, .isAddrList = true});
    Show();
    TXTRichTextEditor& value = Value("From");
    const auto leftOf = [&](const char* part) {
        QTextCursor cursor(value.document());
        cursor.setPosition(int(value.Text().indexOf(part)) + 1);
        return value.cursorRect(cursor).left();
    };
    EXPECT_LT(leftOf("\u05D4"), leftOf("<"));
    EXPECT_LT(leftOf("<"), leftOf("4"));
    EXPECT_LT(leftOf("4"), leftOf("@"));
    EXPECT_EQ(grid_->GetHeaderFieldText("From"), text);
    QString link;
    QObject::connect(grid_, &TXTHeaderViewerItems::LinkActivated,
                     [&](const TXHeaderField&, const QString& activated) { link = activated; });
    QTest::mouseClick(value.viewport(), Qt::LeftButton, {}, QPoint(30, value.height() / 2));
    EXPECT_EQ(link, text);
}

class HeaderEditor : public GridTest<TXTHeaderEditorItems> {
protected:
    void SetUp() override {
        grid_->onGetHandler = [this](const TXHeaderField& field) {
            return field.isAddrList ? &handler_ : nullptr;
        };
        grid_->AddField({.name = "To", .caption = "To:", .isAddrList = true});
        grid_->AddField({.name = "CC", .caption = "Cc:", .isAddrList = true});
        grid_->AddField({.name = "BCC", .caption = "Bcc:", .isAddrList = true, .visible = false});
        grid_->AddField({.name = "Subject", .caption = "Subject:"});
        Show();
        grid_->FocusField("To");
    }
    QListWidget& List() { return *grid_->findChild<QListWidget*>(); }

    Completer handler_{*grid_};
};

TEST_F(HeaderEditor, KeysWalkThroughTheFieldsAndStoreThem) {
    const QSignalSpy stored(grid_, &TXTHeaderEditorItems::FieldStored);
    Press(Qt::Key_H, Qt::AltModifier); // types nothing, like the next one
    Press(Qt::Key_1, Qt::ControlModifier | Qt::AltModifier);
    Type("nick");
    EXPECT_EQ(grid_->GetHeaderFieldText("to"), "nick");
    Press(Qt::Key_Tab);
    EXPECT_EQ(grid_->GetHeaderFieldText("to"), "Nick <n@example.org>");
    Press(Qt::Key_Down); // past the hidden field
    Type("Hello");
    Press(Qt::Key_Return, Qt::ShiftModifier);
    EXPECT_TRUE(body_->hasFocus());
    EXPECT_EQ(stored.size(), 2);
    Press(Qt::Key_Backtab, Qt::ShiftModifier);
    Type(" again");
    EXPECT_EQ(grid_->GetHeaderFieldText("Subject"), "Hello again");
    grid_->EndEdit(true);
    EXPECT_EQ(grid_->GetHeaderFieldText("Subject"), "Hello");
}

TEST_F(HeaderEditor, NoLineBreakGetsIntoAValue) {
    QApplication::clipboard()->setText("x@a.org,\r\ny@b.org\nz@c.org\n");
    Value("To").paste();
    Value("Subject").paste();
    grid_->SetHeaderFieldText("CC", QString("x@a.org") + QChar(0x2029) + "Bcc: y@b.org");
    EXPECT_EQ(grid_->GetHeaderFieldText("To"), "x@a.org, y@b.org, z@c.org");
    EXPECT_EQ(grid_->GetHeaderFieldText("Subject"), "x@a.org, y@b.org z@c.org");
    EXPECT_EQ(grid_->GetHeaderFieldText("CC"), "x@a.org, Bcc: y@b.org");
}

// The same happens when a recipient is dragged from one field to another.
TEST_F(HeaderEditor, ARecipientWhoIsPastedBesideAnotherOneStaysApart) {
    const struct {
        QString before, pasted, after, expected;
        int selected = 0; // how many letters of `after` are replaced
    } cases[] = {
        {"Ann <a@a.org>", "Bob <b@b.org>", "", "Ann <a@a.org>, Bob <b@b.org>"},
        {"Ann <a@a.org>", "Bob <b@b.org>", ", c@c.org", "Ann <a@a.org>, Bob <b@b.org>, c@c.org"},
        {"", "\"B, b\" <b@b.org>", "Ann <a@a.org>", "\"B, b\" <b@b.org>, Ann <a@a.org>"},
        {"a@a.org", " b@b.org", "", "a@a.org, b@b.org"},
        {"a@a", ".org", "", "a@a.org"},
        {"a@a.org, ", "b@b.org", "", "a@a.org, b@b.org"},
        {"Ann <", "a@a.org", ">", "Ann <a@a.org>"},
        {"An", "Bob <b@b.org>", "n <a@a.org>, c@c.org", "Ann <a@a.org>, Bob <b@b.org>, c@c.org"},
        {"a@a", "b@b.org", ".org", "a@a.org, b@b.org"},
        {"", "Bob <b@b.org>", "Ann <a@a.org>, c@c.org", "Bob <b@b.org>, c@c.org", 13},
        {"c@c.org, An", "b@b.org", "n <a@a.org>", "c@c.org, b@b.org", 11}, // over a proposal
        {"a", "@b.org", "nn@a.org", "a@b.org", 8},
        // Sending asks about these.
        {"", "Bob <b@b.org>", "Ann <a@a.org>", "Bob <b@b.org> <a@a.org>", 3},
        {"c@c.org, ", "b@b.org", "Ann Lee <a@a.org>", "c@c.org, b@b.org Lee <a@a.org>", 3},
        {"", "Bob <b@b.org>, ", "Ann <a@a.org>", "Bob <b@b.org> <a@a.org>", 3},
        {"", "Bob <b@b.org>", " <a@a.org>", "Bob <b@b.org> <a@a.org>"},
        {"\"Lee, ", "Bob <b@b.org>", "Ann\" <a@a.org>", "Bob <b@b.org> <a@a.org>", 3},
        // Only the commas between recipients are replaced.
        {"", "a@a.org，\"B，b\" <b@b.org>、王，大 <c@c.org>", "",
         "a@a.org, \"B，b\" <b@b.org>, 王，大 <c@c.org>"},
        // Invisible characters are no part of an address.
        {"", "\u200Fa@a.org\u200F, b\u200B@b.org, علی\u200Cرضا <\u061Cc@c.org>", "",
         "a@a.org, b@b.org, علی\u200Cرضا <c@c.org>"},
        {"", "\uFEFFa@a.org, 👩\u200D💻 <b@\u200Cb.org>, രാജന്\u200D <c@c.org>", "",
         "a@a.org, 👩\u200D💻 <b@b.org>, രാജന്\u200D <c@c.org>"},
    };
    for (const auto& [before, pasted, after, expected, selected] : cases) {
        grid_->SetHeaderFieldText("To", before + after);
        Value("To").SetSelection(int(before.size()), int(before.size()) + selected);
        QApplication::clipboard()->setText(pasted);
        Value("To").paste();
        EXPECT_EQ(grid_->GetHeaderFieldText("To"), expected);
    }
}

TEST_F(HeaderEditor, AFieldGrowsAndBreaksBetweenAddresses) {
    const int oneLine = Value("To").height();
    grid_->SetHeaderFieldText("To", Recipients(6));
    for (const int width : {760, 653, 540}) {
        window_.resize(width, window_.height());
        Settle();
        EXPECT_GT(Value("To").height(), oneLine);
        const QTextLayout& lines = *Value("To").document()->firstBlock().layout();
        for (int i = 0; i < lines.lineCount(); ++i)
            EXPECT_EQ(Value("To").Text().mid(lines.lineAt(i).textStart(), 4), "\"Doe") << width << ' ' << i;
    }
    window_.resize(760, window_.height());
    grid_->ShowRefused("To", "mary-ann3@example.org");
    ASSERT_EQ(Value("To").extraSelections().size(), 1);
    EXPECT_EQ(Value("To").extraSelections()[0].cursor.selectedText(),
              "\"Doe, Mary-Ann\" <mary-ann3@example.org>");
    ApplyTheme("Dark");
    Settle();
    SavePicture(window_, "header-editor");
    ApplyTheme("Default");
}

TEST_F(HeaderEditor, TypingCompletesAndSuggests) {
    Type("an");
    EXPECT_EQ(Value("To").SelectedText(), "n@a.org");
    EXPECT_TRUE(List().isVisible());
    grid_->AppendSuggestions({"anna@late.org"});
    for (int i = 0; i < 3; ++i) Press(Qt::Key_Down);
    Press(Qt::Key_Return);
    EXPECT_FALSE(List().isVisible());
    EXPECT_TRUE(Value("To").hasFocus());
    EXPECT_EQ(grid_->GetHeaderFieldText("To"), "anna@late.org");

    Value("To").selectAll();
    Type("bx");
    EXPECT_FALSE(List().isVisible());
    body_->setFocus();
    grid_->AppendSuggestions({"too late"});
    EXPECT_FALSE(List().isVisible());
}

TEST_F(HeaderEditor, EnterCompletesAPartOfAName) {
    for (const auto& [typed, stored] :
         {std::pair("mary", "Mary <m@a.org>"), std::pair("new@b.org", "new@b.org")}) {
        Value("To").selectAll();
        Type(typed);
        grid_->AppendSuggestions({"Mary <m@a.org>", "Rosemary <r@a.org>"});
        Press(Qt::Key_Return);
        EXPECT_EQ(grid_->GetHeaderFieldText("To"), stored);
    }
}

TEST_F(HeaderEditor, ChineseAndJapaneseCommasSeparateRecipients) {
    for (const auto& [field, typed, expected] : {std::tuple("To", "a@a.org，", "a@a.org,"),
                                                 {"CC", "a@a.org、", "a@a.org,"},
                                                 {"CC", "\"a，", "\"a，"},
                                                 {"Subject", "a，", "a，"}}) {
        grid_->SetHeaderFieldText(field, {});
        QInputMethodEvent input;
        input.setCommitString(typed);
        QApplication::sendEvent(&Value(field), &input);
        EXPECT_EQ(grid_->GetHeaderFieldText(field), expected);
        // Some keyboards have them on a key.
        const QString text(typed);
        grid_->SetHeaderFieldText(field, text.chopped(1));
        QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, Qt::NoModifier, text.last(1));
        QApplication::sendEvent(&Value(field), &key);
        EXPECT_EQ(grid_->GetHeaderFieldText(field), expected);
    }
}

TEST_F(HeaderEditor, AClickThatSlipsChoosesTheSuggestionWhereItBegan) {
    Type("an");
    const auto placeOf = [this](int row) { return List().visualItemRect(List().item(row)).center(); };
    for (const Qt::MouseButton other : {Qt::RightButton, Qt::MiddleButton}) {
        QTest::mouseClick(List().viewport(), other, {}, placeOf(0));
        QTest::mouseDClick(List().viewport(), other, {}, placeOf(0));
    }
    ASSERT_TRUE(List().isVisible());
    QTest::mousePress(List().viewport(), Qt::LeftButton, {}, placeOf(1));
    QTest::mouseRelease(List().viewport(), Qt::LeftButton, {}, placeOf(0));
    EXPECT_FALSE(List().isVisible());
    EXPECT_EQ(grid_->GetHeaderFieldText("To"), "anton@b.org");
}

TEST_F(HeaderEditor, WhoSendsOrGoesOnTakesTheSuggestionChosenWithTheArrowKeys) {
    for (const bool sends : {true, false}) {
        grid_->FocusField("To");
        Value("To").selectAll();
        Type("an");
        for (int i = 0; i < 2; ++i) Press(Qt::Key_Down);
        sends ? grid_->EndEdit() : body_->setFocus(Qt::MouseFocusReason);
        EXPECT_EQ(grid_->GetHeaderFieldText("To"), "anton@b.org") << sends;
    }
}

TEST_F(HeaderEditor, AKeyThatMovesTheCaretClosesTheSuggestions) {
    for (const Qt::Key key : {Qt::Key_Home, Qt::Key_Left}) {
        grid_->FocusField("To");
        Value("To").selectAll();
        Type("an");
        for (const Qt::Key each : {Qt::Key_Down, Qt::Key_Down, key}) Press(each);
        EXPECT_FALSE(List().isVisible());
        grid_->EndEdit();
        EXPECT_EQ(grid_->GetHeaderFieldText("To"), "ann@a.org");
    }
}

TEST_F(HeaderEditor, AClickInTheFieldClosesTheSuggestions) {
    Type("an");
    ASSERT_TRUE(List().isVisible());
    QTest::mouseClick(Value("To").viewport(), Qt::LeftButton);
    EXPECT_FALSE(List().isVisible());
}

TEST_F(HeaderEditor, DraggedFilesAreLeftToTheWindow) {
    for (const auto& [url, isTaken] :
         {std::pair("file:///a.pdf", false), std::pair("mailto:a@b.org", true)}) {
        QMimeData data;
        data.setUrls({QUrl(url)});
        QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(Value("To").viewport(), &enter);
        EXPECT_EQ(enter.isAccepted(), isTaken) << url;
    }
}

TEST_F(HeaderEditor, TheHistoryListPinsAndDeletes) {
    Value("CC").parent()->findChild<QToolButton*>("bAddressBook")->click();
    EXPECT_EQ(handler_.commands, QStringList{"CC2"});
    Press(Qt::Key_Down, Qt::AltModifier);
    ASSERT_EQ(List().count(), 3);
    Press(Qt::Key_Space);
    Press(Qt::Key_Delete); // pinned now
    Press(Qt::Key_Down);
    Press(Qt::Key_Delete);
    ASSERT_EQ(List().count(), 2);
    EXPECT_EQ(List().item(0)->text(), "ann@a.org");
    Press(Qt::Key_Escape);
    EXPECT_FALSE(List().isVisible());
    EXPECT_EQ(grid_->GetHeaderFieldText("CC"), "");
}

}
}
