#include "smime/ui/CertificateWindows.h"

#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <algorithm>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/OneLine.h"
#include "crypto/tokens/Keys.h"
#include "crypto/tokens/MasterToken.h"
#include "crypto/tokens/ui/TokenList.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "smime/ui/CertificateDialogs.h"
#include "smime/ui/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"
#include "store/config/Settings.h"
#include "store/folders/FolderTree.h"
#include "store/folders/MailStore.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Selection.h"

namespace mailer::smime {

namespace {

using addrbook::Confirm;
using addrbook::Succeeded;
using addrbook::ToQt;
using addrbook::WorkControl;
using Certificates = std::vector<std::string>;

constexpr std::size_t kMaxOffered = 6;

std::string FolderOf(const QString& file) { return QFileInfo(file).path().toStdString(); }

std::string DescribeAll(const Certificates& certificates) {
    std::vector<std::string> texts;
    for (const std::string& each : certificates) texts.push_back(FactsOf(each).Describe());
    return Join(texts, "\n\n");
}

bool Work(QWidget* owner, const std::function<Status(const WorkControl&)>& work) {
    return Succeeded(owner, addrbook::RunWithProgress(owner, NamedText::SmCertificates, work));
}

}

CertificateWindows::CertificateWindows(Services& services, secure::SecureMail& mail)
    : services_(services), mail_(mail), sources_(mail.Smime().Sources()) {
    addToAddressBook = [this](const std::string& certificate) {
        return sources_.AddToAddressBook(certificate, services_.selection.Account().get());
    };
}

Status CertificateWindows::StoreOwn(const TUser& account, const CertificateStore& store) {
    return sources_.ChangeOwn(account, [&](CertificateStore& own) { own = store; });
}

bool CertificateWindows::ViewChain(QWidget* owner, Certificates certificates) {
    for (std::string& each : sources_.Intermediates()) certificates.push_back(std::move(each));
    return ViewCertificate(certificates, *this, owner);
}

void CertificateWindows::View(QWidget* owner, const CertificateStore& store, std::size_t row) {
    Certificates certificates = store.certificates;
    std::swap(certificates.front(), certificates.at(row));
    ViewChain(owner, std::move(certificates));
}

// ---- Importing

std::optional<CertificateStore> CertificateWindows::Import(QWidget* owner) {
    TOpenDialog dialog;
    dialog.filter = Lng(NamedText::SmImportFilter);
    dialog.initialDir = ToQt(services_.settings.Get<"Last certificate import path">());
    if (!dialog.Execute(owner)) return std::nullopt;
    services_.settings.Set<"Last certificate import path">(FolderOf(dialog.fileName));

    for (std::string password;;) {
        Result<CertificateStore> store = CertificateStore();
        const Status read = addrbook::RunWithProgress(
            owner, NamedText::SmCertificates, [&, file = dialog.fileName.toStdString()](const WorkControl&) {
                const Result<std::string> bytes = PlainFiles().Read(file);
                return bytes ? StatusOf(store = ReadCertificateFile(*bytes, password)) : bytes.error();
            });
        const bool wasGiven = !password.empty();
        Wipe(password);
        if (read) return *store;
        if (wasGiven || read.error().kind != ErrorKind::WrongKey) ShowError(owner, read.error());
        if (read.error().kind != ErrorKind::WrongKey) return std::nullopt;
        const std::optional<QString> given =
            AskForText(owner, OwnerCaption(owner), NamedText::SmFilePassword, true);
        if (!given) return std::nullopt;
        password = given->toStdString();
    }
}

bool CertificateWindows::ImportFromMail(QWidget* owner, Certificates certificates, const TUser* account) {
    std::erase_if(certificates, [&](const std::string& each) {
        const CertificateFacts facts = FactsOf(each);
        return (facts.addresses.empty() && (facts.isSelfIssued || !facts.isAuthority)) ||
               sources_.IsKnown(each);
    });
    if (certificates.empty()) {
        ShowMessage(owner, Lng(NamedText::SmNothingNew));
        return false;
    }
    certificates.resize(std::min(certificates.size(), kMaxOffered));
    if (!Confirm(owner, GetLng(NamedText::SmAskImport), Buttons::YesNo, DescribeAll(certificates)))
        return false;
    std::vector<std::string> reports;
    for (const std::string& each : certificates) {
        const Result<std::string> report = sources_.AddToAddressBook(each, account);
        reports.push_back(report ? *report : report.error().text);
    }
    ShowMessage(owner, ToQt(Join(reports, "\n")));
    return true;
}

void CertificateWindows::OfferFromMessage(QWidget* owner, MessageId message,
                                          const addrbook::Contact& contact) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    Certificates found;
    const auto collect = [&](const WorkControl&) -> Status {
        const TMsgContentLoader loader(
            {}, {.files = {}, .security = mail_.Smime().shared_from_this(), .remote = {}});
        const Result<Ref<TMsgContent>> content = loader.LoadFromFolder(*folder, message.number);
        if (!content) return content.error();
        for (const Ref<TMailSecurityObject>& each : SecurityObjectsOf(**content))
            if (const auto object = secure::AsSecurityObject(each); object && found.empty())
                found = secure::CertificatesOf(*object);
        return {};
    };
    if (!folder || !Work(owner, collect)) return;
    const auto isNewForContact = [&](const std::string& certificate) {
        return std::ranges::any_of(FactsOf(certificate).addresses,
                                   [&](const std::string& address) {
                                       return secure::HasAddress(contact->Addresses(), address);
                                   }) &&
               !sources_.IsKnown(certificate);
    };
    if (std::ranges::any_of(found, isNewForContact))
        ImportFromMail(owner, std::move(found), &folder->Account());
}

