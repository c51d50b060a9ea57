// The part of TXTMessages that moves the focus and collects the selected messages.

#include <QApplication>

#include "msglist/list/MessageListModel.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

constexpr struct MoveRule {
    Move move;
    bool backwards;
    bool fromEnd;           // starts at the first or last row instead of the focused one
    std::uint32_t flag = 0; // Read: a message without it; any other: a message with it
    bool sameColour = false;
} kMoves[] = {
    {Move::Next, false, false},
    {Move::Previous, true, false},
    {Move::NextUnread, false, false, MessageFlag::Read},
    {Move::PreviousUnread, true, false, MessageFlag::Read},
    {Move::NextFlagged, false, false, MessageFlag::Flagged},
    {Move::PreviousFlagged, true, false, MessageFlag::Flagged},
    {Move::FirstUnread, false, true, MessageFlag::Read},
    {Move::LastUnread, true, true, MessageFlag::Read},
    {Move::FirstFlagged, false, true, MessageFlag::Flagged},
    {Move::LastFlagged, true, true, MessageFlag::Flagged},
    {.move = Move::NextInColourGroup, .backwards = false, .fromEnd = false, .sameColour = true},
    {.move = Move::PreviousInColourGroup, .backwards = true, .fromEnd = false, .sameColour = true},
};

// Returns the node that follows everything below `node`.
TreeNode NextOutside(const TXTVNodes& nodes, TreeNode node) {
    while (node && !nodes.GetNextSibling(node)) node = nodes.GetParent(node);
    return nodes.GetNextSibling(node);
}

}

const ListEntry* TXTMessages::GetFocusedMessage() const {
    return nodes_.IsSelected(nodes_.GetFocused()) ? EntryAt(nodes_.GetFocused()) : nullptr;
}

const ListEntry* TXTMessages::GetFirstSelectedMessage() const {
    if (const ListEntry* focused = GetFocusedMessage()) return focused;
    for (const TreeNode node : nodes_.GetSelected())
        if (const ListEntry* entry = EntryAt(node)) return entry;
    return nullptr;
}

void TXTMessages::Collect(TreeNode top, std::vector<MessageId>& messages) const {
    for (TreeNode node = top, end = NextOutside(nodes_, top); node != end; node = nodes_.NextInTree(node))
        if (!nodes_.IsFullRow(node)) messages.push_back(IdOf(nodes_.GetData(node).Key()));
}

TreeNode TXTMessages::SelectedRowAbove(TreeNode node) const {
    for (TreeNode above = nodes_.GetParent(node); above; above = nodes_.GetParent(above))
        if (nodes_.IsSelected(above) && (nodes_.IsFullRow(above) || !nodes_.IsExpanded(above))) return above;
    return kNoNode;
}

void TXTMessages::ForgetSeenNewcomers() {
    std::erase_if(newcomers_, [this](MessageKey key) { return !SelectedRowAbove(NodeOf(key)); });
}

std::vector<MessageId> TXTMessages::GetSelectedMessages() const {
    std::vector<MessageId> messages;
    const TreeNode focused = nodes_.GetFocused();
    const bool isSingle = nodes_.SelectedCount() == 1 && nodes_.IsSelected(focused);
    for (TreeNode node = isSingle ? focused : nodes_.NextInTree(kNoNode);
         node && nodes_.SelectedCount() > 0;) {
        const bool isSelected = nodes_.IsSelected(node);
        if (isSelected &&
            (nodes_.IsFullRow(node) || (nodes_.HasChildren(node) && !nodes_.IsExpanded(node)))) {
            Collect(node, messages);
            node = NextOutside(nodes_, node);
        } else {
            if (isSelected) messages.push_back(IdOf(nodes_.GetData(node).Key()));
            node = nodes_.NextInTree(node);
        }
        if (isSingle) break;
    }
    if (!newcomers_.empty())
        std::erase_if(messages, [this](MessageId message) {
            const MessageKey key = KeyOf(message);
            return newcomers_.contains(key) && !nodes_.IsSelected(NodeOf(key));
        });
    return messages;
}

