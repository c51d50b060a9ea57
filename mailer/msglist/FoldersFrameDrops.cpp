// Drag and drop in the folder pane, and the commands that move a row.

#include <QDropEvent>
#include <QTabBar>

#include "msglist/AddressHistoryTab.h"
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
        if (CurrentFavourites())
            return drop.node && drop.node != tree_->GetFocused() ? Qt::MoveAction : Qt::IgnoreAction;
        const TMailFolder* moved = Selected();
        if (!moved || !target || moved == target) return Qt::IgnoreAction;
        const bool allowed = ShowsTree() && CanDrop(*moved, {target, ModeOf(drop)});
        return allowed ? Qt::MoveAction : Qt::IgnoreAction;
    }
    if (const auto* messages = dynamic_cast<const DraggedMessages*>(drop.source)) {
        const bool takesMessages =
            target && !target->IsRoot() && (target->HasMessageBase() || target->IsReferences());
        return takesMessages && messages->HasMessageOutside(*target) ? drop.proposed : Qt::IgnoreAction;
    }
    return !drop.source && drop.hasUrls ? Qt::CopyAction : Qt::IgnoreAction;
}

// The work is queued: a question shown while the drag is still in progress would block the desktop.
void TFoldersFrame::TakeDrop(const TreeDrop& drop, Qt::DropAction action) {
    TMailFolder* const target = tree_->FolderAt(drop.node);
    const std::uint32_t targetNumber = target ? target->Number() : 0;
    if (drop.source == tree_ && CurrentFavourites()) {
        QTimer::singleShot(0, this,
                           std::bind_front(&TFoldersFrame::MoveFavourite, this, tree_->GetFocusedData(),
                                           tree_->Nodes().GetData(drop.node)));
    } else if (drop.source == tree_ && Selected()) {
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
    if (const Status done = Drop(moved, drop); !done) return ShowError(this, done.error());
    tree_->SelectFolder(moved);
}

void TFoldersFrame::MoveFavourite(NodeData moved, NodeData target) {
    TFavouriteFolderHandler* set = CurrentFavourites();
    if (!set) return;
    const std::vector<int> ownOrder{FolderColumn::OrderNumber};
    if (const auto sort = set->GetSort(); !sort.empty() && sort != ownOrder) {
        const Prompt question{.text = GetLng(NamedText::AskKeepFavouriteSorting),
                              .buttons = Buttons::OkCancel,
                              .icon = PromptIcon::Question};
        if (ShowConfirmation(this, question) != Answer::Ok) return;
    }
    TXTVNodes& nodes = tree_->Nodes();
    nodes.MoveNode(nodes.FindNodeByData(moved), nodes.FindNodeByData(target), TXTVNodes::MoveAs::Sibling);
    std::vector<TFavouriteFolderHandler::Member> members;
    for (int row = 0; row < nodes.RowCount(); ++row)
        if (const auto member = MemberOf(nodes.GetData(nodes.RowToNode(row)))) members.push_back(*member);
    for (const auto& member : set->GetAllMembers()) // Some members may have no row.
        if (std::ranges::find(members, member) == members.end()) members.push_back(member);
    set->SetAllMembers(members);
    set->SetSort(ownOrder);
    tree_->Columns().SetSortOrderQuiet(ownOrder);
    sets_.SaveModified();
    Refill();
    tree_->ScrollToFocused();
}

NodeData TFoldersFrame::NeighbourInList(MoveDirection direction) const {
    const TXTVNodes& nodes = tree_->Nodes();
    if (!CurrentFavourites()) return {};
    if (direction == MoveDirection::Up) return nodes.GetData(nodes.GetPrevSibling(tree_->GetFocused()));
    if (direction == MoveDirection::Down) return nodes.GetData(nodes.GetNextSibling(tree_->GetFocused()));
    return {};
}

bool TFoldersFrame::CanMoveSelected(MoveDirection direction) const {
    if (!HasSelectedRow()) return false;
    return ShowsTree() ? DropForStep(*Selected(), direction).has_value() : bool(NeighbourInList(direction));
}

void TFoldersFrame::MoveSelected(MoveDirection direction) {
    if (!CanMoveSelected(direction)) return;
    if (ShowsTree())
        MoveRow(*Selected(), *DropForStep(*Selected(), direction));
    else
        MoveFavourite(tree_->GetFocusedData(), NeighbourInList(direction));
}

std::optional<TFavouriteFolderHandler::Member> TFoldersFrame::DraggedMember(const QObject* source) const {
    if (source == tree_) return MemberOf(tree_->GetFocusedData());
    if (const auto person = addressHistory_ ? addressHistory_->Dragged(source) : std::nullopt) return *person;
    return std::nullopt;
}

TFavouriteFolderHandler* TFoldersFrame::FavouritesAccepting(const QDropEvent& event) const {
    const int index = tabs_->tabAt(event.position().toPoint());
    const auto member = DraggedMember(event.source());
    auto* set = index < 0 ? nullptr : dynamic_cast<TFavouriteFolderHandler*>(visible_[index]);
    if (!set || !member) return nullptr;
    const auto* person = std::get_if<NameAndAddress>(&*member);
    return (person ? !set->HasAddress(person->address) : set->CanAdd(*std::get<TMailFolder*>(*member)))
               ? set
               : nullptr;
}

bool TFoldersFrame::eventFilter(QObject* watched, QEvent* event) {
    if (watched == tree_->viewport()) {
        if (event->type() == QEvent::Resize) FitColumns();
        return false;
    }
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            // The pop-up menu acts on the current tab.
            if (const auto* press = static_cast<QMouseEvent*>(event); press->button() == Qt::RightButton)
                if (const int index = tabs_->tabAt(press->position().toPoint()); index >= 0)
                    tabs_->setCurrentIndex(index);
            return false;
        case QEvent::DragEnter:
            event->setAccepted(DraggedMember(static_cast<QDropEvent*>(event)->source()).has_value());
            return true;
        case QEvent::DragMove:
            event->setAccepted(FavouritesAccepting(*static_cast<QDropEvent*>(event)) != nullptr);
            return true;
        case QEvent::Drop:
            if (TFavouriteFolderHandler* set = FavouritesAccepting(*static_cast<QDropEvent*>(event))) {
                std::vector<TFavouriteFolderHandler::Member> members = set->GetAllMembers();
                members.push_back(*DraggedMember(static_cast<QDropEvent*>(event)->source()));
                set->SetAllMembers(members);
                sets_.SaveModified();
                event->accept();
            }
            return true;
        default:
            return false;
    }
}

}