// ---- Tokens

namespace {

// Returns an empty text unless the key is a reference.
std::string DescribeTokenOf(const std::string& key) {
    const auto reference = tokens::KeyReference::Read(key);
    return reference ? FormatText(NamedText::SmKeyOnToken, OnOneLine(reference->token.serial),
                                  OnOneLine(reference->token.label))
                     : "";
}

}

std::string CertificateWindows::DescribeToken(const std::string& certificate) {
    return DescribeTokenOf(sources_.FindReference(certificate));
}

std::optional<CertificateStore> CertificateWindows::UseToken(QWidget* owner, const CertificateStore& store,
                                                             const TUser& account) {
    const std::optional<tokens::Token> token =
        tokens::SelectToken(owner, Lng(Text::EditToken), Lng(Text::SelectATokenThatYou));
    if (!token) return std::nullopt;
    Result<std::vector<tokens::TokenKey>> keys = std::vector<tokens::TokenKey>();
    const bool isRead = Work(owner, [&](const WorkControl& control) {
        tokens::TokenUse use(control.stop);
        return StatusOf(keys = tokens::ListKeys(*token, use));
    });
    if (!isRead) return std::nullopt;

    CertificateStore listed, others;
    for (const auto& [certificate, reference] : *keys)
        (std::ranges::count(store.certificates, certificate) ? listed : others)
            .Merge({{certificate}, {reference}});
    if (keys->empty()) ShowMessage(owner, Lng(NamedText::SmNoKeyOnToken, token->label));
    if (!others.certificates.empty() && Confirm(owner, GetLng(NamedText::SmAskAddFromToken), Buttons::YesNo,
                                                DescribeAll(others.certificates)))
        listed.Merge(others);
    if (listed.certificates.empty() || !Work(owner, [&](const WorkControl&) {
            return sources_.ChangeOwn(account, [&](CertificateStore& own) { own.Merge(listed); });
        }))
        return std::nullopt;
    return listed;
}

