#include "app/desktop/SplashWindow.h"

#include <gtest/gtest.h>

#include "support/TestData.h"

namespace mailer {
namespace {

TEST(Splash, ChoosesTheLayoutByTheTimeOfDay) {
    const TestFolder folder;
    const QString path = QString::fromStdString(folder.Path());
    QImage skin(40, 40, QImage::Format_RGB32);
    skin.fill(Qt::red);
    ASSERT_TRUE(skin.save(path + "/day.png"));
    const QByteArray xml = R"(<joxlogo><region id="a"><node/><node x="40"/><node y="40"/></region>
        <splash time="8:00-18:00" region="a" position="512;384"><skin file="day.png"/></splash>
        <splash><skin file="missing.png"/></splash></joxlogo>)";
    const SplashPicture day = DrawSplashLayout(xml, {path}, {12, 0});
    EXPECT_EQ(day.image.pixelColor(1, 1), QColor(Qt::red));
    EXPECT_EQ(day.position, QPoint(512, 384));
    EXPECT_TRUE(day.shape.contains(QPoint(5, 5)) && !day.shape.contains(QPoint(35, 35)));
    EXPECT_TRUE(DrawSplashLayout(xml, {path}, {20, 0}).image.isNull());
}

}
}
