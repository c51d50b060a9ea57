#include "imap/folders/Mirror.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/RenamedFolders.h"
#include "imap/folders/TextNames.h"
#include "imap/protocol/Flags.h"
#include "imap/session/ImapConnection.h"
#include "message/rfc822/HeaderDate.h"
#include "store/accounts/Account.h"
#include "store/accounts/ServerLists.h"
#include "store/msgbase/FilingTimes.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/StoppableReads.h"
#include "store/outbox/Outgoing.h"

namespace mailer::imap {

namespace {

using Numbers = std::vector<MessageNumber>;
using Watcher = TImapFolderWatcher;

constexpr std::chrono::minutes kFlagCheckPeriod(5);
constexpr int kLossLimit = 3; // See NoteLoss.
constexpr std::chrono::minutes kPauseAfterLosses(5);
constexpr DataFile kPendingFile{"PENDING.IMQ", "PENDING.EMQ"};

constexpr std::pair<std::uint32_t, unsigned> kFlagPairs[] = {
    {MessageFlag::Deleted, ImapFlag::Deleted},  {MessageFlag::Read, ImapFlag::Seen},
    {MessageFlag::Replied, ImapFlag::Answered}, {MessageFlag::Parked, ImapFlag::Draft},
    {MessageFlag::Flagged, ImapFlag::Flagged},
};

// Returns the flags that a message of an Outbox takes over from the server. Only this program queues it, so a
// draft stays one when another client has removed its flag or undeleted it. A queued message stays queued,
// because some servers flag whatever is in their folder for drafts. Listings find those that another computer
// holds back.
unsigned FlagsForOutbox(const MessageRecord& record, unsigned reported) {
    if (reported & ImapFlag::Deleted) return reported;
    const bool isDraft = record.Is(MessageFlag::Parked) || !record.Live();
    return isDraft ? reported | ImapFlag::Draft : reported & ~ImapFlag::Draft;
}

// The copies may be dropped every day for years. The entries kept are a week apart or, if they are old, an
// eighth of their age.
void NoteDrop(std::vector<std::pair<Uid, std::uint32_t>>& drops, Uid highest) {
    const std::uint32_t now = ToStoredSeconds(platform::SystemClock().NowSeconds());
    if (highest <= (drops.empty() ? 0 : drops.back().first)) return;
    drops.emplace_back(highest, now);
    constexpr std::uint32_t kWeek = 7 * 24 * 60 * 60;
    for (std::size_t i = 1; i + 1 < drops.size();)
        if (const std::uint32_t next = drops[i + 1].second;
            next - drops[i - 1].second < kWeek + (now - next) / 8)
            drops.erase(drops.begin() + static_cast<std::ptrdiff_t>(i));
        else
            ++i;
}

// Returns whether the user name has got a domain since `earlier` was noted, and the server is the same. Some
// providers begin to ask for that.
bool HasOnlyGotDomain(const TUser& account, std::string_view earlier) {
    const std::string user = account.GetUserName();
    TDataContainer before = account.GetSettings();
    before.Set(AccountProperty::UserName, account.Context().secrets.Seal(user.substr(0, user.find('@'))));
    return CutToken(earlier, ' ') == GetServerKey(account, before);
}

}

unsigned MsgFlagsToImapFlags(std::uint32_t flags) {
    unsigned result = 0;
    for (const auto& [local, remote] : kFlagPairs) result |= flags & local ? remote : 0;
    return result;
}

std::uint32_t ImapFlagsToMsgFlags(unsigned flags) {
    std::uint32_t result = 0;
    for (const auto& [local, remote] : kFlagPairs) result |= flags & remote ? local : 0;
    return result;
}

std::vector<Uid> UidsOf(std::span<const MessageRecord> records) {
    std::vector<Uid> uids(records.size());
    std::ranges::transform(records, uids.begin(), &MessageRecord::imapUid);
    return uids;
}

KnownMessages::Key KeyOf(const MessageRow& row) {
    const MessageRecord& record = row.Record();
    return KnownMessages::KeyOf(row.Text(MessageField::MessageId), record.size, TimeOf(record.received));
}

KnownMessages::Key KeyOf(const TMailMessage& message) {
    const MessageRecord& record = message.record;
    return KnownMessages::KeyOf(message.Get(MessageField::MessageId), record.size, TimeOf(record.received));
}

Watcher::TImapFolderWatcher(StoredFiles& files, Ref<FolderHandle> folder, State state,
                            std::function<void()> stateChanged)
    : files_(files),
      folder_(std::move(folder)),
      stateChanged_(std::move(stateChanged)),
      unreadable_(*folder_),
      state_(state) {
    if (state_.presence == Presence::Missing) HideUnread();
}

Watcher::Settings Watcher::GetSettings() const {
    const std::lock_guard lock(mutex_);
    return settings_;
}

void Watcher::SetSettings(Settings settings) {
    const std::lock_guard lock(mutex_);
    settings_ = std::move(settings);
}

Watcher::State Watcher::GetState() const {
    const std::lock_guard lock(mutex_);
    return state_;
}

void Watcher::ChangeState(const std::function<void(State&)>& change) {
    std::unique_lock lock(mutex_);
    const State before = state_;
    change(state_);
    if (state_ == before) return;
    lock.unlock();
    stateChanged_();
}

void Watcher::NoteSeen(std::chrono::sys_seconds now) {
    const std::lock_guard lock(mutex_);
    seen_ = ToStoredSeconds(now);
}

std::uint32_t Watcher::Generation() const {
    const std::lock_guard lock(mutex_);
    return generation_;
}

bool Watcher::TakeReplaced() {
    const std::lock_guard lock(mutex_);
    return std::exchange(isReplaced_, false);
}

void Watcher::SetPresence(Presence presence) {
    const bool isNewlyMissing = presence == Presence::Missing && GetState().presence != presence;
    ChangeState([&](State& state) {
        if (state.presence == presence) return;
        inStep_ = {};
        isListedAgain_ = false;
        if (presence == Presence::Missing) state.lastSeen = seen_;
        state.presence = presence;
    });
    if (isNewlyMissing) HideUnread();
}

void Watcher::NoteListedAgain() {
    const std::lock_guard lock(mutex_);
    isListedAgain_ = true;
}

bool Watcher::IsListedAgain() const {
    const std::lock_guard lock(mutex_);
    return isListedAgain_;
}

void Watcher::HideUnread() { folder_->SetCounts({folder_->GetCounts().total, 0}); }

// If another program has renamed the mailbox, the changes that the server has not got follow the messages.
void Watcher::ReportUnsent() {
    std::unique_lock lock(baseMutex_);
    if (!EnsureIndex()) return;
    std::set<Uid> uids;
    for (const PendingChange& change : Pending().All()) uids.insert(change.uids.begin(), change.uids.end());
    FolderBase base = folder_->OpenBase();
    std::vector<GoneMessage> messages;
    for (const Uid uid : uids) {
        const MessageValues unsent = UnsentChanges(uid);
        const auto message = base->GetMessage(Find(uid));
        if (message && (*message)->record.Live() && unsent != MessageValues())
            messages.push_back({*message, unsent});
    }
    lock.unlock();
    if (onGone && !messages.empty()) onGone(messages);
}

void Watcher::OnPresence(Presence presence) {
    // A standard folder is created again when the account needs it. The mail of a missing one may be only
    // here.
    const bool keepsMail = GetState().presence == Presence::Missing && folder_->GetCounts().total > 0;
    if (presence == Presence::NotSelectable && (GetSettings().isStandard || keepsMail))
        presence = Presence::Missing;
    const bool isLost = presence == Presence::Missing && GetState().presence == Presence::Selectable;
    SetPresence(presence);
    if (isLost) ReportUnsent();
    if (presence != Presence::NotSelectable || UidValidity() == 0) return;
    if (const Status given = GiveUp(); !given) LogError("IMAP", given.error().text);
}

Status Watcher::GiveUp() {
    const std::lock_guard lock(baseMutex_);
    Numbers all;
    Status done =
        folder_->OpenBase()->ForEach({.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
            all.push_back(row.Record().number);
            return true;
        });
    if (done) done = MarkGone(all);
    if (!done) return done;
    index_.emplace();
    folder_->SetCounts({});
    ChangeState([this](State& state) {
        isReplaced_ = true;
        state = {.presence = state.presence, .filteredUntil = std::max(state.filteredUntil, 1u)};
    });
    return Pending().RemoveFirst(Pending().All().size());
}

PendingChanges& Watcher::Pending() {
    auto file = folder_->BaseFile().replace_filename(kPendingFile.Name(files_.Enciphered()));
    if (!pending_) pending_.emplace(files_, file);
    pending_->SetFile(std::move(file));
    return *pending_;
}

MessageValues Watcher::UnsentChanges(Uid uid) {
    const FlagReply unset = Pending().Overlay({uid, 0}), set = Pending().Overlay({uid, ~0u});
    // A message that has got away from its deletion is left alone.
    if (unset.flags & ImapFlag::Deleted) return {};
    return {.setFlags = ImapFlagsToMsgFlags(unset.flags),
            .clearFlags = ImapFlagsToMsgFlags(~set.flags),
            .colour = unset.colour};
}

Status Watcher::MarkGone(std::span<const MessageNumber> numbers, std::uint32_t mark) {
    if (numbers.empty()) return {};
    const auto changed = folder_->OpenBase()->Change(
        numbers, {.setFlags = MessageFlag::Deleted | MessageFlag::GoneFromServer | mark,
                  .clearFlags = (MessageFlag::Parked | MessageFlag::AwaitsRules) & ~mark});
    return changed ? Status() : changed.error();
}

Result<std::vector<Watcher::Entry>> Watcher::Reindex() {
    std::vector<Entry> entries;
    const Status walked =
        folder_->OpenBase()->ForEach({.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            entries.push_back({record.imapUid, record.number, record.flags, record.received});
            return true;
        });
    if (!walked) return walked.error();
    std::ranges::stable_sort(entries, {}, &Entry::uid);
    // A crash can leave a copy that had not got its UID yet.
    Numbers strays;
    std::size_t kept = 0;
    for (const Entry& entry : entries) {
        if (entry.uid == 0 || (kept > 0 && entries[kept - 1].uid == entry.uid))
            strays.push_back(entry.number);
        else
            entries[kept++] = entry;
    }
    entries.resize(kept);
    if (auto marked = MarkGone(strays); !marked) return marked.error();
    index_.emplace().reserve(entries.size());
    for (const Entry& entry : entries) index_->emplace_back(entry.uid, entry.number);
    return entries;
}

Status Watcher::EnsureIndex() {
    if (index_) return {};
    const auto entries = Reindex();
    return entries ? Status() : entries.error();
}

MessageNumber Watcher::Find(Uid uid) const {
    const auto found = std::ranges::lower_bound(*index_, std::pair(uid, MessageNumber{0}));
    return found != index_->end() && found->first == uid ? found->second : 0;
}

void Watcher::AddToIndex(std::span<const Uid> uids, std::span<const MessageNumber> numbers) {
    const auto before = static_cast<std::ptrdiff_t>(index_->size());
    for (std::size_t i = 0; i < uids.size(); ++i) index_->emplace_back(uids[i], numbers[i]);
    std::sort(index_->begin() + before, index_->end());
    std::inplace_merge(index_->begin(), index_->begin() + before, index_->end());
    ChangeState([&](State& state) {
        while (state.uidNext != 0 && Find(state.uidNext) != 0) ++state.uidNext;
    });
}

// Until the first complete listing, the counts are those that the server reported.
Status Watcher::UpdateCounts() {
    const State state = GetState();
    return state.uidNext != 0 && state.presence != Presence::Missing ? folder_->UseCountsOfBase() : Status();
}

Result<std::vector<Watcher::Entry>> Watcher::ReadEntries(std::stop_token stop) {
    const std::lock_guard lock(baseMutex_);
    const std::function<bool()> mustStop = [&stop] { return stop.stop_requested(); };
    const StoppableReads stoppable(mustStop);
    return Reindex();
}

void Watcher::SetServer(std::string key) {
    const std::lock_guard lock(mutex_);
    server_ = std::move(key);
    isCompared_ = false;
}

bool Watcher::IsCompared() const {
    const std::lock_guard lock(mutex_);
    return isCompared_;
}

bool Watcher::HasOtherServer() const {
    const std::lock_guard lock(mutex_);
    return !server_.empty() && !state_.server.empty() &&
           CompareMailboxes(server_, state_.server) != SharedIds::All;
}

Status Watcher::OnSelecting(TImapThread& connection, std::uint32_t uidValidity) {
    if (onSelecting)
        if (auto compared = onSelecting(connection, *this, uidValidity); !compared) return compared;
    std::unique_lock lock(mutex_);
    isCompared_ = true;
    const std::string server = server_;
    const State before = state_;
    lock.unlock();
    if (!HasOtherServer() || before.uidValidity != uidValidity ||
        CompareMailboxes(server, before.server) == SharedIds::None)
        return {};
    const auto isSame = HasSameMessages(connection, *this);
    if (!isSame) return isSame.error();
    if (!*isSame) return {}; // NoteValidity starts over.
    ChangeState([&](State& state) { state.server = server; });
    return {};
}

Status Watcher::NoteValidity(std::uint32_t uidValidity) {
    const std::lock_guard lock(baseMutex_);
    std::unique_lock stateLock(mutex_);
    const std::string server = server_.empty() ? state_.server : server_;
    stateLock.unlock();
    // Many servers give every mailbox the same UIDVALIDITY.
    if (!HasOtherServer() && GetState().uidValidity == uidValidity) {
        ChangeState([&](State& state) { state.server = server; });
        return {};
    }
    return StartOver(uidValidity, server);
}

Status Watcher::Forget(bool hasCopies) {
    const std::lock_guard lock(baseMutex_);
    const State state = GetState();
    return StartOver(state.uidValidity, state.server, hasCopies);
}

Status Watcher::StartOver(std::uint32_t uidValidity, const std::string& server, bool hasCopies) {
    Numbers gone, kept;
    // What was in the Trash has been deleted twice. Flagged and important messages are in other folders too.
    const SpecialUse use = GetSettings().use;
    const bool isMissing =
        IsMissing() && use != SpecialUse::Trash && use != SpecialUse::Flagged && use != SpecialUse::Important;
    // When the account gets another server, the user decides what happens to the old mail. Nevertheless, sent
    // mail stays if that server has no such folder, or calls it otherwise.
    const bool isDecided = HasOtherServer() && !HasOnlyGotDomain(folder_->Account(), GetState().server) &&
                           use != SpecialUse::Sent;
    const bool keepsMail = (folder_->IsOutbox() || isMissing) && !hasCopies && !isDecided;
    std::uint32_t newest = 0;
    std::size_t queued = 0;
    Status done =
        folder_->OpenBase()->ForEach({.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
            const OutgoingState state = GetOutgoingState(row.Record());
            (keepsMail && state != OutgoingState::Gone ? kept : gone).push_back(row.Record().number);
            queued += state == OutgoingState::Queued || state == OutgoingState::Postponed;
            if (!row.Record().Is(MessageFlag::AwaitsRules)) newest = std::max(newest, row.Record().received);
            return true;
        });
    if (done) done = MarkGone(kept, kOnlyHere);
    if (done) done = MarkGone(gone);
    if (!done) return done;
    index_.emplace();
    std::set<Uid> changed;
    for (const PendingChange& change : Pending().All())
        changed.insert(change.uids.begin(), change.uids.end());
    if (!changed.empty() && !hasCopies && !isMissing)
        TellUser(FormatText(NamedText::ImapChangesDropped, DisplayName(), changed.size()));
    if (queued != 0 && folder_->IsOutbox() && !hasCopies)
        TellUser(FormatText(NamedText::ImapQueueReplaced, DisplayName(), queued));
    ChangeState([&](State& state) {
        // An empty mailbox has been listed too.
        const std::uint32_t seen = state.uidNext != 0 ? std::max(newest, 1u) : newest;
        state = {.presence = state.presence,
                 .uidValidity = uidValidity,
                 .filteredUntil = std::max(state.filteredUntil, seen),
                 .server = server};
        isReplaced_ = true;
        ++generation_;
        unreadable_.Clear();
        listedModSeq_ = 0;
    });
    return Pending().RemoveFirst(Pending().All().size());
}

Result<Numbers> Watcher::FindOnlyHere() const {
    Numbers found;
    const Status walked = folder_->OpenBase()->ForEach(
        {.require = MessageFlag::GoneFromServer | kOnlyHere, .exclude = 0}, [&](const MessageRow& row) {
            found.push_back(row.Record().number);
            return true;
        });
    return walked ? Result(std::move(found)) : walked.error();
}

Status Watcher::DropCopies() {
    if (IsMissing()) return {};
    const std::lock_guard lock(baseMutex_);
    Numbers dropped;
    Uid highest = 0;
    const Status walked =
        folder_->OpenBase()->ForEach({.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
            if (row.Record().Is(MessageFlag::AwaitsRules) || !row.Text(MessageField::Memo).empty() ||
                !row.Text(MessageField::Tags).empty() || (folder_->IsOutbox() && row.Record().Live()))
                return true;
            dropped.push_back(row.Record().number);
            highest = std::max(highest, row.Record().imapUid);
            return true;
        });
    if (!walked) return walked;
    // When the messages come back, they must neither meet the rules again nor count as new mail.
    ChangeState([&](State& state) {
        state.lastFiltered = std::max(state.lastFiltered, highest);
        state.filteredUntil = std::max(state.filteredUntil, 1u);
        state.uidNext = 0;
        NoteDrop(state.drops, highest);
    });
    index_.reset();
    return MarkGone(dropped);
}

Result<bool> Watcher::OnSelected(const MailboxState& state) {
    if (auto noted = NoteValidity(state.uidValidity); !noted) return noted.error();
    const std::lock_guard lock(baseMutex_);
    if (auto indexed = EnsureIndex(); !indexed) return indexed.error();
    const Uid listed = GetState().uidNext;
    return listed != 0 && index_->size() == state.exists && (state.uidNext == 0 || state.uidNext == listed);
}

Status Watcher::OnChanged(std::span<const FlagReply> flags, std::span<const Uid> expunged) {
    std::unique_lock lock(baseMutex_);
    if (auto indexed = EnsureIndex(); !indexed) return indexed;
    FolderBase base = folder_->OpenBase();
    const PendingChanges& pending = Pending();
    std::map<MessageNumber, FlagReply> latest;
    for (const FlagReply& reply : flags)
        if (const MessageNumber number = Find(reply.uid)) latest[number] = pending.Overlay(reply);
    // Few different states occur, so the messages are changed in groups.
    std::map<std::pair<unsigned, std::int32_t>, Numbers> groups;
    std::vector<GoneMessage> messages;
    const auto noteGone = [&](MessageNumber number, Uid uid) {
        constexpr std::uint32_t kNotes =
            MessageFlag::Memo | MessageFlag::TagsChanged | MessageFlag::Forwarded;
        const auto record = base->GetRecord(number);
        if (!record || !record->Live()) return;
        const MessageValues unsent = UnsentChanges(uid);
        if (!record->Is(kNotes) && record->priority == 0 && unsent == MessageValues()) return;
        if (auto message = base->GetMessage(number)) messages.push_back({*message, unsent});
    };
    for (const auto& [number, reply] : latest) {
        const auto record = base->GetRecord(number);
        if (!record) continue;
        const std::int32_t colour = reply.colour.value_or(record->colour);
        const unsigned taken = folder_->IsOutbox() ? FlagsForOutbox(*record, reply.flags) : reply.flags;
        if (MsgFlagsToImapFlags(record->flags) != taken || record->colour != colour)
            groups[{taken, colour}].push_back(number);
        if (taken & ImapFlag::Deleted) noteGone(number, reply.uid);
    }
    for (const auto& [state, numbers] : groups)
        if (const auto changed = base->Change(numbers, {.setFlags = ImapFlagsToMsgFlags(state.first),
                                                        .clearFlags = ImapFlagsToMsgFlags(~state.first),
                                                        .colour = state.second});
            !changed)
            return changed.error();

    Numbers gone;
    for (const Uid uid : expunged)
        if (const MessageNumber number = Find(uid)) {
            gone.push_back(number);
            noteGone(number, uid);
        }
    if (auto removed = Remove(gone); !removed) return removed;
    const Status counted = groups.empty() && gone.empty() ? Status() : UpdateCounts();
    lock.unlock();
    if (onGone && !messages.empty()) onGone(messages);
    return counted;
}

Status Watcher::Remove(Numbers gone) {
    if (gone.empty()) return {};
    if (auto marked = MarkGone(gone); !marked) return marked;
    std::ranges::sort(gone);
    std::erase_if(*index_, [&](const auto& entry) { return std::ranges::binary_search(gone, entry.second); });
    return {};
}

Status Watcher::RemoveMoved(std::span<const Uid> uids) {
    const std::lock_guard lock(baseMutex_);
    if (auto indexed = EnsureIndex(); !indexed) return indexed;
    Numbers gone;
    for (const Uid uid : uids)
        if (const MessageNumber number = Find(uid)) gone.push_back(number);
    const Status removed = Remove(std::move(gone));
    return removed ? UpdateCounts() : removed;
}

Result<std::vector<MessageRecord>> Watcher::Resolve(std::span<const MessageNumber> numbers,
                                                    ActionResult* result) const {
    FolderBase base = folder_->OpenBase();
    std::vector<MessageRecord> records;
    for (const MessageNumber number : numbers) {
        const auto record = base->GetRecord(number);
        if (!record && record.error().kind != ErrorKind::NotFound) return record.error();
        if (record && record->imapUid != 0 && !record->Is(MessageFlag::GoneFromServer))
            records.push_back(*record);
        else if (result)
            result->refused.push_back({number, GetLng(NamedText::ImapNotOnServer)});
    }
    return records;
}

Result<Numbers> Watcher::AddMessages(std::vector<NewMessage> messages) {
    if (folder_->IsOutbox())
        for (NewMessage& message : messages) ArriveAsDraft(message);
    const std::lock_guard lock(baseMutex_);
    return AddListed(std::move(messages));
}

Result<Numbers> Watcher::AddOwnMessages(std::vector<NewMessage> messages) {
    const std::lock_guard lock(baseMutex_);
    // A listing may have been faster. In an Outbox, it has made drafts that lack the options of the editor.
    if (folder_->IsOutbox())
        if (auto removed = RemoveListedDrafts(messages); !removed) return removed.error();
    std::vector<std::pair<std::string, std::string>> notes;
    for (const NewMessage& message : messages) notes.emplace_back(message.memo, message.tags);
    auto numbers = AddListed(std::move(messages));
    if (!numbers) return numbers;
    // In other folders, the listing only lacks the notes.
    std::vector<std::pair<MessageNumber, MessageValues>> wrong;
    FolderBase base = folder_->OpenBase();
    for (std::size_t i = 0; i < notes.size(); ++i) {
        const auto& [memo, tags] = notes[i];
        if (memo.empty() && tags.empty()) continue;
        const auto listed = base->GetMessage((*numbers)[i]);
        if (!listed) continue;
        MessageValues values;
        if (!memo.empty() && (*listed)->Memo().empty()) values.memo = memo;
        if (!tags.empty() && (*listed)->Get(MessageField::Tags).empty()) values.tags = tags;
        if (values != MessageValues()) wrong.emplace_back((*numbers)[i], std::move(values));
    }
    if (const auto corrected = base->ChangeEach(wrong); !corrected) return corrected.error();
    return numbers;
}

Status Watcher::RemoveListedDrafts(std::span<const NewMessage> messages) {
    constexpr std::uint32_t kStateFlags = MessageFlag::Parked | MessageFlag::Delayed;
    if (auto indexed = EnsureIndex(); !indexed) return indexed;
    FolderBase base = folder_->OpenBase();
    // The server chooses the UID, and must not have another message sent by naming that of one.
    const auto isOwnText = [&](MessageNumber number, const std::shared_ptr<const ByteFile>& text) {
        if (!text || !base->StoreBody(number, text, BodyPart::Whole)) return false;
        const auto stored = base->FindBody(number);
        const auto bytes = stored ? stored->Bytes() : stored.error();
        const auto own = text->ReadWhole();
        return bytes && own && *bytes == *own;
    };
    Numbers drafts;
    for (const NewMessage& message : messages) {
        const MessageNumber number = Find(UidOfText(message.serverId));
        const auto listed = number ? base->GetMessage(number) : Ref<TMailMessage>();
        if (!listed || !*listed || !(*listed)->record.Live()) continue;
        const bool isComplete = ((*listed)->record.flags & kStateFlags) == (message.flags & kStateFlags) &&
                                (*listed)->Get(MessageField::IsOurs).empty() == !message.isOurs;
        if (!isComplete && isOwnText(number, message.raw)) drafts.push_back(number);
    }
    return Remove(std::move(drafts));
}

Result<Numbers> Watcher::AddListed(std::vector<NewMessage> messages) {
    if (auto indexed = EnsureIndex(); !indexed) return indexed.error();
    std::vector<Uid> all, added;
    std::erase_if(messages, [&](const NewMessage& message) {
        all.push_back(UidOfText(message.serverId));
        return all.back() == 0 || Find(all.back()) != 0;
    });
    const PendingChanges& pending = Pending();
    for (NewMessage& message : messages) {
        added.push_back(UidOfText(message.serverId));
        const FlagReply state =
            pending.Overlay({added.back(), MsgFlagsToImapFlags(message.flags), message.colour});
        message.flags = (message.flags & ~ImapFlagsToMsgFlags(~0u)) | ImapFlagsToMsgFlags(state.flags);
        message.colour = state.colour.value_or(0);
    }
    auto numbers = folder_->OpenBase()->AddMessages(messages);
    if (!numbers) return numbers;
    std::vector<std::pair<MessageNumber, std::uint32_t>> times;
    const auto drops = GetState().drops;
    for (std::size_t i = 0; i < added.size(); ++i)
        if (const auto drop =
                std::ranges::lower_bound(drops, added[i], {}, [](const auto& each) { return each.first; });
            drop != drops.end())
            times.emplace_back((*numbers)[i], drop->second);
    if (auto noted = SetFilingTimes(files_, folder_->BaseFile(), folder_.get(), times); !noted)
        LogError("IMAP", noted.error().text);
    AddToIndex(added, *numbers);
    numbers->clear();
    for (const Uid uid : all) numbers->push_back(Find(uid));
    if (auto counted = UpdateCounts(); !counted) return counted.error();
    return numbers;
}

Result<Numbers> Watcher::AddCopies(FolderHandle& source, std::span<const MessageNumber> numbers,
                                   std::span<const Uid> uids) {
    const std::lock_guard lock(baseMutex_);
    if (auto indexed = EnsureIndex(); !indexed) return indexed.error();
    Numbers originals;
    std::vector<Uid> added;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        if (Find(uids[i]) != 0) continue;
        originals.push_back(numbers[i]);
        added.push_back(uids[i]);
    }
    FolderBase from = source.OpenBase(), base = folder_->OpenBase();
    CopyOptions options{.asNew = true, .incomplete = true};
    if (folder_->IsOutbox()) ArriveAsDraft(options);
    auto copies = base->CopyMessagesFrom(from.base, originals, options);
    if (!copies) return copies;
    std::vector<std::pair<MessageNumber, MessageValues>> ids;
    for (std::size_t i = 0; i < added.size(); ++i)
        ids.push_back({(*copies)[i], {.serverId = std::to_string(added[i])}});
    if (const auto changed = base->ChangeEach(ids); !changed) return changed.error();
    AddToIndex(added, *copies);
    copies->clear();
    for (const Uid uid : uids) copies->push_back(Find(uid));
    if (auto counted = UpdateCounts(); !counted) return counted.error();
    return copies;
}

