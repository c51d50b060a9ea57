#pragma once

#include <QMainWindow>
#include <memory>

#include "core/AccountEvents.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"

class QMenu;

namespace mailer {

class Application;
class EmptyPane;
class MainStatusBar;
class PaneLayout;

// The main window: menus and toolbars from the definitions, and between them the folders, the message list
// and the viewer.
class TMailerForm final : public QMainWindow, public IDynamicItemProvider {
    Q_OBJECT
public:
    // Makes everything; Open() shows it where it was last.
    explicit TMailerForm(Application& application);
    ~TMailerForm() override;

    void Open(bool minimised);
    // Brings the window to the front, from wherever it is.
    void Activate();

    // The panes; whoever fills one gives it a widget under the names that the definitions link menus and keys
    // to ("xtFolders", "XMLV"), and has the menus built again: Controller().RequestRebuild().
    EmptyPane& FoldersPane() { return *folders_; }
    EmptyPane& ListPane() { return *list_; }
    EmptyPane& ViewerPane() { return *viewer_; }
    MainStatusBar& StatusBar() { return *statusBar_; }

    // The commands of the window itself, of its message list and of its viewer, as its menus show them. Who
    // carries out those of a pane puts a CommandRunner on its collection.
    TPropertyCollection& Commands() { return *commands_; }
    TPropertyCollection& ListCommands() { return *listCommands_; }
    TPropertyCollection& ViewerCommands() { return *viewerCommands_; }
    static std::vector<NameId> CommandIds() { return IdsOf(kCommands); }

    // Jobs came, went or got on.
    void ShowConnections();

    std::vector<DynamicItem> Items(NameId query) override;

signals:
    // The user is done; everything that the window keeps is in the settings.
    void Closed();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void ChangeMasterPassword(TProperty&);
    void ChooseTheme(TProperty& theme);
    void Quit(TProperty&);
    void ShowAbout(TProperty&);
    void ShowStatusBar(TProperty& shown);
    void ShowViewer(TProperty& shown);
    void SplitWindow(TProperty& mode);

    static constexpr Command<TMailerForm> kCommands[] = {
        {"About"_id, &TMailerForm::ShowAbout},
        {"ChangeMasterPassword"_id, &TMailerForm::ChangeMasterPassword},
        {"Exit"_id, &TMailerForm::Quit},
        {"ThemeSwitcher"_id, &TMailerForm::ChooseTheme},
        {"ViewMsgAuto"_id, &TMailerForm::ShowViewer},
        {"ViewStatusBar"_id, &TMailerForm::ShowStatusBar},
        {"WinSplitMode"_id, &TMailerForm::SplitWindow},
    };

    void RestorePlace();
    void StorePlace() const;

    Application& application_;
    std::unique_ptr<TPropertyCollection> commands_, listCommands_, viewerCommands_;
    std::unique_ptr<CommandRunner<TMailerForm>> runner_;
    EmptyPane *folders_, *list_, *viewer_;
    PaneLayout* panes_;
    MainStatusBar* statusBar_;
    EventWatcher events_;
};

}
