#include "net/transfer/SmtpJob.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/SplitMessage.h"
#include "net/transfer/TextNames.h"
#include "net/transfer/TransferRules.h"
#include "store/accounts/SmtpServer.h"

namespace mailer {

namespace {

constexpr std::uint32_t kRecipientsConfirmed = 1u << 13;
constexpr std::int32_t kSmallestPiece = 16; // KB
constexpr std::size_t kFiledTogether = 100;

// A message that reached some recipients remembers them, so that sending it again reaches only the others. In
// an Outbox no server has given it an identifier, so the list stands there.
constexpr std::string_view kServedMark = "served: ";

std::vector<std::string> ServedOf(std::string_view serverId) {
    std::vector<std::string> served;
    if (!serverId.starts_with(kServedMark)) return served;
    for (const std::string_view address : Split(serverId.substr(kServedMark.size()), ' '))
        served.emplace_back(address);
    return served;
}

bool Holds(const std::vector<std::string>& addresses, std::string_view address) {
    return std::any_of(addresses.begin(), addresses.end(),
                       [&](const std::string& other) { return EqualNoCase(other, address); });
}

// The text of a message, with a word to the journal when its end is reached: what follows is the dot that
// gives it to the server.
class LeavingText final : public InputStream {
public:
    LeavingText(std::shared_ptr<const ByteFile> file, std::function<Status()> atEnd)
        : text_(std::move(file)), atEnd_(std::move(atEnd)) {}
    Result<std::size_t> Read(char* data, std::size_t size) override {
        const auto got = text_.Read(data, size);
        if (!got || *got != 0 || !atEnd_) return got;
        if (auto noted = std::exchange(atEnd_, nullptr)(); !noted) return noted.error();
        return got;
    }

private:
    FileInput text_;
    std::function<Status()> atEnd_;
};

// Finds the files and address lists that stored messages name.
class Help final : public SendingHelp {
public:
    Help(const std::vector<std::filesystem::path>& folders, const TransferContext& context,
         const TUser& account)
        : finder_(folders, context.dataFolder), context_(context), account_(account) {}
    std::vector<std::string> EntriesOfList(std::string_view name) const override {
        return context_.expandList ? context_.expandList(account_, name) : std::vector<std::string>();
    }
    std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
        return finder_.Find(name, isOurs);
    }
    std::string ContentTypeOf(const std::filesystem::path& file) const override {
        return finder_.ContentTypeOf(file);
    }

private:
    AttachmentFolders finder_;
    const TransferContext& context_;
    const TUser& account_;
};

}

SmtpJob::SmtpJob(const TransferContext& context, Ref<TUser> account, Folders folders,
                 std::vector<MessageNumber> numbers)
    : MailJob(context, std::move(account), LogCategory::Send),
      folders_(std::move(folders)),
      numbers_(std::move(numbers)),
      journal_(context.files, account_->GetFile(DataFiles::AccountSendingJournal)) {
    SetStatus([&](Status& status) { status.server = account_->Get(AccountProperty::SmtpHost) + " / SMTP"; });
}

Conflict SmtpJob::ConflictWith(TMailConnectionCentreTask& other) {
    if (const auto* check = dynamic_cast<Pop3Job*>(&other)) {
        const bool needed = check->Account() == Account() && account_->Get(AccountProperty::PopBeforeSmtp);
        return needed && !check->LoggedIn() ? Conflict::Wait : Conflict::None;
    }
    const auto* sending = dynamic_cast<SmtpJob*>(&other);
    if (!sending || sending->Account() != Account()) return Conflict::None;
    // One that has not begun takes what the Outbox will hold then; one that has begun knows nothing of new
    // messages.
    const bool takesAll = sending->State() == JobState::Queued && sending->numbers_.empty();
    const bool holdsMine =
        !numbers_.empty() && std::all_of(numbers_.begin(), numbers_.end(), [&](MessageNumber number) {
            return std::find(sending->numbers_.begin(), sending->numbers_.end(), number) !=
                   sending->numbers_.end();
        });
    return takesAll || holdsMine ? Conflict::Duplicate : Conflict::Wait;
}

