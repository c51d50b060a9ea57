/*
 * Keeps the plug-in list and the anti-spam options in memory and in one settings file. The
 * constructor reads the options, and LoadPlugins later reads the numbered entries, loads each
 * library, publishes the list and opens the gate on which FindWith waits. SavePluginSettings
 * rewrites the file and then swaps the new list in. Readers get copies, whose shared pointers keep
 * a library loaded while it is in use.
 */
#include "plugins/PluginList.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "plugins/TextNames.h"

namespace mailer::plugins {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kAntiSpam = "AntiSpam", kPlugins = "Plugins", kData = "Plugin Data";
constexpr std::int64_t kMaxPlugins = 1000;

// The constructor and SavePluginSettings both walk these tables, so a new setting needs a member
// and one row. A changed key makes the stored value unreachable, and the default applies.
constexpr std::pair<std::string_view, Int SpamOptions::*> kNumbers[] = {
    {"ScoreType", &SpamOptions::scoreType},
    {"DeleteScore", &SpamOptions::deleteScore},
    {"JunkScore", &SpamOptions::junkScore}};
constexpr std::pair<std::string_view, bool SpamOptions::*> kSwitches[] = {
    {"Delete", &SpamOptions::deletes},
    {"Junk", &SpamOptions::movesJunk},
    {"MarkJunkRead", &SpamOptions::markJunkRead},
    {"MarkJunkToJunk", &SpamOptions::markJunkToJunk},
    {"GlobalJunkFolder", &SpamOptions::globalJunkFolder}};

// The same key in both sections ties a path to its configuration. Numbers start at 1.
std::string KeyOf(std::int64_t number) { return "Plugin #" + std::to_string(number); }

}

std::string EncodeConfigData(std::string_view data) {
    // The leading colon is the escape sign, so printable text that begins with one gets a second:
    // ":x" becomes "::x", while the single byte 1 becomes ":AQ==".
    if (!std::ranges::all_of(data, [](char c) { return c >= ' ' && c <= '~'; }))
        return ":" + crypto::Base64(data);
    return (data.starts_with(':') ? ":" : "") + std::string(data);
}

std::string DecodeConfigData(std::string_view text) {
    if (!text.starts_with(':')) return std::string(text);
    text.remove_prefix(1);
    // Base64 has no colon, so a second one can only mean escaped text. Text that does not decode
    // gives an empty configuration.
    return text.starts_with(':') ? std::string(text) : crypto::BytesOfBase64(text).value_or("");
}

PluginList::PluginList(const StoreContext& context) : context_(context) {
    const TBigIniFile ini(context_.files, File());
    for (const auto& [key, member] : kNumbers)
        options_.*member = Int(ini.ReadInteger(kAntiSpam, key, options_.*member));
    for (const auto& [key, member] : kSwitches)
        options_.*member = ini.ReadBool(kAntiSpam, key, options_.*member);
}

fs::path PluginList::File() const {
    return context_.dataFolder / DataFiles::Plugins.Name(context_.files.Enciphered());
}

void PluginList::LoadPlugins(kvx::IKVXCoreBridge* bridge, bool removeAll) {
    gate.BeginLoading();
    // Without `removeAll` the error value just skips this block. After a backup the options are
    // written to a new file, as they would otherwise be gone at the next start.
    if (const Result<fs::path> backup = removeAll ? MoveFileToBackupName(File()) : Error(std::string())) {
        TellUser(FormatText(NamedText::PluginsBackedUp, File().string(), backup->filename().string()));
        if (const Status saved = SavePluginSettings(GetOptions(), {}); !saved) TellUser(saved.error().text);
    }
    const TBigIniFile ini(context_.files, File());
    if (!ini.GetStatus()) TellUser(ini.GetStatus().error().text);
    Plugins plugins;
    const std::int64_t count = removeAll ? 0 : std::min(ini.ReadInteger(kPlugins, "Count"), kMaxPlugins);
    for (std::int64_t n = 1; n <= count; ++n) {
        const std::string entry = ini.ReadString(kPlugins, KeyOf(n));
        if (entry.empty()) continue;
        const fs::path path = PathMacros(context_.dataFolder).Expand(entry);
        const std::string data = DecodeConfigData(ini.ReadString(kData, KeyOf(n)));
        // Listed before it is loaded, so that a failure does not drop it from the list or from the
        // next save.
        TJoxPlugin& plugin = *plugins.emplace_back(std::make_shared<TJoxPlugin>(path));
        // The bridge is offered only after Load has succeeded, and a refusal turns that success
        // into an error.
        const Status loaded = LoadWatched(context_.dataFolder, path, [&]() -> Status {
            const Status status = plugin.Load(data);
            return !status || plugin.SetBridge(bridge) ? status
                                                       : Error(GetLng(Text::CannotInitialiseThePlugIn));
        });
        if (loaded) continue;
        plugin.LeaveOut(loaded.error().text, data);
        TellUser(FormatText(NamedText::PluginLeftOut, path.string(), loaded.error().text));
    }
    {
        // The lock must end with this block, because SavePluginSettings below takes the same
        // mutex, which is not recursive.
        const std::lock_guard lock(mutex_);
        plugins_ = plugins;
    }
    if (std::ranges::any_of(plugins, &TJoxPlugin::NeedResave))
        if (const Status saved = SavePluginSettings(GetOptions(), plugins); !saved)
            TellUser(saved.error().text);
    // Opened last, so that those waiting in FindWith see the complete list.
    gate.Open();
}

void PluginList::Unload() {
    // Declared before the lock and therefore destroyed after it.
    Plugins plugins; // They are unloaded without the lock.
    const std::lock_guard lock(mutex_);
    plugins.swap(plugins_);
}

SpamOptions PluginList::GetOptions() const {
    const std::lock_guard lock(mutex_);
    return options_;
}

Plugins PluginList::GetPlugins() const {
    const std::lock_guard lock(mutex_);
    return plugins_;
}

Plugins PluginList::FindWith(TJoxPlugin::Capability capability, std::stop_token stop) const {
    gate.Wait(stop);
    Plugins plugins = GetPlugins();
    std::erase_if(plugins, [&](const auto& plugin) { return !plugin->Has(capability); });
    return plugins;
}

Status PluginList::SavePluginSettings(const SpamOptions& options, Plugins plugins) {
    TBigIniFile ini(context_.files, File());
    for (const auto& [key, member] : kNumbers) ini.WriteInteger(kAntiSpam, key, options.*member);
    for (const auto& [key, member] : kSwitches) ini.WriteBool(kAntiSpam, key, options.*member);
    // A shorter list would otherwise leave old entries behind, such as "Plugin #3" after a cut to
    // two.
    ini.EraseSection(kPlugins);
    ini.EraseSection(kData);
    ini.WriteInteger(kPlugins, "Count", std::ssize(plugins));
    for (std::int64_t n = 0; const auto& plugin : plugins) {
        ini.WriteString(kPlugins, KeyOf(++n), PathMacros(context_.dataFolder).Compact(plugin->GetPath()));
        // This may wait for the plug-in lock and run plug-in code, so it happens before the mutex
        // is taken.
        if (const std::string data = plugin->GetConfigData(); !data.empty())
            ini.WriteString(kData, KeyOf(n), EncodeConfigData(data));
    }
    {
        const std::lock_guard lock(mutex_);
        options_ = options;
        plugins_.swap(plugins); // Those that were removed are unloaded without the lock.
    }
    // The new options and list are in effect even if this fails.
    return ini.Store();
}

}
