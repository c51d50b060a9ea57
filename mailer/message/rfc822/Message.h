#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/TransferCoders.h"
#include "message/rfc822/ContentField.h"
#include "message/rfc822/HeaderFields.h"

namespace mailer {

struct ParsedMessage; // MessageParser.h

// A view of one part of a parsed message. It is cheap to copy and valid while a TRFCMessage holds the parse.
//
// The children of a multipart are its parts. A message/rfc822 part has one child, the root of the attached
// message. All offsets are relative to the start of the outermost message.
class TRFCMessagePart {
public:
    TRFCMessagePart() = default; // A null part, for which every result is empty.
    explicit operator bool() const { return message_ != nullptr; }

    HeaderFields Headers() const;
    // Returns the offset of the header.
    std::uint64_t Offset() const;
    // Returns the offset of the body. The line end before a boundary line is not part of the body.
    std::uint64_t BodyOffset() const;
    std::uint64_t HeaderSize() const { return BodyOffset() - Offset(); }
    std::uint64_t BodySize() const;
    std::uint64_t Size() const { return HeaderSize() + BodySize(); }

    TRFCMessagePart Parent() const;
    std::size_t GetPartCount() const;
    // Returns a direct child, or a null part if the index is out of range.
    TRFCMessagePart GetPart(std::size_t index) const;
    // Returns the next sibling: `for (auto p = part.GetPart(0); p; p = p.NextPart())`.
    TRFCMessagePart NextPart() const;
    // Returns the index for TRFCMessage::GetPart.
    std::size_t Index() const { return index_; }
    // Returns the position in each enclosing multipart, such as "2.1". It is empty for the root of a message.
    std::string GetPartPath() const;

    // Returns the type in lower case. A missing or malformed type is "text/plain", or "message/rfc822" in a
    // digest. A multipart without parts is "text/plain" too.
    std::string MediaType() const;
    ContentField ContentType() const;
    ContentField ContentDisposition() const;
    TransferEncoding Encoding() const;
    // Returns the charset name as the sender wrote it, or an empty string. A multipart has that of its first
    // part that names one. The root's charset also applies to unencoded header text.
    std::string Charset() const;
    // Returns the Content-ID without angle brackets.
    std::string ContentId() const;
    // Returns the decoded name from Content-Disposition or Content-Type, or an empty string. It is untrusted:
    // pass it through CleanFileName before using it in a path.
    std::string FileName() const;

    // These are true only if the part has children. A part nested too deeply has none and counts as an
    // attachment.
    bool IsMultipart() const;
    bool IsMessage() const;
    // True for the root of the message and of each attached message.
    bool BeginsMessage() const { return message_ && (index_ == 0 || Parent().IsMessage()); }
    bool IsAttachment() const;
    // Whether this part or a descendant is a file that the user would call an attachment.
    bool HasAttachments() const;
    // Whether this part or a descendant is multipart/signed. Attached messages are not examined.
    bool IsSigned() const;

    // Returns a stream of the body with its transfer encoding removed.
    std::unique_ptr<InputStream> Body() const;
    // Returns a stream of the body as it is stored.
    std::unique_ptr<InputStream> RawBody() const;

private:
    friend class TRFCMessage;
    TRFCMessagePart(const ParsedMessage* message, std::size_t index)
        : message_(message), index_(static_cast<std::uint32_t>(index)) {}

    const ParsedMessage* message_ = nullptr;
    std::uint32_t index_ = 0;
};

// A parsed message: the positions and header fields of its parts. Bodies are read from the file on demand.
// Copies share one immutable parse, so any thread may use them.
class TRFCMessage {
public:
    // Limits against hostile messages. Anything beyond them stays in the body of the last part that fits.
    static constexpr std::size_t kMaxDepth = 50;
    static constexpr std::size_t kMaxParts = 10'000;
    static constexpr std::size_t kMaxBoundary = 128 * 1024;
    static constexpr std::size_t kMaxHeaderBytes = 8 * 1024 * 1024; // of all parts together

    TRFCMessage() = default; // An empty object, whose Root() is a null part.

    TRFCMessagePart Root() const { return GetPart(0); }
    HeaderFields Headers() const { return Root().Headers(); }
    std::size_t GetPartCount() const;
    // Indexes all parts in document order, starting with the root and including those of attached messages.
    TRFCMessagePart GetPart(std::size_t index) const;
    std::uint64_t Size() const;
    // Returns a stream of the stored bytes.
    std::unique_ptr<InputStream> Raw(std::uint64_t offset = 0, std::uint64_t size = FileInput::kToEnd) const;

    bool HasAttachments() const { return Root().HasAttachments(); }
    bool IsSigned() const { return Root().IsSigned(); }

private:
    friend Result<TRFCMessage> ParseRFCMessage(std::shared_ptr<const ByteFile>, std::uint64_t, std::uint64_t);
    std::shared_ptr<const ParsedMessage> parsed_;
};

// Parses the message in this range of the file in one pass. Any bytes are accepted; an error means that the
// file could not be read.
Result<TRFCMessage> ParseRFCMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset = 0,
                                    std::uint64_t size = FileInput::kToEnd);
// Parses a message in memory.
TRFCMessage ParseRFCMessage(std::string bytes);

}
