#pragma once

#include <QString>
#include <functional>
#include <vector>

#include "ui/tree/TreeColumns.h"

namespace mailer {

class MailStore;
class TConfigDB;
class TMailFolder;

// What a list of folders can show in a column. The numbers are stored.
namespace FolderColumn {
enum : int {
    Name = 1,
    Unread = 2, // followed by the subfolders' count in brackets
    Total = 3,  // likewise
    Deleted = 8,
    Size = 9,
    ViewMode = 10,
    LastIn = 22, // This and the next two are empty for folders; address rows fill them.
    LastOut = 23,
    Email = 24,
    FullPath = 25,
    Home = 26,
    Keep = 27, // This and the next are marks of the address history.
    Linked = 28,
    OwnUnread = 29,
    OwnTotal = 30,
    OrderNumber = 31,
    Account = 62,
};
}

// The texts, glyphs, fonts and hints of rows that show folders. A row's data is the folder's number; an
// account is represented by its root folder.
class TXTVFolderColumns : public TXTVColumns {
public:
    explicit TXTVFolderColumns(const MailStore& store) : store_(store) {}

    bool alignCountsRight = true;
    QColor textColor; // invalid for the theme's
    // Returns a folder's place in a list of favourites, from 1 on. May be unset.
    std::function<int(const TMailFolder&)> orderNumber;

    // Returns null if the folder no longer exists.
    TMailFolder* FolderOf(NodeData data) const;
    QString TextOf(const TMailFolder& folder, int columnId) const;
    // Sorts by column numbers, the primary one first, negative for descending.
    void Sort(std::vector<TMailFolder*>& folders, const std::vector<int>& keys) const;

    QString GetText(TreeNode node, NodeData data, int columnId) const override;
    void GetRowLook(TreeNode node, NodeData data, TreeLook& look) const override;
    void GetCellLook(TreeNode node, NodeData data, int columnId, TreeLook& look) const override;
    void DrawCell(QPainter& painter, const TreeCell& cell) const override;
    QString GetCaption(int columnId) const override;
    Qt::Alignment GetCaptionAlignment(int columnId) const override;
    QString GetHint(TreeNode node, NodeData data, int columnId) const override;
    bool HasCount(int columnId) const;
    int DefaultWidth(int columnId) const override;
    int GetRowHeight(TreeNode node, NodeData data) const override;

protected:
    int Compare(const TMailFolder& a, const TMailFolder& b, int columnId) const;

private:
    const MailStore& store_;
};

// Returns the identifier of the named view mode chosen for a folder or account, or an empty string.
std::string ViewModeNameOf(const TMailFolder& folder);
// Sets where the column "View Mode" finds the captions of view modes. With null the column is empty.
void SetViewModeDatabase(const TConfigDB* config);

}
