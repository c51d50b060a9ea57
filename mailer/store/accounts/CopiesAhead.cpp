#include "store/accounts/CopiesAhead.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "crypto/Hash.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/MoveFolder.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kDirectoryName = ".velora-copied-";
// In the data folder. Names the directories with the copies of one object, because after a crash nothing else
// knows them. Each path ends with a zero.
constexpr std::string_view kNoteName = "copied-ahead-";
// Some file systems count the time of a change in steps of two seconds.
constexpr std::chrono::seconds kClockStep{3};
constexpr std::chrono::milliseconds kStopCheck{100};
constexpr int kRounds = 3;
constexpr std::uint64_t kQuickSize = 8'000'000;
constexpr std::size_t kQuickCount = 20; // Each file is synced.

// Differs after each change of a file that is at least kClockStep later than the one before.
struct Stamp {
    Stamp() = default;
    explicit Stamp(const fs::path& path) {
        struct stat state{};
        if (::stat(path.c_str(), &state) != 0) return;
        const auto time = [](const timespec& moment) {
            return std::int64_t(moment.tv_sec) * 1'000'000'000 + moment.tv_nsec;
        };
        values = {std::int64_t(state.st_dev), std::int64_t(state.st_ino), state.st_size, time(state.st_mtim),
                  time(state.st_ctim)};
    }
    std::array<std::int64_t, 5> values{}; // zeros without a readable file
    bool operator==(const Stamp&) const = default;
};

struct Copy {
    fs::path path;
    Stamp original; // when the copy was made
};

std::mutex copiesMutex;
std::map<fs::path, Copy> readyCopies; // by the original; guarded by copiesMutex

// Returns the directory where `to` is or will be on its disk.
fs::path NearestDirectory(fs::path to) {
    std::error_code failure;
    while (!fs::is_directory(to, failure) && to.has_relative_path()) to = to.parent_path();
    return to;
}

// A directory that is not there may be on a disk that was removed. Returns false for it.
bool RemoveCopies(const fs::path& directory) {
    std::error_code failure;
    return fs::remove_all(directory, failure) > 0 && !failure;
}

}

CopiesAhead::CopiesAhead(const StoreContext& context, const std::vector<Move>& moves) : context_(context) {
    for (const Move& move : moves)
        for (const fs::directory_entry& entry : ListDirectory(move.from)) {
            std::error_code failure;
            if (entry.is_symlink(failure) || !entry.is_regular_file(failure)) continue;
            if (!move.hasOtherFiles && !IsBaseFile(entry.path().filename().string())) continue;
            files_.push_back({entry.path(), move.to});
            size_ += entry.file_size(failure);
        }
}

CopiesAhead::~CopiesAhead() { Drop(); }

void CopiesAhead::Drop() {
    const std::lock_guard guard(copiesMutex);
    for (const File& file : files_) readyCopies.erase(file.original);
    std::erase_if(made_, RemoveCopies);
    std::error_code ignored;
    if (made_.empty() && !note_.empty()) fs::remove(note_, ignored);
}

void CopiesAhead::RemoveLeftovers(const StoreContext& context) {
    for (const fs::directory_entry& entry : ListDirectory(context.dataFolder)) {
        if (!entry.path().filename().string().starts_with(kNoteName)) continue;
        const auto note = context.files.Read(entry.path());
        if (!note) continue;
        bool areGone = true;
        for (const fs::path directory : Split(*note, '\0')) {
            if (directory.filename() == kStagingName) RemoveCopies(directory);
            if (directory.filename().string().starts_with(kDirectoryName)) areGone &= RemoveCopies(directory);
        }
        std::error_code ignored;
        if (areGone) fs::remove(entry.path(), ignored);
    }
}

bool CopiesAhead::IsWorthwhile() const { return size_ > kQuickSize || files_.size() > kQuickCount; }

Status CopiesAhead::Make(const Progress& progress) {
    const Status made = MakeCopies(progress);
    if (!made) Drop(); // A full disk must not stay full.
    return made;
}

