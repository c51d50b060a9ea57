#pragma once

#include <mutex>

#include "plugins/Plugin.h"
#include "plugins/library/LoadGate.h"
#include "store/accounts/StoreContext.h"

namespace mailer::plugins {

struct SpamOptions {
    enum ScoreType : Int { Average = 0, Maximum = 1, Minimum = 2 };

    Int scoreType = Average;
    Int deleteScore = 80, junkScore = 60; // A score must be greater.
    bool deletes = false, movesJunk = false;
    bool markJunkRead = true, markJunkToJunk = true, globalJunkFolder = false;

    bool operator==(const SpamOptions&) const = default;
};

// The user's plug-ins and the anti-spam options, with their settings file. Any thread may call.
class PluginList {
public:
    // Reads the options, but loads no plug-in.
    explicit PluginList(const StoreContext& context);

    // Loads the listed plug-ins and gives them the bridge. One that fails is reported to the user, and stays
    // listed with its configuration. With `removeAll`, the file is backed up and the list emptied instead. It
    // opens the gate.
    void LoadPlugins(kvx::IKVXCoreBridge* bridge, bool removeAll = false);
    LoadGate gate;

    SpamOptions GetOptions() const;
    Plugins GetPlugins() const;
    // Waits for the plug-ins to be loaded.
    Plugins FindWith(TJoxPlugin::Capability capability, std::stop_token stop = {}) const;
    // Puts both into effect and writes the file.
    Status SavePluginSettings(const SpamOptions& options, Plugins plugins);
    // Releases the plug-ins at the end of the run. The file stays as it is.
    void Unload();

private:
    std::filesystem::path File() const;

    const StoreContext& context_;
    mutable std::mutex mutex_; // Guards everything below.
    SpamOptions options_;
    Plugins plugins_;
};

// A configuration is stored as it is if it is printable, and otherwise as ":" and Base64.
std::string EncodeConfigData(std::string_view data);
std::string DecodeConfigData(std::string_view text);

}
