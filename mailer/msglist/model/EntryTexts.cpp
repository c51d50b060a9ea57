/*
 * Turns the stored fields of a message into folded texts for sorting and finding, and into hashes
 * that link threads. EntryTexts::Read puts the fields one after another into a single buffer and
 * notes where each ends; Append chooses how a field is decoded. SortTextOf reads just the fields
 * that a column needs. ThreadKeys works on the stored ids directly and shares BareMessageId with
 * EntryTexts, so brackets make no difference to either.
 */
#include "msglist/model/EntryTexts.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "msglist/model/ListColumns.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::msglist {
namespace {

constexpr std::size_t kMaxMemo = 32000;

// Control characters, tabs and line breaks also count as not plain, which sends such text through
// the full folding. Empty text is plain.
bool IsPlainAscii(std::string_view text) {
    bool plain = true;
    for (const char c : text) plain &= c >= ' ' && c <= '~';
    return plain;
}

// 0 is kept for "no id", and ThreadKeys relies on this. std::hash is only sure to give equal
// results within one run, so the values must not be stored.
std::uint64_t HashOfId(std::string_view id) {
    id = BareMessageId(id);
    return id.empty() ? 0 : std::hash<std::string_view>()(id);
}

}

// Each bracket is removed on its own, so " <a@b> " and "<a@b" both give "a@b". The result points
// into the argument's text and lives no longer than that.
std::string_view BareMessageId(std::string_view id) {
    id = Trim(id);
    if (id.starts_with('<')) id.remove_prefix(1);
    if (id.ends_with('>')) id.remove_suffix(1);
    return id;
}

// Reads from the row if there is one and otherwise from the message, so one of the two must be
// set.
std::string_view StoredTexts::Get(MessageField field) const {
    return row_ ? row_->Text(field) : message_->Get(field);
}

std::uint32_t StoredTexts::GetCharsetKey() const {
    return row_ ? row_->GetCharsetKey() : message_->GetCharsetKey();
}

// `limit` counts bytes. Plain text is cut first and then lowered in place from `start`, which
// leaves earlier fields alone. Other text is cut after folding, since folding can change its
// length.
void EntryTexts::AppendFolded(std::string_view text, std::size_t limit) {
    if (!IsPlainAscii(text)) {
        texts_ += CutUtf8(use_ == Use::Sorting ? FoldCase(text) : FoldForFinding(text), limit);
        return;
    }
    const std::size_t start = texts_.size();
    texts_ += text.substr(0, limit);
    std::transform(texts_.begin() + start, texts_.end(), texts_.begin() + start,
                   [](char c) { return ToLowerAscii(c); });
}

void EntryTexts::AppendDecoded(std::string_view raw, std::uint32_t charset, bool isNames) {
    std::string decoded;
    // An encoded word such as "=?utf-8?Q?Caf=C3=A9?=" is plain ASCII, hence the search for "=?".
    // `decoded` is declared outside because `raw` points into it afterwards.
    if (!IsPlainAscii(raw) || raw.find("=?") != raw.npos) raw = decoded = DecodeStored(raw, charset);
    AppendFolded(isNames ? WithoutNeedlessQuotes(Trim(raw)) : Trim(raw));
}

void EntryTexts::Append(Field field, const StoredTexts& stored) {
    switch (field) {
        case SenderName:
            return AppendDecoded(stored.Get(MessageField::RawSenderName), stored.GetCharsetKey(), true);
        case SenderAddress:
            return AppendFolded(WithReadableDomains(stored.Get(MessageField::SenderAddress)));
        case RecipientNames:
            return AppendDecoded(stored.Get(MessageField::RawRecipientNames), stored.GetCharsetKey(), true);
        case RecipientAddresses:
            return AppendFolded(WithReadableDomains(stored.Get(MessageField::RecipientAddresses)));
        case Subject:
            return AppendDecoded(stored.Get(MessageField::RawSubject), stored.GetCharsetKey());
        case Memo:
            if (const auto memo = stored.Get(MessageField::Memo); !memo.empty())
                AppendFolded(UnpackText(memo), kMaxMemo);
            return;
        case ReplyToAddress:
            return AppendFolded(WithReadableDomains(stored.Get(MessageField::ReplyToAddress)));
        case AttachmentNames:
            return AppendFolded(stored.Get(MessageField::AttachmentNames));
        default:
            // Ids keep their case, unlike the other fields.
            texts_ += BareMessageId(stored.Get(MessageField::MessageId)).substr(0, kMaxField);
    }
}

