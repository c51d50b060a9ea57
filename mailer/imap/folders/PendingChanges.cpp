#include "imap/folders/PendingChanges.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Log.h"
#include "imap/protocol/Flags.h"

namespace mailer::imap {

namespace {

// After the signature, each change is: UIDVALIDITY (4 bytes), flags to set (1), flags to clear (1), whether
// it has a colour (1), the colour (4), and two lists of UIDs, each a count (4) and the UIDs (4 each). For a
// move to the Trash, the second list is empty or has the UIDVALIDITY and the UID of `copiedSince`.
constexpr std::string_view kSignature = "IMQ1";
// Stored with the flags to set.
constexpr unsigned kToTrash = 0x80, kExpunges = 0x40;

void WriteUids(ByteWriter& out, const std::vector<Uid>& uids) {
    out.U32(static_cast<std::uint32_t>(uids.size()));
    for (const Uid uid : uids) out.U32(uid);
}

std::vector<Uid> ReadUids(ByteReader& in) {
    ByteReader list(in.Bytes(std::uint64_t{in.U32()} * 4));
    std::vector<Uid> uids(list.Remaining() / 4);
    for (Uid& uid : uids) uid = list.U32();
    return uids;
}

}

PendingChanges::PendingChanges(StoredFiles& files, std::filesystem::path file)
    : files_(files), file_(std::move(file)) {
    const auto read = files_.ReadOrRecover(file_, [this](std::string_view bytes) { return Decode(bytes); });
    if (!read) loaded_ = read.error();
}

PendingChanges::~PendingChanges() {
    if (isSaved_) return;
    if (const Status saved = Save(); !saved) LogError("IMAP", saved.error().text);
}

bool PendingChanges::Decode(std::string_view bytes) {
    ByteReader in(bytes);
    if (in.Bytes(kSignature.size()) != kSignature) return false;
    while (in.Remaining() > 0) {
        PendingChange& change = changes_.emplace_back(PendingChange{in.U32(), in.U8(), in.U8()});
        change.toTrash = change.set & kToTrash;
        change.expunges = change.set & kExpunges;
        change.set &= ~(kToTrash | kExpunges);
        const bool hasColour = in.U8() != 0;
        if (const std::int32_t colour = in.I32(); hasColour) change.colour = colour;
        change.uids = ReadUids(in);
        change.replied = ReadUids(in);
        if (!change.toTrash) continue;
        if (change.replied.size() == 2)
            change.copiedSince = MailboxState{change.replied[0], change.replied[1]};
        change.replied.clear();
    }
    if (!in.Ok()) changes_.clear();
    return in.Ok();
}

Status PendingChanges::Save() {
    if (!loaded_) return loaded_;
    std::string bytes(kSignature);
    ByteWriter out(bytes);
    for (const PendingChange& change : changes_) {
        out.U32(change.uidValidity);
        out.U8(static_cast<std::uint8_t>(change.set | (change.toTrash ? kToTrash : 0) |
                                         (change.expunges ? kExpunges : 0)));
        out.U8(static_cast<std::uint8_t>(change.clear));
        out.U8(change.colour.has_value());
        out.I32(change.colour.value_or(0));
        WriteUids(out, change.uids);
        WriteUids(out, change.copiedSince
                           ? std::vector{change.copiedSince->uidValidity, change.copiedSince->uidNext}
                           : change.replied);
    }
    // A previous version would bring back changes that were sent long ago.
    Status saved = files_.Replace(file_, bytes, platform::Previous::Drop);
    isSaved_ = bool(saved);
    return saved;
}

Status PendingChanges::Add(PendingChange change) {
    std::ranges::sort(change.uids);
    changes_.push_back(std::move(change));
    return Save();
}

Status PendingChanges::RemoveFirst(std::size_t count) {
    if (count == 0 || changes_.empty()) return {};
    changes_.erase(changes_.begin(),
                   changes_.begin() + static_cast<std::ptrdiff_t>(std::min(count, changes_.size())));
    return Save();
}

Status PendingChanges::NoteCopying(const MailboxState& trash) {
    changes_.front().copiedSince = trash;
    return Save();
}

Status PendingChanges::Keep(std::span<const Uid> uids) {
    std::size_t kept = 0;
    for (PendingChange& change : changes_)
        if (change.toTrash || change.expunges)
            kept += std::erase_if(change.uids,
                                  [&](Uid uid) { return std::ranges::find(uids, uid) != uids.end(); });
    return kept == 0 ? Status() : Save();
}

FlagReply PendingChanges::Overlay(FlagReply reply) const {
    for (const PendingChange& change : changes_) {
        if (!std::ranges::binary_search(change.uids, reply.uid)) continue;
        reply.flags = (reply.flags | change.set) & ~change.clear;
        if (change.toTrash) reply.flags |= ImapFlag::Deleted;
        if (change.colour) reply.colour = change.colour;
    }
    return reply;
}

}
