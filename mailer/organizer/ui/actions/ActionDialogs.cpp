/*
 * Lets the user edit the settings of scheduled actions and writes the answers back to the action.
 * RegisterActionDialogs enters one function for each kind it lists into the context's setups,
 * where it is found by the action's kind. The functions that build their dialog here follow one
 * path: a table of rows ties simple controls to properties, ActionDialog fills and runs the page,
 * and whatever has no property is put in before the run and read out after it. If the user
 * cancels, they return false before any of the entries reach the action.
 */
#include "organizer/ui/actions/ActionDialogs.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QTreeWidget>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "filters/run/SortingOffices.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/selector/FolderView.h"
#include "organizer/actions/AppStartAction.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/actions/AccountCombo.h"
#include "organizer/ui/actions/TextNames.h"
#include "store/config/ColorGroups.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::organizer {

namespace {

using namespace rows;

// A dialog with one page that is filled from an action.
class ActionDialog final : public OkCancelDialog {
public:
    // Fills the rows that have a property at once, so a caller must have the settings ready before
    // and sets the other controls afterwards.
    ActionDialog(Services& services, QWidget* owner, const char* name, TextId title,
                 std::span<const PageRow> rows, const TDataContainer& settings)
        : OkCancelDialog(owner, name, Lng(title)), page(*new SettingsPage("Page", rows, services.secrets)) {
        Add(&page, 1);
        page.Fill(settings);
    }

    // Leaves the settings alone if the user cancels. Afterwards the controls can still be read,
    // which the callers need for the values that no property covers.
    bool RunAndStore(TDataContainer& settings) {
        if (!Run()) return false;
        page.Store(settings);
        return true;
    }

    SettingsPage& page;
};

bool SetUpProgram(Services& services, TTimeAction& any, QWidget* owner) {
    using A = TAppStartAction;
    // The position in this table is the value of the comparison, which canAccept compares with
    // IsOneOf. So the order must match the action's values, with the two comparisons that take a
    // list at the end.
    static constexpr TextId kComparisons[] = {NamedText::SchIs,      NamedText::SchIsNot,
                                              NamedText::SchGreater, NamedText::SchSmaller,
                                              NamedText::SchOneOf,   NamedText::SchNotOneOf};
    static constexpr PageRow kRows[] = {
        Plain(PageRow::Text, "eCommandLine", NamedText::SchCommandLine),
        SameLine(Button("bBrowse", NamedText::SchBrowse)),
        Plain(PageRow::Note, "lHelp", NamedText::SchCommandHelp),
        Check("cbWait", NamedText::SchWait, A::kWait),
        Under("cbWait", Check("cbStopOnError", NamedText::SchStopOthers, A::kStopOthers)),
        Beside("cbStopOnError", Combo("cbStopIF", {}, A::kStopIf, kComparisons)),
        Beside("cbStopOnError", Edit("eResultList", {}, A::kStopList)),
    };
    // The cast is unchecked. It holds because this function is registered for AppStart and setups
    // are looked up by the action's kind.
    auto& action = static_cast<A&>(any);
    ActionDialog dialog(services, owner, "ADRunSettings", Text::StartAProgram, kRows, action);
    auto &line = dialog.page.Get<QLineEdit>("eCommandLine"),
         &codes = dialog.page.Get<QLineEdit>("eResultList");
    // The command line has no property in the table, so it is shown here and stored by hand after
    // the run.
    line.setText(QString::fromStdString(action.GetCommandLine()));
    codes.setMinimumWidth(codes.fontMetrics().averageCharWidth() * 14);
    // This limits the characters that can be typed, not their order. Whether they form numbers is
    // left to canAccept.
    codes.setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9,+ -]*"), &codes));
    OnClick(dialog.page, "bBrowse", [&] {
        TOpenDialog chooser;
        chooser.title = Lng(Text::ChooseTheProgramYouWish);
        // The quotes would otherwise count as part of the path, and the chooser would not start in
        // the program's folder.
        if (!line.text().isEmpty()) chooser.initialDir = QFileInfo(line.text().remove(u'"')).path();
        if (!chooser.Execute(&dialog)) return;
        // Doubles % and @ in the chosen name, so C:\50%\run.exe is entered as C:\50%%\run.exe. A
        // name with a space or an apostrophe is then put in quotes to stay one piece of the
        // command line.
        const QString program = chooser.fileName.replace("%", "%%").replace("@", "@@");
        line.setText(program.contains(QRegularExpression("[ ']")) ? '"' + program + '"' : program);
    });
    // One number suits all comparisons, several suit only those that take a list, and an empty
    // list is refused. A disabled field is not examined, so that a value left in it cannot keep
    // the dialog open.
    dialog.canAccept = [&] {
        const std::size_t count = ReadIntegerList(codes.text().toStdString()).size();
        const bool takesList = dialog.page.Get<QComboBox>("cbStopIF").currentIndex() >= A::IsOneOf;
        if (!codes.isEnabled() || count == 1 || (takesList && count > 1)) return true;
        codes.setFocus();
        ShowMessage(&dialog, Lng(takesList ? Text::PleaseSpecifyAListOf : Text::PleaseSpecifyAValidInteger),
                    PromptIcon::Error);
        return false;
    };
    if (!dialog.RunAndStore(action)) return false;
    action.SetCommandLine(line.text().toStdString());
    return true;
}

