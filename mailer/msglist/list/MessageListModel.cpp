#include "msglist/list/MessageListModel.h"

#include <QScrollBar>

#include "filters/conditions/MsgSource.h"
#include "store/actions/MailActions.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

// Up to this size a list is arranged on the main thread, in a few milliseconds.
constexpr std::size_t kMaxImmediate = 2000;
// More additions or removals than this are faster done by arranging the list again.
constexpr std::size_t kMaxInPlace = 100;
constexpr std::chrono::milliseconds kArrivalScrollDelay{300};

bool ExpandsByDefault(const ListRows::Row& row, bool expandsAll) {
    return expandsAll || row.kind == ListRows::Kind::DateGroup;
}

TreeNode AddNodeFor(ListRows::RowId id, ListRows& rows, TXTVNodes& nodes, TreeNode before, bool expandsAll) {
    const ListRows::Row row = rows[id];
    const NodeData data(rows.IdentityOf(id));
    const TreeNode node =
        before ? nodes.InsertBefore(before, data) : nodes.AddChild(rows[row.parent].node, data);
    rows.SetNode(id, node);
    if (!row.entry) nodes.SetFullRow(node, true);
    if (ExpandsByDefault(row, expandsAll) && (!row.entry || !row.children.empty())) nodes.Expand(node);
    return node;
}

// Adds the nodes in tree order, so that neighbouring rows are neighbours in memory.
std::unique_ptr<TXTVNodes> MakeNodes(ListRows& rows, bool expandsAll) {
    auto nodes = std::make_unique<TXTVNodes>();
    const TreeUpdate update(*nodes);
    nodes->Reserve(rows.RowCount());
    ListRows::RowIds pending{ListRows::kRoot};
    while (!pending.empty()) {
        const ListRows::RowId row = pending.back();
        pending.pop_back();
        if (row != ListRows::kRoot) AddNodeFor(row, rows, *nodes, kNoNode, expandsAll);
        const std::span<const ListRows::RowId> children = rows.ChildrenOf(row);
        pending.insert(pending.end(), children.rbegin(), children.rend());
    }
    (void)nodes->RowCount(); // lists the shown rows
    return nodes;
}

}

// The input and the result of arranging the list.
struct TXTMessages::Build {
    ListShape shape;
    FilterChain filter;
    Entries entries;
    TextOrders orders;
    bool expandsAll = false;
    MessageKey newestOfPart = 0;    // See TXTMessages::newestOfPart_.
    bool hasArrivals = false;       // It was made because messages have arrived.
    Ref<const ListEntry> kept = {}; // listed even if the filter no longer passes it
    std::unique_ptr<ListRows> rows = {};
    std::unique_ptr<TXTVNodes> nodes = {}; // for the rows
    Unanswered unanswered = {};

    void Run(const MailStore& store, const filters::SourceContext& context, std::stop_token stop) {
        entries = filter.Select(std::move(entries), store, context, stop, &unanswered);
        if (stop.stop_requested()) return;
        if (kept) {
            const auto at = std::ranges::lower_bound(entries, kept->Key(), {}, &ListEntry::Key);
            if (at == entries.end() || *at != kept) entries.insert(at, kept);
        }
        auto arranged = std::make_unique<ListRows>(std::move(shape), std::move(entries), std::move(orders));
        nodes = MakeNodes(*arranged, expandsAll);
        rows = std::move(arranged);
    }
};

// Rows by their identities.
struct TXTMessages::KeptState {
    std::uint64_t top = 0, focused = 0;
    bool isFocusedSelected = false;
    bool isFocusTaken = false; // See LeaveFocusUnselected.
    MessageKey taken = 0;
    std::optional<int> focusedOffset;             // from the top row, if it was in view
    std::vector<std::uint64_t> selected, toggled; // toggled: not expanded as by default
};

