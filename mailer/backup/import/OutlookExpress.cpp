#include "backup/import/OutlookExpress.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "backup/import/SourceFiles.h"

#include "backup/mapi/Mapi.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t kMbxRecordMagic = 0x7F007F00;
constexpr std::size_t kMbxHeaderSize = 84, kMbxRecordHeaderSize = 16;

constexpr std::uint64_t kRootNodeAt = 48, kItemCountAt = 196;
constexpr std::size_t kNodeSize = 24, kNodeEntrySize = 12, kObjectHeaderSize = 12, kTextHeaderSize = 16;
constexpr std::uint32_t kMaxNodeEntries = 4096, kLargestObject = 1 << 20, kTextBlockSize = 512;
constexpr int kMaxTreeDepth = 100;

// The property ids of folder and message descriptions.
constexpr std::uint8_t kFolderId = 0, kParentId = 1, kFolderName = 2, kFolderFile = 3, kSpecialFolder = 6;
constexpr std::uint8_t kFlags = 1, kTextOffset = 4, kReceived = 0x12;
constexpr std::uint32_t kReadFlag = 0x80;

// A description in the index. Each value is either in its index entry or in the data that follows.
class Description {
public:
    Description(std::string body, std::size_t count) : body_(std::move(body)), indexSize_(4 * count) {}

    bool HasData(std::uint8_t id) const { return Find(id).has_value(); }
    std::uint32_t Number(std::uint8_t id) const {
        return Find(id | kDirect).value_or(ByteReader(Data(id)).U32());
    }
    std::int64_t Time(std::uint8_t id) const { return ByteReader(Data(id)).I64(); }
    std::string Text(std::uint8_t id) const { return TextOfBytes(Data(id).substr(0, Data(id).find('\0'))); }

private:
    static constexpr std::uint8_t kDirect = 0x80;

    std::optional<std::uint32_t> Find(std::uint8_t id) const {
        for (ByteReader in(std::string_view(body_).substr(0, indexSize_)); in.Remaining() > 0;)
            if (const std::uint32_t entry = in.U32(); (entry & 0xFF) == id) return entry >> 8;
        return std::nullopt;
    }
    std::string_view Data(std::uint8_t id) const {
        const auto offset = Find(id);
        return std::string_view(body_).substr(offset ? std::min(body_.size(), indexSize_ + *offset)
                                                     : body_.size());
    }

    std::string body_;
    std::size_t indexSize_;
};

// The index tree of a ".dbx" file. Every structure starts with its own offset, and is visited only once.
class DbxFile {
public:
    explicit DbxFile(const ByteFile& file) : file_(file) {}

    // Returns the offsets of the descriptions.
    std::vector<std::uint32_t> ListObjects() {
        const std::string count = Read(kItemCountAt, 4);
        if (ByteReader(count).I32() > 0) Walk(ByteReader(Read(kRootNodeAt, 4)).U32(), 0);
        return std::move(objects_);
    }

    std::optional<Description> ReadObject(std::uint32_t offset) {
        const std::string header = Read(offset, kObjectHeaderSize);
        ByteReader in(header);
        const std::uint32_t self = in.U32(), size = in.U32();
        in.Skip(2);
        const std::size_t count = in.U8();
        std::string body = self == offset && size <= kLargestObject ? Read(offset + header.size(), size) : "";
        if (self == offset && body.size() == size && 4 * count <= size)
            return Description(std::move(body), count);
        return std::nullopt;
    }

    // Returns false if the chain is broken; `text` then has what precedes the break.
    bool ReadText(std::uint32_t offset, std::string& text) {
        while (offset != 0) {
            const std::string header = Read(offset, kTextHeaderSize);
            ByteReader in(header);
            const std::uint32_t self = in.U32();
            in.Skip(4);
            const std::uint32_t size = in.U32(), next = in.U32();
            if (self != offset || size > kTextBlockSize || !visited_.insert(offset).second) return false;
            const std::string bytes = Read(offset + header.size(), size);
            if (bytes.size() != size) return false;
            text += bytes;
            offset = next;
        }
        return true;
    }

    bool IsDamaged() const { return damaged_; }

private:
    std::string Read(std::uint64_t offset, std::size_t size) {
        auto bytes = file_.ReadExactly(offset, size);
        damaged_ |= !bytes;
        return std::move(bytes).ValueOr({});
    }

    void Walk(std::uint32_t offset, int depth) {
        if (offset == 0 || !visited_.insert(offset).second) return;
        const std::string header = Read(offset, kNodeSize);
        ByteReader in(header);
        const std::uint32_t self = in.U32();
        in.Skip(4);
        const std::uint32_t child = in.U32(), other = in.U32(), count = in.U32() >> 8;
        if (self != offset || count > kMaxNodeEntries || depth > kMaxTreeDepth) {
            damaged_ = true;
            return;
        }
        Walk(other, depth + 1);
        Walk(child, depth + 1);
        const std::string entries = Read(offset + header.size(), count * kNodeEntrySize);
        for (ByteReader entry(entries); entry.Remaining() > 0; entry.Skip(4)) {
            if (const std::uint32_t object = entry.U32(); object && visited_.insert(object).second)
                objects_.push_back(object);
            Walk(entry.U32(), depth + 1);
        }
    }

    const ByteFile& file_;
    std::unordered_set<std::uint32_t> visited_;
    std::vector<std::uint32_t> objects_;
    bool damaged_ = false;
};

// True for the header of a news article whose body was never fetched.
bool IsOnlyAHeader(std::string_view text) {
    constexpr std::string_view kEnd = "\r\n.\r\n\r\n";
    return text.ends_with(kEnd) && text.find("\r\n\r\n") >= text.size() - kEnd.size();
}

