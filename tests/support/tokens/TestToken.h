#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/platform/File.h"
#include "crypto/tokens/Tokens.h"
#include "support/net/ServerProcess.h"
#include "support/tokens/Driver.h"

namespace mailer {

// A software token in place of all others, with the PIN "1234". Needs the server "softhsm"; use only one in
// each test program. The constructor throws std::runtime_error.
class TestToken {
public:
    TestToken();

    const tokens::Token& Get() const { return token_; }
    DriverFaults& Faults() const { return *faults_; }

    // Puts a certificate and its private key on the token, both in DER form. A hidden certificate can be read
    // only with the PIN.
    void Add(const std::string& certificate, const std::string& key, bool asksAlways = false,
             bool isHidden = false);
    // Adds another token with the same serial number and PIN, and returns the one that is listed first. The
    // other one is used from now on.
    tokens::Token AddTwin();
    void Use(const tokens::Token& token) { token_ = token; }
    void Lock();

private:
    static void Initialize(const std::string& label);

    const platform::PrivateFolder folder_ = *platform::PrivateFolder::Make("velora-test");
    tokens::Token token_;
    DriverFaults* faults_ = nullptr;
    int count_ = 0;
};

// Answers with the given PINs, one after the other, and then cancels. Installed while it exists.
class TestPrompts final : public tokens::TokenPrompts {
public:
    explicit TestPrompts(std::vector<std::string> answers = {},
                         const platform::Clock& clock = platform::SystemClock())
        : pins(std::move(answers)) {
        tokens::InstallPrompts(this, clock);
    }
    ~TestPrompts() override { tokens::InstallPrompts(nullptr); }

    bool AskToTryAgain(const std::string& text, std::stop_token) override {
        pleas.push_back(text);
        return triesAgain;
    }
    std::optional<std::string> AskPin(const tokens::PinQuestion& question, std::stop_token) override {
        questions.push_back(question);
        if (whileAsking) whileAsking();
        if (pins.empty()) return {};
        std::string pin = pins.front();
        pins.erase(pins.begin());
        return pin;
    }
    bool AskToPlugIn(const std::string& text, const tokens::Token&, std::stop_token) override {
        pleas.push_back(text);
        return plugIn && plugIn();
    }
    std::optional<int> MinutesLoggedIn() override { return minutes; }

    std::vector<std::string> pins, pleas;
    std::vector<tokens::PinQuestion> questions;
    std::function<bool()> plugIn;
    std::function<void()> whileAsking;
    bool triesAgain = false;
    std::optional<int> minutes;
};

}
