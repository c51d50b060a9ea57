/*
 * Expands the macros that depend on an account, a folder or a stored quick template, and hands
 * other names to the base processor. ExpandMacro tries one static table after another, and the
 * table that holds the name decides whether the value comes from the account, the folder or the
 * whole context. Both are shared state: ACCOUNT and FOLDER replace them during expansion, so
 * macros later in the text see the new ones. Setting them also rewrites the sender headers,
 * account first, because a folder replaces only the values it sets itself.
 */
#include "templates/AccountTemplate.h"

#include <algorithm>

#include "core/DataFiles.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "html/text/HtmlFragments.h"
#include "html/text/HtmlToText.h"
#include "message/text/CodePoints.h"
#include "templates/Macros.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

namespace OfAccount = AccountProperty;
namespace OfFolder = FolderProperty;

// ---- Accounts

constexpr auto kAccountTexts = MakeNameTable<const Property<std::string>*>({
    {"ACCOUNTNAME", &OfAccount::Name},
    {"ACCFROMADDR", &OfAccount::FromAddress},
    {"ACCFROMNAME", &OfAccount::FromName},
    {"ACCREPLADDR", &OfAccount::ReplyAddress},
    {"ACCREPLNAME", &OfAccount::ReplyName},
    {"ACCRECIVESERVER", &OfAccount::MailServer},
    {"ACCSENDSERVER", &OfAccount::SmtpHost},
    {"ACCMEMO", &OfAccount::Memo},
});

std::string ProtocolName(const TUser& user) {
    constexpr std::string_view kNames[] = {"POP3", "IMAP4",     "Exchange",     "NNTP",
                                           "RSS",  "ImapToPOP", "SocialNetwork"};
    // The mask keeps the low seven bits, so 1 and 0x81 both give "IMAP4". A result of 7 or more is
    // outside the table and yields an empty name.
    const auto number = static_cast<std::size_t>(user.Get(OfAccount::Protocol) & 0x7F);
    return std::string(number < std::size(kNames) ? kNames[number] : "");
}

// ExpandMacro calls these only with an account. ACCOUNTPERIODCHECK and ACCOUNTPERIODCHECKT split
// one signed setting: 5 gives "5" and "min", -30 gives "30" and "sec". Widening to 64 bits before
// abs() keeps the lowest 32-bit value from overflowing.
constexpr auto kAccountMacros = MakeNameTable<std::string (*)(const TUser&)>({
    {"ACCRECIVEPORT", [](const TUser& u) { return std::to_string(u.GetReceivePort()); }},
    {"ACCSENDPORT", [](const TUser& u) { return std::to_string(u.GetSmtpPort()); }},
    {"ACCISDEF", [](const TUser& u) { return OneIf(u.Get(OfAccount::DefaultAccount)); }},
    {"ACCOUNTCHECKONSTARTUP", [](const TUser& u) { return OneOrZero(u.Get(OfAccount::CheckAtStartup)); }},
    {"ACCOUNTAUTOCHECK", [](const TUser& u) { return OneOrZero(u.Get(OfAccount::PeriodicCheck)); }},
    {"ACCOUNTPERIODCHECK",
     [](const TUser& u) { return std::to_string(std::abs(std::int64_t{u.Get(OfAccount::CheckPeriod)})); }},
    {"ACCOUNTPERIODCHECKT",
     [](const TUser& u) { return std::string(u.Get(OfAccount::CheckPeriod) > 0 ? "min" : "sec"); }},
    {"ACCOUNTCONNECTIONTYPE", ProtocolName},
    {"ACCOUNTDIR", [](const TUser& u) { return u.GetHomeDir().string(); }},
    {"ACCOUNTATTACHDIR", [](const TUser& u) { return u.GetAttachmentDir().string(); }},
});

// ---- Folders. These functions run on the main thread.

struct SenderValue {
    // The folder's property comes first; the account's is used when that one is blank.
    const Property<std::string>*folder, *account;
};
// SetFolder looks up the two FROM and the two REPLY entries by name and dereferences the result
// unchecked, so those names must stay in the table.
constexpr auto kSenderValues = MakeNameTable<SenderValue>({
    {"FOLDERFROMNAME", {&OfFolder::FromName, &OfAccount::FromName}},
    {"FOLDERFROMADDR", {&OfFolder::FromAddress, &OfAccount::FromAddress}},
    {"FOLDERREPLYNAME", {&OfFolder::ReplyName, &OfAccount::ReplyName}},
    {"FOLDERREPLYADDR", {&OfFolder::ReplyAddress, &OfAccount::ReplyAddress}},
    {"FOLDERORGANIZATION", {&OfFolder::Organization, &OfAccount::Organization}},
});

