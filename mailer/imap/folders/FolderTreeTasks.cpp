#include "imap/folders/FolderTreeTasks.h"

#include <set>
#include <span>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "imap/folders/RenamedFolders.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/TreeSync.h"
#include "message/charsets/ImapNames.h"

namespace mailer::imap {

namespace {

using Urgency = TImapCmdTask::Urgency;

// How often a long listing reports its progress.
constexpr std::chrono::seconds kStepInterval(1);

// Returns the folder of exactly this name, or nothing if the server does not list it.
Result<std::optional<ListedFolder>> Find(TImapThread& connection, const std::string& rawName) {
    const auto listed = ListFolders(connection, "LIST", "", rawName);
    if (!listed) return listed.error();
    for (const ListedFolder& folder : *listed)
        if (IsSameMailbox(folder.rawName, rawName)) return std::optional(folder);
    return std::optional<ListedFolder>();
}

// Returns the name under which the server makes a folder that has no parent. Most servers take it as it is,
// but some keep all folders of a user below "INBOX." (RFC 2342). A name that belongs to any namespace already
// is complete.
Result<std::string> NameInNamespace(TImapThread& connection, const std::string& rawName) {
    if (!connection.GetClient().Has("NAMESPACE")) return rawName;
    std::string prefix;
    bool isComplete = false;
    const auto reply = connection.Execute(TImapRfcCommand("NAMESPACE"), [&](const Response& response) {
        if (response.name != "NAMESPACE") return Status();
        prefix = response.GetItem(0).GetItem(0).GetItem(0).GetText();
        for (std::size_t kind = 0; kind < 3; ++kind) // the user's own, those of other users, shared ones
            for (auto each = response.GetItem(kind).GetItem(0); each; each = each.Next()) {
                const std::string_view other = each.GetItem(0).GetText();
                const std::string asParent = rawName + std::string(each.GetItem(1).GetText());
                isComplete |= !other.empty() && StartsWithNoCase(asParent, other);
            }
        return Status();
    });
    if (!reply) return reply.error();
    return isComplete ? rawName : prefix + rawName;
}

bool HasMail(TImapFolderWatcher& mirror) {
    const auto entries = mirror.ReadEntries();
    return !entries || std::ranges::any_of(*entries, [](const TImapFolderWatcher::Entry& entry) {
        return !(entry.flags & MessageFlag::Deleted);
    });
}

// A change followed by a listing.
class ChangeTask : public FolderTreeTask {
public:
    ChangeTask(Traits traits, std::string rawRoot) : FolderTreeTask(traits), rawRoot_(std::move(rawRoot)) {}

    Status Run(TImapThread& connection) final {
        if (!held) held = released_.lock();
        const Status changed = Change(connection);
        const Status listed = changed ? List(connection, rawRoot_) : changed;
        if (listed) ListUnsubscribed();
        // While a busy server puts off the list, missing folders may come back.
        if (!listed && !connection.IsBroken()) released_ = std::exchange(held, nullptr);
        return listed;
    }

protected:
    virtual Status Change(TImapThread&) { return {}; }

    // Returns an error whose text ends with the server's reply.
    template <class... Names>
    Error Refused(TextId text, std::string_view reply, const Names&... rawNames) {
        refusal = TextOfBytes(reply);
        return {ErrorKind::Refused, FormatText(text, ImapUTF7Decode(rawNames)..., refusal)};
    }

    // A refusal is noted and does not end the task.
    Status Subscribe(TImapThread& connection, const SubscriptionChange& change) {
        const std::string name = ImapUTF7Decode(change.rawName);
        Step(FormatText(change.subscribes ? Text::SubscribingTheFolder : Text::UnsubscribingTheFolder, name));
        const auto reply = connection.Execute(
            TImapRfcCommand(change.subscribes ? "SUBSCRIBE" : "UNSUBSCRIBE").String(change.rawName));
        if (!reply) return reply.error();
        if (reply->Ok()) return {};
        refusedSubscriptions.push_back(
            FormatText(NamedText::ImapCannotSubscribe, name, TextOfBytes(reply->text)));
        if (change.subscribes) unsubscribed_.insert(change.rawName);
        return {};
    }

