/*
 * Gives access to a parsed message and its parts. ParseRFCMessage stores the result of ParseParts
 * in a TRFCMessage, and a TRFCMessagePart is just a pointer to that result with an index into its
 * parts. The parts lie in one array, each followed directly by its descendants, and `next` is the
 * index after the last of them; the tree is walked with these indexes alone. A part is made from a
 * plain pointer, so the message must outlive it. A part without a message gives empty results.
 */
#include "message/rfc822/Message.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "message/rfc822/FileKind.h"
#include "message/rfc822/MessageParser.h"

namespace mailer {

namespace {

bool IsSignatureType(std::string_view type) {
    // The prefix "application/" has 12 characters and is tested first, so substr(12) can't go past
    // the end.
    for (std::string_view name :
         {"pkcs7-mime", "x-pkcs7-mime", "pkcs7-signature", "x-pkcs7-signature", "pgp-signature"})
        if (type.starts_with("application/") && type.substr(12) == name) return true;
    return false;
}

}

HeaderFields TRFCMessagePart::Headers() const {
    return message_ ? message_->FieldsOf(message_->parts[index_]) : HeaderFields();
}
// Offsets count from the start of the message; RawBody adds the base to get the position in the
// file.
std::uint64_t TRFCMessagePart::Offset() const { return message_ ? message_->parts[index_].offset : 0; }
std::uint64_t TRFCMessagePart::BodyOffset() const { return message_ ? message_->parts[index_].body : 0; }
std::uint64_t TRFCMessagePart::BodySize() const {
    return message_ ? message_->parts[index_].end - message_->parts[index_].body : 0;
}

TRFCMessagePart TRFCMessagePart::Parent() const {
    return index_ == 0 ? TRFCMessagePart() : TRFCMessagePart(message_, message_->parts[index_].parent);
}

std::size_t TRFCMessagePart::GetPartCount() const {
    if (!message_) return 0;
    std::size_t count = 0;
    // Counts direct children only, since `next` jumps over a child's own parts. If part 0 contains
    // 1 and 2, and 2 contains 3 and 4, the steps are 1, 2, 5 and the count is 2.
    for (std::uint32_t at = index_ + 1; at < message_->parts[index_].next; at = message_->parts[at].next)
        ++count;
    return count;
}

TRFCMessagePart TRFCMessagePart::GetPart(std::size_t index) const {
    if (!message_) return {};
    const std::uint32_t end = message_->parts[index_].next;
    // Walks from the first child on each call, so NextPart is cheaper for visiting all of them.
    std::uint32_t at = index_ + 1;
    while (at < end && index-- > 0) at = message_->parts[at].next;
    return at < end ? TRFCMessagePart(message_, at) : TRFCMessagePart();
}

TRFCMessagePart TRFCMessagePart::NextPart() const {
    if (!message_ || index_ == 0) return {};
    const std::uint32_t next = message_->parts[index_].next;
    // When the last child ends, its `next` equals that of its parent, and there is no sibling
    // left.
    return next < message_->parts[message_->parts[index_].parent].next ? TRFCMessagePart(message_, next)
                                                                       : TRFCMessagePart();
}

std::string TRFCMessagePart::GetPartPath() const {
    std::string path;
    // Numbers start at 1 and are put in front while climbing. If part 0 contains 1 and 2, and 2
    // contains 3 and 4, part 4 gets "2.2". The climb stops below an enclosed message, so paths
    // inside it start anew, and its outermost part has an empty path like the root.
    for (TRFCMessagePart part = *this, parent = Parent(); parent && !parent.IsMessage();
         part = parent, parent = part.Parent()) {
        std::size_t number = 1;
        for (std::uint32_t at = parent.index_ + 1; at != part.index_; at = message_->parts[at].next) ++number;
        path = std::to_string(number) + (path.empty() ? "" : ".") + path;
    }
    return path;
}

std::string TRFCMessagePart::MediaType() const {
    if (!message_) return {};
    const PartRecord& part = message_->parts[index_];
    // This goes before the declared type, so a part marked this way counts as plain text whatever
    // its header says.
    if (part.lostParts) return "text/plain";
    std::string type = ContentType().Value();
    if (type == "text") return "text/plain";
    const std::size_t slash = type.find('/');
    if (slash != std::string::npos && slash > 0 && slash + 1 < type.size()) return type;
    // MIME makes message/rfc822 the default inside a digest, but only for a missing type. A
    // malformed one such as "text/" becomes text/plain there too.
    return part.inDigest && type.empty() ? "message/rfc822" : "text/plain";
}

ContentField TRFCMessagePart::ContentType() const { return ContentField(Headers().Raw("Content-Type")); }
ContentField TRFCMessagePart::ContentDisposition() const {
    return ContentField(Headers().Raw("Content-Disposition"));
}
TransferEncoding TRFCMessagePart::Encoding() const {
    return TransferEncodingOf(Headers().Raw("Content-Transfer-Encoding"));
}
std::string TRFCMessagePart::Charset() const {
    return message_ ? message_->parts[index_].charset : std::string();
}

std::string TRFCMessagePart::ContentId() const {
    const std::string value = Headers().Value("Content-ID");
    const std::string id = ExtractMessageID(value);
    // Cuts off the brackets: "<a@b>" has 5 characters, and the 3 from index 1 are the id. A value
    // without brackets is returned whole.
    return id.empty() ? value : id.substr(1, id.size() - 2);
}

std::string TRFCMessagePart::FileName() const {
    const auto nameIn = [](const ContentField& field, std::string_view first, std::string_view second) {
        return field[first].empty() ? field[second] : field[first];
    };
    // Old programs write a name as it is, in the charset of the text.
    const auto read = [&](std::string_view field) {
        const std::string_view raw = Headers().Raw(field);
        const bool isAscii = std::all_of(raw.begin(), raw.end(), [](char c) { return c >= 0; });
        if (isAscii) return ContentField(raw);
        // Climbs to the part that begins the enclosing message and uses its charset. An empty
        // part, whose Parent is empty again, never gets here because its missing field counts as
        // ASCII.
        TRFCMessagePart root = *this;
        while (!root.BeginsMessage()) root = root.Parent();
        return ContentField(raw, FindCharset(root.Charset()));
    };
    std::string ofType = nameIn(read("Content-Type"), "name", "filename");
    std::string ofDisposition = nameIn(read("Content-Disposition"), "filename", "name");
    // The name in Content-Disposition wins, even if both names are invalid. The other is taken
    // only if the first is empty, or invalid while the other is valid.
    const bool takeType = ofDisposition.empty() ||
                          (!ofType.empty() && !IsValidFileName(ofDisposition) && IsValidFileName(ofType));
    return takeType ? ofType : ofDisposition;
}

bool TRFCMessagePart::IsMultipart() const {
    return message_ && message_->parts[index_].kind == PartKind::Multipart;
}
bool TRFCMessagePart::IsMessage() const {
    return message_ && message_->parts[index_].kind == PartKind::Message;
}

bool TRFCMessagePart::IsAttachment() const {
    if (!message_ || IsMultipart()) return false;
    const std::string type = MediaType();
    // Signature types are decided before the disposition and the name are looked at, so a
    // signature with a file name isn't an attachment for that reason alone.
    if (IsSignatureType(type)) return GetFileKind(*this) == FileKind::File;
    if (ContentDisposition().Value() == "attachment" || !FileName().empty()) return true;
    return !type.starts_with("text/") && !type.starts_with("message/") &&
           GetFileKind(*this) == FileKind::File;
}

bool TRFCMessagePart::HasAttachments() const { return HasFile(*this); }

bool TRFCMessagePart::IsSigned() const {
    if (!IsMultipart()) return false;
    if (MediaType() == "multipart/signed") return true;
    // Searches nested multiparts too, but not enclosed messages: those aren't multiparts, so the
    // signature of a forwarded message doesn't count.
    for (TRFCMessagePart part = GetPart(0); part; part = part.NextPart())
        if (part.IsSigned()) return true;
    return false;
}

std::unique_ptr<InputStream> TRFCMessagePart::RawBody() const {
    if (!message_) return std::make_unique<StringInput>("");
    return std::make_unique<FileInput>(message_->file, message_->base + BodyOffset(), BodySize());
}

std::unique_ptr<InputStream> TRFCMessagePart::Body() const {
    const TransferEncoding encoding = Encoding();
    // Containers stay undecoded even if they declare an encoding, as does a body whose encoding
    // can't be decoded.
    if (IsMultipart() || IsMessage() || !CanDecode(encoding)) return RawBody();
    return std::make_unique<DecodedInput>(encoding, RawBody());
}

// Counts the parts at every depth, unlike the method of the same name in TRFCMessagePart.
std::size_t TRFCMessage::GetPartCount() const { return parsed_ ? parsed_->parts.size() : 0; }
TRFCMessagePart TRFCMessage::GetPart(std::size_t index) const {
    return index < GetPartCount() ? TRFCMessagePart(parsed_.get(), index) : TRFCMessagePart();
}
std::uint64_t TRFCMessage::Size() const { return parsed_ ? parsed_->size : 0; }

std::unique_ptr<InputStream> TRFCMessage::Raw(std::uint64_t offset, std::uint64_t size) const {
    if (!parsed_) return std::make_unique<StringInput>("");
    // Limiting the start first keeps the subtraction below from wrapping. In a message of 1000
    // bytes, 200 bytes from 900 become 100, and an offset past the end gives an empty stream.
    const std::uint64_t start = std::min(offset, parsed_->size);
    return std::make_unique<FileInput>(parsed_->file, parsed_->base + start,
                                       std::min(size, parsed_->size - start));
}

Result<TRFCMessage> ParseRFCMessage(std::shared_ptr<const ByteFile> file, std::uint64_t offset,
                                    std::uint64_t size) {
    Result<std::shared_ptr<const ParsedMessage>> parsed = ParseParts(std::move(file), offset, size);
    if (!parsed) return parsed.error();
    TRFCMessage message;
    message.parsed_ = std::move(*parsed);
    return message;
}

// The bytes move into a MemoryFile, so a message in memory takes the same path through the parser
// as a stored one.
TRFCMessage ParseRFCMessage(std::string bytes) {
    return *ParseRFCMessage(std::make_shared<MemoryFile>(std::move(bytes)));
}

}
