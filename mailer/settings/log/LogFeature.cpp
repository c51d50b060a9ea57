/*
 * Opens the log window for the selected account, either by the command or through the
 * AccountLogViewer interface it provides to others. There is at most one window, reused for
 * whichever account is asked for. Changes of the selection update the command, and the removal of
 * the account on show closes the window.
 */
#include "settings/log/LogFeature.h"

#include "settings/log/LogForm.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"

namespace mailer {

const Command<LogFeature> LogFeature::kCommands[] = {
    {"AccountViewLog"_id, &LogFeature::ViewLog, &LogFeature::HasAccount}};

LogFeature::LogFeature(Services& services)
    : services_(services),
      runner_(new CommandRunner<LogFeature>(*this, services.window.ListCommands(), kCommands)),
      offer_(services.interfaces.Provide<AccountLogViewer>(*this)),
      stateWatcher_(services.selection.stateChanged.Watch([this] { UpdateCommands(); })),
      removalWatcher_(services.accountRemoving.Watch([this](TUser& account) {
          if (window_ && window_->Account() == &account) HideLogViewer();
      })) {
    UpdateCommands();
}

LogFeature::~LogFeature() { delete window_; }

bool LogFeature::HasAccount(NameId) const { return bool(services_.selection.Account()); }

void LogFeature::UpdateCommands() {
    services_.window.ListCommands().SetVisible({"AccountViewLog"_id}, HasAccount({}));
    runner_->UpdateEnabled();
}

void LogFeature::ViewLog(TProperty&) {
    if (const Ref<TUser> account = services_.selection.Account())
        ShowLogViewer(*account, &services_.window.Widget());
}

void LogFeature::ShowLogViewer(TUser& account, QWidget* owner) {
    // Keeps the account alive through the unlocking and until the window takes its own reference.
    const Ref<TUser> kept(&account);
    if (!UnlockAccount(account, owner)) return;
    if (!IsLogViewerVisible()) {
        delete window_; // It was closed a moment ago.
        window_ = new TLogForm(services_);
        window_->setAttribute(Qt::WA_DeleteOnClose);
    }
    // Clears only the minimized state, so a maximized window comes back maximized.
    window_->setWindowState(window_->windowState() & ~Qt::WindowMinimized);
    window_->show();
    window_->raise();
    window_->activateWindow();
    PassKeysTo(*window_);
    // Asking again for the account on show leaves its text and scroll position alone.
    if (window_->Account() != &account) window_->LoadAccountLog(kept);
}

bool LogFeature::IsLogViewerVisible() const { return window_ && window_->isVisible(); }

void LogFeature::HideLogViewer() {
    if (window_) window_->close();
}

}
