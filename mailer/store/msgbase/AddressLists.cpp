/*
 * Produces address headers as text from one of two sources. A message with a stored text has its
 * header parsed, and each known field is added to its list. One without a text gets its lists from
 * the index, where Pair joins the separate address and name fields again. GetFutureRecipients
 * chooses between the same two sources for a message that is about to be sent.
 */
#include "store/msgbase/AddressLists.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/rfc822/HeaderFields.h"
#include "store/msgbase/BaseParts.h"
#include "store/msgbase/MessageTexts.h"

namespace mailer {

namespace {

using Kind = AddressListKind;

// Several names may feed one list, as To and Apparently-To do. The values then stand in the order
// of the message's fields, not of this table.
constexpr struct {
    std::string_view header;
    Kind kind;
} kHeaders[] = {
    {"Return-Path", Kind::ReturnPath},
    {"From", Kind::From},
    {"Reply-To", Kind::ReplyTo},
    {"To", Kind::To},
    {"Apparently-To", Kind::To},
    {"CC", Kind::Cc},
    {"BCC", Kind::Bcc},
    {"Sender", Kind::Sender},
    {"X-Sender", Kind::Sender},
    {"List-Unsubscribe", Kind::ListUnsubscribe},
    {"List-Subscribe", Kind::ListSubscribe},
    {"List-Post", Kind::ListPost},
    {"List-Owner", Kind::ListOwner},
    {"List-Archive", Kind::ListArchive},
    {"List-Help", Kind::ListHelp},
};

// The index joins its entries with ", " and quotes those that hold a comma.
std::vector<std::string_view> SplitOutsideQuotes(std::string_view text) {
    // The quotes stay in the entries: a, "b, c" gives a and "b, c". An empty entry in the middle
    // is kept, because Pair matches addresses and names by position. A comma at the very end adds
    // none.
    std::vector<std::string_view> entries;
    bool quoted = false;
    std::size_t start = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Skips the escaped character, so that \" does not end the quoted part.
        if (text[i] == '\\' && quoted) {
            ++i;
        } else if (text[i] == '"') {
            quoted = !quoted;
        } else if (text[i] == ',' && !quoted) {
            entries.push_back(Trim(text.substr(start, i - start)));
            start = i + 1;
        }
    }
    if (start < text.size()) entries.push_back(Trim(text.substr(start)));
    return entries;
}

// Addresses "a, b" with names "Ann, b" give "Ann <a>, b". A name that is missing, empty or equal
// to its address is left out, and surplus names are ignored.
std::string Pair(const TMailMessage& message, MessageField addressField, MessageField nameField) {
    const auto addresses = SplitOutsideQuotes(message.Get(addressField));
    const auto names = SplitOutsideQuotes(message.Get(nameField));
    std::vector<std::string> entries;
    for (std::size_t i = 0; i < addresses.size(); ++i) {
        const std::string address(addresses[i]);
        const bool hasName = i < names.size() && !names[i].empty() && names[i] != address;
        entries.push_back(hasName ? std::string(names[i]) + " <" + address + ">" : address);
    }
    return Join(entries, ", ");
}

// Returns the beginning of the text, which holds the whole header.
Result<std::string> ReadStart(TUnixMsgBase& base, const TMailMessage& message) {
    // The text is not verified, so the header of a damaged message may still be readable.
    const auto body = base.FindBody(message.record.number, TUnixMsgBase::Need::Unverified);
    if (!body) return body.error();
    return body->file->ReadExactly(
        body->offset, static_cast<std::size_t>(std::min<std::uint64_t>(body->size, HeaderBlock::kMaxSize)));
}

}

Result<AddressLists> GetAddressLists(TUnixMsgBase& base, const TMailMessage& message) {
    AddressLists lists;
    if (message.record.Is(MessageFlag::NoBody)) {
        lists[Kind::From] = Pair(message, MessageField::SenderAddress, MessageField::RawSenderName);
        lists[Kind::ReplyTo] = Pair(message, MessageField::ReplyToAddress, MessageField::RawReplyToName);
        lists[Kind::To] = GetIndexedRecipients(message);
        return lists;
    }
    const auto start = ReadStart(base, message);
    if (!start) return start.error();
    HeaderBlock block;
    block.Read(*start);
    const HeaderFields fields = block.Fields();
    for (std::size_t i = 0; i < fields.Count(); ++i)
        for (const auto& [header, kind] : kHeaders)
            if (EqualNoCase(Trim(fields.Name(i)), header))
                lists[kind] += (lists[kind].empty() ? "" : ", ") + UnfoldedValue(fields.RawValue(i));
    return lists;
}

std::string GetIndexedRecipients(const TMailMessage& message) {
    return Pair(message, MessageField::RecipientAddresses, MessageField::RawRecipientNames);
}

std::string GetFutureRecipients(TUnixMsgBase& base, const TMailMessage& message) {
    // Only a message that is not marked as ours and whose text begins with a Resent- field has its
    // recipients taken from a new parse of the header. If reading or parsing fails, the index
    // answers.
    if (message.Get(MessageField::IsOurs).empty())
        if (const auto start = ReadStart(base, message); start && StartsWithNoCase(*start, "Resent-"))
            if (const auto filed = FileMessage(std::make_shared<MemoryFile>(*start), 0, start->size(), true))
                return std::string(FieldIn(filed->fields, MessageField::RecipientAddresses));
    return GetIndexedRecipients(message);
}

}