TXTMessages::TXTMessages(TXTreeView& view, Services& services, TMLHolders& holders)
    : view_(view),
      nodes_(view.Nodes()),
      services_(services),
      holders_(holders),
      texts_(std::make_shared<FolderTexts>(services.store)) {
    view_.passesOver = [this](TreeNode row) { return IsRowLeaving(row); };
    arrivalTimer_.setSingleShot(true);
    arrivalTimer_.callOnTimeout([this] {
        const std::set<MessageKey> arrived = std::exchange(arrived_, {});
        ScrollUnreadIntoView(&arrived);
    });
    // Selecting or expanding the row shows what has come into it.
    QObject::connect(&view_, &TXTreeView::SelectionChanged, &arrivalTimer_, [this] {
        ForgetSeenNewcomers();
        NoteUsersChoice();
        LeaveOutUnseen();
    });
    QObject::connect(&view_, &TXTreeView::ItemExpanded, &arrivalTimer_, [this] { ForgetSeenNewcomers(); });
    QObject::connect(view_.verticalScrollBar(), &QScrollBar::valueChanged, &arrivalTimer_, [this] {
        if (unseen_ != 0 && IsInView(NodeOf(unseen_))) unseen_ = 0;
    });
}

TXTMessages::~TXTMessages() {
    generation_->request_stop();
    if (holder_) holder_->RemoveListener(*this);
}

TXTMessages::Fill::~Fill() {
    if (--model_.fillDepth_ == 0 && std::exchange(model_.isRebuildPending_, false)) model_.Rebuild();
}

void TXTMessages::SetHolder(TMLHolders::Holder holder, bool keepSelection) {
    focusRequest_.reset();
    if (holder == holder_) return;
    if (holder_) holder_->RemoveListener(*this);
    const TMLHolders::Holder previous = std::exchange(holder_, std::move(holder));
    arrived_.clear();
    newcomers_.clear();
    taken_ = 0;
    unreadTop_ = 0;
    unseen_ = 0;
    passedOn_.reset();
    if (!keepSelection) {
        nodes_.Clear();
        rows_.reset();
        newestOfPart_ = 0;
    }
    if (holder_) holder_->AddListener(*this);
    Rebuild();
}

void TXTMessages::SetShape(ListShape shape, bool expandAll) {
    shape_ = std::move(shape);
    expandAll_ = expandAll;
    Rebuild();
}

void TXTMessages::SetQuickFilter(TXTMLFilter filter) {
    filter_.Insert(std::move(filter));
    isFilterNew_ = true;
    Rebuild();
    filterChanged.Notify();
}

void TXTMessages::RemoveFilterModes(std::initializer_list<FilterMode> modes) {
    if (!filter_.RemoveByModes(modes)) return;
    Rebuild();
    filterChanged.Notify();
}

void TXTMessages::RemoveFiltersOfFolder() {
    if (!filter_.RemoveThoseOfFolder()) return;
    Rebuild();
    filterChanged.Notify();
}

const filters::SourceContext& TXTMessages::ConditionContext() const {
    static const filters::SourceContext withoutLookups;
    const auto* context = services_.interfaces.Find<filters::SourceContext>();
    return context ? *context : withoutLookups;
}

void TXTMessages::Rebuild() {
    std::exchange(generation_, std::make_shared<std::stop_source>())->request_stop();
    isBuilding_ = isSeeking_ = false;
    if (fillDepth_ > 0)
        isRebuildPending_ = true;
    else
        StartBuild(false);
}

// Arranges the list again because of changes that could not be made in place.
void TXTMessages::CatchUp() {
    if (fillDepth_ > 0)
        isRebuildPending_ = true;
    else if (isBuilding_)
        mustBuildAgain_ = true;
    else
        StartBuild(true);
}

// Whether the first messages of a folder that is still being read are shown. If the others could come between
// them, rows would jump under the pointer. A whole list does not give way to a part, which would lose the
// selection.
bool TXTMessages::MayShowPart() const {
    const bool isWholeShown = GetAcceptedCount() > 0 && newestOfPart_ == 0;
    return !isWholeShown && shape_.threading == Threading::Flat && filter_.empty() &&
           (shape_.sortKeys.empty() || IsDateColumn(std::abs(shape_.sortKeys.front())));
}

