// Builds a new index from the data file and from whatever is intact in the old index.

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/DamageReport.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace DataLayout;

namespace {

// Reconciles two accounts of the same messages: the entries salvaged from the old index and the
// records found by scanning the data file. Both are merged into one map by message number, first
// the index entries that something vouches for, then data records that no entry points to, and
// finally, if messages are still missing, the unexplained bytes between records. Texts without a
// usable number wait in a list and are numbered last. The result is written as a new index, in
// memory if the base is open only for reading; otherwise damaged record headers are mended as well
// and the old index is backed up before it is replaced. The steps build on each other's state, so
// their order matters.
constexpr std::size_t kRebuildBatch = 4096;

std::mutex damageReporterMutex; // guards damageReporter
DamageReporter damageReporter;

struct LostMessages {
    std::mutex mutex; // Guards `bases`.
    std::set<fs::path> bases;
};

LostMessages& TheLostMessages() {
    static LostMessages lost;
    return lost;
}

// The reporter is copied and called after the lock is released. It can therefore take its time, or
// set another reporter, without blocking or deadlocking on this mutex. Without a reporter the user
// is told directly.
void ReportDamage(const fs::path& dataFile, std::string text) {
    std::unique_lock lock(damageReporterMutex);
    const DamageReporter report = damageReporter;
    lock.unlock();
    report ? report(dataFile, std::move(text)) : TellUser(std::move(text));
}

// Good for one run: the maps and counters fill up from step to step and are never reset. The base
// and the open files must outlive it, as it holds only references to them.
class Rebuilder {
public:
    Rebuilder(SharedBase& base, OpenFiles& files) : base_(base), files_(files), data_(*files.data) {}

    Status Run() {
        const auto size = data_.Size();
        if (!size) return size.error();
        dataSize_ = *size;
        if (auto read = ReadOldIndex(); !read) return read;
        if (auto scanned = ScanData(); !scanned) return scanned;
        for (const IndexFile::Remains::Entry& entry : old_.records)
            if (auto taken = TakeKnown(entry.record, entry.counted); !taken) return taken;
        TakeUnknown(true);
        // If all messages that the index counted are found, anything broken is left from a write that was
        // never reported as done.
        const auto found = std::distance(kept_.begin(), kept_.lower_bound(old_.nextNumber));
        // Dropped summaries count as found, because the old total includes them. With a total of
        // 10, nine kept messages below the old next number and one dropped summary are enough. If
        // the total itself is unknown, messages are assumed to be missing.
        const bool allFound = old_.total && found + droppedSummaries_ >= *old_.total;
        if (!allFound) TakeUnknown(false);
        // This comes before TakeGaps, which treats the ranges of kept texts as used. An entry that
        // points to a wrong place would otherwise hide bytes there that no other record covers.
        DropMisplaced();
        if (!allFound)
            if (auto taken = TakeGaps(); !taken) return taken;
        for (Kept& kept : numberless_) {
            // By now nextNumber_ is above every number in kept_, so these cannot collide. If it is
            // 120, two texts without a number become 120 and 121.
            kept.record.number = nextNumber_++;
            kept_.emplace(kept.record.number, std::move(kept));
        }
        return Write();
    }

private:
    // An entry of the new index.
    struct Kept {
        MessageRecord record;
        std::optional<StoredFields> fields; // From the old index, if they still fit.
        std::optional<FoundRecord> text;    // Not set for a summary.
        bool inOldIndex = false;
    };

    Status ReadOldIndex() {
        auto bytes = ReadWholeIndex(base_);
        hadIndex_ = bytes || bytes.error().kind != ErrorKind::NotFound;
        // A missing or damaged index is what this class is for, so it continues with empty
        // remains. Any other error, such as a failed read, stops the rebuilding, since the index
        // may be intact and must not be replaced.
        if (!bytes && hadIndex_ && bytes.error().kind != ErrorKind::Damaged) return bytes.error();
        oldFile_ = MemoryFile(std::move(bytes).ValueOr({}));
        old_ = IndexFile::Salvage(oldFile_);
        nextNumber_ = old_.nextNumber;
        for (const IndexFile::Remains::Entry& entry : old_.records)
            numbersInIndex_.insert(entry.record.number);
        return {};
    }

