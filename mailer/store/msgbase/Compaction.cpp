#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/IndexFile.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/SharedBase.h"

namespace mailer {

namespace {

constexpr std::size_t kBatch = 4096;

// Copies records from one data file to the end of another, unchanged but for the length of their headers.
class RecordCopier {
public:
    RecordCopier(const OpenFiles& from, ByteFile& to) : from_(from), out_(to) {}

    Status Begin() { return out_.Write(MakeDataFileHeader()); }

    // Gives the new offset. An error of kind Damaged when the message is not what was stored, unless it is
    // taken as it is.
    Result<std::uint64_t> Copy(const MessageRecord& message, bool asItIs = false) {
        const std::uint64_t position = from_.PositionOf(message);
        const auto stored = ReadDataRecord(*from_.data, position);
        if (!stored) return stored.error();
        if (!*stored) return Error(ErrorKind::Damaged, "A stored message can't be found in its file");
        DataRecord record = **stored;
        record.number = message.number;
        record.flags = message.flags;
        if (auto written = FillUpTo(DataLayout::Align(out_.Position())); !written) return written.error();
        const std::uint64_t offset = out_.Position() - DataLayout::kFileHeaderSize;
        if (auto written = out_.Write(EncodeDataRecord(record)); !written) return written.error();

        std::uint32_t crc = 0xFFFFFFFF;
        const std::uint64_t body = position + record.headerSize;
        for (std::uint64_t at = 0; at < record.bodySize; at += kBlock) {
            const auto bytes = from_.data->ReadExactly(
                body + at, static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, record.bodySize - at)));
            if (!bytes) return bytes.error();
            crc = BodyCrc(*bytes, crc);
            if (auto written = out_.Write(*bytes); !written) return written.error();
        }
        if (crc != record.bodyCrc && !asItIs)
            return Error(ErrorKind::Damaged, "A stored message is damaged; repair the folder first");
        if (auto written = FillUpTo(DataLayout::NextStart(out_.Position())); !written) return written.error();
        return offset;
    }

    Status Finish() { return out_.Finish(); }

private:
    Status FillUpTo(std::uint64_t position) {
        return out_.Write(std::string(static_cast<std::size_t>(position - out_.Position()), '\0'));
    }

    static constexpr std::uint64_t kBlock = 1 << 20;

    const OpenFiles& from_;
    FileOutput out_;
};

}

Result<std::uint64_t> TUnixMsgBase::Compress(TTaskUpdater* updater) {
    const auto counters = GetCounters();
    if (!counters) return counters.error();
    if (counters->deleted == 0) return std::uint64_t{0};
    const std::lock_guard alone(shared_->compacting);
    const std::uint64_t before = GetBaseSize();
    std::shared_ptr<platform::FileLock> lock; // other instances stay out until the end
    std::shared_ptr<OpenFiles> old;
    {
        auto writing = shared_->BeginWriting(owner_);
        if (!writing) return Explain(writing.error());
        lock = writing->Lock();
        old = writing->Files();
    }
    if (auto done = Rewrite(old, false, updater); !done) {
        const std::string name = owner_ ? owner_->DisplayName() : dataFile_.string();
        return Error(done.error().kind,
                     ReplaceAll(GetLng(Text::CannotCompactTheFolderFolder), "#FOLDER#", name) + " " +
                         done.error().text);
    }
    const std::uint64_t after = GetBaseSize();
    return before > after ? before - after : 0;
}

Result<BaseReport> TUnixMsgBase::Repair(TTaskUpdater* updater) {
    auto report = Check(updater);
    if (!report || (report->Whole() && report->strayBytes == 0)) return report;

    const std::lock_guard alone(shared_->compacting);
    std::shared_ptr<platform::FileLock> lock;
    std::shared_ptr<OpenFiles> readable;
    {
        auto writing = shared_->BeginWriting(owner_);
        if (!writing) return Explain(writing.error());
        lock = writing->Lock();
        if (auto kept = KeepBackup(shared_->Paths().data, "BC"); !kept) return Explain(kept.error());
        readable = std::make_shared<OpenFiles>();
        readable->data = writing->Files()->data;
        readable->headerSize = writing->Files()->headerSize;
        if (auto built = RebuildIndex(*shared_, *readable); !built) return Explain(built.error());
        writing->Replace(readable);
    }
    if (auto done = Rewrite(readable, true, updater); !done) return Explain(done.error());
    return report;
}

