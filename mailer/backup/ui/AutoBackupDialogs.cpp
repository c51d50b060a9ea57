/*
 * Lets the user edit the options and the schedule of the automatic backup in three places: a
 * tabbed options dialog, a window that offers the backup, and a section of the preferences. The
 * window and the section each load the settings, show them through a shared schedule row and store
 * them again when the user agrees. Both open the options dialog on their own options, and they
 * move pending input into those options before it opens and back into their fields after it was
 * accepted. Paths are held with macros and shown expanded, and passwords are held sealed.
 */
#include "backup/ui/AutoBackupDialogs.h"

#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTimeEdit>

#include "backup/ui/AutoBackup.h"
#include "backup/ui/CentrePages.h"
#include "backup/ui/FolderChooser.h"
#include "backup/ui/TextNames.h"
#include "crypto/MasterKey.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::backup {
namespace {

using namespace ActionProperty;

// The field shows the path with its macros expanded, and StoredPath turns it back. An empty value
// is shown as an empty field without going through the macros.
void ShowPath(Services& services, QLineEdit& field, const std::string& stored) {
    field.setText(stored.empty()
                      ? QString()
                      : QString::fromStdString(PathMacros(services.dataFolder).Expand(stored).string()));
}

// The counterpart of ShowPath. The text is first completed to an archive path and then compacted
// to macros, so that what goes into the options can be expanded again for the data folder in use.
// Empty text stays empty, which RequireFile treats as a missing name.
std::string StoredPath(Services& services, const QLineEdit& field) {
    const std::string text = ArchivePathIn(field, services.settings).toStdString();
    return text.empty() ? text : PathMacros(services.dataFolder).Compact(text);
}

// Spaces alone count as no name. On failure the user gets a message and the focus is put into the
// field, so a caller only has to return false and, if the field is on another tab, to show that
// tab.
bool RequireFile(QLineEdit& field) {
    if (!field.text().trimmed().isEmpty()) return true;
    ShowMessage(field.window(), Lng(NamedText::EnterBackupFileName), PromptIcon::Error);
    field.setFocus();
    return false;
}

// A list whose first line stands for all items, including those that are added later.
class ItemList final : public TXTVCheckListBox {
public:
    ItemList(const QString& allCaption, bool all) {
        setAccessibleName(allCaption);
        AddItem(allCaption, {}, all);
        // Checking the first line checks the whole list, and unchecking any other line also
        // unchecks the first one. The first line is thus never left checked above an unchecked
        // item, which matters because Text looks at it before all others.
        connect(this, &TXTreeView::ItemChecked, this, [this](TreeNode node, bool checked) {
            if (Nodes().NodeToRow(node) == 0 && checked) CheckAll(true);
            if (!checked && IsChecked(0)) SetChecked(0, false);
        });
    }

    // Items start at row 1 because the constructor has added row 0. The value of row i is
    // therefore values_[i - 1], and both lists must grow together.
    void Append(const std::string& caption, std::string value, bool checked) {
        values_.push_back(std::move(value));
        AddItem(QString::fromStdString(caption), {}, checked);
    }
    // Each checked value ends with a line break, so an empty value still leaves a trace. With the
    // root user and "Work" checked the text is "\r\nWork\r\n", with the root user alone it is
    // "\r\n", and with nothing checked it is empty.
    std::string Text() const {
        if (IsChecked(0)) return std::string(kAllItems);
        std::string text;
        for (int i = 1; i < Count(); ++i)
            if (IsChecked(i)) text += values_[i - 1] + "\r\n";
        return text;
    }

private:
    std::vector<std::string> values_;
};

// Edits options_, the dialog's own set of options, and hands it out through GetOptions. The three
// pages are built in a fixed order: the folders page reads withFolders_, which the general page
// creates. Some values are written to options_ before the dialog is accepted, because the choice
// of folders depends on the accounts that are checked at that moment.
class TGlbBackup final : public OkCancelDialog {
public:
    TGlbBackup(Services& services, const TDataContainer& options, QWidget* owner)
        : OkCancelDialog(owner, "GlbBackup", Lng(NamedText::AutoBackupSettingsCaption)),
          services_(services),
          options_(options) {
        pages_ = new QTabWidget;
        pages_->setObjectName("Pages");
        Add(pages_, 1);
        AddGeneralPage();
        AddMorePage();
        AddFoldersPage();
        canAccept = [this] { return Check(); };
        resize(620, 540);
    }

