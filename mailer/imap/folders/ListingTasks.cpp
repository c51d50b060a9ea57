#include "imap/folders/ListingTasks.h"

#include "core/Texts.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/FlagTasks.h"
#include "imap/folders/LostMail.h"
#include "imap/folders/SummaryReceiver.h"
#include "imap/folders/TextNames.h"
#include "imap/protocol/Flags.h"

namespace mailer::imap {

namespace {

using Listing = TImapGetFolderContentsTask;
using Counting = TImapFoldersCounterStatusTask;
using Urgency = TImapCmdTask::Urgency;
using Entry = TImapFolderWatcher::Entry;

// The first window is small, so that rows appear at once.
constexpr std::size_t kFirstWindow = 100, kLargestWindow = 4000;
// After that, the comparison of flags lets no other task pass. The rules and the notice of new mail wait for
// it, and the user may read on and on.
constexpr std::chrono::seconds kLongestDelay(30);

TImapCmdTask::Traits TraitsOf(Listing::Reason reason, std::optional<TextId> description) {
    constexpr TImapCmdTask::Traits kTraits[] = {
        {Text::ListFolderContentsIdleMode, 8, Urgency::Background},
        {Text::ListFolderContentsManual, 20, Urgency::Dispensable},
        {Text::ListFolderContentsRefresh, 20, Urgency::Dispensable},
        {Text::DownloadFolderContentsTask, 19, Urgency::Dispensable},
        {Text::UpdateFolderCountersPrecise, 14, Urgency::Needed},
        {Text::ListFolderContentsIdleMode, 8, Urgency::Background},
    };
    TImapCmdTask::Traits traits = kTraits[static_cast<int>(reason)];
    if (description) traits.description = *description;
    return traits;
}

TImapCmdTask::Traits TraitsOf(Counting::Reason reason, const Mailbox& mailbox) {
    if (reason == Counting::Reason::Background)
        return {NamedText::ImapUpdateCounters, 6, Urgency::Background};
    const int asked = IsSameMailbox(mailbox.RawName(), "INBOX") ? 39 : 10;
    return {NamedText::ImapUpdateCounters, reason == Counting::Reason::Asked ? asked : 7,
            Urgency::Dispensable};
}

}

Listing::TImapGetFolderContentsTask(ImapAccount& account, Mirror mirror, Reason reason,
                                    std::optional<TextId> description)
    : MirrorTask(TraitsOf(reason, description), account, std::move(mirror), Validity::Any), reason_(reason) {
    if (IsAwaited()) mirror_->Folder()->BeginLoading();
    if (reason_ == Reason::Refresh) mirror_->Unreadable().Clear();
    if (reason_ != Reason::Maintenance) WaitWhileBusy();
}

void Listing::OnEnded(const Status&) {
    if (IsAwaited()) mirror_->Folder()->EndLoading();
}

bool Listing::Covers(const TImapCmdTask& newer) const {
    const auto* other = Sibling<Listing>(newer);
    if (!other || reason_ == Reason::Maintenance || other->reason_ == Reason::Maintenance) return false;
    if (reason_ == Reason::Flags || other->reason_ == Reason::Flags) return other->reason_ == Reason::Flags;
    return other->reason_ == Reason::Changed || reason_ == Reason::Refresh ||
           (reason_ != Reason::Changed && other->reason_ != Reason::Refresh);
}

void Listing::NoteUnlisted(Uid uid) {
    firstUnlisted_ = firstUnlisted_ == 0 ? uid : std::min(firstUnlisted_, uid);
}

Result<bool> Listing::FetchSummaries(TImapThread& connection, std::vector<Uid> missing) {
    firstUnlisted_ = 0;
    refusal_ = {};
    std::erase_if(missing, [this](Uid uid) {
        if (!mirror_->Unreadable().Contains(uid)) return false;
        NoteUnlisted(uid);
        return true;
    });
    if (missing.empty()) return true;
    SummaryReceiver summaries(account_, mirror_, TimeOf(listedUntil_), firstNew_, newUnread_);
    if (account_.StopToken().stop_requested()) Cancel();

    const bool wasListed = mirror_->GetState().uidNext != 0;
    Status done;
    std::vector<Uid> omitted; // The server has left them out of its answer.
    bool hasAskedTwice = false, hasAny = false;
    for (std::size_t size = kFirstWindow; done && !missing.empty();
         size = std::min(size * 4, kLargestWindow)) {
        if (missing.back() < limitedFrom_) groupLimit_ = 0;
        const std::size_t count = std::min(groupLimit_ != 0 ? groupLimit_ : size, missing.size());
        const auto first = missing.end() - static_cast<std::ptrdiff_t>(count);
        const std::vector<Uid> window(first, missing.end());
        SetShare(connection.MessageCount() - std::min<std::size_t>(missing.size(), connection.MessageCount()),
                 connection.MessageCount());
        missing.erase(first, missing.end());
        std::vector<bool> seen(window.size());
        Status taken;
        const auto take = [&](TImapMessage& fetched) -> Status {
            const auto place = std::ranges::lower_bound(window, fetched.uid);
            if (!fetched.envelope || place == window.end() || *place != fetched.uid) return {};
            const auto index = static_cast<std::size_t>(place - window.begin());
            if (seen[index]) return {};
            seen[index] = hasAny = hasNews_ = true;
            taken = summaries.Take(fetched);
            if (!taken && taken.error().kind == ErrorKind::Cancelled) Cancel();
            return taken;
        };
        done = CheckCancelled();
        if (done)
            done =
                connection.Fetch(window, "UID RFC822.SIZE INTERNALDATE FLAGS ENVELOPE BODYSTRUCTURE", take);
        const auto unseen = std::find(seen.begin(), seen.end(), false);
        // Some servers call it temporary that they cannot read a message, but they are not busy: they have
        // sent the others. Only a first listing waits, or what it lacks would be taken for new mail later.
        const bool hasSentOthers = !done && taken && wasListed && hasNews_ && !connection.IsBroken() &&
                                   done.error().kind == ErrorKind::Busy;
        if (hasSentOthers && unseen == seen.end()) done = {};
        if (!done && unseen != seen.end()) {
            const Uid uid = window[static_cast<std::size_t>(unseen - seen.begin())];
            if (connection.GetClient().HasHungUp()) {
                if (count == 1) mirror_->Unreadable().NoteHangUp(uid);
                // The message is left out from now on. The server is not away: it has sent others.
                if (hasNews_ && mirror_->Unreadable().Contains(uid)) NoteLasting();
                groupLimit_ = std::max<std::size_t>(count / 10, 1);
                limitedFrom_ = window.front();
            }
            // One message that the server cannot read must not hold up the others.
            if (hasSentOthers || (!connection.IsBroken() && done.error().kind == ErrorKind::Refused)) {
                NoteUnlisted(uid);
                if (const Status refused = std::exchange(done, {}); refusal_) refusal_ = refused;
            }
        } else if (done) {
            for (std::size_t i = 0; i < window.size(); ++i)
                if (!seen[i]) omitted.push_back(window[i]);
        }
        if (auto stored = summaries.Store(); done) done = stored;
        if (done && missing.empty() && !omitted.empty() && !std::exchange(hasAskedTwice, true)) {
            // Those that another client has just expunged are not missed.
            done = Accepted(connection.Execute(TImapRfcCommand("NOOP")));
            const auto left = done ? connection.ListUids() : done.error();
            if (!left) return left.error();
            std::ranges::sort(omitted);
            std::ranges::set_intersection(std::exchange(omitted, {}), *left, std::back_inserter(missing));
        }
        if (done && !missing.empty() && Yield()) break;
    }
    const Status stored = summaries.Store();
    if (hasAny && stored) NoteLasting();
    if (done) done = stored;
    if (!done) return done.error();
    if (missing.empty()) mirror_->Unreadable().NoteOmitted(omitted);
    std::ranges::for_each(omitted, [this](Uid uid) { NoteUnlisted(uid); });
    return missing.empty();
}

// A few searches are much cheaper than the flags of every message. Only the differences are then fetched.
// Together, they may take seconds on a distant server. The text of the next message must not wait so long,
// because the user may already be answering it.
Result<bool> Listing::CorrectFlags(TImapThread& connection, const Entries& entries) {
    std::vector<Uid> doubtful;
    if (reason_ == Reason::Refresh) {
        for (const Entry& entry : entries) doubtful.push_back(entry.uid);
    } else if (!entries.empty()) {
        const platform::Clock& clock = account_.Context().transfer.clock;
        if (!comparedSince_) comparedSince_ = clock.Steady();
        for (const FlagName& flag : kFlagNames) {
            if (clock.Steady() - *comparedSince_ < kLongestDelay && Yield()) return false;
            const auto rare = connection.Search(flag.rareKey);
            if (!rare) return rare.error();
            const std::uint32_t local = ImapFlagsToMsgFlags(flag.flag);
            auto next = rare->begin();
            for (const Entry& entry : entries) {
                while (next != rare->end() && *next < entry.uid) ++next;
                const bool isSet = (next != rare->end() && *next == entry.uid) == flag.rareIsSet;
                if (isSet != ((entry.flags & local) != 0)) doubtful.push_back(entry.uid);
            }
        }
    }
    if (const Status fetched = connection.Fetch(std::move(doubtful), "UID FLAGS"); !fetched)
        return fetched.error();
    connection.NoteFlagsListed();
    mirror_->NoteFlagsListed(connection.ModSeq(), account_.Context().transfer.clock.NowSeconds());
    return true;
}

// Another computer flags a message as a draft to hold it back. Some servers flag whatever is in their folder
// for drafts. Then the flag cannot be taken away, or only until the folder is selected again.
Status Listing::FindHeldBack(TImapThread& connection) {
    if (!mirror_->Folder()->IsOutbox()) return {};
    const auto entries = mirror_->ReadEntries(account_.StopToken());
    if (!entries) return entries.error();
    const auto isQueued = [](const Entry& entry) {
        return (entry.flags & (MessageFlag::Parked | MessageFlag::Deleted)) == 0;
    };
    if (std::ranges::none_of(*entries, isQueued)) return {};
    // The user may just have released a message.
    if (const Status sent = SendPendingChanges(connection, account_, mirror_); !sent) return sent;
    const auto flagged = connection.Search("DRAFT");
    if (!flagged) return flagged.error();
    std::vector<Uid> uids;
    std::vector<MessageNumber> numbers;
    for (const Entry& entry : *entries)
        if (isQueued(entry) && std::ranges::binary_search(*flagged, entry.uid)) {
            uids.push_back(entry.uid);
            numbers.push_back(entry.number);
        }
    if (uids.empty()) return {};
    // The flag is queued first, so that it comes back even if the connection breaks or the program is killed.
    if (const Status kept = mirror_->Change(numbers, {.setFlags = MessageFlag::Parked},
                                            [&]() -> Result<std::vector<MessageNumber>> { return numbers; });
        !kept)
        return kept;
    const Status taken = connection.Store(uids, "-FLAGS (\\Draft)");
    if (!taken && (connection.IsBroken() || taken.error().kind == ErrorKind::Busy)) return taken;
    Status selected = connection.Unselect();
    if (selected) selected = Select(connection);
    if (!selected) return selected;
    const auto left = connection.Search("DRAFT");
    if (!left) return left.error();
    std::vector<MessageNumber> heldBack;
    for (std::size_t i = 0; i < uids.size(); ++i)
        if (!std::ranges::binary_search(*left, uids[i])) heldBack.push_back(numbers[i]);
    if (heldBack.empty()) {
        // Sent mail must not keep a flag that only belongs to the folder.
        const auto first = mirror_->FirstPending();
        const bool isOwn = first && first->uids == uids && first->set == ImapFlag::Draft;
        return isOwn ? mirror_->RemovePending(*first) : Status();
    }
    // The other computer may have sent it.
    const auto parked = mirror_->Folder()->OpenBase()->Change(
        heldBack, {.setFlags = MessageFlag::Parked, .setExtendedFlags = ExtendedFlag::MayHaveArrived});
    return parked ? SendPendingChanges(connection, account_, mirror_) : parked.error();
}

std::uint32_t Listing::FindLatest(const Entries& entries, Uid below) const {
    const auto now = account_.Context().transfer.clock.NowSeconds();
    std::uint32_t latest = 0;
    for (const Entry& entry : entries)
        if (entry.uid < below && TimeOf(entry.received) <= now) latest = std::max(latest, entry.received);
    return latest;
}

Status Listing::OnFolderSelected(TImapThread& connection) {
    SetProgressState(State::Headers);
    const bool wasListed = mirror_->GetState().uidNext != 0;
    std::uint32_t serverTime = 0; // What other folders prove of it.
    for (const Mirror& each : account_.Mirrors()) serverTime = std::max(serverTime, each->ListedUntil());
    // Changes that the server puts off are sent by a task of their own, and must not hold up new mail.
    const bool isPausing = mirror_->IsPausing(account_.Context().transfer.clock.Steady());
    if (!isPausing && mirror_->FirstPending()) // Saves a second comparison.
        if (auto sent = SendPendingChanges(connection, account_, mirror_); !sent) {
            if (connection.IsBroken()) return sent;
            // A move to the Trash may have left this folder, and failed to return.
            if (auto selected = connection.Select(mirror_); !selected) return selected;
        }
    const MovedMessages::Moment asked = account_.Moved().Now();
    const Arrivals::Time begin = account_.Context().transfer.clock.Steady();
    // A mailbox that was already selected reports its changes with the next command.
    if (auto polled = Accepted(connection.Execute(TImapRfcCommand("NOOP"))); !polled) return polled;
    if (auto found = FindHeldBack(connection); !found) return found;
    // If this task has let another one pass after it had found new mail, the rules still wait for it.
    if (reason_ == Reason::Flags && !hasNews_ && !connection.IsOutOfStep()) {
        const auto present = mirror_->ReadEntries(account_.StopToken());
        if (!present) return present.error();
        const auto isCorrected = CorrectFlags(connection, *present);
        return isCorrected ? Status() : isCorrected.error();
    }
    const auto uids = connection.ListUids();
    if (!uids) return uids.error();
    const Uid uidNext = connection.UidNext();
    auto entries = mirror_->ReadEntries(account_.StopToken());
    if (!entries) return entries.error();

    std::vector<Uid> known(entries->size()), gone, missing;
    std::ranges::transform(*entries, known.begin(), &Entry::uid);
    std::ranges::set_difference(known, *uids, std::back_inserter(gone));
    std::ranges::set_difference(*uids, known, std::back_inserter(missing));
    if (auto marked = mirror_->OnChanged({}, gone); !marked) return marked;
    account_.Moved().OnComplete(*mirror_->Folder(), asked);
    std::erase_if(*entries, [&](const Entry& entry) { return std::ranges::binary_search(gone, entry.uid); });

    const bool hasNew = !missing.empty();
    // Copies of sent mail have the time of the computer that has sent it.
    const bool receivesMail = mirror_->GetSettings().use == SpecialUse::None;
    if (hasNew && receivesMail)
        listedUntil_ = std::max(mirror_->ListedUntil(), FindLatest(*entries, missing.front()));
    auto isComplete = FetchSummaries(connection, std::move(missing));
    if (!isComplete) return isComplete.error();
    // Flags that were reported for a summary on its way into the base have not been applied.
    if (*isComplete && hasNew && !(entries = mirror_->ReadEntries(account_.StopToken())))
        return entries.error();
    if (*isComplete) isComplete = CorrectFlags(connection, *entries);
    if (!isComplete) return isComplete.error();
    if (!*isComplete) {
        // Another task may complete the first listing before this one goes on.
        if (!wasListed) newUnread_.clear();
        return {};
    }
    KeepLostMail(account_, *mirror_);
    const Uid listedBelow = firstUnlisted_ != 0 ? firstUnlisted_ : uidNext;
    if (auto noted = mirror_->NoteListed(listedBelow); !noted) return noted;
    if (firstUnlisted_ == 0 && receivesMail)
        mirror_->SetListedUntil(std::max(serverTime, FindLatest(*entries, uidNext)));
    const Status started = StartFollowUps(uids->empty() ? 0 : std::min(uids->back(), listedBelow - 1),
                                          wasListed, std::ranges::any_of(*entries, [](const Entry& entry) {
                                              return (entry.flags & MessageFlag::AwaitsRules) != 0;
                                          }));
    // If the refusal is temporary, this task runs again.
    firstNew_ = 0;
    newUnread_.clear();
    hasNews_ = false;
    account_.OnListed(mirror_, begin, firstUnlisted_ == 0);
    lacksOnlyRefused_ = started && !refusal_;
    return started ? refusal_ : started;
}

Status Listing::StartFollowUps(Uid highest, bool wasListed, bool awaitsRules) {
    if (reason_ == Reason::Maintenance) return {};
    if (!account_.User().Get(AccountProperty::NoImapSortingOffices)) {
        if (awaitsRules)
            account_.StartFiltering(mirror_, firstNew_);
        else
            mirror_->NoteFiltered(highest);
    }
    const auto& received = account_.Context().transfer.received;
    const int count = received && wasListed ? account_.Arrived().Announce(newUnread_) : 0;
    if (count > 0) received({{mirror_->Folder(), count}});
    return IsAwaited() ? QueueDownloads(account_, mirror_) : Status();
}

Result<MailboxStatus> AskStatus(TImapThread& connection, const std::string& rawName, std::string_view items) {
    MailboxStatus status;
    bool isAnswered = false;
    const auto reply = connection.Execute(
        TImapRfcCommand("STATUS").String(rawName).Raw("(" + std::string(items) + ")"),
        [&](const Response& line) {
            if (line.name != "STATUS" || !IsSameMailbox(line.GetItem(0).GetText(), rawName)) return Status();
            isAnswered = true;
            for (auto item = line.GetItem(1).GetItem(0); item; item = item.Next().Next()) {
                const auto value = static_cast<std::uint32_t>(item.Next().GetNumber());
                if (EqualNoCase(item.GetText(), "MESSAGES")) status.state.exists = value;
                if (EqualNoCase(item.GetText(), "UNSEEN")) status.unseen = value;
                if (EqualNoCase(item.GetText(), "UIDNEXT")) status.state.uidNext = value;
                if (EqualNoCase(item.GetText(), "UIDVALIDITY")) status.state.uidValidity = value;
                if (EqualNoCase(item.GetText(), "HIGHESTMODSEQ"))
                    status.state.modSeq = item.Next().GetNumber();
            }
            return Status();
        });
    if (!reply) return reply.error();
    if (!reply->Ok() || !isAnswered) return Refusal(*reply);
    return status;
}

Counting::TImapFoldersCounterStatusTask(ImapAccount& account, Mirror mirror, Reason reason)
    : TImapCmdTask(TraitsOf(reason, *mirror), {mirror}), account_(account), mirror_(std::move(mirror)) {
    WaitWhileBusy();
}

bool Counting::Covers(const TImapCmdTask& newer) const {
    return dynamic_cast<const Counting*>(&newer) && newer.Mailboxes() == Mailboxes();
}

Status Counting::Run(TImapThread& connection) {
    const auto noteInStep = [this, asked = account_.Moved().Now(),
                             begin = account_.Context().transfer.clock.Steady()] {
        account_.Moved().OnComplete(*mirror_->Folder(), asked);
        account_.OnListed(mirror_, begin);
    };
    // The selected mailbox reports its changes by itself.
    if (connection.Selected() == mirror_) {
        const Status polled = connection.Poll();
        if (polled && !connection.IsOutOfStep()) noteInStep();
        return polled;
    }
    // The counters do not show that another program has answered or flagged a message.
    const bool isShown = account_.Context().shown->Contains(mirror_->Folder()->FolderNumber());
    const bool asksForFlags = isShown && connection.GetClient().Has("CONDSTORE");
    const bool isHeld = account_.HoldsMissingFolders();
    const auto status = AskStatus(
        connection, mirror_->RawName(),
        std::string("MESSAGES UNSEEN RECENT UIDNEXT UIDVALIDITY") + (asksForFlags ? " HIGHESTMODSEQ" : ""));
    const bool wasMissing = mirror_->GetState().presence == Mailbox::Presence::Missing;
    if (!status && status.error().kind == ErrorKind::Busy) return status.error();
    if (wasMissing && !connection.IsBroken() && (!status || isHeld)) return {};
    // Selecting finds out whether the folder is missing.
    if (!status) return connection.IsBroken() ? status.error() : connection.Select(mirror_);
    // Another mailbox may have the same counters.
    if (wasMissing || mirror_->HasOtherServer()) {
        account_.OnOutOfStep(mirror_);
        return {};
    }
    // Without CONDSTORE, the flags themselves must be compared. The connection has to select the mailbox for
    // that, so it happens less often.
    const auto compareFlags = [&] {
        if (isShown && status->state.modSeq == 0 &&
            mirror_->TakeFlagCheck(account_.Context().transfer.clock.NowSeconds()))
            account_.OnFlagsUnknown(mirror_);
    };
    if (mirror_->IsStillInStep(status->state, status->unseen)) {
        noteInStep();
        compareFlags();
        return {};
    }
    const auto entries = mirror_->ReadEntries(account_.StopToken());
    if (!entries) return entries.error();

    std::int64_t unseen = 0, deleted = 0, deletedUnseen = 0;
    for (const Entry& entry : *entries) {
        const bool isUnseen = !(entry.flags & MessageFlag::Read),
                   isDeleted = entry.flags & MessageFlag::Deleted;
        unseen += isUnseen;
        deleted += isDeleted;
        deletedUnseen += isUnseen && isDeleted;
    }
    const TImapFolderWatcher::State local = mirror_->GetState();
    if (local.uidValidity == status->state.uidValidity && local.uidNext == status->state.uidNext &&
        entries->size() == status->state.exists && unseen == status->unseen) {
        noteInStep();
        mirror_->NoteInStep(status->state, status->unseen);
        if (local.uidNext > (entries->empty() ? 0 : entries->back().uid) + 1) mirror_->NoteKeptUidNext();
        // The end of the program or of the connection may have interrupted the rules. The Inbox is listed
        // after each login anyway.
        const auto awaitsRules = [](const Entry& entry) {
            return (entry.flags & MessageFlag::AwaitsRules) != 0;
        };
        if (mirror_ != account_.Inbox() && !account_.User().Get(AccountProperty::NoImapSortingOffices) &&
            std::ranges::any_of(*entries, awaitsRules))
            account_.StartFiltering(mirror_, 0);
        if (status->state.modSeq != 0 && !mirror_->HasFlagsOf(status->state.modSeq))
            account_.OnFlagsUnknown(mirror_);
        compareFlags();
        return mirror_->NoteListed(local.uidNext);
    }
    const auto shown = [](std::int64_t count) {
        return static_cast<std::int32_t>(std::clamp<std::int64_t>(count, 0, INT32_MAX));
    };
    mirror_->Folder()->SetCounts(
        {shown(status->state.exists - deleted), shown(status->unseen - deletedUnseen)});
    account_.OnOutOfStep(mirror_);
    return {};
}

}
