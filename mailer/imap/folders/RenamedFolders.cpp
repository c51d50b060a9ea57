#include "imap/folders/RenamedFolders.h"

#include "core/Texts.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TreeSync.h"
#include "imap/session/TextNames.h"
#include "message/rfc822/AngleBrackets.h"
#include "message/rfc822/HeaderFields.h"

namespace mailer::imap {

namespace {

// An account that was moved to another server has too many new folders for this to be a rename.
constexpr std::size_t kMostNewFolders = 50;
// This many messages prove that two names mean the same folder.
constexpr std::size_t kCompared = 10;

// A mailbox that no folder mirrors yet.
class NewMailbox final : public Mailbox {
public:
    explicit NewMailbox(std::string rawName) : rawName_(std::move(rawName)) {}

    std::string RawName() const override { return rawName_; }
    std::string DisplayName() const override { return rawName_; }
    std::uint32_t UidValidity() const override { return uidValidity_; }
    Result<bool> OnSelected(const MailboxState& state) override {
        uidValidity_ = state.uidValidity;
        return true;
    }
    bool HasFlagsOf(std::uint64_t) const override { return true; }
    void OnPresence(Presence presence) override { presence_ = presence; }
    Status OnChanged(std::span<const FlagReply>, std::span<const Uid>) override { return {}; }
    Presence GetPresence() const { return presence_; }

private:
    const std::string rawName_;
    Presence presence_ = Presence::Selectable;
    std::uint32_t uidValidity_ = 0;
};

// Some messages have no Message-ID, and some programs give all of theirs the same one.
struct Identity {
    std::string messageId, subject;
    std::uint32_t date = 0;
    std::chrono::sys_seconds received;
};

// Returns the latest of the messages whose UIDs are accepted.
Result<std::map<Uid, Identity>> ReadLatest(TImapFolderWatcher& mirror,
                                           const std::function<bool(Uid)>& accept) {
    const auto entries = mirror.ReadEntries();
    if (!entries) return entries.error();
    std::map<Uid, Identity> ids;
    FolderBase base = mirror.Folder()->OpenBase();
    for (auto entry = entries->rbegin(); entry != entries->rend() && ids.size() < kCompared; ++entry)
        if (const auto message = accept(entry->uid) ? base->GetMessage(entry->number) : Error(""))
            ids.emplace(entry->uid,
                        Identity{std::string(WithoutBrackets((*message)->Get(MessageField::MessageId))),
                                 (*message)->Subject(), (*message)->record.date, TimeOf(entry->received)});
    return ids;
}

struct Comparison {
    std::size_t equal = 0, different = 0;

