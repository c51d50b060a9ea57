#pragma once

#include <functional>
#include <memory>

#include "core/Ref.h"
#include "net/http/HttpClient.h"
#include "net/jobs/ConnectionCentre.h"

namespace mailer::net {

// Runs one HTTP request as a job of the connection centre, which queues it and shows its progress.
class THttpConnectionCentreTask final : public TMailConnectionCentreTask {
public:
    // Receives the complete body or the error, on the job's thread. Not called if the job never starts.
    using Done = std::function<void(Result<std::string>)>;

    THttpConnectionCentreTask(Ref<TUser> account, NetworkAccess access, THttpRequest request, Done done);
    ~THttpConnectionCentreTask() override;

    std::string_view Kind() const override { return "http"; }
    void Run(std::stop_token stop) override;

private:
    const Ref<TUser> user_;
    const NetworkAccess access_;
    THttpRequest request_;
    const Done done_;
};

}
