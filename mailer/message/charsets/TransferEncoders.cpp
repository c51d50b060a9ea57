/*
 * Writes bytes as Base64, quoted-printable or uuencoded text, or unchanged, to another stream. The
 * caller passes data to Write in pieces of any size and then calls Finish once, as an incomplete
 * last line stays in the encoder until then. Line ends are written before the next line rather
 * than after each one, so Finish can decide whether the text ends with one. No encoder finishes
 * its target, and the target must outlive it. TransferEncodingOf and NameOf translate between
 * header values and the enumeration.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "crypto/Hash.h"
#include "message/charsets/Base64Blocks.h"
#include "message/charsets/MimeCoder.h"
#include "message/charsets/TransferCoders.h"

namespace mailer {

namespace {

constexpr std::string_view kLineEnd = "\r\n";

class CopyEncoder final : public OutputStream {
public:
    CopyEncoder(OutputStream& target, bool finalLineEnd) : target_(target), finalLineEnd_(finalLineEnd) {}
    Status Write(std::string_view bytes) override { return target_.Write(bytes); }
    Status Finish() override { return finalLineEnd_ ? target_.Write(kLineEnd) : Status(); }

private:
    OutputStream& target_;
    bool finalLineEnd_;
};

// Base64 and uuencode: lines of a fixed number of bytes, encoded in blocks of many lines.
class LineEncoder : public OutputStream {
public:
    Status Write(std::string_view bytes) override {
        std::string lines;
        if (!rest_.empty()) {
            const std::size_t missing = std::min(lineBytes_ - rest_.size(), bytes.size());
            rest_ += bytes.substr(0, missing);
            bytes.remove_prefix(missing);
            // Still not a full line, so all of the input is in rest_ and there is nothing to
            // write.
            if (rest_.size() < lineBytes_) return {};
            AddLine(lines, rest_);
            rest_.clear();
        }
        while (bytes.size() >= lineBytes_) {
            const std::size_t count = std::min(bytes.size() / lineBytes_, kBlockLines);
            // Each line needs its digits, two characters for the line end and one for the count
            // that uuencode puts in front: 75 for 54 bytes.
            lines.reserve(lines.size() + count * (lineBytes_ / 3 * 4 + 3));
            for (std::size_t i = 0; i < count; ++i) AddLine(lines, bytes.substr(i * lineBytes_, lineBytes_));
            if (auto written = target_.Write(lines); !written) return written;
            lines.clear();
            bytes.remove_prefix(count * lineBytes_);
        }
        rest_ += bytes;
        // Not empty only if the completed rest_ was the one full line; otherwise the loop has
        // already written it along with the first block.
        return lines.empty() ? Status() : target_.Write(lines);
    }

    Status Finish() override {
        std::string lines;
        if (!rest_.empty()) AddLine(lines, rest_);
        rest_.clear();
        // Resetting any_ here lets a further use of the encoder start without a line end. AddLine
        // must come first, because it sets any_.
        AddEnd(lines, std::exchange(any_, false));
        return target_.Write(lines);
    }

protected:
    LineEncoder(OutputStream& target, std::size_t lineBytes) : target_(target), lineBytes_(lineBytes) {}

    virtual void AddDigits(std::string& text, std::string_view line) = 0;
    virtual void AddEnd(std::string& text, bool afterLine) = 0;

private:
    // Limits the memory for a large Write: with lines of 54 bytes, a block covers 27,648 bytes of
    // input.
    static constexpr std::size_t kBlockLines = 512;

    void AddLine(std::string& text, std::string_view line) {
        if (any_) text += kLineEnd;
        any_ = true;
        AddDigits(text, line);
    }

    OutputStream& target_;
    std::size_t lineBytes_;
    std::string rest_; // less than a line
    bool any_ = false; // a line precedes, and its end is not written yet
};

class Base64Encoder final : public LineEncoder {
public:
    Base64Encoder(OutputStream& target, bool finalLineEnd)
        : LineEncoder(target, 54), finalLineEnd_(finalLineEnd) {}

private:
    // Two digits for every twelve bits.
    static constexpr auto kPairs = [] {
        std::array<std::array<char, 2>, 4096> pairs{};
        for (unsigned i = 0; i < 4096; ++i)
            pairs[i] = {detail::kBase64Digits[i >> 6], detail::kBase64Digits[i & 63]};
        return pairs;
    }();

    void AddDigits(std::string& text, std::string_view line) override {
        const std::size_t whole = line.size() / 3 * 3;
        char digits[72];
        char* out = digits;
        const auto* in = reinterpret_cast<const unsigned char*>(line.data());
        for (std::size_t i = 0; i < whole; i += 3, in += 3, out += 4) {
            // "Man" is 4D 61 6E. The first twelve bits, 0x4D6, give 19 and 22, "TW", and the other
            // twelve, 0x16E, give 5 and 46, "Fu".
            std::memcpy(out, kPairs[static_cast<unsigned>(in[0] << 4 | in[1] >> 4)].data(), 2);
            std::memcpy(out + 2, kPairs[static_cast<unsigned>((in[1] & 15) << 8 | in[2])].data(), 2);
        }
        text.append(digits, static_cast<std::size_t>(out - digits));
        // One or two bytes can be left only in the last line, since full lines divide evenly.
        if (whole < line.size()) text += crypto::Base64(line.substr(whole));
    }
    void AddEnd(std::string& text, bool afterLine) override {
        if (afterLine && finalLineEnd_) text += kLineEnd;
    }

    bool finalLineEnd_;
};

class UuEncoder final : public LineEncoder {
public:
    UuEncoder(OutputStream& target, TransferEncoderOptions options)
        : LineEncoder(target, 45), options_(std::move(options)) {
        // A line break in the name would otherwise end the "begin" line early. This comes before
        // the name is encoded, which would hide such characters.
        for (char& c : options_.fileName)
            if (static_cast<unsigned char>(c) < ' ') c = '_';
        const bool isPlain = std::ranges::none_of(
            options_.fileName, [](char c) { return static_cast<unsigned char>(c) >= 127; });
        // A plain name that contains "=?" is encoded as well, so that it isn't read as an encoded
        // word itself.
        if (!isPlain || options_.fileName.find("=?") != std::string::npos)
            options_.fileName = "=?utf-8?B?" + crypto::Base64(options_.fileName) + "?=";
    }

private:
    void AddDigits(std::string& text, std::string_view line) override {
        AddBegin(text);
        text += UUCoder.Digit(static_cast<unsigned>(line.size()));
        text += UUCoder.EncodeString(line);
    }
    void AddEnd(std::string& text, bool afterLine) override {
        const bool named = !options_.fileName.empty();
        // Without any data no line has written the "begin" yet, so an empty file with a name still
        // gets its frame.
        AddBegin(text);
        // With a name, the last data line needs its end in any case, because the "`" line, with
        // the count 0, follows. Without a name there is neither "begin" nor "end".
        if (afterLine && (named || options_.finalLineEnd)) text += kLineEnd;
        if (!named) return;
        text += "`\r\nend";
        if (options_.finalLineEnd) text += kLineEnd;
    }
    void AddBegin(std::string& text) {
        if (!begun_ && !options_.fileName.empty()) text += "begin 644 " + options_.fileName + "\r\n";
        begun_ = true;
    }

    TransferEncoderOptions options_;
    bool begun_ = false;
};

// Builds one output line at a time in line_, while finished lines go to the target. A CR waits for
// the next character, because only CR LF is a line break; a lone CR or LF is encoded.
class QuotedPrintableEncoder final : public OutputStream {
public:
    QuotedPrintableEncoder(OutputStream& target, bool finalLineEnd)
        : target_(target), finalLineEnd_(finalLineEnd) {}

    Status Write(std::string_view bytes) override {
        std::string text;
        text.reserve(bytes.size() + bytes.size() / 4 + 80);
        for (char c : bytes) Take(text, c);
        return target_.Write(text);
    }

    Status Finish() override {
        std::string text;
        // The waiting CR comes after the characters in line_, so it must be added before the line
        // is written.
        if (afterCr_) AddEncoded(text, '\r');
        ProtectLastBlank(text);
        text.append(line_, length_);
        if (finalLineEnd_) text += kLineEnd;
        length_ = lastItem_ = 0;
        afterCr_ = false;
        return target_.Write(text);
    }

private:
    static constexpr std::size_t kMaxLine = 76;

    void Take(std::string& text, char c) {
        if (afterCr_) {
            afterCr_ = false;
            // An empty first line is easily lost on the way.
            if (c == '\n' && (anyLine_ || length_ > 0)) {
                ProtectLastBlank(text);
                EndLine(text, "\r\n");
                return;
            }
            // Here c is encoded even if it is a plain letter, and this also covers a second CR.
            AddEncoded(text, '\r');
            AddEncoded(text, c);
        } else if (c == '\r') {
            // Nothing is put out yet: the next character, perhaps from the next Write, or Finish
            // decides.
            afterCr_ = true;
        } else if ((c > ' ' && c < 127 && c != '=') || (c == ' ' && !AfterFrom())) {
            AddPlain(text, c);
        } else {
            AddEncoded(text, c);
        }
    }

    // Mailboxes in one file take a line that begins with "From " for the next message.
    bool AfterFrom() const { return length_ == 4 && std::memcmp(line_, "From", 4) == 0; }

    void AddPlain(std::string& text, char c) {
        if (length_ == kMaxLine) SoftBreak(text);
        lastItem_ = length_;
        line_[length_++] = c;
    }
    void AddEncoded(std::string& text, char c) {
        constexpr char digits[] = "0123456789ABCDEF";
        // An encoded item ends at column 75 at the latest, which leaves space for the "=" of a
        // soft break.
        if (length_ >= kMaxLine - 3) SoftBreak(text);
        lastItem_ = length_;
        line_[length_++] = '=';
        line_[length_++] = digits[static_cast<unsigned char>(c) >> 4];
        line_[length_++] = digits[c & 15];
    }
    // Spaces at the end of a line get lost on the way.
    void ProtectLastBlank(std::string& text) {
        // Checking for spaces is enough, as tabs are always encoded. Before a soft break no
        // protection is needed, because the line then ends with "=".
        if (length_ == 0 || line_[length_ - 1] != ' ') return;
        --length_;
        AddEncoded(text, ' ');
    }

    void SoftBreak(std::string& text) {
        // A full line has no space for its "=", so the last item goes to the next one.
        char item[3];
        // After 76 plain characters a further one moves the 76th to the next line, so 75 and the
        // "=" go out. A shorter line still has space, and nothing moves.
        const std::size_t size = length_ == kMaxLine ? length_ - lastItem_ : 0;
        std::memcpy(item, line_ + length_ - size, size);
        length_ -= size;
        EndLine(text, "=\r\n");
        std::memcpy(line_, item, size);
        length_ = size;
    }
    void EndLine(std::string& text, std::string_view end) {
        text.append(line_, length_);
        text += end;
        length_ = lastItem_ = 0;
        anyLine_ = true;
    }

    OutputStream& target_;
    bool finalLineEnd_, afterCr_ = false, anyLine_ = false;
    char line_[kMaxLine];
    std::size_t length_ = 0, lastItem_ = 0;
};

// NameOf uses the enumeration value as the index, so the order must be that of TransferEncoding.
constexpr std::string_view kNames[] = {"7bit",     "8bit",   "binary", "base64", "quoted-printable",
                                       "uuencode", "binhex", "x-yenc"};

}

TransferEncoding TransferEncodingOf(std::string_view rawValue) {
    // If there is nothing but blanks and quotes, the search returns npos, and min turns this into
    // the length, so the value becomes empty.
    const std::size_t begin = std::min(rawValue.find_first_not_of(" \t\r\n\""), rawValue.size());
    rawValue.remove_prefix(begin);
    // Parameters and comments after the name are cut off: "base64 (text)" is looked up as
    // "base64". Unknown names count as 8bit, which is passed on unchanged.
    return kTransferEncodings.FindOr(rawValue.substr(0, rawValue.find_first_of(" \t\r\n\";(")),
                                     TransferEncoding::EightBit);
}

std::string_view NameOf(TransferEncoding encoding) { return kNames[static_cast<std::size_t>(encoding)]; }

// The file name matters for uuencode alone; the others take just finalLineEnd from the options.
std::unique_ptr<OutputStream> MakeTransferEncoder(TransferEncoding encoding, OutputStream& target,
                                                  TransferEncoderOptions options) {
    switch (encoding) {
        case TransferEncoding::Base64:
            return std::make_unique<Base64Encoder>(target, options.finalLineEnd);
        case TransferEncoding::QuotedPrintable:
            return std::make_unique<QuotedPrintableEncoder>(target, options.finalLineEnd);
        case TransferEncoding::Uuencode:
            return std::make_unique<UuEncoder>(target, std::move(options));
        default:
            return std::make_unique<CopyEncoder>(target, options.finalLineEnd);
    }
}

std::string EncodeTransfer(TransferEncoding encoding, std::string_view bytes,
                           TransferEncoderOptions options) {
    std::string text;
    StringOutput target(text);
    const auto encoder = MakeTransferEncoder(encoding, target, std::move(options));
    // Writing into memory does not fail.
    static_cast<void>(encoder->Write(bytes));
    static_cast<void>(encoder->Finish());
    return text;
}

}
