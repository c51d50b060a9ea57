#include "pgp/PgpProtector.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/maker/MakerParts.h"
#include "pgp/TextNames.h"

namespace mailer::pgp {

namespace {

using secure::PlainMessage;

Error NoOwnKey(const PlainMessage& plain) {
    return Error(FormatText(NamedText::PgpNoOwnKey, plain.senders.empty() ? "" : plain.senders.front()));
}

Status CopyRange(const TRFCMessage& message, std::uint64_t from, std::uint64_t to, OutputStream& output) {
    const Result<std::uint64_t> copied = CopyStream(*message.Raw(from, to - from), output);
    return copied ? Status() : copied.error();
}

}

// The default key is preferred among those of a sender, and stands in if no sender has one. A newer key that
// GnuPG does not trust may come from somebody else's backup.
const Key* PgpProtector::FindOwnKey(const std::vector<Key>& own, const std::vector<std::string>& senders,
                                    bool Key::* ability) const {
    const std::string preferred = GetDefaultKeyId(context_.settings);
    const auto rank = [&](const Key& key) {
        const auto sender =
            std::ranges::find_if(senders, [&](const std::string& each) { return key.Names(each); });
        return std::tuple(senders.end() - sender, key.subkeys.front().id == preferred,
                          sender != senders.end() && key.IsCertifiedFor(*sender), key.created);
    };
    const Key* best = nullptr;
    for (const Key& key : own) {
        const auto [nearness, isDefault, isTrusted, created] = rank(key);
        if (key.IsUsable() && key.*ability && (nearness > 0 || isDefault) &&
            (!best || rank(key) > rank(*best)))
            best = &key;
    }
    return best;
}

Result<std::string> PgpProtector::ChooseRecipientKey(const std::vector<Key>& keys, const std::string& address,
                                                     bool mayAsk, std::stop_token stop) const {
    std::vector<const Key*> usable;
    for (const Key& key : keys)
        if (key.IsUsable() && key.canEncrypt && key.Names(address)) usable.push_back(&key);
    if (usable.empty()) return Error(FormatText(NamedText::PgpNoRecipientKey, address));
    std::ranges::sort(usable, std::greater(),
                      [&](const Key* key) { return std::pair(key->IsCertifiedFor(address), key->created); });
    if (usable.front()->IsCertifiedFor(address)) return usable.front()->fingerprint;
    if (!mayAsk) return Error(FormatText(NamedText::PgpKeyNotCertified, address));

    std::vector<std::string> choices;
    for (const Key* key : usable) choices.push_back(key->Describe());
    const std::optional<std::size_t> chosen = context_.prompts.Choose(
        FormatText(NamedText::PgpAskUncertified, WholeOnOneLine(address)), choices, std::move(stop));
    if (!chosen) return Error(ErrorKind::Cancelled, {});
    return usable.at(*chosen)->fingerprint;
}

Result<Gpg::Order> PgpProtector::ChooseKeys(const PlainMessage& plain, bool sign, bool encrypt,
                                            std::stop_token stop) {
    const Result<std::vector<Key>> own = gpg_->ListOwnKeys(stop);
    if (!own) return own.error();
    Gpg::Order order;
    if (sign) {
        const Key* signer = FindOwnKey(*own, plain.senders, &Key::canSign);
        if (!signer) return NoOwnKey(plain);
        order.signer = signer->fingerprint;
    }
    if (!encrypt) return order;
    if (plain.recipients.empty()) return Error(GetLng(Text::NoRecipientsStated));

    std::vector<std::string> patterns;
    for (const secure::Recipient& recipient : plain.recipients) {
        patterns.push_back(recipient.address);
        // A key may name the domain in its own letters, and gpg compares only texts.
        if (std::string readable = WithReadableDomains(recipient.address); readable != recipient.address)
            patterns.push_back(std::move(readable));
    }
    const Result<std::vector<Key>> keys = gpg_->ListKeys(patterns, stop);
    if (!keys) return keys.error();
    for (const auto& [address, isBlind] : plain.recipients) {
        const Result<std::string> key = ChooseRecipientKey(*keys, address, !plain.isAutomatic, stop);
        if (!key) return key.error();
        (isBlind ? order.hiddenRecipients : order.recipients).push_back(*key);
    }
    if (context_.settings.Get<"PGP/Encrypt to DefKey">()) {
        const Key* self = FindOwnKey(*own, {}, &Key::canEncrypt);
        if (!self) self = FindOwnKey(*own, plain.senders, &Key::canEncrypt);
        if (self) order.recipients.push_back(self->fingerprint);
        const auto isOwn = [&](const std::string& fingerprint) {
            return std::ranges::count(*own, fingerprint, &Key::fingerprint) > 0;
        };
        const bool isReadable = std::ranges::any_of(order.recipients, isOwn) ||
                                std::ranges::any_of(order.hiddenRecipients, isOwn);
        const bool mayAsk = !plain.isAutomatic && !NoReadabilityQuestions::Exists();
        const std::string sender = plain.senders.empty() ? "" : WholeOnOneLine(plain.senders.front());
        // Another of the user's keys would reveal that both addresses belong to one person.
        if (!isReadable && mayAsk &&
            !context_.prompts.Confirm(FormatText(NamedText::PgpAskUnreadable, sender), stop))
            return Error(ErrorKind::Cancelled, {});
    }
    return order;
}

Status PgpProtector::Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                             bool encrypt, OutputStream& output, std::stop_token stop) {
    const Result<PlainMessage> plain = PlainMessage::Read(std::move(plainMessage), account, context_.books);
    if (!plain) return plain.error();
    if (form_ == Form::Inline) return WriteInline(*plain, sign, encrypt, output, stop);
    const Result<Gpg::Order> order = ChooseKeys(*plain, sign, encrypt, stop);
    return order ? WriteMime(*plain, *order, output, stop) : order.error();
}

