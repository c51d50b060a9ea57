#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredObjects.h"
#include "store/folders/FolderHandle.h"
#include "store/folders/FolderProperty.h"
#include "store/folders/SpecialUse.h"
#include "store/msgbase/Selecting.h"

namespace mailer {

class FolderTree;
class MailStore;
class TMailFolder;

// The roles that top folders have by their names. The numbers are stored with view settings.
enum class StandardFolder : int {
    None = 0,
    Inbox = 1,
    Outbox = 2,
    Trash = 3,
    Sent = 4,
    Known = 5,
    Names = 6,
    Quarantine = 8,
    Junk = 9,
    Chats = 10,
    Ticker = 11,
};

// The kind that a top folder with this stored name has.
StandardFolder StandardFolderOf(std::string_view storedName);

// What deleting a message means.
enum class DeleteMode : std::int32_t { ToTrash = 0, MarkOnly = 1, ToFolder = 2 };
struct DeleteTarget {
    DeleteMode mode = DeleteMode::MarkOnly;
    TMailFolder* folder = nullptr; // null for MarkOnly
};

// One mail folder: its settings and its place in its account's tree. Folders and trees belong to the main
// thread; other threads hold the folder's Handle(). The tree creates, moves and deletes folders.
//
// Changed settings are written by Save, or shortly afterwards by MailStore::Save.
class TMailFolder : public TStoredDC {
public:
    // The class id is stored. A folder of an unregistered class keeps it and acts as a local folder.
    explicit TMailFolder(std::uint32_t classId = 0) : classId_(classId) {}

    // Special folders override these.
    std::uint32_t ClassId() const override { return classId_; }
    virtual bool IsVirtual() const { return false; }
    virtual bool IsTemporary() const { return false; }
    virtual bool IsImap() const { return false; }
    // True for a folder that follows a conversation.
    virtual bool IsReferences() const { return false; }
    virtual bool HasMessageBase() const { return true; }
    // Whether its messages count in the folders above and in the account.
    virtual bool PropagatesCounters() const { return true; }
    // None for a local folder, whose role is a StandardFolder.
    virtual SpecialUse GetSpecialUse() const { return SpecialUse::None; }
    virtual int GetActionKind() const { return ActionKind::kLocal; }
    // Returns the stored name in readable form.
    virtual std::string GetTitle() const { return GetName(); }
    virtual bool ShowsInTickerAtFirst() const { return true; }

    std::uint32_t Number() const { return handle_->FolderNumber(); }
    const Ref<FolderHandle>& Handle() const { return handle_; }
    TUser& Account() const { return handle_->Account(); }
    FolderTree& Tree() const { return *tree_; }
    MailStore& Store() const;

    // Null for an account's root folder, which has no name and is never shown.
    TMailFolder* Parent() const { return parent_; }
    const std::vector<TMailFolder*>& Subfolders() const { return subfolders_; }
    bool IsRoot() const { return parent_ == nullptr; }
    bool IsTopFolder() const { return parent_ && parent_->IsRoot(); }
    bool IsSelfOrBelow(const TMailFolder& other) const;
    StandardFolder GetStandardFolder() const;

    std::string GetName() const { return Get(FolderProperty::Name); }
    // Returns the translated name of a standard folder, otherwise the title.
    std::string GetDisplayName() const;
    // Names from the top folder down, joined by "\".
    std::string GetRelativePath() const;
    // "\\Account\Inbox\Friends": what settings store; MailStore::FindFolder takes it. The root user has no
    // name there.
    std::string GetPath() const;
    // The same with display names.
    std::string GetDisplayPath() const;
    // Ids that stay when it is renamed or moved.
    std::int64_t GetFolderId() const { return Get(FolderProperty::FolderId); }
    std::int64_t GetUniqueId() const { return Get(FolderProperty::UniqueId); }
    // Both ids and the path, for texts that leave the program; MailStore::FindFolderByLink takes it.
    std::string GetIdText() const;

    FolderCounts GetCounts() const { return handle_->GetCounts(); }
    // Returns the sum over all folders below it. An account's sums are those of its root folder.
    FolderCounts GetSubfolderCounts() const { return below_; }

    // These hide the inherited functions, so that the store learns that it has something to save.
    template <class T>
    void Set(const Property<T>& property, std::type_identity_t<T> value) {
        SetValue(property.number, std::move(value));
    }
    void SetValue(std::uint32_t id, Value value);
    // Writes changed settings now, and notifies the watchers.
    Status Save();

    // Settings of the folder, or of its account where it has none.
    DeleteTarget GetDeleteTarget(bool alternative = false) const;
    PurgeLimits GetPurgeLimits() const;
    bool HoldsDeletedMail() const;    // A Trash or a folder below one, here or on the server.
    bool PurgesByAlternative() const; // by the settings of the alternative deletion
    bool GetCompressAfterEmpty() const;
    std::int32_t GetConfirmationAction() const;
    bool GetAskBeforeConfirmation() const;
    std::string GetNewMessageTemplate() const;
    std::string GetReplyTemplate() const; // If empty, the caller looks for the account's.
    std::string GetForwardTemplate() const;
    std::string GetConfirmationTemplate() const;
    std::string GetSaveTemplate() const;
    // "Name <address>" of sender and reply-to.
    struct Identity {
        std::string from, replyTo, organization;
    };
    Identity GetIdentity() const;

private:
    friend class FolderTree;
    friend class MailStore;
    friend class TTmpMailFolder;
    std::string TemplateOr(const Property<std::string>& own, const Property<std::string>& old,
                           const Property<std::string>& account) const;

    const std::uint32_t classId_;
    FolderTree* tree_ = nullptr;
    TMailFolder* parent_ = nullptr;
    std::vector<TMailFolder*> subfolders_;
    Ref<FolderHandle> handle_;
    FolderCounts below_;
    FolderCounts applied_; // Its own counts, as included in the folders above.
};

// Returns "Name <address>", the address alone if there is no name, or nothing if there is no address.
std::string FullAddress(std::string_view name, std::string_view address);

}
