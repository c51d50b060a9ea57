#pragma once

#include <QCache>
#include <QImage>
#include <QObject>
#include <functional>

#include "addrbook/AddressBook.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"

namespace mailer::addrbook {

// Reads and scales contact photos on a thread, and keeps the most recently shown ones. Main thread only.
class PhotoCache final : public QObject {
public:
    // `arrived` is called when a photo that Find did not have is ready.
    PhotoCache(QSize size, std::function<void()> arrived);

    // Returns a null image while the photo is being read, and if there is none or it is unreadable.
    QImage Find(const Contact& contact);

private:
    static constexpr int kKeptPhotos = 128;

    const QSize size_;
    const std::function<void()> arrived_;
    QCache<QString, QImage> photos_{kKeptPhotos};
    platform::RequestQueue queue_;
    platform::Thread thread_;
};

}
