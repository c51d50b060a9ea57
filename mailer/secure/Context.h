#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/platform/Clock.h"

namespace mailer {
class Settings;
}
namespace mailer::addrbook {
class AddressBooks;
}

namespace mailer::secure {

// The engines' questions. Any thread may ask and waits for the answer. The base class declines everything.
class SecurePrompts {
public:
    virtual ~SecurePrompts() = default;
    virtual std::optional<std::string> AskPassphrase(const std::string& /*text*/, std::stop_token) {
        return {};
    }
    virtual bool Confirm(const std::string& /*text*/, std::stop_token) { return false; }
    virtual std::optional<std::size_t> Choose(const std::string& /*text*/,
                                              const std::vector<std::string>& /*choices*/, std::stop_token) {
        return {};
    }
    // Asks which one to use. `isAlways` is set if the user wants no further questions.
    virtual std::optional<std::size_t> ChooseOne(const std::string& /*text*/,
                                                 const std::vector<std::string>& /*choices*/,
                                                 bool& /*isAlways*/, std::stop_token) {
        return {};
    }
    // Shows that work is taking long, until the result is destroyed. The user can end it through `stop`.
    virtual std::shared_ptr<void> ShowWaiting(const std::string& /*text*/, std::stop_source /*stop*/) {
        return {};
    }
};

// All of it outlives every call of an engine.
struct SecureContext {
    const Settings& settings;
    const platform::Clock& clock;
    addrbook::AddressBooks& books;
    SecurePrompts& prompts;
};

// Keeps passphrases in memory for a limited time. Thread-safe.
class PassphraseCache {
public:
    explicit PassphraseCache(const platform::Clock& clock) : clock_(clock) {}
    ~PassphraseCache() { Clear(); }

    // Zero minutes keep it until the program ends.
    void Put(const std::string& name, const std::string& passphrase, int minutes);
    std::optional<std::string> Find(const std::string& name);
    void Clear();

private:
    struct Entry {
        std::string passphrase;
        platform::SystemTime expires; // Calendar time, because it also passes while the computer sleeps.
    };

    const platform::Clock& clock_;
    std::mutex mutex_; // guards entries_
    std::map<std::string, Entry> entries_;
};

}
