/*
 * Keeps the list of folder sets in step with its file. The storage owns the loaded sets and a
 * collection record; sets_ and hidden_ only point to them, and the record holds the order and the
 * hidden list as storage ids. The constructor needs that record before anything else, since each
 * set takes its shared layout from it and each change of order is written into it. Changes to the
 * list go through WriteOrder or WriteHidden, which rewrite the whole list and save at once.
 */
#include "msglist/FolderSetCollection.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "msglist/TextNames.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

// The mask ignores the lowest byte of a class id, so 0x22705 also counts as a collection.
constexpr std::uint32_t kCollectionClass = 0x22700, kClassMask = 0xFFFF00;
constexpr Property<std::string> kFrameKey{810, "FrameKey"}; // empty for the main window
// A list is stored as a count and consecutive ids: the first set is at 3032000, the second at
// 3032001.
constexpr std::uint32_t kSetCount = 811, kFirstSetId = 3032000, kHiddenCount = 814, kFirstHiddenId = 8032000;
// Bounds the reading loop if the stored count is absurdly high, and keeps the ids of the first
// list below those of the second.
constexpr int kMaxSets = 10'000;

class CollectionRecord final : public TStoredDC {
public:
    std::uint32_t ClassId() const override { return kCollectionClass; }
};

template <class Range>
void WriteIds(TDataContainer& record, std::uint32_t countId, std::uint32_t firstId, const Range& sets) {
    std::int32_t count = 0;
    for (const TFldTabHandler* set : sets)
        record.SetValue(firstId + count++, static_cast<std::int32_t>(set->StorageId()));
    // Entries past the new count are not cleared. After going from 5 sets to 3, the values at
    // 3032003 and 3032004 stay, but ReadIds stops before them.
    record.SetValue(countId, count);
}

}

class TFolderSetCollection::Storage final : public TDCStorageAbstract {
public:
    explicit Storage(MailStore& store)
        : TDCStorageAbstract(
              store.Context().files,
              store.Context().dataFolder / DataFiles::FolderTabs.Name(store.Context().files.Enciphered())),
          store_(store) {}

    // Ids that the file does not know are skipped.
    Sets ReadIds(const TDataContainer& record, std::uint32_t countId, std::uint32_t firstId) const {
        Sets sets;
        for (int i = 0; i < std::min(record.GetInteger(countId), kMaxSets); ++i) {
            auto* set = dynamic_cast<TFldTabHandler*>(FindById(record.GetInteger(firstId + i)));
            // The cast drops an id that belongs to something other than a folder set, and the
            // search drops one listed twice, so each set appears once.
            if (set && std::ranges::find(sets, set) == sets.end()) sets.push_back(set);
        }
        return sets;
    }

private:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        if ((classId & kClassMask) == kCollectionClass) return std::make_unique<CollectionRecord>();
        return CreateFolderSet(store_, classId & kClassMask);
    }

    MailStore& store_;
};

TFolderSetCollection::TFolderSetCollection(MailStore& store)
    : store_(store), storage_(std::make_unique<Storage>(store)) {
    Report(storage_->Load());
    // Only a record without a frame key belongs to the main window; records for other frames are
    // left as they are.
    for (TStoredDC* object : storage_->Objects())
        if (object->ClassId() == kCollectionClass && object->Get(kFrameKey).empty()) record_ = object;
    if (!record_) record_ = Adopt(std::make_unique<CollectionRecord>());
    sets_ = storage_->ReadIds(*record_, kSetCount, kFirstSetId);
    for (TFldTabHandler* set : sets_) set->SetSharedLayout(*record_);
    // Hide does not write, so loading the list leaves the file alone. It also drops sets that may
    // not be hidden.
    for (const TFldTabHandler* set : storage_->ReadIds(*record_, kHiddenCount, kFirstHiddenId)) Hide(*set);

    for (const FolderSetKind kind : {FolderSetKind::All, FolderSetKind::Unread, FolderSetKind::Virtual})
        if (!Find(kind)) AddSet(CreateFolderSet(store, kind));
    // Placed between the default sets so that in a new file the colour sets follow Virtual and
    // come before AddressHistory.
    SyncColourSets();
    if (!Find(FolderSetKind::AddressHistory)) AddSet(CreateFolderSet(store, FolderSetKind::AddressHistory));
}

TFolderSetCollection::~TFolderSetCollection() { SaveModified(); }

TFldTabHandler* TFolderSetCollection::Find(FolderSetKind kind) const {
    const auto found = std::ranges::find(sets_, kind, &TFldTabHandler::Kind);
    return found == sets_.end() ? nullptr : *found;
}

// Has no effect on a set that cannot be hidden.
void TFolderSetCollection::Hide(const TFldTabHandler& set) {
    if (set.CanHide()) hidden_.insert(&set);
}

void TFolderSetCollection::Show(const TFldTabHandler& set) {
    // The whole list is written, so sets hidden earlier in this run are stored along with it.
    if (hidden_.erase(&set) != 0) WriteHidden();
}

