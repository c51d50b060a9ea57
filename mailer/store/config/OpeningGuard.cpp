#include "store/config/OpeningGuard.h"

#include <algorithm>

#include "core/FileNames.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/text/ContentTypes.h"
#include "store/config/TextNames.h"

namespace mailer {

namespace {

// Blocked besides the user's own list, which may come from a time when it named programs of another system
// alone.
constexpr std::string_view kProgramNames =
    "*.DESKTOP,*.SH,*.BASH,*.CSH,*.KSH,*.ZSH,*.FISH,*.PY,*.PYC,*.PYZ,*.PYW,*.RB,*.TCL,*.LUA,*.AWK,*.PHP,*."
    "PHAR,"
    "*.APPIMAGE,*.RUN,*.BIN,*.ELF,*.SO,*.SO.*,*.OUT,*.JAR,*.JNLP,*.FLATPAKREF,*.MSI,*.HTA,*.WSF,*.WSH,*.JSE,"
    "*.VBE,*.PS1,*.MJS,*.SERVICE,*.DEB,*.RPM,*.SNAP,*.FLATPAK,*.FLATPAKREPO,*.MSIX,*.APPX";

constexpr std::string_view kProgramTypes[] = {
    "application/x-desktop",
    "application/x-shellscript",
    "application/x-sh",
    "application/x-csh",
    "text/x-sh",
    "text/x-shellscript",
    "text/x-python",
    "text/x-python3",
    "text/x-script.python",
    "application/x-python",
    "application/x-python-code",
    "application/x-perl",
    "text/x-perl",
    "application/x-ruby",
    "application/x-php",
    "application/javascript",
    "application/x-javascript",
    "text/javascript",
    "application/vnd.appimage",
    "application/x-appimage",
    "application/x-iso9660-appimage",
    "application/x-executable",
    "application/x-pie-executable",
    "application/x-sharedlib",
    "application/x-elf",
    "application/x-dosexec",
    "application/x-msdos-program",
    "application/x-msdownload",
    "application/x-ms-dos-executable",
    "application/vnd.microsoft.portable-executable",
    "application/x-msi",
    "application/hta",
    "application/java-archive",
    "application/x-java-archive",
    "application/x-java-jnlp-file",
};

bool IsProgramType(std::string_view contentType) {
    const std::string_view type = Trim(CutToken(contentType, ';'));
    return std::any_of(std::begin(kProgramTypes), std::end(kProgramTypes),
                       [&](std::string_view program) { return EqualNoCase(program, type); });
}

bool IsProgramContent(std::string_view start) {
    using namespace std::string_view_literals;
    // ELF, a script, a Java class, a Debian package and an RPM package.
    constexpr std::string_view kSignatures[] = {"\177ELF"sv, "#!"sv, "\xCA\xFE\xBA\xBE"sv,
                                                "!<arch>\ndebian"sv, "\xED\xAB\xEE\xDB"sv};
    const bool isWindowsProgram = start.starts_with("MZ") && start.find('\0') != start.npos;
    return isWindowsProgram ||
           std::ranges::any_of(kSignatures, [&](std::string_view each) { return start.starts_with(each); }) ||
           std::ranges::count(SplitLines(start), "[Desktop Entry]") > 0;
}

std::string ExtensionOf(const std::string& name) {
    const std::size_t dot = name.rfind('.');
    return dot == std::string::npos ? std::string() : OnOneLine(std::string_view(name).substr(dot));
}

}

OpenDecision CheckOpenAttachment(std::string_view fileName, std::string_view contentType,
                                 const Settings& settings, UserPrompts& prompts, bool withoutWarning,
                                 std::string_view start) {
    std::string name(fileName);
    std::replace_if(name.begin(), name.end(), [](unsigned char c) { return c < ' '; }, '_');
    const std::string warning = GetLng(Text::Warning);

    if (settings.Get<"ProtectDoubleExt">() && MatchFileMasks(name, "*.?*.?*")) {
        const Prompt question{warning,        FormatText(NamedText::OpenTwoExtensions, ExtensionOf(name)),
                              Buttons::YesNo, PromptIcon::Error,
                              Answer::No,     {}};
        if (prompts.Ask(question) != Answer::Yes) return OpenDecision::No;
    }

    const std::string blocked = settings.Get<"ProtectDisableOpen">();
    const bool isProgram = MatchFileMasks(name, kProgramNames) || IsProgramType(contentType) ||
                           IsProgramType(ContentTypeOfFileName(name)) || IsProgramContent(start);
    // An empty list means that the user wants to open everything.
    if (!Trim(blocked).empty() && (isProgram || MatchFileMasks(name, blocked))) {
        prompts.Ask(
            {warning, GetLng(NamedText::OpenBlocked), Buttons::Ok, PromptIcon::Error, Answer::Ok, {}});
        return OpenDecision::No;
    }

    if (withoutWarning || MatchFileMasks(name, settings.Get<"ProtectAllowOpen">()) ||
        !MatchFileMasks(name, settings.Get<"ProtectWarnOpen">()))
        return OpenDecision::Open;
    const Prompt question{
        warning,
        FormatText(Text::FileExtensionIs, ExtensionOf(name)) + "\n\n" + GetLng(NamedText::OpenOrSave),
        Buttons::YesNoCancel,
        PromptIcon::Warning,
        Answer::No,
        {}};
    switch (prompts.Ask(question)) {
        case Answer::Yes:
            return OpenDecision::Save;
        case Answer::No:
            return OpenDecision::Open;
        default:
            return OpenDecision::No;
    }
}

}
