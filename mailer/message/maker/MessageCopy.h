#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/TransferCoders.h"
#include "message/rfc822/Message.h"

namespace mailer {

// Copies a stored message, or one of its parts, into a new message.
//
// The bytes are kept, so that signatures stay valid, with these exceptions: lines end in CR LF, bodies that
// would not survive transport are encoded, and the blind recipients and the fields that name local files are
// removed at every level.
class MessageCopy {
public:
    enum class Attachments { Keep, Drop };
    // Scans the part. Attachments::Drop keeps only the texts; if there are none, the body is empty.
    static Result<MessageCopy> Make(const TRFCMessage& message, const TRFCMessagePart& part,
                                    Attachments attachments = Attachments::Keep);

    using FieldFilter = std::function<bool(std::string_view name)>;
    // Returns the fields that the filter accepts, each with its line end, without the final empty line.
    std::string GetHeader(const FieldFilter& accepts = {}) const;
    Status WriteBody(OutputStream& output) const;
    // Writes the header, an empty line and the body.
    Status Write(OutputStream& output) const;

    bool IsEightBit() const { return isEightBit_; }

private:
    MessageCopy(const TRFCMessage& message, const TRFCMessagePart& part) : message_(message), part_(part) {}

    bool KeepTexts(const TRFCMessagePart& part, bool& isFirst);
    Status ChooseEncodings(const TRFCMessagePart& part);

    std::string HeaderOf(const TRFCMessagePart& part, const FieldFilter& accepts) const;
    Status WritePart(const TRFCMessagePart& part, OutputStream& output) const;
    Status WriteBodyOf(const TRFCMessagePart& part, OutputStream& output) const;
    Status CopyRange(std::uint64_t from, std::uint64_t to, OutputStream& output) const;

    TRFCMessage message_;
    TRFCMessagePart part_;
    bool isEightBit_ = false;
    bool isUnchanged_ = false;
    // These hold part indexes.
    std::set<std::size_t> dropped_;
    std::map<std::size_t, TransferEncoding> encoded_;
};

}
