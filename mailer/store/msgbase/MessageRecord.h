#pragma once

#include <chrono>
#include <cstdint>

// What a message base knows of each message without reading its text.
namespace mailer {

// Unique in its folder, never reused, ascending, and unchanged by compaction. 0 means no message.
using MessageNumber = std::int32_t;

// The stored flag word. Declare every flag here, so that no bit gets two meanings. Bits without a name are
// preserved.
namespace MessageFlag {
inline constexpr std::uint32_t Deleted = 1u << 0; // until the base is compacted
inline constexpr std::uint32_t Read = 1u << 1;
inline constexpr std::uint32_t Replied = 1u << 2;
inline constexpr std::uint32_t Parked = 1u << 3; // protected against deletion
inline constexpr std::uint32_t Attachments = 1u << 4;
inline constexpr std::uint32_t AttachmentsHidden = 1u << 5; // overrides Attachments
inline constexpr std::uint32_t Flagged = 1u << 6;
inline constexpr std::uint32_t Forwarded = 1u << 7;
inline constexpr std::uint32_t Partial = 1u << 8; // one piece of a message that was sent in several
inline constexpr std::uint32_t MarkedCopy = 1u << 9;
inline constexpr std::uint32_t Memo = 1u << 10;
inline constexpr std::uint32_t Signed = 1u << 11;
inline constexpr std::uint32_t SplitWanted = 1u << 12; // to be sent in several pieces if it is large
// The user has agreed to send it unencrypted, or a rule has made it. Copies lose this flag.
inline constexpr std::uint32_t SendingConfirmed = 1u << 13;
inline constexpr std::uint32_t SMime = 1u << 14;
inline constexpr std::uint32_t Delayed = 1u << 15;    // parked in an Outbox until its time to be sent
inline constexpr std::uint32_t NoBody = 1u << 16;     // only the index knows it
inline constexpr std::uint32_t HeaderOnly = 1u << 17; // only its header is stored
inline constexpr std::uint32_t OnServer = 1u << 19;   // stored by older versions; new messages never have it
inline constexpr std::uint32_t Chat = 1u << 21;
inline constexpr std::uint32_t SomeParts = 1u << 22; // some parts of the body are missing
inline constexpr std::uint32_t ConfirmReading = 1u << 23;
inline constexpr std::uint32_t BeingReplied = 1u << 24; // while the editor with the answer is open
inline constexpr std::uint32_t CharsetChosen = 1u << 25;
inline constexpr std::uint32_t GoneFromServer = 1u << 26;
inline constexpr std::uint32_t UtcTimes = 1u << 27; // only in stored index records
inline constexpr std::uint32_t TagsChanged = 1u << 28;
inline constexpr std::uint32_t Damaged = 1u << 29; // The text is not what was stored; the user has been told.
inline constexpr std::uint32_t AwaitsRules =
    1u << 30; // The arrival hooks have not finished. If GoneFromServer: it may exist only here.

inline constexpr std::uint32_t Incomplete = NoBody | HeaderOnly | SomeParts;
}

// The second stored flag word. Copies of a message keep these flags, except RunningRules.
namespace ExtendedFlag {
// Sending the message again could deliver it twice, so the user is asked first. The memo explains why, but
// the user may change it.
inline constexpr std::uint64_t MayHaveArrived = 1;
// The message was sent, but could not be moved to Sent. Every round of mail tries that again, unless the user
// releases the message for sending.
inline constexpr std::uint64_t AwaitsFiling = 2;
// The answer need not be kept, and the user may not have replied.
inline constexpr std::uint64_t AnsweredByRule = 4;
// The message was sent, and its original in the Outbox is therefore deleted. Releasing it again removes this
// flag.
inline constexpr std::uint64_t WasSent = 8;
// The sender gets no second confirmation if the user marks the message as unread and reads it again.
inline constexpr std::uint64_t ReadingConfirmed = 16;
// A draft that only the editor may send, because it is signed or encrypted for its recipients only then, or
// because the user must be asked about files beside an encrypted text.
inline constexpr std::uint64_t AwaitsProtection = 32;
// The plain text of a draft that is to be encrypted. On a server, others could read it.
inline constexpr std::uint64_t PlainSecret = 64;
// The user has released the message, or sent it again, so it leaves with a new date. With the old one, people
// and spam filters would overlook it, and some servers drop a second copy with the same id and date.
inline constexpr std::uint64_t NeedsNewDate = 128;
// One flag for each of the first actions in a run of rules that may start again. The end of the run clears
// them.
inline constexpr std::uint64_t FirstRuleAction = std::uint64_t{1} << 32;
inline constexpr int kMostRuleActions = 8;
// The same for a repeated run that sends mail, whatever the number of mails.
inline constexpr std::uint64_t RuleSendsAgain = FirstRuleAction << kMostRuleActions;
inline constexpr std::uint64_t RunningRules = (RuleSendsAgain << 1) - FirstRuleAction;
}

// Real priorities are far smaller. A larger value in a record is therefore a reliable sign of noise.
constexpr bool IsPlausiblePriority(std::int32_t priority) { return priority >= -100 && priority <= 100; }

struct MessageRecord {
    std::uint64_t fieldsOffset = 0; // of the texts, in the index file
    std::uint64_t dataOffset = 0;   // of the record in the data file, after that file's header
    std::uint64_t extendedFlags = 0;
    MessageNumber number = 0;
    std::uint32_t flags = 0;
    std::uint32_t charset = 0; // keyword hash of its name; 0: the folder's
    std::int32_t colour = 0;
    std::int32_t priority = 0; // 2 highest ... -2 lowest
    std::uint32_t size = 0;
    std::uint32_t date = 0; // seconds since 1970 in UTC, as the three below; 0 when there is none
    std::uint32_t received = 0;
    std::uint32_t changed = 0;
    std::uint32_t imapUid = 0; // 0 when it has none

