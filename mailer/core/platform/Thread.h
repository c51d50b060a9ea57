#pragma once

#include <exception>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

namespace mailer::platform {

// A named thread with a stop token. The destructor requests a stop and joins.
//
// The body must honour the token, including while it waits. An exception from the body is reported and ends
// only this thread.
class Thread {
public:
    Thread() = default;
    Thread(std::string name, std::function<void(std::stop_token)> body);

    void RequestStop() { thread_.request_stop(); }
    // Joins the thread without requesting a stop.
    void Join() {
        if (thread_.joinable()) thread_.join();
    }
    bool Running() const { return thread_.joinable(); }
    std::stop_token GetStopToken() const { return thread_.get_stop_token(); }

private:
    std::jthread thread_;
};

// Receives exceptions that escape a task or thread; the log installs itself here at start-up. The pointer is
// null if the exception is not derived from std::exception.
using UncaughtReporter = void (*)(std::string_view where, const std::exception* exception);
void SetUncaughtReporter(UncaughtReporter reporter);
void ReportUncaught(std::string_view where, const std::exception* exception);

}
