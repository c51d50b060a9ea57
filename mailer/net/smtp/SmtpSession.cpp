#include "net/smtp/SmtpSession.h"

#include <algorithm>
#include <charconv>

#include "core/MailAddress.h"
#include "core/NameTable.h"
#include "core/Texts.h"
#include "net/TextNames.h"
#include "net/biometrics/BioLogin.h"
#include "net/smtp/SmtpText.h"
#include "net/smtp/TextNames.h"

namespace mailer::net {

namespace {

constexpr std::size_t kMaxReplyLines = 1000;
constexpr std::size_t kBlock = 64 * 1024;

enum class Extension { Size, Auth, Pipelining, Dsn, EightBitMime, Utf8 };
constexpr auto kExtensions = MakeNameTable<Extension>({
    {"SIZE", Extension::Size},
    {"AUTH", Extension::Auth},
    {"PIPELINING", Extension::Pipelining},
    {"DSN", Extension::Dsn},
    {"8BITMIME", Extension::EightBitMime},
    {"SMTPUTF8", Extension::Utf8},
});

ConnectionOptions WithTls(ConnectionOptions options, bool tls) {
    options.tls = tls;
    return options;
}

bool IsAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<signed char>(c) >= 0; });
}

// The error is of kind Busy if the server asks the client to try again later.
Error Refusal(int code, const std::string& reply, TextId sentence = Text::ServerReportsErrorTheResponse) {
    return {code >= 400 && code < 500 ? ErrorKind::Busy : ErrorKind::Refused, FormatText(sentence, reply)};
}

// A command's argument, and not the end of one.
bool IsEnvelopeAddress(std::string_view address) {
    return std::none_of(address.begin(), address.end(),
                        [](unsigned char c) { return c < ' ' || c == 0x7F || c == '<' || c == '>'; });
}

}

std::vector<std::string> SmtpReport::With(State state) const {
    std::vector<std::string> addresses;
    for (const Recipient& recipient : recipients)
        if (recipient.state == state) addresses.push_back(recipient.address);
    return addresses;
}

class TSmtpSession::Carrier final : public SaslCarrier {
public:
    explicit Carrier(TSmtpSession& session) : session_(session) {}
    Result<SaslCarrier::Reply> Exchange(std::string_view line, std::string_view logged) override {
        if (const Status sent = session_.Send(line, logged); !sent) return sent.error();
        const auto reply = session_.ReadReply();
        if (!reply) return reply.error();
        lastCode = reply->code;
        const Outcome outcome = reply->code == 334  ? Outcome::Continue
                                : reply->Positive() ? Outcome::Yes
                                                    : Outcome::No;
        return SaslCarrier::Reply{outcome, reply->text};
    }

    int lastCode = 0;

private:
    TSmtpSession& session_;
};

TSmtpSession::TSmtpSession(SmtpOptions options)
    : options_(std::move(options)),
      events_(options_.connection.events),
      connection_(WithTls(options_.connection, options_.security == Security::Tls)) {}

TSmtpSession::~TSmtpSession() = default;

void TSmtpSession::LogLine(LogLevel level, const std::string& text) {
    if (events_) events_->LogLine(level, text);
}

void TSmtpSession::ShowStatus(const std::string& text) {
    if (events_) events_->OnStatus(text);
}

Error TSmtpSession::Fail(Error error) {
    if (std::exchange(alive_, false) && error.kind != ErrorKind::Cancelled) {
        if (error.kind != ErrorKind::Refused && error.kind != ErrorKind::Busy)
            LogLine(LogLevel::Error,
                    FormatText(NamedText::LogConnectionBroken, previousCommand_, lastCommand_));
        LogLine(LogLevel::Error, error.text);
    }
    return error;
}

Status TSmtpSession::Send(std::string_view command, std::string_view logged) {
    previousCommand_ = std::exchange(lastCommand_, logged.starts_with("AUTH") ? "AUTH" : logged);
    return connection_.WriteLine(command, logged);
}

