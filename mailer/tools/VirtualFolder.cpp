#include "tools/VirtualFolder.h"

#include <algorithm>

#include "store/folders/FolderStorage.h"
#include "store/folders/MailStore.h"

namespace mailer::tools {

namespace {

constexpr Property<std::int32_t> kSourceCount{1000, "SourceCount"};
// Twice the index of the source is added to these.
constexpr std::uint32_t kFolderId = 1001, kUniqueId = 1002;
// The ids from 10000 on belong to the view modes.
constexpr std::size_t kMaxSources = 4499;

}

std::vector<std::pair<std::int64_t, std::int64_t>> TVirtualMailFolder::GetSourceIds() const {
    std::vector<std::pair<std::int64_t, std::int64_t>> ids;
    const auto count =
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(Get(kSourceCount), 0, kMaxSources));
    for (std::uint32_t i = 0; i < count; ++i)
        ids.emplace_back(GetInteger64(kFolderId + 2 * i), GetInteger64(kUniqueId + 2 * i));
    return ids;
}

std::vector<TMailFolder*> TVirtualMailFolder::GetSourceFolders() const {
    std::vector<TMailFolder*> folders;
    for (const auto& [folderId, uniqueId] : GetSourceIds())
        if (TMailFolder* folder = Store().FindFolderByIds(folderId, uniqueId);
            folder && folder->Account().IsAccessible())
            folders.push_back(folder);
    return folders;
}

void TVirtualMailFolder::SetSourceFolders(const std::vector<TMailFolder*>& folders) {
    auto ids = GetSourceIds();
    std::erase_if(ids, [this](const auto& id) {
        const TMailFolder* folder = Store().FindFolderByIds(id.first, id.second);
        return !folder || folder->Account().IsAccessible();
    });
    for (const TMailFolder* folder : folders)
        if (const std::pair id(folder->GetFolderId(), folder->GetUniqueId());
            folder != this && ids.size() < kMaxSources && std::ranges::count(ids, id) == 0)
            ids.push_back(id);
    Set(kSourceCount, static_cast<std::int32_t>(ids.size()));
    for (std::uint32_t i = 0; i < ids.size(); ++i) {
        SetValue(kFolderId + 2 * i, ids[i].first);
        SetValue(kUniqueId + 2 * i, ids[i].second);
    }
}

void RegisterVirtualFolderClasses(TFolderCreator& creator) {
    creator.RegisterFolderClass(TFilterMailFolder::kClassId,
                                [] { return std::make_unique<TFilterMailFolder>(); });
    creator.RegisterFolderClass(TReferencesMailFolder::kClassId,
                                [] { return std::make_unique<TReferencesMailFolder>(); });
}

std::vector<TFilterMailFolder*> CollectVirtualFolders(const MailStore& store) {
    std::vector<Ref<TUser>> accounts = store.Accounts().All();
    accounts.emplace_back(&store.Root());
    std::vector<TFilterMailFolder*> found;
    for (const Ref<TUser>& account : accounts)
        for (TMailFolder* folder : store.Folders(*account).All())
            if (auto* filter = dynamic_cast<TFilterMailFolder*>(folder)) found.push_back(filter);
    return found;
}

}
