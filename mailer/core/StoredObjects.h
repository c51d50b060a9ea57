#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"
#include "core/StoredFiles.h"

namespace mailer {

// A property bag that lives in an object-container file.
class TStoredDC : public TDataContainer {
public:
    static constexpr std::uint32_t kNotStored = 0;

    // Returns the stored id from which CreateByClassId recreates the object.
    virtual std::uint32_t ClassId() const { return 0; }
    // Called once when all records are loaded.
    virtual void AfterLoad() {}

    std::uint32_t StorageId() const { return storageId_; }
    std::uint32_t ChangeStamp() const { return changeStamp_; }

private:
    friend class TDCStorageAbstract;
    std::uint32_t storageId_ = kNotStored;
    std::uint32_t changeStamp_ = 0; // grows with every write of this object
};

// A file of stored objects. Each change appends one record, so a crash loses at most the change being
// written; loading replays the records in order. The file is rewritten when most of it is obsolete.
//
// A subclass creates objects by class id and is notified of additions and deletions. The storage owns its
// objects and is guarded by its own mutex; the hooks run on the calling thread without that mutex.
class TDCStorageAbstract {
public:
    TDCStorageAbstract(StoredFiles& files, std::filesystem::path path);
    virtual ~TDCStorageAbstract();
    TDCStorageAbstract(const TDCStorageAbstract&) = delete;
    TDCStorageAbstract& operator=(const TDCStorageAbstract&) = delete;

    // Reads all objects and calls ObjectsAdded. A missing file without a previous version is an empty
    // storage. A torn last record is ignored. If an earlier record is damaged, the others are loaded, a copy
    // of the file is kept and the user is notified. An error means that the file may be intact but cannot be
    // read now; it is then never overwritten.
    Status Load();

    // Adds objects under new ids and takes ownership. AddAll syncs once; after an error the caller still owns
    // the objects.
    Result<TStoredDC*> Add(std::unique_ptr<TStoredDC> object);
    Result<std::vector<TStoredDC*>> AddAll(std::vector<std::unique_ptr<TStoredDC>>&& objects);
    // Writes an object's current state.
    Status Write(TStoredDC& object);
    // Removes objects, calls ObjectsDeleted and returns them. A crash during DeleteAll may leave the later
    // ones in the file. Unknown ids are ignored.
    Result<std::unique_ptr<TStoredDC>> Delete(std::uint32_t storageId);
    Result<std::vector<std::unique_ptr<TStoredDC>>> DeleteAll(const std::vector<std::uint32_t>& storageIds);
    // Writes every modified object, with one sync.
    Status WriteChanged();

    TStoredDC* FindById(std::uint32_t storageId) const;
    // Returns the objects sorted by id.
    std::vector<TStoredDC*> Objects() const;

    // Rewrites the file if obsolete records make up more than half of it.
    Status Compact();

    const std::filesystem::path& Path() const { return path_; }
    // Updates the path after the file was moved. No other call may run concurrently.
    void MovedTo(std::filesystem::path path);

protected:
    // Returns null for an unknown class id; such records are kept in the file unchanged.
    virtual std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) = 0;
    virtual void ObjectsAdded(const std::vector<TStoredDC*>&) {}
    virtual void ObjectsDeleted(const std::vector<TStoredDC*>&) {}

private:
    struct Unknown {
        std::uint32_t classId, changeStamp;
        std::string bytes;
    };

    std::uint64_t Replay(std::string_view bytes, bool& damaged);
    // Makes a copy of the damaged file and notifies the user. Returns false if the disk is full.
    bool KeepDamaged() const;
    std::string Image() const;
    Status Append(std::string_view records);
    Status Open();
    Status Rewrite();

    mutable std::mutex mutex_; // guards everything below
    StoredFiles& files_;
    std::filesystem::path path_;
    std::unique_ptr<ByteFile> file_;
    std::uint64_t end_ = 0;
    std::map<std::uint32_t, std::unique_ptr<TStoredDC>> objects_;
    std::map<std::uint32_t, Unknown> unknown_;
    std::uint32_t lastId_ = 0;
    std::optional<Error> unreadable_;
};

}
