/*
 * Judges from a body's bytes how it can be sent unharmed, and turns mixed line ends into CR LF.
 * ScanBody feeds a stream to Write block by block until the answer is certain, and Detected and
 * Suggested then read the flags and counts. Both writers carry their state from one call to the
 * next, so it does not matter where the blocks are cut.
 */
#include "message/rfc822/BodyScan.h"

#include <string>
#include <utility>
#include <vector>

#include "message/rfc822/Lines.h"

namespace mailer {

Status BodyScan::Write(std::string_view bytes) {
    size_ += bytes.size();
    for (const char c : bytes) {
        const auto value = static_cast<unsigned char>(c);
        constexpr std::string_view kFrom = "From ";
        if (line_ < kFrom.size()) {
            matchesFrom_ = (line_ == 0 || matchesFrom_) && c == kFrom[line_];
            if (matchesFrom_ && line_ + 1 == kFrom.size()) isFragile_ = true;
        }
        // A space before the CR is caught here; one at the very end of the body is left for
        // Suggested to find in afterSpace_.
        if (afterSpace_ && c == '\r') isFragile_ = true;
        afterSpace_ = c == ' ';
        if (c == '\n') {
            if (!afterCr_) hasGoodLines_ = false;
            line_ = 0;
        } else {
            if (afterCr_) hasGoodLines_ = false;
            if (c != '\r' && ++line_ > kMaxLine) hasGoodLines_ = false;
        }
        afterCr_ = c == '\r';
        if (value >= 128)
            ++eightBit_;
        else if (value == 127 || (value < 32 && c != '\t' && !IsLineEnd(c)))
            isText_ = false;
    }
    return {};
}

TransferEncoding BodyScan::Detected() const {
    if (!isText_ || !hasGoodLines_ || afterCr_) return TransferEncoding::Binary;
    return eightBit_ ? TransferEncoding::EightBit : TransferEncoding::SevenBit;
}

// Quoted-printable makes three bytes of an 8-bit one and Base64 makes four of any three, so they
// break even near one 8-bit byte in six: of 600 bytes, 99 choose the first and 100 the second.
TransferEncoding BodyScan::Suggested(bool allowEightBit) const {
    const TransferEncoding detected = Detected();
    if (detected == TransferEncoding::SevenBit || (allowEightBit && detected == TransferEncoding::EightBit))
        // Mailbox files escape "From ", and some servers strip trailing spaces.
        return isFragile_ || afterSpace_ ? TransferEncoding::QuotedPrintable : detected;
    // Bare line ends would come out of quoted-printable changed or unreadable.
    return detected == TransferEncoding::EightBit && eightBit_ * 6 < size_ ? TransferEncoding::QuotedPrintable
                                                                           : TransferEncoding::Base64;
}

Result<BodyScan> ScanBody(InputStream& input) {
    BodyScan scan;
    std::vector<char> block(65536);
    while (!scan.IsSettled()) {
        const Result<std::size_t> read = input.Read(block.data(), block.size());
        if (!read) return read.error();
        if (*read == 0) break;
        if (Status status = scan.Write({block.data(), *read}); !status) return status.error();
    }
    return scan;
}

Status LineEndWriter::Write(std::string_view bytes) {
    if (bytes.empty()) return {};
    // The CR at the end of the previous block was already written as CR LF, so its LF is dropped.
    if (std::exchange(afterCr_, false) && bytes[0] == '\n') {
        bytes.remove_prefix(1);
        if (bytes.empty()) return {};
    }
    afterCr_ = bytes.back() == '\r';
    std::string changed;
    std::size_t start = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (!IsLineEnd(bytes[i])) continue;
        if (bytes[i] == '\r' && i + 1 < bytes.size() && bytes[i + 1] == '\n') {
            ++i;
            continue;
        }
        changed.append(bytes.substr(start, i - start)).append("\r\n");
        start = i + 1;
    }
    // After any change start is at least 1, so 0 means that the block can pass through without a
    // copy.
    if (start == 0) return target_.Write(bytes);
    changed.append(bytes.substr(start));
    return target_.Write(changed);
}

}
