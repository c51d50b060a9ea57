/*
 * Binds the view commands to a frame's view, model, tabs and reading, and writes the list's state
 * back into the same commands. A command runs its handler from kCommands and the handler changes
 * the frame; watchers on the view and the model call Publish, which sets the command values from
 * what is now in effect. View modes travel as positions in the config's ViewModes(), so Items,
 * ModeAt and Publish must count in that same order. After a mode is added or renamed,
 * RefreshDynamic has to follow, because the items hold such positions and captions.
 */
#include "msglist/list/ViewCommands.h"

#include <QAbstractItemView>
#include <QTabBar>

#include "core/Log.h"
#include "core/Texts.h"
#include "msglist/list/ListDialogs.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/Reading.h"
#include "msglist/list/TextNames.h"
#include "store/config/Settings.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

// kNoMode is the position published when no view mode applies, and ModeAt turns it back into null.
// kOtherFilter caps the published filter group: a group of 300 is published as 255.
constexpr PropertyValue kNoMode = -1, kOtherFilter = 255;

// The first row for a command is taken for an unknown direction.
constexpr struct {
    // Go compares `direction` with the command's integer value read as a NameId, so that value is
    // the id of a word and not a count of steps.
    NameId command, direction;
    Move move;
} kMoves[] = {
    {"NextMsg"_id, "next"_id, Move::Next},
    {"NextMsg"_id, "prev"_id, Move::Previous},
    {"MLVMoveToUnread"_id, "next"_id, Move::NextUnread},
    {"MLVMoveToUnread"_id, "prev"_id, Move::PreviousUnread},
    {"MLVMoveToUnread"_id, "first"_id, Move::FirstUnread},
    {"MLVMoveToUnread"_id, "last"_id, Move::LastUnread},
    {"MLVMoveToFlagged"_id, "next"_id, Move::NextFlagged},
    {"MLVMoveToFlagged"_id, "prev"_id, Move::PreviousFlagged},
    {"MLVMoveToFlagged"_id, "first"_id, Move::FirstFlagged},
    {"MLVMoveToFlagged"_id, "last"_id, Move::LastFlagged},
};

}

// The third member is the condition for enabling the command; a row without it sets no condition
// here. Commands that share a handler are told apart inside it by Id().
const Command<ViewCommands> ViewCommands::kCommands[] = {
    {"BrowseDeleted"_id, &ViewCommands::BrowseDeleted},
    {"CancelDisplayFilter"_id, &ViewCommands::Filter, &ViewCommands::IsFiltered},
    {"CloseMLTab"_id, &ViewCommands::TabCommand, &ViewCommands::SuitsTab},
    {"CreateMLTab"_id, &ViewCommands::TabCommand},
    {"EditMLTab"_id, &ViewCommands::TabCommand, &ViewCommands::SuitsTab},
    {"FolderViewMode"_id, &ViewCommands::ChooseMode, &ViewCommands::HasList},
    {"ForcedViewMode"_id, &ViewCommands::ChooseMode},
    {"MLVMoveToFlagged"_id, &ViewCommands::Go, &ViewCommands::HasRows},
    {"MLVMoveToUnread"_id, &ViewCommands::Go},
    {"MLVMoveToViewed"_id, &ViewCommands::GoToViewed},
    {"NextMsg"_id, &ViewCommands::Go, &ViewCommands::HasRows},
    {"SaveQSTab"_id, &ViewCommands::TabCommand, &ViewCommands::SuitsTab},
    {"SaveViewMode"_id, &ViewCommands::SaveMode, &ViewCommands::HasList},
    {"SelectAllMessages"_id, &ViewCommands::SelectAll, &ViewCommands::HasRows},
    {"ShowMessagesLike"_id, &ViewCommands::ShowLike, &ViewCommands::HasMessage},
    {"SmartSpace"_id, &ViewCommands::SmartSpace},
    {"ViewDateGroups"_id, &ViewCommands::GroupByDate, &ViewCommands::HasList},
    {"ViewMLVColumns"_id, &ViewCommands::EditColumns, &ViewCommands::HasList},
    {"ViewMessageAdvancedFilter"_id, &ViewCommands::FilterByCondition},
    {"ViewMessageFilter"_id, &ViewCommands::Filter},
    {"ViewMsgListTabs"_id, &ViewCommands::ToggleTabs},
    {"ViewSortBy"_id, &ViewCommands::Sort, &ViewCommands::HasList},
    {"ViewSortByDesc"_id, &ViewCommands::Sort, &ViewCommands::HasList},
    {"ViewThreadBy"_id, &ViewCommands::Thread, &ViewCommands::HasList},
};

