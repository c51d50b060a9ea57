#include "core/StoredObjects.h"

#include <algorithm>
#include <tuple>

#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Log.h"
#include "core/SyncOnce.h"
#include "core/Texts.h"

namespace mailer {

namespace {

// The file begins with kFileMark and zeros up to kHeader. Records start at multiples of kAlign, as the
// enciphered layer wants it, with zeros between them:
//   mark, checksum of all that follows, kind, id, class id, change stamp, length (32 bits each), then the
//   bag.
constexpr std::uint32_t kFileMark = 0xAB125A5A;
constexpr std::size_t kHeader = 128;
constexpr std::size_t kAlign = 16;
constexpr std::uint32_t kRecordMark = 0x4A424F52; // "ROBJ"
constexpr std::size_t kRecordHead = 28;
enum RecordKind : std::uint32_t { Written = 1, Deleted = 2 };

std::string MakeHeader() {
    std::string header;
    ByteWriter out(header);
    out.U32(kFileMark);
    out.Zeros(kHeader - header.size());
    return header;
}

std::string MakeRecord(RecordKind kind, std::uint32_t id, std::uint32_t classId, std::uint32_t stamp,
                       std::string_view bytes) {
    std::string body;
    body.reserve(kRecordHead + bytes.size() + kAlign);
    ByteWriter fields(body);
    fields.U32(kind);
    fields.U32(id);
    fields.U32(classId);
    fields.U32(stamp);
    fields.U32(static_cast<std::uint32_t>(bytes.size()));
    fields.Bytes(bytes);
    std::string record;
    ByteWriter out(record);
    out.U32(kRecordMark);
    out.U32(BufCrc32(body));
    out.Bytes(body);
    out.Zeros((kAlign - record.size() % kAlign) % kAlign);
    return record;
}

}

TDCStorageAbstract::TDCStorageAbstract(StoredFiles& files, std::filesystem::path path)
    : files_(files), path_(std::move(path)) {}
TDCStorageAbstract::~TDCStorageAbstract() {
    if (DelayedSyncs* delayed = DelayedSyncs::Current())
        if (const Status synced = delayed->Run(this); !synced) LogError("DCStorage", synced.error().text);
}

// Returns the position after the last valid record. Damage before that hides only the records that
// it touches.
std::uint64_t TDCStorageAbstract::Replay(std::string_view bytes, bool& damaged) {
    std::size_t at = kHeader, end = at;
    while (at + kRecordHead <= bytes.size()) {
        ByteReader in(bytes.substr(at));
        const std::uint32_t mark = in.U32(), checksum = in.U32();
        const std::size_t bodyStart = in.Position();
        const std::uint32_t kind = in.U32(), id = in.U32(), classId = in.U32(), stamp = in.U32();
        const std::string_view bag = in.Bytes(in.U32());
        if (!in.Ok() || mark != kRecordMark ||
            BufCrc32(bytes.substr(at + bodyStart, in.Position() - bodyStart)) != checksum) {
            do at = bytes.find("ROBJ", at + 1);
            while (at != std::string_view::npos && at % kAlign != 0);
            if (at == std::string_view::npos) break;
            damaged = true;
            continue;
        }
        objects_.erase(id);
        unknown_.erase(id);
        lastId_ = std::max(lastId_, id);
        if (kind == Written) {
            std::unique_ptr<TStoredDC> object = CreateByClassId(classId);
            if (!object) {
                unknown_[id] = {classId, stamp, std::string(bag)};
            } else if (object->FromBytes(bag)) {
                object->storageId_ = id;
                object->changeStamp_ = stamp;
                objects_[id] = std::move(object);
            } else {
                LogError("DCStorage", "object " + std::to_string(id) + " of " + path_.filename().string() +
                                          " does not load");
                unknown_[id] = {classId, stamp, std::string(bag)};
            }
        }
        at += (in.Position() + kAlign - 1) / kAlign * kAlign;
        end = at;
    }
    return end; // the zeros after the last record may be missing; the next write makes them
}

bool TDCStorageAbstract::KeepDamaged() const {
    std::error_code error;
    std::filesystem::path kept = path_.string() + ".damaged";
    for (int i = 2; std::filesystem::exists(kept, error); ++i)
        kept = path_.string() + ".damaged-" + std::to_string(i);
    if (!std::filesystem::copy_file(path_, kept, error)) {
        LogError("DCStorage", kept.filename().string() + ": " + error.message());
        std::filesystem::remove(kept, error); // the incomplete copy
        return false;
    }
    TellUser(FormatText(NamedText::FilePartlyRead, path_.filename().string(), kept.string()));
    return true;
}

Status TDCStorageAbstract::Load() {
    std::vector<TStoredDC*> loaded;
    {
        const std::lock_guard lock(mutex_);
        objects_.clear();
        unknown_.clear();
        file_.reset();
        unreadable_.reset();
        const auto isContainer = [](std::string_view content) {
            return ByteReader(content).U32() == kFileMark;
        };
        auto bytes = files_.Read(path_);
        if (bytes ? !isContainer(*bytes)
                  : bytes.error().kind == ErrorKind::Damaged || bytes.error().kind == ErrorKind::NotFound)
            bytes = files_.ReadOrRecover(path_, isContainer);
        if (!bytes && bytes.error().kind == ErrorKind::NotFound) bytes = std::string();
        if (!bytes) {
            unreadable_ = bytes.error();
            return bytes.error();
        }
        bool damaged = false;
        end_ = bytes->size() < kHeader ? 0 : Replay(*bytes, damaged);
        // Without a copy of what can't be read now, the file stays as it is. It is read all the same when it
        // can't be rewritten: the next record goes to end_.
        if (damaged ? KeepDamaged() : end_ < bytes->size()) // or the torn end of the last write
            if (auto rewritten = Rewrite(); !rewritten) LogError("DCStorage", rewritten.error().text);
        for (const auto& [id, object] : objects_) loaded.push_back(object.get());
    }
    for (TStoredDC* object : loaded) object->AfterLoad();
    if (!loaded.empty()) ObjectsAdded(loaded);
    return {};
}

Status TDCStorageAbstract::Open() {
    if (file_) return {};
    if (unreadable_) return *unreadable_;
    std::error_code ignored;
    if (end_ < kHeader || !std::filesystem::exists(path_, ignored)) return Rewrite();
    auto file = files_.Open(path_, platform::OpenMode::Write);
    if (!file) return file.error();
    file_ = std::move(*file);
    return {};
}

Status TDCStorageAbstract::Append(std::string_view records) {
    if (auto opened = Open(); !opened) return opened;
    auto written = file_->WriteAt(end_, records);
    if (DelayedSyncs* delayed = DelayedSyncs::Current(); delayed && written)
        delayed->Add(this, [this]() -> Status {
            const std::lock_guard lock(mutex_);
            Status synced = Open();
            if (synced) synced = file_->Sync();
            if (synced) return synced;
            // It is not known what is left in the file, so nothing is appended before it is rewritten.
            end_ = 0;
            return Rewrite();
        });
    else if (written)
        written = file_->Sync();
    if (written) {
        end_ += records.size();
        return {};
    }
    // A half-written record must not precede the next one. If the disk was removed, this file stays unusable,
    // even if the disk is back.
    std::ignore = file_->Resize(end_);
    file_.reset();
    return written;
}

Result<TStoredDC*> TDCStorageAbstract::Add(std::unique_ptr<TStoredDC> object) {
    std::vector<std::unique_ptr<TStoredDC>> one;
    one.push_back(std::move(object));
    const auto added = AddAll(std::move(one));
    if (!added) return added.error();
    return added->front();
}

Result<std::vector<TStoredDC*>> TDCStorageAbstract::AddAll(
    std::vector<std::unique_ptr<TStoredDC>>&& objects) {
    std::vector<TStoredDC*> added;
    {
        const std::lock_guard lock(mutex_);
        std::string records;
        std::uint32_t id = lastId_;
        for (const auto& object : objects)
            records += MakeRecord(Written, ++id, object->ClassId(), 1, object->ToBytes());
        if (auto written = Append(records); !written) return written.error();
        for (auto& object : objects) {
            object->storageId_ = ++lastId_;
            object->changeStamp_ = 1;
            object->SetModified(false);
            added.push_back(object.get());
            objects_[lastId_] = std::move(object);
        }
    }
    if (!added.empty()) ObjectsAdded(added);
    return added;
}

Status TDCStorageAbstract::Write(TStoredDC& object) {
    const std::lock_guard lock(mutex_);
    if (!objects_.contains(object.storageId_))
        return Error(ErrorKind::NotFound, "The object is not in " + path_.filename().string());
    const std::uint32_t stamp = object.changeStamp_ + 1;
    if (auto written =
            Append(MakeRecord(Written, object.storageId_, object.ClassId(), stamp, object.ToBytes()));
        !written)
        return written;
    object.changeStamp_ = stamp;
    object.SetModified(false);
    return {};
}

Result<std::unique_ptr<TStoredDC>> TDCStorageAbstract::Delete(std::uint32_t storageId) {
    auto deleted = DeleteAll({storageId});
    if (!deleted) return deleted.error();
    if (deleted->empty())
        return Error(ErrorKind::NotFound, "The object is not in " + path_.filename().string());
    return std::move(deleted->front());
}

Result<std::vector<std::unique_ptr<TStoredDC>>> TDCStorageAbstract::DeleteAll(
    const std::vector<std::uint32_t>& storageIds) {
    std::vector<std::unique_ptr<TStoredDC>> objects;
    std::vector<TStoredDC*> told;
    {
        const std::lock_guard lock(mutex_);
        std::string records;
        for (const std::uint32_t id : storageIds)
            if (const auto found = objects_.find(id); found != objects_.end())
                records += MakeRecord(Deleted, id, 0, found->second->changeStamp_ + 1, {});
        if (records.empty()) return objects;
        if (auto written = Append(records); !written) return written.error();
        for (const std::uint32_t id : storageIds) {
            const auto found = objects_.find(id);
            if (found == objects_.end()) continue;
            found->second->storageId_ = TStoredDC::kNotStored;
            told.push_back(found->second.get());
            objects.push_back(std::move(found->second));
            objects_.erase(found);
        }
    }
    ObjectsDeleted(told);
    return objects;
}

Status TDCStorageAbstract::WriteChanged() {
    const std::lock_guard lock(mutex_);
    std::string records;
    std::vector<TStoredDC*> changed;
    for (const auto& [id, object] : objects_) {
        if (!object->Modified()) continue;
        records += MakeRecord(Written, id, object->ClassId(), object->changeStamp_ + 1, object->ToBytes());
        changed.push_back(object.get());
    }
    if (changed.empty()) return {};
    if (auto written = Append(records); !written) return written;
    for (TStoredDC* object : changed) {
        ++object->changeStamp_;
        object->SetModified(false);
    }
    return {};
}

TStoredDC* TDCStorageAbstract::FindById(std::uint32_t storageId) const {
    const std::lock_guard lock(mutex_);
    const auto found = objects_.find(storageId);
    return found == objects_.end() ? nullptr : found->second.get();
}

std::vector<TStoredDC*> TDCStorageAbstract::Objects() const {
    const std::lock_guard lock(mutex_);
    std::vector<TStoredDC*> objects;
    for (const auto& [id, object] : objects_) objects.push_back(object.get());
    return objects;
}

std::string TDCStorageAbstract::Image() const {
    std::string image = MakeHeader();
    for (const auto& [id, object] : objects_)
        image += MakeRecord(Written, id, object->ClassId(), object->changeStamp_, object->ToBytes());
    for (const auto& [id, object] : unknown_)
        image += MakeRecord(Written, id, object.classId, object.changeStamp, object.bytes);
    // Ids are never given twice, also when the object with the highest one is gone.
    if (lastId_ != 0 && !objects_.contains(lastId_) && !unknown_.contains(lastId_))
        image += MakeRecord(Deleted, lastId_, 0, 0, {});
    return image;
}

Status TDCStorageAbstract::Rewrite() {
    const std::string image = Image();
    file_.reset();
    if (auto replaced = files_.Replace(path_, image); !replaced) return replaced;
    end_ = image.size();
    auto file = files_.Open(path_, platform::OpenMode::Write);
    if (!file) return file.error();
    file_ = std::move(*file);
    return {};
}

Status TDCStorageAbstract::Compact() {
    const std::lock_guard lock(mutex_);
    if (unreadable_) return *unreadable_;
    if (end_ < 65536 || Image().size() * 2 > end_) return {};
    return Rewrite();
}

void TDCStorageAbstract::MovedTo(std::filesystem::path path) {
    const std::lock_guard lock(mutex_);
    file_.reset();
    path_ = std::move(path);
}

}
