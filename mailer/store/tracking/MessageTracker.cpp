/*
 * Finds a message again from its old place or its link. NoteMove and the rename watcher record
 * what happens in this run; LastPlace follows the moves from copy to copy, and PresentPath turns
 * old paths into present ones. Find tries these traces first, then compares identities in all
 * eligible folders, and if the result is still uncertain it has the server's moves listed and
 * tries again. The mutex covers only the two records of moves and renames. It is not recursive and
 * is not held while messages are loaded, so the helpers that lock it must be called without it.
 */
#include "store/tracking/MessageTracker.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/rfc822/AngleBrackets.h"
#include "store/folders/ServerIds.h"
#include "store/tracking/ServerMoves.h"
#include "store/tracking/TextNames.h"

namespace mailer {

namespace {

// An inexact date may be off by the difference between two time zones: a multiple of 15 minutes,
// up to the 26 hours between UTC-12 and UTC+14. So 7200 seconds match (8 * 900), but 7260 do not,
// nor do 94,500, which are beyond 93,600. The subtraction is done in 64 bits because the unsigned
// dates would wrap around.
bool IsSameDate(std::uint32_t date, const TrackedMessage& wanted) {
    constexpr std::int64_t kZoneStep = 15 * 60, kWidestZones = 26 * 60 * 60;
    const std::int64_t difference = std::int64_t{date} - wanted.date;
    return difference == 0 ||
           (!wanted.isDateExact && difference % kZoneStep == 0 && std::abs(difference) <= kWidestZones);
}

// Different messages may have the same Message-ID, and some have none.
bool IsSame(const TMailMessage& message, const TrackedMessage& wanted) {
    if (wanted.date != 0 && !IsSameDate(message.record.date, wanted)) return false;
    const std::string_view id = WithoutBrackets(message.Get(MessageField::MessageId));
    // If just one of the two has an ID, they differ. The subject decides only if both lack one,
    // and then the date must be known, too; it has already been compared above.
    if (!id.empty() || !wanted.messageId.empty()) return EqualNoCase(id, wanted.messageId);
    return wanted.date != 0 && message.Subject() == wanted.subject;
}

}

// Leaves the folder number at 0, which tells Find that Locate must still look for the place.
// Negative or missing numbers and sizes become 0, for unknown. isOurs stays unset, so that it does
// not count for or against a candidate in Search.
TrackedMessage TrackedMessage::FromLink(const TURLMsgID& link) {
    TrackedMessage message;
    message.place.number = std::max(link.number, 0);
    message.folderPath = link.folder;
    message.messageId = WithoutBrackets(link.messageId);
    message.isDateExact = false;
    if (link.date) message.date = static_cast<std::uint32_t>(link.date->time_since_epoch().count());
    message.size = static_cast<std::uint32_t>(std::max(link.size.value_or(0), 0));
    message.sender = link.from;
    message.subject = link.subject;
    return message;
}

// Renames are kept in the order they happen, which PresentPath relies on. An event without a new
// path is ignored, since there is nothing to translate the old path to. The watcher is the last
// member, so the mutex and the list exist before it can call back.
MessageTracker::MessageTracker(MailStore& store)
    : store_(store),
      renameWatcher_(store.WatchPaths([this](std::string_view oldPath, std::string_view newPath) {
          const std::lock_guard lock(mutex_);
          if (!newPath.empty()) renames_.emplace_back(oldPath, newPath);
      })) {}

// If the message cannot be loaded, the result has only its place. That is still enough to follow
// the noted moves, but not for a search by identity.
TrackedMessage MessageTracker::Track(MessageRef place) const {
    TrackedMessage tracked{.place = place};
    const Ref<TMailMessage> message = Load(place);
    if (!message) return tracked;
    tracked.messageId = WithoutBrackets(message->Get(MessageField::MessageId));
    tracked.date = message->record.date;
    tracked.size = message->record.size;
    tracked.isOurs = !message->Get(MessageField::IsOurs).empty();
    tracked.sender = message->SenderName();
    tracked.subject = message->Subject();
    return tracked;
}

// Keeps the list sorted by original for the binary search in NextPlace. Only the new tail is
// sorted and then merged, and both steps are stable, so a later move of the same number stays
// behind an earlier one. With 5 already noted and 7 and 5 added, the order is old 5, new 5, 7.
// Originals beyond the end of copies get the copy number 0.
void MessageTracker::NoteMove(const FolderHandle& source, std::span<const MessageNumber> originals,
                              const FolderHandle& target, std::span<const MessageNumber> copies) {
    const std::lock_guard lock(mutex_);
    std::vector<Move>& moves = moves_[source.FolderNumber()];
    const auto older = std::ssize(moves);
    for (std::size_t i = 0; i < originals.size(); ++i)
        moves.push_back({originals[i], {target.FolderNumber(), i < copies.size() ? copies[i] : 0}});
    std::ranges::stable_sort(moves.begin() + older, moves.end(), {}, &Move::original);
    std::ranges::inplace_merge(moves, moves.begin() + older, {}, &Move::original);
}

// Steps back from the upper bound to get the latest move of this number. In 3, 5, 5, 9, a search
// for 5 stops at 9 and takes the second 5; a search for 4 stops at the first 5, finds 3 before it
// and returns nothing.
std::optional<MessageRef> MessageTracker::NextPlace(MessageRef place) const {
    const std::lock_guard lock(mutex_);
    const auto moves = moves_.find(place.folder);
    if (moves == moves_.end()) return std::nullopt;
    const auto end = std::ranges::upper_bound(moves->second, place.number, {}, &Move::original);
    if (end == moves->second.begin() || std::prev(end)->original != place.number) return std::nullopt;
    return std::prev(end)->copy;
}

// Gives null for the number 0, an unknown folder, a folder without a base, and a failed read. It
// does not check whether the message is live, so callers can still read the details of a deleted
// original.
Ref<TMailMessage> MessageTracker::Load(MessageRef place) const {
    const Ref<FolderHandle> folder = place.number != 0 ? store_.FindHandle(place.folder) : nullptr;
    return folder && folder->HasBase() ? folder->OpenBase()->GetMessage(place.number).ValueOr(nullptr)
                                       : nullptr;
}

std::optional<MessageTracker::Found> MessageTracker::LoadLive(MessageRef place) const {
    Ref<TMailMessage> message = Load(place);
    Ref<FolderHandle> folder = message && message->record.Live() ? store_.FindHandle(place.folder) : nullptr;
    return folder ? std::optional(Found{std::move(folder), std::move(message)}) : std::nullopt;
}

// A move that failed in the end, or was undone, has left the original alive.
MessageRef MessageTracker::LastPlace(MessageRef place) const {
    // Stops at the first live message or where no further move is noted. If folder 1 number 5 went
    // to folder 2 number 8, and that one to folder 3 with no number yet, the result is folder 3
    // number 0. Find uses this to name the folder in its error.
    while (!LoadLive(place)) {
        const std::optional<MessageRef> next = NextPlace(place);
        if (!next) break;
        place = *next;
    }
    return place;
}

// The chain may end at a deleted message or at the number 0, so its end must be checked once more.
std::optional<MessageRef> MessageTracker::Follow(MessageRef message) const {
    const MessageRef last = LastPlace(message);
    return LoadLive(last) ? std::optional(last) : std::nullopt;
}

// The entries hold their own handle and a copy of the path, so that Find can go through them on a
// worker after the main thread has made the list.
std::vector<MessageTracker::Folder> MessageTracker::ListFolders() const {
    std::vector<Ref<TUser>> accounts = store_.Accounts().All();
    accounts.emplace_back(&store_.Root());
    std::vector<Folder> folders;
    for (const Ref<TUser>& account : accounts)
        for (const TMailFolder* folder : store_.Folders(*account).All())
            if (folder->Handle()->HasBase())
                folders.push_back({folder->Handle(), folder->GetPath(),
                                   folder->GetStandardFolder() == StandardFolder::Trash});
    return folders;
}

// If Locate finds no match, the folder number stays 0 and Find repeats the attempt later.
TrackedMessage MessageTracker::TrackLink(const TURLMsgID& link) const {
    TrackedMessage message = TrackedMessage::FromLink(link);
    Locate(message, ListFolders());
    return message;
}

// Applies the renames one after another, so that they build on each other: with A to B and then
// B\X to C, the path A\X\Y becomes B\X\Y and then C\Y. The check for a backslash keeps a rename of
// "Work" from changing "Workshop".
std::string MessageTracker::PresentPath(std::string path) const {
    const std::lock_guard lock(mutex_);
    for (const auto& [before, after] : renames_)
        if (StartsWithNoCase(path, before) && (path.size() == before.size() || path[before.size()] == '\\'))
            path.replace(0, before.size(), after);
    return path;
}

// Goes from cheap to expensive: the noted moves, then all folders, then the server. A match of
// another size is kept as a fallback while the server is asked, and is returned if nothing else
// turns up.
Result<MessageTracker::Found> MessageTracker::Find(const TrackedMessage& message,
                                                   std::stop_token stop) const {
    TrackedMessage wanted = message;
    if (auto found = LoadLive(LastPlace(wanted.place))) return std::move(*found);
    // If the main thread gives no answer, the list is empty and the search finds nothing.
    const std::vector<Folder> folders = store_.Context()
                                            .mainQueue.Call([this] { return ListFolders(); }, stop)
                                            .value_or(std::vector<Folder>());
    if (wanted.place.folder == 0) Locate(wanted, folders);
    // Run again after the server's moves are listed, because they may have added the copy or its
    // number in the meantime.
    const auto find = [&]() -> std::optional<Found> {
        auto found = LoadLive(LastPlace(wanted.place));
        return found ? std::move(found) : Search(wanted, folders, stop);
    };
    std::optional<Found> found = find();
    const MessageRef last = LastPlace(wanted.place);
    Ref<FolderHandle> folder = store_.FindHandle(last.folder);
    if (wanted.place.folder == 0) { // The folder may no longer have a record of the message.
        const std::string path = PresentPath(wanted.folderPath);
        const auto old =
            std::ranges::find_if(folders, [&](const Folder& each) { return EqualNoCase(each.path, path); });
        if (old != folders.end()) folder = old->handle;
    }
    // Another size means another copy, such as the one in Sent of a message to oneself.
    const bool isCertain = found && (wanted.size == 0 || found->message->record.size == wanted.size);
    // Decides the final text: only if no needed request to the server has failed may the message
    // be called gone.
    bool isServerListed = true;
    if (!isCertain && folder && folder->IsServerFolder() && !stop.stop_requested()) {
        isServerListed = bool(ListServerMoves(folder->Account(), stop));
        if (auto moved = find()) found = std::move(moved);
    }
    if (found) return std::move(*found);
    // Comes after the check for a result, so a message found before the stop is still returned.
    if (stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
    const std::string subject =
        wanted.subject.empty() ? GetLng(NamedText::TrackedMessageUnnamed) : wanted.subject;
    // The moves lead to a folder, but the copy there has no number yet, so it is reported as not
    // listed instead of gone.
    if (folder && last.folder != 0 && last.number == 0)
        return Error(ErrorKind::NotFound, FormatText(NamedText::TrackedMessageNotListed, OnOneLine(subject),
                                                     folder->DisplayName()));
    return Error(ErrorKind::NotFound,
                 FormatText(isServerListed ? NamedText::TrackedMessageGone : NamedText::TrackedMessageUnknown,
                            subject, wanted.sender));
}

// The number in a link belongs to the folder that had the path when the link was made. Another message has it
// if that folder was replaced by a new one, or its messages by restored ones.
void MessageTracker::Locate(TrackedMessage& linked, const std::vector<Folder>& folders) const {
    // The stored path is tried before the renamed one, since a folder may have that path now. If
    // the message there fails IsSame, the other path gets its turn. Without any match, linked is
    // left unchanged.
    for (const std::string& path : {linked.folderPath, PresentPath(linked.folderPath)}) {
        const auto folder =
            std::ranges::find_if(folders, [&](const Folder& each) { return EqualNoCase(each.path, path); });
        if (folder == folders.end()) continue;
        MessageNumber number = linked.place.number;
        if (number == 0) number = folder->handle->OpenBase()->FindByMessageID(linked.messageId).ValueOr(0);
        const MessageRef last = LastPlace({folder->handle->FolderNumber(), number});
        // A deleted message will do here: its record still has the exact date and size, which make
        // the later search stricter.
        const Ref<TMailMessage> found = Load(last);
        if (!found || !IsSame(*found, linked)) continue;
        linked.place = last;
        linked.date = found->record.date;
        linked.isDateExact = true;
        linked.size = found->record.size;
        linked.isOurs = !found->Get(MessageField::IsOurs).empty();
        return;
    }
}

// Looks through the message's own account first, and through the others only if that gives no
// match. A stopped search returns nothing, even if it had a candidate, because a better one may
// not have been reached.
std::optional<MessageTracker::Found> MessageTracker::Search(const TrackedMessage& message,
                                                            const std::vector<Folder>& folders,
                                                            std::stop_token stop) const {
    if (message.messageId.empty() && message.date == 0) return std::nullopt;
    const std::string path = PresentPath(message.folderPath);
    const auto isOld = [&](const Folder& folder) {
        return message.place.folder != 0 ? folder.handle->FolderNumber() == message.place.folder
                                         : EqualNoCase(folder.path, path);
    };
    const auto old = std::ranges::find_if(folders, isOld);
    const Ref<FolderHandle> last = store_.FindHandle(LastPlace(message.place).folder);
    // The account comes from the end of the noted moves, or else from the folder with the old
    // path. If it stays null, the first pass matches no folder and the second takes all the
    // eligible ones.
    const TUser* account = last ? &last->Account() : old != folders.end() ? &old->handle->Account() : nullptr;
    // Another program may have moved a message on its server, but hardly to another account.
    const bool isAccountKnown = last && message.folderPath.empty();
    const Ref<TMailMessage> original = Load(message.place);
    // A mailing list sends the same message to several accounts. Returns false for a copy that another
    // account has received itself.
    const auto mayBeMovedHere = [&](const Folder& folder, const TMailMessage& copy) {
        const FolderHandle& handle = *folder.handle;
        // A copy in a folder that is not on a server, with a server ID that its folder owns, was
        // fetched by that account and is not a moved one. Any other copy must also agree in size
        // and time of receipt, as far as these are known.
        const bool isFetched = !handle.IsServerFolder() && !handle.Account().IsRoot() &&
                               !copy.Get(MessageField::ServerId).empty() &&
                               OwnsServerId(handle.FolderNumber(), copy.record.number);
        return !isFetched && (message.size == 0 || copy.record.size == message.size) &&
               (!original || copy.record.received == original->record.received);
    };

    // The larger of two ranks is the better match.
    using Rank = std::tuple<bool, bool, bool, bool, bool>;
    std::optional<Found> best;
    Rank bestRank;
    const auto consider = [&](Folder folder, Ref<TMailMessage> candidate) {
        if (!IsSame(*candidate, message)) return;
        if (account && account != &folder.handle->Account() && !mayBeMovedHere(folder, *candidate)) return;
        // It was here for a while, and has been moved on in this run.
        if (!candidate->record.Live()) {
            auto moved = LoadLive(LastPlace({folder.handle->FolderNumber(), candidate->record.number}));
            // The new folder must be in the list, because the rank needs its isTrash and path.
            const auto present =
                moved ? std::ranges::find(folders, moved->folder, &Folder::handle) : folders.end();
            if (present == folders.end()) return;
            folder = *present;
            candidate = std::move(moved->message);
        }
        const bool isOurs = !candidate->Get(MessageField::IsOurs).empty();
        // The first difference decides, from left to right. So a copy outside Trash with another
        // size beats one in Trash with the right size. An unknown isOurs is compared with the
        // candidate's own value and so always agrees.
        const Rank rank(candidate->record.date == message.date, isOurs == message.isOurs.value_or(isOurs),
                        !folder.isTrash, candidate->record.size == message.size, isOld(folder));
        // On a tie the earlier candidate stays.
        if (best && rank <= bestRank) return;
        best = Found{folder.handle, std::move(candidate)};
        bestRank = rank;
    };
    const auto searchFolder = [&](const Folder& folder) {
        FolderBase base = folder.handle->OpenBase();
        // Without a date, the index is asked for the Message-ID, which gives one candidate per
        // folder. With a date, the records are filtered by it first, and only those that pass are
        // compared as messages.
        if (message.date == 0) {
            const auto number = base->FindByMessageID(message.messageId);
            if (number && *number != 0)
                if (auto found = base->GetMessage(*number)) consider(folder, std::move(*found));
            return;
        }
        (void)base->ForEach(
            {.exclude = 0,
             .accept = [&](const MessageRecord& record) { return IsSameDate(record.date, message); }},
            [&](const MessageRow& row) {
                consider(folder, row.Message());
                return !stop.stop_requested();
            });
    };
    for (const bool ofAccount : {true, false}) {
        if (!ofAccount && isAccountKnown) break;
        for (const Folder& folder : folders) {
            const TUser& owner = folder.handle->Account();
            // Folders of the message's own account are searched in any case, those of others only
            // if the owner is the root or accessible.
            if ((&owner == account) == ofAccount && (ofAccount || owner.IsRoot() || owner.IsAccessible()) &&
                !stop.stop_requested())
                searchFolder(folder);
        }
        if (best) break;
    }
    return stop.stop_requested() ? std::nullopt : std::move(best);
}

}
