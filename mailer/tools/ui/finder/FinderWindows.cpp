#include "tools/ui/finder/FinderWindows.h"

#include <algorithm>

#include "tools/ui/finder/MessageFinder.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

FinderWindows::FinderWindows(Services& services, ServerSearch searchServer, SaveSearch saveSearch)
    : services_(services), searchServer_(std::move(searchServer)), saveSearch_(std::move(saveSearch)) {
    services.controller.Manager().AddDynamicProvider("QuerySearchHistory"_id, this);
    services.interfaces.Find<msglist::TMLHolders>()->RegisterMsgListHolderClass(
        {.kind = msglist::HolderKind::SearchResults,
         .create = [](msglist::TMLHolders& holders,
                      const msglist::HolderSource&) { return std::make_shared<TMsgFinderHolder>(holders); },
         .lifetime = msglist::TMLHolders::Lifetime::Private});
}

FinderWindows::~FinderWindows() {
    for (const QPointer<TMessageFinder>& window : windows_) delete window;
    services_.controller.Manager().RemoveDynamicProvider("QuerySearchHistory"_id);
}

QWidget& FinderWindows::ShowMessageFinder(const TMailFolder* folder) {
    std::erase(windows_, nullptr);
    TMessageFinder& window = *windows_.emplace_back(new TMessageFinder(*this, folder));
    window.show();
    window.activateWindow();
    return window;
}

bool FinderWindows::StopSearches(bool mayAsk) {
    return std::ranges::all_of(std::vector(windows_),
                               [=](const auto& window) { return !window || window->StopSearch(mayAsk); });
}

std::vector<DynamicItem> FinderWindows::Items(NameId) {
    constexpr std::size_t kMaxItems = 10;
    std::vector<DynamicItem> items;
    for (const std::string& entry : active_ ? active_->GetSearchHistory() : std::vector<std::string>()) {
        if (items.size() == kMaxItems) break;
        DynamicItem& item = items.emplace_back();
        item.value = static_cast<PropertyValue>(items.size());
        item.caption =
            "&" + std::to_string(items.size() % 10) + " " +
            LiteralCaption(QString::fromStdString(TSearchHistoryItem::FromText(entry).GetCaption()))
                .toStdString();
        item.hasAccelerator = true;
    }
    return items;
}

}
