#include "imap/folders/FlagTasks.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/CopyTasks.h"
#include "imap/folders/TextNames.h"
#include "imap/protocol/Flags.h"
#include "message/rfc822/Message.h"
#include "net/TextNames.h"
#include "net/transfer/MessageFile.h"

namespace mailer::imap {

namespace {

// A change that the server puts off for so long is given up, because later ones wait for it.
constexpr std::chrono::minutes kPatience(30);

Status SendColour(TImapThread& connection, const std::vector<Uid>& uids, std::int32_t colour) {
    if (!connection.KeepsKeywords()) return {}; // The colour is kept here alone.
    std::set<std::string> others;
    const auto collect = [&](TImapMessage& message) {
        for (const std::int32_t each : message.colours)
            if (each != colour && others.size() < 100) others.insert(ColourKeyword(each));
        return Status();
    };
    // Servers report no flags for a STORE that changes nothing, so they are asked for.
    Status done = connection.Fetch(uids, "UID FLAGS", collect);
    if (done && colour != 0) done = connection.Store(uids, "+FLAGS (" + ColourKeyword(colour) + ")");
    if (done && !others.empty()) done = connection.Store(uids, "-FLAGS.SILENT (" + Join(others, " ") + ")");
    return done;
}

// Returns the flags that the server would ignore and whose loss the user must learn of. The others follow
// from reading and replying, where a notice would only disturb.
unsigned IgnoredFlags(const TImapThread& connection, const PendingChange& change) {
    return change.set & (ImapFlag::Deleted | ImapFlag::Flagged) & ~connection.PermanentFlags();
}

// In a read-only mailbox, some servers refuse the flags that follow from reading and replying.
bool IsRefusalExpected(const TImapThread& connection, const PendingChange& change) {
    const unsigned wanted = ImapFlag::Deleted | ImapFlag::Flagged | connection.PermanentFlags();
    return !change.toTrash && !change.colour && ((change.set | change.clear) & wanted) == 0;
}

// The server would accept a change of a message that another program has moved away, and forget it. If the
// message is marked as gone first, the change follows it.
Status FindMoved(TImapThread& connection, const Mirror& mirror, const PendingChange& change) {
    if (const Status compared = connection.Compare(); !compared) return compared;
    if (!connection.IsOutOfStep()) return {};
    // Another connection may have copied the message here, and some servers find it only after reporting it.
    if (const Status polled = connection.Poll(); !polled && connection.IsBroken()) return polled;
    std::vector<Uid> present, gone;
    for (const std::string& set : UidSet(change.uids).Texts()) {
        const auto found = connection.Search("UID " + set);
        if (!found) return connection.IsBroken() ? found.error() : Status();
        present.insert(present.end(), found->begin(), found->end());
    }
    std::ranges::sort(present);
    std::ranges::set_difference(change.uids, present, std::back_inserter(gone));
    return gone.empty() ? Status() : mirror->OnChanged({}, gone);
}

// Removes the messages from `uids` that an interrupted attempt has copied.
Status SkipCopied(TImapThread& connection, const Mirror& mirror, TransferTarget& trash,
                  std::vector<Uid>& uids) {
    std::vector<Transfer> transfers(uids.size());
    std::vector<Transfer*> known;
    FolderBase base = mirror->Folder()->OpenBase();
    for (std::size_t i = 0; i < uids.size(); ++i) {
        const std::vector<MessageNumber> number = mirror->NumbersOf({&uids[i], 1});
        const auto message =
            number.empty() ? Error(ErrorKind::NotFound, "") : base->GetMessage(number.front());
        if (!message) continue;
        const MessageRecord& record = (*message)->record;
        transfers[i] = {std::string((*message)->Get(MessageField::MessageId)), record.size,
                        TimeOf(record.received)};
        known.push_back(&transfers[i]);
    }
    const Status found = trash.FindCopies(connection, known);
    if (const Status back = connection.Select(mirror); !back) return back;
    if (!found) return found;
    std::vector<Uid> left;
    for (std::size_t i = 0; i < uids.size(); ++i)
        if (transfers[i].stage != Transfer::Stage::Confirmed) left.push_back(uids[i]);
    uids = std::move(left);
    return {};
}

// Returns those of the messages that have not been restored since the change was begun. If the mailbox was
// found replaced, the UIDs mean other messages, and the change is gone.
std::vector<Uid> StillPending(const Mirror& mirror, const PendingChange& change, std::vector<Uid> uids) {
    const auto first = mirror->FirstPending();
    if (!first || first->toTrash != change.toTrash || first->expunges != change.expunges) return {};
    std::erase_if(uids, [&](Uid uid) { return !std::ranges::binary_search(first->uids, uid); });
    return uids;
}

Status MoveToTrash(TImapThread& connection, ImapAccount& account, const Mirror& mirror,
                   const PendingChange& change) {
    const Mirror trash = account.Trash();
    if (!trash) return Error(ErrorKind::Refused, GetLng(NamedText::ImapNoTrash));
    // Another program may have deleted or renamed it.
    TransferTarget target(account, trash);
    Status ready = target.Prepare(connection);
    if (ready) ready = connection.Select(mirror);
    if (!ready) return ready;
    // A repeated MOVE finds nothing left to do, but a repeated COPY would make a second copy.
    const bool moves = connection.GetClient().Has("MOVE");
    std::vector<Uid> uids = change.uids;
    if (!moves && change.copiedSince) {
        target.SetStateBefore(*change.copiedSince);
        if (const Status skipped = SkipCopied(connection, mirror, target, uids); !skipped) return skipped;
    } else if (!moves) {
        if (const Status noted = mirror->NoteCopyingToTrash(target.GetStateBefore()); !noted) return noted;
    }
    // If the mailbox was found replaced when it was selected again, these UIDs mean other messages.
    if (!mirror->FirstPending()) return {};
    std::vector<Uid> copied; // The messages whose copies the server has named.
    for (const std::string& set : UidSet(uids).Texts()) {
        const auto reply = connection.Execute(
            TImapRfcCommand(moves ? "UID MOVE" : "UID COPY").Raw(set).String(trash->RawName()));
        if (const Status accepted = Accepted(reply); !accepted) return accepted;
        for (const auto& [uid, newUid] : target.ReadCopyUid(*reply, uids.size()))
            if (std::ranges::binary_search(uids, uid)) copied.push_back(uid);
    }
    target.QueueCounterUpdate();
    if (moves) return {};
    const Status marked = connection.Store(change.uids, "+FLAGS (\\Deleted)");
    if (!marked || !connection.GetClient().Has("UIDPLUS")) return marked;
    const auto expunged = connection.Expunge(StillPending(mirror, change, copied));
    return !expunged && connection.IsBroken() ? Status(expunged.error()) : Status();
}

// Returns whether the stored text is all of a message that has this size on the server. It may be only the
// part that the server could read, or its notice that it cannot read the message.
bool HasWholeText(TUnixMsgBase& base, const MessageRecord& record, std::uint64_t size) {
    const std::uint64_t stored = record.size;
    if (size == 0) return false;
    if (size <= stored * 5 / 4 + 1024) return true;
    // Some servers only estimate sizes, and report several times that of a small message. It has arrived in
    // one piece. Unlike a notice, received mail has passed other servers, which leave their fields in it.
    if (size > kMaxMessageInMemory || size > stored * 4) return false;
    const auto body = base.FindBody(record.number);
    const auto message = body ? ParseRFCMessage(body->file, body->offset, body->size) : body.error();
    return message && message->Headers().Has("Received");
}

// Where the server does not allow that, the messages stay marked as deleted.
Status Expunge(TImapThread& connection, const Mirror& mirror, const PendingChange& change) {
    if (!connection.GetClient().Has("UIDPLUS")) return {};
    if (const Status ready = connection.Select(mirror); !ready) return ready;
    std::vector<Uid> whole;
    FolderBase base = mirror->Folder()->OpenBase();
    const Status asked = connection.Fetch(change.uids, "UID RFC822.SIZE", [&](TImapMessage& message) {
        const std::vector<MessageNumber> number = mirror->NumbersOf({&message.uid, 1});
        const auto record = number.empty() ? Error(ErrorKind::NotFound, "") : base->GetRecord(number.front());
        if (record && HasWholeText(base.base, *record, message.size)) whole.push_back(message.uid);
        return Status();
    });
    if (!asked) return connection.IsBroken() ? asked : Status();
    const auto expunged = connection.Expunge(StillPending(mirror, change, whole));
    return !expunged && connection.IsBroken() ? Status(expunged.error()) : Status();
}

Status Send(TImapThread& connection, const PendingChange& change) {
    const unsigned set = change.set & ~IgnoredFlags(connection, change);
    Status done;
    if (set != 0) done = connection.Store(change.uids, "+FLAGS (" + SystemFlagNames(set) + ")");
    if (done && change.clear != 0)
        done = connection.Store(change.uids, "-FLAGS (" + SystemFlagNames(change.clear) + ")");
    return done && change.colour ? SendColour(connection, change.uids, *change.colour) : done;
}

// Returns the state of the messages on the server. The mirror still shows the change.
Result<std::vector<FlagReply>> AskFlags(TImapThread& connection, const std::vector<Uid>& uids) {
    std::vector<FlagReply> replies;
    const Status asked = connection.Fetch(uids, "UID FLAGS", [&](TImapMessage& message) {
        FlagReply& reply = replies.emplace_back(message.uid, message.flags.value_or(0));
        if (connection.KeepsKeywords()) reply.colour = message.colours.empty() ? 0 : message.colours.back();
        return Status();
    });
    if (!asked) return asked.error();
    return replies;
}

}

Status SendPendingChanges(TImapThread& connection, ImapAccount& account, const Mirror& mirror,
                          const std::function<bool()>& mustPause) {
    const platform::Clock& clock = account.Context().transfer.clock;
    while (const auto change = mirror->FirstPending()) {
        if (mustPause && mustPause()) return {};
        const bool isValid = change->uidValidity == mirror->UidValidity();
        Status sent = isValid ? FindMoved(connection, mirror, *change) : Status();
        if (sent && isValid)
            sent = change->toTrash    ? MoveToTrash(connection, account, mirror, *change)
                   : change->expunges ? Expunge(connection, mirror, *change)
                                      : Send(connection, *change);
        if (sent && isValid && IgnoredFlags(connection, *change) != 0)
            sent = Error(ErrorKind::Refused, GetLng(NamedText::ImapReadOnly));
        const bool isFinal =
            !sent && !connection.IsBroken() &&
            (sent.error().kind == ErrorKind::Refused ||
             (sent.error().kind == ErrorKind::Busy && mirror->NoteRefusal(clock.Steady()) > kPatience));
        if (!sent && connection.IsBroken()) mirror->NoteLoss(clock.Steady());
        if (!sent && !isFinal) return sent;
        std::vector<FlagReply> before;
        if (!sent) {
            auto asked = AskFlags(connection, change->uids);
            // Without an answer, the change cannot be undone here, so it stays in the queue.
            if (!asked)
                return connection.IsBroken() ? asked.error() : Error(ErrorKind::Busy, sent.error().text);
            before = std::move(*asked);
        }
        if (auto removed = mirror->RemovePending(*change); !removed) return removed;
        if (!isValid) {
            TellUser(FormatText(NamedText::ImapChangesDropped, mirror->DisplayName(), change->uids.size()));
        } else if (!sent) {
            if (!IsRefusalExpected(connection, *change))
                TellUser(FormatText(NamedText::ImapChangesRefused, change->uids.size(), mirror->DisplayName(),
                                    sent.error().text));
            if (auto undone = mirror->OnChanged(before, {}); !undone) return undone;
        } else if (const auto onReplied = account.Context().transfer.actions.GetRepliedHandler();
                   onReplied && !change->replied.empty()) {
            account.StartThread([=, numbers = mirror->NumbersOf(change->replied)](std::stop_token) {
                onReplied(mirror->Folder(), numbers);
            });
        }
    }
    return {};
}

TImapSetFlagsTask::TImapSetFlagsTask(ImapAccount& account, Mirror mirror, const PendingChange& first)
    : MirrorTask({first.colour ? NamedText::ImapSetColourGroup : Text::SetMessageFlagsTitle, 60}, account,
                 std::move(mirror), Validity::Any) {
    WaitWhileBusy();
}

Status TImapSetFlagsTask::OnFolderSelected(TImapThread& connection) {
    if (mirror_->IsPausing(account_.Context().transfer.clock.Steady()))
        return Error(ErrorKind::Busy, GetLng(NamedText::NetClosed));
    SetProgressState(State::Flags);
    // On a distant server, each change may take a second.
    return SendPendingChanges(connection, account_, mirror_, [this] { return Yield(); });
}

}
