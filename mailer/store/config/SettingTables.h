/*
 * Declares the keys, defaults and limits of the settings as constant tables and gathers them in
 * kAll, which Settings walks to load and store them. The literal after a key fixes its kind: true
 * or false makes a boolean, a number an integer and a string a text, while other kinds need a
 * named maker of Setting. Section, prefix and key form the name whose hash is the id in memory, so
 * a renamed key is neither found in existing files nor under its former name in code. The section
 * General adds nothing to a name: "Language" stands alone, but "Format" in Editor is
 * "Editor/Format".
 */
#pragma once

#include "store/config/Setting.h"

// Every setting of the program that is no property of an account, a folder or a stored object. See Settings.h
// for how to read and change one.
namespace mailer::setting_tables {

using namespace std::string_view_literals;
using namespace SettingGroup;

// Marks a screen position or size that is not known yet.
inline constexpr int kUnset = -2147483647;
// Selects the colour of the desktop's theme.
inline constexpr int kDefaultColor = 0x20000000;

// These have a group of their own, so they can be loaded before the preferences. The theme's name
// is text and empty by default, while the language is a number, for which 0 is left free as a
// stored value.
inline constexpr Setting kStartup[] = {
    {"Language", -1},                       // -1 for that of the desktop
    Setting::WideText("Working Directory"), // the data folder; empty for the usual one
    {"EncryptedLayerMode", 6},
    {"Theme", ""}, // a copy of the user's choice, for the windows that come before the master password
};

// A block of its own because it belongs to two groups: it is handled when either Startup or
// Environment is asked for, without drawing the rest of the other group along.
inline constexpr Setting kVersion[] = {{"Version", ""}}; // of the program that wrote the file last

// "Associations Stored" has the default 0 and is therefore an integer. Writing false instead would
// turn it into a boolean, and code that reads it as a number would no longer match.
inline constexpr Setting kEnvironment[] = {
    {"Address Book file", ""},
    {"MessageBaseVersion", 0},
    {"Associations Stored", 0},

};

// One path for each purpose, so that a choice in one file dialog does not move the others. They go
// through ReadPath and WritePath rather than the plain text functions, and are empty until one is
// stored. Their own group lets them be written without the preferences.
inline constexpr Setting kLastFolders[] = {
    Setting::Path("Last save plaintext dir"),
    Setting::Path("Last file decrypt or verify path"),
    Setting::Path("Last export path"),
    Setting::Path("Last save path"),
    Setting::Path("Last attach path"),
    Setting::Path("Last certificate import path"),
    Setting::Path("Last private key import path"),
    Setting::Path("Last certificate export path"),
    Setting::Path("Last save-text path"),
    Setting::Path("Last import path"),
    Setting::Path("Last photo path"),
    Setting::Path("Last save public key path"),
    Setting::Path("Last address import path"),
    Setting::Path("Last sync path"),
    Setting::Path("Last file encrypt or sign path"),
    Setting::Path("Last request export path"),
    Setting::Path("Last cookies path"),
    Setting::Path("Last backup path"),
    Setting::Path("Last address book path"),
    Setting::Path("Last XLAT path"),
};

// Apart from the preferences, so that the selected folder can be stored alone. It is held as text,
// not as a path.
inline constexpr Setting kSelection[] = {
    {"Last folder", ""},

};

// The general choices of the user. "Redial delay" is in seconds: Settings::Load turns the minutes
// of an older key into them, and it also fills "MslOrder2" from an older key, so both names are
// used there too. "Week work days" has bits 1 to 5 set in 0x3E, which is Monday to Friday.
// Passwords are made with Setting::Secret, which marks them as values to be held sealed; an
// ordinary text entry would lose that mark. Most limits are open, so code that uses a number must
// cope with odd values from a file.
inline constexpr Setting kPreferences[] = {
    {"MaxConnectionsPerSecond", 10},
    {"FirstStartDate", 0},
    {"CopyToOutboxProhibited", false},
    Setting::Bytes("LastBirthCheckBin", 8),
    {"Show Tips", false},
    {"Next Tip", 0},
    Setting::WideText("MslOrder2"),
    {"ProtectDoubleExt", true},
    {"ProtectDisableOpen",
     "*.EXE,*.COM,*.BAT,*.CMD,*.VBS,*.PL,*.BAS,*.JS,*.JAVA,*.REG,*.SHS,*.PIF,*.SCR,*.DLL,*.SSH,*.CHM,*.HLP,"
     "*.LNK,*.{*},*.CPL"},
    {"ProtectAllowOpen",
     "*.JPG,*.JPEG,*.PNG,*.GIF,*.BMP,*.ICO,*.WMF,*.EMF,*.VCF,*.EML,*.MSG,*.ARJ,*.ZIP,*.RAR,*.TIF,*.ACE,*.LZH,"
     "*.WAV"},
    {"ProtectWarnOpen", "*.*"},
    {"RightAlignFolderCounters", false},
    {"Birthday Check", true},
    {"InetConnectMode", 0},
    {"RAS Dial Entry", ""},
    {"RAS Automatic", false},
    {"RAS Always Auto Disconnect", false},
    {"Use Existing RAS Connection", true},
    {"MsgsAsGroups", false},
    {"OldestStartsThread", false},
    {"SmartSpaceMoveUnread", false},
    {"SmartSpaceMarkRead", false},
    {"MinimizeOnClose", false},
    {"MsgRowContrast", 3},
    {"QuickSearchTabColor", 32768},
    {"QuickSearchStyle", "{%}"},
    {"CloseViewOnReply", false},
    {"LogBeepOnError", true},
    {"LogBeepOnWarning", true},
    {"Auto Hangup", true},
    {"RAS Login Override", false},
    {"RAS Login Name", ""},
    Setting::Secret("RAS Login Pwd"),
    {"RAS Login Domain", ""},
    {"No auto dial", false},
    {"Dial retries", 10},
    {"Max tasks", 10},
    {"Limit tasks", true},
    {"SOCKS Proxy Enabled", false},
    {"SOCKS Proxy Host", ""},
    {"SOCKS Proxy Port", 1080},
    {"SOCKS Proxy Version", 4},
    {"SOCKS Proxy Authentication", false},
    {"SOCKS Proxy Username", ""},
    Setting::Secret("SOCKS Proxy Password"),
    {"Http Proxy Enabled", false},
    {"Http Proxy Host", ""},
    {"Http Proxy Port", 8080},
    {"Http Proxy Authentication", false},
    {"Http Proxy Username", ""},
    Setting::Secret("Http Proxy Password"),
    {"Monitor show", 0},
    {"Redial delay", 120},
    {"UnreadMoveMode", 0},
    {"AutoColumnLimit", -10},
    {"SearchUnreadAnywhere", true},
    {"BeepMode", 0},
    {"XButton1Function", 3},
    {"XButton2Function", 0},
    {"Confirm autobackup", true},
    {"AddressHistoryInvite", true},
    {"AddressHistoryTrackIn", false},
    {"AddressHistoryTrackOut", false},
    {"LimitTrackAddressHistory", false},
    {"AddressHistoryLimit", 12},
    {"AddressHistoryLimitUnits", 2},
    {"AddressHistoryAutoScan", true},
    {"AddressScanFolders", ""},
    {"AddressScanSubFolders", false},
    {"AddressHistoryPurgeOnExit", false},
    {"BackupVersionWarning", true},
    {"PrnSetupPosX", 0},
    {"PrnSetupPosY", 0},
    {"PrnSetupPosW", 0},
    {"PrnSetupPosH", 0},
    {"DTDontShowTime", false},
    {"DTLanguageKind", 0},
    {"DTLongDateFormatKind", 2},
    Setting::WideText("DTDateFormat", "d MMM yyy"),
    {"DTOnlyTimeForTodaysMsg", true},
    {"DTUseCustomWeekMsg", false},
    Setting::WideText("DTCustomWeekMessageFormat", "ddd"),
    Setting::WideText("DTDateTimeSeparator", ", "),
    {"DTTimeFormatKind", 0},
    {"DTForce24HourTime", true},
    Setting::WideText("DTCustomTimeFormat", "H:mm"),
    {"Show Log", true}, // the status bar
    {"Menu Navigator", true},
    {"FolderTabs", true},
    {"MsgListTabs", true},
    {"TaskBarShow", true},
    {"MiniTray", false},
    {"AlwaysInTray", false},
    {"UseXMailerNew", false},
    {"IconAni", true},
    {"External Image Viewer", false},
    {"HTML View Mode", 0},
    {"Text-HTML View Mode", 0},
    {"Flat Tabs", true},
    {"Last Msg Save Filter", 3},
    {"Show Autoview", true},
    {"Show Kludges", false},
    {"Restore session", false},
    {"Show smiley", true},
    {"VMSaveMode", 0},
    {"TemplatePreviewX", 0},
    {"TemplatePreviewY", 0},
    {"TemplatePreviewSizeX", 0},
    {"TemplatePreviewSizeY", 0},
    {"TemplatePreviewAttachHeight", 0},
    {"TemplatePreviewHeaders", ""},
    {"LastQTEditorPosX", 0},
    {"LastQTEditorPosY", 0},
    {"LastQTEditorSizeX", 0},
    {"LastQTEditorSizeY", 0},
    {"LastQTEditorListWidth", 0},
    {"LastQTEditorZoom", false},
    {"LastQTSort", 0},
    {"LastQTEditorViewProfile", 0},
    {"Font Folders", ""},
    {"Font Folders Size", 0},
    {"Font Folders Color", kDefaultColor},
    {"Font Folders Style", 0},
    {"Font Header", ""},
    {"Font Header Size", 0},
    {"Mark Subfolders As Read", false},
    {"Autocomplete Enabled", true},
    {"AutoComplete Source", 2},
    {"Separate Address History", false},
    {"Address Suggestions", true},
    {"Address Suggestion Source", 4},
    {"Message Preview Type", 0},
    {"Week work days", 0x3E}, // bit 1 is Monday
    {"First day of week", 0},
    {"PurgeCompletedEvents", false},
    {"PurgeCompletedEventsAfter", 10},
    {"Show header photo", true},
    {"Prefer AB Photo", false},
    {"Fit header to photo", false},

};

// The two entries with limits drop a stored value outside them instead of moving it to the nearest
// limit. A "WaitBeforeShow" of 150 is above 100, so it is ignored and the value held before, or
// else the default 15, stays in force.
inline constexpr Setting kHints[] = {
    {"Display Type", 0},
    {"WaitBeforeShow", 15, 1, 100},
    {"TimeBeforeHide", 35, 20, 500},
    {"HideDistance", 200},
    {"MaxWidth", 500},
    {"MaxHeight", 300},
    {"AutoOpenUrl", true},
    {"OpenPart", 2},
    {"OpenWaitTime", 2},
    {"HtmlHintNotSelectedHints", ""},
    {"SetupButton", true},
    {"MoveOnMouse", true},
};

// The search fields are wide texts and so have a second key for UTF-8. "Advanced" is a list in one
// value, its lines parted by line feeds; in the file it becomes "Advanced count", "Advanced #0",
// "Advanced #1" and so on.
inline constexpr Setting kLdapSearch[] = {
    Setting::WideText("Name"),    Setting::WideText("E-mail"), Setting::WideText("Org"),
    Setting::WideText("Address"), Setting::WideText("Phones"), {"Simple Any", false},
    {"Advanced Any", false},      Setting::Lines("Advanced"),
};

// The names in memory carry the section, as in "Address selector/Sorting", which keeps such short
// keys apart from those of other windows.
inline constexpr Setting kAddressSelector[] = {{"Book", ""}, {"Sorting", 0}, {"SortReverse", false}};

// The colour here starts as 0 and not as kDefaultColor, so it is a fixed colour and does not
// follow the theme. The place of this window is in kPlainWindowPlace, under the same section.
inline constexpr Setting kMemoViewer[] = {
    {"Font", ""}, {"Font Size", 0}, {"Font Color", 0}, {"Font Style", 0}, {"StayOnTop", false},
};

// The full name is "ImageViewer/Color"; the ticker has a "Color" of its own with another default.
inline constexpr Setting kImageViewer[] = {{"Color", kDefaultColor}};

// Each entry stands for ten keys, "EditorColor#1" to "EditorColor#10" and the same for the viewer.
// In memory the number is added to the hash of the name with "%d" still in it, so changing the
// first number or the count changes which ids exist.
inline constexpr Setting kHeaderPane[] = {
    Setting("EditorColor#%d", kDefaultColor).Numbered(1, 10),
    Setting("ViewerColor#%d", kDefaultColor).Numbered(1, 10),
};

// The font size starts as kUnset here, while other tables use 0 for a size not chosen. Code shared
// between windows has to expect both.
inline constexpr Setting kAddressViewer[] = {
    {"On Top", false}, {"Font", ""}, {"Font size", kUnset}, {"Font color", kDefaultColor}, {"Font style", 0},
};

// Here -1 is the default of the window and height entries, not kUnset. The column widths are kept
// for each screen in kDispatcherPlace.
inline constexpr Setting kMailDispatcher[] = {
    {"Header window", -1},
    {"Show header", false},
    {"Client Height", -1},
};

// The fonts of the usual viewer profile.
inline constexpr Setting kMessagePreview[] = {
    Setting("#%d Font", "").Numbered(1, 12),
    Setting("#%d Size", 0).Numbered(1, 12),
    Setting("#%d Color", kDefaultColor).Numbered(1, 12),
    Setting("#%d Style", 0).Numbered(1, 12),
};

// Eleven colours, "Color #1" to "Color #11", each following the theme until one is stored.
// "RememberPos" is a preference, whereas the position itself is in kSourceViewerPlace.
inline constexpr Setting kSourceViewer[] = {
    {"FontName", ""},
    {"FontSize", 0},
    {"RememberPos", false},
    Setting("Color #%d", kDefaultColor).Numbered(1, 11),
};

// "Show Kludges" occurs here, in the Finder and among the general preferences. The section makes
// them three independent settings, so changing one leaves the others alone.
inline constexpr Setting kViewer[] = {
    {"Show Messages List", false},
    {"Show Kludges", false},
    {"UseVeloraHtmlViewer", false},
    {"QuickReplyHeight", 170},
};

// "Zoomed" is stored here with the preferences, once for all screens, while the size and position
// of the same window are in kFinderPlace and depend on the screen.
inline constexpr Setting kFinder[] = {
    {"Show Kludges", false},
    {"Zoomed", false},
};

// The key of a global command by the command's number. 1004 has none.
inline constexpr Setting kHotkeys[] = {
    Setting("%d", -1, 1, 0xFFFF).Numbered(1000, 4),
    Setting("%d", -1, 1, 0xFFFF).Numbered(1005, 6),
};

// "Options" is a block of four bytes whose last byte is zero. The sv suffix is needed: taken as a
// plain C string, the default would end before that zero and have only three bytes. "ReplyHtml" is
// also filled from an older key by Settings::Load, which refers to it as "Editor/ReplyHtml". The
// window's place is in kEditorPlace under the same section, so the two tables must not use the
// same key.
inline constexpr Setting kEditor[] = {
    {"Headers", "TO:CC:SUBJECT"},
    {"Empty Subject Warning", true},
    {"Autospell", true},
    {"SpellCheckComplete", false},
    {"HTMLTool", true},
    {"SmartWrapQuotes", true},
    {"Insert textual smiles to html messages", true},
    {"Languages", "AM"},
    {"Format", 0},
    {"Preference Index", 0},
    {"Account options Index", 0},
    {"ReplyHtml", true},
    {"SaveHtmlWithDefFont", false},
    {"HTMLReplayBoxWidth", 2},
    {"HTMLReplayBoxColor", 0xFF0000},
    {"LastSpellDicIndex", 0},
    {"LastSpellDlgPosX", kUnset},
    {"LastSpellDlgPosY", kUnset},
    {"LastSpellAddDic", ""},
    {"Show original text", false},
    {"ShiftF2", 0},
    {"F2", 0},
    {"CtrlEnter", 0},
    // Without free caret and without justified wrapping: a click beside the text would indent the whole mail.
    Setting::Bytes("Options", 4, "\x17\x21\x01\0"sv),
    {"Left margin", 70},
    {"Autosave", 0},
    {"Quote Position", 20},
    {"Font", ""},
    {"Font Size", 0},
    {"Font Charset", 0},
};

// "Normal Width" takes only 0 to 50, and its default is the upper limit: a stored 60 is ignored,
// not cut down to 50. The position is in this group and not in WindowPlaces, so it is kept once
// and not for each screen.
inline constexpr Setting kTicker[] = {
    {"Top", kUnset},
    {"Left", kUnset},
    {"Width", kUnset},
    {"Zoomed", false},
    {"Normal Width", 50, 0, 50},
    {"TickerOptions", 0x15F}, // on top, auto-zoom, thin, messages of every priority, at normal speed
    {"Font", ""},
    {"Font size", 0},
    {"Font style", 0},
    {"ShowMode", 2},
    {"PerformAction", 0},
    {"Check Max Age", false},
    {"Check Min Age", false},
    {"Max Age Limit", 0},
    {"Min Age Limit", 0},
    {"Max Age Measure", 0},
    {"Min Age Measure", 0},
    {"Color", 0x654545},
    {"Opacity", 192},
};

// The header lines shown above a message, once for each place where messages are shown.
inline constexpr Setting kHeaderPanel[] = {
    {"", "FROM:TO:CC:BCC:SUBJECT"}, {".Header", true},    {".AttahmentPane", 0},  {".AttPaneAlign", 0},
    {".AttSmallImages", false},     {".ShowSize", false}, {".AttPaneWidth", 100}, {".AttachCommand", -1},
};

// The displayed names are one text in which a backslash follows each name, the last one included.
// Splitting at backslashes therefore gives an empty piece at the end, and a name added to the
// default needs its own closing backslash.
inline constexpr Setting kCharsets[] = {
    {"Displayed",
     "iso-8859-1\\iso-8859-2\\iso-8859-3\\iso-8859-4\\iso-8859-5\\iso-8859-6\\iso-8859-7\\iso-8859-8\\"
     "iso-8859-15\\iso-2022-jp\\euc-jp\\euc-cn\\CP1026\\gb2312\\big5\\koi8-r\\koi8-u\\windows-1251\\"
     "windows-1253\\windows-1254\\windows-874\\utf-8\\mac-cyrillic\\"},
    {"List", ""},             // the user's own tables; see Workplace.h
    {"Legacy code page", ""}, // For 8-bit text without a label. Empty selects it by the user's language.
};

// The section is General, so these names have no prefix: plain "Left" is the main window's, while
// the editor's is "Editor/Left". The two byte blocks are read with the sizes given here, 116 and
// 88, so a changed layout needs a changed size as well. Positions start as kUnset because 0 is a
// valid coordinate.
inline constexpr Setting kMainWindowPlace[] = {
    {"Log width", kUnset},
    {"Log height", kUnset},
    {"Log Top", kUnset},
    {"Log Left", kUnset},
    {"Log Maximized", false},
    {"RAS Detail Height", 0},
    {"RAS Task Height", 120},
    {"Zoomed", false},
    {"Left", kUnset},
    {"Top", kUnset},
    {"Height", kUnset},
    {"Width", kUnset},
    Setting::Bytes("Panel layout", 116),
    {"Split mode", 0},
    Setting::Bytes("CC Columns", 88),
};

// Used by two blocks in kAll. The section separates them, giving "Memo Viewer/Window Top" and
// "Address viewer/Window Top", so a key added here appears for both windows.
inline constexpr Setting kPlainWindowPlace[] = {
    {"Window Top", kUnset},
    {"Window Left", kUnset},
    {"Window Width", kUnset},
    {"Window Height", kUnset},
};

// The window and the height of the original text start as kUnset, but the numbers of the
// attachment pane start as 0. A check for kUnset does not tell whether the pane was ever placed.
inline constexpr Setting kEditorPlace[] = {
    {"Left", kUnset},           {"Top", kUnset},          {"Height", kUnset},
    {"Width", kUnset},          {"Maximized", false},     {"OrgTextHeight", kUnset},
    {"AttPane Dock", "+"},      {"AttPane DockWidth", 0}, {"AttPane DockHeight", 0},
    {"AttPane FloatTop", 0},    {"AttPane FloatLeft", 0}, {"AttPane FloatWidth", 0},
    {"AttPane FloatHeight", 0},
};

// Numbers run from 0 here, unlike the fonts and colours: "Header #0" to "Header #10", eleven in
// all.
inline constexpr Setting kDispatcherPlace[] = {Setting("Header #%d", kUnset).Numbered(0, 11)};

// "Zoomed" belongs to the place here, so the window can be zoomed on one screen and normal on
// another.
inline constexpr Setting kSourceViewerPlace[] = {
    {"Left", kUnset}, {"Top", kUnset}, {"Width", kUnset}, {"Height", kUnset}, {"Zoomed", false},
};

// Also holds the place of a second window under the "TplEdit" keys. "MsgListTabs" is not the
// general preference of that name: it is "Viewer/MsgListTabs" and is kept for each screen.
inline constexpr Setting kViewerPlace[] = {
    {"Left", kUnset},          {"Height", kUnset},       {"Width", kUnset},
    {"Top", kUnset},           {"Separator", kUnset},    {"SeparatorWinHeight", kUnset},
    {"Maximized", false},      {"MsgListTabs", true},    {"TplEdit Height", kUnset},
    {"TplEdit Width", kUnset}, {"TplEdit Left", kUnset}, {"TplEdit Top", kUnset},

};

// The heights of the two lists go with the window's size, since heights chosen on a large screen
// may not suit a small one.
inline constexpr Setting kFinderPlace[] = {
    {"Width", kUnset}, {"Height", kUnset}, {"Folder List height", kUnset}, {"Message List height", kUnset},
    {"Left", kUnset},  {"Top", kUnset},

};

// Stored in the section "Digital Keys", so the names in memory read "Digital Keys/Keys Left" and
// so on.
inline constexpr Setting kKeysPlace[] = {
    {"Keys Left", kUnset},
    {"Keys Top", kUnset},
    {"Keys Width", kUnset},
    {"Keys Height", kUnset},
};

// The group is separate because these settings go to another file: the caller passes that file's
// storage together with PgpSettings alone. The default keys are integers, with 0 until one is
// chosen.
inline constexpr Setting kPgp[] = {
    {"Default Key A", 0}, {"Default Key B", 0}, {"Encrypt to DefKey", true},
    {"Compress", true},   {"Cache Dec", false}, {"Cache Sig", false},
    {"Minutes Dec", 0},   {"Minutes Sig", 0},   {"Comment BlockW", ""},

};

// As with PGP, the caller must pair this group with the right storage. The algorithms are stored
// as numbers, so changing the meaning of a number would change what existing files select.
inline constexpr Setting kSMime[] = {
    {"Encrypt to Senders", true}, {"Compress", false},        {"Cache Passphrase", false},
    {"Cache Token PINs", false},  {"Cache Minutes", 0},       {"Encryption Algorithm", 0},
    {"Hash Algorithm", 0},        {"Def.Sign", false},        {"Use timestamp server", false},
    {"Timestamp server URL", ""}, {"Timestamp algorithm", 0},
};

// Settings reaches a table only through its line here; a table left out is neither loaded nor
// stored. Several blocks may share a section, but then their keys must differ, or they would share
// one id and one place in the file. kHeaderPanel appears four times and is kept apart by the
// prefix: its empty key becomes "MainForm" and ".Header" becomes "MainForm.Header". Blocks of
// WindowPlaces are passed over by Load and Store and handled by LoadWindows and StoreWindows,
// which put them under a variant for the screen.
inline constexpr SettingBlock kAll[] = {
    {"General", Startup, kStartup},
    {"General", Startup | Environment, kVersion},
    {"General", Environment, kEnvironment},
    {"General", LastFolders, kLastFolders},
    {"General", SettingGroup::Selection, kSelection},
    {"General", Preferences, kPreferences},
    {"Hints", Preferences, kHints},
    {"LDAP Search", Preferences, kLdapSearch},
    {"Address selector", Preferences, kAddressSelector},
    {"Memo Viewer", Preferences, kMemoViewer},
    {"ImageViewer", Preferences, kImageViewer},
    {"Header Pane", Preferences, kHeaderPane},
    {"Address viewer", Preferences, kAddressViewer},
    {"Mail Dispatcher", Preferences, kMailDispatcher},
    {"Message Preview", Preferences, kMessagePreview},
    {"Source Viewer", Preferences, kSourceViewer},
    {"Viewer", Preferences, kViewer},
    {"Finder", Preferences, kFinder},
    {"Hotkeys", Preferences, kHotkeys},
    {"Editor", EditorSettings, kEditor},
    {"Ticker", TickerSettings, kTicker},
    {"Headers", HeaderPanels, kHeaderPanel, "MainForm"},
    {"Headers", HeaderPanels, kHeaderPanel, "FolderView"},
    {"Headers", HeaderPanels, kHeaderPanel, "Finder"},
    {"Headers", HeaderPanels, kHeaderPanel, "Inplace"},
    {"XLT", Charsets, kCharsets},
    {"General", WindowPlaces, kMainWindowPlace},
    {"Memo Viewer", WindowPlaces, kPlainWindowPlace},
    {"Editor", WindowPlaces, kEditorPlace},
    {"Mail Dispatcher", WindowPlaces, kDispatcherPlace},
    {"Source Viewer", WindowPlaces, kSourceViewerPlace},
    {"Viewer", WindowPlaces, kViewerPlace},
    {"Finder", WindowPlaces, kFinderPlace},
    {"Digital Keys", WindowPlaces, kKeysPlace},
    {"Address viewer", WindowPlaces, kPlainWindowPlace},
    {"PGP", PgpSettings, kPgp},
    {"S/MIME", SMimeSettings, kSMime},
};

}
