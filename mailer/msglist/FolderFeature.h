#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class FolderTabCommands;
class FolderWork;
class TFoldersFrame;
class TMailFolder;
class TUser;

// Returns the main window's popup menu for an account, which depends on its protocol.
NameId AccountMenuOf(const TUser& account);

// The main window's folder pane and the commands for folders.
class FolderFeature final : public Feature {
public:
    explicit FolderFeature(Services& services);
    ~FolderFeature() override;

    void Begin() override;

private:
    void New(TProperty&);
    void NewCommon(TProperty&);
    void Rename(TProperty&);
    void Delete(TProperty&);
    void MarkRead(TProperty&);
    void Empty(TProperty&);
    void Maintain(TProperty& job);
    void Move(TProperty& direction);
    void Sort(TProperty&);
    void ChooseColumns(TProperty&);
    void FindLost(TProperty&);
    void Import(TProperty& kind);

    bool HasRow(NameId) const;
    bool MayManage(NameId) const;
    bool CanCreate(NameId id) const { return MayManage(id) && HasRow(id); }
    bool CanRename(NameId) const;
    bool CanDelete(NameId) const;
    bool HasUnread(NameId) const;
    bool HasMessages(NameId) const;
    bool HasMessageBase(NameId) const;
    bool CanSort(NameId) const;
    bool HasColumns(NameId) const;
    bool CanMove(NameId command) const;

    static const Command<FolderFeature> kCommands[];

    // Returns the selected row, also if the keyboard reached it only a moment ago.
    TMailFolder* SettledRow() const;
    // Returns the selected folder unless an account's row is selected.
    TMailFolder* Folder() const;
    void CreateBelow(TMailFolder& parent, const TProperty& command);
    bool MayManageFolders() const;
    void PublishSelection();
    void SelectFirstFolder();
    void ApplySettings();
    void UpdateCommands();
    void ShowMenu(QPoint place);

    Services& services_;
    TFoldersFrame* const frame_; // owned by the main window until the destructor takes it out
    std::unique_ptr<FolderWork> work_;
    std::unique_ptr<FolderTabCommands> tabCommands_;
    std::unique_ptr<CommandRunner<FolderFeature>> runner_;
    EventWatcher folderWatcher_, stateWatcher_, settingsWatcher_;
};

}
