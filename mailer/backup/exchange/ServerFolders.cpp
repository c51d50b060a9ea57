#include "backup/exchange/ServerFolders.h"

#include <algorithm>

#include "backup/exchange/TextNames.h"
#include "backup/mapi/Conversion.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer::exchange {

using namespace mapi;

namespace {

constexpr std::size_t kRowsPerQuery = 128;
constexpr int kMaxDepth = 64;

constexpr std::pair<Prop, StandardFolder> kStandardFolders[] = {
    {Prop::IpmOutboxEntryId, StandardFolder::Outbox},
    {Prop::IpmSentMailEntryId, StandardFolder::Sent},
    {Prop::IpmWastebasketEntryId, StandardFolder::Trash},
    {Prop::EntryId, StandardFolder::Inbox}};

constexpr struct OtherFolder {
    Prop id;
    const char *name, *containerClass;
} kOtherFolders[] = {{Prop::IpmAppointmentEntryId, "appointments", "IPF.APPOINTMENT"},
                     {Prop::IpmContactEntryId, "contacts", "IPF.CONTACT"},
                     {Prop::IpmJournalEntryId, "journal", "IPF.JOURNAL"},
                     {Prop::IpmNoteEntryId, "notes", "IPF.STICKYNOTE"},
                     {Prop::IpmTaskEntryId, "tasks", "IPF.TASK"}};

bool IsMailFolder(MapiSession& session, const TMapiFolderInfo& info, const Props& row) {
    const std::string path = Quoted(info.path);
    const std::string details = " (Class: " + Quoted(info.containerClass) +
                                ", Items: " + std::to_string(info.contentCount) + ", SubFolders: " +
                                (!row.Has(Prop::Subfolders)     ? "n/a)"
                                 : row.Number(Prop::Subfolders) ? "yes)"
                                                                : "no)");
    for (const OtherFolder& other : kOtherFolders)
        if (session.IsSameEntry(info.entryId, session.Special().Text(other.id)))
            return session.Trace("Folder " + path + " is not an e-mail folder because it is " + other.name +
                                 " folder" + details),
                   false;
    for (const OtherFolder& other : kOtherFolders)
        if (IsOfClass(info.containerClass, other.containerClass))
            return session.Trace("Folder " + path +
                                 " is not an e-mail folder because of its container class" + details),
                   false;
    if (!info.containerClass.empty() && !EqualNoCase(info.containerClass, "IPF.NOTE"))
        session.Trace("Warning: " + path + " has unknown container class" + details);
    session.Trace("Found mail folder " + path + details);
    return true;
}

void ReadChildren(MapiSession& session, Folder& folder, TMapiFolderInfo& parent, int depth,
                  const std::stop_token& stop) {
    const auto table = depth < kMaxDepth ? folder.GetHierarchyTable() : MakeError(kCorruptData);
    if (!session.Check(table, "Cannot GetHierarchyTable") ||
        !session.Check((*table)->SetColumns({Prop::DisplayName, Prop::EntryId, Prop::Subfolders,
                                             Prop::ContentCount, Prop::ContainerClass}),
                       "Cannot set the columns for the hierarchy table"))
        return;
    while (!stop.stop_requested()) {
        const Result<Rows> rows = (*table)->QueryRows(kRowsPerQuery);
        if (!session.Check(rows, "Cannot query table rows for the hierarchy table") || rows->empty()) return;
        for (const Props& row : *rows) {
            if (row.Text(Prop::EntryId).empty()) continue; // It would open the root again.
            const std::string name = row.Text(Prop::DisplayName);
            TMapiFolderInfo& child = parent.children.emplace_back(
                TMapiFolderInfo{.entryId = row.Text(Prop::EntryId),
                                .name = name,
                                .path = parent.path.empty() ? name : parent.path + '\\' + name,
                                .containerClass = row.Text(Prop::ContainerClass),
                                .contentCount = row.Number(Prop::ContentCount)});
            child.isMailFolder = IsMailFolder(session, child, row);
            for (const auto& [id, kind] : kStandardFolders)
                if (!child.kind && session.IsSameEntry(child.entryId, session.Special().Text(id)))
                    child.kind = kind;
            if (row.Number(Prop::Subfolders, 1) == 0) continue;
            if (const auto opened = session.OpenFolder(child.entryId))
                ReadChildren(session, *opened, child, depth + 1, stop);
        }
    }
}

Result<TMailFolder*> LocalFolderOf(const TMapiFolderInfo& info, TMailFolder& parent, FolderTree& tree) {
    if (info.kind) return tree.Ensure(*info.kind);
    std::string name = ReplaceAll(std::string(Trim(info.name)), "\\", "_");
    if (name.empty()) name = "_";
    // Received mail must never be put into the Outbox because of a folder's name: it would be sent.
    if (tree.Outbox() && &parent == &tree.Root() && FoldCase(name) == FoldCase(tree.Outbox()->GetName()))
        name += '_';
    for (TMailFolder* folder : parent.Subfolders())
        if (FoldCase(folder->GetName()) == FoldCase(name)) return folder;
    return tree.Add(parent, name);
}

}

std::int64_t TMapiFolderInfo::CountMessages() const {
    std::int64_t count = isMailFolder ? contentCount : 0;
    for (const TMapiFolderInfo& child : children) count += child.CountMessages();
    return count;
}

std::optional<TMapiFolderInfo> ReadFolderTree(MapiSession& session, std::stop_token stop) {
    session.SetStatusText(GetLng(NamedText::ExReadingFolders));
    const EntryId subtree = session.Special().Text(Prop::IpmSubtreeEntryId);
    std::shared_ptr<Folder> root =
        subtree.empty() ? nullptr : session.OpenFolder(subtree, "Cannot open the root folder");
    if (!root) root = session.OpenFolder({}, "Cannot open the default folder");
    if (!root) return std::nullopt;
    TMapiFolderInfo tree;
    ReadChildren(session, *root, tree, 0, stop);
    return tree;
}

int MapFolders(TMapiFolderInfo& parent, TMailFolder& localParent, FolderTree& tree,
               std::vector<std::string>& problems) {
    int toCheck = 0;
    for (TMapiFolderInfo& child : parent.children) {
        if (child.CountMessages() <= 0) continue;
        const Result<TMailFolder*> local = LocalFolderOf(child, localParent, tree);
        if (!local) {
            problems.push_back(Quoted(child.path) + ": " + local.error().text);
            continue;
        }
        child.local = (*local)->Handle();
        toCheck +=
            (child.isMailFolder && child.contentCount > 0) + MapFolders(child, **local, tree, problems);
    }
    return toCheck;
}

}
