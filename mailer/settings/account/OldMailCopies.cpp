#include "settings/account/OldMailCopies.h"

#include <algorithm>
#include <ranges>
#include <tuple>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/actions/MailActions.h"
#include "store/actions/TextNames.h"
#include "store/folders/MailStore.h"
#include "store/tracking/ServerMoves.h"

namespace mailer {

namespace {

bool IsStored(const MessageRecord& record) { return record.Complete() && !record.Is(MessageFlag::Damaged); }

Error StoppedError() { return {ErrorKind::Cancelled, GetLng(NamedText::ActionStopped)}; }

}

Result<std::shared_ptr<OldMailCopies>> OldMailCopies::Begin(MailStore& store, const TUser& account) {
    const std::shared_ptr<OldMailCopies> attempt(new OldMailCopies(store));
    const FolderTree& common = store.Folders(store.Root());
    std::set<std::uint32_t> before;
    for (const TMailFolder* folder : common.All()) before.insert(folder->Number());
    Status created;
    for (const TMailFolder* folder : store.Folders(account).All()) {
        if (!created || !folder->IsImap() || folder->GetCounts().total == 0) continue;
        const auto target =
            store.MakeFolder("\\\\\\" + account.GetName() + "\\" + folder->GetRelativePath(), store.Root());
        if (target)
            attempt->folders_.push_back(
                {.from = folder->Handle(), .to = (*target)->Handle(), .use = folder->GetSpecialUse()});
        else
            created = target.error();
    }
    for (const TMailFolder* folder : common.All())
        if (!before.contains(folder->Number())) attempt->created_.push_back(folder->Number());
    std::ranges::stable_sort(attempt->folders_, {}, [](const Folder& folder) {
        return ShowsMailOfOtherFolders(folder.use) ? folder.use : SpecialUse::None;
    });
    if (created) return attempt;
    attempt->RemoveFolders();
    return created.error();
}

// If the program was killed during an earlier attempt, the copies are still there.
Status OldMailCopies::NoteEarlierCopies(Folder& folder) {
    using Identity = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;
    const auto forEach = [](FolderHandle& handle, const std::function<void(MessageNumber, Identity)>& visit) {
        FolderBase base = handle.OpenBase();
        std::vector<MessageRecord> records;
        const Status walked = base->ForEach({}, [&](const MessageRow& row) {
            if (IsStored(row.Record())) records.push_back(row.Record());
            return true;
        });
        for (const MessageRecord& record : records)
            if (const auto checksum = base->GetTextChecksum(record.number); checksum && *checksum != 0)
                visit(record.number, {record.date, record.size, *checksum});
        return walked;
    };
    std::set<Identity> present;
    const Status read = forEach(*folder.to, [&](MessageNumber, Identity text) { present.insert(text); });
    if (!read || present.empty()) return read;
    return forEach(*folder.from, [&](MessageNumber number, Identity text) {
        if (present.contains(text)) folder.settled.insert(number);
    });
}

void OldMailCopies::SkipTwins(Folder& folder, bool onlyCopied) const {
    folder.twins.clear();
    if (!ShowsMailOfOtherFolders(folder.use)) return;
    using Identity = std::tuple<std::string, std::uint32_t, std::uint32_t>;
    const auto forEach = [](const Folder& each,
                            const std::function<void(const MessageRecord&, Identity)>& visit) {
        const Status walked = each.from->OpenBase()->ForEach(RowSelection::All(), [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            if (const std::string_view id = row.Text(MessageField::MessageId); !id.empty())
                visit(record, {std::string(id), record.date, record.size});
            return true;
        });
        if (!walked) LogError("Account", walked.error().text);
    };
    std::set<Identity> earlier;
    for (const Folder* other = folders_.data(); other != &folder; ++other)
        forEach(*other, [&](const MessageRecord& record, Identity message) {
            if (other->settled.contains(record.number) || (!onlyCopied && record.Live()))
                earlier.insert(std::move(message));
        });
    forEach(folder, [&](const MessageRecord& record, const Identity& message) {
        if (earlier.contains(message)) folder.twins.insert(record.number);
    });
}

Result<std::vector<MessageNumber>> OldMailCopies::FindLeft(const Folder& folder, bool onlyStored) {
    std::vector<MessageNumber> left;
    const Status walked = folder.from->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        const bool isSettled = folder.settled.contains(record.number) || folder.twins.contains(record.number);
        if (!isSettled && (!onlyStored || IsStored(record))) left.push_back(record.number);
        return true;
    });
    if (!walked) return walked.error();
    return left;
}

