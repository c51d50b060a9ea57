#include "imap/folders/ImapFolder.h"

#include "core/Texts.h"
#include "imap/folders/SpecialFolders.h"
#include "imap/folders/TextNames.h"
#include "store/folders/PurgeGuard.h"

namespace mailer::imap {

namespace {

template <class Settings>
DownloadOptions OptionsOf(const Settings& settings) {
    using namespace ImapProperty;
    return {DownloadKind(settings.Get(DownloadUnread)), DownloadKind(settings.Get(DownloadRead)),
            settings.Get(DownloadOnPeriodicCheck), settings.Get(DownloadOnUserCheck)};
}

}

std::string TImapMailFolder::GetTitle() const {
    return Get(ImapProperty::Missing) ? FormatText(NamedText::ImapMissingTitle, GetName()) : GetName();
}

SpecialUse TImapMailFolder::GetSpecialUse() const {
    switch (GetStandardFolder()) {
        case StandardFolder::Inbox:
            return SpecialUse::None;
        case StandardFolder::Outbox:
            return SpecialUse::Drafts;
        case StandardFolder::Sent:
            return SpecialUse::Sent;
        case StandardFolder::Trash:
            return SpecialUse::Trash;
        default:
            break;
    }
    if (const auto reported = SpecialUse(Get(ImapProperty::ReportedUse)); reported != SpecialUse::None)
        return reported;
    const UsualUse usual = FindUsualUse(Get(FolderProperty::ImapName), Get(ImapProperty::Delimiter));
    // A deleted folder is often moved below the Trash, with its mail.
    return usual.use == SpecialUse::None && Parent() ? Parent()->GetSpecialUse() : usual.use;
}

// Junk is no news, and what is in other folders too must not count twice.
bool TImapMailFolder::PropagatesCounters() const {
    const SpecialUse use = GetSpecialUse();
    return !Get(ImapProperty::Missing) && use != SpecialUse::Junk && !ShowsMailOfOtherFolders(use);
}

void InitImapMailFolders(TFolderCreator& creator) {
    creator.RegisterFolderClass(TImapMailFolder::kClassId,
                                [] { return std::make_unique<TImapMailFolder>(); });
}

Mailbox::Presence GetPresence(const TMailFolder& folder) {
    using enum Mailbox::Presence;
    if (folder.Get(ImapProperty::Missing)) return Missing;
    return folder.Get(ImapProperty::NotSelectable) ? NotSelectable : Selectable;
}

void SetPresence(TMailFolder& folder, Mailbox::Presence presence) {
    if (GetPresence(folder) == presence) return;
    // Another program may have moved it into the Trash, and back.
    if (GetPresence(folder) == Mailbox::Presence::Missing)
        NoteReturn(folder,
                   std::chrono::sys_seconds(std::chrono::seconds(folder.Get(ImapProperty::LastSeen))));
    folder.Set(ImapProperty::Missing, presence == Mailbox::Presence::Missing);
    folder.Set(ImapProperty::NotSelectable, presence == Mailbox::Presence::NotSelectable);
}

DownloadOptions GetInheritedDwnOptions(const TMailFolder& parent) {
    for (const TMailFolder* each = &parent; !each->IsRoot(); each = each->Parent())
        if (DownloadMode(each->Get(ImapProperty::DownloadMode)) == DownloadMode::SubTree)
            return OptionsOf(*each);
    return OptionsOf(parent.Account());
}

DownloadOptions GetImapFldDwnOptions(const TMailFolder& folder) {
    const bool isOwn = DownloadMode(folder.Get(ImapProperty::DownloadMode)) == DownloadMode::Own;
    return isOwn && !folder.IsRoot() ? OptionsOf(folder) : GetInheritedDwnOptions(folder);
}

}
