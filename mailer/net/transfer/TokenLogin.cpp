#include "net/transfer/TokenLogin.h"

#include "core/DataContainer.h"
#include "crypto/tokens/Tokens.h"
#include "store/accounts/AccountProperty.h"
#include "store/accounts/TokenProperty.h"

namespace mailer {

TokenLogin TokenLogin::Receiving(const TDataContainer& account) {
    return {account.Get(AccountProperty::ReceiveTokenSerial), "POP3 " + account.Get(AccountProperty::Name)};
}

TokenLogin TokenLogin::Sending(const TDataContainer& account) {
    return {
        account.Get(AccountProperty::SmtpTokenSerial),
        "SMTP " + account.Get(AccountProperty::SmtpTokenUser) + " " + account.Get(AccountProperty::SmtpHost)};
}

std::function<Result<std::string>()> TokenLogin::Reader(std::stop_token stop) const {
    return [login = *this, stop = std::move(stop)] {
        tokens::TokenUse use(stop);
        return tokens::ReadSecret({.serial = login.serial, .label = {}}, login.secret, use);
    };
}

}