void TFolderSetCollection::ApplyConfiguration(Sets order, const Sets& hidden) {
    const auto contains = [](const Sets& sets, const TFldTabHandler* set) {
        return std::ranges::find(sets, set) != sets.end();
    };
    // The caller's list may name sets deleted in the meantime. They are compared by address alone
    // and removed before any is used. With sets A B C D, the order C X A becomes C A B D.
    std::erase_if(order, [&](const TFldTabHandler* set) { return !contains(sets_, set); });
    for (TFldTabHandler* set : sets_)
        if (!contains(order, set)) order.push_back(set);
    sets_ = std::move(order);
    hidden_.clear();
    for (const TFldTabHandler* set : hidden)
        if (contains(sets_, set)) Hide(*set);
    WriteOrder();
    WriteHidden();
}

// Callers get a usable object either way: if the storage refuses it, the error is reported and
// unstored_ owns it.
TStoredDC* TFolderSetCollection::Adopt(std::unique_ptr<TStoredDC> object) {
    std::vector<std::unique_ptr<TStoredDC>> objects;
    objects.push_back(std::move(object));
    const auto added = storage_->AddAll(std::move(objects));
    if (added) return added->front();
    Report(added.error());
    return unstored_.emplace_back(std::move(objects.front())).get();
}

TFldTabHandler& TFolderSetCollection::AddSet(std::unique_ptr<TFldTabHandler> set) {
    set->SetSharedLayout(*record_);
    // Adopting comes before WriteOrder, because the order is written by storage id.
    sets_.push_back(static_cast<TFldTabHandler*>(Adopt(std::move(set))));
    WriteOrder();
    return *sets_.back();
}

void TFolderSetCollection::DeleteSet(TFldTabHandler& set) {
    std::erase(sets_, &set);
    hidden_.erase(&set);
    // The order is written while the set is already off the list but not yet freed, so the file
    // does not list a set that is gone.
    WriteOrder();
    if (set.StorageId() == TStoredDC::kNotStored) return;
    if (const auto deleted = storage_->Delete(set.StorageId()); !deleted) Report(deleted.error());
}

void TFolderSetCollection::SyncColourSets(const std::function<void(TFldTabHandler&)>& removing) {
    std::vector<TColorGroup> missing = store_.ColorGroups().Groups();
    missing.erase(missing.begin()); // the default group
    // Loops over a copy, since DeleteSet removes entries from sets_.
    for (TFldTabHandler* set : Sets(sets_)) {
        if (set->Kind() != FolderSetKind::Color) continue;
        const std::uint32_t key = TColorGroup::KeyOf(set->Get(kColorSetGroup));
        // A group is struck off once a set is found for it; what remains needs a new set. With
        // groups Red and Blue and sets Red and Green, Red stays, Green is deleted and Blue is
        // added. A second set for Red would find nothing left and be deleted too.
        if (std::erase_if(missing, [key](const TColorGroup& group) { return group.GetKey() == key; }))
            continue;
        if (removing) removing(*set);
        DeleteSet(*set);
    }
    for (const TColorGroup& group : missing) {
        auto set = CreateFolderSet(store_, FolderSetKind::Color);
        set->Set(kColorSetGroup, group.handle);
        AddSet(std::move(set));
    }
}

std::string TFolderSetCollection::ProposeFavouriteName() const {
    const std::string base = GetLng(NamedText::FavouriteSetDefaultName), prefix = FoldCase(base);
    // Stays -1 while no caption begins with the base name, which is then free to use as it is.
    std::int64_t highest = -1;
    for (const TFldTabHandler* set : sets_) {
        const std::string caption = FoldCase(set->GetCaption());
        if (!caption.starts_with(prefix)) continue;
        // Skips the name and one separator. The minimum keeps substr within a caption that is just
        // the name, where it would otherwise throw.
        const std::string number = caption.substr(std::min(caption.size(), prefix.size() + 1));
        // A caption without a readable number counts as 0. "Favourites" alone leads to "Favourites
        // 1", and together with "favourites 3" to "Favourites 4". The 64-bit type leaves room to
        // add 1 to the largest int.
        highest = std::max<std::int64_t>({highest, 0, ParseInteger<int>(number).value_or(0)});
    }
    return highest < 0 ? base : base + " " + std::to_string(highest + 1);
}

bool TFolderSetCollection::IsCaptionTaken(const std::string& caption, const TFldTabHandler* except) const {
    return std::ranges::any_of(sets_, [&](const TFldTabHandler* set) {
        return set != except && FoldCase(set->GetCaption()) == FoldCase(caption);
    });
}

void TFolderSetCollection::WriteOrder() {
    WriteIds(*record_, kSetCount, kFirstSetId, sets_);
    SaveModified();
}

void TFolderSetCollection::WriteHidden() {
    WriteIds(*record_, kHiddenCount, kFirstHiddenId, hidden_);
    SaveModified();
}

void TFolderSetCollection::SaveModified() { Report(storage_->WriteChanged()); }

void TFolderSetCollection::Report(const Status& status) {
    // The flag is set only on a failure, because && skips the exchange after a success. The user
    // is told of the first failure, and later ones stay silent.
    if (!status && !std::exchange(reported_, true)) TellUser(status.error().text);
}

}
