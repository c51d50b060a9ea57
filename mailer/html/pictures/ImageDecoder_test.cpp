#include "html/pictures/ImageDecoder.h"

#include <gtest/gtest.h>

#include <QBuffer>
#include <QCoreApplication>
#include <QPainter>
#include <QtEndian>

#include "support/WaitUntil.h"

namespace mailer::html {
namespace {

QByteArray Encode(const QImage& image, const char* format) {
    QBuffer buffer;
    image.save(&buffer, format);
    return buffer.data();
}

QImage Filled(QSize size, QColor color) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(color);
    return image;
}

// Returns the colour that the picture draws, or an invalid one.
QColor Drawn(TImageAbstract& picture, QSize size = {4, 4}) {
    QImage canvas = Filled({1, 1}, Qt::white);
    QPainter painter(&canvas);
    return picture.Draw(painter, QRectF({}, size)) ? canvas.pixelColor(0, 0) : QColor();
}

template <class Condition>
bool RunUntil(Condition condition) {
    return WaitUntil([&] {
        QCoreApplication::processEvents();
        return condition();
    });
}

// One pixel that alternates between red and blue forever.
const QByteArray kBlinking = QByteArray::fromHex(
    "474946383961 0100 0100 800000 ff0000 0000ff 21ff0b4e45545343415045322e300301000000"
    "21f9040002000000 2c000000000100010000 0202440100 21f9040002000000 2c000000000100010000 02024c0100 3b");

TEST(ImageDecoder, DecodesAfterTheFirstDrawing) {
    TImageDecoder decoder;
    const TImageAbstract* ready = nullptr;
    QObject::connect(&decoder, &TImageDecoder::PictureReady, [&](const auto* picture) { ready = picture; });
    for (const char* format : {"png", "bmp", "jpeg"}) {
        const auto picture = decoder.DecodeStream(Encode(Filled({30, 20}, Qt::black), format));
        ASSERT_TRUE(picture) << format;
        EXPECT_EQ((*picture)->Size(), QSize(30, 20));
        ready = nullptr;
        EXPECT_FALSE(Drawn(**picture).isValid());
        ASSERT_TRUE(RunUntil([&] { return ready == picture->get(); }));
        EXPECT_EQ(Drawn(**picture), QColor(Qt::black));
    }
}

TEST(ImageDecoder, RefusesWhatItMustNotDecode) {
    TImageDecoder decoder(true);
    for (const char* bytes :
         {"", "BM", "GIF89a", "<svg xmlns='http://www.w3.org/2000/svg' width='1' height='1'/>"})
        EXPECT_FALSE(decoder.DecodeStream(bytes)) << bytes;

    QByteArray huge = kBlinking;
    for (const int offset : {6, 8}) qToLittleEndian<quint16>(30'000, huge.data() + offset);
    huge.replace(QByteArray::fromHex("2c0000000001000100"), QByteArray::fromHex("2c0000000030753075"));
    const auto refused = decoder.DecodeStream(huge);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, ErrorKind::Invalid);

    const QByteArray png = Encode(Filled({300, 300}, Qt::red), "png");
    const auto cut = decoder.DecodeStream(png.left(png.size() / 2));
    ASSERT_TRUE(cut);
    EXPECT_FALSE(Drawn(**cut).isValid());
    EXPECT_TRUE((*cut)->IsBroken());
}

TEST(ImageDecoder, DecodesBitmapsFromTopToBottom) {
    QByteArray bitmap = Encode(Filled({3, 2}, Qt::red), "bmp");
    qToLittleEndian<qint32>(-2, bitmap.data() + 22);
    TImageDecoder decoder(true);
    const auto picture = decoder.DecodeStream(bitmap);
    ASSERT_TRUE(picture);
    EXPECT_EQ((*picture)->Size(), QSize(3, 2));
    EXPECT_EQ(Drawn(**picture), QColor(Qt::red));
}

TEST(ImageDecoder, PlaysAnimations) {
    TImageDecoder decoder;
    const auto picture = decoder.DecodeStream(kBlinking);
    ASSERT_TRUE(picture);
    for (const QColor color : {Qt::red, Qt::blue, Qt::red, Qt::blue})
        ASSERT_TRUE(RunUntil([&] { return Drawn(**picture) == color; }));
}

TEST(ImageDecoder, DropsTheLongestUnusedPixelsAndDecodesThemAgain) {
    constexpr QSize kSize(2000, 2000);
    const QByteArray bytes = Encode(Filled(kSize, Qt::red), "bmp");
    TImageDecoder decoder;
    std::vector<std::shared_ptr<TImageAbstract>> pictures;
    for (qint64 pixels = 0; pixels <= TImageDecoder::kPixelBudget; pixels += kSize.width() * kSize.height()) {
        pictures.push_back(*decoder.DecodeStream(bytes));
        ASSERT_TRUE(RunUntil([&] { return Drawn(*pictures.back(), kSize).isValid(); }));
    }
    EXPECT_TRUE(Drawn(*pictures[1], kSize).isValid());
    EXPECT_FALSE(Drawn(*pictures[0], kSize).isValid());
    EXPECT_TRUE(RunUntil([&] { return Drawn(*pictures[0], kSize) == Qt::red; }));
}

TEST(ImageDecoder, TilesFromAnOffset) {
    QImage tile = Filled({2, 1}, Qt::red);
    tile.setPixelColor(1, 0, Qt::blue);
    TImageDecoder decoder(true);
    QImage canvas = Filled({5, 1}, Qt::white);
    QPainter painter(&canvas);
    ASSERT_TRUE(
        (*decoder.DecodeStream(Encode(tile, "png")))->DrawTiledImage(painter, {2, 0, 3, 1}, {2, 1}, {1, 0}));
    int x = 0;
    for (const QColor color : {Qt::white, Qt::white, Qt::blue, Qt::red, Qt::blue})
        EXPECT_EQ(canvas.pixelColor(x++, 0), color);
}

}
}
