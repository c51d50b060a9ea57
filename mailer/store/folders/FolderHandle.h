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

class FolderHandle;

// A folder's messages, ready for use: folder.OpenBase()->AddMessage(...).
struct FolderBase {
    Ref<FolderHandle> folder; // the base tells it what changed
    TUnixMsgBase base;

    TUnixMsgBase* operator->() { return &base; }
};

// What every thread may know and use of a mail folder. Jobs and actions hold this one, never a TMailFolder:
// that one belongs to the main thread and goes when the user deletes the folder.
class FolderHandle final : public Counted, public MessageBaseOwner {
public:
    FolderHandle(StoredFiles& files, FolderChanges changes, Ref<TUser> account, std::uint32_t number = 0);

    std::uint32_t FolderNumber() const override { return number_; }
    // With its account, as people know it.
    std::string DisplayName() const override;
    TUser& Account() const { return *account_; }

    bool HasBase() const { return !BaseFile().empty(); }
    std::filesystem::path BaseFile() const;
    FolderBase OpenBase();

    // Stop is asked for when the folder or its account is deleted: whoever works on it ends.
    std::stop_token GetRemovalToken() const { return removal_.get_token(); }

    FolderCounts GetCounts() const;
    // Messages that are deleted, but not yet taken out of the base.
    std::int32_t GetDeletedCount() const { return deleted_; }
    // False while the stored counts may be older than the messages.
    bool CountsKnown() const { return countsKnown_; }
    // Asks the message base. Needed only when the last run of the program did not end well.
    Status Recount();
    // For folders whose messages are counted elsewhere, on a server.
    void SetCounts(FolderCounts counts);

    // Between the two, the folder is shown as being filled. They nest.
    void BeginLoading();
    void EndLoading();
    bool IsLoading() const { return loading_ > 0; }

    // How missing bodies are had from a server; none by default.
    using BodyFetcher = std::function<bool(std::span<const MessageNumber>)>;
    void SetBodyFetcher(BodyFetcher fetcher);
    bool FetchBodies(std::span<const MessageNumber> numbers) override;
    void BaseChanged(const MessageBaseChange& change) override;

private:
    friend class FolderTree;
    friend class MailStore;
    void Place(std::filesystem::path baseFile, std::string displayName);
    void PutStoredCounts(FolderCounts counts, bool known);
    // The folder has another handle now; who still holds this one gets its messages through that.
    void GiveWayTo(Ref<FolderHandle> successor);

    StoredFiles& files_;
    FolderChanges changes_; // of its own: jobs may hold a folder longer than the store lives
    const Ref<TUser> account_;
    const std::uint32_t number_;
    std::stop_source removal_;
    std::atomic<int> loading_ = 0;
    std::atomic<bool> countsKnown_ = false;
    std::atomic<std::int32_t> deleted_ = 0;
    std::mutex counting_;      // held while the base is asked, so that the last answer counts; before mutex_
    mutable std::mutex mutex_; // guards everything below
    std::filesystem::path baseFile_;
    std::string displayName_;
    FolderCounts counts_;
    BodyFetcher fetcher_;
    Ref<FolderHandle> successor_;
};

}
