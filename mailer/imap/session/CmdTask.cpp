#include "imap/session/CmdTask.h"

#include "core/Texts.h"
#include "core/tasks/SmallTask.h"
#include "imap/session/TextNames.h"
#include "net/Wait.h"

namespace mailer::imap {

Status TImapCmdTask::CheckCancelled() const { return isCancelled_ ? net::AbortError() : Status(); }

bool TImapCmdTask::ChangePhase(Phase from, Phase to) {
    const std::lock_guard lock(mutex_);
    if (phase_ != from) return false;
    phase_ = to;
    return true;
}

bool TImapCmdTask::Absorb(const Task& newer) {
    const std::lock_guard lock(mutex_);
    if (phase_ != Phase::Waiting || isCancelled_) return false;
    absorbed_.push_back(newer);
    return true;
}

void TImapCmdTask::Finish(const Status& outcome, bool onlyIfWaiting) {
    if (!ChangePhase(Phase::Waiting, Phase::Ending) &&
        (onlyIfWaiting || !ChangePhase(Phase::Running, Phase::Ending)))
        return;
    OnEnded(outcome);
    std::unique_lock lock(mutex_);
    const auto absorbed = std::exchange(absorbed_, {});
    outcome_ = outcome;
    phase_ = Phase::Ended;
    ended_.notify_all();
    lock.unlock();
    if (const auto done = std::exchange(onDone, nullptr)) done(outcome);
    for (const Task& each : absorbed) each->Finish(outcome);
}

void TImapCmdTask::Withdraw() {
    std::unique_lock lock(mutex_);
    if (phase_ != Phase::Waiting || !absorbed_.empty()) return;
    isCancelled_ = true; // From now on, it absorbs nothing.
    lock.unlock();
    Finish(net::AbortError(), true);
}

Status TImapCmdTask::Wait(const std::function<bool()>& mustStop) { return Wait(mustStop, false); }

Status TImapCmdTask::WaitUnlessStopped(const std::function<bool()>& mustStop) { return Wait(mustStop, true); }

Status TImapCmdTask::Wait(const std::function<bool()>& mustStop, bool leavesCancelled) {
    std::unique_lock lock(mutex_);
    while (!ended_.wait_for(lock, kStopCheckInterval, [this] { return phase_ == Phase::Ended; })) {
        lock.unlock();
        if (mustStop && mustStop()) {
            Cancel();
            Finish(net::AbortError(), true);
            if (leavesCancelled) return net::AbortError();
        }
        lock.lock();
    }
    return outcome_;
}

Status TImapSelectFolderTask::Select(TImapThread& connection) {
    const auto& mailbox = Mailboxes().front();
    SetProgressState(State::Selecting);
    if (auto selected = connection.Select(mailbox); !selected) return selected;
    SetProgressState(State::Started);
    if (uidValidity_ == 0 || uidValidity_ == mailbox->UidValidity()) return {};
    return Error(ErrorKind::NotFound, FormatText(NamedText::ImapMailboxReplaced, mailbox->DisplayName()));
}

Status TImapSelectFolderTask::Run(TImapThread& connection) {
    const Status selected = Select(connection);
    return selected ? OnFolderSelected(connection) : selected;
}

}
