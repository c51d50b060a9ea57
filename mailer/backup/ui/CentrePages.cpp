#include "backup/ui/CentrePages.h"

#include <QAction>
#include <QCheckBox>
#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTreeWidget>
#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/ui/BookSelectors.h"
#include "backup/ui/TextNames.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "store/config/Settings.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/Gauge.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

struct OptionRow {
    const char* names[3]; // by OptionBoxes::Use; null if it is not offered there
    TextId caption;
    unsigned options;
};
const OptionRow kOptionRows[] = {
    {{"cbBackAccount", "cbRestoreAccount", "cbSyncAccount"}, NamedText::OptionAccountData, Option::Accounts},
    {{"cbBackAddr", "cbRestoreAddr", "cbSyncAddr"}, NamedText::OptionAddressBooks, Option::Books},
    {{"cbBackMsg", "cbRestoreMsg", "cbSyncMsg"}, NamedText::OptionFolders, Option::Folders},
    {{"cbBackPrefs", "cbRestorePrefs", nullptr}, NamedText::OptionGlobal, Option::GlobalOptions},
    {{nullptr, nullptr, "cbSyncColors"}, NamedText::OptionColourGroups, Option::Colours},
    {{nullptr, nullptr, "cbSyncHotkeys"}, NamedText::OptionHotKeys, Option::HotKeys},
    {{nullptr, nullptr, "cbSyncEditorSet"}, NamedText::OptionEditor, Option::Editor}};
constexpr const char* kChoosesFoldersNames[] = {"cbSelFolders", "cbRestoreSelFolders", "cbSyncSelFolders"};

constexpr std::pair<std::uint32_t, unsigned> kContents[] = {{Key::HasAccounts, Option::Accounts},
                                                            {Key::HasBooks, Option::Books},
                                                            {Key::HasFolders, Option::Folders},
                                                            {Key::HasOptions, Option::GlobalOptions}};

}

std::vector<addrbook::BookPtr> OfferedBooks(Services& services) {
    auto books = services.interfaces.Get<addrbook::AddressBooks>().Books();
    std::ranges::stable_sort(books, {},
                             [](const addrbook::BookPtr& book) { return book->Contents()->properties.kind; });
    return books;
}

std::string AskMasterPassword(QWidget* owner, const std::string& text) {
    OkCancelDialog dialog(owner, "OldMasterPassword", Lng(Text::VeloraMasterPassword));
    AddText(&dialog.Content(), "lbText", QString::fromStdString(text));
    auto* field = Add<QLineEdit>(&dialog.Content(), "ePassword");
    field->setEchoMode(QLineEdit::Password);
    field->setAccessibleName(dialog.windowTitle());
    field->setFocus();
    return dialog.Run() ? field->text().toStdString() : "";
}

Result<Archive> OpenArchive(const fs::path& path, QWidget* owner) {
    return Archive::Open(path, ArchiveKind::Backup, [&] {
        OkCancelDialog dialog(owner, "ArchivePassword", QString::fromStdString(path.filename().string()));
        QLineEdit* field = AddField(&dialog.Content(), "ePassword", Lng(NamedText::AskArchivePassword));
        field->setEchoMode(QLineEdit::Password);
        return dialog.Run() ? field->text().toStdString() : "";
    });
}

OptionBoxes::OptionBoxes(Services& services, Use use) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    for (const OptionRow& row : kOptionRows) {
        if (!row.names[int(use)]) continue;
        auto* box = Add<QCheckBox>(layout, row.names[int(use)], Lng(row.caption));
        // Hot keys and editor settings would change places in a synchronisation, so they start unchecked.
        box->setChecked(use != Use::Sync || !(row.options & (Option::HotKeys | Option::Editor)));
        boxes_.emplace_back(box, row.options);
        if (row.options == Option::Folders) {
            choosesFolders_ = Add<QCheckBox>(
                AddRow(layout, true), kChoosesFoldersNames[int(use)],
                Lng(use == Use::Restore ? NamedText::OptionChooseRestored : NamedText::OptionSpecifyFolders));
            EnableWith(box, {choosesFolders_});
        }
        if (row.options != Option::Books || use == Use::Restore) continue;
        books_ = OfferedBooks(services);
        QHBoxLayout* line = AddRow(layout, true);
        bookNames_ = AddText(line, "lbBooks");
        line->setStretchFactor(bookNames_, 1);
        EnableWith(
            box,
            {bookNames_, AddButton(line, "bBackAddr", Lng(NamedText::OptionChooseBooks), [this, &services] {
                 books_ = addrbook::SelectBooks(window(), OfferedBooks(services), books_).value_or(books_);
                 ShowBooks();
             })});
        ShowBooks();
    }
}

