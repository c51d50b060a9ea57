#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <set>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/SharedBase.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;
using DataLayout::Align;

namespace {

constexpr std::size_t kBatch = 4096;

bool FieldsAreSound(const IndexFile& index, const MessageRecord& record) {
    const auto fields = index.Fields(record);
    std::string_view bytes = fields ? std::string_view(*fields) : std::string_view();
    return fields && TStringContainer().FromBytes(bytes);
}

// The number stands in the record too, so that the next recovery finds the same one.
Status WriteNumber(OpenFiles& files, std::uint64_t position, MessageNumber number) {
    std::string bytes;
    ByteWriter(bytes).I32(number);
    return files.data->WriteAt(position + DataLayout::kNumberAt, bytes);
}

// A larger part of a message that the index knows only in a smaller one.
void TakeNewVersion(MessageRecord& record, std::uint64_t dataOffset, const DataRecord& stored) {
    record.dataOffset = dataOffset;
    record.flags = (record.flags & ~MessageFlag::Incomplete) | (stored.flags & MessageFlag::Incomplete);
    if (record.Complete()) record.size = stored.bodySize;
}

}

Result<IndexEntry> EntryOfRecord(const OpenFiles& files, std::uint64_t position, const DataRecord& record) {
    auto filed = FileMessage(files.data, position + record.headerSize, record.bodySize);
    if (!filed) return filed.error();
    IndexEntry entry{filed->record, filed->fields.ToBytes()};
    entry.record.dataOffset = position - files.headerSize;
    entry.record.number = record.number;
    entry.record.flags = record.flags;
    if (record.charset != 0) entry.record.charset = record.charset;
    entry.record.colour = record.colour;
    entry.record.priority = record.priority;
    entry.record.size = record.bodySize;
    entry.record.received = record.stored;
    entry.record.changed = record.stored;
    return entry;
}

Result<bool> EndIsSound(OpenFiles& files) {
    const int count = files.index->Count();
    const auto records =
        files.index->Range(std::max(0, count - OpenFiles::kMaxUnsynced), OpenFiles::kMaxUnsynced);
    if (!records) return records.error();
    int unwritten = count; // from here on, the index says more than it holds
    for (std::size_t i = records->size(); i-- > 0;) {
        const MessageRecord& record = (*records)[i];
        const int position = count - static_cast<int>(records->size() - i);
        if (record.number <= 0 || !FieldsAreSound(*files.index, record)) {
            unwritten = position;
            continue;
        }
        if (record.Is(MessageFlag::NoBody)) continue;
        const auto stored = ReadDataRecord(*files.data, files.PositionOf(record));
        if (!stored) return stored.error();
        if (!*stored) return false;
    }
    if (unwritten == count) return true;
    if (auto cut = files.index->CutTo(unwritten); !cut) return cut.error();
    return true;
}

Result<bool> IndexIsSound(const OpenFiles& files) {
    const auto dataSize = files.data->Size();
    if (!dataSize) return dataSize.error();
    const std::uint64_t indexSize = files.index->Size();
    const MessageCounters said = files.index->Counters();
    MessageCounters counted;
    MessageRecord lastTexts;
    for (int first = 0;; first += IndexFile::kBlockRecords) {
        const auto records = files.index->Range(first, IndexFile::kBlockRecords);
        if (!records)
            return records.error().kind == ErrorKind::Damaged ? Result<bool>(false) : records.error();
        if (records->empty()) break;
        for (const MessageRecord& record : *records) {
            if (record.number <= 0 || record.fieldsOffset >= indexSize) return false;
            if (!record.Is(MessageFlag::NoBody) && files.PositionOf(record) +
                                                           DataLayout::kSmallestRecordHeader +
                                                           (record.Complete() ? record.size : 0) >
                                                       *dataSize)
                return false;
            if (record.fieldsOffset >= lastTexts.fieldsOffset) lastTexts = record;
            counted.live += record.Live();
            counted.unread += record.Live() && record.Unread();
            counted.flagged += record.Live() && record.Is(MessageFlag::Flagged);
            counted.parked += record.Live() && record.Is(MessageFlag::Parked);
        }
    }
    if (lastTexts.number != 0 && !FieldsAreSound(*files.index, lastTexts)) return false;
    return counted.live == said.live && counted.unread == said.unread && counted.flagged == said.flagged &&
           counted.parked == said.parked;
}

