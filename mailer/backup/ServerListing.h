#pragma once

#include "backup/Job.h"

namespace mailer::backup {

// Has IMAP folders listed that may get mail from a restore. Until its first listing has ended, a new account
// lacks much of what the server has, and all that would be restored a second time. It comes before the
// accounts are restored, because new settings end the session, and none starts during a restore.
//
// For the job's thread.
class ServerListing {
public:
    // Both must outlive this object.
    ServerListing(TBckProcessThread& job, const JobContext& context) : job_(job), context_(context) {}

    // Returns the accounts whose server has not answered for all folders. Fails only with
    // ErrorKind::Cancelled: if the job should stop, or if the session of an account was ended.
    Result<std::vector<Ref<TUser>>> List(const std::vector<Ref<TUser>>& accounts);

private:
    // Fails if the server has not answered for all folders of the account; with ErrorKind::Cancelled, if its
    // session was ended.
    Status ListFolders(TUser& account);
    // Calls `wait` with a time limit, and again while messages arrive in `folder` or one that the user has
    // opened, or in any if `folder` is null: the only connection may be busy with a long first listing.
    Status WhileMailArrives(const TUser& account, const FolderHandle* folder,
                            const std::function<Status(const std::stop_token& stop)>& wait) const;

    TBckProcessThread& job_;
    const JobContext& context_;
};

}
