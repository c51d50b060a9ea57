#include "message/rfc822/MessageParser.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "core/Ascii.h"
#include "message/rfc822/ContentField.h"
#include "message/rfc822/Lines.h"
#include "message/rfc822/Message.h"

namespace mailer {

namespace {

// A piece of the file in memory, which moves forward over it.
class Window {
public:
    Window(const ByteFile& file, std::uint64_t base, std::uint64_t size)
        : file_(file), base_(base), size_(size) {}

    // Makes `count` bytes from `offset` on readable, or as many as there are. Bytes that were readable from
    // `offset` on stay so.
    Status Show(std::uint64_t offset, std::size_t count) {
        const auto wanted = static_cast<std::size_t>(std::min<std::uint64_t>(count, size_ - offset));
        if (offset >= start_ && offset + wanted <= start_ + filled_) return {};
        const std::size_t room =
            static_cast<std::size_t>(std::min<std::uint64_t>(std::max(wanted, kUsual), size_ - offset));
        std::size_t kept = 0;
        const char* from = nullptr;
        if (offset >= start_ && offset < start_ + filled_) {
            from = bytes_.get() + (offset - start_);
            kept = static_cast<std::size_t>(start_ + filled_ - offset);
        }
        if (room > capacity_) {
            auto larger = std::make_unique_for_overwrite<char[]>(room);
            if (kept) std::memcpy(larger.get(), from, kept);
            bytes_ = std::move(larger);
            capacity_ = room;
        } else if (kept) {
            std::memmove(bytes_.get(), from, kept);
        }
        start_ = offset;
        filled_ = kept;
        while (filled_ < room) {
            const Result<std::size_t> got =
                file_.ReadAt(base_ + start_ + filled_, bytes_.get() + filled_, room - filled_);
            if (!got) return got.error();
            if (*got == 0) { // the file is shorter than it said
                size_ = start_ + filled_;
                break;
            }
            filled_ += *got;
        }
        return {};
    }

    // Returns the bytes in memory from `offset` on.
    std::string_view From(std::uint64_t offset) const {
        return offset < start_ || offset > start_ + filled_
                   ? std::string_view()
                   : std::string_view(bytes_.get(), filled_)
                         .substr(static_cast<std::size_t>(offset - start_));
    }
    std::uint64_t End() const { return start_ + filled_; }
    std::uint64_t Size() const { return size_; }
    bool AtEnd() const { return End() >= size_; }

private:
    static constexpr std::size_t kUsual = 256 * 1024;

    const ByteFile& file_;
    std::uint64_t base_, size_;
    std::unique_ptr<char[]> bytes_;
    std::size_t capacity_ = 0, filled_ = 0;
    std::uint64_t start_ = 0;
};

class Parser {
public:
    explicit Parser(ParsedMessage& message)
        : message_(message), window_(*message.file, message.base, message.size) {
        header_.SetBoundaryTest([this](std::string_view line) {
            // The line may be cut where the block's bytes end, but not where the window does.
            const std::string_view shown = window_.From(at_);
            return MatchBoundary(shown.substr(static_cast<std::size_t>(line.data() - shown.data())))
                .has_value();
        });
    }

    Status Run() {
        Status status = OpenPart(0);
        while (status && !boundaries_.empty()) {
            const Result<std::optional<Delimiter>> found = NextDelimiter();
            if (!found) return found.error();
            if (!*found) break;
            const Delimiter& delimiter = **found;
            const std::uint32_t multipart = boundaries_[delimiter.level].part;
            CloseBelow(multipart, delimiter.textEnd);
            boundaries_.resize(delimiter.level + (delimiter.closing ? 0 : 1));
            if (delimiter.closing) continue;
            if (message_.parts.size() >= TRFCMessage::kMaxParts) break;
            status = OpenPart(multipart);
        }
        if (!status) return status;
        message_.size = window_.Size();
        CloseBelow(kNoPart, message_.size);
        for (PartRecord& part : message_.parts) Settle(part);
        InheritCharsets();
        return {};
    }

private:
    static constexpr std::uint32_t kNoPart = UINT32_MAX;
    // What may follow a boundary on its line: two hyphens, spaces and the line end.
    static constexpr std::size_t kBoundaryTail = 256;
    static constexpr std::size_t kMaxCharsetName = 100;

    struct Boundary {
        std::string text;
        std::uint32_t part = 0;
        bool isDigest = false;
    };
    struct Match {
        std::size_t level;
        bool closing;
        std::size_t size; // of the line; for a closing one without its line end
    };
    struct Delimiter {
        std::size_t level;
        bool closing;
        std::uint64_t textEnd; // of the text before it
    };

