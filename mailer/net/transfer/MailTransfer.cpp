/*
 * Turns requests to check, dispatch, send or settle mail into jobs and hands them to the
 * connection centre. The methods themselves transfer nothing: they look at the account's folders
 * and properties, decide whether a job is needed, and pack handles and message numbers into it.
 * POP3 requests from the protocol handler all end in CheckPop3, whereas sending is split over one
 * job for each matching SMTP server. The noted send requests in the context link the sending
 * methods: Send and SendLater add to them, and FileSent and SettleEarlierRun read them to see
 * whether something is left to settle.
 */
#include "net/transfer/MailTransfer.h"

#include "core/DataFiles.h"
#include "core/Log.h"
#include "message/text/Url.h"
#include "net/transfer/SendingJournal.h"
#include "store/accounts/SmtpServer.h"
#include "store/outbox/Outgoing.h"
#include "store/outbox/SecondDelivery.h"

namespace mailer {

namespace {

// Translates the general calls of a protocol handler into POP3 tasks. It holds only a reference to
// the transfer object, so it must not be used after that object is gone.
class Pop3Handler final : public TProtocolHandler {
public:
    Pop3Handler(Ref<TUser> account, MailTransfer& transfer)
        : TProtocolHandler(std::move(account)), transfer_(transfer) {}
    bool CheckMail(bool interactive) override {
        return transfer_.CheckPop3(Account(), {.interactive = interactive});
    }
    void DispatchOnServer(bool allMessages) override {
        using enum Pop3Job::Dispatch;
        // An explicit dispatch value also bypasses the question for locked accounts in CheckPop3,
        // which is asked only for AsSet.
        transfer_.CheckPop3(Account(), {.interactive = true, .dispatch = allMessages ? All : NewOnly});
    }
    void FetchByUrl(std::string_view url) override {
        const auto link = ParseURL(url);
        // The cast yields null both for a link that could not be parsed and for one of another
        // kind, and both are ignored.
        const auto* message = dynamic_cast<const TURLPOPProtocol*>(link.get());
        if (!message) return;
        // A link that names no message opens the dispatcher with all messages; otherwise the named
        // one becomes the uidl to fetch.
        if (message->message.empty()) return DispatchOnServer(true);
        transfer_.CheckPop3(Account(), {.urlUidl = message->message});
    }

private:
    MailTransfer& transfer_;
};

}

MailTransfer::MailTransfer(const TransferContext& context, MailStore& store, ConnectionCentre& centre,
                           MailCheckers& checkers)
    : context_(context), store_(store), centre_(centre) {
    checkers.Register(MailProtocol::Pop3, [this](Ref<TUser> account) {
        return std::make_unique<Pop3Handler>(std::move(account), *this);
    });
}

bool MailTransfer::CheckPop3(TUser& account, Pop3Job::Task task) {
    // Only a fetch that leaves the dispatcher to the account's settings can raise the question. A
    // mere login, or a task that names its dispatch mode, goes straight on even if the account is
    // locked.
    if (task.fetch && !task.loginOnly && task.dispatch == Pop3Job::Dispatch::AsSet &&
        !account.IsAccessible() && account.Get(AccountProperty::AutoDispatch)) {
        // The account may be removed while the callback runs. This reference keeps the object
        // alive, so that its removal token can still be read afterwards.
        const Ref<TUser> keep(&account);
        const auto chosen = chooseLockedDispatch ? chooseLockedDispatch(account) : Pop3Job::Dispatch::Never;
        if (!chosen || account.GetRemovalToken().stop_requested()) return false;
        task.dispatch = *chosen;
    }
    TMailFolder* inbox = store_.Folders(account).Inbox();
    if (!inbox) return false;
    std::vector<Ref<TUser>> users = store_.Accounts().All();
    // The root is added to the accounts so that folders outside any account are looked at too.
    users.emplace_back(&store_.Root());
    for (const Ref<TUser>& user : users) {
        if (!user->IsAvailable()) continue;
        const FolderTree& tree = store_.Folders(*user);
        // If an IMAP account has the same mailbox, these folders lose what this one deletes there.
        const auto isMirror = [&](const TMailFolder& folder) {
            // For example, the inbox of an IMAP account is left out of the task's folders, but the
            // inbox of another POP3 account stays in, because it does not mirror a server.
            return user->GetProtocol() == MailProtocol::Imap &&
                   (&folder == tree.Inbox() || ShowsMailOfOtherFolders(folder.GetSpecialUse()));
        };
        for (const TMailFolder* folder : tree.All())
            if (folder->HasMessageBase() && !folder->IsVirtual() && !isMirror(*folder))
                task.folders.push_back(folder->Handle());
    }
    // True means that the task was handed to the centre, not that a new check has begun.
    centre_.Add(std::make_shared<Pop3Job>(context_, Ref<TUser>(&account), inbox->Handle(), std::move(task)));
    return true;
}

// Besides deleted and parked messages, this leaves out those that an editor holds. If the Outbox
// has 4, 5 and 6, with 5 parked and 6 open in an editor, the result is 4 alone. When the walk
// fails, the error is logged and the numbers found so far are returned.
std::vector<MessageNumber> MailTransfer::ListQueued(const MailStore& store, const TUser& account) {
    TMailFolder* outbox = store.Folders(account).Outbox();
    if (!outbox || !outbox->HasMessageBase()) return {};
    std::vector<MessageNumber> queued;
    const Ref<FolderHandle> folder = outbox->Handle();
    const auto walked = folder->OpenBase()->ForEach(
        {.exclude = MessageFlag::Deleted | MessageFlag::Parked}, [&](const MessageRow& row) {
            const MessageNumber number = row.Record().number;
            if (!OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Editor, *folder, number))
                queued.push_back(number);
            return true;
        });
    if (!walked) LogError("MailTransfer", walked.error().text);
    return queued;
}

