#pragma once

#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <optional>
#include <set>
#include <unordered_set>

#include "core/platform/Clock.h"
#include "msglist/model/HolderRegistry.h"
#include "msglist/model/ListRows.h"
#include "msglist/model/QuickFilter.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Notifier.h"
#include "ui/tree/TreeNodes.h"

namespace mailer {
struct Services;
class TXTreeView;
}

namespace mailer::msglist {

constexpr MessageId IdOf(MessageKey key) { return {FolderOf(key), NumberOf(key)}; }
constexpr MessageKey KeyOf(MessageId id) { return KeyOf(id.folder, id.number); }

enum class Move {
    Next,
    Previous,
    NextUnread,
    PreviousUnread,
    NextFlagged,
    PreviousFlagged,
    FirstUnread,
    LastUnread,
    FirstFlagged,
    LastFlagged,
    NextInColourGroup, // that of the focused message
    PreviousInColourGroup,
};

// Shows the messages of a holder in a tree view and keeps them current. A node's data is the identity of its
// row, which for a message is its key.
//
// Single changes are made in place. Anything else arranges the list again, for a large list on a worker
// thread; meanwhile the old rows stay, and afterwards selection, expansion and scroll position are the same.
class TXTMessages final : private IMsgListHolderListener, private ListRows::Watcher {
public:
    TXTMessages(TXTreeView& view, Services& services, TMLHolders& holders);
    ~TXTMessages();

    // Changes made during its lifetime cause a single rebuild.
    class Fill {
    public:
        explicit Fill(TXTMessages& model) : model_(model) { ++model_.fillDepth_; }
        Fill(const Fill&) = delete;
        ~Fill();

    private:
        TXTMessages& model_;
    };

    const TMLHolders::Holder& Holder() const { return holder_; }
    void SetHolder(TMLHolders::Holder holder, bool keepSelection = false);
    const ListShape& Shape() const { return shape_; }
    void SetShape(ListShape shape, bool expandAll);
    const FilterChain& GetQuickFilter() const { return filter_; }
    // Returns why the filter's condition could not be answered for some of the messages, which are not shown.
    std::optional<Error> GetFilterProblem() const {
        return unanswered_.messages.empty() ? std::nullopt : unanswered_.why;
    }
    const std::shared_ptr<const TextSource>& Texts() const { return texts_; }
    void SetQuickFilter(TXTMLFilter filter);
    void RemoveFilterModes(std::initializer_list<FilterMode> modes);
    void RemoveFiltersOfFolder();
    // Arranges the list again, for example because the day has changed.
    void Rebuild();

    // Whether the rows are not yet those of the present holder, shape and filter.
    bool IsBusy() const { return isBuilding_ || (holder_ && !holder_->IsFilled()); }
    // Whether the rows follow the filter that was set last. More may still come.
    bool IsFilterShown() const { return !isBuilding_ && !mustBuildAgain_ && !isRebuildPending_; }
    std::size_t GetAcceptedCount() const { return rows_ ? rows_->MessageCount() : 0; }
    std::size_t GetOfferedCount() const {
        return holder_ && !holder_->IsPartial() ? holder_->GetEntries().size() : 0;
    }

    // These return nothing if there is none. The pointers are valid until the list changes.
    std::optional<ListRows::Row> RowAt(TreeNode node) const;
    const ListEntry* EntryAt(TreeNode node) const;
    const ListEntry* GetFocusedMessage() const;
    const ListEntry* GetFirstSelectedMessage() const;
    // Returns the message of the row, or for a group the first one in it.
    const ListEntry* FirstEntryAt(TreeNode node) const;
    TreeNode NodeOf(std::uint64_t identity) const;

    // Returns the selected messages in list order, with those in selected groups and collapsed threads.
    // Messages that have come into such a row since it was selected are left out, because the user has not
    // seen them.
    std::vector<MessageId> GetSelectedMessages() const;
    // Whether messages that are not listed yet belong to the selection, which then covers all rows, a long
    // range or a group of a folder that is still being read. Or a filter that has just been set may take some
    // of the selected messages out of the list.
    bool IsSelectionChanging() const;
    // Returns only those whose own rows are selected.
    std::vector<MessageId> GetSelectedRows() const;
    // Returns all messages of the threads that contain a selected row. All mail of one sender or recipient is
    // no thread.
    std::vector<MessageId> CollectThreadMessages() const;

