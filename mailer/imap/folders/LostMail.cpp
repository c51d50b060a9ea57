#include "imap/folders/LostMail.h"

#include <algorithm>
#include <set>
#include <span>

#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/TreeSync.h"
#include "net/Wait.h"
#include "store/folders/MailStore.h"
#include "store/outbox/Outgoing.h"

namespace mailer::imap {

namespace {

using Numbers = std::vector<MessageNumber>;

// The texts of this many messages may be in memory at once.
constexpr std::size_t kCopiedAtOnce = 200;

Result<bool> IsLost(TImapThread& connection, const std::string& rawName) {
    const auto listed = ListFolders(connection, "LIST", "", rawName);
    if (!listed) return listed.error();
    return std::ranges::none_of(*listed, [&](const ListedFolder& folder) {
        return folder.isSelectable && IsSameMailbox(folder.rawName, rawName);
    });
}

// With a mailbox, some servers make those above it again. What was there may be only here, so they must count
// as missing before.
Status NoteLostAbove(TImapThread& connection, const ImapAccount& account, const std::string& rawName) {
    const std::vector<Mirror> all = account.Mirrors();
    for (const Mirror& mirror : all) {
        const std::string name = mirror->RawName();
        if (!rawName.starts_with(name) || name == rawName || IsSameMailbox(name, "INBOX") ||
            mirror->GetState().presence != Mailbox::Presence::Selectable)
            continue;
        const auto isLost = IsLost(connection, name);
        if (!isLost) return isLost.error();
        if (*isLost) mirror->OnPresence(Mailbox::Presence::Missing);
    }
    return {};
}

Result<Numbers> CopyTo(FolderHandle& target, FolderHandle& source, std::span<const MessageNumber> numbers,
                       const std::stop_token& stop, const MessageValues& values) {
    FolderBase from = source.OpenBase(), to = target.OpenBase();
    Numbers all;
    while (!numbers.empty()) {
        if (stop.stop_requested()) return net::AbortError();
        const auto some = numbers.first(std::min(numbers.size(), kCopiedAtOnce));
        const auto copies =
            to->CopyMessagesFrom(from.base, some, {.asNew = true, .incomplete = true, .values = values});
        if (!copies) return copies.error();
        all.insert(all.end(), copies->begin(), copies->end());
        numbers = numbers.subspan(some.size());
    }
    return all;
}

void Discard(MailStore& store, const ImapAccount& account, const FolderHandle& copies) {
    const auto remove = [&store, number = copies.FolderNumber()] {
        TMailFolder* folder = store.FindFolderByNumber(number);
        if (const Status removed = folder ? folder->Tree().Remove(*folder) : Status(); !removed)
            LogError("IMAP", removed.error().text);
    };
    store.Context().mainQueue.Call(remove, account.StopToken());
}

// Messages of a lost mailbox, and their copies in a new local folder.
struct Kept {
    Ref<FolderHandle> folder;
    Numbers originals, copies;
};

Result<Kept> CopyToLocalFolder(ImapAccount& account, const TImapFolderWatcher& lost, Numbers numbers,
                               const MessageValues& values = {}) {
    MailStore& store = account.Store();
    const auto make = [&store, number = lost.Folder()->FolderNumber()]() -> Result<Ref<FolderHandle>> {
        const TMailFolder* folder = store.FindFolderByNumber(number);
        if (!folder) return Error(ErrorKind::NotFound, GetLng(NamedText::ImapNotOnServer));
        const auto made = AddFolderForLostMail(*folder);
        return made ? Result((*made)->Handle()) : made.error();
    };
    const auto made = store.Context().mainQueue.Call(make, account.StopToken());
    if (!made) return net::AbortError();
    if (!*made) return made->error();
    auto copies = CopyTo(***made, *lost.Folder(), numbers, account.StopToken(), values);
    if (!copies) {
        Discard(store, account, ***made);
        return copies.error();
    }
    return Kept{**made, std::move(numbers), std::move(*copies)};
}

// Call this once the copies are to stay. Reminders and editors follow them.
void NoteMove(const ImapAccount& account, const TImapFolderWatcher& lost, const Kept& kept) {
    if (MessageTracker* const tracker = account.Context().transfer.actions.Tracker())
        tracker->NoteMove(*lost.Folder(), kept.originals, *kept.folder, kept.copies);
}

}

Result<bool> CreateLostMailbox(TImapThread& connection, ImapAccount& account, TImapFolderWatcher& lost) {
    const std::string name = lost.RawName();
    const auto isLost = IsLost(connection, name);
    if (!isLost || !*isLost) return isLost;
    if (auto noted = NoteLostAbove(connection, account, name); !noted) return noted.error();
    Numbers numbers;
    std::size_t unsent = 0;
    const Status read = lost.Folder()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        numbers.push_back(row.Record().number);
        const OutgoingState state = GetOutgoingState(row.Record());
        unsent += state == OutgoingState::Queued || state == OutgoingState::Postponed;
        return true;
    });
    if (!read) return read.error();
    // What was in the Trash has been deleted twice.
    if (lost.GetSettings().use == SpecialUse::Trash) numbers.clear();

    std::optional<Kept> kept;
    if (!numbers.empty()) {
        auto copied = CopyToLocalFolder(account, lost, std::move(numbers));
        if (!copied) return copied.error();
        kept = std::move(*copied);
    }
    const Status created = Accepted(connection.Execute(TImapRfcCommand("CREATE").String(name)));
    // Without an answer, the mailbox may exist now.
    if (!created && !connection.IsBroken()) {
        if (kept) Discard(account.Store(), account, *kept->folder);
        return false;
    }
    if (kept) {
        NoteMove(account, lost, *kept);
        const std::string folder = kept->folder->DisplayName();
        TellUser(FormatText(NamedText::ImapLostMailKept, lost.DisplayName(), folder));
        if (lost.Folder()->IsOutbox() && unsent != 0)
            TellUser(FormatText(NamedText::ImapUnsentMailKept, unsent, folder));
    }
    // Many servers number the messages of the new mailbox like those of the old one.
    if (const Status forgotten = lost.Forget(kept.has_value()); !forgotten) return forgotten.error();
    if (!created) return created.error();
    (void)connection.Execute(TImapRfcCommand("SUBSCRIBE").String(name));
    return true;
}

