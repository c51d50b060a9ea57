#include "message/maker/HeaderMaker.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/LocalTime.h"
#include "core/MailAddress.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

using namespace AccountProperty;

namespace {

constexpr std::string_view kNoDomain = "localhost.localdomain";

// The first source that there is, from its "@" on.
std::string DomainOf(const TUser& account) {
    for (const auto* source : {&ReplyAddress, &FromAddress, &SmtpHost, &MailServer}) {
        const std::string text = WithAsciiDomain(Trim(account.Get(*source)));
        std::string domain;
        for (const char c : Trim(std::string_view(text).substr(text.find('@') + 1)))
            domain += IsAsciiLetter(c) || IsDigit(c) || c == '.' || c == '-' ? c : '_';
        if (!domain.empty()) return domain;
    }
    return std::string(kNoDomain);
}

// Returns the header form of a group without members, such as "undisclosed-recipients:;", or an empty text.
std::string EmptyGroupOf(std::string_view text) {
    constexpr std::size_t kMaxName = 200;
    const std::size_t colon = text.rfind(':');
    if (colon > kMaxName) return {};
    TRFCAddressItem group;
    group.SetDisplayName(Trim(UnquoteText(text.substr(0, colon))));
    return group.name.empty() ? "" : group.name + (group.name.ends_with("?=") ? " :;" : ":;");
}

const mailer::Charset& CharsetOf(const TUser& account) {
    const mailer::Charset* charset = FindCharset(account.Get(AccountProperty::Charset));
    return charset ? *charset : Utf8Charset();
}

}

std::string MakeMessageID(const TUser* account, const platform::Clock& clock) {
    const std::string bytes = crypto::RandomBytes(8);
    ByteReader random(bytes);
    const std::uint32_t first = random.U32() % 200, second = random.U32() % 10'737'418;
    const LocalTime now = ToLocal(clock.NowSeconds());
    const std::chrono::hh_mm_ss time(now.sinceMidnight);
    return FormatPattern(
        "<%d%d.%4.4d%2.2d%2.2d%2.2d%2.2d%2.2d@%s>",
        {first, second, static_cast<int>(now.date.year()), static_cast<unsigned>(now.date.month()),
         static_cast<unsigned>(now.date.day()), time.hours().count(), time.minutes().count(),
         time.seconds().count(), account ? DomainOf(*account) : std::string(kNoDomain)});
}

TMsgHeaderMaker::TMsgHeaderMaker(const TUser& account, const platform::Clock& clock,
                                 const mailer::Charset* charset)
    : account_(account),
      clock_(clock),
      writer_(charset ? *charset : CharsetOf(account),
              static_cast<mailer::HeaderEncoding>(account.Get(AccountProperty::HeaderEncoding))) {}

void TMsgHeaderMaker::AddText(std::string_view name, std::string_view text) {
    if (!Trim(text).empty()) writer_.Text(name, Trim(text));
}

void TMsgHeaderMaker::AddAddresses(std::string_view name, std::string_view text) {
    TRFCAddressList list(text);
    for (TRFCAddressItem& item : list) {
        const auto isSame = [&](const TRFCAddressItem& entered) {
            return IsLocalRecipient(entered) && EqualNoCase(entered.localPart, item.localPart) &&
                   entered.GetDisplayName() == item.GetDisplayName();
        };
        if (IsLocalRecipient(item) && std::ranges::none_of(entered_, isSame)) MakeOrdinaryRecipient(item);
    }
    writer_.Addresses(name, list);
    if (list.empty()) AddRaw(name, EmptyGroupOf(text));
}

void TMsgHeaderMaker::AddRaw(std::string_view name, std::string_view value) {
    if (!Trim(value).empty()) writer_.Raw(name, value);
}

void TMsgHeaderMaker::AddMailer() {
    AddText("X-Mailer", std::string(kProductName) + " (v" + std::string(kProductVersion) + ")");
}

void TMsgHeaderMaker::AddPriority(Priority priority) {
    constexpr std::string_view kPriorities[] = {"2 (High)", "3 (Normal)", "4 (Low)"};
    writer_.Raw("X-Priority", kPriorities[static_cast<int>(priority)]);
}

std::string TMsgHeaderMaker::AddMessageID(std::string id) {
    if (messageId_.empty()) {
        messageId_ = id.empty() ? MakeMessageID(&account_, clock_) : std::move(id);
        writer_.Raw("Message-ID", messageId_);
    }
    return messageId_;
}

}