// Returns how many messages of the folder only the server knows.
std::size_t OldMailCopies::CountUnlisted(const Folder& folder) {
    const auto counters = folder.from->OpenBase()->GetCounters();
    if (folder.isListed || !counters) return 0;
    return static_cast<std::size_t>(std::max(0, folder.from->GetCounts().total - counters->live));
}

std::size_t OldMailCopies::CountLeft() const {
    std::size_t left = 0;
    for (const Folder& folder : folders_) {
        const auto known = FindLeft(folder, false);
        left += known ? known->size() + CountUnlisted(folder)
                      : static_cast<std::size_t>(std::max(1, folder.from->GetCounts().total));
    }
    return left;
}

ActionResult OldMailCopies::CopyLeft(Folder& folder, bool onlyStored, MailActions& actions,
                                     const Ref<TTaskUpdater>& updater, std::stop_token stop) {
    const auto numbers = FindLeft(folder, onlyStored);
    if (!numbers) return {.whole = numbers.error()};
    if (numbers->empty()) return {};
    const auto action = actions.CreateMsgCopyAction(folder.from, folder.to, *numbers, {.asNew = true});
    if (!action)
        return {.whole = Error(ErrorKind::Invalid,
                               FormatText(NamedText::ActionNotAvailable, folder.from->DisplayName()))};
    action->SetUpdater(updater);
    const ActionResult& result = action->ExecuteAndWait(std::move(stop));
    folder.settled.insert(result.done.begin(), result.done.end());
    folder.copies.insert(folder.copies.end(), result.copies.begin(), result.copies.end());
    return result;
}

Status OldMailCopies::CopyStored(MailActions& actions, const Ref<TTaskUpdater>& updater,
                                 std::stop_token stop) {
    for (Folder& folder : folders_) {
        if (const Status noted = NoteEarlierCopies(folder); !noted) return noted;
        SkipTwins(folder, true);
        const ActionResult result = CopyLeft(folder, true, actions, updater, stop);
        SkipTwins(folder, false);
        if (updater->CheckStop() || stop.stop_requested()) return StoppedError();
        // What was refused has been deleted meanwhile.
        if (result.whole || result.stopped || !result.failed.empty()) return Error(result.FirstProblem());
        updater->Notify(Progress::FolderDone, 1);
    }
    return {};
}

Status OldMailCopies::CopyFetched(MailActions& actions, const Ref<TTaskUpdater>& updater,
                                  std::stop_token stop) {
    // While the texts are being fetched, mail may arrive, or be moved by another program.
    for (bool isFirst = true, goesOn = true; goesOn; isFirst = false) {
        goesOn = false;
        for (Folder& folder : folders_) {
            if (updater->CheckStop() || stop.stop_requested()) return StoppedError();
            if (!isFirst || CountUnlisted(folder) > 0) {
                const Status listed = ListServerMoves(folder.from->Account(), stop, folder.from.get());
                folder.isListed |= bool(listed);
                const bool hasAnswered = listed || listed.error().kind == ErrorKind::NotFound ||
                                         listed.error().kind == ErrorKind::Refused;
                if (!hasAnswered) return listed;
            }
            SkipTwins(folder, false);
            const ActionResult result = CopyLeft(folder, false, actions, updater, stop);
            if (result.whole) return *result.whole;
            if (result.stopped) return StoppedError();
            goesOn |= isFirst || !result.done.empty();
            if (isFirst) updater->Notify(Progress::FolderDone, 1);
        }
    }
    return {};
}

Status OldMailCopies::Make(MailActions& actions, const Ref<TTaskUpdater>& updater, const Confirm& confirm,
                           std::stop_token stop) {
    updater->Notify(Progress::FolderCount, 2 * std::ssize(folders_));
    Status made = CopyStored(actions, updater, stop);
    if (made && CountLeft() > 0) {
        const Status fetched = CopyFetched(actions, updater, stop);
        const std::size_t left = CountLeft();
        const bool isCancelled = !fetched && fetched.error().kind == ErrorKind::Cancelled;
        if (left > 0 && (stop.stop_requested() ||
                         !confirm(left, fetched || isCancelled ? std::string() : fetched.error().text)))
            made = StoppedError();
    }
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
