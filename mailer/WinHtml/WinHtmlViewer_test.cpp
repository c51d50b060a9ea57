#include "WinHtml/WinHtmlViewer.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QApplication>
#include <QBuffer>
#include <QClipboard>
#include <QImage>
#include <QLabel>
#include <QMimeData>
#include <QTest>
#include <QToolTip>
#include <QWidget>
#include <algorithm>
#include <set>

#include "WinHtml/BrowserFeature.h"
#include "core/Ascii.h"

namespace mailer::winhtml {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class BrowserView : public testing::Test, public viewer::PartViewerHost {
protected:
    void SetUp() override {
        qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1"); // Tests may run as root.
        engine = LoadBrowserEngine(QCoreApplication::applicationDirPath() + "/..");
        ASSERT_TRUE(engine);
        view = CreateWinHtmlViewer(*engine, *this);
        view->GetView().resize(400, 300);
        view->GetView().show();
    }

    void TearDown() override { EXPECT_EQ(failures, 0) << "the renderer crashed"; }

    static bool Soon(const std::function<bool()>& condition) { return QTest::qWaitFor(condition, 60'000); }
    bool Show(const std::string& html) {
        view->LoadPart({.text = html + "<p>The end"});
        return Soon([&] { return view->GetText().ends_with("The end"); });
    }
    QColor ColorAt(int x, int y) { return view->GetView().grab().toImage().pixelColor(x, y); }
    bool IsRedAt(int x, int y) { return ColorAt(x, y) == Qt::red; }

    std::optional<std::string> RequestPicture(std::string_view address, const std::string&) override {
        requested.emplace(address);
        if (!address.starts_with("cid:") && !allowsRemote) return std::nullopt;
        QImage picture(pictureSize, QImage::Format_RGB32);
        picture.fill(pictureColor);
        QBuffer file;
        picture.save(&file, "PNG");
        return file.data().toStdString();
    }
    void FollowLink(const std::string& link) override { followed.push_back(link); }
    void ShowPopup(QPoint) override {}
    void SelectionChanged() override {}
    void StartSearch(const QString&) override {}
    void BrowserFailed() override { ++failures; }

    std::set<std::string> requested;
    std::vector<std::string> followed;
    bool allowsRemote = false;
    QColor pictureColor = Qt::red;
    QSize pictureSize{1, 1};
    int failures = 0;
    std::unique_ptr<BrowserEngine> engine;
    std::unique_ptr<viewer::TMsgPartViewer> view;
};

TEST_F(BrowserView, ADocumentReachesNothingButPicturesOfTheFrame) {
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ::listen(listener, 16);
    ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const std::string server = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    ASSERT_TRUE(Show(ReplaceAll(R"(<!--><!doctype html><meta http-equiv=refresh content="0;url=@/refresh">
        <link rel=prefetch href=@/a><link rel=preconnect href=@><link rel=stylesheet href=@/b>
        <style>@import url(http://x.test/c);</style><script src=@/d></script>
        <script>document.write('scripted')</script><iframe src=@/e></iframe><object data=@/f></object>
        <iframe srcdoc="<link rel=preconnect href=@>"></iframe><iframe src=file:///etc/passwd></iframe>
        <video src=@/g autoplay></video><img src=file:///etc/passwd><img src=@/seen.png>)",
                                "=@", "=" + server)));
    EXPECT_THAT(view->GetText(), testing::Not(HasSubstr("scripted")));
    ASSERT_TRUE(Show("Another one"));
    EXPECT_THAT(requested, ElementsAre(server + "/seen.png"));
    EXPECT_THAT(followed, ElementsAre());
    EXPECT_LT(::accept(listener, nullptr, nullptr), 0);
    ::close(listener);
}

// A request that is redirected twice crashes the engine, and the address of the second one is that of another
// document.
TEST_F(BrowserView, APictureOfAnotherDocumentIsNeverRequested) {
    ASSERT_TRUE(Show("<img src='lsp://9.mail.invalid/r/9/6369643a78'><img src='cid:own'>"));
    EXPECT_TRUE(Soon([&] { return requested.contains("cid:own"); }));
    EXPECT_THAT(requested, ElementsAre("cid:own"));

    for (int round = 0; round < 10; ++round) {
        const std::string name = "cid:" + std::to_string(round) + '.';
        std::string pictures;
        for (int i = 0; i < 30; ++i) pictures += "<img src='" + name + std::to_string(i) + "'>";
        view->LoadPart({.text = pictures});
        requested.clear();
        QTest::qWait(5 * round);
        EXPECT_THAT(requested, Each(StartsWith(name)));
    }
    EXPECT_TRUE(Show("The last one"));
}

TEST_F(BrowserView, ShowsOwnPicturesAtOnceAndRemoteOnesWhenTheyArrive) {
    ASSERT_TRUE(
        Show("<img src='cid:Logo@x' width=50 height=50><img src='https://x.test/a?b=1' width=50 height=50>"));
    EXPECT_TRUE(Soon([&] { return IsRedAt(30, 30); }));
    EXPECT_FALSE(IsRedAt(80, 30));
    allowsRemote = true;
    view->PicturesArrived();
    EXPECT_TRUE(Soon([&] { return IsRedAt(80, 30); }));
    EXPECT_THAT(requested, ElementsAre("cid:Logo@x", "https://x.test/a?b=1"));
}

// Many shops call the code on each ticket "cid:qrcode".
TEST_F(BrowserView, ShowsNoPictureOfAnEarlierMessageThatHadTheSameName) {
    const std::string html = "<img src=cid:qrcode width=50 height=50>";
    ASSERT_TRUE(Show(html));
    ASSERT_TRUE(Soon([&] { return IsRedAt(30, 30); }));
    pictureColor = Qt::blue;
    ASSERT_TRUE(Show(html));
    EXPECT_TRUE(Soon([&] { return ColorAt(30, 30) == Qt::blue; }));
}

TEST_F(BrowserView, FitsAPhotoIntoTheWindow) {
    pictureSize = {4000, 40};
    for (const auto& [html, fits] : {std::pair("<img src=cid:photo width=2000>", false),
                                     {"<img src=cid:photo>", true},
                                     {"<table><td><img src=cid:photo></table>", false},
                                     {"<div style='width: 50px; overflow: hidden'>"
                                      "<img src=cid:photo style='margin-left: -100px'></div>",
                                      true},
                                     {"<div style='padding-left: 21px; overflow-wrap: break-word'>"
                                      "<img src=cid:photo></div>",
                                      true}}) {
        ASSERT_TRUE(Show(html));
        EXPECT_TRUE(Soon([&] { return IsRedAt(30, 11) && IsRedAt(396, 11) == !fits; })) << html;
    }
    pictureSize = {40, 40};
    ASSERT_TRUE(Show("<div style='display: flex'><div><img src=cid:symbol></div><div>" +
                     std::string(3000, 'a') + "</div></div>"));
    EXPECT_TRUE(Soon([&] { return IsRedAt(40, 20); })) << "A symbol beside a long text keeps its size";
}

TEST_F(BrowserView, FindsSelectsAndScrollsToTheEnd) {
    ASSERT_TRUE(Show("<meta charset=koi8-r><b>Привет</b> world<div style='height: 900px'></div>"));
    for (const auto& [query, isThere] : {std::pair(viewer::FindQuery{.text = "привет"}, true),
                                         {{.text = "wor", .wholeWords = true}, false},
                                         {{.text = "w.*d", .isRegex = true}, true},
                                         {{.text = "absent"}, false}}) {
        std::optional<bool> found;
        view->Find(query, [&](bool result) { found = result; });
        ASSERT_TRUE(Soon([&] { return found.has_value(); }));
        EXPECT_EQ(*found, isThere) << query.text.toStdString();
    }
    view->SelectAll();
    EXPECT_TRUE(Soon([&] { return view->GetSelectedHtml().find("<b>Привет</b>") != std::string::npos; }));
    EXPECT_TRUE(Soon([&] { return view->Scroll(MessageView::Scroll::PageDown); }));
    EXPECT_TRUE(
        Soon([&] { return !view->Scroll(MessageView::Scroll::PageDown) && view->GetTextPosition() > 600; }));
}

// The hidden text, the line breaks and the entities differ between the page and its text.
TEST_F(BrowserView, StepsThroughTheMatchesOfAPattern) {
    ASSERT_TRUE(
        Show("<title>needle1</title>need<b>le5</b> <i style='display:none'>needle2</i>\n\n needle5&nbsp;"
             "<p>needle6<div style='height: 900px'></div><pre>  needles\n\tthe  needle\n</pre>"));
    const auto find = [&](const viewer::FindQuery& query) {
        std::optional<bool> found;
        view->Find(query, [&](bool result) { found = result; });
        return Soon([&] { return found.has_value(); }) && *found;
    };
    const auto shows = [&](const std::string& text, bool isBelow) {
        return Soon(
            [&] { return view->GetSelectedText() == text && (view->GetTextPosition() > 300) == isBelow; });
    };
    using enum viewer::FindStep;
    ASSERT_TRUE(find({.text = "NEEDLE[56]|the\\s+needle", .isRegex = true}));
    EXPECT_TRUE(shows("needle5", false));
    for (const auto& [step, text] : {std::pair(Next, "needle5"), {Next, "needle6"}, {Previous, "needle5"}}) {
        EXPECT_TRUE(view->FindAgain(step));
        EXPECT_TRUE(shows(text, false)) << text;
    }
    EXPECT_TRUE(view->FindAgain(Last));
    EXPECT_TRUE(shows("the  needle", true));
    EXPECT_TRUE(view->FindAgain(Next));
    EXPECT_TRUE(shows("needle5", false));
    EXPECT_TRUE(find({.text = "needle", .wholeWords = true}));
    EXPECT_TRUE(shows("needle", true));
    EXPECT_FALSE(find({.text = "needle(", .isRegex = true}));
    EXPECT_FALSE(view->FindAgain(Next));
}

TEST_F(BrowserView, GivesUpOnADocumentThatKeepsTheRendererBusy) {
    std::string html = "<style>";
    for (int i = 0; i < 3'000; ++i) html += "[a" + std::to_string(i) + "] ~ p {color: red}";
    html += "</style>";
    for (int i = 0; i < 50'000; ++i) html += "<p>x";
    view->LoadPart({.text = html});
    ASSERT_TRUE(Soon([&] { return failures > 0; }));
    failures = 0;
    EXPECT_TRUE(Show("The next message"));
}

TEST_F(BrowserView, ClickedLinksGoToTheFrame) {
    for (const auto& [link, target] :
         {std::pair("<a href='https://x.test/a'", "https://x.test/a"),
          {"<a href='mailto:ann@x.test'", "mailto:ann@x.test"},
          {"<a href='ann@x.test'", "mailto:ann@x.test"},
          {"<a href='www.x.test/a'", "http://www.x.test/a"},
          {"<a href='www.x.test:80@y.test'", "http://www.x.test:80@y.test"},
          {"<base href='https://base.test/'><a href='b' target=_blank", "https://base.test/b"}}) {
        followed.clear();
        ASSERT_TRUE(Show(std::string(link) + " style='display: block; height: 200px'>x</a>"));
        // Input is dropped until the page has been painted.
        ASSERT_TRUE(Soon([&, x = 20]() mutable {
            QWindow* input = view->GetView().windowHandle();
            QTest::mouseMove(input, {20 + ++x % 50, 50});
            QTest::mouseClick(input, Qt::LeftButton, {}, {20 + x % 50, 50});
            return QTest::qWaitFor([&] { return !followed.empty(); }, 500);
        }));
        EXPECT_EQ(followed.back(), target);
    }
}

TEST_F(BrowserView, APageWithAnAtSignIsNoMailAddress) {
    ASSERT_TRUE(
        Show("<style>a {display: block; height: 50px}</style><a href='tube.test/@ann'>a</a>"
             "<a href='leave?who=ann@x.test'>b</a><a href='https://x.test/c'>c</a>"));
    ASSERT_TRUE(Soon([&, x = 20]() mutable {
        QWindow* input = view->GetView().windowHandle();
        ++x;
        for (const int y : {30, 80, 130}) {
            QTest::mouseMove(input, {20 + x % 50, y});
            QTest::qWait(50);
            QTest::mouseClick(input, Qt::LeftButton, {}, {20 + x % 50, y});
        }
        return QTest::qWaitFor([&] { return followed.size() > 1; }, 500);
    }));
    EXPECT_THAT(followed, Each("https://x.test/c"));
}

TEST_F(BrowserView, ADoubleClickOpensALinkOnce) {
    ASSERT_TRUE(
        Show("<style>a {display: block; height: 100px}</style><a href='https://x.test/a'>a</a>"
             "<a href='https://x.test/b'>b</a>"));
    QWindow* input = view->GetView().windowHandle();
    int x = 20;
    const auto opens = [&](int y, const char* target) {
        // Input is dropped until the page has been painted.
        return Soon([&] {
            QTest::mouseMove(input, {20 + ++x % 50, y});
            QTest::mouseClick(input, Qt::LeftButton, {}, {20 + x % 50, y});
            return QTest::qWaitFor([&] { return !followed.empty() && followed.back() == target; }, 500);
        });
    };
    ASSERT_TRUE(opens(50, "https://x.test/a"));
    followed.clear();
    QTest::mouseDClick(input, Qt::LeftButton, {}, {30, 50});
    ASSERT_TRUE(opens(150, "https://x.test/b"));
    EXPECT_EQ(std::ranges::count(followed, "https://x.test/a"), 1);
}

TEST_F(BrowserView, ATapOpensALink) {
    ASSERT_TRUE(
        Show("<style>a {display: block; height: 100px}</style><a href='https://x.test/a'>a</a>"
             "<a href='https://x.test/b'>b</a>"));
    QPointingDevice* finger = QTest::createTouchDevice();
    QWindow* input = view->GetView().windowHandle();
    for (const auto& [y, target] : {std::pair(50, "https://x.test/a"), {150, "https://x.test/b"}}) {
        followed.clear();
        // Input is dropped until the page has been painted.
        ASSERT_TRUE(Soon([&] {
            QTest::touchEvent(input, finger).press(0, {50, y});
            QTest::qWait(50);
            QTest::touchEvent(input, finger).release(0, {50, y});
            // An earlier tap may be reported late.
            return QTest::qWaitFor([&] { return !followed.empty() && followed.back() == target; }, 500);
        })) << target;
    }
}

TEST_F(BrowserView, ShowsWhereALinkLeadsThatComesUnderTheRestingPointer) {
    QWidget& page = view->GetView();
    page.clearFocus(); // With the focus, the engine finds such a link by itself.
    const auto shows = [](const char* target) { return QToolTip::text().contains(target); };
    const std::string style = "<style>a {display: block; height: 500px}</style>";
    ASSERT_TRUE(Show(style + "<a href='https://x.test/a'>a</a><a href='https://x.test/b'>b</a>"));
    // Input is dropped until the page has been painted.
    ASSERT_TRUE(Soon([&, x = 20]() mutable {
        QCursor::setPos(page.mapToGlobal(QPoint(20 + ++x % 50, 50)));
        return QTest::qWaitFor([&] { return shows("x.test/a"); }, 100);
    }));
    QCoreApplication::processEvents(); // The last move may still be queued.
    QWheelEvent wheel({50, 50}, page.mapToGlobal(QPointF(50, 50)), {}, {0, -1200}, {}, {}, {}, false);
    QCoreApplication::sendEvent(page.childAt(50, 50), &wheel);
    EXPECT_TRUE(Soon([&] { return shows("x.test/b"); }));
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto hint = std::ranges::find_if(windows, [](QWidget* window) {
        return window->inherits("QTipLabel") && QToolTip::text() == static_cast<QLabel*>(window)->text();
    });
    ASSERT_NE(hint, windows.end());
    EXPECT_GT((*hint)->y(), page.mapToGlobal(QPoint(0, 200)).y()); // far from the text at the pointer
    ASSERT_TRUE(Show(style + "<a href='https://x.test/c'>c</a>"));
    EXPECT_TRUE(Soon([&] { return shows("x.test/c"); }));
}

TEST_F(BrowserView, ATitleDoesNotHideWhereALinkLeads) {
    ASSERT_TRUE(
        Show("<a style='display: block; height: 150px' href='http://evil.test/x'"
             " title='https://bank.example/login'>x</a>"
             "<div style='height: 150px' title='A word'>y</div>"));
    QWidget& page = view->GetView();
    for (const auto& [y, title, shown] :
         {std::tuple(75, "bank.example", "http://evil.test/x"), {225, "A word", "A word"}}) {
        // Input is dropped until the page has been painted.
        ASSERT_TRUE(Soon([&, x = 20]() mutable {
            QTest::mouseMove(page.windowHandle(), {20 + ++x % 50, y});
            return QTest::qWaitFor([&] { return page.toolTip().contains(title); }, 100);
        })) << title;
        QHelpEvent rest(QEvent::ToolTip, {30, y}, page.mapToGlobal(QPoint(30, y)));
        QCoreApplication::sendEvent(page.childAt(30, y), &rest);
        EXPECT_THAT(QToolTip::text().toStdString(), HasSubstr(shown));
    }
}

// Reading it can take many seconds if the program that owns it is busy.
TEST_F(BrowserView, NeverReadsTheClipboard) {
    struct Data final : QMimeData {
        explicit Data(int& reads) : reads(reads) {}
        bool hasFormat(const QString& format) const override { return ++reads, QMimeData::hasFormat(format); }
        QStringList formats() const override { return ++reads, QMimeData::formats(); }
        int& reads;
    };
    ASSERT_TRUE(Show("<div style='height: 200px'>x</div>"));
    int reads = 0;
    auto* data = new Data(reads);
    data->setText("text");
    QApplication::clipboard()->setMimeData(data);
    const int before = reads;
    QWindow* input = view->GetView().windowHandle();
    QTest::mouseClick(input, Qt::LeftButton, {}, {30, 50});
    QTest::mouseClick(input, Qt::MiddleButton, {}, {30, 50});
    for (const auto modifiers :
         {Qt::KeyboardModifiers(Qt::ControlModifier), Qt::ControlModifier | Qt::ShiftModifier})
        QTest::keyClick(input, Qt::Key_V, modifiers);
    QTest::keyClick(input, Qt::Key_Insert, Qt::ShiftModifier);
    // The renderer answers in the order of its input.
    view->SelectAll();
    EXPECT_TRUE(Soon([&] { return !view->GetSelectedHtml().empty(); }));
    EXPECT_EQ(reads, before);
    QApplication::clipboard()->clear();
}

TEST_F(BrowserView, LeavesEscapeToItsWindowUnlessAListIsOpen) {
    ASSERT_TRUE(Show("<select style='width: 200px; height: 100px'><option>One</select>"));
    QWidget* page = view->GetView().childAt(30, 50);
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, {});
    QCoreApplication::sendEvent(page, &escape);
    EXPECT_FALSE(escape.isAccepted());

    const auto findList = [&]() -> QWidget* {
        for (QWidget* child : view->GetView().findChildren<QWidget*>())
            if (child->isWindow() && child->isVisible()) return child;
        return nullptr;
    };
    QTest::mouseClick(view->GetView().windowHandle(), Qt::LeftButton, {}, {30, 50});
    ASSERT_TRUE(Soon(findList));
    QTest::keyClick(findList(), Qt::Key_Escape);
    EXPECT_TRUE(Soon([&] { return !findList(); }));
}

TEST_F(BrowserView, AClickOnThePreviousDocumentDoesNotCancelTheNextOne) {
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(Show("<a style='display: block; height: 200px' href='https://x.test/a'>x</a>"));
        followed.clear();
        const auto click = [&] {
            QTest::mouseClick(view->GetView().windowHandle(), Qt::LeftButton, {}, {30, 50});
        };
        ASSERT_TRUE(Soon([&, x = 0]() mutable {
            QTest::mouseMove(view->GetView().windowHandle(), {20 + ++x % 50, 50});
            click();
            return QTest::qWaitFor([&] { return !followed.empty(); }, 100);
        }));
        click();
        ASSERT_TRUE(Show("The next message")) << round;
    }
}

}
}
