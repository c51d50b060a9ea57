#pragma once

#include "msglist/list/MessageListFrame.h"
#include "ui/controls/CommandTable.h"

namespace mailer {
class HistoryCombo;
}

namespace mailer::msglist {

// The quick-search box "eSearch" of a frame: it focuses the next message that contains the typed text. A
// toolbar may take the box; otherwise it appears above the list when the user types there.
class QuickSearch {
public:
    explicit QuickSearch(TMessageListFrame& frame);
    ~QuickSearch();

    QWidget& Panel() const { return *panel_; }
    // Begins a new search with text that was typed into the list.
    void Open(const QString& typed);
    // Empties the box and gives the focus back to the list if the box has it.
    void Reset();
    // Handles a key of the box. Returns whether it was used.
    bool HandleKey(const QObject* receiver, int key, Qt::KeyboardModifiers modifiers);

private:
    // `step` is 0 to begin at the focused row, or 1 or -1 to begin after or before it.
    void RunQuickSearch(int step);
    void ShowNextHit();
    void ShowOutcome(bool isFound);
    // Finishes what waits for the list, or gives it up if the user has turned to another message.
    void ListChanged();
    void ShowFirstHit();
    void Select(TreeNode hit);
    void Hide();
    // Offers the texts of the selected account.
    void OfferHistory();

    void TakeText(TProperty& text);
    void Step(TProperty& command);
    void Filter(TProperty&);
    void Edit(TProperty& command);
    static const Command<QuickSearch> kCommands[];

    TMessageListFrame& frame_;
    QWidget* panel_;
    HistoryCombo* edit_;
    QTimer typingTimer_;
    bool hasFailed_ = false;
    bool awaitsFilter_ = false;  // A search has become a filter, whose first hit is to be selected.
    bool awaitsAllRows_ = false; // The hits are not among those of an earlier search.
    bool hasStepped_ = false;    // The user has gone on to another hit with an arrow key.
    MessageId startedAt_;        // the selected message when the user typed, or what was found since
    EventWatcher listWatcher_, folderWatcher_, modelWatcher_;

    // The latest search, and the sorted keys that it has found once it has ended.
    std::string typed_;
    bool backwards_ = false, skipsFocused_ = false;
    std::optional<std::vector<MessageKey>> hits_;
    std::stop_source search_{std::nostopstate};

    CommandRunner<QuickSearch> runner_;
};

}
