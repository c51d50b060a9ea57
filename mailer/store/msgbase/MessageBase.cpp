#include "store/msgbase/MessageBase.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/Clock.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer {

namespace {

constexpr std::uint32_t kNoFlags = 0xFFFFFFFF; // asks for nothing that makes sense

}

std::uint32_t StoredNow() {
    return static_cast<std::uint32_t>(platform::SystemClock().NowSeconds().time_since_epoch().count());
}

Result<MessageRecord> RecordOf(const OpenFiles& files, MessageNumber number) {
    const auto at = files.index ? files.index->Find(number) : Result<int>(-1);
    if (!at) return at.error();
    if (*at < 0) return Error(ErrorKind::NotFound, "There is no such message");
    return files.index->At(*at);
}

Result<TStringContainer> FieldsOf(const IndexFile& index, const MessageRecord& record) {
    const auto stored = index.Fields(record);
    if (!stored) return stored.error();
    TStringContainer fields;
    std::string_view bytes = *stored;
    if (!fields.FromBytes(bytes)) return Error(ErrorKind::Damaged, "The texts of a message are damaged");
    return fields;
}

DataRecord DataRecordOf(const MessageRecord& record, std::uint64_t bodySize) {
    return {.stored = record.received,
            .number = record.number,
            .flags = record.flags,
            .charset = record.charset,
            .colour = record.colour,
            .priority = record.priority,
            .bodySize = static_cast<std::uint32_t>(bodySize)};
}

TStringContainer RenewFields(const TStringContainer& old, TStringContainer fresh) {
    for (const MessageField field : kIndexOnlyFields) SetField(fresh, field, FieldIn(old, field));
    return fresh;
}

std::string CleanTags(std::string_view tags) {
    const std::string plain = ReplaceAll(std::string(tags), "\xC2\xA0", " ");
    return Trim(plain).empty() ? std::string() : std::string(Trim(tags));
}

TUnixMsgBase::TUnixMsgBase(StoredFiles& files, std::filesystem::path dataFile, MessageBaseOwner* owner)
    : files_(files),
      dataFile_(std::move(dataFile)),
      owner_(owner),
      shared_(SharedBase::For(files, dataFile_)) {}

std::filesystem::path TUnixMsgBase::IndexFile() const { return NewIndexFileName(dataFile_); }
void TUnixMsgBase::SetAway(bool away) { shared_->SetAway(away); }
void TUnixMsgBase::WaitForWriter() { shared_->WaitForWriter(); }
bool TUnixMsgBase::IsSameBase(const TUnixMsgBase& other) const { return shared_ == other.shared_; }

Error TUnixMsgBase::Explain(const Error& error) const {
    const std::string folder = owner_ ? owner_->DisplayName() : std::string();
    if (error.kind == ErrorKind::NoSpace)
        return Error(error.kind, ReplaceAll(ReplaceAll(GetLng(Text::NoFreeDiskSpaceTo), "#FOLDER#", folder),
                                            "#FILENAME#", dataFile_.string()));
    return Error(error.kind, error.text + " (" + (folder.empty() ? "" : "Folder: " + folder + "; ") +
                                 "File: " + dataFile_.string() + ")");
}

void TUnixMsgBase::Tell(MessageBaseChange change) const {
    if (owner_) owner_->BaseChanged(change);
}

Status TUnixMsgBase::Open() {
    const auto files = shared_->Current();
    return files ? Status() : Explain(files.error());
}

Result<MessageRecord> TUnixMsgBase::GetRecord(MessageNumber number) {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    return RecordOf(**files, number);
}

Result<StoredBody> TUnixMsgBase::FindBody(MessageNumber number, Need need) {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    const auto record = RecordOf(**files, number);
    if (!record) return record.error();
    if (record->Is(need == Need::WholeText ? MessageFlag::Incomplete : MessageFlag::NoBody))
        return Error(ErrorKind::NotFound, "The text of this message is not stored here");
    const std::uint64_t position = (*files)->PositionOf(*record);
    const auto stored = ReadDataRecord(*(*files)->data, position);
    if (!stored) return Explain(stored.error());
    if (!*stored) return Explain(Error(ErrorKind::Damaged, "A stored message can't be found in its file"));
    return StoredBody{(*files)->data, position + (*stored)->headerSize, (*stored)->bodySize};
}

Result<std::unique_ptr<InputStream>> TUnixMsgBase::OpenMessageStream(MessageNumber number, Need need) {
    const auto body = FindBody(number, need);
    if (!body) return body.error();
    return body->Stream();
}

Result<Ref<TMailMessage>> TUnixMsgBase::GetMessage(MessageNumber number) {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    const auto record = RecordOf(**files, number);
    if (!record) return record.error();
    auto fields = FieldsOf(*(*files)->index, *record);
    if (!fields) return Explain(fields.error());
    return MakeRef<TMailMessage>(owner_ ? owner_->FolderNumber() : 0, *record, std::move(*fields));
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
    if (!(*files)->index || position < 0 || position >= (*files)->index->Count()) return 0;
    const auto record = (*files)->index->At(position);
    if (!record) return Explain(record.error());
    return record->number;
}

Result<int> TUnixMsgBase::Change(std::span<const MessageNumber> numbers, const MessageValues& values) {
    return ChangeThose(numbers, [&](std::size_t) -> const MessageValues& { return values; });
}

Result<int> TUnixMsgBase::ChangeEach(std::span<const std::pair<MessageNumber, MessageValues>> changes) {
    std::vector<MessageNumber> numbers;
    for (const auto& [number, values] : changes) numbers.push_back(number);
    return ChangeThose(numbers, [&](std::size_t i) -> const MessageValues& { return changes[i].second; });
}

