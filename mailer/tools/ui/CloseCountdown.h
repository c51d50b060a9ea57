#pragma once

#include <QDialog>
#include <QTimer>
#include <functional>

namespace mailer::tools {

// Closes the window of an unattended run after a while. A click, a key or the mouse wheel in the window stops
// the countdown, so the user can read the results.
class CloseCountdown final : public QObject {
public:
    // `show` is called each second with the seconds that are left, and with 0 when the user has stopped it.
    CloseCountdown(QDialog& window, std::function<void(int secondsLeft)> show);

    void Start();

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void CountDown();

    QDialog& window_;
    const std::function<void(int)> show_;
    int secondsLeft_ = 15;
    QTimer timer_;
};

}
