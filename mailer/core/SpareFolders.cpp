/*
 * Collects candidate folders from the environment and /var/tmp, and then keeps those that are real
 * directories, belong to the effective user and are closed to everybody else.
 */
#include "core/SpareFolders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "core/platform/File.h"

namespace mailer {

namespace fs = std::filesystem;

std::vector<fs::path> SpareFolders(MissingFolder missing) {
    std::vector<fs::path> folders;
    const auto add = [&](const char* variable, const fs::path& below) {
        const char* value = std::getenv(variable);
        if (value && value[0] == '/') folders.push_back(value / below);
        return value && value[0] == '/';
    };
    const std::string name = "velora-" + std::to_string(::geteuid());
    // An unset or relative XDG_STATE_HOME gives way to its usual place below HOME.
    if (!add("XDG_STATE_HOME", "velora")) add("HOME", ".local/state/velora");
    folders.push_back("/var/tmp/" + name);
    add("XDG_RUNTIME_DIR", name);

    std::erase_if(folders, [&](const fs::path& folder) {
        if (missing == MissingFolder::Make && !platform::MakeFolders(folder)) return true;
        struct stat info; // Everybody can make a folder in /var/tmp.
        // lstat does not follow a link, so a link in the folder's place is dropped. Mode 0700
        // passes, 0750 does not.
        return ::lstat(folder.c_str(), &info) != 0 || !S_ISDIR(info.st_mode) || info.st_uid != ::geteuid() ||
               (info.st_mode & 077) != 0;
    });
    return folders;
}

}
