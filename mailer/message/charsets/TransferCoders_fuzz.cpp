#include <cstdlib>
#include <vector>

#include "message/charsets/TransferCoders.h"

// Whatever the pieces a body comes in, it decodes to the same bytes; and what is encoded comes back whole.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    if (size < 2) return 0;
    const std::string_view raw(reinterpret_cast<const char*>(data) + 2, size - 2);
    constexpr TransferEncoding kEncodings[] = {TransferEncoding::Base64, TransferEncoding::QuotedPrintable,
                                               TransferEncoding::Uuencode};
    const TransferEncoding encoding = kEncodings[data[0] % 3];
    const std::size_t step = data[1] + 1u;

    const std::string whole = DecodeTransfer(encoding, raw);
    const auto decoder = MakeTransferDecoder(encoding);
    std::string pieces;
    for (std::string_view rest = raw; !rest.empty(); rest.remove_prefix(std::min(step, rest.size()))) {
        // In place, as near as it may be, and no larger than promised.
        const std::string_view piece = rest.substr(0, step);
        std::vector<char> buffer(piece.size() + TransferDecoder::kMargin);
        piece.copy(buffer.data() + TransferDecoder::kMargin, piece.size());
        pieces.append(buffer.data(), decoder->Decode({buffer.data() + TransferDecoder::kMargin, piece.size()},
                                                     buffer.data()));
    }
    std::vector<char> last(TransferDecoder::kMargin);
    pieces.append(last.data(), decoder->Finish(last.data()));
    if (pieces != whole) std::abort();

    const std::string text = EncodeTransfer(encoding, raw, {.finalLineEnd = false, .fileName = "x"});
    if (DecodeTransfer(encoding, text) != raw) std::abort();
    return 0;
}
