#pragma once

#include <string_view>

namespace mailer::detail {

inline constexpr std::string_view kBase64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Decodes whole blocks of uninterrupted Base64 digits and advances both pointers. It may leave less than a
// block, or everything if the processor lacks the instructions. It may write up to 4 bytes past `out`.
void DecodeBase64Blocks(const char*& in, const char* end, char*& out);

}
