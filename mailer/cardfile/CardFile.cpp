#include "cardfile/CardFile.h"

#include <algorithm>
#include <charconv>

#include "cardfile/CardFileFormat.h"
#include "cardfile/TextNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/charsets/TransferCoders.h"
#include "message/maker/MessageMaker.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/Tokens.h"

namespace mailer::cardfile {

namespace {

using namespace format;

std::string SortName(const TCardFileParam& parameter) { return FoldCase(parameter.name); }

std::string OptionLines(const TCardFile& card) {
    std::string lines;
    const auto add = [&](std::string_view key, std::string_view value) {
        if (!value.empty())
            lines.append(key).append(": ").append(Join(SplitLines(value), " ")).append("\r\n");
    };
    for (const OptionFlag& flag : kOptionFlags) add(flag.name, flag.In(card) ? "Yes" : "No");
    for (const auto& [key, member] : kOptionTexts) add(key, card.*member);
    add(kOutputType, kOutputTypes.NameOf(card.outputType));
    add(kAttachForm, kAttachForms.NameOf(card.attachForm));
    for (const std::string& recipient : card.allowedRecipients) add(kAllowedRecipient, recipient);
    return lines;
}

std::string AttributesOf(const TCardFileParam& parameter) {
    std::string text;
    const auto add = [&](std::string_view name, std::string_view value) {
        if (!value.empty()) text.append("; \r\n ").append(name).append("=\"" + QuoteSpecials(value) + '"');
    };
    add("name", parameter.name);
    add("format", kTypes.NameOf(parameter.type));
    const bool isNumeric = parameter.type == TCardFileParam::Type::Numeric;
    if (isNumeric && parameter.hasMinimum) add("min", parameter.minimum);
    if (isNumeric && parameter.hasMaximum) add("max", parameter.maximum);
    for (const Attribute& attribute : kAttributes) {
        if (attribute.text)
            add(attribute.name, parameter.*attribute.text);
        else if (parameter.*attribute.flag)
            text.append(";\r\n ").append(attribute.name).append("=yes");
    }
    return text;
}

std::string CharsetSuffix(const Charset* charset) {
    return charset ? "; charset=\"" + charset->Name() + '"' : "";
}

std::string Part(const std::string& type, std::string_view rawBody) {
    std::string part = "Content-type: application/x-cardfile-" + type +
                       "\r\nContent-transfer-encoding: quoted-printable\r\n\r\n";
    if (rawBody.empty()) return part;
    return part + EncodeTransfer(TransferEncoding::QuotedPrintable, rawBody, {.finalLineEnd = false}) +
           "\r\n";
}

// A text that the character set cannot hold is written, and labelled, as UTF-8.
std::string TextPart(const std::string& type, const std::string& text, const Charset* charset,
                     const std::string& attributes = {}) {
    if (charset && !charset->CanEncode(text)) charset = &Utf8Charset();
    return Part(type + CharsetSuffix(charset) + attributes, charset ? charset->EncodeLossy(text) : text);
}

}

std::optional<double> ParseNumber(std::string_view text) {
    text = Trim(text);
    const std::string_view digits = text.substr(text.starts_with('+') || text.starts_with('-'));
    if (digits.empty() || (!IsDigit(digits[0]) && digits[0] != '.')) return std::nullopt;
    double value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
    return text.starts_with('-') ? -value : value;
}

bool DeclaresCharset(std::string_view rawHtml) {
    return std::ranges::any_of(SplitLines(rawHtml), [](std::string_view line) {
        std::size_t at = FindNoCase(line, "<meta ");
        if (at != line.npos) at = FindNoCase(line, "charset=", at);
        return at != line.npos && line.find('>', at) != line.npos;
    });
}

void TCardFile::SetParameters(std::vector<TCardFileParam> all) {
    parameters = std::move(all);
    std::ranges::stable_sort(parameters, {}, SortName);
}

const TCardFileParam* TCardFile::FindParameter(std::string_view parameterName) const {
    const std::string wanted = FoldCase(parameterName);
    const auto found = std::ranges::lower_bound(parameters, wanted, {}, SortName);
    return found != parameters.end() && SortName(*found) == wanted ? &*found : nullptr;
}

std::string TCardFile::WritePlainMessage() const {
    const Charset* known = charset.empty() ? nullptr : FindCharset(charset);
    if (known && !known->IsAsciiCompatible()) known = &Utf8Charset();
    const std::string delimiter = MakeMimeBoundary();
    const TRFCAddressList author(ExtractAddress(issuer));
    HeaderWriter header(known ? *known : Utf8Charset());
    header.Addresses("From", author);
    header.Addresses("To", TRFCAddressList(readers));
    std::string message =
        header.Take() + "Content-type: multipart/x-cardfile; boundary=\"" + delimiter.substr(2) + "\"\r\n";
    if (confirmsReceipt) header.Addresses("Disposition-Notification-To", author);
    message += header.Take() + "\r\n";

    const auto add = [&](const std::string& part) { message += delimiter + "\r\n" + part; };
    // The options are UTF-8 whatever the label says.
    add(Part("options" + CharsetSuffix(known), OptionLines(*this)));
    if (const std::string type = "form; format=html"; !rawHtml.empty())
        add(DeclaresCharset(rawHtml) ? Part(type, rawHtml) : TextPart(type, rawHtml, known));
    for (const TCardFileParam& parameter : parameters)
        add(TextPart("parameter", parameter.defaultTemplate, known, AttributesOf(parameter)));
    if (!templateText.empty()) add(TextPart("template", templateText, known));
    return message + delimiter + "--\r\n";
}

Result<std::string> TCardFile::RenderText(const TUser& account, const MakerHelp& engines,
                                          std::stop_token stop) const {
    if (!protection.IsWanted()) return WritePlainMessage();
    if (protection.encrypt && Trim(readers).empty())
        return Error(ErrorKind::Invalid, GetLng(Text::YouHaveSpecifiedToEncrypt));
    MessageProtector* engine = protection.smime     ? engines.smime
                               : protection.openPgp ? engines.openPgp
                                                    : nullptr;
    if (!engine) return Error(ErrorKind::Refused, GetLng(NamedText::CfCannotProtect));
    std::string text;
    StringOutput output(text);
    Status done = engine->Protect(std::make_shared<MemoryFile>(WritePlainMessage()), account, protection.sign,
                                  protection.encrypt, output, stop);
    // S/MIME forms are signed again outside the encryption (RFC 2634).
    if (done && protection.smime && protection.sign && protection.encrypt)
        done = engine->Protect(std::make_shared<MemoryFile>(std::exchange(text, {})), account, true, false,
                               output, stop);
    if (!done) return done.error();
    return text;
}

void TCardFile::CopyToLink(TDataContainer& link, std::string text) const {
    link.Set(TCardFileLink::kName, name);
    link.Set(LinkProperty::Text, std::move(text));
    link.Set(LinkProperty::Issuer, issuer);
    link.Set(LinkProperty::Signed, protection.sign);
    link.Set(LinkProperty::Encrypted, protection.encrypt);
    link.Set(LinkProperty::InternalOnly, isInternalOnly);
    link.Set(LinkProperty::Output, static_cast<std::int32_t>(outputType));
}

}