    // Reads the header of the part that begins at at_. When the part is a message, its root is a part too,
    // and so on. Leaves at_ at the text.
    Status OpenPart(std::uint32_t parent) {
        for (;; parent = open_) {
            const std::size_t depth = message_.parts.empty() ? 0 : message_.parts[parent].depth + 1u;
            const bool isRoot = message_.parts.empty() || message_.parts[parent].kind == PartKind::Message;
            open_ = static_cast<std::uint32_t>(message_.parts.size());
            PartRecord part;
            part.parent = parent;
            part.depth = static_cast<std::uint8_t>(depth);
            part.inDigest = !isRoot && boundaries_.back().isDigest;
            if (isRoot)
                if (Status status = SkipEmptyLines(); !status) return status;
            part.offset = at_;
            if (Status status = ReadHeader(part); !status) return status;
            part.body = at_;
            const ContentField type(message_.FieldsOf(part).Raw("Content-Type"));
            part.charset = type["charset"].substr(0, kMaxCharsetName);
            if (depth < TRFCMessage::kMaxDepth && message_.parts.size() + 1 < TRFCMessage::kMaxParts)
                LookInside(part, type);
            message_.parts.push_back(part);
            if (part.kind != PartKind::Message) return {};
        }
    }

    void LookInside(PartRecord& part, const ContentField& type) {
        const HeaderFields fields = message_.FieldsOf(part);
        if (type.Value().starts_with("multipart/")) {
            std::string boundary = type["boundary"];
            while (!boundary.empty() && IsSpace(boundary.back())) boundary.pop_back();
            part.lostParts = boundary.empty() || boundary.size() > TRFCMessage::kMaxBoundary;
            if (part.lostParts) return;
            part.kind = PartKind::Multipart;
            boundaries_.push_back({std::move(boundary), open_, type.Value() == "multipart/digest"});
        } else if (type.Value() == "message/rfc822" || type.Value() == "message/global" ||
                   type.Value() == "message/news" || (part.inDigest && type.Value().empty())) {
            // Only a body without a transfer encoding can be parsed in place.
            const TransferEncoding encoding = TransferEncodingOf(fields.Raw("Content-Transfer-Encoding"));
            if (encoding <= TransferEncoding::Binary) part.kind = PartKind::Message;
        }
    }

    Status SkipEmptyLines() {
        for (;;) {
            if (Status status = window_.Show(at_, 1); !status) return status;
            const std::string_view rest = window_.From(at_);
            const std::size_t text = rest.find_first_not_of("\r\n");
            at_ += std::min(text, rest.size());
            if (text != std::string_view::npos || window_.AtEnd()) return {};
        }
    }

    Status ReadHeader(PartRecord& part) {
        std::string_view bytes;
        bool isWhole = false;
        for (std::size_t wanted = 16 * 1024;; wanted *= 4) {
            if (Status status = window_.Show(at_, wanted + BoundaryReach()); !status) return status;
            bytes = window_.From(at_).substr(0, wanted);
            isWhole = header_.Read(bytes) || bytes.size() < wanted;
            if (isWhole || wanted >= HeaderBlock::kMaxSize) break;
        }
        KeepFields(part, bytes.substr(0, header_.Size()));
        at_ += header_.Size();
        return isWhole ? Status() : SkipHeaderRest();
    }

    void KeepFields(PartRecord& part, std::string_view bytes) {
        part.firstField = static_cast<std::uint32_t>(message_.fields.size());
        if (message_.headerBytes.size() + bytes.size() > TRFCMessage::kMaxHeaderBytes) return;
        part.headerStart = static_cast<std::uint32_t>(message_.headerBytes.size());
        part.headerSize = static_cast<std::uint32_t>(bytes.size());
        message_.headerBytes += bytes;
        message_.fields.insert(message_.fields.end(), header_.Positions().begin(), header_.Positions().end());
        part.fieldCount = static_cast<std::uint32_t>(header_.Positions().size());
    }

    // Moves to the end of a header block that is too long to be kept whole.
    Status SkipHeaderRest() {
        for (bool lineBegins = false;;) {
            if (Status status = window_.Show(at_, 2); !status) return status;
            const std::string_view bytes = window_.From(at_);
            if (bytes.empty()) return {};
            LineFinder lines(bytes);
            for (std::size_t from = 0; from < bytes.size();) {
                const LineFinder::Line line = lines.At(from);
                if (lineBegins && line.end == from) {
                    at_ += line.next;
                    return {};
                }
                if (lineBegins && bytes.substr(from).starts_with("--") && MatchBoundary(bytes.substr(from))) {
                    at_ += from;
                    return {};
                }
                lineBegins = line.next > line.end;
                from = line.next;
            }
            at_ += bytes.size();
        }
    }

    // So much must be in memory from the start of a line on to compare it with every boundary.
    std::size_t BoundaryReach() const {
        std::size_t reach = kBoundaryTail;
        for (const Boundary& boundary : boundaries_)
            reach = std::max(reach, boundary.text.size() + kBoundaryTail);
        return reach;
    }

