/*
 * Sends the queued messages of one Outbox over SMTP and files the outcome of each. Run() lists the
 * queue and takes each message through Prepare(), which claims and composes it, and Send(), which
 * hands its pieces to the session. The session is opened for the first message that is ready, and
 * replaced after a break or too many refusals. Send() leaves its verdict on the connection in
 * hangUps_, sessionProblem_ and mayRetrySession_, from which Run() decides whether to go on.
 * Messages that have reached nobody are gathered in unsent_ for SettleRequests().
 */
#include "net/transfer/SmtpJob.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "net/biometrics/BioApi.h"
#include "net/biometrics/BioLogin.h"
#include "net/transfer/OutboxFiler.h"
#include "net/transfer/OutgoingMessage.h"
#include "net/transfer/ServerOutbox.h"
#include "net/transfer/TextNames.h"
#include "net/transfer/TokenLogin.h"
#include "net/transfer/TransferRules.h"

namespace mailer {

namespace {

constexpr std::uint32_t kNotQueued = MessageFlag::Deleted | MessageFlag::Parked;
// Servers end a connection in which they refuse too much, and the messages after that would never leave.
constexpr int kMostRefusals = 8;
// A single message may break the connection. If the next one does so, too, the server or the network does.
constexpr int kMostHangUps = 2;
// Large messages take long. Meanwhile, the user may delete the next ones on another device.
constexpr std::chrono::seconds kLongestUnlisted(5);

bool WantsBiometrics(const TDataContainer& server) {
    return server.Get(AccountProperty::ReceiveBioLogin) || server.Get(AccountProperty::SmtpBioOption);
}

// Reads a message for the session, and calls `atEnd` just before the dot that hands it to the server.
class LeavingText final : public InputStream {
public:
    LeavingText(std::shared_ptr<const ByteFile> file, ProgressMeter& progress, std::function<Status()> atEnd)
        : text_(std::move(file)), progress_(progress), atEnd_(std::move(atEnd)) {}
    // Reading also drives the progress: with blocks of 4096, 4096 and 100 bytes, the four calls
    // advance it by 0, 4096, 4096 and 100, so a block counts once the next one is asked for.
    Result<std::size_t> Read(char* data, std::size_t size) override {
        progress_.Advance(std::exchange(previous_, 0)); // The session asks again once it has sent a block.
        const auto got = text_.Read(data, size);
        if (got) previous_ = *got;
        if (!got || *got != 0 || !atEnd_) return got;
        // Taking the function out first makes it run once, even if the end is read again. If it
        // fails, the session gets an error instead of the end of the text.
        if (auto noted = std::exchange(atEnd_, nullptr)(); !noted) return noted.error();
        return got;
    }

private:
    FileInput text_;
    ProgressMeter& progress_;
    std::function<Status()> atEnd_;
    std::size_t previous_ = 0;
};

}

// An empty `numbers` stands for all that is queued when Run() looks, which may be more than when
// the job was made.
SmtpJob::SmtpJob(const TransferContext& context, Ref<TUser> account, Folders folders,
                 std::vector<MessageNumber> numbers, Route route)
    : MailJob(context, std::move(account), LogCategory::Send),
      folders_(std::move(folders)),
      numbers_(std::move(numbers)),
      route_(std::move(route)) {
    SetStatus([&](JobStatus& status) {
        status.name = Describe();
        status.server = SmtpJob::LoginHost() + " / SMTP";
    });
}

std::string SmtpJob::Describe() const {
    if (numbers_.empty()) return FormatText(Text::SendAllQueuedMessages, AccountName());
    return FormatText(numbers_.size() == 1 ? NamedText::SendOneMessage : Text::SendMessages, AccountName(),
                      numbers_.size());
}

// Run() then opens no session. It opens and finishes the filer, and reports `forLater` as unsent
// but worth another try.
std::shared_ptr<SmtpJob> SmtpJob::MakeSettling(const TransferContext& context, Ref<TUser> account,
                                               Folders folders, std::vector<MessageNumber> forLater) {
    auto job =
        std::make_shared<SmtpJob>(context, std::move(account), std::move(folders), std::move(forLater));
    job->onlySettles_ = true;
    return job;
}

// Jobs of other accounts do not matter here. Duplicate means that `other` does the work of this
// job, and Wait that this one has to begin later.
Conflict SmtpJob::ConflictWith(TMailConnectionCentreTask& other) {
    if (const auto* check = dynamic_cast<Pop3Job*>(&other)) {
        // With this setting, the server wants a POP login first, so sending waits until a check of
        // the same account has logged in.
        const bool needed =
            check->Account() == Account() && ServerSettings().Get(AccountProperty::PopBeforeSmtp);
        return needed && !check->LoggedIn() ? Conflict::Wait : Conflict::None;
    }
    auto* sending = dynamic_cast<SmtpJob*>(&other);
    if (!sending || sending->Account() != Account()) return Conflict::None;
    if (onlySettles_ && sending->onlySettles_)
        return sending->numbers_ == numbers_ ? Conflict::Duplicate : Conflict::Wait;
    if (sending->route_.index != route_.index || sending->route_.conditions != route_.conditions)
        return Conflict::Wait;
    // One that has not begun takes what the Outbox will hold then; one that has begun knows nothing of new
    // messages.
    const bool isWaiting = sending->State() == JobState::Queued && !sending->onlySettles_;
    const bool takesAll = isWaiting && sending->numbers_.empty();
    // all_of is true for an empty list, so without the first test a job for the whole Outbox would
    // pass as covered by one that sends a single message.
    const bool holdsMine = !numbers_.empty() && !sending->onlySettles_ &&
                           std::all_of(numbers_.begin(), numbers_.end(), [&](MessageNumber number) {
                               return std::find(sending->numbers_.begin(), sending->numbers_.end(), number) !=
                                      sending->numbers_.end();
                           });
    if (takesAll || holdsMine) return Conflict::Duplicate;
    // Only a waiting job can still be extended, and a job for the whole Outbox has no numbers to
    // hand over. Otherwise the lists are joined: if `other` waits with 4 and this job has 5,
    // `other` sends both.
    if (!isWaiting || onlySettles_ || numbers_.empty()) return Conflict::Wait;
    // A rule may pass on hundreds of messages, one by one. They share a connection.
    sending->Take(numbers_);
    return Conflict::Duplicate;
}

// Run() goes through numbers_ once, so this is for a job that is still queued. The name in the
// status depends on how many messages there are and has to be made anew.
void SmtpJob::Take(const std::vector<MessageNumber>& numbers) {
    for (const MessageNumber number : numbers)
        if (std::ranges::find(numbers_, number) == numbers_.end()) numbers_.push_back(number);
    SetStatus([this](JobStatus& status) { status.name = Describe(); });
}

// Returns a copy of the account's settings in which the route's server, if there is one, has
// replaced the account's own. Read host, port and login from here, because account_ has those of
// its own server.
TDataContainer SmtpJob::ServerSettings() const {
    TDataContainer settings = account_->GetSettings();
    if (route_.server) route_.server->StoreTo(settings, TSmtpServer::kAccountsOwn);
    return settings;
}

bool SmtpJob::UsesMailboxLogin() const { return !ServerSettings().Get(AccountProperty::SmtpOwnLogin); }

net::Login SmtpJob::OwnLogin(const TDataContainer& server) const {
    return {server.Get(AccountProperty::SmtpUser),
            account_->Context().secrets.Open(server.Get(AccountProperty::SmtpPassword)).ValueOr({})};
}

// For a login of its own, the digest covers host, user and password, so the place changes with
// them. Options() relies on this to drop an accepted login once the stored one has changed.
std::string SmtpJob::LoginPlace() const {
    const TDataContainer server = ServerSettings();
    return server.Get(AccountProperty::SmtpOwnLogin)
               ? DigestOf(server.Get(AccountProperty::SmtpHost), OwnLogin(server))
               : MailJob::LoginPlace();
}

net::SmtpOptions SmtpJob::Options(std::stop_token stop) {
    const TDataContainer server = ServerSettings();
    net::SmtpOptions options;
    options.security = SecurityOf(server.Get(AccountProperty::SendConnection));
    const std::int32_t port = server.Get(options.security == net::Security::Tls ? AccountProperty::SmtpTlsPort
                                                                                : AccountProperty::SmtpPort);
    options.connection = ConnectTo(server.Get(AccountProperty::SmtpHost), port, "SMTP", stop);
    options.authenticate = server.Get(AccountProperty::SmtpAuth);
    const bool own = server.Get(AccountProperty::SmtpOwnLogin);
    options.allowsPlainLogin = account_->Get(AccountProperty::PlainLoginAllowed);
    options.onlySecureMethods =
        server.Get(own ? AccountProperty::SmtpSecureAuthOwn : AccountProperty::SmtpSecureAuthMailbox);
    // Later choices win: a typed login replaces the stored one, and one that a server has already
    // accepted in this job replaces both. For a mailbox login, a token then supplies the password,
    // and the one for sending also its own user name.
    options.login = own ? TypedLogin().value_or(OwnLogin(server)) : MailboxLogin();
    if (acceptedPlace_ == LoginHost() + LoginPlace())
        options.login = {accepted_.user, account_->Context().secrets.Open(accepted_.password).ValueOr({})};
    if (!own && server.Get(AccountProperty::SmtpKeyTokenAuth)) {
        options.login.user = server.Get(AccountProperty::SmtpTokenUser);
        options.readTokenPassword = TokenLogin::Sending(server).Reader(stop);
    } else if (!own && account_->Get(AccountProperty::AuthMethod) == int(net::LoginMethod::TokenCramMd5)) {
        options.readTokenPassword = TokenLogin::Receiving(server, account_->Context().secrets).Reader(stop);
    }
    usesToken_ = bool(options.readTokenPassword);
    if (WantsBiometrics(server) && net::LoadBioApi()) {
        const auto& reader = server.Get(AccountProperty::SmtpBioOption)
                                 ? AccountProperty::SmtpBioReaderName
                                 : AccountProperty::ReceiveBioReaderName;
        const bool keeps = server.Get(AccountProperty::SmtpBio);
        options.biometrics = std::make_shared<net::BioLogin>(net::BioLogin{
            server.Get(reader), Account(),
            std::chrono::minutes(keeps ? server.Get(AccountProperty::SmtpBioCacheTime) : 0), context_.clock});
    }
    options.prompt = this;
    options.ntlmLevel = account_->Get(AccountProperty::NtlmLevel);
    return options;
}

// The login goes back to where it came from: the mailbox, the server of the route or the account's
// own server. A failure to save it is logged, and sending goes on.
void SmtpJob::KeepLogin(const net::Login& login) {
    if (UsesMailboxLogin()) return MailJob::KeepLogin(login);
    if (route_.server) {
        std::vector<TSmtpServer> servers = GetSmtpServers(*account_);
        for (TSmtpServer& server : servers) {
            // The list is read anew, so the route's server is found by its host and old user name.
            // Several entries with the same pair all get the new login, and if none matches, the
            // list stays as it is.
            if (server.Get(TSmtpServer::kHost) != route_.server->Get(TSmtpServer::kHost) ||
                server.Get(TSmtpServer::kUser) != route_.server->Get(TSmtpServer::kUser))
                continue;
            server.Set(TSmtpServer::kUser, login.user);
            server.Set(TSmtpServer::kPassword, account_->Context().secrets.Seal(login.password));
        }
        SetSmtpServers(*account_, servers);
    } else {
        account_->Set(AccountProperty::SmtpUser, login.user);
        account_->SetSmtpPassword(login.password);
    }
    if (auto saved = account_->SaveSettings(); !saved) Log(LogLevel::Error, saved.error().text);
}

void SmtpJob::OnLoginAccepted(const net::Login& login) {
    MailJob::OnLoginAccepted(login); // This may store it.
    // The place is taken after the login may have been stored, because storing changes the digest
    // in LoginPlace(). Taken before, it would no longer match in Options(), and a second session
    // could not fall back on accepted_.
    accepted_ = {login.user, account_->Context().secrets.Seal(login.password)};
    acceptedPlace_ = LoginHost() + LoginPlace();
}

// A missing POP login stops the job before it connects. Missing biometrics only give a warning,
// and Options() then leaves them out.
Status SmtpJob::CheckPreconditions() {
    const TDataContainer server = ServerSettings();
    if (server.Get(AccountProperty::PopBeforeSmtp) &&
        !context_.popLogins->IsValid(Account(), context_.clock.Steady()))
        return Error(GetLng(NamedText::LogPopFirstFailed));
    if (WantsBiometrics(server) && !net::LoadBioApi())
        Log(LogLevel::Warning, GetLng(NamedText::LogNoBiometrics));
    return {};
}

Result<std::vector<MessageRecord>> SmtpJob::FindQueued() {
    std::vector<MessageRecord> records;
    const auto walked =
        folders_.outbox->OpenBase()->ForEach({.exclude = kNotQueued}, [&](const MessageRow& row) {
            const MessageNumber number = row.Record().number;
            if ((numbers_.empty() || std::ranges::find(numbers_, number) != numbers_.end()) &&
                !OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Editor, *folders_.outbox, number))
                records.push_back(row.Record());
            return true;
        });
    if (!walked) return walked.error();
    if (!route_.conditions.empty())
        std::erase_if(records, [&](const MessageRecord& record) {
            const Result<std::size_t> match =
                context_.rules->FindFirstMatch(route_.conditions, folders_.outbox, record.number);
            // Route n takes what matches condition n first, and the route after the last condition
            // takes the rest. With two conditions, that is route 2. If matching fails, it keeps
            // the message so that Prepare() can report it without sending, while routes 0 and 1
            // drop it. So the message is reported once and not three times.
            const bool isUndecided = !match && route_.index == route_.conditions.size();
            if (isUndecided)
                undecided_[record.number] = FormatText(NamedText::SendServerUndecided, match.error().text);
            return !isUndecided && (!match || *match != route_.index);
        });
    // Those that broke a connection in this run go last, and the rest keep their order: 1, 2, 3
    // becomes 2, 3, 1 if 1 broke it.
    std::ranges::stable_partition(records, [this](const MessageRecord& record) {
        return !context_.sendRequests->HasBroken(*account_, record.number);
    });
    return records;
}

