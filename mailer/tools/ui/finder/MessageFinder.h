#pragma once

#include <QMainWindow>

#include "tools/ui/finder/FinderWindows.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/MessageCommands.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/Selection.h"

class QLabel;
class QProgressBar;
class QSplitter;
class QTabWidget;
class QToolButton;

namespace mailer::msglist {
class TMessageListFrame;
}

namespace mailer::tools {

class SearchForm;

// The window in which the user states a search, runs it, and works with the found messages.
class TMessageFinder final : public QMainWindow {
public:
    TMessageFinder(FinderWindows& all, const TMailFolder* folder);
    ~TMessageFinder() override;

    // Returns false if a search is running and the user wants it to go on.
    bool StopSearch(bool mayAsk);
    // Returns the account's stored searches, the latest first.
    std::vector<std::string> GetSearchHistory() const;

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    void RestorePlace();
    void StorePlace() const;
    QWidget* BuildResultsPage();
    void BuildStatusBar();
    void StartSearch();
    void ShowSearchState();
    void ShowCounters();
    void ShowMode();
    bool IsSearching() const { return results_ && results_->GetState().isRunning; }

    void Start(TProperty&) { StartSearch(); }
    void Stop(TProperty&) { StopSearch(true); }
    void Close(TProperty&);
    void ShowHelp(TProperty&);
    void SaveAsFolder(TProperty&);
    void SwitchMode(TProperty& command);
    void RestoreSearch(TProperty& item);
    void CheckFolders(TProperty& command);
    bool IsEnabled(NameId command) const;
    static const Command<TMessageFinder> kCommands[];

    FinderWindows& all_;
    Services& services_;
    const Ref<TUser> account_; // whose histories it uses
    Selection selection_;
    const std::unique_ptr<TPropertyCollection> commands_, listCommands_, viewerCommands_;
    std::unique_ptr<MessageView> viewer_; // null without the viewer feature
    std::shared_ptr<TMsgFinderHolder> results_;
    std::string narrowedBy_; // See SearchForm::GetNarrowingBoxes.
    QTabWidget* book_;
    SearchForm* form_;
    msglist::TMessageListFrame* frame_;
    QSplitter* splitter_;
    QLabel *problems_, *status_, *found_, *counters_;
    QProgressBar* bar_;
    QToolButton* filter_;
    ListWindow shared_;
    MessageCommands resultCommands_;
    CommandRunner<TMessageFinder> runner_;
    EventWatcher watcher_;
};

}
