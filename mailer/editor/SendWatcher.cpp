#include "editor/SendWatcher.h"

#include <algorithm>

#include "core/Texts.h"
#include "editor/TextNames.h"
#include "net/ui/MailService.h"

namespace mailer::editor {

SendWatcher::SendWatcher(Services& services)
    : services_(services), watcher_(services.connectionsChanged.Watch([this] { Update(); })) {}

void SendWatcher::Send(TUser& account, MessageNumber number, std::function<void(std::string)> ended) {
    auto* mail = services_.interfaces.Find<MailService>();
    if (!mail || !services_.store.Accounts().FindByNumber(account.Number()) ||
        !mail->Transfer().Send(account, {number})) {
        services_.mainQueue.Post(
            [ended, name = account.GetName()] { ended(FormatText(NamedText::EdNoServer, name)); });
        return;
    }
    // The job reaches the centre through the same queue.
    services_.mainQueue.Post([this, attempt = Attempt{account.Number(), std::move(ended)}] {
        attempts_.push_back(attempt);
        Update();
    });
}

void SendWatcher::Update() {
    attempts_.remove_if([&](Attempt& attempt) {
        for (const ConnectionCentre::Job& job : services_.connections.Jobs())
            // A job that failed at once has ended before the first look at it.
            if (job->Kind() == "smtp" && job->Account() == attempt.account) attempt.jobs.insert(job);
        if (!std::ranges::all_of(attempt.jobs, &TMailConnectionCentreTask::HasEnded)) return false;
        const auto last = std::ranges::max_element(attempt.jobs, {}, &TMailConnectionCentreTask::Number);
        const std::string error = last == attempt.jobs.end() ? "" : (*last)->GetStatus().error;
        services_.mainQueue.Post([ended = std::move(attempt.ended), error] { ended(error); });
        return true;
    });
}

}
