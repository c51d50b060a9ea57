#include "store/actions/StandardActions.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <set>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/TextNames.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer {

namespace {

// Returns the message's record. If the message is gone, lists it as refused and returns nothing.
Result<std::optional<MessageRecord>> FindRecord(TUnixMsgBase& base, MessageNumber number,
                                                ActionResult& result) {
    const auto record = base.GetRecord(number);
    if (record) return std::optional(*record);
    if (record.error().kind != ErrorKind::NotFound) return record.error();
    result.refused.push_back({number, GetLng(NamedText::MessageIsGone)});
    return std::optional<MessageRecord>();
}

// The same for the message with its texts; null if it is gone.
Result<Ref<TMailMessage>> FindMessage(TUnixMsgBase& base, MessageNumber number, ActionResult& result) {
    auto message = base.GetMessage(number);
    if (message || message.error().kind != ErrorKind::NotFound) return message;
    result.refused.push_back({number, GetLng(NamedText::MessageIsGone)});
    return Ref<TMailMessage>();
}

// Finds the ids by which an account's server knows the messages of a folder.
class ServerIdFinder {
public:
    explicit ServerIdFinder(const FolderHandle& folder) : folder_(folder) {}

    // Returns an empty string if the server does not know the message.
    std::string Find(const TMailMessage& message) {
        const std::string_view id = message.Get(MessageField::ServerId);
        const std::chrono::sys_seconds received = TimeOf(message.record.received);
        if (id.empty() || !OwnsServerId(folder_.FolderNumber(), message.record.number) ||
            !IsFromThisServer(folder_.Account(), id, received))
            return {};
        return std::string(presentIds_.MayBelongTo(id, received) ? id : std::string_view());
    }

private:
    const FolderHandle& folder_;
    PresentIds presentIds_{folder_.Account()};
};

// Returns whether the folder may have messages that the account's list of received ones names.
bool HoldsReceived(const FolderHandle& folder) {
    return !folder.IsServerFolder() && !folder.IsOutbox() && HasReceivedMail(folder.Account());
}

// Returns the ids on the server of the large messages for which only these notices are here.
std::set<std::string> FindUnfetched(TUser& account, const std::vector<std::string>& ids) {
    std::set<std::string> unfetched;
    for (const std::string& id : ids)
        if (id.ends_with(kNoticeSuffix)) unfetched.insert(GetIdOnServer(id));
    // A large message has a day in the list once it has been fetched whole.
    if (!unfetched.empty())
        for (const ReceivedEntry& entry : ParseReceivedLines(account.Retrieved().Text().ValueOr({})))
            if (entry.day != 0) unfetched.erase(entry.uidl);
    return unfetched;
}

// Has the next connection delete these messages on the server, too.
void RequestDeletionOnServer(TUser& account, const std::vector<std::string>& ids) {
    if (ids.empty()) return;
    std::set<std::string> deleted = FindUnfetched(account, ids);
    for (const std::string& id : ids)
        if (!id.ends_with(kNoticeSuffix)) deleted.insert(id);
    if (auto added = account.DeleteFromServer().Add({deleted.begin(), deleted.end()}); !added)
        LogError("MailActions", "delete list: " + added.error().text);
}

// Withdraws the requests of RequestDeletionOnServer. If the account wants all received mail deleted there,
// only those for messages that were never fetched.
void WithdrawDeletionOnServer(TUser& account, const std::vector<std::string>& ids) {
    std::set<std::string> undeleted = FindUnfetched(account, ids);
    if (!account.Get(AccountProperty::DeleteFromServer))
        for (const std::string& id : ids) undeleted.insert(GetIdOnServer(id));
    if (undeleted.empty()) return;
    const auto isStillDeleted = [&](const std::string& id) { return !undeleted.contains(id); };
    if (auto kept = account.DeleteFromServer().Keep(isStillDeleted); !kept)
        LogError("MailActions", "delete list: " + kept.error().text);
}

}

Status SetValuesAction::Prepare() {
    Announce(GetLng(Text::SetMessageFlags), FormatText(Text::ProcessingFolder, Folder()->DisplayName()));
    if (values.charset) values.setFlags |= MessageFlag::CharsetChosen;
    return {};
}

