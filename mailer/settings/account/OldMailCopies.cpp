#include "settings/account/OldMailCopies.h"

#include <algorithm>
#include <ranges>

#include "core/Log.h"
#include "core/Texts.h"
#include "core/platform/Clock.h"
#include "core/platform/Thread.h"
#include "core/platform/TimeLimit.h"
#include "imap/folders/ImapFolder.h"
#include "net/transfer/MailCheckers.h"
#include "store/actions/MailActions.h"
#include "store/actions/TextNames.h"
#include "store/folders/MailStore.h"
#include "store/tracking/ServerMoves.h"

namespace mailer {

namespace {

// How long a server may take to list its folders.
constexpr std::chrono::seconds kListingPatience{10};

bool IsStored(const MessageRecord& record) { return record.Complete() && !record.Is(MessageFlag::Damaged); }

Error StoppedError() { return {ErrorKind::Cancelled, GetLng(NamedText::ActionStopped)}; }

}

OldMailCopies::OldMailCopies(MailStore& store, MailCheckers& checkers, TUser& account)
    : store_(store),
      checkers_(checkers),
      account_(&account),
      target_("\\\\\\" + account.GetName() + "\\"),
      begun_(platform::SystemClock().NowSeconds()) {}

Result<std::shared_ptr<OldMailCopies>> OldMailCopies::Begin(MailStore& store, MailCheckers& checkers,
                                                            TUser& account) {
    const std::shared_ptr<OldMailCopies> attempt(new OldMailCopies(store, checkers, account));
    auto folders = attempt->MakeFolders({});
    if (!folders) {
        attempt->RemoveFolders();
        return folders.error();
    }
    attempt->Add(std::move(*folders));
    return attempt;
}

Result<std::list<OldMailCopies::Folder>> OldMailCopies::MakeFolders(
    const std::set<const FolderHandle*>& known) {
    if (account_->GetRemovalToken().stop_requested()) return StoppedError();
    const FolderTree& common = store_.Folders(store_.Root());
    std::set<std::uint32_t> before;
    for (const TMailFolder* folder : common.All()) before.insert(folder->Number());
    std::list<Folder> folders;
    Status created;
    for (const TMailFolder* folder : store_.Folders(*account_).All()) {
        // Another program may move mail to an empty folder meanwhile.
        if (!created || !folder->IsImap() || known.contains(folder->Handle().get()) ||
            (folder->GetCounts().total == 0 &&
             imap::GetPresence(*folder) != imap::Mailbox::Presence::Selectable))
            continue;
        const auto target = store_.MakeFolder(target_ + folder->GetRelativePath(), store_.Root());
        if (target)
            folders.push_back(
                {.from = folder->Handle(), .to = (*target)->Handle(), .use = folder->GetSpecialUse()});
        else
            created = target.error();
    }
    for (const TMailFolder* folder : common.All())
        if (!before.contains(folder->Number())) created_.push_back(folder->Number());
    if (!created) return created.error();
    return folders;
}

void OldMailCopies::Add(std::list<Folder> folders) {
    folders_.splice(folders_.end(), folders);
    const auto place = [](const Folder& folder) {
        return ShowsMailOfOtherFolders(folder.use) ? folder.use : SpecialUse::None;
    };
    folders_.sort([&](const Folder& a, const Folder& b) { return place(a) < place(b); });
}

Status OldMailCopies::ListFolders(const std::stop_token& stop) {
    // The user may not want the tree to follow the server.
    if (!account_->Get(AccountProperty::ImapUpdateSubscription)) return ListServerMoves(*account_, stop);
    const platform::TimeLimit limit(kListingPatience, stop);
    const auto answers = std::make_shared<platform::RequestQueue>();
    const auto outcome = std::make_shared<Status>(StoppedError());
    const auto finish = [=](const Status& listed) {
        answers->Post([=] {
            *outcome = listed;
            answers->Close();
        });
    };
    const auto begin = [finish, &checkers = checkers_, account = account_] {
        TProtocolHandler* const checker = checkers.GetMailChecker(*account);
        if (checker && checker->ConnectOnDemand(TUser::ConnectTrigger::MessageContent))
            checker->UpdateFolders(finish);
        else
            finish(StoppedError());
    };
    if (store_.Context().mainQueue.Call(begin, limit.Token())) answers->Serve(limit.Token());
    answers->Close();
    return *outcome;
}

bool OldMailCopies::AddNewFolders(std::stop_token stop) {
    std::set<const FolderHandle*> known;
    for (const Folder& folder : folders_) known.insert(folder.from.get());
    auto made = store_.Context().mainQueue.Call([=, this] { return MakeFolders(known); }, std::move(stop));
    if (!made) return false;
    if (!*made) unmade_ = made->error();
    if (!*made || (*made)->empty()) return false;
    for (Folder& folder : **made)
        if (const Status noted = NoteEarlierCopies(folder); !noted) unmade_ = noted;
    Add(std::move(**made));
    return true;
}

// If the program was killed during an earlier attempt, the copies are still there.
Status OldMailCopies::NoteEarlierCopies(Folder& folder) {
    using TextIdentity = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;
    const auto forEach = [](FolderHandle& handle,
                            const std::function<void(const Left&, TextIdentity)>& visit) {
        std::vector<std::pair<Left, MessageRecord>> messages;
        FolderBase base = handle.OpenBase();
        const Status walked = base->ForEach({}, [&](const MessageRow& row) {
            if (IsStored(row.Record())) messages.emplace_back(Left(row), row.Record());
            return true;
        });
        for (const auto& [message, record] : messages)
            if (const auto checksum = base->GetTextChecksum(record.number); checksum && *checksum != 0)
                visit(message, {record.date, record.size, *checksum});
        return walked;
    };
    std::map<TextIdentity, std::optional<Left>> present;
    Status read =
        forEach(*folder.to, [&](const Left& copy, TextIdentity text) { present.emplace(text, copy); });
    if (!read || present.empty()) return read;
    read = forEach(*folder.from, [&](const Left& message, TextIdentity text) {
        const auto copy = present.find(text);
        if (copy == present.end()) return;
        NoteCopy(folder, message);
        copy->second.reset();
    });
    // Another program may have moved the originals of the others.
    for (const auto& [text, copy] : present)
        if (copy && !copy->id.empty()) copied_.emplace(copy->GetIdentity(), Copied{&folder, 0});
    return read;
}

void OldMailCopies::NoteCopy(Folder& folder, const Left& message) {
    folder.settled.insert(message.number);
    copied_.emplace(message.GetIdentity(), Copied{&folder, message.number});
}

bool OldMailCopies::HasCopy(Folder& folder, const Left& message) {
    if (message.id.empty()) return false;
    const auto [first, last] = copied_.equal_range(message.GetIdentity());
    for (Copied& copied : std::ranges::subrange(first, last) | std::views::values) {
        const bool isShared =
            ShowsMailOfOtherFolders(folder.use) || ShowsMailOfOtherFolders(copied.folder->use);
        if (isShared && copied.folder != &folder) return true;
        if (copied.number != 0) {
            const auto record = copied.folder->from->OpenBase()->GetRecord(copied.number);
            if (!record || record->Live()) continue;
        }
        // Another program has moved the message here.
        copied = {&folder, message.number};
        folder.settled.insert(message.number);
        return true;
    }
    return false;
}

Result<std::vector<OldMailCopies::Left>> OldMailCopies::FindLeft(Folder& folder, Which which) {
    const auto read = [](const Folder& each, bool onlyStored) -> Result<std::vector<Left>> {
        std::vector<Left> messages;
        const Status walked = each.from->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            const bool isWanted = !onlyStored || IsStored(row.Record());
            if (isWanted && !each.settled.contains(row.Record().number)) messages.emplace_back(row);
            return true;
        });
        return walked ? Result(std::move(messages)) : walked.error();
    };
    auto left = read(folder, which != Which::All);
    if (!left) return left;
    // Another program may undelete a message, and then move it.
    for (const Left& message : *left) folder.deleted.erase(message.number);
    std::set<Left::Identity> shown; // By folders whose messages are copied first.
    if (ShowsMailOfOtherFolders(folder.use) && which != Which::StoredAnywhere)
        for (const Folder& other : folders_) {
            if (&other == &folder) break;
            const auto messages = read(other, false);
            if (!messages) return messages.error();
            for (const Left& message : *messages)
                if (!message.id.empty()) shown.insert(message.GetIdentity());
        }
    std::erase_if(*left, [&](const Left& message) {
        return shown.contains(message.GetIdentity()) || HasCopy(folder, message);
    });
    return left;
}

