/*
 * Rebuilds an address book from raw file bytes without using the numbers in the header.
 * ScanRecords collects the records whose checksum holds, and RecoverBook keeps the newest of each
 * id. GuessDataBase then works out where the data area starts, since blob ids and index offsets
 * count from there. With that base the blobs get their ids and the index's deletion marks are
 * applied, and only then are the remaining records turned into contacts and groups.
 */
#include "addrbook/Recovery.h"

#include <algorithm>
#include <set>

#include "addrbook/BookFile.h"

namespace mailer::addrbook {

namespace {

// Records that fail their checksum may cost this many times the file's size before the scan gives up.
constexpr std::size_t kMaxWastedPasses = 16;
// Each guess reads the whole index before it again, so the number of guesses is limited.
constexpr int kMaxDataBaseGuesses = 64;

// A binary search, so `records` must be sorted by position. ScanRecords guarantees that by moving
// only forward.
const FoundRecord* RecordAt(const std::vector<FoundRecord>& records, std::size_t position) {
    const auto at = std::ranges::lower_bound(records, position, {}, &FoundRecord::position);
    return at != records.end() && at->position == position ? &*at : nullptr;
}

// Reads everything between the header and the data area as index records.
std::vector<IndexRecord> IndexBefore(std::string_view bytes, std::size_t dataBase) {
    std::vector<IndexRecord> index;
    // A base of 0, meaning that none was found, gives an empty index, and so no entry counts as
    // deleted.
    for (std::size_t at = BookHeader::kSize; at + IndexRecord::kSize <= dataBase; at += IndexRecord::kSize)
        index.push_back(IndexRecord::FromBytes(bytes.substr(at)));
    return index;
}

// The data area starts at a whole number of index steps, before the first record. The right place is the one
// from which the most offsets lead to records.
std::size_t GuessDataBase(std::string_view bytes, const std::vector<FoundRecord>& records,
                          const std::vector<std::int32_t>& blobIds) {
    constexpr std::size_t kStep = BookHeader::kIndexStep * IndexRecord::kSize;
    if (records.empty() || records[0].position < BookHeader::kSize) return 0;
    // One step is 256 * 13 = 3328 bytes. If the first intact record is at 7000, steps is (7000 -
    // 68) / 3328 = 2 and the first base tried is 68 + 2 * 3328 = 6724.
    std::size_t best = 0, bestVotes = 0, steps = (records[0].position - BookHeader::kSize) / kStep;
    // Starts with the base nearest to the first record and moves towards the header, because
    // records lost at the front of the data area put the true base further back.
    for (int guess = 0; guess < kMaxDataBaseGuesses && steps > 0; ++guess, --steps) {
        const std::size_t base = BookHeader::kSize + steps * kStep;
        std::size_t votes = 0;
        for (const IndexRecord& entry : IndexBefore(bytes, base))
            if (const FoundRecord* record = RecordAt(records, base + entry.offset))
                votes += record->kind == entry.kind && record->header.id == entry.id;
        // Photo and certificate ids are offsets too, so they can vote even where the index is
        // damaged.
        for (std::int32_t id : blobIds)
            if (const FoundRecord* record = RecordAt(records, base + id)) votes += !record->kind;
        // Only a strictly better count wins, so in a tie the base nearest to the records stays.
        // With no votes at all the result is 0.
        if (votes > bestVotes) best = base;
        bestVotes = std::max(bestVotes, votes);
    }
    return best;
}

}

std::vector<FoundRecord> ScanRecords(std::string_view bytes) {
    std::vector<FoundRecord> records;
    // Counts the bytes that were checksummed in vain. Without a limit, many false headers that
    // each claim a long record would make the time grow with the square of the file's size.
    std::size_t wasted = 0;
    for (std::size_t at = 0; (at = bytes.find(RecordHeader::kMagic, at)) != bytes.npos &&
                             wasted <= kMaxWastedPasses * bytes.size();
         ++at) {
        const auto header = RecordHeader::FromBytes(bytes.substr(at));
        // The subtraction cannot wrap, because a header that was read proves that kSize bytes are
        // there.
        if (!header || header->length == 0 || header->length > bytes.size() - at - RecordHeader::kSize)
            continue;
        const std::string_view data = bytes.substr(at + RecordHeader::kSize, header->length);
        if (!header->Matches(data)) {
            // The scan goes on at the next byte, not after the claimed data, since an intact
            // record may lie inside it.
            wasted += data.size();
            continue;
        }
        if (header->changeNumber == RecordHeader::kBlob)
            records.push_back({at, *header, data});
        else if (const auto guess = GuessKind(data))
            records.push_back({at, *header, data, guess->kind, guess->isAmbiguous});
        // Skips the data, so that magic bytes inside an intact record are not taken for another
        // one. The loop adds the last byte: a record at 100 with 50 bytes of data gives 177, and
        // the search resumes at 178.
        at += RecordHeader::kSize + data.size() - 1;
    }
    return records;
}

RecoveredBook RecoverBook(std::string_view bytes, bool undelete, TBookControl properties,
                          std::chrono::sys_seconds now) {
    const std::vector<FoundRecord> records = ScanRecords(bytes);
    RecoveredBook book;
    const auto reserveId = [&](EntryId id) {
        // INT32_MAX is left out because adding 1 would overflow.
        if (id < INT32_MAX) book.nextId = std::max(book.nextId, id + 1);
    };
    std::map<EntryId, const FoundRecord*> newest;
    const FoundRecord* control = nullptr;
    std::vector<std::int32_t> blobIds;
    for (const FoundRecord& record : records) {
        if (!record.kind) continue;
        // The control record is kept outside the map, so that it cannot displace an entry with the
        // same id.
        const FoundRecord*& kept = record.kind == EntryKind::Control ? control : newest[record.header.id];
        // With equal change numbers the record later in the file wins.
        if (!kept || kept->header.changeNumber <= record.header.changeNumber) kept = &record;
        reserveId(record.header.id);
        book.lastChange = std::max(book.lastChange, record.header.changeNumber);
        book.hasAmbiguousRecords |= record.isAmbiguous;
        if (record.kind != EntryKind::Contact) continue;
        // Superseded versions are read as well, because their blob ids are further votes for the
        // base.
        const TAddressItem contact = DeserializeContact(record.data);
        for (std::int32_t id : {contact.photo.id, contact.certificate.id})
            if (id > 0) blobIds.push_back(id);
    }

    const std::size_t dataBase = GuessDataBase(bytes, records, blobIds);
    // Without a base the blobs have no known ids and are dropped. The difference is never
    // negative, as the base is not beyond the first record.
    for (const FoundRecord& record : records)
        if (!record.kind && dataBase > 0)
            book.blobs[static_cast<std::int32_t>(record.position - dataBase)] = record.data;
    // The record that a deleted entry points to may be damaged, while an older one is intact.
    for (const IndexRecord& entry : IndexBefore(bytes, dataBase))
        if (const auto found = newest.find(entry.id);
            !undelete && entry.IsDeleted() && found != newest.end() && found->second->kind == entry.kind)
            newest.erase(found);

    std::vector<ContactPtr> contacts;
    std::vector<GroupPtr> groups;
    for (const auto& [id, record] : newest) {
        RecordHeader header = record->header;
        if (header.changeNumber == IndexRecord::kDeleted && !undelete) continue;
        // An undeleted entry has -1 here, which must not be passed on as its change number because
        // it marks a deletion.
        header.changeNumber = std::max(header.changeNumber, 0);
        if (record->kind == EntryKind::Group) {
            groups.push_back(
                std::make_shared<TAddressGroup>(Stamped(DeserializeGroup(record->data), header, -1, now)));
            // A member whose record is lost must not pass its id on to a new contact.
            for (EntryId member : groups.back()->Members()) reserveId(member);
        } else {
            contacts.push_back(
                std::make_shared<StoredContact>(Stamped(DeserializeContact(record->data), header, -1, now)));
        }
    }
    book.contents.properties = control ? DeserializeControl(control->data) : std::move(properties);
    book.contents.Assign(std::move(contacts), std::move(groups));
    return book;
}

}
