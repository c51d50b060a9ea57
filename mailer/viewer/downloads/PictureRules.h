#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace mailer {
class StoredFiles;
namespace platform {
class Clock;
}
}

namespace mailer::viewer {

// The message that refers to a picture.
struct PictureContext {
    std::string folder, sender, subject;
    auto operator<=>(const PictureContext&) const = default;
};

enum class PictureDecision { Allow, Deny, Undecided };

struct TImgDlRule {
    enum class Source { Url, Folder, Email };
    enum class Condition { Begin, Substring, Equal, RegExp }; // Folders and senders must always be equal.

    Source source = Source::Url;
    Condition condition = Condition::Begin;
    std::string pattern = {}; // A rule without one never applies.
    bool allow = true;
    bool enabled = true;
    std::string firstTime = {}, secondTime = {}, comment = {}; // only stored

    // `url` must be in the form of HttpUrl::ToText.
    PictureDecision Match(std::string_view url, const PictureContext& context) const;
    bool operator==(const TImgDlRule&) const = default;
};

// Decides which remote pictures may be fetched. A new installation fetches none. Main thread only.
class TImgRulesMngr {
public:
    enum class Mode {
        AllDisable,
        AllEnable,
        DenyUnknown,
        DenyDenied,
        LearnInteractive,
        PermitOnce,
        PermitUntil
    };

    // Loads the file. If it exists but cannot be read, Save refuses to overwrite it.
    TImgRulesMngr(StoredFiles& files, std::filesystem::path path, const platform::Clock& clock);

    PictureDecision Check(std::string_view url, const PictureContext& context);
    Status Save();

    // Call Save after a change.
    Mode mode = Mode::DenyUnknown;
    std::vector<TImgDlRule> rules;

private:
    StoredFiles& files_;
    const std::filesystem::path path_;
    const platform::Clock& clock_;
    Status loaded_;
    std::chrono::sys_seconds permittedUntil_{};
    std::vector<std::string> unreadLines_;
};

}
