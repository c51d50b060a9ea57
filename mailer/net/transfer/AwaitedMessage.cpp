#include "net/transfer/AwaitedMessage.h"

#include <mutex>
#include <set>
#include <utility>

namespace mailer {

namespace {

struct Awaited {
    std::mutex mutex; // Guards messages.
    std::multiset<std::pair<std::uint32_t, MessageNumber>> messages;
};

Awaited& TheAwaited() {
    static Awaited* awaited = new Awaited; // Jobs may outlive static objects.
    return *awaited;
}

}

AwaitedMessage::AwaitedMessage(std::uint32_t outbox, MessageNumber number)
    : outbox_(outbox), number_(number) {
    Awaited& awaited = TheAwaited();
    const std::lock_guard lock(awaited.mutex);
    awaited.messages.emplace(outbox, number);
}

AwaitedMessage::~AwaitedMessage() {
    Awaited& awaited = TheAwaited();
    const std::lock_guard lock(awaited.mutex);
    awaited.messages.erase(awaited.messages.find({outbox_, number_}));
}

bool AwaitedMessage::Exists(std::uint32_t outbox, MessageNumber number) {
    Awaited& awaited = TheAwaited();
    const std::lock_guard lock(awaited.mutex);
    return awaited.messages.contains({outbox, number});
}

}
