/*
 * Lists wizards by the name in their header, a series of name=value pairs that ends at a line
 * BEGIN. FindWizards() reads the files, and ReadWizardName() takes each line apart from the front,
 * with helpers that shorten the view they are given.
 */
#include "app/help/Wizards.h"

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"

namespace mailer {
namespace {

constexpr std::string_view kDelimiters = " \t=>";

bool IsQuote(char c) { return c == '"' || c == '\''; }

// Moves the start of the text into the result. An end of npos takes all that is left.
std::string_view Cut(std::string_view& text, std::size_t end) {
    const std::string_view start = text.substr(0, end);
    text.remove_prefix(start.size());
    return start;
}

std::string_view CutValue(std::string_view& line) {
    std::size_t end = line.find_first_not_of(' ');
    // A blank ends the value only outside quotes, and a quote is closed only by its own kind, so
    // "Mail merge" stays whole.
    for (char quote = 0; end < line.size() && (quote != 0 || !IsBlank(line[end])); ++end)
        if (quote == 0 ? IsQuote(line[end]) : line[end] == quote) quote = quote == 0 ? line[end] : 0;
    std::string_view value = Cut(line, end);
    if (!value.empty() && IsQuote(value.front())) value.remove_prefix(1);
    if (!value.empty() && IsQuote(value.back())) value.remove_suffix(1);
    return value;
}

}

std::optional<std::string> ReadWizardName(std::string_view text) {
    std::string wizardName;
    for (std::string_view line : SplitLines(text)) {
        if (EqualNoCase(line, "BEGIN")) break;
        if (line.size() < 2) continue;
        // Skips delimiters, then tests whether anything is left. Every pass takes at least a name
        // and an equals sign, so the loop ends.
        while (Cut(line, line.find_first_not_of(kDelimiters)), !line.empty()) {
            const std::string_view name = Cut(line, line.find_first_of(kDelimiters));
            line = Trim(line);
            if (Cut(line, 1) != "=" || line.empty()) return std::nullopt;
            const std::string_view value = CutValue(line);
            // A later wizardname replaces an earlier one.
            if (EqualNoCase(name, "wizardname")) wizardName = TextOfBytes(value);
        }
    }
    return wizardName;
}

std::vector<std::string> FindWizards(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    std::error_code failure;
    // A folder that cannot be opened gives an empty list. An error on the way keeps the names
    // found so far.
    for (std::filesystem::directory_iterator at(folder, failure), end; !failure && at != end;
         at.increment(failure)) {
        if (!EqualNoCase(at->path().extension().string(), ".wiz")) continue;
        const Result<std::string> text = PlainFiles().Read(at->path());
        if (!text)
            LogError("Wizards", text.error().text);
        else if (const auto name = ReadWizardName(*text))
            names.push_back(*name);
    }
    return names;
}

}
