#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "store/msgbase/MessageRecord.h"

namespace mailer::tools {

// Remembers which messages met the condition of a virtual folder, so that their texts need not be read again.
// A result counts only while the message's index record is the same. Safe from any thread.
class TVFMessageIndex {
public:
    explicit TVFMessageIndex(std::string condition) : condition_(std::move(condition)) {}

    // `folder` is the unique id of the source folder.
    std::optional<bool> Find(std::int64_t folder, const MessageRecord& record) const;
    void Add(std::int64_t folder, const MessageRecord& record, bool matches);

    std::string ToBytes() const;
    // Takes nothing from bytes that are damaged or were written for another condition.
    void LoadFrom(std::string_view bytes);

private:
    const std::string condition_;
    mutable std::mutex mutex_; // Guards results_.
    // By folder and message number: a checksum of the record with the result in its lowest bit; 0 for none.
    std::map<std::int64_t, std::vector<std::uint32_t>> results_;
};

}
