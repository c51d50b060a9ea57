#include <gmock/gmock.h>
#include <sys/stat.h>

#include <QAccessible>
#include <QApplication>
#include <QBuffer>
#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPrinter>
#include <QPushButton>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTest>
#include <QWheelEvent>
#include <QtEndian>
#include <fstream>

#include "core/platform/File.h"
#include "html/controls/HtmlGrid.h"
#include "html/layout/FormatDocument.h"
#include "html/layout/HitTest.h"
#include "html/view/FontManager.h"
#include "html/view/ViewerCss.h"
#include "message/charsets/Charset.h"
#include "support/WaitUntil.h"

namespace mailer::html {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

std::string Repeat(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

std::string Picture(QSize size, const QColor& color, const char* format = "PNG") {
    QImage image(size, QImage::Format_RGB32);
    image.fill(color);
    QBuffer buffer;
    image.save(&buffer, format);
    return buffer.data().toStdString();
}

bool HasColor(const QImage& image, const QColor& color) {
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            if (image.pixel(x, y) == color.rgb()) return true;
        }
    }
    return false;
}

::testing::AssertionResult Eventually(auto condition) {
    return WaitUntil([&] {
        QApplication::processEvents();
        return condition();
    });
}

class View : public ::testing::Test {
protected:
    View() {
        view.resize(400, 300);
        view.show();
        view.activateWindow();
        EXPECT_TRUE(Eventually([&] { return view.hasFocus(); }));
        view.onHotSpotClick = [this](const HotSpot& hotSpot) {
            clicks.push_back(hotSpot);
            return false;
        };
    }

    void Load(std::string html) {
        view.LoadFromText(std::move(html));
        view.CompleteLayout();
    }
    int PositionOf(std::u16string_view text) const {
        return static_cast<int>(view.Document().text.find(text));
    }
    // Returns a point just inside the first character of the text.
    QPoint At(std::u16string_view text) const {
        return view.CharPosToRect(PositionOf(text)).center() + QPoint(2, 0);
    }
    void Click(QPoint point) { QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, point); }
    void Move(QPoint point, Qt::MouseButtons buttons = {}) {
        QMouseEvent event(QEvent::MouseMove, point, point, Qt::NoButton, buttons, {});
        QApplication::sendEvent(view.viewport(), &event);
    }
    void Key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(QApplication::focusWidget(), key, modifiers);
    }
    QImage Pixels() { return view.viewport()->grab().toImage(); }
    template <class Widget>
    Widget& Field(const char* name) {
        return *view.findChild<Widget*>(QLatin1String(name));
    }
    std::vector<std::string> Values() const { return Describe(view.GetInputValues()); }
    static std::vector<std::string> Describe(const std::vector<FormValue>& values) {
        std::vector<std::string> result;
        for (const FormValue& value : values) result.push_back(value.name + '=' + value.value);
        return result;
    }

    TViewerCss view;
    std::vector<HotSpot> clicks;
};

TEST_F(View, ChoosesTheCharacterSet) {
    const std::string declared =
        "<meta http-equiv=content-type content='text/html; charset=koi8-r'><title>\xC4</title>\xC4\xC1";
    Load(declared);
    EXPECT_EQ(view.GetText(), "да");
    EXPECT_EQ(view.GetTitle(), "д");
    EXPECT_EQ(view.GetDocCharset(), FindCharset("koi8-r"));
    view.SetUserCharSetStr("windows-1251");
    view.SetUserCharSetStr("no such set");
    Load(declared);
    EXPECT_EQ(view.GetText(), "ДБ");
}

TEST_F(View, AStoppedLoadShowsWhatItHasAndSaysSo) {
    QSignalSpy finished(&view, &TViewerCss::LoadFinished);
    view.LoadFromText("<table><tr><td>more" + Repeat("<p>some words</p>", 1'000'000));
    EXPECT_TRUE(view.IsLoading());
    Key(Qt::Key_Escape);
    EXPECT_EQ(finished.count(), 1);
    EXPECT_TRUE(view.GetText().starts_with("more"));
    EXPECT_THAT(view.Notice(), HasSubstr("missing"));
    EXPECT_TRUE(Field<QLabel>("notice").isVisible());
    Load("whole");
    EXPECT_FALSE(Field<QLabel>("notice").isVisible());
}

