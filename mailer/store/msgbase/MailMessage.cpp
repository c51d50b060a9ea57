/*
 * Turns the stored fields of one message into texts for people and into keys for comparison. The
 * fields stay as stored; subject, sender, recipients and reply-to name are decoded on first use
 * and cached in mutable members. Even the const getters therefore write to the object, and Set
 * empties the caches.
 */
#include "store/msgbase/MailMessage.h"

#include <cstdio>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Unicode.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer {

namespace {

constexpr std::string_view kReceiverPrefix = "received by ";

std::string NamesOr(const std::string& names, std::string_view addresses) {
    return WithReadableDomains(names.empty() ? addresses : WithoutNeedlessQuotes(names));
}

}

std::string NoteReceiver(std::int64_t accountId) {
    return accountId == 0 ? std::string() : std::string(kReceiverPrefix) + std::to_string(accountId);
}

Ref<TMailMessage> TMailMessage::Clone() const {
    return MakeRef<TMailMessage>(folder, record, fields_, folderCharset);
}

// Clears all four caches whatever the field, since a sender or recipient text depends on two
// fields, the name and the address. References returned earlier by Subject() and its like end
// here.
void TMailMessage::Set(MessageField field, std::string_view value) {
    fields_.Set(static_cast<std::uint32_t>(field), value);
    subject_.reset();
    sender_.reset();
    recipients_.reset();
    replyTo_.reset();
}

const std::string& TMailMessage::Decoded(std::optional<std::string>& cache, MessageField raw) const {
    if (!cache) cache = DecodeStored(Get(raw), GetCharsetKey());
    return *cache;
}

const std::string& TMailMessage::Subject() const { return Decoded(subject_, MessageField::RawSubject); }

const std::string& TMailMessage::SenderName() const {
    if (!sender_)
        sender_ = NamesOr(DecodeStored(Get(MessageField::RawSenderName), GetCharsetKey()),
                          Get(MessageField::SenderAddress));
    return *sender_;
}

const std::string& TMailMessage::RecipientNames() const {
    if (!recipients_)
        recipients_ = NamesOr(DecodeStored(Get(MessageField::RawRecipientNames), GetCharsetKey()),
                              Get(MessageField::RecipientAddresses));
    return *recipients_;
}

const std::string& TMailMessage::ReplyToName() const {
    return Decoded(replyTo_, MessageField::RawReplyToName);
}

std::string TMailMessage::SortSubject() const { return std::string(StripReplyPrefixes(Subject())); }

// Reverses NoteReceiver: "received by 42" gives 42. Other texts, or a rest that is not a number,
// give 0.
std::int64_t TMailMessage::GetReceiver() const {
    const std::string_view extra = Get(MessageField::Extra);
    if (!extra.starts_with(kReceiverPrefix)) return 0;
    return ParseInteger<std::int64_t>(extra.substr(kReceiverPrefix.size())).value_or(0);
}

std::string TMailMessage::Memo() const { return UnpackText(Get(MessageField::Memo)); }

std::string TMailMessage::MemoFirstLine() const {
    // The memo needs a named string, because the lines are views into it.
    const std::string memo = Memo();
    for (std::string_view line : SplitLines(memo))
        if (const std::string_view text = Trim(line); !text.empty()) return std::string(text);
    return {};
}

std::string TMailMessage::GetIdentityKey() const {
    std::string_view id = Get(MessageField::MessageId);
    if (id.starts_with('<')) id.remove_prefix(1);
    if (id.ends_with('>')) id.remove_suffix(1);
    std::string key(id);
    for (MessageField field : {MessageField::RecipientAddresses, MessageField::SenderAddress}) {
        // The separator keeps neighbouring fields from running together, so "ab" and "c" differ
        // from "a" and "bc".
        key += '\1';
        key += Get(field);
    }
    return UpperCase(key) + '\1' + std::to_string(record.date);
}

std::string TMailMessage::GetFlagLine() const {
    char numbers[64];
    // Flags 0x21 with extended flags 0x100000002 give "|00000021|1|2|". The longest result has 28
    // characters.
    std::snprintf(numbers, sizeof numbers, "|%8.8x|%x|%x|", record.flags,
                  static_cast<unsigned>(record.extendedFlags >> 32),
                  static_cast<unsigned>(record.extendedFlags));
    std::string memo = Memo();
    // The backtick must be escaped first, or those added by the other replacements would be
    // doubled. The memo "a|b" becomes "a`/b".
    for (const auto& [special, escaped] : {std::pair("`", "``"), {"|", "`/"}, {"\r", "`r"}, {"\n", "`n"}})
        memo = ReplaceAll(std::move(memo), special, escaped);
    return numbers + memo + "|";
}

}
