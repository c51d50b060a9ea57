#pragma once

#include <cstdint>
#include <string>

#include "core/Property.h"

namespace mailer {

enum class MailProtocol : std::int32_t {
    Pop3 = 0,
    Imap = 1,
    Exchange = 2,
    Nntp = 3,
    Rss = 4,
    ImapToPop = 5,
    Social = 6
};
enum class ConnectionSecurity : std::int32_t { None = 0, StartTls = 1, Tls = 2 };

// Every setting of an account. The numbers are stored; the root user has the same ones as program-wide
// values. What begins with "Old" is only read, from settings that older programs wrote.
namespace AccountProperty {

// Outgoing 8-bit texts: 0 as they are, 1 quoted-printable, 2 base64.
inline constexpr Property<std::int32_t> BodyEncoding{33001, "BodyEncoding", 1};
// The user may not send; only for accounts with UserRights.
inline constexpr Property<bool> SendRestriction{33004, "SendRestriction"};
// The same for the alternative deletion and AltDeleteFolderPath.
inline constexpr Property<std::int32_t> AltDeleteMode{33005, "AltDeleteMode", 1};
// The alternative deletion removes the message from its base at once.
inline constexpr Property<bool> AltDeletePurge{33006, "AltDeletePurge", true};
inline constexpr Property<bool> AskPassword{33008, "AskPassword"}; // Never stored then.
// 1 UUE, anything else MIME base64.
inline constexpr Property<std::int32_t> AttachmentEncoding{33009, "AttachmentEncoding"};
inline constexpr Property<bool> PeriodicCheck{33010, "PeriodicCheck"}; // Every CheckPeriod.
inline constexpr Property<bool> AutoDispatch{33011, "AutoDispatch"};
inline constexpr Property<bool> HangUpAfterCheck{33012, "HangUpAfterCheck"};
inline constexpr Property<bool> CachePassword{33013, "CachePassword"}; // For PasswordCacheTime.
// Also while its access password was not entered.
inline constexpr Property<bool> CheckWhenLocked{33021, "CheckWhenLocked"};
inline constexpr Property<bool> CheckAtStartup{33022, "CheckAtStartup"};
inline constexpr Property<bool> CompressAfterEmptyTrash{33023, "CompressAfterEmptyTrash"};
inline constexpr Property<bool> CompressOnExit{33024, "CompressOnExit"};
inline constexpr Property<bool> ConfirmImmediateSend{33025, "ConfirmImmediateSend"};
// New messages are queued instead of sent at once.
inline constexpr Property<bool> DeferredDelivery{33026, "DeferredDelivery"};
// Chosen when none is given; at most one account has it.
inline constexpr Property<bool> DefaultAccount{33027, "DefaultAccount"};
inline constexpr Property<bool> AskReadingConfirmation{33028, "AskReadingConfirmation"};
inline constexpr Property<bool> AskReturnReceipt{33029, "AskReturnReceipt"};
// Those above SizeLimit, from the server.
inline constexpr Property<bool> DeleteLargeMessages{33032, "DeleteLargeMessages"};
// The Delete key: see DeleteMode in FolderTree.h; the folder is DeleteFolderPath.
inline constexpr Property<std::int32_t> DeleteMode{33033, "DeleteMode"};
inline constexpr Property<bool> DeleteFromServer{33034, "DeleteFromServer"};
inline constexpr Property<bool> LeaveForDays{33035, "LeaveForDays"};
inline constexpr Property<bool> DeleteTrashFromServer{33036, "DeleteTrashFromServer"};
inline constexpr Property<bool> UseDialUp{33037, "UseDialUp"};
inline constexpr Property<bool> NoOpenPgp{33038, "NoOpenPgp", true};
inline constexpr Property<bool> NoSmime{33039, "NoSmime"};
inline constexpr Property<bool> UseExistingDialUp{33040, "UseExistingDialUp"};
inline constexpr Property<bool> EmptyTrashOnExit{33042, "EmptyTrashOnExit"};
inline constexpr Property<bool> EncryptCompleted{33043, "EncryptCompleted"};
inline constexpr Property<bool> SkipInCheckAll{33044, "SkipInCheckAll"};
inline constexpr Property<bool> SmtpKeyTokenAuth{33045, "SmtpKeyTokenAuth"};
inline constexpr Property<bool> ImapAutoDisconnect{33046, "ImapAutoDisconnect"};
inline constexpr Property<bool> ImapRefreshCountersOnConnect{33047, "ImapRefreshCountersOnConnect"};
inline constexpr Property<bool> OldImapConnectOnContent{33049, "OldImapConnectOnContent"};
inline constexpr Property<bool> OldImapConnectExplicit{33050, "OldImapConnectExplicit"};
inline constexpr Property<bool> OldImapConnectOnSelect{33051, "OldImapConnectOnSelect"};
inline constexpr Property<bool> OldImapConnectAtStart{33052, "OldImapConnectAtStart"};
inline constexpr Property<bool> ImapTextPartsOnly{33055, "ImapTextPartsOnly", true};
inline constexpr Property<bool> ImapSeveralConnections{33056, "ImapSeveralConnections"};
inline constexpr Property<bool> ImapServerOutbox{33057, "ImapServerOutbox"};
inline constexpr Property<bool> ImapServerSent{33058, "ImapServerSent"};
inline constexpr Property<bool> ImapServerTrash{33060, "ImapServerTrash"};
inline constexpr Property<bool> ImapFetchSmallWhole{33061, "ImapFetchSmallWhole", true};
inline constexpr Property<bool> LimitMessageSize{33062, "LimitMessageSize"};
inline constexpr Property<bool> MarkReadOnOpen{33063, "MarkReadOnOpen"};
inline constexpr Property<bool> MarkReadAfterDelay{33064, "MarkReadAfterDelay", true};
inline constexpr Property<bool> NeverDial{33065, "NeverDial"};
inline constexpr Property<bool> KeepDeletedUnread{33066, "KeepDeletedUnread"};
inline constexpr Property<bool> NoFromInReplies{33067, "NoFromInReplies"};
inline constexpr Property<bool> OwnConnection{33070, "OwnConnection"};
inline constexpr Property<bool> PopBeforeSmtp{33071, "PopBeforeSmtp"};
inline constexpr Property<std::int32_t> Protocol{33073, "Protocol"}; // See MailProtocol.
inline constexpr Property<bool> PurgeUnread{33074, "PurgeUnread"};
inline constexpr Property<std::int32_t> QuoteSenderInfo{33075, "QuoteSenderInfo"};
inline constexpr Property<bool> DialOwnLogin{33076, "DialOwnLogin"};
// Send, ignore, ask ...: index of the choice.
inline constexpr Property<std::int32_t> ReadingConfirmationAction{33077, "ReadingConfirmationAction"};
inline constexpr Property<bool> AskBeforeReadingConfirmation{33078, "AskBeforeReadingConfirmation"};
// With SmtpOwnLogin: only mechanisms that never send the password itself.
inline constexpr Property<bool> SmtpSecureAuthOwn{33080, "SmtpSecureAuthOwn"};
// The same with the mailbox user name and password.
inline constexpr Property<bool> SmtpSecureAuthMailbox{33081, "SmtpSecureAuthMailbox"};
// Sends what waits whenever it checks, and checks whenever the user sends.
inline constexpr Property<bool> CombinedDelivery{33082, "CombinedDelivery"};
inline constexpr Property<bool> DispatchAll{33083, "DispatchAll"};
inline constexpr Property<bool> SignCompleted{33084, "SignCompleted"};
inline constexpr Property<bool> UserRights{33086, "UserRights"}; // User, not administrator, rights.
inline constexpr Property<bool> SmtpAuth{33087, "SmtpAuth"};
inline constexpr Property<bool> SmtpOwnLogin{33088, "SmtpOwnLogin"};
inline constexpr Property<bool> OfferSplit{33089, "OfferSplit"};
inline constexpr Property<bool> ForwardAsAttachment{33091, "ForwardAsAttachment", true};
inline constexpr Property<std::string> OldAddressBookFile{33092, "OldAddressBookFile"};
inline constexpr Property<std::string> OldAddressBookName{33093, "OldAddressBookName"};
inline constexpr Property<std::string> AltDeleteFolderPath{33094, "AltDeleteFolderPath"};
// Empty: "Attach" in the account's folder.
inline constexpr Property<std::string> AttachmentFolder{33095, "AttachmentFolder"};
inline constexpr Property<std::int32_t> AuthMethod{33096, "AuthMethod"};
// Minutes, or seconds when negative.
inline constexpr Property<std::int32_t> CheckPeriod{33097, "CheckPeriod"};
inline constexpr Property<std::int32_t> PasswordCacheTime{33098, "PasswordCacheTime"}; // Minutes.
// See ConnectionSecurity.
inline constexpr Property<std::int32_t> ReceiveConnection{33100, "ReceiveConnection", 2};
inline constexpr Property<std::int32_t> SendConnection{33101, "SendConnection", 2}; // See ConnectionSecurity.
inline constexpr Property<std::string> Cookies{33102, "Cookies"};
inline constexpr Property<std::string> AddressBookId{33105, "AddressBookId"};
inline constexpr Property<std::string> Charset{33106, "Charset", "utf-8"}; // Of outgoing messages.
inline constexpr Property<std::string> DeleteFolderPath{33107, "DeleteFolderPath"};
inline constexpr Property<std::string> OldConfirmationTemplate{33110, "OldConfirmationTemplate"};
inline constexpr Property<std::string> OldForwardTemplate{33111, "OldForwardTemplate"};
inline constexpr Property<std::string> OldReplyTemplate{33112, "OldReplyTemplate"};
inline constexpr Property<std::string> FromAddress{33113, "FromAddress"};
inline constexpr Property<std::string> FromName{33114, "FromName"};
inline constexpr Property<std::string> OldNewMessageTemplate{33115, "OldNewMessageTemplate"};
inline constexpr Property<std::int32_t> HistoryLength{33116, "HistoryLength", 40};
inline constexpr Property<std::int32_t> ImapIdleTime{33120, "ImapIdleTime"};
inline constexpr Property<std::int32_t> ImapIdleTimeUnit{33121, "ImapIdleTimeUnit"};
inline constexpr Property<std::int32_t> ImapRefreshInterval{33122, "ImapRefreshInterval", 5};
inline constexpr Property<std::int32_t> ImapRefreshUnit{33123, "ImapRefreshUnit", 1};
// Kilobytes, for ImapFetchSmallWhole.
inline constexpr Property<std::int32_t> ImapWholeSizeLimit{33124, "ImapWholeSizeLimit", 10};
inline constexpr Property<std::int32_t> ImapConnectionCount{33125, "ImapConnectionCount", 1};
// Folders on the server by their names there, in IMAP's own UTF-7: this and the next three.
inline constexpr Property<std::string> ImapOutboxPath{33126, "ImapOutboxPath"};
inline constexpr Property<std::string> ImapRoot{33127, "ImapRoot"};
inline constexpr Property<std::string> ImapSentPath{33128, "ImapSentPath"};
inline constexpr Property<std::string> ImapTrashPath{33129, "ImapTrashPath"};
inline constexpr Property<std::string> SoundFile{33130, "SoundFile"};
// Number of the last message handled on the present POP3 connection.
inline constexpr Property<std::int32_t> LastServerMessage{33133, "LastServerMessage"};
inline constexpr Property<bool> LogWindowOption{33134, "LogWindowOption"};
inline constexpr Property<std::int32_t> LeaveDays{33135, "LeaveDays"};           // For LeaveForDays.
inline constexpr Property<std::int32_t> LogSizeLimit{33136, "LogSizeLimit", 20}; // Kilobytes.
inline constexpr Property<std::int32_t> SplitSize{33137, "SplitSize", 100};      // Kilobytes, for OfferSplit.
inline constexpr Property<std::string> Memo{33139, "Memo"};
// The account's own; also part of every stored folder path.
inline constexpr Property<std::string> Name{33140, "Name"};
inline constexpr Property<std::string> Organization{33142, "Organization"};
inline constexpr Property<std::string> OldAccessPassword{33143, "OldAccessPassword"};
inline constexpr Property<bool> PlaySound{33144, "PlaySound"};          // SoundFile, during SoundTimeRange.
inline constexpr Property<std::string> MailServer{33145, "MailServer"}; // Host of POP3 or IMAP.
inline constexpr Property<std::string> OldPassword{33146, "OldPassword"};
inline constexpr Property<std::string> OldUserName{33147, "OldUserName"};
inline constexpr Property<std::int32_t> ImapPort{33148, "ImapPort", 143};
inline constexpr Property<std::int32_t> ImapTlsPort{33149, "ImapTlsPort", 993};
inline constexpr Property<std::int32_t> Pop3Port{33150, "Pop3Port", 110};
inline constexpr Property<std::int32_t> Pop3TlsPort{33151, "Pop3TlsPort", 995};
inline constexpr Property<std::int32_t> SmtpPort{33152, "SmtpPort", 25};
inline constexpr Property<std::int32_t> SmtpTlsPort{33153, "SmtpTlsPort", 465};
inline constexpr Property<std::string> DialUpName{33154, "DialUpName"};
inline constexpr Property<std::string> DialUpDomain{33155, "DialUpDomain"};
inline constexpr Property<std::string> DialUpUser{33156, "DialUpUser"};
inline constexpr Property<std::string> OldDialUpPassword{33157, "OldDialUpPassword"};
inline constexpr Property<std::int32_t> DialUpHold{33158, "DialUpHold", 120}; // Seconds.
inline constexpr Property<std::int32_t> Redials{33159, "Redials", 10};
// Seconds, for MarkReadAfterDelay.
inline constexpr Property<std::int32_t> MarkReadDelay{33160, "MarkReadDelay", 2};
inline constexpr Property<std::string> ReceiveBioReaderName{33161, "ReceiveBioReaderName"};
inline constexpr Property<bool> ReceiveBioCache{33162, "ReceiveBioCache"};
inline constexpr Property<std::int32_t> ReceiveBioCacheTime{33163, "ReceiveBioCacheTime"};
inline constexpr Property<bool> ReceiveBioLogin{33164, "ReceiveBioLogin"};
// The token that keeps the password of the login (AuthMethod 3).
inline constexpr Property<std::string> ReceiveTokenSerial{33165, "ReceiveTokenSerial"};
inline constexpr Property<std::string> ReplyAddress{33166, "ReplyAddress"};
inline constexpr Property<std::string> ReplyName{33167, "ReplyName"};
inline constexpr Property<std::string> OldFurtherPassword{33169, "OldFurtherPassword"};
// SMTP user name used with the key token (SmtpKeyTokenAuth).
inline constexpr Property<std::string> SmtpTokenUser{33171, "SmtpTokenUser"};
inline constexpr Property<std::string> OldSmtpPassword{33172, "OldSmtpPassword"};
inline constexpr Property<std::string> SmtpUser{33173, "SmtpUser"};
inline constexpr Property<std::string> OldSaveTemplate{33174, "OldSaveTemplate"};
inline constexpr Property<std::string> SmtpBioReaderName{33176, "SmtpBioReaderName"};
inline constexpr Property<bool> SmtpBio{33177, "SmtpBio"};
inline constexpr Property<std::int32_t> SmtpBioCacheTime{33178, "SmtpBioCacheTime"};
inline constexpr Property<bool> SmtpBioOption{33179, "SmtpBioOption"};
inline constexpr Property<std::string> SmtpTokenSerial{33180, "SmtpTokenSerial"}; // For SmtpKeyTokenAuth.
inline constexpr Property<std::int32_t> SizeLimit{33181, "SizeLimit"}; // Kilobytes, for LimitMessageSize.
inline constexpr Property<std::string> SmtpHost{33182, "SmtpHost"};
// "22:30-06:15"; empty: always.
inline constexpr Property<std::string> SoundTimeRange{33183, "SoundTimeRange"};
inline constexpr Property<std::int32_t> Timeout{33185, "Timeout", 60}; // Seconds.
// Number of top lines to fetch for a preview (POP3).
inline constexpr Property<std::int32_t> PreviewLines{33186, "PreviewLines"};
inline constexpr Property<std::string> VirtualFolderTemplate{33189, "VirtualFolderTemplate", "[%Name]"};
// Sealed, like all secrets here: go through TUser::GetPassword and its like.
inline constexpr Property<std::string> Password{33190, "Password"};
inline constexpr Property<std::string> UserName{33191, "UserName"}; // Sealed.
inline constexpr Property<std::string> AccessPassword{33192, "AccessPassword"};
// UIDs of shared rules, joined by commas.
inline constexpr Property<std::string> TakenOverRules{33194, "TakenOverRules"};
// Made when first asked for; see TUser::GetAccountId.
inline constexpr Property<std::int64_t> AccountId{33199, "AccountId"};
inline constexpr Property<bool> VerboseLog{33200, "VerboseLog"}; // Detailed (verbose) account log.
inline constexpr Property<std::int32_t> LockedDispatchMode{33202, "LockedDispatchMode"};
inline constexpr Property<std::string> ExchangeProfile{33204, "ExchangeProfile"};
// Index of the way in which outgoing headers are encoded.
inline constexpr Property<std::int32_t> HeaderEncoding{33205, "HeaderEncoding"};
inline constexpr Property<bool> ExchangeLog{33207, "ExchangeLog"};
inline constexpr Property<std::string> FurtherPassword{33212, "FurtherPassword"};
inline constexpr Property<std::string> SmtpPassword{33213, "SmtpPassword"};
inline constexpr Property<std::string> DialUpPassword{33214, "DialUpPassword"};
inline constexpr Property<bool> DoNotNumberReplies{33216, "DoNotNumberReplies"};
// Not accepted by the server yet: a refused log-in asks again instead of stopping.
inline constexpr Property<bool> NewPasswordPending{33217, "NewPasswordPending", true};
inline constexpr Property<std::string> ConfirmationTemplate{33220, "ConfirmationTemplate"};
inline constexpr Property<std::string> ForwardTemplate{33221, "ForwardTemplate"};
inline constexpr Property<std::string> ReplyTemplate{33222, "ReplyTemplate"};
inline constexpr Property<std::string> NewMessageTemplate{33223, "NewMessageTemplate"};
inline constexpr Property<std::string> SaveTemplate{33224, "SaveTemplate"};
// Pairs of caption and code separated by U+0001; empty: the built-in ones.
inline constexpr Property<std::string> PostponedSendingChoices{33225, "PostponedSendingChoices"};
inline constexpr Property<bool> ConfirmUnencrypted{33226, "ConfirmUnencrypted"};
// 1 at the start, 2 when selected, 3 for a message's content, 4 only when asked; see AllowsImapConnect.
inline constexpr Property<std::int32_t> ImapConnectMode{33227, "ImapConnectMode"};
inline constexpr Property<bool> NoImapSortingOffices{33230, "NoImapSortingOffices"};
inline constexpr Property<bool> ImapNoIdle{33231, "ImapNoIdle"};
inline constexpr Property<std::int32_t> SmtpServerCount{33232, "SmtpServerCount"};
// Use several SMTP servers (entries SmtpServerCount).
inline constexpr Property<std::int32_t> ChosenSmtpServer{33233, "ChosenSmtpServer"};
inline constexpr Property<bool> SeveralSmtpServers{33234, "SeveralSmtpServers"};
inline constexpr Property<bool> ImapUpdateSubscription{33235, "ImapUpdateSubscription", true};
inline constexpr Property<std::string> FolderIconKind{33236, "FolderIconKind"};
inline constexpr Property<bool> ImapResendIdle{33237, "ImapResendIdle"};
inline constexpr Property<bool> DoNotForceAscii{33238, "DoNotForceAscii"};
inline constexpr Property<std::string> QuickReplySendTemplate{33239, "QuickReplySendTemplate", "%QBODY"};
inline constexpr Property<std::string> QuickReplyTemplate{33240, "QuickReplyTemplate", "%QBODY"};
// The user agreed to send passwords over a connection that is not protected.
inline constexpr Property<bool> PlainLoginAllowed{33300, "PlainLoginAllowed"};
// Taken out of the list with its files kept; otherwise the next start would find it again by them.
inline constexpr Property<bool> TakenOut{33301, "TakenOut"};
// The user needs a server that speaks nothing newer than TLS 1.0 or 1.1.
inline constexpr Property<bool> OldTlsAllowed{33302, "OldTlsAllowed"};
// Which answers NTLM may give: 3 and above only the second version's, below that the older kinds too.
inline constexpr Property<std::int32_t> NtlmLevel{33303, "NtlmLevel", 3};

}

}
