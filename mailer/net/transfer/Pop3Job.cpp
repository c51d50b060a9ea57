#include "net/transfer/Pop3Job.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/Thread.h"
#include "message/rfc822/HeaderFields.h"
#include "net/TextNames.h"
#include "net/biometrics/BioApi.h"
#include "net/biometrics/BioLogin.h"
#include "net/transfer/DispatchRound.h"
#include "net/transfer/KnownMail.h"
#include "net/transfer/MailReceiver.h"
#include "net/transfer/ReusedIds.h"
#include "net/transfer/TextNames.h"
#include "net/transfer/TokenLogin.h"
#include "net/transfer/TransferRules.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/PurgeGuard.h"

namespace mailer {

using net::TPopMsgRecord;

namespace {

// With this many known messages, LIST costs more than a round trip and is sent only if something is new.
constexpr std::size_t kLargeMailbox = 1000;

// Lines of the history for messages that the user of the dispatcher wants once more. They tell how many
// copies there are when it has been stored again. Without them, deleting one copy would count for all, and no
// other computer would learn that the user has changed a deletion.
constexpr Property<std::string> kWantedAgain{33312, "WantedAgain"};

bool IsLineBroken(const Error& error) {
    return error.kind == ErrorKind::Closed || error.kind == ErrorKind::TimedOut;
}

// Adds the lines of a message that is not to be fetched. Without a day, it stays on the server.
void AddRefused(const TPopMsgRecord& record, std::vector<std::string>& lines) {
    if (const std::string digest = DigestShownHeader(record); !digest.empty())
        lines.push_back(LineOf(HeaderNote{digest, record.uidl}));
    lines.push_back(net::RetrievalHistory::LineOf({.uidl = record.uidl, .copies = 0}));
}

}

// Reads the account's history on a thread of its own, while the job waits for the server.
class Pop3Job::HistoryReader {
public:
    explicit HistoryReader(const IdList& list)
        : thread_("history", [this, &list](std::stop_token) {
              const auto lines = list.Text();
              history_ = lines ? Result(net::RetrievalHistory::Parse(*lines)) : lines.error();
          }) {}

