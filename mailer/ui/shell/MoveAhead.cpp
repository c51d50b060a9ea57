#include "ui/shell/MoveAhead.h"

#include <QWidget>

#include "core/FileNames.h"
#include "core/Texts.h"
#include "store/folders/MailStore.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"
#include "ui/shell/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

std::vector<CopiesAhead::Move> BasesToMove(const TMailFolder& folder, const TMailFolder& newParent,
                                           const fs::path& chosen) {
    const fs::path home = newParent.Account().GetHomeDir();
    const bool changesAccount = &newParent.Account() != &folder.Account();
    std::vector<const TMailFolder*> all{&folder};
    for (std::size_t i = 0; changesAccount && i < all.size(); ++i)
        for (const TMailFolder* below : std::vector(all[i]->Subfolders())) all.push_back(below);
    std::vector<CopiesAhead::Move> moves;
    for (const TMailFolder* each : all) {
        if (!each->Handle()->HasBase()) continue;
        const fs::path from = each->Handle()->BaseFile().parent_path();
        const bool wasChosen = !each->Get(FolderProperty::BaseFolder).empty();
        std::error_code ignored;
        if (each == &folder && (wasChosen || !chosen.empty())) {
            if (chosen.empty() || !fs::equivalent(from, chosen, ignored))
                moves.push_back({from, chosen.empty() ? home : chosen});
        } else if (changesAccount && !wasChosen && !AreOnSameDisk(from, home)) {
            moves.push_back({from, home});
        }
    }
    return moves;
}

std::vector<CopiesAhead::Move> FilesToMove(MailStore& store, const TUser& account, const fs::path& newHome) {
    std::vector<CopiesAhead::Move> moves;
    for (const TMailFolder* folder : store.Folders(account).All())
        if (folder->Handle()->HasBase() && folder->Get(FolderProperty::BaseFolder).empty())
            moves.push_back({folder->Handle()->BaseFile().parent_path(), newHome});
    const fs::path attachments = account.GetAttachmentDir();
    // From elsewhere, the user's own files do not move along.
    if (LiesIn(account.GetHomeDir(), attachments) && LiesIn(account.Context().dataFolder, attachments))
        moves.push_back({attachments, newHome, true});
    return moves;
}

bool CopyAhead(Services& services, QWidget* owner, const std::vector<CopiesAhead::Move>& moves,
               std::function<void(std::shared_ptr<CopiesAhead>)> done) {
    const auto copies = std::make_shared<CopiesAhead>(services.store.Context(), moves);
    if (!copies->IsWorthwhile()) return false;
    owner->setEnabled(false); // This would also disable a progress window that exists already.
    const TTaskExecProcessor progress(owner);
    progress.Updater()->NotifyText(Progress::Text, GetLng(NamedText::CopyingToNewPlace));
    const auto work = [copies, updater = progress.Updater()](std::stop_token stop) {
        return copies->Make([&](std::uint64_t copied, std::uint64_t total) {
            updater->Notify(Progress::Maximum, std::int64_t(total));
            updater->Notify(Progress::Position, std::int64_t(copied));
            return !stop.stop_requested() && !updater->CheckStop();
        });
    };
    RunInBackground(services.executor, owner, work,
                    [owner, copies, progress, done = std::move(done)](const Status& made) {
                        progress.Finish();
                        owner->setEnabled(true);
                        if (made) return done(copies);
                        if (made.error().kind != ErrorKind::Cancelled) ShowError(owner, made.error());
                    });
    return true;
}

}
