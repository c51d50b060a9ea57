/*
 * Turns Base64, quoted-printable and uuencoded text back into bytes, piece by piece, wherever the
 * pieces happen to be cut. A decoder's Decode takes them in order and keeps undecided characters
 * between calls, and one Finish after the last piece releases what is left. DecodedInput reads raw
 * pieces from another stream and decodes them in place, with the output starting kMargin bytes
 * before the input in one buffer. DecodeTransfer runs the same decoders over a whole string into a
 * separate buffer. Other encodings pass through unchanged.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "message/charsets/Base64Blocks.h"
#include "message/charsets/HexDigits.h"
#include "message/charsets/TransferCoders.h"

namespace mailer {

namespace {

using Byte = unsigned char;

// Has to be memmove: with in-place decoding the output lies just before the input, and the two
// ranges can overlap.
char* Copy(std::string_view bytes, char* out) {
    std::memmove(out, bytes.data(), bytes.size());
    return out + bytes.size();
}

class CopyDecoder final : public TransferDecoder {
public:
    std::size_t Decode(std::string_view raw, char* bytes) override {
        Copy(raw, bytes);
        return raw.size();
    }
    std::size_t Finish(char*) override { return 0; }
};

// The values of Base64 digits, once plain and once for each place in a group of four, already where its bits
// are in the three bytes, so a group is four look-ups and one store.
constexpr std::uint8_t kNoDigit = 64;
// A bit that three decoded bytes leave free: they fill the low 24 bits on little endian and the
// high 24 on big endian. A single test of the combined group thus finds a stray character in any
// of its four places.
constexpr std::uint32_t kStray = std::endian::native == std::endian::little ? 1u << 24 : 1u;

struct Base64Tables {
    std::array<std::uint8_t, 256> value{};
    std::array<std::array<std::uint32_t, 256>, 4> place{};
};

constexpr Base64Tables kBase64 = [] {
    Base64Tables tables;
    constexpr std::string_view digits = detail::kBase64Digits;
    tables.value.fill(kNoDigit);
    for (auto& place : tables.place) place.fill(kStray);
    for (std::uint32_t value = 0; value < 64; ++value) {
        const auto digit = static_cast<Byte>(digits[value]);
        tables.value[digit] = static_cast<std::uint8_t>(value);
        for (std::size_t i = 0; i < 4; ++i) {
            const std::uint32_t group = value << (18 - 6 * i);
            // The first byte must get the lowest address. "T" is 19, and 19 << 18 is 0x4C0000,
            // kept as 0x4C on little endian. Combined with "W", "F" and "u" it gives 0x6E614D,
            // which lies in memory as "Man".
            tables.place[i][digit] = std::endian::native == std::endian::little
                                         ? group >> 16 | (group & 0xFF00) | (group & 0xFF) << 16
                                         : group << 8;
        }
    }
    return tables;
}();

// Starts in Data. A line end after padding leads to AfterBlock, where the next line that isn't
// empty leads back to Data or on to Text. Text is final: from there on the input is copied as it
// is.
class Base64Decoder final : public TransferDecoder {
public:
    std::size_t Decode(std::string_view raw, char* bytes) override {
        const char* in = raw.data();
        const char* const end = in + raw.size();
        char* out = bytes;
        while (in != end) {
            if (state_ == State::Data) {
                out = DecodeData(in, end, out);
            } else if (state_ == State::AfterBlock) {
                out = LookAtLine(in, end, out);
            } else {
                out = Copy({in, end}, out);
                in = end;
            }
        }
        return static_cast<std::size_t>(out - bytes);
    }

    // The undecided line comes first, because it may switch the state back to Data and leave
    // digits for EndGroup. Empty lines that no other line followed are dropped.
    std::size_t Finish(char* bytes) override {
        char* out = bytes;
        if (state_ == State::AfterBlock && held_.size() > lineStart_) out = TakeLine(out);
        if (state_ == State::Data) out = EndGroup(out);
        return static_cast<std::size_t>(out - bytes);
    }

private:
    // A padded group ends a block. The line after it tells whether another block follows or other text.
    enum class State { Data, AfterBlock, Text };

    // These bound held_ to 160 characters for any input. Held text comes out later in one go,
    // ahead of the input read so far, so it must not grow without limit.
    static constexpr std::size_t kMaxHeldLine = 128, kMaxHeldEnds = 32;

    char* DecodeData(const char*& in, const char* end, char* out) {
        const auto& place = kBase64.place;
        while (in != end) {
            // The fast paths work on whole groups, so they may start only when no digits of an
            // earlier group are pending in group_.
            if (digits_ == 0) {
                const char* const start = in;
                detail::DecodeBase64Blocks(in, end, out);
                // If the block decoder consumed anything, the padding no longer directly precedes
                // the current position.
                padded_ = padded_ && in == start;
                for (; end - in >= 4; in += 4, out += 3) {
                    const std::uint32_t group =
                        place[0][static_cast<Byte>(in[0])] | place[1][static_cast<Byte>(in[1])] |
                        place[2][static_cast<Byte>(in[2])] | place[3][static_cast<Byte>(in[3])];
                    // A line break or "=" among the four sends them to the code below, which goes
                    // on character by character until the group is complete.
                    if (group & kStray) break;
                    padded_ = false;
                    // Stores four bytes although three count. The next store overwrites the
                    // fourth, but after the last group the output still needs that one spare byte.
                    std::memcpy(out, &group, 4);
                }
                if (in == end) break;
            }
            const char c = *in++;
            const std::uint8_t value = kBase64.value[static_cast<Byte>(c)];
            if (value != kNoDigit) {
                padded_ = false;
                group_ = group_ << 6 | value;
                if (++digits_ == 4) out = EndGroup(out);
            } else if (c == '=' && digits_ >= 2) {
                // In "TQ==" the first "=" ends the group. The second finds digits_ at 0 and is
                // skipped, with padded_ still set, so a line end after it is still recognized.
                out = EndGroup(out);
                padded_ = true;
            } else if (padded_ && (c == '\r' || c == '\n')) {
                state_ = State::AfterBlock;
                // The LF of a CR LF pair may come only with the next piece, so LookAtLine has to
                // know that it belongs to this line end.
                afterCr_ = c == '\r';
                padded_ = false;
                held_.clear();
                lineStart_ = 0;
                break;
            }
        }
        return out;
    }

    // The bytes that the digits so far make up.
    char* EndGroup(char* out) {
        // Moves the digits to the top of the 24 bits. For "TQ", 19 << 6 | 16 is 1232, and shifted
        // by 12 it is 0x4D0000, so the one byte is "M". A single digit holds too few bits for a
        // byte and yields nothing.
        const std::uint32_t group = group_ << (24 - 6 * digits_);
        if (digits_ >= 2) *out++ = static_cast<char>(group >> 16);
        if (digits_ >= 3) *out++ = static_cast<char>(group >> 8);
        if (digits_ == 4) *out++ = static_cast<char>(group);
        group_ = 0;
        digits_ = 0;
        return out;
    }

    // Collects characters until the line can be judged. A character that proves it to be text
    // stays unread, so that Decode copies it after the held ones.
    char* LookAtLine(const char*& in, const char* end, char* out) {
        if (afterCr_ && *in == '\n') ++in;
        afterCr_ = false;
        for (; in != end; ++in) {
            const char c = *in;
            const bool empty = held_.size() == lineStart_;
            if (c == '\r' || c == '\n') {
                // The line end stays unread: after a padded line DecodeData needs it to reach
                // AfterBlock again, and in text it is part of the output.
                if (!empty) return TakeLine(out);
                if (held_.size() < kMaxHeldEnds) held_ += c;
                lineStart_ = held_.size();
            } else if (kBase64.value[static_cast<Byte>(c)] != kNoDigit || (c == '=' && !empty)) {
                held_ += c;
                // 128 is a multiple of four, so a line this long counts as data unless it looks
                // like a word.
                if (held_.size() - lineStart_ == kMaxHeldLine) {
                    ++in;
                    return TakeLine(out);
                }
            } else {
                state_ = State::Text;
                return Copy(held_, out);
            }
        }
        return out;
    }

    // "epilogue": small letters alone, but for the first. Encoded data hardly ever looks like that.
    static bool IsWord(std::string_view line) {
        // The line must not be empty, which both callers of TakeLine ensure.
        return std::all_of(line.begin() + 1, line.end(), [](char c) { return c >= 'a' && c <= 'z'; });
    }

    // Decides about a line that holds nothing but digits and padding.
    char* TakeLine(char* out) {
        const std::string held = std::move(held_);
        held_.clear();
        const std::string_view line = std::string_view(held).substr(lineStart_);
        // "TWFu" is data. "Hello" is text because of its five characters, and "Best" because it
        // looks like a word.
        state_ = line.size() % 4 == 0 && !IsWord(line) ? State::Data : State::Text;
        // Text gets the empty lines before it back, while between two blocks they are dropped.
        if (state_ == State::Text) return Copy(held, out);
        const char* in = line.data();
        return DecodeData(in, in + line.size(), out);
    }

    State state_ = State::Data;
    std::uint32_t group_ = 0;
    unsigned digits_ = 0;
    bool padded_ = false, afterCr_ = false;
    std::string held_; // empty lines, then from lineStart_ on the line that isn't decided yet
    std::size_t lineStart_ = 0;
};

// Copies up to the next "=", eight bytes at once, because it is seldom far.
void CopyToEquals(const char*& in, const char* end, char*& out) {
    constexpr std::uint64_t kOnes = 0x0101010101010101, kLow = 0x7F * kOnes;
    while (end - in >= 8) {
        std::uint64_t bytes;
        std::memcpy(&bytes, in, 8);
        // Stores all eight bytes even if an "=" is among them. So the output needs room for them,
        // and in place it must trail the input by at least eight bytes, or unread input would be
        // overwritten.
        std::memcpy(out, &bytes, 8);
        const std::uint64_t other = bytes ^ '=' * kOnes;
        // The sum sets a byte's top bit if any of its low seven bits is set, and it can't carry
        // into the next byte, as 0x7F + 0x7F is 0xFE. Only a byte that is zero in "other" keeps
        // its top bit clear.
        const std::uint64_t found = ~(((other & kLow) + kLow) | other | kLow); // the top bit of each "="
        // With the first "=" at index 2, little endian counts 23 zeros and big endian 16, and both
        // give 2. Without any "=" the count is 64, and all eight bytes are taken.
        const int bits =
            std::endian::native == std::endian::little ? std::countr_zero(found) : std::countl_zero(found);
        in += bits / 8;
        out += bits / 8;
        if (found != 0) return;
    }
    while (in != end && *in != '=') *out++ = *in++;
}

class QuotedPrintableDecoder final : public TransferDecoder {
public:
    std::size_t Decode(std::string_view raw, char* bytes) override {
        char* out = bytes;
        // Feeds the held "=" one character at a time until its meaning is clear. Run may fill
        // held_ again, which is why it gets a local copy.
        while (!held_.empty() && !raw.empty()) {
            held_ += raw.front();
            raw.remove_prefix(1);
            const std::string held = std::move(held_);
            held_.clear();
            out = Run(held, out);
        }
        return static_cast<std::size_t>(Run(raw, out) - bytes);
    }

    std::size_t Finish(char* bytes) override {
        // An "=" that only spaces follow joins the last line with nothing.
        const bool soft = held_.find_first_not_of(" \t\r", 1) == std::string::npos;
        // Anything else, such as "=4" at the very end, was no code and is kept literally. With an
        // empty held_ the search finds nothing either, so the result is 0.
        return soft ? 0 : static_cast<std::size_t>(Copy(held_, bytes) - bytes);
    }

private:
    // With more blanks than this after it, an "=" is taken literally, so a long run of spaces
    // can't be held without end.
    static constexpr std::size_t kMaxHeld = 100;

    char* Run(std::string_view raw, char* out) {
        const char* in = raw.data();
        const char* const end = in + raw.size();
        while (in != end) {
            if (*in != '=') {
                CopyToEquals(in, end, out);
                continue;
            }
            if (end - in >= 3) {
                if (const int byte = detail::ByteOfHex(in + 1); byte >= 0) {
                    *out++ = static_cast<char>(byte);
                    in += 3;
                    continue;
                }
            }
            const std::size_t length = SoftBreak({in, end});
            if (length == kOpen) {
                held_.assign(in, end);
                break;
            }
            if (length == 0) *out++ = *in++; // an "=" that was not encoded
            in += length;
        }
        return out;
    }

    static constexpr std::size_t kOpen = std::string_view::npos;

    // The length of a soft line break at the front, 0 when there is none, kOpen when what follows decides.
    static std::size_t SoftBreak(std::string_view raw) {
        // For "= \r\n" the blank is skipped and the result is 4. A lone CR counts as a line break
        // too, but at the end of the piece an LF may still follow.
        std::size_t at = 1;
        while (at < raw.size() && at < kMaxHeld && IsBlank(raw[at])) ++at;
        if (at == raw.size()) return kOpen;
        if (raw[at] == '\n') return at + 1;
        if (raw[at] == '\r') return at + 1 == raw.size() ? kOpen : raw[at + 1] == '\n' ? at + 2 : at + 1;
        // "=4" may become "=41" with the next piece, so it stays open, but "=x" is already
        // decided.
        return at == 1 && raw.size() == 2 && detail::kHexValue[static_cast<Byte>(raw[1])] >= 0 ? kOpen : 0;
    }

    std::string held_; // an "=" whose meaning the next piece decides, and what follows it
};

// Skips lines until "begin" or a line that can only be data, decodes until "end" or a line with
// the count 0, and ignores the rest.
class UuDecoder final : public TransferDecoder {
public:
    std::size_t Decode(std::string_view raw, char* bytes) override {
        char* out = bytes;
        while (!raw.empty() && state_ != State::Done) {
            // CR and LF each end a line. The empty line that this makes of a CR LF pair has no
            // effect in TakeLine.
            const std::size_t length =
                static_cast<std::size_t>(std::find_if(raw.begin(), raw.end(), IsLineEnd) - raw.begin());
            const std::string_view part = raw.substr(0, length);
            const bool ended = length < raw.size();
            raw.remove_prefix(ended ? length + 1 : length);
            if (ended && held_.empty()) {
                out = TakeLine(part, out);
                continue;
            }
            // Cuts overlong lines but keeps reading to their end, so the remainder isn't mistaken
            // for a line of its own.
            held_ += part.substr(0, kMaxLine - std::min(kMaxLine, held_.size()));
            if (!ended) break;
            out = TakeLine(held_, out);
            held_.clear();
        }
        return static_cast<std::size_t>(out - bytes);
    }

    std::size_t Finish(char* bytes) override {
        return state_ == State::Done ? 0 : static_cast<std::size_t>(TakeLine(held_, bytes) - bytes);
    }

private:
    enum class State { Before, Data, Done };
    static constexpr std::size_t kMaxLine = 128; // a data line has at most 85 characters

    static constexpr auto IsLineEnd = [](char c) { return c == '\r' || c == '\n'; };
    // Space and "`" both give 0. "M" gives 45, the count of a full line in common use.
    static unsigned ValueOf(char c) { return (static_cast<Byte>(c) - 32u) & 63; }
    static constexpr std::size_t DigitsFor(std::size_t count) { return (count + 2) / 3 * 4; }

    // Whether a line without "begin" before it can only be data: its length fits and all its digits are ones.
    static bool IsData(std::string_view line) {
        const unsigned count = line.empty() ? 0 : ValueOf(line[0]);
        // A count of 45 needs 60 digits, so the line must have exactly 61 characters.
        return count != 0 && line.size() == 1 + DigitsFor(count) &&
               std::all_of(line.begin(), line.end(), [](char c) { return c >= ' ' && c <= '`'; });
    }

    char* TakeLine(std::string_view line, char* out) {
        if (line.empty()) return out;
        if (state_ == State::Before) {
            const bool begin = StartsWithNoCase(line, "begin ");
            if (!begin && !IsData(line)) return out;
            state_ = State::Data;
            if (begin) return out;
        }
        const bool isDigit = line[0] >= ' ' && line[0] <= '`';
        if (const unsigned count = ValueOf(line[0]); isDigit && count > 0)
            return DecodeLine(line.substr(1), count, out);
        if (isDigit || EqualNoCase(Trim(line), "end")) state_ = State::Done;
        return out;
    }

    // A space is a digit too, so those that a mail server has removed at the end of the line are restored.
    // But no line decodes to more bytes than it has characters, or a body of short lines would grow without
    // limit.
    static char* DecodeLine(std::string_view digits, std::size_t count, char* out) {
        // The two more stand for the count character and the line end, so output decoded in place
        // can't overtake the input.
        count = std::min(count, digits.size() + 2);
        char padded[DigitsFor(63)];
        // Also keeps the loop from reading past the line. The copy fits, as it is shorter than the
        // at most 84 digits needed.
        if (digits.size() < DigitsFor(count)) {
            std::memset(padded, ' ', sizeof padded);
            digits.copy(padded, digits.size());
            digits = {padded, sizeof padded};
        }
        char* const end = out + count;
        for (const char* in = digits.data(); out < end; in += 4) {
            const unsigned group =
                ValueOf(in[0]) << 18 | ValueOf(in[1]) << 12 | ValueOf(in[2]) << 6 | ValueOf(in[3]);
            *out++ = static_cast<char>(group >> 16);
            if (out < end) *out++ = static_cast<char>(group >> 8);
            if (out < end) *out++ = static_cast<char>(group);
        }
        return out;
    }

    State state_ = State::Before;
    std::string held_; // the beginning of a line that the last piece cut
};

bool Encodes(TransferEncoding encoding) {
    return encoding == TransferEncoding::Base64 || encoding == TransferEncoding::QuotedPrintable ||
           encoding == TransferEncoding::Uuencode;
}

}

std::unique_ptr<TransferDecoder> MakeTransferDecoder(TransferEncoding encoding) {
    switch (encoding) {
        case TransferEncoding::Base64:
            return std::make_unique<Base64Decoder>();
        case TransferEncoding::QuotedPrintable:
            return std::make_unique<QuotedPrintableDecoder>();
        case TransferEncoding::Uuencode:
            return std::make_unique<UuDecoder>();
        default:
            return std::make_unique<CopyDecoder>();
    }
}

// Without a decoder, Read hands its calls straight to the raw stream.
DecodedInput::DecodedInput(TransferEncoding encoding, InputStream& raw)
    : raw_(raw), decoder_(Encodes(encoding) ? MakeTransferDecoder(encoding) : nullptr) {}

DecodedInput::DecodedInput(TransferEncoding encoding, std::unique_ptr<InputStream> raw)
    : DecodedInput(encoding, *raw) {
    // raw_ already refers to the stream, and moving the pointer leaves the stream itself where it
    // is.
    owned_ = std::move(raw);
}

// Large requests are decoded directly into the caller's buffer. Small ones are served from
// waiting_, because Next needs space for the margin and a useful piece behind it.
Result<std::size_t> DecodedInput::Read(char* data, std::size_t size) {
    if (!decoder_) return raw_.Read(data, size);
    // Needed because 0 otherwise means the end of the data.
    if (size == 0) return std::size_t{0};
    constexpr std::size_t kBlock = 16 * TransferDecoder::kMargin;
    if (at_ == waiting_.size()) {
        if (size >= kBlock) return Next(data, size);
        waiting_.resize(kBlock);
        const auto got = Next(waiting_.data(), waiting_.size());
        waiting_.resize(got ? *got : 0);
        at_ = 0;
        if (!got) return got;
    }
    const std::size_t count = waiting_.copy(data, size, at_);
    at_ += count;
    return count;
}

// Reads on while pieces decode to nothing, such as one of line breaks alone, since returning 0
// would look like the end. The size must be greater than kMargin.
Result<std::size_t> DecodedInput::Next(char* data, std::size_t size) {
    char* const raw = data + TransferDecoder::kMargin;
    while (!ended_) {
        const auto got = raw_.Read(raw, size - TransferDecoder::kMargin);
        if (!got) return got;
        // Set before Finish runs, so Finish is called once and later calls return 0.
        ended_ = *got == 0;
        const std::size_t count = ended_ ? decoder_->Finish(data) : decoder_->Decode({raw, *got}, data);
        if (count > 0) return count;
    }
    return std::size_t{0};
}

std::string DecodeTransfer(TransferEncoding encoding, std::string_view raw) {
    const auto decode = [&](TransferDecoder&& decoder) {
        // Decoders may store more bytes than they report, and Finish can still add held text, so
        // the buffer is larger than the input and is cut afterwards.
        std::string bytes(raw.size() + 2 * TransferDecoder::kMargin, '\0');
        std::size_t size = decoder.Decode(raw, bytes.data());
        size += decoder.Finish(bytes.data() + size);
        bytes.resize(size);
        return bytes;
    };
    switch (encoding) {
        case TransferEncoding::Base64:
            return decode(Base64Decoder());
        case TransferEncoding::QuotedPrintable:
            return decode(QuotedPrintableDecoder());
        case TransferEncoding::Uuencode:
            return decode(UuDecoder());
        default:
            return std::string(raw);
    }
}

}
