/*
 * Reads and writes files whose contents are enciphered in place, and opens or creates them by
 * path. A call passes from EncipheredFiles::Open to an EncipheredFile, which turns offsets into
 * cells and units, has its Cipher transform them, and hands the result to FileWithFarCopy, which
 * shifts what lies past the far header copy. Three lengths are in play: the caller's, the one that
 * SizeOnDisk derives from it, and the one on disk with the far copy. The threads that share a file
 * share the idle cipher contexts, under a mutex, and known_, an atomic lower bound of the length.
 */
#include "crypto/EncipheredFile.h"

#include <openssl/evp.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Log.h"
#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "crypto/TextNames.h"

namespace mailer::crypto {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kMark = "Velora\x1A\x02"; // the last byte is the version
constexpr std::size_t kSaltSize = 32, kCheckSize = 32;
// 8 + 32 + 32 = 72 bytes. The SHA-256 hash takes bytes 72 to 103, and zeros fill the rest of the
// disk block.
constexpr std::size_t kKeyed = kMark.size() + kSaltSize + kCheckSize; // of the header, before its hash
constexpr std::size_t kUnit = 4096;
// Must stay a multiple of kUnit: the loops below rely on a full block ending where a unit ends.
constexpr std::size_t kBlock = 256 * 1024; // read or written at once

// Rounds down to a cell: 47 gives 32, and 32 stays 32. CellCeiling rounds up: 33 gives 48, and 32
// stays 32.
constexpr std::uint64_t CellFloor(std::uint64_t at) {
    return at / EncipheredFile::kCell * EncipheredFile::kCell;
}
constexpr std::uint64_t CellCeiling(std::uint64_t at) { return CellFloor(at + EncipheredFile::kCell - 1); }

// How large the file on disk is for a length, and back; see the class comment.
constexpr std::uint64_t SizeOnDisk(std::uint64_t length) {
    // A length of 47 takes three cells and 15 filler bytes: 8192 + 48 + 15 = 8255.
    return EncipheredFile::kHeaderSize + CellCeiling(length) + length % EncipheredFile::kCell;
}
// Needs only the size, never the filler's contents. For 8255 the body is 63, not a multiple of 16,
// so one cell is taken off and 47 remains. A body shorter than one cell holds no whole cell to
// decipher and counts as empty.
constexpr std::uint64_t LengthOf(std::uint64_t sizeOnDisk) {
    if (sizeOnDisk <= EncipheredFile::kHeaderSize) return 0;
    const std::uint64_t body = sizeOnDisk - EncipheredFile::kHeaderSize;
    if (body % EncipheredFile::kCell == 0) return body;
    return body < EncipheredFile::kCell ? 0 : body - EncipheredFile::kCell;
}
static_assert(LengthOf(SizeOnDisk(0)) == 0 && LengthOf(SizeOnDisk(5)) == 5 &&
              LengthOf(SizeOnDisk(32)) == 32 && LengthOf(SizeOnDisk(47)) == 47);

// The same key and salt give the same bytes each time. Open relies on this to check the key and to
// find damaged copies, and the constructor to rebuild the far copy.
std::string MakeHeader(const MasterKey& key, std::string_view salt) {
    std::string header(kMark);
    header += salt;
    header += key.Derive("file check", salt).substr(0, kCheckSize);
    header += Hash(HashKind::Sha256, header); // without the key: tells damage from another key
    header.resize(EncipheredFile::kDiskBlock, '\0');
    return header;
}

// Needs no key, so Open can pick an intact copy before it knows whether the key fits. Pass a whole
// disk block: substr throws if the bytes start with the mark but are shorter than kKeyed.
bool IsHeader(std::string_view bytes) {
    return bytes.starts_with(kMark) &&
           bytes.substr(kKeyed).starts_with(Hash(HashKind::Sha256, bytes.substr(0, kKeyed)));
}

// Hides the far copy of the header from the code above it, and writes it when the file first grows past it.
class FileWithFarCopy final : public ByteFile {
public:
    FileWithFarCopy(std::unique_ptr<ByteFile> file, std::string header)
        : file_(std::move(file)), header_(std::move(header)) {}

