/*
 * Owns the download manager and turns its callbacks into events to watch. The manager is created
 * on first use, with the shared network access if there is one and otherwise with one made from
 * the services. Changes to the blocked pictures go through a zero timer, which merges a burst of
 * them into one notification from the event loop.
 */
#include "viewer/remote/RemotePictures.h"

#include "net/http/HttpUrl.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"

namespace mailer::viewer {

RemotePictures::RemotePictures(Services& services) : services_(services) {
    changeTimer_.setSingleShot(true);
    QObject::connect(&changeTimer_, &QTimer::timeout, [this] { changed.Notify(); });
}

TDLManager& RemotePictures::Downloads() {
    if (downloads_) return *downloads_;
    NetworkAccess access{.settings = &services_.settings, .secrets = &services_.secrets};
    if (const auto* shared = services_.interfaces.Find<NetworkAccess>()) access = *shared;
    // A sender must not be able to raise certificate questions, so unknown certificates are refused.
    access.trust = nullptr;
    downloads_ = std::make_unique<TDLManager>(services_.files, services_.dataFolder, services_.clock,
                                              services_.mainQueue, std::move(access));
    downloads_->onArrived = [this] { arrived.Notify(); };
    downloads_->onBlockedChanged = [this] { changeTimer_.start(0); };
    return *downloads_;
}

void RemotePictures::StoreRules(QWidget* owner, const TImgDlRule* edited) {
    // The waiting pictures are rechecked against the current rules even if saving then fails.
    Downloads().RecheckWaiting();
    if (edited) Downloads().ApplyRule(*edited);
    if (const Status saved = Downloads().Rules().Save(); !saved) ShowError(owner, saved.error());
}

// Gives the origin for a secure address, the authority alone for a plain one, and text that cannot
// be parsed unchanged.
std::string SiteOf(std::string_view url) {
    const std::optional<net::HttpUrl> parsed = net::HttpUrl::Parse(url);
    return !parsed ? std::string(url) : parsed->isSecure ? parsed->Origin() : parsed->Authority();
}

}
