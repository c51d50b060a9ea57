#include "net/Connection.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "net/Channel.h"
#include "net/Connect.h"
#include "net/ConnectionRate.h"
#include "net/Resolver.h"
#include "net/Socks.h"
#include "net/TextNames.h"
#include "net/TlsChannel.h"

namespace mailer::net {

using std::chrono::milliseconds;

namespace {

// What has arrived and not been taken: one block of memory that grows only for long lines.
class InputBuffer {
public:
    std::string_view Bytes() const { return {data_.data() + begin_, end_ - begin_}; }
    void Take(std::size_t count) {
        begin_ += std::min(count, end_ - begin_);
        if (begin_ == end_) begin_ = end_ = 0;
    }
    // Space for at least one block after the bytes.
    std::pair<char*, std::size_t> Room() {
        if (data_.size() - end_ < kBlock / 2 && begin_ > 0) {
            std::memmove(data_.data(), data_.data() + begin_, end_ - begin_);
            end_ -= begin_;
            begin_ = 0;
        }
        if (data_.size() - end_ < kBlock / 2) data_.resize(std::max(kBlock, data_.size() * 2));
        return {data_.data() + end_, data_.size() - end_};
    }
    void Added(std::size_t count) { end_ += count; }
    void Clear() { begin_ = end_ = 0; }

private:
    static constexpr std::size_t kBlock = 64 * 1024;
    std::vector<char> data_;
    std::size_t begin_ = 0, end_ = 0;
};

bool IsHostName(std::string_view name) {
    return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) {
        return IsAsciiLetter(c) || IsDigit(c) || c == '-' || c == '.';
    });
}

}

class Connection::Impl final : public ConnectWatcher {
public:
    // What is written beyond this goes out at once.
    static constexpr std::size_t kMaxWaiting = 64 * 1024;
    // While this much has arrived unread, no more is taken in: the server has to wait.
    static constexpr std::size_t kMaxUnread = 1024 * 1024;

    explicit Impl(ConnectionOptions given)
        : options(std::move(given)), stopped_(options.stop, [this] { waiter.Abort(); }) {}

    Status Open();
    Status StartTls(const std::string& host);
    Status Fail(Error error) {
        if (!failure) return failure;
        failure = std::move(error);
        return failure;
    }

    Status Fail(const Channel::Outcome& outcome) {
        if (options.log && outcome.systemError != 0) options.log->SocketError(outcome.systemError);
        return Fail(*outcome.error);
    }

    // Until more has arrived; false when the server has properly ended the connection.
    Result<bool> Fill();
    Status Flush();
    Result<Waited> WaitForInput(milliseconds limit);

    void LogLine(LogLevel level, std::string text) {
        if (options.events) options.events->LogLine(level, std::move(text));
    }
    void OnConnecting(const Address& address, std::size_t index) override {
        if (index > 0 && !waiter.Aborted())
            LogLine(LogLevel::Information, FormatText(NamedText::LogConnectingTo, address.ToText()));
    }
    void OnConnectFailed(const Address& address, std::size_t index, bool more) override {
        if (index == 0 && more && !waiter.Aborted())
            LogLine(LogLevel::Warning, FormatText(NamedText::LogTryingNextAddress, address.ToText()));
    }

    std::string MakeLocalName();

    ConnectionOptions options;
    Waiter waiter;
    platform::FileDescriptor socket;
    std::unique_ptr<Channel> channel;
    bool encrypted = false;
    bool ended = false; // the server has said its last word
    Status failure;
    InputBuffer input;
    std::string output;
    std::size_t outputSent = 0;
    std::uint64_t bytesRead = 0, bytesWritten = 0;
    std::string localName;
    std::string secret; // of the last command

private:
    Status Connect();
    // Takes in what is there without waiting.
    Channel::Outcome Receive();

    std::stop_callback<std::function<void()>> stopped_; // goes first, so that it finds the waiter alive
};

Status Connection::Impl::Open() {
    Status status = Connect();
    if (status && options.tls) status = StartTls(options.host);
    return status ? status : Fail(status.error());
}

Status Connection::Impl::Connect() {
    if (const Status slot = WaitForConnectionSlot(options.maxPerSecond, waiter); !slot) return slot;
    const bool proxied = options.proxy && !options.proxy->host.empty() && !IsLocalHost(options.host);
    const std::string& host = proxied ? options.proxy->host : options.host;
    const std::uint16_t port = proxied ? options.proxy->port : options.port;
    const auto addresses = Resolve(host, port, waiter, options.silence);
    if (!addresses) return addresses.error();
    auto connected = ConnectToAny(*addresses, {options.silence}, waiter, *this);
    if (!connected) return connected.error();
    socket = std::move(*connected);
    if (proxied) {
        auto bound =
            AskSocksProxy(socket.Get(), *options.proxy, options.host, options.port, waiter, options.silence);
        if (!bound) return bound.error();
        localName = std::move(*bound);
    }
    channel = std::make_unique<PlainChannel>(socket.Get());
    if (options.log)
        options.log->Client("Connected to " + options.host + ", port " + std::to_string(options.port));
    return {};
}

