#pragma once

#include <optional>

#include "core/base/Result.h"

// Rearranging accounts and folders in the tree. An account is given as its root folder.
namespace mailer {

class TMailFolder;

enum class DropMode {
    Beside, // The moved row takes the target's place.
    Into,   // It becomes the target's last child.
};

struct FolderDrop {
    TMailFolder* target;
    DropMode mode;
};

// Folders stay within their account, and standard and server folders under their parent.
bool CanDrop(const TMailFolder& moved, FolderDrop drop);
Status Drop(TMailFolder& moved, FolderDrop drop);

enum class MoveDirection { Up, Down, In, Out };
// Returns the drop that moves a row one step, or nothing if it cannot move that way.
std::optional<FolderDrop> DropForStep(const TMailFolder& moved, MoveDirection direction);

}
