#include "msglist/FolderTabCommands.h"

#include <QTabBar>

#include "msglist/FoldersFrame.h"
#include "store/config/Settings.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

constexpr NameId kTabList = "FldTabsToSwitch"_id; // An item's value is the tab's index.

// Returns whether the widget is in a message list that has tabs to switch and answers the command itself.
bool IsInTabbedList(const QWidget* focus) {
    for (const QWidget* pane = focus; pane; pane = pane->parentWidget())
        if (const auto* tabs = pane->findChild<QTabBar*>("MLVTabs", Qt::FindDirectChildrenOnly))
            return tabs->isVisible() && tabs->count() > 1;
    return false;
}

}

const Command<FolderTabCommands> FolderTabCommands::kCommands[] = {
    {"FldFavSetRemoveItem"_id, &FolderTabCommands::RemoveFavourite, &FolderTabCommands::HasFavourites},
    {"FldTabsConfigure"_id, &FolderTabCommands::Configure},
    {"FldTabsCreateFavourite"_id, &FolderTabCommands::CreateFavourites},
    {"FldTabsDeleteFavSet"_id, &FolderTabCommands::DeleteFavourites, &FolderTabCommands::HasFavourites},
    {"FldTabsFavSetProps"_id, &FolderTabCommands::EditFavourites, &FolderTabCommands::HasFavourites},
    {"FldTabsHideTab"_id, &FolderTabCommands::Hide, &FolderTabCommands::CanHide},
    {"FldTabsSwitchTo"_id, &FolderTabCommands::SwitchTo},
    {"NextFolderTab"_id, &FolderTabCommands::NextTab},
    {"ViewFolderTabs"_id, &FolderTabCommands::ShowTabs},
};

FolderTabCommands::FolderTabCommands(Services& services, TFoldersFrame& frame)
    : services_(services),
      frame_(frame),
      commands_(services.window.Commands()),
      runner_(new CommandRunner<FolderTabCommands>(*this, commands_, kCommands)),
      connection_(QObject::connect(&frame, &TFoldersFrame::SetsChanged, [this] { PublishTabs(); })) {
    commands_.AddDynamicProvider(kTabList, this);
    PublishTabs();
}

FolderTabCommands::~FolderTabCommands() {
    QObject::disconnect(connection_);
    commands_.RemoveDynamicProvider(kTabList);
}

void FolderTabCommands::ApplySettings() {
    const bool shown = services_.settings.Get<"FolderTabs">();
    frame_.Tabs().setVisible(shown);
    frame_.Tabs().setDocumentMode(services_.settings.Get<"Flat Tabs">());
    commands_.SetBool("ViewFolderTabs"_id, shown, runner_.get());
}

std::vector<DynamicItem> FolderTabCommands::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const TFldTabHandler* set : frame_.VisibleSets())
        items.push_back({.value = std::ssize(items), .caption = set->GetCaption()});
    return items;
}

void FolderTabCommands::PublishTabs() {
    commands_.RefreshDynamic(kTabList);
    commands_.SetInt("FldTabsSwitchTo"_id, frame_.Tabs().currentIndex(), runner_.get());
    commands_.SetVisible({"FldFavSetRemoveItem"_id, "FldTabsDeleteFavSet"_id, "FldTabsFavSetProps"_id},
                         frame_.CurrentFavourites() != nullptr);
    UpdateEnabled();
}

bool FolderTabCommands::CanHide(NameId) const { return frame_.CurrentSet().CanHide(); }

bool FolderTabCommands::HasFavourites(NameId command) const {
    return frame_.CurrentFavourites() && (command != "FldFavSetRemoveItem"_id || frame_.HasSelectedRow());
}

void FolderTabCommands::ShowTabs(TProperty& shown) {
    services_.settings.Set<"FolderTabs">(shown.GetBool());
    ApplySettings();
}

void FolderTabCommands::NextTab(TProperty& backwards) {
    if (!IsInTabbedList(frame_.window()->focusWidget())) frame_.SelectNextTab(backwards.GetInt() != 0);
}

void FolderTabCommands::SwitchTo(TProperty& tab) {
    frame_.Tabs().setCurrentIndex(static_cast<int>(tab.GetInt()));
}
void FolderTabCommands::Hide(TProperty&) { frame_.HideSet(frame_.CurrentSet()); }
void FolderTabCommands::Configure(TProperty&) { frame_.ConfigureSets(); }
void FolderTabCommands::CreateFavourites(TProperty&) { frame_.CreateFavouriteSet(); }
void FolderTabCommands::EditFavourites(TProperty&) { frame_.EditFavouriteSet(); }
void FolderTabCommands::DeleteFavourites(TProperty&) { frame_.DeleteFavouriteSet(); }
void FolderTabCommands::RemoveFavourite(TProperty&) { frame_.RemoveSelectedFavourite(); }

}
