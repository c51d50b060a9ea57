#include <gmock/gmock.h>

#include <QBuffer>
#include <QListWidget>
#include <QRegularExpression>
#include <QTest>

#include "store/config/Settings.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"
#include "viewer/Security.h"
#include "viewer/parts/PartViewerTable.h"
#include "viewer/pictures/PictureCanvas.h"
#include "viewer/pictures/SmileyPicker.h"
#include "viewer/pictures/SmileySets.h"

namespace mailer::viewer {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST(PartViewerTable, TheFirstClassThatAcceptsWins) {
    const struct {
        AttachFields part;
        const char* expected;
        std::size_t size = 10;
    } cases[] = {
        {{.contentType = "text/plain"}, "TMsgHTMLPlainViewer"},
        {{.contentType = "text/plain"}, "TDefaultTextViewer", 102'400},
        {{.contentType = "text/plain"}, "TWMEPlainTextViewer", 102'401},
        {{.contentType = "text/plain", .charset = &Utf8Charset()}, "TMsgUniViewer"},
        {{.contentType = "text/enriched", .charset = &Utf8Charset()}, "TMsgEnrichedPlainViewer"},
        {{.fileName = "a.HTM"}, "TMsgWinHTMLViewer"},
        {{.fileName = "a.gif", .contentType = "image/png"}, "TMsgPngViewer"},
        {{.fileName = "a.gif"}, "TMsgGIFViewer"},
        {{.contentType = "message/delivery-status"}, "TMsgHTMLHeaderViewer"},
        {{.fileName = "a.ogg", .contentType = "audio/ogg"}, ""},
    };
    ViewOptions options;
    options.usesPlainView = false;
    options.usesBrowser = true;
    for (const auto& [fields, expected, size] : cases) {
        const Ref<TAttach> part = MakeRef<TAttach>(fields);
        part->body = BodyOfBytes(std::string(size, 'x'));
        const PartViewerClass* found = FindPartViewerClass(*part, options);
        EXPECT_EQ(found ? found->name : "", expected);
    }
}

TEST(PartViewerTable, AHeaderThatNoTextCarriesGetsATab) {
    ViewOptions options;
    options.showsHeaderBlock = true;
    const auto content =
        TMsgContentLoader().LoadFromMessage(ParseRFCMessage("Content-Type: text/html\r\nX: 1\r\n\r\n<p>"));
    const std::vector<PartTab> tabs = ListTabs(*content, options);
    ASSERT_EQ(tabs.size(), 2u);
    EXPECT_EQ(tabs[1].caption, "Headers");
    EXPECT_THAT(PreparePart(tabs[1], options).text, HasSubstr("X: 1"));
}

// Returns what the viewer shows first.
PreparedPart ShownFirst(const std::string& parts, const ViewOptions& options,
                        const std::string& type = "multipart/mixed") {
    const TMsgContentLoader loader(options.content);
    const auto content = loader.LoadFromMessage(
        ParseRFCMessage("Content-Type: " + type + "; boundary=b\r\n\r\n" + parts + "--b--\r\n"));
    return PreparePart(ListTabs(*content, options).front(), options);
}

TEST(PartViewerTable, TheFirstTabShowsTheWholeText) {
    const auto part = [](const std::string& type, const std::string& body) {
        return "--b\r\nContent-Type: " + type + "\r\n\r\n" + body + "\r\n";
    };
    const std::string photo = part("image/png; name=a.png", "x"), plain = part("text/plain", "one"),
                      html =
                          part("text/html", "<html><head><style>i{}</style></head><body>two</body></html>");
    const std::string versions =
        "--b\r\nContent-Type: multipart/alternative; boundary=c\r\n\r\n--c\r\n\r\n"
        "words\r\n--c\r\nContent-Type: text/html\r\n\r\n<b>two</b>\r\n--c--\r\n";
    ViewOptions options, plainOptions;
    plainOptions.content = ContentOptions::PlainText();
    const struct {
        std::string parts, expected;
        const ViewOptions& options;
    } cases[] = {
        {plain + photo + part("text/plain", "two"), "^one\n+two", options},
        {photo + html + photo + part("text/html", "three"), "<style>.*two.*three.*</body>", options},
        {html + photo + part("text/plain", "> <three>"), "two.*&gt; &lt;three&gt;.*</body>", options},
        {plain + html, "one.*<style>.*<body>.*two", options}, // A notice leaves the styles alone.
        {plain + versions, "one.*<b>two</b>", options},
        {plain + versions, "^one\n+words", plainOptions},
        {plain + part("text/html", "<b>two</b>"), "^one\n+two", plainOptions},
    };
    for (const auto& c : cases) {
        std::string text = ShownFirst(c.parts, c.options).text;
        std::erase(text, '\r');
        EXPECT_TRUE(QRegularExpression(c.expected.c_str(), QRegularExpression::DotMatchesEverythingOption)
                        .match(text.c_str())
                        .hasMatch())
            << c.expected << "\n"
            << text;
    }
}

TEST(PartViewerTable, ADocumentBelowANoticeKeepsTheStyleOfItsBody) {
    const std::string text =
        ShownFirst(
            "--b\r\n\r\nnotice\r\n--b\r\nContent-Type: text/html\r\n\r\n"
            "<style>body{color:red}</style><body bgcolor=navy style='color:white'>two\r\n",
            {})
            .text;
    EXPECT_THAT(text, HasSubstr("}</style><style>body{color:white}</style><body bgcolor=navy data-style="));
}

TEST(PartViewerTable, AnInvitationBeginsWithItsTimeAndPlace) {
    const std::string calendar =
        "--b\r\nContent-Type: text/calendar\r\n\r\nBEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:Chess\r\n"
        "LOCATION:Room 1\r\nDESCRIPTION:\\n___\\nBring boards\\nand "
        "clocks\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n";
    for (const std::string type : {"plain", "html"})
        for (const std::string text : {"Hello", "Bring boards", "Bring boards and clocks!"}) {
            const std::string shown =
                ShownFirst("--b\r\nContent-Type: text/" + type + "\r\n\r\n" + text + "\r\n" + calendar, {},
                           "multipart/alternative")
                    .text;
            const std::size_t place = shown.find("Room 1");
            EXPECT_LT(place, shown.rfind(text)) << shown;
            // Only a description that the whole text repeats is left out.
            EXPECT_TRUE(shown.find("clocks") != shown.npos && shown.find("clocks") == shown.rfind("clocks"))
                << shown;
        }
}

TEST(MailPicture, RefusesHugePicturesAndOnesThatCanNameFiles) {
    const auto problemOf = [](const QByteArray& bytes) {
        const Result<MailPicture> picture = DecodeMailPicture(bytes);
        return picture ? "" : picture.error().text;
    };
    EXPECT_THAT(
        problemOf(QByteArray::fromHex("474946383961 60ea 60ea 000000 2c 0000 0000 60ea 60ea 00 02 00 3b")),
        HasSubstr("too large"));
    EXPECT_THAT(problemOf("<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>"),
                HasSubstr("format"));
}

// The little-endian numbers of a file.
template <class Number>
QByteArray BytesOf(const std::vector<Number>& numbers) {
    return {reinterpret_cast<const char*>(numbers.data()), qsizetype(numbers.size() * sizeof(Number))};
}

TEST(MailPicture, PaintsWmfPictures) {
    const auto record = [](const std::vector<std::uint16_t>& fields) {
        const auto size = std::uint16_t(fields.size() + 2);
        return BytesOf<std::uint16_t>({size, 0}) + BytesOf(fields);
    };
    const QByteArray header = BytesOf<std::uint16_t>({1, 9, 0x300, 0, 0, 2, 0, 0, 0});
    const QByteArray shapes =
        record({0x02FC, 0, 0x00FF, 0, 0}) + record({0x02FA, 5, 0, 0, 0, 0}) + record({0x012D, 0}) +
        record({0x012D, 1}) + record({0x041B, 480, 480, 0, 0}) +
        // A blue bitmap of one pixel, stretched.
        record({0x0F43, 0x0020, 0x00CC, 0, 1, 1, 0, 0, 480, 240, 0, 720, 40, 0, 1, 0,      1,
                0,      1,      24,     0, 0, 0, 0, 0, 0,   0,   0, 0,   0,  0, 0, 0x00FF, 0}) +
        record({0});
    const QByteArray placeable = BytesOf<std::uint16_t>({0xCDD7, 0x9AC6, 0, 0, 0, 960, 480, 960, 0, 0, 0});
    const QByteArray window = record({0x020C, 480, 960});
    for (const QByteArray& file : {placeable + header + shapes, header + window + shapes}) {
        const Result<MailPicture> picture = DecodeMailPicture(file);
        ASSERT_TRUE(picture);
        const QSize size = picture->pixels.size();
        EXPECT_EQ(size.width(), 2 * size.height());
        const auto at = [&](int x) {
            return picture->pixels.pixel(size.width() * x / 10, size.height() / 3);
        };
        EXPECT_EQ(at(2), qRgb(255, 0, 0));
        EXPECT_EQ(at(6), qRgb(255, 255, 255));
        EXPECT_EQ(at(9), qRgb(0, 0, 255));
    }
    EXPECT_EQ(DecodeMailPicture(placeable + header + shapes)->pixels.size(), QSize(96, 48));
    EXPECT_FALSE(DecodeMailPicture(placeable + header + record({0})));
    EXPECT_FALSE(DecodeMailPicture(placeable));
}

TEST(MailPicture, PaintsEmfPictures) {
    const auto record = [](std::uint32_t type, const std::vector<std::uint32_t>& fields) {
        return BytesOf<std::uint32_t>({type, std::uint32_t(4 * fields.size() + 8)}) + BytesOf(fields);
    };
    // One inch of a screen with 96 pixels per inch.
    const QByteArray header = record(
        1, {0, 0, 95, 47, 0, 0, 2540, 1270, 0x464D4520, 0x10000, 0, 0, 0, 0, 0, 0, 9600, 9600, 2540, 2540});
    const QByteArray picture = header + record(39, {1, 0, 0x00FF00, 0}) + record(37, {1}) +
                               record(37, {0x80000008}) + record(59, {}) + record(27, {0, 0}) +
                               record(54, {48, 0}) + record(54, {48, 48}) + record(54, {0, 48}) +
                               record(61, {}) + record(60, {}) + record(62, {0, 0, 0, 0}) +
                               record(30, {48, 0, 72, 48}) + record(43, {0, 0, 96, 48});
    const Result<MailPicture> painted = DecodeMailPicture(picture + record(14, {0, 0, 20}));
    ASSERT_TRUE(painted);
    EXPECT_EQ(painted->pixels.size(), QSize(96, 48));
    EXPECT_EQ(painted->pixels.pixel(10, 10), qRgb(0, 255, 0));
    EXPECT_EQ(painted->pixels.pixel(60, 20), qRgb(0, 255, 0));
    EXPECT_EQ(painted->pixels.pixel(90, 20), qRgb(255, 255, 255));
    // Only comments, as in files of a newer format.
    EXPECT_FALSE(DecodeMailPicture(header + record(70, {4, 0x2B464D45}) + record(14, {0, 0, 20})));
}

TEST(PictureCanvas, FitsLargePicturesAndCentresSmallOnes) {
    PictureCanvas canvas;
    canvas.resize(400, 300);
    canvas.show();
    canvas.SetPicture({QImage(100, 50, QImage::Format_RGB32)});
    EXPECT_EQ(canvas.PictureRect(), QRect(150, 125, 100, 50));
    canvas.SetPicture({QImage(1000, 500, QImage::Format_RGB32)});
    EXPECT_EQ(canvas.PictureRect(), QRect(0, 50, 400, 200));
}

TEST(PictureCanvas, KeepsTheMiddleInItsPlaceWhileZooming) {
    PictureCanvas canvas;
    canvas.resize(400, 300);
    canvas.show();
    canvas.SetPicture({QImage(1000, 500, QImage::Format_RGB32)});
    const QPoint middle = canvas.PictureRect().center();
    for (const double scale : {0.5, 1.0, 2.0}) {
        canvas.SetScale(scale);
        EXPECT_LE((canvas.PictureRect().center() - middle).manhattanLength(), 20) << scale;
    }
}

// Such a picture stays centred until it is as wide as the view.
TEST(PictureCanvas, BringsTheSpotUnderThePointerBackInAPortrait) {
    PictureCanvas canvas;
    canvas.resize(400, 300);
    canvas.show();
    canvas.SetPicture({QImage(500, 1000, QImage::Format_RGB32)});
    const auto spot = [&](const QPoint& point) {
        return QPointF(point - canvas.PictureRect().topLeft()) / canvas.Scale();
    };
    const QPoint face = canvas.PictureRect().topLeft() + QPoint(50, 100);
    QTest::mouseMove(canvas.viewport(), face);
    ASSERT_TRUE(WaitUntil([&] { return canvas.viewport()->underMouse(); }));
    const QPointF before = spot(face);
    for (const double scale : {0.5, 1.0, 2.0}) canvas.SetScale(scale);
    EXPECT_LE((spot(face) - before).manhattanLength(), 5);
}

TEST(Resample, AveragesFineStripes) {
    QImage stripes(64, 64, QImage::Format_RGB32);
    for (int at = 0; at < 64 * 64; ++at)
        stripes.setPixel(at % 64, at / 64, at % 2 ? qRgb(200, 0, 0) : qRgb(0, 0, 100));
    for (const StretchFilter filter :
         {StretchFilter::Linear, StretchFilter::Spline, StretchFilter::Lanczos, StretchFilter::Mitchell})
        EXPECT_EQ(Resample(stripes, 0.25, {4, 4, 12, 12}, filter).pixel(3, 11), qRgb(100, 0, 50));
    EXPECT_EQ(Resample(stripes, 4, {0, 0, 256, 256}, StretchFilter::Nearest).pixel(255, 255),
              qRgb(200, 0, 0));
}

TEST(SmileyPicker, HandsOverThePickedSmiley) {
    EXPECT_EQ(SmileyGridOf(36), QSize(6, 6));
    EXPECT_EQ(SmileyGridOf(37), QSize(7, 6));
    EXPECT_EQ(SmileyGridOf(145), QSize(12, 13));

    const TestFolder folder;
    Settings settings;
    TRogInfo picked;
    QWidget* popup = ShowSmileyPicker(SmileySets(settings, folder / "", folder / ""), settings, true, nullptr,
                                      [&](const TRogInfo& smiley, bool) { picked = smiley; });
    QTest::keyClick(popup->findChild<QListWidget*>(), Qt::Key_Right);
    QTest::keyClick(popup->findChild<QListWidget*>(), Qt::Key_Return);
    EXPECT_EQ(picked.text, ";)");
    EXPECT_THAT(picked.picture, ::testing::StartsWith("\x89PNG"));
}

class Signature final : public TMailSecurityObject {
public:
    explicit Signature(SignatureState state) : state_(state) {}
    std::string GetTitle() const override { return {}; }
    SignatureState GetSignatureState() const override { return state_; }

private:
    const SignatureState state_;
};

TEST(PartViewerTable, NoForeignTextPassesForAPartOfASignedOne) {
    const auto content = TMsgContentLoader().LoadFromMessage(
        ParseRFCMessage("Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nsigned\r\n--b\r\n\r\n"
                        "foreign\r\n--b--\r\n"));
    EXPECT_THAT(PreparePart(ListTabs(*content, {}).front(), {}).text, HasSubstr("foreign"));
    content->Parts()[0]->security.push_back(MakeRef<Signature>(SignatureState::Valid));
    EXPECT_THAT(PreparePart(ListTabs(*content, {}).front(), {}).text, Not(HasSubstr("foreign")));
}

TEST(SecurityGlyphs, AreValidOnlyIfEverySignatureIs) {
    using enum SignatureState;
    for (const auto& [second, overlay] : {std::pair(Valid, "ovrValid"),
                                          {Expired, "ovrExpired"},
                                          {Unknown, "ovrUnknown"},
                                          {CantVerify, "ovrCantVerify"},
                                          {Invalid, "ovrInvalid"}})
        EXPECT_THAT(SecurityGlyphsOf({MakeRef<Signature>(Valid), MakeRef<Signature>(second)}),
                    ElementsAre("bkgMessage", overlay));
}

}
}
