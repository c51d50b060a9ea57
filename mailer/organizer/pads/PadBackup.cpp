#include "organizer/pads/PadBackup.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "message/charsets/TextFile.h"

namespace mailer::organizer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kEnding = ".SMARTJOX", kMainEntry = "SmartJox.TXT.0.SMARTJOX";

// A text file and its enciphered form have the same key.
std::string KeyOf(fs::path name) {
    if (EqualNoCase(name.extension().string(), ".txt")) name.replace_extension(".ext");
    return ToLowerAscii(name.filename().string());
}

std::string MergeLines(std::string text, std::string_view added) {
    if (Trim(text).empty()) return std::string(added);
    const std::string before = text;
    const std::vector<std::string_view> lines = SplitLines(before);
    const std::set<std::string_view> present(lines.begin(), lines.end());
    for (const std::string_view line : SplitLines(added))
        if (!present.contains(line) && !line.empty())
            text.append(text.ends_with('\n') ? "" : "\r\n").append(line);
    return text;
}

}

bool IsPadEntry(std::string_view name) { return EndsWithNoCase(name, kEnding); }

std::vector<BackupEntry> SavePads(PadSettings& settings) {
    std::vector<BackupEntry> entries;
    for (std::size_t i = 0; i < settings.pads.size(); ++i) {
        TJoxPad& pad = settings.pads[i];
        const std::string text = pad.Load();
        const std::string name =
            pad.File().filename().string() + "." + std::to_string(i - 1) + std::string(kEnding);
        if (!pad.GetLoadStatus())
            entries.push_back({name, {}, pad.GetLoadStatus().error().text});
        else if (!text.empty())
            entries.push_back({i == 0 ? std::string(kMainEntry) : name, *EncodeTextFile(text, kUtf8, true)});
    }
    return entries;
}

Status RestorePad(PadSettings& settings, StoredFiles& files, const BackupEntry& entry) {
    const fs::path name = fs::path(CleanFileName(entry.name)).stem().stem();
    // The extension keeps an entry from naming any other data file.
    const fs::path fresh = settings.pads.front().File().parent_path() /
                           ((KeyOf(name).ends_with(".ext") ? name.stem() : name).string() + ".ext");
    auto pad = std::ranges::find_if(settings.pads, [&](const TJoxPad& each) {
        return KeyOf(each.File()) == KeyOf(name) || each.File() == fresh;
    });
    if (pad == settings.pads.end()) pad = settings.pads.emplace(pad, files, fresh);

    const std::string present = pad->Load();
    const std::string merged =
        MergeLines(present, DecodeTextFile(entry.bytes, present.empty() ? "" : pad->charset).text);
    if (merged != present)
        if (const Status saved = pad->Save(merged); !saved) return saved;
    return settings.Store();
}

}