bool TXTMessages::IsSelectionChanging() const {
    if (isFilterNew_ && GetSelectedMessages().size() > 1) return true;
    return newestOfPart_ != 0 &&
           (!FindLongRanges().empty() || std::ranges::any_of(nodes_.GetSelected(), [this](TreeNode node) {
               return nodes_.IsFullRow(node);
           }));
}

std::vector<MessageId> TXTMessages::GetSelectedRows() const {
    std::vector<MessageId> messages;
    for (const TreeNode node : nodes_.GetSelected())
        if (!nodes_.IsFullRow(node)) messages.push_back(IdOf(nodes_.GetData(node).Key()));
    return messages;
}

std::vector<MessageId> TXTMessages::CollectThreadMessages() const {
    const Threading threading = rows_ ? rows_->Shape().threading : Threading::Flat;
    if (threading == Threading::Sender || threading == Threading::Recipient) {
        // A message that heads a group stands only for itself.
        std::vector<MessageId> rows = GetSelectedRows();
        return rows.size() == nodes_.SelectedCount() ? rows : GetSelectedMessages();
    }
    std::vector<MessageId> messages;
    const int topLevel = rows_ && rows_->Shape().groupByDate ? 2 : 1;
    TreeNode top = kNoNode;
    for (TreeNode node = nodes_.NextInTree(kNoNode); node;) {
        if (nodes_.GetLevel(node) <= topLevel) top = node;
        const bool isSelected = nodes_.IsSelected(node);
        if (isSelected) Collect(top, messages);
        node = isSelected ? NextOutside(nodes_, top) : nodes_.NextInTree(node);
    }
    return messages;
}

bool TXTMessages::GoTo(Move move, bool queue) {
    if (queue && IsBusy()) {
        focusRequest_ = FocusRequest{.move = move, .focusedBefore = FocusedKey()};
        return false;
    }
    const MoveRule& rule = *std::ranges::find(kMoves, move, &MoveRule::move);
    const TreeNode focused = nodes_.GetFocused(), start = rule.fromEnd ? kNoNode : focused;
    // The row after a message that was taken away has the focus, but has not been visited.
    const bool isNew = focused && nodes_.SelectedCount() == 0 && !rule.backwards;
    const auto isLeaving = [this](TreeNode node) { return leaving_.contains(nodes_.GetData(node).Key()); };
    TreeNode found = kNoNode;
    if (rule.flag == 0 && !rule.sameColour) {
        found = rule.backwards ? nodes_.PrevInTree(focused) : isNew ? focused : nodes_.NextInTree(focused);
        while (nodes_.IsFullRow(found) || isLeaving(found))
            found = rule.backwards ? nodes_.PrevInTree(found) : nodes_.NextInTree(found);
    } else {
        const std::int32_t colour = EntryAt(focused) ? EntryAt(focused)->colour : 0;
        found = nodes_.SearchRows(start, rule.backwards, !isNew, [&](TreeNode node) {
            const ListEntry* entry = EntryAt(node);
            if (!entry || (node == start && !isNew) || isLeaving(node)) return false;
            return rule.sameColour ? entry->colour == colour
                                   : entry->Is(rule.flag) == (rule.flag != MessageFlag::Read);
        });
    }
    if (!found) return false;
    focusRequest_.reset();
    SelectMessage(found);
    view_.FocusItemNow();
    return true;
}

void TXTMessages::SelectMessage(TreeNode node) {
    if (EntryAt(nodes_.GetParent(node))) nodes_.Expand(node);
    view_.SelectNode(node);
}

bool TXTMessages::FocusMessage(MessageKey key, std::string messageId, bool atStart) {
    if (FocusListed(key, atStart)) return true;
    focusRequest_ = FocusRequest{
        .key = key, .messageId = std::move(messageId), .focusedBefore = FocusedKey(), .atStart = atStart};
    if (!IsBusy()) SeekMessageId();
    return false;
}

void TXTMessages::RevealMessage(MessageKey key) {
    if (FocusMessage(key)) return;
    focusRequest_->isRevealed = true;
    if (!IsBusy() && holder_ && holder_->Find(key)) CatchUp();
}

