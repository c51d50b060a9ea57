#include "msglist/list/Reading.h"

#include <QApplication>
#include <QPointer>

#include "core/Log.h"
#include "filters/run/RuleRunner.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

Reading::Reading(TMessageListFrame& frame) : frame_(frame) {
    readTimer_.setSingleShot(true);
    readTimer_.callOnTimeout([this] {
        // After a deletion in a message window, the user may go on in an editor that covers this message.
        const QWidget& window = *frame_.window();
        isUnseen_ = window.isMinimized() || !QApplication::activeWindow() ||
                    (frame_.Model().IsFocusPassedOn() && !window.isActiveWindow());
        isProvisional_ = !isUnseen_ && frame_.Model().IsFocusProvisional();
        if (!isUnseen_ && !isProvisional_) MarkShownRead();
    });
    listWatcher_ = frame.Model().changed.Watch([this] {
        if (isProvisional_ && !frame_.Model().IsFocusProvisional()) readTimer_.start(0);
    });
    selectionWatcher_ = frame.GetSelection().messagesChanged.Watch([this] {
        const MessageId focused = frame_.GetSelection().FocusedMessage();
        if (focused == shown_) return;
        shown_ = {};
        // The viewer may be hidden, or may not get so far as to show this message.
        if (TMailFolder* keeper = focused ? KeeperOf(focused) : nullptr;
            keeper && keeper->Get(FolderProperty::FocusedNumber) != focused.number + 1)
            keeper->Set(FolderProperty::ReadNumber, 0);
        isProvisional_ = false;
        readTimer_.stop();
        // A confirmation may ask a question, which must not interrupt a change of the list.
        if (markedRead_) QTimer::singleShot(0, &readTimer_, [this] { MessageWasRead(); });
    });
}

void Reading::FollowViewer() {
    shownWatcher_ = frame_.Viewer() ? frame_.Viewer()->shown.Watch([this](MessageId id) { MessageShown(id); })
                                    : EventWatcher();
}

void Reading::WindowActivated() {
    if (std::exchange(isUnseen_, false)) StartTimer();
}

void Reading::KeepUnread(std::span<const MessageId> messages) {
    if (std::ranges::count(messages, shown_) == 0) return;
    readTimer_.stop();
    isUnseen_ = isProvisional_ = false;
    isMarkedUnread_ = true;
    markedRead_ = {};
    RememberAsRead(shown_);
}

void Reading::MessageWanted(MessageId message) {
    if (message == shown_)
        StartTimer();
    else
        wanted_ = message;
}

void Reading::MessageClicked(MessageId message) {
    if (message != shown_ || !isMarkedUnread_) MessageWanted(message);
}

TMailFolder* Reading::KeeperOf(MessageId message) const {
    TMailFolder* bound = frame_.GetSelection().Folder();
    return bound && !bound->IsVirtual() ? frame_.GetServices().store.FindFolderByNumber(message.folder)
                                        : bound;
}

void Reading::RememberAsRead(MessageId message) const {
    if (TMailFolder* keeper = KeeperOf(message)) keeper->Set(FolderProperty::ReadNumber, message.number + 1);
}

void Reading::MessageShown(MessageId id) {
    const Ref<TMailMessage> message = frame_.ReadMessage(id);
    TMailFolder* folder = frame_.GetServices().store.FindFolderByNumber(id.folder);
    if (!message || !folder || id != frame_.CurrentMessage() || std::exchange(shown_, id) == id) return;
    history_.AddViewed(*message);
    const bool isWanted = std::exchange(wanted_, {}) == id, isUnread = message->record.Unread();
    bool isKeptUnread = false;
    if (TMailFolder* keeper = KeeperOf(id)) {
        const std::string messageId(message->Get(MessageField::MessageId));
        // Messages of a virtual folder may have the same number.
        const bool wasRead = keeper->Get(FolderProperty::ReadNumber) == id.number + 1 &&
                             keeper->Get(FolderProperty::FocusedMessageId) == messageId;
        isKeptUnread = isUnread && wasRead && !isWanted;
        // The position is that of the message that had the focus until now. A closed window has stored it.
        if (keeper->Get(FolderProperty::FocusedNumber) != id.number + 1)
            keeper->Set(FolderProperty::ReadingPosition, -1);
        keeper->Set(FolderProperty::FocusedNumber, id.number + 1);
        keeper->Set(FolderProperty::FocusedMessageId, messageId);
        keeper->Set(FolderProperty::ReadNumber, wasRead || !isUnread ? id.number + 1 : 0);
    }

    readTimer_.stop();
    isUnseen_ = isProvisional_ = isMarkedUnread_ = false;
    if (isUnread && !isKeptUnread) StartTimer();
}

