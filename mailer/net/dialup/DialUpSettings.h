#pragma once

#include <chrono>

#include "net/dialup/NetworkManager.h"
#include "store/accounts/Account.h"
#include "store/config/Settings.h"

namespace mailer::dialup {

// Where the dial-up settings are stored. Accounts and the program each have a set.
struct DialUpProperties {
    Property<std::string> entry;
    Property<bool> hangsUp, usesExisting, neverDialsByItself;
    Property<std::int32_t> redialDelay, redials;
    Property<bool> overridesLogin;
    Property<std::string> user, password, domain; // The password is sealed.
};

inline constexpr DialUpProperties kOfAccount{.entry = AccountProperty::DialUpName,
                                             .hangsUp = AccountProperty::HangUpAfterCheck,
                                             .usesExisting = AccountProperty::UseExistingDialUp,
                                             .neverDialsByItself = AccountProperty::NeverDial,
                                             .redialDelay = AccountProperty::DialUpHold,
                                             .redials = AccountProperty::Redials,
                                             .overridesLogin = AccountProperty::DialOwnLogin,
                                             .user = AccountProperty::DialUpUser,
                                             .password = AccountProperty::DialUpPassword,
                                             .domain = AccountProperty::DialUpDomain};
inline constexpr DialUpProperties kOfProgram{.entry = kSetting<"RAS Dial Entry">,
                                             .hangsUp = kSetting<"Auto Hangup">,
                                             .usesExisting = kSetting<"Use Existing RAS Connection">,
                                             .neverDialsByItself = kSetting<"No auto dial">,
                                             .redialDelay = kSetting<"Redial delay">,
                                             .redials = kSetting<"Dial retries">,
                                             .overridesLogin = kSetting<"RAS Login Override">,
                                             .user = kSetting<"RAS Login Name">,
                                             .password = kSetting<"RAS Login Pwd">,
                                             .domain = kSetting<"RAS Login Domain">};

// The value of "InetConnectMode" that stands for dial-up.
inline constexpr std::int32_t kDialUpMode = 1;

// The settings that apply to the jobs of one account.
struct DialUpSettings {
    std::string entry; // Empty if no dial-up connection is needed.
    bool hangsUp = false, usesExisting = false, neverDialsByItself = false;
    std::chrono::seconds redialDelay{0};
    int attempts = 0;
    TRasLoginData login = {};

    // Without an account, or for one without connection settings of its own, those of the program apply.
    static DialUpSettings Of(const TUser* account, const Settings& program, const crypto::SecretBox& secrets);

    bool Names(const Entry& other) const;
    bool IsServedBy(const std::vector<Entry>& entries) const;
};

// Makes the login the one that these jobs dial with from now on.
Status StoreLogin(const TRasLoginData& login, TUser* account, Settings& program,
                  const crypto::SecretBox& secrets);

}
