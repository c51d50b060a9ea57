#pragma once

#include <QPointer>
#include <QWidget>

#include "tools/MessageSearch.h"
#include "ui/definitions/Properties.h"

namespace mailer {
struct Services;
}

namespace mailer::tools {

class TMessageFinder;

// Opens and keeps the Message Finder windows, and fills their search history menu. Main thread only.
class FinderWindows final : private IDynamicItemProvider {
public:
    // Offers to create a virtual folder for a search.
    using SaveSearch =
        std::function<void(QWidget& owner, const TFindMsgParams&, const std::vector<TMailFolder*>&)>;

    FinderWindows(Services& services, ServerSearch searchServer, SaveSearch saveSearch);
    ~FinderWindows() override;

    // Checks the folder, or all folders of an account if given its root folder. Null stands for all accounts.
    QWidget& ShowMessageFinder(const TMailFolder* folder);
    // Returns false if the user wants a search to go on.
    bool StopSearches(bool mayAsk);

private:
    friend class TMessageFinder;

    std::vector<DynamicItem> Items(NameId query) override;

    Services& services_;
    const ServerSearch searchServer_;
    const SaveSearch saveSearch_;
    std::vector<QPointer<TMessageFinder>> windows_;
    QPointer<TMessageFinder> active_;
    // The text with which the next window starts.
    std::string lastSearchText_;
};

}
