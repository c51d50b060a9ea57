/*
 * Gives mail jobs their logins, error reports and bookkeeping of send requests. A login is looked
 * for among those just typed, then in the cache, then in the account's settings. What the user
 * types in AskLogin stays provisional until the server judges it: OnLoginAccepted moves it to the
 * cache and perhaps the settings, while FailToConnect drops it after a refusal. SettleRequests is
 * the common end for sending jobs, including those that stop before looking at the Outbox.
 */
#include "net/transfer/MailJob.h"

#include <cctype>
#include <set>

#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/transfer/TextNames.h"
#include "store/accounts/NtlmTrust.h"
#include "store/outbox/Outgoing.h"

namespace mailer {

MailJob::MailJob(const TransferContext& context, Ref<TUser> account, LogCategory category)
    : TMailConnectionCentreTask(account->Number(), account->GetName()),
      context_(context),
      account_(std::move(account)),
      category_(category) {}

net::ConnectionOptions MailJob::ConnectTo(std::string host, std::int32_t port, std::string_view protocol,
                                          std::stop_token stop) {
    auto options = MakeConnectionOptions(context_.network, {std::move(host), port, &*account_, protocol},
                                         std::move(stop));
    // The connection reports its events to this job, which must therefore outlive it.
    options.events = this;
    return options;
}

net::Security MailJob::SecurityOf(std::int32_t stored) {
    // The stored number may match no enumerator, so it is compared with the two encrypted kinds
    // before use.
    const auto security = static_cast<net::Security>(stored);
    const bool known = security == net::Security::StartTls || security == net::Security::Tls;
    return known ? security : net::Security::Plain;
}

bool MailJob::RevealsPassword(net::LoginProtocol protocol) const {
    if (SecurityOf(account_->Get(AccountProperty::ReceiveConnection)) != net::Security::Plain ||
        account_->Get(AccountProperty::PlainLoginAllowed))
        return false;
    const auto method = net::LoginMethod(account_->Get(AccountProperty::AuthMethod));
    const net::LoginMechanism* mechanism = net::FindMechanism(protocol, method);
    const bool isTrusted = method == net::LoginMethod::Ntlm && account_->Get(AccountProperty::NtlmTrusted);
    // A method without a known mechanism counts as revealing the password. NTLM also passes if the
    // account has been marked as trusting it.
    return !mechanism || (!mechanism->protectsPassword && !isTrusted);
}

net::Login MailJob::MailboxLogin() const {
    if (auto typed = TypedLogin()) return std::move(*typed);
    if (auto cached = context_.cachedLogins->Find(*account_)) return std::move(*cached);
    return {account_->GetUserName(),
            account_->Get(AccountProperty::AskPassword) ? "" : account_->GetPassword()};
}

void MailJob::Log(LogLevel level, const std::string& text, LogMark mark) {
    PostLogEvent(
        {context_.clock.NowSeconds(), Account(), AccountName(), Number(), level, category_, text, mark});
}

void MailJob::Fail(const Error& error) {
    // The error is set before the state, so whoever sees the job ended also finds the reason.
    SetStatus([&](JobStatus& status) { status.error = error.text; });
    SetState(JobState::EndedEarly);
}

void MailJob::LogAndFail(const Error& error) {
    Log(LogLevel::Error, error.text);
    Fail(error);
}

void MailJob::NoteLogin(const Status& opened, const std::stop_token& stop) {
    // A check that starts by itself tries a password that has worked before without asking. The server may
    // have refused it by mistake.
    const bool asksNothing = category_ == LogCategory::Fetch && !usesToken_ &&
                             !account_->Get(AccountProperty::NewPasswordPending) &&
                             !MailboxLogin().password.empty();
    // An aborted job may end with Cancelled too, so a requested stop is not taken for the user's
    // refusal. A false value is passed on as well, which clears an earlier mark.
    const bool isCancelled =
        !opened && opened.error().kind == ErrorKind::Cancelled && !stop.stop_requested() && !asksNothing;
    context_.cachedLogins->NoteCancelled(*account_, category_, isCancelled);
}

bool MailJob::NeedsUser(const Error& error) {
    return error.kind == ErrorKind::Cancelled || error.kind == ErrorKind::WrongKey ||
           error.kind == ErrorKind::NoAccess;
}

void MailJob::FailToConnect(const Error& error) {
    // A refused login must leave both places, or MailboxLogin would offer it again at the next
    // attempt.
    if (error.kind == ErrorKind::WrongKey) {
        context_.cachedLogins->Forget(*account_);
        context_.cachedLogins->ForgetTyped(*account_, LoginPlace());
    }
    const auto advice = [&]() -> std::string {
        switch (error.kind) {
            case ErrorKind::Cancelled:
            case ErrorKind::NoAccess: // to a token
            case ErrorKind::Busy:
                return {};
            case ErrorKind::WrongKey:
                return GetLng(usesToken_ ? NamedText::AdviceTokenPassword : NamedText::AdvicePassword);
            case ErrorKind::Refused:
            case ErrorKind::Invalid:
                return GetLng(NamedText::AdviceServer);
            default:
                return GetLng(NamedText::AdviceOnline);
        }
    }();
    std::string text = error.text;
    if (!advice.empty()) {
        // The system's own words, such as "Connection refused", have no full stop.
        if (!text.empty() && std::isalnum(static_cast<unsigned char>(text.back()))) text += '.';
        text += " " + advice;
    }
    Fail(Error(error.kind, text));
}

void MailJob::KeepLogin(const net::Login& login) {
    account_->SetUserName(login.user);
    account_->SetPassword(login.password);
    // While this is set, NoteLogin does not assume that an automatic check asks nothing.
    account_->Set(AccountProperty::NewPasswordPending, true);
    if (auto saved = account_->SaveSettings(); !saved) Log(LogLevel::Error, saved.error().text);
}

// Example: the queue is {4, 5}, 5 is unsent and may be retried, and 7 is a queued message
// requested in an earlier run. All three are settled if `notSent` succeeds. If it returns false,
// the requests for 5 and 7 stay and just that for 4 is removed.
void MailJob::SettleRequests(const Ref<FolderHandle>& outbox, const std::vector<MessageNumber>& queue,
                             std::vector<UnsentMessage> unsent) {
    // After a cancellation the entries keep nothing but their numbers: an empty reason, and no
    // retry.
    if (IsCancelled())
        for (UnsentMessage& message : unsent) message = {.number = message.number};
    std::set<MessageNumber> settled(queue.begin(), queue.end());
    for (const auto& [number, from] : context_.sendRequests->List(*account_)) {
        if (settled.contains(number)) continue;
        const auto record = outbox->OpenBase()->GetRecord(number);
        // A request whose message is gone or no longer queued falls through and is settled without
        // being reported.
        const bool isQueued = record && GetOutgoingState(*record) == OutgoingState::Queued;
        if (isQueued && from == SendRequests::From::ThisRun) continue; // Another job will take it.
        if (isQueued) unsent.push_back({.number = number, .mayRetry = true});
        settled.insert(number);
    }
    // What could not be noted keeps its request, so the wish to send it is not lost. Messages that
    // may not be retried are settled regardless.
    if (!unsent.empty() && context_.notSent && !context_.notSent(outbox, unsent))
        for (const UnsentMessage& message : unsent)
            if (message.mayRetry) settled.erase(message.number);
    context_.sendRequests->Remove(*account_, {settled.begin(), settled.end()});
}

void MailJob::DropRequests(const Ref<FolderHandle>& outbox, std::vector<MessageNumber> numbers) {
    if (numbers.empty())
        for (const auto& [number, from] : context_.sendRequests->List(*account_)) numbers.push_back(number);
    std::vector<UnsentMessage> unsent;
    for (const MessageNumber number : numbers) unsent.push_back({.number = number});
    // The same numbers serve as queue and as unsent messages. As none may be retried, their
    // requests end even if `notSent` returns false.
    SettleRequests(outbox, numbers, std::move(unsent));
}

void MailJob::OnStatus(const std::string& text) {
    SetStatus([&](JobStatus& status) { status.text = text; });
}

std::optional<net::Login> MailJob::AskLogin(const net::Login& known, const std::string& refusal) {
    const auto answer = context_.askLogin ? context_.askLogin({.account = *account_,
                                                               .task = GetStatus().name,
                                                               .server = LoginHost(),
                                                               .known = known,
                                                               .refusal = refusal})
                                          : std::nullopt;
    // The old logins go once the dialog has returned, even if the user cancelled it. The cached
    // one goes only after a refusal, since otherwise nothing speaks against it.
    if (!refusal.empty()) context_.cachedLogins->Forget(*account_);
    context_.cachedLogins->ForgetTyped(*account_, LoginPlace());
    if (!answer) return std::nullopt;
    context_.cachedLogins->KeepTyped(*account_, LoginPlace(), {answer->login, answer->remember});
    return answer->login;
}

void MailJob::OnLoginAccepted(const net::Login& login) {
    // The key contains the stored user and password, which KeepLogin may overwrite, so it is taken
    // before that.
    const std::string place = LoginPlace();
    const auto typed = context_.cachedLogins->FindTyped(*account_, place);
    // A login that was not typed, or differs from the typed one, needs no storing.
    if (!typed || typed->login.user != login.user || typed->login.password != login.password) return;
    context_.cachedLogins->ForgetTyped(*account_, place);
    // The cache lets later jobs use the login even if the user did not want it remembered. Jobs
    // with a login of their own must not put it there, because MailboxLogin would return it.
    if (UsesMailboxLogin()) context_.cachedLogins->Keep(*account_, login);
    if (typed->remember && !account_->Get(AccountProperty::AskPassword)) KeepLogin(login);
    if (!UsesMailboxLogin() || MailboxLogin().password.empty()) return;
    for (const LogCategory jobs : {LogCategory::Fetch, LogCategory::Send}) // They need no question now.
        context_.cachedLogins->NoteCancelled(*account_, jobs, false);
}

std::string MailJob::LoginPlace() const {
    // A changed server, user or password gives another key, so a login typed for the old settings
    // is no longer found.
    return DigestOf(account_->Get(AccountProperty::MailServer),
                    {account_->GetUserName(), account_->GetPassword()});
}

std::string MailJob::DigestOf(const std::string& server, const net::Login& stored) {
    // The zero bytes keep the fields apart: user "ab" with password "c" must not give the same
    // digest as "a" with "bc".
    std::string all = server + '\0' + stored.user + '\0' + stored.password;
    std::string digest = crypto::Hash(crypto::HashKind::Sha256, all);
    // The joined string holds the password in the clear, so it is erased as soon as the digest
    // exists.
    Wipe(all);
    return digest;
}

std::optional<net::Login> MailJob::TypedLogin() const {
    auto typed = context_.cachedLogins->FindTyped(*account_, LoginPlace());
    return typed ? std::optional(std::move(typed->login)) : std::nullopt;
}

}
