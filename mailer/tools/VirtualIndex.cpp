#include "tools/VirtualIndex.h"

#include "core/ByteReader.h"

namespace mailer::tools {

namespace {

constexpr std::uint32_t kVersion = 2; // Increase it also when a condition matches other messages than before.
constexpr std::size_t kMaxNumber = 1 << 22; // Messages with higher numbers are tested each time.

// Never 0, and the lowest bit is clear.
std::uint32_t ChecksumOf(const MessageRecord& record) {
    std::uint64_t sum = 0;
    for (const std::uint64_t field :
         {record.flags, record.size, record.date, record.received, record.changed, record.charset,
          record.imapUid, static_cast<std::uint32_t>(record.colour),
          static_cast<std::uint32_t>(record.priority)}) {
        sum = (sum ^ field) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
    }
    return static_cast<std::uint32_t>(sum) << 2 | 2;
}

}

std::optional<bool> TVFMessageIndex::Find(std::int64_t folder, const MessageRecord& record) const {
    const auto number = static_cast<std::size_t>(record.number);
    const std::lock_guard lock(mutex_);
    const auto found = results_.find(folder);
    if (found == results_.end() || number >= found->second.size()) return std::nullopt;
    const std::uint32_t result = found->second[number];
    return (result & ~1u) == ChecksumOf(record) ? std::optional(bool(result & 1)) : std::nullopt;
}

void TVFMessageIndex::Add(std::int64_t folder, const MessageRecord& record, bool matches) {
    const auto number = static_cast<std::size_t>(record.number);
    if (number > kMaxNumber) return;
    const std::lock_guard lock(mutex_);
    std::vector<std::uint32_t>& results = results_[folder];
    if (number >= results.size()) results.resize(number + 1);
    results[number] = ChecksumOf(record) | matches;
}

std::string TVFMessageIndex::ToBytes() const {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.U32(kVersion);
    writer.U32(static_cast<std::uint32_t>(condition_.size()));
    bytes += condition_;
    const std::lock_guard lock(mutex_);
    for (const auto& [folder, results] : results_) {
        writer.U64(static_cast<std::uint64_t>(folder));
        writer.U32(static_cast<std::uint32_t>(results.size()));
        for (const std::uint32_t result : results) writer.U32(result);
    }
    return bytes;
}

void TVFMessageIndex::LoadFrom(std::string_view bytes) {
    ByteReader reader(bytes);
    if (reader.U32() != kVersion || reader.Bytes(reader.U32()) != condition_) return;
    decltype(results_) loaded;
    while (reader.Ok() && reader.Remaining() > 0) {
        std::vector<std::uint32_t>& results = loaded[reader.I64()];
        const std::uint32_t count = reader.U32();
        if (count > reader.Remaining() / sizeof(std::uint32_t)) return;
        results.resize(count);
        for (std::uint32_t& result : results) result = reader.U32();
    }
    const std::lock_guard lock(mutex_);
    if (reader.Ok()) results_ = std::move(loaded);
}

}
