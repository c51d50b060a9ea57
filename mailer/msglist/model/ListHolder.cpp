/*
 * Keeps lists of messages sorted by key, tells their listeners what changed, and fills them from
 * folders in the background. Requests and change notices collect in a backlog per folder; ReadNext
 * takes one folder at a time and hands a Read to a worker thread. Its result comes back through
 * TakeIn, which changes the list and starts the next read. All state of the holder is touched on
 * the main thread only; a worker sees just its Read, and the callbacks hold the holder weakly, so
 * it may be destroyed meanwhile.
 */
#include "msglist/model/ListHolder.h"

#include <algorithm>

#include "core/Texts.h"
#include "msglist/model/HolderRegistry.h"
#include "msglist/model/Slices.h"
#include "msglist/model/TextNames.h"
#include "store/accounts/AccountAccess.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/ExpectedBases.h"
#include "store/msgbase/StoppableReads.h"

namespace mailer::msglist {
namespace {

// More changed messages than this are read in one pass over the index.
constexpr std::size_t kMaxSingleReads = 2000;
// Of a folder with more messages than this, as many as fill a few screens are listed first.
constexpr int kLargeFolder = 10'000, kPart = 300;

MessageKey KeyOfEntry(const Ref<const ListEntry>& entry) { return entry->Key(); }

}

// A binary search, which relies on the order by key. The list owns the entry, so the pointer must
// not be kept across a change of the list.
const ListEntry* TMsgListHolder::Find(MessageKey key) const {
    const auto at = std::ranges::lower_bound(entries_, key, {}, KeyOfEntry);
    return at != entries_.end() && (*at)->Key() == key ? at->get() : nullptr;
}

std::string TMsgListHolder::FolderNameOf(const TMailMessage& message) const {
    const TMailFolder* folder = registry_.Store().FindFolderByNumber(message.folder);
    return folder ? folder->GetDisplayName() : std::string();
}

std::string TMsgListHolder::GetCaption(const TMailMessage* message) const {
    if (message)
        return FormatText(NamedText::DefMsgFolderCaption, message->SenderName(), message->Subject(),
                          FolderNameOf(*message));
    if (const TMailFolder* folder = GetFolder())
        return FormatText(NamedText::DefFolderViewCaption, folder->GetDisplayName());
    return GetLng(NamedText::DefMsgListViewCaption);
}

void TMsgListHolder::AddListener(IMsgListHolderListener& listener) {
    if (std::ranges::find(listeners_, &listener) != listeners_.end()) return;
    // Activated before the listener is added, so the listener gets none of the notices that
    // activation itself sends. Adding a listener twice has no effect.
    if (listeners_.empty()) Activate();
    listeners_.push_back(&listener);
}

void TMsgListHolder::RemoveListener(IMsgListHolderListener& listener) {
    // Only the removal of the last listener goes on from here; removing one that was never added
    // must not deactivate the list.
    if (std::erase(listeners_, &listener) == 0 || HasListeners()) return;
    Deactivate();
    registry_.NoteUnwatched(*this);
}

void TMsgListHolder::Notify(const std::function<void(IMsgListHolderListener&)>& call) {
    // A listener may release the last other reference to this holder during the call.
    const auto keepAlive = shared_from_this();
    // Iterates over a copy because listeners may add or remove others. The second lookup skips
    // those removed by an earlier call, which may no longer exist; those added during the round
    // are not called.
    for (IMsgListHolderListener* listener : std::vector(listeners_))
        if (std::ranges::find(listeners_, listener) != listeners_.end()) call(*listener);
}

void TMsgListHolder::NotifyLoadState() {
    Notify([this](IMsgListHolderListener& listener) { listener.LoadStateChanged(*this); });
}

// Removes `gone`, then replaces or adds `entries`, and reports only what really happened to the
// list. `entries` must not name a key twice, since a new one is looked up only among the entries
// that were there before.
void TMsgListHolder::Update(const Entries& entries, const std::vector<MessageKey>& gone) {
    ListChange change;
    // A read also reports messages that were never listed. Filtering keeps the ascending order,
    // which the searches below need.
    std::ranges::copy_if(gone, std::back_inserter(change.removed),
                         [this](MessageKey key) { return Find(key); });
    if (!change.removed.empty()) {
        const auto first = std::ranges::lower_bound(entries_, change.removed.front(), {}, KeyOfEntry);
        const auto last = std::ranges::upper_bound(entries_, change.removed.back(), {}, KeyOfEntry);
        const auto isRemoved = [&](const auto& entry) {
            return std::ranges::binary_search(change.removed, entry->Key());
        };
        entries_.erase(std::remove_if(first, last, isRemoved), last);
    }
    // Entries before `known` stay sorted while new ones are appended behind them, so the searches
    // cover only that part.
    const auto known = static_cast<std::ptrdiff_t>(entries_.size());
    for (const auto& entry : entries) {
        // Computed anew for each entry because push_back may move the vector's memory.
        const auto end = entries_.begin() + known;
        const auto at = std::ranges::lower_bound(entries_.begin(), end, entry->Key(), {}, KeyOfEntry);
        if (at != end && (*at)->Key() == entry->Key()) {
            *at = entry;
            change.changed.push_back(entry->Key());
        } else {
            entries_.push_back(entry);
            change.added.push_back(entry->Key());
        }
    }
    // Both parts are sorted, so a merge is needed only if the first new key belongs before the
    // last old one. With keys 10 and 20 listed, adding 30 needs none, while adding 15 does.
    if (!change.added.empty() && known > 0 && change.added.front() < entries_[known - 1]->Key())
        std::ranges::inplace_merge(entries_, entries_.begin() + known, {}, KeyOfEntry);
    if (change.added.empty() && change.changed.empty() && change.removed.empty()) return;
    Notify([&](IMsgListHolderListener& listener) { listener.MessagesChanged(*this, change); });
}

// The folder's number is the high half of the key, so its entries are neighbours. If it has none
// yet, the empty range marks the place where the new ones belong.
void TMsgListHolder::ReplaceFolder(std::uint32_t folder, Entries entries) {
    const auto old =
        std::ranges::equal_range(entries_, folder, {}, [](const auto& each) { return each->Folder(); });
    if (old.empty() && entries.empty()) return;
    // Also taken when the list is still empty. Swapping the whole list avoids moving entries one
    // by one.
    if (old.size() == entries_.size()) return ReplaceAll(std::move(entries));
    entries_.insert(entries_.erase(old.begin(), old.end()), std::make_move_iterator(entries.begin()),
                    std::make_move_iterator(entries.end()));
    Notify([this](IMsgListHolderListener& listener) { listener.ListReloaded(*this); });
}

void TMsgListHolder::ReplaceAll(Entries entries) {
    // The old entries live on in the parameter until the listeners have been told.
    entries_.swap(entries);
    Notify([this](IMsgListHolderListener& listener) { listener.ListReloaded(*this); });
}

// One read of a folder, from its request to its result.
struct TSMLHolder::Read {
    Ref<FolderHandle> folder;
    Backlog wanted;
    Test test;
    // Nothing if no part is to be listed ahead, 0 for the newest messages.
    std::optional<MessageNumber> firstShown = {};
    std::function<void(MessageKey newest, Entries)> listPart = {};
    Entries entries = {};
    // The wanted messages that did not pass or no longer exist, whether or not they were listed.
    std::vector<MessageKey> gone = {};
    Status status = {};

