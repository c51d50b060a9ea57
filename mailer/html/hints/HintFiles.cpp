/*
 * Finds hint pages and pictures by name, first in the folder of the current language, then in the
 * English one, and last among the built-in pages. A built-in page that has to be used is also
 * written to the English folder, with a stamp as its second line. The stamp's checksum leaves out
 * the stamp itself, so it can later tell an edited copy from an untouched one. The first read
 * moves outdated copies away before it looks for a file, which lets the newer built-in page take
 * their place. Template reads go through the same path and then decode the bytes and drop the
 * stamp.
 */
#include "html/hints/HintFiles.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/KeywordHash.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"
#include "html/view/PictureRequests.h"
#include "store/config/Settings.h"

namespace mailer::html {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kEnglish = "ENG", kPageExtension = ".html";
constexpr std::string_view kVersionMacro = "%hintver=", kChecksumMacro = "%hintfilecrc=";
// Raise this after changing a built-in page, so that unedited copies are replaced.
constexpr std::string_view kBuiltInVersion = "2026.12.27.03.00";

struct BuiltInPage {
    std::string_view name, text;
};
constexpr BuiltInPage kBuiltInPages[] = {
#include "BuiltInPages.inc"
};

// The groups of the preferences, by the start of a page's name.
constexpr struct {
    // The first matching prefix wins. The empty prefix at the end matches every name, so WithStamp
    // can use the search result without a check.
    std::string_view prefix, group;
} kGroups[] = {{"AccountHint", "Account"},      {"AddrBook", "Addr book"},      {"FolderHint", "Folder"},
               {"MsgHint", "Message"},          {"MsgList", "Messages header"}, {"Img", "Download manager"},
               {"Unknown", "Download manager"}, {"Url", "Download manager"},    {"", "-"}};

// Returns a pointer into the static table, or null if no built-in page has this name in any letter
// case.
const BuiltInPage* FindBuiltIn(std::string_view name) {
    const auto page =
        std::ranges::find_if(kBuiltInPages, [&](const auto& each) { return EqualNoCase(each.name, name); });
    return page == std::end(kBuiltInPages) ? nullptr : page;
}

bool HasStamp(const std::vector<std::string_view>& lines) {
    return lines.size() >= 2 && StartsWithNoCase(lines[1], kVersionMacro);
}

// Returns the quoted value after a macro of the stamp.
std::optional<std::string_view> StampValue(std::string_view stamp, std::string_view macro) {
    // In "%hintver='5' %hintfilecrc='123'" the macro "%hintfilecrc=" gives 123. The character
    // right after the macro is taken as the quote, and the value ends where it occurs again.
    const std::size_t at = FindNoCase(stamp, macro);
    if (at == stamp.npos || at + macro.size() >= stamp.size()) return std::nullopt;
    stamp.remove_prefix(at + macro.size());
    const std::size_t end = stamp.find(stamp[0], 1);
    return end == stamp.npos ? std::nullopt : std::optional(stamp.substr(1, end - 1));
}

// Without its dots, 2026.12.27.03.00 becomes 202612270300, which needs 64 bits. Versions compare
// correctly only while their parts keep their leading zeros. Text that is no number counts as 0,
// older than every real version.
std::int64_t VersionNumber(std::string_view version) {
    return ParseInteger<std::int64_t>(ReplaceAll(std::string(version), ".", "")).value_or(0);
}

std::string WithStamp(const BuiltInPage& page) {
    std::vector<std::string_view> lines = SplitLines(page.text);
    // Reserves the second line for the stamp. HintChecksum skips that line, so the sum can be
    // taken before the stamp is filled in.
    const auto stamp = lines.emplace(lines.begin() + 1);
    const auto group =
        std::ranges::find_if(kGroups, [&](const auto& each) { return page.name.starts_with(each.prefix); });
    const std::string text = std::string(kVersionMacro) + "'" + std::string(kBuiltInVersion) + "' " +
                             std::string(kChecksumMacro) + "'" +
                             std::to_string(HintChecksum(Join(lines, "\n"))) + "' %hintgroup='" +
                             std::string(group->group) + "'";
    *stamp = text;
    // The line ends differ from those used for the sum above, which is harmless because
    // HintChecksum joins the lines without them.
    return Join(lines, "\r\n") + "\r\n";
}

bool IsOutdatedAndUnedited(std::string_view page) {
    const std::vector<std::string_view> lines = SplitLines(page);
    // Without a stamp nothing tells whether the page was edited, so a page of two or more lines
    // counts as outdated. It is only moved to a backup, not deleted.
    if (!HasStamp(lines)) return lines.size() >= 2;
    const std::optional<std::string_view> checksum = StampValue(lines[1], kChecksumMacro);
    // A checksum that differs or cannot be read marks the page as edited, and it stays. A stamp
    // without a checksum is judged by its version alone.
    if (checksum && ParseInteger<std::uint32_t>(*checksum) != HintChecksum(page)) return false;
    return VersionNumber(StampValue(lines[1], kVersionMacro).value_or("")) < VersionNumber(kBuiltInVersion);
}

void MoveToBackup(const fs::path& file) {
    std::error_code error;
    fs::path backup = fs::path(file).replace_extension(".bak");
    // For "MsgHint.html" the names tried are "MsgHint.bak", "MsgHint.2.bak", "MsgHint.3.bak" and
    // so on, so older backups are kept. A dangling symbolic link also counts as a taken name.
    for (int number = 2; fs::exists(fs::symlink_status(backup, error)); ++number)
        backup = fs::path(file).replace_extension("." + std::to_string(number) + ".bak");
    // The error is dropped: a file that cannot be moved stays and is still read as the page.
    fs::rename(file, backup, error);
}

std::string DecodePage(std::string_view bytes) {
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))
        return Utf8OfUtf16Bytes(bytes.substr(2), bytes[0] == '\xFE');
    if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
    return bytes == "%" ? "%%" : TextOfBytes(bytes);
}

}

