#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "core/base/TextId.h"
#include "pgp/GpgRunner.h"
#include "pgp/Keys.h"
#include "secure/SecurityObject.h"

namespace mailer::pgp {

// The operations of gpg. Keys are always named by their fingerprints. Every function waits for gpg and may
// ask for a passphrase, so call it on a worker thread.
class Gpg {
public:
    explicit Gpg(const secure::SecureContext& context)
        : context_(context), runner_(context.prompts), passphrases_(context.clock) {}

    void Abort() { runner_.Abort(); }
    void ForgetPassphrases() { passphrases_.Clear(); }

    // Returns the first line of --version.
    Result<std::string> GetVersion(std::stop_token stop = {});

    // ---- Keys

    // Returns the keys that gpg finds for the patterns, or all. A pattern may match more than it names.
    Result<std::vector<Key>> ListKeys(const std::vector<std::string>& patterns = {},
                                      std::stop_token stop = {});
    Result<std::vector<Key>> ListOwnKeys(std::stop_token stop = {});
    // Returns the keys in a file or block without importing them.
    Result<std::vector<Key>> Inspect(const BodyRef& data, std::stop_token stop = {});
    // Imports no certifications that are only local, and no trust. Inspect the data first.
    Status Import(const BodyRef& data, std::stop_token stop = {});
    // Returns the fingerprint of the new key. With 0 years it never expires.
    Result<std::string> Generate(const std::string& userId, const std::string& passphrase, int years,
                                 std::stop_token stop = {});
    Result<std::string> Export(const std::vector<std::string>& fingerprints, bool withSecret,
                               std::stop_token stop = {});
    // Returns the armoured public key for an address, a whole user id or a key id; empty if there is none.
    Result<std::string> ExportPublicKeyArmored(std::string_view userId, std::stop_token stop = {});
    // Marks all user ids of the key as genuine, for this computer only. A key with its secret is the user's
    // own and becomes trusted; any other is certified with an own key.
    Status CertifyLocally(const Key& key, std::stop_token stop = {});
    Status Delete(const Key& key, std::stop_token stop = {});

    // ---- Messages

    struct Order {
        std::string signer = {}; // empty for no signature
        std::vector<std::string> recipients = {}, hiddenRecipients = {};
        bool isDetached = false; // For a signature alone; otherwise the text is clear-signed.
    };
    struct Armoured {
        std::shared_ptr<const ByteFile> bytes;
        std::string hash; // of the signature, such as "sha256"
    };
    // The caller has decided that the recipients' keys may be used.
    Result<Armoured> Protect(const BodyRef& data, const Order& order, std::stop_token stop = {});

    Result<secure::Plaintext> Decrypt(const BodyRef& data, std::stop_token stop = {});
    // A failure of gpg yields one unchecked signature, and a malformed signature none.
    std::vector<secure::Signature> VerifyDetached(const BodyRef& data, std::string_view signature);
    // The same for a clear-signed block. `text` gets what the signatures cover, if gpg could tell.
    std::vector<secure::Signature> VerifyClearSigned(std::string_view block,
                                                     std::optional<std::string>& text);

private:
    enum class Use { Decrypting, Signing, Other };
    struct Outcome {
        GpgReport report;
        std::shared_ptr<const ByteFile> output;
    };

    // Supplies passphrases, and repeats the run after a wrong one.
    Result<Outcome> RunUnlocked(GpgCall call, Use use);
    // Returns the output, or `failure` with gpg's words unless the exit code is 0.
    Result<std::string> RunForText(GpgCall call, TextId failure);
    Result<std::vector<Key>> List(GpgCall call);
    void ForgetInAgent(const std::vector<std::string>& keyIds);
    std::vector<secure::Signature> SignaturesOf(const Result<GpgReport>& report);

    const secure::SecureContext context_;
    GpgRunner runner_;
    secure::PassphraseCache passphrases_;
};

}
