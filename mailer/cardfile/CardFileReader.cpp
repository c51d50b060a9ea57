/*
 * Turns the text of a mail message into a form. LoadCardFile parses the message and hands it to a
 * Reader, which goes back and forth between Read and Unwrap until no protected layer is left, and
 * then reads the parts one by one. Options, page, template and parameters gather in the reader,
 * together with the protection met on the way in. Signatures are judged last, because the issuer
 * they are judged against is itself read from the form.
 */
#include <algorithm>
#include <map>

#include "cardfile/CardFileFormat.h"
#include "cardfile/TextNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/Message.h"

namespace mailer::cardfile {

namespace {

using namespace format;

// Bounds the recursion of Read and Unwrap: layers 0 to 7 are opened, and a ninth nested one is an
// error.
constexpr int kMaxSecurityLayers = 8;

void ReadCardFileOptions(TCardFile& card, std::string_view text) {
    for (std::string_view line : SplitLines(text)) {
        if (line.find(':') == line.npos) continue;
        // The key must be taken first, because CutToken shortens the line to what follows the
        // colon. The value may itself hold colons.
        const std::string_view key = Trim(CutToken(line, ':')), value = Trim(line);
        // Any value but these three turns the flag off, so "Encrypt: true" does not ask for
        // encryption. A repeated key overwrites the earlier value, whereas allowed recipients add
        // up.
        for (const OptionFlag& flag : kOptionFlags)
            if (EqualNoCase(key, flag.name))
                flag.In(card) = EqualNoCase(value, "yes") || EqualNoCase(value, "on") || value == "1";
        for (const auto& [name, member] : kOptionTexts)
            if (EqualNoCase(key, name)) card.*member = TextOfBytes(value);
        if (EqualNoCase(key, kOutputType)) card.outputType = kOutputTypes.FindOr(value, OutputType::Rfc1866);
        if (EqualNoCase(key, kAttachForm))
            card.attachForm = kAttachForms.FindOr(value, AttachForm::DefaultNo);
        if (EqualNoCase(key, kAllowedRecipient) && !value.empty())
            card.allowedRecipients.push_back(TextOfBytes(value));
    }
}

void ReadCardFileParameter(TCardFileParam& parameter, const ContentField& type) {
    parameter.type = kTypes.FindOr(Trim(type["format"]), TCardFileParam::Type::None);
    parameter.minimum = Trim(type["min"]);
    parameter.maximum = Trim(type["max"]);
    // A bound applies only if it is a number. With min=abc the text is kept, but hasMinimum is
    // false.
    parameter.hasMinimum = ParseNumber(parameter.minimum).has_value();
    parameter.hasMaximum = ParseNumber(parameter.maximum).has_value();
    for (const Attribute& attribute : kAttributes) {
        if (attribute.text)
            parameter.*attribute.text = Trim(type[attribute.name]);
        else
            parameter.*attribute.flag = EqualNoCase(type[attribute.name], "yes");
    }
}

bool IsSecurityLayer(const std::string& type) {
    return type == "multipart/signed" || type == "multipart/encrypted" || type == "application/pkcs7-mime" ||
           type == "application/x-pkcs7-mime";
}

class Reader {
public:
    Reader(SecurePartDecoder* decoder, TUser* account) : decoder_(decoder), account_(account) {}

    // Reads only the first protected part if there is one, so that nothing can be added beside a signature.
    Status Read(const TRFCMessage& message, int layers) {
        for (std::size_t i = 0; i < message.GetPartCount(); ++i)
            if (IsSecurityLayer(message.GetPart(i).MediaType()))
                return Unwrap(message, message.GetPart(i), layers);
        for (std::size_t i = 0; i < message.GetPartCount(); ++i)
            if (Status read = ReadPart(message.GetPart(i)); !read) return read;
        if (!hasParts_) return Error(ErrorKind::Invalid, GetLng(NamedText::CfNotAForm));
        std::vector<TCardFileParam> all;
        // The map yields the parameters in the order of their folded names, not in that of the
        // message.
        for (auto& entry : parameters_) all.push_back(std::move(entry.second));
        loaded.card.SetParameters(std::move(all));
        return {};
    }

