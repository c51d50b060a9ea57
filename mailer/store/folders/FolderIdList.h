#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer {

// Folders as settings and rules remember them: by the two ids that stay when a folder is renamed or moved,
// and by the path, which finds it again after it was recreated. Entries whose folder is gone stay in the
// list.
class TFolderIDList {
public:
    TFolderIDList() = default;
    // Entries "id:unique id:path" joined by ","; those without both ids are dropped.
    TFolderIDList(const MailStore& store, std::string_view text);
    struct StoredEntry {
        std::string text, path;
    };
    // Splits such a text into its entries, also those of folders that are gone.
    static std::vector<StoredEntry> ReadEntries(std::string_view text);

    bool includeSubfolders = false;

    void Add(const TMailFolder& folder);
    bool empty() const { return entries_.empty(); }
    // The folder itself or, with includeSubfolders, one above it.
    bool Contains(const TMailFolder& folder) const;

    // Those that exist, in the order of their ids; or each of them followed by all below it, none twice. Of
    // an account's root folder and of virtual folders only those below are given then.
    std::vector<TMailFolder*> GetFolders(const MailStore& store) const;
    std::vector<TMailFolder*> GetFoldersAndBelow(const MailStore& store) const;
    std::string GetText(const MailStore& store) const;

private:
    struct Entry {
        std::int64_t folderId = 0, uniqueId = 0;
        auto operator<=>(const Entry&) const = default;
    };
    void Add(Entry entry);

    std::vector<Entry> entries_; // sorted
};

}