bool SetUpCheckMail(Services& services, TTimeAction& any, QWidget* owner) {
    using A = TCheckMailAction;
    enum : std::int32_t { CheckOnly, SendOnly, Both };
    // Exists for this dialog's page, where three radio buttons stand for the two flags kCheck and
    // kSend.
    static constexpr Property<std::int32_t> kMode{100, "Mode"};
    static constexpr PageRow kRows[] = {
        Heading("lMode", NamedText::SchActionToPerform),
        Radio("rbCheck", NamedText::SchCheckOnly, kMode, CheckOnly),
        Radio("rbSend", NamedText::SchSendOnly, kMode, SendOnly),
        Radio("rbBoth", NamedText::SchCheckAndSend, kMode, Both),
        Check("cbConnect", NamedText::SchConnect, A::kAutoConnect),
        Check("cbDisconnect", NamedText::SchDisconnect, A::kAutoDisconnect),
        Heading("lAccounts", NamedText::SchAccounts),
        Plain(PageRow::CheckList, "lUsers"),
        Button("bSelectAll", NamedText::SchSelectAll),
        SameLine(Button("bUnselectAll", NamedText::SchDeselectAll)),
    };
    auto& action = static_cast<A&>(any);
    // The page works on a copy, which can hold the mode and leaves the action as it was if the
    // user cancels.
    TDataContainer settings = action;
    // Without kSend the mode is CheckOnly, even if kCheck is off too. With kSend it is Both or
    // SendOnly, depending on kCheck.
    settings.Set(kMode, !action.Get(A::kSend) ? CheckOnly : action.Get(A::kCheck) ? Both : SendOnly);
    ActionDialog dialog(services, owner, "CheckSendActSetup", NamedText::SchCheckCaption, kRows, settings);
    auto& list = dialog.page.Get<TXTVCheckListBox>("lUsers");
    // Accounts that the list cannot show now stay chosen.
    std::vector<std::string> names = action.GetAccountNames();
    for (const Ref<TUser>& account : services.store.Accounts().All()) {
        // Names are compared without regard to case, so a stored name still finds its account if
        // only the case differs.
        const auto isIt = [&](const std::string& name) {
            return FoldCase(name) == FoldCase(account->GetName());
        };
        // Takes the name out of `names` and ticks the row if there was one to take. Otherwise it
        // would be stored twice, as the ticked rows are appended after the run. If A and B are
        // chosen and B is locked, A becomes a ticked row and B stays in `names`, so the result is
        // B, A.
        if (account->IsUnlocked())
            list.AddItem(QString::fromStdString(account->GetName()), {}, std::erase_if(names, isIt) > 0);
    }
    // The names left over belong to locked accounts or to none. Those without an account are
    // dropped here.
    std::erase_if(names, [&](const std::string& name) { return !services.store.Accounts().FindUser(name); });
    OnClick(dialog.page, "bSelectAll", [&] { list.CheckAll(true); });
    OnClick(dialog.page, "bUnselectAll", [&] { list.CheckAll(false); });
    if (!dialog.RunAndStore(settings)) return false;

    action.AssignProperties(settings);
    // The flags must be set after the copy back, because the copy still carries their old values
    // and would overwrite the new ones.
    action.Set(A::kCheck, settings.Get(kMode) != SendOnly);
    action.Set(A::kSend, settings.Get(kMode) != CheckOnly);
    for (int row = 0; row < list.Count(); ++row)
        if (list.IsChecked(row)) names.push_back(list.GetItemText(row).toStdString());
    action.SetAccountNames(names);
    return true;
}

