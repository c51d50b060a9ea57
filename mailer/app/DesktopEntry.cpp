#include "app/DesktopEntry.h"

#include <QStandardPaths>
#include <algorithm>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/platform/File.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

constexpr char kEntry[] =
#include "DesktopEntry.inc"
    ;
constexpr char kIcon[] =
#include "DesktopIcon.inc"
    ;
constexpr std::string_view kDefaults = "[Default Applications]";
constexpr std::string_view kTypes[] = {"x-scheme-handler/mailto", "message/rfc822"};

// Xfce opens mail links only with a program of its own list, and replaces %s by what follows "mailto:". Text
// in quotes stays one parameter, whatever the link contains. X-XFCE-Commands must not end with ";": Xfce
// would add a link such as "mailto:-x /MAIL" there without quotes, so a web page could pass any switch.
constexpr char kXfceHelper[] = R"([Desktop Entry]
Version=1.0
Type=X-XFCE-Helper
Name=Velora
Icon=velora
X-XFCE-Category=MailReader
X-XFCE-Commands="@VELORA_PATH@"
X-XFCE-CommandsWithParameter="@VELORA_PATH@" /OPEN: "mailto:%s";
)";

// Quotes only where it must, because some launchers do not understand quotes.
std::string ExecWord(std::string path) {
    path = ReplaceAll(std::move(path), "%", "%%");
    if (path.find_first_of(" \t\n\"'\\><~|&;$*?#()`") == path.npos) return path;
    path = ReplaceAll(std::move(path), "\\", R"(\\\\)");
    for (const std::string special : {"\"", "`", "$"})
        path = ReplaceAll(std::move(path), special, R"(\\)" + special);
    return '"' + ReplaceAll(std::move(path), "\n", "\\n") + '"';
}

std::string WithOurDefaults(std::string_view list) {
    std::string ours, result;
    for (const std::string_view type : kTypes) ours += std::string(type) + "=velora.desktop\n";
    bool inDefaults = false;
    for (const std::string_view line : SplitLines(list)) {
        if (line.starts_with('[')) inDefaults = Trim(line) == kDefaults;
        if (inDefaults && std::ranges::count(kTypes, Trim(line.substr(0, line.find('='))))) continue;
        result += std::string(line) + "\n" + (inDefaults ? std::exchange(ours, {}) : "");
    }
    return ours.empty() ? result : result + std::string(kDefaults) + "\n" + ours;
}

Status Write(const fs::path& file, std::string_view text) {
    if (const Status made = platform::MakeFolders(file.parent_path()); !made) return made;
    std::error_code failure;
    const fs::path target = fs::canonical(file, failure); // A symbolic link stays one.
    return PlainFiles().Replace(failure ? file : target, text, platform::Previous::Drop);
}

Status InstallXfceHelper(const std::string& program, const fs::path& data, const fs::path& config) {
    if (program.find_first_of("\"\\;%\n") != program.npos) return {}; // Xfce cannot quote these.
    const fs::path choices = config / "xfce4/helpers.rc";
    Result<std::string> chosen = PlainFiles().Read(choices);
    if (!chosen && chosen.error().kind != ErrorKind::NotFound) return chosen.error();
    const std::string former = std::move(chosen).ValueOr({});
    std::string text = "MailReader=velora\n";
    for (const std::string_view line : SplitLines(former))
        if (!line.starts_with("MailReader=")) text += std::string(line) + "\n";
    const Status status =
        Write(data / "xfce4/helpers/velora.desktop", ReplaceAll(kXfceHelper, "@VELORA_PATH@", program));
    return status ? Write(choices, text) : status;
}

}

Status InstallDesktopEntry() {
    const fs::path data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation).toStdString(),
                   config =
                       QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation).toStdString();
    std::error_code failure;
    fs::path program = fs::read_symlink("/proc/self/exe", failure);
    if (failure) return Error(failure.message());
    // An update has replaced the running program. The new one has the same path.
    constexpr std::string_view kReplaced = " (deleted)";
    if (program.native().ends_with(kReplaced) && !fs::exists(program, failure))
        program = program.native().substr(0, program.native().size() - kReplaced.size());
    Result<std::string> list = PlainFiles().Read(config / "mimeapps.list");
    if (!list && list.error().kind != ErrorKind::NotFound) return list.error();

    Status status = Write(data / "icons/hicolor/scalable/apps/velora.svg", kIcon);
    if (status)
        status = Write(data / "applications/velora.desktop",
                       ReplaceAll(kEntry, "@VELORA_COMMAND@", ExecWord(program)));
    if (status) status = Write(config / "mimeapps.list", WithOurDefaults(std::move(list).ValueOr({})));
    return status ? InstallXfceHelper(program, data, config) : status;
}

}