using FolderMacro = std::string (*)(const TMailFolder&);

// An Outbox ignores its limits, which older versions let the user set.
std::string OneIfLimited(const TMailFolder& folder, const Property<bool>& limit) {
    return OneIf(folder.Get(limit) && !folder.Handle()->IsOutbox());
}

std::string FolderDirectory(const TMailFolder& folder) { return folder.Handle()->BaseFile().parent_path(); }

// Templates rely on this form.
std::string PathOf(const TMailFolder& folder) {
    // Recurses up to the root, which supplies the account name: Lists inside Inbox of the account
    // Work becomes \\Work\Inbox\Lists. Each folder that is not a root must have a parent.
    return folder.IsRoot() ? "\\\\" + folder.Account().GetName()
                           : PathOf(*folder.Parent()) + "\\" + folder.GetDisplayName();
}

// ExpandMacro applies these to the current folder and ignores any parameter.
constexpr auto kOwnFolderMacros = MakeNameTable<FolderMacro>({
    {"FOLDERNAME", [](const TMailFolder& f) { return f.GetDisplayName(); }},
    {"FOLDERFULLNAME", PathOf},
    {"FOLDERID", [](const TMailFolder& f) { return f.GetIdText(); }},
    {"FOLDERDIR", FolderDirectory},
});

// The parameter of these may name another folder.
constexpr auto kAnyFolderMacros = MakeNameTable<FolderMacro>({
    {"FOLDERSIZEUSED",
     [](const TMailFolder& f) {
         // A folder without a base counts as 0 bytes, and no attempt is made to open it.
         return FormatByteSize(f.Handle()->HasBase() ? f.Handle()->OpenBase()->GetBaseSize() : 0);
     }},
    {"FOLDERMESSAGESTOTAL", [](const TMailFolder& f) { return std::to_string(f.GetCounts().total); }},
    {"FOLDERMESSAGESUNREAD", [](const TMailFolder& f) { return std::to_string(f.GetCounts().unread); }},
    {"FOLDERMESSAGESDELETED",
     [](const TMailFolder& f) { return std::to_string(f.Handle()->GetDeletedCount()); }},
    {"FOLDERFILEPATHNAME", [](const TMailFolder& f) { return f.Handle()->BaseFile().string(); }},
    {"FOLDSTOREMSGSE", [](const TMailFolder& f) { return OneIfLimited(f, OfFolder::KeepMessages); }},
    {"FOLDSTOREMSGSN", [](const TMailFolder& f) { return std::to_string(f.Get(OfFolder::MaxMessages)); }},
    {"FOLDKEEPMSGSINBASEE", [](const TMailFolder& f) { return OneIfLimited(f, OfFolder::KeepDays); }},
    {"FOLDKEEPMSGSINBASEN", [](const TMailFolder& f) { return std::to_string(f.Get(OfFolder::MaxDays)); }},
    {"FOLDREMOVEOLDMSGS", [](const TMailFolder& f) { return OneIfLimited(f, OfFolder::PurgeInMaintenance); }},
    {"FOLDCOMPACTONEXIT", [](const TMailFolder& f) { return OneIf(f.Get(OfFolder::CompressInMaintenance)); }},
});

// Looks for a path in the account, then among the common folders.
Ref<FolderHandle> FindFolder(TAccountTemplate& context, std::string path) {
    const MailStore* store = context.Help().store;
    if (!store || Trim(path).empty()) return {};
    // The lambda holds its own copies of the account reference and the trimmed path. It returns a
    // handle, so the plain folder pointer is not used outside the main thread.
    return context.OnMainThread([store, account = context.Account(), path = std::string(Trim(path))] {
        const std::string relative = path.starts_with('\\') ? path : '\\' + path;
        // With the account Work, "Inbox" is tried as \\Work\Inbox and then as \\\Inbox, where the
        // empty account name stands for the common folders. A path that already starts with two
        // backslashes is tried as it is first, but if that fails it still goes through the other
        // two lookups.
        const TMailFolder* folder = path.starts_with("\\\\") ? store->FindFolder(path) : nullptr;
        if (!folder && account) folder = store->FindFolder("\\\\" + account->GetName() + relative);
        if (!folder) folder = store->FindFolder("\\\\" + relative);
        return folder ? folder->Handle() : Ref<FolderHandle>();
    });
}

