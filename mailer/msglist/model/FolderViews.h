#pragma once

#include <optional>

#include "core/DataContainer.h"
#include "core/base/Result.h"

namespace mailer {
class TConfigDB;
class TMailFolder;
class TUser;
class TViewMode;
}

// Where the view modes of folders and accounts come from. Modes are returned as copies. Main thread only.
namespace mailer::msglist {

// A folder has one view mode for each.
enum class ViewSlot { MainWindow = 0, OwnWindow = 1 };

// The values of FolderProperty::ViewSource. Any other means the default mode of the configuration database.
enum class ViewSource : std::int32_t { Own = 0, Parent = 1, Account = 3, Named = 4 };

// Returns nothing for a folder that follows its parent but has none.
std::optional<TDataContainer> GetViewMode(const TMailFolder& folder, ViewSlot slot, TConfigDB& config);
// Stores the mode where the folder's mode comes from.
Status SetViewMode(TMailFolder& folder, ViewSlot slot, const TDataContainer& mode, TConfigDB& config);
// With null the folder uses its own modes again.
Status SetNamedViewMode(TMailFolder& folder, const TViewMode* mode);

// Sets the mode of all folders that follow their account, in both slots.
Status SetAccountViewMode(TUser& account, const TDataContainer& mode);

// Makes the target look like the folder: it gets the same named mode, or else copies of the folder's modes.
Status CopyViewSettingsTo(const TMailFolder& folder, TMailFolder& target, TConfigDB& config);

}
