#include "net/transfer/Pop3Job.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "message/rfc822/HeaderFields.h"
#include "net/transfer/LargeMessage.h"
#include "net/transfer/MessageStorer.h"
#include "net/transfer/TextNames.h"
#include "net/transfer/TransferRules.h"

namespace mailer {

using net::TPopMsgRecord;

namespace {

// Messages looked at when a check ended between storing and remembering.
constexpr int kLastStored = 5000;

// What a message may be larger than the server has said, besides four times as large. Some count roughly.
constexpr std::uint64_t kMaxMistake = 32 << 20;

// Ends an answer without end before it fills the memory or the disk.
class LimitedOutput final : public OutputStream {
public:
    LimitedOutput(ByteFile& file, std::uint64_t expected)
        : output_(file), limit_(std::min(expected, UINT64_MAX / 8) * 4 + kMaxMistake) {}
    ::mailer::Status Write(std::string_view bytes) override {
        if (output_.Position() + bytes.size() > limit_)
            return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
        return output_.Write(bytes);
    }
    ::mailer::Status Finish() override { return output_.Finish(); }
    std::uint64_t Position() const { return output_.Position(); }

private:
    FileOutput output_;
    const std::uint64_t limit_;
};

std::int64_t Today(const platform::Clock& clock) {
    return std::chrono::sys_days(ToLocal(clock.NowSeconds()).date).time_since_epoch().count();
}

}

// Takes the messages that come, and hands them to the storer.
class Pop3Job::Receiver final : public net::Pop3Receiver {
public:
    Receiver(Pop3Job& job, net::TPopSession& session, const net::TPopMsgList& list, std::size_t count,
             std::int64_t today, ForgottenMessages forgotten)
        : job_(job),
          list_(list),
          count_(count),
          today_(today),
          forgotten_(std::move(forgotten)),
          storer_(job.context_.actions, job.account_, job.inbox_,
                  {[this](const MessageStorer::Arrived& arrived) { OnStored(arrived); },
                   [&job](const Error& error) {
                       job.Log(LogLevel::Error, FormatText(NamedText::LogCouldNotStore, error.text));
                   },
                   [&session] { session.Wake(); }},
                  job.stop_) {}

    Result<OutputStream*> Begin(const Request& request) override {
        ++begun_;
        job_.SetStatus([&](Status& status) {
            status.text = FormatText(Text::ReceivingMessageOf, begun_, count_);
            status.messages = static_cast<std::uint32_t>(begun_);
        });
        const std::uint64_t needed = request.lines ? 0 : request.size;
        if (needed > kMaxInMemory) {
            std::error_code failure;
            const auto space = std::filesystem::space(std::filesystem::temp_directory_path(failure), failure);
            if (!failure && space.available / 3 < needed)
                return Error(ErrorKind::NoSpace, GetLng(NamedText::LogLowDiskSpace));
        }
        auto file = MakeMessageFile(needed);
        if (!file) return file.error();
        file_ = std::move(*file);
        output_ = std::make_unique<LimitedOutput>(*file_, request.size);
        return output_.get();
    }

    ::mailer::Status Complete(const Request& request) override {
        if (auto written = output_->Finish(); !written) return written;
        const TPopMsgRecord& record = list_.records[static_cast<std::size_t>(request.number - 1)];
        MessageStorer::Arrived arrived;
        arrived.number = request.number;
        arrived.present = forgotten_.Take(*job_.inbox_, *file_);
        arrived.message.raw = std::move(file_);
        arrived.message.serverId = record.uidl;
        arrived.message.received = job_.context_.clock.NowSeconds();
        arrived.message.withoutLocalFiles = true;
        arrived.historyLine = net::RetrievalHistory::LineOf(record.HistoryEntry(today_));
        arrived.uidl = record.uidl;
        arrived.deleteThere = request.lines ? job_.account_->Get(AccountProperty::DeleteLargeMessages)
                                            : record.Has(TPopMsgRecord::Delete);
        if (request.lines) {
            const auto beginning =
                arrived.message.raw->ReadExactly(0, static_cast<std::size_t>(output_->Position()));
            if (!beginning) return beginning.error();
            const LargeMessage large{request.number, record.uidl, arrived.deleteThere, *beginning};
            arrived.message.raw =
                std::make_shared<MemoryFile>(large.MakeNotice(*job_.account_, arrived.message.received));
        }
        storer_.Add(std::move(arrived));
        job_.SetStatus([&](Status& status) { status.done += request.size; });
        return {};
    }

    void Refused(const Request&, const std::string& reply) override { job_.Log(LogLevel::Error, reply); }
    std::vector<int> TakeDeletions() override {
        std::vector<int> numbers = storer_.TakeDeletions();
        numbers.insert(numbers.end(), oldOnes.begin(), oldOnes.end());
        oldOnes.clear();
        return numbers;
    }
    void Deleted(int number) override {
        deleted.insert(list_.records[static_cast<std::size_t>(number - 1)].uidl);
    }
    bool ShouldStop() override { return job_.endSoon_; }

