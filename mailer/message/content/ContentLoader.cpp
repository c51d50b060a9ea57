#include "message/content/ContentLoader.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "html/text/HtmlToText.h"
#include "message/charsets/HeaderText.h"
#include "message/content/CalendarText.h"
#include "message/content/InlineFiles.h"
#include "message/content/Secrecy.h"
#include "message/content/TextNames.h"
#include "message/content/Tnef.h"
#include "message/rfc822/AngleBrackets.h"
#include "message/rfc822/FileKind.h"
#include "message/text/ContentTypes.h"

namespace mailer {

namespace {

// Protected parts in protected parts in ...
constexpr int kMaxSecureDepth = 5;
// Each protected part may start a program.
constexpr int kMaxSecureParts = 10;
// Compressed parts are held in memory. Once they have grown by this much, no further part is opened.
constexpr std::uint64_t kMaxSecureGrowth = 64 << 20;

// A part whose body is still on the server. The message contains its size there: "2048/1". It is fetched when
// it is first opened, and kept for the next time: opening an attachment reads it several times.
class RemoteBody final : public BodySource {
public:
    RemoteBody(std::shared_ptr<const RemoteParts> parts, const TMsgContent& content,
               const TRFCMessagePart& part)
        : parts_(std::move(parts)),
          folder_(content.folder),
          record_(content.record),
          path_(part.Parent() ? part.GetPartPath() : "1"), // the server's name for the only part
          encoding_(part.Encoding()) {
        const std::string size = part.Headers().Value("X-IMAP-Size");
        std::from_chars(size.data(), size.data() + size.size(), size_);
    }

    Result<std::unique_ptr<InputStream>> Open() const override {
        if (!parts_ || !folder_)
            return Error(ErrorKind::NotFound, FormatText(Text::ContentsOfTheAttachmentIs, path_));
        std::unique_lock lock(mutex_);
        std::shared_ptr<const ByteFile> raw = fetched_;
        lock.unlock();
        if (!raw) {
            Result<std::shared_ptr<const ByteFile>> fetched = parts_->Fetch(*folder_, record_, path_);
            if (!fetched) return fetched.error();
            raw = std::move(*fetched);
            lock.lock();
            fetched_ = raw;
        }
        return std::make_unique<DecodedInput>(encoding_, std::make_unique<FileInput>(std::move(raw)));
    }
    Size GetSize() const override {
        const bool isDense = encoding_ == TransferEncoding::Base64 || encoding_ == TransferEncoding::Uuencode;
        return {isDense ? size_ / 4 * 3 : size_, false};
    }

private:
    std::shared_ptr<const RemoteParts> parts_;
    Ref<FolderHandle> folder_;
    MessageRecord record_;
    std::string path_;
    TransferEncoding encoding_;
    std::uint64_t size_ = 0;
    mutable std::mutex mutex_; // Guards fetched_.
    mutable std::shared_ptr<const ByteFile> fetched_;
};

// The plain text of an HTML body or a calendar entry, made when it is first read.
class PartAsText final : public BodySource {
public:
    explicit PartAsText(Ref<TAttach> part) : part_(std::move(part)) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        Result<std::string> text = part_->ReadText();
        if (!text) return text.error();
        return BodyOfBytes(part_->IsHtml() ? html::HtmlToPlainText(*text) : DescribeCalendar(*text))->Open();
    }
    Size GetSize() const override { return {part_->GetSize().bytes, false}; }

private:
    Ref<TAttach> part_;
};

bool IsProtected(const TRFCMessagePart& part, const std::string& type) {
    return type == "multipart/signed" || type == "multipart/encrypted" || type == "application/pkcs7-mime" ||
           type == "application/x-pkcs7-mime" ||
           ((type == kUnknownContentType ||
             (type == "text/plain" && part.ContentType().Value() == "multipart/signed")) &&
            EqualNoCase(part.FileName(), "smime.p7m"));
}

bool HasProtectedPart(const TRFCMessage& message, bool onlySealed = false) {
    for (std::size_t i = 0; i < message.GetPartCount(); ++i)
        if (const TRFCMessagePart part = message.GetPart(i);
            IsProtected(part, part.MediaType()) && (!onlySealed || part.MediaType() != "multipart/signed"))
            return true;
    return false;
}

// Makes the parts of a content out of those of a message.
class PartCollector {
public:
    PartCollector(TMsgContent& content, const ContentOptions& options, const ContentHelp& help)
        : content_(content), options_(options), help_(help) {}