Result<TSmtpSession::Reply> TSmtpSession::ReadReply() {
    Reply reply;
    while (reply.lines.size() < kMaxReplyLines) {
        const auto line = connection_.ReadLine();
        if (!line) return line.error();
        int code = 0;
        const auto parsed =
            std::from_chars(line->data(), line->data() + std::min<std::size_t>(line->size(), 3), code);
        const bool valid = line->size() >= 3 && parsed.ptr == line->data() + 3 && code >= 200 && code < 600 &&
                           (line->size() == 3 || (*line)[3] == ' ' || (*line)[3] == '-');
        if (!valid)
            return Error(ErrorKind::Invalid,
                         FormatText(NamedText::NetUnexpectedReply, connection_.MaskSecret(*line)));
        reply.text = line->size() > 4 ? line->substr(4) : "";
        if (code >= 400) reply.text = connection_.MaskSecret(reply.text);
        reply.lines.push_back(reply.text);
        if (line->size() > 3 && (*line)[3] == '-') continue;
        reply.code = code;
        // The server goes away, whatever it was asked.
        if (code == 421)
            return Error(ErrorKind::Busy, FormatText(Text::ServerReportsErrorTheResponse, reply.text),
                         reply.text);
        return reply;
    }
    return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
}

Result<TSmtpSession::Reply> TSmtpSession::Command(std::string_view command) {
    if (const Status sent = Send(command); !sent) return sent.error();
    return ReadReply();
}

Status TSmtpSession::Open() {
    ShowStatus(GetLng(Text::ConnectingToHost));
    LogLine(LogLevel::Information,
            FormatText(NamedText::LogSmtpConnecting, options_.connection.host, options_.connection.port));
    if (const Status opened = connection_.Open(); !opened) {
        if (!connection_.WasReached() && opened.error().kind != ErrorKind::Cancelled)
            LogLine(LogLevel::Error, FormatText(NamedText::LogCouldNotConnect, opened.error().text));
        return opened;
    }
    alive_ = true;
    Status status = Greet();
    const bool usesReader = options_.biometrics && extensions_.biometrics;
    if (status && options_.biometrics && !usesReader) LogLine(LogLevel::Warning, BioNotOffered().text);
    if (status && (usesReader || options_.authenticate))
        status = usesReader                   ? LogInBiometric()
                 : options_.readTokenPassword ? LogInWithToken()
                                              : Authenticate();
    return status ? status : Fail(status.error());
}

Status TSmtpSession::Greet() {
    const auto greeting = ReadReply();
    const auto notReady = [](const std::string& reply) {
        return Error(ErrorKind::Refused, FormatText(NamedText::LogSmtpNotReady, reply));
    };
    if (!greeting) {
        const Error& error = greeting.error();
        if (error.kind == ErrorKind::Closed)
            return Error(ErrorKind::Refused, GetLng(NamedText::LogSmtpAborted));
        return error.kind == ErrorKind::Busy ? notReady(error.detail) : error;
    }
    if (!greeting->Positive()) return notReady(greeting->text);
    if (options_.security == Security::StartTls) {
        if (const Status hello = SayHello(); !hello) return hello;
        if (const Status secured = StartTls(); !secured) return secured;
    }
    LogLine(LogLevel::Information, GetLng(NamedText::LogSmtpConnected));
    if (events_) events_->OnGreeted();
    return SayHello();
}

Status TSmtpSession::StartTls() {
    ShowStatus("STARTTLS");
    const auto reply = Command("STARTTLS");
    if (!reply) return reply.error();
    if (!reply->Positive())
        return Error(ErrorKind::Refused, GetLng(NamedText::NetStartTlsRefused) + " " +
                                             FormatText(NamedText::LogSmtpNotReady, reply->text));
    const Status secured = connection_.StartTls();
    alive_ = bool(secured); // A failed handshake has logged its own reason.
    return secured;
}

