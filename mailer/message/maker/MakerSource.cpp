#include "message/maker/MakerSource.h"

#include "core/Texts.h"
#include "core/platform/File.h"
#include "message/maker/TextNames.h"
#include "message/rfc822/LocalFiles.h"

namespace mailer {

TMessageMakerSource::TMessageMakerSource(Ref<FolderHandle> folder, MessageNumber number,
                                         std::shared_ptr<const SendingHelp> help)
    : account_(&folder->Account()), folder_(std::move(folder)), number_(number), help_(std::move(help)) {}

TMessageMakerSource::TMessageMakerSource(Ref<TUser> account, std::filesystem::path file)
    : account_(std::move(account)), file_(std::move(file)) {}

TMessageMakerSource::TMessageMakerSource(Ref<TUser> account, TRFCMessage message)
    : account_(std::move(account)), given_(std::move(message)) {}

Result<Ref<TMsgContent>> TMessageMakerSource::GetContent() {
    if (content_) return content_;
    // The sender's own plain text comes first, because it is the one to quote.
    const TMsgContentLoader loader({.both = BodyView::TextAndHtml}, {.files = help_});
    Result<Ref<TMsgContent>> content = folder_          ? loader.LoadFromFolder(*folder_, number_)
                                       : !file_.empty() ? loader.LoadFromFile(file_)
                                                        : loader.LoadFromMessage(given_);
    if (!content) return content;
    content_ = std::move(*content);
    content_->account = account_;
    return content_;
}

Result<TRFCMessage> TMessageMakerSource::GetMessage() {
    if (message_.Root()) return message_;
    const Result<Ref<TMsgContent>> content = GetContent();
    if (!content) return content.error();
    Result<TRFCMessage> message =
        NamesLocalFiles((*content)->message) ? Complete(**content) : (*content)->message;
    if (message) message_ = *message;
    return message;
}

Result<TRFCMessage> TMessageMakerSource::Complete(const TMsgContent& content) const {
    if (content.isOurs && !help_)
        return Error(ErrorKind::NotFound, GetLng(NamedText::MessageFilesNotAvailable));
    Result<std::unique_ptr<platform::File>> opened = platform::File::Temporary();
    if (!opened) return opened.error();
    const std::shared_ptr<platform::File> file = std::move(*opened);
    FileOutput output(*file);
    Status status;
    if (help_) {
        // From somebody else they may be anything, and only those found below an attachment folder are his.
        const Result<Envelope> written = MakeSendableMessage(
            content.message, *help_, output,
            {.isOurs = content.isOurs, .writeBcc = true, .skipMissingFiles = !content.isOurs});
        if (!written) status = written.error();
    } else {
        status = CopyWithoutLocalFiles(content.message, output);
    }
    if (status) status = output.Finish();
    if (!status) return status.error();
    return ParseRFCMessage(file);
}

}
