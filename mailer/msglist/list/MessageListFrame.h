#pragma once

#include <QPointer>
#include <QWidget>
#include <map>

#include "msglist/list/ListView.h"
#include "ui/definitions/Identifiers.h"

class QLabel;
class QMenu;
class QStackedWidget;

namespace mailer {
class MessageView;
class Selection;
class TPropertyCollection;
}

namespace mailer::msglist {

class InfoPage;
class ListInput;
class ListTabs;
class MessageCommands;
class MessageLists;
class QuickSearch;
class Reading;
class ViewCommands;

// The window that a frame is part of.
enum class ListRole { MainWindow, ListWindow, Finder };

// A message list with its tabs and quick search. It shows the folder of its window's Selection, publishes the
// selected messages there, and carries out the list's commands of the window's "MsgCtl" collection. The
// window must bind the layouts that name its controls: "XMLV", "MLVTabs" and "eSearch".
class TMessageListFrame final : public QWidget {
public:
    // The arguments must outlive the frame.
    TMessageListFrame(MessageLists& lists, ListRole role, Selection& selection,
                      TPropertyCollection& commands);
    ~TMessageListFrame() override;

    // The viewer and its instance of "ViewFrame" must outlive the frame.
    void SetViewer(MessageView& viewer, TPropertyCollection& commands);
    // Shows a list that is not a folder's, until the next folder is selected.
    void SetSource(TMLHolders::Holder holder);
    // Focuses the message, after switching to its folder if this list does not have it.
    void SelectMessage(MessageId message, bool inOwnFolder = false);
    // Saves the view mode and finishes with the message that was being read.
    void Closing(bool mayAsk);
    // Takes over changed fonts, colours, tags and date formats.
    void Redisplay();

    // Called when there is no unread message in that direction. By default the frame beeps.
    std::function<void(Move)> onNoUnread;
    // The counts, the selection or the current message has changed.
    Notifier<> stateChanged;

    MessageLists& Lists() const { return lists_; }
    Services& GetServices() const { return services_; }
    ListRole Role() const { return role_; }
    Selection& GetSelection() const { return selection_; }
    TPropertyCollection& Commands() const { return commands_; }
    MessageView* Viewer() const { return viewer_; }
    TPropertyCollection* ViewerCommands() const { return viewerCommands_; }
    TXTreeView& Tree() const { return *tree_; }
    TXTMessages& Model() const { return *model_; }
    ListView& View() const { return *view_; }
    ListTabs& Tabs() const { return *tabs_; }
    QuickSearch& Search() const { return *search_; }
    Reading& GetReading() const { return *reading_; }
    MessageCommands& Actions() const { return *messageCommands_; }

    // Returns the selected folder, or else that of the current message. May be null.
    TMailFolder* GetFolder() const;
    MessageId CurrentMessage() const;
    // Call this before a command uses the selection. While the folder is still being read, all of its
    // messages can be selected although only some are listed; then this waits for the others, with a progress
    // window after a second. Returns false if the user cancels that or the list closes.
    bool AwaitSelection();
    // Returns the selected messages after AwaitSelection(), or none if that fails.
    std::vector<MessageId> TakeSelected();
    // Likewise, but without the hidden messages of collapsed conversations.
    std::vector<MessageId> TakeAnswered();
    struct Counters {
        int selected, total, shown;
    };
    Counters GetCounters() const;
    // Returns null if the message is gone.
    Ref<TMailMessage> ReadMessage(MessageId message) const;

    // Shows the selected folder, with the focus on the message that was read there last.
    void FollowSelection();
    // Shows a holder in place of the source's; null returns to the source.
    void ShowHolder(TMLHolders::Holder holder);
    // Returns false while a tab shows other folders, so that the tab "All" has another list.
    bool ShowsSource() const;
    void ShowInformation();
    bool BrowsesDeleted() const { return browsesDeleted_; }
    void SetBrowseDeleted(bool isOn);
    // Adds a filter for messages that are like this one in the column. Returns false if there is none for it.
    bool ShowOnlyLike(MessageId message, int column);
    // Moves the focus for a command of the user. Returns false if there is no such message.
    bool MoveTo(Move move);
    // Ends a quick search that hides unread messages, if there are no others in the folder.
    void MoveToUnread(Move move);
    // After a command has shown a message, the next key is meant for that and not for a folder.
    void TakeKeysFromFolders();
    // Runs a command of the collection, if it is offered.
    void Fire(NameId command, std::int64_t value = 0) const;
    QMenu* PopupMenu(NameId layout) const;

protected:
    bool focusNextPrevChild(bool next) override;

private:
    void BuildControls();
    TMLHolders::Holder SourceHolder() const;
    void ModelChanged();
    // Shows in the status bar where the message is now that something else has moved or deleted.
    void ReportTaken(MessageId message);
    // Returns the number of selected messages, which may be more than the rows.
    std::size_t CountSelected() const;
    void PublishSelection();
    void ScheduleMidnight();

    MessageLists& lists_;
    Services& services_;
    const ListRole role_;
    Selection& selection_;
    TPropertyCollection& commands_;
    MessageView* viewer_ = nullptr;
    TPropertyCollection* viewerCommands_ = nullptr;
    TMLHolders::Holder source_; // null while the source is the selected folder
    bool browsesDeleted_ = false;
    std::map<std::uint32_t, bool> wasLeftAtStart_; // by folder: its newest messages were in view

    TXTreeView* tree_;
    TMsgListColumns* columns_ = nullptr;
    QStackedWidget* pages_ = nullptr;
    InfoPage* infoPage_ = nullptr;
    QWidget* errorBar_ = nullptr;
    QLabel* errorText_ = nullptr;
    QTimer midnight_;
    std::chrono::sys_seconds nextMidnight_{};

    std::unique_ptr<TXTMessages> model_;
    std::unique_ptr<ListView> view_;
    std::unique_ptr<ListTabs> tabs_;
    std::unique_ptr<QuickSearch> search_;
    std::unique_ptr<Reading> reading_;
    std::unique_ptr<ViewCommands> viewCommands_;
    std::unique_ptr<MessageCommands> messageCommands_;
    std::unique_ptr<ListInput> input_;
    std::vector<EventWatcher> watchers_;
};

}