    // The history lacks the deletions.
    Result<net::RetrievalHistory>& Wait() {
        thread_.Join();
        return history_;
    }

private:
    // Kept if the thread throws.
    Result<net::RetrievalHistory> history_ = Error(GetLng(NamedText::LogHistoryNotRead));
    platform::Thread thread_;
};

Pop3Job::Pop3Job(const TransferContext& context, Ref<TUser> account, Ref<FolderHandle> inbox, Task task)
    : MailJob(context, std::move(account), LogCategory::Fetch),
      inbox_(std::move(inbox)),
      task_(std::move(task)) {
    SetStatus([&](JobStatus& status) {
        status.name = FormatText(task_.loginOnly                       ? Text::POPAuthentication
                                 : task_.dispatch == Dispatch::All     ? Text::DispatchALLMessages
                                 : task_.dispatch == Dispatch::NewOnly ? Text::DispatchNEWMessages
                                                                       : Text::CheckMail,
                                 AccountName());
        status.server = account_->Get(AccountProperty::MailServer) + " / POP3";
    });
}

void Pop3Job::OnDisconnect(DisconnectKind kind) {
    if (kind != DisconnectKind::AfterThisStep) return;
    endSoon_ = true;
    if (const auto round = round_.load()) round->Cancel();
}

Conflict Pop3Job::ConflictWith(TMailConnectionCentreTask& other) {
    const auto* check = dynamic_cast<Pop3Job*>(&other);
    if (!check || check->Account() != Account()) return Conflict::None;
    // If a check that starts by itself waited for a session in which the user is choosing, it would fetch
    // everything as soon as that loses its connection.
    const bool isAutomatic = !task_.interactive && !task_.loginOnly && !task_.urlUidl;
    if (isAutomatic && check->IsOpenedByUser()) return Conflict::Duplicate;
    // One that the user has asked for waits, but ends in this case.
    if (!IsOpenedByUser() && !task_.loginOnly && check->IsOpenedByUser())
        awaitedChoice_ = check->isChoiceLost_;
    // One mailbox takes one session. A link's message is never left to an ordinary check.
    const bool same = check->task_.loginOnly == task_.loginOnly && check->task_.dispatch == task_.dispatch &&
                      !task_.urlUidl && !check->task_.urlUidl;
    return same ? Conflict::Duplicate : Conflict::Wait;
}

net::Pop3Options Pop3Job::Options(std::stop_token stop) {
    net::Pop3Options options;
    options.security = SecurityOf(account_->Get(AccountProperty::ReceiveConnection));
    // An IMAP account may also need a POP3 login, before it can send.
    const std::int32_t port = account_->Get(
        options.security == net::Security::Tls ? AccountProperty::Pop3TlsPort : AccountProperty::Pop3Port);
    options.connection = ConnectTo(account_->Get(AccountProperty::MailServer), port, "POP", stop);
    options.method = static_cast<net::LoginMethod>(account_->Get(AccountProperty::AuthMethod));
    options.login = MailboxLogin();
    usesToken_ = options.method == net::LoginMethod::TokenCramMd5;
    if (usesToken_)
        options.readTokenPassword =
            TokenLogin::Receiving(account_->GetSettings(), account_->Context().secrets).Reader(stop);
    if (account_->Get(AccountProperty::ReceiveBioLogin)) {
        const bool keeps = account_->Get(AccountProperty::ReceiveBioCache);
        options.biometrics = std::make_shared<net::BioLogin>(net::BioLogin{
            account_->Get(AccountProperty::ReceiveBioReaderName), Account(),
            std::chrono::minutes(keeps ? account_->Get(AccountProperty::ReceiveBioCacheTime) : 0),
            context_.clock});
    }
    options.forceTop = context_.pop3ForceTop;
    options.prompt = this;
    options.ntlmLevel = account_->Get(AccountProperty::NtlmLevel);
    options.passwordConfirmed = !task_.interactive && !account_->Get(AccountProperty::NewPasswordPending);
    return options;
}

bool Pop3Job::IsOpenedByUser() const {
    return task_.urlUidl || task_.dispatch == Dispatch::NewOnly || task_.dispatch == Dispatch::All;
}

void Pop3Job::NoteChecked(bool isServerThere) {
    if (task_.loginOnly || !context_.checked) return;
    context_.checked(Account(), IsOpenedByUser() ? CheckEnd::OpenedByUser
                                : isServerThere  ? CheckEnd::Done
                                                 : CheckEnd::NoServer);
}

void Pop3Job::Run(std::stop_token stop) {
    stop_ = stop;
    if (awaitedChoice_ && *awaitedChoice_) return LogAndFail(Error(GetLng(NamedText::NetClosed)));
    // An earlier check must not be repeated while the user is choosing. It would wait for the end of this
    // session, and then fetch everything.
    if (IsOpenedByUser()) NoteChecked(true);
    // Everything on the server would seem to be new.
    if (auto there = CheckDisk(*account_); !there) return LogAndFail(there.error());
    std::optional<HistoryReader> history;
    if (!task_.loginOnly) history.emplace(account_->Retrieved());
    Log(LogLevel::Information, GetLng(NamedText::LogReceiving));
    const auto refuse = [&](TextId reason) { LogAndFail(Error(ErrorKind::Refused, GetLng(reason))); };
    if (account_->Get(AccountProperty::ReceiveBioLogin) && !net::LoadBioApi())
        return refuse(NamedText::LogNoBiometrics);
    if (RevealsPassword(net::LoginProtocol::Pop3)) return refuse(NamedText::NetPlainLoginRefused);
    net::TPopSession session(Options(stop));
    const Status opened = session.Open();
    if (!task_.loginOnly) NoteLogin(opened, stop);
    if (!opened) {
        NoteChecked(NeedsUser(opened.error()));
        context_.popLogins->NoteFailure(Account(), !NeedsUser(opened.error()));
        return FailToConnect(opened.error());
    }
    loggedIn_ = true;
    context_.popLogins->Note(Account(), context_.clock.Steady());
    SetState(JobState::Transferring);
    if (account_->Get(AccountProperty::NewPasswordPending)) {
        account_->Set(AccountProperty::NewPasswordPending, false);
        if (auto saved = account_->SaveSettings(); !saved) LogError("POP", saved.error().text);
    }
    if (!task_.loginOnly) {
        const auto isOther = NoteServer(
            *account_, [&] { return KnownMail(*account_, task_.folders, *this).IsOnServer(session); });
        if (!isOther) {
            NoteChecked(!IsLineBroken(isOther.error()));
            return LogAndFail(isOther.error());
        }
        if (*isOther) history.emplace(account_->Retrieved());
    }
    const bool hasSounds = context_.playSound && (task_.interactive || task_.urlUidl);
    if (hasSounds) context_.playSound("AccountLogon");
    const Status done = task_.loginOnly ? ConfirmLogin(session) : Check(session, *history);
    if (hasSounds) context_.playSound("AccountLogoff");
    NoteChecked(done || !IsLineBroken(done.error()));
    if (!done) return Fail(done.error());
    SetState(JobState::Finished);
}

Status Pop3Job::ConfirmLogin(net::TPopSession& session) {
    if (const auto count = session.CountMessages(); !count) return count.error();
    if (auto left = session.Quit(); !left) Log(LogLevel::Warning, left.error().text);
    return {};
}

Status Pop3Job::Logged(Status status) {
    if (!status) Log(LogLevel::Error, status.error().text);
    return status;
}

std::vector<Ref<FolderHandle>> Pop3Job::SearchedFolders() const {
    const bool maySeeAgain = account_->Get(AccountProperty::ExpectsRepeatedMail) || !unconfirmed_.empty() ||
                             account_->Get(AccountProperty::HasReusedIds);
    return maySeeAgain ? task_.folders : std::vector<Ref<FolderHandle>>();
}

std::map<std::string, net::RetrievalHistory::Entry> Pop3Job::FindWantedAgain() const {
    std::map<std::string, net::RetrievalHistory::Entry> entries;
    for (auto& entry : net::RetrievalHistory::ParseLines(account_->Get(kWantedAgain)))
        entries.insert_or_assign(entry.uidl, entry);
    return entries;
}

Status Pop3Job::NoteWantedAgain(const net::TPopMsgList& list, const net::RetrievalHistory& history) {
    std::set<std::string_view> wanted;
    for (const TPopMsgRecord& record : list.records)
        if (record.Has(TPopMsgRecord::InHistory) &&
            (record.Has(TPopMsgRecord::Retrieve) || !record.Has(TPopMsgRecord::Present)))
            wanted.insert(record.uidl);
    std::string lines;
    for (net::RetrievalHistory::Entry entry : history.known) {
        // A large message of which only the notice is here has no day.
        if (!wanted.contains(entry.uidl) || (entry.copies != 0 && entry.day == 0)) continue;
        entry.isUndeleted |= entry.copies == 0;
        entry.copies = std::min(entry.copies + 1, ReceivedEntry::kMostCopies);
        lines += net::RetrievalHistory::LineOf(entry) + "\n";
    }
    if (lines.empty()) return {};
    account_->Set(kWantedAgain, account_->Get(kWantedAgain) + lines);
    return account_->SaveSettings();
}

std::uint64_t Pop3Job::SizeLimit() const {
    if (!account_->Get(AccountProperty::LimitMessageSize)) return 0;
    return static_cast<std::uint64_t>(std::max(0, account_->Get(AccountProperty::SizeLimit))) * 1024;
}

void Pop3Job::NoteHandled(int number) {
    if (account_->Get(AccountProperty::LastServerMessage) != number)
        account_->Set(AccountProperty::LastServerMessage, number);
}

Status Pop3Job::Forget(const std::set<std::string>& uidls) {
    // The history goes first: without the unconfirmed deletion, a stale line would hide a new message.
    const auto kept = account_->Retrieved().Keep([&](const std::string& line) {
        const std::string_view uidl = GetIdOfLine(line);
        return uidl.empty() || !uidls.contains(std::string(uidl));
    });
    if (!kept) return kept;
    return account_->DeleteFromServer().Keep([&](const std::string& line) {
        return !uidls.contains(std::string(net::RetrievalHistory::UidlOfDeletion(line)));
    });
}

Status Pop3Job::ForgetDeletions(const std::set<std::string>& lines) {
    if (lines.empty()) return {};
    return account_->DeleteFromServer().Keep([&](const std::string& line) { return !lines.contains(line); });
}

Status Pop3Job::KeepOnly(const net::RetrievalHistory& history,
                         const std::vector<std::string>& deletionsRead) {
    std::set<std::string_view> known;
    for (const auto& entry : history.known) known.insert(entry.uidl);
    const auto kept = account_->Retrieved().Keep([&](const std::string& line) {
        return known.contains(GetIdOfLine(line)) || IsNoteOfSentMail(line, GetToday(context_.clock));
    });
    if (!kept) return kept;
    // Deletions that the user has requested since the list was read stay.
    std::set<std::string> gone(deletionsRead.begin(), deletionsRead.end());
    for (const std::string& uidl : history.pendingDeletions) gone.erase(uidl);
    for (const auto& [uidl, digest] : history.unconfirmedDeletions)
        gone.erase(net::RetrievalHistory::UnconfirmedLine(uidl, digest));
    return ForgetDeletions(gone);
}

Status Pop3Job::Commit(net::TPopSession& session, const MailReceiver& receiver) {
    if (receiver.deleted.empty()) {
        (void)session.Quit(); // Nothing depends on the reply.
        return {};
    }
    // From QUIT on, the server may give these ids to new messages, whether or not its reply arrives.
    const Status noted = Logged(account_->DeleteFromServer().Add(receiver.DescribeDeletions()));
    if (!noted) return noted;
    if (auto left = session.Quit(); !left) return left;
    return Logged(Forget(receiver.deleted));
}

Status Pop3Job::ChooseMessages(net::TPopSession& session, HistoryReader& reader, net::TPopMsgList& list) {
    const int headerLines = account_->Get(AccountProperty::PreviewLines);
    // The number of the last message, if it is known, saves waiting for the history.
    const bool isLarge =
        std::cmp_greater_equal(account_->Get(AccountProperty::LastServerMessage), kLargeMailbox) ||
        (reader.Wait() && reader.Wait()->known.size() >= kLargeMailbox);
    using Sizes = net::TPopSession::Sizes;
    if (auto read = session.ReadList(list, headerLines, isLarge ? Sizes::Later : Sizes::Now); !read)
        return read;

    // Without the history, every message would be fetched again.
    if (!reader.Wait()) return Logged(reader.Wait().error());
    net::RetrievalHistory history = std::move(*reader.Wait());
    const std::vector<std::string> deletions = account_->DeleteFromServer().All();
    history.ReadDeletions(deletions);
    const std::size_t remembered = history.known.size() + deletions.size();
    if (auto separated = session.SeparateSharedIds(list, history, headerLines); !separated) return separated;

    net::RetrievalRules rules;
    rules.today = GetToday(context_.clock);
    rules.deleteRetrieved = account_->Get(AccountProperty::DeleteFromServer);
    // 0 days is what an account stores whose limit was never filled in.
    if (account_->Get(AccountProperty::LeaveForDays) && account_->Get(AccountProperty::LeaveDays) > 0)
        rules.keepDays = account_->Get(AccountProperty::LeaveDays);
    if (rules.keepDays && IsClockFarAheadOfLastCheck(*account_)) {
        Log(LogLevel::Warning, GetLng(NamedText::LogOldOnesKept));
        rules.keepDays.reset();
    }
    const KnownMail here(*account_, task_.folders, *this);
    ReusedIds reused(*account_, here, list, history, rules);
    if (auto found = reused.Find(session); !found) return found;
    auto headers = reused.Forget(context_.actions);
    if (!headers) return Logged(headers.error());
    receivedHeaders_ = std::move(*headers);
    rules.chosenByUrl = task_.urlUidl.has_value();
    rules.urlUidl = task_.urlUidl;
    // While a server cannot reach its disk, it may report an empty mailbox. Later, everything is there again.
    std::vector<net::RetrievalHistory::Entry> kept;
    if (list.records.empty())
        std::ranges::copy_if(history.known, std::back_inserter(kept),
                             [](const auto& entry) { return IsLongId(entry.uidl); });
    if (!list.ApplyHistory(history, rules)) TellUser(FormatText(Text::CouldNotFindAMessage, *task_.urlUidl));
    if (list.records.empty()) history.known = std::move(kept);
    // An answer with gaps does not prove that a message has gone.
    if (list.complete &&
        history.known.size() + history.pendingDeletions.size() + history.unconfirmedDeletions.size() !=
            remembered)
        if (auto updated = Logged(KeepOnly(history, deletions)); !updated) return updated;
    unconfirmed_ = std::move(history.unconfirmedDeletions);
    requested_.insert(history.pendingDeletions.begin(), history.pendingDeletions.end());
    if (list.CountMarked().count > 0)
        if (auto read = session.ReadSizes(list); !read) return read;
    return ApplySelectiveDownload(session, list);
}

Status Pop3Job::ApplySelectiveDownload(net::TPopSession& session, net::TPopMsgList& list) {
    std::vector<std::size_t> wanted;
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (list.records[i].Has(TPopMsgRecord::Retrieve)) wanted.push_back(i);
    if (!context_.rules || wanted.empty() || !task_.fetch) return {};
    if (task_.urlUidl && list.records[wanted.front()].uidl == *task_.urlUidl) return {};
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
        if (!deletes && record.Has(TPopMsgRecord::Present)) AddRefused(record, seen);
        header.Read(record.header);
        const HeaderFields fields = header.Fields();
        Log(LogLevel::Information,
            FormatText(deletes ? NamedText::LogDeletedByFilter : NamedText::LogIgnoredByFilter,
                       fields.Text("From"), fields.Text("To"), fields.Subject(), record.uidl, record.size,
                       record.filterName));
    }
    return Logged(account_->Retrieved().Add(seen));
}

