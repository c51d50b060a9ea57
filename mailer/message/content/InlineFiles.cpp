/*
 * Finds uuencoded blocks in a plain text and turns them into attachments, leaving the rest of the
 * text as one body. A single pass over the lines records each block as a pair of byte positions,
 * and the same text is then cut at these positions. The cut pieces are only views of the original
 * body: decoding and joining happen when someone opens and reads them.
 */
#include "message/content/InlineFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

// Further ones stay in the text.
constexpr std::size_t kMaxFiles = 100;

// The name in "begin 644 picture.jpg".
std::string NameInBeginLine(std::string_view line) {
    // An empty result means that this is no "begin" line, so one without a name does not count
    // either. The mode must be 3 to 6 octal digits, which keeps a sentence such as "begin at noon"
    // in the text.
    if (!StartsWithNoCase(line, "begin ")) return {};
    line.remove_prefix(6);
    const std::string_view mode = CutToken(line, ' ');
    const bool isMode = mode.size() >= 3 && mode.size() <= 6 &&
                        std::all_of(mode.begin(), mode.end(), [](char c) { return c >= '0' && c <= '7'; });
    return isMode ? DecodeHeaderText(Trim(line), nullptr) : std::string();
}

// The first character says how many bytes the line holds.
std::size_t BytesInLine(std::string_view line) {
    // 'M' is 77, and 77 - 32 gives 45 bytes. A space and a backquote both give 0, the latter
    // because 96 - 32 = 64 is cut to 0 by the mask.
    return line.empty() ? 0 : static_cast<std::size_t>(line[0] - ' ') & 63;
}

// Blanks at the end of the line may be lost.
bool IsDataLine(std::string_view line) {
    // Only the upper limit is tested here: 'M' allows 1 + 60 characters and 2 spare ones, 63 in
    // all. Lines that are too short are left to OpenBlock::Take.
    return line.size() <= 1 + (BytesInLine(line) + 2) / 3 * 4 + 2 &&
           std::all_of(line.begin(), line.end(), [](char c) { return c >= ' ' && c <= '`'; });
}

// A block whose "end" line has not been reached. `block.end` is the end of what can only be data, in case the
// line is missing: all of its lines are complete, and only the last one is shorter than the first.
struct OpenBlock {
    UuencodedBlock block = {};
    std::size_t bytesInFirst = 0;
    bool hasLines = false, isOver = false;

    void Take(std::string_view line, std::uint64_t lineEnd) {
        const std::size_t bytes = BytesInLine(line);
        // Counts the characters that carry data, without padding: 45 bytes need 1 + 60 characters,
        // a single byte 1 + 2.
        const bool isComplete = bytes > 0 && line.size() >= 1 + (bytes * 4 + 2) / 3;
        hasLines = true;
        // Such a line does not move the end, but the block stays open, so that an "end" further
        // down can still include it.
        if (isOver || (bytes > 0 && !isComplete)) return;
        if (bytesInFirst == 0) bytesInFirst = bytes;
        if (bytesInFirst == 0 || line.empty() || bytes > bytesInFirst) return;
        // With lines of 45, 45 and 20 bytes, the third is still taken and closes the sure data. A
        // line with count 0 does the same.
        isOver = bytes < bytesInFirst;
        block.end = lineEnd;
    }
};

class UuencodedBody final : public BodySource {
public:
    explicit UuencodedBody(BodyRef raw) : raw_(std::move(raw)) {}

    // The range starts with the "begin" line, so the decoder receives that line too.
    Result<std::unique_ptr<InputStream>> Open() const override {
        Result<std::unique_ptr<InputStream>> raw = raw_->Open();
        if (!raw) return raw;
        return std::make_unique<DecodedInput>(TransferEncoding::Uuencode, std::move(*raw));
    }
    // An estimate from full lines: 45 bytes take 61 characters and a line end of 2.
    Size GetSize() const override { return {raw_->GetSize().bytes * 45 / 63, false}; }

private:
    BodyRef raw_;
};

// Several bodies, one after the other.
class JoinedBody final : public BodySource {
public:
    explicit JoinedBody(std::vector<BodyRef> pieces) : pieces_(std::move(pieces)) {}

