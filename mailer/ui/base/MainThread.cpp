/*
 * Wakes the main thread for queued requests: the queue's wake-up posts an event to this object,
 * and handling that event drains the queue.
 */
#include "ui/base/MainThread.h"

#include <QCoreApplication>
#include <QEvent>

namespace mailer {

namespace {

const QEvent::Type kServe = static_cast<QEvent::Type>(QEvent::registerEventType());

}

MainThread::MainThread() {
    queue_.SetWakeUp([this] { QCoreApplication::postEvent(this, new QEvent(kServe)); });
    queue_.Drain(); // makes this thread the queue's own
}

MainThread::~MainThread() {
    // The wake-up captures this object, so it goes first.
    queue_.SetWakeUp(nullptr);
    queue_.Close();
}

bool MainThread::event(QEvent* event) {
    if (event->type() != kServe) return QObject::event(event);
    queue_.Drain();
    return true;
}

}
