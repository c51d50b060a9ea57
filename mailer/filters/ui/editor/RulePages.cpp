/*
 * Builds the tabbed editor for one mail rule and moves the rule between a working copy, draft_,
 * and the controls. Load copies a rule into draft_ and fills the pages; Read returns draft_
 * overlaid with what the controls show. Edits of actions go straight into draft_ through
 * ChangeActions, which redraws the list, while the other fields stay in the controls until Read.
 * Changes that can be undone are also handed to record, as functions that swap the old and the new
 * state. isLoading_ keeps the changes that Load makes from counting as edits.
 */
#include "filters/ui/editor/RulePages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QSplitter>
#include <QVBoxLayout>

#include "filters/run/RuleServices.h"
#include "filters/run/SortingOffices.h"
#include "filters/ui/actions/ActionSetup.h"
#include "filters/ui/actions/DialogController.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "filters/ui/editor/TextNames.h"
#include "msglist/selector/FolderView.h"
#include "store/folders/ExpectedPath.h"
#include "store/folders/FolderIdList.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/SettingsPage.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/Services.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::filters {

namespace {

using K = PageRow::Kind;

// The names in these tables are the keys by which other methods find the controls at run time, so
// a row renamed only here still compiles but is no longer found.
constexpr PageRow kDownloadRows[] = {
    {.kind = K::Radio, .name = "sdaKill", .caption = NamedText::RuleKill},
    {.kind = K::Radio, .name = "sdaIgnore", .caption = NamedText::RuleIgnore},
    {.kind = K::Radio, .name = "sdaIgnoreRead", .caption = NamedText::RuleIgnoreRead},
    {.kind = K::Check, .name = "cbKillFromFile", .caption = NamedText::RuleSignalFile},
    {.kind = K::Text, .name = "eKillFile", .sameLine = true, .dependsOn = "cbKillFromFile"},
    {.kind = K::Button,
     .name = "bBrowseKill",
     .caption = NamedText::PageBrowse,
     .sameLine = true,
     .dependsOn = "cbKillFromFile"}};

// The order must match the SendMode list that ExchangeOptions passes to Choice: index 1,
// RuleSendNow, stands for SendMode::Now.
constexpr TextId kSendTypes[] = {NamedText::RuleSendByAccount, NamedText::RuleSendNow,
                                 NamedText::RuleSendQueue};
// WatchControls connects the check boxes of this page to record by searching for them, so a new
// one can be undone without more code. It still needs a line in ExchangeOptions to be loaded and
// read.
constexpr PageRow kOptionRows[] = {
    {.kind = K::Check, .name = "cbActive", .caption = NamedText::RuleActive},
    {.kind = K::Check, .name = "cbManual", .caption = NamedText::RuleManual},
    {.kind = K::Check, .name = "cbContinue", .caption = NamedText::RuleContinue},
    {.kind = K::Combo, .name = "cbSendType", .caption = NamedText::RuleSendType, .choices = kSendTypes},
    {.kind = K::Check, .name = "cbHotkey", .caption = NamedText::RuleHotkey},
    {.kind = K::Shortcut, .name = "hkHotkey", .sameLine = true, .dependsOn = "cbHotkey"},
    {.kind = K::Check,
     .name = "cbHKCheckMessage",
     .caption = NamedText::RuleHotkeyChecks,
     .dependsOn = "cbHotkey"},
    {.kind = K::Check,
     .name = "cbHotKeyonly",
     .caption = NamedText::RuleHotkeyOnly,
     .dependsOn = "cbHotkey"}};

// ExchangeOptions leaves these rows out. LoadFolders sets them and Read evaluates them together
// with the folder tree, because the choice and the checked folders form one setting.
constexpr PageRow kFolderRows[] = {
    {.kind = K::Radio, .name = "cbAnyFolder", .caption = NamedText::RuleAnyFolder},
    {.kind = K::Radio, .name = "cbFolderSet", .caption = NamedText::RuleFolderSet},
    {.kind = K::Check,
     .name = "cbUseSubfolders",
     .caption = NamedText::RuleSubfolders,
     .dependsOn = "cbFolderSet"}};

// The rows have no caption, since ShowStatistics sets their whole text for the loaded rule.
constexpr PageRow kStatisticsRows[] = {{.kind = K::Note, .name = "lTotalTests"},
                                       {.kind = K::Note, .name = "lTotalTriggered"},
                                       {.kind = K::Note, .name = "lPercents"},
                                       {.kind = K::Note, .name = "lChildTests"},
                                       {.kind = K::Note, .name = "lChildTriggered"}};

// Returns the same pointer with its own type, so that a control can be created, named and stored
// in one expression.
template <class Widget>
Widget* Named(Widget* widget, const char* name) {
    widget->setObjectName(name);
    return widget;
}

QPushButton* AddButtonTo(QHBoxLayout& row, const char* name, TextId caption) {
    auto* button = Named(new QPushButton(Lng(caption)), name);
    row.addWidget(button);
    return button;
}

QLabel* MakeHeading(TextId caption, QWidget* buddy) {
    auto* label = new QLabel(Lng(caption));
    QFont font;
    font.setBold(true);
    label->setFont(font);
    label->setBuddy(buddy);
    return label;
}

// A widget created with the splitter as its parent becomes the splitter's next section, so the
// order of the calls is the order from top to bottom.
QVBoxLayout& AddPane(QSplitter& splitter) {
    auto* pane = new QWidget(&splitter);
    auto* column = new QVBoxLayout(pane);
    column->setContentsMargins({});
    return *column;
}

}

