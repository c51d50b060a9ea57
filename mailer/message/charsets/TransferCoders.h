#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/NameTable.h"
#include "core/base/Streams.h"

// The transfer encodings of message bodies.
namespace mailer {

enum class TransferEncoding : std::uint8_t {
    SevenBit,
    EightBit,
    Binary,
    Base64,
    QuotedPrintable,
    Uuencode,
    BinHex,
    YEnc
};

constexpr auto kTransferEncodings = MakeNameTable<TransferEncoding>({
    {"7bit", TransferEncoding::SevenBit},
    {"7-bit", TransferEncoding::SevenBit},
    {"8bit", TransferEncoding::EightBit},
    {"8-bit", TransferEncoding::EightBit},
    {"binary", TransferEncoding::Binary},
    {"base64", TransferEncoding::Base64},
    {"quoted-printable", TransferEncoding::QuotedPrintable},
    {"uuencode", TransferEncoding::Uuencode},
    {"x-uuencode", TransferEncoding::Uuencode},
    {"uue", TransferEncoding::Uuencode},
    {"x-uue", TransferEncoding::Uuencode},
    {"uucode", TransferEncoding::Uuencode},
    {"x-uucode", TransferEncoding::Uuencode},
    {"binhex", TransferEncoding::BinHex},
    {"yenc", TransferEncoding::YEnc},
    {"x-yenc", TransferEncoding::YEnc},
});

// Parses a Content-Transfer-Encoding value, ignoring quotes, comments and everything after the first word. An
// unknown or missing value is EightBit, so the body is used unchanged.
TransferEncoding TransferEncodingOf(std::string_view rawValue);

// Returns the name that is written into headers.
std::string_view NameOf(TransferEncoding encoding);

// False for BinHex and yEnc, whose bodies can only be shown or saved undecoded.
constexpr bool CanDecode(TransferEncoding encoding) {
    return encoding != TransferEncoding::BinHex && encoding != TransferEncoding::YEnc;
}

// Decodes a transfer encoding piece by piece. It never fails: invalid input is skipped (Base64) or kept
// (quoted-printable), and the data around it is preserved.
//
//   Base64            Spaces and invalid characters are ignored. Text after the padding, which mailing lists
//                     append, is kept as text; further Base64 lines are decoded.
//   quoted-printable  Line ends and the spaces before them are kept.
//   uuencode          Decodes from "begin", or from the first line that can only be data, to "end".
class TransferDecoder {
public:
    // The output of one call exceeds its input by at most this many bytes.
    static constexpr std::size_t kMargin = 256;

    virtual ~TransferDecoder() = default;

    // Decodes the next piece into `bytes`, which must have space for raw.size() + kMargin, and returns the
    // number of bytes written. `raw` may be in the same buffer if it starts at least kMargin after `bytes`.
    virtual std::size_t Decode(std::string_view raw, char* bytes) = 0;
    // Ends the input. Writes up to kMargin remaining bytes and returns their number.
    virtual std::size_t Finish(char* bytes) = 0;
};

std::unique_ptr<TransferDecoder> MakeTransferDecoder(TransferEncoding encoding);

// A stream that decodes a body. Large reads, such as 64 kB, are decoded in the caller's buffer.
class DecodedInput final : public InputStream {
public:
    DecodedInput(TransferEncoding encoding, std::unique_ptr<InputStream> raw);
    // Does not own the raw stream.
    DecodedInput(TransferEncoding encoding, InputStream& raw);

    Result<std::size_t> Read(char* data, std::size_t size) override;

private:
    Result<std::size_t> Next(char* data, std::size_t size);

    std::unique_ptr<InputStream> owned_;
    InputStream& raw_;
    std::unique_ptr<TransferDecoder> decoder_;
    std::string waiting_; // Decoded for small reads; the bytes from at_ on are still unread.
    std::size_t at_ = 0;
    bool ended_ = false;
};

std::string DecodeTransfer(TransferEncoding encoding, std::string_view raw);

struct TransferEncoderOptions {
    // Whether the last line ends with CR LF.
    bool finalLineEnd = true;
    // For uuencode: if set, the data is enclosed in "begin" and "end" lines.
    std::string fileName = {};
};

// Returns a stream that encodes into `target`, in CR LF lines of at most 76 characters. Finish() writes the
// last line and leaves the target open. BinHex, yEnc and the identity encodings pass the bytes through.
std::unique_ptr<OutputStream> MakeTransferEncoder(TransferEncoding encoding, OutputStream& target,
                                                  TransferEncoderOptions options = {});

std::string EncodeTransfer(TransferEncoding encoding, std::string_view bytes,
                           TransferEncoderOptions options = {});

}
