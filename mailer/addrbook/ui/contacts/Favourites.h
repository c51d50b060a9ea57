#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "ui/definitions/Properties.h"

namespace mailer::addrbook {

// Fills the menus of favourite contacts and groups in all windows.
class FavouritesMenu final : public IDynamicItemProvider {
public:
    explicit FavouritesMenu(BookContext& context);
    ~FavouritesMenu() override;

    std::vector<DynamicItem> Items(NameId query) override;
    // Returns an empty text for a value that was never offered.
    std::string RecipientOf(std::int64_t value) const;

private:
    PropertyValue ValueOf(const std::string& recipient);

    BookContext& context_;
    std::vector<std::string> recipients_; // by value; it only grows, so that open menus stay right
    EventWatcher watcher_;
};

}