net::SmtpOptions SmtpJob::Options(std::stop_token stop) {
    net::SmtpOptions options;
    options.connection =
        ConnectTo(account_->Get(AccountProperty::SmtpHost), account_->GetSmtpPort(), "SMTP", std::move(stop));
    options.security = SecurityOf(account_->Get(AccountProperty::SendConnection));
    options.authenticate = account_->Get(AccountProperty::SmtpAuth);
    const bool own = account_->Get(AccountProperty::SmtpOwnLogin);
    const bool unprotected =
        options.security == net::Security::Plain && !account_->Get(AccountProperty::PlainLoginAllowed);
    options.onlySecureMethods = unprotected || account_->Get(own ? AccountProperty::SmtpSecureAuthOwn
                                                                 : AccountProperty::SmtpSecureAuthMailbox);
    options.login = own ? net::Login{account_->Get(AccountProperty::SmtpUser), account_->GetSmtpPassword()}
                        : net::Login{account_->GetUserName(), account_->GetPassword()};
    options.prompt = this;
    options.ntlmLevel = account_->Get(AccountProperty::NtlmLevel);
    return options;
}

void SmtpJob::KeepLogin(const net::Login& login) {
    if (!account_->Get(AccountProperty::SmtpOwnLogin)) return MailJob::KeepLogin(login);
    account_->Set(AccountProperty::SmtpUser, login.user);
    account_->SetSmtpPassword(login.password);
    if (auto saved = account_->SaveSettings(); !saved) Log(LogLevel::Error, saved.error().text);
}

void SmtpJob::Change(MessageNumber number, const MessageValues& values) {
    const auto action = context_.actions.SetValues(folders_.outbox, {&number, 1}, values);
    if (action && !action->ExecuteAndWait().AllDone()) Log(LogLevel::Error, action->Result().FirstProblem());
}

void SmtpJob::Park(MessageNumber number, const std::string& note) {
    FolderBase outbox = folders_.outbox->OpenBase();
    MessageValues values;
    values.setFlags = MessageFlag::Parked;
    if (!note.empty()) {
        const auto message = outbox->GetMessage(number);
        const std::string old = message ? (*message)->Memo() : std::string();
        values.memo = old.empty() ? note : old + "\n" + note;
    }
    Change(number, values);
}

// Turns a stored message into what travels. False when the account's rules hold it back.
Result<bool> SmtpJob::PrepareItem(const MessageRecord& record, Item& item) {
    FolderBase outbox = folders_.outbox->OpenBase();
    const auto message = outbox->GetMessage(record.number);
    if (!message) return message.error();
    item.number = record.number;
    item.flags = record.flags;
    item.sender = (*message)->Get(MessageField::SenderAddress);
    item.subject = (*message)->Subject();
    const std::string to((*message)->Get(MessageField::RecipientAddresses));

    const auto body = outbox->FindBody(record.number);
    if (!body) return body.error();
    const auto parsed = ParseRFCMessage(body->file, body->offset, body->size);
    if (!parsed) return parsed.error();
    auto file = MakeMessageFile(body->size * 2);
    if (!file) return file.error();
    FileOutput output(**file);
    SendableOptions options;
    options.isOurs = !(*message)->Get(MessageField::IsOurs).empty();
    options.now = context_.clock.NowSeconds();
    auto envelope =
        MakeSendableMessage(*parsed, Help(folders_.attachments, context_, *account_), output, options);
    if (!envelope) return envelope.error();
    if (auto written = output.Finish(); !written) return written.error();
    item.envelope = std::move(*envelope);

    const std::vector<std::string> served = ServedOf((*message)->Get(MessageField::ServerId));
    const bool anybody = !item.envelope.recipients.empty();
    std::erase_if(item.envelope.recipients,
                  [&](const std::string& address) { return Holds(served, address); });
    const auto refuse = [&](const std::string& reason) {
        Log(LogLevel::Error, reason);
        SetStatus([&](Status& status) { status.error = reason; });
        Park(item.number, reason);
        return false;
    };
    if (!anybody) return refuse(FormatText(NamedText::LogNotAddressed, item.sender, item.subject));
    const auto sendable = ParseRFCMessage(*file);
    if (!sendable) return sendable.error();
    if (account_->Get(AccountProperty::UserRights) && account_->Get(AccountProperty::SendRestriction) &&
        sendable->HasAttachments())
        return refuse(FormatText(NamedText::LogAttachmentsProhibited, to, item.subject));
    const std::string type = sendable->Root().MediaType();
    const bool encrypted = type == "multipart/encrypted" || type == "application/pkcs7-mime" ||
                           type == "application/x-pkcs7-mime";
    if (account_->Get(AccountProperty::ConfirmUnencrypted) && !encrypted && !record.Is(kRecipientsConfirmed))
        return refuse(FormatText(NamedText::LogUnconfirmedRecipients, item.sender, to, item.subject));

    item.deliveryStatus = sendable->Headers().Has("Return-Receipt-To");
    item.size = sendable->Size();
    const std::uint64_t limit =
        static_cast<std::uint64_t>(std::max(account_->Get(AccountProperty::SplitSize), kSmallestPiece)) *
        1024;
    if (!record.Is(kSplitWanted) || item.size <= limit) {
        item.pieces.push_back(std::move(*file));
        return true;
    }
    const auto pieces = SplitMessage(*sendable, limit);
    if (!pieces) return pieces.error();
    for (const MessagePiece& piece : *pieces) {
        auto pieceFile = MakeMessageFile(piece.size);
        if (!pieceFile) return pieceFile.error();
        FileOutput pieceOutput(**pieceFile);
        auto written = piece.WriteTo(pieceOutput);
        if (written) written = pieceOutput.Finish();
        if (!written) return written.error();
        item.pieces.push_back(std::move(*pieceFile));
    }
    return true;
}