void TXTMessages::StartBuild(bool keepFocusedMessage) {
    changedDuringBuild_.clear();
    // The old rows stay until there is something to show, or until it is certain that there is nothing.
    const bool isUnknown = rows_ && holder_ && !holder_->IsFilled() && holder_->GetEntries().empty();
    mustBuildAgain_ = isUnknown || (holder_ && holder_->IsPartial() && !MayShowPart());
    if (mustBuildAgain_) return Changed();
    const auto build = std::make_shared<Build>(Build{
        shape_, filter_, holder_ ? holder_->GetEntries() : Entries(), rows_ ? rows_->Orders() : TextOrders(),
        expandAll_, holder_ && holder_->IsPartial() ? holder_->GetNewestOfPart() : 0,
        keepFocusedMessage && !arrived_.empty()});
    if (!leaving_.empty())
        std::erase_if(build->entries, [this](const auto& entry) { return leaving_.contains(entry->Key()); });
    MailStore& store = services_.store;
    build->shape.now = services_.clock.NowSeconds();
    build->shape.texts = texts_;
    // Message numbers show the order of arrival only within one folder on this computer.
    const TMailFolder* source = holder_ ? holder_->GetFolder() : nullptr;
    build->shape.datesOrderEqualRows = (source && source->IsImap()) || (holder_ && holder_->MayOverlap());
    build->shape.folderName = [&store](std::uint32_t folder) {
        const Ref<FolderHandle> handle = store.FindHandle(folder);
        return handle ? handle->DisplayName() : std::string();
    };
    build->shape.colourPosition = [&groups = store.ColorGroups()](std::int32_t colour) {
        const int position = colour == 0 ? 0 : groups.IndexOfKey(colour);
        return position < 0 ? INT_MAX : position;
    };
    const bool keepsFocused = keepFocusedMessage && !leaving_.contains(FocusedKey());
    const MessageKey kept = focusRequest_ && focusRequest_->isRevealed ? focusRequest_->key
                            : keepsFocused                             ? FocusedKey()
                                                                       : 0;
    if (holder_ && kept != 0) build->kept = Ref(holder_->Find(kept));

    const filters::SourceContext& context = ConditionContext();
    if (build->entries.empty() || (build->entries.size() <= kMaxImmediate && !filter_.HasCondition())) {
        build->Run(store, context, {});
        return FinishBuild(*build);
    }
    isBuilding_ = true;
    holders_.StartFillThread(
        [build, &store, &context, source = *generation_](std::stop_token stop) mutable {
            const std::stop_callback forward(stop, [&] { source.request_stop(); });
            build->Run(store, context, source.get_token());
        },
        [this, build, current = std::weak_ptr(generation_)] {
            if (!current.expired() && build->rows) FinishBuild(*build);
        });
    Changed();
}

void TXTMessages::FinishBuild(Build& build) {
    isBuilding_ = false;
    Show(build);
    if (mustBuildAgain_) return StartBuild(true);
    Synchronise(std::exchange(changedDuringBuild_, {}));
    if (!returning_.empty()) SelectReturned(std::exchange(returning_, {}));
}

