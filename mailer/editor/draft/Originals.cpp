#include "editor/draft/Originals.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "editor/draft/Preparation.h"
#include "editor/draft/TextNames.h"
#include "message/content/CalendarText.h"
#include "message/content/TextPieces.h"
#include "message/text/Url.h"
#include "store/actions/MailActions.h"
#include "templates/makers/OwnMessageHelp.h"

namespace mailer::editor {

namespace {

// Names attached messages after their subjects, and numbers those with the same one.
class AttachmentNames {
public:
    std::string Take(const OriginalRef& original) {
        constexpr std::string_view kExtension = ".eml";
        const auto stored = original.folder->OpenBase()->GetMessage(original.number);
        const std::string subject(stored ? Trim((*stored)->Subject()) : "");
        ++count_;
        if (subject.empty())
            return (count_ < 10 ? "Message0" : "Message") + std::to_string(count_) + std::string(kExtension);
        const std::string name =
            CleanFileName(ReplaceAll(ReplaceAll(subject, "/", "_"), "\\", "_") + std::string(kExtension));
        const auto [first, isFree] = last_.try_emplace(ToLowerAscii(name), 0);
        if (isFree) return name;
        const std::string stem = name.substr(0, name.size() - kExtension.size());
        for (int& last = first->second;;) {
            std::string numbered = stem + "(" + std::to_string(++last) + ")" + std::string(kExtension);
            if (last_.try_emplace(ToLowerAscii(numbered), 0).second) return numbered;
        }
    }

private:
    int count_ = 0;
    std::map<std::string, int> last_; // The last number that was added to each name.
};

// Replaces all parts by those of an enclosed message. Returns false if that cannot be read.
bool ReplaceByParts(TMsgContent& original, const TAttach& enclosed) {
    const Result<Ref<TMsgContent>> inner =
        TMsgContentLoader({.both = BodyView::TextAndHtml}).LoadFromAttachment(enclosed);
    if (!inner) return false;
    while (!original.Parts().empty()) original.Remove(original.Parts().back().get());
    for (const Ref<TAttach>& part : (*inner)->Parts()) {
        part->security.insert(part->security.begin(), enclosed.security.begin(), enclosed.security.end());
        original.Add(part);
    }
    return true;
}

void UnpackWrapped(TMsgContent& original) {
    const Ref<TAttach> wrapped = FindWrappedMessage(original);
    // Without a footer, the list's mail is nothing but the wrapped message. One that the sender has forwarded
    // as a file is in a multipart.
    if (!wrapped || (!wrapped->isInline && wrapped->part.Parent())) return;
    std::vector<Ref<TAttach>> others = original.Parts();
    std::erase(others, wrapped);
    if (ReplaceByParts(original, *wrapped))
        for (const Ref<TAttach>& part : others) original.Add(part);
}

void DescribeInvitation(TMsgContent& original) {
    const std::vector<Ref<TAttach>>& parts = original.Parts();
    const auto calendar = std::ranges::find_if(parts, [&](const Ref<TAttach>& part) {
        return part->contentType == "text/calendar" && part->isAlternative && part != parts.front() &&
               part->security == parts.front()->security;
    });
    if (calendar == parts.end()) return;
    const Result<std::string> source = (*calendar)->ReadText(), text = ReadWholeText(original);
    if (!source || !text) return;
    const Ref<TMsgContent> description = TMsgContentLoader().LoadFromMessage(ParseRFCMessage(
        "Content-Type: text/plain; charset=utf-8\r\n\r\n\r\n" + DescribeCalendar(*source, *text)));
    const Ref<TAttach> piece = description->Parts().front();
    piece->security = parts.front()->security;
    original.Add(piece);
}

Error Gone() { return {ErrorKind::NotFound, GetLng(NamedText::EdOriginalGone)}; }

}

std::shared_ptr<TMessageMakerSource> SourceOf(const templates::TemplateHelp& help,
                                              const OriginalRef& original) {
    return std::make_shared<TMessageMakerSource>(
        original.folder, original.number,
        std::make_shared<templates::OwnMessageHelp>(help, original.folder->Account()));
}

std::string LinkTo(const MailStore& store, const OriginalRef& original, const std::string& action) {
    if (!original.folder) return {};
    const TMailFolder* folder = store.FindFolderByNumber(original.folder->FolderNumber());
    const auto message = original.folder->OpenBase()->GetMessage(original.number);
    if (!folder || !message) return {};
    TURLMsgID link;
    const std::string_view id = (*message)->Get(MessageField::MessageId);
    if (id.size() > 2) link.messageId = id.substr(1, id.size() - 2);
    link.folder = folder->GetPath();
    link.number = original.number;
    link.action = action;
    return link.GetURL();
}

Result<Ref<TMsgContent>> LoadOriginal(const templates::TemplateHelp& help, ContentHelp loading,
                                      const OriginalRef& original) {
    if (!original.folder) return Gone();
    loading.files = std::make_shared<templates::OwnMessageHelp>(help, original.folder->Account());
    const ContentOptions options{.both = BodyView::TextAndHtml, .decrypt = loading.security != nullptr};
    return TMsgContentLoader(options, std::move(loading)).LoadFromFolder(*original.folder, original.number);
}

void TakePartsOfWrapped(TMsgContent& original) {
    constexpr int kMaxNesting = 10;
    for (int depth = 0; depth < kMaxNesting; ++depth) {
        const Ref<TAttach> wrapped = FindWrappedMessage(original);
        if (!wrapped || !ReplaceByParts(original, *wrapped)) return;
    }
}

void CompleteText(TMsgContent& original) {
    UnpackWrapped(original);
    DescribeInvitation(original);
}

Status Decrypt(const EditorHooks& hooks, TMessageMakerSource& original, std::stop_token stop) {
    const Result<Ref<TMsgContent>> sealed = original.GetContent();
    const Result<TRFCMessage> message = original.GetMessage();
    if (!message) return message.error();
    if (!hooks.decrypt) return {};
    const auto decrypted = hooks.decrypt(*message, stop);
    if (!decrypted)
        return decrypted.error().kind == ErrorKind::NotFound ? Status() : Status(decrypted.error());
    const Result<TRFCMessage> parsed = ParseRFCMessage(*decrypted);
    if (!parsed) return parsed.error();
    const Ref<TMsgContent> content =
        TMsgContentLoader({.both = BodyView::TextAndHtml}).LoadFromMessage(*parsed);
    content->account = (*sealed)->account;
    content->folder = (*sealed)->folder;
    content->record = (*sealed)->record;
    content->receiver = (*sealed)->receiver;
    original.UseDecrypted(content);
    return {};
}

Result<CopiedMessages> CopyAsAttachments(const templates::TemplateHelp& help, const EditorHooks& hooks,
                                         const std::vector<OriginalRef>& originals,
                                         MessageCopy::Attachments files,
                                         const std::function<bool(std::size_t)>& goesOn,
                                         std::stop_token stop) {
    // All copies share one file. A file for each could use up the limit on open files.
    const auto file = crypto::MakeTemporaryFile();
    if (!file) return file.error();
    FileOutput output(**file);
    AttachmentNames names;
    CopiedMessages copies;
    for (const OriginalRef& original : originals) {
        if (!goesOn(copies.parts.size())) return Error(ErrorKind::Cancelled, {});
        if (!original.folder) return Gone();
        const std::shared_ptr<TMessageMakerSource> source = SourceOf(help, original);
        if (const Result<TRFCMessage> message = source->GetMessage(); !message) return message.error();
        if (const Result<Ref<TMsgContent>> content = source->GetContent())
            copies.hasSecretDraft |= ((*content)->record.extendedFlags & ExtendedFlag::PlainSecret) != 0;
        const Status decrypted = Decrypt(hooks, *source, stop);
        if (stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
        const Result<TRFCMessage> message = source->GetMessage();
        if (!message) return message.error();
        const Result<MessageCopy> copy = MessageCopy::Make(*message, message->Root(), files);
        if (!copy) return copy.error();
        const std::uint64_t start = output.Position();
        if (const Status written = copy->Write(output); !written) return written.error();
        const Ref<TAttach> part =
            MakeRef<TAttach>(BodyOfFile(*file, start, output.Position() - start), Origin::Received);
        part->contentType = "message/rfc822";
        part->fileName = names.Take(original);
        copies.parts.push_back(part);
        if (!decrypted) copies.stillEncrypted.push_back(part->fileName);
    }
    if (const Status written = output.Finish(); !written) return written.error();
    return copies;
}

void KeepSecretCopies(Draft& draft, const CopiedMessages& messages) {
    constexpr std::uint64_t kHeaderBytes = 64 * 1024;
    KeepSecret(draft, {.isSecret = messages.hasSecretDraft});
    for (const Ref<TAttach>& message : messages.parts) {
        const auto start =
            BodyWithin(message->body, 0, std::min(kHeaderBytes, message->GetSize().bytes))->Open();
        if (!start) continue;
        Secrecy secrecy = SecrecyOf(TMsgContent(ParseRFCMessage(ReadAll(**start).ValueOr({}))));
        if (draft.options.encrypt) secrecy.method = Secrecy::Method::Unknown;
        KeepSecret(draft, secrecy);
    }
}

Status PassOn(const templates::TemplateHelp& help, templates::TMsgAutoMaker& maker,
              const OriginalRef& original, std::stop_token stop) {
    const TrackedMessage tracked =
        help.actions->Tracker()->Track({original.folder->FolderNumber(), original.number});
    if (const auto stored = maker.Run(stop); !stored) return stored.error();
    help.actions->ChangeTracked(tracked, {.setFlags = MessageFlag::Forwarded});
    return {};
}

}
