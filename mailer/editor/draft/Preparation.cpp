#include "editor/draft/Preparation.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "message/charsets/Charset.h"
#include "message/content/TextPieces.h"
#include "message/maker/AutomaticMail.h"
#include "message/maker/MessageMaker.h"
#include "message/rfc822/AddressList.h"
#include "message/text/Url.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::editor {

namespace {

using templates::CleanAddressList;

// The fields that the assembly writes from options, or afresh for every version.
constexpr std::string_view kDerivedFields[] = {"Date",
                                               "Message-ID",
                                               "In-Reply-To",
                                               "MIME-Version",
                                               "X-Mailer",
                                               "X-Priority",
                                               "X-Confirm-Reading-To",
                                               "Disposition-Notification-To",
                                               "Return-Receipt-To",
                                               "Auto-Submitted"};

std::string AddressesOf(const TMsgContent& content, std::string_view name) {
    TRFCAddressList list;
    const HeaderFields fields = content.Headers();
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (EqualNoCase(fields.Name(i), name)) list.Parse(fields.RawValue(i));
    return content.isOurs ? list.ToText() : CleanAddressList(list.ToText());
}

void TakeCharset(Draft& draft, const Charset* charset) {
    if (charset && charset != &DefaultCharset() && charset->IsAvailable() && charset->IsAsciiCompatible() &&
        !EqualNoCase(charset->Name(), "us-ascii"))
        draft.options.charset = charset;
}

// Presets encryption if the original was encrypted. Returns its subject without the markers of decryption.
std::string TakeSecrecy(Draft& draft, const TMsgContent& original) {
    KeepSecret(draft, SecrecyOf(original));
    return std::string(WithoutDecryptedMarkers(templates::FoldLineBreaks(original.GetHeaderText("Subject"))));
}

void SetReferences(Draft& draft, const TMsgContent& original, bool mayUseInReplyTo) {
    std::string references(Trim(original.GetHeaderText("References")));
    if (references.empty() && mayUseInReplyTo) references = original.GetHeaderText("In-Reply-To");
    draft.Set("References", std::string(Trim(references + " " + original.Headers().MessageId())));
}

// Whether the part is the content of a signed file such as "a.pdf.p7m", which is an attachment too.
bool IsInSignedFile(const TAttach& part, const TMsgContent& content) {
    return part.part && std::ranges::any_of(content.Parts(), [&](const Ref<TAttach>& file) {
               return file->part.MediaType().ends_with("pkcs7-mime") && !file->security.empty() &&
                      file->message.Size() != part.message.Size() &&
                      std::ranges::count(part.security, file->security.back()) > 0;
           });
}

void TakeOverAttachments(Draft& draft, const TMsgContent& original) {
    for (Ref<TAttach>& copy : CopyAttachments(original)) draft.Attach({std::move(copy)});
}

int PriorityOf(const TMsgContent& content) {
    const std::string text = content.GetHeaderText("X-Priority");
    const int number = ParseInteger<int>(Trim(text).substr(0, 1)).value_or(3);
    return number < 3 ? 1 : number > 3 ? -1 : 0;
}

std::set<std::string, LessAddress> OwnAddresses(const Draft& draft) {
    return {draft.account->Get(AccountProperty::FromAddress),
            draft.account->Get(AccountProperty::ReplyAddress), ExtractAddress(draft.Get("From")),
            ExtractAddress(draft.Get("Reply-to"))};
}

// Returns whether the user has written the message here, and not only passed it on.
bool IsByUser(const TMsgContent& original) {
    return original.isOurs && !original.Headers().Has("Resent-From");
}

// Returns whether an address such as "ekoch7@x.org" consists of the name "Emil Koch", and is not
// "office@x.org".
bool IsMadeOfName(const NameAndAddress& person) {
    const auto lettersOf = [](std::string_view text) {
        std::string letters = ToLowerAscii(text);
        std::erase_if(letters, [](char c) { return !IsAsciiLetter(c); });
        return letters;
    };
    const std::string letters = lettersOf(person.address.substr(0, person.address.find('@')));
    std::string rest = letters;
    for (const std::string_view part : Split(person.name, ' '))
        if (const std::string word = lettersOf(part); word.size() > 2) rest = ReplaceAll(rest, word, "");
    return rest != letters && rest.size() < 2; // An initial may be left.
}

void AddressToAll(Draft& draft, const TMsgContent& original) {
    std::set<std::string, LessAddress> known = OwnAddresses(draft);
    const auto collect = [&](std::initializer_list<std::string_view> names) {
        TRFCAddressList list;
        for (const std::string_view name : names)
            for (const TRFCAddressItem& item : TRFCAddressList(AddressesOf(original, name)))
                if (known.insert(item.GetAddress()).second) list.Add(item);
        return list.ToText();
    };
    std::string to = collect({"From"});
    // A reply to one's own message goes to its recipients.
    for (const std::string_view name : {"To", "Cc"})
        if (to.empty()) to = collect({name});
    if (!to.empty()) draft.Set("To", to, true);
    draft.Set("CC", collect({"To", "Reply-To", "Cc"}), true);
    // The user's own messages name their blind recipients, whom nobody else may see.
    if (std::string blind = collect({"Bcc"}); !blind.empty()) {
        if (to.empty()) draft.Set("To", AddressesOf(original, "To"), true);
        draft.Set("BCC", std::move(blind), true);
    }
}

}

