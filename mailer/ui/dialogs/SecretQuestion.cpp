#include "ui/dialogs/SecretQuestion.h"

#include <QCoreApplication>
#include <QThread>
#include <condition_variable>
#include <mutex>

namespace mailer {

namespace {

struct Turn {
    std::mutex mutex; // guards isTaken
    std::condition_variable_any ended;
    bool isTaken = false;
};
// It is never destroyed, because a thread may still wait there when the process ends.
Turn& TheTurn() {
    static Turn& turn = *new Turn;
    return turn;
}

}

std::shared_ptr<void> BeginSecretQuestion(const std::stop_token& stop) {
    Turn& turn = TheTurn();
    if (QCoreApplication::instance() && QThread::currentThread() == QCoreApplication::instance()->thread())
        return {&turn, [](Turn*) {}};
    std::unique_lock lock(turn.mutex);
    if (!turn.ended.wait(lock, stop, [&] { return !turn.isTaken; })) return nullptr;
    turn.isTaken = true;
    return {&turn, [](Turn* taken) {
                const std::lock_guard again(taken->mutex);
                taken->isTaken = false;
                taken->ended.notify_one();
            }};
}

}
