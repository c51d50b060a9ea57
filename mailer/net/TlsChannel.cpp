/*
 * Runs the client side of TLS through OpenSSL on a socket that the caller waits for. Open sets up
 * the library and drives the handshake, during which the library calls back to judge the
 * certificate and to note alerts and the server's record version. These notes stay in the channel,
 * and FailureReason later picks the most telling one for the error. Afterwards TryRead and
 * TryWrite make one attempt each and report what to wait for. The library keeps its errors in a
 * queue per thread, so the queue is emptied before each operation and read straight after it.
 */
#include "net/TlsChannel.h"

#include <openssl/err.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/Texts.h"
#include "net/CertificateCheck.h"
#include "net/Resolver.h"
#include "net/TextNames.h"

namespace mailer::net {

using std::chrono::milliseconds;

// The library's own socket functions would end the program with SIGPIPE when the server has gone.
struct SocketBio {
    // The BIO holds a plain pointer to the channel, so the channel must keep its address and
    // outlive the BIO.
    static TlsChannel& Channel(BIO* bio) { return *static_cast<TlsChannel*>(BIO_get_data(bio)); }

    static int Write(BIO* bio, const char* data, int size) {
        BIO_clear_retry_flags(bio);
        const ssize_t sent = ::send(Channel(bio).socket_, data, static_cast<std::size_t>(size), MSG_NOSIGNAL);
        if (sent >= 0) return static_cast<int>(sent);
        // The retry flag makes the library report "wants output" instead of a failure. Real errors
        // are kept here because errno may have changed by the time FailureReason runs.
        if (errno == EAGAIN || errno == EINTR)
            BIO_set_retry_write(bio);
        else
            Channel(bio).systemError_ = errno;
        return -1;
    }

    static int Read(BIO* bio, char* data, int size) {
        BIO_clear_retry_flags(bio);
        const ssize_t got = ::recv(Channel(bio).socket_, data, static_cast<std::size_t>(size), 0);
        // Remembered for the library, which asks through Control whether the input has ended, and
        // for FailureReason.
        if (got == 0) Channel(bio).socketClosed_ = true;
        if (got >= 0) return static_cast<int>(got);
        if (errno == EAGAIN || errno == EINTR)
            BIO_set_retry_read(bio);
        else
            Channel(bio).systemError_ = errno;
        return -1;
    }

    static long Control(BIO* bio, int command, long, void*) {
        if (command == BIO_CTRL_EOF) return Channel(bio).socketClosed_;
        // A flush has to report success, although nothing is buffered here, or the handshake would
        // stop. Other commands get 0, for not supported.
        return command == BIO_CTRL_FLUSH;
    }

