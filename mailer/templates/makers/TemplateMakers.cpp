#include "templates/makers/TemplateMakers.h"

#include <algorithm>

#include "core/DataFiles.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "html/text/HtmlToText.h"
#include "message/content/ContentServices.h"
#include "message/content/Secrecy.h"
#include "message/maker/AutomaticMail.h"
#include "message/maker/OriginalParts.h"
#include "message/maker/TextNames.h"
#include "templates/HeaderValues.h"
#include "templates/HtmlLinks.h"

namespace mailer::templates {

Ref<FolderHandle> FindStandardFolder(const TemplateHelp& help, const Ref<TUser>& account, StandardFolder kind,
                                     std::stop_token stop) {
    if (!help.store) return {};
    const auto find = [store = help.store, account, kind] {
        const bool hasCommonFolder = kind == StandardFolder::Junk || kind == StandardFolder::Quarantine;
        if (account->IsRoot() ? !hasCommonFolder : !store->Accounts().FindByNumber(account->Number()))
            return Ref<FolderHandle>();
        const Result<TMailFolder*> folder = store->Folders(*account).Ensure(kind);
        return folder ? (*folder)->Handle() : Ref<FolderHandle>();
    };
    return help.store->Context().mainQueue.Call(find, std::move(stop)).value_or(nullptr);
}

Result<Ref<TAttach>> MakeOwnCard(StoredFiles& files, const TUser& account) {
    const std::filesystem::path file = account.GetFile(DataFiles::AccountCard);
    if (std::error_code ignored; !std::filesystem::exists(file, ignored)) return Ref<TAttach>();
    Result<std::string> text = files.Read(file);
    if (!text) return text.error();
    auto card = MakeRef<TAttach>(BodyOfBytes(std::move(*text)), Origin::ChosenFile);
    card->fileName = kOwnCardName;
    card->contentType = kOwnCardType;
    return card;
}

namespace {

// Returns the address of a list that has put itself in the author's place: "Fred via Dev <dev@lists.org>",
// sent to dev@lists.org. A newsletter has its own address there, too, but is not sent to it. Without fields
// of a list, "Anna via Office" may be a person who has sent a copy to herself, unless the author is in
// Reply-To.
std::string FindListInFrom(const TMsgContent& original) {
    const HeaderFields fields = original.Headers();
    bool isFromList = false;
    for (std::size_t i = 0; i < fields.Count(); ++i) isFromList |= StartsWithNoCase(fields.Name(i), "List-");
    const TRFCAddressList replyTo(original.GetAddressText(AddressField::ReplyTo));
    const TRFCAddressList recipients(original.GetAddressText(AddressField::To) + ", " +
                                     original.GetAddressText(AddressField::Cc));
    const std::string listId = original.GetHeaderText("List-Id");
    for (const TRFCAddressItem& sender : TRFCAddressList(original.GetAddressText(AddressField::From))) {
        const std::string address = sender.GetAddress();
        std::string id = address; // The id of dev@lists.org is "dev.lists.org".
        std::ranges::replace(id, '@', '.');
        const bool isReplaced = FindNoCase(sender.GetDisplayName(), " via ") != std::string::npos &&
                                (isFromList || std::ranges::any_of(replyTo, [&](const TRFCAddressItem& item) {
                                     return !IsSameAddress(item.GetAddress(), address);
                                 }));
        if (!isReplaced && FindNoCase(listId, "<" + id + ">") == std::string::npos) continue;
        for (const TRFCAddressItem& recipient : recipients)
            if (IsSameAddress(recipient.GetAddress(), address)) return address;
    }
    return {};
}

}

bool IsListAddress(const TMsgContent& original, std::string_view address) {
    const std::string posting = original.GetHeaderText("List-Post");
    for (std::string_view rest = posting; !rest.empty();) {
        CutToken(rest, '<');
        const auto link = ParseURL(Trim(CutToken(rest, '>')));
        if (const auto* mailTo = dynamic_cast<const TURLMailTo*>(link.get()))
            for (const TRFCAddressItem& item : TRFCAddressList(mailTo->to))
                if (IsSameAddress(item.GetAddress(), address)) return true;
    }
    return false;
}

std::string GetAuthor(const TMsgContent& original) {
    const std::string list = FindListInFrom(original);
    std::vector<std::string> authors;
    for (const AddressField field : {AddressField::From, AddressField::ReplyTo}) {
        for (const TRFCAddressItem& item : TRFCAddressList(CleanAddressList(original.GetAddressText(field))))
            if (!IsListAddress(original, item.GetAddress()) && !IsSameAddress(item.GetAddress(), list))
                authors.push_back(item.GetFullText());
        if (!authors.empty()) break;
    }
    return Join(authors, ", ");
}

std::string GetReplyRecipients(const TMsgContent& original, const TUser& account) {
    const std::string replyTo = CleanAddressList(original.GetAddressText(AddressField::ReplyTo));
    const std::string from = CleanAddressList(original.GetAddressText(AddressField::From));
    const TRFCAddressList entries(replyTo);
    if (std::ranges::any_of(
            entries, [&](const TRFCAddressItem& item) { return !item.domain.empty() || from.empty(); })) {
        const std::string address = entries[0].GetAddress(), name = entries[0].GetDisplayName();
        if (account.Get(AccountProperty::NoFromInReplies) || entries.size() > 1 ||
            (!name.empty() && name != address))
            return replyTo;
        // Mailing lists put their own address there. It must not be remembered as that of the sender.
        for (const AddressField field : {AddressField::To, AddressField::Cc})
            for (const TRFCAddressItem& item : TRFCAddressList(original.GetAddressText(field)))
                if (IsSameAddress(item.GetAddress(), address)) return replyTo;
        // The list may also have been a blind copy's recipient.
        if (IsListAddress(original, address)) return replyTo;
        // Some programs use an address as the name, which would then stand for another address.
        const std::string author = TRFCAddressList(from)[0].GetDisplayName();
        if (author.find('@') != author.npos) return replyTo;
        return CleanAddressList(FormatSenderAddress(author, address));
    }
    if (!from.empty()) return from;
    const std::string returnPath = CleanAddressList(GetHeaderValues(original, "Return-Path"));
    return returnPath.empty() ? CleanAddressList(original.GetAddressText(AddressField::Sender)) : returnPath;
}

GuessedAccount FindAccountOf(const AccountList& accounts, const TMsgContent& original) {
    if (original.account && !original.account->IsRoot()) return {original.account, true};
    using enum AddressField;
    return GuessAccount(
        accounts, {.senders = original.GetAddressText(From),
                   .recipients = original.GetAddressText(To) + ", " + original.GetAddressText(Cc) + ", " +
                                 original.GetAddressText(Bcc),
                   .isOurs = original.isOurs,
                   .receiver = original.receiver,
                   .isRedirected = [&] { return HasResentFields(original.Headers()); }});
}

// ---- New messages

TMessageMakerTpl::TMessageMakerTpl(Ref<TUser> account, const TemplateHelp& help,
                                   std::shared_ptr<TMessageMakerSource> source, std::stop_token stop)
    : TMessageMaker(std::move(account), help.maker, stop),
      source_(std::move(source)),
      help_(help),
      stop_(std::move(stop)) {}

Status TMessageMakerTpl::FillIn() {
    if (!outcome_) outcome_ = RunTemplate();
    return *outcome_;
}

std::unique_ptr<TAccountTemplate> TMessageMakerTpl::CreateProcessor() {
    return std::make_unique<TAccountTemplate>(help_, stop_);
}

Status TMessageMakerTpl::RunTemplate() {
    const Result<Ref<TMsgContent>> original = source_ ? source_->GetContent() : Ref<TMsgContent>();
    if (!original) return original.error();
    if (*original) PrepareHeaders(**original);

    const std::unique_ptr<TAccountTemplate> created = CreateProcessor();
    TAccountTemplate& processor = *created;
    GiveTo(processor, *original);
    std::string text = processor.Process(templateText);
    if (!processor.GetStatus()) return processor.GetStatus();
    templateProblem_ = processor.state.problem;
    lacksAccount_ = processor.state.lacksAccount;
    SetAccount(processor.Account());
    originalParts = processor.state.originalParts;
    if (Status status = BuildBody(std::move(text), processor); !status) return status;
    TakeFrom(processor);

    if (help_.store && messageOptions.attachVCard) {
        const Result<Ref<TAttach>> card = MakeOwnCard(help_.store->Context().files, Account());
        if (!card) return card.error();
        if (*card) Add(std::make_unique<TMsgMakerSinglePart>(*card));
    }
    for (const auto& [name, card] : messageOptions.cards) Add(std::make_unique<TMsgMakerSinglePart>(card));
    for (const Ref<TAttach>& attachment : attachments) Add(std::make_unique<TMsgMakerSinglePart>(attachment));
    for (const TemplateAttachment& chosen : processor.state.attachments)
        if (!chosen.file.empty())
            Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(chosen.file, Origin::Template)));
    return source_ ? AddOriginalParts() : Status();
}

