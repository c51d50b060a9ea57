#include "backup/FolderMerge.h"

#include <algorithm>

#include "backup/TextNames.h"
#include "core/Texts.h"
#include "message/rfc822/LocalFiles.h"
#include "store/accounts/ReceivedList.h"
#include "store/actions/FolderTurn.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/AddressLists.h"
#include "store/msgbase/FilingTimes.h"
#include "store/outbox/Outgoing.h"

namespace mailer::backup {
namespace {

constexpr std::size_t kBatchCount = 200, kBatchSize = 16 << 20; // of messages that are stored together

// Returns the messages that are neither in `live` nor among the `known` state lines.
Result<std::vector<MessageNumber>> FindNew(TUnixMsgBase& live, TUnixMsgBase& restored,
                                           std::vector<std::string> known, bool onlyComplete,
                                           const IsElsewhere& isElsewhere) {
    const auto present = StatesOf(live);
    if (!present) return present.error();
    known.insert(known.end(), present->begin(), present->end());
    return FindMissing(restored, known, onlyComplete, isElsewhere);
}

// Messages that are stored again from their texts.
struct Batch {
    void Add(const TMailMessage& message, NewMessage copy) {
        copies.push_back(std::move(copy));
        recipients.push_back({std::string(message.Get(MessageField::RecipientAddresses)),
                              std::string(message.Get(MessageField::RawRecipientNames))});
    }
    // The index of a sent message also names the members of address lists, which the text does not, and that
    // of a redirected one only those to whom it was redirected. In an Outbox, only the text decides who gets
    // the message.
    Status Store(TUnixMsgBase& target, bool isOutbox) {
        auto stored = target.AddMessages(std::exchange(copies, {}));
        if (!stored) return stored.error();
        const auto known = std::exchange(recipients, {});
        std::vector<std::pair<MessageNumber, MessageValues>> changes;
        for (std::size_t i = 0; i < stored->size(); ++i) {
            const auto copy = target.GetMessage((*stored)[i]);
            if (!copy) return copy.error();
            const std::string& addresses = known[i].addresses;
            const std::string_view named = (*copy)->Get(MessageField::RecipientAddresses);
            if (named == addresses) continue;
            const std::string future = GetFutureRecipients(target, **copy);
            if (isOutbox ? future == addresses
                         : IncludesRecipients(addresses, named) || IncludesRecipients(addresses, future))
                changes.emplace_back((*stored)[i], MessageValues{.recipients = known[i]});
        }
        const auto changed = target.ChangeEach(changes);
        numbers = std::move(*stored);
        return changed ? Status() : changed.error();
    }