// The order of the addTab calls is the order of the tabs. WatchControls comes last because it
// connects controls that the calls before it create; the pointer members have no value until then.
RulePages::RulePages(Services& services) : services_(services) {
    setObjectName("Book");
    addTab(general_ = MakeGeneralPage(), Lng(NamedText::RulePageGeneral));
    addTab(options_ = new SettingsPage("tsOptions", kOptionRows, services.secrets),
           Lng(NamedText::RulePageOptions));
    addTab(share_ = MakeSharePage(), Lng(NamedText::RulePageShare));
    addTab(folders_ = MakeFoldersPage(), Lng(NamedText::RulePageFolders));
    addTab(statistics_ = new SettingsPage("tsStatistics", kStatisticsRows, services.secrets),
           Lng(NamedText::RulePageStatistics));
    WatchControls();
}

// A focused control may still report a change while it is destroyed.
RulePages::~RulePages() {
    // The pages are deleted here, while draft_ and the other members still exist; left to the base
    // class, they would go after the members. isLoading_ silences NoteChange and the undo
    // handlers, and blockSignals keeps listeners from hearing of it.
    isLoading_ = true;
    blockSignals(true);
    // The row handler of the list does not look at isLoading_ and uses buttons that are destroyed
    // along with the list, so it has to be cut off separately. Deleting a page also removes its
    // tab, which is what ends the loop below.
    actionList_->disconnect(this);
    while (count() > 0) delete widget(0);
}