    // The check of the offset is needed because it may come from a damaged record, and substr
    // throws if it starts beyond the end.
    std::optional<StoredFields> OldFieldsAt(std::uint64_t offset) const {
        return offset < oldFile_.Bytes().size()
                   ? UnsealFields(std::string_view(oldFile_.Bytes()).substr(offset))
                   : std::nullopt;
    }

    Status ScanData() {
        for (std::uint64_t end = files_.headerSize; end < dataSize_;) {
            const auto next = NextDataRecord(data_, end);
            if (!next) return next.error();
            if (!*next) break;
            FoundRecord found = **next;
            end = found.End();
            // The last record may claim more than the file holds. If the file has 1000 bytes and a
            // record at 900 has a header of 40, its body is cut to 60. `end` keeps the claimed
            // value and so ends the loop.
            if (end > dataSize_) found.record.bodySize = BytesFrom(found.position + found.record.headerSize);
            found_.emplace(found.position, found);
            numbersInData_.insert(found.record.number);
        }
        return {};
    }

    // The inner minimum keeps the subtraction from wrapping around: in a file of 1000 bytes,
    // position 900 gives 100 and position 1200 gives 0. The outer one caps the result at what 32
    // bits can hold.
    std::uint32_t BytesFrom(std::uint64_t position) const {
        return static_cast<std::uint32_t>(
            std::min<std::uint64_t>(UINT32_MAX, dataSize_ - std::min(dataSize_, position)));
    }

    // Returns the text that an old index record points to, or nothing if the file ends before it.
    Result<std::optional<FoundRecord>> TextOf(const MessageRecord& record) const {
        const std::uint64_t position = files_.PositionOf(record);
        // The scan has already determined whether its records are intact. Only a place that it did
        // not recognise, for example because the header is ruined, is located by means of the
        // index record and checked here.
        if (const auto found = found_.find(position); found != found_.end())
            return std::optional(found->second);
        auto text = LocateText(files_, record);
        if (!text) return text.error();
        if (text->record.bodySize == 0) return std::optional<FoundRecord>();
        const auto intact = IsIntact(data_, position, text->record);
        if (!intact) return intact.error();
        text->intact = *intact;
        return std::optional(*text);
    }

    // Returns whether this place is that of another message, or inside one. The index is then older or newer
    // than the data file, for example because one of them was restored from a backup.
    bool BelongsToAnother(const FoundRecord& text, const MessageRecord& record) const {
        // A different number alone proves nothing, as it may be the damaged part. It must be
        // believable, and there must be a second sign: another size, an index entry of its own, or
        // the expected number elsewhere in the data. If entry 12 points to a text numbered 57 and
        // the index also lists 57, the text is not that of 12.
        const MessageNumber number = text.record.number;
        if (number != record.number && IsBelievable(number) &&
            ((record.Complete() && text.record.bodySize != record.size) || numbersInIndex_.contains(number) ||
             numbersInData_.contains(record.number)))
            return true;
        // Finds the nearest record that starts strictly before the text, so a record at the same
        // position is not compared with itself. If an intact one covers 100 to 500, a text at 300
        // lies inside it.
        const auto at = found_.lower_bound(text.position);
        if (at == found_.begin()) return false;
        const FoundRecord& before = std::prev(at)->second;
        return before.intact && text.position < before.End();
    }

