#include "message/maker/MessageCopy.h"

#include <utility>

#include "core/Ascii.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/Lines.h"
#include "message/rfc822/LocalFiles.h"

namespace mailer {

namespace {

// Whether servers leave the bytes unchanged after a LineEndWriter.
class TravelScan final : public OutputStream {
public:
    Status Write(std::string_view bytes) override {
        for (const char c : bytes) {
            line_ = IsLineEnd(c) ? 0 : line_ + 1;
            if (line_ > BodyScan::kMaxLine) hasLongLine = true;
            if (afterCr_ != (c == '\n')) hasBareLineEnd_ = true;
            afterCr_ = c == '\r';
            if (c == '\0') hasNul = true;
            if (static_cast<unsigned char>(c) >= 128) isEightBit = true;
        }
        return {};
    }
    bool Passes() const { return !hasLongLine && !hasNul; }
    bool HasBareLineEnd() const { return hasBareLineEnd_ || afterCr_; }

    bool hasLongLine = false, hasNul = false, isEightBit = false;

private:
    std::size_t line_ = 0;
    bool afterCr_ = false, hasBareLineEnd_ = false;
};

Result<TravelScan> Scan(const TRFCMessage& message, std::uint64_t offset, std::uint64_t size) {
    TravelScan scan;
    const Result<std::uint64_t> read = CopyStream(*message.Raw(offset, size), scan);
    if (!read) return read.error();
    return scan;
}

bool IsIdentity(TransferEncoding encoding) {
    return encoding == TransferEncoding::SevenBit || encoding == TransferEncoding::EightBit ||
           encoding == TransferEncoding::Binary;
}

// These fields mean nothing to the recipient of the copy.
bool IsPrivateField(std::string_view name) {
    return IsLocalField(name) || EqualNoCase(name, "Bcc") || EqualNoCase(name, "Resent-Bcc");
}

bool HasPrivateFields(const TRFCMessagePart& part) {
    const HeaderFields fields = part.Headers();
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (IsPrivateField(fields.Name(i))) return true;
    for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
        if (HasPrivateFields(below)) return true;
    return false;
}

// These may not be encoded as a whole.
bool IsComposite(std::string_view type) {
    return type.starts_with("multipart/") || type == "message/rfc822" || type == "message/partial" ||
           type == "message/external-body";
}

}

Result<MessageCopy> MessageCopy::Make(const TRFCMessage& message, const TRFCMessagePart& part,
                                      Attachments attachments) {
    MessageCopy copy(message, part);
    if (attachments == Attachments::Drop) {
        bool isFirst = true;
        copy.KeepTexts(part, isFirst);
    }
    const Result<TravelScan> scan = Scan(message, part.Offset(), part.Size());
    if (!scan) return scan.error();
    copy.isEightBit_ = scan->isEightBit;
    if (!scan->Passes() || scan->HasBareLineEnd())
        if (Status status = copy.ChooseEncodings(part); !status) return status.error();
    copy.isUnchanged_ =
        scan->Passes() && copy.dropped_.empty() && copy.encoded_.empty() && !HasPrivateFields(part);
    return copy;
}

// Whether anything is left of the part. The first text is a text even when its sender gave it a name.
bool MessageCopy::KeepTexts(const TRFCMessagePart& part, bool& isFirst) {
    bool kept = false;
    if (part.IsMultipart()) {
        for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
            kept = KeepTexts(below, isFirst) || kept;
    } else {
        kept = !part.IsAttachment() || (isFirst && part.MediaType().starts_with("text/") &&
                                        part.ContentDisposition().Value() != "attachment");
        isFirst = false;
    }
    if (!kept) dropped_.insert(part.Index());
    return kept;
}

Status MessageCopy::ChooseEncodings(const TRFCMessagePart& part) {
    if (dropped_.contains(part.Index())) return {};
    if (part.GetPartCount() > 0) {
        for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
            if (Status status = ChooseEncodings(below); !status) return status;
        return {};
    }
    const Result<TravelScan> scan = Scan(message_, part.BodyOffset(), part.BodySize());
    if (!scan) return scan.error();
    const std::string type = part.MediaType();
    // In a binary body, a lone CR or LF is data and must not become CR LF.
    const bool hasBinaryLines = part.Encoding() == TransferEncoding::Binary && scan->HasBareLineEnd();
    if ((scan->Passes() && !hasBinaryLines) || IsComposite(type) || !CanDecode(part.Encoding())) return {};
    const bool staysReadable =
        !hasBinaryLines && type.starts_with("text/") && IsIdentity(part.Encoding()) && !scan->hasNul;
    encoded_[part.Index()] = staysReadable ? TransferEncoding::QuotedPrintable : TransferEncoding::Base64;
    return {};
}

std::string MessageCopy::GetHeader(const FieldFilter& accepts) const { return HeaderOf(part_, accepts); }

std::string MessageCopy::HeaderOf(const TRFCMessagePart& part, const FieldFilter& accepts) const {
    const bool isEmptied = dropped_.contains(part.Index());
    const auto encoding = encoded_.find(part.Index());
    const HeaderFields fields = part.Headers();
    std::string header;
    StringOutput target(header);
    LineEndWriter lines(target);
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        if (IsPrivateField(name) || (accepts && !accepts(name))) continue;
        if (isEmptied && StartsWithNoCase(name, "Content-")) continue;
        if (encoding != encoded_.end() && EqualNoCase(name, "Content-Transfer-Encoding")) continue;
        (void)lines.Write(CopyHeaderField(fields.RawField(i)));
    }
    const auto add = [&](std::string_view name, std::string_view value) {
        if (!accepts || accepts(name)) header.append(name).append(": ").append(value).append("\r\n");
    };
    if (isEmptied) add("Content-Type", "text/plain");
    if (encoding != encoded_.end()) {
        if (part.BeginsMessage() && !fields.Has("MIME-Version")) add("MIME-Version", "1.0");
        add("Content-Transfer-Encoding", NameOf(encoding->second));
    }
    if (header.empty() && part.BeginsMessage()) header = kPlaceholderField;
    return header;
}

