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
    Shown,       // All of them are shown or spoken, whatever the options before them.
    Interpreter, // The first that is not an option is a script. Options may be joined, as in "-ne".
    Script,      // The same, but options do not hold scripts.
    Starter,     // The first that is not an option is a program.
    Terminal,    // Everything after "-e" is a command line.
    Command,     // All of them are a command line.
};

struct Program {
    std::string_view name;
    Arguments arguments = Arguments::Data;
    std::string_view valueOptions = {}; // Letters of the options whose value is the next word, and no script.
};

const Program& FindProgram(std::string_view word) {
    using enum Arguments;
    constexpr std::string_view kShell = "oO";
    static constexpr Program kUnknown{}, kAnyTerminal{"", Terminal},
        kPrograms[] = {{"sh", Interpreter, kShell},
                       {"ash", Interpreter, kShell},
                       {"bash", Interpreter, kShell},
                       {"csh", Interpreter},
                       {"dash", Interpreter, kShell},
                       {"fish", Interpreter},
                       {"ksh", Interpreter, kShell},
                       {"tcsh", Interpreter},
                       {"zsh", Interpreter, kShell},
                       {"perl", Interpreter, "I"},
                       {"python", Interpreter, "WX"},
                       {"ruby", Interpreter, "CIr"},
                       {"php", Interpreter, "dz"},
                       {"node", Interpreter, "Cr"},
                       {"nodejs", Interpreter, "Cr"},
                       {"lua", Interpreter, "l"},
                       {"awk", Script, "Fv"},
                       {"gawk", Script, "Fv"},
                       {"mawk", Script, "Fv"},
                       {"sed", Script, "l"},
                       {"env", Starter, "Cu"},
                       {"nice", Starter, "n"},
                       {"ionice", Starter, "cn"},
                       {"nohup", Starter},
                       {"setsid", Starter},
                       {"timeout", Starter, "ks"},
                       {"sudo", Starter, "CDghpRrTtUu"},
                       {"doas", Starter, "Cu"},
                       {"pkexec", Starter},
                       {"stdbuf", Starter, "eio"},
                       {"systemd-run", Starter, "EHMpu"},
                       {"xargs", Starter, "adEILnPs"},
                       {"konsole", Terminal},
                       {"rxvt", Terminal},
                       {"urxvt", Terminal},
                       {"alacritty", Terminal},
                       {"terminator", Terminal},
                       {"ssh", Command},
                       {"rsh", Command},
                       {"plink", Command},
                       {"mosh", Command},
                       {"tmux", Command},
                       {"screen", Command},
                       {"parallel", Command},
                       {"watch", Command},
                       {"sqlite", Command},
                       {"notify-send", Shown},
                       {"dunstify", Shown},
                       {"zenity", Shown},
                       {"kdialog", Shown},
                       {"xmessage", Shown},
                       {"spd-say", Shown},
                       {"espeak", Shown},
                       {"espeak-ng", Shown},
                       {"logger", Shown}};
    std::string_view name = word.substr(word.rfind('/') + 1);
    if (name.find(' ') != name.npos) return kUnknown;
    if (name.ends_with("term") || name.find("terminal") != name.npos) return kAnyTerminal;
    // "python3.11" is python.
    while (!name.empty() && (IsDigit(name.back()) || name.back() == '.')) name.remove_suffix(1);
    const auto* found = std::ranges::find(kPrograms, name, &Program::name);
    return found == std::end(kPrograms) ? kUnknown : *found;
}

// Returns whether a long option, which may be shortened, has a script as its value.
bool IsLongScriptOption(std::string_view option) {
    constexpr std::string_view kNames[] = {"--command", "--eval",       "--execute", "--exec", "--run",
                                           "--rsh",     "--expression", "--source",  "--print"};
    constexpr std::size_t kShortest = 4;
    return option.size() >= kShortest &&
           (option.find("-command") != option.npos || option == "--checkpoint-action" ||
            std::ranges::any_of(kNames, [&](std::string_view name) { return name.starts_with(option); }));
}

// Returns whether the option's value is a script: "-c", "-e", the same after other letters, or a long form.
bool TakesScript(std::string_view option, bool isInterpreter) {
    constexpr std::string_view kWords[] = {"-ex", "-eval", "-exec", "-execdir", "-ok", "-okdir", "-command"};
    if (option.starts_with("--")) return IsLongScriptOption(option);
    if (std::ranges::any_of(kWords, [&](std::string_view word) { return EqualNoCase(word, option); }))
        return true;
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
    static constexpr Program kData{};
    const Program* program = &kData;
    // While `isCommand` is true, the next word that is neither an option nor its value is the program.
    bool isCommand = true, isInTerminal = false, isNext = false, hadScript = false;
    const auto is = [&](Arguments arguments) { return program->arguments == arguments; };
    const auto isValue = [&](std::size_t i) {
        const std::string_view option = i > 0 ? std::string_view(words[i - 1]) : "";
        return option.size() == 2 && option[0] == '-' &&
               program->valueOptions.find(option[1]) != std::string_view::npos;
    };
    const auto isVariable = [&](const std::string& word) {
        return is(Starter) && word.find('=') < word.find('%');
    };
    for (std::size_t i = 0; i < index; ++i) {
        const std::string& word = words[i];
        if (isValue(i)) continue;
        if (word.starts_with('-')) {
            // "env -S" takes a command line apart.
            if (program->name == "env" && (word.find('S') != word.npos || word.starts_with("--sp")))
                return true;
            const bool takesScript = TakesScript(word, is(Interpreter));
            if (takesScript && isInTerminal) return true;
            isNext |= takesScript;
            // Others may have the next word as their value.
            isCommand &= word.size() == 2;
            continue;
        }
        if (isVariable(word) || (is(Starter) && !word.empty() && IsDigit(word.front()))) continue;
        const Program& found = FindProgram(word);
        if (found.arguments == Command) return true;
        if (found.arguments == Shown && isCommand) return false;
        isCommand &= found.arguments == Starter;
        isInTerminal |= found.arguments == Terminal;
        // Whatever follows a script is data for it.
        hadScript |= isNext && (is(Interpreter) || is(Script));
        program = hadScript ? &kData : &found;
        isNext = !is(Data) && !is(Shown) && !is(Terminal);
    }
    const std::string& word = words[index];
    if (isValue(index)) return !is(Script);
    if (word.starts_with('-')) return is(Starter) || HoldsScript(word, is(Interpreter));
    return isNext && !isVariable(word);
}