    void Run() {
        Walk(content_.message, content_.message.Root());
        AddListedFiles();
    }

private:
    void Walk(const TRFCMessage& message, const TRFCMessagePart& part) {
        const std::string type = part.MediaType();
        if (IsProtected(part, type) && AddProtected(message, part, type)) return;
        if (part.IsMultipart())
            WalkMultipart(message, part, type == "multipart/alternative");
        else if (type == "message/partial")
            AddPieceNotice(message, part);
        else
            AddLeaf(message, part, type);
    }

    void WalkMultipart(const TRFCMessage& message, const TRFCMessagePart& part, bool isAlternative) {
        const std::size_t first = content_.Parts().size();
        const bool hadText = hasText_;
        for (TRFCMessagePart child = part.GetPart(0); child; child = child.NextPart()) Walk(message, child);
        if (!isAlternative) return;
        // All versions of the text are the text if no other text precedes them.
        for (std::size_t i = first; i < content_.Parts().size(); ++i) {
            TAttach& member = *content_.Parts()[i];
            member.isAlternative = true;
            member.isBodyText = !hadText && MayBeBody(member);
        }
    }

    void AddLeaf(const TRFCMessage& message, const TRFCMessagePart& part, const std::string& type) {
        Ref<TAttach> attachment = MakeRef<TAttach>(BodyOf(message, part), Origin::Received);
        Describe(*attachment, message, part);
        attachment->contentType = type;
        if (content_.isOurs && NamesFile(part)) attachment->origin = Origin::ChosenFile;
        const Ref<TAttach> added = attachment;
        AddWithFiles(std::move(attachment));
        if (type != "text/plain" || !added->body) return;
        if (!added->isBodyText && (!added->fileName.empty() || IsOnServer(part))) return;
        std::optional<InlineFiles> inlined = FindInlineFiles(added->body);
        if (!inlined) return;
        added->body = inlined->text;
        if (!added->isBodyText && IsBlank(*added)) content_.Remove(added.get());
        for (Ref<TAttach>& file : inlined->files) AddWithFiles(std::move(file));
    }

    static bool IsBlank(const TAttach& text) {
        const Result<std::unique_ptr<InputStream>> input = text.Open();
        char start[64];
        const Result<std::size_t> size = input ? (*input)->Read(start, sizeof start) : input.error();
        return size && *size < sizeof start && Trim({start, *size}).empty();
    }

    // The contents of winmail.dat precede it.
    void AddWithFiles(Ref<TAttach> attachment) {
        if (IsTnef(*attachment))
            for (Ref<TAttach>& file : FilesInTnef(attachment->body, kMaxTnefFiles - tnefFiles_)) {
                Add(std::move(file));
                ++tnefFiles_;
            }
        Add(std::move(attachment));
    }

    // Only records of a folder may name files of this machine: not a message that was opened from a file, nor
    // one inside of another.
    bool MayNameFiles() const { return help_.files && content_.folder && secureDepth_ == 0; }
    bool NamesFile(const TRFCMessagePart& part) const {
        return MayNameFiles() && part.Headers().Has("X-Content-File");
    }

    bool IsOnServer(const TRFCMessagePart& part) const {
        return content_.record.Is(MessageFlag::SomeParts) && part.Headers().Has("X-IMAP-Size");
    }

    BodyRef BodyOf(const TRFCMessage& message, const TRFCMessagePart& part) const {
        const HeaderFields fields = part.Headers();
        if (NamesFile(part)) {
            const std::string name = DecodeHeaderText(fields.Value("X-Content-File"));
            if (const auto path = help_.files->Find(name, content_.isOurs)) return BodyOfPath(*path);
            if (part.BodySize() == 0) return nullptr;
        }
        if (IsOnServer(part)) return std::make_shared<RemoteBody>(help_.remote, content_, part);
        return BodyOfPart(message, part);
    }