std::vector<Ref<TAttach>> CopyAttachments(const TMsgContent& original, bool isTextQuoted) {
    std::set<const TAttach*> quoted;
    // Below a plain text, HTML is quoted without its pictures, links and tables.
    const bool quotesHtml = std::ranges::any_of(
        original.Parts(), [](const Ref<TAttach>& part) { return part->isBodyText && part->IsHtml(); });
    for (const bool prefersHtml : {false, true})
        for (const TAttach* piece : FindLaterTexts(original, nullptr, prefersHtml))
            if (isTextQuoted && piece->security == original.Parts().front()->security &&
                (quotesHtml || !piece->IsHtml()))
                quoted.insert(piece);
    std::vector<Ref<TAttach>> copies;
    int unnamed = 0;
    for (const Ref<TAttach>& part : original.Parts()) {
        // Beside the file that it is about. In place of a multipart, a notice is all that there is.
        const bool isNotice = part->origin == Origin::Template && !part->part.IsMultipart();
        // Newsletters have versions of their text for some mail programs, such as interactive ones.
        const bool isOtherVersion =
            IsUnnamedText(*part) && !part->IsHtml() && part->contentType != "text/plain";
        if (part->isBodyText || isNotice || isOtherVersion || quoted.contains(part.get()) ||
            IsInSignedFile(*part, original))
            continue;
        const Ref<TAttach>& copy = copies.emplace_back(part->Clone());
        copy->isInline = copy->isAlternative = false;
        // Otherwise, each saving would fetch the file from the server again.
        if (original.record.Is(MessageFlag::SomeParts) && part->part.Headers().Has("X-IMAP-Size"))
            copy->body = CopyWhenOpened(copy->body);
        if (copy->fileName.empty()) {
            // Other programs recognise the file by its extension.
            const std::string extension =
                copy->IsMessage() ? ".eml"
                                  : std::filesystem::path(copy->GetDefaultName()).extension().string();
            copy->fileName = "Part" + std::to_string(++unnamed) + extension;
        }
    }
    return copies;
}

void SetIdentity(Draft& draft, TUser& account, const TMailFolder* folder) {
    using namespace AccountProperty;
    TMailFolder::Identity identity;
    if (folder && (&folder->Account() == &account || folder->Account().IsRoot()))
        identity = folder->GetIdentity();
    if (identity.from.empty()) identity.from = SenderOf(account);
    if (identity.replyTo.empty())
        identity.replyTo = FullAddress(account.Get(ReplyName), account.Get(ReplyAddress));
    if (identity.organization.empty()) identity.organization = account.Get(Organization);
    draft.account = Ref(&account);
    draft.Set("From", identity.from, true);
    draft.Set("Reply-to", identity.replyTo == identity.from ? "" : identity.replyTo, true);
    draft.Set("Organization", identity.organization);
    draft.isResent = false;
}

void ApplySecurityDefaults(Draft& draft) {
    using namespace AccountProperty;
    draft.options.sign |= draft.account->Get(SignCompleted);
    draft.options.encrypt |= draft.account->Get(EncryptCompleted);
    draft.options.usePgp = !draft.account->Get(NoOpenPgp);
    draft.options.useSmime = !draft.account->Get(NoSmime);
}

void ApplyCharsetDefault(Draft& draft) {
    const auto link = ParseURL(draft.referredLink);
    const auto* original = dynamic_cast<const TURLMsgID*>(link.get());
    if (!original || original->action != "reply")
        TakeCharset(draft, FindCharset(draft.account->Get(AccountProperty::Charset)));
}

