/*
 * Rewrites a message base into a new pair of data and index files and swaps them in for the old
 * pair. Compress does this to free the space of deleted messages, Repair after a check has found
 * damage, and BecomeCopyOf to take over the contents of another base; all three hold
 * shared_->compacting meanwhile. RecordCopier moves the texts and returns their new offsets, which
 * the new index must carry. During a rewrite the old pair stays in use until Swap, so a failure
 * before that only drops the new files.
 */
#include <algorithm>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/Texts.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace {

// Index entries are appended in portions of this size, so that the fields of a large folder are
// not all held in memory. For 10,000 kept messages, Rewrite appends 4096, 4096 and finally 1808.
constexpr std::size_t kBatch = 4096;

Error DamageFound() { return Error(ErrorKind::Damaged, GetLng(NamedText::MessageTextDamaged)); }
Error Stopped() { return Error(ErrorKind::Cancelled, GetLng(NamedText::FolderWorkStopped)); }

// Compaction drops a text for good, so the index alone is not trusted.
Status ConfirmDeleted(const OpenFiles& files, const MessageRecord& record) {
    // A failed read keeps its own error. A header that is unsound or disagrees becomes Damaged,
    // the kind for which Compress mends the base and tries once more.
    const auto agrees = HeaderAgrees(files, record);
    if (!agrees) return agrees.error();
    return *agrees ? Status() : DamageFound();
}

// A message that has gone from its server awaits no rules. With both flags, it may exist only here, because
// another program has replaced its mailbox, and the new one has not been listed yet.
bool IsNeeded(const MessageRecord& record) {
    return record.Live() || (record.Is(MessageFlag::GoneFromServer) && record.Is(MessageFlag::AwaitsRules));
}

// Cleans up after a failed repair. A second name of the live data file is no backup, and would keep the next
// compaction from freeing its space and erasing the deleted messages.
void DropRepairFiles(const BasePaths& paths, const BaseReport& report) {
    std::error_code ignored;
    // Nothing is removed while a ready index exists, or when the backup is a real copy. If the
    // comparison itself fails, it yields false, so the files stay in that case too.
    if (std::filesystem::exists(paths.readyIndex, ignored) ||
        !std::filesystem::equivalent(report.oldDataFile, paths.data, ignored))
        return;
    std::filesystem::remove(report.oldDataFile, ignored);
    for (const auto& part : report.partFiles) std::filesystem::remove(part, ignored);
}

// Copies records from one data file to the end of another, unchanged but for the length of their headers.
class RecordCopier {
public:
    RecordCopier(const OpenFiles& from, ByteFile& to) : from_(from), out_(to) {}

    // Must come before the first Copy, because offsets are counted from the end of the file
    // header.
    Status Begin() { return out_.Write(MakeDataFileHeader()); }

