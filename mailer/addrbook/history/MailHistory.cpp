/*
 * Keeps the correspondents as Record objects in one file and the do-not-track text in another, and
 * caches both: Open loads the records, ShouldTrack parses the text, and Reopen drops the two.
 * Storage indexes the records by AddressMatchKey. Removals go through Remove, which takes a
 * selector and spares records with the keep flag; Purge and PurgeAll call BackUp before it. mutex_
 * is recursive because methods call each other while they hold it, and it is released before
 * watchers are notified or the user is asked.
 */
#include "addrbook/history/MailHistory.h"

#include <algorithm>
#include <unordered_map>

#include "addrbook/formats/Entries.h"
#include "addrbook/history/TextNames.h"
#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/LocalTime.h"
#include "core/MailAddress.h"
#include "core/StoredObjects.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/UserPrompts.h"
#include "store/config/Settings.h"

namespace mailer::addrbook {

namespace fs = std::filesystem;
using namespace std::chrono;

namespace {

using Items = std::vector<TMailHistoryItem>;
using Date = std::optional<sys_seconds>;

// The values are those of the AddressHistoryLimitUnits setting. Purge converts the number first
// and checks its range afterwards.
enum class LimitUnit { Days = 0, Weeks = 1, Months = 2, Records = 3 };

// Dates are stored as local time, in units of 100 ns since 1601.
constexpr sys_days kStoredEpoch = 1601y / 1 / 1, kNoDate = 1899y / 12 / 30;
constexpr std::int64_t kTicksPerSecond = 10'000'000;

// No date is stored as 0. Midnight at the start of 2 January 1601, local time, would be 86,400
// seconds * 10,000,000 = 864,000,000,000.
std::int64_t TicksOf(Date date) {
    if (!date) return 0;
    const LocalTime local = ToLocal(*date);
    return (sys_days(local.date) + local.sinceMidnight - kStoredEpoch).count() * kTicksPerSecond;
}

// Parts of a second are cut off. A stored 0 gives the start of 1601, which is before kNoDate, and
// so comes back as no date.
Date DateOf(std::int64_t ticks) {
    const sys_seconds local = kStoredEpoch + seconds(ticks / kTicksPerSecond);
    if (local <= kNoDate) return std::nullopt;
    return FromLocal(floor<days>(local), local - floor<days>(local));
}

class Record final : public TStoredDC {
public:
    static constexpr std::uint32_t kClassId = 256;
    static constexpr Property<std::string> kName{4001, "Name"}, kAddress{4002, "Address"};
    static constexpr Property<std::int64_t> kLastFrom{4003, "LastFrom"}, kLastTo{4004, "LastTo"};
    // kHasFolder is needed because Update writes zeros for a missing folder, which could not be
    // told from a folder {0, 0}.
    static constexpr Property<bool> kKeep{4028, "Keep"}, kHasFolder{4031, "HasFolder"};
    static constexpr Property<std::int64_t> kFolderFirst{4029, "FolderFirst"},
        kFolderSecond{4030, "FolderSecond"};

    std::uint32_t ClassId() const override { return kClassId; }

    TMailHistoryItem ToItem() const {
        TMailHistoryItem item{Get(kAddress), Get(kName), DateOf(Get(kLastFrom)), DateOf(Get(kLastTo)),
                              Get(kKeep)};
        if (Get(kHasFolder)) item.virtualFolder = {Get(kFolderFirst), Get(kFolderSecond)};
        return item;
    }

    // Takes off one pair of quotes and the spaces on both sides of it: "\" Ann \"" becomes "Ann".
    // A name of just two quotes stays as it is. An equal name is not set again, since AddCollected
    // asks Modified whether there is anything to write.
    void SetName(std::string_view name) {
        name = Trim(name);
        if (name.size() > 2 && name.front() == '"' && name.back() == '"')
            name = Trim(name.substr(1, name.size() - 2));
        if (name != Get(kName)) Set(kName, std::string(name));
    }

    // A name that differs from the address is never replaced here; only Update does that. A
    // missing date counts as 0 ticks and so cannot replace a stored one.
    void Merge(const TMailHistoryItem& item) {
        const std::string name = MatchKey(Get(kName));
        if (!item.name.empty() && (name.empty() || name == MatchKey(Get(kAddress)))) SetName(item.name);
        if (TicksOf(item.lastFrom) > Get(kLastFrom)) Set(kLastFrom, TicksOf(item.lastFrom));
        if (TicksOf(item.lastTo) > Get(kLastTo)) Set(kLastTo, TicksOf(item.lastTo));
    }
};

}

Status CheckHistoryAddress(std::string_view address) {
    if (!address.empty() &&
        std::ranges::none_of(address, [](unsigned char c) { return c < ' ' || c == 0x7F; }))
        return {};
    return Error(ErrorKind::Invalid, GetLng(NamedText::HistoryBadAddress));
}

// Objects of other classes, such as the stored folder list, stay in the file as they are.
class TMailHistory::Storage final : public TDCStorageAbstract {
public:
    using TDCStorageAbstract::TDCStorageAbstract;