std::string NoAccount(TAccountTemplate& context, std::string reason) {
    // The flag is set even if the text is then suppressed, so the lack of an account can still be
    // noticed from the state.
    context.state.lacksAccount = true;
    reason = Problem(context, std::move(reason));
    return context.state.omitsLackOfAccount ? "" : reason;
}

// Keeps the start of the path and the whole file name, with "../" between them. For
// /home/ann/mail/work/inbox.dat and width 20, the start gets 20 - 9 - 3 = 8 characters, which
// gives /home/an../inbox.dat. At least 7 characters of the start remain, so a long file name can
// make the result wider than asked. Lengths are in code points, so that the cut does not split a
// character.
std::string ShortenPath(const std::filesystem::path& path, std::int64_t width) {
    constexpr std::int64_t kMinWidth = 20, kMinStart = 7;
    const auto lengthOf = [](const std::string& text) {
        return static_cast<std::int64_t>(CountCodePoints(text));
    };
    // A caller that has no width passes 0 and gets the minimum of 20.
    width = std::max(width, kMinWidth);
    if (lengthOf(path) <= width) return path;
    const auto start = static_cast<std::size_t>(std::max(kMinStart, width - lengthOf(path.filename()) - 3));
    return path.string().substr(0, SkipCodePoints(path.native(), 0, start)) + "../" +
           path.filename().string();
}

PathMacros PathMacrosOf(const TAccountTemplate& context) {
    // The qualified call bypasses the override in this class, which would return the attachment
    // directory of the account.
    return PathMacros(context.TTemplateProcessor::GetFileDir());
}

// Unlike the tables above, these get the template itself and can change its account and folder.
// ACCOUNT and FOLDER yield empty text on success, so text from them is an error message.
constexpr auto kContextMacros = MakeNameTable<MacroOf<TAccountTemplate>>({
    {"ACCOUNT",
     [](TAccountTemplate& c, Params& a) {
         const std::string_view name = Trim(a.Get(0));
         if (!c.Help().store || name.empty()) return std::string();
         // The account may have been renamed. The message must not leave from another one unnoticed.
         Ref<TUser> account = c.Help().store->Accounts().FindUser(name);
         // MayUse needs an account, so the null test comes first. The message tells the two cases
         // apart: not found, or found but not allowed.
         if (!account || !c.MayUse(*account))
             return NoAccount(
                 c, FormatText(account ? NamedText::TemplateAccountLocked : NamedText::TemplateAccountMissing,
                               name));
         // Only the account changes. The folder stays, and folder macros that follow still read
         // it.
         c.SetUser(std::move(account));
         return std::string();
     }},
    {"FOLDER",
     [](TAccountTemplate& c, Params& a) {
         // A blank parameter, or no store, changes nothing and is no error. A name that matches no
         // folder is reported.
         const Ref<FolderHandle> folder = FindFolder(c, a.Get(0));
         if (!folder && c.Help().store && !Trim(a.Get(0)).empty())
             return NoAccount(c, FormatText(NamedText::TemplateFolderMissing, Trim(a.Get(0))));
         // MayUse is not asked for a common folder, because choosing one keeps the current
         // account.
         if (folder && !folder->Account().IsRoot() && !c.MayUse(folder->Account()))
             return NoAccount(c, FormatText(NamedText::TemplateAccountLocked, folder->Account().GetName()));
         // The root user, who owns the common folders, has no address and no Outbox.
         if (folder) c.SetContext(folder->Account().IsRoot() ? c.Account() : Ref(&folder->Account()), folder);
         return std::string();
     }},
    {"EXPANDFILENAME",
     [](TAccountTemplate& c, Params& a) { return PathMacrosOf(c).Expand(a.GetPieces(0).ToPath()).string(); }},
    {"COLLAPSEFILENAME", [](TAccountTemplate& c, Params& a) { return PathMacrosOf(c).Compact(a.Get(0)); }},
    {"FOLDERFILEPATHNAMESMALL",
     [](TAccountTemplate& c, Params& a) {
         // The one parameter is either a width or a folder. Empty or numeric text means the
         // current folder, with the number as width; other text is looked up as a folder and
         // shortened to the minimum width.
         const Ref<FolderHandle> folder =
             a.Get(0).empty() || a.GetNumber(0) ? c.Folder() : FindFolder(c, a.Get(0));
         return folder ? ShortenPath(folder->BaseFile(), a.GetNumber(0).value_or(0)) : "";
     }},
});

}

