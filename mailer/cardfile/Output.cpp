#include "cardfile/Output.h"

#include <algorithm>

#include "cardfile/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "templates/HeaderValues.h"
#include "templates/Macros.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::cardfile {

using namespace templates;

namespace {

constexpr std::int64_t kDefaultIndent = 2, kMaxIndent = 1000;

// Macros of the harmless groups that nevertheless reach the clipboard, the address books or the selected
// message. So do those that start with "AB", and nearly all that start with "O".
constexpr std::string_view kPrivateMacros[] = {
    "CLIPBOARD", "QUOTECLIPBOARD", "SETCLIPBOARD", "EMAILPRESENTINAB", "TEXT",
    "FULLTEXT",  "QUOTES",         "QUOTESTEXT",   "HEADERS",          "QHEADERS"};
// Harmless macros of the other groups.
constexpr std::string_view kPublicMacros[] = {
    "ORGANIZATION",   "BLANK",        "CURSOR",          "CHARSET",     "PRIORITY",    "READCONFIRM",
    "RCPTCONFIRM",    "SIGNCOMPLETE", "ENCRYPTCOMPLETE", "ACCFROMNAME", "ACCFROMADDR", "SOFTWARENAMETITLE",
    "SOFTWAREVERSION"};

// An untrusted form must not replace the sender that the user chose.
constexpr std::string_view kSenderFields[] = {"From", "Sender", "Reply-To", "Return-Path"};

class FinishedMessage final : public TMsgAutoMaker {
public:
    FinishedMessage(const TemplateHelp& help, std::shared_ptr<ByteFile> file)
        : TMsgAutoMaker(help), file_(std::move(file)) {}

private:
    Result<MadeMessage> Make(std::stop_token) override { return MadeMessage{file_, account, options}; }

    const std::shared_ptr<ByteFile> file_;
};

}

std::string UrlEncodeFormValue(std::string_view bytes) {
    std::string encoded;
    for (const char& c : bytes.substr(0, bytes.find('\0'))) {
        if (IsAsciiLetter(c) || IsDigit(c) || std::string_view("*-.@_").find(c) != bytes.npos)
            encoded += c;
        else
            encoded += c == ' ' ? "+" : '%' + HexOfBytes({&c, 1});
    }
    return encoded;
}

std::string XmlEscapeText(std::string_view text) {
    constexpr std::string_view kSpecials = "\"&'<>",
                               kEntities[] = {"&quot;", "&amp;", "&apos;", "&lt;", "&gt;"};
    std::string escaped;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (const std::size_t special = kSpecials.find(text[i]); special != text.npos)
            escaped += kEntities[special];
        else if (text[i] == ' ' && (i == 0 || i + 1 == text.size() || escaped.back() == ' '))
            escaped += kNbsp;
        else
            escaped += text[i];
    }
    return escaped;
}

std::string TSubmissionContext::GetRfcData() const {
    std::vector<std::string> pairs;
    for (const Value& value : values)
        if (!value.isFile)
            pairs.push_back(UrlEncodeFormValue(value.name) + '=' +
                            UrlEncodeFormValue(CharsetOf(charset).EncodeLossy(value.text)));
    return Join(pairs, "&");
}

std::string TSubmissionContext::GetXmlData() const {
    std::string xml = "<form>\r\n";
    for (const Value& value : values)
        if (!value.isFile)
            xml += "<param name=\"" + XmlEscapeText(value.name) + "\" value=\"" + XmlEscapeText(value.text) +
                   "\"/>\r\n";
    return xml + "</form>\r\n";
}

std::string TSubmissionContext::GetXmlElements(std::size_t indent) const {
    std::string xml;
    for (const Value& value : values) {
        if (value.isFile) continue;
        const std::string name = XmlEscapeText(value.name);
        const auto add = [&](std::string_view text, const std::string& row) {
            xml += std::string(indent, ' ') + '<' + name + row + (text.empty() ? " xsi:nil=\"true\">" : ">") +
                   XmlEscapeText(text) + "</" + name + ">\r\n";
        };
        if (value.isMemo || value.text.find("\r\n") == value.text.npos) {
            add(value.text, {});
            continue;
        }
        int number = 0;
        for (const std::string_view row : SplitLines(value.text))
            add(row, " ROWNUM=\"" + std::to_string(++number) + "\" ");
    }
    return xml;
}

TSubmissionTemplate::TSubmissionTemplate(const TemplateHelp& help, const TSubmissionContext* context,
                                         bool isTrusted, std::set<std::string>& withheld,
                                         std::stop_token stop)
    : TAccountTemplate(help, std::move(stop)),
      context_(context),
      isTrusted_(isTrusted),
      withheld_(withheld) {}

TemplateText TSubmissionTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (std::optional<std::string> value = ExpandSubmissionMacro(name, params))
        return OutsideText(std::move(*value));
    if (isTrusted_) return TAccountTemplate::ExpandMacro(name, params);
    std::vector<std::string> sender;
    for (const std::string_view field : kSenderFields) sender.push_back(GetHeader(field));
    std::optional<TemplateText> value = ExpandHarmlessMacro(name, params);
    for (std::size_t i = 0; i < sender.size(); ++i) {
        if (GetHeader(kSenderFields[i]) == sender[i]) continue;
        SetHeader(kSenderFields[i], sender[i]);
        value.reset();
    }
    // Recipients that the form sets must not stand for a local file or group.
    state.enteredRecipients.clear();
    if (!value && !name.empty()) withheld_.insert('%' + std::string(name));
    return value.value_or(TemplateText());
}

