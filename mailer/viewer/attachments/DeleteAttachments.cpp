#include "viewer/attachments/DeleteAttachments.h"

#include "core/OneLine.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/rfc822/FileKind.h"
#include "viewer/attachments/TextNames.h"
#include "viewer/text/MessageSource.h"

namespace mailer::viewer {
namespace {

bool CanBeCut(const TAttach& attachment) {
    // A file may have been signed or encrypted before it was attached. A notice stands for a protected part.
    const bool isFile =
        attachment.origin != Origin::Template && GetFileKind(attachment.part) == FileKind::File;
    if ((!attachment.security.empty() && !isFile) || !attachment.part.Parent().IsMultipart()) return false;
    for (TRFCMessagePart outer = attachment.part.Parent(); outer; outer = outer.Parent())
        if (outer.MediaType() == "multipart/signed" || outer.MediaType() == "multipart/encrypted")
            return false;
    return true;
}

}

Result<std::shared_ptr<StoreAction>> CreateDeleteAttachmentsAction(const ActionRegistry& actions,
                                                                   const TMsgContent& content,
                                                                   const std::vector<Ref<TAttach>>& parts) {
    std::vector<TRFCMessagePart> removed;
    for (const Ref<TAttach>& part : parts) {
        // A part of another parse, such as the content of an opaque signature, has its header elsewhere.
        const bool isStored = part->part && part->message.Size() == content.message.Size() &&
                              content.message.GetPart(part->part.Index()).Offset() == part->part.Offset();
        if (!isStored || !CanBeCut(*part))
            return Error(ErrorKind::Refused,
                         FormatText(NamedText::AttachCannotDelete, OnOneLine(part->fileName)));
        removed.push_back(part->part);
    }
    const Result<Ref<TMailMessage>> present = content.folder->OpenBase()->GetMessage(content.record.number);
    if (!present) return present.error();
    const TMailMessage& old = **present;
    const std::shared_ptr<StoreAction> store = actions.CreateStoreAction(content.folder);
    if (!store || !content.record.Complete() || !old.record.Live())
        return Error(ErrorKind::Refused, GetLng(NamedText::AttachMessageIncomplete));
    // A queued message stays queued, and is sent in only one of the versions.
    if (content.folder->IsOutbox()) {
        store->mayQueue = true;
        store->claim =
            OutgoingClaim::Take(*content.folder, content.record.number, OutgoingClaim::Holder::Editor);
        if (!store->claim) return Error(ErrorKind::Refused, GetLng(NamedText::AttachMessageInUse));
    }
    const auto raw = crypto::WriteTemporaryFile(
        [&](OutputStream& output) { return WriteWithoutParts(content.message, removed, output); });
    if (!raw) return raw.error();

    store->messages.push_back({
        .raw = *raw,
        .serverId = std::string(content.folder->IsServerFolder() ? "" : old.Get(MessageField::ServerId)),
        .flags = old.record.flags & ~(MessageFlag::Attachments | MessageFlag::AwaitsRules),
        .extendedFlags = old.record.extendedFlags,
        .charset = old.record.charset,
        .colour = old.record.colour,
        .memo = old.Memo(),
        .tags = std::string(old.Get(MessageField::Tags)),
        .extra = std::string(old.Get(MessageField::Extra)),
        .received = TimeOf(old.record.received),
        .withoutLocalFiles = false, // Those fields were checked when the message was first stored.
        .isOurs = content.isOurs,
    });
    store->replaces = {content.folder, content.record.number};
    store->refusesDeleted = true; // Another attachment may have been deleted meanwhile.
    store->askUser = [](const std::string&) { return true; }; // What it asks about is in this folder already.
    store->followUps.push_back(actions.SetValues(content.folder, {}, {.priority = old.record.priority}));
    return store;
}

}