    // If nothing could be compared, the caller decides what follows.
    bool IsSame() const { return equal > 0 && different == 0; }
};

// Compares the messages with those in the selected mailbox.
Result<Comparison> Compare(TImapThread& connection, const std::map<Uid, Identity>& ids) {
    std::vector<Uid> uids;
    for (const auto& [uid, identity] : ids) uids.push_back(uid);
    Comparison found;
    HeaderBlock header;
    const Status fetched = connection.Fetch(uids, "UID INTERNALDATE ENVELOPE", [&](TImapMessage& message) {
        const auto id = ids.find(message.uid);
        // Some servers return an empty envelope for a message that has just been expunged.
        if (id == ids.end() || !message.envelope || message.envelope->empty()) return Status();
        header.Read(*message.envelope);
        const std::string messageId = header.Fields().MessageId(); // The same form as in the local copy.
        const auto date = header.Fields().Date();
        const std::string& known = id->second.messageId;
        if (known.empty() && !date) return Status();
        // Servers may change the date of an upload, or give it another Message-ID.
        const bool isSameDate = date && ToStoredSeconds(date->time) == id->second.date;
        const bool isSameSubject = header.Fields().Subject() == id->second.subject;
        const bool isSameId = WithoutBrackets(messageId) == known;
        const bool isOwnId = !known.empty() && std::ranges::count(ids, known, [](const auto& each) {
                                                   return each.second.messageId;
                                               }) == 1;
        // If a header has several or a malformed one, the server may name another than the local copy does.
        if (isSameId ? isOwnId || isSameDate || !date : isSameDate && (known.empty() || isSameSubject))
            ++found.equal;
        else if (message.internalDate && *message.internalDate != id->second.received)
            ++found.different;
        return Status();
    });
    // One message that the server cannot read does not matter if another is the same.
    if (!fetched && (connection.IsBroken() || found.equal == 0)) return fetched.error();
    return found;
}

// Returns whether the messages arrived when those of the local copy did. A server knows this even if it
// cannot read them.
bool HaveSameTimes(TImapThread& connection, const std::map<Uid, Identity>& ids) {
    std::vector<Uid> uids;
    for (const auto& [uid, identity] : ids) uids.push_back(uid);
    Comparison found;
    const Status fetched = connection.Fetch(uids, "UID INTERNALDATE", [&](TImapMessage& message) {
        if (const auto id = ids.find(message.uid); id != ids.end() && message.internalDate)
            ++(*message.internalDate == id->second.received ? found.equal : found.different);
        return Status();
    });
    return fetched && found.IsSame();
}

// Returns whether the server may answer later. What it refuses to show for good proves nothing.
bool IsPutOff(const TImapThread& connection, const Error& error) {
    return connection.IsBroken() || error.kind == ErrorKind::Busy;
}

// Many servers give all mailboxes the same UIDVALIDITY, so the messages decide. Without any, it must be
// unique.
Result<bool> IsSameFolder(TImapThread& connection, TImapFolderWatcher& mirror, const std::string& rawName,
                          bool isUnique) {
    const auto ids = ReadLatest(mirror, [](Uid) { return true; });
    if (!ids) return ids.error();
    if (ids->empty()) return isUnique;
    if (const Status selected = connection.Select(std::make_shared<NewMailbox>(rawName)); !selected)
        return selected.error();
    const auto found = Compare(connection, *ids);
    // A session expects only folders of its account to be selected.
    const Status left = connection.Unselect();
    if (!found || !left) return found ? left.error() : found.error();
    return found->IsSame();
}

// Servers that give each mailbox its own UIDVALIDITY report a replacement by that. Until another mailbox is
// known, the server may give all of them the same.
bool HasOwnValidity(std::span<const Mirror> known, const TImapFolderWatcher& mirror) {
    bool isCompared = false;
    for (const Mirror& each : known) {
        if (each.get() == &mirror || each->UidValidity() == 0) continue;
        if (each->UidValidity() == mirror.UidValidity()) return false;
        isCompared = true;
    }
    return isCompared;
}

// An empty mailbox has nothing to compare. In the place of an Outbox, it looks as if another computer had
// sent all messages, but they may be only here.
bool HasBegunAgain(TImapFolderWatcher& mirror, Uid uidNext) {
    const TImapFolderWatcher::State state = mirror.GetState();
    if (!mirror.Folder()->IsOutbox() || !state.keepsUidNext || uidNext == 0) return false;
    const auto entries = mirror.ReadEntries();
    if (!entries || entries->empty()) return false;
    // After the cache was cleared, only the messages show which UIDs there were.
    return uidNext < state.uidNext || uidNext <= entries->back().uid;
}

// The server has the name of a missing folder again, and that mailbox is selected. Fails with NotFound if it
// is another of the account's folders that another program has renamed. The tree follows that after the next
// list of the server's folders, and the missing folder's mail, which is only here, stays. If it is a new
// mailbox, KeepLostMail moves that mail to a local folder.
Status CheckReturn(TImapThread& connection, const ImapAccount& account, TImapFolderWatcher& missing,
                   std::uint32_t uidValidity) {
    const auto entries = missing.ReadEntries();
    if (!entries) return entries.error();
    if (entries->empty()) return {};
    // What it lacks has been moved or deleted meanwhile.
    if (!missing.HasOtherServer() && uidValidity == missing.UidValidity() &&
        HasOwnValidity(account.Mirrors(), missing) && connection.UidNext() >= missing.GetState().uidNext)
        return {};
    const auto isBack = uidValidity == missing.UidValidity() ? HasSameMessages(connection, missing) : false;
    if (!isBack) return isBack.error();
    // If nothing could be compared, this is another mailbox, because its UIDs may mean other messages.
    if (*isBack) return {};
    // A list of the server's folders has found the renamed ones. Without this setting, nothing would follow
    // the rename until the user checks for mail.
    const bool awaitsList =
        !missing.IsListedAgain() && account.User().Get(AccountProperty::ImapUpdateSubscription);
    const std::vector<Mirror> all = awaitsList ? account.Mirrors() : std::vector<Mirror>();
    for (const Mirror& each : all) {
        const TImapFolderWatcher::State state = each->GetState();
        if (each.get() == &missing || state.uidValidity != uidValidity ||
            state.uidNext > connection.UidNext())
            continue;
        const auto isSame = HasSameMessages(connection, *each);
        if (!isSame) return isSame.error();
        if (!*isSame) continue;
        // The tree may have followed the rename since the mailbox was selected.
        if (const std::string name = each->RawName(); !IsSameMailbox(name, connection.SelectedName())) {
            const auto status = AskStatus(connection, name, "UIDNEXT");
            if (status) continue; // The messages have only been copied.
            if (IsPutOff(connection, status.error())) return status.error();
            each->OnPresence(Mailbox::Presence::Missing); // This has the folders listed.
        }
        return Error(ErrorKind::NotFound,
                     FormatText(NamedText::ImapFolderNotOnServer, missing.DisplayName()));
    }
    return missing.Forget();
}

}

Result<std::vector<FolderRename>> FindRenamedFolders(TImapThread& connection, const FolderListing& listing,
                                                     std::span<const Mirror> known) {
    std::set<std::string> listedNames, knownNames;
    for (const ServerFolder& folder : listing.folders)
        if (folder.isListed) listedNames.insert(MailboxKey(folder.rawName));
    // Another mailbox may have got the name of a missing one.
    for (const Mirror& mirror : known)
        if (mirror->GetState().presence != Mailbox::Presence::Missing)
            knownNames.insert(MailboxKey(mirror->RawName()));
    std::vector<Mirror> lost;
    for (const Mirror& mirror : known)
        if (mirror->UidValidity() != 0 && mirror->RawName().starts_with(listing.rawRoot) &&
            !listedNames.contains(MailboxKey(mirror->RawName())))
            lost.push_back(mirror);
    std::vector<ServerFolder> added;
    for (const ServerFolder& folder : listing.folders)
        if (folder.isListed && folder.isSelectable && !knownNames.contains(MailboxKey(folder.rawName)))
            added.push_back(folder);
    std::vector<FolderRename> renames;
    if (lost.empty() || added.empty() || added.size() > kMostNewFolders) return renames;

    // Folders below a renamed one follow it.
    std::ranges::sort(lost, {}, [](const Mirror& mirror) { return mirror->RawName(); });
    // One that was moved into the Trash is still known by its old name, too. So those in the Trash are first.
    std::ranges::stable_partition(lost, [&](const Mirror& mirror) {
        const std::string parent = SplitMailboxName(mirror->RawName(), added.front().delimiter).first;
        return mirror->GetSettings().use == SpecialUse::Trash && listedNames.contains(MailboxKey(parent));
    });
    const auto follows = [&](const std::string& name, const std::string& delimiter, auto side) {
        return std::ranges::any_of(renames, [&](const FolderRename& rename) {
            return !delimiter.empty() && name.starts_with(rename.*side + delimiter);
        });
    };
    for (const Mirror& mirror : lost) {
        const std::string oldName = mirror->RawName();
        const TImapFolderWatcher::State state = mirror->GetState();
        const bool isUnique = HasOwnValidity(known, *mirror);
        for (const ServerFolder& folder : added) {
            if (follows(oldName, folder.delimiter, &FolderRename::from)) break;
            if (follows(folder.rawName, folder.delimiter, &FolderRename::to) ||
                std::ranges::count(renames, folder.rawName, &FolderRename::to) != 0)
                continue;
            const auto status = AskStatus(connection, folder.rawName, "UIDNEXT UIDVALIDITY");
            if (!status && connection.IsBroken()) return status.error();
            if (!status || status->state.uidValidity != state.uidValidity ||
                status->state.uidNext < state.uidNext)
                continue;
            const auto isSame = IsSameFolder(connection, *mirror, folder.rawName, isUnique);
            if (!isSame && connection.IsBroken()) return isSame.error();
            // If nothing could be compared, the rename is not followed. The missing folder keeps its mail.
            if (!isSame || !*isSame) continue;
            // After its return from the Trash, a folder is still known by both names.
            const auto holder = std::ranges::find_if(
                known, [&](const Mirror& each) { return IsSameMailbox(each->RawName(), folder.rawName); });
            if (holder != known.end() && (*holder)->UidValidity() == state.uidValidity) {
                const auto isBack = IsSameFolder(connection, **holder, folder.rawName, false);
                if (!isBack && connection.IsBroken()) return isBack.error();
                if (!isBack || *isBack) continue;
            }
            renames.push_back({oldName, folder.rawName});
            break;
        }
    }
    return renames;
}

Result<bool> HasSameMessages(TImapThread& connection, TImapFolderWatcher& mirror) {
    const auto uids = connection.Search("ALL");
    const auto isThere = [&](Uid uid) { return std::ranges::binary_search(*uids, uid); };
    const auto ids = uids ? ReadLatest(mirror, isThere) : uids.error();
    const auto found = ids ? Compare(connection, *ids) : ids.error();
    if (!found && IsPutOff(connection, found.error())) return found.error();
    return found && found->IsSame();
}

Result<bool> HasMissingFolderReturned(TImapThread& connection, const std::string& rawName,
                                      std::span<const Mirror> known) {
    const auto listed = ListFolders(connection, "LIST", "", rawName);
    if (!listed) return listed.error();
    const std::string delimiter = listed->empty() ? "" : listed->front().delimiter;
    const auto hasName = [&](const Mirror& mirror) { return IsSameMailbox(mirror->RawName(), rawName); };
    std::vector<Mirror> ordered(known.begin(), known.end());
    std::ranges::stable_partition(ordered, hasName);
    for (const Mirror& mirror : ordered) {
        const std::string name = mirror->RawName();
        const bool isBelow = !delimiter.empty() && name.starts_with(rawName + delimiter);
        if (!isBelow && !hasName(mirror)) continue;
        const auto entries = mirror->ReadEntries();
        if (!entries) return entries.error();
        if (entries->empty()) continue;
        const auto mailbox = std::make_shared<NewMailbox>(name);
        const Status selected = connection.Select(mailbox);
        // A folder below it may have been deleted before.
        if (mailbox->GetPresence() == Mailbox::Presence::Missing) continue;
        // Another, which only groups folders.
        if (mailbox->GetPresence() == Mailbox::Presence::NotSelectable) return false;
        const auto isSame = selected ? HasSameMessages(connection, *mirror) : selected.error();
        const Status left = connection.Unselect();
        return left ? isSame : left.error();
    }
    return true;
}

bool MayBeReplaced(const ImapAccount& account, const TImapFolderWatcher& mirror, Uid uidNext) {
    if (uidNext != 0 && uidNext < mirror.GetState().uidNext) return true;
    return !HasOwnValidity(account.Mirrors(), mirror);
}

Status CheckSelected(TImapThread& connection, const ImapAccount& account, TImapFolderWatcher& mirror,
                     std::uint32_t uidValidity) {
    if (mirror.IsMissing()) return CheckReturn(connection, account, mirror, uidValidity);
    if (mirror.HasOtherServer() || mirror.UidValidity() != uidValidity) return {};
    const Uid next = connection.UidNext();
    if (!MayBeReplaced(account, mirror, next) ||
        mirror.Unreadable().Contains(UnreadableMessages::kComparison))
        return {};
    const auto ids = ReadLatest(mirror, [next](Uid uid) { return next == 0 || uid < next; });
    const auto found = ids ? Compare(connection, *ids) : ids.error();
    if (connection.GetClient().HasHungUp()) mirror.Unreadable().NoteHangUp(UnreadableMessages::kComparison);
    // Some servers call it temporary that they cannot read a message. It must not keep the mailbox closed.
    if (!found)
        return IsPutOff(connection, found.error()) && !(ids && HaveSameTimes(connection, *ids))
                   ? found.error()
                   : Status();
    if (found->IsSame()) return {};
    // If nothing could be compared, a folder in use stays the same, so that it keeps its pending changes.
    return found->different > 0 || HasBegunAgain(mirror, next) ? mirror.Forget() : Status();
}

}
