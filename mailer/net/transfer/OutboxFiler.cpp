#include "net/transfer/OutboxFiler.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <set>
#include <utility>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "message/rfc822/Message.h"
#include "message/rfc822/Tokens.h"
#include "net/transfer/AwaitedMessage.h"
#include "net/transfer/SendNotes.h"
#include "net/transfer/TextNames.h"
#include "net/transfer/TransferRules.h"
#include "store/actions/FolderTurn.h"
#include "store/outbox/SecondDelivery.h"
#include "store/tracking/MessageTracker.h"
#include "store/tracking/ServerMoves.h"

namespace mailer {

namespace {

constexpr std::size_t kFiledTogether = 100;
// The next messages must not wait long for a server that holds the Sent folder and does not answer.
constexpr std::chrono::seconds kFilingLimit(60), kLaterFilingLimit(10);
// Between two looks for the server's own copies.
constexpr std::chrono::seconds kLongestPause(10);

using State = SendingJournal::State;

// Undeleting the original of a sent message makes a draft of it, which must warn before it is sent again.
void NoteSent(const ActionRegistry& actions, const Ref<FolderHandle>& outbox,
              const std::vector<MessageNumber>& originals) {
    if (originals.empty()) return;
    const auto note =
        actions.SetValues(outbox, originals,
                          {.memo = MakeSendNote(GetLng(NamedText::SendNoteSent)),
                           .setExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::WasSent,
                           .clearExtendedFlags = ExtendedFlag::AwaitsFiling});
    if (note) note->ExecuteAndWait();
    // No action changes what is gone from a server. An editor that still shows the message needs the flag.
    if (outbox->IsServerFolder())
        std::ignore = outbox->OpenBase()->Change(
            originals, {.setExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::WasSent});
}

std::set<std::string, LessAddress> SplitAddresses(std::string_view joined) {
    std::set<std::string, LessAddress> addresses;
    for (const std::string_view address : Split(joined, ',')) addresses.emplace(Trim(address));
    return addresses;
}

// Returns the addresses that the index names and that come from the field "Bcc".
std::vector<std::string> GetBlindRecipients(FolderHandle& folder, const TMailMessage& message) {
    const auto text = folder.OpenBase()->FindBody(message.record.number, TUnixMsgBase::Need::Unverified);
    const auto parsed = text ? ParseRFCMessage(text->file, text->offset, text->size) : text.error();
    std::vector<std::string> blind;
    if (!parsed) return blind;
    const auto all = SplitAddresses(message.Get(MessageField::RecipientAddresses));
    for (const TRFCAddressItem& item : parsed->Headers().Addresses(AddressField::Bcc))
        if (std::string address = item.GetAddress(); all.contains(address))
            blind.push_back(std::move(address));
    return blind;
}

// Tells the user that a queued message has become a draft, because it may have arrived.
void NotifyOfDraft(FolderHandle& outbox, MessageNumber number) {
    if (const auto message = outbox.OpenBase()->GetMessage(number))
        TellUser(outbox.Account().GetName() + ": " + (*message)->Subject() + "\n" +
                 GetSendNotes((*message)->Memo()));
}

}

OutboxFiler::OutboxFiler(const TransferContext& context, const TUser& account, Ref<FolderHandle> outbox,
                         Ref<FolderHandle> sent, Logger log, std::stop_token stop)
    : context_(context),
      outbox_(std::move(outbox)),
      sent_(std::move(sent)),
      log_(std::move(log)),
      stop_(std::move(stop)),
      journal_(context.files, account.GetFile(DataFiles::AccountSendingJournal)) {}

Status OutboxFiler::Open() {
    if (auto opened = journal_.Open(); !opened) return opened;
    SettleEarlierRun();
    // Stale entries would park a message again after the user has unparked it.
    if (!needsJournal_) Check(journal_.Clear());
    if (failed_) return Error(GetLng(NamedText::SendNotAllFiled));
    thread_ = platform::Thread("filing", [this](std::stop_token ended) { queue_.Serve(ended); });
    return {};
}

void OutboxFiler::SettleEarlierRun() {
    if (journal_.Left().empty()) return;
    {
        // After a crash, an interrupted move to Sent is finished first. It would leave alone what is claimed
        // here, and the message would be filed twice.
        const FolderTurn earlier({outbox_->FolderNumber()});
        std::ignore = earlier.Wait(platform::TimeLimit(kFilingLimit, stop_).Token(), [] { return false; });
    }
    FolderBase outbox = outbox_->OpenBase();
    for (const auto& [number, state] : journal_.Left()) {
        const auto message = outbox->GetMessage(number);
        if (!message && message.error().kind != ErrorKind::NotFound) {
            needsJournal_ = true;
            Check(message.error());
        }
        if (!message || !(*message)->record.Live()) continue;
        // The user may have held the message back since, without knowing that it had left.
        if ((*message)->record.Is(MessageFlag::Parked) && MayHaveArrived((*message)->record)) continue;
        const std::string recipients((*message)->Get(MessageField::RecipientAddresses));
        if (state == State::Leaving) {
            Change(number,
                   {.setFlags = MessageFlag::Parked,
                    .setExtendedFlags = ExtendedFlag::MayHaveArrived,
                    .clearExtendedFlags = ExtendedFlag::AwaitsFiling},
                   FormatText(NamedText::SendNoteUnknown, recipients));
            NotifyOfDraft(*outbox_, number);
        }
        if (state != State::Taken) continue;
        if (const SentCopies copies = FindInSent(**message); copies.whole != 0 && copies.partial.empty()) {
            GiveWayTo(copies.whole, **message);
        } else {
            toFile_.push_back({.number = number,
                               .recipients = recipients,
                               .size = (*message)->record.size,
                               .claim = OutgoingClaim::Take(*outbox_, number, OutgoingClaim::Holder::Sending),
                               .isEarlier = true});
        }
    }
    FileDelivered();
}

OutboxFiler::SentCopies OutboxFiler::FindInSent(const TMailMessage& message, MessageNumber after) const {
    const std::string_view id = message.Get(MessageField::MessageId);
    FolderBase sent = sent_->OpenBase();
    SentCopies copies;
    if (id.empty() || sent->FindByMessageID(id).ValueOr(0) == 0) return copies;
    const std::vector<std::string> blind = GetBlindRecipients(*outbox_, message);
    const Status walked =
        sent->ForEach({.accept = [after](const MessageRecord& record) { return record.number > after; }},
                      [&](const MessageRow& row) {
                          if (row.Text(MessageField::MessageId) != id) return true;
                          const auto named = SplitAddresses(row.Text(MessageField::RecipientAddresses));
                          const bool isWhole = std::ranges::all_of(
                              blind, [&](const std::string& each) { return named.contains(each); });
                          if (!isWhole)
                              copies.partial.push_back(row.Record().number);
                          else if (copies.whole == 0)
                              copies.whole = row.Record().number;
                          return true;
                      });
    if (!walked) return {};
    return copies;
}

bool OutboxFiler::Take(MessageNumber number) {
    taken_ = OutgoingClaim::Take(*outbox_, number, OutgoingClaim::Holder::Sending);
    return bool(taken_);
}

// Without the sync, the message would leave again after a power cut or an error of the disk.
Status OutboxFiler::NoteLeaving(MessageNumber number) {
    const Status noted = journal_.Note(number, SendingJournal::State::Leaving);
    return noted ? journal_.Sync() : noted;
}

void OutboxFiler::NoteDelivered(Delivered message) {
    message.claim = std::move(taken_);
    Check(journal_.Note(message.number, State::Taken));
    {
        const std::lock_guard lock(mutex_);
        unsynced_.push_back(std::move(message));
    }
    queue_.Post([this] { SyncDelivered(); });
}

void OutboxFiler::NoteKept(MessageNumber number, MessageValues values, const std::string& note) {
    const bool mayHaveArrived = values.setExtendedFlags & ExtendedFlag::MayHaveArrived;
    values.clearExtendedFlags |= ExtendedFlag::AwaitsFiling; // Of an earlier delivery.
    // The Outbox comes first, so that a crash in between cannot forget who has received the message.
    if (Change(number, std::move(values), note)) Check(journal_.Note(number, State::Kept));
    // At the exit, the window that waits for the message can no longer report it.
    if (mayHaveArrived &&
        (stop_.stop_requested() || !AwaitedMessage::Exists(outbox_->FolderNumber(), number)))
        NotifyOfDraft(*outbox_, number);
}

// Runs while the next message is being sent. A fast server has taken several by then, which share the sync.
void OutboxFiler::SyncDelivered() {
    std::vector<Delivered> messages;
    {
        const std::lock_guard lock(mutex_);
        messages = std::exchange(unsynced_, {});
    }
    if (messages.empty()) return;
    std::ranges::move(messages, std::back_inserter(toFile_));
    Check(journal_.Sync());
    if (toFile_.size() >= kFiledTogether) FileDelivered();
}

void OutboxFiler::Finish() {
    const auto file = [this] {
        FileDelivered();
        if (!failed_ && !stop_.stop_requested()) FileEarlier();
    };
    if (queue_.Call(file) && !needsJournal_) Check(journal_.Clear());
}

// Removes the messages that the rules have moved or deleted from toFile_.
void OutboxFiler::ApplyOutgoingRules() {
    if (!context_.rules || toFile_.empty()) return;
    std::vector<ArrivedMessage> messages;
    for (const Delivered& message : toFile_) messages.push_back({outbox_, message.number});
    // What was sent before the user stopped the job still passes through the rules.
    context_.rules->FilterSent(messages, sent_, stop_.stop_requested() ? std::stop_token() : stop_);
    std::vector<Delivered> all = std::exchange(toFile_, {});
    std::vector<MessageNumber> filed;
    for (std::size_t i = 0; i < all.size(); ++i)
        if (messages[i].deleted || messages[i].movedTo)
            filed.push_back(all[i].number);
        else
            toFile_.push_back(std::move(all[i]));
    NoteSent(context_.actions, outbox_, filed);
}

// Notes with the message who has received it, because its header does not name the members of address lists.
void OutboxFiler::CompleteNotes(const Delivered& message) {
    constexpr std::size_t kMaxText = 16 * 1024;
    const auto stored = outbox_->OpenBase()->GetMessage(message.number);
    if (!stored) return;
    MessageValues values;
    values.clearExtendedFlags =
        (*stored)->record.extendedFlags &
        (ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling | ExtendedFlag::NeedsNewDate);
    if (const std::string memo = (*stored)->Memo(), kept = WithoutSendNotes(memo); kept != memo)
        values.memo = kept;
    MessageValues::Recipients all{std::string((*stored)->Get(MessageField::RecipientAddresses)),
                                  std::string((*stored)->Get(MessageField::RawRecipientNames))};
    auto listed = SplitAddresses(all.addresses);
    const std::size_t known = listed.size();
    for (const auto& [name, address] : message.everyone) {
        if (all.addresses.size() + all.names.size() > kMaxText || !listed.insert(address).second) continue;
        all.addresses += (all.addresses.empty() ? "" : ", ") + address;
        all.names += (all.names.empty() ? "" : ", ") + (name.empty() ? address : QuotePhraseIfNeeded(name));
    }
    if (listed.size() > known) values.recipients = std::move(all);
    Change(message.number, std::move(values));
}

void OutboxFiler::ExpectServerCopies() {
    FolderBase sent = sent_->OpenBase();
    const int count = sent->Count().ValueOr(0);
    newestSent_ = count == 0 ? 0 : sent->NumberAt(count - 1).ValueOr(0);
}

void OutboxFiler::TakeServerCopies() {
    using std::chrono::steady_clock;
    const auto start = steady_clock::now(), end = start + context_.serverCopyLimit;
    const auto patience = start + steady_clock::duration(context_.serverCopyLimit) / 4; // Of other mail.
    std::mutex mutex;
    std::condition_variable_any never;
    for (std::chrono::seconds pause(1); !toFile_.empty(); pause = std::min(pause * 2, kLongestPause)) {
        if (ListServerMoves(sent_->Account(), stop_, sent_.get()))
            std::erase_if(toFile_, [this](const Delivered& message) { return TakeServerCopy(message); });
        if (toFile_.empty() || steady_clock::now() >= end) break;
        if (onWaiting) onWaiting(true);
        const bool mustEnd = steady_clock::now() >= patience && IsMailWaiting();
        std::unique_lock lock(mutex);
        if (!mustEnd)
            never.wait_until(lock, stop_, std::min(steady_clock::now() + pause, end), [] { return false; });
        if (mustEnd || stop_.stop_requested()) LeaveForNextJob();
    }
    if (onWaiting) onWaiting(false);
}

// A copy of our own would be a second one as soon as the server's appears. The journal makes the next start
// look for it, too.
void OutboxFiler::LeaveForNextJob() {
    needsJournal_ = true;
    for (const Delivered& message : std::exchange(toFile_, {}))
        Change(message.number,
               {.setFlags = MessageFlag::Parked,
                .setExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling});
}

// Returns whether the Outbox has queued messages that this job has not sent.
bool OutboxFiler::IsMailWaiting() const {
    bool isWaiting = false;
    const Status walked = outbox_->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        isWaiting = GetOutgoingState(row.Record()) == OutgoingState::Queued &&
                    !OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending, *outbox_, row.Record().number);
        return !isWaiting;
    });
    return walked && isWaiting;
}

