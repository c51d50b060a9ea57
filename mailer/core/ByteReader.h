#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace mailer {

// Reads little-endian fields from untrusted bytes. Reading past the end returns zeros or empty strings and
// sets an error flag: read a whole record, then check Ok().
class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes), size_(bytes.size()) {}

    std::uint8_t U8() { return static_cast<std::uint8_t>(Number(1)); }
    std::uint16_t U16() { return static_cast<std::uint16_t>(Number(2)); }
    std::uint32_t U32() { return static_cast<std::uint32_t>(Number(4)); }
    std::uint64_t U64() { return Number(8); }
    std::int32_t I32() { return static_cast<std::int32_t>(U32()); }
    std::int64_t I64() { return static_cast<std::int64_t>(U64()); }

    // Returns the next `count` bytes as a view into the input.
    std::string_view Bytes(std::uint64_t count) {
        if (count > rest_.size()) {
            Fail();
            return {};
        }
        const std::string_view bytes = rest_.substr(0, static_cast<std::size_t>(count));
        rest_.remove_prefix(bytes.size());
        return bytes;
    }
    void Skip(std::uint64_t count) { Bytes(count); }

    bool Ok() const { return ok_; }
    std::size_t Remaining() const { return rest_.size(); }
    std::size_t Position() const { return size_ - rest_.size(); }
    // Sets the error flag, for a field that was read but has an invalid value.
    void Fail() {
        ok_ = false;
        rest_ = {};
    }

private:
    std::uint64_t Number(std::size_t count) {
        std::uint64_t value = 0;
        const std::string_view bytes = Bytes(count);
        for (std::size_t i = bytes.size(); i-- > 0;)
            value = value << 8 | static_cast<unsigned char>(bytes[i]);
        return value;
    }

    std::string_view rest_;
    std::size_t size_;
    bool ok_ = true;
};

// Appends little-endian fields to a string.
class ByteWriter {
public:
    explicit ByteWriter(std::string& target) : target_(target) {}

    void U8(std::uint8_t value) { target_ += static_cast<char>(value); }
    void U16(std::uint16_t value) { Number(value, 2); }
    void U32(std::uint32_t value) { Number(value, 4); }
    void U64(std::uint64_t value) { Number(value, 8); }
    void I32(std::int32_t value) { U32(static_cast<std::uint32_t>(value)); }
    void I64(std::int64_t value) { U64(static_cast<std::uint64_t>(value)); }
    void Bytes(std::string_view bytes) { target_ += bytes; }
    void Zeros(std::size_t count) { target_.append(count, '\0'); }

private:
    void Number(std::uint64_t value, int count) {
        for (; count > 0; --count, value >>= 8) target_ += static_cast<char>(value & 0xFF);
    }

    std::string& target_;
};

}
