/*
 * Declares the link between a frame and its view commands: private handlers and conditions, found
 * through kCommands, act on the frame, and Publish carries the frame's state back to the commands.
 */
#pragma once

#include "msglist/list/MessageListFrame.h"
#include "ui/controls/CommandTable.h"

namespace mailer::msglist {

// The commands that sort, group and filter a frame's list, manage its tabs, and move in it.
class ViewCommands final : private IDynamicItemProvider {
public:
    explicit ViewCommands(TMessageListFrame& frame);
    ~ViewCommands() override;

    // Needed after a change that the watched events do not report; it may be called repeatedly,
    // since it just sets values from the frame.
    void Publish();

private:
    std::vector<DynamicItem> Items(NameId query) override;
    TViewMode* ModeAt(PropertyValue index) const;
    void ShowTabs(bool isShown);

    void Sort(TProperty& command);
    void Thread(TProperty& kind);
    void GroupByDate(TProperty& isOn);
    void Filter(TProperty& command);
    void ShowLike(TProperty& column);
    void FilterByCondition(TProperty&);
    void EditColumns(TProperty&);
    void ChooseMode(TProperty& command);
    void SaveMode(TProperty& index);
    void BrowseDeleted(TProperty& isOn);
    void ToggleTabs(TProperty& isOn);
    void TabCommand(TProperty& command);
    void SelectAll(TProperty&);
    void Go(TProperty& command);
    void GoToViewed(TProperty& direction);
    void SmartSpace(TProperty&);

    bool HasRows(NameId) const;
    bool HasMessage(NameId) const;
    bool HasList(NameId) const;
    bool IsFiltered(NameId) const;
    bool SuitsTab(NameId command) const;
    static const Command<ViewCommands> kCommands[];

    TMessageListFrame& frame_;
    CommandRunner<ViewCommands> runner_;
    // Declared last and so destroyed first, while runner_, which the callbacks use through
    // Publish, still exists.
    std::vector<EventWatcher> watchers_;
};

}
