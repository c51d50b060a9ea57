#include "imap/folders/ImapService.h"

#include <algorithm>

#include "core/Log.h"
#include "core/SyncOnce.h"
#include "core/Texts.h"
#include "imap/folders/ChangedFolders.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/FolderMaintenance.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/LostMail.h"
#include "imap/folders/MessageActions.h"
#include "imap/folders/RenamedFolders.h"
#include "imap/folders/SentCopies.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/TreeSync.h"
#include "message/charsets/ImapNames.h"
#include "net/Wait.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/PurgeGuard.h"
#include "store/msgbase/StoppableReads.h"
#include "store/msgbase/TextNames.h"
#include "store/tracking/ServerMoves.h"

namespace mailer::imap {

namespace {

using Listing = TImapGetFolderContentsTask;

// Returns how many of the server's folders are not in the tree because they are not subscribed.
std::size_t CountHidden(const FolderTree& tree, const FolderListing& listing) {
    return static_cast<std::size_t>(std::ranges::count_if(listing.folders, [&](const ServerFolder& folder) {
        return folder.isListed && folder.isSelectable && !folder.isSubscribed &&
               !FindImapFolder(tree, folder.rawName);
    }));
}

class TUserIMAPMailChecker final : public TProtocolHandler {
public:
    TUserIMAPMailChecker(Ref<TUser> account, ImapService& service)
        : TProtocolHandler(std::move(account)), service_(service) {}

    bool CheckMail(bool interactive) override {
        if (!ConnectOnDemand(TUser::ConnectTrigger::Asked)) return false;
        const auto account = service_.FindAccount(Account());
        if (const auto session = account->GetSession(); session && interactive) session->RetryNow();
        for (const Mirror& mirror : account->Mirrors()) {
            const DownloadOptions options = mirror->GetSettings().download;
            if ((interactive ? options.onUserCheck : options.onPeriodicCheck) &&
                mirror->GetState().presence == Mailbox::Presence::Selectable)
                account->Add(std::make_shared<Listing>(*account, mirror, Listing::Reason::Check));
        }
        account->CheckFolders(false);
        account->RetryHooks();
        // Some servers do not tell that flags have changed in a folder that is not selected.
        if (interactive)
            for (const auto& shown : account->Shown()) account->OnFlagsUnknown(shown);
        if (interactive) service_.Run(Account(), MakeUpdateSubscriptionTask());
        return true;
    }
    void DispatchOnServer(bool) override { ConnectOnDemand(TUser::ConnectTrigger::Asked); }
    void RefreshFolders() override { service_.Update(); }
    void UpdateFolders(const std::function<void(const Status&)>& done) override {
        if (!service_.FindAccount(Account())) service_.Update();
        service_.Run(Account(), MakeUpdateSubscriptionTask(), [done](const Status& updated) {
            const bool isUnanswered = !updated && IsLoginUnanswered(updated.error());
            done(isUnanswered ? Error(ErrorKind::WrongKey, updated.error().text) : updated);
        });
    }
    bool ConnectOnDemand(TUser::ConnectTrigger trigger) override {
        if (!service_.FindAccount(Account())) service_.Update();
        const auto account = service_.FindAccount(Account());
        return account && account->WillExecuteImapAction(trigger);
    }
    // Server folders are moved on the server, by a rename task.
    bool CanMoveFolder(const TMailFolder& folder, const TMailFolder& target) const override {
        return !folder.IsImap() && TProtocolHandler::CanMoveFolder(folder, target);
    }

private:
    ImapService& service_;
};

template <class T>
void SetIfChanged(TMailFolder& folder, const Property<T>& property, std::uint32_t value) {
    if (folder.Get(property) != static_cast<T>(value)) folder.Set(property, static_cast<T>(value));
}

using DropList = decltype(TImapFolderWatcher::State::drops);

std::string TextOfDrops(const DropList& drops) {
    std::vector<std::string> parts;
    for (const auto& [uid, time] : drops) parts.push_back(std::to_string(uid) + ":" + std::to_string(time));
    return Join(parts, " ");
}

DropList ReadDrops(std::string_view text) {
    DropList drops;
    for (std::string_view part : Split(text, ' ')) {
        const auto uid = ParseInteger<Uid>(CutToken(part, ':'));
        const auto time = ParseInteger<std::uint32_t>(part);
        if (uid && time) drops.emplace_back(*uid, *time);
    }
    return drops;
}

Error NotConnected(const TUser& account) {
    return {ErrorKind::Busy, FormatText(NamedText::ImapNotConnected, account.GetName())};
}

// A local folder holds incomplete messages if its mail comes from a folder that the server has lost.
Error NotFetched(const FolderHandle& folder) {
    return folder.IsServerFolder() ? NotConnected(folder.Account())
                                   : Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotStored));
}

