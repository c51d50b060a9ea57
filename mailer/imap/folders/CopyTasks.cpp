#include "imap/folders/CopyTasks.h"

#include <set>

#include "core/Log.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "imap/folders/FlagTasks.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/LostMail.h"
#include "imap/folders/RenamedFolders.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/UploadForm.h"
#include "imap/protocol/Flags.h"
#include "message/content/Secrecy.h"
#include "message/rfc822/AngleBrackets.h"
#include "message/rfc822/Message.h"
#include "net/transfer/MessageFile.h"

namespace mailer::imap {

namespace {

using Stage = Transfer::Stage;
using Copying = TImapCopyRemoteToRemoteSameAccountTask;

// This many UIDs always fit into one command.
constexpr std::size_t kUidsPerCopy = UidSet::kMaxText / 12;
constexpr std::uint64_t kMultiAppendBytes = 131'072;
// How far before its own copies a task looks for those of another computer.
constexpr Uid kTwinRange = 1000;
// Before a server that is busy is asked for the last time.
constexpr std::chrono::seconds kLongestPause(4);

// By this, a copy is recognised: the Message-ID or, without one, the time.
std::string IdentityOf(std::string_view messageId, std::chrono::sys_seconds received) {
    messageId = Trim(messageId);
    if (const std::size_t start = messageId.find('<'); start != messageId.npos)
        messageId = messageId.substr(start + 1, messageId.find('>', start) - start - 1);
    return messageId.empty() ? std::to_string(received.time_since_epoch().count()) : std::string(messageId);
}

std::string IdentityOf(const Transfer& transfer) { return IdentityOf(transfer.messageId, transfer.received); }

std::vector<Transfer*> Choose(std::vector<Transfer>& transfers,
                              const std::function<bool(const Transfer&)>& accept) {
    std::vector<Transfer*> selected;
    for (Transfer& transfer : transfers)
        if (accept(transfer)) selected.push_back(&transfer);
    return selected;
}

// Finds out what became of the command that was running when the connection broke.
Status SettleUnconfirmed(TImapThread& connection, TransferTarget& target, std::vector<Transfer>& transfers) {
    const auto sent = Choose(transfers, [](const Transfer& each) { return each.stage == Stage::Sent; });
    if (auto found = target.FindCopies(connection, sent); !found) return found;
    for (Transfer* transfer : sent)
        if (transfer->stage == Stage::Sent) transfer->stage = Stage::Waiting;
    return {};
}

// Finds the new UIDs in the target folder if the server has not reported them because it lacks UIDPLUS.
Status LearnNewUids(TImapThread& connection, TransferTarget& target, std::vector<Transfer*> confirmed,
                    std::span<const Uid> named = {}) {
    std::erase_if(confirmed,
                  [](const Transfer* each) { return each->stage != Stage::Confirmed || each->newUid != 0; });
    Status found = target.FindCopies(connection, confirmed, named);
    // Nothing leaves an Outbox before its UID is known. Servers that are busy usually answer a moment later.
    for (std::chrono::seconds pause(1);
         !found && found.error().kind == ErrorKind::Busy && !connection.IsBroken() &&
         target.GetMirror()->Folder()->IsOutbox() && pause <= kLongestPause && target.Pause(pause);
         pause *= 2)
        found = target.FindCopies(connection, confirmed, named);
    return connection.IsBroken() ? found : Status();
}

void Fail(Transfer& transfer, std::string problem) {
    transfer.stage = Stage::Failed;
    transfer.problem = std::move(problem);
}

// Gmail keeps the first of several messages with the same Message-ID, and names it as the new one, or by its
// old UID if it is in the same folder. Then the original may be the only one with this text.
void CompareSizes(TImapThread& connection, const Mirror& target, std::vector<Transfer>& transfers) {
    const auto named = Choose(transfers, [](const Transfer& each) { return each.newUid != 0; });
    std::vector<Uid> uids;
    for (const Transfer* transfer : named) uids.push_back(transfer->newUid);
    std::map<Uid, std::uint64_t> sizes;
    if (!named.empty() && connection.Select(target))
        std::ignore = connection.Fetch(uids, "UID RFC822.SIZE", [&](TImapMessage& message) {
            sizes[message.uid] = message.size;
            return Status();
        });
    for (Transfer* transfer : named) {
        const std::uint64_t size = sizes[transfer->newUid];
        transfer->isNamedAsNew &= size == transfer->size;
        // A difference in the header is no reason to refuse what the user wants, but the loss of a photo is.
        if (size == 0 || transfer->size <= size * 5 / 4 + 1024) continue;
        Fail(*transfer, GetLng(NamedText::ImapShorterCopyKept));
        transfer->newUid = 0;
    }
}

void MarkSent(std::vector<Transfer>& transfers) {
    for (Transfer& transfer : transfers)
        if (transfer.stage == Stage::Waiting) transfer.stage = Stage::Sent;
}

std::vector<KnownMessages::Key> KeysOf(const std::vector<Transfer>& transfers) {
    std::vector<KnownMessages::Key> keys;
    for (const Transfer& each : transfers)
        keys.push_back(KnownMessages::KeyOf(each.messageId, each.size, each.received));
    return keys;
}

}

Status TransferTarget::Prepare(TImapThread& connection) {
    const auto ask = [&] { return AskStatus(connection, mirror_->RawName(), "UIDNEXT UIDVALIDITY"); };
    const auto isLost = [&](const Result<MailboxStatus>& status) {
        return !status && !connection.IsBroken() && mirror_->GetSettings().isStandard;
    };
    auto status = ask();
    // A new server, or the same one on another machine, may have this folder under another name.
    if (isLost(status)) {
        if (auto updated = account_.UpdateFolderTree(connection); !updated) return updated;
        status = ask();
    }
    if (isLost(status)) {
        const auto created = CreateLostMailbox(connection, account_, *mirror_);
        if (!created) return created.error();
        if (*created) status = ask();
    }
    before_ = status ? status->state : MailboxState();
    // A mailbox may accept messages without letting them be read.
    if (!status) return connection.IsBroken() ? status.error() : Status();
    // Once new messages are there, too, a mailbox that another program has replaced is hard to recognise.
    const bool isCompared = mirror_->IsCompared() && before_.uidNext == mirror_->GetState().uidNext;
    const bool isUncertain = mirror_->IsMissing() || mirror_->HasOtherServer();
    if (isUncertain || (!isCompared && MayBeReplaced(account_, *mirror_, before_.uidNext))) {
        // What a standard folder has to take cannot wait until the server has listed its folders. If this is
        // another mailbox, it takes the folder's place now, and KeepLostMail moves the old mail.
        const bool isStandard = mirror_->GetSettings().isStandard;
        if (isStandard) mirror_->NoteListedAgain();
        const Status settled = connection.Select(mirror_);
        const bool isOther = !settled && settled.error().kind == ErrorKind::NotFound && !isStandard;
        // The old mail of a missing folder may be only here, and selecting the new mailbox saves it.
        const bool isPutOff =
            !settled && (mirror_->IsMissing() || (settled.error().kind == ErrorKind::Busy && isUncertain));
        if (isOther || isPutOff || connection.IsBroken()) return settled;
    }
    mirror_->OnPresence(Mailbox::Presence::Selectable);
    const Status noted = before_.uidValidity == 0 ? Status() : mirror_->NoteValidity(before_.uidValidity);
    listedBelow_ = mirror_->GetState().uidNext;
    return noted;
}

bool TransferTarget::IsValidity(std::string_view text) const {
    return ParseInteger<std::uint32_t>(text) == mirror_->UidValidity();
}

bool TransferTarget::AreNew(std::span<const Uid> uids) const {
    return before_.uidValidity != mirror_->UidValidity() ||
           std::ranges::all_of(uids, [this](Uid uid) { return uid >= before_.uidNext; });
}

std::map<Uid, Uid> TransferTarget::ReadCopyUid(const Reply& reply, std::size_t count) const {
    std::map<Uid, Uid> copies;
    if (!reply.HasCode("COPYUID", 3) || !IsValidity(reply.code[1])) return copies;
    const auto from = UidSet::Parse(reply.code[2]).value_or(UidSet()).Expand(count);
    const auto to = UidSet::Parse(reply.code[3]).value_or(UidSet()).Expand(count);
    if (!from || !to || from->size() != to->size() || !AreNew(*to)) return copies;
    for (std::size_t i = 0; i < from->size(); ++i) copies.emplace((*from)[i], (*to)[i]);
    return copies;
}

Status TransferTarget::FindCopies(TImapThread& connection, std::span<Transfer* const> transfers,
                                  std::span<const Uid> named) {
    if (transfers.empty()) return {};
    Status done = connection.Select(mirror_);
    if (done) done = Accepted(connection.Execute(TImapRfcCommand("NOOP")));
    if (!done) return done;
    auto uids = connection.ListUids();
    if (!uids) return uids.error();
    if (before_.uidValidity == mirror_->UidValidity())
        std::erase_if(*uids, [&](Uid uid) {
            return uid < before_.uidNext && std::ranges::find(named, uid) == named.end();
        });
    account_.OnOutOfStep(mirror_);

    std::multimap<std::string, Transfer*> wanted;
    std::map<std::string, int> alike;
    for (Transfer* transfer : transfers) {
        wanted.emplace(IdentityOf(*transfer), transfer);
        ++alike[IdentityOf(*transfer)];
    }
    struct Other {
        Uid uid = 0;
        bool hasBlindRecipients = false;
    };
    std::multimap<std::string, Other> others; // The same messages, but of another size.
    const auto confirm = [&](auto found, Uid uid) {
        found->second->stage = Stage::Confirmed;
        found->second->newUid = uid;
        wanted.erase(found);
    };
    const Status fetched =
        connection.Fetch(*uids, "UID RFC822.SIZE INTERNALDATE FLAGS ENVELOPE", [&](TImapMessage& message) {
            const std::string identity =
                IdentityOf(message.messageId, message.internalDate.value_or(TimeOf(0)));
            const auto [begin, end] = wanted.equal_range(identity);
            if (!message.envelope || begin == end) return Status();
            if (ignoresDeleted_ && (message.flags.value_or(0) & ImapFlag::Deleted) != 0) return Status();
            const auto found =
                std::find_if(begin, end, [&](const auto& each) { return each.second->size == message.size; });
            if (found != end)
                confirm(found, message.uid);
            else if (!message.messageId.empty())
                others.emplace(identity, Other{message.uid, message.HasBlindRecipients()});
            return Status();
        });
    // Some servers only estimate sizes. Without them, messages with the same id cannot be told apart.
    for (const auto& [identity, other] : others)
        if (const auto found = wanted.find(identity);
            found != wanted.end() && alike[identity] == 1 &&
            (other.hasBlindRecipients || !found->second->hasBlindRecipients))
            confirm(found, other.uid);
    return fetched;
}

Result<std::vector<TransferTarget::Twin>> TransferTarget::FindTwins(TImapThread& connection,
                                                                    std::span<Transfer* const> transfers,
                                                                    Since since) {
    std::multimap<std::string, Transfer*> own;
    std::set<Uid> made;
    for (Transfer* transfer : transfers) {
        if (transfer->newUid == 0) continue;
        made.insert(transfer->newUid);
        if (!WithoutBrackets(transfer->messageId).empty()) own.emplace(IdentityOf(*transfer), transfer);
    }
    const Uid known = since == Since::Listed ? listedBelow_ : before_.uidNext;
    std::vector<Twin> twins;
    if (!expectsTwins_ || own.empty() || (known == 0 && since == Since::Prepared)) return twins;
    // Usually the copies follow what is known of the mailbox, so that no others can have come first.
    const Uid first = *made.begin(), last = *made.rbegin();
    if (first <= known && last - first < made.size()) return twins;
    const Status selected = connection.Select(mirror_);
    auto uids = selected ? connection.ListUids() : selected.error();
    if (!uids) return uids.error();
    const Uid start = std::max(known, first > kTwinRange ? first - kTwinRange : 1);
    std::erase_if(*uids, [&](Uid uid) { return uid < start || uid >= last || made.contains(uid); });

    std::vector<Uid> compared;
    Status done =
        connection.Fetch(*uids, "UID RFC822.SIZE INTERNALDATE FLAGS ENVELOPE", [&](TImapMessage& message) {
            if (!message.envelope || !message.internalDate || !message.flags ||
                (*message.flags & ImapFlag::Deleted) != 0)
                return Status();
            const auto [begin, end] = own.equal_range(IdentityOf(message.messageId, *message.internalDate));
            const auto twin =
                std::find_if(begin, end, [&](const auto& each) { return each.second->newUid > message.uid; });
            if (twin == end) return Status();
            twins.push_back({message.uid, twin->second});
            compared.insert(compared.end(), {message.uid, twin->second->newUid});
            own.erase(twin);
            return Status();
        });
    // Some programs give all their messages the same id, or even the same header. A second delivery has other
    // Received fields.
    struct Content {
        std::string header;
        std::uint64_t size = 0;
        std::optional<std::chrono::sys_seconds> internalDate;
        bool operator==(const Content&) const = default;
    };
    std::map<Uid, Content> contents;
    if (done)
        done = connection.Fetch(compared, "UID FLAGS RFC822.SIZE INTERNALDATE BODY.PEEK[HEADER]",
                                [&](TImapMessage& message) {
                                    if (const auto header = message.sections.find("HEADER");
                                        header != message.sections.end())
                                        contents[message.uid] = {header->second->ReadWhole().ValueOr({}),
                                                                 message.size, message.internalDate};
                                    return Status();
                                },
                                {MakeMessageFile});
    if (!done) return done.error();
    std::erase_if(twins, [&](const Twin& twin) {
        const Content& earlier = contents[twin.earlier];
        return earlier.header.empty() || earlier != contents[twin.later->newUid];
    });
    return twins;
}

Status TransferTarget::DropTwins(TImapThread& connection, std::span<const Twin> twins) {
    if (twins.empty()) return {};
    std::vector<Uid> earlier, later;
    for (const Twin& twin : twins) earlier.push_back(twin.earlier);
    // An earlier copy may have been deleted since it was found.
    const Status selected = connection.Select(mirror_);
    const auto present =
        selected ? connection.Search("UNDELETED UID " + UidSet(earlier).Texts().front()) : selected.error();
    if (!present) return present.error();
    for (const Twin& twin : twins)
        if (std::ranges::binary_search(*present, twin.earlier))
            later.push_back(std::exchange(twin.later->newUid, twin.earlier));
    if (later.empty()) return {};
    std::ranges::sort(later);
    // They are not expunged, so that the user can still get them back.
    return connection.Store(later, "+FLAGS.SILENT (\\Deleted)");
}

bool TransferTarget::Pause(std::chrono::seconds time) const {
    return platform::PauseFor(time, account_.StopToken());
}

void TransferTarget::QueueCounterUpdate() {
    account_.Add(std::make_shared<TImapFoldersCounterStatusTask>(
        account_, mirror_, TImapFoldersCounterStatusTask::Reason::AfterCopy));
}

Copying::TImapCopyRemoteToRemoteSameAccountTask(ImapAccount& account, Mirror source, Mirror target,
                                                std::vector<MessageNumber> numbers,
                                                std::vector<Transfer> transfers)
    : TImapSelectFolderTask({Text::CopyMessagesTitle, 35}, {source, target}),
      account_(account),
      source_(std::move(source)),
      target_(account, std::move(target)),
      numbers_(std::move(numbers)),
      transfers_(std::move(transfers)) {}

void Copying::OnlyFindCopies(const MailboxState& before) {
    onlyFinds_ = true;
    target_.SetStateBefore(before);
    MarkSent(transfers_);
}

std::map<Uid, Uid> Copying::TakeCopyUid(const Reply& reply, const std::map<Uid, Transfer*>& sent) {
    for (const auto& [uid, transfer] : sent) transfer->stage = Stage::Confirmed;
    std::map<Uid, Uid> copies = target_.ReadCopyUid(reply, sent.size());
    if (copies.empty() || !std::ranges::all_of(copies, [&](auto each) { return sent.contains(each.first); }))
        return {};
    for (const auto& [uid, newUid] : copies) sent.at(uid)->newUid = newUid;
    for (const auto& [uid, transfer] : sent)
        if (transfer->newUid == 0) Fail(*transfer, GetLng(NamedText::ImapNotOnServer));
    return copies;
}

// Copies the next group of waiting messages.
Status Copying::Copy(TImapThread& connection) {
    Status ready = target_.Prepare(connection);
    if (ready) ready = connection.Select(source_);
    if (!ready) return ready;
    std::map<Uid, Transfer*> sent;
    std::vector<Uid> uids;
    std::vector<Transfer*> group;
    std::vector<MessageNumber> numbers;
    for (std::size_t i = 0; i < numbers_.size() && uids.size() < kUidsPerCopy; ++i) {
        if (transfers_[i].stage != Stage::Waiting) continue;
        const auto records = source_->Resolve({&numbers_[i], 1});
        if (!records) return records.error();
        if (records->empty()) {
            Fail(transfers_[i], GetLng(NamedText::ImapNotOnServer));
            continue;
        }
        numbers.push_back(numbers_[i]);
        sent.emplace(uids.emplace_back(records->front().imapUid), group.emplace_back(&transfers_[i]));
    }
    if (uids.empty()) return {};
    NoteChangingServer();
    for (Transfer* transfer : group) transfer->stage = Stage::Sent;
    // A copy needs space that a full mailbox does not have, and leaves the original behind.
    const bool mayMove = onMoved_ && !isMoveRefused_;
    const bool moves = mayMove && connection.GetClient().Has("MOVE");
    std::optional<Reply> copyUid; // A server reports it before it removes the originals.
    const bool wasInStep = !connection.IsOutOfStep();
    const std::size_t countBefore = connection.MessageCount();
    const auto reply = connection.ExecuteUnapplied(TImapRfcCommand(moves ? "UID MOVE" : "UID COPY")
                                                       .Raw(UidSet(uids).Texts().front())
                                                       .String(target_.GetMirror()->RawName()),
                                                   [&](const Response& response) {
                                                       if (response.HasCode("COPYUID")) copyUid = response;
                                                       return Status();
                                                   });
    if (!reply) return reply.error();
    if (reply->Ok()) {
        // The originals disappear here only after their copies have been filed.
        const std::vector<Uid> expunged = moves ? connection.TakeExpunged() : std::vector<Uid>();
        // Nothing but these messages has changed, so that the folder need not be listed again.
        if (wasInStep && countBefore == connection.MessageCount() + sent.size())
            (void)connection.TakeOutOfStep();
        const std::map<Uid, Uid> copies =
            TakeCopyUid(copyUid && !reply->HasCode("COPYUID") ? *copyUid : *reply, sent);
        Status done = LearnNewUids(connection, target_, group);
        if (done) done = DropTwins(connection, sent, moves);
        if (!done || connection.IsBroken()) return done;
        if (moves) return RemoveMoved(connection, sent, expunged);
        return mayMove && connection.GetClient().Has("UIDPLUS") ? ExpungeCopied(connection, sent, copies)
                                                                : done;
    }
    // A refused COPY copies nothing. The reason may be messages that another client has expunged.
    for (Transfer* transfer : group) transfer->stage = Stage::Waiting;
    if (const auto polled = connection.Execute(TImapRfcCommand("NOOP")); !polled) return polled.error();
    const auto left = connection.ListUids();
    if (!left) return left.error();
    std::erase_if(uids, [&](Uid uid) { return std::ranges::binary_search(*left, uid); });
    if (!uids.empty()) return source_->OnChanged({}, uids);
    // In a shared folder, the user may be allowed to mark messages as deleted, but not to expunge them.
    isMoveRefused_ = moves && !IsTemporary(*reply) && (connection.PermanentFlags() & ImapFlag::Deleted);
    return isMoveRefused_ ? Status() : Refusal(*reply);
}

// Another computer with the same rules may have filed a message first. Its copy is then enough.
//
// But another program may be moving the earlier message from the target to the source: it has copied it, and
// deletes it in the target later. So the later copy is only dropped if the message cannot get lost: if the
// earlier copy is newer than the original, or if the other computer has marked the original as deleted or
// expunged it. It does that only after it has decided to keep its copy.
Status Copying::DropTwins(TImapThread& connection, const std::map<Uid, Transfer*>& sent, bool wereMoved) {
    using Twin = TransferTarget::Twin;
    using Since = TransferTarget::Since;
    std::vector<Transfer*> group;
    for (const auto& [uid, transfer] : sent) group.push_back(transfer);
    // A copy that fails to give way is only in the folder twice.
    const auto outcome = [&](const Status& done) { return connection.IsBroken() ? done : Status(); };
    auto twins = target_.FindTwins(connection, group, wereMoved ? Since::Prepared : Since::Listed);
    if (!twins) return outcome(twins.error());
    for (std::chrono::seconds pause(1); !wereMoved && !twins->empty(); pause *= 2) {
        std::vector<Uid> originals;
        for (const auto& [uid, transfer] : sent)
            if (std::ranges::count(*twins, transfer, &Twin::later) != 0) originals.push_back(uid);
        // Selecting the folder again shows the present flags, without changing the local copies.
        const Status selected = Select(connection);
        const auto unmarked = selected
                                  ? connection.Search("UNDELETED UID " + UidSet(originals).Texts().front())
                                  : selected.error();
        const Status left = unmarked ? connection.Select(target_.GetMirror()) : unmarked.error();
        if (!left) return outcome(left);
        const auto isUnmarked = [&](const Twin& twin) {
            return std::ranges::any_of(
                *unmarked, [&](Uid uid) { return sent.contains(uid) && sent.at(uid) == twin.later; });
        };
        if (std::ranges::none_of(*twins, isUnmarked)) break;
        if (pause > kLongestPause || !target_.Pause(pause)) {
            std::erase_if(*twins, isUnmarked);
            break;
        }
    }
    return outcome(target_.DropTwins(connection, *twins));
}

// Completes a move on a server that can only copy. An original goes only if the server has named its copy,
// and that copy is still the one in use. The caller marks the others as deleted.
Status Copying::ExpungeCopied(TImapThread& connection, const std::map<Uid, Transfer*>& sent,
                              const std::map<Uid, Uid>& copies) {
    std::map<Uid, Transfer*> copied;
    std::vector<Uid> uids;
    std::vector<MessageNumber> originals;
    for (const auto& [uid, newUid] : copies)
        if (Transfer* transfer = sent.at(uid); transfer->newUid == newUid) {
            copied.emplace(uid, transfer);
            uids.push_back(uid);
            originals.push_back(numbers_[static_cast<std::size_t>(transfer - transfers_.data())]);
        }
    if (uids.empty()) return {};
    // Another connection may soon show the originals as deleted, and their copies must not be.
    Status done = FileCopies();
    if (done) done = Select(connection);
    // If the mailbox was found replaced, even by another connection, these UIDs mean other messages.
    if (done && source_->Resolve(originals).ValueOr({}).empty()) return {};
    if (done) done = connection.Store(uids, "+FLAGS.SILENT (\\Deleted)");
    if (!done) return connection.IsBroken() ? done : Status();
    const bool wasInStep = !connection.IsOutOfStep();
    const std::size_t countBefore = connection.MessageCount();
    const auto reply =
        connection.ExecuteUnapplied(TImapRfcCommand("UID EXPUNGE").Raw(UidSet(uids).Texts().front()), {});
    if (!reply) return reply.error();
    const std::vector<Uid> expunged = connection.TakeExpunged();
    if (wasInStep && countBefore == connection.MessageCount() + copied.size())
        (void)connection.TakeOutOfStep();
    return RemoveMoved(connection, copied, expunged);
}

// Lets the moved originals disappear here too. A server may have left some of them; the caller deletes those.
Status Copying::RemoveMoved(TImapThread& connection, const std::map<Uid, Transfer*>& sent,
                            const std::vector<Uid>& expunged) {
    std::vector<Uid> gone, uncertain, others;
    for (const auto& [uid, transfer] : sent)
        (std::ranges::count(expunged, uid) != 0 ? gone : uncertain).push_back(uid);
    std::ranges::copy_if(expunged, std::back_inserter(others), [&](Uid uid) { return !sent.contains(uid); });
    if (!uncertain.empty()) {
        Status done = Select(connection);
        const auto left = done ? connection.Search("UID " + UidSet(uncertain).Texts().front()) : done.error();
        if (!left) return left.error();
        std::ranges::set_difference(uncertain, *left, std::back_inserter(gone));
    }
    if (auto filed = FileCopies(); !filed) LogError("IMAP", "filing copies: " + filed.error().text);
    std::vector<MessageNumber> originals, copies;
    for (const Uid uid : gone) {
        const Transfer& transfer = *sent.at(uid);
        if (transfer.stage != Stage::Confirmed) continue;
        originals.push_back(numbers_[static_cast<std::size_t>(&transfer - transfers_.data())]);
        copies.push_back(transfer.copy);
    }
    onMoved_(originals, copies);
    std::ranges::sort(gone);
    const Status removed = source_->RemoveMoved(gone);
    return removed && !others.empty() ? source_->OnChanged({}, others) : removed;
}

Status Copying::FileCopies() {
    std::vector<MessageNumber> numbers;
    std::vector<Uid> uids;
    const auto unfiled =
        Choose(transfers_, [](const Transfer& each) { return each.newUid != 0 && each.copy == 0; });
    for (const Transfer* transfer : unfiled) {
        numbers.push_back(numbers_[static_cast<std::size_t>(transfer - transfers_.data())]);
        uids.push_back(transfer->newUid);
    }
    if (unfiled.empty()) return {};
    const auto copies = target_.GetMirror()->AddCopies(*source_->Folder(), numbers, uids);
    if (!copies) return copies.error();
    for (std::size_t i = 0; i < unfiled.size(); ++i) unfiled[i]->copy = (*copies)[i];
    return {};
}

Status Copying::OnFolderSelected(TImapThread& connection) {
    // A listing may find the copies first.
    account_.Arrived().Settle(KeysOf(transfers_));
    // The copies get the flags that the originals have on the server.
    Status done = SendPendingChanges(connection, account_, source_);
    if (done) done = SettleUnconfirmed(connection, target_, transfers_);
    while (done && !onlyFinds_ && std::ranges::count(transfers_, Stage::Waiting, &Transfer::stage) != 0) {
        done = CheckCancelled();
        if (done) done = Select(connection);
        SetProgressState(State::Copying);
        if (done) done = Copy(connection);
    }
    // The server has the copies in any case; the next listing shows what could not be filed.
    if (auto filed = FileCopies(); !filed) LogError("IMAP", "filing copies: " + filed.error().text);
    return done;
}

void Copying::OnEnded(const Status& outcome) {
    if (outcome) target_.QueueCounterUpdate();
}

TImapStoreTask::TImapStoreTask(Traits traits, ImapAccount& account, Mirror target,
                               std::vector<NewMessage> messages,
                               const std::function<bool(const std::string& question)>& askUser)
    : TImapCmdTask(traits, {target}),
      account_(account),
      target_(account, std::move(target)),
      messages_(std::move(messages)),
      transfers_(messages_.size()) {
    std::optional<bool> mayUploadSecrets;
    for (std::size_t i = 0; i < messages_.size(); ++i) {
        NewMessage& message = messages_[i];
        if (message.received == TimeOf(0)) message.received = account.Context().transfer.clock.NowSeconds();
        const bool isEmpty = !message.raw || message.raw->Size().ValueOr(0) == 0;
        const auto raw =
            isEmpty ? Error(GetLng(NamedText::ImapEmptyMessage)) : WithNetworkLineEnds(message.raw);
        const auto parsed = raw ? ParseRFCMessage(message.raw = *raw) : raw.error();
        const bool isSecret = message.extendedFlags & ExtendedFlag::PlainSecret ||
                              (parsed && !parsed->Headers().Raw(kDecryptedField).empty());
        if (isSecret && !mayUploadSecrets)
            mayUploadSecrets = askUser && askUser(FormatText(target_.GetMirror() == account.Trash()
                                                                 ? NamedText::ImapAskSecretInTrash
                                                                 : NamedText::ImapAskSecret,
                                                             OnOneLine(target_.GetMirror()->DisplayName())));
        if (isSecret && !*mayUploadSecrets)
            Fail(transfers_[i], askUser ? std::string() : GetLng(NamedText::ImapSecretRefused));
        else if (parsed)
            transfers_[i] = {parsed->Headers().MessageId(), message.raw->Size().ValueOr(0), message.received,
                             !parsed->Headers().Raw("Bcc").empty()};
        else
            Fail(transfers_[i], parsed.error().text);
    }
}

bool TImapStoreTask::MayBeRepeated() const {
    return std::ranges::any_of(transfers_, [this](const Transfer& each) {
        return account_.Known().Contains(KnownMessages::KeyOf(each.messageId, each.size, each.received));
    });
}

void TImapStoreTask::FindCopiesFirst(const MailboxState& before) {
    target_.SetStateBefore(before);
    MarkSent(transfers_);
}

void TImapStoreTask::OnlyFindCopies(const MailboxState& before) {
    onlyFinds_ = true;
    target_.IgnoreDeletedCopies();
    FindCopiesFirst(before);
}

Status TImapStoreTask::Append(TImapThread& connection, std::span<const std::size_t> batch) {
    if (auto prepared = target_.Prepare(connection); !prepared) return prepared;
    TImapRfcCommand command("APPEND");
    command.String(target_.GetMirror()->RawName());
    std::vector<Transfer*> group;
    for (const std::size_t i : batch) {
        const NewMessage& message = messages_[i];
        command.Raw("(" + SystemFlagNames(MsgFlagsToImapFlags(message.flags)) + ")")
            .String(UnixUtcTimeToImapDateTime(message.received))
            .Literal(message.raw, 0, transfers_[i].size);
        group.emplace_back(&transfers_[i])->stage = Stage::Sent;
    }
    NoteChangingServer();
    const auto reply = connection.Execute(command);
    if (!reply) return reply.error();
    if (!reply->Ok()) {
        if (IsTemporary(*reply)) {
            for (Transfer* transfer : group) transfer->stage = Stage::Waiting;
            return Refusal(*reply);
        }
        if (batch.size() == 1) Fail(*group.front(), Refusal(*reply).text);
        if (batch.size() == 1) return {};
        // The server takes all or none, so each is tried alone.
        for (Transfer* transfer : group) transfer->stage = Stage::Waiting;
        for (const std::size_t& i : batch)
            if (auto single = Append(connection, {&i, 1}); !single) return single;
        return {};
    }
    for (Transfer* transfer : group) transfer->stage = Stage::Confirmed;
    std::vector<Uid> older;
    if (reply->HasCode("APPENDUID", 2) && target_.IsValidity(reply->code[1]))
        if (const auto uids = UidSet::Parse(reply->code[2]).value_or(UidSet()).Expand(group.size());
            uids && uids->size() == group.size()) {
            if (target_.AreNew(*uids))
                for (std::size_t i = 0; i < group.size(); ++i) {
                    group[i]->newUid = (*uids)[i];
                    group[i]->isNamedAsNew = true;
                }
            else if (!target_.GetMirror()->Folder()->IsOutbox())
                older.assign(uids->begin(), uids->end()); // Some servers keep only one copy of a message.
        }
    const Status learnt = LearnNewUids(connection, target_, group, older);
    if (!learnt) return learnt;
    // An earlier message may be the original that another program moves out of this folder.
    const auto twins = target_.FindTwins(connection, group, TransferTarget::Since::Prepared);
    const Status dropped = twins ? target_.DropTwins(connection, *twins) : twins.error();
    return connection.IsBroken() ? dropped : Status();
}

Status TImapStoreTask::FileUploads(TImapThread& connection) {
    const auto unfiled =
        Choose(transfers_, [](const Transfer& each) { return each.newUid != 0 && each.copy == 0; });
    if (unfiled.empty()) return {};
    std::vector<NewMessage> messages;
    for (const Transfer* transfer : unfiled)
        messages.emplace_back(messages_[static_cast<std::size_t>(transfer - transfers_.data())]).serverId =
            std::to_string(transfer->newUid);
    const Mirror& mirror = target_.GetMirror();
    const auto numbers = mirror->AddOwnMessages(messages);
    if (!numbers) return numbers.error();
    std::map<std::int32_t, std::vector<MessageNumber>> byColour;
    std::vector<Uid> queued;
    for (std::size_t i = 0; i < unfiled.size(); ++i) {
        unfiled[i]->copy = (*numbers)[i];
        if (mirror->Folder()->IsOutbox() && (messages[i].flags & MessageFlag::Parked) == 0)
            queued.push_back(unfiled[i]->newUid);
        if (messages[i].colour != 0) byColour[messages[i].colour].push_back(unfiled[i]->copy);
    }
    // A keyword in APPEND would make a server without keywords refuse the message itself.
    for (const auto& [colour, coloured] : byColour)
        if (auto changed = mirror->Change(coloured, {.colour = colour}); !changed) return changed;
    // Some servers flag what arrives in their folder for drafts. A listing would take that for the wish of
    // another computer to hold the message back. Later, it may be one, so this is not tried again.
    if (!queued.empty() && connection.Select(mirror))
        std::ignore = connection.Store(queued, "-FLAGS (\\Draft)");
    account_.SendChanges(mirror);
    return {};
}

Status TImapStoreTask::Run(TImapThread& connection) {
    SetProgressState(State::Appending);
    // A listing may find the copies first.
    account_.Arrived().Settle(KeysOf(transfers_));
    account_.Known().Add(KeysOf(transfers_));
    Status done = SettleUnconfirmed(connection, target_, transfers_);
    // The connection may have broken after an upload, but before its UID was known.
    if (done)
        done = LearnNewUids(connection, target_, Choose(transfers_, [](const Transfer&) { return true; }));
    const std::uint64_t limit = connection.GetClient().Has("MULTIAPPEND") ? kMultiAppendBytes : 0;
    for (std::size_t next = 0; done && !onlyFinds_ && next < transfers_.size();) {
        std::vector<std::size_t> batch;
        for (std::uint64_t bytes = 0; next < transfers_.size(); ++next) {
            if (transfers_[next].stage != Stage::Waiting) continue;
            if ((bytes += transfers_[next].size) > limit && !batch.empty()) break;
            batch.push_back(next);
        }
        if (batch.empty()) break;
        SetShare(batch.front(), transfers_.size());
        done = CheckCancelled();
        if (done) done = Append(connection, batch);
    }
    if (comparesWithOriginals_ && connection.GetClient().Has("X-GM-EXT-1"))
        CompareSizes(connection, target_.GetMirror(), transfers_);
    if (auto filed = FileUploads(connection); !filed)
        LogError("IMAP", "filing uploads: " + filed.error().text);
    return done;
}

void TImapStoreTask::OnEnded(const Status& outcome) {
    if (outcome) target_.QueueCounterUpdate();
}

}
