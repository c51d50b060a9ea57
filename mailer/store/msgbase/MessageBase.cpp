#include "store/msgbase/MessageBase.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"
#include "platform/Clock.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/SharedBase.h"

namespace mailer {

namespace {

constexpr std::uint32_t kNoFlags = 0xFFFFFFFF; // asks for nothing that makes sense
constexpr std::size_t kBlock = 1 << 20;

std::uint32_t Now() {
    return static_cast<std::uint32_t>(platform::SystemClock().NowSeconds().time_since_epoch().count());
}

std::uint32_t StoredTime(std::chrono::sys_seconds time) {
    return static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(time.time_since_epoch().count(), 0, UINT32_MAX));
}

void SetField(TStringContainer& fields, MessageField field, std::string_view value) {
    fields.Set(static_cast<std::uint32_t>(field), value);
}

std::string_view FieldIn(const TStringContainer& fields, MessageField field) {
    return fields.Get(static_cast<std::uint32_t>(field));
}

Result<TStringContainer> FieldsOf(const IndexFile& index, const MessageRecord& record) {
    const auto stored = index.Fields(record);
    if (!stored) return stored.error();
    TStringContainer fields;
    std::string_view bytes = *stored;
    if (!fields.FromBytes(bytes)) return Error(ErrorKind::Damaged, "The texts of a message are damaged");
    return fields;
}

// Tags of blanks alone are no tags.
std::string CleanTags(std::string_view tags) {
    const std::string plain = ReplaceAll(std::string(tags), "\xC2\xA0", " ");
    return Trim(plain).empty() ? std::string() : std::string(Trim(tags));
}

// The flags of other mail programs in the X-Mozilla-Status header.
std::uint32_t FlagsOfMozillaStatus(std::string_view status, std::uint32_t otherwise) {
    std::uint32_t bits = 0;
    const std::string_view digits = Trim(status);
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), bits, 16);
    if (digits.empty() || parsed.ec != std::errc() || parsed.ptr != digits.data() + digits.size())
        return otherwise;
    constexpr struct {
        std::uint32_t theirs, ours;
    } kFlags[] = {{0x0001, MessageFlag::Read},
                  {0x0002, MessageFlag::Replied},
                  {0x0004, MessageFlag::Flagged},
                  {0x0008, MessageFlag::Deleted},
                  {0x1000, MessageFlag::Forwarded}};
    std::uint32_t flags = 0;
    for (const auto& [theirs, ours] : kFlags)
        if (bits & theirs) flags |= ours;
    return flags;
}

// Writes records at the end of a data file in large pieces.
class RecordWriter {
public:
    RecordWriter(ByteFile& file, std::uint64_t end) : file_(file), end_(DataLayout::Align(end)) {}

    // Gives the position of the record.
    Result<std::uint64_t> Add(DataRecord record, const StoredBody& body) {
        const std::uint64_t position = end_ + waiting_.size();
        if (body.size <= kBlock) {
            const auto bytes = body.Bytes();
            if (!bytes) return bytes.error();
            record.bodyCrc = BodyCrc(*bytes);
            waiting_ += EncodeDataRecord(record);
            waiting_ += *bytes;
        } else {
            // Read twice, so that the record's header is right from its first byte on the disk.
            const auto crc = BodyCrc(*body.file, body.offset, body.size);
            if (!crc) return crc.error();
            record.bodyCrc = *crc;
            waiting_ += EncodeDataRecord(record);
            for (std::uint64_t at = 0; at < body.size; at += kBlock) {
                const auto bytes = body.file->ReadExactly(
                    body.offset + at,
                    static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, body.size - at)));
                if (!bytes) return bytes.error();
                waiting_ += *bytes;
                if (auto done = Write(waiting_.size() / DataLayout::kAlignment * DataLayout::kAlignment);
                    !done)
                    return done.error();
            }
        }
        waiting_.resize(DataLayout::Align(waiting_.size()), '\0');
        if (waiting_.size() >= kBlock)
            if (auto done = Write(waiting_.size()); !done) return done.error();
        return position;
    }

    Status Finish() {
        if (auto done = Write(waiting_.size()); !done) return done;
        return file_.Sync();
    }

private:
    Status Write(std::size_t size) {
        if (auto written = file_.WriteAt(end_, std::string_view(waiting_).substr(0, size)); !written)
            return written;
        end_ += size;
        waiting_.erase(0, size);
        return {};
    }

    ByteFile& file_;
    std::uint64_t end_;
    std::string waiting_;
};

}