bool TXTMessages::FocusListed(MessageKey key, bool atStart) {
    const TreeNode node = NodeOf(key);
    if (!node) return false;
    focusRequest_.reset();
    SelectMessage(node);
    if (atStart) {
        view_.ScrollToRow(0);
        NoteUnseen();
    }
    ScrollUnreadIntoView(nullptr);
    view_.FocusItemNow();
    return true;
}

MessageKey TXTMessages::FocusedKey() const {
    const ListEntry* focused = GetFocusedMessage();
    return focused ? focused->Key() : 0;
}

MessageKey TXTMessages::GetExpectedFocus() const {
    const MessageKey focused = FocusedKey();
    return focused == 0 && focusRequest_ ? focusRequest_->key : focused;
}

void TXTMessages::FocusPassed(MessageKey from) {
    if (focusRequest_ && focusRequest_->focusedBefore == from) focusRequest_->focusedBefore = FocusedKey();
}

void TXTMessages::NoteUsersChoice() {
    const MessageKey focused = FocusedKey();
    if (focused == 0 || leaving_.contains(focused)) return;
    if (focusRequest_ && focusRequest_->focusedBefore != focused) focusRequest_.reset();
    if (passedOn_ && passedOn_->next != focused) passedOn_.reset();
}

void TXTMessages::RunFocusRequest() {
    NoteUsersChoice();
    if (!focusRequest_) return;
    if (IsBusy()) {
        // The first rows of a large folder include the message. Focused later, it would move them.
        if (!focusRequest_->move) FocusListed(focusRequest_->key, focusRequest_->atStart);
        return;
    }
    const std::optional<FocusRequest> request = std::exchange(focusRequest_, std::nullopt);
    if (request->move) {
        GoTo(*request->move);
    } else if (FocusListed(request->key, request->atStart)) {
        return;
    } else if (request->isRevealed && holder_ && holder_->Find(request->key)) {
        focusRequest_ = request;
        CatchUp(); // lists it in spite of the filter
    } else if (!GetFocusedMessage()) {
        // The message may be on its way from the store, but it must not take the focus from the user's
        // choice.
        focusRequest_ = request;
        SeekMessageId();
    }
}

// Looks for the requested Message-ID among the messages of the holder.
void TXTMessages::SeekMessageId() {
    if (!holder_ || isSeeking_ || BareMessageId(focusRequest_->messageId).empty()) return;
    isSeeking_ = true;
    const auto found = std::make_shared<MessageKey>();
    holders_.StartFillThread(
        [found, texts = texts_, entries = holder_->GetEntries(), id = focusRequest_->messageId](
            std::stop_token stop) { *found = FindMessageId(*texts, entries, id, stop); },
        [this, found, id = focusRequest_->messageId, current = std::weak_ptr(generation_)] {
            if (current.expired()) return;
            isSeeking_ = false;
            if (!focusRequest_ || focusRequest_->messageId != id) return;
            focusRequest_->messageId.clear();
            if (!GetFocusedMessage()) FocusListed(*found, focusRequest_->atStart);
        });
}

// Scrolls towards the newest unread rows near the focused one, which stays in view.
void TXTMessages::ScrollUnreadIntoView(const std::set<MessageKey>* among) {
    const int focused = nodes_.NodeToRow(nodes_.GetFocused()), top = view_.TopRow(),
              fitting = view_.VisibleRows();
    if (focused < top || focused >= top + fitting) return;
    struct Side {
        std::uint32_t newest = 0;
        int farthest = 0;
    } above, below;
    for (int distance = 1; distance < fitting - 1; ++distance)
        for (Side* side : {&above, &below}) {
            const std::optional<ListRows::Row> row =
                RowAt(nodes_.RowToNode(focused + (side == &above ? -distance : distance)));
            if (row && row->entry && row->unread > 0 && (!among || among->contains(row->entry->Key())))
                *side = {std::max(side->newest, row->latest[0]), distance};
        }
    const bool wasAtStart = ShowsNewest();
    if (above.newest > below.newest)
        view_.ScrollToRow(std::min(top, focused - above.farthest));
    else if (below.farthest > 0)
        view_.ScrollToRow(std::max(top, focused + below.farthest + 1 - fitting));
    if (wasAtStart) unreadTop_ = view_.TopRow();
}