bool IsSelectable(const FolderTreeTask& task, const std::string& rawName) {
    return task.listing && std::ranges::any_of(task.listing->folders, [&](const ServerFolder& folder) {
               return folder.isListed && folder.isSelectable && IsSameMailbox(folder.rawName, rawName);
           });
}

}

class ImapService::Parts final : public RemoteParts {
public:
    explicit Parts(const ImapService& service) : service_(service) {}

    Status FetchText(FolderHandle& folder, MessageNumber number) const override {
        const Status fetched = service_.Fetch(folder, {&number, 1}, true);
        const Place place = service_.Locate(folder);
        // A reader that was stopped no longer needs the text later, either.
        if (fetched || !place || place.account->IsConnected() || !CheckStop() ||
            std::this_thread::get_id() == service_.mainThread_)
            return fetched;
        place.account->FetchWhenConnected(place.mirror, number);
        return Error(fetched.error().kind, GetLng(NamedText::ImapTextNotHere), fetched.error().text);
    }
    Result<std::shared_ptr<const ByteFile>> Fetch(FolderHandle& folder, const MessageRecord& message,
                                                  const std::string& partPath) const override {
        const Place place = service_.Locate(folder);
        if (!place) return NotFetched(folder);
        // The session may need the main thread to start or to ask for a password.
        if (std::this_thread::get_id() == service_.mainThread_)
            return service_.Fetch(folder, {&message.number, 1}, false).error();
        auto file = LoadAttachment(*place.account, place.mirror, message.number, partPath);
        if (!file && file.error().kind != ErrorKind::Cancelled)
            return Error(file.error().kind, GetLng(NamedText::ImapPartNotFetched), file.error().text);
        return file;
    }

private:
    const ImapService& service_;
};

ImapService::ImapService(ImapContext context, MailStore& store, MailActions& actions, FolderJobs& jobs,
                         MailCheckers& checkers)
    : context_(std::move(context)), store_(store) {
    RegisterMessageActions(*this, actions);
    RegisterSentCopies(*this, actions);
    RegisterFolderMaintenance(*this, jobs);
    checkers.Register(MailProtocol::Imap, [this](Ref<TUser> account) {
        return std::make_unique<TUserIMAPMailChecker>(std::move(account), *this);
    });
    SetServerMoves([self = std::weak_ptr(self_), changed = std::make_shared<ChangedFolders>()](
                       const TUser& user, const FolderHandle* folder, std::stop_token stop) -> Status {
        const auto service = self.lock();
        const auto account = service ? (*service)->FindAccount(user) : nullptr;
        if (!account) return {};
        if (std::this_thread::get_id() == (*service)->mainThread_) return NotConnected(user);
        if (!folder) return changed->List(*account, std::move(stop)) ? Status() : NotConnected(user);
        const Mirror mirror = account->FindMirror(folder->FolderNumber());
        if (!mirror) return {};
        const auto listing = std::make_shared<Listing>(*account, mirror, Listing::Reason::Maintenance);
        account->Add(listing, Trigger::Asked); // The caller is about to store mail there, or to send some.
        const Status listed = listing->WaitUnlessStopped(
            [&] { return stop.stop_requested() || account->StopToken().stop_requested(); });
        // While the session goes on trying, the server may have refused the right password by mistake.
        if (!listed && listed.error().kind == ErrorKind::WrongKey && account->GetSession())
            return Error(ErrorKind::Closed, listed.error().text);
        if (!listed && IsLoginUnanswered(listed.error()))
            return Error(ErrorKind::WrongKey, listed.error().text);
        // What waits in an Outbox is known. Another message there that the server cannot read must not hold
        // it up.
        if (!listed && listed.error().kind == ErrorKind::Refused && folder->IsOutbox() &&
            listing->LacksOnlyRefused())
            return {};
        // An unknown host and a refused connection are errors of these kinds, too.
        if (!listed && !account->IsConnected() &&
            (listed.error().kind == ErrorKind::NotFound || listed.error().kind == ErrorKind::Refused))
            return Error(ErrorKind::Closed, listed.error().text);
        return listed;
    });
    Update();
    watcher_ = store.Changes().Watch([this](const FolderChange& change) {
        if ((change.folder != 0 && !change.settings && !change.subfolders) ||
            std::exchange(isUpdateQueued_, true))
            return;
        Post([this] {
            isUpdateQueued_ = false;
            Update();
        });
    });
}

