#include <QCheckBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QTabWidget>

#include "core/Unicode.h"
#include "msglist/selector/FolderSelector.h"
#include "organizer/actions/SendFileAction.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/actions/AccountCombo.h"
#include "organizer/ui/actions/ActionDialogs.h"
#include "organizer/ui/actions/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/config/QuickTemplates.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/AddressWindows.h"

namespace mailer::organizer {

namespace {

using namespace rows;
namespace F = FileProperty;
namespace M = MessageProperty;

constexpr TextId kStoreModes[] = {NamedText::SchSendNow, NamedText::SchQueue, NamedText::SchOpenEditor,
                                  NamedText::SchSaveDraft};

// Each dialog hides the rows that its action lacks.
constexpr PageRow kMailing[] = {
    Plain(PageRow::Combo, "cbUser", NamedText::SchUseAccount),
    Heading("lAddressees", NamedText::SchCreateFor),
    Radio("cbAddrLink", NamedText::SchLinkedPersons, M::UseAddr, false),
    Radio("cbAddrTo", NamedText::SchSpecificAddresses, M::UseAddr, true),
    Beside("cbAddrTo", Edit("eAddrTo", {}, M::To)),
    Beside("cbAddrTo", Button("bBrowseAddr", NamedText::SchBrowse)),
    Check("cbSeparate", NamedText::SchSeparate, M::Separate),
    Heading("lSource", NamedText::SchSource),
    Radio("cbSpecTpl", NamedText::SchSpecificTemplate, M::Source, 0),
    Beside("cbSpecTpl", Button("bEditTpl", NamedText::SchEditTemplate)),
    Radio("cbQTpl", NamedText::SchQuickTemplate, M::Source, 1),
    Beside("cbQTpl", Plain(PageRow::Combo, "cbQT")),
    Check("cbAttachLinks", NamedText::SchAttachLinks, M::AttachLinks),
    Under("cbAttachLinks", Plain(PageRow::Check, "cbAttachOriginal", NamedText::SchAttachOriginal)),
    Combo("cbAction", NamedText::SchStoreAction, M::Action, kStoreModes),
    Plain(PageRow::Check, "cbConnect", NamedText::SchConnect),
    Plain(PageRow::Check, "cbDisconnect", NamedText::SchDisconnect),
};

// The page that describes the message of an action.
class MailingPage {
public:
    MailingPage(Services& services, MessageMakingAction& action)
        : page(*new SettingsPage("tsMailing", kMailing, services.secrets)),
          services_(services),
          action_(action),
          isReply_(action.GetKind() == ActionKind::ReplyMsg),
          accounts_(page.Get<QComboBox>("cbUser")),
          quick_(page.Get<QComboBox>("cbQT")),
          template_(action.GetOwnTemplate()) {
        page.Fill(action);
        for (const char* row : {"cbUser", "lAddressees", "cbAddrLink", "cbAddrTo", "cbSeparate"})
            page.SetShown(row, !isReply_);
        for (const auto& [kind, row, property] : kOwnOptions) {
            page.SetShown(row, kind == action.GetKind());
            page.Get<QCheckBox>(row).setChecked(action.Get(property));
        }
        quick_.setSizeAdjustPolicy(QComboBox::AdjustToContents);
        FillAccounts(accounts_, services, action.Get(M::User));
        ListQuickTemplates(action.Get(M::QTName));
        QObject::connect(&accounts_, &QComboBox::activated, &page,
                         [this] { ListQuickTemplates(QuickHandle()); });
        OnClick(page, "bBrowseAddr", [this] { BrowseAddresses(); });
        OnClick(page, "bEditTpl", [this] {
            const auto text =
                templates::EditTemplate(services_, &page, ChosenAccount(accounts_, services_), template_);
            template_ = text.value_or(template_);
        });
    }

    void Store() {
        page.Store(action_);
        action_.SetOwnTemplate(template_);
        if (!isReply_) action_.Set(M::User, accounts_.currentText().toStdString());
        if (quick_.currentIndex() >= 0) action_.Set(M::QTName, QuickHandle());
        for (const auto& [kind, row, property] : kOwnOptions)
            if (kind == action_.GetKind()) action_.Set(property, page.Get<QCheckBox>(row).isChecked());
    }

