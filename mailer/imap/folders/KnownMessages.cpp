#include "imap/folders/KnownMessages.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Log.h"
#include "message/rfc822/AngleBrackets.h"

namespace mailer::imap {

namespace {

// After the signature come the keys, 8 bytes each. Zeros fill up the cells of the enciphered file.
constexpr std::string_view kSignature = "IMK1";
constexpr std::size_t kCell = 16;

void FillCell(std::string& bytes) { bytes.resize((bytes.size() + kCell - 1) / kCell * kCell); }

std::string Encode(std::span<const KnownMessages::Key> keys) {
    std::string bytes;
    ByteWriter out(bytes);
    for (const KnownMessages::Key key : keys) out.U64(key);
    FillCell(bytes);
    return bytes;
}

}

// The 64-bit FNV-1a hash. It is stored, so it must stay the same.
KnownMessages::Key KnownMessages::KeyOf(std::string_view messageId, std::uint64_t size,
                                        std::chrono::sys_seconds received) {
    std::string text;
    ByteWriter out(text);
    out.U64(size);
    out.U64(static_cast<std::uint64_t>(received.time_since_epoch().count()));
    out.Bytes(WithoutBrackets(messageId));
    Key hash = 0xcbf29ce484222325;
    for (const unsigned char c : text) hash = (hash ^ c) * 0x100000001b3;
    return std::max<Key>(hash, 1);
}

KnownMessages::Key KnownMessages::LooseKeyOf(std::string_view messageId, std::uint64_t size,
                                             std::chrono::sys_seconds received) {
    return KeyOf(messageId, WithoutBrackets(messageId).empty() ? size : 0, received);
}

void KnownMessages::Merge(std::vector<Key> keys) {
    std::ranges::sort(keys);
    const auto before = static_cast<std::ptrdiff_t>(keys_.size());
    keys_.insert(keys_.end(), keys.begin(), keys.end());
    std::inplace_merge(keys_.begin(), keys_.begin() + before, keys_.end());
    keys_.erase(std::unique(keys_.begin(), keys_.end()), keys_.end());
}

void KnownMessages::Load() {
    if (std::exchange(isLoaded_, true)) return;
    const auto bytes = files_.ReadOrRecover(
        file_(), [](std::string_view content) { return content.starts_with(kSignature); });
    mayWrite_ = static_cast<bool>(bytes);
    if (!bytes) LogError("IMAP", "known messages: " + bytes.error().text);
    if (bytes && !bytes->empty()) {
        ByteReader in(*bytes);
        in.Skip(kCell);
        std::vector<Key> keys;
        while (in.Remaining() >= sizeof(Key))
            if (const Key key = in.U64(); key != 0) keys.push_back(key);
        return Merge(std::move(keys));
    }
    Merge(readStored_());
    if (!mayWrite_) return;
    std::string head(kSignature);
    FillCell(head);
    if (const Status saved = files_.Replace(file_(), head + Encode(keys_), platform::Previous::Drop); !saved)
        LogError("IMAP", "known messages: " + saved.error().text);
}

bool KnownMessages::Contains(Key key) {
    const std::lock_guard lock(mutex_);
    Load();
    return std::ranges::binary_search(keys_, key);
}

KnownMessages::Key KnownMessages::NotesKeyOf(std::string_view messageId, std::uint64_t size,
                                             std::chrono::sys_seconds received) {
    const Key key = KeyOf(messageId, size, received);
    return Contains(key) ? key : LooseKeyOf(messageId, size, received);
}

Status KnownMessages::Append(std::span<const Key> keys) {
    const auto file = files_.Open(file_(), platform::OpenMode::Write);
    if (!file) return file.error();
    const auto size = (*file)->Size();
    // A crash can have cut the last entry.
    return size ? (*file)->WriteAt((*size + kCell - 1) / kCell * kCell, Encode(keys)) : size.error();
}

void KnownMessages::Add(std::vector<Key> keys) {
    const std::lock_guard lock(mutex_);
    Load();
    std::erase_if(keys, [this](Key key) { return std::ranges::binary_search(keys_, key); });
    if (keys.empty()) return;
    if (const Status saved = mayWrite_ ? Append(keys) : Status(); !saved)
        LogError("IMAP", "known messages: " + saved.error().text);
    Merge(std::move(keys));
}

}