Status Connection::Impl::StartTls(const std::string& host) {
    if (!failure) return failure;
    if (const Status sent = Flush(); !sent) return sent;
    input.Clear();
    auto opened =
        TlsChannel::Open(socket.Get(),
                         {host, options.authorityFile, options.oldTlsVersions, options.trust,
                          [this](LogLevel level, std::string text) { LogLine(level, std::move(text)); }},
                         waiter, options.silence);
    if (!opened) return Fail(opened.error());
    channel = std::move(*opened);
    encrypted = true;
    return {};
}

Channel::Outcome Connection::Impl::Receive() {
    const auto [room, size] = input.Room();
    Channel::Outcome outcome = channel->TryRead(room, size);
    if (outcome.kind == Channel::Outcome::Moved) {
        input.Added(outcome.count);
        bytesRead += outcome.count;
    } else if (outcome.kind == Channel::Outcome::Closed) {
        ended = true;
        if (encrypted) LogLine(LogLevel::Information, GetLng(NamedText::LogTlsEnded));
    }
    return outcome;
}

Result<bool> Connection::Impl::Fill() {
    if (const Status sent = Flush(); !sent) return sent.error();
    while (!ended) {
        if (waiter.Aborted()) return Fail(AbortError()).error();
        const Channel::Outcome outcome = Receive();
        if (outcome.kind == Channel::Outcome::Moved) return true;
        if (outcome.kind == Channel::Outcome::Failed) return Fail(outcome).error();
        if (outcome.kind == Channel::Outcome::Closed) break;
        const short events = outcome.kind == Channel::Outcome::WantsInput ? POLLIN : POLLOUT;
        if (const Status waited = waiter.WaitFor(socket.Get(), events, options.silence); !waited)
            return Fail(waited.error()).error();
    }
    return false;
}

// If the server stops reading, its own output is read meanwhile, because it may be waiting for that.
Status Connection::Impl::Flush() {
    if (!failure) return failure;
    while (outputSent < output.size()) {
        if (waiter.Aborted()) return Fail(AbortError());
        const Channel::Outcome outcome =
            channel->TryWrite(output.data() + outputSent, output.size() - outputSent);
        if (outcome.kind == Channel::Outcome::Moved) {
            outputSent += outcome.count;
            bytesWritten += outcome.count;
            continue;
        }
        if (outcome.kind == Channel::Outcome::Failed) {
            if (!ended) Receive(); // The server's last words may explain why it has hung up.
            return Fail(outcome);
        }
        if (outcome.kind == Channel::Outcome::Closed) return Fail(ClosedError());
        short events = outcome.kind == Channel::Outcome::WantsInput ? POLLIN : POLLOUT;
        const bool listens = !ended && input.Bytes().size() < kMaxUnread;
        if (listens) events |= POLLIN;
        if (const Status waited = waiter.WaitFor(socket.Get(), events, options.silence); !waited)
            return Fail(waited.error());
        if (listens) Receive(); // an error comes up again at the next try
    }
    output.clear();
    outputSent = 0;
    return {};
}

Result<Connection::Waited> Connection::Impl::WaitForInput(milliseconds limit) {
    if (const Status sent = Flush(); !sent) return sent.error();
    const auto end = std::chrono::steady_clock::now() + limit;
    while (input.Bytes().empty() && !ended) {
        // First a try: TLS may hold bytes that the system has handed over already.
        const Channel::Outcome outcome = Receive();
        if (outcome.kind == Channel::Outcome::Failed) return Fail(outcome).error();
        if (outcome.kind == Channel::Outcome::Moved || outcome.kind == Channel::Outcome::Closed) break;
        pollfd one{socket.Get(), POLLIN, 0};
        const auto left = std::chrono::ceil<milliseconds>(end - std::chrono::steady_clock::now());
        switch (waiter.Wait({&one, 1}, std::max(left, milliseconds(0)), true)) {
            case Waiter::End::Ready:
                break;
            case Waiter::End::Silence:
                return Waited::Silence;
            case Waiter::End::Woken:
                return Waited::Woken;
            case Waiter::End::Aborted:
                return Fail(AbortError()).error();
        }
    }
    return Waited::Input;
}

