#pragma once

#include "imap/session/Mailbox.h"
#include "store/folders/FolderStorage.h"

namespace mailer::imap {

// How much of a message is downloaded ahead of use. The numbers are stored.
enum class DownloadKind : std::int32_t { Headers = 0, Text = 1, Whole = 2 };
// Where a folder's download settings come from. The numbers are stored.
enum class DownloadMode : std::int32_t { Inherit = 0, Own = 1, SubTree = 2 };

// The settings of IMAP folders, beside FolderProperty::ImapName. The account has the download settings too.
namespace ImapProperty {
inline constexpr Property<bool> NotSelectable{247, "NotSelectable"};
inline constexpr Property<std::string> Delimiter{255, "Delimiter"};
inline constexpr Property<bool> Missing{353, "Missing"}; // The server no longer has the folder.
// When the folder was last seen on the server before it was missing. In seconds since 1970; 0 if unknown.
inline constexpr Property<std::int64_t> LastSeen{1459, "LastSeen"};
// The server's UIDNEXT at the last complete listing; 0 before that.
inline constexpr Property<std::int32_t> UidNext{336, "UidNext"};
inline constexpr Property<std::int32_t> UidValidity{337, "UidValidity"};
inline constexpr Property<std::int64_t> LastFilteredUid{1451, "LastFilteredUid"};
inline constexpr Property<bool> ClearCacheOnExit{1452, "ClearCacheOnExit"};
inline constexpr Property<std::int32_t> LastFilteredValidity{1453, "LastFilteredValidity"};
// See TImapFolderWatcher::State.
inline constexpr Property<std::int64_t> FilteredUntil{1455, "FilteredUntil"};
// The SpecialUse that the last folder listing reported.
inline constexpr Property<std::int32_t> ReportedUse{1456, "ReportedUse"};
// GetServerAndUserKey for the mailbox that the local copy mirrors.
inline constexpr Property<std::string> ServerKey{1454, "ServerKey"};
inline constexpr Property<std::int32_t> DownloadMode{1000000, "DownloadMode"};
inline constexpr Property<std::int32_t> DownloadUnread{1000001, "DownloadUnread"};
inline constexpr Property<std::int32_t> DownloadRead{1000002, "DownloadRead"};
inline constexpr Property<bool> DownloadOnPeriodicCheck{1000101, "DownloadOnPeriodicCheck"};
inline constexpr Property<bool> DownloadOnUserCheck{1000102, "DownloadOnUserCheck"};
}

// The folder job that removes the local copies of an IMAP folder's messages.
inline constexpr std::string_view kClearCacheJob = "cache.clear";

// A folder whose message base mirrors one mailbox of the account's server.
class TImapMailFolder final : public TMailFolder {
public:
    static constexpr std::uint32_t kClassId = 0x14941494;

    TImapMailFolder() : TMailFolder(kClassId) {}

    bool IsImap() const override { return true; }
    int GetActionKind() const override { return ActionKind::kImap; }
    bool ShowsInTickerAtFirst() const override { return false; }
    bool PropagatesCounters() const override;
    // What the server reports or, if it reports nothing, what the folder's name suggests.
    SpecialUse GetSpecialUse() const override;
    std::string GetTitle() const override;
};

// Call it before the store is loaded.
void InitImapMailFolders(TFolderCreator& creator);

Mailbox::Presence GetPresence(const TMailFolder& folder);
void SetPresence(TMailFolder& folder, Mailbox::Presence presence);

struct DownloadOptions {
    DownloadKind unread = DownloadKind::Headers, read = DownloadKind::Headers;
    bool onPeriodicCheck = false, onUserCheck = false;
};

// Returns the folder's own options, those of the nearest folder above that decides for its subtree, or the
// account's.
DownloadOptions GetImapFldDwnOptions(const TMailFolder& folder);
// Returns the options of the folders below `parent` that have none of their own.
DownloadOptions GetInheritedDwnOptions(const TMailFolder& parent);

}