    std::vector<NewMessage> copies;
    std::vector<MessageValues::Recipients> recipients;
    std::vector<MessageNumber> numbers; // of the copies that were stored last
};

using FilingTimes = std::map<MessageNumber, std::uint32_t>;

// Returns since when each message has been in the partner's folder.
Result<FilingTimes> ReadFilingTimes(TUnixMsgBase& base) {
    FilingTimes times;
    const Status walked = base.ForEach({}, [&](const MessageRow& row) {
        times.emplace_hint(times.end(), row.Record().number, row.Record().changed);
        return true;
    });
    if (!walked) return walked.error();
    return times;
}

// Stores the messages as an import does, so that none can name local files. Damaged ones are reported last.
//
// They keep the time at which they came into the folder. Otherwise, mail that one computer has purged would
// come back from the other as if it were new, and neither would ever be rid of it.
Status ImportMessages(TUnixMsgBase& source, StoredFiles& files, FolderHandle& folder,
                      const std::vector<MessageNumber>& numbers, const FilingTimes& times) {
    Status whole;
    Batch batch;
    std::vector<std::pair<MessageNumber, std::uint32_t>> filed;
    FolderBase target = folder.OpenBase();
    for (std::size_t size = 0; const MessageNumber& number : numbers) {
        const auto message = source.GetMessage(number);
        const auto body = message ? source.FindBody(number) : message.error();
        if (auto text = body ? body->Bytes() : body.error()) {
            size += text->size();
            NewMessage values = ValuesForImport(**message);
            values.serverId = (*message)->Get(MessageField::ServerId);
            values.raw = std::make_shared<MemoryFile>(std::move(*text));
            batch.Add(**message, std::move(values));
            const auto time = times.find(number);
            filed.emplace_back(0, time != times.end() ? time->second : 0);
        } else {
            whole = text.error();
        }
        if (batch.copies.size() < kBatchCount && size < kBatchSize && &number != &numbers.back()) continue;
        if (auto stored = batch.Store(target.base, folder.IsOutbox()); !stored) return stored;
        for (std::size_t i = 0; i < filed.size(); ++i) filed[i].first = batch.numbers[i];
        if (auto noted = SetFilingTimes(files, folder.BaseFile(), &folder, std::exchange(filed, {})); !noted)
            return noted;
        size = 0;
    }
    return whole;
}

// Returns whether a file here would be read for recipients if the text was sent as a message of this program.
bool TakesRecipientsFromFile(std::string_view text) {
    const std::size_t start = std::min(text.find_first_not_of("\r\n"), text.size());
    const std::string_view header =
        text.substr(0, std::min(text.find("\n\n", start), text.find("\n\r\n", start)));
    const TRFCMessage message = ParseRFCMessage(std::string(header) + "\r\n\r\n");
    const HeaderFields fields = message.Root().Headers();
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        const std::string_view kind = name.substr(StartsWithNoCase(name, "Resent-") ? 7 : 0);
        if (!EqualNoCase(kind, "To") && !EqualNoCase(kind, "Cc") && !EqualNoCase(kind, "Bcc")) continue;
        for (const TRFCAddressItem& item : TRFCAddressList(UnfoldHeader(fields.RawValue(i))))
            if (IsLocalRecipient(item) && EqualNoCase(item.localPart, "FILE")) return true;
    }
    return false;
}

// Removes the server ids that are not valid here. They would keep the user's own messages from being fetched.
Status ClearForeignIds(TUnixMsgBase& base, SharedIds shared) {
    std::vector<MessageNumber> numbers;
    const Status walked = base.ForEach(RowSelection::All(), [&](const MessageRow& row) {
        const std::string_view id = row.Text(MessageField::ServerId);
        if (!id.empty() && !IsShared(shared, id)) numbers.push_back(row.Record().number);
        return true;
    });
    if (!walked) return walked;
    const auto changed = base.Change(numbers, {.serverId = ""});
    return changed ? Status() : changed.error();
}

std::size_t HashOfKey(std::string_view identityKey) {
    return std::hash<std::string>()(WithoutRecipients(identityKey));
}

// Two accounts may have received the same message. Otherwise it has been filed in the other folder.
bool SharesMail(const FolderHandle& one, const FolderHandle& other) {
    return &one.Account() == &other.Account() || one.Account().IsRoot() || other.Account().IsRoot();
}

// Removes the partner's messages from `added` that the user has deleted here, and not undeleted there.
Status LeaveOutDeleted(TUser& account, const std::string& received, TUnixMsgBase& restored,
                       std::vector<MessageNumber>& added) {
    if (account.GetProtocol() == MailProtocol::Imap) return {};
    const auto text = account.Retrieved().Text();
    if (!text) return text.error();
    std::set<std::string, std::less<>> deleted;
    // A line without a day may be that of a message that was only refused. Short ids are used again.
    for (ReceivedEntry& entry : ParseReceivedLines(*text))
        if (entry.copies == 0 && entry.day != 0 && IsLongId(entry.uidl))
            deleted.insert(std::move(entry.uidl));
    for (const ReceivedEntry& entry : ParseReceivedLines(received, true))
        if (entry.isUndeleted) deleted.erase(entry.uidl);
    if (deleted.empty()) return {};
    std::set<MessageNumber> leftOut;
    const Status walked = restored.ForEach({}, [&](const MessageRow& row) {
        if (deleted.contains(row.Text(MessageField::ServerId))) leftOut.insert(row.Record().number);
        return true;
    });
    std::erase_if(added, [&](MessageNumber number) { return leftOut.contains(number); });
    return walked;
}

}

