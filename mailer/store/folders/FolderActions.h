#pragma once

#include <memory>
#include <string_view>

#include "core/tasks/SmallTask.h"

namespace mailer {

class TMailFolder;

// How folders reach the named actions that change mail. store/actions installs the implementation at
// start-up; without it there are no actions. Main thread.
class FolderActions {
public:
    virtual ~FolderActions() = default;

    // Returns the action of that name for the folder's kind, or null if there is none.
    virtual std::shared_ptr<TSmallTask> Create(std::string_view, TMailFolder&) { return nullptr; }
};

}