    static const BIO_METHOD* Method() {
        // Made once, on first use, and shared by all channels, since each call of
        // BIO_get_new_index uses up a type number.
        static const BIO_METHOD* const method = [] {
            BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket");
            BIO_meth_set_write(made, Write);
            BIO_meth_set_read(made, Read);
            BIO_meth_set_ctrl(made, Control);
            return made;
        }();
        return method;
    }
};

namespace {

std::string LibraryReason() {
    const unsigned long code = ERR_peek_last_error();
    // This is null if the queue is empty or the code has no text, and a string can't be built from
    // null.
    const char* reason = ERR_reason_error_string(code);
    std::string text = reason ? reason : "";
    ERR_clear_error();
    return text;
}

// Alert 40, for example, looks for the text "TlsAlert40" and falls back to a general text with the
// number.
std::string AlertText(int alert) {
    return FindNamedText("TlsAlert" + std::to_string(alert))
        .value_or(FormatText(NamedText::TlsAlertOther, alert));
}

}

Result<std::unique_ptr<TlsChannel>> TlsChannel::Open(int socket, TlsOptions options, Waiter& waiter,
                                                     milliseconds silence) {
    // The constructor is private, so make_unique can't be used. On a failure below, the pointer
    // frees what Prepare has made.
    std::unique_ptr<TlsChannel> channel(new TlsChannel(socket, std::move(options)));
    channel->options_.log(LogLevel::Information, GetLng(NamedText::LogTlsStarts));
    Status status = channel->Prepare();
    if (status) status = channel->Handshake(waiter, silence);
    if (!status) {
        const std::string& reason = status.error().text;
        // An abort is no failure worth a log line. Texts that already say that TLS failed are
        // logged as they are, and others, such as a lost connection, get that added.
        if (status.error().kind != ErrorKind::Cancelled)
            channel->options_.log(LogLevel::Error, channel->failedInProtocol_
                                                       ? reason
                                                       : FormatText(NamedText::LogTlsFailed, reason));
        return status.error();
    }
    channel->options_.log(LogLevel::Information, GetLng(NamedText::LogTlsComplete));
    return channel;
}

// Also frees the BIO, which belongs to ssl_ since SSL_set_bio, and accepts null if Prepare failed
// early. The socket stays open.
TlsChannel::~TlsChannel() { SSL_free(ssl_); }

Status TlsChannel::Prepare() {
    ERR_clear_error();
    // The SSL object keeps its own reference to the context, so this one can go at the end of the
    // method.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()),
                                                                    SSL_CTX_free);
    if (!context) return Error(LibraryReason());
    SSL_CTX_set_min_proto_version(context.get(), options_.oldVersions ? TLS1_VERSION : TLS1_2_VERSION);
    // The library counts every cipher of the old versions as too weak for its usual level.
    if (options_.oldVersions) SSL_CTX_set_cipher_list(context.get(), "DEFAULT:@SECLEVEL=0");
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_COMPRESSION);
    // With partial writes, a large write may succeed after a part of its data. Without the moving
    // buffer, the library would reject a repeated write whose data has moved to another address.
    SSL_CTX_set_mode(context.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER |
                                        SSL_MODE_RELEASE_BUFFERS);
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    // Replaces the library's whole check of the chain, so Accepts alone decides. SSL_VERIFY_PEER
    // makes its refusal end the handshake.
    SSL_CTX_set_cert_verify_callback(context.get(), Verify, this);
    SSL_CTX_set_info_callback(context.get(), OnEvent);
    SSL_CTX_set_msg_callback(context.get(), OnRecord);
    // Takes over the context's settings as they are now, so they have to be made before this.
    ssl_ = SSL_new(context.get());
    BIO* bio = BIO_new(SocketBio::Method());
    if (!ssl_ || !bio) return Error(LibraryReason());
    BIO_set_data(bio, this);
    // The library refuses to read or write through a BIO that is not marked as ready.
    BIO_set_init(bio, 1);
    SSL_set_bio(ssl_, bio, bio);
    // OnEvent and OnRecord find the channel through this pointer.
    SSL_set_app_data(ssl_, this);
    // The server name extension allows only names, so a numeric address is not sent.
    if (!IsAddress(options_.host) && !SSL_set_tlsext_host_name(ssl_, options_.host.c_str()))
        return Error(ErrorKind::Invalid, GetLng(NamedText::NetNoHost));
    return {};
}

Status TlsChannel::Handshake(Waiter& waiter, milliseconds silence) {
    for (;;) {
        // WaitFor notices an abort too, but the first SSL_connect comes before any wait.
        if (waiter.Aborted()) return AbortError();
        ERR_clear_error();
        // Accepts runs inside this call and may wait for the user. That time counts towards no
        // limit, since `silence` applies only to WaitFor below.
        const int result = SSL_connect(ssl_);
        if (result == 1) return {};
        const int error = SSL_get_error(ssl_, result);
        if (error != SSL_ERROR_WANT_READ && error != SSL_ERROR_WANT_WRITE)
            return FailureReason(LibraryReason());
        const Status waited =
            waiter.WaitFor(socket_, error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT, silence);
        if (!waited) return waited;
    }
}

