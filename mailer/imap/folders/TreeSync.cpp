#include "imap/folders/TreeSync.h"

#include "core/Log.h"
#include "core/SyncOnce.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "imap/folders/ImapFolder.h"
#include "imap/folders/LostMail.h"
#include "imap/folders/SpecialFolders.h"
#include "imap/folders/TextNames.h"
#include "message/charsets/ImapNames.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/MailStore.h"

namespace mailer::imap {

namespace {

using Presence = Mailbox::Presence;

constexpr std::string_view kInbox = "INBOX";
// Deeper levels stay part of the folder's name.
constexpr std::size_t kMaxDepth = 50;

std::string RawNameOf(const TMailFolder& folder) { return folder.Get(FolderProperty::ImapName); }

bool IsReserved(const TMailFolder& parent, std::string_view name) {
    const StandardFolder kind = parent.IsRoot() ? StandardFolderOf(name) : StandardFolder::None;
    return kind == StandardFolder::Inbox || kind == StandardFolder::Outbox || kind == StandardFolder::Sent ||
           kind == StandardFolder::Trash;
}

TMailFolder* FindNamesake(const TMailFolder& parent, const std::string& name, const TMailFolder* self) {
    for (TMailFolder* other : parent.Subfolders())
        if (other != self &&
            (other->IsImap() ? other->GetName() == name : FoldCase(other->GetName()) == FoldCase(name)))
            return other;
    return nullptr;
}

std::string FreeName(const TMailFolder& parent, const std::string& wanted,
                     const TMailFolder* self = nullptr) {
    std::string name = wanted;
    for (int number = 1; IsReserved(parent, name) || FindNamesake(parent, name, self); ++number)
        name = wanted + "." + std::to_string(number);
    return name;
}

// Unlike FolderTree::Rename, this works on a standard folder, and stored paths stay with the role.
Status SetName(TMailFolder& folder, const std::string& name) {
    folder.Set(FolderProperty::Name, name);
    return folder.Save();
}

Result<TMailFolder*> AddImapFolder(TMailFolder& parent, const std::string& name, const std::string& rawName,
                                   std::size_t place = FolderTree::kAtEnd) {
    auto added = parent.Tree().Add(parent, name, TImapMailFolder::kClassId, place);
    if (added) (*added)->Set(FolderProperty::ImapName, rawName);
    return added;
}

// A local folder that was never used is only a placeholder.
bool IsUnusedLocal(const TMailFolder& folder) {
    std::error_code failure;
    return !folder.IsImap() && folder.Subfolders().empty() &&
           !std::filesystem::exists(folder.Handle()->BaseFile(), failure) && !failure;
}

// Takes the role from a folder.
Status Dismiss(TMailFolder& folder) {
    FolderTree& tree = folder.Tree();
    // What was sent from an Outbox is in Sent, so an empty one leaves nothing behind.
    const bool isEmptyOutbox = folder.GetStandardFolder() == StandardFolder::Outbox && !folder.IsImap() &&
                               folder.Subfolders().empty() && folder.Handle()->GetCounts().total == 0;
    std::string wanted = folder.GetName();
    if (folder.IsImap())
        wanted = SplitMailboxName(RawNameOf(folder), folder.Get(ImapProperty::Delimiter)).second;
    if (auto renamed = SetName(folder, FreeName(tree.Root(), wanted, &folder)); !renamed) return renamed;
    if (!isEmptyOutbox && !IsUnusedLocal(folder)) return {};
    // A message that is being stored in the folder must not be deleted with it.
    FolderHandle& handle = *folder.Handle();
    TUnixMsgBase base(tree.Store().Context().files, handle.BaseFile());
    base.BlockWrites(true);
    const bool isEmpty = handle.Recount() && handle.GetCounts().total == 0;
    const Status removed = isEmpty ? tree.Remove(folder) : Status();
    base.BlockWrites(false);
    return removed;
}

// What is in a mailbox that becomes the Outbox was never meant to be sent.
Status MakeDrafts(FolderHandle& outbox) {
    FolderBase base = outbox.OpenBase();
    std::vector<MessageNumber> numbers;
    const Status walked =
        base->ForEach({.exclude = MessageFlag::Deleted | MessageFlag::Parked}, [&](const MessageRow& row) {
            numbers.push_back(row.Record().number);
            return true;
        });
    if (!walked || numbers.empty()) return walked;
    const auto parked = base->Change(numbers, {.setFlags = MessageFlag::Parked});
    return parked ? Status() : parked.error();
}

// An empty `rawName` asks for a local folder.
Status BindImapStandardFolder(FolderTree& tree, const std::string& name, std::size_t place,
                              const std::string& rawName) {
    const StandardFolder kind = StandardFolderOf(name);
    TMailFolder* bound = rawName.empty() ? nullptr : FindImapFolder(tree, rawName);
    for (TMailFolder* holder; (holder = tree.Standard(kind));) {
        if (rawName.empty() ? !holder->IsImap() : holder == bound) return {};
        if (auto dismissed = Dismiss(*holder); !dismissed) return dismissed;
    }
    if (!bound) {
        const auto added = rawName.empty() ? tree.Add(tree.Root(), name, 0, place)
                                           : AddImapFolder(tree.Root(), name, rawName, place);
        return added ? (*added)->Save() : added.error();
    }
    if (auto renamed = SetName(*bound, FreeName(tree.Root(), bound->GetName(), bound)); !renamed)
        return renamed;
    if (const auto moved = tree.Move(*bound, tree.Root(), place); !moved) return moved.error();
    const Status renamed = tree.Rename(*bound, name);
    return renamed && kind == StandardFolder::Outbox ? MakeDrafts(*bound->Handle()) : renamed;
}

// Unsent mail would be forgotten in a folder that is no longer the Outbox. So while there is some, the Outbox
// stays where it is, and the account's setting follows it. Returns whether that was necessary.
bool KeepsOutbox(const FolderTree& tree, const std::string& wanted) {
    const TMailFolder* outbox = tree.Standard(StandardFolder::Outbox);
    const std::string present = outbox && outbox->IsImap() ? RawNameOf(*outbox) : "";
    const int unsent = outbox ? outbox->Handle()->GetCounts().total : 0;
    if (unsent == 0 || MailboxKey(present) == MailboxKey(wanted)) return false;
    TUser& account = tree.Account();
    account.Set(AccountProperty::ImapServerOutbox, !present.empty());
    if (!present.empty()) account.Set(AccountProperty::ImapOutboxPath, present);
    if (const Status saved = account.SaveSettings(); !saved) LogError("IMAP", saved.error().text);
    TellUser(FormatText(NamedText::ImapOutboxStays, account.GetName()));
    return true;
}

// Finds and makes folders by their server names.
class Builder {
public:
    explicit Builder(FolderTree& tree) : tree_(tree) {
        for (TMailFolder* folder : tree.All())
            if (folder->IsImap()) folders_.emplace(MailboxKey(RawNameOf(*folder)), folder);
    }