// The texts are copied while everybody goes on working; only what changed meanwhile is left for the end, when
// writers wait.
Status TUnixMsgBase::Rewrite(const std::shared_ptr<OpenFiles>& old, bool all, TTaskUpdater* updater) {
    auto fresh = shared_->MakeNewFiles(true);
    if (!fresh) return fresh.error();
    auto files = std::make_shared<OpenFiles>();
    files->data = fresh->data;
    files->headerSize = DataLayout::kFileHeaderSize;
    files->index = fresh->index;

    struct Copied {
        MessageNumber number;
        std::uint64_t oldOffset, newOffset;
        std::uint32_t flags;
    };
    std::vector<Copied> copied; // in the order of the numbers
    RecordCopier copier(*old, *fresh->data);
    const auto copy = [&](const MessageRecord& record) -> Status {
        const auto offset = copier.Copy(record);
        if (!offset) return offset.error();
        copied.push_back({record.number, record.dataOffset, *offset, record.flags});
        return {};
    };

    MessageBaseChange change;
    Status done = copier.Begin();
    const int count = old->index->Count();
    if (updater) updater->Notify(Progress::Maximum, count);
    for (int first = 0; first < count && done; first += 64) {
        const auto records = old->index->Range(first, 64);
        if (!records) done = records.error();
        for (std::size_t i = 0; done && i < records->size(); ++i) {
            const MessageRecord& record = (*records)[i];
            if ((all || record.Live()) && !record.Is(MessageFlag::NoBody)) done = copy(record);
        }
        if (updater) updater->Notify(Progress::Position, first);
        if (updater && updater->CheckStop()) done = Error(ErrorKind::Cancelled, "Compacting was stopped");
    }
    if (done) done = copier.Finish();
    if (done) done = fresh->data->Sync(); // most of it, so that the last sync is short
    if (!done) {
        shared_->DropNewFiles();
        return done;
    }

    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return writing.error();
    change.before = old->index->Counters();
    done = [&]() -> Status {
        if (writing->Files() != old) return Error(ErrorKind::Busy, "The folder was changed meanwhile");
        std::vector<IndexEntry> batch;
        std::vector<std::pair<std::uint64_t, std::uint32_t>> flagged; // since their text was copied
        std::size_t next = 0; // in `copied`, whose first part is in order
        const std::size_t early = copied.size();
        for (int first = 0;; first += IndexFile::kBlockRecords) {
            const auto records = old->index->Range(first, IndexFile::kBlockRecords);
            if (!records) return records.error();
            for (MessageRecord record : *records) {
                while (next < early && copied[next].number < record.number) ++next;
                const bool hasCopy = next < early && copied[next].number == record.number &&
                                     copied[next].oldOffset == record.dataOffset;
                if (!all && !record.Live() && !hasCopy) {
                    change.removed.push_back(record.number);
                    continue;
                }
                auto fields = old->index->Fields(record);
                if (!fields) return fields.error();
                if (hasCopy) {
                    record.dataOffset = copied[next].newOffset;
                    if (record.flags != copied[next].flags)
                        flagged.emplace_back(record.dataOffset, record.flags);
                } else if (!record.Is(MessageFlag::NoBody)) {
                    if (auto late = copy(record); !late) return late;
                    record.dataOffset = copied.back().newOffset;
                }
                batch.push_back({record, std::move(*fields)});
                if (batch.size() < kBatch) continue;
                if (auto written = files->index->Append(batch); !written) return written;
                batch.clear();
            }
            if (records->empty()) break;
        }
        if (auto written = files->index->Append(batch); !written) return written;
        if (auto written = files->index->SetNextNumber(old->index->NextNumber()); !written) return written;
        if (auto written = copier.Finish(); !written) return written;
        for (const auto& [offset, flags] : flagged)
            if (auto written = WriteDataFlags(*files->data, files->headerSize + offset, flags); !written)
                return written;
        return shared_->Swap(*fresh);
    }();
    if (!done) {
        shared_->DropNewFiles();
        writing->Doubt();
        return done;
    }
    {
        const std::lock_guard lock(old->lookupsMutex);
        files->lookups = std::move(old->lookups); // numbers stay
        files->hasLookups = files->lookups.has_value();
        old->lookups.reset();
    }
    writing->Replace(files);
    change.after = files->index->Counters();
    change.everything = true;
    { const auto finished = std::move(*writing); }
    Tell(std::move(change));
    return {};
}

