#include "msglist/list/FolderViewCommands.h"

#include <QTabBar>

#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/QuickSearch.h"
#include "msglist/list/TextNames.h"
#include "msglist/selector/FolderSelector.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/shell/Selection.h"

namespace mailer::msglist {

const Command<FolderViewCommands> FolderViewCommands::kCommands[] = {
    {"FolderBrowse"_id, &FolderViewCommands::Browse, &FolderViewCommands::HasFolder},
    {"FolderDistributeColumns"_id, &FolderViewCommands::DistributeColumns, &FolderViewCommands::HasFolder},
    {"FolderRefresh"_id, &FolderViewCommands::Refresh, &FolderViewCommands::HasFolder},
    {"FolderReset"_id, &FolderViewCommands::Refresh, &FolderViewCommands::HasFolder},
    {"NextFolderTab"_id, &FolderViewCommands::NextTab},
};

FolderViewCommands::FolderViewCommands(TMessageListFrame& frame, TPropertyCollection& commands)
    : frame_(frame),
      runner_(*this, commands, kCommands),
      watcher_(frame.GetSelection().stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
    runner_.UpdateEnabled();
}

bool FolderViewCommands::HasFolder(NameId) const {
    const TMailFolder* folder = frame_.GetFolder();
    return folder && !folder->IsRoot();
}

void FolderViewCommands::Browse(TProperty& command) {
    if (HasFolder(command.Id())) frame_.Lists().OpenListWindow(*frame_.GetFolder(), frame_.CurrentMessage());
}

void FolderViewCommands::Refresh(TProperty& command) {
    if (command.Id() == "FolderReset"_id) {
        if (frame_.Tabs().IsSearchSelected())
            frame_.Tabs().CloseTab();
        else
            frame_.Tabs().SelectAll();
        frame_.Search().Reset();
    }
    const TMLHolders::Holder holder = frame_.Model().Holder();
    if (holder && holder->GetFolder())
        frame_.Lists().Holders().RefreshFolder(holder->GetFolder()->Number()); // This includes the ticker.
    else if (holder)
        holder->Refresh();
}

void FolderViewCommands::DistributeColumns(TProperty& command) {
    if (!HasFolder(command.Id())) return;
    Services& services = frame_.GetServices();
    const std::uint32_t number = frame_.GetFolder()->Number();
    frame_.View().OfferSaveViewMode();
    const auto choice = SelectFolders(&frame_, services.store,
                                      {.initial = services.store.FindFolderByNumber(number),
                                       .caption = Lng(NamedText::ListDistributeColumns),
                                       .flags = sfRequireFolder | sfViewModeColumn,
                                       .checked = std::vector<TMailFolder*>()});
    const TMailFolder* source = services.store.FindFolderByNumber(number);
    if (!choice || !source) return;
    for (TMailFolder* target : choice->checked) {
        if (target == source) continue;
        if (const Status copied = CopyViewSettingsTo(*source, *target, services.config); !copied)
            return ShowError(&frame_, copied.error());
    }
}

// The folder pane answers this command unless this list has the focus and more than one tab.
void FolderViewCommands::NextTab(TProperty& direction) {
    QTabBar& bar = frame_.Tabs().Bar();
    if (!bar.isVisible() || bar.count() < 2 || !frame_.isAncestorOf(frame_.window()->focusWidget())) return;
    bar.setCurrentIndex((bar.currentIndex() + (direction.GetInt() == 0 ? 1 : bar.count() - 1)) % bar.count());
}

}