    // An empty name means the root.
    Result<TMailFolder*> FindOrCreateImapFolder(const std::string& rawName, const std::string& delimiter) {
        if (rawName.empty()) return &tree_.Root();
        if (const auto found = folders_.find(MailboxKey(rawName)); found != folders_.end())
            return found->second;
        const auto [parentName, name] = SplitMailboxName(rawName, delimiter);
        const auto parent = FindOrCreateImapFolder(parentName, delimiter);
        if (!parent) return parent;
        if (TMailFolder* local = FindNamesake(**parent, name, nullptr);
            local && !local->IsImap() && local->GetStandardFolder() == StandardFolder::None)
            if (auto renamed = tree_.Rename(*local, FreeName(**parent, name)); !renamed)
                return renamed.error();
        auto added = AddImapFolder(**parent, FreeName(**parent, name), rawName);
        if (!added) return added;
        (*added)->Set(ImapProperty::Delimiter, delimiter);
        folders_.emplace(MailboxKey(rawName), *added);
        return added;
    }

private:
    FolderTree& tree_;
    std::map<std::string, TMailFolder*> folders_;
};

// The listed folders by key. A parent that the server does not list is included as not selectable.
std::map<std::string, ServerFolder> IndexOf(const FolderListing& listing) {
    std::map<std::string, ServerFolder> index;
    for (const ServerFolder& folder : listing.folders)
        if (folder.isListed) index[MailboxKey(folder.rawName)] = folder;
    for (const ServerFolder& folder : listing.folders)
        for (std::string name = folder.rawName;
             folder.isListed && !(name = SplitMailboxName(name, folder.delimiter).first).empty();)
            index.try_emplace(MailboxKey(name), ServerFolder{name, folder.delimiter, false});
    return index;
}

bool IsCovered(const FolderListing& listing, const TMailFolder& folder) {
    const std::string name = RawNameOf(folder);
    return folder.IsImap() && name.starts_with(listing.rawRoot) && name != listing.rawRoot &&
           MailboxKey(name) != kInbox;
}

// What a server folder can be used for besides ordinary mail.
struct ServerRole {
    SpecialUse use;
    StandardFolder kind;
    const Property<bool>& isUsed;
    const Property<std::string>& path;
};
const ServerRole kServerRoles[] = {
    {SpecialUse::Sent, StandardFolder::Sent, AccountProperty::ImapServerSent, AccountProperty::ImapSentPath},
    {SpecialUse::Trash, StandardFolder::Trash, AccountProperty::ImapServerTrash,
     AccountProperty::ImapTrashPath},
};

// Returns null if the server has no folder for this role. The folders of other users are deeper in the tree.
const ServerFolder* FindServerFolder(const FolderListing& listing, const ServerRole& role) {
    const ServerFolder* best = nullptr;
    std::size_t bestRank = SIZE_MAX;
    for (const ServerFolder& folder : listing.folders) {
        if (!folder.isListed || !folder.isSelectable || IsSameMailbox(folder.rawName, kInbox)) continue;
        const std::string parent = SplitMailboxName(folder.rawName, folder.delimiter).first;
        std::size_t rank = parent.empty() ? 0 : 1 + std::ranges::count(parent, folder.delimiter.front());
        if (folder.use != role.use) {
            const UsualUse usual = FindUsualUse(folder.rawName, folder.delimiter);
            if (folder.use != SpecialUse::None || usual.use != role.use) continue;
            rank = 1000 + usual.rank;
        }
        if (rank >= bestRank) continue;
        best = &folder;
        bestRank = rank;
    }
    return best;
}

// The roles that have been decided, by the user or here, as bits of SpecialUse. A setting of the account.
constexpr Property<std::int32_t> kDecidedRoles{1454, "DecidedRoles"};

// Returns the server's folders for the roles that are still undecided, and notes that they are decided now.
// `inUse` selects the roles whose local folder is in use, or those where it is only a placeholder.
std::vector<ServerFolderOffer> DecideRoles(FolderTree& tree, const FolderListing& listing, bool inUse) {
    std::vector<ServerFolderOffer> found;
    if (!listing.rawRoot.empty()) return found;
    TUser& account = tree.Account();
    for (const ServerRole& role : kServerRoles) {
        const std::int32_t decided = account.Get(kDecidedRoles), bit = 1 << static_cast<int>(role.use);
        if (decided & bit) continue;
        const bool isChosen = account.Get(role.isUsed) || !account.Get(role.path).empty();
        const TMailFolder* present = tree.Standard(role.kind);
        const bool isAsked = !isChosen && (present && !IsUnusedLocal(*present)) == inUse;
        const ServerFolder* folder = isAsked ? FindServerFolder(listing, role) : nullptr;
        if (folder) found.push_back({role.use, folder->rawName});
        if (folder || isChosen) account.Set(kDecidedRoles, decided | bit);
    }
    return found;
}

// GetServerAndUserKey of the mailboxes that were listed last. A setting of the account.
constexpr Property<std::string> kListedServer{1461, "ListedServer"};

// Returns whether the server that was listed last has this folder for this use, so that the user has not
// chosen another one instead.
bool IsServersOwn(const TMailFolder& folder, SpecialUse use) {
    const auto isReported = [use](const TMailFolder* each) {
        return SpecialUse(each->Get(ImapProperty::ReportedUse)) == use;
    };
    if (isReported(&folder)) return true;
    return std::ranges::none_of(folder.Tree().All(), isReported) &&
           FindUsualUse(RawNameOf(folder), folder.Get(ImapProperty::Delimiter)).use == use;
}

// Returns whether the same server may call a standard folder so that it no longer lists. Another program may
// also have deleted that. Then its role must not go to a folder that was there before, to one in the Trash,
// or to that of a colleague, which would be emptied.
bool IsNewName(const ServerFolder& found, const TMailFolder& lost, SpecialUse use) {
    const std::string parent = SplitMailboxName(found.rawName, found.delimiter).first;
    const std::string delimiter = lost.Get(ImapProperty::Delimiter);
    return found.use == use && !FindImapFolder(lost.Tree(), found.rawName) &&
           (parent.empty() || IsSameMailbox(parent, kInbox) ||
            parent == SplitMailboxName(RawNameOf(lost), delimiter).first);
}

// If the account has got another server, sent and deleted mail goes where that one keeps it, and where the
// user's other programs look for it. A folder that the user has chosen instead stays. So does one that the
// same server still has. If it has been moved to other machines, it may call its folders otherwise.
Status FollowServer(FolderTree& tree, const FolderListing& listing) {
    if (!listing.rawRoot.empty()) return {};
    TUser& account = tree.Account();
    const std::string server = GetServerAndUserKey(account), listed = account.Get(kListedServer);
    const bool isSameServer = server == listed;
    if (!isSameServer) account.Set(kListedServer, server);
    const bool hasCopies = !isSameServer && account.Get(kHasOldMailCopies);
    if (hasCopies) account.Set(kHasOldMailCopies, false);
    bool isChanged = false;
    for (const ServerRole& role : kServerRoles) {
        TMailFolder* present = account.Get(role.isUsed) ? tree.Standard(role.kind) : nullptr;
        if (!present || !present->IsImap() || !IsServersOwn(*present, role.use)) continue;
        // Earlier versions noted the server only with the folders.
        const std::string before = listed.empty() ? present->Get(ImapProperty::ServerKey) : listed;
        if (!isSameServer && (before.empty() || CompareMailboxes(server, before) == SharedIds::All)) continue;
        const ServerFolder* found = FindServerFolder(listing, role);
        const auto same = std::ranges::find_if(listing.folders, [&](const ServerFolder& each) {
            return each.isListed && each.isSelectable && IsSameMailbox(each.rawName, RawNameOf(*present));
        });
        const bool isThere = same != listing.folders.end();
        if (!found || (isThere && (same->use == role.use || found->use != role.use))) continue;
        if (isSameServer && (isThere || !IsNewName(*found, *present, role.use))) continue;
        // Rules, and messages that are being filed, refer to the present folder. What was sent may be only
        // here, so it counts as missing until it has been compared with the new server's.
        if (!isThere && !FindImapFolder(tree, found->rawName)) {
            present->Set(FolderProperty::ImapName, found->rawName);
            if (role.use == SpecialUse::Sent && !hasCopies) SetPresence(*present, Presence::Missing);
        }
        account.Set(role.path, found->rawName);
        isChanged = true;
    }
    if (!isChanged) return {};
    // If the program is killed, the settings must not name the former folders beside the new tree.
    if (const Status saved = account.SaveSettings(); !saved) LogError("IMAP", saved.error().text);
    return RebuildImapStandardFolders(tree);
}

// Returns whether a mailbox that may be new is below a Trash.
bool IsInTrash(const FolderTree& tree, std::string rawName, const std::string& delimiter) {
    while (!(rawName = SplitMailboxName(rawName, delimiter).first).empty()) {
        const TMailFolder* folder = FindImapFolder(tree, rawName);
        const SpecialUse use = folder ? folder->GetSpecialUse() : FindUsualUse(rawName, delimiter).use;
        if (use == SpecialUse::Trash) return true;
    }
    return false;
}

// Returns the folder and those that are below it on the server.
std::vector<TMailFolder*> ServerBranch(TMailFolder& folder) {
    const std::string delimiter = folder.Get(ImapProperty::Delimiter), below = RawNameOf(folder) + delimiter;
    std::vector<TMailFolder*> branch = folder.Tree().All();
    std::erase_if(branch, [&](const TMailFolder* each) {
        return each != &folder && (delimiter.empty() || !RawNameOf(*each).starts_with(below));
    });
    return branch;
}

// Changes the name of a folder on the server, but not in the tree, and with it those of its branch.
Status SetServerName(TMailFolder& folder, const std::string& newName,
                     const std::vector<TMailFolder*>& branch) {
    const std::size_t oldLength = RawNameOf(folder).size();
    for (TMailFolder* each : branch)
        each->Set(FolderProperty::ImapName, newName + RawNameOf(*each).substr(oldLength));
    return folder.Save();
}

// Call this if the server has given the name of a folder to another mailbox. The folder keeps its local copy,
// under a name that the server does not have. Otherwise, both would show the new mailbox, and deleting one of
// them would delete both. Those below it that are still on the server keep their names. If the other mailbox
// was renamed, its own subfolders have come along from `formerName`. If it is new, a lost Outbox below it
// keeps its name, too, because the account creates it again there.
Status GiveUpServerName(TMailFolder& folder, const std::optional<FolderListing>& listing,
                        const std::string& formerName = {}) {
    const FolderTree& tree = folder.Tree();
    const std::string oldName = RawNameOf(folder);
    const auto isTaken = [&](const std::string& name) {
        const auto hasName = [&](const ServerFolder& each) { return IsSameMailbox(each.rawName, name); };
        return FindImapFolder(tree, name) || (listing && std::ranges::any_of(listing->folders, hasName));
    };
    std::string newName;
    for (int number = 1; newName.empty() || isTaken(newName); ++number)
        newName = oldName + "_" + std::to_string(number);
    const auto index = listing ? IndexOf(*listing) : std::map<std::string, ServerFolder>();
    std::vector<TMailFolder*> lost = ServerBranch(folder);
    std::erase_if(lost, [&](const TMailFolder* each) {
        const std::string name = RawNameOf(*each);
        if (each != &folder && formerName.empty() && each->Handle()->IsOutbox()) return true;
        return each != &folder && GetPresence(*each) != Presence::Missing &&
               (!listing || !IsCovered(*listing, *each) || index.contains(MailboxKey(name))) &&
               !FindImapFolder(tree, formerName + name.substr(oldName.size()));
    });
    return SetServerName(folder, newName, lost);
}

// Returns a free name in the tree that is like the one on the server.
std::string FreeNameOf(const TMailFolder& folder) {
    const std::string delimiter = folder.Get(ImapProperty::Delimiter);
    return FreeName(*folder.Parent(), SplitMailboxName(RawNameOf(folder), delimiter).second, &folder);
}

// Moves a folder to where its name on the server belongs.
Status PutInPlace(TMailFolder& folder) {
    FolderTree& tree = folder.Tree();
    const std::string delimiter = folder.Get(ImapProperty::Delimiter);
    const auto [parentName, name] = SplitMailboxName(RawNameOf(folder), delimiter);
    const auto parent = Builder(tree).FindOrCreateImapFolder(parentName, delimiter);
    if (!parent) return parent.error();
    if (*parent != folder.Parent()) {
        // The name must be free at both places while the folder moves.
        std::string passing = folder.GetName();
        while (FreeName(**parent, passing) != passing || FindNamesake(*folder.Parent(), passing, &folder))
            passing += '_';
        if (auto renamed = tree.Rename(folder, passing); !renamed) return renamed;
        if (const auto moved = tree.Move(folder, **parent); !moved) return moved.error();
    }
    return tree.Rename(folder, FreeName(**parent, name, &folder));
}

// Call this when another folder has got the former name of a lost one. Those that have kept their names below
// it go there.
Status LeaveSubfolders(TMailFolder& lost, const std::string& formerName) {
    for (TMailFolder* each : lost.Tree().All())
        if (each != &lost && each->IsSelfOrBelow(lost) &&
            RawNameOf(*each).starts_with(formerName + lost.Get(ImapProperty::Delimiter)))
            if (auto placed = PutInPlace(*each); !placed) return placed;
    return {};
}

// Removes folders that only grouped others, and are no longer on the server.
Status RemoveEmptyParents(TMailFolder* folder, const FolderListing& listing) {
    while (folder && folder->IsImap() && folder->Subfolders().empty() && FolderTree::CanBeDeleted(*folder) &&
           GetPresence(*folder) == Presence::NotSelectable && folder->Get(ImapProperty::UidValidity) == 0 &&
           IsCovered(listing, *folder) && !IndexOf(listing).contains(MailboxKey(RawNameOf(*folder)))) {
        TMailFolder* parent = folder->Parent();
        if (auto removed = folder->Tree().Remove(*folder); !removed) return removed;
        folder = parent;
    }
    return {};
}

Status FollowRename(FolderTree& tree, const FolderRename& rename,
                    const std::optional<FolderListing>& listing) {
    TMailFolder* folder = FindImapFolder(tree, rename.from);
    if (!folder) return {};
    TMailFolder* lost = FindImapFolder(tree, rename.to);
    if (lost == folder) lost = nullptr;
    if (lost) {
        // What is set for a folder follows its mail. One that only groups others has none.
        const bool hadMail = lost->Get(ImapProperty::UidValidity) != 0;
        Status given = GiveUpServerName(*lost, listing, rename.from);
        if (given && FolderTree::CanBeDeleted(*lost))
            given = hadMail ? tree.Rename(*lost, FreeNameOf(*lost)) : SetName(*lost, FreeNameOf(*lost));
        if (!given) return given;
    }
    const std::string delimiter = folder->Get(ImapProperty::Delimiter);
    for (const auto* path :
         {&AccountProperty::ImapOutboxPath, &AccountProperty::ImapSentPath, &AccountProperty::ImapTrashPath})
        if (const std::string name = tree.Account().Get(*path);
            name == rename.from || (!delimiter.empty() && name.starts_with(rename.from + delimiter)))
            tree.Account().Set(*path, rename.to + name.substr(rename.from.size()));
    Status followed = SetServerName(*folder, rename.to, ServerBranch(*folder));
    if (followed && FolderTree::CanBeDeleted(*folder)) followed = PutInPlace(*folder);
    if (followed && lost) followed = LeaveSubfolders(*lost, rename.to);
    return followed && lost && listing ? RemoveEmptyParents(lost, *listing) : followed;
}

// Returns whether the new name may be that of a missing folder which another program had moved into the
// Trash. The folder is still known by that name, with its settings, and shows its mailbox again. It must not
// be there twice, because deleting one of them would delete both.
bool IsBackFromTrash(const FolderTree& tree, const FolderRename& rename) {
    const TMailFolder* folder = FindImapFolder(tree, rename.from);
    if (!folder || !folder->Parent()->HoldsDeletedMail() || !FindImapFolder(tree, rename.to)) return false;
    const std::string delimiter = folder->Get(ImapProperty::Delimiter);
    return SplitMailboxName(rename.from, delimiter).second == SplitMailboxName(rename.to, delimiter).second;
}

}

std::pair<std::string, std::string> SplitMailboxName(const std::string& rawName,
                                                     const std::string& delimiter) {
    std::size_t at = std::string::npos;
    for (std::size_t depth = 0, next = 0; !delimiter.empty() && depth < kMaxDepth; ++depth) {
        if ((next = rawName.find(delimiter, next + 1)) == std::string::npos) break;
        at = next;
    }
    const bool isTop = at == std::string::npos;
    std::string name = ImapUTF7Decode(isTop ? rawName : rawName.substr(at + delimiter.size()));
    std::ranges::replace_if(name, [](unsigned char c) { return c == '\\' || c < ' '; }, '_');
    name = Trim(name);
    return {isTop ? "" : rawName.substr(0, at), name.empty() ? "_" : name};
}

std::string MailboxKey(const std::string& rawName) {
    if (rawName.size() < kInbox.size()) return rawName;
    const std::string key = std::string(kInbox) + rawName.substr(kInbox.size());
    return IsSameMailbox(key, rawName) ? key : rawName;
}

TMailFolder* FindImapFolder(const FolderTree& tree, std::string_view rawName) {
    for (TMailFolder* folder : tree.All())
        if (folder->IsImap() && IsSameMailbox(RawNameOf(*folder), rawName)) return folder;
    return nullptr;
}

Status RebuildImapStandardFolders(FolderTree& tree) {
    using namespace AccountProperty;
    const TUser& account = tree.Account();
    const std::pair<std::string, std::string> roles[] = {
        {"Inbox", std::string(kInbox)},
        {"Outbox", account.Get(ImapServerOutbox) ? account.Get(ImapOutboxPath) : ""},
        {"Sent", account.Get(ImapServerSent) ? account.Get(ImapSentPath) : ""},
        {"Trash", account.Get(ImapServerTrash) ? account.Get(ImapTrashPath) : ""},
    };
    std::set<std::string> taken;
    std::size_t place = 0;
    for (const auto& [name, rawName] : roles) {
        // From a synchronisation, or a backup that is not the user's, an account comes with its folders but
        // without its settings. Until it has a server, the folders keep their roles for the messages to come.
        const TMailFolder* holder = tree.Standard(StandardFolderOf(name));
        if (rawName.empty() && holder && holder->IsImap() && account.Get(MailServer).empty()) {
            ++place;
            continue;
        }
        // One server folder cannot have two roles.
        const bool isFree = taken.insert(MailboxKey(rawName)).second;
        if (StandardFolderOf(name) == StandardFolder::Outbox && KeepsOutbox(tree, isFree ? rawName : "")) {
            ++place;
            continue;
        }
        if (auto bound = BindImapStandardFolder(tree, name, place++, isFree ? rawName : ""); !bound)
            return bound;
    }
    return {};
}

std::vector<ServerFolderOffer> TakeServerFolderOffers(FolderTree& tree, const FolderListing& listing) {
    return DecideRoles(tree, listing, true);
}

Status AcceptServerFolders(FolderTree& tree, const std::vector<ServerFolderOffer>& offers) {
    for (const ServerFolderOffer& offer : offers) {
        const auto role = std::ranges::find(kServerRoles, offer.use, &ServerRole::use);
        tree.Account().Set(role->path, offer.rawName);
        tree.Account().Set(role->isUsed, true);
    }
    return offers.empty() ? Status() : RebuildImapStandardFolders(tree);
}

Result<TMailFolder*> AddFolderForLostMail(const TMailFolder& lost) {
    FolderTree& tree = lost.Tree();
    return tree.Add(tree.Root(), FreeName(tree.Root(), lost.GetName()));
}

namespace {

// A standard folder is created again when the account needs it, so until then, it counts as missing. The mail
// of a missing folder may be only here, so it stays missing until the messages of its new mailbox have been
// compared (CheckReturn).
Presence PresenceOf(const ServerFolder& listed, const TMailFolder& folder) {
    if (GetPresence(folder) == Presence::Missing && folder.GetCounts().total > 0) return Presence::Missing;
    if (listed.isSelectable) return Presence::Selectable;
    return FolderTree::CanBeDeleted(folder) ? Presence::NotSelectable : Presence::Missing;
}

Status Merge(FolderTree& tree, const FolderListing& listing) {
    Builder builder(tree);
    for (const ServerFolder& folder : listing.folders)
        if (folder.isListed && folder.isSubscribed)
            if (const auto made = builder.FindOrCreateImapFolder(folder.rawName, folder.delimiter); !made)
                return made.error();
    const auto index = IndexOf(listing);
    for (TMailFolder* folder : tree.All()) {
        if (!folder->IsImap()) continue;
        if (const auto found = index.find(MailboxKey(RawNameOf(*folder))); found != index.end()) {
            // A listing of a part of the tree does not tell whether the folders above can be selected.
            if (found->second.isSelectable || IsCovered(listing, *folder))
                SetPresence(*folder, PresenceOf(found->second, *folder));
            if (folder->Get(ImapProperty::Delimiter) != found->second.delimiter)
                folder->Set(ImapProperty::Delimiter, found->second.delimiter);
            // For a part of the tree, the server is not asked for the uses that it does not report by itself.
            const auto use = static_cast<std::int32_t>(found->second.use);
            if (folder->Get(ImapProperty::ReportedUse) != use && (use != 0 || listing.rawRoot.empty()))
                folder->Set(ImapProperty::ReportedUse, use);
        } else if (IsCovered(listing, *folder)) {
            SetPresence(*folder, Presence::Missing);
        }
        if (auto saved = folder->Save(); !saved) return saved;
    }
    return tree.Save();
}

}

Status MergeImapHierarchy(FolderTree& tree, const FolderListing& listing) {
    return SyncOnce([&] { return Merge(tree, listing); });
}

std::vector<TMailFolder*> FindObsoleteFolders(const FolderTree& tree, const FolderListing& listing) {
    const auto index = IndexOf(listing);
    std::vector<TMailFolder*> obsolete;
    const auto visit = [&](TMailFolder& folder, const auto& self) -> bool {
        const std::size_t before = obsolete.size();
        const auto found = index.find(MailboxKey(RawNameOf(folder)));
        bool isObsolete = IsCovered(listing, folder) && FolderTree::CanBeDeleted(folder) &&
                          (found == index.end() || !found->second.isSubscribed);
        for (TMailFolder* below : folder.Subfolders()) isObsolete &= self(*below, self);
        if (isObsolete) {
            obsolete.resize(before);
            obsolete.push_back(&folder);
        }
        return isObsolete;
    };
    visit(tree.Root(), visit);
    return obsolete;
}

Status ApplyFolderTreeTask(FolderTree& tree, const FolderTreeTask& task) {
    if (!task.renamedTo.empty())
        if (const FolderRename rename{task.renamedFrom, task.renamedTo};
            !task.restoresMissing || !IsBackFromTrash(tree, rename))
            if (auto followed = FollowRename(tree, rename, task.listing); !followed) return followed;
    for (const FolderRename& rename : task.renamedElsewhere) {
        const TMailFolder* folder = FindImapFolder(tree, rename.from);
        // Many programs delete a folder in this way. Rules and sent mail must not follow it.
        if (folder && folder->GetSpecialUse() != SpecialUse::Trash &&
            IsInTrash(tree, rename.to, folder->Get(ImapProperty::Delimiter)))
            continue;
        const std::uint32_t parent = folder ? folder->Parent()->Number() : 0;
        if (auto followed = FollowRename(tree, rename, task.listing); !followed) return followed;
        if (auto removed = RemoveEmptyParents(tree.Store().FindFolderByNumber(parent), *task.listing);
            !removed)
            return removed;
    }
    // The mail of a deleted folder may be only here. What is set for its name holds for the new folder.
    for (const std::string& name : task.replaced) {
        TMailFolder* lost = FindImapFolder(tree, name);
        // It may have been renamed, or follow the one above it. An Outbox stays one.
        if (!lost || lost->Handle()->IsOutbox()) continue;
        Status given = GiveUpServerName(*lost, task.listing);
        if (given && FolderTree::CanBeDeleted(*lost)) given = SetName(*lost, FreeNameOf(*lost));
        if (given) given = LeaveSubfolders(*lost, name);
        if (!given) return given;
    }
    if (TMailFolder* folder = task.deleted.empty() ? nullptr : FindImapFolder(tree, task.deleted);
        folder && folder->Subfolders().empty() && FolderTree::CanBeDeleted(*folder))
        if (auto removed = tree.Remove(*folder); !removed) return removed;
    if (!task.listing) return {};
    if (auto followed = FollowServer(tree, *task.listing); !followed) return followed;
    // A new account keeps its sent and deleted mail where the server does, so that the user sees one of each.
    if (auto adopted = AcceptServerFolders(tree, DecideRoles(tree, *task.listing, false)); !adopted)
        return adopted;
    return MergeImapHierarchy(tree, *task.listing);
}

}