bool SetUpMaintenance(Services& services, TTimeAction& action, QWidget* owner) {
    using A = TTimeMntAction;
    // Translates the properties into a plan for the editor and back again. The assignments below
    // mirror ReadMaintenancePlan, and an option added to one must be added to the other, or it is
    // lost between two edits.
    tools::MaintenancePlan plan = ReadMaintenancePlan(action);
    if (!tools::EditMaintenancePlan(services, owner, plan)) return false;
    action.Set(A::kFolders, plan.folders);
    action.Set(A::kCheck, plan.check);
    action.Set(A::kDelDupes, plan.removeDuplicates);
    action.Set(A::kPurge, plan.purge);
    action.Set(A::kCompress, plan.compact);
    action.Set(A::kNoModal, plan.isInBackground);
    return true;
}

// Shows the rules of the root user and of the account, grouped by rule set. `chosen` holds the ids
// of the ticked rules with a semicolon before and after each, as in ";a;b;".
void ListRules(QTreeWidget& tree, Services& services, TUser& account, const std::string& chosen) {
    tree.clear();
    auto& offices = services.interfaces.Get<filters::SortingOffices>();
    for (TUser* owner : {&services.store.Root(), &account}) {
        // The group belongs to this scope until the tree takes it over. One without rule sets is
        // freed here together with its items.
        auto group = std::make_unique<QTreeWidgetItem>(
            QStringList(Lng(owner == &account ? Text::UserFilters : Text::CommonFilters)));
        for (const filters::RuleSetKind kind : filters::kRuleSetKinds) {
            const filters::TMsgFilterList list = offices.GetFilterList(*owner, kind);
            if (list.GetCount() == 0) continue;
            auto* set =
                new QTreeWidgetItem(group.get(), {QString::fromStdString(filters::GetRuleSetName(kind))});
            for (const auto& entry : list.GetEntries()) {
                if (!entry.rule) continue;
                auto* item = new QTreeWidgetItem(set, {QString::fromStdString(entry.rule->name)});
                // The id goes along unseen, since names need not be unique and SetUpRefilter
                // stores the ids of the ticked items.
                item->setData(0, Qt::UserRole, QString::fromStdString(entry.rule->uid));
                // Searching with both semicolons finds whole ids: if ";12;" is chosen, the rule 1
                // stays unticked.
                item->setCheckState(
                    0, chosen.find(";" + entry.rule->uid + ";") == chosen.npos ? Qt::Unchecked : Qt::Checked);
            }
        }
        if (group->childCount() > 0) tree.addTopLevelItem(group.release());
    }
    tree.expandAll();
}

