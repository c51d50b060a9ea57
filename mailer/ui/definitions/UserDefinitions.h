#pragma once

#include <filesystem>
#include <string>

#include "core/StoredFiles.h"
#include "ui/definitions/PropertyManager.h"

namespace mailer {

// The user's changes in the definition language, as CompileUser() reads them.
std::string WriteUserChanges(const TPropertyManager& manager);

// The file that keeps them: "kvuser.EEF", or "kvuser.DEF" while nothing is enciphered.
class UserDefinitionsFile {
public:
    UserDefinitionsFile(TPropertyManager& manager, StoredFiles& files, std::filesystem::path folder)
        : manager_(manager), files_(files), folder_(std::move(folder)) {}

    // A file with a syntax error is moved aside and the user is notified; the built-in definitions then
    // apply. A plain file of an older version is converted, and deleted once the enciphered one can be read.
    Status Load();
    // Fails if the stored file could not be read but may be intact.
    Status Store();

private:
    std::filesystem::path Path() const;
    std::filesystem::path PlainPath() const;
    std::optional<std::string> ReadInclude(std::string_view name) const;

    TPropertyManager& manager_;
    StoredFiles& files_;
    std::filesystem::path folder_;
    Status loaded_;
};

}
