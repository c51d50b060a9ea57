#include "message/content/PartWriter.h"

#include "message/content/AttachmentFiles.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderWriter.h"

namespace mailer {

namespace {

TransferEncoding ChooseEncoding(const TAttach& part, const BodyScan& scan,
                                const PartWriter::Options& options) {
    if (part.IsMessage()) // a message must not have another encoding
        return scan.Detected() == TransferEncoding::SevenBit ? TransferEncoding::SevenBit
                                                             : TransferEncoding::EightBit;
    if (options.encoding && (*options.encoding == TransferEncoding::Base64 ||
                             *options.encoding == TransferEncoding::QuotedPrintable ||
                             *options.encoding == TransferEncoding::Uuencode))
        return *options.encoding;
    return scan.Suggested(options.allowEightBit);
}

}

Result<PartWriter> PartWriter::Make(Ref<const TAttach> part, const Options& options) {
    const Result<std::unique_ptr<InputStream>> body = part->Open();
    if (!body) return body.error();
    // What came in an encoding that nothing here undoes leaves in it.
    TransferEncoding encoding = part->body->RemainingEncoding();
    if (encoding == TransferEncoding::Binary) {
        const Result<BodyScan> scan = ScanBody(**body);
        if (!scan) return scan.error();
        encoding = ChooseEncoding(*part, *scan, options);
    }
    return PartWriter(std::move(part), encoding);
}

PartWriter::PartWriter(Ref<const TAttach> part, TransferEncoding encoding)
    : part_(std::move(part)), encoding_(encoding) {
    const TAttach& attachment = *part_;
    HeaderWriter header;
    const std::string_view charset = attachment.IsText() ? std::string_view(attachment.charsetName) : "";
    header.Content("Content-Type", attachment.contentType,
                   {{{"charset", charset}, {"name", attachment.fileName}}});
    if (!attachment.contentId.empty()) header.Raw("Content-ID", "<" + attachment.contentId + ">");
    if (!attachment.contentLocation.empty()) header.Raw("Content-Location", attachment.contentLocation);
    header.Raw("Content-Transfer-Encoding", NameOf(encoding_));
    header.Content("Content-Disposition", attachment.isInline ? "inline" : "attachment",
                   {{{"filename", attachment.fileName}}});
    header_ = header.Take();
}

Status PartWriter::WriteBody(OutputStream& output) const {
    if (part_->IsMessage()) {
        LineEndWriter lines(output);
        return part_->WriteTo(lines);
    }
    const std::unique_ptr<OutputStream> encoder =
        MakeTransferEncoder(encoding_, output, {.finalLineEnd = false, .fileName = SavedNameOf(*part_)});
    const Status status = part_->WriteTo(*encoder);
    return status ? encoder->Finish() : status;
}

}
