#include "imap/folders/FolderChoices.h"

#include <algorithm>

#include "core/Unicode.h"
#include "imap/folders/TreeSync.h"

namespace mailer::imap {

namespace {

using Item = FolderChoices::Item;

template <class Settings>
FolderChoices::Download DownloadOf(const Settings& settings) {
    const auto valid = [&](const Property<std::int32_t>& property) {
        return std::clamp(settings.Get(property), 0, 2);
    };
    return {DownloadMode(valid(ImapProperty::DownloadMode)),
            DownloadKind(valid(ImapProperty::DownloadUnread)),
            DownloadKind(valid(ImapProperty::DownloadRead))};
}

void Sort(std::vector<Item*>& items) {
    std::vector<std::pair<std::string, Item*>> keyed;
    for (Item* item : items)
        keyed.emplace_back(IsSameMailbox(item->server.rawName, "INBOX") ? "" : FoldCase(item->name), item);
    std::ranges::stable_sort(keyed, {}, [](const auto& each) -> const std::string& { return each.first; });
    std::ranges::transform(keyed, items.begin(), [](const auto& each) { return each.second; });
}

void Collect(const std::vector<Item*>& items, std::vector<Item*>& all) {
    for (Item* item : items) Collect(all.emplace_back(item)->children, all);
}

}

bool Item::HasSubscribedBranch() const {
    return isSubscribed || std::ranges::any_of(children, &Item::HasSubscribedBranch);
}

// A parent that the server does not list is added as not selectable.
Item& FolderChoices::Add(const ServerFolder& folder) {
    const auto [place, isNew] = items_.try_emplace(MailboxKey(folder.rawName));
    Item& item = place->second;
    if (!isNew) return item;
    const auto [parentName, name] = SplitMailboxName(folder.rawName, folder.delimiter);
    item.server = folder;
    item.name = name;
    if (!parentName.empty()) item.parent = &Add({parentName, folder.delimiter, false, false});
    (item.parent ? item.parent->children : top_).push_back(&item);
    return item;
}

void FolderChoices::Install(const FolderListing& listing, const FolderTree& tree) {
    const auto before = std::exchange(items_, {});
    top_.clear();
    account_ = DownloadOf(tree.Account());
    for (const ServerFolder& folder : listing.folders) Add(folder).server = folder;
    for (const TMailFolder* folder : tree.All()) {
        Item* item = folder->IsImap() ? Find(folder->Get(FolderProperty::ImapName)) : nullptr;
        if (!item) continue;
        item->folder = folder->Number();
        item->download = item->storedDownload = DownloadOf(*folder);
    }
    Sort(top_);
    for (auto& [key, item] : items_) {
        Sort(item.children);
        item.isSubscribed = item.server.isSubscribed;
        const auto found = before.find(key);
        if (found == before.end()) continue;
        const Item& old = found->second;
        if (old.isSubscribed != old.server.isSubscribed) item.isSubscribed = old.isSubscribed;
        if (old.download != old.storedDownload) item.download = old.download;
    }
}

std::vector<Item*> FolderChoices::All() const {
    std::vector<Item*> all;
    Collect(top_, all);
    return all;
}

Item* FolderChoices::Find(const std::string& rawName) {
    const auto found = items_.find(MailboxKey(rawName));
    return found == items_.end() ? nullptr : &found->second;
}

FolderChoices::Download FolderChoices::Effective(const Item& item) const {
    if (item.download.mode != DownloadMode::Inherit) return item.download;
    const Item* above = item.parent;
    while (above && above->download.mode != DownloadMode::SubTree) above = above->parent;
    const Download& source = above ? above->download : account_;
    return {DownloadMode::Inherit, source.unread, source.read};
}

void FolderChoices::SetKind(Item& item, DownloadKind Download::* which, DownloadKind kind) const {
    item.download = Effective(item);
    item.download.*which = kind;
    if (item.download.mode == DownloadMode::Inherit) item.download.mode = DownloadMode::Own;
}

bool FolderChoices::HasChanges() const {
    return std::ranges::any_of(items_, [](const auto& entry) {
        const Item& item = entry.second;
        return item.isSubscribed != item.server.isSubscribed || item.download != item.storedDownload;
    });
}

std::vector<SubscriptionChange> FolderChoices::SubscriptionChanges() const {
    std::vector<SubscriptionChange> changes;
    for (const Item* item : All())
        if (item->isSubscribed != item->server.isSubscribed)
            changes.push_back({item->server.rawName, item->isSubscribed});
    return changes;
}

void FolderChoices::RevertSubscriptions() {
    for (auto& [key, item] : items_) item.isSubscribed = item.server.isSubscribed;
}

Status FolderChoices::StoreDownloads(FolderTree& tree) {
    for (auto& [key, item] : items_) {
        if (item.download == item.storedDownload) continue;
        TMailFolder* folder = FindImapFolder(tree, item.server.rawName);
        if (!folder) {
            item.download = item.storedDownload;
            continue;
        }
        folder->Set(ImapProperty::DownloadMode, static_cast<std::int32_t>(item.download.mode));
        folder->Set(ImapProperty::DownloadUnread, static_cast<std::int32_t>(item.download.unread));
        folder->Set(ImapProperty::DownloadRead, static_cast<std::int32_t>(item.download.read));
        if (auto saved = folder->Save(); !saved) return saved;
        item.storedDownload = item.download;
    }
    return {};
}

}