// Always returns an error; the order of the tests decides which. Our own refusal comes first,
// because the library's failure merely follows from it. An alert comes before a closed socket, as
// servers often send one and then hang up.
Status TlsChannel::FailureReason(const std::string& reason) {
    if (!refusal_.empty()) return Error(ErrorKind::Refused, refusal_);
    failedInProtocol_ = serverAlert_ >= 0 || (!systemError_ && !socketClosed_);
    if (serverAlert_ >= 0)
        return Error(ErrorKind::Refused, FormatText(NamedText::LogTlsServerError, AlertText(serverAlert_)));
    if (systemError_) return SocketError(systemError_);
    if (socketClosed_) return ClosedError();
    if (serverVersion_ == SSL3_VERSION)
        return Error(ErrorKind::Refused, FormatText(NamedText::LogTlsOnlySsl, 3, 0, 3, 1));
    // These are the library's own reason strings, compared word for word. An unexpected wording
    // ends in the general text below.
    if (reason == "wrong version number" || reason == "packet length too long")
        return Error(ErrorKind::Invalid, GetLng(NamedText::LogTlsNotSpoken));
    if (reason == "unsupported protocol") return Error(ErrorKind::Refused, GetLng(NamedText::LogTlsTooOld));
    return Error(ErrorKind::Invalid, FormatText(NamedText::LogTlsProtocolError, reason));
}

void TlsChannel::OnEvent(const SSL* ssl, int where, int value) {
    auto* self = static_cast<TlsChannel*>(SSL_get_app_data(ssl));
    // The high byte is the level and the low byte the alert: 0x0228 is fatal (2) with alert 40,
    // while 0x0100 is a mere warning that the connection closes.
    const bool warning = value >> 8 == SSL3_AL_WARNING;
    if (self && where == SSL_CB_READ_ALERT && !warning) self->serverAlert_ = value & 0xFF;
}

void TlsChannel::OnRecord(int sent, int, int type, const void* data, std::size_t size, SSL* ssl, void*) {
    auto* self = static_cast<TlsChannel*>(SSL_get_app_data(ssl));
    // Only the first header received counts. It starts with the record type and two version bytes,
    // so 16 03 00 gives 0x0300, which is SSL3_VERSION.
    if (!self || sent || type != SSL3_RT_HEADER || size < 3 || self->serverVersion_ != 0) return;
    const auto* header = static_cast<const unsigned char*>(data);
    self->serverVersion_ = header[1] << 8 | header[2];
}

int TlsChannel::Verify(X509_STORE_CTX* context, void* self) {
    return static_cast<TlsChannel*>(self)->Accepts(context) ? 1 : 0;
}

