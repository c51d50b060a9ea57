#include <algorithm>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace {

constexpr std::size_t kBlock = 1 << 20;
// A text up to this size that is copied is read only once.
constexpr std::size_t kKeptText = 32 * 1024;

std::uint32_t StoredTime(std::chrono::sys_seconds time) {
    return static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(time.time_since_epoch().count(), 0, UINT32_MAX));
}

// Writes records at the end of a data file in large pieces.
class RecordWriter {
public:
    RecordWriter(ByteFile& file, std::uint64_t end) : file_(file), end_(DataLayout::Align(end)) {}

    // Returns the position of the record. `crc` is the checksum of a text that is copied from another base.
    Result<std::uint64_t> Add(DataRecord record, const StoredBody& body,
                              std::optional<std::uint32_t> crc = {}) {
        const std::uint64_t position = end_ + waiting_.size();
        if (body.size <= kBlock) {
            const auto bytes = body.Bytes();
            if (!bytes) return bytes.error();
            record.bodyCrc = crc ? *crc : BufCrc32(*bytes);
            waiting_ += EncodeDataRecord(record);
            waiting_ += *bytes;
        } else {
            // The text is read twice, so that the header is right as soon as it is on disk.
            const auto computed = crc ? *crc : BodyCrc(*body.file, body.offset, body.size);
            if (!computed) return computed.error();
            record.bodyCrc = *computed;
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
        waiting_.resize(DataLayout::NextStart(waiting_.size()), '\0');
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
    std::optional<std::uint32_t> crc = {}; // The stored checksum of a copied text.
    bool hasDate = false;                  // The text has a usable Date header.
};

NewMessage NewMessage::FromBytes(std::string bytes) {
    NewMessage message;
    message.raw = std::make_shared<MemoryFile>(std::move(bytes));
    return message;
}

Result<TUnixMsgBase::Prepared> TUnixMsgBase::Prepare(const NewMessage& message) const {
    const auto size = message.raw ? message.raw->Size() : Result<std::uint64_t>(0);
    if (!size) return size.error();
    if (*size == 0) return Error(ErrorKind::Invalid, GetLng(NamedText::EmptyMessageNotStored));
    if (*size > UINT32_MAX) return Error(ErrorKind::Invalid, GetLng(NamedText::HugeMessageNotStored));
    StoredBody body{message.raw, 0, *size};
    if (message.withoutLocalFiles) {
        const auto parsed = ParseRFCMessage(message.raw);
        if (!parsed) return parsed.error();
        if (NamesLocalFiles(*parsed)) {
            std::string clean;
            StringOutput output(clean);
            if (auto copied = CopyWithoutLocalFiles(*parsed, output); !copied) return copied.error();
            const std::uint64_t cleanSize = clean.size();
            body = {std::make_shared<MemoryFile>(std::move(clean)), 0, cleanSize};
        }
    }
    auto filed = FileMessage(body.file, 0, body.size, message.isOurs);
    if (!filed) return filed.error();

    Prepared prepared{{}, body, filed->record, std::move(filed->fields)};
    MessageRecord& record = prepared.record;
    record.flags = (record.flags & ~MessageFlag::Read) | message.flags;
    record.extendedFlags = message.extendedFlags;
    record.colour = message.colour;
    if (message.charset) record.charset = *message.charset;
    if (message.charset || filed->subjectIsRaw) prepared.data.charset = record.charset;
    if (message.isOurs) SetField(prepared.fields, MessageField::IsOurs, "1");
    record.received =
        message.received.time_since_epoch().count() == 0 ? StoredNow() : StoredTime(message.received);
    prepared.hasDate = record.date != 0;
    if (record.date == 0) record.date = record.received;
    record.changed = StoredNow();
    record.imapUid = UidOfText(message.serverId);
    if (!message.serverId.empty()) SetField(prepared.fields, MessageField::ServerId, message.serverId);
    if (!message.extra.empty()) SetField(prepared.fields, MessageField::Extra, message.extra);
    if (const std::string tags = CleanTags(message.tags); !tags.empty())
        SetField(prepared.fields, MessageField::Tags, tags);
    if (!message.memo.empty()) {
        SetField(prepared.fields, MessageField::Memo, PackText(message.memo));
        record.flags |= MessageFlag::Memo;
    }
    if (message.summarySize) {
        prepared.body = {};
        record.size = *message.summarySize;
        record.flags = (record.flags & ~MessageFlag::Incomplete) | MessageFlag::NoBody;
    }
    return prepared;
}

Result<std::vector<MessageNumber>> TUnixMsgBase::Store(std::vector<Prepared> messages) {
    if (messages.empty()) return std::vector<MessageNumber>();
    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    OpenFiles& files = *writing->Files();
    const auto end = files.data->Size();
    if (!end) return Explain(end.error());

    if (messages.size() >= static_cast<std::size_t>(INT32_MAX - files.index->NextNumber()))
        return Explain(Error(ErrorKind::Invalid, GetLng(NamedText::FolderIsFull)));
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
                const auto position = writer.Add(data, message.body, message.crc);
                if (!position) return position.error();
                message.record.dataOffset = *position - files.headerSize;
            }
            onlyInIndex |= !message.body.file || message.record.extendedFlags != 0;
            for (const MessageField field : kIndexOnlyFields)
                onlyInIndex |= !FieldIn(message.fields, field).empty();
            entries.push_back({message.record, message.fields.ToBytes()});
        }
        if (auto written = writer.Finish(); !written) return written;
        const bool lasting =
            onlyInIndex || files.unsynced + static_cast<int>(entries.size()) > OpenFiles::kMaxUnsynced;
        if (auto written = files.index->Append(entries, lasting); !written) return written;
        files.unsynced = lasting ? 0 : files.unsynced + static_cast<int>(entries.size());
        // Only the index header vouches for an entry without a data record.
        const bool hasSummaries =
            std::ranges::any_of(messages, [](const Prepared& m) { return !m.body.file; });
        return hasSummaries ? files.index->Sync() : Status();
    }();
    if (!done) {
        // Nothing was reported as stored, so nothing stays. If cutting fails too, the next opening indexes
        // the rest.
        if (auto cut = files.data->Resize(*end); !cut) LogError("MBase", cut.error().text);
        writing->MarkSuspect();
        return Explain(done.error());
    }
    AddLookups(files, entries);
    change.after = files.index->Counters();
    {
        const auto finished = std::move(*writing);
    }
    std::vector<MessageNumber> numbers = change.added;
    Notify(std::move(change));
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