bool CertificateWindows::MayRemove(QWidget* owner, const CertificateStore& store, std::size_t row) {
    const std::string* key = FindKey(store, store.certificates.at(row));
    const std::string description = key ? DescribeTokenOf(*key) : "";
    if (description.empty()) return true;
    const Answer answer =
        ShowConfirmation(owner, {.text = description + "\n\n" + GetLng(NamedText::SmAskDeleteFromToken),
                                 .buttons = Buttons::YesNoCancel,
                                 .icon = PromptIcon::Question,
                                 .preset = Answer::No});
    if (answer != Answer::Yes) return answer == Answer::No;
    if (tokens::MasterToken(services_.dataFolder).IsOpenedBy(store.certificates[row])) {
        ShowMessage(owner, Lng(NamedText::SmKeyOpensMail), PromptIcon::Warning);
        return false;
    }
    return Work(owner, [&](const WorkControl& control) {
        tokens::TokenUse use(control.stop);
        return tokens::DeleteKey(*key, use);
    });
}

// ---- Exporting

void CertificateWindows::Export(QWidget* owner, const CertificateStore& store,
                                const std::vector<std::size_t>& rows) {
    Certificates chosen;
    for (const std::size_t row : rows) chosen.push_back(store.certificates.at(row));
    ExportCertificates(owner, Lng(NamedText::SmExportCaption), chosen, store);
}

void CertificateWindows::ExportCertificates(QWidget* owner, const QString& caption,
                                            const Certificates& certificates, const CertificateStore& all) {
    const CertificateStore keys = all.WithoutReferences();
    CertificateStore exported{certificates, {}};
    for (const std::string& each : certificates)
        if (const std::string* key = FindKey(keys, each))
            exported.Merge({FindChain(each, keys.certificates), {*key}});
    std::optional<std::string> password =
        AskHowToExport(owner, caption, DescribeAll(certificates), !exported.keys.empty());
    if (!password) return;

    const bool withKeys = !password->empty();
    TSaveDialog dialog;
    dialog.filter = Lng(withKeys ? NamedText::SmPfxFilter : NamedText::SmPemFilter);
    dialog.defaultExtension = withKeys ? "p12" : "pem";
    dialog.fileName = ToQt(CleanFileName(ReplaceAll(FactsOf(certificates.front()).name, "/", "_") +
                                         (withKeys ? ".p12" : ".pem")));
    dialog.initialDir = ToQt(services_.settings.Get<"Last certificate export path">());
    if (dialog.Execute(owner)) {
        services_.settings.Set<"Last certificate export path">(FolderOf(dialog.fileName));
        Work(owner, [&, file = dialog.fileName.toStdString()](const WorkControl&) -> Status {
            std::string bytes = withKeys ? exported.Write(*password) : "";
            for (const std::string& each : withKeys ? Certificates() : certificates)
                bytes += PemOf("CERTIFICATE", each);
            if (bytes.empty()) return Error(GetLng(NamedText::SmCannotExport));
            return PlainFiles().Replace(file, bytes, platform::Previous::Drop);
        });
    }
    Wipe(*password);
}

void CertificateWindows::FindCertificatesByEmail(QWidget* owner, const TUser& account) {
    const std::string address =
        ToLowerAscii(AskForText(owner, Lng(NamedText::SmFindCaption), NamedText::SmFindPrompt, false)
                         .value_or("")
                         .trimmed()
                         .toStdString());
    if (address.empty()) return;
    const Certificates found = sources_.FindCertificatesByAddress(address, &account);
    if (!found.empty())
        return ExportCertificates(owner, Lng(NamedText::SmFoundCaption, address), found,
                                  sources_.ReadOwn(account, false).ValueOr({}));
    const std::string text = GetLng(NamedText::SmNotFound);
    ShowMessage(owner, ToQt(ReplaceAll(ReplaceAll(text, "%ACCOUNT%", account.GetName()), "%EMAIL%", address)),
                PromptIcon::Error);
}

// ---- New certificates

