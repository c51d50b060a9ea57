#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/HeaderFields.h"

// What is behind TRFCMessage. Use Message.h.
namespace mailer {

enum class PartKind : std::uint8_t { Leaf, Multipart, Message };

// Offsets count from the first byte of the message.
struct PartRecord {
    std::uint64_t offset = 0;
    std::uint64_t body = 0;
    std::uint64_t end = 0;
    std::uint32_t parent = 0;                      // the root is its own
    std::uint32_t next = 0;                        // the first record behind everything below this part
    std::uint32_t headerStart = 0, headerSize = 0; // in headerBytes
    std::uint32_t firstField = 0, fieldCount = 0;
    PartKind kind = PartKind::Leaf;
    std::uint8_t depth = 0;
    bool inDigest = false;
    bool lostParts = false; // a multipart in which none was found
};

struct ParsedMessage {
    std::shared_ptr<const ByteFile> file;
    std::uint64_t base = 0; // where the message begins in the file
    std::uint64_t size = 0;

    std::string headerBytes; // the header blocks of all parts, one behind the other
    std::vector<FieldPosition> fields;
    std::vector<PartRecord> parts; // in the order of the text; never empty

    HeaderFields FieldsOf(const PartRecord& part) const {
        return {std::string_view(headerBytes).substr(part.headerStart, part.headerSize),
                std::span(fields).subspan(part.firstField, part.fieldCount)};
    }
};

Result<std::shared_ptr<const ParsedMessage>> ParseParts(std::shared_ptr<const ByteFile> file,
                                                        std::uint64_t offset, std::uint64_t size);

}
