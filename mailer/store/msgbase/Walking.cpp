/*
 * Walks the messages of a message base in index order and finds single messages by their id.
 * ForEach and LookUp both begin with SoundFiles, which checks the index, and go on to Walk, which
 * reads records block by block and shows them to a visitor through one reused row. LookUp fills a
 * hash table by such a walk and keeps it in OpenFiles under lookupsMutex, where AddLookups extends
 * it. An equal hash is no proof, so FindByMessageID loads the candidates and compares their ids.
 */
#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Texts.h"
#include "message/rfc822/AngleBrackets.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/StoppableReads.h"
#include "store/msgbase/TextNames.h"
#include "store/msgbase/TextWindow.h"

namespace mailer {

namespace {

// Set points the same object at the next record, and texts are read when a visitor first asks for
// them. The record and the views from Text lie in buffers that are reused or freed as the walk
// goes on, so a visitor must copy what it wants to keep.
class Row final : public MessageRow {
public:
    Row(const OpenFiles& files, TextWindow& texts, const MessageBaseOwner* owner,
        const std::function<std::string(MessageNumber)>& recover)
        : files_(files),
          texts_(texts),
          folder_(owner ? owner->FolderNumber() : 0),
          folderCharset_(owner ? owner->GetCharsetKey() : 0),
          recover_(recover) {}

    void Set(int position, const MessageRecord& record) {
        position_ = position;
        record_ = &record;
        read_ = false;
    }

    const MessageRecord& Record() const override { return *record_; }
    std::uint32_t GetCharsetKey() const override {
        return record_->charset ? record_->charset : folderCharset_;
    }
    int Position() const override { return position_; }
    // Scans the entries, which are a key, a length and that many bytes, and returns the first with
    // this key. An absent field looks the same as an empty one.
    std::string_view Text(MessageField field) const override {
        Read();
        for (ByteReader in(fields_); in.Remaining() > 0;) {
            const std::uint32_t key = in.U32();
            const std::string_view value = in.Bytes(in.U32());
            if (key == static_cast<std::uint32_t>(field)) return value;
        }
        return {};
    }
    Ref<TMailMessage> Message() const override {
        Read();
        TStringContainer fields;
        for (ByteReader in(fields_); in.Remaining() > 0;) {
            const std::uint32_t key = in.U32();
            fields.Set(key, in.Bytes(in.U32()));
        }
        return MakeRef<TMailMessage>(folder_, *record_, std::move(fields), folderCharset_);
    }
    Result<StoredBody> FindBody(bool verify) const override {
        if (record_->Is(MessageFlag::NoBody))
            return Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotStored));
        return BodyOf(files_, *record_, verify);
    }

private:
    void Read() const {
        // The mark is set before the attempt, so a damaged row calls recover_ once, however many
        // fields are asked for.
        if (std::exchange(read_, true)) return;
        if (const auto stored = texts_.Read(*record_)) {
            fields_ = stored->entries;
            return;
        }
        recovered_ = recover_(record_->number);
        // Skips the head that precedes the entries. Without the min, substr would throw when
        // recovery returns an empty string.
        fields_ = std::string_view(recovered_).substr(std::min(recovered_.size(), StoredFields::kHeadSize));
    }

    const OpenFiles& files_;
    TextWindow& texts_;
    std::uint32_t folder_, folderCharset_;
    const std::function<std::string(MessageNumber)>& recover_;
    mutable std::string recovered_;
    int position_ = 0;
    const MessageRecord* record_ = nullptr;
    mutable std::string_view fields_;
    mutable bool read_ = false;
};

thread_local const std::function<bool()>* mustStopReading = nullptr;

// Ids that FindByMessageID compares as equal must hash alike, so brackets and case are removed
// here too. Otherwise a differently written id would never become a candidate.
std::uint64_t HashOfId(std::string_view messageId) {
    return std::hash<std::string>()(ToLowerAscii(WithoutBrackets(messageId)));
}

}

// The thread keeps a pointer to mustStop_, and before_ remembers the one it replaces. Nested
// objects must therefore end in reverse order on the thread that made them, and while an inner one
// lives, the outer check is not asked.
StoppableReads::StoppableReads(std::function<bool()> mustStop)
    : mustStop_(std::move(mustStop)), before_(std::exchange(mustStopReading, &mustStop_)) {}

