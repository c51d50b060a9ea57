#include "store/msgbase/Selecting.h"

#include <algorithm>
#include <functional>
#include <unordered_map>
#include <utility>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/rfc822/HeaderDate.h"
#include "message/rfc822/HeaderFields.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/FilingTimes.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/PresentMessages.h"

namespace mailer {

namespace {

// Size and checksum of what follows the header, which changes on the way.
Result<std::string> TextMark(const Result<StoredBody>& body) {
    if (!body) return body.error();
    const auto start = body->file->ReadExactly(
        body->offset, static_cast<std::size_t>(std::min<std::uint64_t>(body->size, HeaderBlock::kMaxSize)));
    if (!start) return start.error();
    HeaderBlock header;
    header.Read(*start);
    // Mailbox files add or drop line ends after the text.
    constexpr std::uint64_t kLongestTail = 64;
    std::uint64_t size = body->size - header.Size();
    const std::uint64_t tailSize = std::min(size, kLongestTail);
    const auto tail =
        body->file->ReadExactly(body->offset + body->size - tailSize, static_cast<std::size_t>(tailSize));
    if (!tail) return tail.error();
    size -= tailSize - (tail->find_last_not_of("\r\n") + 1);
    const auto crc = BodyCrc(*body->file, body->offset + header.Size(), size);
    if (!crc) return crc.error();
    return std::to_string(size) + ":" + std::to_string(*crc);
}

// What the headers of equal messages have in common.
struct HeaderMark {
    bool hasId;
    std::string key, subject;
};

// `text` returns a field of the index.
template <class Text>
HeaderMark MarkOf(std::uint32_t date, const DuplicateRules& rules, const Text& text) {
    const std::string_view id = rules.ignoreMessageId || rules.ignoreRecipients
                                    ? std::string_view()
                                    : Trim(text(MessageField::MessageId));
    std::string key(id);
    key += '\1' + std::string(text(MessageField::SenderAddress)) + '\1' + std::to_string(date);
    if (!rules.ignoreRecipients) key += '\1' + std::string(text(MessageField::RecipientAddresses));
    return {!id.empty(), UpperCase(key), '\1' + UpperCase(text(MessageField::RawSubject))};
}

HeaderMark MarkOf(const MessageRow& row, const DuplicateRules& rules) {
    return MarkOf(row.Record().date, rules, [&](MessageField field) { return row.Text(field); });
}

// Where a text is not here, only its size can tell that a message has more than one with the same header,
// such as attachments that were removed from the other. Fields may have been added to a header on the way.
bool HasMore(std::uint64_t size, std::uint64_t otherSize) {
    constexpr std::uint64_t kAddedFields = 512;
    return size > otherSize + kAddedFields;
}

// Older versions did not always store when a message was received.
std::uint32_t ReceivedOf(const MessageRecord& message) {
    return message.received != 0 ? message.received : message.date;
}

// A message without any time counts as old as the one before it.
void SortByAge(std::vector<MessageRecord>& messages) {
    std::uint32_t previous = 0;
    for (MessageRecord& message : messages) {
        if (const std::uint32_t received = ReceivedOf(message); received != 0) previous = received;
        message.received = previous;
    }
    std::ranges::stable_sort(messages, {}, &MessageRecord::received);
}

}

Status SetFilingTimes(StoredFiles& files, const std::filesystem::path& dataFile,
                      const MessageBaseOwner* owner,
                      std::span<const std::pair<MessageNumber, std::uint32_t>> times) {
    if (times.empty()) return {};
    const std::shared_ptr<SharedBase> base = SharedBase::For(files, dataFile);
    auto writing = base->BeginWriting(owner);
    if (!writing) return writing.error();
    IndexFile& index = *writing->Files()->index;
    std::vector<IndexUpdate> updates;
    for (const auto& [number, time] : times) {
        const auto at = index.Find(number);
        if (!at) return at.error();
        if (*at < 0) continue;
        auto record = index.At(*at);
        if (!record) return record.error();
        record->changed = time;
        updates.push_back({*at, *record});
    }
    std::ranges::sort(updates, {}, &IndexUpdate::position);
    Status done = index.Update(updates);
    if (done) done = index.Sync();
    if (!done) writing->MarkSuspect();
    return done;
}

// Old mail that was moved, imported or restored is not purged at once. Its days count from the time when it
// came into the folder. If there are too many messages, only those go that are among the oldest both by age
// and by arrival. A message that was already too old when the user read or marked it stays as long again.
Result<std::vector<MessageNumber>> SelectForPurge(TUnixMsgBase& base, const PurgeLimits& limits,
                                                  std::chrono::sys_seconds now) {
    std::vector<MessageRecord> messages;
    const auto walked = base.ForEach({}, [&](const MessageRow& row) {
        messages.push_back(row.Record());
        return true;
    });
    if (!walked) return walked.error();

    // The messages must be in the order in which they came here. The time of the last change does not show
    // that, because reading a message is a change, too.
    if (limits.isOnServer) std::ranges::stable_sort(messages, {}, &MessageRecord::imapUid);
    // In the Trash, everything counts from the deletion.
    const bool isTrash = limits.order == PurgeOrder::ByArrival;

    std::vector<MessageNumber> chosen;
    const auto choose = [&](const MessageRecord& message) {
        if (message.Is(MessageFlag::Parked) || (message.Unread() && !limits.unreadToo)) return false;
        chosen.push_back(message.number);
        return true;
    };
    // A limit of 0 is no limit. Age comes first: what it takes out no longer counts among those that are too
    // many.
    if (limits.keepDays > 0) {
        const std::chrono::days kept(*limits.keepDays);
        std::erase_if(messages, [&](const MessageRecord& m) {
            const std::uint32_t received = ReceivedOf(m);
            if (received == 0) return false;
            auto start = TimeOf(received);
            const auto arrived = std::max(TimeOf(m.changed), limits.folderMoved);
            if (isTrash || start + kept < arrived) start = std::max(start, arrived);
            return start + kept < now && choose(m);
        });
    }
    // Where one of the oldest is spared, no newer message goes in its place.
    if (limits.keepMessages > 0 && std::ssize(messages) > *limits.keepMessages) {
        const std::size_t tooMany = messages.size() - static_cast<std::size_t>(*limits.keepMessages);
        if (!isTrash) {
            std::vector<MessageNumber> arrivedLater;
            for (std::size_t i = tooMany; i < messages.size(); ++i)
                arrivedLater.push_back(messages[i].number);
            std::ranges::sort(arrivedLater);
            SortByAge(messages);
            messages.resize(tooMany);
            std::erase_if(messages, [&](const MessageRecord& m) {
                return std::ranges::binary_search(arrivedLater, m.number);
            });
        }
        messages.resize(std::min(messages.size(), tooMany));
        std::ranges::for_each(messages, choose);
    }
    std::ranges::sort(chosen);
    return chosen;
}

DuplicateRules DuplicateRules::FromCommandLine(std::span<const std::string> arguments) {
    const auto has = [&](std::string_view name) {
        return std::ranges::any_of(arguments,
                                   [&](const std::string& a) { return StartsWithNoCase(a, name); });
    };
    return {.ignoreMessageId = has("/DEDUPIGNOREMSGID"), .ignoreRecipients = has("/DEDUPIGNORETOMSGID")};
}

Result<std::vector<MessageNumber>> SelectDuplicates(TUnixMsgBase& base, const DuplicateRules& rules,
                                                    TTaskUpdater* updater) {
    struct Candidate {
        MessageNumber number;
        std::uint32_t flags;
        bool hasId;
        std::string key, subject, serverId;
        bool hasNotes; // The user has written a memo, or set tags, a colour or the flag.
        std::string memo;
        std::uint32_t size;
        bool readable = true, hasText = false;
    };
    std::vector<Candidate> candidates;
    std::unordered_map<std::string, int> counts;
    const auto walked = base.ForEach({}, [&](const MessageRow& row) {
        auto [hasId, key, subject] = MarkOf(row, rules);
        if (!hasId) key += subject;
        ++counts[key];
        const MessageRecord& record = row.Record();
        candidates.push_back({record.number, record.flags, hasId, std::move(key), std::move(subject),
                              std::string(rules.onServer ? row.Text(MessageField::ServerId) : ""),
                              record.Is(MessageFlag::Memo | MessageFlag::Flagged) || record.colour != 0 ||
                                  !row.Text(MessageField::Tags).empty(),
                              std::string(row.Text(MessageField::Memo)), record.size});
        return !updater || !updater->CheckStop();
    });
    if (!walked) return walked.error();
    std::erase_if(candidates, [&](const Candidate& candidate) { return counts[candidate.key] < 2; });

    // Equal headers don't make equal messages: some programs use a Message-ID again. A text that is not here
    // is taken for that of another message with the same Message-ID and subject.
    if (updater) updater->Notify(Progress::Maximum, static_cast<std::int64_t>(candidates.size()));
    std::unordered_map<std::string, std::string> keysBySubject;
    std::vector<Candidate*> withoutText;
    for (Candidate& candidate : candidates) {
        if (updater && updater->CheckStop()) return std::vector<MessageNumber>();
        if (updater) updater->Notify(Progress::Advance, 1);
        std::string withSubject = candidate.key + candidate.subject;
        if (const auto mark = TextMark(base.FindBody(candidate.number))) {
            candidate.hasText = true;
            candidate.key = withSubject + '\2' + *mark;
            keysBySubject.emplace(std::move(withSubject), candidate.key);
        } else if (candidate.hasId) {
            candidate.key = std::move(withSubject);
            withoutText.push_back(&candidate);
        } else {
            candidate.key.clear(); // It is like no other.
        }
    }
    for (Candidate* candidate : withoutText) {
        // A damaged or partly stored copy must never be the reason to delete a good one.
        candidate->readable = rules.onServer;
        if (const auto same = keysBySubject.find(candidate->key); same != keysBySubject.end())
            candidate->key = same->second;
    }

    std::unordered_map<std::string, const Candidate*> kept;
    std::vector<MessageNumber> duplicates;
    for (const Candidate& candidate : candidates) {
        if (candidate.key.empty()) continue;
        const auto [place, isFirst] = kept.emplace(candidate.key, &candidate);
        if (isFirst || candidate.flags & MessageFlag::Parked) continue;
        const Candidate& listed = *place->second;
        const bool takesPlace = listed.readable != candidate.readable ? candidate.readable
                                : listed.hasNotes != candidate.hasNotes
                                    ? candidate.hasNotes && !(listed.flags & MessageFlag::Parked)
                                    : !(listed.flags & (MessageFlag::Parked | MessageFlag::Read)) &&
                                          candidate.flags & MessageFlag::Read;
        const Candidate* duplicate = takesPlace ? std::exchange(place->second, &candidate) : &candidate;
        const bool losesMemo = !duplicate->memo.empty() && duplicate->memo != place->second->memo;
        if (losesMemo || duplicate->flags & MessageFlag::Parked) continue;
        if (rules.onServer && !(duplicate->hasText && place->second->hasText) &&
            HasMore(duplicate->size, place->second->size))
            continue;
        if (!rules.onServer ||
            (!duplicate->serverId.empty() && duplicate->serverId != place->second->serverId))
            duplicates.push_back(duplicate->number);
    }
    return duplicates;
}

Result<PresentMessages> PresentMessages::Of(TUnixMsgBase& base, const DuplicateRules& rules) {
    PresentMessages present;
    present.rules_ = rules;
    const auto walked = base.ForEach({}, [&](const MessageRow& row) {
        const HeaderMark mark = MarkOf(row, rules);
        present.messages_.emplace(std::hash<std::string>()(mark.key + mark.subject),
                                  Message{row.Record().number, row.Record().size});
        return true;
    });
    if (!walked) return walked.error();
    return present;
}

Result<bool> PresentMessages::Has(TUnixMsgBase& base, const std::shared_ptr<const ByteFile>& message,
                                  std::chrono::sys_seconds received) const {
    if (messages_.empty()) return false;
    const auto size = message->Size();
    if (!size) return size.error();
    const auto filed = FileMessage(message, 0, *size);
    if (!filed) return filed.error();
    const std::uint32_t date = filed->record.date != 0 ? filed->record.date : ToStoredSeconds(received);
    const HeaderMark mark =
        MarkOf(date, rules_, [&](MessageField field) { return FieldIn(filed->fields, field); });
    const auto [first, last] = messages_.equal_range(std::hash<std::string>()(mark.key + mark.subject));
    if (first == last) return false;
    const auto text = TextMark(StoredBody{message, 0, *size});
    if (!text) return text.error();
    return std::any_of(first, last, [&](const auto& entry) {
        const auto there = TextMark(base.FindBody(entry.second.number));
        return there ? *there == *text : rules_.onServer && mark.hasId && !HasMore(*size, entry.second.size);
    });
}

}
