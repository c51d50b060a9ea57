#include "app/startup/SingleInstance.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <fstream>
#include <thread>

#include "app/startup/TextNames.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Texts.h"
#include "core/startup/LocalSocket.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr char kTaken = '+', kReports = 'r'; // The second one announces the outcome.
constexpr char kDone = '.', kGivenUp = '-';  // Either side may give up.

// The total length, then each line with its own; nothing when they are too long.
std::string Pack(const std::vector<std::string>& lines) {
    std::string body;
    ByteWriter out(body);
    for (const std::string& line : lines) {
        out.U32(static_cast<std::uint32_t>(line.size()));
        out.Bytes(line);
    }
    if (body.size() > SingleInstance::kMaxLines) return {};
    std::string message;
    ByteWriter(message).U32(static_cast<std::uint32_t>(body.size()));
    return message + body;
}

bool ReceiveLines(int socket, std::vector<std::string>& lines) {
    std::string head, body;
    if (!ReceiveExactly(socket, head, 4)) return false;
    const std::uint32_t size = ByteReader(head).U32();
    if (size > SingleInstance::kMaxLines || !ReceiveExactly(socket, body, size)) return false;
    ByteReader in(body);
    while (in.Remaining() > 0) lines.emplace_back(in.Bytes(in.U32()));
    return in.Ok();
}

// Returns false if the other instance has closed its end. It does so if it gets no answer in time, as while
// the computer is overloaded, and then sends the same lines again.
bool IsWaiting(int socket) {
    char next;
    return ::recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && (errno == EAGAIN || errno == EWOULDBLOCK);
}

// Returns whether a script may change or delete files afterwards that these lines read or write.
bool UsesFiles(const std::vector<std::string>& lines) {
    constexpr std::string_view kSwitches[] = {"/MAIL", "/IMPORT", "/EXPORT",  "/LDIF",
                                              "/ADD",  "/BATCH",  "/CARDFILE"};
    return std::ranges::any_of(lines, [&](const std::string& line) {
        return std::ranges::any_of(kSwitches, [&](auto name) { return StartsWithNoCase(line, name); });
    });
}

// Returns whether the running program has carried out the lines. It may also fail, crash, or need too long.
bool WaitUntilDone(int socket) {
    std::string answer;
    // After an update, an earlier version may still be running. It reports nothing.
    if (!ReceiveExactly(socket, answer, 1)) return true;
    constexpr timeval kLimit{std::chrono::seconds(SingleInstance::kLongestWait).count(), 0};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &kLimit, sizeof kLimit);
    return ReceiveExactly(socket, answer, 1) && answer[0] == kDone;
}

// Many computers have the same name, such as "localhost", so a checksum of the machine's id follows.
std::string ThisComputer() {
    char name[HOST_NAME_MAX + 1] = {};
    ::gethostname(name, HOST_NAME_MAX);
    std::string id;
    std::getline(std::ifstream("/etc/machine-id"), id);
    return std::string(name) + " " + (id.empty() ? "" : std::to_string(BufCrc32(id)));
}

// A computer may be renamed, so its name counts only if it has no id.
bool IsSameComputer(std::string_view one, std::string_view other) {
    const std::string_view id = one.substr(one.rfind(' ') + 1);
    return one == other || (!id.empty() && id == other.substr(other.rfind(' ') + 1));
}

}

Caller::~Caller() {
    SendAll(socket_, {hasBegun_ && !hasFailed_ ? &kDone : &kGivenUp, 1});
    ::close(socket_);
}

bool Caller::Begin() {
    if (hasBegun_) return true;
    ::shutdown(socket_, SHUT_RD); // It can no longer take them back.
    char next;
    return hasBegun_ = ::recv(socket_, &next, 1, MSG_DONTWAIT | MSG_PEEK) != 1;
}

SingleInstance::SingleInstance(const fs::path& dataFolder)
    : lockFile_(dataFolder / "instance.lock"),
      socketFile_(SocketFileOf(dataFolder)),
      thisComputer_(ThisComputer()) {}

SingleInstance::~SingleInstance() {
    Close();
    if (!lock_ || computer_ != thisComputer_) return;
    computer_.clear();
    WriteLockFile();
}

