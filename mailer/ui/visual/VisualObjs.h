#pragma once

#include <QPolygonF>
#include <QRect>
#include <cstdint>
#include <memory>
#include <vector>

#include "ui/visual/Styles.h"

class QPainter;

// A tree of drawn objects that have no widgets of their own. A TVisualControl hosts it.
//
//     auto& cell = Root().Add<TVisText>(dayTag);
//     cell.SetBounds({x, y, width, height});
//     cell.SetText(number);
//
// Every setter repaints what it changes. Main thread only.
namespace mailer::visual {

class TVisualBox;
class TVisualControl;

class TVisualObj {
public:
    using Tag = std::int32_t;
    // Only the layers from 0 to this one are painted. Higher ones are painted later and hit first.
    static constexpr int kTopLayer = 998;

    // Only objects with a tag other than 0, and boxes, receive the mouse.
    explicit TVisualObj(Tag tag = 0, int layer = 2) : tag_(tag), layer_(layer) {}
    TVisualObj(const TVisualObj&) = delete;
    TVisualObj& operator=(const TVisualObj&) = delete;
    virtual ~TVisualObj();

    Tag GetTag() const { return tag_; }

    // In the coordinates of the parent box.
    const QRect& Bounds() const { return bounds_; }
    void SetBounds(const QRect& bounds);
    void SetSize(QSize size) { SetBounds({bounds_.topLeft(), size}); }
    void MoveTo(QPoint position) { SetBounds({position, bounds_.size()}); }

    TVisualBox* Parent() const { return parent_; }
    TVisualControl* GetControl() const { return control_; }
    // These two return coordinates of the control. The rectangle is empty if nothing of the object shows.
    QPoint GetAbsolutePos() const;
    QRect GetVisibleRect() const;

    void Invalidate() const;

    // Paints in the object's own coordinates. The painter is clipped to `area`.
    virtual void Paint(QPainter& painter, const QRect& area) const = 0;

protected:
    QRect OwnRect() const { return {{}, bounds_.size()}; }
    // Called once the object is in a control's tree.
    virtual void Placed() {}

private:
    friend TVisualBox;
    friend TVisualControl;

    Tag tag_;
    int layer_;
    QRect bounds_{0, 0, 0, 0};
    TVisualBox* parent_ = nullptr;
    TVisualControl* control_ = nullptr;
};

// A container with a background and a border. It starts with the control's default box style.
class TVisualBox : public TVisualObj {
public:
    explicit TVisualBox(Tag tag = 0) : TVisualObj(tag, 150) {}

    // Creates a child, which the box owns. The box must be in a control's tree.
    template <class Object, class... Arguments>
    Object& Add(Arguments&&... arguments) {
        return static_cast<Object&>(Adopt(std::make_unique<Object>(std::forward<Arguments>(arguments)...)));
    }
    // Destroys the children. A mouse handler may call it, also for the object of its event.
    void Clear();

    void SetStyle(const TBoxStyleInfo& style);

    // Returns the object at `point`, or this box, and makes `point` relative to it. The highest layer wins,
    // and within a layer the child that was added first.
    TVisualObj& ObjectAt(QPoint& point, bool taggedOnly);

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    friend TVisualControl;

    TVisualObj& Adopt(std::unique_ptr<TVisualObj> child);
    void Placed() override;
    void PaintBorder(QPainter& painter) const;

    Shared<TBoxStyleInfo> style_;
    std::vector<std::unique_ptr<TVisualObj>> children_;
};

// A filled rectangle.
class TVisBoxColor : public TVisualObj {
public:
    using TVisualObj::TVisualObj;

    const QColor& Colour() const { return colour_; }
    void SetColour(const QColor& colour);

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    QColor colour_ = Qt::black;
};

// A one-pixel frame with softened corners. It starts with the control's default border style.
class TVisBorderBox : public TVisualObj {
public:
    using TVisualObj::TVisualObj;

    void SetStyle(const TBorderStyleInfo& style);

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    void Placed() override;

    Shared<TBorderStyleInfo> style_;
};

// A shape that changes its colour under the mouse. Its whole rectangle takes clicks.
class TVisClickObj : public TVisualObj {
public:
    enum class State { Normal, Hover, Pressed };

    explicit TVisClickObj(Tag tag = 0) : TVisualObj(tag, 10) {}

    // The polygon is in the object's own coordinates.
    void SetShape(const QPolygonF& shape);
    State GetState() const { return state_; }
    void SetState(State state);

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    void Placed() override;

    QPolygonF shape_;
    struct {
        QColor normal, hover, pressed;
    } colours_; // those of the control's palette
    State state_ = State::Normal;
};

}
