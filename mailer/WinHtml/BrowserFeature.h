#pragma once

#include "WinHtml/BrowserEngine.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"
#include "viewer/parts/PartViewer.h"

namespace mailer::winhtml {

// Loads the engine's library, which is never unloaded. Returns null if it is not in this folder or cannot be
// loaded. The engine ends the process if its sandbox cannot start.
std::unique_ptr<BrowserEngine> LoadBrowserEngine(const QString& folder);

// Offers the browser engine for HTML parts. It costs nothing until the first of them is shown.
class BrowserFeature final : public Feature, private viewer::BrowserViewers {
public:
    explicit BrowserFeature(Services& services)
        : offer_(services.interfaces.Provide<viewer::BrowserViewers>(*this)) {}

private:
    std::unique_ptr<viewer::TMsgPartViewer> CreateViewer(viewer::PartViewerHost& host) override;

    bool hasTried_ = false;
    std::unique_ptr<BrowserEngine> engine_;
    const Interfaces::Offer offer_;
};

}
