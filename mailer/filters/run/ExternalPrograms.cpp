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

namespace {

// How a program treats its arguments.
enum class Arguments {
    Data,
    Interpreter, // The first that is not an option is a script. Options may be joined, as in "-ne".
    Script,      // The same, but options do not hold scripts.
    Starter,     // The first that is not an option is a program.
    Terminal,    // Everything after "-e" is a command line.
    Command,     // All of them are a command line.
};

Arguments ArgumentsOf(std::string_view word) {
    using enum Arguments;
    constexpr std::pair<std::string_view, Arguments> kPrograms[] = {
        {"sh", Interpreter},     {"ash", Interpreter},  {"bash", Interpreter},   {"csh", Interpreter},
        {"dash", Interpreter},   {"fish", Interpreter}, {"ksh", Interpreter},    {"tcsh", Interpreter},
        {"zsh", Interpreter},    {"perl", Interpreter}, {"python", Interpreter}, {"ruby", Interpreter},
        {"php", Interpreter},    {"node", Interpreter}, {"lua", Interpreter},    {"awk", Script},
        {"gawk", Script},        {"mawk", Script},      {"sed", Script},         {"env", Starter},
        {"nice", Starter},       {"ionice", Starter},   {"nohup", Starter},      {"setsid", Starter},
        {"timeout", Starter},    {"sudo", Starter},     {"doas", Starter},       {"konsole", Terminal},
        {"rxvt", Terminal},      {"urxvt", Terminal},   {"alacritty", Terminal}, {"terminator", Terminal},
        {"nodejs", Interpreter}, {"pkexec", Starter},   {"stdbuf", Starter},     {"systemd-run", Starter},
        {"ssh", Command},        {"rsh", Command},      {"mosh", Command},       {"tmux", Command},
        {"screen", Command},     {"parallel", Command}, {"watch", Command},      {"sqlite", Command}};
    std::string_view name = word.substr(word.rfind('/') + 1);
    if (name.find(' ') != name.npos) return Data;
    if (name.ends_with("term") || name.find("terminal") != name.npos) return Terminal;
    // "python3.11" is python.
    while (!name.empty() && (IsDigit(name.back()) || name.back() == '.')) name.remove_suffix(1);
    const auto* found = std::ranges::find(kPrograms, name, &std::pair<std::string_view, Arguments>::first);
    return found == std::end(kPrograms) ? Data : found->second;
}

// Returns whether a long option, which may be shortened, has a script as its value.
bool IsLongScriptOption(std::string_view option) {
    constexpr std::string_view kNames[] = {"--command", "--eval",       "--execute", "--exec",
                                           "--run",     "--expression", "--source",  "--print"};
    constexpr std::size_t kShortest = 4;
    return option.size() >= kShortest &&
           std::ranges::any_of(kNames, [&](std::string_view name) { return name.starts_with(option); });
}

// Returns whether the option's value is a script: "-c", "-e", the same after other letters, or a long form.
bool TakesScript(std::string_view option, bool isInterpreter) {
    if (option.starts_with("--")) return IsLongScriptOption(option);
    if (option == "-ex" || option == "-eval") return true;
    if (isInterpreter) return option.find_first_of("ceEpr") != option.npos;
    constexpr std::size_t kLongestJoined = 4; // "-name" is one option.
    return option.size() <= kLongestJoined && (option.ends_with('c') || option.ends_with('e'));
}

// Returns whether a script is a part of the option, as in "-cSCRIPT" or "--eval=SCRIPT".
bool HoldsScript(std::string_view option, bool isInterpreter) {
    if (option.starts_with("--")) return IsLongScriptOption(option.substr(0, option.find('=')));
    return isInterpreter || option.starts_with("-c") || option.starts_with("-e");
}

}

bool IsScript(const std::vector<std::string>& words, std::size_t index) {
    using enum Arguments;
    Arguments program = Data;
    bool isInTerminal = false, isNext = false, hadScript = false;
    // These options have a value that is not a script.
    const auto isValue = [&](std::size_t i) {
        return i > 0 && (words[i - 1] == "-o" || words[i - 1] == "-v");
    };
    const auto isVariable = [&](const std::string& word) {
        return program == Starter && word.find('=') < word.find('%');
    };
    for (std::size_t i = 0; i < index; ++i) {
        const std::string& word = words[i];
        if (word.starts_with('-')) {
            // "env -S" takes a command line apart.
            if (program == Starter && (word.find('S') != word.npos || word.starts_with("--sp"))) return true;
            const bool takesScript = TakesScript(word, program == Interpreter);
            if (takesScript && isInTerminal) return true;
            isNext |= takesScript;
            continue;
        }
        if (isValue(i) || isVariable(word) || (program == Starter && !word.empty() && IsDigit(word.front())))
            continue;
        const Arguments kind = ArgumentsOf(word);
        if (kind == Command) return true;
        isInTerminal |= kind == Terminal;
        // Whatever follows a script is data for it.
        hadScript |= isNext && (program == Interpreter || program == Script);
        program = hadScript ? Data : kind;
        isNext = program != Data && program != Terminal;
    }
    const std::string& word = words[index];
    if (word.starts_with('-')) return program == Starter || HoldsScript(word, program == Interpreter);
    return isNext && !isValue(index) && !isVariable(word);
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