void TMessageMakerTpl::GiveTo(TAccountTemplate& processor, const Ref<TMsgContent>& original) const {
    const Ref<TUser> account(&Account());
    const Ref<FolderHandle> folder =
        original ? original->folder : FindStandardFolder(help_, account, StandardFolder::Inbox, stop_);
    processor.SetContext(account, folder);
    if (original) processor.SetOriginal(original, true);
    processor.state.headers.clear();
    for (const std::string& name : HeaderNames()) processor.SetHeader(name, GetHeader(name));
    processor.state.options = messageOptions;
    processor.state.originalParts = originalParts;
    processor.state.event = event;
    if (source_) processor.state.memo = WithCrLf(source_->Memo());
    processor.state.omitsLackOfAccount = omitsLackOfAccount;
}

void TMessageMakerTpl::TakeFrom(TAccountTemplate& processor) {
    for (const auto& [name, value] : processor.state.headers) {
        if (processor.IsAddressHeader(name))
            SetAddressHeader(name, value);
        else
            SetHeader(name, value);
    }
    for (const std::string& list : processor.state.enteredRecipients) AllowLocalRecipients(list);
    if (const std::string& name = processor.state.charset; !name.empty())
        if (const Charset* charset = FindCharset(name); charset && charset->IsAsciiCompatible())
            SetCharset(charset);

    const MessageOptions& chosen = messageOptions = processor.state.options;
    options.sign = chosen.sign.value_or(Account().Get(AccountProperty::SignCompleted));
    options.encrypt = chosen.encrypt.value_or(Account().Get(AccountProperty::EncryptCompleted));
    options.useSmime = chosen.useSmime.value_or(!Account().Get(AccountProperty::NoSmime));
    options.useOpenPgp = chosen.useOpenPgp.value_or(!Account().Get(AccountProperty::NoOpenPgp));
    options.askReadingConfirmation = chosen.askReadingConfirmation.value_or(false);
    options.askReceipt = chosen.askReceipt.value_or(false);
    if (chosen.priority != 0)
        options.priority =
            chosen.priority > 0 ? TMsgHeaderMaker::Priority::High : TMsgHeaderMaker::Priority::Low;
    options.postponedUntil = chosen.delay;
}