    void Describe(TAttach& attachment, const TRFCMessage& message, const TRFCMessagePart& part) const {
        attachment.message = message;
        attachment.part = part;
        attachment.partPath = part.GetPartPath();
        attachment.fileName = part.FileName();
        attachment.charsetName = part.Charset();
        attachment.charset = FindCharset(attachment.charsetName);
        attachment.contentId = part.ContentId();
        attachment.contentLocation = WithoutBrackets(part.Headers().Value("Content-Location"));
        attachment.isInline = part.ContentDisposition().Value() == "inline";
    }

    static bool MayBeBody(const TAttach& attachment) {
        const TRFCMessagePart& part = attachment.part;
        return part && attachment.IsText() &&
               (!part.Parent() || part.ContentDisposition().Value() != "attachment");
    }

    void Add(Ref<TAttach> attachment) {
        if (!hasText_ && MayBeBody(*attachment)) hasText_ = attachment->isBodyText = true;
        for (const Ref<TMailSecurityObject>& object : security_) attachment->security.push_back(object);
        content_.Add(std::move(attachment));
    }

    void AddNotice(const TRFCMessage& message, const TRFCMessagePart& part, std::string text) {
        Ref<TAttach> notice = MakeRef<TAttach>(BodyOfBytes(std::move(text)), Origin::Template);
        notice->message = message;
        notice->part = part;
        notice->contentType = "text/plain";
        notice->charsetName = "utf-8";
        notice->charset = &Utf8Charset();
        notice->isCharsetFixed = true;
        hasText_ = hasText_ || content_.Parts().empty();
        notice->isBodyText = content_.Parts().empty();
        for (const Ref<TMailSecurityObject>& object : security_) notice->security.push_back(object);
        content_.Add(std::move(notice));
    }

    void AddPieceNotice(const TRFCMessage& message, const TRFCMessagePart& part) {
        const ContentField type = part.ContentType();
        const std::string which = type["total"].empty()
                                      ? FormatText(Text::Part, type["number"])
                                      : FormatText(Text::PartOf, type["number"], type["total"]);
        AddNotice(message, part, FormatText(Text::ThisIsOfAMultipart, which) + "\n");
        AddLeaf(message, part, part.MediaType());
    }

    // False when the part is to be shown like any other.
    bool AddProtected(const TRFCMessage& message, const TRFCMessagePart& part, const std::string& type) {
        std::optional<SecurePartDecoder::Answer> answer;
        // Stolen ciphertext among a stranger's parts is never opened unasked.
        const bool wasWhole = isWhole_;
        isWhole_ = isWhole_ && part.Index() == 0;
        if (help_.security && secureDepth_ < kMaxSecureDepth && ++secureParts_ <= kMaxSecureParts &&
            secureGrowth_ < kMaxSecureGrowth && !content_.record.Is(MessageFlag::SomeParts))
            answer =
                help_.security->Open({message, part, content_.account.get(), options_.decrypt && isWhole_});
        if (answer && answer->security) security_.push_back(answer->security);
        ++secureDepth_;
        bool isAdded = true;
        if (answer && answer->inner) {
            // Only the whole message is decrypted here, and the signature inside must still be checked.
            if (!isWhole_ || !answer->security)
                secureGrowth_ += std::max(answer->inner->Size(), part.Size()) - part.Size();
            const std::size_t first = content_.Parts().size();
            Walk(*answer->inner, answer->inner->Root());
            // Both the file that was signed and the one with its signature are offered.
            if (GetFileKind(part) == FileKind::File) {
                NameSignedFile(part, first);
                AddLeaf(message, part, type);
            }
        } else if (type == "multipart/signed") {
            // The text can be read without its signature, which stays as an attachment.
            WalkMultipart(message, part, false);
            isAdded = part.IsMultipart();
        } else {
            std::string notice = answer ? answer->notice : std::string();
            if (notice.empty()) notice = GetLng(NamedText::ProtectedPart);
            AddNotice(message, part, notice + "\n");
            // The ciphertext of a whole message is no file that came with it.
            const bool isCiphertext =
                isWhole_ && answer && answer->security && answer->security->IsEncrypted();
            if (!part.IsMultipart() && !isCiphertext)
                AddLeaf(message, part, type);
            else if (!answer)
                WalkMultipart(message, part, false);
        }
        isWhole_ = wasWhole;
        --secureDepth_;
        if (answer && answer->security) security_.pop_back();
        return isAdded;
    }