std::string Connection::Impl::MakeLocalName() {
    Address address;
    address.length = sizeof address.bytes;
    if (::getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&address.bytes), &address.length) != 0)
        return "localhost";
    // A name server that does not answer must not delay the mail.
    const std::string name = NameOfAddress(address, waiter, std::min(options.silence, milliseconds(2000)));
    if (IsHostName(name)) return name;
    std::string text = address.ToText();
    text.erase(std::min(text.find('%'), text.size())); // the interface of a link-local address
    return (address.Family() == AF_INET6 ? "[IPv6:" : "[") + text + "]";
}

void ConnectionEvents::LogLine(LogLevel level, std::string text) {
    std::replace_if(text.begin(), text.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    OnLogLine(level, text);
}

Connection::Connection(ConnectionOptions options) : impl_(std::make_unique<Impl>(std::move(options))) {}

Connection::~Connection() {
    Wipe(impl_->secret);
    if (impl_->failure && impl_->channel) impl_->channel->Close();
}

Status Connection::Open() { return impl_->Open(); }

Status Connection::StartTls(const std::string& host) { return impl_->StartTls(host.empty() ? Host() : host); }
bool Connection::IsEncrypted() const { return impl_->encrypted; }
bool Connection::WasReached() const { return impl_->channel != nullptr; }
void Connection::Abort() { impl_->waiter.Abort(); }
void Connection::Wake() { impl_->waiter.Wake(); }

Result<std::string_view> Connection::ReadLine(std::size_t limit) {
    for (std::size_t searched = 0;;) {
        const std::string_view bytes = impl_->input.Bytes();
        const std::size_t end = bytes.find("\r\n", searched);
        if (end < limit) {
            const std::string_view line = bytes.substr(0, end);
            if (impl_->options.log) impl_->options.log->Server(MaskSecret(line));
            impl_->input.Take(end + 2); // the bytes stay until something new arrives
            return line;
        }
        if (bytes.size() > limit)
            return impl_->Fail({ErrorKind::Invalid, GetLng(NamedText::NetLineTooLong)}).error();
        searched = bytes.empty() ? 0 : bytes.size() - 1;
        const auto filled = impl_->Fill();
        if (!filled) return filled.error();
        if (!*filled) return impl_->Fail(ClosedError()).error();
    }
}

Result<std::string_view> Connection::Peek() {
    if (impl_->input.Bytes().empty())
        if (const auto filled = impl_->Fill(); !filled) return filled.error();
    return impl_->input.Bytes();
}

void Connection::Take(std::size_t count) { impl_->input.Take(count); }

Status Connection::ReadTo(OutputStream& target, std::uint64_t size) {
    while (size > 0) {
        const auto bytes = Peek();
        if (!bytes) return bytes.error();
        if (bytes->empty()) return impl_->Fail(ClosedError());
        const std::string_view piece = bytes->substr(0, std::min<std::uint64_t>(size, bytes->size()));
        if (const Status written = target.Write(piece); !written) return impl_->Fail(written.error());
        size -= piece.size();
        Take(piece.size());
    }
    return {};
}

Status Connection::WriteLine(std::string_view line, std::string_view logged) {
    if (line.find_first_of(std::string_view("\r\n\0", 3)) != line.npos)
        return Error(ErrorKind::Invalid, GetLng(NamedText::NetLineBreakInCommand));
    if (impl_->options.log) impl_->options.log->Client(logged);
    const auto secret = std::mismatch(line.begin(), line.end(), logged.begin(), logged.end()).first;
    Wipe(impl_->secret);
    impl_->secret.assign(secret, line.end());
    impl_->output += line;
    return Write("\r\n");
}

std::string Connection::MaskSecret(std::string_view reply) const {
    if (impl_->secret.empty()) return std::string(reply);
    return ReplaceAll(std::string(reply), impl_->secret, ProtocolLog::kSecret);
}

Status Connection::Write(std::string_view bytes) {
    if (!impl_->failure) return impl_->failure;
    impl_->output += bytes;
    return impl_->output.size() > Impl::kMaxWaiting ? Flush() : Status();
}

Status Connection::Flush() { return impl_->Flush(); }

Result<Connection::Waited> Connection::WaitForInput(milliseconds limit) { return impl_->WaitForInput(limit); }

bool Connection::HasUnsent() const {
    int bytes = 0;
    return ::ioctl(impl_->socket.Get(), SIOCOUTQNSD, &bytes) == 0 && bytes > 0;
}
void Connection::SetSilence(milliseconds silence) { impl_->options.silence = silence; }
milliseconds Connection::Silence() const { return impl_->options.silence; }

std::string Connection::LocalName() {
    if (impl_->localName.empty()) impl_->localName = impl_->MakeLocalName();
    return impl_->localName;
}
const std::string& Connection::Host() const { return impl_->options.host; }
std::uint64_t Connection::BytesRead() const { return impl_->bytesRead; }
std::uint64_t Connection::BytesWritten() const { return impl_->bytesWritten; }
ProtocolLog* Connection::Log() const { return impl_->options.log.get(); }

}
