#include "net/transfer/TokenLogin.h"

#include "core/DataContainer.h"
#include "core/Texts.h"
#include "crypto/MasterKey.h"
#include "net/transfer/TextNames.h"
#include "store/accounts/TokenNames.h"

namespace mailer {

TokenLogin TokenLogin::Receiving(const TDataContainer& account, const crypto::SecretBox& secrets) {
    const std::string server = account.Get(AccountProperty::MailServer);
    return {{.serial = account.Get(AccountProperty::ReceiveTokenSerial),
             .label = account.Get(AccountProperty::ReceiveTokenName)},
            "POP3 " + secrets.Open(account.Get(AccountProperty::UserName)).ValueOr({}) + " " + server,
            server};
}

TokenLogin TokenLogin::Sending(const TDataContainer& account) {
    const std::string server = account.Get(AccountProperty::SmtpHost);
    return {{.serial = account.Get(AccountProperty::SmtpTokenSerial),
             .label = account.Get(AccountProperty::SmtpTokenName)},
            "SMTP " + account.Get(AccountProperty::SmtpTokenUser) + " " + server,
            server};
}

std::function<Result<std::string>()> TokenLogin::Reader(std::stop_token stop) const {
    return [login = *this, stop = std::move(stop)]() -> Result<std::string> {
        tokens::TokenUse use(stop, FormatText(NamedText::TokenLoginPurpose, login.server));
        Result<std::string> password = tokens::ReadSecret(login.token, login.secret, use);
        if (password) return password;
        const Error& error = password.error();
        if (error.kind == ErrorKind::Cancelled) return Error(error.kind, GetLng(NamedText::NetNoPassword));
        return Error(error.kind == ErrorKind::NotFound ? ErrorKind::WrongKey : ErrorKind::NoAccess,
                     error.text, error.detail);
    };
}

}