    SettingsPage& page; // The dialog takes ownership.

private:
    // The ids of these mean something else in the other kinds of action.
    static constexpr struct {
        ActionKind kind;
        const char* row;
        Property<bool> property;
    } kOwnOptions[] = {{ActionKind::ReplyMsg, "cbAttachOriginal", M::AttachOriginal},
                       {ActionKind::SendFile, "cbConnect", F::Connect},
                       {ActionKind::SendFile, "cbDisconnect", F::Disconnect}};

    std::string QuickHandle() const { return quick_.currentData().toString().toStdString(); }

    void ListQuickTemplates(const std::string& chosen) {
        quick_.clear();
        const auto add = [this](const TUser& owner, bool onlyShared) {
            for (const TQTemplate* quick : services_.store.QuickTemplates(owner).Templates()) {
                const QString handle = QString::fromStdString(quick->Get(TQTemplate::kHandle));
                if (quick->Get(isReply_ ? TQTemplate::kForReplies : TQTemplate::kForNew) &&
                    (!onlyShared || quick->Get(TQTemplate::kShared)))
                    quick_.addItem(
                        QString::fromStdString(quick->Get(TQTemplate::kName)) + " (" + handle + ")", handle);
            }
        };
        const Ref<TUser> own = isReply_ ? nullptr : ChosenAccount(accounts_, services_);
        if (own && !own->IsRoot()) add(*own, false);
        add(services_.store.Root(), false);
        for (const Ref<TUser>& other : services_.store.Accounts().All())
            if (other != own && other->IsAvailable()) add(*other, true);
        const int index = quick_.findData(QString::fromStdString(chosen), Qt::UserRole, Qt::MatchFixedString);
        if (index >= 0 || isReply_) quick_.setCurrentIndex(index);
    }

    void BrowseAddresses() {
        auto* picker = services_.interfaces.Find<AddressPicker>();
        auto& edit = page.Get<QLineEdit>("eAddrTo");
        std::string list = edit.text().toStdString();
        if (picker && picker->SelectAddresses(&page, ChosenAccount(accounts_, services_).get(), {&list, 1}))
            edit.setText(QString::fromStdString(list));
    }

