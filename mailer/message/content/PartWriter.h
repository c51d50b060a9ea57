#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/TransferCoders.h"
#include "message/content/Attachment.h"

namespace mailer {

// Writes an attachment as a part of a new message.
//
//     Result<PartWriter> part = PartWriter::Make(attachment, {.allowEightBit = account.AllowsEightBit()});
//     output.Write(part->Header() + "\r\n");
//     part->WriteBody(output);
class PartWriter {
public:
    struct Options {
        bool allowEightBit = false;
        std::optional<TransferEncoding> encoding; // If unset, it is chosen from the body.
    };
    // Scans the body to choose its encoding. Returns an error if the body cannot be read.
    static Result<PartWriter> Make(Ref<const TAttach> part, const Options& options);
    static Result<PartWriter> Make(Ref<const TAttach> part) { return Make(std::move(part), Options()); }

    // Returns the part's fields, each with its line end.
    const std::string& Header() const { return header_; }
    TransferEncoding Encoding() const { return encoding_; }
    // Adds no line end of its own; the boundary line that follows starts with one.
    Status WriteBody(OutputStream& output) const;

private:
    PartWriter(Ref<const TAttach> part, TransferEncoding encoding);

    Ref<const TAttach> part_;
    TransferEncoding encoding_;
    std::string header_;
};

}
