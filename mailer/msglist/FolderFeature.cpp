#include "msglist/FolderFeature.h"

#include <QMenu>

#include "msglist/FolderPane.h"
#include "msglist/FolderWork.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"

namespace mailer {

namespace {

FolderWork::Direction DirectionOf(NameId command) {
    switch (command) {
        case "FolderTreeMoveUp"_id:
            return FolderWork::Direction::Up;
        case "FolderTreeMoveDown"_id:
            return FolderWork::Direction::Down;
        case "FolderTreeMoveIn"_id:
            return FolderWork::Direction::In;
        default:
            return FolderWork::Direction::Out;
    }
}

constexpr struct {
    NameId choice;
    std::string_view job;
} kMaintenanceJobs[] = {{"FolderCompact"_id, FolderJob::kCompress},
                        {"FolderPurgeCompact"_id, FolderJob::kPurgeCompress},
                        {"FolderKillDupes"_id, FolderJob::kUndupe}};

}

const Command<FolderFeature> FolderFeature::kCommands[] = {
    {"FolderAction"_id, &FolderFeature::Maintain, &FolderFeature::HasMessageBase},
    {"FolderCommonNew"_id, &FolderFeature::NewCommon},
    {"FolderDelete"_id, &FolderFeature::Delete, &FolderFeature::CanDelete},
    {"FolderEmpty"_id, &FolderFeature::Empty, &FolderFeature::HasMessages},
    {"FolderMarkRead"_id, &FolderFeature::MarkRead, &FolderFeature::HasUnread},
    {"FolderNew"_id, &FolderFeature::New, &FolderFeature::HasAccount},
    {"FolderRename"_id, &FolderFeature::Rename, &FolderFeature::CanRename},
    {"FolderTreeMoveDown"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveIn"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveOut"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveUp"_id, &FolderFeature::Move, &FolderFeature::CanMove},
};

FolderFeature::FolderFeature(Services& services)
    : services_(services),
      pane_(new FolderPane(services.store)),
      work_(new FolderWork({services.store, services.jobs, services.config, services.prompts},
                           services.window.Widget(),
                           [&services](const std::string& line) {
                               services.window.ShowStatus(QString::fromStdString(line));
                           })),
      runner_(new CommandRunner<FolderFeature>(*this, services.window.Commands(), kCommands)) {
    pane_->setFrameShape(QFrame::NoFrame);
    services.window.SetPane(MainWindow::Pane::Folders, pane_);
    QObject::connect(pane_, &FolderPane::CurrentChanged, pane_, [this] { PublishPaneSelection(); });
    QObject::connect(pane_, &FolderPane::MenuRequested, pane_,
                     [this](QPoint place, TreeNode) { ShowMenu(place); });
    folderWatcher_ = services.selection.folderChanged.Watch([this] { ShowSelectionInPane(); });
    stateWatcher_ = services.selection.stateChanged.Watch([this] { runner_->UpdateEnabled(); });
    PublishPaneSelection();
    runner_->UpdateEnabled();
}

FolderFeature::~FolderFeature() { services_.window.SetPane(MainWindow::Pane::Folders, nullptr); }

const TMailFolder* FolderFeature::PaneRow() const {
    if (const TMailFolder* folder = pane_->CurrentFolder()) return folder;
    const Ref<TUser> account = pane_->CurrentAccount();
    return account ? &services_.store.Folders(*account).Root() : nullptr;
}

void FolderFeature::PublishPaneSelection() { services_.selection.SelectFolder(PaneRow()); }

void FolderFeature::ShowSelectionInPane() {
    const TMailFolder* selected = services_.selection.Folder();
    if (!selected || selected == PaneRow()) return;
    // The pane learns of new and moved folders through the queue, so it must catch up first.
    services_.mainQueue.Post([this, pane = pane_] {
        if (!pane) return;
        if (const TMailFolder* folder = services_.selection.Folder()) pane->SelectFolder(*folder);
    });
}

void FolderFeature::ShowMenu(QPoint place) {
    pane_->FocusItemNow();
    const TMailFolder* folder = services_.selection.Folder();
    if (!folder) return;
    const NameId menu = folder->IsRoot() ? "MailerForm_AccountPopup"_id : "MailerForm_FolderPopup"_id;
    if (QMenu* popup = services_.controller.PopupMenu(&services_.window.Widget(), menu)) popup->popup(place);
}

TMailFolder* FolderFeature::Folder() const {
    TMailFolder* folder = services_.selection.Folder();
    return folder && !folder->IsRoot() ? folder : nullptr;
}

bool FolderFeature::HasAccount(NameId) const { return bool(services_.selection.Account()); }
bool FolderFeature::CanRename(NameId id) const { return Folder() ? CanDelete(id) : HasAccount(id); }
bool FolderFeature::CanDelete(NameId) const { return Folder() && FolderTree::CanBeDeleted(*Folder()); }
bool FolderFeature::HasMessages(NameId) const { return Folder() && Folder()->GetCounts().total > 0; }
bool FolderFeature::HasMessageBase(NameId) const { return Folder() && Folder()->HasMessageBase(); }

bool FolderFeature::HasUnread(NameId) const {
    const TMailFolder* folder = services_.selection.Folder();
    return folder && folder->GetCounts().unread + folder->GetSubfolderCounts().unread > 0;
}

bool FolderFeature::CanMove(NameId command) const {
    const TMailFolder* folder = services_.selection.Folder();
    return folder && work_->CanMove(*folder, DirectionOf(command));
}

void FolderFeature::New(TProperty&) {
    TMailFolder* place = services_.selection.Folder();
    if (!place) return;
    if (place->GetStandardFolder() == StandardFolder::Trash) place = place->Parent(); // beside, not inside
    if (const TMailFolder* made = work_->Create(*place)) services_.selection.SelectFolder(made);
}

void FolderFeature::NewCommon(TProperty&) {
    MailStore& store = services_.store;
    if (const TMailFolder* made = work_->Create(store.Folders(store.Root()).Root()))
        services_.selection.SelectFolder(made);
}

void FolderFeature::Rename(TProperty&) { pane_->EditName(); }

void FolderFeature::Delete(TProperty&) {
    if (TMailFolder* folder = Folder()) work_->Delete(*folder);
}

void FolderFeature::MarkRead(TProperty&) {
    if (TMailFolder* folder = services_.selection.Folder()) work_->MarkRead(*folder);
}

void FolderFeature::Empty(TProperty&) {
    if (TMailFolder* folder = Folder()) work_->Empty(*folder);
}

void FolderFeature::Maintain(TProperty& job) {
    for (const auto& each : kMaintenanceJobs)
        if (Folder() && each.choice == static_cast<NameId>(job.GetInt())) work_->Run(each.job, *Folder());
}

void FolderFeature::Move(TProperty& direction) {
    TMailFolder* folder = services_.selection.Folder();
    if (!folder) return;
    const std::uint32_t number = folder->Number(); // The move may replace the folder object.
    if (!work_->Move(*folder, DirectionOf(direction.Id()))) return;
    services_.mainQueue.Post([this, pane = pane_, number] {
        if (!pane) return;
        if (const TMailFolder* moved = services_.store.FindFolderByNumber(number)) pane->SelectFolder(*moved);
    });
}

}
