/*
 * Gives IMAP folders a message list that builds on the ordinary folder list and has the
 * ImapService update the folder. Activating the list requests the contents and enters the folder
 * among those shown, deactivating takes it out again, and a refresh requests the contents
 * thoroughly. Changes then arrive through ProcessChange.
 */
#include "imap/ui/FolderHolder.h"

#include "imap/folders/ImapService.h"
#include "msglist/model/Holders.h"
#include "ui/shell/Interfaces.h"

namespace mailer::imap {

namespace {

using namespace msglist;

class TImapFolderMsgListHolder final : public TFolderMsgListHolder {
public:
    TImapFolderMsgListHolder(TMLHolders& registry, const HolderSource& source, const Interfaces& interfaces)
        : TFolderMsgListHolder(registry, source), interfaces_(interfaces) {}

    // An empty list does not mean "no messages" while the server is being asked.
    bool IsFilled() const override {
        const TMailFolder* folder = GetFolder();
        return TFolderMsgListHolder::IsFilled() &&
               !(GetEntries().empty() && folder && folder->Handle()->IsLoading());
    }
    void Refresh() override {
        Synchronise(true);
        TFolderMsgListHolder::Refresh();
    }
    void ProcessChange(const FolderChange& change) override {
        TFolderMsgListHolder::ProcessChange(change);
        // IsFilled depends on whether the folder is loading, so its answer can change although no
        // message has come or gone.
        if (change.loading && UsesFolder(change.folder)) NotifyLoadState();
    }

private:
    Test GetTest() const override {
        return {.exclude = TFolderMsgListHolder::GetTest().exclude | MessageFlag::GoneFromServer};
    }
    void Activate() override {
        Synchronise(false);
        // Deactivate has to undo this with the same folder. Both need at least one source folder.
        if (auto* service = interfaces_.Find<ImapService>()) service->Shown().Add(GetSourceFolders().front());
        TFolderMsgListHolder::Activate();
    }
    void Deactivate() override {
        if (auto* service = interfaces_.Find<ImapService>())
            service->Shown().Remove(GetSourceFolders().front());
        TFolderMsgListHolder::Deactivate();
    }
    // Does nothing without the service or without a folder, so the list still shows the local
    // copy.
    void Synchronise(bool thoroughly) const {
        if (auto* service = interfaces_.Find<ImapService>(); service && GetFolder())
            service->RequestFolderContents(*GetFolder()->Handle(), thoroughly);
    }

    const Interfaces& interfaces_;
};

}

void RegisterFolderHolders(const Interfaces& interfaces) {
    auto* holders = interfaces.Find<TMLHolders>();
    if (!holders) return;
    // The lambda and the lists it makes hold `interfaces` by reference, so it must outlive them.
    const auto create = [&interfaces](TMLHolders& registry, const HolderSource& source) {
        return std::make_shared<TImapFolderMsgListHolder>(registry, source, interfaces);
    };
    holders->RegisterMsgListHolderClass({HolderKind::ImapFolder, create, &TMailFolder::IsImap});
}

}
