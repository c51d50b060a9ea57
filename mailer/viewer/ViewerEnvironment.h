#pragma once

#include <memory>
#include <vector>

#include "message/content/ContentLoader.h"
#include "ui/shell/Notifier.h"
#include "ui/shell/Services.h"
#include "viewer/attachments/AttachmentActions.h"
#include "viewer/remote/RemotePictures.h"

namespace mailer::viewer {

class SmileySets;
class TMsgViewFrame;

// What all viewer frames share. Other features find it through Services::interfaces. Main thread only.
class ViewerEnvironment {
public:
    explicit ViewerEnvironment(Services& itsServices)
        : services(itsServices), pictures(itsServices), attachments(itsServices) {}

    // The sets are loaded on first use.
    const std::shared_ptr<const SmileySets>& Smileys();
    // Call this after smiley sets, viewer profiles or header items were edited. Frames follow the settings by
    // themselves.
    void ReloadAll();
    // Returns what loading a message of this account needs. Without an account, no file is ever looked up.
    ContentHelp HelpFor(const TUser* account) const;

    Services& services;
    RemotePictures pictures;
    AttachmentActions attachments;

    // A feature that adds commands to frames serves those that exist and watches for new ones. It ends with
    // the frame's QObject::destroyed.
    std::vector<TMsgViewFrame*> frames;
    Notifier<TMsgViewFrame&> frameCreated;

private:
    std::shared_ptr<const SmileySets> smileys_;
};

}
