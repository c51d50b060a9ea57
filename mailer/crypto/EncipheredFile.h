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

// A file whose content nobody reads without the master key.
//
// Its first 4,096 bytes hold a mark, a salt and a check of the key, twice. Everything after them is
// enciphered with AES-XTS in units of 4,096 bytes, under a key of its own that comes from the master key and
// the salt. A write changes only the 16-byte cells that it touches, so whatever was stored in other cells
// survives a torn write: records start at multiples of 16.
//
// The exact length stands in the file's size. A length that is a multiple of 16 ends the file with its last
// cell; any other is followed by as many bytes without meaning as the last cell holds. So growing takes
// effect at once or not at all, and a file cut anywhere reads as a shorter one, at worst with up to 15 zeros
// after it. Cut within a cell, it reads as if the cell before that were cut too: who appends to what must
// stay leaves a free cell between.
class EncipheredFile final : public ByteFile {
public:
    static constexpr std::size_t kHeaderSize = 4096;
    static constexpr std::size_t kCell = 16;

    // Writes the first block of a new, empty file. Does not sync.
    static Result<std::unique_ptr<EncipheredFile>> Create(std::unique_ptr<ByteFile> file,
                                                          const MasterKey& key);
    // WrongKey when the file is whole but under another key; Damaged when its first block makes no sense.
    static Result<std::unique_ptr<EncipheredFile>> Open(std::unique_ptr<ByteFile> file, const MasterKey& key);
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
