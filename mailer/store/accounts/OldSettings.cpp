#include "store/accounts/OldSettings.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "store/accounts/AccountRestrictions.h"

namespace mailer {

using namespace AccountProperty;

namespace {

// The file is a row of records: tag, length and payload, the numbers in 32 bits. The payload of a text has
// its own length in front. A known record ends where its value ends, whatever its length says.
constexpr std::int32_t kEndTag = -1;

struct Target {
    std::int32_t tag;
    PropertyKind kind;
    std::uint32_t number; // 0 if the value is not taken over

    template <class T>
    constexpr Target(std::int32_t itsTag, const Property<T>& property)
        : tag(itsTag), kind(KindOf<T>()), number(property.number) {}
    constexpr Target(std::int32_t itsTag, PropertyKind itsKind) : tag(itsTag), kind(itsKind), number(0) {}
};

constexpr Target kTargets[] = {
    {1, FromName},
    {2, FromAddress},
    {3, ReplyName},
    {4, ReplyAddress},
    {5, Charset},
    {6, LeaveDays},
    {7, AttachmentFolder},
    {8, Organization},
    {9, LogSizeLimit},
    {10, SmtpHost},
    {11, MailServer},
    {12, SmtpPort},
    {13, Pop3Port},
    {14, ImapPort},
    {15, PropertyKind::Text},
    {16, PropertyKind::Text},
    {17, PropertyKind::Text},
    {19, LastServerMessage},
    {20, PreviewLines},
    {21, MarkReadDelay},
    {22, NewMessageTemplate},
    {23, ConfirmationTemplate},
    {24, ReplyTemplate},
    {25, ForwardTemplate},
    {26, Memo},
    {27, CheckPeriod},
    {28, SizeLimit},
    {30, Cookies},
    {31, SoundFile},
    {32, PlaySound},
    {33, SoundTimeRange},
    {37, DialUpName},
    {40, PropertyKind::Text},
    {41, PropertyKind::Text},
    {43, SmtpUser},
    {46, PropertyKind::Text},
    {47, PropertyKind::Text},
    {48, Redials},
    {49, DialUpUser},
    {50, DialUpDomain},
    {51, PropertyKind::Text},
    {52, DialUpHold},
    {56, SaveTemplate},
    {57, AuthMethod},
    {58, PasswordCacheTime},
    {60, PropertyKind::Boolean}, // NewPasswordPending, which is true because the user enters it again
    {61, SmtpTokenUser},
    {63, HistoryLength},
    {64, OldAddressBookName},
    {65, OldAddressBookFile},
    {66, PropertyKind::Text},
    {67, PropertyKind::Boolean},
    {68, SplitSize},
    {70, PropertyKind::Text},
    {71, PropertyKind::Text},
    {72, SmtpTlsPort},
    {73, Pop3TlsPort},
    {74, ImapTlsPort},
    {75, SendConnection},
    {76, ReceiveConnection},
    {77, AddressBookId},
    {79, ImapRoot},
    {80, ImapOutboxPath},
    {81, ImapSentPath},
    {82, ImapIdleTime},
    {83, ImapIdleTimeUnit},
    {84, DeleteFolderPath},
    {85, AltDeleteFolderPath},
    {86, ImapWholeSizeLimit},
    {87, ImapRefreshInterval},
    {88, ImapRefreshUnit},
    {89, ImapConnectionCount},
    {90, ImapTrashPath},
    {91, SmtpBioOption},
    {92, SmtpBio},
    {93, SmtpBioCacheTime},
    {94, ReceiveBioLogin},
    {95, ReceiveBioCache},
    {96, ReceiveBioCacheTime},
    {97, SmtpBioReaderName},
    {98, ReceiveBioReaderName},
    {103, Timeout},
    {104, PropertyKind::Boolean},
    {105, PropertyKind::Boolean},
    {106, PropertyKind::Boolean},
    {107, LogWindowOption},
    {108, VirtualFolderTemplate},
    {109, PropertyKind::Integer},
    {110, PropertyKind::Integer},
    {111, PropertyKind::Integer},
};

// The switches of an account are one record of bits, which has either of these tags.
constexpr std::int32_t kSwitchesTags[] = {29, 69};
constexpr std::size_t kSwitchesSize = 13;

struct Switch {
    std::size_t bit;
    const Property<bool>& property;
};

// Bit 30 is left out: it restricts the user's rights and so demands a log-on at each start, but the passwords
// that a log-on checks are not taken over.
constexpr Switch kSwitches[] = {
    {0, EmptyTrashOnExit},
    {1, CheckAtStartup},
    {2, DeleteFromServer},
    {3, LimitMessageSize},
    {4, PeriodicCheck},
    {7, ForwardAsAttachment},
    {9, CombinedDelivery},
    {10, AskPassword},
    {16, AutoDispatch},
    {17, LeaveForDays},
    {18, DeleteTrashFromServer},
    {19, DispatchAll},
    {20, AskReturnReceipt},
    {21, AskReadingConfirmation},
    {24, AskBeforeReadingConfirmation},
    {26, SkipInCheckAll},
    {29, DeferredDelivery},
    {31, NoTransport},
    {32, NoFolders},
    {33, SendRestriction},
    {34, NoSortingOffice},
    {35, OwnConnection},
    {36, HangUpAfterCheck},
    {37, UseDialUp},
    {39, ConfirmImmediateSend},
    {40, UseExistingDialUp},
    {42, NoPreferences},
    {44, PopBeforeSmtp},
    {46, SmtpAuth},
    {47, SmtpOwnLogin},
    {48, NoFromInReplies},
    {49, DefaultAccount},
    {50, NeverDial},
    {51, DialOwnLogin},
    {52, CheckWhenLocked},
    {54, NoOpenPgp},
    {55, NoSmime},
    {56, SignCompleted},
    {57, EncryptCompleted},
    {58, CachePassword},
    {59, SmtpKeyTokenAuth},
    {60, SmtpSecureAuthMailbox},
    {61, SmtpSecureAuthOwn},
    {62, MarkReadAfterDelay},
    {63, MarkReadOnOpen},
    {64, OfferSplit},
    {67, CompressOnExit},
    {68, NoMessageList},
    {69, NoEditor},
    {70, NoCharsets},
    {71, NoHotKeys},
    {72, NoShortcuts},
    {73, ImapServerOutbox},
    {74, ImapServerSent},
    {75, ImapAutoDisconnect},
    {76, OldImapConnectAtStart},
    {77, OldImapConnectExplicit},
    {78, OldImapConnectOnSelect},
    {84, ImapTextPartsOnly},
    {85, ImapFetchSmallWhole},
    {88, ImapRefreshCountersOnConnect},
    {89, ImapSeveralConnections},
    {90, CompressAfterEmptyTrash},
    {91, OldImapConnectOnContent},
    {92, PurgeUnread},
    {93, ImapServerTrash},
    {94, AltDeletePurge},
    {95, KeepDeletedUnread},
    {96, DeleteLargeMessages},
};

TDataContainer::Value ReadValue(PropertyKind kind, ByteReader& in) {
    if (kind == PropertyKind::Boolean) return in.U8() != 0;
    if (kind == PropertyKind::Integer) return in.I32();
    const std::string_view text = in.Bytes(in.U32());
    // Texts that did not fit the code page of that time are marked.
    return text.starts_with("\xFE\xFF") ? CleanUtf8(text.substr(2)) : TextOfBytes(text);
}

// Switches that the record is too short for keep their defaults.
void ReadSwitches(std::string_view record, TDataContainer& settings) {
    record = record.substr(0, kSwitchesSize);
    const auto isSet = [&](std::size_t bit) {
        return bit / 8 < record.size() && (static_cast<unsigned char>(record[bit / 8]) >> bit % 8 & 1) != 0;
    };
    for (const Switch& each : kSwitches)
        if (each.bit / 8 < record.size()) settings.Set(each.property, isSet(each.bit));

    // The first bit that is set decides.
    const auto choose = [&](const Property<std::int32_t>& property,
                            std::initializer_list<std::pair<std::size_t, std::int32_t>> options,
                            std::int32_t otherwise) {
        const auto chosen = std::ranges::find_if(options, [&](auto& option) { return isSet(option.first); });
        settings.Set(property, chosen == options.end() ? otherwise : chosen->second);
    };
    choose(BodyEncoding, {{5, 0}, {6, 1}}, 2);
    if (isSet(8))
        choose(QuoteSenderInfo, {{14, 4}}, 1);
    else if (isSet(13))
        choose(QuoteSenderInfo, {{14, 2}, {15, 3}}, 5);
    else
        settings.Set(QuoteSenderInfo, 0);
    choose(AttachmentEncoding, {{28, 1}}, 0);
    choose(Protocol, {{41, 1}, {100, 2}, {97, 3}}, 0);
    choose(ReadingConfirmationAction, {{22, 0}, {23, 1}, {25, 2}}, 3);
    choose(DeleteMode, {{79, 1}, {80, 2}}, 0);
    choose(AltDeleteMode, {{81, 0}, {82, 2}}, 1);
}

constexpr bool IsPort(std::uint32_t number) {
    return number >= ImapPort.number && number <= SmtpTlsPort.number;
}

}

TDataContainer ReadOldSettings(std::string_view bytes) {
    TDataContainer settings;
    // What such an account never said meant no protection. It stays so; passwords wait for the user's
    // consent.
    settings.Set(ReceiveConnection, static_cast<std::int32_t>(ConnectionSecurity::None));
    settings.Set(SendConnection, static_cast<std::int32_t>(ConnectionSecurity::None));
    settings.Set(VirtualFolderTemplate, "* %Name *");
    for (ByteReader in(bytes); in.Remaining() > 0;) {
        const std::int32_t tag = in.I32();
        if (tag == kEndTag) break;
        const std::uint32_t size = in.U32();
        const auto target = std::ranges::find(kTargets, tag, &Target::tag);
        if (target == std::end(kTargets)) {
            const std::string_view payload = in.Bytes(size);
            if (in.Ok() && std::ranges::count(kSwitchesTags, tag)) ReadSwitches(payload, settings);
            continue;
        }
        TDataContainer::Value value = ReadValue(target->kind, in);
        if (!in.Ok() || target->number == 0) continue;
        if (IsPort(target->number) && value == TDataContainer::Value(0)) continue; // the usual one
        settings.SetValue(target->number, std::move(value));
    }
    return settings;
}

}
