#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/HeaderFields.h"

// The implementation of TRFCMessage. Other modules use Message.h.
namespace mailer {

enum class PartKind : std::uint8_t { Leaf, Multipart, Message };

// Offsets are relative to the start of the message.
struct PartRecord {
    std::uint64_t offset = 0;
    std::uint64_t body = 0;
    std::uint64_t end = 0;
    std::uint32_t parent = 0;                      // The root is its own parent.
    std::uint32_t next = 0;                        // The first record after this part's descendants.
    std::uint32_t headerStart = 0, headerSize = 0; // in headerBytes
    std::uint32_t firstField = 0, fieldCount = 0;
    std::string charset; // The part's own, or that of the first part in a multipart that names one.
    PartKind kind = PartKind::Leaf;
    std::uint8_t depth = 0;
    bool inDigest = false;
    bool lostParts = false; // The type is multipart, but no part was found.
};

struct ParsedMessage {
    std::shared_ptr<const ByteFile> file;
    std::uint64_t base = 0; // where the message begins in the file
    std::uint64_t size = 0;

    std::string headerBytes; // The header blocks of all parts, concatenated.
    std::vector<FieldPosition> fields;
    std::vector<PartRecord> parts; // In document order; never empty.

    HeaderFields FieldsOf(const PartRecord& part) const {
        return {std::string_view(headerBytes).substr(part.headerStart, part.headerSize),
                std::span(fields).subspan(part.firstField, part.fieldCount)};
    }
};

Result<std::shared_ptr<const ParsedMessage>> ParseParts(std::shared_ptr<const ByteFile> file,
                                                        std::uint64_t offset, std::uint64_t size);

}
