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

// Where a part came from. The user interface uses it to decide what may be embedded, fetched or run.
enum class Origin : std::uint8_t {
    Received,   // Untrusted.
    OwnText,    // typed by the user
    Template,   // Generated from a template, or a notice of this program.
    ChosenFile, // a file that the user chose
};

// The source of a body's bytes. It is immutable, shared by copies of an attachment, and may be opened by
// several threads at once.
class BodySource {
public:
    virtual ~BodySource() = default;

    // Returns a stream of the whole body with its transfer encoding removed.
    virtual Result<std::unique_ptr<InputStream>> Open() const = 0;
    // The same, starting at an offset. By default the bytes before it are read and discarded.
    virtual Result<std::unique_ptr<InputStream>> OpenAt(std::uint64_t offset) const;

    struct Size {
        std::uint64_t bytes = 0;
        bool isExact = false; // Otherwise it is estimated from the encoded size.
    };
    virtual Size GetSize() const = 0;

    // Returns the encoding that Open() cannot remove (yEnc or BinHex), or Binary.
    virtual TransferEncoding RemainingEncoding() const { return TransferEncoding::Binary; }
};

using BodyRef = std::shared_ptr<const BodySource>;

BodyRef BodyOfBytes(std::string bytes);
// A range of a file, which is kept open.
BodyRef BodyOfFile(std::shared_ptr<const ByteFile> file, std::uint64_t offset = 0,
                   std::uint64_t size = FileInput::kToEnd);
// A file on disk, opened each time it is read.
BodyRef BodyOfPath(std::filesystem::path path);
// A part of a parsed message, which is kept alive.
BodyRef BodyOfPart(const TRFCMessage& message, const TRFCMessagePart& part);
// A range of another body. Pass a SeekableBody if many ranges will be read.
BodyRef BodyWithin(BodyRef whole, std::uint64_t offset, std::uint64_t size);
// Wraps a body of which many ranges will be read. It is decoded once, when the first range is opened.
BodyRef SeekableBody(BodyRef body);

// Copies the rest of a stream: into memory if it is small, otherwise into an enciphered temporary file.
Result<std::shared_ptr<const ByteFile>> BufferStream(InputStream& input);

// The properties of a message part, filled in by its creator.
struct AttachFields {
    BodyRef body; // Null if the body is unavailable.
    Origin origin = Origin::Received;

    // Untrusted and possibly empty. Pass it through CleanFileName before using it in a path.
    std::string fileName;
    bool hasDefaultName = false;                          // The sender gave no name.
    std::string description;                              // the caption of its tab
    std::string contentType = "application/octet-stream"; // lower case, without parameters
    std::string charsetName;                              // As the sender wrote it.
    const Charset* charset = nullptr;                     // Used for decoding; null detects it.
    const Charset* defaultCharset = nullptr;              // For unlabelled text that is not valid UTF-8.
    bool isCharsetFixed = false;            // the user's choice for the message does not change it
    std::string contentId, contentLocation; // without angle brackets
    bool isInline = false;
    bool isBodyText = false;    // a version of the message's text and no attachment
    bool isAlternative = false; // It is a member of a multipart/alternative.
    std::optional<std::chrono::sys_seconds> created, modified;

    // For a part of a parsed message: its position ("2.1") and the part itself.
    std::string partPath;
    TRFCMessagePart part;
    TRFCMessage message; // Keeps `part` valid.

    // The signatures and encryption that apply to it.
    std::vector<Ref<TMailSecurityObject>> security;
};

// One part of a loaded or new message: a text, picture, file or attached message. Its bytes are read on
// demand. Use it from one thread at a time; Clone() is cheap.
class TAttach final : public Counted, public AttachFields {
public:
    // ReadText truncates longer texts.
    static constexpr std::uint64_t kMaxText = 64 * 1024 * 1024;

    explicit TAttach(AttachFields fields);
    TAttach(BodyRef itsBody, Origin itsOrigin);
    // Creates an attachment with the file's name and registered type.
    static Ref<TAttach> FromFile(const std::filesystem::path& path, Origin origin = Origin::ChosenFile);
    Ref<TAttach> Clone() const { return MakeRef<TAttach>(static_cast<const AttachFields&>(*this)); }

    bool IsText() const { return contentType.starts_with("text/"); }
    bool IsHtml() const { return contentType == "text/html" || contentType == "text/x-html"; }
    bool IsMessage() const { return contentType == "message/rfc822" || contentType == "message/global"; }

    // Returns a stream of the body, or an error if it is unavailable.
    Result<std::unique_ptr<InputStream>> Open() const;
    Status WriteTo(OutputStream& output) const;
    // The same with the line ends of this system. Text that does not travel as Base64 arrives with CR LF, and
    // neither patches nor scripts work like that. Calendars and contacts keep it, as their formats demand.
    Status WriteFile(OutputStream& output) const;

    // Return the body as UTF-8, replacing invalid bytes. ReadPlainText also converts HTML to plain text.
    Result<std::string> ReadText() const;
    Result<std::string> ReadPlainText() const;

    BodySource::Size GetSize() const { return body ? body->GetSize() : BodySource::Size{}; }
    // Returns "1.4 KB", "~1.4 KB" for an estimate, or an empty string if there is no body.
    std::string GetSizeText() const;
    // Returns the caption of its tab: the description, or else the file name.
    const std::string& GetDescription() const { return description.empty() ? fileName : description; }
    // Returns a name for its type, such as "Part%.txt". The "%" is a placeholder for a number.
    std::string GetDefaultName() const;
};

// Whether a text begins like an HTML document.
bool LooksLikeHtml(std::string_view text);

}
