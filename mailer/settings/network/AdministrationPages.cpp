#include "settings/network/AdministrationPages.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QInputDialog>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>

#include "settings/network/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"
#include "ui/tree/CheckListBox.h"

namespace mailer {

namespace {

using namespace rows;

constexpr PageRow kPrivileges[] = {
    Plain(PageRow::Combo, "cbAccount", NamedText::NetCfgAccount),
    Plain(PageRow::Radio, "rbAdministrator", NamedText::NetCfgAdministrator),
    Plain(PageRow::Radio, "rbUser", NamedText::NetCfgRestricted),
    Under("rbUser", Heading("lDisabledActs", NamedText::NetCfgDisabledActions)),
    Under("rbUser", Plain(PageRow::Custom, "pnActions")),
};
constexpr PageRow kGroups[] = {
    Plain(PageRow::Note, "lProblem"),
    Plain(PageRow::Combo, "cbGroup", NamedText::NetCfgGroup),
    SameLine(Button("bAdd", NamedText::NetCfgAdd)),
    SameLine(Button("bRename", NamedText::NetCfgRename)),
    SameLine(Button("bDel", NamedText::NetCfgDelete)),
    Plain(PageRow::Password, "ePassword", NamedText::NetCfgPassword),
    Plain(PageRow::Password, "eConfirm", NamedText::NetCfgConfirm),
    SameLine(Button("bChange", NamedText::NetCfgChange)),
    Heading("lUList", NamedText::NetCfgMembers),
    Plain(PageRow::Custom, "pnMembers"),
};

TXTVCheckListBox* AddList(SettingsPage& page, const char* panel, const char* name, TextId title) {
    auto* list = new TXTVCheckListBox;
    list->setObjectName(name);
    list->setAccessibleName(Lng(title));
    page.Get<QWidget>(panel).layout()->addWidget(list);
    return list;
}

bool IsUser(const UserRights& rights) { return rights.Has(Restriction::User); }

}

AdministrationPages::AdministrationPages(PageDialog& dialog, const AccountList& accounts)
    : accounts_(accounts),
      privileges_(dialog.AddPage("pPrivileges", kPrivileges, NamedText::NetCfgPrivileges)),
      groupsPage_(dialog.AddPage("pGroups", kGroups, NamedText::NetCfgGroups)),
      actions_(AddList(privileges_, "pnActions", "clbActions", NamedText::NetCfgDisabledActions)),
      members_(AddList(groupsPage_, "pnMembers", "guList", NamedText::NetCfgMembers)),
      stored_(LoadUserGroups(accounts)),
      groups_(stored_ ? *stored_ : std::vector<TUserGroup>()) {
    auto &accountBox = privileges_.Get<QComboBox>("cbAccount"),
         &groupBox = groupsPage_.Get<QComboBox>("cbGroup");
    for (const Ref<TUser>& account : accounts.All()) {
        rights_.push_back({account, GetAccountRights(*account)});
        accountBox.addItem(QString::fromStdString(account->GetName()));
    }
    for (const RightsRow& row : RightsTable()) actions_->AddItem(Lng(row.caption));
    for (const TUserGroup& group : groups_) groupBox.addItem(QString::fromStdString(group.name));
    groupBox.setSizeAdjustPolicy(QComboBox::AdjustToContents);
    groupsPage_.SetShown("lProblem", !stored_);
    if (!stored_) groupsPage_.Get<QLabel>("lProblem").setText(QString::fromStdString(stored_.error().text));
    groupsPage_.SetEnabled("bAdd", bool(stored_));

    const auto onClick = [this](SettingsPage& page, const char* name, auto action) {
        connect(&page.Get<QAbstractButton>(name), &QAbstractButton::clicked, this, action);
    };
    auto &password = groupsPage_.Get<QLineEdit>("ePassword"),
         &confirmed = groupsPage_.Get<QLineEdit>("eConfirm");
    connect(&accountBox, &QComboBox::currentIndexChanged, this, &AdministrationPages::ShowAccount);
    connect(&groupBox, &QComboBox::currentIndexChanged, this, &AdministrationPages::ShowGroup);
    connect(actions_, &TXTreeView::CheckClicked, this, &AdministrationPages::TakeActions);
    connect(members_, &TXTreeView::CheckClicked, this, &AdministrationPages::TakeMembers);
    onClick(privileges_, "rbAdministrator", [this] { ChooseAccess(false); });
    onClick(privileges_, "rbUser", [this] { ChooseAccess(true); });
    onClick(groupsPage_, "bAdd", [this] { AskGroupName(false); });
    onClick(groupsPage_, "bRename", [this] { AskGroupName(true); });
    onClick(groupsPage_, "bDel", [this] { DeleteGroup(); });
    onClick(groupsPage_, "bChange", [this, &password] {
        CurrentGroup()->password = password.text().toStdString();
        ShowGroup();
    });
    for (const QLineEdit* field : {&password, &confirmed})
        connect(field, &QLineEdit::textEdited, this, [this, &password, &confirmed] {
            groupsPage_.SetEnabled("bChange", password.text() == confirmed.text());
        });
    privileges_.setEnabled(!rights_.empty());
    if (!rights_.empty()) ShowAccount();
    ShowGroup();
}

AdministrationPages::Rights& AdministrationPages::CurrentAccount() {
    return rights_[std::size_t(privileges_.Get<QComboBox>("cbAccount").currentIndex())];
}

TUserGroup* AdministrationPages::CurrentGroup() {
    const auto index = std::size_t(groupsPage_.Get<QComboBox>("cbGroup").currentIndex());
    return index < groups_.size() ? &groups_[index] : nullptr;
}

void AdministrationPages::ShowAccount() {
    const UserRights& rights = CurrentAccount().rights;
    privileges_.Get<QAbstractButton>(IsUser(rights) ? "rbUser" : "rbAdministrator").setChecked(true);
    int line = 0;
    for (const RightsRow& row : RightsTable()) actions_->SetChecked(line++, rights.Has(row.restriction));
}

void AdministrationPages::ChooseAccess(bool isUser) {
    Rights& current = CurrentAccount();
    // An account with unreadable settings looks like an administrator, but cannot log on.
    const bool isLastAdministrator = std::ranges::all_of(rights_, [&](const Rights& each) {
        return &each == &current || IsUser(each.rights) || !each.account->IsAvailable();
    });
    if (isUser && !isLastAdministrator) current.rights.Add(Restriction::User);
    if (!isUser) {
        current.rights = {};
        for (TUserGroup& group : groups_) std::erase(group.members, current.account);
    }
    ShowAccount();
    ShowGroup();
}

void AdministrationPages::TakeActions() {
    int line = 0;
    for (const RightsRow& row : RightsTable())
        CurrentAccount().rights.bits[std::size_t(row.restriction)] = actions_->IsChecked(line++);
}

void AdministrationPages::ShowGroup() {
    const TUserGroup* group = CurrentGroup();
    for (const char* name : {"cbGroup", "bRename", "bDel", "ePassword", "eConfirm", "lUList", "pnMembers"})
        groupsPage_.SetEnabled(name, group);
    groupsPage_.SetEnabled("bChange", false);
    groupsPage_.Get<QLineEdit>("ePassword")
        .setText(group ? QString::fromStdString(group->password) : QString());
    groupsPage_.Get<QLineEdit>("eConfirm").clear();
    members_->Clear();
    for (const auto& [account, rights] : rights_)
        if (group && IsUser(rights))
            members_->AddItem(QString::fromStdString(account->GetName()), &*account,
                              std::ranges::count(group->members, account) > 0);
}

void AdministrationPages::TakeMembers() {
    TUserGroup& group = *CurrentGroup();
    group.members.clear();
    for (const NodeData account : members_->GetCheckedObjects())
        group.members.emplace_back(account.To<TUser>());
}

void AdministrationPages::AskGroupName(bool renames) {
    TUserGroup* renamed = renames ? CurrentGroup() : nullptr;
    const QString before = renamed ? QString::fromStdString(renamed->name) : QString();
    QString name;
    for (;;) {
        name = QInputDialog::getText(&groupsPage_, Lng(Text::EnterGroupName), Lng(Text::Name),
                                     QLineEdit::Normal, before)
                   .trimmed();
        if (name.isEmpty() || name == before) return;
        const TUserGroup* other = FindUserGroup(groups_, name.toStdString());
        if ((!other || other == renamed) && !accounts_.FindUser(name.toStdString())) break;
        ShowMessage(&groupsPage_, Lng(Text::TheGroupNameIsAlready, name), PromptIcon::Warning);
    }
    auto& box = groupsPage_.Get<QComboBox>("cbGroup");
    (renamed ? *renamed : groups_.emplace_back()).name = name.toStdString();
    if (renamed) return box.setItemText(box.currentIndex(), name);
    box.addItem(name);
    box.setCurrentIndex(box.count() - 1);
}

void AdministrationPages::DeleteGroup() {
    auto& box = groupsPage_.Get<QComboBox>("cbGroup");
    groups_.erase(groups_.begin() + box.currentIndex());
    box.removeItem(box.currentIndex());
    ShowGroup();
}

Status AdministrationPages::Store() {
    std::vector<Rights> changed = rights_;
    std::erase_if(
        changed, [](const Rights& each) { return each.rights.bits == GetAccountRights(*each.account).bits; });
    for (const auto& [account, rights] : changed)
        if (!account->IsAvailable())
            return Error(FormatText(Text::CannotSetAccessRightsFor, account->GetName()));
    for (const auto& [account, rights] : changed) {
        account->Set(AccountProperty::UserRights, IsUser(rights));
        for (const RightsRow& row : RightsTable()) account->Set(row.property, rights.Has(row.restriction));
        if (auto saved = account->SaveSettings(); !saved) return saved;
    }
    return !stored_ || groups_ == *stored_ ? Status() : StoreUserGroups(accounts_.Root().Context(), groups_);
}

}
