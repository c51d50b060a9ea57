#include "net/transfer/ServerOutbox.h"

#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "net/transfer/TextNames.h"
#include "store/folders/FolderHandle.h"
#include "store/tracking/ServerMoves.h"

namespace mailer {

namespace {

// Long enough to replace a dead connection. The server for sending mail is connected meanwhile, and most of
// them hang up after five minutes.
constexpr std::chrono::minutes kLongestWait(2);
// Before a server that is busy is asked for the last time.
constexpr std::chrono::seconds kLongestPause(8);

}

Status ListServerOutbox(const FolderHandle& outbox, std::stop_token stop) {
    if (!outbox.IsServerFolder()) return {};
    const platform::TimeLimit limit(kLongestWait, stop);
    Status listed = ListServerMoves(outbox.Account(), limit.Token(), &outbox);
    // Servers that are busy usually answer a moment later.
    for (std::chrono::seconds pause(1); !listed && listed.error().kind == ErrorKind::Busy; pause *= 2) {
        if (pause > kLongestPause || !platform::PauseFor(pause, limit.Token())) break;
        listed = ListServerMoves(outbox.Account(), limit.Token(), &outbox);
    }
    if (listed) return {};
    if (stop.stop_requested()) return Error(ErrorKind::Cancelled, GetLng(NamedText::SendOutboxAway));
    if (limit.Token().stop_requested()) return Error(ErrorKind::Busy, GetLng(NamedText::SendOutboxAway));
    // Only a refused password must not be tried again, because that would ask the user each time.
    return Error(listed.error().kind == ErrorKind::WrongKey ? ErrorKind::WrongKey : ErrorKind::Busy,
                 FormatText(NamedText::SendOutboxNotListed, listed.error().text), listed.error().detail);
}

}
