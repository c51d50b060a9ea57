#include "core/platform/Thread.h"

#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <ctime>

#include "core/platform/Memory.h"

namespace mailer::platform {

namespace {

std::atomic<UncaughtReporter> uncaughtReporter{nullptr};

// Work that has taken this long has probably freed much memory.
constexpr double kLongWork = 0.5;

double ProcessorSeconds() {
    timespec used{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
}

}

Thread::Thread(std::string name, std::function<void(std::stop_token)> body)
    : thread_([name = std::move(name), body = std::move(body)](std::stop_token stop) {
          pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()); // the system's limit
          try {
              body(stop);
          } catch (const std::exception& e) {
              ReportUncaught(name, &e);
          } catch (...) {
              ReportUncaught(name, nullptr);
          }
          if (ProcessorSeconds() > kLongWork) ReturnFreedMemory();
      }) {}

void SetUncaughtReporter(UncaughtReporter reporter) { uncaughtReporter = reporter; }

void ReportUncaught(std::string_view where, const std::exception* exception) {
    if (const UncaughtReporter reporter = uncaughtReporter)
        reporter(where, exception);
    else
        std::fprintf(stderr, "%.*s: %s\n", static_cast<int>(where.size()), where.data(),
                     exception ? exception->what() : "unknown exception");
}

}