Status TSmtpSession::SayHello() {
    extensions_ = {}; // nothing that was heard in the clear holds inside TLS
    ShowStatus(GetLng(Text::LoggingOnToServer));
    const std::string name = connection_.LocalName();
    auto reply = Command("EHLO " + name);
    if (!reply) return reply.error();
    if (reply->Positive()) {
        ReadExtensions(reply->lines);
        return {};
    }
    reply = Command("HELO " + name);
    if (!reply) return reply.error();
    if (reply->Positive()) return {};
    return Error(ErrorKind::Refused, FormatText(Text::ServerReportsErrorTheResponse, reply->text));
}

void TSmtpSession::ReadExtensions(const std::vector<std::string>& lines) {
    for (const std::string& line : lines) {
        std::string_view rest = Trim(line);
        const std::size_t end = rest.find_first_of(" \t=");
        const auto extension = kExtensions.Find(rest.substr(0, end));
        rest = end == rest.npos ? "" : rest.substr(end + 1);
        if (!extension) continue;
        switch (*extension) {
            case Extension::Size:
                extensions_.size = true;
                break;
            case Extension::Pipelining:
                extensions_.pipelining = true;
                break;
            case Extension::Dsn:
                extensions_.dsn = true;
                break;
            case Extension::EightBitMime:
                extensions_.eightBitMime = true;
                break;
            case Extension::Utf8:
                extensions_.utf8 = true;
                break;
            case Extension::Auth:
                extensions_.biometrics |=
                    std::ranges::count(Split(ToUpperAscii(rest), ' '), BioLogin::kMechanism) > 0;
                for (const std::string_view word : Split(rest, ' '))
                    if (const LoginMechanism* mechanism = FindMechanism(LoginProtocol::Smtp, word))
                        extensions_.mechanisms.push_back(mechanism);
                break;
        }
    }
}

Status TSmtpSession::LogInWithToken() {
    const LoginMechanism* mechanism = FindMechanism(LoginProtocol::Smtp, LoginMethod::CramMd5);
    if (!std::ranges::count(extensions_.mechanisms, mechanism))
        return Error(ErrorKind::Refused, GetLng(NamedText::LogSmtpNoMethod));
    LogLine(LogLevel::Information, GetLng(NamedText::LogSmtpAuthToken));
    Result<std::string> password = options_.readTokenPassword();
    if (!password) {
        LogLine(LogLevel::Error, password.error().text);
        return password.error();
    }
    const Login login{options_.login.user, *password};
    Wipe(*password);
    Carrier carrier(*this);
    const auto exchange = mechanism->begin(login, options_.ntlmLevel);
    const auto reply = RunSasl("AUTH " + std::string(mechanism->name), *exchange, carrier);
    if (!reply) return reply.error();
    if (reply->outcome == SaslCarrier::Outcome::Yes) return {};
    return Error(ErrorKind::WrongKey, GetLng(NamedText::NetLoginRefused) + " " +
                                          FormatText(Text::ServerReportsErrorTheResponse, reply->text));
}

Status TSmtpSession::LogInBiometric() {
    bool hasBegun = false;
    const Status done = options_.biometrics->LogIn(
        options_.login.user,
        {.isEncrypted = connection_.IsEncrypted(),
         .send = [&](std::string_view line,
                     std::string_view logged) { return hasBegun = true, Send(line, logged); },
         .readReply = [this]() -> Status {
             const auto reply = ReadReply();
             if (!reply) return reply.error();
             if (reply->Positive()) return {};
             return Error(ErrorKind::Refused, FormatText(Text::ServerReportsErrorTheResponse, reply->text));
         },
         .log = [this](const std::string& text) { LogLine(LogLevel::Information, text); }});
    // After a refusal, replies to the remaining lines may follow, so the session cannot go on.
    if (done || hasBegun || !options_.authenticate) return done;
    LogLine(LogLevel::Warning, done.error().text);
    return Authenticate();
}

