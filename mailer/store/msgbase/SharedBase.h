#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/StoredFiles.h"
#include "core/base/Result.h"
#include "core/platform/File.h"
#include "store/msgbase/IndexFile.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

class MessageBaseOwner;

// The two open files of a base. Compaction and repair create a new object; a reader keeps the one it started
// with.
struct OpenFiles {
    std::shared_ptr<ByteFile> data; // null: nothing was ever stored
    std::uint32_t headerSize = 0;   // Offsets in the index are relative to the end of this header.
    std::shared_ptr<IndexFile> index;
    // Another instance was writing, or the files cannot be written. Any repairs were made in memory.
    bool onlyToRead = false;
    std::atomic<bool> rebuilt{
        false};           // The index was rebuilt at this opening, and no Check has reported that yet.
    int newlyDamaged = 0; // The number of messages that the rebuilding marked as damaged.

    // At most this many entries at the end of the index may not be on disk yet. Opening checks them.
    static constexpr int kMaxUnsynced = 64;
    int unsynced = 0; // Used by the writer only.

    // Set once IndexIsSound has passed for this opening.
    std::atomic<bool> checked{false};

    // Numbers by the hash of their Message-ID, filled on first use. They are only
    // candidates, which the caller verifies.
    struct Lookups {
        std::unordered_multimap<std::uint64_t, MessageNumber> byMessageId;
    };
    std::mutex lookupsMutex; // Guards lookups.
    std::optional<Lookups> lookups;
    std::atomic<bool> hasLookups{false};

    std::uint64_t PositionOf(const MessageRecord& record) const { return headerSize + record.dataOffset; }
};

// The paths that belong to one base.
struct BasePaths {
    explicit BasePaths(const std::filesystem::path& dataFile);

    std::filesystem::path data, index, oldIndex;
    // The replacements for the data file and the index. They are complete once `readyIndex` exists; from then
    // on the next opening finishes the swap.
    std::filesystem::path newData, newIndex, readyIndex;
    std::filesystem::path lock;
};

// What all TUnixMsgBase objects for one data file share: the open files and the write lock.
//
// The lock order is `compacting`, `writing_`, `mutex_`. Readers of an open base take only `mutex_`, which is
// never held during disk work.
class SharedBase {
public:
    static std::shared_ptr<SharedBase> For(StoredFiles& files, const std::filesystem::path& dataFile);
    SharedBase(StoredFiles& files, const std::filesystem::path& dataFile) : files_(files), paths_(dataFile) {}

    // Returns the present files for reading, opening and recovering them if necessary.
    Result<std::shared_ptr<OpenFiles>> Current();

    // The right to make one change. While it exists, no other thread or instance writes.
    class Writing {
    public:
        Writing(Writing&& other) noexcept = default;
        ~Writing();

        OpenFiles* operator->() const { return files_.get(); }
        const std::shared_ptr<OpenFiles>& Files() const { return files_; }
        // Replaces the open files for all later operations.
        void Replace(std::shared_ptr<OpenFiles> files);
        // Call this after a failed write. The next operation then opens the files again.
        void MarkSuspect();
        // Holding this keeps other instances from writing after the change has ended.
        const std::shared_ptr<platform::FileLock>& Lock() const { return lock_; }

    private:
        friend class SharedBase;
        Writing(SharedBase& base, std::unique_lock<std::mutex> order)
            : base_(&base), order_(std::move(order)) {}

        SharedBase* base_;
        std::unique_lock<std::mutex> order_; // It owns nothing after a move.
        std::shared_ptr<platform::FileLock> lock_;
        std::shared_ptr<OpenFiles> files_;
    };
    // Fails with Busy if another instance keeps writing for too long. Creates the files if there are none.
    enum class Patience { Normal, None };
    Result<Writing> BeginWriting(const MessageBaseOwner* owner, Patience patience = Patience::Normal);
    void WaitForWriter() { const std::lock_guard order(writing_); }
    // See TUnixMsgBase::BlockWrites.
    void BlockWrites(bool blocked);

    // Replacement files, which are written next to the present ones; see BasePaths.
    struct NewFiles {
        std::shared_ptr<ByteFile> data; // null: the present data file stays
        std::shared_ptr<IndexFile> index;
    };
    Result<NewFiles> MakeNewFiles(bool withData);
    Status Swap(const NewFiles& fresh);
    void DropNewFiles();

