#include "tools/ui/properties/FolderEditor.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QShortcut>
#include <QStackedWidget>
#include <QTreeWidget>
#include <algorithm>

#include "core/Unicode.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "imap/folders/ImapService.h"
#include "message/charsets/ImapNames.h"
#include "msglist/model/FolderViews.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/selector/NewFolder.h"
#include "msglist/setup/ViewModeSetup.h"
#include "settings/account/CharsetCombo.h"
#include "settings/preferences/PageSection.h"
#include "store/accounts/AccountFiles.h"
#include "store/config/ConfigDB.h"
#include "store/config/PrintControl.h"
#include "store/folders/MailStore.h"
#include "store/sounds/Sounds.h"
#include "templates/ui/TemplateFrame.h"
#include "tools/VirtualFolder.h"
#include "tools/ui/properties/FolderPages.h"
#include "tools/ui/properties/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/ProposeLimit.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/MoveAhead.h"
#include "ui/shell/Printing.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

namespace {

namespace fs = std::filesystem;
namespace F = FolderProperty;
using msglist::ViewSource;
using Numbers = std::vector<std::uint32_t>;

constexpr std::string_view kSizeSection = "\\FolderEditor";
constexpr int kPageIconSpace = 36; // with its margins
constexpr std::int32_t kSoundModeBits = 3, kOwnSoundTimes = 4;
constexpr std::pair<const char*, std::int32_t> kFastSearchBoxes[] = {
    {"cbUnread", FastSearchFlag::Unread},
    {"cbParked", FastSearchFlag::Parked},
    {"cbFlagged", FastSearchFlag::Flagged},
    {"cbNotReplied", FastSearchFlag::NotReplied},
    {"cbAttach", FastSearchFlag::Attachments}};
constexpr struct {
    const char *radio, *edit, *button;
} kDeleteTargets[] = {{"rbDelFolder", "eDelFolder", "bDelFolder"},
                      {"rbAltDelFolder", "eAltDelFolder", "bAltDelFolder"}};
constexpr int kIdentRole = Qt::UserRole + 1;

Numbers NumbersOf(const auto& folders) {
    Numbers numbers;
    for (const TMailFolder* folder : folders) numbers.push_back(folder->Number());
    return numbers;
}

FolderKind KindOf(const TMailFolder& folder) {
    if (folder.IsVirtual()) return folder.IsReferences() ? FolderKind::Chat : FolderKind::Filter;
    return folder.IsImap() ? FolderKind::Imap : FolderKind::Local;
}

void SetDownloadOptions(TDataContainer& settings, const imap::DownloadOptions& options) {
    settings.Set(imap::ImapProperty::DownloadUnread, static_cast<std::int32_t>(options.unread));
    settings.Set(imap::ImapProperty::DownloadRead, static_cast<std::int32_t>(options.read));
    settings.Set(imap::ImapProperty::DownloadOnPeriodicCheck, options.onPeriodicCheck);
    settings.Set(imap::ImapProperty::DownloadOnUserCheck, options.onUserCheck);
}

std::string_view WithoutLineEnds(std::string_view text) {
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

// Folders are kept by number, because any of them may be deleted while the dialog is open.
class TFolderEditor final : public OkCancelDialog {
public:
    // `folder` is null for a new one.
    TFolderEditor(Services& services, QWidget* owner, const TMailFolder* folder, TMailFolder& parent,
                  const NewFolderRequest& request);
    ~TFolderEditor() override { SaveFormSizes(*this, kSizeSection); }

    TMailFolder* Folder() const { return store_.FindFolderByNumber(number_); }

private:
    struct Page {
        FolderPage facts;
        SettingsPage* widget;
        QTreeWidgetItem* item;
        templates::TFr_Template* editor = nullptr; // created when the page is first shown
    };

    template <class T>
    T* Find(const char* name) const {
        return findChild<T*>(QLatin1String(name));
    }
    void OnClick(const char* button, std::function<void()> action) {
        if (auto* found = Find<QPushButton>(button))
            connect(found, &QPushButton::clicked, this, std::move(action));
    }
    std::string TextOf(const char* edit) const {
        return Find<QLineEdit>(edit)->text().trimmed().toStdString();
    }
    TMailFolder* Parent() const { return store_.FindFolderByNumber(parent_); }
    std::vector<TMailFolder*> FoldersOf(const Numbers& numbers) const;
    bool IsVirtual() const { return kind_ == FolderKind::Filter || kind_ == FolderKind::Chat; }

    void BuildPages(bool isStandard);
    void ShowPage(int index);
    void SetUpGeneral(const std::string& name);
    void SetUpColumns();
    void SetUpStorage();
    void FollowDownloadMode();
    void SetUpFilter();
    void SetUpMessagePages();
    void ShowParent();
    void BrowseParent();
    void CopyColumns();
    void ClearCache();
    bool ChooseWatched();

    // These report a failure to the user and return false.
    bool Refuse(const char* control, const std::string& text);
    bool CheckName();
    bool CheckDeletion();
    bool CheckDirectory();
    bool Apply();
    Status ApplyLocation();
    Status Save(TMailFolder& folder);
    void SaveColumns(TMailFolder& folder) const;
    Status SaveWatchers(TMailFolder& folder) const;
    fs::path ChosenDirectory() const;

    Services& services_;
    MailStore& store_;
    const Ref<TUser> account_;
    const FolderKind kind_;
    std::uint32_t number_, parent_;
    const bool isNew_, isFixed_; // A fixed folder keeps its name and place.
    TDataContainer shown_;
    bool hasNewPrintSettings_ = false; // in shown_
    Numbers watched_; // a virtual folder's sources, or the virtual folders that watch this one
    QTreeWidget* const list_ = new QTreeWidget;
    QStackedWidget* const book_ = new QStackedWidget;
    std::vector<Page> pages_;
    filters::TConditionFrame* condition_ = nullptr;
    platform::Thread sound_;
    std::shared_ptr<CopiesAhead> copies_; // Set for the Apply() that moves their originals.
};

TFolderEditor::TFolderEditor(Services& services, QWidget* owner, const TMailFolder* folder,
                             TMailFolder& parent, const NewFolderRequest& request)
    : OkCancelDialog(owner, "FolderEditor", {}),
      services_(services),
      store_(services.store),
      account_(&parent.Account()),
      kind_(folder                      ? KindOf(*folder)
            : request.isVirtual         ? FolderKind::Filter
            : ServerCommandsFor(parent) ? FolderKind::Imap
                                        : FolderKind::Local),
      number_(folder ? folder->Number() : 0),
      parent_(parent.Number()),
      isNew_(!folder),
      isFixed_(folder && folder->GetStandardFolder() != StandardFolder::None) {
    if (folder) {
        shown_ = static_cast<const TDataContainer&>(*folder);
        if (const auto* view = dynamic_cast<const TVirtualMailFolder*>(folder))
            watched_ = NumbersOf(view->GetSourceFolders());
        for (const TFilterMailFolder* view :
             IsVirtual() ? std::vector<TFilterMailFolder*>() : CollectVirtualFolders(store_))
            if (std::ranges::count(view->GetSourceFolders(), folder) > 0) watched_.push_back(view->Number());
    } else {
        shown_.Set(F::ShowInTicker, kind_ == FolderKind::Local);
        shown_.Set(F::ViewSource, static_cast<std::int32_t>(ViewSource::Account));
        shown_.Set(VirtualProperty::Condition, request.condition);
        shown_.Set(VirtualProperty::UseCondition, !request.condition.empty());
        shown_.Set(VirtualProperty::FastSearch, request.fastSearch);
        for (const TMailFolder* source : request.sources)
            if (source->HasMessageBase()) watched_.push_back(source->Number());
    }
    FillInherited(shown_, *account_);
    if (kind_ == FolderKind::Imap) {
        // Greyed controls show what the folder inherits.
        SetDownloadOptions(
            shown_, folder ? imap::GetImapFldDwnOptions(*folder) : imap::GetInheritedDwnOptions(parent));
    }
    setWindowTitle(
        folder ? QString::fromStdString(FormatText(NamedText::FldEditCaption, folder->GetDisplayName()))
        : IsVirtual()        ? Lng(Text::CreateANewVirtualFolder)
        : account_->IsRoot() ? Lng(NamedText::FldNewCommonCaption)
                             : Lng(Text::CreateANewFolder));
    using enum StandardFolder;
    const StandardFolder role = folder ? folder->GetStandardFolder() : None;
    BuildPages(role != None && role != Known && role != Quarantine && role != Junk);
    SetUpGeneral(folder                  ? (isFixed_ ? folder->GetDisplayName() : folder->GetTitle())
                 : !request.name.empty() ? request.name
                 : IsVirtual()           ? GetLng(Text::NewVirtualFolder)
                                         : GetLng(NamedText::FldNewName));
    SetUpColumns();
    SetUpStorage();
    if (kind_ == FolderKind::Filter) SetUpFilter();
    if (Find<QWidget>("tsIdentity")) SetUpMessagePages();
    preferences::AddHelpButton(*this, services);
    canAccept = [this] { return Apply(); };

    resize(880, 580);
    LoadFormSizes(*this, kSizeSection);
    const int last = services.config.Single<TMiscOptions>().Get(TMiscOptions::kFolderEditorPage);
    const int first = folder && last > 0 && last < std::ssize(pages_) ? last : 0;
    list_->setCurrentItem(pages_[first].item);
    (first == 0 && !isFixed_ ? Find<QWidget>("eName") : list_)->setFocus();
}

std::vector<TMailFolder*> TFolderEditor::FoldersOf(const Numbers& numbers) const {
    std::vector<TMailFolder*> folders;
    for (const std::uint32_t number : numbers)
        if (TMailFolder* folder = store_.FindFolderByNumber(number)) folders.push_back(folder);
    return folders;
}

void TFolderEditor::BuildPages(bool isStandard) {
    list_->setObjectName("tvOptions");
    list_->setAccessibleName(Lng(NamedText::FldPages));
    list_->setHeaderHidden(true);
    list_->setRootIsDecorated(false);
    list_->setItemsExpandable(false);
    QTreeWidgetItem* group = nullptr;
    int width = fontMetrics().averageCharWidth() * 30;
    for (const FolderPage& facts : GetFolderPages(kind_, isStandard)) {
        auto* widget = new SettingsPage(facts.name, facts.rows, services_.secrets);
        widget->SetPathMacros(PathMacros(services_.dataFolder));
        widget->Fill(shown_);
        if (auto* memo = widget->findChild<QPlainTextEdit*>("eMemo"))
            memo->setAccessibleName(Lng(facts.title));
        book_->addWidget(widget);
        auto* item = facts.isChild ? new QTreeWidgetItem(group) : (group = new QTreeWidgetItem(list_));
        item->setText(0, Lng(facts.title));
        item->setIcon(0, Glyph(facts.glyph));
        const int indent = facts.isChild ? list_->indentation() : 0;
        width = std::max(width, kPageIconSpace + indent + fontMetrics().horizontalAdvance(item->text(0)));
        item->setSizeHint(0, {0, fontMetrics().height() + 10});
        item->setData(0, Qt::UserRole, static_cast<int>(pages_.size()));
        pages_.push_back({facts, widget, item});
    }
    list_->expandAll();
    list_->setFixedWidth(width);
    connect(list_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* item) {
        if (item) ShowPage(item->data(0, Qt::UserRole).toInt());
    });
    for (const auto& [keys, step] :
         {std::pair(Qt::CTRL | Qt::Key_Tab, 1), {Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, book_->count() - 1}})
        new QShortcut(QKeySequence(keys), this, [this, step] {
            list_->setCurrentItem(pages_[(book_->currentIndex() + step) % book_->count()].item);
        });
    auto* line = new QHBoxLayout;
    line->addWidget(list_);
    line->addWidget(book_, 1);
    Content().addLayout(line, 1);
}

void TFolderEditor::ShowPage(int index) {
    Page& page = pages_[index];
    if (const TemplateProperties* text = page.facts.text; text && !page.editor) {
        auto& panel = page.widget->Get<QWidget>("pnTemplate");
        panel.layout()->addWidget(page.editor = new templates::TFr_Template(services_, &panel));
        std::string own = shown_.Get(text->own);
        if (own.empty()) own = TextOfBytes(shown_.Get(text->old));
        page.editor->SetAccount(account_);
        page.editor->SetText(own.empty() ? account_->GetTemplate(text->ofAccount) : own);
    }
    book_->setCurrentIndex(index);
    if (!isNew_) services_.config.Single<TMiscOptions>().Set(TMiscOptions::kFolderEditorPage, index);
}

void TFolderEditor::SetUpGeneral(const std::string& name) {
    SettingsPage& page = *pages_.front().widget;
    auto& edit = page.Get<QLineEdit>("eName");
    edit.setText(QString::fromStdString(name));
    edit.selectAll();
    edit.setReadOnly(isFixed_);
    page.Get<QLineEdit>("eParent").setReadOnly(true);
    page.SetEnabled("bBrowseParent", !isFixed_);
    page.SetEnabled("cbOKTicker", !IsVirtual());
    page.SetEnabled("cbUsePrnCtl", !IsVirtual());
    OnClick("bPrintSettings", [this] {
        if (auto* printer = services_.interfaces.Find<DocumentPrinter>())
            hasNewPrintSettings_ |= printer->EditOwnPrintSettings(shown_, this);
    });
    ShowParent();
    OnClick("bBrowseParent", [this] { BrowseParent(); });
    FillCharsetCombo(page.Get<QComboBox>("cobDefCharset"), services_.settings, shown_.Get(F::Charset));
    if (IsVirtual()) page.Get<QPushButton>("bWatch").setText(Lng(NamedText::FldSelectSources));
    OnClick("bWatch", [this] { ChooseWatched(); });
}

void TFolderEditor::ShowParent() {
    const TMailFolder& parent = *Parent();
    const bool isOwnRoot = parent.IsRoot() && &parent.Account() == account_.get();
    Find<QLineEdit>("eParent")->setText(isOwnRoot ? Lng(NamedText::FldRootFolder)
                                                  : QString::fromStdString(parent.GetDisplayPath()));
}

void TFolderEditor::BrowseParent() {
    const std::uint32_t flags = sfRequireFolder | sfNoNewButton | sfAccessibleOnly | sfAccountAsRoot |
                                (kind_ == FolderKind::Imap    ? sfImapOnly | sfOneAccount
                                 : kind_ == FolderKind::Local ? +sfNoImap
                                                              : 0u);
    const auto choice = SelectFolders(this, store_, {.initial = Parent(), .flags = flags});
    if (!choice || !choice->folder) return;
    if (Folder() && choice->folder->IsSelfOrBelow(*Folder())) {
        Refuse("bBrowseParent", GetLng(NamedText::FldIntoSubfolder));
        return;
    }
    parent_ = choice->folder->Number();
    ShowParent();
    if (kind_ == FolderKind::Imap) FollowDownloadMode();
}

bool TFolderEditor::ChooseWatched() {
    const auto choice = SelectFolders(
        this, store_,
        {.initial = Parent(),
         .caption = Lng(IsVirtual() ? NamedText::FldWatchCaption : NamedText::FldWatchByCaption),
         .flags = sfNoNewButton | sfAccessibleOnly | (IsVirtual() ? sfNoVirtual : sfVirtualOnly),
         .checked = FoldersOf(watched_)});
    if (choice) watched_ = NumbersOf(choice->checked);
    return !watched_.empty();
}

void TFolderEditor::SetUpColumns() {
    auto* box = Find<QComboBox>("cobColumnsType");
    const auto add = [box](const QString& caption, ViewSource source) {
        box->addItem(caption, static_cast<int>(source));
    };
    add(Lng(NamedText::FldAccountColumns), ViewSource::Account);
    add(Lng(NamedText::FldParentColumns), ViewSource::Parent);
    add(Lng(NamedText::FldOwnColumns), ViewSource::Own);
    box->setCurrentIndex(std::max(0, box->findData(shown_.Get(F::ViewSource))));
    const auto captionOf = [](const TViewMode& mode) {
        return Lng(NamedText::FldViewMode) + u' ' + QString::fromStdString(mode.GetCaption());
    };
    for (const TViewMode* mode : services_.config.ViewModes()) {
        const std::string ident = mode->Get(TViewMode::kIdent);
        add(captionOf(*mode), ViewSource::Named);
        box->setItemData(box->count() - 1, QString::fromStdString(ident), kIdentRole);
        if (ViewSource(shown_.Get(F::ViewSource)) == ViewSource::Named &&
            ident == shown_.Get(F::ViewModeName))
            box->setCurrentIndex(box->count() - 1);
    }
    SettingsPage& page = *pages_.front().widget;
    const auto update = [box, &page] {
        page.SetEnabled("btnEditVM", box->currentData(kIdentRole).isValid());
    };
    update();
    connect(box, &QComboBox::currentIndexChanged, this, update);
    OnClick("btnEditVM", [=, this] {
        TViewMode* mode =
            services_.config.FindViewModeByIdent(box->currentData(kIdentRole).toString().toStdString());
        if (mode && msglist::EditStoredViewMode(services_, this, *mode))
            box->setItemText(box->currentIndex(), captionOf(*mode));
    });
    page.SetEnabled("btnDistribute", !isNew_);
    OnClick("btnDistribute", [this] { CopyColumns(); });
}

void TFolderEditor::CopyColumns() {
    const auto choice = SelectFolders(this, store_,
                                      {.initial = Folder(),
                                       .caption = Lng(NamedText::FldCopyColumns),
                                       .flags = sfNoNewButton | sfViewModeColumn,
                                       .checked = std::vector<TMailFolder*>()});
    if (!choice || !Folder()) return;
    for (TMailFolder* target : choice->checked)
        if (const Status copied = target == Folder()
                                      ? Status()
                                      : msglist::CopyViewSettingsTo(*Folder(), *target, services_.config);
            !copied)
            return ShowError(this, copied.error());
}

void TFolderEditor::SetUpStorage() {
    if (Find<QCheckBox>("cbKeepMsgs")) {
        ProposeLimit(*pages_[1].widget, "cbKeepMsgs", "eMaxMsgs", 1000);
        ProposeLimit(*pages_[1].widget, "cbKeepDays", "eMaxDays", 365);
    }
    if (!isNew_ && Folder()->Handle()->IsOutbox()) // It has no limits.
        for (const char* name : {"lLimits", "cbKeepMsgs", "cbKeepDays", "cbPurge"})
            pages_[1].widget->SetShown(name, false);
    const fs::path file = isNew_ ? fs::path() : Folder()->Handle()->BaseFile();
    if (kind_ == FolderKind::Imap) {
        for (const char* name : {"eImapName", "eBaseName", "bFlushImap"})
            pages_[1].widget->SetShown(name, !isNew_);
        Find<QLabel>("eImapName")->setText(QString::fromStdString(ImapUTF7Decode(shown_.Get(F::ImapName))));
        Find<QLabel>("eBaseName")->setText(QString::fromStdString(file.string()));
        // Beside the commands for the cache, they would seem to be about that.
        Find<QLabel>("lLimits")->setText(Lng(NamedText::FldLimitsOnServer));
        Find<QCheckBox>("cbPurge")->setText(Lng(NamedText::FldPurgeOnServer));
        OnClick("bFlushImap", [this] { ClearCache(); });
        connect(Find<QComboBox>("cobDownloadMode"), &QComboBox::currentIndexChanged, this,
                [this] { FollowDownloadMode(); });
    }
    if (kind_ != FolderKind::Local) return;
    auto* edit = Find<QLineEdit>("eHomeDir");
    const QString present = QString::fromStdString(file.parent_path().string());
    const bool isDefault = shown_.Get(F::BaseFolder).empty();
    edit->setText(isDefault ? Lng(Text::Default) : present);
    Find<QLabel>("lHomeDir")->setText(present);
    pages_[1].widget->SetShown("lHomeDir", isDefault && !isNew_);
    for (const char* name : {"eHomeDir", "bHomeDir", "bClearHome"})
        pages_[1].widget->SetEnabled(name, !isFixed_);
    OnClick("bClearHome", [edit] { edit->setText(Lng(Text::Default)); });
    OnClick("bHomeDir", [=, this] {
        const QString chosen = BrowseForFolder(Lng(Text::ChooseDirectory),
                                               ChosenDirectory().empty() ? present : edit->text(), this);
        if (!chosen.isEmpty()) edit->setText(chosen);
    });
}

// While the folder inherits its download settings, the greyed controls show those. shown_ keeps what they
// showed before.
void TFolderEditor::FollowDownloadMode() {
    constexpr auto kMode = imap::ImapProperty::DownloadMode;
    constexpr auto kInherit = static_cast<std::int32_t>(imap::DownloadMode::Inherit);
    auto* page = Find<SettingsPage>("tsDownload");
    const std::int32_t mode = Find<QComboBox>("cobDownloadMode")->currentData().toInt();
    const bool inherits = mode == kInherit, hasInherited = shown_.Get(kMode) == kInherit;
    if (!inherits && !hasInherited) return;
    if (inherits && !hasInherited) page->Store(shown_);
    shown_.Set(kMode, mode);
    TDataContainer values = shown_;
    if (inherits && Parent()) SetDownloadOptions(values, imap::GetInheritedDwnOptions(*Parent()));
    page->Fill(values);
}

void TFolderEditor::ClearCache() {
    const Prompt question{.text = GetLng(NamedText::FldClearCacheQuestion),
                          .buttons = Buttons::OkCancel,
                          .icon = PromptIcon::Question,
                          .preset = Answer::Cancel};
    if (ShowConfirmation(this, question) != Answer::Ok || !Folder()) return;
    auto actions = services_.jobs.CreateFolderActions(imap::kClearCacheJob, {Folder()}, false);
    if (!actions) return ShowError(this, actions.error());
    services_.jobs.Run(std::move(*actions), [&services = services_, folder = Folder()->Handle(),
                                             alive = QPointer(this)](const FolderJobResult& result) {
        if (auto* service = services.interfaces.Find<imap::ImapService>())
            service->RequestFolderContents(*folder, false);
        if (result.problems > 0)
            ShowMessage(alive, QString::fromStdString(Join(result.report, "\n")), PromptIcon::Error);
    });
}

void TFolderEditor::SetUpFilter() {
    const std::int32_t flags = shown_.Get(VirtualProperty::FastSearch);
    Find<QCheckBox>("cbFastSearch")->setChecked(flags != 0);
    for (const auto& [name, flag] : kFastSearchBoxes) Find<QCheckBox>(name)->setChecked(flags & flag);
    condition_ = new filters::TConditionFrame(services_, filters::ConditionEditor::Search);
    condition_->setObjectName("cfFilter");
    if (const std::string text = shown_.Get(VirtualProperty::Condition); !text.empty())
        condition_->SetConditionText(text);
    Find<QWidget>("pnFilter")->layout()->addWidget(condition_);
}

void TFolderEditor::SetUpMessagePages() {
    Find<QComboBox>("cbSound")->setCurrentIndex(std::min(shown_.Get(F::SoundMode) & kSoundModeBits, 2));
    Find<QCheckBox>("cbOwnTime")->setChecked(shown_.Get(F::SoundMode) & kOwnSoundTimes);
    OnClick("bTestSound", [this] {
        sound_ = {}; // This stops the previous sound.
        sound_ = platform::Thread("sound test", std::bind_front(PlayOnDesktop, fs::path(TextOf("eSound"))));
    });
    for (const IdentityField& field : kIdentityFields) {
        auto* box = Find<QComboBox>(field.control);
        const QString text = box->currentText();
        for (const Ref<TUser>& account : store_.Accounts().All())
            if (const auto value = QString::fromStdString(account->Get(field.ofAccount));
                account->IsAccessible() && !value.isEmpty() && box->findText(value) < 0)
                box->addItem(value);
        box->setEditText(text);
    }
    for (const auto& target : kDeleteTargets)
        OnClick(target.button, [this, name = target.edit] {
            if (!Parent()) return;
            const TMailFolder* typed = Parent()->Tree().FindFolder(TextOf(name));
            const auto choice = SelectFolders(this, store_,
                                              {.initial = typed ? typed : Parent()->Tree().Trash(),
                                               .flags = sfRequireFolder | sfNoVirtual});
            if (const TMailFolder* chosen = choice ? choice->folder : nullptr)
                Find<QLineEdit>(name)->setText(QString::fromStdString(
                    &chosen->Account() == account_.get() ? chosen->GetRelativePath() : chosen->GetPath()));
        });
}

bool TFolderEditor::Refuse(const char* control, const std::string& text) {
    QWidget* widget = Find<QWidget>(control);
    for (const Page& page : pages_)
        if (page.widget->isAncestorOf(widget)) list_->setCurrentItem(page.item);
    widget->setFocus();
    if (!text.empty()) ShowMessage(this, QString::fromStdString(text), PromptIcon::Error);
    return false;
}

bool TFolderEditor::CheckName() {
    const std::string name = TextOf("eName");
    const TMailFolder* folder = Folder();
    if (isFixed_ || (folder && name == folder->GetTitle() && folder->Parent() == Parent())) return true;
    if (name.empty()) {
        if (folder) Find<QLineEdit>("eName")->setText(QString::fromStdString(folder->GetTitle()));
        return Refuse("eName", GetLng(NamedText::FldNameMissing));
    }
    for (const TMailFolder* other : Parent()->Subfolders())
        if (other != folder && QString::fromStdString(other->GetTitle())
                                       .compare(QString::fromStdString(name), Qt::CaseInsensitive) == 0)
            return Refuse("eName", FormatText(NamedText::FldNameTaken, name));
    if (const Status checked = CheckFolderName(name); !checked) return Refuse("eName", checked.error().text);
    if (folder && Parent()->IsSelfOrBelow(*folder))
        return Refuse("bBrowseParent", GetLng(NamedText::FldIntoSubfolder));
    if (folder && kind_ == FolderKind::Imap) return Refuse("eName", GetLng(NamedText::FldImapRename));
    if (kind_ == FolderKind::Local && ServerCommandsFor(*Parent()))
        return Refuse("bBrowseParent", GetLng(NamedText::FldLocalOnServer));
    return true;
}

bool TFolderEditor::CheckDeletion() {
    const auto* own = Find<QCheckBox>("cbFolderDel");
    for (const auto& target : kDeleteTargets) {
        if (!own || !own->isChecked() || !Find<QRadioButton>(target.radio)->isChecked()) continue;
        const std::string path = TextOf(target.edit);
        if (path.empty()) return Refuse(target.edit, GetLng(NamedText::FldNameMissing));
        const TMailFolder* found = Parent()->Tree().FindFolder(path);
        if (!found || found->IsRoot() || !found->HasMessageBase())
            return Refuse(target.edit, FormatText(NamedText::FldNotFound, path));
    }
    return true;
}

// Returns an empty path for the default place.
fs::path TFolderEditor::ChosenDirectory() const {
    const std::string text = kind_ == FolderKind::Local ? TextOf("eHomeDir") : std::string();
    return text == GetLng(Text::Default) ? fs::path() : fs::path(text);
}

bool TFolderEditor::CheckDirectory() {
    const fs::path directory = ChosenDirectory();
    if (directory.empty() || isFixed_) return true;
    if (!directory.is_absolute()) return Refuse("eHomeDir", GetLng(NamedText::FldDirectoryRelative));
    std::error_code ignored;
    const auto isUsedBy = [&](const TMailFolder& folder) {
        const fs::path used = folder.Handle()->BaseFile().parent_path();
        return !used.empty() &&
               fs::weakly_canonical(used / "x", ignored) == fs::weakly_canonical(directory / "x", ignored);
    };
    if (Folder() && isUsedBy(*Folder())) return true;
    std::vector<Ref<TUser>> accounts = store_.Accounts().All();
    accounts.emplace_back(&store_.Root());
    for (const Ref<TUser>& account : accounts)
        for (const TMailFolder* other : store_.Folders(*account).All())
            if (isUsedBy(*other))
                return Refuse("eHomeDir", FormatText(NamedText::FldDirectoryUsed, other->GetDisplayPath()));
    bool hasBase = false;
    for (const auto& entry : fs::directory_iterator(directory, ignored))
        hasBase |= IsBaseFile(entry.path().filename().string());
    if (!hasBase) return true;
    if (Folder() && fs::exists(Folder()->Handle()->BaseFile(), ignored))
        return Refuse("eHomeDir", GetLng(NamedText::FldDirectoryHasBase));
    const Prompt question{.text = GetLng(NamedText::FldAdoptBase),
                          .buttons = Buttons::OkCancel,
                          .icon = PromptIcon::Question,
                          .preset = Answer::Cancel};
    return ShowConfirmation(this, question) == Answer::Ok || Refuse("eHomeDir", {});
}

bool TFolderEditor::Apply() {
    const std::shared_ptr<CopiesAhead> copies = std::exchange(copies_, {});
    const auto isGone = [this] { return !Parent() || (number_ != 0 && !Folder()); };
    if (!isGone() && !CheckName()) return false;
    if (IsVirtual() && watched_.empty() && !ChooseWatched()) return false;
    if (!isGone() && !(CheckDeletion() && CheckDirectory())) return false;
    if (isGone()) return Refuse("eName", GetLng(NamedText::FldGone));

    if (kind_ == FolderKind::Imap && !Folder()) {
        OkButton().setEnabled(false);
        ServerCommandsFor(*Parent())->Create(
            *Parent(), TextOf("eName"), [this, alive = QPointer(this)](const TMailFolder* made) {
                if (!alive) return;
                OkButton().setEnabled(true);
                if (!made) return;
                // The server decides the name and the place.
                number_ = made->Number();
                parent_ = made->Parent()->Number();
                Find<QLineEdit>("eName")->setText(QString::fromStdString(made->GetTitle()));
                accept();
            });
        return false;
    }
    const bool mayMove = Folder() && kind_ == FolderKind::Local && !isFixed_ && !copies;
    if (mayMove && CopyAhead(services_, this, BasesToMove(*Folder(), *Parent(), ChosenDirectory()),
                             [this](std::shared_ptr<CopiesAhead> made) {
                                 copies_ = std::move(made);
                                 accept();
                             }))
        return false;
    Status done = ApplyLocation();
    if (done) done = Save(*Folder());
    if (!done) ShowError(this, done.error());
    return static_cast<bool>(done);
}

// A folder that was created stays the dialog's folder, so that another OK after a failure does not create a
// second one.
Status TFolderEditor::ApplyLocation() {
    if (isFixed_ || kind_ == FolderKind::Imap) return {};
    const std::string name = TextOf("eName");
    if (!Folder()) {
        const auto made =
            Parent()->Tree().Add(*Parent(), name, IsVirtual() ? TFilterMailFolder::kClassId : 0);
        if (!made) return made.error();
        number_ = (*made)->Number();
    }
    if (name != Folder()->GetName())
        if (Status renamed = Folder()->Tree().Rename(*Folder(), name); !renamed) return renamed;
    // A base at a place that the user chose stays there when its folder moves, so its files move only once.
    const auto moveBase = [this] {
        return kind_ == FolderKind::Local ? Folder()->Tree().MoveBaseTo(*Folder(), ChosenDirectory())
                                          : Status();
    };
    if (!ChosenDirectory().empty())
        if (const Status moved = moveBase(); !moved) return moved;
    if (Folder()->Parent() != Parent())
        if (const auto moved = Folder()->Tree().Move(*Folder(), *Parent()); !moved) return moved.error();
    return ChosenDirectory().empty() ? moveBase() : Status();
}

void TFolderEditor::SaveColumns(TMailFolder& folder) const {
    const auto* box = Find<QComboBox>("cobColumnsType");
    folder.Set(F::ViewSource, box->currentData().toInt());
    if (box->currentData(kIdentRole).isValid())
        folder.Set(F::ViewModeName, box->currentData(kIdentRole).toString().toStdString());
}

Status TFolderEditor::Save(TMailFolder& folder) {
    for (const Page& page : pages_) {
        page.widget->Store(folder);
        if (!page.editor || !page.editor->IsModified()) continue;
        const std::string text = page.editor->GetText();
        const bool isInherited = WithoutLineEnds(text) ==
                                 WithoutLineEnds(folder.Account().GetTemplate(page.facts.text->ofAccount));
        folder.Set(page.facts.text->own, isInherited ? std::string() : text);
        folder.Set(page.facts.text->old, {});
    }
    ClearInherited(folder, *account_);
    SaveColumns(folder);
    if (hasNewPrintSettings_) TMsgPrintControl::OfFolder(shown_).CopyTo(folder);
    folder.Set(F::Charset, ChosenCharset(*Find<QComboBox>("cobDefCharset")));
    if (const auto* sound = Find<QComboBox>("cbSound"))
        folder.Set(F::SoundMode,
                   sound->currentIndex() | (Find<QCheckBox>("cbOwnTime")->isChecked() ? kOwnSoundTimes : 0));
    if (condition_) {
        std::int32_t flags = 0;
        for (const auto& [name, flag] : kFastSearchBoxes)
            if (Find<QCheckBox>("cbFastSearch")->isChecked() && Find<QCheckBox>(name)->isChecked())
                flags |= flag;
        folder.Set(VirtualProperty::FastSearch, flags);
        folder.Set(VirtualProperty::Condition, condition_->IsModified()
                                                   ? condition_->GetConditionText()
                                                   : shown_.Get(VirtualProperty::Condition));
    }
    if (auto* view = dynamic_cast<TVirtualMailFolder*>(&folder)) view->SetSourceFolders(FoldersOf(watched_));
    const Status saved = folder.Save();
    return saved && !IsVirtual() ? SaveWatchers(folder) : saved;
}

Status TFolderEditor::SaveWatchers(TMailFolder& folder) const {
    for (TFilterMailFolder* view : CollectVirtualFolders(store_)) {
        std::vector<TMailFolder*> sources = view->GetSourceFolders();
        const bool watches = std::ranges::count(watched_, view->Number()) > 0;
        if (watches == (std::erase(sources, &folder) > 0)) continue;
        if (watches) sources.push_back(&folder);
        view->SetSourceFolders(sources);
        if (Status saved = view->Save(); !saved) return saved;
    }
    return {};
}

}

bool EditFolder(Services& services, QWidget* owner, TMailFolder& folder) {
    return TFolderEditor(services, owner, &folder, *folder.Parent(), {}).Run();
}

TMailFolder* EditNewFolder(Services& services, QWidget* owner, TMailFolder& parent,
                           const NewFolderRequest& request) {
    TFolderEditor dialog(services, owner, nullptr, parent, request);
    return dialog.Run() ? dialog.Folder() : nullptr;
}

}
