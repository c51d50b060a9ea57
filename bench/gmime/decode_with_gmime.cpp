// Decodes bodies and header words, and prints how long that takes beside GMime on the same bytes. Below 1.0
// is faster.

#include <gmime/gmime.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>

#include "message/charsets/HeaderText.h"
#include "message/charsets/TransferCoders.h"

using namespace mailer;

namespace {

// The unit in which both sides work: our reader is asked for up to this many decoded bytes at a
// time, while GMime is handed this many encoded bytes per step.
constexpr std::size_t kBlock = 65536;

// The best of several rounds, so that whatever else the machine does counts little.
template <class Work>
double Seconds(Work work) {
    // Starts above any real round, so the first round replaces it.
    double best = 1e9;
    for (int round = 0; round < 15; ++round) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Encodes the bytes once, so that both decoders get identical input. The printed rate counts
// encoded bytes, because it divides the size of raw and not that of the decoded text.
void CompareBody(const char* label, TransferEncoding encoding, GMimeContentEncoding theirs,
                 const std::string& bytes) {
    const std::string raw = EncodeTransfer(encoding, bytes);
    // g_mime_encoding_step takes no output size, so the buffer must be large enough for whatever a
    // block decodes to.
    std::string buffer(kBlock * 2, '\0');
    std::size_t ourSize = 0, theirSize = 0;
    const double ourTime = Seconds([&] {
        StringInput input(raw);
        DecodedInput decoded(encoding, input);
        // Reset in the work itself, because Seconds runs it 15 times and the sum would otherwise
        // cover all the rounds and never equal GMime's.
        ourSize = 0;
        while (const std::size_t count = decoded.Read(buffer.data(), kBlock).ValueOr(0)) ourSize += count;
    });
    const double theirTime = Seconds([&] {
        // The state carries a Base64 group or an escape that a block's end cuts in two over to the
        // next step, so it is set up once per round and not per block.
        GMimeEncoding state;
        g_mime_encoding_init_decode(&state, theirs);
        theirSize = 0;
        for (std::size_t at = 0; at < raw.size(); at += kBlock)
            theirSize += g_mime_encoding_step(&state, raw.data() + at, std::min(kBlock, raw.size() - at),
                                              buffer.data());
    });
    std::printf("%-26s %6.0f MB/s, %.2f of GMime's time%s\n", label,
                static_cast<double>(raw.size()) / ourTime / 1e6, ourTime / theirTime,
                ourSize == theirSize ? "" : " (sizes differ)");
}

// One header word decodes too quickly for the clock, so a round repeats it. A round of 0.004 s,
// for example, is 0.004 / 20,000 * 1e9 = 200 ns per call.
void CompareHeader(const char* label, const char* value) {
    constexpr int kRounds = 20'000;
    // Both sides add to this sum and the output depends on it, so the compiler cannot drop the
    // decoding as unused. It stays zero only when both give empty text.
    std::size_t size = 0;
    const double ourTime = Seconds([&] {
        for (int i = 0; i < kRounds; ++i) size += DecodeHeaderText(value).size();
    });
    const double theirTime = Seconds([&] {
        for (int i = 0; i < kRounds; ++i) {
            // GMime needs two calls, unfolding and then decoding, where DecodeHeaderText gets the
            // folded value directly. Both strings belong to the caller, so freeing them is part of
            // the measured time.
            char* unfolded = g_mime_utils_header_unfold(value);
            char* text = g_mime_utils_header_decode_text(nullptr, unfolded);
            size += std::strlen(text);
            g_free(text);
            g_free(unfolded);
        }
    });
    std::printf("%-26s %6.0f ns,   %.2f of GMime's time%s\n", label, ourTime / kRounds * 1e9,
                ourTime / theirTime, size == 0 ? " (nothing)" : "");
}

}

int main() {
    g_mime_init();
    constexpr std::size_t kSize = 8'000'000;
    std::string binary, german, russian;
    // A linear congruential generator whose unsigned arithmetic wraps at 32 bits. The fixed seed
    // gives the same bytes in each run, and the top byte is taken because the low bits repeat
    // after short periods.
    for (std::uint32_t seed = 1; binary.size() < kSize; seed = seed * 1664525 + 1013904223)
        binary += static_cast<char>(seed >> 24);
    while (german.size() < kSize)
        german += "Zwölf Boxkämpfer jagen Viktor quer über den großen Sylter Deich.\r\n";
    while (russian.size() < kSize) russian += "Съешь же ещё этих мягких французских булок.\r\n";

    CompareBody("Base64", TransferEncoding::Base64, GMIME_CONTENT_ENCODING_BASE64, binary);
    CompareBody("quoted-printable, German", TransferEncoding::QuotedPrintable,
                GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE, german);
    CompareBody("quoted-printable, Russian", TransferEncoding::QuotedPrintable,
                GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE, russian);
    CompareHeader("plain subject", "Minutes of the last meeting, and what comes next");
    CompareHeader("Q word", "=?utf-8?Q?Gr=C3=BC=C3=9Fe_aus_M=C3=BCnchen?= and more");
    // The value is folded between its two encoded words, so this case includes the unfolding and
    // the joining of neighbours.
    CompareHeader("two B words", "=?utf-8?B?0J/RgNC40LLQtdGCINC80LjRgA==?=\r\n =?utf-8?B?0J/RgNC40LLQtdGC?=");
    CompareHeader("KOI8-R word", "=?koi8-r?B?89/F29g=?=");
    CompareHeader("ISO-2022-JP word", "=?iso-2022-jp?B?GyRCJUYlOSVIGyhC?=");
}
