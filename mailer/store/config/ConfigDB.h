#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "store/config/ConfigItems.h"

namespace mailer {

// The kinds of message lists that have no folder of their own, by which they find their view mode.
enum class ListKind : std::int32_t {
    SearchResults = 2,
    Ticker = 4,
    SmallTicker = 5,
    AddressHistory = 6,
    MessageFile = 7,
    SeveralFolders = 2000 // and what follows
};

// The program-wide objects: header fields, view modes, tabs, viewer profiles, tag labels, options.
//
// An object is changed through its properties and then handed to Write(). When the file can't be written,
// everything works on in memory, and the writing calls say so. Main thread only.
class TConfigDB final : public TDCStorageAbstract {
public:
    TConfigDB(StoredFiles& files, const std::filesystem::path& dataFolder);

    // Loads the file and adds the header fields and view modes that every installation has.
    Status Open();

    // All objects of a class, in the order in which they were made.
    template <class Item>
    std::vector<Item*> All() const {
        std::vector<Item*> items;
        for (TStoredDC* object : Objects())
            if (object->ClassId() == Item::kClassId) items.push_back(static_cast<Item*>(object));
        for (const auto& object : unstored_)
            if (object->ClassId() == Item::kClassId) items.push_back(static_cast<Item*>(object.get()));
        return items;
    }
    // The one object of a class that has only one: TMiscOptions, TConfirmationStorage, TSpellerConfigBlock,
    // TConfigFolderSets, TConfigTagColors.
    template <class Item>
    Item& Single() {
        const std::vector<Item*> items = All<Item>();
        return items.empty() ? Put(std::make_unique<Item>()) : *items.front();
    }
    // Stores a new object, or keeps it in memory when that fails.
    template <class Item>
    Item& Put(std::unique_ptr<Item> item) {
        Item& kept = *item;
        std::vector<std::unique_ptr<TStoredDC>> one;
        one.push_back(std::move(item));
        PutAll(std::move(one));
        return kept;
    }

    // Several lines last, otherwise in the order of their kinds.
    std::vector<TRFCHeader*> HeaderFields() const;
    TRFCHeader* FindHeaderItem(std::string_view name) const;
    bool IsAddressHeaderField(std::string_view name) const;

    // Without those that belong to one kind of list.
    std::vector<TViewMode*> ViewModes() const;
    TViewMode& DefaultViewMode();
    TViewMode* FindViewModeByIdent(std::string_view ident) const;
    // A copy, not stored yet, with an ident of its own.
    std::unique_ptr<TViewMode> NewViewModeFrom(const TViewMode& mode, std::string_view name) const;
    // The shared view mode that the user chose for this kind of list, otherwise the kind's own one.
    TViewMode& GetListKindViewMode(ListKind kind);
    // Null: the kind's own one.
    Status SetListKindViewMode(ListKind kind, const TViewMode* shared);

    std::vector<TMessageListTab*> Tabs() const; // in their order

    TMsgViewerProfile* FindProfileByKeyword(std::string_view word) const;

    TTagLabel* FindTagLabel(std::string_view name) const;
    // Puts the label in the place of the one with that name, which may differ from its own.
    Status StoreTagLabel(std::string_view name, const TTagLabel& label);

    // Takes over the objects of another configuration file, such as one unpacked from a backup. Objects that
    // it lacks are kept. Removing that file is left to the caller.
    Status Import(StoredFiles& files, const std::filesystem::path& file);

protected:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override;

private:
    struct ImportedFile {};
    TConfigDB(StoredFiles& files, std::filesystem::path file, ImportedFile);
    void PutAll(std::vector<std::unique_ptr<TStoredDC>> objects);
    void AddHeaderFields();
    void AddViewModes();
    void ConvertOldTabs();
    TStoredDC* CounterpartOf(const TStoredDC& imported);

    std::vector<std::unique_ptr<TStoredDC>> unstored_;
};

}
