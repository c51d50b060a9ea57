#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer::templates {

struct QuickTemplateValues {
    std::string name{}, handle{}, text{};
    bool isShared = false, forNew = false, forReplies = false, forForwards = false;
    std::int32_t editorKey = 0, newKey = 0, replyKey = 0;
    bool operator==(const QuickTemplateValues&) const = default;
};

// The working copy of all quick templates, with the history of the changes. The stores change only in Apply,
// so rules that run meanwhile never see a half-edited template. Main thread only.
class QuickTemplateDraft {
public:
    using Id = std::uint32_t; // of a template in this draft; never 0

    explicit QuickTemplateDraft(MailStore& store) : store_(store) { Reload(); }
    // Discards all changes and reads the stores again. Of a locked account, only shared templates are read.
    void Reload();

    // Returns the root user first, then the accounts that are accessible or share a template.
    const std::vector<Ref<TUser>>& Accounts() const { return accounts_; }
    std::vector<Id> TemplatesOf(const TUser& account) const;
    // Returns null for a deleted or unknown template.
    const QuickTemplateValues* Find(Id id) const;
    const Ref<TUser>& AccountOf(Id id) const { return items_.at(id).account; }
    // Returns whether a template other than `except` has the handle, in any letter case.
    bool IsHandleTaken(const TUser& account, std::string_view handle, Id except) const;

    // Each of these is one step of the history. A handle that is taken gets a number.
    Id Add(Ref<TUser> account, QuickTemplateValues values);
    void Change(Id id, QuickTemplateValues values) { Record(id, std::move(values)); }
    void Delete(Id id) { Record(id, std::nullopt); }

    // Return the template that Undo or Redo would change, or 0.
    Id NextToUndo() const { return done_.empty() ? 0 : done_.back().id; }
    Id NextToRedo() const { return undone_.empty() ? 0 : undone_.back().id; }
    void Undo() { Step(done_, undone_); }
    void Redo() { Step(undone_, done_); }

    bool HasChanges() const;
    // Stores the templates that have changed here and leaves all others as they are stored. After an error,
    // the changes that were not stored remain and the call can be repeated.
    Status Apply();

private:
    using State = std::optional<QuickTemplateValues>; // nothing if the template does not exist
    struct Item {
        Ref<TUser> account;
        std::uint32_t storageId = TStoredDC::kNotStored;
        State stored{}, present{};
    };
    struct HistoryEntry {
        Id id;
        State other; // the state that this step brings back
    };

    void Record(Id id, State state);
    void Step(std::vector<HistoryEntry>& from, std::vector<HistoryEntry>& to);
    Status Store(Item& item);

    MailStore& store_;
    std::vector<Ref<TUser>> accounts_;
    std::map<Id, Item> items_;
    Id lastId_ = 0;
    std::vector<HistoryEntry> done_, undone_;
};

}