    // A read across kAt is split in two. With 30 bytes wanted from kAt - 10, the first 10 come
    // from before the copy and the other 20 from kAt + 4096 on disk.
    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
        if (offset >= kAt) return file_->ReadAt(offset + kSize, data, size);
        const auto before = static_cast<std::size_t>(std::min<std::uint64_t>(size, kAt - offset));
        const auto got = file_->ReadAt(offset, data, before);
        // Fewer bytes than asked for mean that the file ends before the copy, so there is nothing
        // to look for behind it.
        if (!got || *got < before || before == size) return got;
        const auto rest = ReadAt(kAt, data + before, size - before);
        return rest ? Result<std::size_t>(before + *rest) : rest;
    }
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
        // A write at exactly kAt must not take this way: it may be the one that first grows the
        // file past kAt, and has to bring the header along.
        if (offset > kAt) return file_->WriteAt(offset + kSize, bytes);
        const auto before = static_cast<std::size_t>(kAt - offset);
        if (bytes.size() <= before) return file_->WriteAt(offset, bytes);
        // The header goes out in the same write as the bytes around it, and is written again,
        // unchanged, by each later write that crosses this place.
        return file_->WriteAt(offset, std::string(bytes).insert(before, header_));
    }
    Result<std::uint64_t> Size() const override {
        auto size = file_->Size();
        // A file cut within the copy holds nothing after it and counts as kAt long. For kAt + 10,
        // the subtraction gives less than kAt, and max corrects that.
        if (size && *size > kAt) *size = std::max(kAt, *size - kSize);
        return size;
    }
    Status Resize(std::uint64_t size) override { return file_->Resize(size > kAt ? size + kSize : size); }
    Status Sync() override { return file_->Sync(); }

private:
    static constexpr std::uint64_t kAt = EncipheredFile::kFarCopyAt, kSize = EncipheredFile::kDiskBlock;

    const std::unique_ptr<ByteFile> file_;
    const std::string header_;
};

}

// AES-XTS over units of the file. Several threads may use it at once: each takes a context of its own.
class EncipheredFile::Cipher {
public:
    // AES-256-XTS reads 64 bytes of key, so the key must have that length.
    explicit Cipher(std::string key) : key_(std::move(key)) {}
    ~Cipher() {
        for (EVP_CIPHER_CTX* context : idle_[0]) EVP_CIPHER_CTX_free(context);
        for (EVP_CIPHER_CTX* context : idle_[1]) EVP_CIPHER_CTX_free(context);
        Wipe(key_);
    }

    // From one place to another, or within one; both begin at the start of the unit and hold whole cells.
    bool Run(bool encipher, std::uint64_t unit, const char* from, char* to, std::size_t size) const {
        // The caller gets false if any unit fails, and `to` may then be partly filled. Writers
        // must not store it.
        EVP_CIPHER_CTX* context = Take(encipher);
        for (bool done = context != nullptr; size > 0; ++unit) {
            const std::size_t part = std::min(size, kUnit);
            unsigned char tweak[16] = {};
            // The tweak is the unit's number, lowest byte first: unit 258 gives 2, 1 and then
            // zeros. Equal contents in different units thus look different, and a unit can be
            // deciphered only under its own number.
            for (int i = 0; i < 8; ++i) tweak[i] = static_cast<unsigned char>(unit >> (8 * i));
            int got = 0;
            // The null arguments and the -1 keep the cipher, key and direction that Take has set.
            // Only the tweak changes, so the key is not expanded again for each unit.
            done =
                done && EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, tweak, -1) == 1 &&
                EVP_CipherUpdate(context, reinterpret_cast<unsigned char*>(to), &got,
                                 reinterpret_cast<const unsigned char*>(from), static_cast<int>(part)) == 1;
            // A context that failed is freed and not put back, so that no later call meets it in
            // an unknown state. Freeing null does nothing.
            if (!done) {
                EVP_CIPHER_CTX_free(context);
                return false;
            }
            from += part;
            to += part;
            size -= part;
        }
        const std::lock_guard lock(mutex_);
        idle_[encipher].push_back(context);
        return true;
    }

private:
    // Hands out an idle context or makes one, so there come to be as many as were ever in use at
    // once. The lock is not held while a new one takes in the key.
    EVP_CIPHER_CTX* Take(bool encipher) const {
        {
            const std::lock_guard lock(mutex_);
            if (!idle_[encipher].empty()) {
                EVP_CIPHER_CTX* context = idle_[encipher].back();
                idle_[encipher].pop_back();
                return context;
            }
        }
        EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
        if (context &&
            EVP_CipherInit_ex(context, EVP_aes_256_xts(), nullptr,
                              reinterpret_cast<const unsigned char*>(key_.data()), nullptr, encipher) == 1)
            return context;
        EVP_CIPHER_CTX_free(context);
        return nullptr;
    }

    std::string key_;
    mutable std::mutex mutex_; // guards the idle contexts
    // Indexed by direction: 0 deciphers, 1 enciphers. A context is set up for one direction and
    // stays with it.
    mutable std::vector<EVP_CIPHER_CTX*> idle_[2];
};

