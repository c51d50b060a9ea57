/*
 * Picks the icon and weight of a folder in a tree, in two steps. ChooseFolderLook turns a folder's
 * state into names, one for the main icon and a list of overlays, without touching any graphics.
 * IconOf then finds a picture for each name, in the skin if it has one and otherwise in the icon
 * theme. DrawFolderItem gathers the state from the folder, runs both steps and stores the result
 * in the look; the painting is left to the caller.
 */
#include "msglist/selector/FolderItem.h"

#include "core/NameTable.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Skin.h"

namespace mailer {
namespace {

constexpr double kFadedOpacity = 150.0 / 255;

// What the icon theme has for each name. A sign has an icon of its own there, which replaces the folder.
struct ThemeGlyph {
    const char* name;
    std::optional<Qt::Corner> corner = {};
    GlyphTone tone = GlyphTone::Grey;
};
// Each name that ChooseFolderLook can add as an overlay needs an entry here, since IconOf uses the
// result of that search unchecked. Main icons may be missing; they become a plain folder.
constexpr auto kThemeGlyphs = MakeNameTable<ThemeGlyph>({
    {"account", {"user_identity"}},
    {"AccountNewMsgs", {"user_identity"}},
    {"FolderClosed", {"folder"}},
    {"FolderOpened", {"folder_open"}},
    {"RecentClosed", {"folder"}},
    {"RecentOpened", {"folder_open"}},
    {"TRASH", {"user_trash"}},
    {"UnreadTrash", {"user_trash"}},
    {"ImapTrash", {"user_trash"}},
    {"ovrChat", {"dialog_messages"}},
    {"RedCross", {"security_low"}},
    {"ovrInboxSign", {"mail_folder_inbox"}},
    {"ovrOutboxSign", {"mail_folder_outbox"}},
    {"ovrSentSign", {"mail_folder_sent"}},
    {"UnemptyTrash", {"user_trash_full"}},
    {"ovrJunkFlag", {"mail_mark_junk"}},
    {"ImapFlag", {"globe", Qt::BottomLeftCorner}},
    {"UnreadSubfolders", {"media_record", Qt::TopRightCorner, GlyphTone::Accent}},
    {"msgArrowLoad", {"view_refresh", Qt::BottomRightCorner, GlyphTone::Accent}},
    {"ovrOutboxDraft", {"edit_entry", Qt::BottomRightCorner}},
});

// The theme has no icons of their own for these states, so the icon gets a mark.
constexpr ThemeGlyph kUnreadMark{"starred_symbolic", Qt::TopLeftCorner, GlyphTone::Accent};
constexpr ThemeGlyph kUnsentMark{"media_eject", Qt::TopLeftCorner, GlyphTone::Accent};
constexpr auto kStateMarks = MakeNameTable<ThemeGlyph>({
    {"AccountNewMsgs", kUnreadMark},
    {"RecentClosed", kUnreadMark},
    {"RecentOpened", kUnreadMark},
    {"RecentOutboxClosed", kUnreadMark},
    {"RecentOutboxOpened", kUnreadMark},
    {"UnreadTrash", kUnreadMark},
    {"UnsentClosed", kUnsentMark},
    {"UnsentOpened", kUnsentMark},
});

// The first match wins, so an outbox with unread mail shows that rather than its unsent messages.
// With 5 messages, 2 of them parked, it counts as unsent; with all 5 parked it looks like an
// ordinary folder. The trash has no opened form.
std::string_view MainIcon(const FolderItemState& state, bool expanded) {
    if (state.standard == StandardFolder::Trash)
        return state.unread > 0 ? "UnreadTrash" : state.isImap ? "ImapTrash" : "TRASH";
    if (state.standard == StandardFolder::Outbox) {
        if (state.unread > 0) return expanded ? "RecentOutboxOpened" : "RecentOutboxClosed";
        if (state.total > state.parked) return expanded ? "UnsentOpened" : "UnsentClosed";
    }
    if (state.unread > 0) return expanded ? "RecentOpened" : "RecentClosed";
    return expanded ? "FolderOpened" : "FolderClosed";
}

std::string_view Sign(const FolderItemState& state) {
    // Comes before the standard folders, so a references folder shows this sign whatever its role.
    if (state.isReferences) return "ovrChat";
    switch (state.standard) {
        case StandardFolder::Quarantine:
            return "RedCross";
        case StandardFolder::Inbox:
        case StandardFolder::Known:
            return "ovrInboxSign";
        case StandardFolder::Outbox:
            return "ovrOutboxSign";
        case StandardFolder::Sent:
            return "ovrSentSign";
        case StandardFolder::Trash:
            return state.total > 0 ? "UnemptyTrash" : "";
        case StandardFolder::Junk:
            return "ovrJunkFlag";
        default:
            return {};
    }
}

bool IsInSkin(std::string_view id) {
    return GetSkinParser().HasGlyph(QString::fromUtf8(id.data(), std::ssize(id)));
}

// Overlays from the skin are added without a corner. From the theme, one with a corner becomes a
// small mark, and one without takes the place of the main icon, unless that came from the skin;
// then it goes to the bottom right.
QIcon IconOf(const FolderItemLook& look) {
    const auto main = kThemeGlyphs.Find(look.icon);
    const bool isSkinned = IsInSkin(look.icon);
    QIcon icon = isSkinned ? Glyph(look.icon) : Glyph(main ? main->name : "folder", GlyphTone::Grey);
    std::vector<GlyphOverlay> overlays;
    for (const std::string_view id : look.overlays) {
        const ThemeGlyph glyph = *kThemeGlyphs.Find(id);
        if (IsInSkin(id))
            overlays.push_back({Glyph(id), std::nullopt});
        else if (glyph.corner || isSkinned)
            overlays.push_back({Glyph(glyph.name, glyph.tone), glyph.corner.value_or(Qt::BottomRightCorner)});
        else
            icon = Glyph(glyph.name, glyph.tone);
    }
    // Goes by the name of the main icon, even if a sign has replaced its picture. A closed inbox
    // with unread mail is "RecentClosed": the theme's inbox icon takes the folder's place, and the
    // star still lands at the top left.
    if (const auto mark = kStateMarks.Find(look.icon); mark && !isSkinned)
        overlays.push_back({Glyph(mark->name, mark->tone), mark->corner});
    return GlyphWithOverlays(icon, std::move(overlays), look.faded ? kFadedOpacity : 1);
}

}

FolderItemLook ChooseFolderLook(const FolderItemState& state, bool expanded) {
    const bool isOutbox = state.standard == StandardFolder::Outbox;
    FolderItemLook look{
        .icon = MainIcon(state, expanded),
        .overlays = {},
        .faded = state.isVirtual || state.isReferences,
        .bold = state.unread > 0 || state.unreadBelow > 0 || (isOutbox && state.total > state.parked)};
    // "ImapTrash" goes without the flag, but an IMAP trash with unread mail is called
    // "UnreadTrash" and does get it.
    if (state.isImap && look.icon != "ImapTrash") look.overlays.push_back("ImapFlag");
    if (const std::string_view sign = Sign(state); !sign.empty()) look.overlays.push_back(sign);
    if (state.unreadBelow > 0) look.overlays.push_back("UnreadSubfolders");
    if (isOutbox && state.parked > 0) look.overlays.push_back("ovrOutboxDraft");
    if (state.isLoading) look.overlays.push_back("msgArrowLoad");
    return look;
}

// An account's root skips ChooseFolderLook and has just two icons, by whether there is unread mail
// below it. The bold set here replaces what the look held, so a caller with a rule of its own must
// restore it.
void DrawFolderItem(const TMailFolder& folder, bool expanded, TreeLook& look) {
    const int unreadBelow = folder.GetSubfolderCounts().unread;
    FolderItemLook chosen;
    if (folder.IsRoot()) {
        chosen.icon = unreadBelow > 0 ? "AccountNewMsgs" : "account";
        chosen.bold = unreadBelow > 0 && folder.Account().IsAccessible();
    } else {
        const FolderCounts counts = folder.GetCounts();
        chosen = ChooseFolderLook({.standard = folder.GetStandardFolder(),
                                   .isImap = folder.IsImap(),
                                   .isVirtual = folder.IsVirtual(),
                                   .isReferences = folder.IsReferences(),
                                   .isLoading = folder.Handle()->IsLoading(),
                                   .total = counts.total,
                                   .unread = counts.unread,
                                   .parked = folder.Handle()->GetParkedCount(),
                                   .unreadBelow = unreadBelow},
                                  expanded);
    }
    look.glyph = IconOf(chosen);
    look.bold = chosen.bold;
}

}