// The frame's view, model, tabs and commands must already exist, since all of them are used here.
// The callbacks capture `this`, so the object has to stay at its address.
ViewCommands::ViewCommands(TMessageListFrame& frame)
    : frame_(frame), runner_(*this, frame.Commands(), kCommands) {
    // The frame's commands are given a pointer to this object, so the destructor must withdraw it.
    frame.Commands().AddDynamicProvider("QueryViewModes"_id, this);
    const auto publish = [this] { Publish(); };
    watchers_.push_back(frame.View().changed.Watch(publish));
    watchers_.push_back(frame.Model().filterChanged.Watch(publish));
    // A change of state, such as another current message, can alter the conditions without
    // altering a published value, so a full Publish is not needed.
    watchers_.push_back(frame.stateChanged.Watch([this] { runner_.UpdateEnabled(); }));
    const Settings& settings = frame.GetServices().settings;
    ShowTabs(frame.Role() == ListRole::ListWindow ? settings.Get<"Viewer/MsgListTabs">()
                                                  : settings.Get<"MsgListTabs">());
    Publish();
}

ViewCommands::~ViewCommands() { frame_.Commands().RemoveDynamicProvider("QueryViewModes"_id); }

void ViewCommands::Publish() {
    // The guard lives to the end of the function and so covers each value set below: these report
    // the list's state and are not requests of the user.
    const decltype(runner_)::Quiet quiet(runner_);
    TPropertyCollection& commands = frame_.Commands();
    const ListShape& shape = frame_.Model().Shape();
    // The sign of a sort key is its direction. A first key of -3 is published as column 3 with
    // descending on; an empty sort order gives 0 and ascending.
    const int key = shape.sortKeys.empty() ? 0 : shape.sortKeys.front();
    commands.SetInt("ViewSortBy"_id, std::abs(key));
    commands.SetBool("ViewSortByDesc"_id, key < 0);
    commands.SetInt("ViewThreadBy"_id, int(shape.threading));
    commands.SetBool("ViewDateGroups"_id, shape.groupByDate);

    // This is a copy, so the model keeps its filters. What the view mode itself filters is left
    // out, because the user did not choose it with this command.
    FilterChain filter = frame_.Model().GetQuickFilter();
    filter.RemoveByModes({FilterMode::ViewMode});
    commands.SetInt("ViewMessageFilter"_id, std::min<PropertyValue>(filter.GetChainGroup(), kOtherFilter));

    const TConfigDB& config = frame_.GetServices().config;
    // An empty identifier searches for null, which no entry matches, and so ends as kNoMode.
    // Otherwise the result is the position in the unsorted ViewModes(), as ModeAt expects.
    const auto indexOf = [&](const std::string& ident) -> PropertyValue {
        const std::vector<TViewMode*> modes = config.ViewModes();
        const auto at = std::ranges::find(modes, ident.empty() ? nullptr : config.FindViewModeByIdent(ident));
        return at == modes.end() ? kNoMode : at - modes.begin();
    };
    commands.SetInt("FolderViewMode"_id, indexOf(frame_.View().HolderMode()));
    commands.SetInt("ForcedViewMode"_id, indexOf(frame_.View().ForcedMode()));
    // These commands need the dialogs of ListDialogs, so they are hidden where that interface is
    // not registered.
    commands.SetVisible(
        {"ViewMLVColumns"_id, "ViewMessageAdvancedFilter"_id, "CreateMLTab"_id, "EditMLTab"_id},
        frame_.GetServices().interfaces.Find<ListDialogs>());
    runner_.UpdateEnabled();
}

