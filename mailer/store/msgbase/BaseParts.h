#pragma once

#include <string>
#include <string_view>

#include "core/StringContainer.h"
#include "core/base/Result.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageRecord.h"
#include "store/msgbase/SharedBase.h"

// Small things that the parts of TUnixMsgBase share.
namespace mailer {

std::uint32_t StoredNow(); // seconds since 1970

// The texts that cannot be recovered from the data file.
inline constexpr MessageField kIndexOnlyFields[] = {MessageField::ServerId, MessageField::Memo,
                                                    MessageField::Extra, MessageField::Tags,
                                                    MessageField::IsOurs};

inline void SetField(TStringContainer& fields, MessageField field, std::string_view value) {
    fields.Set(static_cast<std::uint32_t>(field), value);
}
inline std::string_view FieldIn(const TStringContainer& fields, MessageField field) {
    return fields.Get(static_cast<std::uint32_t>(field));
}

// NotFound when the base has no such message.
Result<MessageRecord> RecordOf(const OpenFiles& files, MessageNumber number);
Result<TStringContainer> FieldsOf(const IndexFile& index, const MessageRecord& record);
// Returns the header for the message's record in the data file, without the checksum.
DataRecord DataRecordOf(const MessageRecord& record, std::uint64_t bodySize);
// Returns the index texts taken from a newly stored text, plus those of `old` that no text can supply.
TStringContainer RenewFields(const TStringContainer& old, TStringContainer fresh);
// Tags as they are stored: those of blanks alone are no tags.
std::string CleanTags(std::string_view tags);

}