Draft PrepareMessage(TUser& account, const TMailFolder* folder) {
    Draft draft;
    SetIdentity(draft, account, folder);
    ApplySecurityDefaults(draft);
    draft.options.split = account.Get(AccountProperty::OfferSplit);
    draft.options.readConfirm = account.Get(AccountProperty::AskReadingConfirmation);
    draft.options.receiptConfirm = account.Get(AccountProperty::AskReturnReceipt);
    ApplyCharsetDefault(draft);
    return draft;
}

void KeepSecret(Draft& draft, const Secrecy& secrecy) {
    draft.quotesSecret |= secrecy.isSecret;
    draft.options.encrypt |= draft.quotesSecret;
    if (secrecy.method == Secrecy::Method::Unknown) return;
    draft.options.useSmime = secrecy.method == Secrecy::Method::Smime;
    draft.options.usePgp = !draft.options.useSmime;
}

void PrepareReply(Draft& draft, const TMsgContent& original, ReplyTo whom) {
    const std::string subject = TakeSecrecy(draft, original);
    const templates::ReplyPrefixes prefixes = templates::ParseRePrefix(subject);
    const int count = draft.account->Get(AccountProperty::DoNotNumberReplies) ? 1 : prefixes.count + 1;
    draft.Set("Subject", templates::FormatRePrefix(count).append(prefixes.rest));
    SetReferences(draft, original, true);
    TakeCharset(draft, original.GetCharset());

    std::string to;
    if (whom == ReplyTo::Sender && !AddressesOf(original, "From").empty())
        to = templates::GetAuthor(original); // Another address could be that of the list.
    else
        to = templates::GetReplyRecipients(original, *draft.account);
    // The other address may be the person's own: it often has the same name, and a form on a website sends
    // from an address that takes no mail.
    if (const NameAndAddress recipient = ExtractAddrInfo(to),
        given = ExtractAddrInfo(AddressesOf(original, "Reply-To"));
        given.name == given.address && recipient.name != recipient.address &&
        IsSameAddress(recipient.address, given.address) &&
        !IsSameAddress(recipient.address, ExtractAddress(AddressesOf(original, "From"))) &&
        !IsMadeOfName(recipient) && !IsFromNoReplyAddress(original.message))
        draft.namedAfterSender = to;
    if (whom == ReplyTo::Usual && !to.empty()) {
        std::set<std::string, LessAddress> own = OwnAddresses(draft);
        if (IsByUser(original)) own.insert(ExtractAddress(AddressesOf(original, "From")));
        const auto reachesOthers = [&](const std::string& list) {
            return std::ranges::any_of(TRFCAddressList(list), [&](const TRFCAddressItem& item) {
                return !own.contains(item.GetAddress());
            });
        };
        // A reply to one's own message goes to its recipients. Its Reply-To alone does not show whose it is,
        // because a colleague may have the answers sent here, too.
        if (!reachesOthers(AddressesOf(original, "From")) && !reachesOthers(to)) {
            const std::string visible[] = {AddressesOf(original, "To"), AddressesOf(original, "Cc")},
                              blind = AddressesOf(original, "Bcc");
            const auto* recipients = std::ranges::find_if(visible, reachesOthers);
            if (recipients != std::end(visible)) {
                to = *recipients;
            } else if (reachesOthers(blind)) { // They must not see each other.
                to = visible[0];
                draft.Set("BCC", blind, true);
            }
        }
    }
    draft.Set("To", std::move(to), true);
    if (whom == ReplyTo::All) AddressToAll(draft, original);
}

void PrepareForward(Draft& draft, const TMsgContent& original) {
    draft.Set("Subject", "Fwd: " + TakeSecrecy(draft, original));
    SetReferences(draft, original, false);
    for (Ref<TAttach>& copy : CopyAttachments(original, true)) draft.Attach({std::move(copy)});
}

void PrepareCopy(Draft& draft, const TMsgContent& original) {
    draft.Set("Subject", TakeSecrecy(draft, original));
    // The user's own messages keep their sender, which may be an alias. Nobody writes under another's name.
    const std::string from = AddressesOf(original, "From");
    if (!from.empty() && (IsByUser(original) || OwnAddresses(draft).contains(ExtractAddress(from)))) {
        draft.Set("From", from, true);
        draft.Set("Reply-to", {}, true);
        draft.Set("Organization", original.GetHeaderText("Organization"));
    }
    for (const std::string_view name : {"To", "CC", "BCC"})
        draft.Set(name, AddressesOf(original, name), true);
    draft.options.priority = PriorityOf(original);
    TakeOverAttachments(draft, original);
}

