/*
 * Saves and restores messages and their states. Bases are matched by identity keys, not by message
 * numbers, and KeyTable lets keys match that differ only by missing recipients. StatesOf writes
 * one line of flags and key for each message. BaseImage::Take compares a base with such lines,
 * indexes what is new and notes where the texts lie; WriteData must then write these texts in the
 * same order and layout. RestoreBackup applies the states first, then mends texts, and adds
 * missing messages last.
 */
#include "store/msgbase/BaseBackup.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <unordered_map>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "crypto/EncipheredFile.h"
#include "crypto/Hash.h"
#include "store/msgbase/BaseParts.h"

namespace mailer {

namespace {

// The defaults also serve for a bare key, which thus counts as a complete message without flags or
// memo.
struct State {
    std::uint32_t flags = 0;
    std::uint64_t extendedFlags = 0;
    std::string memo;
};

// Reading stops at the first character that is not a digit, so "1fz" gives 31. Empty text gives 0,
// and so does a number over 32 bits, because from_chars then leaves the value alone.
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
    // The high half needs a statement of its own, because each CutToken moves the line on and the
    // order of the calls matters. High 1 and low 2 give 0x100000002.
    const std::uint64_t high = Hexadecimal(CutToken(line, '|'));
    state.extendedFlags = high << 32 | Hexadecimal(CutToken(line, '|'));
    const std::string_view memo = CutToken(line, '|');
    // Undoes the escapes that keep separators and line breaks out of the line: "a`/b``" becomes
    // "a|b`". A single ` at the very end stays as it is.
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

struct Labels {
    std::int32_t colour = 0;
    std::string tags;
};
// It differs from the '|' that begins a state line, so TakeState and TakeLabels each refuse the
// other's lines.
constexpr char kLabelsMark = '\2';

std::string LabelsLine(const TMailMessage& message) {
    // Base64 keeps any '|' or line break in the tags from splitting the line. Colour 3 with the
    // tags "ab" gives "3|YWI=|" after the mark, and the caller appends the key.
    return kLabelsMark + std::to_string(message.record.colour) + '|' +
           crypto::Base64(message.Get(MessageField::Tags)) + '|';
}

// Removes what LabelsLine wrote, which leaves the key. Returns false for any other line.
bool TakeLabels(std::string_view& line, Labels& labels) {
    if (!line.starts_with(kLabelsMark)) return false;
    line.remove_prefix(1);
    labels.colour = ParseInteger<std::int32_t>(CutToken(line, '|')).value_or(0);
    labels.tags = crypto::BytesOfBase64(CutToken(line, '|')).value_or("");
    return true;
}

// A message that was received and the copy of it in Sent differ in their sizes. Without its text, a message
// does not count as the same.
std::uint64_t IdentityOf(const std::string& key, const MessageRecord& record) {
    // With size 500, the hashed text ends in "\1500" for a complete message and in "\1500\1" for a
    // partial one. std::hash promises equal results only within one run of the program.
    return std::hash<std::string>()(key + '\1' + std::to_string(record.size) +
                                    (record.Complete() ? "" : "\1"));
}

// The parts of an identity key. Its second field has the recipients.
struct KeyParts {
    explicit KeyParts(std::string_view key)
        : id(CutToken(key, '\1')), recipients(CutToken(key, '\1')), rest(key) {}

