/*
 * Reads single messages of a base, changes their index records and marks messages as deleted. An
 * operation asks SharedBase for the open files, finds the index record by number and from there
 * reaches the text in the data file. Record lookups and changes run inside Mending, so a damaged
 * index is rebuilt and the work is tried once more. A change holds the write lock while it writes
 * index texts, data file flags and index records, in that order, and tells the owner only after
 * the lock is released.
 */
#include "store/msgbase/MessageBase.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/Clock.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace {

// ChangeThose refuses a flag mask with all bits set as an invalid value.
constexpr std::uint32_t kInvalidFlags = 0xFFFFFFFF;
// A text up to this size is kept in memory after its check, so that it is deciphered only once.
constexpr std::uint64_t kLargestKeptText = 1 << 20;

}

std::uint32_t StoredNow() {
    return static_cast<std::uint32_t>(platform::SystemClock().NowSeconds().time_since_epoch().count());
}

Result<MessageRecord> RecordOf(const OpenFiles& files, MessageNumber number) {
    // A base without an index is treated like a failed search, so that it reports NotFound and the
    // null index is not touched.
    const auto at = files.index ? files.index->Find(number) : Result<int>(-1);
    if (!at) return at.error();
    if (*at < 0) return Error(ErrorKind::NotFound, GetLng(NamedText::NoSuchMessage));
    return files.index->At(*at);
}

Result<TStringContainer> FieldsOf(const IndexFile& index, const MessageRecord& record) {
    const auto stored = index.Fields(record);
    if (!stored) return stored.error();
    return ParseFields(*stored);
}

TStringContainer ParseFields(std::string_view bytes) {
    TStringContainer fields;
    fields.FromBytes(bytes);
    return fields;
}

// Finds the text that belongs to an index record. A sound data header is taken as it is. If the
// header is unsound, its other values are still used, but the length comes from the index, so that
// a damaged text can be shown or copied.
Result<FoundRecord> LocateText(const OpenFiles& files, const MessageRecord& record) {
    const std::uint64_t position = files.PositionOf(record);
    const auto sound = ReadDataRecord(*files.data, position);
    if (!sound) return sound.error();
    if (*sound) return FoundRecord{position, **sound};
    const auto header = ReadDamagedRecordHeader(*files.data, position);
    if (!header) return header.error();
    const auto size = files.data->Size();
    if (!size) return size.error();
    FoundRecord text{position, *header};
    // The length is cut to what the file still holds: with 5000 bytes in the index, a file of
    // 10000 and a text at 9000, it is 1000. The inner min makes it 0 instead of wrapping around
    // when the text would start beyond the end. For an incomplete message the index size is not
    // the length of the stored part, so 0 is used.
    text.record.bodySize = static_cast<std::uint32_t>(std::min<std::uint64_t>(
        record.Complete() ? record.size : 0, *size - std::min(*size, text.TextOffset())));
    return text;
}

// Tells whether a data header can belong to an index record. Number 0 in the header fits any
// message, and sizes are compared only for complete messages. The deletion test works in one
// direction: a message that is not live in the index needs the Deleted flag in the data file too,
// but a live one may already have it there, as happens when a deletion stops between the two
// files.
bool Agrees(const DataRecord& stored, const MessageRecord& record) {
    return (stored.number == record.number || stored.number == 0) &&
           (stored.bodySize == record.size || !record.Complete()) &&
           (record.Live() || stored.flags & MessageFlag::Deleted);
}

// A failed read is an error, while a header that is unsound or does not fit is an ordinary false.
Result<bool> HeaderAgrees(const OpenFiles& files, const MessageRecord& record) {
    const auto stored = ReadDataRecord(*files.data, files.PositionOf(record));
    if (!stored) return stored.error();
    return *stored && Agrees(**stored, record);
}

Result<bool> HasIntactText(const OpenFiles& files, const MessageRecord& record) {
    if (record.Is(MessageFlag::Incomplete | MessageFlag::Damaged)) return false;
    const auto text = LocateText(files, record);
    if (!text) return text.error();
    return IsIntact(*files.data, text->position, text->record);
}

// Agrees accepts the number 0 for any message, so a header treated this way still passes its
// number test.
void ForgetNumberAndFlags(DataRecord& header) {
    header.number = header.colour = 0;
    header.flags = header.charset = 0;
}