Status TMessageMakerTpl::BuildBody(std::string text, const TAccountTemplate& processor) {
    if (!processor.IsHtml()) {
        Add(std::make_unique<TMsgMakerTextPart>(text));
        return {};
    }
    SetCharset(&Utf8Charset());
    const EmbeddedHtml body = EmbedPictures(text, processor.GetOwnLinks(), processor.state.original.get());
    Add(MakeHtmlPart(body.html, body.pictures));
    return {};
}

Status TMessageMakerTpl::AddOriginalParts() {
    const OriginalPartOptions& wanted = originalParts;
    if (!passesOn && !wanted.attachHeader && !wanted.attachMessage && wanted.fileMasks.empty()) return {};
    const Result<TRFCMessage> message = source_->GetMessage();
    if (!message) return message.error();
    // The template could not use the text of such a message, so only the whole message has it.
    const bool isSealed = passesOn && HasSealedPart(*message);
    if (isSealed && (wanted.stripAttachments || (!wanted.attachMessage && wanted.fileMasks.empty())))
        return Error(ErrorKind::Refused, GetLng(NamedText::SealedMailNeedsAttachments));
    if (wanted.attachHeader) {
        Result<std::unique_ptr<TMsgMakerPart>> header = MakeOriginalHeaderPart(*message);
        if (!header) return header.error();
        Add(std::move(*header));
    }
    using Attachments = MessageCopy::Attachments;
    if (wanted.attachMessage || isSealed)
        Add(MakeOriginalMessagePart(*message,
                                    wanted.stripAttachments ? Attachments::Drop : Attachments::Keep));
    // "*" is the default of forwarding. It yields when the files are unwanted or travel inside the original.
    const bool isDefaultMask = wanted.fileMasks == "*";
    if (isSealed || wanted.fileMasks.empty() ||
        (isDefaultMask && (wanted.attachMessage || wanted.stripAttachments)))
        return {};
    for (std::unique_ptr<TMsgMakerPart>& file : MakeOriginalFileParts(*message, wanted.fileMasks))
        Add(std::move(file));
    return {};
}

