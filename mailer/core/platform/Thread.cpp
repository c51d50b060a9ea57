#include "core/platform/Thread.h"

#include <pthread.h>

#include <atomic>
#include <cstdio>

namespace mailer::platform {

namespace {

std::atomic<UncaughtReporter> uncaughtReporter{nullptr};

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