void KeepLostMail(ImapAccount& account, TImapFolderWatcher& mirror) {
    const std::lock_guard lock(account.lostMail);
    const auto found = mirror.FindOnlyHere();
    if (!found) return LogError("IMAP", found.error().text);
    if (found->empty()) return;
    const bool isOutbox = mirror.Folder()->IsOutbox();
    Numbers dropped = *found;
    // Some messages have no Message-ID.
    const auto identityOf = [](std::string_view id, std::string_view subject, const MessageRecord& record) {
        return id.empty() ? std::to_string(record.date) + ' ' + std::string(subject) : std::string(id);
    };
    std::set<std::string> present;
    const auto note = [&](const MessageRow& row) {
        present.insert(
            identityOf(row.Text(MessageField::MessageId), row.Text(MessageField::RawSubject), row.Record()));
        return true;
    };
    FolderBase base = mirror.Folder()->OpenBase();
    // Another computer may only have marked as deleted what it has sent.
    Status done = base->ForEach({.exclude = MessageFlag::GoneFromServer}, note);
    std::erase_if(dropped, [&](MessageNumber number) {
        const auto message = base->GetMessage(number);
        const std::string_view id = message ? (*message)->Get(MessageField::MessageId) : "";
        // All that was written here has an id.
        if (!message || (isOutbox && id.empty())) return isOutbox;
        return present.contains(
            identityOf(id, (*message)->Get(MessageField::RawSubject), (*message)->record));
    });
    if (done && !dropped.empty()) {
        // Another computer may have sent what was in an Outbox.
        const MessageValues unsent{.setFlags = MessageFlag::Parked,
                                   .setExtendedFlags = ExtendedFlag::MayHaveArrived};
        const auto kept =
            CopyToLocalFolder(account, mirror, std::move(dropped), isOutbox ? unsent : MessageValues());
        if (kept) {
            NoteMove(account, mirror, *kept);
            const std::string folder = kept->folder->DisplayName();
            TellUser(isOutbox ? FormatText(NamedText::ImapOutboxMailKept, mirror.DisplayName(),
                                           kept->copies.size(), folder)
                              : FormatText(NamedText::ImapLostMailKept, mirror.DisplayName(), folder));
        } else {
            done = kept.error();
        }
    }
    if (done)
        if (const auto settled = base->Change(*found, {.clearFlags = TImapFolderWatcher::kOnlyHere});
            !settled)
            done = settled.error();
    if (!done && !account.StopToken().stop_requested()) TellUser(done.error().text);
}

}
