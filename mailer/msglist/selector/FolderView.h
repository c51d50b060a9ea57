#pragma once

#include <QTimer>
#include <cstdint>
#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "core/AccountEvents.h"
#include "msglist/selector/FolderColumns.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

struct FolderChange;

// A tree or flat list of folders that follows the store: counts repaint their row, and in the tree new, moved
// and deleted folders change only the affected rows. An account's row is its root folder.
//
// It starts without columns and rows. Folders are kept by number, so any of them may be deleted at any time.
class FolderView : public TXTreeView {
    Q_OBJECT
public:
    // Null for `columns` stands for plain TXTVFolderColumns.
    explicit FolderView(MailStore& store, std::unique_ptr<TXTVFolderColumns> columns = {},
                        QWidget* parent = nullptr);

    struct TreeOptions {
        // Returns false to leave out a folder and everything below it. Unset lists everything.
        std::function<bool(const TMailFolder&)> isListed = {};
        // Returns whether a row gets a check box. Unset gives none.
        std::function<bool(const TMailFolder&)> hasCheckBox = {};
        bool expandAsStored = false; // Otherwise only accounts start expanded.
        bool storeExpansion = false;
    };
    void ShowTree(TreeOptions options);
    // Rows that were shown before keep their selection. `others` are rows of the owner, which follow the
    // folders; the lower 32 bits of their keys must be 0.
    void ShowList(const std::vector<TMailFolder*>& folders, std::span<const NodeData> others = {});

    TXTVFolderColumns& FolderColumns() { return static_cast<TXTVFolderColumns&>(Columns()); }
    TMailFolder* FolderAt(TreeNode node) const;
    // Returns the selected row's folder, or null.
    TMailFolder* Current() const;
    TreeNode FindRow(std::uint32_t folderNumber) const;
    // Returns false if the folder has no row. A folder that was just created or moved is found too.
    bool SelectFolder(const TMailFolder& folder);
    // Selects a neighbour of the folder if the folder or one below it is selected. Call it before the user's
    // deletion. After any other removal, nothing is selected.
    void SelectNextTo(const TMailFolder& folder);
    // Returns the checked folders in tree order, without accounts.
    std::vector<TMailFolder*> CheckedFolders() const;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void Follow(const FolderChange& change);
    // Widens the columns whose counts do not fit, as far as the names can spare the width.
    void FitCounts();
    void FillTop();
    void Fill(TreeNode parent, const std::vector<TMailFolder*>& folders,
              std::span<const NodeData> others = {});
    void FillChildren(const TMailFolder& folder);
    bool StartsExpanded(const TMailFolder& folder) const;

    MailStore& store_;
    bool isTree_ = false;
    TreeOptions options_;
    std::unordered_map<std::uint32_t, TreeNode> rows_; // by folder number; entries may be stale
    QTimer fitTimer_{this};
    EventWatcher watcher_;
};

}
