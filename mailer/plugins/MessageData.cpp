/*
 * Lets plug-ins read parts of a message through a numeric handle. A MessageHandle registers its
 * message in a global table on construction and removes it on destruction; the static Read finds
 * the message by number and copies the wanted item into the caller's buffer. Header and raw
 * message are streamed from the source, while other items are first built as a byte string. The
 * table has a lock, held only for the lookup and not for the reading.
 */
#include "plugins/MessageData.h"

#include <algorithm>
#include <limits>
#include <map>
#include <mutex>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "message/charsets/Charset.h"
#include "message/charsets/HeaderText.h"
#include "message/content/ContentLoader.h"
#include "message/rfc822/MessageRecords.h"
#include "plugins/library/HostObject.h"

namespace mailer::plugins {

namespace {

constexpr Int kFirstHandle = 1000, kLargest = std::numeric_limits<Int>::max();
constexpr std::uint32_t kSenderField = 79;

// The length counts bytes, not characters, and no terminator is added: "Hi" gives two UTF-16
// units, hence four bytes.
std::string WideBytes(std::string_view text) {
    const std::u16string wide = Utf16Of(text);
    return {reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(Wide)};
}

class MessageData {
public:
    explicit MessageData(TRFCMessage message) : message_(std::move(message)) {}

    // A null buffer asks for the length in bytes. Otherwise at most `size` bytes are copied,
    // without a terminator, and the count is returned, with exceptions for the date and for the
    // items that answer zero.
    Int Read(Int item, char* buffer, Int size) {
        if (item == kvx::kItemHeader || item == kvx::kItemRawMessage) return ReadRaw(item, buffer, size);
        const std::string bytes = BytesOf(item);
        const Int length = Int(std::min<std::size_t>(bytes.size(), kLargest));
        // A date is a binary record that is useless in part, so a buffer too small for it stays
        // untouched and the needed length is returned.
        if (!buffer || (item == kvx::kItemDate && size < length)) return length;
        const Int copied = Int(bytes.copy(buffer, std::size_t(std::max(size, 0))));
        // These items answer zero even after a successful copy, so a caller learns their length
        // only by asking with a null buffer first.
        const bool answersZero = item == kvx::kItemFileNames || item == kvx::kItemWideFileNames ||
                                 item == kvx::kItemWideSenderField || item == kvx::kItemWideSubject;
        return answersZero ? 0 : copied;
    }

private:
    Int ReadRaw(Int item, char* buffer, Int size) const {
        const std::uint64_t whole = item == kvx::kItemHeader ? message_.Root().HeaderSize() : message_.Size();
        // Limits the count to what the buffer holds, or to the largest Int when only the length is
        // asked. A message of 5000 bytes and a buffer of 4096 give 4096. The header needs no
        // offset, as it stands at the start of the raw message.
        const auto wanted =
            std::size_t(std::min<std::uint64_t>(whole, buffer ? std::max(size, 0) : kLargest));
        if (!buffer) return Int(wanted);
        const auto input = message_.Raw();
        std::size_t done = 0;
        // One read may deliver less than asked, so reading goes on until all is there. The end of
        // the input or an error stops it, and the bytes read so far count.
        while (const std::size_t count =
                   done < wanted ? input->Read(buffer + done, wanted - done).ValueOr(0) : 0)
            done += count;
        return Int(done);
    }

    std::string BytesOf(Int item) {
        // Two names give "a.txt\rb.txt\r\r". The narrow form then turns each \r into a zero byte,
        // which makes a list ended by a double zero; the wide form keeps the \r.
        const auto names = [&] { return Join(AttachmentNames(message_), "\r") + "\r\r"; };
        switch (item) {
            case kvx::kItemText:
                return Text();
            case kvx::kItemWideText:
                return WideBytes(Text());
            case kvx::kItemFileNames:
                // The explicit length is needed because a plain "\0" literal would be read as an
                // empty string.
                return ReplaceAll(names(), "\r", {"\0", 1});
            case kvx::kItemWideFileNames:
                return WideBytes(names());
            case kvx::kItemSender:
                return GetMessageRecord(message_, RecordNumber::Author);
            case kvx::kItemSubject:
                return GetMessageRecord(message_, RecordNumber::Subject);
            case kvx::kItemWideSubject:
                return WideBytes(GetMessageRecord(message_, RecordNumber::Subject));
            case kvx::kItemWideSenderField:
                return WideBytes(DecodeHeaderText(GetMessageRecord(message_, kSenderField),
                                                  FindCharset(message_.Root().Charset())));
            case kvx::kItemDate:
                return Date();
        }
        // An item not handled above is itself taken as the record number.
        return GetMessageRecord(message_, std::uint32_t(item));
    }

    const std::string& Text() {
        // Loads the text once, at the first request, even if several threads ask together. A
        // failed result is kept as empty text, whereas an exception leaves the flag unset, so that
        // the next call tries again.
        std::call_once(hasText_, [&] {
            text_ = TMsgContentLoader(ContentOptions::PlainText())
                        .LoadFromMessage(message_)
                        ->GetText()
                        .ValueOr({});
        });
        return text_;
    }

    // Gives the date in local time as a binary record, or nothing if the message has no usable
    // date. Sunday is weekday 0, and fractions of a second are dropped.
    std::string Date() const {
        const std::optional<HeaderDate> date = message_.Headers().Date();
        if (!date) return {};
        const LocalTime local = ToLocal(date->time);
        const std::chrono::hh_mm_ss time(local.sinceMidnight);
        using Word = std::uint16_t;
        const kvx::SystemTime record{.year = Word(int(local.date.year())),
                                     .month = Word(unsigned(local.date.month())),
                                     .dayOfWeek = Word(std::chrono::weekday(local.date).c_encoding()),
                                     .day = Word(unsigned(local.date.day())),
                                     .hour = Word(time.hours().count()),
                                     .minute = Word(time.minutes().count()),
                                     .second = Word(time.seconds().count())};
        return {reinterpret_cast<const char*>(&record), sizeof record};
    }

    const TRFCMessage message_;
    std::once_flag hasText_;
    std::string text_;
};

std::mutex messagesMutex; // Guards the next two.
// Shared ownership lets a read that has already found its message finish after the handle is
// destroyed.
std::map<Int, std::shared_ptr<MessageData>> messages;
Int nextHandle = kFirstHandle;

}

MessageHandle::MessageHandle(TRFCMessage message) {
    const std::lock_guard lock(messagesMutex);
    // Handles count up from 1000, and after the largest Int the count restarts at 1000 instead of
    // overflowing.
    handle_ = std::exchange(nextHandle, nextHandle == kLargest ? kFirstHandle : nextHandle + 1);
    messages[handle_] = std::make_shared<MessageData>(std::move(message));
}

MessageHandle::~MessageHandle() {
    const std::lock_guard lock(messagesMutex);
    messages.erase(handle_);
}

// Returns -1 for an unknown handle and for an exception while reading, which differs from 0 for an
// empty item.
Int MessageHandle::Read(Int handle, Int item, void* buffer, Int size) {
    std::unique_lock lock(messagesMutex);
    const auto found = messages.find(handle);
    if (found == messages.end()) return -1;
    const std::shared_ptr<MessageData> message = found->second;
    // The pointer was copied under the lock, so the message stays alive from here on. Loading a
    // text may take long and must not hold up the other handles.
    lock.unlock();
    return Guard([&] { return message->Read(item, static_cast<char*>(buffer), size); }, -1);
}

}
