#pragma once

#include <array>
#include <functional>

#include "ui/visual/VisualControl.h"

namespace mailer::viewer {

// A ruler along one side of a page, on which the user drags the two margins of that direction. It is as long
// as the page image.
class PageRuler final : public visual::TVisualControl {
public:
    // In inches, each from its own end of the ruler.
    struct Margins {
        double near = 0, far = 0;
        bool operator==(const Margins&) const = default;
    };

    // While a margin is dragged, a guide line is shown on `pageImage`.
    PageRuler(Qt::Orientation orientation, QWidget& pageImage, QWidget* parent);

    void SetPage(double inches, Margins margins);
    Margins GetMargins() const { return margins_; }

    // Called after the user has moved a margin.
    std::function<void()> onChange;

protected:
    void LayOutObjects() override;
    void DoObjectMouse(visual::TVisualObj& object, QPoint point, MouseKind kind) override;
    void paintEvent(QPaintEvent* event) override;
    bool event(QEvent* event) override;

private:
    enum Mark { Near, Far };

    int Length() const { return isHorizontal_ ? width() : height(); }
    double Scale() const { return Length() / inches_; }
    QRect Span(int from, int length) const;
    void PlaceMarks();
    void Follow(int coordinate);
    void EndDrag();

    const bool isHorizontal_;
    double inches_ = 1;
    Margins margins_;
    std::array<int, 2> positions_{}; // in pixels, each from its own end
    std::array<visual::TVisBoxColor*, 2> boxes_{}, grips_{};
    std::optional<Mark> dragged_;
    QWidget* guide_;
};

}