    // The name "contract.pdf.p7m" also contains that of the file inside.
    void NameSignedFile(const TRFCMessagePart& part, std::size_t first) {
        const std::string name = part.FileName();
        if (content_.Parts().size() != first + 1 || !EndsWithNoCase(name, ".p7m")) return;
        TAttach& file = *content_.Parts()[first];
        if (!file.fileName.empty()) return;
        file.fileName = name.substr(0, name.size() - 4);
        if (file.contentType == kUnknownContentType) file.contentType = ContentTypeOfFileName(file.fileName);
    }

    // Files that the header names: those of messages that wait to be sent, and of older records.
    void AddListedFiles() {
        if (!MayNameFiles()) return;
        const HeaderFields fields = content_.message.Headers();
        for (std::size_t i = 0; i < fields.Count(); ++i) {
            const bool isMessages = EqualNoCase(fields.Name(i), "X-JOX-MESSAGES");
            if (!isMessages && !EqualNoCase(fields.Name(i), "X-JOX-FILES")) continue;
            const std::string names = DecodeHeaderText(fields.RawValue(i));
            for (const std::string& name : SplitFileNames(names, *help_.files, content_.isOurs)) {
                const auto path = help_.files->Find(name, content_.isOurs);
                Ref<TAttach> file = TAttach::FromFile(
                    path.value_or(std::filesystem::path(ReplaceAll(name, "\\", "/")).filename()),
                    content_.isOurs ? Origin::ChosenFile : Origin::Received);
                if (!path) file->body = nullptr;
                if (isMessages) file->contentType = "message/rfc822";
                Add(std::move(file));
            }
        }
    }

    TMsgContent& content_;
    const ContentOptions& options_;
    const ContentHelp& help_;
    std::vector<Ref<TMailSecurityObject>> security_; // of the protected parts around the present one
    std::size_t tnefFiles_ = 0;
    std::uint64_t secureGrowth_ = 0;
    int secureDepth_ = 0, secureParts_ = 0;
    bool isWhole_ = true; // Only protection is between the present part and the root.
    bool hasText_ = false;
};

// Chooses what of the text is shown, and puts that in front.
class BodyChooser {
public:
    BodyChooser(TMsgContent& content, const ContentOptions& options) : content_(content), options_(options) {}

    void Run() {
        std::vector<Ref<TAttach>> versions;
        for (const Ref<TAttach>& part : content_.Parts())
            if (part->isBodyText) versions.push_back(part);
        if (versions.size() == 1 && !versions[0]->IsHtml()) CorrectType(*versions[0]);
        const auto take = [&](const auto& fits) {
            const auto found = std::find_if(versions.begin(), versions.end(),
                                            [&](const Ref<TAttach>& part) { return fits(*part); });
            return found == versions.end() ? Ref<TAttach>() : content_.Remove(found->get());
        };
        Ref<TAttach> html = take([](const TAttach& part) { return part.IsHtml(); });
        Ref<TAttach> text = take([](const TAttach& part) { return part.contentType == "text/plain"; });
        if (!html && !text) text = take([](const TAttach&) { return true; });
        // An invitation that has no other text is described, and can be opened or saved as a file.
        if (text && text->contentType == "text/calendar") {
            text->isBodyText = false;
            content_.Insert(0, text);
            text = MakeText(text);
            text->isBodyText = true;
        }
        // Some programs cut the text into pieces around attachments. Other formats become attachments.
        std::size_t pieces = 0;
        for (const Ref<TAttach>& part : versions) {
            if (part == html || part == text) continue;
            part->isBodyText = part->IsHtml() || part->contentType == "text/plain";
            if (part->isBodyText) content_.Insert(pieces++, content_.Remove(part.get()));
        }

        if (html && html->description.empty()) html->description = "HTML";
        if (text && text->description.empty()) text->description = GetLng(Text::TextPartCaption);

        BodyView view = options_.both;
        if (html && !text) {
            view = options_.onlyHtml;
            if (view != BodyView::Html || options_.keepBoth) text = MakeText(html);
        }
        if (!html) view = BodyView::Text;
        Place(view, std::move(html), std::move(text));
    }

private:
    // Some programs send HTML and call it plain text.
    static void CorrectType(TAttach& part) {
        const Result<std::unique_ptr<InputStream>> body = part.Open();
        char start[256];
        if (!body) return;
        if (const Result<std::size_t> read = (*body)->Read(start, sizeof start);
            read && LooksLikeHtml({start, *read}))
            part.contentType = "text/html";
    }

