/*
 * Turns a received message into parts for a new one: the message as a whole, its header alone, or
 * its files. The two copying parts share a base that makes its MessageCopy in Prepare, so Prepare
 * must have succeeded before their headers or bodies are asked for. To find the files, the
 * collector walks the part tree once, tells text from files, and holds unnamed invitations back
 * until the walk is over. Masks are applied at the moment a part would be added.
 */
#include "message/maker/OriginalParts.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "message/content/InlineFiles.h"
#include "message/rfc822/FileKind.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

// Keeps its own TRFCMessage object, so a part does not refer to the one that its creator passed
// in.
class CopiedPart : public TMsgMakerPart {
public:
    CopiedPart(TRFCMessage message, TRFCMessagePart part, MessageCopy::Attachments attachments)
        : message_(std::move(message)), part_(part), attachments_(attachments) {}

    Status Prepare(const PartStyle&) override {
        // Until this succeeds, copy_ is empty, and IsEightBit and Copy dereference it without a
        // check.
        Result<MessageCopy> copy = MessageCopy::Make(message_, part_, attachments_);
        if (!copy) return copy.error();
        copy_ = std::move(*copy);
        return {};
    }
    bool IsEightBit() const override { return copy_->IsEightBit(); }

protected:
    const MessageCopy& Copy() const { return *copy_; }
    const TRFCMessagePart& Part() const { return part_; }

private:
    TRFCMessage message_;
    TRFCMessagePart part_;
    MessageCopy::Attachments attachments_;
    std::optional<MessageCopy> copy_;
};

class TMsgMakerOrigMessage final : public CopiedPart {
public:
    using CopiedPart::CopiedPart;

    std::string GetHeaders() const override {
        // MIME allows neither base64 nor quoted-printable for message/rfc822, so 8-bit content can
        // only be declared. Without the field, 7bit applies.
        return std::string("Content-Type: message/rfc822; name=1.eml\r\n") +
               (IsEightBit() ? "Content-Transfer-Encoding: 8bit\r\n" : "") +
               "Content-Disposition: attachment; filename=1.eml\r\n";
    }
    Status WriteBody(OutputStream& output) const override { return Copy().Write(output); }
};

class TMsgMakerOrigFile final : public CopiedPart {
public:
    using CopiedPart::CopiedPart;

    // A message that is nothing but a file has its own header around it.
    std::string GetHeaders() const override {
        // Among the messages of a digest, the type goes without saying.
        const bool lacksType = Part().IsMessage() && !Part().Headers().Has("Content-Type");
        // Outside a digest, a part without a type counts as text/plain, so the implied type has to
        // be written out. The filter keeps From, Subject and the like out of the part's header
        // when the part is the message itself.
        return (lacksType ? "Content-Type: message/rfc822\r\n" : "") +
               Copy().GetHeader([](std::string_view name) { return StartsWithNoCase(name, "Content-"); });
    }
    Status WriteBody(OutputStream& output) const override { return Copy().WriteBody(output); }
};

// Scanners send files without a name, which a mask such as "*.pdf" means too.
std::string NameForMasks(const TRFCMessagePart& part) {
    // With the extension "pdf", for example, an unnamed part is matched as "file.pdf". The name
    // serves only for matching; the copied part stays unnamed.
    const std::string name = part.FileName();
    return name.empty() ? "file." + ExtensionOfContentType(part.MediaType()) : name;
}

// Collects the files of a message: all that is not in the text that a template takes from it.
class FileCollector {
public:
    // Holds a reference and a view, so the message and the masks must outlive the collector.
    FileCollector(const TRFCMessage& message, std::string_view masks) : message_(message), masks_(masks) {}

