#include "msglist/FolderFeature.h"

#include <QMenu>

#include "filters/run/SortingOffices.h"
#include "msglist/AddressHistoryTab.h"
#include "msglist/FolderTabCommands.h"
#include "msglist/FolderWork.h"
#include "msglist/FoldersFrame.h"
#include "msglist/MessageFileImport.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/selector/FolderView.h"
#include "store/config/ColorGroups.h"
#include "store/config/Settings.h"
#include "store/sounds/Sounds.h"
#include "ui/base/Colors.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/FolderWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserRights.h"

namespace mailer {

namespace {

MoveDirection DirectionOf(NameId command) {
    switch (command) {
        case "FolderTreeMoveUp"_id:
            return MoveDirection::Up;
        case "FolderTreeMoveDown"_id:
            return MoveDirection::Down;
        case "FolderTreeMoveIn"_id:
            return MoveDirection::In;
        default:
            return MoveDirection::Out;
    }
}

constexpr struct {
    NameId choice;
    std::string_view job;
} kMaintenanceJobs[] = {{"FolderCompact"_id, FolderJob::kCompress},
                        {"FolderPurgeCompact"_id, FolderJob::kPurgeCompress},
                        {"FolderKillDupes"_id, FolderJob::kUndupe}};

// The Trash takes no new folders.
TMailFolder& ParentForNew(TMailFolder& place) {
    return place.GetStandardFolder() == StandardFolder::Trash ? *place.Parent() : place;
}

}

NameId AccountMenuOf(const TUser& account) {
    switch (account.GetProtocol()) {
        case MailProtocol::Pop3:
            return "MailerForm_PopPopup"_id;
        case MailProtocol::Imap:
            return "MailerForm_ImapPopup"_id;
        default:
            return "MailerForm_AccountPopup"_id;
    }
}

const Command<FolderFeature> FolderFeature::kCommands[] = {
    {"FindLostFolders"_id, &FolderFeature::FindLost, &FolderFeature::HasRow},
    {"FldColumnsSetup"_id, &FolderFeature::ChooseColumns, &FolderFeature::HasColumns},
    {"FolderAction"_id, &FolderFeature::Maintain, &FolderFeature::HasMessageBase},
    {"FolderCommonNew"_id, &FolderFeature::NewCommon, &FolderFeature::MayManage},
    {"FolderDelete"_id, &FolderFeature::Delete, &FolderFeature::CanDelete},
    {"FolderEmpty"_id, &FolderFeature::Empty, &FolderFeature::HasMessages},
    {"FolderMarkRead"_id, &FolderFeature::MarkRead, &FolderFeature::HasUnread},
    {"FolderNew"_id, &FolderFeature::New, &FolderFeature::CanCreate},
    {"FolderRename"_id, &FolderFeature::Rename, &FolderFeature::CanRename},
    {"FolderSort"_id, &FolderFeature::Sort, &FolderFeature::CanSort},
    {"FolderTreeMoveDown"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveIn"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveOut"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"FolderTreeMoveUp"_id, &FolderFeature::Move, &FolderFeature::CanMove},
    {"MessageImport"_id, &FolderFeature::Import, &FolderFeature::HasRow},
};

FolderFeature::FolderFeature(Services& services)
    : services_(services),
      frame_(new TFoldersFrame(services.store, services.interfaces.Find<AddressHistoryTab>())),
      work_(new FolderWork({services.store, services.jobs, services.config, services.prompts,
                            services.settings, services.interfaces.Find<EventSounds>(),
                            [&services](const TMailFolder& folder) {
                                auto* rules = services.interfaces.Find<filters::SortingOffices>();
                                return rules ? rules->FindRulesFor(folder) : std::vector<std::string>();
                            },
                            [this](const TMailFolder& folder) { frame_->Tree().SelectNextTo(folder); }},
                           services.window.Widget(),
                           [&services](const std::string& line) {
                               services.window.ShowStatus(QString::fromStdString(line));
                           })),
      tabCommands_(new FolderTabCommands(services, *frame_)),
      runner_(new CommandRunner<FolderFeature>(*this, services.window.Commands(), kCommands)) {
    services.window.SetPane(MainWindow::Pane::Folders, frame_);
    frame_->onFilesDropped = [&services](const QStringList& files, TMailFolder* folder) {
        TakeDroppedFiles(services, folder, files);
    };
    QObject::connect(frame_, &TFoldersFrame::SelectionChanged, frame_, [this] { PublishSelection(); });
    frame_->mayRename = [this] { return MayManageFolders(); };
    SetViewModeDatabase(&services.config);
    QObject::connect(&frame_->Tree(), &TXTreeView::MenuRequested, frame_,
                     [this](QPoint place, TreeNode) { ShowMenu(place); });
    folderWatcher_ = services.selection.folderChanged.Watch([this] {
        const TMailFolder* folder = services_.selection.Folder();
        if (folder && folder != frame_->Selected()) frame_->FocusObject(*folder);
    });
    stateWatcher_ = services.selection.stateChanged.Watch([this] { UpdateCommands(); });
    settingsWatcher_ = services.settingsChanged.Watch([this] { ApplySettings(); });
    ApplySettings();
    if (!frame_->FocusPath(services.settings.Get<"Last folder">())) SelectFirstFolder();
    frame_->Tree().FocusItemNow();
    PublishSelection(); // The pane may have restored this row before anything was connected to it.
    UpdateCommands();
    QObject::connect(frame_, &TFoldersFrame::SetsChanged, frame_, [this] {
        // The first account is created after the pane.
        if (!frame_->Tree().GetFocused() && frame_->CurrentSet().Kind() == FolderSetKind::All)
            SelectFirstFolder();
        UpdateCommands();
    });
}

FolderFeature::~FolderFeature() {
    if (const TMailFolder* folder = services_.selection.Folder())
        services_.settings.Set<"Last folder">(folder->GetPath());
    folderWatcher_ = stateWatcher_ = settingsWatcher_ = {};
    tabCommands_.reset();
    services_.window.SetPane(MainWindow::Pane::Folders, nullptr);
    SetViewModeDatabase(nullptr);
    SetNewFolderDialog({});
}

void FolderFeature::Begin() {
    if (!MayManageFolders()) return SetNewFolderDialog({});
    SetNewFolderDialog([this](QWidget* owner, TMailFolder& place) {
        return services_.interfaces.Get<FolderWindows>().CreateFolder(owner, ParentForNew(place),
                                                                      FolderWindows::FolderKind::Ordinary);
    });
}

bool FolderFeature::MayManageFolders() const {
    return !IsRestricted(services_.interfaces, Restriction::Folders);
}

void FolderFeature::PublishSelection() {
    const TMailFolder* folder = frame_->Selected();
    const FolderSetKind kind = frame_->CurrentSet().Kind();
    // A flat set that lacks the open folder leaves it open until the user selects one of its rows.
    if (!frame_->HasSelectedRow() && kind != FolderSetKind::All && kind != FolderSetKind::AddressHistory)
        return;
    auto* sounds = services_.interfaces.Find<EventSounds>();
    if (const TMailFolder* previous = services_.selection.Folder();
        sounds && folder && previous && folder != previous) {
        if (!folder->IsRoot())
            sounds->Play("FocusFolder");
        else if (&folder->Account() != &previous->Account())
            sounds->Play("FocusAccount");
    }
    services_.selection.SelectFolder(folder);
}

void FolderFeature::SelectFirstFolder() {
    for (const MailStore::TopEntry& entry : services_.store.GetOrder()) {
        const auto* account = std::get_if<Ref<TUser>>(&entry);
        if (!account || !(*account)->IsAccessible()) continue;
        if (const TMailFolder* inbox = services_.store.Folders(**account).Inbox())
            return frame_->FocusObject(*inbox);
    }
    frame_->Tree().SelectNode(frame_->Tree().Nodes().RowToNode(0));
}

void FolderFeature::ApplySettings() {
    const Settings& settings = services_.settings;
    FolderView& tree = frame_->Tree();
    QFont font;
    if (const std::string name = settings.Get<"Font Folders">(); !name.empty()) {
        const int size = settings.Get<"Font Folders Size">(), style = settings.Get<"Font Folders Style">();
        font.setFamily(QString::fromStdString(name));
        if (size > 0) font.setPointSize(size);
        font.setBold(style & FontStyle::Bold);
        font.setItalic(style & FontStyle::Italic);
        font.setUnderline(style & FontStyle::Underline);
    }
    tree.setFont(font);
    tree.FolderColumns().textColor = ColorOfStored(settings.Get<"Font Folders Color">());
    tree.FolderColumns().alignCountsRight = settings.Get<"RightAlignFolderCounters">();
    tree.Recalc();
    tabCommands_->ApplySettings();
    frame_->Refresh();
}

void FolderFeature::UpdateCommands() {
    // The flat sets do not show where a folder is, so they neither create nor delete folders.
    const bool showsTree = frame_->CurrentSet().Kind() == FolderSetKind::All;
    TPropertyCollection& commands = services_.window.Commands();
    commands.SetVisible({"FolderNew"_id, "FolderCommonNew"_id, "FolderDelete"_id},
                        showsTree && MayManageFolders());
    commands.SetVisible({"FolderRename"_id}, MayManageFolders());
    commands.SetVisible(
        {"FolderTreeMoveUp"_id, "FolderTreeMoveDown"_id, "FolderTreeMoveIn"_id, "FolderTreeMoveOut"_id},
        showsTree || frame_->CurrentFavourites());
    runner_->UpdateEnabled();
    if (tabCommands_) tabCommands_->UpdateEnabled();
}

void FolderFeature::ShowMenu(QPoint place) {
    const TMailFolder* folder = SettledRow();
    if (!folder) return;
    const NameId menu = folder->IsRoot() ? AccountMenuOf(folder->Account()) : "MailerForm_FolderPopup"_id;
    if (QMenu* popup = services_.controller.PopupMenu(&services_.window.Widget(), menu)) popup->popup(place);
}

TMailFolder* FolderFeature::SettledRow() const {
    frame_->Tree().FocusItemNow();
    TMailFolder* folder = CommandFolder(services_);
    return folder && folder->Account().IsAccessible() ? folder : nullptr;
}

TMailFolder* FolderFeature::Folder() const {
    TMailFolder* folder = CommandFolder(services_);
    return folder && !folder->IsRoot() ? folder : nullptr;
}

bool FolderFeature::HasRow(NameId) const {
    const TMailFolder* folder = CommandFolder(services_);
    return folder && folder->Account().IsAccessible();
}

bool FolderFeature::CanRename(NameId id) const {
    return frame_->Selected() && (Folder() ? FolderTree::CanBeDeleted(*Folder()) : HasRow(id));
}

bool FolderFeature::CanSort(NameId id) const {
    return frame_->CurrentSet().Kind() == FolderSetKind::All ? HasRow(id) : HasColumns(id);
}

bool FolderFeature::HasColumns(NameId) const {
    return frame_->CurrentSet().Kind() != FolderSetKind::AddressHistory;
}

bool FolderFeature::MayManage(NameId) const { return MayManageFolders(); }

// Of a standard folder, the command says that it cannot be deleted.
bool FolderFeature::CanDelete(NameId id) const { return MayManage(id) && Folder(); }
bool FolderFeature::HasMessages(NameId) const {
    const TMailFolder* folder = Folder();
    if (!folder || folder->GetCounts().total > 0) return folder != nullptr;
    // What was deleted in a server's Trash may still be there.
    const TMailFolder* trash = folder->IsImap() ? folder->Tree().Trash() : nullptr;
    return trash && folder->IsSelfOrBelow(*trash);
}
bool FolderFeature::HasMessageBase(NameId) const { return Folder() && Folder()->HasMessageBase(); }
bool FolderFeature::CanMove(NameId command) const { return frame_->CanMoveSelected(DirectionOf(command)); }

bool FolderFeature::HasUnread(NameId) const {
    const TMailFolder* folder = CommandFolder(services_);
    return folder && folder->GetCounts().unread + folder->GetSubfolderCounts().unread > 0;
}

void FolderFeature::CreateBelow(TMailFolder& parent, const TProperty& command) {
    using enum FolderWindows::FolderKind;
    const auto choice = static_cast<NameId>(command.GetInt());
    const bool isVirtual = choice == "CreateFolderVirtualNew"_id || choice == "CreateCommonFolderVirtual"_id;
    auto& windows = services_.interfaces.Get<FolderWindows>();
    if (const TMailFolder* made =
            windows.CreateFolder(&services_.window.Widget(), parent, isVirtual ? Virtual : Ordinary))
        frame_->FocusObject(*made);
}

void FolderFeature::New(TProperty& command) {
    TMailFolder* place = SettledRow();
    if (!place) return;
    const Ref<TUser> account(&place->Account());
    if (services_.store.ReloadIfChanged(*account)) place = &services_.store.Folders(*account).Root();
    CreateBelow(ParentForNew(*place), command);
}

void FolderFeature::NewCommon(TProperty& command) {
    CreateBelow(services_.store.Folders(services_.store.Root()).Root(), command);
}

void FolderFeature::Rename(TProperty&) {
    FolderView& tree = frame_->Tree();
    tree.EditCell(tree.GetFocused(), tree.Columns().FindColumn(FolderColumn::Name));
}

void FolderFeature::Delete(TProperty&) {
    if (SettledRow() && Folder()) work_->Delete(*Folder());
}

void FolderFeature::MarkRead(TProperty&) {
    if (TMailFolder* folder = SettledRow()) work_->MarkRead(*folder);
}

void FolderFeature::Empty(TProperty&) {
    if (SettledRow() && Folder()) work_->Empty(*Folder());
}

void FolderFeature::Maintain(TProperty& job) {
    for (const auto& each : kMaintenanceJobs)
        if (each.choice == static_cast<NameId>(job.GetInt()) && SettledRow() && Folder())
            each.job == FolderJob::kUndupe ? work_->RemoveDuplicates(*Folder())
                                           : work_->Run(each.job, *Folder());
}

void FolderFeature::Move(TProperty& direction) {
    frame_->MoveSelected(DirectionOf(direction.Id()));
    UpdateCommands();
}

// These two do for the keyboard what the column titles do for the mouse.
void FolderFeature::Sort(TProperty&) { frame_->ChooseSort(); }
void FolderFeature::ChooseColumns(TProperty&) { frame_->ConfigureColumns(); }

void FolderFeature::FindLost(TProperty&) {
    if (const TMailFolder* folder = SettledRow()) work_->FindLostFolders(folder->Account());
}

void FolderFeature::Import(TProperty& kind) {
    TMailFolder* folder = SettledRow();
    if (folder && static_cast<NameId>(kind.GetInt()) == "ImportMSG"_id)
        ChooseAndImportMessageFiles(services_, *folder);
}

}
