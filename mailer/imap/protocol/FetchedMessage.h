#pragma once

#include <chrono>
#include <map>

#include "imap/protocol/Response.h"
#include "imap/protocol/UidSet.h"

namespace mailer::imap {

// One part of a BODYSTRUCTURE. An attached message has no children; it is fetched as a whole.
struct PartStructure {
    // A message with more parts is treated as having no usable structure.
    static constexpr std::size_t kMaxParts = 2000;

    std::string section;       // "1.2"; empty for the top part.
    std::string type, subtype; // In upper case.
    std::string boundary;
    std::string mimeLines; // Its Content-... header fields, each ending in CR LF.
    std::uint64_t size = 0, lines = 0;
    bool hasContentId = false;
    std::vector<PartStructure> children;

    bool IsMultipart() const { return type == "MULTIPART"; }
    // Whether all of it is needed to show the message: texts, embedded pictures and protected parts.
    bool IsNeededForText() const;
};

// Message sections by their names in upper case: "", "HEADER", "1.2", "1.2.MIME". A piece that begins at an
// offset is "1.2<32768>", and null if it is empty.
using Sections = std::map<std::string, std::shared_ptr<const ByteFile>>;

// The items of one FETCH response.
struct TImapMessage {
    explicit TImapMessage(const Response& fetch);

    std::uint32_t sequence = 0;
    Uid uid = 0;
    std::optional<unsigned> flags;     // ImapFlag bits.
    std::vector<std::int32_t> colours; // The groups of its colour keywords.
    std::uint64_t size = 0;
    std::optional<std::chrono::sys_seconds> internalDate;
    std::optional<std::string> envelope; // As header fields, each ending in CR LF.
    std::string messageId;
    std::optional<PartStructure> structure;
    Sections sections;

    // Returns whether the envelope names some.
    bool HasBlindRecipients() const;
    // Returns a message with the envelope and the structure, but no content.
    std::string GetSkeleton() const;
};

// Returns the sections, beside "HEADER", that are needed to show a message. Returns nothing if the message
// must be fetched whole.
std::optional<std::vector<std::string>> SectionsForText(const PartStructure& top);

// Writes a message from its structure and the sections that SectionsForText named. Each part that is left out
// gets the field "X-IMAP-Size". Fails if a needed section is missing.
Status WritePartialMessage(const PartStructure& top, const Sections& sections, OutputStream& output);

}