namespace {

// Calls `onLongWait` on this thread if the work takes longer than kLongWait.
template <class Work>
auto WaitFor(Work work, const std::function<void()>& onLongWait) {
    auto result = std::async(std::launch::async, std::move(work));
    if (result.wait_for(ExternalPrograms::kLongWait) == std::future_status::timeout) onLongWait();
    return result.get();
}

// For a program that goes on after this one has ended, and may not have read its message yet. The file stays
// until the next start removes its folder.
void Leave(std::shared_ptr<const std::filesystem::path> messageFile) {
    static std::mutex mutex;
    static auto& left = *new std::vector<std::shared_ptr<const std::filesystem::path>>; // never destroyed
    const std::lock_guard lock(mutex);
    left.push_back(std::move(messageFile));
}

}

Result<std::shared_ptr<const std::filesystem::path>> ExternalPrograms::MakeMessageFile() {
    const std::lock_guard lock(mutex_);
    if (!copies_) {
        auto made = TemporaryCopies::Make();
        if (!made) return made.error();
        copies_ = std::move(*made);
    }
    struct OwnedFile {
        std::shared_ptr<TemporaryCopies> folder;
        std::filesystem::path path;
        ~OwnedFile() {
            std::error_code ignored;
            std::filesystem::remove(path, ignored);
        }
    };
    const auto file = std::make_shared<OwnedFile>();
    file->folder = copies_;
    file->path = copies_->Folder() / ("message" + std::to_string(++fileCount_) + ".eml");
    return std::shared_ptr<const std::filesystem::path>(file, &file->path);
}

Status ExternalPrograms::Start(Command command, std::function<void(const Error&)> onError,
                               const std::function<void()>& onLongWait) {
    const std::filesystem::path program = command.program;
    {
        const std::lock_guard lock(mutex_);
        Queue& queue = queues_[program];
        if (queue.running == kMaxInBackground) {
            queue.waiting.push_back({std::move(command), std::move(onError)});
            return {};
        }
        ++queue.running;
        lastStart_ = std::chrono::steady_clock::now();
    }
    const Result<int> process = WaitFor(
        [&] { return platform::StartDetached(program, command.arguments, command.inputFile); }, onLongWait);
    threads_.Start("rule program", [=, this, file = std::move(command.messageFile)](auto stop) mutable {
        if (process && !platform::WaitForProcess(*process, stop) && stop.stop_requested())
            Leave(std::move(file));
        file.reset(); // The program may have read it until now.
        Serve(program, stop);
    });
    return StatusOf(process);
}

void ExternalPrograms::Serve(const std::filesystem::path& program, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    Queue& queue = queues_[program];
    while (!queue.waiting.empty()) {
        const Call call = std::move(queue.waiting.front());
        queue.waiting.pop_front();
        lastStart_ = std::chrono::steady_clock::now();
        lock.unlock();
        const Status run =
            platform::RunDetached(program, call.command.arguments, call.command.inputFile, stop);
        if (!run) call.onError(run.error());
        if (stop.stop_requested()) Leave(call.command.messageFile);
        lock.lock();
    }
    if (--queue.running == 0) queues_.erase(program);
    ended_.notify_all();
}

void ExternalPrograms::Stop() {
    constexpr std::chrono::seconds kGrace{2}, kMaxDelay{4}; // The session may be ending.
    const auto latest = std::chrono::steady_clock::now() + kMaxDelay;
    {
        std::unique_lock lock(mutex_);
        const auto deadline = [&] { return std::min(lastStart_ + kGrace, latest); };
        while (!queues_.empty() && std::chrono::steady_clock::now() < deadline())
            ended_.wait_until(lock, deadline());
    }
    // The threads no longer wait for any program, so those that were to start later all start now. The rules
    // may have deleted their messages.
    threads_.Stop();
}

Result<platform::ProcessResult> ExternalPrograms::Run(const Command& command, bool keepOutput,
                                                      std::stop_token stop,
                                                      const std::function<void()>& onLongWait) {
    const platform::ProcessOptions options{.limit = kMaxWait,
                                           .stop = stop,
                                           .maxOutput = keepOutput ? kMaxOutput : 0,
                                           .inputFile = command.inputFile};
    return WaitFor([&] { return platform::RunProcess(command.program, command.arguments, options); },
                   onLongWait);
}

}
