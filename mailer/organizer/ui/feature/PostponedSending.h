#pragma once

#include <functional>

#include "editor/draft/Assembly.h"
#include "message/maker/MessageMaker.h"
#include "net/transfer/MailJob.h"
#include "organizer/EventList.h"
#include "store/actions/MailActions.h"
#include "store/folders/MailStore.h"

namespace mailer::organizer {

// Makes the events that send postponed messages: those of the editor, and automatic ones.
class PostponedSending final : public editor::PostponedEvents, public SendingSchedule {
public:
    PostponedSending(TEventList& events, MailStore& store, const platform::Clock& clock);

    std::int32_t Reserve() override;
    Status Create(std::int32_t event, const TUser& account, std::string_view messageId,
                  std::string_view delay, std::string_view caption) override;
    void Remove(std::int32_t event) override;
    // Safe from any thread.
    std::int32_t Add(const TUser& account, std::string_view messageId, std::string_view when,
                     std::string_view caption) override;

    // Sends again by itself what has failed only for want of a network or server. For other messages, that
    // ends with a notice, unless a window shows the reason or the user has cancelled it. Returns false if the
    // program ends. Safe from any thread.
    bool NoteUnsent(const Ref<FolderHandle>& outbox, const std::vector<UnsentMessage>& messages);

    // Makes drafts of the postponed messages in these Outboxes that have lost their event, so that the user
    // sees that they will not leave. Messages stored since `start` are left alone, because their events may
    // not have been created yet. Not for the main thread.
    void ParkForgotten(const std::vector<Ref<FolderHandle>>& outboxes, const MailActions& actions,
                       std::chrono::sys_seconds start);
    // Does the same at once for the messages of an event that the user has deleted.
    void ParkMessagesOf(const TTimeTemplate& deleted, const std::vector<Ref<FolderHandle>>& outboxes,
                        const MailActions& actions);

private:
    void Park(const std::vector<Ref<FolderHandle>>& outboxes, const MailActions& actions,
              const std::function<bool(const MessageRow&)>& mayBeForgotten);
    Status Store(std::int32_t event, const TUser& account, std::string_view messageId, std::string_view delay,
                 std::string_view caption, std::chrono::seconds earliest);

    TEventList& events_;
    MailStore& store_;
    const platform::Clock& clock_;
};

}
