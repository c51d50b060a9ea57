#include "app/EndSignals.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

namespace mailer {
namespace {

constexpr int kSignals[] = {SIGTERM, SIGINT, SIGHUP};

// A signal handler may do little more than write a byte.
int doorbell[2] = {-1, -1};

void Ring(int) {
    const int reason = errno;
    [[maybe_unused]] const ssize_t written = ::write(doorbell[1], "", 1);
    errno = reason;
}

}

EndSignals::EndSignals(std::function<void()> end) {
    if (::pipe2(doorbell, O_CLOEXEC | O_NONBLOCK) != 0) return; // signals keep their usual effect
    arrival_ = std::make_unique<QSocketNotifier>(doorbell[0], QSocketNotifier::Read);
    QObject::connect(arrival_.get(), &QSocketNotifier::activated, arrival_.get(), [end = std::move(end)] {
        char rings[16];
        while (::read(doorbell[0], rings, sizeof rings) > 0) {
        }
        end();
    });
    struct sigaction action{};
    action.sa_handler = Ring;
    action.sa_flags = SA_RESTART;
    for (const int signal : kSignals) ::sigaction(signal, &action, nullptr);
}

EndSignals::~EndSignals() {
    if (!arrival_) return;
    for (const int signal : kSignals) std::signal(signal, SIG_DFL);
    arrival_.reset();
    for (int& end : doorbell) ::close(std::exchange(end, -1));
}

}
