/*
 * Builds the options for one connection from the program's settings and, if there is one, the
 * account's. Without an account, the silence limit, the old TLS choice and the log keep their
 * defaults.
 */
#include "net/options/NetworkAccess.h"

#include "store/accounts/Account.h"
#include "store/config/Settings.h"

namespace mailer {

namespace {

// An invalid number becomes port 0, which cannot be connected to, instead of some other service's port.
std::uint16_t ToPort(std::int32_t number) {
    // The range is checked before the cast, which would otherwise wrap 65561 to 25.
    return number > 0 && number <= 0xFFFF ? static_cast<std::uint16_t>(number) : 0;
}

// Returns nothing only when the proxy is switched off. A blank host or a port of 0 still yields a
// proxy.
std::optional<net::SocksProxy> ReadProxy(const Settings& settings, const crypto::SecretBox& secrets) {
    if (!settings.Get<"SOCKS Proxy Enabled">()) return std::nullopt;
    net::SocksProxy proxy;
    proxy.host = Trim(settings.Get<"SOCKS Proxy Host">());
    proxy.port = ToPort(settings.Get<"SOCKS Proxy Port">());
    proxy.version = settings.Get<"SOCKS Proxy Version">();
    if (settings.Get<"SOCKS Proxy Authentication">()) {
        proxy.user = settings.Get<"SOCKS Proxy Username">();
        // An unreadable password shows up as a refused proxy login.
        proxy.password = settings.GetSecret<"SOCKS Proxy Password">(secrets).ValueOr({});
    }
    return proxy;
}

}

net::ConnectionOptions MakeConnectionOptions(const NetworkAccess& access, const ConnectionTarget& target,
                                             std::stop_token stop) {
    net::ConnectionOptions options;
    options.host = Trim(target.host);
    options.port = ToPort(target.port);
    options.trust = access.trust;
    options.authorityFile = access.authorityFile;
    options.stop = std::move(stop);
    // Whoever supplies settings must supply secrets too, since the pointer is dereferenced even
    // when the proxy is off.
    if (access.settings) {
        options.proxy = ReadProxy(*access.settings, *access.secrets);
        options.maxPerSecond = access.settings->Get<"MaxConnectionsPerSecond">();
    }
    if (!target.account) return options;

    const std::int32_t seconds = target.account->Get(AccountProperty::Timeout);
    // A setting of 30 allows 30 seconds of silence; zero or less means no limit.
    options.silence = seconds > 0 ? std::chrono::seconds(seconds) : net::kNoTimeout;
    options.oldTlsVersions = target.account->Get(AccountProperty::OldTlsAllowed);
    // The log stays unset without access.files or when ProtocolLogFile names no file.
    if (access.files)
        if (const auto file = net::ProtocolLogFile(*access.files, target.account->GetHomeDir(),
                                                   target.protocol, PathMacros(access.dataFolder)))
            options.log = net::ProtocolLog::Open(*file);
    return options;
}

}
