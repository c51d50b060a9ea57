#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "core/tasks/SmallTask.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

class TMailFolder;

// How folders reach the named actions ("store", "flag", "delete" ...) that change mail. The rooms above fill
// it in at the start; without them there are no actions, and nothing is changed.
//
// All calls are made on the main thread. Actions run elsewhere: they keep folder.Handle(), not the folder.
class FolderActions {
public:
    virtual ~FolderActions() = default;

    // The action of that name for this kind of folder (TMailFolder::GetActionKind); null when there is none.
    virtual std::shared_ptr<TSmallTask> Create(std::string_view, TMailFolder&) { return nullptr; }

    // Begin to work and come back at once; false when nothing was begun.
    virtual bool Flag(TMailFolder&, std::vector<MessageNumber>, std::uint32_t /*set*/,
                      std::uint32_t /*clear*/) {
        return false;
    }
    // By the folder's deletion settings, or by the alternative ones.
    virtual bool Delete(TMailFolder&, std::vector<MessageNumber>, bool /*alternative*/) { return false; }
    // Looks for new messages in the folder, on its server when it has one.
    virtual bool Scan(TMailFolder&) { return false; }
};

}