    // Sends a command that must not take effect twice. `isDone` tells from the server's state whether it has.
    Result<Reply> SendOnce(TImapThread& connection, const TImapRfcCommand& command,
                           const std::function<Result<bool>()>& isDone) {
        if (std::exchange(wasSent_, true)) {
            const auto done = isDone();
            if (!done) return done.error();
            if (*done) return Reply{"OK"};
        }
        return connection.Execute(command);
    }

    Result<Reply> Create(TImapThread& connection, const std::string& rawName) {
        const auto lost = FindLost(connection, rawName);
        if (!lost) return lost.error();
        if (auto given = lost->empty() ? Status() : GiveUpNames(connection, *lost, rawName); !given)
            return given.error();
        return SendOnce(connection, TImapRfcCommand("CREATE").String(rawName),
                        [&] { return Exists(connection, rawName); });
    }

    static Result<bool> Exists(TImapThread& connection, const std::string& rawName, bool expected = true) {
        const auto found = Find(connection, rawName);
        if (!found) return found.error();
        return (*found && (*found)->isSelectable) == expected;
    }

private:
    // The tree gets only subscribed folders. Those that the server has refused to subscribe are listed here
    // all the same.
    void ListUnsubscribed() {
        if (unsubscribed_.empty()) return;
        for (ServerFolder& folder : listing->folders)
            folder.isSubscribed |= unsubscribed_.contains(folder.rawName);
        refusedSubscriptions.push_back(GetLng(NamedText::ImapListedHereOnly));
    }

    // Returns the folders with mail that the server has lost and may make again with this one.
    Result<std::vector<Mirror>> FindLost(TImapThread& connection, const std::string& rawName) const {
        std::vector<Mirror> lost;
        for (const Mirror& mirror : known) {
            const std::string name = mirror->RawName();
            if (!MailboxKey(rawName).starts_with(MailboxKey(name)) || IsSameMailbox(name, "INBOX")) continue;
            const auto found = Find(connection, name);
            if (!found) return found.error();
            const bool isThere = *found && ((*found)->isSelectable || !IsSameMailbox(name, rawName));
            if (!isThere && HasMail(*mirror)) lost.push_back(mirror);
        }
        return lost;
    }

    // Renames lost folders in the tree before the server gives their names to new mailboxes. Their mail must
    // neither give way to the new mailboxes nor be mixed with theirs, even if the program is killed now.
    Status GiveUpNames(TImapThread& connection, const std::vector<Mirror>& lost, const std::string& rawName) {
        // Another program may have renamed them, which cannot be seen once others have their names.
        const TreeTask present = MakeListFoldersTask({});
        present->known = known;
        if (auto listed = present->Run(connection); !listed) return listed;
        for (const Mirror& mirror : lost) {
            const std::string name = mirror->RawName();
            const auto isAbove = [&](const ServerFolder& each) {
                return !each.delimiter.empty() &&
                       MailboxKey(rawName).starts_with(MailboxKey(name) + each.delimiter);
            };
            if (IsSameMailbox(name, rawName) || std::ranges::any_of(present->listing->folders, isAbove))
                present->replaced.push_back(name);
        }
        return applyNow(present);
    }

    const std::string rawRoot_;
    std::set<std::string> unsubscribed_; // The folders that the server has refused to subscribe.
    bool wasSent_ = false;
    std::weak_ptr<const void> released_; // What `held` was.
};

class TImapSubscribeFoldersTask final : public ChangeTask {
public:
    TImapSubscribeFoldersTask(std::string rawRoot, std::vector<SubscriptionChange> changes)
        : ChangeTask({Text::SubscribeFolders, 31}, std::move(rawRoot)), changes_(std::move(changes)) {}

private:
    Status Change(TImapThread& connection) override {
        for (; next_ < changes_.size(); ++next_)
            if (auto sent = Subscribe(connection, changes_[next_]); !sent) return sent;
        return {};
    }

