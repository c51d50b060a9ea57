#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/Ref.h"
#include "core/StringContainer.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

// Returns the text for MessageField::Extra of received mail in a common folder. `accountId` is the
// AccountProperty::AccountId of the account that received it. Returns an empty text for 0.
std::string NoteReceiver(std::int64_t accountId);

// One stored message as lists, actions and windows pass it around: its record and the texts that the index
// keeps, not the message itself. It is a copy: changes are made through the message base, which is also the
// source of fresh data.
//
// Used by one thread at a time. Pass a Clone() to another thread.
class TMailMessage final : public Counted {
public:
    TMailMessage() = default;
    TMailMessage(std::uint32_t folderNumber, const MessageRecord& itsRecord, TStringContainer fields,
                 std::uint32_t folderCharsetKey = 0)
        : folder(folderNumber),
          record(itsRecord),
          folderCharset(folderCharsetKey),
          fields_(std::move(fields)) {}

    std::uint32_t folder = 0; // its folder's number for this run
    MessageRecord record;
    std::uint32_t folderCharset = 0; // The key of its folder's charset.

    // Returns the key of the charset in which its texts are read: its own, or else the folder's.
    std::uint32_t GetCharsetKey() const { return record.charset ? record.charset : folderCharset; }

    Ref<TMailMessage> Clone() const;

    // As stored; valid until the next change.
    std::string_view Get(MessageField field) const { return fields_.Get(static_cast<std::uint32_t>(field)); }
    void Set(MessageField field, std::string_view value);
    const TStringContainer& Fields() const { return fields_; }

    // Texts for people, decoded on first use.
    const std::string& Subject() const;
    const std::string& SenderName() const; // the address when there is no name
    const std::string& RecipientNames() const;
    const std::string& ReplyToName() const;
    // The subject without "Re:" and its like.
    std::string SortSubject() const;

    // Returns the id of the account that received the message, or 0 if it is not noted; see NoteReceiver.
    std::int64_t GetReceiver() const;

    std::string Memo() const;
    std::string MemoFirstLine() const;

    // Equal keys are the same message in another base: Message-ID, recipients, sender and date.
    std::string GetIdentityKey() const;
    // "|FLAGS|high|low|memo|": the state that a backup keeps beside the messages.
    std::string GetFlagLine() const;

private:
    const std::string& Decoded(std::optional<std::string>& cache, MessageField raw) const;

    TStringContainer fields_;
    mutable std::optional<std::string> subject_, sender_, recipients_, replyTo_;
};

}