bool TXTMessages::IsInView(TreeNode node) const {
    const int row = nodes_.NodeToRow(node), top = view_.TopRow();
    return row >= top && row < top + view_.VisibleRows();
}

void TXTMessages::NoteUnseen() {
    if (!IsInView(nodes_.GetFocused())) unseen_ = FocusedKey();
}

void TXTMessages::LeaveOutUnseen() {
    const TreeNode focused = nodes_.GetFocused();
    if (unseen_ == 0 || nodes_.GetData(focused).Key() == unseen_) return;
    unseen_ = 0;
    // With Shift, the selection begins there.
    if (QGuiApplication::keyboardModifiers() & Qt::ShiftModifier) return;
    const auto isSeen = [&](TreeNode node) { return node != focused && IsInView(node); };
    if (nodes_.SelectedCount() > 1 && nodes_.IsSelected(focused) &&
        std::ranges::none_of(nodes_.GetSelected(), isSeen))
        nodes_.SelectNode(focused);
}

bool TXTMessages::ShowsNewest() const {
    const int top = view_.TopRow();
    return (top == 0 || top == unreadTop_) && !shape_.sortKeys.empty() &&
           IsDateColumn(shape_.sortKeys.front());
}

void TXTMessages::MarkLeaving(const std::vector<MessageId>& messages, bool focusPrevious) {
    for (const MessageId message : messages) leaving_.insert(KeyOf(message));
    PassFocusOver(messages, focusPrevious);
    ShowOrHide(messages);
}

void TXTMessages::HideLeaving(const std::vector<MessageId>& messages) {
    std::vector<MessageId> hidden;
    for (const MessageId message : messages)
        if (!nodes_.IsSelected(NodeOf(KeyOf(message))) && leaving_.insert(KeyOf(message)).second)
            hidden.push_back(message);
    if (!hidden.empty()) ShowOrHide(hidden);
}

void TXTMessages::PassFocusOver(const std::vector<MessageId>& messages, bool focusPrevious) {
    const TreeNode focused = nodes_.GetFocused();
    const ListEntry* current = FirstEntryAt(focused);
    if (!current || !leaving_.contains(current->Key())) return;
    for (const bool backwards : {focusPrevious, !focusPrevious})
        for (TreeNode node = focused; node;
             node = backwards ? nodes_.PrevInTree(node) : nodes_.NextInTree(node)) {
            if (nodes_.IsFullRow(node) || leaving_.contains(nodes_.GetData(node).Key())) continue;
            // A reply in a collapsed thread is represented by the row that is shown.
            TreeNode shown = node;
            for (TreeNode above = nodes_.GetParent(node); above; above = nodes_.GetParent(above))
                if (!nodes_.IsExpanded(above) && !nodes_.IsFullRow(above) &&
                    !leaving_.contains(nodes_.GetData(above).Key()))
                    shown = above;
            return PassFocusOn(shown, messages);
        }
    leavingFocus_ = current->Key();
    NotePassedOn(0, messages);
    changed.Notify(); // A window that shows only this message closes.
}

bool TXTMessages::IsRowLeaving(TreeNode row) const {
    if (leaving_.empty() || nodes_.IsFullRow(row)) return false;
    const TreeNode end = nodes_.IsExpanded(row) ? nodes_.NextInTree(row) : NextOutside(nodes_, row);
    for (TreeNode node = row; node != end; node = nodes_.NextInTree(node))
        if (!leaving_.contains(nodes_.GetData(node).Key())) return false;
    return true;
}

void TXTMessages::PassFocusOn(TreeNode next, const std::vector<MessageId>& leaving) {
    NotePassedOn(nodes_.GetData(next).Key(), leaving);
    SelectMessage(next);
}

void TXTMessages::NotePassedOn(MessageKey next, const std::vector<MessageId>& leaving) {
    const ListEntry* current = GetFocusedMessage();
    // After several quick deletions, any of them may fail.
    if (!passedOn_ || !current || current->Key() != passedOn_->next) passedOn_.emplace();
    for (const MessageId message : leaving) passedOn_->left.insert(KeyOf(message));
    passedOn_->next = next;
    passedOn_->keys = view_.window()->focusWidget();
    passedOn_->since = services_.clock.Steady();
    passedOn_->hasReturned = false;
}