// The tables named here must be the ones that ExpandMacro searches. A new table has to be added in
// both places.
bool IsAccountMacro(std::string_view name) {
    return name == "QT" || kAccountTexts.Find(name) || kAccountMacros.Find(name) ||
           kSenderValues.Find(name) || kOwnFolderMacros.Find(name) || kAnyFolderMacros.Find(name) ||
           kContextMacros.Find(name);
}

void TAccountTemplate::SetIdentity(const std::string& from, const std::string& replyTo,
                                   const std::string& organization) {
    SetHeader("From", from);
    // A reply address equal to the sender is left out, as replies go to the sender anyway.
    SetHeader("Reply-To", replyTo == from ? "" : replyTo);
    SetHeader("Organization", organization);
}

void TAccountTemplate::SetUser(Ref<TUser> account) {
    account_ = std::move(account);
    // With null, the headers of the previous account stay as they are.
    if (!account_) return;
    SetIdentity(SenderOf(*account_), ReplyAddressOf(*account_), account_->Get(OfAccount::Organization));
    SetHeader("Return-Path", "");
}

void TAccountTemplate::SetFolder(Ref<FolderHandle> folder) {
    folder_ = std::move(folder);
    if (!folder_) return;
    // The account has to be set before the rest runs: its values fill the gaps of the folder, and
    // its headers are what remains where the folder sets nothing.
    if (!account_) SetUser(Ref(&folder_->Account()));
    // A message that is passed on for one account may be in a folder of another.
    if (!folder_->Account().IsRoot() && &folder_->Account() != account_.get()) return;

    // Only what the folder sets itself replaces the values of the account.
    const TMailFolder::Identity own = ReadFolder(folder_, [account = account_](const TMailFolder& f) {
        // Name and address form one header, so setting either is enough to replace it. If the
        // folder has only the name "Sales", the result is "Sales" with the address of the account.
        // If both are blank, the result is empty and the present header stays.
        const auto addressOf = [&](const SenderValue& name, const SenderValue& address) -> std::string {
            const auto valueOf = [&](const SenderValue& value) {
                return Trim(f.Get(*value.folder)).empty() ? account->Get(*value.account)
                                                          : f.Get(*value.folder);
            };
            if (Trim(f.Get(*name.folder) + f.Get(*address.folder)).empty()) return {};
            return FullAddress(Trim(valueOf(name)), Trim(valueOf(address)));
        };
        return TMailFolder::Identity{
            .from = addressOf(*kSenderValues.Find("FOLDERFROMNAME"), *kSenderValues.Find("FOLDERFROMADDR")),
            .replyTo =
                addressOf(*kSenderValues.Find("FOLDERREPLYNAME"), *kSenderValues.Find("FOLDERREPLYADDR")),
            .organization = f.Get(OfFolder::Organization)};
    });
    const auto either = [&](const std::string& value, std::string_view header) {
        return value.empty() ? GetHeader(header) : value;
    };
    SetIdentity(either(own.from, "From"), either(own.replyTo, "Reply-To"),
                either(own.organization, "Organization"));
}

void TAccountTemplate::SetContext(Ref<TUser> account, Ref<FolderHandle> folder) {
    // The reverse order would let the headers of the account overwrite those of the folder.
    SetUser(std::move(account));
    SetFolder(std::move(folder));
}

void TAccountTemplate::SetContent(const TMsgContent& content) {
    if (!account_) SetContext(content.account, content.folder);
}

std::string TAccountTemplate::GetDefaultQuoteStyle() const {
    constexpr std::string_view kStyles[] = {"=", "I", "F", "L", "IF", "N"};
    // A setting of 4 gives "IF". Without an account, or with a value of 6 or more after masking,
    // the style is "=".
    const auto choice =
        static_cast<std::size_t>(account_ ? account_->Get(OfAccount::QuoteSenderInfo) & 0x7F : 0);
    return std::string(kStyles[choice < std::size(kStyles) ? choice : 0]);
}

std::filesystem::path TAccountTemplate::GetFileDir() const {
    return account_ ? account_->GetAttachmentDir() : TTemplateProcessor::GetFileDir();
}

std::string TAccountTemplate::GetMemo() {
    const TMsgContent* content = state.content.get();
    // A memo already in the state wins. The stored message is opened only if its folder is known
    // and its record number is not 0.
    if (!state.memo.empty() || !content || !content->folder || content->record.number == 0) return state.memo;
    const Result<Ref<TMailMessage>> message = content->folder->OpenBase()->GetMessage(content->record.number);
    return message && *message ? WithCrLf((*message)->Memo()) : "";
}

