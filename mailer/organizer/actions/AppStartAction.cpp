#include "organizer/actions/AppStartAction.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/platform/Process.h"
#include "filters/run/ExternalPrograms.h"
#include "message/charsets/TextFile.h"
#include "message/text/Url.h"
#include "organizer/actions/TextNames.h"

namespace mailer::organizer {

namespace {

using Strings = std::vector<std::string>;

std::string AsMailLink(const std::string& person) {
    const auto url = ParseURL(person);
    const auto* entry = dynamic_cast<const TURLAddrBook*>(url.get());
    if (!entry) return person;
    TURLMailTo link;
    link.to = FullAddress(entry->name, entry->address);
    return link.GetURL();
}

// Replaces the placeholders in one word. Sets `hasLinks` if there was one.
std::string Substitute(std::string_view word, const Strings& documents, const Strings& persons,
                       bool& hasLinks) {
    std::string result;
    for (std::size_t at = 0; at < word.size();) {
        const char sign = word[at++];
        if (sign != '%' && sign != '@') {
            result += sign;
        } else if (word.substr(at).starts_with(sign)) {
            result += word[at++];
        } else if (at < word.size() && IsDigit(word[at])) {
            auto number = std::size_t(word[at++] - '0');
            if (at < word.size() && IsDigit(word[at])) number = number * 10 + std::size_t(word[at++] - '0');
            const Strings& links = sign == '%' ? documents : persons;
            result += number == 0 ? Join(links, " ") : number <= links.size() ? links[number - 1] : "";
            hasLinks = true;
        }
    }
    return result;
}

}

std::vector<int> ReadIntegerList(std::string_view text) {
    std::vector<int> numbers;
    for (std::string_view piece : Split(text, ',')) {
        piece = Trim(piece);
        const std::optional<int> number = ParseInteger<int>(piece.substr(piece.starts_with('+')));
        if (!number) return {};
        numbers.push_back(*number);
    }
    return numbers;
}

std::span<const PropertyInfo> TAppStartAction::GetPropertyTable() const {
    static constexpr auto kTable = PropertyTable(kProgram, kParameters, kStartMode, kDetached, kWait,
                                                 kStopOthers, kStopIf, kStopList, kCommandLine);
    return kTable;
}

std::string TAppStartAction::GetCommandLine() const {
    if (std::string line = DecodeTextFile(Get(kCommandLine), kUtf7).text; !line.empty()) return line;
    std::string program = Get(kProgram);
    if (std::error_code ignored;
        program.find(' ') != program.npos && std::filesystem::exists(program, ignored))
        program = '"' + program + '"';
    return std::string(Trim(program + " " + Get(kParameters)));
}

void TAppStartAction::SetCommandLine(std::string_view line) {
    Set(kCommandLine, *EncodeTextFile(line, kUtf7, false));
}

Result<Strings> TAppStartAction::GetWords() const {
    const Strings documents = GetLines(kLinkedDocuments),
                  stored = filters::SplitCommandLine(GetCommandLine());
    Strings persons = GetLines(kLinkedPersons), words;
    std::ranges::transform(persons, persons.begin(), AsMailLink);
    for (std::size_t i = 0; i < stored.size(); ++i) {
        bool hasLinks = false;
        const std::string word = Substitute(stored[i], documents, persons, hasLinks);
        if (!hasLinks) {
            if (!word.empty() || stored[i].empty()) words.push_back(word);
            continue;
        }
        if (words.empty() || filters::IsScript(stored, i))
            return Error(ErrorKind::Refused, GetLng(NamedText::SchLinkAsCommand));
        for (std::string value : stored[i] == "%0"   ? documents
                                 : stored[i] == "@0" ? persons
                                                     : Strings{word}) {
            std::erase(value, '\0');
            // A link never becomes an option.
            if (value.starts_with('-') && !stored[i].starts_with('-')) value.insert(0, " ");
            if (!value.empty()) words.push_back(std::move(value));
        }
    }
    return words;
}

bool TAppStartAction::StopsOn(int exitCode) const {
    constexpr int kNoNumber = -10'000;
    const std::vector<int> list = ReadIntegerList(Get(kStopList));
    const int value = list.size() == 1 ? list.front() : kNoNumber;
    switch (Get(kStopIf)) {
        case Is:
            return exitCode == value;
        case IsNot:
            return exitCode != value;
        case GreaterThan:
            return exitCode > value;
        case SmallerThan:
            return exitCode < value;
        default:
            return (std::ranges::count(list, exitCode) > 0) == (Get(kStopIf) == IsOneOf);
    }
}

std::string TAppStartAction::GetDisplayText() const { return GetCommandLine(); }

Status TAppStartAction::Execute(ActionRun& run) {
    const bool decides = Get(kWait) && Get(kStopOthers);
    // The actions that depend on a result do not run without one.
    run.skipRest = decides;
    const Result<Strings> words = GetWords();
    if (!words) return words.error();
    if (words->empty()) return {};
    const Result<int> process =
        platform::StartDetached(words->front(), Strings(words->begin() + 1, words->end()));
    if (!process) return process.error();

    if (!Get(kWait)) {
        services_.programs.Start("event program", std::bind_front(platform::WaitForProcess, *process));
    } else if (const std::optional<int> code = platform::WaitForProcess(*process, run.stop);
               code && decides) {
        run.skipRest = StopsOn(*code);
    }
    return {};
}

}
