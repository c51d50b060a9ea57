#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/Result.h"

// Byte I/O interfaces. A ByteFile offers random access and allows concurrent readers; an InputStream is read
// once, in order; an OutputStream is written in order. Decoders, ciphers and buffers wrap other streams.
namespace mailer {

class ByteFile {
public:
    virtual ~ByteFile() = default;

    // Reads at `offset` and returns the count, which is short only at the end of the file. Thread-safe.
    virtual Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const = 0;
    // A gap between the old end and `offset` reads as zeros. One writer at a time.
    virtual Status WriteAt(std::uint64_t offset, std::string_view bytes) = 0;
    virtual Result<std::uint64_t> Size() const = 0;
    virtual Status Resize(std::uint64_t size) = 0;
    // Returns when everything written is on the disk.
    virtual Status Sync() = 0;

    // Returns exactly `size` bytes, or a Damaged error if the file is too short.
    Result<std::string> ReadExactly(std::uint64_t offset, std::size_t size) const;
    // Returns the whole file, or an error if it is larger than `limit`.
    Result<std::string> ReadWhole(std::uint64_t limit = std::uint64_t{1} << 31) const;
};

class InputStream {
public:
    virtual ~InputStream() = default;
    // Reads up to `size` bytes and returns the count; 0 means the end of the stream.
    virtual Result<std::size_t> Read(char* data, std::size_t size) = 0;
};

class OutputStream {
public:
    virtual ~OutputStream() = default;
    virtual Status Write(std::string_view bytes) = 0;
    // Signals the end of the data, so that an encoder can flush. Destructors do not call it.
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

// Reads a range of a file. The stream keeps the file alive.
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

// Reads from a buffer that the caller keeps alive.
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

// Buffered writing to a file, starting at `offset`. Finish() flushes the buffer.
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

// Returns the rest of the stream, or an error if it is longer than `limit`.
Result<std::string> ReadAll(InputStream& input, std::uint64_t limit = std::uint64_t{1} << 31);

// Copies the rest of `input` and returns the number of bytes. Does not call Finish().
Result<std::uint64_t> CopyStream(InputStream& input, OutputStream& output);

// Splits a stream into lines.
class TTextReader {
public:
    // Longer lines are returned in pieces of this size, which bounds memory use.
    static constexpr std::size_t kMaxLine = 16 * 1024 * 1024;

    explicit TTextReader(InputStream& input) : input_(input) {}

    // Reads the next line without its terminator (CR LF, LF or CR). Returns false at the end of the stream
    // and on a read error; GetStatus() distinguishes the two.
    bool ReadLine(std::string& line);

    const Status& GetStatus() const { return status_; }
    // Returns the number of bytes consumed so far, including line terminators.
    std::uint64_t Position() const { return position_; }

private:
    bool Fill();

    InputStream& input_;
    Status status_;
    std::string buffer_;
    std::size_t at_ = 0;
    std::uint64_t position_ = 0;
    bool ended_ = false;
};

}
