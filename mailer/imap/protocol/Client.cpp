#include "imap/protocol/Client.h"

#include <algorithm>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "imap/protocol/TextNames.h"
#include "net/Wait.h"
#include "net/auth/Sasl.h"

namespace mailer::imap {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kCommandSilence = 90s, kUploadSilence = 10min, kFarewellSilence = 10s;

// Changes the connection's limit of silence for one step.
class Silence {
public:
    Silence(net::Connection& connection, std::chrono::milliseconds limit)
        : connection_(connection), before_(connection.Silence()) {
        connection.SetSilence(limit);
    }
    Silence(const Silence&) = delete;
    ~Silence() { connection_.SetSilence(before_); }

private:
    net::Connection& connection_;
    const std::chrono::milliseconds before_;
};

net::ConnectionOptions WithTls(const Client::Options& options) {
    net::ConnectionOptions connection = options.connection;
    connection.tls = options.security == net::Security::Tls;
    return connection;
}

bool HasAnyOf(const Reply& reply, std::initializer_list<std::string_view> codes,
              std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(codes, [&](auto code) { return reply.HasCode(code); }) ||
           std::ranges::any_of(words,
                               [&](auto word) { return FindNoCase(reply.text, word) != std::string::npos; });
}

// RFC 5530 has codes for this, but several large servers only use words.
bool HasTemporaryReason(const Reply& reply) {
    return IsThrottled(reply) || HasAnyOf(reply, {"INUSE", "SERVERBUG", "UNAVAILABLE"}, {"temporar"});
}

// Servers also ask the user to try again with the right password.
bool IsLoginTemporarilyRefused(const Reply& reply) {
    const std::size_t tryAgain = FindNoCase(reply.text, "try again");
    return HasTemporaryReason(reply) ||
           (tryAgain != std::string::npos && FindNoCase(reply.text, "later", tryAgain) != std::string::npos);
}

}

bool IsThrottled(const Reply& reply) {
    return HasAnyOf(reply, {"LIMIT", "THROTTLED"}, {"throttled", "too many", "rate limit"});
}

bool IsTemporary(const Reply& reply) {
    return HasTemporaryReason(reply) || FindNoCase(reply.text, "try again") != std::string::npos;
}

Error Refusal(const Reply& reply) {
    const std::string text = TextOfBytes(reply.text);
    return {IsTemporary(reply) ? ErrorKind::Busy : ErrorKind::Refused,
            FormatText(Text::ServerReportsErrorTheResponse, text), text};
}

Status Accepted(const Result<Reply>& reply) {
    if (!reply) return reply.error();
    return reply->Ok() ? Status() : Refusal(*reply);
}

class Client::Carrier final : public net::SaslCarrier {
public:
    explicit Carrier(Client& client) : client_(client) {}

    Result<Reply> Exchange(std::string_view line, std::string_view logged) override {
        const std::string prefix = client_.tag_.empty() ? client_.NextTag() + " " : "";
        const Status written =
            client_.connection_.WriteLine(prefix + std::string(line), prefix + std::string(logged));
        if (!written) return client_.Break(written.error());
        const auto reply = client_.ReadReply(true);
        if (!reply) return reply.error();
        last = *reply;
        return Reply{last.name == "+" ? Outcome::Continue
                     : last.Ok()      ? Outcome::Yes
                                      : Outcome::No,
                     last.text};
    }

    imap::Reply last;

private:
    Client& client_;
};

Client::Client(Options options) : options_(std::move(options)), connection_(WithTls(options_)) {}

void Client::LogLine(LogLevel level, std::string text) const {
    if (options_.connection.events) options_.connection.events->LogLine(level, std::move(text));
}

std::string Client::Masked(std::string_view text) const {
    if (password_.empty()) return std::string(text);
    return ReplaceAll(connection_.MaskSecret(text), password_, net::ProtocolLog::kSecret);
}

Result<std::string_view> Client::Peek() {
    auto input = connection_.Peek();
    if (input && input->empty()) return net::ClosedError();
    return input;
}

void Client::OnLine(std::string_view line) {
    if (net::ProtocolLog* log = connection_.Log()) log->Server(Masked(line));
}

Error Client::Break(const Error& error) {
    if (failure_) return *failure_;
    failure_ = error;
    if (net::ProtocolLog* log = connection_.Log(); log && !isLoggingOut_)
        log->Client("!! " + Masked(error.text));
    return *failure_;
}

std::string Client::NextTag() { return tag_ = FormatPattern("%5.5d", {++lastTag_}); }

void Client::NoteCapabilities() {
    if (response_.name == "CAPABILITY") {
        capabilities_.clear();
        for (auto item = response_.GetItem(0); item; item = item.Next())
            capabilities_.emplace(item.GetText());
    } else if (response_.Ok() && response_.HasCode("CAPABILITY", 1)) {
        capabilities_ = {response_.code.begin() + 1, response_.code.end()};
    }
}

