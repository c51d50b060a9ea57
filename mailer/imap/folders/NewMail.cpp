#include "imap/folders/NewMail.h"

namespace mailer::imap {

namespace {

// A provider may hold up new mail for so long. Older mail in a folder that is listed for the first time is
// not new in any other folder.
constexpr std::chrono::days kNewMailAge(7);

}

NewMailVerdict JudgeNewMail(const MessageFacts& message, const FolderFacts& folder) {
    using enum NewMailVerdict::Kind;
    // Another program may upload old mail, such as that of a previous provider.
    const bool isUploaded = message.received && *message.received + kNewMailAge < folder.listedUntil;
    const bool isNew = (!message.isKnown || message.mayBeNew) && !isUploaded;
    if (!isNew) return {};
    const bool isAnnounced = !message.isDeleted && !message.isRead && folder.use == SpecialUse::None;
    // Another program may have filed new mail by copying and deleting it. Then the copy is new.
    if (message.isUnfiltered && folder.hasRules && !message.isDeleted) return {AwaitsRules, isAnnounced};
    if (message.isUnfiltered && ShowsMailOfOtherFolders(folder.use)) return {Unsettled, isAnnounced};
    const bool isRecent = message.received && *message.received > folder.now - kNewMailAge;
    const bool isNewElsewhere = folder.SharesMail() && (message.isUnfiltered || isRecent);
    return {isNewElsewhere ? Unfiltered : Old, isAnnounced};
}

}
