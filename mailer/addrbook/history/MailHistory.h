#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "addrbook/Watchers.h"
#include "addrbook/history/DoNotTrack.h"
#include "core/StoredFiles.h"

namespace mailer {
class Settings;
class UserPrompts;
}

namespace mailer::addrbook {

// One correspondent in the address history.
struct TMailHistoryItem {
    std::string address; // as first seen
    std::string name;
    std::optional<std::chrono::sys_seconds> lastFrom; // the last message received from the address
    std::optional<std::chrono::sys_seconds> lastTo;   // the last message sent to it
    bool keep = false;                                // never removed by purging or by a pattern
    // The two parts of the identity of the virtual folder that shows the person's messages.
    std::optional<std::pair<std::int64_t, std::int64_t>> virtualFolder;

    std::optional<std::chrono::sys_seconds> LastDate() const { return std::max(lastFrom, lastTo); }
};

// Refuses an address that is empty or holds control characters.
Status CheckHistoryAddress(std::string_view address);

// The record of correspondents, one for each address, with its do-not-track list.
//
// Every function may be called from any thread. The file is opened by the first call that needs it, and a
// change is on disk when the call returns. Addresses are compared by their AddressMatchKey.
class TMailHistory {
public:
    TMailHistory(StoredFiles& files, std::filesystem::path folder);
    ~TMailHistory();

    Result<std::vector<TMailHistoryItem>> GetItems();
    // Returns ErrorKind::NotFound if the address has no record.
    Result<TMailHistoryItem> Find(std::string_view address);
    // A record takes the name if it has none yet, or only its address as a name.
    Result<TMailHistoryItem> FindOrAdd(std::string_view address, std::string_view name = {});
    // Adds records, or merges names and the later dates into existing ones. Addresses that hold control
    // characters are skipped. The do-not-track list is not asked; see ShouldTrack.
    Status AddCollected(std::span<const TMailHistoryItem> collected);
    // Stores the name, keep flag and virtual folder of the record with the item's address.
    Status Update(const TMailHistoryItem& item);

    // These return the number of records removed. Both first copy the file, and ask if that fails.
    // Purge applies the limit in the settings, by age or by number; the oldest records go first. A limit of 0
    // is no limit. An unattended purge removes nothing if more than half of the records would go, because the
    // clock may be wrong.
    enum class Purging { ByUser, Unattended };
    Result<std::size_t> Purge(const Settings& settings, std::chrono::sys_seconds now, UserPrompts& prompts,
                              Purging how = Purging::ByUser);
    Result<std::size_t> PurgeAll(UserPrompts& prompts);
    Result<std::size_t> RemoveMatching(MaskType type, std::string_view pattern);

    // Returns false for every address while the do-not-track list cannot be read.
    bool ShouldTrack(std::string_view address);
    // A missing file is an empty text. Do not write the text back after an error.
    Result<std::string> ReadDoNotTrack();
    Status WriteDoNotTrack(std::string_view text);
    Status AddToDoNotTrack(MaskType type, std::string_view pattern);

    // Makes the next call read both files again, as after a restore.
    void Reopen();

    // The addresses whose messages are being searched now.
    void BeginScanAddress(std::string_view address);
    void EndScanAddress(std::string_view address);
    bool IsAddressScanning(std::string_view address) const;

    // Notified after records were added or removed.
    Watchers<> onItemsChanged;
    // Notified with the address of a record that has changed, or whose scan has begun or ended.
    Watchers<const std::string&> onItemChanged;

private:
    class Storage;
    using Selector = std::function<std::vector<TMailHistoryItem>(std::vector<TMailHistoryItem>)>;

    Status Open();
    // `select` gets all records and returns those to remove.
    Result<std::size_t> Remove(const Selector& select);
    Status BackUp(UserPrompts& prompts);
    void SetScanning(std::string_view address, bool scanning);

    StoredFiles& files_;
    const std::filesystem::path path_, doNotTrackPath_;
    std::recursive_mutex mutex_; // guards both files, storage_ and doNotTrack_
    std::unique_ptr<Storage> storage_;
    std::optional<DoNotTrackList> doNotTrack_;
    mutable std::mutex scanningMutex_; // guards scanning_
    std::set<std::string> scanning_;
};

}
