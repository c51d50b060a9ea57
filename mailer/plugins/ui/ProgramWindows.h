#pragma once

#include "plugins/Bridge.h"
#include "plugins/Crypto.h"
#include "plugins/ui/Menus.h"

namespace mailer {
struct Services;
}

namespace mailer::plugins {

// The running program's windows, as the core bridge uses them.
class ProgramWindows final : public BridgeWindows {
public:
    // Also lets the main thread of `environment` wait without blocking.
    ProgramWindows(Services& services, Environment& environment);

    PluginMenus menus;

    Current GetCurrent() override;
    std::vector<MessagePlace> GetSelectedMessages() override;
    bool PickAddresses(const TUser* account, std::span<std::string> lists, std::size_t first) override;
    bool LoadGlyphs(const std::string& textOrPath) override;
    Held<kvx::IKVXMenu> GetMenu(const std::string& collection) override { return menus.GetMenu(collection); }
    Code ImportCertificate(const std::string& der) override;
    Held<kvx::IKVXCrypto> GetCrypto() override;

private:
    Services& services_;
    Environment& environment_;
    smime::SmimeEngine& smime_;
};

}
