#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace mailer {

// Byte strings by 32-bit key in one block of memory: compact where thousands of objects hold a few short
// texts each.
class TStringContainer {
public:
    // Returns an empty view if the key is absent. The view is valid until the next change.
    std::string_view Get(std::uint32_t key) const;
    // An empty value removes the key.
    void Set(std::uint32_t key, std::string_view value);
    void Clear();

    // Stored form: used size, capacity and next key, 32 bits each, then the records {key, length, bytes}.
    std::string ToBytes() const;
    // Reads one container from the front of `bytes` and advances it. Returns false for malformed input.
    bool FromBytes(std::string_view& bytes);

private:
    std::size_t FindRecord(std::uint32_t key) const;

    std::string records_;
    std::uint32_t nextKey_ = 0;
};

}
