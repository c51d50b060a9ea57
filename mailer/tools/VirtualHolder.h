#pragma once

#include "filters/conditions/MsgSource.h"
#include "msglist/model/HolderRegistry.h"
#include "tools/MessageSearch.h"

namespace mailer {
class FolderJobs;
class MailActions;
}

namespace mailer::tools {

// Keeps the lists and counters of all virtual folders up to date, and registers their folder jobs. All
// arguments must outlive it. Main thread only.
class VirtualFolderLists {
public:
    VirtualFolderLists(msglist::TMLHolders& holders, const filters::SourceContext& context, FolderJobs& jobs,
                       MailActions& actions, ServerSearch searchServer = {});

    // Starts reading, in the background, the virtual folders that are not being followed yet. From now on
    // this also happens for new ones.
    void FollowAll();
    // Writes what the next run needs to list the folders without testing their messages again. Call it when
    // no thread changes mail any more.
    void SaveStates() const;

private:
    msglist::TMLHolders& holders_;
    EventWatcher watcher_;
};

}
