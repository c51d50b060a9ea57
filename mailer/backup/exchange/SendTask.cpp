#include <algorithm>
#include <set>

#include "backup/exchange/ExchangeJobs.h"
#include "backup/exchange/MapiSession.h"
#include "backup/exchange/TextNames.h"
#include "backup/mapi/Conversion.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/rfc822/HeaderWriter.h"
#include "net/transfer/OutboxFiler.h"
#include "net/transfer/OutgoingMessage.h"
#include "net/transfer/TextNames.h"

namespace mailer::exchange {

namespace {

constexpr std::uint32_t kNotQueued = MessageFlag::Deleted | MessageFlag::Parked;

// Returns the message with its blind recipients in the header, because MAPI has no envelope.
Result<TRFCMessage> WithAllRecipients(const OutgoingMessage& outgoing) {
    Result<TRFCMessage> message = ParseRFCMessage(outgoing.text);
    if (!message) return message;
    const std::string type = message->Root().MediaType();
    if (type == "multipart/signed" || type == "multipart/encrypted" || type.ends_with("pkcs7-mime"))
        return Error(ErrorKind::Refused, GetLng(NamedText::ExCannotProtect));

    std::set<std::string, LessAddress> all(outgoing.envelope.recipients.begin(),
                                           outgoing.envelope.recipients.end()),
        blind = all;
    for (const AddressField field : {AddressField::To, AddressField::Cc})
        for (const TRFCAddressItem& item : message->Headers().Addresses(field)) {
            if (!all.contains(item.GetAddress()))
                return Error(ErrorKind::Refused, FormatText(NamedText::ExCannotRedirect, item.GetAddress()));
            blind.erase(item.GetAddress());
        }
    if (blind.empty()) return message;
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) -> Status {
        HeaderWriter header;
        header.Addresses("Bcc", TRFCAddressList(Join(blind, ", ")));
        if (Status written = output.Write(header.Take()); !written) return written;
        const auto copied = CopyStream(*message->Raw(), output);
        return copied ? Status() : copied.error();
    });
    return file ? ParseRFCMessage(*file) : file.error();
}

class SendTask final : public TMapiConnectionCentreTask, public SendFailures {
public:
    SendTask(const TransferContext& context, Ref<TUser> account, mapi::TMapiInterface* provider,
             SmtpJob::Folders folders, std::vector<MessageNumber> numbers)
        : TMapiConnectionCentreTask(context, std::move(account), provider, LogCategory::Send),
          folders_(std::move(folders)),
          numbers_(std::move(numbers)) {
        SetStatus([this](JobStatus& status) {
            status.name = FormatText(Text::SendAllQueuedMessages, AccountName());
        });
    }

    // The editor and the connection centre recognise sending jobs by this kind.
    std::string_view Kind() const override { return "smtp"; }
    void OnEnded() override {
        const bool isOver = StartTime() ? !MayRetry() : IsCancelled();
        if (queued_.empty() && isOver) DropRequests(folders_.outbox, numbers_);
    }

private:
    // A job that has begun knows nothing of messages that were queued since.
    bool IsCoveredBy(const TMapiConnectionCentreTask& other) const override {
        return other.State() == JobState::Queued && static_cast<const SendTask&>(other).numbers_.empty();
    }

