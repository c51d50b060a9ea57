/*
 * Runs gpg as a child process and talks to it over six socket pairs. `GpgRunner::Run` finds the
 * program, joins the call's stop token and the runner's abort in one stop source, and hands over
 * to a `Conversation`, which must `Start` before it can `Finish`. `Finish` polls on the calling
 * thread: it feeds the inputs, passes output to the caller's stream, gathers status lines and log
 * in the report, and answers gpg's questions as they arrive. The state of a run lives in its
 * `Conversation`; runs of one runner share the abort signal and the prompts, and the chosen
 * program is process-wide.
 */
#include "pgp/GpgRunner.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <span>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/ProgramEnvironment.h"
#include "message/maker/MessageMaker.h"
#include "pgp/TextNames.h"

namespace mailer::pgp {

namespace {

using namespace std::chrono_literals;
using platform::FileDescriptor;
using Clock = std::chrono::steady_clock;

// The descriptors as gpg sees them.
enum Channel { Input, Output, Log, Statuses, Commands, SecondInput, kChannels };

// The log is cut at kMaxLog bytes without an error, whereas more than kMaxStatusBytes (16 MiB) of
// status lines end the run.
constexpr std::size_t kBlock = 65536, kMaxLog = 4096, kMaxStatusBytes = 16 << 20;
constexpr std::chrono::milliseconds kLongestRun = 15min, kShowWaitingAfter = 2000ms;

// These override the user's gpg.conf wherever it could reach the network or redirect the output.
constexpr const char* kFixedArguments[] = {"--batch",
                                           "--no-tty",
                                           "--status-fd=3",
                                           "--command-fd=4",
                                           "--logger-fd=2",
                                           "--pinentry-mode=loopback",
                                           "--exit-on-status-write-error",
                                           "--enable-special-filenames",
                                           "--disable-dirmngr",
                                           "--no-auto-key-locate",
                                           "--no-auto-key-retrieve",
                                           "--no-auto-key-import",
                                           "--no-symkey-cache",
                                           "--no-use-embedded-filename",
                                           "--no-verbose",
                                           "--display-charset=utf-8",
                                           "--utf8-strings",
                                           "--verify-options=no-show-photos",
                                           "--list-options=no-show-photos"};

// `number` is an errno value. It is a parameter because posix_spawn returns its error instead of
// setting errno.
Error CannotStart(int number) {
    return {ErrorKind::Other, GetLng(NamedText::PgpCannotStart), std::strerror(number)};
}

// One run. Destroying it kills a gpg that is still running.
class Conversation {
public:
    // `call` and `output` are kept as references, so both must outlive the conversation. The
    // copied stop source shares its state with the caller's.
    Conversation(const GpgCall& call, OutputStream& output, std::stop_source stop,
                 secure::SecurePrompts& prompts)
        : call_(call), output_(output), stop_(std::move(stop)), prompts_(prompts) {}
    ~Conversation() {
        // Zero means that gpg was never started or has been reaped. Otherwise the negative number
        // signals the whole process group, so processes that gpg started within it end too.
        if (child_ == 0) return;
        ::kill(-child_, SIGKILL);
        Reap();
    }

    Status Start(const std::filesystem::path& program) {
        // A body that is not given becomes an empty stream, so gpg meets the end of that input at
        // once. Opening both before the spawn means that a failure here leaves no child behind.
        for (const auto& [channel, body] : {std::pair(Input, call_.input), {SecondInput, call_.second}}) {
            Result<std::unique_ptr<InputStream>> stream = (body ? body : BodyOfBytes({}))->Open();
            if (!stream) return stream.error();
            sources_[channel] = std::move(*stream);
        }
        // Socket pairs stand in for pipes, because writing to them need not raise SIGPIPE.
        std::array<FileDescriptor, kChannels> theirs;
        for (int channel = 0; channel < kChannels; ++channel) {
            int pair[2];
            if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0) return CannotStart(errno);
            ends_[channel].Reset(pair[0]);
            // A low number could be overwritten before it is duplicated.
            theirs[channel].Reset(::fcntl(FileDescriptor(pair[1]).Get(), F_DUPFD_CLOEXEC, int{kChannels}));
            if (!theirs[channel]) return CannotStart(errno);
        }

