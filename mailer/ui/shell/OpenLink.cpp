#include "ui/shell/OpenLink.h"

#include <QDir>
#include <QFileInfo>
#include <QInputDialog>
#include <QMimeDatabase>
#include <QUrl>
#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/text/Url.h"
#include "store/actions/MailActions.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/DesktopPrograms.h"
#include "ui/shell/MailLink.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/ServerLinks.h"
#include "ui/shell/Services.h"
#include "ui/shell/TextNames.h"

namespace mailer {
namespace {

constexpr std::size_t kMaxShownLink = 500;
constexpr std::string_view kProgramNames =
    "*.desktop,*.appimage,*.sh,*.run,*.jar,*.jnlp,*.exe,*.com,*.bat,*.cmd,*.msi,*.scr,*.lnk,*.vbs";
constexpr const char* kProgramTypes[] = {"application/x-executable", "application/x-sharedlib",
                                         "application/x-desktop", "application/x-ms-dos-executable"};

std::string SchemeOf(std::string_view text) {
    const auto end = std::ranges::find_if(
        text, [](char c) { return !IsAsciiLetter(c) && !IsDigit(c) && c != '+' && c != '-'; });
    return end != text.end() && *end == ':' ? ToLowerAscii(std::string(text.begin(), end)) : std::string();
}

bool IsProgram(const QUrl& url) {
    const QString path = QDir::cleanPath(url.path());
    if (MatchFileMasks(QFileInfo(path).fileName().toStdString(), kProgramNames)) return true;
    if (!url.isLocalFile()) return false;
    const QFileInfo file(QFileInfo(path).canonicalFilePath());
    if (!file.isFile()) return false;
    if (file.isExecutable() || MatchFileMasks(file.fileName().toStdString(), kProgramNames)) return true;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(file, QMimeDatabase::MatchContent);
    return std::ranges::any_of(kProgramTypes,
                               [&](const char* name) { return type.inherits(QLatin1String(name)); });
}

// Returns false if the message is not in its folder.
bool OpenStored(Services& services, MessageNavigator& navigator, const TURLMsgID& link, QWidget* owner,
                std::uint32_t shownFolder) {
    TMailFolder* shown = services.store.FindFolderByNumber(shownFolder);
    TMailFolder* folder = services.store.FindFolder(link.folder);
    if (!folder && shown && !link.folder.empty()) folder = shown->Tree().FindFolder(link.folder);
    if (!folder) folder = shown;
    if (!folder) return false;
    const Ref<FolderHandle> handle = folder->Handle();
    const auto found = handle->OpenBase()->FindMessage(link.messageId, link.number);
    if (!found || !*found) return false;
    const auto place = services.actions.Tracker()->Follow({handle->FolderNumber(), (*found)->record.number});
    const Ref<FolderHandle> present = place ? services.store.FindHandle(place->folder) : nullptr;
    if (!present) return false;
    if (UnlockAccount(present->Account(), owner)) navigator.OpenMessage({place->folder, place->number});
    return true;
}

}

ComposeRequest RequestOfLink(const TURLMailTo& link, MessageId shown) {
    ComposeRequest request{.folder = shown.folder, .message = shown.number};
    for (const auto& [name, value] : {std::pair("To", link.to),
                                      {"Cc", link.cc},
                                      {"Bcc", link.bcc},
                                      {"Subject", link.subject},
                                      {"References", link.inReplyTo}})
        if (!value.empty()) request.fields.emplace_back(name, value);
    if (!link.body.empty()) request.body = link.body;
    return request;
}

LinkTarget ClassifyLink(std::string_view text) {
    using Kind = LinkTarget::Kind;
    text = Trim(text);
    if (StartsWithNoCase(text, "URL:")) text = Trim(text.substr(4));
    if (text.empty()) return {};
    std::string url(text);
    if (SchemeOf(url).empty()) {
        if (StartsWithNoCase(url, "www."))
            url.insert(0, "http://");
        else if (StartsWithNoCase(url, "ftp."))
            url.insert(0, "ftp://");
        else if (url.find('@') != url.npos && url.front() != '/')
            url.insert(0, "mailto:");
        else
            url = QUrl::fromLocalFile(QDir::root().absoluteFilePath(QString::fromStdString(url)))
                      .toEncoded()
                      .toStdString();
    }
    const std::string scheme = SchemeOf(url);
    if (scheme == "http" || scheme == "https") return {Kind::Web, url};
    if (scheme == "mailto") return {Kind::Mail, url};
    if (scheme == "msgid") return {Kind::StoredMessage, url};
    if (scheme == "mid") return {Kind::MessageId, url};
    if (scheme == "kvaddr") return {Kind::Contact, url};
    return {IsProgram(QUrl(QString::fromStdString(url))) ? Kind::Program : Kind::Other, url};
}

void OpenLink(Services& services, std::string_view text, QWidget* owner, MessageId shownMessage) {
    const LinkTarget target = ClassifyLink(text);
    if (target.kind == LinkTarget::Kind::None) return;
    const std::unique_ptr<TURLContainer> link = ParseURL(target.url);
    auto* navigator = services.interfaces.Find<MessageNavigator>();
    const QUrl url(QString::fromStdString(target.url));
    // The encoded form has no characters that could disguise the target.
    const std::string shown(CutUtf8(url.toEncoded(QUrl::RemovePassword).toStdString(), kMaxShownLink));

    switch (target.kind) {
        case LinkTarget::Kind::Mail:
            if (auto* editors = services.interfaces.Find<MessageEditors>())
                if (const auto* mail = dynamic_cast<const TURLMailTo*>(link.get())) {
                    ComposeRequest request = RequestOfLink(*mail, shownMessage);
                    const Ref<TUser> selected = services.selection.Account();
                    if (selected && !shownMessage.folder) request.account = selected->Number();
                    editors->Compose(request);
                }
            return;
        case LinkTarget::Kind::StoredMessage:
            if (const auto* stored = dynamic_cast<const TURLMsgID*>(link.get()); stored && navigator)
                if (!OpenStored(services, *navigator, *stored, owner, shownMessage.folder))
                    navigator->OpenByMessageId(stored->messageId);
            return;
        case LinkTarget::Kind::MessageId:
            if (const auto* mid = dynamic_cast<const TURLMID*>(link.get()); mid && navigator)
                navigator->OpenByMessageId(mid->messageId);
            return;
        case LinkTarget::Kind::Contact:
            if (auto* contacts = services.interfaces.Find<ContactWindows>())
                contacts->EditLinkedContact(owner, target.url);
            return;
        case LinkTarget::Kind::Program:
            return ShowMessage(owner, Lng(NamedText::LinkStartsProgram, shown), PromptIcon::Warning);
        case LinkTarget::Kind::Other: {
            if (auto* servers = services.interfaces.Find<ServerLinks>();
                servers && servers->OpenServerLink(target.url, owner))
                return;
            Prompt question;
            question.text = url.isLocalFile() ? GetLng(Text::LocalLinkWarning) + "\r\r" + shown
                                              : FormatText(NamedText::OpenLinkQuestion, shown);
            question.buttons = Buttons::OkCancel;
            question.icon = PromptIcon::Warning;
            question.preset = Answer::Cancel;
            if (ShowConfirmation(owner, question) != Answer::Ok) return;
            break;
        }
        default:
            break;
    }
    if (!url.isValid() || !HasProgramFor(url) || !OpenWithDesktop(url))
        ShowMessage(owner, Lng(NamedText::LinkNotOpened, shown), PromptIcon::Warning);
}

bool UnlockAccount(TUser& account, QWidget* owner) {
    const Ref<TUser> keep(&account);
    while (account.IsAvailable() && !account.IsAccessible()) {
        bool accepted = false;
        const QString prompt = LiteralToolTip(Lng(Text::PleaseInputAccountPasswordFor, account.GetName()));
        const QString password = QInputDialog::getText(owner, Lng(Text::AccountPassword), prompt,
                                                       QLineEdit::Password, {}, &accepted);
        if (!accepted) return false;
        account.Unlock(password.toStdString());
    }
    return account.IsAccessible();
}

}
