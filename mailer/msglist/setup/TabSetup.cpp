#include "msglist/setup/TabSetup.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>
#include <QVBoxLayout>

#include "core/Unicode.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "msglist/list/ListTabs.h"
#include "msglist/selector/FolderView.h"
#include "msglist/setup/TextNames.h"
#include "msglist/setup/ViewModeSetup.h"
#include "store/config/ConfigDB.h"
#include "store/folders/FolderIdList.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

namespace {

using Tab = TMessageListTab;
using namespace rows;

constexpr PageRow kGeneralRows[] = {
    Edit("eName", NamedText::ModeName, Tab::kCaption),
    Bound(PageRow::Color, "cbColor", NamedText::TabColour, Tab::kColorGroup),
    Check("cbUseViewMode", NamedText::TabApplyViewMode, Tab::kShowsViewMode),
    Beside("cbUseViewMode", Plain(PageRow::Combo, "cbViewMode")),
    Beside("cbUseViewMode", Button("bEditViewMode", NamedText::TabEditViewMode)),
    Check("cbUseMain", NamedText::TabInMain, TabProperty::InMainWindow),
    Check("cbUseFldView", NamedText::TabInViewer, TabProperty::InListWindow),
    Check("cbUseFinder", NamedText::TabInFinder, TabProperty::InFinder)};

constexpr PageRow Source(const char* name, TextId caption, TabFolders choice) {
    return Radio(name, caption, Tab::kFolderChoice, static_cast<std::int32_t>(choice));
}

constexpr PageRow kListRows[] = {
    Heading("gbListSource", NamedText::TabSource),
    Source("rbListCurrent", NamedText::TabSourceList, TabFolders::Unchanged),
    Source("rbListCurrentFolder", NamedText::TabSourceFolder, TabFolders::Current),
    Source("rbListCurrentBranch", NamedText::TabSourceBranch, TabFolders::CurrentAndBelow),
    Source("rbListFolders", NamedText::TabSourceListed, TabFolders::Listed),
    Source("rbUseCurFolderPlusFolders", NamedText::TabSourceBoth, TabFolders::ListedAndCurrent),
    Plain(PageRow::Custom, "pnFolders"),
    Check("cbIncludeSubFolders", NamedText::TabSubfolders, TabProperty::IncludeSubfolders)};

constexpr PageRow kFilterRows[] = {
    Check("cbQFilter", NamedText::TabQuickFilter, Tab::kQuickFlags),
    Under("cbQFilter", Check("cbQFUnread", NamedText::TabUnread, Tab::kUnread)),
    Beside("cbQFilter", Check("cbQFFlagged", NamedText::TabFlagged, Tab::kFlagged)),
    Beside("cbQFilter", Check("cbQFReplied", NamedText::TabReplied, Tab::kReplied)),
    Beside("cbQFilter", Check("cbQFUnreplied", NamedText::TabUnreplied, Tab::kUnreplied)),
    Beside("cbQFilter", Check("cbQFParked", NamedText::TabParked, Tab::kParked)),
    Beside("cbQFilter", Check("cbQFAttach", NamedText::TabAttachments, Tab::kWithAttachments)),
    Check("cbAdvFilter", NamedText::TabAdvancedFilter, Tab::kHasFilter),
    Under("cbAdvFilter", Plain(PageRow::Custom, "pnCondition")),
    Radio("rbFilterReplace", NamedText::TabReplaceFilters, TabProperty::KeepsFilters, 0),
    Radio("rbFilterAdd", NamedText::TabAddFilter, TabProperty::KeepsFilters, 1)};

void SetUpViewModes(Services& services, SettingsPage& page, const std::string& chosen) {
    auto& box = page.Get<QComboBox>("cbViewMode");
    for (const TViewMode* mode : services.config.ViewModes())
        box.addItem(QString::fromStdString(mode->GetCaption()),
                    QString::fromStdString(mode->Get(TViewMode::kIdent)));
    box.setCurrentIndex(std::max(0, box.findData(QString::fromStdString(chosen))));
    QObject::connect(&page.Get<QPushButton>("bEditViewMode"), &QPushButton::clicked, [&services, &box] {
        TViewMode* mode = services.config.FindViewModeByIdent(box.currentData().toString().toStdString());
        if (mode && EditStoredViewMode(services, &box, *mode))
            box.setItemText(box.currentIndex(), QString::fromStdString(mode->GetCaption()));
    });
}

FolderView& AddFolderTree(MailStore& store, SettingsPage& page, const std::string& folders) {
    auto* tree = new FolderView(store);
    tree->setObjectName("xtFolders");
    tree->setAccessibleName(Lng(NamedText::TabSourceListed));
    tree->SetShowHeader(false);
    tree->SetCheckboxes(true);
    tree->Columns().AddColumn(FolderColumn::Name);
    tree->Columns().SetStretchedColumn(FolderColumn::Name);
    tree->ShowTree({.isListed = [](const TMailFolder& folder) { return folder.Account().IsAccessible(); },
                    .hasCheckBox = [](const TMailFolder& folder) { return !folder.IsRoot(); }});
    for (const TMailFolder* folder : TFolderIDList(store, folders).GetFolders(store))
        tree->Nodes().SetChecked(tree->FindRow(folder->Number()), true);
    tree->Nodes().ExpandToChecked();
    page.Get<QWidget>("pnFolders").layout()->addWidget(tree);
    const auto update = [&page] {
        const bool listsFolders = page.Get<QRadioButton>("rbListFolders").isChecked() ||
                                  page.Get<QRadioButton>("rbUseCurFolderPlusFolders").isChecked();
        for (const char* name : {"pnFolders", "cbIncludeSubFolders"}) page.SetEnabled(name, listsFolders);
    };
    QObject::connect(&page, &SettingsPage::Changed, tree, update);
    update();
    return *tree;
}

}

