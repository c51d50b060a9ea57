#pragma once

#include <cstdint>
#include <string_view>

#include "core/base/Streams.h"
#include "message/charsets/TransferCoders.h"

namespace mailer {

// Looks at the bytes of a body and says how they can travel.
class BodyScan final : public OutputStream {
public:
    // What servers take in one line, without its end.
    static constexpr std::size_t kMaxLine = 998;

    Status Write(std::string_view bytes) override;

    // SevenBit or EightBit only when every byte is text and every line ends in CR LF within the limit, so
    // that no server on the way changes anything; Binary otherwise.
    TransferEncoding Detected() const;
    // The encoding to send it in: quoted-printable for text that stays readable so, base64 for the rest.
    TransferEncoding Suggested(bool allowEightBit) const;
    // Nothing that follows changes the answers any more.
    bool IsSettled() const { return !isText_ || !hasGoodLines_; }

private:
    std::uint64_t size_ = 0, eightBit_ = 0;
    std::size_t line_ = 0;
    bool isText_ = true; // no control characters but tabs and line ends
    bool hasGoodLines_ = true;
    bool afterCr_ = false;
};

// Reads the stream as far as it must: a picture is known by its first bytes.
Result<BodyScan> ScanBody(InputStream& input);

// Passes bytes on with every CR, LF and CR LF as CR LF.
class LineEndWriter final : public OutputStream {
public:
    explicit LineEndWriter(OutputStream& target) : target_(target) {}
    Status Write(std::string_view bytes) override;

private:
    OutputStream& target_;
    bool afterCr_ = false;
};

}
