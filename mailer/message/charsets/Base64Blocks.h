#pragma once

#include <string_view>

namespace mailer::detail {

inline constexpr std::string_view kBase64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Decodes Base64 digits in blocks for as long as nothing else stands between them, and moves both positions
// on. Less than a block may be left, or everything where the processor has no instructions for it. Writes up
// to 4 bytes behind `out`.
void DecodeBase64Blocks(const char*& in, const char* end, char*& out);

}
