#include "filters/ui/actions/ActionSetup.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "filters/run/SortingOffices.h"
#include "filters/ui/actions/ActionPages.h"
#include "filters/ui/actions/TextNames.h"
#include "filters/ui/conditions/Pickers.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/selector/FolderView.h"
#include "net/ui/MailService.h"
#include "store/accounts/TextNames.h"
#include "store/config/ColorGroups.h"
#include "store/sounds/Sounds.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Services.h"
#include "ui/shell/TagWindows.h"

namespace mailer::filters {

namespace {

constexpr std::string_view kTemplateDialogSection = "\\AdvTplActDlg";

// The dialog of one action. It shows one page, and wires whichever of the known controls that page has.
class TActionSetup final : public OkCancelDialog {
public:
    TActionSetup(Services& services, QWidget* owner, TUser& account, const ActionPage& page,
                 ActionSettings settings);

    // Returns the edited settings, or nothing if the user cancels.
    std::optional<ActionSettings> Execute();

private:
    using Picker = std::function<std::optional<QString>(const QString& text)>;

    template <class Control>
    Control* Find(const char* name) const {
        return page_->findChild<Control*>(QLatin1String(name));
    }
    bool IsChecked(const char* name) const;
    void OnClick(const char* button, const std::function<void()>& action);
    void Browse(const char* button, const char* field, const Picker& pick);

    void AddFolderTree();
    void AddTemplateFrame();
    void FillChoices();
    void ConnectPickers();
    void ConnectButtons();
    std::optional<QString> PickFolder(const QString& path);
    std::optional<QString> PickAddresses(const QString& addresses);
    std::optional<QString> PickFile(TOpenDialog&& dialog, TextId title, TextId filter, const char* extension,
                                    const QString& current);
    TMailFolder* FindFolder(const QString& path) const;
    bool Validate();

