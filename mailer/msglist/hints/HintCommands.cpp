#include "msglist/hints/HintCommands.h"

#include <QUrl>
#include <QWidget>

#include "core/NameTable.h"
#include "core/Texts.h"
#include "message/content/ContentServices.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "store/actions/MailActions.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/DesktopPrograms.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/ViewerEnvironment.h"
#include "viewer/remote/ManagerDialog.h"

namespace mailer::msglist {
namespace {

using html::HintLink;

constexpr int kAdditionalFolderPage = 2, kLastRuleMode = 3;

constexpr auto kAccountPages = MakeNameTable<AccountEditor::Page>({
    {"GENERAL", AccountEditor::Page::General},
    {"TRANSPORT", AccountEditor::Page::Transport},
    {"MAILCHECK", AccountEditor::Page::MailManagement},
    {"OPTIONS", AccountEditor::Page::Options},
    {"TEMPLATES", AccountEditor::Page::Templates},
});

// The main window's commands, which ask their questions and check the user's rights.
struct MainCommand {
    NameId id, value = 0;
};
constexpr auto kFolderCommands = MakeNameTable<MainCommand>({
    {"PROPERTY", {"FolderEditAction"_id}},
    {"COMPACT", {"FolderAction"_id, "FolderCompact"_id}},
    {"PURGECOMPACT", {"FolderAction"_id, "FolderPurgeCompact"_id}},
    {"DELDUPL", {"FolderAction"_id, "FolderKillDupes"_id}},
    {"REFILTER", {"FolderAction"_id, "FolderRefilter"_id}},
});

void AccountCommand(Services& services, const HintLink& link, QWidget* owner) {
    const Ref<TUser> account = FindLinkedAccount(services.store, link.argument);
    if (!account || !UnlockAccount(*account, owner)) return;
    if (auto* editor = services.interfaces.Find<AccountEditor>(); editor && link.Does("property"))
        editor->EditAccountProperties(
            *account, kAccountPages.FindOr(ToUpperAscii(link.extra1), AccountEditor::Page::Last), owner);
    if (auto* log = services.interfaces.Find<AccountLogViewer>(); log && link.Does("ViewLog"))
        log->ShowLogViewer(*account, owner);
}

void FolderCommand(Services& services, const HintLink& link, QWidget*) {
    const TMailFolder* folder = FindLinkedFolder(services.store, link.argument);
    if (!folder || !folder->Account().IsAccessible()) return;
    auto& lists = services.interfaces.Get<MessageLists>();
    if (link.Does("refresh")) return lists.Holders().RefreshFolder(folder->Number());
    const std::optional<MainCommand> command = kFolderCommands.Find(ToUpperAscii(link.action));
    if (!command) return;
    if (link.Does("property") && EqualNoCase(link.extra1, "additional"))
        services.config.Single<TMiscOptions>().Set(TMiscOptions::kFolderEditorPage, kAdditionalFolderPage);
    lists.RunMainCommand(command->id, folder, command->value);
}

void UseAttachment(Services& services, const Ref<FolderHandle>& folder, MessageNumber number,
                   const HintLink& link, QWidget* owner) {
    auto& viewers = services.interfaces.Get<viewer::ViewerEnvironment>();
    const auto load = [=, loader = TMsgContentLoader(ContentOptions::ForViewer(services.settings),
                                                     viewers.HelpFor(&folder->Account()))] {
        return loader.LoadFromFolder(*folder, number);
    };
    RunInBackground(services.executor, owner, load, [=, &viewers](const Result<Ref<TMsgContent>>& content) {
        if (!content) return ShowError(owner, content.error());
        for (const Ref<TAttach>& part : (*content)->Parts()) {
            if (link.extra1.empty() || html::AsLinkField(part->fileName) != link.extra1) continue;
            return viewers.attachments.Run(
                link.Does("openattach") ? viewer::AttachAction::Open : viewer::AttachAction::Save,
                {.message = *content,
                 .parts = {part},
                 .folder = folder->FolderNumber(),
                 .isDecrypted = viewers.attachments.HoldsDecryptedMail(folder->FolderNumber()),
                 .owner = owner,
                 .integrity = viewers.attachments.IntegrityOfFolder(folder->FolderNumber())});
        }
    });
}

void MessageCommand(Services& services, const HintLink& link, QWidget* owner) {
    const Ref<TMailMessage> message = FindLinkedMessage(services.store, link.argument);
    const TMailFolder* folder = message ? services.store.FindFolderByNumber(message->folder) : nullptr;
    if (!folder || !folder->Account().IsAccessible()) return;
    if (link.Does("park") || link.Does("unpark")) {
        MessageValues values;
        (link.Does("park") ? values.setFlags : values.clearFlags) = MessageFlag::Parked;
        services.actions.Start(
            services.actions.SetValues(folder->Handle(), {&message->record.number, 1}, values));
    } else if (link.Does("openattach") || link.Does("saveattach")) {
        if (folder->GetStandardFolder() == StandardFolder::Quarantine)
            return ShowError(owner, Error(GetLng(Text::YouCannotOpenAttachmentsFrom)));
        UseAttachment(services, folder->Handle(), message->record.number, link, owner);
    }
}

void AddressCommand(Services& services, const HintLink& link, QWidget* owner) {
    const auto value = [](const std::string& field) { return field == ";" || field == "," ? "" : field; };
    auto* contacts = services.interfaces.Find<ContactWindows>();
    if (!contacts || !link.Does("addtoab") || value(link.argument).empty()) return;
    contacts->AddAddresses(
        owner, FindLinkedAccount(services.store, link.extra2).get(),
        FullAddress(link.extra1 == link.argument ? "" : value(link.extra1), link.argument));
}

void DownloadCommand(Services& services, const HintLink& link, QWidget* owner) {
    auto& pictures = services.interfaces.Get<viewer::RemotePictures>();
    if (link.Does("open")) viewer::Tfm_DwnldUrlMngr(pictures, owner).exec();
    if (link.Does("loadimages")) pictures.Downloads().AllowAll();
    if (link.Does("clearimages")) pictures.Downloads().ClearBlocked();
    if (const int rule = ParseInteger<int>(link.extra1).value_or(0);
        link.Does("setrule") && rule >= 1 && rule <= kLastRuleMode) {
        const auto mode = static_cast<viewer::TImgRulesMngr::Mode>(rule - 1);
        if (std::exchange(pictures.Downloads().Rules().mode, mode) != mode) pictures.StoreRules(owner);
    }
}

void OpenDirectory(Services&, const HintLink& link, QWidget*) {
    std::error_code error;
    if (link.argument.starts_with('/') && std::filesystem::is_directory(link.argument, error))
        OpenWithDesktop(QUrl::fromLocalFile(QString::fromStdString(link.argument)));
}

void MainListCommand(Services& services, const HintLink& link, QWidget*) {
    RunListCommand(services.interfaces.Get<MessageLists>().MainFrame(), link);
}

constexpr auto kCommands = MakeNameTable<void (*)(Services&, const HintLink&, QWidget*)>({
    {"ACCOUNT", AccountCommand},
    {"FOLDER", FolderCommand},
    {"MESSAGE", MessageCommand},
    {"EMAILADDR", AddressCommand},
    {"IMGDOWNLOADMANAGER", DownloadCommand},
    {"OPENDIR", OpenDirectory},
    {"MSGLIST", MainListCommand},
});

}

void RunHintCommand(Services& services, const HintLink& link, QWidget* owner) {
    if (const auto run = kCommands.Find(ToUpperAscii(link.command))) (*run)(services, link, owner);
}

bool RunListCommand(TMessageListFrame& frame, const HintLink& link) {
    if (!link.Is("msglist")) return false;
    if (EqualNoCase(link.argument, "selectmsg")) {
        const std::string& field = link.extra1.empty() ? link.action : link.extra1;
        if (const Ref<TMailMessage> message = FindLinkedMessage(frame.GetServices().store, field))
            frame.SelectMessage({message->folder, message->record.number});
    } else if (EqualNoCase(link.argument, "filter") && (link.Does("from") || link.Does("clear"))) {
        frame.Model().RemoveFilterModes({FilterMode::Command});
        if (link.Does("from") && !link.extra1.empty()) {
            auto filter = TXTMLFilter::OfSubText(link.extra1, TXTMLFilter::InSender, FilterMode::Command);
            filter.isForOneFolder = true;
            frame.Model().SetQuickFilter(std::move(filter));
        }
    }
    return true;
}

Ref<TUser> FindLinkedAccount(const MailStore& store, std::string_view field) {
    return field.empty() ? nullptr : store.Accounts().FindUser(field);
}

TMailFolder* FindLinkedFolder(const MailStore& store, std::string_view field) {
    return field.starts_with('\\') ? store.FindFolder(field)
           : field.empty()         ? nullptr
                                   : store.FindFolderByLink(field);
}

Ref<TMailMessage> FindLinkedMessage(const MailStore& store, std::string_view field) {
    const std::unique_ptr<TURLContainer> url = ParseURL(field);
    const auto* link = dynamic_cast<const TURLMsgID*>(url.get());
    return link ? FindMessageByLink(*link, store).ValueOr({}) : nullptr;
}

templates::TemplateHelp::ImageDownloads DescribeDownloads(Services& services) {
    auto* pictures = services.interfaces.Find<viewer::RemotePictures>();
    if (!pictures) return {};
    viewer::TDLManager& downloads = pictures->Downloads();
    return {.rule = std::min(static_cast<int>(downloads.Rules().mode), kLastRuleMode) + 1,
            .undecidedImages = static_cast<int>(downloads.Blocked().size()),
            .folder = services.dataFolder / "imgfiles"};
}

}