void TXTMessages::Show(Build& build) {
    const bool isFirst = GetAcceptedCount() == 0, staysAtStart = build.hasArrivals && ShowsNewest();
    KeptState state = KeepSelection(*build.rows);
    std::set<MessageKey> selected;
    for (const MessageId message : GetSelectedMessages()) selected.insert(KeyOf(message));
    if (std::exchange(rowsExpandAll_, build.expandsAll) != build.expandsAll) state.toggled.clear();
    // What the user selects in a folder that is still being read includes the messages that are not listed
    // yet, but not those that have arrived since.
    const MessageKey newest = std::exchange(newestOfPart_, build.newestOfPart);
    const std::vector<SelectedRange> ranges = newest != 0 ? FindLongRanges() : std::vector<SelectedRange>();
    const MessageKey focusedBefore = FocusedKey();
    rows_ = std::move(build.rows);
    isFilterNew_ = false;
    unanswered_ = std::move(build.unanswered);
    const ListShape& shape = rows_->Shape();
    view_.SetOption(xtoDrawTreeLines, shape.threading != Threading::Flat || shape.groupByDate);
    {
        const TreeUpdate update(nodes_);
        nodes_.Take(*build.nodes);
        RestoreSelection(state);
        SelectRanges(ranges, newest);
        if (state.isFocusTaken) LeaveFocusUnselected(state.taken);
        FocusPassed(focusedBefore);
    }
    // Rows that were selected before stand for the same messages as before.
    std::ranges::sort(state.selected);
    for (const TreeNode node : nodes_.GetSelected()) {
        if (!std::ranges::binary_search(state.selected, nodes_.GetData(node).Key())) continue;
        std::vector<MessageId> messages;
        if (nodes_.IsFullRow(node) || !nodes_.IsExpanded(node)) Collect(node, messages);
        for (const MessageId message : messages)
            if (!selected.contains(KeyOf(message)) && KeyOf(message) > newest)
                newcomers_.insert(KeyOf(message));
    }

    const int focused = nodes_.NodeToRow(nodes_.GetFocused());
    int top = std::max(0, nodes_.NodeToRow(NodeOf(state.top)));
    if (staysAtStart)
        top = 0;
    else if (focused >= 0 && state.focusedOffset && (focused < top || focused >= top + view_.VisibleRows()))
        top = focused - *state.focusedOffset;
    const bool isNewestLast =
        !shape.groupByDate && !shape.sortKeys.empty() && IsDateColumn(-shape.sortKeys.front());
    view_.ScrollToRow(isFirst && isNewestLast ? nodes_.RowCount() : top);
    if (staysAtStart && state.focusedOffset) NoteUnseen();
}

TXTMessages::KeptState TXTMessages::KeepSelection(const ListRows& next) const {
    KeptState state;
    if (!rows_) return state;
    const auto identityOf = [this](TreeNode node) { return nodes_.GetData(node).Key(); };
    // Returns the node, or else the nearest one that the next arrangement has too.
    const auto survivorOf = [&](TreeNode start) -> std::uint64_t {
        const auto stays = [&](TreeNode node) {
            return next.Find(identityOf(node)) && (node == start || !nodes_.IsFullRow(node));
        };
        for (TreeNode node = start; node; node = nodes_.NextInTree(node))
            if (stays(node)) return identityOf(node);
        for (TreeNode node = start; node; node = nodes_.PrevInTree(node))
            if (stays(node)) return identityOf(node);
        return 0;
    };

    const TreeNode focused = nodes_.GetFocused();
    const int top = view_.TopRow(), offset = nodes_.NodeToRow(focused) - top;
    if (top > 0) state.top = survivorOf(nodes_.RowToNode(top));
    // The focus passes to a neighbour of a deleted message, but not of one that a filter hides.
    const bool isDeleted = EntryAt(focused) && holder_ && !holder_->Find(identityOf(focused));
    const bool isSelected = nodes_.IsSelected(focused);
    state.focused = isDeleted ? survivorOf(focused) : identityOf(focused);
    state.isFocusTaken = isDeleted && !(isSelected && IsRemovalExpected(identityOf(focused)));
    state.taken = isSelected ? identityOf(focused) : 0;
    state.isFocusedSelected = isSelected && !state.isFocusTaken;
    if (focused && offset >= 0 && offset < view_.VisibleRows()) state.focusedOffset = offset;
    nodes_.ForEachNode([&](TreeNode node) {
        if (nodes_.IsSelected(node)) state.selected.push_back(identityOf(node));
        if (!nodes_.HasChildren(node)) return true;
        const bool byDefault =
            nodes_.IsFullRow(node) ? ExpandsByDefault(*RowAt(node), rowsExpandAll_) : rowsExpandAll_;
        if (nodes_.IsExpanded(node) != byDefault) state.toggled.push_back(identityOf(node));
        return true;
    });
    return state;
}

