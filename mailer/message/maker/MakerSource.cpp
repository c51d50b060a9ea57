#include "message/maker/MakerSource.h"

#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/maker/MakerParts.h"
#include "message/maker/TextNames.h"
#include "message/rfc822/LocalFiles.h"
#include "store/msgbase/TextNames.h"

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

Status TMessageMakerSource::ShowChanged(Ref<FolderHandle> folder, const TMailMessage& message) {
    const Result<Ref<TMsgContent>> content = GetContent();
    if (!content) return content.error();
    folder_ = std::move(folder);
    account_ = Ref(&folder_->Account());
    memo_ = message.Memo();
    (*content)->folder = folder_;
    (*content)->account = account_;
    (*content)->tags = message.Get(MessageField::Tags);
    MessageRecord& record = (*content)->record;
    record.number = 0; // What is stored does not have the changes yet.
    record.flags = (record.flags & ~MessageFlag::Parked) | (message.record.flags & MessageFlag::Parked);
    return {};
}

Result<TRFCMessage> TMessageMakerSource::GetMessage() {
    if (message_.Root()) return message_;
    const Result<Ref<TMsgContent>> content = GetContent();
    if (!content) return content.error();
    // Without a connection, only the text of a message on a server may be stored, and its files would be
    // lost.
    if (!(*content)->record.Complete())
        return Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotFetched));
    Result<TRFCMessage> message =
        NamesLocalFiles((*content)->message) ? Complete(**content) : (*content)->message;
    if (message) message_ = *message;
    return message;
}

Result<TRFCMessage> TMessageMakerSource::Complete(const TMsgContent& content) const {
    if (content.isOurs && !help_)
        return Error(ErrorKind::NotFound, GetLng(NamedText::MessageFilesNotAvailable));
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) {
        if (!help_) return CopyWithoutLocalFiles(content.message, output);
        // In a received message, only files in an attachment folder are found; other names are ignored.
        const Result<Envelope> written = MakeSendableMessage(
            content.message, *help_, output,
            {.isOurs = content.isOurs,
             .writeBcc = true,
             .skipMissingFiles = !content.isOurs,
             .uuencodeFiles = PartStyle::Of(*account_).uuencodeFiles,
             .headerEncoding = static_cast<HeaderEncoding>(account_->Get(AccountProperty::HeaderEncoding))});
        return written ? Status() : Status(written.error());
    });
    if (!file) return file.error();
    return ParseRFCMessage(*file);
}

}