TImportFolder MakeFolder(const fs::path& directory, const DbxFolder& folder,
                         std::multimap<std::uint32_t, DbxFolder>& children, int depth) {
    TImportFolder made{folder.name, [directory, name = folder.file](ImportSink& sink) -> Status {
                           if (name.empty()) return {};
                           const fs::path path = FindPath(directory, name);
                           if (path.empty())
                               return Error(ErrorKind::NotFound, FormatText(Text::CannotOpenFile, name));
                           const auto file = OpenSource(path);
                           const Status read = file ? ReadDbxMessages(**file, sink) : file.error();
                           return read ? read : Error(read.error().kind, name + ": " + read.error().text);
                       }};
    while (depth < kMaxTreeDepth && children.contains(folder.id))
        made.children.push_back(MakeFolder(
            directory, children.extract(children.lower_bound(folder.id)).mapped(), children, depth + 1));
    return made;
}

}

bool IsMbxFile(const fs::path& file) {
    const std::string start = ReadStart(file, kMbxHeaderSize + 4);
    ByteReader in(start);
    in.Skip(kMbxHeaderSize);
    return start.starts_with("JMF6") && in.U32() == kMbxRecordMagic;
}

Status ReadMbxMessages(const ByteFile& file, ImportSink& sink) {
    const std::uint64_t size = file.Size().ValueOr(0);
    bool damaged = size < kMbxHeaderSize;
    for (std::uint64_t at = kMbxHeaderSize; at + kMbxRecordHeaderSize <= size;) {
        const auto header = file.ReadExactly(at, kMbxRecordHeaderSize);
        if (!header) return header.error();
        ByteReader in(*header);
        const std::uint32_t magic = in.U32();
        in.Skip(4);
        const std::uint32_t recordSize = in.U32(), textSize = in.U32();
        Status done = sink.Advance(at, size);
        if (magic == kMbxRecordMagic && recordSize > textSize && textSize > 0 &&
            at + header->size() + textSize <= size) {
            auto text = file.ReadExactly(at + header->size(), textSize);
            if (done) done = text ? sink.Write(*text) : text.error();
            if (done) done = sink.FlushMozillaMessage({});
            at += recordSize;
        } else {
            damaged = true;
            at += 4; // Records start at multiples of four.
        }
        if (!done) return done;
    }
    return damaged ? SourceDamaged() : Status();
}

Status ReadDbxFolders(const ByteFile& file, std::vector<DbxFolder>& folders) {
    DbxFile dbx(file);
    bool damaged = false;
    for (const std::uint32_t offset : dbx.ListObjects()) {
        const auto each = dbx.ReadObject(offset);
        damaged |= !each;
        if (each && (each->HasData(kFolderFile) || each->HasData(kSpecialFolder)))
            folders.push_back({each->Number(kFolderId), each->Number(kParentId), each->Text(kFolderName),
                               each->Text(kFolderFile)});
    }
    return damaged || dbx.IsDamaged() ? SourceDamaged() : Status();
}

Status ReadDbxMessages(const ByteFile& file, ImportSink& sink) {
    DbxFile dbx(file);
    const std::vector<std::uint32_t> objects = dbx.ListObjects();
    const bool indexDamaged = dbx.IsDamaged();
    const auto read = [&](std::uint32_t offset) -> Status {
        const auto info = dbx.ReadObject(offset);
        std::string text;
        const bool whole = info && dbx.ReadText(info->Number(kTextOffset), text);
        if (whole && (text.empty() || IsOnlyAHeader(text))) {
            sink.Skip();
            return {};
        }
        if (auto written = sink.Write(text); !written) return written;
        if (!whole) return sink.Fail(SourceDamaged().text);
        return sink.FlushMozillaMessage(
            {.flags = info->Number(kFlags) & kReadFlag ? MessageFlag::Read : 0,
             .received = mapi::TimeOfFileTime(info->Time(kReceived)).value_or(std::chrono::sys_seconds())});
    };
    for (std::size_t i = 0; i < objects.size(); ++i) {
        Status done = sink.Advance(i, objects.size());
        if (done) done = read(objects[i]);
        if (!done) return done;
    }
    return indexDamaged ? SourceDamaged() : Status();
}

ImportFolders FindDbxFolders(const fs::path& directory) {
    const auto file = OpenSource(FindPath(directory, "folders.dbx"));
    if (!file) return {};
    std::vector<DbxFolder> all, tops;
    const Status read = ReadDbxFolders(**file, all);
    if (!read) {
        // The files of the folders whose descriptions are lost are offered under their own names.
        for (const fs::path& path : ListMatching(directory, "*.dbx")) {
            const std::string name = path.filename().string();
            const auto isListed = [&](const DbxFolder& each) {
                return FoldCase(each.file) == FoldCase(name);
            };
            if (!EqualNoCase(name, "folders.dbx") && std::ranges::none_of(all, isListed))
                all.push_back({UINT32_MAX - 1, UINT32_MAX, path.stem().string(), name});
        }
    }
    std::unordered_set<std::uint32_t> ids;
    for (const DbxFolder& folder : all) ids.insert(folder.id);
    std::multimap<std::uint32_t, DbxFolder> children;
    for (const DbxFolder& folder : all)
        ids.contains(folder.parent) && folder.parent != folder.id
            ? void(children.emplace(folder.parent, folder))
            : tops.push_back(folder);
    ImportFolders folders;
    for (const DbxFolder& top : tops) folders.push_back(MakeFolder(directory, top, children, 0));
    // What is left has a cycle of parents.
    while (!children.empty())
        folders.push_back(MakeFolder(directory, children.extract(children.begin()).mapped(), children, 0));
    return folders;
}

}
