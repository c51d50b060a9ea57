#pragma once

#include <QMainWindow>
#include <map>
#include <memory>
#include <set>

#include "core/AccountEvents.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MainWindow.h"

namespace mailer {

class Application;
class EmptyPane;
class MainStatusBar;
class PaneLayout;
class TUser;
struct LogLine;

// The main window's frame: menus and toolbars from the definitions, the status bar, and three panes that
// features fill with the folder tree, the message list and the viewer.
class TMailerForm final : public QMainWindow, public MainWindow, public IDynamicItemProvider {
    Q_OBJECT
public:
    explicit TMailerForm(Application& application);
    ~TMailerForm() override;

    // Builds the menus and shows the window at its last position. Call it after the features have started.
    void Open(bool minimised);

    // Closes the window even if its close button is set to minimise. Returns false if that was refused.
    bool Quit();

    QWidget& Widget() override { return *this; }
    void Activate() override;
    void StorePlace() const override;
    void ApplyPlace() override;
    void SetPane(Pane pane, QWidget* content) override;
    TPropertyCollection& Commands() override { return *commands_; }
    TPropertyCollection& ListCommands() override { return *listCommands_; }
    TPropertyCollection& ViewerCommands() override { return *viewerCommands_; }
    void ShowStatus(const QString& text) override;
    void ShowListCounters(int selected, int total, int shown) override;

    MainStatusBar& StatusBar() { return *statusBar_; }
    // Updates the status bar from the network jobs.
    void ShowConnections();
    // Removes an account's failed jobs from the status bar.
    void ForgetProblems(const TUser& account);

    std::vector<DynamicItem> Items(NameId query) override;

signals:
    // The user closed the window; its state is now in the settings.
    void Closed();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void ChangeMasterPassword(TProperty&);
    void ChooseMasterToken(TProperty&);
    void ChooseTheme(TProperty& theme);
    void Exit(TProperty&) { Quit(); }
    void ShowAbout(TProperty&);
    void ShowStatusBar(TProperty& shown);
    void ShowViewer(TProperty& shown);
    void SplitWindow(TProperty& mode);

    static constexpr Command<TMailerForm> kCommands[] = {
        {"About"_id, &TMailerForm::ShowAbout},
        {"ChangeMasterPassword"_id, &TMailerForm::ChangeMasterPassword},
        {"ChooseMasterToken"_id, &TMailerForm::ChooseMasterToken},
        {"ThemeSwitcher"_id, &TMailerForm::ChooseTheme},
        {"ViewMsgAuto"_id, &TMailerForm::ShowViewer},
        {"ViewStatusBar"_id, &TMailerForm::ShowStatusBar},
        {"WinSplitMode"_id, &TMailerForm::SplitWindow},
    };

    // A table of its own, so that it works while another command is running.
    static constexpr Command<TMailerForm> kExitCommand[] = {{"Exit"_id, &TMailerForm::Exit}};

    // Updates the title and the status bar from the selected folder.
    void ShowSelection();
    // Returns the last lines of the selected account's log.
    std::vector<LogLine> RecentLog() const;
    void ShowLastLogLine();
    void ShowRecentLog();
    void ShowProblems();
    void ShowAccountMenu(QPoint place);
    void RestorePlace();
    // Lets Tab pass from the folders to the list, and from there to the message.
    void OrderControls();

    Application& application_;
    std::unique_ptr<TPropertyCollection> commands_, listCommands_, viewerCommands_;
    std::unique_ptr<CommandRunner<TMailerForm>> runner_, exitRunner_;
    bool isOpen_ = false, isQuitting_ = false;
    EmptyPane *folders_, *list_, *viewer_;
    PaneLayout* panes_;
    MainStatusBar* statusBar_;
    // The error of the last failed job, by account and kind of job.
    std::map<std::pair<std::uint32_t, std::string_view>, std::string> problems_;
    std::set<std::uint32_t> ended_; // failed jobs that were already reported
    QString shownActivity_;         // What a running job last put into the status bar.
    std::uint32_t loggedAccount_ = 0;
    EventWatcher selectionWatcher_, folderWatcher_, logWatcher_;
};

}
