#include "store/folders/DeletedBases.h"

#include <mutex>
#include <optional>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/FolderStorage.h"
#include "store/folders/MailFolder.h"
#include "store/folders/ServerIds.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// The name of a directory is "0123ABCD.EF0.gone" if there is nothing to note. Otherwise it also tells the
// number of the last message that came from another account, as in "0123ABCD.EF0-17.gone".
struct DeletedName {
    std::string before;
    std::optional<MessageNumber> lastForeign;
};

DeletedName ParseDeletedName(const fs::path& directory) {
    const std::string name = directory.stem().string();
    const std::size_t dash = name.rfind('-');
    const auto number = dash == name.npos ? std::optional<MessageNumber>()
                                          : ParseInteger<MessageNumber>(name.substr(dash + 1));
    return {number ? name.substr(0, dash) : name, number};
}

struct Worker {
    platform::RequestQueue queue;
    std::mutex mutex;        // Guards the start of the thread.
    platform::Thread thread; // Serves the queue from the first deletion on.
};

Worker& TheWorker() {
    static Worker worker;
    return worker;
}

// Returns the ids that the account's server gave the messages in a directory.
std::vector<std::string> FindReceived(StoredFiles& files, TUser& account, const fs::path& directory,
                                      MessageNumber lastForeign) {
    std::vector<std::string> ids;
    PresentIds present(account);
    TUnixMsgBase base(files, directory / DataFiles::Messages.Name(files.Enciphered()));
    (void)base.ForEach({}, [&](const MessageRow& row) { // What cannot be read is left out.
        const std::string_view id = row.Text(MessageField::ServerId);
        const std::chrono::sys_seconds received = TimeOf(row.Record().received);
        if (!id.empty() && row.Record().number > lastForeign && IsFromThisServer(account, id, received) &&
            present.MayBelongTo(id, received))
            ids.emplace_back(id);
        return true;
    });
    return ids;
}

void Delete(StoredFiles& files, TUser& account, const std::vector<fs::path>& directories) {
    std::error_code failure;
    std::vector<std::string> ids;
    std::vector<fs::path> present;
    const bool hasReceived = HasReceivedMail(account);
    for (const fs::path& directory : directories) {
        const DeletedName name = ParseDeletedName(directory);
        present.push_back(directory);
        if (!name.lastForeign || !hasReceived) continue;
        auto found = FindReceived(files, account, directory, *name.lastForeign);
        // If the program is killed after this, the messages count as received until a restore. Noting a
        // deletion twice would be worse: it could hide that a copy is left.
        const fs::path renamed = directory.parent_path() / (name.before + std::string(kGoneBase));
        fs::rename(directory, renamed, failure);
        if (failure) continue;
        present.back() = renamed;
        std::ranges::move(found, std::back_inserter(ids));
    }
    CountCopies(account, ids, -1);
    for (const fs::path& directory : present) {
        fs::remove_all(directory, failure);
        const fs::path above = directory.parent_path();
        if (!fs::is_symlink(above, failure) && fs::is_empty(above, failure)) fs::remove(above, failure);
    }
}

}

std::string GetDeletedSuffix(const TMailFolder& folder) {
    const FolderHandle& handle = *folder.Handle();
    const bool isNoted = !handle.Account().IsRoot() && !handle.IsServerFolder() && !handle.IsOutbox();
    return (isNoted ? "-" + std::to_string(folder.Get(FolderProperty::LastForeignServerId)) : std::string()) +
           std::string(kGoneBase);
}

bool IsDeletedBase(const fs::path& directory) {
    return directory.extension() == kGoneBase && IsBaseName(GetNameBeforeDeletion(directory));
}

std::string GetNameBeforeDeletion(const fs::path& directory) { return ParseDeletedName(directory).before; }

void DeleteBases(StoredFiles& files, Ref<TUser> account, std::vector<fs::path> directories) {
    if (directories.empty()) return;
    Worker& worker = TheWorker();
    const std::lock_guard lock(worker.mutex);
    if (!worker.thread.Running())
        worker.thread =
            platform::Thread("delete", [&worker](std::stop_token stop) { worker.queue.Serve(stop); });
    worker.queue.Post([&files, account = std::move(account), directories = std::move(directories)] {
        Delete(files, *account, directories);
    });
}

void AwaitDeletedBases() {
    Worker& worker = TheWorker();
    {
        const std::lock_guard lock(worker.mutex);
        if (!worker.thread.Running()) return;
    }
    worker.queue.Call([] {});
}

}
