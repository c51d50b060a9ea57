#include "backup/ServerListing.h"

#include "backup/TextNames.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "store/tracking/ServerMoves.h"

namespace mailer::backup {
namespace {

constexpr std::chrono::minutes kServerPatience{2};

}

Result<std::vector<Ref<TUser>>> ServerListing::List(const std::vector<Ref<TUser>>& accounts) {
    std::vector<Ref<TUser>> unlisted;
    for (const Ref<TUser>& account : accounts) {
        const Status listed = ListFolders(*account);
        if (auto going = job_.CheckStop(); !going) return going.error();
        if (listed) continue;
        if (listed.error().kind == ErrorKind::Cancelled) return listed.error();
        unlisted.push_back(account);
    }
    return unlisted;
}

Status ServerListing::ListFolders(TUser& account) {
    job_.ShowProgress({FormatText(NamedText::RestoreAskingServer, OnOneLine(account.GetName()))});
    // A new account may not have been connected yet, and then has no folders but the Inbox.
    const auto answers = std::make_shared<platform::RequestQueue>();
    const auto outcome = std::make_shared<Status>();
    const Status asked = job_.OnMainThread([&] {
        if (!context_.updateFolders) return answers->Close(), Status();
        *outcome = Error(ErrorKind::TimedOut, {});
        account.SetBackupRunning(false); // Otherwise no session starts.
        context_.updateFolders(account, [=](const Status& updated) {
            answers->Post([=] {
                *outcome = updated;
                answers->Close();
            });
        });
        account.SetBackupRunning(true);
        return Status();
    });
    const Status answered = WhileMailArrives(account, nullptr, [&](const std::stop_token& stop) {
        if (asked) answers->Serve(stop);
        return *outcome;
    });
    answers->Close();
    if (!asked || !answered) return asked ? answered : asked;

    std::vector<Ref<FolderHandle>> folders;
    const Status found =
        job_.OnMainThread([&] { return folders = FoldersOf(context_.store, account), Status(); });
    std::erase_if(folders, [](const Ref<FolderHandle>& folder) { return !folder->IsServerFolder(); });
    Status whole = found;
    for (std::size_t i = 0; i < folders.size(); ++i) {
        job_.ShowProgress(
            {FormatText(NamedText::RestoreAskingServer, folders[i]->DisplayName()), i, folders.size()});
        const Status listed = WhileMailArrives(account, folders[i].get(), [&](const std::stop_token& stop) {
            return ListServerMoves(account, stop, folders[i].get());
        });
        // The server has answered that it lacks the folder, or does not show its messages.
        if (listed || listed.error().kind == ErrorKind::NotFound || listed.error().kind == ErrorKind::Refused)
            continue;
        whole = listed;
        // Other errors concern all folders, often after a long wait.
        if (listed.error().kind != ErrorKind::Busy) break;
    }
    return whole;
}

Status ServerListing::WhileMailArrives(const TUser& account, const FolderHandle* folder,
                                       const std::function<Status(const std::stop_token& stop)>& wait) const {
    std::vector<Ref<FolderHandle>> listed;
    (void)job_.OnMainThread([&] { return listed = FoldersOf(context_.store, account), Status(); });
    if (folder)
        std::erase_if(listed, [&](const auto& each) { return each.get() != folder && !each->IsLoading(); });
    const auto count = [&] {
        std::int64_t messages = 0;
        for (const Ref<FolderHandle>& each : listed) messages += each->OpenBase()->Count().ValueOr(0);
        return messages;
    };
    for (std::int64_t before = count();;) {
        const platform::TimeLimit limit(kServerPatience, job_.StopToken());
        const Status done = wait(limit.Token());
        if (done || !limit.Token().stop_requested() || job_.StopToken().stop_requested()) return done;
        const std::int64_t present = count();
        if (std::exchange(before, present) == present) return Error(ErrorKind::TimedOut, done.error().text);
    }
}

}
