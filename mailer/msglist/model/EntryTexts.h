#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "store/msgbase/MessageRecord.h"

namespace mailer {
class MessageRow;
class TMailMessage;
}

namespace mailer::msglist {

// Access to the stored texts of one message, valid during one call.
class StoredTexts {
public:
    StoredTexts(const MessageRow& row) : row_(&row) {}
    StoredTexts(const TMailMessage& message) : message_(&message) {}

    std::string_view Get(MessageField field) const;
    std::uint32_t GetCharsetKey() const;

private:
    const MessageRow* row_ = nullptr;
    const TMailMessage* message_ = nullptr;
};

// The texts by which a list sorts, groups, filters and searches a message.
class EntryTexts {
public:
    // All are decoded and folded, except MessageId, which is exact and has no brackets.
    enum Field {
        SenderName,
        SenderAddress,
        RecipientNames,
        RecipientAddresses,
        Subject,
        Memo,
        ReplyToAddress,
        AttachmentNames,
        MessageId,
        kFieldCount
    };

    // How texts are folded: by FoldForFinding, or by FoldCase, which keeps letters apart that sort
    // differently.
    enum class Use { Searching, Sorting };

    explicit EntryTexts(Use use = Use::Searching) : use_(use) {}
    explicit EntryTexts(const StoredTexts& stored) { Read(stored, SenderName, MessageId); }
    // Reads the fields from `first` to `last`; the others become empty.
    void Read(const StoredTexts& stored, Field first, Field last);

    std::string_view Text(Field field) const { return Texts(field, field); }
    // Returns the fields from `first` to `last`, separated by line feeds.
    std::string_view Texts(Field first, Field last) const {
        const std::size_t start = first == 0 ? 0 : ends_[first - 1] + 1;
        return std::string_view(texts_).substr(start, ends_[last] - start);
    }
    // These two return the names, or the addresses if there are no names.
    std::string_view Sender() const { return Text(Text(SenderName).empty() ? SenderAddress : SenderName); }
    std::string_view Recipients() const {
        return Text(Text(RecipientNames).empty() ? RecipientAddresses : RecipientNames);
    }
    // Returns the subject without reply prefixes.
    std::string_view ThreadSubject() const { return Text(Subject).substr(prefixSize_); }
    bool HasReplyPrefix() const { return prefixSize_ > 0; }

private:
    void Append(Field field, const StoredTexts& stored);
    void AppendFolded(std::string_view text, std::size_t limit = kMaxField);
    void AppendDecoded(std::string_view raw, std::uint32_t charset, bool isNames = false);

    static constexpr std::size_t kMaxField = 4000;

    Use use_ = Use::Searching;
    std::string texts_ = std::string(kFieldCount, '\n');
    std::array<std::size_t, kFieldCount> ends_{0, 1, 2, 3, 4, 5, 6, 7, 8};
    std::size_t prefixSize_ = 0;
};

// What places a message in a thread.
class ThreadKeys {
public:
    ThreadKeys() = default;
    explicit ThreadKeys(const StoredTexts& stored);

    // The hash of the Message-ID; 0 if there is none.
    std::uint64_t Id() const { return id_; }
    // The hashes of the Message-IDs that may name the parent, nearest first.
    std::span<const std::uint64_t> Parents() const { return std::span(parents_).first(count_); }

private:
    // Of a longer list of references, the nearest ones and the thread's first message are kept.
    static constexpr std::size_t kMaxParents = 16;

    std::uint64_t id_ = 0;
    std::array<std::uint64_t, kMaxParents> parents_{};
    std::size_t count_ = 0;
};

// Returns the text by which a column sorts and groups. The result is valid until the next call on this
// thread.
std::string_view SortTextOf(int column, const StoredTexts& stored);

// Returns a Message-ID without its angle brackets.
std::string_view BareMessageId(std::string_view id);

}
