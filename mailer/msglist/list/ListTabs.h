#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "msglist/list/MessageListFrame.h"

class QTabBar;

namespace mailer::msglist {

// Properties of a TMessageListTab that only the list uses. The numbers are stored.
namespace TabProperty {
inline constexpr Property<bool> InMainWindow{230, "InMainWindow", true};
inline constexpr Property<bool> InListWindow{231, "InListWindow", true};
inline constexpr Property<bool> InFinder{232, "InFinder"};
inline constexpr Property<bool> IncludeSubfolders{237, "IncludeSubfolders"};
inline constexpr Property<std::int32_t> KeepsFilters{245, "KeepsFilters"}; // 1: those of the tab before stay
}

// The values of TMessageListTab::kFolderChoice.
enum class TabFolders { Unchanged, Current, CurrentAndBelow, Listed, ListedAndCurrent };

// Returns the caption of a quick-search tab: the pattern with the text in place of each single "%".
std::string SearchTabCaption(std::string_view pattern, std::string_view text);

// The tabs below a message list: "All", the user's tabs, saved quick searches and "Information".
class ListTabs {
public:
    explicit ListTabs(TMessageListFrame& frame);

    QTabBar& Bar() const { return *bar_; }
    // Reads the user's tabs again.
    void RebuildTabs();
    // The frame has another source; the selected tab applies to it.
    void SourceChanged();
    // Runs a change that the user has asked for. The words of a search leave its box if they no longer filter
    // the list.
    void Choose(const std::function<void()>& change);
    // Selects "All", which removes all filters but the view mode's.
    void SelectAll();
    // Selects the tab that shows the messages with this text, after adding it if necessary.
    void SelectSearch(const std::string& text);

    bool IsDefinitionSelected() const { return selected_.kind == Tab::Definition; }
    bool IsSearchSelected() const { return selected_.kind == Tab::Search; }
    // With `fromSearch`, the selected quick search becomes the new tab.
    void CreateTab(bool fromSearch);
    void EditTab();
    void CloseTab() { Close(selected_); }

private:
    struct Tab {
        enum Kind { All, Definition, Search, Information } kind = All;
        std::uint32_t id = 0;  // the storage id of a definition
        std::string text = {}; // of a search

        bool operator==(const Tab&) const = default;
    };

    TMessageListTab* DefinitionOf(const Tab& tab) const;
    Property<bool> RoleFlag() const;
    void Select(const Tab& tab);
    // Shows what the selected tab asks for, or the list `present` with the tab's filter and view mode.
    void Activate(const TMLHolders::Holder& present = nullptr);
    TMLHolders::Holder HolderOf(const TMessageListTab& definition) const;
    void Close(Tab tab);
    void Store(TMessageListTab& definition);

    TMessageListFrame& frame_;
    QTabBar* bar_;
    std::vector<Tab> tabs_;
    Tab selected_;
    std::vector<std::string> searches_;
    struct SearchedList {
        TMLHolders::Holder holder = {};        // null for the source's
        std::vector<TXTMLFilter> filters = {}; // of the tabs that it was made on
    };
    // The list that each search filters. Another source ends that.
    std::map<std::string, SearchedList> searchedLists_;
};

}
