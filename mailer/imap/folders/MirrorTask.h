#pragma once

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// A task in the selected mailbox of one of an account's folders. The session keeps the account alive.
class MirrorTask : public TImapSelectFolderTask {
protected:
    MirrorTask(Traits traits, ImapAccount& account, Mirror mirror, Validity validity = Validity::Required)
        : TImapSelectFolderTask(traits, {mirror}, validity), account_(account), mirror_(std::move(mirror)) {}

    // Returns the other task if it is of this class and for the same folder, otherwise null.
    template <class Self>
    const Self* Sibling(const TImapCmdTask& other) const {
        const auto* sibling = dynamic_cast<const Self*>(&other);
        return sibling && other.Mailboxes() == Mailboxes() ? sibling : nullptr;
    }

    ImapAccount& account_;
    const Mirror mirror_;
};

// A short task that keeps no state and is safe to repeat as a whole.
class SimpleMirrorTask final : public MirrorTask {
public:
    using Work = std::function<Status(TImapThread&)>;

    SimpleMirrorTask(Traits traits, ImapAccount& account, Mirror mirror, State state, Work work)
        : MirrorTask(traits, account, std::move(mirror)), state_(state), work_(std::move(work)) {}

private:
    Status OnFolderSelected(TImapThread& connection) override {
        SetProgressState(state_);
        return work_(connection);
    }

    const State state_;
    const Work work_;
};

}
