/*
 * Signs, encrypts, verifies and decrypts for accounts: it chooses certificates and keys and leaves
 * the cryptography to the CMS functions. Sign, Encrypt, Verify and Decrypt work on plain data.
 * Messages come in through Open, which finds out what a part holds, and go out through Protect,
 * which wraps the results in MIME. sources_ supplies certificates, keys and trust, while context_
 * supplies settings, prompts and the clock. A question that the user declines ends the work with
 * the error Cancelled.
 */
#include "smime/SmimeEngine.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "core/base/Streams.h"
#include "net/http/HttpJob.h"
#include "smime/Cms.h"
#include "smime/TextNames.h"
#include "smime/TimeStamp.h"
#include "store/config/Settings.h"

namespace mailer::smime {

namespace {

using secure::Method;
using secure::PlainMessage;
using secure::SecurityObject;
using secure::Signature;
using secure::Verdict;
using Texts = std::vector<std::string>;

// The first sender stands for all of them in the message; without senders the name is empty.
Error NoOwnCertificate(const Texts& senders) {
    return Error(FormatText(NamedText::SmNoOwnCertificate, senders.empty() ? "" : senders.front()));
}

// The sort is stable, so certificates with the same start of validity keep their order.
void SortNewestFirst(Texts& certificates) {
    std::ranges::stable_sort(certificates, std::greater(),
                             [](const std::string& each) { return FactsOf(each).validFrom; });
}

Texts Descriptions(const Texts& certificates) {
    Texts texts;
    for (const std::string& each : certificates) texts.push_back(FactsOf(each).Describe());
    return texts;
}

std::string WrapCms(std::string_view der, const std::string& type, const std::string& name) {
    return "Content-Type: application/pkcs7-mime; smime-type=" + type + ";\r\n name=\"" + name +
           "\"\r\nContent-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename=\"" + name +
           "\"\r\n\r\n" + EncodeTransfer(TransferEncoding::Base64, der);
}

// The smime-type must match the structure that OpenSSL built. "id-aes256-GCM" ends with GCM and
// gives authEnveloped-data, "AES-256-CBC" gives enveloped-data.
std::string WrapEnveloped(std::string_view der, const Algorithm& cipher) {
    return WrapCms(der,
                   std::string_view(cipher.name).ends_with("GCM") ? "authEnveloped-data" : "enveloped-data",
                   "smime.p7m");
}

// Tells a MIME entity from bare content. An empty line at the start counts as a header without
// fields. Otherwise one of the listed fields must be present, because a text that begins with
// "Note: call me" would also pass for a header.
bool StartsWithHeader(std::string_view bytes) {
    HeaderBlock header;
    header.Read(bytes);
    return bytes.starts_with("\r\n") ||
           std::ranges::any_of(
               std::array{"Content-Type", "Content-Transfer-Encoding", "MIME-Version", "From"},
               [&](const char* name) { return header.Fields().Has(name); });
}

// Content without a header becomes a text or a file.
std::string AsEntity(std::string bytes) {
    // The bytes already begin with the empty line that ends a header, so only the field is put
    // before them.
    if (bytes.starts_with("\r\n")) return "Content-Type: text/plain\r\n" + bytes;
    if (StartsWithHeader(bytes)) return bytes;
    // A zero byte marks the content as a file. Everything else is passed on as text without an
    // encoding.
    if (bytes.find('\0') == bytes.npos) return "Content-Type: text/plain\r\n\r\n" + bytes;
    return "Content-Type: application/octet-stream\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           EncodeTransfer(TransferEncoding::Base64, bytes);
}

// An author without a domain gives no sender, and Verify then looks for no further certificates.
Texts SendersIn(const TRFCMessage& message) {
    const TRFCAddressItem author = message.Headers().Author();
    return author.domain.empty() ? Texts() : Texts{author.GetAddress()};
}

}

// Goes through the senders in order and stops at the first who has a certificate that suits the
// purpose, names the address, is current and has its key in the store. Certificates of different
// senders are therefore never mixed. The result has the newest first, so callers can take front()
// as the natural choice.
Texts SmimeEngine::FindOwn(const CertificateStore& own, const Texts& senders, Purpose purpose,
                           std::string* address) const {
    Texts found;
    for (const std::string& sender : senders) {
        // Each hit is put in front, so of certificates with the same start of validity the one
        // later in the store comes first after the stable sort.
        for (const std::string& each : own.certificates)
            if (const CertificateFacts facts = FactsOf(each);
                (purpose == Purpose::Signing ? facts.canSign : facts.canEncrypt) &&
                secure::HasAddress(facts.addresses, sender) && facts.IsCurrent(context_.clock.NowSeconds()) &&
                FindKey(own, each))
                found.insert(found.begin(), each);
        // Set before the break, so that it names the sender whose certificates were found, or the
        // last one tried if there were none.
        if (address) *address = sender;
        if (!found.empty()) break;
    }
    SortNewestFirst(found);
    return found;
}

// Tells whether a certificate of the account names one of its present sender addresses. Purpose
// and validity are not looked at here; FindOwn does that when a certificate is needed. A store
// with a wrong key counts as a yes, and other errors count as a no.
bool SmimeEngine::HasOwnKey(const TUser& account) {
    const Result<CertificateStore> own = sources_.ReadOwn(account, false);
    if (!own) return own.error().kind == ErrorKind::WrongKey; // Its passphrase is asked for later.
    // The account may only keep the keys of a deleted one, so that old mail stays readable.
    const TRFCAddressList senders(SenderOf(account));
    return std::ranges::any_of(own->certificates, [&](const std::string& each) {
        return std::ranges::any_of(senders, [&](const TRFCAddressItem& sender) {
            return secure::HasAddress(FactsOf(each).addresses, sender.GetAddress());
        });
    });
}

// ---- Plain data

Result<std::string> SmimeEngine::Sign(std::string_view data, const Texts& senders, const TUser& account,
                                      bool isDetached, std::stop_token stop) {
    const Result<CertificateStore> own = sources_.ReadOwn(account, true, stop);
    if (!own) return own.error();
    std::string address;
    const Texts usable = FindOwn(*own, senders, Purpose::Signing, &address);
    if (usable.empty()) return NoOwnCertificate(senders);

    // A single usable certificate is taken without further ado. Among several, the one stored as
    // preferred for this address wins, then the newest if the setting says so, and then the user
    // decides. An index equal to usable.size() means that nothing is decided yet, which is also
    // what the search yields without a match.
    std::size_t index = 0;
    if (usable.size() > 1) {
        const std::string preferred = sources_.GetDefaultSigner(account, address);
        index = std::ranges::find(usable, preferred,
                                  [](const std::string& each) { return FactsOf(each).fingerprint; }) -
                usable.begin();
    }
    if (index == usable.size() && context_.settings.Get<"S/MIME/Def.Sign">()) index = 0;
    if (index == usable.size()) {
        bool isAlways = false;
        const auto chosen = context_.prompts.ChooseOne(FormatText(NamedText::SmAskSigner, address),
                                                       Descriptions(usable), isAlways, stop);
        if (!chosen) return Error(ErrorKind::Cancelled, {});
        index = *chosen;
        const std::string fingerprint = FactsOf(usable.at(index)).fingerprint;
        // The choice is stored only if the user asked for it. If that fails, the error is returned
        // before anything is signed.
        if (Status kept = isAlways ? sources_.SetDefaultSigner(account, address, fingerprint) : Status();
            !kept)
            return kept.error();
    }

    const std::string& certificate = usable[index];
    // The account's own certificates are candidates for the chain too, so an issuer that is found
    // only there can be sent along.
    Texts candidates = sources_.Intermediates();
    candidates.insert(candidates.end(), own->certificates.begin(), own->certificates.end());
    tokens::TokenUse use(stop);
    // Identity holds the key by reference, so `own` must stay alive until SignCms has returned.
    Identity signer{certificate, *FindUsableKey(*own, certificate, use), FindChain(certificate, candidates)};
    // The recipient needs a certificate to which replies can be encrypted.
    if (const Texts forReplies = FindOwn(*own, {address}, Purpose::Encrypting);
        !FactsOf(certificate).canEncrypt && !forReplies.empty())
        signer.chain.push_back(forReplies.front());
    const Settings& settings = context_.settings;
    Result<std::string> signature =
        SignCms(data, signer, AlgorithmOf(kHashes, settings.Get<"S/MIME/Hash Algorithm">()), isDetached, use);
    // The stamp is added to the finished signature. AddTimeStamp receives the network access as a
    // function, so the server, the account and the stop token need not pass through it.
    if (!signature || !settings.Get<"S/MIME/Use timestamp server">()) return signature;
    return AddTimeStamp(*signature, AlgorithmOf(kHashes, settings.Get<"S/MIME/Timestamp algorithm">()),
                        [&](std::string query) {
                            return AskTimeStampServer(settings.Get<"S/MIME/Timestamp server URL">(),
                                                      std::move(query), account, stop);
                        });
}

Result<std::string> SmimeEngine::AskTimeStampServer(const std::string& url, std::string query,
                                                    const TUser& account, std::stop_token stop) const {
    // Without connections no request is possible, and the error names the server. The answer is
    // limited to 1 MiB and the request to one minute, so that a faulty server cannot hold up the
    // signing for long.
    if (!connections_) return Error(FormatText(NamedText::SmNoTimeStamp, url));
    Result<std::string> answer = net::RunHttpJob(*connections_, context_.clock, network_,
                                                 {.url = url,
                                                  .method = "POST",
                                                  .headers = {"Content-Type: application/timestamp-query"},
                                                  .body = std::move(query),
                                                  .account = &account,
                                                  .maxBodySize = 1 << 20,
                                                  .timeLimit = std::chrono::minutes(1)},
                                                 std::move(stop));
    // A cancelled request passes unchanged, so that callers can tell it from a failure. Other
    // errors keep their kind and detail and get a line with the server in front.
    if (answer || answer.error().kind == ErrorKind::Cancelled) return answer;
    return Error(answer.error().kind, FormatText(NamedText::SmNoTimeStamp, url) + "\n" + answer.error().text,
                 answer.error().detail);
}

// Takes the newest trusted certificate for the address and lets the user choose among the
// untrusted ones only if there is none. Certificates with any other result, such as Expired or
// Unsuitable, are not offered. If `mayAsk` is false, untrusted certificates lead to an error
// instead of a question.
Result<std::string> SmimeEngine::ChooseRecipient(const std::string& address, const TUser& account,
                                                 bool mayAsk, std::stop_token stop) {
    Texts known = sources_.FindCertificatesByAddress(address, &account), untrusted;
    SortNewestFirst(known);
    for (const std::string& each : known) {
        const Trust trust = sources_.Check(each, {}, Purpose::Encrypting);
        if (trust == Trust::Trusted) return each;
        if (trust == Trust::Untrusted) untrusted.push_back(each);
    }
    if (untrusted.empty()) return Error(FormatText(NamedText::SmNoRecipientCertificate, address));
    if (!mayAsk) return Error(FormatText(NamedText::SmNotTrusted, address));
    const auto chosen =
        context_.prompts.Choose(FormatText(NamedText::SmAskUntrusted, WholeOnOneLine(address)),
                                Descriptions(untrusted), std::move(stop));
    if (!chosen) return Error(ErrorKind::Cancelled, {});
    // The descriptions were made from `untrusted` in the same order, so the index fits.
    return untrusted.at(*chosen);
}

// Finds a certificate for every recipient before encrypting anything. One recipient without a
// certificate stops the whole, so that no one is left with a message that cannot be opened.
Result<std::string> SmimeEngine::Encrypt(std::string_view data, const Texts& recipients, const Texts& senders,
                                         const TUser& account, bool mayAsk, std::stop_token stop) {
    if (recipients.empty()) return Error(GetLng(Text::NoRecipientsStated));
    Texts certificates;
    for (const std::string& address : recipients) {
        const Result<std::string> certificate = ChooseRecipient(address, account, mayAsk, stop);
        if (!certificate) return certificate;
        certificates.push_back(*certificate);
    }
    // Adds the sender's certificate, so that the sender can still read the result. Without one the
    // user is asked whether to go on, but only if `mayAsk` is set and no NoReadabilityQuestions
    // exists; otherwise encryption goes on without it.
    if (context_.settings.Get<"S/MIME/Encrypt to Senders">()) {
        const Result<CertificateStore> own = sources_.ReadOwn(account, true, stop);
        if (!own) return own.error();
        const Texts self = FindOwn(*own, senders, Purpose::Encrypting);
        if (!self.empty()) certificates.push_back(self.front());
        if (self.empty() && mayAsk && !NoReadabilityQuestions::Exists() &&
            !context_.prompts.Confirm(GetLng(NamedText::SmAskUnreadable), stop))
            return Error(ErrorKind::Cancelled, {});
    }
    // Addresses can share a certificate, and the sender can be a recipient as well. Sorting brings
    // equal DER strings together, as unique() needs: B, A, B becomes A, B.
    std::ranges::sort(certificates);
    certificates.erase(std::ranges::unique(certificates).begin(), certificates.end());
    return EncryptCms(data, certificates,
                      AlgorithmOf(kCiphers, context_.settings.Get<"S/MIME/Encryption Algorithm">()));
}

// Adds trust to the cryptographic verdicts of VerifyCms. Addresses are certified only if the
// signature is valid and its certificate is trusted now or was at a proven time. With an untrusted
// certificate the verdict stays Valid, but no address is certified.
std::vector<Signature> SmimeEngine::Verify(std::string_view der, std::optional<std::string_view> detached,
                                           const Texts& senders) {
    // The certificates inside the message are usually enough. Only if a signer is missing there is
    // the check repeated with those known for the first sender.
    std::vector<Signature> signatures = VerifyCms(der, detached, {});
    if (!senders.empty() && std::ranges::count(signatures, Verdict::NoKey, &Signature::check))
        signatures = VerifyCms(der, detached, sources_.FindCertificatesByAddress(senders.front(), nullptr));
    for (Signature& signature : signatures) {
        // The stamp's own certificate is checked first, because the decision about an expired
        // signature below depends on isTrusted.
        if (std::optional<secure::TimeStamp>& stamp = signature.stamp)
            stamp->isTrusted = sources_.Check(stamp->certificates.front(), stamp->certificates,
                                              Purpose::TimeStamping) == Trust::Trusted;
        // From here on the list of certificates is not empty, because VerifyCms gives Valid only
        // if the certificate of each signer was found.
        if (signature.check != Verdict::Valid) continue;
        const Trust trust =
            sources_.Check(signature.certificates.front(), signature.certificates, Purpose::Signing);
        const auto wasTrustedAt = [&](std::chrono::sys_seconds time) {
            return sources_.Check(signature.certificates.front(), signature.certificates, Purpose::Signing,
                                  time) == Trust::Trusted;
        };
        // Only a trusted stamp proves that the signature is older than the end of the certificate.
        const bool wasProven = trust == Trust::Expired && signature.stamp && signature.stamp->isTrusted &&
                               wasTrustedAt(signature.stamp->time);
        if (trust == Trust::Trusted || wasProven) signature.certified = signature.addresses;
        // Take a certificate that ended in March. A trusted stamp from February keeps the
        // signature certified. A signing time in February, which the signer could set at will,
        // leaves it Expired and only sets wasTrusted.
        if (trust == Trust::Expired && !wasProven) {
            signature.check = Verdict::Expired;
            signature.wasTrusted = signature.time && wasTrustedAt(*signature.time);
        }
        if (trust == Trust::Unsuitable) {
            signature.check = Verdict::Unchecked;
            signature.problem = GetLng(Text::ThisCertificateIsNotSuitable) + ": " + signature.signer;
        }
    }
    return signatures;
}

// Works in two rounds. The stores that can be read at once are merged and tried together. The
// others are opened one by one, and only as long as no key was found or a token failed, so the
// user is not asked for a passphrase that is not needed.
Result<std::string> SmimeEngine::Decrypt(std::string_view der, const TUser* account, std::stop_token stop,
                                         bool* isWeak) {
    // A caller whose token can never stop gets the engine's own, so that ending_ can still
    // interrupt the work.
    if (!stop.stop_possible()) stop = ending_.get_token();
    tokens::TokenUse use(stop);
    // The keys of all accounts are tried together, because only one of their tokens may be plugged in.
    CertificateStore known;
    std::vector<Ref<const TUser>> others;
    for (const Ref<const TUser>& each : sources_.AccountsFrom(account))
        if (const Result<CertificateStore> own = sources_.ReadOwn(*each, false))
            known.Merge(*own);
        else
            others.push_back(each);
    Result<std::string> plain = DecryptCms(der, known, use, isWeak);
    std::optional<Error> unreadable;
    for (const Ref<const TUser>& each : others) {
        // Another store helps only if a key was missing or a token failed. Altered data stays
        // altered with any key, so that error is returned at once.
        const bool hasNoKey = !plain && (plain.error().kind == ErrorKind::NotFound || use.Failure());
        if (!hasNoKey) return plain;
        const Result<CertificateStore> own = sources_.ReadOwn(*each, true, stop);
        // Cancelling ends the whole search. Any other reading error just skips this store, and the
        // last one is kept in case no store has the key.
        if (!own && own.error().kind == ErrorKind::Cancelled) return own.error();
        if (!own) unreadable = own.error();
        if (!own) continue;
        Result<std::string> tried = DecryptCms(der, *own, use, isWeak);
        // NotFound from this store does not replace the earlier result, so that the failure of a
        // token stays visible.
        if (tried || tried.error().kind != ErrorKind::NotFound) plain = std::move(tried);
    }
    if (plain || plain.error().kind != ErrorKind::NotFound) return plain;
    // A store that could not be read may be the one with the key, so its error takes the place of
    // the one about the missing key. Only the text is passed on, not the kind.
    return Error(unreadable.value_or(plain.error()).text);
}

// ---- Reading messages

std::optional<SecurePartDecoder::Answer> SmimeEngine::Open(const Request& request) {
    // A part that is not multipart holds the CMS in its own body. In a multipart the content and
    // its detached signature are separate parts, and two subtypes are accepted for the signature.
    if (!request.part.IsMultipart()) return OpenBody(request);
    std::optional<secure::SignedParts> parts =
        secure::SignedParts::Read(request.message, request.part, "pkcs7-signature");
    if (!parts) parts = secure::SignedParts::Read(request.message, request.part, "pkix-certreqresp");
    const Result<std::string> content = parts ? secure::ReadBody(*parts->content) : Error("");
    if (!content) return std::nullopt;
    // A signature that cannot be read becomes an empty string, for which Verify returns no
    // signatures. The content is shown all the same.
    const std::string der = secure::ReadBody(*parts->signature).ValueOr({});
    return Answer{SecurityObject::Signed(Method::Smime, Verify(der, *content, SendersIn(request.message)),
                                         parts->signature),
                  std::move(parts->inner),
                  {}};
}

// Decides by the bytes themselves and not by the declared type. Signed and compressed content is
// unpacked at once, since that needs no key. Encrypted content gets a security object with a
// function that decrypts on demand.
std::optional<SecurePartDecoder::Answer> SmimeEngine::OpenBody(const Request& request) {
    const BodyRef body = BodyOfPart(request.message, request.part);
    std::string der = secure::ReadBody(*body).ValueOr({});
    CmsContent cms = ReadCmsKind(der);
    if (cms.kind == CmsKind::Certificates)
        return Answer{
            SecurityObject::Keys(Method::Smime, body), {}, GetLng(NamedText::SmCarriesCertificates)};
    // Bytes that are no CMS but start with a header are read as an entity without any security
    // object. Unknown bytes without a header go on to the encrypted case below.
    if (cms.kind == CmsKind::Unknown && StartsWithHeader(der))
        return Answer{{}, ParseRFCMessage(std::move(der)), {}};
    if (cms.kind == CmsKind::Signed || cms.kind == CmsKind::Other) {
        // Content is missing if a detached signature stands alone, or if compressed data is
        // damaged or too large. There is nothing to show then.
        if (!cms.content) return std::nullopt;
        Answer answer{{}, ParseRFCMessage(AsEntity(std::move(*cms.content))), {}};
        if (cms.kind == CmsKind::Signed)
            answer.security = SecurityObject::Signed(
                Method::Smime, Verify(der, std::nullopt, SendersIn(request.message)), body);
        return answer;
    }

    // Only the authenticated ciphers notice changes themselves; with the others altered data may
    // decrypt without an error.
    const Integrity integrity = cms.kind == CmsKind::AuthEnveloped ? Integrity::Checked : Integrity::Missing;
    // The function can run after this call has returned, so it keeps the engine alive through
    // shared ownership and holds account and body by value instead of pointing into `request`. It
    // reads the body again, so the bytes need not be kept until then.
    const auto decrypt = [self = shared_from_this(), account = Ref<TUser>(request.account), body,
                          integrity](std::stop_token stop) -> Result<secure::Plaintext> {
        Result<std::string> bytes = secure::ReadBody(*body);
        secure::Plaintext plain{.bytes = {}, .integrity = integrity};
        if (bytes) bytes = self->Decrypt(*bytes, account.get(), std::move(stop), &plain.isWeak);
        if (!bytes) return bytes.error();
        plain.bytes = std::make_shared<MemoryFile>(AsEntity(std::move(*bytes)));
        return plain;
    };
    return secure::AnswerForEncrypted(SecurityObject::Encrypted(Method::Smime, decrypt), request.mayDecrypt);
}

// ---- Writing messages

Result<std::string> SmimeEngine::SignEntity(const std::string& entity, const PlainMessage& plain,
                                            const TUser& account, std::stop_token stop) {
    // The signature is detached, so programs without S/MIME can still read the entity. `entity`
    // and *plain.entity must stand for the same bytes, because the first is signed and the second
    // is written.
    const Result<std::string> der = Sign(entity, plain.senders, account, true, std::move(stop));
    if (!der) return der;
    std::string wrapped;
    StringOutput output(wrapped);
    // micalg must name the hash that Sign used, so both read the same setting. The caption
    // "SHA-256" gives sha-256, whereas the name for OpenSSL lacks the hyphen.
    const Status written = secure::WriteTwoParts(
        "multipart/signed; protocol=\"application/pkcs7-signature\";\r\n micalg=" +
            ToLowerAscii(AlgorithmOf(kHashes, context_.settings.Get<"S/MIME/Hash Algorithm">()).caption),
        *plain.entity,
        "Content-Type: application/pkcs7-signature; name=\"smime.p7s\"\r\nContent-Transfer-Encoding: "
        "base64\r\n"
        "Content-Disposition: attachment; filename=\"smime.p7s\"\r\n",
        *BodyOfBytes(EncodeTransfer(TransferEncoding::Base64, *der)), output);
    return written ? Result<std::string>(std::move(wrapped)) : written.error();
}

Result<std::string> SmimeEngine::EncryptEntity(std::string entity, const PlainMessage& plain,
                                               const TUser& account, std::stop_token stop) {
    Texts recipients, blind;
    for (const auto& [address, isBlind] : plain.recipients) {
        recipients.push_back(address);
        if (isBlind) blind.push_back(address);
    }
    // CMS has an entry for each certificate that every receiver can read, so blind recipients
    // would show. A single recipient has nobody to be revealed to. An automatic message cannot ask
    // and fails instead.
    if (!blind.empty() && recipients.size() > 1) {
        const std::string warning = FormatText(NamedText::SmRevealsBlind, Join(blind, ", "));
        if (plain.isAutomatic) return Error(warning);
        if (!context_.prompts.Confirm(warning + "\n\n" + GetLng(NamedText::SmAskSendAnyway), stop))
            return Error(ErrorKind::Cancelled, {});
    }
    // Compression has to come before encryption, because encrypted bytes hardly shrink. If it
    // fails, for instance because the entity is too large, the entity is encrypted as it is.
    if (context_.settings.Get<"S/MIME/Compress">())
        if (const Result<std::string> packed = CompressCms(entity))
            entity = WrapCms(*packed, "compressed-data", "smime.p7z");
    const Result<std::string> der =
        Encrypt(entity, recipients, plain.senders, account, !plain.isAutomatic, stop);
    if (!der) return der;
    // This must be the cipher that Encrypt used, or the smime-type would not fit the structure.
    return WrapEnveloped(*der, AlgorithmOf(kCiphers, context_.settings.Get<"S/MIME/Encryption Algorithm">()));
}

Status SmimeEngine::Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                            bool encrypt, OutputStream& output, std::stop_token stop) {
    const Result<PlainMessage> plain = PlainMessage::Read(std::move(plainMessage), account, context_.books);
    // The optional creates the object only for automatic messages, yet lets it live until the
    // function returns. As a plain variable inside the if it would be gone at once.
    std::optional<tokens::NoTokenQuestions> quiet;
    if (plain && plain->isAutomatic) quiet.emplace();
    // Signing comes first, so that encryption covers the signature too. Each step runs only if the
    // one before succeeded, and `output` is not touched until all of them have, so an error leaves
    // no half message behind.
    Result<std::string> entity = plain ? secure::ReadBody(*plain->entity) : plain.error();
    if (entity && sign) entity = SignEntity(*entity, *plain, account, stop);
    if (entity && encrypt) entity = EncryptEntity(std::move(*entity), *plain, account, stop);
    const Status status = entity ? output.Write(plain->header) : entity.error();
    return status ? output.Write(*entity) : status;
}

