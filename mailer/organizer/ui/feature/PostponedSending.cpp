#include "organizer/ui/feature/PostponedSending.h"

#include <QRandomGenerator>
#include <algorithm>
#include <limits>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "editor/draft/Delay.h"
#include "message/text/Url.h"
#include "msglist/model/EntryTexts.h"
#include "msglist/model/MessageLink.h"
#include "net/transfer/AwaitedMessage.h"
#include "organizer/ui/feature/TextNames.h"
#include "store/outbox/Outgoing.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

using MessageIds = std::set<std::string, std::less<>>;

void AddLinkedMessages(const TTimeTemplate& event, MessageIds& ids) {
    const std::string links = event.Get(E::Links);
    for (const std::string_view line : SplitLines(links))
        if (const auto url = ParseURL(line); const auto* link = dynamic_cast<const TURLMsgID*>(url.get()))
            ids.insert(link->messageId);
}

}

PostponedSending::PostponedSending(TEventList& events, MailStore& store, const platform::Clock& clock)
    : events_(events), store_(store), clock_(clock) {}

bool PostponedSending::NoteUnsent(const Ref<FolderHandle>& outbox,
                                  const std::vector<UnsentMessage>& messages) {
    const auto findPath = [&store = store_, number = outbox->FolderNumber()]() -> std::string {
        const TMailFolder* folder = store.FindFolderByNumber(number);
        return folder ? folder->GetPath() : "";
    };
    const std::string path = store_.Context().mainQueue.Call(findPath).value_or("");
    if (path.empty()) return false; // The account is being deleted, or the program ends.
    std::map<std::string, std::string, std::less<>> waiting, failed; // links and notices, by Message-ID
    for (const UnsentMessage& unsent : messages) {
        const auto message = outbox->OpenBase()->GetMessage(unsent.number);
        if (!message || GetOutgoingState((*message)->record) != OutgoingState::Queued) continue;
        TURLMsgID link = msglist::MakeMessageLink(**message, path);
        if (unsent.mayRetry)
            waiting[link.messageId] = link.GetURL();
        else
            failed[link.messageId] =
                unsent.reason.empty() || AwaitedMessage::Exists(outbox->FolderNumber(), unsent.number)
                    ? ""
                    : outbox->Account().GetName() + ": " + (*message)->Subject() + "\n" + unsent.reason;
    }
    std::vector<std::string> notices;
    const auto changed = events_.ChangeResendLinks([&](std::vector<std::string>& links) {
        std::erase_if(links, [&](const std::string& line) {
            const auto url = ParseURL(line);
            const auto* link = dynamic_cast<const TURLMsgID*>(url.get());
            if (!link) return false;
            waiting.erase(link->messageId);
            const auto found = failed.find(link->messageId);
            if (found == failed.end()) return false;
            notices.push_back(found->second);
            return true;
        });
        for (const auto& [id, link] : waiting) links.push_back(link);
    });
    if (!changed) TellUser(changed.error().text);
    for (const std::string& notice : notices)
        if (!notice.empty()) TellUser(notice);
    return bool(changed);
}

// The number is random, so that an old message never names the event of a newer one.
std::int32_t PostponedSending::Reserve() {
    return QRandomGenerator::global()->bounded(1, std::numeric_limits<std::int32_t>::max());
}

Status PostponedSending::Store(std::int32_t number, const TUser& account, std::string_view messageId,
                               std::string_view delay, std::string_view caption, seconds earliest) {
    const auto findOutbox = [&store = store_, number = account.Number()]() -> std::string {
        const Ref<TUser> owner = store.Accounts().FindByNumber(number);
        const TMailFolder* outbox =
            owner ? store.Folders(*owner).Ensure(StandardFolder::Outbox).ValueOr(nullptr) : nullptr;
        return outbox ? outbox->GetPath() : "";
    };
    TURLMsgID link;
    link.messageId = msglist::BareMessageId(messageId);
    link.folder = store_.Context().mainQueue.Call(findOutbox).value_or("");
    if (link.folder.empty())
        return Error(ErrorKind::NotFound, FormatText(NamedText::SchNoOutbox, account.GetName()));
    link.subject = caption;
    const EventTime now = ToEventTime(clock_.NowSeconds());
    const EventTime when = std::max(editor::DelayToDateTime(delay, now), now + earliest);
    TTimeTemplate event = CreateResendEvent(link.GetURL(), when, std::string(caption));
    event.Set(E::DelayEvent, number);
    event.Set(E::DelayInstant, ToUniversalTime(when).time_since_epoch().count());
    event.SetTime(E::DelayStart, when);
    return events_.StoreEvent(event);
}

Status PostponedSending::Create(std::int32_t event, const TUser& account, std::string_view messageId,
                                std::string_view delay, std::string_view caption) {
    return Store(event, account, messageId, delay, caption, 1s);
}

std::int32_t PostponedSending::Add(const TUser& account, std::string_view messageId, std::string_view when,
                                   std::string_view caption) {
    // The message is stored after this call, and the event must find it.
    constexpr seconds kTimeToStore = 1min;
    const std::int32_t event = Reserve();
    return Store(event, account, messageId, when, caption, kTimeToStore) ? event : 0;
}

// An event that cannot be deleted does no harm: it will not find its message.
void PostponedSending::Remove(std::int32_t number) {
    for (const EventPtr& event : events_.Events())
        if (number != 0 && event->Get(E::DelayEvent) == number) (void)events_.DeleteEvent(event->StorageId());
}

void PostponedSending::ParkForgotten(const std::vector<Ref<FolderHandle>>& outboxes,
                                     const MailActions& actions, std::chrono::sys_seconds start) {
    Park(outboxes, actions, [start](const MessageRow& row) {
        return row.Record().received < static_cast<std::uint32_t>(start.time_since_epoch().count());
    });
}

void PostponedSending::ParkMessagesOf(const TTimeTemplate& deleted,
                                      const std::vector<Ref<FolderHandle>>& outboxes,
                                      const MailActions& actions) {
    MessageIds ids;
    AddLinkedMessages(deleted, ids);
    if (ids.empty()) return;
    Park(outboxes, actions, [&ids](const MessageRow& row) {
        return ids.contains(msglist::BareMessageId(row.Text(MessageField::MessageId)));
    });
}

void PostponedSending::Park(const std::vector<Ref<FolderHandle>>& outboxes, const MailActions& actions,
                            const std::function<bool(const MessageRow&)>& mayBeForgotten) {
    MessageIds served;
    if (!events_.Open()) return;
    for (const EventPtr& event : events_.Events()) AddLinkedMessages(*event, served);
    for (const Ref<FolderHandle>& outbox : outboxes) {
        std::vector<MessageNumber> forgotten;
        const Status walked = outbox->OpenBase()->ForEach(
            {.require = MessageFlag::Parked | MessageFlag::Delayed}, [&](const MessageRow& row) {
                if (!mayBeForgotten(row)) return true;
                if (served.contains(msglist::BareMessageId(row.Text(MessageField::MessageId)))) return true;
                forgotten.push_back(row.Record().number);
                TellUser(
                    FormatText(NamedText::SchDelayLost, OnOneLine(row.Display(MessageField::RawSubject))));
                return true;
            });
        if (!walked) LogError("PostponedSending", walked.error().text);
        if (!forgotten.empty())
            if (const auto park = actions.SetValues(outbox, forgotten, {.setFlags = MessageFlag::Parked}))
                park->ExecuteAndWait();
    }
}

}