// The cipher's key and the check in the header are derived under different names, so the check on
// disk is not the key itself.
EncipheredFile::EncipheredFile(std::unique_ptr<ByteFile> file, const MasterKey& key, std::string_view salt)
    : file_(std::make_unique<FileWithFarCopy>(std::move(file), MakeHeader(key, salt))),
      cipher_(std::make_unique<Cipher>(key.Derive("file", salt))) {}
EncipheredFile::~EncipheredFile() = default;

Result<std::unique_ptr<EncipheredFile>> EncipheredFile::Create(std::unique_ptr<ByteFile> file,
                                                               const MasterKey& key) {
    // A fresh salt gives each file a key of its own, though the master key is the same.
    const std::string salt = RandomBytes(kSaltSize);
    const std::string header = MakeHeader(key, salt);
    if (auto written = file->WriteAt(0, header + header); !written) return written.error();
    return std::unique_ptr<EncipheredFile>(new EncipheredFile(std::move(file), key, salt));
}

Result<std::unique_ptr<EncipheredFile>> EncipheredFile::Open(std::unique_ptr<ByteFile> file,
                                                             const MasterKey& key) {
    const Error damaged(ErrorKind::Damaged, GetLng(NamedText::EncipheredFileDamaged));
    std::vector<std::pair<std::uint64_t, std::string>> copies;
    std::optional<Error> unreadable;
    // The file is not wrapped in FileWithFarCopy yet, so these are true places on disk and the far
    // copy can be seen.
    for (const std::uint64_t at : {std::uint64_t{0}, std::uint64_t{kDiskBlock}, kFarCopyAt}) {
        std::string block(kDiskBlock, '\0');
        const auto got = file->ReadAt(at, block.data(), block.size());
        // A file too short for its first two blocks is damaged, but one that ends before or within
        // the far copy is merely small or cut.
        if (got && *got < kDiskBlock && at != kFarCopyAt) return damaged;
        if (got && *got < kDiskBlock) break;
        if (got)
            copies.emplace_back(at, std::move(block));
        else
            unreadable = got.error();
    }
    const auto intact = std::ranges::find_if(copies, [](const auto& copy) { return IsHeader(copy.second); });
    // A read error is reported in preference to damage, since the unread copy may be intact.
    if (intact == copies.end()) return unreadable.value_or(damaged);
    const std::string_view body = std::string_view(intact->second).substr(0, kKeyed);
    const std::string salt(body.substr(kMark.size(), kSaltSize));
    const std::string header = MakeHeader(key, salt);
    // The salt is taken from the file, so a differing check means a differing master key.
    if (!SameSecret(body, std::string_view(header).substr(0, kKeyed)))
        return Error(ErrorKind::WrongKey, GetLng(NamedText::FileOfAnotherKey));

    bool wasDamaged = false;
    for (const auto& [at, block] : copies) {
        // Copies that could not be read are not in the list, and so are neither rewritten nor
        // counted as damaged.
        if (block == header) continue;
        wasDamaged = true;
        // This fails if the file is open for reading only.
        if (file->WriteAt(at, header)) (void)static_cast<bool>(file->Sync());
    }
    std::unique_ptr<EncipheredFile> opened(new EncipheredFile(std::move(file), key, salt));
    opened->headerWasDamaged_ = wasDamaged;
    return opened;
}

bool EncipheredFile::IsEnciphered(const fs::path& path) {
    const auto file = platform::File::Open(path, platform::OpenMode::Read);
    return file && (*file)->ReadExactly(0, kMark.size()).ValueOr({}) == kMark;
}

Result<std::uint64_t> EncipheredFile::Size() const {
    auto size = file_->Size();
    // Each look at the file refreshes known_, downwards too if the file has become shorter.
    if (size) known_ = *size = LengthOf(*size);
    return size;
}

Result<std::uint64_t> EncipheredFile::SizeFor(std::uint64_t end) const {
    const std::uint64_t known = known_;
    // With known_ at 100, a read up to 50 needs no call, while one up to 150 asks the system.
    return end <= known ? Result<std::uint64_t>(known) : Size();
}