Result<std::vector<MessageNumber>> TUnixMsgBase::StoreBodies(std::span<const NewBody> bodies) {
    return Mending([&] { return StoreBodiesOnce(bodies); });
}

// A provider's copy of a sent message does not name the blind recipients, whom the index may know.
static void KeepMoreRecipients(const TStringContainer& old, TStringContainer& fresh) {
    const auto addresses = [](const TStringContainer& fields) {
        std::set<std::string_view, LessNoCase> found;
        for (const std::string_view address : Split(FieldIn(fields, MessageField::RecipientAddresses), ','))
            if (!Trim(address).empty()) found.insert(Trim(address));
        return found;
    };
    const auto known = addresses(old), named = addresses(fresh);
    if (known.size() <= named.size() || !std::ranges::includes(known, named, LessNoCase())) return;
    for (const MessageField field : {MessageField::RecipientAddresses, MessageField::RawRecipientNames})
        SetField(fresh, field, FieldIn(old, field));
}

Result<std::vector<MessageNumber>> TUnixMsgBase::StoreBodiesOnce(std::span<const NewBody> bodies) {
    std::vector<MessageNumber> found;
    if (bodies.empty()) return found;
    std::map<MessageNumber, std::pair<Prepared, BodyPart>> texts; // The last one for each number counts.
    for (const NewBody& body : bodies) {
        auto prepared = Prepare({.raw = body.raw});
        if (!prepared) return prepared.error();
        texts.insert_or_assign(body.number, std::pair(std::move(*prepared), body.part));
    }

    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    OpenFiles& files = *writing->Files();
    const auto end = files.data->Size();
    if (!end) return Explain(end.error());
    MessageBaseChange change;
    change.before = files.index->Counters();
    std::vector<IndexEntry> entries;
    std::vector<IndexUpdate> updates;
    const Status done = [&]() -> Status {
        RecordWriter writer(*files.data, std::max<std::uint64_t>(*end, files.headerSize));
        for (auto& [number, text] : texts) {
            auto& [prepared, part] = text;
            const auto at = files.index->Find(number);
            if (!at) return at.error();
            if (*at < 0) continue;
            found.push_back(number);
            auto record = files.index->At(*at);
            if (!record) return record.error();
            if (record->Complete()) {
                // Only a whole text replaces a whole text, and only a damaged one.
                const auto keeps = part == BodyPart::Whole ? HasIntactText(files, *record) : true;
                if (!keeps) return keeps.error();
                if (*keeps) continue;
                record->changed = StoredNow();
            }
            const auto oldFields = FieldsOf(*files.index, *record);
            if (!oldFields) return oldFields.error();

            // A summary does not have the header's priority, but perhaps one that the user has set.
            if (record->Is(MessageFlag::NoBody) && record->priority == 0)
                record->priority = prepared.record.priority;
            record->flags &= ~(MessageFlag::Incomplete | MessageFlag::Damaged);
            if (part == BodyPart::Header) record->flags |= MessageFlag::HeaderOnly;
            if (part == BodyPart::SomeParts) record->flags |= MessageFlag::SomeParts;
            if (part != BodyPart::Header) record->flags |= prepared.record.flags;
            if (part == BodyPart::Whole) record->size = prepared.record.size;
            if (record->charset == 0) record->charset = prepared.record.charset;
            if (prepared.hasDate) record->date = prepared.record.date;
            const auto position = writer.Add(DataRecordOf(*record, prepared.body.size), prepared.body);
            if (!position) return position.error();
            record->dataOffset = *position - files.headerSize;
            KeepMoreRecipients(*oldFields, prepared.fields);
            entries.push_back(
                {*record, RenewFields(*record, *oldFields, std::move(prepared.fields)).ToBytes()});
            updates.push_back({*at, *record});
            change.changed.push_back(number);
        }
        if (entries.empty()) return {};
        if (auto written = writer.Finish(); !written) return written;
        if (auto written = files.index->AddFields(entries); !written) return written;
        if (auto synced = files.index->Sync(); !synced) return synced;
        for (std::size_t i = 0; i < entries.size(); ++i) updates[i].record = entries[i].record;
        if (auto written = files.index->Update(updates); !written) return written;
        return files.index->Sync();
    }();
    if (!done) {
        writing->MarkSuspect();
        return Explain(done.error());
    }
    AddLookups(files, entries);
    change.after = files.index->Counters();
    {
        const auto finished = std::move(*writing);
    }
    if (!entries.empty()) Notify(std::move(change));
    return found;
}