void SmtpJob::NoteProblem(const std::string& text) {
    // The first problem stays, and Run() ends the job as EndedEarly because of it. The status is
    // set in either case, so that those who watch it learn of later failures, too.
    SetStatus([&](JobStatus& status) {
        if (status.error.empty()) status.error = text;
    });
}

void SmtpJob::NoteProblem(MessageNumber number, SendFailure failure, OutboxFiler& filer) {
    filer.Return(); // The editor may go on with the message at once.
    const std::string reason = failure.reason;
    NoteFailure(number, std::move(failure)); // Those who wait for it look when the job's status changes.
    NoteProblem(reason);
}

// NotFound means that the message is gone. After other errors it counts as queued, so that
// Prepare() goes on to read it and can report what is wrong.
bool SmtpJob::IsQueued(MessageNumber number) const {
    const auto record = folders_.outbox->OpenBase()->GetRecord(number);
    return record ? !record->Is(kNotQueued) : record.error().kind != ErrorKind::NotFound;
}

std::optional<OutgoingMessage> SmtpJob::Prepare(MessageNumber number, OutboxFiler& filer) {
    OnStatus(GetLng(Text::ComposingMessage));
    // The claim comes before the look at the flags, or an editor could change the message in
    // between. The early returns need not give it back, as Run() calls Return() after each
    // message.
    if (!filer.Take(number)) return std::nullopt;
    // The user may have parked or deleted the message while earlier ones were being sent.
    if (!IsQueued(number)) return std::nullopt;
    if (const auto undecided = undecided_.find(number); undecided != undecided_.end()) {
        Log(LogLevel::Error, undecided->second);
        NoteProblem(number, {.reason = undecided->second}, filer);
        return std::nullopt;
    }
    const auto stored = folders_.outbox->OpenBase()->GetMessage(number);
    if (stored && !(*stored)->record.Complete()) folders_.outbox->FetchBodies({&number, 1});
    bool lacksProtection = false;
    auto message = stored ? PrepareOutgoing(context_, *account_, *folders_.outbox, **stored,
                                            folders_.attachments, lacksProtection)
                          : stored.error();
    if (message) return std::move(*message);

    const Error& error = message.error();
    Log(LogLevel::Error, error.text);
    if (!error.detail.empty()) Log(LogLevel::Warning, error.detail);
    // A refused message is parked with the reason, so that it does not fail again at each attempt.
    // After other errors it stays queued.
    if (error.kind == ErrorKind::Refused)
        filer.NoteKept(number, {.setFlags = MessageFlag::Parked}, error.text);
    NoteProblem(number, {.reason = error.detail.empty() ? error.text : error.text + ": " + error.detail},
                filer);
    // An editor can open the message only now that this job no longer holds it.
    if (lacksProtection && context_.needsProtection)
        context_.needsProtection(folders_.outbox->FolderNumber(), number);
    return std::nullopt;
}

