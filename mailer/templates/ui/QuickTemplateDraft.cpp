#include "templates/ui/QuickTemplateDraft.h"

#include <algorithm>

#include "core/Unicode.h"

namespace mailer::templates {
namespace {

// Calls `visit` with each stored property and the member that holds it.
void ForEachField(auto& values, auto visit) {
    visit(TQTemplate::kName, values.name);
    visit(TQTemplate::kHandle, values.handle);
    visit(TQTemplate::kText, values.text);
    visit(TQTemplate::kShared, values.isShared);
    visit(TQTemplate::kForNew, values.forNew);
    visit(TQTemplate::kForReplies, values.forReplies);
    visit(TQTemplate::kForForwards, values.forForwards);
    visit(TQTemplate::kEditorKey, values.editorKey);
    visit(TQTemplate::kNewKey, values.newKey);
    visit(TQTemplate::kReplyKey, values.replyKey);
}

std::string UniqueHandle(const std::string& wanted, const auto& isTaken) {
    std::string handle = wanted;
    for (int number = 1; isTaken(handle); ++number) handle = wanted + std::to_string(number);
    return handle;
}

}

void QuickTemplateDraft::Reload() {
    items_.clear();
    done_.clear();
    undone_.clear();
    accounts_ = store_.Accounts().All();
    accounts_.insert(accounts_.begin(), Ref(&store_.Root()));
    std::erase_if(accounts_, [](const Ref<TUser>& account) { return !account->IsAvailable(); });
    for (const Ref<TUser>& account : accounts_)
        for (const TQTemplate* stored : store_.QuickTemplates(*account).Templates()) {
            QuickTemplateValues values;
            ForEachField(values, [&](const auto& property, auto& value) { value = stored->Get(property); });
            if (account->IsAccessible() || values.isShared)
                items_.emplace(++lastId_, Item{account, stored->StorageId(), values, values});
        }
    std::erase_if(accounts_, [this](const Ref<TUser>& account) {
        return !account->IsAccessible() && TemplatesOf(*account).empty();
    });
}

std::vector<QuickTemplateDraft::Id> QuickTemplateDraft::TemplatesOf(const TUser& account) const {
    std::vector<Id> ids;
    for (const auto& [id, item] : items_)
        if (item.account.get() == &account && item.present) ids.push_back(id);
    return ids;
}

const QuickTemplateValues* QuickTemplateDraft::Find(Id id) const {
    const auto found = items_.find(id);
    return found != items_.end() && found->second.present ? &*found->second.present : nullptr;
}

bool QuickTemplateDraft::IsHandleTaken(const TUser& account, std::string_view handle, Id except) const {
    const std::string key = FoldCase(handle);
    return std::ranges::any_of(TemplatesOf(account),
                               [&](Id id) { return id != except && FoldCase(Find(id)->handle) == key; });
}

QuickTemplateDraft::Id QuickTemplateDraft::Add(Ref<TUser> account, QuickTemplateValues values) {
    items_.emplace(++lastId_, Item{std::move(account)});
    Record(lastId_, std::move(values));
    return lastId_;
}

void QuickTemplateDraft::Record(Id id, State state) {
    Item& item = items_.at(id);
    if (state && (!item.present || item.present->handle != state->handle))
        state->handle = UniqueHandle(state->handle, [&](const std::string& handle) {
            return IsHandleTaken(*item.account, handle, id);
        });
    done_.push_back({id, std::exchange(item.present, std::move(state))});
    undone_.clear();
}

void QuickTemplateDraft::Step(std::vector<HistoryEntry>& from, std::vector<HistoryEntry>& to) {
    if (from.empty()) return;
    std::swap(items_.at(from.back().id).present, from.back().other);
    to.push_back(std::move(from.back()));
    from.pop_back();
}

bool QuickTemplateDraft::HasChanges() const {
    return std::ranges::any_of(items_,
                               [](const auto& each) { return each.second.present != each.second.stored; });
}

Status QuickTemplateDraft::Apply() {
    // Deletions come last, so that a failure never leaves a replaced template without its successor.
    for (const bool deletes : {false, true})
        for (auto& [id, item] : items_)
            if (item.present != item.stored && item.present.has_value() != deletes)
                if (Status status = Store(item); !status) return status;
    return {};
}

Status QuickTemplateDraft::Store(Item& item) {
    // The account may have been deleted meanwhile.
    if (!item.account->IsRoot() && !store_.Accounts().FindByNumber(item.account->Number())) return {};
    TQTStorage& storage = store_.QuickTemplates(*item.account);
    auto* stored = static_cast<TQTemplate*>(storage.FindById(item.storageId));
    if (!item.present) {
        if (const auto deleted = storage.Delete(item.storageId); !deleted) return deleted.error();
        item.storageId = TStoredDC::kNotStored;
        item.stored.reset();
        return {};
    }

    // Another window may have stored a template with this handle meanwhile.
    if (!item.stored || item.stored->handle != item.present->handle)
        item.present->handle = UniqueHandle(item.present->handle, [&](const std::string& handle) {
            const TQTemplate* other = storage.Find(handle);
            return other && std::ranges::none_of(items_, [&](const auto& each) {
                       return each.second.account == item.account &&
                              each.second.storageId == other->StorageId();
                   });
        });
    auto edited = std::make_unique<TQTemplate>();
    if (stored) edited->AssignProperties(*stored);
    ForEachField(*item.present,
                 [&](const auto& property, const auto& value) { edited->Set(property, value); });
    if (stored) {
        if (Status status = storage.Change(*stored, *edited); !status) return status;
    } else {
        const Result<TStoredDC*> added = storage.Add(std::move(edited));
        if (!added) return added.error();
        item.storageId = (*added)->StorageId();
    }
    item.stored = item.present;
    return {};
}

}
