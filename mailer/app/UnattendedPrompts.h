#pragma once

#include <functional>
#include <optional>

#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

// Shows the engine's questions, but hands plain messages to `report` first. A script would wait for ever for
// the OK of a box that is not seen.
class UnattendedPrompts final : public UserPrompts {
public:
    // `report` is called by the main thread. It returns false if the message should be shown.
    using Report = std::function<bool(const std::string& text)>;

    UnattendedPrompts(platform::RequestQueue& mainThread, Report report)
        : mainThread_(mainThread), report_(std::move(report)), windows_(mainThread) {}

    using UserPrompts::Ask;
    Answer Ask(const Prompt& prompt, bool& checked) override {
        if (prompt.buttons == Buttons::Ok && prompt.checkText.empty()) {
            const std::optional<bool> isReported =
                mainThread_.Call([this, text = prompt.text] { return report_(text); });
            if (!isReported) return Answer::Cancel;
            if (*isReported) return Answer::Ok;
        }
        return windows_.Ask(prompt, checked);
    }

private:
    platform::RequestQueue& mainThread_;
    Report report_;
    WindowPrompts windows_;
};

}
