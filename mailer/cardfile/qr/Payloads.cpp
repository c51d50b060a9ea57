#include "cardfile/qr/Payloads.h"

#include "core/Ascii.h"
#include "core/Pcre.h"

namespace mailer::qr {

namespace {

// No code holds more bytes than this.
constexpr std::size_t kMaxRecognised = 2953;

std::string Escaped(std::string_view text, std::string_view specials) {
    std::string escaped;
    for (const char c : text) {
        if (specials.find(c) != specials.npos) escaped += '\\';
        escaped += c;
    }
    return escaped;
}

// Escapes a value of MECARD, MEBKM or MATMSG.
std::string Value(std::string_view text) { return Escaped(text, "\\;,:"); }
std::string Field(std::string_view label, std::string_view text) {
    return std::string(label) + Value(text) + ';';
}
std::string WifiValue(std::string_view text) { return Escaped(text, "\\;,:\""); }
std::string CardValue(std::string_view text) { return Join(SplitLines(Escaped(text, "\\;,")), "\\n"); }
std::string OneLine(std::string_view text) { return Join(SplitLines(text), " "); }

std::string Digits(std::string phone) {
    std::erase_if(phone, [](char c) { return !IsDigit(c) && c != '+'; });
    return phone;
}

std::string VCard(const std::string& first, const std::string& last, const std::string& lines) {
    return "BEGIN:VCARD\r\nVERSION:3.0\r\nN:" + CardValue(last) + ';' + CardValue(first) +
           "\r\nFN:" + CardValue(Trim(first + ' ' + last)) + "\r\n" + lines + "\r\nEND:VCARD";
}

bool Matches(const TPcre& pattern, std::string_view text) {
    text = Trim(text);
    return text.size() <= kMaxRecognised && !pattern.Search(text).ValueOr({}).empty();
}

}

std::string BuildPayload(PayloadKind kind, const PayloadFields& f) {
    switch (kind) {
        case PayloadKind::Text:
        case PayloadKind::Source:
            return f.text;
        case PayloadKind::Url:
            return std::string(Trim(f.url));
        case PayloadKind::Email:
            return "mailto:" + std::string(Trim(f.email));
        case PayloadKind::Phone:
            return "TEL:" + Digits(f.phone);
        case PayloadKind::VCard:
            return VCard(f.firstName, f.lastName,
                         "TEL:" + OneLine(f.phone) + "\r\nEMAIL:" + OneLine(f.email) +
                             "\r\nORG:" + CardValue(f.organisation) + "\r\nURL:" + OneLine(f.url));
        case PayloadKind::Bookmark:
            return Field("MEBKM:TITLE:", f.title) + Field("URL:", f.url) + ';';
        case PayloadKind::MailMessage:
            return Field("MATMSG:TO:", f.email) + Field("SUB:", f.subject) + Field("BODY:", f.text) + ';';
        case PayloadKind::Sms:
            return "SMSTO:" + Digits(f.phone) + ':' + f.text;
        case PayloadKind::MeCard:
            return "MECARD:N:" + Value(f.lastName) + Field(",", f.firstName) + Field("TEL-AV:", f.videoCall) +
                   Field("TEL:", f.phone) + Field("EMAIL:", f.email) + Field("URL:", f.url) +
                   Field("NOTE:", f.text) + Field("BDAY:", f.birthday) + "ADR:,," + Value(f.address) + ',' +
                   Value(f.district) + ',' + Value(f.city) + ',' + Value(f.zip) + Field(",", f.country) + ';';
        case PayloadKind::Location:
            // Many locales write a decimal comma.
            return VCard(
                f.title, {},
                "GEO:" + ReplaceAll(OneLine(Trim(f.latitude)) + ';' + OneLine(Trim(f.longitude)), ",", "."));
        case PayloadKind::Wifi:
            return "WIFI:S:" + WifiValue(f.ssid) + ";T:" + WifiValue(f.networkType) +
                   ";P:" + WifiValue(f.password) + ";;";
        case PayloadKind::None:
        case PayloadKind::Picture:
            break;
    }
    return {};
}

bool IsURLText(std::string_view text) {
    // The path can be matched in exponentially many ways, hence the limit on the steps.
    static const TPcre kUrl(
        R"((*LIMIT_MATCH=50000)^(http\://|https\://|ftp\://)?([a-zA-Z0-9\.\-]+(\:[a-zA-Z0-9\.&amp;%\$\-]+)*@)?)"
        R"(((      25[0-5]|2[0-4][0-9]|[0-1]{1}[0-9]{2}|[1-9]{1}[0-9]{1}|[1-9])\.)"
        R"((25[0-5]|2[0-4][0-9]|[0-1]{1}[0-9]{2}|[1-9]{1}[0-9]{1}|[1-9]|0)\.)"
        R"((25[0-5]|2[0-4][0-9]|[0-1]{1}[0-9]{2}|[1-9]{1}[0-9]{1}|[1-9]|0)\.)"
        R"((25[0-5]|2[0-4][0-9]|[0-1]{1}[0-9]{2}|[1-9]{1}[0-9]{1}|[0-9]))"
        R"(|([a-zA-Z0-9\-]+\.)*[a-zA-Z0-9\-]+\.[a-zA-Z]{2,4})(\:[0-9]+)?)"
        R"((/[^/][a-zA-Z0-9\.\,\?\'\\/\+&amp;%\$#\=~_\-@]*)*$)");
    return Matches(kUrl, text);
}

bool IsEmailText(std::string_view text) {
    static const TPcre kEmail(R"(^[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,6}$)");
    return Matches(kEmail, text);
}

bool IsPhoneText(std::string_view text) {
    constexpr int kMinDigits = 4, kMaxDigits = 18;
    int digits = 0, depth = 0;
    char previous = 0, separator = 0;
    for (const char c : Trim(text)) {
        bool isAllowed = true;
        if (IsDigit(c)) {
            isAllowed = ++digits <= kMaxDigits;
        } else if (c == '(') {
            ++depth;
        } else if (c == ')') {
            isAllowed = --depth >= 0 && previous != '(';
        } else if (c == '-' || c == '.') {
            if (!separator) separator = c;
            isAllowed = c == separator && c != previous;
        } else {
            isAllowed = c == ' ' ? previous != ' ' : c == '+' && !previous;
        }
        if (!isAllowed) return false;
        previous = c;
    }
    return depth == 0 && digits >= kMinDigits;
}

}