bool SetUpRefilter(Services& services, TTimeAction& action, QWidget* owner) {
    using A = TRefilterAction;
    static constexpr TextId kSets[] = {NamedText::SchIncoming, NamedText::SchOutgoing,
                                       NamedText::SchReadMessages, NamedText::SchRepliedMessages,
                                       NamedText::SchCustom};
    // Belongs to kSets by position and gives the value that is stored for each entry, so both
    // tables need the same length and order.
    static constexpr std::int32_t kSetValues[] = {A::Incoming, A::Outgoing, A::Read, A::Replied, A::Custom};
    static constexpr TextId kLogTypes[] = {NamedText::SchHide, NamedText::SchProgressBar,
                                           NamedText::SchDetails};
    static constexpr PageRow kRows[] = {
        Plain(PageRow::Combo, "cbUser", NamedText::SchAccount),
        Plain(PageRow::Note, "lFolders", NamedText::SchRefilterFolders),
        Plain(PageRow::Custom, "pnFolders"),
        Combo("cb_FiltersSet", NamedText::SchFilterSet, A::kFilterSet, kSets, kSetValues),
        Plain(PageRow::Note, "lFilters", NamedText::SchFilters),
        {.kind = PageRow::Custom, .name = "pnFilters", .dependsOn = "cb_FiltersSet", .when = A::Custom},
        Combo("cb_LogType", NamedText::SchLogType, A::kLogType, kLogTypes),
    };
    // Must come before the dialog is made, as its constructor fills the page. An unset filter set
    // then shows as Custom, which also makes the rules below it available.
    if (action.Get(A::kFilterSet) <= 0) action.Set(A::kFilterSet, A::Custom);
    ActionDialog dialog(services, owner, "RefilterActSetup", NamedText::SchRefilterCaption, kRows, action);
    auto& accounts = dialog.page.Get<QComboBox>("cbUser");
    auto* folders = new FolderView(services.store);
    auto* rules = new QTreeWidget;
    folders->Columns().AddColumn(FolderColumn::Name);
    rules->setHeaderHidden(true);
    AddTo(dialog.page, "pnFolders", folders, "xtFolders");
    AddTo(dialog.page, "pnFilters", rules, "xtFilters");
    // Rebuilds both trees for the account now in the combo box. The rule ticks are read from the
    // action, so each call starts again from what is stored there. The filter holds its own
    // reference to the account, which stays valid if the view keeps the filter after this call.
    const auto fill = [&] {
        const Ref<TUser> account = ChosenAccount(accounts, services);
        folders->ShowTree(
            {.isListed = [account](const TMailFolder& folder) { return &folder.Account() == account.get(); },
             .hasCheckBox = [](const TMailFolder& folder) { return !folder.IsRoot(); }});
        ListRules(*rules, services, *account, action.Get(A::kFilters));
    };
    // The order matters: the trees read the account from the combo box, and the folders can be
    // found and ticked only after the tree has its rows.
    FillAccounts(accounts, services, action.Get(A::kUser));
    fill();
    for (const TMailFolder* folder : A::FindFolders(services.store, action)) {
        folders->SelectFolder(*folder);
        folders->Nodes().SetChecked(folders->FindRow(folder->Number()), true);
    }
    // This signal reports choices made by the user, not changes made by the program, so the
    // filling above does not depend on where this line stands.
    QObject::connect(&accounts, &QComboBox::activated, &dialog, fill);
    dialog.resize(480, 600);
    if (!dialog.RunAndStore(action)) return false;

    // Both begin with a semicolon and get one after each entry, so two ids give ";a;b;" and none
    // gives ";". ListRules relies on this form when it looks for an id.
    std::string paths = ";", ids = ";";
    for (const TMailFolder* folder : folders->CheckedFolders()) paths += folder->GetRelativePath() + ";";
    // Only the rules were given a check state, so the rows of groups and rule sets are passed
    // over.
    for (QTreeWidgetItemIterator item(rules, QTreeWidgetItemIterator::Checked); *item; ++item)
        ids += (*item)->data(0, Qt::UserRole).toString().toStdString() + ";";
    action.Set(A::kUser, accounts.currentText().toStdString());
    action.Set(A::kFolders, paths);
    action.Set(A::kFilters, ids);
    return true;
}