    const std::vector<SubscriptionChange> changes_;
    std::size_t next_ = 0;
};

class TImapCreateFolderTask final : public ChangeTask {
public:
    TImapCreateFolderTask(std::string rawRoot, NewFolder folder)
        : ChangeTask({Text::CreateFolder, 81}, std::move(rawRoot)), folder_(std::move(folder)) {}

private:
    Result<std::string> FullName(TImapThread& connection) {
        const std::string name = ImapUTF7Encode(folder_.name), &parent = folder_.rawParent;
        if (parent.empty()) return NameInNamespace(connection, name);
        Step(FormatText(Text::GettingDataOfTheParent, ImapUTF7Decode(parent)));
        const auto listed = ListFolders(connection, "LIST", "", parent);
        if (!listed)
            return connection.IsBroken() ? listed.error()
                                         : Refused(Text::CouldNotGetDataOf, listed.error().detail, parent);
        if (listed->empty())
            return Error(ErrorKind::NotFound,
                         FormatText(Text::CouldNotFindTheParent, ImapUTF7Decode(parent)));
        const std::string& delimiter = listed->front().delimiter;
        return parent + (parent.ends_with(delimiter) ? "" : delimiter) + name;
    }

    Status Change(TImapThread& connection) override {
        const auto name = FullName(connection);
        if (!name) return name.error();
        const std::string shown = ImapUTF7Decode(*name);
        Step(FormatText(Text::CreatingFolder, shown));
        const auto reply = Create(connection, *name);
        if (!reply) return reply.error();
        if (!reply->Ok() && !folder_.mayExist)
            return Refused(Text::CouldNotCreateTheFolderServer, reply->text, *name);
        Step(FormatText(Text::GettingDataOfTheCreated, shown));
        const auto found = Find(connection, *name);
        if (!found && connection.IsBroken()) return found.error();
        if (!reply->Ok() && (!found || !*found || !(*found)->isSelectable))
            return Refused(Text::CouldNotCreateTheFolderServer, reply->text, *name);
        if (!found) return Refused(Text::CouldNotObtainListingInformationOf, found.error().detail, *name);
        if (!*found) return Error(ErrorKind::NotFound, GetLng(Text::CouldNotObtainListingInformation));
        created = *name;
        if (folder_.subscribes)
            if (auto sent = Subscribe(connection, {*name, true}); !sent) return sent;
        Step(FormatText(Text::TheFolderWasSuccessfullyCreated, shown));
        return {};
    }

    const NewFolder folder_;
};

class TImapRenameFolderCmdTask final : public ChangeTask {
public:
    TImapRenameFolderCmdTask(std::string rawRoot, std::string from, std::string to)
        : ChangeTask({Text::RenameFolder, 82}, std::move(rawRoot)),
          from_(std::move(from)),
          to_(std::move(to)) {}

private:
    Status Change(TImapThread& connection) override {
        if (!subscribed_) {
            auto listed = ListFolders(connection, "LSUB", "", from_ + "*");
            if (!listed) return listed.error();
            subscribed_ = std::move(*listed);
        }
        if (renamedTo.empty()) {
            if (auto left = connection.Unselect(); !left) return left;
            const auto reply = SendOnce(connection, TImapRfcCommand("RENAME").String(from_).String(to_),
                                        [&] { return Exists(connection, from_, false); });
            if (!reply) return reply.error();
            if (!reply->Ok()) return Refused(Text::CouldNotRenameTheFolder, reply->text, from_, to_);
            renamedFrom = from_;
            renamedTo = to_;
            // A folder that had this name has gone from the server. No check must fill it with the other's
            // mail.
            for (const Mirror& mirror : known)
                if (IsSameMailbox(mirror->RawName(), to_) && mirror->UidValidity() != 0)
                    mirror->OnPresence(Mailbox::Presence::Missing);
        }
        const auto hasName = [&](const Mirror& mirror) { return IsSameMailbox(mirror->RawName(), to_); };
        if (std::ranges::any_of(known, hasName)) {
            const auto returned = HasMissingFolderReturned(connection, to_, known);
            if (!returned && connection.IsBroken()) return returned.error();
            restoresMissing = returned && *returned;
        }
        Step(GetLng(Text::ReSubscribingRenamedMovedFolders));
        for (const ListedFolder& folder : *subscribed_) {
            const std::string& name = folder.rawName;
            if (name != from_ && (folder.delimiter.empty() || !name.starts_with(from_ + folder.delimiter)))
                continue;
            // Some servers have moved the subscription themselves and refuse this.
            if (const auto reply = connection.Execute(TImapRfcCommand("UNSUBSCRIBE").String(name)); !reply)
                return reply.error();
            if (auto sent = Subscribe(connection, {to_ + name.substr(from_.size()), true}); !sent)
                return sent;
        }
        Step(GetLng(Text::InspectingFolderTreeChanges));
        return {};
    }

