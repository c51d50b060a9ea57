#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "addrbook/BookContents.h"
#include "addrbook/formats/BookRecords.h"

// Reads a book file whose header or index cannot be trusted. All views point into the bytes passed in.
namespace mailer::addrbook {

struct FoundRecord {
    std::size_t position; // in the file
    RecordHeader header;
    std::string_view data;
    std::optional<EntryKind> kind; // not set for blobs
    bool isAmbiguous = false;
};

// Returns every intact record, in file order.
std::vector<FoundRecord> ScanRecords(std::string_view bytes);

struct RecoveredBook {
    BookContents contents;
    std::map<std::int32_t, std::string_view> blobs; // by id
    EntryId nextId = 1;
    std::int32_t lastChange = 0;
    bool hasAmbiguousRecords = false;
};

// Takes the newest version of each entry. Entries that a readable index record marks as deleted are left out,
// unless `undelete` is set. `properties` are used if no control record is found.
RecoveredBook RecoverBook(std::string_view bytes, bool undelete, TBookControl properties,
                          std::chrono::sys_seconds now);

}
