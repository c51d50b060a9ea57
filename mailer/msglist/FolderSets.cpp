/*
 * Defines what each kind of folder set lists and how its layout and members are stored as numbered
 * properties. Colour, virtual and unread sets find their rows by walking the folders of the root
 * and the accessible accounts on each call, and remember what they have listed until Deactivate. A
 * favourite set resolves its stored members instead. The column and sort accessors go through
 * Layout(), which picks either the shared layout or the set's own.
 */
#include "msglist/FolderSets.h"

#include <algorithm>

#include "core/MailAddress.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "msglist/TextNames.h"
#include "msglist/selector/FolderColumns.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

// Stored property numbers. A "First" number is followed by one entry per item.
constexpr std::uint32_t kColumnCount = 802, kSortCount = 803, kHasColumns = 808, kMemberCount = 813;
// Item i is stored at First + i, so the width of column 2 is at 101202. These blocks lie 1000
// apart and those for members at least a million, well beyond the limits of 64 and 100'000 used on
// reading, so reading one block cannot run into the next.
constexpr std::uint32_t kFirstColumnId = 100200, kFirstColumnWidth = 101200, kFirstSortKey = 102200;
constexpr std::uint32_t kFirstFolderId = 4032000, kFirstUniqueId = 5032000, kFirstMemberKind = 6032000,
                        kFirstAddress = 7032000, kFirstAddressName = 9032000;
constexpr std::int32_t kFolderMember = 0, kAddressMember = 1;
constexpr int kMaxColumns = 64, kMaxMembers = 100'000;
constexpr int kFlatNameWidth = 104, kFlatAccountWidth = 76; // Four columns fit the pane's first width.

// Maps both ways between kinds and class numbers. A kind without a row here would report class 0,
// for which CreateFolderSet returns null.
constexpr struct {
    FolderSetKind kind;
    std::uint32_t classId;
} kClasses[] = {{FolderSetKind::All, 0x22100},       {FolderSetKind::Color, 0x22200},
                {FolderSetKind::Virtual, 0x22300},   {FolderSetKind::AddressHistory, 0x22400},
                {FolderSetKind::Favourite, 0x22500}, {FolderSetKind::Unread, 0x22600}};

// Keeps an implausible stored count from driving the loops: with a limit of 64, -3 becomes 0 and
// 500 becomes 64.
int StoredCount(const TDataContainer& bag, std::uint32_t id, int limit) {
    return std::clamp(bag.GetInteger(id), 0, limit);
}

class TAllFoldersHandler final : public TFldTabHandler {
public:
    using TFldTabHandler::TFldTabHandler;
    FolderSetKind Kind() const override { return FolderSetKind::All; }
    std::string GetCaption() const override { return GetLng(Text::All); }
    std::string GetConfigCaption() const override { return GetLng(NamedText::FolderSetAll); }
};

// Holds the place of the address history's tab, whose view another feature supplies.
class TAddressHistoryHandler final : public TFldTabHandler {
public:
    using TFldTabHandler::TFldTabHandler;
    FolderSetKind Kind() const override { return FolderSetKind::AddressHistory; }
    std::string GetCaption() const override { return GetLng(Text::Addresses); }
    std::string GetConfigCaption() const override { return GetLng(NamedText::FolderSetAddresses); }

private:
    std::vector<FolderColumnSpec> DefaultColumns() const override {
        using namespace FolderColumn;
        // The first two fit the pane's first width. The header's menu offers the hidden others.
        return {{Name, 140}, {Email, 168}, {Unread, 0}, {Total, 0},
                {LastIn, 0}, {LastOut, 0}, {Keep, 0},   {Linked, 0}};
    }
};

// The folders of all accounts that meet a condition.
class TVirtualFolderSetHandler : public TFldTabHandler {
public:
    using TFldTabHandler::TFldTabHandler;
    bool OffersOwnColumns() const override { return true; }
    bool HasContent() const override { return !Matching().empty(); }