    Record* Find(std::string_view address) const {
        const auto found = byAddress_.find(AddressMatchKey(address));
        return found == byAddress_.end() ? nullptr : found->second;
    }

    Items AllItems() const {
        Items items;
        // The cast relies on CreateByClassId and AddCollected, which make no objects but Records.
        for (const TStoredDC* object : Objects())
            items.push_back(static_cast<const Record*>(object)->ToItem());
        return items;
    }

private:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        // Compares the class without its low byte, so the numbers 256 to 511 are all read as
        // Record.
        return classId >> 8 == Record::kClassId >> 8 ? std::make_unique<Record>() : nullptr;
    }
    // If the file holds two records with the same key, the one added last is found.
    void ObjectsAdded(const std::vector<TStoredDC*>& objects) override {
        for (TStoredDC* object : objects)
            byAddress_[AddressMatchKey(object->Get(Record::kAddress))] = static_cast<Record*>(object);
    }
    void ObjectsDeleted(const std::vector<TStoredDC*>& objects) override {
        for (TStoredDC* object : objects)
            if (const auto found = byAddress_.find(AddressMatchKey(object->Get(Record::kAddress)));
                found != byAddress_.end() && found->second == object)
                byAddress_.erase(found);
    }

    std::unordered_map<std::string, Record*> byAddress_;
};

TMailHistory::TMailHistory(StoredFiles& files, fs::path folder)
    : files_(files),
      path_(folder / DataFiles::AddressHistory.Name(files.Enciphered())),
      doNotTrackPath_(folder / DataFiles::AddressDontTrack.Name(files.Enciphered())) {}

TMailHistory::~TMailHistory() = default;

// The caller must hold mutex_. storage_ is set only after a successful load, so a failure leaves
// it null and the next call tries again.
Status TMailHistory::Open() {
    if (storage_) return {};
    auto storage = std::make_unique<Storage>(files_, path_);
    const Status loaded = storage->Load();
    if (loaded) storage_ = std::move(storage);
    return loaded;
}

void TMailHistory::Reopen() {
    std::unique_lock lock(mutex_);
    storage_.reset();
    doNotTrack_.reset();
    lock.unlock();
    onItemsChanged.Notify();
}

Result<Items> TMailHistory::GetItems() {
    const std::lock_guard lock(mutex_);
    if (auto opened = Open(); !opened) return opened.error();
    return storage_->AllItems();
}

Result<TMailHistoryItem> TMailHistory::Find(std::string_view address) {
    const std::lock_guard lock(mutex_);
    if (auto opened = Open(); !opened) return opened.error();
    if (const Record* record = storage_->Find(address)) return record->ToItem();
    return Error(ErrorKind::NotFound, GetLng(NamedText::HistoryNoRecord));
}

Result<TMailHistoryItem> TMailHistory::FindOrAdd(std::string_view address, std::string_view name) {
    // AddCollected skips an unusable address without an error, so it is refused here, where the
    // caller can learn the reason.
    if (auto usable = CheckHistoryAddress(Trim(address)); !usable) return usable.error();
    const TMailHistoryItem item{std::string(address), std::string(name)};
    const Status added = AddCollected({&item, 1});
    return added ? Find(address) : added.error();
}

Status TMailHistory::AddCollected(std::span<const TMailHistoryItem> collected) {
    std::unique_lock lock(mutex_);
    if (auto opened = Open(); !opened) return opened;
    std::vector<std::unique_ptr<TStoredDC>> fresh;
    // Finds an address that occurs twice in one batch, since storage_ does not know the new
    // records before AddAll. The pointers stay valid while fresh grows, because only the
    // unique_ptrs move.
    std::unordered_map<std::string, Record*> freshByAddress;
    std::set<std::string> changed;
    for (const TMailHistoryItem& item : collected) {
        const std::string address = WithReadableDomains(Trim(item.address));
        if (!CheckHistoryAddress(address)) continue;
        if (Record* known = storage_->Find(address)) {
            known->Merge(item);
            if (known->Modified()) changed.insert(known->Get(Record::kAddress));
            continue;
        }
        Record*& record = freshByAddress[AddressMatchKey(address)];
        if (!record) {
            record = static_cast<Record*>(fresh.emplace_back(std::make_unique<Record>()).get());
            record->Set(Record::kAddress, address);
        }
        record->Merge(item);
    }
    Status done = changed.empty() ? Status() : storage_->WriteChanged();
    if (done && !fresh.empty())
        if (auto added = storage_->AddAll(std::move(fresh)); !added) done = added.error();
    if (done && !changed.empty()) done = storage_->Compact();
    lock.unlock();
    // fresh has been moved from by now, so the map tells whether there were new records.
    if (!freshByAddress.empty()) onItemsChanged.Notify();
    for (const std::string& address : changed) onItemChanged.Notify(address);
    return done;
}