Status SetValuesAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    if (!Folder()->IsOutbox()) return Apply(numbers, values, result);
    constexpr std::uint32_t kStateFlags = MessageFlag::Deleted | MessageFlag::Parked | MessageFlag::Delayed;
    const bool changesState = (values.setFlags | values.clearFlags) & kStateFlags;
    std::vector<std::pair<MessageValues, std::vector<MessageNumber>>> groups;
    FolderBase folder = Folder()->OpenBase();
    for (const MessageNumber number : numbers) {
        const auto record = FindRecord(folder.base, number, result);
        if (!record) return record.error();
        if (!*record) continue;
        const MessageValues allowed = RestrictOutgoing(**record, values, mayQueue);
        if (changesState && IsLockedForSending(*Folder(), number)) {
            result.refused.push_back({number, GetLng(NamedText::MessageIsBeingSent)});
        } else if (allowed == MessageValues() && values != allowed) {
            result.refused.push_back({number, GetLng(NamedText::DraftNotReleased)});
        } else {
            const auto group =
                std::ranges::find(groups, allowed, [](const auto& each) { return each.first; });
            (group == groups.end() ? groups.emplace_back(allowed, std::vector<MessageNumber>()) : *group)
                .second.push_back(number);
        }
    }
    for (const auto& [allowed, members] : groups) {
        ActionResult part;
        if (auto applied = Apply(members, allowed, part); !applied) return applied;
        result.done.insert(result.done.end(), part.done.begin(), part.done.end());
        std::ranges::move(part.refused, std::back_inserter(result.refused));
        std::ranges::move(part.failed, std::back_inserter(result.failed));
    }
    return {};
}

Status SetValuesAction::Apply(std::span<const MessageNumber> numbers, const MessageValues& allowed,
                              ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    const bool deletes = allowed.setFlags & MessageFlag::Deleted;
    const bool unparks = allowed.clearFlags & MessageFlag::Parked;
    const bool undeletes = allowed.clearFlags & MessageFlag::Deleted;
    const bool isForServer = tellsServer && (deletes || undeletes) && !Folder()->IsServerFolder() &&
                             Folder()->Account().Get(AccountProperty::DeleteTrashFromServer);
    // What is in the Trash has counted as deleted since it came there.
    const bool isNoted =
        (deletes || undeletes) && !IsTrash(Folder()->FolderNumber()) && HoldsReceived(*Folder());
    std::vector<MessageNumber> replied;
    std::vector<std::string> serverIds;
    ServerIdFinder finder(*Folder());
    for (const MessageNumber number : numbers) {
        const auto found = FindRecord(folder.base, number, result);
        if (!found) return found.error();
        if (!*found) continue;
        const MessageRecord& record = **found;
        if (refusesDeleted && !record.Live()) {
            result.refused.push_back({number, GetLng(NamedText::MessageIsGone)});
            continue;
        }
        if (deletes && !unparks && record.Live() && record.Is(MessageFlag::Parked)) {
            result.refused.push_back({number, GetLng(NamedText::MessageIsParked)});
            continue;
        }
        result.done.push_back(number);
        if (isByReply && (allowed.setFlags & MessageFlag::Replied & ~record.flags) != 0)
            replied.push_back(number);
        if ((!isForServer && !isNoted) || record.Live() != deletes) continue;
        const auto message = folder->GetMessage(number);
        if (!message) return message.error();
        if (std::string id = finder.Find(**message); !id.empty()) serverIds.push_back(std::move(id));
    }
    if (auto changed = folder->Change(result.done, allowed); !changed) return changed.error();
    newlyReplied_.insert(newlyReplied_.end(), replied.begin(), replied.end());
    TUser& account = Folder()->Account();
    if (isForServer && deletes) RequestDeletionOnServer(account, serverIds);
    if (isForServer && undeletes) WithdrawDeletionOnServer(account, serverIds);
    if (isNoted) CountCopies(account, serverIds, deletes ? -1 : 1);
    return {};
}

void SetValuesAction::Finish(const ActionResult&) {
    if (onReplied && !newlyReplied_.empty()) onReplied(Folder(), newlyReplied_);
}

