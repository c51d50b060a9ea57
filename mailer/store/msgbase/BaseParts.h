#pragma once

#include <string>
#include <string_view>

#include "core/StringContainer.h"
#include "core/base/Result.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/SharedBase.h"
#include "store/msgbase/StoredFields.h"

// Helpers that the source files of TUnixMsgBase share.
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

// Fails with NotFound if the base has no such message.
Result<MessageRecord> RecordOf(const OpenFiles& files, MessageNumber number);
Result<TStringContainer> FieldsOf(const IndexFile& index, const MessageRecord& record);
// `bytes` must be well-formed, as from IndexFile::Fields.
TStringContainer ParseFields(std::string_view bytes);

// Returns where the message's text is, without reading it. If the record's header is damaged or the file is
// too short, the size is what the index says and the file holds.
Result<FoundRecord> LocateText(const OpenFiles& files, const MessageRecord& record);
// Returns the stored text. With `verify` it is read, and fails with Damaged unless it matches its checksum.
Result<StoredBody> BodyOf(const OpenFiles& files, const MessageRecord& record, bool verify);
// Returns whether a data record confirms the number and size in the index, and the deleted flag if that is
// set. The other flags in the data file may lag behind after a power cut.
bool Agrees(const DataRecord& stored, const MessageRecord& record);
// Reads the data record's header and returns whether it is sound and agrees.
Result<bool> HeaderAgrees(const OpenFiles& files, const MessageRecord& record);
// Returns whether the whole text is stored and matches its checksum.
Result<bool> HasIntactText(const OpenFiles& files, const MessageRecord& record);

// Returns the whole index file, or its replacement while a committed swap is unfinished. A few blocks that
// the disk cannot read are returned as noise.
Result<std::string> ReadWholeIndex(SharedBase& base);

// A number in a data record is not believed if it is this far beyond the others, or this large.
inline constexpr MessageNumber kLargestNumberGap = 1'000'000, kLargestBelievableNumber = 1 << 30;
// For a header whose number is noise: clears it and the values that share its cipher block.
void ForgetNumberAndFlags(DataRecord& header);

// Returns the header for the message's record in the data file, without the checksum.
DataRecord DataRecordOf(const MessageRecord& record, std::uint64_t bodySize);
// Returns the index texts taken from a newly stored text, plus those of `old` that this text cannot supply.
// `record` is the message's record, whose flags say whether the text is complete.
TStringContainer RenewFields(const MessageRecord& record, const TStringContainer& old,
                             TStringContainer fresh);
// Returns tags in their stored form. Text that is only white space means no tags.
std::string CleanTags(std::string_view tags);

template <class Operation>
auto TUnixMsgBase::Mending(Operation operation) -> decltype(operation()) {
    const int rebuilds = shared_->RebuildCount();
    auto result = operation();
    if (result || result.error().kind != ErrorKind::Damaged || !Mend(rebuilds)) return result;
    return operation();
}

}