// Reads and replaces `paths`, one folder on each line. Paths whose folder is not found are not
// offered, and so disappear once the user confirms. Cancelling keeps the text as it was.
void ChooseOtherFolders(Services& services, QWidget* owner, std::string& paths) {
    std::vector<TMailFolder*> checked;
    for (const std::string_view path : SplitLines(paths))
        if (TMailFolder* folder = services.store.FindFolder(path)) checked.push_back(folder);
    // The first folder is taken only if there is one, because front() must not be called on an
    // empty vector.
    const auto choice = SelectFolders(owner, services.store,
                                      {.initial = checked.empty() ? nullptr : checked.front(),
                                       .caption = Lng(Text::SelectFoldersForSearch),
                                       .flags = 0,
                                       .checked = checked});
    if (!choice) return;
    std::vector<std::string> lines;
    for (const TMailFolder* folder : choice->checked) lines.push_back(folder->GetPath());
    paths = Join(lines, "\r\n");
}

bool EditOpenLinks(Services& services, TTimeAction& any, QWidget* owner, TextId title) {
    using A = TOpenLinkAction;
    // These boxes are made without a property, since two of them share one. The table kPairs joins
    // them to it.
    constexpr auto state = [](const char* name, TextId caption) {
        return Under("cbOpenFilter", Plain(PageRow::Check, name, caption));
    };
    static constexpr PageRow kRows[] = {
        Check("cbConfirmNotify", NamedText::SchConfirmNotify, A::kConfirmNotify),
        Check("cbOtherFolders", NamedText::SchSearchFolders, A::kSearchFolders),
        Beside("cbOtherFolders", Button("bFolders", NamedText::SchFolders)),
        Check("cbOpenFilter", NamedText::SchOpenFilter, A::kFilter),
        Under("cbOpenFilter", Heading("gbFilter", NamedText::SchMessageIs)),
        state("cbReplied", NamedText::SchReplied),
        SameLine(state("cbNotReplied", NamedText::SchNotReplied)),
        state("cbForwarded", NamedText::SchForwarded),
        SameLine(state("cbNotForwarded", NamedText::SchNotForwarded)),
        state("cbFlagged", NamedText::SchFlagged),
        SameLine(state("cbNotFlagged", NamedText::SchNotFlagged)),
        state("cbRead", NamedText::SchRead),
        SameLine(state("cbUnread", NamedText::SchUnread)),
        state("cbOfColor", NamedText::SchOfColor),
        state("cbNotOfColor", NamedText::SchNotOfColor),
        Under("cbOpenFilter", Plain(PageRow::Custom, "pnColors")),
    };
    static constexpr struct {
        Property<std::int32_t> property;
        const char *required, *excluded;
    } kPairs[] = {{A::kReplied, "cbReplied", "cbNotReplied"},
                  {A::kForwarded, "cbForwarded", "cbNotForwarded"},
                  {A::kFlagged, "cbFlagged", "cbNotFlagged"},
                  {A::kRead, "cbRead", "cbUnread"},
                  {A::kColour, "cbOfColor", "cbNotOfColor"}};
    auto& action = static_cast<A&>(any);
    ActionDialog dialog(services, owner, "OpenLinksActSetup", title, kRows, action);
    const auto box = [&dialog](const char* name) { return &dialog.page.Get<QCheckBox>(name); };
    // A property has three values: Required ticks the first box, Excluded the second and Any
    // neither. A click on one box clears the other, so the user cannot tick both. Clearing does
    // not call back, because `clicked` is not emitted by setChecked. The pointers are captured by
    // value, as these variables end with the loop's turn.
    for (const auto& pair : kPairs) {
        QCheckBox *required = box(pair.required), *excluded = box(pair.excluded);
        required->setMinimumWidth(required->fontMetrics().averageCharWidth() * 22);
        required->setChecked(action.Get(pair.property) == A::Required);
        excluded->setChecked(action.Get(pair.property) == A::Excluded);
        OnClick(dialog.page, pair.required, [excluded] { excluded->setChecked(false); });
        OnClick(dialog.page, pair.excluded, [required] { required->setChecked(false); });
    }
    auto* colours = new TXTVCheckListBox;
    AddTo(dialog.page, "pnColors", colours, "cblColors");
    const std::vector<TColorGroup> groups = services.store.ColorGroups().Groups();
    // Leaves out the first colour group and those without a name. There must be at least one
    // group, or subspan(1) would reach past the end.
    for (const TColorGroup& group : std::span(groups).subspan(1))
        if (!group.name.empty())
            colours->AddItem(QString::fromStdString(group.name), NodeData(group.GetKey()),
                             action.ListsColour(group.GetKey()));
    // The colours matter as soon as either colour box is ticked, so the list depends on two boxes
    // at once. It is called once by hand, because the page reports later changes only.
    const auto enable = [&] {
        colours->setEnabled(box("cbOfColor")->isChecked() || box("cbNotOfColor")->isChecked());
    };
    enable();
    QObject::connect(&dialog.page, &SettingsPage::Changed, colours, enable);
    // The folder button edits this copy. It reaches the action only after the whole dialog is
    // confirmed, even if the folder selection itself was confirmed before.
    std::string paths = action.Get(A::kOtherFolders);
    OnClick(dialog.page, "bFolders", [&] { ChooseOtherFolders(services, &dialog, paths); });
    if (!dialog.RunAndStore(action)) return false;

    action.Set(A::kOtherFolders, paths);
    for (const auto& pair : kPairs)
        action.Set(pair.property, box(pair.required)->isChecked()   ? A::Required
                                  : box(pair.excluded)->isChecked() ? A::Excluded
                                                                    : A::Any);
    // The keys are stored as decimal numbers, one on each line, even while neither colour box is
    // ticked.
    std::vector<std::string> ids;
    for (const NodeData key : colours->GetCheckedObjects())
        ids.push_back(std::to_string(std::int32_t(key.Key())));
    action.Set(A::kColourGroups, Join(ids, "\r\n"));
    return true;
}