void ImapService::Post(platform::Task work) const {
    store_.Context().mainQueue.Post([self = std::weak_ptr(self_), work = std::move(work)]() mutable {
        if (!self.expired()) work();
    });
}

void ImapService::RequestStop() {
    std::unique_lock lock(mutex_);
    const auto accounts = accounts_;
    lock.unlock();
    for (const auto& [number, account] : accounts) account->RequestStop();
}

void ImapService::Stop() {
    SetServerMoves({});
    stop_.request_stop();
    std::unique_lock lock(mutex_);
    const auto accounts = accounts_;
    lock.unlock();
    for (const auto& [number, account] : accounts) {
        StopAccount(*account);
        const Status stored = SyncOnce([&] {
            for (const Mirror& mirror : account->Mirrors()) StoreState(*mirror);
            return Status();
        });
        if (!stored) TellUser(stored.error().text);
    }
}

std::shared_ptr<ImapAccount> ImapService::FindAccount(const TUser& account) const {
    const std::lock_guard lock(mutex_);
    const auto found = accounts_.find(account.Number());
    return found == accounts_.end() ? nullptr : found->second;
}

ImapService::Place ImapService::Locate(const FolderHandle& folder) const {
    const auto account = FindAccount(folder.Account());
    return {account, account ? account->FindMirror(folder.FolderNumber()) : nullptr};
}

void ImapService::StoreState(TImapFolderWatcher& mirror) {
    TMailFolder* folder = store_.FindFolderByNumber(mirror.Folder()->FolderNumber());
    if (!folder) return;
    const TImapFolderWatcher::State state = mirror.GetState();
    const bool isReplaced = mirror.TakeReplaced();
    const bool isUrgent =
        isReplaced || folder->Get(ImapProperty::ServerKey) != state.server ||
        static_cast<std::uint32_t>(folder->Get(ImapProperty::UidValidity)) != state.uidValidity ||
        GetPresence(*folder) != state.presence;
    const bool isLost =
        GetPresence(*folder) == Mailbox::Presence::Selectable && state.presence == Mailbox::Presence::Missing;
    const bool wasListed = folder->Get(ImapProperty::UidNext) != 0;
    SetPresence(*folder, state.presence);
    if (isReplaced) NoteReturn(*folder);
    if (folder->Get(ImapProperty::ServerKey) != state.server)
        folder->Set(ImapProperty::ServerKey, state.server);
    SetIfChanged(*folder, ImapProperty::UidValidity, state.uidValidity);
    SetIfChanged(*folder, ImapProperty::UidNext, state.uidNext);
    SetIfChanged(*folder, ImapProperty::LastFilteredUid, state.lastFiltered);
    SetIfChanged(*folder, ImapProperty::LastFilteredValidity, state.uidValidity);
    SetIfChanged(*folder, ImapProperty::FilteredUntil, state.filteredUntil);
    SetIfChanged(*folder, ImapProperty::LastSeen, state.lastSeen);
    SetIfChanged(*folder, ImapProperty::KeepsUidNext, state.keepsUidNext);
    if (const std::string drops = TextOfDrops(state.drops); folder->Get(ImapProperty::Drops) != drops)
        folder->Set(ImapProperty::Drops, drops);
    if (isUrgent)
        if (auto saved = folder->Save(); !saved) TellUser(saved.error().text);
    // If the main thread was busy, the watchers have learned of the end of the listing before.
    if (!wasListed && state.uidNext != 0)
        store_.Changes().Notify({.folder = folder->Number(), .loading = true});
    // Another program may have renamed the folder. Marks that the server has not got are kept only in memory
    // until its messages are listed under the new name.
    const TUser& user = folder->Account();
    if (const auto account = isLost ? FindAccount(user) : nullptr;
        account && account->GetSession() && user.Get(AccountProperty::ImapUpdateSubscription))
        Run(user, MakeUpdateSubscriptionTask());
}

