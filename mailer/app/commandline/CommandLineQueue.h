#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/startup/SingleInstance.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"
#include "ui/shell/CommandLine.h"

namespace mailer {

// Runs the parameters of this start, of later starts and of batch files, one after another in the order of
// their arrival. A parameter that fails does not affect the others. Main thread only.
class CommandLineQueue final : public CommandLine {
public:
    static constexpr std::size_t kMaxBatchDepth = 8;

    struct Handlers {
        std::function<void(std::string_view line)> runSwitch;
        // Receives all parameters of one start that name existing files.
        std::function<void(const std::vector<std::filesystem::path>&)> takeFiles;
        std::function<void(const Error&)> failed;
        std::function<void()> emptied;
    };

    // The main queue must outlive this object, and be closed before this object is destroyed.
    explicit CommandLineQueue(platform::RequestQueue& mainQueue) : mainQueue_(mainQueue) {}

    enum class Origin { ThisStart, OtherStart };
    // Releases `caller` when all of them have run. If it has given up before, they are dropped.
    void Add(const std::vector<std::string>& parameters, const std::filesystem::path& workingFolder,
             Origin origin, const std::shared_ptr<Caller>& caller = nullptr);
    // Parameters wait until this is called. The handlers may use the CommandLine functions.
    void Start(Handlers handlers);

    bool IsBusy() const { return current_ || !waiting_.empty(); }
    bool IsBusyWithThisStart() const {
        return IsFromThisStart() || (!waiting_.empty() && waiting_.front().origin == Origin::ThisStart);
    }
    // Drops the waiting parameters, which is reported as a failure, and asks the running one to stop.
    void Abort();
    // Aborts and joins the worker thread. Nothing is reported or run afterwards.
    void StopThreads();

    // CommandLine
    std::filesystem::path ResolvePath(std::string_view name) const override;
    bool IsFromThisStart() const override { return current_ && current_->origin == Origin::ThisStart; }
    void Fail(const Error& error) override;
    void Continue(std::function<Status(std::stop_token)> work) override;

private:
    struct Entry {
        std::string line;
        std::filesystem::path workingFolder;
        Origin origin;
        std::shared_ptr<Caller> caller;
        std::vector<std::filesystem::path> files = {};   // If not empty, there is no line.
        std::vector<std::filesystem::path> batches = {}; // The batch files that led to this line.
    };

    void Schedule();
    void RunNext();
    Status InsertBatch(std::string_view name);
    void FinishEntry();

    platform::RequestQueue& mainQueue_;
    std::optional<Handlers> handlers_;
    std::deque<Entry> waiting_;
    std::optional<Entry> current_;
    std::function<Status(std::stop_token)> continuation_;
    platform::Thread worker_;
};

// Removes any number of enclosing pairs of double quotes.
std::string_view Unquote(std::string_view text);

}