Status Watcher::NoteListed(Uid uidNext) {
    ChangeState([&](State& state) { state.uidNext = std::max(uidNext, Uid{1}); });
    return UpdateCounts();
}

std::uint32_t Watcher::ListedUntil() const {
    const std::lock_guard lock(mutex_);
    return listedUntil_;
}

void Watcher::SetListedUntil(std::uint32_t time) {
    const std::lock_guard lock(mutex_);
    listedUntil_ = time;
}

void Watcher::NoteFlagsListed(std::uint64_t modSeq, std::chrono::sys_seconds now) {
    const std::lock_guard lock(mutex_);
    listedModSeq_ = modSeq;
    flagsCompared_ = now;
}

bool Watcher::TakeFlagCheck(std::chrono::sys_seconds now) {
    const std::lock_guard lock(mutex_);
    // The clock may have been set back.
    if (std::chrono::abs(now - flagsCompared_) < kFlagCheckPeriod) return false;
    flagsCompared_ = now;
    return true;
}

bool Watcher::HasFlagsOf(std::uint64_t modSeq) const {
    const std::lock_guard lock(mutex_);
    return modSeq != 0 && listedModSeq_ == modSeq;
}

void Watcher::NoteInStep(const MailboxState& state, std::uint32_t unseen) {
    const std::lock_guard lock(mutex_);
    inStep_ = {state, unseen};
}

