/*
 * Decides which messages on the server to fetch and delete by matching their ids with what the
 * account remembers. The listings fill numbered records, missing or shared ids are made distinct
 * by digests of the header or running numbers, and the marking step compares the result with the
 * history and prunes it. Ids must be final before that step, because its index borrows the strings
 * of the records. The functions that derive ids from header text have to give the same result at
 * every check, or known messages would look new.
 */
#include "net/pop3/MessageList.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>
#include <unordered_map>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "crypto/Hash.h"
#include "message/rfc822/HeaderFields.h"

namespace mailer::net {

namespace {

// Reads the leading digits and ignores what follows, so "12 345" gives 12. Without a digit, or on
// overflow, it returns false and leaves `number` as it was.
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

// A valid id has no space in it, so a qualified id cannot collide with one.
constexpr std::string_view kQualifier = " #";

// An unconfirmed deletion is stored as this prefix, the digest, a space and the id. No id starts with a
// space.
constexpr std::string_view kUnconfirmed = " ?";

// Finds records by id. Unlike std::unordered_multimap it needs no node for each id, which would be most of
// the work of checking a large mailbox. It borrows the ids.
class IdIndex {
public:
    // The number of buckets is a power of two, so that BucketOf can mask the hash: 1000 expected
    // entries give bit_ceil(2001) = 2048, and 0 gives one bucket. Adding more entries than
    // expected is allowed and makes the chains longer.
    explicit IdIndex(std::size_t expected) : heads_(std::bit_ceil(2 * expected + 1), kNone) {
        entries_.reserve(expected);
    }
    void Add(const std::string& id, std::size_t record) {
        // The new entry points to the former head of its bucket and becomes the head itself, so a
        // chain runs from the newest entry to the oldest.
        std::uint32_t& head = heads_[BucketOf(id)];
        entries_.push_back({&id, static_cast<std::uint32_t>(record), head});
        head = static_cast<std::uint32_t>(entries_.size() - 1);
    }
    template <class Use>
    void ForEach(std::string_view id, Use use) const {
        for (std::uint32_t at = heads_[BucketOf(id)]; at != kNone; at = entries_[at].next)
            if (*entries_[at].id == id) use(entries_[at].record);
    }
    bool Contains(std::string_view id) const {
        bool found = false;
        ForEach(id, [&](std::size_t) { found = true; });
        return found;
    }

private:
    static constexpr std::uint32_t kNone = UINT32_MAX;
    struct Entry {
        // Points into a record, whose string must neither move nor change while the index is in
        // use.
        const std::string* id;
        std::uint32_t record, next;
    };
    std::size_t BucketOf(std::string_view id) const {
        return std::hash<std::string_view>()(id) & (heads_.size() - 1);
    }

