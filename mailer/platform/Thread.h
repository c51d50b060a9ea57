#pragma once

#include <exception>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

namespace mailer::platform {

// A thread with a name and a stop. Its destructor asks it to stop and waits until it has.
//
// The body watches its stop token, also in every wait. What it throws is reported and ends only the thread.
class Thread {
public:
    Thread() = default;
    Thread(std::string name, std::function<void(std::stop_token)> body);

    void RequestStop() { thread_.request_stop(); }
    // Waits for the end without asking for it.
    void Join() {
        if (thread_.joinable()) thread_.join();
    }
    bool Running() const { return thread_.joinable(); }
    std::stop_token GetStopToken() const { return thread_.get_stop_token(); }

private:
    std::jthread thread_;
};

// Where exceptions go that reached the edge of a task or thread; the log puts itself here at the start. The
// exception is null when it is none of ours or the standard library's.
using UncaughtReporter = void (*)(std::string_view where, const std::exception* exception);
void SetUncaughtReporter(UncaughtReporter reporter);
void ReportUncaught(std::string_view where, const std::exception* exception);

}
