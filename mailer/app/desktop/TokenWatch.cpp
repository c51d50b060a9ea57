#include "app/desktop/TokenWatch.h"

#include <QApplication>
#include <QEvent>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>
#include <algorithm>

#include "app/desktop/TextNames.h"
#include "app/desktop/TrayFeature.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "crypto/tokens/Tokens.h"
#include "ui/base/Lng.h"
#include "ui/base/OffScreen.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

constexpr std::chrono::milliseconds kInterval{1000};

}

TokenWatch::TokenWatch(Services& services, std::string serial, std::function<void()> end)
    : services_(services),
      serial_(std::move(serial)),
      end_(std::move(end)),
      offer_(services.interfaces.Provide(*this)),
      thread_("token watch", [this](std::stop_token stop) { Watch(stop); }) {}

TokenWatch::~TokenWatch() = default;

void TokenWatch::Watch(const std::stop_token& stop) {
    constexpr int kMisses = 3; // A driver may lose a token for a moment.
    for (int misses = 0; platform::PauseFor(kInterval, stop);) {
        const bool wasAway = misses >= kMisses;
        misses =
            tokens::IsPresent({.serial = serial_, .label = {}}, stop) ? 0 : std::min(misses + 1, kMisses);
        const bool isAway = misses >= kMisses;
        if (isAway == wasAway || stop.stop_requested()) continue;
        // Not by a call that waits: another dialog may be open in a nested event loop.
        QMetaObject::invokeMethod(
            this, [this, isAway] { isAway ? Hide() : ShowAgain(); }, Qt::QueuedConnection);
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
    AskToExit();
}

void TokenWatch::HideWindow(QWidget& window) {
    if (!window.windowHandle()) return;
    TakeOffScreen(window);
    hidden_.emplace_back(&window);
}

// Windows that open meanwhile, such as notices and reminders, wait for the token too.
bool TokenWatch::eventFilter(QObject* watched, QEvent* event) {
    auto* window = event->type() == QEvent::Show ? qobject_cast<QWidget*>(watched) : nullptr;
    if (!window || !window->isWindow() || window == question_.get()) return false;
    const Qt::WindowModality modality = window->windowModality();
    window->setWindowModality(Qt::NonModal); // It would block the question.
    window->setAttribute(Qt::WA_DontShowOnScreen);
    const auto hide = [this, opened = QPointer(window), modality] {
        if (!opened) return;
        if (opened->isVisible()) HideWindow(*opened);
        opened->setWindowModality(modality);
        // Wayland closes a dialog together with the one that it belongs to.
        if (QWindow* handle = opened->windowHandle();
            handle && question_ && handle->transientParent() == question_->windowHandle())
            handle->setTransientParent(services_.window.Widget().windowHandle());
        opened->setAttribute(Qt::WA_DontShowOnScreen, false);
    };
    QMetaObject::invokeMethod(this, hide, Qt::QueuedConnection);
    return false;
}

// Other questions may open meanwhile, hidden, and would keep a question with an event loop of its own from
// returning. They may also have this one as their owner, so it is never deleted.
void TokenWatch::AskToExit() {
    if (!isAway_) return;
    if (!question_) {
        question_ = std::make_unique<QMessageBox>(QMessageBox::Warning, OwnerCaption(nullptr),
                                                  Lng(NamedText::TokenUnplugged));
        question_->setObjectName("TokenUnplugged");
        question_->setTextFormat(Qt::PlainText);
        question_->setWindowModality(Qt::ApplicationModal);
        auto* yes = question_->addButton(Lng(Text::YesButton), QMessageBox::YesRole);
        auto* no = question_->addButton(Lng(Text::NoButton), QMessageBox::NoRole);
        yes->setObjectName("b1");
        no->setObjectName("b2");
        question_->setDefaultButton(no);
        question_->setEscapeButton(no);
        connect(question_.get(), &QDialog::finished, this, [this, yes] {
            if (question_->clickedButton() == yes)
                services_.mainQueue.Post([end = end_] { end(); });
            else // The token may have been plugged in just now.
                QTimer::singleShot(2 * kInterval, this, [this] { AskToExit(); });
        });
    }
    question_->show();
}

void TokenWatch::ShowAgain() {
    qApp->removeEventFilter(this);
    isAway_ = false;
    if (question_) question_->hide();
    for (const QPointer<QWidget>& window : std::exchange(hidden_, {})) {
        if (!window || !window->windowHandle() || window->isHidden() || window->isVisible()) continue;
        window->windowHandle()->show();
        window->setAttribute(Qt::WA_WState_ExplicitShowHide);
    }
    services_.interfaces.Get<TrayFeature>().UpdateTray();
}

}