    std::vector<std::uint32_t> heads_;
    std::vector<Entry> entries_;
};

// Servers add or change these fields while a message is in the mailbox.
bool IsMailboxField(std::string_view name) {
    constexpr std::string_view kNames[] = {"Status", "X-Status",   "X-Keywords",     "X-UID", "X-UIDL",
                                           "X-IMAP", "X-IMAPbase", "Content-Length", "Lines"};
    return std::ranges::any_of(kNames, [&](std::string_view each) { return EqualNoCase(each, name); });
}

}

RetrievalHistory RetrievalHistory::Parse(std::string_view text) {
    RetrievalHistory history{ParseLines(text), {}};
    while (!text.empty())
        if (const auto note = ParseHeaderNote(CutToken(text, '\n')))
            history.headers.emplace(note->uidl, note->digest);
    return history;
}

void RetrievalHistory::ReadDeletions(std::vector<std::string> lines) {
    for (std::string& line : lines) {
        if (!line.starts_with(kUnconfirmed)) {
            pendingDeletions.push_back(std::move(line));
            continue;
        }
        // For " ?d1 abc" this leaves "d1 abc", which splits into the digest "d1" and the id "abc".
        // If an id occurs twice, the later line wins.
        std::string_view rest = std::string_view(line).substr(kUnconfirmed.size());
        const std::string_view digest = CutToken(rest, ' ');
        unconfirmedDeletions.insert_or_assign(std::string(rest), digest);
    }
}

std::string RetrievalHistory::UnconfirmedLine(std::string_view uidl, std::string_view digest) {
    return std::string(kUnconfirmed).append(digest).append(" ").append(uidl);
}

std::string_view RetrievalHistory::UidlOfDeletion(std::string_view line) {
    // The search starts behind the prefix, whose own space would otherwise be found first. An
    // unknown digest gives " ? abc", where the space at index 2 is found and "abc" returned.
    return line.starts_with(kUnconfirmed) ? line.substr(line.find(' ', kUnconfirmed.size()) + 1) : line;
}

void TPopMsgList::ParseList(std::string_view text) {
    ForEachNumbered(text, records,
                    [](TPopMsgRecord& record, std::string_view size) { ReadNumber(size, record.size); });
}

void TPopMsgList::ParseUidl(std::string_view text) {
    ForEachNumbered(text, records, [](TPopMsgRecord& record, std::string_view uidl) { record.uidl = uidl; });
}

void TPopMsgRecord::QualifyId() {
    constexpr std::size_t kDigits = 16;
    uidl += kQualifier;
    // A refused header holds the server's reply and not the message's own fields, so the size
    // serves as the mark. Id "abc" with size 1200 becomes "abc #1200"; the sizes must have been
    // read by then.
    uidl += isHeaderRefused ? std::to_string(size) : MakeUidl(header).substr(0, kDigits);
}

std::vector<std::size_t> TPopMsgList::FindSharedIds(const RetrievalHistory& history) const {
    IdIndex seen(records.size());
    std::unordered_set<std::string_view> shared;
    for (std::size_t i = 0; i < records.size(); ++i) {
        const std::string& uidl = records[i].uidl;
        // The first occurrence goes into `seen` and a later one into `shared`. An empty id enters
        // neither.
        if (seen.Contains(uidl))
            shared.insert(uidl);
        else if (!uidl.empty())
            seen.Add(uidl, i);
    }
    // A qualified id in the history shows that the server once used the plain id for several
    // messages. If "abc #1200" is remembered, a lone "abc" has to be qualified too, or it would
    // not match its old entry.
    const auto addIfQualified = [&](std::string_view uidl) {
        if (const std::string_view plain = UnqualifiedId(uidl); plain.size() != uidl.size())
            shared.insert(plain);
    };
    for (const RetrievalHistory::Entry& entry : history.known) addIfQualified(entry.uidl);
    for (const std::string& uidl : history.pendingDeletions) addIfQualified(uidl);
    for (const auto& [uidl, digest] : history.unconfirmedDeletions) addIfQualified(uidl);

    std::vector<std::size_t> indexes;
    for (std::size_t i = 0; i < records.size() && !shared.empty(); ++i)
        if (shared.contains(records[i].uidl)) indexes.push_back(i);
    return indexes;
}

void TPopMsgList::NumberEqualIds(std::span<const std::size_t> indexes) {
    std::unordered_map<std::string, int> counts;
    for (const std::size_t index : indexes) {
        std::string& uidl = records[index].uidl;
        if (uidl.empty()) continue;
        // The count is kept under the id as it was before the suffix. Three messages with "abc"
        // thus become "abc", "abc #2" and "abc #3", in the order of the indexes.
        if (const int count = ++counts[uidl]; count > 1)
            uidl += std::string(kQualifier) + std::to_string(count);
    }
}

// Marks every record as new and to be fetched, then takes marks back for what the history knows.
// The order of the pruning steps matters: entries with an unconfirmed deletion leave `known`
// first, so their messages stay new, and pending deletions then require the InHistory flag that
// the pass over `known` sets.
bool TPopMsgList::ApplyHistory(RetrievalHistory& history, const RetrievalRules& rules) {
    IdIndex byId(records.size()); // Several messages may have the same old id.
    for (std::size_t i = 0; i < records.size(); ++i) {
        TPopMsgRecord& record = records[i];
        record.Set(TPopMsgRecord::Present);
        record.Set(TPopMsgRecord::Retrieve);
        record.Set(TPopMsgRecord::New);
        record.Set(TPopMsgRecord::Delete, rules.deleteRetrieved);
        record.day = rules.today;
        if (!record.uidl.empty()) byId.Add(record.uidl, i);
        if (!record.oldUidl.empty()) byId.Add(record.oldUidl, i);
    }

    // The lists keep only what the server still has.
    std::erase_if(history.unconfirmedDeletions,
                  [&](const auto& entry) { return !byId.Contains(entry.first); });
    std::erase_if(history.known, [&](RetrievalHistory::Entry& entry) {
        if (history.unconfirmedDeletions.contains(entry.uidl)) return true;
        bool onServer = false;
        byId.ForEach(entry.uidl, [&](std::size_t index) {
            TPopMsgRecord& record = records[index];
            record.Set(TPopMsgRecord::Retrieve, false);
            record.Set(TPopMsgRecord::Delete, false);
            record.Set(TPopMsgRecord::New, false);
            record.Set(TPopMsgRecord::InHistory);
            record.day = entry.day ? entry.day : rules.today;
            onServer = true;
        });
        return !onServer;
    });
    std::erase_if(history.pendingDeletions, [&](const std::string& uidl) {
        bool applies = false;
        byId.ForEach(uidl, [&](std::size_t index) {
            TPopMsgRecord& record = records[index];
            if (record.uidl != uidl) return; // The old ids are too weak to delete by.
            // The id may be that of a message deleted long ago, which the server has given to a new one.
            if (!record.Has(TPopMsgRecord::InHistory)) return;
            record.Set(TPopMsgRecord::Delete);
            applies = true;
        });
        return !applies;
    });

    // A new message has today as its day and so is not affected. With today = 100 and keepDays =
    // 7, day 92 is deleted (99 < 100) and day 93 is kept.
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
    // Clears the four lowest bits, Present, Retrieve, Delete and OpenAfterStoring, so 0x107
    // becomes 0x100. Without Present, CutHistoryToChoice drops these messages from the history.
    for (TPopMsgRecord& record : records)
        if (record.Has(TPopMsgRecord::New)) record.flags &= 0xFFF0;
    // Replaces all flags, InHistory included, so that the message is fetched even if an earlier
    // check already did so.
    wanted->flags =
        TPopMsgRecord::Present | TPopMsgRecord::Retrieve | TPopMsgRecord::ChosenByUrl | TPopMsgRecord::New;
    wanted->Set(TPopMsgRecord::Delete, rules.deleteRetrieved);
    return true;
}

void TPopMsgList::CutHistoryToChoice(RetrievalHistory& history) const {
    std::unordered_set<std::string_view> putAside;
    for (const TPopMsgRecord& record : records)
        if (!record.Has(TPopMsgRecord::Present)) putAside.insert({record.uidl, record.oldUidl});
    // An empty `uidl` or `oldUidl` is no id and must not match an entry.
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

// The size is left out as well, because the fields that a server adds may or may not count towards it.
std::string MakeUidl(std::string_view headerAndLines) {
    crypto::Hasher hasher(crypto::HashKind::Sha256);
    bool skipping = false;
    for (std::string_view rest = headerAndLines; !rest.empty();) {
        std::string_view line = CutToken(rest, '\n');
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.empty()) break;
        // A line that begins with a space or tab continues the field above and shares its fate, so
        // a folded X-Keywords is left out as a whole.
        if (line.front() != ' ' && line.front() != '\t')
            skipping = IsMailboxField(line.substr(0, line.find(':')));
        if (skipping) continue;
        // The line feed marks where a line ends. Without it, the lines "ab", "c" and "a", "bc"
        // would give the same digest.
        hasher.Update(line);
        hasher.Update("\n");
    }
    return crypto::LowerHex(hasher.Finish());
}

std::string DigestHeader(std::string_view headerAndLines) {
    constexpr std::size_t kDigits = 32;
    HeaderBlock block;
    block.Read(headerAndLines);
    const HeaderFields fields = block.Fields();
    // Of several Received fields, this is the oldest. Servers and scanners add theirs above it.
    std::string text = fields.Value(fields.Has("Date") ? "Date" : "Received");
    const std::string id = fields.Value("Message-ID");
    text += "\n" + (id.empty() ? fields.Value("From") + "\n" + fields.Value("Subject") : id);
    return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, text)).substr(0, kDigits);
}

std::string_view UnqualifiedId(std::string_view uidl) { return uidl.substr(0, uidl.find(kQualifier)); }

std::string MakeOldUidl(std::string_view headerAndLines) {
    std::string chosen;
    for (const std::string_view line : SplitLines(headerAndLines)) {
        const std::string_view word = line.substr(0, line.find(' '));
        for (const char* name : {"From:", "To:", "Date:", "Subject:", "Message-ID:"})
            if (EqualNoCase(word, name)) chosen.append(line) += "\r\n";
    }
    // Without any of these fields the first line is used, or the whole text if it has no CR LF.
    if (chosen.empty()) chosen = headerAndLines.substr(0, headerAndLines.find("\r\n"));
    char text[16];
    // Eight digits with leading zeros, so 0x1a2b gives "00001a2b". The form must not change,
    // because stored histories contain it.
    std::snprintf(text, sizeof text, "%8.8x", BufCrc32(chosen));
    return text;
}

}
