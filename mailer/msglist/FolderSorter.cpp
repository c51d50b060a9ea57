#include "msglist/FolderSorter.h"

#include <algorithm>

#include "core/Unicode.h"
#include "msglist/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"

namespace mailer {

namespace {

using namespace rows;
using Folders = std::vector<TMailFolder*>;

constexpr Property<std::int32_t> kKey{1, "Key"}, kTarget{2, "Target"};
constexpr Property<bool> kDescending{3, "Descending"}, kRecursive{4, "Recursive"};

constexpr PageRow kRows[] = {
    Heading("lKey", NamedText::SorterKey),
    Radio("rbSortName", NamedText::SorterName, kKey, FolderSort::Name),
    Radio("rbSortTotal", NamedText::SorterTotal, kKey, FolderSort::Total),
    Radio("rbSortUnread", NamedText::SorterUnread, kKey, FolderSort::Unread),
    Check("cbDescending", NamedText::SorterDescending, kDescending),
    Heading("lTarget", NamedText::SorterTarget),
    Radio("rbLevel", NamedText::SorterLevel, kTarget, FolderSort::CurrentLevel),
    Radio("rbSubItems", NamedText::SorterSubItems, kTarget, FolderSort::SubItems),
    Radio("rbAccount", NamedText::SorterAccount, kTarget, FolderSort::CurrentAccount),
    Radio("rbTop", NamedText::SorterTop, kTarget, FolderSort::TopLevel),
    Radio("rbAccounts", NamedText::SorterAccounts, kTarget, FolderSort::Accounts),
    Radio("rbCommon", NamedText::SorterCommon, kTarget, FolderSort::CommonFolders),
    Check("cbRecursive", NamedText::SorterRecursive, kRecursive),
};

void Sort(Folders& folders, const FolderSort& sort) {
    std::ranges::stable_sort(folders, {}, [&](const TMailFolder* folder) {
        const FolderCounts counts = folder->IsRoot() ? folder->GetSubfolderCounts() : folder->GetCounts();
        return std::pair(sort.key == FolderSort::Total    ? counts.total
                         : sort.key == FolderSort::Unread ? counts.unread
                                                          : 0,
                         SortKey(folder->IsRoot() ? folder->Account().GetName() : folder->GetDisplayName()));
    });
    if (sort.isDescending) std::ranges::reverse(folders);
}

Status SortBelow(const TMailFolder& parent, const FolderSort& sort) {
    return parent.Tree().Reorder([&](Folders& siblings) {
        const TMailFolder* above = siblings.empty() ? nullptr : siblings.front()->Parent();
        if (above && (above == &parent || (sort.isRecursive && above->IsSelfOrBelow(parent))))
            Sort(siblings, sort);
    });
}

Status SortTopLevel(MailStore& store, const FolderSort& sort) {
    Folders accounts, common;
    for (const MailStore::TopEntry& entry : store.GetOrder())
        if (const auto* account = std::get_if<Ref<TUser>>(&entry))
            accounts.push_back(&store.Folders(**account).Root());
        else
            common.push_back(std::get<TMailFolder*>(entry));
    std::vector<MailStore::TopEntry> order;
    for (Folders* group : {&accounts, &common}) {
        const bool isChosen =
            sort.target != (group == &accounts ? FolderSort::CommonFolders : FolderSort::Accounts);
        if (isChosen) Sort(*group, sort);
        for (TMailFolder* folder : *group) {
            order.push_back(folder->IsRoot() ? MailStore::TopEntry(Ref<TUser>(&folder->Account())) : folder);
            if (!isChosen || !sort.isRecursive || !folder->Account().IsAccessible()) continue;
            if (Status sorted = SortBelow(*folder, sort); !sorted) return sorted;
        }
    }
    return store.SetOrder(order);
}

}

Status SortFolders(TMailFolder& current, const FolderSort& sort) {
    const TMailFolder* parent = sort.target == FolderSort::CurrentLevel     ? current.Parent()
                                : sort.target == FolderSort::SubItems       ? &current
                                : sort.target == FolderSort::CurrentAccount ? &current.Tree().Root()
                                                                            : nullptr;
    const bool isTopLevel = !parent || (parent->IsRoot() && parent->Account().IsRoot());
    return isTopLevel ? SortTopLevel(current.Store(), sort) : SortBelow(*parent, sort);
}

void RunFolderSorter(QWidget* owner, const TMailFolder& current, FolderSort::Key key) {
    MailStore& store = current.Store();
    const std::uint32_t number = current.Number();
    TDataContainer choices;
    choices.Set(kKey, key);
    PageDialog dialog("FolderSorter", Lng(NamedText::SorterCaption), choices, store.Context().secrets, owner);
    dialog.AddPage("Sorting", kRows);
    TMailFolder* folder = dialog.Run() ? store.FindFolderByNumber(number) : nullptr;
    if (!folder) return;
    const Status sorted =
        SortFolders(*folder, {FolderSort::Key(choices.Get(kKey)), FolderSort::Target(choices.Get(kTarget)),
                              choices.Get(kDescending), choices.Get(kRecursive)});
    if (!sorted) ShowError(owner, sorted.error());
}

}
