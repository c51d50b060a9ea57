#include "net/transfer/Recognition.h"

namespace mailer {

Recognition Recognise(const FetchedMessage& message) {
    using enum FetchedMessage::Deletion;
    using Copy = FetchedMessage::Copy;
    // A deleted copy alone proves nothing: the user may have kept another one that is lost now.
    const bool repeatsDeletion =
        !message.isWantedAgain &&
        (message.unconfirmed == OfThis || (message.unconfirmed == Unknown && message.copy != Copy::None));
    if (message.copy == Copy::Kept) return {Recognition::Kind::Copy, repeatsDeletion};
    // The whole text counts for more than a header that the server may have changed.
    const bool isDeleted = repeatsDeletion || (message.hasReusedId && message.copy == Copy::Deleted);
    return {isDeleted ? Recognition::Kind::Deleted : Recognition::Kind::New, repeatsDeletion};
}

}
