#include "imap/folders/MessageActions.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/CopyTasks.h"
#include "imap/folders/ImapService.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/UploadForm.h"
#include "store/outbox/SecondDelivery.h"

namespace mailer::imap {

namespace {

using Location = ImapService::Place;
using Trigger = ImapService::Trigger;
using Numbers = std::vector<MessageNumber>;
using Stage = Transfer::Stage;

// When the transfers of rules stop holding up other actions.
constexpr std::chrono::seconds kLongWait(2);

// Returns a sentence that says what has failed, from the number of messages and the server's reason.
using Describe = std::function<std::string(std::size_t count, const std::string& reason)>;

// Returns whether the server may have carried out a command whose answer is missing, so that the next start
// has to look what became of the messages. If nothing was sent, a copy that appears later is somebody else's.
bool IsUnsettled(std::span<const Transfer> transfers) {
    return std::ranges::count(transfers, Stage::Sent, &Transfer::stage) != 0;
}

// Lists each message by what became of its transfer.
void ListTransfers(std::span<const MessageNumber> numbers, std::span<const Transfer> transfers,
                   const Status& outcome, const FolderHandle& target, const Describe& describe,
                   ActionResult& result) {
    const std::string reason = outcome ? std::string() : outcome.error().text;
    const auto refused = static_cast<std::size_t>(std::ranges::count_if(transfers, [](const Transfer& each) {
        return each.stage == Stage::Failed && !each.problem.empty();
    }));
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const Transfer& transfer = transfers[i];
        if (transfer.stage == Stage::Confirmed) {
            result.done.push_back(numbers[i]);
            result.copies.push_back(transfer.copy);
        } else if (transfer.stage == Stage::Sent) {
            result.failed.push_back(
                {numbers[i], FormatText(NamedText::ImapMaybeCopied, reason, target.DisplayName())});
        } else {
            const bool isRefused = transfer.stage == Stage::Failed;
            // The caller describes the failure of the whole transfer.
            result.failed.push_back({numbers[i], !isRefused ? reason
                                                 : !outcome || transfer.problem.empty()
                                                     ? transfer.problem
                                                     : describe(refused, transfer.problem)});
        }
    }
    if (outcome) return;
    if (outcome.error().kind == ErrorKind::Cancelled)
        result.stopped = true;
    else if (const std::string problem = result.FirstProblem(); !problem.empty())
        result.whole = Error(outcome.error().kind, problem);
}

// "flag", "set.Color" and "delete.from.server".
class TImapMsgSetFlagsAction final : public SetValuesAction {
public:
    TImapMsgSetFlagsAction(std::string_view name, Location place)
        : SetValuesAction(std::string(name), place.mirror->Folder()), place_(std::move(place)) {}

private:
    Status Prepare() override {
        if (EqualNoCase(Name(), ActionName::kDeleteFromServer)) values.setFlags |= MessageFlag::Deleted;
        values.serverId.reset(); // It holds the UID here.
        return SetValuesAction::Prepare();
    }

    Status Apply(std::span<const MessageNumber> numbers, const MessageValues& allowed,
                 ActionResult& result) override {
        const Status changed = place_.mirror->Change(
            numbers, allowed,
            [&]() -> mailer::Result<Numbers> {
                const auto records = place_.mirror->Resolve(numbers, &result);
                if (!records) return records.error();
                Numbers present;
                for (const MessageRecord& record : *records) present.push_back(record.number);
                if (auto done = SetValuesAction::Apply(present, allowed, result); !done) return done.error();
                return result.done;
            },
            isByReply);
        place_.account->SendChanges(place_.mirror);
        return changed;
    }

