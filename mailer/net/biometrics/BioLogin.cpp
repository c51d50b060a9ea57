#include "net/biometrics/BioLogin.h"

#include <map>
#include <mutex>
#include <optional>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/Stopwatch.h"
#include "crypto/Hash.h"
#include "net/biometrics/BioApi.h"
#include "net/biometrics/TextNames.h"

namespace mailer::net {

namespace {

constexpr std::size_t kLineLength = 498;

struct Credential {
    std::string record;
    std::optional<platform::Stopwatch> captured = {};
    std::chrono::minutes keep{0};

    ~Credential() { Wipe(record); }
};

class CredentialCache {
public:
    // Removes the account's entry, and returns it unless it has expired.
    Credential Take(std::uint32_t account, const platform::Clock& clock) {
        const std::lock_guard lock(mutex_);
        std::erase_if(entries_, [&clock](const auto& entry) {
            return entry.second.captured->Elapsed(clock) >= entry.second.keep;
        });
        const auto node = entries_.extract(account);
        return node ? node.mapped() : Credential();
    }

    void Put(std::uint32_t account, const Credential& credential) {
        const std::lock_guard lock(mutex_);
        entries_[account] = credential;
    }

private:
    std::mutex mutex_; // Guards the map.
    std::map<std::uint32_t, Credential> entries_;
};

}

Error BioNotOffered() { return Error(ErrorKind::Refused, GetLng(NamedText::BioNotOffered)); }

Status BioLogin::LogIn(const std::string& user, const Dialogue& dialogue) const {
    if (!dialogue.isEncrypted) return Error(ErrorKind::Refused, GetLng(NamedText::BioNeedsTls));
    static CredentialCache cache;
    Credential credential = keep.count() > 0 ? cache.Take(account, clock) : Credential();
    if (credential.record.empty()) {
        dialogue.log(FormatText(NamedText::BioReading, reader));
        Result<std::string> captured = CaptureBioRecord(reader);
        if (!captured) return captured.error();
        credential.record = std::move(*captured);
        credential.captured.emplace(clock);
        credential.keep = keep;
    }

    const std::string command = "AUTH " + std::string(kMechanism) + ' ';
    Status done =
        dialogue.send(command + crypto::Base64(user + '\0' + std::to_string(credential.record.size())),
                      command + "********");
    std::string text = crypto::Base64(credential.record);
    int lines = 1;
    for (std::size_t at = 0; done && at < text.size(); at += kLineLength, ++lines)
        done = dialogue.send(std::string_view(text).substr(at, kLineLength), "********");
    Wipe(text);
    for (; done && lines > 0; --lines) done = dialogue.readReply();
    if (!done) return done;
    if (keep.count() > 0) cache.Put(account, credential);
    dialogue.log(GetLng(NamedText::BioAuthenticated));
    return {};
}

}