void LoadExistingMessage(Draft& draft, const TMsgContent& content, std::string_view extra,
                         const std::vector<DraftField>& offered) {
    draft.fields.clear();
    for (const DraftField& field : offered)
        draft.Set(field.name,
                  field.isAddresses ? AddressesOf(content, field.name) : content.GetHeaderText(field.name),
                  field.isAddresses);
    const HeaderFields fields = content.Headers();
    for (std::size_t i = 0; content.isOurs && i < fields.Count(); ++i) {
        const std::string name(fields.Name(i));
        const bool isDerived =
            StartsWithNoCase(name, "Content-") || StartsWithNoCase(name, "X-Jox-") ||
            StartsWithNoCase(name, "Resent-") ||
            std::ranges::any_of(kDerivedFields, [&](auto each) { return EqualNoCase(each, name); });
        if (!isDerived && draft.Get(name).empty()) draft.Set(name, content.GetHeaderText(name));
    }

    DraftOptions& options = draft.options;
    if (!DecodeExtra(extra, draft)) {
        draft.Set("Subject", TakeSecrecy(draft, content));
        options.sign |= (content.ComputeIndexFlags() & MessageFlag::Signed) != 0;
    }
    // Loading has also removed the armour that a text command made, which no stored option reflects.
    for (const Ref<TAttach>& part : content.Parts())
        for (const Ref<TMailSecurityObject>& object : part->security) {
            if (!object->IsSigned() && !object->IsDecrypted()) continue;
            options.sign |= object->IsSigned();
            options.encrypt |= object->IsDecrypted();
            options.useSmime = object->IsSMime();
            options.usePgp = !object->IsSMime();
        }
    options.split = content.record.Is(MessageFlag::SplitWanted);
    options.priority = PriorityOf(content);
    options.readConfirm = fields.Has("Disposition-Notification-To") || fields.Has("X-Confirm-Reading-To");
    options.receiptConfirm = fields.Has("Return-Receipt-To");
    TakeCharset(draft, content.GetCharset());
    if (content.isOurs) {
        options.delay = content.GetHeaderText("X-Jox-Delay");
        draft.referredLink = content.GetHeaderText("X-Jox-Referred-Message");
        draft.furtherLinks.clear();
        const std::string links = content.GetHeaderText(kFurtherLinksField);
        for (const std::string_view link : Split(links, ' '))
            if (!link.empty()) draft.furtherLinks.emplace_back(link);
    }
    TakeOverAttachments(draft, content);
}

bool IsRedirected(const HeaderFields& outgoing) {
    return outgoing.Count() > 0 && StartsWithNoCase(outgoing.Name(0), "Resent-");
}

void AddressLikeRedirection(Draft& draft, const TMsgContent& redirected) {
    SetIdentity(draft, *draft.account, nullptr);
    TRFCAddressList lists[3];
    constexpr std::string_view kNames[] = {"To", "CC", "BCC"};
    const HeaderFields fields = redirected.Headers();
    // Further fields below are those of an earlier redirection.
    for (std::size_t i = 0; i < fields.Count() && !EqualNoCase(fields.Name(i), "Resent-Message-ID"); ++i)
        for (std::size_t k = 0; k < std::size(kNames); ++k)
            if (EqualNoCase(fields.Name(i), "Resent-" + std::string(kNames[k])))
                lists[k].Parse(fields.RawValue(i));
    for (std::size_t k = 0; k < std::size(kNames); ++k) draft.Set(kNames[k], lists[k].ToText(), true);
}

std::string ExpandCookie(std::string_view line,
                         const std::function<std::string(std::string_view)>& readFile) {
    std::string source(line);
    if (line.starts_with("##"))
        source.erase(0, 1);
    else if (line.size() > 1 && line.front() == '#')
        source = readFile(Trim(line.substr(1)));

    std::string text;
    for (std::size_t i = 0; i < source.size(); ++i) {
        const char next = source[i] == '\\' ? ToLowerAscii(source[i + 1]) : '\0';
        text += next == 'n' ? '\n' : source[i];
        if (next == 'n' || next == '\\') ++i;
    }
    return text;
}

}