Status MessageCopy::Write(OutputStream& output) const {
    if (!isUnchanged_) return WritePart(part_, output);
    return CopyRange(part_.Offset(), part_.Offset() + part_.Size(), output);
}

Status MessageCopy::WriteBody(OutputStream& output) const { return WriteBodyOf(part_, output); }

Status MessageCopy::WritePart(const TRFCMessagePart& part, OutputStream& output) const {
    if (Status status = output.Write(HeaderOf(part, {}) + "\r\n"); !status) return status;
    return WriteBodyOf(part, output);
}

Status MessageCopy::WriteBodyOf(const TRFCMessagePart& part, OutputStream& output) const {
    if (dropped_.contains(part.Index())) return {};
    const std::uint64_t end = part.BodyOffset() + part.BodySize();
    if (isUnchanged_) return CopyRange(part.BodyOffset(), end, output);
    if (const auto encoding = encoded_.find(part.Index()); encoding != encoded_.end()) {
        const auto encoder = MakeTransferEncoder(encoding->second, output, {.finalLineEnd = false});
        LineEndWriter lines(*encoder);
        const bool isText = encoding->second == TransferEncoding::QuotedPrintable;
        const Result<std::uint64_t> copied =
            CopyStream(*part.Body(), isText ? static_cast<OutputStream&>(lines) : *encoder);
        return copied ? encoder->Finish() : Status(copied.error());
    }
    // What is between the parts goes with the following one, above all the boundary line.
    std::uint64_t at = part.BodyOffset();
    for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart()) {
        if (!dropped_.contains(below.Index())) {
            if (Status status = CopyRange(at, below.Offset(), output); !status) return status;
            if (Status status = WritePart(below, output); !status) return status;
        }
        at = below.Offset() + below.Size();
    }
    return CopyRange(at, end, output);
}

Status MessageCopy::CopyRange(std::uint64_t from, std::uint64_t to, OutputStream& output) const {
    if (to <= from) return {};
    LineEndWriter lines(output);
    const Result<std::uint64_t> copied = CopyStream(*message_.Raw(from, to - from), lines);
    return copied ? Status() : Status(copied.error());
}

}