    // Returns the new offset. Fails with Damaged if the record is not what the index expects, unless it is
    // taken as it is or is already marked as damaged. The stored checksum is kept in any case.
    Result<std::uint64_t> Copy(const MessageRecord& message, bool asItIs = false) {
        // A message already marked as damaged would fail the checks below each time, and one bad
        // text would then block the rewriting of the whole folder.
        asItIs |= message.Is(MessageFlag::Damaged);
        const std::uint64_t position = from_.PositionOf(message);
        const auto stored = ReadDataRecord(*from_.data, position);
        if (!stored) return stored.error();
        if (!asItIs && !(*stored && Agrees(**stored, message))) return DamageFound();
        // Without a readable header, LocateText supplies the size from the index, limited to what
        // the file holds.
        const auto text = *stored ? FoundRecord{position, **stored} : LocateText(from_, message);
        if (!text) return text.error();
        DataRecord record = text->record;
        // Number and flags come from the index, since the flags in the data file may lag behind
        // after a power cut.
        record.number = message.number;
        record.flags = message.flags;
        if (auto written = FillUpTo(DataLayout::Align(out_.Position())); !written) return written.error();
        // Taken after the padding, so that it points at the record's header. A record directly
        // behind the file header has offset 0.
        const std::uint64_t offset = out_.Position() - DataLayout::kFileHeaderSize;
        if (auto written = out_.Write(EncodeDataRecord(record)); !written) return written.error();

        // The checksum runs on from block to block. A body of 2.5 MiB is read as 1, 1 and 0.5 MiB;
        // for an empty body the start value itself is compared.
        std::uint32_t crc = 0xFFFFFFFF;
        // This is the header length in the source file. The new header may have another length, so
        // the body's place there says nothing about its place here.
        const std::uint64_t body = position + record.headerSize;
        for (std::uint64_t at = 0; at < record.bodySize; at += kBlock) {
            const auto bytes = from_.data->ReadExactly(
                body + at, static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, record.bodySize - at)));
            if (!bytes) return bytes.error();
            crc = BufCrc32(*bytes, crc);
            if (auto written = out_.Write(*bytes); !written) return written.error();
        }
        // The body has been written by now, so after this failure the output holds a useless
        // record. The callers must give up the new file, not go on with the next message.
        if (crc != record.bodyCrc && !asItIs) return DamageFound();
        if (auto written = FillUpTo(DataLayout::NextStart(out_.Position())); !written) return written.error();
        return offset;
    }

    Status Finish() { return out_.Finish(); }

private:
    // `position` must not lie before the current one: the subtraction is unsigned and would wrap
    // to a huge length.
    Status FillUpTo(std::uint64_t position) {
        return out_.Write(std::string(static_cast<std::size_t>(position - out_.Position()), '\0'));
    }

    static constexpr std::uint64_t kBlock = 1 << 20;

    // Only a reference, so the source files must outlive the copier.
    const OpenFiles& from_;
    FileOutput out_;
};

}

Result<std::uint64_t> TUnixMsgBase::Compress(TTaskUpdater* updater) {
    const auto files = SoundFiles();
    if (!files) return files.error();
    if (!(*files)->index || (*files)->index->Counters().deleted == 0) return std::uint64_t{0};
    const std::lock_guard alone(shared_->compacting);
    const std::uint64_t before = GetBaseSize();
    // Read before the first try, so that Mend gets the count from before the damage was met, as in
    // Mending.
    const int rebuilds = shared_->RebuildCount();
    Status done = CompressOnce(updater);
    if (!done && done.error().kind == ErrorKind::Damaged) {
        // After new damage to a text the old file stays, so that the user can still restore a backup first.
        const auto mended = Mend(rebuilds);
        if (mended && (*mended)->newlyDamaged == 0) done = CompressOnce(updater);
    }
    if (!done) {
        const std::string name = owner_ ? owner_->DisplayName() : dataFile_.string();
        return Error(done.error().kind,
                     ReplaceAll(GetLng(Text::CannotCompactTheFolderFolder), "#FOLDER#", name) + " " +
                         done.error().text);
    }
    const std::uint64_t after = GetBaseSize();
    // Messages that arrived during the work can make the files larger than before. With 500 bytes
    // before and 700 after, the result is 0, where a plain unsigned difference would wrap.
    return before > after ? before - after : 0;
}

Status TUnixMsgBase::CompressOnce(TTaskUpdater* updater) {
    std::shared_ptr<platform::FileLock> lock; // Keeps other instances out until the end.
    std::shared_ptr<OpenFiles> old;
    {
        // This write section ends with the block, so that writers are not held up during the long
        // copying. Rewrite opens another one at its end and checks there that `old` is still the
        // current pair.
        auto writing = shared_->BeginWriting(owner_);
        if (!writing) return writing.error();
        lock = writing->Lock();
        old = writing->Files();
    }
    return Rewrite(old, false, updater);
}