// The counters of many new folders arrive while the first ones are being synced, and then share one sync.
void ImapService::OnStateChanged(Ref<FolderHandle> folder) {
    std::unique_lock lock(mutex_);
    changedStates_.push_back(std::move(folder));
    if (changedStates_.size() > 1) return;
    lock.unlock();
    Post([this] {
        std::unique_lock guard(mutex_);
        const auto changed = std::exchange(changedStates_, {});
        guard.unlock();
        const Status stored = SyncOnce([&] {
            for (const Ref<FolderHandle>& handle : changed)
                if (const Place place = Locate(*handle)) StoreState(*place.mirror);
            return Status();
        });
        if (!stored) TellUser(stored.error().text);
    });
}

Mirror ImapService::MakeMirror(const TMailFolder& folder) {
    using namespace ImapProperty;
    // Earlier versions did not note the user, who must be known before the account gets another user name.
    std::string server = folder.Get(ServerKey);
    if (server == GetServerKey(folder.Account())) server = GetServerAndUserKey(folder.Account());
    const bool isFilteredValid = folder.Get(LastFilteredValidity) == folder.Get(UidValidity);
    const TImapFolderWatcher::State state{
        GetPresence(folder),
        static_cast<std::uint32_t>(folder.Get(UidValidity)),
        static_cast<Uid>(folder.Get(UidNext)),
        isFilteredValid ? static_cast<Uid>(folder.Get(LastFilteredUid)) : 0,
        static_cast<std::uint32_t>(folder.Get(FilteredUntil)),
        std::move(server),
        isFilteredValid ? ReadDrops(folder.Get(ImapProperty::Drops)) : DropList(),
        static_cast<std::uint32_t>(folder.Get(LastSeen)),
        folder.Get(KeepsUidNext)};
    FolderHandle* handle = folder.Handle().get();
    handle->SetBodyFetcher([self = std::weak_ptr(self_), handle](std::span<const MessageNumber> numbers) {
        const auto service = self.lock();
        return service && (*service)->Fetch(*handle, numbers, false);
    });
    return std::make_shared<TImapFolderWatcher>(store_.Context().files, folder.Handle(), state,
                                                [this, handle] { OnStateChanged(Ref(handle)); });
}

void ImapService::UpdateAccount(const Ref<TUser>& user) {
    auto account = FindAccount(*user);
    if (!account) {
        account =
            std::make_shared<ImapAccount>(context_, store_, user, [this, user](const FolderTreeTask& task) {
                Post(
                    [this, user, listing = *task.listing, renames = task.renamedElsewhere, held = task.held] {
                        const TreeTask listed = MakeUpdateSubscriptionTask();
                        listed->listing = listing;
                        listed->renamedElsewhere = renames;
                        if (auto applied = Apply(*user, *listed); !applied) TellUser(applied.error().text);
                    });
            });
        const std::lock_guard lock(mutex_);
        accounts_.emplace(user->Number(), account);
    }
    FolderTree& tree = store_.Folders(*user);
    if (auto bound = RebuildImapStandardFolders(tree); !bound) LogError("IMAP", bound.error().text);
    std::map<std::uint32_t, Mirror> mirrors;
    std::vector<Mirror> added;
    Mirror inbox;
    for (const TMailFolder* folder : tree.All()) {
        const std::string rawName = folder->Get(FolderProperty::ImapName);
        if (!folder->IsImap() || rawName.empty()) continue;
        Mirror mirror = account->FindMirror(folder->Number());
        if (!mirror) {
            mirror = added.emplace_back(MakeMirror(*folder));
            mirror->onGone = [weak = std::weak_ptr(account),
                              handle = folder->Handle()](const auto& messages) {
                if (const auto owner = weak.lock()) owner->Moved().OnGone(*handle, messages);
            };
            mirror->onSelecting = [weak = std::weak_ptr(account)](auto& connection, auto& selected,
                                                                  std::uint32_t uidValidity) {
                const auto owner = weak.lock();
                return owner ? CheckSelected(connection, *owner, selected, uidValidity) : Status();
            };
        }
        mirror->SetSettings({rawName, GetImapFldDwnOptions(*folder), !FolderTree::CanBeDeleted(*folder),
                             folder->GetSpecialUse()});
        if (folder == tree.Inbox()) inbox = mirror;
        mirrors.emplace(folder->Number(), std::move(mirror));
    }
    account->SetMirrors(std::move(mirrors), std::move(inbox));
    if (const auto session = account->GetSession(); session && session->IsOutdated()) {
        Disconnect(*user);
        account->WillExecuteImapAction(Trigger::Asked);
    }
    using Counting = TImapFoldersCounterStatusTask;
    for (const Mirror& mirror : added)
        if (account->GetSession() && mirror->GetState().presence == Mailbox::Presence::Selectable)
            account->Add(std::make_shared<Counting>(*account, mirror, Counting::Reason::Background));
}

