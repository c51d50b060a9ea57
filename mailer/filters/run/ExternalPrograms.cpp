#include "filters/run/ExternalPrograms.h"

#include <future>
#include <utility>

#include "core/Ascii.h"

namespace mailer::filters {

namespace {

bool IsQuote(char c) { return c == '"' || c == '\''; }

// Returns the position after the quoted text that opens at `at`. A doubled quote does not close it.
std::size_t SkipQuoted(std::string_view line, std::size_t at) {
    for (const char quote = line[at]; at < line.size() && line[at] == quote;)
        at = std::min(line.find(quote, at + 1), line.size() - 1) + 1;
    return at;
}

// Returns the position after the macro that begins at `at`: %NAME, %NAME="text" or %NAME(parameters).
std::size_t SkipMacro(std::string_view line, std::size_t at) {
    const std::size_t start = ++at;
    while (at < line.size() &&
           (IsAsciiLetter(line[at]) || (at > start && (IsDigit(line[at]) || line[at] == '_'))))
        ++at;
    if (at == start || at + 1 >= line.size()) return at;
    if (line[at] == '=' && IsQuote(line[at + 1])) return SkipQuoted(line, at + 1);
    if (line[at] != '(') return at;
    int open = 0;
    do {
        open += (line[at] == '(') - (line[at] == ')');
        at = IsQuote(line[at]) ? SkipQuoted(line, at) : at + 1;
    } while (open > 0 && at < line.size());
    return at;
}

}

std::vector<std::string> SplitCommandLine(std::string_view line) {
    std::vector<std::string> arguments;
    bool isInArgument = false;
    char quote = 0;
    for (std::size_t at = 0, next = 0; at < line.size(); at = next) {
        const char c = line[at];
        next = c == '%' ? SkipMacro(line, at) : at + 1;
        if (quote == 0 && IsSpace(c)) {
            isInArgument = false;
            continue;
        }
        if (!std::exchange(isInArgument, true)) arguments.emplace_back();
        if (quote == 0 ? IsQuote(c) : c == quote)
            quote = quote == 0 ? c : 0;
        else
            arguments.back() += line.substr(at, next - at);
    }
    return arguments;
}

std::string ExpandArgument(std::string_view argument, const std::string& messageFile,
                           const std::function<std::string(std::string_view)>& expand) {
    const bool isOption = argument.starts_with('-');
    std::string expanded;
    for (std::size_t at; (at = argument.find("%1")) != argument.npos; argument.remove_prefix(at + 2))
        expanded += expand(argument.substr(0, at)) + messageFile;
    expanded += expand(argument);
    std::erase(expanded, '\0');
    return expanded.starts_with('-') && !isOption ? " " + expanded : expanded;
}

void ExternalPrograms::Start(Command command, std::function<void(const Error&)> onError) {
    {
        const std::lock_guard lock(mutex_);
        waiting_.emplace_back(std::move(command), std::move(onError));
        if (running_ == kMaxInBackground) return;
        ++running_;
    }
    threads_.Start("rule program", [this](std::stop_token stop) { Serve(stop); });
}

void ExternalPrograms::Serve(std::stop_token stop) {
    // The program may be an editor or a viewer that stays open for days.
    constexpr std::chrono::days kNoLimit{365};
    std::unique_lock lock(mutex_);
    while (!waiting_.empty() && !stop.stop_requested()) {
        const auto [command, onError] = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        const auto run = platform::RunProcess(
            command.program, command.arguments,
            {.limit = kNoLimit, .stop = stop, .maxOutput = 0, .inputFile = command.inputFile});
        if (!run && !stop.stop_requested()) onError(run.error());
        lock.lock();
    }
    --running_;
}

Result<platform::ProcessResult> ExternalPrograms::Run(const Command& command, bool keepOutput,
                                                      std::stop_token stop,
                                                      const std::function<void()>& onLongWait) {
    const platform::ProcessOptions options{.limit = kMaxWait,
                                           .stop = stop,
                                           .maxOutput = keepOutput ? kMaxOutput : 0,
                                           .inputFile = command.inputFile};
    auto result = std::async(std::launch::async, [&] {
        return platform::RunProcess(command.program, command.arguments, options);
    });
    if (result.wait_for(kLongWait) == std::future_status::timeout) onLongWait();
    return result.get();
}

}
