#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"

namespace mailer::net {

// One login with Remote Passphrase Authentication, which also authenticates the server. Tokens are raw bytes.
class RpaLogin {
public:
    static std::string MakeToken1();
    // Parses the server's challenge and its list of realms.
    bool ParseToken2(std::string_view token);
    // Selects the wanted realm, or the first if none is given. Returns false if there is no such realm.
    bool SelectRealm(const std::string& user, std::string_view wanted = {});
    std::string MakeToken3(const std::string& clientChallenge, const std::string& password);
    // ParseToken4 returns one of these codes, or any other value for success.
    enum Failure : unsigned char { Restricted = 1, WrongLogin = 2, DeityError = 3 };
    std::optional<unsigned char> ParseToken4(std::string_view token);
    // Returns false if the server has not proved that it knows the password.
    bool VerifyServer() const;
    static std::string MakeToken5();

private:
    std::string Digest(std::string_view names, std::string_view rest) const;

    std::string user_, password_, clientChallenge_;
    std::string serverChallenge_, timeStamp_, realms_;
    std::string entry_, realm_; // The selected realm.
    std::string serverResponse_, maskedKey_;
};

}
