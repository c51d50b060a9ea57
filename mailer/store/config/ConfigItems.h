#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/StoredObjects.h"

// The objects of the configuration database. Each is a bag whose properties are declared here; their numbers
// and the class ids are stored.
namespace mailer {

// Colours are stored as 00BBGGRR. This value selects the colour of the desktop's theme.
inline constexpr std::int32_t kThemeColor = 0x20000000;

template <std::uint32_t classId>
class ConfigItem : public TStoredDC {
public:
    static constexpr std::uint32_t kClassId = classId;
    std::uint32_t ClassId() const override { return classId; }
};

// A header field that lists, templates and the viewer know by name.
class TRFCHeader final : public ConfigItem<0x0200> {
public:
    static constexpr Property<std::string> kName{1, "Name"};
    static constexpr Property<std::string> kCaption{2, "Caption"}; // of the user's own fields
    static constexpr Property<bool> kAddressList{3, "AddressList"};
    static constexpr Property<bool> kOffered{4, "Offered"}; // in lists of header fields
    static constexpr Property<bool> kScroll{5, "Scroll"};   // takes several lines in the viewer
    static constexpr Property<std::int32_t> kOrder{6, "Order"};
    static constexpr Property<std::int32_t> kKind{1002, "Kind", -1}; // selects the caption; negative for none

    // With a colon at its end.
    std::string GetCaption() const;
};

// How a message list looks. Its threading kinds 0 to 5 have their columns and sort keys in blocks of
// properties, which belong to the message list; a kind without columns has the usual ones.
class TViewMode final : public ConfigItem<0x1400> {
public:
    static constexpr std::string_view kDefaultIdent = "-1";

    static constexpr Property<bool> kExpandAll{1, "ExpandAll"};
    static constexpr Property<std::int32_t> kThreading{3, "Threading"};
    static constexpr Property<std::string> kName{4, "Name"};
    static constexpr Property<std::string> kIdent{5, "Ident"};
    static constexpr Property<std::string> kFilter{6, "Filter"}; // a condition in its text form
    static constexpr Property<bool> kFilterOn{7, "FilterOn"};
    static constexpr Property<bool> kNewestOrdersThread{8, "NewestOrdersThread"};
    static constexpr Property<bool> kGroupByDate{9, "GroupByDate"};
    static constexpr Property<std::string> kCaptionText{10,
                                                        "CaptionText"}; // name of a text, of built-in modes
    static constexpr Property<std::int32_t> kListKind{11, "ListKind"};
    static constexpr Property<bool> kOfListKind{12, "OfListKind"};       // belongs to one kind of list alone
    static constexpr Property<bool> kFolderOffered{13, "FolderOffered"}; // see FinderWindows.cpp

    static constexpr Property<std::int32_t> SortKey(int threading) {
        return {static_cast<std::uint32_t>(1001 + 1000 * threading), "SortKey"};
    }

    std::string GetCaption() const;
};

// A tab above the message list.
class TMessageListTab final : public ConfigItem<0x2500> {
public:
    enum Kind : std::int32_t { All = 0, Unread = 1, Flagged = 2, Parked = 3, ColorGroup = 4, Virtual = 5 };