struct TUnixMsgBase::Prepared {
    DataRecord data;
    StoredBody body; // without a file for an entry that only the index knows
    MessageRecord record;
    TStringContainer fields;
};

NewMessage NewMessage::FromBytes(std::string bytes) {
    NewMessage message;
    message.raw = std::make_shared<MemoryFile>(std::move(bytes));
    return message;
}

TUnixMsgBase::TUnixMsgBase(StoredFiles& files, std::filesystem::path dataFile, MessageBaseOwner* owner)
    : files_(files),
      dataFile_(std::move(dataFile)),
      owner_(owner),
      shared_(SharedBase::For(files, dataFile_)) {}

std::filesystem::path TUnixMsgBase::IndexFile() const { return NewIndexFileName(dataFile_); }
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

// --- Storing

Result<TUnixMsgBase::Prepared> TUnixMsgBase::Prepare(const NewMessage& message) const {
    const auto size = message.raw ? message.raw->Size() : Result<std::uint64_t>(0);
    if (!size) return size.error();
    if (*size == 0) return Error(ErrorKind::Invalid, "An empty message can't be stored");
    if (*size > UINT32_MAX) return Error(ErrorKind::Invalid, "A message of 4 GB or more can't be stored");
    StoredBody body{message.raw, 0, *size};
    if (message.withoutLocalFiles) {
        const auto parsed = ParseRFCMessage(message.raw);
        if (!parsed) return parsed.error();
        if (NamesLocalFiles(*parsed)) {
            std::string clean;
            StringOutput output(clean);
            if (auto copied = CopyWithoutLocalFiles(*parsed, output); !copied) return copied.error();
            body = {std::make_shared<MemoryFile>(clean), 0, clean.size()};
        }
    }
    auto filed = FileMessage(body.file, 0, body.size);
    if (!filed) return filed.error();

    Prepared prepared{{}, body, filed->record, std::move(filed->fields)};
    MessageRecord& record = prepared.record;
    std::uint32_t flags = message.flags;
    if (message.flagsFromMozillaStatus) flags = FlagsOfMozillaStatus(filed->mozillaStatus, flags);
    record.flags = (record.flags & ~MessageFlag::Read) | flags;
    record.extendedFlags = message.extendedFlags;
    record.colour = message.colour;
    if (message.charset) record.charset = *message.charset;
    if (message.charset || filed->subjectIsRaw) prepared.data.charset = record.charset;
    if (message.isOurs) SetField(prepared.fields, MessageField::IsOurs, "1");
    record.received = message.received.time_since_epoch().count() == 0 ? Now() : StoredTime(message.received);
    if (record.date == 0) record.date = record.received;
    record.changed = Now();
    record.imapUid = UidOfText(message.serverId);
    if (!message.serverId.empty()) SetField(prepared.fields, MessageField::ServerId, message.serverId);
    if (!message.extra.empty()) SetField(prepared.fields, MessageField::Extra, message.extra);
    if (const std::string tags = CleanTags(message.tags); !tags.empty())
        SetField(prepared.fields, MessageField::Tags, tags);
    if (!message.memo.empty()) {
        SetField(prepared.fields, MessageField::Memo, PackText(message.memo));
        record.flags |= MessageFlag::Memo;
    }
    return prepared;
}