void OptionBoxes::ShowBooks() {
    std::vector<std::string> names;
    for (const addrbook::BookPtr& book : books_) names.push_back(book->Name());
    bookNames_->setText(QString::fromStdString("(" + Join(names, ", ") + ")"));
}

unsigned OptionBoxes::Options() const {
    unsigned options = 0;
    for (const auto& [box, bits] : boxes_)
        if (box->isChecked() && box->isEnabled()) options |= bits;
    return options;
}

bool OptionBoxes::ChoosesFolders() const {
    return choosesFolders_->isChecked() && (Options() & Option::Folders);
}

void OptionBoxes::Offer(unsigned options) {
    for (const auto& [box, bits] : boxes_) box->setEnabled(options & bits);
    choosesFolders_->setEnabled(Options() & Option::Folders);
}

MethodBox::MethodBox(Settings& settings, const QString& standardCaption) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    QHBoxLayout* row = AddRow(layout);
    file = AddField(row, "eBackFile", Lng(NamedText::BackupFileCaption));
    AddButton(row, "bBrowseBack", Lng(NamedText::BackupBrowse),
              [this, &settings] { BrowseForArchive(*file, ArchiveUse::Write, settings); });
    standard = Add<QRadioButton>(layout, "rbBackNormal", standardCaption);
    standard->setChecked(true);
    update = Add<QRadioButton>(layout, "rbBackUpdate", Lng(NamedText::BackupCreateUpdate));
    row = AddRow(layout, true);
    base = Add<QLineEdit>(row, "eBackOld");
    base->setAccessibleName(Lng(NamedText::ChooseArchiveToUpdate));
    EnableWith(update,
               {base, AddButton(row, "bBrowseBackOld", Lng(NamedText::BackupBrowse), [this, &settings] {
                    if (!BrowseForArchive(*base, ArchiveUse::Update, settings)) return;
                    if (file->isEnabled() && !file->text().isEmpty() && file->text() != proposal_) return;
                    proposal_ =
                        QString::fromStdString(NextNumberedFileName(base->text().toStdString()).string());
                    file->setText(proposal_);
                })});
}

RestorePage::RestorePage(Services& services) : services_(services) {
    setObjectName("tsRestore");
    auto* layout = new QVBoxLayout(this);
    QLabel* heading = AddHeading(layout, "lbArchives", Lng(NamedText::RestoreArchivesHeading));
    list_ = Add<QTreeWidget>(layout, "lRestoreFiles");
    list_->setAccessibleName(heading->text());
    list_->setRootIsDecorated(false);
    list_->setHeaderLabels({Lng(NamedText::ArchiveColumnFile), Lng(NamedText::ArchiveColumnDate),
                            Lng(NamedText::ArchiveColumnComment), Lng(NamedText::ArchiveColumnPath)});
    CoverWhenEmpty(*list_, "view_list_text", Lng(NamedText::RestoreNoArchives));
    OfferActionsInMenu(*list_);
    QHBoxLayout* row = AddRow(layout);
    const auto addCommand = [&](const char* name, TextId caption, Qt::Key key, std::function<void()> action) {
        QPushButton* button = AddButton(row, name, Lng(caption), std::move(action));
        list_->addAction(Lng(caption), key, button, &QPushButton::click)
            ->setShortcutContext(Qt::WidgetShortcut);
        return button;
    };
    addCommand("bRestoreAdd", NamedText::RestoreAddArchive, Qt::Key_Insert, [this] { ChooseArchives(); });
    remove_ = addCommand("bRestoreRemove", NamedText::RestoreRemoveArchive, Qt::Key_Delete,
                         [this] { RemoveArchive(); });
    row->addStretch();
    AddHeading(layout, "lbWhat", Lng(NamedText::RestoreWhatHeading));
    options = Add<OptionBoxes>(layout, "gRestore", services, OptionBoxes::Use::Restore);
    connect(list_, &QTreeWidget::itemSelectionChanged, remove_,
            [this] { remove_->setEnabled(!list_->selectedItems().isEmpty()); });
    Update();
}

