#pragma once

#include <string>
#include <vector>

#include "core/DataContainer.h"
#include "crypto/MasterKey.h"

namespace mailer {

// One of the servers through which an account sends. An account has numbered entries, and the one that its
// own SMTP settings make.
class TSmtpServer final : public TDataContainer {
public:
    // Where the log-in comes from.
    enum Login : std::int32_t { None = 0, Own = 1, Mailbox = 2, KeyToken = 3 };
    // Instead of a number: the entry made of the account's own settings.
    static constexpr int kAccountsOwn = -1;

    static constexpr Property<std::string> kHost{1, "Host"};
    static constexpr Property<bool> kActive{2, "Active"};
    static constexpr Property<std::int32_t> kSecurity{3, "Security"}; // ConnectionSecurity
    static constexpr Property<std::int32_t> kPort{4, "Port"};
    static constexpr Property<bool> kFilterOn{5, "FilterOn"};
    static constexpr Property<std::string> kFilter{6, "Filter"}; // which messages go through this server
    static constexpr Property<bool> kAuth{7, "Auth"};
    static constexpr Property<std::int32_t> kLogin{8, "Login"};
    static constexpr Property<std::string> kUser{9, "User"};
    static constexpr Property<std::string> kPassword{10, "Password"}; // sealed
    static constexpr Property<std::string> kTokenUser{11, "TokenUser"};
    static constexpr Property<bool> kBio{12, "Bio"};
    static constexpr Property<bool> kKeepBio{13, "KeepBio"};
    static constexpr Property<std::int32_t> kKeepBioMinutes{14, "KeepBioMinutes"};
    static constexpr Property<bool> kPopFirst{15, "PopFirst"};
    static constexpr Property<bool> kShared{16, "Shared"}; // other accounts may use it
    static constexpr Property<std::int32_t> kTlsPort{17, "TlsPort"};
    static constexpr Property<std::string> kBioReader{18, "BioReader"};
    static constexpr Property<bool> kSecureOwn{19, "SecureOwn"}; // never send the password itself
    static constexpr Property<bool> kSecureMailbox{20, "SecureMailbox"};
    static constexpr Property<std::string> kTokenName{21, "TokenName"};
    static constexpr Property<std::string> kTokenSerial{22, "TokenSerial"};

    // `account` holds an account's settings. A password that an older program left there in the clear is
    // sealed in both.
    void LoadFrom(TDataContainer& account, int number, const crypto::SecretBox& box);
    void StoreTo(TDataContainer& account, int number) const;

    // For lists: "User = ann".
    std::string DescribeLogin() const;
};

class TUser;

// Returns the account's numbered entries that have a host. If there are none, returns the entry made of the
// account's own settings.
std::vector<TSmtpServer> GetSmtpServers(TUser& account);
void SetSmtpServers(TUser& account, const std::vector<TSmtpServer>& servers);
// Makes an entry of GetSmtpServers the one through which mail is sent, by copying it into the account's own
// settings.
void ChooseSmtpServer(TUser& account, std::size_t index);
// If the account uses several servers and its own settings name another than the chosen one, chooses that
// again.
void ApplyChosenSmtpServer(TUser& account);

}