Status IndexLateRecords(OpenFiles& files) {
    IndexFile& index = *files.index;
    const auto size = files.data->Size();
    if (!size) return size.error();

    std::uint64_t end = files.headerSize; // of the last record that is known
    for (int i = index.Count() - 1; i >= 0; --i) {
        const auto record = index.At(i);
        if (!record) return record.error();
        if (record->Is(MessageFlag::NoBody)) continue;
        const auto stored = ReadDataRecord(*files.data, files.PositionOf(*record));
        if (!stored) return stored.error();
        if (*stored) end = files.PositionOf(*record) + (*stored)->Size();
        break;
    }

    // True when the index has exactly this record. Some records of older versions have no number or another
    // one: before a record is taken for a new one, its place decides.
    std::optional<std::unordered_set<std::uint64_t>> places;
    const auto isKnown = [&](std::uint64_t position, const DataRecord& record,
                             bool thoroughly) -> Result<bool> {
        const auto at = index.Find(record.number);
        if (!at) return at.error();
        if (*at >= 0) {
            const auto known = index.At(*at);
            if (!known) return known.error();
            if (files.PositionOf(*known) == position) return true;
        }
        if (!thoroughly) return false;
        if (!places) {
            places.emplace();
            for (int first = 0; first < index.Count(); first += IndexFile::kBlockRecords) {
                const auto records = index.Range(first, IndexFile::kBlockRecords);
                if (!records) return records.error();
                for (const MessageRecord& each : *records)
                    if (!each.Is(MessageFlag::NoBody)) places->insert(files.PositionOf(each));
            }
        }
        return places->contains(position);
    };

    // Where the next record begins: some have no free cell before them.
    const auto following = [&](std::uint64_t last) {
        char mark[4];
        const auto got = files.data->ReadAt(Align(last), mark, sizeof mark);
        const bool isFree = got && *got == sizeof mark && ByteReader({mark, sizeof mark}).U32() == 0;
        return isFree ? DataLayout::NextStart(last) : Align(last);
    };

    std::vector<IndexEntry> late;
    const auto flush = [&]() -> Status {
        auto done = index.Append(late);
        late.clear();
        return done;
    };
    while (end < *size) {
        const std::uint64_t start = following(end);
        const auto next = ReadDataRecord(*files.data, start);
        if (!next) return next.error();
        if (*next) { // most are known, and their text need not be read
            const auto known = isKnown(start, **next, false);
            if (!known) return known.error();
            if (*known) {
                end = start + (*next)->Size();
                continue;
            }
        }
        const auto found = FindDataRecord(*files.data, end);
        if (!found) return found.error();
        if (!*found) break;
        const auto& [position, record] = **found;
        end = (*found)->End();
        const auto known = isKnown(position, record, true);
        if (!known) return known.error();
        if (*known) continue;

        const std::uint64_t offset = position - files.headerSize;
        const auto slot = index.Slot(index.Count() + static_cast<int>(late.size()));
        if (slot && slot->number == record.number && slot->dataOffset == offset &&
            FieldsAreSound(index, *slot)) {
            // Written already, but not counted yet: nothing of it is lost.
            late.push_back({*slot, index.Fields(*slot).ValueOr("")});
            if (late.size() >= kBatch)
                if (auto done = flush(); !done) return done;
            continue;
        }
        if (auto done = flush(); !done) return done;
        const auto at = index.Find(record.number);
        if (!at) return at.error();
        if (*at >= 0) {
            auto older = index.At(*at);
            if (!older) return older.error();
            // A smaller part of the message, superseded by a later record.
            if (older->dataOffset > offset && record.flags & MessageFlag::Incomplete) continue;
            if (!older->Complete()) {
                TakeNewVersion(*older, offset, record);
                const IndexUpdate update{*at, *older};
                if (auto done = index.Update({&update, 1}); !done) return done;
                continue;
            }
        }
        auto entry = EntryOfRecord(files, position, record);
        if (!entry) return entry.error();
        const auto last = index.Count() > 0 ? index.At(index.Count() - 1) : MessageRecord();
        if (!last) return last.error();
        if (record.number <= last->number) {
            entry->record.number = index.NextNumber();
            if (auto done = WriteNumber(files, position, entry->record.number); !done) return done;
        }
        late.push_back(std::move(*entry));
        if (auto done = flush(); !done) return done;
    }
    if (auto done = flush(); !done) return done;

    // A record that would pass the end of the file was being written when the program ended. It was never
    // reported as stored. Anything else stays.
    const std::uint64_t start = following(end);
    const auto head = files.data->ReadExactly(
        start, static_cast<std::size_t>(std::min<std::uint64_t>(8, *size - std::min(*size, start))));
    if (!head) return head.error();
    if (head->size() < 8 ? head->empty() : ByteReader(*head).U32() != DataLayout::kRecordMagic) return {};
    const auto torn = ReadDataRecord(*files.data, start);
    if (!torn) return torn.error();
    return *torn ? Status() : files.data->Resize(start);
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
            return platform::SystemError("Cannot keep " + file.string(), failure.value());
    }
    return Error(ErrorKind::Exists, "There are too many old copies of " + file.string());
}