QWidget* RulePages::MakeGeneralPage() {
    auto* page = Named(new QWidget, "tsGeneral");
    auto* names = new QHBoxLayout;
    const auto addField = [names](const char* name, TextId caption, int stretch) {
        auto* label = new QLabel(Lng(caption));
        auto* edit = Named(new QLineEdit, name);
        label->setBuddy(edit);
        names->addWidget(label);
        names->addWidget(edit, stretch);
        return edit;
    };
    name_ = addField("eName", NamedText::RuleName, 2);
    tag_ = addField("eTag", NamedText::RuleTag, 1);
    auto* column = new QVBoxLayout(page);
    column->addLayout(names);

    auto* splitter = Named(new QSplitter(Qt::Vertical), "spConditions");
    splitter->setChildrenCollapsible(false);
    column->addWidget(splitter, 1);
    conditions_ = new TConditionFrame(services_, ConditionEditor::Rules);
    QVBoxLayout& upper = AddPane(*splitter);
    upper.addWidget(MakeHeading(NamedText::RuleConditions, conditions_));
    upper.addWidget(conditions_, 1);

    // The panel has to be made before the heading, which takes actionList_ as its buddy. The panel
    // and download_ share one pane, and Load shows just one of them, depending on the rule set.
    actionPanel_ = MakeActionPanel();
    download_ = new SettingsPage("pnKillActions", kDownloadRows, services_.secrets);
    QVBoxLayout& lower = AddPane(*splitter);
    lower.addWidget(MakeHeading(NamedText::RuleActions, actionList_));
    lower.addWidget(actionPanel_, 1);
    lower.addWidget(download_, 1);
    // Extra height goes to the conditions; the actions below keep their size until the user moves
    // the splitter.
    splitter->setStretchFactor(0, 1);
    splitter->setStretchFactor(1, 0);
    return page;
}

QWidget* RulePages::MakeActionPanel() {
    auto* panel = Named(new QWidget, "pnNormalActions");
    actionList_ = Named(new QListWidget, "lActions");
    actionList_->setAccessibleName(Lng(NamedText::CreatorActions));
    actionList_->setDragDropMode(QAbstractItemView::InternalMove);
    actionList_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    auto* row = new QHBoxLayout;
    addButton_ = AddButtonTo(*row, "bActAdd", NamedText::RuleAddAction);
    editButton_ = AddButtonTo(*row, "bActEdit", NamedText::RuleEditAction);
    deleteButton_ = AddButtonTo(*row, "bActDelete", NamedText::RuleDeleteAction);
    row->addStretch();
    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins({});
    column->addWidget(actionList_, 1);
    column->addLayout(row);

    connect(editButton_, &QPushButton::clicked, this, &RulePages::EditAction);
    connect(actionList_, &QListWidget::doubleClicked, this, &RulePages::EditAction);
    connect(deleteButton_, &QPushButton::clicked, this, &RulePages::DeleteAction);
    // ShowActions also emits this signal by hand, so the handler must depend on the current state
    // alone and not on a real change of row.
    connect(actionList_, &QListWidget::currentRowChanged, this, [this] {
        editButton_->setEnabled(CanEditAction());
        deleteButton_->setEnabled(SelectedAction());
        emit ActionSelected();
    });
    // The list is filled again only after the drop has finished with its items.
    connect(
        actionList_->model(), &QAbstractItemModel::rowsMoved, this,
        [this](const QModelIndex&, int from, int, const QModelIndex&, int before) {
            // Qt gives the target as the row before which the item lands, counted before the move.
            // Moving row 0 of A B C D in front of row 3 gives before = 3, and erasing A shifts the
            // rest up by one, so to = 2 and the result is B C A D. Moving up needs no correction:
            // from row 3 to before = 1, to stays 1.
            const int to = before > from ? before - 1 : before;
            ChangeActions(to, [&](std::vector<TFilterAction>& actions) {
                const TFilterAction moved = actions[from];
                actions.erase(actions.begin() + from);
                actions.insert(actions.begin() + to, moved);
            });
        },
        Qt::QueuedConnection);
    return panel;
}