// Returns the last message in Sent that cannot be a copy of this one.
MessageNumber OutboxFiler::LastBefore(const Delivered& message) const {
    return message.isEarlier ? 0 : newestSent_.value_or(0);
}

bool OutboxFiler::TakeServerCopy(const Delivered& message) {
    const auto original = outbox_->OpenBase()->GetMessage(message.number);
    if (!original || !TakeCopy(**original, LastBefore(message))) return false;
    log_(LogLevel::Information, FormatText(NamedText::LogSent, message.recipients, message.size),
         LogMark::Sent);
    return true;
}

// Lets a copy in Sent take the place of a message in the Outbox. If only the message names the blind
// recipients, it is copied there first, and stays in the Outbox until it is the only one in Sent. So this can
// be interrupted anywhere and begun again. Sent must have been listed.
bool OutboxFiler::TakeCopy(const TMailMessage& original, MessageNumber after) {
    SentCopies copies = FindInSent(original, after);
    if (copies.IsEmpty()) return false;
    if (copies.whole == 0) {
        if (onWaiting) onWaiting(false);
        if (!CopyToSent(original) || !ListServerMoves(sent_->Account(), stop_, sent_.get())) return false;
        copies = FindInSent(original, after);
        if (copies.IsEmpty()) return false;
        // Some servers keep only one message with the same Message-ID.
        if (copies.whole == 0) copies = {copies.partial.front(), {}};
    }
    return DropCopies(copies.partial, copies.whole) && GiveWayTo(copies.whole, original);
}