Pop3Job::Dispatch Pop3Job::DispatchKind(const net::TPopMsgList& list) const {
    if (!context_.dispatch || !task_.fetch) return Dispatch::Never;
    if (task_.dispatch != Dispatch::AsSet) return task_.dispatch;
    if (task_.urlUidl) return Dispatch::NewOnly;
    if (!account_->Get(AccountProperty::AutoDispatch)) return Dispatch::Never;
    if (account_->Get(AccountProperty::DispatchAll)) return Dispatch::All;
    const auto isNew = [](const TPopMsgRecord& record) { return record.Has(TPopMsgRecord::New); };
    return std::ranges::any_of(list.records, isNew) ? Dispatch::NewOnly : Dispatch::Never;
}

Result<bool> Pop3Job::AskDispatcher(net::TPopSession& session, net::TPopMsgList& list, Dispatch kind) {
    std::vector<std::size_t> shown;
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (kind == Dispatch::All || list.records[i].Has(TPopMsgRecord::Retrieve)) shown.push_back(i);
    Status read = shown.empty() ? Status() : session.ReadSizes(list);
    if (read) read = session.ReadHeaders(list, shown, account_->Get(AccountProperty::PreviewLines));
    if (!read) return read.error();

    const auto round = std::make_shared<DispatchRound>(account_, list, task_.interactive || task_.urlUidl);
    if (round->entries.empty()) return true;
    OnStatus(GetLng(Text::WaitingForDispatcher));
    std::vector<std::size_t> toDelete;
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (list.records[i].Has(TPopMsgRecord::Delete)) toDelete.push_back(i);
    round_ = round;
    if (endSoon_) return false;
    context_.dispatch(round);
    const auto proceeds = round->Serve(session, list);
    round_.store(nullptr);
    if (!proceeds || !*proceeds) return proceeds;
    userChose_ = true;
    // Only what the user unticked is withdrawn, not a deletion requested while the window was open.
    std::vector<std::string> spared;
    for (const std::size_t i : toDelete)
        if (!list.records[i].Has(TPopMsgRecord::Delete)) spared.push_back(list.records[i].uidl);
    if (auto kept = Logged(RememberChoices(list, spared)); !kept) return kept.error();
    return true;
}