Status TMailHistory::Update(const TMailHistoryItem& item) {
    std::unique_lock lock(mutex_);
    // Find also opens the storage, so storage_ is set and has the record in the next line. The
    // lock is held throughout, which keeps the record from being removed in between.
    if (auto known = Find(item.address); !known) return known.error();
    Record& record = *storage_->Find(item.address);
    // The dates of the item are ignored. An empty name clears the stored one, after which Merge
    // may fill it again.
    record.SetName(item.name);
    record.Set(Record::kKeep, item.keep);
    record.Set(Record::kHasFolder, item.virtualFolder.has_value());
    record.Set(Record::kFolderFirst, item.virtualFolder ? item.virtualFolder->first : 0);
    record.Set(Record::kFolderSecond, item.virtualFolder ? item.virtualFolder->second : 0);
    const Status written = storage_->Write(record);
    lock.unlock();
    onItemChanged.Notify(item.address);
    return written;
}

// Tests the keep flag itself, so a selector may return kept records, as the one of PurgeAll does.
// If nothing is left to delete, the file is not touched and no watcher is notified.
Result<std::size_t> TMailHistory::Remove(const Selector& select) {
    std::unique_lock lock(mutex_);
    if (auto opened = Open(); !opened) return opened.error();
    std::vector<std::uint32_t> ids;
    for (const TMailHistoryItem& item : select(storage_->AllItems()))
        if (const Record* record = storage_->Find(item.address); record && !record->Get(Record::kKeep))
            ids.push_back(record->StorageId());
    if (ids.empty()) return ids.size();
    const auto deleted = storage_->DeleteAll(ids);
    const Status done = deleted ? storage_->Compact() : deleted.error();
    lock.unlock();
    onItemsChanged.Notify();
    return done ? Result<std::size_t>(ids.size()) : done.error();
}

Status TMailHistory::BackUp(UserPrompts& prompts) {
    // The extension ".EDB" gives "~EDB", and replace_extension puts the dot back, so the copy of
    // AddrHistory.EDB is AddrHistory.~EDB.
    const fs::path copy = fs::path(path_).replace_extension("~" + path_.extension().string().substr(1));
    std::unique_lock lock(mutex_);
    if (auto opened = Open(); !opened) return opened;
    const auto bytes = files_.Read(path_);
    // A history file that does not exist yet needs no copy, so NotFound counts as success. Any
    // other read error leads to the question.
    const bool isSafe = bytes ? bool(files_.Replace(copy, *bytes, platform::Previous::Drop))
                              : bytes.error().kind == ErrorKind::NotFound;
    // Released before the prompt, so that other threads do not wait for the user's answer.
    lock.unlock();
    const Prompt question{.text = FormatText(Text::CannotCreateTheBackupFile, copy.string()),
                          .buttons = Buttons::OkCancel,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::Cancel};
    if (isSafe || prompts.Ask(question) == Answer::Ok) return {};
    return Error(ErrorKind::Cancelled, GetLng(NamedText::HistoryNotPurged));
}

Result<std::size_t> TMailHistory::PurgeAll(UserPrompts& prompts) {
    if (auto copied = BackUp(prompts); !copied) return copied.error();
    return Remove([](Items items) { return items; });
}

