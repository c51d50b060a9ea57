#pragma once

#include "core/platform/RequestQueue.h"
#include "crypto/tokens/Tokens.h"

namespace mailer::tokens {

// Shows the questions about tokens on the main thread. Installed while it exists.
class TokenQuestions final : public TokenPrompts {
public:
    // `minutesLoggedIn` answers TokenPrompts::MinutesLoggedIn on any thread. `otherWay` is the caption of the
    // button that declines, if there is another way than the token.
    TokenQuestions(platform::RequestQueue& mainQueue, std::function<std::optional<int>()> minutesLoggedIn,
                   std::string otherWay = {})
        : mainQueue_(mainQueue),
          minutesLoggedIn_(std::move(minutesLoggedIn)),
          otherWay_(std::move(otherWay)) {
        InstallPrompts(this);
    }
    ~TokenQuestions() override { InstallPrompts(nullptr); }

    std::optional<std::string> AskPin(const PinQuestion& question, std::stop_token stop) override;
    bool AskToPlugIn(const std::string& text, const Token& token, std::stop_token stop) override;
    bool AskToTryAgain(const std::string& text, std::stop_token stop) override;
    std::shared_ptr<void> ShowSilence(std::function<void()> cancel) override;
    std::optional<int> MinutesLoggedIn() override { return minutesLoggedIn_(); }

private:
    platform::RequestQueue& mainQueue_;
    const std::function<std::optional<int>()> minutesLoggedIn_;
    const std::string otherWay_;
};

}