std::optional<CertificateStore> CertificateWindows::Generate(QWidget* owner,
                                                             const addrbook::TAddressItem& contact,
                                                             const TUser& account) {
    Result<CertificateStore> made = CertificateStore();
    const bool isMade = EditNameAttributes(
        owner, NameAttributesOf(contact), [&](QWidget* dialog, const std::vector<NameAttribute>& name) {
            return Work(dialog, [&](const WorkControl& control) -> Status {
                made = GenerateCertificate(name, services_.clock.NowSeconds());
                if (control.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
                return made ? sources_.ChangeOwn(account, [&](CertificateStore& own) { own.Merge(*made); })
                            : made.error();
            });
        });
    return isMade ? std::optional(*made) : std::nullopt;
}

CertificateStore CertificateWindows::WithOwnKeys(CertificateStore store, const TUser& account) {
    store.Merge(sources_.ReadOwn(account, false).ValueOr({}));
    return store;
}

bool CertificateWindows::CanRequest(const CertificateStore& store, std::size_t row, const TUser& account) {
    return FindKey(WithOwnKeys(store, account), store.certificates.at(row)) != nullptr;
}

void CertificateWindows::Request(QWidget* owner, const CertificateStore& store, std::size_t row,
                                 TUser& account) {
    const std::string& certificate = store.certificates.at(row);
    const CertificateStore keys = WithOwnKeys(store, account);
    if (!FindKey(keys, certificate) || !FactsOf(certificate).canSign)
        return ShowMessage(owner, Lng(Text::ThisCertificateIsNotSuitable), PromptIcon::Error);
    const std::optional<RequestTarget> target = AskWhereToSendRequest(services_, owner);
    if (!target) return;
    Result<std::string> request = std::string();
    const bool isBuilt = Work(owner, [&](const WorkControl& control) {
        tokens::TokenUse use(control.stop);
        return StatusOf(request = BuildCertificateRequest(certificate, *FindUsableKey(keys, certificate, use),
                                                          use, target->encryptionKey));
    });
    if (!isBuilt) return;
    const std::string pem = PemOf("CERTIFICATE REQUEST", *request);
    if (target->kind == RequestTarget::Clipboard) return QApplication::clipboard()->setText(ToQt(pem));
    Succeeded(owner, target->kind == RequestTarget::File
                         ? PlainFiles().Replace(target->text, pem, platform::Previous::Drop)
                         : QueueRequest(account, target->text, *request));
}

Status CertificateWindows::QueueRequest(TUser& account, const std::string& address,
                                        const std::string& request) {
    TMsgHeaderMaker header(account, services_.clock, nullptr);
    header.AddRaw("Date", FormatRFCDate(services_.clock.NowSeconds()));
    header.AddAddresses("From", SenderOf(account));
    header.AddAddresses("To", address);
    header.AddMessageID();
    header.AddText("Subject", "Certificate Request");
    NewMessage message = NewMessage::FromBytes(
        header.Take() +
        "Mime-Version: 1.0\r\nContent-Type: application/pkcs10; name=\"request.p10\"\r\n"
        "Content-Transfer-Encoding: base64\r\nContent-Description: PKCS10 Certificate Request\r\n\r\n" +
        EncodeTransfer(TransferEncoding::Base64, request));
    message.isOurs = true;
    message.flags = MessageFlag::Read;
    message.received = services_.clock.NowSeconds();

    const Result<TMailFolder*> outbox = services_.store.Folders(account).Ensure(StandardFolder::Outbox);
    if (!outbox) return outbox.error();
    const std::shared_ptr<StoreAction> action = services_.actions.CreateStoreAction((*outbox)->Handle());
    if (!action) return Error(GetLng(NamedText::SmCannotQueue));
    action->messages.push_back(std::move(message));
    action->mayQueue = true;
    services_.actions.Start(action);
    return {};
}

void CertificateWindows::ResetSigners(QWidget* owner, const TUser& account) {
    if (Confirm(owner, GetLng(Text::EachOfYourPersonalE))) Succeeded(owner, sources_.ResetSigners(account));
}

}