// ---- Replies

void TMsgReplyMaker::PrepareHeaders(const TMsgContent& original) {
    std::vector<std::string> references = original.Headers().References();
    if (std::string id = original.Headers().MessageId(); !id.empty()) {
        std::erase(references, id);
        references.push_back(std::move(id));
    }
    SetHeader("References", Join(references, " "));
    const std::string subject = FoldLineBreaks(original.GetHeaderText("Subject"));
    SetHeader("Subject", MakeSubject(WithoutDecryptedMarkers(subject)));
    SetHeader("To", GetRecipients(original));
    const Charset* charset = original.GetCharset();
    if (charset && charset != &DefaultCharset() && charset->IsAvailable() && charset->IsAsciiCompatible())
        SetCharset(charset);
}

std::string TMsgReplyMaker::MakeSubject(std::string_view originalSubject) const {
    const ReplyPrefixes prefixes = ParseRePrefix(originalSubject);
    return FormatRePrefix(Account().Get(AccountProperty::DoNotNumberReplies) ? 1 : prefixes.count + 1)
        .append(prefixes.rest);
}

std::string TMsgReplyMaker::GetRecipients(const TMsgContent& original) const {
    const std::string recipients = GetReplyRecipients(original, Account());
    if (options.automatic != MakerOptions::Automatic::Replied) return recipients;
    // Otherwise one forged message with many senders would make this account write to all of them.
    const TRFCAddressList list(recipients);
    return list.size() > 1 ? list[0].GetFullText() : recipients;
}

std::string TMsgForwardMaker::MakeSubject(std::string_view originalSubject) const {
    std::string_view rest = Trim(originalSubject);
    while (StartsWithNoCase(rest, "Fwd:")) rest = Trim(rest.substr(4));
    return "Fwd: " + std::string(rest);
}

std::string TMsgReportMaker::MakeSubject(std::string_view) const {
    return GetLng(NamedText::ReadingConfirmationSubject);
}

std::string TMsgReportMaker::GetRecipients(const TMsgContent& original) const {
    const std::optional<ReadingRequest> request = FindReadingRequest(original.message);
    return request ? CleanAddressList(request->recipients.ToHeaderText()) : "";
}

Status TMsgReportMaker::BuildBody(std::string text, const TAccountTemplate& processor) {
    if (!processor.state.original)
        return Error(ErrorKind::Refused, GetLng(NamedText::NoConfirmationRequested));
    originalParts.attachHeader = false; // The report has it already.
    return FillReadingConfirmation(*this, processor.state.original->message, confirmation,
                                   processor.IsHtml() ? html::HtmlToPlainText(text) : text);
}

}
