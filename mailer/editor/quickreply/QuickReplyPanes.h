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

    // Whether there is a text that has not been sent, for a message that still exists.
    bool HasUnsent() const;

private:
    struct Pane {
        viewer::TMsgViewFrame* frame;
        QPointer<TFrQreply> reply; // created when a folder asks for it
        EventWatcher shownWatcher = {};
    };
    void Serve(viewer::TMsgViewFrame& frame);
    void Remove(const QObject* frame);
    void Update(Pane& pane);
    void KeepUnsent(const Pane& pane);
    bool IsFor(const TFrQreply::Unsent& unsent, MessageId message) const;

    Services& services_;
    std::list<Pane> panes_;
    std::vector<TFrQreply::Unsent> unsent_;
    std::vector<EventWatcher> watchers_;
};

}