Status ChangeTagsAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    std::vector<std::pair<MessageNumber, MessageValues>> changes;
    for (const MessageNumber number : numbers) {
        const auto message = FindMessage(folder.base, number, result);
        if (!message) return message.error();
        if (!*message) continue;
        const std::string_view present = (*message)->Get(MessageField::Tags);
        if (std::string text = changeText(present, values.tags.value_or("")); text != present)
            changes.push_back({number, {.tags = std::move(text)}});
        result.done.push_back(number);
    }
    const auto changed = folder->ChangeEach(changes);
    return changed ? Status() : changed.error();
}

Status DeleteFromServerAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    ServerIdFinder finder(*Folder());
    std::vector<std::string> ids;
    for (const MessageNumber number : numbers) {
        const auto message = FindMessage(folder.base, number, result);
        if (!message) return message.error();
        if (!*message) continue;
        const std::string id = finder.Find(**message);
        if (id.empty()) {
            result.refused.push_back({number, GetLng(NamedText::MessageUnknownToServer)});
            continue;
        }
        ids.push_back(GetIdOnServer(id));
        result.done.push_back(number);
    }
    return Folder()->Account().DeleteFromServer().Add(ids);
}

Status TMsgCopyAction::Prepare() {
    Announce(GetLng(options.move ? Text::MoveMessages : Text::CopyMessages),
             FormatText(Text::FromFolderTo, Folder()->DisplayName(), target_->DisplayName()));
    if (target_->IsOutbox()) mayQueue ? ArriveQueued(options) : ArriveAsDraft(options);
    const auto open = [](FolderHandle& folder, TextId problem) -> Status {
        const Status opened = folder.OpenBase()->Open();
        if (opened) return {};
        return Error(opened.error().kind,
                     FormatText(problem, folder.DisplayName()) + "\n" + opened.error().text);
    };
    if (auto opened = open(*Folder(), Text::CouldNotOpenTheFolder); !opened) return opened;
    return open(*target_, Text::CouldNotWriteIntoThe);
}

bool TMsgCopyAction::MayLeave(const MessageRecord& record, ActionResult& result) const {
    if (!options.move) return true;
    const bool isBeingSent = IsLockedForSending(*Folder(), record.number);
    if (!isBeingSent && (options.force || !record.Is(MessageFlag::Parked))) return true;
    result.refused.push_back(
        {record.number, GetLng(isBeingSent ? NamedText::MessageIsBeingSent : NamedText::MessageIsParked)});
    return false;
}

void TMsgCopyAction::NoteCopies(std::span<const MessageNumber> numbers) const {
    if (!HoldsReceived(*Folder())) return;
    // Another computer sees what is on a server. Deletions in other accounts cannot be noted.
    const bool isKept = !target_->IsServerFolder() &&
                        !(IsTrash(target_->FolderNumber()) && &Folder()->Account() == &target_->Account());
    const bool wasKept =
        !IsTrash(Folder()->FolderNumber()) && !(options.values.clearFlags & MessageFlag::Deleted);
    const int change = int(isKept) - int(options.move && wasKept);
    const bool undeletes = (options.values.clearFlags & MessageFlag::Deleted) &&
                           Folder()->Account().Get(AccountProperty::DeleteTrashFromServer);
    if (change == 0 && !undeletes) return;
    std::vector<std::string> ids;
    FolderBase source = Folder()->OpenBase();
    ServerIdFinder finder(*Folder());
    for (const MessageNumber number : numbers)
        if (const auto message = source->GetMessage(number))
            if (std::string id = finder.Find(**message); !id.empty()) ids.push_back(std::move(id));
    CountCopies(Folder()->Account(), ids, change);
    if (undeletes) WithdrawDeletionOnServer(Folder()->Account(), ids);
}

