#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"

namespace mailer {

struct Services;
class TFoldersFrame;

// The main window's commands for the tabs of the folder pane.
class FolderTabCommands final : private IDynamicItemProvider {
public:
    FolderTabCommands(Services& services, TFoldersFrame& frame);
    ~FolderTabCommands() override;

    void ApplySettings();
    void UpdateEnabled() { runner_->UpdateEnabled(); }

private:
    void ShowTabs(TProperty& shown);
    void NextTab(TProperty& backwards);
    void SwitchTo(TProperty& tab);
    void Hide(TProperty&);
    void Configure(TProperty&);
    void CreateFavourites(TProperty&);
    void EditFavourites(TProperty&);
    void DeleteFavourites(TProperty&);
    void RemoveFavourite(TProperty&);
    bool CanHide(NameId) const;
    bool HasFavourites(NameId command) const;

    static const Command<FolderTabCommands> kCommands[];

    std::vector<DynamicItem> Items(NameId query) override;
    void PublishTabs();

    Services& services_;
    TFoldersFrame& frame_;
    TPropertyCollection& commands_;
    std::unique_ptr<CommandRunner<FolderTabCommands>> runner_;
    QMetaObject::Connection connection_;
};

}
