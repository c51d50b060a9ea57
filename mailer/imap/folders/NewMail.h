#pragma once

#include <chrono>
#include <optional>

#include "store/folders/SpecialUse.h"

namespace mailer::imap {

// The folder that is being listed.
struct FolderFacts {
    SpecialUse use = SpecialUse::None;
    bool hasRules = false; // Rules run on its new mail.
    // What the server had received by then was here before, or is not new.
    std::chrono::sys_seconds listedUntil;
    std::chrono::sys_seconds now;

    // Returns whether new mail in this folder may be new mail in others too.
    bool SharesMail() const { return use == SpecialUse::None || ShowsMailOfOtherFolders(use); }
};

// What is known about a message that appears in this folder for the first time.
struct MessageFacts {
    std::optional<std::chrono::sys_seconds> received; // Unless the server does not report it.
    bool isRead = false, isDeleted = false;
    bool isKnown = false;      // A folder of this account has had it before. See KnownMessages.
    bool mayBeNew = false;     // Although it is known. See Arrivals::MayBeNewIn.
    bool isUnfiltered = false; // See TImapFolderWatcher::IsUnfiltered.
};

struct NewMailVerdict {
    enum class Kind {
        Old,         // It is no new mail in any other folder either.
        Unfiltered,  // It meets no rules here, but may be new mail in another folder.
        Unsettled,   // The same, in a folder that shows the mail of others. See Arrivals::AddUnsettled.
        AwaitsRules, // It meets the rules of this folder.
    } kind = Kind::Old;
    // The user is told about it, unless the folder is listed for the first time.
    bool isAnnounced = false;
    bool operator==(const NewMailVerdict&) const = default;
};

// Decides whether a message is new mail. A message may be new to a folder and yet old: other programs copy
// and move messages, and upload those of a previous provider.
NewMailVerdict JudgeNewMail(const MessageFacts& message, const FolderFacts& folder);

}