Status TUnixMsgBase::StoreBody(MessageNumber number, std::shared_ptr<const ByteFile> raw, BodyPart part) {
    const NewBody body{number, std::move(raw), part};
    const auto found = StoreBodies({&body, 1});
    if (!found) return found.error();
    return found->empty() ? Error(ErrorKind::NotFound, GetLng(NamedText::NoSuchMessage)) : Status();
}

std::string ExtraOfCopy(const TMailMessage& original, const MessageBaseOwner& from,
                        const MessageBaseOwner& to) {
    const std::string_view extra = original.Get(MessageField::Extra);
    const bool isReceived = original.Get(MessageField::IsOurs).empty();
    return extra.empty() && isReceived && to.AccountId() == 0 ? NoteReceiver(from.AccountId())
                                                              : std::string(extra);
}

Result<TUnixMsgBase::Prepared> TUnixMsgBase::PrepareCopy(TUnixMsgBase& source, MessageNumber number,
                                                         const CopyOptions& options) const {
    const auto message = source.GetMessage(number);
    if (!message) return message.error();
    const auto found = source.FindRecord(number);
    if (!found) return found.error();
    const auto& [files, record] = *found;

    Prepared copy{{}, {}, record, (*message)->Fields()};
    copy.data.charset = record.charset;
    if (!record.Is(MessageFlag::NoBody)) {
        // The copy keeps the stored checksum, so that copying never hides damage.
        const auto text = LocateText(*files, record);
        if (!text) return source.Explain(text.error());
        copy.body = {files->data, text->TextOffset(), text->record.bodySize};
        Result<bool> intact = false;
        if (auto bytes = copy.body.size <= kKeptText ? copy.body.Bytes() : Error("")) {
            intact = BufCrc32(*bytes) == text->record.bodyCrc;
            copy.body = {std::make_shared<MemoryFile>(std::move(*bytes)), 0, copy.body.size};
        } else {
            intact = IsIntact(*files->data, text->position, text->record);
        }
        if (!intact) return source.Explain(intact.error());
        if (text->record.bodySize == 0)
            return source.Explain(Error(ErrorKind::Damaged, GetLng(NamedText::MessageTextDamaged)));
        copy.crc = text->record.bodyCrc;
        if (record.Complete()) copy.record.size = text->record.bodySize;
        if (!*intact && !record.Is(MessageFlag::Damaged)) {
            copy.record.flags |= MessageFlag::Damaged;
            TellUser(FormatText(NamedText::DamagedMessageCopied,
                                source.owner_ ? source.owner_->DisplayName() : source.dataFile_.string()));
        }
    }
    std::uint32_t& flags = copy.record.flags;
    flags &= ~(MessageFlag::Deleted | MessageFlag::AwaitsRules | MessageFlag::SendingConfirmed);
    if (options.asNew) {
        flags &= ~(MessageFlag::MarkedCopy | MessageFlag::OnServer | MessageFlag::GoneFromServer);
        copy.record.imapUid = 0;
        SetField(copy.fields, MessageField::ServerId, "");
    }
    if (source.owner_ && owner_)
        SetField(copy.fields, MessageField::Extra, ExtraOfCopy(**message, *source.owner_, *owner_));
    if (options.mark) flags |= MessageFlag::MarkedCopy;
    if (options.markRead) flags |= MessageFlag::Read;
    if (options.unpark) flags &= ~MessageFlag::Parked;
    const MessageValues& values = options.values;
    flags = (flags | values.setFlags) & ~values.clearFlags;
    copy.record.extendedFlags =
        ((copy.record.extendedFlags & ~ExtendedFlag::RunningRules) | values.setExtendedFlags) &
        ~values.clearExtendedFlags;
    copy.record.colour = values.colour.value_or(copy.record.colour);
    if (values.priority && IsPlausiblePriority(*values.priority)) copy.record.priority = *values.priority;
    if (values.tags) {
        SetField(copy.fields, MessageField::Tags, CleanTags(*values.tags));
        flags |= MessageFlag::TagsChanged;
    }
    if (values.memo) {
        SetField(copy.fields, MessageField::Memo, PackText(*values.memo));
        flags = values.memo->empty() ? flags & ~MessageFlag::Memo : flags | MessageFlag::Memo;
    }
    copy.record.changed = StoredNow();
    return copy;
}