    // Returns whether a row got the focus. With `queue`, a move in a list that is still loading is made
    // later.
    bool GoTo(Move move, bool queue = false);
    // Selects one message. A reply is also expanded, because a collapsed row would represent those below it.
    void SelectMessage(TreeNode node);
    // Finds the message by its key, or else, in the background, by its Message-ID. If it is not found at
    // once, returns false and focuses it later. With `atStart`, the list is shown from its start even if the
    // message is further down.
    bool FocusMessage(MessageKey key, std::string messageId = {}, bool atStart = false);
    // Focuses a message that the user has asked for, now or later, even if the filter hides it.
    void RevealMessage(MessageKey key);
    // Whether the list is by date and at its start. What arrives comes into view there, even if it pushes the
    // focused message out of it.
    bool ShowsNewest() const;
    // Returns the focused message, or else the one that will be as soon as it is listed; 0 if there is none.
    MessageKey GetExpectedFocus() const;

    // Notes that the messages are being deleted or moved away, hides them, and selects the nearest other one.
    // So a repeated command reaches the next message, however long the action takes, and no row moves under
    // the pointer when it ends.
    void MarkLeaving(const std::vector<MessageId>& messages, bool focusPrevious);
    // Hides messages that are being deleted or moved away from another list. The user may be about to use
    // those that are selected here, so they stay until they are gone.
    void HideLeaving(const std::vector<MessageId>& messages);
    bool IsLeaving(MessageId message) const { return leaving_.contains(KeyOf(message)); }
    // For messages that are not leaving any more. Those that have stayed are selected again if the user has
    // not gone on meanwhile.
    void TakeBack(const std::vector<MessageId>& messages);
    // Whether the focused message was only selected because others have left or are leaving.
    bool IsFocusPassedOn() const;
    // Whether the same is true, and the others may still come back.
    bool IsFocusProvisional() const;
    // Notes that a command of this window, such as a rule's hot key, may move the messages away. For some
    // seconds their removal selects the next message, like that of deleted ones.
    void ExpectRemoval(const std::vector<MessageId>& messages);

    // Rows, messages, counts or the load state have changed.
    Notifier<> changed;
    // Something other than this window's commands has removed the focused message. Nothing is focused now.
    Notifier<MessageId> focusTaken;
    bool IsFocusTaken() const { return taken_ != 0; } // until it has been notified
    Notifier<> filterChanged;

private:
    struct Build;
    struct KeptState;
    // A selected range by the identities of its first and last row. At an end of the list they are 0.
    using SelectedRange = std::pair<std::uint64_t, std::uint64_t>;
    // What MarkLeaving has done to the selection.
    struct PassedOn {
        std::set<MessageKey> left;
        MessageKey next = 0;    // focused in their place; 0 if there was none
        QPointer<QWidget> keys; // where the user typed then
        platform::SteadyTime since = {};
        bool hasReturned = false; // `next` is one of those that have left
    };
    struct FocusRequest {
        std::optional<Move> move = {};
        MessageKey key = 0;
        std::string messageId = {};
        // The request is dropped once the user selects another message than this; 0 means none.
        MessageKey focusedBefore = 0;
        bool isRevealed = false; // See RevealMessage.
        bool atStart = false;    // See FocusMessage.
    };

    void MessagesChanged(TMsgListHolder& holder, const ListChange& change) override;
    void ListReloaded(TMsgListHolder& holder) override;
    void LoadStateChanged(TMsgListHolder& holder) override;
    void RowPlaced(ListRows::RowId row, ListRows::RowId next) override;
    void RowRemoved(ListRows::RowId row) override;

    bool MayShowPart() const;
    void CatchUp();
    void StartBuild(bool keepFocusedMessage);
    void FinishBuild(Build& build);
    void Show(Build& build);
    KeptState KeepSelection(const ListRows& next) const;
    void RestoreSelection(const KeptState& state);
    std::vector<SelectedRange> FindLongRanges() const;
    void SelectRanges(const std::vector<SelectedRange>& ranges, MessageKey newest);
    void Synchronise(const std::vector<MessageKey>& keys);
    void Offer(Entries candidates);
    void Insert(const Entries& accepted);
    const filters::SourceContext& ConditionContext() const;
    void Changed();

