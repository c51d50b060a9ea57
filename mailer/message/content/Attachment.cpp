#include "message/content/Attachment.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/File.h"
#include "crypto/TemporaryFile.h"
#include "html/text/HtmlToText.h"
#include "message/content/TextNames.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

// So many bytes, and not the rest.
class LimitedInput final : public InputStream {
public:
    LimitedInput(std::unique_ptr<InputStream> whole, std::uint64_t size)
        : whole_(std::move(whole)), rest_(size) {}

    Result<std::size_t> Read(char* data, std::size_t size) override {
        Result<std::size_t> read =
            whole_->Read(data, static_cast<std::size_t>(std::min<std::uint64_t>(size, rest_)));
        if (read) rest_ -= *read;
        return read;
    }

private:
    std::unique_ptr<InputStream> whole_;
    std::uint64_t rest_;
};

class FileBody final : public BodySource {
public:
    FileBody(std::shared_ptr<const ByteFile> file, std::uint64_t offset, std::uint64_t size)
        : file_(std::move(file)), offset_(offset), size_(size) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        return std::make_unique<FileInput>(file_, offset_, size_);
    }
    Size GetSize() const override {
        const Result<std::uint64_t> end = file_->Size();
        return {end && *end > offset_ ? std::min(size_, *end - offset_) : 0, true};
    }

private:
    std::shared_ptr<const ByteFile> file_;
    std::uint64_t offset_, size_;
};

class PathBody final : public BodySource {
public:
    explicit PathBody(std::filesystem::path path) : path_(std::move(path)) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        Result<std::unique_ptr<platform::File>> file = platform::File::Open(path_, platform::OpenMode::Read);
        if (!file) return file.error();
        return std::make_unique<FileInput>(std::move(*file));
    }
    Size GetSize() const override {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(path_, error);
        return {error ? 0 : size, true};
    }

private:
    std::filesystem::path path_;
};

// The body of a part that should hold a uuencoded file. If there is none, its header names the wrong
// encoding. A text is then returned as it is stored, so that it can be read; for a file this is an error.
class UuencodedPartInput final : public InputStream {
public:
    explicit UuencodedPartInput(const TRFCMessagePart& part)
        : input_(part.Body()),
          stored_(part.MediaType().starts_with("text/") && part.FileName().empty() ? part.RawBody()
                                                                                   : nullptr) {}

    Result<std::size_t> Read(char* data, std::size_t size) override {
        const Result<std::size_t> read = input_->Read(data, size);
        if (read && *read > 0) isEmpty_ = false;
        if (!read || *read > 0 || size == 0 || !isEmpty_) return read;
        if (!stored_) return Error(ErrorKind::Damaged, GetLng(NamedText::NoEncodedFileInPart));
        input_ = std::move(stored_);
        isEmpty_ = false;
        return input_->Read(data, size);
    }

private:
    std::unique_ptr<InputStream> input_, stored_;
    bool isEmpty_ = true;
};

class PartBody final : public BodySource {
public:
    PartBody(const TRFCMessage& message, const TRFCMessagePart& part)
        : message_(message), part_(part), encoding_(part.Encoding()) {
        if (part.IsMultipart() || part.IsMessage()) encoding_ = TransferEncoding::Binary;
    }

    Result<std::unique_ptr<InputStream>> Open() const override {
        if (encoding_ != TransferEncoding::Uuencode || part_.BodySize() == 0) return part_.Body();
        return std::make_unique<UuencodedPartInput>(part_);
    }
    Size GetSize() const override { return DecodedSize(encoding_, part_.BodySize()); }
    TransferEncoding RemainingEncoding() const override {
        return CanDecode(encoding_) ? TransferEncoding::Binary : encoding_;
    }

private:
    static Size DecodedSize(TransferEncoding encoding, std::uint64_t raw) {
        switch (encoding) {
            case TransferEncoding::Base64:
                return {(raw - raw / 38) * 3 / 4, false}; // two of 78 bytes end a line
            case TransferEncoding::Uuencode:
                return {raw * 45 / 63, false};
            case TransferEncoding::QuotedPrintable:
                return {raw, false};
            default:
                return {raw, true};
        }
    }

    TRFCMessage message_; // keeps the part
    TRFCMessagePart part_;
    TransferEncoding encoding_;
};

class InnerBody final : public BodySource {
public:
    InnerBody(BodyRef whole, std::uint64_t offset, std::uint64_t size)
        : whole_(std::move(whole)), offset_(offset), size_(size) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        Result<std::unique_ptr<InputStream>> input = whole_->OpenAt(offset_);
        if (!input) return input;
        return std::make_unique<LimitedInput>(std::move(*input), size_);
    }
    Size GetSize() const override {
        if (size_ != FileInput::kToEnd) return {size_, true};
        const Size whole = whole_->GetSize();
        return {whole.bytes - std::min(offset_, whole.bytes), whole.isExact};
    }

private:
    BodyRef whole_;
    std::uint64_t offset_, size_;
};

