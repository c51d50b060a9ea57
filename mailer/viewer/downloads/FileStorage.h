#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "core/base/Result.h"

namespace mailer {
class StoredFiles;
namespace platform {
class Clock;
}
}

namespace mailer::viewer {

enum class CachedKind { Picture, HintPage, InfoPage, ServerInfo, FilesConfig, UserPhoto };

// The cache of downloaded files, by their exact address. Main thread only, except where noted.
class TFileStorage {
public:
    // Loads the database, and deletes expired files and those that it does not list.
    TFileStorage(StoredFiles& files, std::filesystem::path folder, const platform::Clock& clock);
    ~TFileStorage() { Save(); }

    std::optional<std::string> Read(const std::string& url);
    // Returns whether the file has a lifetime that is over.
    bool NeedsRefresh(const std::string& url) const;
    void Forget(const std::string& url);

    // Writes a new file and returns its name, for Add. Any thread.
    Result<std::string> WriteFile(std::string_view bytes) const;
    void Add(const std::string& url, std::string fileName, CachedKind kind);
    // Writes the database if it has changed.
    void Save();

private:
    struct Record {
        std::string fileName;
        std::chrono::sys_seconds downloaded, lastUse;
        std::chrono::seconds lifetime{};
        CachedKind kind;
    };

    StoredFiles& files_;
    const std::filesystem::path folder_;
    const platform::Clock& clock_;
    std::map<std::string, Record> records_;
    bool isChanged_ = false;
};

}