bool TlsChannel::Accepts(X509_STORE_CTX* context) {
    // Both pointers still belong to the context and must not be freed. The chain is what the
    // server sent, not yet checked.
    X509* certificate = X509_STORE_CTX_get0_cert(context);
    STACK_OF(X509)* chain = X509_STORE_CTX_get0_untrusted(context);
    options_.log(LogLevel::Information, SummaryOfCertificate(certificate));
    options_.log(LogLevel::Information, OwnerLine(certificate));

    const auto check = [&](const std::vector<std::string>& trusted) -> CertificateReport {
        const auto authorities = LoadAuthorities(options_.authorityFile);
        if (!authorities) return {.libraryError = X509_V_ERR_UNSPECIFIED, .reason = authorities.error().text};
        return CheckCertificate(certificate, chain, *authorities, trusted, options_.host,
                                SSL_get_security_level(ssl_));
    };
    // The first check uses no authorities of the user.
    CertificateReport report = check({});
    const auto isAccepted = [&] {
        return options_.trust->IsAccepted(options_.host, DerOfCertificate(certificate));
    };
    const auto checkWithOwnAuthorities = [&] {
        const std::vector<std::string> trusted = options_.trust->TrustedAuthorities();
        // A trusted certificate that made itself proves no other name, but the user may accept it here.
        const bool isAuthority = std::ranges::count(trusted, DerOfCertificate(certificate)) > 0;
        // Keeping the old report leaves the verdict at "only trust is missing", so the loop below
        // still asks the user.
        return isAuthority && report.isForOtherHost ? report : check(trusted);
    };
    // The user's own authorities are only read if they are needed. They can't take back what was accepted.
    if (options_.trust && OnlyTrustIsMissing(report.verdict) && !isAccepted())
        report = checkWithOwnAuthorities();
    for (const std::string& line : report.issuerLines) options_.log(LogLevel::Information, line);
    // Ends when the user declines, when the certificate is accepted, or when a new check finds
    // more or less wrong than missing trust. After CheckAgain, the question returns if the added
    // authority doesn't help.
    while (options_.trust && OnlyTrustIsMissing(report.verdict)) {
        TrustQuestion question{
            options_.host, report.verdict, report.isForOtherHost, {DerOfCertificate(certificate)}};
        // The server's own certificate is already first in the list and may occur in the chain
        // again. A null chain has the size -1 and skips the loop.
        for (int i = 0; i < sk_X509_num(chain); ++i)
            if (X509_cmp(sk_X509_value(chain, i), certificate) != 0)
                question.certificates.push_back(DerOfCertificate(sk_X509_value(chain, i)));
        const TrustAnswer answer = isAccepted() ? TrustAnswer::Once : options_.trust->Ask(question);
        if (answer == TrustAnswer::No) break;
        if (answer == TrustAnswer::Once) {
            // Returns without NoteValid, because the certificate was accepted but has not passed
            // the check.
            options_.log(LogLevel::Information, report.reason);
            return true;
        }
        report = checkWithOwnAuthorities();
    }
    if (report.verdict == Verdict::Valid) {
        if (options_.trust) options_.trust->NoteValid(options_.host);
        return true;
    }
    refusal_ = report.reason;
    X509_STORE_CTX_set_error(context, report.libraryError); // chooses the alert that the server gets
    return false;
}

Channel::Outcome TlsChannel::OutcomeOf(int result, std::size_t moved) {
    if (result == 1) return {Outcome::Moved, moved};
    switch (SSL_get_error(ssl_, result)) {
        // A read can need output and a write input, so the caller must wait for what the outcome
        // names, not for what it attempted.
        case SSL_ERROR_WANT_READ:
            return {Outcome::WantsInput};
        case SSL_ERROR_WANT_WRITE:
            return {Outcome::WantsOutput};
        // The server has closed TLS properly. A connection that ends without this message counts
        // as failed, so cut-off data can be told from complete data.
        case SSL_ERROR_ZERO_RETURN:
            return {Outcome::Closed};
        default:
            return {Outcome::Failed, 0, FailureReason(LibraryReason()).error(), systemError_};
    }
}

Channel::Outcome TlsChannel::TryRead(char* data, std::size_t size) {
    ERR_clear_error();
    std::size_t moved = 0;
    const int result = SSL_read_ex(ssl_, data, size, &moved);
    return OutcomeOf(result, moved);
}

// May move fewer bytes than given. After WantsInput or WantsOutput, the same bytes must be offered
// again.
Channel::Outcome TlsChannel::TryWrite(const char* data, std::size_t size) {
    ERR_clear_error();
    std::size_t moved = 0;
    const int result = SSL_write_ex(ssl_, data, size, &moved);
    return OutcomeOf(result, moved);
}

void TlsChannel::Close() {
    ERR_clear_error();
    // SSL_shutdown is an error during a handshake. It is called once, so the server's own closing
    // message is not awaited.
    if (SSL_is_init_finished(ssl_)) SSL_shutdown(ssl_);
    ERR_clear_error();
}

}
