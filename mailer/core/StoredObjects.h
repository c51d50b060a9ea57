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

    // What the file remembers to make an object of the right class again.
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

// The object-container file: every change is one record at its end, so a crash costs at most the change that
// was being written, and a reader replays the records from the front. When most of the file is old, it is
// written anew.
//
// The owner derives from it, makes objects by their class id and hears what came and went. The storage owns
// its objects. Its own mutex guards it; the hooks run without it, on the calling thread.
class TDCStorageAbstract {
public:
    TDCStorageAbstract(StoredFiles& files, std::filesystem::path path);
    virtual ~TDCStorageAbstract();
    TDCStorageAbstract(const TDCStorageAbstract&) = delete;
    TDCStorageAbstract& operator=(const TDCStorageAbstract&) = delete;

    // Reads all objects and tells ObjectsAdded. A missing file without a previous one is an empty storage. A
    // torn last record is left out; when a record before it makes no sense, the others are taken, the file is
    // kept aside, and the user is told. An error means that the file may be whole but can't be read now: then
    // nothing is ever written over it.
    Status Load();

    // Takes an object in under a new id. The storage owns it. Many share one sync; after an error they are
    // still the caller's.
    Result<TStoredDC*> Add(std::unique_ptr<TStoredDC> object);
    Result<std::vector<TStoredDC*>> AddAll(std::vector<std::unique_ptr<TStoredDC>>&& objects);
    // Writes an object's present state.
    Status Write(TStoredDC& object);
    // Removes the object from storage and file, tells ObjectsDeleted and gives it back. Of many, a crash can
    // leave only the later ones in the file; ids that aren't there are passed over.
    Result<std::unique_ptr<TStoredDC>> Delete(std::uint32_t storageId);
    Result<std::vector<std::unique_ptr<TStoredDC>>> DeleteAll(const std::vector<std::uint32_t>& storageIds);
    // Writes every object whose modified mark is set, under one sync.
    Status WriteChanged();

    TStoredDC* FindById(std::uint32_t storageId) const;
    // In the order of their ids.
    std::vector<TStoredDC*> Objects() const;

    // Writes the file anew when old records take more than half of it.
    Status Compact();

    const std::filesystem::path& Path() const { return path_; }
    // The file was moved there as it is. Nothing else may use the storage meanwhile.
    void MovedTo(std::filesystem::path path);

protected:
    // Nothing for a class id that this version doesn't know: such records are kept in the file untouched.
    virtual std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) = 0;
    virtual void ObjectsAdded(const std::vector<TStoredDC*>&) {}
    virtual void ObjectsDeleted(const std::vector<TStoredDC*>&) {}

private:
    struct Unknown {
        std::uint32_t classId, changeStamp;
        std::string bytes;
    };

    std::uint64_t Replay(std::string_view bytes, bool& damaged);
    // Copies the file beside itself and tells the user. False when there is no room.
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