TEST_F(View, ALongLoadReachesItsEndAndTheWantedPosition) {
    view.LoadFromText(Repeat("<p>some words</p>", 30'000) + "end");
    view.SetTextUpPos(5'000);
    ASSERT_TRUE(Eventually([&] { return !view.IsLoading(); }));
    EXPECT_TRUE(view.GetText().ends_with("end"));
    EXPECT_EQ(view.verticalScrollBar()->value(), 5'000);
    EXPECT_EQ(view.Notice(), "");
}

TEST_F(View, FallsBackToPlainText) {
    view.formEvents.onReadInputValue = [](const std::string&) -> std::optional<std::string> {
        throw std::bad_alloc();
    };
    Load("<b>a</b> &lt;b&gt;<input name=x>");
    EXPECT_EQ(view.GetText(), "a <b>");
    EXPECT_THAT(view.Notice(), HasSubstr("Only its text"));
}

TEST_F(View, HandlersMayLoadAnotherDocument) {
    view.SetImageRequestHandler([&](std::string_view) {
        view.LoadFromText("<input type=button name=b value=Go>");
        return std::nullopt;
    });
    Load("<img src=a>");
    ASSERT_TRUE(Eventually([&] { return !view.IsLoading(); }));
    view.onHotSpotClick = [&](const HotSpot&) {
        Load("third");
        return false;
    };
    Field<QPushButton>("b").click();
    EXPECT_EQ(view.GetText(), "third");
}

TEST_F(View, SelectsWithTheMouseAndCopies) {
    Load("<p>one <a href=http://x/>two</a> three</p><p>four</p>");
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, At(u"two"));
    Move(At(u"our"), Qt::LeftButton);
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, At(u"our"));
    EXPECT_EQ(view.GetSelText(), "two three\r\nf");
    EXPECT_TRUE(clicks.empty());
    EXPECT_TRUE(HasColor(Pixels(), view.palette().color(QPalette::Active, QPalette::Highlight)));

    view.SetCopyShortcut(true);
    Key(Qt::Key_C, Qt::ControlModifier);
    const QMimeData& copied = *QApplication::clipboard()->mimeData();
    EXPECT_EQ(copied.text(), "two three\nf");
    EXPECT_THAT(copied.html().toStdString(), HasSubstr("<a href=\"http://x/\">two</a>"));
    EXPECT_EQ(copied.data("HTML Format").indexOf("<body"), copied.data("HTML Format").mid(23, 10).toInt());

    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, At(u"ree"));
    EXPECT_EQ(view.GetSelText(), "three");
    const QPoint word = At(u"ree");
    QContextMenuEvent rightClick(QContextMenuEvent::Mouse, word, view.viewport()->mapToGlobal(word));
    QApplication::sendEvent(view.viewport(), &rightClick);
    ASSERT_TRUE(QApplication::activePopupWidget());
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_C);
    EXPECT_EQ(QApplication::clipboard()->text(), "three");
    QApplication::setDoubleClickInterval(600'000);
    Click(At(u"ree"));
    QApplication::setDoubleClickInterval(400);
    EXPECT_EQ(view.GetSelText(), "one two three");

    view.SetNoSelect(true);
    view.SelectAll();
    EXPECT_EQ(view.GetSelText(), "");
}

TEST_F(View, SelectsInTheOrderOfRightToLeftText) {
    Load("<body style='margin:0'><p dir=rtl>אבגד abc");
    const auto xOf = [&](std::u16string_view text) { return view.CharPosToRect(PositionOf(text)).x(); };
    EXPECT_GT(xOf(u"א"), xOf(u"ג"));
    EXPECT_GT(xOf(u"ג"), xOf(u" abc"));
    EXPECT_GT(xOf(u" abc"), xOf(u"abc"));
    EXPECT_LT(xOf(u"abc"), xOf(u"c"));
    EXPECT_EQ(view.PointToCharPos(view.CharPosToRect(PositionOf(u"ג")).center()), PositionOf(u"ג"));
}

TEST_F(View, MovesTheCaret) {
    Load("a😀e\u0301 word next<br>second<br>" + Repeat("line<br>", 100) + "last");
    const auto select = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        Key(key, modifiers | Qt::ShiftModifier);
        return view.GetSelText();
    };
    Key(Qt::Key_Right);
    EXPECT_EQ(select(Qt::Key_Right), "😀");
    EXPECT_EQ(select(Qt::Key_Right), "😀e\u0301");
    EXPECT_EQ(select(Qt::Key_Right, Qt::ControlModifier), "😀e\u0301 ");
    EXPECT_EQ(select(Qt::Key_End), "😀e\u0301 word next");
    Key(Qt::Key_Down);
    EXPECT_EQ(select(Qt::Key_Home), "second");
    Key(Qt::Key_PageDown);
    EXPECT_GT(view.GetTextUpPos(), 0);
    EXPECT_GT(view.GetCaretPosition(), 50);
    Key(Qt::Key_End, Qt::ControlModifier);
    EXPECT_EQ(select(Qt::Key_Left, Qt::ControlModifier), "last");
    EXPECT_EQ(view.GetTextUpPos(), view.verticalScrollBar()->maximum());
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&view)->textInterface()->text(0, 1), "a");
}

