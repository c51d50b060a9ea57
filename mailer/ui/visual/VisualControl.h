#pragma once

#include <QWidget>

#include "ui/visual/VisualObjs.h"

namespace mailer::visual {

// A widget that paints a tree of visual objects and routes the left mouse button to them.
class TVisualControl : public QWidget {
public:
    enum class MouseKind {
        Move,
        Down,
        Up,    // For the object that was pressed, wherever the pointer is now.
        Click, // Follows Up if the pointer has hardly moved.
    };

    explicit TVisualControl(QWidget* parent = nullptr);
    ~TVisualControl() override;

    // The root always has the size of the widget.
    TVisualBox& Root() const { return *root_; }

    // The styles that new objects start with. They follow the widget's palette and font.
    TBoxStyleInfo DefaultBoxStyle() const;
    TTextStyleInfo DefaultTextStyle() const;
    TBorderStyleInfo DefaultBorderStyle() const;

protected:
    // `object` is the root where no tagged object is hit. `point` is relative to the object.
    virtual void DoObjectMouse(TVisualObj& /*object*/, QPoint /*point*/, MouseKind) {}
    // Called after the size, palette, font or locale has changed, to place and colour the objects.
    virtual void LayOutObjects() {}

    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    friend TVisualObj;

    void Forget(const TVisualObj& object);
    void SetHover(TVisualObj* object);

    TVisualObj *hover_ = nullptr, *pressed_ = nullptr;
    QPoint pressPoint_;
    std::unique_ptr<TVisualBox> root_;
};

}
