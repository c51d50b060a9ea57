/*
 * Feeds stored messages to an ImportSink in two ways: by following the chain of scrambled records
 * in an old file, or by walking a message base. In both, the text of a message goes to Write first
 * and FlushMessage then closes it with its flags and dates. A base is opened only as a temporary
 * copy, which the old-file import also uses to collect the keys of messages to skip. Those keys
 * match only because KeyOf builds them on both sides.
 */
#include "backup/import/OldBases.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "backup/import/SourceFiles.h"
#include "backup/import/TextNames.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "message/charsets/Charset.h"
#include "store/config/BackupSources.h"
#include "store/msgbase/BaseBackup.h"
#include "store/msgbase/DataRecord.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono;

// The record header is seven 32-bit values, one of them skipped, and one skipped byte: 7 * 4 + 1 =
// 29. It has to agree with the reads in ReadMsbMessages.
constexpr std::size_t kMsbHeaderSize = 64, kMsbRecordHeaderSize = 29;
constexpr std::uint32_t kMsbRecordMagic = 0x19044091;
// Line numbers, from 0, in the text block before the message. ReadMsbMessages sizes its list by
// kReceivedLine, so that has to stay the highest.
constexpr std::size_t kStateLine = 0, kIdLine = 9, kDateLine = 11, kServerIdLine = 14, kReceivedLine = 15;
constexpr std::pair<std::uint32_t, std::uint32_t> kMsbFlags[] = {{0x10, MessageFlag::Replied},
                                                                 {0x20, MessageFlag::Parked},
                                                                 {0x80, MessageFlag::Attachments},
                                                                 {0x100, MessageFlag::AttachmentsHidden}};

// Returns the byte with which a record is scrambled: the one that yields the most line ends.
char GuessKey(std::string_view record) {
    // XOR with one key leaves the XOR of two neighbours unchanged, so a scrambled CR LF pair still
    // gives 7 and votes for the key that turns its first byte into CR. With key 0x55 the pair is
    // 0x58 0x5F, and 0x58 ^ 0x0D is 0x55 again. Without such a pair the result is 0, which leaves
    // the text as it is.
    std::size_t counts[256] = {};
    for (std::size_t i = 0; i + 1 < record.size(); ++i)
        if ((record[i] ^ record[i + 1]) == ('\r' ^ '\n'))
            ++counts[static_cast<unsigned char>(record[i] ^ '\r')];
    // Runs of empty lines also match the key that swaps CR and LF, but once less.
    return char(std::ranges::max_element(counts) - counts);
}

