#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"

namespace mailer::net {

// One login by Remote Passphrase Authentication, in which the server proves itself too. The tokens are raw
// bytes.
class RpaLogin {
public:
    static std::string MakeToken1();
    // The server's challenge and the realms in which it knows users.
    bool ParseToken2(std::string_view token);
    // Without a wanted realm the first one. False when there is none.
    bool SelectRealm(const std::string& user, std::string_view wanted = {});
    std::string MakeToken3(const std::string& clientChallenge, const std::string& password);
    // The server's answer, with one of the marks below or another that means consent.
    enum Mark : unsigned char { Restricted = 1, WrongLogin = 2, DeityError = 3 };
    std::optional<unsigned char> ParseToken4(std::string_view token);
    // False when somebody else answers in the server's place.
    bool VerifyServer() const;
    static std::string MakeToken5();

private:
    std::string Digest(std::string_view names, std::string_view rest) const;

    std::string user_, password_, clientChallenge_;
    std::string serverChallenge_, timeStamp_, realms_;
    std::string entry_, realm_; // the chosen one
    std::string serverResponse_, maskedKey_;
};

}
