/*
 * Runs arbitrary bytes through the index reader, the salvage scan and the data record scan, all in
 * memory.
 */
#include "store/msgbase/IndexFile.h"

#include <cstdint>

#include "store/msgbase/DataRecord.h"

// The files of a base may contain any bytes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    if (const auto index = IndexFile::Open(std::make_unique<MemoryFile>(bytes))) {
        const int count = (*index)->Count();
        // Pages of 512 records cover the whole index, and an error or an empty page ends the walk.
        for (int first = 0; first < count; first += 512) {
            const auto records = (*index)->Range(first, 512);
            if (!records || records->empty()) break;
            for (const MessageRecord& record : *records) (void)(*index)->Fields(record);
        }
    }
    // The scans get the same bytes even if they did not open as an index.
    const MemoryFile file(bytes);
    IndexFile::Salvage(file);
    std::uint64_t at = 0;
    for (auto found = NextDataRecord(file, at); found && *found; found = NextDataRecord(file, at))
        at = (*found)->End();
    return 0;
}
