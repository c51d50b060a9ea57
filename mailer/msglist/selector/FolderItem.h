#pragma once

#include <string_view>
#include <vector>

#include "store/folders/MailFolder.h"
#include "ui/tree/TreeColumns.h"

// The icon and font of a folder or account in any list of folders.
namespace mailer {

// Everything about a folder that its icon depends on.
struct FolderItemState {
    StandardFolder standard = StandardFolder::None;
    bool isImap = false, isVirtual = false, isReferences = false, isLoading = false;
    int total = 0, unread = 0, parked = 0, unreadBelow = 0;
};

// The names are the glyph ids that a skin can replace.
struct FolderItemLook {
    std::string_view icon;
    std::vector<std::string_view> overlays;
    bool faded = false, bold = false;
};
FolderItemLook ChooseFolderLook(const FolderItemState& state, bool expanded);

// Sets the glyph and the bold flag, for TXTVColumns::GetCellLook(). An account is given as its root folder.
// Check boxes are the tree view's own.
void DrawFolderItem(const TMailFolder& folder, bool expanded, TreeLook& look);

}
