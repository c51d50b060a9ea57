/*
 * Cuts a byte stream into blocks, packs them in zlib format and reverses this when reading. Write
 * collects bytes in raw_ and hands each full block to Pack as a future; Drain fetches results from
 * the front of the queue, which keeps the blocks in order whichever is finished first. Finish must
 * be the last call, as it adds the partial block and the end mark.
 */
#include "backup/archive/BlockStream.h"

#include <libdeflate.h>

#include <algorithm>
#include <memory>
#include <thread>

#include "backup/archive/TextNames.h"
#include "core/ByteReader.h"
#include "core/Texts.h"

namespace mailer::backup {
namespace {

constexpr std::size_t kBlockHeaderSize = 12;
constexpr std::uint32_t kLargestBlock = 4 << 20;
// At this level libdeflate packs mail nearly as well as zlib does at its default, in a quarter of the time.
constexpr int kLevel = 1;

std::uint32_t CheckValueOf(const std::string& raw) { return ~libdeflate_crc32(0, raw.data(), raw.size()); }

std::string Pack(const std::string& raw) {
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> packer(
        libdeflate_alloc_compressor(kLevel), libdeflate_free_compressor);
    // 102,400 + 400 + 32 bytes leave room for data that grows a little in packing. If the result
    // does not fit, or there is no compressor, size is 0, which in the header marks a raw block.
    std::string packed(kBlockSize + kBlockSize / 256 + 32, '\0');
    const std::size_t size =
        packer ? libdeflate_zlib_compress(packer.get(), raw.data(), raw.size(), packed.data(), packed.size())
               : 0;
    packed.resize(size);
    std::string block;
    ByteWriter out(block);
    out.U32(static_cast<std::uint32_t>(raw.size()));
    out.U32(static_cast<std::uint32_t>(size));
    out.U32(CheckValueOf(raw));
    out.Bytes(size ? packed : raw);
    return block;
}

Status Fill(InputStream& source, std::string& bytes, std::size_t size) {
    bytes.resize(size);
    for (std::size_t at = 0; at < size;) {
        // Read may return fewer bytes than asked for. Zero means that the source ended inside a
        // block or before the end mark.
        const auto got = source.Read(bytes.data() + at, size - at);
        if (!got) return got.error();
        if (*got == 0) return ArchiveDamaged();
        at += *got;
    }
    return {};
}

}

Error ArchiveDamaged() { return Error(ErrorKind::Damaged, GetLng(NamedText::ArchiveDamaged)); }

Status BlockWriter::Write(std::string_view bytes) {
    // hardware_concurrency() may return 0, which clamp raises to 2; eight threads give 16.
    static const std::size_t inProgress = std::clamp(2 * std::thread::hardware_concurrency(), 2u, 32u);
    while (!bytes.empty()) {
        // With raw_ empty, 250,000 bytes make two full blocks and leave 45,200 in raw_ for the
        // next call.
        const std::string_view part = bytes.substr(0, kBlockSize - raw_.size());
        raw_ += part;
        bytes.remove_prefix(part.size());
        if (raw_.size() < kBlockSize) break;
        // With both policies allowed, the library may run Pack inside get() instead of failing
        // when it cannot start a thread.
        packing_.push_back(
            std::async(std::launch::async | std::launch::deferred, Pack, std::exchange(raw_, {})));
        if (auto written = Drain(inProgress); !written) return written;
    }
    return {};
}

Status BlockWriter::Drain(std::size_t left) {
    while (packing_.size() > left) {
        const std::string block = packing_.front().get();
        packing_.pop_front();
        if (auto written = target_.Write(block); !written) return written;
    }
    return {};
}

Status BlockWriter::Finish() {
    const std::string last = raw_.empty() ? std::string() : Pack(std::exchange(raw_, {}));
    if (auto written = Drain(0); !written) return written;
    return target_.Write(last + std::string(kBlockHeaderSize, '\0'));
}

Status ReadBlocks(InputStream& source, OutputStream& target) {
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> unpacker(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (!unpacker) throw std::bad_alloc();
    for (std::string header, packed, raw;;) {
        if (auto read = Fill(source, header, kBlockHeaderSize); !read) return read;
        ByteReader in(header);
        const std::uint32_t rawSize = in.U32(), packedSize = in.U32(), check = in.U32();
        if (rawSize == 0 && packedSize == 0) return {};
        // Checked before the buffers are resized, so a damaged length cannot demand more than 4
        // MiB.
        if (std::max(rawSize, packedSize) > kLargestBlock) return ArchiveDamaged();
        if (auto read = packedSize ? Fill(source, packed, packedSize) : Fill(source, raw, rawSize); !read)
            return read;
        if (packedSize) {
            raw.resize(rawSize);
            std::size_t size = 0;
            if (libdeflate_zlib_decompress(unpacker.get(), packed.data(), packedSize, raw.data(), rawSize,
                                           &size) != LIBDEFLATE_SUCCESS)
                return ArchiveDamaged();
            raw.resize(size);
        }
        // A block reaches the target only after this check, but earlier blocks are already written
        // when a later one proves damaged.
        if (CheckValueOf(raw) != check) return ArchiveDamaged();
        if (auto written = target.Write(raw); !written) return written;
    }
}

}