    // Collects the state of all pages. Both paths are stored whichever method is chosen, so
    // switching the method later finds the other path again.
    TDataContainer GetOptions() {
        for (const auto& [button, property] : checks_) options_.Set(property, button->isChecked());
        options_.Set(File, StoredPath(services_, *method_->file));
        options_.Set(BaseFile, StoredPath(services_, *method_->base));
        options_.Set(Comment, comment_->text().toStdString());
        options_.Set(WithPassword, password_->IsOn());
        options_.Set(Password, services_.secrets.Seal(password_->Password()));
        options_.Set(AccountNames, accounts_->Text());
        options_.Set(BookIds, books_->Text());
        // When BookIds is empty, AddGeneralPage falls back to OldBookNames, whose default is
        // kAllItems. Without this line, a choice of no books at all would come back as all books.
        options_.Set(OldBookNames, "");
        TakeFolders();
        return options_;
    }

private:
    // Ties a button to a yes/no option: it takes its state from the option now, and GetOptions
    // writes the state back by way of checks_. A button that is not bound here needs code of its
    // own in GetOptions.
    template <class Button>
    Button* Bind(Button* button, const Property<bool>& property) {
        button->setChecked(options_.Get(property));
        checks_.emplace_back(button, property);
        return button;
    }

    std::vector<Ref<TUser>> Users() const {
        std::vector<Ref<TUser>> users{Ref(&services_.store.Root())};
        for (const Ref<TUser>& account : services_.store.Accounts().All())
            if (account->GetAvailability() != TUser::Availability::Hidden) users.push_back(account);
        return users;
    }

    void AddGeneralPage() {
        QVBoxLayout* page = NewPage("tsGeneral");
        method_ =
            backup::Add<MethodBox>(page, "gMethod", services_.settings, Lng(NamedText::AutoBackupStandard));
        // One button of the pair must be checked explicitly, since clearing the other would select
        // nothing. Only the standard button is bound, because the update button is its opposite.
        method_->update->setChecked(!options_.Get(IsStandard));
        EnableWith(Bind(method_->standard, IsStandard),
                   {method_->file, method_->findChild<QWidget*>("bBrowseBack")});
        ShowPath(services_, *method_->file, options_.Get(File));
        ShowPath(services_, *method_->base, options_.Get(BaseFile));

        AddHeading(page, "lbWhat", Lng(NamedText::BackupWhatHeading));
        QHBoxLayout* row = AddRow(page);
        auto *left = new QVBoxLayout, *right = new QVBoxLayout;
        row->addLayout(left);
        row->addLayout(right);
        auto* data =
            Bind(backup::Add<QCheckBox>(left, "cbBackAccount", Lng(NamedText::OptionAccountData)), Accounts);
        withFolders_ =
            Bind(backup::Add<QCheckBox>(left, "cbBackMsg", Lng(NamedText::OptionFolders)), Folders);
        accounts_ = backup::Add<ItemList>(left, "lUsers", Lng(NamedText::AutoBackupAllAccounts),
                                          options_.Get(AccountNames) == kAllItems);
        for (const Ref<TUser>& user : Users())
            accounts_->Append(user->IsRoot() ? GetLng(NamedText::AutoBackupCommonFolders) : user->GetName(),
                              user->IsRoot() ? "" : user->GetName(), IncludesAccount(options_, *user));
        Bind(backup::Add<QCheckBox>(right, "cbBackPrefs", Lng(NamedText::OptionGlobal)), GlobalOptions);
        auto* books =
            Bind(backup::Add<QCheckBox>(right, "cbBackAddr", Lng(NamedText::OptionAddressBooks)), Books);
        // Options that hold no book identifiers are judged by the older list of names. The same
        // rule decides whether the line for all books starts out checked.
        books_ = backup::Add<ItemList>(
            right, "lAddrBooks", Lng(NamedText::AutoBackupAllBooks),
            options_.Get(options_.Get(BookIds).empty() ? OldBookNames : BookIds) == kAllItems);
        for (const addrbook::BookPtr& book : OfferedBooks(services_))
            books_->Append(book->Name(), book->Id(), IncludesBook(options_, *book));
        EnableWith(books, {books_});
        // The list of accounts matters to both account data and folders, so it stays usable while
        // at least one of the two boxes is checked. The call after the connections sets the state
        // for the values just loaded.
        const auto update = [this, data] {
            accounts_->setEnabled(data->isChecked() || withFolders_->isChecked());
        };
        for (QCheckBox* box : {data, withFolders_}) connect(box, &QCheckBox::toggled, this, update);
        update();
        pages_->addTab(page->parentWidget(), Lng(NamedText::AutoBackupGeneralPage));
    }

