#include "store/actions/MoveJournal.h"

#include <map>
#include <set>
#include <tuple>

#include "core/ByteReader.h"
#include "core/DataFiles.h"
#include "core/KeywordHash.h"
#include "core/Log.h"

namespace mailer {

namespace {

// A record is its id, the size of its content, their checksum and the content, filled up to whole cells of
// the enciphered file. A record without content removes the one with its id.
constexpr std::size_t kHeader = 12, kCell = 16;

std::string RecordOf(std::uint32_t id, std::string_view content) {
    std::string record;
    ByteWriter out(record);
    out.U32(id);
    out.U32(static_cast<std::uint32_t>(content.size()));
    out.U32(BufCrc32(content, BufCrc32(record)));
    out.Bytes(content);
    out.Zeros((kCell - record.size() % kCell) % kCell);
    return record;
}

// The data folder may be elsewhere when it is next used: moved, or restored from a snapshot.
std::string Encode(const MoveJournal::Move& move, const PathMacros& macros) {
    std::string content;
    ByteWriter out(content);
    for (const std::filesystem::path& path : {move.source, move.target}) {
        const std::string stored = macros.Compact(path);
        out.U32(static_cast<std::uint32_t>(stored.size()));
        out.Bytes(stored);
    }
    out.U32(move.before);
    out.U32(move.uidValidity);
    for (const MessageNumber number : move.numbers) out.I32(number);
    return content;
}

MoveJournal::Move Decode(std::string_view content, const PathMacros& macros) {
    ByteReader in(content);
    MoveJournal::Move move;
    for (std::filesystem::path* path : {&move.source, &move.target})
        *path = macros.Expand(in.Bytes(in.U32()));
    move.before = in.U32();
    move.uidValidity = in.U32();
    while (in.Ok() && in.Remaining() > 0) move.numbers.push_back(in.I32());
    return in.Ok() ? move : MoveJournal::Move();
}

}

// A move is safe without the journal too, so a full disk does not prevent it.
MoveJournal::Entry MoveJournal::Begin(const Move& move) {
    const std::lock_guard lock(mutex_);
    Status noted = Append(++lastId_, Encode(move, PathMacros(path_.parent_path())));
    if (noted) noted = file_->Sync();
    if (!noted) {
        LogError("MoveJournal", noted.error().text);
        return {};
    }
    ++entries_;
    return {*this, lastId_};
}

MoveJournal::Entry MoveJournal::Begin(const FolderHandle& source, FolderHandle& target,
                                      std::span<const MessageNumber> numbers) {
    FolderBase base = target.OpenBase();
    const auto count = base->Count();
    const auto last = count && *count > 0 ? base->NumberAt(*count - 1) : Result<MessageNumber>(0);
    if (!count || !last) return {}; // Copying will fail for the same reason.
    return Begin({source.BaseFile(),
                  target.BaseFile(),
                  {numbers.begin(), numbers.end()},
                  static_cast<std::uint32_t>(*last)});
}

void MoveJournal::Remove(std::uint32_t id) {
    const std::lock_guard lock(mutex_);
    Status removed;
    if (--entries_ > 0) {
        removed = Append(id, {});
    } else if (removed = Open(); removed) {
        end_ = 0;
        removed = file_->Resize(0);
    }
    if (!removed) LogError("MoveJournal", removed.error().text);
}

Status MoveJournal::Open() {
    if (file_) return {};
    auto file = files_.Open(path_, platform::OpenMode::Create);
    if (!file) return file.error();
    file_ = std::move(*file);
    return platform::SyncFolder(path_.parent_path());
}

// A removal is not synced. If a power cut undoes it, the next start finds nothing left to do.
Status MoveJournal::Append(std::uint32_t id, std::string_view content) {
    if (Status opened = Open(); !opened) return opened;
    const std::string record = RecordOf(id, content);
    if (Status written = file_->WriteAt(end_, record); !written) return written;
    end_ += record.size();
    return {};
}

Result<std::vector<MoveJournal::Move>> MoveJournal::ReadInterrupted() {
    const std::lock_guard lock(mutex_);
    const auto bytes = files_.Read(path_);
    if (!bytes && bytes.error().kind == ErrorKind::NotFound) return std::vector<Move>();
    if (!bytes) return bytes.error();
    const PathMacros macros(path_.parent_path());
    std::map<std::uint32_t, Move> moves;
    for (std::string_view rest = *bytes; rest.size() >= kHeader;) {
        ByteReader in(rest);
        const std::uint32_t id = in.U32(), size = in.U32();
        in.Skip(sizeof(std::uint32_t));
        const std::string_view content = in.Bytes(size);
        const std::string record = RecordOf(id, content);
        if (!in.Ok() || !rest.starts_with(record)) break; // It was being written.
        rest.remove_prefix(record.size());
        content.empty() ? void(moves.erase(id)) : void(moves[id] = Decode(content, macros));
    }
    std::vector<Move> left;
    std::string records;
    for (auto& [id, move] : moves) {
        move.id = ++lastId_;
        records += RecordOf(move.id, Encode(move, macros));
        left.push_back(std::move(move));
    }
    if (left.empty()) {
        std::error_code failure;
        std::filesystem::remove(path_, failure);
        return left;
    }
    if (Status replaced = files_.Replace(path_, records, platform::Previous::Drop); !replaced)
        return replaced.error();
    end_ = records.size();
    entries_ = static_cast<int>(left.size());
    return left;
}

Status SettleMove(const MoveJournal::Move& move, FolderHandle& source, FolderHandle& target) {
    FolderBase from = source.OpenBase(), to = target.OpenBase();
    const auto before = static_cast<MessageNumber>(move.before);
    std::vector<Ref<TMailMessage>> added;
    const Status walked =
        to->ForEach({.accept = [&](const MessageRecord& record) { return record.number > before; }},
                    [&](const MessageRow& row) {
                        added.push_back(row.Message());
                        return true;
                    });
    if (!walked || added.empty()) return walked;
    if (move.source == move.target) {
        for (const MessageNumber number : move.numbers) {
            const auto old = from->GetMessage(number);
            if (!old) return old.error().kind == ErrorKind::NotFound ? Status() : Status(old.error());
            // If the newer one was recovered without what only the index holds, both are kept.
            for (const MessageField field : {MessageField::IsOurs, MessageField::ServerId})
                if (added.front()->Get(field) != (*old)->Get(field)) return {};
        }
        const auto deleted = from->DeleteMessages(move.numbers, true);
        return deleted ? Status() : deleted.error();
    }

    using Text = std::tuple<std::uint32_t, std::uint64_t, std::string>;
    const auto textOf = [](FolderBase& base, const TMailMessage& message) -> Result<Text> {
        const MessageNumber number = message.record.number;
        const auto checksum = base->GetTextChecksum(number);
        if (!checksum) return checksum.error();
        const auto body = base->FindBody(number, TUnixMsgBase::Need::Unverified);
        if (!body) return body.error();
        return Text(*checksum, body->size, message.Get(MessageField::MessageId));
    };
    std::multiset<Text> originals;
    for (const MessageNumber number : move.numbers) {
        const auto message = from->GetMessage(number);
        if (!message && message.error().kind != ErrorKind::NotFound) return message.error();
        if (!message || !(*message)->record.Live()) continue;
        auto text = textOf(from, **message);
        if (!text) return text.error();
        originals.insert(std::move(*text));
    }
    std::vector<MessageNumber> copies;
    for (const Ref<TMailMessage>& message : added) {
        const auto text = textOf(to, *message);
        if (!text) return text.error();
        const auto original = originals.find(*text);
        if (original == originals.end()) continue;
        originals.erase(original);
        copies.push_back(message->record.number);
    }
    const auto deleted = to->DeleteMessages(copies, true);
    return deleted ? Status() : deleted.error();
}

}
