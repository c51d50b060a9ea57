#include "message/content/SplitMessage.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "message/content/TextNames.h"
#include "message/rfc822/HeaderWriter.h"

namespace mailer {

namespace {

// Fields that belong to the message inside; the pieces have their own.
bool IsInnerField(std::string_view name) {
    for (std::string_view inner : {"Subject", "Message-ID", "Encrypted", "MIME-Version"})
        if (EqualNoCase(name, inner)) return true;
    return StartsWithNoCase(name, "Content-");
}

std::string FieldsOf(const HeaderFields& fields, bool inner) {
    std::string text;
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (IsInnerField(fields.Name(i)) == inner) {
            text += fields.RawField(i);
            if (!text.ends_with('\n')) text += "\r\n";
        }
    return text;
}

struct Range {
    std::uint64_t offset, size;
};

// Ranges of whole lines. None ends with an empty line, which servers add and take away.
Result<std::vector<Range>> CutAtLines(const TRFCMessage& message, std::uint64_t room) {
    std::vector<Range> ranges;
    const std::unique_ptr<InputStream> input = message.Raw();
    TTextReader reader(*input);
    std::uint64_t begin = 0, end = 0; // of the piece so far, as far as it may be cut
    for (std::string line; reader.ReadLine(line);) {
        if (reader.Position() - begin > room && end > begin) {
            ranges.push_back({begin, end - begin});
            begin = end;
        }
        if (!line.empty()) end = reader.Position();
    }
    if (!reader.GetStatus()) return reader.GetStatus().error();
    ranges.push_back({begin, message.Size() - begin});
    return ranges;
}

int NumberOf(const std::string& text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return std::max(number, 0);
}

// Passes on everything but an empty line at the very end, which a server on the way may have added.
class SeamWriter final : public OutputStream {
public:
    explicit SeamWriter(OutputStream& target) : target_(target) {}

    Status Write(std::string_view bytes) override {
        held_ += bytes;
        const std::size_t ready = held_.size() - std::min<std::size_t>(held_.size(), 4);
        const Status status = target_.Write(std::string_view(held_).substr(0, ready));
        held_.erase(0, ready);
        return status;
    }
    Status Finish() override {
        if (held_ == "\r\n\r\n") held_.resize(2);
        return target_.Write(held_);
    }

private:
    OutputStream& target_;
    std::string held_;
};

}

Status MessagePiece::WriteTo(OutputStream& output) const {
    if (Status status = output.Write(header); !status) return status;
    const Result<std::uint64_t> copied = CopyStream(*message.Raw(offset, size), output);
    if (!copied) return copied.error();
    return *copied == size ? Status()
                           : Status(Error(ErrorKind::Damaged, GetLng(NamedText::MessageEndsTooEarly)));
}

Result<std::vector<MessagePiece>> SplitMessage(const TRFCMessage& message, std::uint64_t limit) {
    if (message.Size() <= limit) return std::vector<MessagePiece>{{{}, message, 0, message.Size()}};
    const HeaderFields fields = message.Headers();
    const std::string outer = FieldsOf(fields, false);
    const std::string subject(fields.Raw("Subject"));
    std::string messageId = fields.MessageId();
    messageId = messageId.size() > 2 ? messageId.substr(1, messageId.size() - 2) : "velora.invalid";
    std::string id = "split@" + HexOfBytes(crypto::RandomBytes(8)) + "." + messageId;
    std::erase_if(id, [](char c) { return c == '"' || c == '\\' || static_cast<unsigned char>(c) <= ' '; });

    const std::uint64_t overhead = outer.size() + 2 * id.size() + subject.size() + 250;
    const Result<std::vector<Range>> ranges = CutAtLines(message, limit > overhead ? limit - overhead : 0);
    if (!ranges) return ranges.error();
    std::vector<MessagePiece> pieces;
    for (const Range& range : *ranges) {
        const std::string number = std::to_string(pieces.size() + 1), total = std::to_string(ranges->size());
        HeaderWriter header;
        header.Raw("Subject", subject + " (part " + number + " of " + total + ")");
        header.Raw("Message-ID", "<p" + number + "." + id.substr(0, id.find('@')) + id.substr(6) + ">");
        header.Raw("MIME-Version", "1.0");
        header.Raw("Content-Type",
                   "message/partial; id=\"" + id + "\"; number=" + number + "; total=" + total);
        pieces.push_back({outer + header.Take() + "\r\n", message, range.offset, range.size});
    }
    return pieces;
}

std::optional<PieceInfo> PieceInfoOf(const TRFCMessage& message) {
    if (message.Root().MediaType() != "message/partial") return std::nullopt;
    const ContentField type = message.Root().ContentType();
    return PieceInfo{type["id"], std::max(1, NumberOf(type["number"])), NumberOf(type["total"])};
}

Status JoinMessages(const std::vector<TRFCMessage>& pieces, OutputStream& output) {
    std::map<int, TRFCMessage> inOrder; // of several with the same number the first counts
    int total = 0;
    std::string id;
    for (const TRFCMessage& piece : pieces) {
        const std::optional<PieceInfo> info = PieceInfoOf(piece);
        if (!info || (!inOrder.empty() && !EqualNoCase(info->id, id)))
            return Error(ErrorKind::Invalid, GetLng(NamedText::NotPiecesOfOneMessage));
        id = info->id;
        if (total == 0) total = info->total;
        inOrder.emplace(info->number, piece);
    }
    if (total == 0 || inOrder.size() < static_cast<std::size_t>(total) || !inOrder.contains(total))
        return Error(ErrorKind::NotFound, GetLng(NamedText::PiecesMissing));

    int number = 0;
    for (const auto& [place, piece] : inOrder) {
        if (place != ++number) return Error(ErrorKind::NotFound, GetLng(NamedText::PiecesMissing));
        if (place > total) break;
        std::uint64_t begin = piece.Root().BodyOffset();
        if (place == 1) {
            const std::uint64_t size =
                std::min<std::uint64_t>(piece.Root().BodySize(), HeaderBlock::kMaxSize);
            const Result<std::string> text = ReadAll(*piece.Raw(begin, size));
            if (!text) return text.error();
            HeaderBlock inner;
            inner.Read(*text);
            begin += inner.Size();
            const std::string header = FieldsOf(piece.Headers(), false) + FieldsOf(inner.Fields(), true);
            if (Status status = output.Write(header + "\r\n"); !status) return status;
        }
        SeamWriter seam(output);
        OutputStream& target = place < total ? static_cast<OutputStream&>(seam) : output;
        const Result<std::uint64_t> copied = CopyStream(*piece.Raw(begin), target);
        if (!copied) return copied.error();
        if (place < total)
            if (Status status = seam.Finish(); !status) return status;
    }
    return {};
}

}
