#include "store/folders/FolderHandle.h"

#include "core/Exceptions.h"
#include "core/Log.h"

namespace mailer {

namespace {
std::atomic<std::uint32_t> lastNumber = 0;
}

FolderHandle::FolderHandle(StoredFiles& files, FolderChanges changes, Ref<TUser> account,
                           std::uint32_t number)
    : files_(files),
      changes_(std::move(changes)),
      account_(std::move(account)),
      number_(number != 0 ? number : ++lastNumber) {}

void FolderHandle::Place(std::filesystem::path baseFile, std::string displayName) {
    const std::lock_guard lock(mutex_);
    baseFile_ = std::move(baseFile);
    displayName_ = std::move(displayName);
}

void FolderHandle::PutStoredCounts(FolderCounts counts, bool known) {
    const std::lock_guard lock(mutex_);
    counts_ = counts;
    countsKnown_ = known;
}

std::string FolderHandle::DisplayName() const {
    const std::lock_guard lock(mutex_);
    return displayName_;
}

std::filesystem::path FolderHandle::BaseFile() const {
    const std::lock_guard lock(mutex_);
    return baseFile_;
}

// The place is looked at again when the base is there: the old one of a folder that moves refuses changes
// only until the new place is known here.
FolderBase FolderHandle::OpenBase() {
    for (;;) {
        const std::filesystem::path path = BaseFile();
        TUnixMsgBase base(files_, path, this);
        std::unique_lock lock(mutex_);
        if (const Ref<FolderHandle> successor = successor_) {
            lock.unlock();
            return successor->OpenBase();
        }
        if (baseFile_ == path) return {Ref(this), std::move(base)};
    }
}

void FolderHandle::GiveWayTo(Ref<FolderHandle> successor) {
    const std::lock_guard lock(mutex_);
    successor_ = std::move(successor);
}

FolderCounts FolderHandle::GetCounts() const {
    const std::lock_guard lock(mutex_);
    return counts_;
}

// Changes on two threads may be told in the wrong order, so what counts is what the base says now.
Status FolderHandle::Recount() {
    const std::lock_guard counting(counting_);
    const auto path = BaseFile();
    if (path.empty()) return {};
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored)) return SetCounts({}), Status(); // no message came yet
    const auto counters = TUnixMsgBase(files_, path).GetCounters();
    if (!counters) return counters.error();
    deleted_ = counters->deleted;
    SetCounts({counters->live, counters->unread});
    return {};
}

void FolderHandle::SetCounts(FolderCounts counts) {
    {
        const std::lock_guard lock(mutex_);
        if (countsKnown_ && counts_ == counts) return;
        counts_ = counts;
        countsKnown_ = true;
    }
    changes_.Tell({.folder = number_, .counts = true});
}

void FolderHandle::BaseChanged(const MessageBaseChange& change) {
    if (auto counted = Recount(); !counted)
        LogError("Records", "counting " + DisplayName() + ": " + counted.error().text);
    changes_.Tell({.folder = number_, .messages = change});
}

void FolderHandle::BeginLoading() {
    if (++loading_ == 1) changes_.Tell({.folder = number_, .loading = true});
}

void FolderHandle::EndLoading() {
    const int depth = --loading_;
    if (depth < 0) {
        ++loading_;
        throw EUnicodeException("Excessive EndLoading for the folder " + DisplayName());
    }
    if (depth == 0) changes_.Tell({.folder = number_, .loading = true});
}

void FolderHandle::SetBodyFetcher(BodyFetcher fetcher) {
    const std::lock_guard lock(mutex_);
    fetcher_ = std::move(fetcher);
}

bool FolderHandle::FetchBodies(std::span<const MessageNumber> numbers) {
    BodyFetcher fetcher;
    {
        const std::lock_guard lock(mutex_);
        fetcher = fetcher_;
    }
    return fetcher && fetcher(numbers);
}

}
