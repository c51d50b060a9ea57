/*
 * Finds the standard folders and translates paths between their real form and the stored form with
 * macros. The default locations beside the program win over the XDG ones. PathMacros builds one
 * ordered table when constructed, and Expand and Compact both search it from the front.
 */
#include "core/DataFiles.h"

#include <algorithm>
#include <cstdlib>

#include "core/Ascii.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

fs::path ProgramFolder() {
    std::error_code failure;
    const fs::path program = fs::read_symlink("/proc/self/exe", failure);
    return failure ? fs::current_path() : program.parent_path();
}

fs::path Home() {
    const char* home = std::getenv("HOME");
    return home && *home ? home : "/";
}

fs::path XdgFolder(const char* variable, const char* below) {
    const char* value = std::getenv(variable);
    // A relative or empty value is ignored, as the XDG standard asks.
    return value && value[0] == '/' ? fs::path(value) : Home() / below;
}

}

fs::path DefaultDataFolder() {
    const fs::path beside = ProgramFolder() / "MAIL";
    std::error_code ignored;
    return fs::is_directory(beside, ignored) ? beside
                                             : XdgFolder("XDG_DATA_HOME", ".local/share") / "velora" / "MAIL";
}

fs::path DefaultGlobalIni() {
    const fs::path beside = ProgramFolder() / "global.ini";
    std::error_code ignored;
    return fs::exists(beside, ignored) ? beside
                                       : XdgFolder("XDG_CONFIG_HOME", ".config") / "velora" / "global.ini";
}

// The order decides what Compact writes. The home folder comes last because the others may lie in
// it, so Desktop/a.txt in the home folder becomes "%DESKTOP%\a.txt" and not
// "%PROFILE%\Desktop\a.txt".
PathMacros::PathMacros(fs::path dataFolder)
    : dataFolder_(std::move(dataFolder)),
      macros_{{"%WDIR%", dataFolder_},
              {"%PROGRAMDIR%", ProgramFolder()},
              {"%APPDATA%", XdgFolder("XDG_DATA_HOME", ".local/share")},
              {"%DESKTOP%", Home() / "Desktop"},
              {"%PROFILE%", Home()}} {}

fs::path PathMacros::Expand(std::string_view stored) const {
    std::string text = ReplaceAll(std::string(stored), "\\", "/");
    for (const Macro& macro : macros_) {
        if (!StartsWithNoCase(text, macro.name)) continue;
        // Leading slashes must go, because joining an absolute path would replace the folder.
        std::string_view rest = std::string_view(text).substr(macro.name.size());
        while (rest.starts_with('/')) rest.remove_prefix(1);
        return rest.empty() ? macro.folder : macro.folder / rest;
    }
    return text.find('/') == std::string::npos ? dataFolder_ / text : fs::path(text);
}

std::string PathMacros::Compact(const fs::path& path) const {
    const fs::path normal = path.lexically_normal();
    for (const Macro& macro : macros_) {
        const fs::path folder = macro.folder.lexically_normal();
        const auto differs = std::mismatch(folder.begin(), folder.end(), normal.begin(), normal.end());
        // Comparing whole components keeps /data/mail2 out of /data/mail. A folder that ends in a
        // slash has an empty last component, which is allowed to differ.
        if (differs.first != folder.end() && !differs.first->empty()) continue;
        std::string text(macro.name);
        for (auto part = differs.second; part != normal.end(); ++part) text += "\\" + part->string();
        return text;
    }
    return normal.string();
}

}