// Each value is fixed as the position in ViewModes() before sorting, so sorting changes just the
// order shown. If the second of two modes sorts first, the items have the values 1, 0, and ModeAt
// still finds the right mode.
std::vector<DynamicItem> ViewCommands::Items(NameId) {
    const std::vector<TViewMode*> modes = frame_.GetServices().config.ViewModes();
    std::vector<DynamicItem> items;
    for (const TViewMode* mode : modes)
        items.push_back({.value = std::ssize(items), .caption = mode->GetCaption()});
    std::ranges::stable_sort(items, [&](const DynamicItem& a, const DynamicItem& b) {
        return CompareForList(*modes[a.value], *modes[b.value]);
    });
    return items;
}

// Null stands for no mode: kNoMode and positions past the end both give it, so callers must handle
// it.
TViewMode* ViewCommands::ModeAt(PropertyValue index) const {
    const std::vector<TViewMode*> modes = frame_.GetServices().config.ViewModes();
    return index >= 0 && index < std::ssize(modes) ? modes[index] : nullptr;
}

bool ViewCommands::HasRows(NameId) const { return frame_.Model().GetAcceptedCount() > 0; }
bool ViewCommands::HasMessage(NameId) const { return bool(frame_.CurrentMessage()); }
bool ViewCommands::HasList(NameId) const { return frame_.Model().Holder() != nullptr; }

// Filters that come from the view mode or from a defined tab do not count, so they alone do not
// enable "CancelDisplayFilter".
bool ViewCommands::IsFiltered(NameId) const {
    const FilterChain& filter = frame_.Model().GetQuickFilter();
    return filter.HasMode(FilterMode::Command) || filter.HasMode(FilterMode::SearchTab);
}

// Closing suits both kinds of tab. Editing needs a tab with a definition, and saving needs a
// search tab.
bool ViewCommands::SuitsTab(NameId command) const {
    return (frame_.Tabs().IsDefinitionSelected() && command != "SaveQSTab"_id) ||
           (frame_.Tabs().IsSearchSelected() && command != "EditMLTab"_id);
}

// A new column replaces the whole order but keeps the direction of the primary key: column 4
// chosen while the key is -2 gives {-4}. The direction command keeps the columns and gives all
// keys one sign: {2, -5} becomes {-2, -5} when on and {2, 5} when off.
void ViewCommands::Sort(TProperty& command) {
    TXTVColumns& columns = frame_.Tree().Columns();
    std::vector<int> keys = columns.GetSortOrder();
    if (command.Id() == "ViewSortBy"_id)
        keys = {static_cast<int>(command.GetInt()) * (columns.PrimarySortKey() < 0 ? -1 : 1)};
    else
        for (int& key : keys) key = command.GetBool() ? -std::abs(key) : std::abs(key);
    columns.SetSortOrder(std::move(keys));
}

// The range is checked before the cast, so a number that is no Threading value is ignored.
void ViewCommands::Thread(TProperty& kind) {
    if (kind.GetInt() >= 0 && kind.GetInt() < kThreadingCount)
        frame_.View().SwitchThreading(Threading(kind.GetInt()));
}

void ViewCommands::GroupByDate(TProperty& isOn) { frame_.View().SetDateGrouping(isOn.GetBool()); }

