#pragma once

#include <atomic>

#include "core/platform/RequestQueue.h"
#include "secure/Context.h"

namespace mailer::secure {

// Shows the engines' questions on the main thread.
class SecureQuestions final : public SecurePrompts {
public:
    SecureQuestions(platform::RequestQueue& mainQueue, const platform::Clock& clock)
        : mainQueue_(mainQueue), clock_(clock) {}

    std::optional<std::string> AskPassphrase(const std::string& text, std::stop_token stop) override;
    bool Confirm(const std::string& text, std::stop_token stop) override;
    std::optional<std::size_t> Choose(const std::string& text, const std::vector<std::string>& choices,
                                      std::stop_token stop) override;
    std::optional<std::size_t> ChooseOne(const std::string& text, const std::vector<std::string>& choices,
                                         bool& isAlways, std::stop_token stop) override;
    std::shared_ptr<void> ShowWaiting(const std::string& text, std::stop_source stop) override;

    // Whether the user has declined to give a passphrase within the last minute.
    bool WasJustDeclined() const { return clock_.Steady() < quietUntil_.load(); }

private:
    platform::RequestQueue& mainQueue_;
    const platform::Clock& clock_;
    std::atomic<platform::SteadyTime> quietUntil_{};
};

}
