/*
 * Works out a folder's names, paths and effective settings from its own properties, its place in
 * the tree and its account. Paths are built by following the parents up to the root folder, which
 * ends each recursion. Settings come from the folder where it has its own, otherwise from the
 * account or the tree. Changes pass through SetValue, which tells the store that something is
 * unsaved, and Save then writes them through the tree. The account is reached through the handle
 * and the store through the tree, so both must be set before methods that use them are called.
 */
#include "store/folders/MailFolder.h"

#include <algorithm>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"
#include "store/folders/ExpectedPath.h"
#include "store/folders/FolderTree.h"
#include "store/folders/MailStore.h"
#include "store/folders/PurgeGuard.h"
#include "store/folders/ServerIds.h"

namespace mailer {

using namespace FolderProperty;

namespace {

struct StandardName {
    std::string_view stored;
    StandardFolder kind;
    std::optional<TextId> shown; // the stored name without one
};
// Several stored names may lead to one kind, as "SENT" and "SENT MAIL" do. The search takes the
// first match, so each stored name should appear once.
constexpr StandardName kStandardNames[] = {
    {"INBOX", StandardFolder::Inbox, Text::Inbox},
    {"OUTBOX", StandardFolder::Outbox, Text::Outbox},
    {"TRASH", StandardFolder::Trash, Text::Trash},
    {"SENT", StandardFolder::Sent, Text::SentMail},
    {"SENT MAIL", StandardFolder::Sent, Text::SentMail},
    {"$KNOWN$", StandardFolder::Known, Text::InboxKnown},
    {"$NAME$", StandardFolder::Names, Text::Names},
    {"$QRNTN$", StandardFolder::Quarantine, Text::Quarantine},
    {"$JUNK$", StandardFolder::Junk, Text::JunkMail},
    {"$CHAT$", StandardFolder::Chats, Text::Chats},
    {"$TICKER$", StandardFolder::Ticker, std::nullopt},
};

const StandardName* FindStandardName(std::string_view storedName) {
    // Case doesn't matter: "Inbox" finds "INBOX". The result points into the constant table and
    // stays valid.
    const auto found = std::ranges::find_if(kStandardNames,
                                            [&](const auto& n) { return EqualNoCase(n.stored, storedName); });
    return found == std::end(kStandardNames) ? nullptr : found;
}

std::string Hex(std::int64_t number) { return FormatPattern("%x", {number}); }

}

StandardFolder StandardFolderOf(std::string_view storedName) {
    const StandardName* name = FindStandardName(storedName);
    return name ? name->kind : StandardFolder::None;
}

// Works on the text alone, so it also gives a readable path for a folder that doesn't exist.
std::string ExpectedDisplayPath(std::string_view path) {
    const std::vector<std::string_view> parts = Split(path, '\\');
    // "\\Ann\Inbox\Friends" splits into two empty parts, "Ann", "Inbox" and "Friends", so the top
    // folder has index 3. For the root user the account part is empty too, and the index stays the
    // same.
    const std::size_t top = path.starts_with("\\\\") ? 3 : 0; // after the account
    std::string shown;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (parts[i].empty()) continue;
        // Only the top folder's name is translated; a deeper folder called "Inbox" keeps its name,
        // as in GetDisplayName.
        const StandardName* name = i == top ? FindStandardName(parts[i]) : nullptr;
        if (!shown.empty()) shown += " > ";
        shown += name && name->shown ? GetLng(*name->shown) : std::string(parts[i]);
    }
    return shown;
}

MailStore& TMailFolder::Store() const { return tree_->Store(); }

bool TMailFolder::IsSelfOrBelow(const TMailFolder& other) const {
    // Goes up from this folder, itself included, so the answer for the tree's root folder is true.
    for (const TMailFolder* folder = this; folder; folder = folder->parent_)
        if (folder == &other) return true;
    return false;
}

StandardFolder TMailFolder::GetStandardFolder() const {
    return IsTopFolder() ? StandardFolderOf(GetName()) : StandardFolder::None;
}