// Fields outside `first` to `last` are left empty but still get an end, so each field can be asked
// for. If the first two hold "ann" and "a@b", their ends are 3 and 7, and the third starts at 8,
// after the line break.
void EntryTexts::Read(const StoredTexts& stored, Field first, Field last) {
    texts_.clear();
    for (int field = 0; field < kFieldCount; ++field) {
        if (field >= first && field <= last) Append(Field(field), stored);
        ends_[field] = texts_.size();
        texts_ += '\n';
    }
    const std::string_view subject = Text(Subject);
    // For "re: hello" with "hello" left after stripping, this is 9 - 5 = 4. It is 0 if the subject
    // was not read.
    prefixSize_ = subject.size() - StripReplyPrefixes(subject).size();
}

// Parents are added nearest first: In-Reply-To, then the references from last to first. Once the
// slots are full, the last one is overwritten, so it ends up with the oldest reference. If there
// were three slots, a reply to d with the references a, b, c, d would keep d, c, a.
ThreadKeys::ThreadKeys(const StoredTexts& stored) : id_(HashOfId(stored.Get(MessageField::MessageId))) {
    const auto addParent = [&](std::string_view parent) {
        const std::uint64_t hash = HashOfId(parent);
        if (hash == 0 || (count_ > 0 && hash == parents_[0])) return;
        count_ = std::min(count_ + 1, kMaxParents);
        parents_[count_ - 1] = hash;
    };
    addParent(stored.Get(MessageField::InReplyTo));
    const std::string references = UnpackText(stored.Get(MessageField::References));
    for (std::string_view rest = references; !rest.empty();) {
        // Without a line break `cut` is npos, and npos + 1 wraps to 0, so the whole rest is taken
        // and the loop ends.
        const std::size_t cut = rest.rfind('\n');
        addParent(rest.substr(cut + 1));
        rest = rest.substr(0, cut == rest.npos ? 0 : cut);
    }
}

// The result points into a buffer that the thread reuses, so it holds until the next call on that
// thread. To compare two messages, copy the first text. Columns without a text give an empty view.
std::string_view SortTextOf(int column, const StoredTexts& stored) {
    thread_local EntryTexts texts(EntryTexts::Use::Sorting);
    const auto read = [&](EntryTexts::Field first, EntryTexts::Field last) -> const EntryTexts& {
        texts.Read(stored, first, last);
        return texts;
    };
    const auto readOne = [&](EntryTexts::Field field) { return read(field, field).Text(field); };
    switch (column) {
        case ColumnKind::From:
            return read(EntryTexts::SenderName, EntryTexts::SenderAddress).Sender();
        case ColumnKind::To:
            return read(EntryTexts::RecipientNames, EntryTexts::RecipientAddresses).Recipients();
        case ColumnKind::Subject:
            return read(EntryTexts::Subject, EntryTexts::Subject).ThreadSubject();
        case ColumnKind::Memo:
            return readOne(EntryTexts::Memo);
        case ColumnKind::MessageId:
            return readOne(EntryTexts::MessageId);
        case ColumnKind::FromAddress:
            return readOne(EntryTexts::SenderAddress);
        case ColumnKind::ToAddress:
            return readOne(EntryTexts::RecipientAddresses);
        case ColumnKind::Attachments:
            return readOne(EntryTexts::AttachmentNames);
        default:
            return {};
    }
}

}
