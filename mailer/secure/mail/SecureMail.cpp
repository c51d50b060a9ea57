#include "secure/mail/SecureMail.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "filters/sources/MsgMsgSource.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "message/rfc822/LocalFiles.h"
#include "secure/mail/TextNames.h"
#include "smime/Cms.h"

namespace mailer::secure {

namespace {

constexpr int kMaxLayers = 4;

class BothDecoders final : public SecurePartDecoder {
public:
    BothDecoders(std::shared_ptr<pgp::Gpg> gpg, std::shared_ptr<smime::SmimeEngine> smime)
        : pgp_(std::move(gpg)), smime_(std::move(smime)) {}

    std::optional<Answer> Open(const Request& request) override {
        std::optional<Answer> answer = pgp_.Open(request);
        return answer ? answer : smime_->Open(request);
    }
    void ScanInline(TMsgContent& content, bool mayDecrypt) override { pgp_.ScanInline(content, mayDecrypt); }

private:
    pgp::PgpDecoder pgp_;
    const std::shared_ptr<smime::SmimeEngine> smime_;
};

// The fields of the decrypted entity replace those of the same name, and all that described the ciphertext.
std::string MergeHeaders(const HeaderFields& outer, const HeaderFields& inner, const std::string& record) {
    std::set<std::string_view, LessNoCase> replaced;
    for (std::size_t i = 0; i < inner.Count(); ++i) replaced.insert(inner.Name(i));
    std::string header;
    const auto copy = [&](const HeaderFields& fields, std::size_t index) {
        const std::string_view name = fields.Name(index);
        if (EqualNoCase(name, kDecryptedField) || IsLocalField(name)) return;
        header += Join(SplitLines(fields.RawField(index)), "\r\n") + "\r\n";
        if (EqualNoCase(name, "Subject") && !fields.RawValue(index).ends_with(kDecryptedMarker))
            header += " " + std::string(kDecryptedMarker) + "\r\n";
    };
    for (std::size_t i = 0; i < outer.Count(); ++i)
        if (!StartsWithNoCase(outer.Name(i), "Content-") && !replaced.contains(outer.Name(i))) copy(outer, i);
    for (std::size_t i = 0; i < inner.Count(); ++i) copy(inner, i);
    if (!outer.Has("Subject") && !inner.Has("Subject"))
        header += "Subject: " + std::string(kDecryptedMarker) + "\r\n";
    if (!outer.Has("MIME-Version") && !inner.Has("MIME-Version")) header += "MIME-Version: 1.0\r\n";
    return header + std::string(kDecryptedField) + ": " + record + "\r\n\r\n";
}

Result<std::shared_ptr<ByteFile>> BuildDecryptedMessage(const TMsgContent& content,
                                                        const SecurityObject& object,
                                                        const Plaintext& plain) {
    const Result<TRFCMessage> entity = ParseRFCMessage(plain.bytes);
    if (!entity) return entity.error();
    std::string record(object.IsSMime() ? kSmimeName : kOpenPgpName);
    if ((plain.integrity != Integrity::Checked && !object.ProvesIntegrity()) ||
        content.Headers().Raw(kDecryptedField).ends_with(kUncheckedSuffix))
        record += kUncheckedSuffix;
    return crypto::WriteTemporaryFile([&](OutputStream& output) -> Status {
        const Status header = output.Write(MergeHeaders(content.Headers(), entity->Headers(), record));
        const Result<std::uint64_t> body =
            header ? CopyStream(*entity->Root().RawBody(), output) : header.error();
        return body ? Status() : body.error();
    });
}

// Returns the encryption that covers all parts, or null.
Ref<SecurityObject> FindWholeEncryption(const TMsgContent& content) {
    const Ref<TMailSecurityObject> object = FindUndecrypted(content);
    const auto isCovered = [&](const Ref<TAttach>& part) {
        return std::ranges::count(part->security, object) > 0;
    };
    return object && std::ranges::all_of(content.Parts(), isCovered) ? AsSecurityObject(object) : nullptr;
}

std::string EscapeXml(std::string text) {
    for (const auto& [plain, escaped] : {std::pair("&", "&amp;"), {"<", "&lt;"}, {">", "&gt;"}})
        text = ReplaceAll(std::move(text), plain, escaped);
    return text;
}

std::string DescribeSignature(const SecurityObject::Judged& judged, bool asXml) {
    const smime::CertificateFacts facts = smime::FactsOf(judged.signature.certificates.front());
    const std::pair<std::string, std::string> lines[] = {
        {"Valid", judged.verdict == Verdict::Valid ? "yes" : "no"},
        {"Status", judged.signature.Describe(judged.verdict)},
        {"SigningTime", judged.signature.time ? FormatRFCDate(*judged.signature.time) : ""},
        {"Subject", facts.name},
        {"Email", WholeOnOneLine(Join(facts.addresses, ", "))},
        {"Issuer", facts.issuer},
        {"SerialNumber", facts.serial},
        {"ValidFrom", FormatRFCDate(facts.validFrom)},
        {"ValidUntil", FormatRFCDate(facts.validUntil)},
        {"Sha256", facts.fingerprint}};
    std::string text;
    for (const auto& [name, value] : lines)
        text +=
            asXml ? "  <" + name + ">" + EscapeXml(value) + "</" + name + ">\n" : name + ": " + value + "\n";
    return asXml ? "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<Signature>\n" + text + "</Signature>\n"
                 : text;
}

}

Ref<SecurityObject> AsSecurityObject(const Ref<TMailSecurityObject>& object) {
    return Ref(dynamic_cast<SecurityObject*>(object.get()));
}

std::vector<std::string> CertificatesOf(const SecurityObject& object) {
    if (!object.IsSMime()) return {};
    if (object.IsKeyCarrier()) return smime::ReadCmsKind(ReadBody(*object.Data()).ValueOr({})).certificates;
    const std::optional<SecurityObject::Judged> judged = object.Decisive();
    return judged && judged->verdict != Verdict::Bad ? judged->signature.certificates
                                                     : std::vector<std::string>();
}

SecureMail::SecureMail(const SecureContext& context, const AccountList& accounts)
    : gpg_(std::make_shared<pgp::Gpg>(context)),
      pgpMime_(context, gpg_, pgp::PgpProtector::Form::Mime),
      pgpInline_(context, gpg_, pgp::PgpProtector::Form::Inline),
      smime_(std::make_shared<smime::SmimeEngine>(context, accounts)),
      decoder_(std::make_shared<BothDecoders>(gpg_, smime_)) {}

Ref<TMsgContent> SecureMail::Examine(const TMsgContent& content) const {
    return TMsgContentLoader({.both = BodyView::TextAndHtml},
                             {.files = {}, .security = decoder_, .remote = {}})
        .LoadFromMessage(content.message);
}

Result<filters::RuleSecureMail::Decrypted> SecureMail::DecryptContent(const TMsgContent& original,
                                                                      std::stop_token stop) const {
    Ref<TMsgContent> content = Examine(original);
    if (!FindUndecrypted(*content)) return Error(ErrorKind::NotFound, GetLng(Text::MessageIsNotEncrypted));
    std::shared_ptr<const ByteFile> message;
    std::vector<Ref<TMailSecurityObject>> outside;
    for (int layer = 0; layer < kMaxLayers; ++layer) {
        const Ref<SecurityObject> object = FindWholeEncryption(*content);
        if (!object) break;
        const Result<Plaintext> plain = object->Open(stop);
        const auto file = plain ? BuildDecryptedMessage(*content, *object, *plain) : plain.error();
        const Result<TRFCMessage> parsed = file ? ParseRFCMessage(*file) : file.error();
        // A passphrase that the user has declined is no reason to end a run of rules.
        if (!parsed && parsed.error().kind == ErrorKind::Cancelled && !stop.stop_requested())
            return Error(GetLng(NamedText::SecCannotDecrypt));
        if (!parsed) return parsed.error();
        for (const Ref<TMailSecurityObject>& each : SecurityObjectsOf(*content)) outside.push_back(each);
        message = *file;
        content = Examine(TMsgContent(*parsed));
    }
    if (!message) return Error(GetLng(NamedText::SecOnlyPartlyEncrypted));

    // The copy may have got another From out of the ciphertext, and that is the one that will be shown.
    for (const Ref<TMailSecurityObject>& object : outside) object->Judge(SendersOf(*content), true);
    content->security.insert(content->security.end(), outside.begin(), outside.end());
    return filters::RuleSecureMail::Decrypted{message, filters::SignatureOf(*content)};
}

Result<std::string> SecureMail::WriteSignatureData(const TMsgContent& content,
                                                   filters::SignatureSettings::Format format) const {
    using Format = filters::SignatureSettings::Format;
    for (const Ref<TMailSecurityObject>& each : SecurityObjectsOf(*Examine(content))) {
        const Ref<SecurityObject> object = AsSecurityObject(each);
        const auto judged = object && object->IsSMime() ? object->Decisive() : std::nullopt;
        if (!judged) continue;
        if (format == Format::None || format == Format::Signature) return ReadBody(*object->Data());
        if (judged->signature.certificates.empty()) break;
        return format == Format::Certificate ? judged->signature.certificates.front()
                                             : DescribeSignature(*judged, format == Format::Xml);
    }
    return Error(ErrorKind::NotFound, GetLng(NamedText::SecNoSmimeSignature));
}

}
