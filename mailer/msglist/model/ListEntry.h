#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {
class MessageRow;
class TMailMessage;
}

namespace mailer::msglist {

// The folder's number in the high half and the message's number in the low half.
using MessageKey = std::uint64_t;

constexpr MessageKey KeyOf(std::uint32_t folder, MessageNumber number) {
    return MessageKey{folder} << 32 | static_cast<std::uint32_t>(number);
}
constexpr std::uint32_t FolderOf(MessageKey key) { return static_cast<std::uint32_t>(key >> 32); }
constexpr MessageNumber NumberOf(MessageKey key) { return static_cast<MessageNumber>(key); }

// What a list needs to sort, thread and filter one message, in a single small allocation. The texts for
// display are read from the message base, and only for visible rows. Immutable, so any thread may use it.
class ListEntry final : public Counted {
public:
    // All are decoded and case-folded, except MessageId, which is exact and has no brackets.
    enum Field {
        SenderName,
        SenderAddress,
        RecipientNames,
        RecipientAddresses,
        Subject,
        Memo,
        ReplyToAddress,
        AttachmentNames,
        MessageId,
        kFieldCount
    };

    static Ref<const ListEntry> From(std::uint32_t folder, const MessageRow& row);
    static Ref<const ListEntry> From(const TMailMessage& message);
    static void operator delete(void* memory) { ::operator delete(memory); }

    MessageKey Key() const { return KeyOf(folder, number); }
    bool Is(std::uint32_t flag) const { return (flags & flag) != 0; }
    bool IsUnread() const { return !Is(MessageFlag::Read); }
    bool HasAttachments() const { return MessageRecord{.flags = flags}.HasAttachments(); }

    std::string_view Text(Field field) const { return Texts(field, field); }
    // Returns the fields from `first` to `last`, separated by line feeds.
    std::string_view Texts(Field first, Field last) const {
        const std::size_t start = first == 0 ? 0 : ends_[first - 1] + 1;
        return {Bytes() + start, ends_[last] - start};
    }
    // These two return the names, or the addresses if there are no names.
    std::string_view Sender() const { return Text(Text(SenderName).empty() ? SenderAddress : SenderName); }
    std::string_view Recipients() const {
        return Text(Text(RecipientNames).empty() ? RecipientAddresses : RecipientNames);
    }
    // Returns the subject without reply prefixes.
    std::string_view ThreadSubject() const { return Text(Subject).substr(prefixSize_); }
    bool HasReplyPrefix() const { return prefixSize_ > 0; }

    // The hashes of the Message-IDs that may name the parent, nearest first.
    std::size_t ParentCount() const { return parentCount_; }
    std::uint64_t Parent(std::size_t index) const;
    // Returns whether both would be placed alike in any thread or group.
    bool HasSamePlace(const ListEntry& other) const;

    std::uint32_t folder = 0;
    MessageNumber number = 0;
    // Orders messages of equal dates. A server folder is stored newest first, so there it is the UID.
    std::uint32_t arrival = 0;
    std::uint32_t flags = 0;
    std::int32_t colour = 0;
    std::uint32_t size = 0;
    std::uint32_t created = 0, received = 0, modified = 0;
    std::int32_t priority = 0;
    std::uint64_t idHash = 0; // of the Message-ID; 0 if there is none

private:
    template <class GetField>
    static Ref<const ListEntry> Make(std::uint32_t folder, const MessageRecord& record, std::uint32_t charset,
                                     GetField get);
    ListEntry() = default;
    // The texts follow the object, and the parents' hashes follow them.
    const char* Bytes() const { return reinterpret_cast<const char*>(this + 1); }

    std::array<std::uint16_t, kFieldCount> ends_{};
    std::uint16_t prefixSize_ = 0, parentCount_ = 0;
};

using Entries = std::vector<Ref<const ListEntry>>;

// Returns a Message-ID without its angle brackets.
std::string_view BareMessageId(std::string_view id);

}
