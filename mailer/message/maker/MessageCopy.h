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

// A stored message, or one part of it, on its way into a new one.
//
// It stays as it is to the byte, so that signatures hold, except for what no server would let through: lines
// end in CR LF, and bodies with overlong lines are encoded. Fields that name files of this machine or blind
// copies are left out at every level.
class MessageCopy {
public:
    enum class Attachments { Keep, Drop };
    // Reads the part once. Without its attachments a message keeps its texts; where nothing is left of it,
    // the body is empty.
    static Result<MessageCopy> Make(const TRFCMessage& message, const TRFCMessagePart& part,
                                    Attachments attachments = Attachments::Keep);

    using FieldFilter = std::function<bool(std::string_view name)>;
    // The fields that the filter accepts, each with its line end, without the empty line behind them.
    std::string GetHeader(const FieldFilter& accepts = {}) const;
    Status WriteBody(OutputStream& output) const;
    // Header, empty line and body.
    Status Write(OutputStream& output) const;

    bool IsEightBit() const { return isEightBit_; }

private:
    MessageCopy(const TRFCMessage& message, const TRFCMessagePart& part) : message_(message), part_(part) {}

    bool KeepTexts(const TRFCMessagePart& part, bool& isFirst);
    Status FindOverlong(const TRFCMessagePart& part);

    std::string HeaderOf(const TRFCMessagePart& part, const FieldFilter& accepts) const;
    Status WritePart(const TRFCMessagePart& part, OutputStream& output) const;
    Status WriteBodyOf(const TRFCMessagePart& part, OutputStream& output) const;
    Status CopyRange(std::uint64_t from, std::uint64_t to, OutputStream& output) const;

    TRFCMessage message_;
    TRFCMessagePart part_;
    bool isEightBit_ = false;
    bool isUnchanged_ = false;
    // Parts by their index.
    std::set<std::size_t> dropped_;
    std::map<std::size_t, TransferEncoding> encoded_;
};

}
