#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "backup/WorkFolder.h"
#include "core/OneLine.h"
#include "core/UserPrompts.h"
#include "core/platform/Thread.h"
#include "store/config/BackupSources.h"
#include "store/folders/MailStore.h"

namespace mailer::addrbook {
class AddressBooks;
}

namespace mailer::backup {

// What a job includes.
namespace Option {
enum : unsigned {
    Accounts = 0x001,
    Books = 0x002,
    Folders = 0x004,
    Preferences = 0x008,
    Colours = 0x080,
    HotKeys = 0x100,
    Editor = 0x200,
    GlobalOptions = Preferences | Colours | HotKeys | Editor,
    All = Accounts | Books | Folders | GlobalOptions,
};
}

// Everything here must outlive the job.
struct JobContext {
    MailStore& store;
    addrbook::AddressBooks& books;
    UserPrompts& prompts;
    std::vector<BackupSource> sources;
    // Asks for the master password of the data folder from which an archive comes. An empty answer cancels.
    // Called on the main thread.
    std::function<std::string(const std::string& text)> askMasterPassword = {};
    // Aborts the checks for mail that still run, and returns whether none is left. Called on the main thread.
    std::function<bool()> abortChecks = {};
    // Connects the account if necessary, brings its tree of folders up to date with the server, and then
    // calls `done`. Called on the main thread.
    std::function<void(TUser&, std::function<void(const Status&)> done)> updateFolders = {};
};

struct JobResult {
    std::optional<Error> error;        // why the job stopped; Cancelled if the user asked for that
    std::vector<std::string> problems; // what was left out
    std::vector<std::string> notes;
    bool keepsOther = false; // The archive of another computer was not replaced. The notes tell the user.
};

struct TProgressMsg {
    std::string text;
    std::uint64_t position = 0, maximum = 0;
};

// A backup or restore on a thread of its own. While it exists, nothing starts to fetch or send mail. A
// derived class must call Stop() in its destructor.
class TBckProcessThread {
public:
    virtual ~TBckProcessThread();

    // The next three functions are for the main thread.

    // `done` is called on the main thread, unless the job is destroyed first. It may destroy the job.
    void Start(std::function<void(JobResult)> done);
    // The user's wish. A job that is destroyed while it runs is reported at the next start.
    void Cancel() {
        isCancelled_ = true;
        thread_.RequestStop();
    }
    TProgressMsg GetProgress() const;

    // The following ones are for the job's thread, also in the classes that do a part of its work.

    // Returns a Cancelled error once the job should stop.
    Status CheckStop() const;
    const std::stop_token& StopToken() const { return stop_; }
    void ShowProgress(TProgressMsg progress);
    // Runs `work` on the main thread. When this returns, it has either finished or will never start.
    Status OnMainThread(const std::function<Status()>& work) const;
    // Adds a note for the user unless the result already has it.
    void AddNote(const std::string& text);

protected:
    explicit TBckProcessThread(JobContext context);

    virtual Status Run() = 0;
    void Stop() { thread_ = {}; }
    // Keeps the account from fetching and sending until the job is destroyed.
    void Hold(const Ref<TUser>& account);
    // Lists a failure and lets the job go on. Returns the errors that must end it.
    Status NoteProblem(const std::string& subject, const Status& status);

    const JobContext context_;
    MailStore& store_;
    StoredFiles& files_;
    std::optional<WorkFolder> work_;
    JobResult result_;

private:
    std::vector<Ref<TUser>> held_;
    std::stop_token stop_;
    std::atomic<bool> isCancelled_ = false;
    const std::shared_ptr<void> alive_ = std::make_shared<char>();
    mutable std::mutex mutex_; // guards progress_
    TProgressMsg progress_;
    platform::Thread thread_;
};

// Returns the name under which an account, or the root user, is shown.
std::string DisplayNameOf(std::string_view accountKey);

// Returns the folders of an account that store messages. Main thread.
std::vector<Ref<FolderHandle>> FoldersOf(const MailStore& store, const TUser& account);

}
