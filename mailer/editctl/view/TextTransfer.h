#pragma once

#include <QClipboard>
#include <QObject>
#include <memory>
#include <optional>

#include "editctl/buffer/TextPosition.h"

namespace mailer {
class TDropTarget;
struct Drop;
}

namespace mailer::editctl {

class TPlainEdW;

// Exchanges a control's text with the clipboard and by drag and drop.
class TextTransfer final : public QObject {
public:
    explicit TextTransfer(TPlainEdW& control);

    TDropTarget& Target() { return *target_; }
    // Returns where the text that is being dragged over the control would go.
    std::optional<TextPos> DropMarker() const { return dropMarker_; }

    // Leaves the clipboard alone when nothing may be copied.
    void Copy(QClipboard::Mode mode);
    void Paste();
    void PasteFormatted();
    void PasteQuoted(const QString& initials);
    // Clears a selection that the caret has left. Call this before the user changes the text at the caret.
    void LeaveSelection();
    // Inserts the text that is selected anywhere on the desktop.
    void PasteSelectionAt(TextPos position);
    // Returns when the drag has ended. The control may be gone by then.
    void DragSelection();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    std::unique_ptr<QMimeData> SelectionData() const;
    Qt::DropAction DragOver(const Drop& drop);
    bool TakeText(const Drop& drop);
    TextPos DropPosition(QPoint point) const;
    void SetDropMarker(std::optional<TextPos> position);

    TPlainEdW& control_;
    TDropTarget* target_; // owned by the control
    std::optional<TextPos> dropMarker_;
    bool pasting_ = false;
    bool droppedHere_ = false;
};

}