TEST_F(View, SelectsWithShiftWithoutACaret) {
    view.SetCaretEnabled(false);
    Load("first<br>second<br>" + Repeat("line<br>", 100));
    view.SetSelection(2, 2);
    Key(Qt::Key_PageDown);
    EXPECT_GT(view.GetTextUpPos(), 0);
    EXPECT_EQ(view.GetCaretPosition(), 2);
    Key(Qt::Key_Right, Qt::ShiftModifier);
    Key(Qt::Key_End, Qt::ShiftModifier);
    EXPECT_EQ(view.GetSelText(), "rst");
    EXPECT_LT(view.GetTextUpPos(), view.fontMetrics().height()); // The first line is in view again.
    Key(Qt::Key_Down);
    EXPECT_EQ(view.GetSelText(), "rst");
    view.SetNoSelect(true);
    Key(Qt::Key_Home, Qt::ShiftModifier);
    EXPECT_EQ(view.GetSelText(), "");
}

TEST_F(View, ReportsLinks) {
    Load("<a href=xend title=T>first</a> <span class=c>plain</span> <a href=#end>jump</a>" +
         Repeat("<br>", 100) + "<a name=end>end</a>");
    std::vector<std::string> covered;
    int emptyClicks = 0;
    view.onHotSpotCovered = [&](const HotSpot& hotSpot) { covered.push_back(hotSpot.href + hotSpot.title); };
    view.onEmptyClick = [&](Qt::MouseButton) { ++emptyClicks; };
    for (const auto text : {u"first", u"st", u"plain", u"ain"}) Move(At(text));
    EXPECT_THAT(covered, ElementsAre("xendT", ""));

    for (const auto text : {u"first", u"plain", u"jump"}) Click(At(text));
    ASSERT_EQ(clicks.size(), 2u);
    EXPECT_EQ(clicks[0].kind, HotSpot::Kind::Link);
    EXPECT_EQ(clicks[0].text, "first");
    EXPECT_EQ(clicks[1].kind, HotSpot::Kind::LocalAnchor);
    EXPECT_GT(view.GetTextUpPos(), 1'000);
    EXPECT_EQ(emptyClicks, 1);
}

TEST_F(View, TabVisitsLinksAndFields) {
    Load("<a href=a>a <b>b</b></a><input name=t><input disabled>" + Repeat("<br>", 100) + "<a href=z>z</a>");
    Key(Qt::Key_Tab);
    EXPECT_EQ(view.GetSelectionLink(), "a");
    Key(Qt::Key_Tab);
    EXPECT_TRUE(Field<QLineEdit>("t").hasFocus());
    Key(Qt::Key_Tab);
    EXPECT_GT(view.GetTextUpPos(), 1'000);
    EXPECT_LT(Field<QLineEdit>("t").y(), 0);
    Key(Qt::Key_Return);
    ASSERT_EQ(clicks.size(), 1u);
    EXPECT_EQ(clicks[0].href, "z");
    EXPECT_FALSE(view.FocusHotSpot(true));
}

TEST_F(View, TabLeavesAFormWithRadioButtons) {
    Load("<input type=radio name=r value=a><input type=radio name=r value=b><input name=t>");
    QLineEdit next(&view);
    next.show();
    for (int i = 0; i < 3; ++i) Key(Qt::Key_Tab);
    EXPECT_TRUE(next.hasFocus());
}

TEST_F(View, TabLeavesATableAfterItsLastCell) {
    bool isSubmitted = false;
    view.formEvents.onSubmit = [&](auto&) { isSubmitted = true; };
    Load("<form><grid colinfo='a,40,A'></grid><input name=t><input type=submit></form>");
    auto& grid = *view.findChild<THtmlGrid*>();
    grid.setFocus();
    grid.setCurrentCell(grid.rowCount() - 1, grid.columnCount() - 1);
    Key(Qt::Key_7);
    Key(Qt::Key_Return);
    ASSERT_TRUE(Eventually([&] { return grid.hasFocus(); }));
    Key(Qt::Key_Return);
    EXPECT_FALSE(isSubmitted);
    Key(Qt::Key_8);
    Key(Qt::Key_Tab);
    EXPECT_TRUE(Field<QLineEdit>("t").hasFocus());
    EXPECT_THAT(Values(), testing::Contains("&a&2=8"));
}

TEST_F(View, TheWheelChangesNoField) {
    Load("<select name=s><option>one<option>two</select>");
    auto& list = Field<QComboBox>("s");
    QWheelEvent turn({4, 4}, list.mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&list, &turn);
    EXPECT_THAT(Values(), ElementsAre("s=one"));
}

TEST_F(View, StepsThroughSearchResults) {
    Load("cat" + Repeat("<br>", 100) + "Cat cat");
    ASSERT_TRUE(view.FindText("cat", true, false, true));
    EXPECT_TRUE(HasColor(Pixels(), Qt::darkGreen));
    std::vector<int> starts;
    using enum TCssViewer::FoundStep;
    for (const auto step : {Next, Next, Next, Next, Previous}) {
        view.GotoFound(step);
        starts.push_back(view.GetSelRange().start);
    }
    EXPECT_THAT(starts, ElementsAre(0, 103, 107, 0, 107));
    EXPECT_GT(view.GetTextUpPos(), 1'000);
    Key(Qt::Key_Escape);
    EXPECT_FALSE(view.GotoFound(First));
}

TEST_F(View, ZoomKeepsTheTopLineAndTheSelection) {
    Load(Repeat("many words ", 500) + "<p>here</p>" + Repeat("many words ", 500));
    view.SetSelection(PositionOf(u"here"), PositionOf(u"here") + 4);
    view.SetTextUpPos(view.CharPosToRect(PositionOf(u"here")).y());
    Key(Qt::Key_K, Qt::ControlModifier);
    view.SetZoom(19);
    EXPECT_EQ(view.GetZoom(), 110);
    view.SetZoom(200);
    EXPECT_EQ(view.CharPosToRect(PositionOf(u"here")).y(), 0);
    EXPECT_EQ(view.PointToCharPos(At(u"here")), PositionOf(u"here"));
    EXPECT_EQ(view.GetSelText(), "here");
}

TEST_F(View, AsksForPicturesOnceAndAgainWhenTheyArrive) {
    const std::string background = Repeat("b", 300);
    std::vector<std::string> asked;
    bool hasArrived = false;
    view.SetImageRequestHandler([&](std::string_view address) -> std::optional<std::string> {
        asked.emplace_back(address);
        if (address == background) return Picture({2, 2}, Qt::cyan);
        return hasArrived ? std::optional(Picture({50, 80}, Qt::red)) : std::nullopt;
    });
    const std::string html = "<body background=" + background +
                             "><img src=late><img src=LATE><img src=htm_noimage.bmp><input name=t>";
    Load(html);
    EXPECT_THAT(asked, ElementsAre(background, "late"));
    view.SetInputValue("t", "typed");
    hasArrived = true;
    view.PicturesArrived();
    ASSERT_TRUE(Eventually([&] { return HasColor(Pixels(), Qt::red) && HasColor(Pixels(), Qt::cyan); }));
    EXPECT_THAT(asked, ElementsAre(background, "late", "late"));
    EXPECT_THAT(Values(), ElementsAre("t=typed"));
}

TEST_F(View, RefusesAHugePictureWithANotice) {
    std::string bitmap = Picture({1, 1}, Qt::red, "BMP");
    for (const int offset : {18, 22}) qToLittleEndian<qint32>(15'000, bitmap.data() + offset);
    view.SetImageRequestHandler([&](std::string_view) { return bitmap; });
    Load("<img src=a>text");
    EXPECT_THAT(view.Notice(), HasSubstr("too large"));
    EXPECT_LT(view.DocumentSize().height(), 100);
}

TEST_F(View, ABrokenPictureTakesNoSpace) {
    const std::string whole = Picture({50, 2'000}, Qt::red);
    view.SetImageRequestHandler([&](std::string_view) { return whole.substr(0, whole.size() / 2); });
    Load("<img src=a>text");
    EXPECT_TRUE(Eventually([&] { return view.DocumentSize().height() < 100; }));
}

TEST_F(View, TheUsersColourDoesNotEnterTablesOfADarkDocument) {
    view.viewStyle.textColor = Qt::darkBlue;
    view.viewStyle.preFont = QFont("Typewriter", 30);
    Load("<body bgcolor=black text=white><table><td>a</table><pre>b</pre>");
    EXPECT_EQ(view.Document().items[0]->TextStyle().color, kWhite);
    EXPECT_EQ(view.Document().ItemAt(PositionOf(u"b"))->font->family, "Typewriter");
    EXPECT_EQ(view.Document().ItemAt(PositionOf(u"b"))->TextStyle().fontSize, 40);
}

TEST_F(View, TextThatLosesItsBackgroundStaysReadable) {
    view.layoutOptions.isSimpleMode = true;
    view.SetCaretEnabled(false);
    Load("<div style='background:navy;color:white;font-size:60px'>HHH</div>");
    EXPECT_TRUE(HasColor(Pixels(), Qt::black));
}

TEST(HiddenView, IsLaidOutForItsSize) {
    TViewerCss view;
    view.setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view.LoadFromText("several words that would wrap");
    view.CompleteLayout();
    const int width = view.PreferredWidth();
    for (const int lines : {1, 2}) {
        view.resize(width + 1 - lines, 1);
        view.CompleteLayout();
        const int last = view.GetTextLength() - 1;
        EXPECT_EQ(view.CharPosToRect(last).y() > view.CharPosToRect(0).y(), lines == 2);
    }
}

TEST(ReadFileInFolder, StaysInsideTheFolder) {
    const auto root = platform::PrivateFolder::Make("pictures");
    const std::filesystem::path folder = root->Path() / "in";
    std::filesystem::create_directories(folder / "sub");
    for (const char* name : {"secret", "in/a.png", "in/sub/b.png"})
        std::ofstream(root->Path() / name) << "bytes";
    std::filesystem::create_symlink("../secret", folder / "link");
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);

    EXPECT_EQ(ReadFileInFolder(folder, "a.png"), "bytes");
    for (const std::string& name : std::vector<std::string>{"../secret", "..\\secret", "sub/b.png", "sub",
                                                            "link", "pipe", "", root->Path() / "secret"}) {
        EXPECT_FALSE(ReadFileInFolder(folder, name)) << name;
    }
}

// Forms

TEST_F(View, FieldsStartWithTheHostsOrTheDocumentsValues) {
    const std::map<std::string, std::string> stored = {
        {"host", "H"}, {"r", "b"}, {"multi", ";a;c;"}, {"pick", "Two"}};
    view.formEvents.onReadInputValue = [&](const std::string& name) {
        return stored.contains(name) ? std::optional(stored.at(name)) : std::nullopt;
    };
    view.formEvents.onGetDataList = [](const std::string& type) {
        return std::vector{type, "&chosen" + type};
    };
    Load(
        "<input name=host value=D><input name=doc value=' a  &amp; b'><input type=hidden name=h value=1>"
        "<input type=checkbox name=off><input type=checkbox name=on checked>"
        "<input type=radio name=r value=A checked><input type=radio name=r value=B id=i><input type=radio "
        "name=none value=N>"
        "<textarea name=memo>x\ny</textarea><select name=multi multiple><option>a<option "
        "selected>b<option>c</select>"
        "<select name=pick><option label=One selected>1<option label=Two>2</select><select name=list "
        "specialtype=T></select>"
        "<input type=spin name=spin value=50 minval=1 maxval=9><input type=mask name=mask mask='00-LL;0;_' "
        "value=12ab>"
        "<input type=date name=date value=never>after");
    EXPECT_THAT(Values(),
                ElementsAre("host=H", "doc=a & b", "off=0", "on=1", "r=B", "none=", "memo=x\r\ny",
                            "multi=;a;c;", "pick=2", "list=chosenT", "spin=9", "mask=12ab", "date="));
    EXPECT_EQ(view.GetInputValues()[4].type, "FormatRadioLine");
    EXPECT_TRUE(view.GetText().ends_with("after"));
    EXPECT_EQ(view.Notice(), "");

    view.formEvents.onInpValChange = [](auto&) { ADD_FAILURE() << "Only the user's changes are reported"; };
    const std::pair<std::string, std::string> values[] = {{"HOST", "new"}, {"off", "1"},     {"r", "A"},
                                                          {"memo", "m"},   {"multi", ";b;"}, {"pick", "1"},
                                                          {"spin", "3"}};
    for (const auto& [name, value] : values) {
        EXPECT_TRUE(view.SetInputValue(name, value));
        EXPECT_THAT(Values(), ::testing::Contains(ToLowerAscii(name) + '=' + value));
    }
    view.SetInputValue("date", "2031-02-03");
    const std::string date = view.GetInputValues().back().value;
    view.SetInputValue("date", date);
    EXPECT_THAT(view.GetInputValues().back().value, ::testing::AllOf(date, HasSubstr("2031")));
}

TEST_F(View, TheTextOfAFieldIsLevelWithTheTextBesideIt) {
    Load("word <input name=field>");
    const Rect word = RunRects(view.Document(), {0, 4}).front();
    EXPECT_NEAR(word.y + word.height / 2, Field<QLineEdit>("field").geometry().center().y(), 2);
}

TEST_F(View, FormsCallBack) {
    std::vector<std::string> changes;
    std::optional<FormSubmission> submitted;
    std::function<void(const std::string&)> deliver;
    view.formEvents = {
        .onInpValChange = [&](auto& values) { changes = Describe(values); },
        .onGetValue = [](auto& button, auto& value, auto& field) { return button + value + field; },
        .onShowList = [&](auto&, auto callback) { deliver = callback; },
        .onSubmit = [&](auto& submission) { submitted = submission; },
    };
    Load(
        "<input name=outside><form action=A method=post><input name=t value=v lists=L><input type=submit "
        "name=send>"
        "<input type=reset name=undo><input type=button name=ask value=Ask specialtype=S "
        "relavalue=T></form>");
    view.HighlightInput("t", Qt::yellow);
    auto& edit = Field<QLineEdit>("t");
    EXPECT_EQ(edit.palette().color(QPalette::Base), Qt::yellow);
    Key(Qt::Key_W);
    Key(Qt::Key_Return);
    EXPECT_THAT(changes, ElementsAre("t=vw"));
    EXPECT_TRUE(std::exchange(submitted, {}));
    view.HighlightInput("", {});
    EXPECT_NE(edit.palette().color(QPalette::Base), Qt::yellow);

    Field<QPushButton>("send").click();
    ASSERT_TRUE(submitted);
    EXPECT_EQ(submitted->action + submitted->method, "Apost");
    EXPECT_THAT(Describe(submitted->values), ElementsAre("t=vw"));
    EXPECT_EQ(submitted->button->name, "send");
    Field<QPushButton>("undo").click();
    Field<QPushButton>("ask").click();
    EXPECT_EQ(edit.text(), "SvL");
    Field<QPushButton>("undo").setFocus();
    Key(Qt::Key_Return);
    EXPECT_EQ(edit.text(), "v");
    Field<QPushButton>("ask").click();
    EXPECT_EQ(clicks.back().kind, HotSpot::Kind::Button);
    EXPECT_EQ(clicks.back().href, "Ask");

    QTest::mouseDClick(&edit, Qt::LeftButton);
    deliver("key\u00A0rest");
    EXPECT_EQ(edit.text(), "key");
    view.ClearDocument();
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    deliver("too late");
    EXPECT_THAT(changes, ElementsAre("t=key"));
}

TEST_F(View, ButtonsSayWhatTheyDo) {
    Load(
        "<button>text</button> <a href=x><button>link</button></a><form><button name=a value=1><b>Go</b> "
        "now</button><button name=b type=button>Ask</button><input type=submit name=c><input type=reset "
        "name=d>"
        "<input type=submit name=e value='A &amp; B'><button name=f type=reset></button></form>");
    QStringList captions;
    for (const auto* button : view.findChildren<QPushButton*>()) captions += button->text();
    EXPECT_EQ(captions, QStringList({"Go now", "Ask", "Submit", "Reset", "A && B", "Reset"}));
    EXPECT_TRUE(view.GetText().starts_with("text link"));
}

TEST_F(View, GridsAreFieldsByCell) {
    std::vector<std::string> changes;
    view.formEvents = {
        .onReadInputValue = [](auto& name) { return name == "&a\r\nb\r\n" ? "1\r\n2\r\n3\r\n4" : ""; },
        .onInpValChange = [&](auto& values) { changes = Describe(values); },
        .onShowList = [](auto& list, auto deliver) { deliver(list + "\u00A0first"); },
    };
    Load("<grid colinfo='a,40,A,b,,B' lists='other(x,y),L(T)(a)'></grid>");
    EXPECT_THAT(Values(), ElementsAre("&a&1=1", "&b&1=2", "&a&2=3", "&b&2=4"));
    auto& grid = *view.findChild<THtmlGrid*>();
    grid.DeleteRow(0);
    emit grid.RowDeleted(0);
    EXPECT_THAT(changes, ElementsAre("a&1=3", "b&1=4", "-a&2=", "-b&2="));
    grid.setCurrentCell(0, grid.columnCount() - 1);
    emit grid.CellDoubleClicked(1);
    EXPECT_THAT(changes, ElementsAre("a&1=first", "b&1=L,T"));
}

// Printing

struct Paper : TPrinterInfo {
    Result<PageGeometry> GetPageGeometry(const QMarginsF& centimetres) override {
        return ComputePageGeometry(sheet.size(), 192, centimetres);
    }
    Result<QPainter*> BeginDocument(const std::string&) override {
        sheet.fill(Qt::white);
        painter.begin(&sheet);
        return &painter;
    }
    Status NewPage() override { return isJammed ? Error("jam") : Status(); }
    Status EndDocument() override {
        painter.end();
        return {};
    }

    QImage sheet{400, 400, QImage::Format_RGB32};
    QPainter painter;
    bool isJammed = false;
};

TEST(Printing, PrintsRangesAndReportsFailures) {
    Paper paper;
    TViewerCss view(paper);
    std::vector<int> printed;
    view.onAfterPrintPage = [&](QPainter&, const PageGeometry&, int page) { printed.push_back(page); };
    view.SetImageRequestHandler(
        [](std::string_view address) { return Picture({10, 150}, QColor(std::string(address).c_str())); });
    view.LoadFromText(Repeat("<img src=red><br>", 299) + "<img src=blue>");
    EXPECT_TRUE(view.Print(298, 999));
    EXPECT_THAT(printed, ElementsAre(298, 299, 300));
    EXPECT_TRUE(view.Print(299, 299));
    EXPECT_TRUE(HasColor(paper.sheet, Qt::red));
    EXPECT_FALSE(HasColor(paper.sheet, Qt::blue));

    EXPECT_FALSE(view.Print(301));
    paper.isJammed = true;
    EXPECT_EQ(view.Print().error().text, "jam");
    EXPECT_FALSE(paper.painter.isActive());

    view.LoadFromText(
        "<img src=red width=300 height=9><br><div align=right style='width:350px'><img src=blue>");
    EXPECT_TRUE(view.Print(1, 1));
    EXPECT_TRUE(HasColor(paper.sheet, Qt::blue)) << "Wide content is reduced to the page";

    view.LoadFromText("<body bgcolor=red><font color=blue size=7>text");
    view.printOptions = {.printsTextColors = false, .printsBackgrounds = false};
    EXPECT_TRUE(view.Print());
    EXPECT_TRUE(HasColor(paper.sheet, Qt::black));
    EXPECT_FALSE(HasColor(paper.sheet, Qt::red) || HasColor(paper.sheet, Qt::blue));
    EXPECT_EQ(ComputePageGeometry({900, 900}, 254, {0, 1, 20, 0}, {5, 5, 5, 0}).margins,
              QMargins(5, 100, 300, 0));
}

TEST(Printing, APdfShowsTheSameTextAsTheScreen) {
    QFont request("DejaVu Sans");
    request.setPixelSize(32);
    const TDtdFontWin font(request);
    for (const auto& [text, isRightToLeft] : {std::pair(u"a \U0001F389 b\U0001F680c", false),
                                              {u"1\uFE0F\u20E3 first", false},
                                              {u"\u05E9\u05DC \U0001F389 \u05DD", true},
                                              {u"\U0001F389\U0001F680!", true}}) {
        const auto paint = [&](bool isPdf) {
            QImage image(320, 64, QImage::Format_RGB32);
            image.fill(Qt::white);
            QPainter painter(&image);
            painter.setFont(font.FontFor(text, isRightToLeft));
            if (isRightToLeft) painter.setLayoutDirection(Qt::RightToLeft);
            if (isPdf)
                font.DrawInPdf(painter, {10, 40}, text);
            else
                painter.drawText(QPointF(10, 40), QString::fromUtf16(text));
            painter.end();
            return image.scaled(40, 8, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        };
        const QImage screen = paint(false), pdf = paint(true);
        int difference = 0;
        for (int y = 0; y < screen.height(); ++y)
            for (int x = 0; x < screen.width(); ++x)
                difference =
                    std::max(difference, std::abs(qGray(screen.pixel(x, y)) - qGray(pdf.pixel(x, y))));
        EXPECT_LT(difference, 60) << QString::fromUtf16(text).toStdString();
    }
}

TEST(Printing, WritesAPdfOrSaysWhyNot) {
    const auto folder = platform::PrivateFolder::Make("print");
    QPrinter printer(QPrinter::HighResolution);
    TPrinterInfoPrn info(printer);
    TViewerCss view(info);
    view.LoadFromText("text <input value=field>");
    const std::filesystem::path file = folder->Path() / "out.pdf";
    printer.setOutputFileName(file.c_str());
    EXPECT_TRUE(view.Print());
    EXPECT_GT(std::filesystem::file_size(file), 1'000u);
    // Qt alone would leave the emoji out.
    view.LoadFromText("Party \U0001F389");
    EXPECT_TRUE(view.Print());
    const std::string pdf = ReadFileInFolder(folder->Path(), "out.pdf").value_or("");
    EXPECT_NE(pdf.find("/Subtype /Image"), pdf.npos);
    printer.setOutputFileName((folder->Path() / "missing" / "out.pdf").c_str());
    EXPECT_THAT(view.Print().error().text, HasSubstr("could not be printed"));
}

}
}