Result<std::size_t> TMailHistory::Purge(const Settings& settings, sys_seconds now, UserPrompts& prompts,
                                        Purging how) {
    const std::int64_t limit = settings.Get<"AddressHistoryLimit">();
    const LimitUnit unit{settings.Get<"AddressHistoryLimitUnits">()};
    if (!settings.Get<"LimitTrackAddressHistory">() || limit <= 0 || unit < LimitUnit::Days ||
        unit > LimitUnit::Records)
        return std::size_t{0};
    // Runs twice: first to see what would go, then inside Remove on the records of that moment, as
    // they may have changed while the user was asked.
    const auto select = [&](Items items) {
        if (unit == LimitUnit::Records) {
            // Kept records count towards the limit but are not chosen. With 10 records, 8 of them
            // kept, and a limit of 5, the excess is 5, yet only the 2 others can go; the clamp
            // sees to that.
            const std::int64_t excess = std::ssize(items) - limit;
            std::erase_if(items, [](const TMailHistoryItem& item) { return item.keep; });
            // A record without a date sorts before those with one, so a limit by number removes it
            // first.
            std::ranges::stable_sort(items, {}, &TMailHistoryItem::LastDate);
            items.resize(std::clamp<std::int64_t>(excess, 0, std::ssize(items)));
        } else {
            const sys_seconds cutOff = now - days(limit * (unit == LimitUnit::Days    ? 1
                                                           : unit == LimitUnit::Weeks ? 7
                                                                                      : 31));
            std::erase_if(items, [&](const TMailHistoryItem& item) {
                // A record without a date has no known age and stays under a limit by age, because
                // cutOff is not less than itself.
                return item.LastDate().value_or(cutOff) >= cutOff;
            });
        }
        return items;
    };
    auto all = GetItems();
    if (!all) return all.error();
    const std::size_t before = all->size();
    Items old = select(*std::move(all));
    // Without this, old records with the keep flag would cause a new copy, and would count towards
    // the half, though Remove spares them.
    std::erase_if(old, [](const TMailHistoryItem& item) { return item.keep; });
    // The copy of an earlier purge is not replaced for nothing.
    if (old.empty() || (how == Purging::Unattended && old.size() * 2 > before)) return std::size_t{0};
    if (auto copied = BackUp(prompts); !copied) return copied.error();
    return Remove(select);
}

Result<std::size_t> TMailHistory::RemoveMatching(MaskType type, std::string_view pattern) {
    // An empty pattern matches nothing and so removes nothing.
    return Remove([&, key = MatchKey(pattern)](Items items) {
        std::erase_if(items, [&](const TMailHistoryItem& item) {
            return !MatchesMask(type, key, MatchKey(item.address));
        });
        return items;
    });
}

Result<std::string> TMailHistory::ReadDoNotTrack() {
    const std::lock_guard lock(mutex_);
    const auto bytes = files_.Read(doNotTrackPath_);
    if (bytes) return TextOfBytes(*bytes);
    return bytes.error().kind == ErrorKind::NotFound ? std::string() : bytes;
}

Status TMailHistory::WriteDoNotTrack(std::string_view text) {
    const std::lock_guard lock(mutex_);
    // Reading first keeps a list that exists but cannot be read from being overwritten. A missing
    // file passes, as it reads as empty text.
    if (auto readable = ReadDoNotTrack(); !readable) return readable.error();
    // The next ShouldTrack parses the file again, whether or not the replacement succeeds.
    doNotTrack_.reset();
    return files_.Replace(doNotTrackPath_, text);
}

Status TMailHistory::AddToDoNotTrack(MaskType type, std::string_view pattern) {
    if (auto usable = CheckHistoryAddress(Trim(pattern)); !usable) return usable.error();
    // Held from reading to writing, so that two threads adding at once do not lose a line.
    const std::lock_guard lock(mutex_);
    auto text = ReadDoNotTrack();
    if (!text) return text.error();
    // Without a line break at the end of the text, the new line would become part of the last
    // pattern.
    if (!text->empty() && !text->ends_with('\n')) *text += "\r\n";
    return WriteDoNotTrack(*text + DoNotTrackList::LineFor(type, UpperCase(pattern)) + "\r\n");
}

bool TMailHistory::ShouldTrack(std::string_view address) {
    const std::lock_guard lock(mutex_);
    if (!doNotTrack_)
        if (const auto text = ReadDoNotTrack()) doNotTrack_.emplace(*text);
    return doNotTrack_ && doNotTrack_->ShouldTrack(address);
}

// Calls are not counted: after two begins, one end stops the scan state. Watchers hear only of
// real changes. The separate mutex lets IsAddressScanning answer while another thread works on the
// files.
void TMailHistory::SetScanning(std::string_view address, bool scanning) {
    std::unique_lock lock(scanningMutex_);
    const bool changed = scanning ? scanning_.insert(AddressMatchKey(address)).second
                                  : scanning_.erase(AddressMatchKey(address)) > 0;
    lock.unlock();
    if (changed) onItemChanged.Notify(std::string(address));
}

void TMailHistory::BeginScanAddress(std::string_view address) { SetScanning(address, true); }
void TMailHistory::EndScanAddress(std::string_view address) { SetScanning(address, false); }

bool TMailHistory::IsAddressScanning(std::string_view address) const {
    const std::lock_guard lock(scanningMutex_);
    return scanning_.contains(AddressMatchKey(address));
}

}