Status Client::ReadResponse(const Handler& handler, const SectionTarget& sections) {
    if (auto read = reader_.Read(response_, sections); !read) {
        Error error = read.error();
        // A single message can crash a server, or make its answer unreadable. That must not end the session
        // for good: after connecting again, the other messages can still be fetched.
        const bool hasCrashed = error.kind == ErrorKind::Closed && response_.tag.empty();
        hasHungUp_ = isFetching_ && (hasCrashed || error.kind == ErrorKind::Invalid);
        if (hasHungUp_) error.kind = ErrorKind::Closed;
        return Break(error);
    }
    if (!password_.empty() && response_.tag != "+") response_.text = Masked(response_.text);
    NoteCapabilities();
    if (response_.tag != "*") return {};
    hasHungUp_ = response_.name == "BYE" && !isLoggingOut_;
    if (hasHungUp_) return Break({ErrorKind::Closed, Refusal(response_).text});
    if (response_.name == "NO" || response_.name == "BAD" || response_.HasCode("ALERT"))
        LogLine(LogLevel::Warning, Refusal(response_).text);
    for (const Handler* each : {&options_.observer, &handler})
        if (*each)
            if (auto handled = (*each)(response_); !handled) return Break(handled.error());
    return {};
}

Result<Reply> Client::ReadReply(bool acceptsContinuation, const Handler& handler,
                                const SectionTarget& sections) {
    do {
        if (auto read = ReadResponse(handler, sections); !read) return read.error();
    } while (response_.tag == "*" || (response_.tag == "+" && !acceptsContinuation));
    if (response_.tag == "+") return Reply{"+", {}, response_.text};
    if (response_.tag != tag_)
        return Break({ErrorKind::Invalid, GetLng(NamedText::ImapUnreadable), "unexpected tag"});
    tag_.clear();
    return Reply(response_);
}

Status Client::SendLiteral(const TImapRfcCommand::Piece& piece) {
    constexpr std::uint64_t kBlock = 256 * 1024;
    for (std::uint64_t at = 0; at < piece.size; at += kBlock) {
        const auto bytes = piece.literal->ReadExactly(piece.offset + at, std::min(kBlock, piece.size - at));
        // Dropping the connection keeps the server from storing an incomplete message.
        if (!bytes) return Break(bytes.error());
        if (auto written = connection_.Write(*bytes); !written) return Break(written.error());
    }
    return {};
}

Result<Reply> Client::Execute(const TImapRfcCommand& command, const Handler& handler,
                              const SectionTarget& sections) {
    if (failure_) return *failure_;
    const std::string& start = command.Pieces().front().text;
    const Silence silence(
        connection_, std::max(connection_.Silence(), start.starts_with("APPEND") ? kUploadSilence : 0ms));
    const bool isSecret = start.starts_with("LOGIN"), waits = !Has("LITERAL+");
    std::string prefix = NextTag() + " ";
    for (const TImapRfcCommand::Piece& piece : command.Pieces()) {
        std::string line = prefix + piece.text;
        if (piece.literal) line += "{" + std::to_string(piece.size) + (waits ? "}" : "+}");
        const std::string hidden = prefix + (prefix.empty() ? "" : "LOGIN ") + "********";
        const Status written = connection_.WriteLine(line, isSecret ? hidden : line);
        Wipe(line);
        if (!written) return Break(written.error());
        prefix.clear();
        if (!piece.literal) break;
        if (waits)
            if (auto reply = ReadReply(true, handler); !reply || reply->name != "+") return reply;
        if (auto sent = SendLiteral(piece); !sent) return sent.error();
    }
    isFetching_ = start.starts_with("UID FETCH");
    auto reply = ReadReply(false, handler, sections);
    isFetching_ = false;
    return reply;
}

Status Client::AskCapabilities() {
    if (!capabilities_.empty()) return {};
    const auto reply = Execute(TImapRfcCommand("CAPABILITY"));
    return reply ? Status() : reply.error();
}