void Watcher::NoteKeptUidNext() {
    ChangeState([](State& state) { state.keepsUidNext = true; });
}

bool Watcher::IsStillInStep(const MailboxState& state, std::uint32_t unseen) const {
    const std::lock_guard lock(mutex_);
    return inStep_ == std::pair(state, unseen) && state_.uidValidity == state.uidValidity &&
           state_.uidNext == state.uidNext;
}

bool Watcher::IsUnfiltered(Uid uid, std::chrono::sys_seconds received) const {
    const std::lock_guard lock(mutex_);
    if (uid <= state_.lastFiltered) return false;
    if (state_.uidNext != 0) return true;
    return state_.filteredUntil != 0 ? received > TimeOf(state_.filteredUntil)
                                     : IsSameMailbox(settings_.rawName, "INBOX");
}

void Watcher::NoteFiltered(Uid upTo) {
    ChangeState([&](State& state) { state.lastFiltered = std::max(state.lastFiltered, upTo); });
}

Status Watcher::Change(std::span<const MessageNumber> numbers, const MessageValues& values,
                       const std::function<Result<Numbers>()>& changeLocally, bool isByReply) {
    const std::lock_guard lock(baseMutex_);
    const auto before = Resolve(numbers);
    if (!before) return before.error();
    auto changed = changeLocally();
    if (!changed) return changed.error();
    std::ranges::sort(*changed);
    PendingChange change{UidValidity(), MsgFlagsToImapFlags(values.setFlags & ~values.clearFlags),
                         MsgFlagsToImapFlags(values.clearFlags), values.colour};
    if (change.set == 0 && change.clear == 0 && !change.colour) return {};
    unsigned present = 0;
    for (const MessageRecord& record : *before) {
        if (!std::ranges::binary_search(*changed, record.number)) continue;
        change.uids.push_back(record.imapUid);
        present |= MsgFlagsToImapFlags(record.flags);
        if (isByReply && (values.setFlags & MessageFlag::Replied & ~record.flags) != 0)
            change.replied.push_back(record.imapUid);
    }
    if (change.uids.empty()) return {};
    if (change.clear & ImapFlag::Deleted)
        if (auto kept = Pending().Keep(change.uids); !kept) TellUser(kept.error().text);
    if (change.set != 0) change.clear &= present; // Saves the second command for most deletions.
    // The line may be good again. Reading alone does not end the pause, because the next text would wait
    // until the connection breaks.
    if (((change.set | change.clear) & ~ImapFlag::Seen) != 0 || change.colour) pausesUntil_.reset();
    if (auto added = Pending().Add(std::move(change)); !added) TellUser(added.error().text);
    return UpdateCounts();
}