QWidget* RulePages::MakeFoldersPage() {
    auto* page = Named(new QWidget, "tsFolders");
    folderChoice_ = new SettingsPage("gbFolders", kFolderRows, services_.secrets);
    folderChoice_->layout()->setContentsMargins({});
    folderTree_ = Named(new FolderView(services_.store), "xtFolders");
    folderTree_->setAccessibleName(Lng(NamedText::RuleFolderSet));
    folderTree_->SetShowHeader(false);
    folderTree_->SetCheckboxes(true);
    folderTree_->Columns().AddColumn(FolderColumn::Name);
    folderTree_->Columns().SetStretchedColumn(FolderColumn::Name);
    auto* column = new QVBoxLayout(page);
    column->addWidget(folderChoice_);
    column->addWidget(folderTree_, 1);
    // The tree is enabled or disabled during loading too, so that it fits the loaded rule. Only
    // the flag depends on isLoading_: a change by the user sets it and loading clears it. Read
    // rebuilds the folder list only if it is set.
    const auto changed = [this] {
        folderTree_->setEnabled(folderChoice_->Get<QRadioButton>("cbFolderSet").isChecked());
        areFoldersChanged_ = !isLoading_;
        NoteChange();
    };
    // The handler runs only on a change, so the state before the first one is set here.
    folderTree_->setEnabled(false);
    connect(folderChoice_, &SettingsPage::Changed, this, changed);
    connect(folderTree_, &TXTreeView::CheckClicked, this, changed);
    return page;
}

// The checked accounts are not part of the rule that Read returns. A change here marks the rule as
// modified, but it takes effect only through StoreSharing.
QWidget* RulePages::MakeSharePage() {
    auto* page = Named(new QWidget, "tsShare");
    users_ = Named(new TXTVCheckListBox, "clbUsers");
    auto* row = new QHBoxLayout;
    for (const bool all : {true, false})
        connect(all ? AddButtonTo(*row, "btnSelAll", NamedText::RuleShareAll)
                    : AddButtonTo(*row, "btnDeSelAll", NamedText::RuleShareNone),
                &QPushButton::clicked, this, [this, all] {
                    users_->CheckAll(all);
                    NoteChange();
                });
    row->addStretch();
    auto* column = new QVBoxLayout(page);
    column->addWidget(MakeHeading(NamedText::RuleShareWith, users_));
    column->addWidget(users_, 1);
    column->addLayout(row);
    connect(users_, &TXTreeView::CheckClicked, this, &RulePages::NoteChange);
    return page;
}

void RulePages::WatchControls() {
    // Text fields only mark the rule as modified; their edits are not handed to record.
    for (QLineEdit* edit : {name_, tag_})
        connect(edit, &QLineEdit::textChanged, this, &RulePages::NoteChange);
    for (SettingsPage* page : {options_, download_}) {
        connect(page, &SettingsPage::Changed, this, &RulePages::NoteChange);
        for (QCheckBox* box : page->findChildren<QCheckBox*>())
            connect(box, &QCheckBox::toggled, this, [this, box] {
                // Toggling is its own inverse, so one function serves for undo and redo. Running
                // it emits toggled again and thus calls record once more, which the receiver has
                // to expect.
                if (!isLoading_) record([box] { box->toggle(); });
            });
    }
    auto* sendType = &options_->Get<QComboBox>("cbSendType");
    connect(sendType, &QComboBox::currentIndexChanged, this, [this, sendType](int index) {
        // The signal carries only the new index, so sendType_ remembers the one before. It is
        // updated during loading as well; otherwise the first change by the user would be undone
        // to the index of an earlier rule.
        const int before = std::exchange(sendType_, index);
        if (!isLoading_)
            record([sendType, other = before]() mutable {
                // Each run swaps the stored index with the shown one. After a change from 0 to 2,
                // the first run sets 0 and keeps 2, and the next sets 2 and keeps 0.
                sendType->setCurrentIndex(std::exchange(other, sendType->currentIndex()));
            });
    });
    connect(conditions_, &TConditionFrame::Changed, this, &RulePages::NoteChange);
    connect(conditions_, &TConditionFrame::Restructured, this, [this](const std::string& before) {
        record([this, other = before]() mutable {
            conditions_->SetConditionText(std::exchange(other, conditions_->GetConditionText()));
            // Read takes the text from the frame only if the frame counts as modified, so the flag
            // must be set after the text has been replaced.
            conditions_->SetModified(true);
            NoteChange();
        });
    });
    connect(&options_->Get<TXShortcutEditor>("hkHotkey"), &TXShortcutEditor::Changed, this,
            &RulePages::CheckHotkey);
    connect(&download_->Get<QPushButton>("bBrowseKill"), &QPushButton::clicked, this, [this] {
        TOpenDialog dialog;
        dialog.title = Lng(Text::ChooseTheFileWithSignal);
        dialog.initialDir = QString::fromStdString(services_.dataFolder.string());
        dialog.defaultExtension = "txt";
        if (dialog.Execute(this)) download_->Get<QLineEdit>("eKillFile").setText(dialog.fileName);
    });
}

