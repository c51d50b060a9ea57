#include "store/msgbase/Selecting.h"

#include <algorithm>
#include <unordered_map>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/rfc822/HeaderFields.h"
#include "store/msgbase/DataRecord.h"

namespace mailer {

namespace {

// Size and checksum of what follows the header, which changes on the way.
Result<std::string> TextMark(TUnixMsgBase& base, MessageNumber number) {
    const auto body = base.FindBody(number);
    if (!body) return body.error();
    const auto start = body->file->ReadExactly(
        body->offset, static_cast<std::size_t>(std::min<std::uint64_t>(body->size, HeaderBlock::kMaxSize)));
    if (!start) return start.error();
    HeaderBlock header;
    header.Read(*start);
    const std::uint64_t size = body->size - header.Size();
    const auto crc = BodyCrc(*body->file, body->offset + header.Size(), size);
    if (!crc) return crc.error();
    return std::to_string(size) + ":" + std::to_string(*crc);
}

}

Result<std::vector<MessageNumber>> SelectForPurge(TUnixMsgBase& base, const PurgeLimits& limits,
                                                  std::chrono::sys_seconds now) {
    const auto counters = base.GetCounters();
    if (!counters) return counters.error();
    int tooMany = limits.keepMessages ? std::max(0, counters->live - *limits.keepMessages) : 0;
    const auto oldest = now - std::chrono::days(limits.keepDays.value_or(0));
    std::vector<MessageNumber> chosen;
    if (tooMany == 0 && !limits.keepDays) return chosen;

    RowSelection selection;
    selection.require = limits.unreadToo ? 0 : MessageFlag::Read;
    selection.exclude = MessageFlag::Deleted | MessageFlag::Parked;
    const auto walked = base.ForEach(selection, [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        if (tooMany > 0 || (limits.keepDays && TimeOf(record.received) < oldest))
            chosen.push_back(record.number);
        if (tooMany > 0) --tooMany;
        return tooMany > 0 || limits.keepDays.has_value();
    });
    if (!walked) return walked.error();
    return chosen;
}

Result<std::vector<MessageNumber>> SelectDuplicates(TUnixMsgBase& base, const DuplicateRules& rules) {
    struct Candidate {
        MessageNumber number;
        std::uint32_t flags;
        bool hasId;
        std::string key;
    };
    std::vector<Candidate> candidates;
    std::unordered_map<std::string, int> counts;
    const auto walked = base.ForEach({}, [&](const MessageRow& row) {
        const std::string_view id = rules.ignoreMessageId || rules.ignoreRecipients
                                        ? std::string_view()
                                        : Trim(row.Text(MessageField::MessageId));
        std::string key(id);
        key += '\1' + std::string(row.Text(MessageField::SenderAddress)) + '\1' +
               std::to_string(row.Record().date);
        if (!rules.ignoreRecipients) key += '\1' + std::string(row.Text(MessageField::RecipientAddresses));
        if (id.empty()) key += '\1' + std::string(row.Text(MessageField::RawSubject));
        key = UpperCase(key);
        ++counts[key];
        candidates.push_back({row.Record().number, row.Record().flags, !id.empty(), std::move(key)});
        return true;
    });
    if (!walked) return walked.error();

    std::unordered_map<std::string, const Candidate*> kept;
    std::vector<MessageNumber> duplicates;
    for (Candidate& candidate : candidates) {
        if (counts[candidate.key] < 2) continue;
        if (!candidate.hasId) {
            const auto mark = TextMark(base, candidate.number);
            if (!mark) continue; // a text that is not here is like no other
            candidate.key += '\1' + *mark;
        }
        const auto [place, isFirst] = kept.emplace(candidate.key, &candidate);
        if (isFirst || candidate.flags & MessageFlag::Parked) continue;
        const bool takesPlace = !(place->second->flags & (MessageFlag::Parked | MessageFlag::Read)) &&
                                candidate.flags & MessageFlag::Read;
        duplicates.push_back(takesPlace ? place->second->number : candidate.number);
        if (takesPlace) place->second = &candidate;
    }
    return duplicates;
}

}
