#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/StoredFiles.h"

// The user's own text files. Their charset is a name that FindCharset knows, or one of these.
namespace mailer {

inline constexpr std::string_view kUtf16Little = "unicode", kUtf16Big = "unicodeFFFE";
inline constexpr std::string_view kUtf8 = "utf-8", kUtf7 = "utf-7";

struct DecodedText {
    std::string text;
    std::string charset;
    bool hasMark = false;   // The file begins with a byte order mark.
    bool isComplete = true; // If false, bytes that are invalid in the charset were replaced.
};

// A byte order mark overrides `charset`. Without either, a file with zero bytes is UTF-16, and any other is
// UTF-8 if that is valid, or else in the legacy code page.
DecodedText DecodeTextFile(std::string_view bytes, std::string_view charset = {});
// Returns nothing if the charset lacks one of the characters. Only Unicode charsets get a mark.
std::optional<std::string> EncodeTextFile(std::string_view text, std::string_view charset, bool withMark);

// Writes a new file beside the old one, syncs it and renames it. It follows a symbolic link, keeps the
// permissions, and refuses a write-protected file. A crash may leave a file named "jox*.tmp".
Status ReplaceTextFile(StoredFiles& files, const std::filesystem::path& path, std::string_view bytes);

}
