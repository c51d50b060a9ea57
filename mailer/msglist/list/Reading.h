#pragma once

#include "msglist/list/MessageListFrame.h"
#include "msglist/model/ViewHistory.h"

namespace mailer::msglist {

// What follows from reading messages in a frame's viewer: they are marked as read, confirmed, passed to the
// rules for read mail and entered in the history.
class Reading {
public:
    explicit Reading(TMessageListFrame& frame);

    void FollowViewer();
    // Call this when the user comes to the window.
    void WindowActivated();
    // The user has marked these as unread. If the one on display is among them, it is not read again before
    // the user has been to another one.
    void KeepUnread(std::span<const MessageId> messages);
    // Confirms and filters the message that this frame has marked as read, if there is one.
    void MessageWasRead();

    // Pages through the message, and at its end goes on to the next one, or to the next unread one.
    void SmartSpace();
    void SmartSpaceBack();
    void MoveToViewed(bool backwards);

private:
    void MessageShown(MessageId id);
    void MarkShownRead();
    // Returns the folder that remembers this message as the last viewed one.
    TMailFolder* KeeperOf(MessageId message) const;
    bool Page(bool backwards) const;

    TMessageListFrame& frame_;
    TMsgViewHistory history_;
    MessageId shown_, markedRead_;
    std::uint32_t unwritable_ = 0; // The folder in which marking failed last.
    bool isUnseen_ = false; // The time to mark the message as read came while the window was minimised.
    // It came before it was certain that the messages whose place this one has taken are gone.
    bool isProvisional_ = false;
    QTimer readTimer_;
    EventWatcher shownWatcher_, selectionWatcher_, listWatcher_;
};

}