    Result<std::unique_ptr<InputStream>> Open() const override { return std::make_unique<Input>(pieces_); }
    Size GetSize() const override {
        // One inexact piece makes the whole sum inexact.
        Size sum{0, true};
        for (const BodyRef& piece : pieces_) {
            const Size size = piece->GetSize();
            sum = {sum.bytes + size.bytes, sum.isExact && size.isExact};
        }
        return sum;
    }

private:
    class Input final : public InputStream {
    public:
        explicit Input(std::vector<BodyRef> pieces) : pieces_(std::move(pieces)) {}

        Result<std::size_t> Read(char* data, std::size_t size) override {
            for (;;) {
                if (open_) {
                    const Result<std::size_t> read = open_->Read(data, size);
                    // Zero bytes mean the end of this piece only if some were asked for. Without
                    // the test of `size`, an empty read would skip the rest of the piece.
                    if (!read || *read > 0 || size == 0) return read;
                }
                if (next_ == pieces_.size()) return std::size_t{0};
                Result<std::unique_ptr<InputStream>> piece = pieces_[next_++]->Open();
                if (!piece) return piece.error();
                open_ = std::move(*piece);
            }
        }

    private:
        std::vector<BodyRef> pieces_;
        std::size_t next_ = 0;
        std::unique_ptr<InputStream> open_;
    };

    std::vector<BodyRef> pieces_;
};

}

std::vector<UuencodedBlock> FindUuencodedBlocks(InputStream& text, std::size_t limit, bool mayBeIndented) {
    std::vector<UuencodedBlock> blocks;
    TTextReader reader(text);
    std::optional<OpenBlock> open;
    const auto close = [&] {
        // An end of 0 marks a block without usable data, which is dropped. The limit matters after
        // the loop: a "begin" line may have completed the last allowed block and opened one more.
        if (open && open->block.end > 0 && blocks.size() < limit) blocks.push_back(std::move(open->block));
        open.reset();
    };
    std::uint64_t lineBegin = 0;
    for (std::string line; blocks.size() < limit && reader.ReadLine(line); lineBegin = reader.Position()) {
        // Must come before the test for data, which an "END" in capitals would pass.
        if (open && EqualNoCase(line, "end")) {
            if (open->hasLines) open->block.end = reader.Position();
            close();
        } else if (std::string name = NameInBeginLine(mayBeIndented ? Trim(line) : line); !name.empty()) {
            // A "begin" inside an open block ends that block at its sure data.
            close();
            open.emplace().block = {std::move(name), lineBegin, 0};
        } else if (open && IsDataLine(line)) {
            open->Take(line, reader.Position());
        } else {
            // Ordinary text, for instance any line with a lower-case letter, ends a block that has
            // no "end".
            close();
        }
    }
    close();
    return blocks;
}

std::optional<InlineFiles> FindInlineFiles(const BodyRef& text) {
    const Result<std::unique_ptr<InputStream>> input = text->Open();
    if (!input) return std::nullopt;
    const std::vector<UuencodedBlock> blocks = FindUuencodedBlocks(**input, kMaxFiles, false);
    if (blocks.empty()) return std::nullopt;

    InlineFiles found;
    const BodyRef whole = SeekableBody(text);
    std::vector<BodyRef> around;
    std::uint64_t at = 0;
    for (const UuencodedBlock& block : blocks) {
        // Blocks are in ascending order and do not overlap, so the difference cannot be negative.
        // Blocks at 100 to 400 and 500 to 900 leave the pieces 0 to 100, 400 to 500, and 900 to
        // the end.
        around.push_back(BodyWithin(whole, at, block.begin - at));
        auto file = MakeRef<TAttach>(
            std::make_shared<UuencodedBody>(BodyWithin(whole, block.begin, block.end - block.begin)),
            Origin::Received);
        file->fileName = block.name;
        file->contentType = ContentTypeOfFileName(block.name);
        found.files.push_back(std::move(file));
        at = block.end;
    }
    around.push_back(BodyWithin(whole, at, FileInput::kToEnd));
    found.text = std::make_shared<JoinedBody>(std::move(around));
    return found;
}

}
