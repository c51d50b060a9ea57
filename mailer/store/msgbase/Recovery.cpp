// The checks and small repairs that happen when a base is opened.

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "core/Texts.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/StoppableReads.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// Turns an error of kind Damaged into the answer "no".
template <class T>
Result<bool> NotIfDamaged(const Result<T>& failed) {
    return failed.error().kind == ErrorKind::Damaged ? Result<bool>(false) : failed.error();
}

// Returns where the last record that the index knows ends.
Result<std::uint64_t> KnownEnd(const OpenFiles& files, std::uint64_t dataSize) {
    const auto endOf = [&](const MessageRecord& record) -> Result<std::uint64_t> {
        const auto text = LocateText(files, record);
        if (!text) return text.error();
        return text->End();
    };
    const IndexFile& index = *files.index;
    if (const auto last = index.At(index.Count() - 1); last && !last->Is(MessageFlag::NoBody)) {
        const auto end = endOf(*last);
        if (!end || DataLayout::NextStart(*end) >= dataSize) return end;
    }
    // Texts that were stored after their summaries are not in the order of the index.
    std::optional<MessageRecord> latest;
    for (int first = 0; first < index.Count(); first += IndexFile::kBlockRecords) {
        const auto records = index.Range(first, IndexFile::kBlockRecords);
        if (!records) return records.error();
        for (const MessageRecord& record : *records)
            if (!record.Is(MessageFlag::NoBody) && (!latest || record.dataOffset > latest->dataOffset))
                latest = record;
    }
    return latest ? endOf(*latest) : std::uint64_t{files.headerSize};
}

// Points a message that has no whole, intact text at the text that was being stored for it.
Status TakeNewVersion(OpenFiles& files, int position, MessageRecord record, IndexEntry fresh) {
    const auto fields = FieldsOf(*files.index, record);
    if (!fields) return fields.error();
    record.dataOffset = fresh.record.dataOffset;
    record.flags = (record.flags & ~(MessageFlag::Incomplete | MessageFlag::Damaged)) |
                   (fresh.record.flags & (MessageFlag::Incomplete | MessageFlag::Attachments));
    if (record.Complete()) record.size = fresh.record.size;
    IndexEntry entry{record, RenewFields(record, *fields, ParseFields(fresh.fields)).ToBytes()};
    if (auto written = files.index->AddFields({&entry, 1}); !written) return written;
    if (auto synced = files.index->Sync(); !synced) return synced;
    const IndexUpdate update{position, entry.record};
    return files.index->Update({&update, 1});
}

Status IndexLateRecord(OpenFiles& files, FoundRecord found) {
    IndexFile& index = *files.index;
    DataRecord& header = found.record;
    // Its index record may have been written without being counted. That has more than the data file knows.
    if (const auto slot = index.Slot(index.Count()); slot && slot->number == header.number &&
                                                     slot->number >= index.NextNumber() &&
                                                     files.PositionOf(*slot) == found.position)
        if (auto fields = index.Fields(*slot)) {
            IndexEntry entry{*slot, std::move(*fields)};
            return index.Append({&entry, 1});
        }

    if (header.number < 0 || header.number - kLargestNumberGap > index.NextNumber())
        ForgetNumberAndFlags(header);
    auto entry = EntryOfRecord(files, found.position, header);
    if (!entry) return entry.error();
    const auto at = index.Find(header.number);
    if (!at) return at.error();
    if (*at >= 0) {
        const auto older = index.At(*at);
        if (!older) return older.error();
        const auto intact = HasIntactText(files, *older);
        if (!intact) return intact.error();
        if (!*intact) return TakeNewVersion(files, *at, *older, std::move(*entry));
    }
    if (header.number < index.NextNumber()) {
        header.number = entry->record.number = index.NextNumber();
        if (!files.onlyToRead)
            if (auto written = WriteRecordHeader(*files.data, found.position, header); !written)
                return written;
    }
    return index.Append({&*entry, 1});
}

}

Result<IndexEntry> EntryOfRecord(const OpenFiles& files, std::uint64_t position, const DataRecord& record) {
    auto filed = FileMessage(files.data, position + record.headerSize, record.bodySize);
    if (!filed) return filed.error();
    IndexEntry entry{filed->record, filed->fields.ToBytes()};
    entry.record.dataOffset = position - files.headerSize;
    entry.record.number = record.number;
    if (record.number != 0 || record.flags != 0) entry.record.flags = record.flags;
    if (record.charset != 0) entry.record.charset = record.charset;
    entry.record.colour = record.colour;
    entry.record.priority = record.priority;
    entry.record.size = record.bodySize;
    // A time of 0 would make a message the oldest of its folder, and the next purge would take it.
    std::uint32_t& received = entry.record.received;
    received = record.stored != 0 ? record.stored : entry.record.date;
    if (received == 0) received = StoredNow();
    // It may be old mail that was filed just before a crash, which a purge must not take for old here.
    entry.record.changed = StoredNow();
    if (entry.record.date == 0) entry.record.date = received;
    return entry;
}

