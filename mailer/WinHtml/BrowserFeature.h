#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QTimer>

#include "WinHtml/BrowserEngine.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"
#include "viewer/parts/PartViewer.h"

namespace mailer::winhtml {

// Loads the engine's library, which is never unloaded. Returns null if it is not in this folder or cannot be
// loaded. The engine ends the process if its sandbox cannot start.
std::unique_ptr<BrowserEngine> LoadBrowserEngine(const QString& folder);

// Offers the browser engine for HTML parts. It costs nothing until the first of them is shown. The own
// renderer shows that one, and any others until the engine has been started, for which it waits until the
// user pauses.
class BrowserFeature final : public QObject, public Feature, private viewer::BrowserViewers {
public:
    explicit BrowserFeature(Services& services);

private:
    std::unique_ptr<viewer::TMsgPartViewer> CreateViewer(viewer::PartViewerHost& host) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void Prepare();
    void StartWhenIdle();

    Services& services_;
    bool hasTried_ = false, isLoaded_ = false;
    QString folder_; // of the engine's library
    QElapsedTimer sinceInput_;
    QTimer idleTimer_;
    std::unique_ptr<BrowserEngine> engine_;
    const Interfaces::Offer offer_;
};

}