    // Makes the next opening rebuild the index, unless that has happened since RebuildCount returned `seen`.
    void RequestRebuild(int seen);
    int RebuildCount() const { return rebuilds_; }
    void SetBeingRepaired(bool repairing) { beingRepaired_ = repairing; }
    bool IsBeingRepaired() const { return beingRepaired_; }

    // Returns true if its Message-ID table is filled.
    bool HasLookups();

    std::mutex compacting; // one compaction or repair at a time

    const BasePaths& Paths() const { return paths_; }
    StoredFiles& Files() const { return files_; }

    // Notices to the user name the folder once an owner is known, and the data file until then.
    void SetOwner(const MessageBaseOwner& owner);
    std::string NameForUser();

private:
    // Reveals whether another instance has changed the files, or their disk has been mounted again.
    struct Stamp {
        struct One {
            dev_t disk = 0;
            ino_t file = 0;
            off_t size = 0;
            std::int64_t time = 0;
            bool operator==(const One&) const = default;
        } data, index;
        bool operator==(const Stamp&) const = default;
    };
    Stamp TakeStamp() const;
    // Returns null if the files must be opened again. Reading may rely on the thread's ReadBatch.
    enum class Purpose { Read, Write };
    std::shared_ptr<OpenFiles> Valid(Purpose purpose);
    bool AreWritesBlocked();
    // The caller of the following functions holds writing_.
    Result<std::shared_ptr<platform::FileLock>> Lock(std::chrono::milliseconds wait);
    enum class Access {
        Write,
        Read,        // Another instance holds the lock and sees to any repairs.
        ReadAndMend, // Repairs are made on a copy of the index in memory.
    };
    Result<std::shared_ptr<OpenFiles>> Load(Access access);
    Result<std::shared_ptr<OpenFiles>> LoadOnce(Access access);
    Status Recover(OpenFiles& files);
    Result<std::shared_ptr<ByteFile>> ReplaceUnreadableData();
    Result<std::shared_ptr<ByteFile>> OpenData(bool mayWrite);
    Result<std::shared_ptr<ByteFile>> MakeData();
    Status FindHeader(OpenFiles& files, bool mayWrite);
    Status OpenIndex(OpenFiles& files, Access access);
    Status MakeFiles(OpenFiles& files);
    Status FinishSwap();

    StoredFiles& files_;
    const BasePaths paths_;
    std::mutex nameMutex_; // Guards folderName_.
    std::string folderName_;
    std::mutex writing_;                     // held across one change, its syncs included
    std::weak_ptr<platform::FileLock> lock_; // guarded by writing_

    std::atomic<int> rebuilds_ = 0;
    std::atomic<bool> needsRebuild_ = false, beingRepaired_ = false;

    std::mutex mutex_; // guards everything below
    std::shared_ptr<OpenFiles> now_;
    int opening_ = 0; // Identifies now_ in a ReadBatch.
    Stamp stamp_;     // The files as this instance left them.
    bool busy_ = false;
    bool writesBlocked_ = false;
};

// Recovery.cpp and Rebuilding.cpp

// Indexes the records after the last one that the index knows, and cuts off an interrupted write. The caller
// holds the lock.
Status IndexLateRecords(OpenFiles& files);
// Returns whether the last messages of the index are in the data file.
Result<bool> EndIsSound(const OpenFiles& files);
// Writes a new index from the data file and whatever is intact in the old index, which is kept under another
// name. Marks damaged messages and tells the user.
Status RebuildIndex(SharedBase& base, OpenFiles& files);
// Gives the file a second name that outlives its replacement: "MESSAGES.IBK", then "MESSAGES.IB0" and so on.
Result<std::filesystem::path> KeepBackup(const std::filesystem::path& file, std::string_view stem);
// Copies bytes that belong to no whole message to a file "part0001.bin" beside the base.
Result<std::filesystem::path> SavePart(SharedBase& base, const ByteFile& data, std::uint64_t from,
                                       std::uint64_t to);
// Returns the index entry for a record that only the data file has.
Result<IndexEntry> EntryOfRecord(const OpenFiles& files, std::uint64_t position,
                                 const struct DataRecord& record);
// Returns whether the index records are plausible, point into the files and match the counters.
Result<bool> IndexIsSound(const OpenFiles& files);
// Walking.cpp: adds new messages to the lookup table.
void AddLookups(OpenFiles& files, std::span<const IndexEntry> entries);
// OldIndex.cpp: converts the index of an older version. Returns false, and keeps it, if it cannot be read.
Result<bool> ConvertOldIndex(SharedBase& base, OpenFiles& files);

}