Status TSmtpSession::Authenticate() {
    Login login = options_.login;
    for (bool refused = false;; refused = true) {
        if (refused || login.user.empty() || login.password.empty()) {
            if (refused) login.password.clear();
            const auto given =
                options_.prompt ? options_.prompt->AskLogin(login, loginProblem_) : std::nullopt;
            if (!given || given->password.empty()) {
                if (refused && !options_.prompt) return {}; // The server may still take the mail.
                return Error(ErrorKind::Cancelled,
                             refused ? loginProblem_ : GetLng(NamedText::NetNoPassword));
            }
            login = *given;
        }
        loginProblem_.clear();
        const auto again = TryMethods(login);
        if (!again) return again.error();
        if (!*again) return {};
    }
}

Result<bool> TSmtpSession::TryMethods(const Login& login) {
    Carrier carrier(*this);
    std::string refusal;
    std::optional<Error> busy;
    bool lacksConsent = false;
    for (const LoginMechanism& mechanism : LoginMechanisms()) {
        if (!std::ranges::count(extensions_.mechanisms, &mechanism)) continue;
        if (options_.onlySecureMethods && !mechanism.protectsPassword) continue;
        if (!options_.allowsPlainLogin && !connection_.IsEncrypted() && !mechanism.protectsPassword) {
            lacksConsent = true;
            continue;
        }
        if (mechanism.trying != TextId()) LogLine(LogLevel::Information, GetLng(mechanism.trying));
        const auto exchange = mechanism.begin(login, options_.ntlmLevel);
        const auto reply = RunSasl("AUTH " + std::string(mechanism.name), *exchange, carrier);
        if (!reply) return reply.error();
        if (reply->outcome == SaslCarrier::Outcome::Yes) {
            if (options_.prompt) options_.prompt->OnLoginAccepted(login);
            return false;
        }
        const Error answer = Refusal(carrier.lastCode, reply->text);
        LogLine(LogLevel::Warning, answer.text);
        refusal = GetLng(NamedText::NetLoginRefused) + " " + answer.text;
        busy = answer.kind == ErrorKind::Busy ? std::optional(answer) : std::nullopt;
    }
    // After too many logins, for example, another password would not help.
    if (busy) return *busy;
    const bool refused = !refusal.empty();
    const std::string line = GetLng(refused        ? NamedText::LogSmtpLoginFailed
                                    : lacksConsent ? NamedText::NetPlainLoginRefused
                                                   : NamedText::LogSmtpNoMethod);
    LogLine(LogLevel::Warning, line);
    loginProblem_ = refused ? refusal : line;
    return refused;
}

std::string TSmtpSession::MailCommand(const SmtpMessage& message, bool first) const {
    std::string command = "MAIL FROM:<" + WithAsciiDomain(message.sender) + ">";
    if (first && extensions_.size) command += " SIZE=" + std::to_string(message.size);
    if (message.eightBit && extensions_.eightBitMime) command += " BODY=8BITMIME";
    const auto needsUtf8 = [](const std::string& address) { return !IsAscii(WithAsciiDomain(address)); };
    if (extensions_.utf8 && (needsUtf8(message.sender) ||
                             std::any_of(message.recipients.begin(), message.recipients.end(), needsUtf8)))
        command += " SMTPUTF8";
    return command;
}

std::string TSmtpSession::RecipientCommand(const SmtpMessage& message, const std::string& address) const {
    const bool reports = message.deliveryStatus && extensions_.dsn;
    return "RCPT TO:<" + WithAsciiDomain(address) + ">" + (reports ? " NOTIFY=SUCCESS,FAILURE" : "");
}