Status CopiesAhead::MakeCopies(const Progress& progress) {
    const std::string id = HexOfBytes(crypto::RandomBytes(4));
    std::set<fs::path> directories, noted;
    std::vector<Copy> copies;
    for (const File& file : files_) {
        const fs::path directory = NearestDirectory(file.newDirectory) / (std::string(kDirectoryName) + id);
        directories.insert(directory);
        noted.insert({directory, file.newDirectory / kStagingName});
        copies.push_back({directory / std::to_string(copies.size()), {}});
    }
    std::string note;
    for (const fs::path& directory : noted) note += directory.string() + '\0';
    note_ = context_.dataFolder / (std::string(kNoteName) + id);
    // Without it, the user can still move mail away from a full disk.
    if (const Status noted = context_.files.Replace(note_, note, platform::Previous::Drop); !noted)
        LogError("Records", noted.error().text);
    for (const fs::path& directory : directories) {
        if (auto made = platform::MakeFolders(directory); !made) return made;
        made_.push_back(directory);
    }
    std::uint64_t done = 0;
    const auto advance = [&](std::uint64_t size) {
        done += size;
        return progress(std::min(done, size_), size_);
    };
    for (int round = 0; round < kRounds; ++round) {
        std::map<std::size_t, Stamp> changed; // by the index of the file
        for (std::size_t i = 0; i < files_.size(); ++i)
            if (const Stamp now(files_[i].original); now != copies[i].original) changed[i] = now;
        if (changed.empty()) break;
        const auto end = std::chrono::steady_clock::now() + kClockStep;
        for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(kStopCheck))
            if (!advance(0)) return Error(ErrorKind::Cancelled, {});
        for (const auto& [i, before] : changed) {
            const fs::path& original = files_[i].original;
            if (Stamp(original) != before) continue; // in use, perhaps no longer in the next round
            std::error_code ignored;
            fs::remove(copies[i].path, ignored);
            const Status copied = CopyFile(original, copies[i].path, advance);
            if (!copied && (copied.error().kind == ErrorKind::Cancelled || Stamp(original) == before))
                return copied;
            copies[i].original = copied ? before : Stamp();
        }
    }
    // Without its disk, the move would go on into the empty directory where that was mounted.
    const auto missing = std::make_error_code(std::errc::no_such_file_or_directory);
    std::error_code ignored;
    for (const fs::path& directory : directories)
        if (!fs::is_directory(directory, ignored))
            return Error(FormatText(NamedText::DirectoryNotCopied,
                                    files_.front().original.parent_path().string(), missing.message()));
    const std::lock_guard guard(copiesMutex);
    for (std::size_t i = 0; i < files_.size(); ++i)
        if (copies[i].original != Stamp()) readyCopies[files_[i].original] = copies[i];
    return {};
}

bool AreOnSameDisk(const fs::path& one, const fs::path& other) {
    return Stamp(one).values[0] == Stamp(other).values[0];
}

bool TakeCopyAhead(const fs::path& original, const fs::path& target) {
    const std::lock_guard guard(copiesMutex);
    const auto found = readyCopies.find(original);
    if (found == readyCopies.end()) return false;
    std::error_code failure;
    if (Stamp(original) != found->second.original) {
        fs::remove(found->second.path, failure); // The disk may have no space for two.
        return false;
    }
    if (fs::exists(fs::symlink_status(target, failure))) return false;
    fs::rename(found->second.path, target, failure);
    return !failure;
}

Status CopyFile(const fs::path& from, const fs::path& to,
                const std::function<bool(std::uint64_t size)>& copied) {
    constexpr std::size_t kBlock = 1 << 20;
    const auto source = platform::File::Open(from, platform::OpenMode::Read);
    if (!source) return source.error();
    const auto target = platform::File::Open(to, platform::OpenMode::CreateNew);
    if (!target) return target.error();
    std::string bytes(kBlock, '\0'), written(kBlock, '\0');
    for (std::uint64_t at = 0;; at += kBlock) {
        const auto size = (*source)->ReadAt(at, bytes.data(), kBlock);
        if (!size) return size.error();
        const std::string_view block(bytes.data(), *size);
        if (auto done = (*target)->WriteAt(at, block); !done) return done;
        const auto back = (*target)->ReadAt(at, written.data(), kBlock);
        if (!back) return back.error();
        if (std::string_view(written.data(), *back) != block)
            return Error(ErrorKind::Damaged, FormatText(NamedText::CopyDiffers, to.string()));
        if (copied && !copied(*size)) return Error(ErrorKind::Cancelled, {});
        if (*size < kBlock) return (*target)->Sync();
    }
}

}