    // `listed_` is pruned first because Matching() accepts whatever is in it. Unless the set keeps
    // its members, only the selected folder survives, and only if it was listed before. If 3, 7
    // and 9 were listed and 7 is selected, 3 and 9 must qualify again while 7 stays either way.
    // The result is then recorded for the next call.
    std::vector<TMailFolder*> Collect(const TMailFolder* selected) override {
        std::erase_if(listed_, [&](std::uint32_t number) {
            return !KeepsMembers() && !(selected && selected->Number() == number);
        });
        std::vector<TMailFolder*> folders = Matching();
        for (const TMailFolder* folder : folders) listed_.insert(folder->Number());
        return folders;
    }
    // Without this, folders that no longer qualify could still be listed at the next visit.
    void Deactivate() override { listed_.clear(); }

protected:
    virtual bool Matches(const TMailFolder& folder) const = 0;
    // True if a folder stays listed until the user leaves the tab.
    virtual bool KeepsMembers() const { return false; }

private:
    std::vector<FolderColumnSpec> DefaultColumns() const override {
        return {{FolderColumn::Name, kFlatNameWidth},
                {FolderColumn::Unread},
                {FolderColumn::Total},
                {FolderColumn::Account, kFlatAccountWidth}};
    }
    // Yields the root's folders first, then those of the accessible accounts. Folders in listed_
    // pass without being tested.
    std::vector<TMailFolder*> Matching() const {
        std::vector<TMailFolder*> folders;
        const auto walk = [&](const TUser& account) {
            for (TMailFolder* folder : store_.Folders(account).All())
                if (listed_.contains(folder->Number()) || Matches(*folder)) folders.push_back(folder);
        };
        walk(store_.Root());
        for (const Ref<TUser>& account : store_.Accounts().All())
            if (account->IsAccessible()) walk(*account);
        return folders;
    }

    std::set<std::uint32_t> listed_; // the numbers of the folders shown since the tab was selected
};

class TUnreadFoldersHandler final : public TVirtualFolderSetHandler {
public:
    using TVirtualFolderSetHandler::TVirtualFolderSetHandler;
    FolderSetKind Kind() const override { return FolderSetKind::Unread; }
    std::string GetCaption() const override { return GetLng(Text::UnreadCaption); }
    std::string GetConfigCaption() const override { return GetLng(NamedText::FolderSetUnread); }
    // Keeps the tab in place when no folder has unread messages, where the base would report no
    // content.
    bool HasContent() const override { return true; }

private:
    bool Matches(const TMailFolder& folder) const override { return folder.GetCounts().unread > 0; }
    // A folder whose last unread message has just been read stays in the list until Deactivate
    // clears listed_.
    bool KeepsMembers() const override { return true; }
};

class TVirtualFoldersHandler final : public TVirtualFolderSetHandler {
public:
    using TVirtualFolderSetHandler::TVirtualFolderSetHandler;
    FolderSetKind Kind() const override { return FolderSetKind::Virtual; }
    std::string GetCaption() const override { return GetLng(Text::Virtual); }
    std::string GetConfigCaption() const override { return GetLng(NamedText::FolderSetVirtual); }

private:
    bool Matches(const TMailFolder& folder) const override { return folder.IsVirtual(); }
};

class TColorFoldersHandler final : public TVirtualFolderSetHandler {
public:
    using TVirtualFolderSetHandler::TVirtualFolderSetHandler;
    FolderSetKind Kind() const override { return FolderSetKind::Color; }
    std::string GetCaption() const override {
        return store_.ColorGroups().CaptionForKey(Key(), Get(kColorSetGroup));
    }
    std::string GetConfigCaption() const override {
        return FormatText(NamedText::FolderSetColour, GetCaption());
    }

private:
    // Derived on first use and then kept, since Matches asks for it for folder after folder.
    // kColorSetGroup must therefore be set before the first use; a later change would not alter
    // the key.
    std::uint32_t Key() const {
        if (!key_) key_ = TColorGroup::KeyOf(Get(kColorSetGroup));
        return *key_;
    }
    bool Matches(const TMailFolder& folder) const override {
        return static_cast<std::uint32_t>(folder.Get(FolderProperty::ColourGroup)) == Key();
    }

    mutable std::optional<std::uint32_t> key_;
};

}

// All shares the final return, so a value outside the enumerators also yields the all-folders set.
std::unique_ptr<TFldTabHandler> CreateFolderSet(MailStore& store, FolderSetKind kind) {
    switch (kind) {
        case FolderSetKind::Unread:
            return std::make_unique<TUnreadFoldersHandler>(store);
        case FolderSetKind::Virtual:
            return std::make_unique<TVirtualFoldersHandler>(store);
        case FolderSetKind::Color:
            return std::make_unique<TColorFoldersHandler>(store);
        case FolderSetKind::AddressHistory:
            return std::make_unique<TAddressHistoryHandler>(store);
        case FolderSetKind::Favourite:
            return std::make_unique<TFavouriteFolderHandler>(store);
        case FolderSetKind::All:
            break;
    }
    return std::make_unique<TAllFoldersHandler>(store);
}

