#pragma once

#include <filesystem>
#include <span>

#include "cardfile/ListData.h"
#include "core/IniFile.h"

namespace mailer::cardfile {

// The file with all value lists, opened for one task. Each write replaces the file atomically and keeps the
// previous version. After a failed write, open the store again.
class TListDataIO {
public:
    TListDataIO(StoredFiles& files, const std::filesystem::path& dataFolder);

    // Reports a store that could not be read. It then appears empty and refuses to be written.
    const Status& GetStatus() const { return ini_.GetStatus(); }
    std::vector<ListKey> GetListIndex() const;
    // Returns an empty list if there is none with that key.
    TListData LoadList(const ListKey& key) const;
    std::vector<TListData> LoadAll() const;

    // Adds the lists, replacing those with the same keys.
    Status WriteLists(std::span<const TListData> lists);
    // Makes these the only lists.
    Status Rewrite(std::span<const TListData> lists);
    // Makes the lists of another store, such as one from a backup, the listed ones. `content` is deciphered.
    Status ImportFile(std::string_view content);

private:
    Status Write(std::span<const TListData> lists, std::vector<ListKey> index);

    StoredFiles& files_;
    const std::filesystem::path path_;
    TBigIniFile ini_;
};

}