// The text counts days since 30 December 1899, in local time.
sys_seconds TimeOfDayCount(std::string_view text, sys_seconds otherwise) {
    text = Trim(text);
    double count = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), count);
    // Written as a negated range so that "nan", which from_chars accepts, is refused too. The
    // upper limit also keeps the rounding below from overflowing.
    if (error != std::errc() || end != text.data() + text.size() || !(count > 0 && count < 100'000))
        return otherwise;
    // 36526.5 becomes noon on 1 January 2000. Rounding to whole seconds removes the error of
    // fractions that a double cannot hold exactly.
    const sys_seconds local = sys_days(year(1899) / 12 / 30) + seconds(std::llround(count * 86'400));
    return FromLocal(floor<days>(local), local - floor<days>(local));
}

// Case, angle brackets and seconds are dropped, as the two sources may differ in them: "<a@B>" at
// 12:00:59 equals "A@B" at 12:00:00. Messages without an ID are compared by their dates alone.
MsbKey KeyOf(std::string_view id, sys_seconds date, sys_seconds received) {
    std::string bare = ToUpperAscii(Trim(id));
    std::erase_if(bare, [](char c) { return c == '<' || c == '>'; });
    return {bare, floor<minutes>(date).time_since_epoch().count(),
            floor<minutes>(received).time_since_epoch().count()};
}

// Opening a base may repair it, so `use` gets a copy in the data folder.
Status WithCopyOfBase(const fs::path& file, const StoreContext& context,
                      const std::function<Status(TUnixMsgBase&)>& use) {
    const fs::path parent = context.dataFolder / kImportWorkFolder;
    const fs::path copy =
        parent / HexOfBytes(crypto::RandomBytes(8)) / DataFiles::Messages.Name(context.files.Enciphered());
    PlainFiles plain;
    // Only the reading side depends on the extension. The copy is always written through the
    // context's files, so its name follows their setting and not that of the source.
    StoredFiles& layer = EqualNoCase(file.extension().string(), ".EBB") ? context.files : plain;
    const auto copyFile = [&](const fs::path& from, const fs::path& to) -> Status {
        auto source = layer.Open(from, platform::OpenMode::Read);
        if (!source) return source.error();
        // Only the data file has this header; the index files pass through the same lambda
        // unchecked. The test comes before the target is created.
        if (to == copy && !ReadDataFileHeader(**source).ValueOr({}))
            return Error(ErrorKind::Invalid, GetLng(NamedText::ImportNotABase));
        const auto target = context.files.Open(to, platform::OpenMode::CreateNew);
        if (!target) return target.error();
        FileInput input(std::move(*source));
        FileOutput output(**target);
        const auto copied = CopyStream(input, output);
        return copied ? output.Finish() : copied.error();
    };
    Status done = platform::MakeFolders(copy.parent_path());
    if (done) done = copyFile(file, copy);
    // A missing index is no error. An index that is found must be copied under the name that
    // belongs to the copy, or the base would not find it.
    for (const auto indexOf : {NewIndexFileName, OldIndexFileName})
        if (const fs::path index = FindPath(file.parent_path(), indexOf(file).filename().string());
            done && !index.empty())
            done = copyFile(index, indexOf(copy));
    if (done) {
        // The inner scope closes the base before its folder is removed, since an open file cannot
        // be deleted on every platform.
        TUnixMsgBase base(context.files, copy);
        done = use(base);
    }
    std::error_code ignored;
    fs::remove_all(parent, ignored);
    return done;
}

}

Status ReadMsbMessages(const ByteFile& file, const std::set<MsbKey>& present, ImportSink& sink) {
    const auto header = file.ReadExactly(0, kMsbHeaderSize);
    if (!header) return SourceDamaged();
    const std::uint64_t size = file.Size().ValueOr(0);
    const sys_seconds now = sink.Context().clock.NowSeconds();
    std::optional<char> key;
    std::unordered_set<std::int32_t> visited;
    std::uint64_t total = 0;
    // The file header begins with the offset of the first record, and records then link to the
    // next by offset. Zero or a negative value ends the chain.
    for (std::int32_t at = ByteReader(*header).I32(); at > 0;) {
        const std::string bytes = file.ReadExactly(at, kMsbRecordHeaderSize).ValueOr({});
        ByteReader in(bytes);
        const std::int32_t next = in.I32();
        in.Skip(4);
        const std::uint32_t magic = in.U32();
        const std::uint32_t charset = in.U32();
        const std::uint32_t length = in.U32(), blockSize = in.U32();
        in.Skip(1);
        const std::uint32_t state = in.U32();
        // The inner min keeps the subtraction from wrapping when the record starts past the end.
        // With size 1000, text at 900 and length 300, `left` is 100 and the record counts as cut
        // off.
        const std::uint64_t textAt = at + bytes.size(), left = size - std::min(size, textAt);
        total += std::min<std::uint64_t>(length, left);
        // Offsets come from the file, so `visited` stops a loop and `total` stops overlapping
        // records that add up to more than the file. A block no longer than the record is what
        // later lets substr(blockSize) succeed.
        if (magic != kMsbRecordMagic || blockSize > length || total > size || !visited.insert(at).second)
            return SourceDamaged();
        auto record = file.ReadExactly(textAt, std::min<std::uint64_t>(length, left));
        if (!record) return SourceDamaged();
        // The key is guessed from the first record and then kept for the whole file.
        if (!key) key = GuessKey(*record);
        for (char& c : *record) c ^= *key;
        // A record cut off by the end of the file is passed on as far as it goes, then marked as
        // failed, and the walk ends. The min is needed because the cut may lie inside the block,
        // where substr would throw.
        if (length > left) {
            const Status written = sink.Write(
                std::string_view(*record).substr(std::min<std::size_t>(blockSize, record->size())));
            return written ? sink.Fail(SourceDamaged().text) : written;
        }

        auto lines = SplitLines(std::string_view(*record).substr(0, blockSize));
        // Missing lines become empty, so the fixed indexes below hold for a short block, and an
        // empty date falls back to `now`.
        lines.resize(kReceivedLine + 1);
        NewMessage values{.serverId = std::string(lines[kServerIdLine]),
                          .flags = StartsWithNoCase(lines[kStateLine], "R") ? MessageFlag::Read : 0,
                          .received = TimeOfDayCount(lines[kReceivedLine], now)};
        if (charset != 0 && FindCharsetByKey(charset)) values.charset = charset;
        for (const auto& [theirs, ours] : kMsbFlags)
            if (state & theirs) values.flags |= ours;
        Status done = sink.Advance(total, size);
        if (present.contains(KeyOf(lines[kIdLine], TimeOfDayCount(lines[kDateLine], now), values.received))) {
            sink.Skip();
        } else {
            if (done) done = sink.Write(std::string_view(*record).substr(blockSize));
            if (done) done = sink.FlushMessage(std::move(values));
        }
        if (!done) return done;
        // A record that links to itself is taken as the last one, not as damage. This has to be
        // settled here, before `visited` sees the offset again.
        at = next == at ? 0 : next;
    }
    return {};
}

Status ImportOldMessageBase(const fs::path& file, ImportSink& sink) {
    const auto source = OpenSource(file);
    if (!source) return source.error();
    // Collects the keys of the plain and the enciphered base together; a message found in both
    // counts once.
    std::set<MsbKey> present;
    const auto addKeys = [&](TUnixMsgBase& base) {
        return base.ForEach({}, [&](const MessageRow& row) {
            present.insert(KeyOf(row.Text(MessageField::MessageId), TimeOf(row.Record().date),
                                 TimeOf(row.Record().received)));
            return true;
        });
    };
    // If that base cannot be read, nothing is skipped.
    for (const bool enciphered : {false, true})
        if (const fs::path base = FindPath(file.parent_path(), DataFiles::Messages.Name(enciphered));
            !base.empty())
            (void)WithCopyOfBase(base, sink.Context(), addKeys);
    return ReadMsbMessages(**source, present, sink);
}

Status CopyMessageBase(const fs::path& file, ImportSink& sink) {
    return WithCopyOfBase(file, sink.Context(), [&](TUnixMsgBase& base) -> Status {
        const auto copy = [&](const TMailMessage& message) -> Status {
            const MessageRecord& record = message.record;
            const auto whole = base.FindBody(record.number);
            // A body that fails verification is fetched again unverified. Its text is still
            // written, but the message then ends in Fail with the error of the first attempt.
            const auto body = whole ? whole : base.FindBody(record.number, TUnixMsgBase::Need::Unverified);
            if (auto written = sink.Write(body ? body->Bytes().ValueOr({}) : ""); !written) return written;
            if (!whole) return sink.Fail(whole.error().text);
            return sink.FlushMessage(ValuesForImport(message));
        };
        const int count = base.Count().ValueOr(0);
        // The callback can only answer whether to go on, so the reason for stopping is kept here.
        // An error of the walk itself takes precedence over it.
        Status done;
        const Status walked = base.ForEach({}, [&](const MessageRow& row) {
            done = sink.Advance(row.Position(), count);
            if (done) done = copy(*row.Message());
            return bool(done);
        });
        return walked ? done : walked;
    });
}

}
