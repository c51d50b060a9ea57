#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace mailer {
class Settings;
}

namespace mailer::html {

// The templates and pictures of hint pages, in one folder for each language. A built-in page is written there
// on first use, so that the user can edit it. Its second line is a stamp with its version and checksum. Any
// thread.
class HintFiles {
public:
    HintFiles(const std::filesystem::path& dataFolder, const Settings& settings)
        : folder_(dataFolder / "hints"), settings_(settings) {}

    // `code` is the name of the language's folder, such as "GER".
    void SetLanguage(std::string code);

    // Both return nothing for a name that is not a plain file name. A page that the user has switched off
    // counts as missing. A template is returned as UTF-8, without its stamp.
    std::optional<std::string> ReadHintTemplateText(std::string_view name);
    std::optional<std::string> ReadFile(std::string_view name);

    bool IsHintSwitchedOff(std::string_view name) const;

    // Moves outdated pages that the user has not edited to numbered backups. The first read calls it.
    void RetireOldHintTemplates() const;

private:
    const std::filesystem::path folder_;
    const Settings& settings_;
    std::mutex mutex_; // guards the members below, and the writing of pages
    std::string language_ = "ENG";
    bool hasRetired_ = false;
};

// Returns the checksum that a stamp holds for this page.
std::uint32_t HintChecksum(std::string_view page);

}
