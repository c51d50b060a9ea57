// The session's own thread: it starts connections, replaces lost ones and decides when to end.

#include "imap/session/Session.h"

#include "core/Ascii.h"
#include "core/Texts.h"
#include "imap/session/TextNames.h"
#include "net/Wait.h"

namespace mailer::imap {

using namespace std::chrono_literals;
using namespace AccountProperty;
using Session = TImapConnectionCentreMailTask;
using Urgency = TImapCmdTask::Urgency;
using std::chrono::steady_clock;

namespace {

constexpr int kMaxConnections = 20;
// After this many failed connections in a row, waiting tasks fail. The session keeps trying.
constexpr int kPatience = 5;
// A refused login is first tried again after 2^3 times the usual first delay, and finally after this many
// times the usual longest one.
constexpr int kFirstRefusalStep = 3, kRefusalFactor = 5;
// The monitor shows this many finished tasks for this long.
constexpr std::size_t kMaxFinished = 5;
constexpr std::chrono::seconds kFinishedTime(3);

std::chrono::seconds PeriodOf(std::int32_t value, std::int32_t unit) {
    const std::int64_t seconds = std::int64_t{value} * (unit == 1 ? 60 : unit == 2 ? 3600 : 1);
    return std::chrono::seconds(std::clamp<std::int64_t>(seconds, 0, INT32_MAX));
}

// Trying again would meet the same error, ask the user again, or get the account locked.
bool IsFinal(const Error& error) {
    return error.kind == ErrorKind::WrongKey || error.kind == ErrorKind::Invalid ||
           error.kind == ErrorKind::Cancelled;
}

std::int32_t AllowedConnections(const TUser& account) {
    if (!account.Get(ImapSeveralConnections)) return 1;
    return std::clamp(account.Get(ImapConnectionCount), 1, kMaxConnections);
}

// The server settings of the account's last login.
constexpr Property<std::string> kWorkingServer{1457, "WorkingServer"};

std::string DescribeServer(const TUser& account) {
    std::string text = ToLowerAscii(Trim(account.Get(MailServer)));
    for (const std::int32_t number :
         {account.GetReceivePort(), account.Get(ReceiveConnection), account.Get(AuthMethod)})
        text += ' ' + std::to_string(number);
    return text;
}

bool HasBeenContacted(const std::shared_ptr<Mailbox>& inbox) { return inbox && inbox->UidValidity() != 0; }

// A task that is refused again and again is delayed by up to this many times the first delay.
constexpr int kLongestRefusal = 16;

Error EndedError() { return {ErrorKind::Closed, GetLng(NamedText::ImapSessionEnded)}; }

}

Session::TImapConnectionCentreMailTask(const TransferContext& context, Ref<TUser> account,
                                       std::shared_ptr<SessionOwner> owner, SessionTiming timing)
    : MailJob(context, std::move(account), LogCategory::Imap),
      owner_(std::move(owner)),
      timing_(timing),
      proxy_(ReadProxy()),
      maxConnections_(static_cast<std::size_t>(AllowedConnections(*account_))),
      hasWorkedBefore_(HasBeenContacted(owner_->Inbox())) {
    SetStatus([&](TMailConnectionCentreTask::JobStatus& status) {
        status.name = FormatText(NamedText::ImapSessionName, AccountName());
        status.server = account_->Get(MailServer);
    });
}

// The connection centre may drop a session without running it.
Session::~TImapConnectionCentreMailTask() {
    for (const Task& task : queue_.TakeAll()) task->Finish(EndedError());
}

void Session::WakeAll() {
    isNews_ = true;
    changed_.notify_all();
    for (const Worker& worker : workers_)
        if (worker.client && !worker.task) worker.client->Wake();
}

bool Session::AddCommandTask(const Task& task) {
    Lock lock(mutex_);
    if (isClosed_ || HasEnded()) return false;
    if (isDisconnecting_ && task->GetTraits().urgency != Urgency::Needed) return false;
    task->since_ = context_.clock.Steady();
    // The user should not have to sit out a long delay.
    if (task->GetTraits().urgency != Urgency::Background) {
        nextStart_ = std::min(nextStart_, steady_clock::now() + (IsAway() ? 0s : timing_.firstRetry));
        if (IsAway() && !giveUpAt_) giveUpAt_ = steady_clock::now() + timing_.ifAway;
        for (const Task& other : queue_.Tasks())
            if (other->Mailboxes() == task->Mailboxes()) other->notBefore_ = {};
    }
    queue_.AddTask(task);
    WakeAll();
    if (reconnecting_.empty() || task->GetTraits().urgency != Urgency::Needed) return true;
    const std::string text = reconnecting_ + DescribeWaiting();
    lock.unlock();
    SetStatus([&](TMailConnectionCentreTask::JobStatus& status) { status.error = text; });
    return true;
}

void Session::ShowWork(const std::string& text) {
    const Lock lock(mutex_);
    work_ = text;
    if (!HasTasks(Urgency::Background)) OnStatus(text);
}

void Session::RetryNow() {
    const Lock lock(mutex_);
    nextStart_ = {};
    WakeAll();
}

std::optional<net::SocksProxy> Session::ReadProxy() const {
    return MakeConnectionOptions(context_.network, {}, {}).proxy;
}

void Session::FollowProxy() {
    auto present = ReadProxy();
    const Lock lock(mutex_);
    if (present == proxy_) return;
    proxy_ = std::move(present);
    for (Worker& worker : workers_) worker.hasOldProxy = true;
    nextStart_ = {};
    WakeAll();
}

Session::ServerSettings Session::ReadServerSettings() const {
    return {.host = account_->Get(MailServer),
            .user = account_->GetUserName(),
            .password = account_->GetPassword(),
            .port = account_->GetReceivePort(),
            .security = account_->Get(ReceiveConnection),
            .method = account_->Get(AuthMethod),
            .connections = AllowedConnections(*account_)};
}

bool Session::IsOutdated() const {
    const ServerSettings present = ReadServerSettings();
    const Lock lock(settingsMutex_);
    return usedSettings_ && *usedSettings_ != present;
}

// What the user has typed in this session is no reason to end it.
void Session::KeepLogin(const net::Login& login) {
    {
        const Lock lock(settingsMutex_);
        if (usedSettings_) {
            usedSettings_->user = login.user;
            usedSettings_->password = login.password;
        }
    }
    MailJob::KeepLogin(login);
}

void Session::NoteWorkingServer() {
    if (!HasWorkedWithServer()) account_->Set(kWorkingServer, DescribeServer(*account_));
}

bool Session::HasWorkedWithServer() const {
    return account_->Get(kWorkingServer) == DescribeServer(*account_);
}

bool Session::IsEnding() const {
    const Lock lock(mutex_);
    return isClosed_ || isDisconnecting_ || isAborted_ || HasEnded();
}

bool Session::IsConnected() const {
    const Lock lock(mutex_);
    return std::ranges::any_of(workers_, [](const Worker& worker) { return worker.client != nullptr; });
}

bool Session::IsReconnecting() const {
    const Lock lock(mutex_);
    return !reconnecting_.empty();
}

bool Session::IsUnanswered() const {
    const Lock lock(mutex_);
    const Time before = steady_clock::now() - timing_.unanswered;
    return !workers_.empty() && std::ranges::all_of(workers_, [before](const Worker& worker) {
        return worker.calledAt && *worker.calledAt < before;
    });
}

bool Session::IsAway() const { return !reconnecting_.empty() && (failures_ > kPatience || !wasLoggedIn_); }

std::vector<Task> Session::TakeHopeless() {
    std::vector<Task> tasks = queue_.TakeAll();
    if (!isDisconnecting_)
        std::erase_if(tasks, [this](const Task& task) {
            if (task->waitsForServer_) queue_.Retry(task);
            return task->waitsForServer_;
        });
    return tasks;
}

bool Session::HasTasks(Urgency upTo) const {
    const auto counts = [&](const Task& task) { return task && task->GetTraits().urgency <= upTo; };
    return std::ranges::any_of(queue_.Tasks(), counts) ||
           std::ranges::any_of(workers_, counts, &Worker::task);
}

std::string Session::DescribeWaiting() const {
    std::vector<std::string> lines;
    for (const Task& task : queue_.Tasks()) {
        if (task->GetTraits().urgency != Urgency::Needed) continue;
        const TImapCmdTaskData data = DataOf(*task);
        std::string line = data.description + (data.folder.empty() ? "" : " (" + data.folder + ")");
        if (std::ranges::count(lines, line) == 0) lines.push_back(std::move(line));
    }
    return lines.empty() ? "" : "\n" + FormatText(NamedText::ImapWaitingTasks, Join(lines, ", "));
}

void Session::OnDisconnect(DisconnectKind kind) {
    if (kind == DisconnectKind::Abort) Log(LogLevel::Information, GetLng(NamedText::LogImapDisconnecting));
    const Lock lock(mutex_);
    if (kind == DisconnectKind::Abort) {
        isAborted_ = true;
        return;
    }
    isDisconnecting_ = true;
    for (const Worker& worker : workers_)
        if (worker.task && worker.task->GetTraits().urgency != Urgency::Needed) worker.task->Cancel();
    WakeAll();
}

// A new session starts when the account's previous one has finished its last tasks.
Conflict Session::ConflictWith(TMailConnectionCentreTask& other) {
    return other.Kind() == kKind && other.Account() == Account() ? Conflict::Wait : Conflict::None;
}

std::uint64_t Session::GetTotalBytes() const {
    const Lock lock(mutex_);
    std::uint64_t bytes = endedBytes_;
    for (const Worker& worker : workers_) bytes += worker.bytes;
    return bytes;
}

Session::Snapshot Session::GetSnapshot() const {
    Lock lock(mutex_);
    Snapshot snapshot;
    for (const Worker& worker : workers_) {
        if (worker.task || worker.activity)
            snapshot.running.push_back(worker.task ? DataOf(*worker.task) : *worker.activity);
    }
    for (const auto& [time, data] : finished_)
        if (steady_clock::now() - time < kFinishedTime) snapshot.running.push_back(data);
    for (const Task& task : queue_.Tasks()) snapshot.queued.push_back(DataOf(*task));
    return snapshot;
}

TImapCmdTaskData Session::DataOf(const TImapCmdTask& task) {
    return {.description = GetLng(task.traits_.description),
            .folder = task.mailboxes_.empty() ? "" : task.mailboxes_.front()->DisplayName(),
            .priority = task.traits_.priority,
            .state = task.state_,
            .since = task.since_,
            .share = task.share_,
            .firstShare = task.firstShare_};
}

SessionTiming::Duration Session::Postpone(TImapCmdTask& task) {
    const Time now = steady_clock::now();
    if (!task.refusedSince_) task.refusedSince_ = now;
    const auto refusedFor = std::chrono::ceil<SessionTiming::Duration>(now - *task.refusedSince_);
    const auto delay = std::clamp(refusedFor, timing_.afterRefusal, timing_.afterRefusal * kLongestRefusal);
    task.notBefore_ = now + delay;
    return delay;
}

void Session::NoteFinished(const TImapCmdTask& task, const mailer::Status& outcome) {
    TImapCmdTaskData& data = finished_.emplace_back(steady_clock::now(), DataOf(task)).second;
    data.state = TImapCmdTask::State::Finished;
    if (!outcome) data.problem = outcome.error().text;
    if (finished_.size() > kMaxFinished) finished_.pop_front();
}

std::optional<Session::Time> Session::AutoDisconnectTime() const {
    if (!account_->Get(ImapAutoDisconnect) || !wasLoggedIn_ || HasTasks(Urgency::Dispensable))
        return std::nullopt;
    return lastActivity_ + PeriodOf(account_->Get(ImapIdleTime), account_->Get(ImapIdleTimeUnit));
}

bool Session::WantsAnotherConnection() const {
    if (workers_.empty()) return true;
    if (workers_.size() >= maxConnections_ || isDisconnecting_) return false;
    if (!std::ranges::all_of(workers_, [](const Worker& worker) { return worker.client && worker.task; }))
        return false;
    const Worker fresh;
    return std::ranges::any_of(queue_.Tasks(), [&](const Task& task) { return MayRun(fresh, *task); });
}

void Session::StartWorker(std::stop_token stop) {
    int number = 1;
    while (std::ranges::count(workers_, number, &Worker::number) != 0) ++number;
    Worker& worker = workers_.emplace_back();
    worker.number = number;
    worker.activity = {GetLng(NamedText::ImapLogIn), "", 1, TImapCmdTask::State::Started,
                       context_.clock.Steady()};
    worker.calledAt = steady_clock::now();
    nextStart_ = *worker.calledAt + timing_.firstRetry;
    worker.thread = platform::Thread("imap", [this, &worker, stop](std::stop_token) {
        mailer::Status end;
        try {
            end = Work(worker, stop);
        } catch (const std::exception& exception) {
            platform::ReportUncaught("IMAP_Cmp", &exception);
            end = Error(ErrorKind::Invalid, exception.what());
        }
        const Lock lock(mutex_);
        worker.end = end;
        worker.hasEnded = true;
        WakeAll();
    });
}

std::string Session::RetryText(const Error& error, SessionTiming::Duration delay) {
    return FormatText(NamedText::ImapReconnecting, error.text + (error.text.ends_with('.') ? "" : "."),
                      std::chrono::ceil<std::chrono::seconds>(delay).count());
}

void Session::HandleLoss(Lock& lock, const Error& error, bool wasLoggedIn) {
    if (!workers_.empty()) {
        // The server may not allow more connections than there are.
        if (!wasLoggedIn) maxConnections_ = workers_.size();
        return;
    }
    // Servers do not wait for a user who types, and some hang up after a wrong password. What was typed is
    // tried on a new connection. If that is closed too, the server may be blocking this computer.
    Lock login(loginMutex_);
    if (std::exchange(reconnectsToLogIn_, false) && typedLogin_ && error.kind == ErrorKind::Closed) return;
    const bool isKnownLoginRefused = confirmedLogin_ && error.kind == ErrorKind::WrongKey;
    login.unlock();
    // The login page of a public network may answer in place of a server that has worked before.
    const bool hasWorked = wasLoggedIn_ || HasWorkedWithServer();
    const bool mayPass =
        (hasWorked && !wasLoggedIn && error.kind == ErrorKind::Invalid) || isKnownLoginRefused;
    if ((IsFinal(error) && !mayPass) || (!wasLoggedIn_ && !hasWorkedBefore_)) {
        fatal_ = error;
        return;
    }
    // A connection that lasted starts the delays again; one that breaks right after the login does not.
    if (wasLoggedIn && steady_clock::now() - lastLogin_ > timing_.longestRetry) failures_ = 0;
    // Servers block clients after too many refused logins, so these delays grow faster.
    if (isKnownLoginRefused) failures_ = std::max(failures_ + 1, kFirstRefusalStep);
    const auto longest = timing_.longestRetry * (isKnownLoginRefused ? kRefusalFactor : 1);
    const auto delay = std::min(timing_.firstRetry * (1 << std::min(failures_++, 16)), longest);
    nextStart_ = steady_clock::now() + delay;
    // At the start of the program there may be no network yet. Nothing was promised to the user then, so
    // waiting tasks fail at once.
    const std::string waiting = DescribeWaiting();
    const bool isShown = isKnownLoginRefused || failures_ > 1 || !wasLoggedIn_ || !waiting.empty();
    const bool givesUp = failures_ > kPatience || isDisconnecting_ || !wasLoggedIn_;
    const std::vector<Task> failed = givesUp ? TakeHopeless() : std::vector<Task>();
    giveUpAt_.reset();
    lastLoss_ = error;
    const std::string text = reconnecting_ = RetryText(error, delay);
    lock.unlock();
    SetState(JobState::Running);
    OnStatus(text);
    if (isShown)
        SetStatus([&](TMailConnectionCentreTask::JobStatus& status) {
            status.error = text + (givesUp ? "" : waiting);
        });
    Log(LogLevel::Warning, text);
    for (const Task& task : failed) task->Finish(error);
    lock.lock();
}

void Session::Reap(Lock& lock) {
    for (;;) {
        const auto found = std::ranges::find(workers_, true, &Worker::hasEnded);
        if (found == workers_.end()) return;
        std::list<Worker> ended;
        ended.splice(ended.end(), workers_, found);
        Worker& worker = ended.front();
        endedBytes_ += worker.bytes;
        lock.unlock();
        worker.thread.Join();
        if (worker.task) worker.task->Finish(worker.end); // Left by an exception.
        lock.lock();
        if (!worker.end) HandleLoss(lock, worker.end.error(), worker.wasLoggedIn);
    }
}

void Session::Supervise(Lock& lock, std::stop_token stop) {
    const auto period = account_->Get(ImapRefreshCountersOnConnect)
                            ? PeriodOf(account_->Get(ImapRefreshInterval), account_->Get(ImapRefreshUnit))
                            : std::chrono::seconds(0);
    Time nextRefresh = steady_clock::now() + period;
    for (Reap(lock); !fatal_ && !stop.stop_requested(); Reap(lock)) {
        isNews_ = false;
        const Time now = steady_clock::now();
        Time next = now + std::chrono::days(1);
        if (const auto time = AutoDisconnectTime(); time && !isDisconnecting_) {
            isDisconnecting_ = *time <= now;
            if (isDisconnecting_) WakeAll();
            next = *time;
        }
        if (isDisconnecting_ && workers_.empty() && !HasTasks(Urgency::Needed)) return;
        if (!IsAway()) giveUpAt_.reset();
        if (giveUpAt_ && *giveUpAt_ <= now) {
            giveUpAt_.reset();
            const std::vector<Task> failed = TakeHopeless();
            const Error reason = lastLoss_;
            const std::string text = reconnecting_;
            lock.unlock();
            SetStatus([&](TMailConnectionCentreTask::JobStatus& status) { status.error = text; });
            for (const Task& task : failed) task->Finish(reason);
            lock.lock();
            continue;
        }
        if (giveUpAt_) next = std::min(next, *giveUpAt_);
        if (WantsAnotherConnection()) {
            if (now >= nextStart_) StartWorker(stop);
            next = std::min(next, nextStart_);
        }
        if (period.count() != 0 && now >= nextRefresh) {
            nextRefresh = now + period;
            if (State() != JobState::Transferring) continue;
            lock.unlock();
            owner_->OnRefreshDue();
            lock.lock();
            continue;
        }
        if (period.count() != 0) next = std::min(next, nextRefresh);
        changed_.wait_until(lock, stop, next, [this] { return isNews_; });
    }
}

void Session::Run(std::stop_token stop) {
    std::stop_source ending;
    const std::stop_callback onAbort(stop, [&] { ending.request_stop(); });
    const std::stop_callback onRemoval(account_->GetRemovalToken(), [&] { ending.request_stop(); });
    Lock lock(mutex_);
    Supervise(lock, ending.get_token());
    isClosed_ = true;
    const std::optional<Error> failure = ending.stop_requested() ? std::nullopt : fatal_;
    const Error reason = failure ? *failure : ending.stop_requested() ? net::AbortError() : EndedError();
    lock.unlock();

    ending.request_stop();
    for (Worker& worker : workers_) worker.thread.Join(); // Only this thread changes the list.
    lock.lock();
    std::vector<Task> left = queue_.TakeAll();
    for (const Worker& worker : workers_)
        if (worker.task) left.push_back(worker.task);
    workers_.clear();
    lock.unlock();

    const bool isReplaced = failure && IsOutdated();
    if (isReplaced) SetStatus([](TMailConnectionCentreTask::JobStatus& status) { status.error.clear(); });
    if (failure && !isReplaced) {
        Log(LogLevel::Error, failure->text);
        FailToConnect(*failure);
    } else {
        if (wasLoggedIn_) Log(LogLevel::Information, GetLng(NamedText::LogImapDisconnected));
        SetState(JobState::Finished);
    }
    for (const Task& task : left) task->Finish(reason);
    if (isReplaced) owner_->OnOutdated();
}

}
