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

    // A file that does not compile is put aside and the user told; the built-in definitions hold then. A
    // plain file of an earlier time is taken over, and goes once the enciphered one can be read.
    Status Load();
    // Refuses while the stored file could not be read but may be whole.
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