Status Pop3Job::RememberChoices(const net::TPopMsgList& list, const std::vector<std::string>& spared) {
    const auto lines = account_->Retrieved().Text();
    if (!lines) return lines.error();
    net::RetrievalHistory history{net::RetrievalHistory::ParseLines(*lines), {}};
    if (auto noted = NoteWantedAgain(list, history); !noted) return noted;
    list.CutHistoryToChoice(history);
    std::set<std::string> settled;
    std::vector<std::string> seen; // marked as read, but not to be fetched
    for (const TPopMsgRecord& record : list.records) {
        if (!record.Has(TPopMsgRecord::Present) || record.Has(TPopMsgRecord::Retrieve) ||
            record.Has(TPopMsgRecord::InHistory) || record.uidl.empty())
            continue;
        AddRefused(record, seen);
        // An unconfirmed deletion would override the history and have the message fetched after all.
        if (const auto old = unconfirmed_.find(record.uidl); old != unconfirmed_.end())
            settled.insert(net::RetrievalHistory::UnconfirmedLine(old->first, old->second));
    }
    if (auto kept = KeepOnly(history, spared); !kept) return kept;
    if (auto added = account_->Retrieved().Add(seen); !added) return added;
    return ForgetDeletions(settled);
}

void Pop3Job::Open(const std::string& uidl, const ArrivedMessage& arrived) {
    if (!arrived.folder || arrived.deleted) return;
    if (!arrived.movedTo) return context_.open(arrived.folder->FolderNumber(), arrived.number);
    if (const MessageTracker* tracker = context_.actions.Tracker()) {
        const auto place = tracker->Follow({arrived.folder->FolderNumber(), arrived.number});
        if (place) context_.open(place->folder, place->number);
        return;
    }
    MessageNumber number = 0;
    const auto walked = arrived.movedTo->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        if (row.Text(MessageField::ServerId) == uidl) number = row.Record().number;
        return true;
    });
    if (walked && number != 0 && !uidl.empty()) context_.open(arrived.movedTo->FolderNumber(), number);
}