net::SmtpReport SmtpJob::SendPiece(net::TSmtpSession& session, const OutgoingMessage& message,
                                   std::size_t index, const std::vector<std::string>& recipients,
                                   OutboxFiler& filer) {
    const auto file = message.OpenPiece(index);
    if (!file) {
        Log(LogLevel::Error, file.error().text);
        return {{}, file.error()};
    }
    // Each call makes a new stream with its own end, so NoteLeaving() runs just before the dot of
    // each piece.
    const auto open = [&]() -> Result<std::unique_ptr<InputStream>> {
        return std::unique_ptr<InputStream>(std::make_unique<LeavingText>(
            *file, progress_, [&] { return filer.NoteLeaving(message.number); }));
    };
    return session.Send({.sender = message.envelope.sender,
                         .recipients = recipients,
                         .size = (*file)->Size().ValueOr(0),
                         .eightBit = message.eightBit,
                         .deliveryStatus = message.deliveryStatus,
                         .open = open});
}

// Works through the pieces while `reached` shrinks to the recipients that have all of them so far.
// With a, b and c, and c refused for the first piece, the second goes to a and b. Afterwards the
// message is noted as delivered, or it stays in the Outbox with what is known about it.
void SmtpJob::Send(net::TSmtpSession& session, const OutgoingMessage& message, OutboxFiler& filer) {
    using Outcome = net::SmtpReport::State;
    // Each piece goes to the recipients that have received all earlier ones.
    std::vector<std::string> reached = message.envelope.recipients, notes;
    SendFailure failure{.mayHaveArrived = !message.served.empty()};
    bool failed = false, mayRetry = false, isInDoubt = false, wasStopped = false;
    for (std::size_t index = 0; index < message.PieceCount() && !reached.empty(); ++index) {
        // After a break, the next piece gets an empty report, which delivers to nobody and so ends
        // the loop.
        const net::SmtpReport report =
            session.IsAlive() ? SendPiece(session, message, index, reached, filer) : net::SmtpReport();
        const std::size_t before = std::exchange(reached, report.With(Outcome::Delivered)).size();
        if (reached.size() == before) continue;
        failed = true;
        if (report.needsLogin) mayRetrySession_ = false;
        wasStopped |= report.problem && report.problem->kind == ErrorKind::Cancelled;
        // The kind Busy means that the server wants to be asked again later.
        mayRetry = !report.problem ||
                   (report.problem->kind != ErrorKind::Refused && report.problem->kind != ErrorKind::Invalid);
        const auto refused = report.With(Outcome::Refused), unknown = report.With(Outcome::Unknown);
        isInDoubt |= !unknown.empty();
        if (report.problem && failure.reason.empty()) {
            if (!refused.empty())
                failure.reason =
                    FormatText(NamedText::SendRefusedAddresses, "<" + Join(refused, ">, <") + ">") + " ";
            failure.reason += report.problem->text;
        }
        failure.refused.insert(failure.refused.end(), refused.begin(), refused.end());
        failure.mayHaveArrived |= index > 0 || !reached.empty() || !unknown.empty();
        if (!unknown.empty()) notes.push_back(FormatText(NamedText::SendNoteUnknown, Join(unknown, ", ")));
        // `index` is also the number of pieces that arrived before this one: a failure at index 2
        // of 5 means that some recipients have received only 2 parts.
        if (index > 0) notes.push_back(FormatText(NamedText::SendNotePieces, index, message.PieceCount()));
    }
    // After a break that leaves the message in doubt, no other one is risked.
    hangUps_ = failed && !session.IsAlive() && !isInDoubt && mayRetrySession_ ? hangUps_ + 1 : 0;
    if (hangUps_ > 0) context_.sendRequests->NoteBreak(*account_, message.number);
    const auto withNames = [&](const std::vector<std::string>& addresses) {
        std::vector<NameAndAddress> recipients;
        for (const std::string& address : addresses) {
            const auto name = message.envelope.names.find(address);
            recipients.push_back({name == message.envelope.names.end() ? "" : name->second, address});
        }
        return recipients;
    };
    if (context_.delivered && !reached.empty()) context_.delivered(*account_, withNames(reached));
    if (!failed) {
        ++sent_;
        std::vector<std::string> everyone = message.served;
        everyone.insert(everyone.end(), reached.begin(), reached.end());
        return filer.NoteDelivered({.number = message.number,
                                    .recipients = Join(reached, ", "),
                                    .size = message.size,
                                    .everyone = withNames(everyone)});
    }

    MessageValues values;
    const bool isOnServer = folders_.outbox->IsServerFolder();
    // Every note so far means that a second attempt could deliver something twice, so the user must decide.
    // The same holds if the Outbox cannot remember who has the message.
    if (!notes.empty() || (isOnServer && !reached.empty())) {
        values.setFlags = MessageFlag::Parked;
        values.setExtendedFlags = ExtendedFlag::MayHaveArrived;
    }
    // This note is added after the decision to park, because on its own it is no reason for it. A
    // local Outbox keeps those served in serverId, together with the earlier ones, so the message
    // can stay queued for the others.
    if (!reached.empty()) {
        notes.push_back(FormatText(NamedText::SendNoteServed, Join(reached, ", ")));
        reached.insert(reached.begin(), message.served.begin(), message.served.end());
        if (!isOnServer) values.serverId = ServedRecipientsId(reached);
    }
    // This has to come before `values` is moved away. If the message may have arrived, the stop
    // counts only when MayHaveArrived is set with it.
    failure.wasStopped = wasStopped && (!failure.mayHaveArrived || values.setExtendedFlags != 0);
    filer.NoteKept(message.number, std::move(values), Join(notes, "\n"));
    if (!failure.mayHaveArrived) unsent_.push_back({message.number, failure.reason, mayRetry});
    if (!session.IsAlive()) sessionProblem_ = failure.reason;
    NoteProblem(message.number, std::move(failure), filer);
}