void TXTMessages::RestoreSelection(const KeptState& state) {
    for (const std::uint64_t identity : state.toggled)
        if (const TreeNode node = NodeOf(identity))
            nodes_.IsExpanded(node) ? nodes_.Collapse(node) : nodes_.Expand(node);
    const TreeNode focused = NodeOf(state.focused);
    nodes_.Show(focused);
    nodes_.SetFocused(focused);
    nodes_.SetSelected(focused, state.isFocusedSelected);
    std::vector<bool> isShown(nodes_.GetCount() + 1); // Keeps this linear in a deep thread.
    for (const std::uint64_t identity : state.selected) {
        const TreeNode node = NodeOf(identity);
        nodes_.SetSelected(node, true);
        for (TreeNode above = nodes_.GetParent(node); above && !isShown[above];
             above = nodes_.GetParent(above))
            isShown[above] = nodes_.Expand(above);
    }
}

// Ranges of rows that do not fit on the screen, or all rows. In a folder that is still being read, the user
// means what comes between their ends, too.
std::vector<TXTMessages::SelectedRange> TXTMessages::FindLongRanges() const {
    std::vector<SelectedRange> ranges;
    const int count = nodes_.RowCount();
    const auto isSelected = [this](int row) { return nodes_.IsSelected(nodes_.RowToNode(row)); };
    const auto identityAt = [this](int row) { return nodes_.GetData(nodes_.RowToNode(row)).Key(); };
    for (int first = 0, end = 0; first < count && nodes_.SelectedCount() > 1; first = end + 1) {
        for (end = first; end < count && isSelected(end);) ++end;
        if (end - first > 1 && (end - first == count || end - first > view_.VisibleRows()))
            ranges.emplace_back(first == 0 ? 0 : identityAt(first), end == count ? 0 : identityAt(end - 1));
    }
    return ranges;
}

// Leaves out messages that have arrived after `newest`.
void TXTMessages::SelectRanges(const std::vector<SelectedRange>& ranges, MessageKey newest) {
    for (const auto& [first, last] : ranges) {
        const int from = first == 0 ? 0 : nodes_.NodeToRow(NodeOf(first));
        const int to = last == 0 ? nodes_.RowCount() - 1 : nodes_.NodeToRow(NodeOf(last));
        for (int row = from; row >= 0 && row <= to; ++row) {
            const TreeNode node = nodes_.RowToNode(row);
            if (const ListEntry* entry = EntryAt(node); !entry || entry->Key() <= newest)
                nodes_.SetSelected(node, true);
        }
    }
}

void TXTMessages::ListReloaded(TMsgListHolder& holder) {
    std::erase_if(leaving_,
                  [&](MessageKey key) { return holder.UsesFolder(FolderOf(key)) && !holder.Find(key); });
    CatchUp();
}

void TXTMessages::LoadStateChanged(TMsgListHolder& holder) {
    const bool isOutdated = mustBuildAgain_ && !isBuilding_;
    if (holder.GetEntries().empty() && (GetAcceptedCount() > 0 || isOutdated)) return CatchUp();
    Changed();
}

// If the selected message has given way to another one in this list, such as a version without attachments,
// the focus goes there and not to the neighbour.
void TXTMessages::FollowFocusedMessage(const TMsgListHolder& holder) {
    const ListEntry* focused = GetFocusedMessage();
    const MessageTracker* tracker = services_.actions.Tracker();
    if (!focused || focused->Is(MessageFlag::Deleted) || nodes_.SelectedCount() != 1 || focusRequest_ ||
        !tracker)
        return;
    if (const ListEntry* now = holder.Find(focused->Key()); now && !now->Is(MessageFlag::Deleted)) return;
    const auto place = tracker->Follow({focused->Folder(), focused->number});
    if (place && holder.Find(KeyOf(place->folder, place->number)))
        focusRequest_ =
            FocusRequest{.key = KeyOf(place->folder, place->number), .focusedBefore = focused->Key()};
}