Status Pop3Job::Check(net::TPopSession& session, HistoryReader& reader) {
    net::TPopMsgList list;
    if (auto chosen = ChooseMessages(session, reader, list); !chosen) return chosen;
    const Dispatch dispatch = DispatchKind(list);
    if (dispatch != Dispatch::Never) {
        const auto proceeds = AskDispatcher(session, list, dispatch);
        *isChoiceLost_ = !proceeds;
        if (!proceeds) return proceeds.error();
        if (!*proceeds) {
            (void)session.Quit(); // Nothing was deleted, so nothing needs confirming.
            return {};
        }
    }

    // The user of the dispatcher has seen the sizes.
    const std::uint64_t limit = dispatch == Dispatch::Never ? SizeLimit() : 0;
    std::vector<net::Pop3Receiver::Request> requests;
    std::vector<int> oldOnes;
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < list.records.size(); ++i) {
        const TPopMsgRecord& record = list.records[i];
        const int number = static_cast<int>(i + 1);
        if (record.Has(TPopMsgRecord::Retrieve) && task_.fetch) {
            net::Pop3Receiver::Request request{number, std::nullopt, record.size};
            if (limit != 0 && record.size > limit && task_.urlUidl != record.uidl) {
                request.lines = account_->Get(AccountProperty::PreviewLines);
                Log(LogLevel::Warning, FormatText(NamedText::LogTooLarge, (record.size + 1023) / 1024));
            }
            bytes += record.size;
            requests.push_back(request);
        } else if (record.Has(TPopMsgRecord::Delete) && !record.Has(TPopMsgRecord::Retrieve)) {
            oldOnes.push_back(number);
        }
    }
    Log(LogLevel::Information,
        FormatText(list.records.size() == 1 ? NamedText::LogMailboxOne : NamedText::LogMailbox,
                   list.records.size(), requests.size()));
    progress_.Expect(requests.size(), bytes);

    MailReceiver receiver(
        {.account = account_,
         .inbox = inbox_,
         .actions = context_.actions,
         .clock = context_.clock,
         .stop = stop_,
         .endSoon = endSoon_,
         .progress = progress_,
         .events = *this,
         .logReceived =
             [this](const std::string& text) { Log(LogLevel::Information, text, LogMark::Received); }},
        {.list = list,
         .count = requests.size(),
         .sizeLimit = limit,
         .userChose = userChose_,
         .urlUidl = task_.urlUidl,
         .searchedFolders = SearchedFolders(),
         .wantedAgain = FindWantedAgain(),
         .unconfirmed = unconfirmed_,
         .receivedHeaders = std::move(receivedHeaders_)},
        session);
    Status done = session.Retrieve(requests, receiver);
    // The connection lives while the rest is being stored, so that it can still be deleted on the server.
    while (done && !receiver.Storer().IsIdle()) {
        OnStatus(GetLng(Text::ImportingMessages));
        const auto waited = session.WaitIdle(std::chrono::seconds(30));
        if (!waited) done = waited.error();
    }
    const MessageStorer::Outcome outcome = receiver.Storer().Finish();
    if (auto settled = Logged(ForgetDeletions(receiver.settled)); done) done = settled;
    // If the reply to QUIT is lost, the next check recognises these messages by their headers.
    std::vector<std::size_t> reusable;
    for (const int number : oldOnes)
        if (const auto index = static_cast<std::size_t>(number - 1); !IsLongId(list.records[index].uidl))
            reusable.push_back(index);
    if (done && !reusable.empty()) done = session.ReadHeaders(list, reusable, 0);
    if (done) {
        // The user may have undeleted messages since the check began.
        std::erase_if(oldOnes, [&](int number) {
            const std::string& uidl = list.records[static_cast<std::size_t>(number - 1)].uidl;
            return requested_.contains(uidl) && !account_->DeleteFromServer().Contains(uidl);
        });
        receiver.DeleteUnfetched(std::move(oldOnes));
        done = session.Retrieve({}, receiver);
    }
    NoteHandled(done && !endSoon_ ? static_cast<int>(list.records.size()) : receiver.lastHandled);
    if (done) done = Commit(session, receiver);
    if (done && receiver.refusal) done = *receiver.refusal;
    // Rules that are still to run must not take these messages for old ones. Nor must they the next ones,
    // because Gmail hands out much new mail in portions, the oldest first. In a new account, all portions may
    // be years old.
    const std::int64_t today = GetToday(context_.clock);
    std::int64_t lastCheck = account_->Get(AccountProperty::LastCompleteCheck);
    if (!outcome.awaitsRules)
        lastCheck = requests.empty() || lastCheck == 0
                        ? today
                        : std::clamp(GetDay(receiver.latestArrival), std::min(lastCheck, today), today);
    if (done && outcome.failed == 0 && !endSoon_ && dispatch == Dispatch::Never && task_.fetch &&
        !task_.urlUidl && list.complete &&
        (account_->Get(AccountProperty::ExpectsRepeatedMail) || !account_->Get(kWantedAgain).empty() ||
         account_->Get(AccountProperty::HasReusedIds) || !account_->Get(AccountProperty::HasCompleteList) ||
         account_->Get(AccountProperty::LastCompleteCheck) != lastCheck)) {
        account_->Set(AccountProperty::ExpectsRepeatedMail, false);
        account_->Set(AccountProperty::HasReusedIds, false);
        account_->Set(AccountProperty::HasCompleteList, true);
        account_->Set(AccountProperty::LastCompleteCheck, lastCheck);
        account_->Set(kWantedAgain, "");
        done = Logged(account_->SaveSettings());
    }

    Log(done ? LogLevel::Information : LogLevel::Warning,
        FormatText(outcome.stored == 1 ? NamedText::LogReceivedOne : NamedText::LogReceiveFinished,
                   outcome.stored));
    if (context_.received && !receiver.newMail.empty()) context_.received(receiver.newMail);
    if (context_.open)
        for (const auto& [uidl, arrived] : receiver.toOpen) Open(uidl, arrived);
    if (outcome.failed == 0) return done;
    const std::string text =
        FormatText(NamedText::LogNotAllStored, outcome.stored + outcome.failed, outcome.stored);
    Log(LogLevel::Error, text);
    return done ? Error(text) : done;
}

}
