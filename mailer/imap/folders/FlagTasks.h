#pragma once

#include "imap/folders/MirrorTask.h"

namespace mailer::imap {

// Sends the pending changes of the selected folder in order. A change leaves the queue only when the server
// has answered; one that it refuses is undone locally and reported to the user. Before each change,
// `mustPause` may end the work for now.
Status SendPendingChanges(TImapThread& connection, ImapAccount& account, const Mirror& mirror,
                          const std::function<bool()>& mustPause = {});

// Does that as a task. Setting flags is safe to repeat, and each change carries its own UIDVALIDITY.
class TImapSetFlagsTask final : public MirrorTask {
public:
    // `first` is the first pending change.
    TImapSetFlagsTask(ImapAccount& account, Mirror mirror, const PendingChange& first);
    bool Covers(const TImapCmdTask& newer) const override { return Sibling<TImapSetFlagsTask>(newer); }

private:
    Status OnFolderSelected(TImapThread& connection) override;
};

}