Status TMsgCopyAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase source = Folder()->OpenBase(), target = target_->OpenBase();
    // Otherwise a deleted message is one that an earlier request has already moved.
    const bool restores = options.values.clearFlags & MessageFlag::Deleted;
    std::vector<MessageNumber> chosen;
    for (const MessageNumber number : numbers) {
        const auto record = FindRecord(source.base, number, result);
        if (!record) return record.error();
        if (!*record) continue;
        if (!(*record)->Live() && !restores)
            result.refused.push_back({number, GetLng(NamedText::MessageIsGone)});
        else if (MayLeave(**record, result))
            chosen.push_back(number);
    }
    if (chosen.empty()) return {};

    MoveJournal::Entry entry;
    if (options.move && Moves()) entry = Moves()->Begin(*Folder(), *target_, chosen);
    CopyOptions copying = options;
    copying.callerDeletes = true;
    // Another account's server may use the same id for another message. In an Outbox, the field lists the
    // recipients who already have the message.
    const bool hasRecipients = Folder()->IsOutbox();
    copying.asNew |= !hasRecipients && &Folder()->Account() != &target_->Account();
    auto copies = target->CopyMessagesFrom(source.base, chosen, copying);
    if (copies && !hasRecipients) {
        std::vector<MessageNumber> foreign;
        for (std::size_t i = 0; i < chosen.size(); ++i)
            if (!OwnsServerId(Folder()->FolderNumber(), chosen[i])) foreign.push_back((*copies)[i]);
        if (auto cleared = target->Change(foreign, {.serverId = ""}); !cleared) copies = cleared.error();
    }
    if (!copies) {
        const Error& error = copies.error();
        if (error.kind == ErrorKind::NoSpace) return error;
        return Error(error.kind,
                     FormatText(NamedText::CouldNotCopy, Folder()->DisplayName(), target_->DisplayName()) +
                         "\n" + error.text);
    }
    // The copies are gone with a target that was deleted meanwhile.
    if (target_->IsRemoved()) {
        result.stopped = true;
        return {};
    }
    if (options.move && Tracker()) Tracker()->NoteMove(*Folder(), chosen, *target_, *copies);
    if (options.move)
        if (auto deleted = source->DeleteMessages(chosen, true); !deleted) {
            // Returning an error would copy them a second time.
            result.whole =
                Error(deleted.error().kind, FormatText(NamedText::CopiedButNotDeleted, deleted.error().text));
            return {};
        }
    NoteCopies(chosen);
    result.done = std::move(chosen);
    result.copies = std::move(*copies);
    return {};
}

void StoreAction::CountOwnMessages(std::vector<MessageNumber>& places) const {
    places.resize(messages.size());
    std::iota(places.begin(), places.end(), 1);
}

Status StoreAction::Prepare() {
    // Two new versions would stay if another one has replaced the message meanwhile.
    if (refusesDeleted && replaces) {
        const auto old = replaces->folder->OpenBase()->GetRecord(replaces->number);
        if (!old || !old->Live()) return Error(ErrorKind::NotFound, GetLng(NamedText::MessageIsGone));
    }
    if (Folder()->IsOutbox() && !mayQueue)
        for (NewMessage& message : messages) ArriveAsDraft(message);
    return {};
}

Status StoreAction::Process(std::span<const MessageNumber> places, ActionResult& result) {
    const bool replacesHere = replaces && replaces->folder == Folder() && places.size() == messages.size();
    MoveJournal::Entry entry;
    if (replacesHere && registry_.Moves())
        entry = registry_.Moves()->Begin(*Folder(), *Folder(), {&replaces->number, 1});
    auto stored = Folder()->OpenBase()->AddMessages(
        std::span(messages).subspan(static_cast<std::size_t>(places.front() - 1), places.size()));
    if (!stored) return stored.error();
    result.done.assign(places.begin(), places.end());
    result.copies = std::move(*stored);
    NoteNewVersion(result);
    if (replacesHere && Folder()->OpenBase()->DeleteMessages({&replaces->number, 1}, true)) replaces.reset();
    return {};
}

void StoreAction::NoteNewVersion(const ActionResult& result) const {
    if (replaces && registry_.Tracker() && result.copies.size() == 1)
        registry_.Tracker()->NoteMove(*replaces->folder, {&replaces->number, 1}, *Folder(), result.copies);
}

void StoreAction::Finish(const ActionResult& result) {
    if (messages.empty() || result.done.size() != messages.size()) return;
    if (replaces)
        registry_.Start(
            registry_.SetValues(replaces->folder, {&replaces->number, 1},
                                {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked}));
    // The user may have deleted the original in the meantime.
    if (origin)
        registry_.ChangeTracked(
            origin->message, {.setFlags = origin->flags},
            [](const Status& marked) {
                if (!marked) LogError("MailActions", "marking the original: " + marked.error().text);
            },
            true);
    for (const ActionRegistry::Action& action : followUps) {
        if (action) action->AddMessages(result.copies);
        registry_.Start(action);
    }
}

}
