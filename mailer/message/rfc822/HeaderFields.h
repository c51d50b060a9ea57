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

// The position of a field in its header block. `end` is after its last line end.
struct FieldPosition {
    std::uint32_t begin, colon, end;
};

// A view of the fields of one header block as received. It does not own the bytes.
//
// Names are case-insensitive. If a field is repeated, the last one is used; repeated address fields are
// combined.
class HeaderFields {
public:
    HeaderFields() = default;
    HeaderFields(std::string_view bytes, std::span<const FieldPosition> fields)
        : bytes_(bytes), fields_(fields) {}

    std::size_t Count() const { return fields_.size(); }
    std::string_view Name(std::size_t index) const;
    // Returns the trimmed value, still folded and encoded.
    std::string_view RawValue(std::size_t index) const;

    // Returns the whole field unchanged, including its line ends.
    std::string_view RawField(std::size_t index) const;
    // The offsets are relative to the start of the block.
    FieldPosition Position(std::size_t index) const { return fields_[index]; }

    bool Has(std::string_view name) const { return Find(name) < Count(); }
    // Returns the value as received, or an empty string if the field is missing.
    std::string_view Raw(std::string_view name) const;
    // Returns the value unfolded but still encoded.
    std::string Value(std::string_view name) const;
    // Returns the value unfolded and decoded for display.
    std::string Text(std::string_view name) const;

    std::string Subject() const { return Text("Subject"); }
    TRFCAddressList Addresses(AddressField field) const;
    // Returns the first entry of From, Reply-To, X-Sender or Sender, or an empty entry.
    TRFCAddressItem Author() const;
    std::optional<HeaderDate> Date() const { return ParseRFCDate(Raw("Date")); }
    // Returns the id with angle brackets, even if the sender omitted them, or an empty string.
    std::string MessageId() const;
    // Returns the ids in References, oldest first, followed by any new ones in In-Reply-To.
    std::vector<std::string> References() const;
    // Returns 1 (highest) to 5 (lowest). The default is 3.
    int Priority() const;

private:
    std::size_t Find(std::string_view name) const; // Returns the last match, or Count().

    std::string_view bytes_;
    std::span<const FieldPosition> fields_;
};

// Reads only the header of a message. Reuse one object for many messages to avoid allocations.
//
//     HeaderBlock block;
//     block.Read(firstBytesOfTheMessage);
//     index.subject = block.Fields().Subject();
class HeaderBlock {
public:
    // Only this much of a longer header is kept.
    static constexpr std::size_t kMaxSize = 4 * 1024 * 1024;
    static constexpr std::size_t kMaxFields = 50'000;

    // The bytes must outlive every use of Fields(). Lines end in CR LF, LF or CR. Returns true if the end of
    // the header was found; otherwise more bytes may change the result.
    //
    // A line that is not a field belongs to the header if the header evidently continues after it. Otherwise
    // it starts the body.
    bool Read(std::string_view message);
    template <class Temporary>
        requires std::same_as<Temporary, std::string>
    bool Read(Temporary&&) = delete; // The fields would dangle.

    HeaderFields Fields() const { return {bytes_, fields_}; }
    // Returns the offset of the body.
    std::size_t Size() const { return size_; }

    const std::vector<FieldPosition>& Positions() const { return fields_; }

    // The parser uses this to end the header at a boundary line of an enclosing multipart.
    using BoundaryTest = std::function<bool(std::string_view fromLine)>;
    void SetBoundaryTest(BoundaryTest test) { isBoundary_ = std::move(test); }

private:
    BoundaryTest isBoundary_;
    std::string_view bytes_;
    std::vector<FieldPosition> fields_;
    std::size_t size_ = 0;
};

// Replaces each line break and the white space after it with one space, and tabs with spaces.
std::string UnfoldHeader(std::string_view rawValue);

// Returns the last "<...>" in the value, with its brackets, or an empty string.
std::string ExtractMessageID(std::string_view value);
// Returns every "<...>" in the value, in order.
std::vector<std::string> ExtractMessageIDs(std::string_view value);

}