// Fixes the title, which gives the function the same parameters as the others in the table of
// RegisterActionDialogs.
bool SetUpOpenLinks(Services& services, TTimeAction& action, QWidget* owner) {
    return EditOpenLinks(services, action, owner, NamedText::SchOpenLinksCaption);
}

}

// Shows the same dialog under another title and is not registered below. The action must be a
// TOpenLinkAction, because EditOpenLinks casts it without a check.
bool SetUpReminder(Services& services, TTimeAction& action, QWidget* owner) {
    return EditOpenLinks(services, action, owner, Text::RemindLater);
}

// Takes a plain container, so a copy of the settings serves as well as the action itself.
tools::MaintenancePlan ReadMaintenancePlan(const TDataContainer& settings) {
    using A = TTimeMntAction;
    return {.folders = settings.Get(A::kFolders),
            .check = settings.Get(A::kCheck),
            .removeDuplicates = settings.Get(A::kDelDupes),
            .purge = settings.Get(A::kPurge),
            .compact = settings.Get(A::kCompress),
            .isInBackground = settings.Get(A::kNoModal)};
}

void RegisterActionDialogs(OrganizerContext& context) {
    using enum ActionKind;
    // The first pair sets the type of the elements, so all the functions need the same signature.
    // The services are bound by reference and must outlive the entries; without std::ref,
    // bind_front would copy them. An entry that a kind already has is replaced.
    for (const auto& [kind, setUp] : {std::pair(AppStart, &SetUpProgram),
                                      {CheckMail, &SetUpCheckMail},
                                      {NewMsg, &SetUpNewMessage},
                                      {ReplyMsg, &SetUpReply},
                                      {OpenLink, &SetUpOpenLinks},
                                      {SendFile, &SetUpSendFiles},
                                      {Maintenance, &SetUpMaintenance},
                                      {Refilter, &SetUpRefilter}})
        context.setups[kind] = std::bind_front(setUp, std::ref(context.services));
}

}