Result<SingleInstance::Outcome> SingleInstance::Enter(const std::vector<std::string>& lines,
                                                      std::chrono::milliseconds patience) {
    if (auto made = platform::MakeFolders(lockFile_.parent_path()); !made) return made.error();
    const auto end = std::chrono::steady_clock::now() + patience;
    for (;;) {
        auto lock = platform::FileLock::Take(lockFile_);
        if (lock) {
            // An instance loses its lock if the disk is removed while it runs, but can still be reached.
            if (const auto handedOver = HandOver(lines, socketFile_.string())) return *handedOver;
            lock_.emplace(std::move(*lock));
            std::ifstream file(lockFile_);
            std::getline(file, computer_); // the socket
            computer_.clear();
            std::getline(file, computer_);
            if (OtherComputer().empty()) TakeOver();
            return Outcome::First;
        }
        if (lock.error().kind != ErrorKind::Busy) return lock.error();
        // Programs started by cron or su lack XDG_RUNTIME_DIR, so they would expect the socket elsewhere.
        std::string socketFile;
        std::getline(std::ifstream(lockFile_), socketFile);
        if (const auto handedOver = HandOver(lines, socketFile.empty() ? socketFile_.string() : socketFile))
            return *handedOver;
        if (std::chrono::steady_clock::now() >= end)
            return Error(ErrorKind::Busy,
                         FormatText(NamedText::InstanceDoesNotAnswer, lockFile_.parent_path().string()));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

std::string SingleInstance::OtherComputer() const {
    return IsSameComputer(computer_, thisComputer_) ? "" : computer_.substr(0, computer_.rfind(' '));
}

void SingleInstance::TakeOver() {
    computer_ = thisComputer_;
    WriteLockFile();
}

void SingleInstance::WriteLockFile() const {
    std::ofstream(lockFile_) << socketFile_.string() << '\n' << computer_ << '\n';
}

std::optional<SingleInstance::Outcome> SingleInstance::HandOver(const std::vector<std::string>& lines,
                                                                const std::string& socketFile) {
    sockaddr_un address;
    const std::string message = Pack(lines);
    if (message.empty() || !MakeAddress(socketFile, address)) return std::nullopt;
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return std::nullopt;
    LimitWaiting(socket);
    std::string answer;
    const bool taken = ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                       IsThisUser(socket) && SendAll(socket, message) && ReceiveExactly(socket, answer, 1) &&
                       answer[0] == kTaken;
    const bool isDone = !taken || !UsesFiles(lines) || WaitUntilDone(socket);
    if (!isDone) SendAll(socket, {&kGivenUp, 1});
    ::close(socket);
    if (!taken) return std::nullopt;
    return isDone ? Outcome::HandedOver : Outcome::Failed;
}

Status SingleInstance::Listen(Receiver receiver) {
    // Without XDG_RUNTIME_DIR, another user may have created the usual folder first. A later instance reads
    // the path from the lock file.
    if (socketFile_.empty()) {
        if (auto made = platform::PrivateFolder::Make("velora")) folder_.emplace(std::move(*made));
        if (folder_) socketFile_ = folder_->Path() / "socket";
    }
    sockaddr_un address;
    if (!MakeAddress(socketFile_, address))
        return Error("There is no private place for the socket of the command line");
    listener_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    ::unlink(socketFile_.c_str()); // left by a program that was killed; this one holds the lock
    if (listener_ < 0 ||
        ::bind(listener_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener_, 16) != 0 || ::pipe2(wake_, O_CLOEXEC) != 0) {
        const int reason = errno;
        Close();
        return platform::SystemError("Cannot listen on " + socketFile_.string(), reason);
    }
    // Otherwise later instances on the other computer would not reach the one that may be running there.
    if (OtherComputer().empty()) WriteLockFile();
    receiver_ = std::move(receiver);
    thread_ = platform::Thread("command line", [this](std::stop_token stop) { Serve(stop); });
    return {};
}

void SingleInstance::Serve(std::stop_token stop) {
    while (!stop.stop_requested()) {
        pollfd waiting[] = {{listener_, POLLIN, 0}, {wake_[0], POLLIN, 0}};
        if (::poll(waiting, 2, -1) < 0 && errno != EINTR) return;
        const int socket = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) continue;
        const auto caller = std::make_shared<Caller>(socket);
        LimitWaiting(socket);
        std::vector<std::string> lines;
        if (IsThisUser(socket) && ReceiveLines(socket, lines) && IsWaiting(socket)) {
            receiver_(std::move(lines), caller);
            constexpr char kAnswer[] = {kTaken, kReports};
            SendAll(socket, {kAnswer, sizeof kAnswer});
        }
    }
}

void SingleInstance::Close() {
    thread_.RequestStop();
    if (wake_[1] >= 0 && ::write(wake_[1], "", 1) < 0) return;
    thread_.Join();
    if (listener_ >= 0) ::unlink(socketFile_.c_str());
    for (int* handle : {&listener_, &wake_[0], &wake_[1]})
        if (*handle >= 0) ::close(std::exchange(*handle, -1));
}

}