Status TUnixMsgBase::BecomeCopyOf(TUnixMsgBase& source) {
    if (IsSameBase(source)) return {};
    const auto from = source.SoundFiles();
    if (!from) return from.error();
    const std::lock_guard alone(shared_->compacting);
    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    MessageBaseChange change;
    change.before = writing->Files()->index->Counters();
    auto files = std::make_shared<OpenFiles>();
    const Status done = [&]() -> Status {
        const auto fresh = shared_->MakeNewFiles(true);
        if (!fresh) return fresh.error();
        files->data = fresh->data;
        files->headerSize = DataLayout::kFileHeaderSize;
        files->index = fresh->index;
        RecordCopier copier(**from, *fresh->data);
        if (auto begun = copier.Begin(); !begun) return begun;
        for (int first = 0; (*from)->index; first += IndexFile::kBlockRecords) {
            const auto records = (*from)->index->Range(first, IndexFile::kBlockRecords);
            if (!records) return records.error();
            if (records->empty()) break;
            std::vector<IndexEntry> batch;
            for (MessageRecord record : *records) {
                auto fields = (*from)->index->Fields(record);
                if (!fields) return fields.error();
                if (!record.Is(MessageFlag::NoBody)) {
                    const auto offset = copier.Copy(record, true);
                    if (!offset) return offset.error();
                    record.dataOffset = *offset;
                }
                batch.push_back({record, std::move(*fields)});
            }
            if (auto written = fresh->index->Append(batch); !written) return written;
        }
        if ((*from)->index)
            if (auto written = fresh->index->SetNextNumber((*from)->index->NextNumber()); !written)
                return written;
        if (auto written = copier.Finish(); !written) return written;
        return shared_->Swap(*fresh);
    }();
    if (!done) {
        shared_->DropNewFiles();
        writing->Doubt();
        return Explain(done.error());
    }
    writing->Replace(files);
    change.after = files->index->Counters();
    change.everything = true;
    { const auto finished = std::move(*writing); }
    Tell(std::move(change));
    return {};
}

Result<BaseReport> TUnixMsgBase::Check(TTaskUpdater* updater) {
    const auto files = SoundFiles();
    if (!files) return files.error();
    BaseReport report;
    if (!(*files)->index) return report;
    if (updater) updater->Notify(Progress::Maximum, (*files)->index->Count());
    std::vector<std::pair<std::uint64_t, std::uint64_t>> used;
    Status done;
    const auto walked = ForEach(RowSelection::All(), [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        ++report.messages;
        if (updater) updater->Notify(Progress::Position, row.Position());
        if (updater && updater->CheckStop()) done = Error(ErrorKind::Cancelled, "The check was stopped");
        if (!done) return false;
        if (record.Is(MessageFlag::NoBody)) return true;
        const std::uint64_t position = (*files)->PositionOf(record);
        const auto stored = ReadDataRecord(*(*files)->data, position);
        const auto intact =
            stored && *stored ? IsIntact(*(*files)->data, position, **stored) : Result<bool>(false);
        if (!intact || !*intact)
            report.damaged.push_back(record.number);
        else
            used.emplace_back(position, position + (*stored)->Size());
        return true;
    });
    if (!walked) return walked.error();
    if (!done) return done.error();
    std::sort(used.begin(), used.end());
    std::uint64_t end = (*files)->headerSize;
    for (const auto& [from, to] : used) {
        if (from > DataLayout::NextStart(end)) report.strayBytes += from - end;
        end = std::max(end, to);
    }
    if (const auto size = (*files)->data->Size(); size && *size > DataLayout::NextStart(end))
        report.strayBytes += *size - end;
    return report;
}

}
