#pragma once

#include <QObject>
#include <QTimer>
#include <memory>
#include <string>
#include <string_view>

#include "ui/shell/Notifier.h"
#include "viewer/downloads/DownloadManager.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::viewer {

// Owns the program's download manager, which is created on first use. Find it through Services::interfaces.
// Main thread only.
class RemotePictures {
public:
    explicit RemotePictures(Services& services);

    Services& GetServices() const { return services_; }
    TDLManager& Downloads();
    // Returns null if no picture has been asked for yet.
    TDLManager* DownloadsIfStarted() const { return downloads_.get(); }

    // Stores changed rules and applies them to the blocked pictures. What the user has just decided with the
    // rule `edited` also holds if the mode ignores rules. A failure is shown to the user.
    void StoreRules(QWidget* owner, const TImgDlRule* edited = nullptr);

    Notifier<> arrived;
    // The blocked pictures or the rules have changed. It is reported from the event loop.
    Notifier<> changed;

private:
    Services& services_;
    QTimer changeTimer_;
    std::unique_ptr<TDLManager> downloads_;
};

// Returns the scheme, host and port of an address, without a leading "http://".
std::string SiteOf(std::string_view url);

}
