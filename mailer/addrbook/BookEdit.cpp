#include "addrbook/BookEdit.h"

#include <algorithm>

#include "addrbook/BookFile.h"
#include "addrbook/TextNames.h"
#include "core/Texts.h"

namespace mailer::addrbook {

namespace {

Error Gone() { return Error(ErrorKind::NotFound, GetLng(NamedText::AddrbookEntryGone)); }

// Copies one field from `after` to `present` if the user has changed it.
template <class Entry>
bool MergeField(int code, const Entry& before, const Entry& after, Entry& present,
                BookEdit::Updated& result) {
    const std::string old = before.GetField(code), edited = after.GetField(code),
                      stored = present.GetField(code);
    if (edited == old || edited == stored) return false;
    if (stored != old) result.conflicts.push_back(code);
    present.SetField(code, edited);
    return true;
}

std::vector<EntryId> Without(const std::vector<EntryId>& sorted, std::vector<EntryId> removed) {
    std::ranges::sort(removed);
    std::vector<EntryId> rest;
    std::ranges::set_difference(sorted, removed, std::back_inserter(rest));
    return rest;
}

}

BookEdit::BookEdit(BookFile& file, BookContents contents, std::chrono::sys_seconds now)
    : file_(file), contents_(std::move(contents)), now_(now), nextId_(file.NextId()) {
    for (const IndexRecord& record : file.Index())
        if (record.id >= nextId_ && record.id < INT32_MAX) nextId_ = record.id + 1;
}

template <class Entry>
void BookEdit::Changed(Entry entry, std::optional<std::chrono::sys_seconds> modified) {
    entry.modified = modified.value_or(now_);
    changed_.insert(entry.id);
    contents_.Put(std::move(entry));
}

Result<EntryId> BookEdit::NewId() {
    if (nextId_ == INT32_MAX) return Error(ErrorKind::NoSpace, GetLng(NamedText::AddrbookBookFull));
    return nextId_++;
}

Result<std::string> BookEdit::Read(const Blob& blob) { return file_.ReadBlob(blob.id); }

Status BookEdit::StoreBlobs(TAddressItem& contact) {
    for (Blob* blob : {&contact.photo, &contact.certificate}) {
        if (!blob->pending) continue;
        const auto id = blob->pending->empty() ? 0 : file_.Append(MakeBlobRecord(*blob->pending));
        if (!id) return id.error();
        *blob = {*id};
    }
    return {};
}

Status BookEdit::CheckHandle(const std::string& handle, const std::string& old) const {
    if (MatchKey(handle) == MatchKey(old) || contents_.FindByHandle(handle) == kNoEntry) return {};
    return Error(ErrorKind::Exists, GetLng(Text::DuplicateHandle));
}

bool BookEdit::CanBeParent(EntryId parent, EntryId group) const {
    const GroupPtr found = contents_.FindGroup(parent);
    if (!found || parent == group) return false;
    return std::ranges::none_of(contents_.Ancestors(*found),
                                [&](const GroupPtr& g) { return g->id == group; });
}

Result<EntryId> BookEdit::AddItem(TAddressItem contact) {
    for (const Blob* blob : {&contact.photo, &contact.certificate})
        if (blob->id > 0 && !blob->pending)
            return Error(ErrorKind::Invalid, "A stored contact was added without its photo or certificates");
    const auto id = NewId();
    if (!id) return id;
    if (auto stored = StoreBlobs(contact); !stored) return stored.error();
    if (!CheckHandle(contact.Handle(), {})) contact.SetField(Field::Handle, {});
    if (contact.modified == std::chrono::sys_seconds()) contact.modified = now_;
    contact.id = *id;
    contact.indexPosition = -1;
    changed_.insert(*id);
    contents_.Put(std::move(contact));
    return id;
}

Result<BookEdit::Updated> BookEdit::Update(const TAddressItem& before, const TAddressItem& after,
                                           std::optional<std::chrono::sys_seconds> modified) {
    const ContactPtr stored = contents_.FindItem(before.id);
    if (!stored) return Gone();
    TAddressItem contact = *stored;
    Updated result;
    contact.SetFlag(ContactFlag::NoNameSplitting, true);
    bool changed = MergeField(Field::Addresses, before, after, contact, result);
    for (int code = Field::FirstStored; code <= Field::LastStored; ++code)
        if (code != Field::DefaultIndex) changed |= MergeField(code, before, after, contact, result);
    contact.SetFlag(ContactFlag::NoNameSplitting, false);

    // The default address is merged by its text, because either side may have reordered the list.
    const bool editedDefault = before.GetDefaultAddress() != after.GetDefaultAddress();
    const auto wanted =
        std::ranges::find(contact.Addresses(), (editedDefault ? after : *stored).GetDefaultAddress());
    contact.SetDefaultIndex(static_cast<int>(wanted - contact.Addresses().begin()));
    changed |= contact.GetDefaultIndex() != stored->GetDefaultIndex();

    if (auto free = CheckHandle(contact.Handle(), stored->Handle()); !free) return free.error();
    contact.photo.pending = after.photo.pending;
    contact.certificate.pending = after.certificate.pending;
    changed |= after.photo.pending || after.certificate.pending;
    if (auto written = StoreBlobs(contact); !written) return written.error();
    if (changed) Changed(std::move(contact), modified);
    return result;
}

Result<BookEdit::Updated> BookEdit::Update(const TAddressGroup& before, const TAddressGroup& after) {
    const GroupPtr stored = contents_.FindGroup(before.id);
    if (!stored) return Gone();
    TAddressGroup group = *stored;
    Updated result;
    bool changed = false;
    for (int code = 0; code <= GroupField::LastStored; ++code)
        changed |= MergeField(code, before, after, group, result);
    if (auto free = CheckHandle(group.Handle(), stored->Handle()); !free) return free.error();
    if (group.parent != stored->parent && group.parent != kNoEntry && !CanBeParent(group.parent, group.id))
        return Error(ErrorKind::Invalid, GetLng(NamedText::AddrbookBadParent));
    if (changed) Changed(std::move(group));
    RemoveMembers(before.id, Without(before.Members(), after.Members()));
    AddMembers(before.id, Without(after.Members(), before.Members()));
    return result;
}

Result<EntryId> BookEdit::CreateGroup(std::string_view displayName, std::string_view handle, EntryId parent) {
    if (contents_.FindGroupByHandle(handle))
        return Error(ErrorKind::Exists, GetLng(Text::InvalidGroupDistinctiveName));
    TAddressGroup group;
    group.SetField(GroupField::DisplayName, displayName);
    group.SetField(GroupField::Handle,
                   MatchKey(handle).empty() ? contents_.MakeUniqueHandle(displayName) : handle);
    if (auto free = CheckHandle(group.Handle(), {}); !free) return free.error();
    const auto id = NewId();
    if (!id) return id;
    group.id = *id;
    if (contents_.FindGroup(parent)) group.parent = parent;
    Changed(std::move(group));
    return id;
}

void BookEdit::AddMembers(EntryId id, const std::vector<EntryId>& contacts) {
    const GroupPtr stored = contents_.FindGroup(id);
    if (!stored) return;
    std::vector<EntryId> members = stored->Members();
    std::ranges::copy_if(contacts, std::back_inserter(members),
                         [&](EntryId c) { return !!contents_.FindItem(c); });
    TAddressGroup group = *stored;
    group.SetMembers(std::move(members));
    if (group.Members() != stored->Members()) Changed(std::move(group));
}

void BookEdit::RemoveMembers(EntryId id, const std::vector<EntryId>& contacts) {
    const GroupPtr stored = contents_.FindGroup(id);
    if (!stored || std::ranges::none_of(contacts, [&](EntryId c) { return stored->HasMember(c); })) return;
    TAddressGroup group = *stored;
    group.SetMembers(Without(group.Members(), contacts));
    Changed(std::move(group));
}

void BookEdit::SetGroupsText(EntryId contact, std::string_view text) {
    const std::vector<GroupPtr> wanted = contents_.ParseGroupList(text);
    for (const GroupPtr& group : contents_.GroupsOf(contact))
        if (std::ranges::find(wanted, group) == wanted.end()) RemoveMembers(group->id, {contact});
    for (const GroupPtr& group : wanted) AddMembers(group->id, {contact});
}

void BookEdit::DeleteEntries(const std::vector<EntryId>& ids) {
    for (const GroupPtr& group : std::vector(contents_.Groups())) RemoveMembers(group->id, ids);
    for (EntryId id : ids) {
        const GroupPtr group = contents_.FindGroup(id);
        if (!group && !contents_.FindItem(id)) continue;
        contents_.Remove(id);
        changed_.insert(id);
        if (!group) continue;
        for (const GroupPtr& child : std::vector(contents_.Groups())) {
            if (child->parent != id) continue;
            TAddressGroup moved = *child;
            moved.parent = CanBeParent(group->parent, child->id) ? group->parent : kNoEntry;
            Changed(std::move(moved));
        }
    }
}

void BookEdit::DeleteGroupTree(EntryId root, bool deleteMembers) {
    std::vector<EntryId> groups, members;
    for (const GroupPtr& group : contents_.CollectSubgroups(root)) {
        groups.push_back(group->id);
        for (const ContactPtr& member : contents_.MembersOf(*group)) members.push_back(member->id);
    }
    DeleteEntries(groups);
    if (!deleteMembers) return;
    std::erase_if(members, [&](EntryId id) { return !contents_.GroupsOf(id).empty(); });
    DeleteEntries(members);
}

void BookEdit::SetProperties(TBookControl properties) {
    propertiesChanged_ |= properties != contents_.properties;
    contents_.properties = std::move(properties);
}

}
