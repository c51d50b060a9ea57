/*
 * Turns a parsed mail into plain facts that can be compared, and measures how fast mails are
 * parsed and decoded. Both uses can begin with ParseFile. DescribeMessage reads the header,
 * gathers the leaves of the part tree and describes each one, calling itself for an attached
 * message. MeasureFile walks the flat list of parts instead and only adds to its totals. Both read
 * bodies in blocks through ReadBody.
 */
#pragma once

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <utility>

#include "core/Ascii.h"
#include "core/platform/SmallFile.h"
#include "crypto/Hash.h"
#include "message/rfc822/Message.h"
#include "support/MessageFacts.h"

namespace mailer::bench {

// Sums over several files. A file that cannot be parsed adds its time but is not counted.
struct Totals {
    std::uint64_t files = 0, leaves = 0, bytes = 0;
    double seconds = 0; // parsing and decoding
};

inline std::vector<Person> PeopleIn(const HeaderFields& fields, AddressField field) {
    std::vector<Person> people;
    for (const TRFCAddressItem& item : fields.Addresses(field)) {
        std::string address = item.localPart;
        // An address without a domain stays as its local part, without a trailing @.
        if (!item.domain.empty()) address += '@' + item.domain;
        people.push_back({item.GetDisplayName(), std::move(address)});
    }
    return people;
}

// Declared early because DescribeLeaf and DescribeMessage call each other.
MessageFacts DescribeMessage(const TRFCMessagePart& root);

template <class Take>
void ReadBody(const TRFCMessagePart& part, Take take) {
    constexpr std::size_t kBlock = 64 * 1024;
    // Kept between calls to avoid an allocation for each body. The view given to take is valid
    // only during that call, and threads must not share this function.
    static const auto buffer = std::make_unique<char[]>(kBlock);
    const std::unique_ptr<InputStream> body = part.Body();
    for (;;) {
        const Result<std::size_t> got = body->Read(buffer.get(), kBlock);
        // A read error ends the body like its normal end, so the caller sees only the bytes before
        // it.
        if (!got || *got == 0) return;
        take(std::string_view(buffer.get(), *got));
    }
}

inline PartFacts DescribeLeaf(const TRFCMessagePart& part) {
    PartFacts facts;
    const ContentField type = part.ContentType();
    facts.type = part.MediaType();
    facts.charset = ToLowerAscii(type["charset"]);
    facts.name = part.FileName();
    facts.disposition = part.ContentDisposition().Value();
    facts.contentId = part.ContentId();
    crypto::Hasher hasher(crypto::HashKind::Sha256);
    ReadBody(part, [&](std::string_view bytes) {
        facts.size += bytes.size();
        hasher.Update(bytes);
    });
    facts.sha256 = crypto::LowerHex(hasher.Finish());
    // The attached message is described in addition to its own size and hash. This runs after
    // ReadBody has returned, so nested reads cannot overwrite a block in use.
    if (part.IsMessage()) facts.message = std::make_shared<MessageFacts>(DescribeMessage(part.GetPart(0)));
    return facts;
}

// Leaves in the order of the text; the depth of parts is limited by the parser.
inline void CollectLeaves(const TRFCMessagePart& part, std::vector<TRFCMessagePart>& leaves) {
    // An attached message counts as one leaf here. Its own parts appear only in the facts nested
    // below it.
    if (!part.IsMultipart()) {
        leaves.push_back(part);
        return;
    }
    for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
        CollectLeaves(below, leaves);
}

inline MessageFacts DescribeMessage(const TRFCMessagePart& root) {
    MessageFacts facts;
    const HeaderFields fields = root.Headers();
    facts.subject = fields.Subject();
    facts.from = PeopleIn(fields, AddressField::From);
    facts.to = PeopleIn(fields, AddressField::To);
    facts.cc = PeopleIn(fields, AddressField::Cc);
    if (const std::optional<HeaderDate> date = fields.Date()) facts.date = FormatRFCDate(*date);
    facts.messageId = fields.MessageId();
    // Removes the angle brackets: "<1@x>" becomes "1@x". An id of two characters or fewer stays as
    // it is, so "<>" is kept.
    if (facts.messageId.size() > 2) facts.messageId = facts.messageId.substr(1, facts.messageId.size() - 2);
    std::vector<TRFCMessagePart> leaves;
    CollectLeaves(root, leaves);
    for (const TRFCMessagePart& leaf : leaves) facts.parts.push_back(DescribeLeaf(leaf));
    return facts;
}

inline Result<TRFCMessage> ParseFile(const std::string& path) {
    const Result<std::shared_ptr<const ByteFile>> file = platform::OpenToRead(path);
    return file ? ParseRFCMessage(*file) : file.error();
}

// Parses a file and decodes every body, keeping nothing.
inline void MeasureFile(const std::string& path, Totals& totals) {
    const auto start = std::chrono::steady_clock::now();
    if (const Result<TRFCMessage> message = ParseFile(path)) {
        ++totals.files;
        for (std::size_t i = 0; i < message->GetPartCount(); ++i) {
            const TRFCMessagePart part = message->GetPart(i);
            if (part.IsMultipart()) continue;
            ++totals.leaves;
            // Counting the bytes here as well would count the attached bodies twice.
            if (part.IsMessage()) continue; // its bodies follow
            ReadBody(part, [&](std::string_view bytes) { totals.bytes += bytes.size(); });
        }
    }
    totals.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}
