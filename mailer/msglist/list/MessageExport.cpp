#include "msglist/list/MessageExport.h"

#include <QByteArray>
#include <charconv>
#include <map>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "crypto/TemporaryFile.h"
#include "filters/run/OutputFiles.h"
#include "html/parser/Entities.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "msglist/list/TextNames.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/Sending.h"
#include "templates/HtmlLinks.h"
#include "templates/MessagePages.h"

namespace mailer::msglist {
namespace {

namespace fs = std::filesystem;
using Format = ExportTarget::Format;

class FileFinder final : public SendingHelp {
public:
    FileFinder(const TUser& account, const fs::path& dataFolder)
        : folders_({account.GetAttachmentDir()}, dataFolder) {}
    std::vector<std::string> EntriesOfList(std::string_view) const override { return {}; }
    std::optional<fs::path> Find(std::string_view name, bool isOurs) const override {
        return folders_.Find(name, isOurs);
    }
    std::string ContentTypeOf(const fs::path& file) const override { return folders_.ContentTypeOf(file); }

private:
    AttachmentFolders folders_;
};

Status CopyAll(InputStream& input, OutputStream& output) {
    const auto copied = CopyStream(input, output);
    return copied ? Status() : copied.error();
}

std::string PercentEncoded(const fs::path& name) {
    return QByteArray(name.c_str()).toPercentEncoding().toStdString();
}

}

std::int64_t HighestNumberIn(const fs::path& directory, std::string_view extension) {
    std::int64_t highest = 0;
    std::error_code failure;
    for (fs::directory_iterator at(directory, failure), end; !failure && at != end; at.increment(failure)) {
        const std::string stem = at->path().stem().string();
        std::uint32_t number = 0;
        const auto parsed = std::from_chars(stem.data(), stem.data() + stem.size(), number);
        if (parsed.ptr == stem.data() + stem.size() &&
            EqualNoCase(at->path().extension().string(), extension))
            highest = std::max<std::int64_t>(highest, number);
    }
    return highest;
}

Status WriteWholeMessage(FolderHandle& folder, MessageNumber number, const fs::path& dataFolder,
                         OutputStream& output) {
    FolderBase base = folder.OpenBase();
    const auto message = base->GetMessage(number);
    if (!message) return message.error();
    if ((*message)->Get(MessageField::ExternalFiles).empty()) {
        const auto input = base->OpenMessageStream(number);
        return input ? CopyAll(**input, output) : input.error();
    }
    SendableOptions options;
    options.writeBcc = true;
    const auto form =
        WriteSendableForm(base.base, number, FileFinder(folder.Account(), dataFolder), output, options);
    return form ? Status() : form.error();
}

TStdMsgExportAction::TStdMsgExportAction(MailStore& store, const templates::TemplateHelp* help,
                                         std::vector<MessageId> messages, ExportTarget target)
    : store_(store), help_(help), messages_(std::move(messages)), target_(std::move(target)) {
    std::ranges::sort(messages_);
}

void TStdMsgExportAction::Execute() {
    FetchIncomplete();
    if (target_.format != Format::NumberedFiles) {
        status_ = WriteSharedFile();
        return;
    }
    nextNumber_ = HighestNumberIn(target_.path, target_.extension) + 1;
    status_ = platform::MakeFolders(target_.path);
    if (status_)
        status_ = ForEachMessage([this](const Ref<TMsgContent>& content) { return WriteNumbered(*content); });
}

void TStdMsgExportAction::FetchIncomplete() const {
    std::map<std::uint32_t, std::vector<MessageNumber>> incomplete;
    for (const MessageId id : messages_)
        if (const Ref<FolderHandle> folder = store_.FindHandle(id.folder);
            folder && folder->Account().IsAccessible())
            if (const auto record = folder->OpenBase()->GetRecord(id.number);
                record && record->flags & MessageFlag::Incomplete)
                incomplete[id.folder].push_back(id.number);
    // Whatever does not arrive is reported when its turn comes.
    for (const auto& [number, numbers] : incomplete)
        if (const Ref<FolderHandle> folder = store_.FindHandle(number); folder && !ShouldStop())
            folder->FetchBodies(numbers);
}

Result<Ref<TMsgContent>> TStdMsgExportAction::Load(FolderHandle& folder, const TMailMessage& message) const {
    if (message.record.flags & MessageFlag::Incomplete) return Error(GetLng(NamedText::ExportNotDownloaded));
    const fs::path& dataFolder = store_.Context().dataFolder;
    ContentOptions options = target_.format == Format::Text ? ContentOptions::PlainText() : ContentOptions();
    const TMsgContentLoader loader(options,
                                   {std::make_shared<FileFinder>(folder.Account(), dataFolder), {}, {}});
    auto content = loader.LoadFromFolder(folder, message.record.number);
    const bool isRaw = target_.format != Format::Text && target_.format != Format::Html;
    if (!content || !isRaw || message.Get(MessageField::ExternalFiles).empty()) return content;

    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) {
        return WriteWholeMessage(folder, message.record.number, dataFolder, output);
    });
    const auto whole = file ? ParseRFCMessage(*file) : file.error();
    if (!whole) return whole.error();
    (*content)->message = *whole;
    return content;
}

