#include "net/dialup/NetworkManager.h"

#include <algorithm>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/Process.h"
#include "net/dialup/TextNames.h"

namespace mailer::dialup {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kQueryLimit = 5s, kDialLimit = 120s;

// These are always up and lead nowhere by themselves.
constexpr std::string_view kLocalTypes[] = {"loopback", "bridge", "tun", "dummy", "veth"};

// The properties that hold the login of each type of connection.
constexpr struct LoginKeys {
    std::string_view type, user, password;
    // When asking for the password, nmcli also insists on these, although NetworkManager ignores their
    // values.
    std::string_view companions = {};
    std::string_view otherPassword = {}; // For connections of this type that log in differently.
} kLoginKeys[] = {
    {"gsm", "gsm.username", "gsm.password"},
    {"cdma", "cdma.username", "cdma.password"},
    {"adsl", "adsl.username", "adsl.password"},
    {"pppoe", "pppoe.username", "pppoe.password", "pppoe.username:\npppoe.service:\n"},
    {"bluetooth", "gsm.username", "gsm.password"},
    {"vpn", "vpn.user-name", "vpn.secrets.password"},
    {"802-11-wireless", {}, "802-11-wireless-security.psk", "802-1x.identity:\n", "802-1x.password"},
    {"802-3-ethernet", {}, "802-1x.password", "802-1x.identity:\n"},
};

// Splits a line of terse output, in which "\" escapes ":" and itself.
std::vector<std::string> SplitTerse(std::string_view line) {
    std::vector<std::string> fields(1);
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] == ':')
            fields.emplace_back();
        else
            fields.back() += line[line[i] == '\\' && i + 1 < line.size() ? ++i : i];
    }
    return fields;
}

// A password file has the syntax of C strings, and its values are trimmed.
std::string EscapeSecret(std::string_view secret) {
    std::string escaped;
    for (const unsigned char c : secret) {
        if (c > ' ' && c != '\\')
            escaped += static_cast<char>(c);
        else
            escaped += {'\\', static_cast<char>('0' + c / 64), static_cast<char>('0' + c / 8 % 8),
                        static_cast<char>('0' + c % 8)};
    }
    return escaped;
}

// Returns nmcli's complaint on one line, without its advice for users of the command line.
std::string ReasonOf(const std::string& errors) {
    constexpr std::string_view kLabel = "Error: ";
    std::vector<std::string_view> lines;
    for (const std::string_view line : SplitLines(Trim(errors)))
        if (line.find("journalctl") == line.npos && line.find("passwd-file") == line.npos)
            lines.push_back(line.substr(line.starts_with(kLabel) ? kLabel.size() : 0));
    return lines.empty() ? std::string(Trim(errors)) : Join(lines, " ");
}

Result<std::string> Run(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                        const platform::ProcessOptions& options = {.limit = kQueryLimit}) {
    const Result<platform::ProcessResult> result = platform::RunProcess(program, arguments, options);
    if (!result) return result.error();
    if (result->exitCode == 0) return result->output;
    // The name of the option is the one part of that complaint that is never translated.
    const bool needsPassword = result->errors.find("passwd-file") != std::string::npos ||
                               result->errors.find("Secrets were required") != std::string::npos;
    return Error(needsPassword ? ErrorKind::WrongKey : ErrorKind::Refused,
                 FormatText(NamedText::DialError, result->exitCode, ReasonOf(CleanUtf8(result->errors))));
}

}

std::optional<std::vector<Entry>> NetworkManager::EnumEntries(std::stop_token stop) const {
    const Result<std::string> output =
        Run(program_, {"--terse", "--fields", "NAME,UUID,TYPE,DEVICE,STATE", "connection", "show"},
            {.limit = kQueryLimit, .stop = std::move(stop)});
    if (!output) return std::nullopt;
    std::vector<Entry> entries;
    for (const std::string_view line : SplitLines(*output))
        if (const auto f = SplitTerse(line); f.size() == 5 && std::ranges::count(kLocalTypes, f[2]) == 0)
            entries.push_back({f[0], f[1], f[2], f[3], f[4] == "activated", !f[4].empty()});
    std::ranges::stable_sort(entries, {}, [](const Entry& entry) { return SortKey(entry.name); });
    return entries;
}

Status NetworkManager::Connect(const Entry& entry, const TRasLoginData& login, std::stop_token stop) const {
    std::vector<std::string> arguments{
        "--wait", std::to_string(kDialLimit.count()), "connection", "up", "uuid", entry.uuid};
    const LoginKeys* keys = std::ranges::find(kLoginKeys, entry.type, &LoginKeys::type);
    const bool overrides = login.overrides && keys != std::end(kLoginKeys);
    const std::string userKey(overrides && !login.user.empty() ? keys->user : "");
    const auto setUser = [&](const std::string& user) {
        return Run(program_, {"connection", "modify", "--temporary", "uuid", entry.uuid, userKey, user});
    };

    // A user name can only be given by changing the connection, so it is changed back afterwards.
    std::string systemUser;
    if (!userKey.empty()) {
        Result<std::string> done =
            Run(program_, {"--get-values", userKey, "connection", "show", "uuid", entry.uuid});
        if (done) systemUser = SplitTerse(Trim(*done)).front();
        if (done) done = setUser(login.domain.empty() ? login.user : login.domain + '\\' + login.user);
        if (!done) return done.error();
    }
    std::string secrets;
    if (overrides && !login.password.empty()) {
        arguments.insert(arguments.end(), {"passwd-file", "/dev/stdin"});
        secrets = keys->companions;
        for (const std::string_view key : {keys->password, keys->otherPassword})
            if (!key.empty()) secrets.append(key).append(':' + EscapeSecret(login.password) + '\n');
    }
    const Result<std::string> dialled = Run(
        program_, arguments, {.input = secrets, .limit = kDialLimit + kQueryLimit, .stop = std::move(stop)});
    Wipe(secrets);
    if (!userKey.empty()) (void)setUser(systemUser);
    return dialled ? Status() : dialled.error();
}

Status NetworkManager::HangUp(const Entry& entry) const {
    const Result<std::string> done = Run(program_, {"connection", "down", "uuid", entry.uuid});
    return done ? Status() : done.error();
}

}