void SmtpJob::Run(std::stop_token stop) {
    OutboxFiler filer(context_, *account_, folders_.outbox, folders_.sent,
                      std::bind_front(&SmtpJob::Log, this), stop);
    if (context_.filesSentMail && folders_.sent->IsServerFolder() &&
        context_.filesSentMail(ServerSettings().Get(AccountProperty::SmtpHost),
                               account_->Get(AccountProperty::MailServer)))
        filer.ExpectServerCopies();
    filer.onWaiting = [this](bool isWaiting) {
        isLingering_ = isWaiting;
        SetStatus([](JobStatus&) {}); // Those who show the job look again.
    };
    if (auto opened = filer.Open(); !opened) return LogAndFail(opened.error());
    if (onlySettles_) {
        filer.Finish();
        for (const MessageNumber number : numbers_) unsent_.push_back({.number = number, .mayRetry = true});
        SettleRequests(folders_.outbox, numbers_, unsent_);
        return SetState(JobState::Finished);
    }
    const auto queued = FindQueued();
    if (!queued) return LogAndFail(queued.error());
    std::vector<MessageNumber> numbers;
    for (const MessageRecord& record : *queued) numbers.push_back(record.number);
    // From here on, FindFailure() applies the job's error to these messages and no others.
    SetQueue({numbers.begin(), numbers.end()});
    if (queued->empty() && !route_.conditions.empty()) return SetState(JobState::Finished);
    if (auto ready = CheckPreconditions(); !ready) {
        const bool mayRetry = stop.stop_requested() || context_.popLogins->MayRetry(Account());
        for (const MessageNumber number : numbers) unsent_.push_back({number, ready.error().text, mayRetry});
        SettleRequests(folders_.outbox, numbers, unsent_);
        return LogAndFail(ready.error());
    }
    Log(LogLevel::Information, FormatText(NamedText::LogSendingQueue, queued->size()));
    std::uint64_t bytes = 0;
    for (const MessageRecord& record : *queued) bytes += record.size;
    progress_.Expect(queued->size(), bytes);

    std::optional<net::TSmtpSession> session; // Opened for the first message that can be sent.
    platform::SteadyTime listed{};            // When the Outbox was last compared with its server.
    bool isOver = false;
    int refusals = 0; // in this session
    for (const MessageRecord& record : *queued) {
        const bool hasEnded = session && !session->IsAlive();
        // Once true, this stays true, and the messages left are noted without being tried. A
        // session that has ended is no obstacle after a single break, where hangUps_ is 1.
        isOver |= stop.stop_requested() || endSoon_ || filer.HasFailed() ||
                  (hasEnded && (hangUps_ == 0 || hangUps_ >= kMostHangUps));
        if (isOver) {
            const bool wasStopped = (stop.stop_requested() || endSoon_) && mayRetrySession_;
            NoteFailure(record.number,
                        {.reason = sessionProblem_, .wasStopped = wasStopped && !filer.HasFailed()});
            if (!filer.HasFailed()) unsent_.push_back({record.number, sessionProblem_, mayRetrySession_});
            continue;
        }
        auto message = Prepare(record.number, filer);
        // The old session is given up only when a message is ready for a new one. After 8
        // refusals, the next such message gets a fresh connection, and the count starts again.
        if (message && (hasEnded || refusals >= kMostRefusals)) {
            (void)session->Quit();
            session.reset();
            sessionProblem_.clear();
            refusals = 0;
        }
        const bool mustList =
            folders_.outbox->IsServerFolder() && context_.clock.Steady() - listed > kLongestUnlisted;
        // The Outbox is listed after the login and right before the message leaves, so that
        // another device has little time left to change it. For a local Outbox, the listing
        // returns at once.
        if (message && (!session || mustList)) {
            Status opened;
            if (!session) {
                opened = session.emplace(Options(stop)).Open();
                NoteLogin(opened, stop);
            }
            if (opened) {
                if (folders_.outbox->IsServerFolder()) OnStatus(GetLng(NamedText::SendListingOutbox));
                if (opened = ListServerOutbox(*folders_.outbox, stop); !opened) (void)session->Quit();
            }
            if (!opened) {
                filer.Return(); // The next job may begin as soon as this one has failed.
                filer.Finish();
                const bool mayRetry = stop.stop_requested() || !NeedsUser(opened.error());
                // This covers the current message and all after it. Walking by pointer works
                // because `record` is a reference into the vector, whose elements lie side by
                // side.
                for (const MessageRecord* left = &record; left <= &queued->back(); ++left) {
                    unsent_.push_back({left->number, opened.error().text, mayRetry});
                    if (stop.stop_requested())
                        NoteFailure(left->number, {.reason = opened.error().text, .wasStopped = true});
                }
                SettleRequests(folders_.outbox, numbers, unsent_);
                return FailToConnect(opened.error());
            }
            listed = context_.clock.Steady();
            SetState(JobState::Transferring);
            if (!IsQueued(record.number)) message.reset(); // Another device has taken it from the server.
        }
        progress_.BeginMessage(record.size, message ? message->size : 0);
        // A rise of sent_ is the sign that Send() has succeeded. A message that reached some
        // recipients but not all counts as a refusal here.
        const int sentBefore = sent_;
        if (message) Send(*session, *message, filer);
        if (message && sent_ == sentBefore) ++refusals;
        filer.Return();
        progress_.EndMessage();
    }
    // Filing may take long on a server.
    if (session)
        if (auto left = session->Quit(); !left) Log(LogLevel::Warning, left.error().text);
    OnStatus({});
    filer.Finish();
    SettleRequests(folders_.outbox, numbers, unsent_);
    if (filer.HasFailed()) NoteProblem(GetLng(NamedText::SendNotAllFiled));

    // Messages that were parked or deleted meanwhile count as not sent. With three queued, two
    // sent and one deleted on a phone, a warning is logged, but the job still ends as Finished if
    // no error was noted and nothing stopped it.
    const bool allSent = static_cast<std::size_t>(sent_) == queued->size();
    if (session) {
        if (stop.stop_requested()) {
            Log(LogLevel::Error, FormatText(NamedText::LogSendCancelled, SentCount(), queued->size()));
        } else if (!filer.HasFailed()) {
            Log(LogLevel::Information, FormatText(NamedText::LogSendFinished, SentCount()));
            if (!allSent) Log(LogLevel::Warning, GetLng(NamedText::LogSomeNotSent));
        }
    }
    const bool interrupted = !allSent && (stop.stop_requested() || endSoon_);
    SetState(interrupted || !GetStatus().error.empty() ? JobState::EndedEarly : JobState::Finished);
}

}