// Returns the folders from which messages have been copied that were found in this one since the last call.
std::set<const OldMailCopies::Folder*> OldMailCopies::FindSources(Folder& folder) {
    std::set<const Folder*> sources;
    const auto left = FindLeft(folder, Which::All);
    const MessageNumber before = folder.compared;
    for (const Left& message : left ? *left : std::vector<Left>()) {
        if (message.number <= before) continue;
        folder.compared = std::max(folder.compared, message.number);
        const auto [first, last] = copied_.equal_range(message.GetIdentity());
        for (const Copied& copied : std::ranges::subrange(first, last) | std::views::values)
            if (copied.folder != &folder) sources.insert(copied.folder);
    }
    return sources;
}

// Returns how many messages of the folder only the server knows.
std::size_t OldMailCopies::CountUnlisted(const Folder& folder) {
    const auto counters = folder.from->OpenBase()->GetCounters();
    if (folder.isListed || !counters) return 0;
    return static_cast<std::size_t>(std::max(0, folder.from->GetCounts().total - counters->live));
}

// Returns how many messages have disappeared from all folders during this attempt. Another program may have
// moved them to a folder that is not shown here. What disappears from a folder such as the Trash is deleted.
std::size_t OldMailCopies::CountGone() const {
    std::set<Left::Identity> present, gone;
    for (const Folder& folder : folders_)
        std::ignore = folder.from->OpenBase()->ForEach(RowSelection::All(), [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            if (record.Live())
                present.insert(Left(row).GetIdentity());
            else if (record.Is(MessageFlag::GoneFromServer) && TimeOf(record.changed) >= begun_ &&
                     folder.use == SpecialUse::None && !folder.settled.contains(record.number) &&
                     !folder.deleted.contains(record.number))
                gone.insert(Left(row).GetIdentity());
            return true;
        });
    return static_cast<std::size_t>(std::ranges::count_if(gone, [&](const Left::Identity& message) {
        return !present.contains(message) && !copied_.contains(message);
    }));
}

