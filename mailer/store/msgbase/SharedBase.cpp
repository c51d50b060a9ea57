#include "store/msgbase/SharedBase.h"

#include <sys/stat.h>

#include <algorithm>
#include <deque>
#include <map>
#include <thread>
#include <utility>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DamageReport.h"
#include "store/msgbase/ExpectedBases.h"
#include "store/msgbase/ReadBatch.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using platform::OpenMode;

namespace {

constexpr auto kWriterPatience = 30s;
constexpr auto kReaderPatience = 5s;

// The most recently used bases stay open, because they are usually needed again soon. Those with
// Message-ID tables have a larger limit of their own, because filling the tables reads the whole index.
constexpr std::size_t kKeptOpen = 4;
constexpr std::size_t kKeptOpenWithLookups = 64;

struct Registry {
    std::mutex mutex; // guards both
    std::map<std::pair<std::string, StoredFiles*>, std::weak_ptr<SharedBase>> all;
    std::deque<std::shared_ptr<SharedBase>> recent;
};

Registry& TheRegistry() {
    static Registry registry;
    return registry;
}

fs::path WithExtension(const fs::path& dataFile, const char* enciphered, const char* plain) {
    const bool isEnciphered = EqualNoCase(dataFile.extension().string(), ".EBB");
    return fs::path(dataFile).replace_extension(isEnciphered ? enciphered : plain);
}

// Numbers the openings of all bases.
std::atomic<int> openings = 0;

thread_local ReadBatch* presentBatch = nullptr;

bool IsWriteRefused(const Error& error) {
    return error.kind == ErrorKind::NoSpace || error.kind == ErrorKind::NoAccess;
}

bool Exists(const fs::path& path) {
    std::error_code ignored;
    return fs::exists(path, ignored);
}

void Remove(const fs::path& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
}

fs::path PresentData(const BasePaths& paths) {
    return Exists(paths.readyIndex) && Exists(paths.newData) ? paths.newData : paths.data;
}

fs::path PresentIndex(const BasePaths& paths) {
    return Exists(paths.readyIndex) ? paths.readyIndex : paths.index;
}

// Returns noise for bad disk blocks, so that the index is rebuilt as after any other damage. The data file is
// never read this way, because a passing fault there would cost messages.
class FileWithBadBlocks final : public ByteFile {
public:
    explicit FileWithBadBlocks(std::unique_ptr<ByteFile> file) : file_(std::move(file)) {}

    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
        const auto whole = file_->ReadAt(offset, data, size);
        if (whole || whole.error().kind != ErrorKind::Other) return whole;
        const auto length = file_->Size();
        if (!length) return whole;
        const std::uint64_t end = std::max(offset, std::min(*length, offset + size));
        int badBlocks = 0;
        for (std::uint64_t at = offset; at < end;) {
            const auto part = static_cast<std::size_t>(std::min(end - at, kBlock - at % kBlock));
            char* const place = data + (at - offset);
            if (file_->ReadAt(at, place, part).ValueOr(0) != part) {
                if (++badBlocks > kMaxBadBlocks) return whole;
                std::fill_n(place, part, '\xA5');
            }
            at += part;
        }
        return static_cast<std::size_t>(end - offset);
    }
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
        return file_->WriteAt(offset, bytes);
    }
    Result<std::uint64_t> Size() const override { return file_->Size(); }
    Status Resize(std::uint64_t size) override { return file_->Resize(size); }
    Status Sync() override { return file_->Sync(); }

private:
    static constexpr std::uint64_t kBlock = 4096;
    static constexpr int kMaxBadBlocks = 4; // More than these suggest that the whole medium is gone.

    const std::unique_ptr<ByteFile> file_;
};

Result<std::unique_ptr<ByteFile>> OpenIndexFile(StoredFiles& files, const fs::path& path, OpenMode mode) {
    auto file = files.Open(path, mode);
    if (!file) return file;
    return std::unique_ptr<ByteFile>(std::make_unique<FileWithBadBlocks>(std::move(*file)));
}

