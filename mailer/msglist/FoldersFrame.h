#pragma once

#include <QTimer>
#include <QWidget>
#include <functional>
#include <map>
#include <optional>
#include <unordered_map>

#include "core/AccountEvents.h"
#include "msglist/FolderMoves.h"
#include "msglist/FolderSetCollection.h"
#include "ui/tree/TreeNodes.h"

class QStackedLayout;
class QTabBar;

namespace mailer {

class AddressHistoryTab;
class FolderView;
struct TreeDrop;

// The main window's folder pane: the folders of the current set, and below them one tab for each set. An
// account's row is its root folder.
class TFoldersFrame final : public QWidget {
    Q_OBJECT
public:
    explicit TFoldersFrame(MailStore& store, AddressHistoryTab* addressHistory = nullptr);
    ~TFoldersFrame() override;

    FolderView& Tree() const { return *tree_; }
    QTabBar& Tabs() const { return *tabs_; }
    TFolderSetCollection& Sets() { return sets_; }

    // Returns the selected row's folder, or null.
    TMailFolder* Selected() const;
    // Returns whether a folder or a correspondent is selected.
    bool HasSelectedRow() const;
    // Selects the folder's row, switching to the set of all folders if the current one lacks it.
    void FocusObject(const TMailFolder& folder);
    // Selects by a path such as "\\Account\Inbox" or "\\Account". Returns false if there is no such row.
    bool FocusPath(const std::string& path);

    TFldTabHandler& CurrentSet() const { return *current_; }
    // Returns null unless the current set is a favourite set.
    TFavouriteFolderHandler* CurrentFavourites() const;
    const TFolderSetCollection::Sets& VisibleSets() const { return visible_; }
    // Also shows the set's tab if it is hidden.
    void SwitchToSet(TFldTabHandler& set);
    void SelectNextTab(bool backwards);
    void HideSet(TFldTabHandler& set);
    // Brings tabs and rows up to date, for instance after the colour groups have changed.
    void Refresh();

    // These open dialogs.
    void CreateFavouriteSet();
    void EditFavouriteSet();
    void DeleteFavouriteSet();
    void RemoveSelectedFavourite();
    void ConfigureSets();
    void ConfigureColumns();
    // Opens the dialog that orders an account's folders or, in a flat set, a menu of the columns to sort by.
    void ChooseSort();

    bool CanMoveSelected(MoveDirection direction) const;
    void MoveSelected(MoveDirection direction);

    // Returns whether a folder or account may be renamed in place. Unset allows it.
    std::function<bool()> mayRename;
    // Receives files dropped on a row; the folder is null below the last row.
    std::function<void(const QStringList& files, TMailFolder* folder)> onFilesDropped;

signals:
    // Another row is selected. Not emitted for the rows that a held arrow key passes.
    void SelectionChanged();
    // Another set is current, or the tabs have changed.
    void SetsChanged();

protected:
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject* watched, QEvent* event) override; // for the tab bar and the tree

private:
    class TFldTreeColumns;

    bool ShowsTree() const { return current_->Kind() == FolderSetKind::All; }
    bool IsOffered(const TFldTabHandler& set) const;
    void RebuildTabs();
    QWidget* MakeCloseButton();
    void LoadColumns();
    void StoreColumns();
    // Leaves out counts that have no space beside the names, the last one first, until there is some again.
    // If that is not enough, the names get a little less.
    void FitColumns();
    void Refill();
    void RefillFavourites(const TFavouriteFolderHandler& set, std::vector<TMailFolder*> folders);
    // Returns null unless the row is a correspondent's.
    const NameAndAddress* PersonOf(NodeData row) const;
    std::optional<TFavouriteFolderHandler::Member> MemberOf(NodeData row) const;
    void StepAwayFrom(const TFldTabHandler& set);
    void DeleteSet(TFldTabHandler& set);
    void ChangeSort(std::vector<int> keys);
    void SortAccount(int columnId);

    // FoldersFrameDrops.cpp
    Qt::DropAction AcceptDrop(const TreeDrop& drop) const;
    void TakeDrop(const TreeDrop& drop, Qt::DropAction action);
    void MoveRow(TMailFolder& moved, FolderDrop drop);
    void MoveFavourite(NodeData moved, NodeData target);
    NodeData NeighbourInList(MoveDirection direction) const;
    std::optional<TFavouriteFolderHandler::Member> DraggedMember(const QObject* source) const;
    TFavouriteFolderHandler* FavouritesAccepting(const QDropEvent& event) const;

    MailStore& store_;
    AddressHistoryTab* const addressHistory_;
    TFolderSetCollection sets_;
    TFolderSetCollection::Sets visible_;
    TFldTabHandler* current_ = nullptr;
    FolderView* const tree_;
    QTabBar* const tabs_;
    QStackedLayout* const pages_;
    QWidget* addressView_ = nullptr;
    std::unordered_map<std::uint64_t, int> orderNumbers_; // of the current favourites, by their rows' keys
    std::unordered_map<std::uint64_t, NameAndAddress> people_; // likewise
    std::uint32_t reported_ = 0; // the folder that SelectionChanged last announced
    struct Fitted {
        int wanted, shown;
    };
    std::map<int, Fitted> fitted_; // the widths of columns that have not enough space, by column
    bool loadingColumns_ = false;
    QTimer refreshTimer_, saveTimer_;
    EventWatcher watcher_, addressWatcher_, tabWatcher_;
};

}
