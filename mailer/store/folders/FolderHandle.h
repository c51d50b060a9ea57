#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>

#include "core/Ref.h"
#include "store/accounts/Account.h"
#include "store/folders/FolderChanges.h"
#include "store/msgbase/MessageBase.h"

namespace mailer {

struct FolderCounts {
    std::int32_t total = 0;
    std::int32_t unread = 0;

    FolderCounts& operator+=(const FolderCounts& other) {
        total += other.total;
        unread += other.unread;
        return *this;
    }
    friend FolderCounts operator-(const FolderCounts& a, const FolderCounts& b) {
        return {a.total - b.total, a.unread - b.unread};
    }
    bool operator==(const FolderCounts&) const = default;
};

// Selects the implementation of the named actions for a folder.
namespace ActionKind {
inline constexpr int kLocal = 0, kImap = 1;
}

class FolderHandle;

// A folder's message base, ready for use: folder.OpenBase()->GetMessage(number).
struct FolderBase {
    Ref<FolderHandle> folder; // Keeps the base's owner alive.
    TUnixMsgBase base;

    TUnixMsgBase* operator->() { return &base; }
};

// The part of a mail folder that is safe from any thread. Jobs and actions hold this, never a TMailFolder,
// which belongs to the main thread and is destroyed when the user deletes the folder.
class FolderHandle final : public Counted, public MessageBaseOwner {
public:
    FolderHandle(StoredFiles& files, FolderChanges changes, Ref<TUser> account, std::uint32_t number = 0);

    std::uint32_t FolderNumber() const override { return number_; }
    // The display path, including the account's name.
    std::string DisplayName() const override;
    TUser& Account() const { return *account_; }
    std::int64_t AccountId() const override { return account_->IsRoot() ? 0 : account_->GetAccountId(); }
    int GetActionKind() const { return actionKind_; }
    bool IsServerFolder() const override { return actionKind_ == ActionKind::kImap; }
    std::uint32_t GetCharsetKey() const override { return charsetKey_; }
    bool IsOutbox() const { return isOutbox_; }

    bool HasBase() const { return !BaseFile().empty(); }
    std::filesystem::path BaseFile() const;
    // The base of a folder that has none reads as empty and refuses changes.
    FolderBase OpenBase();

    // Stop is requested when the folder or its account is deleted. Its base refuses changes from then on.
    std::stop_token GetRemovalToken() const { return removal_.get_token(); }
    bool IsRemoved() const { return removal_.stop_requested(); }
    bool AcceptsChanges(const std::filesystem::path& dataFile) const override;

    FolderCounts GetCounts() const;
    // The number of messages that are deleted but not yet compacted away.
    std::int32_t GetDeletedCount() const { return deleted_; }
    // Known once the base has been counted in this run, which for an Outbox happens at the start.
    std::int32_t GetParkedCount() const { return parked_; }
    // The size of the data file.
    std::int32_t GetKilobytes() const { return kilobytes_; }
    // False while the stored counts may be older than the messages.
    bool CountsKnown() const { return countsKnown_; }
    // Takes the counts from the message base. Needed only after a crash.
    Status Recount();
    // Sets counts that come from elsewhere, such as a server. From then on the message base no longer changes
    // them. Server folders start out that way.
    void SetCounts(FolderCounts counts);
    // Lets the counts follow the message base again, for example once it mirrors the whole server folder.
    Status UseCountsOfBase();

    // Between these calls the folder is shown as being filled. They nest.
    void BeginLoading();
    void EndLoading();
    bool IsLoading() const { return loading_ > 0; }

    // Sets how missing bodies are fetched from a server. There is no fetcher by default.
    using BodyFetcher = std::function<bool(std::span<const MessageNumber>)>;
    void SetBodyFetcher(BodyFetcher fetcher);
    bool FetchBodies(std::span<const MessageNumber> numbers) override;
    void BaseChanged(const MessageBaseChange& change) override;

private:
    friend class FolderTree;
    friend class MailStore;
    friend class TTmpMailFolder;
    void Place(std::filesystem::path baseFile, std::string displayName);
    void SetKind(int actionKind);
    void PutStoredCounts(FolderCounts counts, bool known);
    void UpdateCounts(FolderCounts counts);
    // The folder has moved to another account. Holders of this handle reach its messages through the
    // successor.
    void GiveWayTo(Ref<FolderHandle> successor);
    // Marks the folder as removed and waits for the change of its base that is under way.
    void BlockWritesForGood();

    StoredFiles& files_;
    FolderChanges changes_; // A copy, because jobs may hold a folder longer than the store lives.
    const Ref<TUser> account_;
    const std::uint32_t number_;
    std::stop_source removal_;
    std::atomic<int> loading_ = 0, actionKind_ = ActionKind::kLocal;
    std::atomic<std::uint32_t> charsetKey_ = 0;
    std::atomic<bool> countsKnown_ = false, countedElsewhere_ = false, isOutbox_ = false;
    std::atomic<std::int32_t> deleted_ = 0, parked_ = 0, kilobytes_ = 0;
    std::mutex
        counting_; // Held while the base is asked, so that the latest answer wins. Taken before mutex_.
    mutable std::mutex mutex_; // Guards everything below.
    std::filesystem::path baseFile_;
    std::string displayName_;
    FolderCounts counts_;
    BodyFetcher fetcher_;
    Ref<FolderHandle> successor_;
};

}
