/*
 * Connects the mail store to the event loop: changes start a delayed save, and log errors and
 * warnings sound a beep if the settings ask for it.
 */
#include "app/StoreFeature.h"

#include <QApplication>
#include <atomic>

#include "core/Log.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

constexpr std::chrono::seconds kSaveDelay{2};

}

StoreFeature::StoreFeature(Services& services) : store_(services.store) {
    backupOffer_ = services.interfaces.Provide(backupSources_);
    saveTimer_.setSingleShot(true);
    QObject::connect(&saveTimer_, &QTimer::timeout, [this] { store_.Save(); });
    store_.SetChangeCallback([this] {
        // A running timer is not restarted, so steady changes cannot put off the save.
        if (!saveTimer_.isActive()) saveTimer_.start(kSaveDelay);
    });
    logWatcher_ = store_.Changes().Watch([&settings = services.settings](const FolderChange& change) {
        if (change.logError && settings.Get<"LogBeepOnError">()) QApplication::beep();
    });
    // A burst of warnings beeps once.
    warningWatcher_ =
        WatchEvents({}, [&settings = services.settings,
                         isPending = std::make_shared<std::atomic<bool>>()](const TLogEvent& event) {
            // The flag is raised last, only when a beep will really be queued. Otherwise nothing
            // would lower it again.
            if (event.level != LogLevel::Warning || !settings.Get<"LogBeepOnWarning">() ||
                isPending->exchange(true))
                return;
            // The beep runs in the application's thread. The queued call shares ownership of the
            // flag, so it can outlive the watcher.
            QMetaObject::invokeMethod(
                qApp,
                [isPending] {
                    *isPending = false;
                    QApplication::beep();
                },
                Qt::QueuedConnection);
        });
}

// The callback uses this object's timer, and the store can live longer.
StoreFeature::~StoreFeature() { store_.SetChangeCallback({}); }

}
