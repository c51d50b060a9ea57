#pragma once

#include <array>
#include <span>

#include "filters/run/RuleServices.h"
#include "plugins/PluginList.h"
#include "plugins/objects/Messages.h"

namespace mailer::plugins {

// What the bridge needs from the windows. Called on the main thread, except for GetCrypto. The defaults are
// those of a program without windows.
class BridgeWindows {
public:
    virtual ~BridgeWindows() = default;

    struct Current {
        Ref<TUser> account;
        Ref<FolderHandle> folder;
        MessagePlace message;
    };
    virtual Current GetCurrent() { return {}; }
    virtual std::vector<MessagePlace> GetSelectedMessages() { return {}; }
    // Returns false if the user cancels.
    virtual bool PickAddresses(const TUser*, std::span<std::string> /*lists*/, std::size_t /*first*/) {
        return false;
    }
    virtual bool LoadGlyphs(const std::string& /*textOrPath*/) { return false; }
    // Returns null if there is no such collection.
    virtual Held<kvx::IKVXMenu> GetMenu(const std::string& /*collection*/) { return nullptr; }
    virtual Code ImportCertificate(const std::string& /*der*/) { return kvx::kFail; }
    virtual Held<kvx::IKVXCrypto> GetCrypto() { return nullptr; }
};

// The listeners of the program's events. Any thread may call.
class PluginEvents final : public filters::RulePlugins {
public:
    PluginEvents(Environment& environment, const PluginList& plugins)
        : environment_(environment), plugins_(plugins) {}
    virtual ~PluginEvents() = default;

    // Returns null for a kind that does not exist.
    TKVXEventNotificatorList* ListOf(Int kind);
    // Sends an event without an object. Those of the main window's life are sent only once.
    void NotifyPlugins(kvx::EventKind kind);

    bool HasListeners() override;
    bool BeforeFiltering(const Event& event) override { return Notify(kvx::kBeforeFiltering, event); }
    void AfterFiltering(const Event& event) override { Notify(kvx::kAfterFiltering, event); }
    Status RunPlugin(const filters::PluginSettings& settings, const TMsgContent& message) override;

private:
    bool Notify(kvx::EventKind kind, const Event& event);

    Environment& environment_;
    const PluginList& plugins_;
    std::array<TKVXEventNotificatorList, kvx::kAfterFiltering> lists_;
    std::array<std::atomic<bool>, kvx::kMainWindowClosing> wasSent_ = {};
};

// Returns the object through which plug-ins reach the program. The arguments must outlive all plug-ins.
Held<kvx::IKVXCoreBridge> MakePluginBridge(Environment& environment, const PluginList& plugins,
                                           PluginEvents& events, BridgeWindows& windows);

}
