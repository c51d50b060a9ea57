#include "settings/network/NetworkCfg.h"

#include <QAbstractButton>
#include <QLineEdit>
#include <optional>

#include "net/ui/dialup/DialUpControls.h"
#include "settings/network/AdministrationPages.h"
#include "settings/network/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"

namespace mailer {

namespace {

using namespace rows;

constexpr auto kNetwork = dialup::WithDialUpRows(
    std::array{Plain(PageRow::Radio, "rbLAN", NamedText::NetCfgLan),
               Plain(PageRow::Radio, "rbDUN", NamedText::NetCfgDialUp)},
    dialup::kOfProgram,
    std::array{
        Check("cbLimitConnections", NamedText::NetCfgLimit, kSetting<"Limit tasks">),
        Beside("cbLimitConnections", Number("eMaxConnections", {}, kSetting<"Max tasks">, {1, 9999}))});

// One control stands for the SOCKS version and its authentication flag. This property exists only in the
// dialog.
constexpr Property<std::int32_t> kSocksKind{1, "SocksKind"};
enum SocksKind { kSocks4, kSocks5, kSocks5Login };
constexpr TextId kSocksKinds[] = {NamedText::NetCfgSocks4, NamedText::NetCfgSocks5,
                                  NamedText::NetCfgSocks5Login};

constexpr PageRow Host(const char* name, const Property<std::string>& host) {
    PageRow row = Edit(name, NamedText::NetCfgHost, host);
    row.missing = NamedText::NetCfgHostMissing;
    return row;
}

constexpr PageRow ForSocksLogin(PageRow row) {
    row.when = kSocks5Login;
    return Under("cbSocksVersion", row);
}

constexpr PageRow kProxy[] = {
    Check("cbSocks", NamedText::NetCfgSocks, kSetting<"SOCKS Proxy Enabled">),
    Under("cbSocks", Host("eSocksProxyHost", kSetting<"SOCKS Proxy Host">)),
    Beside("cbSocks",
           Number("eSocksProxyPort", NamedText::NetCfgPort, kSetting<"SOCKS Proxy Port">, {1, 65535})),
    Under("cbSocks", Combo("cbSocksVersion", NamedText::NetCfgProtocol, kSocksKind, kSocksKinds)),
    ForSocksLogin(Edit("eSocksProxyUsername", NamedText::NetCfgProxyUser, kSetting<"SOCKS Proxy Username">)),
    ForSocksLogin(Bound(PageRow::Password, "eSocksProxyPassword", NamedText::NetCfgProxyPassword,
                        kSetting<"SOCKS Proxy Password">)),
    Check("cbHttpProxy", NamedText::NetCfgHttp, kSetting<"Http Proxy Enabled">),
    Under("cbHttpProxy", Host("eHttpProxyHost", kSetting<"Http Proxy Host">)),
    Beside("cbHttpProxy",
           Number("eHttpProxyPort", NamedText::NetCfgPort, kSetting<"Http Proxy Port">, {1, 65535})),
    Under("cbHttpProxy", Check("cbHttpProxyAuthentication", NamedText::NetCfgHttpLogin,
                               kSetting<"Http Proxy Authentication">)),
    Under("cbHttpProxyAuthentication",
          Edit("eHttpProxyUsername", NamedText::NetCfgProxyUser, kSetting<"Http Proxy Username">)),
    Under("cbHttpProxyAuthentication",
          Bound(PageRow::Password, "eHttpProxyPassword", NamedText::NetCfgProxyPassword,
                kSetting<"Http Proxy Password">)),
};

}

bool ExecuteNetworkCfg(Settings& settings, const AccountList& accounts, QWidget* owner) {
    constexpr int kLongestText = 255;
    const StoreContext& context = accounts.Root().Context();
    TDataContainer edited = settings.Copy();
    edited.Set(kSocksKind, settings.Get<"SOCKS Proxy Version">() == 4     ? kSocks4
                           : settings.Get<"SOCKS Proxy Authentication">() ? kSocks5Login
                                                                          : kSocks5);
    const TDataContainer before = edited;

    PageDialog dialog("TNetworkCfg", Lng(NamedText::NetCfgCaption), edited, context.secrets, owner);
    SettingsPage& network = dialog.AddPage("pNetwork", kNetwork, Text::Network);
    const auto storeEntry =
        dialup::SetUpDialUpRows(network, edited, dialup::kOfProgram,
                                settings.Get<"InetConnectMode">() == dialup::kDialUpMode, context.secrets);
    for (QLineEdit* field :
         dialog.AddPage("tsProxy", kProxy, NamedText::NetCfgProxy).findChildren<QLineEdit*>())
        field->setMaxLength(kLongestText);
    std::optional<AdministrationPages> administration;
    if (!context.files.Enciphered()) administration.emplace(dialog, accounts);
    dialog.canAccept = [&] {
        const Status stored = administration ? administration->Store() : Status();
        if (!stored) ShowError(&dialog, stored.error());
        return bool(stored);
    };
    if (!dialog.Run()) return false;
    const bool usesDialUp = storeEntry();

    // Other windows may have changed settings meanwhile.
    TDataContainer changes;
    for (const auto& [id, value] : edited.Entries())
        if (const auto* old = before.Find(id); id != kSocksKind.number && (!old || *old != value))
            changes.SetValue(id, value);
    if (const std::int32_t kind = edited.Get(kSocksKind); kind != before.Get(kSocksKind)) {
        changes.Set(kSetting<"SOCKS Proxy Version">, kind == kSocks4 ? 4 : 5);
        changes.Set(kSetting<"SOCKS Proxy Authentication">, kind == kSocks5Login);
    }
    changes.Set(kSetting<"InetConnectMode">, usesDialUp ? dialup::kDialUpMode : 0);
    settings.Apply(changes);
    return true;
}

}