    void AddMorePage() {
        QVBoxLayout* page = NewPage("tsMore");
        comment_ = AddField(AddRow(page), "eBackComment", Lng(NamedText::BackupComment));
        comment_->setText(QString::fromStdString(options_.Get(Comment)));
        Bind(backup::Add<QCheckBox>(page, "cbCommentTime", Lng(NamedText::AutoBackupTimeStamp)),
             TimeInComment);
        password_ = backup::Add<PasswordBox>(page, "gPassword");
        // If the stored password cannot be opened, the box is filled with an empty one and the
        // dialog can still be used.
        password_->Set(options_.Get(WithPassword), OpenPassword(options_, services_.secrets).ValueOr({}));
        page->addStretch();
        pages_->addTab(page->parentWidget(), Lng(NamedText::AutoBackupMorePage));
    }

    void AddFoldersPage() {
        QVBoxLayout* page = NewPage("tsFolders");
        // This button is checked first and is not bound. If SomeFolders is set, binding the next
        // button moves the check there; if not, it stays here.
        backup::Add<QRadioButton>(page, "rbBckAllFolders", Lng(NamedText::AutoBackupAllFolders))
            ->setChecked(true);
        some_ =
            Bind(backup::Add<QRadioButton>(page, "rbBckSpecFolders", Lng(NamedText::AutoBackupSomeFolders)),
                 SomeFolders);
        folders_ = backup::Add<FolderChooser>(page, "gFolders", services_, "cbSubfolders");
        EnableWith(some_, {folders_});
        const int index = pages_->addTab(page->parentWidget(), Lng(NamedText::BackupFoldersPage));
        pages_->setTabVisible(index, withFolders_->isChecked());
        connect(withFolders_, &QCheckBox::toggled, this,
                [this, index](bool on) { pages_->setTabVisible(index, on); });
        // The tree is filled anew each time the page is shown, as the accounts on the first page
        // may have changed meanwhile. The order matters: TakeFolders saves the present choice
        // before ShowAccounts replaces the tree, and AccountNames must be up to date before
        // IncludesAccount filters the users by it. Check then restores the choice.
        connect(pages_, &QTabWidget::currentChanged, this, [this, index](int shown) {
            if (shown != index) return;
            TakeFolders();
            options_.Set(AccountNames, accounts_->Text());
            std::vector<Ref<TUser>> users = Users();
            std::erase_if(users, [&](const Ref<TUser>& user) { return !IncludesAccount(options_, *user); });
            folders_->ShowAccounts(users);
            folders_->Check(GetFolderSet(services_, options_));
        });
    }

    // An empty chooser has nothing to tell, so the stored choice is kept. This lets GetOptions
    // call it even if the folders page was never opened. A choice that has the name of a folder
    // set is marked to follow that set.
    void TakeFolders() {
        if (folders_->IsEmpty()) return;
        const FolderSet choice = folders_->GetChoice();
        options_.Set(FolderIds, choice.folders);
        options_.Set(Subfolders, choice.subfolders);
        options_.Set(FolderSetName, choice.name);
        options_.Set(KeepToFolderSet, !choice.name.empty());
    }