Result<std::vector<MessageNumber>> TUnixMsgBase::Store(std::vector<Prepared> messages) {
    if (messages.empty()) return std::vector<MessageNumber>();
    auto writing = shared_->BeginWriting();
    if (!writing) return Explain(writing.error());
    OpenFiles& files = *writing->Files();
    const auto end = files.data->Size();
    if (!end) return Explain(end.error());

    MessageBaseChange change;
    change.before = files.index->Counters();
    std::vector<IndexEntry> entries;
    bool onlyInIndex = false; // something that no data record could bring back
    const Status done = [&]() -> Status {
        RecordWriter writer(*files.data, std::max<std::uint64_t>(*end, files.headerSize));
        MessageNumber number = files.index->NextNumber();
        for (Prepared& message : messages) {
            message.record.number = number++;
            change.added.push_back(message.record.number);
            if (message.body.file) {
                DataRecord& data = message.data;
                data.stored = message.record.received;
                data.number = message.record.number;
                data.flags = message.record.flags;
                data.colour = message.record.colour;
                data.priority = message.record.priority;
                data.bodySize = static_cast<std::uint32_t>(message.body.size);
                const auto position = writer.Add(data, message.body);
                if (!position) return position.error();
                message.record.dataOffset = *position - files.headerSize;
            }
            onlyInIndex |= !message.body.file || message.record.extendedFlags != 0;
            for (const MessageField field : {MessageField::ServerId, MessageField::Memo, MessageField::Extra,
                                             MessageField::Tags, MessageField::IsOurs})
                onlyInIndex |= !FieldIn(message.fields, field).empty();
            entries.push_back({message.record, message.fields.ToBytes()});
        }
        if (auto written = writer.Finish(); !written) return written;
        const bool lasting =
            onlyInIndex || files.unsynced + static_cast<int>(entries.size()) > OpenFiles::kMaxUnsynced;
        if (auto written = files.index->Append(entries, lasting); !written) return written;
        files.unsynced = lasting ? 0 : files.unsynced + static_cast<int>(entries.size());
        return {};
    }();
    if (!done) {
        // Nothing was reported, so nothing stays. Should this fail too, the next opening finds the rest.
        if (auto cut = files.data->Resize(*end); !cut) writing->Doubt();
        writing->Doubt();
        return Explain(done.error());
    }
    AddLookups(files, entries);
    change.after = files.index->Counters();
    { const auto finished = std::move(*writing); }
    std::vector<MessageNumber> numbers = change.added;
    Tell(std::move(change));
    return numbers;
}

Result<std::vector<MessageNumber>> TUnixMsgBase::AddMessages(std::span<const NewMessage> messages) {
    std::vector<Prepared> prepared;
    for (const NewMessage& message : messages) {
        auto one = Prepare(message);
        if (!one) return one.error();
        prepared.push_back(std::move(*one));
    }
    return Store(std::move(prepared));
}

Result<MessageNumber> TUnixMsgBase::AddMessage(const NewMessage& message) {
    auto numbers = AddMessages({&message, 1});
    if (!numbers) return numbers.error();
    return numbers->front();
}

Status TUnixMsgBase::StoreBody(MessageNumber number, std::shared_ptr<const ByteFile> raw, BodyPart part) {
    NewMessage fresh;
    fresh.raw = std::move(raw);
    auto prepared = Prepare(fresh);
    if (!prepared) return prepared.error();

    auto writing = shared_->BeginWriting();
    if (!writing) return Explain(writing.error());
    OpenFiles& files = *writing->Files();
    const auto at = files.index->Find(number);
    if (!at) return Explain(at.error());
    auto record = files.index->At(*at);
    if (!record) return Explain(record.error());
    const auto end = files.data->Size();
    if (!end) return Explain(end.error());
    MessageBaseChange change;
    change.before = files.index->Counters();

    record->flags &= ~MessageFlag::Incomplete;
    if (part == BodyPart::Header) record->flags |= MessageFlag::HeaderOnly;
    if (part == BodyPart::SomeParts) record->flags |= MessageFlag::SomeParts;
    if (part != BodyPart::Header) {
        record->flags |= prepared->record.flags;
        record->priority = prepared->record.priority;
    }
    if (part == BodyPart::Whole) record->size = prepared->record.size;
    DataRecord data;
    data.stored = record->received;
    data.number = number;
    data.flags = record->flags;
    data.charset = record->charset;
    data.colour = record->colour;
    data.priority = record->priority;
    data.bodySize = static_cast<std::uint32_t>(prepared->body.size);
    const Status done = [&]() -> Status {
        RecordWriter writer(*files.data, std::max<std::uint64_t>(*end, files.headerSize));
        const auto position = writer.Add(data, prepared->body);
        if (!position) return position.error();
        if (auto written = writer.Finish(); !written) return written;
        record->dataOffset = *position - files.headerSize;
        record->changed = Now();
        const IndexUpdate update{*at, *record};
        if (auto written = files.index->Update({&update, 1}); !written) return written;
        return files.index->Sync();
    }();
    if (!done) {
        writing->Doubt();
        return Explain(done.error());
    }
    change.changed = {number};
    change.after = files.index->Counters();
    { const auto finished = std::move(*writing); }
    Tell(std::move(change));
    return {};
}

// --- Reading