    // Whether the user waits for the next message after this one is gone.
    bool IsRemovalExpected(MessageKey key) const;
    // Whether all messages that the row represents are leaving.
    bool IsRowLeaving(TreeNode row) const;
    void PassFocusOver(const std::vector<MessageId>& messages, bool focusPrevious);
    void PassFocusOn(TreeNode next, const std::vector<MessageId>& leaving);
    void NotePassedOn(MessageKey next, const std::vector<MessageId>& leaving);
    // Updates the rows of messages that are leaving now, or not any more.
    void ShowOrHide(const std::vector<MessageId>& messages);
    void UnmarkLeaving(const std::vector<MessageId>& messages);
    void SelectReturned(const std::vector<MessageKey>& keys);
    void LeaveFocusUnselected(MessageKey taken);
    // Returns the selected row that stands for this message, which is in its group or collapsed thread.
    TreeNode SelectedRowAbove(TreeNode node) const;
    void ForgetSeenNewcomers();
    bool FocusListed(MessageKey key, bool atStart = false);
    MessageKey FocusedKey() const; // 0 if no message is focused and selected
    // Call this after the list itself has moved the focus, before the tree view reports it.
    void FocusPassed(MessageKey from);
    // Drops what would take the focus from a message that the user has chosen.
    void NoteUsersChoice();
    void RunFocusRequest();
    void SeekMessageId();
    void FollowFocusedMessage(const TMsgListHolder& holder);
    void ScrollUnreadIntoView(const std::set<MessageKey>* among);
    bool IsInView(TreeNode node) const;
    // Call this after the list itself may have moved the focused message out of view.
    void NoteUnseen();
    // A click with Ctrl does not add to a selection that NoteUnseen has found out of view. The next command
    // would also reach a message that the user does not see.
    void LeaveOutUnseen();
    void Collect(TreeNode top, std::vector<MessageId>& messages) const;

    TXTreeView& view_;
    TXTVNodes& nodes_;
    Services& services_;
    TMLHolders& holders_;
    TMLHolders::Holder holder_;
    const std::shared_ptr<const TextSource> texts_;
    ListShape shape_;
    bool expandAll_ = false, rowsExpandAll_ = false; // wanted, and as the rows were made
    FilterChain filter_;
    bool isFilterNew_ = false; // Until it has read all texts, the rows from before it are shown.
    Unanswered unanswered_;    // by the filter
    std::unique_ptr<ListRows> rows_;
    // The newest message of the folder if the rows are only a part of it, because it is still being read.
    MessageKey newestOfPart_ = 0;

    // Replaced whenever results from worker threads become obsolete.
    std::shared_ptr<std::stop_source> generation_ = std::make_shared<std::stop_source>();
    int fillDepth_ = 0;
    bool isRebuildPending_ = false, isBuilding_ = false, mustBuildAgain_ = false;
    std::vector<MessageKey> changedDuringBuild_;

    std::optional<FocusRequest> focusRequest_;
    bool isSeeking_ = false;
    std::unordered_set<MessageKey> leaving_; // Looked up for each row that a key passes over.
    std::set<MessageKey> arrived_;
    std::multiset<MessageKey> expectedRemovals_;
    MessageKey taken_ = 0; // to be reported by focusTaken
    std::optional<PassedOn> passedOn_;
    std::vector<MessageKey> returning_; // to be selected again as soon as they are listed
    MessageKey leavingFocus_ = 0;       // the focused message, if there is none to go on to while it leaves
    std::set<MessageKey> newcomers_;    // See GetSelectedMessages.
    MessageKey unseen_ = 0;             // See NoteUnseen. 0 once the user has scrolled to it.
    // The top row to which ScrollUnreadIntoView has moved a list from its start. Until the user scrolls, the
    // list still counts as being there.
    int unreadTop_ = 0;
    QTimer arrivalTimer_;
};

}
