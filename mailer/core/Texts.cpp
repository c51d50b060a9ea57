/*
 * Reads a language file into two maps, one by number and one by name, and hands both over in one
 * step once all lines are parsed. An error in opening or reading returns before that, so the texts
 * in use stay as they are.
 */
#include "core/Texts.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "core/platform/File.h"

namespace mailer {

Status LoadLanguageFile(const std::filesystem::path& file) {
    std::map<std::uint32_t, std::string> numbered;
    std::map<std::string, std::string> named;
    if (!file.empty()) {
        const auto opened = platform::File::Open(file, platform::OpenMode::Read);
        if (!opened) return opened.error();
        const auto bytes = (*opened)->ReadWhole(64 << 20);
        if (!bytes) return bytes.error();
        const std::string all =
            TextOfBytes(bytes->starts_with("\xEF\xBB\xBF") ? std::string_view(*bytes).substr(3) : *bytes);
        for (std::string_view line : SplitLines(all)) {
            if (line.empty() || line[0] == '#' || line.find('=') == std::string_view::npos) continue;
            const std::string_view name = Trim(CutToken(line, '='));
            std::string text = ReplaceAll(std::string(line), "\\n", "\n");
            // An empty name would pass the digit test below and make std::stoul throw.
            if (name.empty()) continue;
            // Five digits cannot overflow the number; a longer row of digits counts as a name.
            if (std::all_of(name.begin(), name.end(), [](char c) { return IsDigit(c); }) && name.size() <= 5)
                numbered[static_cast<std::uint32_t>(std::stoul(std::string(name)))] = std::move(text);
            else
                named[std::string(name)] = std::move(text);
        }
    }
    ReplaceTexts(std::move(numbered), named);
    return {};
}

}
