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
        std::optional<TransferEncoding> encoding; // unset: what the body needs to arrive unchanged
    };
    // Reads the body once to see how it can travel. An error when it can't be read: a message is never sent
    // without it.
    static Result<PartWriter> Make(Ref<const TAttach> part, const Options& options);
    static Result<PartWriter> Make(Ref<const TAttach> part) { return Make(std::move(part), Options()); }

    // Its fields, each with its line end.
    const std::string& Header() const { return header_; }
    TransferEncoding Encoding() const { return encoding_; }
    // Ends with a line end, or without one when the body has none: the boundary line brings its own.
    Status WriteBody(OutputStream& output) const;

private:
    PartWriter(Ref<const TAttach> part, TransferEncoding encoding);

    Ref<const TAttach> part_;
    TransferEncoding encoding_;
    std::string header_;
};

}