    static Ref<TAttach> MakeText(const Ref<TAttach>& part) {
        Ref<TAttach> text = part->Clone();
        text->body = std::make_shared<PartAsText>(part);
        text->contentType = "text/plain";
        text->charsetName = "utf-8";
        text->charset = &Utf8Charset();
        text->isCharsetFixed = true;
        text->fileName.clear();
        text->description = GetLng(Text::TextPartCaption);
        return text;
    }

    void Place(BodyView view, Ref<TAttach> html, Ref<TAttach> text) {
        std::vector<Ref<TAttach>> chosen;
        if (options_.keepBoth && html && text && (view == BodyView::Html || view == BodyView::Text)) {
            html->isBodyText = false;
            chosen = {text, html};
        } else if (view == BodyView::Html) {
            chosen = {html};
        } else if (view == BodyView::Text) {
            chosen = {text};
        } else {
            chosen = {html, text};
            if (view == BodyView::TextAndHtml) std::swap(chosen[0], chosen[1]);
        }
        std::size_t place = 0;
        for (Ref<TAttach>& part : chosen)
            if (part) content_.Insert(place++, std::move(part));
    }

    TMsgContent& content_;
    const ContentOptions& options_;
};

// Parts without a name get one by their type; where several would have the same, they are numbered.
void NameParts(const TMsgContent& content) {
    std::map<std::string, std::vector<TAttach*>> byName;
    for (const Ref<TAttach>& part : content.Parts())
        if (part->fileName.empty() && (part->description.empty() || part->IsHtml()))
            byName[part->GetDefaultName()].push_back(part.get());
    for (const auto& [pattern, parts] : byName) {
        const std::size_t place = pattern.find('%');
        for (std::size_t i = 0; i < parts.size(); ++i) {
            std::string number;
            if (parts.size() > 1)
                number = (place == 0 ? "" : "_") + std::string(i < 9 ? "0" : "") + std::to_string(i + 1);
            else if (place == 0)
                number = "1";
            parts[i]->fileName = pattern;
            parts[i]->hasDefaultName = true;
            if (place != std::string::npos) parts[i]->fileName.replace(place, 1, number);
        }
    }
}

}

Status RemoteParts::FetchText(FolderHandle& folder, MessageNumber number) const {
    folder.FetchBodies({{number}});
    return {};
}

ContentOptions ContentOptions::ForViewer(const Settings& settings) {
    const auto viewOf = [](std::int32_t stored) {
        return stored >= 0 && stored <= 3 ? static_cast<BodyView>(stored) : BodyView::Html;
    };
    return {.both = viewOf(settings.Get<"Text-HTML View Mode">()),
            .onlyHtml = viewOf(settings.Get<"HTML View Mode">())};
}

void TMsgContentLoader::Build(TMsgContent& content) const {
    const MessageRecord& record = content.record;
    PartCollector(content, options_, help_).Run();
    if (help_.security) help_.security->ScanInline(content, options_.decrypt);
    // Versions of the text that are not chosen count too, because another view may show them.
    JudgeSignatures(content);
    RestoreIntegrity(content);
    const Charset* charset = FindCharset(content.message.Root().Charset());
    for (const std::uint32_t key : {record.charset, content.folder ? content.folder->GetCharsetKey() : 0})
        if (const Charset* stored = FindCharsetByKey(key); stored && !NamesEncoding(charset))
            charset = stored;
    content.SetDefaultCharset(charset);
    if (record.Is(MessageFlag::CharsetChosen)) content.SetCharset(FindCharsetByKey(record.charset));
    BodyChooser(content, options_).Run();
    NameParts(content);
}