    // Takes an old index record if its texts or its data record vouch for its number.
    Status TakeKnown(MessageRecord record, bool counted) {
        Kept kept{.fields = OldFieldsAt(record.fieldsOffset), .inOldIndex = true};
        if (!record.Is(MessageFlag::NoBody)) {
            auto text = TextOf(record);
            if (!text) return text.error();
            if (*text && !BelongsToAnother(**text, record)) kept.text = *text;
        }
        const bool dataAgrees = kept.text && kept.text->record.number == record.number;
        const std::optional<FieldsSeal> seal = kept.fields ? kept.fields->seal : std::nullopt;
        // Returning without an error here only skips the entry; its text may still be taken by
        // TakeUnknown. A seal decides alone, by its number. Without one, either the data record
        // has the same number or the number must be below the old next number.
        if (seal ? seal->number != record.number : !dataAgrees && record.number >= old_.nextNumber) return {};
        // The first entry with a number wins. One that the old index did not count needs more
        // proof than the others: an intact data record with its number.
        if (kept_.contains(record.number) || (!counted && !(dataAgrees && kept.text->intact))) return {};
        nextNumber_ = std::max(nextNumber_, record.number + 1);

        if (seal) {
            // The values next to the date share its cipher block, so they are noise too.
            if (seal->date != record.date) {
                // The time of receipt is taken from the data record if it has one, otherwise the
                // sealed date is the nearest substitute. The time of change cannot be recovered,
                // so it becomes the present.
                const std::uint32_t stored = kept.text ? kept.text->record.stored : 0;
                record.received = stored != 0 ? stored : seal->date;
                record.changed = StoredNow();
                if (!record.Complete()) record.size = 0;
            }
            record.date = seal->date;
            record.imapUid = seal->imapUid;
        }
        // A message is deleted only if both files say so.
        if (dataAgrees && !(kept.text->record.flags & MessageFlag::Deleted))
            record.flags &= ~MessageFlag::Deleted;
        kept.record = record;
        // A summary without its texts is of no use. The server supplies it again.
        if (!record.Is(MessageFlag::NoBody) || kept.fields)
            kept_.emplace(record.number, std::move(kept));
        else
            ++droppedSummaries_;
        return {};
    }

    // Numbers are given out consecutively, so one that is far from all others is noise or was forged.
    bool IsBelievable(MessageNumber number) const {
        if (number <= 0 || number > kLargestBelievableNumber) return false;
        // Numbers up to shortly after the old index's last are accepted without a neighbour. If
        // the gap were 100 and the old next number 50, 149 would pass, but 150 would need another
        // number in the data within 100 of it. Both searches below leave out the number itself,
        // which would otherwise confirm itself.
        if (number - kLargestNumberGap < old_.nextNumber) return true;
        const auto near = numbersInData_.lower_bound(number - kLargestNumberGap);
        if (near != numbersInData_.end() && *near < number) return true;
        const auto above = numbersInData_.upper_bound(number);
        return above != numbersInData_.end() && *above - number <= kLargestNumberGap;
    }

    // Checks whether the length of a text is plausible: the next record must start right after it,
    // or the file must end there.
    bool EndsAtRecord(const FoundRecord& text) const {
        return NextStart(text.End()) >= dataSize_ || found_.contains(NextStart(text.End()));
    }

    // Takes the intact or the broken data records that no old index record points to.
    void TakeUnknown(bool intact) {
        // Only texts that the old index points to count as known, and the map is made before the
        // loop, so records added in this pass do not affect which others are taken.
        std::map<std::uint64_t, FoundRecord> known;
        for (const auto& [number, kept] : kept_)
            if (kept.text && kept.inOldIndex) known.emplace(kept.text->position, *kept.text);
        for (const auto& [position, found] : found_) {
            if (found.intact != intact || found.record.bodySize == 0 || known.contains(position)) continue;
            // Inside a message whose header is lost, a record is only part of that message's text.
            if (const auto after = known.upper_bound(position); after != known.begin())
                if (const FoundRecord& outer = std::prev(after)->second;
                    found.End() <= outer.End() && EndsAtRecord(outer))
                    continue;
            Add(found);
        }
    }

