#pragma once

#include <cstdint>
#include <string_view>

#include "core/base/Streams.h"
#include "message/charsets/TransferCoders.h"

namespace mailer {

// Scans a body to determine which transfer encoding it needs.
class BodyScan final : public OutputStream {
public:
    // The longest line that servers accept, without its line end.
    static constexpr std::size_t kMaxLine = 998;

    Status Write(std::string_view bytes) override;

    // Returns SevenBit or EightBit if every byte is text and every line ends in CR LF within the limit;
    // otherwise Binary.
    TransferEncoding Detected() const;
    // Returns the encoding to send it in: none if it arrives unchanged, quoted-printable for mostly ASCII
    // text, and Base64 for the rest.
    TransferEncoding Suggested(bool allowEightBit) const;
    // True once further bytes cannot change the result.
    bool IsSettled() const { return !isText_ || !hasGoodLines_; }

private:
    std::uint64_t size_ = 0, eightBit_ = 0;
    std::size_t line_ = 0;
    bool isText_ = true; // No control characters except tabs and line ends were seen.
    bool hasGoodLines_ = true;
    bool afterCr_ = false;
    bool afterSpace_ = false;
    bool matchesFrom_ = true; // The current line has matched "From " so far.
    bool isFragile_ = false;  // A line starts with "From " or ends with a space.
};

// Scans a stream, stopping as soon as the result is certain.
Result<BodyScan> ScanBody(InputStream& input);

// Converts every CR, LF and CR LF to CR LF.
class LineEndWriter final : public OutputStream {
public:
    explicit LineEndWriter(OutputStream& target) : target_(target) {}
    Status Write(std::string_view bytes) override;

private:
    OutputStream& target_;
    bool afterCr_ = false;
};

}