Result<bool> EndIsSound(const OpenFiles& files) {
    const int count = files.index->Count();
    const auto records =
        files.index->Range(std::max(0, count - OpenFiles::kMaxUnsynced), OpenFiles::kMaxUnsynced);
    if (!records) return NotIfDamaged(records);
    for (const MessageRecord& record : *records) {
        if (const auto fields = files.index->Fields(record); !fields) return NotIfDamaged(fields);
        if (record.Is(MessageFlag::NoBody | MessageFlag::Damaged)) continue;
        const auto stored = ReadDataRecord(*files.data, files.PositionOf(record));
        if (!stored) return stored.error();
        if (!*stored) return false;
        // An index of another time points to other messages.
        const MessageNumber number = (*stored)->number;
        if (number != record.number && number > 0 && files.index->Find(number).ValueOr(-1) >= 0) return false;
    }
    return true;
}

Result<bool> IndexIsSound(const OpenFiles& files) {
    const std::uint64_t indexSize = files.index->Size();
    const auto dataSize = files.data->Size();
    if (!dataSize) return dataSize.error();
    MessageRecord lastTexts;
    MessageNumber lastNumber = 0;
    std::uint32_t checked = 0;
    Status goesOn;
    const auto isSound = files.index->IsSound([&](const MessageRecord& record) {
        if (checked++ % IndexFile::kBlockRecords == 0 && !(goesOn = CheckStop())) return false;
        if (record.number <= lastNumber || record.fieldsOffset >= indexSize) return false;
        lastNumber = record.number;
        const std::uint64_t end = files.PositionOf(record) + DataLayout::kSmallestRecordHeader +
                                  (record.Complete() ? record.size : 0);
        if (!record.Is(MessageFlag::NoBody) && end > *dataSize) return false;
        if (record.fieldsOffset >= lastTexts.fieldsOffset) lastTexts = record;
        return true;
    });
    if (!goesOn) return goesOn.error();
    if (!isSound) return NotIfDamaged(isSound);
    if (!*isSound || lastTexts.number == 0) return *isSound;
    const auto fields = files.index->Fields(lastTexts);
    return fields ? Result<bool>(true) : NotIfDamaged(fields);
}

Status IndexLateRecords(OpenFiles& files) {
    const auto size = files.data->Size();
    if (!size) return size.error();
    const auto known = KnownEnd(files, *size);
    if (!known) return known.error();
    // A record that passes the end of the file was being written when the program was killed, so it was never
    // reported as stored. Anything else stays.
    const auto cutAt = [&](std::uint64_t position) {
        return files.onlyToRead ? Status() : files.data->Resize(position);
    };
    for (std::uint64_t end = *known; DataLayout::NextStart(end) < *size;) {
        const std::uint64_t start =
            end == files.headerSize ? DataLayout::Align(end) : DataLayout::NextStart(end);
        const auto next = NextDataRecord(*files.data, end);
        if (!next) return next.error();
        if (!*next) return *size - start < DataLayout::kRecordHeaderSize ? cutAt(start) : Status();
        end = (*next)->End();
        if (end > *size) return cutAt((*next)->position);
        if ((*next)->intact)
            if (auto indexed = IndexLateRecord(files, **next); !indexed) return indexed;
    }
    return {};
}

Result<fs::path> KeepBackup(const fs::path& file, std::string_view stem) {
    for (int n = -1; n < 1000; ++n) {
        const fs::path name = fs::path(file).replace_extension(std::string(stem.substr(0, 2)) +
                                                               (n < 0 ? "K" : std::to_string(n)));
        if (::link(file.c_str(), name.c_str()) == 0) return name;
        if (errno == EEXIST) continue;
        std::error_code failure; // a file system without links
        if (fs::copy_file(file, name, failure)) return name;
        if (failure != std::errc::file_exists)
            return platform::SystemError(FormatText(NamedText::CannotKeepCopy, file.string()),
                                         failure.value());
    }
    return Error(ErrorKind::Exists, FormatText(NamedText::TooManyOldCopies, file.string()));
}

Result<fs::path> SavePart(SharedBase& base, const ByteFile& data, std::uint64_t from, std::uint64_t to) {
    const fs::path folder = base.Paths().data.parent_path();
    int last = 0;
    std::error_code ignored;
    for (fs::directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored)) {
        const std::string name = entry->path().filename().string();
        int number = 0;
        if (std::sscanf(name.c_str(), "part%d.bin", &number) == 1) last = std::max(last, number);
    }
    char name[32];
    std::snprintf(name, sizeof name, "part%04d.bin", last + 1);
    auto file = base.Files().Open(folder / name, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    constexpr std::uint64_t kBlock = 1 << 20;
    for (std::uint64_t at = from; at < to; at += kBlock) {
        const auto bytes = data.ReadExactly(at, static_cast<std::size_t>(std::min(kBlock, to - at)));
        if (!bytes) return bytes.error();
        if (auto written = (*file)->WriteAt(at - from, *bytes); !written) return written.error();
    }
    if (auto synced = (*file)->Sync(); !synced) return synced.error();
    return folder / name;
}

}