    bool Prepare(std::stop_token stop) override {
        filer_.emplace(context_, *account_, folders_.outbox, folders_.sent,
                       std::bind_front(&SendTask::Log, this), stop);
        Status ready = filer_->Open();
        if (ready)
            ready =
                folders_.outbox->OpenBase()->ForEach({.exclude = kNotQueued}, [this](const MessageRow& row) {
                    const MessageNumber number = row.Record().number;
                    if ((numbers_.empty() || std::ranges::count(numbers_, number) > 0) &&
                        !OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Editor, *folders_.outbox, number))
                        queued_.push_back(row.Record());
                    return true;
                });
        if (!ready) Note(LogLevel::Error, ready.error().text);
        if (!ready || queued_.empty()) return filer_.reset(), false;
        for (const MessageRecord& record : queued_) left_.insert(record.number);
        Log(LogLevel::Information, FormatText(NamedText::LogSendingQueue, queued_.size()));
        return true;
    }

    void Conclude() override {
        filer_->Finish();
        if (filer_->HasFailed()) Note(LogLevel::Error, GetLng(NamedText::SendNotAllFiled));
        for (const MessageNumber number : left_)
            unsent_.push_back({number, GetStatus().error, MayRetry() && !filer_->HasFailed()});
        std::vector<MessageNumber> queue;
        for (const MessageRecord& record : queued_) queue.push_back(record.number);
        SettleRequests(folders_.outbox, queue, unsent_);
        filer_.reset();
        Log(LogLevel::Information, FormatText(NamedText::LogSendFinished, sent_));
        if (sent_ < queued_.size()) Log(LogLevel::Warning, GetLng(NamedText::LogSomeNotSent));
    }

    void Transfer(MapiSession& session, KnownIds& keys, std::stop_token stop) override {
        session.Trace("Sending mail...");
        const mapi::EntryId outboxId = session.Special().Text(mapi::Prop::IpmOutboxEntryId);
        if (outboxId.empty()) return session.Report("Cannot open the Outbox folder");
        const std::shared_ptr<mapi::Folder> outbox =
            session.OpenFolder(outboxId, "Cannot open the Outbox folder");
        if (!outbox) return;
        const auto book = session.Logon().OpenAddressBook();
        if (!session.Check(book, "Cannot open the address book")) return;

        std::uint64_t bytes = 0;
        for (const MessageRecord& record : queued_) bytes += record.size;
        progress_.Expect(queued_.size(), bytes);
        for (std::size_t i = 0; i < queued_.size() && !stop.stop_requested() && !filer_->HasFailed(); ++i) {
            OnStatus(FormatText(NamedText::ExSending, i + 1, queued_.size()));
            progress_.BeginMessage(queued_[i].size, queued_[i].size);
            if (!Send(session, *outbox, **book, keys, queued_[i].number)) return;
            left_.erase(queued_[i].number);
            progress_.EndMessage();
        }
    }

    // Returns false if no further message can be sent.
    bool Send(MapiSession& session, mapi::Folder& outbox, mapi::AddressBook& book, KnownIds& keys,
              MessageNumber number) {
        if (!filer_->Take(number)) return true;
        // The user may have parked or deleted the message while earlier ones were being sent.
        const auto stored = folders_.outbox->OpenBase()->GetMessage(number);
        if (stored ? (*stored)->record.Is(kNotQueued) : stored.error().kind == ErrorKind::NotFound)
            return true;
        const auto keep = [&](const std::string& reason, bool parks, bool mayHaveArrived = false) {
            session.Report(reason);
            filer_->NoteKept(number,
                             {.setFlags = parks ? MessageFlag::Parked : 0,
                              .setExtendedFlags = mayHaveArrived ? ExtendedFlag::MayHaveArrived : 0},
                             reason);
            NoteFailure(number, {.reason = reason, .mayHaveArrived = mayHaveArrived});
            return true;
        };
        bool lacksProtection = false;
        const Result<OutgoingMessage> outgoing =
            stored ? PrepareOutgoing(context_, *account_, *folders_.outbox, **stored, folders_.attachments,
                                     lacksProtection)
                   : stored.error();
        const Result<TRFCMessage> source = outgoing ? WithAllRecipients(*outgoing) : outgoing.error();
        if (!source) {
            keep(std::string(Trim(source.error().text + ' ' + source.error().detail)),
                 source.error().kind == ErrorKind::Refused);
            filer_->Return();
            if (lacksProtection && context_.needsProtection)
                context_.needsProtection(folders_.outbox->FolderNumber(), number);
            return true;
        }

        const auto message = outbox.CreateMessage();
        if (!session.Check(message, "Cannot create a new message")) return false;
        mapi::TMapiMsgProps saved;
        const Status converted = mapi::ConvertRfc822ToMapiMessage(
            **message, *source, &saved, session.Special().Text(mapi::Prop::IpmSentMailEntryId),
            session.Special().Number(mapi::Prop::StoreSupportMask) & mapi::kStoreHtmlOk, book);
        Status done = converted ? filer_->NoteLeaving(number) : converted;
        const bool wasOffered = bool(done);
        if (wasOffered) done = (*message)->SubmitMessage();
        if (!done) {
            const bool isRemoved =
                saved.entryId.empty() ||
                outbox.DeleteMessages({saved.entryId}).ValueOr(mapi::Folder::Deleted::Some) ==
                    mapi::Folder::Deleted::All;
            if (!isRemoved) session.Report("Cannot delete a message in the Outbox");
            // The server may still send what could not be taken back, so the user must decide.
            if (wasOffered && !isRemoved)
                return keep(FormatText(NamedText::SendNoteUnknown, Join(outgoing->envelope.recipients, ", ")),
                            true, true);
            const std::string reason = session.Describe(
                wasOffered ? "Cannot SubmitMessage" : GetLng(NamedText::ExNotConverted), done.error());
            unsent_.push_back({number, reason, mapi::CodeOf(done.error()) == mapi::kNetworkError});
            return keep(reason, false);
        }

        ++sent_;
        std::vector<NameAndAddress> recipients;
        for (const auto& [address, name] : outgoing->envelope.names) recipients.push_back({name, address});
        filer_->NoteDelivered({.number = number,
                               .recipients = Join(outgoing->envelope.recipients, ", "),
                               .size = outgoing->size,
                               .everyone = recipients});
        Remember(session, keys, saved);
        if (context_.delivered) context_.delivered(*account_, recipients);
        return true;
    }

    // Makes the copy in the server's Sent Items count as received.
    void Remember(MapiSession& session, KnownIds& keys, const mapi::TMapiMsgProps& saved) {
        session.Trace("Adding a new message to the list of received messages");
        session.Trace("RECORD_KEY" + HexOfBytes(saved.recordKey));
        session.Trace("SEARCH_KEY" + HexOfBytes(saved.searchKey));
        keys.recordKeys.insert(saved.recordKey);
        keys.searchKeys.insert(saved.searchKey);
        if (const Status stored = StoreKnownIds(*account_, keys); !stored)
            session.Report(stored.error().text);
    }

    const SmtpJob::Folders folders_;
    const std::vector<MessageNumber> numbers_;
    std::vector<MessageRecord> queued_;
    std::set<MessageNumber> left_; // Not tried yet.
    std::vector<UnsentMessage> unsent_;
    std::optional<OutboxFiler> filer_;
    std::size_t sent_ = 0;
};

}

ConnectionCentre::Job CreateSendTask(const TransferContext& context, Ref<TUser> account,
                                     mapi::TMapiInterface* provider, SmtpJob::Folders folders,
                                     std::vector<MessageNumber> numbers) {
    return std::make_shared<SendTask>(context, std::move(account), provider, std::move(folders),
                                      std::move(numbers));
}

}