    static constexpr Property<std::int32_t> kKind{202, "Kind"};
    static constexpr Property<std::int32_t> kColorGroup{207, "ColorGroup", kThemeColor};
    static constexpr Property<std::string> kViewMode{208, "ViewMode"}; // ident; with kShowsViewMode
    static constexpr Property<std::string> kCaption{218, "Caption"};
    static constexpr Property<bool> kQuickFlags{220, "QuickFlags"}; // the flags below count
    static constexpr Property<bool> kUnread{221, "Unread"};
    static constexpr Property<bool> kFlagged{222, "Flagged"};
    static constexpr Property<bool> kReplied{223, "Replied"};
    static constexpr Property<bool> kUnreplied{224, "Unreplied"};
    static constexpr Property<bool> kParked{225, "Parked"};
    static constexpr Property<bool> kWithAttachments{226, "WithAttachments"};
    static constexpr Property<bool> kRead{229, "Read"};
    static constexpr Property<bool> kUnflagged{242, "Unflagged"};
    static constexpr Property<bool> kWithoutAttachments{243, "WithoutAttachments"};
    static constexpr Property<bool> kUnparked{244, "Unparked"};
    static constexpr Property<bool> kShowsViewMode{233, "ShowsViewMode"};
    static constexpr Property<std::int32_t> kFolderChoice{235, "FolderChoice"};
    static constexpr Property<std::string> kFolders{236, "Folders"}; // a list of folder ids
    static constexpr Property<bool> kHasFilter{240, "HasFilter"};
    static constexpr Property<std::string> kFilter{241, "Filter"};
    static constexpr Property<std::int32_t> kPosition{246, "Position"}; // from 0 on

    // The user's own, or that of its kind.
    std::string GetCaption() const;
    // What the quick filter of the list is asked for: "\1f\1a" for flagged messages with attachments.
    std::string GetFlagsText() const;
    bool SameTab(const TMessageListTab& other) const;
};

// A tab of an older version, which is only converted.
class TOldMLTab final : public ConfigItem<0x1500> {
public:
    enum Kind : std::int32_t { ViewMode = 6, QuickFilter = 7, Folder = 9 };

    static constexpr Property<std::int32_t> kFilterCode{209, "FilterCode"};
    static constexpr Property<bool> kIsPositive{210, "IsPositive"};
    static constexpr Property<std::int64_t> kFolderId{212, "FolderId"}, kUniqueId{213, "UniqueId"};
};

// Marks that the old tabs have been converted.
class TOldMLTabsConverted final : public ConfigItem<0x2600> {};

struct ViewerFont {
    std::string name;
    std::int32_t size = 0; // points
    std::int32_t color = kThemeColor;
    std::int32_t style = 0; // bits: bold, italic, underlined, struck out
    bool operator==(const ViewerFont&) const = default;
};

// A named set of fonts in which messages are shown.
class TMsgViewerProfile final : public ConfigItem<0x2200> {
public:
    static constexpr std::size_t kFonts = 12;

    static constexpr Property<std::string> kName{331, "Name"};
    static constexpr Property<std::string> kKeywords{332, "Keywords"}; // separated by blanks, "," or ";"

    bool HasKeyword(std::string_view word) const;
    std::array<ViewerFont, kFonts> GetSettings() const;
    void SetSettings(const std::array<ViewerFont, kFonts>& fonts);
};

class TCardFileLink final : public ConfigItem<0x1600> {
public:
    static constexpr Property<std::string> kName{1, "Name"};
};

// Which questions are still asked, by their numbers; see Confirmations.h.
class TConfirmationStorage final : public ConfigItem<0x2000> {};

class TSpellerConfigBlock final : public ConfigItem<0x2300> {
public:
    static constexpr Property<std::string> kSettings{100, "Settings"};
};

// The folder choices remembered for backups.
class TConfigFolderSets final : public ConfigItem<0x2400> {
public:
    static constexpr Property<std::int32_t> kCount{9, "Count"};
    static constexpr Property<std::string> Entry(std::uint32_t index) { return {10 + index, "Entry"}; }
};

// The colours of one tag.
class TTagLabel final : public ConfigItem<0x2700> {
public:
    static constexpr Property<std::string> kName{1701, "Name"};
    static constexpr Property<std::int32_t> kBackground{1708, "Background", kThemeColor};
    static constexpr Property<bool> kForceColorGroup{1718, "ForceColorGroup"};
    static constexpr Property<std::int32_t> kColorGroup{1719, "ColorGroup"};
    static constexpr Property<bool> kIgnoreColorGroup{1720, "IgnoreColorGroup"};
    static constexpr Property<std::int32_t> kText{1721, "Text", kThemeColor};
};

// The colours of tags without a label of their own: two styles that take turns, and the font of all.
class TConfigTagColors final : public ConfigItem<0x2800> {
public:
    static constexpr Property<std::int32_t> kBackground{5100, "Background", 15780518};
    static constexpr Property<std::int32_t> kSecondBackground{5101, "SecondBackground", 12639424};
    static constexpr Property<std::int32_t> kText{5102, "Text", 16777215};
    static constexpr Property<std::int32_t> kSecondText{5103, "SecondText", 0};
    static constexpr Property<std::string> kFont{5104, "Font"};
    static constexpr Property<std::int32_t> kFontSize{5105, "FontSize"};
    static constexpr Property<std::int32_t> kFontStyle{5106, "FontStyle"};
    static constexpr Property<bool> kOwnFont{5107, "OwnFont"};
};

// Remembered choices and the automatic backup.
class TMiscOptions final : public ConfigItem<0x2100> {
public:
    // Bits: check integrity, remove duplicates, purge, compress.
    static constexpr Property<std::int32_t> kMaintenanceChoices{0, "MaintenanceChoices"};
    static constexpr Property<std::int32_t> kFolderEditorPage{1, "FolderEditorPage", -1};
    // The dialog for postponed sending shows its details.
    static constexpr Property<bool> kDelaySendChoice{6, "DelaySendChoice"};

