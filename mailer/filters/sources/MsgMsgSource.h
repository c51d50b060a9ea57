#pragma once

#include <optional>
#include <string>

#include "core/Ref.h"
#include "filters/conditions/MsgSource.h"
#include "filters/sources/SearchText.h"
#include "store/folders/FolderHandle.h"

namespace mailer {
class TMsgContent;
}

namespace mailer::filters {

// The source for testing many stored messages: quick filters, virtual folders and searches. One object is
// reused for all of them.
//
// It answers from the index record where it can. The header block is read when a field is asked for that the
// index does not hold, and the body only for Body and Entire. It never fetches from a server: what is not
// stored reads as empty.
class TMsgMsgSource : public TMsgSource {
public:
    struct Options {
        // Senders and Recipients are the names and addresses of the index, so they need no header. Senders
        // then lacks Return-Path, Sender, X-Sender and Resent-From.
        bool addressesFromIndex = false;
        // Also search the text and the attachment names inside signed and encrypted parts.
        bool decodeSecureParts = false;
    };

    explicit TMsgMsgSource(const SourceContext& context);
    TMsgMsgSource(const SourceContext& context, Options options);
    ~TMsgMsgSource() override;

    // Turns to another message and drops all cached texts and parameters. `folder` may be null; then only
    // the index record is known.
    void SetMessage(Ref<FolderHandle> folder, Ref<TMailMessage> message);
    // The same inside TUnixMsgBase::ForEach, where the index texts are read only if a condition asks for
    // them. The source must not be tested after the row is gone.
    void SetRow(Ref<FolderHandle> folder, const MessageRow& row);

    // True when a condition asked for a stored text that could not be read.
    bool HasReadFailed() const { return readFailed_; }
    // True when a condition asked for a part of the header that only the server has.
    bool IsHeaderMissing() const { return isHeaderMissing_; }

    std::uint64_t GetSize() override { return Record().size; }
    std::chrono::sys_seconds GetDate() override;
    std::chrono::sys_seconds GetReceivedDate() override { return TimeOf(Record().received); }
    std::int32_t GetColourGroup() override { return Record().colour; }
    Priority GetPriority() override;
    bool TestState(MessageState state) override;
    SignatureStatus GetSignature() override;

protected:
    std::vector<std::string> LoadHeaderValues(std::string_view name) override;
    std::string LoadText(TextKind kind) override;
    std::string GetSenderAddress() override;
    std::vector<std::string> GetRecipientAddresses() override;

    const MessageRecord& Record() const { return row_ ? row_->Record() : message_->record; }
    std::uint32_t CharsetKey() const { return row_ ? row_->GetCharsetKey() : message_->GetCharsetKey(); }
    void NoteReadFailed() { readFailed_ = true; }
    // Reads the same message from another place from now on. The cached texts and the parameters stay.
    void Relocate(Ref<FolderHandle> folder, Ref<TMailMessage> message);
    // Loads the complete content, with its secure parts opened if `decrypt` is set. Null on failure.
    Ref<TMsgContent> LoadContent(bool decrypt);

private:
    void Reset(Ref<FolderHandle> folder);
    std::string_view Indexed(MessageField field) const;
    std::string Decoded(MessageField field) const;
    std::string NameAndAddressOf(MessageField name, MessageField address) const;
    std::optional<std::string> FindIndexedHeader(std::string_view name) const;
    RecordCharset GetCharset() const;
    std::optional<StoredBody> LookUpBody(TUnixMsgBase::Need need);
    const std::optional<StoredBody>& FindBody();
    std::shared_ptr<const LocalFileFinder> MakeFileFinder() const;
    HeaderFields LoadHeader();
    std::string LoadBody(bool withMarkup);
    std::string LoadSecureText(TextKind kind);

    const Options options_;
    Ref<FolderHandle> folder_;
    Ref<TMailMessage> message_;
    const MessageRow* row_ = nullptr;

    std::optional<StoredBody> body_;
    std::string rawHeader_;
    HeaderBlock header_; // looks at rawHeader_
    bool isBodyLookedUp_ = false, isHeaderLoaded_ = false, readFailed_ = false, isHeaderMissing_ = false;
};

// The names of a content's attachments, one per line.
std::string AttachmentNamesOf(const TMsgContent& content);
SignatureStatus SignatureOf(const TMsgContent& content);

}
