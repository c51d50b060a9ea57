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

// What a Content-Transfer-Encoding value means; quotes, comments and anything after the first word do not
// count. An unknown or missing one is EightBit: the body is taken as it stands.
TransferEncoding TransferEncodingOf(std::string_view rawValue);

// The name that is written into headers.
std::string_view NameOf(TransferEncoding encoding);

// False for BinHex and yEnc: such a body can only be shown or saved as it stands.
constexpr bool CanDecode(TransferEncoding encoding) {
    return encoding != TransferEncoding::BinHex && encoding != TransferEncoding::YEnc;
}

// Undoes a transfer encoding, piece by piece. It never fails: what no encoder would have written is skipped
// (Base64) or kept as it stands (quoted-printable), and the data around it comes out whole.
//
//   Base64            Blanks and stray characters do not count, groups go on across lines. Text after the
//                     padding, which mailing lists append, comes out as text; further Base64 lines are
//                     decoded.
//   quoted-printable  Line ends and blanks before them come out as they stand.
//   uuencode          The data between "begin" and "end", or from the first line that can only be data.
class TransferDecoder {
public:
    // No piece gives more than this beyond its own size.
    static constexpr std::size_t kMargin = 256;

    virtual ~TransferDecoder() = default;

    // Decodes the next piece into `bytes`, which has room for raw.size() + kMargin, and gives the number of
    // bytes written. `raw` may lie in the same buffer when it begins kMargin or more behind `bytes`.
    virtual std::size_t Decode(std::string_view raw, char* bytes) = 0;
    // Says that nothing more follows; gives up to kMargin last bytes.
    virtual std::size_t Finish(char* bytes) = 0;
};

std::unique_ptr<TransferDecoder> MakeTransferDecoder(TransferEncoding encoding);

// A body as it reads once decoded. Large reads (64 kB, say) decode in place, in the caller's buffer.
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
    std::string waiting_; // decoded for small reads, from at_ on not handed out yet
    std::size_t at_ = 0;
    bool ended_ = false;
};

std::string DecodeTransfer(TransferEncoding encoding, std::string_view raw);

struct TransferEncoderOptions {
    // The last line ends like the others.
    bool finalLineEnd = true;
    // For uuencode: with a name the lines stand between "begin" and "end". ASCII, without line ends.
    std::string fileName = {};
};

// Encodes what is written to it into `target`, in lines of at most 76 characters that end in CR LF. Finish()
// writes the last line, and leaves the target open for what follows. Encodings that can't be written here
// (BinHex, yEnc) and those that encode nothing pass the bytes on as they are.
std::unique_ptr<OutputStream> MakeTransferEncoder(TransferEncoding encoding, OutputStream& target,
                                                  TransferEncoderOptions options = {});

std::string EncodeTransfer(TransferEncoding encoding, std::string_view bytes,
                           TransferEncoderOptions options = {});

}
