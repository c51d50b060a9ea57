/*
 * Carries bytes between kvx streams and the program's own files and streams. FileStream shows a
 * ByteFile as a kvx::IStream with a position of its own. PluginInput and PluginOutput go the other
 * way and wrap a stream that a plug-in supplies, and ReadRest and WriteAll are built on them.
 * Failures become result codes towards the plug-in and one fixed text towards the program.
 */
#include "plugins/library/Streams.h"

#include <algorithm>

#include "core/Texts.h"
#include "plugins/library/TextNames.h"

namespace mailer::plugins {

namespace {

// The stream interface counts in 32 bits, so longer transfers are cut into pieces. 3 GiB are
// written as three pieces of 1 GiB.
constexpr std::size_t kMaxPiece = 1 << 30;

Error StreamFailed() { return Error(GetLng(NamedText::PluginStreamFailed)); }

class FileStream final : public Implements<kvx::IStream> {
public:
    // `writable` is the same file or null.
    FileStream(std::shared_ptr<const ByteFile> file, ByteFile* writable, std::uint64_t position = 0)
        : file_(std::move(file)), writable_(writable), position_(position) {}

    Code Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
        if (read) *read = 0;
        // A count below `size` still gives kOk, and the caller sees it in `read`.
        const Result<std::size_t> count = file_->ReadAt(position_, static_cast<char*>(buffer), size);
        if (!count) return kvx::kFail;
        position_ += *count;
        if (read) *read = std::uint32_t(*count);
        return kvx::kOk;
    }

    Code Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
        if (written) *written = 0;
        if (!writable_) return kvx::kAccessDenied;
        return Guard([&] {
            // The position moves only after a successful write, and `written` stays 0 otherwise.
            if (!writable_->WriteAt(position_, {static_cast<const char*>(data), size})) return kvx::kFail;
            position_ += size;
            if (written) *written = size;
            return kvx::kOk;
        });
    }

    Code Seek(std::int64_t distance, std::uint32_t origin, std::uint64_t* position) override {
        const Result<std::uint64_t> size = file_->Size();
        if (!size) return kvx::kFail;
        // An origin above kFromEnd counts from 0 here and is refused below.
        const std::uint64_t from = origin == kvx::kFromEnd       ? *size
                                   : origin == kvx::kFromCurrent ? position_
                                                                 : 0;
        // The sum wraps as unsigned. From 10, a distance of -4 gives 6. A distance of -20 gives a
        // number that reads as -10 when signed, and is refused. A place behind the end is
        // accepted.
        const std::uint64_t to = from + std::uint64_t(distance);
        if (origin > kvx::kFromEnd || std::int64_t(to) < 0) return kvx::kInvalidArgument;
        position_ = to;
        if (position) *position = to;
        return kvx::kOk;
    }

    Code SetSize(std::uint64_t size) override {
        // The position stays where it is, even if the file becomes shorter than that.
        return writable_ ? Guard([&] { return CodeOf(writable_->Resize(size)); }) : kvx::kAccessDenied;
    }

    Code CopyTo(kvx::IStream* target, std::uint64_t count, std::uint64_t* read,
                std::uint64_t* written) override {
        return Guard([&] {
            // The copy reads through an input of its own, so position_ moves only once the whole
            // copy has succeeded. After a failure both counts are 0.
            FileInput input(file_, position_, count);
            PluginOutput output(target);
            const Result<std::uint64_t> copied = CopyStream(input, output);
            for (std::uint64_t* out : {read, written})
                if (out) *out = copied ? *copied : 0;
            if (copied) position_ += *copied;
            return CodeOf(copied);
        });
    }

    // Write and SetSize go straight to the file, so nothing is held back for this call.
    Code Commit(std::uint32_t) override { return kvx::kOk; }
    Code Revert() override { return kvx::kNotImplemented; }
    Code LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return kvx::kNotImplemented; }
    Code UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return kvx::kNotImplemented; }

    Code Stat(kvx::StreamStatus* status, std::uint32_t) override {
        constexpr std::uint32_t kStreamType = 2;
        const Result<std::uint64_t> size = file_->Size();
        if (!status || !size) return status ? kvx::kFail : kvx::kInvalidArgument;
        *status = {.type = kStreamType, .size = *size};
        return kvx::kOk;
    }

    Code Clone(kvx::IStream** copy) override {
        // The copy shares the file and starts at the same place, but the two positions then move
        // independently.
        return Give(copy, [&] { return MakeObject<FileStream>(file_, writable_, position_); });
    }

private:
    const std::shared_ptr<const ByteFile> file_;
    // Valid as long as file_ is, since both are the same object. Null makes the stream read-only.
    ByteFile* const writable_;
    std::uint64_t position_;
};

}

Held<kvx::IStream> ReadingStream(std::shared_ptr<const ByteFile> file) {
    return MakeObject<FileStream>(std::move(file), nullptr);
}

Held<kvx::IStream> WritingStream(std::shared_ptr<ByteFile> file) {
    // The file goes in twice, as the owner and as the right to write.
    return MakeObject<FileStream>(file, file.get());
}

Result<std::size_t> PluginInput::Read(char* data, std::size_t size) {
    std::uint32_t read = 0;
    // A plug-in that claims more bytes than it was offered room for is treated as failed, so
    // callers can rely on the count.
    if (!stream_ || stream_->Read(data, std::uint32_t(std::min(size, kMaxPiece)), &read) < 0 || read > size)
        return StreamFailed();
    return std::size_t{read};
}

Status PluginOutput::Write(std::string_view bytes) {
    if (!stream_) return StreamFailed();
    // Empty input succeeds without a call to the stream. A piece counts only if it was written
    // whole, so removing `written` bytes moves exactly to the next piece.
    for (std::uint32_t written = 0; !bytes.empty(); bytes.remove_prefix(written)) {
        const auto size = std::uint32_t(std::min(bytes.size(), kMaxPiece));
        if (stream_->Write(bytes.data(), size, &written) < 0 || written != size) return StreamFailed();
    }
    return {};
}

Result<std::string> ReadRest(kvx::ISequentialStream* stream) {
    PluginInput input(stream);
    return ReadAll(input);
}

Code WriteAll(kvx::ISequentialStream* stream, std::string_view bytes) {
    return CodeOf(PluginOutput(stream).Write(bytes));
}

Code WriteAll(kvx::ISequentialStream* stream, InputStream& input) {
    PluginOutput output(stream);
    return CodeOf(CopyStream(input, output));
}

}
