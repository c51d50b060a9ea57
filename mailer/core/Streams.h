#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/Result.h"

// Bytes come in three shapes. A ByteFile is read and written at any position, by several readers at once; an
// InputStream gives its bytes once, from the front; an OutputStream takes them. Decoders, ciphers and buffers
// are streams around other streams.
namespace mailer {

class ByteFile {
public:
    virtual ~ByteFile() = default;

    // Fills `data` from `offset` on; gives fewer bytes only at the end of the file. Safe from any thread.
    virtual Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const = 0;
    // A gap between the old end and `offset` reads as zeros. One writer at a time.
    virtual Status WriteAt(std::uint64_t offset, std::string_view bytes) = 0;
    virtual Result<std::uint64_t> Size() const = 0;
    virtual Status Resize(std::uint64_t size) = 0;
    // Comes back when everything written is on the disk.
    virtual Status Sync() = 0;

    // Exactly `size` bytes, or an error of kind Damaged when the file ends before.
    Result<std::string> ReadExactly(std::uint64_t offset, std::size_t size) const;
    // The whole file; refuses one larger than `limit`.
    Result<std::string> ReadWhole(std::uint64_t limit = std::uint64_t{1} << 31) const;
};

class InputStream {
public:
    virtual ~InputStream() = default;
    // Up to `size` bytes; 0 only at the end.
    virtual Result<std::size_t> Read(char* data, std::size_t size) = 0;
};

class OutputStream {
public:
    virtual ~OutputStream() = default;
    virtual Status Write(std::string_view bytes) = 0;
    // Says that nothing more follows, so that an encoder can write its last group. Not called by destructors.
    virtual Status Finish() { return {}; }
};

// A file in memory.
class MemoryFile final : public ByteFile {
public:
    MemoryFile() = default;
    explicit MemoryFile(std::string bytes) : bytes_(std::move(bytes)) {}

    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override;
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override;
    Result<std::uint64_t> Size() const override { return bytes_.size(); }
    Status Resize(std::uint64_t size) override;
    Status Sync() override { return {}; }

    const std::string& Bytes() const { return bytes_; }

private:
    std::string bytes_;
};

// A range of a file, read from its front. Shares the file, so that it lives as long as the stream.
class FileInput final : public InputStream {
public:
    static constexpr std::uint64_t kToEnd = UINT64_MAX;
    explicit FileInput(std::shared_ptr<const ByteFile> file, std::uint64_t offset = 0,
                       std::uint64_t length = kToEnd);

    Result<std::size_t> Read(char* data, std::size_t size) override;

private:
    std::shared_ptr<const ByteFile> file_;
    std::uint64_t offset_, end_;
};

// Bytes that the caller keeps alive.
class StringInput final : public InputStream {
public:
    explicit StringInput(std::string_view bytes) : rest_(bytes) {}
    Result<std::size_t> Read(char* data, std::size_t size) override;

private:
    std::string_view rest_;
};

// Appends to the end of a string that the caller keeps alive.
class StringOutput final : public OutputStream {
public:
    explicit StringOutput(std::string& target) : target_(target) {}
    Status Write(std::string_view bytes) override {
        target_ += bytes;
        return {};
    }

private:
    std::string& target_;
};

// Writes a file from `offset` on, in blocks: small writes are gathered. Finish() hands over the rest.
class FileOutput final : public OutputStream {
public:
    explicit FileOutput(ByteFile& file, std::uint64_t offset = 0) : file_(file), offset_(offset) {}
    Status Write(std::string_view bytes) override;
    Status Finish() override;

    std::uint64_t Position() const { return offset_ + waiting_.size(); }

private:
    static constexpr std::size_t kBlock = 65536;

    ByteFile& file_;
    std::uint64_t offset_;
    std::string waiting_;
};

// Everything that is left in the stream; refuses more than `limit` bytes.
Result<std::string> ReadAll(InputStream& input, std::uint64_t limit = std::uint64_t{1} << 31);

// Hands everything from one to the other and gives the number of bytes. Does not call Finish().
Result<std::uint64_t> CopyStream(InputStream& input, OutputStream& output);

// Takes a stream apart into lines.
class TTextReader {
public:
    // Longer lines come in pieces of this size, so that no input makes the program hold more.
    static constexpr std::size_t kMaxLine = 16 * 1024 * 1024;

    explicit TTextReader(InputStream& input) : input_(input) {}

    // The next line without its end; CR LF, LF and CR end one. False when there is none, or when reading
    // failed: then GetStatus() says why.
    bool ReadLine(std::string& line);
    // The same where only CR LF ends a line, and lone CR and LF stay in it.
    bool ReadLineCRLF(std::string& line);

    const Status& GetStatus() const { return status_; }
    // Bytes taken by the lines so far, their ends included.
    std::uint64_t Position() const { return position_; }

private:
    bool Fill();
    bool Next(std::string& line, bool onlyCrLf);

    InputStream& input_;
    Status status_;
    std::string buffer_;
    std::size_t at_ = 0;
    std::uint64_t position_ = 0;
    bool ended_ = false;
};

}