// "CancelDisplayFilter" is treated as group 0. Groups of 0 or less select the tab for all messages
// instead of setting a filter.
void ViewCommands::Filter(TProperty& command) {
    const PropertyValue group = command.Id() == "ViewMessageFilter"_id ? command.GetInt() : 0;
    if (group <= 0) return frame_.Tabs().Choose([this] { frame_.Tabs().SelectAll(); });
    const TXTMessages::Fill fill(frame_.Model());
    frame_.Model().RemoveFilterModes({FilterMode::Command});
    frame_.Model().SetQuickFilter(TXTMLFilter::OfGroup(static_cast<int>(group)));
}

void ViewCommands::ShowLike(TProperty& column) {
    frame_.ShowOnlyLike(frame_.CurrentMessage(), static_cast<int>(column.GetInt()));
}

// The dialog starts with the present filter as text, without the parts that come from the view
// mode or a tab, since those stay in force by themselves. If no such part is left, the text is
// empty. Cancelling leaves the model untouched.
void ViewCommands::FilterByCondition(TProperty&) {
    FilterChain present = frame_.Model().GetQuickFilter();
    present.RemoveByModes({FilterMode::ViewMode, FilterMode::SearchTab, FilterMode::Tab});
    std::string text = present.empty() ? std::string() : present.ToCondition().GetText();
    auto* dialogs = frame_.GetServices().interfaces.Find<ListDialogs>();
    if (!dialogs || !dialogs->EditDisplayCondition(text, &frame_)) return;
    // Created after the dialog has closed, so that the model is not held while the user types. It
    // spans both the removal and the new filter.
    const TXTMessages::Fill fill(frame_.Model());
    frame_.Model().RemoveFilterModes({FilterMode::Command});
    frame_.Model().SetQuickFilter(TXTMLFilter::OfCondition(text, FilterMode::Command));
}

void ViewCommands::EditColumns(TProperty&) {
    TDataContainer mode = frame_.View().GetEditedMode();
    auto* dialogs = frame_.GetServices().interfaces.Find<ListDialogs>();
    // Must be read before the dialog, which edits `mode` in place.
    const std::string oldName = mode.Get(TViewMode::kName);
    if (!dialogs || !dialogs->EditViewMode(mode, &frame_)) return;
    frame_.View().ReplaceMode(mode);

    // A new name also goes to the stored mode.
    auto& config = frame_.GetServices().config;
    TViewMode* stored = config.FindViewModeByIdent(mode.Get(TViewMode::kIdent));
    if (!stored || mode.Get(TViewMode::kName) == oldName) return;
    // The name alone is copied to the stored mode; the other edits reach the view through
    // ReplaceMode. The name is set in memory before the write, so the items are refreshed even if
    // writing fails.
    stored->Set(TViewMode::kName, mode.Get(TViewMode::kName));
    if (const Status written = config.Write(*stored); !written) TellUser(written.error().text);
    frame_.Commands().Manager().RefreshDynamic("QueryViewModes"_id);
}

// A Finder treats both commands as a choice for its holder. Elsewhere the forced mode is kept by
// identifier, and an empty one means that none is forced. Publish then shows the positions that
// are really in effect.
void ViewCommands::ChooseMode(TProperty& command) {
    const TViewMode* mode = ModeAt(command.GetInt());
    if (command.Id() == "FolderViewMode"_id || frame_.Role() == ListRole::Finder)
        frame_.View().SetHolderMode(mode);
    else
        frame_.View().SetForcedMode(mode ? mode->Get(TViewMode::kIdent) : std::string());
    Publish();
}

