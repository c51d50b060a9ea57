/*
 * Supplies what the viewer frames share, with the smiley sets loaded lazily and kept until
 * ReloadAll drops them.
 */
#include "viewer/ViewerEnvironment.h"

#include <QPointer>

#include "store/folders/MailStore.h"
#include "viewer/HeaderPane.h"
#include "viewer/Security.h"
#include "viewer/ViewFrame.h"
#include "viewer/pictures/SmileySets.h"

namespace mailer::viewer {

const std::shared_ptr<const SmileySets>& ViewerEnvironment::Smileys() {
    if (!smileys_) smileys_ = LoadSmileySets(services.settings, services.dataFolder);
    return smileys_;
}

void ViewerEnvironment::ReloadAll() {
    // Reset before the frames rebuild, so that the first one asking through Smileys loads the
    // edited sets.
    smileys_.reset();
    // Rebuilding may close or create frames, so the loop walks a copy and skips those gone
    // meanwhile.
    for (TMsgViewFrame* frame : std::vector<QPointer<TMsgViewFrame>>(frames.begin(), frames.end()))
        if (frame) {
            frame->RebuildParts();
            frame->Header().ShowMessage();
        }
}

ContentHelp ViewerEnvironment::HelpFor(const TUser* account) const {
    ContentHelp help;
    if (account)
        help.files =
            std::make_shared<AttachmentFolders>(services.store.Accounts(), *account, services.dataFolder);
    if (const auto* remote = services.interfaces.Find<std::shared_ptr<const RemoteParts>>())
        help.remote = *remote;
    if (const auto* engines = services.interfaces.Find<SecurityEngines>()) help.security = engines->decoder;
    return help;
}

}