    // Runs when the user presses OK, and false keeps the dialog open. Each failure brings up the
    // tab with the field in question. The file that must be named depends on the method, and the
    // folders count only if folders are backed up and the choice is limited to some of them.
    bool Check() {
        if (!password_->Check(Lng(NamedText::AutoBackupPasswordNotConfirmed))) {
            pages_->setCurrentWidget(password_->parentWidget());
            return false;
        }
        if (!RequireFile(*(method_->standard->isChecked() ? method_->file : method_->base))) {
            pages_->setCurrentIndex(0);
            return false;
        }
        if (!withFolders_->isChecked() || !some_->isChecked() || HasFolders()) return true;
        ShowMessage(this, Lng(NamedText::BackupNoFolders), PromptIcon::Error);
        pages_->setCurrentWidget(folders_->parentWidget());
        return false;
    }

    // Whether any of the specified folders belongs to a selected account.
    bool HasFolders() {
        // The user may have changed the accounts after choosing folders. Both choices are
        // therefore taken over before they are compared; otherwise folders of an account that is
        // no longer checked would still count.
        TakeFolders();
        options_.Set(AccountNames, accounts_->Text());
        const TFolderIDList chosen(services_.store, GetFolderSet(services_, options_).folders);
        return std::ranges::any_of(chosen.GetFolders(services_.store), [&](const TMailFolder* folder) {
            return IncludesAccount(options_, folder->Account());
        });
    }

    Services& services_;
    TDataContainer options_;
    std::vector<std::pair<QAbstractButton*, Property<bool>>> checks_;
    QTabWidget* pages_;
    MethodBox* method_;
    QCheckBox* withFolders_;
    QRadioButton* some_;
    ItemList *accounts_, *books_;
    QLineEdit* comment_;
    PasswordBox* password_;
    FolderChooser* folders_;
};

// The line "[x] ... each [4] days at [13:00]".
class ScheduleRow {
public:
    struct Names {
        const char *check, *days, *time;
        TextId checkCaption, timeCaption;
    };

    // Adds its widgets to a row of the caller and fills them from the settings. The names come
    // from the caller because the two users of this class have different object names and
    // captions. Everything after the check box is enabled only while the box is checked.
    ScheduleRow(QBoxLayout* row, const Names& names, const AutoBackupSettings& settings) {
        enabled = Add<QCheckBox>(row, names.check, Lng(names.checkCaption));
        enabled->setChecked(settings.enabled);
        days_ = Add<QSpinBox>(row, names.days);
        days_->setRange(1, 365);
        days_->setValue(settings.days);
        auto* unit = Add<QLabel>(row, "lbBckDays");
        const auto showUnit = [unit](int days) {
            unit->setText(Lng(days == 1 ? NamedText::AutoBackupDay : NamedText::AutoBackupDays));
        };
        showUnit(settings.days);
        QObject::connect(days_, &QSpinBox::valueChanged, unit, showUnit);
        days_->setAccessibleName(Lng(NamedText::AutoBackupDays));
        auto* caption = Add<QLabel>(row, "lbBckStart", Lng(names.timeCaption));
        // The time is held as seconds since midnight: 46800 is shown as 13:00, and Read turns
        // 13:00 back into 46800.
        time_ = Add<QTimeEdit>(row, names.time, QTime(0, 0).addSecs(int(settings.timeOfDay.count())));
        caption->setBuddy(time_);
        EnableWith(enabled, {days_, unit, caption, time_});
    }

    void Read(AutoBackupSettings& settings) const {
        settings.enabled = enabled->isChecked();
        settings.days = days_->value();
        settings.timeOfDay = std::chrono::seconds(QTime(0, 0).secsTo(time_->time()));
    }

