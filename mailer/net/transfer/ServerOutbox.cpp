#include "net/transfer/ServerOutbox.h"

#include "core/Texts.h"
#include "net/transfer/TextNames.h"
#include "store/folders/FolderHandle.h"
#include "store/tracking/ServerMoves.h"

namespace mailer {

Status ListServerOutbox(const FolderHandle& outbox, std::stop_token stop) {
    if (!outbox.IsServerFolder() || ListServerMoves(outbox.Account(), stop, &outbox)) return {};
    return Error(stop.stop_requested() ? ErrorKind::Cancelled : ErrorKind::Busy,
                 GetLng(NamedText::SendOutboxAway));
}

}
