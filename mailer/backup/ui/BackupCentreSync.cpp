#include <QLabel>
#include <algorithm>

#include "backup/ui/BackupCentre.h"
#include "backup/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"

// The maintenance centre's part in a synchronisation. Both sides list what they have, export what the other
// lacks, and import what the other has exported.
namespace mailer::backup {

QWidget* TBackupCentre::MakeSyncPage() {
    QVBoxLayout* page = NewPage("tsSync");
    AddHeading(page, "lbSync", Lng(NamedText::SyncHeading));
    QHBoxLayout* row = AddRow(page);
    exchangeFolder_ = AddField(row, "eSyncFolder", Lng(NamedText::SyncFolderCaption));
    exchangeFolder_->setText(QString::fromStdString(services_.settings.Get<"Last sync path">()));
    AddButton(row, "bBrowseSync", Lng(NamedText::BackupBrowse), [this] {
        const QString folder =
            BrowseForFolder(Lng(NamedText::SyncChooseFolder), exchangeFolder_->text(), this);
        if (!folder.isEmpty()) exchangeFolder_->setText(folder);
    });
    AddText(page, "lbNotEncrypted", Lng(NamedText::SyncNotEncrypted));
    AddHeading(page, "lbWhat", Lng(NamedText::SyncWhatHeading));
    options_ = Add<OptionBoxes>(page, "gSync", services_, OptionBoxes::Use::Sync);
    page->addStretch();
    return page->parentWidget();
}

void TBackupCentre::StartSync() {
    if (exchangeFolder_->text().trimmed().isEmpty())
        exchangeFolder_->setText(BrowseForFolder(Lng(NamedText::SyncChooseFolder), {}, this));
    const std::string folder = ArchivePathIn(*exchangeFolder_, services_.settings).toStdString();
    if (folder.empty()) return;
    auto session = SyncSession::Start(folder, services_.dataFolder);
    if (!session) return ShowError(this, session.error());
    session_ = std::move(*session);
    exchangeFolder_->setText(QString::fromStdString(folder));
    services_.settings.Set<"Last sync path">(folder);
    shownPartnerAccounts_.clear();
    earlierProblems_.clear();
    waiting_->setText(Lng(NamedText::SyncWaitingForSignal));
    Show(State::FindingPartner);
    syncTimer_.start(1000);
}

void TBackupCentre::EndSync() {
    syncTimer_.stop();
    if (session_) releaseSession(*std::exchange(session_, std::nullopt));
}

void TBackupCentre::WatchPartner() {
    // It is disabled while an automatic backup runs.
    if (state_ == State::Running || !isEnabled()) return;
    if (state_ == State::FindingPartner) {
        if (!session_->FindPartner()) {
            const std::string& ignored = session_->Ignored();
            waiting_->setText(Lng(NamedText::SyncWaitingForSignal) +
                              QString::fromStdString(ignored.empty() ? "" : "\n\n" + ignored));
            return;
        }
        const Ref<TUser> current = services_.selection.Account();
        selection_->Fill(OfferedAccounts(),
                         [&](const std::string& key) { return current && key == current->GetKey(); });
        Show(State::Selection);
        selection_->setFocus(); // While there was nothing to choose, Cancel had it.
    }
    if (!session_->ReadPartner()) return Finish({.error = Error(GetLng(NamedText::SyncPartnerGone))});
    const SyncSignal& partner = session_->Partner();
    const SyncStep own = session_->own.step;
    if (state_ == State::Selection) {
        ShowPartnersAccounts();
    } else if (state_ == State::Folders && !options_->ChoosesFolders()) {
        if (partner.step == SyncStep::None) return reject();
        if (partner.step < SyncStep::FoldersChosen) return;
        if (partner.choosesFolders) folders_->Check({{}, partner.folders, partner.subfolders});
        ConfirmSyncFolders();
    } else if (state_ == State::WaitingForPartner && partner.step >= own) {
        own == SyncStep::Step1Done ? StartSyncStep(ArchiveKind::SyncStep2) : StartSyncImport();
    }
}

// The partner only proposes accounts. Nothing is exported before the user here has pressed OK.
void TBackupCentre::ShowPartnersAccounts() {
    const SyncSignal& partner = session_->Partner();
    if (partner.step == SyncStep::None || partner.accounts == shownPartnerAccounts_) return;
    shownPartnerAccounts_ = partner.accounts;
    selection_->Fill(OfferedAccounts(), [&](const std::string& key) {
        return std::ranges::count(partner.accounts, DisplayNameOf(key)) > 0;
    });
    selection_->note->setText(
        Lng(NamedText::SyncPartnerAsks, QString::fromStdString(Join(partner.accounts, ", ")).left(500)));
    selection_->note->show();
}

bool TBackupCentre::Publish(SyncStep step) {
    const Status written = session_->Publish(step);
    if (!written) Finish({.error = written.error()});
    return bool(written);
}

void TBackupCentre::ConfirmSyncAccounts() {
    const SyncSignal& partner = session_->Partner();
    SyncSignal& own = session_->own;
    own.accounts.clear();
    for (const std::string& key : selection_->Checked()) own.accounts.push_back(DisplayNameOf(key));
    // An account that exists only on the other system cannot be checked here.
    if (own.accounts.empty() && shownPartnerAccounts_.empty()) return;
    own.choosesFolders = options_->ChoosesFolders();
    if (!Publish(SyncStep::AccountsChosen)) return;
    folders_->ShowAccounts(CheckedAccounts());
    usesFolderPage_ = (own.choosesFolders || (partner.step != SyncStep::None && partner.choosesFolders)) &&
                      !folders_->IsEmpty();
    usesFolderPage_ ? Show(State::Folders) : StartSyncStep(ArchiveKind::SyncStep1);
}

void TBackupCentre::ConfirmSyncFolders() {
    const FolderSet choice = folders_->GetChoice();
    session_->own.folders = choice.folders;
    session_->own.subfolders = choice.subfolders;
    if (Publish(SyncStep::FoldersChosen)) StartSyncStep(ArchiveKind::SyncStep1);
}

void TBackupCentre::StartSyncStep(ArchiveKind kind) {
    const bool isFirst = kind == ArchiveKind::SyncStep1;
    BackupRequest request{.target = session_->OwnFile(kind),
                          .options = options_->Options(),
                          .accounts = CheckedAccounts(),
                          .books = options_->Books(),
                          .kind = kind};
    if (usesFolderPage_) request.folders = folders_->GetFolders();
    if (!isFirst) {
        const auto lists = session_->OpenPartnerArchive(ArchiveKind::SyncStep1);
        if (!lists) return Finish({.error = lists.error()});
        request.base = *lists;
    }
    Start(std::make_unique<TBackupThread>(MakeContext(), std::move(request)),
          isFirst ? NamedText::SyncStep1Title : NamedText::SyncStep2Title,
          session_->OwnFile(kind).parent_path(), [this, isFirst] {
              if (!Publish(isFirst ? SyncStep::Step1Done : SyncStep::Step2Done)) return;
              waiting_->setText(Lng(NamedText::SyncStepComplete, isFirst ? 1 : 2));
              Show(State::WaitingForPartner);
          });
}

void TBackupCentre::StartSyncImport() {
    const auto archive = session_->OpenPartnerArchive(ArchiveKind::SyncStep2);
    if (!archive) return Finish({.error = archive.error()});
    RestoreRequest request{.archives = {*archive}, .options = options_->Options(), .isSync = true};
    const AccountList& accounts = services_.store.Accounts();
    const bool mayCreate = !IsRestricted(services_.interfaces, Restriction::User);
    std::size_t count = accounts.All().size();
    for (const std::string& name : ArchivedAccounts(request.archives)) {
        if (accounts.FindUser(name) || (mayCreate && count++ < 2))
            request.accounts.push_back(name);
        else
            earlierProblems_.push_back(FormatText(NamedText::SyncAccountMissing, OnOneLine(name)));
    }
    Start(std::make_unique<TRestoreThread>(MakeContext(), std::move(request)), NamedText::SyncStep3Title,
          services_.dataFolder);
}

}
