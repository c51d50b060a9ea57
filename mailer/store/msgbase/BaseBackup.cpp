#include "store/msgbase/BaseBackup.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "crypto/EncipheredFile.h"
#include "store/msgbase/BaseParts.h"

namespace mailer {

namespace {

struct State {
    std::uint32_t flags = 0;
    std::uint64_t extendedFlags = 0;
    std::string memo;
};

std::uint32_t Hexadecimal(std::string_view digits) {
    std::uint32_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
    return value;
}

// "|FLAGS|high|low|memo|KEY"; leaves the key. False for anything else, which is a bare key.
bool TakeState(std::string_view& line, State& state) {
    if (!line.starts_with('|')) return false;
    line.remove_prefix(1);
    state.flags = Hexadecimal(CutToken(line, '|'));
    const std::uint64_t high = Hexadecimal(CutToken(line, '|'));
    state.extendedFlags = high << 32 | Hexadecimal(CutToken(line, '|'));
    const std::string_view memo = CutToken(line, '|');
    for (std::size_t i = 0; i < memo.size(); ++i) {
        if (memo[i] == '`' && i + 1 < memo.size()) {
            ++i;
            state.memo += memo[i] == '/' ? '|' : memo[i] == 'r' ? '\r' : memo[i] == 'n' ? '\n' : memo[i];
        } else {
            state.memo += memo[i];
        }
    }
    return true;
}

// Walks over the live messages; the visitor gets each with its key.
Status ForEachKey(TUnixMsgBase& base, const std::function<void(const TMailMessage&, std::string)>& visit) {
    Status done;
    const Status walked = base.ForEach({}, [&](const MessageRow& row) {
        const Ref<TMailMessage> message = row.Message();
        std::string key = message->GetIdentityKey();
        // Without a Message-ID, different messages can have the same sender, recipients and date.
        if (Trim(message->Get(MessageField::MessageId)).empty()) {
            const auto checksum = base.GetTextChecksum(message->record.number);
            if (!checksum) done = checksum.error();
            if (!done) return false;
            key += '\1' + std::to_string(message->record.size) + '\1' + std::to_string(*checksum);
        }
        std::ranges::replace_if(
            key, [](char c) { return c == '\r' || c == '\n'; }, ' ');
        visit(*message, std::move(key));
        return true;
    });
    return walked ? done : walked;
}

// The views point into the lines.
std::unordered_set<std::string_view> KeysOf(const std::vector<std::string>& lines) {
    std::unordered_set<std::string_view> keys;
    for (std::string_view line : lines) {
        State ignored;
        TakeState(line, ignored);
        keys.insert(line);
    }
    return keys;
}

Result<std::unique_ptr<ByteFile>> MakeIndexFile(int messages) {
    constexpr int kLargestInMemory = 5000;
    if (messages <= kLargestInMemory) return std::make_unique<MemoryFile>();
    auto file = platform::File::Temporary();
    if (!file) return file.error();
    auto enciphered = crypto::EncipheredFile::Create(std::move(*file), *crypto::MasterKey::Random());
    if (!enciphered) return enciphered.error();
    return std::move(*enciphered);
}

// Gives a damaged message its text from the backup, if that is intact. Returns whether it did.
Result<bool> RestoreText(TUnixMsgBase& base, MessageNumber number, TUnixMsgBase& backup,
                         MessageNumber saved) {
    const auto own = base.FindBody(number);
    if (own || own.error().kind != ErrorKind::Damaged) return false;
    const auto body = backup.FindBody(saved);
    if (!body) return false;
    auto bytes = body->Bytes();
    if (!bytes) return bytes.error();
    const Status stored =
        base.StoreBody(number, std::make_shared<MemoryFile>(std::move(*bytes)), BodyPart::Whole);
    if (!stored) return stored.error();
    return true;
}

}

Result<std::vector<std::string>> StatesOf(TUnixMsgBase& base) {
    std::vector<std::string> states;
    const auto walked = ForEachKey(base, [&](const TMailMessage& message, const std::string& key) {
        states.push_back(message.GetFlagLine() + key);
    });
    if (!walked) return walked.error();
    std::sort(states.begin(), states.end());
    return states;
}

Result<int> CopyAll(TUnixMsgBase& source, TUnixMsgBase& target, const std::vector<MessageNumber>& numbers) {
    constexpr std::size_t kPortion = 200;
    for (std::size_t at = 0; at < numbers.size(); at += kPortion) {
        const std::span<const MessageNumber> those =
            std::span(numbers).subspan(at, std::min(kPortion, numbers.size() - at));
        if (auto copied = target.CopyMessagesFrom(source, those, {.incomplete = true}); !copied)
            return copied.error();
    }
    return static_cast<int>(numbers.size());
}

Result<std::vector<MessageNumber>> FindMissing(TUnixMsgBase& source, const std::vector<std::string>& known) {
    const auto keys = KeysOf(known);
    std::vector<MessageNumber> missing;
    const auto walked = ForEachKey(source, [&](const TMailMessage& message, const std::string& key) {
        if (message.record.Complete() && !keys.contains(key)) missing.push_back(message.record.number);
    });
    if (!walked) return walked.error();
    return missing;
}

Result<BaseImage> BaseImage::Take(TUnixMsgBase& base, const std::vector<std::string>& known) {
    BaseImage image;
    auto file = MakeIndexFile(base.Count().ValueOr(0));
    if (!file) return file.error();
    image.indexFile_ = file->get();
    auto index = IndexFile::Create(std::move(*file));
    if (!index) return index.error();
    image.index_ = std::move(*index);
    image.dataSize_ = DataLayout::Align(DataLayout::kFileHeaderSize);

    std::vector<IndexEntry> batch;
    const auto add = [&](const TMailMessage& message) -> Status {
        MessageRecord record = message.record;
        record.flags &= ~MessageFlag::AwaitsRules;
        Text text;
        if (!record.Is(MessageFlag::NoBody)) {
            const auto body = base.FindBody(record.number, TUnixMsgBase::Need::Unverified);
            const auto checksum = body ? base.GetTextChecksum(record.number) : body.error();
            // The message may have been deleted and compacted away since the walk began.
            if (!checksum) return checksum.error().kind == ErrorKind::NotFound ? Status() : checksum.error();
            text = {DataRecordOf(record, body->size), *body};
            text.record.bodyCrc = *checksum;
            record.dataOffset = image.dataSize_ - DataLayout::kFileHeaderSize;
            image.dataSize_ = DataLayout::NextStart(image.dataSize_ + text.record.Size());
        }
        image.texts_.push_back(std::move(text));
        batch.push_back({record, message.Fields().ToBytes()});
        if (batch.size() < IndexFile::kBlockRecords) return {};
        std::vector<IndexEntry> full = std::exchange(batch, {});
        return image.index_->Append(full);
    };
    const auto keys = KeysOf(known);
    Status added;
    const Status walked = ForEachKey(base, [&](const TMailMessage& message, const std::string& key) {
        image.states_.push_back(message.GetFlagLine() + key);
        if (added && !keys.contains(key)) added = add(message);
    });
    if (added) added = walked ? image.index_->Append(batch) : walked;
    if (!added) return added.error();
    return image;
}

Result<int> BaseImage::WriteData(OutputStream& output) const {
    constexpr std::uint64_t kPiece = 256 * 1024;
    std::string header = MakeDataFileHeader();
    header.resize(DataLayout::Align(header.size()));
    Status written = output.Write(header);
    int damaged = 0;
    for (const auto& [record, body] : texts_) {
        if (!body.file) continue;
        if (written) written = output.Write(EncodeDataRecord(record));
        std::uint32_t crc = kCrcStart;
        for (std::uint64_t at = 0; written && at < body.size; at += kPiece) {
            const auto bytes = body.file->ReadExactly(body.offset + at, std::min(kPiece, body.size - at));
            if (!bytes) return bytes.error();
            crc = BufCrc32(*bytes, crc);
            written = output.Write(*bytes);
        }
        if (!written) break;
        damaged += crc != record.bodyCrc;
        written = output.Write(std::string(DataLayout::NextStart(record.Size()) - record.Size(), '\0'));
    }
    if (!written) return written.error();
    return damaged;
}

Result<int> RestoreBackup(TUnixMsgBase& base, TUnixMsgBase* backup, const std::vector<std::string>& states) {
    const auto count = base.Count();
    if (!count) return count.error();
    if (*count == 0 && backup) {
        const Status copied = base.BecomeCopyOf(*backup, true);
        if (copied) return backup->Count();
        // If a message has arrived meanwhile, the two are merged instead.
        if (copied.error().kind != ErrorKind::Exists) return copied.error();
    }

    std::vector<std::string> lines = states;
    if (lines.empty() && backup) {
        auto stored = StatesOf(*backup);
        if (!stored) return stored.error();
        lines = std::move(*stored);
    }
    std::map<std::string, State, std::less<>> wanted;
    for (std::string_view line : lines) {
        State state;
        if (TakeState(line, state)) wanted.emplace(line, std::move(state));
    }

    std::multimap<std::string, MessageRecord> present;
    std::vector<std::pair<MessageNumber, MessageValues>> changes;
    const auto walked = ForEachKey(base, [&](const TMailMessage& message, std::string key) {
        const auto found = wanted.find(key);
        present.emplace(std::move(key), message.record);
        if (found == wanted.end()) return;
        const State& state = found->second;
        // These flags describe the stored text, which differs from base to base.
        constexpr std::uint32_t kOwn =
            MessageFlag::Incomplete | MessageFlag::Damaged | MessageFlag::AwaitsRules;
        const std::uint32_t flags = (state.flags & ~kOwn) | (message.record.flags & kOwn);
        MessageValues values;
        values.setFlags = flags & ~message.record.flags;
        values.clearFlags = message.record.flags & ~flags;
        if (state.extendedFlags != message.record.extendedFlags) values.extendedFlags = state.extendedFlags;
        if (state.memo != message.Memo()) values.memo = state.memo;
        if (values.setFlags || values.clearFlags || values.extendedFlags || values.memo)
            changes.emplace_back(message.record.number, std::move(values));
    });
    if (!walked) return walked.error();
    const auto restored = base.ChangeEach(changes);
    if (!restored || !backup) return restored;

    std::vector<MessageNumber> missing;
    std::vector<std::pair<MessageNumber, MessageNumber>> inBoth; // The numbers here and in the backup.
    const auto compared = ForEachKey(*backup, [&](const TMailMessage& message, const std::string& key) {
        const auto [first, last] = present.equal_range(key);
        if (first == last) missing.push_back(message.record.number);
        const auto same = std::find_if(
            first, last, [&](const auto& own) { return own.second.size == message.record.size; });
        if (same != last) inBoth.emplace_back(same->second.number, message.record.number);
    });
    if (!compared) return compared.error();
    int mended = 0;
    for (const auto& [own, saved] : inBoth) {
        const auto replaced = RestoreText(base, own, *backup, saved);
        if (!replaced) return replaced.error();
        mended += *replaced;
    }
    const auto copied = CopyAll(*backup, base, missing);
    if (!copied) return copied.error();
    return *restored + mended + *copied;
}

}
