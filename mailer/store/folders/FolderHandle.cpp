#include "store/folders/FolderHandle.h"

#include "core/Exceptions.h"
#include "core/Log.h"
#include "store/accounts/ServerLists.h"
#include "store/msgbase/DamageReport.h"
#include "store/msgbase/ExpectedBases.h"

namespace mailer {

namespace {
std::atomic<std::uint32_t> lastNumber = 0;

void NoteLostMail(const FolderHandle& folder) {
    if (folder.IsServerFolder()) return;
    TUser& account = folder.Account();
    account.Set(AccountProperty::MayHaveLostMail, true);
    account.Set(AccountProperty::LastLossOfMail,
                account.Context().clock.NowSeconds().time_since_epoch().count());
}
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

// The path is checked again once the base exists, because the old base of a folder that is being moved
// refuses changes only until the new path is set here.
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

// A base that was opened before the folder's files were moved must not create new ones at the old place.
bool FolderHandle::AcceptsChanges(const std::filesystem::path& dataFile) const {
    const std::filesystem::path present = BaseFile();
    std::error_code ignored;
    return !IsRemoved() && !present.empty() &&
           (present == dataFile ||
            std::filesystem::absolute(present, ignored).lexically_normal() == dataFile);
}

void FolderHandle::SetKind(int actionKind) {
    actionKind_ = actionKind;
    countedElsewhere_ = IsServerFolder();
}

void FolderHandle::BlockWritesForGood() {
    removal_.request_stop();
    if (HasBase()) TUnixMsgBase(files_, BaseFile()).WaitForWriter();
}

// Changes on two threads may be reported in the wrong order, so the base is asked for its present counts.
Status FolderHandle::Recount() {
    const std::lock_guard counting(counting_);
    const auto path = BaseFile();
    if (path.empty()) return {};
    if (auto there = CheckExpectedBase(path); !there) return there;
    std::error_code missing, noIndex;
    const std::uintmax_t size = std::filesystem::file_size(path, missing);
    TUnixMsgBase base(files_, path);
    const auto counters = missing ? MessageCounters() : base.GetCounters();
    if (!counters) return counters.error();
    if (TakeLostMessages(path) || (missing && GetCounts().total > 0)) NoteLostMail(*this);
    const std::uintmax_t indexSize = std::filesystem::file_size(base.IndexFile(), noIndex);
    deleted_ = counters->deleted;
    if (parked_.exchange(counters->parked) != counters->parked)
        changes_.Notify({.folder = number_, .counts = true});
    kilobytes_ = missing ? 0 : static_cast<std::int32_t>((size + (noIndex ? 0 : indexSize)) / 1024);
    UpdateCounts(countedElsewhere_ ? GetCounts() : FolderCounts{counters->live, counters->unread});
    return {};
}

void FolderHandle::SetCounts(FolderCounts counts) {
    const std::lock_guard counting(counting_);
    countedElsewhere_ = true;
    UpdateCounts(counts);
}

Status FolderHandle::UseCountsOfBase() {
    countedElsewhere_ = false;
    return Recount();
}

void FolderHandle::UpdateCounts(FolderCounts counts) {
    {
        const std::lock_guard lock(mutex_);
        if (countsKnown_ && counts_ == counts) return;
        counts_ = counts;
        countsKnown_ = true;
    }
    changes_.Notify({.folder = number_, .counts = true});
}

void FolderHandle::BaseChanged(const MessageBaseChange& change) {
    // The files were missing, and this change has created new ones.
    const bool wasEmpty = !change.everything && change.before.live == 0 && change.before.deleted == 0;
    if (wasEmpty && CountsKnown() && GetCounts().total > 0) NoteLostMail(*this);
    if (auto counted = Recount(); !counted)
        LogError("Records", "counting " + DisplayName() + ": " + counted.error().text);
    changes_.Notify({.folder = number_, .messages = change});
}

void FolderHandle::BeginLoading() {
    if (++loading_ == 1) changes_.Notify({.folder = number_, .loading = true});
}

void FolderHandle::EndLoading() {
    const int depth = --loading_;
    if (depth < 0) {
        ++loading_;
        throw EUnicodeException("Excessive EndLoading for the folder " + DisplayName());
    }
    if (depth == 0) changes_.Notify({.folder = number_, .loading = true});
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