// The body size is separate from record.size because the stored text may be only a part of the
// message. It must fit in 32 bits. The checksum is not filled in here.
DataRecord DataRecordOf(const MessageRecord& record, std::uint64_t bodySize) {
    return {.stored = record.received,
            .number = record.number,
            .flags = record.flags,
            .charset = record.charset,
            .colour = record.colour,
            .priority = record.priority,
            .bodySize = static_cast<std::uint32_t>(bodySize)};
}

// Combines newly parsed texts with what only the index knows. The fields in kIndexOnlyFields come
// from the old texts and replace whatever the new ones hold.
TStringContainer RenewFields(const MessageRecord& record, const TStringContainer& old,
                             TStringContainer fresh) {
    for (const MessageField field : kIndexOnlyFields) SetField(fresh, field, FieldIn(old, field));
    // The server has named the files of a message that is not here as a whole.
    if (const auto names = FieldIn(old, MessageField::AttachmentNames); !record.Complete() && !names.empty())
        SetField(fresh, MessageField::AttachmentNames, names);
    return fresh;
}

// Non-breaking spaces count as blanks only in the test for emptiness. Tags made up of nothing else
// become empty, while " a, b " becomes "a, b" and a non-breaking space between words stays.
std::string CleanTags(std::string_view tags) {
    const std::string plain = ReplaceAll(std::string(tags), "\xC2\xA0", " ");
    return Trim(plain).empty() ? std::string() : std::string(Trim(tags));
}

// SharedBase::For gets the member dataFile_, since the parameter has already been moved from. This
// relies on dataFile_ being declared before shared_.
TUnixMsgBase::TUnixMsgBase(StoredFiles& files, std::filesystem::path dataFile, MessageBaseOwner* owner)
    : files_(files),
      dataFile_(std::move(dataFile)),
      owner_(owner),
      shared_(SharedBase::For(files, dataFile_)) {
    if (owner_) shared_->SetOwner(*owner_);
}

std::filesystem::path TUnixMsgBase::IndexFile() const { return NewIndexFileName(dataFile_); }
void TUnixMsgBase::BlockWrites(bool blocked) { shared_->BlockWrites(blocked); }
void TUnixMsgBase::WaitForWriter() { shared_->WaitForWriter(); }
bool TUnixMsgBase::IsSameBase(const TUnixMsgBase& other) const { return shared_ == other.shared_; }

// The error kind must survive the rewording, because Mending acts on Damaged and DeleteMessages on
// NotFound. Without an owner the text names only the file.
Error TUnixMsgBase::Explain(const Error& error) const {
    const std::string folder = owner_ ? owner_->DisplayName() : std::string();
    if (error.kind == ErrorKind::NoSpace)
        return Error(error.kind, ReplaceAll(ReplaceAll(GetLng(Text::NoFreeDiskSpaceTo), "#FOLDER#", folder),
                                            "#FILENAME#", dataFile_.string()));
    return Error(error.kind,
                 folder.empty()
                     ? FormatText(NamedText::ErrorInFile, error.text, dataFile_.string())
                     : FormatText(NamedText::ErrorInFolderFile, error.text, folder, dataFile_.string()),
                 error.detail);
}

void TUnixMsgBase::Notify(MessageBaseChange change) const {
    if (owner_) owner_->BaseChanged(change);
}

Status TUnixMsgBase::Open() {
    const auto files = shared_->Current();
    return files ? Status() : Explain(files.error());
}

// After a rebuild any message may differ, so the owner is told to reload everything and gets only
// the counters after it. This happens on each successful call, even if another thread has done the
// rebuild.
Result<std::shared_ptr<OpenFiles>> TUnixMsgBase::Mend(int rebuilds) {
    shared_->RequestRebuild(rebuilds);
    auto files = shared_->Current();
    if (!files) return Explain(files.error());
    Notify({.everything = true, .after = (*files)->index ? (*files)->index->Counters() : MessageCounters()});
    return files;
}

// Returns the open files together with the record, because the position of a text is only valid in
// the files that the record came from. A caller that asked for the current files again could get
// rewritten ones.
Result<std::pair<std::shared_ptr<OpenFiles>, MessageRecord>> TUnixMsgBase::FindRecord(MessageNumber number) {
    return Mending([&]() -> Result<std::pair<std::shared_ptr<OpenFiles>, MessageRecord>> {
        auto files = shared_->Current();
        if (!files) return Explain(files.error());
        const auto record = RecordOf(**files, number);
        if (!record) return record.error();
        return std::pair(std::move(*files), *record);
    });
}

Result<MessageRecord> TUnixMsgBase::GetRecord(MessageNumber number) {
    const auto found = FindRecord(number);
    if (!found) return found.error();
    return found->second;
}