    const Location place_;
};

class TImapMsgStoreAction final : public StoreAction {
public:
    TImapMsgStoreAction(Location place, const ActionRegistry& registry)
        : StoreAction(place.mirror->Folder(), registry), place_(std::move(place)), moves_(registry.Moves()) {}

private:
    Status Process(std::span<const MessageNumber> places, ActionResult& result) override {
        const bool replacesHere =
            replaces && replaces->folder == Folder() && places.size() == messages.size();
        MoveJournal::Entry entry;
        if (replacesHere && moves_) {
            const TImapFolderWatcher::State state = place_.mirror->GetState();
            const std::filesystem::path base = Folder()->BaseFile();
            entry = moves_->Begin({base, base, {replaces->number}, state.uidNext, state.uidValidity});
        }
        const auto first = messages.begin() + (places.front() - 1);
        const auto task = std::make_shared<TImapStoreTask>(
            TImapCmdTask::Traits{Text::StoreAMessage, 71}, *place_.account, place_.mirror,
            std::vector(first, first + std::ssize(places)), askUser);
        const Status outcome = place_.account->Run(task, Trigger::Asked, [this] { return MustStop(); });
        const auto describe = [this](std::size_t count, const std::string& reason) {
            return FormatText(NamedText::ImapNotStored, count, Folder()->DisplayName(), reason);
        };
        ListTransfers(places, task->Transfers(), outcome, *Folder(), describe, result);
        if (result.whole) result.whole->text = describe(result.failed.size(), result.whole->text);
        if (IsUnsettled(task->Transfers())) entry.Keep();
        if (Folder()->IsOutbox()) FailUnlisted(result);
        if (!replacesHere || result.done.size() != messages.size()) return {};
        if (result.MustKeepOldVersion(replaces->number)) {
            const std::string reason = describe(places.size(), GetLng(NamedText::ImapKeptOldVersion));
            for (const MessageNumber place : std::exchange(result.done, {}))
                result.failed.push_back({place, reason});
            result.copies.clear();
            return {};
        }
        NoteNewVersion(result);
        const Status deleted = place_.mirror->Change(
            {&replaces->number, 1}, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
        if (deleted) replaces.reset();
        place_.account->SendChanges(place_.mirror);
        return {};
    }

    // A message for sending whose UID the server has not told becomes a draft with the next listing, so it
    // would never leave.
    void FailUnlisted(ActionResult& result) const {
        for (std::size_t i = result.done.size(); i-- > 0;) {
            const NewMessage& message = messages[static_cast<std::size_t>(result.done[i] - 1)];
            const bool isDraft =
                (message.flags & (MessageFlag::Parked | MessageFlag::Delayed)) == MessageFlag::Parked;
            if (isDraft || result.copies[i] != 0) continue;
            const std::string reason = FormatText(NamedText::ImapOnlyDraft, Folder()->DisplayName());
            result.failed.push_back({result.done[i], reason});
            result.whole = Error(ErrorKind::TimedOut, reason);
            result.done.erase(result.done.begin() + static_cast<std::ptrdiff_t>(i));
            result.copies.erase(result.copies.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }

    const Location place_;
    MoveJournal* const moves_;
};

// Finishes the replacement of a message that a crash has interrupted: deletes the old version if the new one
// has reached the server.
class FinishReplacementAction final : public TMailMessageAction {
public:
    FinishReplacementAction(Location place, MoveJournal& moves, MoveJournal::Move replacement)
        : TMailMessageAction(std::string(ActionName::kStore), place.mirror->Folder()),
          place_(std::move(place)),
          moves_(moves),
          replacement_(std::move(replacement)) {}

private:
    using Listing = TImapGetFolderContentsTask;

    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        const auto listing =
            std::make_shared<Listing>(*place_.account, place_.mirror, Listing::Reason::Maintenance);
        const Status listed = place_.account->Run(listing, Trigger::Asked, [this] { return MustStop(); });
        if (!listed) {
            result.whole = listed.error();
            return {};
        }
        for (const MessageNumber number : numbers) {
            if (place_.mirror->UidValidity() == replacement_.uidValidity)
                if (const Status done = DeleteIfReplaced(number); !done) return done;
            result.done.push_back(number);
        }
        place_.account->SendChanges(place_.mirror);
        return {};
    }

    Status DeleteIfReplaced(MessageNumber number) const {
        FolderBase base = Folder()->OpenBase();
        const auto old = base->GetMessage(number);
        if (!old) return old.error().kind == ErrorKind::NotFound ? Status() : old.error();
        const std::string_view id = (*old)->Get(MessageField::MessageId);
        const auto isLater = [&](const MessageRecord& record) {
            return record.imapUid >= replacement_.before && record.number != number;
        };
        bool isReplaced = false;
        const Status walked = base->ForEach({.accept = isLater}, [&](const MessageRow& row) {
            isReplaced |= !id.empty() && row.Text(MessageField::MessageId) == id;
            return !isReplaced;
        });
        if (!walked || !isReplaced) return walked;
        return place_.mirror->Change({&number, 1},
                                     {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
    }

    void Finish(const ActionResult& result) override {
        if (result.AllDone()) moves_.Remove(replacement_.id);
    }

    const Location place_;
    MoveJournal& moves_;
    const MoveJournal::Move replacement_;
};

// Copies or moves when at least one of the folders is on a server.
class TImapMsgCopyAction final : public TMsgCopyAction {
public:
    // With `interrupted`, it finishes that move as far as the copies have reached the server.
    TImapMsgCopyAction(const ImapService& service, const Ref<FolderHandle>& source,
                       const Ref<FolderHandle>& target, const ActionRegistry& registry,
                       std::optional<MoveJournal::Move> interrupted = {})
        : TMsgCopyAction(source, target, registry),
          source_(service.Locate(*source)),
          target_(service.Locate(*target)),
          interrupted_(std::move(interrupted)) {}

private:
    using Messages = std::vector<Ref<TMailMessage>>;

    bool IsOnOneServer() const { return source_ && target_ && source_.account == target_.account; }
    std::size_t GroupSize() const override { return IsOnOneServer() ? 5000 : 200; }

    Status Prepare() override {
        if (Folder() == Target()) return Error(ErrorKind::Invalid, GetLng(NamedText::ImapSameFolder));
        return TMsgCopyAction::Prepare();
    }

    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        hasBegun_ = true;
        Status done = ProcessGroup(numbers, result);
        result.done.insert(result.done.end(), postponed_.begin(), postponed_.end());
        result.copies.resize(result.done.size());
        postponed_.clear();
        settled_ += result.done.size() + result.refused.size();
        if (result.whole) result.whole->text = NotTransferred(MessageCount() - settled_, result.whole->text);
        return done;
    }

    // Returning an error would repeat the group, so that is done only before anything was copied.
    Status ProcessGroup(std::span<const MessageNumber> numbers, ActionResult& result) {
        auto messages = Choose(numbers, result);
        if (!messages) return messages.error();
        if (IsDeletion() && source_.account->IsAway()) return MoveLater(NumbersOf(*messages));
        if (source_ && !IsOnOneServer()) Complete(*messages, result);
        if (messages->empty()) return {};
        stored_.clear();
        MoveJournal::Entry entry;
        if (options.move && !options.callerDeletes && Moves() && !interrupted_)
            entry = NoteMove(NumbersOf(*messages));
        if (IsOnOneServer())
            CopyOnServer(*messages, result);
        else if (target_)
            Upload(*messages, result);
        else if (auto copied = CopyToLocal(*messages, result); !copied)
            return copied;
        if (interrupted_ && target_) CarryNotes(*messages, result);
        if (isUnsettled_) entry.Keep();
        if (!options.move || options.callerDeletes || result.done.empty()) return {};
        if (Tracker()) Tracker()->NoteMove(*Folder(), result.done, *Target(), result.copies);
        if (const Status deleted = DeleteOriginals(result.done); !deleted) {
            isUnsettled_ = true;
            for (const MessageNumber number : std::exchange(result.done, {}))
                result.failed.push_back(
                    {number, FormatText(NamedText::ImapCopiedNotDeleted, deleted.error().text)});
            result.copies.clear();
        }
        NoteCopies(result.done);
        return {};
    }

    // Returns whether the messages go to the server's Trash, which they can do later.
    bool IsDeletion() const {
        return options.move && !interrupted_ && !options.callerDeletes && IsOnOneServer() &&
               options.values == MessageValues() && target_.mirror == target_.account->Trash();
    }

    Status MoveLater(const Numbers& numbers) {
        Status done;
        if (options.markRead) done = source_.mirror->Change(numbers, {.setFlags = MessageFlag::Read});
        if (done) done = source_.mirror->MoveToTrashLater(numbers);
        if (!done) return done;
        postponed_.insert(postponed_.end(), numbers.begin(), numbers.end());
        // The server may have come back just now.
        if (!IsStoppedByExit()) source_.account->SendChanges(source_.mirror);
        return {};
    }

    // The user can only stop an action through its updater. The exit may stop the account first.
    bool IsStoppedByExit() const {
        return askUser && source_ &&
               (StopToken().stop_requested() || source_.account->StopToken().stop_requested());
    }

    // A copy that was listed before the interrupted move was finished lacks what only the original has.
    void CarryNotes(const Messages& messages, const ActionResult& result) const {
        FolderBase target = Target()->OpenBase();
        std::vector<std::pair<MessageNumber, MessageValues>> notes;
        for (std::size_t i = 0; i < result.done.size(); ++i) {
            const auto original = std::ranges::find(
                messages, result.done[i], [](const auto& message) { return message->record.number; });
            const auto copy = target->GetMessage(result.copies[i]);
            if (original == messages.end() || !copy) continue;
            MessageValues values;
            if ((*copy)->Memo().empty()) values.memo = (*original)->Memo();
            if ((*copy)->Get(MessageField::Tags).empty())
                values.tags = std::string((*original)->Get(MessageField::Tags));
            values.setExtendedFlags = (*original)->record.extendedFlags & ~ExtendedFlag::RunningRules;
            notes.emplace_back(result.copies[i], std::move(values));
        }
        if (const auto changed = target->ChangeEach(notes); !changed) LogError("IMAP", changed.error().text);
    }

    // An interrupted move stays in the journal until it is certain what became of each message.
    void Finish(const ActionResult& result) override {
        if (interrupted_ && !result.whole && !result.stopped && !isUnsettled_)
            Moves()->Remove(interrupted_->id);
        if (!hasBegun_ && IsDeletion() && IsStoppedByExit()) DeleteLater(result);
    }

    // The exit has stopped a deletion that was waiting for its turn.
    void DeleteLater(const ActionResult& stopped) {
        Numbers numbers;
        for (const auto& problem : stopped.failed) numbers.push_back(problem.number);
        ActionResult refused;
        const auto messages = Choose(numbers, refused);
        if (messages && messages->empty()) return;
        const Status stored = messages ? MoveLater(NumbersOf(*messages)) : messages.error();
        if (!stored) LogError("IMAP", stored.error().text);
    }

    mailer::Result<Messages> Choose(std::span<const MessageNumber> numbers, ActionResult& result) const {
        // An interrupted move may have marked the original before it noted the change for the server.
        const bool restores = options.values.clearFlags & MessageFlag::Deleted,
                   mayBeMarked = restores || (interrupted_ && source_);
        FolderBase base = Folder()->OpenBase();
        Messages messages;
        for (const MessageNumber number : numbers) {
            const auto message = base->GetMessage(number);
            if (!message && message.error().kind != ErrorKind::NotFound) return message.error();
            if (!message || (!(*message)->record.Live() && !mayBeMarked))
                result.refused.push_back({number, GetLng(NamedText::ImapMessageGone)});
            else if (MayLeave((*message)->record, result))
                messages.push_back(*message);
        }
        return messages;
    }

    MoveJournal::Entry NoteMove(const Numbers& numbers) const {
        if (!target_) return Moves()->Begin(*Folder(), *Target(), numbers);
        const TImapFolderWatcher::State state = target_.mirror->GetState();
        return Moves()->Begin(
            {Folder()->BaseFile(), Target()->BaseFile(), numbers, state.uidNext, state.uidValidity});
    }

    // Runs the task, and lists what became of each message.
    template <class Task>
    void RunTransfer(ImapAccount& account, const std::shared_ptr<Task>& task, const Messages& messages,
                     const Numbers& numbers, ActionResult& result) {
        const auto meetsRules = [](const auto& each) { return each->record.Is(MessageFlag::AwaitsRules); };
        // The rules will not run again. Between accounts, the source must not wait for another server. Nor
        // must the user, who may move a message whose rules wait for an address book.
        const bool isByRules = !askUser && std::ranges::any_of(messages, meetsRules);
        if (isByRules && IsOnOneServer()) task->WaitForServer();
        // Copies that rules make are never dropped: the same rules may delete the original next.
        if (isByRules && options.move) task->ExpectTwins();
        if (interrupted_) {
            MailboxState before;
            before.uidValidity = interrupted_->uidValidity;
            before.uidNext = interrupted_->before;
            task->OnlyFindCopies(before);
        }
        const auto start = std::chrono::steady_clock::now();
        bool isPutOff = false;
        Status outcome = account.Run(task, Trigger::Asked, [&] {
            // Meanwhile, the user can work in the folders.
            if (isByRules && std::chrono::steady_clock::now() - start > kLongWait) LetOthersPass();
            if (isPutOff || MustStop()) return true;
            // An exit before the server is back would undo the deletion.
            isPutOff = IsDeletion() && !task->MayHaveChangedServer() && account.IsAway();
            return isPutOff;
        });
        const bool mayWorkLater =
            !outcome && (isPutOff || IsStoppedByExit() ||
                         (outcome.error().kind != ErrorKind::Cancelled &&
                          (outcome.error().kind == ErrorKind::Busy || !account.IsConnected())));
        const auto isWaiting = [](const Transfer& transfer) { return transfer.stage == Stage::Waiting; };
        if (mayWorkLater && IsDeletion() && std::ranges::all_of(task->Transfers(), isWaiting)) {
            outcome = MoveLater(numbers);
            if (outcome) return;
        }
        isUnsettled_ |= IsUnsettled(task->Transfers());
        ListTransfers(numbers, task->Transfers(), outcome, *Target(),
                      std::bind_front(&TImapMsgCopyAction::NotTransferred, this), result);
    }

    static MessageNumber NumberOf(const Ref<TMailMessage>& message) { return message->record.number; }
    static Numbers NumbersOf(const Messages& messages) {
        Numbers numbers;
        for (const auto& message : messages) numbers.push_back(NumberOf(message));
        return numbers;
    }

    // Fetches what is missing of the messages. Those that stay incomplete are listed as failed and left out.
    void Complete(Messages& messages, ActionResult& result) const {
        Numbers missing;
        for (const auto& message : messages)
            if (Lacks(message->record, Content::Whole)) missing.push_back(message->record.number);
        if (missing.empty()) return;
        const TImapCmdTask::Traits traits = target_ ? TImapCmdTask::Traits{Text::RetrieveCopyResults, 32}
                                                    : TImapCmdTask::Traits{Text::CopyMessagesToALocal, 34};
        const auto fetching = std::make_shared<TImapGetMessageContentTask>(
            traits, *source_.account, source_.mirror, missing, Content::Whole);
        source_.account->Add(fetching, Trigger::Asked);
        // Whoever cancels does not have to wait for a silent server. A text that comes later does no harm.
        const Status fetched = fetching->WaitUnlessStopped(
            [this] { return source_.account->StopToken().stop_requested() || MustStop(); });
        FolderBase base = Folder()->OpenBase();
        const std::size_t before = messages.size();
        std::erase_if(messages, [&](const Ref<TMailMessage>& message) {
            const auto record = base->GetRecord(message->record.number);
            if (record && !Lacks(*record, Content::Whole)) return false;
            result.failed.push_back({message->record.number,
                                     fetched ? GetLng(NamedText::ImapNotOnServer) : fetched.error().text});
            return true;
        });
        if (fetched || messages.size() == before) return;
        const ErrorKind kind = fetched.error().kind;
        if (kind == ErrorKind::Cancelled) {
            result.stopped = true;
        } else if (kind != ErrorKind::NotFound && kind != ErrorKind::Refused) {
            result.whole = fetched.error();
        } else { // The error of the server or network does not say what it is about.
            const std::size_t missed = before - messages.size();
            for (auto& problem : std::span(result.failed).last(missed))
                problem.reason = NotTransferred(missed, fetched.error().text);
        }
    }

    std::string NotTransferred(std::size_t count, const std::string& reason) const {
        return FormatText(options.move ? NamedText::ImapNotMoved : NamedText::ImapNotCopiedTo, count,
                          Folder()->DisplayName(), Target()->DisplayName(), reason);
    }

    MessageValues ValuesOfCopies() const {
        MessageValues copied = options.values;
        if (options.markRead) copied.setFlags |= MessageFlag::Read;
        if (options.mark) copied.setFlags |= MessageFlag::MarkedCopy;
        if (options.unpark) copied.clearFlags |= MessageFlag::Parked;
        return copied;
    }

    void CopyOnServer(const Messages& messages, ActionResult& result) {
        const Numbers numbers = NumbersOf(messages);
        std::vector<Transfer> transfers;
        Numbers unread;
        bool anyParked = false;
        for (const auto& message : messages) {
            const MessageRecord& record = message->record;
            transfers.push_back(
                {std::string(message->Get(MessageField::MessageId)), record.size, TimeOf(record.received)});
            anyParked |= record.Is(MessageFlag::Parked);
            if (options.markRead && record.Unread()) unread.push_back(record.number);
        }
        MessageValues copied = ValuesOfCopies();
        // An Outbox takes every copy as a draft first.
        if (!anyParked && !Target()->IsOutbox()) copied.clearFlags &= ~MessageFlag::Parked;
        // Read originals make read copies, which saves selecting the target.
        if (options.markRead && source_.mirror->Change(numbers, {.setFlags = MessageFlag::Read}))
            copied.setFlags &= ~MessageFlag::Read;
        const auto task = std::make_shared<TImapCopyRemoteToRemoteSameAccountTask>(
            *source_.account, source_.mirror, target_.mirror, numbers, std::move(transfers));
        if (!(options.values.clearFlags & MessageFlag::Deleted)) task->IgnoreDeletedCopies();
        if (options.move && !options.callerDeletes)
            task->Move(
                [this](std::span<const MessageNumber> originals, std::span<const MessageNumber> copies) {
                    if (Tracker()) Tracker()->NoteMove(*Folder(), originals, *Target(), copies);
                });
        RunTransfer(*source_.account, task, messages, numbers, result);
        // What stays here has not been read.
        std::erase_if(unread, [&](MessageNumber number) {
            return std::ranges::find(result.done, number) != result.done.end() ||
                   std::ranges::find(postponed_, number) != postponed_.end();
        });
        if (!unread.empty() && source_.mirror->Change(unread, {.clearFlags = MessageFlag::Read}))
            source_.account->SendChanges(source_.mirror);
        if (copied != MessageValues() && target_.mirror->Change(result.copies, copied))
            target_.account->SendChanges(target_.mirror);
    }

    void Upload(const Messages& messages, ActionResult& result) {
        const MessageValues copied = ValuesOfCopies();
        constexpr std::uint32_t kNotCopied = MessageFlag::Incomplete | MessageFlag::AwaitsRules |
                                             MessageFlag::GoneFromServer | MessageFlag::MarkedCopy;
        Numbers numbers;
        std::vector<NewMessage> uploads;
        bool isRetry = false;
        const TImapFolderWatcher::State state = target_.mirror->GetState();
        for (const auto& message : messages) {
            const MessageRecord& record = message->record;
            auto body = ReadForUpload(*Folder(), record.number, target_.account->Context().transfer);
            if (!body) {
                result.failed.push_back({record.number, body.error().text});
                continue;
            }
            numbers.push_back(record.number);
            isRetry |= AwaitsFiling(record);
            uploads.push_back({.raw = std::move(*body),
                               .flags = ((record.flags & ~kNotCopied) | copied.setFlags) & ~copied.clearFlags,
                               .extendedFlags = (record.extendedFlags & ~ExtendedFlag::RunningRules) |
                                                copied.setExtendedFlags,
                               .colour = copied.colour.value_or(record.colour),
                               .memo = copied.memo.value_or(message->Memo()),
                               .tags = copied.tags.value_or(std::string(message->Get(MessageField::Tags))),
                               .extra = std::string(message->Get(MessageField::Extra)),
                               .received = TimeOf(record.received),
                               .isOurs = !message->Get(MessageField::IsOurs).empty()});
        }
        const TImapCmdTask::Traits traits = source_
                                                ? TImapCmdTask::Traits{Text::CopyFromAnotherIMAPAccount, 37}
                                                : TImapCmdTask::Traits{Text::CopyMessagesFromLocalTo, 36};
        const auto task = std::make_shared<TImapStoreTask>(traits, *target_.account, target_.mirror,
                                                           std::move(uploads), askUser);
        if (source_) task->IgnoreDeletedCopies();
        if (askUser && options.move) task->CompareWithOriginals();
        // The connection may have broken just before the server's answer. A folder that is missing on the
        // server is created by the upload.
        isRetry |= Folder()->IsOutbox() && options.move && task->MayBeRepeated();
        if (isRetry && state.uidValidity != 0 && state.presence == Mailbox::Presence::Selectable) {
            MailboxState known;
            known.uidValidity = state.uidValidity;
            known.uidNext = state.uidNext;
            task->FindCopiesFirst(known);
        }
        RunTransfer(*target_.account, task, messages, numbers, result);
        for (std::size_t i = 0; i < numbers.size(); ++i)
            if (task->Transfers()[i].isNamedAsNew) stored_.push_back(numbers[i]);
        // Another priority than the one in the header is kept here alone, and so are the members of address
        // lists who have received the message.
        std::map<std::int32_t, Numbers> byPriority;
        FolderBase base = Target()->OpenBase();
        for (std::size_t i = 0; i < result.copies.size(); ++i) {
            const auto original = std::ranges::lower_bound(messages, result.done[i], {}, NumberOf);
            const std::int32_t priority = copied.priority.value_or((*original)->record.priority);
            const auto copy = base->GetMessage(result.copies[i]);
            if (!copy) continue;
            if ((*copy)->record.priority != priority) byPriority[priority].push_back(result.copies[i]);
            const MessageValues::Recipients all{
                std::string((*original)->Get(MessageField::RecipientAddresses)),
                std::string((*original)->Get(MessageField::RawRecipientNames))};
            if ((*copy)->Get(MessageField::RecipientAddresses) != all.addresses &&
                !(*original)->Get(MessageField::IsOurs).empty())
                (void)target_.mirror->Change({&result.copies[i], 1}, {.recipients = all});
        }
        for (const auto& [priority, copies] : byPriority)
            (void)target_.mirror->Change(copies, {.priority = priority});
    }

    Status CopyToLocal(const Messages& messages, ActionResult& result) {
        CopyOptions copying = options;
        copying.asNew = copying.callerDeletes = true;
        FolderBase source = Folder()->OpenBase();
        FolderBase target = Target()->OpenBase();
        auto copies = target->CopyMessagesFrom(source.base, NumbersOf(messages), copying);
        if (!copies) return copies.error();
        // The copies are gone with a target that was deleted meanwhile.
        if (Target()->IsRemoved()) {
            result.stopped = true;
            return {};
        }
        result.done = NumbersOf(messages);
        result.copies = std::move(*copies);
        for (std::size_t i = 0; i < result.done.size(); ++i)
            if (const auto copy = target->GetRecord(result.copies[i]); copy && !Lacks(*copy, Content::Whole))
                stored_.push_back(result.done[i]);
        return {};
    }

    // Returns whether the originals leave the server too, because they would go on filling the mailbox. What
    // rules move, and all mail of an account without a Trash, stays there until the folder is compacted.
    bool Expunges() const {
        const auto mode = DeleteMode(Folder()->Account().Get(AccountProperty::DeleteMode));
        return askUser && !interrupted_ && !IsOnOneServer() && mode != DeleteMode::MarkOnly;
    }

    Status DeleteOriginals(std::span<const MessageNumber> numbers) {
        if (!source_) {
            const auto deleted = Folder()->OpenBase()->DeleteMessages(numbers, true);
            return deleted ? Status() : deleted.error();
        }
        const Status marked = source_.mirror->Change(
            numbers, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
        if (marked && Expunges())
            if (const Status noted = source_.mirror->ExpungeLater(stored_); !noted)
                LogError("IMAP", noted.error().text);
        source_.account->SendChanges(source_.mirror);
        return marked;
    }

    const Location source_, target_;
    const std::optional<MoveJournal::Move> interrupted_;
    Numbers stored_;           // Their copies outside the account are whole and on the disk or the server.
    Numbers postponed_;        // They are hidden, and move when the server is back.
    std::size_t settled_ = 0;  // How many messages were copied or refused.
    bool hasBegun_ = false;    // Its turn has come.
    bool isUnsettled_ = false; // The next start has to look what became of the messages.
};

}

void RegisterMessageActions(const ImapService& service, ActionRegistry& actions) {
    using Action = ActionRegistry::Action;
    for (const auto name : {ActionName::kFlag, ActionName::kSetColor, ActionName::kDeleteFromServer})
        actions.RegisterMailAction(
            name, ActionKind::kImap,
            [&service](std::string_view asked, const Ref<FolderHandle>& folder) -> Action {
                const Location place = service.Locate(*folder);
                return place ? std::make_shared<TImapMsgSetFlagsAction>(asked, place) : nullptr;
            });
    actions.RegisterMailAction(ActionName::kStore, ActionKind::kImap,
                               [&](std::string_view, const Ref<FolderHandle>& folder) -> Action {
                                   const Location place = service.Locate(*folder);
                                   return place ? std::make_shared<TImapMsgStoreAction>(place, actions)
                                                : nullptr;
                               });
    actions.RegisterCopyKind({.priority = 1,
                              .accepts =
                                  [](const FolderHandle& source, const FolderHandle& target) {
                                      return source.HasBase() && target.HasBase() &&
                                             (source.IsServerFolder() || target.IsServerFolder());
                                  },
                              .make = [&](const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                                          const CopyOptions& options) -> Action {
                                  for (const auto& folder : {source, target})
                                      if (folder->IsServerFolder() && !service.Locate(*folder))
                                          return nullptr;
                                  const auto action =
                                      std::make_shared<TImapMsgCopyAction>(service, source, target, actions);
                                  action->options = options;
                                  return action;
                              }});
    actions.SetMoveFinisher([&](const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                                const MoveJournal::Move& move) -> Action {
        for (const auto& folder : {source, target})
            if (folder->IsServerFolder() && !service.Locate(*folder)) return nullptr;
        if (source == target) {
            const auto finishing =
                std::make_shared<FinishReplacementAction>(service.Locate(*target), *actions.Moves(), move);
            finishing->AddMessages(move.numbers);
            return finishing;
        }
        const auto action = std::make_shared<TImapMsgCopyAction>(service, source, target, actions, move);
        action->options = {.move = true, .force = true};
        action->AddMessages(move.numbers);
        return action;
    });
}

}