// Controls also signal when Load fills them; without this check, opening a rule would already mark
// it as modified.
void RulePages::NoteChange() {
    if (isLoading_) return;
    isModified_ = true;
    emit Changed();
}

// Refuses a shortcut that another rule of the account uses. A match with the uid of the loaded
// rule is its own shortcut and is accepted. The field is cleared before the message appears;
// should clearing it signal a change, the nested call ends at key == 0.
void RulePages::CheckHotkey() {
    auto& field = options_->Get<TXShortcutEditor>("hkHotkey");
    const auto key = static_cast<std::uint16_t>(CodeOfKey(field.ShortCut()));
    if (isLoading_ || key == 0) return;
    const RuleRef owner = services_.interfaces.Get<SortingOffices>().GetRuleByShortcut(*account_, key);
    if (!owner || owner->uid == draft_.uid) return;
    field.SetShortCut({});
    ShowMessage(this, Lng(Text::ThisHotKeyIsUsed, owner->name), PromptIcon::Error);
}

// Lists each option once for both directions, so that loading and reading cannot drift apart. With
// shows the rule fills the controls, otherwise the controls fill the rule.
void RulePages::ExchangeOptions(bool shows, TMessageFilter& rule) const {
    using Direction = TDialogController::Direction;
    // The parent of a tab page is the stack that holds all pages, so one controller reaches
    // controls on several of them. Their names must therefore be unique across the pages, not just
    // within one.
    const TDialogController page(*general_->parentWidget(), shows ? Direction::Show : Direction::Read);
    page.Text("eName", rule.name);
    page.Text("eTag", rule.tag);
    page.Flag("cbActive", rule.isActive);
    page.Flag("cbManual", rule.isManual);
    page.Flag("cbContinue", rule.isContinue);
    page.Choice("cbSendType", rule.sendMode, {SendMode::ByAccount, SendMode::Now, SendMode::Queue});
    page.Flag("cbHotkey", rule.isHotkey);
    page.Flag("cbHKCheckMessage", rule.isCheckRule);
    page.Flag("cbHotKeyonly", rule.isHotkeyOnly);
    // Names and decisions are paired by position. This order differs from that of the rows on the
    // page, which does not matter as long as the two lists agree.
    page.Radios({"sdaIgnore", "sdaKill", "sdaIgnoreRead"}, rule.download,
                {DownloadDecision::Ignore, DownloadDecision::Delete, DownloadDecision::IgnoreAndRead});
    page.Flag("cbKillFromFile", rule.useListFile);
    page.Text("eKillFile", rule.listFile);
    auto& hotkey = page.Get<TXShortcutEditor>("hkHotkey");
    if (shows)
        hotkey.SetShortCut(KeyOfCode(rule.hotkey));
    else if (hotkey.ShortCut() != KeyOfCode(rule.hotkey))
        rule.hotkey = static_cast<std::uint16_t>(CodeOfKey(hotkey.ShortCut()));
}