    void Add(FoundRecord found) {
        DataRecord& header = found.record;
        // If the number is noise, the flags beside it are not relied on either. The text is kept
        // and gets a new number at the end of Run.
        if (header.number != 0 && !IsBelievable(header.number)) ForgetNumberAndFlags(header);
        if (header.number == 0) return numberless_.push_back({.text = found});
        nextNumber_ = std::max(nextNumber_, header.number + 1);
        const auto [place, isNew] = kept_.try_emplace(header.number, Kept{.text = found});
        Kept& kept = place->second;
        if (isNew) {
            kept.record.number = header.number;
            return;
        }
        // Either another version of the same message, or another message with the same number.
        const bool isPart = header.flags & MessageFlag::Incomplete;
        const bool hasPart = kept.text && kept.text->record.flags & MessageFlag::Incomplete;
        if (!found.intact) return;
        // An intact text replaces a missing or broken one. It also replaces a partly stored one if
        // it lies later in the file: with a part at 1000 and the whole message at 5000, both
        // numbered 7, the one at 5000 is used.
        if (!kept.text || !kept.text->intact || (hasPart && found.position > kept.text->position)) {
            kept.text = found;
            kept.record.flags =
                (kept.record.flags & ~MessageFlag::Incomplete) | (header.flags & MessageFlag::Incomplete);
            if (!(header.flags & MessageFlag::Deleted)) kept.record.flags &= ~MessageFlag::Deleted;
            // The old fields described the replaced text. Without them, MakeEntry reads the fields
            // from the new one.
            kept.fields.reset();
        } else if (!isPart && header.bodyCrc != kept.text->record.bodyCrc) {
            numberless_.push_back({.text = found});
        }
    }

    // Drops old records of which nothing is left, or that point into another message.
    void DropMisplaced() {
        std::map<std::uint64_t, std::uint64_t> intact; // Start by end.
        for (const FoundRecord* text : Texts())
            if (text->intact) intact.emplace(text->End(), text->position);
        std::erase_if(kept_, [&](const auto& entry) {
            const Kept& kept = entry.second;
            if (kept.record.Is(MessageFlag::NoBody) || (kept.text && kept.text->intact)) return false;
            // Looks for the first intact text that ends after this one starts, and drops this one
            // if they overlap. For a broken text from 300 to 700 and an intact one from 500 to
            // 900, the search finds the end 900, and its start 500 is below 700.
            const auto next = kept.text ? intact.upper_bound(kept.text->position) : intact.end();
            const bool lost = !kept.text || (next != intact.end() && next->second < kept.text->End());
            lost_ += lost && kept.record.Live();
            return lost;
        });
    }

    // The pointers lead into kept_ and numberless_, so callers must copy what they need before
    // they change either.
    std::vector<const FoundRecord*> Texts() const {
        std::vector<const FoundRecord*> texts;
        for (const auto& [number, kept] : kept_)
            if (kept.text) texts.push_back(&*kept.text);
        for (const Kept& kept : numberless_) texts.push_back(&*kept.text);
        return texts;
    }

    // Without a complete index, bytes between the records are messages that have lost their header.
    Status TakeGaps() {
        std::vector<ByteRange> used;
        for (const FoundRecord* text : Texts()) used.push_back({text->position, text->End()});
        // Records that were found but not kept count as used too. Otherwise, what the earlier
        // steps rejected would return as a lost message.
        for (const auto& [position, found] : found_) used.push_back({position, found.End()});
        for (const auto& [from, to] : FindGaps(std::move(used), files_.headerSize, dataSize_)) {
            const std::uint64_t position = from == files_.headerSize ? Align(from) : NextStart(from);
            const std::uint64_t text = position + kRecordHeaderSize;
            if (to <= text) continue;
            const auto padding = static_cast<std::size_t>(std::min(2 * kAlignment, to - text));
            const auto tail = data_.ReadExactly(to - padding, padding);
            if (!tail) return tail.error();
            // Cuts off the zeros that pad the text, looking only at the last `padding` bytes. With
            // `to` at 1000, a padding of 32 and the last other byte at index 20 of the tail, the
            // text ends at 968 + 21 = 989. If the tail is all zeros, npos + 1 wraps to 0 and the
            // text ends at 968.
            const std::uint64_t end = to - padding + (tail->find_last_not_of('\0') + 1);
            if (end <= text) continue;
            const auto header = ReadDamagedRecordHeader(data_, position);
            if (!header) return header.error();
            FoundRecord found{position, *header};
            // The length comes from the gap, not from the damaged header.
            found.record.bodySize =
                static_cast<std::uint32_t>(std::min<std::uint64_t>(UINT32_MAX, end - text));
            const auto intact = IsIntact(data_, position, found.record);
            if (!intact) return intact.error();
            found.intact = *intact;
            // Add ignores a broken text whose number is taken. Without its number, it is kept as a
            // separate message instead.
            if (!found.intact && kept_.contains(found.record.number)) ForgetNumberAndFlags(found.record);
            Add(found);
        }
        return {};
    }

