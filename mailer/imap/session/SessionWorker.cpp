// The thread of one connection of a session: it logs in, runs tasks, and listens when there are none.

#include "core/Texts.h"
#include "imap/session/Session.h"
#include "imap/session/TextNames.h"
#include "net/TextNames.h"

namespace mailer::imap {

using namespace std::chrono_literals;
using namespace AccountProperty;
using Session = TImapConnectionCentreMailTask;
using Urgency = TImapCmdTask::Urgency;
using std::chrono::steady_clock;

namespace {

// A task that breaks its connection this often is given up.
constexpr int kMaxRuns = 10;
// After this many refusals, a login that has worked may have become wrong.
constexpr int kMaxRefusals = 3;

Error OutdatedError() { return {ErrorKind::Cancelled, GetLng(NamedText::ImapSessionEnded)}; }

Error UnansweredError() { return {ErrorKind::Cancelled, GetLng(NamedText::ImapNoPasswordGiven)}; }

}

bool IsLoginUnanswered(const Error& error) {
    const Error unanswered = UnansweredError();
    return error.kind == unanswered.kind && error.text == unanswered.text;
}

Client::Options Session::MakeOptions(int number, std::stop_token stop) {
    Client::Options options{ConnectTo(account_->Get(MailServer), account_->GetReceivePort(), {}, stop),
                            SecurityOf(account_->Get(ReceiveConnection)),
                            net::LoginMethod(account_->Get(AuthMethod)), account_->Get(NtlmLevel)};
    const NetworkAccess& network = context_.network;
    if (!network.files) return options;
    if (auto file = net::ProtocolLogFile(*network.files, account_->GetHomeDir(), "IMAP",
                                         PathMacros(network.dataFolder)))
        options.connection.log = net::ProtocolLog::Open(
            file->replace_filename(file->stem().string() + "_" + std::to_string(number) +
                                   file->extension().string()),
            net::ProtocolLog::Style::Dated);
    return options;
}

mailer::Status Session::LogIn(Client& client, bool isAwaited) {
    const std::lock_guard lock(loginMutex_);
    const auto ask = [this](const net::Login& known, const std::string& refusal) {
        reconnectsToLogIn_ = true;
        return typedLogin_ = AskLogin(known, refusal);
    };
    const auto accept = [this] {
        OnLoginAccepted(*confirmedLogin_); // This may store it as one that is yet to be confirmed.
        if (account_->Get(NewPasswordPending)) account_->Set(NewPasswordPending, false);
    };
    const net::Login stored = MailboxLogin();
    // While another connection was asking for the password, the user may have changed the account.
    if (IsOutdated()) return OutdatedError();
    std::optional<net::Login> login = std::exchange(typedLogin_, std::nullopt);
    // The stored password may have worked in an earlier run.
    const bool isFirst = !login && !confirmedLogin_ && !account_->Get(NewPasswordPending);
    if (isFirst && !stored.user.empty() && !stored.password.empty()) confirmedLogin_ = stored;
    if (confirmedLogin_) {
        const mailer::Status loggedIn = client.LogIn(*confirmedLogin_);
        if (loggedIn) {
            refusals_ = 0;
            accept(); // The user may have typed it in an earlier session.
        }
        if (loggedIn || loggedIn.error().kind != ErrorKind::WrongKey) return loggedIn;
        // A server that cannot reach its user database refuses the right password too.
        const bool isCertain = isFirst && client.IsPasswordWrong();
        if (!isCertain && (++refusals_ < kMaxRefusals || !isAwaited)) return loggedIn;
        refusals_ = 0;
        login = ask(*std::exchange(confirmedLogin_, std::nullopt), loggedIn.error().detail);
        if (!login) return loggedIn;
    }
    if (!login) login = stored;
    if (login->user.empty() || login->password.empty()) login = ask(*login, {});
    if (!login) return UnansweredError();
    for (;;) {
        const mailer::Status loggedIn = client.LogIn(*login);
        if (loggedIn) break;
        if (loggedIn.error().kind != ErrorKind::WrongKey) return loggedIn;
        login = ask(*login, loggedIn.error().detail);
        if (!login) return loggedIn;
    }
    typedLogin_.reset();
    confirmedLogin_ = login;
    accept();
    return {};
}

mailer::Status Session::Work(Worker& worker, std::stop_token stop) {
    ServerSettings settings = ReadServerSettings();
    Lock used(settingsMutex_);
    if (!usedSettings_) usedSettings_ = std::move(settings);
    used.unlock();
    Client::Options options = MakeOptions(worker.number, stop);
    if (RevealsPassword(net::LoginProtocol::Imap))
        return Error(ErrorKind::Invalid, GetLng(NamedText::NetPlainLoginRefused));
    // The password of one server must not go to another.
    if (IsOutdated()) return OutdatedError();
    TImapThread connection(std::move(options));
    Client& client = connection.GetClient();
    mailer::Status ready = client.Open();
    Lock lock(mutex_);
    worker.calledAt.reset();
    const bool isAwaited = HasTasks(Urgency::Dispensable);
    lock.unlock();
    if (ready && !client.IsLoggedIn()) ready = LogIn(client, isAwaited);
    if (!ready) return ready;

    NoteWorkingServer();
    lock.lock();
    const bool isFirst = std::ranges::none_of(workers_, &Worker::client);
    if (!std::exchange(wasLoggedIn_, true)) lastActivity_ = steady_clock::now();
    lastLogin_ = lastShownCheck_ = steady_clock::now();
    hasTriedInbox_ = false;
    reconnecting_.clear();
    worker.wasLoggedIn = true;
    worker.client = &client;
    worker.activity.reset();
    lock.unlock();
    const auto unregister = [&](Worker* ended) {
        const Lock again(mutex_);
        ended->client = nullptr;
        ended->selected.reset();
    };
    const std::unique_ptr<Worker, decltype(unregister)> registration(&worker, unregister);

    if (isFirst) {
        owner_->OnLoggedIn();
        // The folders now expect the server that the account names at present. It may be another one.
        if (IsOutdated()) return OutdatedError();
        SetStatus([](TMailConnectionCentreTask::JobStatus& status) { status.error.clear(); });
        SetState(JobState::Transferring);
    }
    return Serve(worker, connection);
}

bool Session::MayRun(const Worker& worker, const TImapCmdTask& task) const {
    if (isDisconnecting_ && task.GetTraits().urgency != Urgency::Needed) return false;
    if (!isDisconnecting_ && task.notBefore_ > steady_clock::now()) return false;
    const auto& mailboxes = task.Mailboxes();
    if (mailboxes.empty()) return true;
    return std::ranges::none_of(workers_, [&](const Worker& other) {
        if (&other == &worker) return false;
        if (other.selected == mailboxes.front() && worker.selected != mailboxes.front()) return true;
        return other.task &&
               std::ranges::find_first_of(mailboxes, other.task->Mailboxes()) != mailboxes.end();
    });
}

std::optional<Session::Time> Session::NextPostponed() const {
    const Lock lock(mutex_);
    std::optional<Time> next;
    for (const Task& task : queue_.Tasks())
        if (task->notBefore_ > steady_clock::now())
            next = std::min(next.value_or(Time::max()), task->notBefore_);
    return next;
}

bool Session::HasWork(const Worker& worker) const {
    const Lock lock(mutex_);
    return worker.hasOldProxy || (isDisconnecting_ && !HasTasks(Urgency::Needed)) ||
           std::ranges::any_of(queue_.Tasks(), [&](const Task& task) { return MayRun(worker, *task); });
}

mailer::Status Session::Serve(Worker& worker, TImapThread& connection) {
    Client& client = connection.GetClient();
    for (bool logsOut = false; !connection.IsBroken();) {
        Lock lock(mutex_);
        const Task task = queue_.Take(
            [&](const TImapCmdTask& each) { return !worker.hasOldProxy && MayRun(worker, each); });
        worker.activity.reset();
        if (task) {
            if (!task->ChangePhase(TImapCmdTask::Phase::Waiting, TImapCmdTask::Phase::Running)) continue;
            worker.task = task;
            task->since_ = context_.clock.Steady();
            WakeAll();
            lock.unlock();
            logsOut = false;
            RunTask(worker, connection, task);
            // The next task may select another mailbox.
            if (task->GetTraits().urgency != TImapCmdTask::Urgency::Background) RequestFlags(connection);
        } else if (logsOut || worker.hasOldProxy || (isDisconnecting_ && !HasTasks(Urgency::Needed))) {
            worker.activity = {GetLng(Text::LoggingOut), "", 1, TImapCmdTask::State::Started,
                               context_.clock.Steady()};
            lock.unlock();
            client.LogOut();
            return {};
        } else {
            if (!HasTasks(Urgency::Background)) OnStatus(work_);
            lock.unlock();
            if (auto rested = Rest(worker, connection, logsOut); !rested) return rested;
        }
    }
    return *client.Failure();
}

void Session::RunTask(Worker& worker, TImapThread& connection, const Task& task) {
    OnStatus(GetLng(task->GetTraits().description));
    task->state_ = TImapCmdTask::State::Started;
    task->share_ = task->firstShare_ = -1;
    mailer::Status outcome = task->CheckCancelled();
    task->isOvertaken_ = [&](bool byAny) {
        const Lock lock(mutex_);
        if (worker.hasOldProxy) return true;
        return std::ranges::any_of(queue_.Tasks(), [&](const Task& other) {
            return (byAny ? other->GetTraits().urgency != Urgency::Background
                          : other->GetTraits().priority > task->GetTraits().priority) &&
                   MayRun(worker, *other);
        });
    };
    const auto showProgress = [this](std::uint64_t done, std::uint64_t total) {
        SetStatus([&](TMailConnectionCentreTask::JobStatus& status) {
            status.done = done;
            status.total = total;
        });
    };
    task->onProgress_ = showProgress;
    if (outcome) outcome = task->Run(connection);
    task->isOvertaken_ = nullptr;
    task->onProgress_ = nullptr;
    showProgress(0, 0);
    const bool hasYielded = std::exchange(task->hasYielded_, false) && outcome;
    NoteChanges(worker, connection);

    Lock lock(mutex_);
    const auto& failure = connection.GetClient().Failure();
    const bool isLinkLost =
        failure && (failure->kind == ErrorKind::Closed || failure->kind == ErrorKind::TimedOut ||
                    failure->kind == ErrorKind::Other);
    const bool isPostponed = !outcome && !failure && outcome.error().kind == ErrorKind::Busy &&
                             (task->waitsWhileBusy_ || task->waitsForServer_) && !isDisconnecting_;
    if (std::exchange(task->hasLasting_, false)) task->runs_ = failures_ = 0;
    const SessionTiming::Duration delay = isPostponed ? Postpone(*task) : SessionTiming::Duration();
    const bool retries = hasYielded || isPostponed || (!outcome && isLinkLost && ++task->runs_ < kMaxRuns);
    if (retries) {
        task->ChangePhase(TImapCmdTask::Phase::Running, TImapCmdTask::Phase::Waiting);
        task->state_ = TImapCmdTask::State::Queued;
        queue_.Retry(task, std::exchange(task->letsPass_, false));
    } else {
        NoteFinished(*task, outcome);
    }
    if (task->GetTraits().urgency != Urgency::Background) {
        lastActivity_ = steady_clock::now();
        if (outcome) failures_ = 0;
    }
    if (outcome) hasTriedInbox_ = false;
    worker.task.reset();
    WakeAll();
    lock.unlock();
    if (isPostponed) {
        const std::string text = RetryText(outcome.error(), delay);
        OnStatus(text);
        OnLogLine(LogLevel::Warning, text);
    }
    if (retries) return;
    if (!outcome && !failure && outcome.error().kind != ErrorKind::Cancelled)
        OnLogLine(LogLevel::Warning, outcome.error().text);
    task->Finish(outcome);
}

void Session::NoteChanges(Worker& worker, TImapThread& connection) {
    const mailer::Status applied = connection.ApplyChanges();
    if (!applied) Log(LogLevel::Error, applied.error().text);
    Lock lock(mutex_);
    worker.selected = connection.Selected();
    worker.bytes = connection.GetClient().BytesMoved();
    lock.unlock();
    if (connection.TakeOutOfStep() && connection.Selected()) owner_->OnOutOfStep(connection.Selected());
}

// Returns when there is work, when `limit` is over, or when the machine has slept: the steady clock stops
// still during sleep, while the calendar goes on.
mailer::Status Session::Listen(Worker& worker, TImapThread& connection, SessionTiming::Duration limit) {
    const auto offset = [this] {
        return context_.clock.Now().time_since_epoch() - context_.clock.Steady().time_since_epoch();
    };
    const auto offsetBefore = offset();
    const Time end = steady_clock::now() + limit;
    // A burst of responses is applied as one change.
    for (bool isInBurst = false; steady_clock::now() < end && (isInBurst || !HasWork(worker));) {
        const auto left = std::chrono::ceil<SessionTiming::Duration>(
            std::min(end, NextPostponed().value_or(end)) - steady_clock::now());
        const auto waited =
            connection.GetClient().WaitForNews(isInBurst ? 0ms : std::min(left, timing_.keepAlive));
        if (!waited) return waited.error();
        isInBurst = *waited == net::Connection::Waited::Input;
        if (!isInBurst) NoteChanges(worker, connection);
        if (std::chrono::abs(offset() - offsetBefore) > 10s) break;
    }
    return {};
}

bool Session::RequestFlags(TImapThread& connection) {
    if (!connection.MayHaveOtherFlags() || connection.IsBroken()) return false;
    const std::shared_ptr<Mailbox> selected = connection.Selected();
    if (selected != owner_->Inbox() && std::ranges::count(owner_->Shown(), selected) == 0) return false;
    connection.NoteFlagsListed();
    owner_->OnFlagsUnknown(selected);
    return true;
}

mailer::Status Session::Rest(Worker& worker, TImapThread& connection, bool& logsOut) {
    Client& client = connection.GetClient();
    if (auto heard = Listen(worker, connection, timing_.beforeIdle); !heard || HasWork(worker)) return heard;

    const std::shared_ptr<Mailbox> inbox = owner_->Inbox();
    const bool idles = client.Has("IDLE") && !account_->Get(ImapNoIdle);
    const std::string folder = connection.Selected() ? connection.Selected()->DisplayName() : "";
    std::vector<std::shared_ptr<Mailbox>> unwatched = owner_->Shown();
    if (RequestFlags(connection)) return {};
    Lock lock(mutex_);
    std::erase_if(unwatched, [this](const auto& shown) {
        return std::ranges::count(workers_, shown, &Worker::selected) != 0;
    });
    const auto untilCheck = std::chrono::ceil<SessionTiming::Duration>(lastShownCheck_ + timing_.checkShown -
                                                                       steady_clock::now());
    const bool goesToInbox =
        inbox && !hasTriedInbox_ && std::ranges::count(workers_, inbox, &Worker::selected) == 0;
    const bool isSpare = &worker != &workers_.front() && !connection.Selected();
    worker.activity = {GetLng(idles ? Text::SleepingIDLEMode : Text::SleepingNOOPMode), folder, 1,
                       TImapCmdTask::State::Idle, context_.clock.Steady()};
    lock.unlock();

    const auto idling = idles ? client.BeginIdle() : Result<bool>(false);
    if (!idling) return idling.error();
    const bool staysLong = *idling && !isSpare && !account_->Get(ImapResendIdle);
    auto limit = goesToInbox ? timing_.beforeInbox : staysLong ? timing_.renewIdle : timing_.keepAlive;
    if (!unwatched.empty()) limit = std::clamp(untilCheck, SessionTiming::Duration(), limit);
    if (auto heard = Listen(worker, connection, limit); !heard) return heard;
    const bool hasWork = HasWork(worker);
    if (*idling) {
        if (auto ended = client.EndIdle(); !ended) return ended;
    } else if (!hasWork) {
        if (const auto reply = connection.Execute(TImapRfcCommand("NOOP")); !reply) return reply.error();
    }
    NoteChanges(worker, connection);
    if (hasWork) return {};
    lock.lock();
    const bool isCheckDue = !unwatched.empty() && steady_clock::now() >= lastShownCheck_ + timing_.checkShown;
    if (isCheckDue) lastShownCheck_ = steady_clock::now();
    lock.unlock();
    if (isCheckDue) {
        for (const auto& mailbox : unwatched) owner_->OnCheckDue(mailbox);
        return {};
    }
    logsOut = isSpare && !goesToInbox;
    if (goesToInbox) {
        lock.lock();
        hasTriedInbox_ = true;
        lock.unlock();
        owner_->OnOutOfStep(inbox);
    }
    return {};
}

}
