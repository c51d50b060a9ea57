#include "addrbook/ui/contacts/Favourites.h"

#include <algorithm>

#include "addrbook/ui/contacts/TextNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

constexpr NameId kQuery = "AddrBookFavorites"_id;

bool IsFavourite(const Contact& contact) {
    return contact->HasFlag(ContactFlag::Favourite) && !contact->GetDefaultAddress().empty();
}

// Returns a sort key that puts all subgroups directly after their group. The path as one text does not:
// "A b" sorts between "A" and "A/c".
auto TreeOrderOf(const BookContents& contents, const TAddressGroup& group) {
    std::vector<std::pair<std::string, EntryId>> steps{{SortKey(group.DisplayName()), group.id}};
    for (const GroupPtr& ancestor : contents.Ancestors(group))
        steps.emplace(steps.begin(), SortKey(ancestor->DisplayName()), ancestor->id);
    return steps;
}

}

FavouritesMenu::FavouritesMenu(BookContext& context) : context_(context) {
    TPropertyManager& manager = context.services.controller.Manager();
    manager.AddDynamicProvider(kQuery, this);
    watcher_ = context.changed.Watch([&manager] { manager.RefreshDynamic(kQuery); });
}

FavouritesMenu::~FavouritesMenu() { context_.services.controller.Manager().RemoveDynamicProvider(kQuery); }

PropertyValue FavouritesMenu::ValueOf(const std::string& recipient) {
    auto at = std::ranges::find(recipients_, recipient);
    if (at == recipients_.end()) at = recipients_.insert(at, recipient);
    return at - recipients_.begin();
}

std::string FavouritesMenu::RecipientOf(std::int64_t value) const {
    return value >= 0 && value < std::ssize(recipients_) ? recipients_[value] : "";
}

// A favourite group is a submenu of its favourite members and its favourite subgroups.
std::vector<DynamicItem> FavouritesMenu::Items(NameId) {
    std::vector<DynamicItem> items;
    const auto addContacts = [&](std::vector<Contact> contacts, int level) {
        std::ranges::stable_sort(contacts, [](const Contact& a, const Contact& b) {
            return CompareText(a->DisplayName(), b->DisplayName()) < 0;
        });
        for (const Contact& contact : contacts)
            items.push_back({.value = ValueOf(contact->GetQuotedNameAndAddress()),
                             .caption = contact->GetNameAndAddress(),
                             .image = context_.services.controller.Manager().Names().RegisterName(
                                 GlyphNameOf(*contact.item)),
                             .level = level});
    };
    const auto isListed = [](const GroupPtr& group) { return group->HasFlag(GroupFlag::Favourite); };
    for (const BookPtr& book : context_.OrdinaryBooks()) {
        const auto contents = book->Contents();
        std::vector<GroupPtr> groups;
        std::ranges::copy_if(contents->Groups(), std::back_inserter(groups), isListed);
        std::ranges::sort(groups, {}, [&](const GroupPtr& group) { return TreeOrderOf(*contents, *group); });
        for (const GroupPtr& group : groups) {
            const std::vector<GroupPtr> ancestors = contents->Ancestors(*group);
            const int level = static_cast<int>(std::ranges::count_if(ancestors, isListed));
            const bool skipsParent = !ancestors.empty() && !isListed(ancestors.front());
            const PropertyValue value = ValueOf(context_.RecipientOf({book, group}));
            std::vector<Contact> members = ContactsOf(book, group->id);
            std::erase_if(members, std::not_fn(IsFavourite));
            items.push_back(
                {.value = value,
                 .caption = (skipsParent ? ".../" : "") + group->DisplayName(),
                 .hint = contents->GetPath(*group),
                 .image = context_.services.controller.Manager().Names().RegisterName("AddrBookGroup"),
                 .level = level});
            if (members.empty() &&
                std::ranges::count_if(contents->CollectSubgroups(group->id), isListed) == 1)
                continue;
            items.push_back({.value = value,
                             .caption = GetLng(NamedText::FavMenuAllGroup),
                             .level = level + 1,
                             .hasAccelerator = true});
            items.push_back({.value = value, .level = level + 1, .isSeparator = true});
            addContacts(std::move(members), level + 1);
        }
    }
    std::vector<Contact> others = context_.books.Favourites();
    std::erase_if(others, [&](const Contact& each) {
        return !IsFavourite(each) || std::ranges::any_of(each.Groups(), isListed);
    });
    addContacts(std::move(others), 0);
    return items;
}

}
