#include "store/accounts/OldSettings.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "store/accounts/AccountProperty.h"

namespace mailer {

using namespace AccountProperty;

namespace {

// The file is a row of records: tag, length and payload, the numbers in 32 bits. The payload of a text has
// its own length in front.
constexpr std::int32_t kEndTag = -1;

struct Target {
    std::int32_t tag;
    PropertyKind kind;
    std::uint32_t number;

    template <class T>
    constexpr Target(std::int32_t itsTag, const Property<T>& property)
        : tag(itsTag), kind(KindOf<T>()), number(property.number) {}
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
    {43, SmtpUser},
    {48, Redials},
    {49, DialUpUser},
    {50, DialUpDomain},
    {52, DialUpHold},
    {56, SaveTemplate},
    {57, AuthMethod},
    {58, PasswordCacheTime},
    {60, NewPasswordPending},
    {61, SmtpTokenUser},
    {63, HistoryLength},
    {64, OldAddressBookName},
    {65, OldAddressBookFile},
    {68, SplitSize},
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
    {107, LogWindowOption},
    {108, VirtualFolderTemplate},
};

TDataContainer::Value ReadValue(PropertyKind kind, ByteReader payload) {
    if (kind == PropertyKind::Boolean) return payload.U8() != 0;
    if (kind == PropertyKind::Integer) return payload.I32();
    const std::string_view text = payload.Bytes(payload.U32());
    // Texts that did not fit the code page of that time are marked.
    return text.starts_with("\xFE\xFF") ? CleanUtf8(text.substr(2)) : TextOfBytes(text);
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
        const std::string_view payload = tag == kEndTag ? std::string_view() : in.Bytes(in.U32());
        if (tag == kEndTag || !in.Ok()) break;
        const auto target = std::ranges::find(kTargets, tag, &Target::tag);
        if (target == std::end(kTargets)) continue;
        TDataContainer::Value value = ReadValue(target->kind, ByteReader(payload));
        if (IsPort(target->number) && value == TDataContainer::Value(0)) continue; // the usual one
        settings.SetValue(target->number, std::move(value));
    }
    return settings;
}

}
