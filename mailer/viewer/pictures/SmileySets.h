#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "viewer/text/Smileys.h"

namespace mailer {
class Settings;
}

namespace mailer::viewer {

// The smileys and sender pictures of the user's sets, the built-in smileys, and the user's rewriting rules.
// It is immutable, so any thread may use it.
class SmileySets {
public:
    // Reads "images/*.msl" and "txt2html.regexps" from `folder`, and records new sets in the settings.
    SmileySets(Settings& settings, const std::filesystem::path& folder,
               const std::filesystem::path& dataFolder);

    const TTextToImageDescrList& List() const { return list_; }
    // Returns the file of an entry's picture.
    std::optional<std::string> ReadPicture(const TTextToImageDescr& entry) const;
    // Replaces the smileys of a page and applies the rewriting rules.
    std::string Preprocess(std::string_view html) const;

private:
    const std::filesystem::path pictureFolder_;
    TTextToImageDescrList list_;
    std::string rewriteRules_;
};

// Loads the sets from the data folder if it has any, otherwise from the program's folder. Main thread only.
std::shared_ptr<const SmileySets> LoadSmileySets(Settings& settings, const std::filesystem::path& dataFolder);

}