    const std::string from_, to_;
    std::optional<std::vector<ListedFolder>> subscribed_;
};

class TImapDeleteFolderCmdTask final : public ChangeTask {
public:
    TImapDeleteFolderCmdTask(std::string rawRoot, std::string name)
        : ChangeTask({Text::DeleteFolder, 80}, std::move(rawRoot)), name_(std::move(name)) {}

private:
    Status Change(TImapThread& connection) override {
        Step(FormatText(Text::DeletingTheFolder, ImapUTF7Decode(name_)));
        if (auto left = connection.Unselect(); !left) return left;
        const auto reply = SendOnce(connection, TImapRfcCommand("DELETE").String(name_),
                                    [&] { return Exists(connection, name_, false); });
        if (!reply) return reply.error();
        if (!reply->Ok()) return Refused(Text::CouldNotDeleteTheFolder, reply->text, name_);
        deleted = name_;
        Step(GetLng(Text::CheckingTheSubTreeOf));
        const auto unsubscribed = connection.Execute(TImapRfcCommand("UNSUBSCRIBE").String(name_));
        return unsubscribed ? Status() : unsubscribed.error();
    }

    const std::string name_;
};

class TImapCheckDeletionTask final : public FolderTreeTask {
public:
    explicit TImapCheckDeletionTask(std::vector<std::string> names)
        : FolderTreeTask({Text::DeleteFolder, 80}), names_(std::move(names)) {}

    Status Run(TImapThread& connection) override {
        if (!connection.GetClient().Has("ACL")) return {};
        for (const std::string& name : names_) {
            std::string rights;
            const auto reply =
                connection.Execute(TImapRfcCommand("MYRIGHTS").String(name), [&](const Response& response) {
                    if (response.name == "MYRIGHTS") rights = response.GetItem(1).GetText();
                    return Status();
                });
            if (!reply) return reply.error();
            // "t" and "e" are for messages, and "x" is for the folder (RFC 4314). Older servers have none of
            // them.
            if (rights.find_first_of("te") != rights.npos && rights.find('x') == rights.npos)
                return Error(ErrorKind::Refused,
                             FormatText(NamedText::ImapMayNotDelete, ImapUTF7Decode(name)));
        }
        return {};
    }

private:
    const std::vector<std::string> names_;
};

class TImapCreateFolderBranchTask final : public ChangeTask {
public:
    explicit TImapCreateFolderBranchTask(std::vector<std::string> levels)
        : ChangeTask({Text::CreatingFolderStatus, 81, Urgency::Dispensable}, {}),
          levels_(std::move(levels)) {}

private:
    // The folder may exist, so only the listing tells the outcome. `parent` ends with the delimiter.
    Result<ListedFolder> Ensure(TImapThread& connection, const std::string& parent, const std::string& name) {
        const std::string rawName = parent + name;
        Step(FormatText(Text::CreatingFolder, ImapUTF7Decode(rawName)));
        const auto reply = Create(connection, rawName);
        if (!reply) return reply.error();
        const auto found = Find(connection, rawName);
        if (!found) return found.error();
        if (*found) return **found;
        // Dovecot refuses dots if it keeps mailboxes as Maildir, whatever its delimiter is.
        const std::string withoutDots = ReplaceAll(name, ".", "_");
        if (!reply->Ok() && !IsTemporary(*reply) && withoutDots != name) {
            const auto inbox = Find(connection, "INBOX");
            if (inbox && *inbox && (*inbox)->delimiter != ".")
                if (auto other = Ensure(connection, parent, withoutDots)) {
                    refusesDots = true;
                    return other;
                }
        }
        return Refused(Text::CouldNotCreateTheFolderServer, reply->text, rawName);
    }

    Status Change(TImapThread& connection) override {
        if (levels_.empty()) return {};
        const std::string first = ImapUTF7Encode(levels_.front());
        const auto top = NameInNamespace(connection, first);
        if (!top) return top.error();
        auto folder = Ensure(connection, top->substr(0, top->size() - first.size()), first);
        if (folder && levels_.size() > 1) {
            std::string below;
            for (const std::string& level : std::span(levels_).subspan(1))
                below += (below.empty() ? "" : folder->delimiter) + ImapUTF7Encode(level);
            folder = Ensure(connection, folder->rawName + folder->delimiter, below);
        }
        if (!folder) return folder.error();
        created = folder->rawName;
        return Subscribe(connection, {created, true});
    }