Status Client::Open() {
    const net::ConnectionOptions& target = options_.connection;
    LogLine(LogLevel::Information, FormatText(NamedText::LogImapConnecting, target.host, target.port));
    if (auto opened = connection_.Open(); !opened) return Break(opened.error());
    if (auto read = ReadResponse(); !read) return read;
    const Reply greeting = response_;
    isLoggedIn_ = greeting.name == "PREAUTH";
    if (response_.tag != "*" || (!greeting.Ok() && !isLoggedIn_))
        return Break({ErrorKind::Invalid, GetLng(NamedText::ImapUnreadable), greeting.text});

    if (options_.security == net::Security::StartTls) {
        // PREAUTH rules out STARTTLS, so accepting it would let an attacker keep the connection in the clear.
        const auto reply = isLoggedIn_ ? greeting : Execute(TImapRfcCommand("STARTTLS"));
        if (!reply) return reply.error();
        if (!reply->Ok())
            return Break(
                {ErrorKind::Invalid, FormatText(NamedText::ImapNoStartTls, TextOfBytes(reply->text))});
        capabilities_.clear();
        if (auto started = connection_.StartTls(); !started) return Break(started.error());
    }
    LogLine(LogLevel::Information, FormatText(NamedText::LogImapConnected, target.host));
    LogLine(LogLevel::Information, TextOfBytes(greeting.text));
    // A dead link must be noticed even if the account has no time-out.
    connection_.SetSilence(std::clamp(connection_.Silence(), kCommandSilence, kUploadSilence));
    return AskCapabilities();
}

Result<Reply> Client::SendLogin(const net::Login& login) {
    const auto refuse = [this](TextId reason) { return Break({ErrorKind::Invalid, GetLng(reason)}); };
    using Method = net::LoginMethod;
    const Method method = options_.method;
    if (method == Method::TokenCramMd5 || method == Method::Rpa || method == Method::MutualCramGost)
        return refuse(NamedText::ImapBadAuthMechanism);
    using net::FindMechanism, net::LoginProtocol;
    const net::LoginMechanism* mechanism =
        method == Method::Password ? nullptr : FindMechanism(LoginProtocol::Imap, method);
    const std::string name(mechanism ? mechanism->name : "LOGIN");
    LogLine(LogLevel::Information, FormatText(NamedText::LogImapAuthenticating, login.user, name));
    if (mechanism && !Has("AUTH=" + name)) return refuse(NamedText::ImapNoCompatibleAuth);
    if (!mechanism && Has("LOGINDISABLED")) {
        for (const std::string_view other : {"PLAIN", "LOGIN"})
            if (!mechanism && connection_.IsEncrypted() && Has("AUTH=" + std::string(other)))
                mechanism = FindMechanism(LoginProtocol::Imap, other);
        if (!mechanism) return refuse(NamedText::ImapLoginDisabled);
    }
    if (!mechanism) return Execute(TImapRfcCommand("LOGIN").String(login.user).String(login.password));

    Carrier carrier(*this);
    const auto exchange = mechanism->begin(login, options_.ntlmLevel);
    const auto reply = net::RunSasl("AUTHENTICATE " + std::string(mechanism->name), *exchange, carrier);
    if (!reply) return reply.error();
    return carrier.last;
}

Status Client::LogIn(const net::Login& login) {
    password_ = login.password;
    const auto reply = SendLogin(login);
    password_ = {};
    if (!reply) return reply.error();
    isPasswordWrong_ = reply->HasCode("AUTHENTICATIONFAILED") || reply->HasCode("EXPIRED");
    if (!reply->Ok() && !isPasswordWrong_ && IsLoginTemporarilyRefused(*reply)) return Break(Refusal(*reply));
    if (!reply->Ok()) return Error(ErrorKind::WrongKey, Refusal(*reply).text, TextOfBytes(reply->text));
    isLoggedIn_ = true;
    LogLine(LogLevel::Information, FormatText(NamedText::LogImapAuthenticated, TextOfBytes(reply->text)));
    // Servers announce most extensions only after the login.
    if (!reply->HasCode("CAPABILITY", 1)) capabilities_.clear();
    return AskCapabilities();
}

Result<bool> Client::BeginIdle() {
    if (failure_) return *failure_;
    if (auto written = connection_.WriteLine(NextTag() + " IDLE"); !written) return Break(written.error());
    const auto reply = ReadReply(true);
    if (!reply) return reply.error();
    if (reply->name != "+") capabilities_.erase("IDLE");
    return reply->name == "+";
}

Status Client::EndIdle() {
    if (failure_) return *failure_;
    if (tag_.empty()) return {};
    const Silence silence(connection_, kFarewellSilence);
    if (auto written = connection_.WriteLine("DONE"); !written) return Break(written.error());
    const auto reply = ReadReply(false);
    return reply ? Status() : reply.error();
}

Result<net::Connection::Waited> Client::WaitForNews(std::chrono::milliseconds limit) {
    if (failure_) return *failure_;
    const auto waited = connection_.WaitForInput(limit);
    if (!waited) return Break(waited.error());
    if (*waited != net::Connection::Waited::Input) return waited;
    if (auto read = ReadResponse(); !read) return read.error();
    if (response_.tag == tag_) tag_.clear(); // The server has ended IDLE itself.
    return waited;
}

void Client::LogOut() {
    isLoggingOut_ = true;
    const Silence silence(connection_, kFarewellSilence);
    if (Execute(TImapRfcCommand("LOGOUT"))) Break(net::ClosedError());
}

}
