#include "core/platform/TimeLimit.h"

#include <condition_variable>
#include <mutex>

namespace mailer::platform {

bool PauseFor(std::chrono::milliseconds time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

TimeLimit::TimeLimit(std::chrono::milliseconds limit, std::stop_token stop)
    : forward_(std::move(stop), [this] { source_.request_stop(); }),
      timer_("time limit", [this, limit](std::stop_token ended) {
          if (PauseFor(limit, ended)) source_.request_stop();
      }) {}

}