void Reading::StartTimer() {
    const TMailFolder* folder = frame_.GetServices().store.FindFolderByNumber(shown_.folder);
    if (!folder) return;
    const TUser& account = folder->Account();
    if (account.Get(AccountProperty::MarkReadOnOpen)) {
        if (frame_.Role() == ListRole::ListWindow) readTimer_.start(0);
    } else if (account.Get(AccountProperty::MarkReadAfterDelay)) {
        constexpr int kMaxDelay = 86'400;
        const int delay = std::min(account.Get(AccountProperty::MarkReadDelay), kMaxDelay);
        if (delay >= 0) readTimer_.start(std::chrono::seconds(delay));
    }
}

void Reading::MarkShownRead() {
    const MessageId id = frame_.Viewer() ? frame_.Viewer()->ShownMessage() : MessageId();
    const Ref<TMailMessage> message = frame_.ReadMessage(id);
    if (!message || !message->record.Unread() || id != frame_.CurrentMessage()) return;
    Services& services = frame_.GetServices();
    const auto action = services.actions.SetValues(services.store.FindHandle(id.folder),
                                                   std::array{id.number}, {.setFlags = MessageFlag::Read});
    if (!action) return;
    services.actions.Run(action, [this, frame = QPointer(&frame_), id](const ActionResult& result) {
        if (!frame) return;
        // In a folder that cannot be written, reading on must not bring up a window for each message.
        const bool failed = result.whole || (!result.failed.empty() && !result.stopped);
        const std::uint32_t reported = std::exchange(unwritable_, failed ? id.folder : 0);
        if (failed && reported != id.folder) TellUser(result.FirstProblem());
    });
    markedRead_ = id;
    RememberAsRead(id);
}

void Reading::MessageWasRead() {
    const MessageId id = std::exchange(markedRead_, {});
    const Ref<TMailMessage> message = frame_.ReadMessage(id);
    if (!message || !message->record.Live()) return;
    Services& services = frame_.GetServices();
    const Ref<FolderHandle> folder = services.store.FindHandle(id.folder);
    auto* editors = services.interfaces.Find<MessageEditors>();
    if (editors && !message->Get(MessageField::ConfirmReadingTo).empty())
        editors->ConfirmReading(id, &frame_);
    if (auto* rules = services.interfaces.Find<filters::RuleRunner>())
        rules->Start(folder, std::array{id.number}, {{filters::RuleSetKind::Read}});
}

bool Reading::Page(bool backwards) const {
    MessageView* viewer = frame_.Viewer();
    return viewer && viewer->ShownMessage() &&
           viewer->ScrollText(backwards ? MessageView::Scroll::PageUp : MessageView::Scroll::PageDown);
}

void Reading::SmartSpace() {
    if (Page(false)) return;
    const Settings& settings = frame_.GetServices().settings;
    if (!settings.Get<"SmartSpaceMoveUnread">()) {
        frame_.MoveTo(Move::Next);
    } else {
        if (settings.Get<"SmartSpaceMarkRead">()) MarkShownRead();
        frame_.MoveToUnread(Move::NextUnread);
    }
    MessageWasRead();
}

void Reading::SmartSpaceBack() {
    if (!Page(true)) frame_.MoveTo(Move::Previous);
}

void Reading::MoveToViewed(bool backwards) {
    for (const int step = backwards ? -1 : 1; history_.CanMove(step);) {
        const TMailMessage& viewed = *history_.Move(step);
        const Services& services = frame_.GetServices();
        const auto place = services.actions.Tracker()->Follow({viewed.folder, viewed.record.number});
        const Ref<FolderHandle> folder = place ? services.store.FindHandle(place->folder) : nullptr;
        if (folder && folder->Account().IsAccessible())
            return frame_.SelectMessage({place->folder, place->number});
    }
}

}
