#pragma once

#include "msglist/list/MessageListFrame.h"
#include "ui/controls/CommandTable.h"

namespace mailer::msglist {

// The commands of a window's own collection that concern the list of its folder.
class FolderViewCommands final {
public:
    FolderViewCommands(TMessageListFrame& frame, TPropertyCollection& commands);

private:
    void Browse(TProperty&);
    void Refresh(TProperty& command);
    void DistributeColumns(TProperty&);
    void NextTab(TProperty& direction);

    bool HasFolder(NameId) const;
    static const Command<FolderViewCommands> kCommands[];

    TMessageListFrame& frame_;
    CommandRunner<FolderViewCommands> runner_;
    EventWatcher watcher_;
};

}