std::size_t OldMailCopies::CountLeft() {
    std::size_t left = CountGone();
    for (Folder& folder : folders_) {
        const auto known = FindLeft(folder, Which::All);
        if (!known) {
            left += static_cast<std::size_t>(std::max(1, folder.from->GetCounts().total));
            continue;
        }
        // A message that another program is moving right now may seem to be in two folders.
        left += CountUnlisted(folder) +
                static_cast<std::size_t>(std::ranges::count_if(*known, [&](const Left& message) {
                    return message.id.empty() || !copied_.contains(message.GetIdentity());
                }));
    }
    return left;
}

ActionResult OldMailCopies::CopyLeft(Folder& folder, Which which, MailActions& actions,
                                     const Ref<TTaskUpdater>& updater, std::stop_token stop) {
    const auto left = FindLeft(folder, which);
    if (!left) return {.whole = left.error()};
    if (left->empty()) return {};
    std::vector<MessageNumber> numbers;
    for (const Left& message : *left) numbers.push_back(message.number);
    const auto action = actions.CreateMsgCopyAction(folder.from, folder.to, numbers, {.asNew = true});
    if (!action)
        return {.whole = Error(ErrorKind::Invalid,
                               FormatText(NamedText::ActionNotAvailable, folder.from->DisplayName()))};
    action->SetUpdater(updater);
    const ActionResult& result = action->ExecuteAndWait(std::move(stop));
    const std::set<MessageNumber> done(result.done.begin(), result.done.end());
    for (const Left& message : *left)
        if (done.contains(message.number)) NoteCopy(folder, message);
    folder.copies.insert(folder.copies.end(), result.copies.begin(), result.copies.end());
    return result;
}

Status OldMailCopies::CopyStored(MailActions& actions, const Ref<TTaskUpdater>& updater,
                                 std::stop_token stop) {
    for (Folder& folder : folders_) {
        Status noted = folder.from->OpenBase()->ForEach({.require = MessageFlag::Deleted, .exclude = 0},
                                                        [&](const MessageRow& row) {
                                                            folder.deleted.insert(row.Record().number);
                                                            return true;
                                                        });
        if (noted) noted = NoteEarlierCopies(folder);
        if (!noted) return noted;
    }
    for (Folder& folder : folders_) {
        const ActionResult result = CopyLeft(folder, Which::Stored, actions, updater, stop);
        if (updater->CheckStop() || stop.stop_requested()) return StoppedError();
        // What was refused has been deleted meanwhile.
        if (result.whole || result.stopped || !result.failed.empty()) return Error(result.FirstProblem());
        updater->Notify(Progress::FolderDone, 1);
    }
    return {};
}