    LoadedCardFile loaded;

private:
    Status Unwrap(const TRFCMessage& message, const TRFCMessagePart& part, int layers) {
        std::optional<SecurePartDecoder::Answer> answer;
        // A missing decoder, too many layers, a refusal and an answer without an inner message all
        // end in the same error. Only an answer can add a notice to it.
        if (decoder_ && layers < kMaxSecurityLayers) answer = decoder_->Open({message, part, account_, true});
        if (!answer || !answer->inner)
            return Error(ErrorKind::WrongKey, GetLng(NamedText::CfCannotOpen), answer ? answer->notice : "");
        if (!answer->security) return Read(*answer->inner, layers + 1); // It was only compressed.
        Protection& protection = loaded.card.protection;
        (answer->security->IsSMime() ? protection.smime : protection.openPgp) = true;
        // Flags add up over the layers, so a signed form inside an encrypted one gets both.
        protection.encrypt |= answer->security->IsEncrypted();
        protection.sign |= answer->security->IsSigned();
        if (answer->security->IsSigned()) loaded.signatures.push_back(answer->security);
        return Read(*answer->inner, layers + 1);
    }

    Status ReadPart(const TRFCMessagePart& part) {
        // Makes application/x-cardfile-form and application/cardfile-form the same type.
        const std::string type = ReplaceAll(part.MediaType(), "/x-", "/");
        constexpr std::string_view kPrefix = "application/cardfile-";
        if (!type.starts_with(kPrefix)) return {};
        Result<std::string> raw = ReadAll(*part.Body(), TCardFile::kMaxBytes);
        if (!raw) return raw.error();
        std::ranges::replace(*raw, '\0', ' ');
        const ContentField field = part.ContentType();
        const std::string text = CharsetOf(field["charset"]).Decode(*raw);
        const std::string_view kind = std::string_view(type).substr(kPrefix.size());

        hasParts_ = true;
        if (kind == "options") ReadCardFileOptions(loaded.card, *raw);
        // A page that declares its own charset keeps its bytes, since decoding them would make the
        // declaration untrue.
        if (kind == "form") loaded.card.rawHtml = DeclaresCharset(*raw) ? *raw : text;
        if (kind == "template") loaded.card.templateText = text;
        const std::string name(Trim(field["name"].empty() ? part.FileName() : field["name"]));
        if (kind == "parameter" && !name.empty()) {
            // The first part of a name fixes its spelling, and a later one overwrites the rest: N
            // followed by n gives one parameter N with the attributes of n.
            TCardFileParam& parameter =
                parameters_.try_emplace(FoldCase(name), TCardFileParam{name}).first->second;
            parameter.defaultTemplate = text;
            ReadCardFileParameter(parameter, field);
        }
        return {};
    }

    // May be null, and then a form with a protected part cannot be loaded.
    SecurePartDecoder* const decoder_;
    TUser* const account_;
    std::map<std::string, TCardFileParam> parameters_; // By folded name.
    bool hasParts_ = false;
};

}

Result<LoadedCardFile> LoadCardFile(std::string rawMessage, SecurePartDecoder* decoder, TUser* account) {
    Reader reader(decoder, account);
    if (Status read = reader.Read(ParseRFCMessage(std::move(rawMessage)), 0); !read) return read.error();
    std::vector<std::string> issuers;
    for (const TRFCAddressItem& each : TRFCAddressList(reader.loaded.card.issuer))
        issuers.push_back(each.GetAddress());
    // Only the signed parts were read, so each signature covers the whole form.
    for (const auto& signature : reader.loaded.signatures) signature->Judge(issuers, true);
    return std::move(reader.loaded);
}

}