Result<BaseReport> TUnixMsgBase::Repair(TTaskUpdater* updater) {
    const std::lock_guard alone(shared_->compacting);
    auto report = Check(updater);
    if (!report || !report->NeedsRepair()) return report;
    // Set and cleared here, around the call, so that the many early returns of RepairAfterCheck
    // need not care about it.
    shared_->SetBeingRepaired(true);
    const Status done = RepairAfterCheck(*report, updater);
    shared_->SetBeingRepaired(false);
    if (done) return report;
    DropRepairFiles(shared_->Paths(), *report);
    return done.error();
}

Status TUnixMsgBase::RepairAfterCheck(BaseReport& report, TTaskUpdater* updater) {
    // Puts the failed step before the error text. A cancellation passes unchanged, as it is no
    // failure to explain.
    const auto failed = [this](TextId what, const Error& error) {
        return error.kind == ErrorKind::Cancelled
                   ? error
                   : Error(error.kind, GetLng(what) + ". " + Explain(error).text);
    };
    // The backup must exist before Mend may change anything. Its path goes into the report at
    // once, because DropRepairFiles needs it if a later step fails.
    auto backup = KeepBackup(shared_->Paths().data, "BC");
    if (!backup) return failed(Text::CouldNotCreateBackupFile, backup.error());
    report.oldDataFile = std::move(*backup);
    if (const auto mended = Mend(shared_->RebuildCount()); !mended)
        return failed(Text::CouldNotWriteRebuiltData, mended.error());

    std::shared_ptr<platform::FileLock> lock;
    std::shared_ptr<OpenFiles> files;
    {
        auto writing = shared_->BeginWriting(owner_);
        if (!writing) return failed(Text::CannotOpenMessageBaseFile, writing.error());
        lock = writing->Lock();
        files = writing->Files();
    }
    // Rebuilding has taken in every message that it could find. What is left belongs to none.
    std::vector<ByteRange> stray;
    const auto after = Check(updater, stray);
    if (!after) return after.error();
    // Only these two values are renewed. The rest of the report still describes the state that the
    // first check found.
    report.messages = after->messages;
    report.damaged = after->damaged;
    for (const auto& [from, to] : stray) {
        // Rewrite copies only what the index lists, so stray bytes would be lost with the old file
        // unless they are saved first.
        auto part = SavePart(*shared_, *files->data, from, to);
        if (!part) return failed(Text::CouldNotCreateBackupFile, part.error());
        report.partFiles.push_back(std::move(*part));
    }
    // With `all` set, deleted messages are kept as well: a repair drops nothing that the index
    // knows.
    const Status written = Rewrite(files, true, updater);
    return written ? written : failed(Text::CouldNotWriteRebuiltData, written.error());
}