    Services& services_;
    MessageMakingAction& action_;
    const bool isReply_;
    QComboBox &accounts_, &quick_;
    std::string template_;
};

bool RunMailingDialog(Services& services, TTimeAction& action, QWidget* owner, const char* name,
                      TextId title) {
    OkCancelDialog dialog(owner, name, Lng(title));
    MailingPage mailing(services, static_cast<MessageMakingAction&>(action));
    dialog.Add(&mailing.page);
    if (!dialog.Run()) return false;
    mailing.Store();
    return true;
}

enum FileUse : std::int32_t { Mail, Import, Nothing };
constexpr Property<std::int32_t> kFileUse{100, "FileUse"};

constexpr PageRow kFiles[] = {
    Bound(PageRow::Folder, "eDir", NamedText::SchWatchDir, F::SearchDirW),
    Check("cb_filemask", NamedText::SchFileMask, F::UseFileMask),
    Beside("cb_filemask", Edit("eFileMask", {}, F::FileMaskW)),
    Check("cb_nofilemask", NamedText::SchExcludeMask, F::UseExcludeMask),
    Beside("cb_nofilemask", Edit("eNoFileMask", {}, F::ExcludeMaskW)),
    Check("cbCheckExclusive", NamedText::SchExclusive, F::CheckExclusive),
    Heading("lUse", NamedText::SchStoreAction),
    Radio("cbSendFiles", NamedText::SchSendFiles, kFileUse, Mail),
    Under("cbSendFiles", Check("cbSeparatePerFile", NamedText::SchSeparateFiles, F::SeparateFiles)),
    Radio("cbImportMsgs", NamedText::SchImportInto, kFileUse, Import),
    Beside("cbImportMsgs", Plain(PageRow::Text, "eImportFolder")),
    Beside("cbImportMsgs", Button("bBrowseImportFolder", NamedText::SchBrowseAsk)),
    Radio("rbDoNothing", NamedText::SchDoNothing, kFileUse, Nothing),
    Heading("lPostProcessing", NamedText::SchPostProcessing),
    Check("cb_rename", NamedText::SchAddExtension, F::Rename),
    Beside("cb_rename", Edit("eRename", {}, F::ExtensionW)),
    Beside("cb_rename", Button("bt_recommended", NamedText::SchDefault)),
    Check("cb_move", NamedText::SchMoveTo, F::Move),
    Beside("cb_move", Bound(PageRow::Folder, "eMoveDir", {}, F::MoveDirW)),
    Check("cb_kill", NamedText::SchDeleteFile, F::Delete),
    Check("cb_StopIfFound", NamedText::SchStopIfFound, F::StopIfFound),
    Check("cb_StopNotFound", NamedText::SchStopIfNone, F::StopIfNone),
};

void ConnectFileOptions(SettingsPage& page) {
    static constexpr std::pair<const char*, const char*> kExclusive[] = {
        {"cb_rename", "cb_kill"}, {"cb_move", "cb_kill"}, {"cb_StopIfFound", "cb_StopNotFound"}};
    for (const auto& names : kExclusive) {
        QCheckBox *first = &page.Get<QCheckBox>(names.first), *second = &page.Get<QCheckBox>(names.second);
        for (const auto& [one, other] : {std::pair(first, second), {second, first}})
            QObject::connect(one, &QCheckBox::toggled, other, [other = other](bool on) {
                if (on) other->setChecked(false);
            });
    }
    OnClick(page, "bt_recommended", [&page] {
        for (const char* box : {"cb_rename", "cb_move"}) page.Get<QCheckBox>(box).setChecked(true);
        page.Get<QLineEdit>("eRename").setText("sent");
        page.Get<QLineEdit>("eMoveDir").setText("\\sent");
    });
}

}

bool SetUpNewMessage(Services& services, TTimeAction& action, QWidget* owner) {
    return RunMailingDialog(services, action, owner, "MsgCreateActSetup", NamedText::SchNewMessageCaption);
}

bool SetUpReply(Services& services, TTimeAction& action, QWidget* owner) {
    return RunMailingDialog(services, action, owner, "AutoReplyEditor", NamedText::SchReplyCaption);
}

bool SetUpSendFiles(Services& services, TTimeAction& action, QWidget* owner) {
    for (const Property<bool>& option : {F::CheckExclusive, F::Connect})
        if (!action.HasProperty(option.number)) action.Set(option, true);
    TDataContainer settings = action;
    for (const auto& [wide, older] : F::kTextPairs)
        if (settings.Get(wide).empty()) settings.Set(wide, settings.Get(older));
    settings.Set(kFileUse, action.Get(F::DoNothing) ? Nothing : action.Get(F::Import) ? Import : Mail);

    OkCancelDialog dialog(owner, "SendFileActSetup", Lng(Text::WatchAndSendFiles));
    auto* tabs = new QTabWidget;
    auto& page = *new SettingsPage("tsGeneral", kFiles, services.secrets);
    MailingPage mailing(services, static_cast<MessageMakingAction&>(action));
    page.Fill(settings);
    tabs->addTab(&page, Lng(NamedText::SchGeneralTab));
    tabs->addTab(&mailing.page, Lng(NamedText::SchMailingTab));
    dialog.Add(tabs);
    ConnectFileOptions(page);
    preferences::SetTabOrderByLayout(dialog);
    page.Get<QLineEdit>("eDir").setFocus();

    auto& shownFolder = page.Get<QLineEdit>("eImportFolder");
    shownFolder.setReadOnly(true);
    const auto importFolder = [&] { return services.store.FindFolderByLink(settings.Get(F::ImportFolder)); };
    const auto update = [&] {
        tabs->setTabVisible(1, page.Get<QRadioButton>("cbSendFiles").isChecked());
        if (const TMailFolder* folder = importFolder())
            shownFolder.setText(QString::fromStdString(folder->GetDisplayPath()));
    };
    update();
    QObject::connect(&page, &SettingsPage::Changed, tabs, update);
    OnClick(page, "bBrowseImportFolder", [&] {
        if (const TMailFolder* folder =
                SelectFolder(&dialog, services.store, importFolder(), Lng(Text::ImportIntoFolder)))
            settings.Set(F::ImportFolder, folder->GetIdText());
        update();
    });
    if (!dialog.Run()) return false;

    page.Store(settings);
    for (const auto& [wide, older] : F::kTextPairs) settings.Set(older, settings.Get(wide));
    settings.Set(F::Import, settings.Get(kFileUse) == Import);
    settings.Set(F::DoNothing, settings.Get(kFileUse) == Nothing);
    action.AssignProperties(settings);
    mailing.Store();
    return true;
}

}
