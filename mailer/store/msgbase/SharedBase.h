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

// The two files of a base while they are open. Compaction and repair make a new one of these; whoever reads
// keeps the one he began with.
struct OpenFiles {
    std::shared_ptr<ByteFile> data; // null: nothing was ever stored
    std::uint32_t headerSize = 0;   // offsets in the index count from behind it
    std::shared_ptr<IndexFile> index;
    // Another instance was writing, or the files cannot be written. Any repairs were made in memory.
    bool onlyToRead = false;
    std::atomic<bool> rebuilt{
        false};           // The index was rebuilt at this opening, and no Check has reported that yet.
    int newlyDamaged = 0; // The number of messages that the rebuilding marked as damaged.

    // Index entries at the end that may not be on the disk yet. So many at most: opening looks at them.
    static constexpr int kMaxUnsynced = 64;
    int unsynced = 0; // the writer's

    // Once for each opening, a walk over all messages makes sure that the files hold what the index says.
    std::atomic<bool> checked{false};

    // Numbers by the hash of their Message-ID and by their UID, once somebody looked for one. Candidates: the
    // finder looks at them.
    struct Lookups {
        std::unordered_multimap<std::uint64_t, MessageNumber> byMessageId;
        std::unordered_multimap<std::uint32_t, MessageNumber> byUid;
    };
    std::mutex lookupsMutex; // guards the next one
    std::optional<Lookups> lookups;
    std::atomic<bool> hasLookups{false};

    std::uint64_t PositionOf(const MessageRecord& record) const { return headerSize + record.dataOffset; }
};

// The paths that belong to one base.
struct BasePaths {
    explicit BasePaths(const std::filesystem::path& dataFile);

    std::filesystem::path data, index, oldIndex;
    // A data file and an index that replace the present ones. They are complete when `readyIndex` has its
    // name; from then on the swap is finished by whoever opens the base next.
    std::filesystem::path newData, newIndex, readyIndex;
    std::filesystem::path lock;
};

// What all TUnixMsgBase objects for one data file share: the open files, and the order of those who write.
//
// Locks, in the order in which they are taken: `compacting`, `writing_`, `mutex_`. Readers of
// an open base take only the last one, which nobody holds across work on the disk.
class SharedBase {
public:
    static std::shared_ptr<SharedBase> For(StoredFiles& files, const std::filesystem::path& dataFile);
    SharedBase(StoredFiles& files, const std::filesystem::path& dataFile) : files_(files), paths_(dataFile) {}

    // For readers: the files as they are now, opened and put right when nobody had them open.
    Result<std::shared_ptr<OpenFiles>> Current();

    // For one change. While it lives, no other thread or instance writes.
    class Writing {
    public:
        Writing(Writing&& other) noexcept = default;
        ~Writing();

        OpenFiles* operator->() const { return files_.get(); }
        const std::shared_ptr<OpenFiles>& Files() const { return files_; }
        // New files take the place of the present ones, for all who come from now on.
        void Replace(std::shared_ptr<OpenFiles> files);
        // After a failed write: the next one opens the files anew and sees what is there.
        void MarkSuspect();
        // Keeps other instances from writing for longer than this change.
        const std::shared_ptr<platform::FileLock>& Lock() const { return lock_; }

    private:
        friend class SharedBase;
        Writing(SharedBase& base, std::unique_lock<std::mutex> order)
            : base_(&base), order_(std::move(order)) {}

        SharedBase* base_;
        std::unique_lock<std::mutex> order_; // owns nothing once it was moved from
        std::shared_ptr<platform::FileLock> lock_;
        std::shared_ptr<OpenFiles> files_;
    };
    // An error of kind Busy when another instance keeps writing for too long. Makes the files when there are
    // none.
    enum class Patience { Normal, None };
    Result<Writing> BeginWriting(const MessageBaseOwner* owner, Patience patience = Patience::Normal);
    void WaitForWriter() { const std::lock_guard order(writing_); }
    // See TUnixMsgBase::SetAway.
    void SetAway(bool away);

    // Writes data and index beside the present ones and puts both in their place; see BasePaths.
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

    // Returns true if its UID and Message-ID tables are filled.
    bool HasLookups();

    std::mutex compacting; // one compaction or repair at a time

    const BasePaths& Paths() const { return paths_; }
    StoredFiles& Files() const { return files_; }

private:
    // Tells whether another instance has changed the files.
    struct Stamp {
        struct One {
            ino_t file = 0;
            off_t size = 0;
            std::int64_t time = 0;
            bool operator==(const One&) const = default;
        } data, index;
        bool operator==(const Stamp&) const = default;
    };
    Stamp TakeStamp() const;
    std::shared_ptr<OpenFiles> Valid();
    bool IsAway();
    // All below with writing_ held.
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
    std::mutex writing_;                     // held across one change, its syncs included
    std::weak_ptr<platform::FileLock> lock_; // guarded by writing_

    std::atomic<int> rebuilds_ = 0;
    std::atomic<bool> needsRebuild_ = false, beingRepaired_ = false;

    std::mutex mutex_; // guards everything below
    std::shared_ptr<OpenFiles> now_;
    Stamp stamp_; // of the files as this instance left them
    bool busy_ = false;
    bool away_ = false;
};

// Recovery.cpp: what opening a base puts right.

// Takes in what was stored behind the last message that the index knows, and cuts off what a write that was
// ended left there. The caller holds the lock.
Status IndexLateRecords(OpenFiles& files);
// Whether the last messages of the index are really in the data file.
Result<bool> EndIsSound(const OpenFiles& files);
// Writes a new index from the data file and from all that can be read of the old one, which stays beside it
// under another name.
Status RebuildIndex(SharedBase& base, OpenFiles& files);
// Gives the present file a second name, "MESSAGES.IBK" and then "MESSAGES.IB0" and on, that outlives its
// replacement.
Result<std::filesystem::path> KeepBackup(const std::filesystem::path& file, std::string_view stem);
// Copies bytes that belong to no whole message to a file "part0001.bin" beside the base.
Result<std::filesystem::path> SavePart(SharedBase& base, const ByteFile& data, std::uint64_t from,
                                       std::uint64_t to);
// The index entry for a record whose message only the data file knows.
Result<IndexEntry> EntryOfRecord(const OpenFiles& files, std::uint64_t position,
                                 const struct DataRecord& record);
// Whether everything that the index speaks of lies within the files, and its counters are right.
Result<bool> IndexIsSound(const OpenFiles& files);
// Walking.cpp: new messages, and those with new identifiers, can be found at once.
void AddLookups(OpenFiles& files, std::span<const IndexEntry> entries);
// OldIndex.cpp: makes the index from one of older versions. False when that can't be read; it stays then.
Result<bool> ConvertOldIndex(SharedBase& base, OpenFiles& files);

}