    // Takes the texts from the message itself, and those that only the index had from its last seal there.
    Result<IndexEntry> EntryFromText(const Kept& kept) const {
        auto entry = EntryOfRecord(files_, kept.text->position, kept.text->record);
        if (!entry) return entry;
        TStringContainer fields = ParseFields(entry->fields);
        if (kept.inOldIndex)
            entry->record = kept.record;
        else
            entry->record.number = kept.record.number;
        if (const auto sealed = old_.sealedFields.find(kept.record.number);
            sealed != old_.sealedFields.end()) {
            const TStringContainer old = ParseFields(OldFieldsAt(sealed->second)->ToBytes());
            // If the index entry itself was lost, its number may since have gone to another
            // message. The sealed texts are then used only if the Message-ID matches.
            if (kept.inOldIndex ||
                FieldIn(old, MessageField::MessageId) == FieldIn(fields, MessageField::MessageId))
                fields = RenewFields(entry->record, old, std::move(fields));
        }
        // The identifier is restored from the UID first, and the UID is then derived from the
        // identifier, so the two agree: 4711 becomes "4711" and 4711 again.
        if (entry->record.imapUid != 0 && FieldIn(fields, MessageField::ServerId).empty())
            SetField(fields, MessageField::ServerId, std::to_string(entry->record.imapUid));
        entry->record.imapUid = UidOfText(FieldIn(fields, MessageField::ServerId));
        if (FieldIn(fields, MessageField::Memo).empty()) entry->record.flags &= ~MessageFlag::Memo;
        entry->fields = fields.ToBytes();
        return entry;
    }

    Result<IndexEntry> MakeEntry(const Kept& kept) {
        // EntryFromText needs kept.text. It is set whenever the fields are missing, because
        // TakeKnown drops summaries without fields and DropMisplaced drops other entries without a
        // text.
        auto entry = kept.fields ? IndexEntry{kept.record, kept.fields->ToBytes()} : EntryFromText(kept);
        if (!entry || !kept.text) return entry;
        MessageRecord& record = entry->record;
        // Offsets in the index count from the end of the data file's header: with a header of 64
        // bytes, position 1064 is stored as 1000.
        record.dataOffset = kept.text->position - files_.headerSize;
        if (record.Complete()) record.size = kept.text->record.bodySize;
        // Counts only live messages that the old index had not yet marked as damaged, so the user
        // is not told of the same damage after each rebuilding.
        if (!kept.text->intact && !(kept.inOldIndex && record.Is(MessageFlag::Damaged)) && record.Live())
            ++damaged_;
        record.flags =
            (record.flags & ~MessageFlag::Damaged) | (kept.text->intact ? 0 : MessageFlag::Damaged);
        if (files_.onlyToRead) return entry;

        // The header is mended too, so that the data file alone gives the same result next time.
        const auto present = ReadRecordHeader(data_, kept.text->position);
        if (!present) return present.error();
        if (*present && (*present)->bodySize == kept.text->record.bodySize && Agrees(**present, record) &&
            (*present)->number != 0)
            return entry;
        DataRecord header = DataRecordOf(record, kept.text->record.bodySize);
        // The header size found in the file is kept, because the body stays where it is and must
        // still begin right after the header.
        header.headerSize = kept.text->record.headerSize;
        header.bodyCrc = kept.text->record.bodyCrc;
        if (auto written = WriteRecordHeader(data_, kept.text->position, header); !written)
            return written.error();
        return entry;
    }

