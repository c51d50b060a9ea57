#pragma once

#include <vector>

#include "addrbook/ui/history/Correspondents.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
class TFldTabHandler;
}

namespace mailer::addrbook {

// The list on the folder pane's "Addresses" tab. A row's data is CorrespondentList::KeyOf its address.
class HistoryView final : public TXTreeView {
public:
    // `set` stores the columns and the sort order.
    HistoryView(CorrespondentList& list, TFldTabHandler& set);

    // Selects the address now, or as soon as it has a row.
    void SelectAddress(const std::string& address);

    std::function<void(bool isShown)> onVisibilityChanged;

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void Fill();

    CorrespondentList& list_;
    std::uint64_t wanted_ = 0;
    std::vector<EventWatcher> watchers_;
};

}
