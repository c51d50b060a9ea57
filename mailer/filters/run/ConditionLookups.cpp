#include "filters/run/ConditionLookups.h"

#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "core/NameList.h"
#include "core/Unicode.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"

namespace mailer::filters {

namespace {

bool IsInOneOf(const addrbook::Contact& contact, std::string_view groups) {
    for (const addrbook::GroupPtr& group : contact.Groups())
        for (const std::string& name : SplitNameList(FoldCase(groups), '+'))
            if (name == FoldCase(group->Handle()) || name == FoldCase(group->DisplayName())) return true;
    return false;
}

}

SourceContext MakeSourceContext(const MailStore& store, addrbook::AddressBooks* books) {
    SourceContext context{.clock = &store.Context().clock, .dataFolder = store.Context().dataFolder};
    context.findColourGroup = [&groups = store.ColorGroups()](std::int32_t key) {
        const TColorGroup group = groups.ColorGroupFor(static_cast<std::uint32_t>(key));
        return group.handle == TColorGroup::kDefaultHandle ? std::nullopt : std::optional(group.GetCaption());
    };
    if (!books) return context;
    context.findContact = [books](std::string_view address, std::string_view groups,
                                  std::string_view book) -> Result<std::optional<std::string>> {
        // The editor joins several books by commas, but one name may contain a comma too.
        std::vector<std::string_view> names{book};
        if (book.find(',') != book.npos)
            for (const std::string_view name : Split(book, ','))
                if (!Trim(name).empty()) names.push_back(Trim(name));
        Status answered = books->CheckLookup(book, groups);
        if (names.size() > 1 && !answered) {
            answered = {};
            for (std::size_t i = 1; i < names.size() && answered; ++i)
                answered = books->CheckLookup(names[i], groups);
        }
        for (const std::string_view name : names)
            for (const addrbook::Contact& contact : books->FindItemByAddressInBook(address, name))
                if (Trim(groups).empty() || IsInOneOf(contact, groups))
                    return std::optional(contact->DisplayName().empty() ? contact->GetName()
                                                                        : contact->DisplayName());
        if (!answered) return answered.error();
        return std::optional<std::string>();
    };
    return context;
}

}