    static constexpr Property<bool> kAutoBackup{25, "AutoBackup", true};
    static constexpr Property<std::int32_t> kBackupInterval{26, "BackupInterval", 4}; // days
    static constexpr Property<std::int32_t> kBackupEvent{27, "BackupEvent"};          // of the scheduler
    static constexpr Property<std::string> kBackupTime{28, "BackupTime", "20020823T130000Z"}; // only the time

    // What the automatic backup holds. Paths are in the form that PathMacros expands.
    static constexpr Property<bool> kBackupAccounts{10, "BackupAccounts", true};
    static constexpr Property<bool> kBackupFolders{11, "BackupFolders", true};
    static constexpr Property<bool> kBackupAddressBooks{12, "BackupAddressBooks", true};
    static constexpr Property<bool> kBackupPreferences{14, "BackupPreferences", true};
    static constexpr Property<bool> kBackupAttachments{15, "BackupAttachments"};
    static constexpr Property<bool> kBackupAttachmentBodies{16, "BackupAttachmentBodies"};
    static constexpr Property<bool> kUpdateBackup{17, "UpdateBackup"};
    static constexpr Property<std::string> kBackupFile{18, "BackupFile", "%WDIR%\\autobackup.kvk"};
    static constexpr Property<std::string> kPreviousBackup{19, "PreviousBackup"};
    static constexpr Property<std::string> kBackupAccountNames{29, "BackupAccountNames", "all"};
    static constexpr Property<std::string> kBackupBookNames{30, "BackupBookNames", "all"};
    static constexpr Property<std::string> kBackupComment{31, "BackupComment"};
    static constexpr Property<bool> kBackupCommentTime{32, "BackupCommentTime"};
    static constexpr Property<bool> kBackupProtected{33, "BackupProtected"};
    static constexpr Property<std::string> kBackupPassword{34, "BackupPassword"}; // sealed by SecretBox
    static constexpr Property<bool> kBackupSomeFolders{37, "BackupSomeFolders"};
    static constexpr Property<std::string> kBackupFolderIds{38, "BackupFolderIds"};
    static constexpr Property<bool> kBackupSubfolders{39, "BackupSubfolders"};
    static constexpr Property<std::string> kBackupFolderSet{40, "BackupFolderSet"};
    static constexpr Property<bool> kBackupKeepToFolderSet{41, "BackupKeepToFolderSet"};

    // For one kind of list: whether it has a view mode of its own, otherwise the ident of the chosen one.
    static constexpr Property<bool> OwnViewMode(std::uint32_t number) { return {number, "OwnViewMode"}; }
    static constexpr Property<std::string> SharedViewMode(std::uint32_t number) {
        return {number + 1, "SharedViewMode"};
    }
};

}
