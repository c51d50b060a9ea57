#include "store/folders/FolderIdList.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "core/Ascii.h"

namespace mailer {

namespace {

constexpr std::string_view kSpecial = "/,:";

// Inside a path "/" says that the next character separates nothing. Other characters may follow a "/" of the
// path itself.
std::string Escape(std::string_view path) {
    std::string text;
    for (const char c : path) {
        if (kSpecial.find(c) != kSpecial.npos) text += '/';
        text += c;
    }
    return text;
}

std::string TakePath(std::string_view& text) {
    std::string path;
    while (!text.empty() && text.front() != ',') {
        if (text.size() > 1 && text[0] == '/' && kSpecial.find(text[1]) != kSpecial.npos)
            text.remove_prefix(1);
        path += text.front();
        text.remove_prefix(1);
    }
    if (!text.empty()) text.remove_prefix(1);
    return path;
}

std::int64_t TakeNumber(std::string_view& text) {
    const std::size_t end = std::min(text.find_first_of(",:"), text.size());
    const std::string_view digits = Trim(text.substr(0, end));
    std::int64_t number = 0;
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    text.remove_prefix(end);
    return parsed.ptr == digits.data() + digits.size() ? number : 0;
}

bool TakeColon(std::string_view& text) {
    if (!text.starts_with(':')) return false;
    text.remove_prefix(1);
    return true;
}

}

TFolderIDList::TFolderIDList(const MailStore& store, std::string_view text) {
    while (!text.empty()) {
        Entry entry{.folderId = TakeNumber(text)};
        if (TakeColon(text)) entry.uniqueId = TakeNumber(text);
        TakeColon(text);
        const std::string path = TakePath(text);
        if (entry.folderId <= 0 || entry.uniqueId <= 0) continue;
        if (!store.FindFolderByIds(entry.folderId, entry.uniqueId))
            if (const TMailFolder* folder = store.FindFolder(path))
                entry = {folder->GetFolderId(), folder->GetUniqueId()};
        Add(entry);
    }
}

std::vector<TFolderIDList::StoredEntry> TFolderIDList::ReadEntries(std::string_view text) {
    std::vector<StoredEntry> entries;
    while (!text.empty()) {
        const std::string_view all = text;
        TakeNumber(text);
        if (TakeColon(text)) TakeNumber(text);
        TakeColon(text);
        std::string path = TakePath(text);
        const std::size_t separator = text.empty() ? 0 : 1;
        entries.push_back(
            {std::string(all.substr(0, all.size() - text.size() - separator)), std::move(path)});
    }
    return entries;
}

void TFolderIDList::Add(Entry entry) {
    const auto place = std::ranges::lower_bound(entries_, entry);
    if (place == entries_.end() || *place != entry) entries_.insert(place, entry);
}

void TFolderIDList::Add(const TMailFolder& folder) { Add({folder.GetFolderId(), folder.GetUniqueId()}); }

bool TFolderIDList::Contains(const TMailFolder& folder) const {
    for (const TMailFolder* each = &folder; each; each = includeSubfolders ? each->Parent() : nullptr)
        if (std::ranges::binary_search(entries_, Entry{each->GetFolderId(), each->GetUniqueId()}))
            return true;
    return false;
}

std::vector<TMailFolder*> TFolderIDList::GetFolders(const MailStore& store) const {
    std::vector<TMailFolder*> folders;
    for (const Entry& entry : entries_)
        if (TMailFolder* folder = store.FindFolderByIds(entry.folderId, entry.uniqueId))
            folders.push_back(folder);
    return folders;
}

std::vector<TMailFolder*> TFolderIDList::GetFoldersAndBelow(const MailStore& store) const {
    std::vector<TMailFolder*> folders;
    std::set<const TMailFolder*> seen;
    const auto add = [&](TMailFolder& folder, auto& self) -> void {
        if (!seen.insert(&folder).second) return;
        if (!folder.IsRoot() && !folder.IsVirtual()) folders.push_back(&folder);
        for (TMailFolder* below : folder.Subfolders()) self(*below, self);
    };
    for (TMailFolder* folder : GetFolders(store)) add(*folder, add);
    return folders;
}

std::string TFolderIDList::GetText(const MailStore& store) const {
    std::vector<std::string> texts;
    for (const Entry& entry : entries_) {
        std::string text = std::to_string(entry.folderId) + ":" + std::to_string(entry.uniqueId);
        if (const TMailFolder* folder = store.FindFolderByIds(entry.folderId, entry.uniqueId))
            text += ":" + Escape(folder->GetPath());
        texts.push_back(std::move(text));
    }
    return Join(texts, ",");
}

}
