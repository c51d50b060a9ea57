#include "imap/folders/PieceDownload.h"

#include "core/Texts.h"
#include "imap/folders/TextNames.h"
#include "net/transfer/MessageFile.h"

namespace mailer::imap {

namespace {

constexpr std::uint64_t kSmallestPiece = 4 * 1024, kLargestPiece = 8 << 20;
constexpr std::chrono::duration<double> kPieceTime(1);

std::uint64_t SizeOf(const PartStructure& structure, const std::string& section) {
    if (structure.section == section) return structure.size;
    for (const PartStructure& child : structure.children)
        if (const std::uint64_t size = SizeOf(child, section); size != 0) return size;
    return 0;
}

}

Status PieceDownload::Append(const ByteFile& piece) {
    const auto length = piece.Size();
    if (!length) return length.error();
    constexpr std::uint64_t kBlock = 256 * 1024;
    for (std::uint64_t at = 0; at < *length; at += kBlock) {
        const auto bytes = piece.ReadExactly(at, std::min(kBlock, *length - at));
        if (!bytes) return bytes.error();
        if (auto written = file_->WriteAt(size_ + at, *bytes); !written) return written;
    }
    size_ += *length;
    return {};
}

Result<bool> PieceDownload::Continue(TImapThread& connection, Uid uid, const Progress& progress) {
    if (!file_) {
        auto made = MakeMessageFile(UINT64_MAX);
        if (!made) return made.error();
        file_ = std::move(*made);
    }
    for (;;) {
        const std::string name = section_ + "<" + std::to_string(size_) + ">";
        std::string items = "UID BODY.PEEK[" + section_ + "]<" + std::to_string(size_) + "." +
                            std::to_string(nextPiece_) + ">";
        if (size_ == 0) items += section_.empty() ? " RFC822.SIZE" : " BODYSTRUCTURE";
        bool isAnswered = false, isWhole = false;
        std::shared_ptr<const ByteFile> piece;
        const auto take = [&](TImapMessage& message) {
            if (message.uid != uid) return Status();
            if (message.size != 0) total_ = message.size;
            if (message.structure) total_ = SizeOf(*message.structure, section_);
            const auto whole = message.sections.find(section_), part = message.sections.find(name);
            if (whole == message.sections.end() && part == message.sections.end()) return Status();
            isAnswered = true;
            isWhole = part == message.sections.end(); // The server ignores ranges.
            piece = isWhole ? whole->second : part->second;
            return Status();
        };
        const auto start = std::chrono::steady_clock::now();
        const Status fetched = connection.Fetch({uid}, items, take, {MakeMessageFile});
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        // Some servers refuse a range behind the end.
        const bool isRefusedEnd =
            wasShort_ && !fetched && !connection.IsBroken() && fetched.error().kind == ErrorKind::Refused;
        if (!fetched && !isRefusedEnd) {
            hasBroken_ = connection.IsBroken();
            if (hasBroken_) nextPiece_ = std::max(nextPiece_ / 4, kSmallestPiece);
            return fetched.error();
        }
        if (fetched && !isAnswered) return Error(ErrorKind::NotFound, GetLng(NamedText::ImapNotOnServer));
        if (isWhole && size_ != 0) {
            if (const Status emptied = file_->Resize(size_ = 0); !emptied) return emptied.error();
        }
        const std::uint64_t before = size_;
        if (piece)
            if (const Status appended = Append(*piece); !appended) return appended.error();
        const std::uint64_t length = size_ - before;
        // An empty piece after a full one is not the end. The server cannot read the rest now, or the message
        // has just been expunged.
        if (length == 0 && before != 0 && !wasShort_ && size_ < total_)
            return Error(ErrorKind::NotFound, GetLng(NamedText::ImapEmptyMessage));
        wasShort_ = length < nextPiece_;
        // The reported size may be an estimate, and a server may send less than it is asked for.
        if (isWhole || length == 0 || (wasShort_ && size_ >= total_ && total_ != 0)) return true;
        const double wanted = static_cast<double>(length) * (kPieceTime / std::max(time, kPieceTime / 1000));
        // A line that breaks again and again must have time for at least one piece.
        const std::uint64_t largest = hasBroken_ ? std::max(2 * length, kSmallestPiece) : kLargestPiece;
        nextPiece_ =
            std::clamp(static_cast<std::uint64_t>(wanted), kSmallestPiece, std::min(largest, kLargestPiece));
        if (!progress(size_, total_)) return false;
    }
}

}