    MessageStorer& Storer() { return storer_; }
    int Begun() const { return static_cast<int>(begun_); }

    std::set<std::string> deleted;
    std::map<Ref<FolderHandle>, int> newMail; // by final folder; belongs to the storer's thread until it ends
    std::vector<int> oldOnes;                 // are deleted without being fetched

private:
    // On the storer's thread, which alone uses the block.
    void OnStored(const MessageStorer::Arrived& arrived) {
        ++job_.stored_;
        if (const ArrivedMessage& outcome = arrived.outcome; outcome.folder && !outcome.deleted)
            ++newMail[outcome.movedTo ? outcome.movedTo : outcome.folder];
        const std::uint64_t size = arrived.message.raw->Size().ValueOr(0);
        head_.resize(8192);
        const auto got = arrived.message.raw->ReadAt(0, head_.data(), head_.size());
        header_.Read(std::string_view(head_).substr(0, got ? *got : 0));
        const HeaderFields fields = header_.Fields();
        const std::string sender = fields.Author().GetAddress();
        job_.Log(LogLevel::Information,
                 job_.account_->Get(AccountProperty::VerboseLog)
                     ? DescribeInDetail(fields, sender, size)
                     : FormatText(NamedText::LogReceived, sender, size) + arrived.outcome.report,
                 LogMark::Received);
    }
    static std::string DescribeInDetail(const HeaderFields& fields, const std::string& sender,
                                        std::uint64_t size) {
        std::vector<std::string> recipients;
        for (const AddressField field : {AddressField::To, AddressField::Cc})
            for (const TRFCAddressItem& item : fields.Addresses(field))
                recipients.push_back(item.GetAddress());
        const std::string type = ToLowerAscii(fields.Value("Content-Type"));
        const bool encrypted =
            type.starts_with("multipart/encrypted") || type.find("pkcs7-mime") != std::string::npos;
        const auto date = fields.Date();
        return FormatText(
            NamedText::LogReceivedMessage, sender, Join(recipients, ", "),
            GetLng(encrypted ? Text::Yes : Text::No), size,
            date ? FormatLocalTime(date->time, DateStyle::Short, DateStyle::Short) : std::string("?"),
            fields.Subject());
    }