        // gpg wants its options before the command, so the call's own arguments, which hold the
        // command, come last.
        std::vector<std::string> words{program.string(), "--max-output=" + std::to_string(call_.maxOutput)};
        words.insert(words.end(), std::begin(kFixedArguments), std::end(kFixedArguments));
        words.insert(words.end(), call_.arguments.begin(), call_.arguments.end());
        // These pointers lead into `words`, which must not change until the spawn is done.
        std::vector<char*> argv;
        for (std::string& word : words) argv.push_back(word.data());
        argv.push_back(nullptr);

        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        // The copy made by dup2 loses the close-on-exec flag, so gpg inherits just the numbers 0
        // to 5 from these pairs, while the originals close when it starts.
        for (int channel = 0; channel < kChannels; ++channel)
            posix_spawn_file_actions_adddup2(&actions, theirs[channel].Get(), channel);
        posix_spawnattr_t attributes;
        posix_spawnattr_init(&attributes);
        // With the default group of 0, the child leads a new group whose number is its own pid;
        // the destructor relies on this.
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
        pid_t child = 0;
        const int failure = ::posix_spawn(&child, program.c_str(), &actions, &attributes, argv.data(),
                                          platform::EnvironmentOfPrograms().data());
        posix_spawnattr_destroy(&attributes);
        posix_spawn_file_actions_destroy(&actions);
        if (failure != 0) return CannotStart(failure);
        child_ = child;
        life_.Reset(static_cast<int>(::syscall(SYS_pidfd_open, child, 0)));
        // Returning closes our copies of gpg's ends. If they stayed open, `Receive` would never
        // see the end of the output or of the status lines.
        return {};
    }

    // Ends when output and status lines are closed and gpg has ended. All three are awaited
    // because data may still lie in the sockets after gpg's exit. Each early return leaves the
    // child to the destructor.
    Result<GpgReport> Finish() {
        // A stop may be requested on another thread while poll sleeps; the write wakes it. `wake`
        // is declared before the callback so that it is closed only after the callback is gone.
        const FileDescriptor wake(::eventfd(0, EFD_CLOEXEC));
        const std::stop_callback onStop(stop_.get_token(), [&] { ::eventfd_write(wake.Get(), 1); });
        RestartClocks();
        while (ends_[Output] || ends_[Statuses] || life_) {
            const Clock::time_point now = Clock::now();
            // The earlier limit wins. With a patience of 30 s and a last sign of life at 14:50
            // min, the run ends at 15:00, not at 15:20.
            const Clock::time_point limit = std::min(lastSign_ + call_.patience, started_ + kLongestRun);
            if (stop_.stop_requested()) return Error(ErrorKind::Cancelled, {});
            if (now >= limit) return Error(ErrorKind::TimedOut, GetLng(NamedText::PgpTimedOut));
            if (!isWaitingShown_ && now >= started_ + kShowWaitingAfter) {
                waiting_ = prompts_.ShowWaiting(GetLng(NamedText::PgpWaiting), stop_);
                isWaitingShown_ = true;
            }
            // Until the notice is shown, poll must also wake for it: at the start it sleeps 2 s at
            // most, later up to the limit.
            const Clock::time_point next =
                isWaitingShown_ ? limit : std::min(limit, started_ + kShowWaitingAfter);
            if (Status status = Exchange(wake.Get(), next - now); !status) return status.error();
        }
        // The loop above does not wait for the log, so its rest is fetched here. `Receive` does
        // not block, so this ends even if another process still holds the other end.
        while (ends_[Log] && Receive(Log).size() > 0) {
        }
        report_.exitCode = Reap();
        return std::move(report_);
    }

private:
    // The time that the user takes to answer does not count.
    void RestartClocks() {
        started_ = lastSign_ = Clock::now();
        // The notice may then appear again, 2 s after the answer.
        isWaitingShown_ = false;
    }

