#include "imap/folders/NotesFinder.h"

#include <set>

#include "core/Log.h"
#include "message/rfc822/AngleBrackets.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/StoppableReads.h"

namespace mailer::imap {

namespace {

constexpr std::uint32_t kLocalFlags = MessageFlag::Forwarded | MessageFlag::TagsChanged;

}

NotesFinder::NotesFinder(ImapAccount& account, const Mirror& mirror) : account_(account) {
    // After the server has replaced a mailbox, its messages come back under new UIDs, and perhaps with
    // another date or size.
    if (mirror->GetState().uidNext != 0) return;
    Read(*mirror, MessageFlag::GoneFromServer, [this](const MessageRow& row, Notes notes) {
        if (const auto id = WithoutBrackets(row.Text(MessageField::MessageId)); !id.empty())
            lost_.insert_or_assign(std::string(id), std::move(notes));
    });
}

const NotesFinder::Notes* NotesFinder::Find(KnownMessages::Key key, KnownMessages::Key looseKey, bool isKnown,
                                            std::string_view messageId) {
    if (isKnown && !isComplete_) ReadAll();
    for (const KnownMessages::Key each : {key, looseKey})
        if (const auto found = known_.find(each); isKnown && found != known_.end()) return &found->second;
    const auto found = lost_.find(WithoutBrackets(messageId));
    return found == lost_.end() ? nullptr : &found->second;
}

void NotesFinder::Read(TImapFolderWatcher& mirror, std::uint32_t require, const Take& take) const {
    const std::function<bool()> mustStop = [stop = account_.StopToken()] { return stop.stop_requested(); };
    const StoppableReads stoppable(mustStop);
    const auto read = [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        take(row, {UnpackText(row.Text(MessageField::Memo)), std::string(row.Text(MessageField::Tags)),
                   record.priority, record.flags & kLocalFlags, record.changed, record.extendedFlags});
        return true;
    };
    const auto hasNotes = [](const MessageRecord& record) {
        return record.Is(MessageFlag::Memo | kLocalFlags) || record.priority != 0 ||
               record.extendedFlags != 0;
    };
    if (const Status walked = mirror.Folder()->OpenBase()->ForEach(
            {.require = require, .exclude = 0, .accept = hasNotes}, read);
        !walked && walked.error().kind != ErrorKind::Cancelled)
        LogError("IMAP", "notes on moved messages: " + walked.error().text);
}

// The message may still be in the folder that it has left on the server.
void NotesFinder::ReadAll() {
    isComplete_ = true;
    std::vector<Mirror> mirrors = account_.Mirrors();
    const auto showsOthers = [](const Mirror& mirror) {
        return ShowsMailOfOtherFolders(mirror->GetSettings().use);
    };
    std::ranges::stable_partition(mirrors, std::not_fn(showsOthers));
    std::set<KnownMessages::Key> present;
    for (const Mirror& mirror : mirrors)
        Read(*mirror, 0, [&, isView = showsOthers(mirror)](const MessageRow& row, Notes notes) {
            const MessageRecord& record = row.Record();
            const KnownMessages::Key key = account_.Known().NotesKeyOf(row.Text(MessageField::MessageId),
                                                                       record.size, TimeOf(record.received));
            // "All Mail" still has the notes with which it was listed, and later flags make them look
            // new. So it only counts for messages that have left the other folders.
            if (isView && present.contains(key)) return;
            if (!isView && !record.Is(MessageFlag::GoneFromServer)) present.insert(key);
            const auto [latest, isFirst] = known_.try_emplace(key);
            if (isFirst || notes.changed >= latest->second.changed + isView)
                latest->second = std::move(notes);
        });
}

}