// The texts are copied while other work goes on. Writers wait only at the end, for what changed meanwhile.
Status TUnixMsgBase::Rewrite(const std::shared_ptr<OpenFiles>& old, bool all, TTaskUpdater* updater) {
    auto fresh = shared_->MakeNewFiles(true);
    if (!fresh) return fresh.error();
    auto files = std::make_shared<OpenFiles>();
    files->data = fresh->data;
    files->headerSize = DataLayout::kFileHeaderSize;
    files->index = fresh->index;

    // The old offset shows later whether the text has been stored anew since it was copied, and
    // the flags show whether they have changed.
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
    // The count is fixed here. Messages stored after this point are picked up by the second pass.
    const int count = old->index->Count();
    if (updater) updater->Notify(Progress::Maximum, count);
    for (int first = 0; first < count && done; first += 64) {
        const auto records = old->index->Range(first, 64);
        if (!records) done = records.error();
        // `done` is tested first, because `records` has no value after an error.
        for (std::size_t i = 0; done && i < records->size(); ++i) {
            const MessageRecord& record = (*records)[i];
            if (!record.Is(MessageFlag::NoBody))
                done = all || IsNeeded(record) ? copy(record) : ConfirmDeleted(*old, record);
        }
        if (updater) updater->Notify(Progress::Position, first);
        if (updater && updater->CheckStop()) done = Stopped();
    }
    // The bulk of the data is written and synced before the write section begins, so writers wait
    // only for the remainder.
    if (done) done = copier.Finish();
    if (done) done = fresh->data->Sync(); // most of it, so that the last sync is short
    if (!done) {
        shared_->DropNewFiles();
        return done;
    }

    auto writing = shared_->BeginWriting(owner_);
    if (!writing) {
        shared_->DropNewFiles();
        return writing.error();
    }
    change.before = old->index->Counters();
    done = [&]() -> Status {
        // If the files were replaced during the copying, the offsets in `copied` belong to a pair
        // that is no longer in use.
        if (writing->Files() != old) return Error(ErrorKind::Busy, GetLng(NamedText::FolderChangedMeanwhile));
        std::vector<IndexEntry> batch;
        std::vector<std::pair<std::uint64_t, std::uint32_t>> flagged; // since their text was copied
        std::size_t next = 0; // in `copied`, whose first part is in order
        // Late copies are appended to `copied` out of order. If it holds 1, 2, 5 and the text of 2
        // was stored anew, it becomes 1, 2, 5, 2; the search stays within the first three and
        // still finds 5.
        const std::size_t early = copied.size();
        for (int first = 0;; first += IndexFile::kBlockRecords) {
            const auto records = old->index->Range(first, IndexFile::kBlockRecords);
            if (!records) return records.error();
            for (MessageRecord record : *records) {
                while (next < early && copied[next].number < record.number) ++next;
                // Both lists ascend by number, so `next` only moves forward. A different offset
                // means that the copy is outdated and the text must be copied again.
                const bool hasCopy = next < early && copied[next].number == record.number &&
                                     copied[next].oldOffset == record.dataOffset;
                // A message deleted after its text was copied stays in the new files as a deleted
                // one, and a later compaction can remove it.
                if (!all && !IsNeeded(record) && !hasCopy) {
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
                    // Reached by new messages, by texts stored anew, and by messages that were not
                    // needed in the first pass but are now.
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
        // Keeps numbers of removed messages from being given out again. If 9 and 10 were the last
        // and are dropped, the next is still 11.
        if (auto written = files->index->SetNextNumber(old->index->NextNumber()); !written) return written;
        if (auto written = copier.Finish(); !written) return written;
        // The copied headers hold the flags from the time of copying. They are corrected only
        // after Finish, because this writes to the file directly and not through the copier.
        for (const auto& [offset, flags] : flagged)
            if (auto written = WriteDataFlags(*files->data, files->headerSize + offset, flags); !written)
                return written;
        return shared_->Swap(*fresh);
    }();
    if (!done) {
        shared_->DropNewFiles();
        writing->MarkSuspect();
        return done;
    }
    {
        const std::lock_guard lock(old->lookupsMutex);
        // A moved-from optional still counts as set, hence the reset of the old one below. The new
        // files need no lock, since no one else sees them before Replace.
        files->lookups = std::move(old->lookups); // numbers stay
        files->hasLookups = files->lookups.has_value();
        old->lookups.reset();
    }
    writing->Replace(files);
    change.after = files->index->Counters();
    change.everything = true;
    {
        // Moving the writer into this block ends the write section before Notify, so that
        // listeners can use the base without waiting for it.
        const auto finished = std::move(*writing);
    }
    Notify(std::move(change));
    return {};
}

Status TUnixMsgBase::BecomeCopyOf(TUnixMsgBase& source, bool onlyIfEmpty) {
    if (IsSameBase(source)) return {};
    const auto from = source.SoundFiles();
    if (!from) return from.error();
    const std::lock_guard alone(shared_->compacting);
    auto writing = shared_->BeginWriting(owner_);
    if (!writing) return Explain(writing.error());
    // Tested inside the write section, so that no message can be stored between the test and the
    // swap.
    if (onlyIfEmpty && writing->Files()->index->Count() > 0)
        return Error(ErrorKind::Exists, GetLng(NamedText::FolderNotEmpty));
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
        // A source without an index yields an empty base, whose data file has only its header.
        for (int first = 0; (*from)->index; first += IndexFile::kBlockRecords) {
            const auto records = (*from)->index->Range(first, IndexFile::kBlockRecords);
            if (!records) return records.error();
            if (records->empty()) break;
            std::vector<IndexEntry> batch;
            for (MessageRecord record : *records) {
                auto fields = (*from)->index->Fields(record);
                if (!fields) return fields.error();
                if (!record.Is(MessageFlag::NoBody)) {
                    // Damaged texts are taken as they are, so one of them does not stop the copy.
                    // Their stored checksums go along, so the damage can still be detected.
                    const auto offset = copier.Copy(record, true);
                    if (!offset) return offset.error();
                    record.dataOffset = *offset;
                }
                record.changed = StoredNow(); // Otherwise the next purge takes what was restored.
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
        writing->MarkSuspect();
        return Explain(done.error());
    }
    // Unlike Rewrite, this carries no lookups over, because the messages are now those of another
    // base.
    writing->Replace(files);
    change.after = files->index->Counters();
    change.everything = true;
    {
        const auto finished = std::move(*writing);
    }
    Notify(std::move(change));
    return {};
}

Result<BaseReport> TUnixMsgBase::Check(TTaskUpdater* updater) {
    std::vector<ByteRange> stray;
    return Check(updater, stray);
}

Result<BaseReport> TUnixMsgBase::Check(TTaskUpdater* updater, std::vector<ByteRange>& stray) {
    const auto sound = SoundFiles();
    if (!sound) return sound.error();
    OpenFiles& files = **sound;
    BaseReport report;
    if (!files.index) return report;
    // Clears the mark while reading it, so that a rebuild is reported by one check only.
    report.indexDamaged = files.rebuilt.exchange(false);
    // Every record before this size is in the index once the present writer has finished.
    const auto size = files.data->Size();
    if (!size) return Explain(size.error());
    shared_->WaitForWriter();
    if (updater) updater->Notify(Progress::Maximum, files.index->Count());

    std::vector<ByteRange> used;
    const auto checkText = [&](const MessageRecord& record) -> Status {
        const auto text = LocateText(files, record);
        if (!text) return text.error();
        // Noted before the text is judged, so that the space of damaged and deleted messages does
        // not count as stray.
        used.push_back({text->position, text->End()});
        const auto intact = IsIntact(*files.data, text->position, text->record);
        if (!intact) return intact.error();
        const auto agrees = HeaderAgrees(files, record);
        if (!agrees) return agrees.error();
        // A text can be intact while its header disagrees with the index. That is reported as
        // damage to the index and not to the message.
        report.indexDamaged |= !*agrees;
        if (*intact) return {};
        if (record.Live()) report.damaged.push_back(record.number);
        report.newlyDamaged += !record.Is(MessageFlag::Damaged);
        return {};
    };
    Status done;
    const auto visit = [&](const MessageRow& row) {
        report.messages += row.Record().Live();
        row.Text(MessageField::MessageId); // Reading any text checks all of them.
        if (!row.Record().Is(MessageFlag::NoBody)) done = checkText(row.Record());
        if (updater) updater->Notify(Progress::Position, row.Position());
        if (updater && updater->CheckStop()) done = Stopped();
        // False ends the walk. The reason stays in `done`, which is why it is checked separately
        // from `walked`.
        return static_cast<bool>(done);
    };
    const Status walked = Walk(files, RowSelection::All(), visit, [&](MessageNumber) {
        report.indexDamaged = true;
        return std::string();
    });
    if (!walked) return walked.error();
    if (!done) return Explain(done.error());
    // Texts stored after the size was taken lie outside the examined part. With a size of 5000, a
    // range from 5200 is dropped and one from 4800 stays.
    std::erase_if(used, [&](const ByteRange& range) { return range.from >= *size; });
    // For a server folder `stray` stays as passed in, which is empty from both callers here, so no
    // parts are saved in a repair.
    if (!owner_ || !owner_->IsServerFolder()) stray = FindGaps(std::move(used), files.headerSize, *size);
    for (const auto& [from, to] : stray) report.strayBytes += to - from;
    return report;
}

}
