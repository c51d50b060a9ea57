#include "message/charsets/Base64Blocks.h"

#if defined(__x86_64__)
#include <tmmintrin.h>

namespace mailer::detail {

namespace {

const bool kHasShuffles = __builtin_cpu_supports("ssse3");

// Sixteen digits become twelve bytes. The two halves of each character choose a bit each from a table; a
// character is a digit when the two have no bit in common. A third table holds the distance between a digit
// and its value, which is the same for all characters with one upper half ("/" apart).
__attribute__((target("ssse3"))) void DecodeWithShuffles(const char*& in, const char* end, char*& out) {
    const __m128i lowBits = _mm_setr_epi8(0x15, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x13,
                                          0x1A, 0x1B, 0x1B, 0x1B, 0x1A);
    const __m128i highBits = _mm_setr_epi8(0x10, 0x10, 0x01, 0x02, 0x04, 0x08, 0x04, 0x08, 0x10, 0x10, 0x10,
                                           0x10, 0x10, 0x10, 0x10, 0x10);
    const __m128i distances = _mm_setr_epi8(0, 16, 19, 4, -65, -65, -71, -71, 0, 0, 0, 0, 0, 0, 0, 0);
    const __m128i order = _mm_setr_epi8(2, 1, 0, 6, 5, 4, 10, 9, 8, 14, 13, 12, -1, -1, -1, -1);
    const __m128i half = _mm_set1_epi8(0x0F), slash = _mm_set1_epi8('/');
    for (; end - in >= 16; in += 16, out += 12) {
        const __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
        const __m128i high = _mm_and_si128(_mm_srli_epi32(text, 4), half);
        const __m128i foreign = _mm_and_si128(_mm_shuffle_epi8(lowBits, _mm_and_si128(text, half)),
                                              _mm_shuffle_epi8(highBits, high));
        if (_mm_movemask_epi8(_mm_cmpeq_epi8(foreign, _mm_setzero_si128())) != 0xFFFF) return;
        const __m128i distance = _mm_shuffle_epi8(distances, _mm_add_epi8(high, _mm_cmpeq_epi8(text, slash)));
        const __m128i values = _mm_add_epi8(text, distance);
        const __m128i pairs = _mm_maddubs_epi16(values, _mm_set1_epi32(0x01400140));
        const __m128i groups = _mm_madd_epi16(pairs, _mm_set1_epi32(0x00011000));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(groups, order));
    }
}

}

void DecodeBase64Blocks(const char*& in, const char* end, char*& out) {
    if (kHasShuffles) DecodeWithShuffles(in, end, out);
}

}

#else

namespace mailer::detail {
void DecodeBase64Blocks(const char*&, const char*, char*&) {}
}

#endif
