#pragma once

#include "msglist/list/MessageListFrame.h"

class QKeyEvent;
class QMimeData;
class QMouseEvent;

namespace mailer::msglist {

// The keys, mouse gestures and drags of a frame's list, and the keys and buttons that work in its whole
// window.
class ListInput final : public QObject {
public:
    explicit ListInput(TMessageListFrame& frame);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool WindowKey(QWidget& receiver, const QKeyEvent& event);
    bool ListKey(const QKeyEvent& event);
    void FireAtFocus(NameId command, NameId value) const;
    bool MediaKey(int key, Qt::KeyboardModifiers keys);
    bool MousePress(QWidget& receiver, const QMouseEvent& event);
    void ExtraButton(int function, Qt::KeyboardModifiers keys);
    void ItemClicked(TreeNode node, int column);
    void ItemActivated(TreeNode node, int column);
    void Popup(NameId layout, QPoint place) const;
    void SetUpDragging();

    TMessageListFrame& frame_;
    TXTreeView& tree_;
};

}
