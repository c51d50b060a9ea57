#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/Charset.h"
#include "message/charsets/TransferCoders.h"
#include "message/content/SecureParts.h"
#include "message/rfc822/Message.h"

namespace mailer {

// Who brought a piece into a message. Windows decide by it what may be embedded, fetched or run.
enum class Origin : std::uint8_t {
    Received,   // from outside; what it says is data and no more
    OwnText,    // typed by the user
    Template,   // made here, from a template or as a notice of this program
    ChosenFile, // a file that the user chose
};

// Where the bytes of a body come from. It never changes: copies of an attachment share one, and any thread
// may open it, several at once.
class BodySource {
public:
    virtual ~BodySource() = default;

    // The body as its author had it, read from the front. Transfer encodings are undone while it is read.
    virtual Result<std::unique_ptr<InputStream>> Open() const = 0;

    struct Size {
        std::uint64_t bytes = 0;
        bool isExact = false; // otherwise reckoned from the encoded body
    };
    virtual Size GetSize() const = 0;

    // The encoding in which Open() still gives the body, because nothing here undoes it (yEnc, BinHex);
    // otherwise Binary.
    virtual TransferEncoding RemainingEncoding() const { return TransferEncoding::Binary; }
};

using BodyRef = std::shared_ptr<const BodySource>;

BodyRef BodyOfBytes(std::string bytes);
// A range of a file, which is kept open.
BodyRef BodyOfFile(std::shared_ptr<const ByteFile> file, std::uint64_t offset = 0,
                   std::uint64_t size = FileInput::kToEnd);
// A file of the system, opened each time it is read.
BodyRef BodyOfPath(std::filesystem::path path);
// A part of a received message, which is kept.
BodyRef BodyOfPart(const TRFCMessage& message, const TRFCMessagePart& part);
// A range of another body. Reading it reads that body from its front.
BodyRef BodyWithin(BodyRef whole, std::uint64_t offset, std::uint64_t size);

// What is known of a piece of a message. Whoever makes one fills it in.
struct AttachFields {
    BodyRef body; // null: nothing can be read
    Origin origin = Origin::Received;

    // As it was given: text from outside, which CleanFileName() turns into a file name. May be empty.
    std::string fileName;
    std::string description;                              // the caption of its tab
    std::string contentType = "application/octet-stream"; // lower case, without parameters
    std::string charsetName;                              // as its author named it
    const Charset* charset = nullptr;       // in which it is read; null: what its bytes look like
    bool isCharsetFixed = false;            // the user's choice for the message does not change it
    std::string contentId, contentLocation; // without angle brackets
    bool isInline = false;
    bool isBodyText = false;    // a version of the message's text and no attachment
    bool isAlternative = false; // one of several forms of the same
    std::optional<std::chrono::sys_seconds> created, modified;

    // Of a part of a received message: its place there ("2.1"), and its header fields.
    std::string partPath;
    TRFCMessagePart part;
    TRFCMessage message; // keeps the part

    // Signatures and the like that were found on it.
    std::vector<Ref<TMailSecurityObject>> security;
};

// One piece of a loaded or a new message: a text, a picture, a file, an attached message. Its bytes stay
// where they are until somebody reads them. Used by one thread at a time; a Clone() costs next to nothing.
class TAttach final : public Counted, public AttachFields {
public:
    // Longer texts are read up to here.
    static constexpr std::uint64_t kMaxText = 64 * 1024 * 1024;

    explicit TAttach(AttachFields fields);
    TAttach(BodyRef itsBody, Origin itsOrigin);
    // With its own name, and the type that is registered for that.
    static Ref<TAttach> FromFile(const std::filesystem::path& path, Origin origin = Origin::ChosenFile);
    Ref<TAttach> Clone() const { return MakeRef<TAttach>(static_cast<const AttachFields&>(*this)); }

    bool IsText() const { return contentType.starts_with("text/"); }
    bool IsHtml() const { return contentType == "text/html" || contentType == "text/x-html"; }
    bool IsMessage() const { return contentType == "message/rfc822" || contentType == "message/global"; }

    // The body, read from its front. An error says what is not available.
    Result<std::unique_ptr<InputStream>> Open() const;
    Status WriteTo(OutputStream& output) const;

    // As text in UTF-8: HTML with its tags, or as the plain text in it. Odd bytes are no error.
    Result<std::string> ReadText() const;
    Result<std::string> ReadPlainText() const;

    BodySource::Size GetSize() const { return body ? body->GetSize() : BodySource::Size{}; }
    // "1.4 KB", and "~1.4 KB" for a size that is reckoned; empty when there is no body.
    std::string GetSizeText() const;
    // The name with the size, for lists.
    std::string GetDisplayName() const;
    // The caption of its tab: the description, else the file name.
    const std::string& GetDescription() const { return description.empty() ? fileName : description; }
    // For one without a name, by its type: "Part%.txt". The "%" stands for a number.
    std::string GetDefaultName() const;
};

// Whether a text begins like an HTML document.
bool LooksLikeHtml(std::string_view text);

}