void TXTMessages::MessagesChanged(TMsgListHolder& holder, const ListChange& change) {
    FollowFocusedMessage(holder);
    std::vector<MessageKey> keys = change.removed;
    keys.insert(keys.end(), change.changed.begin(), change.changed.end());
    for (const MessageKey key : keys)
        if (const ListEntry* entry = holder.Find(key); !entry || entry->Is(MessageFlag::Deleted))
            leaving_.erase(key);
    keys.insert(keys.end(), change.added.begin(), change.added.end());
    if (!change.added.empty()) {
        arrived_.insert(change.added.begin(), change.added.end());
        arrivalTimer_.start(kArrivalScrollDelay);
    }
    if (isBuilding_) changedDuringBuild_.insert(changedDuringBuild_.end(), keys.begin(), keys.end());
    if (mustBuildAgain_ && !isBuilding_) return CatchUp();
    if (rows_) Synchronise(keys);
    // A server may refuse a deletion that has already taken effect here.
    constexpr std::chrono::seconds kLongest{10};
    if (!passedOn_ || services_.clock.Steady() - passedOn_->since > kLongest) return;
    std::erase_if(keys, [&](MessageKey key) {
        const ListEntry* entry = holder.Find(key);
        return !entry || entry->Is(MessageFlag::Deleted) || leaving_.contains(key);
    });
    SelectReturned(keys);
}

// Updates the rows of these messages from the holder.
void TXTMessages::Synchronise(const std::vector<MessageKey>& keys) {
    bool isInPlace = true;
    Entries candidates;
    {
        const TreeUpdate update(nodes_);
        const MessageKey focused = FocusedKey();
        std::size_t removals = 0;
        for (const MessageKey key : keys) {
            const Ref<const ListEntry> entry(leaving_.contains(key) ? nullptr : holder_->Find(key));
            const ListRows::RowId row = rows_->Find(key);
            if (row && entry)
                isInPlace &= rows_->Replace(row, entry);
            else if (row)
                isInPlace = isInPlace && ++removals <= kMaxInPlace && rows_->Remove(row, *this);
            else if (entry)
                candidates.push_back(entry);
            else
                unanswered_.messages.erase(key);
        }
        FocusPassed(focused);
    }
    view_.viewport()->update();
    if (!isInPlace) CatchUp();
    if (isInPlace && !isBuilding_ && !candidates.empty()) Offer(std::move(candidates));
    Changed();
}

void TXTMessages::Offer(Entries candidates) {
    std::ranges::sort(candidates, {}, &ListEntry::Key);
    if (!filter_.HasCondition())
        return Insert(filter_.Select(std::move(candidates), services_.store, ConditionContext()));
    struct Test {
        Entries offered, accepted;
        Unanswered unanswered;
    };
    const auto test = std::make_shared<Test>(Test{candidates, std::move(candidates), {}});
    holders_.StartFillThread(
        [test, filter = filter_, &store = services_.store,
         &context = ConditionContext()](std::stop_token stop) {
            test->accepted =
                filter.Select(std::move(test->accepted), store, context, stop, &test->unanswered);
        },
        [this, test, current = std::weak_ptr(generation_)] {
            if (current.expired()) return;
            // A message that has changed meanwhile is being tested again.
            for (Entries* entries : {&test->offered, &test->accepted})
                std::erase_if(*entries, [this](const auto& entry) {
                    return holder_->Find(entry->Key()) != entry.get();
                });
            for (const auto& entry : test->offered)
                if (test->unanswered.messages.contains(entry->Key()))
                    unanswered_.messages.insert(entry->Key());
                else
                    unanswered_.messages.erase(entry->Key());
            if (test->unanswered.why) unanswered_.why = test->unanswered.why;
            Insert(test->accepted);
            Changed();
        });
}