Result<std::vector<MessageNumber>> TUnixMsgBase::CopyMessagesFrom(TUnixMsgBase& source,
                                                                  std::span<const MessageNumber> numbers,
                                                                  const CopyOptions& options) {
    if (IsSameBase(source)) return Error(ErrorKind::Invalid, GetLng(NamedText::MessagesAlreadyInFolder));
    if (!options.incomplete || options.move) {
        std::vector<MessageNumber> missing;
        for (const MessageNumber number : numbers) {
            const auto record = source.GetRecord(number);
            if (!record) return record.error();
            if (options.move && !options.force && record->Is(MessageFlag::Parked))
                return Error(ErrorKind::Refused, GetLng(NamedText::ParkedNotMoved));
            if (!record->Complete()) missing.push_back(number);
        }
        if (!missing.empty() && source.owner_) source.owner_->FetchBodies(missing);
        for (const MessageNumber number : missing) {
            const auto record = source.GetRecord(number);
            if (!record) return record.error();
            if (!record->Complete())
                return source.Explain(Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotFetched)));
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
        const TextId text = options.move ? Text::NoFreeDiskSpaceToMove : Text::NoFreeDiskSpaceToCopy;
        return Error(ErrorKind::NoSpace, ReplaceAll(ReplaceAll(GetLng(text), "#SRCFOLDER#", name(source)),
                                                    "#DSTFOLDER#", name(*this)));
    }
    if (options.move && !options.callerDeletes)
        if (auto deleted = source.DeleteMessages(numbers, true); !deleted) return deleted.error();
    return stored;
}

}
