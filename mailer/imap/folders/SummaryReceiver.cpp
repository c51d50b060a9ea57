#include "imap/folders/SummaryReceiver.h"

#include "core/Log.h"
#include "message/rfc822/AngleBrackets.h"
#include "message/rfc822/HeaderFields.h"
#include "net/Wait.h"

namespace mailer::imap {

namespace {

constexpr std::size_t kLargestBatchBytes = 8 << 20;
// On a slow line, a batch takes minutes. The user must see that messages arrive.
constexpr std::chrono::seconds kLongestBatch(20);

NewMessage SummaryOf(const TImapMessage& fetched) {
    NewMessage message = NewMessage::FromBytes(fetched.GetSkeleton());
    message.serverId = std::to_string(fetched.uid);
    message.flags = ImapFlagsToMsgFlags(fetched.flags.value_or(0));
    message.colour = fetched.colours.empty() ? 0 : fetched.colours.back();
    message.received = fetched.internalDate.value_or(std::chrono::sys_seconds());
    message.summarySize = static_cast<std::uint32_t>(std::min<std::uint64_t>(fetched.size, UINT32_MAX));
    return message;
}

// If a mailbox that was listed before is listed as a new one, returns the Message-IDs of what it held then.
// New mail that had yet to meet the rules is left out.
std::optional<std::set<std::string, std::less<>>> ReadFormerIds(const TImapFolderWatcher& mirror) {
    const TImapFolderWatcher::State state = mirror.GetState();
    // If only the local copies were dropped, the UIDs still tell what is new.
    if (state.uidNext != 0 || state.filteredUntil == 0 || state.lastFiltered != 0) return std::nullopt;
    std::set<std::string, std::less<>> ids;
    const auto accept = [&](const MessageRecord& record) { return record.received <= state.filteredUntil; };
    const Status read = mirror.Folder()->OpenBase()->ForEach(
        {.require = MessageFlag::GoneFromServer, .exclude = 0, .accept = accept}, [&](const MessageRow& row) {
            ids.emplace(WithoutBrackets(row.Text(MessageField::MessageId)));
            return true;
        });
    if (!read) LogError("IMAP", "former messages: " + read.error().text);
    ids.erase("");
    return ids;
}

bool HasRules(const ImapAccount& account, const FolderHandle& folder) {
    const auto& ruleFlags = account.Context().incomingRuleFlags;
    return !account.User().Get(AccountProperty::NoImapSortingOffices) && ruleFlags &&
           ruleFlags(folder, account.StopToken());
}

}

SummaryReceiver::SummaryReceiver(ImapAccount& account, Mirror mirror, std::chrono::sys_seconds listedUntil,
                                 MessageNumber& firstNew, std::vector<KnownMessages::Key>& newUnread)
    : account_(account),
      mirror_(std::move(mirror)),
      clock_(account.Context().transfer.clock),
      folder_{.use = mirror_->GetSettings().use,
              .hasRules = HasRules(account, *mirror_->Folder()),
              .listedUntil = listedUntil,
              .now = clock_.NowSeconds()},
      began_(clock_.Steady()),
      firstNew_(firstNew),
      newUnread_(newUnread),
      notesFinder_(account, mirror_),
      formerIds_(ReadFormerIds(*mirror_)),
      batchBegan_(began_) {}

Status SummaryReceiver::Take(const TImapMessage& fetched) {
    NewMessage& message = batch_.messages.emplace_back(SummaryOf(fetched));
    const std::size_t place = batch_.messages.size() - 1;
    const auto key = KnownMessages::KeyOf(fetched.messageId, fetched.size, message.received);
    const auto looseKey = KnownMessages::LooseKeyOf(fetched.messageId, fetched.size, message.received);
    const bool isKnown = account_.Known().Contains(key);
    const NotesFinder::Notes* const notes = notesFinder_.Find(key, looseKey, isKnown, fetched.messageId);
    // After a stop, the notes may be incomplete.
    if (account_.StopToken().stop_requested()) {
        batch_.messages.pop_back();
        return net::AbortError();
    }
    if (notes) {
        message.memo = notes->memo;
        message.tags = notes->tags;
        message.flags |= notes->flags;
        message.extendedFlags |= notes->extendedFlags;
        if (notes->priority != 0) batch_.priorities.emplace_back(place, notes->priority);
    }
    if (isKnown)
        for (const auto each : {key, looseKey}) batch_.known.emplace_back(place, each);
    Judge(fetched, key, isKnown);
    batchBytes_ += *message.raw->Size();
    const bool isDue = batchBytes_ > kLargestBatchBytes || clock_.Steady() - batchBegan_ > kLongestBatch;
    return isDue ? Store() : Status();
}

bool SummaryReceiver::IsUnfiltered(const TImapMessage& fetched, std::chrono::sys_seconds received) const {
    if (!mirror_->IsUnfiltered(fetched.uid, received)) return false;
    if (!formerIds_) return true;
    // A provider that moves its mailboxes may let all messages seem to have arrived on that day.
    if (formerIds_->contains(WithoutBrackets(fetched.messageId))) return false;
    HeaderBlock header;
    if (fetched.envelope) header.Read(*fetched.envelope);
    const auto sent = header.Fields().Date();
    // A new message can have been on its way for a day.
    return !sent || mirror_->IsUnfiltered(fetched.uid, std::min(received, sent->time + std::chrono::days(1)));
}

void SummaryReceiver::Judge(const TImapMessage& fetched, KnownMessages::Key key, bool isKnown) {
    NewMessage& message = batch_.messages.back();
    const NewMailVerdict verdict =
        JudgeNewMail({.received = fetched.internalDate,
                      .isRead = (message.flags & MessageFlag::Read) != 0,
                      .isDeleted = (message.flags & MessageFlag::Deleted) != 0,
                      .isKnown = isKnown,
                      .mayBeNew = account_.Arrived().MayBeNewIn(*mirror_->Folder(), key),
                      .isUnfiltered = IsUnfiltered(fetched, message.received)},
                     folder_);
    if (verdict.isAnnounced) newUnread_.push_back(key);
    switch (verdict.kind) {
        case NewMailVerdict::Kind::AwaitsRules:
            message.flags |= MessageFlag::AwaitsRules;
            account_.Arrived().AwaitRules(*mirror_->Folder(), fetched.uid, key);
            break;
        case NewMailVerdict::Kind::Unsettled:
            batch_.unsettled.push_back(key);
            break;
        case NewMailVerdict::Kind::Unfiltered:
            batch_.unfiltered.push_back(key);
            batch_.filtered.push_back(key);
            break;
        case NewMailVerdict::Kind::Old:
            batch_.filtered.push_back(key);
            break;
    }
}

Status SummaryReceiver::Store() {
    if (storing_.valid()) {
        const auto stored = storing_.get();
        if (!stored) return stored.error();
        if (folder_.hasRules && firstNew_ == 0) firstNew_ = stored->front();
    }
    batchBytes_ = 0;
    batchBegan_ = clock_.Steady();
    if (batch_.messages.empty()) return {};
    storing_ = std::async(std::launch::async, [this, batch = std::exchange(batch_, {})]() mutable {
        return StoreBatch(std::move(batch));
    });
    return {};
}

Result<std::vector<MessageNumber>> SummaryReceiver::StoreBatch(Batch batch) const {
    auto numbers = mirror_->AddMessages(std::move(batch.messages));
    if (!numbers) return numbers;
    account_.Arrived().AddUnfiltered(batch.unfiltered, began_);
    account_.Arrived().AddUnsettled(batch.unsettled, began_);
    if (!folder_.SharesMail()) account_.Arrived().Settle(batch.filtered);
    account_.Known().Add(std::move(batch.filtered));
    for (const auto& [place, priority] : batch.priorities)
        (void)mirror_->Change({&(*numbers)[place], 1}, {.priority = priority});
    std::vector<std::pair<MessageNumber, KnownMessages::Key>> moved;
    for (const auto& [place, key] : batch.known) moved.emplace_back((*numbers)[place], key);
    account_.Moved().OnListed(mirror_, moved);
    return numbers;
}

}
