#pragma once

#include <QObject>
#include <QPointer>
#include <memory>
#include <vector>

#include "core/platform/Thread.h"
#include "ui/shell/Services.h"

class QMessageBox;

namespace mailer {

// Hides the program while the token that opened the data folder is unplugged, and asks whether to exit. Main
// thread only.
class TokenWatch final : private QObject {
public:
    // `end` saves what is open and exits the program.
    TokenWatch(Services& services, std::string serial, std::function<void()> end);
    ~TokenWatch() override;

    // Lets the token be unplugged from now on.
    void Stop() { thread_.RequestStop(); }

    static bool IsTokenAway(const Services& services) {
        const auto* watch = services.interfaces.Find<TokenWatch>();
        return watch && watch->isAway_;
    }

private:
    void Watch(const std::stop_token& stop);
    void Hide();
    void ShowAgain();
    void AskToExit();
    void HideWindow(QWidget& window);
    bool eventFilter(QObject* watched, QEvent* event) override;

    Services& services_;
    const std::string serial_;
    const std::function<void()> end_;
    bool isAway_ = false;
    std::unique_ptr<QMessageBox> question_;
    std::vector<QPointer<QWidget>> hidden_;
    Interfaces::Offer offer_;
    platform::Thread thread_; // It is joined before the other members are destroyed.
};

}
