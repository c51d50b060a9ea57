/*
 * Find answers at once from the cache, or queues the reading and decoding on a thread that starts
 * with the first request. The image is stored back on this object's thread, and `arrived_`
 * follows.
 */
#include "addrbook/ui/forms/PhotoCache.h"

#include "ui/base/Pictures.h"

namespace mailer::addrbook {

PhotoCache::PhotoCache(QSize size, std::function<void()> arrived)
    : size_(size), arrived_(std::move(arrived)) {}

QImage PhotoCache::Find(const Contact& contact) {
    if (!contact || !contact.book || !contact->HasPhoto()) return {};
    // The change number makes an edited contact miss the cache.
    const QString key = QString::fromStdString(contact.book->Id() + " " + std::to_string(contact->id) + " " +
                                               std::to_string(contact->changeNumber));
    if (const QImage* photo = photos_.object(key)) return *photo;
    // This null image keeps further calls from queuing the same photo while it is read.
    photos_.insert(key, new QImage);
    if (!thread_.Running())
        thread_ = platform::Thread("Contact photos", [this](std::stop_token stop) { queue_.Serve(stop); });
    queue_.Post([this, contact, key] {
        const std::string bytes = contact.book->GetPhoto(contact->id).ValueOr({});
        const QImage photo = DecodePicture(QByteArray::fromStdString(bytes), size_).ValueOr({});
        QMetaObject::invokeMethod(this, [this, key, photo] {
            photos_.insert(key, new QImage(photo));
            arrived_();
        });
    });
    return {};
}

}
