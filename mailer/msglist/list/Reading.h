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
    // The user has asked for this message, which has not just come back with its folder.
    void MessageWanted(MessageId message);
    // The same for a click in the list, which may also only give the list the focus. So it does not count for
    // the message on display if the user has just marked that as unread.
    void MessageClicked(MessageId message);
    // Confirms and filters the message that this frame has marked as read, if there is one.
    void MessageWasRead();

    // Pages through the message, and at its end goes on to the next one, or to the next unread one.
    void SmartSpace();
    void SmartSpaceBack();
    void MoveToViewed(bool backwards);

private:
    void MessageShown(MessageId id);
    void StartTimer();
    void MarkShownRead();
    // Returns the folder that remembers which of its messages was viewed last. May be null.
    TMailFolder* KeeperOf(MessageId message) const;
    // If the message is unread when it comes back with its folder, that is then on purpose.
    void RememberAsRead(MessageId message) const;
    bool Page(bool backwards) const;

    TMessageListFrame& frame_;
    TMsgViewHistory history_;
    MessageId shown_, markedRead_, wanted_;
    std::uint32_t unwritable_ = 0; // The folder in which marking failed last.
    // The user has marked the message on display as unread.
    bool isMarkedUnread_ = false;
    // The time to mark the message as read came while the user was not looking at it.
    bool isUnseen_ = false;
    // It came before it was certain that the messages whose place this one has taken are gone.
    bool isProvisional_ = false;
    QTimer readTimer_;
    EventWatcher shownWatcher_, selectionWatcher_, listWatcher_;
};

}