Status SmimeEngine::EncryptForSender(std::shared_ptr<const ByteFile> plainMessage, const TUser& account,
                                     OutputStream& output, std::stop_token stop) {
    const Result<PlainMessage> plain = PlainMessage::Read(std::move(plainMessage), account, context_.books);
    const Result<CertificateStore> own = plain ? sources_.ReadOwn(account, true, stop) : plain.error();
    if (!own) return own.error();
    // The sender is the only recipient, so a missing certificate is an error here and not a
    // question as in Encrypt: nobody could open the result.
    const Texts self = FindOwn(*own, plain->senders, Purpose::Encrypting);
    if (self.empty()) return NoOwnCertificate(plain->senders);
    // Only this program reads a draft, so it can have the cipher that detects changes.
    constexpr Algorithm kAuthenticated = kCiphers[3];
    Result<std::string> bytes = secure::ReadBody(*plain->entity);
    // The same constant goes to EncryptCms and WrapEnveloped, so cipher and smime-type agree
    // whatever the setting says. Its index 3 stands for id-aes256-GCM and depends on the order of
    // the table.
    if (bytes) bytes = EncryptCms(*bytes, {self.front()}, kAuthenticated);
    return bytes ? output.Write(plain->header + WrapEnveloped(*bytes, kAuthenticated)) : bytes.error();
}

}