std::string TAccountTemplate::ReadCookie(std::string_view fileName, std::string_view charsetName) {
    // The account's own cookies serve only when the template names no file.
    if (!fileName.empty() || !account_) return TTemplateProcessor::ReadCookie(fileName, charsetName);
    const std::string line = PickRandomLine(account_->Get(OfAccount::Cookies));
    if (!line.starts_with('#')) return line;
    const std::string rest = line.substr(1);
    // A cookie line may point to a file: "#quotes.txt" reads a line from quotes.txt. A doubled
    // sign stands for itself, so "##1 fan" gives "#1 fan", and a single "#" gives nothing.
    return rest.empty() || rest.starts_with('#') ? rest : TTemplateProcessor::ReadCookie(rest, charsetName);
}

TemplateText TAccountTemplate::IncludeQuickTemplate(TMacroParams& params) {
    const MailStore* store = Help().store;
    // If the account is no longer listed, the templates of the root user are searched instead.
    // Without a store the result is empty and is reported like an unknown template.
    const std::optional<std::string> text =
        OnMainThread([store, account = account_, handle = std::string(Trim(params.Get(0)))] {
            // The account may have been removed meanwhile.
            const bool isListed = store && account && store->Accounts().FindByNumber(account->Number());
            return store ? store->FindQuickTemplate(isListed ? *account : store->Root(), handle)
                         : std::nullopt;
        });
    if (!text)
        return OwnText(Problem(*this, FormatText(Text::CannotFindAQuickTemplate, params.Get(0))), params);

    // Parameter 0 is the handle, so parameter 1 becomes the first argument of the included
    // template.
    std::vector<TemplateText> arguments;
    for (std::size_t i = 1; i < params.Count(); ++i) arguments.push_back(params.GetPieces(i));
    // Cleared so that after Include the flag tells whether this quick template itself declared a
    // signature. The value of the caller is put back below.
    const bool wasSignature = std::exchange(state.isSignature, false);
    // The body alone is used inside an HTML message, since a document cannot be nested in another.
    // In a plain message the HTML is converted to text.
    const bool isHtml = html::IsHtmlDocumentText(*text);
    TemplateText result = Include(*text, isHtml, std::move(arguments));
    if (isHtml && IsHtml())
        result = {std::string(html::ExtractBody(result.Text())), TextOrigin::Markup};
    else if (isHtml)
        result = {WithCrLf(html::HtmlToPlainText(result.Text())), TextOrigin::Outside};
    result.TrimEnd("\r\n");
    // A quick template that declares a signature goes to SetSignature and leaves no text in place.
    // If the caller was already marked as a signature, the text is returned inline as a part of
    // it.
    if (!std::exchange(state.isSignature, wasSignature) || wasSignature) return result;
    SetSignature(std::move(result).Take(), isHtml && IsHtml());
    return {};
}

// A name found in one of the tables is answered here even without an account. The value is then
// mostly empty, and the base class is not asked.
TemplateText TAccountTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (name == "QT") return IncludeQuickTemplate(params);
    std::string value;
    if (const auto text = kAccountTexts.Find(name)) {
        if (account_) value = Trim(account_->Get(**text));
    } else if (const auto ofAccount = kAccountMacros.Find(name)) {
        if (account_) value = (*ofAccount)(*account_);
    } else if (const auto sender = kSenderValues.Find(name)) {
        value =
            Trim(ReadFolder(folder_, [own = sender->folder](const TMailFolder& f) { return f.Get(*own); }));
        if (value.empty() && account_) value = Trim(account_->Get(*sender->account));
    } else if (const auto ofOwnFolder = kOwnFolderMacros.Find(name)) {
        value = ReadFolder(folder_, *ofOwnFolder);
    } else if (const auto ofAnyFolder = kAnyFolderMacros.Find(name)) {
        // A blank parameter, or one that matches no folder, leaves the current folder in use.
        const Ref<FolderHandle> named = FindFolder(*this, params.Get(0));
        value = ReadFolder(named ? named : folder_, *ofAnyFolder);
    } else if (const auto ofContext = kContextMacros.Find(name)) {
        value = (*ofContext)(*this, params);
    } else {
        return TTemplateProcessor::ExpandMacro(name, params);
    }
    return OwnText(std::move(value), params);
}

}
