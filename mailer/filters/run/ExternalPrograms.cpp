#include "filters/run/ExternalPrograms.h"

#include <algorithm>
#include <future>
#include <utility>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "filters/run/TextNames.h"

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

bool IsShellScript(const std::vector<std::string>& words, std::size_t index) {
    constexpr std::string_view kShells[] = {"sh", "ash", "bash", "csh", "dash", "fish", "ksh", "tcsh", "zsh"};
    bool isInShell = false, takesScript = false;
    for (std::size_t i = 0; i < index; ++i) {
        const std::string& word = words[i];
        if (!isInShell)
            isInShell = std::ranges::count(kShells, std::filesystem::path(word).filename().string()) > 0;
        else if (word.starts_with('-'))
            takesScript |= !word.starts_with("--") && word.find('c') != word.npos;
        else if (words[i - 1] != "-o")
            isInShell = takesScript = false;
    }
    return takesScript;
}

Result<std::shared_ptr<const std::filesystem::path>> ExternalPrograms::MakeMessageFile() {
    const std::lock_guard lock(mutex_);
    if (!copies_) {
        auto made = TemporaryCopies::Make();
        if (!made) return made.error();
        copies_ = std::move(*made);
    }
    struct OwnedFile {
        std::filesystem::path path;
        ~OwnedFile() {
            std::error_code ignored;
            std::filesystem::remove(path, ignored);
        }
    };
    const auto file = std::make_shared<OwnedFile>();
    file->path = copies_->Folder() / ("message" + std::to_string(++fileCount_) + ".eml");
    return std::shared_ptr<const std::filesystem::path>(file, &file->path);
}

void ExternalPrograms::Start(Command command, std::function<void(const Error&)> onError) {
    const std::filesystem::path program = command.program;
    {
        const std::lock_guard lock(mutex_);
        Queue& queue = queues_[program];
        queue.waiting.push_back({std::move(command), std::move(onError)});
        if (queue.running == kMaxInBackground) return;
        ++queue.running;
        lastStart_ = std::chrono::steady_clock::now();
    }
    threads_.Start("rule program", [this, program](std::stop_token stop) { Serve(program, stop); });
}

void ExternalPrograms::Serve(const std::filesystem::path& program, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    Queue& queue = queues_[program];
    while (!queue.waiting.empty()) {
        const Call call = std::move(queue.waiting.front());
        queue.waiting.pop_front();
        if (!stop.stop_requested()) lastStart_ = std::chrono::steady_clock::now();
        lock.unlock();
        const Status run =
            stop.stop_requested()
                ? Error(ErrorKind::Cancelled, GetLng(NamedText::RuleProgramTooLate))
                : platform::RunDetached(program, call.command.arguments, call.command.inputFile, stop);
        if (!run) call.onError(run.error());
        lock.lock();
    }
    if (--queue.running == 0) queues_.erase(program);
    ended_.notify_all();
}

void ExternalPrograms::Stop() {
    constexpr std::chrono::seconds kGrace{2}, kMaxDelay{10};
    const auto latest = std::chrono::steady_clock::now() + kMaxDelay;
    {
        std::unique_lock lock(mutex_);
        const auto deadline = [&] { return std::min(lastStart_ + kGrace, latest); };
        while (!queues_.empty() && std::chrono::steady_clock::now() < deadline())
            ended_.wait_until(lock, deadline());
    }
    threads_.Stop();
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