bool OutboxFiler::CopyToSent(const TMailMessage& original) {
    const MessageNumber number = original.record.number;
    const auto copy = context_.actions.CreateMsgCopyAction(
        outbox_, sent_, {&number, 1}, {.force = true, .unpark = true, .markRead = true, .asNew = true});
    if (!copy) return false;
    const ActionResult& result = copy->ExecuteAndWait(platform::TimeLimit(kFilingLimit).Token());
    if (!result.AllDone()) log_(LogLevel::Error, result.FirstProblem(), LogMark::None);
    return result.AllDone();
}

// Returns false if it must be tried again.
bool OutboxFiler::DropCopies(const std::vector<MessageNumber>& copies, MessageNumber kept) const {
    if (copies.empty()) return true;
    const auto drop = context_.actions.CreateMessageAction(kDropSentCopy, sent_);
    if (!drop) return true;
    // Where the user looks at one of them, the other one is shown.
    if (MessageTracker* tracker = context_.actions.Tracker())
        for (const MessageNumber copy : copies) tracker->NoteMove(*sent_, {&copy, 1}, *sent_, {&kept, 1});
    drop->AddMessages(copies);
    const ActionResult& result = drop->ExecuteAndWait(platform::TimeLimit(kFilingLimit).Token());
    return result.done.size() + result.refused.size() == copies.size();
}