Status Watcher::Change(std::span<const MessageNumber> numbers, const MessageValues& values) {
    return Change(numbers, values, [&]() -> Result<Numbers> {
        const auto records = Resolve(numbers);
        if (!records) return records.error();
        Numbers present;
        for (const MessageRecord& record : *records) present.push_back(record.number);
        if (present.empty()) return present;
        if (const auto changed = folder_->OpenBase()->Change(present, values); !changed)
            return changed.error();
        return present;
    });
}

Status Watcher::MoveToTrashLater(std::span<const MessageNumber> numbers) {
    const std::lock_guard lock(baseMutex_);
    const auto records = Resolve(numbers);
    if (!records) return records.error();
    const std::vector<Uid> uids = UidsOf(*records);
    if (auto added = Pending().Add({.uidValidity = UidValidity(), .uids = uids, .toTrash = true}); !added) {
        (void)Pending().Keep(uids); // The user is told that they stay.
        return added;
    }
    Numbers present;
    for (const MessageRecord& record : *records) present.push_back(record.number);
    if (const auto changed = folder_->OpenBase()->Change(present, {.setFlags = MessageFlag::Deleted});
        !changed)
        return changed.error();
    return UpdateCounts();
}

Status Watcher::ExpungeLater(std::span<const MessageNumber> numbers) {
    const std::lock_guard lock(baseMutex_);
    const auto records = Resolve(numbers);
    if (!records || records->empty()) return records ? Status() : records.error();
    return Pending().Add({.uidValidity = UidValidity(), .uids = UidsOf(*records), .expunges = true});
}