    void Run(const std::function<bool()>& mustStop) {
        if (status = CheckAccess(folder->Account()); !status) return;
        const StoppableReads stoppable(mustStop);
        if (firstShown) ReadPart(mustStop);
        if (mustStop()) return;
        // Walk searches these numbers by halves, and ReadEach returns its entries in their order,
        // so they must be sorted and free of duplicates.
        std::ranges::sort(wanted.numbers);
        wanted.numbers.erase(std::ranges::unique(wanted.numbers).begin(), wanted.numbers.end());
        // A row test also forces a walk, because only a walk supplies rows.
        const bool walks = wanted.everything || test.makeRowTest || wanted.numbers.size() > kMaxSingleReads;
        status = walks ? Walk(mustStop) : ReadEach(mustStop);
        // The disk of a folder may have been away, and its messages may have changed meanwhile.
        if (status && wanted.everything && folder->HasBase()) status = folder->Recount();
        // Whatever was asked for but not found has left the list. This covers deleted messages as
        // well as those that fail the test after a change.
        for (const MessageNumber number : wanted.numbers) {
            const MessageKey key = KeyOf(folder->FolderNumber(), number);
            if (!std::ranges::binary_search(entries, key, {}, KeyOfEntry)) gone.push_back(key);
        }
    }

    bool HasRightFlags(const MessageRecord& record) const {
        return (record.flags & test.require) == test.require && !(record.flags & test.exclude);
    }

