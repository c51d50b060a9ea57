#include "imap/folders/SentCopies.h"

#include "core/Texts.h"
#include "imap/folders/ImapService.h"
#include "imap/folders/MirrorTask.h"
#include "imap/folders/TextNames.h"
#include "imap/protocol/Flags.h"
#include "net/transfer/OutboxFiler.h"

namespace mailer::imap {

namespace {

// A message and others with the same Message-ID.
struct Copies {
    Uid dropped = 0;
    std::vector<Uid> others;
};

Result<Copies> FindCopies(TImapFolderWatcher& mirror, MessageNumber number) {
    FolderBase base = mirror.Folder()->OpenBase();
    const auto message = base->GetMessage(number);
    if (!message) return message.error();
    Copies copies{(*message)->record.imapUid};
    const std::string_view id = (*message)->Get(MessageField::MessageId);
    const Status walked = base->ForEach({}, [&](const MessageRow& row) {
        if (!id.empty() && row.Record().number != number && row.Text(MessageField::MessageId) == id)
            copies.others.push_back(row.Record().imapUid);
        return true;
    });
    return walked ? Result<Copies>(std::move(copies)) : walked.error();
}

// Safe to repeat as a whole.
Status Drop(TImapThread& connection, const Copies& copies) {
    std::optional<unsigned> droppedFlags;
    std::string droppedId;
    std::map<std::string, std::pair<Uid, unsigned>> complete; // By Message-ID, with the flags.
    std::vector<Uid> uids = copies.others;
    uids.push_back(copies.dropped);
    std::ranges::sort(uids);
    Status done = connection.Fetch(uids, "UID FLAGS ENVELOPE", [&](TImapMessage& message) {
        if (!message.envelope || !message.flags) return Status();
        if (message.uid == copies.dropped) {
            droppedFlags = message.flags;
            droppedId = message.messageId;
        } else if (message.HasBlindRecipients() && !(*message.flags & ImapFlag::Deleted)) {
            complete[message.messageId] = {message.uid, *message.flags};
        }
        return Status();
    });
    if (!done || !droppedFlags) return done;
    const auto kept = complete.find(droppedId);
    if (droppedId.empty() || kept == complete.end())
        return Error(ErrorKind::Refused, GetLng(NamedText::ImapNotOnServer));
    // Another program may have flagged the copy meanwhile.
    const auto& [uid, flags] = kept->second;
    if (const unsigned added = *droppedFlags & ~(flags | ImapFlag::Deleted | ImapFlag::Draft); added != 0)
        done = connection.Store({uid}, "+FLAGS (" + SystemFlagNames(added) + ")");
    if (done) done = connection.Store({copies.dropped}, "+FLAGS (\\Deleted)");
    if (!done) return done;
    const auto expunged = connection.Expunge({copies.dropped});
    return expunged ? Status() : expunged.error();
}

class DropCopyAction final : public TMailMessageAction {
public:
    explicit DropCopyAction(ImapService::Place place)
        : TMailMessageAction(std::string(kDropSentCopy), place.mirror->Folder()), place_(std::move(place)) {}

private:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override {
        for (const MessageNumber number : numbers) {
            const auto copies = FindCopies(*place_.mirror, number);
            if (!copies) return copies.error();
            const Status dropped =
                place_.account->Run(std::make_shared<SimpleMirrorTask>(
                                        TImapCmdTask::Traits{NamedText::ImapDeleteDuplicates, 71},
                                        *place_.account, place_.mirror, TImapCmdTask::State::Expunging,
                                        [&](TImapThread& connection) { return Drop(connection, *copies); }),
                                    ImapService::Trigger::Asked, [this] { return MustStop(); });
            if (dropped)
                result.done.push_back(number);
            else if (dropped.error().kind == ErrorKind::Refused)
                result.refused.push_back({number, dropped.error().text});
            else
                result.failed.push_back({number, dropped.error().text});
        }
        return {};
    }

    const ImapService::Place place_;
};

}

void RegisterSentCopies(const ImapService& service, ActionRegistry& actions) {
    actions.RegisterMailAction(
        kDropSentCopy, ActionKind::kImap,
        [&service](std::string_view, const Ref<FolderHandle>& folder) -> ActionRegistry::Action {
            const ImapService::Place place = service.Locate(*folder);
            return place ? std::make_shared<DropCopyAction>(place) : nullptr;
        });
}

}