// Line ends are left out of the sum, so an editor that only converts them does not make a page
// count as edited.
std::uint32_t HintChecksum(std::string_view page) {
    std::vector<std::string_view> lines = SplitLines(page);
    if (lines.size() >= 2) lines.erase(lines.begin() + 1);
    return BufCrc32(Join(lines, ""));
}

void HintFiles::SetLanguage(std::string code) {
    const std::scoped_lock lock(mutex_);
    // The code becomes part of a path, so one that is refused as a file name is replaced by the
    // English folder.
    language_ = IsValidFileName(code) ? std::move(code) : std::string(kEnglish);
}

bool HintFiles::IsHintSwitchedOff(std::string_view name) const {
    if (!EndsWithNoCase(name, kPageExtension) || name.size() == kPageExtension.size()) return false;
    // The setting lists names without extension between semicolons. Searching for ";MsgHint;"
    // keeps "Hint" from matching inside "MsgHint", but the first and last names need their outer
    // semicolons too.
    const std::string key = ";" + std::string(name.substr(0, name.size() - kPageExtension.size())) + ";";
    return FindNoCase(settings_.Get<"Hints/HtmlHintNotSelectedHints">(), key) != key.npos;
}

// ReadFile calls this with mutex_ held, so it must not lock the mutex, which is not recursive.
void HintFiles::RetireOldHintTemplates() const {
    // Only English pages are built in, so the pages of other languages have no successors.
    for (const BuiltInPage& page : kBuiltInPages)
        if (const auto stored = ReadFileInFolder(folder_ / kEnglish, page.name);
            stored && IsOutdatedAndUnedited(*stored))
            MoveToBackup(folder_ / kEnglish / page.name);
}

std::optional<std::string> HintFiles::ReadFile(std::string_view name) {
    if (IsHintSwitchedOff(name)) return std::nullopt;
    const BuiltInPage* builtIn = FindBuiltIn(name);
    // Takes the spelling of the table, so that any letter case leads to the same file where the
    // file system tells cases apart.
    if (builtIn) name = builtIn->name;

    // Held until the page is written, so two threads cannot both create the same copy.
    const std::scoped_lock lock(mutex_);
    // Must come before the search below, which would otherwise return the outdated copy.
    if (!std::exchange(hasRetired_, true)) RetireOldHintTemplates();
    for (const std::string_view language : {std::string_view(language_), kEnglish})
        if (std::optional<std::string> bytes = ReadFileInFolder(folder_ / language, name)) return bytes;
    if (!builtIn) return std::nullopt;

    // The page also works if its copy cannot be written.
    const fs::path file = folder_ / kEnglish / name;
    std::string page = WithStamp(*builtIn);
    std::error_code error;
    // Anything already at this path is left alone, even if it could not be read above.
    if (!fs::exists(fs::symlink_status(file, error)) && platform::MakeFolders(file.parent_path()))
        (void)PlainFiles().Replace(file, page, platform::Previous::Drop);
    return page;
}

std::optional<std::string> HintFiles::ReadHintTemplateText(std::string_view name) {
    const std::optional<std::string> bytes = ReadFile(name);
    if (!bytes) return std::nullopt;
    // The lines below are views into this string, so it must outlive them.
    const std::string page = DecodePage(*bytes);
    std::vector<std::string_view> lines = SplitLines(page);
    if (!HasStamp(lines)) return page;
    lines.erase(lines.begin() + 1);
    return Join(lines, "\r\n");
}

}