bool RestorePage::AddArchive(const fs::path& path) {
    std::error_code ignored;
    if (std::ranges::any_of(archives_,
                            [&](const Archive& each) { return fs::equivalent(each.Path(), path, ignored); }))
        return true;
    // The first archive may be added before the window is shown, when it has no place on the screen yet.
    QWidget* const owner = window()->isVisible() ? window() : window()->parentWidget();
    const auto archive = OpenArchive(path, owner);
    if (!archive) {
        ShowError(owner, archive.error());
        return false;
    }
    archives_.push_back(*archive);
    const Record& information = archive->Information();
    const std::chrono::sys_seconds time(std::chrono::seconds(
        information.Number(Key::Created, QFileInfo(path).lastModified().toSecsSinceEpoch()) & UINT32_MAX));
    QStringList cells;
    for (const std::string& text :
         {path.filename().string(), FormatLocalTime(time, DateStyle::Short, DateStyle::Short),
          information.Text(Key::Comment), path.string()})
        cells += QString::fromStdString(text);
    new QTreeWidgetItem(list_, cells);
    for (const int column : {0, 1, 2}) list_->resizeColumnToContents(column);
    Update();
    return true;
}

void RestorePage::ChooseArchives() {
    TOpenDialog dialog;
    dialog.title = Lng(Text::ChooseBackupArchiveS);
    dialog.filter = Lng(Text::VeloraBackupFilesKvkKvk);
    dialog.defaultExtension = "KVK";
    dialog.initialDir = QString::fromStdString(services_.settings.Get<"Last backup path">());
    dialog.allowMultiSelect = true;
    if (!dialog.Execute(window())) return;
    services_.settings.Set<"Last backup path">(QFileInfo(dialog.fileName).path().toStdString());
    for (const QString& file : dialog.files) AddArchive(file.toStdString());
}

void RestorePage::RemoveArchive() {
    const int row = list_->indexOfTopLevelItem(list_->selectedItems().value(0));
    if (row < 0) return;
    delete list_->takeTopLevelItem(row);
    archives_.erase(archives_.begin() + row);
    Update();
}

void RestorePage::Update() {
    unsigned contents = archives_.empty() ? Option::All : 0u;
    for (const Archive& archive : archives_)
        for (const auto& [key, option] : kContents)
            if (archive.Information().Flag(key)) contents |= option;
    // Restored settings could lift the restrictions.
    if (IsRestricted(services_.interfaces, Restriction::User)) contents &= Option::Books | Option::Folders;
    options->Offer(contents);
    remove_->setEnabled(!list_->selectedItems().isEmpty());
}

SelectionPage::SelectionPage() {
    setObjectName("tsSelection");
    auto* layout = new QVBoxLayout(this);
    QLabel* heading = AddHeading(layout, "lbAccounts", Lng(NamedText::BackupAccountsHeading));
    note = AddText(layout, "lbPartner");
    list_ = Add<TXTVCheckListBox>(layout, "lAccounts");
    list_->setAccessibleName(heading->text());
    setFocusProxy(list_);
    layout->setStretchFactor(list_, 1);
    QHBoxLayout* row = AddRow(layout);
    AddButton(row, "bSelectAll", Lng(NamedText::BackupSelectAll), [this] { list_->CheckAll(true); });
    AddButton(row, "bUnselectAll", Lng(NamedText::BackupDeselectAll), [this] { list_->CheckAll(false); });
    row->addStretch();
    password = Add<PasswordBox>(layout, "gPassword");
}