StoppableReads::StoppableReads(std::stop_token stop)
    : StoppableReads([stop = std::move(stop)] { return stop.stop_requested(); }) {}

StoppableReads::~StoppableReads() { mustStopReading = before_; }

Status CheckStop() {
    if (mustStopReading && (*mustStopReading)()) return Error(ErrorKind::Cancelled, {});
    return {};
}

std::string MessageRow::Display(MessageField field) const {
    return DecodeStored(Text(field), GetCharsetKey());
}

Result<std::shared_ptr<OpenFiles>> TUnixMsgBase::SoundFiles() {
    const int rebuilds = shared_->RebuildCount();
    const auto files = shared_->Current();
    if (!files) return Explain(files.error());
    if (!(*files)->index || (*files)->checked) return files;
    auto sound = IndexIsSound(**files);
    if (sound && !*sound) {
        // A change that is under way makes the index look inconsistent too.
        const auto writing = shared_->BeginWriting(owner_, SharedBase::Patience::None);
        if (writing && writing->Files() != *files) return writing->Files();
        // Another change is under way, so the files are used as they are. They are not marked as
        // checked, and the next call tests them again.
        if (!writing && writing.error().kind == ErrorKind::Busy) return files;
        // Repeats the test because the first result may have come from a change that has ended
        // since.
        sound = IndexIsSound(**files);
    }
    if (!sound) return Explain(sound.error());
    if (!*sound) return Mend(rebuilds);
    (*files)->checked = true;
    return files;
}

Status TUnixMsgBase::ForEach(const RowSelection& selection,
                             const std::function<bool(const MessageRow&)>& visit) {
    const auto files = SoundFiles();
    if (!files) return files.error();
    // The local result holds a shared pointer to the files, so the walk can finish on them even if
    // recovering a message puts a rebuilt index in place.
    return Walk(**files, selection, visit, [this](MessageNumber number) {
        const auto message = GetMessage(number); // This rebuilds the index.
        return message ? (*message)->Fields().ToBytes() : std::string();
    });
}

Status TUnixMsgBase::Walk(const OpenFiles& files, const RowSelection& selection,
                          const std::function<bool(const MessageRow&)>& visit,
                          const std::function<std::string(MessageNumber)>& recover) const {
    if (!files.index) return {};
    const class IndexFile& index = *files.index;
    // The first read takes 4096 bytes unless the text is larger. If the next text starts at 10000,
    // that is less than 4096 + 524288 past the window's start, so the window then reads 512 KB at
    // once.
    TextWindow texts(index, 512 * 1024);
    Row row(files, texts, owner_, recover);
    const int count = index.Count();
    // `last` is inclusive, and a negative one means up to the end. With 10 messages, 3 gives an
    // end of 4, while -1 and 50 both give 10.
    const int end = selection.last < 0 || selection.last >= count ? count : selection.last + 1;
    for (int first = std::max(0, selection.first); first < end;) {
        // Up to the end of a block, so that none is read twice.
        constexpr int kBlock = IndexFile::kBlockRecords;
        if (const Status goesOn = CheckStop(); !goesOn) return goesOn;
        // If a block had 100 records, a walk from 130 would ask for at most 70 and go on at 200,
        // the start of a block.
        const auto records = index.Range(first, std::min(end - first, kBlock - first % kBlock));
        if (!records) return Explain(records.error());
        // An empty range would not advance `first`, and the loop would never end.
        if (records->empty()) break;
        for (std::size_t i = 0; i < records->size(); ++i) {
            const MessageRecord& record = (*records)[i];
            // A record needs all the required flags, but a single excluded one rules it out. Both
            // tests and `accept` use the record alone, so rejected messages cost no reading of
            // texts.
            if ((record.flags & selection.require) != selection.require || record.flags & selection.exclude)
                continue;
            if (selection.accept && !selection.accept(record)) continue;
            row.Set(first + static_cast<int>(i), record);
            // A visitor that has seen enough ends the walk with success, not with an error.
            if (!visit(row)) return {};
        }
        first += static_cast<int>(records->size());
    }
    return {};
}

