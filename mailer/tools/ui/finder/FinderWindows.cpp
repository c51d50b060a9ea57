#include "tools/ui/finder/FinderWindows.h"

#include <algorithm>

#include "core/Log.h"
#include "msglist/model/ViewModes.h"
#include "store/config/ConfigDB.h"
#include "tools/ui/finder/MessageFinder.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

namespace {

// Results come from many folders, so unless the user has chosen other columns, the list shows the folder in
// place of the second date.
void OfferFolderColumn(TConfigDB& config) {
    TViewMode& mode = config.GetListKindViewMode(ListKind::SearchResults);
    if (!mode.Get(TViewMode::kOfListKind) || mode.Get(TViewMode::kFolderOffered)) return;
    mode.Set(TViewMode::kFolderOffered, true); // From now on, a missing column is the user's choice.
    using msglist::ColumnKind::Created, msglist::ColumnKind::Folder;
    for (int i = 0; i < msglist::kThreadingCount; ++i) {
        msglist::ViewLevel level = GetLevel(mode, msglist::Threading(i));
        const msglist::ViewLevel usual = GetLevel(config.DefaultViewMode(), msglist::Threading(i));
        constexpr auto kKind = &msglist::ViewColumn::kind;
        if (!std::ranges::equal(level.columns, usual.columns, {}, kKind, kKind)) continue;
        const auto date = std::ranges::find(level.columns, Created, &msglist::ViewColumn::kind);
        if (date == level.columns.end() ||
            std::ranges::count(level.columns, Folder, &msglist::ViewColumn::kind) > 0)
            continue;
        *date = {.kind = Folder, .width = std::max(date->width, msglist::DefaultLayoutWidth(Folder))};
        SetLevel(mode, msglist::Threading(i), level);
    }
    if (const Status written = config.Write(mode); !written) LogError("Finder", written.error().text);
}

}

FinderWindows::FinderWindows(Services& services, ServerSearch searchServer, SaveSearch saveSearch)
    : services_(services), searchServer_(std::move(searchServer)), saveSearch_(std::move(saveSearch)) {
    services.controller.Manager().AddDynamicProvider("QuerySearchHistory"_id, this);
    services.interfaces.Get<msglist::TMLHolders>().RegisterMsgListHolderClass(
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
    OfferFolderColumn(services_.config);
    TMessageFinder& window = *windows_.emplace_back(new TMessageFinder(*this, folder));
    window.show();
    window.activateWindow();
    PassKeysTo(window);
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
