#include "app/desktop/TokenWatch.h"

#include <QApplication>
#include <QEvent>
#include <QWindow>
#include <algorithm>

#include "app/desktop/TextNames.h"
#include "app/desktop/TrayFeature.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "crypto/tokens/Tokens.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

TokenWatch::TokenWatch(Services& services, std::string serial, std::function<void()> end)
    : services_(services),
      serial_(std::move(serial)),
      end_(std::move(end)),
      offer_(services.interfaces.Provide(*this)),
      thread_("token watch", [this](std::stop_token stop) { Watch(stop); }) {}

void TokenWatch::Watch(const std::stop_token& stop) {
    constexpr std::chrono::milliseconds kInterval{1000};
    constexpr int kMisses = 3; // A driver may lose a token for a moment.
    platform::RequestQueue& mainQueue = services_.mainQueue;
    for (int misses = 0; platform::PauseFor(kInterval, stop);) {
        misses = tokens::IsPresent(serial_) ? 0 : misses + 1;
        if (misses < kMisses) continue;
        mainQueue.Call([this] { Hide(); }, stop);
        while (!tokens::IsPresent(serial_)) {
            const std::optional<bool> exits = mainQueue.Call([this] { return AsksToExit(); }, stop);
            if (!exits) return;
            if (!*exits) continue;
            mainQueue.Post([end = end_] { end(); });
            return;
        }
        mainQueue.Call([this] { ShowAgain(); }, stop);
        misses = 0;
    }
}

void TokenWatch::Hide() {
    isAway_ = true;
    while (QWidget* popup = QApplication::activePopupWidget()) popup->close();
    // They return in the same order: the main window at the back, and the active one with its owners in
    // front.
    std::vector<QWidget*> windows = {&services_.window.Widget()}, front;
    for (QWidget* each = QApplication::activeWindow(); each; each = each->parentWidget())
        if (each->isWindow() && each != windows.front()) front.insert(front.begin(), each);
    for (QWidget* each : QApplication::topLevelWidgets())
        if (each != windows.front() && !std::ranges::count(front, each)) windows.push_back(each);
    windows.insert(windows.end(), front.begin(), front.end());
    for (QWidget* window : windows)
        if (window->isVisible()) HideWindow(*window);
    qApp->installEventFilter(this);
    services_.interfaces.Get<TrayFeature>().UpdateTray();
}

// Hiding the widget itself would end a dialog as if it had been cancelled.
void TokenWatch::HideWindow(QWidget& window) {
    if (!window.windowHandle()) return;
    window.windowHandle()->hide();
    // Qt sets this again if the program closes the window meanwhile.
    window.setAttribute(Qt::WA_WState_ExplicitShowHide, false);
    hidden_.emplace_back(&window);
}

// Windows that open meanwhile, such as notices and reminders, wait for the token too.
bool TokenWatch::eventFilter(QObject* watched, QEvent* event) {
    auto* window = event->type() == QEvent::Show ? qobject_cast<QWidget*>(watched) : nullptr;
    if (!window || !window->isWindow() || std::exchange(isAsking_, false)) return false;
    window->setAttribute(Qt::WA_DontShowOnScreen);
    const auto hide = [this, opened = QPointer(window)] {
        if (!opened) return;
        opened->setAttribute(Qt::WA_DontShowOnScreen, false);
        if (opened->isVisible()) HideWindow(*opened);
    };
    QMetaObject::invokeMethod(this, hide, Qt::QueuedConnection);
    return false;
}

bool TokenWatch::AsksToExit() {
    isAsking_ = true; // The next window is the question.
    return ShowConfirmation(nullptr, {.text = GetLng(NamedText::TokenUnplugged),
                                      .buttons = Buttons::YesNo,
                                      .icon = PromptIcon::Warning,
                                      .preset = Answer::No}) == Answer::Yes;
}

void TokenWatch::ShowAgain() {
    qApp->removeEventFilter(this);
    isAway_ = false;
    for (const QPointer<QWidget>& window : std::exchange(hidden_, {})) {
        if (!window || !window->windowHandle() || window->testAttribute(Qt::WA_WState_ExplicitShowHide))
            continue;
        window->windowHandle()->show();
        window->setAttribute(Qt::WA_WState_ExplicitShowHide);
    }
    services_.interfaces.Get<TrayFeature>().UpdateTray();
}

}
