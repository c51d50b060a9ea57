#include "imap/folders/ImapAccount.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/FlagTasks.h"
#include "imap/folders/FolderTreeTasks.h"
#include "imap/folders/IncomingRules.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"
#include "net/Wait.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/ServerLists.h"

namespace mailer::imap {

namespace {

// How long the rules of other folders wait for those of the Inbox.
constexpr std::chrono::seconds kInboxPatience(30);

std::vector<KnownMessages::Key> ReadFiltered(const std::vector<Mirror>& mirrors) {
    std::vector<KnownMessages::Key> keys;
    const auto read = [&](const MessageRow& row) {
        if (!row.Record().Is(MessageFlag::AwaitsRules)) keys.push_back(KeyOf(row));
        return true;
    };
    for (const Mirror& mirror : mirrors)
        if (auto walked = mirror->Folder()->OpenBase()->ForEach(RowSelection::All(), read); !walked)
            LogError("IMAP", "known messages: " + walked.error().text);
    return keys;
}

}

ImapAccount::ImapAccount(const ImapContext& context, MailStore& store, Ref<TUser> user,
                         std::function<void(const FolderTreeTask&)> onListing)
    : context_(context),
      store_(store),
      user_(std::move(user)),
      onListing_(std::move(onListing)),
      known_(
          context.transfer.files, [user = user_] { return user->GetFile(kKnownServerMessages); },
          [this] { return ReadFiltered(Mirrors()); }) {}

Mirror ImapAccount::FindMirror(std::uint32_t folder) const {
    const std::lock_guard lock(mutex_);
    const auto found = mirrors_.find(folder);
    return found == mirrors_.end() ? nullptr : found->second;
}

std::vector<Mirror> ImapAccount::Mirrors() const {
    const std::lock_guard lock(mutex_);
    std::vector<Mirror> mirrors;
    for (const auto& [number, mirror] : mirrors_) mirrors.push_back(mirror);
    return mirrors;
}

Mirror ImapAccount::Trash() const {
    for (const Mirror& mirror : Mirrors())
        if (const auto settings = mirror->GetSettings();
            settings.isStandard && settings.use == SpecialUse::Trash)
            return mirror;
    return nullptr;
}

void ImapAccount::SetMirrors(std::map<std::uint32_t, Mirror> mirrors, Mirror inbox) {
    const std::lock_guard lock(mutex_);
    mirrors_ = std::move(mirrors);
    inbox_ = std::move(inbox);
    for (const auto& [number, mirror] : mirrors_) mirror->SetServer(server_);
}

std::shared_ptr<Mailbox> ImapAccount::Inbox() {
    const std::lock_guard lock(mutex_);
    return inbox_;
}

void ImapAccount::OnListed(const Mirror& mirror, Arrivals::Time begin, bool isComplete) {
    mirror->NoteSeen(context_.transfer.clock.NowSeconds());
    if (isComplete) arrived_.OnListed(*mirror->Folder(), begin);
    if (mirror != Inbox()) return;
    if (isComplete) known_.Add(arrived_.TakeSettled(begin));
    const std::lock_guard lock(mutex_);
    ++inboxListings_;
    inboxListed_ = begin;
    inboxChanged_.notify_all();
}

std::shared_ptr<ImapAccount::Session> ImapAccount::GetSession() const {
    std::unique_lock lock(mutex_);
    auto session = session_.lock();
    lock.unlock();
    return session && !session->IsEnding() ? session : nullptr;
}

bool ImapAccount::IsConnected() const {
    const auto session = GetSession();
    return session && session->IsConnected();
}

bool ImapAccount::IsAway() const {
    const auto session = GetSession();
    return session && session->IsReconnecting();
}

bool ImapAccount::IsUnreachable() const {
    const auto session = GetSession();
    return session && (session->IsReconnecting() || session->IsUnanswered());
}

bool ImapAccount::WillExecuteImapAction(Trigger trigger) {
    if (GetSession()) return true;
    if (stop_.stop_requested() || !user_->IsUnlocked() || !user_->AllowsImapConnect(trigger) ||
        Trim(user_->Get(AccountProperty::MailServer)).empty())
        return false;
    const auto session =
        std::make_shared<Session>(context_.transfer, user_, shared_from_this(), context_.timing);
    std::unique_lock lock(mutex_);
    const auto other = session_.lock();
    const bool isOvertaken = other && !other->IsEnding();
    if (!isOvertaken) session_ = session;
    lock.unlock();
    if (!isOvertaken) context_.centre.Add(session);
    return true;
}

void ImapAccount::Add(const Task& task, std::optional<Trigger> trigger) {
    // The second round is for a session that ended just now.
    for (int round = 0; round < 2; ++round) {
        if (trigger) WillExecuteImapAction(*trigger);
        std::unique_lock lock(mutex_);
        const auto session = session_.lock();
        lock.unlock();
        if (session && session->AddCommandTask(task)) return;
    }
    Session::Abandon(task, {ErrorKind::Busy, FormatText(NamedText::ImapNotConnected, user_->GetName())});
}

Status ImapAccount::Run(const Task& task, std::optional<Trigger> trigger,
                        const std::function<bool()>& mustStop) {
    Add(task, trigger);
    return task->Wait([&] { return stop_.stop_requested() || (mustStop && mustStop()); });
}

void ImapAccount::SendChanges(const Mirror& mirror) {
    if (const auto first = mirror->FirstPending())
        Add(std::make_shared<TImapSetFlagsTask>(*this, mirror, *first), Trigger::MessageContent);
}

void ImapAccount::FetchWhenConnected(const Mirror& mirror, MessageNumber number) {
    constexpr std::size_t kMaxWanted = 100; // In each folder. The latest ones are fetched first.
    const std::lock_guard lock(mutex_);
    std::vector<MessageNumber>& numbers = wanted_[mirror];
    std::erase(numbers, number);
    if (numbers.size() == kMaxWanted) numbers.erase(numbers.begin());
    numbers.push_back(number);
}

void ImapAccount::CheckFolders(bool isBackground) {
    using Reason = TImapFoldersCounterStatusTask::Reason;
    for (const Mirror& mirror : Mirrors())
        if (mirror->GetState().presence != Mailbox::Presence::NotSelectable)
            Add(std::make_shared<TImapFoldersCounterStatusTask>(
                *this, mirror, isBackground ? Reason::Background : Reason::Asked));
}

Status ImapAccount::UpdateFolderTree(TImapThread& connection) {
    const auto task = MakeListFoldersTask({});
    task->known = Mirrors();
    task->held = HoldMissingFolders();
    if (auto listed = task->Run(connection); !listed) return listed;
    onListing_(*task);
    return store_.Context().mainQueue.Call([] {}, StopToken()) ? Status() : net::AbortError();
}

void ImapAccount::OnLoggedIn() {
    {
        const std::lock_guard lock(mutex_);
        const std::string before = std::exchange(server_, GetServerAndUserKey(*user_));
        if (!before.empty() && before != server_) hasListedFolders_ = false;
        for (const auto& [number, mirror] : mirrors_) mirror->SetServer(server_);
    }
    for (const Mirror& mirror : Mirrors())
        if (const auto first = mirror->FirstPending();
            first && mirror->GetState().presence == Mailbox::Presence::Selectable)
            Add(std::make_shared<TImapSetFlagsTask>(*this, mirror, *first));
    if (user_->Get(AccountProperty::ImapUpdateSubscription) && !hasListedFolders_) {
        const auto task = MakeUpdateSubscriptionTask();
        task->known = Mirrors();
        task->held = HoldMissingFolders();
        task->onDone = [this, &listed = *task](const Status& outcome) {
            if (outcome && !hasListedFolders_.exchange(true)) onListing_(listed);
        };
        Add(task);
    }
    std::unique_lock lock(mutex_);
    const auto wanted = std::exchange(wanted_, {});
    lock.unlock();
    using Fetching = TImapGetMessageContentTask;
    for (const auto& [mirror, numbers] : wanted)
        Add(std::make_shared<Fetching>(Fetching::ForViewer(), *this, mirror, numbers, Content::Text));
    if (const auto inbox = Inbox()) OnOutOfStep(inbox);
    CheckFolders(true);
}

void ImapAccount::OnOutOfStep(const std::shared_ptr<Mailbox>& mailbox) {
    Add(std::make_shared<TImapGetFolderContentsTask>(*this,
                                                     std::static_pointer_cast<TImapFolderWatcher>(mailbox),
                                                     TImapGetFolderContentsTask::Reason::Changed));
}

// The main thread may still be editing the account, and a session needs all of its new settings.
void ImapAccount::OnOutdated() {
    user_->Context().mainQueue.Post([weak = weak_from_this()] {
        if (const auto account = weak.lock()) account->WillExecuteImapAction(Trigger::Asked);
    });
}

void ImapAccount::OnFlagsUnknown(const std::shared_ptr<Mailbox>& mailbox) {
    Add(std::make_shared<TImapGetFolderContentsTask>(*this,
                                                     std::static_pointer_cast<TImapFolderWatcher>(mailbox),
                                                     TImapGetFolderContentsTask::Reason::Flags));
}

std::vector<std::shared_ptr<Mailbox>> ImapAccount::Shown() {
    std::vector<std::shared_ptr<Mailbox>> shown;
    for (const Mirror& mirror : Mirrors())
        if (context_.shown->Contains(mirror->Folder()->FolderNumber()) &&
            mirror->GetState().presence == Mailbox::Presence::Selectable)
            shown.push_back(mirror);
    return shown;
}

void ImapAccount::OnCheckDue(const std::shared_ptr<Mailbox>& mailbox) {
    using Counting = TImapFoldersCounterStatusTask;
    Add(std::make_shared<Counting>(*this, std::static_pointer_cast<TImapFolderWatcher>(mailbox),
                                   Counting::Reason::Background));
}

void ImapAccount::ShowFiltering() {
    const std::lock_guard showing(showingMutex_);
    std::unique_lock lock(mutex_);
    const bool isRunning = !filtering_.empty();
    lock.unlock();
    if (const auto session = GetSession())
        session->ShowWork(isRunning ? GetLng(NamedText::ImapFilterFolder) : std::string());
}

void ImapAccount::WaitForInboxRules(std::stop_token stop) {
    using Counting = TImapFoldersCounterStatusTask;
    std::unique_lock lock(mutex_);
    const Mirror inbox = inbox_;
    const std::uint64_t before = inboxListings_;
    // A listing that is under way may lack the message.
    const Arrivals::Time asked = context_.transfer.clock.Steady();
    lock.unlock();
    if (!inbox || !IsConnected()) return;
    Add(std::make_shared<Counting>(*this, inbox, Counting::Reason::Background));
    lock.lock();
    inboxChanged_.wait_for(lock, stop, kInboxPatience, [&] {
        return inboxListings_ != before && inboxListed_ >= asked && !filtering_.contains(inbox);
    });
}

void ImapAccount::StartFiltering(const Mirror& mirror, MessageNumber firstNew) {
    std::unique_lock lock(mutex_);
    const auto [entry, isNew] = filtering_.try_emplace(mirror);
    entry->second.again = true;
    if (entry->second.firstNew == 0) entry->second.firstNew = firstNew;
    lock.unlock();
    if (!isNew) return;
    ShowFiltering();
    StartThread([this, mirror](std::stop_token stop) {
        for (;;) {
            std::unique_lock guard(mutex_);
            const Filtering request = std::exchange(filtering_[mirror], {});
            const bool isOver = !request.again || stop.stop_requested();
            if (isOver) filtering_.erase(mirror);
            guard.unlock();
            if (isOver) {
                inboxChanged_.notify_all();
                return ShowFiltering();
            }
            if (mirror != Inbox()) WaitForInboxRules(stop);
            if (auto done = FilterNewMessages(*this, mirror, request.firstNew, stop); !done)
                LogError("IMAP", "incoming rules: " + done.error().text);
        }
    });
}

void ImapAccount::NoteWaiting(const Mirror& mirror) {
    const std::lock_guard lock(mutex_);
    waiting_.insert(mirror);
}

void ImapAccount::RetryHooks() {
    std::unique_lock lock(mutex_);
    const std::set<Mirror> waiting = std::exchange(waiting_, {});
    lock.unlock();
    if (user_->Get(AccountProperty::NoImapSortingOffices)) return;
    for (const Mirror& mirror : waiting) StartFiltering(mirror, 0);
}

}