bool EditMessageListTab(Services& services, QWidget* owner, TMessageListTab& tab,
                        const std::vector<TMessageListTab*>& others) {
    Tab edited;
    edited.AssignProperties(tab);
    edited.Set(Tab::kCaption, tab.GetCaption());
    PageDialog dialog("MsgListSetup", Lng(NamedText::TabTitle), edited, services.secrets, owner);
    SettingsPage& general = dialog.AddPage("tsGeneral", kGeneralRows, NamedText::SetupPageGeneral);
    SetUpViewModes(services, general, tab.Get(Tab::kViewMode));

    bool areFoldersChanged = false;
    FolderView& tree =
        AddFolderTree(services.store, dialog.AddPage("tsFolder", kListRows, NamedText::SetupPageList),
                      tab.Get(Tab::kFolders));
    QObject::connect(&tree, &TXTreeView::CheckClicked, [&] { areFoldersChanged = true; });

    auto* condition = new filters::TConditionFrame(services, filters::ConditionEditor::Search);
    condition->setObjectName("cfFilter");
    condition->SetConditionText(tab.Get(Tab::kFilter));
    dialog.AddPage("tsFilter", kFilterRows, NamedText::SetupPageFilter)
        .Get<QWidget>("pnCondition")
        .layout()
        ->addWidget(condition);

    dialog.canAccept = [&] {
        auto& field = general.Get<QLineEdit>("eName");
        const std::string name = field.text().trimmed().toStdString(), folded = FoldCase(name);
        if (folded == FoldCase(tab.GetCaption()) || std::ranges::none_of(others, [&](const Tab* other) {
                return FoldCase(other->GetCaption()) == folded;
            }))
            return true;
        ShowMessage(&dialog, Lng(Text::ATabNamedAlreadyExists, name), PromptIcon::Error);
        dialog.findChild<QTabWidget*>("Book")->setCurrentWidget(&general);
        field.setFocus();
        return false;
    };
    // The first page alone would leave too little space for the folders and the conditions.
    dialog.resize(dialog.fontMetrics().averageCharWidth() * 120, dialog.fontMetrics().height() * 34);
    if (!dialog.Run()) return false;

    if (edited.Get(Tab::kShowsViewMode))
        edited.Set(Tab::kViewMode,
                   general.Get<QComboBox>("cbViewMode").currentData().toString().toStdString());
    if (condition->IsModified()) edited.Set(Tab::kFilter, condition->GetConditionText());
    if (areFoldersChanged) {
        TFolderIDList folders;
        for (const TMailFolder* folder : tree.CheckedFolders()) folders.Add(*folder);
        // The tree does not list the folders of locked accounts, so they are kept.
        for (const TMailFolder* folder :
             TFolderIDList(services.store, tab.Get(Tab::kFolders)).GetFolders(services.store))
            if (!tree.FindRow(folder->Number())) folders.Add(*folder);
        edited.Set(Tab::kFolders, folders.GetText(services.store));
    }
    // A built-in tab keeps following the language unless it was renamed.
    if (edited.Get(Tab::kCaption) == tab.GetCaption()) edited.Set(Tab::kCaption, tab.Get(Tab::kCaption));
    tab.AssignProperties(edited);
    return true;
}

}