class BufferedBody final : public BodySource {
public:
    explicit BufferedBody(BodyRef body) : body_(std::move(body)) {}

    Result<std::unique_ptr<InputStream>> Open() const override { return body_->Open(); }
    Result<std::unique_ptr<InputStream>> OpenAt(std::uint64_t offset) const override {
        if (offset == 0) return Open();
        const std::lock_guard lock(mutex_);
        if (!decoded_) {
            Result<std::unique_ptr<InputStream>> input = Open();
            if (!input) return input;
            Result<std::shared_ptr<const ByteFile>> file = BufferStream(**input);
            if (!file) return file.error();
            decoded_ = std::move(*file);
        }
        return std::make_unique<FileInput>(decoded_, offset);
    }
    Size GetSize() const override { return body_->GetSize(); }

private:
    const BodyRef body_;
    mutable std::mutex mutex_; // Guards decoded_.
    mutable std::shared_ptr<const ByteFile> decoded_;
};

// Replaces CR LF by LF.
class LocalLines final : public OutputStream {
public:
    explicit LocalLines(OutputStream& target) : target_(target) {}

    Status Write(std::string_view bytes) override {
        std::string text = (endsWithCr_ ? "\r" : "") + std::string(bytes);
        endsWithCr_ = text.ends_with('\r');
        if (endsWithCr_) text.pop_back();
        return target_.Write(ReplaceAll(std::move(text), "\r\n", "\n"));
    }
    // Leaves the target open.
    Status Finish() override { return endsWithCr_ ? target_.Write("\r") : Status(); }

private:
    OutputStream& target_;
    bool endsWithCr_ = false; // This CR is not written yet.
};

// Returns whether the file is a script of a type other than "text/...". Some mail programs send such a file
// as "application/octet-stream", but its first line names its interpreter.
bool IsScript(const TAttach& file) {
    constexpr std::string_view kShellScripts[] = {"application/x-csh", "application/x-sh",
                                                  "application/x-shellscript"};
    if (std::ranges::count(kShellScripts, file.contentType) > 0) return true;
    if (!file.contentType.starts_with("application/")) return false;
    Result<std::unique_ptr<InputStream>> input = file.Open();
    if (!input) return false;
    LimitedInput start(std::move(*input), 2);
    return ReadAll(start).ValueOr({}) == "#!";
}

// An estimated size is shown with fewer digits.
std::uint64_t RoundReckoned(std::uint64_t size) {
    std::uint64_t unit = 1;
    for (std::uint64_t rest = size; rest > 10; rest /= 100) unit *= 10;
    return size / unit * unit;
}

enum class DefaultName { Rtf, VCard, Calendar, Html, None, Report, Headers };
constexpr auto kDefaultNames = MakeNameTable<DefaultName>({
    {"text/rtf", DefaultName::Rtf},
    {"text/x-rtf", DefaultName::Rtf},
    {"text/richtext", DefaultName::Rtf},
    {"text/x-richtext", DefaultName::Rtf},
    {"text/ms-rtf", DefaultName::Rtf},
    {"text/x-ms-rtf", DefaultName::Rtf},
    {"text/vcard", DefaultName::VCard},
    {"text/x-vcard", DefaultName::VCard},
    {"text/calendar", DefaultName::Calendar},
    {"text/html", DefaultName::Html},
    {"text/x-html", DefaultName::Html},
    {"text/enriched", DefaultName::None},
    {"message/delivery-status", DefaultName::Report},
    {"message/disposition-notification", DefaultName::Report},
    {"message/rfc822-headers", DefaultName::Headers},
    {"text/rfc822-headers", DefaultName::Headers},
});

}

Result<std::unique_ptr<InputStream>> BodySource::OpenAt(std::uint64_t offset) const {
    Result<std::unique_ptr<InputStream>> input = Open();
    if (!input) return input;
    std::array<char, 65536> skipped;
    while (offset > 0) {
        const Result<std::size_t> read =
            (*input)->Read(skipped.data(), std::min<std::uint64_t>(offset, skipped.size()));
        if (!read) return read.error();
        if (*read == 0) break;
        offset -= *read;
    }
    return input;
}

Result<std::shared_ptr<const ByteFile>> BufferStream(InputStream& input) {
    constexpr std::size_t kMaxInMemory = 1024 * 1024;
    std::string start;
    for (std::array<char, 65536> block; start.size() <= kMaxInMemory;) {
        const Result<std::size_t> read = input.Read(block.data(), block.size());
        if (!read) return read.error();
        if (*read == 0) return std::make_shared<MemoryFile>(std::move(start));
        start.append(block.data(), *read);
    }
    Result<std::shared_ptr<ByteFile>> file = crypto::WriteTemporaryFile([&](OutputStream& output) -> Status {
        if (Status status = output.Write(start); !status) return status;
        const Result<std::uint64_t> copied = CopyStream(input, output);
        return copied ? Status() : Status(copied.error());
    });
    if (!file) return file.error();
    return std::shared_ptr<const ByteFile>(std::move(*file));
}