void RulePages::Load(TUser& account, RuleSetKind set, const TMessageFilter& rule) {
    using enum RuleSetKind;
    // Resets the flag on every way out, also when an exception is thrown.
    const QScopedValueRollback loading(isLoading_, true);
    const bool isOtherAccount = account_.get() != &account, isDownload = set == SelectiveDownload;
    // account_ and draft_ must be set before the calls below, since ShowActions looks up folders
    // in the account and lists the actions of the draft.
    account_ = Ref<TUser>(&account);
    draft_ = rule;
    ExchangeOptions(true, draft_);
    conditions_->SetRootContext(isDownload ? ConditionEditor::SelectiveDownload : ConditionEditor::Rules);
    conditions_->SetConditionText(rule.GetFilterText());
    ShowActions(0);
    actionPanel_->setVisible(!isDownload);
    download_->setVisible(isDownload);
    for (const char* name : {"cbSendType", "cbHotkey", "cbHKCheckMessage", "cbHotKeyonly"})
        options_->SetShown(name, !isDownload);
    ShowStatistics();

    setTabVisible(indexOf(share_), account.IsRoot());
    users_->Clear();
    // Only the root account shares rules, and only with other accounts; otherwise the list stays
    // empty and StoreSharing has nothing to do. Each line carries the account number, by which
    // StoreSharing finds the account again.
    for (const Ref<TUser>& user : services_.store.Accounts().All())
        if (account.IsRoot() && !user->IsRoot())
            users_->AddItem(QString::fromStdString(user->GetName()), NodeData(std::uint64_t{user->Number()}),
                            SortingOffices::IsRuleTakenOver(*user, rule.uid));

    // Incoming rules have the folder page only for IMAP accounts. Outgoing and selective download
    // rules do not have it, and any remaining set does.
    const bool hasFolders =
        set == Incoming ? account.GetProtocol() == MailProtocol::Imap : set != Outgoing && !isDownload;
    setTabVisible(indexOf(folders_), hasFolders);
    // The tree depends on the account and not on the rule, so it is kept between rules of one
    // account. After a switch it stays empty until a rule with a folder page is loaded.
    if (isOtherAccount) folderTree_->Nodes().Clear();
    if (hasFolders) LoadFolders();
    isModified_ = areFoldersChanged_ = false;
}

void RulePages::LoadFolders() {
    if (folderTree_->Nodes().GetCount() == 0)
        folderTree_->ShowTree({.isListed =
                                   [this](const TMailFolder& folder) {
                                       // Rules of the root account may refer to folders of all
                                       // accounts, others only to folders of their own.
                                       return account_->IsRoot() || &folder.Account() == account_.get();
                                   },
                               .hasCheckBox = [](const TMailFolder&) { return true; }});
    const bool isRestricted = draft_.folderFlags & TMessageFilter::OnlyListedFolders;
    folderChoice_->Get<QRadioButton>(isRestricted ? "cbFolderSet" : "cbAnyFolder").setChecked(true);
    folderChoice_->Get<QCheckBox>("cbUseSubfolders")
        .setChecked(draft_.folderFlags & TMessageFilter::WithSubfolders);
    std::vector<NodeData> checked;
    for (const TMailFolder* folder :
         TFolderIDList(services_.store, draft_.folders).GetFolders(services_.store))
        checked.emplace_back(std::uint64_t{folder->Number()});
    folderTree_->Nodes().CheckDataList(checked, true);
    folderTree_->Nodes().ExpandToChecked();
}

void RulePages::ShowStatistics() {
    // The two counts are read once, so that the lines and the percentage agree even if a counter
    // moves on meanwhile. With 8 tests and 2 matches the page shows 25; with no tests it shows 0
    // instead of dividing by zero.
    const RuleCounters& counters = *draft_.counters;
    const int tested = counters.tested, matched = counters.matched;
    const auto show = [this](const char* name, const QString& text) {
        statistics_->Get<QLabel>(name).setText(text);
    };
    show("lTotalTests", Lng(Text::TestedTimes, tested));
    show("lTotalTriggered", Lng(Text::TriggeredTimes, matched));
    show("lChildTests", Lng(Text::ChildsTestedTimes, counters.subRulesTested.load()));
    show("lChildTriggered", Lng(Text::ChildsTriggeredTimes, counters.subRulesMatched.load()));
    show("lPercents", Lng(Text::Efficiency, tested ? 100.0 * matched / tested : 0.0));
}

