#pragma once

#include "cardfile/CardFile.h"
#include "core/NameTable.h"

// The keywords of a card-file message, in the order in which they are written.
namespace mailer::cardfile::format {

template <class Owner, class Value>
struct Keyword {
    std::string_view name;
    Value Owner::* member;
};

struct OptionFlag {
    std::string_view name;
    bool TCardFile::* member = nullptr;
    bool Protection::* ofOutput = nullptr;

    auto& In(auto& card) const { return member ? card.*member : card.outputProtection.*ofOutput; }
};

inline constexpr OptionFlag kOptionFlags[] = {
    {.name = "SMIME", .ofOutput = &Protection::smime},     {.name = "PGP", .ofOutput = &Protection::openPgp},
    {"ConfirmNotify", &TCardFile::confirmsReceipt},        {.name = "Sign", .ofOutput = &Protection::sign},
    {.name = "Encrypt", .ofOutput = &Protection::encrypt}, {"MIME-Output", &TCardFile::hasMimeOutput},
    {"Edit-Recipients", &TCardFile::editsRecipients},      {"Template", &TCardFile::usesTemplate},
    {"DontCreateMessage", &TCardFile::isInternalOnly},     {"Read-Only", &TCardFile::isReadOnly},
};
inline constexpr Keyword<TCardFile, std::string> kOptionTexts[] = {
    {"Charset", &TCardFile::charset},        {"Name", &TCardFile::name},
    {"VarScope", &TCardFile::variableScope}, {"Lists", &TCardFile::lists},
    {"ListsData", &TCardFile::listsData},    {"Issuer", &TCardFile::issuer},
    {"Readers", &TCardFile::readers},
};
inline constexpr std::string_view kOutputType = "Output-Type", kAttachForm = "Attach-Form",
                                  kAllowedRecipient = "Allowed-Recipient";

inline constexpr auto kOutputTypes = MakeNameTable<OutputType>(
    {{"RFC1866", OutputType::Rfc1866}, {"XML", OutputType::Xml}, {"HTML", OutputType::Html}});
inline constexpr auto kAttachForms = MakeNameTable<AttachForm>({{"default-no", AttachForm::DefaultNo},
                                                                {"default-yes", AttachForm::DefaultYes},
                                                                {"always", AttachForm::Always},
                                                                {"never", AttachForm::Never}});
inline constexpr auto kTypes =
    MakeNameTable<TCardFileParam::Type>({{"text", TCardFileParam::Type::Text},
                                         {"filename", TCardFileParam::Type::FileName},
                                         {"numeric", TCardFileParam::Type::Numeric}});

// A Content-Type parameter of a parameter part: a flag or a text.
struct Attribute {
    std::string_view name;
    bool TCardFileParam::* flag = nullptr;
    std::string TCardFileParam::* text = nullptr;
};

// These follow "name", "format", "min" and "max".
inline constexpr Attribute kAttributes[] = {
    {"mandatory", &TCardFileParam::isMandatory},
    {"external", &TCardFileParam::isExternal},
    {.name = "exvalname", .text = &TCardFileParam::externalName},
    {.name = "default", .text = &TCardFileParam::defaultValue},
    {"interndata", &TCardFileParam::hasCrossLink},
    {"cspscope", &TCardFileParam::hasOwnScope},
    {"cloadfrom", &TCardFileParam::loads},
    {"csaveparto", &TCardFileParam::saves},
    {"ccalck", &TCardFileParam::isCalculated},
    {"cdecimal", &TCardFileParam::hasDecimals},
    {.name = "spscope", .text = &TCardFileParam::scope},
    {.name = "loadfrom", .text = &TCardFileParam::loadFrom},
    {.name = "saveparto", .text = &TCardFileParam::saveTo},
    {.name = "scalck", .text = &TCardFileParam::expression},
    {.name = "sdecimal", .text = &TCardFileParam::decimals},
};

}