    QCheckBox* enabled;

private:
    QSpinBox* days_;
    QTimeEdit* time_;
};

// Works on settings_, loaded when the window is made, and stores them only on OK. The file field
// stands for File or BaseFile, depending on the method in the options.
class TAutoBackupQuery final : public OkCancelDialog {
public:
    TAutoBackupQuery(Services& services, QWidget* owner)
        : OkCancelDialog(owner, "AutoBackupQuery", Lng(NamedText::AutoBackupQueryCaption)),
          services_(services),
          settings_(AutoBackupSettings::Load(services)) {
        setAttribute(Qt::WA_DeleteOnClose);
        AddText(&Content(), "lbText", Lng(NamedText::AutoBackupQueryText));
        QHBoxLayout* row = AddRow(&Content());
        schedule_.emplace(
            row,
            ScheduleRow::Names{"cbYes", "eDays", "dtTime", NamedText::AutoBackupYes, NamedText::AutoBackupAt},
            settings_);
        row->addStretch();
        row = AddRow(&Content(), true);
        file_ = AddField(row, "eFile", Lng(NamedText::AutoBackupSaveInto));
        ShowFile();
        // The list is evaluated from left to right, so the buttons enter the row in this order.
        // The widget at index 1 is found by its position; anything put into the row ahead of it
        // would change what is enabled here.
        EnableWith(
            schedule_->enabled,
            {row->itemAt(1)->widget(), file_,
             backup::AddButton(row, "bBrowse", Lng(NamedText::BackupBrowse),
                               [this] { BrowseForArchive(*file_, ArchiveUse::Write, services_.settings); }),
             backup::AddButton(row, "bAdvanced", Lng(NamedText::AutoBackupAdvanced), [this] {
                 // The path in the field goes into the options first, so that the dialog starts
                 // with what the user has typed. Afterwards the field is filled again, because the
                 // dialog may have changed the path or the method, and with it the property that
                 // the field shows.
                 TakeFile();
                 if (EditBackupOptions(services_, settings_.options, this)) ShowFile();
             })});
        AddText(&Content(), "lbNoPassword", Lng(NamedText::AutoBackupNoPassword));
        // A file is required only if the backup is switched on. Without the check mark, the path
        // in the options stays as it was, but the settings are still stored, so that the refusal
        // is recorded as well.
        canAccept = [this] {
            if (schedule_->enabled->isChecked() && !RequireFile(*file_)) return false;
            schedule_->Read(settings_);
            if (settings_.enabled) TakeFile();
            Store();
            return true;
        };
        setMinimumWidth(620);
    }

    // Changes nothing about the backup, and the offer does not come again.
    void reject() override {
        services_.settings.Set<"Confirm autobackup">(false);
        OkCancelDialog::reject();
    }

private:
    const Property<std::string>& FileProperty() const {
        return settings_.options.Get(IsStandard) ? File : BaseFile;
    }
    void ShowFile() { ShowPath(services_, *file_, settings_.options.Get(FileProperty())); }
    void TakeFile() { settings_.options.Set(FileProperty(), StoredPath(services_, *file_)); }
    void Store() {
        services_.settings.Set<"Confirm autobackup">(false);
        if (const Status stored = settings_.Store(services_); !stored) ShowError(this, stored.error());
    }

    Services& services_;
    AutoBackupSettings settings_;
    std::optional<ScheduleRow> schedule_;
    QLineEdit* file_;
};

// Keeps two copies of the settings: settings_ takes the changes, and shown_ remains as it was
// loaded. Commit compares them and stores only real changes. Widget must have run before Check and
// Commit, as it creates the schedule and the password box.
class AutoBackupSection final : public PreferenceSection {
public:
    explicit AutoBackupSection(Services& services)
        : services_(services), settings_(AutoBackupSettings::Load(services)) {
        // Nothing runs until the user has agreed, whatever the default says.
        settings_.enabled &= settings_.hasEvent;
        // Copied after the line above has adjusted the enabled state. Otherwise, Commit would find
        // a difference on a page that the user has not touched.
        shown_ = settings_;
    }