    Services& services_;
    const Ref<TUser> account_;
    const ActionPage& kind_;
    ActionSettings settings_;
    SettingsPage* const page_;
    templates::TFr_Template* frame_ = nullptr;
};

TActionSetup::TActionSetup(Services& services, QWidget* owner, TUser& account, const ActionPage& page,
                           ActionSettings settings)
    : OkCancelDialog(owner, "ActionSetup", Lng(page.title)),
      services_(services),
      account_(&account),
      kind_(page),
      settings_(std::move(settings)),
      page_(new SettingsPage(page.name, page.rows, services.secrets, this)) {
    page_->layout()->setContentsMargins({});
    page_->setMinimumWidth(fontMetrics().averageCharWidth() * 90);
    Add(page_);
    AddTemplateFrame();
    FillChoices();
    page.exchange({*this, TDialogController::Direction::Show}, settings_);
    AddFolderTree();
    ConnectPickers();
    ConnectButtons();
    canAccept = [this] { return Validate(); };
}

std::optional<ActionSettings> TActionSetup::Execute() {
    if (frame_) LoadFormSizes(*this, kTemplateDialogSection);
    const bool accepted = Run();
    if (frame_) SaveFormSizes(*this, kTemplateDialogSection);
    if (!accepted) return std::nullopt;
    kind_.exchange({*this, TDialogController::Direction::Read}, settings_);
    return settings_;
}

bool TActionSetup::IsChecked(const char* name) const {
    const auto* button = Find<QAbstractButton>(name);
    return button && button->isEnabled() && button->isChecked();
}

void TActionSetup::OnClick(const char* button, const std::function<void()>& action) {
    if (auto* found = Find<QAbstractButton>(button)) connect(found, &QAbstractButton::clicked, this, action);
}

void TActionSetup::Browse(const char* button, const char* field, const Picker& pick) {
    OnClick(button, [edit = Find<QLineEdit>(field), pick] {
        if (const auto text = pick(edit->text())) edit->setText(*text);
        edit->setFocus();
    });
}

TMailFolder* TActionSetup::FindFolder(const QString& path) const {
    return services_.store.Folders(*account_).FindFolder(path.trimmed().toStdString());
}

void TActionSetup::AddFolderTree() {
    auto* path = Find<QLineEdit>("eFolder");
    if (!path) return;
    auto* tree = new FolderView(services_.store, {}, this);
    tree->setObjectName("xtFolders");
    tree->setAccessibleName(Lng(NamedText::ActionDestination).remove(u'&'));
    tree->SetShowHeader(false);
    tree->Columns().AddColumn(FolderColumn::Name);
    tree->Columns().SetStretchedColumn(FolderColumn::Name);
    tree->ShowTree({.expandAsStored = true});
    if (const TMailFolder* folder = FindFolder(path->text())) tree->SelectFolder(*folder);
    tree->setMinimumHeight(fontMetrics().height() * 16);
    Content().insertWidget(0, tree, 1);
    tree->setFocus();
    connect(tree, &TXTreeView::SelectionChanged, this, [tree, path] {
        if (const TMailFolder* folder = tree->Current())
            path->setText(QString::fromStdString(folder->GetPath()));
    });
}

void TActionSetup::AddTemplateFrame() {
    if (!kind_.hasTemplate) return;
    frame_ = new templates::TFr_Template(services_, this);
    frame_->setObjectName("TplFrame");
    frame_->SetAccount(account_->IsRoot() ? nullptr : account_);
    auto* label = new QLabel(Lng(NamedText::ActionTemplate));
    label->setBuddy(frame_);
    Add(label);
    Add(frame_, 1);
    resize(fontMetrics().averageCharWidth() * 100, fontMetrics().height() * 32);
}

void TActionSetup::FillChoices() {
    if (auto* box = Find<QComboBox>("cobColour"))
        for (const TColorGroup& group : services_.store.ColorGroups().Groups())
            box->addItem(QString::fromStdString(group.GetCaption()),
                         group.handle == TColorGroup::kDefaultHandle ? 0 : static_cast<int>(group.GetKey()));
    if (auto* box = Find<QComboBox>("rgRemind"))
        for (const std::string& caption :
             services_.interfaces.Get<SchedulerActionWindows>().GetReminderCaptions())
            box->addItem(QString::fromStdString(caption));
}

std::optional<QString> TActionSetup::PickFolder(const QString& path) {
    const TMailFolder* folder = SelectFolder(this, services_.store, FindFolder(path));
    return folder ? std::optional(QString::fromStdString(folder->GetPath())) : std::nullopt;
}

std::optional<QString> TActionSetup::PickAddresses(const QString& addresses) {
    auto* picker = services_.interfaces.Find<AddressPicker>();
    std::string list = addresses.toStdString();
    if (!picker ||
        !picker->SelectAddresses(this, account_->IsRoot() ? nullptr : account_.get(), {&list, 1}, 0))
        return std::nullopt;
    return QString::fromStdString(list);
}

std::optional<QString> TActionSetup::PickFile(TOpenDialog&& dialog, TextId title, TextId filter,
                                              const char* extension, const QString& current) {
    dialog.title = Lng(title);
    if (filter) dialog.filter = Lng(filter);
    dialog.defaultExtension = extension;
    dialog.initialDir = current.startsWith(u'/') ? QFileInfo(current).path()
                                                 : QString::fromStdString(services_.dataFolder.string());
    return dialog.Execute(this) ? std::optional(dialog.fileName) : std::nullopt;
}

void TActionSetup::ConnectPickers() {
    const auto folder = std::bind_front(&TActionSetup::PickFolder, this);
    const auto addresses = std::bind_front(&TActionSetup::PickAddresses, this);
    const auto groups = std::bind_front(PickGroups, std::ref(services_), this);
    const auto directory = [this](const QString& path) {
        const QString chosen = BrowseForFolder(Lng(Text::ChooseDirectory), path, this);
        return chosen.isEmpty() ? std::nullopt : std::optional(chosen);
    };
    Browse("bRunImportFolder", "eRunImportFolder", folder);
    Browse("bBrowseDecryptFolder", "eDecryptFolder", folder);
    Browse("bBrowseNonDecryptedFolder", "eNonDecryptedFolder", folder);
    Browse("bNewMsgAddr", "eNewMsgFolder", folder);
    Browse("bNewAddr", "eNewAddr", addresses);
    Browse("bFwdAddr", "eFwdAddr", addresses);
    Browse("bRedirectAddr", "eRedirectAddr", addresses);
    Browse("bAddGroups", "eAddGroups", groups);
    Browse("bDelGroups", "eDelGroups", groups);
    Browse("bExtractDir", "eExtractDir", directory);
    Browse("bAltExtDir", "eAltExtDir", directory);
    Browse("bExportFile", "eExportFile", [this](const QString& file) {
        return PickFile(TSaveDialog(), Text::ChooseExportFile, {}, "txt", file);
    });
    Browse("bFileName", "eFileNameW", [this](const QString& file) {
        return PickFile(TSaveDialog(), Text::ChooseExportFile, {}, "", file);
    });
    Browse("bSound", "eSound", [this](const QString& file) {
        return PickFile(TOpenDialog(), Text::SelectSoundFile, Text::SoundFilesWavWavAll, "wav", file);
    });
    Browse("bExternal", "eCmdLine", [this](const QString& line) {
        const auto program = PickFile(TOpenDialog(), Text::ChooseTheProgramToBe, {}, "", line);
        return program && program->contains(u' ') ? u'"' + *program + u'"' : program;
    });
}

void TActionSetup::ConnectButtons() {
    OnClick("bExportTpl", [this] {
        std::string& text = std::get<ExportSettings>(settings_).templateText;
        if (const auto edited = templates::EditTemplate(services_, this, account_, text);
            edited && !edited->empty())
            text = *edited;
    });
    OnClick("bCustomize", [this] {
        services_.interfaces.Get<SchedulerActionWindows>().EditReminderLink(
            this, *account_, std::get<ReminderSettings>(settings_));
    });
    OnClick("cbTestSound", [this] {
        EventSounds& sounds = services_.interfaces.Get<MailService>().Sounds();
        if (IsChecked("rbWAV")) {
            if (Validate())
                sounds.PlayFile(Find<QLineEdit>("eSound")->text().toStdString(),
                                EventSounds::Importance::MustPlay);
            return;
        }
        // In the order of the list, after the plain beep.
        constexpr SystemSound kSounds[] = {SystemSound::Bell, SystemSound::Warning, SystemSound::Warning,
                                           SystemSound::Information, SystemSound::Question};
        const int chosen = Find<QComboBox>("cbSysSound")->currentIndex();
        if (chosen <= 0) return QApplication::beep();
        sounds.Play(kSounds[chosen - 1]);
    });
    // A file in the RFC 822 format holds one message, so nothing can be appended to it.
    if (auto* exists = Find<QComboBox>("cbExportExists")) {
        constexpr int kOverwrite = 0, kAppend = 1;
        const auto forbidAppending = [this, exists] {
            if (IsChecked("cbExportRFC") && exists->currentIndex() == kAppend)
                exists->setCurrentIndex(kOverwrite);
        };
        OnClick("cbExportRFC", forbidAppending);
        connect(exists, &QComboBox::activated, this, forbidAppending);
    }
}

bool TActionSetup::Validate() {
    const auto refuse = [this](QLineEdit* field, const std::string& reason) {
        ShowMessage(this, Lng(Text::Validation) + "\n\n" + QString::fromStdString(reason), PromptIcon::Error);
        field->setFocus();
        return false;
    };
    constexpr std::pair<const char*, TextId> kRequired[] = {
        {"eRedirectAddr", NamedText::FltActInvalidRedirectAddress},
        {"eExportFile", NamedText::FltActInvalidFileName},
        {"eCmdLine", NamedText::FltActInvalidCommandLine},
        {"eExtractDir", NamedText::FltActInvalidDestDir},
        {"eParam", NamedText::FltActInvalidUserParam}};
    for (const auto& [name, reason] : kRequired)
        if (auto* field = Find<QLineEdit>(name); field && field->text().isEmpty())
            return refuse(field, GetLng(reason));
    for (const char* name : {"eFolder", "eRunImportFolder"}) {
        auto* field = Find<QLineEdit>(name);
        if (!field || !field->isEnabled()) continue;
        if (const Status valid = CheckFolderPath(services_.store, field->text().toStdString()); !valid)
            return refuse(field, valid.error().text);
        if (const TMailFolder* folder = FindFolder(field->text()); folder && folder->IsVirtual())
            return refuse(field, GetLng(Text::YouCantSelectVirtualFolder));
    }
    if (auto* file = Find<QLineEdit>("eSound"); IsChecked("rbWAV") && !QFileInfo(file->text()).isFile())
        return refuse(file, GetLng(NamedText::FltActInvalidWAVFile));
    return true;
}

bool IsTagAction(ActionType type) { return type >= ActionType::SetTags && type <= ActionType::ClearTags; }

void LoadDefaultTemplate(const TUser& account, TFilterAction& action) {
    using namespace AccountProperty;
    constexpr struct {
        ActionType type;
        const Property<std::string>& own;
        TextId shared;
    } kDefaults[] = {{ActionType::CreateMessage, NewMessageTemplate, Text::DefaultNewMessageTemplate},
                     {ActionType::Redirect, NewMessageTemplate, Text::DefaultNewMessageTemplate},
                     {ActionType::Reply, ReplyTemplate, Text::DefaultReplyTemplate},
                     {ActionType::ConfirmRead, ConfirmationTemplate, Text::DefaultConfirmationTemplate},
                     {ActionType::Forward, ForwardTemplate, Text::DefaultForwardTemplate}};
    for (const auto& each : kDefaults)
        if (each.type == action.type)
            std::get<MailSettings>(action.settings).templateText =
                account.IsRoot() ? GetLng(each.shared) : account.GetTemplate(each.own);
}

}

Status CheckFolderPath(const MailStore& store, std::string_view path) {
    const auto invalid = [](TextId reason) { return Error(ErrorKind::Invalid, GetLng(reason)); };
    path = Trim(path);
    if (path.starts_with("\\\\")) {
        const std::size_t end = path.find('\\', 2);
        if (end == path.npos) return invalid(Text::PathContainsOnlyAccountOr);
        if (end > 2 && !store.Accounts().FindUser(path.substr(2, end - 2)))
            return invalid(Text::InvalidAccountForFolder);
    } else if (path.empty() || path.starts_with('\\')) {
        return invalid(Text::FullFolderNameShouldContain);
    }
    const std::string_view name = Trim(path.substr(path.rfind('\\') + 1));
    if (name.empty()) return invalid(Text::PathContainsOnlyAccountOr);
    // A folder that exists is a valid destination whatever its name is.
    if (name.find('%') == name.npos && !IsValidFileName(name) && !store.FindFolder(path))
        return invalid(NamedText::ActionInvalidFolderName);
    return {};
}

bool HasSettingsDialog(Services& services, ActionType type) {
    if (type == ActionType::RemindLater || type == ActionType::CreateEvent)
        return services.interfaces.Find<SchedulerActionWindows>();
    return IsTagAction(type) || FindActionPage(type);
}

bool EditAction(Services& services, QWidget* owner, TUser& account, TFilterAction& action) {
    if (!HasSettingsDialog(services, action.type)) return false;
    if (action.type == ActionType::CreateEvent)
        return services.interfaces.Get<SchedulerActionWindows>().EditEvent(
            owner, account, std::get<EventSettings>(action.settings));
    if (IsTagAction(action.type)) {
        auto* windows = services.interfaces.Find<TagWindows>();
        return windows && windows->EditTags(std::get<TagSettings>(action.settings).tags,
                                            Lng(KindOf(action.type).caption), owner);
    }
    // An empty print template stands for the global one, which is what the dialog shows.
    const auto& getPrintTemplate = services.interfaces.Get<SortingOffices>().TextContext().getPrintTemplate;
    const std::string globalTemplate = getPrintTemplate ? getPrintTemplate() : std::string();
    ActionSettings shown = action.settings;
    if (auto* print = std::get_if<PrintSettings>(&shown); print && print->templateText.empty())
        print->templateText = globalTemplate;

    auto edited =
        TActionSetup(services, owner, account, *FindActionPage(action.type), std::move(shown)).Execute();
    if (!edited) return false;
    if (auto* print = std::get_if<PrintSettings>(&*edited); print && print->templateText == globalTemplate)
        print->templateText.clear();
    action.settings = std::move(*edited);
    return true;
}

std::optional<TFilterAction> CreateAction(Services& services, QWidget* owner, TUser& account,
                                          ActionType type) {
    TFilterAction action(type);
    LoadDefaultTemplate(account, action);
    if (KindOf(type).isEditable && !EditAction(services, owner, account, action)) return std::nullopt;
    return action;
}

}
