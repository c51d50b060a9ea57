#include "net/http/HttpJob.h"

#include <condition_variable>
#include <mutex>
#include <optional>

#include "core/Texts.h"
#include "net/http/TextNames.h"

namespace mailer::net {

struct THttpConnectionCentreTask::Answer {
    void Set(Result<std::string> result) {
        {
            const std::lock_guard lock(mutex);
            if (value) return;
            value = std::move(result);
        }
        changed.notify_all();
    }

    std::stop_source abandoned; // requested by a caller who no longer waits
    std::mutex mutex;           // guards `value`
    std::condition_variable_any changed;
    std::optional<Result<std::string>> value;
};

namespace {

using Answer = THttpConnectionCentreTask::Answer;

std::string HostOf(const std::string& url) {
    const bool hasScheme = url.find("://") != std::string::npos;
    const std::optional<HttpUrl> parsed = HttpUrl::Parse(hasScheme ? url : "http://" + url);
    return parsed ? parsed->host : url;
}

// Collects the body and counts its bytes.
class CountingOutput final : public OutputStream {
public:
    CountingOutput(std::string& target, ProgressMeter& progress) : target_(target), progress_(progress) {}
    Status Write(std::string_view bytes) override {
        target_ += bytes;
        progress_.Advance(bytes.size());
        return {};
    }

private:
    std::string& target_;
    ProgressMeter& progress_;
};

}

THttpConnectionCentreTask::THttpConnectionCentreTask(THttpRequest request, const NetworkAccess& access,
                                                     const platform::Clock& clock,
                                                     std::shared_ptr<Answer> answer)
    : TMailConnectionCentreTask(request.account ? request.account->Number() : 0,
                                request.account ? request.account->GetName() : std::string()),
      request_(std::move(request)),
      account_(request_.account),
      access_(access),
      answer_(std::move(answer)),
      progress_(*this, clock) {
    SetStatus([this](JobStatus& status) {
        status.name = request_.url;
        status.server = HostOf(request_.url) + " / HTTP";
    });
    request_.onStage = [this](HttpStage stage, std::uint64_t size) { OnStage(stage, size); };
}

// The connection centre drops a job that it gets after its shutdown.
THttpConnectionCentreTask::~THttpConnectionCentreTask() {
    answer_->Set(Error(ErrorKind::Cancelled, FormatText(NamedText::HttpAborted, HostOf(request_.url))));
}

void THttpConnectionCentreTask::Run(std::stop_token stop) {
    std::stop_source abort;
    const auto forward = [&] { abort.request_stop(); };
    const std::stop_callback onAbort(stop, forward), onAbandoned(answer_->abandoned.get_token(), forward);
    SetStatus([](JobStatus& status) { status.text = GetLng(Text::Connecting); });
    std::string body;
    CountingOutput output(body, progress_);
    const mailer::Status done = RunHttpRequest(request_, access_, output, abort.get_token());
    if (done) {
        progress_.EndMessage();
        answer_->Set(std::move(body));
        return SetState(JobState::Finished);
    }
    SetStatus([&](JobStatus& status) { status.error = done.error().text; });
    answer_->Set(done.error());
    SetState(JobState::EndedEarly);
}

void THttpConnectionCentreTask::OnStage(HttpStage stage, std::uint64_t size) {
    const bool receives = stage == HttpStage::Receiving;
    SetStatus([&](JobStatus& status) {
        status.text = GetLng(receives ? NamedText::HttpReceiving : NamedText::HttpSending);
    });
    SetState(receives ? JobState::Transferring : JobState::Connected);
    if (!receives) return;
    progress_.Expect(1, size);
    progress_.BeginMessage(size, size);
}

void THttpConnectionCentreTask::OnEnded() {
    const std::string reason = GetStatus().error;
    answer_->Set(reason.empty()
                     ? Error(ErrorKind::Cancelled, FormatText(NamedText::HttpAborted, HostOf(request_.url)))
                     : Error(reason));
}

Result<std::string> RunHttpJob(ConnectionCentre& centre, const platform::Clock& clock,
                               const NetworkAccess& access, THttpRequest request, std::stop_token stop) {
    const auto answer = std::make_shared<Answer>();
    std::weak_ptr<THttpConnectionCentreTask> listed;
    {
        const auto job =
            std::make_shared<THttpConnectionCentreTask>(std::move(request), access, clock, answer);
        listed = job;
        centre.Add(job);
    }
    std::unique_lock lock(answer->mutex);
    if (answer->changed.wait(lock, stop, [&] { return answer->value.has_value(); })) return *answer->value;
    lock.unlock();
    answer->abandoned.request_stop();
    if (const auto job = listed.lock(); job && job->State() == JobState::Queued)
        job->SetState(JobState::Finished);
    return Error(ErrorKind::Cancelled, {});
}

}
