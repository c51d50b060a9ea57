/*
 * Runs one POP3 session, from connecting and logging in through listing, fetching and deleting to
 * logging off. Open has to succeed first; ReadList then fills the list that the header and id
 * steps complete, and Retrieve carries out both header and message requests through a receiver.
 * Replies come back in the order of the commands, so a reply has to be read in full before the
 * next one, or the session is given up. Fail and FailLocally share `failed_`, so that Fail does
 * not log the same breakdown again.
 */
#include "net/pop3/Pop3Session.h"

#include <algorithm>
#include <charconv>

#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/TextNames.h"
#include "net/biometrics/BioLogin.h"
#include "net/pop3/DotText.h"
#include "net/pop3/TextNames.h"

namespace mailer::net {

namespace {

// What may be on its way while a message arrives. It bounds what has to be thrown away when a check is
// stopped.
constexpr std::size_t kMaxAhead = 50;
// Header requests carry a size of 0, so for them the count alone sets the limit.
constexpr std::uint64_t kMaxBytesAhead = 512 * 1024;

constexpr int kMaxEmptyLines = 100; // before a reply

// Limits for replies that are held in memory.
constexpr std::size_t kMaxCapabilities = 64 * 1024;            // CAPA and AUTH
// For the highest number of messages, 1,000,000, this leaves about 67 bytes a line.
constexpr std::size_t kMaxListing = std::size_t{64} << 20;     // LIST and UIDL
constexpr std::size_t kMaxHeader = 256 * 1024;                 // The rest of a longer header is dropped.
constexpr std::size_t kMaxAllHeaders = std::size_t{256} << 20; // For one list.

// Collects the first `kept` bytes of a reply, and fails if the reply is longer than `limit`.
class LimitedOutput final : public OutputStream {
public:
    LimitedOutput(std::size_t kept, std::size_t limit) : kept_(kept), limit_(limit) {}
    Status Write(std::string_view bytes) override {
        // The full length is counted, not just the part that is kept. With the limits for headers,
        // one of 300 KiB is cut to 256 KiB without an error, while one beyond 64 MiB fails.
        received_ += bytes.size();
        if (received_ > limit_) return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
        text_ += bytes.substr(0, kept_ - text_.size());
        return {};
    }
    std::string Take() {
        // The count starts anew, so the same object can take the next reply.
        received_ = 0;
        return std::exchange(text_, {});
    }

private:
    const std::size_t kept_, limit_;
    std::size_t received_ = 0;
    std::string text_;
};

// Adds records for the lines of a listing that have arrived, never for the mere count that the server claims.
void AddRecords(TPopMsgList& list, std::size_t count, std::size_t lines) {
    // Grows the list but does not shrink it. If STAT claims 5 messages and 3 lines have arrived,
    // there are 3 records, and a sixth line adds none beyond the 5.
    list.records.resize(std::max(list.records.size(), std::min({count, lines, TPopMsgList::kMaxMessages})));
}

std::size_t CountLines(std::string_view text) {
    return static_cast<std::size_t>(std::ranges::count(text, '\n'));
}

// Parses the reply to UIDL while the server is still producing it.
class IdListing final : public OutputStream {
public:
    // `count` is the number of records to add, at most.
    IdListing(TPopMsgList& list, std::size_t count) : list_(list), count_(count) {
        // No line backs the server's claim yet, so it may reserve memory for 100,000 records at
        // most.
        constexpr std::size_t kMaxReserved = 100'000;
        list.records.reserve(std::min(count, kMaxReserved));
    }
    Status Write(std::string_view bytes) override {
        if (text_.size() + bytes.size() > kMaxListing)
            return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
        text_ += bytes;
        const std::size_t last = bytes.rfind('\n');
        if (last == bytes.npos) return {};
        // The index in `text_` just behind the last complete line; the rest waits for the next
        // block. With "1 ab" held and "c\r\n2 d" arriving, it is 10 - 6 + 2 + 1 = 7, and "1 abc"
        // is parsed.
        const std::size_t end = text_.size() - bytes.size() + last + 1;
        lines_ += CountLines(bytes);
        AddRecords(list_, count_, lines_);
        list_.ParseUidl(std::string_view(text_).substr(parsed_, end - parsed_));
        parsed_ = end;
        return {};
    }
    // Lines that were out of order may have arrived before their records existed.
    void ParseSkippedLines() {
        // If "2 b" comes in a block before "1 a", there is one record and number 2 is out of
        // range. Parsing the whole text again at the end fills such gaps.
        if (std::ranges::any_of(list_.records, &std::string::empty, &TPopMsgRecord::uidl))
            list_.ParseUidl(text_);
    }

private:
    TPopMsgList& list_;
    const std::size_t count_;
    std::string text_;
    std::size_t parsed_ = 0, lines_ = 0;
};

// These response codes mean that the login failed for a reason other than the password.
bool IsTemporaryRefusal(std::string_view reply) {
    return reply.starts_with("-ERR [IN-USE") || reply.starts_with("-ERR [LOGIN-DELAY") ||
           reply.starts_with("-ERR [SYS/");
}

// Returns the first number in a reply, or 0 if there is none.
std::size_t FirstNumber(std::string_view text) {
    // For "+OK 12 3400" the result is 12. Without a digit the range is empty, and too large a
    // number fails to convert; both leave 0.
    const auto digit = std::find_if(text.begin(), text.end(), IsDigit);
    std::size_t number = 0;
    std::from_chars(text.data() + (digit - text.begin()), text.data() + text.size(), number);
    return number;
}

// Security::StartTls gives false here, so that connection opens unencrypted until Greet secures
// it.
ConnectionOptions WithTls(ConnectionOptions options, bool tls) {
    options.tls = tls;
    return options;
}

// The kind Refused says that the server did answer, which is why Fail then leaves out its line
// about a broken connection.
Error ServerError(const std::string& reply) {
    return {ErrorKind::Refused, FormatText(Text::ServerReportsErrorTheResponse, reply)};
}

}

// Lets a SASL mechanism talk over the session, one line and one answer at a time. LogInSasl reads
// `commands` and `cancelled` afterwards to tell why a login failed.
class TPopSession::Carrier final : public SaslCarrier {
public:
    explicit Carrier(TPopSession& session) : session_(session) {}
    Result<SaslCarrier::Reply> Exchange(std::string_view line, std::string_view logged) override {
        session_.ShowStatus(GetLng(Text::LoggingOnToServer) + " (#" + std::to_string(++commands) + ")");
        cancelled = line == "*";
        if (const Status sent = session_.Send(line, logged); !sent) return sent.error();
        const auto answer = session_.connection_.ReadLine();
        if (!answer) return answer.error();
        // This test has to precede the one for a bare "+", which "+OK" would pass as well and so
        // be taken for a challenge.
        if (answer->starts_with("+OK")) return SaslCarrier::Reply{Outcome::Yes, std::string(*answer)};
        if (answer->starts_with("+"))
            return SaslCarrier::Reply{Outcome::Continue, std::string(answer->substr(1))};
        return SaslCarrier::Reply{Outcome::No, session_.connection_.MaskSecret(*answer)};
    }