namespace {

Result<MessageRecord> RecordOf(const OpenFiles& files, MessageNumber number) {
    const auto at = files.index ? files.index->Find(number) : Result<int>(-1);
    if (!at) return at.error();
    if (*at < 0) return Error(ErrorKind::NotFound, "There is no such message");
    return files.index->At(*at);
}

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

// --- Changing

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
    auto writing = shared_->BeginWriting();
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
            record.extendedFlags = values.extendedFlags.value_or(record.extendedFlags);
            record.colour = values.colour.value_or(record.colour);
            record.priority = values.priority.value_or(record.priority);
            record.charset = values.charset.value_or(record.charset);
            record.received = values.received.value_or(record.received);
            if (values.serverId || values.tags || values.memo) {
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
                if (const std::string after = fields->ToBytes(); after != before) {
                    const auto offset = files.index->AddFields(after);
                    if (!offset) return offset.error();
                    record.fieldsOffset = *offset;
                    newTexts = true;
                    if (values.serverId) newIds.push_back({record, after});
                }
            }
            if (record == *old) continue;
            record.changed = Now();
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

// --- Copying

Result<TUnixMsgBase::Prepared> TUnixMsgBase::PrepareCopy(TUnixMsgBase& source, MessageNumber number,
                                                         const CopyOptions& options) const {
    const auto files = source.shared_->Current();
    if (!files) return source.Explain(files.error());
    const auto record = RecordOf(**files, number);
    if (!record) return record.error();
    auto fields = FieldsOf(*(*files)->index, *record);
    if (!fields) return source.Explain(fields.error());

    Prepared copy{{}, {}, *record, std::move(*fields)};
    copy.data.charset = record->charset;
    if (!record->Is(MessageFlag::NoBody)) {
        auto body = source.FindBody(number, Need::WhatIsThere);
        if (!body) return body.error();
        copy.body = std::move(*body);
    }
    constexpr std::uint32_t kCarriedBit13 = 1u << 13, kServerBit19 = 1u << 19;
    std::uint32_t& flags = copy.record.flags;
    flags &= ~(MessageFlag::Deleted | kCarriedBit13);
    if (options.asNew) {
        flags &= ~(MessageFlag::MarkedCopy | kServerBit19 | MessageFlag::GoneFromServer);
        copy.record.imapUid = 0;
        SetField(copy.fields, MessageField::ServerId, "");
    }
    if (options.mark) flags |= MessageFlag::MarkedCopy;
    if (options.markRead) flags |= MessageFlag::Read;
    if (options.unpark) flags &= ~MessageFlag::Parked;
    copy.record.changed = Now();
    return copy;
}

Result<std::vector<MessageNumber>> TUnixMsgBase::CopyMessagesFrom(TUnixMsgBase& source,
                                                                  std::span<const MessageNumber> numbers,
                                                                  const CopyOptions& options) {
    if (IsSameBase(source)) return Error(ErrorKind::Invalid, "The messages are in this folder already");
    if (!options.incomplete || options.move) {
        std::vector<MessageNumber> missing;
        for (const MessageNumber number : numbers) {
            const auto record = source.GetRecord(number);
            if (!record) return record.error();
            if (!record->Complete()) missing.push_back(number);
        }
        if (!missing.empty() && source.owner_) source.owner_->FetchBodies(missing);
        for (const MessageNumber number : missing) {
            const auto record = source.GetRecord(number);
            if (!record) return record.error();
            if (!record->Complete())
                return source.Explain(
                    Error(ErrorKind::NotFound, "The text of a message is not here and could not be fetched"));
        }
    }
    std::vector<Prepared> copies;
    for (const MessageNumber number : numbers) {
        auto copy = PrepareCopy(source, number, options);
        if (!copy) return copy.error();
        copies.push_back(std::move(*copy));
    }
    auto stored = Store(std::move(copies));
    if (!stored) {
        if (stored.error().kind != ErrorKind::NoSpace) return stored.error();
        const auto name = [](const TUnixMsgBase& base) {
            return base.owner_ ? base.owner_->DisplayName() : base.dataFile_.string();
        };
        const Text text = options.move ? Text::NoFreeDiskSpaceToMove : Text::NoFreeDiskSpaceToCopy;
        return Error(ErrorKind::NoSpace, ReplaceAll(ReplaceAll(GetLng(text), "#SRCFOLDER#", name(source)),
                                                    "#DSTFOLDER#", name(*this)));
    }
    if (options.move)
        if (auto deleted = source.DeleteMessages(numbers, options.force); !deleted) return deleted.error();
    return stored;
}

}
