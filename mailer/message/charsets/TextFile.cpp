/*
 * Reads and writes text files in Unicode or legacy charsets. Decoding settles the charset first,
 * by mark, then by the given name, then by the bytes, converts the text to UTF-8 and removes the
 * mark last. It also reports whether the conversion lost anything, so that a caller can tell
 * before writing the text back. Replacing a file is a separate step that takes finished bytes and
 * goes through a temporary file.
 */
#include "message/charsets/TextFile.h"

#include <unicode/ucnv.h>
#include <unistd.h>

#include <cerrno>
#include <random>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/charsets/CharsetNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kMark = "\xEF\xBB\xBF";

bool IsUtf16(std::string_view charset) { return charset == kUtf16Little || charset == kUtf16Big; }

std::string StandardName(std::string_view charset) {
    // Big-endian has to be tested first, because the prefix test below would also accept
    // "utf-16be". Plain "utf-16" counts as little-endian.
    if (EqualNoCase(charset, kUtf16Big) || EqualNoCase(charset, "utf-16be")) return std::string(kUtf16Big);
    if (EqualNoCase(charset, kUtf16Little) || StartsWithNoCase(charset, "utf-16"))
        return std::string(kUtf16Little);
    return ToLowerAscii(charset);
}

std::string Convert(std::string_view bytes, const char* from, const char* to) {
    UErrorCode status = U_ZERO_ERROR;
    // The worst case is UTF-7, where a lone "~" grows from one byte to the five of "+AH4-". If the
    // conversion fails, the result is empty.
    std::string converted(bytes.size() * 5 + 8, '\0');
    const std::int32_t size =
        ucnv_convert(to, from, converted.data(), std::int32_t(converted.size()),
                     bytes.empty() ? "" : bytes.data(), std::int32_t(bytes.size()), &status);
    converted.resize(U_SUCCESS(status) ? std::size_t(size) : 0);
    return converted;
}

std::string Detect(std::string_view bytes) {
    // ASCII text in UTF-16 has a zero in every second byte, while text in 8-bit charsets has none.
    if (bytes.find('\0') != bytes.npos) return std::string(kUtf16Little);
    const Charset* legacy = IsValidUtf8(bytes) ? nullptr : FindCharsetByCodePage(LegacyCodePage());
    return legacy ? legacy->Name() : std::string(kUtf8);
}

}

DecodedText DecodeTextFile(std::string_view bytes, std::string_view charset) {
    DecodedText result{.text = {},
                       .charset = bytes.starts_with("\xFF\xFE")   ? std::string(kUtf16Little)
                                  : bytes.starts_with("\xFE\xFF") ? std::string(kUtf16Big)
                                  : bytes.starts_with(kMark)      ? std::string(kUtf8)
                                  : charset.empty()               ? Detect(bytes)
                                                                  : StandardName(charset)};
    if (IsUtf16(result.charset)) {
        result.text = Convert(bytes, result.charset == kUtf16Big ? "UTF-16BE" : "UTF-16LE", "UTF-8");
        // Encoding the text again shows any loss, such as an odd last byte. The text still
        // contains its mark here, so none is added, and the mark must not be removed before this
        // comparison.
        result.isComplete = EncodeTextFile(result.text, result.charset, false) == bytes;
    } else if (result.charset == kUtf7) {
        result.text = Convert(bytes, "UTF-7", "UTF-8");
        // UTF-7 can spell the same text in several ways, so comparing the bytes would prove
        // nothing. A replacement character is taken as the sign of loss, even if the file itself
        // contained one.
        result.isComplete = result.text.find("\xEF\xBF\xBD") == result.text.npos;
    } else if (result.charset == kUtf8) {
        result.text = CleanUtf8(bytes);
        result.isComplete = result.text == bytes;
    } else {
        // With an unknown charset the text is still shown, in the default charset, but it counts
        // as incomplete.
        const Charset* converter = FindCharset(result.charset);
        result.text = (converter ? *converter : DefaultCharset()).Decode(bytes);
        result.isComplete = converter && converter->IsValid(bytes);
    }
    result.hasMark = result.text.starts_with(kMark);
    if (result.hasMark) result.text.erase(0, kMark.size());
    return result;
}

std::optional<std::string> EncodeTextFile(std::string_view text, std::string_view charset, bool withMark) {
    const std::string name = StandardName(charset), marked = std::string(withMark ? kMark : "").append(text);
    if (name == kUtf8) return marked;
    if (name == kUtf7) return Convert(marked, "UTF-8", "UTF-7");
    if (IsUtf16(name)) return Convert(marked, "UTF-8", name == kUtf16Big ? "UTF-16BE" : "UTF-16LE");
    const Charset* converter = FindCharset(name);
    return converter ? converter->Encode(text) : std::nullopt;
}

Status ReplaceTextFile(StoredFiles& files, const fs::path& path, std::string_view bytes) {
    std::error_code error;
    // The link is resolved so that the rename replaces the file it points to and not the link
    // itself. If that fails, the path is treated as a new file.
    fs::path target = fs::canonical(path, error);
    const bool exists = !error;
    if (!exists) target = path;
    // Renaming needs write permission only for the directory, so a write-protected file would be
    // replaced without this test.
    if (exists && ::access(target.c_str(), W_OK) != 0) return platform::SystemError(path.string(), errno);

    // The file must be in the same directory, since a rename cannot cross file systems.
    const fs::path fresh = target.parent_path() / ("jox" + std::to_string(std::random_device()()) + ".tmp");
    const auto file = files.Open(fresh, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    // The permissions are set before the text is written, so that the contents of a private file
    // are not readable by others in the meantime. An error here is ignored.
    if (exists) fs::permissions(fresh, fs::status(target, error).permissions(), error);
    Status done = (*file)->WriteAt(0, bytes);
    // Without the sync, a crash after the rename could leave the name on a file whose data never
    // reached the disk.
    if (done) done = (*file)->Sync();
    if (done) done = platform::RenameReplacing(fresh, target);
    if (!done) fs::remove(fresh, error);
    return done;
}

}