    int commands = 0;
    bool cancelled = false; // The client gave up, so the refusal is not the server's text.

private:
    TPopSession& session_;
};

// Members are initialised in the order of their declaration, so `options_` must be declared before
// `events_` and `connection_`, which read it and not the moved-from parameter.
TPopSession::TPopSession(Pop3Options options)
    : options_(std::move(options)),
      events_(options_.connection.events),
      connection_(WithTls(options_.connection, options_.security == Security::Tls)) {}

TPopSession::~TPopSession() = default;

void TPopSession::LogLine(LogLevel level, const std::string& text) {
    if (events_) events_->LogLine(level, text);
}

void TPopSession::ShowStatus(const std::string& text) {
    if (events_) events_->OnStatus(text);
}

// Returns the error unchanged, so callers can return the result directly. `failed_` is set even
// for a cancelled check, and once it is set nothing more is logged here. An error other than a
// refusal is preceded by a line that names the last two commands.
Error TPopSession::Fail(Error error) {
    if (std::exchange(failed_, true) || error.kind == ErrorKind::Cancelled) return error;
    if (error.kind != ErrorKind::Refused)
        LogLine(LogLevel::Error, FormatText(NamedText::LogConnectionBroken, previousCommand_, lastCommand_));
    LogLine(LogLevel::Error, error.text);
    return error;
}

// For errors on this side, such as a receiver that cannot take a message. They say nothing about
// the connection, so no broken connection is logged; setting `failed_` keeps Fail silent later.
Error TPopSession::FailLocally(Error error) {
    failed_ = true;
    LogLine(LogLevel::Error, error.text);
    return error;
}

Status TPopSession::Send(std::string_view command, std::string_view logged) {
    // Remembers the form meant for the log and not the command itself, because Fail writes it into
    // its message. A PASS command is cut down to the bare word.
    previousCommand_ = std::exchange(lastCommand_, logged.starts_with("PASS") ? "PASS" : logged);
    return connection_.WriteLine(command, logged);
}

Result<TPopSession::Reply> TPopSession::ReadReply() {
    // Empty lines before the reply are skipped, up to the limit. Any other line that does not
    // start with "+OK" counts as negative, even "+ " with a challenge, so a caller that expects
    // one must look at the text.
    for (int empty = 0; empty < kMaxEmptyLines; ++empty) {
        const auto line = connection_.ReadLine();
        if (!line) return line.error();
        if (line->starts_with("+OK")) return Reply{true, std::string(*line)};
        if (!line->empty()) return Reply{false, connection_.MaskSecret(*line)};
    }
    return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
}

// Turns a refusal into an error of kind Refused. Where a refusal has a meaning of its own, as in
// ReadCapabilities, Send and ReadReply are used separately.
Result<TPopSession::Reply> TPopSession::Command(std::string_view command) {
    if (const Status sent = Send(command); !sent) return sent.error();
    auto reply = ReadReply();
    if (reply && !reply->positive) return ServerError(reply->text);
    return reply;
}

Result<std::string> TPopSession::ReadText(std::size_t limit) {
    LimitedOutput target(limit, limit);
    if (const Status read = ReadDotText(connection_, &target); !read) return read.error();
    return target.Take();
}

Status TPopSession::Open() {
    ShowStatus(GetLng(Text::ConnectingToHost));
    LogLine(LogLevel::Information,
            FormatText(NamedText::LogPop3Connecting, options_.connection.host, options_.connection.port));
    if (const Status opened = connection_.Open(); !opened) {
        failed_ = true; // A failed handshake has logged its own reason.
        if (!connection_.WasReached() && opened.error().kind != ErrorKind::Cancelled)
            LogLine(LogLevel::Error, FormatText(NamedText::LogCouldNotConnect, opened.error().text));
        return opened;
    }
    // Each step runs if the one before succeeded, and Fail logs the errors of all three in one
    // place. Capabilities are asked for after Greet, because a server may offer others once TLS is
    // in use.
    Status status = Greet();
    if (status) status = ReadCapabilities();
    if (status) status = LogIn();
    return status ? status : Fail(status.error());
}

Status TPopSession::Greet() {
    // A server that hangs up without a greeting counts as refusing, so Fail does not report a
    // broken connection when no command has been sent yet.
    const auto greeting = ReadReply();
    if (!greeting && greeting.error().kind == ErrorKind::Closed)
        return Error(ErrorKind::Refused, GetLng(Text::ConnectFailed));
    if (!greeting) return greeting.error();
    if (!greeting->positive) return ServerError(greeting->text);
    // The greeting is not repeated after STLS. An attacker who forged the time stamp cannot see the digest.
    const std::size_t begin = greeting->text.find('<');
    // Without a '<', `begin` is npos and the search starts at the end, so nothing is found. In
    // "+OK ready <18.69@host>", `begin` is 10 and `end` 21, and the 12 characters with both
    // brackets are kept.
    const std::size_t end = greeting->text.find('>', std::min(begin, greeting->text.size()));
    if (end != greeting->text.npos) timeStamp_ = greeting->text.substr(begin, end + 1 - begin);
    if (options_.security == Security::StartTls) {
        ShowStatus("STARTTLS");
        // A refusal ends the attempt; the login does not go on unencrypted.
        if (const auto reply = Command("STLS"); !reply) {
            if (reply.error().kind != ErrorKind::Refused) return reply.error();
            return Error(ErrorKind::Refused,
                         GetLng(NamedText::NetStartTlsRefused) + " " + reply.error().text);
        }
        if (const Status secured = connection_.StartTls(); !secured) {
            // Keeps Fail from logging the failed handshake a second time, as in Open.
            failed_ = true;
            return secured;
        }
    }
    LogLine(LogLevel::Information, GetLng(NamedText::LogPop3Connected));
    if (events_) events_->OnGreeted();
    return {};
}

Status TPopSession::ReadCapabilities() {
    if (const Status sent = Send("CAPA"); !sent) return sent;
    const auto reply = ReadReply();
    if (!reply) return reply.error();
    if (!reply->positive) return {}; // an old server
    const auto text = ReadText(kMaxCapabilities);
    if (!text) return text.error();
    // Upper case lets Offers compare exactly. It matches whole lines, so "SASL PLAIN" is not found
    // under "SASL".
    for (const std::string_view line : SplitLines(*text)) capabilities_.push_back(ToUpperAscii(line));
    pipelining_ = Offers("PIPELINING");
    return {};
}

bool TPopSession::Offers(std::string_view capability) const {
    return std::find(capabilities_.begin(), capabilities_.end(), capability) != capabilities_.end();
}

// Tries the given login and, as long as the server refuses it and the prompt may be used, asks for
// another. An error from TryLogin ends the loop, while a negative reply that is not temporary
// leads to the next round.
Status TPopSession::LogIn() {
    ShowStatus(GetLng(Text::LoggingOnToServer));
    if (options_.biometrics) return LogInBiometric();
    if (options_.method == LoginMethod::TokenCramMd5) return LogInWithToken();
    Login login = options_.login;
    for (std::string refusal;;) {
        if (login.password.empty()) {
            const auto given = options_.prompt ? options_.prompt->AskLogin(login, refusal) : std::nullopt;
            if (!given || given->password.empty())
                return Error(ErrorKind::Cancelled,
                             refusal.empty() ? GetLng(NamedText::NetNoPassword) : refusal);
            login = *given;
        }
        const auto reply = TryLogin(login);
        if (!reply) return reply.error();
        if (reply->positive) {
            if (options_.prompt) options_.prompt->OnLoginAccepted(login);
            return {};
        }
        const Error answer = ServerError(reply->text);
        // Another password would not help against a mailbox in use or a login delay, so the user
        // is not asked.
        if (IsTemporaryRefusal(reply->text)) return answer;
        LogLine(LogLevel::Error, answer.text);
        LogLine(LogLevel::Error, GetLng(NamedText::NetLoginRefused));
        refusal = GetLng(NamedText::NetLoginRefused) + " " + answer.text;
        // The refusal is in the log already, so a true `failed_` makes Fail pass over it. If the
        // user can be asked again it stays false, and a later breakdown is still logged.
        failed_ = options_.passwordConfirmed || !options_.prompt;
        if (failed_) return Error(ErrorKind::WrongKey, refusal);
        // Wiping comes first, since clear() need not overwrite the characters. The empty password
        // then makes the next round ask the prompt.
        Wipe(login.password);
        login.password.clear();
    }
}

// An error means that the attempt broke off or must not be repeated, a negative reply that the
// server refused the login. A method for which no mechanism is found falls back to USER and PASS.
Result<TPopSession::Reply> TPopSession::TryLogin(const Login& login) {
    if (options_.method == LoginMethod::Apop) return LogInApop(login);
    if (options_.method == LoginMethod::Ntlm) {
        const auto mechanism = ChooseNtlm();
        return mechanism ? LogInSasl(**mechanism, login) : mechanism.error();
    }
    const LoginMechanism* mechanism = FindMechanism(LoginProtocol::Pop3, options_.method);
    return mechanism ? LogInSasl(*mechanism, login) : LogInPlain(login);
}

Result<TPopSession::Reply> TPopSession::LogInApop(const Login& login) {
    // Without a time stamp the digest would be that of the bare password.
    if (timeStamp_.empty()) return Error(ErrorKind::Refused, GetLng(NamedText::LogNoApop));
    const std::string command = "APOP " + login.user + " ";
    // The digest covers the time stamp, brackets included, directly followed by the password. Send
    // also gets a form for the log in which a placeholder replaces the digest.
    const std::string digest =
        crypto::LowerHex(crypto::Hash(crypto::HashKind::Md5, timeStamp_ + login.password));
    if (const Status sent = Send(command + digest, command + std::string(ProtocolLog::kSecret)); !sent)
        return sent.error();
    auto reply = ReadReply();
    if (reply && reply->positive)
        LogLine(LogLevel::Information,
                GetLng(FindMechanism(LoginProtocol::Pop3, LoginMethod::Apop)->accepted));
    return reply;
}

Result<TPopSession::Reply> TPopSession::LogInPlain(const Login& login) {
    if (const Status sent = Send("USER " + login.user); !sent) return sent.error();
    auto reply = ReadReply();
    // If the name is refused, the password is not sent.
    if (!reply || !reply->positive) return reply;
    const Status sent = Send("PASS " + login.password, "PASS " + std::string(ProtocolLog::kSecret));
    if (!sent) return sent.error();
    reply = ReadReply();
    if (reply && reply->positive) LogLine(LogLevel::Information, GetLng(NamedText::LogAuthenticatedPlain));
    return reply;
}

// A refused password is not asked for, because only the user can change what is on the token.
Status TPopSession::LogInWithToken() {
    if (!options_.readTokenPassword) return Error(ErrorKind::Refused, GetLng(NamedText::LogNoToken));
    Result<std::string> password = options_.readTokenPassword();
    if (!password) {
        LogLine(LogLevel::Error, password.error().text);
        return password.error();
    }
    const Login login{options_.login.user, *password};
    // `login` has been built from it by now, so the buffer that came from the token can be wiped.
    Wipe(*password);
    const auto reply = LogInSasl(*FindMechanism(LoginProtocol::Pop3, LoginMethod::TokenCramMd5), login);
    if (!reply) return reply.error();
    if (reply->positive) return {};
    const Error answer = ServerError(reply->text);
    return IsTemporaryRefusal(reply->text)
               ? answer
               : Error(ErrorKind::WrongKey, GetLng(NamedText::NetLoginRefused) + " " + answer.text);
}

Status TPopSession::LogInBiometric() {
    const Result<std::string> names = ListMechanisms();
    if (!names) return names.error();
    if (std::ranges::count(Split(*names, ' '), BioLogin::kMechanism) == 0) return BioNotOffered();
    return options_.biometrics->LogIn(
        options_.login.user,
        {.isEncrypted = connection_.IsEncrypted(),
         .send = [this](std::string_view line, std::string_view logged) { return Send(line, logged); },
         .readReply = [this]() -> Status {
             const auto reply = ReadReply();
             if (!reply) return reply.error();
             // ReadReply counts "+ " with a challenge as negative, so the first character decides
             // here.
             return reply->text.starts_with('+') ? Status() : ServerError(reply->text);
         },
         .log = [this](const std::string& text) { LogLine(LogLevel::Information, text); }});
}

Result<std::string> TPopSession::ListMechanisms() {
    // Servers that know the rarer ones are mostly older than CAPA, and list their mechanisms after a bare
    // AUTH.
    std::string names;
    // The line keeps its leading word "SASL", which does not matter because the callers look for
    // whole words.
    for (const std::string& line : capabilities_)
        if (line.starts_with("SASL ")) names = line;
    if (names.empty()) {
        if (const Status sent = Send("AUTH"); !sent) return sent.error();
        const auto reply = ReadReply();
        if (!reply) return reply.error();
        // A refused AUTH gives an empty list and no error; the callers then report that their
        // mechanism is not offered.
        auto text = reply->positive ? ReadText(kMaxCapabilities) : std::string();
        if (!text) return text.error();
        names = ToUpperAscii(ReplaceAll(*text, "\r\n", " "));
    }
    return names;
}

Result<const LoginMechanism*> TPopSession::ChooseNtlm() {
    const Result<std::string> names = ListMechanisms();
    if (!names) return names.error();
    const auto words = Split(*names, ' ');
    // If the server offers several, the order of the table decides.
    for (const LoginMechanism& mechanism : LoginMechanisms())
        if (mechanism.method == LoginMethod::Ntlm && mechanism.IsFor(LoginProtocol::Pop3) &&
            std::ranges::count(words, mechanism.name))
            return &mechanism;
    return Error(ErrorKind::Refused, GetLng(NamedText::LogNoNtlm));
}

Result<TPopSession::Reply> TPopSession::LogInSasl(const LoginMechanism& mechanism, const Login& login) {
    Carrier carrier(*this);
    const auto exchange = mechanism.begin(login, options_.ntlmLevel);
    const auto reply = RunSasl("AUTH " + std::string(mechanism.name), *exchange, carrier);
    if (!reply) return reply.error();
    const bool accepted = reply->outcome == SaslCarrier::Outcome::Yes;
    // Returning an error in place of a negative reply stops LogIn from asking for another
    // password. If a single command was sent, AUTH itself was refused; after more, the exchange
    // failed.
    if (!accepted && mechanism.method == LoginMethod::Rpa) { // RPA is never tried twice.
        LogLine(LogLevel::Warning, carrier.cancelled ? reply->text : ServerError(reply->text).text);
        return Error(ErrorKind::Refused,
                     GetLng(carrier.commands == 1 ? NamedText::LogNoRpa : NamedText::LogRpaFailed));
    }
    if (carrier.cancelled && mechanism.method == LoginMethod::Ntlm)
        LogLine(LogLevel::Error, GetLng(NamedText::LogNtlmFailed));
    if (accepted) LogLine(LogLevel::Information, GetLng(mechanism.accepted));
    return Reply{accepted, reply->text};
}

Result<std::size_t> TPopSession::CountMessages() {
    ShowStatus(GetLng(Text::GettingNumberOfMessages));
    const auto reply = Command("STAT");
    if (!reply) return Fail(reply.error());
    return FirstNumber(reply->text);
}

// Fills the list from STAT, LIST and UIDL, then makes ids for records that got none. With
// Sizes::Now, LIST creates the records; otherwise UIDL does, and LIST is asked for if their number
// differs from the count in STAT. `list.complete` ends up false if a record is missing or has no
// id.
Status TPopSession::ReadList(TPopMsgList& list, int headerLines, Sizes sizes) {
    ShowStatus(GetLng(Text::GettingNumberOfMessages));
    const bool withSizes = sizes == Sizes::Now;
    // The commands go out together, so the replies below must be read in exactly this order.
    if (pipelining_)
        for (const std::string_view command : {"STAT", "LIST", "UIDL"})
            if (withSizes || command != "LIST")
                if (const Status sent = Send(command); !sent) return Fail(sent.error());
    const auto ask = [&](const char* command, bool isSent) {
        if (!isSent)
            if (const Status sent = Send(command); !sent) return Result<Reply>(sent.error());
        return ReadReply();
    };

    const auto stat = ask("STAT", pipelining_);
    if (!stat) return Fail(stat.error());
    if (!stat->positive) return Fail(ServerError(stat->text));
    const std::size_t count = FirstNumber(stat->text);
    list.Reset(0);
    // A reply without a digit yields a count of 0, which must not pass for an empty mailbox.
    list.complete = std::any_of(stat->text.begin(), stat->text.end(), IsDigit);
    hasSizes_ = false;
    // With pipelining, the replies to the other commands are still on their way and have to be
    // read even if there are no messages.
    if (count == 0 && !pipelining_) return {};

    const auto readSizes = [&](bool isSent) -> Status {
        const auto reply = ask("LIST", isSent);
        if (!reply) return reply.error();
        if (!reply->positive) return ServerError(reply->text);
        const auto text = ReadText(kMaxListing);
        if (!text) return text.error();
        AddRecords(list, count, CountLines(*text));
        list.ParseList(*text);
        hasSizes_ = true;
        return {};
    };
    if (withSizes)
        if (const Status read = readSizes(pipelining_); !read) return Fail(read.error());

    const auto ids = ask("UIDL", pipelining_);
    if (!ids) return Fail(ids.error());
    // With ids made from the headers, everything would be fetched again.
    if (!ids->positive && Offers("UIDL")) return Fail(ServerError(ids->text));
    if (ids->positive) {
        // A count of 0 adds no records, because LIST has already made them.
        IdListing listing(list, withSizes ? 0 : count);
        if (const Status read = ReadDotText(connection_, &listing); !read) return Fail(read.error());
        listing.ParseSkippedLines();
    }
    // If UIDL was refused, or gave 3 records where STAT says 5, LIST can add the missing ones. It
    // was not sent in advance, so `false` makes `ask` send it.
    if (!withSizes && list.records.size() != count)
        if (const Status read = readSizes(false); !read) return Fail(read.error());
    // The status is held back so that `complete` is set even if fetching the headers failed.
    const Status made = MakeMissingIds(list, headerLines);
    list.complete = list.complete && list.records.size() == count &&
                    std::none_of(list.records.begin(), list.records.end(),
                                 [](const TPopMsgRecord& record) { return record.uidl.empty(); });
    return made;
}

Status TPopSession::ReadSizes(TPopMsgList& list) {
    // The flag is set before the attempt, so a second call does not ask again, not even after a
    // failure. Unlike in ReadList, the listing adds no records here.
    if (std::exchange(hasSizes_, true)) return {};
    if (const auto reply = Command("LIST"); !reply) return Fail(reply.error());
    const auto text = ReadText(kMaxListing);
    if (!text) return Fail(text.error());
    list.ParseList(*text);
    return {};
}

// Stores each header in its record and then passes the record to a callback.
class TPopSession::HeaderReceiver final : public Pop3Receiver {
public:
    HeaderReceiver(TPopSession& session, TPopMsgList& list, std::size_t count, const OnHeader& onHeader)
        : session_(session), list_(list), count_(count), onHeader_(onHeader) {}