Result<std::uint32_t> TUnixMsgBase::GetTextChecksum(MessageNumber number) {
    const auto found = FindRecord(number);
    if (!found) return found.error();
    // Such a message has no text in the data file, so LocateText must not be asked for one.
    if (found->second.Is(MessageFlag::NoBody)) return 0u;
    const auto text = LocateText(*found->first, found->second);
    if (!text) return Explain(text.error());
    return text->record.bodyCrc;
}

// Finds the text and, with `verify`, compares it with its stored checksum. Without it the location
// is returned unread, so even a damaged text can be looked at.
Result<StoredBody> BodyOf(const OpenFiles& files, const MessageRecord& record, bool verify) {
    const auto text = LocateText(files, record);
    if (!text) return text.error();
    StoredBody body{files.data, text->TextOffset(), text->record.bodySize};
    if (!verify) return body;

    // A text of up to 1 MiB (1 << 20 bytes) is read once, and the caller gets the very bytes that
    // were checked. A larger one is checked in the file and read again by the caller, so it never
    // fills the memory.
    if (body.size <= kLargestKeptText) {
        auto bytes = body.Bytes();
        if (!bytes) return bytes.error();
        // The memory file holds nothing but the text, so the offset becomes 0.
        body = {std::make_shared<MemoryFile>(std::move(*bytes)), 0, body.size};
    }
    const auto crc = BodyCrc(*body.file, body.offset, body.size);
    if (!crc) return crc.error();
    // A matching checksum proves only that the text is whole, not that it is this message's. A
    // different number alone is tolerated, but if the index expects 900 bytes for message 12 and
    // finds message 15 with 700, the text counts as damaged.
    const bool isAnother =
        text->record.number != record.number && record.Complete() && body.size != record.size;
    if (*crc != text->record.bodyCrc || isAnother)
        return Error(ErrorKind::Damaged, GetLng(NamedText::MessageTextDamaged));
    return body;
}

Result<StoredBody> TUnixMsgBase::FindBody(MessageNumber number, Need need) {
    const auto found = FindRecord(number);
    if (!found) return found.error();
    const auto& [files, record] = *found;
    // WholeText refuses a message that is only partly stored; the other needs refuse only one
    // without any text.
    if (record.Is(need == Need::WholeText ? MessageFlag::Incomplete : MessageFlag::NoBody))
        return Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotStored));
    // This runs outside Mending, because rebuilding the index cannot restore a damaged text.
    auto body = BodyOf(*files, record, need != Need::Unverified);
    if (!body) return Explain(body.error());
    return body;
}

Result<std::unique_ptr<InputStream>> TUnixMsgBase::OpenMessageStream(MessageNumber number, Need need) {
    const auto body = FindBody(number, need);
    if (!body) return body.error();
    return body->Stream();
}

Result<Ref<TMailMessage>> TUnixMsgBase::GetMessage(MessageNumber number) {
    // The texts are read inside Mending too, so damage in them also leads to a rebuild. A record
    // that was found proves that there is an index.
    return Mending([&]() -> Result<Ref<TMailMessage>> {
        const auto found = FindRecord(number);
        if (!found) return found.error();
        auto fields = FieldsOf(*found->first->index, found->second);
        if (!fields) return Explain(fields.error());
        return MakeRef<TMailMessage>(owner_ ? owner_->FolderNumber() : 0, found->second, std::move(*fields),
                                     owner_ ? owner_->GetCharsetKey() : 0);
    });
}

Result<MessageCounters> TUnixMsgBase::GetCounters() {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    return (*files)->index ? (*files)->index->Counters() : MessageCounters();
}

std::uint64_t TUnixMsgBase::GetBaseSize() {
    std::uint64_t size = 0;
    for (const auto& path : {dataFile_, IndexFile()}) {
        std::error_code missing;
        // A file that does not exist, or cannot be examined, counts as 0 bytes.
        const auto one = std::filesystem::file_size(path, missing);
        if (!missing) size += one;
    }
    return size;
}

Result<int> TUnixMsgBase::Count() {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    return (*files)->index ? (*files)->index->Count() : 0;
}

Result<MessageNumber> TUnixMsgBase::NumberAt(int position) {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    // A position outside 0 to Count() - 1 is no error but gives 0, and so does a base without an
    // index.
    if (!(*files)->index || position < 0 || position >= (*files)->index->Count()) return 0;
    const auto record = Mending([&]() -> Result<MessageRecord> {
        // The files are requested anew on each run, since a rebuild between the two runs replaces
        // them.
        const auto present = shared_->Current();
        return present ? (*present)->index->At(position) : present.error();
    });
    if (!record) return Explain(record.error());
    return record->number;
}