void ImapService::Update() {
    if (stop_.stop_requested()) return;
    std::set<std::uint32_t> present;
    for (const Ref<TUser>& user : store_.Accounts().All()) {
        if (user->GetProtocol() != MailProtocol::Imap || !user->IsAvailable()) continue;
        present.insert(user->Number());
        UpdateAccount(user);
    }
    std::unique_lock lock(mutex_);
    const auto accounts = accounts_;
    std::erase_if(accounts_, [&](const auto& entry) { return !present.contains(entry.first); });
    lock.unlock();
    for (const auto& [number, account] : accounts)
        if (!present.contains(number)) StopAccount(*account);
}

void ImapService::FollowProxy() {
    std::unique_lock lock(mutex_);
    const auto accounts = accounts_;
    lock.unlock();
    for (const auto& [number, account] : accounts)
        if (const auto session = account->GetSession()) session->FollowProxy();
}

// The account's threads may be waiting for a server that does not answer, so its sessions are aborted first.
void ImapService::StopAccount(ImapAccount& account) {
    account.RequestStop();
    for (const auto& session : SessionsOf(account.User()))
        context_.centre.Disconnect(*session, DisconnectKind::Abort);
    account.JoinThreads();
}

std::vector<std::shared_ptr<ImapAccount::Session>> ImapService::SessionsOf(const TUser& account) const {
    std::vector<std::shared_ptr<ImapAccount::Session>> sessions;
    for (const ConnectionCentre::Job& job : context_.centre.Jobs())
        if (auto session = std::dynamic_pointer_cast<ImapAccount::Session>(job);
            session && job->Account() == account.Number() && !job->HasEnded())
            sessions.push_back(std::move(session));
    return sessions;
}

void ImapService::Disconnect(const TUser& account) {
    for (const auto& session : SessionsOf(account)) {
        const bool isGentle = !session->IsEnding() && session->State() == JobState::Transferring;
        context_.centre.Disconnect(*session, isGentle ? DisconnectKind::WhenIdle : DisconnectKind::Abort);
    }
}

void ImapService::RequestFolderContents(const FolderHandle& folder, bool thoroughly) {
    if (!Locate(folder)) Update(); // The folder may be newer than the last update.
    const Place place = Locate(folder);
    if (!place || place.mirror->GetState().presence == Mailbox::Presence::NotSelectable) return;
    if (!place.account->WillExecuteImapAction(thoroughly ? Trigger::Asked : Trigger::Selected)) return;
    place.account->Add(std::make_shared<Listing>(
        *place.account, place.mirror, thoroughly ? Listing::Reason::Refresh : Listing::Reason::Opened));
}

void ImapService::SetVisible(bool isVisible) {
    if (!Shown().SetVisible(isVisible) || !isVisible) return;
    std::unique_lock lock(mutex_);
    const auto accounts = accounts_;
    lock.unlock();
    for (const auto& [number, account] : accounts)
        if (account->GetSession())
            for (const auto& mailbox : account->Shown()) account->OnCheckDue(mailbox);
}