Status TStdMsgExportAction::ForEachMessage(const std::function<Status(const Ref<TMsgContent>&)>& write) {
    if (GetUpdater()) GetUpdater()->Notify(Progress::Maximum, std::ssize(messages_));
    for (const MessageId id : messages_) {
        if (stop_.stop_requested() || ShouldStop()) return Error(ErrorKind::Cancelled, {});
        const Ref<FolderHandle> folder = store_.FindHandle(id.folder);
        const bool isOpen = folder && folder->Account().IsAccessible();
        const auto message =
            isOpen ? folder->OpenBase()->GetMessage(id.number) : Error(GetLng(NamedText::ExportFolderGone));
        const auto content = message ? Load(*folder, **message) : message.error();
        if (!content)
            skipped_.push_back((message ? (*message)->Subject() + ": " : "") + content.error().text);
        else if (const Status written = write(*content); !written)
            return written;
        if (GetUpdater()) GetUpdater()->Notify(Progress::Advance, 1);
    }
    return {};
}

Status TStdMsgExportAction::WriteNumbered(const TMsgContent& content) {
    for (;;) {
        const fs::path path = target_.path / FormatPattern("%8.8d%s", {nextNumber_++, target_.extension});
        std::error_code ignored;
        if (fs::exists(fs::symlink_status(path, ignored))) continue;
        const Status written = filters::WriteRawMessage(content.message, path);
        if (!written && written.error().kind != ErrorKind::Exists) fs::remove(path, ignored);
        return written;
    }
}

Status TStdMsgExportAction::WriteSharedFile() {
    const fs::path path =
        target_.appends ? target_.path
                        : FreshPathIn(target_.path.parent_path(), target_.path.filename().string() + ".new");
    const auto opened = platform::File::Open(
        path, target_.appends ? platform::OpenMode::Create : platform::OpenMode::CreateNew);
    if (!opened) return opened.error();
    platform::File& file = **opened;
    const Result<std::uint64_t> oldSize = file.Size();
    if (!oldSize) return oldSize.error();

    FileOutput output(file, *oldSize);
    bool isFirst = true;
    Status status = ForEachMessage([&](const Ref<TMsgContent>& content) -> Status {
        const bool wasFirst = std::exchange(isFirst, false);
        const bool needsBreak = wasFirst ? *oldSize > 0 : target_.format == Format::Text;
        // The mark tells a browser the encoding, whatever the messages declare.
        const bool needsMark = wasFirst && *oldSize == 0 && target_.format == Format::Html;
        if (const Status begun = output.Write(needsBreak ? "\r\n" : needsMark ? "\xEF\xBB\xBF" : ""); !begun)
            return begun;
        if (target_.format == Format::Mailbox) return filters::WriteMailboxEntry(*content, wasFirst, output);
        if (target_.format == Format::Message) return CopyAll(*content->message.Raw(), output);
        return target_.format == Format::Html ? WriteHtml(*content, output) : WriteText(content, output);
    });
    if (status) status = output.Finish();
    if (status) status = file.Sync();
    if (status && !isFirst && !target_.appends) status = platform::RenameReplacing(path, target_.path);
    if (status && !isFirst) return platform::SyncFolder(path.parent_path());

    if (std::error_code ignored; target_.appends)
        (void)file.Resize(*oldSize);
    else
        fs::remove(path, ignored);
    return status;
}

Status TStdMsgExportAction::WriteText(const Ref<TMsgContent>& content, OutputStream& output) const {
    const Status written = help_
                               ? templates::RenderWithSaveTemplate(
                                     content, output, {.charset = "utf-8", .stop = stop_.get_token()}, *help_)
                               : output.Write(content->GetText().ValueOr({}));
    return written ? output.Write("\r\n") : written;
}

Status TStdMsgExportAction::WriteHtml(const TMsgContent& content, OutputStream& output) const {
    const auto body = std::ranges::find_if(
        content.Parts(), [](const auto& part) { return part->isBodyText && part->IsHtml(); });
    const Result<std::string> text = body == content.Parts().end() ? content.GetText() : (*body)->ReadText();
    if (!text) return text.error();
    if (body == content.Parts().end()) return output.Write("<pre>" + html::EscapeMarkup(*text) + "</pre>");

    // This also empties the links by which the page could show files of this machine.
    templates::EmbeddedHtml page = templates::EmbedPictures(*text, {}, &content);
    const fs::path directory = fs::path(target_.path).replace_extension(".files");
    for (const Ref<TAttach>& picture : page.pictures) {
        if (const Status made = platform::MakeFolders(directory); !made) return made;
        const auto saved = SaveAttachment(*picture, directory, IfExists::Number);
        if (!saved) return saved.error();
        page.html =
            ReplaceAll(std::move(page.html), "cid:" + picture->contentId,
                       PercentEncoded(directory.filename()) + "/" + PercentEncoded(saved->filename()));
    }
    return output.Write(page.html);
}

}