std::unique_ptr<TFldTabHandler> CreateFolderSet(MailStore& store, std::uint32_t classId) {
    for (const auto& each : kClasses)
        if (each.classId == classId) return CreateFolderSet(store, each.kind);
    return nullptr;
}

std::uint32_t TFldTabHandler::ClassId() const {
    for (const auto& each : kClasses)
        if (each.kind == Kind()) return each.classId;
    return 0;
}

std::vector<FolderColumnSpec> TFldTabHandler::DefaultColumns() const {
    return {{FolderColumn::Name}, {FolderColumn::Unread}, {FolderColumn::Total}};
}

std::vector<int> TFldTabHandler::AvailableColumns() const {
    using namespace FolderColumn;
    return {Name, ViewMode, Unread, Total, Size, FullPath, Home, Account, OwnUnread, OwnTotal};
}

// Falls back to the defaults when no columns were stored or the stored count is zero, so storing
// an empty list amounts to asking for the defaults.
std::vector<FolderColumnSpec> TFldTabHandler::GetColumns() const {
    const TDataContainer& layout = Layout();
    std::vector<FolderColumnSpec> columns;
    for (int i = 0; layout.GetBoolean(kHasColumns) && i < StoredCount(layout, kColumnCount, kMaxColumns); ++i)
        columns.push_back({layout.GetInteger(kFirstColumnId + i), layout.GetInteger(kFirstColumnWidth + i)});
    return columns.empty() ? DefaultColumns() : columns;
}

// Layout() chooses the target, so kOwnColumns must have its final value before this call. Entries
// past the new count are left in place but not read: after 5 columns are replaced by 3, the
// entries at 3 and 4 are still stored, and GetColumns stops after 2.
void TFldTabHandler::SetColumns(const std::vector<FolderColumnSpec>& columns) {
    TDataContainer& layout = Layout();
    layout.SetValue(kHasColumns, true);
    layout.SetValue(kColumnCount, static_cast<std::int32_t>(columns.size()));
    for (std::uint32_t i = 0; i < columns.size(); ++i) {
        layout.SetValue(kFirstColumnId + i, columns[i].id);
        layout.SetValue(kFirstColumnWidth + i, columns[i].width);
    }
}

std::vector<int> TFldTabHandler::GetSort() const {
    std::vector<int> keys;
    for (int i = 0; i < StoredCount(Layout(), kSortCount, kMaxColumns); ++i)
        keys.push_back(Layout().GetInteger(kFirstSortKey + i));
    return keys;
}

// The keys go to the same layout as the columns, so sets that use the shared layout also share
// their sort order.
void TFldTabHandler::SetSort(const std::vector<int>& keys) {
    Layout().SetValue(kSortCount, static_cast<std::int32_t>(keys.size()));
    for (std::uint32_t i = 0; i < keys.size(); ++i) Layout().SetValue(kFirstSortKey + i, keys[i]);
}

std::string TFavouriteFolderHandler::GetConfigCaption() const {
    return FormatText(NamedText::FolderSetFavourite, GetCaption());
}

std::vector<FolderColumnSpec> TFavouriteFolderHandler::DefaultColumns() const {
    using namespace FolderColumn;
    return {{Name, kFlatNameWidth}, {Account, kFlatAccountWidth}, {OwnUnread}, {OwnTotal}};
}

std::vector<int> TFavouriteFolderHandler::AvailableColumns() const {
    using namespace FolderColumn;
    return {Unread,  Total,     Name,     ViewMode, Size,   FullPath, Home,
            Account, OwnUnread, OwnTotal, Email,    LastIn, LastOut,  OrderNumber};
}

