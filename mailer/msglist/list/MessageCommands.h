#pragma once

#include <set>

#include "msglist/list/MessageListFrame.h"
#include "store/actions/MailActions.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/PresentCaptions.h"

namespace mailer::msglist {

// The commands that act on a frame's selected messages.
class MessageCommands final : private IDynamicItemProvider {
public:
    using Messages = std::vector<MessageId>;

    explicit MessageCommands(TMessageListFrame& frame);
    ~MessageCommands() override;

    void SetValues(const Messages& messages, const MessageValues& values);
    void ToggleFlag(const ListEntry& message, std::uint32_t flag);
    // Undeletes the messages that are marked as deleted, and deletes the others. `isConfirmed`: the user has
    // already been asked about them.
    void Delete(Messages messages, bool alternative, bool focusPrevious = false, bool isConfirmed = false);
    // Makes the selected messages replies to a message, or with none the starts of threads. Asks first.
    void Rethread(MessageId parent);
    // Moves or copies the messages that are not in the target already. In an Outbox, the user's own ones
    // become drafts, and those of others are sent if the user agrees.
    void Transfer(Messages messages, TMailFolder& target, bool move);
    void CopyLinks();
    void ShowMemoState(bool isShown) { frame_.Commands().SetBool("ViewMemoAuto"_id, isShown, &runner_); }
    // Runs the rule that has this hot key, if there is one.
    bool RunHotkeyRule(std::uint16_t key);

private:
    using MakeAction =
        std::function<Result<MailActions::Action>(TMailFolder&, std::span<const MessageNumber>)>;

    std::vector<DynamicItem> Items(NameId query) override;
    void Publish();
    void ReadListHeaders(MessageId message);
    // May wait, see TMessageListFrame::AwaitSelection. Read the command's value first, because the list
    // publishes its own values meanwhile. If the result is empty, this object may be gone.
    Messages Selected() const { return frame_.TakeSelected(); }
    void SetSelected(const MessageValues& values);
    // Runs one action for each folder of the messages; none if one of them cannot be made. Returns whether
    // they were started. `report` gets the number of changed messages of each folder.
    using ReportDone = std::function<void(std::uint32_t folder, std::size_t count)>;
    bool RunOnMessages(const Messages& messages, const MakeAction& make, const ReportDone& report = {});
    // Names the commands that delete after what they do in the folder.
    void ShowDeleteCaptions(const TMailFolder& folder);
    // Adds and removes the tags in which the two lists differ.
    void ChangeTags(const Messages& messages, const TTagList& before, const TTagList& after);
    void AskAndTransfer(const Messages& messages, bool move);
    // Returns the messages that the list shows as deleted.
    std::set<MessageId> FindDeleted(const Messages& messages) const;
    // The copies of messages in `deleted` are restored. Others are left out if they are deleted meanwhile.
    void TransferTo(Messages messages, const std::set<MessageId>& deleted, TMailFolder& target, bool move,
                    bool sends);
    bool IsInOutbox() const; // The published message.

    void Mark(TProperty& command);
    void SetPriority(TProperty& priority);
    void SetColour(TProperty& group);
    void SetFolderColour(TProperty& group);
    void ToggleTags(TProperty& tags);
    void EditTags(TProperty&);
    void DeleteSelected(TProperty& command);
    bool HasSelectedGroup() const;
    // Counts those that only a collapsed row represents.
    std::size_t CountHiddenUnread(const Messages& messages) const;
    // Asks before a deletion if the focus is in the viewer, which shows only one of several messages.
    bool ConfirmInViewer(std::size_t count) const;
    void MoveOrCopy(TProperty& isCopy);
    // Asks first if a message may have arrived already.
    void Release(const Messages& messages);
    void ReleaseOrHoldBack(TProperty& command);
    void Resend(TProperty&);
    void ThreadAction(TProperty& action);
    void MessageAction(TProperty& action);
    void Open(TProperty&);
    void PrintSetup(TProperty&);
    void Follow(TProperty&);
    void MailListAction(TProperty& command);
    void ToggleMemo(TProperty& isShown);
    void SaveAttachments(TProperty& command);

    bool HasSelection(NameId) const;
    bool CanMark(NameId) const;
    bool CanAnnotate(NameId) const;
    bool CanRelease(NameId) const;
    bool CanResend(NameId) const;
    bool HasCurrent(NameId) const;
    bool CanOpen(NameId) const;
    bool HasFolder(NameId) const;
    bool CanSaveAttachments(NameId) const;
    bool HasListHeader(NameId command) const;
    static const Command<MessageCommands> kCommands[];

    TMessageListFrame& frame_;
    Services& services_;
    Ref<const ListEntry> published_; // the message whose state the commands show
    std::vector<PropertyValue> publishedTags_;
    std::map<NameId, std::string> listLinks_; // of that message, by command
    CommandRunner<MessageCommands> runner_;
    PresentCaptions captions_;
    int linkCopies_ = 0;                      // Only the last run of CopyLinks uses the clipboard.
    QMetaObject::Connection clipboardChange_; // while it runs
    std::vector<EventWatcher> watchers_;
};

}