void TXTMessages::Insert(const Entries& accepted) {
    bool isInPlace = accepted.size() <= kMaxInPlace;
    const bool staysAtStart = !accepted.empty() && ShowsNewest();
    const bool wasInView = staysAtStart && IsInView(nodes_.GetFocused());
    {
        const TreeUpdate update(nodes_);
        for (const auto& entry : accepted)
            isInPlace = isInPlace && (rows_->Find(entry->Key()) || rows_->Insert(entry, *this));
    }
    if (staysAtStart) view_.ScrollToRow(0);
    if (wasInView) NoteUnseen();
    if (!isInPlace) CatchUp();
}

void TXTMessages::RowPlaced(ListRows::RowId id, ListRows::RowId next) {
    const ListRows::Row row = (*rows_)[id], parent = (*rows_)[row.parent];
    const TreeNode selectedBefore = SelectedRowAbove(row.node);
    TreeNode node = row.node;
    if (node) {
        nodes_.PlaceNode(node, parent.node, (*rows_)[next].node);
    } else {
        node = AddNodeFor(id, *rows_, nodes_, (*rows_)[next].node, rowsExpandAll_);
        if (parent.entry && parent.children.size() == 1 && ExpandsByDefault(parent, rowsExpandAll_))
            nodes_.Expand(parent.node);
    }
    if (const TreeNode selected = SelectedRowAbove(node); selected && selected != selectedBefore && row.entry)
        newcomers_.insert(row.entry->Key());
}

void TXTMessages::RowRemoved(ListRows::RowId id) {
    const ListRows::Row row = (*rows_)[id];
    const bool hadFocus = nodes_.GetFocused() == row.node, wasSelected = nodes_.IsSelected(row.node);
    const MessageKey key = row.entry ? row.entry->Key() : 0;
    const bool selectsNext = hadFocus && wasSelected && IsRemovalExpected(key);
    if (!selectsNext) nodes_.SetSelected(row.node, false);
    nodes_.DeleteNode(row.node);
    if (hadFocus && !selectsNext) return LeaveFocusUnselected(wasSelected ? key : 0);
    // The focus goes on to a message, so that the next Delete does not take a whole group.
    if (!hadFocus || !nodes_.IsFullRow(nodes_.GetFocused())) return;
    const bool isEmptied = !nodes_.HasChildren(nodes_.GetFocused());
    const bool hasNext = nodes_.NextInTree(nodes_.GetFocused());
    const auto isMessage = [this](TreeNode each) { return !nodes_.IsFullRow(each); };
    nodes_.SelectNode(nodes_.SearchRows(nodes_.GetFocused(), isEmptied && !hasNext, true, isMessage));
}

void TXTMessages::Changed() {
    RunFocusRequest();
    // The message may have given way to another one that is about to be listed.
    if (taken_ != 0 && !(focusRequest_ && IsBusy())) {
        const MessageKey taken = std::exchange(taken_, 0);
        if (!GetFocusedMessage()) focusTaken.Notify(IdOf(taken));
        view_.FocusItemNow();
    }
    changed.Notify();
}

std::optional<ListRows::Row> TXTMessages::RowAt(TreeNode node) const {
    const ListRows::RowId row = rows_ && node ? rows_->Find(nodes_.GetData(node).Key()) : ListRows::kRoot;
    return row ? std::optional((*rows_)[row]) : std::nullopt;
}

const ListEntry* TXTMessages::EntryAt(TreeNode node) const {
    return rows_ && node ? rows_->EntryOf(rows_->Find(nodes_.GetData(node).Key())) : nullptr;
}

const ListEntry* TXTMessages::FirstEntryAt(TreeNode node) const {
    while (nodes_.IsFullRow(node)) node = nodes_.GetFirstChild(node);
    return EntryAt(node);
}

TreeNode TXTMessages::NodeOf(std::uint64_t identity) const {
    return rows_ ? (*rows_)[rows_->Find(identity)].node : kNoNode;
}

}