TMessageFilter RulePages::Read() const {
    // Starting from the draft keeps what has no control to read it from, such as the uid, and
    // brings in the actions, which are already up to date there.
    TMessageFilter rule = draft_;
    ExchangeOptions(false, rule);
    // Text that was not edited is kept exactly as stored instead of being generated anew from the
    // frame.
    if (conditions_->IsModified()) rule.SetFilterText(conditions_->GetConditionText());
    // The tree may be empty or hidden for this rule. Rebuilding the list without need would lose
    // stored folders that the tree does not show.
    if (!areFoldersChanged_) return rule;
    TFolderIDList listed;
    for (const NodeData data : folderTree_->Nodes().GetCheckedList())
        if (const TMailFolder* folder = folderTree_->FolderColumns().FolderOf(data)) listed.Add(*folder);
    const bool isRestricted = folderChoice_->Get<QRadioButton>("cbFolderSet").isChecked();
    const bool withSubfolders = isRestricted && folderChoice_->Get<QCheckBox>("cbUseSubfolders").isChecked();
    // With "any folder" both the list and the flags are emptied, even if folders are still checked
    // in the disabled tree.
    rule.folders = isRestricted ? listed.GetText(services_.store) : std::string();
    rule.folderFlags = (isRestricted ? unsigned{TMessageFilter::OnlyListedFolders} : 0) |
                       (withSubfolders ? unsigned{TMessageFilter::WithSubfolders} : 0);
    return rule;
}

// Works on the uid of the loaded rule, so it must run before another rule is loaded. Accounts that
// can no longer be found by number are skipped.
void RulePages::StoreSharing() const {
    for (int line = 0; line < users_->Count(); ++line) {
        const Ref<TUser> user = services_.store.Accounts().FindByNumber(
            static_cast<std::uint32_t>(users_->GetObject(line).Key()));
        if (user && users_->IsChecked(line))
            services_.interfaces.Get<SortingOffices>().TakeOverRule(*user, draft_.uid);
        else if (user)
            SortingOffices::DropTakenOverRule(*user, draft_.uid);
    }
}

// Adapts the open rule when a folder path changes. It starts from Read, so that edits not yet
// saved are adapted as well and are not lost when the draft is replaced. An empty new path changes
// nothing.
void RulePages::FollowPath(std::string_view oldPath, std::string_view newPath) {
    if (!account_ || newPath.empty()) return;
    TMessageFilter rule = Read();
    const bool changed = rule.RenameFolderRefs([&](const std::string& path) {
        // Paths without two leading backslashes are relative to the account, except in the root
        // account. For an account Work, Inbox\Old is compared as \\Work\Inbox\Old. A path that is
        // not affected keeps its original spelling.
        const bool isRelative = !path.starts_with("\\\\") && !account_->IsRoot();
        return ReplaceFolderPath(isRelative ? "\\\\" + account_->GetName() + "\\" + path : path, oldPath,
                                 newPath)
            .value_or(path);
    });
    if (!changed) return;
    // The other controls need no refresh, because the draft was just read from them; only the
    // conditions and the actions can show the old path.
    draft_ = std::move(rule);
    conditions_->SetConditionText(draft_.GetFilterText());
    ShowActions(actionList_->currentRow());
}

void RulePages::ShowGeneral() { setCurrentWidget(general_); }

void RulePages::FocusName() {
    ShowGeneral();
    name_->setFocus();
    name_->selectAll();
}

void RulePages::Toggle(const char* checkBox) { options_->Get<QCheckBox>(checkBox).toggle(); }