std::optional<PendingChange> Watcher::FirstPending() {
    const std::lock_guard lock(baseMutex_);
    return Pending().All().empty() ? std::nullopt : std::optional(Pending().All().front());
}

Status Watcher::NoteCopyingToTrash(const MailboxState& trash) {
    const std::lock_guard lock(baseMutex_);
    const auto& all = Pending().All();
    return !all.empty() && all.front().toTrash ? Pending().NoteCopying(trash) : Status();
}

Status Watcher::RemovePending(const PendingChange& sent) {
    const std::lock_guard lock(baseMutex_);
    refusedSince_.reset();
    losses_ = 0;
    pausesUntil_.reset();
    const auto& all = Pending().All();
    return Pending().RemoveFirst(!all.empty() && all.front().uidValidity == sent.uidValidity ? 1 : 0);
}

std::chrono::steady_clock::duration Watcher::NoteRefusal(platform::SteadyTime now) {
    const std::lock_guard lock(baseMutex_);
    return now - refusedSince_.emplace(refusedSince_.value_or(now));
}

void Watcher::NoteLoss(platform::SteadyTime now) {
    const std::lock_guard lock(baseMutex_);
    if (++losses_ >= kLossLimit) pausesUntil_ = now + kPauseAfterLosses;
}

bool Watcher::IsPausing(platform::SteadyTime now) {
    const std::lock_guard lock(baseMutex_);
    return pausesUntil_ && now < *pausesUntil_;
}

Numbers Watcher::NumbersOf(std::span<const Uid> uids) {
    const std::lock_guard lock(baseMutex_);
    Numbers numbers;
    if (!EnsureIndex()) return numbers;
    for (const Uid uid : uids)
        if (const MessageNumber number = Find(uid)) numbers.push_back(number);
    return numbers;
}

}