    Result<OutputStream*> Begin(const Request& request) override {
        session_.ShowStatus(FormatText(Text::RetrievingHeaderOf, request.number, ++begun_, count_));
        return &output_;
    }
    Status Complete(const Request& request) override {
        // Store runs the callback before the header may be dropped below, so an id can still be
        // made from it.
        TPopMsgRecord& record = Store(request, output_.Take(), false);
        if (session_.headerBytes_ + record.header.size() <= kMaxAllHeaders) {
            session_.headerBytes_ += record.header.size();
        } else {
            record.header = std::string();
            record.header.shrink_to_fit();
            record.isHeaderRefused = true;
        }
        return {};
    }
    // Stores a substitute header that quotes at most 512 characters of the reply. Because the
    // record is marked as refused, MakeMissingIds gives it no id and QualifyId uses its size.
    void Refused(const Request& request, const std::string& reply) override {
        constexpr std::size_t kMaxReply = 512;
        Store(request,
              "From: Address Unknown\r\n"
              "X-Information: Could not retrieve the message header\r\n"
              "X-Server-Response: " +
                  reply.substr(0, kMaxReply) + "\r\n",
              true);
    }

private:
    TPopMsgRecord& Store(const Request& request, std::string header, bool refused) {
        // FetchHeaders has checked the index. HeaderPresent is set even after a refusal, so that
        // the header is not asked for again.
        TPopMsgRecord& record = list_.records[static_cast<std::size_t>(request.number - 1)];
        record.header = std::move(header);
        record.isHeaderRefused = refused;
        record.Set(TPopMsgRecord::HeaderPresent);
        if (onHeader_) onHeader_(record);
        return record;
    }

