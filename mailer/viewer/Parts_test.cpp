#include <gmock/gmock.h>

#include <QBuffer>
#include <QListWidget>
#include <QTest>

#include "store/config/Settings.h"
#include "support/TestData.h"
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

TEST(PictureCanvas, FitsLargePicturesAndCentresSmallOnes) {
    PictureCanvas canvas;
    canvas.resize(400, 300);
    canvas.show();
    canvas.SetPicture({QImage(100, 50, QImage::Format_RGB32)});
    EXPECT_EQ(canvas.PictureRect(), QRect(150, 125, 100, 50));
    canvas.SetPicture({QImage(1000, 500, QImage::Format_RGB32)});
    EXPECT_EQ(canvas.PictureRect(), QRect(0, 50, 400, 200));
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