    // Reads single records, because a walk begins with a check of the whole index.
    void ReadPart(const std::function<bool()>& mustStop) {
        FolderBase base = folder->OpenBase();
        // A failure counts as an empty folder here, so no part is listed; the walk that follows
        // reports the error.
        const int count = base->Count().ValueOr(0);
        if (count <= kLargeFolder) return;
        const MessageNumber newest = base->NumberAt(count - 1).ValueOr(0);
        Entries part;
        int next = 0;
        // Reads the positions from `first` up to but not including `end`. `next` skips those
        // already read, so ranges may overlap or begin below 0 without listing a message twice.
        const auto read = [&](int first, int end) {
            for (int position = std::max(next, first); position < std::min(end, count) && !mustStop();
                 ++position) {
                const auto record = base->GetRecord(base->NumberAt(position).ValueOr(0));
                // Only flags are tested for a part.
                if (record && HasRightFlags(*record))
                    part.push_back(ListEntry::From(folder->FolderNumber(), *record));
            }
            next = std::max(next, end);
        };
        // Both ends are always listed, so that Home and End reach the right message. The first listing of a
        // server folder is stored newest first, and later mail follows it.
        const int middle = *firstShown != 0 ? PositionOf(base, *firstShown) : 0;
        // With 50,000 messages and the shown one at position 20,000, this reads 0 to 149, 19,850
        // to 20,149 and 49,850 to 49,999. With `middle` at 0, the second range adds nothing.
        read(0, kPart / 2);
        read(middle - kPart / 2, middle + kPart / 2);
        read(count - kPart / 2, count);
        listPart(KeyOf(folder->FolderNumber(), newest), std::move(part));
    }

    // A large index is read in slices, in parallel.
    Status Walk(const std::function<bool()>& mustStop) {
        FolderBase base = folder->OpenBase();
        const auto count = base->Count();
        if (!count) return count.error();
        const auto isWanted = [this](const MessageRecord& record) {
            return wanted.everything || std::ranges::binary_search(wanted.numbers, record.number);
        };
        // The first walk checks the index, which must not happen in each slice.
        if (const Status checked = base->ForEach({.last = 0}, [](const MessageRow&) { return false; });
            !checked)
            return checked;
        // Only then is the size of a slice a fair estimate of its result. Otherwise memory grows
        // with the entries that pass.
        const bool takesAll = wanted.everything && !test.accept && !test.acceptTexts && !test.makeRowTest;
        // Each slice writes only to its own element, so the workers need no lock.
        std::vector<std::pair<Status, Entries>> slices(SliceCount(*count));
        ForEachSlice(*count, [&](std::size_t slice, int first, int end) {
            const StoppableReads stoppable(mustStop);
            // The selection includes its last position, hence `end - 1`.
            const RowSelection selection{test.require, test.exclude, first, end - 1, isWanted};
            // Made once per slice, so that a test may keep state without sharing it between
            // threads.
            const Test::RowTest passes = test.makeRowTest ? test.makeRowTest(folder) : nullptr;
            const std::uint32_t number = folder->FolderNumber();
            const std::size_t expected = takesAll ? static_cast<std::size_t>(end - first) : 0;
            EntryMaker maker(expected);
            slices[slice].second.reserve(expected);
            slices[slice].first = base->ForEach(selection, [&](const MessageRow& row) {
                const MessageRecord& record = row.Record();
                if ((!passes || passes(row, std::ranges::binary_search(wanted.numbers, record.number))) &&
                    (!test.acceptTexts || test.acceptTexts(row)))
                    if (auto entry = maker.Make(number, record, test.accept))
                        slices[slice].second.push_back(std::move(entry));
                return !mustStop();
            });
        });
        std::size_t total = 0;
        for (const auto& [walked, found] : slices) total += found.size();
        entries.reserve(total);
        // Slices are joined in their order, which keeps the entries in the order of the index.
        // Each one's memory is released before the next is moved.
        for (auto& [walked, found] : slices) {
            if (!walked) return walked;
            std::ranges::move(found, std::back_inserter(entries));
            found = {};
        }
        // A compaction may have shifted the slices. Its notice causes another read.
        if (!std::ranges::is_sorted(entries, {}, KeyOfEntry)) std::ranges::sort(entries, {}, KeyOfEntry);
        entries.erase(std::ranges::unique(entries, {}, KeyOfEntry).begin(), entries.end());
        return {};
    }

