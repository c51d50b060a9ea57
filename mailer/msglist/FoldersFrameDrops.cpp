// Drag and drop in the folder pane, and the commands that move a row.

#include <QDropEvent>
#include <QMimeData>
#include <QTabBar>

#include "msglist/FoldersFrame.h"
#include "msglist/TextNames.h"
#include "msglist/selector/FolderView.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/DraggedMessages.h"

namespace mailer {

namespace {

DropMode ModeOf(const TreeDrop& drop) {
    return drop.keys & Qt::ControlModifier ? DropMode::Into : DropMode::Beside;
}

}

Qt::DropAction TFoldersFrame::AcceptDrop(const TreeDrop& drop) const {
    TMailFolder* const target = tree_->FolderAt(drop.node);
    if (drop.source == tree_) {
        const TMailFolder* moved = Selected();
        if (!moved || !target || moved == target) return Qt::IgnoreAction;
        const bool allowed =
            ShowsTree() ? CanDrop(*moved, {target, ModeOf(drop)}) : bool(CurrentFavourites());
        return allowed ? Qt::MoveAction : Qt::IgnoreAction;
    }
    if (const auto* messages = dynamic_cast<const DraggedMessages*>(drop.source)) {
        const bool takesMessages =
            target && !target->IsRoot() && (target->HasMessageBase() || target->IsReferences());
        return takesMessages && messages->HasMessageOutside(*target) ? drop.proposed : Qt::IgnoreAction;
    }
    return !drop.source && drop.data && drop.data->hasUrls() ? Qt::CopyAction : Qt::IgnoreAction;
}

// The work is queued: a question shown while the drag is still in progress would block the desktop.
void TFoldersFrame::TakeDrop(const TreeDrop& drop, Qt::DropAction action) {
    TMailFolder* const target = tree_->FolderAt(drop.node);
    const std::uint32_t targetNumber = target ? target->Number() : 0;
    if (drop.source == tree_ && Selected()) {
        QTimer::singleShot(0, this, [this, number = Selected()->Number(), targetNumber, mode = ModeOf(drop)] {
            TMailFolder *moved = store_.FindFolderByNumber(number),
                        *onto = store_.FindFolderByNumber(targetNumber);
            if (moved && onto) MoveRow(*moved, {onto, mode});
        });
    } else if (auto* messages = dynamic_cast<DraggedMessages*>(drop.source); messages && target) {
        messages->DropOn(*target, action == Qt::CopyAction);
    } else if (!drop.files.isEmpty() && onFilesDropped) {
        QTimer::singleShot(0, this, [this, files = drop.files, targetNumber] {
            onFilesDropped(files, store_.FindFolderByNumber(targetNumber));
        });
    }
}

void TFoldersFrame::MoveRow(TMailFolder& moved, FolderDrop drop) {
    if (ShowsTree()) {
        if (const Status done = Drop(moved, drop); !done) return ShowError(this, done.error());
        tree_->SelectFolder(moved);
        return;
    }
    TFavouriteFolderHandler* set = CurrentFavourites();
    if (!set) return;
    const std::uint32_t from = moved.Number(), to = drop.target->Number();
    const std::vector<int> ownOrder{FolderColumn::OrderNumber};
    if (const auto sort = set->GetSort(); !sort.empty() && sort != ownOrder) {
        const Prompt question{.text = GetLng(NamedText::AskKeepFavouriteSorting),
                              .buttons = Buttons::OkCancel,
                              .icon = PromptIcon::Question};
        if (ShowConfirmation(this, question) != Answer::Ok) return;
    }
    TXTVNodes& nodes = tree_->Nodes();
    nodes.MoveNode(tree_->FindRow(from), tree_->FindRow(to), TXTVNodes::MoveAs::Sibling);
    std::vector<TMailFolder*> members;
    for (int row = 0; row < nodes.RowCount(); ++row)
        if (TMailFolder* folder = tree_->FolderAt(nodes.RowToNode(row))) members.push_back(folder);
    set->SetMembers(members);
    set->SetSort(ownOrder);
    tree_->Columns().SetSortOrderQuiet(ownOrder);
    sets_.SaveModified();
    Refill();
    tree_->ScrollToFocused();
}

TMailFolder* TFoldersFrame::NeighbourInList(MoveDirection direction) const {
    if (!CurrentFavourites()) return nullptr;
    if (direction == MoveDirection::Up)
        return tree_->FolderAt(tree_->Nodes().GetPrevSibling(tree_->GetFocused()));
    if (direction == MoveDirection::Down)
        return tree_->FolderAt(tree_->Nodes().GetNextSibling(tree_->GetFocused()));
    return nullptr;
}

bool TFoldersFrame::CanMoveSelected(MoveDirection direction) const {
    if (!Selected()) return false;
    return ShowsTree() ? DropForStep(*Selected(), direction).has_value()
                       : NeighbourInList(direction) != nullptr;
}

void TFoldersFrame::MoveSelected(MoveDirection direction) {
    if (!CanMoveSelected(direction)) return;
    MoveRow(*Selected(), ShowsTree() ? *DropForStep(*Selected(), direction)
                                     : FolderDrop{NeighbourInList(direction), DropMode::Beside});
}

TFavouriteFolderHandler* TFoldersFrame::FavouritesAccepting(const QDropEvent& event) const {
    const int index = tabs_->tabAt(event.position().toPoint());
    if (event.source() != tree_ || index < 0 || !Selected()) return nullptr;
    auto* set = dynamic_cast<TFavouriteFolderHandler*>(visible_[index]);
    return set && set->CanAdd(*Selected()) ? set : nullptr;
}

bool TFoldersFrame::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            // The pop-up menu acts on the current tab.
            if (const auto* press = static_cast<QMouseEvent*>(event); press->button() == Qt::RightButton)
                if (const int index = tabs_->tabAt(press->position().toPoint()); index >= 0)
                    tabs_->setCurrentIndex(index);
            return false;
        case QEvent::DragEnter:
            event->setAccepted(static_cast<QDropEvent*>(event)->source() == tree_);
            return true;
        case QEvent::DragMove:
            event->setAccepted(FavouritesAccepting(*static_cast<QDropEvent*>(event)) != nullptr);
            return true;
        case QEvent::Drop:
            if (TFavouriteFolderHandler* set = FavouritesAccepting(*static_cast<QDropEvent*>(event))) {
                std::vector<TMailFolder*> members = set->GetMembers();
                members.push_back(Selected());
                set->SetMembers(members);
                sets_.SaveModified();
                event->accept();
            }
            return true;
        default:
            return false;
    }
}

}
