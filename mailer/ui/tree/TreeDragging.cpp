#include <QDrag>
#include <QDropEvent>
#include <QMimeData>
#include <QScrollBar>
#include <QUrl>
#include <algorithm>

#include "ui/tree/XTreeView.h"

// Drag and drop for the tree view.
namespace mailer {

namespace {

constexpr int kHoverPause = 500;  // ms until a node under the mouse opens
constexpr int kScrollPause = 100; // ms for each row at the upper and lower edge
constexpr int kScrollEdge = 8;    // pixels; less than half a row, so that every row can be a target
constexpr int kReaction = 200;    // ms that a user needs to respond to a row that has come under the mouse
constexpr int kPictureWidth = 320;

// Returns -1 if the point is within this distance of the upper edge, 1 at the lower edge, and otherwise 0.
int FindEdge(QPointF point, int height, int distance) {
    return point.y() < distance ? -1 : point.y() >= height - distance ? 1 : 0;
}

}

void TXTreeView::StartDragging() {
    const QRect row = GetCellRect(press_.hit.node, -1);
    press_ = {};
    std::unique_ptr<QMimeData> data = makeDragData ? makeDragData() : std::make_unique<QMimeData>();
    if (!data) return;
    if (data->formats().isEmpty())
        data->setData("application/x-tree-nodes", "\n"); // an empty drag never starts
    auto* drag = new QDrag(this);
    drag->setMimeData(data.release());
    drag->setPixmap(viewport()->grab(row.intersected({0, 0, kPictureWidth, viewport()->height()})));
    drag->exec(Qt::CopyAction | Qt::MoveAction | Qt::LinkAction, Qt::MoveAction);
}

TreeDrop TXTreeView::DropAt(const QDropEvent& event) {
    TreeDrop at;
    const QPoint point = event.position().toPoint();
    at.node = GetNodeAt(point).node;
    at.source = qobject_cast<TXTreeView*>(event.source());
    at.hasUrls = !at.source && event.mimeData()->hasUrls();
    at.keys = event.modifiers();
    if (!event.source() || (event.type() == QEvent::Drop && !at.source))
        for (const QUrl& url : event.mimeData()->urls())
            if (url.isLocalFile()) at.files << url.toLocalFile();
    at.proposed = at.source && !(at.keys & Qt::ControlModifier) ? Qt::MoveAction : Qt::CopyAction;
    if (reordering_ && at.node) {
        const QRect row = GetCellRect(at.node, -1);
        const int edge = std::max(2, row.height() / 4);
        if (point.y() < row.top() + edge) at.place = TreeDrop::Place::Before;
        if (point.y() > row.bottom() - edge) at.place = TreeDrop::Place::After;
    }
    return at;
}

void TXTreeView::AskDrop(QDropEvent& event) {
    const TreeDrop at = DropAt(event);
    const Qt::DropAction action = acceptDrop ? acceptDrop(at) : Qt::IgnoreAction;
    event.setDropAction(action);
    event.setAccepted(action != Qt::IgnoreAction);
    if (at.node != dropTarget_.node) {
        hoverTimer_.start(kHoverPause, this);
        // A row at the edge does not scroll away before the user can drop something on it.
        dragScrollTimer_.start(kHoverPause, this);
    }
    dropActive_ = action != Qt::IgnoreAction;
    dropTarget_ = at;
    dropPoint_ = event.position().toPoint();
    viewport()->update();
}

void TXTreeView::EndDragOver() {
    hoverTimer_.stop();
    dragScrollTimer_.stop();
    dropActive_ = false;
    dropTarget_ = {};
    viewport()->update();
}

void TXTreeView::dragEnterEvent(QDragEnterEvent* event) {
    if (!acceptDrop) return event->ignore();
    AskDrop(*event);
    event->accept(); // The move events decide where it may be dropped.
}

void TXTreeView::dragMoveEvent(QDragMoveEvent* event) { AskDrop(*event); }
void TXTreeView::dragLeaveEvent(QDragLeaveEvent*) { EndDragOver(); }

void TXTreeView::dropEvent(QDropEvent* event) {
    const TreeDrop at = DropAt(*event);
    EndDragOver();
    // The mouse may move during a click, which must not move a row to another place.
    const bool isClick = at.source == this && !clickEnd_.hasExpired();
    // Away from the edge, the list does not scroll, so the row is the one that the user has chosen.
    const bool isAimed =
        aimStart_.hasExpired() || !FindEdge(event->position(), viewport()->height(), 2 * kScrollEdge);
    const bool isMeant = !isClick && isAimed;
    const Qt::DropAction action = acceptDrop && isMeant ? acceptDrop(at) : Qt::IgnoreAction;
    event->setDropAction(action);
    event->setAccepted(action != Qt::IgnoreAction);
    if (event->isAccepted() && drop) drop(at, action);
}

void TXTreeView::ScrollWhileDragging() {
    dragScrollTimer_.start(kScrollPause, this);
    const int top = TopRow();
    if (const int edge = FindEdge(dropPoint_, viewport()->height(), kScrollEdge))
        verticalScrollBar()->triggerAction(edge < 0 ? QAbstractSlider::SliderSingleStepSub
                                                    : QAbstractSlider::SliderSingleStepAdd);
    if (TopRow() == top) return;
    aimStart_.setRemainingTime(kReaction);
    dropTarget_.node = GetNodeAt(dropPoint_).node;
    hoverTimer_.start(kHoverPause, this);
    dropActive_ = acceptDrop && acceptDrop(dropTarget_) != Qt::IgnoreAction;
    viewport()->update();
}

}
