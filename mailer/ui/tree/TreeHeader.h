#pragma once

#include <QWidget>

namespace mailer {

class TXTreeView;

// The captions above a tree view: clicks sort, borders are dragged, captions too where columns may move.
class TreeHeader : public QWidget {
public:
    explicit TreeHeader(TXTreeView& view);

    QSize sizeHint() const override;
    void OpenMenu(QPoint globalPosition); // which columns are shown

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void leaveEvent(QEvent* event) override;
    bool event(QEvent* event) override;

private:
    enum class Action { None, Press, Resize, Move };

    QRect CellRect(int column) const;
    int ColumnAt(int x) const;    // -1 when there is none
    int BorderAt(int x) const;    // the column whose trailing border is there, or -1
    int InsertionAt(int x) const; // the position between columns that a dragged caption goes to
    int FromLeading(int x) const;
    int NeighbourToResize() const;
    // Moves the dragged border by a distance from where the drag began.
    void Resize(int distance);
    void PaintCell(QPainter& painter, int column);

    TXTreeView& view_;
    Action action_ = Action::None;
    int column_ = -1; // that the action is about
    int hot_ = -1;
    int startX_ = 0;
    int startWidth_ = 0;
    int neighbour_ = -1; // the column that gives and takes the width while resizing
    int neighbourWidth_ = 0;
};

}
