#include "core/base/Streams.h"

#include <algorithm>
#include <cstring>

#include "core/base/TextLookup.h"
#include "core/base/TextNames.h"

namespace mailer {

Result<std::string> ByteFile::ReadExactly(std::uint64_t offset, std::size_t size) const {
    std::string bytes(size, '\0');
    const auto got = ReadAt(offset, bytes.data(), size);
    if (!got) return got.error();
    if (*got != size) return Error(ErrorKind::Damaged, GetLng(NamedText::FileEndsEarly));
    return bytes;
}

Result<std::string> ByteFile::ReadWhole(std::uint64_t limit) const {
    const auto size = Size();
    if (!size) return size.error();
    if (*size > limit) return Error(ErrorKind::Invalid, GetLng(NamedText::FileTooLargeToRead));
    std::string bytes(static_cast<std::size_t>(*size), '\0');
    const auto got = ReadAt(0, bytes.data(), bytes.size());
    if (!got) return got.error();
    bytes.resize(*got);
    return bytes;
}

Result<std::size_t> MemoryFile::ReadAt(std::uint64_t offset, char* data, std::size_t size) const {
    if (offset >= bytes_.size()) return std::size_t{0};
    const std::size_t count = std::min<std::size_t>(size, bytes_.size() - static_cast<std::size_t>(offset));
    std::memcpy(data, bytes_.data() + offset, count);
    return count;
}

Status MemoryFile::WriteAt(std::uint64_t offset, std::string_view bytes) {
    if (offset + bytes.size() > bytes_.size()) bytes_.resize(static_cast<std::size_t>(offset + bytes.size()));
    std::copy(bytes.begin(), bytes.end(), bytes_.begin() + static_cast<std::ptrdiff_t>(offset));
    return {};
}

Status MemoryFile::Resize(std::uint64_t size) {
    bytes_.resize(static_cast<std::size_t>(size));
    return {};
}

FileInput::FileInput(std::shared_ptr<const ByteFile> file, std::uint64_t offset, std::uint64_t length)
    : file_(std::move(file)), offset_(offset), end_(length > kToEnd - offset ? kToEnd : offset + length) {}

Result<std::size_t> FileInput::Read(char* data, std::size_t size) {
    const auto got =
        file_->ReadAt(offset_, data, static_cast<std::size_t>(std::min<std::uint64_t>(size, end_ - offset_)));
    if (got) offset_ += *got;
    return got;
}

Result<std::size_t> StringInput::Read(char* data, std::size_t size) {
    const std::size_t count = rest_.copy(data, size);
    rest_.remove_prefix(count);
    return count;
}

Status FileOutput::Write(std::string_view bytes) {
    waiting_ += bytes;
    return waiting_.size() < kBlock ? Status() : Finish();
}

Status FileOutput::Finish() {
    if (waiting_.empty()) return {};
    if (auto written = file_.WriteAt(offset_, waiting_); !written) return written;
    offset_ += waiting_.size();
    waiting_.clear();
    return {};
}

Result<std::string> ReadAll(InputStream& input, std::uint64_t limit) {
    std::string all;
    char block[65536];
    for (;;) {
        const auto got = input.Read(block, sizeof block);
        if (!got) return got.error();
        if (*got == 0) return all;
        if (all.size() + *got > limit) return Error(ErrorKind::Invalid, GetLng(NamedText::TooMuchData));
        all.append(block, *got);
    }
}

Result<std::uint64_t> CopyStream(InputStream& input, OutputStream& output) {
    std::uint64_t total = 0;
    char block[65536];
    for (;;) {
        const auto got = input.Read(block, sizeof block);
        if (!got) return got.error();
        if (*got == 0) return total;
        if (auto written = output.Write({block, *got}); !written) return written.error();
        total += *got;
    }
}

bool TTextReader::Fill() {
    if (ended_) return false;
    buffer_.erase(0, at_);
    at_ = 0;
    const std::size_t old = buffer_.size();
    buffer_.resize(old + 65536);
    const auto got = input_.Read(buffer_.data() + old, 65536);
    buffer_.resize(old + (got ? *got : 0));
    if (!got) status_ = got.error();
    ended_ = !got || *got == 0;
    return !ended_;
}

bool TTextReader::ReadLine(std::string& line) {
    std::size_t searched = 0;
    for (;;) {
        const std::string_view rest = std::string_view(buffer_).substr(at_);
        const std::size_t end = rest.find_first_of("\r\n", searched);
        // A CR at the very end of what is here may be followed by its LF.
        const bool open =
            end != std::string_view::npos && rest[end] == '\r' && end + 1 == rest.size() && !ended_;
        if (end != std::string_view::npos && !open) {
            const std::size_t length = rest.compare(end, 2, "\r\n") == 0 ? 2 : 1;
            line = rest.substr(0, end);
            at_ += end + length;
            position_ += end + length;
            return true;
        }
        if (rest.size() >= kMaxLine && !open) {
            line = rest;
            at_ += rest.size();
            position_ += rest.size();
            return true;
        }
        searched = open ? end : rest.size();
        if (Fill()) continue;
        if (open) continue; // the end is known now, so the CR is taken literally
        if (buffer_.size() == at_ || !status_) return false;
        line = std::string_view(buffer_).substr(at_);
        position_ += line.size();
        at_ = buffer_.size();
        return true;
    }
}

}
