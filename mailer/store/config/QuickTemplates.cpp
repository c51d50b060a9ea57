/*
 * Keeps the templates as stored objects and, beside them, a map of their texts under trimmed,
 * case-folded handles. The objects are read without a lock, while the map is guarded by
 * textsMutex_, so that FindText can answer on other threads. The map is rebuilt from the objects
 * after each addition, deletion or change. A lookup across several storages goes from the
 * account's own to the common ones and then to shared templates of others.
 */
#include "store/config/QuickTemplates.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

std::string KeyOf(std::string_view handle) { return FoldCase(Trim(handle)); }

}

TQTStorage::TQTStorage(StoredFiles& files, const std::filesystem::path& accountFolder)
    : TDCStorageAbstract(files, accountFolder / DataFiles::AccountQuickTemplates.Name(files.Enciphered())) {}

std::unique_ptr<TStoredDC> TQTStorage::CreateByClassId(std::uint32_t classId) {
    // Templates and Find cast each object to TQTemplate unchecked, so no other class may be
    // created here.
    return classId == TQTemplate::kClassId ? std::make_unique<TQTemplate>() : nullptr;
}

std::vector<TQTemplate*> TQTStorage::Templates() const {
    std::vector<TQTemplate*> templates;
    for (TStoredDC* object : Objects()) templates.push_back(static_cast<TQTemplate*>(object));
    std::stable_sort(templates.begin(), templates.end(), [](const auto* a, const auto* b) {
        return CompareText(a->Get(TQTemplate::kHandle), b->Get(TQTemplate::kHandle)) < 0;
    });
    return templates;
}

TQTemplate* TQTStorage::Find(std::string_view handle) const {
    const std::string key = KeyOf(handle);
    for (TStoredDC* object : Objects())
        if (KeyOf(object->Get(TQTemplate::kHandle)) == key) return static_cast<TQTemplate*>(object);
    return nullptr;
}

Status TQTStorage::Change(TQTemplate& present, const TQTemplate& edited) {
    // Kept to restore the object in memory if writing fails.
    const TDataContainer before = present;
    present.AssignProperties(edited);
    Status status = Write(present);
    if (!status) present.AssignProperties(before);
    CollectTexts();
    return status;
}

void TQTStorage::CollectTexts() {
    std::map<std::string, Text, std::less<>> texts;
    for (const TStoredDC* object : Objects()) // of two with one handle, the older one counts
        texts.try_emplace(KeyOf(object->Get(TQTemplate::kHandle)),
                          Text{object->Get(TQTemplate::kText), object->Get(TQTemplate::kShared)});
    // The map is built before locking, so FindText waits only for the move.
    const std::lock_guard lock(textsMutex_);
    texts_ = std::move(texts);
}

std::optional<std::string> TQTStorage::FindText(std::string_view handle, bool onlyShared) const {
    const std::string key = KeyOf(handle);
    const std::lock_guard lock(textsMutex_);
    const auto found = texts_.find(key);
    // A template without a handle is stored under the empty key; a blank handle must not find it.
    if (key.empty() || found == texts_.end() || (onlyShared && !found->second.shared)) return std::nullopt;
    return found->second.text;
}

std::optional<std::string> FindQuickTemplateText(std::string_view handle, const TQTStorage* own,
                                                 const TQTStorage* common,
                                                 std::span<const TQTStorage* const> others) {
    for (const TQTStorage* templates : {own, common})
        if (templates)
            if (auto text = templates->FindText(handle, false)) return text;
    // The list may contain the account's own storage, which was already asked without the limit to
    // shared templates.
    for (const TQTStorage* templates : others)
        if (templates && templates != own)
            if (auto text = templates->FindText(handle, true)) return text;
    return std::nullopt;
}

}