Status PgpProtector::EncryptForSender(std::shared_ptr<const ByteFile> plainMessage, const TUser& account,
                                      OutputStream& output, std::stop_token stop) {
    const Result<PlainMessage> plain = PlainMessage::Read(std::move(plainMessage), account, context_.books);
    const Result<std::vector<Key>> own = plain ? gpg_->ListOwnKeys(stop) : plain.error();
    if (!own) return own.error();
    const Key* self = FindOwnKey(*own, plain->senders, &Key::canEncrypt);
    return self ? WriteMime(*plain, {.recipients = {self->fingerprint}}, output, stop) : NoOwnKey(*plain);
}

Status PgpProtector::WriteMime(const PlainMessage& plain, Gpg::Order order, OutputStream& output,
                               std::stop_token stop) {
    order.isDetached = order.recipients.empty() && order.hiddenRecipients.empty();
    const Result<Gpg::Armoured> armoured = gpg_->Protect(plain.entity, order, stop);
    if (!armoured) return armoured.error();
    if (Status written = output.Write(plain.header); !written) return written;
    if (order.isDetached)
        return secure::WriteTwoParts(
            "multipart/signed; protocol=\"application/pgp-signature\";\r\n micalg=\"pgp-" + armoured->hash +
                '"',
            *plain.entity, "Content-Type: application/pgp-signature\r\n", *BodyOfFile(armoured->bytes),
            output);
    return secure::WriteTwoParts(
        "multipart/encrypted; protocol=\"application/pgp-encrypted\"",
        *BodyOfBytes("Content-Type: application/pgp-encrypted\r\n\r\nVersion: 1\r\n"),
        "Content-Type: application/octet-stream\r\n", *BodyOfFile(armoured->bytes), output);
}

Result<std::string> PgpProtector::PgpProcessText(std::string_view text, const PlainMessage& addressing,
                                                 bool sign, bool encrypt, std::stop_token stop) {
    const Result<Gpg::Order> order = ChooseKeys(addressing, sign, encrypt, stop);
    if (!order) return order.error();
    std::vector<std::string_view> lines = SplitLines(text);
    // The separator of a signature keeps its space, which a clear signature ignores anyway.
    for (std::string_view& line : lines)
        while (line != "-- " && !line.empty() && IsBlank(line.back())) line.remove_suffix(1);
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    const Result<Gpg::Armoured> armoured =
        gpg_->Protect(BodyOfBytes(Join(lines, "\r\n") + "\r\n"), *order, stop);
    const Result<std::string> result = armoured ? armoured->bytes->ReadWhole() : armoured.error();
    if (!result) return result;
    return Join(SplitLines(*result), "\r\n") + "\r\n";
}

Status PgpProtector::WriteInline(const PlainMessage& plain, bool sign, bool encrypt, OutputStream& output,
                                 std::stop_token stop) {
    const TRFCMessage& message = plain.message;
    TRFCMessagePart part = message.Root();
    while (part.IsMultipart()) part = part.GetPart(0);
    if (part.MediaType() != "text/plain" || (encrypt && part.Index() != 0))
        return Error(GetLng(NamedText::PgpNeedsMime));
    const Result<std::string> raw = ReadAll(*part.Body());
    if (!raw) return raw.error();
    const Charset* charset = FindCharset(part.Charset());
    const Result<std::string> armoured =
        PgpProcessText((charset ? *charset : Utf8Charset()).Decode(*raw), plain, sign, encrypt, stop);
    if (!armoured) return armoured.error();

    TMsgMakerTextPart text(*armoured);
    Status status = text.Prepare({.alwaysNamesCharset = true});
    if (status)
        status =
            part.Index() == 0 ? output.Write(plain.header) : CopyRange(message, 0, part.Offset(), output);
    if (status) status = output.Write(text.GetHeaders() + "\r\n");
    if (status) status = text.WriteBody(output);
    return status ? CopyRange(message, part.Offset() + part.Size(), message.Size(), output) : status;
}

}
