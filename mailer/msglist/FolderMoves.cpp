/*
 * Works out where a row of the folder tree may go and carries the move out. DropForStep turns a
 * one-step command into a drop that has passed CanDrop, and Drop then changes the folder's own
 * tree, the store's top order, or both. Accounts and the root user's top folders share that top
 * order; other rows are ordered among their parent's subfolders. Drop repeats just the name check,
 * so the other rules hold only if CanDrop was asked first.
 */
#include "msglist/FolderMoves.h"

#include <algorithm>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "msglist/TextNames.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

using Folders = std::vector<TMailFolder*>;

bool IsTopRow(const TMailFolder& folder) {
    return folder.IsRoot() || (folder.IsTopFolder() && folder.Account().IsRoot());
}

TMailFolder* RowOf(MailStore& store, const MailStore::TopEntry& entry) {
    const auto* account = std::get_if<Ref<TUser>>(&entry);
    return account ? &store.Folders(**account).Root() : std::get<TMailFolder*>(entry);
}

TMailFolder* TopRowAbove(TMailFolder* folder) {
    while (!IsTopRow(*folder)) folder = folder->Parent();
    return folder;
}

// Hidden accounts are left out, so a step passes over them: with accounts A, hidden B and C,
// moving C up targets A, and PlaceAtTop makes the order C, A, B.
Folders SiblingsOf(const TMailFolder& folder) {
    if (!IsTopRow(folder)) return folder.Parent()->Subfolders();
    Folders rows;
    for (const MailStore::TopEntry& entry : folder.Store().GetOrder())
        if (TMailFolder* row = RowOf(folder.Store(), entry);
            row->Account().GetAvailability() != TUser::Availability::Hidden)
            rows.push_back(row);
    return rows;
}

// Gives folders.size() for a folder that is not in the list; DropForStep checks for that.
std::size_t IndexIn(const Folders& folders, const TMailFolder* folder) {
    return static_cast<std::size_t>(std::ranges::find(folders, folder) - folders.begin());
}

// Returns the parent that a dropped folder would get; null for the top level of the tree.
TMailFolder* ParentAfter(FolderDrop drop) {
    if (drop.mode == DropMode::Into) return drop.target;
    return IsTopRow(*drop.target) ? nullptr : drop.target->Parent();
}

bool HasNamesake(const TMailFolder& parent, const TMailFolder& moved) {
    return std::ranges::any_of(parent.Subfolders(), [&](const TMailFolder* other) {
        return other != &moved && FoldCase(other->GetName()) == FoldCase(moved.GetName());
    });
}

Status PlaceAtTop(TMailFolder& moved, const TMailFolder& target) {
    MailStore& store = moved.Store();
    auto order = store.GetOrder();
    const auto find = [&](const TMailFolder& row) {
        return std::ranges::find_if(order, [&](const auto& entry) { return RowOf(store, entry) == &row; });
    };
    const auto from = find(moved), to = find(target);
    if (from == order.end() || to == order.end()) return {};
    // Both rotations put the moved row at the target's index and keep the others in sequence. In A
    // B C D, A dropped on C gives B C A D, and D dropped on B gives A D B C.
    from < to ? std::rotate(from, from + 1, to + 1) : std::rotate(to, from, from + 1);
    return store.SetOrder(order);
}

}

bool CanDrop(const TMailFolder& moved, FolderDrop drop) {
    const TMailFolder& target = *drop.target;
    if (moved.IsRoot()) return &target.Account() != &moved.Account();
    // A folder put into itself or below itself would cut its branch off from the tree.
    if (target.IsSelfOrBelow(moved)) return false;
    const TMailFolder* parent = ParentAfter(drop);
    if (!parent) {
        if (!moved.Account().IsRoot()) return false;
        parent = &moved.Tree().Root();
    }
    // A change of order under the same parent is open to standard and IMAP folders too; the
    // conditions below concern a change of parent.
    if (parent == moved.Parent()) return true;
    return &parent->Account() == &moved.Account() && FolderTree::CanBeDeleted(moved) &&
           moved.GetStandardFolder() == StandardFolder::None && !moved.IsImap() && !parent->IsImap() &&
           !HasNamesake(*parent, moved);
}

Status Drop(TMailFolder& moved, FolderDrop drop) {
    // The target may lie deep inside another account, so it is first lifted to the top row above
    // it.
    if (moved.IsRoot())
        return drop.mode == DropMode::Beside ? PlaceAtTop(moved, *TopRowAbove(drop.target)) : Status();
    TMailFolder* const parent = ParentAfter(drop);
    TMailFolder& destination = parent ? *parent : moved.Tree().Root();
    if (&destination != moved.Parent() && HasNamesake(destination, moved))
        return Error(ErrorKind::Exists, FormatText(NamedText::FolderNameClash, moved.GetDisplayName()));
    // Skipped for a folder that is at the top level and stays there: only the store's order
    // changes then. A common subfolder that rises to the top is first moved under the root,
    // because PlaceAtTop looks for its entry in the order.
    if (parent || &destination != moved.Parent()) {
        const std::size_t place = parent && drop.mode == DropMode::Beside
                                      ? IndexIn(parent->Subfolders(), drop.target)
                                      : FolderTree::kAtEnd;
        if (const auto done = moved.Tree().Move(moved, destination, place); !done) return done.error();
    }
    return parent ? Status() : PlaceAtTop(moved, *drop.target);
}

std::optional<FolderDrop> DropForStep(const TMailFolder& moved, MoveDirection direction) {
    const Folders siblings = SiblingsOf(moved);
    const std::size_t index = IndexIn(siblings, &moved);
    // A row without a place among its siblings, such as a hidden account's, has no neighbours to
    // step to.
    if (index == siblings.size()) return std::nullopt;
    TMailFolder* const previous = index > 0 ? siblings[index - 1] : nullptr;
    FolderDrop drop{nullptr, DropMode::Beside};
    switch (direction) {
        case MoveDirection::Up:
            drop.target = previous;
            break;
        case MoveDirection::Down:
            if (index + 1 < siblings.size()) drop.target = siblings[index + 1];
            break;
        case MoveDirection::In:
            if (!moved.IsRoot()) drop = {previous, DropMode::Into};
            break;
        case MoveDirection::Out:
            // Beside the parent means becoming its sibling. If the parent is an account's row,
            // CanDrop refuses, since that would take the folder out of its account.
            if (!IsTopRow(moved)) drop.target = moved.Parent();
            break;
    }
    return drop.target && CanDrop(moved, drop) ? std::optional(drop) : std::nullopt;
}

}
