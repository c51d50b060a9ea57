#include "pgp/PgpDecoder.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "html/text/HtmlToText.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "pgp/Armour.h"
#include "secure/Entity.h"

namespace mailer::pgp {

namespace {

using secure::Method;
using secure::SecurityObject;

constexpr std::uint64_t kMaxScannedText = 16 << 20, kMaxScannedInAll = 32 << 20, kMaxSignature = 1 << 20;

Result<std::string> ReadUpTo(const BodySource& body, std::uint64_t limit) {
    const Result<std::unique_ptr<InputStream>> input = body.Open();
    return input ? ReadAll(**input, limit) : input.error();
}

// Turns what an armoured block held into a MIME entity, unless it is one.
Result<secure::Plaintext> AsEntity(Result<secure::Plaintext> plain, const Charset* charset) {
    const Result<std::string> bytes = plain ? plain->bytes->ReadWhole(TAttach::kMaxText) : plain.error();
    if (!bytes) return bytes.error();
    if (StartsWithNoCase(*bytes, "Content-Type:") || StartsWithNoCase(*bytes, "MIME-Version:")) return plain;
    std::string entity;
    if (bytes->find('\0') != bytes->npos) {
        entity = "Content-Type: application/octet-stream\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
                 EncodeTransfer(TransferEncoding::Base64, *bytes);
    } else {
        const std::string text =
            IsValidUtf8(*bytes) ? *bytes : (charset ? *charset : DefaultCharset()).Decode(*bytes);
        entity = "Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
                 Join(SplitLines(text), "\r\n") + "\r\n";
    }
    plain->bytes = std::make_shared<MemoryFile>(std::move(entity));
    return plain;
}

bool MayHoldArmour(const TAttach& part) {
    return part.contentType == "text/plain" || part.IsHtml() || part.contentType == "application/pgp" ||
           (part.contentType.starts_with("application/") && EndsWithNoCase(part.fileName, ".asc"));
}

}

std::optional<SecurePartDecoder::Answer> PgpDecoder::Open(const Request& request) {
    const TRFCMessagePart& part = request.part;
    if (part.MediaType() == "multipart/encrypted") {
        if (!EqualNoCase(part.ContentType()["protocol"], "application/pgp-encrypted")) return std::nullopt;
        BodyRef data;
        for (TRFCMessagePart child = part.GetPart(0); child; child = child.NextPart())
            if (child.MediaType() != "application/pgp-encrypted") data = BodyOfPart(request.message, child);
        if (!data) return std::nullopt;
        const auto decrypt = [gpg = gpg_, data](std::stop_token stop) { return gpg->Decrypt(data, stop); };
        return secure::AnswerForEncrypted(SecurityObject::Encrypted(Method::OpenPgp, decrypt),
                                          request.mayDecrypt);
    }
    std::optional<secure::SignedParts> parts =
        secure::SignedParts::Read(request.message, part, "pgp-signature");
    if (!parts) return std::nullopt;
    const std::string signature = ReadUpTo(*parts->signature, kMaxSignature).ValueOr({});
    return Answer{SecurityObject::Signed(Method::OpenPgp, gpg_->VerifyDetached(parts->content, signature),
                                         parts->signature),
                  std::move(parts->inner),
                  {}};
}

void PgpDecoder::ScanInline(TMsgContent& content, bool mayDecrypt) {
    std::size_t budget = kMaxBlocks;
    std::uint64_t scanned = 0;
    for (const Ref<TAttach>& part : content.Parts()) {
        if (budget == 0) break;
        // Parts that are still on the server are not read just to look at them.
        if (!part->body || part->origin != Origin::Received || part->part.Headers().Has("X-IMAP-Size"))
            continue;
        if (part->contentType == "application/pgp-keys") {
            --budget;
            content.security.push_back(SecurityObject::Keys(Method::OpenPgp, part->body));
            part->contentType = "text/plain";
            part->description = GetLng(Text::PGPKeyS);
        } else if (const std::uint64_t size = part->GetSize().bytes;
                   MayHoldArmour(*part) && size <= kMaxScannedText && (scanned += size) <= kMaxScannedInAll) {
            ScanText(content, *part, budget);
        }
    }

    if (!mayDecrypt || content.Parts().size() != 1 || content.message.Root().GetPartCount() > 0) return;
    const Ref<TAttach> only = content.Parts().front();
    const Ref<TMailSecurityObject> block = FindUndecrypted(content);
    if (!block || !only->part || only->part.MediaType() != "text/plain" ||
        !std::ranges::count(only->security, block))
        return;
    const Answer answer = secure::AnswerForEncrypted(Ref(static_cast<SecurityObject*>(block.get())), true);
    if (!answer.inner) return;
    const Ref<TMsgContent> inner =
        TMsgContentLoader({.both = BodyView::TextAndHtml}).LoadFromMessage(*answer.inner);
    ScanInline(*inner, false);
    InsertDecrypted(content, block, *inner);
}

void PgpDecoder::ScanText(TMsgContent& content, TAttach& part, std::size_t& budget) {
    std::string text = ReadUpTo(*part.body, kMaxScannedText).ValueOr({});
    if (text.find("-----BEGIN") == text.npos) return;
    if (part.IsHtml()) text = html::HtmlToPlainText(text);
    for (const ArmourBlock& block : FindArmourBlocks(text)) {
        if (budget == 0) return;
        --budget;
        bool isAll = !part.IsHtml() && Trim(text).size() == block.text.size();
        const BodyRef data = BodyOfBytes(std::string(block.text) + "\n");
        Ref<SecurityObject> object;
        if (block.kind == ArmourBlock::Kind::Keys) {
            object = SecurityObject::Keys(Method::OpenPgp, data);
            isAll = false;
        } else if (block.kind == ArmourBlock::Kind::Encrypted) {
            object = SecurityObject::Encrypted(
                Method::OpenPgp, [gpg = gpg_, data, charset = part.charset](std::stop_token stop) {
                    return AsEntity(gpg->Decrypt(data, stop), charset);
                });
        } else {
            std::optional<std::string> covered;
            object = SecurityObject::Signed(Method::OpenPgp, gpg_->VerifyClearSigned(block.text, covered));
            // The armour can contain unsigned text, so only what gpg has checked is shown.
            isAll = isAll && covered && part.contentType == "text/plain";
            if (isAll) part.body = BodyOfBytes(*covered);
            for (const ArmourBlock& inner : covered ? FindArmourBlocks(*covered) : std::vector<ArmourBlock>())
                if (inner.kind == ArmourBlock::Kind::Keys)
                    content.security.push_back(
                        SecurityObject::Keys(Method::OpenPgp, BodyOfBytes(std::string(inner.text) + "\n")));
        }
        (isAll ? part.security : content.security).push_back(object);
    }
}

}