SmtpReport TSmtpSession::Send(const SmtpMessage& message) {
    SmtpReport report;
    Group open;
    for (const std::string& address : message.recipients) report.recipients.push_back({address});
    for (SmtpReport::Recipient& recipient : report.recipients) open.push_back(&recipient);
    LogLine(LogLevel::Information, FormatText(NamedText::LogSmtpSending, Join(message.recipients, ", ")));

    const auto badAddress = [&](const std::string& address) {
        return !IsEnvelopeAddress(address) || (!extensions_.utf8 && !IsAscii(WithAsciiDomain(address)));
    };
    for (SmtpReport::Recipient& recipient : report.recipients)
        if (recipient.address.empty() || badAddress(recipient.address))
            report.problem =
                Error(ErrorKind::Invalid, FormatText(NamedText::NetBadAddress, recipient.address));
    if (badAddress(message.sender))
        report.problem = Error(ErrorKind::Invalid, FormatText(NamedText::NetBadAddress, message.sender));
    if (open.empty()) report.problem = Error(ErrorKind::Invalid, GetLng(NamedText::NetNoRecipient));

    for (bool first = true; !report.problem && !open.empty(); first = false) {
        const auto group = Address(message, open, first);
        Status sent = group ? Status() : Status(group.error());
        if (group && !group->empty()) sent = SendText(message, *group);
        if (!sent) report.problem = sent.error();
    }
    if (report.problem && alive_)
        LogLine(LogLevel::Error, report.problem->text); // Otherwise Fail has logged it.
    if (report.problem && report.problem->kind == ErrorKind::Refused && alive_ && !loginProblem_.empty()) {
        // The failed login is the real reason, and the other messages would be refused as well.
        alive_ = false;
        report.needsLogin = true;
        report.problem->text = loginProblem_;
        for (SmtpReport::Recipient& recipient : report.recipients)
            if (recipient.state == SmtpReport::State::Refused) recipient.state = SmtpReport::State::NotSent;
    }
    for (const SmtpReport::Recipient& recipient : report.recipients)
        if (!report.problem && recipient.state == SmtpReport::State::Refused)
            report.problem =
                Error(ErrorKind::Refused, FormatText(NamedText::LogSmtpNotSent, recipient.reply));
    return report;
}

Result<TSmtpSession::Group> TSmtpSession::Address(const SmtpMessage& message, Group& open, bool first) {
    if (std::exchange(transactionOpen_, false)) {
        ShowStatus("RSET");
        if (const auto reset = Command("RSET"); !reset) return Fail(reset.error());
    }
    ShowStatus(GetLng(Text::SendingMessageHeader));

    // Where the server allows it, sender and recipients go out together.
    const std::string mail = MailCommand(message, first);
    if (const Status sent = Send(mail); !sent) return Fail(sent.error());
    std::size_t asked = 0;
    const auto askNext = [&] { return Send(RecipientCommand(message, open[asked++]->address)); };
    while (extensions_.pipelining && asked < open.size())
        if (const Status sent = askNext(); !sent) return Fail(sent.error());

    auto sender = ReadReply();
    if (!sender) return Fail(sender.error());
    Group accepted, waiting;
    std::optional<Error> refusal;
    if (!sender->Positive()) refusal = Refusal(sender->code, sender->text);
    transactionOpen_ = true;
    for (std::size_t answered = 0; answered < open.size(); ++answered) {
        SmtpReport::Recipient& recipient = *open[answered];
        if (asked == answered) {
            if (refusal || !waiting.empty()) { // the server is asked about no further recipient
                waiting.push_back(&recipient);
                ++asked;
                continue;
            }
            if (const Status sent = askNext(); !sent) return Fail(sent.error());
        }
        const auto reply = ReadReply();
        if (!reply) return Fail(reply.error());
        if (reply->Positive()) {
            accepted.push_back(&recipient);
            continue;
        }
        if (refusal) continue;
        LogLine(LogLevel::Information, FormatText(NamedText::LogSmtpLastAddress, recipient.address));
        // 552 also means a full mailbox. The next transaction shows which one it was.
        const bool many = reply->code == 552 || ((reply->code == 451 || reply->code == 452) &&
                                                 FindNoCase(reply->text, "many") != std::string::npos);
        const bool nextGroup = many && !accepted.empty();
        if (nextGroup || reply->code == 552)
            LogLine(LogLevel::Warning, Refusal(reply->code, reply->text).text);
        if (nextGroup) {
            waiting.push_back(&recipient);
            continue;
        }
        recipient.reply = reply->text;
        if (reply->code >= 500) recipient.state = SmtpReport::State::Refused;
        if (reply->code != 552) refusal = Refusal(reply->code, reply->text, NamedText::LogSmtpNotSent);
    }
    if (!refusal) {
        open = std::move(waiting);
        return accepted;
    }
    if (sender->code == 503 && first) { // it believes that another message is still under way
        const auto reset = Command("RSET");
        if (!reset) return Fail(reset.error());
        transactionOpen_ = false;
        if (reset->Positive()) return Address(message, open, false);
    }
    return *refusal;
}

