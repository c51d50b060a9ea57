#include "templates/makers/AutoMaker.h"

#include <algorithm>
#include <tuple>

#include "addrbook/Export.h"
#include "core/Log.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/content/ContentServices.h"
#include "message/content/Secrecy.h"
#include "message/maker/AutomaticMail.h"
#include "message/maker/MessageCopy.h"
#include "message/maker/Redirector.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/folders/AccountChoice.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"
#include "templates/makers/TextNames.h"
#include "templates/makers/UnsavedFile.h"

namespace mailer::templates {
namespace {

// What is made from a decrypted message is encrypted in the same way, whatever the template says.
void KeepSecret(const Ref<TMsgContent>& original, MakerOptions& options) {
    const Secrecy secrecy = original ? SecrecyOf(*original) : Secrecy();
    options.encrypt |= secrecy.isSecret;
    if (secrecy.method == Secrecy::Method::Unknown) return;
    options.useSmime = secrecy.method == Secrecy::Method::Smime;
    options.useOpenPgp = !options.useSmime;
}

using Automatic = MakerOptions::Automatic;
using MakerResult = Result<std::unique_ptr<TMessageMakerTpl>>;

Error NoSource() { return {ErrorKind::Invalid, GetLng(NamedText::AutomaticMessageHasNoSource)}; }

// Lists the accounts whose rules have passed a message on. Each rule adds its own account, and refuses what
// it is listed in. Other programs use the field in the same way.
constexpr std::string_view kLoopField = "X-Loop";

using Recipients = std::array<std::string_view, 3>;

// Returns whether a message may bring back by itself what was passed on before. Automatic mail does, such as
// a bounce. So does mail from those to whom it would go now, because some programs pass mail on without
// marking it as automatic. Anybody else may enclose anything.
bool MayReturnMail(const TRFCMessage& message, const Recipients& recipients) {
    if (!MayAnswerAutomatically(message)) return true;
    const std::set<std::string, LessAddress> senders = SendersOf(message.Headers());
    return std::ranges::any_of(recipients, [&](std::string_view list) {
        const TRFCAddressList addresses(list);
        return std::any_of(addresses.begin(), addresses.end(),
                           [&](const TRFCAddressItem& item) { return senders.contains(item.GetAddress()); });
    });
}

// Returns the addresses in a field of a message, and of those attached to it if it may return them.
std::vector<std::string> AddressesIn(const TRFCMessage& message, std::string_view field,
                                     const Recipients& recipients) {
    constexpr std::size_t kMaxAddresses = 50;
    std::vector<std::string> addresses;
    const std::size_t parts = MayReturnMail(message, recipients) ? message.GetPartCount() : 1;
    for (std::size_t i = 0; i < parts; ++i) {
        const TRFCMessagePart part = message.GetPart(i);
        if (!part.BeginsMessage()) continue;
        const HeaderFields fields = part.Headers();
        for (std::size_t k = 0; k < fields.Count(); ++k) {
            if (!EqualNoCase(fields.Name(k), field)) continue;
            for (const TRFCAddressItem& item : TRFCAddressList(UnfoldHeader(fields.RawValue(k)))) {
                const std::string address = AddressKey(item.GetAddress());
                if (addresses.size() < kMaxAddresses && !item.domain.empty() &&
                    std::ranges::count(addresses, address) == 0)
                    addresses.push_back(address);
            }
        }
    }
    return addresses;
}

// The account's settings may have a name before the address, and a comma in the name.
std::string AddressOf(const TUser& account) {
    std::vector<std::string> addresses;
    for (const TRFCAddressItem& item : TRFCAddressList(account.Get(AccountProperty::FromAddress)))
        if (!item.domain.empty()) addresses.push_back(AddressKey(item.GetAddress()));
    return Join(addresses, ", ");
}

// Returns an error if the field has one of the addresses.
Status CheckForAddress(TMessageMakerSource& source, std::string_view field, std::string_view addresses,
                       const Recipients& recipients) {
    const Result<Ref<TMsgContent>> content = source.GetContent();
    if (!content) return content.error();
    const std::vector<std::string> found = AddressesIn((*content)->message, field, recipients);
    for (const TRFCAddressItem& item : TRFCAddressList(addresses))
        if (std::ranges::count(found, AddressKey(item.GetAddress())) > 0)
            return Error(ErrorKind::Refused, GetLng(NamedText::AutomaticMailPassedOnBefore));
    return {};
}

bool HasRecipients(const TMessageMaker& maker) {
    for (const std::string_view name : {"To", "Cc", "Bcc"})
        for (const TRFCAddressItem& item : TRFCAddressList(maker.GetHeader(name)))
            if (!Trim(item.GetAddress()).empty()) return true;
    return false;
}

}

TMsgAutoMaker::TMsgAutoMaker(const TemplateHelp& help, std::shared_ptr<TMessageMakerSource> source)
    : help_(help), source_(std::move(source)) {}

Ref<TUser> TMsgAutoMaker::GetAccount() const {
    return account || !source_ ? account : Ref(&source_->Account());
}

void TMsgAutoMaker::Log(LogLevel level, std::string text) const {
    const Ref<TUser> user = GetAccount();
    PostLogEvent({.time = help_.maker.clock.NowSeconds(),
                  .account = user ? user->Number() : 0,
                  .accountName = user ? user->GetName() : "",
                  .level = level,
                  .category = LogCategory::Filter,
                  .text = std::move(text)});
}

void TMsgAutoMaker::SetRequiredRecipients(std::string recipients, StoreMode mode) {
    const bool isBlank = Trim(recipients).empty();
    if (isBlank) Log(LogLevel::Warning, GetLng(NamedText::ForwardAddressIsBlank));
    to = std::move(recipients);
    storeMode = isBlank ? StoreMode::Park : mode;
}

void TMsgAutoMaker::Execute() {
    const Result<StoredMessage> stored = Run(stop_.get_token());
    outcome = stored ? Outcome::Stored : Outcome::Failed;
    if (!stored)
        Log(stored.error().kind == ErrorKind::Refused ? LogLevel::Warning : LogLevel::Error,
            stored.error().text);
}

bool TMsgAutoMaker::Cancel() {
    stop_.request_stop();
    return true;
}

Status TMsgAutoMaker::FindAccount() {
    if (account || !source_ || !source_->Account().IsRoot() || !IsOutgoing() || !help_.store) return {};
    const Result<Ref<TMsgContent>> original = source_->GetContent();
    if (!original) return original.error();
    const GuessedAccount found = FindAccountOf(help_.store->Accounts(), **original);
    if (!found.isClear) return Error(ErrorKind::Refused, GetLng(NamedText::AutomaticMessageAccountNotClear));
    account = found.account;
    return {};
}

Result<StoredMessage> TMsgAutoMaker::Run(std::stop_token stop) {
    if (const Status found = FindAccount(); !found) return found.error();
    if (!GetAccount()) return Error(ErrorKind::Invalid, GetLng(NamedText::AutomaticMessageHasNoAccount));
    std::optional<NoReadabilityQuestions> quiet;
    if (storeMode != StoreMode::Edit) quiet.emplace();
    const Result<MadeMessage> message = Make(stop);
    if (!message) return message.error();
    if (needsRecipients && !message->hasRecipients)
        return Error(ErrorKind::Invalid, GetLng(NamedText::AutomaticMessageHasNoRecipients));
    return StoreMessage(*message, stop);
}

MakerResult TMsgAutoMaker::CreateMaker(std::stop_token stop) {
    return std::make_unique<TMessageMakerTpl>(GetAccount(), help_, source_, stop);
}

Automatic TMsgAutoMaker::GetAutomatic() const {
    return source_ && storeMode != StoreMode::Edit ? Automatic::Generated : Automatic::No;
}

Status TMsgAutoMaker::ChooseRecipients(std::array<std::string, 3>& texts,
                                       const std::string& messageId) const {
    if (!chooseRecipients) return {};
    std::array<TRFCAddressList, 3> lists;
    for (std::size_t i = 0; i < lists.size(); ++i) lists[i].Parse(texts[i]);
    const auto all = lists;
    if (const Status chosen = chooseRecipients(lists, messageId); !chosen) return chosen;
    for (std::size_t i = 0; i < lists.size(); ++i)
        if (lists[i].size() != all[i].size()) texts[i] = lists[i].ToText();
    return {};
}

// A new message counts as an answer only if it goes back to where the original came from.
bool TMsgAutoMaker::WouldAnswerAutomaticMail(const TMessageMakerTpl& maker) const {
    const Result<Ref<TMsgContent>> original = source_->GetContent();
    if (!original || MayAnswerAutomatically((*original)->message)) return false;
    if (GetAutomatic() == Automatic::Replied) return true;
    const std::set<std::string, LessAddress> senders = SendersOf((*original)->Headers());
    for (const std::string_view name : {"To", "Cc", "Bcc"})
        for (const TRFCAddressItem& item : TRFCAddressList(maker.GetHeader(name)))
            if (senders.contains(item.GetAddress())) return true;
    return false;
}

Result<TMsgAutoMaker::MadeMessage> TMsgAutoMaker::Make(std::stop_token stop) {
    MakerResult created = CreateMaker(stop);
    if (!created) return created.error();
    TMessageMakerTpl& maker = **created;
    if (maker.templateText.empty()) maker.templateText = templateText;
    maker.event = event;
    maker.messageOptions = options;
    maker.omitsLackOfAccount = IsOutgoing();
    const std::string ownMasks = std::exchange(maker.originalParts, originalParts).fileMasks;
    if (!ownMasks.empty() || originalParts.stripAttachments) maker.originalParts.fileMasks = ownMasks;
    maker.SetHeader("To", to);
    maker.SetHeader("Cc", cc);
    maker.SetHeader("Bcc", bcc);
    if (recipientsEnteredByUser)
        for (const std::string& list : {to, cc, bcc}) maker.AllowLocalRecipients(list);
    maker.SetHeader("Subject", subject);
    maker.attachments = attachments;
    std::set<std::string_view> attached;
    for (const std::string& url : urlAttachments) {
        if (!attached.insert(url).second) continue;
        const auto resolve = [store = help_.store, books = help_.books, url] {
            const auto findVCard = [&](const TURLAddrBook& link) {
                return books ? addrbook::VCardOfLink(*books, link) : link.GetVCard();
            };
            return ContentOfURL(*ParseURL(url), *store, findVCard).ValueOr({});
        };
        const auto attachment =
            help_.store ? help_.store->Context().mainQueue.Call(resolve, stop) : std::nullopt;
        if (attachment && *attachment) maker.attachments.push_back(*attachment);
    }

    // A reply is refused before its template runs; for a new message, the template may choose the recipients.
    maker.options.automatic = GetAutomatic();
    const Error refusal(ErrorKind::Refused, GetLng(NamedText::AutomaticMailNotAnswered));
    if (GetAutomatic() == Automatic::Replied && WouldAnswerAutomaticMail(maker)) return refusal;
    if (const Status status = maker.FillIn(); !status) return status.error();
    OverrideTemplate(maker);
    const std::array names = {"To", "Cc", "Bcc"};
    std::array<std::string, 3> recipients;
    std::ranges::transform(names, recipients.begin(), [&](auto name) { return maker.GetHeader(name); });
    if (GetAutomatic() == Automatic::Generated) {
        const Recipients lists = {recipients[0], recipients[1], recipients[2]};
        const std::string own = AddressOf(*GetAccount());
        if (const Status status = CheckForAddress(*source_, kLoopField, own, lists); !status)
            return status.error();
        if (WouldAnswerAutomaticMail(maker)) return refusal;
        const Result<Ref<TMsgContent>> original = source_->GetContent();
        if (!original) return original.error();
        std::vector<std::string> accounts = AddressesIn((*original)->message, kLoopField, lists);
        if (!own.empty()) accounts.push_back(own);
        maker.SetHeader(kLoopField, Join(accounts, ", "));
    }
    if (IsOutgoing() && source_) KeepSecret(source_->GetContent().ValueOr({}), maker.options);
    const auto all = recipients;
    maker.options.messageId = MakeMessageID(&maker.Account(), help_.maker.clock);
    if (const Status chosen = ChooseRecipients(recipients, maker.options.messageId); !chosen)
        return chosen.error();
    for (std::size_t i = 0; i < names.size(); ++i)
        if (recipients[i] != all[i]) maker.SetHeader(names[i], recipients[i]);

    Result<std::shared_ptr<ByteFile>> file = maker.MakeFile();
    if (!file) return file.error();
    return MadeMessage{std::move(*file),     Ref(&maker.Account()),   maker.messageOptions,
                       HasRecipients(maker), maker.TemplateProblem(), maker.LacksAccount()};
}

Ref<FolderHandle> TMsgAutoMaker::GetDefaultFolder(const Ref<TUser>& sender, std::stop_token stop) const {
    return FindStandardFolder(help_, sender, StandardFolder::Outbox, std::move(stop));
}

std::uint32_t TMsgAutoMaker::GetStoreFlags() const {
    return MessageFlag::Read | MessageFlag::SendingConfirmed;
}

Result<StoredMessage> TMsgAutoMaker::StoreMessage(const MadeMessage& message, std::stop_token stop) {
    const Ref<FolderHandle> folder = targetFolder ? targetFolder : GetDefaultFolder(message.account, stop);
    if (!folder && stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
    const std::shared_ptr<StoreAction> action =
        folder ? (help_.actions ? *help_.actions : ActionRegistry::Local()).CreateStoreAction(folder)
               : nullptr;
    if (!action) return Error(ErrorKind::NotFound, GetLng(NamedText::AutomaticMessageHasNoFolder));

    const bool isFaulty = IsOutgoing() && !message.problem.empty();
    const bool mustWait =
        !message.options.delay.empty() || (IsOutgoing() && !message.hasRecipients) || isFaulty;
    const StoreMode mode = mustWait && storeMode != StoreMode::Edit ? StoreMode::Park : storeMode;
    action->mayQueue = true; // The flags below decide.
    NewMessage& stored = action->messages.emplace_back();
    stored.raw = message.file;
    stored.received = help_.maker.clock.NowSeconds();
    stored.isOurs = IsOutgoing();
    if (IsOutgoing() && message.lacksAccount) stored.extra = kNeedsAccount;
    const Result<Ref<TMsgContent>> copied =
        !IsOutgoing() && source_ ? source_->GetContent() : Ref<TMsgContent>();
    if (copied && *copied) stored.extra = NoteReceiver((*copied)->receiver);
    stored.flags = GetStoreFlags();
    if (mode == StoreMode::Park || mode == StoreMode::Edit)
        stored.flags |= MessageFlag::Parked;
    else if (mode != StoreMode::StoreOnly &&
             message.options.split.value_or(message.account->Get(AccountProperty::OfferSplit)))
        stored.flags |= MessageFlag::SplitWanted;
    if (!message.options.delay.empty() && message.hasRecipients && !isFaulty)
        stored.flags |= MessageFlag::Delayed;

    const ActionResult& result = action->ExecuteAndWait(stop);
    const auto replaceKeptFile = [&](std::filesystem::path file) {
        std::error_code ignored;
        if (const auto old = std::exchange(keptFile, std::move(file)); !old.empty())
            std::filesystem::remove(old, ignored);
    };
    if (result.copies.empty()) {
        const Error error = result.whole.value_or(
            Error(result.stopped ? ErrorKind::Cancelled : ErrorKind::Other, result.FirstProblem()));
        // The program may be ending while it waits for the server that has the Outbox.
        if (error.kind == ErrorKind::Cancelled && keepsCancelled && help_.store && folder->IsOutbox() &&
            folder->IsServerFolder()) {
            FileInput text(message.file);
            const auto kept = WriteUnsavedFile(help_.store->Context().files,
                                               folder->Account().GetFile(kUnsavedMessages), "", text);
            kept ? replaceKeptFile(*kept) : LogError("AutoMaker", kept.error().text);
        }
        return error;
    }
    replaceKeptFile({});

    const MessageNumber number = result.copies.front();
    // The editor shows other errors in the text.
    if (isFaulty && (mode == StoreMode::Park || message.lacksAccount)) {
        const std::string notice = FormatText(NamedText::AutomaticMessageHasErrors, message.problem);
        Log(LogLevel::Error, notice);
        TellUser(notice);
    }
    const bool sendsNow =
        mode == StoreMode::SendNow ||
        (mode == StoreMode::AsAccount && !message.account->Get(AccountProperty::DeferredDelivery));
    if (help_.store && sendsNow && help_.sendNow)
        help_.store->Context().mainQueue.Post(
            [send = help_.sendNow, folder, number] { send(folder->Account(), number); });
    if (help_.store && mode == StoreMode::Edit && help_.openEditor)
        help_.store->Context().mainQueue.Post(
            [open = help_.openEditor, folder, number] { open(*folder, number); });
    return StoredMessage{folder, number};
}

// ---- The kinds of automatic messages

namespace {

// These fields are passed to the template. The others are copied as they are.
constexpr std::string_view kFieldsForTemplate[] = {"From", "Reply-To", "To", "Cc", "Organization", "Subject"};

// Makes a new text under the header of the original.
class SameHeaderMaker final : public TMessageMakerTpl {
public:
    using TMessageMakerTpl::TMessageMakerTpl;

private:
    void PrepareHeaders(const TMsgContent& original) override {
        using enum AddressField;
        for (const auto& [name, field] :
             {std::pair("From", From), {"Reply-To", ReplyTo}, {"To", To}, {"Cc", Cc}})
            SetHeader(name, CleanAddressList(original.GetAddressText(field)));
        for (const char* name : {"Organization", "Subject"})
            SetHeader(name, FoldLineBreaks(original.GetHeaderText(name)));
    }
};

// Writes the copy with the date, the id and all further fields of the original.
Status WriteWithHeaderOf(const TRFCMessage& original, const TRFCMessage& copy, OutputStream& output) {
    const Result<MessageCopy> old = MessageCopy::Make(original, original.Root()),
                              made = MessageCopy::Make(copy, copy.Root());
    for (const auto* message : {&old, &made})
        if (!*message) return message->error();
    const HeaderFields oldFields = original.Headers(), madeFields = copy.Headers();
    const auto isOld = [&](std::string_view name) {
        if (EqualNoCase(name, "Date") || EqualNoCase(name, "Message-ID")) return oldFields.Has(name);
        return !madeFields.Has(name) && !StartsWithNoCase(name, "Content-") &&
               std::ranges::none_of(kFieldsForTemplate, [&](auto each) { return EqualNoCase(each, name); });
    };
    const std::string header =
        (*old).GetHeader(isOld) + (*made).GetHeader([&](std::string_view name) { return !isOld(name); });
    const Status status = output.Write(header + "\r\n");
    return status ? made->WriteBody(output) : status;
}

}

MakerResult TAutoReplyMaker::CreateMaker(std::stop_token stop) {
    if (!source_) return NoSource();
    return std::make_unique<TMsgReplyMaker>(GetAccount(), help_, source_, stop);
}

Automatic TAutoReplyMaker::GetAutomatic() const {
    return storeMode == StoreMode::Edit ? Automatic::No : Automatic::Replied;
}

MakerResult TAutoRCRMaker::CreateMaker(std::stop_token stop) {
    if (!source_) return NoSource();
    auto maker = std::make_unique<TMsgReportMaker>(GetAccount(), help_, source_, stop);
    maker->confirmation = confirmation;
    return maker;
}

MakerResult TFwdMsgMaker::CreateMaker(std::stop_token stop) {
    if (!source_) return NoSource();
    auto maker = std::make_unique<TMsgForwardMaker>(GetAccount(), help_, source_, stop);
    maker->passesOn = true;
    std::string& text = maker->templateText = templateText;
    const auto find = [store = help_.store, sender = GetAccount()](const TMailFolder& folder) {
        return FindTemplate(*sender, FindSenderFolder(*store, *sender, folder.Number()),
                            TemplateUse::Forward);
    };
    if (text.empty()) text = TTemplateProcessor(help_, stop).ReadFolder(source_->Folder(), find);
    if (text.empty()) text = GetAccount()->Get(AccountProperty::ForwardTemplate);
    if (text.empty()) text = GetLng(Text::DefaultForwardTemplate);
    return maker;
}

Result<TMsgAutoMaker::MadeMessage> TAutoRedirectMaker::Make(std::stop_token stop) {
    if (!source_) return NoSource();
    const Result<TRFCMessage> message = source_->GetMessage();
    if (!message) return message.error();
    if (const Result<Ref<TMsgContent>> content = source_->GetContent();
        content && (*content)->record.extendedFlags & ExtendedFlag::AwaitsProtection)
        return Error(ErrorKind::Refused, GetLng(NamedText::UnprotectedDraftNotRedirected));
    const Ref<TUser> sender = GetAccount();
    TMessageRedirector redirector(*sender, help_.maker.clock);
    redirector.from = from;
    if (from.empty())
        redirector.from =
            TTemplateProcessor(help_, stop).ReadFolder(source_->Folder(), [&](const TMailFolder& folder) {
                const bool applies = folder.Account().IsRoot() || &folder.Account() == sender.get();
                return std::string(applies ? Trim(folder.Get(FolderProperty::FromAddress)) : "");
            });
    // The folder may have a sender of its own.
    const std::string senders = AddressOf(*sender) + ", " + redirector.from;
    if (!isRequestedByUser)
        if (const Status status = CheckForAddress(*source_, "Resent-From", senders, {to, cc, bcc}); !status)
            return status.error();
    std::array recipients = {to, cc, bcc};
    redirector.messageId = MakeMessageID(sender.get(), help_.maker.clock);
    if (const Status chosen = ChooseRecipients(recipients, redirector.messageId); !chosen)
        return chosen.error();
    std::tie(redirector.to, redirector.cc, redirector.bcc) =
        std::tie(recipients[0], recipients[1], recipients[2]);
    redirector.recipientsEnteredByUser = recipientsEnteredByUser;
    if (originalParts.stripAttachments && HasSealedPart(*message))
        return Error(ErrorKind::Refused, GetLng(NamedText::SealedMailNeedsAttachments));
    if (originalParts.stripAttachments) redirector.attachments = MessageCopy::Attachments::Drop;
    Result<std::shared_ptr<ByteFile>> file =
        crypto::WriteTemporaryFile([&](OutputStream& output) { return redirector.Write(*message, output); });
    if (!file) return file.error();
    MakerOptions protection{.useSmime = !sender->Get(AccountProperty::NoSmime),
                            .useOpenPgp = !sender->Get(AccountProperty::NoOpenPgp)};
    KeepSecret(source_->GetContent().ValueOr({}), protection);
    if (protection.encrypt) {
        MessageProtector* protector =
            ChooseProtector(help_.maker, *sender, protection.useSmime, protection.useOpenPgp);
        if (!protector) return Error(GetLng(NamedText::DecryptedMailNotPassedOn));
        file = crypto::WriteTemporaryFile([&, plain = *file](OutputStream& output) {
            return protector->Protect(plain, *sender, false, true, output, stop);
        });
        if (!file) return file.error();
    }
    return MadeMessage{std::move(*file), sender};
}

TFormattedMaker::TFormattedMaker(const TemplateHelp& help, std::shared_ptr<TMessageMakerSource> source)
    : TMsgAutoMaker(help, std::move(source)) {
    storeMode = StoreMode::StoreOnly;
}

MakerResult TFormattedMaker::CreateMaker(std::stop_token stop) {
    MakerResult maker = keepHeader && source_
                            ? std::make_unique<SameHeaderMaker>(GetAccount(), help_, source_, std::move(stop))
                            : TMsgAutoMaker::CreateMaker(std::move(stop));
    if (maker) (*maker)->passesOn = source_ != nullptr;
    if (maker && carryAttachments) (*maker)->originalParts.fileMasks = "*";
    return maker;
}

// The account cannot sign for the original sender.
void TFormattedMaker::OverrideTemplate(TMessageMakerTpl& maker) const {
    if (keepHeader) maker.options.sign = false;
    // A copy of decrypted text may leave only as the text itself may.
    const Result<Ref<TMsgContent>> original = source_ ? source_->GetContent() : Ref<TMsgContent>();
    const std::string record = original && *original ? (*original)->Headers().Value(kDecryptedField) : "";
    if (!record.empty()) maker.SetHeader(kDecryptedField, record);
}

Result<TMsgAutoMaker::MadeMessage> TFormattedMaker::Make(std::stop_token stop) {
    Result<MadeMessage> made = TMsgAutoMaker::Make(std::move(stop));
    if (!made || !keepHeader || !source_) return made;
    const Result<TRFCMessage> original = source_->GetMessage(), copy = ParseRFCMessage(made->file);
    for (const auto* message : {&original, &copy})
        if (!*message) return message->error();
    Result<std::shared_ptr<ByteFile>> file = crypto::WriteTemporaryFile(
        [&](OutputStream& output) { return WriteWithHeaderOf(*original, *copy, output); });
    if (!file) return file.error();
    made->file = std::move(*file);
    return made;
}

Ref<FolderHandle> TFormattedMaker::GetDefaultFolder(const Ref<TUser>&, std::stop_token) const {
    return source_ ? source_->Folder() : nullptr;
}

std::uint32_t TFormattedMaker::GetStoreFlags() const {
    return (markRead ? MessageFlag::Read : 0) | (park ? MessageFlag::Parked : 0) |
           (markFlagged ? MessageFlag::Flagged : 0);
}

}