std::string TMailFolder::GetDisplayName() const {
    // The template is read through the account, which needs the handle; a virtual folder without
    // one is named like any other.
    if (IsVirtual() && handle_) {
        constexpr std::string_view kMacro = "%name";
        constexpr auto& kTemplate = AccountProperty::VirtualFolderTemplate;
        std::string format = Account().Get(kTemplate);
        // An account whose template equals the default counts as having none, and the root user's
        // is taken.
        if (format == kTemplate.defaultValue) format = Store().Root().Get(kTemplate);
        // The search runs on a lower-case copy, so "%Name" is found too, while the original keeps
        // its spelling. Only the first macro is replaced; a template without one yields the plain
        // title.
        const std::size_t at = ToLowerAscii(format).find(kMacro);
        return at == format.npos ? GetTitle() : format.replace(at, kMacro.size(), GetTitle());
    }
    const StandardName* name = IsTopFolder() ? FindStandardName(GetName()) : nullptr;
    return name && name->shown ? GetLng(*name->shown) : WholeOnOneLine(GetTitle());
}

std::string TMailFolder::GetRelativePath() const {
    if (IsRoot()) return {};
    const std::string above = parent_->GetRelativePath();
    // The root folder gives an empty text, so a top folder gets no leading backslash: "Inbox",
    // then "Inbox\Friends".
    return above.empty() ? GetName() : above + "\\" + GetName();
}

std::string TMailFolder::GetPath() const {
    // For an account's root folder this ends in a backslash, as "\\Ann\"; for the root user's
    // Inbox it is "\\\Inbox".
    return "\\\\" + (Account().IsRoot() ? "" : Account().GetName()) + "\\" + GetRelativePath();
}

std::string TMailFolder::GetDisplayPath() const {
    if (IsRoot()) return Account().GetName();
    const std::string above = parent_->GetDisplayPath();
    return above.empty() ? GetDisplayName() : above + " > " + GetDisplayName();
}

std::string TMailFolder::GetIdText() const {
    // Ids 16 and 18 of Ann's Inbox give "10:12:\\Ann\Inbox".
    return Hex(GetFolderId()) + ":" + Hex(GetUniqueId()) + ":" + GetPath();
}

void TMailFolder::SetValue(std::uint32_t id, Value value) {
    TStoredDC::SetValue(id, std::move(value));
    // The value is set first, because Modified is asked about the result. A folder outside a tree
    // has no store to tell, and a temporary one is never saved.
    if (Modified() && tree_ && !IsTemporary()) Store().Changes().NoteUnsaved();
}

Status TMailFolder::Save() {
    if (!Modified() || IsTemporary()) return {};
    // The status is kept until the end: the folder is placed anew and the watchers are told even
    // if writing fails, since the settings in memory have changed.
    Status saved = tree_->Save();
    tree_->Place(*this);
    Store().Changes().Notify({.folder = Number(), .settings = true});
    return saved;
}

DeleteTarget TMailFolder::GetDeleteTarget(bool alternative) const {
    if (IsTemporary()) return {}; // Otherwise a message file that is opened would create a common Trash.
    DeleteTarget target;
    if (Get(OwnDeletion)) {
        // The qualified names are needed: the using directive also brings in the property
        // DeleteMode, which would make the bare name ambiguous.
        target.mode = mailer::DeleteMode(Get(alternative ? AltDeleteMode : FolderProperty::DeleteMode));
        if (target.mode == mailer::DeleteMode::ToFolder)
            target.folder = tree_->FindFolder(Get(alternative ? AltDeleteFolderPath : DeleteFolderPath));
        // Catches both ToTrash, which has set no folder yet, and ToFolder whose path no longer
        // leads to one.
        if (target.mode != mailer::DeleteMode::MarkOnly && !target.folder) target = tree_->TrashTarget();
    } else {
        target = tree_->GetDeleteTarget(alternative);
    }
    // What is deleted where deleted messages are kept is deleted for good.
    if (target.folder == this) return {};
    return target;
}

bool TMailFolder::HoldsDeletedMail() const {
    return IsInTrash(Number()) || GetSpecialUse() == SpecialUse::Trash;
}

