#include "core/startup/StartOptions.h"

#include <glob.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <span>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/platform/File.h"
#include "crypto/Hash.h"

namespace mailer {

namespace {

constexpr std::string_view kExits[] = {"/EXIT", "/SMARTEXIT", "/TERMINATE"};
// These only choose how the program starts.
constexpr std::string_view kModes[] = {"/REG:", "/DELAY", "/LNG=", "-LNG=", "/MIN"};

bool BeginsWithAny(std::string_view parameter, std::span<const std::string_view> names) {
    return std::ranges::any_of(names,
                               [&](std::string_view name) { return StartsWithNoCase(parameter, name); });
}

std::optional<int> Number(std::string_view digits) {
    int value = 0;
    const auto [end, failure] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (failure != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
    return value;
}

struct Language {
    std::string_view code;
    int number;
};

// Longer codes first.
constexpr Language kLanguages[] = {
    {"en_US", 41}, {"zh_CN", 29}, {"zh", 18}, {"bg", 6},  {"cs", 14}, {"de", 8},  {"en", 0},
    {"es", 10},    {"fi", 12},    {"et", 12}, {"fr", 19}, {"hu", 15}, {"it", 13}, {"ko", 38},
    {"nl", 9},     {"nb", 20},    {"nn", 20}, {"no", 20}, {"pl", 7},  {"pt", 16}, {"ro", 3},
    {"ru", 1},     {"sv", 11},    {"uk", 5},  {"be", 22}, {"lt", 17},
};

}

StartOptions ReadStartOptions(const std::vector<std::string>& parameters) {
    StartOptions options;
    const auto is = [](std::string_view parameter, std::string_view name) {
        return StartsWithNoCase(parameter, name);
    };
    for (auto next = parameters.begin(); next != parameters.end();) {
        std::string parameter = *next++;
        // Launchers can pass a link only as a parameter of its own. It must never count as a switch.
        if (EqualNoCase(parameter, "/OPEN:") && next != parameters.end()) parameter += *next++;
        if (std::error_code ignored; std::filesystem::is_regular_file(parameter, ignored)) {
            options.lines.push_back(parameter);
            continue;
        }
        const std::string_view text = parameter;
        if (is(text, "/REG:") && options.instanceSuffix.empty()) options.instanceSuffix = text.substr(5);
        if (is(text, "/DELAY")) {
            std::string_view value = text.substr(6);
            if (value.starts_with(':')) value.remove_prefix(1);
            options.delay = std::chrono::milliseconds(std::max(0, Number(value).value_or(1000)));
        }
        if ((is(text, "/LNG=") || is(text, "-LNG=")) && !options.language)
            options.language = Number(Trim(text.substr(5, 2)));
        if (is(text, "/CALCHASH:")) options.hashList = text.substr(10);
        const bool transfersAll = is(text, "/CHECKALL") || is(text, "/SENDALL");
        options.exitWhenIdle |= transfersAll || BeginsWithAny(text, kExits);
        options.minimised |= transfersAll || is(text, "/MIN");
        options.noLogo |= is(text, "/NOLOGO");
        options.traceStart |= is(text, "/STARTUP_TIMING_LOG");
        options.logResolver |= is(text, "/LOGIPRESOLVER");
        options.onlyIPv4 |= is(text, "/NO_GETADDRINFO");
        options.pop3ForceTop |= is(text, "/POP3FORCETOP");
        options.removeAllPlugins |= is(text, "/REMOVE_ALL_PLUGINS");
        options.noTokenWatch |= is(text, "/NOIKEYPOLL");
        options.reportJpegErrors |= is(text, "/REPORT_JPEG_ERRORS");
        const bool isPassword = is(text, "/PASSWORD_FD:");
        if (isPassword) options.passwordDescriptor = Number(text.substr(13));
        // The running program has no use for these.
        if (!is(text, "/NOLOGO") && !isPassword) options.lines.push_back(parameter);
    }
    if (options.lines.empty()) options.lines.push_back("/ACTIVATE");
    return options;
}

bool OnlyExits(const std::vector<std::string>& lines) {
    const auto exits = [](const std::string& line) { return BeginsWithAny(line, kExits); };
    return std::ranges::any_of(lines, exits) && std::ranges::all_of(lines, [&](const std::string& line) {
               return exits(line) || BeginsWithAny(line, kModes);
           });
}

int LanguageNumber(std::string_view systemLanguage) {
    for (const Language& language : kLanguages)
        if (StartsWithNoCase(systemLanguage, language.code) &&
            (systemLanguage.size() == language.code.size() ||
             !IsAsciiLetter(systemLanguage[language.code.size()])))
            return language.number;
    return 41;
}

std::vector<std::string> WriteHashList(std::string_view list) {
    std::vector<std::string_view> masks = Split(list, ';');
    if (masks.size() < 2) return {};
    const std::filesystem::path output(masks.back());
    masks.pop_back();
    std::vector<std::string> missing;
    std::string text = "\xEF\xBB\xBF";
    for (const std::string_view mask : masks) {
        glob_t found{};
        if (::glob(std::string(mask).c_str(), 0, nullptr, &found) != 0) missing.emplace_back(mask);
        for (std::size_t i = 0; i < found.gl_pathc; ++i) {
            const std::filesystem::path path = found.gl_pathv[i];
            if (!std::filesystem::is_regular_file(path)) continue;
            const auto file = platform::File::Open(path, platform::OpenMode::Read);
            const auto bytes = file ? (*file)->ReadWhole() : Result<std::string>(file.error());
            if (bytes)
                text += path.filename().string() + "\t" +
                        crypto::LowerHex(crypto::Hash(crypto::HashKind::Md5, *bytes)) + "\r\n";
        }
        ::globfree(&found);
    }
    if (auto written = PlainFiles().Replace(output, text, platform::Previous::Drop); !written)
        LogError("CalcHash", written.error().text);
    return missing;
}

}