    // The order of these members matters. They are initialised as declared, and each CutToken
    // takes the next field off the key: "i\1r\1s\1d" gives i, r and "s\1d". They point into the
    // text of the key, which must outlive them.
    std::string_view id, recipients, rest;
};

// Returns an identity that a message keeps when it is sent, and in copies that were stored from its text.
std::uint64_t PlaceIdentityOf(const std::string& key, const MessageRecord& record) {
    // Copies that differ only in their recipients get the same number, unless the key has no id;
    // then the recipients count too.
    return IdentityOf(WithoutRecipients(key), record);
}

// Finds the key of the same message among others. Two keys also mean the same message if one of them only
// lacks recipients of the other; see WithoutRecipients.
class KeyTable {
public:
    // The key must stay valid.
    void Add(std::string_view key) { keys_.emplace(std::hash<std::string>()(WithoutRecipients(key)), key); }
    // Recipients "a" match "a,b", but "a,c" does not. The hash only narrows the search, and as
    // different keys may share one, id and rest are compared again.
    std::optional<std::string_view> Find(std::string_view key) const {
        const KeyParts parts(key);
        const auto [first, last] = keys_.equal_range(std::hash<std::string>()(WithoutRecipients(key)));
        std::optional<std::string_view> found;
        for (auto each = first; each != last; ++each) {
            // An exact match wins even if a looser one was met before it, so the walk does not
            // stop at the first loose match.
            if (each->second == key) return each->second;
            const KeyParts other(each->second);
            if (!found && other.id == parts.id && other.rest == parts.rest &&
                (IncludesRecipients(parts.recipients, other.recipients) ||
                 IncludesRecipients(other.recipients, parts.recipients)))
                found = each->second;
        }
        return found;
    }

private:
    // Maps the hash of a key without its recipients to the whole key. Several keys may have the
    // same hash, and the texts belong to the caller.
    std::unordered_multimap<std::size_t, std::string_view> keys_;
};

// Returns whether the text begins with the recipients of a redirection.
bool IsRedirected(TUnixMsgBase& base, MessageNumber number) {
    constexpr std::string_view kStart = "Resent-";
    const auto body = base.FindBody(number, TUnixMsgBase::Need::Unverified);
    // A text that cannot be read, or that is no longer than the prefix, counts as not redirected.
    const auto start =
        body && body->size > kStart.size() ? body->file->ReadExactly(body->offset, kStart.size()) : Error("");
    return start && EqualNoCase(*start, kStart);
}

// Finds the key of a message of this base among others. Several redirections of one message differ only in
// their recipients, so for these, all recipients must be the same.
std::optional<std::string_view> FindSame(const KeyTable& keys, std::string_view key, TUnixMsgBase& base,
                                         MessageNumber number) {
    const auto found = keys.Find(key);
    // The text is read only when the match is not exact, which spares a read for most unchanged
    // messages.
    return found && *found != key && IsRedirected(base, number) ? std::nullopt : found;
}

// Walks over the live messages; the visitor gets each with its key.
Status ForEachKey(TUnixMsgBase& base, const ImageFilter& filter,
                  const std::function<void(const TMailMessage&, std::string)>& visit) {
    // Holds an error from inside the walk, because the visitor can only return false to end it.
    Status done;
    RowSelection selection;
    if (filter.after != 0)
        selection.accept = [&](const MessageRecord& record) { return record.number > filter.after; };
    const Status walked = base.ForEach(selection, [&](const MessageRow& row) {
        const Ref<TMailMessage> message = row.Message();
        std::string key = message->GetIdentityKey();
        // Without a Message-ID, different messages can have the same sender, recipients and date.
        if (Trim(message->Get(MessageField::MessageId)).empty()) {
            const auto checksum = base.GetTextChecksum(message->record.number);
            // A damaged text gets the checksum 0, so that its message still has a key. Any other
            // error ends the walk, since a key without the real checksum would match the wrong
            // messages.
            if (!checksum && checksum.error().kind != ErrorKind::Damaged) done = checksum.error();
            if (!done) return false;
            key +=
                '\1' + std::to_string(message->record.size) + '\1' + std::to_string(checksum ? *checksum : 0);
        }
        // A key becomes the end of a line in the list of states, so it must not contain line
        // breaks.
        std::ranges::replace_if(key, [](char c) { return c == '\r' || c == '\n'; }, ' ');
        // The filter is asked last, because the identity that it gets depends on the finished key.
        if (!filter.accept || filter.accept(message->record.number, IdentityOf(key, message->record)))
            visit(*message, std::move(key));
        return true;
    });
    // If the walk itself failed, its error comes before the one noted inside.
    return walked ? done : walked;
}

// What the state lines record about a message.
struct Known {
    // Both are gathered over all lines with the same key, so one complete copy is enough to set
    // isComplete.
    bool isComplete = false, hasLabels = false;
};

// The views point into the lines.
std::unordered_map<std::string_view, Known> KeysOf(const std::vector<std::string>& lines) {
    std::unordered_map<std::string_view, Known> keys;
    for (std::string_view line : lines) {
        if (Labels labels; TakeLabels(line, labels)) {
            // The labels have a line of their own beside the state line. It leads to the same
            // entry, whichever comes first, and says nothing about completeness.
            keys[line].hasLabels = true;
            continue;
        }
        State state;
        TakeState(line, state);
        keys[line].isComplete |= !(state.flags & MessageFlag::Incomplete);
    }
    return keys;
}

// Up to 5000 messages the index stays in memory. From 5001 on it goes to a temporary file, which
// is enciphered with a random key made for it alone.
Result<std::unique_ptr<ByteFile>> MakeIndexFile(int messages) {
    constexpr int kLargestInMemory = 5000;
    if (messages <= kLargestInMemory) return std::make_unique<MemoryFile>();
    auto file = platform::File::Temporary();
    if (!file) return file.error();
    auto enciphered = crypto::EncipheredFile::Create(std::move(*file), *crypto::MasterKey::Random());
    if (!enciphered) return enciphered.error();
    return std::move(*enciphered);
}

// A message that was written here may take recipients and attachments from files. It gets no text from
// outside, except the one that it had.
bool MayReplaceText(TUnixMsgBase& base, MessageNumber number, TUnixMsgBase& backup, MessageNumber saved) {
    const auto own = base.GetMessage(number), other = backup.GetMessage(saved);
    if (!own || !other) return false;
    // Checksums decide in one case only: the message here is marked as ours and the one in the
    // backup is not. If either checksum is unavailable then, the text stays.
    if ((*own)->Get(MessageField::IsOurs).empty() || !(*other)->Get(MessageField::IsOurs).empty())
        return true;
    const auto checksum = base.GetTextChecksum(number), otherChecksum = backup.GetTextChecksum(saved);
    return checksum && otherChecksum && *checksum == *otherChecksum;
}

// Replaces a damaged or partial text with the one in the backup, if that is intact. Returns whether it did.
Result<bool> RestoreText(TUnixMsgBase& base, const MessageRecord& record, TUnixMsgBase& backup,
                         MessageNumber saved) {
    // A complete text is replaced only when reading it reports damage. Any other error leaves it
    // alone, since the text itself may be intact. A partial text needs no such test.
    if (record.Complete()) {
        const auto own = base.FindBody(record.number);
        if (own || own.error().kind != ErrorKind::Damaged) return false;
    }
    const auto body = backup.FindBody(saved);
    // A backup without a usable text is no error here, so that the restore goes on with the other
    // messages.
    if (!body || !MayReplaceText(base, record.number, backup, saved)) return false;
    auto bytes = body->Bytes();
    if (!bytes) return bytes.error();
    const Status stored =
        base.StoreBody(record.number, std::make_shared<MemoryFile>(std::move(*bytes)), BodyPart::Whole);
    if (!stored) return stored.error();
    return true;
}

}

// Relies on both functions leaving a line alone that lacks their mark. A bare key thus comes back
// whole. The result points into the line.
std::string_view KeyOfState(std::string_view line) {
    Labels labels;
    State state;
    if (!TakeLabels(line, labels)) TakeState(line, state);
    return line;
}

std::string WithoutRecipients(std::string_view key) {
    const KeyParts parts(key);
    // Without an id, only the recipients may tell two messages apart that were sent in the same second.
    if (parts.id.empty()) return std::string(key);
    // "i\1r\1s" becomes "i\1s".
    return std::string(parts.id) + '\1' + std::string(parts.rest);
}

// Case, order and surrounding spaces do not matter: "A, b" includes "B". An empty `some` is
// included in any list, which lets a key without recipients match one that has them.
bool IncludesRecipients(std::string_view all, std::string_view some) {
    const std::vector<std::string_view> addresses = Split(all, ',');
    return std::ranges::all_of(Split(some, ','), [&](std::string_view address) {
        return Trim(address).empty() || std::ranges::any_of(addresses, [&](std::string_view each) {
                   return EqualNoCase(Trim(each), Trim(address));
               });
    });
}

Result<std::vector<std::string>> StatesOf(TUnixMsgBase& base, const ImageFilter& filter) {
    std::vector<std::string> states;
    const auto walked = ForEachKey(base, filter, [&](const TMailMessage& message, const std::string& key) {
        states.push_back(message.GetFlagLine() + key);
    });
    if (!walked) return walked.error();
    // Sorting makes the lines independent of the order in which the base stores its messages.
    std::sort(states.begin(), states.end());
    return states;
}

Result<int> CopyAll(TUnixMsgBase& source, TUnixMsgBase& target, const std::vector<MessageNumber>& numbers) {
    constexpr std::size_t kPortion = 200;
    // 450 messages are copied as 200, 200 and 50. If a later portion fails, the earlier ones
    // remain in the target.
    for (std::size_t at = 0; at < numbers.size(); at += kPortion) {
        const std::span<const MessageNumber> those =
            std::span(numbers).subspan(at, std::min(kPortion, numbers.size() - at));
        if (auto copied = target.CopyMessagesFrom(source, those, {.incomplete = true}); !copied)
            return copied.error();
    }
    return static_cast<int>(numbers.size());
}

Result<std::vector<MessageNumber>> FindMissing(TUnixMsgBase& source, const std::vector<std::string>& known,
                                               bool onlyComplete, const IsElsewhere& isElsewhere) {
    KeyTable present;
    // The table's views point into `known`, not into the map, so the map may go after the loop.
    for (const auto& [key, state] : KeysOf(known)) present.Add(key);
    std::vector<MessageNumber> missing;
    const auto walked = ForEachKey(source, {}, [&](const TMailMessage& message, const std::string& key) {
        // The cheap tests come first. The caller is asked about other places only for a message
        // that this list lacks, and by the identity that ignores recipients.
        if ((message.record.Complete() || !onlyComplete) &&
            !FindSame(present, key, source, message.record.number) &&
            !(isElsewhere && isElsewhere(PlaceIdentityOf(key, message.record))))
            missing.push_back(message.record.number);
    });
    if (!walked) return walked.error();
    return missing;
}

Status ForEachIdentity(
    TUnixMsgBase& base,
    const std::function<void(MessageNumber number, std::uint64_t identity, const std::string& key)>& visit) {
    return ForEachKey(base, {}, [&](const TMailMessage& message, const std::string& key) {
        // Damaged messages are left out, so a caller does not take one for a usable copy. The
        // visitor gets the full key, although the identity leaves out its recipients.
        if (!message.record.Is(MessageFlag::Damaged))
            visit(message.record.number, PlaceIdentityOf(key, message.record), key);
    });
}

// Looks the opposite way to FindMissing: it returns the keys in the lines for which the base has
// no message. A line has no text to examine for a redirection, so a loose match is enough. The
// order of the result is not defined.
Result<std::vector<std::string>> FindAbsent(TUnixMsgBase& base, const std::vector<std::string>& states) {
    const auto present = StatesOf(base);
    if (!present) return present.error();
    KeyTable keys;
    for (const auto& [key, state] : KeysOf(*present)) keys.Add(key);
    std::vector<std::string> absent;
    for (const auto& [key, known] : KeysOf(states))
        if (!keys.Find(key)) absent.emplace_back(key);
    return absent;
}

Result<BaseImage> BaseImage::Take(TUnixMsgBase& base, const std::vector<std::string>& known,
                                  const ImageFilter& filter) {
    BaseImage image;
    // If the count cannot be read, 0 selects the file in memory.
    auto file = MakeIndexFile(base.Count().ValueOr(0));
    if (!file) return file.error();
    image.indexFile_ = file->get();
    auto index = IndexFile::Create(std::move(*file));
    if (!index) return index.error();
    image.index_ = std::move(*index);
    // Tracks where the next record will begin in the data file. WriteData pads its header to the
    // same length.
    image.dataSize_ = DataLayout::Align(DataLayout::kFileHeaderSize);

    std::vector<IndexEntry> batch;
    const auto add = [&](const TMailMessage& message) -> Status {
        MessageRecord record = message.record;
        // A restored message must not wait for rules again.
        record.flags &= ~MessageFlag::AwaitsRules;
        Text text;
        if (!record.Is(MessageFlag::NoBody)) {
            const auto body = base.FindBody(record.number, TUnixMsgBase::Need::Unverified);
            const auto checksum = body ? base.GetTextChecksum(record.number) : body.error();
            // An empty or damaged text is counted as lost, and its message stays out of the image.
            // The caller notices this because texts_ has not grown.
            if (checksum ? body->size == 0 : checksum.error().kind == ErrorKind::Damaged) {
                ++image.lost_;
                return {};
            }
            // The message may have been deleted and compacted away since the walk began.
            if (!checksum) return checksum.error().kind == ErrorKind::NotFound ? Status() : checksum.error();
            text = {DataRecordOf(record, body->size), *body};
            text.record.bodyCrc = *checksum;
            // The offsets in the index count from the end of the file header, while dataSize_
            // includes it.
            record.dataOffset = image.dataSize_ - DataLayout::kFileHeaderSize;
            image.dataSize_ = DataLayout::NextStart(image.dataSize_ + text.record.Size());
        }
        image.incomplete_ += !record.Complete();
        // A message without a body adds an empty entry, which WriteData skips. The entry is still
        // needed to show that the message was stored.
        image.texts_.push_back(std::move(text));
        batch.push_back({record, message.Fields().ToBytes()});
        // The index is appended in full blocks. What is left over follows after the walk.
        if (batch.size() < IndexFile::kBlockRecords) return {};
        std::vector<IndexEntry> full = std::exchange(batch, {});
        return image.index_->Append(full);
    };
    const auto keys = KeysOf(known);
    KeyTable knownKeys;
    for (const auto& [key, state] : keys) knownKeys.Add(key);
    Status added;
    const Status walked = ForEachKey(base, filter, [&](const TMailMessage& message, const std::string& key) {
        // FindSame returns the known spelling of the key, which may have other recipients. The map
        // must be searched with that one.
        const auto found = keys.find(FindSame(knownKeys, key, base, message.record.number).value_or(key));
        const Known before = found == keys.end() ? Known() : found->second;
        const std::size_t count = image.texts_.size();
        // A message is stored again if it was known only in part and is complete now.
        const bool isNew = found == keys.end() || (!before.isComplete && message.record.Complete());
        // After a first error nothing more is added, although the walk goes on. The error is
        // returned at the end.
        if (added && isNew) added = add(message);
        // An update must try again to store a message that is left out here.
        if (isNew && image.texts_.size() == count) {
            if (filter.missed) filter.missed(IdentityOf(key, message.record));
            return;
        }
        // This covers known messages too, so the lines describe every accepted message and not
        // just the new ones.
        image.states_.push_back(message.GetFlagLine() + key);
        // If labels were recorded before, a line is written even when they are gone now. Without
        // it, a restore could not tell that they were removed.
        if (before.hasLabels || message.record.colour != 0 || !message.Get(MessageField::Tags).empty())
            image.states_.push_back(LabelsLine(message) + key);
    });
    if (added) added = walked ? image.index_->Append(batch) : walked;
    if (!added) return added.error();
    return image;
}

// Must follow the layout that Take calculated, because the index already holds the offsets. Texts
// are still read from the base here, so it must remain available until this is done.
Result<std::vector<std::uint64_t>> BaseImage::WriteData(OutputStream& output) const {
    constexpr std::uint64_t kPiece = 256 * 1024;
    std::string header = MakeDataFileHeader();
    header.resize(DataLayout::Align(header.size()));
    Status written = output.Write(header);
    std::vector<std::uint64_t> damaged;
    for (const auto& [record, body] : texts_) {
        if (!body.file) continue;
        if (written) written = output.Write(EncodeDataRecord(record));
        std::uint32_t crc = kCrcStart;
        // A text of 600 KiB goes out as 256, 256 and 88 KiB, so a large message is not held in
        // memory whole.
        for (std::uint64_t at = 0; written && at < body.size; at += kPiece) {
            const auto bytes = body.file->ReadExactly(body.offset + at, std::min(kPiece, body.size - at));
            if (!bytes) return bytes.error();
            crc = BufCrc32(*bytes, crc);
            written = output.Write(*bytes);
        }
        if (!written) break;
        // The text no longer has the checksum that its record was given. Writing goes on, and the
        // pair is reported with the expected value in the high half: 0x11 and 0x22 give
        // 0x1100000022.
        if (crc != record.bodyCrc) damaged.push_back(std::uint64_t(record.bodyCrc) << 32 | crc);
        // Fills the gap that Take allowed for. Without it, all later records would lie before
        // their offsets.
        written = output.Write(std::string(DataLayout::NextStart(record.Size()) - record.Size(), '\0'));
    }
    if (!written) return written.error();
    return damaged;
}

NewMessage ValuesForImport(const TMailMessage& message) {
    using namespace MessageFlag;
    const MessageRecord& record = message.record;
    // Flags outside this list, such as Damaged or AwaitsRules, do not go along with the import.
    return {.flags = record.flags & (Read | Replied | Parked | Flagged | Forwarded | AttachmentsHidden),
            .extendedFlags = record.extendedFlags,
            .charset = record.charset,
            .colour = record.colour,
            .memo = message.Memo(),
            .tags = std::string(message.Get(MessageField::Tags)),
            .extra = std::string(message.Get(MessageField::Extra)),
            .received = TimeOf(record.received)};
}

Result<int> RestoreBackup(TUnixMsgBase& base, TUnixMsgBase* backup, const std::vector<std::string>& states,
                          const RestoreOptions& options) {
    const auto count = base.Count();
    if (!count) return count.error();
    MarksBefore ofThisArchive;
    MarksBefore& before = options.before ? *options.before : ofThisArchive;
    // Several archives may be restored one after another with the same `before`. Only the first
    // call notes the last number and the marks, before anything is changed.
    const bool isFirst = !std::exchange(before.areKnown, true);
    if (isFirst && *count > 0) {
        const auto last = base.NumberAt(*count - 1);
        if (!last) return last.error();
        before.last = *last;
    }
    // If the base ended at 120 before the first archive, message 121 came with an archive and may
    // be changed by the next one. Message 120 needs changesPresent.
    const auto mayChange = [&](const MessageRecord& record) {
        return options.changesPresent || record.number > before.last;
    };
    // An empty base can take over the backup as a whole. With isElsewhere, each message has to be
    // asked about, so this way is closed.
    if (*count == 0 && backup && options.addsMessages && !options.isElsewhere) {
        const Status copied = base.BecomeCopyOf(*backup, true);
        if (copied) return backup->Count();
        // If a message has arrived meanwhile, the two are merged instead.
        if (copied.error().kind != ErrorKind::Exists) return copied.error();
    }

    std::vector<std::string> lines = states;
    if (lines.empty() && backup) {
        // StatesOf writes no labels, so colours and tags remain as they are in this case.
        auto stored = StatesOf(*backup);
        if (!stored) return stored.error();
        lines = std::move(*stored);
    }
    std::multimap<std::string, State, std::less<>> wanted; // Copies of a message have the same key.
    std::map<std::string, Labels, std::less<>> wantedLabels;
    KeyTable wantedKeys, presentKeys;
    // A bare key has no state to restore and is passed over. The tables point into `lines`, which
    // must not change from here on.
    for (std::string_view line : lines) {
        if (State state; TakeState(line, state)) {
            wanted.emplace(line, std::move(state));
            wantedKeys.Add(line);
        } else if (Labels labels; TakeLabels(line, labels)) {
            wantedLabels.emplace(line, std::move(labels));
        }
    }

    std::multimap<std::string, MessageRecord, std::less<>> present;
    std::vector<std::pair<MessageNumber, MessageValues>> changes;
    const auto walked = ForEachKey(base, {}, [&](const TMailMessage& message, std::string key) {
        const std::string_view wantedKey =
            FindSame(wantedKeys, key, base, message.record.number).value_or(key);
        // Both searches must come before `key` is moved below, because wantedKey may point into
        // it.
        const auto [found, last] = wanted.equal_range(wantedKey);
        const auto labels = wantedLabels.find(wantedKey);
        constexpr std::uint32_t kMarks = MessageFlag::Memo | MessageFlag::Parked;
        // Copies share a key, so their marks are merged.
        if (isFirst && message.record.Is(kMarks)) before.flags[key] |= message.record.flags & kMarks;
        const auto marked = before.flags.find(key);
        // A mark counts only if it was there before the first archive and the message still has
        // it.
        const std::uint32_t marks = marked == before.flags.end() ? 0 : marked->second & message.record.flags;
        // Noted before any return, so that a message without a saved state is not taken for
        // missing later. Map nodes do not move, so the view of the key stays valid.
        presentKeys.Add(present.emplace(std::move(key), message.record)->first);
        if (found == last) return;
        const State state = found->second;
        // Two copies with two lines take one each. The last line stays, so a third copy would get
        // it as well. This happens even if the message may not be changed, which keeps the lines
        // in step with the copies.
        if (std::next(found) != last) wanted.erase(found); // The next copy has a state of its own.
        if (!mayChange(message.record)) return;
        // These flags describe the stored text, which differs from base to base.
        constexpr std::uint32_t kOwn =
            MessageFlag::Incomplete | MessageFlag::Damaged | MessageFlag::AwaitsRules;
        const std::string memo = message.Memo();
        // It was written after the backup.
        const bool keepsMemo = state.memo.empty() && marks & MessageFlag::Memo;
        const std::uint32_t kept = kOwn | options.keptFlags | (keepsMemo ? MessageFlag::Memo : 0);
        // Nor does a restore end the protection that a message has been given since.
        const std::uint32_t flags =
            (state.flags & ~kept) | (message.record.flags & kept) | (marks & MessageFlag::Parked);
        MessageValues values;
        // If the message has Read and Incomplete and the state has Flagged, the new flags are
        // Flagged and Incomplete. So Flagged is set and Read cleared.
        values.setFlags = flags & ~message.record.flags;
        values.clearFlags = message.record.flags & ~flags;
        // With keptFlags, the extended flags of both sides are united. Otherwise those of the
        // state replace the present ones.
        const std::uint64_t keptExtended = options.keptFlags != 0 ? message.record.extendedFlags : 0;
        if (const std::uint64_t extended = state.extendedFlags | keptExtended;
            extended != message.record.extendedFlags)
            values.extendedFlags = extended;
        if (state.memo != memo && !keepsMemo) values.memo = state.memo;
        // Without a labels line, colour and tags stay as they are. A line with empty values clears
        // them.
        if (labels != wantedLabels.end()) {
            const auto& [colour, tags] = labels->second;
            if (colour != message.record.colour) values.colour = colour;
            if (tags != message.Get(MessageField::Tags)) values.tags = tags;
        }
        // Messages that already match are left out, so that they are not written again.
        if (values != MessageValues()) changes.emplace_back(message.record.number, std::move(values));
    });
    if (!walked) return walked.error();
    const auto restored = base.ChangeEach(changes);
    if (!restored || !backup) return restored;

    std::vector<MessageNumber> missing;
    std::vector<std::pair<MessageRecord, MessageNumber>>
        inBoth; // The record here and the number in the backup.
    const auto compared = ForEachKey(*backup, {}, [&](const TMailMessage& message, const std::string& key) {
        const auto [first, last] =
            present.equal_range(FindSame(presentKeys, key, *backup, message.record.number).value_or(key));
        // One present copy is enough, so a second copy in the backup is not added beside it. If
        // there is none, each copy in the backup is.
        if (first == last && options.addsMessages &&
            !(options.isElsewhere && options.isElsewhere(PlaceIdentityOf(key, message.record))))
            missing.push_back(message.record.number);
        // A complete text needs an equal size in the backup to be a candidate. The size of a
        // partial one proves nothing, so there the right to change the message decides.
        const auto same = std::find_if(first, last, [&](const auto& own) {
            return own.second.Complete() ? own.second.size == message.record.size : mayChange(own.second);
        });
        if (same != last) inBoth.emplace_back(same->second, message.record.number);
    });
    if (!compared) return compared.error();
    int mended = 0;
    // Texts are replaced after the walk, so that it does not run over a base that is changing.
    // RestoreText then decides whether a candidate really needs mending.
    for (const auto& [own, saved] : inBoth) {
        const auto replaced = RestoreText(base, own, *backup, saved);
        if (!replaced) return replaced.error();
        mended += *replaced;
    }
    const auto copied = CopyAll(*backup, base, missing);
    if (!copied) return copied.error();
    // A message whose state and text were both restored counts twice.
    return *restored + mended + *copied;
}

}