Status FolderMerge::NoteMailBefore(Origin origin, const ReadStates& readStates) {
    mailBefore_ = {};
    // To a stranger's archive, what the user's own have brought counts like anything that was here before.
    if (std::exchange(origin_, origin) != origin) marksBefore_.clear();
    std::vector<Ref<FolderHandle>> folders;
    const Status found = job_.OnMainThread([&] {
        std::vector<Ref<TUser>> users = store_.Accounts().All();
        users.emplace_back(&store_.Root());
        // On a server, only sent mail counts: the partner may still have drafts of it.
        const auto counts = [this](const TMailFolder& folder) {
            return !folder.IsImap() || (IsSync() && folder.GetSpecialUse() == SpecialUse::Sent);
        };
        for (const Ref<TUser>& user : users)
            for (const TMailFolder* folder :
                 user->IsAvailable() ? store_.Folders(*user).All() : std::vector<TMailFolder*>())
                if (folder->HasMessageBase() && !folder->IsVirtual() && counts(*folder))
                    folders.push_back(folder->Handle());
        return Status();
    });
    for (const Ref<FolderHandle>& folder : folders) {
        if (auto going = job_.CheckStop(); !going) return going;
        // Deleted mail comes back from an archive, but not from a partner.
        if (folder->IsOutbox() || (IsInTrash(folder->FolderNumber()) && !IsSync())) continue;
        FolderBase base = folder->OpenBase();
        // A damaged folder is reported when it is restored.
        if (base->Count().ValueOr(0) == 0) continue;
        const auto marks = marksBefore_.find(folder->FolderNumber());
        std::unordered_set<std::size_t> archived; // hashes of the keys that the archive has in this folder
        for (const std::string& line : readStates(folder->FolderNumber()))
            archived.insert(HashOfKey(KeyOfState(line)));
        const auto visit = [&](MessageNumber number, std::uint64_t identity, const std::string& key) {
            const bool isBrought =
                marks != marksBefore_.end() && marks->second.areKnown && number > marks->second.last;
            const std::size_t hash = HashOfKey(key);
            mailBefore_.places.emplace(identity,
                                       MailBefore::Place{folder, number, isBrought, archived.contains(hash)});
            mailBefore_.keys.insert(hash);
        };
        (void)ForEachIdentity(base.base, visit);
    }
    return found;
}

