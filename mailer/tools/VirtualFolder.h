#pragma once

#include <vector>

#include "store/folders/MailFolder.h"

namespace mailer {
class TFolderCreator;
}

namespace mailer::tools {

// The numbers are stored with the folder.
namespace VirtualProperty {
inline constexpr Property<std::string> Condition{270, "Condition"};
inline constexpr Property<std::int32_t> FastSearch{275, "FastSearch"}; // FastSearchFlag bits
inline constexpr Property<bool> UseCondition{276, "UseCondition"};
inline constexpr Property<bool> AutoRefresh{277, "AutoRefresh", true};
inline constexpr Property<bool> StoreState{281, "StoreState", true};
inline constexpr Property<bool> CountInParent{294, "CountInParent"};
}

namespace FastSearchFlag {
enum : std::int32_t { Unread = 1, Parked = 2, Flagged = 4, NotReplied = 8, Attachments = 16 };
}

// A folder without messages of its own, which watches other folders.
class TVirtualMailFolder : public TMailFolder {
public:
    bool IsVirtual() const override { return true; }
    bool HasMessageBase() const override { return false; }
    bool PropagatesCounters() const override { return Get(VirtualProperty::CountInParent); }
    bool ShowsInTickerAtFirst() const override { return false; }

    // Returns those that exist, in their stored order.
    std::vector<TMailFolder*> GetSourceFolders() const;
    // Sources that cannot be reached at the moment, such as those of a locked account, are kept.
    void SetSourceFolders(const std::vector<TMailFolder*>& folders);

protected:
    using TMailFolder::TMailFolder;

private:
    std::vector<std::pair<std::int64_t, std::int64_t>> GetSourceIds() const;
};

// Lists the messages of its sources that pass its tests.
class TFilterMailFolder final : public TVirtualMailFolder {
public:
    static constexpr std::uint32_t kClassId = 0x41944194;
    TFilterMailFolder() : TVirtualMailFolder(kClassId) {}
};

// A chat folder. It is kept as it is stored, and lists nothing.
class TReferencesMailFolder final : public TVirtualMailFolder {
public:
    static constexpr std::uint32_t kClassId = 0x19441944;
    TReferencesMailFolder() : TVirtualMailFolder(kClassId) {}
    bool IsReferences() const override { return true; }
};

// Call this before the store is loaded.
void RegisterVirtualFolderClasses(TFolderCreator& creator);
// Returns the filter folders of the root user and of all accounts.
std::vector<TFilterMailFolder*> CollectVirtualFolders(const MailStore& store);

}
