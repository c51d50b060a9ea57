// The main window's commands for folders, and how it follows the one that is selected.

#include <QMenu>
#include <QPointer>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "app/MainStatusBar.h"
#include "app/TextNames.h"
#include "core/Product.h"
#include "msglist/FolderPane.h"
#include "msglist/FolderWork.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Lng.h"

namespace mailer {

namespace {

constexpr struct {
    NameId command;
    FolderWork::Direction direction;
} kDirections[] = {{"FolderTreeMoveUp"_id, FolderWork::Direction::Up},
                   {"FolderTreeMoveDown"_id, FolderWork::Direction::Down},
                   {"FolderTreeMoveIn"_id, FolderWork::Direction::In},
                   {"FolderTreeMoveOut"_id, FolderWork::Direction::Out}};

constexpr struct {
    NameId way;
    const char* job;
} kTidying[] = {{"FolderCompact"_id, "compress"},
                {"FolderPurgeCompact"_id, "purge.compress"},
                {"FolderKillDupes"_id, "undupe"}};

}

TMailFolder* TMailerForm::SelectedFolder() const {
    if (TMailFolder* folder = tree_->CurrentFolder()) return folder;
    const Ref<TUser> account = tree_->CurrentAccount();
    return account ? &application_.Store().Folders(*account).Root() : nullptr;
}

// The pane learns of new and moved folders by the queue.
void TMailerForm::Select(const TMailFolder& folder) {
    application_.MainQueue().Post([window = QPointer(this), number = folder.Number()] {
        if (!window) return;
        if (const TMailFolder* there = window->application_.Store().FindFolderByNumber(number))
            window->tree_->SelectFolder(*there);
    });
}

void TMailerForm::FollowFolder() {
    const TMailFolder* folder = SelectedFolder();
    const bool isAccount = folder && folder->IsRoot(), isFolder = folder && !isAccount;
    const bool ofAccount = folder && !folder->Account().IsRoot();
    commands_->SetEnabled({"AccountFetchMailCurrent"_id, "AccountSendMailCurrent"_id, "AccountDelete"_id,
                           "AccountChangePOP3"_id, "FolderNew"_id},
                          ofAccount);
    FolderCounts counts;
    if (folder) counts = isAccount ? folder->GetSubfolderCounts() : folder->GetCounts();
    commands_->SetEnabled({"FolderEmpty"_id}, isFolder && counts.total > 0);
    commands_->SetEnabled({"FolderAction"_id}, isFolder && folder->HasMessageBase());
    commands_->SetEnabled({"FolderMarkRead"_id},
                          folder && counts.unread + folder->GetSubfolderCounts().unread > 0);
    const bool isFree = isFolder && FolderTree::CanBeDeleted(*folder);
    commands_->SetEnabled({"FolderDelete"_id}, isFree);
    commands_->SetEnabled({"FolderRename"_id}, isFree || (isAccount && ofAccount));
    for (const auto& each : kDirections)
        commands_->SetEnabled({each.command}, folder && folderWork_->CanMove(*folder, each.direction));

    statusBar_->SetAccount(ofAccount ? QString::fromStdString(folder->Account().GetName()) : QString());
    folder ? statusBar_->SetFolderCounts(counts.unread, counts.total) : statusBar_->HideCounts();
    QString title = QString::fromUtf8(kProductName.data(), kProductName.size());
    if (folder) {
        const std::string name = isAccount ? folder->Account().GetName() : folder->GetDisplayName();
        list_->SetText(QString::fromStdString(name) + QStringLiteral("\n") + statusBar_->Counts());
        title = QString::fromStdString(name) + QStringLiteral(" \u2013 ") + title;
    } else {
        list_->SetText(Lng(NamedText::EmptyList));
    }
    setWindowTitle(title);
}

void TMailerForm::ShowFolderMenu(QPoint place) {
    const TMailFolder* folder = SelectedFolder();
    if (!folder) return;
    const NameId menu = folder->IsRoot() ? "MailerForm_AccountPopup"_id : "MailerForm_FolderPopup"_id;
    if (QMenu* popup = application_.Controller().PopupMenu(this, menu)) popup->popup(place);
}

void TMailerForm::NewFolder(TProperty&) {
    TMailFolder* place = SelectedFolder();
    if (!place) return;
    if (place->GetStandardFolder() == StandardFolder::Trash) place = place->Parent(); // beside, not inside
    if (const TMailFolder* made = folderWork_->Create(*place)) Select(*made);
}

void TMailerForm::NewCommonFolder(TProperty&) {
    MailStore& store = application_.Store();
    if (const TMailFolder* made = folderWork_->Create(store.Folders(store.Root()).Root())) Select(*made);
}

void TMailerForm::RenameFolder(TProperty&) { tree_->EditName(); }

void TMailerForm::DeleteFolder(TProperty&) {
    if (TMailFolder* folder = tree_->CurrentFolder()) folderWork_->Delete(*folder);
}

void TMailerForm::MarkFolderRead(TProperty&) {
    if (TMailFolder* folder = SelectedFolder()) folderWork_->MarkRead(*folder);
}

void TMailerForm::EmptyFolder(TProperty&) {
    if (TMailFolder* folder = tree_->CurrentFolder()) folderWork_->Empty(*folder);
}

void TMailerForm::TidyFolder(TProperty& way) {
    TMailFolder* folder = tree_->CurrentFolder();
    const auto chosen = static_cast<NameId>(way.GetInt());
    for (const auto& each : kTidying)
        if (folder && each.way == chosen) folderWork_->Run(each.job, *folder);
}

void TMailerForm::MoveFolder(TProperty& direction) {
    TMailFolder* folder = SelectedFolder();
    if (!folder) return;
    const std::uint32_t number = folder->Number(); // another object may take its place
    for (const auto& each : kDirections)
        if (each.command == direction.Id() && folderWork_->Move(*folder, each.direction))
            if (const TMailFolder* moved = application_.Store().FindFolderByNumber(number)) Select(*moved);
}

}