// A new directory survives a power cut only if its parents are synced.
Status MakeLastingFolders(const fs::path& folder) {
    fs::path present = folder;
    while (!present.empty() && !Exists(present)) present = present.parent_path();
    if (present == folder) return {};
    if (auto made = platform::MakeFolders(folder); !made) return made;
    for (fs::path above = folder.parent_path();; above = above.parent_path()) {
        if (auto synced = platform::SyncFolder(above); !synced) return synced;
        if (above == present || !above.has_relative_path()) return {};
    }
}

}

ReadBatch::ReadBatch() : before_(std::exchange(presentBatch, this)) {}
ReadBatch::~ReadBatch() { presentBatch = before_; }

fs::path NewIndexFileName(const fs::path& dataFile) { return WithExtension(dataFile, "EBN", "KVN"); }
fs::path OldIndexFileName(const fs::path& dataFile) { return WithExtension(dataFile, "EBI", "KVI"); }

Result<std::string> ReadWholeIndex(SharedBase& base) {
    constexpr std::uint64_t kLargest = std::uint64_t{1} << 36; // Folders with millions of messages pass 2 GB.
    const auto file = OpenIndexFile(base.Files(), PresentIndex(base.Paths()), OpenMode::Read);
    return file ? (*file)->ReadWhole(kLargest) : file.error();
}

BasePaths::BasePaths(const fs::path& dataFile)
    : data(dataFile),
      index(NewIndexFileName(dataFile)),
      oldIndex(OldIndexFileName(dataFile)),
      newData(data.string() + ".new"),
      newIndex(index.string() + ".new"),
      readyIndex(index.string() + ".ready"),
      lock(fs::path(dataFile).replace_extension("LCK")) {}

std::shared_ptr<SharedBase> SharedBase::For(StoredFiles& files, const fs::path& dataFile) {
    std::error_code ignored;
    const fs::path path = fs::absolute(dataFile, ignored).lexically_normal();
    Registry& registry = TheRegistry();
    std::vector<std::shared_ptr<SharedBase>> dropped; // They close their files after the lock is released.
    const std::lock_guard lock(registry.mutex);
    std::weak_ptr<SharedBase>& known = registry.all[{path.string(), &files}];
    std::shared_ptr<SharedBase> base = known.lock();
    if (!base) {
        std::erase_if(registry.all,
                      [&](const auto& entry) { return &entry.second != &known && entry.second.expired(); });
        known = base = std::make_shared<SharedBase>(files, path);
    }
    auto& recent = registry.recent;
    if (!recent.empty() && recent.front() == base) return base;
    std::erase(recent, base);
    recent.push_front(base);
    std::size_t plain = 0, withLookups = 0;
    std::erase_if(recent, [&](const std::shared_ptr<SharedBase>& each) {
        const bool kept = each->HasLookups() ? ++withLookups <= kKeptOpenWithLookups : ++plain <= kKeptOpen;
        if (!kept) dropped.push_back(each);
        return !kept;
    });
    return base;
}

void SharedBase::SetOwner(const MessageBaseOwner& owner) {
    std::string name = owner.DisplayName();
    const std::lock_guard lock(nameMutex_);
    folderName_ = std::move(name);
}

std::string SharedBase::NameForUser() {
    const std::lock_guard lock(nameMutex_);
    return folderName_.empty() ? paths_.data.string() : folderName_;
}

bool SharedBase::HasLookups() {
    const std::lock_guard lock(mutex_);
    return now_ && now_->hasLookups;
}