Status ImapService::Apply(const TUser& user, const FolderTreeTask& task) {
    const auto account = FindAccount(user);
    if (!account || user.GetRemovalToken().stop_requested()) return {};
    if (task.refusesDots) account->refusesDots = true;
    // The first listing of an account fills this in.
    const TMailFolder* inbox = store_.Folders(user).Inbox();
    const bool isFirst = task.listing && inbox && inbox->Get(ImapProperty::Delimiter).empty();
    const Status applied = ApplyFolderTreeTask(store_.Folders(user), task);
    using Counting = TImapFoldersCounterStatusTask;
    std::vector<Mirror> uncounted, returning, missing;
    for (const Mirror& mirror : account->Mirrors()) {
        const TMailFolder* folder = store_.FindFolderByNumber(mirror->Folder()->FolderNumber());
        if (!folder) continue;
        const bool wasMissing = mirror->GetState().presence == Mailbox::Presence::Missing;
        mirror->SetPresence(GetPresence(*folder));
        if (wasMissing && GetPresence(*folder) == Mailbox::Presence::Selectable) uncounted.push_back(mirror);
        if (GetPresence(*folder) == Mailbox::Presence::Missing) {
            if (IsSelectable(task, folder->Get(FolderProperty::ImapName)))
                returning.push_back(mirror);
            else if (wasMissing) // Otherwise its new mailbox may still be being listed.
                missing.push_back(mirror);
        }
        if (GetPresence(*folder) != Mailbox::Presence::NotSelectable || mirror->UidValidity() == 0) continue;
        // A folder that has others below it keeps its name on the server when it is deleted.
        if (IsSameMailbox(mirror->RawName(), task.deleted))
            account->StartThread([mirror](std::stop_token) {
                if (const Status given = mirror->GiveUp(); !given) LogError("IMAP", given.error().text);
            });
        else
            uncounted.push_back(mirror);
    }
    UpdateAccount(Ref(&account->User()));
    // Only now does a renamed folder have its new name here. Under the old one, it would be missing again.
    for (const Mirror& mirror : uncounted) {
        if (mirror->GetState().presence == Mailbox::Presence::Selectable) account->SendChanges(mirror);
        account->Add(std::make_shared<Counting>(*account, mirror, Counting::Reason::Background));
    }
    for (const Mirror& mirror : returning) {
        mirror->NoteListedAgain();
        account->OnOutOfStep(mirror);
    }
    // A new mailbox may have gone again before its first listing had ended.
    if (!missing.empty())
        account->StartThread([account = account.get(), missing](std::stop_token) {
            for (const Mirror& mirror : missing) KeepLostMail(*account, *mirror);
        });
    if (applied && task.listing && context_.offerServerFolders)
        if (auto offers = TakeServerFolderOffers(store_.Folders(user), *task.listing); !offers.empty())
            Post([this, number = user.Number(), offers = std::move(offers)] {
                context_.offerServerFolders(number, offers);
            });
    if (const std::size_t count = applied && isFirst ? CountHidden(store_.Folders(user), *task.listing) : 0;
        count > 0 && context_.reportUnsubscribed)
        Post([this, number = user.Number(), count] { context_.reportUnsubscribed(number, count); });
    return applied;
}

void ImapService::Run(const TUser& user, const TreeTask& task, std::function<void(const Status&)> done) {
    // The task lets go of this function when it ends.
    task->onDone = [this, user = Ref(&user), task, done = std::move(done)](const Status& outcome) {
        Post([=, this] {
            const Status applied = Apply(*user, *task);
            task->held.reset();
            if (done) done(outcome ? applied : outcome);
        });
    };
    const auto account = FindAccount(user);
    if (!account) return ImapAccount::Session::Abandon(task, NotConnected(user));
    task->known = account->Mirrors();
    task->held = account->HoldMissingFolders();
    task->applyNow = [this, user = Ref(&user), stop = account->StopToken()](const TreeTask& other) {
        const auto apply = [=, this] { return Apply(*user, *other); };
        return store_.Context().mainQueue.Call(apply, stop).value_or(net::AbortError());
    };
    account->Add(task, Trigger::Asked);
}

void ImapService::DeleteFolder(TMailFolder& folder, std::function<void(const Status&)> done) {
    const auto resume = [this, done, number = folder.Number()](const Status& outcome) {
        TMailFolder* left = outcome ? store_.FindFolderByNumber(number) : nullptr;
        left ? DeleteFolder(*left, done) : done(outcome);
    };
    if (!folder.Subfolders().empty()) return DeleteFolder(*folder.Subfolders().back(), resume);
    // A mailbox that cannot be selected holds no messages, and the server drops it with its last child.
    if (!folder.IsImap() || GetPresence(folder) != Mailbox::Presence::Selectable ||
        !FolderTree::CanBeDeleted(folder))
        return done(folder.Tree().Remove(folder));
    Run(folder.Account(), MakeDeleteFolderTask({}, folder.Get(FolderProperty::ImapName)), std::move(done));
}

