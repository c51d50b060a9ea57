#pragma once

#include <cstdint>
#include <string>

#include "core/Property.h"

namespace mailer {

// Every setting of a folder. The numbers are stored. Further ranges belong to others: 246 to 256 and 328 to
// 352 to the IMAP client, 270, 275 to 277, 281 and 294 to virtual folders, 701 to 727 to print settings, and
// from 10000 on the view modes. 219, 241, 280 and 295 are in older folder files; do not reuse them.
namespace FolderProperty {

inline constexpr Property<std::string> Name{213, "Name"};
inline constexpr Property<std::string> Memo{222, "Memo"};
inline constexpr Property<std::int32_t> Position{273, "Position"}; // among its siblings, from 1 on
inline constexpr Property<bool> Expanded{212, "Expanded"};
inline constexpr Property<bool> ShowInTicker{223, "ShowInTicker", true};
inline constexpr Property<std::int32_t> ColourGroup{269, "ColourGroup"};
inline constexpr Property<std::string> Charset{208, "Charset"}; // of its messages; empty: none is known
inline constexpr Property<std::int64_t> FolderId{271, "FolderId"};
inline constexpr Property<std::int64_t> UniqueId{272, "UniqueId"};
// The storage id of the folder above; 0 for an account's root folder.
inline constexpr Property<std::int32_t> Parent{390, "Parent"};

// The location of the message base: a folder chosen by the user, otherwise this one in the account's folder.
inline constexpr Property<std::string> BaseFolder{209, "BaseFolder"};
inline constexpr Property<std::string> BaseName{299, "BaseName"};
inline constexpr Property<std::int32_t> BaseKilobytes{243, "BaseKilobytes"};

// Purging: messages of the last days only, the last messages only.
inline constexpr Property<bool> KeepDays{201, "KeepDays"};
inline constexpr Property<std::int32_t> MaxDays{220, "MaxDays"};
inline constexpr Property<bool> KeepMessages{202, "KeepMessages"};
inline constexpr Property<std::int32_t> MaxMessages{221, "MaxMessages"};
inline constexpr Property<bool> PurgeInMaintenance{211, "PurgeInMaintenance"};
inline constexpr Property<bool> CompressInMaintenance{210, "CompressInMaintenance"};

// Deleting, when OwnDeletion is set; see DeleteMode.
inline constexpr Property<bool> OwnDeletion{257, "OwnDeletion"};
inline constexpr Property<std::int32_t> DeleteMode{258, "DeleteMode"};
inline constexpr Property<std::string> DeleteFolderPath{259, "DeleteFolderPath"};
inline constexpr Property<std::int32_t> AltDeleteMode{260, "AltDeleteMode"};
inline constexpr Property<std::string> AltDeleteFolderPath{261, "AltDeleteFolderPath"};
inline constexpr Property<bool> AltDeletePurge{263, "AltDeletePurge", true};
inline constexpr Property<bool> CompressAfterEmpty{262, "CompressAfterEmpty"};

// Identity and templates; what is empty comes from the account.
inline constexpr Property<std::string> FromName{215, "FromName"};
inline constexpr Property<std::string> FromAddress{214, "FromAddress"};
inline constexpr Property<std::string> ReplyName{229, "ReplyName"};
inline constexpr Property<std::string> ReplyAddress{228, "ReplyAddress"};
inline constexpr Property<std::string> Organization{225, "Organization"};
inline constexpr Property<std::string> NewMessageTemplate{324, "NewMessageTemplate"};
inline constexpr Property<std::string> ReplyTemplate{322, "ReplyTemplate"};
inline constexpr Property<std::string> ForwardTemplate{321, "ForwardTemplate"};
inline constexpr Property<std::string> SaveTemplate{323, "SaveTemplate"};
inline constexpr Property<std::string> ConfirmationTemplate{320, "ConfirmationTemplate"};
inline constexpr Property<std::string> OldNewMessageTemplate{234, "OldNewMessageTemplate"};
inline constexpr Property<std::string> OldReplyTemplate{230, "OldReplyTemplate"};
inline constexpr Property<std::string> OldForwardTemplate{216, "OldForwardTemplate"};
inline constexpr Property<std::string> OldSaveTemplate{231, "OldSaveTemplate"};
inline constexpr Property<std::string> OldConfirmationTemplate{207, "OldConfirmationTemplate"};

// Reading confirmations, when OwnConfirmation is set.
inline constexpr Property<bool> OwnConfirmation{206, "OwnConfirmation"};
inline constexpr Property<std::int32_t> ConfirmationAction{204, "ConfirmationAction"};
inline constexpr Property<bool> AskBeforeConfirmation{205, "AskBeforeConfirmation"};

// New mail: bits 0 and 1 of SoundMode are 0 for the account's sound, 1 for SoundFile, 2 for none; bit 2
// enables SoundTimes: hours and minutes of start and end, two decimal digits each.
inline constexpr Property<std::int32_t> SoundMode{227, "SoundMode"};
inline constexpr Property<std::string> SoundFile{218, "SoundFile"};
inline constexpr Property<std::int32_t> SoundTimes{233, "SoundTimes"};

// Whether its messages have a pane for a quick reply: 0 as by default, which is no, 1 yes, 2 no.
inline constexpr Property<std::int32_t> QuickReply{623, "QuickReply"};

// How the folder is shown. ViewSource: 0 its own view modes, 1 its parent's, 3 the account's, 4 the one
// named.
inline constexpr Property<std::int32_t> ViewSource{267, "ViewSource"};
inline constexpr Property<std::string> ViewModeName{268, "ViewModeName"};
inline constexpr Property<bool> AccountColumns{236, "AccountColumns"};
inline constexpr Property<bool> OwnPrintSettings{237, "OwnPrintSettings"};
// The message that had the focus last: its number plus one and its Message-ID.
inline constexpr Property<std::int32_t> FocusedNumber{274, "FocusedNumber"};
inline constexpr Property<std::string> FocusedMessageId{278, "FocusedMessageId"};
// The same number, once that message has been read or the user has marked it as unread.
inline constexpr Property<std::int32_t> ReadNumber{363, "ReadNumber"};
// Where the user stopped reading that message, as the viewer counts; -1 without a viewer.
inline constexpr Property<std::int32_t> ReadingPosition{325, "ReadingPosition", -1};

inline constexpr Property<std::string> ImapName{245, "ImapName"}; // on the server

// As they were when the folder was stored; while the program runs, ask TMailFolder.
inline constexpr Property<bool> CountersKnown{326, "CountersKnown"};
inline constexpr Property<std::int32_t> TotalCount{361, "TotalCount"};
inline constexpr Property<std::int32_t> UnreadCount{362, "UnreadCount"};
inline constexpr Property<std::int32_t> DeletedCount{327, "DeletedCount"};

}

}
