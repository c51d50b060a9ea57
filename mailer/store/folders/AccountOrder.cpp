#include "store/folders/AccountOrder.h"

#include <algorithm>
#include <list>

#include "core/Ascii.h"
#include "store/folders/MailStore.h"

namespace mailer {

std::filesystem::path AccountOrderFile(const AccountList& accounts) {
    const std::vector<Ref<TUser>> all = accounts.All();
    // Only such a log-on hides accounts.
    const bool isRestricted = std::ranges::any_of(
        all, [](const auto& each) { return each->GetAvailability() == TUser::Availability::Hidden; });
    const auto own = std::ranges::find_if(all, [](const auto& each) { return each->IsAvailable(); });
    return (isRestricted && own != all.end() ? **own : accounts.Root()).GetFile(DataFiles::AccountOrder);
}

Status LoadOwnOrder(MailStore& store) {
    const std::filesystem::path file = AccountOrderFile(store.Accounts());
    if (file == store.Root().GetFile(DataFiles::AccountOrder)) return {};
    const auto text = store.Context().files.Read(file);
    if (!text) return text.error().kind == ErrorKind::NotFound ? Status() : text.error();
    const std::vector<std::string_view> lines = SplitLines(*text);
    return RestoreOrder(store, {lines.begin(), lines.end()});
}

Status RestoreOrder(MailStore& store, const std::vector<std::string>& lines) {
    const std::vector<MailStore::TopEntry> present = store.GetOrder();
    std::list<MailStore::TopEntry> order;
    const auto lineOf = [](const MailStore::TopEntry& entry) {
        const auto* account = std::get_if<Ref<TUser>>(&entry);
        return account ? "\\\\" + (*account)->GetName() : "\\\\\\" + std::get<TMailFolder*>(entry)->GetName();
    };
    for (const std::string& line : lines)
        if (const auto entry = std::ranges::find(present, line, lineOf);
            entry != present.end() && std::ranges::find(order, *entry) == order.end())
            order.push_back(*entry);
    auto place = order.begin();
    for (const MailStore::TopEntry& entry : present) {
        const auto found = std::ranges::find(order, entry);
        place = std::next(found != order.end() ? found : order.insert(place, entry));
    }
    const std::vector<MailStore::TopEntry> restored(order.begin(), order.end());
    return restored == present ? Status() : store.SetOrder(restored);
}

}
