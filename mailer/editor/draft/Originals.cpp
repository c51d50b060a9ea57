#include "editor/draft/Originals.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "editor/draft/TextNames.h"
#include "message/content/Secrecy.h"
#include "message/text/Url.h"
#include "store/actions/MailActions.h"
#include "templates/makers/OwnMessageHelp.h"

namespace mailer::editor {

namespace {

// Returns the name of an attached message: its subject, numbered if another one has the same.
std::string NameOf(const OriginalRef& original, const std::vector<Ref<TAttach>>& others) {
    constexpr std::string_view kExtension = ".eml";
    const auto stored = original.folder->OpenBase()->GetMessage(original.number);
    const std::string subject(stored ? Trim((*stored)->Subject()) : "");
    const std::size_t count = others.size() + 1;
    if (subject.empty()) return (count < 10 ? "Message0" : "Message") + std::to_string(count) + ".eml";
    const std::string name =
        CleanFileName(ReplaceAll(ReplaceAll(subject, "/", "_"), "\\", "_") + std::string(kExtension));
    const auto isTaken = [&](const std::string& wanted) {
        return std::ranges::any_of(
            others, [&](const Ref<TAttach>& other) { return EqualNoCase(other->fileName, wanted); });
    };
    std::string free = name;
    for (int i = 1; isTaken(free); ++i)
        free = name.substr(0, name.size() - kExtension.size()) + "(" + std::to_string(i) + ")" +
               std::string(kExtension);
    return free;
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

Result<std::vector<Ref<TAttach>>> CopyAsAttachments(const templates::TemplateHelp& help,
                                                    const std::vector<OriginalRef>& originals,
                                                    std::stop_token stop, MessageCopy::Attachments files) {
    std::vector<Ref<TAttach>> parts;
    for (const OriginalRef& original : originals) {
        if (stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
        if (!original.folder) return Gone();
        const Result<TRFCMessage> message = SourceOf(help, original)->GetMessage();
        if (!message) return message.error();
        const Result<MessageCopy> copy = MessageCopy::Make(*message, message->Root(), files);
        if (!copy) return copy.error();
        const auto file =
            crypto::WriteTemporaryFile([&](OutputStream& output) { return copy->Write(output); });
        if (!file) return file.error();
        const Ref<TAttach> part = MakeRef<TAttach>(BodyOfFile(*file), Origin::Received);
        part->contentType = "message/rfc822";
        part->fileName = NameOf(original, parts);
        parts.push_back(part);
    }
    return parts;
}

bool IsDecryptedCopy(const Ref<TAttach>& message) {
    constexpr std::uint64_t kHeaderBytes = 64 * 1024;
    const auto start = BodyWithin(message->body, 0, std::min(kHeaderBytes, message->GetSize().bytes))->Open();
    return start && SecrecyOf(TMsgContent(ParseRFCMessage(ReadAll(**start).ValueOr({})))).isSecret;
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
