/*
 * Carries out one HTTP request on the job's thread and turns its course into the job's state and
 * status. The constructor fills in what can be shown while the job waits. Run hooks a progress
 * callback into the request, collects the body in a string, hands the outcome to done_ and only
 * then sets the final state.
 */
#include "net/http/HttpTask.h"

#include "core/Texts.h"
#include "store/accounts/Account.h"

namespace mailer::net {

// The base class is initialised before the members, so the account is read here before user_ takes
// it over.
THttpConnectionCentreTask::THttpConnectionCentreTask(Ref<TUser> account, NetworkAccess access,
                                                     THttpRequest request, Done done)
    : TMailConnectionCentreTask(account->Number(), account->GetName()),
      user_(std::move(account)),
      access_(std::move(access)),
      request_(std::move(request)),
      done_(std::move(done)) {
    const std::optional<HttpUrl> url = HttpUrl::Parse(request_.url);
    SetStatus([&](Status& status) {
        status.server = (url ? url->host : request_.url) + " / HTTP";
        status.count = 1;
    });
}

THttpConnectionCentreTask::~THttpConnectionCentreTask() = default;

void THttpConnectionCentreTask::Run(std::stop_token stop) {
    request_.account = user_.get();
    request_.onProgress = [this](const HttpProgress& progress) {
        static constexpr struct {
            JobState state;
            TextId text;
        } kSteps[] = {{JobState::Running, NamedText::CcConnecting},
                      {JobState::Connected, NamedText::CcSending},
                      {JobState::Transferring, NamedText::CcDataRecv}};
        // The step's number is the index, so the rows must follow the order of that enumeration.
        const auto& step = kSteps[static_cast<int>(progress.step)];
        SetState(step.state);
        SetStatus([&](Status& status) {
            status.text = GetLng(step.text);
            status.done = progress.received;
            // 0 stands for an unknown total.
            status.total = progress.expected.value_or(0);
        });
    };
    std::string body;
    StringOutput output(body);
    const mailer::Status result = RunHttpRequest(request_, access_, output, stop);
    SetStatus([&](Status& status) {
        status.text = GetLng(result ? NamedText::CcFinished : NamedText::CcError);
        status.messages = result ? 1 : 0;
        if (!result) status.error = result.error().text;
    });
    done_(result ? Result<std::string>(std::move(body)) : result.error());
    SetState(result ? JobState::Finished : JobState::EndedEarly);
}

}