SharedBase::Stamp SharedBase::TakeStamp() const {
    const auto take = [](const fs::path& path) -> Stamp::One {
        struct stat info;
        if (::stat(path.c_str(), &info) != 0) return {};
        return {info.st_dev, info.st_ino, info.st_size,
                std::int64_t{info.st_mtim.tv_sec} * 1'000'000'000 + info.st_mtim.tv_nsec};
    };
    return {take(paths_.data), take(paths_.index)};
}

std::shared_ptr<OpenFiles> SharedBase::Valid(Purpose purpose) {
    const std::lock_guard lock(mutex_);
    if (!now_ || needsRebuild_) return nullptr;
    if (busy_ || writesBlocked_) return now_;
    ReadBatch* const batch = purpose == Purpose::Read ? presentBatch : nullptr;
    if (batch && std::ranges::count(batch->checked_, opening_)) return now_;
    if (TakeStamp() != stamp_) return nullptr;
    if (batch) batch->checked_.push_back(opening_);
    return now_;
}

Result<std::shared_ptr<OpenFiles>> SharedBase::Current() {
    if (auto files = Valid(Purpose::Read)) return files;
    const std::lock_guard order(writing_);
    if (auto files = Valid(Purpose::Read)) return files;
    if (auto there = CheckExpectedBase(paths_.data); !there) return there.error();
    // A folder without messages gets no files by being looked at.
    const bool isThere = Exists(paths_.data) || Exists(paths_.index) || Exists(paths_.readyIndex);
    const auto lock = isThere ? Lock(0ms) : Error(ErrorKind::NotFound, "");
    if (!lock) {
        const bool isBusy = lock.error().kind == ErrorKind::Busy;
        return Load(isBusy && !needsRebuild_ ? Access::Read : Access::ReadAndMend);
    }
    auto files = Load(Access::Write);
    // On a full, read-only or failing disk the folder can still be read.
    if (files || !(IsWriteRefused(files.error()) || files.error().kind == ErrorKind::Other)) return files;
    auto readable = Load(Access::ReadAndMend);
    if (readable && !IsWriteRefused(files.error()))
        TellUser(FormatText(NamedText::BaseOnFailingDisk, NameForUser(), files.error().text));
    return readable;
}

void SharedBase::RequestRebuild(int seen) {
    const std::lock_guard order(writing_);
    if (seen == rebuilds_) needsRebuild_ = true;
}

Result<std::shared_ptr<platform::FileLock>> SharedBase::Lock(std::chrono::milliseconds wait) {
    if (auto held = lock_.lock()) return held;
    auto lock = platform::FileLock::Take(paths_.lock, wait);
    if (!lock) return lock.error();
    auto shared = std::make_shared<platform::FileLock>(std::move(*lock));
    lock_ = shared;
    return shared;
}

Result<SharedBase::Writing> SharedBase::BeginWriting(const MessageBaseOwner* owner, Patience patience) {
    const auto end = std::chrono::steady_clock::now() + (patience == Patience::Normal ? kWriterPatience : 0s);
    Writing writing(*this, std::unique_lock(writing_));
    Result<std::shared_ptr<platform::FileLock>> lock = Error("");
    for (;;) {
        if (AreWritesBlocked() || (owner && !owner->AcceptsChanges(paths_.data)))
            return Error(ErrorKind::Busy, GetLng(NamedText::FolderMovedOrDeleted));
        if (auto there = CheckExpectedBase(paths_.data); !there) return there.error();
        if (auto made = MakeLastingFolders(paths_.data.parent_path()); !made) return made.error();
        lock = Lock(0ms);
        if (lock || lock.error().kind != ErrorKind::Busy || std::chrono::steady_clock::now() >= end) break;
        writing.order_.unlock(); // Readers may have to reopen the files meanwhile.
        std::this_thread::sleep_for(10ms);
        writing.order_.lock();
    }
    if (!lock) return lock.error();
    writing.lock_ = std::move(*lock);
    writing.files_ = Valid(Purpose::Write);
    if (!writing.files_ || writing.files_->onlyToRead) {
        auto loaded = Load(Access::Write);
        if (!loaded) return loaded.error();
        writing.files_ = std::move(*loaded);
    }
    const bool missing = !writing.files_->data;
    {
        const std::lock_guard guard(mutex_);
        busy_ = true;
    }
    if (missing) {
        auto made = std::make_shared<OpenFiles>();
        if (auto done = MakeFiles(*made); !done) {
            writing.MarkSuspect(); // The data file may be there already.
            return done.error();
        }
        writing.Replace(std::move(made));
    }
    return writing;
}

bool SharedBase::AreWritesBlocked() {
    const std::lock_guard guard(mutex_);
    return writesBlocked_;
}

void SharedBase::BlockWrites(bool blocked) {
    const std::lock_guard order(writing_);
    const std::lock_guard guard(mutex_);
    writesBlocked_ = blocked;
}

SharedBase::Writing::~Writing() {
    if (!order_.owns_lock() || !files_) return;
    const std::lock_guard guard(base_->mutex_);
    base_->busy_ = false;
    base_->stamp_ = base_->TakeStamp();
}

void SharedBase::Writing::MarkSuspect() {
    const std::lock_guard guard(base_->mutex_);
    base_->now_ = nullptr;
}

void SharedBase::Writing::Replace(std::shared_ptr<OpenFiles> files) {
    files_ = std::move(files);
    const std::lock_guard guard(base_->mutex_);
    base_->now_ = files_;
    base_->opening_ = ++openings;
}

Result<std::shared_ptr<OpenFiles>> SharedBase::Load(Access access) {
    const bool mayWrite = access == Access::Write;
    // Without the lock, another instance may be replacing the files, so what looks broken may be whole a
    // moment later.
    const auto end = std::chrono::steady_clock::now() + (access == Access::Read ? kReaderPatience : 0s);
    for (;; std::this_thread::sleep_for(20ms)) {
        if (mayWrite) {
            if (auto finished = FinishSwap(); !finished) return finished.error();
            DropNewFiles();
        }
        // A swap that cannot be finished, as on a read-only medium, is read where it stopped.
        const bool swapIsStuck = access == Access::ReadAndMend && Exists(paths_.readyIndex);
        const Stamp before = TakeStamp();
        auto loaded = LoadOnce(access);
        const Stamp after = TakeStamp();
        const bool mixed =
            !mayWrite && (Exists(paths_.readyIndex) != swapIsStuck || before.data.file != after.data.file ||
                          before.index.file != after.index.file);
        if (loaded && !mixed) {
            const std::lock_guard guard(mutex_);
            now_ = *loaded;
            opening_ = ++openings;
            if ((*loaded)->rebuilt) ++rebuilds_;
            needsRebuild_ = false;
            stamp_ = after;
            return loaded;
        }
        // A rebuild that cannot succeed must not keep the intact messages from being read.
        if (!loaded && !IsWriteRefused(loaded.error())) needsRebuild_ = false;
        if (!loaded && mayWrite) DropNewFiles();
        if (!loaded && (loaded.error().kind == ErrorKind::WrongKey || mayWrite)) return loaded;
        if (std::chrono::steady_clock::now() >= end)
            return loaded ? Error(ErrorKind::Busy,
                                  FormatText(NamedText::FolderUsedByOtherInstance, paths_.data.string()))
                          : loaded.error();
    }
}

Result<std::shared_ptr<OpenFiles>> SharedBase::LoadOnce(Access access) {
    const bool mayWrite = access == Access::Write;
    auto files = std::make_shared<OpenFiles>();
    files->onlyToRead = !mayWrite;
    auto data = OpenData(mayWrite);
    if (!data) return data.error();
    files->data = std::move(*data);
    if (!files->data) return files;
    if (auto found = FindHeader(*files, mayWrite); !found) return found.error();

    Status done = OpenIndex(*files, access);
    if (access != Access::Read) {
        if (done && !needsRebuild_) {
            done = Recover(*files);
            // A bad disk block near the end of the data file must not hide the other messages.
            if (!done && !mayWrite && done.error().kind == ErrorKind::Other) return files;
        }
        if (done ? needsRebuild_.load()
                 : done.error().kind == ErrorKind::Damaged || done.error().kind == ErrorKind::NotFound)
            done = RebuildIndex(*this, *files);
    }
    if (!done) return done.error();
    return files;
}

// Finishes what an interrupted writer left undone. Fails with Damaged if the index must be rebuilt.
Status SharedBase::Recover(OpenFiles& files) {
    if (files.index->WasInterrupted())
        if (auto counted = files.index->Recount(); !counted) return counted;
    const auto sound = EndIsSound(files);
    if (!sound) return sound.error();
    if (!*sound || !files.index->CountersArePlausible())
        return Error(ErrorKind::Damaged, GetLng(NamedText::MessageIndexDamaged));
    return IndexLateRecords(files);
}

Result<std::shared_ptr<ByteFile>> SharedBase::OpenData(bool mayWrite) {
    auto file = files_.Open(PresentData(paths_), mayWrite ? OpenMode::Write : OpenMode::Read);
    if (file) return std::shared_ptr<ByteFile>(std::move(*file));
    if (file.error().kind == ErrorKind::NotFound)
        return Exists(paths_.index) && mayWrite ? MakeData() : std::shared_ptr<ByteFile>();
    if (file.error().kind == ErrorKind::Damaged && mayWrite) return ReplaceUnreadableData();
    return file.error();
}

// Moves the data file aside, so that new mail can arrive.
Result<std::shared_ptr<ByteFile>> SharedBase::ReplaceUnreadableData() {
    const auto aside = platform::SetAside(paths_.data);
    if (!aside) return aside.error();
    TellUser(FormatText(NamedText::FilePutAside, paths_.data.string(), aside->string()));
    NoteLostMessages(paths_.data);
    return MakeData();
}

// The file gets its name only after its header is on disk, so that no data file lacks one.
Result<std::shared_ptr<ByteFile>> SharedBase::MakeData() {
    if (Exists(paths_.data))
        return Error(ErrorKind::Exists,
                     FormatText(NamedText::FolderUsedByOtherInstance, paths_.data.string()));
    Remove(paths_.newData);
    auto file = files_.Open(paths_.newData, OpenMode::CreateNew);
    if (!file) return file.error();
    Status done = (*file)->WriteAt(0, MakeDataFileHeader());
    if (done) done = (*file)->Sync();
    if (done) done = platform::RenameReplacing(paths_.newData, paths_.data);
    if (!done) return done.error();
    return std::shared_ptr<ByteFile>(std::move(*file));
}

// If the file's header is lost, its size follows from the position of the first record. No record is
// overwritten.
Status SharedBase::FindHeader(OpenFiles& files, bool mayWrite) {
    const auto header = ReadDataFileHeader(*files.data);
    if (!header && (mayWrite || header.error().kind != ErrorKind::Other)) return header.error();
    if (!header || *header) {
        // If the disk cannot read the header, the usual size is the best guess.
        files.headerSize = header ? **header : DataLayout::kFileHeaderSize;
        return {};
    }
    const auto size = files.data->Size();
    if (!size) return size.error();
    files.headerSize = DataLayout::kFileHeaderSize;
    if (*size < 8) { // cut off: there was never more, or nothing is left
        if (!mayWrite) return {};
        if (auto written = files.data->WriteAt(0, MakeDataFileHeader()); !written) return written;
        return files.data->Sync();
    }

    const auto first = FindDataRecord(*files.data, 0);
    if (!first) return first.error();
    auto indexFile = files_.Open(PresentIndex(paths_), OpenMode::Read);
    const auto index = indexFile ? IndexFile::Open(std::move(*indexFile)).ValueOr(nullptr) : nullptr;
    if (*first ? (*first)->position < 8 : !index) {
        if (!mayWrite)
            return Error(ErrorKind::Damaged, FormatText(NamedText::NoMessagesInFile, paths_.data.string()));
        auto data = ReplaceUnreadableData();
        if (!data) return data.error();
        files.data = std::move(*data);
        return {};
    }
    if (*first) {
        const std::uint64_t position = (*first)->position;
        if (position < files.headerSize) files.headerSize = static_cast<std::uint32_t>(position);
        const int at = index ? index->Find((*first)->record.number).ValueOr(-1) : -1;
        const MessageRecord record = at >= 0 ? index->At(at).ValueOr({}) : MessageRecord();
        if (record.number != 0 && record.Complete() && !((*first)->record.flags & MessageFlag::Incomplete) &&
            record.dataOffset + 8 <= position &&
            position - record.dataOffset <= DataLayout::kLargestFileHeader)
            files.headerSize = static_cast<std::uint32_t>(position - record.dataOffset);
    }
    if (!mayWrite) return {};
    TellUser(FormatText(NamedText::BaseHeaderRestored, NameForUser()));
    return files.data->WriteAt(0, MakeDataFileHeader(files.headerSize).substr(0, 8));
}

Status SharedBase::OpenIndex(OpenFiles& files, Access access) {
    const auto open = [&]() -> Result<std::shared_ptr<IndexFile>> {
        if (access == Access::ReadAndMend) {
            auto bytes = ReadWholeIndex(*this);
            if (!bytes) return bytes.error();
            return IndexFile::Open(std::make_unique<MemoryFile>(std::move(*bytes)));
        }
        auto file =
            OpenIndexFile(files_, paths_.index, access == Access::Write ? OpenMode::Write : OpenMode::Read);
        if (!file) return file.error();
        return IndexFile::Open(std::move(*file));
    };
    auto index = open();
    if (!index) index = open(); // A passing fault must not cost a rebuild.
    const bool hasOldIndex = access == Access::Write && Exists(paths_.oldIndex);
    if (index) {
        files.index = std::move(*index);
        if (hasOldIndex) // It is no longer needed, but it is the user's file.
            if (auto kept =
                    platform::RenameReplacing(paths_.oldIndex, platform::PreviousName(paths_.oldIndex));
                !kept)
                LogError("MBase", "old index: " + kept.error().text);
        return {};
    }
    if (index.error().kind == ErrorKind::NotFound && hasOldIndex) {
        const auto converted = ConvertOldIndex(*this, files);
        if (!converted) return converted.error();
        if (*converted) return {};
    }
    return index.error();
}

Status SharedBase::MakeFiles(OpenFiles& files) {
    auto data = MakeData();
    if (!data) return data.error();
    files.data = std::move(*data);
    files.headerSize = DataLayout::kFileHeaderSize;
    const auto fresh = MakeNewFiles(false);
    if (!fresh) return fresh.error();
    files.index = fresh->index;
    return Swap(*fresh);
}

Result<SharedBase::NewFiles> SharedBase::MakeNewFiles(bool withData) {
    DropNewFiles();
    NewFiles fresh;
    if (withData) {
        auto data = files_.Open(paths_.newData, OpenMode::CreateNew);
        if (!data) return data.error();
        fresh.data = std::move(*data);
    }
    auto file = files_.Open(paths_.newIndex, OpenMode::CreateNew);
    if (!file) return file.error();
    auto index = IndexFile::Create(std::move(*file));
    if (!index) return index.error();
    fresh.index = std::move(*index);
    return fresh;
}

void SharedBase::DropNewFiles() {
    if (Exists(paths_.readyIndex)) return; // The swap is committed and must be finished.
    Remove(paths_.newData);
    Remove(paths_.newIndex);
}

Status SharedBase::Swap(const NewFiles& fresh) {
    if (fresh.data)
        if (auto synced = fresh.data->Sync(); !synced) return synced;
    if (auto synced = fresh.index->Sync(); !synced) return synced;
    if (!fresh.data) return platform::RenameReplacing(paths_.newIndex, paths_.index);
    if (auto renamed = platform::RenameReplacing(paths_.newIndex, paths_.readyIndex); !renamed)
        return renamed;
    return FinishSwap();
}

Status SharedBase::FinishSwap() {
    if (!Exists(paths_.readyIndex)) return {};
    if (Exists(paths_.newData))
        if (auto renamed = platform::RenameReplacing(paths_.newData, paths_.data); !renamed) return renamed;
    return platform::RenameReplacing(paths_.readyIndex, paths_.index);
}

}