void SelectionPage::Fill(std::vector<std::string> accounts,
                         const std::function<bool(const std::string&)>& isChecked) {
    accounts_ = std::move(accounts);
    list_->Clear();
    for (const std::string& key : accounts_)
        list_->AddItem(QString::fromStdString(DisplayNameOf(key)), {}, isChecked(key));
    note->hide();
}

std::vector<std::string> SelectionPage::Checked() const {
    std::vector<std::string> keys;
    for (int i = 0; i < list_->Count(); ++i)
        if (list_->IsChecked(i)) keys.push_back(accounts_[i]);
    return keys;
}

ProgressPage::ProgressPage() {
    setObjectName("tsProgress");
    auto* layout = new QVBoxLayout(this);
    heading = AddHeading(layout, "lProgressTitle");
    message_ = AddText(layout, "lbMsg");
    step_ = AddText(layout, "lbProgress");
    step_->setMinimumWidth(1); // A long name of an archive would widen the window beyond the screen.
    meter_ = Add<TJoxGauge>(layout, "gMeter");
    meter_->SetShowPercent(true);
    report_ = Add<QPlainTextEdit>(layout, "mReport");
    report_->setReadOnly(true);
    layout->setStretchFactor(report_, 100);
    layout->addStretch(1);
    disks_ = Add<QWidget>(layout, "gDisks");
    auto* grid = new QGridLayout(disks_);
    grid->setContentsMargins({});
    grid->addWidget(new QLabel(Lng(NamedText::DiskSizeHeading)), 0, 1);
    grid->addWidget(new QLabel(Lng(NamedText::DiskFreeHeading)), 0, 2);
    const auto addLine = [&](int row, TextId caption, const char* sizeName, const char* freeName) {
        grid->addWidget(new QLabel(Lng(caption)), row, 0);
        const auto addValue = [&](int column, const char* name) {
            auto* cell = new QHBoxLayout;
            grid->addLayout(cell, row, column);
            return AddHeading(cell, name);
        };
        return Disk{{}, addValue(1, sizeName), addValue(2, freeName)};
    };
    places_[0] = addLine(1, NamedText::DiskOfTarget, "lbTargetSize", "lbTargetFree");
    places_[1] = addLine(2, NamedText::DiskOfTemporaryFiles, "lbTempSize", "lbTempFree");
}

void ProgressPage::Begin(const QString& title, fs::path target, fs::path workFolder) {
    heading->setText(title);
    places_[0].path = std::move(target);
    places_[1].path = std::move(workFolder);
    sinceDisks_.invalidate();
    message_->hide();
    report_->hide();
    step_->show();
    disks_->show();
    Show({});
}

void ProgressPage::Show(const TProgressMsg& progress) {
    step_->setText(QString::fromStdString(progress.text));
    meter_->setVisible(progress.maximum > 0);
    meter_->SetLimits(0, std::int64_t(progress.maximum));
    meter_->SetProgress(double(progress.position));
    if (sinceDisks_.isValid() && !sinceDisks_.hasExpired(2000)) return;
    sinceDisks_.start();
    for (const Disk& disk : places_) {
        std::error_code failure;
        const fs::space_info space = fs::space(disk.path, failure);
        if (failure || space.capacity == 0) continue;
        disk.size->setText(QString::fromStdString(FormatByteSize(space.capacity)));
        disk.free->setText(QString::fromStdString(FormatPattern(
            "%s (%.0f%%)", {FormatByteSize(space.available), 100.0 * space.available / space.capacity})));
    }
}

void ProgressPage::ShowResult(const QString& title, const JobResult& result) {
    heading->setText(title);
    message_->setText(Lng(NamedText::CentreClickOk));
    message_->show();
    for (QWidget* widget : std::initializer_list<QWidget*>{step_, meter_, disks_}) widget->hide();
    std::vector<std::string> lines = result.problems;
    lines.insert(lines.end(), result.notes.begin(), result.notes.end());
    report_->setAccessibleName(title);
    report_->setPlainText(QString::fromStdString(Join(lines, "\n\n")));
    report_->setVisible(!lines.empty());
}

}