Status OldMailCopies::CopyFetched(MailActions& actions, const Ref<TTaskUpdater>& updater,
                                  std::stop_token stop) {
    // While the texts are being fetched, mail may arrive, or be moved by another program, perhaps to a new
    // folder. What moves during a round may be in none of its lists, so it takes two rounds without a copy to
    // know that nothing is left.
    bool isFirst = true;
    for (int idle = 0; idle < 2; ++idle, isFirst = false) {
        // All folders are listed before any is copied, so that a moved message is not taken for another one.
        for (Folder& folder : folders_) {
            if (updater->CheckStop() || stop.stop_requested()) return StoppedError();
            const Status listed = ListServerMoves(folder.from->Account(), stop, folder.from.get());
            folder.isListed |= bool(listed);
            const bool hasAnswered = listed || listed.error().kind == ErrorKind::NotFound ||
                                     listed.error().kind == ErrorKind::Refused;
            if (!hasAnswered) return listed;
        }
        // A message that has moved since its former folder was listed seems to be in both.
        const auto listAgain = [&](const std::set<const Folder*>& sources) {
            for (const Folder* source : sources)
                std::ignore = ListServerMoves(*account_, stop, source->from.get());
        };
        std::set<const Folder*> sources;
        for (Folder& folder : folders_) sources.merge(FindSources(folder));
        listAgain(sources);
        for (Folder& folder : folders_) {
            if (updater->CheckStop() || stop.stop_requested()) return StoppedError();
            listAgain(FindSources(folder));
            const ActionResult result = CopyLeft(folder, Which::All, actions, updater, stop);
            if (result.whole) return *result.whole;
            if (result.stopped) return StoppedError();
            if (!result.done.empty()) idle = -1;
            if (isFirst) updater->Notify(Progress::FolderDone, 1);
        }
        std::ignore = ListFolders(stop); // An answer that comes late counts in the next round.
        if (AddNewFolders(stop)) idle = -1;
    }
    return {};
}

Status OldMailCopies::Make(MailActions& actions, const Ref<TTaskUpdater>& updater, const Confirm& confirm,
                           std::stop_token stop) {
    std::stop_source either; // Cancel doesn't wait for a silent server.
    const platform::Thread watcher("Cancel", [&, stop](const std::stop_token& ended) {
        while (!stop.stop_requested() && !updater->CheckStop())
            if (!platform::PauseFor(kStopCheckInterval, ended)) return;
        either.request_stop();
    });
    const std::stop_token cancelled = either.get_token();
    updater->Notify(Progress::FolderCount, 2 * std::ssize(folders_));
    Status made = CopyStored(actions, updater, cancelled);
    std::string problem;
    // If all texts are here, a server that no longer answers does not matter. Otherwise, another program may
    // have moved a message that is in no list yet.
    if (made && (CountLeft() > 0 || ListFolders(cancelled)))
        if (const Status fetched = CopyFetched(actions, updater, cancelled);
            !fetched && fetched.error().kind != ErrorKind::Cancelled) {
            problem = fetched.error().text;
            // Some of the texts may be here in a folder such as "All mail".
            for (Folder& folder : folders_)
                CopyLeft(folder, Which::StoredAnywhere, actions, updater, cancelled);
        }
    if (made) made = unmade_;
    const std::size_t left = made ? CountLeft() : 0;
    if (stop.stop_requested() || (left > 0 ? !confirm(left, problem) : cancelled.stop_requested()))
        made = StoppedError();
    if (!made) Delete(actions);
    return made;
}

void OldMailCopies::Delete(MailActions& actions) {
    for (Folder& folder : folders_) {
        const std::vector<MessageNumber> copies = std::exchange(folder.copies, {});
        if (copies.empty()) continue;
        const auto action = actions.SetValues(
            folder.to, copies, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
        if (!action) continue;
        if (const ActionResult& result = action->ExecuteAndWait(); !result.AllDone())
            LogError("Account", "deleting copies: " + result.FirstProblem());
    }
}

void OldMailCopies::RemoveFolders() {
    const auto holdsCopies = [this](const TMailFolder& folder) {
        return std::ranges::any_of(
            folders_, [&](const Folder& each) { return each.to == folder.Handle() && !each.copies.empty(); });
    };
    for (const std::uint32_t number : std::exchange(created_, {}) | std::views::reverse) {
        TMailFolder* folder = store_.FindFolderByNumber(number);
        if (!folder || !folder->Subfolders().empty() || folder->GetCounts().total > 0 || holdsCopies(*folder))
            continue;
        if (const Status removed = store_.Folders(store_.Root()).Remove(*folder); !removed)
            LogError("Account", "removing a folder: " + removed.error().text);
    }
}

}
