#include "net/pop3/MessageList.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <unordered_map>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "crypto/Hash.h"

namespace mailer::net {

namespace {

constexpr std::size_t kDayWidth = 15; // with its blank

template <class Number>
bool ReadNumber(std::string_view text, Number& number) {
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

// Calls `use` with the record and the rest of each line that begins with a message's number.
template <class Use>
void ForEachNumbered(std::string_view text, std::vector<TPopMsgRecord>& records, Use use) {
    while (!text.empty()) {
        std::string_view line = CutToken(text, '\n');
        line = Trim(line);
        std::size_t number = 0;
        if (!ReadNumber(line, number) || number < 1 || number > records.size()) continue;
        CutToken(line, ' ');
        if (line = Trim(line); !line.empty()) use(records[number - 1], line);
    }
}

std::string_view HeaderOf(std::string_view text) { return text.substr(0, text.find("\r\n\r\n")); }

}

std::vector<RetrievalHistory::Entry> RetrievalHistory::ParseLines(std::string_view text) {
    std::vector<Entry> entries;
    for (const std::string_view line : SplitLines(text)) {
        if (line.size() <= kDayWidth) continue;
        Entry& entry = entries.emplace_back();
        ReadNumber(Trim(line.substr(0, kDayWidth)), entry.day);
        entry.uidl = line.substr(kDayWidth);
    }
    return entries;
}

std::string RetrievalHistory::LineOf(const Entry& entry) {
    char day[32];
    std::snprintf(day, sizeof day, "%14lld ", static_cast<long long>(entry.day));
    return day + entry.uidl;
}

std::string RetrievalHistory::TextOf(const std::vector<Entry>& entries) {
    std::string text;
    for (const Entry& entry : entries) text += LineOf(entry) + "\n";
    return text;
}

void TPopMsgList::ParseList(std::string_view text) {
    ForEachNumbered(text, records,
                    [](TPopMsgRecord& record, std::string_view size) { ReadNumber(size, record.size); });
}

void TPopMsgList::ParseUidl(std::string_view text) {
    ForEachNumbered(text, records, [](TPopMsgRecord& record, std::string_view uidl) { record.uidl = uidl; });
}

bool TPopMsgList::ApplyHistory(RetrievalHistory& history, const RetrievalRules& rules) {
    // A server may give several messages one id: they share the decision.
    std::unordered_multimap<std::string_view, TPopMsgRecord*> byId;
    byId.reserve(records.size());
    for (TPopMsgRecord& record : records) {
        record.Set(TPopMsgRecord::Present);
        record.Set(TPopMsgRecord::Retrieve);
        record.Set(TPopMsgRecord::New);
        record.Set(TPopMsgRecord::Delete, rules.deleteRetrieved);
        record.day = rules.today;
        if (!record.uidl.empty()) byId.emplace(record.uidl, &record);
        if (!record.oldUidl.empty()) byId.emplace(record.oldUidl, &record);
    }

    // In both lists only what the server still has goes on being remembered.
    std::erase_if(history.known, [&](RetrievalHistory::Entry& entry) {
        const auto [first, last] = byId.equal_range(entry.uidl);
        for (auto found = first; found != last; ++found) {
            TPopMsgRecord& record = *found->second;
            record.Set(TPopMsgRecord::Retrieve, false);
            record.Set(TPopMsgRecord::Delete, false);
            record.Set(TPopMsgRecord::New, false);
            record.Set(TPopMsgRecord::InHistory);
            record.day = entry.day ? entry.day : rules.today;
        }
        return first == last;
    });
    std::erase_if(history.pendingDeletions, [&](const std::string& uidl) {
        bool onServer = false;
        const auto [first, last] = byId.equal_range(uidl);
        for (auto found = first; found != last; ++found) {
            TPopMsgRecord& record = *found->second;
            if (record.uidl != uidl) continue; // the old ids are too weak to delete by
            record.Set(TPopMsgRecord::Retrieve, false);
            record.Set(TPopMsgRecord::Delete);
            onServer = true;
        }
        return !onServer;
    });

    if (!rules.deleteRetrieved && rules.keepDays)
        for (TPopMsgRecord& record : records)
            if (record.day + *rules.keepDays < rules.today) record.Set(TPopMsgRecord::Delete);

    if (!rules.chosenByUrl || records.empty()) return !rules.urlUidl;
    records.front().Set(TPopMsgRecord::ChosenByUrl);
    if (!rules.urlUidl) return true;
    const auto wanted = std::find_if(records.begin(), records.end(), [&](const TPopMsgRecord& record) {
        return record.uidl == *rules.urlUidl;
    });
    if (wanted == records.end()) return false;
    for (TPopMsgRecord& record : records)
        if (record.Has(TPopMsgRecord::New)) record.flags &= 0xFFF0;
    wanted->flags =
        TPopMsgRecord::Present | TPopMsgRecord::Retrieve | TPopMsgRecord::ChosenByUrl | TPopMsgRecord::New;
    wanted->Set(TPopMsgRecord::Delete, rules.deleteRetrieved);
    return true;
}

void TPopMsgList::CutHistoryToChoice(RetrievalHistory& history) const {
    std::unordered_set<std::string_view> putAside;
    for (const TPopMsgRecord& record : records)
        if (!record.Has(TPopMsgRecord::Present)) putAside.insert({record.uidl, record.oldUidl});
    putAside.erase("");
    std::erase_if(history.known,
                  [&](const RetrievalHistory::Entry& entry) { return putAside.contains(entry.uidl); });
}

TPopMsgList::Total TPopMsgList::CountMarked() const {
    Total total;
    for (const TPopMsgRecord& record : records) {
        if (!record.Has(TPopMsgRecord::Retrieve)) continue;
        ++total.count;
        total.bytes += record.size + 5; // with the line that ends it
    }
    return total;
}

std::string MakeUidl(std::string_view headerAndLines, std::uint64_t size) {
    crypto::Hasher hasher(crypto::HashKind::Sha256);
    hasher.Update(HeaderOf(headerAndLines));
    hasher.Update("\n" + std::to_string(size));
    return crypto::LowerHex(hasher.Finish());
}

std::string MakeOldUidl(std::string_view headerAndLines) {
    std::string chosen;
    for (const std::string_view line : SplitLines(headerAndLines)) {
        const std::string_view word = line.substr(0, line.find(' '));
        for (const char* name : {"From:", "To:", "Date:", "Subject:", "Message-ID:"})
            if (EqualNoCase(word, name)) chosen.append(line) += "\r\n";
    }
    if (chosen.empty()) chosen = headerAndLines.substr(0, headerAndLines.find("\r\n"));
    char text[16];
    std::snprintf(text, sizeof text, "%8.8x", BufCrc32(chosen));
    return text;
}

}