Result<fs::path> SavePart(SharedBase& base, const ByteFile& data, std::uint64_t from, std::uint64_t to) {
    const fs::path folder = base.Paths().data.parent_path();
    int last = 0;
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(folder, ignored)) {
        const std::string name = entry.path().filename().string();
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

namespace {

// What the data file holds, matched with what the old index knew of it.
class Rebuilder {
public:
    Rebuilder(SharedBase& base, OpenFiles& files) : base_(base), files_(files) {}

    Status Run() {
        if (auto file = base_.Files().Open(base_.Paths().index, platform::OpenMode::Read)) {
            old_ = std::move(*file);
            known_ = IndexFile::Salvage(*old_, nextNumber_);
        }
        for (std::size_t i = 0; i < known_.size(); ++i)
            if (!known_[i].Is(MessageFlag::NoBody)) byOffset_[known_[i].dataOffset] = i;
        found_.resize(known_.size());
        if (auto scanned = Scan(); !scanned) return scanned;
        TakeKnown();
        TakeUnknown();
        return Write();
    }

private:
    struct Unknown {
        std::uint64_t position;
        DataRecord record;
    };
    // An entry of the new index: an old one, or one made from the data file.
    struct Kept {
        MessageRecord record;
        std::optional<DataRecord> stored;
    };

    Status Scan() {
        for (std::uint64_t at = files_.headerSize;;) {
            const auto next = FindDataRecord(*files_.data, at);
            if (!next) return next.error();
            if (!*next) return {};
            const auto match = byOffset_.find((*next)->position - files_.headerSize);
            if (match != byOffset_.end())
                found_[match->second] = true;
            else
                unknown_.push_back({(*next)->position, (*next)->record});
            at = (*next)->End();
        }
    }

    void TakeKnown() {
        std::map<MessageNumber, std::size_t> versions; // the last one of each number
        for (std::size_t i = 0; i < unknown_.size(); ++i)
            if (unknown_[i].record.number > 0) versions[unknown_[i].record.number] = i;
        std::set<std::size_t> used;
        for (std::size_t i = 0; i < known_.size(); ++i) {
            MessageRecord record = known_[i];
            const auto version = versions.find(record.number);
            if (version != versions.end()) {
                const auto& [position, stored] = unknown_[version->second];
                const std::uint64_t offset = position - files_.headerSize;
                if (!found_[i] || (offset > record.dataOffset && !record.Complete())) {
                    TakeNewVersion(record, offset, stored);
                    found_[i] = true;
                    used.insert(version->second);
                }
            }
            knownNumbers_.insert(record.number);
            if (found_[i] || (record.Is(MessageFlag::NoBody) && OldFields(record)))
                kept_.push_back({record, {}});
            else if (record.Live() && !record.Is(MessageFlag::NoBody))
                lost_.push_back(record);
        }
        std::vector<Unknown> rest;
        for (std::size_t i = 0; i < unknown_.size(); ++i)
            if (!used.contains(i) && !IsOldVersion(unknown_[i].record)) rest.push_back(unknown_[i]);
        unknown_ = std::move(rest);
    }

    // A part of a message, stored before the whole of it.
    bool IsOldVersion(const DataRecord& record) const {
        return record.flags & MessageFlag::Incomplete && knownNumbers_.contains(record.number);
    }

    void TakeUnknown() {
        for (const auto& [position, stored] : unknown_) {
            MessageRecord record;
            record.dataOffset = position - files_.headerSize;
            record.number = stored.number;
            kept_.push_back({record, stored});
        }
        std::stable_sort(kept_.begin(), kept_.end(), [](const Kept& a, const Kept& b) {
            return std::tie(a.record.number, a.record.dataOffset) <
                   std::tie(b.record.number, b.record.dataOffset);
        });
        // Of two versions of one message the later counts; two messages under one number are both kept.
        std::vector<Kept> ordered, numberless;
        for (Kept& kept : kept_) {
            const bool same = !ordered.empty() && ordered.back().record.number == kept.record.number;
            if (kept.record.number <= 0)
                numberless.push_back(std::move(kept));
            else if (!same)
                ordered.push_back(std::move(kept));
            else if (ordered.back().stored && ordered.back().stored->flags & MessageFlag::Incomplete)
                ordered.back() = std::move(kept);
            else
                numberless.push_back(std::move(kept));
        }
        if (!ordered.empty()) nextNumber_ = std::max(nextNumber_, ordered.back().record.number + 1);
        for (Kept& kept : numberless) {
            kept.record.number = nextNumber_++;
            renumbered_.insert(kept.record.number);
            ordered.push_back(std::move(kept));
        }
        kept_ = std::move(ordered);
    }

    std::optional<std::string> OldFields(const MessageRecord& record) const {
        auto fields = IndexFile::ReadFields(*old_, record.fieldsOffset);
        std::string_view bytes = fields ? std::string_view(*fields) : std::string_view();
        if (!fields || !TStringContainer().FromBytes(bytes)) return std::nullopt;
        return std::move(*fields);
    }

    Result<IndexEntry> MakeEntry(const Kept& kept) {
        if (!kept.stored)
            if (auto fields = OldFields(kept.record)) return IndexEntry{kept.record, std::move(*fields)};
        // The texts come from the message itself; flags and the like from the old index when it has them.
        const std::uint64_t position = files_.PositionOf(kept.record);
        const auto stored = ReadDataRecord(*files_.data, position);
        if (!stored) return stored.error();
        if (!*stored) return Error(ErrorKind::Damaged, "A message vanished while its index was made");
        auto entry = EntryOfRecord(files_, position, **stored);
        if (!entry) return entry;
        if (!kept.stored) entry->record = kept.record;
        entry->record.number = kept.record.number;
        return entry;
    }

    Status Write() {
        const auto fresh = base_.MakeNewFiles(false);
        if (!fresh) return fresh.error();
        std::vector<IndexEntry> batch;
        for (std::size_t i = 0; i < kept_.size(); ++i) {
            if (renumbered_.contains(kept_[i].record.number))
                if (auto done =
                        WriteNumber(files_, files_.PositionOf(kept_[i].record), kept_[i].record.number);
                    !done)
                    return done;
            auto entry = MakeEntry(kept_[i]);
            if (!entry) return entry.error();
            batch.push_back(std::move(*entry));
            if (batch.size() < kBatch && i + 1 < kept_.size()) continue;
            if (auto done = fresh->index->Append(batch); !done) return done;
            batch.clear();
        }
        if (auto done = fresh->index->SetNextNumber(nextNumber_); !done) return done;

        fs::path backup;
        if (old_) {
            auto kept = KeepBackup(base_.Paths().index, "IB");
            if (!kept) return kept.error();
            backup = *kept;
        }
        if (auto saved = SaveRemains(); !saved) return saved;
        if (auto swapped = base_.Swap(*fresh); !swapped) return swapped;
        files_.index = fresh->index;
        if (old_)
            TellUser(FormatText(NamedText::BaseIndexRebuilt, base_.Paths().data.string(), backup.string()));
        return {};
    }

    // What is left of messages that were cut off.
    Status SaveRemains() {
        if (lost_.empty()) return {};
        const auto size = files_.data->Size();
        if (!size) return size.error();
        std::string names;
        for (const MessageRecord& record : lost_) {
            const std::uint64_t from = files_.PositionOf(record);
            const std::uint64_t to = from + DataLayout::kRecordHeaderSize + record.size;
            if (from + DataLayout::kRecordHeaderSize >= *size || from < files_.headerSize) continue;
            const auto part = SavePart(base_, *files_.data, from, std::min(to, *size));
            if (!part) return part.error();
            names += (names.empty() ? "" : ", ") + part->filename().string();
        }
        TellUser(FormatText(NamedText::BaseMessagesLost, lost_.size(), base_.Paths().data.string(),
                            names.empty() ? "-" : names));
        return {};
    }

    SharedBase& base_;
    OpenFiles& files_;
    std::unique_ptr<ByteFile> old_;
    MessageNumber nextNumber_ = 1;
    std::vector<MessageRecord> known_, lost_;
    std::vector<bool> found_;
    std::unordered_map<std::uint64_t, std::size_t> byOffset_;
    std::vector<Unknown> unknown_;
    std::vector<Kept> kept_;
    std::set<MessageNumber> knownNumbers_, renumbered_;
};

}

Status RebuildIndex(SharedBase& base, OpenFiles& files) { return Rebuilder(base, files).Run(); }

}
