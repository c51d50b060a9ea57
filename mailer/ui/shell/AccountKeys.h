#pragma once

#include "core/base/Result.h"

namespace mailer {

class TUser;

// Knows the private keys that are stored with an account. Encrypted mail may have been moved to other
// accounts, and nobody could read it without them. Get it from Services::interfaces. Main thread only.
class AccountKeys {
public:
    enum class MayAsk { No, Yes };
    // Gives copies of the account's private keys to another account. With MayAsk::Yes, it asks for the
    // passphrase of their file if necessary. An error means that the keys exist only in the account's files.
    virtual Status PassOn(const TUser& account, MayAsk mayAsk) = 0;

protected:
    ~AccountKeys() = default;
};

}
