#pragma once

#include <QPointer>
#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class FolderPane;
class FolderWork;
class TMailFolder;

// The main window's folder pane and the commands for folders.
class FolderFeature final : public Feature {
public:
    explicit FolderFeature(Services& services);
    ~FolderFeature() override;

private:
    void New(TProperty&);
    void NewCommon(TProperty&);
    void Rename(TProperty&);
    void Delete(TProperty&);
    void MarkRead(TProperty&);
    void Empty(TProperty&);
    void Maintain(TProperty& job);
    void Move(TProperty& direction);

    bool HasAccount(NameId) const;
    bool CanRename(NameId) const;
    bool CanDelete(NameId) const;
    bool HasUnread(NameId) const;
    bool HasMessages(NameId) const;
    bool HasMessageBase(NameId) const;
    bool CanMove(NameId command) const;

    static const Command<FolderFeature> kCommands[];

    // Returns the selected folder unless an account's row is selected.
    TMailFolder* Folder() const;
    const TMailFolder* PaneRow() const;
    void PublishPaneSelection();
    void ShowSelectionInPane();
    void ShowMenu(QPoint place);

    Services& services_;
    QPointer<FolderPane> pane_;
    std::unique_ptr<FolderWork> work_;
    std::unique_ptr<CommandRunner<FolderFeature>> runner_;
    EventWatcher folderWatcher_, stateWatcher_;
};

}
