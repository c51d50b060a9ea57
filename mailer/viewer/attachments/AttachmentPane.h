#pragma once

#include <QListView>
#include <functional>
#include <vector>

#include "message/content/Attachment.h"

namespace mailer::viewer {

// Lists attachments, each with its type's icon, its name and its size.
class AttachmentPane final : public QListView {
public:
    AttachmentPane();

    void SetParts(std::vector<Ref<TAttach>> parts);
    const std::vector<Ref<TAttach>>& Parts() const { return parts_; }
    std::vector<Ref<TAttach>> SelectedParts() const;
    // A pane above or below the text is wide, and lists the parts in rows.
    void SetLook(bool isWide, bool hasSmallIcons);
    // Returns the height that a wide pane needs for its content at this width, or the width of a narrow one.
    int ExtentOfContent(int width) const;

    std::function<void()> onDrag;

protected:
    void focusInEvent(QFocusEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void startDrag(Qt::DropActions) override;

private:
    class Model;
    class Delegate;

    std::vector<Ref<TAttach>> parts_;
    Model* const model_;
    bool isDoubleClick_ = false; // while the button of its second press is held
};

}
