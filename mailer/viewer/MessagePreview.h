#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>

#include "ui/shell/MessageView.h"
#include "viewer/ViewFrame.h"

namespace mailer {
struct FolderChange;
}

namespace mailer::viewer {

// A viewer frame that follows the focused message of a selection. While the focus moves quickly, or the frame
// is hidden, nothing is loaded.
class MessagePreview final : public QObject, public MessageView {
public:
    MessagePreview(ViewerEnvironment& environment, Place place, Selection& selection,
                   TPropertyCollection& listCommands, TPropertyCollection& commands);
    ~MessagePreview() override;

    TMsgViewFrame& Frame() { return *frame_; }

    QWidget& Widget() override { return *frame_; }
    MessageId ShownMessage() const override;
    std::string SelectedText() const override;
    bool ScrollText(Scroll scroll) override;
    void ShowOnly() override { frame_->ShowOnly(); }
    // Stores the reading position of the message with its folder, from where the next visit restores it.
    void KeepPosition();
    bool NextPart(bool forward) override { return ShownMessage() && frame_->NextPart(forward); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void FollowSelection();
    void Load();
    void MessageShown();
    void FolderChanged(const FolderChange& change);
    void LoadIfFetched();

    Services& services_;
    Selection& selection_;
    const QPointer<TMsgViewFrame> frame_; // The window may delete it first.
    MessageId wanted_;
    QElapsedTimer sinceMove_;
    QTimer restTimer_;
    std::uint32_t keeper_ = 0; // the folder that remembers the shown message and the position in it
    std::vector<EventWatcher> watchers_;
};

}
