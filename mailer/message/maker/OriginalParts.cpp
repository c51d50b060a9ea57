#include "message/maker/OriginalParts.h"

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "message/rfc822/FileKind.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

class CopiedPart : public TMsgMakerPart {
public:
    CopiedPart(TRFCMessage message, TRFCMessagePart part, MessageCopy::Attachments attachments)
        : message_(std::move(message)), part_(part), attachments_(attachments) {}

    Status Prepare(const PartStyle&) override {
        Result<MessageCopy> copy = MessageCopy::Make(message_, part_, attachments_);
        if (!copy) return copy.error();
        copy_ = std::move(*copy);
        return {};
    }
    bool IsEightBit() const override { return copy_->IsEightBit(); }

protected:
    const MessageCopy& Copy() const { return *copy_; }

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
        return Copy().GetHeader([](std::string_view name) { return StartsWithNoCase(name, "Content-"); });
    }
    Status WriteBody(OutputStream& output) const override { return Copy().WriteBody(output); }
};

// Scanners send files without a name, which a mask such as "*.pdf" means too.
std::string NameForMasks(const TRFCMessagePart& part) {
    const std::string name = part.FileName();
    return name.empty() ? "file." + ExtensionOfContentType(part.MediaType()) : name;
}

// An enclosed message is a file too, although many programs send it without a name or a disposition.
bool IsFile(const TRFCMessagePart& part) {
    return part.IsAttachment() || GetFileKind(part) == FileKind::File;
}

void AddFiles(const TRFCMessage& message, const TRFCMessagePart& part, std::string_view masks,
              std::vector<std::unique_ptr<TMsgMakerPart>>& files) {
    if (part.IsMultipart()) {
        for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
            AddFiles(message, below, masks, files);
    } else if (IsFile(part) && MatchFileMasks(NameForMasks(part), masks)) {
        files.push_back(std::make_unique<TMsgMakerOrigFile>(message, part, MessageCopy::Attachments::Keep));
    }
}

}

std::unique_ptr<TMsgMakerPart> MakeOriginalMessagePart(TRFCMessage message,
                                                       MessageCopy::Attachments attachments) {
    const TRFCMessagePart root = message.Root();
    return std::make_unique<TMsgMakerOrigMessage>(std::move(message), root, attachments);
}

Result<std::unique_ptr<TMsgMakerPart>> MakeOriginalHeaderPart(const TRFCMessage& message) {
    const Result<MessageCopy> copy = MessageCopy::Make(message, message.Root());
    if (!copy) return copy.error();
    return std::make_unique<TMsgMakerReadyPart>("Content-Type: text/rfc822-headers\r\n",
                                                copy->GetHeader() + "\r\n");
}

std::vector<std::unique_ptr<TMsgMakerPart>> MakeOriginalFileParts(const TRFCMessage& message,
                                                                  std::string_view masks) {
    std::vector<std::unique_ptr<TMsgMakerPart>> files;
    AddFiles(message, message.Root(), masks, files);
    return files;
}

}
