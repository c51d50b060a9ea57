#pragma once

#include <memory>

#include "message/maker/MessageMaker.h"
#include "pgp/Gpg.h"
#include "secure/Entity.h"

namespace mailer::pgp {

// Signs and encrypts with OpenPGP. It chooses the keys and asks about doubtful ones.
class PgpProtector final : public MessageProtector {
public:
    enum class Form {
        Mime,   // RFC 3156
        Inline, // The first plain text is replaced. It refuses to encrypt a message that has more.
    };
    PgpProtector(const secure::SecureContext& context, std::shared_ptr<Gpg> gpg, Form form)
        : context_(context), gpg_(std::move(gpg)), form_(form) {}

    Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                   bool encrypt, OutputStream& output, std::stop_token stop = {}) override;
    Status EncryptForSender(std::shared_ptr<const ByteFile> plainMessage, const TUser& account,
                            OutputStream& output, std::stop_token stop) override;

    // Returns a UTF-8 text clear-signed or encrypted, with CR LF line ends. `addressing` gives the senders
    // and recipients.
    Result<std::string> PgpProcessText(std::string_view text, const secure::PlainMessage& addressing,
                                       bool sign, bool encrypt, std::stop_token stop);

private:
    Result<Gpg::Order> ChooseKeys(const secure::PlainMessage& plain, bool sign, bool encrypt,
                                  std::stop_token stop);
    Result<std::string> ChooseRecipientKey(const std::vector<Key>& keys, const std::string& address,
                                           bool mayAsk, std::stop_token stop) const;
    // Returns null if there is none.
    const Key* FindOwnKey(const std::vector<Key>& own, const std::vector<std::string>& senders,
                          bool Key::* ability) const;
    Status WriteMime(const secure::PlainMessage& plain, Gpg::Order order, OutputStream& output,
                     std::stop_token stop);
    Status WriteInline(const secure::PlainMessage& plain, bool sign, bool encrypt, OutputStream& output,
                       std::stop_token stop);

    const secure::SecureContext context_;
    const std::shared_ptr<Gpg> gpg_;
    const Form form_;
};

}