Result<int> TUnixMsgBase::ChangeThose(std::span<const MessageNumber> numbers,
                                      const std::function<const MessageValues&(std::size_t)>& valuesOf) {
    const auto present = shared_->Current();
    if (!present) return Explain(present.error());
    if (numbers.empty() || !(*present)->index) return 0;
    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    OpenFiles& files = *writing->Files();
    MessageBaseChange change;
    change.before = files.index->Counters();
    std::vector<IndexUpdate> updates;
    std::vector<std::pair<std::uint64_t, std::uint32_t>> dataFlags; // position and flag word
    std::vector<IndexEntry> newIds;
    bool newTexts = false;

    const Status done = [&]() -> Status {
        for (std::size_t i = 0; i < numbers.size(); ++i) {
            const MessageNumber number = numbers[i];
            const MessageValues& values = valuesOf(i);
            if (values.setFlags == kNoFlags || values.clearFlags == kNoFlags)
                return Error(ErrorKind::Invalid, "These flags make no sense");
            const auto at = files.index->Find(number);
            if (!at) return at.error();
            if (*at < 0) continue;
            const auto old = files.index->At(*at);
            if (!old) return old.error();
            MessageRecord record = *old;
            record.flags = (record.flags | values.setFlags) & ~values.clearFlags;
            record.extendedFlags =
                (values.extendedFlags.value_or(record.extendedFlags) | values.setExtendedFlags) &
                ~values.clearExtendedFlags;
            record.colour = values.colour.value_or(record.colour);
            record.priority = values.priority.value_or(record.priority);
            record.charset = values.charset.value_or(record.charset);
            record.received = values.received.value_or(record.received);
            if (values.serverId || values.tags || values.memo || values.parent) {
                auto fields = FieldsOf(*files.index, record);
                if (!fields) return fields.error();
                const std::string before = fields->ToBytes();
                if (values.serverId) {
                    SetField(*fields, MessageField::ServerId, *values.serverId);
                    record.imapUid = UidOfText(*values.serverId);
                }
                if (values.tags && CleanTags(*values.tags) != FieldIn(*fields, MessageField::Tags)) {
                    SetField(*fields, MessageField::Tags, CleanTags(*values.tags));
                    record.flags |= MessageFlag::TagsChanged;
                }
                if (values.memo) {
                    SetField(*fields, MessageField::Memo, PackText(*values.memo));
                    record.flags = values.memo->empty() ? record.flags & ~MessageFlag::Memo
                                                        : record.flags | MessageFlag::Memo;
                }
                if (values.parent) {
                    SetField(*fields, MessageField::InReplyTo, values.parent->messageId);
                    SetField(*fields, MessageField::References, PackText(values.parent->references));
                }
                if (const std::string after = fields->ToBytes(); after != before) {
                    IndexEntry entry{record, after};
                    if (auto written = files.index->AddFields({&entry, 1}); !written) return written;
                    record.fieldsOffset = entry.record.fieldsOffset;
                    newTexts = true;
                    if (values.serverId) newIds.push_back({record, after});
                }
            }
            if (record == *old) continue;
            record.changed = StoredNow();
            updates.push_back({*at, record});
            (old->Live() == record.Live() ? change.changed
             : record.Live()              ? change.added
                                          : change.removed)
                .push_back(number);
            if (record.flags != old->flags && record.Complete())
                dataFlags.emplace_back(files.PositionOf(record), record.flags);
        }
        if (updates.empty()) return {};
        std::sort(updates.begin(), updates.end(),
                  [](const IndexUpdate& a, const IndexUpdate& b) { return a.position < b.position; });
        updates.erase(std::unique(updates.begin(), updates.end(),
                                  [](const auto& a, const auto& b) { return a.position == b.position; }),
                      updates.end());
        if (newTexts) // the texts before the records that point to them
            if (auto synced = files.index->Sync(); !synced) return synced;
        if (auto written = files.index->Update(updates); !written) return written;
        // The data file repeats the flags for recovery alone: no need to wait until they are on the disk.
        std::sort(dataFlags.begin(), dataFlags.end());
        for (const auto& [position, flags] : dataFlags)
            if (auto written = WriteDataFlags(*files.data, position, flags); !written) return written;
        return files.index->Sync();
    }();
    if (!done) {
        writing->Doubt();
        return Explain(done.error());
    }
    AddLookups(files, newIds);
    change.after = files.index->Counters();
    { const auto finished = std::move(*writing); }
    const int changed = static_cast<int>(updates.size());
    if (changed > 0) Tell(std::move(change));
    return changed;
}

Result<std::vector<DeletedMessage>> TUnixMsgBase::DeleteMessages(std::span<const MessageNumber> numbers,
                                                                 bool force) {
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    std::vector<DeletedMessage> deleted;
    std::vector<MessageNumber> chosen;
    for (const MessageNumber number : numbers) {
        const auto record = RecordOf(**files, number);
        if (!record && record.error().kind != ErrorKind::NotFound) return Explain(record.error());
        if (!record || !record->Live() || (record->Is(MessageFlag::Parked) && !force)) continue;
        const auto fields = FieldsOf(*(*files)->index, *record);
        deleted.push_back(
            {number, fields ? std::string(FieldIn(*fields, MessageField::ServerId)) : std::string()});
        chosen.push_back(number);
    }
    if (chosen.empty()) return deleted;
    const auto changed =
        Change(chosen, {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked});
    if (!changed) return changed.error();
    return deleted;
}

}