    bool operator==(const MessageRecord&) const = default;

    bool Is(std::uint32_t flag) const { return (flags & flag) != 0; }
    bool Live() const { return !Is(MessageFlag::Deleted); }
    bool Unread() const { return !Is(MessageFlag::Read); }
    bool HasAttachments() const {
        return Is(MessageFlag::Attachments) && !Is(MessageFlag::AttachmentsHidden);
    }
    // The whole text is stored here.
    bool Complete() const { return !Is(MessageFlag::Incomplete); }
};

constexpr std::chrono::sys_seconds TimeOf(std::uint32_t stored) {
    return std::chrono::sys_seconds(std::chrono::seconds(stored));
}

// The texts that the index keeps for a message, by their stored numbers. "Raw" ones are undecoded.
enum class MessageField : std::uint32_t {
    AttachmentNames = 1, // one a line
    SenderAddress = 5,
    RawSenderName = 6,
    MessageId = 7, // "<...>"; without the brackets in older records
    InReplyTo = 9,
    ReplyToAddress = 11,
    RawReplyToName = 12,
    RawSubject = 13,
    RecipientAddresses = 14, // of To, Cc and Bcc, joined by ", "
    RawRecipientNames = 15,  // in the same order
    ServerId = 20,           // the identifier that the POP3 or IMAP server gave it
    ExternalFiles = 21,
    ExternalMessages = 22,
    PartialId = 24,
    PartialNumber = 25,
    PartialTotal = 26,
    RawOrganization = 27,
    References = 32,
    Memo = 36,
    RawComments = 38,
    // Opaque bytes for the code that stored the message. In received mail, see NoteReceiver.
    Extra = 41,
    AddressLists = 43,
    HeaderText = 44,
    ConfirmReadingTo = 50,
    Tags = 60, // joined by "; "
    ReferredMessage = 71,
    // 102 is the seal; see StoredFields.h.
    IsOurs = 101, // not empty if this program wrote the message
};

struct MessageCounters {
    std::int32_t live = 0;
    std::int32_t unread = 0; // this one and the next two count live messages only
    std::int32_t parked = 0;
    std::int32_t flagged = 0;
    std::int32_t deleted = 0;
    std::uint64_t deletedBytes = 0;

    bool operator==(const MessageCounters&) const = default;
};

}