Status FolderMerge::MergeInto(FolderHandle& target, const UnpackedFolder& folder,
                              std::optional<std::vector<std::string>> onServer) {
    TUnixMsgBase* const restored = folder.base;
    if (restored && !IsSync())
        if (auto dropped = DropLinkedFiles(*restored, target.IsOutbox()); !dropped) return dropped;
    const auto filingTimes = restored && IsSync() ? ReadFilingTimes(*restored) : FilingTimes();
    if (!filingTimes) return filingTimes.error();
    // An Outbox has other texts in this field.
    if (restored && folder.sharedIds != SharedIds::All && !target.IsOutbox() &&
        target.Account().GetProtocol() == MailProtocol::Pop3)
        if (auto cleared = ClearForeignIds(*restored, folder.sharedIds); !cleared) return cleared;
    const FolderTurn turn({target.FolderNumber()});
    if (!turn.Wait(job_.StopToken(), [] { return false; })) return job_.CheckStop();
    FolderBase live = target.OpenBase();
    const bool onlyAdds = onServer || IsSync();
    std::vector<MailBefore::Place> moved; // What an earlier archive has put where it was then.
    IsElsewhere isElsewhere;
    if (!mailBefore_.places.empty() && (IsSync() || !target.IsOutbox()))
        isElsewhere = [&](std::uint64_t identity) {
            const auto [first, last] = mailBefore_.places.equal_range(identity);
            // A message that the archive has in both folders was copied, not moved. But what the partner has
            // in its Outbox has been sent here if it is in another folder, usually Sent.
            const auto other = std::find_if(first, last, [&](const auto& each) {
                const auto& [holder, number, isBrought, isArchived] = each.second;
                return holder.get() != &target &&
                       (target.IsOutbox() || !(isArchived || holder->IsServerFolder())) &&
                       SharesMail(*holder, target);
            });
            if (other == last || !other->second.isBrought || IsSync()) return other != last;
            moved.push_back(other->second);
            return false;
        };
    auto added = restored && (onlyAdds || target.IsOutbox())
                     ? FindNew(live.base, *restored, std::move(onServer).value_or(std::vector<std::string>()),
                               onlyAdds, isElsewhere)
                     : std::vector<MessageNumber>();
    if (!added) return added.error();
    if (IsSync() && !target.IsOutbox() && !added->empty() && folder.received)
        if (auto done = LeaveOutDeleted(target.Account(), *folder.received, *restored, *added); !done)
            return done;
    RestoreOptions options{.changesPresent = origin_ == Origin::Own,
                           .isElsewhere = isElsewhere,
                           .before = &marksBefore_[target.FolderNumber()]};
    if (target.IsOutbox()) {
        options.keptFlags = MessageFlag::Parked | MessageFlag::Delayed;
        if (!added->empty())
            if (auto parked = ParkWaiting(*restored, *added); !parked) return parked;
    }
    if (IsSync()) return ImportMessages(*restored, store_.Context().files, target, *added, *filingTimes);
    const auto merged = onlyAdds ? CopyAll(*restored, live.base, *added)
                                 : RestoreBackup(live.base, restored, folder.states, options);
    for (const MailBefore::Place& place : merged ? moved : std::vector<MailBefore::Place>())
        if (auto left = place.folder->OpenBase()->DeleteMessages({&place.number, 1}, true); !left)
            return left.error();
    return merged ? Status() : merged.error();
}

Result<std::vector<std::string>> FolderMerge::MergeIntoMirror(FolderHandle* mirror,
                                                              const UnpackedFolder& folder) {
    if (folder.base && !IsSync())
        if (auto dropped = DropLinkedFiles(*folder.base, false); !dropped) return dropped.error();
    if (!mirror) return std::vector<std::string>();
    FolderBase live = mirror->OpenBase();
    std::vector<std::string> known = StatesOf(live.base).ValueOr({});
    if (IsSync()) return known;
    const auto restored = RestoreBackup(live.base, folder.base, folder.states,
                                        {.keptFlags = ~0u,
                                         .addsMessages = false,
                                         .changesPresent = origin_ == Origin::Own,
                                         .before = &marksBefore_[mirror->FolderNumber()]});
    if (!restored) return restored.error();
    return known;
}

Result<bool> FolderMerge::LacksMail(FolderHandle& folder, const std::vector<std::string>& states) const {
    FolderBase live = folder.OpenBase();
    const auto absent = FindAbsent(live.base, states);
    if (!absent) return absent.error();
    return std::ranges::any_of(
        *absent, [&](const std::string& key) { return !mailBefore_.keys.contains(HashOfKey(key)); });
}

