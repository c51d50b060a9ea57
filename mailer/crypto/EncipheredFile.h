#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/StoredFiles.h"
#include "core/base/Streams.h"
#include "crypto/MasterKey.h"

namespace mailer::crypto {

// A file that cannot be read without the master key.
//
// Its header holds a signature, a salt and a check of the key. Without the salt the whole file would be lost,
// so the header fills each of the first two 4,096-byte disk blocks, and a file that grows beyond kFarCopyAt
// gets a third copy inserted there. The contents are enciphered with AES-XTS in units of 4,096 bytes, under a
// key derived from the master key and the salt. A write changes only the 16-byte cells that it touches, so
// other cells survive a torn write. Callers therefore start their records at multiples of 16.
//
// The file's size encodes the exact length. If the length is a multiple of 16, the file ends with its last
// cell; otherwise that cell is followed by as many filler bytes as it holds. Growing thus takes effect at
// once or not at all, and a file cut anywhere reads as a shorter one, at worst followed by up to 15 zeros. A
// cut within a cell also takes the cell before it, so callers leave a free cell after data that must survive.
class EncipheredFile final : public ByteFile {
public:
    static constexpr std::size_t kDiskBlock = 4096;
    static constexpr std::size_t kHeaderSize = 2 * kDiskBlock;
    static constexpr std::uint64_t kFarCopyAt = 1 << 20;
    static constexpr std::size_t kCell = 16;

    // Writes the header of a new, empty file. Does not sync.
    static Result<std::unique_ptr<EncipheredFile>> Create(std::unique_ptr<ByteFile> file,
                                                          const MasterKey& key);
    // Fails with WrongKey if the file belongs to another key, and with Damaged if no copy of the header is
    // intact. Restores damaged copies if the file is writable.
    static Result<std::unique_ptr<EncipheredFile>> Open(std::unique_ptr<ByteFile> file, const MasterKey& key);
    // Returns true if the file starts like an enciphered file, whatever its key.
    static bool IsEnciphered(const std::filesystem::path& path);
    bool HeaderWasDamaged() const { return headerWasDamaged_; }
    ~EncipheredFile() override;

    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override;
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override;
    Result<std::uint64_t> Size() const override;
    Status Resize(std::uint64_t size) override;
    Status Sync() override { return file_->Sync(); }

private:
    class Cipher;
    EncipheredFile(std::unique_ptr<ByteFile> file, const MasterKey& key, std::string_view salt);
    Status WriteRange(std::uint64_t offset, std::string_view bytes, std::uint64_t oldSize);
    // The size, or less when everything up to `end` is known to be there: spares a call to the system.
    Result<std::uint64_t> SizeFor(std::uint64_t end) const;

    std::unique_ptr<ByteFile> file_;
    std::unique_ptr<Cipher> cipher_;
    bool headerWasDamaged_ = false;
    mutable std::atomic<std::uint64_t> known_ = 0; // the file was at least as long when it was last looked at
};

// The storage layer that everything the user owns goes through.
class EncipheredFiles final : public StoredFiles {
public:
    explicit EncipheredFiles(std::shared_ptr<const MasterKey> key) : key_(std::move(key)) {}

    bool Enciphered() const override { return true; }
    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override;

private:
    std::shared_ptr<const MasterKey> key_;
};

}
