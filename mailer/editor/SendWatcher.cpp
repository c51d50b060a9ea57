#include "editor/SendWatcher.h"

#include <algorithm>

#include "core/Texts.h"
#include "editor/TextNames.h"
#include "net/transfer/AwaitedMessage.h"
#include "net/ui/MailService.h"
#include "net/ui/ServerQuestions.h"

namespace mailer::editor {

SendWatcher::SendWatcher(Services& services)
    : services_(services), watcher_(services.connectionsChanged.Watch([this] { Update(); })) {}

std::vector<ConnectionCentre::Job> SendWatcher::SendingJobs(std::uint32_t account) const {
    std::vector<ConnectionCentre::Job> jobs = services_.connections.Jobs();
    std::erase_if(jobs, [&](const ConnectionCentre::Job& job) {
        return job->Kind() != "smtp" || job->Account() != account;
    });
    return jobs;
}

void SendWatcher::Send(TUser& account, MessageNumber number, std::function<void(SendFailure)> ended) {
    std::vector<ConnectionCentre::Job> earlier = SendingJobs(account.Number());
    std::erase_if(earlier, [](const ConnectionCentre::Job& job) { return !job->HasEnded(); });
    const bool isThere = services_.store.Accounts().FindByNumber(account.Number()) != nullptr;
    if (const TMailFolder* outbox = isThere ? services_.store.Folders(account).Outbox() : nullptr)
        ended = [ended = std::move(ended),
                 awaited = std::make_shared<AwaitedMessage>(outbox->Number(), number)](SendFailure failure) {
            ended(std::move(failure));
        };
    auto* mail = services_.interfaces.Find<MailService>();
    if (mail) mail->Questions().AskAgain();
    if (!mail || !isThere || !mail->Transfer().Send(account, {number})) {
        services_.mainQueue.Post([ended, name = account.GetName()] {
            ended({.reason = FormatText(NamedText::EdNoServer, name)});
        });
        return;
    }
    // The job reaches the centre through the same queue.
    services_.mainQueue.Post(
        [this,
         attempt = Attempt{account.Number(), number, std::move(ended), {earlier.begin(), earlier.end()}}] {
            attempts_.push_back(attempt);
            Update();
        });
}

void SendWatcher::Update() {
    attempts_.remove_if([&](Attempt& attempt) {
        // A job that failed at once has ended before the first look at it.
        for (const ConnectionCentre::Job& job : SendingJobs(attempt.account))
            if (!attempt.earlier.contains(job)) attempt.jobs.insert(job);
        SendFailure failure{.wasStopped = true}; // Until a job knows more, it has not tried the message.
        bool hasEnded = std::ranges::all_of(attempt.jobs, &TMailConnectionCentreTask::HasEnded);
        for (const ConnectionCentre::Job& job : attempt.jobs)
            if (const auto* failures = dynamic_cast<const SendFailures*>(job.get()))
                if (auto found = failures->FindFailure(attempt.number,
                                                       job->HasEnded() ? job->GetStatus().error : "")) {
                    failure = std::move(*found);
                    hasEnded = true;
                }
        if (!hasEnded) return false;
        services_.mainQueue.Post([ended = std::move(attempt.ended), failure] { ended(failure); });
        return true;
    });
}

}