bool HasSealedPart(const TRFCMessage& message) { return HasProtectedPart(message, true); }

Result<Ref<TMsgContent>> TMsgContentLoader::LoadFromFolder(FolderHandle& folder, MessageNumber number) const {
    FolderBase base = folder.OpenBase();
    Result<MessageRecord> record = base->GetRecord(number);
    if (!record) return record.error();
    // Without a way to fetch single parts later, the whole message is needed.
    if (help_.remote && record->Is(MessageFlag::NoBody | MessageFlag::HeaderOnly)) {
        if (auto fetched = help_.remote->FetchText(folder, number);
            !fetched && (record->Is(MessageFlag::NoBody) || folder.IsServerFolder()))
            return fetched.error();
    } else if (!help_.remote && !record->Complete()) {
        folder.FetchBodies({{number}});
    }
    // A signature can be checked only over all of its bytes.
    if (const Result<MessageRecord> now = base->GetRecord(number);
        help_.security && now && now->Is(MessageFlag::SomeParts))
        if (const auto body = base->FindBody(number, TUnixMsgBase::Need::WhatIsThere);
            body && HasProtectedPart(ParseRFCMessage(body->file, body->offset, body->size).ValueOr({})))
            folder.FetchBodies({{number}});
    const Result<Ref<TMailMessage>> message = base->GetMessage(number);
    if (!message) return message.error();
    // What is left of a message that is marked as damaged can still be read. The content's record has the
    // flag.
    const bool isMarked = (*message)->record.Is(MessageFlag::Damaged);
    const Result<StoredBody> body =
        base->FindBody(number, isMarked ? TUnixMsgBase::Need::Unverified : TUnixMsgBase::Need::WhatIsThere);
    if (!body) return body.error();
    return LoadFromBody(folder, **message, *body);
}

Result<Ref<TMsgContent>> TMsgContentLoader::LoadFromBody(FolderHandle& folder, const TMailMessage& message,
                                                         const StoredBody& body) const {
    const Result<TRFCMessage> parsed = ParseRFCMessage(body.file, body.offset, body.size);
    if (!parsed) return parsed.error();

    Ref<TMsgContent> content = MakeRef<TMsgContent>(*parsed);
    content->folder = Ref<FolderHandle>(&folder);
    content->account = Ref<TUser>(&folder.Account());
    content->record = message.record;
    content->tags = message.Get(MessageField::Tags);
    content->isOurs = !message.Get(MessageField::IsOurs).empty();
    if (!content->isOurs)
        content->receiver = message.GetReceiver() ? message.GetReceiver() : folder.AccountId();
    Build(*content);
    return content;
}

Result<Ref<TMsgContent>> TMsgContentLoader::LoadFromFile(const std::filesystem::path& path) const {
    Result<std::unique_ptr<platform::File>> file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return file.error();
    const Result<TRFCMessage> parsed = ParseRFCMessage(std::move(*file));
    if (!parsed) return parsed.error();
    Ref<TMsgContent> content = MakeRef<TMsgContent>(*parsed);
    content->file = path;
    Build(*content);
    return content;
}

Result<Ref<TMsgContent>> TMsgContentLoader::LoadFromAttachment(const TAttach& attachment) const {
    const Result<std::unique_ptr<InputStream>> body = attachment.Open();
    if (!body) return body.error();
    Result<std::shared_ptr<const ByteFile>> file = BufferStream(**body);
    if (!file) return file.error();
    const Result<TRFCMessage> parsed = ParseRFCMessage(std::move(*file));
    if (!parsed) return parsed.error();
    return LoadFromMessage(*parsed);
}

Ref<TMsgContent> TMsgContentLoader::LoadFromMessage(const TRFCMessage& message) const {
    Ref<TMsgContent> content = MakeRef<TMsgContent>(message);
    Build(*content);
    return content;
}

}
