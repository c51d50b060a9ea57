#pragma once

#include <memory>

#include "message/content/SecureParts.h"
#include "message/maker/MessageMaker.h"
#include "net/options/NetworkAccess.h"
#include "secure/Entity.h"
#include "secure/SecurityObject.h"
#include "smime/CertificateSources.h"

namespace mailer {
class ConnectionCentre;
}

namespace mailer::smime {

// Signs, encrypts, verifies and decrypts with the user's certificates (RFC 8551). Every function may ask the
// user and take long, so call it on a worker thread. Create it with std::make_shared.
class SmimeEngine final : public SecurePartDecoder,
                          public MessageProtector,
                          public std::enable_shared_from_this<SmimeEngine> {
public:
    SmimeEngine(const secure::SecureContext& context, const AccountList& accounts)
        : context_(context), sources_(context, accounts) {}

    // Ends the decrypting that has no stop token, such as for a viewer, because a token's driver may hang.
    // For the end of the program.
    void Abort() { ending_.request_stop(); }

    CertificateSources& Sources() { return sources_; }
    // Lets signatures be time-stamped if the settings say so. Call it before the engine is used.
    void SetNetwork(const NetworkAccess& network, ConnectionCentre& connections) {
        network_ = network;
        connections_ = &connections;
    }

    // ---- Plain data and CMS as DER

    // Signs with the certificate of the first sender that has one.
    Result<std::string> Sign(std::string_view data, const std::vector<std::string>& senders,
                             const TUser& account, bool isDetached, std::stop_token stop = {});
    // Also encrypts to the sender if the settings say so. An untrusted certificate is used only if `mayAsk`
    // is set and the user agrees.
    Result<std::string> Encrypt(std::string_view data, const std::vector<std::string>& recipients,
                                const std::vector<std::string>& senders, const TUser& account,
                                bool mayAsk = true, std::stop_token stop = {});
    // Checks the signatures over `detached`, or else over the content inside. The certificates known for
    // `senders` stand in for missing ones. Unreadable data has no signatures.
    std::vector<secure::Signature> Verify(std::string_view der, std::optional<std::string_view> detached,
                                          const std::vector<std::string>& senders = {});
    // Tries the keys of the account, which may be null, and then those of the others.
    Result<std::string> Decrypt(std::string_view der, const TUser* account, std::stop_token stop = {},
                                bool* isWeak = nullptr);

    // ---- Messages

    std::optional<Answer> Open(const Request& request) override;
    Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                   bool encrypt, OutputStream& output, std::stop_token stop = {}) override;
    Status EncryptForSender(std::shared_ptr<const ByteFile> plainMessage, const TUser& account,
                            OutputStream& output, std::stop_token stop) override;
    bool HasOwnKey(const TUser& account) override;

private:
    // Returns the current certificates with keys of the first sender that has any, the newest first.
    std::vector<std::string> FindOwn(const CertificateStore& own, const std::vector<std::string>& senders,
                                     Purpose purpose, std::string* address = nullptr) const;
    Result<std::string> ChooseRecipient(const std::string& address, const TUser& account, bool mayAsk,
                                        std::stop_token stop);
    Result<std::string> SignEntity(const std::string& entity, const secure::PlainMessage& plain,
                                   const TUser& account, std::stop_token stop);
    Result<std::string> EncryptEntity(std::string entity, const secure::PlainMessage& plain,
                                      const TUser& account, std::stop_token stop);
    std::optional<Answer> OpenBody(const Request& request);
    Result<std::string> AskTimeStampServer(const std::string& url, std::string query, const TUser& account,
                                           std::stop_token stop) const;

    const secure::SecureContext context_;
    CertificateSources sources_;
    NetworkAccess network_;
    ConnectionCentre* connections_ = nullptr;
    std::stop_source ending_;
};

}
