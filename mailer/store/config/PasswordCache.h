#pragma once

#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"
#include "crypto/MasterKey.h"

namespace mailer {

// Passwords that the user asked to keep, by the names of what they open. Names and passwords are sealed, in
// memory and in the file. Safe from any thread.
class PasswordCache {
public:
    PasswordCache(StoredFiles& files, const std::filesystem::path& dataFolder, const crypto::SecretBox& box);

    // Empty when there is none. The name counts to the letter.
    std::string GetCachedPassword(std::string_view name) const;
    // An empty password forgets the name.
    void SetCachedPassword(std::string_view name, std::string_view password);

    // Writes the file if something changed. Call it after a change; the program also does at exit.
    Status Store();

private:
    struct Entry {
        std::string name, password; // sealed
    };
    std::vector<Entry>::const_iterator Find(std::string_view name) const;

    StoredFiles& files_;
    const std::filesystem::path file_;
    const crypto::SecretBox& box_;
    Status readable_;

    mutable std::mutex mutex_; // guards everything below
    std::vector<Entry> entries_;
    bool changed_ = false;
};

}