// Deletes a message of the Outbox, and gives its notes to the copy that is already in Sent.
bool OutboxFiler::GiveWayTo(MessageNumber copy, const TMailMessage& original) {
    const MessageNumber number = original.record.number;
    MessageValues notes{
        .setFlags = MessageFlag::Read,
        .clearExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling,
        .recipients = MessageValues::Recipients{std::string(original.Get(MessageField::RecipientAddresses)),
                                                std::string(original.Get(MessageField::RawRecipientNames))}};
    if (const std::string memo = original.Memo(); !memo.empty()) notes.memo = WithoutSendNotes(memo);
    if (const auto tags = original.Get(MessageField::Tags); !tags.empty()) notes.tags = tags;
    if (original.record.colour != 0) notes.colour = original.record.colour;
    if (const auto carry = context_.actions.SetValues(sent_, {&copy, 1}, notes)) carry->ExecuteAndWait();
    if (MessageTracker* tracker = context_.actions.Tracker())
        tracker->NoteMove(*outbox_, {&number, 1}, *sent_, {&copy, 1});
    if (!Change(number, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked})) return false;
    NoteSent(context_.actions, outbox_, {number});
    return true;
}

void OutboxFiler::FileDelivered() {
    const SettlesOutgoing settles;
    for (const Delivered& message : toFile_) CompleteNotes(message);
    ApplyOutgoingRules();
    if (newestSent_) TakeServerCopies();
    if (toFile_.empty()) return;
    std::vector<MessageNumber> numbers;
    for (const Delivered& message : toFile_) {
        // The server's copy may be there, and could not be replaced by the complete one.
        const auto original = outbox_->OpenBase()->GetMessage(message.number);
        const bool isThere =
            newestSent_ && original && !FindInSent(**original, LastBefore(message)).partial.empty();
        if (!isThere) numbers.push_back(message.number);
    }
    const std::vector<MessageNumber> moved = MoveToSent(numbers, kFilingLimit).done;
    for (const Delivered& message : std::exchange(toFile_, {})) {
        if (std::ranges::find(moved, message.number) != moved.end()) {
            log_(LogLevel::Information, FormatText(NamedText::LogSent, message.recipients, message.size),
                 LogMark::Sent);
            continue;
        }
        log_(LogLevel::Error, FormatText(NamedText::LogSentNotFiled, message.recipients, message.size),
             LogMark::None);
        Change(message.number,
               {.setFlags = MessageFlag::Parked,
                .setExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling},
               GetLng(NamedText::SendNoteNotFiled));
        // The reason is the same for all, so one notice is enough.
        if (!failed_.exchange(true)) NotifyOfDraft(*outbox_, message.number);
    }
}

