#include "imap/folders/UploadForm.h"

#include "message/content/AccountSendingHelp.h"
#include "message/rfc822/Tokens.h"
#include "net/transfer/MessageFile.h"
#include "store/msgbase/Sending.h"

namespace mailer::imap {

namespace {

// A stored text as a file of its own.
class BodyFile final : public ByteFile {
public:
    explicit BodyFile(StoredBody body) : body_(std::move(body)) {}

    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
        if (offset >= body_.size) return std::size_t{0};
        return body_.file->ReadAt(body_.offset + offset, data,
                                  std::min<std::uint64_t>(size, body_.size - offset));
    }
    Result<std::uint64_t> Size() const override { return body_.size; }
    Status WriteAt(std::uint64_t, std::string_view) override { return ReadOnly(); }
    Status Resize(std::uint64_t) override { return ReadOnly(); }
    Status Sync() override { return {}; }

private:
    static Error ReadOnly() { return platform::SystemError("write", EROFS); }

    const StoredBody body_;
};

// A stored copy keeps the name of an address list.
std::vector<std::string> KeepListName(std::string_view name) {
    return {QuotePhraseIfNeeded(name) + " <\"LIST\">"};
}

// Passes the file to `write` in pieces, with a carriage return before each line feed that lacks one.
Status ForEachPiece(const ByteFile& file, std::uint64_t size,
                    const std::function<Status(std::string_view)>& write) {
    constexpr std::uint64_t kBlock = 256 * 1024;
    char last = 0;
    for (std::uint64_t offset = 0; offset < size; offset += kBlock) {
        const auto block = file.ReadExactly(offset, std::min(kBlock, size - offset));
        if (!block) return block.error();
        const std::string_view bytes = *block;
        std::size_t start = 0;
        for (std::size_t at = 0; (at = bytes.find('\n', at)) != bytes.npos; ++at) {
            if ((at == 0 ? last : bytes[at - 1]) == '\r') continue;
            if (auto written = write(bytes.substr(start, at - start)); !written) return written;
            if (auto written = write("\r"); !written) return written;
            start = at;
        }
        if (auto written = write(bytes.substr(start)); !written) return written;
        last = bytes.back();
    }
    return {};
}

}

Result<std::shared_ptr<const ByteFile>> ReadForUpload(FolderHandle& folder, MessageNumber number,
                                                      const TransferContext& context) {
    FolderBase base = folder.OpenBase();
    auto body = base->FindBody(number);
    if (!body) return body.error();
    const std::shared_ptr<const ByteFile> stored = std::make_shared<BodyFile>(std::move(*body));
    const auto parsed = ParseRFCMessage(stored);
    if (!parsed) return parsed.error();
    if (!NamesLocalFiles(*parsed)) return stored;

    const auto file = MakeMessageFile(UINT64_MAX);
    if (!file) return file.error();
    FileOutput output(**file);
    const AccountSendingHelp help({folder.Account().GetAttachmentDir()}, context.dataFolder, KeepListName);
    const auto form = WriteSendableForm(base.base, number, help, output, {.writeBcc = true});
    if (!form) return form.error();
    if (auto finished = output.Finish(); !finished) return finished.error();
    return std::shared_ptr<const ByteFile>(*file);
}

Result<std::shared_ptr<const ByteFile>> WithNetworkLineEnds(std::shared_ptr<const ByteFile> file) {
    const auto size = file->Size();
    if (!size) return size.error();
    std::uint64_t correctedSize = 0;
    Status done = ForEachPiece(*file, *size, [&](std::string_view piece) {
        correctedSize += piece.size();
        return Status();
    });
    if (!done) return done.error();
    if (correctedSize == *size) return file;

    const auto corrected = MakeMessageFile(correctedSize);
    if (!corrected) return corrected.error();
    FileOutput output(**corrected);
    done = ForEachPiece(*file, *size, [&](std::string_view piece) { return output.Write(piece); });
    if (done) done = output.Finish();
    if (!done) return done.error();
    return std::shared_ptr<const ByteFile>(*corrected);
}

}
