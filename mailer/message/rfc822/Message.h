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

// A look at one part of a parsed message; cheap to copy, and valid as long as a TRFCMessage holds the parse.
//
// A multipart has its parts below it, and a message/rfc822 part has one: the root of the attached message,
// whose header fields are that message's. All offsets count from the first byte of the outermost message.
class TRFCMessagePart {
public:
    TRFCMessagePart() = default; // no part: everything is empty
    explicit operator bool() const { return message_ != nullptr; }

    HeaderFields Headers() const;
    // The header fields begin here...
    std::uint64_t Offset() const;
    // ...and the body here. The line end before a boundary line belongs to neither.
    std::uint64_t BodyOffset() const;
    std::uint64_t HeaderSize() const { return BodyOffset() - Offset(); }
    std::uint64_t BodySize() const;
    std::uint64_t Size() const { return HeaderSize() + BodySize(); }

    TRFCMessagePart Parent() const;
    std::size_t GetPartCount() const;
    // The index-th part directly below; no part for an index out of range.
    TRFCMessagePart GetPart(std::size_t index) const;
    // The one after this below the same parent: `for (auto p = part.GetPart(0); p; p = p.NextPart())`.
    TRFCMessagePart NextPart() const;
    // Position in TRFCMessage::GetPart, where parts stand in the order of the text.
    std::size_t Index() const { return index_; }
    // "2.1": the place among the parts of each multipart, from the outside in; empty for a message's root.
    std::string GetPartPath() const;

    // "text/plain" and the like, lower case. What can't be read is "text/plain", or "message/rfc822" in a
    // digest; so is a multipart in which no part was found.
    std::string MediaType() const;
    ContentField ContentType() const;
    ContentField ContentDisposition() const;
    TransferEncoding Encoding() const;
    // As the sender named it; empty when he did not. That of a multipart is the one of its first part: a
    // header that isn't encoded was written in it too.
    std::string Charset() const;
    // "<...>" as received, without the brackets.
    std::string ContentId() const;
    // From Content-Disposition or Content-Type, decoded; empty when neither gives one. It is text from
    // outside: CleanFileName() makes a file name of it.
    std::string FileName() const;

    // Both only when there are parts below. A multipart or message too deep inside others has none and is an
    // attachment like any other.
    bool IsMultipart() const;
    bool IsMessage() const;
    // The outermost part, and the one below an attached message.
    bool BeginsMessage() const { return message_ && (index_ == 0 || Parent().IsMessage()); }
    bool IsAttachment() const;
    // Whether a person would say that this part, or one below it, brings files.
    bool HasAttachments() const;
    // Whether it or a part below it is multipart/signed; attached messages are not looked at.
    bool IsSigned() const;

    // The body as the sender had it: transfer encoding undone while it is read.
    std::unique_ptr<InputStream> Body() const;
    // Its bytes as they stand in the message.
    std::unique_ptr<InputStream> RawBody() const;

private:
    friend class TRFCMessage;
    TRFCMessagePart(const ParsedMessage* message, std::size_t index)
        : message_(message), index_(static_cast<std::uint32_t>(index)) {}

    const ParsedMessage* message_ = nullptr;
    std::uint32_t index_ = 0;
};

// A message taken apart: where its parts stand, and their header fields. Bodies stay where they are and are
// read from there. Copies share one parse, which never changes: any thread may look at it.
class TRFCMessage {
public:
    // Limits that no honest message meets. What lies beyond is the last part or attachment that fits.
    static constexpr std::size_t kMaxDepth = 50;
    static constexpr std::size_t kMaxParts = 10'000;
    static constexpr std::size_t kMaxBoundary = 128 * 1024;
    static constexpr std::size_t kMaxHeaderBytes = 8 * 1024 * 1024; // of all parts together

    TRFCMessage() = default; // no message; Root() is no part

    TRFCMessagePart Root() const { return GetPart(0); }
    HeaderFields Headers() const { return Root().Headers(); }
    std::size_t GetPartCount() const;
    // All parts in the order of the text, the root first, those of attached messages too.
    TRFCMessagePart GetPart(std::size_t index) const;
    std::uint64_t Size() const;
    // The bytes as they stand in the file.
    std::unique_ptr<InputStream> Raw(std::uint64_t offset = 0, std::uint64_t size = FileInput::kToEnd) const;

    bool HasAttachments() const { return Root().HasAttachments(); }
    bool IsSigned() const { return Root().IsSigned(); }

private:
    friend Result<TRFCMessage> ParseRFCMessage(std::shared_ptr<const ByteFile>, std::uint64_t, std::uint64_t);
    std::shared_ptr<const ParsedMessage> parsed_;
};

// Parses the message that lies in this range of the file, in one pass. Any bytes are a message; an error
// means that the file could not be read.
Result<TRFCMessage> ParseRFCMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset = 0,
                                    std::uint64_t size = FileInput::kToEnd);
// The same for bytes in memory.
TRFCMessage ParseRFCMessage(std::string bytes);

}