// Returns only what was moved. Gives up when nothing has moved within the limit, because a slow server may
// take any time for many messages.
ActionResult OutboxFiler::MoveToSent(std::vector<MessageNumber> numbers, std::chrono::seconds limit) {
    ActionResult moved;
    for (bool goesOn = true; goesOn && !numbers.empty();) {
        const auto move = context_.actions.CreateMsgCopyAction(
            outbox_, sent_, numbers,
            {.move = true, .force = true, .unpark = true, .markRead = true, .asNew = true});
        if (!move) break;
        const ActionResult& result = move->ExecuteAndWait(platform::TimeLimit(limit).Token());
        NoteSent(context_.actions, outbox_, result.done);
        moved.done.insert(moved.done.end(), result.done.begin(), result.done.end());
        moved.copies.insert(moved.copies.end(), result.copies.begin(), result.copies.end());
        moved.copies.resize(moved.done.size());
        std::erase_if(numbers, [&](MessageNumber number) {
            return std::ranges::find(result.done, number) != result.done.end();
        });
        goesOn = result.stopped && !result.done.empty() && !stop_.stop_requested();
        if (!goesOn && !numbers.empty()) log_(LogLevel::Error, result.FirstProblem(), LogMark::None);
    }
    return moved;
}

// Sent may be a folder of a server that was away or had no room. The rules have seen these messages already.
void OutboxFiler::FileEarlier() {
    const SettlesOutgoing settles;
    std::map<MessageNumber, std::string> memos;
    FolderBase outbox = outbox_->OpenBase();
    const auto walked = outbox->ForEach({.exclude = MessageFlag::Deleted}, [&](const MessageRow& row) {
        if (AwaitsFiling(row.Record())) memos[row.Record().number];
        return true;
    });
    if (!walked) log_(LogLevel::Error, walked.error().text, LogMark::None);
    const bool isListed =
        !newestSent_ || memos.empty() || ListServerMoves(sent_->Account(), stop_, sent_.get());
    std::vector<OutgoingClaim> claims;
    std::vector<MessageNumber> numbers;
    for (auto& [number, memo] : memos) {
        auto claim = OutgoingClaim::Take(*outbox_, number, OutgoingClaim::Holder::Sending);
        const auto message = outbox->GetMessage(number);
        if (!claim || !message) continue;
        if (const SentCopies copies = FindInSent(**message); !copies.IsEmpty()) {
            // A copy that must be replaced first waits for the server.
            if (isListed || copies.partial.empty()) TakeCopy(**message);
            continue;
        }
        memo = WithoutSendNotes((*message)->Memo());
        claims.push_back(std::move(claim));
        numbers.push_back(number);
    }
    // The server's copies may still appear. The next job looks for them again.
    if (numbers.empty() || !isListed || (newestSent_ && IsMailWaiting())) return;
    const ActionResult moved = MoveToSent(numbers, kLaterFilingLimit);
    for (std::size_t i = 0; i < moved.copies.size(); ++i) {
        if (moved.copies[i] == 0) continue;
        const auto clean = context_.actions.SetValues(
            sent_, {&moved.copies[i], 1},
            {.memo = memos[moved.done[i]],
             .clearExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling});
        if (clean) clean->ExecuteAndWait();
    }
}

bool OutboxFiler::Change(MessageNumber number, MessageValues values, const std::string& note) {
    if (!note.empty()) {
        const auto message = outbox_->OpenBase()->GetMessage(number);
        const std::string old = message ? (*message)->Memo() : std::string(), added = MakeSendNote(note);
        if (old.find(added) == old.npos) values.memo = old.empty() ? added : old + "\n" + added;
    }
    if (values == MessageValues()) return true;
    const SettlesOutgoing settles;
    const auto action = context_.actions.SetValues(outbox_, {&number, 1}, values);
    if (!action) return true;
    const ActionResult& result = action->ExecuteAndWait();
    if (result.failed.empty() && !result.whole) return true; // A message that is gone needs no change.
    needsJournal_ = true;
    Check(Error(result.FirstProblem()));
    return false;
}

void OutboxFiler::Check(const Status& status) {
    if (status) return;
    failed_ = true;
    log_(LogLevel::Error, status.error().text, LogMark::None);
}

}
