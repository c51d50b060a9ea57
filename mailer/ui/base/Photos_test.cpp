/*
 * Checks the placing of pictures in the photo box, the colours of a finished photo and the failure
 * on null pictures.
 */
#include "ui/base/Photos.h"

#include <gtest/gtest.h>

namespace mailer {
namespace {

TEST(Photos, FitIntoTheBoxOnSilver) {
    // The height shrinks from 640 to 144, the width from 480 to 108; the 12 columns left are
    // halved.
    EXPECT_EQ(FitRect({480, 640}, kPhotoBox), QRect(6, 0, 108, 144));
    EXPECT_EQ(FitRect({300, 300}, kPhotoBox), QRect(0, 12, 120, 120));
    EXPECT_EQ(FitRect({300, 0}, kPhotoBox), QRect(0, 0, 120, 144));

    QImage picture(300, 300, QImage::Format_RGB32);
    picture.fill(Qt::black);
    const QImage photo = QImage::fromData(QByteArray::fromStdString(*MakeContactPhoto(picture)), "jpeg");
    ASSERT_EQ(photo.size(), kPhotoBox);
    EXPECT_NEAR(qGray(photo.pixel(60, 4)), 192, 2);
    EXPECT_NEAR(qGray(photo.pixel(2, 72)), 0, 2);
    EXPECT_FALSE(MakeContactPhoto({}));
    EXPECT_FALSE(EncodeBitmapToJpeg({}));
}

}
}
