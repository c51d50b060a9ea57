/*
 * Turns names from outside into usable file names and paths, and tests names against masks and
 * paths against folders. FreshPathIn passes each name through CleanFileName before it looks for a
 * free one. IsValidFileName applies the same character and device rules, but only judges a name.
 * Nothing here creates a file.
 */
#include "core/FileNames.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMaxName = 200; // file systems take 255 bytes; a number may be added

bool IsAllowed(char c) {
    // The cast keeps bytes of 0x80 and above, which UTF-8 uses beyond ASCII, from counting as
    // negative and being refused.
    return static_cast<unsigned char>(c) >= 0x20 && c != 0x7F &&
           std::string_view("\"*/:<>?\\|").find(c) == std::string_view::npos;
}

// Marks that turn the direction of writing: with one, "photo_gpj.exe" shows as "photo_exe.jpg".
bool TurnsText(char32_t character) {
    return (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069) ||
           character == 0x200E || character == 0x200F || character == 0x061C;
}

bool IsDeviceName(std::string_view name) {
    // Only the part before the first dot counts, so "con.txt" and "COM1.tar.gz" name devices,
    // while "COM10" does not.
    const std::string_view base = Trim(name.substr(0, name.find('.')));
    for (const std::string_view device : {"CON", "PRN", "AUX", "NUL", "CLOCK$", "CONIN$", "CONOUT$", "LPT"})
        if (EqualNoCase(base, device)) return true;
    return base.size() == 4 && (StartsWithNoCase(base, "COM") || StartsWithNoCase(base, "LPT")) &&
           base[3] >= '1' && base[3] <= '9';
}

// "*" stands for any text, "?" for one character.
bool MatchWildcards(std::u16string_view text, std::u16string_view pattern) {
    std::size_t at = 0, p = 0, star = pattern.npos, retry = 0;
    while (at < text.size()) {
        if (p < pattern.size() && pattern[p] == u'*') {
            star = p++;
            retry = at;
        } else if (p < pattern.size() && (pattern[p] == u'?' || pattern[p] == text[at])) {
            ++p;
            ++at;
        } else if (star != pattern.npos) {
            // After a mismatch the last star takes in one more character and the rest is tried
            // again: "aab" against "*ab" fails at the second "a", restarts at position 1 and
            // matches.
            p = star + 1;
            at = ++retry;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of(u'*', p) == pattern.npos;
}

}

bool IsValidFileName(std::string_view name) {
    return !name.empty() && name.front() != '.' && name.back() != '.' &&
           std::all_of(name.begin(), name.end(), IsAllowed) && !IsDeviceName(name);
}

std::string CleanFileName(std::string_view anyText) {
    // Without a separator find_last_of returns npos, and adding 1 wraps it to 0, which keeps the
    // whole text.
    std::string_view name = Trim(anyText.substr(anyText.find_last_of("/\\") + 1));
    if (name.size() > 1 && name.front() == '"' && name.back() == '"') name = name.substr(1, name.size() - 2);
    std::string clean;
    while (!name.empty())
        if (const char32_t character = TakeCharacter(name); !TurnsText(character))
            AppendUtf8(clean, character);
    for (char& c : clean)
        if (!IsAllowed(c)) c = '_';
    const auto isEdge = [](char c) { return c == '.' || c == ' '; };
    const auto trimEnd = [&] {
        while (!clean.empty() && isEdge(clean.back())) clean.pop_back();
    };
    trimEnd();
    clean.erase(clean.begin(), std::find_if_not(clean.begin(), clean.end(), isEdge));
    // Tested after trimming, because ".CON" becomes a device name only once its dot is gone.
    if (IsDeviceName(clean)) clean.insert(0, "#");
    if (clean.size() > kMaxName) {
        const std::size_t dot = clean.rfind('.');
        const std::string extension =
            dot != std::string::npos && clean.size() - dot <= 20 ? clean.substr(dot) : "";
        // A 250-byte name ending in ".jpeg" keeps at most 195 bytes of its start plus the 5 of the
        // extension.
        clean = std::string(CutUtf8(clean, kMaxName - extension.size())) + extension;
        trimEnd(); // The cut may have exposed a space or a dot.
    }
    if (clean.empty()) return "FILE.DAT";
    // Shortening can leave a device name, whose prefix may need another cut.
    return IsDeviceName(clean) ? CleanFileName(clean) : clean;
}

bool MatchFileMasks(std::string_view name, std::string_view masks) {
    const std::u16string folded = Utf16Of(FoldCase(name));
    for (const std::string_view mask : Split(masks, ','))
        if (Trim(mask) == "*.*" || MatchWildcards(folded, Utf16Of(FoldCase(Trim(mask))))) return true;
    return false;
}

fs::path FreshPathIn(const fs::path& folder, std::string_view nameFromOutside) {
    const fs::path name = CleanFileName(nameFromOutside);
    fs::path path = folder / name;
    std::error_code ignored; // Creating the file will report the reason.
    // symlink_status does not follow links, so a dangling link counts as taken. If the status
    // cannot be read, the loop ends with the current path.
    for (int n = 1; fs::exists(fs::symlink_status(path, ignored)); ++n)
        path = folder / (name.stem().string() + "(" + std::to_string(n) + ")" + name.extension().string());
    return path;
}

bool LiesIn(const fs::path& folder, const fs::path& path) {
    std::error_code failure;
    // weakly_canonical also accepts a path whose last parts do not exist yet.
    const fs::path inner = fs::weakly_canonical(path, failure);
    if (failure) return false;
    const fs::path outer = fs::weakly_canonical(folder, failure);
    if (failure || outer.empty()) return false;
    // Whole components are compared, so /a/bc is not in /a/b. The folder itself counts as inside.
    return std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first == outer.end();
}

}