    TPopSession& session_;
    TPopMsgList& list_;
    const std::size_t count_;
    const OnHeader& onHeader_;
    std::size_t begun_ = 0;
    // One buffer serves all requests, because replies are read one after another and Complete
    // empties it.
    LimitedOutput output_{kMaxHeader, kMaxListing};
};

Status TPopSession::FetchHeaders(TPopMsgList& list, std::span<const std::size_t> indexes, int lines,
                                 const OnHeader& onHeader) {
    // Has to be filled before Retrieve starts, which keeps pointers to its elements. Records that
    // already have a header are left out, and the callback does not run for them.
    std::vector<Pop3Receiver::Request> requests;
    for (const std::size_t index : indexes)
        if (index < list.records.size() && !list.records[index].Has(TPopMsgRecord::HeaderPresent))
            requests.push_back({static_cast<int>(index + 1), lines, 0});
    HeaderReceiver receiver(*this, list, requests.size(), onHeader);
    return Retrieve(requests, receiver);
}

Status TPopSession::ReadHeaders(TPopMsgList& list, std::span<const std::size_t> indexes, int lines) {
    return FetchHeaders(list, indexes, lines, {});
}

Status TPopSession::MakeMissingIds(TPopMsgList& list, int headerLines) {
    std::vector<std::size_t> indexes;
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (list.records[i].uidl.empty()) indexes.push_back(i);
    const Status fetched = FetchHeaders(list, indexes, headerLines + 1, [](TPopMsgRecord& record) {
        if (record.isHeaderRefused) return; // Without an id, the message is fetched every time.
        record.uidl = MakeUidl(record.header);
        record.oldUidl = MakeOldUidl(record.header);
    });
    // Messages with equal headers have equal ids by now, and the running number tells them apart.
    list.NumberEqualIds(indexes);
    return fetched;
}

Status TPopSession::SeparateSharedIds(TPopMsgList& list, const RetrievalHistory& history, int headerLines) {
    const std::vector<std::size_t> indexes = list.FindSharedIds(history);
    if (indexes.empty()) return {};
    // QualifyId needs the size of a message whose header is refused, so the sizes come first.
    if (const Status read = ReadSizes(list); !read) return read;
    const Status fetched =
        FetchHeaders(list, indexes, headerLines, [](TPopMsgRecord& record) { record.QualifyId(); });
    // Two refused headers of equal size both give "abc #1200", so the second becomes "abc #1200
    // #2".
    list.NumberEqualIds(indexes);
    return fetched;
}

// Sends requests and deletions and hands their replies to the receiver. `asked` holds the commands
// in flight in the order of sending, which is also the order of the replies. Each round sends what
// the limits allow and then reads one reply; without pipelining, that is one command at a time.
Status TPopSession::Retrieve(std::span<const Pop3Receiver::Request> requests, Pop3Receiver& receiver) {
    struct Asked {
        const Pop3Receiver::Request* request; // null for a deletion
        int number;
    };
    std::deque<Asked> asked;
    std::deque<int> deletions;
    std::size_t next = 0;
    std::uint64_t bytesAhead = 0;
    bool stopping = false;
    const auto mayAsk = [&] {
        // With nothing in flight a command may go out, however large the message. Of three
        // messages with 300 KiB each, two are requested together, and the third waits because 600
        // KiB exceed the limit of 512.
        return asked.empty() || (pipelining_ && asked.size() < kMaxAhead && bytesAhead < kMaxBytesAhead);
    };
    for (;;) {
        stopping = stopping || receiver.ShouldStop();
        // Deletions that the receiver queued during the last round are picked up here, before the
        // test for the end. They go ahead of new requests and are sent even when stopping.
        for (const int number : receiver.TakeDeletions()) deletions.push_back(number);
        while (!deletions.empty() && mayAsk()) {
            const int number = deletions.front();
            deletions.pop_front();
            ShowStatus(FormatText(Text::DeletingMessage, number));
            if (const Status sent = Send("DELE " + std::to_string(number)); !sent) return Fail(sent.error());
            asked.push_back({nullptr, number});
        }
        while (!stopping && next < requests.size() && mayAsk()) {
            const auto& request = requests[next++];
            const std::string number = std::to_string(request.number);
            // A message of n bytes cannot have more than n lines, so TOP with size + 1 lines
            // returns all of it.
            const Status sent =
                Send(request.lines       ? "TOP " + number + " " + std::to_string(*request.lines)
                     : options_.forceTop ? "TOP " + number + " " + std::to_string(request.size + 1)
                                         : "RETR " + number);
            if (!sent) return Fail(sent.error());
            asked.push_back({&request, request.number});
            bytesAhead += request.size;
        }
        // Nothing in flight means that mayAsk would have let a command through, so no deletion is
        // left, and no request either unless the receiver stopped.
        if (asked.empty()) return {};

        const Asked answered = asked.front();
        asked.pop_front();
        const auto reply = ReadReply();
        if (!reply) return Fail(reply.error());
        if (!answered.request) {
            if (reply->positive) {
                // The server has merely marked the message so far and removes it after QUIT.
                ++deleted_;
                receiver.Deleted(answered.number);
            } else {
                LogLine(LogLevel::Warning, ServerError(reply->text).text);
            }
            continue;
        }
        const auto& request = *answered.request;
        bytesAhead -= request.size;
        if (!reply->positive) {
            if (!stopping) receiver.Refused(request, reply->text);
            continue;
        }
        if (stopping) { // It was requested before the user stopped the check.
            // The text has to be read and discarded, or it would be taken for the reply to the
            // next command.
            if (const Status skipped = ReadDotText(connection_, nullptr); !skipped)
                return Fail(skipped.error());
            continue;
        }
        const auto target = receiver.Begin(request);
        // The text of the reply is still unread, so the session cannot go on.
        if (!target) return FailLocally(target.error());
        if (const Status read = ReadDotText(connection_, *target); !read) return Fail(read.error());
        if (const Status taken = receiver.Complete(request); !taken) return FailLocally(taken.error());
    }
}

// Returns true if woken, and false once the time has passed and the server has answered NOOP.
// Input that no command asked for is an error, because it would shift the replies that follow; it
// is read so that the message can quote it.
Result<bool> TPopSession::WaitIdle(std::chrono::milliseconds limit) {
    const auto waited = connection_.WaitForInput(limit);
    if (!waited) return Fail(waited.error());
    if (*waited == Connection::Waited::Woken) return true;
    if (*waited == Connection::Waited::Input) {
        const auto reply = ReadReply();
        return Fail(reply ? Error(ErrorKind::Invalid, FormatText(NamedText::NetUnexpectedReply, reply->text))
                          : reply.error());
    }
    if (const auto reply = Command("NOOP"); !reply) return Fail(reply.error());
    return false;
}

Status TPopSession::Quit() {
    ShowStatus(GetLng(Text::LoggingOffFromServer));
    // Without deletions nothing depends on the server's farewell, so the error is returned but not
    // logged. After deletions it is logged, because the server may not have carried them out.
    if (const auto reply = Command("QUIT"); !reply) return deleted_ > 0 ? Fail(reply.error()) : reply.error();
    if (deleted_ > 0)
        LogLine(LogLevel::Information,
                FormatText(deleted_ == 1 ? NamedText::LogOneMessageDeleted : NamedText::LogMessagesDeleted,
                           deleted_));
    return {};
}

}