std::optional<std::string> TSubmissionTemplate::ExpandSubmissionMacro(std::string_view name,
                                                                      TMacroParams& params) const {
    if (!context_) return std::nullopt;
    if (name == "TEXT") return context_->GetOutputText();
    if (name == "RFCDATA") return context_->GetRfcData();
    if (name == "XMLDATA" && params.Count() == 0) return context_->GetXmlData();
    if (name == "XMLDATA")
        return context_->GetXmlElements(
            std::clamp<std::int64_t>(params.GetNumber(0).value_or(kDefaultIndent), 0, kMaxIndent));
    if (name != "PARAMETER") return std::nullopt;
    const std::string wanted = FoldCase(Trim(params.Get(0)));
    for (const TSubmissionContext::Value& value : context_->values)
        if (FoldCase(value.name) == wanted) return value.text;
    return std::string();
}

std::optional<TemplateText> TSubmissionTemplate::ExpandHarmlessMacro(std::string_view name,
                                                                     TMacroParams& params) {
    if (std::ranges::count(kPublicMacros, name)) return TAccountTemplate::ExpandMacro(name, params);
    if (std::ranges::count(kPrivateMacros, name) || name.starts_with("AB") || name.starts_with('O'))
        return std::nullopt;
    for (const auto expand : {ExpandHeaderMacro, ExpandTextMacro, ExpandDateMacro, ExpandPrefixedMacro})
        if (std::optional<TemplateText> value = expand(*this, name, params)) return value;
    return std::nullopt;
}

TCardFileOutMaker::TCardFileOutMaker(Ref<TUser> account, const TemplateHelp& help, const TCardFile& card,
                                     const TSubmissionContext& context, bool isTrusted, std::stop_token stop)
    : TMessageMakerTpl(std::move(account), help, {}, stop),
      templateHelp_(help),
      card_(card),
      context_(context),
      isTrusted_(isTrusted),
      stopToken_(std::move(stop)) {}

Status TCardFileOutMaker::Build(std::string_view recipients) {
    const Protection& wanted = card_.outputProtection;
    // Only a trusted form may name a group of the address book or a file of addresses.
    const std::string_view own = isTrusted_ ? recipients : "";
    SetHeader("To", CleanAddressList(recipients, own));
    AllowLocalRecipients(own);
    SetHeader("Subject", card_.name);
    if (const Charset* charset = FindCharset(card_.charset);
        charset && !card_.charset.empty() && charset->IsAsciiCompatible())
        SetCharset(charset);
    messageOptions.sign = wanted.sign;
    messageOptions.encrypt = wanted.encrypt;
    messageOptions.askReceipt = card_.confirmsReceipt;
    templateText = card_.usesTemplate && !card_.templateText.empty() ? card_.templateText : "%TEXT";
    attachedFiles = context_.files;
    for (const std::filesystem::path& file : context_.files) attachments.push_back(TAttach::FromFile(file));
    if (Status filled = FillIn(); !filled) return filled;
    // The text of the error may name local files, and nobody would see it before it leaves.
    if (!TemplateProblem().empty()) return Error(TemplateProblem());

    // The template can add protection, but not take away what the form demands.
    options.sign |= wanted.sign;
    options.encrypt |= wanted.encrypt;
    if (wanted.smime || wanted.openPgp) {
        options.useSmime = wanted.smime;
        options.useOpenPgp = wanted.openPgp;
    }
    if (Trim(GetHeader("To") + GetHeader("CC") + GetHeader("BCC")).empty())
        return Error(ErrorKind::Invalid, GetLng(NamedText::CfNoRecipient));
    return {};
}

std::unique_ptr<TAccountTemplate> TCardFileOutMaker::CreateProcessor() {
    return std::make_unique<TSubmissionTemplate>(templateHelp_, &context_, isTrusted_, withheld_, stopToken_);
}

Status TCardFileOutMaker::BuildBody(std::string text, const TAccountTemplate& processor) {
    for (const TemplateAttachment& attachment : processor.state.attachments)
        if (!attachment.file.empty()) attachedFiles.push_back(attachment.file);
    const bool isHtml = card_.outputType == OutputType::Html || processor.IsHtml();
    Add(std::make_unique<TMsgMakerTextPart>(text, card_.outputType == OutputType::Xml ? "text/xml"
                                                  : isHtml                            ? "text/html"
                                                                                      : "text/plain"));
    return {};
}

Result<MessageNumber> PutSubmissionIntoOutbox(const TemplateHelp& help, Ref<TUser> account,
                                              std::shared_ptr<ByteFile> message,
                                              const MessageOptions& options, std::stop_token stop) {
    FinishedMessage finished(help, std::move(message));
    finished.account = std::move(account);
    finished.options = options;
    finished.storeMode = StoreMode::Queue;
    const Result<StoredMessage> stored = finished.Run(std::move(stop));
    if (!stored) return stored.error();
    return stored->number;
}

}