    Pop3Job& job_;
    const net::TPopMsgList& list_;
    const std::size_t count_;
    const std::int64_t today_;
    ForgottenMessages forgotten_;
    std::size_t begun_ = 0;
    std::shared_ptr<ByteFile> file_;
    std::unique_ptr<LimitedOutput> output_;
    std::string head_;
    HeaderBlock header_;
    MessageStorer storer_; // last: its thread uses the rest
};

Pop3Job::Pop3Job(const TransferContext& context, Ref<TUser> account, Ref<FolderHandle> inbox, Task task)
    : MailJob(context, std::move(account), LogCategory::Fetch),
      inbox_(std::move(inbox)),
      task_(std::move(task)) {
    SetStatus(
        [&](Status& status) { status.server = account_->Get(AccountProperty::MailServer) + " / POP3"; });
}

Conflict Pop3Job::ConflictWith(TMailConnectionCentreTask& other) {
    const auto* check = dynamic_cast<Pop3Job*>(&other);
    if (!check || check->Account() != Account()) return Conflict::None;
    // One mailbox takes one session. A link's message is never left to an ordinary check.
    const bool same = check->task_.loginOnly == task_.loginOnly && !task_.urlUidl && !check->task_.urlUidl;
    return same ? Conflict::Duplicate : Conflict::Wait;
}

net::Pop3Options Pop3Job::Options(std::stop_token stop) {
    net::Pop3Options options;
    options.connection = ConnectTo(account_->Get(AccountProperty::MailServer), account_->GetReceivePort(),
                                   "POP", std::move(stop));
    options.security = SecurityOf(account_->Get(AccountProperty::ReceiveConnection));
    options.method = static_cast<net::Pop3Method>(account_->Get(AccountProperty::AuthMethod));
    options.login = {account_->GetUserName(), account_->GetPassword()};
    options.prompt = this;
    options.ntlmLevel = account_->Get(AccountProperty::NtlmLevel);
    options.passwordConfirmed = !task_.interactive && !account_->Get(AccountProperty::NewPasswordPending);
    return options;
}

void Pop3Job::Run(std::stop_token stop) {
    stop_ = stop;
    Log(LogLevel::Information, GetLng(NamedText::LogReceiving));
    const auto refuse = [&](TextId reason) {
        Log(LogLevel::Error, GetLng(reason));
        Fail(Error(ErrorKind::Refused, GetLng(reason)));
    };
    if (account_->Get(AccountProperty::ReceiveBioLogin)) return refuse(NamedText::LogNoBiometrics);
    const int method = account_->Get(AccountProperty::AuthMethod);
    const bool showsPassword = method < static_cast<int>(net::Pop3Method::Apop) ||
                               method > static_cast<int>(net::Pop3Method::Rpa); // unknown ones too
    if (SecurityOf(account_->Get(AccountProperty::ReceiveConnection)) == net::Security::Plain &&
        showsPassword && !account_->Get(AccountProperty::PlainLoginAllowed))
        return refuse(NamedText::NetPlainLoginRefused);
    net::TPopSession session(Options(stop));
    if (auto opened = session.Open(); !opened) return FailToConnect(opened.error());
    loggedIn_ = true;
    context_.popLogins->Note(Account(), context_.clock.Steady());
    SetState(JobState::Transferring);
    if (account_->Get(AccountProperty::NewPasswordPending)) {
        account_->Set(AccountProperty::NewPasswordPending, false);
        if (auto saved = account_->SaveSettings(); !saved) LogError("POP", saved.error().text);
    }
    ::mailer::Status done;
    if (!task_.loginOnly)
        done = Check(session);
    else if (auto left = session.Quit(); !left)
        Log(LogLevel::Warning, left.error().text);
    if (!done) return Fail(done.error());
    SetState(JobState::Finished);
}

// Keeps of the account's lists only what is left of them here.
::mailer::Status Pop3Job::Keep(const net::RetrievalHistory& history) {
    std::set<std::string_view> known,
        pending(history.pendingDeletions.begin(), history.pendingDeletions.end());
    for (const auto& entry : history.known) known.insert(entry.uidl);
    auto kept = account_->Retrieved().Keep([&](const std::string& line) {
        const auto entry = net::RetrievalHistory::ParseLines(line);
        return !entry.empty() && known.contains(entry.front().uidl);
    });
    if (!kept) return kept;
    return account_->DeleteFromServer().Keep([&](const std::string& uidl) { return pending.contains(uidl); });
}

// A check that was ended by force may have stored messages that the account doesn't remember yet.
ForgottenMessages Pop3Job::SkipWhatIsHere(net::TPopMsgList& list) {
    std::map<std::string_view, TPopMsgRecord*> fresh;
    for (TPopMsgRecord& record : list.records)
        if (record.Has(TPopMsgRecord::Retrieve) && !record.uidl.empty()) fresh.emplace(record.uidl, &record);
    ForgottenMessages forgotten;
    if (fresh.empty()) return forgotten;
    FolderBase base = inbox_->OpenBase();
    const auto count = base->Count();
    std::vector<std::string> lines;
    RowSelection last = RowSelection::All();
    last.first = count ? std::max(0, *count - kLastStored) : 0;
    const auto walked = base->ForEach(last, [&](const MessageRow& row) {
        const std::string_view uidl = row.Text(MessageField::ServerId);
        if (uidl.empty() && row.Record().Live() && row.Record().Complete())
            forgotten.Add(row.Record().number, row.Record().size);
        const auto found = fresh.find(uidl);
        // A server may give the id of a deleted message to a new one.
        if (found == fresh.end() || found->second->size != row.Record().size) return true;
        TPopMsgRecord& record = *found->second;
        record.Set(TPopMsgRecord::Retrieve, false);
        lines.push_back(net::RetrievalHistory::LineOf(record.HistoryEntry(Today(context_.clock))));
        return true;
    });
    if (!walked) return forgotten;
    if (auto added = account_->Retrieved().Add(lines); !added) LogError("POP", added.error().text);
    return forgotten;
}

::mailer::Status Pop3Job::ApplySelectiveDownload(net::TPopSession& session, net::TPopMsgList& list) {
    std::vector<std::size_t> wanted;
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (list.records[i].Has(TPopMsgRecord::Retrieve)) wanted.push_back(i);
    if (!context_.rules || wanted.empty() || task_.urlUidl || !task_.fetch) return {};
    const auto readHeaders = [&] {
        return session.ReadHeaders(list, wanted, account_->Get(AccountProperty::PreviewLines));
    };
    if (auto applied = context_.rules->ApplySelectiveDownload(inbox_, list, readHeaders, stop_); !applied)
        return applied;

    std::vector<std::string> seen; // ignored for good
    HeaderBlock header;
    for (const TPopMsgRecord& record : list.records) {
        if (!record.Has(TPopMsgRecord::FilterMatched)) continue;
        const bool deletes = record.Has(TPopMsgRecord::Delete);
        if (!deletes && record.Has(TPopMsgRecord::Present))
            seen.push_back(net::RetrievalHistory::LineOf(record.HistoryEntry(Today(context_.clock))));
        header.Read(record.header);
        const HeaderFields fields = header.Fields();
        Log(LogLevel::Information,
            FormatText(deletes ? NamedText::LogDeletedByFilter : NamedText::LogIgnoredByFilter,
                       fields.Text("From"), fields.Text("To"), fields.Subject(), record.uidl, record.size,
                       record.filterName));
    }
    return account_->Retrieved().Add(seen);
}

::mailer::Status Pop3Job::Check(net::TPopSession& session) {
    net::TPopMsgList list;
    if (auto read = session.ReadList(list, account_->Get(AccountProperty::PreviewLines)); !read) return read;

    // Without the list of what was fetched, everything would come again.
    if (auto readable = account_->Retrieved().Add({}); !readable) return readable;
    net::RetrievalHistory history;
    history.known = net::RetrievalHistory::ParseLines(Join(account_->Retrieved().All(), "\n"));
    history.pendingDeletions = account_->DeleteFromServer().All();
    const std::size_t remembered = history.known.size() + history.pendingDeletions.size();
    net::RetrievalRules rules;
    rules.today = Today(context_.clock);
    rules.deleteRetrieved = account_->Get(AccountProperty::DeleteFromServer);
    if (account_->Get(AccountProperty::LeaveForDays))
        rules.keepDays = account_->Get(AccountProperty::LeaveDays);
    rules.chosenByUrl = task_.urlUidl.has_value();
    rules.urlUidl = task_.urlUidl;
    if (!list.ApplyHistory(history, rules))
        return Error(ErrorKind::NotFound, "The server does not have this message any more");
    // An answer with gaps does not prove that a message has gone.
    if (list.complete && history.known.size() + history.pendingDeletions.size() != remembered)
        if (auto kept = Keep(history); !kept) return kept;
    ForgottenMessages forgotten;
    if (!task_.urlUidl) forgotten = SkipWhatIsHere(list);
    if (auto applied = ApplySelectiveDownload(session, list); !applied) return applied;

    const std::uint64_t limit =
        account_->Get(AccountProperty::LimitMessageSize)
            ? static_cast<std::uint64_t>(std::max(0, account_->Get(AccountProperty::SizeLimit))) * 1024
            : 0;
    std::vector<net::Pop3Receiver::Request> requests;
    std::vector<int> oldOnes;
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < list.records.size(); ++i) {
        const TPopMsgRecord& record = list.records[i];
        const int number = static_cast<int>(i + 1);
        if (record.Has(TPopMsgRecord::Retrieve) && task_.fetch) {
            net::Pop3Receiver::Request request{number, std::nullopt, record.size};
            if (limit != 0 && record.size > limit && !task_.urlUidl) {
                request.lines = account_->Get(AccountProperty::PreviewLines);
                Log(LogLevel::Warning, FormatText(NamedText::LogTooLarge, (record.size + 1023) / 1024));
            }
            bytes += record.size;
            requests.push_back(request);
        } else if (record.Has(TPopMsgRecord::Delete) && !record.Has(TPopMsgRecord::Retrieve)) {
            oldOnes.push_back(number);
        }
    }
    Log(LogLevel::Information, FormatText(NamedText::LogMailbox, list.records.size(), requests.size()));
    SetStatus([&](Status& status) {
        status.total = bytes;
        status.count = static_cast<std::uint32_t>(requests.size());
    });

