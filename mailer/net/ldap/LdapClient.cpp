/*
 * Holds a conversation with an LDAP server: it connects, secures the connection where required,
 * binds, searches and unbinds. Send() numbers a request and writes it, Receive() reads messages
 * until one carries that number, and Ask() joins the two for requests with a single answer.
 * Search() instead keeps receiving until a final result arrives or the caller has had enough. When
 * reading fails the connection is dropped, and later requests report that there is none until
 * Connect() is called again.
 */
#include "net/ldap/LdapClient.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "net/ldap/Ber.h"
#include "net/ldap/TextNames.h"

namespace mailer::net {

namespace {

constexpr std::string_view kStartTlsName = "1.3.6.1.4.1.1466.20037";
// The unbind has a fixed number because no answer is matched to it. Requests are numbered from 1,
// so 0 is left for messages that the server sends unasked.
constexpr std::int32_t kUnbindId = 0x7000, kUnsolicitedId = 0;
constexpr std::size_t kMaxDetail = 500;

Error ErrorOf(ErrorKind kind, TextId text, const TLdapResult& result) {
    // The server chooses this text, so it is limited in length, cleaned and put on one line before
    // it is shown as detail.
    const std::string detail = Join(SplitLines(CleanUtf8(CutUtf8(result.errorMessage, kMaxDetail))), " ");
    return Error(kind, FormatText(text, result.resultCode), detail);
}

Error Malformed() { return Error(ErrorKind::Invalid, GetLng(NamedText::LdapMalformed)); }

}

TLDAPClient::TLDAPClient(LdapOptions options) : options_(std::move(options)) {
    // Only Security::Tls encrypts from the first byte. Otherwise the connection opens plain and
    // may be upgraded in Connect().
    options_.connection.tls = options_.security == Security::Tls;
}

TLDAPClient::~TLDAPClient() { Wipe(options_.password); }

Status TLDAPClient::Connect() {
    if (connection_) return Error(ErrorKind::Busy, "The directory is already connected");
    // A server takes a bind without a name or password as anonymous and reports success.
    if (options_.login && (options_.user.empty() || options_.password.empty()))
        return Error(ErrorKind::Invalid, GetLng(NamedText::LdapLoginMissing));
    connection_ = std::make_unique<Connection>(options_.connection);
    Status done = connection_->Open();
    // A login on Security::Plain also needs TLS unless allowPlainPassword is set, while an
    // anonymous bind there stays plain.
    const bool needsTls =
        options_.security != Security::Plain || (options_.login && !options_.allowPlainPassword);
    if (done && needsTls && !connection_->IsEncrypted()) done = StartTls();
    // A refused bind keeps the connection, unlike a failure to open or secure it, so Disconnect()
    // must come before another Connect().
    if (done) return Bind();
    connection_.reset();
    return done;
}

Status TLDAPClient::StartTls() {
    const auto result = Ask(TLdapExtendedRequest{std::string(kStartTlsName)}, TLdapResult::Kind::Extended);
    if (!result) return result.error();
    // The TLS handshake may begin only after the server has agreed. If it declines, Connect()
    // fails before any password is sent.
    if (result->resultCode != TLdapResult::kSuccess)
        return ErrorOf(ErrorKind::Refused, NamedText::LdapNoTls, *result);
    return connection_->StartTls();
}

Status TLDAPClient::Bind() {
    TLdapBindRequest request;
    if (options_.login) request = {.name = options_.user, .password = options_.password};
    const auto result = Ask(std::move(request), TLdapResult::Kind::Bind);
    if (!result) return result.error();
    if (result->resultCode == TLdapResult::kSuccess) return {};
    return ErrorOf(ErrorKind::Refused, NamedText::LdapLoginRefused, *result);
}

Result<TLDAPClient::SearchOutcome> TLDAPClient::Search(
    TLdapSearchRequest request, const std::function<bool(TLdapSearchResultEntry&&)>& found) {
    const auto id = Send(std::move(request));
    if (!id) return id.error();
    for (;;) {
        auto response = Receive(*id);
        if (!response) return response.error();
        // The entry is moved into the callback. If that returns true, the checks below find no
        // result and the loop goes on.
        if (auto* entry = std::get_if<TLdapSearchResultEntry>(&*response);
            entry && !found(std::move(*entry))) {
            // The entries so far are good even if the connection has failed meanwhile.
            if (!Send(TLdapAbandonRequest{*id})) connection_.reset();
            return SearchOutcome{.hasMore = true};
        }
        const auto* result = std::get_if<TLdapResult>(&*response);
        // Entries already handled and references to other servers end up here. The latter are
        // skipped.
        if (!result) continue;
        if (result->kind != TLdapResult::Kind::SearchDone) return Malformed();
        switch (result->resultCode) {
            case TLdapResult::kSuccess:
                return SearchOutcome{};
            // A limit is not an error here: the entries delivered so far count, and hasMore tells
            // the caller that the list is incomplete.
            case TLdapResult::kTimeLimitExceeded:
            case TLdapResult::kSizeLimitExceeded:
            case TLdapResult::kAdminLimitExceeded:
                return SearchOutcome{.hasMore = true};
            default:
                return ErrorOf(ErrorKind::Refused, NamedText::LdapSearchRefused, *result);
        }
    }
}

void TLDAPClient::Disconnect() {
    // Taking the connection out first leaves the client disconnected even if the write fails, and
    // a second call does nothing.
    const auto connection = std::move(connection_);
    // The server does not answer an unbind, and closing says the same if it cannot be sent.
    if (connection && connection->Write(TLdapMessage{kUnbindId, TLdapUnbindRequest{}}.Encode()))
        static_cast<void>(connection->Flush());
}

Result<std::int32_t> TLDAPClient::Send(TLdapOperation operation) {
    if (!connection_) return Error(ErrorKind::Closed, GetLng(NamedText::LdapNotConnected));
    TLdapMessage message{nextMessageId_++, std::move(operation)};
    std::string bytes = message.Encode();
    Status sent = connection_->Write(bytes);
    if (sent) sent = connection_->Flush();
    // The encoded bind contains the password too, so both copies are wiped, whether or not sending
    // worked.
    Wipe(bytes);
    if (auto* bind = std::get_if<TLdapBindRequest>(&message.protocolOp)) Wipe(bind->password);
    return sent ? Result<std::int32_t>(message.messageId) : sent.error();
}

Result<TLdapResult> TLDAPClient::Ask(TLdapOperation request, TLdapResult::Kind expected) {
    const auto id = Send(std::move(request));
    const auto response = id ? Receive(*id) : id.error();
    if (!response) return response.error();
    const auto* result = std::get_if<TLdapResult>(&*response);
    // The answer must be a result of the expected kind. A bind answered by a search result, for
    // example, is malformed.
    return result && result->kind == expected ? Result<TLdapResult>(*result) : Malformed();
}

Result<TLdapOperation> TLDAPClient::Receive(std::int32_t id) {
    for (;;) {
        const auto bytes = ReadMessage();
        if (!bytes) {
            // After a failed or oversized read the start of the next message is unknown, so the
            // connection cannot be used further.
            connection_.reset();
            return bytes.error();
        }
        // Unknown operations are skipped, and so are late entries of an abandoned search.
        auto message = TLdapMessage::Decode(*bytes);
        if (!message) continue;
        if (message->messageId == id) return std::move(message->protocolOp);
        const auto* notice = std::get_if<TLdapResult>(&message->protocolOp);
        // A result numbered 0 answers no request: the server is announcing something by itself,
        // which ends the wait.
        if (notice && message->messageId == kUnsolicitedId)
            return ErrorOf(ErrorKind::Closed, NamedText::LdapDisconnected, *notice);
    }
}

Result<std::string> TLDAPClient::ReadMessage() {
    std::string bytes;
    StringOutput output(bytes);
    // Stray bytes before a message are dropped.
    for (std::size_t stray = 0; bytes.empty() || bytes[0] != ber::kSequence; ++stray) {
        // Without this bound a peer that never sends a sequence would keep the loop running
        // forever.
        if (stray > kMaxMessage) return Malformed();
        bytes.clear();
        if (auto read = connection_->ReadTo(output, 1); !read) return read.error();
    }
    if (auto read = connection_->ReadTo(output, 1); !read) return read.error();
    std::size_t length = static_cast<unsigned char>(bytes[1]);
    if (length >= 0x80) {
        // From 0x80 up, the second byte gives the number of length bytes that follow. For 30 82 01
        // 2C two more are read, and the loop below makes 0x012C = 300 of them. The exchange resets
        // `length` to 0 for that.
        if (auto read = connection_->ReadTo(output, std::exchange(length, 0) - 0x80); !read)
            return read.error();
        // Capping at one above the maximum avoids overflow and still lets the check below reject
        // the message.
        for (unsigned char byte : bytes.substr(2)) length = std::min(length << 8 | byte, kMaxMessage + 1);
    }
    if (length > kMaxMessage) return Error(ErrorKind::Invalid, GetLng(NamedText::LdapTooLarge));
    if (auto read = connection_->ReadTo(output, length); !read) return read.error();
    return bytes;
}

}
