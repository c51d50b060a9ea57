#pragma once

#include <QPointer>
#include <QTimer>

#include "msglist/model/HolderRegistry.h"
#include "ui/definitions/Identifiers.h"
#include "ui/shell/AnsweredMessages.h"
#include "ui/shell/Feature.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Services.h"
#include "ui/shell/TagWindows.h"

namespace mailer::msglist {

class FolderViewCommands;
class TMessageListFrame;
class TMsgListViewer;
class TMsgMemoEditor;
enum class Move;

// The feature that puts the message list into the main window and knows all other lists. Through
// Services::interfaces it provides itself, TMLHolders, ListWindows, TagWindows, AnsweredMessages,
// MessageSaver and MessageNavigator.
class MessageLists final : public Feature,
                           public MessageNavigator,
                           public MessageSaver,
                           public TagWindows,
                           public AnsweredMessages {
public:
    explicit MessageLists(Services& services);
    ~MessageLists() override;
    void Begin() override;
    void StopThreads() override;

    void ShowMessage(MessageId message) override;
    void OpenMessage(MessageId message) override;
    void OpenByMessageId(std::string_view messageId) override;
    void OpenMessageFile(const std::filesystem::path& path) override;

    void SaveAsFile(const std::vector<MessageId>& messages, QWidget* owner) override;

    std::vector<MessageId> AwaitAnswered(const Selection& selection) override;
    void RunAnswer(const Selection& selection, const std::function<bool()>& answer) override;

    bool EditTags(std::string& tags, const QString& caption, QWidget* owner) override;

    // These open a list in a window of its own, with the focus on the message if one is given.
    void OpenListWindow(const TMailFolder& folder, MessageId message = {});
    void OpenListWindowForHolder(TMLHolders::Holder holder, MessageId message = {});

    // Tells every list that something which it shows was changed in a dialog.
    enum class Update {
        Look,      // fonts, colour groups or tag labels
        ViewModes, // Unsaved changes of the lists are lost.
        Tabs,
    };
    void UpdateAllMessageLists(Update what);

    // Runs a command of the main window, for the given folder if there is one. The main window stays as it
    // is.
    void RunMainCommand(NameId command, const TMailFolder* folder, std::int64_t value = 0);

    // The memo window follows the current message of the list that was last active.
    void ShowMemoWindow(bool isShown);

    Services& GetServices() const { return services_; }
    TMLHolders& Holders() { return holders_; }
    TMessageListFrame& MainFrame() const { return *main_; }
    const std::vector<TMessageListFrame*>& Frames() const { return frames_; }
    // Returns the lists of the main window and the finders, the most recently active one last.
    std::vector<TMessageListFrame*> ListsBehindMessages() const;

    // A list in another window than the main one is complete.
    Notifier<TMessageListFrame&> frameCreated;

    // For TMessageListFrame.
    void Add(TMessageListFrame& frame);
    void Remove(TMessageListFrame& frame);
    void FrameActivated(TMessageListFrame& frame);
    // The user has marked these as unread in one of the lists.
    void KeepUnread(const std::vector<MessageId>& messages);
    // One of the lists is deleting these or moving them away.
    void HideLeaving(const std::vector<MessageId>& messages);
    void UpdateMemoWindow();

private:
    TMsgListViewer& CreateWindow();
    void ShowCounters();
    void GoToUnreadFolder(Move move);

    Services& services_;
    TMLHolders holders_;
    QTimer sweepTimer_;
    std::vector<TMessageListFrame*> frames_; // the most recently active one first
    TMessageListFrame* main_ = nullptr;
    std::unique_ptr<FolderViewCommands> folderCommands_;
    std::unique_ptr<TMsgMemoEditor> memo_;
    ListWindows listWindows_;
    std::vector<QPointer<TMsgListViewer>> windows_;
    EventWatcher mainWatcher_;
    std::vector<Interfaces::Offer> offers_;
};

}
