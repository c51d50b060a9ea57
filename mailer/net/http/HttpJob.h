#pragma once

#include <memory>

#include "core/Ref.h"
#include "net/http/HttpClient.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/jobs/ProgressMeter.h"
#include "store/accounts/Account.h"

namespace mailer::net {

// An HTTP request as a job of the connection centre. It waits for the account's dial-up entry, and the user
// can watch and abort it.
class THttpConnectionCentreTask final : public TMailConnectionCentreTask {
public:
    // The body of the answer. It is set exactly once, also if the job never runs.
    struct Answer;

    // `request.account` may be null. `clock` must outlive the job.
    THttpConnectionCentreTask(THttpRequest request, const NetworkAccess& access, const platform::Clock& clock,
                              std::shared_ptr<Answer> answer);
    ~THttpConnectionCentreTask() override;

    std::string_view Kind() const override { return "http"; }
    void Run(std::stop_token stop) override;
    void OnEnded() override;

private:
    void OnStage(HttpStage stage, std::uint64_t size);

    THttpRequest request_;
    const Ref<const TUser> account_; // keeps the account that the request refers to
    const NetworkAccess access_;
    const std::shared_ptr<Answer> answer_;
    ProgressMeter progress_;
};

// Adds such a job and waits for the body of its answer. The wait ends with an error of kind Cancelled when
// `stop` is requested or the user aborts the job. Not for the main thread, which has to start the job.
Result<std::string> RunHttpJob(ConnectionCentre& centre, const platform::Clock& clock,
                               const NetworkAccess& access, THttpRequest request, std::stop_token stop);

}