BodyRef SeekableBody(BodyRef body) { return std::make_shared<BufferedBody>(std::move(body)); }
BodyRef BodyOfBytes(std::string bytes) { return BodyOfFile(std::make_shared<MemoryFile>(std::move(bytes))); }
BodyRef BodyOfFile(std::shared_ptr<const ByteFile> file, std::uint64_t offset, std::uint64_t size) {
    return std::make_shared<FileBody>(std::move(file), offset, size);
}
BodyRef BodyOfPath(std::filesystem::path path) { return std::make_shared<PathBody>(std::move(path)); }
BodyRef BodyOfPart(const TRFCMessage& message, const TRFCMessagePart& part) {
    return std::make_shared<PartBody>(message, part);
}
BodyRef BodyWithin(BodyRef whole, std::uint64_t offset, std::uint64_t size) {
    return std::make_shared<InnerBody>(std::move(whole), offset, size);
}

TAttach::TAttach(AttachFields fields) : AttachFields(std::move(fields)) {}
TAttach::TAttach(BodyRef itsBody, Origin itsOrigin) {
    body = std::move(itsBody);
    origin = itsOrigin;
}

Ref<TAttach> TAttach::FromFile(const std::filesystem::path& path, Origin origin) {
    Ref<TAttach> attachment = MakeRef<TAttach>(BodyOfPath(path), origin);
    attachment->fileName = path.filename().string();
    attachment->contentType = ContentTypeOfFileName(attachment->fileName);
    return attachment;
}

Result<std::unique_ptr<InputStream>> TAttach::Open() const {
    if (!body)
        return Error(ErrorKind::NotFound, FormatText(Text::ContentsOfTheAttachmentIs, OnOneLine(fileName)));
    return body->Open();
}

Status TAttach::WriteTo(OutputStream& output) const {
    const Result<std::unique_ptr<InputStream>> input = Open();
    if (!input) return input.error();
    const Result<std::uint64_t> copied = CopyStream(**input, output);
    return copied ? Status() : Status(copied.error());
}

Status TAttach::WriteFile(OutputStream& output) const {
    const TransferEncoding encoding = part ? part.Encoding() : TransferEncoding::Binary;
    const bool hasNetworkLines = encoding == TransferEncoding::SevenBit ||
                                 encoding == TransferEncoding::EightBit ||
                                 encoding == TransferEncoding::QuotedPrintable;
    const bool needsCrLf = contentType.ends_with("calendar") || contentType.ends_with("vcard");
    if (!hasNetworkLines || needsCrLf || !(IsText() || IsScript(*this))) return WriteTo(output);
    LocalLines lines(output);
    const Status status = WriteTo(lines);
    return status ? lines.Finish() : status;
}

Result<std::string> TAttach::ReadText() const {
    Result<std::unique_ptr<InputStream>> input = Open();
    if (!input) return input.error();
    LimitedInput limited(std::move(*input), kMaxText);
    const Result<std::string> raw = ReadAll(limited);
    if (!raw) return raw;
    const Charset* used = charset;
    if (!used && charsetName.empty() && IsHtml()) used = FindCharset(html::GetHtmlCharset(*raw));
    if (!NamesEncoding(used) && defaultCharset && defaultCharset->IsAsciiCompatible() && !IsValidUtf8(*raw))
        used = defaultCharset;
    return (used ? *used : DefaultCharset()).Decode(*raw);
}

Result<std::string> TAttach::ReadPlainText() const {
    Result<std::string> text = ReadText();
    if (!text || !(IsHtml() || LooksLikeHtml(*text))) return text;
    return html::HtmlToPlainText(*text);
}

std::string TAttach::GetSizeText() const {
    if (!body) return {};
    const BodySource::Size size = GetSize();
    return size.isExact ? FormatByteSize(size.bytes) : "~" + FormatByteSize(RoundReckoned(size.bytes));
}

std::string TAttach::GetDefaultName() const {
    if (const auto name = kDefaultNames.Find(contentType)) switch (*name) {
            case DefaultName::Rtf:
                return GetLng(Text::MessageTf);
            case DefaultName::VCard:
                return GetLng(Text::VcardCf);
            case DefaultName::Calendar:
                return GetLng(Text::UnnamedPartFileName) + ".ics"; // so that a calendar opens it
            case DefaultName::Html:
                return GetLng(Text::MessageTml);
            case DefaultName::Report:
                return GetLng(Text::ReportXt);
            case DefaultName::Headers:
                return GetLng(Text::HeadersXt);
            case DefaultName::None:
                return {};
        }
    if (IsText()) return GetLng(Text::PartXt);
    if (contentType.starts_with("message/")) return GetLng(Text::Sg);
    const std::string extension = ExtensionOfContentType(contentType);
    return GetLng(Text::UnnamedPartFileName) + "." + (extension.empty() ? "att" : extension);
}

bool LooksLikeHtml(std::string_view text) {
    while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
    for (std::string_view start : {"<html>", "<html ", "<x-html>", "<!doctype html"})
        if (StartsWithNoCase(text, start)) return true;
    return false;
}

}
