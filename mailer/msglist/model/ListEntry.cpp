#include "msglist/model/ListEntry.h"

#include <algorithm>
#include <cstring>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer::msglist {
namespace {

// Together the fields must fit 16-bit offsets.
constexpr std::size_t kMaxField = 4000, kMaxMemo = 32000;
// Of a longer list of references, the nearest ones and the thread's first message are kept.
constexpr std::size_t kMaxParents = 16;
constexpr std::int32_t kUnsetPriority = -111333;

bool IsPlainAscii(std::string_view text) {
    bool plain = true;
    for (const char c : text) plain &= c >= ' ' && c <= '~';
    return plain;
}

void AppendFolded(std::string& texts, std::string_view text, std::size_t limit = kMaxField) {
    if (!IsPlainAscii(text)) {
        texts += CutUtf8(FoldCase(text), limit);
        return;
    }
    const std::size_t start = texts.size();
    texts += text.substr(0, limit);
    std::transform(texts.begin() + start, texts.end(), texts.begin() + start,
                   [](char c) { return ToLowerAscii(c); });
}

void AppendDecoded(std::string& texts, std::string_view raw, std::uint32_t charset, bool isNames = false) {
    std::string decoded;
    if (!IsPlainAscii(raw) || raw.find("=?") != raw.npos) raw = decoded = DecodeStored(raw, charset);
    AppendFolded(texts, isNames ? WithoutNeedlessQuotes(Trim(raw)) : Trim(raw));
}

std::uint64_t HashOfId(std::string_view id) {
    id = BareMessageId(id);
    return id.empty() ? 0 : std::hash<std::string_view>()(id);
}

}

std::string_view BareMessageId(std::string_view id) {
    id = Trim(id);
    if (id.starts_with('<')) id.remove_prefix(1);
    if (id.ends_with('>')) id.remove_suffix(1);
    return id;
}

template <class GetField>
Ref<const ListEntry> ListEntry::Make(std::uint32_t folder, const MessageRecord& record, std::uint32_t charset,
                                     GetField get) {
    thread_local std::string texts;
    texts.clear();
    std::array<std::uint16_t, kFieldCount> ends{};
    const auto end = [&](Field field) {
        ends[field] = static_cast<std::uint16_t>(texts.size());
        texts += '\n';
    };
    AppendDecoded(texts, get(MessageField::RawSenderName), charset, true);
    end(SenderName);
    AppendFolded(texts, get(MessageField::SenderAddress));
    end(SenderAddress);
    AppendDecoded(texts, get(MessageField::RawRecipientNames), charset, true);
    end(RecipientNames);
    AppendFolded(texts, get(MessageField::RecipientAddresses));
    end(RecipientAddresses);
    AppendDecoded(texts, get(MessageField::RawSubject), charset);
    end(Subject);
    if (const auto memo = get(MessageField::Memo); !memo.empty())
        AppendFolded(texts, UnpackText(memo), kMaxMemo);
    end(Memo);
    AppendFolded(texts, get(MessageField::ReplyToAddress));
    end(ReplyToAddress);
    AppendFolded(texts, get(MessageField::AttachmentNames));
    end(AttachmentNames);
    const std::string_view id = BareMessageId(get(MessageField::MessageId));
    const std::uint64_t idHash = HashOfId(id);
    texts += id.substr(0, kMaxField);
    end(MessageId);

    std::array<std::uint64_t, kMaxParents> parents;
    std::size_t parentCount = 0;
    const auto addParent = [&](std::string_view parent) {
        const std::uint64_t hash = HashOfId(parent);
        if (hash == 0 || (parentCount > 0 && hash == parents[0])) return;
        parentCount = std::min(parentCount + 1, kMaxParents);
        parents[parentCount - 1] = hash;
    };
    addParent(get(MessageField::InReplyTo));
    const std::string references = UnpackText(get(MessageField::References));
    for (std::string_view rest = references; !rest.empty();) {
        const std::size_t cut = rest.rfind('\n');
        addParent(rest.substr(cut + 1));
        rest = rest.substr(0, cut == rest.npos ? 0 : cut);
    }
    texts.append(reinterpret_cast<const char*>(parents.data()), parentCount * sizeof parents[0]);

    char* memory = static_cast<char*>(::operator new(sizeof(ListEntry) + texts.size()));
    std::memcpy(memory + sizeof(ListEntry), texts.data(), texts.size());
    auto* entry = ::new (memory) ListEntry;
    entry->folder = folder;
    entry->number = record.number;
    entry->arrival = record.imapUid != 0 ? record.imapUid : static_cast<std::uint32_t>(record.number);
    entry->flags = record.flags;
    entry->colour = record.colour;
    entry->size = record.size;
    entry->created = record.date != 0 ? record.date : record.received;
    entry->received = record.received;
    entry->modified = record.changed;
    entry->priority = record.priority == kUnsetPriority ? 0 : record.priority;
    entry->idHash = idHash;
    entry->ends_ = ends;
    entry->parentCount_ = static_cast<std::uint16_t>(parentCount);
    const std::string_view subject = entry->Text(Subject);
    entry->prefixSize_ = static_cast<std::uint16_t>(subject.size() - StripReplyPrefixes(subject).size());
    return Ref<const ListEntry>(entry);
}

Ref<const ListEntry> ListEntry::From(std::uint32_t folder, const MessageRow& row) {
    return Make(folder, row.Record(), row.GetCharsetKey(),
                [&](MessageField field) { return row.Text(field); });
}

Ref<const ListEntry> ListEntry::From(const TMailMessage& message) {
    return Make(message.folder, message.record, message.GetCharsetKey(),
                [&](MessageField field) { return message.Get(field); });
}

std::uint64_t ListEntry::Parent(std::size_t index) const {
    std::uint64_t hash;
    std::memcpy(&hash, Bytes() + ends_.back() + 1 + index * sizeof hash, sizeof hash);
    return hash;
}

bool ListEntry::HasSamePlace(const ListEntry& other) const {
    if (idHash != other.idHash || created != other.created || received != other.received ||
        arrival != other.arrival || parentCount_ != other.parentCount_ ||
        Texts(SenderName, Subject) != other.Texts(SenderName, Subject))
        return false;
    for (std::size_t i = 0; i < parentCount_; ++i)
        if (Parent(i) != other.Parent(i)) return false;
    return true;
}

}