    std::vector<std::unique_ptr<TMsgMakerPart>> Run() {
        Walk(message_.Root(), false);
        // This waits for the end of the walk because the equal .ics file may come after the
        // calendar version. Add also enters the invitation in files_, so a later one is compared
        // with it as well. Call Run once, since it gives parts_ away.
        for (const TRFCMessagePart& invitation : invitations_)
            if (std::ranges::none_of(files_, [&](auto& file) { return HaveSameText(file, invitation); }))
                Add(invitation);
        return std::move(parts_);
    }

private:
    // isVersion means that the part lies below a multipart/alternative with no multipart/mixed in
    // between.
    void Walk(const TRFCMessagePart& part, bool isVersion) {
        const std::string type = part.MediaType();
        if (part.IsMultipart()) {
            // In alternative > related > image, the flag stays true down to the image. In
            // alternative > mixed > text/csv, mixed resets it, so the csv can count as a file.
            isVersion = type == "multipart/alternative" || (isVersion && type != "multipart/mixed");
            for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
                Walk(below, isVersion);
            return;
        }
        // A text part marked as an attachment is not text here, and it does not use up hasText_
        // either: the && below stops before the exchange.
        const bool isText = type.starts_with("text/") && part.ContentDisposition().Value() != "attachment";
        // Some programs give the text a name.
        const bool isFirstText = isText && !std::exchange(hasText_, hasText_ || isText);
        // Many programs enclose messages without a name or a disposition, and some do so with cards and
        // pictures.
        const bool isForText = isFirstText || isVersion || type == "text/plain" || type.ends_with("html");
        // A text/csv after the first text, outside any alternative, is a file even without a name.
        // A second text/plain is not, unless IsAttachment says so.
        const bool isUnnamedFile = isText ? !isForText : GetFileKind(part) != FileKind::None;
        // The calendar test comes first, or an unnamed invitation in a multipart/mixed could be
        // added at once, without the comparison in Run. The first text/plain is not added as a
        // file even if it has a name; it goes on to the search for inline files.
        if (type == "text/calendar" && part.FileName().empty())
            invitations_.push_back(part);
        else if (isUnnamedFile || (part.IsAttachment() && !(isFirstText && type == "text/plain")))
            Add(part);
        else if (type == "text/plain")
            AddInlineFiles(part);
    }

    void Add(const TRFCMessagePart& part) {
        // Recorded before the masks are applied, so invitations are also compared with files that
        // the masks reject.
        files_.push_back(part);
        if (MatchFileMasks(NameForMasks(part), masks_))
            parts_.push_back(
                std::make_unique<TMsgMakerOrigFile>(message_, part, MessageCopy::Attachments::Keep));
    }

    // The text is taken without them.
    void AddInlineFiles(const TRFCMessagePart& text) {
        // These files exist only inside the text, so they become new parts instead of copies. They
        // are not entered in files_.
        const std::optional<InlineFiles> inlined = FindInlineFiles(BodyOfPart(message_, text));
        if (!inlined) return;
        for (const Ref<TAttach>& file : inlined->files)
            if (MatchFileMasks(file->fileName, masks_))
                parts_.push_back(std::make_unique<TMsgMakerSinglePart>(file));
    }

    // Many invitations are both a version of the text and a file.
    static bool HaveSameText(const TRFCMessagePart& file, const TRFCMessagePart& invitation) {
        // The name is tested first, so bodies are read only for .ics files. If reading fails, the
        // two count as different and the invitation is kept.
        if (!EndsWithNoCase(NameForMasks(file), ".ics")) return false;
        const Result<std::string> text = ReadAll(*file.Body()), other = ReadAll(*invitation.Body());
        return text && other && Trim(*text) == Trim(*other);
    }

    const TRFCMessage& message_;
    const std::string_view masks_;
    std::vector<TRFCMessagePart> files_, invitations_; // Invitations without a name come last.
    std::vector<std::unique_ptr<TMsgMakerPart>> parts_;
    // Applies to the whole walk, not to each multipart, so there is at most one first text per
    // message.
    bool hasText_ = false;
};

}

std::unique_ptr<TMsgMakerPart> MakeOriginalMessagePart(TRFCMessage message,
                                                       MessageCopy::Attachments attachments) {
    // Taken while the message still has its content; the next line moves it away.
    const TRFCMessagePart root = message.Root();
    return std::make_unique<TMsgMakerOrigMessage>(std::move(message), root, attachments);
}

Result<std::unique_ptr<TMsgMakerPart>> MakeOriginalHeaderPart(const TRFCMessage& message) {
    const Result<MessageCopy> copy = MessageCopy::Make(message, message.Root());
    if (!copy) return copy.error();
    // The part owns this finished text, so it needs neither the message nor the copy afterwards.
    return std::make_unique<TMsgMakerReadyPart>("Content-Type: text/rfc822-headers\r\n",
                                                copy->GetHeader() + "\r\n");
}

std::vector<std::unique_ptr<TMsgMakerPart>> MakeOriginalFileParts(const TRFCMessage& message,
                                                                  std::string_view masks) {
    // The masks are needed only during this call, and each copied part gets its own TRFCMessage.
    return FileCollector(message, masks).Run();
}

}