// Rebuilds the whole list from the draft, so that the row of a line is the index of its action.
// Callers must change draft_.actions first.
void RulePages::ShowActions(int selected) {
    const RuleServices& rules = services_.interfaces.Get<RuleServices>();
    ActionNames names{rules.conditions, [this](std::string_view path) {
                          // A folder that does not exist is still shown, by the path at which it
                          // is expected.
                          const TMailFolder* folder = services_.store.Folders(*account_).FindFolder(path);
                          return folder ? folder->GetDisplayPath() : ExpectedDisplayPath(path);
                      }};
    // Without a scheduler the callback stays unset.
    if (rules.scheduler)
        names.getReminderCaption = std::bind_front(&RuleScheduler::GetReminderCaption, rules.scheduler);
    actionList_->clear();
    for (const TFilterAction& action : draft_.actions) {
        // Line breaks and runs of spaces are collapsed, because each action gets one line of fixed
        // height.
        auto* line = new QListWidgetItem(QString::fromStdString(GetDescription(action, names)).simplified(),
                                         actionList_);
        line->setSizeHint({0, fontMetrics().height() + 8});
    }
    // The row is limited to the list: after deleting row 2 of three, row 1 is selected. The inner
    // max keeps the upper bound at 0 for an empty list, as clamp requires.
    actionList_->setCurrentRow(std::clamp(selected, 0, std::max(0, actionList_->count() - 1)));
    // Qt signals only if the row number changes, but another action may now stand in the same row,
    // or the list may be empty. The explicit signal updates the buttons and the listeners of
    // ActionSelected in these cases too.
    emit actionList_->currentRowChanged(actionList_->currentRow());
}

// The one way to edit the actions, which keeps draft, list, undo and the modified flag in step.
// record must be set by then, since calling an empty std::function throws.
void RulePages::ChangeActions(int selected, const std::function<void(std::vector<TFilterAction>&)>& change) {
    // Captures the actions as they are before the change. Each run swaps them with the current
    // ones, so the same function undoes and redoes.
    record([this, selected, other = draft_.actions]() mutable {
        std::swap(other, draft_.actions);
        ShowActions(selected);
        NoteChange();
    });
    change(draft_.actions);
    ShowActions(selected);
    NoteChange();
}

// The pointer leads into draft_.actions and is invalid after the next change. The upper bound
// matters while the draft is already shorter and the list has not been refilled.
const TFilterAction* RulePages::SelectedAction() const {
    const int row = actionList_->currentRow();
    return row >= 0 && row < std::ssize(draft_.actions) ? &draft_.actions[row] : nullptr;
}

bool RulePages::CanEditAction() const {
    return SelectedAction() && HasSettingsDialog(services_, SelectedAction()->type);
}

void RulePages::AddActions(const std::vector<TFilterAction>& added) {
    if (added.empty()) return;
    ShowGeneral();
    // The old count is the index of the first added action, which is thus selected: with three
    // actions present, row 3.
    ChangeActions(actionList_->count(),
                  [&](auto& actions) { actions.insert(actions.end(), added.begin(), added.end()); });
    actionList_->setFocus();
}

void RulePages::EditAction() {
    if (!CanEditAction()) return;
    const int row = actionList_->currentRow();
    // The dialog works on a copy, so cancelling leaves the draft untouched and records nothing to
    // undo.
    TFilterAction action = *SelectedAction();
    if (filters::EditAction(services_, this, *account_, action))
        ChangeActions(row, [&](auto& actions) { actions.at(row) = action; });
}

void RulePages::DeleteAction() {
    const int row = actionList_->currentRow();
    if (SelectedAction()) ChangeActions(row, [row](auto& actions) { actions.erase(actions.begin() + row); });
}

bool RulePages::CanMoveAction(int step) const {
    const int target = actionList_->currentRow() + step;
    return SelectedAction() && target >= 0 && target < actionList_->count();
}

// Swaps two actions rather than shifting those between, so it is a plain move only for steps of 1
// and -1.
void RulePages::MoveAction(int step) {
    const int row = actionList_->currentRow();
    if (CanMoveAction(step))
        ChangeActions(row + step, [&](auto& actions) { std::swap(actions[row], actions[row + step]); });
}

}