    Receiver receiver(*this, session, list, requests.size(), rules.today, std::move(forgotten));
    ::mailer::Status done = session.Retrieve(requests, receiver);
    // The connection lives while the rest is being stored, so that it can still be deleted on the server.
    while (done && !receiver.Storer().IsIdle()) {
        const auto waited = session.WaitIdle(std::chrono::seconds(30));
        if (!waited) done = waited.error();
    }
    const MessageStorer::Outcome outcome = receiver.Storer().Finish();
    if (done) {
        receiver.oldOnes = std::move(oldOnes);
        done = session.Retrieve({}, receiver);
    }
    // A server that goes without a word owes us nothing but its deletions.
    if (done)
        if (auto left = session.Quit(); !left && !receiver.deleted.empty()) done = left;
    // Only now the server has really deleted them.
    if (done && !receiver.deleted.empty())
        done = account_->DeleteFromServer().Keep(
            [&](const std::string& uidl) { return !receiver.deleted.contains(uidl); });

    Log(done ? LogLevel::Information : LogLevel::Warning,
        FormatText(NamedText::LogReceiveFinished, outcome.stored));
    if (context_.received)
        for (const auto& [folder, count] : receiver.newMail) context_.received(folder, count);
    if (outcome.failed == 0) return done;
    const std::string text =
        FormatText(NamedText::LogNotAllStored, outcome.stored + outcome.failed, outcome.stored);
    Log(LogLevel::Error, text);
    return done ? Error(text) : done;
}

}
