#pragma once

#include <QObject>
#include <QPointer>
#include <list>
#include <vector>

#include "editor/quickreply/QuickReplyFrame.h"
#include "ui/shell/Notifier.h"

namespace mailer::viewer {
class TMsgViewFrame;
class ViewerEnvironment;
}

namespace mailer::editor {

// Shows a quick reply below the message in the main window and in the list windows, if the folder's
// properties say so. A text that has not been sent stays with its message, and appears again together with
// it.
class QuickReplyPanes final : public QObject {
public:
    QuickReplyPanes(Services& services, viewer::ViewerEnvironment& viewers);
    ~QuickReplyPanes() override;

    bool HasUnsent() const;
    // Takes back a text that could not be sent, and shows it with its message.
    void Keep(TFrQreply::Unsent unsent);
    // Removes and returns the texts that no pane will show again, because their messages are gone or in
    // folders without a quick reply.
    std::vector<TFrQreply::Unsent> TakeLost();
    std::vector<TFrQreply::Unsent> TakeAll();

private:
    struct Pane {
        viewer::TMsgViewFrame* frame;
        QPointer<TFrQreply> reply; // created when a folder asks for it
        EventWatcher shownWatcher = {};
    };
    void Serve(viewer::TMsgViewFrame& frame);
    void Remove(const QObject* frame);
    void Update(Pane& pane);
    void UpdateAllSoon();
    void KeepUnsent(const Pane& pane);
    // Returns where the message is now, or none if it is gone.
    MessageId Find(MessageId message) const;

    Services& services_;
    std::list<Pane> panes_;
    std::vector<TFrQreply::Unsent> unsent_;
    std::vector<EventWatcher> watchers_;
};

}
