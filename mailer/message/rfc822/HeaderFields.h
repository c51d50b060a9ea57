#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer {

enum class AddressField { From, To, Cc, Bcc, ReplyTo, Sender, XSender };

// Where a field stands in the bytes of its block; the end is behind its last line end.
struct FieldPosition {
    std::uint32_t begin, colon, end;
};

// The fields of one header block as they were received. Looks at bytes that somebody else keeps.
//
// Names are found in any letter case. Where a field comes several times, the last one counts; address fields
// count together.
class HeaderFields {
public:
    HeaderFields() = default;
    HeaderFields(std::string_view bytes, std::span<const FieldPosition> fields)
        : bytes_(bytes), fields_(fields) {}

    std::size_t Count() const { return fields_.size(); }
    std::string_view Name(std::size_t index) const;
    // Still folded and encoded, without the white space at its ends.
    std::string_view RawValue(std::size_t index) const;

    // The whole field as it stands in the message, with its line ends.
    std::string_view RawField(std::size_t index) const;
    // Counted from the first byte of the block.
    FieldPosition Position(std::size_t index) const { return fields_[index]; }

    bool Has(std::string_view name) const { return Find(name) < Count(); }
    // Empty when there is no such field.
    std::string_view Raw(std::string_view name) const;
    // On one line, still encoded.
    std::string Value(std::string_view name) const;
    // On one line, decoded, for people.
    std::string Text(std::string_view name) const;

    std::string Subject() const { return Text("Subject"); }
    TRFCAddressList Addresses(AddressField field) const;
    // The first of From, Reply-To, X-Sender and Sender that has an entry; an empty entry when none has.
    TRFCAddressItem Author() const;
    std::optional<HeaderDate> Date() const { return ParseRFCDate(Raw("Date")); }
    // With its angle brackets, "<1@example.org>"; empty when there is none.
    std::string MessageId() const;
    // The messages that this one answers, the oldest first: References, then In-Reply-To when it adds one.
    std::vector<std::string> References() const;
    // 1 (highest) to 5 (lowest); 3 when nothing is said.
    int Priority() const;

private:
    std::size_t Find(std::string_view name) const; // the last one, Count() when there is none

    std::string_view bytes_;
    std::span<const FieldPosition> fields_;
};

// Reads only the header at the front of a message. Made for going through thousands of them: one object,
// used again and again, soon allocates nothing more.
//
//     HeaderBlock block;
//     block.Read(firstBytesOfTheMessage);
//     index.subject = block.Fields().Subject();
class HeaderBlock {
public:
    // A block that is longer is known by its first part.
    static constexpr std::size_t kMaxSize = 4 * 1024 * 1024;
    static constexpr std::size_t kMaxFields = 50'000;

    // The bytes must stay as long as Fields() is used. CR LF, LF and CR end lines. True when the end of the
    // block was among them; otherwise the last field may be cut. A line that is no field ends the block too,
    // unless the header plainly goes on behind it; as the last line of all it is no part of the block.
    bool Read(std::string_view message);
    template <class Temporary>
    requires std::same_as<Temporary, std::string>
    bool Read(Temporary&&) = delete; // would be gone too early

    HeaderFields Fields() const { return {bytes_, fields_}; }
    // Where the body begins, behind the empty line.
    std::size_t Size() const { return size_; }

    const std::vector<FieldPosition>& Positions() const { return fields_; }

    // For the parser: a line beginning with "--" that is the boundary of an open multipart ends the block.
    using BoundaryTest = std::function<bool(std::string_view fromLine)>;
    void SetBoundaryTest(BoundaryTest test) { isBoundary_ = std::move(test); }

private:
    BoundaryTest isBoundary_;
    std::string_view bytes_;
    std::vector<FieldPosition> fields_;
    std::size_t size_ = 0;
};

// The value on one line: every line end with the white space behind it becomes one blank, tabs become blanks.
std::string UnfoldHeader(std::string_view rawValue);

// The last "<...>" of a value, brackets included; empty when there is none.
std::string ExtractMessageID(std::string_view value);
// All of them in order.
std::vector<std::string> ExtractMessageIDs(std::string_view value);

}