    QWidget* Widget() override {
        QVBoxLayout* page = NewPage("gBxAutoBackup");
        page->setContentsMargins({});
        AddHeading(page, "lbAutoBackup", Lng(NamedText::AutoBackup));
        QHBoxLayout* row = AddRow(page);
        schedule_.emplace(row,
                          ScheduleRow::Names{"scbAutoBackUp", "eBackUpIntervalM", "dtBckTime",
                                             NamedText::AutoBackupEvery, NamedText::AutoBackupStartAt},
                          settings_);
        // The options dialog has a password box of its own. The password is handed over before it
        // opens and fetched back after it was accepted, so both boxes show the same one.
        EnableWith(schedule_->enabled,
                   {AddButton(row, "sBTAutoBackUp", Lng(NamedText::AutoBackupAdvanced), [this] {
                       TakePassword();
                       if (EditBackupOptions(services_, settings_.options, schedule_->enabled->window()))
                           ShowPassword();
                   })});
        row->addStretch();
        password_ = Add<PasswordBox>(page, "gPassword");
        ShowPassword();
        password_->setVisible(settings_.enabled);
        QObject::connect(schedule_->enabled, &QAbstractButton::toggled, password_, [this](bool on) {
            password_->setVisible(on);
            // The first archive is protected unless the user decides otherwise.
            if (on && !settings_.hasEvent && !password_->IsOn()) password_->Set(true, "");
        });
        return page->parentWidget();
    }

    bool Check() override {
        // A password that was lost before must not keep the user from changing other settings.
        const bool isStillLost =
            shown_.LacksPassword(services_.secrets) && password_->IsOn() && password_->Password().empty();
        // The password matters only while the backup is switched on. A lost one is let through if
        // the box is still on and the field still empty; as soon as something is typed, the usual
        // check applies.
        return !schedule_->enabled->isChecked() || isStillLost ||
               password_->Check(Lng(NamedText::AutoBackupPasswordNotConfirmed));
    }

    // Input goes into settings_ first and is then compared with shown_. If nothing differs, Store
    // is not called and the scheduled event is left alone.
    Status Commit(TDataContainer&) override {
        schedule_->Read(settings_);
        TakePassword();
        const bool isSame = settings_.enabled == shown_.enabled && settings_.days == shown_.days &&
                            settings_.timeOfDay == shown_.timeOfDay &&
                            settings_.options.SameProperties(shown_.options);
        return isSame ? Status() : settings_.Store(services_);
    }

private:
    void ShowPassword() {
        password_->Set(settings_.options.Get(WithPassword),
                       OpenPassword(settings_.options, services_.secrets).ValueOr({}));
    }
    // Compares the opened passwords and leaves the options untouched if nothing has changed, so
    // that SameProperties in Commit can still find them equal. A password that cannot be opened
    // counts as empty; with the field left empty, its sealed text is therefore kept and not
    // replaced by a sealed empty one.
    void TakePassword() {
        // Sealing gives another text each time.
        if (password_->IsOn() == settings_.options.Get(WithPassword) &&
            password_->Password() == OpenPassword(settings_.options, services_.secrets).ValueOr({}))
            return;
        settings_.options.Set(WithPassword, password_->IsOn());
        settings_.options.Set(Password, services_.secrets.Seal(password_->Password()));
    }

    Services& services_;
    AutoBackupSettings settings_, shown_;
    PasswordBox* password_ = nullptr;
    std::optional<ScheduleRow> schedule_;
};

}

// The caller's options are written only after the dialog was accepted, so cancelling leaves them
// as they were. True means that the user pressed OK, even if no value differs.
bool EditBackupOptions(Services& services, TDataContainer& options, QWidget* owner) {
    TGlbBackup dialog(services, options, owner);
    if (!dialog.Run()) return false;
    options.AssignProperties(dialog.GetOptions());
    return true;
}

QDialog* CreateAutoBackupQuery(Services& services, QWidget* owner) {
    return new TAutoBackupQuery(services, owner);
}

std::unique_ptr<PreferenceSection> CreateAutoBackupSection(Services& services) {
    return std::make_unique<AutoBackupSection>(services);
}

}