    Status ReadEach(const std::function<bool()>& mustStop) {
        FolderBase base = folder->OpenBase();
        for (const MessageNumber number : wanted.numbers) {
            if (mustStop()) return {};
            const auto message = base->GetMessage(number);
            // A message that is not found is no failure: it is skipped here, and Run then lists it
            // in `gone`. Any other error ends the read.
            if (!message && message.error().kind != ErrorKind::NotFound) return message.error();
            if (!message) continue;
            if (!HasRightFlags((*message)->record)) continue;
            Ref<const ListEntry> entry = ListEntry::From(**message);
            if ((!test.accept || test.accept(*entry)) && (!test.acceptTexts || test.acceptTexts(**message)))
                entries.push_back(std::move(entry));
        }
        return {};
    }
};

// Asks a running read to stop but does not wait for it. The worker's functions own the Read
// together and never need the holder itself.
TSMLHolder::~TSMLHolder() { stop_.request_stop(); }

// With several failed folders, this is the error of the one with the lowest number.
std::optional<Error> TSMLHolder::LoadError() const {
    return errors_.empty() ? std::nullopt : std::optional(errors_.begin()->second);
}

void TSMLHolder::Activate() {
    // The disk of a folder may have been removed since it was listed, and its texts with it.
    const bool isBaseMissing = std::ranges::any_of(folders_, [this](std::uint32_t number) {
        const Ref<FolderHandle> folder = registry_.Store().FindHandle(number);
        return folder && folder->HasBase() && !CheckExpectedBase(folder->BaseFile());
    });
    // The first activation loads everything through UpdateFolders, to which all folders are new.
    // Later ones read again only if something had failed or a base is missing, because changes are
    // followed even without listeners.
    if (std::exchange(isStarted_, true) && (!errors_.empty() || isBaseMissing)) return Refresh();
    UpdateFolders();
}

void TSMLHolder::Refresh() {
    isStarted_ = true;
    // Replaces any single numbers that were waiting, since a full read covers them.
    for (const std::uint32_t folder : folders_) backlog_[folder] = {.everything = true};
    UpdateFolders();
}

void TSMLHolder::UpdateFolders() {
    const std::vector<std::uint32_t> sources = GetSourceFolders();
    const std::set<std::uint32_t> before = std::exchange(folders_, {sources.begin(), sources.end()});
    // A read of a dropped folder may still be under way; TakeIn ignores its result because
    // `folders_` no longer has the folder.
    for (const std::uint32_t folder : before) {
        if (folders_.contains(folder)) continue;
        backlog_.erase(folder);
        ReplaceFolder(folder, {});
        if (errors_.erase(folder) > 0) NotifyLoadState();
    }
    for (const std::uint32_t folder : folders_) {
        const Ref<FolderHandle> handle = registry_.Store().FindHandle(folder);
        const auto error = errors_.find(folder);
        const bool wasLocked = error != errors_.end() && error->second.kind == ErrorKind::NoAccess;
        // The comparison is true when access has changed: accessible now but locked at the last
        // read, or locked now but not then. In the second case the new read fails at CheckAccess,
        // and TakeIn empties the folder.
        if (!before.contains(folder) || !handle || handle->Account().IsAccessible() == wasLocked)
            backlog_[folder] = {.everything = true};
    }
    ReadNext();
}

void TSMLHolder::ProcessChange(const FolderChange& change) {
    // Nothing is lost before the start, because the first activation reads the folders completely.
    if (!isStarted_) return;
    if (change.folder == 0 || change.subfolders || change.settings) UpdateFolders();
    const MessageBaseChange& messages = change.messages;
    if (!folders_.contains(change.folder)) return;
    if (!messages.everything && messages.added.empty() && messages.changed.empty() &&
        messages.removed.empty())
        return;
    Backlog& backlog = backlog_[change.folder];
    // A folder whose last read failed may be listed incompletely, so single changes are not enough
    // for it.
    backlog.everything |= messages.everything || errors_.contains(change.folder);
    backlog.added.insert(backlog.added.end(), messages.added.begin(), messages.added.end());
    // Merged notices have lost their order, so only the stored record tells what became of a message.
    for (const auto* numbers : {&messages.added, &messages.changed, &messages.removed})
        backlog.numbers.insert(backlog.numbers.end(), numbers->begin(), numbers->end());
    ReadNext();
}

void TSMLHolder::ReadNext() {
    while (!isReading_ && !backlog_.empty()) {
        // Folders take turns, so that a busy one cannot hold up the others.
        const auto next = backlog_.upper_bound(lastRead_);
        // Takes the lowest folder number above the last one read, or starts over. With 3, 7 and 9
        // waiting after a read of 7, the order is 9, 3, 7. Extracting the job lets changes that
        // arrive during the read start a new backlog.
        auto job = backlog_.extract(next != backlog_.end() ? next : backlog_.begin());
        lastRead_ = job.key();
        const Ref<FolderHandle> folder = registry_.Store().FindHandle(job.key());
        if (!folder) {
            ReplaceFolder(job.key(), {});
            continue;
        }
        // The test is made here, on the main thread, and moved into the Read, so the worker never
        // asks the holder.
        Test test = GetTestForChanges(job.mapped().added, job.key());
        const auto read = std::make_shared<Read>(Read{folder, std::move(job.mapped()), std::move(test)});
        // Only the first load lists a part; later the list already has something to show.
        if (read->wanted.everything && !isFilled_) read->firstShown = GetFirstShown();
        // Called on the worker, so it posts the part to the main thread. It must not capture
        // `read`, which owns this function and would then never be freed.
        read->listPart = [holder = weak_from_this(), &queue = registry_.Store().Context().mainQueue](
                             MessageKey newest, Entries part) {
            queue.Post([newest, holder, part = std::move(part)]() mutable {
                if (const auto alive = holder.lock())
                    static_cast<TSMLHolder&>(*alive).TakePart(newest, std::move(part));
            });
        };
        isReading_ = true;
        registry_.StartFillThread(
            [read, gone = stop_.get_token()](std::stop_token stop) {
                read->Run([&] { return stop.stop_requested() || gone.stop_requested(); });
            },
            [read, holder = weak_from_this()] {
                if (const auto alive = holder.lock())
                    static_cast<TSMLHolder&>(*alive).TakeIn(std::move(*read));
            });
    }
    if (isReading_) return;
    // Set once, even if folders failed, and never reset. ReadsEnded, by contrast, is called each
    // time nothing is left to do, also when no read was needed.
    if (!std::exchange(isFilled_, true)) NotifyLoadState();
    ReadsEnded();
}

void TSMLHolder::TakePart(MessageKey newest, Entries part) {
    // A part may arrive late. It is dropped if no read is running, its folder is no longer used or
    // the list already has entries, so it cannot replace a fuller list.
    if (!isReading_ || !folders_.contains(FolderOf(newest)) || !GetEntries().empty()) return;
    // Set before the list changes, so that listeners already see IsPartial() when they are told.
    isPartial_ = true;
    newestOfPart_ = newest;
    ReplaceFolder(FolderOf(newest), std::move(part));
}

void TSMLHolder::TakeIn(Read read) {
    // Cleared first, so that the listeners called below no longer see a partial list.
    isReading_ = isPartial_ = false;
    const std::uint32_t folder = read.folder->FolderNumber();
    if (folders_.contains(folder) && !read.status) {
        // The texts of these messages cannot be read either.
        if (read.status.error().kind == ErrorKind::NoAccess || !read.folder->Account().IsAccessible())
            ReplaceFolder(folder, {});
        errors_.insert_or_assign(folder, read.status.error());
        NotifyLoadState();
    } else if (folders_.contains(folder) && read.wanted.everything) {
        // A full read replaces the folder's entries, including a part listed earlier, so `gone` is
        // not needed.
        ReplaceFolder(folder, std::move(read.entries));
        if (errors_.erase(folder) > 0) NotifyLoadState();
    } else if (folders_.contains(folder)) {
        Update(read.entries, read.gone);
    }
    // Also reached when the result was ignored; otherwise the waiting folders would never be read.
    ReadNext();
}

}