    // Returns -1 if gpg was ended by a signal or could not be waited for. Clearing `child_` keeps
    // the destructor from signalling a pid that the system may have given to another process.
    int Reap() {
        int status = 0;
        pid_t ended;
        while ((ended = ::waitpid(child_, &status, 0)) < 0 && errno == EINTR) {
        }
        child_ = 0;
        return ended > 0 && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    // Does one round of poll and serves what is ready. A timeout or an interrupted poll is no
    // error, as `Finish` checks the clocks and the stop request before each round; that is also
    // why `wake` is not handled here.
    Status Exchange(int wake, Clock::duration limit) {
        pollfd events[kChannels + 2] = {};
        // poll ignores negative descriptors, which leaves out Commands: it is only written to, in
        // `Answer`. The channels with a source wait for room to write, the others for data.
        for (int channel = 0; channel < kChannels; ++channel)
            events[channel] = {channel == Commands ? -1 : ends_[channel].Get(),
                               static_cast<short>(sources_[channel] ? POLLOUT : POLLIN), 0};
        events[kChannels] = {life_.Get(), POLLIN, 0};
        events[kChannels + 1] = {wake, POLLIN, 0};
        // Rounding up avoids a busy loop: 0.4 ms left would otherwise become a wait of 0 ms,
        // repeated until the limit.
        const auto wait = std::chrono::ceil<std::chrono::milliseconds>(limit);
        if (::poll(events, std::size(events), static_cast<int>(wait.count())) <= 0) return {};
        // Crafted data can make gpg complain without end.
        if (std::ranges::any_of(events,
                                [&](const pollfd& each) { return each.revents && &each != &events[Log]; }))
            lastSign_ = Clock::now();
        if (events[kChannels].revents) life_.Reset();
        // The log comes before the status lines, so that the report handed to `askPassphrase`
        // already has it.
        if (events[Log].revents) Receive(Log);

        Status status;
        for (const Channel channel : {Input, SecondInput})
            if (status && events[channel].revents) status = Feed(channel);
        if (status && events[Output].revents) status = TakeOutput(Receive(Output));
        if (status && events[Statuses].revents) status = TakeStatus(Receive(Statuses));
        return status;
    }

    // Reads the next block only when the last is fully sent. If the socket takes 40000 of 65536
    // bytes, the other 25536 wait in `unsent_` for the next round. An empty read closes our end,
    // which tells gpg that the data is over. If gpg has stopped reading, feeding ends without an
    // error, since gpg may still finish properly.
    Status Feed(Channel channel) {
        std::string& waiting = unsent_[channel];
        if (waiting.empty()) {
            const Result<std::size_t> read = sources_[channel]->Read(block_.data(), block_.size());
            if (!read) return read.error();
            waiting.assign(block_.data(), *read);
        }
        const ssize_t sent = waiting.empty() ? 0 : Send(channel, waiting);
        if (sent > 0)
            waiting.erase(0, static_cast<std::size_t>(sent));
        else if (sent == 0 || (errno != EAGAIN && errno != EINTR))
            ends_[channel].Reset();
        return {};
    }

    ssize_t Send(Channel channel, std::string_view bytes) const {
        return ::send(ends_[channel].Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    }

    // The result points into `block_`, which `Feed` and the next `Receive` overwrite, so use it up
    // first. It is empty both at the end, when the channel is closed, and when nothing is there
    // yet.
    std::string_view Receive(Channel channel) {
        const ssize_t count = ::recv(ends_[channel].Get(), block_.data(), block_.size(), MSG_DONTWAIT);
        if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) ends_[channel].Reset();
        const std::string_view bytes(block_.data(), static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        // With 4000 bytes kept and 300 received, 96 are added. Later bytes are still read and
        // dropped, as gpg would block on a full socket.
        if (channel == Log) report_.log += bytes.substr(0, kMaxLog - report_.log.size());
        return bytes;
    }

    static Error TooMuch() { return {ErrorKind::Invalid, GetLng(NamedText::PgpTooLarge)}; }

    // Exactly `maxOutput` bytes are allowed. The block that passes the limit is not written, but
    // earlier ones have already reached the stream.
    Status TakeOutput(std::string_view bytes) {
        outputSize_ += bytes.size();
        return outputSize_ > call_.maxOutput ? TooMuch() : output_.Write(bytes);
    }

    // A block may end in the middle of a line, so `line_` carries the beginning over to the next
    // call. Lines without the prefix are dropped.
    Status TakeStatus(std::string_view bytes) {
        constexpr std::string_view kPrefix = "[GNUPG:] ";
        if ((statusSize_ += bytes.size()) > kMaxStatusBytes) return TooMuch();
        for (const char c : bytes) {
            if (c != '\n') {
                line_ += c;
                continue;
            }
            const std::string line = std::exchange(line_, {});
            if (!line.starts_with(kPrefix)) continue;
            const std::vector<std::string_view> words =
                Split(std::string_view(line).substr(kPrefix.size()), ' ');
            // The question is stored before it is answered, so `askPassphrase` finds it as the
            // last line of the report. `added` refers into the vector, which must not grow
            // meanwhile.
            const StatusLine& added = report_.lines.emplace_back(StatusLine{{words.begin(), words.end()}});
            if (added[0].starts_with("GET_"))
                if (Status answered = Answer(added); !answered) return answered;
        }
        return {};
    }

    // Any question but that for a passphrase gets gpg's own default answer.
    Status Answer(const StatusLine& question) {
        // The waiting notice is released before the user is asked. Without `askPassphrase`, or
        // without an answer, the run is cancelled.
        if (question.Is("GET_HIDDEN")) {
            waiting_ = nullptr;
            std::optional<std::string> passphrase =
                call_.askPassphrase ? call_.askPassphrase(report_, stop_.get_token()) : std::nullopt;
            if (!passphrase) return Error(ErrorKind::Cancelled, {});
            // Only the part before a line break is sent, because gpg would take the rest as the
            // answer to its next question. The "\n" below completes the passphrase; for other
            // questions it is the whole answer.
            Send(Commands, std::string_view(*passphrase).substr(0, passphrase->find('\n')));
            Wipe(*passphrase);
            PassphraseWatch::Notify();
            RestartClocks();
        }
        Send(Commands, "\n");
        return {};
    }

    const GpgCall& call_;
    OutputStream& output_;
    const std::stop_source stop_;
    secure::SecurePrompts& prompts_;

    pid_t child_ = 0;
    FileDescriptor life_; // readable when gpg has ended
    std::array<FileDescriptor, kChannels> ends_;
    // Set for the two inputs only; `Exchange` tells the direction of a channel by it.
    std::array<std::unique_ptr<InputStream>, kChannels> sources_;
    std::array<std::string, kChannels> unsent_;
    std::vector<char> block_ = std::vector<char>(kBlock);

    GpgReport report_;
    std::string line_;
    std::uint64_t outputSize_ = 0, statusSize_ = 0;
    Clock::time_point started_, lastSign_;
    bool isWaitingShown_ = false;
    std::shared_ptr<void> waiting_;
};

}

// Turns "a%20b" into "a b" for the prefix "%". Decoded bytes are not scanned again, so "%2541"
// gives "%41". Where no byte can be decoded, the character is kept as it stands.
std::string Unescape(std::string_view text, std::string_view prefix) {
    std::string plain;
    while (!text.empty()) {
        const std::string byte = text.starts_with(prefix) ? BytesOfHex(text.substr(prefix.size(), 2)) : "";
        plain += byte.empty() ? text[0] : byte[0];
        text.remove_prefix(byte.empty() ? 1 : prefix.size() + 2);
    }
    return plain;
}

// The index is clamped, because a subspan that starts past the end is undefined; a missing word
// thus gives an empty text.
std::string StatusLine::TextFrom(std::size_t index) const {
    return Unescape(Join(std::span(words).subspan(std::min(index, words.size())), " "), "%");
}

// Returns the first match in the order of arrival, or null. The pointer leads into `lines` and is
// valid only as long as they are unchanged.
const StatusLine* GpgReport::Find(std::string_view keyword) const {
    const auto found = std::ranges::find_if(lines, [&](const StatusLine& line) { return line.Is(keyword); });
    return found == lines.end() ? nullptr : &*found;
}

std::size_t GpgReport::Count(std::string_view keyword) const {
    return std::ranges::count_if(lines, [&](const StatusLine& line) { return line.Is(keyword); });
}

namespace {

struct {
    std::mutex mutex; // guards path
    std::filesystem::path path;
} chosenProgram;

}

// The path is not checked here but at each `FindProgram`, so a bad choice shows up at the next
// run.
void GpgRunner::ChooseProgram(std::filesystem::path program) {
    const std::lock_guard lock(chosenProgram.mutex);
    chosenProgram.path = std::move(program);
}

// A chosen program that cannot be executed is an error, with no fallback to the PATH, so that no
// other gpg runs unnoticed. The path is copied into the result while the lock is held.
Result<std::filesystem::path> GpgRunner::FindProgram() {
    {
        const std::lock_guard lock(chosenProgram.mutex);
        const std::filesystem::path& chosen = chosenProgram.path;
        if (!chosen.empty() && ::access(chosen.c_str(), X_OK) == 0) return chosen;
        if (!chosen.empty()) return Error(FormatText(NamedText::PgpProgramGone, chosen.string()));
    }
    const char* folders = std::getenv("PATH");
    // Relative folders are skipped, since they would depend on the current folder: ".:/usr/bin"
    // yields only "/usr/bin/gpg".
    for (const std::string_view folder : Split(folders ? folders : "/usr/bin", ':'))
        if (const auto file = std::filesystem::path(folder) / "gpg";
            file.is_absolute() && ::access(file.c_str(), X_OK) == 0)
            return file;
    return Error(GetLng(NamedText::PgpMissing));
}

Result<GpgReport> GpgRunner::Run(const GpgCall& call, OutputStream& output) const {
    const Result<std::filesystem::path> program = FindProgram();
    if (!program) return program.error();
    // A source for each run lets `call.stop` end this run alone, while `abort_` reaches all of
    // them. If either was requested before, its callback fires at once and `Finish` returns
    // Cancelled in its first round.
    std::stop_source stop;
    const auto forward = [&] { stop.request_stop(); };
    const std::stop_callback onStop(call.stop, forward), onAbort(abort_.get_token(), forward);
    Conversation conversation(call, output, stop, prompts_);
    if (Status started = conversation.Start(*program); !started) return started.error();
    return conversation.Finish();
}

}