    Status Write() {
        SharedBase::NewFiles fresh;
        if (files_.onlyToRead) {
            auto index = IndexFile::Create(std::make_unique<MemoryFile>());
            if (!index) return index.error();
            fresh.index = std::move(*index);
        } else {
            auto made = base_.MakeNewFiles(false);
            if (!made) return made.error();
            fresh = std::move(*made);
        }
        std::vector<IndexEntry> batch;
        // The map is ordered, so the entries reach the new index by ascending number.
        for (const auto& [number, kept] : kept_) {
            auto entry = MakeEntry(kept);
            if (!entry) return entry.error();
            batch.push_back(std::move(*entry));
            if (batch.size() < kRebuildBatch) continue;
            if (auto done = fresh.index->Append(batch); !done) return done;
            batch.clear();
        }
        if (auto done = fresh.index->Append(batch); !done) return done;
        if (auto done = fresh.index->SetNextNumber(nextNumber_); !done) return done;

        fs::path backup;
        if (!files_.onlyToRead) {
            if (hadIndex_) {
                auto kept = KeepBackup(base_.Paths().index, "IB");
                if (!kept) return kept.error();
                backup = *kept;
            }
            // MakeEntry may have mended headers in the data file. They must be on disk before an
            // index that relies on them replaces the old one.
            if (auto synced = data_.Sync(); !synced) return synced;
            if (auto swapped = base_.Swap(fresh); !swapped) return swapped;
        }
        files_.index = fresh.index;
        files_.checked = true;
        files_.newlyDamaged = damaged_;
        // A crash between the creation of the two files is no damage.
        if (!hadIndex_ && kept_.empty()) return {};
        files_.rebuilt = true;
        Report(backup);
        return {};
    }

    void Report(const fs::path& backup) const {
        if (damaged_ + lost_ > 0) NoteLostMessages(base_.Paths().data);
        const std::string name = base_.NameForUser();
        std::string text = files_.onlyToRead ? FormatText(NamedText::BaseIndexRebuiltInMemory, name)
                           : hadIndex_       ? FormatText(NamedText::BaseIndexRebuilt, name, backup.string())
                                             : FormatText(NamedText::BaseIndexWasMissing, name);
        if (damaged_ > 0) text += " " + FormatText(NamedText::BaseMessagesDamaged, damaged_);
        if (lost_ > 0) text += " " + FormatText(NamedText::BaseMessagesLost, lost_);
        // During a repair, a result without losses is only logged, and one with losses goes to the
        // user. Outside a repair, the damage reporter is used only if something is damaged or lost
        // and the base can be written; otherwise the user gets the plain text.
        if (base_.IsBeingRepaired() && lost_ == 0)
            LogError("MBase", text); // The repair has a report of its own.
        else if (damaged_ + lost_ == 0 || files_.onlyToRead || base_.IsBeingRepaired())
            TellUser(text);
        else
            ReportDamage(base_.Paths().data, std::move(text));
    }

    SharedBase& base_;
    OpenFiles& files_;
    ByteFile& data_;
    std::uint64_t dataSize_ = 0;
    bool hadIndex_ = false;
    // Must live as long as old_ is used, since the offsets of the old fields refer to its bytes,
    // even while the new index is being written.
    MemoryFile oldFile_;
    IndexFile::Remains old_;
    std::map<std::uint64_t, FoundRecord> found_; // By position.
    std::set<MessageNumber> numbersInData_, numbersInIndex_;
    std::map<MessageNumber, Kept> kept_;
    std::vector<Kept> numberless_;
    MessageNumber nextNumber_ = 1;
    // damaged_ is complete only after MakeEntry has run for each entry, so Report has to come
    // after that.
    int droppedSummaries_ = 0, damaged_ = 0, lost_ = 0;
};

}

void SetDamageReporter(DamageReporter reporter) {
    const std::lock_guard lock(damageReporterMutex);
    damageReporter = std::move(reporter);
}

void NoteLostMessages(const fs::path& dataFile) {
    LostMessages& lost = TheLostMessages();
    const std::lock_guard lock(lost.mutex);
    lost.bases.insert(dataFile);
}

// Erasing makes this a question that is answered with true once: after that it returns false until
// losses are noted again. Several notes for the same file count as one.
bool TakeLostMessages(const fs::path& dataFile) {
    std::error_code ignored;
    const fs::path path = fs::absolute(dataFile, ignored).lexically_normal();
    LostMessages& lost = TheLostMessages();
    const std::lock_guard lock(lost.mutex);
    return lost.bases.erase(path) > 0;
}

Status RebuildIndex(SharedBase& base, OpenFiles& files) { return Rebuilder(base, files).Run(); }

}