Status FolderMerge::ParkWaiting(TUnixMsgBase& restored, const std::vector<MessageNumber>& added) {
    // What was waiting in the archive's Outbox may have been sent since, or be sent by the partner. It is
    // parked before it is copied, because the program may be killed in between.
    std::vector<MessageNumber> waiting;
    bool isAnyQueued = false;
    for (const MessageNumber number : added) {
        const auto record = restored.GetRecord(number);
        if (!record) return record.error();
        const bool isDraft = GetOutgoingState(*record) == OutgoingState::Draft;
        isAnyQueued |= !isDraft;
        // The partner may have sent the draft meanwhile, or be sending it.
        if (!isDraft || IsSync()) waiting.push_back(number);
    }
    const auto parked = waiting.empty()
                            ? 0
                            : restored.Change(waiting, {.setFlags = MessageFlag::Parked,
                                                        .clearFlags = MessageFlag::Delayed,
                                                        .setExtendedFlags = ExtendedFlag::MayHaveArrived});
    if (!parked) return parked.error();
    if (isAnyQueued) job_.AddNote(GetLng(NamedText::RestoredOutboxParked));
    return {};
}

Status FolderMerge::DropLinkedFiles(TUnixMsgBase& restored, bool isOutbox) {
    // The index may hide what the text names.
    const auto mayNameFiles = [](std::string_view text) {
        for (std::size_t at = 1; (at = text.find('-', at)) != text.npos; ++at)
            if (ToLowerAscii(text[at - 1]) == 'x' && (StartsWithNoCase(text.substr(at), "-JOX-") ||
                                                      StartsWithNoCase(text.substr(at), "-Content-File")))
                return true;
        return false;
    };
    const bool isOwn = origin_ == Origin::Own;
    std::vector<MessageNumber> changed;
    bool isAnyLinked = false;
    const Status walked = restored.ForEach(RowSelection::All(), [&](const MessageRow& row) {
        const bool isOurs = !row.Text(MessageField::IsOurs).empty();
        // In an Outbox, the text may become that of a draft whose own text is missing or damaged.
        if (!isOutbox && !isOurs) return bool(job_.CheckStop());
        const auto body = row.FindBody(false);
        const auto text = body && body->size > 0 ? body->Bytes() : Result<std::string>("");
        const bool isLinked = text && ((mayNameFiles(*text) && NamesLocalFiles(ParseRFCMessage(*text))) ||
                                       TakesRecipientsFromFile(*text));
        // Such a draft must not get its text from another archive either.
        const bool isPart = isOutbox && !(row.Record().Complete() && row.FindBody(true));
        if (isLinked || (isOurs && (isPart || !isOwn))) changed.push_back(row.Record().number);
        isAnyLinked |= isLinked;
        return bool(job_.CheckStop());
    });
    if (!walked || changed.empty()) return walked;
    // As messages from outside they may only name received files, and in the Outbox none.
    Batch batch;
    std::uint64_t size = 0;
    for (const MessageNumber& number : changed) {
        const auto message = restored.GetMessage(number);
        if (!message) return message.error();
        if ((*message)->record.Live() && !(*message)->record.Is(MessageFlag::NoBody)) {
            const auto body = restored.FindBody(number, TUnixMsgBase::Need::Unverified);
            auto text = body ? body->Bytes() : body.error();
            if (!text && text.error().kind != ErrorKind::Damaged) return text.error();
            if (text && !text->empty()) {
                size += text->size();
                NewMessage copy = ValuesForImport(**message);
                copy.serverId = (*message)->Get(MessageField::ServerId);
                copy.raw = std::make_shared<MemoryFile>(std::move(*text));
                copy.withoutLocalFiles = isOutbox;
                // The user is told that it is a draft now.
                if (isOutbox) copy.flags |= (*message)->record.flags & MessageFlag::Delayed;
                batch.Add(**message, std::move(copy));
            }
        }
        if (batch.copies.size() < kBatchCount && size < kBatchSize && &number != &changed.back()) continue;
        if (auto stored = batch.Store(restored, isOutbox); !stored) return stored;
        size = 0;
    }
    if (const auto deleted = restored.DeleteMessages(changed, true); !deleted) return deleted.error();
    if (isOutbox && isAnyLinked) job_.AddNote(GetLng(NamedText::RestoredLinkedFiles));
    const auto compressed = restored.Compress();
    return compressed ? Status() : compressed.error();
}

}