PurgeLimits TMailFolder::GetPurgeLimits() const {
    PurgeLimits limits{.unreadToo = Account().Get(AccountProperty::PurgeUnread)};
    // The sign of the stored time is dropped: -86400 and 86400 both mean one day after the epoch.
    limits.folderMoved = std::chrono::sys_seconds(std::chrono::seconds(std::abs(Get(WhenDeleted))));
    limits.isOnServer = IsImap();
    if (HoldsDeletedMail())
        limits.order = PurgeOrder::ByArrival; // What was deleted last stays longest, however old it is.
    if (handle_->IsOutbox()) return limits;   // Nothing that waits there may be removed unsent.
    // 0 is what a folder says whose limit was never filled in.
    if (Get(KeepDays) && Get(MaxDays) > 0) limits.keepDays = Get(MaxDays);
    // Each limit needs its switch and a positive number, and both limits may apply together.
    if (Get(KeepMessages) && Get(MaxMessages) > 0) limits.keepMessages = Get(MaxMessages);
    return limits;
}

bool TMailFolder::PurgesByAlternative() const {
    // The switch decides for the whole group of settings, so a folder's own "false" holds even
    // where the account says "true".
    return Get(OwnDeletion) ? Get(AltDeletePurge) : Account().Get(AccountProperty::AltDeletePurge);
}

bool TMailFolder::GetCompressAfterEmpty() const {
    return Get(OwnDeletion) ? Get(CompressAfterEmpty)
                            : Account().Get(AccountProperty::CompressAfterEmptyTrash);
}

std::int32_t TMailFolder::GetConfirmationAction() const {
    return Get(OwnConfirmation) ? Get(ConfirmationAction)
                                : Account().Get(AccountProperty::ReadingConfirmationAction);
}

bool TMailFolder::GetAskBeforeConfirmation() const {
    return Get(OwnConfirmation) ? Get(AskBeforeConfirmation)
                                : Account().Get(AccountProperty::AskBeforeReadingConfirmation);
}

std::string TMailFolder::TemplateOr(const Property<std::string>& own, const Property<std::string>& old,
                                    const Property<std::string>& account) const {
    std::string text = Get(own);
    // Older settings hold the template as bytes, which are converted only when the newer property
    // is empty. Empty means not set, so a folder can't replace the account's template with an
    // empty one.
    if (text.empty()) text = TextOfBytes(Get(old));
    return text.empty() ? Account().GetTemplate(account) : text;
}

std::string TMailFolder::GetNewMessageTemplate() const {
    return TemplateOr(NewMessageTemplate, OldNewMessageTemplate, AccountProperty::NewMessageTemplate);
}

std::string TMailFolder::GetReplyTemplate() const {
    // TemplateOr isn't used here, because its last step would hide from the caller that the folder
    // has no template.
    const std::string text = Get(ReplyTemplate);
    return text.empty() ? TextOfBytes(Get(OldReplyTemplate)) : text;
}

std::string TMailFolder::GetForwardTemplate() const {
    return TemplateOr(ForwardTemplate, OldForwardTemplate, AccountProperty::ForwardTemplate);
}

std::string TMailFolder::GetConfirmationTemplate() const {
    // With the switch off, a template still stored in the folder is ignored.
    if (!Get(OwnConfirmation)) return Account().GetTemplate(AccountProperty::ConfirmationTemplate);
    return TemplateOr(ConfirmationTemplate, OldConfirmationTemplate, AccountProperty::ConfirmationTemplate);
}

std::string TMailFolder::GetSaveTemplate() const {
    return TemplateOr(SaveTemplate, OldSaveTemplate, AccountProperty::SaveTemplate);
}

TMailFolder::Identity TMailFolder::GetIdentity() const {
    const auto either = [&](const Property<std::string>& own, const Property<std::string>& account) {
        const std::string text(Trim(Get(own)));
        // Each field falls back by itself, so a folder with only its own address is combined with
        // the account's name. Blanks alone count as empty.
        return text.empty() ? std::string(Trim(Account().Get(account))) : text;
    };
    return {.from = FullAddress(either(FromName, AccountProperty::FromName),
                                either(FromAddress, AccountProperty::FromAddress)),
            .replyTo = FullAddress(either(ReplyName, AccountProperty::ReplyName),
                                   either(ReplyAddress, AccountProperty::ReplyAddress)),
            .organization = either(Organization, AccountProperty::Organization)};
}

std::string FullAddress(std::string_view name, std::string_view address) {
    if (Trim(address).empty()) return {};
    TRFCAddressList list(address);
    // Only the first address of a list gets the name, and a name equal to the address is left out
    // so that it isn't shown twice.
    if (!list.empty() && !name.empty() && name != address) list.begin()->SetDisplayName(name);
    return list.ToText();
}

}