Result<std::size_t> EncipheredFile::ReadAt(std::uint64_t offset, char* data, std::size_t size) const {
    const auto length = SizeFor(offset + size);
    if (!length) return length.error();
    if (offset >= *length) return std::size_t{0};
    size = static_cast<std::size_t>(std::min<std::uint64_t>(size, *length - offset));
    std::string buffer;
    for (std::size_t done = 0; done < size;) {
        const std::uint64_t from = offset + done, unit = from / kUnit;
        const std::size_t skip = static_cast<std::size_t>(from % kUnit);
        // Ends the part at a unit's end unless the data ends first. A long read from 5000 starts
        // at 904 within unit 1 and takes 262144 - 904 = 261240 bytes, so the next part starts at
        // 266240, which is unit 65.
        const std::size_t part = std::min(size - done, kBlock - skip);
        // Deciphering has to begin at the unit's start: 100 bytes from 5000 need the unit's first
        // 1008 bytes, of which those from 904 on are copied.
        const std::size_t cells = static_cast<std::size_t>(CellCeiling(skip + part));
        // Whole units go straight to their place.
        const bool direct = skip == 0 && cells == part;
        if (!direct) buffer.resize(cells);
        char* target = direct ? data + done : buffer.data();
        const auto got = file_->ReadAt(kHeaderSize + unit * kUnit, target, cells);
        if (!got) return got.error();
        if (*got < cells) {
            // Another process has shortened the file since it was last checked.
            const auto now = Size();
            // Starts over with the new length. Each repetition needs a shorter file than the one
            // before, so this ends.
            if (now && *now < *length) return ReadAt(offset, data, size);
        }
        if (*got < cells || !cipher_->Run(false, unit, target, target, cells))
            return Error(ErrorKind::Damaged, GetLng(NamedText::EncipheredFileDamaged));
        if (!direct) std::memcpy(data + done, buffer.data() + skip, part);
        done += part;
    }
    return size;
}

// Writes at most kBlock bytes, the size of the buffer below. The offset must not lie beyond
// oldSize, which must be the present length.
Status EncipheredFile::WriteRange(std::uint64_t offset, std::string_view bytes, std::uint64_t oldSize) {
    const std::uint64_t end = offset + bytes.size(), first = CellFloor(offset), last = CellCeiling(end);
    const std::uint64_t unit = first / kUnit;
    const std::size_t skip = static_cast<std::size_t>(first % kUnit);

    // The last condition excludes growth that makes the file on disk smaller, as from 47 to 48,
    // because a Resize must then follow.
    if (skip == 0 && offset == first && end == last &&
        SizeOnDisk(oldSize) <= SizeOnDisk(std::max(end, oldSize))) {
        // Whole cells from the start of a unit, as large writes mostly are: no copy in between.
        thread_local const auto enciphered = std::make_unique_for_overwrite<char[]>(kBlock);
        if (!cipher_->Run(true, unit, bytes.data(), enciphered.get(), bytes.size()))
            return Error(GetLng(NamedText::EncipheringFailed));
        return file_->WriteAt(kHeaderSize + first, {enciphered.get(), bytes.size()});
    }

    // The new cells, after space for those cells of the first unit that do not change.
    std::string buffer(skip + static_cast<std::size_t>(last - first), '\0');
    // Fetches the old contents of a cell that is only partly overwritten. It reads no further than
    // oldSize, so bytes that an earlier cut left in the cell become zeros instead of coming back.
    const auto keep = [&](std::uint64_t cell) -> Status {
        if (cell >= oldSize) return {};
        const auto got = ReadAt(cell, buffer.data() + skip + (cell - first),
                                static_cast<std::size_t>(std::min<std::uint64_t>(kCell, oldSize - cell)));
        return got ? Status() : Status(got.error());
    };
    // Both cells must be fetched before the new bytes are copied over them. The last one matters
    // only if old data goes on after `end`.
    if (offset != first)
        if (auto kept = keep(first); !kept) return kept;
    if (end != last && end < oldSize)
        if (auto kept = keep(last - kCell); !kept) return kept;
    std::memcpy(buffer.data() + skip + (offset - first), bytes.data(), bytes.size());
    if (!cipher_->Run(true, unit, buffer.data(), buffer.data(), buffer.size()))
        return Error(GetLng(NamedText::EncipheringFailed));

    // The length stays, so the filler is left alone. The space before `skip` only put the cells at
    // their right place in the unit and is never written.
    if (end <= oldSize) return file_->WriteAt(kHeaderSize + first, std::string_view(buffer).substr(skip));
    // For an end of 37, the cells reach to 48 and 5 filler bytes follow. They go out in one write
    // with the cells, so the new length arrives together with its data.
    buffer.append(static_cast<std::size_t>(end % kCell), '\0'); // encodes how much of the last cell is used
    if (auto written = file_->WriteAt(kHeaderSize + first, std::string_view(buffer).substr(skip)); !written)
        return written;
    // Growing from 47 to 48 fills the last cell and needs no filler, so the file shrinks from 8255
    // to 8240 bytes. Until the cut, it still reads as 47 long.
    return SizeOnDisk(end) < SizeOnDisk(oldSize) ? file_->Resize(SizeOnDisk(end)) : Status();
}

