#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "store/accounts/StoreContext.h"

namespace mailer {

// Copies a test library into a folder. Each copy is loaded with variables of its own.
inline std::filesystem::path CopyTestLibrary(const std::string& library, const std::filesystem::path& copy) {
    const auto tests = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    std::filesystem::copy_file(tests / "libraries" / (library + ".so"), copy);
    return copy;
}

struct ListedPlugin {
    std::filesystem::path path;
    std::string data = {};
};

// Writes the settings file as an earlier run would have.
inline void ListPlugins(const StoreContext& context, const std::vector<ListedPlugin>& plugins) {
    TBigIniFile ini(context.files, context.dataFolder / DataFiles::Plugins.enciphered);
    int count = 0;
    for (const auto& [path, data] : plugins) {
        const std::string key = "Plugin #" + std::to_string(++count);
        ini.WriteString("Plugins", key, path.string());
        ini.WriteString("Plugin Data", key, data);
    }
    ini.WriteInteger("Plugins", "Count", count);
    if (!ini.Store()) throw std::runtime_error("The plug-ins cannot be listed");
}

}
