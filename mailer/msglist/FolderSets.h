#pragma once

#include <set>
#include <string>
#include <variant>
#include <vector>

#include "core/StoredObjects.h"
#include "message/rfc822/AddressList.h"

// A folder set decides what the folder pane shows while its tab is selected. Main thread only.
namespace mailer {

class MailStore;
class TMailFolder;

enum class FolderSetKind { Unread = 1, Virtual = 2, Color = 3, AddressHistory = 4, Favourite = 5, All = 6 };

struct FolderColumnSpec {
    int id;
    int width = -1; // negative for the column's default
    bool operator==(const FolderColumnSpec&) const = default;
};

// The base of all sets. Columns, sort order and the last selected path are stored with the set.
class TFldTabHandler : public TStoredDC {
public:
    static constexpr Property<bool> kOwnColumns{807, "OwnColumns"};
    static constexpr Property<std::string> kLastPath{812, "LastPath"};

    explicit TFldTabHandler(MailStore& store) : store_(store) {}

    virtual FolderSetKind Kind() const = 0;
    std::uint32_t ClassId() const final;
    // The caption of its tab, and the longer one in the list of sets.
    virtual std::string GetCaption() const = 0;
    virtual std::string GetConfigCaption() const = 0;
    bool CanHide() const { return Kind() != FolderSetKind::All; }
    // A set without content has no tab.
    virtual bool HasContent() const { return true; }

    // Returns the rows of a flat set, unsorted. `selected` stays listed even if it no longer qualifies.
    virtual std::vector<TMailFolder*> Collect(const TMailFolder*) { return {}; }
    // Called when the user switches to another tab.
    virtual void Deactivate() {}

    std::vector<FolderColumnSpec> GetColumns() const;
    void SetColumns(const std::vector<FolderColumnSpec>& columns);
    // Column numbers, negative for descending.
    std::vector<int> GetSort() const;
    void SetSort(const std::vector<int>& keys);
    virtual std::vector<int> AvailableColumns() const;
    // True for sets that share one layout unless kOwnColumns is set.
    virtual bool OffersOwnColumns() const { return false; }
    void SetSharedLayout(TDataContainer& layout) { sharedLayout_ = &layout; }

protected:
    virtual std::vector<FolderColumnSpec> DefaultColumns() const;

    MailStore& store_;

private:
    bool UsesSharedLayout() const { return sharedLayout_ && OffersOwnColumns() && !Get(kOwnColumns); }
    const TDataContainer& Layout() const {
        return UsesSharedLayout() ? *sharedLayout_ : static_cast<const TDataContainer&>(*this);
    }
    TDataContainer& Layout() {
        return UsesSharedLayout() ? *sharedLayout_ : static_cast<TDataContainer&>(*this);
    }

    TDataContainer* sharedLayout_ = nullptr;
};

// Returns a new set of a stored class, or null if the class is not one of a set.
std::unique_ptr<TFldTabHandler> CreateFolderSet(MailStore& store, std::uint32_t classId);
std::unique_ptr<TFldTabHandler> CreateFolderSet(MailStore& store, FolderSetKind kind);

// The name of a colour set's group.
inline constexpr Property<std::string> kColorSetGroup{809, "ColourGroup"};

// Folders and correspondents that the user has picked, in the user's order.
class TFavouriteFolderHandler final : public TFldTabHandler {
public:
    static constexpr Property<std::string> kName{801, "Name"};

    using TFldTabHandler::TFldTabHandler;

    FolderSetKind Kind() const override { return FolderSetKind::Favourite; }
    std::string GetCaption() const override { return Get(kName); }
    std::string GetConfigCaption() const override;
    // Leaves out the folders of accounts that are closed to this user. They remain members.
    std::vector<TMailFolder*> Collect(const TMailFolder*) override;
    std::vector<int> AvailableColumns() const override;

    using Member = std::variant<TMailFolder*, NameAndAddress>;
    // Folders that no longer exist are left out.
    std::vector<Member> GetAllMembers() const;
    void SetAllMembers(const std::vector<Member>& members);
    bool HasAddress(std::string_view address) const;

    // Returns the folders alone.
    std::vector<TMailFolder*> GetMembers() const;
    // Replaces the folders and their order. The correspondents keep their places.
    void SetMembers(const std::vector<TMailFolder*>& folders);
    bool CanAdd(const TMailFolder& folder) const;

private:
    std::vector<FolderColumnSpec> DefaultColumns() const override;
};

}
