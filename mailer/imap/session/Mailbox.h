#pragma once

#include <span>

#include "imap/protocol/FetchedMessage.h"

namespace mailer::imap {

class TImapThread;

// What a server reports about a mailbox when it is selected. Unreported values are 0.
struct MailboxState {
    std::uint32_t uidValidity = 0;
    Uid uidNext = 0;
    std::uint32_t exists = 0;
    std::uint64_t modSeq = 0; // Rises with every change of a flag. Few servers report it.

    bool operator==(const MailboxState&) const = default;
};

struct FlagReply {
    Uid uid = 0;
    unsigned flags = 0;                      // ImapFlag bits.
    std::optional<std::int32_t> colour = {}; // Nothing if the server keeps no colours.
};

// A server folder as connections see it. The local mirror implements it. Called on connection threads.
class Mailbox {
public:
    enum class Presence { Selectable = 0, NotSelectable = 1, Missing = 2 };

    virtual ~Mailbox() = default;
    // As the server spells it.
    virtual std::string RawName() const = 0;
    virtual std::string DisplayName() const = 0;
    // The UIDVALIDITY of the local copy; 0 before the first contact.
    virtual std::uint32_t UidValidity() const = 0;
    // Returns whether the server had lost the mailbox. Its name may mean another one now, so a connection
    // that still has it selected selects it again.
    virtual bool IsMissing() const { return false; }
    // Changes when the local copy is given up because the name means another mailbox now, even if that has
    // the same UIDVALIDITY. A connection that has selected the earlier one selects it again.
    virtual std::uint32_t Generation() const { return 0; }

    // Called after SELECT, before anything else. It may ask the server whether this is still the mailbox that
    // the local copy mirrors. What the server reports meanwhile is passed on afterwards.
    virtual Status OnSelecting(TImapThread& /*connection*/, std::uint32_t /*uidValidity*/) { return {}; }
    // Called next, before any other command. Returns whether the local copy seems to be up to date.
    virtual Result<bool> OnSelected(const MailboxState& state) = 0;
    // Returns whether the local copy certainly has the flags that the server had at `modSeq`.
    virtual bool HasFlagsOf(std::uint64_t modSeq) const = 0;
    virtual void OnPresence(Presence presence) = 0;
    virtual Status OnChanged(std::span<const FlagReply> flags, std::span<const Uid> expunged) = 0;
};

}