void SmtpJob::SettleEarlierRun() {
    FolderBase outbox = folders_.outbox->OpenBase(), sent = folders_.sent->OpenBase();
    for (const auto& [number, state] : journal_.Left()) {
        const auto message = outbox->GetMessage(number);
        if (!message || !(*message)->record.Live() || (*message)->record.Is(MessageFlag::Parked)) continue;
        if (state == SendingJournal::State::Leaving)
            Park(number, FormatText(NamedText::SendNoteUnknown,
                                    std::string((*message)->Get(MessageField::RecipientAddresses))));
        if (state != SendingJournal::State::Taken) continue;
        // Its copy may have reached Sent already.
        const std::string_view id = (*message)->Get(MessageField::MessageId);
        const auto copy = id.empty() ? Result<MessageNumber>(0) : sent->FindByMessageID(id);
        if (copy && *copy != 0) {
            Change(number, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
        } else {
            toFile_.push_back(number);
        }
    }
    FileTaken();
}

std::vector<SmtpJob::Item> SmtpJob::Prepare() {
    SettleEarlierRun();
    std::vector<MessageRecord> records;
    const auto walked = folders_.outbox->OpenBase()->ForEach(
        {.exclude = MessageFlag::Deleted | MessageFlag::Parked}, [&](const MessageRow& row) {
            const MessageNumber number = row.Record().number;
            if (numbers_.empty() || std::find(numbers_.begin(), numbers_.end(), number) != numbers_.end())
                records.push_back(row.Record());
            return true;
        });
    if (!walked) Log(LogLevel::Error, walked.error().text);
    std::vector<Item> items;
    for (const MessageRecord& record : records) {
        Item item;
        const auto ready = PrepareItem(record, item);
        if (!ready) {
            Log(LogLevel::Error, GetLng(NamedText::LogNotExported));
            Log(LogLevel::Warning, ready.error().text);
            SetStatus([&](Status& status) { status.error = ready.error().text; });
        } else if (*ready) {
            items.push_back(std::move(item));
        }
    }
    return items;
}

void SmtpJob::ApplyOutgoingRules() {
    if (!context_.rules || toFile_.empty()) return;
    std::vector<ArrivedMessage> messages;
    for (const MessageNumber number : std::exchange(toFile_, {}))
        messages.push_back({folders_.outbox, number});
    // What was sent before the user stopped the job still meets the rules.
    context_.rules->FilterSent(messages, stop_.stop_requested() ? std::stop_token() : stop_);
    for (const ArrivedMessage& message : messages)
        if (!message.deleted && !message.movedTo) toFile_.push_back(message.number);
}

bool SmtpJob::FileTaken() {
    ApplyOutgoingRules();
    if (toFile_.empty()) return true;
    const auto move =
        context_.actions.CreateMsgCopyAction(folders_.outbox, folders_.sent, std::exchange(toFile_, {}),
                                             {.move = true, .force = true, .markRead = true, .asNew = true});
    if (!move) return false;
    const ActionResult& result = move->ExecuteAndWait();
    if (result.AllDone()) return true;
    Log(LogLevel::Error, result.FirstProblem());
    for (const ActionResult::Problem& problem : result.failed)
        Park(problem.number, GetLng(NamedText::SendNoteNotFiled));
    return false;
}

bool SmtpJob::SendItem(net::TSmtpSession& session, const Item& item) {
    net::SmtpReport report;
    std::size_t piecesSent = 0;
    for (const auto& piece : item.pieces) {
        net::SmtpMessage message;
        message.sender = item.envelope.sender;
        message.recipients = item.envelope.recipients;
        message.size = piece->Size().ValueOr(0);
        message.eightBit = true;
        message.deliveryStatus = item.deliveryStatus;
        message.open = [this, piece, number = item.number]() -> Result<std::unique_ptr<InputStream>> {
            return std::unique_ptr<InputStream>(std::make_unique<LeavingText>(
                piece, [this, number] { return journal_.Note(number, SendingJournal::State::Leaving); }));
        };
        if (!item.envelope.recipients.empty()) report = session.Send(message);
        if (!report.IsDelivered()) break; // one missing piece makes the others useless
        ++piecesSent;
    }
    const bool isTaken = report.IsDelivered();
    const bool isKnown = report.With(net::SmtpReport::State::Unknown).empty();
    if (isKnown)
        if (auto noted = journal_.Note(item.number,
                                       isTaken ? SendingJournal::State::Taken : SendingJournal::State::Kept);
            !noted) {
            Log(LogLevel::Error, noted.error().text);
            filingFailed_ = true; // nothing more is sent when it can't be remembered
        }
    if (!isTaken) {
        ExplainFailure(session, item, report, piecesSent);
        return session.IsAlive() && !filingFailed_;
    }
    ++sent_;
    Log(LogLevel::Information,
        FormatText(NamedText::LogSent, Join(item.envelope.recipients, ", "), item.size), LogMark::Sent);
    {
        const std::lock_guard lock(sentMutex_);
        sentNow_.push_back(item.number);
    }
    filing_.Post([this] { NoteTaken(); });
    if (context_.delivered) {
        std::vector<NameAndAddress> recipients;
        for (const auto& [address, name] : item.envelope.names) recipients.push_back({name, address});
        context_.delivered(*account_, recipients);
    }
    return !filingFailed_;
}

// While the next message is on its way: on the filing thread. A quick server has taken several by then; they
// share the sync.
void SmtpJob::NoteTaken() {
    std::vector<MessageNumber> numbers;
    {
        const std::lock_guard lock(sentMutex_);
        numbers = std::exchange(sentNow_, {});
    }
    if (numbers.empty()) return;
    toFile_.insert(toFile_.end(), numbers.begin(), numbers.end());
    auto synced = journal_.Sync();
    if (!synced) Log(LogLevel::Error, synced.error().text);
    if (!synced || (toFile_.size() >= kFiledTogether && !FileTaken())) filingFailed_ = true;
}

void SmtpJob::ExplainFailure(const net::TSmtpSession& session, const Item& item,
                             const net::SmtpReport& report, std::size_t piecesSent) {
    using State = net::SmtpReport::State;
    const std::string reason = report.problem->text;
    Log(LogLevel::Error, reason);
    SetStatus([&](Status& status) { status.error = reason; });
    std::string note;
    const auto add = [&](const std::string& line) { note += (note.empty() ? "" : "\n") + line; };
    // Pieces are worth nothing without each other: whoever got some gets all of them again.
    const std::vector<std::string> delivered =
        item.pieces.size() == 1 ? report.With(State::Delivered) : std::vector<std::string>();
    if (!delivered.empty()) {
        FolderBase outbox = folders_.outbox->OpenBase();
        const auto message = outbox->GetMessage(item.number);
        std::vector<std::string> served =
            message ? ServedOf((*message)->Get(MessageField::ServerId)) : std::vector<std::string>();
        served.insert(served.end(), delivered.begin(), delivered.end());
        MessageValues values;
        values.serverId = std::string(kServedMark) + Join(served, " ");
        Change(item.number, values);
        add(FormatText(NamedText::SendNoteServed, Join(delivered, ", ")));
    }
    const std::vector<std::string> unknown = report.With(State::Unknown);
    if (!unknown.empty()) add(FormatText(NamedText::SendNoteUnknown, Join(unknown, ", ")));
    bool anyRefused = false;
    for (const auto& recipient : report.recipients)
        if (recipient.state == State::Refused) {
            anyRefused = true;
            add(FormatText(NamedText::SendNoteRefused, recipient.address, recipient.reply));
        }
    const bool later = !session.IsAlive() || report.problem->kind == ErrorKind::Busy;
    if (later && unknown.empty() && !anyRefused && piecesSent == 0)
        return; // it never left: it waits for the next time
    if (piecesSent > 0) add(FormatText(NamedText::SendNotePieces, piecesSent, item.pieces.size()));
    if (unknown.empty() && !anyRefused)
        add(FormatText(NamedText::SendNoteRefused, Join(report.With(State::NotSent), ", "), reason));
    Park(item.number, note);
}

void SmtpJob::Run(std::stop_token stop) {
    stop_ = stop;
    if (account_->Get(AccountProperty::PopBeforeSmtp) &&
        !context_.popLogins->IsValid(Account(), context_.clock.Steady())) {
        Log(LogLevel::Error, GetLng(NamedText::LogPopFirstFailed));
        return Fail(Error(GetLng(NamedText::LogPopFirstFailed)));
    }
    if (account_->Get(AccountProperty::SmtpAuth) && account_->Get(AccountProperty::SmtpKeyTokenAuth)) {
        Log(LogLevel::Error, GetLng(NamedText::LogNoToken));
        return Fail(Error(GetLng(NamedText::LogNoToken)));
    }
    if (account_->Get(AccountProperty::ReceiveBioLogin))
        Log(LogLevel::Warning, GetLng(NamedText::LogNoBiometrics));
    OnStatus(GetLng(Text::ComposingMessage));
    // What can't be remembered is not sent.
    if (auto opened = journal_.Open(); !opened) return Fail(opened.error());
    const std::vector<Item> items = Prepare();
    Log(LogLevel::Information, FormatText(NamedText::LogSendingQueue, items.size()));
    const bool allReady = GetStatus().error.empty();
    if (items.empty()) return SetState(allReady ? JobState::Finished : JobState::EndedEarly);
    std::uint64_t bytes = 0;
    for (const Item& item : items) bytes += item.size;
    SetStatus([&](Status& status) {
        status.total = bytes;
        status.count = static_cast<std::uint32_t>(items.size());
    });

    net::TSmtpSession session(Options(stop));
    if (auto opened = session.Open(); !opened) return FailToConnect(opened.error());
    SetState(JobState::Transferring);
    platform::Thread filer("filing", [this](std::stop_token ended) { filing_.Serve(ended); });
    for (const Item& item : items) {
        if (stop.stop_requested() || endSoon_) break;
        SetStatus([](Status& status) { ++status.messages; });
        if (!SendItem(session, item)) break;
        SetStatus([&](Status& status) { status.done += item.size; });
    }
    const bool filed = filing_.Call([this] { return FileTaken(); }).value_or(false);
    filer.RequestStop();
    if (filed && !filingFailed_)
        if (auto cleared = journal_.Clear(); !cleared) Log(LogLevel::Warning, cleared.error().text);
    if (session.IsAlive())
        if (auto left = session.Quit(); !left) Log(LogLevel::Warning, left.error().text);
    const int sent = sent_, all = static_cast<int>(items.size());
    if (stop.stop_requested()) {
        Log(LogLevel::Error, FormatText(NamedText::LogSendCancelled, sent, all));
        return SetState(JobState::EndedEarly);
    }
    Log(LogLevel::Information, FormatText(NamedText::LogSendFinished, sent));
    if (sent == all && allReady) return SetState(JobState::Finished);
    Log(LogLevel::Warning, GetLng(NamedText::LogSomeNotSent));
    SetState(JobState::EndedEarly);
}

}