// The caller holds lookupsMutex.
Status TUnixMsgBase::FillLookups(OpenFiles& files) const {
    if (files.lookups) return {};
    OpenFiles::Lookups fresh;
    bool damaged = false;
    // Damage is just noted here, not recovered as in ForEach, because the caller holds
    // lookupsMutex. The error below passes it on to Mending in LookUp.
    const auto noteDamage = [&](MessageNumber) {
        damaged = true;
        return std::string();
    };
    const auto walked = Walk(
        files, RowSelection::All(),
        [&](const MessageRow& row) {
            const MessageRecord& record = row.Record();
            fresh.byMessageId.emplace(HashOfId(row.Text(MessageField::MessageId)), record.number);
            return true;
        },
        noteDamage);
    if (damaged) return Error(ErrorKind::Damaged, GetLng(NamedText::MessageIndexDamaged));
    // A walk that failed or was cancelled leaves the table unset, so the next call starts afresh.
    // A partial table would make existing messages look absent.
    if (walked) files.lookups = std::move(fresh);
    files.hasLookups = files.lookups.has_value();
    return walked;
}

void AddLookups(OpenFiles& files, std::span<const IndexEntry> entries) {
    const std::lock_guard lock(files.lookupsMutex);
    // Without a table there is nothing to extend; FillLookups builds it from the index when a
    // search needs it.
    if (!files.lookups) return;
    for (const IndexEntry& entry : entries) {
        TStringContainer fields;
        std::string_view bytes = entry.fields;
        if (!fields.FromBytes(bytes)) continue;
        files.lookups->byMessageId.emplace(
            HashOfId(fields.Get(static_cast<std::uint32_t>(MessageField::MessageId))), entry.record.number);
    }
}

namespace {

template <class Map, class Key>
std::vector<MessageNumber> Candidates(const Map& map, Key key) {
    std::vector<MessageNumber> numbers;
    const auto [first, last] = map.equal_range(key);
    for (auto at = first; at != last; ++at) numbers.push_back(at->second);
    // Sorting makes the choice among messages with the same id predictable: of 42 and 7,
    // FindByMessageID tries 7 first.
    std::sort(numbers.begin(), numbers.end());
    return numbers;
}

}

// Calls `candidates` with the tables filled and locked.
Result<std::vector<MessageNumber>> TUnixMsgBase::LookUp(
    const std::function<std::vector<MessageNumber>(OpenFiles&)>& candidates) {
    // The numbers are returned by value and the lock ends with this function, so callers load
    // messages without holding lookupsMutex.
    return Mending([&]() -> Result<std::vector<MessageNumber>> {
        const auto files = SoundFiles();
        if (!files) return files.error();
        const std::lock_guard lock((*files)->lookupsMutex);
        if (auto filled = FillLookups(**files); !filled) return filled.error();
        return candidates(**files);
    });
}

Result<MessageNumber> TUnixMsgBase::FindByMessageID(std::string_view messageId) {
    // 0 means that no message was found. Messages without an id share one hash, so an empty id
    // must not be searched for.
    if (WithoutBrackets(messageId).empty()) return 0;
    const auto candidates =
        LookUp([&](OpenFiles& files) { return Candidates(files.lookups->byMessageId, HashOfId(messageId)); });
    if (!candidates) return candidates.error();
    for (const MessageNumber number : *candidates) {
        const auto message = GetMessage(number);
        if (message && (*message)->record.Live() &&
            EqualNoCase(WithoutBrackets((*message)->Get(MessageField::MessageId)),
                        WithoutBrackets(messageId)))
            return number;
    }
    return 0;
}

Result<Ref<TMailMessage>> TUnixMsgBase::FindMessage(std::string_view messageId, MessageNumber number) {
    // The number is a hint that may be outdated, so the id must match as well. A correct hint
    // saves filling the table.
    if (auto message = GetMessage(number);
        message &&
        EqualNoCase(WithoutBrackets((*message)->Get(MessageField::MessageId)), WithoutBrackets(messageId)))
        return message;
    const auto found = FindByMessageID(messageId);
    if (!found) return found.error();
    // An empty reference reports that no message has this id, as distinct from an error.
    if (*found == 0) return Ref<TMailMessage>();
    return GetMessage(*found);
}

}
