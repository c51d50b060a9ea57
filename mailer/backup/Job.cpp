#include "backup/Job.h"

#include <algorithm>

#include "backup/TextNames.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/CallBorrowing.h"

namespace mailer::backup {
namespace {

Error Cancelled() { return Error(ErrorKind::Cancelled, GetLng(NamedText::BackupJobCancelled)); }

}

TBckProcessThread::TBckProcessThread(JobContext context)
    : context_(std::move(context)),
      store_(context_.store),
      files_(store_.Context().files),
      work_(store_.Context().dataFolder) {
    for (const Ref<TUser>& account : store_.Accounts().All()) Hold(account);
}

TBckProcessThread::~TBckProcessThread() {
    for (const Ref<TUser>& account : held_) account->SetBackupRunning(false);
}

void TBckProcessThread::Hold(const Ref<TUser>& account) {
    account->SetBackupRunning(true);
    held_.push_back(account);
}

void TBckProcessThread::Start(std::function<void(JobResult)> done) {
    thread_ = platform::Thread("backup", [this, done](std::stop_token stop) {
        stop_ = std::move(stop);
        try {
            if (const Status ran = Run(); !ran) result_.error = ran.error();
        } catch (const std::exception& exception) {
            LogError("BckCentr", "Run", &exception);
            result_.error = Error(ErrorKind::Other, GetLng(NamedText::BackupJobFailed), exception.what());
        }
        // The exit closes the queue before it destroys the jobs.
        const bool isExit = stop_.stop_requested() || !store_.Context().mainQueue.Post([] {});
        if (result_.error && isExit && !isCancelled_) work_->KeepReport();
        work_.reset();
        store_.Context().mainQueue.Post([alive = std::weak_ptr(alive_), done, result = result_] {
            if (!alive.expired()) done(result);
        });
    });
}

TProgressMsg TBckProcessThread::GetProgress() const {
    const std::lock_guard lock(mutex_);
    return progress_;
}

void TBckProcessThread::ShowProgress(TProgressMsg progress) {
    const std::lock_guard lock(mutex_);
    progress_ = std::move(progress);
}

Status TBckProcessThread::CheckStop() const { return stop_.stop_requested() ? Cancelled() : Status(); }

Status TBckProcessThread::OnMainThread(const std::function<Status()>& work) const {
    return CallBorrowing(store_.Context().mainQueue, work, stop_).value_or(Cancelled());
}

void TBckProcessThread::AddNote(const std::string& text) {
    if (std::ranges::count(result_.notes, text) == 0) result_.notes.push_back(text);
}

Status TBckProcessThread::NoteProblem(const std::string& subject, const Status& status) {
    if (status || status.error().kind == ErrorKind::Cancelled || status.error().kind == ErrorKind::NoSpace)
        return status;
    result_.problems.push_back(subject + ": " + status.error().text);
    return {};
}

std::string DisplayNameOf(std::string_view accountKey) {
    return accountKey == "\x01" ? GetLng(NamedText::BackupCommonFolders) : std::string(accountKey);
}

std::vector<Ref<FolderHandle>> FoldersOf(const MailStore& store, const TUser& account) {
    std::vector<Ref<FolderHandle>> folders;
    for (const TMailFolder* folder : store.Folders(account).All())
        if (folder->HasMessageBase() && !folder->IsVirtual()) folders.push_back(folder->Handle());
    return folders;
}

}
