#include "imap/folders/MovedMessages.h"

#include "core/Log.h"
#include "imap/folders/ImapAccount.h"
#include "store/outbox/Outgoing.h"

namespace mailer::imap {

MovedMessages::Notes::Notes(const TMailMessage& message)
    : memo(std::hash<std::string>()(message.Memo())),
      tags(std::hash<std::string_view>()(message.Get(MessageField::Tags))),
      priority(message.record.priority) {}

// What was changed at both places stays as it is at the present one. Nothing is removed there, because the
// message may have been copied long ago instead of being moved.
MessageValues MovedMessages::NewerNotes(const TMailMessage& old, const TMailMessage& present,
                                        const Notes& listed) {
    const Notes before(old), now(present);
    const std::string_view tags = old.Get(MessageField::Tags);
    MessageValues values;
    if (before.memo != listed.memo && now.memo == listed.memo && !old.Memo().empty())
        values.memo = old.Memo();
    if (before.tags != listed.tags && now.tags == listed.tags && !tags.empty()) values.tags = tags;
    if (before.priority != listed.priority && now.priority == listed.priority && before.priority != 0)
        values.priority = before.priority;
    return values;
}

void MovedMessages::Change(const Mirror& mirror, const MessageRecord& message, MessageValues values) {
    // Unparking a message elsewhere was no wish to send it.
    if (mirror->Folder()->IsOutbox()) values = RestrictOutgoing(message, std::move(values), false);
    if (values == MessageValues()) return;
    if (const Status changed = mirror->Change({&message.number, 1}, values); !changed)
        LogError("IMAP", "changes of a moved message: " + changed.error().text);
    account_.SendChanges(mirror);
}

MovedMessages::Moment MovedMessages::Now() {
    const std::lock_guard lock(mutex_);
    return ++latest_;
}

void MovedMessages::OnComplete(const FolderHandle& folder, Moment asked) {
    const std::lock_guard lock(mutex_);
    Moment& known = complete_[folder.FolderNumber()];
    known = std::max(known, asked);
}

void MovedMessages::OnListed(const Mirror& mirror, std::span<const std::pair<MessageNumber, Key>> messages) {
    if (messages.empty()) return;
    FolderBase base = mirror->Folder()->OpenBase();
    for (const auto& [number, key] : messages) {
        const auto message = base->GetMessage(number);
        if (!message) continue;
        std::unique_lock lock(mutex_);
        places_.insert_or_assign(
            key, Place{mirror->Folder()->FolderNumber(), number, Notes(**message), ++latest_});
        const auto unsent = unsent_.extract(key);
        lock.unlock();
        if (unsent) Change(mirror, (*message)->record, unsent.mapped());
    }
}

void MovedMessages::OnGone(const FolderHandle& folder,
                           std::span<const TImapFolderWatcher::GoneMessage> messages) {
    for (const auto& [old, unsent] : messages) {
        const Key key = account_.Known().NotesKeyOf(old->Get(MessageField::MessageId), old->record.size,
                                                    TimeOf(old->record.received));
        std::unique_lock lock(mutex_);
        const auto found = places_.find(key);
        std::optional<Place> place;
        // If the message was still here after that, the other one is a copy, and this one has gone elsewhere.
        if (found != places_.end() && found->second.listed > complete_[folder.FolderNumber()])
            place = found->second;
        lock.unlock();
        const bool isElsewhere =
            place && (place->folder != folder.FolderNumber() || place->number != old->record.number);
        const Mirror mirror = isElsewhere ? account_.FindMirror(place->folder) : nullptr;
        const auto present = mirror ? mirror->Folder()->OpenBase()->GetMessage(place->number).ValueOr(nullptr)
                                    : Ref<TMailMessage>();
        if (present && present->record.Live()) {
            MessageValues values = NewerNotes(*old, *present, place->notes);
            values.setFlags = unsent.setFlags | (old->record.flags & MessageFlag::Forwarded);
            values.clearFlags = unsent.clearFlags;
            values.colour = unsent.colour;
            Change(mirror, present->record, std::move(values));
        } else if (unsent != MessageValues()) {
            lock.lock();
            unsent_.insert_or_assign(key, unsent);
        }
    }
}

}
