#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "store/msgbase/MessageRecord.h"

// A message's texts as the index stores them: a TStringContainer whose last entry is a seal. The seal has a
// checksum and repeats some values of the message's index record, so damage to either is noticed, and the
// texts can be matched to their message when the record is lost. Older versions wrote no seal.
namespace mailer {

struct FieldsSeal {
    MessageNumber number = 0;
    std::uint32_t date = 0, imapUid = 0;

    static FieldsSeal Of(const MessageRecord& record) { return {record.number, record.date, record.imapUid}; }
    bool operator==(const FieldsSeal&) const = default;
};

struct StoredFields {
    static constexpr std::size_t kHeadSize = 12;

    std::string_view entries; // {key, length, bytes} for each text, without the seal.
    std::optional<FieldsSeal> seal;

    bool BelongsTo(const MessageRecord& record) const { return !seal || *seal == FieldsSeal::Of(record); }
    // Returns the form of TStringContainer::ToBytes.
    std::string ToBytes() const;
};

// `fields` comes from TStringContainer::ToBytes.
std::string SealFields(std::string_view fields, const MessageRecord& record);
// Reads the texts at the start of `bytes`. Returns nothing if they are damaged.
std::optional<StoredFields> UnsealFields(std::string_view bytes);
// The same, but only for texts with a seal. It is quick to reject other bytes.
std::optional<StoredFields> ReadSealedFields(std::string_view bytes);

}
