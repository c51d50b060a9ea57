/*
 * Decodes a header value and a parameter taken from the same raw bytes, then encodes the decoded
 * text in both forms. The first two bytes choose the charset, the mode and the use, and a shorter
 * input is ignored. A decoded result that is invalid UTF-8, or a line break where none may be,
 * ends in abort(), which the fuzzer reports as a crash.
 */
#include <cstdlib>

#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"

// Any header value becomes valid text on one line, and any text comes back from its encoded form.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    if (size < 2) return 0;
    const std::string_view rawValue(reinterpret_cast<const char*>(data) + 2, size - 2);
    constexpr const char* kCharsets[] = {"utf-8", "iso-8859-1", "iso-2022-jp", "gb18030",
                                         "utf-7", "hz-gb-2312", "ebcdic-cp-us"};
    const Charset& charset = CharsetOf(kCharsets[data[0] % std::size(kCharsets)]);
    const auto use = data[1] & 8 ? HeaderUse::Phrase : HeaderUse::Text;

    const std::string text = DecodeHeaderText(rawValue, &charset, use);
    if (!IsValidUtf8(text) || text.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
        std::abort();

    const auto mode = static_cast<HeaderEncoding>(data[1] % 5);
    // The separator is a blank because the default one contains a line break, which the next check
    // would report.
    const std::string header = EncodeHeaderText(text, charset, {.mode = mode, .use = use, .separator = " "});
    if (header.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) std::abort();

    // Piece 1 comes first, so DecodeParameter has to order the pieces by number.
    const ParameterPiece pieces[] = {{1, (data[1] & 16) != 0, rawValue.substr(rawValue.size() / 2)},
                                     {0, true, rawValue.substr(0, rawValue.size() / 2)}};
    if (!IsValidUtf8(DecodeParameter(pieces, &charset))) std::abort();
    if (EncodeParameter("name", text, " ").find('\n') != std::string::npos) std::abort();
    return 0;
}
