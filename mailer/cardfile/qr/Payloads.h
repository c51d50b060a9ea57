#pragma once

#include <string>
#include <string_view>

// The texts by which phones recognise links, contacts and networks in a QR code. Fields are escaped as each
// convention demands.
namespace mailer::qr {

enum class PayloadKind {
    None,
    Text,
    Url,
    Email,
    Phone,
    VCard,
    Bookmark,
    MailMessage,
    Sms,
    MeCard,
    Source,
    Location,
    Picture,
    Wifi
};

// The fields of all kinds. Each builder reads its own.
struct PayloadFields {
    std::string text = {}, url = {}, title = {}, phone = {}, email = {}, subject = {};
    std::string firstName = {}, lastName = {}, organisation = {}, videoCall = {}, birthday = {};
    std::string address = {}, district = {}, city = {}, zip = {}, country = {};
    std::string latitude = {}, longitude = {};
    std::string ssid = {}, password = {}, networkType = {};
};

std::string BuildPayload(PayloadKind kind, const PayloadFields& fields);

// These recognise a selected text, ignoring white space around it. Their time is bounded: a text that is too
// long or too hard to match is not recognised.
bool IsURLText(std::string_view text);
bool IsEmailText(std::string_view text);
bool IsPhoneText(std::string_view text);

}