Status TSmtpSession::SendText(const SmtpMessage& message, const Group& group) {
    ShowStatus(GetLng(Text::SendingMessageText));
    const auto input = message.open();
    if (!input) return input.error(); // the server's transaction is reset with the next message
    const auto ready = Command("DATA");
    if (!ready) return Fail(ready.error());
    if (ready->code != 354) return Refusal(ready->code, ready->text);

    // From here on, only the whole text or the end of the connection gets us out.
    const auto giveUp = [&](Error error) {
        connection_.Abort();
        return Fail(std::move(error));
    };
    // A server that refuses the text before its end may hang up at once.
    const auto hungUp = [&](Error error) {
        const auto reply = ReadReply(); // does not wait, because the connection has failed
        if (reply && !reply->Positive())
            error = Refusal(reply->code, reply->text, NamedText::LogSmtpNotSent);
        else if (!reply && reply.error().kind == ErrorKind::Busy)
            error = reply.error();
        return Fail(std::move(error));
    };
    SmtpText text;
    std::string block(kBlock, '\0'), wire;
    for (;;) {
        const auto got = (*input)->Read(block.data(), block.size());
        if (!got) return giveUp(got.error());
        if (*got == 0) break;
        wire.clear();
        text.Feed(std::string_view(block).substr(0, *got), wire);
        if (connection_.Log()) connection_.Log()->Client(wire);
        if (const Status sent = connection_.Write(wire); !sent) return hungUp(sent.error());
        if (connection_.Log()) connection_.Log()->Client("{" + std::to_string(wire.size()) + " bytes sent}");
    }
    wire.clear();
    text.Finish(wire);
    wire += ".\r\n";
    Status sent = connection_.Write(wire);
    if (sent) sent = connection_.Flush();
    if (!sent) return hungUp(sent.error()); // without its end the server keeps nothing

    const auto silence = connection_.Silence();
    connection_.SetSilence(std::max(silence, options_.storing));
    auto taken = ReadReply();
    connection_.SetSilence(silence);
    if (taken && taken->code >= 300 && taken->code < 400) // no answer to the end of a text
        taken = Error(ErrorKind::Invalid, FormatText(NamedText::NetUnexpectedReply, taken->text));
    for (SmtpReport::Recipient* recipient : group) {
        if (taken && taken->Positive())
            recipient->state = SmtpReport::State::Delivered;
        else if (!taken && taken.error().kind != ErrorKind::Busy && // a clear no is no doubt
                 !(taken.error().kind == ErrorKind::Closed && connection_.HasUnsent()))
            recipient->state = SmtpReport::State::Unknown;
    }
    if (!taken) return Fail(taken.error());
    transactionOpen_ = false;
    return taken->Positive() ? Status()
                             : Status(Refusal(taken->code, taken->text, NamedText::LogSmtpNotSent));
}

Status TSmtpSession::Quit() {
    if (!alive_) return {};
    ShowStatus(GetLng(Text::LoggingOffFromServer));
    alive_ = false;
    const auto reply = Command("QUIT");
    return reply ? Status() : reply.error();
}

}