// A job is started for either of two reasons: a message in the Outbox still awaits filing, or a
// send request is left from an earlier run. A locked account, or one without the needed folders,
// gets none.
bool MailTransfer::FileSent(TUser& account) {
    if (!account.IsUnlocked()) return false;
    const FolderTree& tree = store_.Folders(account);
    if (!tree.Outbox() || !tree.Sent() || !tree.Outbox()->HasMessageBase()) return false;
    bool isNeeded = false;
    const auto walked = tree.Outbox()->Handle()->OpenBase()->ForEach(
        {.exclude = MessageFlag::Deleted}, [&](const MessageRow& row) {
            isNeeded |= AwaitsFiling(row.Record());
            // One such message is enough to need the job, so the walk ends at the first.
            return !isNeeded;
        });
    if (!walked) LogError("MailTransfer", walked.error().text);
    // The account may have been locked at the start.
    for (const auto& [number, from] : context_.sendRequests->List(account))
        isNeeded |= from == SendRequests::From::EarlierRun;
    if (isNeeded)
        centre_.Add(SmtpJob::MakeSettling(context_, Ref<TUser>(&account),
                                          {tree.Outbox()->Handle(), tree.Sent()->Handle(), {}}));
    return isNeeded;
}

bool MailTransfer::SendLater(TUser& account, std::vector<MessageNumber> numbers) {
    const FolderTree& tree = store_.Folders(account);
    if (numbers.empty()) numbers = ListQueued(store_, account);
    if (numbers.empty() || !tree.Sent()) return false;
    // This has to precede the creation of the job, which moves the list away.
    context_.sendRequests->Add(account, numbers);
    centre_.Add(SmtpJob::MakeSettling(context_, Ref<TUser>(&account),
                                      {tree.Outbox()->Handle(), tree.Sent()->Handle(), {}},
                                      std::move(numbers)));
    return true;
}

void MailTransfer::SettleEarlierRun(TUser& account) {
    const std::filesystem::path file = account.GetFile(DataFiles::AccountSendingJournal);
    // With the error code, a path that cannot be examined counts as having no journal instead of
    // throwing. The journal is opened only if the file exists and no request is noted already.
    std::error_code failure;
    SendingJournal journal(context_.files, file);
    const FolderTree& tree = store_.Folders(account);
    const bool isNeeded =
        !context_.sendRequests->List(account).empty() ||
        (std::filesystem::exists(file, failure) && journal.Open() && !journal.Left().empty());
    if (!isNeeded || !tree.Outbox() || !tree.Sent()) return;
    centre_.Add(SmtpJob::MakeSettling(context_, Ref<TUser>(&account),
                                      {tree.Outbox()->Handle(), tree.Sent()->Handle(), {}}));
}

// An empty list stands for the whole queue. True means that the requests were noted and the jobs
// were added; how the sending ends is known only later.
bool MailTransfer::Send(TUser& account, std::vector<MessageNumber> numbers) {
    // This comes before the SMTP properties are read below, so that whatever it changes in them
    // counts for this send.
    ApplyChosenSmtpServer(account);
    FolderTree& tree = store_.Folders(account);
    const bool isExchange = account.GetProtocol() == MailProtocol::Exchange;
    const bool hasServer =
        isExchange ? bool(makeExchangeJob) : !account.Get(AccountProperty::SmtpHost).empty();
    if (!tree.Outbox() || !tree.Sent() || !hasServer) return false;
    // The requests note the actual numbers, but the jobs get the caller's list as it was, so an
    // empty one reaches them empty.
    const std::vector<MessageNumber> requested = numbers.empty() ? ListQueued(store_, account) : numbers;
    if (requested.empty()) return false;
    context_.sendRequests->Add(account, requested);
    const SmtpJob::Folders folders{
        tree.Outbox()->Handle(), tree.Sent()->Handle(), {account.GetAttachmentDir()}};
    if (isExchange) {
        centre_.Add(makeExchangeJob(account, folders, std::move(numbers)));
        return true;
    }
    std::vector<TSmtpServer> filtered;
    std::vector<std::string> conditions;
    bool popFirst = account.Get(AccountProperty::PopBeforeSmtp);
    if (context_.rules && account.Get(AccountProperty::SeveralSmtpServers))
        for (const TSmtpServer& server : GetSmtpServers(account)) {
            // Only an active server with its filter switched on gets a route of its own. The lists
            // of servers and conditions grow together, so an index means the same server in both.
            if (!server.Get(TSmtpServer::kActive) || !server.Get(TSmtpServer::kFilterOn)) continue;
            filtered.push_back(server);
            conditions.push_back(server.Get(TSmtpServer::kFilter));
            popFirst = popFirst || server.Get(TSmtpServer::kPopFirst);
        }
    // The login is added ahead of the SMTP jobs, and is left out while an earlier POP3 login still
    // counts as valid.
    if (popFirst && !context_.popLogins->IsValid(account.Number(), context_.clock.Steady()))
        CheckPop3(account, {.loginOnly = true});
    // Each server has a job of its own, so that an unreachable one holds up only its own messages.
    for (std::size_t i = 0; i <= filtered.size(); ++i) {
        // The loop runs once more than there are filtered servers. With two of them, the jobs have
        // the indexes 0, 1 and 2, and the last has no server in its route; with none, that is the
        // only job. Every route carries all the conditions, not just its own.
        SmtpJob::Route route{conditions, i, i < filtered.size() ? std::optional(filtered[i]) : std::nullopt};
        centre_.Add(
            std::make_shared<SmtpJob>(context_, Ref<TUser>(&account), folders, numbers, std::move(route)));
    }
    return true;
}

}