    const std::vector<std::string> levels_;
};

}

Status FolderTreeTask::List(TImapThread& connection, const std::string& rawRoot) {
    SetProgressState(State::FolderList);
    auto shown = std::chrono::steady_clock::now();
    const auto listed = ListFolders(connection, "LIST", rawRoot, "*", {}, [&](std::size_t count) {
        const auto now = std::chrono::steady_clock::now();
        if (now - shown < kStepInterval) return;
        shown = now;
        Step(FormatText(NamedText::ImapFoundFolders, count));
    });
    if (!listed) return listed.error();
    Step(FormatText(NamedText::ImapListedFolders, listed->size()));
    const auto subscribed = ListFolders(connection, "LSUB", rawRoot, "*");
    if (!subscribed) return subscribed.error();
    std::map<std::string, ServerFolder> folders;
    for (const ListedFolder& each : *listed)
        folders[each.rawName] = {
            .rawName = each.rawName,
            .delimiter = each.delimiter,
            .isSelectable = each.isSelectable,
            .use = each.use,
        };
    for (const ListedFolder& each : *subscribed)
        folders.try_emplace(each.rawName, ServerFolder{each.rawName, each.delimiter, false, false})
            .first->second.isSubscribed = true;
    // Some servers report special uses only when asked.
    const Client& client = connection.GetClient();
    if (rawRoot.empty() && client.Has("SPECIAL-USE") && client.Has("LIST-EXTENDED") &&
        std::ranges::all_of(*listed, [](const auto& each) { return each.use == SpecialUse::None; })) {
        const auto special = ListFolders(connection, "LIST", "", "*", "(SPECIAL-USE)");
        if (!special && connection.IsBroken()) return special.error();
        if (special)
            for (const ListedFolder& each : *special)
                if (const auto found = folders.find(each.rawName); found != folders.end())
                    found->second.use = each.use;
    }
    listing = {rawRoot, {}};
    for (auto& [name, folder] : folders) listing->folders.push_back(std::move(folder));
    if (known.empty() || !renamedTo.empty()) return {};
    auto renames = FindRenamedFolders(connection, *listing, known);
    if (renames) renamedElsewhere = std::move(*renames);
    return connection.IsBroken() ? renames.error() : Status();
}

TreeTask MakeListFoldersTask(std::string rawRoot) {
    return std::make_shared<ChangeTask>(TImapCmdTask::Traits{Text::ListFolders, 12, Urgency::Dispensable},
                                        std::move(rawRoot));
}

TreeTask MakeUpdateSubscriptionTask() {
    const auto task = std::make_shared<ChangeTask>(
        TImapCmdTask::Traits{Text::UpdateFolderSubscription, 12, Urgency::Dispensable}, "");
    task->WaitWhileBusy();
    return task;
}

TreeTask MakeSubscribeFoldersTask(std::string rawRoot, std::vector<SubscriptionChange> changes) {
    return std::make_shared<TImapSubscribeFoldersTask>(std::move(rawRoot), std::move(changes));
}

TreeTask MakeCreateFolderTask(std::string rawRoot, NewFolder folder) {
    return std::make_shared<TImapCreateFolderTask>(std::move(rawRoot), std::move(folder));
}

TreeTask MakeRenameFolderTask(std::string rawRoot, std::string rawName, std::string newRawName) {
    return std::make_shared<TImapRenameFolderCmdTask>(std::move(rawRoot), std::move(rawName),
                                                      std::move(newRawName));
}

TreeTask MakeDeleteFolderTask(std::string rawRoot, std::string rawName) {
    return std::make_shared<TImapDeleteFolderCmdTask>(std::move(rawRoot), std::move(rawName));
}

TreeTask MakeCheckDeletionTask(std::vector<std::string> rawNames) {
    return std::make_shared<TImapCheckDeletionTask>(std::move(rawNames));
}

TreeTask MakeCreateFolderBranchTask(std::vector<std::string> levels) {
    return std::make_shared<TImapCreateFolderBranchTask>(std::move(levels));
}

}
