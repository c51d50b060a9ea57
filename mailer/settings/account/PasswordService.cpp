/*
 * Speaks a line-based password protocol: greeting, STARTTLS, one PASSWORD command, quit. Each step
 * runs only if the one before it succeeded, and the error text depends on how far the exchange
 * got: not yet encrypted, refused afterwards, or sent without an answer that settles the outcome.
 */
#include "settings/account/PasswordService.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "crypto/MasterKey.h"
#include "settings/account/TextNames.h"

namespace mailer {

namespace {

constexpr std::size_t kMaxReply = 1024;

// A refusal has the kind Refused. Its text is dropped, because a server may echo the passwords in it.
Status ReadOk(net::Connection& connection) {
    const auto reply = connection.ReadLine(kMaxReply);
    if (!reply) return reply.error();
    // The first word alone decides, in upper or lower case: "ok hello" passes, "OKAY" counts as a
    // refusal.
    if (ToUpperAscii(reply->substr(0, reply->find(' '))) == "OK") return {};
    return Error(ErrorKind::Refused, {});
}

Error Explained(const Error& error, TextId text) { return Error(error.kind, GetLng(text), error.text); }

bool HasControlCharacter(std::string_view text) {
    // As signed char, the bytes of UTF-8 letters could be negative and would count as below ' '.
    return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

}

Status ChangeServerPassword(net::ConnectionOptions options, const PasswordChange& change,
                            const std::function<void(TextId)>& onStatus) {
    // A NUL would shift the fields of the command below, and a line break would end it early.
    for (const std::string* field : {&change.authUser, &change.password, &change.user, &change.newPassword})
        if (HasControlCharacter(*field))
            return Error(ErrorKind::Invalid, GetLng(NamedText::AcctControlCharacters));

    options.tls = false;
    options.log = nullptr;
    net::Connection connection(std::move(options));
    Status done = connection.Open();
    if (done) done = ReadOk(connection);
    if (done) {
        onStatus(Text::LoggingOnToServerStatus);
        done = connection.WriteLine("STARTTLS");
    }
    if (done) done = ReadOk(connection);
    if (done) done = connection.StartTls();
    if (!done) return Explained(done.error(), Text::CouldNotConnectToThe);

    onStatus(Text::ChangingThePassword);
    // For the login "ann", the same mailbox, "old" and "new", the fields are ann, NUL, NUL, old,
    // NUL, new. The empty second field stands for the login's own mailbox.
    std::string command = "PASSWORD (mail) " + change.authUser + '\0' +
                          (change.user == change.authUser ? "" : change.user) + '\0' + change.password +
                          '\0' + change.newPassword + "\r\n";
    done = connection.Write(command);
    Wipe(command);
    if (done) done = ReadOk(connection);
    if (!done && done.error().kind == ErrorKind::Refused)
        return Explained(done.error(), Text::ServerCannotLogYouOn);
    if (!done) return Explained(done.error(), NamedText::AcctChangeNotConfirmed);

    // The password has changed, whatever happens from here on.
    onStatus(Text::LoggingOffFromServerStatus);
    connection.SetSilence(std::chrono::seconds(2));
    if (connection.WriteLine("quit")) (void)connection.ReadLine(kMaxReply);
    return {};
}

}