bool TXTMessages::IsFocusPassedOn() const {
    const ListEntry* focused = GetFocusedMessage();
    return passedOn_ && !passedOn_->hasReturned && focused && focused->Key() == passedOn_->next;
}

bool TXTMessages::IsFocusProvisional() const {
    return IsFocusPassedOn() &&
           std::ranges::any_of(passedOn_->left, [this](MessageKey key) { return leaving_.contains(key); });
}

void TXTMessages::TakeBack(const std::vector<MessageId>& messages) {
    UnmarkLeaving(messages);
    std::vector<MessageKey> keys;
    for (const MessageId message : messages)
        if (const ListEntry* entry = holder_ ? holder_->Find(KeyOf(message)) : nullptr;
            entry && !entry->Is(MessageFlag::Deleted))
            keys.push_back(entry->Key());
    SelectReturned(keys);
}

// The user did not choose the message that has the focus instead, so it must not be read or answered.
void TXTMessages::SelectReturned(const std::vector<MessageKey>& keys) {
    if (!passedOn_ || FocusedKey() != passedOn_->next || passedOn_->keys != view_.window()->focusWidget())
        return;
    if (isBuilding_) { // They are not listed yet.
        returning_.insert(returning_.end(), keys.begin(), keys.end());
        return;
    }
    std::vector<TreeNode> returned;
    for (const MessageKey key : keys)
        if (const TreeNode node = NodeOf(key); node && passedOn_->left.contains(key))
            returned.push_back(node);
    if (returned.empty()) return;
    if (!std::exchange(passedOn_->hasReturned, true)) {
        services_.window.ShowStatus({}); // It still says that they were deleted.
        const auto focusedBefore = std::ranges::find(returned, NodeOf(leavingFocus_));
        const TreeNode first = focusedBefore != returned.end() ? *focusedBefore : returned.front();
        passedOn_->next = nodes_.GetData(first).Key();
        SelectMessage(first);
    }
    const TreeUpdate update(nodes_);
    for (const TreeNode node : returned)
        if (nodes_.IsShown(node)) nodes_.SetSelected(node, true);
}

void TXTMessages::ExpectRemoval(const std::vector<MessageId>& messages) {
    constexpr std::chrono::seconds kLongest{10};
    for (const MessageId message : messages) expectedRemovals_.insert(KeyOf(message));
    QTimer::singleShot(kLongest, &arrivalTimer_, [this, messages] {
        for (const MessageId message : messages)
            expectedRemovals_.erase(expectedRemovals_.find(KeyOf(message)));
    });
}

// A command in an open menu is meant for the message that the menu was opened for, not for the next one.
bool TXTMessages::IsRemovalExpected(MessageKey key) const {
    return expectedRemovals_.contains(key) && !QApplication::activePopupWidget();
}

// The focused message is gone, and the user has not chosen another one. What is focused and selected would be
// shown, marked as read and answered, so the focus only keeps the place for the keyboard.
void TXTMessages::LeaveFocusUnselected(MessageKey taken) {
    if (taken != 0 && taken != leavingFocus_) taken_ = taken;
    const auto isFree = [this](TreeNode node) {
        return !nodes_.IsFullRow(node) && !nodes_.IsSelected(node) && nodes_.IsShown(node);
    };
    const TreeNode start = nodes_.GetFocused();
    TreeNode node = start;
    while (node && !isFree(node)) node = nodes_.NextInTree(node);
    if (!node)
        for (node = start; node && !isFree(node);) node = nodes_.PrevInTree(node);
    nodes_.SetFocused(node);
}

void TXTMessages::UnmarkLeaving(const std::vector<MessageId>& messages) {
    std::size_t count = 0;
    for (const MessageId message : messages) count += leaving_.erase(KeyOf(message));
    if (count > 0) ShowOrHide(messages);
}

void TXTMessages::ShowOrHide(const std::vector<MessageId>& messages) {
    std::vector<MessageKey> keys;
    for (const MessageId message : messages) keys.push_back(KeyOf(message));
    if (isBuilding_) changedDuringBuild_.insert(changedDuringBuild_.end(), keys.begin(), keys.end());
    if (rows_ && holder_) Synchronise(keys);
}

}