ImapService::MissingPath ImapService::FindMissingPath(const TUser& current, const std::string& path) const {
    MissingPath missing{Ref(&current), {}, path};
    std::string_view rest = Trim(path);
    if (rest.starts_with("\\\\")) {
        rest.remove_prefix(2);
        missing.account = store_.Accounts().FindUser(std::string(Trim(CutToken(rest, '\\'))));
    }
    if (!missing.account || !FindAccount(*missing.account)) return missing;
    const FolderTree& tree = store_.Folders(*missing.account);
    const TMailFolder* parent = &tree.Root();
    const std::string delimiter = tree.Inbox() ? tree.Inbox()->Get(ImapProperty::Delimiter) : "";
    for (const std::string_view part : Split(rest, '\\')) {
        std::string level(Trim(part));
        if (level.empty()) continue;
        const auto find = [&] { return tree.FindByPath(parent->GetRelativePath() + "\\" + level); };
        // The folders that exist may have other names on the server, as the Inbox has.
        const TMailFolder* next = missing.levels.empty() ? find() : nullptr;
        if (!next && !delimiter.empty()) {
            level = ReplaceAll(level, delimiter, "_");
            if (FindAccount(*missing.account)->refusesDots) level = ReplaceAll(level, ".", "_");
            if (missing.levels.empty()) next = find();
        }
        if (next)
            parent = next;
        else
            missing.levels.push_back(std::move(level));
    }
    if (!parent->IsRoot() && !parent->IsImap()) missing.levels.clear();
    if (missing.levels.empty()) {
        if (parent->IsImap()) missing.path = parent->GetPath();
        return missing;
    }
    missing.path = (parent->IsRoot() ? "\\\\" + missing.account->GetName() : parent->GetPath()) + "\\" +
                   Join(missing.levels, "\\");
    if (!parent->IsRoot())
        missing.levels.insert(missing.levels.begin(), ImapUTF7Decode(parent->Get(FolderProperty::ImapName)));
    return missing;
}

std::string ImapService::FindMadePath(const MissingPath& missing, const FolderTreeTask& task) const {
    const TMailFolder* made = FindAccount(*missing.account)
                                  ? FindImapFolder(store_.Folders(*missing.account), task.created)
                                  : nullptr;
    return made ? made->GetPath() : missing.path;
}

Result<std::string> ImapService::EnsureFolderForPath(const TUser& current, const std::string& path,
                                                     std::stop_token stop) {
    if (std::this_thread::get_id() == mainThread_) return path;
    const auto answers = std::make_shared<platform::RequestQueue>();
    const auto outcome = std::make_shared<Result<std::string>>(net::AbortError());
    Post([this, account = Ref(&current), path, answers, outcome] {
        const MissingPath missing = FindMissingPath(*account, path);
        const auto finish = [=](const Result<std::string>& found) {
            answers->Post([=] {
                *outcome = found;
                answers->Close();
            });
        };
        if (missing.levels.empty()) return finish(missing.path);
        const TreeTask task = MakeCreateFolderBranchTask(missing.levels);
        Run(*missing.account, task, [=, this](const Status& created) {
            finish(created ? Result<std::string>(FindMadePath(missing, *task)) : created.error());
        });
    });
    const std::stop_callback onStop(stop_.get_token(), [&] { answers->Close(); });
    answers->Serve(stop);
    return *outcome;
}

Status ImapService::Fetch(const FolderHandle& folder, std::span<const MessageNumber> numbers,
                          bool onlyText) const {
    using Fetching = TImapGetMessageContentTask;
    const Place place = Locate(folder);
    if (!place) return NotFetched(folder);
    const auto task = std::make_shared<Fetching>(
        numbers.size() == 1 ? Fetching::ForViewer() : Fetching::ForExport(), *place.account, place.mirror,
        std::vector(numbers.begin(), numbers.end()), onlyText ? Content::Text : Content::Whole);
    if (std::this_thread::get_id() != mainThread_)
        return place.account->Run(task, Trigger::MessageContent, [&task] {
            if (!CheckStop()) task->Withdraw();
            return false;
        });
    // The main thread must not wait. It learns of the text through the folder's change notice.
    place.account->Add(task, Trigger::MessageContent);
    return Error(ErrorKind::Busy, GetLng(NamedText::ImapBeingFetched));
}

std::shared_ptr<const RemoteParts> ImapService::GetRemoteParts() const {
    return std::make_shared<Parts>(*this);
}

}
