/*
 * Writes and reads archives that consist of a fixed header, a packed information record and nested
 * nodes. The writer goes from Begin through nested WriteNode calls to Finish; end_ is the position
 * of the next byte, and digests_ collects what the final code covers. The reader checks the header
 * and the information record in Open, lists nodes on demand through Scan, which caches them by
 * range, and unpacks bodies in Extract. GetProof walks the records in the order in which they were
 * written and so rebuilds the input of the final code; changes to digests or their order must be
 * made on both sides.
 */
#include "backup/archive/Archive.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "backup/archive/BlockStream.h"
#include "backup/archive/CipherStream.h"
#include "backup/archive/TextNames.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/File.h"
#include "crypto/Hash.h"

namespace mailer::backup {
namespace {

constexpr std::uint32_t kMagics[] = {0x19500601, 0x19510605, 0x19470101}; // by ArchiveKind
constexpr std::uint32_t kOldMagic1 = 0x19790620, kOldMagic2 = 0x19600506;
constexpr std::uint32_t kProtected = 0xFF00FF00;
// The header and the long form of a length both take 12 bytes: three 32-bit numbers, and a 32-bit
// -1 followed by a 64-bit length.
constexpr std::size_t kHeaderSize = 12, kRecordHeaderSize = 12, kLongLengthSize = 12;
constexpr std::uint32_t kLargestRecord = 1 << 20;
constexpr std::size_t kMaxNodes = 1'000'000;
constexpr std::uint64_t kLargestInMemory = 1 << 30;

// A backup, old or new, also passes for SyncStep2, but a synchronisation archive never passes for
// a backup.
bool Accepts(ArchiveKind kind, std::uint32_t magic) {
    const bool isBackup = magic == kMagics[0] || magic == kOldMagic1 || magic == kOldMagic2;
    return magic == kMagics[int(kind)] || (isBackup && kind != ArchiveKind::SyncStep1);
}

// Works on a copy with the checksum emptied, so it gives the same result before and after the
// checksum is set.
std::string ChecksumOf(Record record) {
    record.Set(Key::Checksum, "");
    return std::to_string(BufCrc32(record.ToBytes().substr(kRecordHeaderSize)));
}

// The checksum goes in last and so covers the code as well. The digests are taken without it.
std::string BytesWithChecksum(Record record) {
    record.Set(Key::Checksum, ChecksumOf(record));
    return record.ToBytes();
}

// The nesting is part of the digest, so that records cannot change their places.
std::string DigestOf(const Record& record, int depth) {
    return crypto::Hash(crypto::HashKind::Sha256,
                        std::to_string(depth) + record.ToBytes().substr(kRecordHeaderSize));
}

// What a code stands for, so that none can pass for another.
constexpr std::string_view kInformationCode = "information", kContentCode = "content",
                           kArchiveCode = "archive";

// The zero byte separates the use from the digest, so that no other split gives the same input.
std::string CodeOf(const Authenticator& authenticate, std::string_view use, std::string_view digest) {
    return authenticate(std::string(use) + '\0' + std::string(digest));
}

Record RecordOfEntry(std::string_view name, std::uint64_t size, std::chrono::sys_seconds time) {
    // Converts Unix time to a Windows file time, which counts units of 100 ns from 1601. The start
    // of 1970 becomes 116444736000000000, stored as the halves 27111902 (high) and 3577643008
    // (low).
    const auto fileTime = std::uint64_t(time.time_since_epoch().count() + 11'644'473'600) * 10'000'000;
    return {{Key::Name, name},
            {Key::Size, std::to_string(size)},
            {Key::TimeLow, std::to_string(fileTime & UINT32_MAX)},
            {Key::TimeHigh, std::to_string(fileTime >> 32)}};
}

// The limit applies to the unpacked bytes and is checked before each piece is passed on, so a
// small stream can't unpack to more than the caller expects.
Status Unpack(FileInput source, std::string_view password, std::uint64_t limit, OutputStream& target) {
    FunctionOutput limited([&](std::string_view bytes) -> Status {
        if (bytes.size() > limit) return ArchiveDamaged();
        limit -= bytes.size();
        return target.Write(bytes);
    });
    return password.empty() ? ReadBlocks(source, limited)
                            : ReadBlocks(*MakeCipherReader(source, password), limited);
}

}

Record::Record(std::initializer_list<std::pair<std::uint32_t, std::string_view>> items) {
    for (const auto& [key, value] : items) Set(key, value);
}

std::string Record::Text(std::uint32_t key) const { return TextOfBytes(Get(key)); }

std::int64_t Record::Number(std::uint32_t key, std::int64_t other) const {
    return ParseInteger<std::int64_t>(Get(key)).value_or(other);
}

std::vector<std::string> Record::List(std::uint32_t first) const {
    std::vector<std::string> texts;
    while (Flag(first)) texts.push_back(Text(first++));
    return texts;
}

// Empty texts take no key, because List would stop there: "a", "", "b" from key 1100 are stored
// under 1100 and 1101.
void Record::SetList(std::uint32_t first, const std::vector<std::string>& texts) {
    for (const std::string& text : texts)
        if (!text.empty()) Set(first++, text);
}

ArchiveWriter::~ArchiveWriter() { Wipe(password_); }

// end_ advances even after a failure, and writeFailed_ stays set.
Status ArchiveWriter::Append(std::string_view bytes) {
    const Status written = file_.WriteAt(end_, bytes);
    writeFailed_ |= !written;
    end_ += bytes.size();
    return written;
}

// Content passes through the block writer, then the cipher if there is a password, then Append.
// They must finish in that order, since the last block still has to go through the cipher.
Status ArchiveWriter::AppendStream(std::string_view password, const Content& content) {
    FunctionOutput file([this](std::string_view bytes) { return Append(bytes); });
    const auto cipher = password.empty() ? nullptr : MakeCipherWriter(file, password);
    BlockWriter blocks(cipher ? *cipher : file);
    Status written = content(blocks);
    if (written) written = blocks.Finish();
    return written && cipher ? cipher->Finish() : written;
}

// The record precedes its content in the file, so the whole content must be at hand before the
// node is written.
void ArchiveWriter::Sign(Record& record, std::string_view content) const {
    if (authenticate_)
        record.Set(Key::Code,
                   CodeOf(authenticate_, kContentCode, crypto::Hash(crypto::HashKind::Sha256, content)));
}

// Digests of the discarded records must go too, or the final code would cover records that a
// reader doesn't find. The file itself is cut only in Finish.
void ArchiveWriter::Rewind(std::uint64_t position) {
    end_ = position;
    std::erase_if(digests_, [&](const auto& digest) { return digest.first >= position; });
}

Status ArchiveWriter::Begin(ArchiveKind kind, Record information) {
    end_ = kHeaderSize;
    if (authenticate_) {
        information.Set(Key::Code, CodeOf(authenticate_, kInformationCode, DigestOf(information, 0)));
        // The digest is taken a second time because the record now contains its code. GetProof
        // starts its list with the same value.
        digests_ = {{0, DigestOf(information, 0)}};
    }
    const Status written =
        AppendStream(password_, [&](OutputStream& out) { return out.Write(BytesWithChecksum(information)); });
    // The header comes last because it holds the length of the packed information record, which is
    // known only now.
    std::string header;
    ByteWriter out(header);
    out.U32(kMagics[int(kind)]);
    out.U32(password_.empty() ? 0 : kProtected);
    out.U32(static_cast<std::uint32_t>(end_ - kHeaderSize));
    return written ? file_.WriteAt(0, header) : written;
}

// Adds the digest of a parent before those of its children, without the checksum. GetProof relies
// on this order.
Status ArchiveWriter::WriteNode(Record record, const std::function<Status()>& body) {
    if (authenticate_) digests_.emplace_back(end_, DigestOf(record, depth_));
    if (auto written = Append(BytesWithChecksum(std::move(record))); !written) return written;
    const std::uint64_t lengthAt = end_;
    // Leaves room for the long length, which is filled in after the body. With the length at 1000
    // and a body of 500 bytes, the body starts at 1012, and end_ returns to 1512. Without a body
    // only the four bytes of a zero are kept, and the next node starts at 1004.
    end_ += kLongLengthSize;
    ++depth_;
    const Status filled = body();
    // Restored even after an error, so that a caller who rewinds goes on at the right depth.
    --depth_;
    if (!filled) return filled;
    const std::uint64_t length = end_ - lengthAt - kLongLengthSize;
    std::string bytes;
    ByteWriter out(bytes);
    out.I32(length ? -1 : 0);
    if (length) out.U64(length);
    end_ = lengthAt;
    const Status written = Append(bytes);
    end_ += length;
    return written;
}

Status ArchiveWriter::WriteEntry(std::string_view name, std::uint64_t size, std::chrono::sys_seconds time,
                                 const Content& content) {
    return WriteNode(RecordOfEntry(name, size, time), [&] { return AppendStream(password_, content); });
}

Status ArchiveWriter::WriteEntry(std::string_view name, std::string_view bytes,
                                 std::chrono::sys_seconds time) {
    Record record = RecordOfEntry(name, bytes.size(), time);
    Sign(record, bytes);
    return WriteNode(std::move(record), [&] {
        return AppendStream(password_, [&](OutputStream& out) { return out.Write(bytes); });
    });
}

// The list is stored without the cipher even if the archive has a password. Extract makes the same
// exception.
Status ArchiveWriter::WriteSyncList(std::string_view text) {
    Record record{{Key::Type, Section::kSyncList}};
    Sign(record, text);
    return WriteNode(std::move(record),
                     [&] { return AppendStream({}, [&](OutputStream& out) { return out.Write(text); }); });
}

Status ArchiveWriter::Finish(Record end) {
    end.Set(Key::Type, Section::kEnd);
    if (authenticate_) {
        // Joined before WriteNode adds the digest of the last node, as a code can't cover itself.
        std::string digests;
        for (const auto& [position, digest] : digests_) digests += digest;
        end.Set(Key::Code, CodeOf(authenticate_, kArchiveCode, digests));
    }
    Status done = WriteNode(std::move(end), [] { return Status(); });
    // Cuts off what a Rewind may have left behind the last node.
    if (done) done = file_.Resize(end_);
    return done ? file_.Sync() : done;
}

Result<Archive> Archive::Open(const std::filesystem::path& path, ArchiveKind kind,
                              const PasswordSource& ask) {
    std::error_code ignored;
    const std::string failure = FormatText(Text::CannotOpenFile, path.string());
    if (!std::filesystem::is_regular_file(path, ignored)) return Error(ErrorKind::NotFound, failure);
    auto file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return Error(file.error().kind, failure, file.error().text);
    return Open(std::move(*file), path, kind, ask);
}

Result<Archive> Archive::Open(std::shared_ptr<const ByteFile> file, const std::filesystem::path& path,
                              ArchiveKind kind, const PasswordSource& ask) {
    const std::string header = file->ReadExactly(0, kHeaderSize).ValueOr({});
    ByteReader in(header);
    const std::uint32_t magic = in.U32(), marker = in.U32(), length = in.U32();
    if (!Accepts(kind, magic))
        return Error(ErrorKind::Invalid, FormatText(NamedText::NotAnArchive, path.string(), kProductName));
    const Error unreadable(ErrorKind::Damaged, FormatText(NamedText::ArchiveUnreadable, path.string()));
    Archive archive;
    archive.path_ = path;
    archive.start_ = kHeaderSize + length;
    archive.size_ = file->Size().ValueOr(0);
    // Sections may be absent, so a start equal to the size is accepted. Any other marker than zero
    // or kProtected counts as damage.
    if (archive.start_ > archive.size_ || (marker && marker != kProtected)) return unreadable;
    if (marker) {
        // An empty password means that the user cancelled, or that the caller gave no way to ask.
        if (ask) archive.password_ = ask();
        if (archive.password_.empty())
            return Error(ask ? ErrorKind::Cancelled : ErrorKind::WrongKey,
                         FormatText(NamedText::ArchiveNeedsPassword, path.string()));
    }
    // There is no separate test of the password: it counts as right if the information record can
    // be unpacked and parsed. Damage to that record in a protected archive is therefore also
    // reported as a wrong password.
    std::string bytes;
    StringOutput output(bytes);
    const Status read =
        Unpack(FileInput(file, kHeaderSize, length), archive.password_, kLargestRecord, output);
    if (std::string_view rest = bytes; !read || !archive.information_.FromBytes(rest))
        return marker ? Error(ErrorKind::WrongKey, GetLng(NamedText::ArchivePasswordWrong)) : unreadable;
    archive.file_ = std::move(file);
    archive.scans_ = std::make_shared<Scans>();
    return archive;
}

// Copies of an Archive share this cache.
struct Archive::Scans {
    std::mutex mutex; // guards the map
    std::map<std::pair<std::uint64_t, std::uint64_t>, Nodes> byRange;
};

// The lock is held while reading, so a range is parsed once even if several threads ask for it.
// Callers get a copy that they may change.
Archive::Nodes Archive::Scan(std::uint64_t from, std::uint64_t to) const {
    const std::lock_guard lock(scans_->mutex);
    const auto [scan, isNew] = scans_->byRange.try_emplace({from, to});
    if (isNew) scan->second = ReadNodes(from, to);
    return scan->second;
}

// Stops at the first node that can't be read and returns those before it, with complete set to
// false.
Archive::Nodes Archive::ReadNodes(std::uint64_t at, std::uint64_t to) const {
    Nodes list;
    // Returns fewer bytes at the end of the range, and none after a read error.
    const auto peek = [&](std::uint64_t size) {
        return file_->ReadExactly(at, std::min(size, to - at)).ValueOr({});
    };
    while (at < to && list.complete) {
        const std::uint32_t used = ByteReader(peek(4)).U32();
        // Reads the record and the longest form of the length in one go. The cap keeps a damaged
        // size from requesting a huge buffer.
        const std::string bytes = peek(kRecordHeaderSize + std::min(used, kLargestRecord) + kLongLengthSize);
        std::string_view rest = bytes;
        Node node;
        // Checksums are compared only if the information record has one, since older archives have
        // none.
        list.complete = list.nodes.size() < kMaxNodes && node.FromBytes(rest) &&
                        (!information_.Flag(Key::Checksum) || node.Get(Key::Checksum) == ChecksumOf(node));
        if (!list.complete) break;
        ByteReader in(rest);
        std::int64_t length = in.I32();
        if (length == -1) length = in.I64();
        list.complete = in.Ok();
        if (!list.complete) break;
        // Subtracts what was read too far. For a record of 42 bytes at 100 with a short length, 54
        // bytes are read and 8 remain, so the body starts at 146.
        node.offset = at + bytes.size() - in.Remaining();
        // A length beyond the range is clipped, and the node is still listed, but the list becomes
        // incomplete. A negative length turns into a huge unsigned one and ends the same way.
        node.length = std::min(static_cast<std::uint64_t>(length), to - node.offset);
        list.complete = node.length == static_cast<std::uint64_t>(length);
        at = node.offset + node.length;
        list.nodes.push_back(std::move(node));
    }
    return list;
}

Archive::Nodes Archive::Sections() const {
    // Without the test for the end node, a file cut exactly between two sections would look
    // complete.
    Nodes list = Scan(start_, size_);
    if (information_.Flag(Key::Checksum))
        list.complete &= !list.nodes.empty() && list.nodes.back().Is(Section::kEnd);
    return list;
}

Status Archive::Extract(const Node& entry, OutputStream& target) const {
    const bool isList = entry.Is(Section::kSyncList);
    // A missing size becomes the largest unsigned number and so sets no limit. Synchronisation
    // lists are written without a size.
    const auto size = static_cast<std::uint64_t>(entry.Number(Key::Size, -1));
    std::uint64_t count = 0;
    FunctionOutput counted([&](std::string_view bytes) {
        count += bytes.size();
        return target.Write(bytes);
    });
    const Status read = Unpack(FileInput(file_, entry.offset, entry.length),
                               isList ? std::string_view() : password_, size, counted);
    // Other programs may store the size of the enciphered file.
    const bool isExact = !isList && information_.Flag(Key::Checksum);
    // Catches content that is too short; Unpack has already refused any that is too long.
    return read && isExact && count != size ? ArchiveDamaged() : read;
}

Result<std::string> Archive::Read(const Node& entry) const {
    std::string bytes;
    FunctionOutput output([&](std::string_view more) -> Status {
        // Bounds the memory where the entry states no size or a very large one.
        if (bytes.size() > kLargestInMemory) return ArchiveDamaged();
        bytes += more;
        return {};
    });
    if (auto read = Extract(entry, output); !read) return read.error();
    return bytes;
}

Archive::Proof Archive::GetProof(const Authenticator& authenticate) const {
    const auto withoutChecksum = [](Record record) {
        record.Set(Key::Checksum, "");
        return record;
    };
    // Two forms are needed: the record with its code is the first item of the list of digests, and
    // the one without is what the code was computed from.
    const Record signedInformation = withoutChecksum(information_);
    Record information = signedInformation;
    information.Set(Key::Code, "");
    // A mismatch here means another key or no codes at all. Once it matches, any later failure
    // counts as Changed.
    if (!information_.Flag(Key::Code) ||
        !crypto::SameSecret(information_.Get(Key::Code),
                            CodeOf(authenticate, kInformationCode, DigestOf(information, 0))))
        return Proof::None;

    // Sections have depth 0. Nodes nested deeper than 3 make the proof fail, which also bounds the
    // recursion.
    constexpr int kDeepest = 3; // a section, a folder and its files
    std::string digests = DigestOf(signedInformation, 0);
    const std::function<bool(const Nodes&, int)> add = [&](const Nodes& list, int depth) {
        return list.complete && std::ranges::all_of(list.nodes, [&](const Node& node) {
                   digests += DigestOf(withoutChecksum(node), depth);
                   // A size or a code marks a body that is a block stream and must not be parsed
                   // as nodes. Message bases have only the size, and a signed synchronisation list
                   // only the code.
                   const bool isFile = node.Flag(Key::Size) || node.Flag(Key::Code);
                   return isFile || (depth < kDeepest && add(Children(node), depth + 1));
               });
    };
    Nodes sections = Sections();
    if (sections.nodes.empty()) return Proof::Changed;
    // The last node is taken out because Finish computed its code from the digests of the records
    // before it.
    const Node end = std::move(sections.nodes.back());
    sections.nodes.pop_back();
    const bool isWhole = add(sections, 0) &&
                         crypto::SameSecret(end.Get(Key::Code), CodeOf(authenticate, kArchiveCode, digests));
    return isWhole ? Proof::Whole : Proof::Changed;
}

// The digest must be that of the unpacked content, because Sign hashes the bytes before they are
// packed. An entry without a code, such as a message base, always gives false.
bool Archive::IsGenuine(const Node& entry, std::string_view digest, const Authenticator& authenticate) {
    return entry.Flag(Key::Code) &&
           crypto::SameSecret(entry.Get(Key::Code), CodeOf(authenticate, kContentCode, digest));
}

}