Result<int> TUnixMsgBase::Change(std::span<const MessageNumber> numbers, const MessageValues& values) {
    // The lambda must name its reference type. Otherwise it would return a copy, and valuesOf
    // would give out a reference to a temporary.
    return Mending(
        [&] { return ChangeThose(numbers, [&](std::size_t) -> const MessageValues& { return values; }); });
}

Result<int> TUnixMsgBase::ChangeEach(std::span<const std::pair<MessageNumber, MessageValues>> changes) {
    std::vector<MessageNumber> numbers;
    for (const auto& [number, values] : changes) numbers.push_back(number);
    return Mending([&] {
        // The numbers were collected in the order of `changes`, so the same index finds the
        // values.
        return ChangeThose(numbers, [&](std::size_t i) -> const MessageValues& { return changes[i].second; });
    });
}

// Works in two stages under one write lock. The loop computes the new records and adds changed
// texts to the index; the rest writes the flags to the data file and then all records to the
// index. An error in the loop therefore leaves every index record as it was. The result counts the
// messages that really changed.
Result<int> TUnixMsgBase::ChangeThose(std::span<const MessageNumber> numbers,
                                      const std::function<const MessageValues&(std::size_t)>& valuesOf) {
    const auto present = shared_->Current();
    if (!present) return Explain(present.error());
    // With nothing to do, no write lock is taken, but a base that cannot be opened has already
    // been reported.
    if (numbers.empty() || !(*present)->index) return 0;
    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    // The files come from the writer, not from `present`, which may have been replaced before the
    // lock was obtained.
    OpenFiles& files = *writing->Files();
    MessageBaseChange change;
    change.before = files.index->Counters();
    std::vector<IndexUpdate> updates;
    std::vector<std::pair<std::uint64_t, std::uint32_t>> dataFlags; // position and flag word
    bool newTexts = false;

    // All steps that can fail are in one function, so that each failure passes through the same
    // handling below.
    const Status done = [&]() -> Status {
        for (std::size_t i = 0; i < numbers.size(); ++i) {
            const MessageNumber number = numbers[i];
            const MessageValues& values = valuesOf(i);
            if (values.setFlags == kInvalidFlags || values.clearFlags == kInvalidFlags ||
                !IsPlausiblePriority(values.priority.value_or(0)))
                return Error(ErrorKind::Invalid, GetLng(NamedText::InvalidMessageValues));
            const auto at = files.index->Find(number);
            if (!at) return at.error();
            if (*at < 0) continue;
            const auto old = files.index->At(*at);
            if (!old) return old.error();
            MessageRecord record = *old;
            // Clearing comes last, so a flag in both masks ends up cleared. Flags 5 with 2 set and
            // 4 cleared give 3.
            record.flags = (record.flags | values.setFlags) & ~values.clearFlags;
            record.extendedFlags =
                (values.extendedFlags.value_or(record.extendedFlags) | values.setExtendedFlags) &
                ~values.clearExtendedFlags;
            record.colour = values.colour.value_or(record.colour);
            record.priority = values.priority.value_or(record.priority);
            record.charset = values.charset.value_or(record.charset);
            record.received = values.received.value_or(record.received);
            if (values.serverId || values.tags || values.memo || values.parent || values.recipients) {
                auto fields = FieldsOf(*files.index, record);
                if (!fields) return fields.error();
                // The bytes are compared before and after, so that setting values that are already
                // there adds no new texts to the index.
                const std::string before = fields->ToBytes();
                if (values.serverId) {
                    SetField(*fields, MessageField::ServerId, *values.serverId);
                    record.imapUid = UidOfText(*values.serverId);
                }
                // The cleaned form is compared, so a difference in outer blanks alone does not
                // mark the tags as changed.
                if (values.tags && CleanTags(*values.tags) != FieldIn(*fields, MessageField::Tags)) {
                    SetField(*fields, MessageField::Tags, CleanTags(*values.tags));
                    record.flags |= MessageFlag::TagsChanged;
                }
                if (values.memo) {
                    SetField(*fields, MessageField::Memo, PackText(*values.memo));
                    // The Memo flag follows the text, so that it can be tested without reading the
                    // texts.
                    record.flags = values.memo->empty() ? record.flags & ~MessageFlag::Memo
                                                        : record.flags | MessageFlag::Memo;
                }
                if (values.parent) {
                    SetField(*fields, MessageField::InReplyTo, values.parent->messageId);
                    SetField(*fields, MessageField::References, PackText(values.parent->references));
                }
                if (values.recipients) {
                    SetField(*fields, MessageField::RecipientAddresses, values.recipients->addresses);
                    SetField(*fields, MessageField::RawRecipientNames, values.recipients->names);
                }
                if (const std::string after = fields->ToBytes();
                    after != before || record.imapUid != old->imapUid) {
                    IndexEntry entry{record, after};
                    if (auto written = files.index->AddFields({&entry, 1}); !written) return written;
                    record.fieldsOffset = entry.record.fieldsOffset;
                    newTexts = true;
                }
            }
            // This mark also tells a message whose notes were removed from one that never had any. An earlier
            // copy must not bring them back.
            if ((old->flags & ~record.flags & MessageFlag::Memo) != 0 ||
                (old->priority != 0 && record.priority == 0))
                record.flags |= MessageFlag::TagsChanged;
            // An unchanged record is neither written nor counted. New texts always pass this test
            // if they moved fieldsOffset.
            if (record == *old) continue;
            // The time is set only after the comparison, or it would make nearly every record look
            // changed.
            record.changed = StoredNow();
            updates.push_back({*at, record});
            (old->Live() == record.Live() ? change.changed
             : record.Live()              ? change.added
                                          : change.removed)
                .push_back(number);
            // A message without a text has no data record whose flags could be written.
            if (record.flags != old->flags && !record.Is(MessageFlag::NoBody))
                dataFlags.emplace_back(files.PositionOf(record), record.flags);
        }
        if (updates.empty()) return {};
        std::sort(updates.begin(), updates.end(),
                  [](const IndexUpdate& a, const IndexUpdate& b) { return a.position < b.position; });
        // A number given twice yields two updates for one position, and only one may remain.
        // std::unique removes only neighbours, hence the sorting before it.
        updates.erase(std::unique(updates.begin(), updates.end(),
                                  [](const auto& a, const auto& b) { return a.position == b.position; }),
                      updates.end());
        if (newTexts) // the texts before the records that point to them
            if (auto synced = files.index->Sync(); !synced) return synced;
        // The data file repeats the flags for recovery. Only a deletion must reach the disk there first,
        // because a message counts as deleted only if both files say so.
        std::sort(dataFlags.begin(), dataFlags.end());
        for (const auto& [position, flags] : dataFlags)
            if (auto written = WriteDataFlags(*files.data, position, flags); !written) return written;
        if (!change.removed.empty())
            if (auto synced = files.data->Sync(); !synced) return synced;
        if (auto written = files.index->Update(updates); !written) return written;
        // The count is returned only after this sync, so a reported change is on disk.
        return files.index->Sync();
    }();
    if (!done) {
        // Some writes may already have happened, so the files are no longer taken at their word.
        // If the error is Damaged, the surrounding Mending makes a second attempt.
        writing->MarkSuspect();
        return Explain(done.error());
    }
    // Read while the lock is still held, so that no other change gets into the counters.
    change.after = files.index->Counters();
    {
        // Moving the writer into this block ends the writing at its closing brace. Notify must
        // come later, because BaseChanged is promised a call without any lock held.
        const auto finished = std::move(*writing);
    }
    const int changed = static_cast<int>(updates.size());
    if (changed > 0) Notify(std::move(change));
    return changed;
}

// Chooses the messages first and then marks them all in one change. Their bytes stay in the files
// until Compress. The server identifiers are collected on the way, for the caller.
Result<std::vector<DeletedMessage>> TUnixMsgBase::DeleteMessages(std::span<const MessageNumber> numbers,
                                                                 bool force) {
    std::vector<DeletedMessage> deleted;
    std::vector<MessageNumber> chosen;
    for (const MessageNumber number : numbers) {
        const auto message = GetMessage(number);
        // An unknown number is skipped, but any other error ends the call before a message has
        // been marked.
        if (!message && message.error().kind != ErrorKind::NotFound) return message.error();
        if (!message || !(*message)->record.Live() || ((*message)->record.Is(MessageFlag::Parked) && !force))
            continue;
        deleted.push_back({number, std::string((*message)->Get(MessageField::ServerId))});
        chosen.push_back(number);
    }
    if (chosen.empty()) return deleted;
    // Parked is cleared as well, which matters only with `force`, since parked messages were
    // otherwise left out above.
    const auto changed =
        Change(chosen, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
    if (!changed) return changed.error();
    return deleted;
}

}