// A valid position overwrites that mode with the view's present state. Any other value, such as
// -1, creates a new mode.
void ViewCommands::SaveMode(TProperty& index) {
    Services& services = frame_.GetServices();
    TViewMode* target = ModeAt(index.GetInt());
    if (target) {
        AssignViewMode(*target, frame_.View().GetEditedMode());
        if (const Status stored = services.config.Write(*target); !stored) TellUser(stored.error().text);
        frame_.View().ModeWasSaved(*target);
        return;
    }
    // The suggested name counts on from the present modes: with four stored, the number is 5.
    // Without ListDialogs the mode is stored under this name.
    const std::string name = FormatText(NamedText::ListNewViewMode, services.config.ViewModes().size() + 1);
    std::unique_ptr<TViewMode> mode = services.config.NewViewModeFrom(TViewMode(), name);
    AssignViewMode(*mode, frame_.View().GetEditedMode());
    auto* dialogs = services.interfaces.Find<ListDialogs>();
    // Cancelling drops the unstored mode, and the view keeps its changes.
    if (dialogs && !dialogs->EditViewMode(*mode, &frame_)) return;
    frame_.View().Reload(); // The changes now belong to the new mode.
    // Put takes over the mode, so the view must be given the object that Put returns and not the
    // emptied pointer.
    frame_.View().SetHolderMode(&services.config.Put(std::move(mode)));
    frame_.Commands().Manager().RefreshDynamic("QueryViewModes"_id);
}

void ViewCommands::BrowseDeleted(TProperty& isOn) { frame_.SetBrowseDeleted(isOn.GetBool()); }

// Sets the command and the bar together so that they agree. It stores nothing, which lets the
// constructor use it to apply a setting.
void ViewCommands::ShowTabs(bool isShown) {
    frame_.Commands().SetBool("ViewMsgListTabs"_id, isShown, &runner_);
    frame_.Tabs().Bar().setVisible(isShown);
}

// The main window and list windows keep separate settings. In other roles the choice lasts as long
// as the frame.
void ViewCommands::ToggleTabs(TProperty& isOn) {
    ShowTabs(isOn.GetBool());
    Settings& settings = frame_.GetServices().settings;
    if (frame_.Role() == ListRole::MainWindow) settings.Set<"MsgListTabs">(isOn.GetBool());
    if (frame_.Role() == ListRole::ListWindow) settings.Set<"Viewer/MsgListTabs">(isOn.GetBool());
}

void ViewCommands::TabCommand(TProperty& command) {
    if (command.Id() == "EditMLTab"_id)
        frame_.Tabs().EditTab();
    else if (command.Id() == "CloseMLTab"_id)
        frame_.Tabs().Choose([this] { frame_.Tabs().CloseTab(); });
    else
        frame_.Tabs().CreateTab(command.Id() == "SaveQSTab"_id);
}

// Another list of the window that has the focus selects its own rows.
void ViewCommands::SelectAll(TProperty&) {
    QWidget* focused = frame_.window()->focusWidget();
    if (auto* list = qobject_cast<QAbstractItemView*>(focused)) return list->selectAll();
    // Without a focused widget both casts give null. Then, or if the focused tree allows just one
    // selected row, the frame's own list is used.
    auto* tree = dynamic_cast<TXTreeView*>(focused);
    (tree && tree->Nodes().IsMultiSelect() ? *tree : frame_.Tree()).Nodes().SelectAll();
}

// The first matching row is taken as a default, and a later row replaces it if its direction
// matches: "last" for flagged messages starts as NextFlagged and ends as LastFlagged. Each command
// bound to Go needs a row in kMoves, because `move` is dereferenced unchecked.
void ViewCommands::Go(TProperty& command) {
    std::optional<Move> move;
    for (const auto& row : kMoves)
        if (row.command == command.Id() && (!move || row.direction == NameId(command.GetInt())))
            move = row.move;
    if (command.Id() == "MLVMoveToUnread"_id)
        frame_.MoveToUnread(*move);
    else
        frame_.MoveTo(*move);
}

// The flag is false for "next" alone, so an unknown direction counts as the opposite one.
void ViewCommands::GoToViewed(TProperty& direction) {
    frame_.GetReading().MoveToViewed(NameId(direction.GetInt()) != "next"_id);
}

void ViewCommands::SmartSpace(TProperty&) { frame_.GetReading().SmartSpace(); }

}