Status EncipheredFile::WriteAt(std::uint64_t offset, std::string_view bytes) {
    auto size = Size(); // a reader may have set known_ back to before a cut
    if (!size) return size.error();
    // The gap is filled with enciphered zeros. Plain zeros on disk would decipher to noise.
    if (offset > *size) {
        if (auto grown = Resize(offset); !grown) return grown;
        *size = offset;
    }
    while (!bytes.empty()) {
        // The first part ends at a unit's end, so the later ones start at a unit and can mostly
        // take the way without a copy. If a part fails, those before it stay written.
        const std::string_view part = bytes.substr(0, kBlock - offset % kUnit);
        if (auto written = WriteRange(offset, part, *size); !written) return written;
        offset += part.size();
        *size = std::max(*size, offset);
        bytes.remove_prefix(part.size());
    }
    return {};
}

Status EncipheredFile::Resize(std::uint64_t size) {
    auto present = Size();
    if (!present) return present.error();
    const std::string zeros(
        static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, size > *present ? size - *present : 0)),
        '\0');
    while (*present < size) {
        const std::size_t part =
            static_cast<std::size_t>(std::min<std::uint64_t>(zeros.size(), size - *present));
        if (auto written = WriteRange(*present, std::string_view(zeros).substr(0, part), *present); !written)
            return written;
        *present += part;
    }
    if (*present == size) return {};
    // Lowered before the cut, so that readers who come now do not count on the bytes about to go.
    known_ = size;
    return file_->Resize(SizeOnDisk(size));
}

Result<std::unique_ptr<ByteFile>> EncipheredFiles::Open(const fs::path& path, platform::OpenMode mode) {
    const auto upcast =
        [](Result<std::unique_ptr<EncipheredFile>> file) -> Result<std::unique_ptr<ByteFile>> {
        if (!file) return file.error();
        return std::unique_ptr<ByteFile>(std::move(*file));
    };
    if (mode == platform::OpenMode::CreateNew) {
        if (auto there = CheckDiskOf(path); !there) return there.error();
        auto file = platform::File::Open(path, mode);
        if (!file) return file.error();
        return upcast(EncipheredFile::Create(std::move(*file), *key_));
    }
    // Create first tries to open what is there, so an existing file keeps its contents.
    auto file =
        platform::File::Open(path, mode == platform::OpenMode::Create ? platform::OpenMode::Write : mode);
    // A file may seem missing only because its disk is. That error must come first, or Create
    // would start a new, empty file in its place.
    if (!file && file.error().kind == ErrorKind::NotFound)
        if (auto there = CheckDiskOf(path); !there) return there.error();
    if (!file && (mode != platform::OpenMode::Create || file.error().kind != ErrorKind::NotFound))
        return file.error();
    if (!file) {
        // The file gets its name only when its first block is safe, so that a crash leaves no file without
        // one.
        const fs::path fresh = path.string() + ".making";
        std::error_code ignored;
        // Clears what an interrupted attempt may have left. The error can be dropped, as the
        // opening below reports what matters.
        fs::remove(fresh, ignored);
        auto made = Open(fresh, platform::OpenMode::CreateNew);
        if (!made) return made;
        // Sync must come before the rename. The handle stays valid under the new name and is
        // returned.
        Status done = (*made)->Sync();
        if (done) done = platform::RenameReplacing(fresh, path);
        if (!done) return done.error();
        return made;
    }
    auto opened = EncipheredFile::Open(std::move(*file), *key_);
    // A file opened for reading could not be repaired, so it is opened once more for writing and
    // closed again. That inner call tells the user; only if it fails does this one.
    if (opened && (*opened)->HeaderWasDamaged()) {
        // Opening it for writing restores the header, and is then what tells the user.
        if (mode != platform::OpenMode::Read || !Open(path, platform::OpenMode::Write))
            TellUser(FormatText(NamedText::FileHeaderDamaged, path.string()));
    }
    return upcast(std::move(opened));
}

}
