/*
 * Runs a program on a background thread and signals its end through ended_, which the owner can
 * poll without blocking.
 */
#include "core/ExternalProcess.h"

#include "core/Log.h"
#include "core/platform/Process.h"

namespace mailer {

TExternalProc::TExternalProc(std::filesystem::path program, std::vector<std::string> arguments,
                             platform::PrivateFolder folder, std::filesystem::path file)
    : folder_(std::move(folder)),
      file_(std::move(file)),
      thread_("external", [this, program = std::move(program),
                           arguments = std::move(arguments)](std::stop_token stop) mutable {
          arguments.push_back(file_.string());
          // People leave editors open for days.
          const auto run =
              platform::RunProcess(program, arguments, {.limit = std::chrono::hours(24 * 365), .stop = stop});
          // A stop request comes from the owner and is not logged as an error.
          if (!run && !stop.stop_requested()) LogError("Records", program.string() + ": " + run.error().text);
          // Set after a failure too, or a caller waiting for HasEnded would never finish.
          ended_ = true;
      }) {}

}
