#pragma once

#include <QMainWindow>

#include "msglist/list/FolderViewCommands.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/Selection.h"

class QSplitter;
class QToolButton;

namespace mailer::msglist {

// A window of its own with one message list and a viewer below it. It deletes itself when it is closed.
class TMsgListViewer final : public QMainWindow {
public:
    explicit TMsgListViewer(MessageLists& lists);
    ~TMsgListViewer() override;

    TMessageListFrame& Frame() const { return *frame_; }
    // Shows the window. With `needsList`, the list is visible whatever the user last chose.
    void Open(bool needsList);

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void BuildStatusBar();
    void BorrowCommands();
    void RestorePlace();
    void StorePlace() const;
    void ShowList(bool isShown);
    void ShowState();
    void CloseIfFinished();
    void CloseSoon();

    void ToggleList(TProperty& isShown);
    void ChangeFolder(TProperty&);
    void Close(TProperty&);
    void RunInMainWindow(TProperty& command);
    void RunBorrowed(TProperty& command);
    void CreateMessage(TProperty&);
    bool CanRunInMainWindow(NameId command) const;
    static const Command<TMsgListViewer> kCommands[];

    Services& services_;
    Selection selection_;
    std::unique_ptr<TPropertyCollection> commands_, listCommands_, viewerCommands_;
    std::unique_ptr<MessageView> viewer_; // null without the viewer feature
    TMessageListFrame* frame_;
    QSplitter* splitter_;
    QWidget* listPane_;
    QToolButton *account_ = nullptr, *folder_ = nullptr, *filter_ = nullptr;
    QLabel* counters_ = nullptr;

    // What the list last showed, to notice when it is gone.
    std::weak_ptr<TMsgListHolder> filledHolder_;
    MessageId current_;
    MessageKey opened_ = 0;   // the message that the window was opened for
    bool isFinished_ = false; // It closes in a moment.

    ListWindow shared_;
    std::vector<Command<TMsgListViewer>> borrowed_;
    std::unique_ptr<CommandRunner<TMsgListViewer>> runner_, borrowedRunner_;
    std::unique_ptr<FolderViewCommands> folderCommands_;
    EventWatcher watcher_;
};

}
