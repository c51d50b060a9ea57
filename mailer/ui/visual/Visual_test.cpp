#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QTest>

#include "ui/visual/VisText.h"
#include "ui/visual/VisualControl.h"

namespace mailer::visual {
namespace {

using Kind = TVisualControl::MouseKind;
using testing::ElementsAre;
using testing::Pair;

struct Control : TVisualControl {
    Control() {
        resize(100, 100);
        show();
    }
    void DoObjectMouse(TVisualObj& object, QPoint, MouseKind kind) override {
        if (kind != Kind::Move) events.emplace_back(object.GetTag(), kind);
        if (kind == clearsOn) Root().Clear();
    }
    TVisBoxColor& AddBox(TVisualBox& parent, int tag, int layer, const QRect& bounds, const QColor& colour) {
        auto& box = parent.Add<TVisBoxColor>(tag, layer);
        box.SetBounds(bounds);
        box.SetColour(colour);
        return box;
    }
    QColor At(int x, int y) { return grab().toImage().pixelColor(x, y); }

    std::vector<std::pair<int, Kind>> events;
    std::optional<Kind> clearsOn;
};

TEST(VisualObjects, LayersDecideWhatIsPaintedAndHit) {
    Control control;
    TVisualBox& root = control.Root();
    control.AddBox(root, 1, 5, {0, 0, 20, 20}, Qt::red);
    control.AddBox(root, 2, 5, {0, 0, 30, 20}, Qt::green);
    control.AddBox(root, 3, 2, {0, 0, 40, 20}, Qt::blue);
    control.AddBox(root, 0, 9, {50, 0, 10, 20}, Qt::cyan);
    control.AddBox(root, 4, 999, {60, 0, 10, 20}, Qt::cyan);
    control.AddBox(root, 5, -1, {70, 0, 10, 20}, Qt::cyan);
    const QColor empty = control.palette().color(QPalette::Base);
    for (const auto& [x, tag, colour] : std::vector<std::tuple<int, int, QColor>>{
             {5, 1, Qt::green}, {35, 3, Qt::blue}, {55, 0, Qt::cyan}, {65, 4, empty}, {75, 0, empty}}) {
        QPoint point(x, 5);
        EXPECT_EQ(root.ObjectAt(point, true).GetTag(), tag) << x;
        EXPECT_EQ(control.At(x, 5), colour) << x;
    }
}

TEST(VisualObjects, ChildrenStayInsideTheBorderOfTheirBox) {
    Control control;
    auto& box = control.Root().Add<TVisualBox>();
    box.SetBounds({10, 10, 40, 40});
    box.SetStyle({BorderKind::Bevel, {4, 4, 4, 4}, {Qt::red, Qt::green, Qt::blue, Qt::cyan}});
    const TVisBoxColor& child = control.AddBox(box, 7, 2, {20, 0, 90, 90}, Qt::yellow);
    EXPECT_EQ(child.GetVisibleRect(), QRect(30, 10, 20, 40));
    EXPECT_EQ(control.At(35, 30), Qt::yellow);
    EXPECT_EQ(control.At(35, 11), Qt::green);
    EXPECT_EQ(control.At(48, 30), Qt::blue);
    EXPECT_NE(control.At(55, 30), Qt::yellow);
    QPoint point(35, 30);
    EXPECT_EQ(&control.Root().ObjectAt(point, true), &child);
    EXPECT_EQ(point, QPoint(5, 20));
}

TEST(VisualObjects, AClickNeedsAStillPointerAndALivingObject) {
    Control control;
    control.Root().Add<TVisClickObj>(1).SetBounds({0, 0, 50, 50});
    const auto drag = [&](int distance) {
        control.events.clear();
        QTest::mousePress(&control, Qt::LeftButton, {}, {10, 10});
        QTest::mouseRelease(&control, Qt::LeftButton, {}, {10 + distance, 10});
        return control.events;
    };
    EXPECT_THAT(drag(2), ElementsAre(Pair(1, Kind::Down), Pair(1, Kind::Up), Pair(1, Kind::Click)));
    EXPECT_THAT(drag(3), ElementsAre(Pair(1, Kind::Down), Pair(1, Kind::Up)));
    control.clearsOn = Kind::Up;
    EXPECT_THAT(drag(0), ElementsAre(Pair(1, Kind::Down), Pair(1, Kind::Up)));
}

}
}