    // `line` begins with two hyphens at the start of a line.
    std::optional<Match> MatchBoundary(std::string_view line) const {
        for (std::size_t level = boundaries_.size(); level-- > 0;) {
            const std::string& text = boundaries_[level].text;
            if (line.compare(2, text.size(), text) != 0) continue;
            std::size_t at = 2 + text.size();
            const bool closing = line.substr(at, 2) == "--";
            if (closing) at += 2;
            while (at < line.size() && IsBlank(line[at])) ++at;
            if (at == line.size()) return Match{level, closing, at};
            // The line end after a closing boundary may belong to a boundary line that follows at once.
            if (IsLineEnd(line[at]))
                return Match{level, closing, closing ? at : LineFinder(line.substr(0, at + 4)).At(at).next};
        }
        return std::nullopt;
    }

    // Moves past the next boundary line of an open multipart.
    Result<std::optional<Delimiter>> NextDelimiter() {
        const std::size_t reach = BoundaryReach();
        for (const std::uint64_t textStart = at_;;) {
            const std::uint64_t from = at_ - std::min<std::uint64_t>(2, at_ - textStart);
            if (Status status = window_.Show(from, reach + 3); !status) return status.error();
            const std::string_view bytes = window_.From(from);
            const std::size_t limit = window_.AtEnd() ? bytes.size() : bytes.size() - reach;
            auto at = static_cast<std::size_t>(at_ - from);
            while (at < limit) {
                const void* hyphen = std::memchr(bytes.data() + at, '-', limit - at);
                if (!hyphen) break;
                at = static_cast<std::size_t>(static_cast<const char*>(hyphen) - bytes.data());
                if (from + at == textStart || IsLineEnd(bytes[at - 1])) {
                    const std::string_view line = bytes.substr(at);
                    const std::optional<Match> match =
                        line.starts_with("--") ? MatchBoundary(line) : std::nullopt;
                    if (match) {
                        at_ = from + at + match->size;
                        return std::optional(
                            Delimiter{match->level, match->closing, from + TextEnd(bytes.substr(0, at))});
                    }
                }
                while (at < limit && bytes[at] == '-') ++at;
            }
            if (window_.AtEnd()) return std::optional<Delimiter>();
            at_ = from + limit;
        }
    }

    // Without the line end that belongs to the boundary line after it.
    static std::size_t TextEnd(std::string_view text) {
        if (text.ends_with("\r\n")) return text.size() - 2;
        return text.empty() ? 0 : text.size() - 1;
    }

    // Ends all open parts inside of a multipart; all parts for kNoPart.
    void CloseBelow(std::uint32_t multipart, std::uint64_t end) {
        while (open_ != multipart) {
            PartRecord& part = message_.parts[open_];
            part.end = end;
            part.next = static_cast<std::uint32_t>(message_.parts.size());
            const bool isNothing = open_ > 0 && part.offset >= end; // two boundary lines in a row
            const std::uint32_t index = std::exchange(open_, open_ == 0 ? kNoPart : part.parent);
            // In a digest there is a message below it, which goes too.
            if (isNothing && message_.parts[open_].kind == PartKind::Multipart) message_.parts.resize(index);
        }
    }

    // A part that ends where its header does would overlap the line end before the boundary.
    void Settle(PartRecord& part) const {
        part.end = std::min(part.end, message_.parts[part.parent].end);
        part.offset = std::min(part.offset, part.end);
        part.body = std::min(part.body, part.end);
        const auto index = static_cast<std::uint32_t>(&part - message_.parts.data());
        if (part.kind == PartKind::Multipart && part.next == index + 1) {
            part.kind = PartKind::Leaf;
            part.lostParts = true;
        }
    }

    // Goes backwards, so that the parts inside a multipart are complete before it.
    void InheritCharsets() {
        std::vector<PartRecord>& parts = message_.parts;
        for (std::size_t i = parts.size(); i-- > 0;) {
            if (parts[i].kind != PartKind::Multipart) continue;
            for (std::size_t at = i + 1; at < parts[i].next && parts[i].charset.empty(); at = parts[at].next)
                parts[i].charset = parts[at].charset;
        }
    }

    ParsedMessage& message_;
    Window window_;
    HeaderBlock header_;
    std::vector<Boundary> boundaries_; // of the open multiparts, the innermost last
    std::uint32_t open_ = 0;           // the innermost open part
    std::uint64_t at_ = 0;
};

}

Result<std::shared_ptr<const ParsedMessage>> ParseParts(std::shared_ptr<const ByteFile> file,
                                                        std::uint64_t offset, std::uint64_t size) {
    const Result<std::uint64_t> fileSize = file->Size();
    if (!fileSize) return fileSize.error();
    auto message = std::make_shared<ParsedMessage>();
    message->file = std::move(file);
    message->base = std::min(offset, *fileSize);
    message->size = std::min(size, *fileSize - message->base);
    if (Status status = Parser(*message).Run(); !status) return status.error();
    return std::shared_ptr<const ParsedMessage>(std::move(message));
}

}
