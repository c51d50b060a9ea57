#pragma once

#include <QObject>

#include "core/platform/RequestQueue.h"

namespace mailer {

// The main thread's request queue, served by Qt's event loop.
class MainThread final : public QObject {
    Q_OBJECT
public:
    MainThread();
    ~MainThread() override;

    platform::RequestQueue& Queue() { return queue_; }
    // Takes no more requests and ends every wait for one; the shutdown calls it before it waits for threads.
    void Close() { queue_.Close(); }

protected:
    bool event(QEvent* event) override;

private:
    platform::RequestQueue queue_;
};

}