// Resolves the stored entries afresh on each call. A folder is looked up by both of its ids; a
// second entry for the same folder and an unknown kind are skipped as well as a missing folder, so
// positions can differ from those stored. With entries A, a deleted folder and B, B is stored at 2
// but returned at 1.
std::vector<TFavouriteFolderHandler::Member> TFavouriteFolderHandler::GetAllMembers() const {
    std::vector<Member> members;
    for (int i = 0; i < StoredCount(*this, kMemberCount, kMaxMembers); ++i) {
        const std::int32_t kind = GetInteger(kFirstMemberKind + i);
        if (kind == kAddressMember)
            members.emplace_back(NameAndAddress{std::string(GetText(kFirstAddressName + i)),
                                                std::string(GetText(kFirstAddress + i))});
        if (kind != kFolderMember) continue;
        TMailFolder* folder =
            store_.FindFolderByIds(GetInteger64(kFirstFolderId + i), GetInteger64(kFirstUniqueId + i));
        if (folder && std::ranges::find(members, Member(folder)) == members.end())
            members.emplace_back(folder);
    }
    return members;
}

// The old entries are removed first, under the old count, because the new list may be shorter and
// a position may change its kind, which would leave a former address beside a folder's ids.
// Writing back what GetAllMembers returned drops the entries it could not resolve for good.
void TFavouriteFolderHandler::SetAllMembers(const std::vector<Member>& members) {
    for (int i = 0; i < StoredCount(*this, kMemberCount, kMaxMembers); ++i)
        for (const auto first :
             {kFirstMemberKind, kFirstFolderId, kFirstUniqueId, kFirstAddress, kFirstAddressName})
            Remove(first + i);
    std::int32_t count = 0;
    for (const Member& member : members) {
        if (const auto* person = std::get_if<NameAndAddress>(&member)) {
            // The index moves on only with the last value of an entry, so the values of one member
            // share it: a correspondent at 2 uses 6032002, 7032002 and 9032002.
            SetValue(kFirstMemberKind + count, kAddressMember);
            SetValue(kFirstAddress + count, person->address);
            SetValue(kFirstAddressName + count++, person->name);
        } else {
            const TMailFolder& folder = *std::get<TMailFolder*>(member);
            SetValue(kFirstMemberKind + count, kFolderMember);
            SetValue(kFirstFolderId + count, folder.GetFolderId());
            SetValue(kFirstUniqueId + count++, folder.GetUniqueId());
        }
    }
    SetValue(kMemberCount, count);
}

// The name plays no part, so a correspondent stored under another name still counts if the address
// is the same.
bool TFavouriteFolderHandler::HasAddress(std::string_view address) const {
    return std::ranges::any_of(GetAllMembers(), [&](const Member& member) {
        const auto* person = std::get_if<NameAndAddress>(&member);
        return person && IsSameAddress(person->address, address);
    });
}

std::vector<TMailFolder*> TFavouriteFolderHandler::GetMembers() const {
    std::vector<TMailFolder*> folders;
    for (const Member& member : GetAllMembers())
        if (const auto* folder = std::get_if<TMailFolder*>(&member)) folders.push_back(*folder);
    return folders;
}

// The filter sits here and not in GetMembers, so that editing the set still sees the members in
// closed accounts and does not drop them.
std::vector<TMailFolder*> TFavouriteFolderHandler::Collect(const TMailFolder*) {
    std::vector<TMailFolder*> folders = GetMembers();
    std::erase_if(folders, [](const TMailFolder* folder) { return !folder->Account().IsAccessible(); });
    return folders;
}

// Refills the places of the folders that stay, in the new order; the places of the others go and
// extra folders are appended. Take stored A, x, B, C, with x a correspondent, and the new folders
// C, A, D. A's place takes C, x stays, B's place goes, C's place takes A and D follows, giving C,
// x, A, D.
void TFavouriteFolderHandler::SetMembers(const std::vector<TMailFolder*>& folders) {
    std::vector<Member> members;
    auto next = folders.begin();
    for (const Member& member : GetAllMembers()) {
        const auto* folder = std::get_if<TMailFolder*>(&member);
        if (!folder)
            members.push_back(member);
        else if (next != folders.end() && std::ranges::find(folders, *folder) != folders.end())
            members.emplace_back(*next++);
    }
    members.insert(members.end(), next, folders.end());
    SetAllMembers(members);
}

// A folder in a closed account still counts as a member here, as GetMembers does not filter by
// access.
bool TFavouriteFolderHandler::CanAdd(const TMailFolder& folder) const {
    const auto members = GetMembers();
    return !folder.IsRoot() && std::ranges::find(members, &folder) == members.end();
}

}
