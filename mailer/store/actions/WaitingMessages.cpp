/*
 * Keeps a list of messages with unfinished work in memory and, from Save() on, in a file that is
 * rewritten as a whole with each addition. The next run gets the list from Take(), which also
 * removes the file. Take() has to come before Save(), because writing replaces what the earlier
 * run left.
 */
#include "store/actions/WaitingMessages.h"

#include "core/ByteReader.h"
#include "core/DataFiles.h"
#include "core/Log.h"

namespace mailer {

namespace {

// After the signature, each entry is: the work (4 bytes), the message number (4), the size of the path (4)
// and the path.
constexpr std::string_view kSignature = "WTM1";

}

void WaitingMessages::Add(const FolderHandle& folder, std::span<const MessageNumber> numbers,
                          std::uint32_t work) {
    const std::lock_guard lock(mutex_);
    for (const MessageNumber number : numbers) entries_.push_back({folder.BaseFile(), number, work});
    if (writesAtOnce_) Write();
}

void WaitingMessages::Save() {
    const std::lock_guard lock(mutex_);
    writesAtOnce_ = true;
    Write();
}

void WaitingMessages::Write() {
    // With nothing to store, no file is made or replaced.
    if (entries_.empty()) return;
    std::string bytes(kSignature);
    ByteWriter out(bytes);
    const PathMacros macros(file_.parent_path()); // The data folder may be moved before the next start.
    for (const Entry& entry : entries_) {
        out.U32(entry.work);
        out.I32(entry.number);
        const std::string path = macros.Compact(entry.baseFile);
        out.U32(static_cast<std::uint32_t>(path.size()));
        out.Bytes(path);
    }
    if (const Status saved = files_.Replace(file_, bytes, platform::Previous::Drop); !saved)
        LogError("WaitingMessages", saved.error().text);
}

std::vector<WaitingMessages::Entry> WaitingMessages::Take() {
    const std::lock_guard lock(mutex_);
    std::vector<Entry> entries;
    const auto bytes = files_.Read(file_);
    if (!bytes && bytes.error().kind != ErrorKind::NotFound) LogError("WaitingMessages", bytes.error().text);
    if (!bytes) return entries;
    ByteReader in(*bytes);
    const PathMacros macros(file_.parent_path());
    // A file with another signature yields no entries, but is removed all the same.
    if (in.Bytes(kSignature.size()) == kSignature)
        while (in.Remaining() > 0) {
            Entry& entry = entries.emplace_back();
            entry.work = in.U32();
            entry.number = in.I32();
            entry.baseFile = macros.Expand(in.Bytes(in.U32()));
        }
    std::error_code failure;
    std::filesystem::remove(file_, failure);
    // A damaged file gives nothing at all, not even the entries before the damage. Nor does one
    // that could not be removed, because the next start would find it again and repeat the work.
    if (!in.Ok() || failure) entries.clear();
    return entries;
}

}
